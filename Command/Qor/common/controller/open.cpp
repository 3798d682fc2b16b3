// Finds the controllers of this machine, opens them behind handles and closes them.
#include "Command/Qor/common/controller/open.h"

#include <fcntl.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <memory>
#include <string>

#include "Command/Qor/common/controller/init.h"
#include "Command/Qor/common/controller/listen.h"
#include "Command/Qor/common/link/entry.h"
#include "Command/Qor/common/physical/blink.h"
#include "Command/Qor/common/rir_api.h"
#include "storlib/os/uvo_driver.h"
#include "storlib/util/HostPath.h"

namespace {
constexpr std::size_t longestName = 1034;

// Sends a FIB of the enumeration, whose header the transport leaves alone.
bool sendDirectly(FAUX_COMM_CONTEXT& channel, _FIB& fib, std::uint32_t state) {
    fib.state = state;
    fib.sentSize = fibSize;
    return channel.request(FSACTL_SENDFIB, &fib) == 0;
}

void faux_FillAdapterInfoStruct(FAUX_COMM_CONTEXT& channel, const std::string& name, _tagRIR_ADAPTER_ENUM_INFO& info) {
    info = {};
    copyText(info.adapterName, FA_mbstowcs(name));
    _FIB reply(FIB_ADAPTER_INFO);
    if (!sendDirectly(channel, reply, 1)) {
        RirUxDbgFilePrintf(DebugModule::IOCTL, 2, "-- faux_FillAdapterInfoStruct, Failed ioctl:FSACTL_SENDFIB, errno=%d:%s\n", errno,
                           std::strerror(errno));
        throw RIR_STS_UX_IOCTL_FAILED;
    }
    const auto adapter = take<_ADAPTER_INFO_STRUCT>(reply.payload);
    reply = _FIB(FIB_SUPPLEMENT_INFO);
    if (!(adapter.options & OPT_SUPPLEMENT) || !sendDirectly(channel, reply, 1)) {
        PopulateOSIndependentPartAdapterEnum(info, adapter, nullptr);
    } else {
        const auto supplement = take<_ADAPTER_SUPPLEMENT_INFO_STRUCT>(reply.payload);
        PopulateOSIndependentPartAdapterEnum(info, adapter, &supplement);
        reply = _FIB(FIB_MANUFACTURING_SERIAL);
        if (supplement.features & FEAT_MANUFACTURING_SERIAL && sendDirectly(channel, reply, 0x21)) {
            const auto serial = take<MfgPcbaSN>(reply.payload);
            if (serial.valid == 1) {
                std::ranges::copy(serial.serial, info.serialNumber);
                info.longSerialNumber = serial.manufacturing;
            }
        }
    }
    info.availability = CAdapterLockHandler::QuerryAdapter(name);
    copyText(info.hostName, faos_GetHostName());
}

// False when there is no controller. One that does not answer, or whose node is missing or forbidden, is reported by its name alone:
// callers number controllers in this order, and the next one must not get its number.
bool faos_GetAdapterInfo(unsigned index, const ScsiHosts& hosts, _tagRIR_ADAPTER_ENUM_INFO& info) {
    const std::string name = RirUxGetDeviceNamePrefix() + std::to_string(index);
    const std::string path = faux_mbFullAdapterName(name);
    FAUX_COMM_CONTEXT channel;
    if (!faux_CheckDeviceNode(path, channel, hosts)) return false;
    const int descriptor = open(hostPath(path).c_str(), O_RDONLY | O_CLOEXEC);
    const bool forbidden = descriptor < 0 && errno == EACCES;
    if (descriptor < 0) {
        RirUxDbgFilePrintf(DebugModule::DRIVER, 3, "-- failed to open adapter %s, open [ERR:%d:%s]\n", name.c_str(), errno,
                           std::strerror(errno));
    } else {
        channel.attach(descriptor);
        if (attempt([&] { faux_FillAdapterInfoStruct(channel, name, info); }) == RIR_STS_SUCCESS) return true;
    }
    info = {};
    copyText(info.adapterName, FA_mbstowcs(name));
    return forbidden || channel.scsiHost != FAUX_COMM_CONTEXT::noScsiHost;
}

RIR_STATUS LocalEnumAdapters(void* context, RirEnumCallback callback) {
    if (!callback) return RIR_STS_BAD_PARAMETER;
    const ScsiHosts hosts = faux_ScsiHosts();
    bool found = false;
    for (const unsigned index : faux_AdapterNumbers(hosts)) {
        _tagRIR_ADAPTER_ENUM_INFO info;
        if (!faos_GetAdapterInfo(index, hosts, info)) continue;
        found = true;
        if (callback(RIR_STS_SUCCESS, &info, context) != RIR_STS_SUCCESS) return RIR_STS_SUCCESS;
    }
    callback(RIR_STS_NO_MORE_ADAPTERS, nullptr, context);
    return found ? RIR_STS_SUCCESS : RIR_STS_NO_SUCH_ADAPTER;
}

std::wstring wide(const char* text) { return FA_mbstowcs(text ? text : ""); }

bool isThisMachine(const std::wstring& server) {
    return server.empty() || server.substr(0, 256) == FA_wcsupr(faos_GetHostName()).substr(0, 256);
}

std::uint32_t openController(const std::wstring& adapter, const std::wstring& server, std::uint32_t build, RIR_ACCESS access) {
    const auto context = std::make_shared<FSAAPI_CONTEXT>(access, "OxuWrapperMutex" + FA_wcstombs(adapter));
    context->blinking = std::make_shared<RIR_BLINK_MANAGER>();
    if (!faos_OpenChannelToAdapter(context->channel, adapter, access)) throw RIR_STS_NO_SUCH_ADAPTER;
    try {
        RirInternalCommonContextInit(*context, build);
    } catch (...) {
        UtilDeleteHandle(context->asHandle());
        throw;
    }
    copyText(context->info.adapterName, adapter);
    copyText(context->info.serverName, server);
    return context->handle;
}
} // namespace

// Forms: ADAPTER, \ADAPTER, \\SERVER\ADAPTER and \\\DOMAIN\\SERVER\ADAPTER.
RIR_STATUS RirParseAdapterName(const std::wstring& name, std::wstring& adapter, std::wstring& server, std::wstring& domain) {
    if (name.size() > longestName) return RIR_STS_ADAPTER_NAME_TOO_LONG;
    std::wstring rest = FA_wcsupr(name);
    if (const auto blanks = std::min(rest.find_first_not_of(L" \t\r\n"), rest.size()); blanks > 0) {
        rest.erase(0, blanks);
        if (!rest.starts_with(L'\\')) return RIR_STS_INVALID_ADAPTER_NAME;
    }
    const auto slashes = std::min(rest.find_first_not_of(L'\\'), rest.size());
    rest.erase(0, slashes);
    const auto cut = [&](const wchar_t* separator) {
        const auto end = rest.find(separator);
        if (end == rest.npos) throw RIR_STS_INVALID_ADAPTER_NAME;
        const std::wstring part = rest.substr(0, end);
        rest.erase(0, end + std::wcslen(separator));
        return part;
    };
    return attempt([&] {
        domain = slashes == 3 ? cut(L"\\\\") : L"";
        server = slashes >= 2 ? cut(L"\\") : L"";
        adapter = rest;
        const bool valid = slashes <= 3 && !adapter.empty() && adapter[0] != L'\\' && adapter.find(L"\\\\") == adapter.npos &&
                           domain.find(L'\\') == domain.npos && (slashes < 3 || !server.empty());
        if (!valid || adapter.size() > 131 || server.size() > 258 || domain.size() > 255) throw RIR_STS_INVALID_ADAPTER_NAME;
    });
}

extern "C" {

RIR_STATUS RirEnumAdaptersA(const char*, const char*, void* context, RirEnumCallback callback) {
    const RirApiEntryExit trace("RirEnumAdaptersA");
    return guarded([&] { return LocalEnumAdapters(context, callback); });
}

RIR_STATUS RirEnumAdaptersW(const wchar_t*, const wchar_t*, void* context, RirEnumCallback callback) {
    const RirApiEntryExit trace("RirEnumAdaptersW");
    return guarded([&] { return LocalEnumAdapters(context, callback); });
}

RIR_STATUS RirOpenAdapterA(const char* name, const char* domain, std::uint32_t build, RIR_ACCESS access, void** handle, void*) {
    return RirOpenAdapter2A(name, domain, build, access, 1, nullptr, nullptr, handle, nullptr);
}

RIR_STATUS RirOpenAdapterW(const wchar_t* name, const wchar_t* domain, std::uint32_t build, RIR_ACCESS access, void** handle, void*) {
    return RirOpenAdapter2W(name, domain, build, access, 1, nullptr, nullptr, handle, nullptr);
}

RIR_STATUS RirOpenAdapter2A(const char* name, const char* domain, std::uint32_t build, RIR_ACCESS access, std::uint32_t connection,
                            void* passwordCallback, void* callbackContext, void** handle, std::uint32_t* reserved) {
    return guarded([&] {
        return RirOpenAdapter2W(wide(name).c_str(), wide(domain).c_str(), build, access, connection, passwordCallback, callbackContext,
                                handle, reserved);
    });
}

RIR_STATUS RirOpenAdapter2W(const wchar_t* name, const wchar_t* domain, std::uint32_t build, RIR_ACCESS access, std::uint32_t, void*, void*,
                            void** handle, std::uint32_t* reserved) {
    const RirApiEntryExit trace("RirOpenAdapter2W");
    return guarded([&] {
        if (!name || !handle) throw RIR_STS_BAD_PARAMETER;
        constexpr std::uint32_t aliases = 10; // 10 and 11 mean 0 and 1
        if (access == aliases || access == aliases + 1) access = static_cast<RIR_ACCESS>(access - aliases);
        if (reserved) *reserved = 0;
        std::wstring adapter, server, nameDomain;
        must(RirParseAdapterName(name, adapter, server, nameDomain));
        if (domain && *domain && !nameDomain.empty()) throw RIR_STS_DOMAIN_TWICE;
        if (!isThisMachine(server)) throw RIR_STS_GENERAL_FAILURE;
        must(RirValidHostOs());
        *handle = reinterpret_cast<void*>(std::uintptr_t{openController(adapter, server, build, access)});
    });
}

RIR_STATUS RirCloseAdapter(void* handle) {
    return entry<Gate::None>("RirCloseAdapter", handle, [&](FSAAPI_CONTEXT& c) {
        // The threads must be gone before the channel is; calls still under way keep the context alive.
        c.blinking->Close();
        const RIR_STATUS events = attempt([&] { AIF_StopThreadProcessing(c); });
        const RIR_STATUS channel = attempt([&] { faos_CloseChannelToAdapter(c.channel); });
        RirGeneralCallbackShell(c, RIR_EM_CLOSE_HANDLE, nullptr);
        UtilDeleteHandle(handle);
        return events == RIR_STS_SUCCESS ? channel : events;
    });
}

// The handle's controller table has one entry, the controller itself.
RIR_STATUS RirGetHandleFromSerial(void* handle, std::uint32_t serial, void** found) {
    return entry<Gate::None>("RirGetHandleFromSerial", handle, [&](FSAAPI_CONTEXT& c) {
        if (!found) throw RIR_STS_BAD_PARAMETER;
        *found = serial == c.serial() ? handle : nullptr;
        return *found ? RIR_STS_SUCCESS : RIR_STS_NO_SUCH_ADAPTER;
    });
}

RIR_STATUS RirGetIndexFromSerial(void* handle, std::uint32_t serial, std::uint32_t* index) {
    return entry<Gate::None>("RirGetIndexFromSerial", handle, [&](FSAAPI_CONTEXT& c) {
        if (!index) throw RIR_STS_BAD_PARAMETER;
        *index = 0;
        return serial == c.serial() ? RIR_STS_SUCCESS : RIR_STS_NO_SUCH_ADAPTER;
    });
}

RIR_STATUS RirGetHandleFromIndex(void* handle, std::uint32_t index, void** found) {
    return entry<Gate::None>("RirGetHandleFromIndex", handle, [&](FSAAPI_CONTEXT&) {
        if (!found) throw RIR_STS_BAD_PARAMETER;
        *found = index == 0 ? handle : nullptr;
        return *found ? RIR_STS_SUCCESS : RIR_STS_NO_SUCH_ADAPTER;
    });
}

int RirIsRunningAsServer() { return 0; }

int RirInitCreateThread(std::uint32_t value) { return faos_GrantThreadOwnership(static_cast<int>(value)); }
}
