// What an open controller is: the facts that stay as they are for as long as it runs, and those that can change, which a refresh reads
// again.
#include "Command/Qor/common/controller/init.h"

#include <algorithm>
#include <cstring>
#include <optional>

#include "Command/Qor/common/controller/properties.h"
#include "Command/Qor/common/link/commands.h"
#include "Command/Qor/common/link/entry.h"
#include "Command/Qor/common/link/fib.h"
#include "Command/Qor/common/link/lists.h"
#include "Command/Qor/common/physical/scsi.h"
#include "Command/Qor/common/rir_api.h"
#include "storlib/util/Blocks.h"

namespace {
constexpr std::uint32_t hostBusInformation = 0x20; // in the further options
constexpr std::uint32_t noAlarm = 2;

// Pairs of components and the lowest build of either that the other accepts.
struct Compatibility {
    std::uint32_t a, b, lowest;
};
// clang-format off
constexpr Compatibility RevCompareTable[] = {
    {1, 4, 2120}, {2, 4, 2120}, {2, 5, 257}, {2, 6, 257}, {2, 7, 257}, {4, 5, 2120}, {4, 6, 2120}, {4, 7, 2120}, {4, 3, 2120},
    {5, 6, 100},  {5, 7, 257},  {6, 7, 257}, {6, 8, 100}, {4, 9, 2120}, {3, 9, 2120},
};
// clang-format on

template <class To, class From>
void copyBytes(To& to, const From& from) {
    static_assert(sizeof to == sizeof from);
    std::memcpy(static_cast<void*>(&to), &from, sizeof to);
}

std::uint32_t processorKind(const _ADAPTER_INFO_STRUCT& adapter) {
    constexpr std::uint32_t kinds[] = {6, 0, 8, 5, 6, 7, 6, 6, 6, 9, 10};
    const std::uint32_t kind = adapter.processorKind;
    if (adapter.processor == 2 && kind >= 1 && kind <= 4) return kind;
    return adapter.processor < std::size(kinds) ? kinds[adapter.processor] : 6;
}

std::uint32_t oemClass(std::uint32_t oemId) {
    constexpr std::uint32_t classes[] = {2, 1, 3, 4, 1, 1};
    return oemId < std::size(classes) ? classes[oemId] : 2;
}

// The words that other threads test are stored once, when they are complete.
void RirInitSupportedOptions(FSAAPI_CONTEXT& c, const _ADAPTER_SUPPLEMENT_INFO_STRUCT* supplement) {
    RIR_GENERAL_INFO2& info = c.info;
    std::uint32_t features = 0, supported = 0;
    info.featureMask = 0xF0F9B;
    if (supplement) {
        if (supplement->version > 1) {
            features = supplement->features & ~c.refusedFeatures;
            supported = supplement->supportedOptions;
        }
        if (supplement->version > 6) info.featureMask = supplement->featureMask;
        info.supplementWord156 = supplement->word156;
    }
    info.raidOptions = (features & FEAT_EXTENDED_COMMANDS ? 0x4 | 0x8 | 0x10 | 0x20 | 0x40 : 0) | (c.jbod ? jbodOption : 0);
    info.raid6Option = features & FEAT_ONLINE_DIAGNOSTIC ? 4 : 0;
    info.optionWordB = supplement ? 0x20000 | 0x40000 : 0;
    c.shared(info.rirSupportedOptions) = features;
    c.shared(info.rirSupportedOptions2) = supported;
}

// The words that are handed on as they are; each version of the record added some.
void copySupplement(RIR_GENERAL_INFO2& info, const _ADAPTER_SUPPLEMENT_INFO_STRUCT& supplement) {
    const std::uint32_t version = info.supplementVersion = supplement.version;
    info.supplementWord28 = supplement.word28;
    info.supplementHalf56 = supplement.half56;
    copyBytes(info.supplementBlock136, supplement.block136);
    if (version > 2 && supplement.byte40 != 0xFF) info.supplementByte40 = supplement.byte40;
    if (version > 4) copyBytes(info.supplementBlocks60, supplement.blocks60);
    if (version > 5) copyBytes(info.supplementBlock104, supplement.block104);
    if (version > 7) copyBytes(info.supplementBlock116, supplement.block116);
    if (version > 10) {
        info.supplementByte160 = supplement.byte160;
        info.supplementByte161 = supplement.byte161;
        info.supplementHalf162 = supplement.half162;
        info.supplementByte164 = supplement.byte164;
        info.supplementByte165 = supplement.byte165;
        copyBytes(info.supplementBlock168, supplement.block168);
    }
    info.supplementBytes166Valid = version > 11;
    if (version > 11) {
        info.supplementBytes166[0] = supplement.byte166;
        info.supplementBytes166[1] = supplement.byte167;
    }
    if (version > 13) {
        info.supplementBytes42[0] = supplement.byte42;
        info.supplementBytes42[1] = supplement.byte41 == 0 ? supplement.byte43 : 0xFF;
    }
    if (version > 14) {
        info.supplementHalf192 = supplement.half192;
        info.furtherOptions = supplement.furtherOptions;
    }
    info.ownInterface = supplement.announcement == ownInterfaceAnnouncement;
}

// What the firmware says first: everything else depends on the options in it.
struct FirmwareInformation {
    RirRevision running;
    _ADAPTER_INFO_STRUCT adapter;
    std::optional<_ADAPTER_SUPPLEMENT_INFO_STRUCT> supplement;
};

RirRevision readRevision(FSAAPI_CONTEXT& c) {
    _FIB fib(FIB_CHECK_REVISION, 12);
    fib.word(0, revApi);
    fib.word(1, apiRevision.external);
    fib.word(2, apiRevision.build);
    RirInternalSendReceiveFib(c, fib);
    if (fib.word(0) == 0) throw RIR_STS_FIRMWARE_TOO_NEW;
    const RirRevision running{fib.word(1), fib.word(2)};
    if (!RevCheckCompatibility(revApi, revFirmware, running.build)) throw RIR_STS_FIRMWARE_TOO_OLD;
    return running;
}

FirmwareInformation askFirmware(FSAAPI_CONTEXT& c) {
    FirmwareInformation now{readRevision(c), ask<_ADAPTER_INFO_STRUCT>(c, FIB_ADAPTER_INFO), {}};
    if (now.adapter.options & OPT_SUPPLEMENT) now.supplement = ask<_ADAPTER_SUPPLEMENT_INFO_STRUCT>(c, FIB_SUPPLEMENT_INFO);
    return now;
}

// ---- What can change ----

// A controller that has never answered may not know the query, whatever it announces: it counts as one without a sensor, and no refresh
// fails for that. It may also have had a bad moment, and is asked again the next time.
void readEnvironment(FSAAPI_CONTEXT& c) {
    if (!c.option(OPT_ENVIRONMENT)) return;
    const bool hasAnswered = c.info.highTemperatureLimit != 0;
    _FIB fib(FIB_ENVIRONMENT_INFO);
    fib.word(0, 1);
    const RIR_STATUS status = attempt([&] { RirInternalSendReceiveFib(c, fib); });
    if (hasAnswered) must(status);
    if (status != RIR_STS_SUCCESS) {
        c.shared(c.info.adapterOptions) &= ~OPT_ENVIRONMENT;
        return;
    }
    const auto environment = take<AdapterEnvironmentInfo>(fib.payload);
    c.info.temperature = environment.temperature;
    c.info.lowTemperatureLimit = environment.lowLimit;
    c.info.highTemperatureLimit = environment.highLimit;
}

// One that never told the state of an alarm has none, whatever it announces.
void readAlarm(FSAAPI_CONTEXT& c) {
    constexpr std::uint8_t enabled = 0x2;
    _ALARM_INFO alarm{};
    RIR_STATUS status = RIR_STS_ALARM_NOT_SUPPORTED;
    if (c.option(OPT_ALARM)) status = mayRefuse([&] { CT_AlarmCmdOut(c, CT_ALARM_GET_STATE, alarm); });
    if (c.info.alarmState != noAlarm && status != RIR_STS_ALARM_NOT_SUPPORTED) must(status);
    c.info.alarmState = status != RIR_STS_SUCCESS ? noAlarm : (alarm.state & enabled) != 0;
    if (c.info.alarmState == noAlarm) c.shared(c.info.adapterOptions) &= ~OPT_ALARM;
}

void readContainerCount(FSAAPI_CONTEXT& c) {
    const ContainerCount count = CT_GetContainerCount(c);
    c.info.hostVisibleDrives = count.hostVisible;
    c.info.extendedHostVisibleDrives = count.extended;
    copyBytes(c.info.extendedLimits, count.data);
    c.shared(c.mostPartitions) = count.partitions;
    c.shared(c.info.highestContainerNumber) = count.count - 1;
}

void readCachePolicy(FSAAPI_CONTEXT& c) {
    std::uint32_t policy = c.feature(FEAT_CONTROLLER_CACHE_POLICY) ? untoldCachePolicy : 0;
    if (policy) mayRefuse([&] { policy = CT_GetControllerDeviceCachePolicy(c); });
    c.info.deviceCachePolicy = policy;
}

// A driver may have had a bad moment when the handle was opened.
void readUnknownPlace(FSAAPI_CONTEXT& c) {
    if (c.info.pciSlot < 0) faos_GetPCIBusAndSlotInfo(c.channel, &c.info.pciBus, &c.info.pciSlot);
}

void storeFirmwareInformation(FSAAPI_CONTEXT& c, const FirmwareInformation& now) {
    const _ADAPTER_INFO_STRUCT& adapter = now.adapter;
    const _ADAPTER_SUPPLEMENT_INFO_STRUCT* const supplement = now.supplement ? &*now.supplement : nullptr;
    RIR_GENERAL_INFO2& info = c.info;
    info.firmwareRevision = now.running;
    copyBytes(c.adapterSerial, adapter.serial);
    copyBytes(info.flashFirmwareRevision, adapter.firmware);
    copyBytes(info.bootRevision, adapter.monitor);
    copyBytes(info.biosRevision, adapter.bios);
    info.adapterWord60 = adapter.word60;
    info.adapterWord64 = adapter.word64;
    info.adapterWord76 = adapter.word76;
    info.processorKind = processorKind(adapter);
    info.processorClock = adapter.clock;
    info.adapterWord24 = adapter.word24;
    info.installedMemory = adapter.memory;
    info.cacheMemory = adapter.cacheMemory;
    info.oemClass = oemClass(adapter.oemId);
    c.shared(info.adapterOptions) = adapter.options;
    const FibLimits limits = fibLimits(c);
    info.fibSize = limits.fib;
    info.payloadSize = limits.payload;
    info.largestInput = limits.input;
    info.enclosureLimit = limits.enclosureData;

    _tagRIR_ADAPTER_ENUM_INFO kind{};
    PopulateOSIndependentPartAdapterEnum(kind, adapter, supplement);
    info.adapterType = kind.adapterType;
    copyText(info.adapterTypeText, std::wstring_view(kind.typeText));

    info.supplementByte40 = 0xFFFF;
    if (supplement) copySupplement(info, *supplement);
    RirInitSupportedOptions(c, supplement);
    if (supplement && c.supported(SUPP_WORD_176)) info.supplementWord176 = supplement->word176;
}

// ---- What stays as it is ----

void readBuses(FSAAPI_CONTEXT& c) {
    EnhancedGetBusInfo_CSS buses{};
    SCSI_GetBusInfo(c, buses);
    c.info.busCount = buses.buses;
    c.info.highestTarget = buses.highestTarget;
    std::fill_n(c.channelMode.begin(), std::min<std::size_t>(buses.buses, c.channelMode.size()), ordinaryChannel);
    if ((c.info.adapterOptions & OPT_SECOND_BUS_MODE) == OPT_SECOND_BUS_MODE) c.channelMode[1] = 2;
}

// The manufacturing serial number where there is one, else the number that the controller itself uses.
void readSerialNumber(FSAAPI_CONTEXT& c) {
    MiscAdapterStatus status{};
    const RIR_STATUS answer = attempt([&] { CT_GetMiscStatus(c, status); });
    c.info.miscStatusFlag = status.status != 0;
    c.info.constantOne = 1;
    MfgPcbaSN serial{};
    if (c.feature(FEAT_MANUFACTURING_SERIAL)) mayRefuse([&] { serial = ask<MfgPcbaSN>(c, FIB_MANUFACTURING_SERIAL); });
    if (serial.valid == 1 && serial.serial[0] != 0) {
        std::ranges::copy(serial.serial, c.info.serialNumber);
        c.info.longSerialNumber = serial.manufacturing;
        return;
    }
    if (answer == RIR_STS_UX_IOCTL_FAILED) throw answer; // ids of drives begin with this number
    c.refusedFeatures |= FEAT_MANUFACTURING_SERIAL;
    c.shared(c.info.rirSupportedOptions) &= ~FEAT_MANUFACTURING_SERIAL;
    copyBytes(c.info.serialNumber, status.serial);
}

void readHostBus(FSAAPI_CONTEXT& c) {
    if (!(c.info.furtherOptions & hostBusInformation)) return;
    _FIB fib(FIB_HOST_BUS_INFO, fibPayloadSize);
    RirInternalSendReceiveFib(c, fib);
    const std::uint8_t byte4 = fib.payload[4];
    c.info.portByte4 = byte4;
    c.info.hostLinkWidth = fib.payload[5];
    c.info.portKind = byte4 & 7;
    c.info.portBit3 = (byte4 & 0x8) != 0;
    c.info.portBit5 = (byte4 & 0x20) != 0;
    c.info.hostBusKnown = 1;
}

void RirApiInternalGetRaid6Options(FSAAPI_CONTEXT& c, Raid6Options& record) {
    const RirApiEntryExit trace("RirApiInternalGetRaid6Options");
    Raid6Options reply{};
    CT_SendReceiveFIB(c, CT_GET_RAID6_OPTIONS_500, {}, {}, bytesOf(reply));
    record.word4 = reply.word4;
    record.majorCycle = reply.majorCycle;
    record.count = std::min<std::uint32_t>(reply.count, std::size(reply.first));
    record.flags = reply.flags;
    std::copy_n(reply.first, record.count, record.first);
    if (reply.flags & 1) std::copy_n(reply.second, record.count, record.second);
}

// A bit for each RAID level that the controller has.
std::uint32_t readRaidSupport(FSAAPI_CONTEXT& c, std::span<const ContainerParameter> level) {
    const RIR_GENERAL_INFO2& info = c.info;
    std::uint32_t mask = 0xFFF;
    const auto without = [&](bool missing, std::uint32_t bits) {
        if (missing) mask &= ~bits;
    };
    const bool noSecondLevel = level[5].least == 0xFFFFFFFF || level[5].members == 0xFFFFFFFF;
    without(level[0].absent(), LEVEL_SIMPLE_VOLUME | LEVEL_SPANNED_VOLUME);
    without(level[0].least == 1 && level[0].members == 1, LEVEL_SPANNED_VOLUME);
    without(level[4].absent() || !(info.raidOptions & 0x100), 0x4); // nobody reads this one
    without(level[1].absent(), LEVEL_RAID0);
    without(level[2].absent(), LEVEL_RAID1 | LEVEL_RAID10);
    without(level[3].absent() || !(info.optionWordB & 0x20000), LEVEL_RAID5 | LEVEL_RAID50);
    without(noSecondLevel, LEVEL_RAID10 | LEVEL_RAID50 | LEVEL_RAID60);
    if (c.feature(FEAT_EXTENDED_COMMANDS)) {
        ContainerParameters500 further{};
        CT_SendReceiveFIB(c, CT_CONTAINER_OPTIONS_500, {}, {}, bytesOf(further));
        without(further.level[2].absent() || !(info.raidOptions & 0x4), LEVEL_RAID1E);
        without(further.level[1].absent() || !(info.raidOptions & 0x8), LEVEL_RAID5EE);
        without(further.level[0].absent() || !(info.raidOptions & 0x10), LEVEL_RAID6 | LEVEL_RAID60);
    } else {
        without(true, LEVEL_RAID1E | LEVEL_RAID5EE | LEVEL_RAID6 | LEVEL_RAID60);
    }
    return mask;
}

void setSizeLimits(RIR_GENERAL_INFO2& info, std::span<const ContainerParameter> level) {
    const auto members = [&](int record) { return level[record].absent() ? 0 : level[record].members; };
    info.maxVolumeMembers = members(0);
    info.maxStripeMembers = members(1);
    info.maxRaid5Members = members(3);
    info.maxMembers = std::max({info.maxVolumeMembers, info.maxStripeMembers, info.maxRaid5Members});
    info.firstExtraSize = level[0].absent() ? 0 : level[0].word5 * smallBlock;
    const auto stripe = [&](std::uint32_t ContainerParameter::*size) {
        const auto larger = std::max(static_cast<std::int32_t>(level[0].*size), static_cast<std::int32_t>(level[3].*size));
        return (level[1].absent() ? static_cast<std::uint32_t>(larger) : level[1].*size) * smallBlock;
    };
    info.smallestStripe = stripe(&ContainerParameter::smallestStripe);
    info.stripeStep = stripe(&ContainerParameter::stripeStep);
    info.largestStripe = stripe(&ContainerParameter::largestStripe);
    auto smallest = static_cast<std::int32_t>(level[0].word8);
    for (const ContainerParameter& record : level) smallest = std::min(smallest, static_cast<std::int32_t>(record.word8));
    info.smallestWord8[0] = info.smallestWord8[1] = static_cast<std::uint32_t>(smallest);
}

bool sameRevision(const RirRevision& one, const RirRevision& other) { return one.external == other.external && one.build == other.build; }

// The answers stay the same until the controller starts with another firmware.
void readWhatStays(FSAAPI_CONTEXT& c) {
    RIR_GENERAL_INFO2& info = c.info;
    bool complete = true;
    const auto unlessRefused = [&](auto&& query) {
        if (attempt(query) == RIR_STS_UX_IOCTL_FAILED) complete = false;
    };
    using Addresses = std::array<std::uint8_t, sizeof info.expanderAddresses>;
    if (c.feature(FEAT_EXTENDED_SUPPLEMENT))
        mayRefuse([&] { copyBytes(info.expanderAddresses, ask<Addresses>(c, FIB_SUPPLEMENT_INFO_EXT)); });
    c.scsiMethod = CT_GetScsiMethod(c);
    RirReadRaidLimits(c);
    if (info.maxMembers > mostMembers) throw RIR_STS_FIRMWARE_TOO_NEW;
    must(faos_CheckDriverCompatibility(c.channel, apiRevision, info.miniportDriverRevision));
    info.fileSystemDriverRevision = info.miniportDriverRevision;
    unlessRefused([&] { info.rirOemId = CT_GetOemId(c); });
    readBuses(c);
    if (c.serial() == 0) readSerialNumber(c); // no firmware changes it
    faos_GetPCIBusAndSlotInfo(c.channel, &info.pciBus, &info.pciSlot);
    if (c.feature(FEAT_EXTENDED_COMMANDS)) unlessRefused([&] { RirApiInternalGetRaid6Options(c, c.raid6); });
    readHostBus(c);
    if (complete) c.asOpened.set(std::make_shared<ControllerFacts>(c));
}

// What another handle has read of the same controller: it has the same name, serial number and firmware. Null when there is none.
std::shared_ptr<const ControllerFacts> knownFacts(const FSAAPI_CONTEXT& c, const FirmwareInformation& now) {
    for (const auto& other : UtilOpenContexts()) {
        const auto facts = other->channel.adapterName == c.channel.adapterName ? other->asOpened.get() : nullptr;
        if (facts && std::ranges::equal(facts->adapterSerial, now.adapter.serial) && facts->adapterSerial[0] != 0 &&
            sameRevision(facts->info.firmwareRevision, now.running))
            return facts;
    }
    return nullptr;
}
} // namespace

bool RevCheckCompatibility(std::uint32_t self, std::uint32_t other, std::uint32_t otherBuild) {
    if (rirBuild < otherBuild) return true;
    for (const Compatibility& row : RevCompareTable) {
        if ((row.a == self && row.b == other) || (row.a == other && row.b == self)) return otherBuild >= row.lowest;
    }
    return false;
}

void PopulateOSIndependentPartAdapterEnum(_tagRIR_ADAPTER_ENUM_INFO& info, const _ADAPTER_INFO_STRUCT& adapter,
                                          const _ADAPTER_SUPPLEMENT_INFO_STRUCT* supplement) {
    constexpr std::uint32_t typeFromSupplement = 22;
    info.adapterType = adapter.platform == 0 && supplement ? typeFromSupplement : adapter.platform;
    if (supplement) {
        const std::string_view text(supplement->text, sizeof supplement->text - 1);
        copyText(info.typeText, FA_mbstowcs(text.substr(0, text.find('\0'))));
        info.supplementWord = supplement->word28;
    }
    std::ranges::copy(adapter.serial, info.serialNumber);
    info.byte31 = adapter.byte31;
    info.byte30 = adapter.byte30;
    info.oemId = adapter.oemId;
    info.longSerialNumber = 0xFFFFFFFF;
}

bool RirIsAdapterPaused(FSAAPI_CONTEXT& c) { return ask<std::uint32_t>(c, FIB_IS_ADAPTER_PAUSED) != 0; }

void RirReadWhatCanChange(FSAAPI_CONTEXT& c) {
    const FirmwareInformation now = askFirmware(c);
    storeFirmwareInformation(c, now);
    const auto known = c.asOpened.get();
    RIR_STATUS failure = RIR_STS_SUCCESS;
    const auto step = [&](void (*read)(FSAAPI_CONTEXT&)) {
        const RIR_STATUS status = attempt([&] { read(c); });
        if (failure == RIR_STS_SUCCESS) failure = status;
    };
    if (!known || !sameRevision(known->info.firmwareRevision, now.running)) step(readWhatStays);
    for (const auto read : {readContainerCount, readAlarm, readCachePolicy, readEnvironment, readUnknownPlace}) step(read);
    must(failure);
}

void RirReadRaidLimits(FSAAPI_CONTEXT& c) {
    _ContainerParametersT parameters{};
    CT_ContainerParams(c, parameters);
    c.info.raidSupport = readRaidSupport(c, parameters.level);
    setSizeLimits(c.info, parameters.level);
}

void RirInternalCommonContextInit(FSAAPI_CONTEXT& c, std::uint32_t callerBuild) {
    if (!RevCheckCompatibility(revApi, revApplication, callerBuild)) throw RIR_STS_APPLICATION_TOO_OLD;
    c.handle = UtilCreateHandle(c.shared_from_this());
    c.callerBuild = callerBuild;
    if (RirIsAdapterPaused(c)) throw RIR_STS_ADAPTER_PAUSED;
    const FirmwareInformation now = askFirmware(c);
    const auto known = knownFacts(c, now);
    if (known) static_cast<ControllerFacts&>(c) = *known;

    RIR_GENERAL_INFO2& info = c.info;
    info.apiRevision = apiRevision;
    info.osType = faos_GetOSType();
    info.openMode = c.mode;
    info.controllerMode = 0; // the properties tell it
    info.alarmState = noAlarm;
    info.largestPassthrough[1] = 0x40000;
    info.minLogicalDriveSize = 0xA00000;
    info.constantWords[1] = 30;
    info.onlineExpansion = static_cast<std::uint32_t>(faos_IsThereOCE());
    must(faos_OsAndDriverSupport64BitLBA(c.channel, &c.jbod));
    storeFirmwareInformation(c, now);
    if (!known) readEnvironment(c);
    known ? c.asOpened.set(known) : readWhatStays(c);

    readContainerCount(c);
    readAlarm(c);
    if (c.writable() && c.supported(SUPP_LARGE_NUMBERS)) RirReadProperties(c); // the mode decides which numbers the host sees
}
