// Writes objects, addresses and whole trees as XML text.
#pragma once
#include <cstdint>
#include <string_view>

#include "storlib/util/TextBuffer.h"
#include "storlib/util/Writer.h"

// Builds XML in one text that only grows at its end, and which the creator reads through the
// pointer given to the constructor. Each attribute call adds to whatever stands last, so an
// element must have been opened and not yet closed. Reference overloads forward to the pointer
// overloads, so an override of the pointer form serves both.
class Addr2;

// The operations that look into a RaidObject have their bodies beside that class.
class XMLWriter : public Writer {
public:
    // The pointer variable must outlive the writer, which stores a new address in it whenever the
    // block is replaced. The writer owns the block, so the user must neither free it nor read it
    // after the writer is gone.
    explicit XMLWriter(char** pBuf) : text(pBuf) {}

    void writeChar(const char* name, char value) override;
    void writeUChar(const char* name, unsigned char value) override;
    void writeLong(const char* name, std::int32_t value) override;
    void writeULong(const char* name, std::uint32_t value) override;
    void writeShort(const char* name, short value) override;
    // The integer forms differ only in type; all write plain decimal digits.
    void writeUShort(const char* name, unsigned short value) override;
    void writeInt(const char* name, int value) override;
    void writeUInt(const char* name, unsigned int value) override;
    void writeUIntHex(const char* name, unsigned int value) override;
    void writeFloat(const char* name, float value) override;
    void writeDouble(const char* name, double value) override;
    void writeU64(const char* name, std::uint64_t value) override;
    void writeI64(const char* name, std::int64_t value) override;
    void writeBlockT(const char* name, std::uint64_t value) override;
    void writeBool(const char* name, bool value) override;
    void writeString(const char* name, const char* value) override;
    void writeASCIIString(const char* name, char* value) override;
    void writeObject(const RaidObject* object) override;
    void writeObject(const RaidObject& object) override { writeObject(&object); }
    void writeObject(const Addr* address) override;
    void writeObject(const Addr& address) override { writeObject(&address); }
    void writeAddr(const Addr* address) override;
    // Equal to writeAddr, which already leaves unset fields out.
    void writeAddrDefinedIDsOnly(const Addr& address) override { writeAddr(&address); }
    void writeAddr(const Addr& address) override { writeAddr(&address); }
    void writeTree(const RaidObject* root) override;
    void writeTree(const RaidObject& root) override { writeTree(&root); }
    void writeRawString(const char* text) override;
    void writeBinary(const char* name, const char* data, std::uint32_t length) override;
    void addTag(const char* text) override;

    // From here on the operations are not part of Writer and need an XMLWriter to be called.
    virtual void writeDoubleToThreeDecimal(const char* name, double value);
    // The static type of the pointer picks the overload: an Addr2 passed as an Addr loses its
    // storlibType.
    virtual void writeObject(const Addr2* address);
    virtual void writeObject(const Addr2& address) { writeObject(&address); }
    virtual void writeAddrAll(const Addr* address); // unset fields too
    virtual void writeAddrAll(const Addr& address) { writeAddrAll(&address); }
    virtual void writeAddr2(const Addr2* address);
    virtual void writeAddr2(const Addr2& address) { writeAddr2(&address); }
    virtual void writeAddr2All(const Addr2* address);
    virtual void writeAddr2All(const Addr2& address) { writeAddr2All(&address); }
    virtual void writeUserConfigTree(const RaidObject* root); // what a saved configuration holds of a tree
    // The announced size, not the length: 0 before the first append, then at least 512. Ten
    // characters give 512 here and 10 from getStrSize, which leaves out the NUL.
    virtual std::uint32_t getBuffSize() const { return text.size(); }
    virtual std::uint32_t getStrSize() const { return text.length(); }

    // Copies exactly length characters, NULs included, whereas the next form stops at the first
    // NUL and must not get null.
    void append(const char* more, unsigned int length) { text.append({more, length}); }
    void append(const char* more) { text.append(more); }
    void append(char c) { text.append({&c, 1}); }
    static char GetHexDigit(char byte, int high); // lower-case digit of the high or the low half

private:
    // The value must already be escaped.
    void attribute(const char* name, std::string_view value);
    template <class T>
    void number(const char* name, T value);
    void decimals(const char* name, double value, int digits);

    static constexpr std::uint32_t indentationStep = 4;
    TextBuffer text;
    std::uint32_t indentation = 0; // of the tree being written, in blanks
};
