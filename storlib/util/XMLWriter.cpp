// Attributes and addresses as XML text.
#include "storlib/util/XMLWriter.h"

#include <algorithm>
#include <charconv>
#include <cstdio>
#include <string>

#include "storlib/util/Addr.h"
#include "storlib/util/Readable.h"
#include "storlib/util/StorTypes.h"

namespace {

// Turns named values into XML attributes and addresses into elements, all appended to one growing
// text. Numbers are formatted in local arrays and strings are escaped first, then attribute() adds
// name and quotes. It does no escaping itself, so text from outside has to come through
// writeString. Address fields pass through eachField, which gives the variants with and without
// unset fields the same names and order. Characters without an entity give null here.
const char* entityOf(char c) {
    switch (c) {
        case '"':
            return "&quot;";
        case '&':
            return "&amp;";
        case '\'':
            return "&apos;";
        case '<':
            return "&lt;";
        case '>':
            return "&gt;";
        default:
            return nullptr;
    }
}

// Calls visit(name, ID, the ID's unset value) for each field.
template <class Visit>
void eachField(const Addr& address, Visit visit) {
    visit("controllerID", address.getAdapterID(), kUnset);
    visit("arrayID", address.getArrayID(), kUnset);
    visit("logicalDriveID", address.getLogicalDriveID(), kUnset);
    visit("channelID", address.getChannelID(), kUnset);
    visit("deviceID", address.getDeviceID(), kUnset);
    // The chunk ID has an unset value of its own, which is why each visit is handed the value to
    // compare with.
    visit("chunkID", address.getChunkID(), kUnset64);
    visit("itemID", address.getItemID(), kUnset);
    visit("phyID", address.getSASPhyID(), kUnset);
}

} // namespace

// The 4 counts the blank, the equals sign and two quotes. The value must not point into this text,
// because extend may free the old block before the copy.
void XMLWriter::attribute(const char* name, std::string_view value) {
    const std::string_view label(name);
    char* at = text.extend(label.size() + value.size() + 4);
    *at++ = ' ';
    at += label.copy(at, label.size());
    *at++ = '=';
    *at++ = '"';
    at += value.copy(at, value.size());
    *at = '"';
}

template <class T>
void XMLWriter::number(const char* name, T value) {
    // The longest 64-bit numbers take 20 characters, sign included, so the conversion cannot run
    // out of room. to_chars writes no NUL; the returned end gives the length.
    char digits[24];
    attribute(name, {digits, std::to_chars(digits, digits + sizeof digits, value).ptr});
}

void XMLWriter::decimals(const char* name, double value, int digits) {
    char formatted[400]; // the largest double has 309 digits in front of the point
    attribute(name, {formatted, static_cast<std::size_t>(std::snprintf(formatted, sizeof formatted, "%.*f", digits, value))});
}

// Goes through writeString so that a quote or '&' is escaped. A NUL gives an empty value.
void XMLWriter::writeChar(const char* name, char value) {
    const char text[] = {value, '\0'};
    writeString(name, text);
}
// Writes the character, not its number: 65 gives "A".
void XMLWriter::writeUChar(const char* name, unsigned char value) { writeChar(name, static_cast<char>(value)); }
void XMLWriter::writeLong(const char* name, std::int32_t value) { number(name, value); }
void XMLWriter::writeULong(const char* name, std::uint32_t value) { number(name, value); }
void XMLWriter::writeShort(const char* name, short value) { number(name, value); }
void XMLWriter::writeUShort(const char* name, unsigned short value) { number(name, value); }
void XMLWriter::writeInt(const char* name, int value) { number(name, value); }
void XMLWriter::writeUInt(const char* name, unsigned int value) { number(name, value); }
// Leading zeros are left out: 255 becomes "0xff". Eight digits and the prefix fit in the array.
void XMLWriter::writeUIntHex(const char* name, unsigned int value) {
    char digits[12] = "0x";
    attribute(name, {digits, std::to_chars(digits + 2, digits + sizeof digits, value, 16).ptr});
}
void XMLWriter::writeFloat(const char* name, float value) { decimals(name, value, 6); }
void XMLWriter::writeDouble(const char* name, double value) { decimals(name, value, 6); }
void XMLWriter::writeDoubleToThreeDecimal(const char* name, double value) { decimals(name, value, 3); }
void XMLWriter::writeU64(const char* name, std::uint64_t value) { number(name, value); }
void XMLWriter::writeI64(const char* name, std::int64_t value) { number(name, value); }
void XMLWriter::writeBlockT(const char* name, std::uint64_t value) { number(name, value); }
void XMLWriter::writeBool(const char* name, bool value) { attribute(name, value ? "true" : "false"); }

void XMLWriter::writeString(const char* name, const char* value) {
    const std::string_view plain(value ? value : "");
    // Bytes from 128 on count as special whether char is signed or not.
    const auto special = [](char c) { return c < ' ' || c > '~' || entityOf(c); };
    // Null and empty values always leave here, so the loop below may read value directly.
    if (std::none_of(plain.begin(), plain.end(), special)) return attribute(name, plain);
    std::string escaped;
    // A control character becomes the word DELIM, so a tab between a and b gives "aDELIMb". Bytes
    // from 128 on are kept for readable().
    for (const char* c = value; *c; ++c) {
        if (const char* entity = entityOf(*c))
            escaped += entity;
        else if (static_cast<unsigned char>(*c) < 32)
            escaped += "DELIM";
        else
            escaped += *c;
    }
    attribute(name, readable(escaped));
}

// The caller's own bytes change: 0xC1 becomes 'A'. A byte 0x80 turns into NUL and ends the written
// value there. Null is written as an empty value.
void XMLWriter::writeASCIIString(const char* name, char* value) {
    for (char* c = value; c && *c; ++c) *c &= 0x7f;
    writeString(name, value);
}

// The bytes 0x0a and 0xff give "0a ff"; a length of 0 gives an empty value.
void XMLWriter::writeBinary(const char* name, const char* data, std::uint32_t length) {
    std::string digits;
    for (std::uint32_t i = 0; i < length; ++i) {
        if (i) digits += ' ';
        digits += GetHexDigit(data[i], 1);
        digits += GetHexDigit(data[i], 0);
    }
    attribute(name, digits);
}

// The mask also removes the sign bits that the shift of a negative char brings in.
char XMLWriter::GetHexDigit(char byte, int high) { return "0123456789abcdef"[(high ? byte >> 4 : byte) & 15]; }

// The text goes in unescaped, and null adds nothing.
void XMLWriter::writeRawString(const char* more) {
    if (more) append(more);
}
// Unlike writeRawString, this needs a text that is not null.
void XMLWriter::addTag(const char* more) { append(more); }

void XMLWriter::writeAddr(const Addr* address) {
    eachField(*address, [this](const char* name, auto id, auto unset) {
        if (id != unset) number(name, id);
    });
}

// Unset fields appear with their marker value as an ordinary number.
void XMLWriter::writeAddrAll(const Addr* address) {
    eachField(*address, [this](const char* name, auto id, auto) { number(name, id); });
}

void XMLWriter::writeAddr2(const Addr2* address) {
    // Type 0 counts as unset here, while writeAddr2All writes it too.
    if (address->getStorLibType()) writeInt("storlibType", address->getStorLibType());
    writeAddr(address);
}

void XMLWriter::writeAddr2All(const Addr2* address) {
    writeInt("storlibType", address->getStorLibType());
    writeAddrAll(address);
}

void XMLWriter::writeObject(const Addr* address) {
    append("<Addr");
    writeAddr(address);
    append("/>");
}

void XMLWriter::writeObject(const Addr2* address) {
    append("<Addr");
    writeAddr2(address);
    append("/>");
}
