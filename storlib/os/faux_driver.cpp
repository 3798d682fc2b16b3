// The channel to one controller: its device node, the driver's requests on it, and the event channels.
#include <fcntl.h>
#include <sys/ioctl.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>
#include <string>
#include <vector>

#include "storlib/os/faos.h"
#include "storlib/os/faux_memory.h"
#include "storlib/os/uvo_driver.h"
#include "storlib/util/HostFile.h"
#include "storlib/util/HostPath.h"

namespace {
void traceFailure(DebugModule module, const char* function, const char* request) {
    const int error = errno;
    RirUxDbgFilePrintf(module, 3, "-- %s, Failed %s, errno=%d:%s\n", function, request, error, std::strerror(error));
}
} // namespace

FAUX_COMM_CONTEXT::~FAUX_COMM_CONTEXT() {
    attempt([&] { faos_CloseChannelToAdapter(*this); });
    if (descriptor_ >= 0) ::close(descriptor_);
}

void FAUX_COMM_CONTEXT::attach(int descriptor) {
    descriptor_ = descriptor;
    open_ = true;
}

void FAUX_COMM_CONTEXT::close() { open_ = false; }

int FAUX_COMM_CONTEXT::request(unsigned long number, void* argument) const {
    if (!open_) {
        errno = EBADF;
        return -1;
    }
    return ioctl(descriptor_, number, argument);
}

bool faos_OpenChannelToAdapter(FAUX_COMM_CONTEXT& channel, std::wstring_view adapterName, RIR_ACCESS access) {
    const std::string name = faux_mbAdapterNameFromWide(adapterName);
    if (!faux_IsAdapterNameValid(name)) {
        RirUxDbgFilePrintf(DebugModule::DRIVER, 2, "-- faos_OpenChannelToAdapter, Adapter name: %s doesn't match OEM\n", name.c_str());
        throw RIR_STS_UX_INVALID_ADAPTER_TYPE;
    }
    const std::string path = faux_mbFullAdapterName(name);
    faux_CheckDeviceNode(path, channel);
    channel.adapterName = name;
    CAdapterLockHandler::TakeAdapter(name, access);
    channel.lockTaken = access == RIR_ACC_READ_WRITE;
    const int descriptor = HostFile::beyondStreams(open(hostPath(path).c_str(), O_RDWR | O_CLOEXEC));
    if (descriptor < 0) {
        if (errno == EACCES) throw RIR_STS_UX_AUTH_REQUIRED;
        return false;
    }
    channel.attach(descriptor);
    return true;
}

void faos_CloseChannelToAdapter(FAUX_COMM_CONTEXT& channel) {
    channel.close();
    if (channel.lockTaken) {
        channel.lockTaken = false;
        CAdapterLockHandler::ReleaseAdapter(channel.adapterName);
    }
}

RIR_STATUS faos_SendReceiveFIB(FAUX_COMM_CONTEXT& channel, _FIB& fib, std::uint32_t size) {
    RirUxDbgFilePrintf(DebugModule::FIB, 5, "-> faos_SendReceiveFIB with fd=%d\n", channel.descriptor());
    fib.state = 0x00100001;
    fib.structType = 1;
    fib.driverWords[2] = 0;
    fib.sentSize = static_cast<std::uint16_t>(size);
    fauxPrint_FIB(DebugModule::FIB, 5, "faos_SendReceiveFIB", fib);

    const bool ordinary = size == fibSize;
    const char* name = ordinary ? "FSACTL_SENDFIB" : "FSACTL_SEND_LARGE_FIB";
    RIR_STATUS result = RIR_STS_SUCCESS;
    if (channel.request(ordinary ? FSACTL_SENDFIB : FSACTL_SEND_LARGE_FIB, &fib) == 0) {
        RirUxDbgFilePrintf(DebugModule::FIB, 5, "-- faos_SendReceiveFIB, Passed %s\n", name);
    } else {
        traceFailure(DebugModule::FIB, "faos_SendReceiveFIB", (std::string("ioctl:") + name).c_str());
        RirUxDbgFilePrintf(DebugModule::FIB, 2, "-- faos_SendReceiveFIB: return RIR_STS_UX_IOCTL_FAILED\n");
        result = RIR_STS_UX_IOCTL_FAILED;
    }
    RirUxDbgFilePrintf(DebugModule::FIB, 5, "<- faos_SendReceiveFIB with fd=%d\n", channel.descriptor());
    return result;
}

RIR_STATUS faos_CheckDriverCompatibility(FAUX_COMM_CONTEXT& channel, const RirRevision& api, RirRevision& driver) {
    constexpr std::uint32_t apiComponent = 4;
    UvoRevisionCheck check{apiComponent, api.external, api.build};
    if (channel.request(FSACTL_MINIPORT_REV_CHECK, &check) != 0) {
        traceFailure(DebugModule::IOCTL, "faos_CheckDriverCompatibility", "ioctl:FSACTL_MINIPORT_REV_CHECK");
        throw RIR_STS_UX_IOCTL_FAILED;
    }
    if (check.component == 0) return RIR_STS_MINIPORT_DRV_TOO_NEW;
    driver = {check.external, check.build};
    fauxPrint_REVISION(DebugModule::DRIVER, 3, "faos_CheckDriverCompatibility", driver);
    return RIR_STS_SUCCESS;
}

void faos_GetPCIBusAndSlotInfo(FAUX_COMM_CONTEXT& channel, std::int16_t* bus, std::int16_t* slot) {
    *bus = *slot = -1;
    UvoPciInfo place{};
    if (channel.request(FSACTL_GET_PCI_INFO, &place) == 0) {
        *bus = static_cast<std::int16_t>(place.bus);
        *slot = static_cast<std::int16_t>(place.slot);
    }
}

FAUX_AIF_CONTEXT* faos_OpenAIFReceiveChannel(FAUX_COMM_CONTEXT& channel) {
    std::lock_guard lock(channel.eventMutex);
    for (FAUX_AIF_CONTEXT& slot : channel.events) {
        if (slot.inUse) continue;
        if (channel.request(FSACTL_OPEN_GET_ADAPTER_FIB, &slot.channel) != 0) {
            traceFailure(DebugModule::AIF, "faos_OpenAIFReceiveChannel", "FSACTL_OPEN_GET_ADAPTER_FIB");
            throw RIR_STS_UX_IOCTL_FAILED;
        }
        slot.inUse = true;
        return &slot;
    }
    return nullptr;
}

AifRead faos_GetAIF(FAUX_COMM_CONTEXT& channel, FAUX_AIF_CONTEXT* slot, bool wait, _FIB& fib) {
    std::pmr::vector<std::uint8_t> buffer(fibSize, &faux_LowMemory()); // the driver may take only 32 bits of the address
    UvoNextFib next{0, 0, buffer.data()};
    {
        std::lock_guard lock(channel.eventMutex);
        if (!slot || !slot->inUse) return AifRead::noChannel;
        if (slot->closing) return AifRead::closed;
        slot->readerActive = true;
        next.channel = slot->channel;
    }
    const auto closing = [&] {
        std::lock_guard lock(channel.eventMutex);
        return slot->closing;
    };
    AifRead result = AifRead::nothing;
    const auto readOnce = [&] {
        if (channel.request(FSACTL_GET_NEXT_ADAPTER_FIB, &next) == 0) {
            std::memcpy(static_cast<void*>(&fib), buffer.data(), buffer.size());
            result = AifRead::fib;
        } else if (errno == EINVAL || errno == EBADF) {
            result = AifRead::closed;
        } else if (errno != EAGAIN) {
            traceFailure(DebugModule::AIF, "faos_GetAIF", "ioctl:FSACTL_GET_NEXT_ADAPTER_FIB");
        }
        return result != AifRead::nothing || closing();
    };
    if (!pollUntil(wait ? forever : 0, 50, readOnce)) faos_SwitchThread();

    std::lock_guard lock(channel.eventMutex);
    slot->readerActive = false;
    if (slot->closing) {
        channel.readerGone.notify_all();
        return AifRead::closed;
    }
    return result;
}

void faos_CloseAIFReceiveChannel(FAUX_COMM_CONTEXT& channel, FAUX_AIF_CONTEXT* slot) {
    std::unique_lock lock(channel.eventMutex);
    if (!slot || !slot->inUse) return;
    slot->closing = true;
    channel.readerGone.wait(lock, [&] { return !slot->readerActive; });
    const auto number = reinterpret_cast<void*>(std::uintptr_t{slot->channel});
    const bool closed = channel.request(FSACTL_CLOSE_GET_ADAPTER_FIB, number) == 0;
    *slot = {};
    if (!closed) {
        traceFailure(DebugModule::AIF, "faos_CloseAIFReceiveChannel", "ioctl:FSACTL_CLOSE_GET_ADAPTER_FIB");
        throw RIR_STS_UX_IOCTL_FAILED;
    }
}
