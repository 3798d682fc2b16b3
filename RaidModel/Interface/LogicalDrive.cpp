// The state, settings and relations of a logical drive, and its element in a configuration document.
#include "RaidModel/Interface/LogicalDrive.h"

#include <strings.h>

#include <algorithm>
#include <cstdio>
#include <string_view>

#include "RaidModel/Interface/Adapter.h"
#include "RaidModel/Interface/Attributes.h"
#include "RaidModel/Interface/Chunk.h"
#include "RaidModel/Interface/ElementReader.h"
#include "RaidModel/Interface/Fields.h"
#include "RaidModel/Interface/HardDrive.h"
#include "storlib/util/Blocks.h"
#include "storlib/util/Progress.h"
#include "storlib/util/StorDebug.h"

namespace {

// Carries a logical drive between its fields, its XML attributes and its place in the object tree.
// describe() names the attributes and build() parses two that need special treatment. For a whole
// element, BasicLogicalDrive reads the children and passes them to addNested() or addSegment(),
// which attach them with addChild(); descendantAdded() then sorts the segments into
// hardDriveChunks and logicalDriveChunks. The disk drives have to be read before the logical
// drives, because addSegment() looks for the drive's matching segment.
constexpr unsigned kBoth = Full | User;

// Pads to eight digits, so 255 becomes "000000FF". A 32-bit number needs no more than that, and
// the ninth character holds the terminator.
FixedText<8> hexadecimal(std::uint32_t number) {
    char digits[9];
    std::snprintf(digits, sizeof digits, "%08X", number);
    return digits;
}

// The result is the index in the table, with case ignored: "gb" gives 1. An unknown unit gives 3,
// one past the last entry.
std::int32_t sizeUnitOf(const char* text) {
    static constexpr const char* kUnits[] = {"MB", "GB", "TB"};
    return std::find_if(std::begin(kUnits), std::end(kUnits), [&](const char* unit) { return !strcasecmp(unit, text); }) - kUnits;
}

} // namespace

LogicalDrive::LogicalDrive() { StorDebugTracer t(getStorLibType(), 0x4020, "LogicalDrive::LogicalDrive()"); }

LogicalDrive::LogicalDrive(Adapter* controller, Array* owner, std::uint32_t id, EnumLogicalDeviceState reported, EnumRaidLevel level,
                           std::uint64_t data, std::uint64_t parity, bool blocked, EnumLogicalDriveCacheMode writeCache, bool lastDrive,
                           bool osPartition) {
    StorDebugTracer t(getStorLibType(), 0x4020, "LogicalDrive::LogicalDrive(Adapter *, Array *, ...)");
    adapter = controller;
    array = owner;
    // The ID lives in the address and not in LogicalDriveData, which is why copying, assignment
    // and comparison handle it separately.
    getAddr().setLogicalDriveID(id);
    state = reported;
    raidLevel = level;
    dataSpace = data;
    paritySpace = parity;
    blockedAccess = blocked;
    writeCacheMode = writeCache;
    lastDriveInArray = lastDrive;
    OSPartition = osPartition;
}

// Sets just the controller and the ID; the remaining fields keep their defaults.
LogicalDrive::LogicalDrive(Adapter* controller, std::uint32_t id) {
    StorDebugTracer t(getStorLibType(), 0x4020, "LogicalDrive::LogicalDrive(Adapter *, STORID_T, ...)");
    adapter = controller;
    getAddr().setLogicalDriveID(id);
}

// The RaidObject base starts fresh, so the copy takes over the data but not the place in the tree.
LogicalDrive::LogicalDrive(const LogicalDrive& other) : RaidObject(), LogicalDriveData(other) {
    StorDebugTracer t(getStorLibType(), 0x4020, "LogicalDrive::LogicalDrive(const LogicalDrive &)");
    getAddr().setLogicalDriveID(other.getLogicalDriveID());
    using D = LogicalDriveData;
    // Puts these seven fields back to their defaults after the bulk copy: the copy of a drive with
    // a name starts with the default name. Assignment does not do this.
    copyFields<D>(*this, D(), &D::name, &D::userSizeInput, &D::userSize, &D::userSizeUnit, &D::readCacheMode, &D::initMethod,
                  &D::blockSize);
}

LogicalDrive& LogicalDrive::operator=(const LogicalDrive& other) {
    // The target stores what the getter returns, not the raw field that the bulk assignment
    // copies. It is fetched first so that the assignment cannot affect it when both sides are the
    // same object.
    const EnumLogicalDriveCacheMode otherReadCacheMode = other.getReadCacheMode();
    LogicalDriveData::operator=(other);
    readCacheMode = otherReadCacheMode;
    getAddr().setLogicalDriveID(other.getLogicalDriveID());
    return *this;
}

LogicalDrive::~LogicalDrive() { StorDebugTracer t(getStorLibType(), 0x4020, "LogicalDrive::~LogicalDrive()"); }

bool LogicalDrive::operator==(const LogicalDrive& other) const {
    using D = LogicalDriveData;
    // Adapter and array are compared as pointers, so equal drives under two different Adapter
    // objects are unequal. Name, stripe size and cache settings do not count.
    return getLogicalDriveID() == other.getLogicalDriveID() &&
           sameFields<D>(*this, other, &D::adapter, &D::array, &D::state, &D::raidLevel, &D::dataSpace, &D::paritySpace, &D::blockedAccess,
                         &D::writeCacheMode, &D::lastDriveInArray, &D::OSPartition);
}

// Some names are visited twice with different flags, because what is written is not the field that
// reading fills. A visit without Read leaves its field alone when a document is read.
void LogicalDrive::describe(Attributes& visit) {
    visit("state", state, Full | Read);
    visit("subState", subState, Full | Read);
    visit("raidLevel", raidLevel, kBoth | Read);
    visit("userSizeInput", userSizeInput, Read);
    visit("size", blocksToMegabytes(dataSpace, smallBlock), User); // whatever its blocks are: saved files count so
    // Reading puts the number into userSize, while the User form above derives it from dataSpace.
    visit("size", userSize, Read);
    // Fixed to match the megabytes written as size; build() turns the unit into userSizeUnit.
    visit("sizeUnit", "MB", User);
    visit("dataSpace", dataSpace, kBoth | Read);
    visit("paritySpace", paritySpace, Full | Read);
    visit("blockedAccess", blockedAccess, Full | Read);
    visit("writeCacheMode", writeCacheMode, Full | Read);
    visit("lastDriveInArray", lastDriveInArray, Full | Read);
    visit("OSPartition", OSPartition, Full | Read);
    visit("hasPartition", hasPartition, Full | Read);
    visit("stripeSize", stripeSize, kBoth | Read);
    visit("BlockSize", blockSize, Full);
    visit("osDiskNumber", osDiskNumber, Full | Read);
    visit("uniqueID", hexadecimal(uniqueID), Full); // build() reads it
    visit("taskPriority", taskPriority, kBoth | Read);
    // The User form gets initQuick whatever the drive holds, while reading stores the document's
    // choice in initMethod.
    visit("initMethod", initQuick, User);
    visit("initMethod", initMethod, Read);
    visit("bTaskInProgress", taskInProgress, Full | Read);
    visit("snapshotType", snapshotType, Full | Read);
    // Relies on the visit just above: when reading, snapshotType already has its new value here,
    // so the details are looked for if the document names a type. Keep this order.
    if (snapshotType) {
        visit("snapshotBUMode", snapshotBUMode, Full | ReadAlways);
        visit("snapshotBUComplete", snapshotBUComplete, Full | ReadAlways);
        visit("snapshotPartnerID", snapshotPartnerID, Full | ReadAlways);
        visit("snapshotCapacityUsed", snapshotCapacityUsed, Full | ReadAlways);
    }
    visit("raid5EEState", raid5EEState, Full | Read);
    visit("numMissingMembers", numMissingMembers, Full | Read);
    // A zero type is left out of the Full form, yet it can still be read, so the Read flag remains
    // in both cases.
    visit("morphType", morphType, morphType ? Full | Read : Read);
    // The field is signed and kUnset is not, hence the cast before comparing.
    visit("morphPartnerID", morphPartnerID, morphPartnerID != static_cast<std::int32_t>(kUnset) ? Full | Read : Read);
    visit("name", name, kBoth | Read);
    visit("driveLetter", getDriveLetter(), Full);
    visit("unixmountpoint", getUnixMountPoint(), Full);
    visit("pmEnabled", pmEnabled, kBoth | Read);
    visit("pmStandbyTimer", pmStandbyTimer, kBoth | Read);
    visit("pmOffTimer", pmOffTimer, kBoth | Read);
    visit("pmVerifyTimer", pmVerifyTimer, kBoth | Read);
    // The Full form writes the same field as BlockSize, with a capital letter. Attribute names
    // differ by case in XML, so the two spellings are not interchangeable.
    visit("blockSize", blockSize, User | Read);
    visit("pmState", pmState, kBoth | Read);
    visit("isTessel", isTessel, isTessel ? kBoth | Read : Read);
    visit("tesselPreferredSetting", tesselPreferredSetting, kBoth | Read);
    visit("tesselSetting", tesselSetting, kBoth | Read);
    visit("tesselWriteCachePreferredSetting", tesselWriteCachePreferredSetting, kBoth | Read);
    visit("tesselWriteCacheSetting", tesselWriteCacheSetting, kBoth | Read);
    visit("tesselWriteCachePolicySetting", tesselWriteCachePolicySetting, kBoth | Read);
    visit("tesselWCProtected", tesselWCProtected, kBoth | Read);
    // Tests isTessel, which must therefore be visited earlier; when reading, it has been filled by
    // then.
    visit("tesselWCNoBattery", tesselWCNoBattery, isTessel ? kBoth | Read : Read);
    visit("tesselWCNonRedundant", tesselWCNonRedundant, isTessel ? kBoth | Read : Read);

    visit("disksetID", disksetID, Live);
    // The live forms carry the name field under this attribute name.
    visit("logicalName", name, Live | LiveUser | Read);
    visit("quickInit", quickInit, Live);
    visit("unconfig", unconfig, Live);
    visit("readOnly", readOnly, Live);
    visit("locked", locked, Live);
    visit("forcedOnline", forcedOnline, Live);
    visit("noBuild", createdWithNoBuild, Live);
    visit("readCacheMode", readCacheMode, Live | Read);
    visit("writeCacheSetting", writeCacheSetting, Live | LiveUser | Read);
    visit("readCacheSetting", readCacheSetting, Live | LiveUser | Read);
    visit("badBlockCount", badBlockCount, Live);
    // The value 0xFFFFFFFF stands for no container, so container 0 is still written.
    if (hiddenRaidVolumeContainer != 0xFFFFFFFF) visit("rirSnapshotTopContainer", hiddenRaidVolumeContainer, Live);
    if (!secondaryLogicals.empty()) visit("rirSecContainers", secondaryLogicals, Live);
    visit("forceOnlineFlags", forceOnlineFlags, Live);
}

void LogicalDrive::build() {
    RaidObject::build();
    // A missing attribute leaves userSizeUnit as it was. The visit in describe() has no Read flag,
    // so this is where the unit comes in.
    if (attributes.Exists("sizeUnit")) userSizeUnit = sizeUnitOf(attributes.GetValue("sizeUnit"));
    // Base 16 matches the text from hexadecimal(): "000000FF" comes back as 255.
    if (attributes.Exists("uniqueID")) uniqueID = parseNumber<std::uint32_t>(attributes.GetValue("uniqueID"), 16);
}

// Every ancestor hears of a new object, so this sees the segments of nested logical drives too.
void LogicalDrive::descendantAdded(RaidObject* object) {
    RaidObject::descendantAdded(object);
    // The cast below is valid just for segments, so other objects have to leave here.
    if (!object->isInstanceOf("Chunk")) return;
    auto* chunk = static_cast<Chunk*>(object);
    // The device ID takes precedence: a segment with one lies on a disk drive even if it also
    // names a logical drive. One with neither ID enters no list.
    if (chunk->getDeviceID() != kUnset) {
        hardDriveChunks.push_back(chunk);
        // Adds an entry per segment, so a drive with two segments appears twice. The provider must
        // be known by now, since nothing here adds the drive later.
        if (chunk->getProviderHardDrive()) hardDrives.push_back(chunk->getProviderHardDrive());
    } else if (chunk->getLogicalDriveID() != kUnset) {
        logicalDriveChunks.push_back(chunk);
        if (chunk->getProviderLogical()) logicalDrives.push_back(chunk->getProviderLogical());
    }
}

Ret LogicalDrive::getProgress(ProgressCollection& list) { return list.addTaskOf(*this); }

Ret LogicalDrive::setName(const char* text) {
    // A null pointer counts as an empty name.
    name = text ? text : "";
    return Ret();
}

void LogicalDrive::setHasPartitionProperty(EnumLogicalDriveHasPartition value) {
    hasPartition = value;
    // Keeps the older flag in step: values other than partitionYes, an unknown one included, clear
    // it.
    OSPartition = value == partitionYes;
}

// Combines a newly reported state with the present one, so that a drive can be both degraded and
// busy with a task. It is meant for several reports in a row, and the result depends on what state
// holds before the call.
void LogicalDrive::mergeStateProperty(EnumLogicalDeviceState reported) {
    // Each row gives a report, the state it meets and the result. Reporting logicalReconfiguring
    // on a degraded drive gives logicalDegradedReconfiguring, and the two reports in reverse order
    // give the same. No pair occurs twice, so the order of the rows does not matter.
    static constexpr struct {
        EnumLogicalDeviceState reported, present, merged;
    } kMerges[] = {
        {logicalDegraded, logicalDegradedReconfiguring, logicalDegradedReconfiguring},
        {logicalDegraded, logicalDegradedSystemTask, logicalDegradedSystemTask},
        {logicalDegraded, logicalReconfiguring, logicalDegradedReconfiguring},
        {logicalDegraded, logicalSystemTask, logicalDegradedSystemTask},
        {logicalReconfiguring, logicalOptimal, logicalReconfiguring},
        {logicalReconfiguring, logicalDegraded, logicalDegradedReconfiguring},
        {logicalReconfiguring, logicalSuboptimal, logicalSuboptimalReconfiguring},
        {logicalSystemTask, logicalOptimal, logicalSystemTask},
        {logicalSystemTask, logicalDegraded, logicalDegradedSystemTask},
        {logicalSystemTask, logicalSuboptimal, logicalSuboptimalSystemTask},
        {logicalSuboptimal, logicalDoesNotExist, logicalSuboptimal},
        {logicalSuboptimal, logicalOptimal, logicalSuboptimal},
        // One leg of a RAID 60 rebuilds while another has no redundancy left.
        {logicalSuboptimalRebuilding, logicalDegraded, logicalDegradedRebuilding},
        {logicalSuboptimalRebuilding, logicalDegradedRebuilding, logicalDegradedRebuilding},
    };
    if (state == logicalFailed) return; // no task and no other leg brings the data back
    for (const auto& merge : kMerges) {
        if (merge.reported != reported || merge.present != state) continue;
        state = merge.merged;
        return;
    }
    // Has to follow the table: a report of logicalDegraded would otherwise overwrite a running
    // reconfiguration instead of merging with it.
    switch (reported) { // from any other state
        case logicalFailed:
        case logicalDegraded:
        case logicalDegradedRebuilding:
        case logicalFlushing:
        case logicalSuboptimalRebuilding:
            state = reported;
            break;
        // Other reports are dropped. logicalOptimal is one of them, so it cannot improve a state
        // recorded earlier.
        default:
            break;
    }
}

// Null when there are no segments, and the first of several equally small ones. Spare segments in
// the list take part as well.
Chunk* LogicalDrive::getSmallestChunk() const {
    const auto smallest = std::min_element(hardDriveChunks.begin(), hardDriveChunks.end(),
                                           [](const Chunk* a, const Chunk* b) { return a->getNumSector() < b->getNumSector(); });
    return smallest == hardDriveChunks.end() ? nullptr : *smallest;
}

// Checks by address and leaves the work to the drive, whose addAssignedLogical() calls back with
// recordSpare(). Both ways of assigning a spare thus end in the same code.
void LogicalDrive::addAssignedSpare(HardDrive* drive) {
    const auto same = [&](const HardDrive* spare) { return spare->getAddr2().IsEqual2(drive->getAddr2()); };
    if (std::none_of(assignedSpares.begin(), assignedSpares.end(), same)) drive->addAssignedLogical(this);
}

BasicLogicalDrive::BasicLogicalDrive() { StorDebugTracer t(getStorLibType(), 0x4020, "BasicLogicalDrive::BasicLogicalDrive()"); }

BasicLogicalDrive::BasicLogicalDrive(Adapter* adapter, Array* array, std::uint32_t id, EnumLogicalDeviceState state,
                                     EnumRaidLevel raidLevel, std::uint64_t dataSpace, std::uint64_t paritySpace, bool blockedAccess,
                                     EnumLogicalDriveCacheMode writeCacheMode, bool lastDriveInArray, bool OSPartition)
    : LogicalDrive(adapter, array, id, state, raidLevel, dataSpace, paritySpace, blockedAccess, writeCacheMode, lastDriveInArray,
                   OSPartition) {
    StorDebugTracer t(getStorLibType(), 0x4020, "BasicLogicalDrive::BasicLogicalDrive(Adapter *, Array *, ...)");
}

BasicLogicalDrive::BasicLogicalDrive(Adapter* controller, SimpleXmlParser& parser) {
    StorDebugTracer t(getStorLibType(), 0x4020, "BasicLogicalDrive::BasicLogicalDrive(Adapter *, SimpleXmlParser &)");
    // Needed before reading, as nested logical drives receive this adapter and addSegment()
    // searches it for disk drives.
    adapter = controller;
    BasicLogicalDrive::build(parser);
}

BasicLogicalDrive::BasicLogicalDrive(const BasicLogicalDrive& other) : LogicalDrive(other) {
    StorDebugTracer t(getStorLibType(), 0x4020, "BasicLogicalDrive::BasicLogicalDrive(const BasicLogicalDrive &)");
}

BasicLogicalDrive::~BasicLogicalDrive() { StorDebugTracer t(getStorLibType(), 0x4020, "BasicLogicalDrive::~BasicLogicalDrive()"); }

void BasicLogicalDrive::build(SimpleXmlParser& parser) {
    // The constructors called here read their own child elements from the same parser, so a nested
    // logical drive is complete with its segments before addNested() gets it.
    readElement(parser, *this, serializedName(), idLogicalDrive, [&](std::string_view tag) {
        if (tag == "LogicalDrive")
            addNested(new BasicLogicalDrive(adapter, parser));
        else if (tag == "Chunk")
            addSegment(new Chunk(nullptr, this, parser));
    });
    // The overload without a parser converts the attributes once the element has been read.
    build();
}

void BasicLogicalDrive::addNested(BasicLogicalDrive* nested) {
    addChild(nested);
    secondLevelLogicals.push_back(nested);
    std::vector<RaidObject*> segments;
    nested->getChildren(segments, "Chunk", false, false);
    for (RaidObject* segment : segments) {
        // The segments were created with the nested drive as their consumer. Now the outer drive
        // becomes the consumer and the nested one the provider, which places them between the two
        // levels.
        static_cast<Chunk*>(segment)->setConsumer(this);
        static_cast<Chunk*>(segment)->setProvider(nested);
    }
}

// The drive's own object for the same segment was read before; both then name the drive and this logical drive.
void BasicLogicalDrive::addSegment(Chunk* segment) {
    // Without an adapter there are no drives to search, and the segment joins the tree with no
    // provider.
    if (adapter) {
        for (HardDrive* drive : adapter->drivesAt(segment->getChannelID(), segment->getDeviceID())) {
            for (Chunk* own : drive->chunks) {
                // The two objects come from different elements, so they are matched by address and
                // not by pointer.
                if (!own->getAddr2().IsEqual2(segment->getAddr2())) continue;
                own->setConsumer(this);
                segment->setProvider(drive);
            }
        }
    }
    // Must come after the search: addChild() leads to descendantAdded(), which enters the drive in
    // hardDrives just if the provider is already set.
    addChild(segment);
}
