// The container commands that need no more than their words and a list of results: one row and one line each. The few commands that
// need a little code are declared behind them.
#pragma once

#include <algorithm>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "Command/Qor/common/ct_send.h"
#include "Command/Qor/common/fa_wire.h"
#include "storlib/os/faos.h"

// What a row asks for besides its results.
enum CtFlag : std::uint32_t {
    changesConfig = 1, // after success the partition cache is stale
    addsPartition = 2, // refused with 528 where the controller has no room for one more partition
    resultInWord4 = 4, // commands of the newer configuration set
    maybeUnknown = 8,  // a firmware that does not know the command counts as success with zeros; other failures mean `otherwise`
};

// One container command: every result is success unless some are named, then all others mean `otherwise`.
struct CtRow {
    std::uint32_t command;
    struct Success {
        std::int64_t result = -1;
    } success[2] = {};
    std::uint32_t otherwise = 1;
    Outcome outcomes[11] = {};
    std::uint32_t flags = 0;
    std::uint32_t needs = 0;       // one of these supported options, else 31
    std::uint32_t refusedWith = 0; // none of these supported options, else 31
    std::uint32_t feature = 0;     // this supplement feature, else 31
};

// Sends the command of a row and throws what its result means, unless that is success. The trace names the calling function.
CtReply run(FSAAPI_CONTEXT& c, const CtRow& row, Params params = {}, std::span<const std::uint8_t> input = {},
            std::span<std::uint8_t> output = {}, const char* caller = __builtin_FUNCTION());

// clang-format off

// ---- Logical drives ----
constexpr CtRow ctMove{21, {64}, 43, {{3, 42}, {60, 11}, {61, 41}, {62, 11}, {63, 41}}, changesConfig};
constexpr CtRow ctDestroy{17, {59}, 44, {{3, 42}}, changesConfig};
constexpr CtRow ctAddLevel{98, {216}, 127, {}, changesConfig | addsPartition};
constexpr CtRow ctMirrorDelay{25, {0}, 44, {{1, 41}}};
constexpr CtRow ctGetDelay{58};
constexpr CtRow ctClearFileSystem{59, {153}, 45, {{154, 41}}};
constexpr CtRow ctZero{59, {159}, 106, {{161, 609}}};
constexpr CtRow ctVolumeAdd{44, {7, 131}, 46, {{3, 42}}, changesConfig | addsPartition};
constexpr CtRow ctGenerateMirror{26, {37}, 47, {{3, 42}}, changesConfig | addsPartition};
constexpr CtRow ctGenerateMirror2{27, {37}, 47, {{3, 42}}, changesConfig};
constexpr CtRow ctUnMirror{24, {89}, 51, {{3, 42}}, changesConfig};
constexpr CtRow ctSplit{30, {134}, 54, {{3, 42}}, changesConfig};
constexpr CtRow ctSplitTwo{31, {134}, 54, {{3, 42}}, changesConfig};
constexpr CtRow ctMakeReadOnly{51, {141}, 104};
constexpr CtRow ctMakeReadWrite{52, {141}, 105};
constexpr CtRow ctPromote{71, {186}, 108, {{188, 11}, {189, 22}}, changesConfig | addsPartition};
constexpr CtRow ctScrub{61, {163}, 98, {{166, 96}, {168, 41}, {176, 97}}};
constexpr CtRow ctScrub2{67, {163}, 98, {{166, 96}, {168, 41}, {176, 97}}};
constexpr CtRow ctCheck{141, {163}, 366, {{166, 364}, {168, 41}, {176, 365}}};
constexpr CtRow ctCheck2{142, {163}, 366, {{166, 364}, {168, 41}, {176, 365}}};
constexpr CtRow ctFlush{143, {314}, 41};
constexpr CtRow ctRestartMorph{149, {253}, 323, {{255, 324}, {256, 41}, {257, 325}, {258, 326}, {259, 327}, {260, 91}, {261, 31}, {331, 496}, {332, 497}}};
constexpr CtRow ctLockDrain{133, {308}, 41};
constexpr CtRow ctOffline{134, {309}, 365};
constexpr CtRow ctCopy{48, {24}, 102, {{16, 101}, {17, 101}}};
constexpr CtRow ctLock{50, {11}, 56};
constexpr CtRow ctUnlock{49, {13}, 57};
constexpr CtRow ctExists{153};
constexpr CtRow ctReadUserFlags{107, {237}, 181};
constexpr CtRow ctWriteUserFlags{106, {236}, 182};
constexpr CtRow ctWriteName{131, {218}, 348};
constexpr CtRow ctReadName{130, {218}, 349};
constexpr CtRow ctEnableRaid5{120, {287}, 404};
constexpr CtRow ctUidOfNumber{165, {}, 1, {{12, 11}, {194, 11}}};
constexpr CtRow ctUidOfPartition{167};
constexpr CtRow ctSnapshotMap{220, {}, 1, {{378, 175}, {379, 7}}};
constexpr CtRow ctBadStripes{227, {}, 1, {{387, 7}}};
constexpr CtRow ctPowerManagement{246, {218}, 37, {{219, 92}, {12, 11}}, 0, 0x4};
constexpr CtRow ctMakeSnapshot{104, {232}, 183, {{3, 42}, {242, 245}, {250, 190}, {327, 472}}, changesConfig};
constexpr CtRow ctRemoveSnapshot{105, {234}, 184, {{3, 42}}, changesConfig};
constexpr CtRow ctSnapshotInfo{110, {262}, 219};

// ---- Caches ----
constexpr CtRow ctCacheSet{111, {264}, 321};
constexpr CtRow ctCacheStat{112, {218}, 329};
constexpr CtRow ctCacheToss{132, {218}, 328};
constexpr CtRow ctPoolAdd{254, {}, 1, {{420, 628}, {426, 637}}, 0, 0x40, 0x20000};
constexpr CtRow ctPoolRemove{254, {}, 1, {{422, 630}, {427, 638}}, 0, 0x40, 0x20000};
constexpr CtRow ctPoolClear{254, {}, 1, {{422, 630}, {427, 639}}, 0, 0x40, 0x20000};
constexpr CtRow ctPoolReadCache{254, {}, 1, {{410, 624}, {412, 626}}, 0, 0x40 | 0x20000};
constexpr CtRow ctPoolWriteCache{254, {}, 1, {{414, 632}, {416, 634}, {418, 635}}, 0, 0x8000};
constexpr CtRow ctPoolDirty{254, {}, 1, {{428, 639}, {429, 640}}, 0, 0x8000, 0x20000};
constexpr CtRow ctPoolDirtyDrive{254, {}, 1, {{428, 639}, {429, 640}, {219, 641}}, 0, 0x8000};
constexpr CtRow ctPoolFeatures{254, {218}, 6, {}, 0, 0x20000};
constexpr CtRow ctPoolList{254, {218}, 6, {}, 0, 0x20000};
constexpr CtRow ctPoolCheck{254, {163}, 667, {{166, 650}, {167, 651}, {169, 652}, {176, 649}, {218, 647}, {219, 92}, {431, 666}}, 0, 0x20000};
constexpr CtRow ctSetDeviceCache{203, {218}, 37, {{219, 12}, {226, 31}, {350, 701}, {351, 701}}};
constexpr CtRow ctGetDeviceCache{204, {218}, 37, {{219, 12}, {226, 31}}};
constexpr CtRow ctSetControllerDeviceCache{238, {218}, 37, {{219, 12}, {226, 31}, {350, 6}, {351, 6}}};
constexpr CtRow ctGetControllerDeviceCache{239, {218}, 37, {{219, 12}, {226, 31}}};

// ---- Partitions, slices, spares ----
constexpr CtRow ctPartitionCount{2};
constexpr CtRow ctZeroPartition{14};
constexpr CtRow ctDeleteSegments{250, {218}, 14, {}, changesConfig};
constexpr CtRow ctSetDead{72, {190}, 351, {}, changesConfig};
constexpr CtRow ctSliceCount{1};
constexpr CtRow ctReadMbr{15};
constexpr CtRow ctWriteMbr{6};
constexpr CtRow ctReadData{90};
constexpr CtRow ctReadSector{208, {218}, 37, {{219, 12}, {226, 31}, {350, 6}, {351, 6}}, 0, 0, 0, 0x8};
constexpr CtRow ctWriteSector{209, {218}, 37, {{219, 12}, {226, 31}, {350, 6}, {351, 6}}, 0, 0, 0, 0x8};
constexpr CtRow ctDeviceOperation{251, {218}, 37, {{219, 92}, {226, 6}}};
constexpr CtRow ctAssignFailover{41, {82}, 49, {{389, 610}}};
constexpr CtRow ctClearFailover{42, {82}, 49};
constexpr CtRow ctGetFailover{43, {86}, 50};
constexpr CtRow ctSetAutoFailover{168, {218}, 469};
constexpr CtRow ctGetAutoFailover{169, {218}, 470};

// ---- The controller ----
constexpr CtRow ctConfigAge{11};
constexpr CtRow ctSerialNumber{13};
constexpr CtRow ctReConfig{34, {}, 1, {}, changesConfig};
constexpr CtRow ctScsiMethod{64};
constexpr CtRow ctPauseIo{65, {173}, 115, {{432, 669}}};
constexpr CtRow ctReleaseIo{66, {174, 175}, 116};
constexpr CtRow ctCommitConfig{152, {218}, 37};
constexpr CtRow ctOpenReadWrite{155};
constexpr CtRow ctContainerParams{73, {192}, 117};
constexpr CtRow ctMiscStatus{87, {205}, 118};
constexpr CtRow ctOemId{193};
constexpr CtRow ctVerify{173, {218}, 504, {{194, 11}}};
constexpr CtRow ctVerifyState{175, {218}, 520};
constexpr CtRow ctSetVerifyDelay{205, {0}, 6, {}, maybeUnknown};
constexpr CtRow ctGetVerifyDelay{206, {152}, 520, {}, maybeUnknown};
constexpr CtRow ctPpiEntries{196, {218}, 37};
constexpr CtRow ctDeletePpiBundle{197, {218}, 49};
constexpr CtRow ctClearPpiTable{202, {218}, 37};

inline void CT_MoveContainer(FSAAPI_CONTEXT& c, std::uint32_t n, std::uint32_t to) { run(c, ctMove, {n, to}); }
inline void CT_DestroyContainer(FSAAPI_CONTEXT& c, std::uint32_t numberOrUid, std::uint32_t force, bool byUid) { run(c, ctDestroy, {numberOrUid, force, byUid ? 2u : 0u}); }
inline void CT_AddLevel(FSAAPI_CONTEXT& c, std::uint32_t n) { run(c, ctAddLevel, {n}); }
inline void CT_SetMirrorDelay(FSAAPI_CONTEXT& c, std::uint32_t n, std::uint32_t delay) { run(c, ctMirrorDelay, {n, delay}); }
inline std::uint32_t CT_GetContainerDelay(FSAAPI_CONTEXT& c, std::uint32_t n) { return run(c, ctGetDelay, {n}).w3; }
inline void CT_VolumeAdd(FSAAPI_CONTEXT& c, std::uint32_t n, std::uint32_t slice, std::uint32_t blocks) { run(c, ctVolumeAdd, {n, slice, blocks}); }
inline void CT_GenerateMirror(FSAAPI_CONTEXT& c, std::uint32_t n, std::uint32_t slice) { run(c, ctGenerateMirror, {n, slice}); }
inline void CT_UnMirror(FSAAPI_CONTEXT& c, std::uint32_t n) { run(c, ctUnMirror, {n}); }
inline void CT_MakeReadOnly(FSAAPI_CONTEXT& c, std::uint32_t n) { run(c, ctMakeReadOnly, {n}); }
inline void CT_MakeReadWrite(FSAAPI_CONTEXT& c, std::uint32_t n) { run(c, ctMakeReadWrite, {n}); }
inline void CT_Promote(FSAAPI_CONTEXT& c, std::uint32_t n) { run(c, ctPromote, {n}); }
inline void CT_ScrubContainer(FSAAPI_CONTEXT& c, std::uint32_t n) { run(c, ctScrub, {n}); }
inline void CT_Scrub2Container(FSAAPI_CONTEXT& c, std::uint32_t n) { run(c, ctScrub2, {n}); }
inline void CT_CheckContainer(FSAAPI_CONTEXT& c, std::uint32_t n) { run(c, ctCheck, {n}); }
inline void CT_Check2Container(FSAAPI_CONTEXT& c, std::uint32_t n) { run(c, ctCheck2, {n}); }
inline void CT_FlushContainer(FSAAPI_CONTEXT& c, std::uint32_t n) { run(c, ctFlush, {n}); }
inline void CT_RestartMorph(FSAAPI_CONTEXT& c, std::uint32_t n) { run(c, ctRestartMorph, {n}); }
inline void CT_LockDrainContainer(FSAAPI_CONTEXT& c, std::uint32_t n) { run(c, ctLockDrain, {n}); }
inline void CT_OfflineContainer(FSAAPI_CONTEXT& c, std::uint32_t n) { run(c, ctOffline, {n}); }
inline void CT_Copy(FSAAPI_CONTEXT& c, std::uint32_t n, std::uint32_t to) { run(c, ctCopy, {n, to}); }
inline void CT_LockContainer(FSAAPI_CONTEXT& c, std::uint32_t n) { run(c, ctLock, {n}); }
inline void CT_UnlockContainer(FSAAPI_CONTEXT& c, std::uint32_t n) { run(c, ctUnlock, {n}); }
inline std::uint16_t CT_ReadUserFlags(FSAAPI_CONTEXT& c, std::uint32_t n) { return std::uint16_t(run(c, ctReadUserFlags, {n}).w3); }
inline void CT_WriteUserFlags(FSAAPI_CONTEXT& c, std::uint32_t n, std::uint16_t flags) { run(c, ctWriteUserFlags, {n, flags}); }
inline void CT_EnableRaid5(FSAAPI_CONTEXT& c, std::uint32_t n, std::uint32_t uid) { run(c, ctEnableRaid5, {n, uid}); }
inline std::uint32_t CT_GetContainerSerialNumber(FSAAPI_CONTEXT& c, std::uint32_t n) { return run(c, ctUidOfNumber, {n}).w3; }
// `which` container of the partition record: 0 the primary, 1 the secondary, 2 a further one.
inline std::uint32_t CT_GetContainerUIDFromPartition(FSAAPI_CONTEXT& c, const Partition& partition, std::uint32_t which) { return run(c, ctUidOfPartition, {which}, bytesOf(partition)).w3; }
inline void CT_GetSSMapInfo(FSAAPI_CONTEXT& c, std::uint32_t n, std::span<std::uint8_t> map384) { run(c, ctSnapshotMap, {n}, {}, map384); }
inline void CT_GetBadStripeInfo(FSAAPI_CONTEXT& c, std::uint32_t n, std::span<std::uint8_t> entry8) { run(c, ctBadStripes, {n}, {}, entry8); }
inline void CT_RemoveSnapshot(FSAAPI_CONTEXT& c, std::uint32_t n) { run(c, ctRemoveSnapshot, {n}); }
inline void CT_GetSnapshotInfo(FSAAPI_CONTEXT& c, std::uint32_t n, std::span<std::uint8_t> info96) { run(c, ctSnapshotInfo, {n}, {}, info96); }

// The 28-byte command carries the container number itself.
inline void CT_UpdateCacheParms(FSAAPI_CONTEXT& c, std::span<const std::uint8_t> command28) { run(c, ctCacheSet, {}, command28); }
inline void CT_GetGlobalCacheStats(FSAAPI_CONTEXT& c, std::uint32_t which, std::span<std::uint8_t> stats) { run(c, ctCacheStat, {0, which}, {}, stats); }
inline std::uint32_t CT_CacheToss(FSAAPI_CONTEXT& c, std::uint32_t n, std::uint32_t word) { return run(c, ctCacheToss, {n, word}).w3; }
inline void CT_UpdateITPCacheSettings(FSAAPI_CONTEXT& c, std::uint32_t n, bool enable) { run(c, ctPoolReadCache, {enable ? 3u : 4u, n}); }
// These two throw 639 for dirty data and 640 for a clean cache.
inline void CT_HasDirtyData(FSAAPI_CONTEXT& c) { run(c, ctPoolDirty, {11}); }
inline void CT_HasDirtyData(FSAAPI_CONTEXT& c, std::uint32_t n) { run(c, ctPoolDirtyDrive, {11, n}); }
inline void CT_GetTesselFeatures(FSAAPI_CONTEXT& c, std::span<std::uint8_t> features16) { run(c, ctPoolFeatures, {12}, {}, features16); }
inline void CT_StartTesselBgCheck(FSAAPI_CONTEXT& c) { run(c, ctPoolCheck, {14, 0xFFFFFFFF}); }
inline void CT_SetDeviceCachePolicy(FSAAPI_CONTEXT& c, std::uint32_t device, bool enable) { run(c, ctSetDeviceCache, {device, enable}); }
// `first` says that drives keep their own setting, `second` that their caches are on.
inline void CT_SetControllerDeviceCachePolicy(FSAAPI_CONTEXT& c, bool first, bool second) { run(c, ctSetControllerDeviceCache, {0, 2u * first + second}); }

inline std::uint32_t CT_GetPartitionTableSize(FSAAPI_CONTEXT& c) { return run(c, ctPartitionCount).result; }
inline void CT_PartitionEntryZero(FSAAPI_CONTEXT& c, std::uint32_t entry) { run(c, ctZeroPartition, {entry}); }
inline void CT_DeletePartitions(FSAAPI_CONTEXT& c, std::vector<QORIO_SEGMENT64_S> segments) { run(c, ctDeleteSegments, {std::uint32_t(segments.size())}, listBytes(segments)); }
inline void CT_SetDead(FSAAPI_CONTEXT& c, std::uint32_t n, std::uint32_t position) { run(c, ctSetDead, {n, position}); }
inline constexpr std::uint32_t mostSlices = 1024;
inline std::uint32_t CT_GetSliceCount(FSAAPI_CONTEXT& c) { return std::min(run(c, ctSliceCount).result, mostSlices); }
// False when the slice's own table cannot be read.
inline bool CT_ReadMBR(FSAAPI_CONTEXT& c, std::uint32_t slice, SliceMBR& mbr) { return run(c, ctReadMbr, {slice}, {}, bytesOf(mbr)).result == 132; }
inline void CT_WriteMBR(FSAAPI_CONTEXT& c, std::uint32_t slice, std::uint32_t value) { run(c, ctWriteMbr, {slice, 0, value}); }
inline bool CT_ReadData(FSAAPI_CONTEXT& c, std::span<std::uint8_t> data, std::uint32_t slice, std::uint32_t block) { return run(c, ctReadData, {slice, block}, {}, data).result == 208; }
inline void CT_ReadSWSector(FSAAPI_CONTEXT& c, std::uint32_t device, FSAAPI_SW_METADATA& sector) { run(c, ctReadSector, {device, 384}, {}, bytesOf(sector)); }
inline void CT_WriteSWSector(FSAAPI_CONTEXT& c, std::uint32_t device, const FSAAPI_SW_METADATA& sector) { run(c, ctWriteSector, {device, 384}, bytesOf(sector)); }
inline void CT_DeletePPIBundle(FSAAPI_CONTEXT& c, std::uint32_t puid) { run(c, ctDeletePpiBundle, {puid}); }
inline void CT_UseAutoFailover(FSAAPI_CONTEXT& c, std::uint32_t on) { run(c, ctSetAutoFailover, {on}); }
inline std::uint32_t CT_GetAutoFailover(FSAAPI_CONTEXT& c) { return run(c, ctGetAutoFailover).w3; }

// The configuration's generation: one word that every change moves on.
inline std::uint32_t CT_GetConfigAge(FSAAPI_CONTEXT& c) { return run(c, ctConfigAge).result; }
inline void CT_GetSerialNumber(FSAAPI_CONTEXT& c, std::uint64_t& serial) { run(c, ctSerialNumber, {}, {}, bytesOf(serial)); }
inline void CT_ReConfig(FSAAPI_CONTEXT& c, std::uint32_t flag) { run(c, ctReConfig, {flag}); }
inline std::uint32_t CT_GetScsiMethod(FSAAPI_CONTEXT& c) { return run(c, ctScsiMethod).result; }
inline void CT_PauseIo(FSAAPI_CONTEXT& c, std::uint32_t seconds, std::uint32_t value, bool noRescan) { run(c, ctPauseIo, {seconds, value, noRescan}); }
inline void CT_CommitConfig(FSAAPI_CONTEXT& c) { run(c, ctCommitConfig); }
inline void CT_ContainerParams(FSAAPI_CONTEXT& c, _ContainerParametersT& parameters) { run(c, ctContainerParams, {}, {}, bytesOf(parameters)); }
inline void CT_StartContainerVerify(FSAAPI_CONTEXT& c, bool on) { run(c, ctVerify, {on}); }
inline bool CT_VerifyTaskOn(FSAAPI_CONTEXT& c) { return run(c, ctVerifyState).w3 & 1; }
// clang-format on

// Reads a logical drive's classic record and firmware type; false when there is no such drive.
bool CT_GetContainer(FSAAPI_CONTEXT& c, std::uint32_t number, cttype& record, std::uint32_t& type);
// Whether the number is in use; false also when the firmware does not answer.
bool CT_CheckConflicts(FSAAPI_CONTEXT& c, std::uint32_t number);
// What the host does with the logical drive.
RIR_CONTAINER_USAGE CT_GetContainerUsage(FSAAPI_CONTEXT& c, std::uint32_t number);
// The capacity in bytes; 11 when there is no such drive.
std::uint64_t CT_GetContainerSize(FSAAPI_CONTEXT& c, std::uint32_t number);
// Names are cut to 16 characters.
void CT_SetName(FSAAPI_CONTEXT& c, std::uint32_t number, std::string_view name);
std::string CT_GetName(FSAAPI_CONTEXT& c, std::uint32_t number);
// Both tell all clients of the controller that the drive's content is gone.
void CT_ClearFileSystem(FSAAPI_CONTEXT& c, std::uint32_t number, bool notify);
void CT_Zero(FSAAPI_CONTEXT& c, std::uint32_t number);
// `command` is the firmware's record of 136 bytes with the number of devices at byte 2.
void CT_GenerateMirror2(FSAAPI_CONTEXT& c, std::span<const std::uint8_t> command);
void CT_Split(FSAAPI_CONTEXT& c, std::uint32_t number, std::uint32_t newNumber);
void CT_SplitTwo(FSAAPI_CONTEXT& c, std::uint32_t number, std::uint32_t newNumber);
// A signature of 0 takes the fixed one.
void CT_MakeSnapshot(FSAAPI_CONTEXT& c, std::uint32_t source, std::uint32_t destination, std::uint32_t parameter1, std::uint32_t parameter2,
                     std::uint32_t parameter3, std::uint32_t signature, std::uint32_t mode);
// Minutes for standby and off, hours for verify.
void CT_SetPowerManagement(FSAAPI_CONTEXT& c, std::uint32_t number, bool enabled, std::uint32_t standby, std::uint32_t off,
                           std::uint32_t verify);

// The target of the spare commands that means all logical drives.
inline constexpr std::uint32_t globalSpares = 0x80000000;
// The target that clears a global spare which is gone; the id of its PPI entry takes the place of the slice.
inline constexpr std::uint32_t missingSpares = 100;
void CT_AssignFailover(FSAAPI_CONTEXT& c, std::uint32_t target, std::uint32_t slice);
void CT_ClearFailover(FSAAPI_CONTEXT& c, std::uint32_t target, std::uint32_t slice);
FailoverData CT_GetFailover(FSAAPI_CONTEXT& c, std::uint32_t target);
// At most 64.
unsigned CT_GetSliceFailoverCount(FSAAPI_CONTEXT& c, std::uint32_t slice);

// Runs one operation on the listed slices, or on all drives. The list comes back as the firmware returns it; 5 when that is longer than
// the one given, which for all drives is no more than room.
void CT_QorIoPhyDevOp(FSAAPI_CONTEXT& c, std::uint8_t operation, std::vector<std::uint32_t>& slices, bool all = false);

bool CT_GetDeviceCachePolicy(FSAAPI_CONTEXT& c, std::uint32_t device);
struct DeviceCachePolicy {
    bool first = false, second = false;
};
DeviceCachePolicy CT_GetControllerDeviceCachePolicy(FSAAPI_CONTEXT& c);
// Sets the write caching of a logical drive by the SSD cache: mode 1 off, 2 on, 3 policy only. 0xFFFFFFFF stands for all drives or for
// no policy.
void CT_UpdateTesselWriteCacheSettings(FSAAPI_CONTEXT& c, std::uint32_t number, std::uint32_t mode, std::uint32_t policy);
// The logical drives that the SSD cache serves, its own drive first; 643 when there are more than `capacity`.
std::vector<std::uint32_t> CT_GetTesselContainerList(FSAAPI_CONTEXT& c, std::uint32_t capacity = 512);

// Tells the firmware once for each handle that a client may write.
void CT_UpdateEvents(FSAAPI_CONTEXT& c);
// Ends a pause; the partition cache is stale only when the configuration changed meanwhile.
void CT_ReleaseIo(FSAAPI_CONTEXT& c);
void CT_GetMiscStatus(FSAAPI_CONTEXT& c, MiscAdapterStatus& status);
void CT_ClearControllerNvsRam(FSAAPI_CONTEXT& c);

// Alarm commands: byte 0 holds bit 0 on, bit 1 enabled, bit 2 sounding.
struct _ALARM_INFO {
    std::uint8_t state;
    std::uint8_t bytes1[3];
    std::uint32_t value;
};
static_assert(sizeof(_ALARM_INFO) == 8);
void CT_AlarmCmdIn(FSAAPI_CONTEXT& c, std::uint32_t command, const _ALARM_INFO& info);
void CT_AlarmCmdOut(FSAAPI_CONTEXT& c, std::uint32_t command, _ALARM_INFO& info);

// The controller's partition table (ct_partition.cpp): one entry, and its first `count` entries. 39 when it cannot be read.
Partition CT_GetPartitionInMemory(FSAAPI_CONTEXT& c, std::uint32_t entry);
std::vector<Partition> CT_GetPartitionsInMemory(FSAAPI_CONTEXT& c, std::uint32_t count);
// Throws 528 where the controller has no room for so many partitions more.
void CT_CheckMaxNumberOfPartitions(FSAAPI_CONTEXT& c, std::uint32_t count);

// The same word for every snapshot and split.
inline constexpr std::uint32_t CT_GetFakeSimSignature() { return 0x51534E50; }
