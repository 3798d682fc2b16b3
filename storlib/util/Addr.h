// The address of an object in the storage tree: the numbers that lead to it, each set or unset.
#pragma once
#include <compare>
#include <cstdint>
#include <cstdio>
#include <vector>

#include "storlib/util/ModelEnums.h"
#include "storlib/util/StorTypes.h"

enum AddrType : std::int32_t {
    addrAdapter,
    addrArray,
    addrLogical,
    addrDevice,
    addrChannel,
    addrChunk,
    addrItem,
    addrSASPhy,
    addrStorLib = 10, // a library type without a valid address
    addrInvalid = 20
};

struct address {
    std::uint32_t adapterID, arrayID, logicalDriveID, channelID, deviceID;
};

class Addr {
public:
    Addr() = default;
    explicit Addr(std::uint32_t adapterID) : adapterID(adapterID) {}
    Addr(std::uint32_t adapterID, std::uint32_t arrayID, std::uint32_t logicalDriveID, std::uint32_t channelID, std::uint32_t deviceID,
         std::uint64_t chunkID, std::uint32_t itemID, std::uint32_t sasPhyID)
        : adapterID(adapterID),
          arrayID(arrayID),
          logicalDriveID(logicalDriveID),
          channelID(channelID),
          deviceID(deviceID),
          chunkID(chunkID),
          itemID(itemID),
          sasPhyID(sasPhyID) {}
    explicit Addr(const address& a)
        : adapterID(a.adapterID), arrayID(a.arrayID), logicalDriveID(a.logicalDriveID), channelID(a.channelID), deviceID(a.deviceID) {}

    std::uint32_t getAdapterID() const { return adapterID; }
    std::uint32_t getArrayID() const { return arrayID; }
    std::uint32_t getLogicalDriveID() const { return logicalDriveID; }
    std::uint32_t getChannelID() const { return channelID; }
    std::uint32_t getDeviceID() const { return deviceID; }
    std::uint64_t getChunkID() const { return chunkID; }
    std::uint32_t getItemID() const { return itemID; }
    std::uint32_t getSASPhyID() const { return sasPhyID; }

    void setAdapterID(std::uint32_t id) { adapterID = id; }
    void setArrayID(std::uint32_t id) { arrayID = id; }
    void setLogicalDriveID(std::uint32_t id) { logicalDriveID = id; }
    void setChannelID(std::uint32_t id) { channelID = id; }
    void setDeviceID(std::uint32_t id) { deviceID = id; }
    void setChunkID(std::uint64_t id) { chunkID = id; }
    void setItemID(std::uint32_t id) { itemID = id; }
    void setSASPhyID(std::uint32_t id) { sasPhyID = id; }

    void clear() { *this = Addr(); }
    auto operator<=>(const Addr&) const = default;
    bool IsEqual(const Addr& other) const { return *this == other; }
    AddrType getType() const;
    bool isValid() const { return getType() != addrInvalid; }
    const char* typeName() const { return "Addr"; }
    const char* serializedName() const { return "Addr"; }
    void debug(std::FILE* out) const;

    // ---- Nothing in the system calls these ----

    std::uint32_t getLogicalDeviceID() const { return logicalDriveID; }
    void setLogicalDeviceID(std::uint32_t id) { logicalDriveID = id; }

private:
    std::uint32_t adapterID = kUnset, arrayID = kUnset, logicalDriveID = kUnset, channelID = kUnset, deviceID = kUnset;
    std::uint64_t chunkID = kUnset64;
    std::uint32_t itemID = kUnset, sasPhyID = kUnset;
};

// An address with the type of the library that it belongs to; every object of the tree carries one.
class Addr2 : public Addr {
public:
    Addr2() = default;
    Addr2(EnumStorLibType type, std::uint32_t adapterID, std::uint32_t arrayID, std::uint32_t logicalDriveID, std::uint32_t channelID,
          std::uint32_t deviceID, std::uint64_t chunkID, std::uint32_t itemID, std::uint32_t sasPhyID)
        : Addr(adapterID, arrayID, logicalDriveID, channelID, deviceID, chunkID, itemID, sasPhyID), storLibType(type) {}
    Addr2(EnumStorLibType type, const address& a) : Addr(a), storLibType(type) {}
    Addr2& operator=(const Addr& other) { // keeps the library type
        Addr::operator=(other);
        return *this;
    }

    EnumStorLibType getStorLibType() const { return storLibType; }
    void setStorLibType(EnumStorLibType type) { storLibType = type; }
    void clear() { *this = Addr2(); }
    bool operator==(const Addr2& other) const { return storLibType == other.storLibType && IsEqual(other); }
    bool operator==(const Addr& other) const { return IsEqual(other); } // whatever the library type
    bool IsEqual2(const Addr2& other) const { return *this == other; }
    AddrType getType() const;
    bool isValid() const { return getType() != addrInvalid; }
    const char* typeName() const { return "Addr2"; }

private:
    EnumStorLibType storLibType = storLibNone;
};

// Ordered lists of addresses, for the operations on several objects.
template <class T>
class AddrList : public std::vector<T> {
public:
    using std::vector<T>::vector;
    void addAddr(const T& address) { this->push_back(address); }
    std::uint32_t getAddrCount() const { return static_cast<std::uint32_t>(this->size()); }
    T& getAddr(std::uint32_t i) { return (*this)[i]; }
    const T& getAddr(std::uint32_t i) const { return (*this)[i]; }
};
class AddrCollection : public AddrList<Addr> {
public:
    using AddrList::AddrList;
};
class Addr2Collection : public AddrList<Addr2> {
public:
    using AddrList::AddrList;
};
