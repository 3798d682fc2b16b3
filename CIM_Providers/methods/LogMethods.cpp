// Methods that read and clear the logs of a controller.
#include <string>

#include "CIM_Providers/methods/Call.h"
#include "CIM_Providers/methods/QorRIRIfOperations.h"
#include "storlib/util/Base64.h"

using std::string;
using u16 = std::uint16_t;
using u32 = std::uint32_t;

namespace {
constexpr const char* noType = "No valid data for Log Type";
}

_FSAIF_Return FsaifExGetControllerLog(Call& call) {
    constexpr u32 room = 0x300000; // of each text
    const u16 controller = call.controller();
    const auto type = EnumLogTypeRequest(call.in<u16>("LogType", noType));
    if (type > logSmartStatistics) {
        WyxLogMsg(4, "FsaifExGetControllerLog Exit");
        return FSAIF_INVALID_PARAM;
    }
    const bool smart = type == logSmartStatistics;
    u32 xmlSize = smart ? 2 * room : room, csvSize = room;
    string xml(xmlSize, '\0'), csv(smart ? 0 : csvSize, '\0');
    const _FSAIF_Return result = smart ? FsaifGetSmartStats(controller, xml.data(), xmlSize, call.ret)
                                       : FsaifGetControllerLog(controller, type, xml.data(), xmlSize, csv.data(), csvSize, call.ret);
    if (result == FSAIF_SUCCESS) {
        WyxLogMsg(4, "FsaifExGetControllerLog Adding xml strings");
        call.out<string>("LogXMLBuffer", xml.c_str());
        call.out<u32>("LogXMLSize", xmlSize);
        if (!smart) {
            call.out<string>("LogCSVBuffer", csv.c_str());
            call.out<u32>("LogCSVSize", csvSize);
        }
        call.out<u32>("RirStat", call.ret.getAPIReturn());
    }
    WyxLogMsg(4, "FsaifExGetControllerLog freeing xml");
    WyxLogMsg(4, "FsaifExGetControllerLog Exit");
    return result;
}

_FSAIF_Return FsaifExGetControllerBaseCodeLog(Call& call) {
    std::vector<QorBaseCodeLogInfo> logs;
    const _FSAIF_Return result = FsaifGetControllerBaseCodeLogs(call.controller(), logs);
    if (result != FSAIF_SUCCESS) return result;
    std::vector<string> names, texts;
    std::vector<u32> sizes;
    for (const QorBaseCodeLogInfo& log : logs) {
        names.push_back(log.logFileName);
        sizes.push_back(static_cast<u32>(log.logFileBuffer.size()));
        if (b64Encode(log.logFileBuffer.data(), sizes.back(), texts.emplace_back()) != 0) return FSAIF_FAIL;
    }
    call.out<u32>("LogFilesCount", static_cast<u32>(logs.size()));
    call.out<std::vector<string>>("LogFileName", names);
    call.out<std::vector<u32>>("LogFileSize", sizes);
    call.out<std::vector<string>>("LogFileBuffer", texts);
    call.out<u32>("RirStat", 0);
    WyxLogMsg(4, "FsaifExGetControllerBaseCodeLog Exit");
    return FSAIF_SUCCESS;
}

_FSAIF_Return FsaifExClearControllerLog(Call& call) {
    const u16 controller = call.controller();
    const _FSAIF_Return result = fsaifClearControllerLog(controller, EnumLogTypeRequest(call.in<u16>("LogType", noType)), call.ret);
    if (result == FSAIF_SUCCESS) {
        WyxLogMsg(4, "FsaifExClearControllerLog Return Status");
        call.out<u32>("RirStat", call.ret.getAPIReturn());
    }
    WyxLogMsg(4, "FsaifExClearControllerLog Exit");
    return result == FSAIF_SUCCESS ? result : FSAIF_INVALID_PARAM;
}
