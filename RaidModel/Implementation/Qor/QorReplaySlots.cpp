// What a replay does before it changes anything: it finds the drives by their slots, and checks that the saved logical drives fit.
#include "RaidModel/Implementation/Qor/QorHelpers.h"
#include "RaidModel/Implementation/Qor/QorLayout.h"
#include "RaidModel/Implementation/Qor/QorReplay.h"
#include "RaidModel/Interface/Chunk.h"
#include "RaidModel/Interface/HardDrive.h"
#include "RaidModel/Interface/LogicalDrive.h"
#include "storlib/util/Formatted.h"
#include "storlib/util/StorDebug.h"

// ---- Slots ----

namespace {

// The drive in the slot of a saved drive or segment. `used`: only one that the controller keeps segments on.
template <class Saved>
const HardDrive* inSlotOf(const Saved& saved, const Adapter& controller, bool used) {
    if (saved.getEnclosureID() == kUnset || saved.getSlotID() == kUnset) return nullptr;
    for (const HardDrive* drive : controller.hardDrives)
        if (drive->getEnclosureID() == saved.getEnclosureID() && drive->getSlotID() == saved.getSlotID() &&
            !(used && drive->chunks.empty()))
            return drive;
    return nullptr;
}

// Unknown numbers are told as -1.
std::string signedText(std::uint32_t number) { return std::to_string(static_cast<std::int32_t>(number)); }

void moveTo(RaidObject& saved, const HardDrive& drive) {
    saved.getAddr().setChannelID(drive.getChannelID());
    saved.getAddr().setDeviceID(drive.getDeviceID());
}

// For a saved drive or segment whose slot has no drive to offer. Its number may be that of a drive in another slot by now, which a
// forced replay must not take in its place.
template <class Saved>
void unpair(Saved& saved, const Adapter& controller) {
    constexpr std::uint32_t noChannel = 0xFFFF;
    if (const HardDrive* present = inSlotOf(saved, controller, false))
        moveTo(saved, *present);
    else if (saved.getEnclosureID() != kUnset && saved.getSlotID() != kUnset)
        saved.getAddr().setChannelID(noChannel);
}

} // namespace

void Replay::slotMissing(std::uint32_t enclosure, std::uint32_t slot, const char* separator, const std::string& unspecified,
                         const std::string& unspecifiedLine) {
    if (slot == kUnset) return; // the saved address stays
    const std::string missing = "The EnclosureID/SlotID specified in Input XML is not present in the current system. EnclosureID = ";
    const std::string numbers[] = {signedText(enclosure), signedText(slot)};
    if (slot == 0)
        tell(unspecified, unspecifiedLine);
    else
        tell(missing + numbers[0] + " SlotID = " + numbers[1], missing + numbers[0] + separator + "SlotID = " + numbers[1] + "\n");
    failed(Ret(retNotSupported), force != forceNone);
}

void Replay::assignDeviceIDfromSlotID(System& saved) {
    const StorDebugTracer trace(storLibQor, 0x20, "QorSystem::assignDeviceIDfromSlotID(pNewSystemIN,curSystemIN)");
    for (const Adapter* from : saved.getAdapters()) {
        const Adapter* controller = liveOf(*from);
        if (!controller) continue;
        for (HardDrive* drive : from->hardDrives) {
            if (from->getNumHardDrives() != controller->getNumHardDrives()) break;
            const std::string unspecified = "The EnclosureID/SlotID is not specified in Input XML";
            if (const HardDrive* present = inSlotOf(*drive, *controller, false)) {
                moveTo(*drive, *present);
            } else {
                slotMissing(drive->getEnclosureID(), drive->getSlotID(), "  ", unspecified, unspecified + " \n");
                unpair(*drive, *controller);
            }
        }
        for (const LogicalDrive* logicalDrive : from->logicalDrives) {
            const std::string unspecified =
                "The EnclosureID/SlotID is not specified in Input XML for a physical device under the logical device ";
            const std::string number = std::to_string(logicalDrive->getLogicalDriveID());
            for (Chunk* chunk : logicalDrive->hardDriveChunks) {
                if (const HardDrive* present = inSlotOf(*chunk, *controller, true)) {
                    moveTo(*chunk, *present);
                } else {
                    slotMissing(chunk->getEnclosureID(), chunk->getSlotID(), " ", unspecified + number + " ", unspecified + number + "\n");
                    unpair(*chunk, *controller);
                }
            }
        }
    }
}

// ---- The check ----

bool Replay::leavesHostItsDrives(System& saved) {
    bool leaves = true;
    for (const Adapter* from : saved.getAdapters()) {
        Adapter* controller = liveOf(*from);
        if (!controller) continue;
        for (const Addr& drive : hostsDrives(*from, *controller)) {
            std::string text = "The host uses this drive itself. Use FORCE ALL option to take it";
            const std::uint32_t channel = drive.getChannelID(), device = drive.getDeviceID();
            if (controller->getFunctionalMode() != modeHBA && hardDriveAt(*controller, channel, device)->getState() == driveRaw)
                text += formatted(", or TASK START %u DEVICE %u %u INITIALIZE", controller->getAdapterID() + 1, channel, device);
            tell(text, placeOf(*controller, "Physical Drive", drive.getDeviceID()) + text + ".\n");
            leaves = false;
        }
    }
    return leaves;
}

bool Replay::isSafeConfig(System& saved) {
    const StorDebugTracer trace(storLibQor, 0x20, "QorSystem::isSafeConfig(System &pNewSystemIN,System &curSystemIN)");
    quiet = forcesLogicalDrives(); // only the padding depends on it then
    bool safe = isSafe(saved);
    if (!safe && !retFlagSafeConfig) {
        padding = 0;
        safe = isSafe(saved);
    }
    quiet = false;
    return safe || forcesLogicalDrives();
}

bool Replay::isSafe(const System& saved) {
    replayPlannedBlocks.clear();
    for (const Adapter* from : saved.getAdapters()) {
        Adapter* controller = liveOf(*from);
        if (controller && !isSafe(*from, *controller)) return false;
    }
    return true;
}

bool Replay::isSafe(const Adapter& saved, Adapter& controller) {
    retFlagSafeConfig = !lacksLogicalDrives(controller);
    if (retFlagSafeConfig) return false;
    for (const LogicalDrive* drive : saved.logicalDrives)
        if (!isSafe(*drive, controller, placeOf(controller, "Logical Drive", drive->getLogicalDriveID()))) return false;
    retFlagSafeConfig = !hasAsManyDrives(saved, controller);
    return !retFlagSafeConfig;
}

bool Replay::isSafe(const LogicalDrive& saved, Adapter& controller, const std::string& place) {
    const auto unsafe = [&](const std::string& error, const std::string& text) {
        tell(error, place + text + ". \n");
        retFlagSafeConfig = true;
        return false;
    };
    if (saved.hardDriveChunks.empty()) return unsafe(noMembers, noMembers);
    for (const LogicalDrive* part : partsOf(saved)) {
        if (!sizeInSectors(*part)) return unsafe("Invalid input size unit", invalidUnit);
        const layout::Request request = requestFor(controller, *part, padding);
        const std::vector<const Chunk*> members = dataMembers(*part);
        for (std::size_t i = 0; i < members.size(); ++i) {
            const std::string missing = "Unable to locate the hard drive. DeviceID = " + signedText(members[i]->getDeviceID());
            if (!request.drives[i]) return unsafe(missing, missing);
            // The saved size counts blocks: on blocks of another size it is another size, which only force may choose.
            if (part->getBlockSize() && part->getBlockSize() != request.drives[i]->blockSize) return false;
        }
        layout::Plan plan;
        switch (layout::plan(limitsOf(controller), policyFor(controller), request, plan)) {
            case layout::kNoError:
                break;
            case layout::kWrongDriveCount: // no force helps
                return unsafe(wrongLevel, wrongLevel);
            case layout::kUnusableDrive:
                return unsafe(unusableDrive, unusableDrive);
            case layout::kNoSpace: // these are told as a lack of space
            case layout::kTooSmall:
            case layout::kTooLarge:
                return false;
            default:
                return unsafe("Error in creating logical drive", "Error in creating logical drive");
        }
        for (const Chunk* member : members) {
            const HardDrive* drive = hardDriveAt(controller, member->getChannelID(), member->getDeviceID());
            if ((replayPlannedBlocks[drive] += plan.segment) > drive->getMaxUsableBlocks()) return false;
        }
    }
    return true;
}
