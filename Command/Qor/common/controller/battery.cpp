// The battery behind the write cache, and the memory that it keeps.
#include <algorithm>
#include <array>
#include <cstring>

#include "Command/Qor/common/link/commands.h"
#include "Command/Qor/common/link/entry.h"
#include "Command/Qor/common/link/fib.h"
#include "Command/Qor/common/logical/cache.h"
#include "Command/Qor/common/physical/scsi.h"

namespace {

// ---- Memory ----

enum NvramRequest : std::uint32_t { readStatus = 1, startRecondition = 10 };

// Memory state and battery state as the firmware numbers them.
std::array<std::uint32_t, 2> sendNvram(FSAAPI_CONTEXT& c, NvramRequest request) {
    constexpr std::uint16_t requestSize = 56;
    constexpr std::uint32_t nvramCommand = 30;
    _FIB fib(FIB_FILE_SYSTEM, requestSize);
    fib.word(0, nvramCommand);
    fib.word(1, request);
    RirInternalSendReceiveFib(c, fib);
    if (fib.word(0) != 0) {
        RirDebugPrintf("RirNvram: Bad response Status = %d\n", fib.word(0));
        throw RIR_STS_NVRAM_FAILED;
    }
    if (fib.word(1) != 0) {
        RirDebugPrintf("RirNvram: Bad NVRAM Command status = %d\n", fib.word(1));
        throw RIR_STS_RECONDITION_REFUSED;
    }
    return {fib.word(2), fib.word(3)};
}

void readNvram(FSAAPI_CONTEXT& c, RIR_NVRAM_INFO& info) {
    constexpr std::uint32_t holdsData = 2, lastState = 4;
    bool orphans = false;
    mayRefuse([&] { orphans = RirAreThereOphanRawBuffers(c, false); }); // a controller without these statistics still has a battery
    const auto [memory, battery] = sendNvram(c, readStatus);
    info.nvramState = orphans ? holdsData : std::min(memory, lastState);
    info.batteryState = lookUp(battery, {{1, 2}, {3, 3}, {4, 1}}, 0);
    std::ranges::fill(info.words, 0);
}

void NVRAM_NewBattery(FSAAPI_CONTEXT& c, std::uint32_t battery) {
    const RirApiEntryExit trace("NVRAM_NewBattery");
    constexpr std::uint32_t newBattery = 0xF0000;
    auto value = std::uint16_t(battery);
    if (attempt([&] { SCSI_sendfib(c, 0, newBattery, bytesOf(value), nvramAndBattery); }) != RIR_STS_SUCCESS)
        throw RIR_STS_BATTERY_UPDATE_FAILED;
}

// ---- Battery ----

#pragma pack(push, 4)
struct BatteryStatus {
    std::uint8_t flags[3];
    std::uint8_t reserved3;
    std::uint32_t lastRecondition;
    std::uint16_t temperature;
    std::uint16_t voltage;
    std::uint16_t current;
    std::uint16_t designCapacity;
    std::uint16_t fullCapacity;
    std::uint16_t remainingCapacity;
    std::uint8_t bytes20[2];
    std::uint16_t known; // a bit for each value
};
struct ExtendedBattery {
    std::uint32_t known;
    std::uint16_t half4;
    std::uint16_t remainingCapacity;
    std::uint16_t fullCapacity;
    std::uint16_t designCapacity;
    std::uint16_t current;
    std::uint16_t reserved14;
    std::uint32_t nextRecondition;
    std::uint32_t lastRecondition;
    std::uint16_t temperature;
    std::uint16_t reserved26;
    std::uint32_t status;
    std::uint8_t bytes32[2];
    std::uint8_t bytes34[2];
    std::uint16_t half36;
    std::uint16_t voltage;
    std::uint16_t halves40[4];
    std::uint16_t halves48[4];

    static constexpr std::uint32_t knowsReadiness = 0x20000, isReady = 0x80; // in `known`, in `status`
    bool has(std::uint32_t bit) const { return (known & bit) != 0; }
    bool withdrawn() const { return has(knowsReadiness) && !(status & isReady); } // its measurements do not count
};
#pragma pack(pop)
static_assert(sizeof(BatteryStatus) == 24 && offsetof(BatteryStatus, temperature) == 8 && offsetof(BatteryStatus, known) == 22);
static_assert(sizeof(ExtendedBattery) == 56 && offsetof(ExtendedBattery, nextRecondition) == 16);
static_assert(offsetof(ExtendedBattery, status) == 28 && offsetof(ExtendedBattery, voltage) == 38);

using namespace rirBattery;

enum BatteryCommand : std::uint32_t { getBatteryStatus = 0x30000, getNextRecondition = 0xA0000, getExtendedBattery = 0x700000 };

void sendBattery(FSAAPI_CONTEXT& c, std::uint32_t command, std::span<std::uint8_t> reply) {
    SCSI_sendfib(c, 0, command, reply, nvramAndBattery);
}

// Takes a value over and marks it as valid.
template <class T, class U>
void fill(RIR_BATTERY_INFO& info, bool known, std::uint32_t valid, T& to, const U& from) {
    static_assert(sizeof to == sizeof from);
    if (!known) return;
    info.valid |= valid;
    std::memcpy(&to, &from, sizeof to);
}

void basicBattery(FSAAPI_CONTEXT& c, const BatteryStatus& status, bool whole, RIR_BATTERY_INFO& info) {
    const auto known = [&](std::uint32_t bit) { return (status.known & bit) != 0; };
    if (known(0x1)) {
        info.valid |= present;
        if (status.flags[0]) info.status |= 0x1;
    }
    if (known(0x2) && status.flags[1]) info.status |= 0x8;
    if (known(0x4) && status.flags[2]) {
        info.valid |= recondition;
        info.status |= 0x10;
    }
    std::uint32_t next = 0;
    const bool hasNext = known(0x8) && attempt([&] { sendBattery(c, getNextRecondition, bytesOf(next)); }) == RIR_STS_SUCCESS;
    fill(info, hasNext, recondition | dates, info.nextRecondition, next);
    fill(info, known(0x40) && whole, voltage, info.voltage, status.voltage);
    fill(info, known(0x10), recondition | dates, info.lastRecondition, status.lastRecondition);
    fill(info, known(0x20), temperature, info.temperature, status.temperature);
    fill(info, known(0x80), current, info.current, status.current);
    fill(info, known(0x100), designCapacity, info.designCapacity, status.designCapacity);
    fill(info, known(0x200), fullCapacity, info.fullCapacity, status.fullCapacity);
    fill(info, known(0x400), remainingCapacity, info.remainingCapacity, status.remainingCapacity);
    fill(info, known(0x800), bytes36, info.bytes36[0], status.bytes20[0]);
    fill(info, known(0x1000), bytes36, info.bytes36[1], status.bytes20[1]);
}

// A validity bit that stands for a bit of the status as well.
void statusBit(RIR_BATTERY_INFO& info, const ExtendedBattery& reply, std::uint32_t valid, std::uint32_t bit) {
    if (!reply.has(valid)) return;
    info.valid |= valid;
    info.status |= reply.status & bit;
}

void fillFirstPart(const ExtendedBattery& reply, RIR_BATTERY_INFO& info) {
    statusBit(info, reply, present, 0xF000020F);
    statusBit(info, reply, 0x1000, 0x20);
    statusBit(info, reply, recondition, 0x10);
    fill(info, reply.has(recondition), dates, info.nextRecondition, reply.nextRecondition);
    fill(info, reply.has(recondition), dates, info.lastRecondition, reply.lastRecondition);
    fill(info, reply.has(half26), half26, info.half26, reply.half4);
    fill(info, reply.has(temperature), temperature, info.temperature, reply.temperature);
    fill(info, reply.has(current), current, info.current, reply.current);
    fill(info, reply.has(designCapacity), designCapacity, info.designCapacity, reply.designCapacity);
    fill(info, reply.has(fullCapacity), fullCapacity, info.fullCapacity, reply.fullCapacity);
    fill(info, reply.has(remainingCapacity), remainingCapacity, info.remainingCapacity, reply.remainingCapacity);
    fill(info, reply.has(bytes36), bytes36, info.bytes36, reply.bytes32);
    fill(info, reply.has(bytes38), bytes38, info.bytes38, reply.bytes34);
    statusBit(info, reply, ExtendedBattery::knowsReadiness, ExtendedBattery::isReady);
    if (reply.withdrawn()) {
        info.valid &= ~(remainingCapacity | fullCapacity | designCapacity);
        info.status &= ~0x820;
    }
}

void fillRest(const ExtendedBattery& reply, RIR_BATTERY_INFO& info) {
    statusBit(info, reply, 0x2000, 0x40);
    fill(info, reply.has(0x4000), voltage, info.voltage, reply.voltage);
    fill(info, reply.has(0x8000), half40, info.half40, reply.half36);
    fill(info, reply.has(0x8000), halves44, info.halves44, reply.halves40);
    fill(info, reply.has(halves52), halves52, info.halves52, reply.halves48);
    if (reply.withdrawn()) {
        info.valid &= ~(halves44 | half40 | voltage | halves52);
        info.status &= ~0x40;
    }
}

void extendedBattery(FSAAPI_CONTEXT& c, bool whole, RIR_BATTERY_INFO& info) {
    ExtendedBattery reply{};
    sendBattery(c, getExtendedBattery, bytesOf(reply));
    if (!reply.has(present)) return;
    fillFirstPart(reply, info);
    if (whole) fillRest(reply, info);
}

} // namespace

RIR_STATUS RirNvram(void* handle, std::uint32_t operation, RIR_NVRAM_INFO* info) {
    return entry<Gate::Read>("RirNvram", handle, [&](FSAAPI_CONTEXT& c) {
        enum Operation : std::uint32_t { read = 0, releaseOrphans = 1, recondition = 2, batteryReplaced = 3 };
        constexpr std::uint32_t withoutReplacement = 18; // OEM
        if (operation > batteryReplaced) throw RIR_STS_INVALID_OPERATION;
        if (operation != read) checkMode(c, Gate::Write);
        if ((operation == read || operation == batteryReplaced) && !info) throw RIR_STS_BAD_PARAMETER;
        switch (operation) {
            case read:
                return readNvram(c, *info);
            case releaseOrphans:
                RirAreThereOphanRawBuffers(c, true);
                return;
            case recondition:
                if (c.option(OPT_MANAGED_BATTERY)) throw RIR_STS_RECONDITION_NOT_SUPPORTED;
                sendNvram(c, startRecondition);
                return;
            default:
                if (c.option(OPT_MANAGED_BATTERY) && c.info.rirOemId == withoutReplacement) throw RIR_STS_BATTERY_REPLACE_NOT_SUPPORTED;
                NVRAM_NewBattery(c, info->newBattery);
        }
    });
}

RIR_STATUS RirBattery(void* handle, std::uint32_t operation, RIR_BATTERY_INFO* info) {
    return entry<Gate::Read>("RirBattery", handle, [&](FSAAPI_CONTEXT& c) {
        constexpr std::uint32_t readFirstPart = 1, readWhole = 2, isExtended = 0x2000;
        if ((operation != readFirstPart && operation != readWhole) || !info) throw RIR_STS_BAD_PARAMETER;
        const bool whole = operation == readWhole;
        const std::size_t size = whole ? sizeof *info : offsetof(RIR_BATTERY_INFO, half40);
        std::memset(static_cast<void*>(info), 0, size);
        BatteryStatus status{};
        const RIR_STATUS answer = attempt([&] { sendBattery(c, getBatteryStatus, bytesOf(status)); });
        if (answer != RIR_STS_SUCCESS) return answer == RIR_STS_NOT_SUPPORTED ? RIR_STS_BATTERY_NOT_SUPPORTED : answer;
        RIR_BATTERY_INFO result{};
        if (status.known & isExtended) {
            extendedBattery(c, whole, result);
        } else {
            basicBattery(c, status, whole, result);
        }
        std::memcpy(info, &result, size);
        return RIR_STS_SUCCESS;
    });
}
