// The pull parser's steps: from tag to tag, and inside a tag from attribute to attribute.
#include "storlib/util/SimpleXmlParser.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <string_view>

#include "storlib/util/StorTypes.h"

SimpleXmlParser::SimpleXmlParser(char* text, std::uint32_t length) { attach(text, length); }

void SimpleXmlParser::attach(char* newText, std::uint32_t length) {
    *this = SimpleXmlParser();
    text = position = newText;
    end = newText + length;
}

void SimpleXmlParser::invalidate() {
    position = end;
    flags = 0;
    held = '\0';
    tag = name = value = nullptr;
}

bool SimpleXmlParser::parseNext() {
    name = value = nullptr;
    bool inTag = flags & InTag;
    flags = 0;
    if (!text) return false;
    if (held) {
        *position = held;
        held = '\0';
    }
    if (!inTag) return findTag();
    if (!skipBlanks()) return false;
    if (is('>')) {
        termInc();
        return findTag();
    }
    return is('/') ? closeEmptyElement() : readAttribute();
}

// Text between tags is passed over.
bool SimpleXmlParser::findTag() {
    if (!skipTo('<')) return false;
    termInc();
    if (!ok()) return false;
    if (is('/')) {
        inc();
        return readEndTag();
    }
    return readStartTag();
}

bool SimpleXmlParser::readEndTag() {
    tag = position;
    if (!ok() || !skipTo('>', ' ', '\n', '\t', '\r')) {
        tag = nullptr;
        return false;
    }
    flags = EndTag;
    bool closed = is('>');
    termInc();
    if (!closed && skipTo('>')) inc();
    return true;
}

bool SimpleXmlParser::readStartTag() {
    tag = position;
    std::string_view rest(position, end - position);
    if (rest.starts_with("!--")) { // a comment is one tag without attributes, whatever it holds
        std::size_t close = rest.find("-->", 3);
        position = close == rest.npos ? end : position + close + 3;
        if (close == rest.npos) {
            tag = nullptr;
            return false;
        }
        tag[3] = '\0';
        flags = StartTag;
        return true;
    }
    if (!skipTo('>', '/', ' ', '\n', '\t', '\r')) {
        tag = nullptr;
        return false;
    }
    flags = StartTag;
    if (whiteSpace()) {
        termInc();
        if (!skipBlanks()) return true;
    }
    if (is('>')) {
        termInc();
        return true;
    }
    return is('/') ? closeEmptyElement() : readAttribute();
}

bool SimpleXmlParser::closeEmptyElement() {
    std::uint32_t offset = position - text;
    termInc();
    if (ok() && is('>')) {
        termInc();
        flags |= EmptyElement | EndTag;
        return true;
    }
    tag = nullptr;
    if (ok()) throw SimpleXmlException{'/', offset};
    return false;
}

bool SimpleXmlParser::readAttribute() {
    name = position;
    if (!skipTo('=', '/', '>', ' ', '\n', '\t', '\r')) {
        name = nullptr;
        return false;
    }
    flags |= InTag;
    if (whiteSpace()) {
        termInc();
        if (!skipBlanks()) return true;
    }
    if (isnot('=')) {
        popTerm();
        return true;
    }
    termInc();
    if (!skipBlanks()) return true;
    char quote = ch();
    if (quote != '"' && quote != '\'') throw SimpleXmlException{quote, static_cast<std::uint32_t>(position - text)};
    inc();
    char* start = position;
    if (skipTo(quote)) {
        value = start;
        termInc();
    }
    return true;
}

bool SimpleXmlParser::whiteSpace() const { return is(' ') || is('\n') || is('\t') || is('\r'); }

void SimpleXmlParser::popTerm() {
    held = ch();
    *position = '\0';
}

bool SimpleXmlParser::skipBlanks() {
    while (ok() && whiteSpace()) inc();
    return ok();
}

template <class... Stop>
bool SimpleXmlParser::skipTo(Stop... stop) {
    position = std::find_if(position, end, [=](char c) { return ((c == stop) || ...); });
    return ok();
}

bool SimpleXmlParser::tagIs(const char* other) const { return tag && !std::strcmp(tag, other); }
bool SimpleXmlParser::nameIs(const char* other) const { return name && !std::strcmp(name, other); }

template <class T>
T SimpleXmlParser::number() const {
    return value ? parseNumber<T>(value, std::string_view(value).starts_with("0x") ? 16 : 10) : 0;
}
std::uint32_t SimpleXmlParser::getULONG() const { return number<std::uint32_t>(); }
std::int32_t SimpleXmlParser::getLONG() const { return number<std::int32_t>(); }
std::uint64_t SimpleXmlParser::getULONGLONG() const { return number<std::uint64_t>(); }
std::int64_t SimpleXmlParser::getLONGLONG() const { return number<std::int64_t>(); }
double SimpleXmlParser::getDOUBLE() const { return value ? std::strtod(value, nullptr) : 0; }
