// Room, padding and the writing of numbers digit by digit. Digits are kept from the most significant on.
#include "storlib/util/VStream.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <limits>

using namespace VStream_NS;

// Formats characters, strings and numbers into a byte buffer. A decimal or scaled number first
// becomes a string of digits with a count of those before the point; putDigits rounds and
// decorates it, putPadded aligns it, and its characters pass through the charset to PutByte.
// Hexadecimal numbers skip putDigits. Room comes from GuaranteeBuffer, which enlarges an own
// buffer or restarts a caller's array. putOffset is the shared write position, and exponent must
// be set before putDigits runs. The field width lasts for one value, while the other settings
// stay.
bool VStreamIso8859_1_C::PutChar(VStream* stream, std::uint32_t ch) {
    if (ch > 255) return false;
    stream->PutByte(static_cast<char>(ch));
    return true;
}

// The slash is looked for only behind a removed '>', so a lone final slash stays. Each removed
// byte is zeroed, and the flags tell PushEOT what to put back.
std::uint32_t VStreamIso8859_1_C::PopEOT(VStream* stream, std::uint32_t offset) {
    const auto pop = [&](char expected) {
        if (!offset || stream->Buffer()[offset - 1] != expected) return false;
        stream->Buffer()[--offset] = 0;
        return true;
    };
    if (pop('>')) {
        stream->SetEotGtPopped();
        if (pop('/')) stream->SetEotSlashPopped();
    }
    return offset;
}

// PutChar uses charset and encoding without a null check, so the constructors must run this. Text
// already written stays. Thousands separators start switched off, and the NULs left in hexPrefix
// end the prefix.
void VStream::SetDefaults() {
    charset = std::make_unique<VStreamIso8859_1_C>();
    encoding = std::make_unique<VStreamNopEncoding_C>();
    notation = base10, justification = leftjustify;
    numericPrecision = decimalPrecision = exponentPrecision = fieldWidth = 0;
    flags = no1000sep.value;
    hexPrefix = {'0', 'x'};
    replacement = '?', decimalPoint = '.', thousandSep = ',';
}

// The sum is formed in 64 bits so that a huge n cannot wrap round and look small. The spare bytes
// leave room for the NUL of Terminate.
void VStream::GuaranteeBuffer(std::uint32_t n) {
    const std::uint64_t needed = std::uint64_t(putOffset) + n + 4;
    if (needed > std::numeric_limits<std::uint32_t>::max()) throw DynamicBufferException{1};
    if (needed > Size()) allocMore(static_cast<std::uint32_t>(needed - Size()));
}

void VStream::allocMore(std::uint32_t missing) {
    const std::uint32_t target = Size() + missing;
    // A caller's array cannot grow, so its text is given up and writing restarts at 0. Only a
    // request too big for the whole array throws, and by then the offset is already reset.
    if (Buffer() && !OwnBuffer()) {
        const std::uint32_t needed = target - putOffset;
        putOffset = 0;
        overflow = true;
        if (needed > Size()) throw VStreamException{{2}};
        return;
    }
    // Doubling starts from 16, so the first own block has at least 32 bytes.
    std::uint32_t size = Size() ? Size() : 16;
    while (size < 4096) {
        size *= 2;
        if (size >= target) break;
    }
    // Above 4096 the size becomes the next multiple of 4096 beyond the target: 5000 gives 8192,
    // and exactly 8192 gives 12288.
    if (size < target) size = static_cast<std::uint32_t>((std::uint64_t(target) + 4096) / 4096 * 4096);
    AllocAndPreserve(size, Size());
}

void VStream::PutBytes(const char* data, std::uint32_t n) {
    if (!n) return;
    // Must come before the copy: it may replace the block or set putOffset back to 0, and both are
    // read below.
    GuaranteeBuffer(n);
    std::memcpy(Buffer() + putOffset, data, n);
    putOffset += n;
}

void VStream::PutByte(char c, std::uint32_t n) {
    if (!n) return;
    GuaranteeBuffer(n);
    std::memset(Buffer() + putOffset, c, n);
    putOffset += n;
}

void VStream::PutChar(std::uint32_t ch) {
    // The charset is asked first, then the encoding, then the replacement is written. With the
    // defaults, character 300 ends as '?'; a NUL replacement drops it silently.
    if (!charset->PutChar(this, ch) && !encoding->PutOutOfRangeChar(this, ch) && replacement)
        charset->PutChar(this, static_cast<unsigned char>(replacement));
}

// putOffset does not move, so the next write replaces the NUL.
void VStream::Terminate() {
    if (!Buffer()) GuaranteeBuffer(0);
    Buffer()[putOffset] = 0;
}

void VStream::PopEOT() {
    // Cleared first, because the charset only sets the flags of what it finds.
    eotGtPopped = eotSlashPopped = false;
    putOffset = charset->PopEOT(this, putOffset);
}

// Restores in text order, slash first. Clearing the flags makes a second call write nothing.
void VStream::PushEOT() {
    if (eotSlashPopped) PutByte('/');
    if (eotGtPopped) PutByte('>');
    eotGtPopped = eotSlashPopped = false;
}

// Decimal justification pads in front so that the part before the point ends at the field's width.
void VStream::putPadded(std::string_view text, std::size_t beforePoint) {
    // With decimal justification "3.14" in a width of 4 gets three blanks, as only the "3" counts,
    // and the fraction runs past the field.
    const std::size_t length = justification == decimaljustify ? beforePoint : text.size();
    const std::size_t pad = fieldWidth > length ? fieldWidth - length : 0;
    std::size_t left = pad;
    if (justification == leftjustify)
        left = 0;
    else if (justification == centerleftjustify)
        left = pad / 2;
    else if (justification == centerrightjustify)
        left = pad - pad / 2;
    // The width is used up here, so the next value starts without one.
    fieldWidth = 0;
    for (std::size_t i = 0; i < left; ++i) PutChar(' ');
    for (const char c : text) PutChar(static_cast<unsigned char>(c));
    for (std::size_t i = left; i < pad; ++i) PutChar(' ');
}

// A single character is never padded, yet it uses up the width.
void VStream::Put(char c) {
    PutChar(static_cast<unsigned char>(c));
    fieldWidth = 0;
}

void VStream::Put(std::int64_t value, unsigned size) {
    // Subtracting the bits from 0 in unsigned arithmetic gives the magnitude even for the smallest
    // 64-bit value, which has no positive counterpart. Hexadecimal output keeps the two's
    // complement bits instead.
    const auto bits = static_cast<std::uint64_t>(value);
    if (value >= 0)
        Put(bits, size);
    else if (notation == base16)
        PutBase16(bits, true, size);
    else if (notation == power1024)
        PutPower1024(0 - bits, true);
    else if (notation == binary)
        fieldWidth = 0;
    else
        PutBase10(0 - bits, true);
}

// Binary notation writes nothing and only uses up the field width.
void VStream::Put(std::uint64_t value, unsigned size) {
    if (notation == base16)
        PutBase16(value, false, size);
    else if (notation == power1024)
        PutPower1024(value, false);
    else if (notation == binary)
        fieldWidth = 0;
    else
        PutBase10(value, false);
}

void VStream::PutBase10(std::uint64_t value, bool negative) {
    exponent = 0;
    const std::string digits = std::to_string(value);
    putDigits(digits, digits.size(), negative);
}

void VStream::PutBase16(std::uint64_t value, bool negative, unsigned size) {
    const char* table = IsCapitals() ? "0123456789ABCDEF" : "0123456789abcdef";
    // Leading digits equal to the filler are dropped and then restored to the wanted length. A
    // two-byte -2 leaves "e", is filled to "fffe" and gets the prefix, which does not count
    // towards the length.
    const char filler = table[negative ? 15 : 0];
    std::string digits;
    for (int shift = 60; shift >= 0; shift -= 4)
        if (const char digit = table[value >> shift & 15]; !digits.empty() || digit != filler) digits += digit;
    std::size_t shown = numericPrecision ? numericPrecision : negative ? 2 * size : 0;
    shown = std::max<std::size_t>({shown, digits.size(), 1});
    digits.insert(0, shown - digits.size(), filler);
    digits.insert(0, hexPrefix.data(), strnlen(hexPrefix.data(), hexPrefix.size()));
    putPadded(digits, digits.size());
}

void VStream::PutPower1024(std::uint64_t value, bool negative) {
    // Step-up changes only when the next unit is taken; each step still divides by 1024. So 1000
    // becomes 0.977k1 instead of 1000 with exponent 0.
    const std::uint64_t unit = IsPower1024StepUp() ? 1000 : 1024;
    std::uint64_t whole = value;
    for (exponent = 0; whole >= unit; ++exponent) whole >>= 10;
    std::string digits = std::to_string(whole);
    const std::size_t count = digits.size();
    // A remainder times 10 may need 64 bits: at most 60 bits were shifted out.
    const int shift = 10 * exponent;
    // Long division of the remainder, at most 16 digits: 1536 has whole 1 and rest 512, and 5120
    // >> 10 yields the single digit 5.
    std::uint64_t rest = value - (whole << shift);
    for (int i = 0; i < 16 && rest; ++i) {
        rest *= 10;
        digits += static_cast<char>('0' + (rest >> shift));
        rest &= (std::uint64_t(1) << shift) - 1;
    }
    putDigits(digits, count, negative);
}

namespace {
// Rounds half up to the first `kept` digits and zeroes the others; true when the carry put a new digit in front.
bool roundTo(std::string& digits, std::size_t kept) {
    // Needs kept below the length. "995" kept to 2 digits becomes "1000", so on true the caller
    // must count one more digit before the point.
    const bool up = digits[kept] >= '5';
    std::fill(digits.begin() + static_cast<std::ptrdiff_t>(kept), digits.end(), '0');
    if (!up) return false;
    while (kept && digits[kept - 1] == '9') digits[--kept] = '0';
    if (kept)
        ++digits[kept - 1];
    else
        digits.insert(digits.begin(), '1');
    return !kept;
}
} // namespace

void VStream::Put(double value) {
    const long double magnitude = std::fabs(value);
    // From 2^64 on the whole part is the largest number that fits.
    const bool fits = magnitude < 18446744073709551616.0L;
    const auto whole = fits ? static_cast<std::uint64_t>(magnitude) : std::numeric_limits<std::uint64_t>::max();
    // Scaled output drops the fraction of the value.
    if (notation == power1024) return PutPower1024(whole, value < 0);
    // Shows the bit pattern of the double, sign bit included, not its numeric value.
    if (notation == base16) {
        std::uint64_t bits;
        std::memcpy(&bits, &value, sizeof bits);
        return PutBase16(bits, false, sizeof bits);
    }
    std::string digits = std::to_string(whole);
    std::size_t count = digits.size();
    long double fraction = fits ? magnitude - static_cast<long double>(whole) : 0;
    for (int i = 0; i < 20 && fraction > 0; ++i) {
        fraction *= 10;
        const int digit = static_cast<int>(fraction);
        digits += static_cast<char>('0' + digit);
        fraction -= digit;
    }
    const std::size_t kept = whole ? 15 : 16; // significant digits, and the 0 before the point
    if (digits.size() > kept && roundTo(digits, kept)) ++count;
    // Trailing zeros of the fraction go, but count protects those of the whole part: 100 stays
    // "100". For a plain 0 the search finds nothing, and npos + 1 wraps to 0.
    digits.resize(std::max(count, digits.find_last_not_of('0') + 1));
    exponent = 0;
    putDigits(digits, count, value < 0);
}

// `whole` of the digits stand before the point.
void VStream::putDigits(std::string digits, std::size_t whole, bool negative) {
    const bool normalised = notation == power10 || notation == engineering;
    if (normalised) {
        // Moves the point behind the first significant digit: 0.05 arrives as "005" with one whole
        // digit and leaves as "5" with exponent -2.
        exponent += static_cast<std::int32_t>(whole) - 1;
        while (digits.size() > 1 && digits[0] == '0') {
            digits.erase(0, 1);
            --exponent;
        }
        whole = 1;
    }
    if (notation == engineering) {
        // Adding 3 keeps the remainder positive for negative exponents: -2 gives extra 1, so 0.05
        // becomes 50 with exponent -3.
        const int extra = (exponent % 3 + 3) % 3;
        exponent -= extra;
        whole += extra;
        digits.resize(std::max(digits.size(), whole), '0');
    }

    constexpr std::size_t kMost = 20;
    const auto fractionShown = [&] {
        // Decimal precision counts digits behind the point and wins over numeric precision, which
        // counts all digits. For 3.14159, a decimal precision of 3 gives 3.142 and a numeric
        // precision of 3 gives 3.14.
        if (decimalPrecision) return std::min<std::size_t>(decimalPrecision, kMost - std::min(whole, kMost));
        std::size_t shown = std::min<std::size_t>(numericPrecision, kMost);
        if (!shown) shown = normalised || notation == power1024 ? 4 : digits.size();
        return std::max(shown, whole) - whole;
    };
    // Runs again only after a change of unit, because the new digits may need rounding too.
    // 1048575 rounds to 1024 with exponent 1 and becomes 1.000k2; with step-up the new value is
    // 1000/1024, or 0.9765625.
    while (!IsTruncate() && whole + fractionShown() < digits.size()) {
        const std::size_t kept = whole + fractionShown();
        const bool up = digits[kept] >= '5';
        if (roundTo(digits, kept)) ++whole;
        digits.resize(std::max(kept, whole)); // behind a carry stand zeros alone
        // Rounded up to a whole unit: go on in the next one.
        const bool stepUp = IsPower1024StepUp();
        if (notation != power1024 || !up || digits.compare(0, whole, stepUp ? "1000" : "1024") != 0) break;
        digits = std::string(stepUp ? "09765625" : "1");
        whole = 1;
        ++exponent;
    }
    const std::size_t fraction = fractionShown();

    std::string text;
    if (negative && !IsNoNegative())
        text += '-';
    else if (!negative && IsShowPositive())
        text += '+';
    // The zero goes only when digits follow it, so 0.5 becomes ".5" but a bare 0 stays.
    if (!(IsNoLeadZero() && digits.size() > whole && digits[0] == '0'))
        for (std::size_t i = 0; i < whole; ++i) {
            if (i && (whole - i) % 3 == 0 && !IsNo1000Seperator()) text += thousandSep;
            text += digits[i];
        }
    // Includes the sign and separators, since they take room in front of the point.
    const std::size_t beforePoint = text.size();
    if (fraction || IsShowDecimal()) text += decimalPoint;
    digits.resize(std::max(digits.size(), whole + fraction), '0');
    text.append(digits, whole, fraction);
    if ((normalised || notation == power1024) && !IsNoExponent()) {
        text += notation == power1024 ? (IsCapitals() ? 'K' : 'k') : (IsCapitals() ? 'E' : 'e');
        if (exponent < 0)
            text += '-';
        else if (IsShowPositiveExponent())
            text += '+';
        const std::string power = std::to_string(std::abs(exponent));
        // Zeros fill the exponent up to at most 6 digits; a longer one is never cut.
        text.append(std::max<std::size_t>(std::min(exponentPrecision, 6u), power.size()) - power.size(), '0').append(power);
    }
    putPadded(text, beforePoint);
}
