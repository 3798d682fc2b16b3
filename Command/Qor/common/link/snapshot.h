// The configuration snapshot: what the controller says of its physical and logical drives. It is never changed once it is built; a refresh
// puts a new one in its place, so that other threads can go on looking at the old one.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "Command/Qor/common/link/wire.h"
#include "Command/Qor/common/rir_types.h"
#include "storlib/os/rir_base.h"

struct FSAAPI_CONTEXT;

struct RirQorIoSegmentInfo {
    QORIO_SEGMENT64_INFO_S record;
    int phyDev = -1; // index of the drive that it lies on, -1 for none
};

struct RirQorIoPhyDevInfo {
    QORIO_PHYDEV_INFO_S record;
};

inline constexpr std::uint32_t taskMorph = 3; // a type of task in the record of a logical drive

struct RirQorIoLogDevInfo {
    QORIO_LOGDEV_INFO_S record;
    int parent = -1; // index of the drive that this one is a leg of
    std::vector<RirQorIoSegmentInfo> segments;

    bool topLevel() const { return record.hParentLogDev == 0xFFFFFFFF; }
    // Such a record numbers its RAID types in the classic way and has no segments here.
    bool offline() const { return record.onlineState == 1 || record.faultState == 3; }
    // Whether it is being reconfigured, and the other one is its old or its new form. Afterwards it may go on naming them.
    bool reconfigures(std::uint32_t handle) const {
        return topLevel() && record.taskType == taskMorph && handle != 0 && handle != record.hLogDev &&
               (record.hMorphSource == handle || record.hMorphDestination == handle);
    }
};

// Physical devices in the controller's order; logical drives in the order of the online list, then of the offline list.
struct RirQorIoAdapterConfig {
    std::vector<RirQorIoPhyDevInfo> phyDevs;
    std::vector<RirQorIoLogDevInfo> logDevs;
    RIR_STATUS listStatus = RIR_STS_SUCCESS; // else why one of the two lists could not be read
    // Else why a list, a record or the segments of a logical drive were not read: these are as they were known, if at all. What went away
    // meanwhile is not missed.
    RIR_STATUS unreadPhyDevs = RIR_STS_SUCCESS, unreadLogDevs = RIR_STS_SUCCESS;
    bool lacksDrives = false;                 // some were not known from before either
    bool hasOldRecords = false;               // of logical drives, which may have begun to be reconfigured
    std::vector<std::uint32_t> unreadHandles; // of devices that are there, but did not tell of themselves

    // The device with this handle, or null.
    const RirQorIoPhyDevInfo* RirGetPhyDevFromHandle(std::uint32_t handle) const;
};

// The present snapshot, read by the first that needs it; null on a controller without the newer configuration command set.
std::shared_ptr<const RirQorIoAdapterConfig> qorIoConfig(FSAAPI_CONTEXT& c);
// Builds it anew. What could not be read stays as it was known; the last of the failures is returned.
RIR_STATUS GetQorIoConfig(FSAAPI_CONTEXT& c);

// The record of a device, as the firmware has it now; RIR_STS_DEVICE_NOT_FOUND when none has the handle.
QORIO_PHYDEV_INFO_S readPhyDev(FSAAPI_CONTEXT& c, std::uint32_t handle);
// The segments of a logical drive, as the firmware lists them now.
std::vector<QORIO_SEGMENT64_INFO_S> readSegments(FSAAPI_CONTEXT& c, const QORIO_LOGDEV_INFO_S& record);

// A logical drive of the snapshot, by its number, where one that the host knows goes before a leg, or by its handle, which is its UID; null
// when there is none.
const RirQorIoLogDevInfo* logDevOfNumber(const RirQorIoAdapterConfig& config, std::uint32_t number);
const RirQorIoLogDevInfo* logDevOfHandle(const RirQorIoAdapterConfig& config, std::uint32_t handle);
std::uint32_t CT_FindCtrNumFromHandle(FSAAPI_CONTEXT& c, std::uint32_t handle); // or 0xFFFFFFFF

// ---- Nothing in the system calls these ----

// Reads one device or logical drive again; `position` counts from 1 in its vector.
RIR_STATUS GetSinglePhyDevConfig(FSAAPI_CONTEXT& c, std::uint32_t handle, std::uint32_t position);
RIR_STATUS GetSingleLogDevConfig(FSAAPI_CONTEXT& c, std::uint32_t handle, std::uint32_t position);
