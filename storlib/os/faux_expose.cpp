// Logical drives as disks of the kernel: how they are used, where they are, adding and removing them.
#include <fcntl.h>
#include <sys/ioctl.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <filesystem>
#include <sstream>
#include <string>

#include "storlib/os/faos.h"
#include "storlib/os/uvo_driver.h"
#include "storlib/util/Formatted.h"
#include "storlib/util/HostPath.h"

namespace {
UvoQueryDisk query(FAUX_COMM_CONTEXT& channel, int container, const char* caller) {
    UvoQueryDisk disk{};
    disk.number = static_cast<std::uint32_t>(container);
    disk.bus = disk.target = disk.lun = disk.host = -1;
    if (channel.request(FSACTL_QUERY_DISK, &disk) != 0) {
        RirUxDbgFilePrintf(DebugModule::IOCTL, 2, "-- %s, Failed ioctl:FSACTL_QUERY_DISK, errno=%d:%s\n", caller, errno,
                           std::strerror(errno));
        throw RIR_STS_UX_IOCTL_FAILED;
    }
    const auto yes = [](std::uint32_t flag) { return flag ? "TRUE" : "FALSE"; };
    RirUxDbgFilePrintf(DebugModule::DRIVER, 3, "%s: ctr=%d, Instance=%d, Bus=%d, Target=%d, Lun=%d, Valid=%s, Locked=%s, Deleted=%s\n",
                       caller, container, disk.host, disk.bus, disk.target, disk.lun, yes(disk.valid), yes(disk.locked), yes(disk.deleted));
    return disk;
}

int openDisk(const std::string& name) { return open(hostPath("/dev/" + name).c_str(), O_RDONLY | O_CLOEXEC); }

std::string diskByAddress(const UvoQueryDisk& disk, const std::vector<HostDisk>& disks) {
    if (disk.host > 0xFF) return {}; // a disk tells no more of it
    const auto byte = [](int value) { return static_cast<std::uint32_t>(value) & 0xFF; };
    const std::uint32_t address = byte(disk.host) << 24 | byte(disk.bus) << 16 | byte(disk.lun) << 8 | byte(disk.target);
    const auto found = std::ranges::find(disks, address, &HostDisk::address);
    return found == disks.end() ? std::string() : found->name;
}

// The kernel's folder of a SCSI device has an entry "block", or "block:sdb" in older ones: a link to the disk's own folder,
// or a folder that holds it.
std::string diskInSysfs(const UvoQueryDisk& disk) {
    const std::string host = "/sys/class/scsi_host/host" + std::to_string(disk.host) + "/device/";
    const std::string address = formatted("%d:%d:%d:%d", disk.host, disk.bus, disk.target, disk.lun);
    const std::string target = "target" + address.substr(0, address.rfind(':')) + "/";
    for (const std::string& device : {host + target + address, host + address}) {
        for (const std::string& name : faux_NamesIn(device, "block")) {
            if (name != "block" && !name.starts_with("block:")) continue;
            std::error_code noLink;
            const std::filesystem::path link = std::filesystem::read_symlink(hostPath(device + "/" + name), noLink);
            if (!noLink) return link.filename();
            for (const std::string& inner : faux_NamesIn(device + "/" + name)) return inner;
        }
    }
    return {};
}

// Makes the kernel look at the drive's address again; older kernels take a command for one device instead.
void scan(const FAUX_DISK& disk, const char* legacyCommand) {
    const std::string address = formatted("%d %d %d\n", disk.bus, disk.target, disk.lun);
    if (faux_Write(formatted("/sys/class/scsi_host/host%d/scan", disk.instance), address)) return;
    faux_Write("/proc/scsi/scsi", formatted("scsi %s %d 0 %d %d\n", legacyCommand, disk.instance, disk.target, disk.lun));
}
} // namespace

RIR_CONTAINER_USAGE faos_CtrGetUsage(FAUX_COMM_CONTEXT& channel, int container) {
    const UvoQueryDisk disk = query(channel, container, "faos_CtrGetUsage");
    if (disk.locked) return RIR_CU_UX_OPEN;
    if (disk.deleted) return RIR_CU_UX_DELETED;
    if (!disk.valid) return RIR_CU_UX_UNKNOWN;
    return disk.unmapped ? RIR_CU_UX_UNMAPPED : RIR_CU_UX_VALID;
}

std::vector<HostDisk> faux_HostDisks() {
    std::vector<HostDisk> disks;
    std::vector<std::string> names = faux_NamesIn("/dev", "sd");
    std::erase_if(names, [](const std::string& name) { return name.size() != 3 || name[2] < 'a' || name[2] > 'z'; });
    std::ranges::sort(names);
    for (const std::string& name : names) {
        const int descriptor = openDisk(name);
        if (descriptor < 0) continue;
        UvoDiskIdLun id{};
        if (ioctl(descriptor, diskGetIdLun, &id) == 0) disks.push_back({name, id.address});
        close(descriptor);
    }
    return disks;
}

FAUX_DISK faux_CtrGetInstanceBusTargetLunAndDiskDeviceName(FAUX_COMM_CONTEXT& channel, int container, const std::vector<HostDisk>& disks) {
    const UvoQueryDisk disk = query(channel, container, "faux_CtrGetInstanceBusTargetLunAndDiskDeviceName");
    std::string name = diskByAddress(disk, disks);
    const bool found = !name.empty();
    if (!found) name = diskInSysfs(disk);
    if ((!found && !name.empty()) || disk.unmapped) {
        // The first read makes the kernel map the disk.
        if (const int descriptor = openDisk(name); descriptor >= 0) {
            char byte;
            [[maybe_unused]] const ssize_t count = read(descriptor, &byte, 1);
            close(descriptor);
        }
    }
    constexpr int unknownInstance = 99;
    return {disk.host == -1 ? unknownInstance : disk.host, disk.bus, disk.target, disk.lun, name.substr(0, 9), disk.valid != 0};
}

void faux_DeleteDisk(FAUX_COMM_CONTEXT& channel, int container) {
    UvoDeleteDisk disk{0, static_cast<std::uint32_t>(container)};
    int error = 0;
    pollUntil(4000, 1000, [&] {
        error = channel.request(FSACTL_DELETE_DISK, &disk) == 0 ? 0 : errno;
        return error != EBUSY;
    });
    if (error != 0) {
        RirUxDbgFilePrintf(DebugModule::IOCTL, 2, "-- faos_CtrRemovalComplete, Failed ioctl:FSACTL_DELETE_DISK, errno=%d:%s\n", error,
                           std::strerror(error));
        throw RIR_STS_UX_IOCTL_FAILED;
    }
}

void faux_ExposeCtrToOs(FAUX_COMM_CONTEXT& channel, int container) {
    scan(faux_CtrGetInstanceBusTargetLunAndDiskDeviceName(channel, container), "add-single-device");
}

void faux_UnExposeCtrToOs(const FAUX_DISK& disk) {
    // The scan behind it brings back a drive that was only cleared; a deleted one stays away.
    faux_Write(formatted("/sys/class/scsi_device/%d:%d:%d:%d/device/delete", disk.instance, disk.bus, disk.target, disk.lun), "1");
    scan(disk, "remove-single-device");
}

std::string faos_ContainerSpecialFile(FAUX_COMM_CONTEXT& channel, int container, const std::vector<HostDisk>& disks) {
    const std::string name = faux_CtrGetInstanceBusTargetLunAndDiskDeviceName(channel, container, disks).name;
    return name.empty() ? name : "/dev/" + name;
}

void faux_ReReadPartitionTable(FAUX_COMM_CONTEXT& channel, int container) {
    const std::string file = faos_ContainerSpecialFile(channel, container);
    const int descriptor = file.empty() ? -1 : open(hostPath(file).c_str(), O_RDONLY | O_CLOEXEC);
    if (descriptor < 0) return;
    ioctl(descriptor, diskReReadPartitions);
    close(descriptor);
}

std::optional<std::string> faux_MountTable() {
    std::optional<std::string> table = faux_TextOf("/etc/mtab");
    return table ? table : faux_TextOf("/proc/self/mounts"); // a small system or a container may have only this one
}

std::string faux_MountPoint(std::string disk, const std::string& mountTable) {
    if (!disk.starts_with('/')) return {}; // lines of other file systems begin with any word, "none" too
    if (const std::size_t raw = disk.find("rdsk"); raw != disk.npos) disk.erase(raw, 1); // the table names the block device
    std::string ofPartition;
    std::istringstream lines(mountTable);
    for (std::string line; std::getline(lines, line);) {
        std::string device, point;
        if (!line.starts_with(disk) || !(std::istringstream(line) >> device >> point)) continue;
        if (device == disk) return point;
        if (ofPartition.empty() && device.find_first_not_of("0123456789", disk.size()) == device.npos) ofPartition = point;
    }
    return ofPartition;
}

int faos_ContainerIsMounted(const std::string& name) { return !faux_MountPoint(name, faux_MountTable().value_or("")).empty(); }
