// What the host's kernel and the driver are told about logical and physical drives.
#include "Command/Qor/common/logical/expose.h"
#include "Command/Qor/common/physical/checks.h"
#include "tests/api/SimulatedHost.h"

namespace {
class HostDisksTest : public SimulatedHost {
protected:
    HostDisksTest() {
        // Finds the directory of the controller's own host. The path is kept without the folder in
        // front, since read() and write() add it; it stays empty if there is no such host.
        for (const auto& entry : std::filesystem::directory_iterator(folder + "/sys/class/scsi_host")) {
            const std::string name = entry.path().filename();
            if (name == "host" + std::to_string(context().channel.scsiHost)) host = "/sys/class/scsi_host/" + name;
        }
    }
    std::string deleted(unsigned number) const {
        return read("/sys/class/scsi_device/" + std::to_string(context().channel.scsiHost) + ":0:" + std::to_string(number) +
                    ":0/device/delete");
    }
    // A disk of the host that is this logical drive.
    void addDisk(const std::string& name, std::uint32_t number) const {
        // The host number is in the top byte and the target in the lowest, as the kernel packs
        // them for SCSI_IOCTL_GET_IDLUN.
        const std::uint32_t words[] = {context().channel.scsiHost << 24 | number, 1, 0};
        write("/dev/" + name, "UVOD" + std::string(reinterpret_cast<const char*>(words), sizeof words));
    }

    std::string host;
};
} // namespace

TEST_F(HostDisksTest, AnOpenDriveIsOnlyRemovedByForce) {
    EXPECT_EQ(CT_GetContainerUsage(context(), 0), RIR_CU_UX_VALID);
    does({"open", "0", "on"});
    EXPECT_EQ(CT_GetContainerUsage(context(), 0), RIR_CU_UX_OPEN);
    EXPECT_EQ(attempt([&] { RirPrepareCtrForRemoval(context(), 0, false); }), 480U);
    // Force gets past the open file and still delivers the record that RirCtrRemovalComplete()
    // needs.
    EXPECT_NE(RirPrepareCtrForRemoval(context(), 0, true), nullptr);
    forget();
    // The limit is one past the last number the host can see, so the answer is known without
    // sending anything.
    EXPECT_EQ(CT_GetContainerUsage(context(), hostLimit(context())), RIR_CU_NONE);
    EXPECT_TRUE(log().empty());
    answers("500/2/4", "w3=0"); // how many the host sees
    // The count is asked for when opening. An answer of 0 must not become the limit, or drive 0
    // would be reported as RIR_CU_NONE.
    reopen();
    EXPECT_EQ(CT_GetContainerUsage(context(), 0), RIR_CU_UX_OPEN);
}

TEST_F(HostDisksTest, ARefusedRemovalLeavesTheDiskAlone) {
    // With true for a failed removal the record is just given back: the host keeps its disk and
    // the drive is usable as before.
    RirCtrRemovalComplete(context(), true, RirPrepareCtrForRemoval(context(), 0, false));
    EXPECT_EQ(deleted(0), "");
    EXPECT_EQ(read(host + "/scan"), "");
    EXPECT_EQ(CT_GetContainerUsage(context(), 0), RIR_CU_UX_VALID);

    RirCtrRemovalComplete(context(), false, RirPrepareCtrForRemoval(context(), 0, false));
    // The old disk is first deleted in sysfs; the scan then gets channel, target and lun of the
    // same address.
    EXPECT_EQ(deleted(0), "1");
    EXPECT_EQ(read(host + "/scan"), "0 0 0\n");
    EXPECT_EQ(CT_GetContainerUsage(context(), 0), RIR_CU_UX_DELETED);
}

TEST_F(HostDisksTest, ABusyDriverIsAskedFiveTimes) {
    // Prepared before the driver turns busy, so that the failure falls into the completion and not
    // into the preparation.
    auto record = RirPrepareCtrForRemoval(context(), 0, false);
    // Error 16 is EBUSY. A hundred refusals are far more than needed, so it is the caller's own
    // limit that ends the attempts.
    does({"override", "0x163", "times=100", "errno=16"});
    forget();
    EXPECT_EQ(attempt([&] { RirCtrRemovalComplete(context(), false, std::move(record)); }), 479U);
    EXPECT_EQ(log().size(), 5U);
}

TEST_F(HostDisksTest, ExposingScansUnlessTheHostNeedsNoCalls) {
    context().info.adapterOptions |= 0x2000000;
    RirExposeCtrToOs(context(), 1);
    EXPECT_EQ(read(host + "/scan"), "");
    context().info.adapterOptions &= ~0x2000000U;
    RirExposeCtrToOs(context(), 1);
    EXPECT_EQ(read(host + "/scan"), "0 1 0\n");
    std::filesystem::remove(folder + host + "/scan");
    // Without the scan file of sysfs the older interface in /proc takes over, where the host
    // number is part of the command.
    std::filesystem::create_directories(folder + "/proc/scsi");
    write("/proc/scsi/scsi", "");
    RirExposeCtrToOs(context(), 1);
    EXPECT_EQ(read("/proc/scsi/scsi"), "scsi add-single-device " + std::to_string(context().channel.scsiHost) + " 0 1 0\n");
}

TEST_F(HostDisksTest, FindsTheDeviceFileByAddressOrInSysfs) {
    EXPECT_EQ(faos_ContainerSpecialFile(context(), 1), "");
    const std::string address = std::to_string(context().channel.scsiHost) + ":0:1:0";
    std::filesystem::create_directories(folder + host + "/device/" + address + "/block/sdq");
    EXPECT_EQ(faos_ContainerSpecialFile(context(), 1), "/dev/sdq");
    // Now both ways lead to a disk. The one whose device answers with the address wins over the
    // name found in sysfs.
    addDisk("sdc", 1);
    EXPECT_EQ(faos_ContainerSpecialFile(context(), 1), "/dev/sdc");
    write("/etc/mtab", "none /run/credentials ramfs ro 0 0\n/dev/sdc1 / ext4 rw 0 0\n");
    EXPECT_TRUE(faos_ContainerIsMounted("/dev/sdc"));
    // The mounted partition sdc1 counts for the disk sdc. An empty name is the start of any line
    // and "none" stands in the table itself, but neither is a device.
    for (const char* other : {"/dev/sdd", "none", ""}) EXPECT_FALSE(faos_ContainerIsMounted(other)) << other;
}

TEST_F(HostDisksTest, ScsiCommandsCheckTheirArgumentsAndReportTheDriver) {
    const std::uint8_t cdb[6] = {};
    std::uint8_t sense[18] = {};
    FAOS_SCSI_COMMAND command;
    command.cdb = cdb;
    command.wantSense = true;
    const auto send = [&] { return faos_SendScsiCommand(context().channel, {}, command); };
    // Sense data is wanted, but there is no buffer for it yet.
    EXPECT_EQ(send(), 7U);
    command.sense = sense;
    // Error 25, ENOTTY, is what a driver returns for a request it does not know; it has a status
    // of its own instead of the general 479.
    answers("0x4204C", "errno=25");
    EXPECT_EQ(send(), 66U);
    command.direction = RIR_SCSI_DATA_IN;
    // Data is to come in without a buffer. The driver would still answer with 66, so 7 shows that
    // the arguments are checked before anything is sent.
    EXPECT_EQ(send(), 7U);
}

TEST_F(HostDisksTest, ResetsTheControllerThroughTheKernel) {
    EXPECT_EQ(faos_ResetController(context().channel), 1U);
    // The length is given because the zero byte is part of what is written; a plain literal would
    // end before it.
    EXPECT_EQ(read(host + "/reset_host"), std::string("!\0", 2));
}

TEST_F(HostDisksTest, LeavesHostZeroAloneWhenTheControllersHostIsUnknown) {
    std::filesystem::remove_all(folder + "/sys/bus/pci/drivers/uvoraid");
    std::filesystem::create_directories(folder + "/sys/class/scsi_host/host0");
    write("/sys/class/scsi_host/host0/reset_host", "");
    // The host number is looked up again on opening, this time without the driver's directory. If
    // "unknown" were kept as 0, the reset would hit host0, which belongs to something else.
    reopen();
    EXPECT_EQ(faos_ResetController(context().channel), RIR_STS_NO_RESET_FILE);
    EXPECT_EQ(read("/sys/class/scsi_host/host0/reset_host"), "");
}
