// The growth of an attribute table, by a column or by a row.
#include "storlib/util/XmlAttributeTable.h"

#include <algorithm>
#include <charconv>
#include <experimental/simd>
#include <utility>

namespace {

// How many characters two texts have in common at their start.
std::size_t commonLength(std::string_view a, std::string_view b) {
    namespace simd = std::experimental;
    using Block = simd::native_simd<char>; // as many characters as the processor compares at once
    // No block is loaded unless it fits into the shorter text, so nothing behind either end is
    // read. The remainder goes character by character.
    const std::size_t most = std::min(a.size(), b.size());
    std::size_t length = 0;
    for (; length + Block::size() <= most; length += Block::size()) {
        const auto differs = Block(&a[length], simd::element_aligned) != Block(&b[length], simd::element_aligned);
        if (any_of(differs)) return length + find_first_set(differs);
    }
    while (length < most && a[length] == b[length]) ++length;
    return length;
}

template <class Sequence>
std::uint32_t sizeOf(const Sequence& sequence) {
    return static_cast<std::uint32_t>(sequence.size());
}

} // namespace

XmlAttributeTable::XmlAttributeTable() { // room for the largest common element
    columns.reserve(48);
    values.reserve(60);
    cells.reserve(240);
}

// Gives an offset from the start of `texts`, not a pointer, and so does not depend on where the
// buffer lies. The extra character is for the zero behind the text.
inline std::uint32_t XmlAttributeTable::keepText(std::string_view text) {
    char* const place = textsBuffer.extend(text.size() + 1);
    place[text.copy(place, text.size())] = '\0';
    return static_cast<std::uint32_t>(place - texts);
}

std::uint32_t XmlAttributeTable::keep(std::string_view value) {
    // from_chars leaves this as it is when no digit comes first or the number is too large, so
    // "-5" stays kNotPlain and number() parses the text. "12px" gives 12.
    std::uint64_t digits = XmlValue::kNotPlain;
    std::from_chars(value.begin(), value.end(), digits);
    values.push_back({digits, keepText(value)});
    return sizeOf(values) - 1;
}

void XmlAttributeTable::enter(Slot slot) {
    Slot& place = index[slotOf(slot.hash)];
    // A name that is there already keeps its slot, so find() goes on giving its first column.
    if (place.column == kFree) place = slot;
}

void XmlAttributeTable::addColumn(std::string_view name, std::string_view value) {
    // With 127 as the mask, the 65th column makes it 4 * 127 + 3 = 511, hence 512 slots. All
    // columns are entered anew, since their slots depend on the mask.
    if (2 * columns.size() > lastSlot) {
        lastSlot = 4 * lastSlot + 3;
        for (const Slot& slot : std::exchange(index, std::vector<Slot>(lastSlot + 1)))
            if (slot.column != kFree) enter(slot);
    }
    // Must come before the push_back below: until then columnCount() is the number of the new
    // column.
    enter({XmlName(name).hash, columnCount()});
    patternBuffer.append(" ");
    patternBuffer.append(name);
    patternBuffer.append("=\"");
    // For a first column a="1" the pattern is then a blank and a=", so the value begins at 4 and
    // ends at 5, where the closing quote will stand.
    columns.push_back({keepText(name), patternBuffer.length(), patternBuffer.length() + sizeOf(value)});
    patternBuffer.append(value);
    patternBuffer.append("\"");
    cells.push_back(keep(value));
    quoteInValue |= value.find('"') != value.npos;
}

const char* XmlAttributeTable::addRow(std::string_view firstName, std::string_view firstValue, std::string_view text) {
    const Column first = columns.front();
    // Between the start of the pattern and the first value lie the name and three more characters,
    // the blank, the equals sign and the quote. Hence begin - 3 is the length of the name.
    if (quoteInValue || firstName != std::string_view(name(0), first.begin - 3)) return nullptr;
    const std::uint32_t row = sizeOf(cells), valuesBefore = sizeOf(values);
    cells.resize(row + columns.size());
    // The row starts as a copy of the first one's cells, so equal values are shared and a
    // difference replaces one cell.
    std::copy_n(cells.begin(), columns.size(), cells.begin() + row);
    if (firstValue != std::string_view(value(0, 0).text, first.end - first.begin)) cells[row] = keep(firstValue);
    if (takeDifferences(row, text) && (text.starts_with('>') || text.starts_with('/'))) return text.data();
    cells.resize(row);
    values.resize(valuesBefore);
    return nullptr;
}

// Steps through text and pattern together, from one difference to the next. Each must lie in a value.
bool XmlAttributeTable::takeDifferences(std::uint32_t row, std::string_view& text) {
    auto column = columns.begin();
    for (std::size_t at = column->end + 1;; at = column->end + 1) {
        const std::size_t same = commonLength(text, {pattern + at, pattern + patternBuffer.length()});
        if (at + same == patternBuffer.length()) {
            text.remove_prefix(same);
            return true;
        }
        while (column->end < at + same) ++column;
        // The texts part before the value begins, so a name or the signs around it differ.
        if (at + same < column->begin) return false;
        text.remove_prefix(column->begin - at);
        // The search starts at the difference, as the equal part of the value holds no quote. With
        // "23" in the pattern and "25" in the text it starts at 1 and ends at 2.
        std::size_t quote = at + same - column->begin;
        while (quote < text.size() && text[quote] != '"') ++quote;
        if (quote == text.size()) return false;
        cells[row + (column - columns.begin())] = keep(text.substr(0, quote));
        text.remove_prefix(quote + 1);
    }
}
