// The controller's lists of logical drives, which the configuration snapshot is made from.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "Command/Qor/common/link/wire.h"
#include "storlib/os/rir_base.h"

struct FSAAPI_CONTEXT;

// The logical drives as the controller lists them. The entries of the two offline vectors belong together.
struct CtLists {
    std::uint32_t onlineAge = 0; // the configuration age at which the online list was read
    std::vector<std::uint32_t> online;
    std::vector<std::uint32_t> cached;               // those that the SSD cache serves, and its own drive
    std::vector<std::uint32_t> offline;              // handles
    std::vector<QORIO_LOGDEV_INFO_S> offlineRecords; // all 0xFF where a record could not be read
    RIR_STATUS unread = RIR_STS_SUCCESS;             // else why a logical drive may be missing
};

inline constexpr std::uint32_t isSsdCache = 1 << 22; // in flags1 of a logical drive's record

enum QORIO_COMMANDS_T : std::uint32_t { QORIO_CMD_GET_LOGDEV_LIST = 0, QORIO_CMD_GET_OFFLINE_LOGDEV_LIST = 1 };
std::shared_ptr<const CtLists> ctLists(FSAAPI_CONTEXT& c);                   // never null; read by the first that needs them
std::uint32_t CT_GetContainerList(FSAAPI_CONTEXT& c, QORIO_COMMANDS_T kind); // the number of entries read
RIR_STATUS CT_UpdateContainerLists(FSAAPI_CONTEXT& c);                       // RIR_STS_NOT_SUPPORTED from a controller without lists
// All that there are now, or the status why one may be missing. A controller without lists has none that are offline.
std::shared_ptr<const CtLists> listsNow(FSAAPI_CONTEXT& c);
// The firmware's record of one logical drive, named by its handle or by its number.
QORIO_LOGDEV_INFO_S readLogDev(FSAAPI_CONTEXT& c, std::uint32_t handleOrNumber, QORIO_COMMANDS_T kind = QORIO_CMD_GET_LOGDEV_LIST);

// How many logical drives the controller has room for, and the words that come with the answer.
struct ContainerCount {
    std::uint32_t count = 0;
    std::uint32_t hostVisible = 0;
    std::uint32_t partitions = 0;
    std::uint32_t extended = 0;
    std::uint8_t data[46] = {};
};
inline constexpr std::uint32_t mostContainers = 256;
ContainerCount CT_GetContainerCount(FSAAPI_CONTEXT& c); // RIR_STS_FIRMWARE_TOO_NEW for none or more than that

// The UID of the logical drive that has the number now; 0 when none has.
std::uint32_t uidAt(FSAAPI_CONTEXT& c, std::uint32_t number);
