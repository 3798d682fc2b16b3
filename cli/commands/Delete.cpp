// DELETE removes logical devices, JBODs and the SSD cache device.
#include <algorithm>
#include <string>
#include <vector>

#include "cli/Questions.h"
#include "cli/ZentFunction.h"
#include "storlib/os/rir_status.h"

namespace {

// Reads which kind of device to delete, checks the request against the current snapshot of the
// controller, asks for confirmation and then calls the library. The paths for logical devices,
// JBODs and the Tessel share the order words, controller, checks, question, request, so a refusal
// comes before anything is deleted. Logical devices go either in one request or one by one,
// depending on a feature of the controller. The one-by-one loops pass over devices that cannot go,
// stop at the first failed request and may renew the snapshot between two deletions.
class Delete : public ZentFunction {
public:
    using ZentFunction::ZentFunction;

    int execute(Words& words) override {
        // The result is a position in this list, so the order of the words must match the case
        // labels. TESSEL, at position 2, falls to the default branch.
        switch (words.choice({"LOGICALDRIVE", "JBOD", "TESSEL"})) {
            case 0:
                return deleteLogicalDrives(words);
            case 1:
                return deleteJBODs(words);
            default:
                words.end();
                return deleteTessel(controller(itself));
        }
    }

private:
    // ---- Logical devices ----

    int deleteLogicalDrives(Words& words) {
        const bool all = words.take("ALL");
        std::vector<std::uint32_t> ids;
        // Stops at the first word that is not a number, which leaves PRESERVEPARTITION for the
        // take() below. With ALL the loop does not run and ids stays empty.
        while (!all) {
            const auto id = words.maybeNumber();
            if (!id) break;
            // Repeats are dropped because the count matters later: "3 3" becomes the single device
            // 3, and "3 3 5" becomes 3 and 5. In deleteEach a repeat would also ask for the same
            // device twice.
            if (std::ranges::find(ids, *id) == ids.end()) ids.push_back(*id);
        }
        if (!all && ids.empty()) throw Stop{cmdInvalidArguments};
        // The word is only looked for with ALL or at least two different numbers. After a single
        // number it stays unread for words.end() to deal with.
        const bool preserve = (all || ids.size() > 1) && words.take("PRESERVEPARTITION");
        words.end();
        Adapter& adapter = controller(itself);
        const auto isKnown = [&](std::uint32_t id) { return find<LogicalDrive>(at(adapter, id)); };
        // One number missing from the snapshot is enough to bring in the wider requirement. ALL
        // needs its own test, because all_of over the empty ids would be true.
        if (all || preserve || !std::ranges::all_of(ids, isKnown)) need(allLogicalDrives);
        return adapter.getFeature(featDeleteContainerAll) == 1 ? deleteSet(adapter, ids, all, preserve)
                                                               : deleteEach(adapter, ids, all, preserve);
    }

    // In one request; the controller says what it kept.
    int deleteSet(Adapter& adapter, std::vector<std::uint32_t> ids, bool all, bool preserve) {
        // With ALL, ids is still empty here, so this branch means exactly one named device, which
        // gets its own checks and questions. Otherwise one question covers the whole set, and
        // preserve only changes its wording.
        if (ids.size() == 1) {
            LogicalDrive* drive = find<LogicalDrive>(at(adapter, ids[0]));
            // drive may be null here. canGo() returns false for null, so the dereference on the
            // next line depends on this order.
            if (!canGo(adapter, ids[0], drive)) return cmdFailed;
            if (!agreedToDelete(*drive)) return cmdAborted;
        } else {
            print("\nWARNING: All data%s on the logical devices will be deleted.\n\n", preserve ? "" : " and partitions");
            confirm("");
        }
        // Has to be copied before the call, since ids afterwards holds the devices that were left.
        // With ALL it is taken from the adapter, as ids names none.
        const std::vector<std::uint32_t> asked = all ? adapter.getUsersLogicalDrives() : ids;
        const Ret result =
            run.library->deleteMultipleLogicalDrives(adapter.getAddr(), ids, preserve ? deletePreservePartitions : deleteForceAll, all);
        const bool keptAll = result.getAPIReturn() == RIR_STS_NOTHING_TO_DELETE && !asked.empty(); // the list is empty then
        // Comes before the result is checked, so that devices left over are also named when the
        // request failed.
        listKept(adapter, keptAll ? asked : ids);
        if (keptAll) return cmdFailed;
        if (result.getReturn() != retSuccess) return done(result);
        // The library succeeds also when it left some out. With PRESERVEPARTITION it was asked to, unless they do not exist.
        const auto exists = [&](std::uint32_t id) { return !adapter.isControllersOwn(id) && find<LogicalDrive>(at(adapter, id)); };
        // An empty ids means that nothing was left. If 1, 2 and 3 were asked for with
        // PRESERVEPARTITION and 2 comes back, the command completes, provided 2 exists; without
        // that word, the same leftover makes it fail.
        return ids.empty() || (preserve && std::ranges::all_of(ids, exists)) ? cmdCompleted : cmdFailed;
    }

    int deleteEach(Adapter& adapter, std::vector<std::uint32_t> ids, bool all, bool preserve) {
        if (all) {
            run.log.event(formatted("MaxToplevelVolumes : %u", adapter.getMaxTopLevelLogicalDrives()));
            ids = adapter.getUsersLogicalDrives();
        }
        // Only ALL can get here with an empty list, since the caller rejects a request without
        // numbers.
        if (ids.empty()) refuse("No logical devices scheduled for deletion.\n");
        for (const std::uint32_t id : ids)
            if (run.debug) print("Logical device %u scheduled for deletion.\n", id);
        std::vector<std::uint32_t> kept;
        for (const std::uint32_t id : ids) {
            print("\n");
            // Looked up anew in each round, because deleted() may have renewed the snapshot since
            // the last one.
            const LogicalDrive* drive = find<LogicalDrive>(at(adapter, id));
            // With PRESERVEPARTITION such a device is set aside without a question and reported
            // after the loop. A missing device does not match and goes on to canGo(), which says
            // so.
            if (drive && preserve && (drive->isReconfiguring() || drive->mayHoldData())) {
                kept.push_back(id);
            } else if (canGo(adapter, id, drive) && agreedToDelete(*drive)) {
                // A failed request ends the loop and leaves the remaining devices untouched. An
                // obstacle or a "no" only skips the current device.
                if (!deleted(run.library->deleteLogicalDrive(drive->getAddr()))) break;
            }
        }
        listKept(adapter, kept);
        return outcome();
    }

    void listKept(const Adapter& adapter, std::vector<std::uint32_t> ids) {
        std::ranges::sort(ids);
        for (const std::uint32_t id : ids) {
            const LogicalDrive* drive = find<LogicalDrive>(at(adapter, id));
            const std::string why = obstacle(adapter, id, drive);
            print("Could not delete logical device %u.\n%s", id, why.c_str());
            // obstacle() gives a text for a null drive, so an empty why also guarantees that drive
            // can be dereferenced. The partition is offered as a hint only when the snapshot shows
            // no other reason.
            if (why.empty() && drive->getHasPartition() != partitionNo) warnOfPartition(id);
        }
    }

    // When not, a line has said why.
    bool canGo(const Adapter& adapter, std::uint32_t id, const LogicalDrive* drive) {
        const std::string why = obstacle(adapter, id, drive);
        if (!why.empty()) passOver(why);
        return why.empty();
    }

    // The line about what keeps it, as far as the snapshot shows; else empty.
    static std::string obstacle(const Adapter& adapter, std::uint32_t id, const LogicalDrive* drive) {
        // Must come first, as the tests below dereference drive. The controller's own devices are
        // reported as missing even when the snapshot has them.
        if (!drive || adapter.isControllersOwn(id)) return formatted("Logical device %u does not exist.\n", id);
        if (drive->isReconfiguring()) return formatted("Logical device %u is reconfiguring and cannot be deleted.\n", id);
        // A known mount rules the deletion out. A merely possible one is left to agreedToDelete(),
        // which warns harder and asks twice.
        if (drive->isMounted())
            return formatted("Logical device %u is mounted on %s and cannot be deleted.\n", id, drive->getUnixMountPoint());
        return "";
    }

    void warnOfPartition(std::uint32_t id) { print("WARNING: logical device %u may contain a partition.\n", id); }

    // Warns and asks. Only a person in front of the program can say no and still go on to the next device.
    bool agreedToDelete(const LogicalDrive& drive) {
        const std::uint32_t id = drive.getLogicalDriveID();
        // Any answer other than a plain no counts as partitioned, hence the "may" in the warnings.
        const bool partitioned = drive.getHasPartition() != partitionNo;
        if (drive.mayBeMounted()) {
            print("WARNING: logical device %u may %s.\n", id, partitioned ? "contain a partition or mounted" : "be mounted");
            print("All data in logical device %u will be lost and all application data that is currently live will be disrupted.\n", id);
            confirm("Are you sure to delete the logical device?\n");
            // This second question is the only source of false. deleteEach() then moves on to the
            // next device, while deleteSet() returns cmdAborted.
            if (!userwarningYesNo(run, "Are you sure to continue and delete the logical device?\n")) {
                print("Not Deleting: logical device %u (\"%s\")\n", id, drive.getName());
                return false;
            }
            needSameArrangement();
        } else {
            if (partitioned && !drive.hasFailed()) warnOfPartition(id);
            print("All data in logical device %u will be lost.\n", id);
            confirm("Delete the logical device?\n");
        }
        print("Deleting: logical device %u (\"%s\")\n", id, drive.getName());
        return true;
    }

    // ---- JBODs ----

    int deleteJBODs(Words& words) {
        const bool all = words.take("ALL"); // what follows it is not read
        if (!all && !words.more()) throw Stop{cmdInvalidArguments};
        std::vector<DeviceId> list;
        if (!all) {
            list = drives(words, "\nCannot use a drive multiple times in one logical device!\n");
            words.end();
        }
        Adapter& adapter = controller(itself);
        if (adapter.getFeature(featHBAMode) > 0) refuse("JBOD deletion is not supported on the controller %u.\n", controllerNumber);
        // Only drives that the snapshot shows as JBODs are collected, so a controller without them
        // leaves the list empty and is refused below.
        if (all)
            for (const HardDrive* drive : each<HardDrive>(&adapter))
                if (drive->isJBOD()) list.push_back({drive->getChannelID(), drive->getDeviceID()});
        for (const DeviceId& id : list)
            if (run.debug) print("JBOD %u,%u scheduled for deletion.\n", id.channel, id.device);
        if (list.empty()) refuse("No JBODs scheduled for deletion.\n");
        if (all) need(allToSucceed);
        for (const DeviceId& id : list) {
            const Addr address = at(adapter, id);
            const HardDrive* drive = find<HardDrive>(address);
            print("\n");
            // Two lookups tell the cases apart: nothing at the address means the JBOD does not
            // exist, while another kind of device, or a hard drive that is no JBOD, gets the
            // second message.
            if (!drive && !find<PhysicalDevice>(address)) {
                passOver(formatted("JBOD %u,%u does not exist.\n", id.channel, id.device));
            } else if (!drive || !drive->isJBOD()) {
                passOver(formatted("Device %u,%u is not a JBOD.\n", id.channel, id.device));
            } else {
                print("All data in JBOD %u,%u will be lost.\n", id.channel, id.device);
                confirm("Delete the JBOD?\n");
                print("Deleting: JBOD %u,%u\n", id.channel, id.device);
                if (!deleted(run.library->deleteJBOD(address))) break;
            }
        }
        return outcome();
    }

    // ---- The SSD cache device ----

    int deleteTessel(Adapter& adapter) {
        needTessel(adapter);
        // Write caching still enabled on any other logical device blocks the deletion. The
        // Tessel's own setting is left out of the test.
        for (const LogicalDrive* drive : each<LogicalDrive>(&adapter, true))
            if (!drive->getIsTessel() && drive->getTesselWriteCachePreferredSetting() == tesselWriteCacheEnabled)
                refuse("WBC is enabled for the Tessel.Please disable it and try again\n");
        const LogicalDrive& tessel = tesselDevice(adapter);
        const bool dirty = adapter.IsTesselDirty();
        // A dirty Tessel that works can still finish flushing, so the user is told to wait. One
        // that has failed goes on, and from here dirty implies failed.
        if (dirty && !tessel.hasFailed()) refuse("Tessel status is dirty.Please wait for the flushing to complete.\n");
        if (tessel.isReconfiguring()) refuse("Tessel Volume is reconfiguring and cannot be deleted.\n");
        if (dirty) {
            print("WARNING: The Tessel has failed. Data that it has not written to the logical devices yet will be lost.\n");
            print("If its drives were only away, SETSTATE %u LOGICALDRIVE %u OPTIMAL may bring it back.\n", controllerNumber,
                  tessel.getLogicalDriveID());
            // While the Tessel can still be forced online, its unwritten data might be recovered,
            // so the command stops after the advice above. Only when that is ruled out does a
            // dirty Tessel reach the question.
            if (tessel.canBeForcedOnline()) refuse("To give up the data instead, pull the drives of the Tessel first.\n");
        }
        confirm("Are you sure to continue and delete the Tessel?\n");
        return done(run.library->deleteLogicalDrive(tessel.getAddr()));
    }

    // ---- One device after another ----

    bool deleted(const Ret& result) {
        // The returned code is dropped here, because the loops that call this return outcome() at
        // their end.
        done(result);
        // Without a terminal or with prompting off, the loops keep checking against the snapshot
        // they started with.
        if (run.terminal && run.prompt) takeSnapshot(run); // the next question is about the controller as it is now
        return result.getReturn() == retSuccess;
    }
};

} // namespace

// A const at namespace scope is local to its file by default; extern makes the row visible to
// other files. The fields go by position: command word, factory, one-line summary, then the usage
// text.
extern const CommandRow deleteRow{
    "DELETE",
    make<Delete>,
    " DELETE                  | deletes one or more logical devices\n",
    " Usage: DELETE <Controller#> LOGICALDRIVE <ld#> [noprompt] [nologs]\n"
    " Usage: DELETE <Controller#> LOGICALDRIVE <ld#> <ld#> ... [PRESERVEPARTITION] [noprompt] [nologs]\n"
    " Usage: DELETE <Controller#> LOGICALDRIVE ALL [PRESERVEPARTITION] [noprompt] [nologs]\n"
    " Usage: DELETE <Controller#> JBOD <Channel# ID#> [Channel# ID#] ... [noprompt] [nologs]\n"
    " Usage: DELETE <Controller#> JBOD ALL [noprompt] [nologs]\n"
    " Usage: DELETE <Controller#> TESSEL\n"
    " ===================================================================================\n"
    "\n"
    " Delete one or more logical devices or JBODs or Tessel from the controller.\n"
    "\n"
    "    ld#               : Number of the logical device to be deleted\n"
    "    ALL               : Deletes all logical drives or JBODs\n"
    "    Channel# ID#      : A list of space-delimited channel number and\n"
    "                        device number pairs for each JBOD device.\n"
    "    PRESERVEPARTITION : Deletes logical drives without partitions.\n"
    "                        It is applicable ONLY for ALL or multiple LD#.\n"
    "    noprompt : Don't prompt for confirmation.\n",
};
