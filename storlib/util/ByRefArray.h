// A growable array whose capacity is counted in bytes and grows by a fixed step.
#pragma once
#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <iterator>
#include <utility>
#include <vector>

template <class T>
class ByRefArray_TC {
public:
    explicit ByRefArray_TC(std::uint32_t initialBytes = 0, std::uint32_t growByBytes = 0) {
        SetGrowBy(growByBytes);
        AllocTo(initialBytes);
    }

    void SetGrowBy(std::uint32_t bytes) { growBy = std::max<std::size_t>((bytes + sizeof(T) - 1) / sizeof(T), 1); }
    // Keeps all entries: the target is never below the room in use.
    void AllocTo(std::uint32_t bytes) {
        std::size_t count = std::max((bytes + sizeof(T) - 1) / sizeof(T), entries.size());
        count = (count + growBy - 1) / growBy * growBy;
        if (count == entries.capacity()) return;
        std::vector<T> moved;
        moved.reserve(count);
        std::move(entries.begin(), entries.end(), std::back_inserter(moved));
        entries.swap(moved);
    }
    void GrowBy(std::uint32_t bytes) { AllocTo(BufferSize() + bytes); }

    // An index outside the array appends.
    bool Insert(std::int32_t index, T record) {
        if (BytesAvailable() < sizeof(T)) GrowBy(sizeof(T));
        entries.insert(IsValid(index) ? entries.begin() + index : entries.end(), std::move(record));
        return true;
    }
    bool InsertBack(T record) { return Insert(-1, std::move(record)); }

    T& operator[](std::int32_t index) { return entries[index]; }
    const T& operator[](std::int32_t index) const { return entries[index]; }
    bool IsValid(std::int32_t index) const { return index >= 0 && static_cast<std::size_t>(index) < entries.size(); }
    std::uint32_t NumEntries() const { return static_cast<std::uint32_t>(entries.size()); }
    std::uint32_t BytesUsed() const { return static_cast<std::uint32_t>(entries.size() * sizeof(T)); }
    std::uint32_t BytesAvailable() const { return BufferSize() - BytesUsed(); }
    std::uint32_t BufferSize() const { return static_cast<std::uint32_t>(entries.capacity() * sizeof(T)); }

    T* Obj_P(std::int32_t index) { return entries.empty() ? nullptr : &entries[index]; }
    std::int32_t LastIndex() const { return static_cast<std::int32_t>(entries.size()) - 1; }
    void RemoveAll() { entries.clear(); } // keeps the room
    void clear() { RemoveAll(); }

    auto begin() { return entries.begin(); }
    auto end() { return entries.end(); }
    auto begin() const { return entries.begin(); }
    auto end() const { return entries.end(); }

private:
    std::vector<T> entries;
    std::size_t growBy = 1; // in records
};
