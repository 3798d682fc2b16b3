// Byte arrays: one that is owned and copied with its bytes, and a growing store that may also borrow a caller's array.
#pragma once
#include <algorithm>
#include <cstdint>
#include <cstdio>
#include <string>
#include <vector>

class Buffer {
public:
    Buffer() = default;
    explicit Buffer(std::uint32_t size) { Alloc(size, false); }
    Buffer(std::uint32_t size, const unsigned char* data);

    unsigned char* Ptr() { return bytes.empty() ? nullptr : bytes.data(); }
    const unsigned char* CPtr() const { return bytes.empty() ? nullptr : bytes.data(); }
    unsigned char* getAddr() { return Ptr(); }
    std::uint32_t Size() const { return static_cast<std::uint32_t>(bytes.size()); }
    std::uint32_t getSize() const { return Size(); }
    unsigned char& operator[](std::uint32_t i) { return bytes[i]; }
    unsigned char getByte(std::uint32_t i) const { return i < bytes.size() ? bytes[i] : 0; }
    bool operator==(const Buffer&) const = default;

    // A zeroed array of this size, with the old bytes in front when they are to be kept; empty when there is no memory.
    unsigned char* Alloc(std::uint32_t size, bool preserve);
    void Clear() { std::fill(bytes.begin(), bytes.end(), 0); }
    void Print(std::FILE* out) const; // null: standard output
    void RawHexPrint(std::FILE* out) const;

private:
    std::vector<unsigned char> bytes;
};

// Numbers in a page of a device; what lies behind the page's end reads as 0, so a short page does no harm.
inline std::uint32_t be16(const Buffer& page, std::uint32_t at) { return std::uint32_t(page.getByte(at)) << 8 | page.getByte(at + 1); }
inline std::uint32_t be32(const Buffer& page, std::uint32_t at) { return be16(page, at) << 16 | be16(page, at + 2); }
inline std::uint32_t le16(const Buffer& page, std::uint32_t at) { return std::uint32_t(page.getByte(at + 1)) << 8 | page.getByte(at); }
inline std::uint32_t le32(const Buffer& page, std::uint32_t at) { return le16(page, at + 2) << 16 | le16(page, at); }
std::string hex(const Buffer& page, std::uint32_t at, std::uint32_t count); // two upper-case digits per byte

inline void StorEndianSwapBytes(void* data, unsigned int size) {
    std::reverse(static_cast<unsigned char*>(data), static_cast<unsigned char*>(data) + size);
}

struct DynamicBufferException {
    int code; // 1: no memory; 2: the bytes to keep do not fit, or would be lost
};

class DynamicBuffer {
public:
    explicit DynamicBuffer(std::uint32_t size = 0);
    DynamicBuffer(void* data, std::uint32_t size);
    DynamicBuffer(const DynamicBuffer&) = delete;
    DynamicBuffer& operator=(const DynamicBuffer&) = delete;
    ~DynamicBuffer() { Free(); }

    void* Alloc(std::uint32_t size);
    void* AllocAndPreserve(std::uint32_t size, std::uint32_t keep);
    void* Attach(void* data, std::uint32_t size);
    void* AttachAndPreserve(void* data, std::uint32_t size, std::uint32_t keep);
    void Free();
    void* Buffer() const { return data; }
    std::uint32_t Size() const { return size; }
    bool OwnBuffer() const { return owned; }

private:
    void take(void* newData, std::uint32_t newSize, bool own);
    void* data = nullptr;
    std::uint32_t size = 0;
    bool owned = false;
};
