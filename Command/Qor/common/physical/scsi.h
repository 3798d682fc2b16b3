// Addresses of physical devices and the device commands behind them.
#pragma once

#include <cstdint>
#include <span>

#include "Command/Qor/common/link/wire.h"
#include "storlib/os/rir_base.h"

struct FSAAPI_CONTEXT;
struct RirQorIoPhyDevInfo;

inline bool sameAddress(const RIR_STORAGE_DEVICE& one, const RIR_STORAGE_DEVICE& other) {
    return one.bus == other.bus && one.target == other.target && one.lun == other.lun;
}

// The controller's handle of the device at the record's bus, target and LUN; 0xFFFFFFFF when no handle can name that place.
std::uint32_t SCSI_GetInternalID(const FSAAPI_CONTEXT& c, const RIR_STORAGE_DEVICE& device);

// Writes kind, bus, target, LUN and controller serial of a device handle into the record; its other words keep their values.
void SCSI_GetStandardID(const FSAAPI_CONTEXT& c, RIR_STORAGE_DEVICE& device, std::uint32_t deviceHandle);

// Writes kind, address and place of a device of the snapshot.
void RirSetDeviceLocation(const RirQorIoPhyDevInfo& device, RIR_STORAGE_DEVICE& location);

// Which part of the device layer a device command addresses.
enum AccessMethod : std::uint32_t {
    nvramAndBattery = 3,
    controllerMethod = 0xFFFFFFFF, // the method that the controller named when it was opened
};

// Device commands that several source files send.
enum DeviceCommand : std::uint32_t {
    GetDeviceCapacity = 6,
    GetBusInfo = 9,
    EnhancedGetBusInfo = 12,
    ResetAdapter = 21,
    ResetBus = 22,
    FlashCommand = 82,
};

// Sends one device command; `data` goes out and comes back. Throws every status but success; RIR_STS_SCSI_TOO_LARGE above 456 bytes.
void SCSI_sendfib(FSAAPI_CONTEXT& c, std::uint32_t objectId, std::uint32_t controlCommand, std::span<std::uint8_t> data,
                  AccessMethod method = controllerMethod);

// Number of buses and highest target.
void SCSI_GetBusInfo(FSAAPI_CONTEXT& c, EnhancedGetBusInfo_CSS& info);

inline constexpr std::uint8_t illegalRequest = 5; // a sense key
// Sends a SCSI command that reads or has no data. Throws RIR_STS_NOT_SUPPORTED when the device does not know it, another status when it
// does not carry it out.
void SCSI_ask(FSAAPI_CONTEXT& c, const RIR_STORAGE_DEVICE& device, std::span<const std::uint8_t> cdb, std::span<std::uint8_t> data = {});

// Whether the slice carries a foreign partition table.
bool SCSI_hasDosPartition(FSAAPI_CONTEXT& c, std::int32_t slice);
