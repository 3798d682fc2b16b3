// A segment's links to its provider and consumer, and its element in a configuration document.
#include "RaidModel/Interface/Chunk.h"

#include "RaidModel/Interface/Attributes.h"
#include "RaidModel/Interface/Channel.h"
#include "RaidModel/Interface/ElementReader.h"
#include "RaidModel/Interface/Fields.h"
#include "RaidModel/Interface/HardDrive.h"
#include "RaidModel/Interface/LogicalDrive.h"
#include "storlib/util/StorDebug.h"

Chunk::Chunk() { StorDebugTracer t(getStorLibType(), 0x4020, "Chunk::Chunk()"); }

// Makes a segment between objects that already exist. Its address is taken from the provider, and
// creating it can change the state of the drive.
Chunk::Chunk(RaidObject* from, LogicalDrive* to, std::uint64_t start, std::uint64_t count, EnumChunkType type, std::uint32_t groupNumber,
             EnumChunkState state, std::uint32_t position, std::uint32_t size) {
    StorDebugTracer t(getStorLibType(), 0x4020, "Chunk::Chunk( RaidObject *, ...)");
    // Has to come first: it sets providerHardDrive or providerLogical, on which the address below
    // depends.
    setProvider(from);
    consumer = to;
    startSector = start;
    numSector = count;
    // A drive supplies channel and device numbers, a logical drive its own number. A drive without
    // a channel leaves the channel number untouched.
    if (HardDrive* drive = providerHardDrive) {
        if (drive->getChannel()) getAddr().setChannelID(drive->getChannel()->getChannelID());
        getAddr().setDeviceID(drive->getDeviceID());
        // A ready drive goes online as soon as a segment of it serves a logical drive. Without a
        // consumer, or in another state, the drive stays as it is.
        if (consumer && drive->getState() == driveReady) drive->setStateProperty(driveOnline);
    } else if (providerLogical) {
        getAddr().setLogicalDriveID(providerLogical->getLogicalDriveID());
    }
    // The start sector serves as the chunk's number, so segments of one drive differ by where they
    // begin.
    getAddr().setChunkID(start);
    group = groupNumber;
    groupPosition = position;
    groupSize = size;
    chunkType = type;
    chunkState = state;
}

// Knows its drive by channel and device number alone, with no link to provider or consumer.
// getPhysicalDevice can still find the drive once the chunk is part of a controller's tree.
Chunk::Chunk(std::uint32_t channelID, std::uint32_t deviceID, std::uint64_t start, std::uint64_t count, std::uint32_t reservedWord,
             std::uint32_t groupNumber, EnumChunkType type, EnumChunkState state, std::uint32_t position, std::uint32_t size) {
    StorDebugTracer t(getStorLibType(), 0x4020, "Chunk::Chunk(ULONG channelIDIN, ...) *** DEPRECATED ***");
    getAddr().setChannelID(channelID);
    getAddr().setDeviceID(deviceID);
    getAddr().setChunkID(start);
    startSector = start;
    numSector = count;
    reserved = reservedWord;
    group = groupNumber;
    groupPosition = position;
    groupSize = size;
    chunkType = type;
    chunkState = state;
}

// Values are read from the element first; the links to provider and consumer come from the caller
// and not from the document.
Chunk::Chunk(RaidObject* from, LogicalDrive* to, SimpleXmlParser& parser) {
    StorDebugTracer t(getStorLibType(), 0x4020, "Chunk::Chunk(SimpleXmlParser &xmlParser)");
    build(parser);
    setProvider(from);
    setConsumer(to);
}

// The RaidObject part starts anew, and enclosure and slot are reset instead of being taken from
// the source.
Chunk::Chunk(const Chunk& other) : RaidObject(), ChunkData(other) {
    StorDebugTracer t(getStorLibType(), 0x4020, "Chunk::Chunk(const Chunk &)");
    enclosureID = slotID = kUnset;
}

// Assigning ChunkData overwrites enclosure and slot as well, so the target's own are saved before
// and put back after.
Chunk& Chunk::operator=(const Chunk& other) {
    const std::uint32_t enclosure = enclosureID, slot = slotID;
    ChunkData::operator=(other);
    enclosureID = enclosure;
    slotID = slot;
    return *this;
}

Chunk::~Chunk() { StorDebugTracer t(getStorLibType(), 0x4020, "Chunk::~Chunk()"); }

// Provider, type and state are not compared: segments of two drives are equal if start, length,
// reserved word and group agree.
bool Chunk::operator==(const Chunk& other) const {
    using D = ChunkData;
    return sameFields<D>(*this, other, &D::startSector, &D::numSector, &D::reserved, &D::group);
}

void Chunk::describe(Attributes& visit) {
    // The number is computed from the link, so it is written but never read back into the chunk.
    if (consumer) visit("consumerLogicalID", consumer->getLogicalDriveID(), Full);
    visit("startSector", startSector, Full | Read);
    visit("numSectors", numSector, Full | Read);
    visit("reserved", reserved, Full | Read);
    // Group 0 is left out of a user's saved configuration, while group 2 is written there. Reading
    // is allowed in both cases, since the field still holds its old value when a document arrives.
    visit("group", group, group ? Full | User | Read : Full | Read);
    // An unset position or size is not written, but Read must remain, or a chunk that starts unset
    // could never receive one.
    visit("groupPosition", groupPosition, groupPosition != kUnset ? Full | Read : Read);
    visit("groupSize", groupSize, groupSize != kUnset ? Full | Read : Read);
    visit("chunkType", chunkType, Full | Read);
    visit("chunkState", chunkState, Full | Read);
    // The next three repeat values from above under other names and are not read.
    visit("startBlock", startSector, Full);
    visit("numBlocks", numSector, Full);
    visit("groupNum", group, Full);
    visit("enclosureID", enclosureID, Read); // of a document; else the drive knows its slot
    visit("slotID", slotID, Read);
    // Under the names just read into the fields, a user's configuration gets the drive's present
    // enclosure and slot, each only if it is known.
    if (const HardDrive* drive = providerHardDrive) {
        if (drive->getEnclosureID() != kUnset) visit("enclosureID", drive->getEnclosureID(), User);
        if (drive->getSlotID() != kUnset) visit("slotID", drive->getSlotID(), User);
    }
}

// Changes a copy, so the chunk's own address stays the same. lostDevice alone decides whether both
// numbers are replaced, so lostChannel has to be set together with it.
Addr Chunk::addressInConfig() const {
    Addr place = getAddr();
    if (lostDevice != kUnset) place.setChannelID(lostChannel), place.setDeviceID(lostDevice);
    return place;
}

// No callback is passed, because child elements add nothing to a chunk.
void Chunk::build(SimpleXmlParser& parser) {
    readElement(parser, *this, serializedName());
    build();
}

void Chunk::setProvider(RaidObject* object) {
    provider = object;
    if (!object)
        providerHardDrive = nullptr;
    else if (object->isInstanceOf("HardDrive"))
        providerHardDrive = static_cast<HardDrive*>(object);
    else if (object->isInstanceOf("LogicalDrive"))
        providerLogical = static_cast<LogicalDrive*>(object);
}

// Without a linked drive it climbs the parents to the controller and searches from the root by
// controller, channel and device number. A chunk that is not below a controller gives null.
RaidObject* Chunk::getPhysicalDevice() const {
    if (providerHardDrive) return providerHardDrive;
    RaidObject* controller = getParent();
    while (controller && !controller->isInstanceOf("Adapter")) controller = controller->getParent();
    if (!controller) return nullptr;
    return controller->getRoot()->getObject(controller->getAdapterID(), kUnset, kUnset, getChannelID(), getDeviceID());
}
