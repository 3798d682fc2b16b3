// Methods about the configuration of the controllers as a whole.
#include <cstdio>
#include <cstring>
#include <memory>
#include <string>

#include "CIM_Providers/methods/Call.h"
#include "CIM_Providers/methods/Operations.h"
#include "CIM_Providers/monitor/RirRaidMonitor.h"
#include "RaidLib/Reset.h"
#include "storlib/util/Date.h"

using std::string;

namespace {

constexpr char banner[] =
#include "CIM_Providers/methods/SaveConfigHeader.inc"
    ;

std::string heading() {
    const StorTimeInfo now(false);
    char date[64], time[64];
    std::snprintf(date, sizeof date, "<!-- %s %02d%s%04d (tz=%d) -->\n", now.DayOfWeekAbbrev(), now.DayOfMonth(), now.MonthAbbrev(),
                  now.Year(), now.TimeZone());
    std::snprintf(time, sizeof time, "<!-- %02d:%02d:%02d.%03d %8s: -->\n", now.Hour(), now.Minute(), now.Second(), now.MSec(),
                  "qorRAIDProvider15");
    return std::string("<?xml version=\"1.0\" encoding=\"UTF-8\" ?>\n") + date + time + banner;
}

// As the monitor has last seen it.
_FSAIF_Return FsaifExGetXmlConfig(Call& call) {
    WyxLogMsg(logDebug, "Entering FsaifExGetXmlConfig");
    const std::shared_ptr<const string> document = xmlBuffer();
    call.out<string>("xmlConfig", document ? *document : "");
    return FSAIF_SUCCESS;
}

_FSAIF_Return FsaifExSaveConfig(Call& call) {
    string document = heading();
    const _FSAIF_Return result = callLibrary("fsaifSaveConfig", call.ret, [&] {
        char* buffer = nullptr;
        Ret answer;
        const bool believed = SnapshotTrial(library()).take([&] { return answer = library().getUserConfig(&buffer); });
        if (buffer) document += buffer;
        library().freeBuffer(buffer);
        return believed || answer.getReturn() != retSuccess ? answer : Ret(retFailure);
    });
    if (result != FSAIF_SUCCESS) refuse(result, "fsaifSaveConfig failed");
    call.out<string>("SavedConfiguration", document);
    return FSAIF_SUCCESS;
}

_FSAIF_Return FsaifExClearConfig(Call& call) {
    const std::uint16_t controller = call.controller();
    return callLibrary("FsaifResetConfig", call.ret, [&] {
        if (!QorRIRInterface::getInstance().getAdapter(controller)) throw FSAIF_INVALID_OBJECT_REF;
        const CurrentController current(controller);
        return resetConfiguration(library(), Addr(controller));
    });
}

// The configuration begins with its first element; what a saved document has before it is for people.
_FSAIF_Return FsaifExRestoreConfig(Call& call) {
    string document = call.in<string>("Configuration");
    const auto force = EnumForceOption(call.in<std::uint32_t>("ForceOption"));
    const bool slotIDs = call.in<bool>("SlotIDFlag");
    const std::size_t start = document.find("<System");
    if (start == string::npos) throw FSAIF_INVALID_PARAM;
    document.erase(0, start);
    char* text = document.data();
    return callLibrary("fsaifPlayConfig", call.ret, [&] {
        Shown::getInstance().begin(library().getSystem());
        const SnapshotTrial trial(library()); // the replay leaves one of its own, however it ends
        return library().playConfig(&text, static_cast<std::int32_t>(document.size()), force, "/var/log/RestoreConfig.log", slotIDs);
    });
}

constexpr routineInfo rows[] = {
    ROUTINE("ClearConfig", FsaifExClearConfig, Renew | NeedsKey),
    ROUTINE("GetXmlConfig", FsaifExGetXmlConfig, Success),
    ROUTINE("RestoreConfig", FsaifExRestoreConfig, Renew, "Returning success from fsaifPlayConfig", "Failed to execute fsaifPlayConfig"),
    ROUTINE("SaveConfig", FsaifExSaveConfig),
};

} // namespace

extern const RoutineRows configMethods = rows;
