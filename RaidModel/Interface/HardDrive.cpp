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

std::string joined(const std::vector<std::int32_t>& ids) {
    std::string text;
    for (const std::int32_t id : ids) text += (text.empty() ? "" : ",") + std::to_string(id);
    return text;
}

template <class Self, class Visit>
void describe(Self& self, Visit&& visit) {
    constexpr unsigned all = Full | User | Read;
    visit("size", self.size, all);
    visit("pfaError", self.pfaError, Full | Read);
    visit("pfaSupported", self.pfaSupported, Full | Read);
    visit("pfaEnabled", self.pfaEnabled, Full | Read);
    visit("writeCacheEnable", self.writeCacheEnable, all);
    visit("writeCacheEnableSupported", self.writeCacheEnableSupported, all);
    visit("selfTestSupported", self.selfTestSupported, Full | Read);
    visit("OSPartition", self.OSPartition, Full | Read);
    visit("spareType", self.spareType, all);
    visit("jbod", self.jbod, all);
    visit("rawDevice", self.rawDevice, all);
    if (!self.spareList.empty()) visit("assignedTo", joined(self.spareList), Full | User);
    if (!self.connectorIDVec.empty()) visit("connectorIDVec", joined(self.connectorIDVec), Full);
    visit("enclosureID", self.enclosureID, self.enclosureID != kUnset ? all : Full | Read);
    visit("slotID", self.slotID, self.slotID != kUnset ? all : Full | Read);
    visit("multiLUNDevice", self.multiLUNDevice, Full);
    visit("numberOfLuns", self.numberOfLuns, Full);
    visit("temperatureIsSupported", self.temperatureIsSupported, Full);
    visit("recentTemperature", self.recentTemperature, Full);

    constexpr unsigned live = Live | LiveUser;
    visit("maxUsableBlocks", self.maxUsableBlocks, live | Read);
    visit("scsiID", self.scsiID, Live);
    visit("scsiLUN", self.scsiLUN, Live);
    visit("scsiDeviceType", self.scsiDeviceType, Live);
    visit("clusterState", self.clusterState, Live);
    visit("disksetID", self.disksetID, Live);
    visit("taskInProgress", self.taskInProgress, Live | Read | ExactFlag);
    visit("isCandidateSpare", self.isCandidateSpare, live | Read | ExactFlag);
    visit("pmState", self.pmState, live);
    visit("pmSupportedState", self.pmSupportedStates, live);
    visit("nonSpinning", self.nonSpinning, live | Read);
    visit("TesselCapable", self.TesselCapable, live | Read);
    visit("TesselAssigned", self.TesselAssigned, live | Read);
    visit("sataNCQEnabled", self.sataNCQEnabled, live);
    visit("ataSecuritySupport", self.ataSecuritySupport, Live);
    visit("isOSPartitionPresent", self.osPartitionPresent, live);
    visit("blockSize", self.blockSize, live | Read);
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
    adapter = controller;
    channel = bus;
    HardDrive::build(parser);
}

HardDrive::HardDrive(const HardDrive& other) : HardDrive(other.adapter, other.channel, other) {
    multiLUNDevice = false;
    numberOfLuns = 0;
}

HardDrive::HardDrive(Adapter* adapter, Channel* channel, const HardDrive& other)
    : PhysicalDevice(adapter, channel, other.getDeviceID(), deviceDisk, other.getVendor(), other.getModel(), other.getSerialNumber(),
                     other.getFirmwareLevel(), other.state, other.getFruNumber()),
      HardDriveData(other) {
    StorDebugTracer t(getStorLibType(), 0x4020, "HardDrive::HardDrive(const HardDrive &)");
    missing = other.missing;
    taskInProgress = false;
    maxUsableBlocks = 0;
    connectorIDVec.clear();
}

HardDrive& HardDrive::operator=(const HardDrive& other) {
    PhysicalDevice::operator=(other);
    using D = HardDriveData;
    copyFields<D>(*this, other, &D::size, &D::pfaError, &D::writeCacheEnable, &D::writeCacheEnableSupported, &D::selfTestSupported,
                  &D::OSPartition, &D::pfaSupported, &D::pfaEnabled, &D::spareType, &D::enclosureID, &D::slotID, &D::jbod, &D::rawDevice,
                  &D::blockSize, &D::numUsableBlocks, &D::clusterState, &D::disksetID);
    return *this;
}

HardDrive::~HardDrive() { StorDebugTracer t(getStorLibType(), 0x4020, "HardDrive::~HardDrive()"); }

bool HardDrive::operator==(const HardDrive& other) const {
    using D = HardDriveData;
    return PhysicalDevice::operator==(other) && sameFields<D>(*this, other, &D::size, &D::pfaError, &D::writeCacheEnable,
                                                              &D::writeCacheEnableSupported, &D::selfTestSupported, &D::OSPartition);
}

void HardDrive::writeTo(Writer* writer) const {
    PhysicalDevice::writeTo(writer);
    describe(*this, AttributeWriter(*writer, Full, isLive()));
}

void HardDrive::writeToXML(Writer* writer) const {
    PhysicalDevice::writeToXML(writer);
    describe(*this, AttributeWriter(*writer, User, isLive()));
}

void HardDrive::descendantAdded(RaidObject* object) {
    PhysicalDevice::descendantAdded(object);
    if (object->isInstanceOf("Chunk")) chunks.push_back(static_cast<Chunk*>(object));
}

void HardDrive::build(SimpleXmlParser& parser) {
    readDevice(parser, serializedName(), [&](std::string_view tag) {
        if (tag == "Chunk") addChild(new Chunk(this, nullptr, parser));
    });
}

void HardDrive::build() {
    PhysicalDevice::build();
    describe(*this, AttributeReader(attributes));
    const std::string_view ids = attributes.GetValue("assignedTo");
    for (const char *at = ids.data(), *end = at + ids.size(); at < end;) {
        while (at < end && std::strchr(" \t\r\n", *at)) ++at;
        std::int32_t id = 0;
        if (std::from_chars(at, end, id).ec != std::errc()) break;
        placeholders.push_back(std::make_unique<LogicalDrive>(nullptr, nullptr, id, logicalDoesNotExist, raidLevelUnset, 0, 0, false,
                                                              cacheNotSupported, false, false));
        assignedLogicals.push_back(placeholders.back().get());
        at = std::find(at, end, ',');
        if (at < end) ++at;
    }
}

void HardDrive::linkAssigned(const std::vector<LogicalDrive*>& logicalDrives) {
    assignedLogicals.clear();
    for (const auto& placeholder : std::exchange(placeholders, {}))
        for (LogicalDrive* logicalDrive : logicalDrives)
            if (logicalDrive->getLogicalDriveID() == placeholder->getLogicalDriveID()) addAssignedLogical(logicalDrive);
}

Ret HardDrive::getProgress(ProgressCollection& list) { return list.addTaskOf(*this); }

void HardDrive::addAssignedLogical(LogicalDrive* logicalDrive) {
    StorDebugTracer t(getStorLibType(), 0x20, "HardDrive::addAssignedLogical(LogicalDrive *pLogicalDriveIN)");
    const auto same = [&](const LogicalDrive* other) { return other->getAddr2().IsEqual2(logicalDrive->getAddr2()); };
    if (std::ranges::any_of(assignedLogicals, same)) return;
    assignedLogicals.push_back(logicalDrive);
    logicalDrive->recordSpare(this);
    if (state != driveFailed && state != driveRebuilding && state != drivePartitioned) state = driveHotSpare;
    spareType = spareDedicated;
    spareList.push_back(static_cast<std::int32_t>(logicalDrive->getLogicalDriveID()));

    // The spare's segment, which a document may have brought along already.
    constexpr std::uint64_t reservedBlocks = 128;
    const auto present = [&](const Chunk* chunk) { return chunk->getChunkType() == chunkSpare && chunk->getProviderHardDrive() == this; };
    if (size <= reservedBlocks || std::ranges::any_of(logicalDrive->hardDriveChunks, present)) return;
    for (RaidObject* parent : {static_cast<RaidObject*>(this), static_cast<RaidObject*>(logicalDrive)})
        parent->addChild(new Chunk(this, logicalDrive, reservedBlocks, size - reservedBlocks, chunkSpare, 0, chunkPresent, kUnset, kUnset));
}

std::vector<Chunk*> HardDrive::getChunks() const {
    std::vector<Chunk*> used;
    for (const LogicalDrive* logicalDrive : each<LogicalDrive>(adapter, false))
        for (Chunk* chunk : logicalDrive->hardDriveChunks)
            if (chunk->getProviderHardDrive() == this) used.push_back(chunk);
    return used;
}
