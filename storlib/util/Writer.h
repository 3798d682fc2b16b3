// The interface through which every object of the storage tree writes itself, one call for each attribute.
#pragma once
#include <cstdint>

class Addr;
class RaidObject;

class Writer {
public:
    virtual ~Writer() = default;
    virtual void writeChar(const char* name, char value) = 0;
    virtual void writeUChar(const char* name, unsigned char value) = 0;
    virtual void writeLong(const char* name, std::int32_t value) = 0;
    virtual void writeULong(const char* name, std::uint32_t value) = 0;
    virtual void writeShort(const char* name, short value) = 0;
    virtual void writeUShort(const char* name, unsigned short value) = 0;
    virtual void writeInt(const char* name, int value) = 0;
    virtual void writeUInt(const char* name, unsigned int value) = 0;
    virtual void writeUIntHex(const char* name, unsigned int value) = 0;
    virtual void writeFloat(const char* name, float value) = 0;
    virtual void writeDouble(const char* name, double value) = 0;
    virtual void writeU64(const char* name, std::uint64_t value) = 0;
    virtual void writeI64(const char* name, std::int64_t value) = 0;
    virtual void writeBlockT(const char* name, std::uint64_t value) = 0; // a block count or size
    virtual void writeBool(const char* name, bool value) = 0;
    virtual void writeString(const char* name, const char* value) = 0;
    virtual void writeASCIIString(const char* name, char* value) = 0; // clears bit 7 of every byte of the value in place
    virtual void writeObject(const RaidObject* object) = 0;           // without its children
    virtual void writeObject(const RaidObject& object) = 0;
    virtual void writeObject(const Addr* address) = 0;
    virtual void writeObject(const Addr& address) = 0;
    virtual void writeAddr(const Addr* address) = 0; // the fields that are set, as attributes of the current object
    virtual void writeAddrDefinedIDsOnly(const Addr& address) = 0;
    virtual void writeAddr(const Addr& address) = 0;
    virtual void writeTree(const RaidObject* root) = 0;
    virtual void writeTree(const RaidObject& root) = 0;
    virtual void writeRawString(const char* text) = 0;
    virtual void writeBinary(const char* name, const char* data, std::uint32_t length) = 0;
    virtual void addTag(const char* text) = 0;
};
