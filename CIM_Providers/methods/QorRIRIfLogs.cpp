// Statistics of drives and the controller's own logs.
#include <algorithm>
#include <string>

#include "CIM_Providers/cache/CallLibrary.h"
#include "CIM_Providers/methods/QorRIRIfOperations.h"
#include "CIM_Providers/os/Wyx.h"
#include "RaidModel/Implementation/Qor/QorHelpers.h"
#include "RaidModel/Interface/Adapter.h"
#include "storlib/util/Features.h"

// The library writes SATA and SAS drives into two documents; the caller gets one.
_FSAIF_Return FsaifGetSmartStats(std::uint16_t controller, char* buffer, std::uint32_t& size, Ret& result) {
    constexpr std::uint32_t room = 0x600000;
    const std::uint32_t capacity = size;
    return callLibrary(__func__, result, [&](StorLibPlugin& lib) {
        Ret answer = lib.getSmartStats(Addr(controller), buffer, size);
        if (answer.getReturn() != retSuccess) return answer;
        std::string sas(room, '\0');
        std::uint32_t sasSize = room;
        answer = lib.getSASSmartStats(Addr(controller), sas.data(), sasSize);
        if (answer.getReturn() != retSuccess) return answer;
        const std::string all = mergeSmartStats(buffer, sas.c_str());
        if (all.size() >= capacity) throw FSAIF_FW_FAILURE;
        std::copy_n(all.c_str(), all.size() + 1, buffer);
        size = static_cast<std::uint32_t>(all.size());
        return answer;
    });
}

_FSAIF_Return FsaifGetControllerBaseCodeLogs(std::uint16_t controller, std::vector<QorBaseCodeLogInfo>& logs) {
    constexpr std::uint32_t mostLogs = 8, room = 0x300000;
    logs.clear();
    StorLibPlugin& lib = QorRIRInterface::getInstance().getStorLibPlugin();
    const Adapter* adapter = QorRIRInterface::getInstance().getAdapter(controller);
    if (!adapter) return FSAIF_SUCCESS;
    if (adapter->getFeature(featControllerLogExtract) != 1) {
        WyxLogMsg(4, "FsaifGetControllerBaseCodeLogs Getting Internal logs NOT supported ");
        return FSAIF_FAIL;
    }
    for (std::uint32_t i = 0; i < mostLogs; ++i) {
        std::vector<unsigned char> data(room);
        char name[256] = "";
        std::int32_t length = 0, type = 0;
        const Ret info = lib.getControllerInternalLogInfo(Addr(controller), i, &length, &type, name, data.data(), room);
        if (info != Ret() || length < 1 || length > static_cast<std::int32_t>(room)) break;
        if (lib.getControllerInternalLogData(Addr(controller), i, data.data(), room) != Ret()) break;
        data.resize(static_cast<std::size_t>(length));
        data.shrink_to_fit();
        const char* const suffix = type == 0 ? ".bin" : type == 1 ? ".txt" : "";
        logs.push_back({"Controller " + std::to_string(controller + 1) + " " + name + suffix, std::move(data)});
    }
    return FSAIF_SUCCESS;
}
