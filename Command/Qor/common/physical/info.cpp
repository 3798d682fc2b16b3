// Information about one physical device: from its record in the configuration snapshot, or from the device itself where the
// controller says no more than the address.
#include <algorithm>
#include <cstring>

#include "Command/Qor/common/link/address.h"
#include "Command/Qor/common/link/commands.h"
#include "Command/Qor/common/link/entry.h"
#include "Command/Qor/common/link/send.h"
#include "Command/Qor/common/link/snapshot.h"
#include "Command/Qor/common/physical/blink.h"
#include "Command/Qor/common/physical/partitions.h"
#include "Command/Qor/common/physical/partitiontable.h"
#include "Command/Qor/common/physical/scsi.h"
#include "storlib/util/ModelEnums.h"

namespace {

using Record = QORIO_PHYDEV_INFO_S;

std::uint64_t bigEndian(std::span<const std::uint8_t> bytes) {
    std::uint64_t value = 0;
    for (const std::uint8_t byte : bytes) value = value << 8 | byte;
    return value;
}

// Sends a SCSI command that reads; false when the device refuses it.
bool read(FSAAPI_CONTEXT& c, const RIR_STORAGE_DEVICE& device, std::span<const std::uint8_t> cdb, std::span<std::uint8_t> data) {
    return mayRefuse([&] { SCSI_ask(c, device, cdb, data); }) == RIR_STS_SUCCESS;
}

constexpr std::uint8_t roomForPages = 252;
using Page = std::array<std::uint8_t, roomForPages>;

bool inquiry(FSAAPI_CONTEXT& c, const RIR_STORAGE_DEVICE& device, std::uint8_t page, Page& data) {
    data = {};
    return read(c, device, std::array<std::uint8_t, 6>{0x12, std::uint8_t(page != 0), page, 0, roomForPages, 0}, data);
}

// The first 8-byte name that page 83h gives, or 0. Enclosures know a drive by that of its port, which callers may prefer.
std::uint64_t nameOf(const Page& identification, bool preferPort = false) {
    std::uint64_t name = 0;
    const std::size_t end = std::min<std::size_t>(4 + bigEndian(std::span(identification).subspan(2, 2)), identification.size());
    for (std::size_t at = 4; at + 4 <= end; at += 4 + identification[at + 3]) {
        constexpr std::uint8_t naa = 3, port = 1;
        const bool isName = (identification[at + 1] & 0xF) == naa && identification[at + 3] == 8 && at + 12 <= end;
        const bool isWanted = name == 0 || (preferPort && (identification[at + 1] >> 4 & 3) == port);
        if (isName && isWanted) name = bigEndian(std::span(identification).subspan(at + 4, 8));
    }
    return name;
}

void askDevice(FSAAPI_CONTEXT& c, const Record& record, RIR_STORAGE_DEVICE_INFO& info) {
    Page page;
    if (inquiry(c, info.device, 0, page)) {
        info.rirStdDevType = page[0] & 0x1F;
        info.rirRemovableMedia = page[1] >> 7;
        std::memcpy(info.vendor, &page[8], sizeof info.vendor);
        std::memcpy(info.product, &page[16], sizeof info.product);
        std::memcpy(info.revision, &page[32], sizeof info.revision);
    }
    if (inquiry(c, info.device, 0x80, page)) {
        std::memcpy(info.serialNumber, &page[4], std::min<std::size_t>(page[3], sizeof info.serialNumber));
    }
    if (inquiry(c, info.device, 0x83, page)) info.rirFingerprint = nameOf(page);
    if (inquiry(c, info.device, 0xB1, page)) info.nonSpinning = bigEndian(std::span(page).subspan(4, 2)) == 1;

    constexpr std::array<std::uint8_t, 16> longForm{0x9E, 0x10, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 32, 0, 0};
    constexpr std::array<std::uint8_t, 10> shortForm{0x25};
    std::array<std::uint8_t, 32> capacity{};
    RIR_STATUS told = mayRefuse([&] { SCSI_ask(c, info.device, longForm, capacity); });
    if (told == RIR_STS_NOT_SUPPORTED) { // by an early drive: the short answer is the same, but has half as many bytes for the last block
        capacity = {};                   // the driver may have filled it all the same
        told = mayRefuse([&] { SCSI_ask(c, info.device, shortForm, std::span(capacity).subspan(4, 8)); });
    }
    if (told == RIR_STS_SUCCESS) {
        info.rirNumBlocks = bigEndian(std::span(capacity).first(8)) + 1;
        info.blockSize = std::uint32_t(bigEndian(std::span(capacity).subspan(8, 4)));
        SliceDetails slice;
        mayRefuse([&] { slice = CT_GetSliceInfo(c, record.slice); });
        info.rirNumUsableBlocks = slice.size != 0 ? slice.size : std::uint64_t{info.rirNumBlocks};
        info.reservedAtBeginning = slice.size != 0 ? dataStart : 0;
    }
    // The mode says whether the host works on the drives that are not initialised. Where it is not told, they count as ready.
    const bool tellsMode = c.properties.valid(rirProperty::controllerMode);
    info.deviceFlags = !record.isInitialised() && tellsMode && c.info.controllerMode != modeRaidHideRaw ? info.exposedToHost : 0;
    Page caching{};
    if (read(c, info.device, std::array<std::uint8_t, 6>{0x1A, 0x08, 0x08, 0, roomForPages, 0}, caching) &&
        caching[3] + 6u < caching.size()) {
        const bool writeCache = caching[4 + caching[3] + 2] & 0x04;
        info.rirDiskCacheSetting = writeCache ? 3 : 4;
    }
}

void readRecord(const Record& record, RIR_STORAGE_DEVICE_INFO& info) {
    const auto bit = [&](Record::Bit which) { return std::uint32_t{(record.bits & which) != 0}; };
    info.blockSize = record.blockSize;
    info.nonSpinning = record.nonSpinning & 1;
    info.rirNumBlocks = record.blocks;
    info.rirNumUsableBlocks = record.sliceSize;
    info.rirDiskCacheSetting = record.cacheSetting;
    std::ranges::copy(record.vendor, info.vendor);
    std::ranges::copy(record.product, info.product);
    std::ranges::copy(record.revision, info.revision);
    std::ranges::copy(record.revisionExtension, info.revisionExtension);
    std::ranges::copy(record.serial, info.serialNumber);
    info.rirFingerprint = record.fingerprint;
    info.rirNegotiatedSpeedInMbps = record.speed;
    info.programmedMaxSpeedInMbps = record.programmedSpeed;
    info.rirEnclNvsramIndex = record.enclosure;
    info.rirRawSlotNumber = record.slot;
    info.rirStdDevType = record.deviceType;
    info.temperatureSupported = record.temperatureKnown;
    info.recentTemperature = record.temperature;
    info.pmState = record.powerState;
    info.pmSupportedStates = record.powerStates;
    info.rirTaskInProgress = bit(Record::taskRunning);
    info.sataNCQEnabled = bit(Record::ncq);
    info.ataSecuritySupported = bit(Record::ataSecurity);
    info.osPartitionPresent = bit(Record::osPartition);
    info.copyBackInProgress = bit(Record::copyingBack);
    info.tesselCapable = bit(Record::poolCapable);
    info.tesselAssigned = bit(Record::inPool);
    info.rirUnsupportedDeviceReason = bit(Record::unsupported) << 1;
    info.deviceFlags = bit(Record::exposed) ? info.exposedToHost : 0;
    info.vantixMode[0] = info.vantixMode[1] = bit(Record::onHbaLane);
    info.directExposure = !bit(Record::onHbaLane); // 0 makes the drive a raw one
    info.reservedAtBeginning = record.reservedBlocks;
    if (record.connector < std::size(info.connector)) info.connector[record.connector] = 1;
}

// No two devices of a list have one address: a walk by addresses would go in a circle.
auto findAt(const RirQorIoAdapterConfig& config, const auto& address) {
    return std::ranges::find_if(config.phyDevs, [&](const RirQorIoPhyDevInfo& one) {
        return one.record.bus == address.bus && one.record.target == address.target && (one.record.lun & 0xFF) == address.lun;
    });
}

std::size_t positionOf(const RirQorIoAdapterConfig& config, const RIR_STORAGE_DEVICE& device) {
    const auto found = findAt(config, device);
    if (found == config.phyDevs.end()) throw RIR_STS_DEVICE_NOT_FOUND;
    return std::size_t(found - config.phyDevs.begin());
}

// The older command set tells no devices, but the slices that it made of them.
std::shared_ptr<const RirQorIoAdapterConfig> readSlices(FSAAPI_CONTEXT& c) {
    auto config = std::make_shared<RirQorIoAdapterConfig>();
    for (std::uint32_t slice = 0, count = CT_GetSliceCount(c); slice < count; ++slice) {
        const SliceDetails details = CT_GetSliceInfo(c, slice);
        if (details.size == 0) continue; // its drive is gone
        const DeviceAddress address = RirApiGetBLTFromDeviceHandle(c, details.handle);
        if (findAt(*config, address) != config->phyDevs.end()) continue;
        Record record{};
        record.handle = details.handle;
        record.bus = address.bus;
        record.target = address.target;
        record.lun = address.lun;
        record.slice = slice;
        if (details.kind == sliceInitialised) record.flags[0] = Record::initialised;
        config->phyDevs.push_back({record});
    }
    return config;
}

// All devices; a walk through them begins with a new look.
std::shared_ptr<const RirQorIoAdapterConfig> devicesOf(FSAAPI_CONTEXT& c, bool newWalk = false) {
    if (auto config = qorIoConfig(c)) return config;
    if (newWalk || !c.devicesOfSlices.get()) c.devicesOfSlices.set(readSlices(c));
    return c.devicesOfSlices.get();
}

bool recordTellsAll(const FSAAPI_CONTEXT& c) { return c.info.ownInterface && c.supported(SUPP_NEWER_COMMANDS); }

// What the partitions on a device tell of it.
RIR_DEVICE_USAGE usageByPartitions(FSAAPI_CONTEXT& c, std::uint32_t deviceHandle) {
    RIR_DEVICE_USAGE usage = RIR_DU_NONE;
    const auto partitions = CT_UpdateCache(c);
    for (const RIR_PARTITION_CACHE_ELEMENT& element : partitions->onDrive(deviceHandle)) {
        if (element.kind == kindDED || element.kind == kindDSP || isDead(element.partition)) return RIR_DU_FAILED;
        if (element.kind != kindSPC) usage = RIR_DU_MEMBER;
    }
    return usage;
}

RIR_DEVICE_USAGE usageOf(FSAAPI_CONTEXT& c, const Record& record) {
    if (record.flags[0] & Record::failed) return RIR_DU_FAILED;
    const RIR_DEVICE_USAGE usage = c.supported(SUPP_NEWER_COMMANDS) ? RIR_DU_NONE : usageByPartitions(c, record.handle);
    return usage == RIR_DU_NONE && record.isInitialised() ? RIR_DU_INITIALISED : usage;
}

_RIR_SAS_DISK_PHY_INFO diskPhy(std::uint8_t phy, const std::uint8_t* sasAddress, std::uint32_t speed) {
    constexpr std::uint8_t endDevice = 1, slowest = 8, fastest = 11;
    _RIR_SAS_DISK_PHY_INFO info{};
    info.phyIdentifier = phy;
    info.attachedDeviceType = endDevice << 4;
    info.negotiatedLinkRate = std::uint8_t(lookUp(speed, {{150, 8}, {300, 9}, {600, 10}, {1200, 11}}, 0));
    std::copy_n(sasAddress, sizeof info.sasAddress, info.sasAddress);
    info.minLinkRates = slowest;
    info.maxLinkRates = fastest;
    return info;
}

} // namespace

RIR_STATUS RirGetStorageDeviceInfo(void* handle, std::uint32_t next, const RIR_STORAGE_DEVICE* device, RIR_STORAGE_DEVICE_INFO* info) {
    return entry<Gate::Read>("RirGetStorageDeviceInfo", handle, [&](FSAAPI_CONTEXT& c) {
        if (!info || (!device && next == 0)) throw RIR_STS_BAD_PARAMETER;
        const auto config = devicesOf(c, !device);
        const std::size_t position = device ? positionOf(*config, *device) + (next != 0) : 0;
        if (position >= config->phyDevs.size()) return RIR_STS_NO_MORE_DEVICES;
        const RirQorIoPhyDevInfo& found = config->phyDevs[position];

        RIR_STORAGE_DEVICE_INFO result{};
        RirSetDeviceLocation(found, result.device);
        result.device.controllerSerial = c.serial();
        result.deviceHandle = found.record.handle;
        result.rirStorageDeviceType = result.device.kind;
        result.rirStorageDeviceUsage = usageOf(c, found.record);
        RIR_STATUS status = RIR_STS_SUCCESS;
        if (recordTellsAll(c)) {
            readRecord(found.record, result);
        } else {
            status = attempt([&] { askDevice(c, found.record, result); });
        }
        result.rirIsBlinking = c.blinking->IsDriveBlinking(result.device);
        result.rirMaxUsableBlocks = result.rirNumUsableBlocks;
        result.rirBytesPerBlock = result.blockSize;
        *info = result;
        return status;
    });
}

RIR_STATUS RirGetSmartData(void* handle, const RIR_STORAGE_DEVICE* device, RIR_SMART_DATA* data) {
    return entry<Gate::Read>("RirGetSmartData", handle, [&](FSAAPI_CONTEXT& c) {
        if (!device || !data) throw RIR_STS_BAD_PARAMETER;
        const auto config = devicesOf(c);
        const Record& record = config->phyDevs[positionOf(*config, *device)].record;
        RIR_SMART_DATA result{};
        result.rirSmartEnabled = 1;
        if (recordTellsAll(c)) {
            result.rirSmartErrorCount = record.smartWarnings;
        } else { // informational exceptions: header, parameter header, additional sense code
            Page log{};
            if (!read(c, *device, std::array<std::uint8_t, 10>{0x4D, 0, 0x6F, 0, 0, 0, 0, 0, roomForPages, 0}, log)) {
                throw RIR_STS_NOT_SUPPORTED;
            }
            result.rirSmartErrorCount = log[8] != 0;
        }
        *data = result;
    });
}

RIR_STATUS RirGetDiskSasPhyInfo(void* handle, const RIR_STORAGE_DEVICE_INFO* device, _RIR_SAS_DISK_PHY_INFO* first,
                                _RIR_SAS_DISK_PHY_INFO* second) {
    return entry<Gate::Read>("RirGetDiskSasPhyInfo", handle, [&](FSAAPI_CONTEXT& c) {
        if (!device || !first || !second) throw RIR_STS_BAD_PARAMETER;
        const auto config = devicesOf(c);
        const Record& record = config->phyDevs[positionOf(*config, device->device)].record;
        if (recordTellsAll(c)) {
            *first = diskPhy(0, record.sasAddress[0], record.speed);
            *second = diskPhy(1, record.sasAddress[1], record.speed);
            return;
        }
        Page page;
        const std::uint64_t name = inquiry(c, device->device, 0x83, page) ? nameOf(page, true) : 0;
        if (name == 0) throw RIR_STS_NOT_SUPPORTED;
        const auto address = std::bit_cast<std::array<std::uint8_t, 8>>(__builtin_bswap64(name));
        *first = diskPhy(0, address.data(), 0);
        *second = {};
    });
}
