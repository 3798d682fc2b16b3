// The pull parser's steps: from tag to tag, and inside a tag from attribute to attribute.
#include "storlib/util/SimpleXmlParser.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <cstring>
#include <string_view>

#include "storlib/util/StorTypes.h"
#include "storlib/util/XmlAttributeList.h"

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
    tag = name = value = {};
}

bool SimpleXmlParser::parseNext() {
    name = {};
    value = {};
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

bool SimpleXmlParser::readTag(unsigned endKinds) {
    char* const start = position;
    tag = skipToAny(endKinds) ? std::string_view(start, position) : std::string_view();
    return ok();
}

// A comment is one tag without attributes, whatever it holds.
bool SimpleXmlParser::readComment() {
    const std::string_view rest(position, end);
    const std::size_t close = rest.find("-->", 3);
    if (close == rest.npos) {
        invalidate();
        return false;
    }
    tag = rest.substr(0, 3);
    position[3] = '\0';
    position += close + 3;
    flags = StartTag;
    return true;
}

bool SimpleXmlParser::readEndTag() {
    if (!readTag(Greater | Blank)) return false;
    flags = EndTag;
    bool closed = is('>');
    termInc();
    if (!closed && skipTo('>')) inc();
    return true;
}

bool SimpleXmlParser::readStartTag() {
    if (std::string_view(position, end).starts_with("!--")) return readComment();
    if (!readTag(Greater | Slash | Blank)) return false;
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
    tag = {};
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

bool SimpleXmlParser::readAttributes(XmlAttributeList_C& list) {
    if (foundEndTag()) return false;
    do {
        list.Append(getName(), getValue());
        if (!parseNext()) return false;
    } while (!foundStartTag() && !foundEndTag());
    return foundStartTag() || !(flags & EmptyElement);
}

void SimpleXmlParser::popTerm() {
    held = ch();
    *position = '\0';
}

template <class T>
T SimpleXmlParser::number() const {
    return parseNumber<T>(value.data(), value.starts_with("0x") ? 16 : 10);
}
std::uint32_t SimpleXmlParser::getULONG() const { return number<std::uint32_t>(); }
std::int32_t SimpleXmlParser::getLONG() const { return number<std::int32_t>(); }
std::uint64_t SimpleXmlParser::getULONGLONG() const { return number<std::uint64_t>(); }
std::int64_t SimpleXmlParser::getLONGLONG() const { return number<std::int64_t>(); }
double SimpleXmlParser::getDOUBLE() const { return value.data() ? std::strtod(value.data(), nullptr) : 0; }

bool hasAllEndTags(std::string text) {
    SimpleXmlParser parser(text.data(), static_cast<std::uint32_t>(text.size()));
    std::vector<std::string_view> open;
    while (parser.parseNext()) {
        const std::string_view tag = parser.tagText();
        if (tag.starts_with('!') || tag.starts_with('?')) continue; // comments and declarations have no end tag
        if (parser.foundStartTag()) open.push_back(tag);
        if (!parser.foundEndTag()) continue;
        if (open.empty() || open.back() != tag) return false;
        open.pop_back();
        if (open.empty()) return true;
    }
    return false;
}
