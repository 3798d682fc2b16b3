// An array of drives, and the record of a logical drive whose controller cache was preserved.
#pragma once

#include <cstdint>
#include <vector>

#include "RaidModel/Interface/RaidObject.h"
#include "storlib/util/Ret.h"
#include "storlib/util/StorTypes.h"

// Only pointers to these two appear below, so their headers are not needed here.
class Adapter;
class HardDrive;

// Kept apart from RaidObject so that a copy can take all the data at once while the object itself
// starts fresh. The constructor of Array fills the members by position, so their order must match
// its list.
struct ArrayData {
    // Not owned: the destructor does not delete it. It may be null, and getHardDrives then finds
    // nothing.
    Adapter* adapter = nullptr;
    std::uint64_t size = 0, freeSpace = 0;
    std::int32_t nestedLevel = 0, stripeSize = 0;
};

class Array : public RaidObject, public ArrayData {
public:
    static constexpr ClassInfo kClass{"Array", "Array", &RaidObject::kClass};
    const ClassInfo& classInfo() const override { return kClass; }

    Array();
    Array(Adapter* adapter, std::uint32_t arrayID, std::uint64_t size, std::uint64_t freeSpace, std::int32_t nestedLevel);
    Array(const Array& other);
    Array& operator=(const Array& other);
    ~Array() override;
    bool operator==(const Array& other) const;

    void writeTo(Writer* writer) const override { Serializable::writeTo(writer); } // without type and address
    void describe(Attributes& visit) override;
    // Runs for objects that are added below the array and gives them its number.
    void descendantAdded(RaidObject* object) override;

    std::uint64_t getSize() const { return size; }
    std::uint64_t getFreeSpace() const { return freeSpace; }
    Adapter* getAdapter() const { return adapter; }
    std::int32_t getStripeSize() const { return stripeSize; }
    // The only way to give a stripe size to an array that was not copied or assigned from another,
    // since no constructor takes one.
    void setStripeSize(std::int32_t value) { stripeSize = value; }
    void getHardDrives(std::vector<HardDrive*>& out); // appends the drive of each chunk, one entry for each

    // ---- Nothing in the system calls this ----

    std::int32_t getNestedLevel() const { return nestedLevel; }
};

// Filled by position in the constructor of PreservedLogicalDrive, so the order counts here too.
// The pages start as kUnset, which keeps "not told" apart from a count of 0.
struct PreservedLogicalDriveData {
    std::uint32_t preservedContainerNumber = 0, preservedCachedPercentage = 0, preservedCachedPages = kUnset;
    std::uint64_t preservedContainerUID = 0;
};

// A record of values given at construction; it has no setters and no `describe` of its own.
class PreservedLogicalDrive : public RaidObject, public PreservedLogicalDriveData {
public:
    static constexpr ClassInfo kClass{"PreservedLogicalDrive", "PreservedLogicalDrive", &RaidObject::kClass};
    const ClassInfo& classInfo() const override { return kClass; }

    PreservedLogicalDrive();
    PreservedLogicalDrive(std::uint32_t containerNumber, std::uint32_t cachedPercentage, std::uint32_t cachedPages,
                          std::uint64_t containerUID);
    PreservedLogicalDrive(const PreservedLogicalDrive& other);
    ~PreservedLogicalDrive() override;

    // Does nothing here and reports -1. A class that can reach the controller has to override it.
    virtual Ret clearPreservedLogicalDriveCache() { return Ret(-1); }

    std::uint32_t getPreservedContainerNumber() const { return preservedContainerNumber; }
    std::uint32_t getPreservedCachedPercentage() const { return preservedCachedPercentage; }
    std::uint32_t getPreservedCachedPages() const { return preservedCachedPages; }

    // ---- Nothing in the system calls this ----

    std::uint64_t getPreservedContainerUID() const { return preservedContainerUID; }
};
