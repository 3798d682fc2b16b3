// The host's side of a controller: pausing its input and output, resetting it, a bus or what it remembers, and what kind of host this is.
// Links and drive letters for logical drives are not available here.
#include <algorithm>
#include <chrono>
#include <cstdint>

#include "Command/Qor/common/controller/init.h"
#include "Command/Qor/common/link/commands.h"
#include "Command/Qor/common/link/entry.h"
#include "Command/Qor/common/logical/container.h"
#include "Command/Qor/common/physical/scsi.h"

namespace {
const char* yesOrNo(bool value) { return value ? "Yes" : "No"; }

// Releases a paused controller and waits until it has looked at its drives. While it does not accept that, the host's disks stand still.
void resume(FSAAPI_CONTEXT& c) {
    constexpr unsigned limit = 120'000, step = 2500;
    RirDebugPrintf("internalPauseResumeIo: Begin wait for adapter to become unpaused\n");
    c.paused = true;
    bool accepted = false;
    unsigned waited = 0;
    const auto end = std::chrono::steady_clock::now() + std::chrono::milliseconds(limit); // a driver may take minutes for each request
    for (; c.paused && waited < limit && std::chrono::steady_clock::now() < end; waited += step) {
        accepted = accepted || attempt([&] { CT_ReleaseIo(c); }) == RIR_STS_SUCCESS;
        faos_Sleep(step);
        attempt([&] { c.paused = RirIsAdapterPaused(c); });
    }
    RirDebugPrintf("internalPauseResumeIo: End wait for adapter to become unpaused, adapterPaused? %s\n", yesOrNo(c.paused));
    RirDebugPrintf("internalPauseResumeIo: Slept %d millisec, %d times\n", step, waited / step);
    if (c.paused) throw RIR_STS_RELEASE_FAILED;
}

// A controller that fails to pause stays marked as paused until it is resumed. One that gives no answer may have paused all the same, and
// nobody could open it to resume it.
void pause(FSAAPI_CONTEXT& c, std::uint32_t seconds, std::uint32_t value) {
    c.paused = true;
    const RIR_STATUS status = attempt([&] { CT_PauseIo(c, seconds, value, false); });
    if (status == RIR_STS_UX_IOCTL_FAILED) attempt([&] { resume(c); });
    must(status);
}
} // namespace

RIR_STATUS RirPauseResumeIo(void* handle, std::uint32_t seconds) {
    return entry<Gate::WritePauseOk>("RirPauseResumeIo", handle, [&](FSAAPI_CONTEXT& c) {
        RirDebugPrintf("RirPauseResumeIo called for %d seconds\n", seconds);
        const bool isPaused = RirIsAdapterPaused(c);
        RirDebugPrintf("internalPauseResumeIo: timeOutInSeconds: %d, adapterIsPaused? %s, noRescan? %s\n", seconds, yesOrNo(isPaused),
                       "No");
        if (seconds != 0) {
            if (isPaused) throw RIR_STS_PAUSED;
            return pause(c, std::min<std::uint32_t>(seconds, 0x7FFFFFFF), 0);
        }
        if (!isPaused) { // only a paused controller can be released and looks at its drives again
            bringBackHidden(c);
            pause(c, 150, 1);
        }
        resume(c);
    });
}

RIR_STATUS RirPauseResumeIoStatus(void* handle, RIR_STATUS* state) {
    return entry<Gate::None>("RirPauseResumeIoStatus", handle, [&](FSAAPI_CONTEXT& c) {
        if (!state) throw RIR_STS_BAD_PARAMETER;
        *state = c.paused ? RIR_STS_PAUSED : RIR_STS_NOT_PAUSED;
    });
}

RIR_STATUS RirPauseResumeIoStatusEx(void* handle, std::uint32_t index, RIR_STATUS* state) {
    return entry<Gate::Write>("RirPauseResumeIoStatusEx", handle, [&](FSAAPI_CONTEXT&) {
        return onIndex(handle, index, [&](void* found) { return RirPauseResumeIoStatus(found, state); });
    });
}

RIR_STATUS RirResetScsiBus(void* handle, std::uint32_t bus) {
    return entry<Gate::WritePauseOk>("RirResetScsiBus", handle, [&](FSAAPI_CONTEXT& c) {
        EnhancedGetBusInfo_CSS info;
        SCSI_GetBusInfo(c, info);
        if (bus >= info.buses) throw RIR_STS_CHANNEL_NOT_FOUND;
        SCSI_sendfib(c, 0, ResetBus, bytesOf(bus));
    });
}

RIR_STATUS RirResetScsiBusEx(void* handle, std::uint32_t index, std::uint32_t bus) {
    return entry<Gate::Write>("RirResetScsiBusEx", handle, [&](FSAAPI_CONTEXT&) {
        return onIndex(handle, index, [&](void* found) { return RirResetScsiBus(found, bus); });
    });
}

RIR_STATUS RirClearPpiTable(void* handle) {
    return entry<Gate::Write>("RirClearPpiTable", handle, [](FSAAPI_CONTEXT& c) { run(c, ctClearPpiTable); });
}

RIR_STATUS RirClearControllerNvsRam(void* handle) {
    return entry<Gate::Write>("RirClearControllerNvsRam", handle, CT_ClearControllerNvsRam);
}

RIR_STATUS RirResetController(void* handle) {
    return entry<Gate::Write>("RirResetController", handle, [](FSAAPI_CONTEXT& c) { SCSI_sendfib(c, 0, ResetAdapter, {}); });
}

RIR_STATUS RirNTLinkForContainer(void* handle, int operation) {
    return entry<Gate::Read>("RirNTLinkForContainer", handle, [&](FSAAPI_CONTEXT& c) {
        const bool snapshot = c.mode == RIR_ACC_SNAPSHOT || c.mode == RIR_ACC_LL_SNAPSHOT;
        const bool allowed = c.writable() || operation == 5 || operation == 6 || (operation == 1 && snapshot);
        return allowed ? RIR_STS_NOT_AVAILABLE : RIR_STS_NOT_READ_WRITE;
    });
}

RIR_STATUS RirLinkForContainerExInternal(void* handle, std::uint32_t serial, int operation, std::uint32_t, std::uint32_t) {
    return entry<Gate::Read>("RirLinkForContainerExInternal", handle, [&](FSAAPI_CONTEXT&) {
        void* found = nullptr;
        must(RirGetHandleFromSerial(handle, serial, &found));
        return RirNTLinkForContainer(found, operation);
    });
}

RIR_STATUS RirGetDriveLetterUsage(void* handle, void*) {
    return entry<Gate::Read>("RirGetDriveLetterUsage", handle, [](FSAAPI_CONTEXT&) { return RIR_STS_NOT_AVAILABLE; });
}

RIR_STATUS RirGetDriveLetterUsageEx(void* handle, std::uint32_t index, void* usage) {
    return entry<Gate::Read>("RirGetDriveLetterUsageEx", handle, [&](FSAAPI_CONTEXT&) {
        return onIndex(handle, index, [&](void* found) { return RirGetDriveLetterUsage(found, usage); });
    });
}

// The host sees by itself when a logical drive grows.
RIR_STATUS RirExposeNewPhysicalSpace(void* handle, const tag_RIR_CONTAINER* container) {
    return entry<Gate::Write>("RirExposeNewPhysicalSpace", handle, [&](FSAAPI_CONTEXT& c) {
        if (container) faos_ExposeExtendedContainer(c.channel, container->number);
    });
}

RIR_STATUS RirSetUiThreadCallBack(void* handle, std::uint32_t, std::uint32_t, std::uint32_t) {
    return entry<Gate::Read>("RirSetUiThreadCallBack", handle, [](FSAAPI_CONTEXT&) {});
}

RIR_STATUS RirValidHostOs() {
    const RirApiEntryExit trace("RirValidHostOs");
    return isOneOf(faos_GetOSType(), {2, 7, 8}) ? RIR_STS_OS_NOT_SUPPORTED : RIR_STS_SUCCESS;
}

int RirIsUnixOS(std::uint32_t osType) {
    const RirApiEntryExit trace("RirIsUnixOS");
    return isOneOf(osType, {4, 5, 9, 11, 12, 13});
}

int RirIsNTOS(std::uint32_t osType) {
    const RirApiEntryExit trace("RirIsNTOS");
    return isOneOf(osType, {1, 8, 10});
}

std::uint32_t RirGetOSType() {
    const RirApiEntryExit trace("RirGetOSType");
    RIR_GENERAL_INFO2 info{};
    RirGetGeneralInformation2(nullptr, &info, 0); // without a controller: what the host alone tells
    return info.topMostOsType != 0 ? info.topMostOsType : info.osType;
}
