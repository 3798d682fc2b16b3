// The settings and spare role of a disk drive, and its element in a configuration document.
#include "RaidModel/Interface/HardDrive.h"

#include <algorithm>
#include <charconv>
#include <cstring>
#include <string>
#include <string_view>
#include <utility>

#include "RaidModel/Interface/Adapter.h"
#include "RaidModel/Interface/Attributes.h"
#include "RaidModel/Interface/Chunk.h"
#include "RaidModel/Interface/Fields.h"
#include "RaidModel/Interface/FilterCollection.h"
#include "RaidModel/Interface/LogicalDrive.h"
#include "storlib/util/Progress.h"
#include "storlib/util/StorDebug.h"

namespace {

// Creates a drive from scanned values, from an XML element or from another drive, lists its
// attributes for a visitor and ties it to the logical drives it protects as a spare. Reading takes
// two stages: build() turns the IDs in assignedTo into placeholder logical drives, and
// linkAssigned() has to run later, once the real ones exist, to swap them in through
// addAssignedLogical(). That method keeps state, spareType, spareList and the spare segments in
// step. fitAsSpare() and getChunks() work from the segment lists of the logical drives, not from
// the drive's own chunks.
std::string joined(const std::vector<std::int32_t>& ids) {
    std::string text;
    for (const std::int32_t id : ids) text += (text.empty() ? "" : ",") + std::to_string(id);
    return text;
}

} // namespace

HardDrive::HardDrive() : PhysicalDevice(nullptr, nullptr, 0, deviceDisk, nullptr, nullptr, nullptr, nullptr, driveReady, nullptr) {
    StorDebugTracer t(getStorLibType(), 0x4020, "HardDrive::HardDrive()");
}

HardDrive::HardDrive(Adapter* adapter, Channel* channel, std::uint32_t deviceID, std::uint64_t blocks, EnumPhysicalDeviceState state,
                     const char* vendor, const char* model, const char* serialNumber, const char* firmwareLevel, bool hasPfaError,
                     EnumHardDriveCacheMode cacheMode, bool cacheModeChangeable, bool canSelfTest, bool hasOSPartition,
                     const char* fruNumber, bool canPredictFailure)
    : PhysicalDevice(adapter, channel, deviceID, deviceDisk, vendor, model, serialNumber, firmwareLevel, state, fruNumber) {
    StorDebugTracer t(getStorLibType(), 0x4020, "HardDrive::HardDrive(Adapter *, ...)");
    // These fields belong to the HardDriveData base, so the initializer list of HardDrive cannot
    // name them and they are assigned here. Fields without a parameter, such as pfaEnabled, keep
    // their defaults.
    size = blocks;
    pfaError = hasPfaError;
    writeCacheEnable = cacheMode;
    writeCacheEnableSupported = cacheModeChangeable;
    selfTestSupported = canSelfTest;
    OSPartition = hasOSPartition;
    pfaSupported = canPredictFailure;
}

HardDrive::HardDrive(Adapter* controller, Channel* bus, SimpleXmlParser& parser) : HardDrive() {
    StorDebugTracer t(getStorLibType(), 0x4020, "HardDrive::HardDrive(Adapter *, Channel *, SimpleXmlParser &)");
    // Set before the element is read, because build() hands this drive to the segments it creates.
    adapter = controller;
    channel = bus;
    HardDrive::build(parser);
}

// Differs from the three-argument form it delegates to in the two LUN fields: a source with
// multiLUNDevice true and numberOfLuns 4 gives false and 0 here, but true and 4 there.
HardDrive::HardDrive(const HardDrive& other) : HardDrive(other.adapter, other.channel, other) {
    multiLUNDevice = false;
    numberOfLuns = 0;
}

HardDrive::HardDrive(Adapter* adapter, Channel* channel, const HardDrive& other)
    : PhysicalDevice(adapter, channel, other.getDeviceID(), deviceDisk, other.getVendor(), other.getModel(), other.getSerialNumber(),
                     other.getFirmwareLevel(), other.state, other.getFruNumber()),
      HardDriveData(other) {
    StorDebugTracer t(getStorLibType(), 0x4020, "HardDrive::HardDrive(const HardDrive &)");
    // The base constructor has no parameter for this flag, so it is carried over by hand.
    missing = other.missing;
    taskInProgress = false;
    // With 0 here, fitAsSpare() judges the copy by size until a new value is set.
    maxUsableBlocks = 0;
    connectorIDVec.clear();
}

HardDrive& HardDrive::operator=(const HardDrive& other) {
    PhysicalDevice::operator=(other);
    using D = HardDriveData;
    // Fields left out of this list keep the target's own values, among them maxUsableBlocks,
    // spareList, connectorIDVec and taskInProgress. The copy constructors start from the whole
    // HardDriveData instead.
    copyFields<D>(*this, other, &D::size, &D::pfaError, &D::writeCacheEnable, &D::writeCacheEnableSupported, &D::selfTestSupported,
                  &D::OSPartition, &D::pfaSupported, &D::pfaEnabled, &D::spareType, &D::enclosureID, &D::slotID, &D::jbod, &D::rawDevice,
                  &D::blockSize, &D::numUsableBlocks, &D::clusterState, &D::disksetID);
    return *this;
}

HardDrive::~HardDrive() { StorDebugTracer t(getStorLibType(), 0x4020, "HardDrive::~HardDrive()"); }

bool HardDrive::operator==(const HardDrive& other) const {
    using D = HardDriveData;
    // Of the drive's own data just these six count: two drives that differ in spareType or slotID
    // are still equal as far as this class decides.
    return PhysicalDevice::operator==(other) && sameFields<D>(*this, other, &D::size, &D::pfaError, &D::writeCacheEnable,
                                                              &D::writeCacheEnableSupported, &D::selfTestSupported, &D::OSPartition);
}

void HardDrive::describe(Attributes& visit) {
    PhysicalDevice::describe(visit);
    constexpr unsigned all = Full | User | Read;
    visit("size", size, all);
    visit("pfaError", pfaError, Full | Read);
    visit("pfaSupported", pfaSupported, Full | Read);
    visit("pfaEnabled", pfaEnabled, Full | Read);
    visit("writeCacheEnable", writeCacheEnable, all);
    visit("writeCacheEnableSupported", writeCacheEnableSupported, all);
    visit("selfTestSupported", selfTestSupported, Full | Read);
    visit("OSPartition", OSPartition, Full | Read);
    visit("spareType", spareType, all);
    visit("jbod", jbod, all);
    visit("rawDevice", rawDevice, all);
    // A spareList of 1 and 3 is written as "1,3"; an empty list gives no attribute. The joined
    // text is a temporary and has no Read flag, so build() picks the IDs out of the attributes
    // itself.
    if (!spareList.empty()) visit("assignedTo", joined(spareList), Full | User);
    if (!connectorIDVec.empty()) visit("connectorIDVec", joined(connectorIDVec), Full);
    // An unset enclosure or slot loses the User flag but stays in the Full form.
    visit("enclosureID", enclosureID, enclosureID != kUnset ? all : Full | Read);
    visit("slotID", slotID, slotID != kUnset ? all : Full | Read);
    visit("multiLUNDevice", multiLUNDevice, Full);
    visit("numberOfLuns", numberOfLuns, Full);
    visit("temperatureIsSupported", temperatureIsSupported, Full);
    visit("recentTemperature", recentTemperature, Full);

    constexpr unsigned live = Live | LiveUser;
    visit("maxUsableBlocks", maxUsableBlocks, live | Read);
    describeScsiAddress(visit);
    visit("clusterState", clusterState, Live);
    visit("disksetID", disksetID, Live);
    visit("taskInProgress", taskInProgress, Live | Read | ExactFlag);
    visit("isCandidateSpare", isCandidateSpare, live | Read | ExactFlag);
    visit("pmState", pmState, live);
    visit("pmSupportedState", pmSupportedStates, live);
    visit("nonSpinning", nonSpinning, live | Read);
    visit("TesselCapable", TesselCapable, live | Read);
    visit("TesselAssigned", TesselAssigned, live | Read);
    visit("sataNCQEnabled", sataNCQEnabled, live);
    visit("ataSecuritySupport", ataSecuritySupport, Live);
    visit("isOSPartitionPresent", osPartitionPresent, live);
    visit("blockSize", blockSize, live | Read);
}

void HardDrive::descendantAdded(RaidObject* object) {
    PhysicalDevice::descendantAdded(object);
    // This is how a segment gets into chunks: build() and addAssignedLogical() just call
    // addChild() and leave the list alone.
    object->fileIn(chunks);
}

void HardDrive::build(SimpleXmlParser& parser) {
    readDevice(parser, serializedName(), [&](std::string_view tag) {
        // The logical drive is null at this point. BasicLogicalDrive::addSegment() fills it in
        // when it reads the matching segment.
        if (tag == "Chunk") addChild(new Chunk(this, nullptr, parser));
    });
}

void HardDrive::build() {
    PhysicalDevice::build();
    const std::string_view ids = attributes.GetValue("assignedTo");
    // Takes "2, 5" as 2 and 5: the blanks are skipped first because from_chars does not accept
    // them, and the rest up to the next comma is ignored. Text that does not start with a number
    // ends the loop, so "2,x,5" yields just 2.
    for (const char *at = ids.data(), *end = at + ids.size(); at < end;) {
        while (at < end && std::strchr(" \t\r\n", *at)) ++at;
        std::int32_t id = 0;
        if (std::from_chars(at, end, id).ec != std::errc()) break;
        // Of this object the ID is what matters; linkAssigned() compares it with the real logical
        // drives.
        placeholders.push_back(std::make_unique<LogicalDrive>(nullptr, nullptr, id, logicalDoesNotExist, raidLevelUnset, 0, 0, false,
                                                              cacheNotSupported, false, false));
        assignedLogicals.push_back(placeholders.back().get());
        at = std::find(at, end, ',');
        if (at < end) ++at;
    }
}

void HardDrive::linkAssigned(const std::vector<LogicalDrive*>& logicalDrives) {
    // The entries point at the placeholders, which are destroyed when the loop below ends, so they
    // have to go first.
    assignedLogicals.clear();
    // Taking the list out leaves placeholders empty, so call this once for a document: a second
    // call would clear assignedLogicals and add nothing. With placeholders 2 and 5 and logical
    // drives 1 and 2, drive 2 is linked and 5 is dropped.
    for (const auto& placeholder : std::exchange(placeholders, {}))
        for (LogicalDrive* logicalDrive : logicalDrives)
            if (logicalDrive->getLogicalDriveID() == placeholder->getLogicalDriveID()) addAssignedLogical(logicalDrive);
}

// The checks run from redundancy through size to interface, and the first one that fails gives the
// answer.
SpareFit HardDrive::fitAsSpare(const LogicalDrive& logicalDrive) const {
    const EnumRaidLevel level = logicalDrive.getRaidLevel();
    if (level == raidLevel0 || level == raidLevelSpannedVolume || level == raidLevelSimpleVolume || level == raidLevelUnset)
        return SpareFit::noRedundancy;
    const std::vector<Chunk*>& segments = logicalDrive.hardDriveChunks;
    const std::uint64_t usable = maxUsableBlocks ? maxUsableBlocks : size;
    // Compared with the first segment: one of 1000 blocks refuses a drive with 900 usable blocks
    // and accepts one with exactly 1000.
    if (!segments.empty() && segments.front()->getNumSector() > usable) return SpareFit::tooSmall;

    const auto isSas = [](const HardDrive* drive) { return drive->getInterfaceType() == channelSAS; };
    const auto isSata = [](const HardDrive* drive) {
        return drive->getInterfaceType() == channelSATA || drive->getInterfaceType() == channelSATAPort;
    };
    std::vector<const HardDrive*> members;
    for (const Chunk* segment : segments)
        if (const HardDrive* member = segment->getProviderHardDrive();
            member && !member->isMissing() && segment->getChunkType() != chunkSpare)
            members.push_back(member);
    // all_of is true for an empty list, so without this return a SATA drive could be refused
    // although there is no SAS member to clash with.
    if (members.empty()) return SpareFit::good;
    // One member of another interface is enough to pass: the refusal needs members that are SAS
    // throughout and an adapter without the feature. The next line mirrors this for a SAS drive.
    if (isSata(this) && std::ranges::all_of(members, isSas) && !adapter->getFeature(featSataProtectSasArrays)) return SpareFit::sataForSas;
    if (isSas(this) && std::ranges::all_of(members, isSata) && !adapter->getFeature(featSasProtectSataArrays)) return SpareFit::sasForSata;
    return SpareFit::good;
}

// False without an adapter or with an empty connectorIDVec, which is also how a copied drive
// starts; one connector in transit is enough for true.
bool HardDrive::isDriveInTransistMode() const {
    return adapter && adapter->getFeature(featVantixSupport) &&
           std::ranges::any_of(connectorIDVec, [&](std::int32_t connector) { return adapter->isConnectorInTransitMode(connector); });
}

Ret HardDrive::getProgress(ProgressCollection& list) { return list.addTaskOf(*this); }

void HardDrive::addAssignedLogical(LogicalDrive* logicalDrive) {
    StorDebugTracer t(getStorLibType(), 0x20, "HardDrive::addAssignedLogical(LogicalDrive *pLogicalDriveIN)");
    // Compares addresses, not pointers, so two objects for the same logical drive count as one and
    // a repeated call changes nothing.
    const auto same = [&](const LogicalDrive* other) { return other->getAddr2().IsEqual2(logicalDrive->getAddr2()); };
    if (std::ranges::any_of(assignedLogicals, same)) return;
    assignedLogicals.push_back(logicalDrive);
    logicalDrive->recordSpare(this);
    // A failed, rebuilding or partitioned drive keeps its state, which says more than the spare
    // role; the role still shows in spareType.
    if (state != driveFailed && state != driveRebuilding && state != drivePartitioned) state = driveHotSpare;
    spareType = spareDedicated;
    spareList.push_back(static_cast<std::int32_t>(logicalDrive->getLogicalDriveID()));

    // The spare's segment, which a document may have brought along already.
    constexpr std::uint64_t reservedBlocks = 128;
    const auto present = [&](const Chunk* chunk) { return chunk->getChunkType() == chunkSpare && chunk->getProviderHardDrive() == this; };
    // The size test also guards the unsigned subtraction below, which would wrap around for a
    // drive of fewer than 128 blocks.
    if (size <= reservedBlocks || std::ranges::any_of(logicalDrive->hardDriveChunks, present)) return;
    for (RaidObject* parent : {static_cast<RaidObject*>(this), static_cast<RaidObject*>(logicalDrive)})
        parent->addChild(new Chunk(this, logicalDrive, reservedBlocks, size - reservedBlocks, chunkSpare, 0, chunkPresent, kUnset, kUnset));
}

// Returns the objects held by the logical drives, spare segments included, and not those in
// chunks. They stay with their logical drives, so the caller must not delete them.
std::vector<Chunk*> HardDrive::getChunks() const {
    std::vector<Chunk*> used;
    for (const LogicalDrive* logicalDrive : each<LogicalDrive>(adapter))
        for (Chunk* chunk : logicalDrive->hardDriveChunks)
            if (chunk->getProviderHardDrive() == this) used.push_back(chunk);
    return used;
}
