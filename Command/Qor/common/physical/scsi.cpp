// Addresses of physical devices, device commands of the firmware, and SCSI commands to a device.
#include "Command/Qor/common/physical/scsi.h"

#include <algorithm>
#include <array>

#include "Command/Qor/common/link/address.h"
#include "Command/Qor/common/link/entry.h"
#include "Command/Qor/common/link/fib.h"
#include "Command/Qor/common/link/send.h"
#include "Command/Qor/common/link/snapshot.h"
#include "Command/Qor/common/physical/partitiontable.h"

// Two ways lead to a device here. SCSI_sendfib wraps a device command in a container FIB and
// brings the answer back in the caller's buffer, while SCSI_ask and RirSendScsiCommand pass a SCSI
// command to faos_SendScsiCommand on the context's channel. The remaining functions translate
// between device handles, snapshot records and bus, target and LUN, or build on these commands.
// Failures inside the library travel as a thrown RIR_STATUS.
std::uint32_t SCSI_GetInternalID(const FSAAPI_CONTEXT& c, const RIR_STORAGE_DEVICE& device) {
    constexpr std::uint32_t none = 0xFFFFFFFF;
    const std::uint32_t handle = RirApiGetDevtFromBLT(c, device.bus, device.target, device.lun);
    const DeviceAddress readBack = RirApiGetBLTFromDeviceHandle(c, handle);
    // An address that does not fit into a handle reads back differently, so the comparison yields
    // none instead of the handle of some other device.
    return readBack.bus == device.bus && readBack.target == device.target && readBack.lun == device.lun ? handle : none;
}

void SCSI_GetStandardID(const FSAAPI_CONTEXT& c, RIR_STORAGE_DEVICE& device, std::uint32_t deviceHandle) {
    const DeviceAddress address = RirApiGetBLTFromDeviceHandle(c, deviceHandle);
    device.kind = 0;
    device.bus = address.bus;
    device.target = address.target;
    device.lun = address.lun;
    device.controllerSerial = c.serial();
}

void RirSetDeviceLocation(const RirQorIoPhyDevInfo& device, RIR_STORAGE_DEVICE& location) {
    const QORIO_PHYDEV_INFO_S& record = device.record;
    location.kind = lookUp(record.kind, {{1, 0}, {2, 2}, {3, 3}, {4, 4}}, 1);
    // The three location fields below are filled in either way; this flag tells whether they
    // count.
    location.byLocation = !(record.flags[0] & 0x40) && record.flags[1] & 0x80 && record.flags[2] & 0x01;
    location.bus = record.bus;
    location.target = record.target;
    // Only the low byte of the LUN is kept: 0x0102 becomes 2.
    location.lun = record.lun & 0xFF;
    location.locationChannel = record.location[0];
    location.locationTarget = record.location[1];
    location.locationLun = record.location[2];
}

void SCSI_sendfib(FSAAPI_CONTEXT& c, std::uint32_t objectId, std::uint32_t controlCommand, std::span<std::uint8_t> data,
                  AccessMethod method) {
    const RirApiEntryExit trace("SCSI_sendfib");
    constexpr std::size_t dataAt = 20, mostData = 456;
    // Checked before the size is narrowed to 16 bits for the FIB; the largest request is 20 + 456
    // = 476 bytes.
    if (data.size() > mostData) {
        trace.logToFile("Unable to send scsi command, command is too large\n");
        throw RIR_STS_SCSI_TOO_LARGE;
    }
    _FIB request(FIB_CONTAINER, std::uint16_t(data.size() + dataAt));
    const std::uint32_t access = method == controllerMethod ? c.scsiMethod : std::uint32_t{method};
    // Five words of four bytes fill exactly the 20 bytes in front of the data.
    put(request.payload, 0, std::array<std::uint32_t, 5>{VM_Ioctl, 9, access, objectId, controlCommand});
    std::ranges::copy(data, request.payload.begin() + dataAt);

    const _FIB fib = sendWithRetry(c, request);
    // The answer is copied before the status is judged, so the caller's buffer has changed even
    // when this throws.
    std::copy_n(fib.payload.begin() + dataAt, data.size(), data.begin());
    RIR_STATUS atIoError = RIR_STS_SCSI_FAILED;
    // For a flash command, ST_IO is decided by the first data word, word 20 / 4 = 5 of the
    // payload: 9 means an unsupported image, anything else passes as success.
    if (controlCommand == FlashCommand) atIoError = fib.word(dataAt / 4) == 9 ? RIR_STS_FLASH_IMAGE_NOT_SUPPORTED : RIR_STS_SUCCESS;
    must(judge(fib.word(0),
               {{ST_OK, RIR_STS_SUCCESS},
                {ST_NOTSUPP, RIR_STS_NOT_SUPPORTED},
                {ST_DEVICE_CONFIGURED, RIR_STS_DEVICE_CONFIGURED},
                {ST_EXIST, RIR_STS_VALUE_UNCHANGED},
                {ST_INVAL, RIR_STS_BAD_PARAMETER},
                {ST_WRONG_PASSWORD, RIR_STS_WRONG_PASSWORD},
                {ST_BADHANDLE, RIR_STS_INVALID_HANDLE},
                {ST_IO, atIoError}},
               RIR_STS_SCSI_FAILED));
}

void SCSI_GetBusInfo(FSAAPI_CONTEXT& c, EnhancedGetBusInfo_CSS& info) {
    constexpr std::uint32_t mostBuses = 256; // a device handle has a byte for the bus
    info = {};
    // A refusal is kept as a status here, so that the short form can still be tried; if that fails
    // as well, its status is thrown.
    const RIR_STATUS status = mayRefuse([&] { SCSI_sendfib(c, 0, EnhancedGetBusInfo, bytesOf(info)); });
    if (status != RIR_STS_SUCCESS) { // an older firmware knows the short form only
        SCSI_sendfib(c, 0, GetBusInfo, bytesOf(info).first(32));
        info.words12[5] = 0;
    }
    // Keeps bus numbers within 0 to 255: an answer of 300 becomes 256.
    info.buses = std::min(std::uint32_t{info.buses}, mostBuses);
}

bool SCSI_hasDosPartition(FSAAPI_CONTEXT& c, std::int32_t slice) {
    constexpr std::uint32_t foreignTable = 3;
    // A negative slice is answered without asking the controller; the cast would turn -1 into
    // 0xFFFFFFFF.
    return slice >= 0 && CT_GetSliceInfo(c, std::uint32_t(slice)).kind == foreignTable;
}

void SCSI_ask(FSAAPI_CONTEXT& c, const RIR_STORAGE_DEVICE& device, std::span<const std::uint8_t> cdb, std::span<std::uint8_t> data) {
    // Zeroed, so that a device which fails without sense data shows sense key 0 and ends as a
    // general failure.
    std::array<std::uint8_t, 32> sense{};
    FAOS_SCSI_COMMAND command;
    command.cdb = cdb;
    command.direction = data.empty() ? RIR_SCSI_NO_DATA : RIR_SCSI_DATA_IN;
    command.data = data;
    command.wantSense = true;
    command.sense = sense;
    must(faos_SendScsiCommand(c.channel, device, command));
    // The low four bits of the third sense byte are the key: 0x25 gives 5, an illegal request.
    if (command.scsiStatus != 0) throw(sense[2] & 0xF) == illegalRequest ? RIR_STS_NOT_SUPPORTED : RIR_STS_GENERAL_FAILURE;
    // A command that never reached the drive has no SCSI status.
    constexpr std::uint32_t outcomeBits = 0x3F;
    // The two high bits are flags and are masked off, so 0x81 counts as 0x01.
    if (!isOneOf(command.srbStatus & outcomeBits, {RIR_SRB_DONE, RIR_SRB_OTHER_LENGTH})) throw RIR_STS_GENERAL_FAILURE;
}

RIR_STATUS RirSendScsiCommand(void* handle, const RIR_STORAGE_DEVICE* device, std::uint32_t cdbLength, const std::uint8_t* cdb,
                              std::uint32_t* dataLength, void* data, std::uint32_t dataSize, RIR_SCSI_DATA_DIR direction,
                              int senseRequested, std::uint32_t* senseLength, void* sense, std::uint32_t senseSize,
                              std::uint32_t* scsiStatus, std::uint32_t* srbStatus) {
    return entry<Gate::Read>("RirSendScsiCommand", handle, [&](FSAAPI_CONTEXT& c) {
        constexpr std::uint32_t senseValid = 0x80;
        // The sense buffer and the four result pointers may be null; data may be null only when
        // the direction is no data.
        if (!device || !cdb || cdbLength == 0 || (direction != RIR_SCSI_NO_DATA && (!data || dataSize == 0))) throw RIR_STS_BAD_PARAMETER;
        FAOS_SCSI_COMMAND command;
        command.cdb = {cdb, cdbLength};
        command.direction = direction;
        if (data) command.data = {static_cast<std::uint8_t*>(data), dataSize};
        command.wantSense = senseRequested != 0;
        if (sense) command.sense = {static_cast<std::uint8_t*>(sense), senseSize};
        // When this throws, none of the results is written. A SCSI status other than zero does not
        // throw here, so the caller has to look at scsiStatus and srbStatus even after success.
        must(faos_SendScsiCommand(c.channel, *device, command));
        if (dataLength) *dataLength = command.transferred;
        if (senseLength) *senseLength = command.senseLength;
        if (scsiStatus) *scsiStatus = command.scsiStatus;
        if (srbStatus) *srbStatus = command.srbStatus & ~senseValid;
    });
}
