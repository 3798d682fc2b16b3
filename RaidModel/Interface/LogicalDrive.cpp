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

constexpr unsigned kBoth = Full | User;

FixedText<8> hexadecimal(std::uint32_t number) {
    char digits[9];
    std::snprintf(digits, sizeof digits, "%08X", number);
    return digits;
}

template <class Self, class Visit>
void describe(Self& self, Visit&& visit) {
    visit("state", self.state, Full | Read);
    visit("subState", self.subState, Full | Read);
    visit("raidLevel", self.raidLevel, kBoth | Read);
    visit("userSizeInput", self.userSizeInput, Read);
    visit("size", blocksToMegabytes(self.dataSpace, smallBlock), User); // whatever its blocks are: saved files count so
    visit("size", self.userSize, Read);
    visit("sizeUnit", "MB", User);
    visit("dataSpace", self.dataSpace, Full | Read);
    visit("paritySpace", self.paritySpace, Full | Read);
    visit("blockedAccess", self.blockedAccess, Full | Read);
    visit("writeCacheMode", self.writeCacheMode, Full | Read);
    visit("lastDriveInArray", self.lastDriveInArray, Full | Read);
    visit("OSPartition", self.OSPartition, Full | Read);
    visit("hasPartition", self.hasPartition, Full | Read);
    visit("stripeSize", self.stripeSize, kBoth | Read);
    visit("BlockSize", self.blockSize, Full);
    visit("osDiskNumber", self.osDiskNumber, Full | Read);
    if constexpr (std::is_const_v<Self>) visit("uniqueID", hexadecimal(self.uniqueID), Full); // build() reads it
    visit("taskPriority", self.taskPriority, kBoth | Read);
    visit("initMethod", initQuick, User);
    visit("initMethod", self.initMethod, Read);
    visit("bTaskInProgress", self.taskInProgress, Full | Read);
    visit("snapshotType", self.snapshotType, Full | Read);
    if (self.snapshotType) {
        visit("snapshotBUMode", self.snapshotBUMode, Full | ReadAlways);
        visit("snapshotBUComplete", self.snapshotBUComplete, Full | ReadAlways);
        visit("snapshotPartnerID", self.snapshotPartnerID, Full | ReadAlways);
        visit("snapshotCapacityUsed", self.snapshotCapacityUsed, Full | ReadAlways);
    }
    visit("raid5EEState", self.raid5EEState, Full | Read);
    visit("numMissingMembers", self.numMissingMembers, Full | Read);
    visit("morphType", self.morphType, self.morphType ? Full | Read : Read);
    visit("morphPartnerID", self.morphPartnerID, self.morphPartnerID != static_cast<std::int32_t>(kUnset) ? Full | Read : Read);
    visit("name", self.name, kBoth | Read);
    visit("driveLetter", self.getDriveLetter(), Full);
    visit("unixmountpoint", self.getUnixMountPoint(), Full);
    visit("pmEnabled", self.pmEnabled, kBoth | Read);
    visit("pmStandbyTimer", self.pmStandbyTimer, kBoth | Read);
    visit("pmOffTimer", self.pmOffTimer, kBoth | Read);
    visit("pmVerifyTimer", self.pmVerifyTimer, kBoth | Read);
    visit("blockSize", self.blockSize, User | Read);
    visit("pmState", self.pmState, kBoth | Read);
    visit("isTessel", self.isTessel, self.isTessel ? kBoth | Read : Read);
    visit("tesselPreferredSetting", self.tesselPreferredSetting, kBoth | Read);
    visit("tesselSetting", self.tesselSetting, kBoth | Read);
    visit("tesselWriteCachePreferredSetting", self.tesselWriteCachePreferredSetting, kBoth | Read);
    visit("tesselWriteCacheSetting", self.tesselWriteCacheSetting, kBoth | Read);
    visit("tesselWriteCachePolicySetting", self.tesselWriteCachePolicySetting, kBoth | Read);
    visit("tesselWCProtected", self.tesselWCProtected, kBoth | Read);
    visit("tesselWCNoBattery", self.tesselWCNoBattery, self.isTessel ? kBoth | Read : Read);
    visit("tesselWCNonRedundant", self.tesselWCNonRedundant, self.isTessel ? kBoth | Read : Read);

    visit("disksetID", self.disksetID, Live);
    visit("logicalName", self.name, Live | LiveUser | Read);
    visit("quickInit", self.quickInit, Live);
    visit("unconfig", self.unconfig, Live);
    visit("readOnly", self.readOnly, Live);
    visit("locked", self.locked, Live);
    visit("forcedOnline", self.forcedOnline, Live);
    visit("noBuild", self.createdWithNoBuild, Live);
    visit("readCacheMode", self.readCacheMode, Live | Read);
    visit("writeCacheSetting", self.writeCacheSetting, Live | LiveUser | Read);
    visit("readCacheSetting", self.readCacheSetting, Live | LiveUser | Read);
    visit("badBlockCount", self.badBlockCount, Live);
    if (self.hiddenRaidVolumeContainer != 0xFFFFFFFF) visit("rirSnapshotTopContainer", self.hiddenRaidVolumeContainer, Live);
    if (!self.secondaryLogicals.empty()) visit("rirSecContainers", self.secondaryLogicals, Live);
    visit("forceOnlineFlags", self.forceOnlineFlags, Live);
}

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

LogicalDrive::LogicalDrive(Adapter* controller, std::uint32_t id) {
    StorDebugTracer t(getStorLibType(), 0x4020, "LogicalDrive::LogicalDrive(Adapter *, STORID_T, ...)");
    adapter = controller;
    getAddr().setLogicalDriveID(id);
}

LogicalDrive::LogicalDrive(const LogicalDrive& other) : RaidObject(), LogicalDriveData(other) {
    StorDebugTracer t(getStorLibType(), 0x4020, "LogicalDrive::LogicalDrive(const LogicalDrive &)");
    getAddr().setLogicalDriveID(other.getLogicalDriveID());
    using D = LogicalDriveData;
    copyFields<D>(*this, D(), &D::name, &D::userSizeInput, &D::userSize, &D::userSizeUnit, &D::readCacheMode, &D::initMethod,
                  &D::blockSize);
}

LogicalDrive& LogicalDrive::operator=(const LogicalDrive& other) {
    const EnumLogicalDriveCacheMode otherReadCacheMode = other.getReadCacheMode();
    getAddr().setLogicalDriveID(other.getLogicalDriveID());
    using D = LogicalDriveData;
    copyFields<D>(*this, other, &D::adapter, &D::array, &D::state, &D::subState, &D::raidLevel, &D::dataSpace, &D::paritySpace,
                  &D::blockedAccess, &D::writeCacheMode, &D::readCacheSetting, &D::writeCacheSetting, &D::lastDriveInArray, &D::OSPartition,
                  &D::hasPartition, &D::osDiskNumber, &D::uniqueID, &D::taskPriority, &D::taskInProgress, &D::snapshotType,
                  &D::snapshotBUMode, &D::snapshotBUComplete, &D::snapshotPartnerID, &D::snapshotCapacityUsed, &D::stripeSize,
                  &D::raid5EEState, &D::createDate, &D::createTime, &D::pmEnabled, &D::pmStandbyTimer, &D::pmOffTimer, &D::pmVerifyTimer,
                  &D::pmState, &D::tesselPreferredSetting, &D::tesselSetting, &D::tesselWriteCachePreferredSetting,
                  &D::tesselWriteCacheSetting, &D::tesselWCProtected, &D::tesselWCNoBattery, &D::tesselWCNonRedundant,
                  &D::tesselWriteCachePolicySetting, &D::isTessel);
    readCacheMode = otherReadCacheMode;
    return *this;
}

LogicalDrive::~LogicalDrive() { StorDebugTracer t(getStorLibType(), 0x4020, "LogicalDrive::~LogicalDrive()"); }

bool LogicalDrive::operator==(const LogicalDrive& other) const {
    using D = LogicalDriveData;
    return getLogicalDriveID() == other.getLogicalDriveID() &&
           sameFields<D>(*this, other, &D::adapter, &D::array, &D::state, &D::raidLevel, &D::dataSpace, &D::paritySpace, &D::blockedAccess,
                         &D::writeCacheMode, &D::lastDriveInArray, &D::OSPartition);
}

void LogicalDrive::writeTo(Writer* writer) const {
    RaidObject::writeTo(writer);
    describe(*this, AttributeWriter(*writer, Full, isLive()));
}

void LogicalDrive::writeToXML(Writer* writer) const {
    RaidObject::writeToXML(writer);
    describe(*this, AttributeWriter(*writer, User, isLive()));
}

void LogicalDrive::build() {
    RaidObject::build();
    describe(*this, AttributeReader(attributes));
    if (attributes.Exists("sizeUnit")) userSizeUnit = sizeUnitOf(attributes.GetValue("sizeUnit"));
    if (attributes.Exists("uniqueID")) uniqueID = parseNumber<std::uint32_t>(attributes.GetValue("uniqueID"), 16);
}

// Every ancestor hears of a new object, so this sees the segments of nested logical drives too.
void LogicalDrive::descendantAdded(RaidObject* object) {
    RaidObject::descendantAdded(object);
    if (!object->isInstanceOf("Chunk")) return;
    auto* chunk = static_cast<Chunk*>(object);
    if (chunk->getDeviceID() != kUnset) {
        hardDriveChunks.push_back(chunk);
        if (chunk->getProviderHardDrive()) hardDrives.push_back(chunk->getProviderHardDrive());
    } else if (chunk->getLogicalDriveID() != kUnset) {
        logicalDriveChunks.push_back(chunk);
        if (chunk->getProviderLogical()) logicalDrives.push_back(chunk->getProviderLogical());
    }
}

Ret LogicalDrive::getProgress(ProgressCollection& list) { return list.addTaskOf(*this); }

Ret LogicalDrive::setName(const char* text) {
    name = text ? text : "";
    return Ret();
}

void LogicalDrive::setHasPartitionProperty(EnumLogicalDriveHasPartition value) {
    hasPartition = value;
    OSPartition = value == partitionYes;
}

void LogicalDrive::mergeStateProperty(EnumLogicalDeviceState reported) {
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
    switch (reported) { // from any other state
        case logicalFailed:
        case logicalDegraded:
        case logicalDegradedRebuilding:
        case logicalFlushing:
        case logicalSuboptimalRebuilding:
            state = reported;
            break;
        default:
            break;
    }
}

Chunk* LogicalDrive::getSmallestChunk() const {
    const auto smallest = std::min_element(hardDriveChunks.begin(), hardDriveChunks.end(),
                                           [](const Chunk* a, const Chunk* b) { return a->getNumSector() < b->getNumSector(); });
    return smallest == hardDriveChunks.end() ? nullptr : *smallest;
}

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
    adapter = controller;
    BasicLogicalDrive::build(parser);
}

BasicLogicalDrive::BasicLogicalDrive(const BasicLogicalDrive& other) : LogicalDrive(other) {
    StorDebugTracer t(getStorLibType(), 0x4020, "BasicLogicalDrive::BasicLogicalDrive(const BasicLogicalDrive &)");
}

BasicLogicalDrive::~BasicLogicalDrive() { StorDebugTracer t(getStorLibType(), 0x4020, "BasicLogicalDrive::~BasicLogicalDrive()"); }

void BasicLogicalDrive::build(SimpleXmlParser& parser) {
    readElement(parser, *this, serializedName(), idLogicalDrive, [&](std::string_view tag) {
        if (tag == "LogicalDrive")
            addNested(new BasicLogicalDrive(adapter, parser));
        else if (tag == "Chunk")
            addSegment(new Chunk(nullptr, this, parser));
    });
    build();
}

void BasicLogicalDrive::addNested(BasicLogicalDrive* nested) {
    addChild(nested);
    secondLevelLogicals.push_back(nested);
    std::vector<RaidObject*> segments;
    nested->getChildren(segments, "Chunk", false, false);
    for (RaidObject* segment : segments) {
        static_cast<Chunk*>(segment)->setConsumer(this);
        static_cast<Chunk*>(segment)->setProvider(nested);
    }
}

// The drive's own object for the same segment was read before; both then name the drive and this logical drive.
void BasicLogicalDrive::addSegment(Chunk* segment) {
    if (adapter) {
        for (HardDrive* drive : adapter->drivesAt(segment->getChannelID(), segment->getDeviceID())) {
            for (Chunk* own : drive->chunks) {
                if (!own->getAddr2().IsEqual2(segment->getAddr2())) continue;
                own->setConsumer(this);
                segment->setProvider(drive);
            }
        }
    }
    addChild(segment);
}
