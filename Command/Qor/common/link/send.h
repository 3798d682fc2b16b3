// The one sender of container commands, which carry every operation on logical drives and many on the whole controller.
#pragma once

#include <array>
#include <cstdint>
#include <initializer_list>
#include <span>
#include <type_traits>
#include <vector>

#include "Command/Qor/common/link/numbers.h"
#include "storlib/os/rir_base.h"

struct FSAAPI_CONTEXT;

// clang-format off
// The container commands that the library sends.
enum Ct : std::uint32_t {
    CT_GET_SLICE_COUNT = 1, CT_GET_PARTITION_COUNT = 2, CT_GET_PARTITION_INFO = 3, CT_GET_CONTAINER_COUNT = 4,
    CT_GET_CONTAINER_INFO_OLD = 5, CT_WRITE_MBR = 6, CT_READ_CONFIG_AGE = 11, CT_READ_SERIAL_NUMBER = 13, CT_ZERO_PAR_ENTRY = 14,
    CT_READ_MBR = 15, CT_DESTROY_CONTAINER = 17, CT_MOVE_CONTAINER = 21, CT_UNMIRROR = 24, CT_MIRROR_DELAY = 25, CT_GEN_MIRROR = 26,
    CT_GEN_MIRROR2 = 27, CT_SPLIT = 30, CT_SPLIT2 = 31, CT_RECONFIG = 34, CT_ASSIGN_FAILOVER = 41, CT_CLEAR_FAILOVER = 42,
    CT_GET_FAILOVER_DATA = 43, CT_VOLUME_ADD = 44, CT_COPY = 48, CT_UNLOCK_CONTAINER = 49, CT_LOCK_CONTAINER = 50, CT_MAKE_READ_ONLY = 51,
    CT_MAKE_READ_WRITE = 52, CT_GET_NVLOG_ENTRY = 57, CT_GET_DELAY = 58, CT_ZERO_CONTAINER_SPACE = 59, CT_SCRUB = 61,
    CT_GET_SLICE_INFO = 63, CT_GET_SCSI_METHOD = 64, CT_PAUSE_IO = 65, CT_RELEASE_IO = 66, CT_SCRUB2 = 67, CT_PROMOTE = 71,
    CT_SET_DEAD = 72, CT_CONTAINER_OPTIONS = 73, CT_CONTINUE_DATA = 83, CT_STOP_DATA = 84, CT_GET_PARTITION_TABLE = 85,
    CT_GET_DISK_PARTITIONS = 86, CT_GET_MISC_STATUS = 87, CT_READ_DATA = 90, CT_ADD_LEVEL = 98, CT_MAKE_SNAPSHOT = 104,
    CT_REMOVE_SNAPSHOT = 105, CT_WRITE_USER_FLAGS = 106, CT_READ_USER_FLAGS = 107, CT_GEN_MORPH = 109, CT_GET_SNAPSHOT_INFO = 110,
    CT_CACHE_SET = 111, CT_CACHE_STAT = 112, CT_ENABLE_RAID5 = 120, CT_CREATE_CONTAINER_OLD = 124, CT_READ_NAME = 130,
    CT_WRITE_NAME = 131, CT_TOSS_CACHE = 132, CT_LOCK_DRAINIO = 133, CT_CONTAINER_OFFLINE = 134, CT_SCRUB_NOFIX = 141,
    CT_SCRUB2_NOFIX = 142, CT_FLUSH = 143, CT_RESTART_MORPH = 149, CT_COMMIT_CONFIG = 152, CT_CONTAINER_EXISTS = 153,
    CT_GET_SLICE_FROM_DEVT = 154, CT_OPEN_READ_WRITE = 155, CT_CID_TO_32BITS_UID = 165, CT_PAR_TO_32BITS_UID = 167,
    CT_SET_FAILOVER_OPTION = 168, CT_GET_FAILOVER_OPTION = 169, CT_CREATE_VOLUME_SET = 171, CT_CREATE_STRIPE_SET = 172,
    CT_VERIFY_CONTAINER = 173, CT_GET_CONTAINER_OPTION = 175, CT_GET_CONTAINER_INFO = 178, CT_CREATE_CONTAINER = 179,
    CT_GET_LOG_SIZE = 189, CT_ALARM_GET_STATE = 190, CT_ALARM_SET_STATE = 191, CT_ALARM_ON_OFF = 192, CT_GET_EE_OEM_ID = 193,
    CT_GET_PPI_ENTRIES = 196, CT_DELETE_PPI_BUNDLE = 197, CT_GET_PARTITION_TABLE_2 = 198, CT_GET_PARTITION_INFO_2 = 199,
    CT_GET_DISK_PARTITIONS_2 = 200, CT_CLEAR_PPI_TABLE = 202, CT_SET_DEVICE_CACHE_POLICY = 203, CT_GET_DEVICE_CACHE_POLICY = 204,
    CT_SET_VERIFY_DELAY = 205, CT_GET_VERIFY_DELAY = 206, CT_READ_SW_SECTOR = 208, CT_WRITE_SW_SECTOR = 209,
    CT_GET_PARTITION_TABLE_500 = 212, CT_GET_PARTITION_INFO_500 = 213, CT_GET_DISK_PARTITIONS_500 = 214, CT_COPYBACK_ENABLE = 216,
    CT_CONTAINER_OPTIONS_500 = 217, CT_GET_RAID6_OPTIONS_500 = 219, CT_GET_SS_MAP_INFO = 220, CT_CREATE_CONTAINER_64 = 221,
    CT_ENABLE_RAID_ENHANCED = 224, CT_GET_BST_INFO = 227, CT_GET_CONTAINER_LIST = 229, CT_GET_HIST_LOG_SIZE = 231,
    CT_GET_HIST_LOG_ENTRY = 232, CT_GET_LOGDEV_INFO = 234, CT_CREATE_LOGICAL_DRIVE = 237, CT_SET_CONTROLLER_DEVICE_CACHE_POLICY = 238,
    CT_GET_CONTROLLER_DEVICE_CACHE_POLICY = 239, CT_CREATE_JBOD = 242, CT_DELETE_JBOD = 243, CT_PM_CONFIGURATION = 246,
    CT_GET_PHYDEV_LIST = 247, CT_GET_PHYDEV_INFO = 248, CT_GET_LOGDEV_SEGMENT64_LIST = 249, CT_DELETE_SEGMENTS = 250,
    CT_PHYDEV_OPERATION = 251, CT_GEN_MORPH64 = 252, CT_ITP_SUPPORT_RRC_POOL = 254, CT_SET_WEAROUT_PARAMS = 257, CT_SMART_HISTORY = 263,
    CT_DELETE_CONTAINERS = 264, CT_OWN = 1000,
};

// The first payload word of a container command.
enum VmCommand : std::uint32_t {
    VM_ContainerConfig = 2, VM_Ioctl = 3, VM_EnclosureMgt = 12, VM_DrvErrTblLog = 21, VM_SasNvsramAccess = 23,
    VM_GetDynAdapProps = 25, VM_SetDynAdapProps = 26,
};
// clang-format on

// Parameter words 0 to 2 of a container command.
struct Params {
    std::uint32_t p0 = 0, p1 = 0, p2 = 0;
};

// The answer to a container command. The result is not judged: what it means is the command's business.
struct CtReply {
    std::uint32_t result = 0, w3 = 0, w4 = 0, w5 = 0;
};

// How much one FIB carries. A controller takes large FIBs, or ordinary ones only.
struct FibLimits {
    std::uint32_t fib, payload, input, enclosureData;
};
FibLimits fibLimits(const FSAAPI_CONTEXT& c);

// The bytes of a list of records, as `bytesOf` gives those of one record.
template <class T>
std::span<std::uint8_t> listBytes(std::vector<T>& list) {
    static_assert(std::is_trivially_copyable_v<T>);
    return {reinterpret_cast<std::uint8_t*>(list.data()), list.size() * sizeof(T)};
}

// Sends a container command and fetches its whole answer, in several pieces where the firmware hands it out so. Throws the transport's
// status, RIR_STS_BAD_PACKET or RIR_STS_NO_DEVICE_LOG_ENTRY when the firmware refuses the packet, RIR_STS_WRONG_RESPONSE for an answer to
// another command.
CtReply CT_SendReceiveFIB(FSAAPI_CONTEXT& c, std::uint32_t command, Params params = {}, std::span<const std::uint8_t> input = {},
                          std::span<std::uint8_t> output = {}, VmCommand vmCommand = VM_ContainerConfig);

// Takes the output out of a first answer that the caller already has, and fetches what is missing. `payload` is that answer from its
// status word on, `capacity` the reply capacity that was asked for with it.
CtReply ctFetch(FSAAPI_CONTEXT& c, std::span<const std::uint8_t> payload, std::span<std::uint8_t> output);

// Sends a command of the SMART history log; `words` are words 2 to 7 of request and answer.
void CT_SendReceiveHistBufferFIB(FSAAPI_CONTEXT& c, std::uint32_t command, std::array<std::uint32_t, 6>& words,
                                 std::span<std::uint8_t> output = {}, VmCommand vmCommand = VM_ContainerConfig);

// One firmware result and the status that it means. An empty place holds -1, which no 32-bit result equals.
struct Outcome {
    std::int64_t result = -1;
    RIR_STATUS status = RIR_STS_SUCCESS;
};

// The status of a firmware result by such a list.
constexpr RIR_STATUS judge(std::uint32_t result, std::span<const Outcome> outcomes, RIR_STATUS otherwise) {
    for (const Outcome& known : outcomes) {
        if (known.result == result) return known.status;
    }
    return otherwise;
}
constexpr RIR_STATUS judge(std::uint32_t result, std::initializer_list<Outcome> outcomes, RIR_STATUS otherwise) {
    return judge(result, std::span(outcomes.begin(), outcomes.size()), otherwise);
}

// The same for numbers that are no statuses: from one numbering into another.
struct NumberPair {
    std::uint32_t from;
    std::uint32_t to;
};
constexpr std::uint32_t lookUp(std::uint32_t number, std::span<const NumberPair> pairs, std::uint32_t otherwise) {
    for (const NumberPair& pair : pairs) {
        if (pair.from == number) return pair.to;
    }
    return otherwise;
}
constexpr std::uint32_t lookUp(std::uint32_t number, std::initializer_list<NumberPair> pairs, std::uint32_t otherwise) {
    return lookUp(number, std::span(pairs.begin(), pairs.size()), otherwise);
}
