// Writes report elements as XML and as comma-separated lines.
#include "RaidModel/Implementation/Qor/QorReport.h"

#include "storlib/util/StorDebug.h"
#include "storlib/util/XMLWriter.h"

// Renders a tree of report elements as text. tag leaves the start tag open, so that xml can close
// it as an empty element or go on with content and children. csv walks the same tree through
// appendLines, which passes the last header along, and handOut copies a finished text into a
// caller's buffer.
std::string ReportElement::tag() const {
    char* text = nullptr;
    XMLWriter writer(&text);
    writer.append('<');
    writer.append(name.c_str());
    for (const auto& [attribute, value] : attributes) writer.writeString(attribute.c_str(), value.c_str());
    return text;
}

std::string ReportElement::xml() const {
    if (children.empty() && content.empty()) return tag() + "/>\n";
    std::string text = tag() + ">\n" + content;
    for (const ReportElement& child : children) text += child.xml();
    return text + "</" + name + ">\n";
}

namespace {

// A value with a comma, quote or line break is put in quotes and its own quotes are doubled: a"b
// becomes "a""b".
std::string quoted(const std::string& value) {
    if (value.find_first_of(",\"\n") == value.npos) return value;
    std::string text = "\"";
    for (const char c : value) text += c == '"' ? "\"\"" : std::string(1, c);
    return text + '"';
}

void appendLines(const ReportElement& element, std::string& header, std::string& text) {
    std::string names, values;
    for (const auto& [attribute, value] : element.attributes) {
        names += (names.empty() ? "" : ",") + attribute;
        // The first value is told by its address, since an empty first value would leave the text
        // empty and the next one would lose its comma.
        values += (&attribute == &element.attributes.front().first ? "" : ",") + quoted(value);
    }
    if (!names.empty()) {
        if (names != header) text += names + '\n';
        header = names;
        text += values + '\n';
    }
    for (const ReportElement& child : element.children) appendLines(child, header, text);
}

} // namespace

std::string ReportElement::csv() const {
    std::string header, text;
    // The attributes of an element with children are left out; without children it is a line
    // itself.
    if (children.empty()) appendLines(*this, header, text);
    for (const ReportElement& child : children) appendLines(child, header, text);
    return text;
}

Ret handOut(const std::string& text, char* buffer, std::uint32_t& size) {
    Ret result;
    // The terminating zero needs room too: 10 characters fit into a size of 11, not of 10.
    const bool fits = text.size() < size;
    if (!fits) {
        QorErrorPrintf(__FILE__, __LINE__, "*** Output Overflow: %s ***", "the buffer is too small for the text");
        result.setOverflow();
    }
    if (size) buffer[fits ? text.copy(buffer, text.size()) : 0] = '\0';
    size = fits ? static_cast<std::uint32_t>(text.size()) : 0;
    return result;
}
