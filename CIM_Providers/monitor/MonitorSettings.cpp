// The monitor's files and settings.
#include <cstdarg>
#include <cstdlib>
#include <utility>

#include "CIM_Providers/monitor/RirRaidMonitor.h"
#include "CIM_Providers/monitor/StorlibGuard.h"
#include "RaidModel/Interface/Adapter.h"
#include "storlib/util/HostFile.h"

namespace {

// Builds and tears down the monitor, reads its settings and writes its debug log. The constructor
// sets a first debug level, points the catalogue at the message file and applies the settings;
// then, under the storlib guard, it refreshes the live configuration before it loads the stored
// one. A missing message or settings file is logged and created empty. The settings end by
// choosing the mask that filters the messages after them.
bool exists(const std::string& path) {
    std::string text;
    return HostFile::read(path, text) == 0;
}

std::string stars() { return std::string(103, '*'); }

} // namespace

RirRaidMonitor::RirRaidMonitor(std::shared_ptr<StorLibPlugin> library)
    : storLibHandle(std::move(library)), storedConfigMissing(!exists(configPath)) {
    // Comes ahead of the first message, since the mask decides what logDebugMsg lets through until
    // readConfig sets the final one.
    setDebugFlag(0);
    if (!storLibHandle)
        logDebugMsg(debugError, "ERROR: BaseRaidMonitor::BaseRaidMonitor Error constructing. StorLibPlugin handle is NULL!!!\n");
    const std::string path = nrmPath + "RaidNLS.properties";
    logDebugMsg(debugError, "NLS File Path detected : (%s) \n", nrmPath.c_str());
    if (!exists(path)) {
        logDebugMsg(debugError, "ERROR: BaseRaidMonitor::BaseRaidMonitor() NLS File (%s) not found. Creating an empty file.\n",
                    path.c_str());
        HostFile::append(path, "");
    }
    catalogue.resetParser(path);
    readConfig();

    logDebugMsg(debugBanner, "%s\n\n", stars().c_str());
    logDebugMsg(debugBanner, "Constructing RirRaidMonitor(StorLib).\n\n");
    // Held to the end of the constructor, so the refresh, the stored tree and the walk over the
    // adapters all run under it.
    const std::scoped_lock guard(storlibGuard);
    refreshConfig();
    logDebugMsg(debugTrace, "Reading the stored system config...\n");
    // On a first start there is no file and the failed read is expected; the flag, taken before
    // the body ran, keeps that case quiet.
    if (!configBuilder.readXML() && !storedConfigMissing)
        logDebugMsg(debugError, "ERROR: RirRaidMonitor::RirRaidMonitor() stored config (%s) is malformed\n", configPath.c_str());
    for (const Adapter* adapter : adapters)
        logDebugMsg(debugTrace, "Adapter ID: %d, Status: %d, Serial: %s\n", adapter->getAdapterID(), adapter->getAdapterStatus(),
                    adapter->getSerialNumString());
    for (ReportTimer* timer : {&badStripeReport, &criticalLDReport, &sasDriveMapReport, &hostTimer}) timer->due(0);
}

RirRaidMonitor::~RirRaidMonitor() {
    const std::scoped_lock guard(storlibGuard);
    // Members are destroyed after this body, when the guard has already been let go, so the tree
    // is released here while it is held.
    newSystem.Release();
    logDebugMsg(debugBanner, "Destructing RirRaidMonitor.\n\n");
    logDebugMsg(debugBanner, "%s\n\n", stars().c_str());
}

void RirRaidMonitor::readConfig() {
    const std::string path = nrmPath + "NRMConfig.conf";
    if (exists(path)) {
        NLSParser settings(path);
        const auto number = [&](const char* key) { return std::atoi(settings.get(key).c_str()); };
        eventQueueSize = number("nrm.eventQueueSize");
        debugMask = number("nrm.debugMask");
        const int refreshTime = number("nrm.smartRefreshTime");
        // An absent or unreadable number comes out of atoi as 0, which takes the default of 20.
        smartRefreshTime = refreshTime > 0 ? refreshTime : 20;
        uniqueEventCode = number("nrm.uniqueEventCode");
        if (uniqueEventCode != 0 && uniqueEventCode != 1) {
            uniqueEventCode = 0;
            logDebugMsg(debugAlways, "ERROR: BaseRaidMonitor::readConfig() uniqueEventCode value is incorrect.\n");
        }
    } else {
        logDebugMsg(debugError, "ERROR: BaseRaidMonitor::readConfig() Config File (%s) not found. Creating an empty file.\n", path.c_str());
        HostFile::append(path, "");
    }
    eventQueue.setMaxSize(eventQueueSize);
    setDebugFlag(debugMask);
}

void RirRaidMonitor::setDebugFlag(int level) {
    static constexpr std::uint32_t kMasks[] = {0xf00000, 0xff0000, 0xffffff};
    // Level 1 gives 0xff0000; a level outside 0 to 2 keeps the mask as it was.
    if (level >= 0 && level <= 2) NRMDebugFlag = kMasks[level];
}

void RirRaidMonitor::logDebugMsg(NRMDebugGroup group, const char* format, ...) const {
    if (!debugLogFile || (group != debugAlways && !(NRMDebugFlag & group))) return;
    const std::time_t now = std::time(nullptr);
    char time[32];
    // 24 characters leave out the newline with which ctime_r ends its text.
    std::fprintf(debugLogFile.get(), "[%.24s]\t", ctime_r(&now, time));
    va_list arguments;
    va_start(arguments, format);
    std::vfprintf(debugLogFile.get(), format, arguments);
    va_end(arguments);
    std::fflush(debugLogFile.get());
}
