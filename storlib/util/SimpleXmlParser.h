// A pull parser that walks a writable XML text in place and hands out tags and attributes as pointers into it.
#pragma once
#include <cstdint>
#include <string>
#include <string_view>

class XmlAttributeList_C;

// Thrown by value for malformed text: the character that does not fit and its offset.
struct SimpleXmlException {
    char character;
    std::uint32_t offset;
};

// One call of parseNext gives a start tag together with its first attribute, a further attribute, or an end tag. An empty
// element without attributes gives its start and its end in one call. Entities are returned as they stand.
class SimpleXmlParser {
public:
    SimpleXmlParser() = default;
    SimpleXmlParser(char* text, std::uint32_t length);
    void attach(char* text, std::uint32_t length);
    void invalidate(); // the next parseNext reports the end

    bool parseNext(); // false at the end of the text
    // Appends the current attribute and all that follow it in its tag. True when the element goes on behind them: the parser then
    // stands on the next tag. False at the "/>" that closes it, and at the end of the text.
    bool readAttributes(XmlAttributeList_C& list);

    bool foundStartTag() const { return flags & StartTag; }
    bool foundEndTag() const { return flags & EndTag; }
    const char* getTag() const { return tag.data(); }
    const char* getName() const { return name.data(); }
    const char* getValue() const { return value.data(); }
    std::string_view tagText() const { return tag; } // with its length
    bool tagIs(std::string_view other) const { return tag.data() && tag == other; }
    bool nameIs(std::string_view other) const { return name.data() && name == other; }

    // The current value as a number, hexadecimal behind "0x"; 0 when there is none.
    std::uint32_t getULONG() const;
    std::int32_t getLONG() const;
    std::uint64_t getULONGLONG() const;
    std::int64_t getLONGLONG() const;
    double getDOUBLE() const;

    bool ok() const { return position < end; }
    char ch() const { return *position; }
    bool is(char c) const { return *position == c; }
    bool isnot(char c) const { return *position != c; }
    bool whiteSpace() const { return is(' ') || is('\n') || is('\t') || is('\r'); }
    void inc() { ++position; }
    void termInc() { *position++ = '\0'; }
    void popTerm();
    char* ptr() const { return position; }
    char* buf() const { return text; }

private:
    enum Flag : std::uint32_t { StartTag = 1, InTag = 2, EmptyElement = 4, EndTag = 8 };

    bool findTag();
    bool readTag(unsigned endKinds);
    bool readComment();
    bool readEndTag();
    bool readStartTag();
    bool closeEmptyElement();
    bool readAttribute();
    bool skipBlanks();
    bool skipTo(char stop);
    bool skipToAny(unsigned kinds);
    template <class T>
    T number() const;

    char *text = nullptr, *end = nullptr, *position = nullptr;
    std::uint32_t flags = 0;
    char held = '\0';                  // the byte that was overwritten to end a name and must come back
    std::string_view tag, name, value; // without data while there is none
};

// The parser trusts the structure of a text: where an end tag is missing, what follows becomes part of the element before. This tells
// whether the first element and all inside it end, each with its own name. Throws as the parser does.
bool hasAllEndTags(std::string text);
