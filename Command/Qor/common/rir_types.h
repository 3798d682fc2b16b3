// The records that callers of the controller API pass and receive. All are little-endian and 4-byte aligned: take 64-bit
// members by value, never by reference. A member that is named by width and place (`word60`) has no known meaning but is handed on or
// compared; a `reserved` one is left alone.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <span>

#include "storlib/os/faos.h"
#include "storlib/os/rir_base.h"

#pragma pack(push, 4)

// ---- Controllers ----

struct _tagRIR_ADAPTER_ENUM_INFO {
    wchar_t hostName[257];
    wchar_t adapterName[17]; // uvo0
    wchar_t typeText[21];    // vendor and model, separated by a blank
    std::uint32_t adapterType;
    RIR_ADAPTER_AVAIL_TYPE availability;
    std::uint32_t reserved;
    std::uint32_t serialNumber[2];
    std::uint32_t byte31;
    std::uint32_t byte30;
    std::uint32_t oemId;
    std::uint32_t supplementWord;
    std::uint32_t longSerialNumber; // 0xFFFFFFFF: unknown
};

// What a controller can do: three words of bits, of which a connector map needs one in each of the last two. The controller API reads the
// map by FEAT_CONNECTOR_MAP, and those who show it ask for SUPP_CONNECTOR_MAP.

// In `adapterOptions`.
enum AdapterOption : std::uint32_t {
    OPT_MANAGED_BATTERY = 0x200,
    OPT_ALARM = 0x800,
    OPT_SECOND_BUS_MODE = 0x6000, // both bits
    OPT_LARGE_FIBS = 0x8000,
    OPT_SUPPLEMENT = 0x10000,
    OPT_64BIT_BLOCKS = 0x40000,
    OPT_ENVIRONMENT = 0x80000,
    OPT_EXPOSES_ITSELF = 0x2000000, // the host need not be told of logical drives
    OPT_FLASH_LAYOUT_MARKER = 0x8000000,
};
// In `rirSupportedOptions`.
enum SupplementFeature : std::uint32_t {
    FEAT_ONLINE_DIAGNOSTIC = 0x1, // and the RAID 6 option byte
    FEAT_DRIVE_CACHE_POLICY = 0x4,
    FEAT_SPARE_CANDIDATES = 0x8,   // and the library's own sector on each drive
    FEAT_EXTENDED_COMMANDS = 0x10, // further RAID levels, and the newer forms of many container commands
    FEAT_EXTENDED_SUPPLEMENT = 0x80,
    FEAT_CONNECTOR_MAP = 0x100,
    FEAT_LOGDEV_LISTS = 0x200,
    FEAT_DRIVE_SETS = 0x400, // and logical drives tell whether they are partitioned
    FEAT_LARGE_REPLIES = 0x2000,
    FEAT_CONTROLLER_CACHE_POLICY = 0x8000,
    FEAT_DYNAMIC_PROPERTIES = 0x10000,
    FEAT_LARGE_TRANSFERS = 0x20000,
    FEAT_SPARES_FOR_SNAPSHOTS = 0x100000,
    FEAT_LARGE_HANDLES = 0x200000,
    FEAT_MANUFACTURING_SERIAL = 0x2000000,
    FEAT_VERIFY_PERIODS = 0x4000000,
};
// In `rirSupportedOptions2`.
enum SupportedOption : std::uint32_t {
    SUPP_POWER_MANAGEMENT = 0x4,
    SUPP_NEWER_COMMANDS = 0x8, // the configuration is read and made through the QORIO records
    SUPP_64BIT_SLICES = 0x10,
    SUPP_DRIVE_PROTECTION = 0x20,
    SUPP_OLDER_POOL = 0x40, // the SSD cache as a pool of listed drives
    SUPP_CONNECTOR_MAP = 0x100,
    SUPP_POOL_WRITE_CACHE = 0x8000,
    SUPP_NEWER_POOL = 0x20000,          // the SSD cache as a logical drive
    SUPP_BAD_STRIPE_COUNTS = 0x1000000, // of whole logical drives
    SUPP_WORD_176 = 0x2000000,          // of the supplement is valid
    SUPP_LARGE_NUMBERS = 0x10000000,    // the host may see more logical drives
    SUPP_EVENT_GROUPS = 0x20000000,
};
// In `raidSupport`.
enum SupportedLevel : std::uint32_t {
    LEVEL_SIMPLE_VOLUME = 0x1,
    LEVEL_SPANNED_VOLUME = 0x2,
    LEVEL_RAID0 = 0x8,
    LEVEL_RAID1 = 0x10,
    LEVEL_RAID10 = 0x20,
    LEVEL_RAID1E = 0x40,
    LEVEL_RAID5 = 0x80,
    LEVEL_RAID50 = 0x100,
    LEVEL_RAID5EE = 0x200,
    LEVEL_RAID6 = 0x400,
    LEVEL_RAID60 = 0x800,
};

inline constexpr std::uint32_t jbodOption = 0x80;              // in `raidOptions`: the driver shows single drives
inline constexpr std::uint32_t untoldCachePolicy = 0xFFFFFFFF; // as `deviceCachePolicy`: the controller refuses to tell it

// Everything that is known about an open controller.
struct RIR_GENERAL_INFO2 {
    wchar_t firstName[257];
    wchar_t serverName[257];
    wchar_t adapterName[16];
    RirRevision apiRevision;
    RirRevision reservedRevision[2];
    RirRevision fileSystemDriverRevision;
    RirRevision miniportDriverRevision;
    RirRevision firmwareRevision;
    RirRevision flashFirmwareRevision; // adapter information bytes 36 to 43
    RirRevision bootRevision;          // 44 to 51
    std::uint32_t supplementVersion;
    std::uint32_t adapterType;
    std::uint32_t processorKind;
    std::uint32_t processorClock; // MHz; adapter information word at 12
    std::uint32_t adapterWord24;
    std::uint32_t installedMemory; // bytes; word at 16
    std::uint32_t cacheMemory;     // bytes; word at 20
    std::uint32_t busCount;
    std::uint32_t highestTarget;
    std::uint32_t maxMembers;       // the largest of the next three, at most 128
    std::uint32_t maxVolumeMembers; // first maximum
    std::uint32_t maxStripeMembers; // second
    std::uint32_t maxRaid5Members;  // third
    std::uint32_t smallestWord8[2];
    std::uint32_t miscStatusFlag;
    std::uint32_t constantOne;
    std::uint32_t smallestStripe; // bytes
    std::uint32_t stripeStep;
    std::uint32_t largestStripe;
    std::uint32_t firstExtraSize;
    std::uint32_t minLogicalDriveSize;    // bytes
    std::uint32_t highestContainerNumber; // byte 2272
    std::uint32_t hostVisibleDrives;      // logical drives that the host can address
    std::uint32_t constantWords[2];
    std::int16_t pciBus; // -1: unknown
    std::int16_t pciSlot;
    std::uint32_t osType;
    std::uint32_t topMostOsType;
    std::uint32_t serialNumber[2];
    std::uint32_t onlineExpansion;
    std::uint32_t spareWord;
    std::uint32_t oemClass;
    wchar_t adapterTypeText[20];
    std::uint32_t reserved1;
    RirRevision biosRevision; // adapter information bytes 52 to 59
    std::uint32_t adapterWord60;
    std::uint32_t adapterWord64;
    std::uint32_t openMode;
    std::uint32_t adapterWord76;
    std::uint32_t adapterOptions;
    std::uint32_t alarmState; // 2 none, 1 on, 0 off
    std::uint32_t rirOemId;
    std::uint32_t supplementWord28;
    std::uint32_t rirSupportedOptions; // supplement feature word
    std::uint16_t supplementByte40;    // 0xFFFF: unknown
    std::uint8_t raid6Option;
    std::uint8_t reservedByte;
    std::uint16_t supplementHalf56;
    std::uint16_t reservedHalf;
    std::uint8_t supplementBlocks60[4][8];
    std::uint8_t supplementBlock104[8];
    std::uint32_t featureMask;
    std::uint32_t reserved2;
    std::uint32_t optionWordB;
    std::uint16_t temperature;
    std::uint16_t lowTemperatureLimit;
    std::uint16_t highTemperatureLimit;
    std::uint16_t reservedHalf2;
    std::uint8_t supplementBlock116[8];
    std::uint32_t longSerialNumber;
    std::uint8_t expanderAddresses[2][8]; // of those on the board
    std::uint32_t raidSupport;            // SupportedLevel
    std::uint32_t raidOptions;
    std::uint32_t supplementWord156;
    std::uint8_t supplementByte160;
    std::uint8_t supplementByte161;
    std::uint16_t supplementHalf162;
    std::uint32_t rirSupportedOptions2; // supported options word
    std::uint8_t supplementByte164;
    std::uint8_t supplementByte165;
    std::uint8_t supplementBytes166[2];
    std::uint8_t supplementBlock168[8];
    std::uint32_t supplementBytes166Valid;
    std::uint8_t supplementBytes42[2];
    std::uint8_t reservedBytes2[2];
    std::uint8_t supplementBlock136[8];
    std::uint32_t supplementWord176;
    std::uint32_t extendedHostVisibleDrives; // the same with large numbers: see hostLimit
    std::uint8_t extendedLimits[46];
    std::uint16_t reservedHalf3;
    std::uint32_t fibSize;
    std::uint32_t payloadSize;
    std::uint32_t largestInput; // of a container command
    std::uint32_t enclosureLimit;
    std::uint16_t supplementHalf192;
    std::uint16_t reservedHalf4;
    std::uint32_t furtherOptions;
    std::uint32_t largestPassthrough[2];
    std::uint8_t hostLinkWidth; // from FIB_HOST_BUS_INFO, as the next four
    std::uint8_t portByte4;
    std::uint16_t reservedHalf5;
    std::uint32_t portKind;
    std::uint32_t portBit3;
    std::uint32_t portBit5;
    // Renewed whenever the general information is read:
    std::uint32_t controllerMode;      // EnumFunctionalMode
    std::uint32_t dynamicCapabilities; // always 0: nothing tells them
    std::uint32_t deviceCachePolicy;   // whether drive caches are on: bit 1 of SATA, bit 0 of SAS drives
    std::uint32_t ownInterface;        // 1: the controller announces the queries and settings of controller/own.cpp
    std::uint32_t hostBusKnown;        // 1: FIB_HOST_BUS_INFO was answered
    std::uint8_t filler[220];
};
static_assert(offsetof(RIR_GENERAL_INFO2, apiRevision) == 2120 && offsetof(RIR_GENERAL_INFO2, highestContainerNumber) == 2272);
static_assert(offsetof(RIR_GENERAL_INFO2, osType) == 2292 && offsetof(RIR_GENERAL_INFO2, topMostOsType) == 2296);
static_assert(offsetof(RIR_GENERAL_INFO2, oemClass) == 2316 && offsetof(RIR_GENERAL_INFO2, adapterTypeText) == 2320);

// The first part of the same record.
struct RIR_GENERAL_INFO {
    std::uint8_t front[2272];
    std::uint32_t highestContainerNumber;
    std::uint8_t rest[220];
};
static_assert(sizeof(RIR_GENERAL_INFO) == 2496);

struct _tagRIR_CHANNEL_ENUM_INFO {
    std::uint32_t rirChannelNumber;
    std::uint32_t rirAdapterScsiID;
    std::uint32_t rirTargetsAvailable;
    std::uint32_t rirPhysicalType;
    std::uint32_t rirMaxUsageType;
    std::uint32_t clustered;
    std::uint32_t rirPartnerChanNum;
    std::uint32_t rirPartnerScsiID;
    std::uint32_t rirChannelStatus;
    std::uint32_t numPortsMapped;
    std::uint32_t rirMaxSpeedInMbps;
    std::uint32_t reserved[10];
};
static_assert(sizeof(_tagRIR_CHANNEL_ENUM_INFO) == 84);

struct ConnectorMapHead { // followed by `devices` ConnectorMapDevice and `connectors` ConnectorMapConnector
    std::uint32_t valid;
    std::uint8_t devices;
    std::uint8_t connectors;
    std::uint8_t reserved6[14];
};
struct ConnectorMapDevice {
    std::uint32_t address; // channel << 24 | id
    std::uint8_t connector;
    std::uint8_t lane;
    std::uint8_t phy;
    std::uint8_t reserved7;
    std::uint8_t sasAddress[8];
};
struct ConnectorMapConnector {
    std::uint8_t id;
    std::uint8_t type;
    std::uint8_t reserved2[2];
    char name[8];
};
static_assert(sizeof(ConnectorMapHead) == 20 && sizeof(ConnectorMapDevice) == 16 && sizeof(ConnectorMapConnector) == 12);
using rir_dev_info_struct = ConnectorMapDevice;
using rir_connector_info_struct = ConnectorMapConnector;

struct Raid6Geometry {
    std::uint8_t byte0;
    std::uint8_t parity;
    std::uint16_t data;
};
struct Raid6Options {
    std::uint32_t reserved0;
    std::uint32_t word4;
    std::uint32_t majorCycle;
    std::uint32_t count;
    std::uint32_t flags; // bit 0: the second table is the one in use
    std::uint32_t reserved20[16];
    Raid6Geometry first[32]; // entry 0 is for 4 members
    Raid6Geometry second[32];
};
static_assert(sizeof(Raid6Options) == 340 && offsetof(Raid6Options, first) == 84 && offsetof(Raid6Options, second) == 212);

struct _CONNECTOR_VANTIX_INFO_STRUCT { // lane masks, four bits for each connector
    std::uint32_t raidCapable;
    std::uint32_t hbaCapable;
    std::uint32_t functionalMode;
    std::uint32_t transitMode;
};

struct RIR_EXPANDER {
    std::uint32_t expanderID;
    std::uint32_t channelID;
    std::uint32_t deviceID;
    std::uint8_t sasAddress[8]; // most significant byte first
    char vendor[8];             // the texts are not terminated
    char product[16];
    char revision[4];
};
static_assert(sizeof(RIR_EXPANDER) == 48);

// ---- Dynamic properties ----

// A property's validity bit is bit n % 8 of byte 4 + n / 8.
struct QORIO_DYN_ADAP_PROPS_INTERFACE_TYPE {
    std::uint8_t bytes[480];

    std::uint32_t property() const {
        std::uint32_t number;
        std::memcpy(&number, bytes + 36, 4);
        return number;
    }
    void select(std::uint32_t number) { std::memcpy(bytes + 36, &number, 4); }
    bool valid(unsigned number) const { return number < 256 && (bytes[4 + number / 8] >> number % 8 & 1); }
    void setValid(unsigned number, bool on = true) {
        auto& byte = bytes[4 + number / 8];
        byte = std::uint8_t(on ? byte | 1 << number % 8 : byte & ~(1 << number % 8));
    }
    std::uint32_t value(unsigned offset, unsigned width) const {
        std::uint32_t number = 0;
        std::memcpy(&number, bytes + offset, std::min(width, 4U));
        return number;
    }
};
static_assert(sizeof(QORIO_DYN_ADAP_PROPS_INTERFACE_TYPE) == 480);

// Where the lanes stand: those in RAID mode, those that can be in each mode, and those that change theirs with the next start.
inline constexpr unsigned lanesInRaidMode = 232, raidCapableLanes = 236, hbaCapableLanes = 240, lanesInTransit = 244;

// One value of a property that can be written. A property of several values has several rows, one behind the other, and
// its values lie one behind the other too. Where `mask` is not 0xFF the value is the masked bits of the byte.
struct PropertyRow {
    std::uint16_t property;
    std::uint16_t offset;
    std::uint8_t width; // bytes
    std::uint32_t least;
    std::uint32_t most;
    std::uint8_t mask = 0xFF;
};

namespace rirProperty {
// clang-format off
enum Property : std::uint16_t {
    controllerMode = 25, bootDevice = 26, biosHalt = 38, runtimeBios = 42, arrayBbs = 43, drivesDuringPost = 44, backplane = 45,
    firstOwn = 128, // from here on only this family's controllers have them
    nativeQueuing = firstOwn, cachePreservation, statistics, clearStatistics, taskPriority, performance, logSeverity, fairness,
    fairnessWeights, linkRate, cachePerDrive, ssdWriteCache, backgroundCheck, flushRate, dirtyPages, balance, stayAwake, spinUp, pbsi,
    lanesInUse, lanesPossible, stateBlock, backupUnit, deviceRecord, smpCommand, internalLogs, phyReadout, secureErase,
};

inline constexpr PropertyRow propertyRows[] = {
    {controllerMode, 121, 1, 0, 18},
    {bootDevice, 124, 4, 0, 0xFFFFFFFF},
    {bootDevice, 128, 4, 0, 0xFFFFFFFF},
    {biosHalt, 82, 1, 0, 255},           // on so many missing drives
    {runtimeBios, 49, 1, 0, 1, 0x20},
    {arrayBbs, 49, 1, 0, 1, 0x40},
    {drivesDuringPost, 49, 1, 0, 1, 0x80},
    {backplane, 50, 1, 0, 3, 0x03},
    {nativeQueuing, 200, 1, 0, 1},
    {cachePreservation, 201, 1, 0, 1},
    {statistics, 202, 1, 0, 1},
    {clearStatistics, 203, 1, 0, 1},
    {taskPriority, 204, 1, 0, 2},
    {performance, 205, 1, 0, 31},
    {logSeverity, 206, 1, 0, 7},
    {fairness, 207, 1, 1, 2},
    {fairnessWeights, 208, 1, 0, 255},
    {fairnessWeights, 209, 1, 0, 255},
    {fairnessWeights, 210, 1, 0, 255},
    {fairnessWeights, 211, 1, 0, 255},
    {linkRate, 212, 1, 6, 12},
    {cachePerDrive, 213, 1, 0, 1},       // each drive has its own write-cache policy
    {ssdWriteCache, 214, 1, 0, 1},
    {backgroundCheck, 215, 1, 0, 1},
    {flushRate, 216, 2, 1, 1000},        // and the fetch rate
    {dirtyPages, 218, 1, 1, 100},
    {balance, 219, 1, 1, 10},            // read and write factor
    {balance, 220, 1, 1, 10},
    {stayAwake, 222, 2, 0, 0xFFFF},      // start, end, main switch, days
    {stayAwake, 224, 2, 0, 0xFFFF},
    {stayAwake, 226, 1, 0, 255},
    {stayAwake, 227, 1, 0, 255},
    {spinUp, 228, 1, 0, 20},             // internal and external drives
    {spinUp, 229, 1, 0, 20},
    {pbsi, 230, 1, 0, 255},              // configuration, slave address
    {pbsi, 231, 1, 0, 255},
    {lanesInUse, lanesInRaidMode, 4, 0, 0xFFFFFFFF},
};
// clang-format on
} // namespace rirProperty
using rirProperty::propertyRows;

// The rows of one property; none for a property that cannot be written.
inline std::span<const PropertyRow> rowsOf(unsigned property) {
    auto range = std::ranges::equal_range(propertyRows, property, {}, [](const PropertyRow& row) { return unsigned{row.property}; });
    return {range.begin(), range.end()};
}

// ---- Logical drives ----

struct tag_RIR_CONTAINER {
    std::uint32_t number = 0;
    std::uint32_t uid = 0;
    std::uint32_t controllerSerial = 0;

    bool operator==(const tag_RIR_CONTAINER&) const = default;
};
static_assert(sizeof(tag_RIR_CONTAINER) == 12);

// A member of a logical drive. Drives stand in `device`; of a logical drive, number, UID and controller serial are the
// first three words, with number 0xFFFFFFFF in an empty place.
struct RIR_PARTITION {
    RIR_STORAGE_DEVICE device;
    std::uint64_t start; // bytes
    std::uint64_t size;

    tag_RIR_CONTAINER container() const { return {device.kind, device.byLocation, device.bus}; }
};
static_assert(sizeof(RIR_PARTITION) == 68 && offsetof(RIR_PARTITION, start) == 52 && offsetof(RIR_PARTITION, size) == 60);

// A drive and the space on it that a new logical drive takes.
using RIR_STORAGE_DEVICE_SPACE = RIR_PARTITION;

// Types of logical drives. Further numbers ask for a layout together with the way in which it is initialised, or are only handed on.
enum RIR_CONTAINER_TYPE : std::uint32_t {
    RIR_TYPE_NONE = 0,
    RIR_TYPE_MIRROR = 1,
    RIR_TYPE_STRIPE = 2,
    RIR_TYPE_VOLUME = 3,
    RIR_TYPE_RAID5 = 4,
    RIR_TYPE_SNAPSHOT_RW = 5,
    RIR_TYPE_SNAPSHOT_RO = 6,
    RIR_TYPE_RAID10 = 13,
    RIR_TYPE_STRIPE_OF_STRIPES = 14,
    RIR_TYPE_VOLUME_OF_MIRRORS = 15,
    RIR_TYPE_MORPH = 16,
    RIR_TYPE_VOLUME_OF_STRIPES = 17,
    RIR_TYPE_VOLUME_OF_RAID5 = 19,
    RIR_TYPE_VOLUME_OF_VOLUMES = 20,
    RIR_TYPE_PASS_THROUGH = 21,
    RIR_TYPE_UNKNOWN = 22,
    RIR_TYPE_RAID50 = 26,
    RIR_TYPE_RAID5EE = 34,
    RIR_TYPE_STRIPE_OF_RAID5EE = 37,
    RIR_TYPE_VOLUME_OF_RAID5EE = 39,
    RIR_TYPE_RAID1E = 40,
    RIR_TYPE_VOLUME_OF_RAID1E = 44,
    RIR_TYPE_RAID6 = 45,
    RIR_TYPE_VOLUME_OF_RAID6 = 49,
    RIR_TYPE_RAID60 = 50,
};
// A snapshot is a volume whose one member is the copy. It is shown with the name and the members of that.
constexpr bool isSnapshot(std::uint32_t type) { return type == RIR_TYPE_SNAPSHOT_RW || type == RIR_TYPE_SNAPSHOT_RO; }

// What RirContainer does with a logical drive. Codes that are missing are refused.
enum RIR_CONTAINER_FUNCTION : std::uint32_t {
    RIR_CO_LOCK = 0,
    RIR_CO_UNLOCK = 1,
    RIR_CO_MAKE_READ_ONLY = 2,
    RIR_CO_MAKE_READ_WRITE = 3,
    RIR_CO_SET_DELAY = 4,    // of its tasks
    RIR_CO_CLEAR_UNUSED = 5, // refuses a drive that holds data; the next three and RIR_CO_ZERO do not
    RIR_CO_CLEAR = 6,
    RIR_CO_ZERO_ALWAYS = 7,
    RIR_CO_CLEAR_NEW = 8,
    RIR_CO_PROMOTE = 9,
    RIR_CO_DELETE = 10, // refuses a drive that holds data, as the next
    RIR_CO_DELETE_TOO = 11,
    RIR_CO_DELETE_IN_USE = 12,
    RIR_CO_DELETE_UNCONDITIONAL = 13,
    RIR_CO_MOVE = 14, // to another number
    RIR_CO_ADD_LEVEL = 18,
    RIR_CO_SET_USER_FLAGS = 19,
    RIR_CO_CLEAR_USER_FLAGS = 20,
    RIR_CO_SCRUB = 21, // builds redundancy
    RIR_CO_SET_LABEL = 22,
    RIR_CO_CHECK = 23, // compares, and mends nothing
    RIR_CO_RESTART_MORPH = 25,
    RIR_CO_RESTORE_CONTAINER = 26, // takes dead members back
    RIR_CO_ZERO = 29,
    RIR_CO_READ_SNAPSHOT_SLOTS = 30,
};

inline constexpr unsigned mostMembers = 128;

// What both information records of a logical drive begin with.
struct RIR_CONTAINER_INFO_HEAD {
    tag_RIR_CONTAINER id;
    char name[16];      // not always terminated
    std::uint32_t type; // RIR_CONTAINER_TYPE, as the next
    std::uint32_t extendedType;
    std::uint32_t mirrorState; // see isBrokenMirror
    std::uint32_t usage;       // RIR_CONTAINER_USAGE
    std::uint32_t notConfigured;
    std::uint32_t readOnly;
    std::uint32_t locked;
    std::uint32_t driveLetter; // in the low byte; 0 for none
    std::uint32_t diskNumber;
    std::uint32_t membersAreDrives;
    std::uint64_t capacity; // bytes
    std::uint32_t taskPriority;
    std::uint32_t creationSerial[2];
    std::uint8_t creationMonth;
    std::uint8_t creationDay;
    std::uint16_t creationYear;
    std::uint8_t creationHour;
    std::uint8_t creationMinute;
    std::uint8_t creationSecond;
    std::uint8_t creationMethod;
    std::uint32_t stripeSize;  // bytes
    std::uint32_t morphStatus; // MorphStatus
    tag_RIR_CONTAINER morphPartner;
    tag_RIR_CONTAINER morphSource;
    tag_RIR_CONTAINER morphDestination;
    tag_RIR_CONTAINER morphCopy; // these three help while a drive morphs
    tag_RIR_CONTAINER morphTemp;
    tag_RIR_CONTAINER morphSpare;
    std::uint32_t slaveHalfOfMirror;
    tag_RIR_CONTAINER mirrorPartner;
    std::uint32_t taskRunning;
    tag_RIR_CONTAINER parent; // the drive that this one is a member or the source of
    std::uint32_t creationBuild;
    std::uint32_t reserved212[2];
    std::uint32_t flags1; // as the firmware has them
    tag_RIR_CONTAINER snapshotBase;
    std::uint32_t notRedundant;
    std::uint32_t usedAsBoot;
    std::uint32_t expandableFileSystem;
    std::uint32_t partOfDisk;
    std::uint32_t initiallyRedundant;
    std::uint32_t orphanMorph;
    std::uint32_t memberCount;
    std::uint8_t further[152];
    std::uint32_t usedAsSystem;
    char deviceFile[51]; // "/dev/sdb", or empty when the host has none
    char reserved471;
    std::uint32_t quickInit;

    // The drive itself, its old and its new form, and those that help while it morphs.
    enum MorphStatus : std::uint32_t { notMorphing, isMorphing, isSource, isDestination, isCopy, isSpare, isTemp = 7 };

    bool isBrokenMirror() const { return mirrorState == 2 || mirrorState == 3; } // then each half is a drive of its own
};
static_assert(offsetof(RIR_CONTAINER_INFO_HEAD, capacity) == 68 && offsetof(RIR_CONTAINER_INFO_HEAD, stripeSize) == 96);
static_assert(offsetof(RIR_CONTAINER_INFO_HEAD, slaveHalfOfMirror) == 176 && offsetof(RIR_CONTAINER_INFO_HEAD, creationBuild) == 208);
static_assert(offsetof(RIR_CONTAINER_INFO_HEAD, flags1) == 220 && offsetof(RIR_CONTAINER_INFO_HEAD, memberCount) == 260);
static_assert(offsetof(RIR_CONTAINER_INFO_HEAD, deviceFile) == 420 && offsetof(RIR_CONTAINER_INFO_HEAD, quickInit) == 472);

struct RIR_CONTAINER_INFO : RIR_CONTAINER_INFO_HEAD {
    std::uint32_t reserved476;
    RIR_PARTITION members[mostMembers];
};
static_assert(sizeof(RIR_CONTAINER_INFO) == 480 + sizeof(RIR_PARTITION) * mostMembers);

// What the SSD cache does for a logical drive; each word is 0 or 1.
struct RIR_TESSEL_STATE {
    std::uint32_t readPreferred;
    std::uint32_t readActive;
    std::uint32_t writePreferred;
    std::uint32_t writeActive;
    std::uint32_t writeProtected;
    std::uint32_t noBattery;
    std::uint32_t notRedundant;
    std::uint32_t isCacheItself;
};

struct QORIO_POWER_MANAGEMENT_S { // of a logical drive
    std::uint32_t flags;          // bit 0: on; bit 1: `state` is valid
    std::uint32_t standbyTimer;
    std::uint32_t offTimer;
    std::uint32_t verifyTimer;
    std::uint32_t state;
};

struct RIR_CONTAINER_INFO_EXTND : RIR_CONTAINER_INFO_HEAD {
    std::uint32_t skipInit;
    std::uint32_t unconfigured;
    std::uint32_t stateBits;
    std::uint32_t badUnitCount;
    std::uint32_t forceOnlineFlags;
    QORIO_POWER_MANAGEMENT_S power;
    RIR_TESSEL_STATE tessel;
    std::uint32_t tesselPolicy;
    std::uint32_t blockSize;
    std::uint32_t reserved556[4];
    RIR_PARTITION members[mostMembers];

    enum StateBit : std::uint32_t {
        compacting = 0x1,
        compacted = 0x2,
        expanding = 0x4,
        copyingBack = 0x8,
        snapshotFlags = 0x30, // as the firmware has them
        forcedOnline = 0x40,
        createdWithNoBuild = 0x80,
        reedSolomon = 0x100,
        partitionsKnown = 0x200,
        partitioned = 0x400,
        partitionsUnclear = 0x800,
        impacted = 0x1000,
        createdWithNoInit = 0x2000,
    };
    bool has(StateBit bit) const { return (stateBits & bit) != 0; }
};
static_assert(sizeof(RIR_CONTAINER_INFO_EXTND) == 572 + sizeof(RIR_PARTITION) * mostMembers);

// Bytes that a buffer for a logical drive with this many members must have.
constexpr std::uint32_t containerInfoSize(std::uint32_t members) { return 640 + members * std::uint32_t{sizeof(RIR_PARTITION)}; }

struct RIR_PARTITION_INFO {
    std::uint32_t reserved0[17];
    std::uint32_t rirPartitionType; // Type, or a further one that is lost
    std::uint32_t rirPrimaryContainerType;
    std::uint32_t rirPrimaryContainerNum;
    std::uint32_t reserved80[2];
    std::uint32_t rirSecondaryContainerType;
    std::uint32_t rirSecondaryContainerNum;
    std::uint32_t reserved96[2];
    std::uint32_t rirReadOnly;
    std::uint32_t rirMirrorSlaveSpace;
    std::uint32_t rirBadBlockCount;
    std::uint32_t reserved116[9];

    enum Type : std::uint32_t { serving = 1, rebuilding = 3, dead = 4 };

    // Whether it no longer serves its logical drive.
    bool isLost() const { return rirPartitionType == 2 || rirPartitionType == dead || rirPartitionType == 5 || rirPartitionType == 7; }
};
static_assert(sizeof(RIR_PARTITION_INFO) == 152 && offsetof(RIR_PARTITION_INFO, rirSecondaryContainerType) == 88);
static_assert(offsetof(RIR_PARTITION_INFO, rirReadOnly) == 104 && offsetof(RIR_PARTITION_INFO, rirBadBlockCount) == 112);

// Cache settings of a logical drive.
struct tag_RIR_CONTAINER_PARAMS {
    std::uint32_t read;       // bit 0: on
    std::uint32_t write;      // the two write-back modes; RirContainerGetCacheMode may add that the cache is not protected now
    std::uint32_t tesselRead; // bit 0; these two count for a new logical drive only
    std::uint32_t tesselWrite;

    static constexpr std::uint32_t whenProtected = 0x1, writeBack = 0x2, unprotected = 0x8; // in `write`
};

struct _ContainerCreationInfo {
    std::uint8_t build;
    std::uint8_t reserved;
    std::uint8_t method;
    std::uint8_t year; // minus 1900
    std::uint32_t date;
    std::uint32_t serial[2];
};
static_assert(sizeof(_ContainerCreationInfo) == 16);

// An entry of the partition table. Link bytes hold container numbers, 0 for none.
struct Partition {
    std::uint32_t number;
    _ContainerCreationInfo creation;
    std::uint32_t age;
    std::uint32_t start32;
    std::uint32_t count32;
    std::uint32_t serial[2]; // the first is 0 in an unused entry
    std::uint32_t drive;     // slice; a leg's container number; in the sorted list the device handle
    std::uint32_t slice;     // the slice whose own table listed the entry
    std::uint32_t primaryType;
    std::uint16_t primaryNumber;
    std::uint8_t snapshotLink1;
    std::uint8_t snapshotLink2;
    std::uint16_t primaryMembers;
    std::uint8_t snapshotMemberLink1;
    std::uint8_t snapshotMemberLink2;
    std::uint16_t primaryOffset;
    std::uint16_t userFlags;
    std::uint32_t dead; // one bit for each member
    std::uint32_t secondaryType;
    std::uint16_t secondaryNumber;
    std::uint16_t reserved74;
    std::uint16_t secondaryMembers;
    std::uint8_t snapshotStripe;
    std::uint8_t morphPartnerLink;
    std::uint16_t secondaryOffset;
    std::uint16_t reserved82;
    std::uint32_t state; // see isBeingBuilt
    std::uint16_t member;
    std::uint8_t morphSourceLink;
    std::uint8_t morphDestinationLink;
    std::uint32_t primaryStripe; // in 512-byte blocks
    std::uint32_t secondaryStripe;
    std::uint32_t mirrorState;
    std::uint16_t primaryMirror;
    std::uint8_t morphTempLink;
    std::uint8_t reserved107;
    std::uint16_t secondaryMirror;
    std::uint16_t dirty;
    std::uint32_t flags;
    std::uint32_t stateFlags;
    std::uint32_t reserved120;
    std::uint32_t deviceHandle;
    std::uint32_t readOnly;
    std::uint32_t reserved132;
    std::uint8_t writeCache;
    std::uint8_t readCache;
    std::uint8_t reserved138[4];
    std::uint8_t morphCopyLink;
    std::uint8_t morphSpareLink;
    std::uint32_t reserved144[5];
    std::uint32_t arrayPuid;
    std::uint8_t reserved168[88];
    std::uint64_t start;
    std::uint64_t count;
    std::uint8_t reserved272[148];

    // Whether the logical drive is one that the controller has. The table may also list members that drives had before.
    bool isConfigured() const { return (flags & 1) != 0; }
    bool isBeingBuilt() const { return (state & 0x40) != 0; }                    // its redundancy
    bool isBrokenMirror() const { return mirrorState == 3 || mirrorState == 4; } // numbered otherwise than in RIR_CONTAINER_INFO
};
static_assert(sizeof(Partition) == 420 && offsetof(Partition, drive) == 40 && offsetof(Partition, primaryNumber) == 52);
static_assert(offsetof(Partition, dead) == 64 && offsetof(Partition, secondaryMembers) == 76 && offsetof(Partition, state) == 84);
static_assert(offsetof(Partition, primaryStripe) == 92 && offsetof(Partition, morphTempLink) == 106 && offsetof(Partition, flags) == 112);
static_assert(offsetof(Partition, deviceHandle) == 124 && offsetof(Partition, writeCache) == 136);
static_assert(offsetof(Partition, morphCopyLink) == 142 && offsetof(Partition, arrayPuid) == 164 && offsetof(Partition, start) == 256);

// An entry of the sorted list of everything that lies on the drives.
struct RIR_PARTITION_CACHE_ELEMENT {
    Partition partition;
    std::uint32_t kind;
    std::uint8_t further[152];
    std::uint32_t reserved576;
    std::uint8_t reserved580[76];
};
static_assert(sizeof(RIR_PARTITION_CACHE_ELEMENT) == 656 && offsetof(RIR_PARTITION_CACHE_ELEMENT, kind) == 420);

struct _RIR_PRESERVED_CACHE_INFO_ENTRIES_V1 {
    std::uint16_t container;
    std::uint16_t share; // per cent of the cache
    std::uint32_t pages;
    std::uint64_t uid;
};
static_assert(sizeof(_RIR_PRESERVED_CACHE_INFO_ENTRIES_V1) == 16);

struct RIR_BG_VERIFY_PARAMS {
    std::uint32_t priority; // 1 to 3, or 0: `days` applies
    std::uint32_t days;
    std::uint32_t reserved[31];
};
static_assert(sizeof(RIR_BG_VERIFY_PARAMS) == 132);

struct RIR_BG_VERIFY_INFO {
    std::uint32_t running;
    std::uint32_t values[2];
};

struct TesselFeatures {
    std::uint32_t words[2];
    std::uint64_t maxCacheSize;
};
static_assert(sizeof(TesselFeatures) == 16);

// ---- Physical devices ----

enum RIR_DEVICE_USAGE : std::uint32_t {
    RIR_DU_NONE = 0,
    RIR_DU_INITIALISED = 1, // for this family's controllers
    RIR_DU_PARTITIONED = 2, // by the host
    RIR_DU_FAILED = 3,
    RIR_DU_FOREIGN = 4,
    RIR_DU_MEMBER = 5, // of a logical drive, where the controller tells none of these
};

struct RIR_STORAGE_DEVICE_INFO {
    RIR_STORAGE_DEVICE device;
    std::uint32_t deviceHandle;
    std::uint32_t rirStorageDeviceType; // 2: SATA
    std::uint32_t rirStorageDeviceClass;
    std::uint32_t rirStorageDeviceUsage; // RIR_DEVICE_USAGE
    std::uint32_t rirTaskInProgress;
    std::uint32_t rirFailoverSpaceUsage;
    std::uint32_t rirAdapterManaged;
    std::uint32_t rirStdDevType; // as INQUIRY gives it
    std::uint32_t rirDevSubType;
    std::uint32_t rirRemovableMedia;
    char vendor[8]; // the texts are not terminated
    char product[16];
    char revision[4];
    char revisionExtension[4];
    char serialNumber[20];
    std::uint64_t rirNumBlocks;
    std::uint64_t rirMaxUsableBlocks;
    std::uint64_t rirNumUsableBlocks;
    std::uint64_t rirFingerprint;
    std::uint32_t rirBytesPerBlock;
    std::uint32_t blockSize;
    std::uint32_t reservedAtBeginning; // blocks
    std::uint32_t rirIsBlinking;
    std::uint32_t rirNegotiatedBusType;
    std::uint32_t rirNegotiatedSpeedInMbps;
    std::uint32_t programmedMaxSpeedInMbps;
    std::uint32_t rirDiskCacheSetting; // 1 to 4; 3 on, 4 off
    std::uint32_t deviceFlags;         // exposedToHost
    std::uint32_t rirSharedBus;
    std::uint32_t rirIsCandidateSpare;
    std::uint32_t rirUnsupportedDeviceReason; // bit 1: unsupported
    std::uint32_t pmState;
    std::uint32_t pmSupportedStates;
    std::uint32_t nonSpinning;
    std::uint32_t tesselCapable;
    std::uint32_t tesselAssigned;
    std::uint32_t sataNCQEnabled;
    std::uint32_t copyBackInProgress;
    std::uint32_t ataSecuritySupported;
    std::uint32_t osPartitionPresent;
    std::uint32_t directExposure;
    std::uint32_t vantixMode[2];
    std::uint32_t recentTemperature;
    std::uint8_t temperatureSupported;
    std::uint8_t rirRawSlotNumber;
    std::uint8_t rirEnclNvsramIndex;
    std::uint8_t reserved;
    std::uint8_t connector[8]; // 1 for the connector that the drive hangs on

    static constexpr std::uint32_t exposedToHost = 0x1; // in `deviceFlags`: the host works on the drive itself
};

struct RIR_SMART_DATA {
    std::uint32_t rirSmartEnabled;
    std::uint32_t reserved4[13];
    std::uint32_t rirSmartMRIE;
    std::uint32_t rirSmartDisableException;
    std::uint32_t rirSmartLogError;
    std::uint32_t rirSmartPerf;
    std::uint32_t rirSmartRCount;
    std::uint32_t rirSmartErrorCount;
    std::uint32_t rirSmartIntervalTimer;
    std::uint32_t rirSmartTestError;
    std::uint32_t reserved88[7];
};
static_assert(sizeof(RIR_SMART_DATA) == 116 && offsetof(RIR_SMART_DATA, rirSmartErrorCount) == 76);

// What RirStorageDevice2 does with a device. Its `word` counts only where it is named here.
enum RIR_DEVICE_OPERATION : std::uint32_t {
    RIR_SDO_VERIFY = 0,
    RIR_SDO_VERIFY_REPLACE = 1,
    RIR_SDO_ZERO = 5, // erases, and deletes logical drives that need the drive; refuses one that is used for anything if `word` is 1
    RIR_SDO_BLINK_DRIVE = 7,
    RIR_SDO_CACHE_POLICY = 8,
    RIR_SDO_FORCE_DOWN_DEVICE = 10,
    RIR_SDO_ENABLE_DEVICE = 11,
    RIR_SDO_SECURE_ERASE = 104, // erases; refuses a drive that is used for anything if `word` is 1
    RIR_SDO_ATA_PASSWORD = 105, // `word` 1 sets it, 0 clears it
};

// What it takes besides.
struct RIR_STORAGE_DEVICE_PARAMS {
    std::uint32_t operation;
    std::uint32_t word; // seconds to blink
    std::uint32_t cachePolicy;
    char password[33];
};

struct DISK_DIAGNOSTIC_STATE {
    std::uint32_t state;
    std::uint32_t completion; // tenths of a per cent
    std::uint8_t senseKey;
    std::uint8_t asc;
    std::uint8_t ascq;
    std::uint8_t reserved[121];
};
static_assert(sizeof(DISK_DIAGNOSTIC_STATE) == 132);

struct _RIR_SAS_PHY_ENTITY {
    std::uint8_t reserved0[2];
    std::uint8_t initiatorProtocols;
    std::uint8_t targetProtocols;
    std::uint8_t reserved4[8];
    std::uint8_t sasAddress[8];
    std::uint8_t phyIdentifier;
    std::uint8_t reserved21[8];
    std::uint8_t negotiatedLinkRate;
    std::uint8_t hardwareMinLinkRate;
    std::uint8_t hardwareMaxLinkRate;
    std::uint8_t phyChangeCount;
    std::uint8_t reserved33[3];
    std::uint8_t attachedDeviceType;
    std::uint8_t reserved37;
    std::uint8_t attachedInitiatorProtocols;
    std::uint8_t attachedTargetProtocols;
    std::uint8_t reserved40[8];
    std::uint8_t attachedSasAddress[8];
    std::uint8_t attachedPhyIdentifier;
    std::uint8_t reserved57[7];
    std::uint32_t errorCounters[4];
};
static_assert(sizeof(_RIR_SAS_PHY_ENTITY) == 80 && offsetof(_RIR_SAS_PHY_ENTITY, negotiatedLinkRate) == 29);
static_assert(offsetof(_RIR_SAS_PHY_ENTITY, attachedSasAddress) == 48 && offsetof(_RIR_SAS_PHY_ENTITY, errorCounters) == 64);

struct _RIR_SAS_DISK_PHY_INFO { // an SMP DISCOVER response from its byte 8 on
    std::uint8_t reserved0;
    std::uint8_t phyIdentifier;
    std::uint8_t reserved2[2];
    std::uint8_t attachedDeviceType; // bits 4 to 6
    std::uint8_t negotiatedLinkRate; // bits 0 to 3
    std::uint8_t attachedInitiatorProtocols;
    std::uint8_t attachedTargetProtocols;
    std::uint8_t sasAddress[8];
    std::uint8_t attachedSasAddress[8];
    std::uint8_t attachedPhyIdentifier;
    std::uint8_t reserved25[7];
    std::uint8_t minLinkRates; // programmed in bits 4 to 7, hardware in bits 0 to 3
    std::uint8_t maxLinkRates;
    std::uint8_t reserved34[2];
};
static_assert(sizeof(_RIR_SAS_DISK_PHY_INFO) == 36 && offsetof(_RIR_SAS_DISK_PHY_INFO, minLinkRates) == 32);

// ---- Tasks and events ----

// clang-format off
enum RIR_TASK_FUNCTION : std::uint32_t {
    RIR_TF_SD_ZERO = 0, RIR_TF_SD_VERIFY = 1, RIR_TF_SD_EXERCISE = 2, RIR_TF_CTR_ZERO = 3, RIR_TF_CTR_COPY = 4,
    RIR_TF_CTR_MCREATE = 5, RIR_TF_CTR_MSCRUB = 7, RIR_TF_CTR_R5REBUILD = 8, RIR_TF_CTR_R5SCRUB = 9,
    RIR_TF_SD_VERIFY_REPLACE = 12, RIR_TF_CTR_MORPH = 14, RIR_TF_CTR_FORMAT_NTFS = 15, RIR_TF_CTR_FORMAT_FAT = 16,
    RIR_TF_CTR_MREBUILD = 17, RIR_TF_CTR_UPDATE_SNAPSHOT = 18, RIR_TF_ADAPTER_VERIFY = 19, RIR_TF_UNKNOWN = 20,
    RIR_TF_CTR_FORMAT_FAT32 = 21, RIR_TF_CTR_COPYBACK = 22, RIR_TF_CTR_R5EECOMPACT = 23, RIR_TF_CTR_R5EEEXPAND = 24,
    RIR_TF_CTR_R6REBUILD = 25, RIR_TF_CTR_R6SCRUB = 26, RIR_TF_CTR_SS_BACKUP = 27, RIR_TF_SD_SECURE_ERASE = 28,
    RIR_TF_CTR_TESSEL_FLUSH = 29, RIR_TF_CTR_TESSEL_VERIFY = 30, RIR_TF_SD_ATA_SECURE_ERASE = 31,
};
// clang-format on

struct RIR_TASK_DESCRIPTOR {
    std::uint32_t taskId = 0;
    std::uint32_t taskFunction = 0;
    RIR_STORAGE_DEVICE device;   // kind 1 when the task is not a device's
    tag_RIR_CONTAINER container; // number 0xFFFFFFFF when it is not a logical drive's
    std::uint32_t controllerSerial = 0;
};
static_assert(sizeof(RIR_TASK_DESCRIPTOR) == 76);

struct RIR_TASK_INFO {
    enum State : std::uint32_t { running, suspended, complete, failed, aborted, none, preempted, pending };

    RIR_TASK_DESCRIPTOR taskDesc;
    std::uint32_t state = running;
    std::uint32_t progress = 0; // tenths of a per cent
    std::uint32_t value1 = 0;
    std::uint32_t explanation = 0;
    std::uint32_t controllerSerial = 0;
};
static_assert(sizeof(RIR_TASK_INFO) == 96);

struct RIR_SCSI_DEVICE {
    std::uint32_t bus = 0;
    std::uint32_t target = 0;
    std::uint32_t lun = 0;
    std::uint32_t reserved12[7]{};
    std::uint32_t controllerSerial = 0;
};
static_assert(sizeof(RIR_SCSI_DEVICE) == 44);

// What an event says; the layout depends on its type.
struct RIR_EVENT_DETAILS {
    std::uint8_t bytes[320] = {};

    template <class T>
    T get(std::size_t offset) const {
        return take<T>(bytes, offset);
    }
    std::uint32_t word(std::size_t n) const { return get<std::uint32_t>(4 * n); }
    template <class T>
    void set(std::size_t offset, const T& value) {
        put(std::span<std::uint8_t>(bytes), offset, value);
    }
};
static_assert(sizeof(RIR_EVENT_DETAILS) == 320);

struct tag_RIR_EVENT_GROUP_INFO {
    std::uint32_t group = 0; // 0 none, 1 adapter, 2 physical drive, 3 logical drive, 4 system, 5 unrecognised
    std::uint8_t object[52] = {};
};
static_assert(sizeof(tag_RIR_EVENT_GROUP_INFO) == 56);

struct tag_RIR_EVENT {
    std::uint32_t eventType = 0;
    std::uint32_t reserved = 0;
    RIR_EVENT_DETAILS details;
    std::uint32_t time = 0; // seconds since the epoch; 0: not given
    tag_RIR_EVENT_GROUP_INFO group;
};
static_assert(sizeof(tag_RIR_EVENT) == 388 && offsetof(tag_RIR_EVENT, time) == 328);

// Types of events. They are bit patterns: the mask of a general callback is compared with them by a bitwise and.
// clang-format off
enum RIR_EVENT_TYPE : std::uint32_t {
    RIR_EM_ACKNOWLEDGE = 0x1,
    RIR_EM_CLOSE_HANDLE = 0x2,
    RIR_EM_CONFIG_CHANGE = 0x4,
    RIR_EM_DISK_FAILURE = 0x8,
    RIR_EM_JBOD_ADD = 0x9,
    RIR_EM_JBOD_DELETE = 0xA,
    RIR_EM_ADAPTER_TEXT = 0x10,
    RIR_EM_CONTAINER_CHANGE = 0x20,
    RIR_EM_DRIVE_LETTER_CHANGE = 0x40,
    RIR_EM_FILE_SYSTEM_CHANGE = 0x80,
    RIR_EM_CONTAINER_EVENT = 0x100,
    RIR_EM_NETWORK_FAILURE = 0x200,
    RIR_EM_ADAPTER_PAUSED = 0x400,
    RIR_EM_ADAPTER_RESUMED = 0x800,
    RIR_EM_FAILOVER_CHANGE = 0x1000,
    RIR_CONFIG_HOT_SPARE_CHANGE = 0x1001,
    RIR_EM_ENCLOSURE_MANAGEMENT = 0x2000,
    RIR_EM_BATTERY_CHANGE = 0x4000,
    RIR_EM_JOB_PROGRESS = 0x8000,
    RIR_EM_GLOBAL_CACHE_CHANGE = 0x10000,
    RIR_EM_CONTAINER_ADD = 0x20000,
    RIR_EM_CONTAINER_DELETE = 0x40000,
    RIR_EM_BATT_RECOND_REQD = 0x80000,
    RIR_EM_SMART = 0x100000,
    RIR_RAW_DRIVE_REMOVE = 0x100001,
    RIR_EM_PHY_DEV_EVENT = 0x100002,
    RIR_EM_HBA_CONN_MODE_CHANGE = 0x100003,
    RIR_EM_MIXED_MODE_DEVICE_DROP_EVENT = 0x100004,
    RIR_EM_PRIORITY_CHANGE = 0x200000,
    RIR_EM_DISK_SET = 0x400000,
    RIR_EM_SSD_WEAROUT_THRESHOLD_REACHED = 0x40000A,
    RIR_EM_DISK_CACHE_WC_CHANGE = 0x40000B,
    RIR_EM_VANTIX_DISK_ADD = 0x40000C,
    RIR_EM_VANTIX_DISK_REMOVE = 0x40000D,
    RIR_EM_SS_NO_BACKUP_PRIVILEGE = 0x800000,
    RIR_EM_NETWORK_RECONNECT = 0x1000000,
    RIR_EM_CLUSTER = 0x2000000,
    RIR_EM_CONTAINER_SCSI_EVENT = 0x4000000,
    RIR_EM_ENHANCED_BATTERY_CHANGE = 0x8000000,
    RIR_EM_KVR700_BU_MGR_EVENT = 0x8001000,
    RIR_EM_FW_UPDATE = 0x8001008,
    RIR_WC_RUNTIME_CHANGE = 0x8001009,
    RIR_TESSEL_PROTECT_CHANGE = 0x800100A,
    RIR_EM_RESCAN_COMPLETE_EVENT = 0x800100B,
    RIR_RESET_STATISTICS_COUNTERS_EVENT = 0x800100C,
    RIR_CONTAINER_PM_CONFIG_CHANGE = 0x800100D,
    RIR_TESSEL_POOL_UNSUPPORT_EVENT = 0x800100E,
    RIR_EM_EXPANDED_EVENT = 0x10000000,
    RIR_EM_GENERAL_UPDATE_EVENT = 0x20000000,
    RIR_EM_SSD_CONTAINER_WBC_OFFLINE = 0x2000000A,
    RIR_EM_TESSEL_WC_ENABLE = 0x200000A0,
    RIR_EM_TESSEL_WC_DISABLE = 0x20000A00,
    RIR_EM_TESSEL_VERIFY = 0x2000A000,
    RIR_EM_SSD_REPLACED_IN_RRC_POOL = 0x40000000,
    RIR_EM_SSD_BIG_FOR_RRC_REPLACEMENT = 0x4000000A,
    RIR_EM_UNRECOGNIZED_FW_EVENT = 0x80000000,
    RIR_CONTROLLER_DDR_STATE_CHANGE = 0x8000000A,
    RIR_CONTAINER_CACHE_CHANGE = 0x8000000B,
};
// clang-format on

struct RIR_EVENT_LOG_ENTRY {
    std::uint32_t time;
    tag_RIR_EVENT event;
};
static_assert(sizeof(RIR_EVENT_LOG_ENTRY) == 392);

struct RIR_DEAD_DRIVE_LOG_ENTRY {
    std::uint8_t bytes[48];
};
struct RIR_DEAD_DRIVE_LOG_ENTRY2 {
    std::uint8_t bytes[56];
};
struct RIR_DRIVE_ERROR_ENTRY {
    std::uint8_t bytes[12];
};

// ---- Enclosures, battery, controller features ----

struct RIR_ENCLOSURE_MGT {
    std::int32_t command; // 1 counts the enclosures, 7 describes one, 9 finds a drive; 2 is for an enclosure, 3 for a slot, 100 for pages
    // Of 2: 0x100 alarm on, 0x101 alarm off, 0x240 configuration, 0x280 status, 0x285 identify, 0x286 end that; of 3: 0x402 identify,
    // 0x403 end that; of 100: 0x2000 send, 0x2002 receive.
    std::int32_t subCommand;
    std::uint32_t parameters[5];
    std::uint32_t bufferLength;
    std::uint32_t direction;
    std::uint8_t data[908];

    // The caller's buffer of the sub-commands that move more than fits into `data`.
    void* buffer() const {
        void* address;
        std::memcpy(&address, data, sizeof address);
        return address;
    }
    void setBuffer(void* address, std::uint32_t length) {
        std::memcpy(data, &address, sizeof address);
        bufferLength = length;
    }
};
static_assert(sizeof(RIR_ENCLOSURE_MGT) == 944);

struct RIR_NVRAM_INFO {
    std::uint32_t nvramState;
    std::uint32_t batteryState; // 0 dead, 1 reconditioning, 2 low, 3 good
    std::uint32_t words[2];
    std::uint32_t newBattery;
};

// In `valid` of the next record: `present` when there is a battery, `recondition` when `status` tells whether it needs one, `dates` for
// those of both reconditions, and the others for the fields of the same name.
namespace rirBattery {
enum Valid : std::uint32_t {
    present = 0x1,
    remainingCapacity = 0x2,
    fullCapacity = 0x4,
    designCapacity = 0x8,
    current = 0x10,
    recondition = 0x20,
    half26 = 0x80,
    bytes36 = 0x100,
    bytes38 = 0x200,
    halves44 = 0x400,
    temperature = 0x800,
    half40 = 0x4000,
    voltage = 0x8000,
    halves52 = 0x10000,
    dates = 0x80000000,
};
} // namespace rirBattery

struct RIR_BATTERY_INFO { // operation 1 fills the first 40 bytes
    std::uint32_t valid;
    std::uint32_t reserved;
    std::uint32_t status;
    std::int16_t temperature;     // tenths of a kelvin
    std::int16_t current;         // mA
    std::uint16_t designCapacity; // mAh, as the next two
    std::uint16_t fullCapacity;
    std::uint16_t remainingCapacity;
    std::uint16_t reserved22[2];
    std::uint16_t half26;
    std::uint32_t nextRecondition;
    std::uint32_t lastRecondition;
    std::uint8_t bytes36[2];
    std::uint8_t bytes38[2];
    std::uint16_t half40;
    std::uint16_t voltage; // mV
    std::uint16_t halves44[4];
    std::uint16_t halves52[4];
};
static_assert(sizeof(RIR_BATTERY_INFO) == 60 && offsetof(RIR_BATTERY_INFO, half26) == 26);

struct PERF_MODE_PARAMS {
    std::uint8_t mode;
    std::uint8_t reserved1[7];
    std::uint64_t mask; // bits 0 to 7 the flags, 32 to 44 the values
    std::uint32_t reserved16;
    std::uint32_t flags;
    std::uint8_t values[12]; // values 1 to 12
    std::uint32_t r1SeqDetectionThreshold;
    std::uint8_t reserved40[20];
};
static_assert(sizeof(PERF_MODE_PARAMS) == 60 && offsetof(PERF_MODE_PARAMS, r1SeqDetectionThreshold) == 36);

struct ERROR_TUNABLE_PARAM_STRUCT {
    std::uint64_t mask; // bit n: parameter n is present
    std::uint32_t values[64];
};

struct RIR_ERROR_TUNABLE_SET_QORCONF_PARA_LIST {
    std::uint32_t command;
    std::uint32_t status; // 0 success
    std::uint8_t reserved8[20];
    std::uint8_t profile;
    std::uint8_t reserved29[3];
    std::uint32_t mask[2]; // low, high; bit n: parameter n is present
    std::uint8_t parameters[256];
};
static_assert(sizeof(RIR_ERROR_TUNABLE_SET_QORCONF_PARA_LIST) == 296);

struct HARDWARE_DIAG_STATUS_STRUCT {
    std::uint32_t state; // 0 running, 1 passed, 2 failed
    std::uint32_t percentage;
};

struct _DFE_RESP_STRUCT {
    std::uint8_t version;
    std::uint8_t byte1;
    std::uint8_t reserved2[2];
    std::uint32_t word4;
    std::uint8_t bytes8[84];
    std::uint32_t words92[4];
    std::uint8_t byte108;
    std::uint8_t reserved109[3];
};
static_assert(sizeof(_DFE_RESP_STRUCT) == 112 && offsetof(_DFE_RESP_STRUCT, words92) == 92);

struct _SERDES_REQ_RESP_STRUCT {
    std::uint8_t bytes[8];
};

struct _PBSI_REQ_RESP_STRUCT {
    std::uint32_t subCommand;
    std::uint8_t configuration;
    std::uint8_t slaveAddress;
    std::uint8_t reserved[2];
};

struct RIR_INTERNAL_LOG_INFO {
    std::uint32_t size;
    std::uint32_t type; // 0 binary, 1 text
    char name[16];
};

struct RIR_PCI_IDS {
    std::uint16_t vendor;
    std::uint16_t device;
    std::uint16_t subVendor;
    std::uint16_t subDevice;
};

#pragma pack(pop)

// ---- Callbacks ----

// Success with a controller; RIR_STS_NO_MORE_ADAPTERS and a null record at the end. Any answer but success ends the enumeration.
using RirEnumCallback = RIR_STATUS (*)(RIR_STATUS status, _tagRIR_ADAPTER_ENUM_INFO* info, void* context);
// What a client registers to be told of events; returning 0 ends the reports of that event type.
using RirGeneralCallback = int (*)(std::uint32_t handle, std::uint32_t eventType, const RIR_EVENT_DETAILS* details,
                                   std::uint32_t userValue);
// Code 1 reports progress, 99 the end of the task. The answer is ignored.
using RirTaskCallback = int (*)(int code, RIR_TASK_INFO* info, std::uint32_t userValue);
// Takes the text of a dump piece by piece.
using RirPrintCallback = void (*)(const char* text, void* context);
