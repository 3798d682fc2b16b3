// The container commands that need no more than their words and a list of results: one row and one line each. The few commands that
// need a little code are declared behind them.
#pragma once

#include <algorithm>
#include <cstdint>
#include <functional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "Command/Qor/common/link/send.h"
#include "Command/Qor/common/link/wire.h"
#include "storlib/os/faos.h"

// What a row asks for besides its results.
enum CtFlag : std::uint32_t {
    changesConfig = 1, // after success the partition cache is stale
    resultInWord4 = 4, // commands of the newer configuration set; where it is 0, the ordinary result counts
    maybeUnknown = 8,  // a firmware that does not know the command counts as success with zeros; other refusals mean `otherwise`
};

// One container command: every result is success unless some are named, then all others mean `otherwise`.
struct CtRow {
    std::uint32_t command;
    struct Success {
        std::int64_t result = -1;
    } success[2] = {};
    RIR_STATUS otherwise = RIR_STS_SUCCESS;
    Outcome outcomes[11] = {};
    std::uint32_t flags = 0;
    std::uint32_t needs = 0;       // one of these supported options, else RIR_STS_NOT_SUPPORTED
    std::uint32_t refusedWith = 0; // none of these supported options, else RIR_STS_NOT_SUPPORTED
    std::uint32_t feature = 0;     // this supplement feature, else RIR_STS_NOT_SUPPORTED
};

// Sends the command of a row and throws what its result means, unless that is success. The trace names the calling function.
CtReply run(FSAAPI_CONTEXT& c, const CtRow& row, Params params = {}, std::span<const std::uint8_t> input = {},
            std::span<std::uint8_t> output = {}, const char* caller = __builtin_FUNCTION());

// The queries of the newer configuration set all answer alike.
constexpr CtRow qorIoRow(Ct command) {
    return {command,
            {CT_RES_OK},
            RIR_STS_BAD_PACKET,
            {{CT_RES_BAD_ARGUMENT, RIR_STS_DEVICE_NOT_FOUND}, {CT_RES_REFUSED, RIR_STS_GENERAL_FAILURE}},
            resultInWord4};
}

// clang-format off

// ---- Logical drives ----
constexpr CtRow ctMove{CT_MOVE_CONTAINER, {CT_RES_MOVED}, RIR_STS_MOVE_FAILED,
    {{CT_RES_LOCKED, RIR_STS_CONTAINER_LOCKED}, {CT_RES_MOVE_NO_SOURCE, RIR_STS_CONTAINER_NOT_FOUND},
     {CT_RES_MOVE_INVALID, RIR_STS_INVALID_CONTAINER}, {62, RIR_STS_CONTAINER_NOT_FOUND}, {63, RIR_STS_INVALID_CONTAINER}}, changesConfig};
constexpr CtRow ctDestroy{CT_DESTROY_CONTAINER, {CT_RES_DESTROYED}, RIR_STS_DESTROY_FAILED,
    {{CT_RES_LOCKED, RIR_STS_CONTAINER_LOCKED}}, changesConfig};
constexpr CtRow ctAddLevel{CT_ADD_LEVEL, {CT_RES_LEVEL_ADDED}, RIR_STS_ADD_LEVEL_FAILED, {}, changesConfig};
constexpr CtRow ctMirrorDelay{CT_MIRROR_DELAY, {CT_RES_ZERO}, RIR_STS_DESTROY_FAILED, {{1, RIR_STS_INVALID_CONTAINER}}};
constexpr CtRow ctGetDelay{CT_GET_DELAY};
constexpr CtRow ctClearFileSystem{CT_ZERO_CONTAINER_SPACE, {CT_RES_FILE_SYSTEM_ERASED}, RIR_STS_ERASE_FILE_SYSTEM_FAILED,
    {{CT_RES_ERASE_INVALID, RIR_STS_INVALID_CONTAINER}}};
constexpr CtRow ctZero{CT_ZERO_CONTAINER_SPACE, {CT_RES_CLEAR_STARTED}, RIR_STS_CLEAR_FAILED,
    {{CT_RES_CLEAR_NO_MEMORY, RIR_STS_CLEAR_NO_MEMORY}}};
constexpr CtRow ctVolumeAdd{CT_VOLUME_ADD, {CT_RES_VOLUME_MADE, CT_RES_VOLUME_GROWN}, RIR_STS_VOLUME_ADD_FAILED,
    {{CT_RES_LOCKED, RIR_STS_CONTAINER_LOCKED}}, changesConfig};
constexpr CtRow ctGenerateMirror{CT_GEN_MIRROR, {CT_RES_MIRROR_MADE}, RIR_STS_MIRROR_FAILED,
    {{CT_RES_LOCKED, RIR_STS_CONTAINER_LOCKED}}, changesConfig};
constexpr CtRow ctGenerateMirror2{CT_GEN_MIRROR2, {CT_RES_MIRROR_MADE}, RIR_STS_MIRROR_FAILED,
    {{CT_RES_LOCKED, RIR_STS_CONTAINER_LOCKED}}, changesConfig};
constexpr CtRow ctUnMirror{CT_UNMIRROR, {CT_RES_UNMIRRORED}, RIR_STS_UNMIRROR_FAILED,
    {{CT_RES_LOCKED, RIR_STS_CONTAINER_LOCKED}}, changesConfig};
constexpr CtRow ctSplit{CT_SPLIT, {CT_RES_SPLIT}, RIR_STS_SPLIT_FAILED, {{CT_RES_LOCKED, RIR_STS_CONTAINER_LOCKED}}, changesConfig};
constexpr CtRow ctSplitTwo{CT_SPLIT2, {CT_RES_SPLIT}, RIR_STS_SPLIT_FAILED, {{CT_RES_LOCKED, RIR_STS_CONTAINER_LOCKED}}, changesConfig};
constexpr CtRow ctMakeReadOnly{CT_MAKE_READ_ONLY, {CT_RES_ACCESS_CHANGED}, RIR_STS_MAKE_READ_ONLY_FAILED};
constexpr CtRow ctMakeReadWrite{CT_MAKE_READ_WRITE, {CT_RES_ACCESS_CHANGED}, RIR_STS_MAKE_READ_WRITE_FAILED};
constexpr CtRow ctPromote{CT_PROMOTE, {CT_RES_PROMOTED}, RIR_STS_PROMOTE_FAILED,
    {{188, RIR_STS_CONTAINER_NOT_FOUND}, {189, RIR_STS_INVALID_CONTAINER_TYPE}}, changesConfig};
constexpr CtRow scrubRow(Ct command) {
    return {command, {CT_RES_SCRUB_STARTED}, RIR_STS_SCRUB_FAILED,
            {{CT_RES_SCRUB_NO_MEMORY, RIR_STS_SCRUB_NO_MEMORY}, {CT_RES_SCRUB_INVALID, RIR_STS_INVALID_CONTAINER},
             {CT_RES_SCRUB_WRONG_STATE, RIR_STS_SCRUB_WRONG_STATE}}};
}
constexpr CtRow ctScrub = scrubRow(CT_SCRUB);
constexpr CtRow ctScrub2 = scrubRow(CT_SCRUB2);
constexpr CtRow checkRow(Ct command) {
    return {command, {CT_RES_SCRUB_STARTED}, RIR_STS_CHECK_FAILED,
            {{CT_RES_SCRUB_NO_MEMORY, RIR_STS_CONTROLLER_OUT_OF_MEMORY}, {CT_RES_SCRUB_INVALID, RIR_STS_INVALID_CONTAINER},
             {CT_RES_SCRUB_WRONG_STATE, RIR_STS_WRONG_STATE}}};
}
constexpr CtRow ctCheck = checkRow(CT_SCRUB_NOFIX);
constexpr CtRow ctCheck2 = checkRow(CT_SCRUB2_NOFIX);
constexpr CtRow ctFlush{CT_FLUSH, {CT_RES_FLUSHED}, RIR_STS_INVALID_CONTAINER};
constexpr CtRow morphRow(Ct command, std::uint32_t flags = 0, Outcome further = {}) {
    return {command, {CT_RES_MORPH_STARTED}, RIR_STS_MORPH_FAILED,
            {{CT_RES_MORPH_BAD_STRIPE, RIR_STS_MORPH_INVALID_STRIPE_SIZE}, {CT_RES_MORPH_BAD_CONTAINER, RIR_STS_INVALID_CONTAINER},
             {CT_RES_MORPH_TOO_SMALL, RIR_STS_MORPH_TOO_SMALL}, {CT_RES_MORPH_BAD_TYPE, RIR_STS_MORPH_INVALID_TYPE},
             {CT_RES_MORPH_CONFLICT, RIR_STS_MORPH_CONFLICT}, {CT_RES_MORPH_NO_MEMORY, RIR_STS_OUT_OF_MEMORY},
             {CT_RES_MORPH_NOT_SUPPORTED, RIR_STS_NOT_SUPPORTED}, {CT_RES_MORPH_NO_SPACE, RIR_STS_NOT_ENOUGH_SPACE},
             {CT_RES_MORPH_BAD_CONFIGURATION, RIR_STS_INVALID_CONFIGURATION}, further}, flags};
}
constexpr CtRow ctRestartMorph = morphRow(CT_RESTART_MORPH);
constexpr CtRow ctLockDrain{CT_LOCK_DRAINIO, {CT_RES_DRAINED}, RIR_STS_INVALID_CONTAINER};
constexpr CtRow ctOffline{CT_CONTAINER_OFFLINE, {CT_RES_OFFLINE}, RIR_STS_WRONG_STATE};
constexpr CtRow ctCopy{CT_COPY, {CT_RES_COPY_STARTED}, RIR_STS_COPY_FAILED,
    {{16, RIR_STS_COPY_SIZE_MISMATCH}, {17, RIR_STS_COPY_SIZE_MISMATCH}}};
constexpr CtRow ctLock{CT_LOCK_CONTAINER, {CT_RES_LOCK_TAKEN}, RIR_STS_LOCK_FAILED};
constexpr CtRow ctUnlock{CT_UNLOCK_CONTAINER, {CT_RES_LOCK_RELEASED}, RIR_STS_UNLOCK_FAILED};
constexpr CtRow ctExists{CT_CONTAINER_EXISTS};
constexpr CtRow ctReadUserFlags{CT_READ_USER_FLAGS, {CT_RES_USER_FLAGS_READ}, RIR_STS_READ_USER_FLAGS_FAILED};
constexpr CtRow ctWriteUserFlags{CT_WRITE_USER_FLAGS, {CT_RES_USER_FLAGS_WRITTEN}, RIR_STS_WRITE_USER_FLAGS_FAILED};
constexpr CtRow ctWriteName{CT_WRITE_NAME, {CT_RES_OK}, RIR_STS_WRITE_NAME_FAILED};
constexpr CtRow ctReadName{CT_READ_NAME, {CT_RES_OK}, RIR_STS_READ_NAME_FAILED};
constexpr CtRow ctEnableRaid5{CT_ENABLE_RAID5, {CT_RES_ENABLED}, RIR_STS_REENABLE_FAILED};
constexpr CtRow ctUidOfNumber{CT_CID_TO_32BITS_UID, {}, RIR_STS_SUCCESS,
    {{CT_RES_NO_CONTAINER, RIR_STS_CONTAINER_NOT_FOUND}, {CT_RES_NOT_FOUND, RIR_STS_CONTAINER_NOT_FOUND}}};
constexpr CtRow ctUidOfPartition{CT_PAR_TO_32BITS_UID};
constexpr CtRow ctSnapshotMap{CT_GET_SS_MAP_INFO, {}, RIR_STS_SUCCESS, {{378, RIR_STS_CONTAINER_FULL}, {379, RIR_STS_BAD_PARAMETER}}};
constexpr CtRow ctBadStripes{CT_GET_BST_INFO, {}, RIR_STS_SUCCESS, {{387, RIR_STS_BAD_PARAMETER}}};
constexpr CtRow ctPowerManagement{CT_PM_CONFIGURATION, {CT_RES_OK}, RIR_STS_BAD_PACKET,
    {{CT_RES_BAD_ARGUMENT, RIR_STS_INVALID_OPERATION}, {CT_RES_NO_CONTAINER, RIR_STS_CONTAINER_NOT_FOUND}}, 0, SUPP_POWER_MANAGEMENT};
constexpr CtRow ctMakeSnapshot{CT_MAKE_SNAPSHOT, {CT_RES_SNAPSHOT_MADE}, RIR_STS_MAKE_SNAPSHOT_FAILED,
    {{CT_RES_LOCKED, RIR_STS_CONTAINER_LOCKED}, {242, RIR_STS_SNAPSHOT_INVALID_STRIPE_SIZE}, {250, RIR_STS_SNAPSHOT_NO_MEMORY},
     {327, RIR_STS_SNAPSHOT_NOT_SUPPORTED}}, changesConfig};
constexpr CtRow ctRemoveSnapshot{CT_REMOVE_SNAPSHOT, {CT_RES_SNAPSHOT_REMOVED}, RIR_STS_REMOVE_SNAPSHOT_FAILED,
    {{CT_RES_LOCKED, RIR_STS_CONTAINER_LOCKED}}, changesConfig};
constexpr CtRow ctSnapshotInfo{CT_GET_SNAPSHOT_INFO, {CT_RES_SNAPSHOT_INFO_READ}, RIR_STS_GET_SNAPSHOT_INFO_FAILED};

// ---- Caches ----
constexpr CtRow ctCacheSet{CT_CACHE_SET, {CT_RES_CACHE_SET}, RIR_STS_SET_CACHE_FAILED};
constexpr CtRow ctCacheStat{CT_CACHE_STAT, {CT_RES_OK}, RIR_STS_GET_CACHE_FAILED};
constexpr CtRow ctCacheToss{CT_TOSS_CACHE, {CT_RES_OK}, RIR_STS_RELEASE_CACHE_FAILED};
constexpr CtRow ctPoolAdd{CT_ITP_SUPPORT_RRC_POOL, {}, RIR_STS_SUCCESS,
    {{CT_RES_POOL_NOT_ADDED, RIR_STS_POOL_ADD_FAILED}, {CT_RES_POOL_ADD_DIRTY, RIR_STS_POOL_ADD_DIRTY}}, 0, SUPP_OLDER_POOL, SUPP_NEWER_POOL};
constexpr CtRow ctPoolRemove{CT_ITP_SUPPORT_RRC_POOL, {}, RIR_STS_SUCCESS,
    {{CT_RES_POOL_NOT_REMOVED, RIR_STS_POOL_REMOVE_FAILED}, {CT_RES_POOL_REMOVE_DIRTY, RIR_STS_POOL_REMOVE_DIRTY}},
     0, SUPP_OLDER_POOL, SUPP_NEWER_POOL};
constexpr CtRow ctPoolClear{CT_ITP_SUPPORT_RRC_POOL, {}, RIR_STS_SUCCESS,
    {{CT_RES_POOL_NOT_REMOVED, RIR_STS_POOL_REMOVE_FAILED}, {CT_RES_POOL_REMOVE_DIRTY, RIR_STS_TESSEL_DIRTY}},
     0, SUPP_OLDER_POOL, SUPP_NEWER_POOL};
constexpr CtRow ctPoolReadCache{CT_ITP_SUPPORT_RRC_POOL, {}, RIR_STS_SUCCESS,
    {{CT_RES_READ_CACHE_NOT_ENABLED, RIR_STS_READ_CACHE_ENABLE_FAILED},
     {CT_RES_READ_CACHE_NOT_DISABLED, RIR_STS_READ_CACHE_DISABLE_FAILED}}, 0, SUPP_OLDER_POOL | SUPP_NEWER_POOL};
constexpr CtRow ctPoolWriteCache{CT_ITP_SUPPORT_RRC_POOL, {}, RIR_STS_SUCCESS,
    {{CT_RES_WRITE_CACHE_NOT_ENABLED, RIR_STS_WRITE_CACHE_ENABLE_FAILED},
     {CT_RES_WRITE_CACHE_NOT_DISABLED, RIR_STS_WRITE_CACHE_DISABLE_FAILED}, {CT_RES_POLICY_NOT_SET, RIR_STS_WRITE_CACHE_POLICY_FAILED}},
     0, SUPP_POOL_WRITE_CACHE};
constexpr CtRow ctPoolDirty{CT_ITP_SUPPORT_RRC_POOL, {}, RIR_STS_DIRTY_QUERY_FAILED,
    {{CT_RES_DIRTY, RIR_STS_TESSEL_DIRTY}, {CT_RES_CLEAN, RIR_STS_TESSEL_CLEAN}}, 0, SUPP_POOL_WRITE_CACHE, SUPP_NEWER_POOL};
constexpr CtRow ctPoolDirtyDrive{CT_ITP_SUPPORT_RRC_POOL, {}, RIR_STS_DIRTY_QUERY_FAILED,
    {{CT_RES_DIRTY, RIR_STS_TESSEL_DIRTY}, {CT_RES_CLEAN, RIR_STS_TESSEL_CLEAN}}, 0, SUPP_POOL_WRITE_CACHE};
constexpr CtRow ctPoolFeatures{CT_ITP_SUPPORT_RRC_POOL, {CT_RES_OK}, RIR_STS_GENERAL_FAILURE, {}, 0, SUPP_NEWER_POOL};
constexpr CtRow ctPoolList{CT_ITP_SUPPORT_RRC_POOL, {CT_RES_OK}, RIR_STS_GENERAL_FAILURE, {}, 0, SUPP_NEWER_POOL};
constexpr CtRow ctPoolCheck{CT_ITP_SUPPORT_RRC_POOL, {CT_RES_SCRUB_STARTED}, RIR_STS_COHERENCY_FAILED,
    {{CT_RES_SCRUB_NO_MEMORY, RIR_STS_COHERENCY_NO_RESOURCES}, {CT_RES_SCRUB_NOT_ALLOWED, RIR_STS_COHERENCY_NOT_ALLOWED},
     {CT_RES_SCRUB_DONE, RIR_STS_COHERENCY_DONE_AT_ONCE}, {CT_RES_SCRUB_WRONG_STATE, RIR_STS_COHERENCY_TASK_RUNNING},
     {CT_RES_OK, RIR_STS_COHERENCY_STARTED}, {CT_RES_BAD_ARGUMENT, RIR_STS_INVALID_OPERATION},
     {CT_RES_NO_TESSEL, RIR_STS_COHERENCY_NO_TESSEL}}, 0, SUPP_NEWER_POOL};
constexpr CtRow ctSetDeviceCache{CT_SET_DEVICE_CACHE_POLICY, {CT_RES_OK}, RIR_STS_BAD_PACKET,
    {{CT_RES_BAD_ARGUMENT, RIR_STS_DEVICE_NOT_FOUND}, {CT_RES_REFUSED, RIR_STS_NOT_SUPPORTED},
     {CT_RES_DEVICE_FAILURE, RIR_STS_DEVICE_CACHE_FAILED}, {CT_RES_DEVICE_FAILURE_2, RIR_STS_DEVICE_CACHE_FAILED}}};
constexpr CtRow getCachePolicyRow(Ct command) {
    return {command, {CT_RES_OK}, RIR_STS_BAD_PACKET,
            {{CT_RES_BAD_ARGUMENT, RIR_STS_DEVICE_NOT_FOUND}, {CT_RES_REFUSED, RIR_STS_NOT_SUPPORTED}}};
}
constexpr CtRow ctGetDeviceCache = getCachePolicyRow(CT_GET_DEVICE_CACHE_POLICY);
constexpr CtRow ctSetControllerDeviceCache{CT_SET_CONTROLLER_DEVICE_CACHE_POLICY, {CT_RES_OK}, RIR_STS_BAD_PACKET,
    {{CT_RES_BAD_ARGUMENT, RIR_STS_DEVICE_NOT_FOUND}, {CT_RES_REFUSED, RIR_STS_NOT_SUPPORTED},
     {CT_RES_DEVICE_FAILURE, RIR_STS_GENERAL_FAILURE}, {CT_RES_DEVICE_FAILURE_2, RIR_STS_GENERAL_FAILURE}}};
constexpr CtRow ctGetControllerDeviceCache = getCachePolicyRow(CT_GET_CONTROLLER_DEVICE_CACHE_POLICY);

// ---- Partitions, slices, spares ----
constexpr CtRow ctPartitionCount{CT_GET_PARTITION_COUNT};
constexpr CtRow ctZeroPartition{CT_ZERO_PAR_ENTRY};
constexpr CtRow ctDeleteSegments{CT_DELETE_SEGMENTS, {CT_RES_OK}, RIR_STS_PARTITION_NOT_FOUND, {}, changesConfig};
constexpr CtRow ctSetDead{CT_SET_DEAD, {CT_RES_SET_DEAD}, RIR_STS_SET_DEAD_FAILED, {}, changesConfig};
constexpr CtRow ctSliceCount{CT_GET_SLICE_COUNT};
constexpr CtRow ctSliceInfo{CT_GET_SLICE_INFO, {}, RIR_STS_SUCCESS,
    {{0, RIR_STS_GENERAL_FAILURE}, {CT_RES_BAD_ARGUMENT, RIR_STS_DEVICE_NOT_FOUND}, {CT_RES_REFUSED, RIR_STS_GENERAL_FAILURE}}};
constexpr CtRow ctReadMbr{CT_READ_MBR};
constexpr CtRow ctWriteMbr{CT_WRITE_MBR};
constexpr CtRow ctReadData{CT_READ_DATA};
constexpr CtRow sectorRow(Ct command) {
    return {command, {CT_RES_OK}, RIR_STS_BAD_PACKET,
            {{CT_RES_BAD_ARGUMENT, RIR_STS_DEVICE_NOT_FOUND}, {CT_RES_REFUSED, RIR_STS_NOT_SUPPORTED},
             {CT_RES_DEVICE_FAILURE, RIR_STS_GENERAL_FAILURE}, {CT_RES_DEVICE_FAILURE_2, RIR_STS_GENERAL_FAILURE}},
            0, 0, 0, FEAT_SPARE_CANDIDATES};
}
constexpr CtRow ctReadSector = sectorRow(CT_READ_SW_SECTOR);
constexpr CtRow ctWriteSector = sectorRow(CT_WRITE_SW_SECTOR);
constexpr CtRow ctDeviceOperation{CT_PHYDEV_OPERATION, {CT_RES_OK}, RIR_STS_BAD_PACKET,
    {{CT_RES_BAD_ARGUMENT, RIR_STS_INVALID_OPERATION}, {CT_RES_REFUSED, RIR_STS_GENERAL_FAILURE}}};
constexpr CtRow ctAssignFailover{CT_ASSIGN_FAILOVER, {CT_RES_FAILOVER_CHANGED}, RIR_STS_ASSIGN_FAILOVER_FAILED,
    {{CT_RES_OBSOLETE_METADATA, RIR_STS_OBSOLETE_METADATA}}};
constexpr CtRow ctClearFailover{CT_CLEAR_FAILOVER, {CT_RES_FAILOVER_CHANGED}, RIR_STS_ASSIGN_FAILOVER_FAILED};
constexpr CtRow ctGetFailover{CT_GET_FAILOVER_DATA, {CT_RES_FAILOVER_READ}, RIR_STS_GET_FAILOVER_FAILED};
constexpr CtRow ctSetAutoFailover{CT_SET_FAILOVER_OPTION, {CT_RES_OK}, RIR_STS_SET_AUTO_FAILOVER_FAILED};
constexpr CtRow ctGetAutoFailover{CT_GET_FAILOVER_OPTION, {CT_RES_OK}, RIR_STS_GET_AUTO_FAILOVER_FAILED};

// ---- The controller ----
constexpr CtRow ctConfigAge{CT_READ_CONFIG_AGE};
constexpr CtRow ctSerialNumber{CT_READ_SERIAL_NUMBER};
constexpr CtRow ctReConfig{CT_RECONFIG, {}, RIR_STS_SUCCESS, {}, changesConfig};
constexpr CtRow ctScsiMethod{CT_GET_SCSI_METHOD};
constexpr CtRow ctPauseIo{CT_PAUSE_IO, {CT_RES_PAUSED}, RIR_STS_PAUSE_FAILED, {{CT_RES_RESCAN_RUNNING, RIR_STS_RESCAN_RUNNING}}};
constexpr CtRow ctReleaseIo{CT_RELEASE_IO, {CT_RES_RELEASED, CT_RES_RELEASED_AND_CHANGED}, RIR_STS_RELEASE_FAILED};
constexpr CtRow ctCommitConfig{CT_COMMIT_CONFIG, {CT_RES_OK}, RIR_STS_BAD_PACKET};
constexpr CtRow ctOpenReadWrite{CT_OPEN_READ_WRITE};
constexpr CtRow ctContainerParams{CT_CONTAINER_OPTIONS, {CT_RES_OPTIONS_READ}, RIR_STS_GET_PARAMETERS_FAILED};
constexpr CtRow ctMiscStatus{CT_GET_MISC_STATUS, {CT_RES_MISC_STATUS_READ}, RIR_STS_GET_MISC_STATUS_FAILED};
constexpr CtRow ctOemId{CT_GET_EE_OEM_ID};
constexpr CtRow ctVerify{CT_VERIFY_CONTAINER, {CT_RES_OK}, RIR_STS_VERIFY_START_FAILED, {{CT_RES_NOT_FOUND, RIR_STS_CONTAINER_NOT_FOUND}}};
constexpr CtRow ctVerifyState{CT_GET_CONTAINER_OPTION, {CT_RES_OK}, RIR_STS_GET_VERIFY_INFO_FAILED};
constexpr CtRow ctSetVerifyDelay{CT_SET_VERIFY_DELAY, {CT_RES_ZERO}, RIR_STS_GENERAL_FAILURE, {}, maybeUnknown};
constexpr CtRow ctGetVerifyDelay{CT_GET_VERIFY_DELAY, {CT_RES_DELAY_READ}, RIR_STS_GET_VERIFY_INFO_FAILED, {}, maybeUnknown};
constexpr CtRow ctPpiEntries{CT_GET_PPI_ENTRIES, {CT_RES_OK}, RIR_STS_BAD_PACKET};
constexpr CtRow ctDeletePpiBundle{CT_DELETE_PPI_BUNDLE, {CT_RES_OK}, RIR_STS_ASSIGN_FAILOVER_FAILED};
constexpr CtRow ctClearPpiTable{CT_CLEAR_PPI_TABLE, {CT_RES_OK}, RIR_STS_BAD_PACKET};

inline void CT_MoveContainer(FSAAPI_CONTEXT& c, std::uint32_t n, std::uint32_t to) { run(c, ctMove, {n, to}); }
inline void CT_DestroyContainer(FSAAPI_CONTEXT& c, std::uint32_t numberOrUid, std::uint32_t force, bool byUid) { run(c, ctDestroy, {numberOrUid, force, byUid ? 2u : 0u}); }
inline void CT_AddLevel(FSAAPI_CONTEXT& c, std::uint32_t n) { run(c, ctAddLevel, {n}); }
inline void CT_SetMirrorDelay(FSAAPI_CONTEXT& c, std::uint32_t n, std::uint32_t delay) { run(c, ctMirrorDelay, {n, delay}); }
inline void CT_VolumeAdd(FSAAPI_CONTEXT& c, std::uint32_t n, std::uint32_t slice, std::uint32_t blocks) { run(c, ctVolumeAdd, {n, slice, blocks}); }
inline void CT_GenerateMirror(FSAAPI_CONTEXT& c, std::uint32_t n, std::uint32_t slice) { run(c, ctGenerateMirror, {n, slice}); }
inline void CT_UnMirror(FSAAPI_CONTEXT& c, std::uint32_t n) { run(c, ctUnMirror, {n}); }
inline constexpr std::uint32_t CT_GetFakeSimSignature() { return 0x51534E50; } // the same word for every snapshot and split
inline void CT_Split(FSAAPI_CONTEXT& c, std::uint32_t n, std::uint32_t to) { run(c, ctSplit, {n, to, CT_GetFakeSimSignature()}); }
inline void CT_SplitTwo(FSAAPI_CONTEXT& c, std::uint32_t n, std::uint32_t to) { run(c, ctSplitTwo, {n, to, CT_GetFakeSimSignature()}); }
inline void CT_MakeReadOnly(FSAAPI_CONTEXT& c, std::uint32_t n) { run(c, ctMakeReadOnly, {n}); }
inline void CT_MakeReadWrite(FSAAPI_CONTEXT& c, std::uint32_t n) { run(c, ctMakeReadWrite, {n}); }
inline void CT_Promote(FSAAPI_CONTEXT& c, std::uint32_t n) { run(c, ctPromote, {n}); }
inline void CT_ScrubContainer(FSAAPI_CONTEXT& c, std::uint32_t n) { run(c, ctScrub, {n}); }
inline void CT_Scrub2Container(FSAAPI_CONTEXT& c, std::uint32_t n) { run(c, ctScrub2, {n}); }
inline void CT_CheckContainer(FSAAPI_CONTEXT& c, std::uint32_t n) { run(c, ctCheck, {n}); }
inline void CT_Check2Container(FSAAPI_CONTEXT& c, std::uint32_t n) { run(c, ctCheck2, {n}); }
inline void CT_ClearFileSystem(FSAAPI_CONTEXT& c, std::uint32_t n) { run(c, ctClearFileSystem, {n, 64}); }
inline void CT_RestartMorph(FSAAPI_CONTEXT& c, std::uint32_t n) { run(c, ctRestartMorph, {n}); }
inline void CT_LockContainer(FSAAPI_CONTEXT& c, std::uint32_t n) { run(c, ctLock, {n}); }
inline void CT_UnlockContainer(FSAAPI_CONTEXT& c, std::uint32_t n) { run(c, ctUnlock, {n}); }
inline std::uint16_t CT_ReadUserFlags(FSAAPI_CONTEXT& c, std::uint32_t n) { return std::uint16_t(run(c, ctReadUserFlags, {n}).w3); }
inline void CT_WriteUserFlags(FSAAPI_CONTEXT& c, std::uint32_t n, std::uint16_t flags) { run(c, ctWriteUserFlags, {n, flags}); }
inline void CT_EnableRaid5(FSAAPI_CONTEXT& c, std::uint32_t n, std::uint32_t uid) { run(c, ctEnableRaid5, {n, uid}); }
inline std::uint32_t CT_GetContainerSerialNumber(FSAAPI_CONTEXT& c, std::uint32_t n) { return run(c, ctUidOfNumber, {n}).w3; }
// `which` container of the partition record: 0 the primary, 1 the secondary, 2 a further one.
inline std::uint32_t CT_GetContainerUIDFromPartition(FSAAPI_CONTEXT& c, const Partition& partition, std::uint32_t which) { return run(c, ctUidOfPartition, {which}, bytesOf(partition)).w3; }
inline void CT_GetSSMapInfo(FSAAPI_CONTEXT& c, std::uint32_t n, std::span<std::uint8_t> map384) { run(c, ctSnapshotMap, {n}, {}, map384); }

// The 28-byte command carries the container number itself.
inline void CT_UpdateCacheParms(FSAAPI_CONTEXT& c, std::span<const std::uint8_t> command28) { run(c, ctCacheSet, {}, command28); }
inline void CT_GetGlobalCacheStats(FSAAPI_CONTEXT& c, std::uint32_t which, std::span<std::uint8_t> stats) { run(c, ctCacheStat, {0, which}, {}, stats); }
inline std::uint32_t CT_CacheToss(FSAAPI_CONTEXT& c, std::uint32_t n, std::uint32_t word) { return run(c, ctCacheToss, {n, word}).w3; }
inline void CT_UpdateITPCacheSettings(FSAAPI_CONTEXT& c, std::uint32_t n, bool enable) { run(c, ctPoolReadCache, {enable ? 3u : 4u, n}); }
// These two throw their answer: RIR_STS_TESSEL_DIRTY or RIR_STS_TESSEL_CLEAN.
inline void CT_HasDirtyData(FSAAPI_CONTEXT& c) { run(c, ctPoolDirty, {11}); }
inline void CT_HasDirtyData(FSAAPI_CONTEXT& c, std::uint32_t n) { run(c, ctPoolDirtyDrive, {11, n}); }
inline void CT_GetTesselFeatures(FSAAPI_CONTEXT& c, std::span<std::uint8_t> features16) { run(c, ctPoolFeatures, {12}, {}, features16); }
inline void CT_StartTesselBgCheck(FSAAPI_CONTEXT& c) { run(c, ctPoolCheck, {14, 0xFFFFFFFF}); }
inline void CT_SetDeviceCachePolicy(FSAAPI_CONTEXT& c, std::uint32_t device, bool enable) { run(c, ctSetDeviceCache, {device, enable}); }
inline void CT_SetControllerDeviceCachePolicy(FSAAPI_CONTEXT& c, bool sata, bool sas) { run(c, ctSetControllerDeviceCache, {0, 2u * sata + sas}); }

inline std::uint32_t CT_GetPartitionTableSize(FSAAPI_CONTEXT& c) { return run(c, ctPartitionCount).result; }
inline void CT_PartitionEntryZero(FSAAPI_CONTEXT& c, std::uint32_t entry) { run(c, ctZeroPartition, {entry}); }
inline void CT_DeletePartitions(FSAAPI_CONTEXT& c, std::vector<QORIO_SEGMENT64_S> segments) { run(c, ctDeleteSegments, {std::uint32_t(segments.size())}, listBytes(segments)); }
inline void CT_SetDead(FSAAPI_CONTEXT& c, std::uint32_t n, std::uint32_t position) { run(c, ctSetDead, {n, position}); }
inline constexpr std::uint32_t mostSlices = 1024;
inline std::uint32_t CT_GetSliceCount(FSAAPI_CONTEXT& c) { return std::min(run(c, ctSliceCount).result, mostSlices); }
// False when the slice's own table cannot be read.
inline bool CT_ReadMBR(FSAAPI_CONTEXT& c, std::uint32_t slice, SliceMBR& mbr) { return run(c, ctReadMbr, {slice}, {}, bytesOf(mbr)).result == CT_RES_MBR_READ; }
inline void CT_WriteMBR(FSAAPI_CONTEXT& c, std::uint32_t slice, std::uint32_t value) { run(c, ctWriteMbr, {slice, 0, value}); }
inline bool CT_ReadData(FSAAPI_CONTEXT& c, std::span<std::uint8_t> data, std::uint32_t slice, std::uint32_t block) { return run(c, ctReadData, {slice, block}, {}, data).result == CT_RES_DATA_READ; }
inline void CT_ReadSWSector(FSAAPI_CONTEXT& c, std::uint32_t device, FSAAPI_SW_METADATA& sector) { run(c, ctReadSector, {device, 384}, {}, bytesOf(sector)); }
inline void CT_WriteSWSector(FSAAPI_CONTEXT& c, std::uint32_t device, const FSAAPI_SW_METADATA& sector) { run(c, ctWriteSector, {device, 384}, bytesOf(sector)); }
inline void CT_DeletePPIBundle(FSAAPI_CONTEXT& c, std::uint32_t puid) { run(c, ctDeletePpiBundle, {puid}); }
inline void CT_UseAutoFailover(FSAAPI_CONTEXT& c, std::uint32_t on) { run(c, ctSetAutoFailover, {on}); }
inline std::uint32_t CT_GetAutoFailover(FSAAPI_CONTEXT& c) { return run(c, ctGetAutoFailover).w3; }

inline void CT_GetSerialNumber(FSAAPI_CONTEXT& c, std::uint64_t& serial) { run(c, ctSerialNumber, {}, {}, bytesOf(serial)); }
inline void CT_ReConfig(FSAAPI_CONTEXT& c, std::uint32_t flag) { run(c, ctReConfig, {flag}); }
inline std::uint32_t CT_GetOemId(FSAAPI_CONTEXT& c) { return run(c, ctOemId).result; }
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
// The capacity in bytes; RIR_STS_CONTAINER_NOT_FOUND when there is no such drive.
std::uint64_t CT_GetContainerSize(FSAAPI_CONTEXT& c, std::uint32_t number);
// Names are cut to 16 characters.
void CT_SetName(FSAAPI_CONTEXT& c, std::uint32_t number, std::string_view name);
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

// Runs one operation on the listed slices, or on all drives. The list comes back as the firmware returns it; RIR_STS_BUFFER_TOO_SMALL when
// that is longer than the one given, which for all drives is no more than room.
void CT_QorIoPhyDevOp(FSAAPI_CONTEXT& c, std::uint8_t operation, std::vector<std::uint32_t>& slices, bool all = false);

// Whether the caches of SATA drives (bit 1) and of SAS drives (bit 0) are on.
inline std::uint32_t CT_GetControllerDeviceCachePolicy(FSAAPI_CONTEXT& c) { return run(c, ctGetControllerDeviceCache).w3 & 3; }
// Sets the write caching of a logical drive by the SSD cache: mode 1 off, 2 on, 3 policy only. 0xFFFFFFFF stands for all drives or for
// no policy.
void CT_UpdateTesselWriteCacheSettings(FSAAPI_CONTEXT& c, std::uint32_t number, std::uint32_t mode, std::uint32_t policy);
// The logical drives that the SSD cache serves, its own drive first; RIR_STS_TESSEL_LIST_TOO_LONG when there are more than `capacity`.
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
    std::uint8_t reserved1[3];
    std::uint32_t value;
};
static_assert(sizeof(_ALARM_INFO) == 8);
void CT_AlarmCmdIn(FSAAPI_CONTEXT& c, std::uint32_t command, const _ALARM_INFO& info);
void CT_AlarmCmdOut(FSAAPI_CONTEXT& c, std::uint32_t command, _ALARM_INFO& info);

// A command of the controller's own interface; RIR_STS_NOT_SUPPORTED from a controller that does not announce it.
void ownCommand(FSAAPI_CONTEXT& c, std::uint32_t number, std::uint32_t subject, std::span<const std::uint8_t> input = {},
                std::span<std::uint8_t> output = {});

// Makes the next look at what lies on the drives read the controller again.
void CT_InvalidateCache(FSAAPI_CONTEXT& c);
// The controller's lists may follow a change late, and until then the next request would go by the old ones: waits up to five seconds until
// they show it. A look that fails ends the wait.
void awaitShown(FSAAPI_CONTEXT& c, const std::function<bool()>& isShown);

// ---- Nothing in the system calls these ----

std::string CT_GetName(FSAAPI_CONTEXT& c, std::uint32_t number);
unsigned CT_GetSliceFailoverCount(FSAAPI_CONTEXT& c, std::uint32_t slice); // at most 64
bool CT_GetDeviceCachePolicy(FSAAPI_CONTEXT& c, std::uint32_t device);
// clang-format off
inline std::uint32_t CT_GetContainerDelay(FSAAPI_CONTEXT& c, std::uint32_t n) { return run(c, ctGetDelay, {n}).w3; }
inline void CT_FlushContainer(FSAAPI_CONTEXT& c, std::uint32_t n) { run(c, ctFlush, {n}); }
inline void CT_LockDrainContainer(FSAAPI_CONTEXT& c, std::uint32_t n) { run(c, ctLockDrain, {n}); }
inline void CT_OfflineContainer(FSAAPI_CONTEXT& c, std::uint32_t n) { run(c, ctOffline, {n}); }
inline void CT_Copy(FSAAPI_CONTEXT& c, std::uint32_t n, std::uint32_t to) { run(c, ctCopy, {n, to}); }
inline void CT_SetDumpContainerFlag(FSAAPI_CONTEXT& c, std::uint32_t n) { CT_WriteUserFlags(c, n, CT_ReadUserFlags(c, n) | 2); }
inline void CT_GetBadStripeInfo(FSAAPI_CONTEXT& c, std::uint32_t n, std::span<std::uint8_t> entry8) { run(c, ctBadStripes, {n}, {}, entry8); }
inline void CT_RemoveSnapshot(FSAAPI_CONTEXT& c, std::uint32_t n) { run(c, ctRemoveSnapshot, {n}); }
inline void CT_GetSnapshotInfo(FSAAPI_CONTEXT& c, std::uint32_t n, std::span<std::uint8_t> info96) { run(c, ctSnapshotInfo, {n}, {}, info96); }
// The configuration's generation: one word that every change moves on.
inline std::uint32_t CT_GetConfigAge(FSAAPI_CONTEXT& c) { return run(c, ctConfigAge).result; }
// clang-format on
