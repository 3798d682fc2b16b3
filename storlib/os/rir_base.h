// What the controller API and the Linux layer under it have in common: statuses, open modes, the FIB that carries
// every firmware command, and the address of a physical device.
#pragma once

#include <array>
#include <bit>
#include <cstdint>
#include <cstring>
#include <span>
#include <string>
#include <type_traits>
#include <vector>

static_assert(std::endian::native == std::endian::little, "controller records are little-endian");

// 1 is success. Inside the API a failure is thrown as a value of this type; the entry point returns it.
enum RIR_STATUS : std::uint32_t {
    RIR_STS_SUCCESS = 1,
    RIR_STS_NO_SUCH_ADAPTER = 3,
    RIR_STS_NO_MORE_ADAPTERS = 4,
    RIR_STS_BUFFER_TOO_SMALL = 5,
    RIR_STS_GENERAL_FAILURE = 6,
    RIR_STS_BAD_PARAMETER = 7,
    RIR_STS_INVALID_ADAPTER_NAME = 8,
    RIR_STS_INVALID_HANDLE = 9,
    RIR_STS_NO_MORE_DEVICES = 10,
    RIR_STS_CONTAINER_NOT_FOUND = 11,
    RIR_STS_DEVICE_NOT_FOUND = 12,
    RIR_STS_NOT_SUPPORTED = 31,
    RIR_STS_NOT_IMPLEMENTED = 66,
    RIR_STS_SCSI_TOO_LARGE = 71,
    RIR_STS_SCSI_FAILED = 72,
    RIR_STS_NO_HANDLE = 73,
    RIR_STS_APPLICATION_TOO_OLD = 82,
    RIR_STS_FIRMWARE_TOO_OLD = 85,
    RIR_STS_MINIPORT_DRV_TOO_NEW = 87,
    RIR_STS_FIRMWARE_TOO_NEW = 88,
    RIR_STS_OUT_OF_MEMORY = 91,
    RIR_STS_NOT_READ_WRITE = 122,
    RIR_STS_NOT_READ_ONLY = 123,
    RIR_STS_NOT_LOW_LEVEL = 124,
    RIR_STS_PAUSED = 129,
    RIR_STS_OPENED_READ_WRITE = 134,
    RIR_STS_DISK_IN_USE = 137,
    RIR_STS_NO_RESET_FILE = 162,
    RIR_STS_ADAPTER_NAME_TOO_LONG = 233,
    RIR_STS_DOMAIN_TWICE = 234,
    RIR_STS_ADAPTER_PAUSED = 301,
    RIR_STS_NO_EVENT = 336,
    RIR_STS_UX_INVALID_ADAPTER_TYPE = 473,
    RIR_STS_UX_LOCK_OPEN_FAILED = 475,
    RIR_STS_UX_LOCK_CLOSE_FAILED = 476,
    RIR_STS_UX_LOCK_CREATE_FAILED = 477,
    RIR_STS_UX_LOCK_FCNTL_FAILED = 478,
    RIR_STS_UX_IOCTL_FAILED = 479,
    RIR_STS_UX_DISK_OPEN = 480,
    RIR_STS_UX_AUTH_REQUIRED = 484,
    RIR_STS_UX_MUTEX_CREATE = 485,
    RIR_STS_UX_MUTEX_GET_LOCK = 486,
    RIR_STS_UX_MUTEX_RELEASE = 487,
    RIR_STS_UX_MUTEX_DESTROY = 488,
    RIR_STS_UX_SEMA_CREATE = 489,
    RIR_STS_UX_SEMA_WAIT = 490,
    RIR_STS_UX_SEMA_POST = 491,
    RIR_STS_UX_SEMA_DESTROY = 492,
    RIR_STS_UX_THREAD_CREATE = 493,
    RIR_STS_UX_DEBUG_FILE = 502,
    RIR_STS_NOT_AVAILABLE = 514,
    RIR_STS_EVENTS_LOST = 611,
    RIR_STS_NO_DEVICES = 619,
};

// Any status by its number: rirStatus(146).
constexpr RIR_STATUS rirStatus(std::uint32_t number) { return static_cast<RIR_STATUS>(number); }

// Throws every status but success.
inline void must(RIR_STATUS result) {
    if (result != RIR_STS_SUCCESS) throw result;
}

// Runs `body` and returns the status that it throws, or success.
template <class Body>
RIR_STATUS attempt(Body&& body) {
    try {
        body();
        return RIR_STS_SUCCESS;
    } catch (RIR_STATUS failure) {
        return failure;
    }
}

enum RIR_ACCESS : std::uint32_t {
    RIR_ACC_READ_ONLY = 0,
    RIR_ACC_READ_WRITE = 1,
    RIR_ACC_LL_READ_ONLY = 2,
    RIR_ACC_LL_READ_WRITE = 3,
    RIR_ACC_SNAPSHOT = 4,
    RIR_ACC_LL_SNAPSHOT = 5,
    RIR_ACC_UTILITY = 6,
    RIR_ACC_UNKNOWN = 7,
};

// The value of type T at byte `offset` of a record; a place outside the record is a buffer that is too small.
template <class T>
T take(std::span<const std::uint8_t> bytes, std::size_t offset = 0) {
    static_assert(std::is_trivially_copyable_v<T>);
    if (offset > bytes.size() || sizeof(T) > bytes.size() - offset) throw RIR_STS_BUFFER_TOO_SMALL;
    std::remove_const_t<T> value;
    std::memcpy(&value, bytes.data() + offset, sizeof value);
    return value;
}

template <class T>
void put(std::span<std::uint8_t> bytes, std::size_t offset, const T& value) {
    static_assert(std::is_trivially_copyable_v<T>);
    if (offset > bytes.size() || sizeof(T) > bytes.size() - offset) throw RIR_STS_BUFFER_TOO_SMALL;
    std::memcpy(bytes.data() + offset, &value, sizeof value);
}

// The bytes of a plain record, for functions that take a span.
template <class T>
std::span<const std::uint8_t> bytesOf(const T& record) {
    static_assert(std::is_trivially_copyable_v<T>);
    return {reinterpret_cast<const std::uint8_t*>(&record), sizeof record};
}

template <class T>
std::span<std::uint8_t> bytesOf(T& record) {
    static_assert(std::is_trivially_copyable_v<T>);
    return {reinterpret_cast<std::uint8_t*>(&record), sizeof record};
}

inline constexpr std::uint32_t fibSize = 512;       // of an ordinary FIB, header included
inline constexpr std::uint32_t largeFibSize = 2048; // the largest that a controller takes
inline constexpr std::uint32_t fibHeaderSize = 32;

// One firmware command and, after it was sent, its reply. Always room for the largest; `send` names the size that travels.
struct _FIB {
    std::uint32_t state = 0x21;
    std::uint16_t command = 0;
    std::uint8_t structType = 1;
    std::uint8_t reserved = 0;
    std::uint16_t size = 0;     // payload bytes meant for the firmware
    std::uint16_t sentSize = 0; // of the whole buffer, set by the transport
    std::array<std::uint32_t, 5> driverWords{};
    std::array<std::uint8_t, largeFibSize - fibHeaderSize> payload{};

    _FIB() = default;
    explicit _FIB(std::uint16_t fibCommand, std::uint16_t payloadSize = 4) : command(fibCommand), size(payloadSize) {}

    std::uint32_t word(std::size_t n) const { return take<std::uint32_t>(payload, 4 * n); }
    void word(std::size_t n, std::uint32_t value) { put(std::span<std::uint8_t>(payload), 4 * n, value); }
};
static_assert(sizeof(_FIB) == largeFibSize && offsetof(_FIB, payload) == fibHeaderSize);

// Where a physical device is. Devices with `byLocation` are addressed by the second triple.
struct RIR_STORAGE_DEVICE {
    std::uint32_t kind = 0;
    std::uint32_t byLocation = 0;
    std::uint32_t bus = 0;
    std::uint32_t target = 0;
    std::uint32_t lun = 0;
    std::uint32_t locationChannel = 0;
    std::uint32_t locationTarget = 0;
    std::uint32_t locationLun = 0;
    std::array<std::uint32_t, 4> reserved{};
    std::uint32_t controllerSerial = 0;

    bool operator==(const RIR_STORAGE_DEVICE&) const = default;
};
static_assert(sizeof(RIR_STORAGE_DEVICE) == 52);

struct RirRevision {
    std::uint32_t external = 0;
    std::uint32_t build = 0;
};

// Names of the protocol's numbers, for traces and dumps; constant texts (faux_names.cpp).
const char* RIR_API_XLATE_FIB_CMD(int command);
const char* RIR_API_XLATE_CT_SUBCMD(int subcommand);
const char* RIR_API_XLATE_CT_RESULTS(int status);
const char* RIR_API_XLATE_CTVM_SUBCMD(int command);
const char* RIR_API_XLATE_IOCTL_SUBCMD(int subcommand);
const char* RIR_API_XLATE_EM_CMD(int command);
const char* RIR_API_XLATE_EM_SUBCMD(int subcommand);
const char* RIR_API_XLATE_CL_SUBCMD(int subcommand);
const char* RIR_API_XLATE_CL_RESULTS(int status);
const char* RIR_API_XLATE_AIF_SUBCMD(int command);
const char* RIR_API_XLATE_AIF_RESULTS(int result);
