// SETSTATE makes and removes hot spares, fails drives and forces logical devices online.
#include <algorithm>
#include <string>
#include <vector>

#include "RaidModel/Interface/Chunk.h"
#include "cli/ZentFunction.h"
#include "cli/display/Texts.h"
#include "storlib/util/Blocks.h"
#include "storlib/util/Progress.h"

namespace {

// Why the drive cannot stand in for a member of the logical device; empty when it can.
std::string obstacle(const HardDrive& spare, const LogicalDrive& logicalDrive) {
    switch (spare.fitAsSpare(logicalDrive)) {
        case SpareFit::noRedundancy:
            return formatted("invalid target RAID level (%s).\n", getRAIDLevelString(logicalDrive.getRaidLevel()));
        case SpareFit::tooSmall:
            return "candidate spare too small.\n";
        case SpareFit::sataForSas:
            return "SATA drive cannot protect SAS array.\n";
        case SpareFit::sasForSata:
            return "SAS drive cannot protect SATA array.\n";
        case SpareFit::good:
            break;
    }
    return "";
}

struct SetState : ZentFunction {
    using ZentFunction::ZentFunction;

    int execute(Words& words) override {
        Adapter& adapter = controller(itself);
        if (words.choice({"LOGICALDRIVE", "DEVICE"}) == 0) return forceOnline(adapter, words);
        loadArguments(adapter, words);

        HardDrive& drive = device<HardDrive>(address, "The device specified is not a hard drive.\n");
        const EnumPhysicalDeviceState state = drive.getState();
        const bool dedicated = !protectedDrives.empty();
        if (state == driveRawVantix) refuse("The action is not supported for Vantix device.\n");
        if (requested == driveHotSpare) {
            needRaidConnector(adapter);
            if (!adapter.isRedundantRaidLevelSupported()) refuse("The controller does not support hot spare.\n");
        }
        if (requested == state && !dedicated) refuse("The %s device is already in the %s state.\n", "physical", getPhysicalState(state));
        if (adapter.getFunctionalMode() == modeHBA)
            refuse("The controller is in HBA mode. Changing of states is not allowed in this mode.\n");

        if (requested == driveHotSpare) return makeSpare(adapter, drive);
        if (requested == driveFailed) {
            if (state == driveStandby || state == drivePartitioned || state == driveFailed) cannotChange(drive);
            return done(run.library->downHardDrive(address, true));
        }
        if (state == driveHotSpare) {
            if (!dedicated && drive.getSpareType() == spareDedicated) need(allLogicalDrives | toSucceed); // it may protect more
            if (!dedicated) return done(run.library->deleteHotSpare(address));
            if (drive.getSpareType() != spareDedicated) refuse("The specified spare is NOT of type: %s.\n", "DHS");
            return done(run.library->deleteAssignedHotSpare(address, protectedDrives));
        }
        if (state != driveFailed) cannotChange(drive);
        print("The requested command will start Rescan operation in the background and can take upto 10 mins to complete.\n");
        return done(run.library->downHardDrive(address, false));
    }

private:
    Addr address;
    EnumPhysicalDeviceState requested{};
    AddrCollection protectedDrives; // empty: the request is not about a dedicated spare

    void loadArguments(Adapter& adapter, Words& words) {
        address = at(adapter, words.device());
        constexpr EnumPhysicalDeviceState states[] = {driveReady, driveFailed, driveHotSpare};
        requested = states[words.choice({"RDY", "DDD", "HSP"})];
        if (requested != driveFailed && words.take("LOGICALDRIVE")) {
            do {
                const Addr& named = logicalDrive(adapter, words.number(), Bound::TopLevel).getAddr();
                if (std::ranges::find(protectedDrives, named) == protectedDrives.end()) protectedDrives.addAddr(named);
            } while (words.more());
        } else if (requested != driveFailed && words.take("TESSEL")) {
            needTessel(adapter);
            const LogicalDrive* tessel = GetTessel(adapter);
            if (!tessel) notThere(" No Tessel 3.0 found\n");
            protectedDrives.addAddr(tessel->getAddr());
            if (!find<PhysicalDevice>(address)) invalid("The device specified does not exist.\n");
            const HardDrive* drive = find<HardDrive>(address);
            if (!drive) invalid("The device specified is not a hard drive.\n");
            if (!drive->IsNonSpinning()) refuse("The selected drive(s) are not SSDs\n");
        }
        words.end();
    }

    [[noreturn]] void cannotChange(const HardDrive& drive, const char* advice = "") {
        refuse("Cannot change device state from %s to %s\n\n%s", getPhysicalState(drive.getState()), getPhysicalState(requested), advice);
    }

    int makeSpare(Adapter& adapter, HardDrive& drive) {
        need(allLogicalDrives); // a member of an unread one looks ready
        ProgressCollection tasks;
        if (const Ret read = run.library->getTasks(address, tasks); read.getReturn() != retSuccess) return done(read);
        if (tasks.getProgressCount() && tasks.getProgress(0).getType() != taskNone &&
            tasks.getProgress(0).getStatus() == taskStateInProgress)
            refuse("The %s device has a running task.\n", "physical");

        std::vector<HardDrive*> spares = each<HardDrive>(&adapter);
        std::erase_if(spares, [](const HardDrive* other) { return other->getState() != driveHotSpare; });
        if (adapter.getExtendedLimitVersion()) {
            needRoom(adapter, limitSpares, std::ssize(spares));
            if (protectedDrives.size() > 1) needPooledSpares(adapter);
        }
        if (drive.getBlockSize() == largeBlock && !adapter.getFeature(feat4KSupport))
            refuse("The controller does not support operation on a physical device with 4K block size. \n");
        return protectedDrives.empty() ? makeGlobalSpare(adapter, drive, spares) : makeDedicatedSpare(adapter, drive, spares);
    }

    // For one more than the controller has, of this kind or of all.
    void needRoom(const Adapter& adapter, Limit limit, std::ptrdiff_t present, const char* kind = nullptr) {
        const int most = adapter.getLimit(limit);
        if (present < most) return;
        if (!kind) refuse("The maximum number of spares allowed for this controller\nhave already been configured.\n");
        refuse("The maximum number of %s spares( %d ) allowed for this controller have already been configured.\n", kind, most);
    }

    void needPooledSpares(const Adapter& adapter) {
        if (adapter.getLimit(limitPooledSpares) == 0) refuse("Pooled spare feature is not supported on this controller.\n");
    }

    int makeDedicatedSpare(Adapter& adapter, HardDrive& drive, const std::vector<HardDrive*>& spares) {
        const bool extended = adapter.getExtendedLimitVersion() != 0;
        if (!extended) needRoom(adapter, limitDedicatedSparesPerDrive, std::ssize(spares));

        std::vector<LogicalDrive*> logicalDrives;
        for (const Addr& one : protectedDrives) {
            LogicalDrive* found = find<LogicalDrive>(one);
            if (!found) throw Stop{cmdAborted};
            if (found->getBlockSize() != drive.getBlockSize())
                refuse(
                    "Cannot perform operation. The block size of member drives of one or more logical devices does not match the physical "
                    "device block size of %s \n",
                    getBlockSizeString(drive.getBlockSize()));
            if (found->getState() == logicalFailed)
                refuse("Logical device is in failed state. Hotspare cannot be assigned to failed logical device.\n");
            logicalDrives.push_back(found);
        }
        bool refused = false;
        for (LogicalDrive* found : logicalDrives) {
            const std::string reason = obstacle(drive, *found);
            if (!reason.empty())
                print("The candidate spare cannot protect logical device %d, %s", found->getLogicalDriveID(), reason.c_str());
            refused = refused || !reason.empty();
        }
        if (refused) throw Stop{cmdAborted};

        if (drive.getState() == driveReady) {
            if (extended)
                needRoom(adapter, limitDedicatedSpares, std::ranges::count(spares, spareDedicated, &HardDrive::getSpareType), "dedicated");
        } else if (drive.getState() == driveHotSpare) {
            leaveOutProtected(adapter, drive, spares);
        } else {
            cannotChange(drive, drive.getState() == driveRaw ? "" : "Please initialize the disk and try again\n");
        }
        return done(run.library->createAssignedHotSpare(address, protectedDrives));
    }

    // A drive that is a dedicated spare already is only given the logical devices that are new to it.
    void leaveOutProtected(Adapter& adapter, const HardDrive& drive, const std::vector<HardDrive*>& spares) {
        if (drive.getSpareType() == spareGlobal) refuse("The device is already a Global Spare.\n");
        if (drive.getSpareType() != spareDedicated) refuse("The device is already a Standby Spare.\n");
        const std::vector<std::int32_t> own(drive.getSpareList(), drive.getSpareList() + drive.getSpareListSize());
        std::erase_if(protectedDrives, [&](const Addr& one) {
            return std::ranges::find(own, static_cast<std::int32_t>(one.getLogicalDriveID())) != own.end();
        });
        if (protectedDrives.empty()) refuse("The device is already a Dedicated Spare.\n");

        const auto pooled = std::ranges::count_if(
            spares, [](const HardDrive* spare) { return spare->getSpareType() == spareDedicated && spare->getSpareListSize() > 1; });
        const bool pools = !own.empty() || protectedDrives.size() > 1;
        if (!pools || !adapter.getExtendedLimitVersion()) return;
        needPooledSpares(adapter);
        needRoom(adapter, limitPooledSpares, pooled, "pooled");
    }

    int makeGlobalSpare(Adapter& adapter, HardDrive& drive, const std::vector<HardDrive*>& spares) {
        if (adapter.getExtendedLimitVersion())
            needRoom(adapter, limitGlobalSpares, std::ranges::count(spares, spareGlobal, &HardDrive::getSpareType), "global");
        needRoom(adapter, limitGlobalSpares, std::ssize(spares));
        if (drive.getState() != driveReady) cannotChange(drive);
        const auto unprotected = [&](const LogicalDrive* other) {
            return other->getBlockSize() == drive.getBlockSize() && drive.fitAsSpare(*other) != SpareFit::good;
        };
        if (std::ranges::any_of(each<LogicalDrive>(&adapter), unprotected))
            print("One or more existing logical devices cannot be protected by this spare.\n");
        print("This global hot spare will only protect logicals whose member block size is %s.\n",
              getBlockSizeString(drive.getBlockSize()));
        return done(run.library->createGlobalHotSpare(address));
    }

    int forceOnline(Adapter& adapter, Words& words) {
        const std::uint32_t number = words.number();
        words.choice({"OPTIMAL"});
        const bool advanced = words.take("advanced");
        if (advanced && words.word() != "nocheck") throw Stop{cmdInvalidArguments};
        words.end();

        needFeature(adapter, featForceOnline);
        const LogicalDrive* const cache = GetTessel(adapter); // what it has not written is lost unless it comes back
        const bool isCache = cache && cache->getLogicalDriveID() == number;
        const LogicalDrive& target = isCache ? *cache : logicalDrive(adapter, number, Bound::TopLevel);
        print("\n");
        if (adapter.IsDDRCachePreservationEnabled())
            notPreserved(adapter, "The controller's cache is in preserved state, force online is not allowed.\n");
        if (!advanced && !target.canBeForcedOnline()) explainRefusal(target.getForceOnlineFlags());
        warnOfForcing(advanced);
        confirm();
        const Ret ret =
            run.library->setLogicalDriveState(target.getAddr(), logicalOptimal, advanced ? forceOnlineNoCheck : forceOnlineNormal, 0);
        tellOutcome(ret.getReturn() == retSuccess, advanced);
        return done(ret);
    }

    void warnOfForcing(bool advanced) {
        print("%s", advanced ? "Attention: Using advanced options to force a logical device online is a dangerous operation and\n"
                               "requires substantial knowledge of the RAID level and the nature of the logical device failure.\n"
                               "Even if this operation can force the logical device online,\n"
                               "all data on this logical device may be lost if one or more disks contain outdated data.\n\n"
                               "All available disk segments that constitute this logical device will be forced online;\n"
                               "the data they contain will be used as valid data.\n"
                               "If you are not sure, abort and contact your service representative.\n"
                             : "Attention:  Forcing a logical device online is not guaranteed to succeed and\n"
                               "should be used as a last resort.  Before using this command, try to restore\n"
                               "the logical device by performing a bus rescan or restarting your server.\n"
                               "This logical device might contain corrupt data.\n");
    }

    void tellOutcome(bool online, bool advanced) {
        if (online) {
            print("%s", advanced ? "The logical device has been forced online.\n"
                                   "You should check the integrity of your data and file system now.\n"
                                   "After you check the data and file system, if there are disks missing from this logical device,\n"
                                   "you should replace them and allow a rebuild task to bring the logical device back to Optimal.\n\n"
                                   "If all disks of this logical device are online, and you have checked your data and file system,\n"
                                   "you should start a Verify with fix task on this logical device;\n"
                                   "otherwise you may experience further data corruption if additional disks fail.\n"
                                 : "The logical device has been forced online.\n"
                                   "You should check the integrity of your data and file system now.\n"
                                   "If there are still missing members of this logical device, you should\n"
                                   "reinsert or replace them now and allow a rebuild task to complete.\n"
                                   "Then, confirm that the logical device status changes to Optimal.\n");
        } else {
            print("%s", advanced ? "The logical device could not be forced online using the advanced force option.\n"
                                 : "The logical device could not be forced online.\n"
                                   "Please check your disks, connectors, power supplies, etc. and try again.\n\n"
                                   "Expert users may rerun SETSTATE with advanced options\n");
        }
    }

    [[noreturn]] void explainRefusal(std::uint32_t flags) {
        static constexpr struct {
            std::uint32_t flags;
            const char* reason;
        } reasons[] = {
            {0x20000000,
             "This logical device cannot be forced online.\n"
             "The controller cannot find enough disks that were part of this logical device.\n"},
            {0x40000000,
             "This logical device cannot be forced online.\n"
             "The controller cannot find any disks that were part of this logical device.\n"
             "Please ensure that your disks and disk enclosures are connected and powered on.\n"},
            {0x08000002,
             "The controller cannot find all of the disks of this logical device present when it failed.\n"
             "Reinsert the disks that were present when this logical device went offline, and try again.\n\n"
             "Expert users may rerun SETSTATE with advanced options.\n"},
            {0x10000002,
             "The controller cannot determine the order of the disk failures of this logical device.\n"
             "Remove all disks that failed before this logical device went offline, then try again.\n\n"
             "Expert users may rerun SETSTATE with advanced options.\n"},
            {0x80000002,
             "The controller has identified two independent halves of this logical device.\n"
             "You should remove the disks that constitute one of these halves.\n"
             "Then, perform a bus rescan on your controller and try this command again.\n\n"
             "Expert users may rerun SETSTATE with advanced options.\n"},
        };
        const auto set = [&](std::uint32_t bits) { return (flags & bits) == bits; };
        for (const auto& row : reasons)
            if (set(row.flags)) refuse("%s", row.reason);
        refuse(
            "This logical device cannot be forced online.\n"
            "The controller reported an unsupported combination of force online flags 0x%x.\n",
            flags);
    }
};

} // namespace

extern const CommandRow setStateRow{
    "SETSTATE",
    make<SetState>,
    " SETSTATE                | manually sets the state of a physical or logical device\n",
    " Usage: SETSTATE <Controller#> DEVICE <Channel# ID#> <State> [LOGICALDRIVE <LD#> [LD#] ... ] [noprompt] [nologs]\n"
    " Usage: SETSTATE <Controller#> LOGICALDRIVE <LogicalDrive#> OPTIMAL [ADVANCED option] [noprompt] [nologs]\n"
    " Usage: SETSTATE <Controller#> DEVICE <Channel# ID#> <State> TESSEL\n"
    " ===================================================================================\n"
    "\n"
    " Redefine the state of a physical or logical device from its\n"
    " current state to the designated state.\n"
    "\n"
    "   DEVICE parameters\n"
    "    Channel# ID#     : The Channel and ID of the device whose state will be altered.\n"
    "    Physical states  : HSP, Create a hot spare from a ready drive.\n"
    "                            Optional [LOGICALDRIVE <LD#> [LD#] ...] parameters\n"
    "                            Dedicates the HSP to one or more logical devices.\n"
    "                     : RDY, Remove a hot spare designation.\n"
    "                            Optional [LOGICALDRIVE <LD#> [LD#] ...] parameters\n"
    "                            removes a dedicated HSP from one or more logical devices.\n"
    "                            Attempts to change drive from Failed to Ready.\n"
    "                     : DDD, Force a drive to Failed.\n"
    "\n"
    "   LOGICALDRIVE parameters\n"
    "    LogicalDrive#    : logical device ID to be forced optimal.\n"
    "    ADVANCED         : Optional parameter indicating an advanced option will be attempted.\n"
    "    Advanced Options   Attention!: using advanced options is dangerous and may result in data loss.\n"
    "       nocheck       : Force optimal without a consistency check. \n"
    "\n"
    "   TESSEL          : This creates a dedicated hot spare for the tessel provided its a SSD\n"
    "    noprompt         : Don't prompt for confirmation.\n"
    "\n",
};
