// Records that tell of the controller as a whole.
#include "platform/uvosim/state.h"

namespace uvosim {
namespace {

// ---- Records of the controller ----

// Eight or six levels, each with 1 to 32 members and stripes of 16 KiB to 1 MiB.
constexpr ContainerParameter levelLimits{1, 32, 32, 2048, 32, 0, 0, 0, 32};

void containerOptions(Call& call) {
    _ContainerParametersT record;
    std::ranges::fill(record.level, levelLimits);
    call.output(record);
}

void containerOptions500(Call& call) {
    ContainerParameters500 record;
    std::ranges::fill(record.level, levelLimits);
    if (call.c.noRaid6) record.level[0] = {none, none, 0, 0, 0, 0, 0, 0, 0};
    call.output(record);
}

void raid6Options(Call& call) {
    Raid6Options record{};
    record.majorCycle = 32;
    record.count = 29;
    record.flags = 1;
    for (u32 i = 0; i < record.count; ++i) {
        record.first[i] = raid6Geometry(false, i + 4);
        record.second[i] = raid6Geometry(true, i + 4);
    }
    call.output(call.c.noRaid6 ? Raid6Options{} : record);
}

void miscStatus(Call& call) {
    MiscAdapterStatus record{};
    record.serial = u64{call.c.serial[1]} << 32 | call.c.serial[0];
    call.output(record);
    if (!(call.c.features & State::newerForms)) call.data.erase(call.data.begin() + 12, call.data.begin() + 20); // the older form
}

void supplementInfo(Call& call) {
    _ADAPTER_SUPPLEMENT_INFO_STRUCT record{};
    std::ranges::copy(std::string_view("Velmora SIM12"), record.text);
    record.version = 15;
    record.features = call.c.features | (call.c.mode() == State::vantix ? State::hbaConnectors : 0);
    record.byte40 = 0xFF;
    record.featureMask = 0xF0F9B;
    record.supportedOptions = call.c.supported;
    record.furtherOptions = 0x20;
    record.announcement = call.c.announced ? ownInterfaceAnnouncement : 0;
    call.output(record);
}

void adapterInfo(Call& call) {
    auto record = call.c.adapter;
    std::ranges::copy(call.c.serial, record.serial);
    record.options = call.c.options;
    call.output(record);
}

void environment(Call& call) {
    AdapterEnvironmentInfo record{};
    record.temperature = 45;
    record.lowLimit = 5;
    record.highLimit = 80;
    call.output(record);
}

void connectorMap(Call& call) {
    std::vector<ConnectorMapDevice> devices;
    for (const auto& d : call.c.drive)
        if (d.here()) {
            auto& entry = devices.emplace_back();
            entry = {d.info.bus << 24 | d.info.target, d.info.connector, d.lane, u8(4 * d.info.connector + d.lane), 0, {}};
            std::ranges::copy(d.info.sasAddress[0], entry.sasAddress);
        }
    constexpr u8 connectors = 4;
    call.output(ConnectorMapHead{1, u8(devices.size()), connectors, {}});
    for (const auto& entry : devices) call.output(entry);
    for (u8 i = 0; i < connectors; ++i) call.output(ConnectorMapConnector{i, 1, {}, {'C', 'N', char('0' + i)}});
}

u32 busInfo(Call& call) {
    constexpr u32 unknownCommand = 10004;
    if (!(call.c.features & State::newerForms)) return unknownCommand;
    EnhancedGetBusInfo_CSS record{};
    record.buses = 2;
    record.highestTarget = 255;
    call.output(record);
    return call.good;
}

constexpr Row fib(u32 command, const char* name, Answer answer) { return {command, 0, anyCommand, name, reads, nothing, 0, answer}; }

// clang-format off
const Rows rows{
    fib(701, "CheckRevision", [](Call& call) { call.output(std::array{1U, call.c.adapter.firmware[0], call.c.runningBuild}); }),
    fib(703, "RequestAdapterInfo", adapterInfo),
    fib(704, "IsAdapterPaused", [](Call& call) { call.output(u32{call.c.pausedUntil || call.c.rescanUntil}); }),
    fib(706, "RequestSupplementAdapterInfo", supplementInfo),
    fib(707, "RequestSupplementAdapterInfoExt", [](Call& call) { call.data.resize(16); }),
    fib(708, "RequestConnectorMap", connectorMap),
    fib(803, "AdapterEnvironmentInfo", environment),
    fib(906, "GetMfgPcbaSN", [](Call& call) { call.output(MfgPcbaSN{1, {call.c.serial[0], call.c.serial[1]}, 0}); }),
    fib(916, "PortInfo", [](Call& call) { call.output(std::array<u8, 8>{0, 0, 0, 0, 0, 8}); }),
    ct(73,  "CONTAINER_OPTIONS", reads, nothing, CT_RES_OPTIONS_READ, containerOptions),
    ct(87,  "GET_MISC_STATUS", reads, nothing, CT_RES_MISC_STATUS_READ, miscStatus),
    ct(193, "GET_EE_OEM_ID", reads, nothing, aValue, [](Call& call) { return u32{call.c.adapter.oemId}; }),
    ct(217, "CONTAINER_OPTIONS_500", reads, nothing, CT_RES_OK, containerOptions500),
    ct(219, "GET_RAID6_OPTIONS_500", reads, nothing, CT_RES_OK, raid6Options),
    {500, 3, 12, "EnhancedGetBusInfo", reads, nothing, 0, busInfo},
};
// clang-format on

} // namespace
} // namespace uvosim
