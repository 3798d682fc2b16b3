// The firmware's vocabulary: how it answers, and how it numbers the layouts of logical drives. A number that stands in one row of a table
// only, beside what it means, has no name here.
#pragma once

#include <cstdint>

// ---- Answers ----

// Word 0 of the reply to a container FIB: whether the firmware took the request at all.
enum FibStatus : std::uint32_t {
    ST_OK = 0,
    ST_IO = 5,
    ST_EXIST = 17,
    ST_INVAL = 22,
    ST_BADHANDLE = 10001,
    ST_NOTSUPP = 10004,
    ST_DEVICE_CONFIGURED = 10012,
    ST_NO_LOG_ENTRY = 10013,
    ST_BAD_PROFILE = 10014,
    ST_OUT_OF_RANGE = 10015,
    ST_BAD_TUNABLE = 10016,
    ST_WRONG_PASSWORD = 10017,
};

// Word 2 of the reply to a container command. Most commands have a success of their own.
enum CtResult : std::uint32_t {
    CT_RES_ZERO = 0, // no answer; but the success of the two commands that set a delay
    CT_RES_LOCKED = 3,
    CT_RES_VOLUME_MADE = 7,
    CT_RES_LOCK_TAKEN = 11,
    CT_RES_NO_CONTAINER = 12,
    CT_RES_LOCK_RELEASED = 13,
    CT_RES_COPY_STARTED = 24,
    CT_RES_MIRROR_MADE = 37,
    CT_RES_DESTROYED = 59,
    CT_RES_MOVE_NO_SOURCE = 60,
    CT_RES_MOVE_INVALID = 61,
    CT_RES_MOVED = 64,
    CT_RES_PARTITION_READ = 68,
    CT_RES_FAILOVER_CHANGED = 82,
    CT_RES_FAILOVER_READ = 86,
    CT_RES_UNMIRRORED = 89,
    CT_RES_VOLUME_GROWN = 131,
    CT_RES_MBR_READ = 132,
    CT_RES_SPLIT = 134,
    CT_RES_ACCESS_CHANGED = 141,
    CT_RES_LOG_ENTRY_READ = 150,
    CT_RES_NO_LOG_ENTRY = 151,
    CT_RES_DELAY_READ = 152,
    CT_RES_FILE_SYSTEM_ERASED = 153,
    CT_RES_ERASE_INVALID = 154,
    CT_RES_CLEAR_STARTED = 159,
    CT_RES_CLEAR_NO_MEMORY = 161,
    CT_RES_SCRUB_STARTED = 163,
    CT_RES_SCRUB_NO_MEMORY = 166,
    CT_RES_SCRUB_NOT_ALLOWED = 167,
    CT_RES_SCRUB_INVALID = 168,
    CT_RES_SCRUB_DONE = 169,
    CT_RES_PAUSED = 173,
    CT_RES_RELEASED = 174,
    CT_RES_RELEASED_AND_CHANGED = 175, // the configuration changed during the pause
    CT_RES_SCRUB_WRONG_STATE = 176,
    CT_RES_PROMOTED = 186,
    CT_RES_SET_DEAD = 190,
    CT_RES_OPTIONS_READ = 192,
    CT_RES_NOT_FOUND = 194,
    CT_RES_TRANSFER_ENDED = 198,
    CT_RES_FIRST_PIECE_HERE = 200, // of an answer that no FIB holds
    CT_RES_PIECES_FOLLOW = 201,
    CT_RES_TABLE_READ = 202,
    CT_RES_DISK_TABLE_READ = 204,
    CT_RES_MISC_STATUS_READ = 205,
    CT_RES_DATA_READ = 208,
    CT_RES_LEVEL_ADDED = 216,
    CT_RES_OK = 218,
    CT_RES_BAD_ARGUMENT = 219, // mostly: no such drive
    CT_RES_REFUSED = 226,
    CT_RES_SNAPSHOT_MADE = 232,
    CT_RES_SNAPSHOT_REMOVED = 234,
    CT_RES_USER_FLAGS_WRITTEN = 236,
    CT_RES_USER_FLAGS_READ = 237,
    CT_RES_MORPH_FAILED = 251,
    CT_RES_MORPH_STARTED = 253,
    CT_RES_MORPH_BAD_STRIPE = 255,
    CT_RES_MORPH_BAD_CONTAINER = 256,
    CT_RES_MORPH_TOO_SMALL = 257,
    CT_RES_MORPH_BAD_TYPE = 258,
    CT_RES_MORPH_CONFLICT = 259,
    CT_RES_MORPH_NO_MEMORY = 260,
    CT_RES_MORPH_NOT_SUPPORTED = 261,
    CT_RES_SNAPSHOT_INFO_READ = 262,
    CT_RES_CACHE_SET = 264,
    CT_RES_ENABLED = 287,
    CT_RES_CREATED = 297,
    CT_RES_DRAINED = 308,
    CT_RES_OFFLINE = 309,
    CT_RES_FLUSHED = 314,
    CT_RES_STRIPE_MADE = 322,
    CT_RES_MORPH_NO_SPACE = 331,
    CT_RES_MORPH_BAD_CONFIGURATION = 332,
    CT_RES_DEVICE_FAILURE = 350,
    CT_RES_DEVICE_FAILURE_2 = 351,
    CT_RES_EVENT_LOG_EMPTY = 366,
    CT_RES_OBSOLETE_METADATA = 389,
    CT_RES_AGE_CHANGED = 390,
    CT_RES_FORCE_NOT_FOUND = 393,
    CT_RES_ALREADY_ONLINE = 395,
    CT_RES_JBOD_CREATED = 403,
    CT_RES_JBOD_DELETED = 405,
    CT_RES_READ_CACHE_NOT_ENABLED = 410,
    CT_RES_READ_CACHE_NOT_DISABLED = 412,
    CT_RES_WRITE_CACHE_NOT_ENABLED = 414,
    CT_RES_WRITE_CACHE_NOT_DISABLED = 416,
    CT_RES_POLICY_NOT_SET = 418,
    CT_RES_POOL_NOT_ADDED = 420,
    CT_RES_POOL_NOT_REMOVED = 422,
    CT_RES_POOL_ADD_DIRTY = 426,
    CT_RES_POOL_REMOVE_DIRTY = 427,
    CT_RES_DIRTY = 428,
    CT_RES_CLEAN = 429,
    CT_RES_NO_TESSEL = 431,
    CT_RES_RESCAN_RUNNING = 432,
};

// ---- Layouts ----

// In partitions and in the classic command set.
enum FirmwareType : std::uint32_t {
    FW_TYPE_NONE = 0,
    FW_TYPE_VOLUME = 1,
    FW_TYPE_MIRROR = 2,
    FW_TYPE_STRIPE = 3,
    FW_TYPE_RAID5 = 4,
    FW_TYPE_SNAPSHOT_RW = 5,
    FW_TYPE_SNAPSHOT_RO = 6,
    FW_TYPE_MORPH = 7,
    FW_TYPE_PASS_THROUGH = 8, // a whole drive, which may begin at sector 0
    FW_TYPE_RAID10 = 10,
    FW_TYPE_STRIPE_OF_STRIPES = 11,
    FW_TYPE_VOLUME_OF_MIRRORS = 12,
    FW_TYPE_RAID50 = 14,
    FW_TYPE_RAID5EE = 15,
    FW_TYPE_RAID1E = 17,
    FW_TYPE_RAID6 = 18,
    FW_TYPE_RAID60 = 19,
};
// Types that go on without one of their drives.
constexpr bool isMirror(std::uint32_t type) { return type == FW_TYPE_MIRROR || type == FW_TYPE_RAID1E; }
constexpr bool hasParity(std::uint32_t type) { return type == FW_TYPE_RAID5 || type == FW_TYPE_RAID5EE || type == FW_TYPE_RAID6; }
constexpr bool isRedundant(std::uint32_t type) { return isMirror(type) || hasParity(type); }

// In the newer command set. The record of an offline drive has a FirmwareType in the same place.
enum QorIoRaidType : std::uint32_t {
    QORIO_RAID_VOLUME = 0, // of logical drives
    QORIO_VOLUME = 1,
    QORIO_RAID0 = 2,
    QORIO_RAID1 = 3,
    QORIO_RAID10 = 4,
    QORIO_RAID1E = 5,
    QORIO_RAID5 = 7,
    QORIO_RAID50 = 8,
    QORIO_RAID5EE = 9,
    QORIO_RAID6 = 11,
    QORIO_RAID60 = 12,
    QORIO_RAID6_RS = 13, // with Reed-Solomon parity
    QORIO_RAID60_RS = 14,
};
