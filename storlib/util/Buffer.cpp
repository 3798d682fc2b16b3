// Byte arrays: allocation and dumps.
#include "storlib/util/Buffer.h"

#include <cstring>
#include <new>

#include "storlib/util/StringUtils.h"

Buffer::Buffer(std::uint32_t size, const unsigned char* data) {
    if (data && Alloc(size, false)) std::copy_n(data, size, bytes.begin());
}

unsigned char* Buffer::Alloc(std::uint32_t size, bool preserve) {
    try {
        if (!preserve) bytes.clear();
        bytes.resize(size);
    } catch (const std::bad_alloc&) {
        bytes.clear();
    }
    return Ptr();
}

void Buffer::Print(std::FILE* out) const {
    if (!out) out = stdout;
    std::uint32_t at = 0;
    do { // a group reads as one little-endian word
        std::fprintf(out, "%04x: ", at);
        for (std::uint32_t i = at + 4; i-- > at;) i < Size() ? std::fprintf(out, "%02x", bytes[i]) : std::fputs("--", out);
        std::fputs(" : ", out);
        for (std::uint32_t i = at + 4; i-- > at;) std::fputc(getByte(i) >= 32 && getByte(i) <= 126 ? getByte(i) : ' ', out);
        std::fputc('\n', out);
        at += 4;
    } while (at < Size());
}

void Buffer::RawHexPrint(std::FILE* out) const {
    for (const unsigned char byte : bytes) std::fprintf(out ? out : stdout, "%02x ", byte);
}

std::string hex(const Buffer& page, std::uint32_t at, std::uint32_t count) {
    std::string text;
    for (std::uint32_t i = 0; i < count; ++i) {
        const unsigned char byte = page.getByte(at + i);
        char digits[3];
        StringUtils::sasAddrToStr(&byte, digits, 1);
        text += digits;
    }
    return text;
}

namespace {
unsigned char* allocate(std::uint32_t size) {
    auto* data = new (std::nothrow) unsigned char[size]();
    if (!data) throw DynamicBufferException{1};
    return data;
}
} // namespace

DynamicBuffer::DynamicBuffer(std::uint32_t size) { Alloc(size); }

DynamicBuffer::DynamicBuffer(void* data, std::uint32_t size) { Attach(data, size); }

void DynamicBuffer::take(void* newData, std::uint32_t newSize, bool own) {
    if (owned) delete[] static_cast<unsigned char*>(data);
    data = newData, size = newSize, owned = own;
}

void DynamicBuffer::Free() { take(nullptr, 0, false); }

void* DynamicBuffer::Alloc(std::uint32_t newSize) {
    if (newSize)
        take(allocate(newSize), newSize, true);
    else
        Free();
    return data;
}

void* DynamicBuffer::AllocAndPreserve(std::uint32_t newSize, std::uint32_t keep) {
    keep = std::min(keep, size);
    if (keep > newSize) throw DynamicBufferException{2};
    if (!newSize) {
        Free();
        return nullptr;
    }
    unsigned char* newData = allocate(newSize);
    if (keep) std::memcpy(newData, data, keep);
    take(newData, newSize, true);
    return data;
}

void* DynamicBuffer::Attach(void* newData, std::uint32_t newSize) {
    if (newData && newSize)
        take(newData, newSize, false);
    else
        Free();
    return data;
}

void* DynamicBuffer::AttachAndPreserve(void* newData, std::uint32_t newSize, std::uint32_t keep) {
    keep = std::min(keep, size);
    if (keep > (newData ? newSize : 0)) throw DynamicBufferException{2};
    if (newData && newSize) {
        if (keep) std::memmove(newData, data, keep);
        take(newData, newSize, false);
    }
    return data;
}
