// The storage behind attribute lists. The elements of one kind have the same attributes in the same order, most with the same values, so
// they share a table: the names are kept and indexed once, and each element adds a row with the values in which it differs from the first.
#pragma once
#include <concepts>
#include <cstdint>
#include <limits>
#include <string_view>
#include <vector>

#include "storlib/util/StorTypes.h"
#include "storlib/util/TextBuffer.h"

// An attribute name for lookups: its FNV-1a hash, which for a literal the compiler works out. Names are told apart by these 64 bits
// alone. Whoever forges a name with the hash of another gains nothing that he could not have had by writing the other.
struct XmlName {
    template <std::size_t N>
    consteval XmlName(const char (&literal)[N]) : XmlName(std::string_view(literal)) {}
    template <std::convertible_to<std::string_view> Text>
    constexpr XmlName(const Text& text) {
        for (const unsigned char c : std::string_view(text)) hash = (hash ^ c) * 0x100000001b3;
    }

    std::uint64_t hash = 0xcbf29ce484222325;
};

// An attribute's value, or the lack of one, which reads as the empty text, 0 or false.
struct XmlValue {
    template <std::integral T>
    [[gnu::always_inline]] T number() const {
        const bool fits = digits != kNotPlain && digits <= static_cast<std::uint64_t>(std::numeric_limits<T>::max());
        return fits ? static_cast<T>(digits) : parseNumber<T>(text, 10);
    }
    bool flag() const { return *text == 't' || *text == 'T' || *text == '1'; }

    static constexpr std::uint64_t kNotPlain = UINT64_MAX;
    bool present = false;
    const char* text = "";
    std::uint64_t digits = 0; // converted once for all rows, where the text begins with plain digits
};

class XmlAttributeTable {
public:
    XmlAttributeTable();
    void addColumn(std::string_view name, std::string_view value); // to a table that has its first row alone
    // Adds a row from a start tag: its first attribute, and the text behind that. The text must go on to the end of the tag with exactly
    // the other columns, each as the writer makes it: a blank and name="value". Gives the end of the last one, or null and adds nothing.
    const char* addRow(std::string_view firstName, std::string_view firstValue, std::string_view text);

    std::uint32_t columnCount() const { return static_cast<std::uint32_t>(columns.size()); }
    std::uint32_t lastRow() const { return static_cast<std::uint32_t>(cells.size() - columns.size()); } // a row goes by its first cell
    const char* name(std::uint32_t column) const { return &texts[columns[column].name]; }
    XmlValue value(std::uint32_t row, std::uint32_t column) const {
        const Kept& kept = values[cells[row + column]];
        return {true, &texts[kept.text], kept.digits};
    }
    [[gnu::always_inline]] XmlValue find(std::uint32_t row, XmlName name) const { // in the first column of this name
        const std::uint32_t column = index[slotOf(name.hash)].column;
        return column == kFree ? XmlValue() : value(row, column);
    }

private:
    struct Column {
        std::uint32_t name;       // in `texts`
        std::uint32_t begin, end; // of its value in `pattern`
    };
    struct Kept {
        std::uint64_t digits;
        std::uint32_t text; // in `texts`
    };
    static constexpr std::uint32_t kFree = UINT32_MAX;
    struct Slot {
        std::uint64_t hash = 0;
        std::uint32_t column = kFree;
    };
    // The slot of the hash, or the free one that it would get.
    std::size_t slotOf(std::uint64_t hash) const {
        std::size_t i = hash & lastSlot;
        while (index[i].hash != hash && index[i].column != kFree) i = (i + 1) & lastSlot;
        return i;
    }
    void enter(Slot slot);
    std::uint32_t keepText(std::string_view text);
    std::uint32_t keep(std::string_view value);
    bool takeDifferences(std::uint32_t row, std::string_view& text);

    char *texts = nullptr, *pattern = nullptr;
    TextBuffer textsBuffer{&texts};     // names and values, each with a zero behind it
    TextBuffer patternBuffer{&pattern}; // the first row as the writer would put it into a tag
    bool quoteInValue = false;          // so that the pattern is no tag
    std::vector<Column> columns;
    std::vector<Kept> values;
    std::vector<std::uint32_t> cells; // places in `values`, row after row
    std::size_t lastSlot = 127;
    std::vector<Slot> index = std::vector<Slot>(lastSlot + 1); // a power of two, at most half of it in use
};
