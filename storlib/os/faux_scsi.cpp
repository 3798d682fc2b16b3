// SCSI commands for physical drives, and what the driver says about itself and the host.
#include <fcntl.h>
#include <scsi/scsi.h>
#include <scsi/sg.h>
#include <sys/ioctl.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <cstring>
#include <fstream>
#include <new>
#include <string>
#include <vector>

#include "storlib/os/faos.h"
#include "storlib/os/faux_memory.h"
#include "storlib/os/uvo_driver.h"
#include "storlib/util/Formatted.h"
#include "storlib/util/HostPath.h"

namespace {
constexpr unsigned scsiTimeout = 60000;

struct Address {
    std::uint32_t channel, target, lun;
};

// As the driver takes it. The kernel's channel 0 carries the logical drives, so that its channel of a drive is one higher,
// unless the drive is addressed by its location.
Address addressOf(const RIR_STORAGE_DEVICE& device) {
    if (device.byLocation) return {device.locationChannel, device.locationTarget, device.locationLun};
    return {device.bus, device.target, device.lun};
}

std::string genericNode(std::uint32_t host, const Address& address) {
    unsigned major = 0, minor = 0;
    std::ifstream file(
        hostPath(formatted("/sys/class/scsi_device/%u:%u:%u:%u/device/generic/dev", host, address.channel, address.target, address.lun)));
    if (char colon; file >> major >> colon >> minor) return "/dev/sg" + std::to_string(minor);

    for (unsigned n = 0;; ++n) {
        const std::string node = "/dev/sg" + std::to_string(n);
        if (access(hostPath(node).c_str(), F_OK) != 0) return {};
        const int descriptor = open(hostPath(node).c_str(), O_RDONLY | O_CLOEXEC);
        if (descriptor < 0) continue;
        sg_scsi_id id{};
        const bool known = ioctl(descriptor, SG_GET_SCSI_ID, &id) == 0;
        close(descriptor);
        const auto same = [](int left, std::uint32_t right) { return static_cast<std::uint32_t>(left) == right; };
        if (known && same(id.host_no, host) && same(id.channel, address.channel) && same(id.scsi_id, address.target) &&
            same(id.lun, address.lun))
            return node;
    }
}

std::uint32_t srbStatus(const sg_io_hdr_t& header) {
    switch (header.masked_status) {
        case GOOD: // also a command that timed out or found no drive has no status of the drive
            return header.host_status == 0 ? RIR_SRB_DONE : RIR_SRB_FAILED;
        case CONDITION_GOOD:
        case INTERMEDIATE_GOOD:
        case INTERMEDIATE_C_GOOD:
            return RIR_SRB_DONE;
        case BUSY:
        case QUEUE_FULL:
            return RIR_SRB_BUSY;
        case COMMAND_TERMINATED:
            return RIR_SRB_ABORTED;
        default:
            return RIR_SRB_FAILED;
    }
}

// What the drive reported, as far as the caller wants it.
void takeSense(FAOS_SCSI_COMMAND& command, std::span<const std::uint8_t> sense) {
    constexpr std::uint8_t inDescriptors = 2;
    command.senseLength = static_cast<std::uint32_t>(command.wantSense ? std::min(sense.size(), command.sense.size()) : 0);
    if (command.wantSense) std::ranges::fill(command.sense, std::uint8_t{0});
    std::copy_n(sense.begin(), command.senseLength, command.sense.begin());
    command.isOnlyNews = command.scsiStatus == command.checkCondition && sense.size() > 2 &&
                         (sense[sense[0] & inDescriptors ? 1 : 2] & 0xF) == UNIT_ATTENTION;
}

// False when the host's own SCSI layer has no way to the drive.
bool sendThroughHost(const std::string& node, FAOS_SCSI_COMMAND& command) {
    constexpr int directions[] = {SG_DXFER_NONE, SG_DXFER_TO_FROM_DEV, SG_DXFER_TO_DEV};
    if (node.empty() || command.direction > RIR_SCSI_DATA_OUT) return false;
    const int flags = command.direction == RIR_SCSI_DATA_OUT ? O_RDWR : O_RDONLY;
    const int descriptor = open(hostPath(node).c_str(), flags | O_CLOEXEC);
    if (descriptor < 0) return false;
    std::vector<std::uint8_t> cdb(command.cdb.begin(), command.cdb.end());
    std::array<std::uint8_t, 255> sense{};
    sg_io_hdr_t header{};
    header.interface_id = 'S';
    header.dxfer_direction = directions[command.direction];
    header.cmd_len = static_cast<unsigned char>(cdb.size());
    header.cmdp = cdb.data();
    header.mx_sb_len = sense.size();
    header.sbp = sense.data();
    header.dxfer_len = static_cast<unsigned>(command.data.size());
    header.dxferp = command.data.data();
    header.timeout = scsiTimeout;
    const bool sent = ioctl(descriptor, SG_IO, &header) == 0;
    close(descriptor);
    if (!sent) return false;
    command.transferred = header.dxfer_len - static_cast<unsigned>(header.resid);
    command.scsiStatus = header.status;
    command.srbStatus = srbStatus(header);
    takeSense(command, std::span(sense).first(header.sb_len_wr));
    return true;
}

RIR_STATUS sendThroughDriver(FAUX_COMM_CONTEXT& channel, const Address& address, FAOS_SCSI_COMMAND& command) {
    const bool withData = command.direction != RIR_SCSI_NO_DATA;
    if (command.cdb.size() > sizeof UvoRawSrb::cdb || (withData && command.data.empty())) return RIR_STS_BAD_PARAMETER;
    UvoRawSrb request{};
    request.bus = address.channel;
    request.target = address.target;
    request.lun = address.lun;
    request.size = withData ? sizeof request : UvoRawSrb::sizeWithoutData;
    request.cdbLength = static_cast<std::uint32_t>(command.cdb.size());
    std::ranges::copy(command.cdb, request.cdb);
    std::pmr::vector<std::uint8_t> data(command.data.begin(), command.data.end(), &faux_LowMemory());
    const auto address32 = static_cast<std::uint32_t>(reinterpret_cast<std::uintptr_t>(data.data()));
    if (reinterpret_cast<std::uintptr_t>(data.data()) != address32) throw std::bad_alloc(); // the driver would use other memory
    if (withData) {
        request.flags = command.direction == RIR_SCSI_DATA_IN ? UvoRawSrb::fromDrive : UvoRawSrb::toDrive;
        request.segments = 1;
        request.data = address32;
        request.dataLength = static_cast<std::uint32_t>(data.size());
    }
    std::vector<std::uint8_t> buffer(request.size + sizeof(UvoRawSrbReply));
    std::memcpy(buffer.data(), &request, request.size);
    if (channel.request(FSACTL_SEND_RAW_SRB, buffer.data()) != 0) {
        if (errno != ENOTTY) return RIR_STS_UX_IOCTL_FAILED;
        RirUxDbgFilePrintf(DebugModule::IOCTL, 2, "-- faux_SendScsiCommand, ioctl FSACTL_SEND_RAW_SRB not implemented by driver\n");
        return RIR_STS_NOT_IMPLEMENTED;
    }
    const auto reply = take<UvoRawSrbReply>(buffer, request.size);
    if (reply.firmwareStatus != 0) {
        RirUxDbgFilePrintf(DebugModule::IOCTL, 2, "-- faux_SendScsiCommand, SCSI command not sent, Firmware Status: %d\n",
                           reply.firmwareStatus);
        return RIR_STS_GENERAL_FAILURE;
    }
    if (command.direction == RIR_SCSI_DATA_IN) std::ranges::copy(data, command.data.begin());
    command.transferred = reply.transferred;
    command.scsiStatus = reply.scsiStatus;
    command.srbStatus = reply.srbStatus;
    takeSense(command, std::span(reply.sense).first(std::min<std::size_t>(reply.senseLength, sizeof reply.sense)));
    return RIR_STS_SUCCESS;
}
} // namespace

RIR_STATUS faos_SendScsiCommand(FAUX_COMM_CONTEXT& channel, const RIR_STORAGE_DEVICE& device, FAOS_SCSI_COMMAND& command) {
    if (command.wantSense && command.sense.empty()) return RIR_STS_BAD_PARAMETER;
    const Address address = addressOf(device);
    const Address kernel{address.channel + (device.byLocation ? 0 : 1), address.target, address.lun};
    // A secure erase takes longer than the host's SCSI layer waits.
    const bool secureErase = command.cdb.size() > 9 && command.cdb[0] == 0xA1 && command.cdb[9] == 0xF4;
    const std::string node = secureErase ? "" : genericNode(channel.scsiHost, kernel);
    const auto send = [&] { return sendThroughHost(node, command) ? RIR_STS_SUCCESS : sendThroughDriver(channel, address, command); };
    const RIR_STATUS status = send();
    return status == RIR_STS_SUCCESS && command.isOnlyNews ? send() : status;
}

RIR_STATUS faos_GetVersionStatus(FAUX_COMM_CONTEXT& channel, RIR_CODE_VERSION_STATUS* version) {
    if (!channel.isOpen()) return RIR_STS_INVALID_HANDLE;
    std::uint32_t answer = 0;
    if (channel.request(FSACTL_GET_VERSION_STATUS, &answer) != 0) answer = 0;
    *version = answer == 1 ? RIR_VERSION_FIRST : answer == 2 ? RIR_VERSION_SECOND : RIR_VERSION_UNKNOWN;
    RirUxDbgFilePrintf(DebugModule::DRIVER, 3, "-> faos_GetVersionStatus: (stat=%d)\n", *version);
    return RIR_STS_SUCCESS;
}

RIR_STATUS faos_OsAndDriverSupport64BitLBA(FAUX_COMM_CONTEXT& channel, bool* jbod) {
    const std::string host = std::to_string(channel.scsiHost);
    auto flags = faux_TextOf("/sys/class/scsi_host/host" + host + "/flags");
    if (!flags) flags = faux_TextOf("/proc/scsi/uvoraid/" + host);
    *jbod = flags && flags->find("SUPPORTED_JBOD") != flags->npos;
    return RIR_STS_SUCCESS;
}

RIR_STATUS faos_ResetController(FAUX_COMM_CONTEXT& channel) {
    const std::string host = std::to_string(channel.scsiHost);
    const std::pair<std::string, std::string_view> files[] = {
        {"/sys/class/scsi_host/host" + host + "/reset_host", {"!", 2}}, // both texts go out with their NUL
        {"/proc/scsi/uvoraid/" + host, {"reset_host!", 12}},
    };
    for (const auto& [path, text] : files) {
        if (access(hostPath(path).c_str(), F_OK) == 0) return faux_Write(path, text) ? RIR_STS_SUCCESS : RIR_STS_NO_RESET_FILE;
    }
    return RIR_STS_NO_RESET_FILE;
}
