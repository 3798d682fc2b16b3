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

#include "storlib/os/rir_status.h"

static_assert(std::endian::native == std::endian::little, "controller records are little-endian");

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

// The same for a request that the controller may refuse. That it got no answer is no refusal.
template <class Body>
RIR_STATUS mayRefuse(Body&& body) {
    const RIR_STATUS status = attempt(body);
    if (status == RIR_STS_UX_IOCTL_FAILED) throw status;
    return status;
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
inline constexpr std::uint16_t fibPayloadSize = fibSize - fibHeaderSize; // of an ordinary FIB

// What a FIB asks for.
enum FibCommand : std::uint16_t {
    FIB_FILE_SYSTEM = 300,
    FIB_CONTAINER = 500,
    FIB_CLUSTER = 550,
    FIB_AIF_REQUEST = 700,
    FIB_CHECK_REVISION = 701,
    FIB_ADAPTER_INFO = 703,
    FIB_IS_ADAPTER_PAUSED = 704,
    FIB_SEND_HOST_TIME = 705,
    FIB_SUPPLEMENT_INFO = 706,
    FIB_SUPPLEMENT_INFO_EXT = 707,
    FIB_CONNECTOR_MAP = 708,
    FIB_ONLINE_DIAGNOSTIC = 800,
    FIB_ENVIRONMENT_INFO = 803,
    FIB_EVENT_LOG = 900,
    FIB_RESET_EVENT_LOG = 901,
    FIB_MANUFACTURING_SERIAL = 906,
    FIB_LARGE_TRANSFER = 907,
    FIB_CPLD = 913,
    FIB_HOST_BUS_INFO = 916,
};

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
