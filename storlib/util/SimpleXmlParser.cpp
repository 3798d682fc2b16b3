// The pull parser's steps: from tag to tag, and inside a tag from attribute to attribute.
#include "storlib/util/SimpleXmlParser.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <cstring>
#include <string_view>

#include "storlib/util/StorTypes.h"

namespace {

// The characters that end names, by kind.
enum Kind : unsigned char { Blank = 1, Greater = 2, Slash = 4, Equals = 8 };

constexpr auto kKinds = [] {
    std::array<unsigned char, 256> kinds{};
    kinds[' '] = kinds['\n'] = kinds['\t'] = kinds['\r'] = Blank;
    kinds['>'] = Greater;
    kinds['/'] = Slash;
    kinds['='] = Equals;
    return kinds;
}();

} // namespace

inline bool SimpleXmlParser::skipBlanks() {
    while (ok() && whiteSpace()) inc();
    return ok();
}

inline bool SimpleXmlParser::skipTo(char stop) {
    void* found = std::memchr(position, stop, end - position);
    position = found ? static_cast<char*>(found) : end;
    return found;
}

inline bool SimpleXmlParser::skipToAny(unsigned kinds) {
    position = std::find_if(position, end, [=](unsigned char c) { return kKinds[c] & kinds; });
    return ok();
}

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
    tag = nullptr;
    name = value = {};
}

bool SimpleXmlParser::parseNext() {
    name = value = {};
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
    if (!ok() || !skipToAny(Greater | Blank)) {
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
    if (!skipToAny(Greater | Slash | Blank)) {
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
    char* start = position;
    if (!skipToAny(Equals | Slash | Greater | Blank)) return false;
    name = {start, position};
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
    const char quote = ch();
    if (quote != '"' && quote != '\'') throw SimpleXmlException{quote, static_cast<std::uint32_t>(position - text)};
    inc();
    start = position;
    if (skipTo(quote)) {
        value = {start, position};
        termInc();
    }
    return true;
}

void SimpleXmlParser::popTerm() {
    held = ch();
    *position = '\0';
}

bool SimpleXmlParser::tagIs(const char* other) const { return tag && !std::strcmp(tag, other); }
bool SimpleXmlParser::nameIs(const char* other) const { return name.data() && name == other; }

template <class T>
T SimpleXmlParser::number() const {
    return parseNumber<T>(value.data(), value.starts_with("0x") ? 16 : 10);
}
std::uint32_t SimpleXmlParser::getULONG() const { return number<std::uint32_t>(); }
std::int32_t SimpleXmlParser::getLONG() const { return number<std::int32_t>(); }
std::uint64_t SimpleXmlParser::getULONGLONG() const { return number<std::uint64_t>(); }
std::int64_t SimpleXmlParser::getLONGLONG() const { return number<std::int64_t>(); }
double SimpleXmlParser::getDOUBLE() const { return value.data() ? std::strtod(value.data(), nullptr) : 0; }
