// The firmware's records as they travel in FIB payloads. All are little-endian and 4-byte aligned: take 64-bit members
// by value, never by reference. A member that is named by width and place (`word60`) has no known meaning but is handed on or compared; a
// `reserved` one is left alone.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <span>

#include "Command/Qor/common/link/numbers.h"
#include "Command/Qor/common/rir_types.h"

static_assert(isSnapshot(FW_TYPE_SNAPSHOT_RW) && isSnapshot(FW_TYPE_SNAPSHOT_RO)); // both numberings have the same two

#pragma pack(push, 4)

// ---- Controller ----

struct _ADAPTER_INFO_STRUCT { // reply of FIB_ADAPTER_INFO
    std::uint32_t platform;
    std::uint32_t processor;
    std::uint32_t processorKind;
    std::uint32_t clock;       // MHz
    std::uint32_t memory;      // bytes
    std::uint32_t cacheMemory; // bytes
    std::uint32_t word24;
    std::uint8_t reserved28[2];
    std::uint8_t byte30;
    std::uint8_t byte31;
    std::uint32_t reserved32;
    std::uint32_t firmware[2]; // in flash: revision, build
    std::uint32_t monitor[2];
    std::uint32_t bios[2];
    std::uint32_t word60;
    std::uint32_t word64;
    std::uint32_t serial[2];
    std::uint32_t word76;
    std::uint32_t options;
    std::uint32_t oemId;
};
static_assert(sizeof(_ADAPTER_INFO_STRUCT) == 88 && offsetof(_ADAPTER_INFO_STRUCT, firmware) == 36);
static_assert(offsetof(_ADAPTER_INFO_STRUCT, word60) == 60 && offsetof(_ADAPTER_INFO_STRUCT, serial) == 68);
static_assert(offsetof(_ADAPTER_INFO_STRUCT, options) == 80);

struct _ADAPTER_SUPPLEMENT_INFO_STRUCT { // reply of FIB_SUPPLEMENT_INFO
    char text[20];                       // vendor and model, separated by a blank
    std::uint8_t reserved20[8];
    std::uint32_t word28;
    std::uint32_t version;
    std::uint32_t features;
    std::uint8_t byte40;
    std::uint8_t byte41;
    std::uint8_t byte42;
    std::uint8_t byte43;
    std::uint8_t reserved44[12];
    std::uint16_t half56;
    std::uint8_t reserved58[2];
    std::uint8_t blocks60[4][8];
    std::uint8_t reserved92[12];
    std::uint8_t block104[8];
    std::uint32_t featureMask;
    std::uint8_t block116[8];
    std::uint8_t reserved124[12];
    std::uint8_t block136[8];
    std::uint32_t supportedOptions;
    std::uint8_t reserved148[8];
    std::uint32_t word156;
    std::uint8_t byte160;
    std::uint8_t byte161;
    std::uint16_t half162;
    std::uint8_t byte164;
    std::uint8_t byte165;
    std::uint8_t byte166;
    std::uint8_t byte167;
    std::uint8_t block168[8];
    std::uint32_t word176;
    std::uint8_t reserved180[12];
    std::uint16_t half192;
    std::uint8_t reserved194[2];
    std::uint32_t furtherOptions;
    std::uint8_t reserved200[276];
    std::uint32_t announcement; // ownInterfaceAnnouncement: the controller has an interface of its own (controller/own.cpp)
};
static_assert(sizeof(_ADAPTER_SUPPLEMENT_INFO_STRUCT) == 480 && offsetof(_ADAPTER_SUPPLEMENT_INFO_STRUCT, features) == 36);
static_assert(offsetof(_ADAPTER_SUPPLEMENT_INFO_STRUCT, half56) == 56 && offsetof(_ADAPTER_SUPPLEMENT_INFO_STRUCT, block104) == 104);
static_assert(offsetof(_ADAPTER_SUPPLEMENT_INFO_STRUCT, featureMask) == 112 && offsetof(_ADAPTER_SUPPLEMENT_INFO_STRUCT, block136) == 136);
static_assert(offsetof(_ADAPTER_SUPPLEMENT_INFO_STRUCT, supportedOptions) == 144);
static_assert(offsetof(_ADAPTER_SUPPLEMENT_INFO_STRUCT, word156) == 156 && offsetof(_ADAPTER_SUPPLEMENT_INFO_STRUCT, word176) == 176);
static_assert(offsetof(_ADAPTER_SUPPLEMENT_INFO_STRUCT, furtherOptions) == 196);
static_assert(offsetof(_ADAPTER_SUPPLEMENT_INFO_STRUCT, announcement) == 476);

struct MfgPcbaSN { // reply of FIB_MANUFACTURING_SERIAL
    std::uint32_t valid;
    std::uint32_t serial[2];
    std::uint32_t manufacturing;
};

struct AdapterEnvironmentInfo { // reply of FIB_ENVIRONMENT_INFO
    std::uint32_t words[9];
    std::uint16_t temperature;
    std::uint16_t reserved38;
    std::uint16_t lowLimit;
    std::uint16_t highLimit;
};
static_assert(offsetof(AdapterEnvironmentInfo, temperature) == 36 && offsetof(AdapterEnvironmentInfo, highLimit) == 42);

struct ContainerParameter { // limits of one RAID level; the first two words are 0xFFFFFFFF when the level is absent
    std::uint32_t least;
    std::uint32_t members;
    std::uint32_t smallestStripe; // stripes in 512-byte blocks
    std::uint32_t largestStripe;
    std::uint32_t stripeStep;
    std::uint32_t word5;
    std::uint32_t reserved24;
    std::uint32_t reserved28;
    std::uint32_t word8;

    bool absent() const { return least == 0xFFFFFFFF && members == 0xFFFFFFFF; }
};
struct _ContainerParametersT {
    ContainerParameter level[8];
};
struct ContainerParameters500 {
    ContainerParameter level[6];
};
static_assert(sizeof(_ContainerParametersT) == 288 && sizeof(ContainerParameters500) == 216);

struct MiscAdapterStatus {
    std::uint32_t status;
    std::uint8_t reserved4[16]; // the 40-byte form has only 8 of them
    std::uint32_t reserved20;
    std::uint64_t serial;
    std::uint32_t reserved32;
    std::uint32_t reserved36;
    std::uint32_t reserved40;
    std::uint32_t reserved44;
};
static_assert(sizeof(MiscAdapterStatus) == 48 && offsetof(MiscAdapterStatus, serial) == 24);

struct EnhancedGetBusInfo_CSS {
    std::uint32_t reserved0;
    std::uint32_t buses;
    std::uint32_t highestTarget;
    std::uint32_t words12[36];
};
static_assert(sizeof(EnhancedGetBusInfo_CSS) == 156);

// ---- Container commands ----

struct _CONTAINERREPONSE { // FIB bytes 32 to 63; data follows
    std::uint32_t status;
    std::uint32_t subcommand;
    std::uint32_t result;
    std::uint32_t word3; // three more results; in a transfer its size in bytes,
    std::uint32_t word4; // the command's own result
    std::uint32_t word5; // and the id of the transfer. 0xFFFFFFFF: the reply is complete
    std::uint32_t pieceSize;
    std::uint32_t capacity;
};
static_assert(sizeof(_CONTAINERREPONSE) == 32);

struct QORIO_PHYDEV_INFO_S {
    std::uint32_t reserved0[2];
    std::uint32_t handle;
    std::uint32_t bus;
    std::uint32_t target;
    std::uint32_t slice;
    std::uint64_t lun;
    std::uint32_t blockSize;
    std::uint8_t nonSpinning; // bit 0
    std::uint8_t kind;        // 2 SATA, 3 SAS
    std::uint8_t reserved38[2];
    std::uint64_t blocks;
    std::uint64_t sliceSize;
    std::uint64_t largestPiece;
    std::uint32_t cacheSetting; // 3 write-back, 4 write-through
    std::uint8_t flags[4];
    char vendor[8];
    char product[16];
    char revision[4];
    char serial[20];
    std::uint8_t sasAddress[2][8]; // most significant byte first
    std::uint64_t fingerprint;
    char revisionExtension[4];
    std::uint32_t speed; // MB/s
    std::uint32_t programmedSpeed;
    std::uint8_t enclosure;
    std::uint8_t reserved157[3];
    std::uint8_t slot;
    std::uint8_t deviceType; // 0 disk, 13 enclosure
    std::uint8_t temperatureKnown;
    std::uint8_t temperature;
    std::uint32_t powerState;
    std::uint32_t powerStates;
    std::uint32_t bits;
    std::uint32_t reservedBlocks;
    std::uint8_t connector; // 0xFF none
    std::uint8_t smartWarnings;
    std::uint8_t reserved182[194];
    std::uint32_t location[3];
    std::uint8_t reserved388[52];

    enum Bit : std::uint32_t {
        taskRunning = 1,
        ncq = 2,
        ataSecurity = 4,
        osPartition = 8,
        copyingBack = 16,
        poolCapable = 32,
        inPool = 64,
        unsupported = 128,
        exposed = 256,   // the host sees the drive itself: a JBOD when it is initialised, else a raw drive
        onHbaLane = 512, // of a connector in HBA mode
    };
    static constexpr std::uint8_t failed = 0x01, globalSpare = 0x04, initialised = 0x50; // in flags[0]

    bool isInitialised() const { return (flags[0] & initialised) == initialised; }                             // for this controller
    bool isOnLanes(std::uint32_t lanes) const { return connector < 8 && (lanes >> 4 * connector & 0xF) != 0; } // four for each connector
};
static_assert(sizeof(QORIO_PHYDEV_INFO_S) == 440 && offsetof(QORIO_PHYDEV_INFO_S, lun) == 24);
static_assert(offsetof(QORIO_PHYDEV_INFO_S, kind) == 37 && offsetof(QORIO_PHYDEV_INFO_S, flags) == 68);
static_assert(offsetof(QORIO_PHYDEV_INFO_S, sasAddress) == 120 && offsetof(QORIO_PHYDEV_INFO_S, speed) == 148);
static_assert(offsetof(QORIO_PHYDEV_INFO_S, slot) == 160 && offsetof(QORIO_PHYDEV_INFO_S, bits) == 172);
static_assert(offsetof(QORIO_PHYDEV_INFO_S, smartWarnings) == 181 && offsetof(QORIO_PHYDEV_INFO_S, location) == 376);

struct QORIO_LOGDEV_INFO_S {
    std::uint32_t supportedOptions1;
    std::uint32_t supportedOptions2;
    std::uint32_t reserved8[2];
    std::uint32_t hLogDev;
    std::uint32_t containerNum;
    std::uint32_t uid;
    std::uint32_t reserved28[5];
    std::uint32_t raidType;
    std::uint32_t hParentLogDev;
    std::uint32_t numChildren;
    std::uint32_t childOffset;
    std::uint64_t numBlocks;
    std::uint32_t reserved72[2];
    std::uint32_t blockSize;
    std::uint32_t stripeSize;
    std::uint32_t flags1;
    std::uint32_t flags2;
    std::uint32_t faultState;
    std::uint32_t onlineState;
    std::uint32_t performanceFlags;
    std::uint32_t forceOnlineFlags;
    std::uint32_t reserved112[2];
    std::uint32_t taskType;
    std::uint32_t taskProgress;
    std::uint32_t taskState;
    std::uint32_t taskPriority;
    std::uint32_t reserved136[2];
    std::uint32_t readCacheSetting;
    std::uint32_t writeCacheSetting;
    std::uint32_t writeCacheFlags;
    std::uint32_t writeCacheMode;
    std::uint32_t reserved160[4];
    std::uint32_t r6TableVersion;
    std::uint32_t r6NumData;
    std::uint32_t r6NumParity;
    std::uint32_t r6RebuildPartitionMap;
    std::uint32_t ssFlags;
    std::uint32_t ssHOriginal;
    std::uint64_t ssUsedBlocks;
    std::uint64_t ssAlertAtBlock;
    std::uint32_t reserved216[2];
    std::uint32_t hMorphSource;
    std::uint32_t hMorphDestination;
    std::uint32_t reserved232[2];
    std::uint32_t creationDate;
    std::uint32_t creationYear; // minus 1900
    std::uint32_t creationMethod;
    std::uint32_t reserved252[3];
    std::uint32_t badUnitCount;
    std::uint32_t reserved268[7];
    char name[16]; // not necessarily terminated
    std::uint32_t reserved312[4];
    QORIO_POWER_MANAGEMENT_S power;
    std::uint8_t reserved348[84];
};
static_assert(sizeof(QORIO_LOGDEV_INFO_S) == 432 && offsetof(QORIO_LOGDEV_INFO_S, raidType) == 48);
static_assert(offsetof(QORIO_LOGDEV_INFO_S, blockSize) == 80 && offsetof(QORIO_LOGDEV_INFO_S, taskType) == 120);
static_assert(offsetof(QORIO_LOGDEV_INFO_S, readCacheSetting) == 144 && offsetof(QORIO_LOGDEV_INFO_S, r6TableVersion) == 176);
static_assert(offsetof(QORIO_LOGDEV_INFO_S, ssUsedBlocks) == 200 && offsetof(QORIO_LOGDEV_INFO_S, hMorphSource) == 224);
static_assert(offsetof(QORIO_LOGDEV_INFO_S, creationDate) == 240 && offsetof(QORIO_LOGDEV_INFO_S, badUnitCount) == 264);
static_assert(offsetof(QORIO_LOGDEV_INFO_S, name) == 296 && offsetof(QORIO_LOGDEV_INFO_S, power) == 328);

struct QORIO_SEGMENT64_INFO_S {
    std::uint32_t hPhyDev; // 0xFFFFFFFF when the segment is a logical device
    std::uint32_t hLogDev; // 0xFFFFFFFF when it is a drive
    std::uint16_t reserved8;
    std::uint16_t memberIndex;
    std::uint32_t reserved12;
    std::uint64_t startBlock;
    std::uint64_t numBlocks;
};
static_assert(sizeof(QORIO_SEGMENT64_INFO_S) == 32 && offsetof(QORIO_SEGMENT64_INFO_S, startBlock) == 16);

struct QORIO_SEGMENT64_S {
    std::uint32_t device;
    std::uint32_t zero;
    std::uint64_t startBlock;
    std::uint64_t numBlocks;
};
static_assert(sizeof(QORIO_SEGMENT64_S) == 24);

// The classic record of a logical drive.
struct cttype {
    std::uint32_t entries;
    std::uint32_t blocks[2]; // low, high
    std::uint32_t flags;
    std::uint32_t word4;
    std::uint32_t partition[128]; // entries of the partition table
    std::uint32_t words133[155];

    std::uint32_t word(unsigned index) const {
        std::uint32_t value;
        std::memcpy(&value, reinterpret_cast<const char*>(this) + 4 * index, 4);
        return value;
    }
    std::span<const std::uint32_t> partitions() const { return {partition, std::min<std::size_t>(entries, std::size(partition))}; }
    static constexpr std::uint32_t locked = 0x80000000, readOnly = 0x10000000, hidden = 0x80; // in flags
    // Words with the numbers of other drives: the two that a snapshot is tied to, and the two views of the snapshot itself.
    static constexpr unsigned original = 135, partner = 136, readWriteView = 137, readOnlyView = 138;
};
static_assert(sizeof(cttype) == 1152 && offsetof(cttype, partition) == 20);

struct SliceMBR {
    std::uint32_t cookie; // rirCookie on a slice that carries partitions
    std::uint32_t partitions;
    std::uint32_t reserved8[10];

    static constexpr std::uint32_t rirCookie = 0x21956;
};
static_assert(sizeof(SliceMBR) == 48);

struct SliceInfo {
    std::uint32_t reserved0;
    std::uint32_t third;
    std::uint32_t method;
    std::uint32_t handle;
    std::uint32_t reserved16;
    std::uint32_t kind; // 0 raw, 3 foreign partition table, 6 initialised, 7 global spare
    std::uint32_t size;
    std::uint32_t largest;
};
static_assert(sizeof(SliceInfo) == 32);

struct FSAAPI_SW_METADATA {
    char signature[12];
    std::uint32_t version;
    std::uint32_t format;
    std::uint32_t candidateSpare;
    std::uint8_t reserved[360];

    void Init() {
        *this = {};
        std::memcpy(signature, "FsAaPiFuN:)", sizeof signature);
        version = 1;
        format = 4;
    }
    bool IsValidSignature() const { return std::memcmp(signature, "FsAaPiFuN:)", sizeof signature) == 0; }
    void SetCandidateSpare() { candidateSpare = 1; }
    void ClrCandidateSpare() { candidateSpare = 0; }
    bool IsCandidateSpare() const { return candidateSpare != 0; }
};
static_assert(sizeof(FSAAPI_SW_METADATA) == 384);

struct QORIO_CREATE_HEADER_S { // followed by the segments and 64 zero bytes
    std::uint8_t version;      // 1
    std::uint8_t method;       // 0 default, 1 clear, 2 build, 3 quick, 4 skip
    std::uint8_t readCache;
    std::uint8_t writeCache;
    std::uint32_t flags; // 4: the controller's SSD cache drive
    std::uint8_t type;
    std::uint8_t reserved9;
    std::uint16_t priority;
    std::uint32_t number;
    std::uint32_t reserved16;
    std::uint32_t creationDate;
    std::uint16_t creationYear; // minus 1900
    std::uint16_t stripe;       // in blocks, 0 for the controller's default
    std::uint16_t legs;         // 0 for one
    std::uint16_t segments;
    std::uint64_t dataBlocks;
    char name[16];
    std::uint8_t tesselReadCache;
    std::uint8_t tesselWriteCache;
    std::uint8_t tesselPolicy;
    std::uint8_t reserved59[5];
};
static_assert(sizeof(QORIO_CREATE_HEADER_S) == 64 && offsetof(QORIO_CREATE_HEADER_S, dataBlocks) == 32);
static_assert(offsetof(QORIO_CREATE_HEADER_S, tesselReadCache) == 56);

struct CreateSegment {
    std::uint32_t device;   // bus << 24 | LUN << 16 | target
    std::uint32_t start[2]; // low, high
};
struct CreateSizedSegment { // of a volume, type 1
    std::uint32_t device;
    std::uint32_t start[2];
    std::uint32_t blocks[2];
};
static_assert(sizeof(CreateSegment) == 12 && sizeof(CreateSizedSegment) == 20);

struct MultipleDelete {
    std::uint32_t count;
    std::uint32_t uid[256];
    std::uint8_t status[256];
};
static_assert(sizeof(MultipleDelete) == 1284);

struct PoolDriveList { // SSD pool
    std::uint32_t zero;
    std::uint32_t count;
    std::uint32_t slice[256];
};
static_assert(sizeof(PoolDriveList) == 1032);

struct RIR_PPI_ENTRY { // of the table of the drives that the configuration expects
    static constexpr std::uint32_t noDevice = 0xFFFF;
    static constexpr std::uint8_t missing = 0x80, typeBits = 0x0F;
    enum Type : std::uint8_t { member = 1, array = 2, hotSpare = 3 };

    std::uint32_t reserved0;
    std::uint32_t puid;
    std::uint32_t cookie;   // the drive's device handle
    std::uint8_t groupSize; // entries that belong together, this one included; 0: not valid
    std::uint8_t flags;
    std::uint16_t unused;

    Type type() const { return Type(flags & typeBits); }
};
static_assert(sizeof(RIR_PPI_ENTRY) == 16);

struct FailoverData {
    std::uint32_t count;
    std::int32_t slice[64];

    static constexpr std::int32_t sliceBits = 0x7FFFFFFF; // the top bit of a global spare's slice is a flag
};
static_assert(sizeof(FailoverData) == 260);

// ---- Jobs and events (FIB_AIF_REQUEST) ----

struct AifJobDesc {
    std::uint32_t id;
    std::uint32_t type;
    std::uint32_t object; // device handle or container number
    std::uint32_t reserved12;
};
struct AifJobProgressReport {
    AifJobDesc job;
    std::uint32_t status;
    std::uint32_t reserved20;
    std::uint64_t finalTick;
    std::uint64_t currentTick;
    std::uint32_t value1;
    std::uint32_t explanation;
};
static_assert(sizeof(AifJobDesc) == 16 && sizeof(AifJobProgressReport) == 48);

struct AifEventNotify {
    std::uint32_t type;
    std::uint32_t word[30]; // word[0] is the first argument
    std::uint32_t object;
    std::uint32_t reserved128;
    std::uint32_t group; // 1 adapter, 2 drive, 3 logical drive, 255 system
};
static_assert(sizeof(AifEventNotify) == 136 && offsetof(AifEventNotify, object) == 124);

// ---- What only this family's controllers know (controller/own.cpp) ----

constexpr std::uint32_t ownInterfaceAnnouncement = 0x31524F51;
constexpr std::uint32_t ownInterfaceCommand = 1000;

#pragma pack(pop)
