// An element of the documents that a controller's logs, statistics and events are handed out as.
#pragma once

#include <cstdint>
#include <string>
#include <type_traits>
#include <utility>
#include <vector>

#include "storlib/util/Ret.h"

struct ReportElement {
    explicit ReportElement(std::string elementName) : name(std::move(elementName)) {}

    ReportElement& add(const char* attribute, const std::string& value) { return attributes.emplace_back(attribute, value), *this; }
    template <class Number>
    requires std::is_arithmetic_v<Number> ReportElement& add(const char* attribute, Number value) {
        return add(attribute, std::to_string(value));
    }

    std::string tag() const; // the start tag without its end
    std::string xml() const; // a line for each tag
    std::string csv() const; // a line for each element with attributes, and one with their names wherever these change

    std::string name;
    std::vector<std::pair<std::string, std::string>> attributes;
    std::vector<ReportElement> children;
    std::string content; // goes into the element as it is
};

// Puts a text with its terminating zero into the caller's buffer; the size is its room, then the length. A text that does not fit leaves
// an empty buffer: -14.
Ret handOut(const std::string& text, char* buffer, std::uint32_t& size);
