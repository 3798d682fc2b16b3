// A text builder over a growing buffer or a caller's array, with formatted numbers. Nothing in the system uses it.
#pragma once
#include <array>
#include <concepts>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "storlib/util/Buffer.h"

class VStream;

// Writes one character, or refuses it.
class VStreamCharset_C {
public:
    virtual ~VStreamCharset_C() = default;
    virtual bool PutChar(VStream* stream, std::uint32_t ch) = 0;
    virtual std::uint32_t PopEOT(VStream* stream, std::uint32_t offset) = 0; // the new put offset
    virtual const char* Charset() const = 0;
};
class VStreamIso8859_1_C : public VStreamCharset_C {
public:
    bool PutChar(VStream* stream, std::uint32_t ch) override;
    std::uint32_t PopEOT(VStream* stream, std::uint32_t offset) override;
    const char* Charset() const override { return "iso-8859-1"; }
};

// The second chance of a character that the charset refuses.
class VStreamEncoding_C {
public:
    virtual ~VStreamEncoding_C() = default;
    virtual bool PutOutOfRangeChar(VStream* stream, std::uint32_t ch) = 0;
    virtual const char* Encoding() const = 0;
};
class VStreamNopEncoding_C : public VStreamEncoding_C {
public:
    bool PutOutOfRangeChar(VStream*, std::uint32_t) override { return false; }
    const char* Encoding() const override { return "nop"; }
};

struct VStreamException : DynamicBufferException {};

// Settings are inserted like values: a flag changes the bits of its mask, the others replace their field.
struct VStreamFlag_MC {
    std::uint32_t mask, value;
};
struct VStreamNumericPrecision_MC {
    std::uint32_t digits = 0;
};
struct VStreamDecimalPrecision_MC {
    std::uint32_t digits = 0;
};
struct VStreamExponentPrecision_MC {
    std::uint32_t digits = 0;
};
struct VStreamFieldWidth_MC {
    std::uint32_t width = 0;
};
namespace VStream_NS {
inline constexpr VStreamFlag_MC no1000sep{0x1, 0x1}, noleadzero{0x2, 0x2}, showpositive{0x4, 0x4}, showpositiveexponent{0x8, 0x8},
    nonegative{0x10, 0x10}, showdecimalpoint{0x20, 0x20}, power1024stepup{0x40, 0x40}, capitals{0x80, 0x80}, noexponent{0x100, 0x100},
    truncate{0x200, 0x200};
enum Notation { base10, engineering, power10, base16, power1024, binary };
// The centre forms put an odd blank on the right (left) side.
enum Justification { leftjustify, rightjustify, centerleftjustify, centerrightjustify, decimaljustify, defaults = 0 };
inline constexpr VStreamNumericPrecision_MC numprecision;
inline constexpr VStreamDecimalPrecision_MC decprecision;
inline constexpr VStreamExponentPrecision_MC expprecision;
inline constexpr VStreamFieldWidth_MC fieldwidth;
} // namespace VStream_NS

class VStream : private DynamicBuffer {
public:
    explicit VStream(std::uint32_t size) : DynamicBuffer(size) { SetDefaults(); }
    // In a caller's array that runs full, writing starts again at its beginning: see IsOverflow.
    VStream(void* buffer, std::uint32_t size) : DynamicBuffer(buffer, size) { SetDefaults(); }
    virtual ~VStream() = default;
    void SetDefaults();

    void PutChar(std::uint32_t ch);
    void PutByte(char c) { PutBytes(&c, 1); }
    void PutByte(char c, std::uint32_t n);
    void PutBytes(const char* data, std::uint32_t n);
    void Put(const char* text) { putPadded(text, std::string_view(text).size()); }
    void Put(char c);
    void Put(std::int64_t value, unsigned size); // the size of the value's type counts for negative hexadecimal numbers
    void Put(std::uint64_t value, unsigned size);
    void Put(double value);

    VStream& operator<<(const char* text) { return Put(text), *this; }
    VStream& operator<<(char c) { return Put(c), *this; }
    template <std::integral T>
    VStream& operator<<(T value) {
        if constexpr (std::signed_integral<T>)
            Put(std::int64_t(value), sizeof value);
        else
            Put(std::uint64_t(value), sizeof value);
        return *this;
    }
    VStream& operator<<(VStreamFlag_MC flag) { return flags = (flags & ~flag.mask) | flag.value, *this; }
    VStream& operator<<(VStream_NS::Notation value) { return notation = value, *this; }
    VStream& operator<<(VStream_NS::Justification value) { return justification = value, *this; }
    VStream& operator<<(VStreamNumericPrecision_MC value) { return numericPrecision = value.digits, *this; }
    VStream& operator<<(VStreamDecimalPrecision_MC value) { return decimalPrecision = value.digits, *this; }
    VStream& operator<<(VStreamExponentPrecision_MC value) { return exponentPrecision = value.digits, *this; }
    VStream& operator<<(VStreamFieldWidth_MC value) { return fieldWidth = value.width, *this; }

    void PutBase10(std::uint64_t value, bool negative);
    void PutBase16(std::uint64_t value, bool negative, unsigned size);
    void PutPower1024(std::uint64_t value, bool negative);

    void SetHexPrefixChar(std::uint32_t i, char c) {
        if (i < hexPrefix.size()) hexPrefix[i] = c;
    }

    bool IsNo1000Seperator() const { return has(VStream_NS::no1000sep); }
    bool IsNoLeadZero() const { return has(VStream_NS::noleadzero); }
    bool IsShowPositive() const { return has(VStream_NS::showpositive); }
    bool IsShowPositiveExponent() const { return has(VStream_NS::showpositiveexponent); }
    bool IsNoNegative() const { return has(VStream_NS::nonegative); }
    bool IsShowDecimal() const { return has(VStream_NS::showdecimalpoint); }
    bool IsPower1024StepUp() const { return has(VStream_NS::power1024stepup); }
    bool IsCapitals() const { return has(VStream_NS::capitals); }
    bool IsNoExponent() const { return has(VStream_NS::noexponent); }
    bool IsTruncate() const { return has(VStream_NS::truncate); }

    void SetEotGtPopped() { eotGtPopped = true; }
    void SetEotSlashPopped() { eotSlashPopped = true; }

    char* Buffer() const { return static_cast<char*>(DynamicBuffer::Buffer()); }
    std::uint32_t BufferSize() const { return Size(); }
    void Discard() { putOffset = 0, overflow = false; }
    void Flush() { putOffset = 0; }
    void GuaranteeBuffer(std::uint32_t n); // room for n bytes and four more
    // Take a final ">" or "/>" off the text, so that attributes can follow, and put it back.
    void PopEOT();

    char GetHexPrefixChar(std::uint32_t i) const { return i < hexPrefix.size() ? hexPrefix[i] : 0; }
    void SetNo1000Seperator() { *this << VStream_NS::no1000sep; }
    char ThousandSep() const { return thousandSep; }
    void SetThousandSep(char c) { thousandSep = c; }
    bool IsPower1024() const { return notation == VStream_NS::power1024; }
    bool IsLeftJustify() const { return justification == VStream_NS::leftjustify; }
    bool IsRightJustify() const { return justification == VStream_NS::rightjustify; }
    bool IsCenterLeftJustify() const { return justification == VStream_NS::centerleftjustify; }
    bool IsDecimalJustify() const { return justification == VStream_NS::decimaljustify; }
    bool IsOverflow() const { return overflow; } // the array holds only what was written after the last restart
    bool IsEotGtPopped() const { return eotGtPopped; }
    bool IsEotSlashPopped() const { return eotSlashPopped; }
    void ClrEotGtPopped() { eotGtPopped = false; }
    void ClrEotSlashPopped() { eotSlashPopped = false; }
    std::uint32_t PutOffset() const { return putOffset; }
    void Terminate(); // a NUL behind the text, which does not count
    void PushEOT();

private:
    bool has(VStreamFlag_MC flag) const { return flags & flag.mask; }
    void allocMore(std::uint32_t missing);
    void putDigits(std::string digits, std::size_t whole, bool negative);
    void putPadded(std::string_view text, std::size_t beforePoint);

    std::unique_ptr<VStreamCharset_C> charset;
    std::unique_ptr<VStreamEncoding_C> encoding;
    std::uint32_t putOffset = 0;
    bool eotGtPopped = false, eotSlashPopped = false, overflow = false;
    VStream_NS::Notation notation{};
    VStream_NS::Justification justification{};
    std::uint32_t numericPrecision = 0, decimalPrecision = 0, exponentPrecision = 0, fieldWidth = 0, flags = 0;
    std::int32_t exponent = 0; // of the number that is being written
    std::array<char, 4> hexPrefix{};
    char replacement = 0, decimalPoint = 0, thousandSep = 0;
};
