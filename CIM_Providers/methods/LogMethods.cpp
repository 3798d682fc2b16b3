// Methods that read and clear the logs of a controller.
#include <string>

#include "CIM_Providers/methods/Call.h"
#include "CIM_Providers/methods/Operations.h"
#include "RaidLib/InternalLogs.h"
#include "RaidModel/Implementation/Qor/QorSmart.h"
#include "storlib/util/Base64.h"
#include "storlib/util/Features.h"

using std::string;
using u16 = std::uint16_t;
using u32 = std::uint32_t;

namespace {

constexpr const char* noType = "No valid data for Log Type";
constexpr u32 room = 0x300000; // of each text

// The library writes SATA and SAS drives into two documents; the client gets one.
Ret readStatistics(const Addr& controller, string& all) {
    string sata(2 * room, '\0'), sas(2 * room, '\0');
    u32 sataSize = 2 * room, sasSize = 2 * room;
    Ret answer = library().getSmartStats(controller, sata.data(), sataSize);
    if (answer.getReturn() == retSuccess) answer = library().getSASSmartStats(controller, sas.data(), sasSize);
    if (answer.getReturn() == retSuccess) all = mergeSmartStats(sata.c_str(), sas.c_str());
    return answer;
}

_FSAIF_Return FsaifExGetControllerLog(Call& call) {
    const Addr controller(call.controller());
    const auto type = EnumLogTypeRequest(call.in<u16>("LogType", noType));
    if (type > logSmartStatistics) {
        WyxLogMsg(logDebug, "FsaifExGetControllerLog Exit");
        return FSAIF_INVALID_PARAM;
    }
    const bool smart = type == logSmartStatistics;
    u32 xmlSize = room, csvSize = room;
    string xml, csv;
    const _FSAIF_Return result = callLibrary(smart ? "FsaifGetSmartStats" : "FsaifGetControllerLog", call.ret, [&] {
        if (smart) return readStatistics(controller, xml);
        xml.resize(room), csv.resize(room);
        return library().getControllerLog(controller, type, xml.data(), xmlSize, csv.data(), csvSize, false);
    });
    if (result == FSAIF_SUCCESS) {
        WyxLogMsg(logDebug, "FsaifExGetControllerLog Adding xml strings");
        call.out<string>("LogXMLBuffer", xml.c_str());
        call.out<u32>("LogXMLSize", smart ? static_cast<u32>(xml.size()) : xmlSize);
        if (!smart) {
            call.out<string>("LogCSVBuffer", csv.c_str());
            call.out<u32>("LogCSVSize", csvSize);
        }
        call.out<u32>("RirStat", call.ret.getAPIReturn());
    }
    WyxLogMsg(logDebug, "FsaifExGetControllerLog freeing xml");
    WyxLogMsg(logDebug, "FsaifExGetControllerLog Exit");
    return result;
}

_FSAIF_Return FsaifExGetControllerBaseCodeLog(Call& call) {
    const u16 controller = call.controller();
    const Adapter* adapter = QorRIRInterface::getInstance().getAdapter(controller);
    if (adapter && adapter->getFeature(featControllerLogExtract) != 1) {
        WyxLogMsg(logDebug, "FsaifGetControllerBaseCodeLogs Getting Internal logs NOT supported ");
        return FSAIF_FAIL;
    }
    std::vector<InternalLog> logs;
    call.ret = readInternalLogs(library(), Addr(controller), logs);
    if (call.ret.getReturn() != retSuccess) return FSAIF_FW_FAILURE;
    std::vector<string> names, texts;
    std::vector<u32> sizes;
    for (const InternalLog& log : logs) {
        names.push_back("Controller " + std::to_string(controller + 1) + " " + log.name);
        sizes.push_back(static_cast<u32>(log.data.size()));
        if (b64Encode(reinterpret_cast<const unsigned char*>(log.data.data()), sizes.back(), texts.emplace_back()) != 0) return FSAIF_FAIL;
    }
    call.out<u32>("LogFilesCount", static_cast<u32>(names.size()));
    call.out<std::vector<string>>("LogFileName", names);
    call.out<std::vector<u32>>("LogFileSize", sizes);
    call.out<std::vector<string>>("LogFileBuffer", texts);
    call.out<u32>("RirStat", 0);
    WyxLogMsg(logDebug, "FsaifExGetControllerBaseCodeLog Exit");
    return FSAIF_SUCCESS;
}

_FSAIF_Return FsaifExClearControllerLog(Call& call) {
    const u16 controller = call.controller();
    const auto type = EnumLogTypeRequest(call.in<u16>("LogType", noType));
    const _FSAIF_Return result = changeAsKnown("fsaifClearControllerLog", call.ret, controller, &StorLibPlugin::clearControllerLog, type,
                                               kUnset, kUnset, counterAll);
    if (result == FSAIF_SUCCESS) {
        WyxLogMsg(logDebug, "FsaifExClearControllerLog Return Status");
        call.out<u32>("RirStat", call.ret.getAPIReturn());
    }
    WyxLogMsg(logDebug, "FsaifExClearControllerLog Exit");
    return result == FSAIF_SUCCESS ? result : FSAIF_INVALID_PARAM;
}

constexpr routineInfo rows[] = {
    ROUTINE("ClearControllerLog", FsaifExClearControllerLog, Enter),
    ROUTINE("GetAdvanceStat", FsaifExGetControllerLog, Enter),
    ROUTINE("GetControllerBaseCodeLog", FsaifExGetControllerBaseCodeLog, Enter),
};

} // namespace

extern const RoutineRows logMethods = rows;
