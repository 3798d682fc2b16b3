// What the controller says of its drives: the lists of logical drives, the configuration snapshot made from them, and the records
// that callers of the API get. Lists and snapshot are never changed once they are built; a refresh puts new ones in their place, so
// that other threads can go on looking at the old ones.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "Command/Qor/common/link/wire.h"
#include "Command/Qor/common/rir_types.h"
#include "storlib/os/rir_base.h"

struct FSAAPI_CONTEXT;

// The logical drives as the controller lists them. The entries of the two offline vectors belong together.
struct CtLists {
    std::uint32_t onlineAge = 0; // the configuration age at which the online list was read
    std::vector<std::uint32_t> online;
    std::vector<std::uint32_t> offline;              // handles
    std::vector<QORIO_LOGDEV_INFO_S> offlineRecords; // all 0xFF where a record could not be read
    RIR_STATUS unread = RIR_STS_SUCCESS;             // else why a logical drive may be missing
};

struct RirQorIoSegmentInfo {
    QORIO_SEGMENT64_INFO_S record;
    int phyDev = -1; // index of the drive that it lies on, -1 for none
};

struct RirQorIoPhyDevInfo {
    QORIO_PHYDEV_INFO_S record;
};

struct RirQorIoLogDevInfo {
    QORIO_LOGDEV_INFO_S record;
    int parent = -1; // index of the drive that this one is a leg of
    std::vector<RirQorIoSegmentInfo> segments;

    bool topLevel() const { return record.hParentLogDev == 0xFFFFFFFF; }
    // Such a record numbers its RAID types in the classic way and has no segments here.
    bool offline() const { return record.onlineState == 1 || record.faultState == 3; }
};

// Physical devices in the controller's order; logical drives in the order of the online list, then of the offline list.
struct RirQorIoAdapterConfig {
    std::vector<RirQorIoPhyDevInfo> phyDevs;
    std::vector<RirQorIoLogDevInfo> logDevs;
    RIR_STATUS listStatus = RIR_STS_SUCCESS; // else why one of the two lists could not be read
    // Else why a list, a record or the segments of a logical drive are missing. What went away while it was read is not missed.
    RIR_STATUS unreadPhyDevs = RIR_STS_SUCCESS, unreadLogDevs = RIR_STS_SUCCESS;

    // The device with this handle, or null.
    const RirQorIoPhyDevInfo* RirGetPhyDevFromHandle(std::uint32_t handle) const;
};

// The present snapshot, read by the first that needs it; null on a controller without the newer configuration command set.
std::shared_ptr<const RirQorIoAdapterConfig> qorIoConfig(FSAAPI_CONTEXT& c);
// Builds it anew. Drives that could not be read are left out; the last of their failures is returned.
RIR_STATUS GetQorIoConfig(FSAAPI_CONTEXT& c);
// Reads one device or logical drive again; `position` counts from 1 in its vector.
RIR_STATUS GetSinglePhyDevConfig(FSAAPI_CONTEXT& c, std::uint32_t handle, std::uint32_t position);
RIR_STATUS GetSingleLogDevConfig(FSAAPI_CONTEXT& c, std::uint32_t handle, std::uint32_t position);

// The segments of a logical drive, as the firmware lists them now.
std::vector<QORIO_SEGMENT64_INFO_S> readSegments(FSAAPI_CONTEXT& c, const QORIO_LOGDEV_INFO_S& record);

// Lists of logical drives. RIR_STS_NOT_SUPPORTED without them.
enum QORIO_COMMANDS_T : std::uint32_t { QORIO_CMD_GET_LOGDEV_LIST = 0, QORIO_CMD_GET_OFFLINE_LOGDEV_LIST = 1 };
std::shared_ptr<const CtLists> ctLists(FSAAPI_CONTEXT& c);                   // never null; read by the first that needs them
std::uint32_t CT_GetContainerList(FSAAPI_CONTEXT& c, QORIO_COMMANDS_T kind); // the number of entries read
RIR_STATUS CT_UpdateContainerLists(FSAAPI_CONTEXT& c);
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
std::uint32_t CT_GetOemId(FSAAPI_CONTEXT& c);
void CT_SetDumpContainerFlag(FSAAPI_CONTEXT& c, std::uint32_t number);

// Ids of logical drives.
tag_RIR_CONTAINER CT_GetStandardID(FSAAPI_CONTEXT& c, std::uint32_t number);
inline std::uint32_t CT_GetInternalID(const tag_RIR_CONTAINER& id) { return id.number; }
inline std::uint32_t CT_GetInternalUID(const tag_RIR_CONTAINER& id) { return id.uid; }
std::uint32_t CT_FindCtrNumFromHandle(FSAAPI_CONTEXT& c, std::uint32_t handle); // or 0xFFFFFFFF

// Conversions of the firmware's record into the API's, for drives offline and online.
void CT_ConvertCtrInfo(FSAAPI_CONTEXT& c, const QORIO_LOGDEV_INFO_S& record, RIR_CONTAINER_INFO_EXTND& info);
void CT_ConvertOnlineCtrInfo(FSAAPI_CONTEXT& c, const RirQorIoAdapterConfig& config, const RirQorIoLogDevInfo& device,
                             RIR_CONTAINER_INFO_EXTND& info);
void CT_MoveCreationInfo(const Partition& partition, RIR_CONTAINER_INFO_HEAD& info);

// The API's container type of a logical drive of the classic command set.
std::uint32_t GetExtendedType(FSAAPI_CONTEXT& c, std::uint32_t number, std::uint32_t classicType, const cttype& record);

void RirSetDeviceLocation(const RirQorIoPhyDevInfo& device, RIR_STORAGE_DEVICE& location);
