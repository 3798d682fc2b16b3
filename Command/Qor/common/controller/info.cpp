// What callers ask of the controller as a whole: general information, RAID limits, buses, connectors.
#include <cstring>

#include "Command/Qor/common/controller/init.h"
#include "Command/Qor/common/controller/properties.h"
#include "Command/Qor/common/link/commands.h"
#include "Command/Qor/common/link/entry.h"
#include "Command/Qor/common/link/fib.h"
#include "Command/Qor/common/link/snapshot.h"

namespace {

// Asks the firmware again. What it does not tell keeps its last value.
void refresh(FSAAPI_CONTEXT& c, std::uint32_t propertiesOnly) {
    const RIR_STATUS changed = propertiesOnly == 0 ? attempt([&] { RirReadWhatCanChange(c); }) : RIR_STS_SUCCESS;
    const RIR_STATUS status = attempt([&] { RirReadProperties(c); });
    must(changed);
    must(status);
}

// For a handle that names no open controller: what the host knows of itself.
RIR_GENERAL_INFO2 hostInformation() {
    RIR_GENERAL_INFO2 info{};
    info.apiRevision = apiRevision;
    info.oemClass = faos_GetOEMWithNoContext();
    info.topMostOsType = faos_GetOSType();
    copyText(info.adapterTypeText, L"No Information");
    return info;
}

// On a failure `info` gets what the controller said last.
void generalInformation(void* handle, std::uint32_t propertiesOnly, RIR_GENERAL_INFO2& info) {
    info = hostInformation();
    const auto context = UtilGetContextFromHandle(handle);
    if (!context) return;
    const CMutexObject lock(*context);
    const RIR_STATUS status = attempt([&] { refresh(*context, propertiesOnly); });
    info = context->info;
    must(status);
}

// The firmware stamps its log entries with the time that the host tells it.
void sendHostTime(FSAAPI_CONTEXT& c) {
    unsigned seconds = 0;
    int biasMinutes = 0;
    if (faos_GetEpochTimeAndBias(1, &seconds, &biasMinutes) != 0) return;
    _FIB fib(FIB_SEND_HOST_TIME, 8);
    fib.word(0, seconds);
    fib.word(1, std::uint32_t(biasMinutes));
    attempt([&] { RirInternalSendReceiveFib(c, fib); });
}

// Without a drive on any connector there is no map.
std::vector<std::uint8_t> readConnectorMap(FSAAPI_CONTEXT& c) {
    if (!c.feature(FEAT_CONNECTOR_MAP)) return {};
    _FIB fib(FIB_CONNECTOR_MAP);
    RirInternalSendReceiveFib(c, fib, largeFibSize);
    if (fib.word(0) == ST_NOTSUPP) throw RIR_STS_NOT_SUPPORTED;
    const auto head = take<ConnectorMapHead>(fib.payload);
    const std::size_t size = sizeof head + head.devices * sizeof(ConnectorMapDevice) + head.connectors * sizeof(ConnectorMapConnector);
    const bool valid = head.valid == 1 && head.devices != 0 && head.connectors != 0 && size <= fib.payload.size();
    return {fib.payload.begin(), fib.payload.begin() + static_cast<std::ptrdiff_t>(valid ? size : 0)};
}

} // namespace

void RirGetGeneralInformation2(void* handle, RIR_GENERAL_INFO2* info, std::uint32_t propertiesOnly) {
    const RirApiEntryExit trace("RirGetGeneralInformation2");
    if (info) guarded([&] { generalInformation(handle, propertiesOnly, *info); });
}

void RirGetGeneralInformation(void* handle, RIR_GENERAL_INFO* info) {
    if (!info) return;
    RIR_GENERAL_INFO2 whole;
    RirGetGeneralInformation2(handle, &whole, 0);
    std::memcpy(info, &whole, sizeof *info);
}

RIR_STATUS RirGetGeneralInformation2Ex(void* handle, std::uint32_t index, RIR_GENERAL_INFO2* info, std::uint32_t propertiesOnly) {
    return entry<Gate::Read>("RirGetGeneralInformation2Ex", handle, [&](FSAAPI_CONTEXT&) {
        if (!info) throw RIR_STS_BAD_PARAMETER;
        must(onIndex(handle, index, [&](void* found) { return guarded([&] { generalInformation(found, propertiesOnly, *info); }); }));
    });
}

RIR_STATUS RirStartGetConfig(void* handle) {
    return entry<Gate::Read>("RirStartGetConfig", handle, [](FSAAPI_CONTEXT& c) {
        c.connectorMap.set(nullptr);
        const RIR_STATUS changed = attempt([&] { RirReadWhatCanChange(c); });
        const RIR_STATUS status = GetQorIoConfig(c);
        CT_InvalidateCache(c);
        if (status == RIR_STS_UX_IOCTL_FAILED) throw status; // but a drive that cannot be read does not keep the others from being shown
        sendHostTime(c);
        must(changed);
        if (const auto config = qorIoConfig(c)) must(config->listStatus); // a list that cannot be read is not an empty one
    });
}

RIR_STATUS RirGetVersionStatus(void* handle, RIR_CODE_VERSION_STATUS* version) {
    return entry<Gate::Read>("RirGetVersionStatus", handle, [&](FSAAPI_CONTEXT& c) {
        if (!version) throw RIR_STS_BAD_PARAMETER;
        attempt([&] { must(faos_GetVersionStatus(c.channel, version)); });
    });
}

RIR_STATUS RirGetAdapterOemId(void* handle, std::uint32_t* oemId) {
    return entry<Gate::Read>("RirGetAdapterOemId", handle, [&](FSAAPI_CONTEXT& c) {
        if (!oemId) throw RIR_STS_BAD_PARAMETER;
        *oemId = 0;
        *oemId = CT_GetOemId(c);
    });
}

void RirRefreshSupportedRAIDFeatures(void* handle) {
    const RirApiEntryExit trace("RirRefreshSupportedRAIDFeatures");
    const auto context = UtilGetContextFromHandle(handle);
    if (!context) return;
    guarded([&] {
        const CMutexObject lock(*context);
        RirReadRaidLimits(*context);
    });
}

RIR_STATUS RirSetControllerDeviceCachePolicy(void* handle, int sata, int sas) {
    return entry<Gate::Write>("RirSetControllerDeviceCachePolicy", handle,
                              [&](FSAAPI_CONTEXT& c) { CT_SetControllerDeviceCachePolicy(c, sata != 0, sas != 0); });
}

RIR_STATUS RirGetChannelEnumInfo(void* handle, std::uint32_t channel, _tagRIR_CHANNEL_ENUM_INFO* info) {
    return entry<Gate::Read>("RirGetChannelEnumInfo", handle, [&](FSAAPI_CONTEXT& c) {
        if (!info) throw RIR_STS_BAD_PARAMETER;
        if (channel >= c.info.busCount) return RIR_STS_CHANNEL_NOT_FOUND;
        *info = {};
        info->rirChannelNumber = channel;
        info->rirMaxSpeedInMbps = 1200;
        return RIR_STS_SUCCESS;
    });
}

RIR_STATUS RirGetConnectorMapSize(void* handle, std::uint32_t* size) {
    return entry<Gate::Read>("RirGetConnectorMapSize", handle, [&](FSAAPI_CONTEXT& c) {
        if (!size) throw RIR_STS_BAD_PARAMETER;
        auto map = c.connectorMap.get();
        if (!map) c.connectorMap.set(map = std::make_shared<const std::vector<std::uint8_t>>(readConnectorMap(c)));
        *size = static_cast<std::uint32_t>(map->size());
    });
}

RIR_STATUS RirGetConnectorMap(void* handle, void* buffer) {
    return entry<Gate::Read>("RirGetConnectorMap", handle, [&](FSAAPI_CONTEXT& c) {
        const auto map = c.connectorMap.get();
        if (!buffer || !map || map->empty()) throw RIR_STS_GENERAL_FAILURE;
        std::ranges::copy(*map, static_cast<std::uint8_t*>(buffer));
    });
}
