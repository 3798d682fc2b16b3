// Displays of logical devices, of the SSD cache device and of cache contents that were preserved for a lost one.
#include <algorithm>
#include <map>
#include <memory>
#include <utility>

#include "RaidModel/Interface/Adapter.h"
#include "RaidModel/Interface/Array.h"
#include "RaidModel/Interface/Chunk.h"
#include "RaidModel/Interface/HardDrive.h"
#include "RaidModel/Interface/LogicalDrive.h"
#include "cli/Queries.h"
#include "cli/TextTools.h"
#include "cli/display/Show.h"
#include "cli/display/Texts.h"
#include "storlib/os/rir_status.h"
#include "storlib/util/Blocks.h"
#include "storlib/util/Progress.h"

namespace {

// The count comes back unconverted when the drive has no block size, because blocksToMegabytes
// would otherwise be called with a size of zero.
std::uint64_t megabytes(const LogicalDrive& drive, std::uint64_t blocks) {
    return drive.getBlockSize() ? blocksToMegabytes(blocks, drive.getBlockSize()) : blocks;
}

// "Optimal" only where the controller told all that the state rests on.
const char* stateText(const LogicalDrive& drive) {
    // The flag holds back just the good news: a Failed or Degraded drive is still shown as such
    // when stateUnread is set. With the flag clear, getLogicalState may still turn Optimal into
    // "Impacted" because of the substate.
    if (drive.stateUnread && drive.getState() == logicalOptimal) return "Unknown";
    return getLogicalState(drive.getState(), drive.getSubState());
}

// The state and the first task: "Optimal ( Rebuild : 45 % )".
std::string statusText(Run& run, LogicalDrive& drive) {
    std::string text = stateText(drive);
    // The collection stays empty when hasTasks says no, so the count check below covers both "not
    // asked" and "nothing running".
    ProgressCollection tasks;
    if (hasTasks(run, *drive.getAdapter())) drive.getProgress(tasks);
    if (tasks.getProgressCount() == 0) return text;
    const Progress& task = tasks.getProgress(0);
    text = formatted("%s ( %s", text.c_str(), getTaskType(task.getType(), drive.getAddr()));
    // The percentage belongs to a task in progress. A rebuild in another state, such as paused,
    // gives "Optimal ( Rebuild )" without a number.
    if (task.getStatus() == taskStateInProgress) text = formatted("%s : %d %%", text.c_str(), task.getPercent());
    return text + " )";
}

void printStripe(const Fields& line, const LogicalDrive& drive) {
    const int level = drive.getRaidLevel();
    // RAID 1, the volume levels and an unset level get no stripe line. The range test relies on
    // the volume constants lying next to each other, from spanned to simple volume.
    if (level != raidLevel1 && (level < raidLevelSpannedVolume || level > raidLevelSimpleVolume) && level != raidLevelUnset)
        line("Stripe-unit size", "%u KB", static_cast<unsigned>(drive.getStripeSize()));
}

void printSpace(const Fields& line, const LogicalDrive& drive) {
    const std::uint64_t data = megabytes(drive, drive.getDataSpace()), parity = megabytes(drive, drive.getParitySpace());
    line("Size", "%s MB", u64ToString(data).c_str());
    // This tests the raw block count and not the megabytes, so a small parity that converts to 0
    // MB is still treated as parity and not as "NA".
    if (drive.getParitySpace() == 0) {
        line("Parity space", "NA");
    } else if (parity > data + 10) {
        // Parity may exceed the data by up to 10 MB before it is disbelieved: with 1000 MB of
        // data, 1010 MB of parity is printed and 1011 MB becomes "Unknown".
        line("Parity space", "Unknown");
    } else {
        line("Parity space", "%s MB", u64ToString(parity).c_str());
    }
    printStripe(line, drive);
}

// The first three lines are left out when their value is 0, the code that the text tables call
// "Not Supported". The write-cache status depends on an adapter feature instead, so it can print
// that text.
void printCaches(const Fields& line, LogicalDrive& drive) {
    const Adapter& adapter = *drive.getAdapter();
    if (drive.getReadCacheSetting()) line("Read-cache setting", "%s", getReadCacheSetting(drive));
    if (drive.getReadCacheMode()) line("Read-cache status", "%s", getReadCacheMode(drive));
    if (drive.getWriteCacheSetting()) line("Write-cache setting", "%s", getWriteCacheSetting(drive));
    if (adapter.getFeature(featCacheSupport)) line("Write-cache status", "%s", getWriteCacheMode(drive));

    // In volume mode the Tessel labels still appear, but with "NA" as their value, so the set of
    // read-cache lines stays the same in both modes.
    const bool volumes = isInVolumeMode(adapter), tessel3 = adapter.getFeature(featTessel3Supported);
    if (tessel3 || adapter.getFeature(featTesselSupport)) {
        line("Tessel read cache setting", "%s", volumes ? "NA" : getTesselPreferredSettingString(drive.getTesselPreferredSetting()));
        line("Tessel read cache status", "%s", volumes ? "NA" : getTesselStatus(static_cast<int>(drive.getTesselSetting())));
    }
    // featTessel3Supported is enough for the write-cache lines, even when
    // featTesselWriteCacheSupport is not reported.
    if (!tessel3 && !adapter.getFeature(featTesselWriteCacheSupport)) return;
    if (volumes) {
        line("Tessel write cache status", "NA");
        return;
    }
    const int wanted = drive.getTesselWriteCachePreferredSetting();
    line("Tessel write cache setting", "%s", getTesselWriteCachePreferredSettingString(wanted));
    // "On" wins over "Protected": the protected flag is consulted when the write cache is not on.
    line("Tessel write cache status", "%s",
         drive.getTesselWriteCacheSetting() == tesselOn ? "On"
         : drive.getTesselWCProtected() == tesselOn     ? "Protected"
                                                        : "Off");
    // The policy line follows the preferred setting and not the current status, so it can stand
    // beside a status of "Off".
    if (wanted == tesselWriteCacheEnabled)
        line("Tessel write cache policy", "%s", getTesselWriteCachePolicySettingString(drive.getTesselWriteCachePolicySetting()));
}

// The pointers are borrowed from the adapter's objects and nothing here frees them. Each list
// keeps the order in which the adapter's drives are walked.
struct Spares {
    std::vector<const HardDrive*> dedicated, global;
};

// A chunk and a drive are matched by channel and device number. A chunk without a group position
// does not make its drive a member, so such a drive can still be listed as a spare.
bool isMember(const LogicalDrive& logicalDrive, const HardDrive& drive) {
    return std::ranges::any_of(logicalDrive.hardDriveChunks, [&](const Chunk* chunk) {
        return chunk->getChannelID() == drive.getChannelID() && chunk->getDeviceID() == drive.getDeviceID() &&
               chunk->getGroupPosition() != kUnset;
    });
}

// Compares sector counts without converting them, so both sides must have the same block size;
// sparesOf checks that before it calls this. A missing chunk or hole means no room.
bool hasRoomFor(const LogicalDrive& logicalDrive, HardDrive& drive) {
    const Chunk* smallest = logicalDrive.getSmallestChunk();
    // The caller owns the returned chunk, so the unique_ptr releases it on each path.
    const std::unique_ptr<Chunk> hole(drive.getLargestHoleToCreateLogical());
    return smallest && hole && hole->getNumSector() >= smallest->getNumSector();
}

// Walks the adapter's drives and sorts those that could stand in for a member into dedicated and
// global spares. The early filters apply to both lists; the size rules apply to global spares
// alone.
Spares sparesOf(const LogicalDrive& logicalDrive) {
    Spares spares;
    for (HardDrive* drive : each<HardDrive>(logicalDrive.getAdapter())) {
        const int type = drive->getSpareType();
        if (drive->getState() == driveFailed) continue; // it helps nobody
        // A candidate either is in the hot-spare state or carries a spare type. One that already
        // serves this logical drive as a member is no spare for it.
        if ((drive->getState() != driveHotSpare && type == spareNone) || isMember(logicalDrive, *drive)) continue;
        // A Tessel device takes non-spinning drives as spares and no others.
        if (logicalDrive.getIsTessel() && !drive->IsNonSpinning()) continue;
        if (type == spareDedicated) {
            // A dedicated spare counts when its list names this logical drive. If it is dedicated
            // to other drives it is dropped here and does not fall through to the global test.
            if (std::ranges::count(drive->spareList, static_cast<std::int32_t>(logicalDrive.getLogicalDriveID())))
                spares.dedicated.push_back(drive);
        } else if (drive->getBlockSize() == logicalDrive.getBlockSize() &&
                   (type == spareNone ? drive->getSize() >= logicalDrive.getDataSpace()
                                      : type == spareGlobal && hasRoomFor(logicalDrive, *drive))) {
            // The two kinds are measured differently. If the logical drive has a data space of
            // 3000 and a smallest chunk of 1000, a global spare needs a free hole of 1000, while a
            // hot spare without a type needs a total size of 3000.
            spares.global.push_back(drive);
        }
    }
    return spares;
}

void printSpares(const Fields& line, const LogicalDrive& drive) {
    const Spares spares = sparesOf(drive);
    const bool tolerant = hasFaultTolerance(drive.getRaidLevel(), drive.getParitySpace()), tessel = drive.getIsTessel();
    // An expanded RAID 5EE carries its spare space inside the array, so it counts as covered even
    // when sparesOf finds no drive.
    const bool hasOwnSpace = !tessel && drive.getRaidLevel() == raidLevel5EE && drive.getRaid5EEState() == raid5EEExpanded;
    const bool covered = hasOwnSpace || !spares.dedicated.empty() || !spares.global.empty();
    // "Yes" needs fault tolerance as well as cover, since a spare cannot rebuild data that has no
    // redundancy. A Tessel device without redundancy therefore prints "No" even when spares are
    // listed below.
    if (tolerant || tessel) line("Protected by Hot-Spare", "%s", yesNo(tolerant && covered));
    const auto list = [&](const char* label, const std::vector<const HardDrive*>& drives) {
        // The low 16 bits of the device ID are the number shown: 0x10005 prints as 5.
        for (const HardDrive* spare : drives) line(label, "%d,%d", spare->getChannelID(), spare->getDeviceID() & 0xffff);
    };
    list("Dedicated Hot-Spare", spares.dedicated);
    // Dedicated spares are listed at every RAID level, but global ones just where the protection
    // line was printed too.
    if (tolerant || tessel) list("Global Hot-Spare", spares.global);
}

void printFailedStripes(Run& run, const Fields& line, const LogicalDrive& drive) {
    line("Failed stripes", "%s", yesNo(drive.getBadBlockCount() > 0));
    if (run.debug) line("Failed stripe count", "%d", drive.getBadBlockCount());
}

void printPower(const Fields& line, const LogicalDrive& drive) {
    line("Power settings", "%s", enabled(drive.getPMEnabled()));
    // With power management off the timers and the state are left out. With it on, a timer of 0
    // reads "never".
    if (!drive.getPMEnabled()) return;
    line("Slow down after(Minutes)", "%s", timeString(drive.getPMStandbyTimer()).c_str());
    line("Power off after(Minutes)", "%s", timeString(drive.getPMOffTimer()).c_str());
    line("Verify after(Hours)", "%s", timeString(drive.getPMVerifyTimer()).c_str());
    line("Power State", "%s", getPMStateDisplayString(drive, drive.getPMState()));
}

// Only on a controller that is present.
void printLiveState(Run& run, const Fields& line, LogicalDrive& drive) {
    const auto& all = drive.getAdapter()->logicalDrives;
    // The logical drive with the lowest number on the adapter is the bootable one: of drives 1 and
    // 3 it is drive 1. The whole list is compared, so a drive that printLogicalDrive would skip
    // counts as well.
    const bool first =
        std::ranges::none_of(all, [&](const LogicalDrive* other) { return other->getLogicalDriveID() < drive.getLogicalDriveID(); });
    line("Bootable", "%s", yesNo(first));
    printFailedStripes(run, line, drive);
    // Any other snapshot type leaves the line out.
    if (drive.getSnapshotType() == snapshotParent || drive.getSnapshotType() == snapshotChild)
        line("Snapshot type", "%s", drive.getSnapshotType() == snapshotParent ? "Parent" : "Child");
    printPower(line, drive);
    printQorSegmentStatus(run, line.out, drive);
}

// The state of a member, where it sits and its serial number; empty when the device is not known.
std::string memberText(const Chunk& chunk) {
    // The chunk state is used directly as index, so the order of these texts must match the
    // constants from chunkPresent to chunkInconsistent.
    constexpr const char* states[] = {"Present", "Rebuilding", "Inconsistent"};
    const RaidObject* object = chunk.getPhysicalDevice();
    // The class is checked before the cast below, which has no check of its own. The empty result
    // tells printQorSegmentStatus to leave out the line.
    if (!object || !object->isInstanceOf(PhysicalDevice::kClass.name)) return "";
    const auto& device = static_cast<const PhysicalDevice&>(*object);
    const bool failed = device.getState() == driveFailed;
    const std::optional<Place> place = placeOf(device);
    // A failed device whose place is unknown has nothing useful to add. One with a known place
    // goes on, so that "Missing" is followed by where the drive sat and its serial number.
    if (failed && !place) return "Missing";

    const int state = chunk.getChunkState();
    std::string text = failed ? "Missing" : state >= chunkPresent && state <= chunkInconsistent ? states[state] : "Unknown";
    // Controllers are numbered from 0 inside and from 1 on the screen.
    text += formatted(" (Controller:%d", chunk.getAdapterID() + 1);
    if (place) text += formatted(",%s:%d,%s:%d", place->unit, place->number, place->part, place->partNumber);
    // Channel and device are added when the place is unknown or is given as a port. Without a
    // place, a present member reads like "Present (Controller:1,Channel:0,Device:5) " and then its
    // serial number. The string_view makes this compare characters and not pointers.
    if (!place || place->part == std::string_view("Port"))
        text += formatted(",Channel:%d,Device:%d", chunk.getChannelID(), chunk.getDeviceID() & 0xffff);
    return text + ") " + trim(device.getSerialNumber());
}

} // namespace

// Prints one logical device from its identity down to its live state. System tasks and the
// controller's own devices produce no output at all, not even the heading. The parts that depend
// on a present controller come last and are left to printLiveState.
void printLogicalDrive(Run& run, Out& out, LogicalDrive& drive) {
    Adapter& adapter = *drive.getAdapter();
    if (drive.getState() == logicalSystemTask || adapter.isControllersOwn(drive.getLogicalDriveID())) return;
    const Fields line{out};
    const int level = drive.getRaidLevel();
    out.print("Logical device number %u\n", drive.getLogicalDriveID());
    line("Logical device name", "%s", drive.getName());
    line("Block Size of member drives ", "%s", getBlockSizeString(drive.getBlockSize()));
    if (run.debug && drive.getArray()) line("Pool", "%d", drive.getArray()->getArrayID());
    line("RAID level", "%s", getRAIDLevelString(level));
    if (drive.getUniqueID()) line("Unique Identifier", "%08X", drive.getUniqueID());
    line("Status of logical device", "%s", statusText(run, drive).c_str());
    // The order decides when both flags are set: the drive then reads "Quick initialized".
    if (drive.isCreatedWithNoInit()) {
        line("Additional details", "Quick initialized");
    } else if (drive.isCreatedWithNoBuild()) {
        line("Additional details", "Created without initialization");
    } else if (level != raidLevel0 && level != raidLevelSimpleVolume) {
        // RAID 0 and simple volumes have no redundancy to build, so without either flag they get
        // no details line.
        line("Additional details", "Initialized with Build/Clear");
    }
    if (level == raidLevel5EE) line("Status of RAID 5EE", "%s", getRaid5EEState(drive.getRaid5EEState()));
    if (!isInVolumeMode(adapter) && adapter.getFeature(featTessel3Supported) && drive.getTesselWriteCacheSetting() == tesselOn) {
        // The drive is asked just when its Tessel write cache is on. An answer other than the two
        // known codes, such as an error, prints no line instead of a guess.
        const int answer = drive.isTesselHasDirtyData().getAPIReturn();
        if (answer == RIR_STS_TESSEL_DIRTY || answer == RIR_STS_TESSEL_CLEAN)
            line("Tessel Status", "%s", answer == RIR_STS_TESSEL_DIRTY ? "Dirty" : "Clean");
    }
    printSpace(line, drive);
    printCaches(line, drive);
    const int partitions = drive.getHasPartition();
    line("Partitioned", "%s", partitions == partitionNo ? "No" : partitions == partitionYes ? "Yes" : "Unknown");
    if (adapter.isRedundantRaidLevelSupported()) {
        printSpares(line, drive);
    } else {
        // The label is kept on adapters without redundant RAID levels, but the drives are not
        // searched for spares.
        line("Protected by Hot-Spare", "NA");
    }
    if (drive.isLive()) printLiveState(run, line, drive);
}

void printTessel(Run& run, Out& out, LogicalDrive& tessel) {
    if (tessel.getState() == logicalSystemTask) return;
    const Adapter& adapter = *tessel.getAdapter();
    const Fields line{out};
    out.print("Tessel device number %u\n", tessel.getLogicalDriveID());
    line("Tessel device name", "%s", tessel.getName());
    line("Block Size of member drives ", "%s", getBlockSizeString(tessel.getBlockSize()));
    // The dirty state is asked of the adapter here, while printLogicalDrive asks the logical drive
    // itself.
    line("Tessel Dirty Status", "%s", adapter.IsTesselDirty() ? "Dirty" : "Clean");
    if (run.debug && tessel.getArray()) line("Pool", "%d", tessel.getArray()->getArrayID());
    line("RAID level", "%s", getRAIDLevelString(tessel.getRaidLevel()));
    line("Background Coherency Check", "%s", getCoherencyCheckStatus(&tessel));
    line("Status of Tessel", "%s", stateText(tessel));
    // The block conversion applies to a live device; otherwise the stored data space is printed as
    // it stands.
    line("Size", "%s MB", u64ToString(tessel.isLive() ? megabytes(tessel, tessel.getDataSpace()) : tessel.getDataSpace()).c_str());
    printStripe(line, tessel);
    // The first flag that is on decides the text. A device marked both as protected and as having
    // no battery shows "Protected".
    line("Tessel write cache status", "%s",
         tessel.getTesselWriteCacheSetting() == tesselOn ? "On"
         : tessel.getTesselWCProtected() == tesselOn     ? "Protected"
         : tessel.getTesselWCNoBattery() == tesselOn     ? "Disabled (No Battery Protection)"
         : tessel.getTesselWCNonRedundant() == tesselOn  ? "Off (Non Redundant Tessel Container)"
                                                         : "Off");
    printSpares(line, tessel);
    if (!tessel.isLive()) return;
    printFailedStripes(run, line, tessel);
    if (adapter.getFeature(featTessel3PowerManagement)) printPower(line, tessel);
    printQorSegmentStatus(run, out, tessel);
}

void printQorSegmentStatus(Run&, Out& out, LogicalDrive& drive) {
    // The members are sorted by group and then position, gaps are filled with null entries, and
    // the result is printed in one pass. A multimap lets two chunks that claim the same position
    // both get a line.
    std::multimap<std::pair<std::uint32_t, std::uint32_t>, const Chunk*> members; // by group and position; null: missing
    const std::vector<Chunk*> chunks = each<Chunk>(&drive);
    for (const Chunk* chunk : chunks) {
        // A chunk without a device is not entered, so its position shows up as "Missing" if
        // another member reveals the size of the group.
        if (chunk->getDeviceID() == kUnset) continue;
        // One chunk with a device but no group ends the display before anything was printed, since
        // the layout could not be shown by group.
        if (chunk->getGroup() == kUnset) return;
        if (chunk->getGroupPosition() != kUnset) members.emplace(std::pair(chunk->getGroup(), chunk->getGroupPosition()), chunk);
    }
    if (chunks.empty()) return;
    // The map is sorted, so its last key holds the highest group. Without members the loop below
    // finds nothing for group 0 and the heading stands alone.
    const std::uint32_t last = members.empty() ? 0 : members.rbegin()->first.first;
    for (std::uint32_t group = 0; group <= last; ++group) {
        const auto first = members.lower_bound({group, 0});
        // lower_bound may land in a later group when this one has no members. Such a group is
        // skipped, because its size is known from its members alone.
        if (first == members.end() || first->first.first != group || first->second->getGroupSize() == kUnset) continue;
        // With a size of 4 and members at 0, 1 and 3, the loop adds a null entry at 2. Inserting
        // into the map leaves the existing iterators valid.
        const std::uint32_t size = first->second->getGroupSize();
        for (std::uint32_t position = 0; position < size; ++position)
            if (!members.contains({group, position})) members.emplace(std::pair(group, position), nullptr);
    }

    printSubsection(out, "Logical device segment information");
    for (const auto& [at, chunk] : members) {
        // The group is named once there is one beyond group 0: "Segment 2" becomes "Group 1,
        // Segment 2".
        const std::string label = last ? formatted("Group %d, Segment %d", at.first, at.second) : formatted("Segment %d", at.second);
        const std::string text = chunk ? memberText(*chunk) : "Missing";
        if (!text.empty()) Fields{out}(label.c_str(), "%s", text.c_str());
    }
    out.write("\n");
}

void printPreservedCacheSection(Run& run, Out& out, PreservedLogicalDrive& preserved, int sectionNumber) {
    const std::uint32_t number = preserved.getPreservedContainerNumber();
    const Fields line{out};
    run.out.write("\n");
    // A negative section number makes the heading fall back to the container number; 0 is used as
    // given.
    out.print("Cache Section# %u\n", sectionNumber < 0 ? number : static_cast<std::uint32_t>(sectionNumber));
    line("Logical Drive Number", "%d", number);
    line("Number of Preserved Cache Pages", "%d", preserved.getPreservedCachedPages());
    line("Percentage of Cache Pages Preserved", "%d percent", preserved.getPreservedCachedPercentage());
    run.out.write("\n");
}
