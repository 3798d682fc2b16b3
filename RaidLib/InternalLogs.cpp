#include "RaidLib/InternalLogs.h"

#include "RaidLib/StorLibPlugin.h"

Ret readInternalLogs(StorLibPlugin& library, const Addr& controller, std::vector<InternalLog>& logs) {
    constexpr std::uint32_t most = 8, room = 3 << 20;
    for (std::uint32_t number = 0; number < most; ++number) {
        std::string data(room, '\0');
        auto* const bytes = reinterpret_cast<unsigned char*>(data.data());
        std::int32_t size = 0, type = 0;
        char name[17] = ""; // the controller may leave out the end
        const Ret found = library.getControllerInternalLogInfo(controller, number, &size, &type, name, bytes, room);
        if (found.getReturn() != retSuccess || size <= 0 || size > static_cast<std::int32_t>(room)) return found;
        const Ret read = library.getControllerInternalLogData(controller, number, bytes, room);
        if (read.getReturn() != retSuccess) return read;
        data.resize(static_cast<std::size_t>(size));
        logs.push_back({std::string(name) + (type == 0 ? ".bin" : type == 1 ? ".txt" : ""), std::move(data)});
    }
    return Ret();
}
