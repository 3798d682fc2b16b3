// The device layer: battery, flash memory and resets.
#include "platform/uvosim/state.h"

namespace uvosim {
namespace {

constexpr u32 refusedCommand = 5, unknownCommand = 10004;

constexpr u32 deviceData = 20;

// Bytes that no program interprets: byte k is k.
template <u32 Length>
u32 batteryRecord(Call& call) {
    if (!call.c.battery) return unknownCommand;
    for (u32 k = 0; k < Length; ++k) call.data.push_back(u8(k));
    return call.good;
}

u32 batteryStatus(Call& call) {
    if (!call.c.battery) return unknownCommand;
    call.output(std::array<u8, 8>{1});
    call.output(std::array<u16, 8>{2981, 4100, 0, 2000, 1900, 1800, 0, 0x07FF});
    return call.good;
}

void deviceCapacity(Call& call) { call.output(std::array<u32, 6>{u32(std::min<u64>(u64{call.drive->info.blocks}, none))}); }

void resetAdapter(Call& call) {
    auto& c = call.c;
    c.runningBuild = c.adapter.firmware[1];
    c.flashArea = 0;
    for (auto& d : c.drive) d.quiesced = 0;
    for (auto& job : c.job)
        if (job.alive()) breakOff(c, job);
    u32 inRaid = 0;
    std::memcpy(&inRaid, c.property.bytes + 232, sizeof inRaid);
    for (u32 connector = 0; connector < 8; ++connector) {
        u32 was = inRaid >> 4 * connector & 0xF, will = c.lanesWanted >> 4 * connector & 0xF;
        if (was != will) notify(c, event::connectorChanged, {connector | was << 8 | will << 16});
    }
    std::memcpy(c.property.bytes + 232, &c.lanesWanted, 4);
    std::memset(c.property.bytes + 244, 0, 4); // nothing is in transit any more
}

// The block of a flash command: {first, second, operation, 224 bytes}; it goes back with the data changed.
struct FlashBlock {
    u32 first, second, operation;
    u8 bytes[224];
};

// Whether the operation can be done.
bool operate(Controller& c, FlashBlock& block) {
    auto* filled = c.flashArea ? &c.flash[c.flashArea - 1] : nullptr;
    auto fits = [&](u32 length) { return block.second <= sizeof block.bytes && u64{block.first} + block.second <= length; };
    switch (block.operation) {
        case 17:
            block.first = 0xF0F0 | 0x0012 << 16; // vendor and device
            block.second = 0xF0F0 | 0x0001 << 16;
            return true;
        case 0x1205A:
        case 0x1206D:
        case 0x12: {
            const u32 area = block.operation == 0x1206D;
            if (block.second > sizeof c.flash[area].data) return false;
            c.flash[area].length = block.second;
            c.flash[area].update = {};
            c.flashArea = area + 1;
            return true;
        }
        case 0x12033:
            if (!filled || !fits(filled->length) || !filled->update.takes(block.first, block.second)) return false;
            std::memcpy(filled->data + block.first, block.bytes, block.second);
            return true;
        case 0x12066:
            c.flashArea = 0;
            if (!filled || filled->update.arrived != filled->length) return false;
            c.adapter.firmware[1] = c.runningBuild + 1;
            return true;
        case 0x12078:
        case 0x120C8: {
            const auto& area = c.flash[block.operation == 0x120C8];
            if (!fits(sizeof area.data)) return false;
            std::memcpy(block.bytes, area.data + block.first, block.second);
            return true;
        }
        default:
            return false;
    }
}

u32 flash(Call& call) {
    auto block = call.input<FlashBlock>(deviceData);
    const bool good = operate(call.c, block);
    if (!good) block.first = 9;
    call.output(block);
    return good ? call.good : refusedCommand;
}

constexpr Row device(u32 control, const char* name, Effect effect, Answer answer, Needs needs = nothing) {
    return {500, 3, control, name, effect, needs, 0, answer};
}

// clang-format off
const Rows rows{
    device(6, "GetDeviceCapacity", reads, deviceCapacity, {physicalDevice, refusedCommand}),
    device(9, "GetBusInfo", reads, [](Call& call) { call.output(std::array<u32, 8>{0, 2, 255}); }),
    device(21, "ResetAdapter", changes, resetAdapter),
    device(22, "ResetBus", reads, done),
    device(82, "Flash", changes, flash),
    device(0x30000, "BatteryStatus", reads, batteryStatus),
    device(0xA0000, "BatteryNextRecondition", reads, batteryRecord<4>),
    device(0x700000, "BatteryExtended", reads, batteryRecord<56>),
    device(0x500000, "BatteryRecord", reads, batteryRecord<24>),
    device(0x80000, "BatteryWord", reads, batteryRecord<2>),
    device(0x100, "BatteryFlags", reads, batteryRecord<2>),
    device(0xF0000, "NewBattery", reads, batteryRecord<0>),
};
// clang-format on

} // namespace
} // namespace uvosim
