// Arrays of drives and preserved logical drives.
#include "RaidModel/Interface/Array.h"

#include "RaidModel/Interface/Adapter.h"
#include "RaidModel/Interface/Attributes.h"
#include "RaidModel/Interface/Chunk.h"
#include "RaidModel/Interface/Fields.h"
#include "RaidModel/Interface/FilterCollection.h"
#include "RaidModel/Interface/HardDrive.h"
#include "storlib/util/StorDebug.h"

Array::Array() { StorDebugTracer t(getStorLibType(), 0x4020, "Array::Array()"); }

// The array number is kept in the object's address and not in ArrayData. The stripe size starts at
// 0 and is given later through setStripeSize.
Array::Array(Adapter* controller, std::uint32_t arrayID, std::uint64_t blocks, std::uint64_t freeBlocks, std::int32_t level)
    : ArrayData{controller, blocks, freeBlocks, level, 0} {
    StorDebugTracer t(getStorLibType(), 0x4020, "Array::Array(Adapter *, ...)");
    getAddr().setArrayID(arrayID);
}

// The RaidObject part starts anew instead of being copied, so the array number has to be carried
// over by hand. The adapter pointer comes along with ArrayData.
Array::Array(const Array& other) : RaidObject(), ArrayData(other) {
    StorDebugTracer t(getStorLibType(), 0x4020, "Array::Array(const Array &)");
    getAddr().setArrayID(other.getArrayID());
}

// Unlike the copy constructor this leaves `adapter` alone: the target stays with the controller it
// had.
Array& Array::operator=(const Array& other) {
    using D = ArrayData;
    getAddr().setArrayID(other.getArrayID());
    copyFields<D>(*this, other, &D::size, &D::freeSpace, &D::nestedLevel, &D::stripeSize);
    return *this;
}

Array::~Array() { StorDebugTracer t(getStorLibType(), 0x4020, "Array::~Array()"); }

// Controller and stripe size take no part, so arrays of two controllers can be equal.
bool Array::operator==(const Array& other) const {
    using D = ArrayData;
    return getArrayID() == other.getArrayID() && sameFields<D>(*this, other, &D::size, &D::freeSpace, &D::nestedLevel);
}

// All four are visited for the full form alone; they neither reach a user's saved configuration
// nor are read back.
void Array::describe(Attributes& visit) {
    visit("size", size, Full);
    visit("freeSpace", freeSpace, Full);
    visit("nestedLevel", nestedLevel, Full);
    visit("stripeSize", stripeSize, Full);
}

// Whatever is added below the array takes over its number, so an object's address tells which
// array it is in.
void Array::descendantAdded(RaidObject* object) {
    RaidObject::descendantAdded(object);
    object->getAddr().setArrayID(getArrayID());
}

// The drives are found by address and not through pointers held in the chunks. Without a
// controller there is nothing to search, and `out` stays as it was; a chunk whose device is not
// found is passed over.
void Array::getHardDrives(std::vector<HardDrive*>& out) {
    if (!adapter) return;
    for (const Chunk* chunk : each<Chunk>(this)) {
        RaidObject* device = adapter->getObject(adapter->getAdapterID(), kUnset, kUnset, chunk->getChannelID(), chunk->getDeviceID());
        if (device) device->fileIn(out);
    }
}

PreservedLogicalDrive::PreservedLogicalDrive() {
    StorDebugTracer t(getStorLibType(), 0x4020, "PreservedLogicalDrive::PreservedLogicalDrive()");
}

PreservedLogicalDrive::PreservedLogicalDrive(std::uint32_t containerNumber, std::uint32_t cachedPercentage, std::uint32_t cachedPages,
                                             std::uint64_t containerUID)
    : PreservedLogicalDriveData{containerNumber, cachedPercentage, cachedPages, containerUID} {
    StorDebugTracer t(getStorLibType(), 0x4020, "PreservedLogicalDrive::PreservedLogicalDrive(UINT, UINT, UINT32, UINT64)");
}

// As with Array, the data is copied while the RaidObject part starts anew.
PreservedLogicalDrive::PreservedLogicalDrive(const PreservedLogicalDrive& other) : RaidObject(), PreservedLogicalDriveData(other) {
    StorDebugTracer t(getStorLibType(), 0x4020, "PreservedLogicalDrive::PreservedLogicalDrive(const PreservedLogicalDrive &)");
}

PreservedLogicalDrive::~PreservedLogicalDrive() {
    StorDebugTracer t(getStorLibType(), 0x4020, "PreservedLogicalDrive::~PreservedLogicalDrive()");
}
