// Checks and comparisons of physical drives.
#include "CIM_Providers/monitor/PhysicalDriveChecks.h"

#include <algorithm>
#include <sstream>

#include "CIM_Providers/monitor/ControllerChecks.h"
#include "RaidLib/Snapshots.h"
#include "RaidModel/Interface/Adapter.h"
#include "RaidModel/Interface/Channel.h"
#include "RaidModel/Interface/Chunk.h"
#include "RaidModel/Interface/FilterCollection.h"
#include "RaidModel/Interface/HardDrive.h"
#include "storlib/util/Blocks.h"

namespace {

// Turns the state of physical drives, and the differences between two snapshots of them, into
// events raised through the Reporter. A first look runs checkPhysicalDrive on the drives that have
// a place. A comparison walks the old snapshot for drives that went away, then the new one for
// drives that came or changed. Both walks pair drives with findPD, so an exchanged drive counts as
// one that left and one that came. Matched drives go through compareDrive, which leaves state
// changes to reportDriveState.
const char* getPowerMgtStateString(std::uint32_t state) {
    static constexpr const char* kTexts[] = {"Unknown", "Full rpm", "Reduced rpm", "Powered off"};
    return kTexts[state <= 3 ? state : 0];
}

const char* getPDCacheMode(const HardDrive* drive) {
    return drive->getWriteCacheEnable() == driveWriteBack ? "Enabled(Write-back)" : "Disabled(Write-through)";
}

Event failedDrive(const HardDrive* drive, const std::string& replacement, const char* fru) {
    // The first index tells whether the drive is assigned to Tessel, the second whether a
    // replacement text is known; an assigned drive with such a text gives kEvents[1][1].
    static constexpr Event kEvents[2][2] = {{"agentEventErrDefunctDrive", "agentEventErrDefunctDriveRepl"},
                                            {"agentEventErrDefunctDriveTesselPool", "agentEventErrDefunctDriveTesselPoolRepl"}};
    const Event event = kEvents[drive->IsTesselAssigned()][!replacement.empty()];
    // An empty FRU number keeps the row's own code; any other text selects the key
    // DEFUNCT_DRIVE_FRU with 404. The pointer is read at once, so it must not be null.
    return *fru ? event.withCode("DEFUNCT_DRIVE_FRU", 404) : event;
}

Event predictedFailure(const std::string& replacement, const char* fru) {
    const Event event = replacement.empty() ? Event("agentEventWrnPFADrive") : Event("agentEventWrnPFADriveRepl");
    return *fru ? event.withCode("PFA_DRIVE_FRU", 405) : event;
}

// The order of the logical drives that a spare protects says nothing.
bool sameSpareRole(const HardDrive* a, const HardDrive* b) { return std::ranges::is_permutation(a->spareList, b->spareList); }

std::string getPoolSize(const Adapter* adapter) {
    std::ostringstream text; // in gigabytes, up to six digits
    text << blocksToGigabytes(adapter->getTesselReadCachePoolSize(), smallBlock);
    return text.str();
}

bool isValidPhysicalDrive(const Reporter& events, const HardDrive* drive) {
    if (drive->hasPlace()) return true;
    events.logDebugMsg(debugTrace, "\t\tDiscarding physical drive as spurious (&ecIN, PD: %d) State = %d.\n", -1, drive->getState());
    return false;
}

// Whether a healthy drive gave its bay to another one. The successor of a failed drive counts as the same, repaired.
bool wasExchanged(const HardDrive& a, const HardDrive& b) {
    // A failed drive, or one without a serial number, counts as unknown, and one unknown side is
    // enough for the answer "not exchanged". Online A1 against ready B2 is an exchange; failed A1
    // against ready B2 is not, so the two are compared as one drive.
    const auto isKnown = [](const HardDrive& drive) { return drive.getState() != driveFailed && !serialOf(drive).empty(); };
    return isKnown(a) && isKnown(b) && serialOf(a) != serialOf(b);
}

HardDrive* findPD(const HardDrive* drive, Adapter* adapter) {
    const std::uint32_t channel = drive->getChannel() ? drive->getChannel()->getChannelID() : kUnset;
    // Within the controller the lookup goes by channel and device number, so another drive in the
    // same bay is found too and wasExchanged must rule it out. The cast gives null when the object
    // found is no hard drive.
    auto* found = dynamic_cast<HardDrive*>(adapter->getObject(adapter->getAdapterID(), kUnset, kUnset, channel, drive->getDeviceID()));
    return found && !wasExchanged(*drive, *found) ? found : nullptr;
}

void checkPhysicalDrive(Reporter& events, Adapter* adapter, HardDrive* drive) {
    events.logDebugMsg(debugTrace, "\t\tEntering checkPhysicalDrive(&ecIN, PD: %d) State = %d.\n", drive->getDeviceID(), drive->getState());
    // The two conditions are independent: a failed drive that also predicts its failure raises
    // both events.
    const bool failed = drive->getState() == driveFailed, predicted = drive->getPfaSupported() && drive->getPfaError();
    if (!failed && !predicted) return;
    const std::string replacement = events.getReplacementID(drive);
    const Args arguments = {events.getEventID(drive), replacement, getPoolSize(adapter)};
    if (failed) events.raise(failedDrive(drive, replacement, drive->getFruNumber()), onDrive(adapter, drive), arguments);
    if (predicted) events.raise(predictedFailure(replacement, drive->getFruNumber()), onDrive(adapter, drive), arguments);
}

void reportDriveState(Reporter& events, Adapter* adapter, Adapter* oldAdapter, HardDrive* drive, HardDrive* old) {
    const auto raiseWith = [&](Event event, const Args& arguments) { events.raise(event, onDrive(adapter, drive), arguments); };
    const int state = drive->getState(), oldState = old->getState();
    // Failure is tested first, so a change into driveFailed gives the failure event whatever the
    // state was before.
    if (state == driveFailed) {
        const std::string replacement = events.getReplacementID(drive), poolSize = getPoolSize(adapter);
        const Event event = failedDrive(drive, replacement, old->getFruNumber());
        // The object, the FRU number and the description are taken from the old snapshot, which
        // still shows the drive as it was before its failure.
        NRMEvent about = onDrive(adapter, old);
        // The action names the drive as it is now.
        if (!event.row.action.empty())
            about.recommendedAction =
                events.catalogue.get(std::string(event.row.action), {events.getEventID(drive), replacement, poolSize});
        // raise fills in recommendedAction only when the row has an action, so the empty action
        // keeps the text set above.
        events.raise(event.withAction(""), about, {events.getFullDeviceInfo(oldAdapter, old), replacement, poolSize});
    } else if (oldState == driveFailed) {
        raiseWith("agentEventInfDefunctReplace", {events.getFullDeviceInfo(adapter, drive)});
    } else if (oldState == driveRaw && state == driveReady) {
        raiseWith("agentEventInfDriveInitialized", {events.getEventID(drive)});
    } else if (oldState == driveReady && state == driveRaw) {
        raiseWith("agentEventInfDriveUnInitialized", {events.getEventID(drive)});
    } else if (oldState == driveDoesNotExist) {
        raiseWith("agentEventInfAddDiskDrive", {events.getFullDeviceInfo(adapter, drive)});
        // A drive that is now failed has taken the first branch, so this call can only add a
        // predicted failure.
        checkPhysicalDrive(events, adapter, drive);
    }
}

void compareDrive(Reporter& events, Adapter* adapter, Adapter* oldAdapter, HardDrive* drive, HardDrive* old) {
    const auto raiseWith = [&](Event event, const Args& arguments) { events.raise(event, onDrive(adapter, drive), arguments); };
    const auto report = [&](Event event) { raiseWith(event, {events.getEventID(drive)}); };
    const int state = drive->getState(), oldState = old->getState();
    if (drive->unread) return;

    if (state != oldState) reportDriveState(events, adapter, oldAdapter, drive, old);
    if (adapter->getFeature(featAifNotificationGrouping) != 1) { // else the controller reports the roles itself
        if (oldState == driveReady && state == driveHotSpare) report("guiEventInfSetToHotSpare");
        if (oldState == driveHotSpare && (state == driveReady || state == driveOnline)) report("guiEventInfRemoveHSP");
        // An empty spareList in the new snapshot gives no event, even if the old one had entries;
        // the same entries in another order do not count as a change.
        if (oldState == driveHotSpare && state == driveHotSpare && !drive->spareList.empty() && !sameSpareRole(drive, old))
            report("guiEventInfModifyToHotSpare");
    }
    if (drive->isMissing() || old->isMissing()) return; // nothing else is known of a drive that is away
    if (drive->getPMState() != old->getPMState())
        raiseWith("agentEventInfPMStateChanged",
                  {events.getFullDeviceInfo(adapter, state == driveFailed ? old : drive), getPowerMgtStateString(drive->getPMState())});
    const bool isCacheTold = drive->getWriteCacheEnableSupported() && old->getWriteCacheEnableSupported(); // not while it is updated
    if (isCacheTold && drive->getWriteCacheEnable() != old->getWriteCacheEnable())
        raiseWith("agentEventInfPDCacheModeChanged", {events.getEventID(drive), getPDCacheMode(old), getPDCacheMode(drive)});
    // Only the step from no prediction to a prediction counts, so a drive that keeps predicting
    // its failure is not told again in each comparison.
    if (drive->getPfaSupported() && old->getPfaSupported() && drive->getPfaError() && !old->getPfaError()) {
        const std::string replacement = events.getReplacementID(drive);
        raiseWith(predictedFailure(replacement, drive->getFruNumber()),
                  {events.getFullDeviceInfo(adapter, drive), replacement, std::to_string(drive->getPfaWarn())});
    }
    if (drive->isJBOD() != old->isJBOD()) report(drive->isJBOD() ? Event("agentEventInfJbodCreated") : Event("agentEventInfJbodDeleted"));
}

} // namespace

void checkPhysicalDrives(Reporter& events, Adapter* adapter) {
    events.logDebugMsg(debugTrace, "\tEntering checkPhysicalDrives(&ecIN, %d)\n", adapter->getAdapterID());
    for (HardDrive* drive : each<HardDrive>(adapter))
        if (isValidPhysicalDrive(events, drive)) checkPhysicalDrive(events, adapter, drive);
}

void comparePhysicalDrives(Reporter& events, Adapter* newAdapter, Adapter* oldAdapter) {
    events.logDebugMsg(debugTrace, "\tEntering comparePhysicalDrives(&ecIN, %d)\n", newAdapter->getAdapterID());
    // While whole is false, a drive found in only one of the snapshots raises no event for leaving
    // or arriving; both walks pass over it.
    const bool tessel3 = oldAdapter->getFeature(featTessel3Supported), whole = haveAllDrives(newAdapter, oldAdapter);

    const auto report = [&](Event event, HardDrive* drive) {
        events.raise(event, onDrive(newAdapter, drive), {events.getFullDeviceInfo(newAdapter, drive)});
    };
    const auto reportLeftPool = [&](HardDrive* drive) {
        // A pool size of 0 in the new snapshot means that nothing is left in the pool. When
        // several drives leave together and empty it, each of them gets the event for the emptied
        // pool.
        const bool last = !newAdapter->getTesselReadCachePoolSize();
        events.raise(last ? Event("agentEventInfAllRemoveFromITPPool") : Event("agentEventInfRemoveFromITPPool"),
                     onDrive(newAdapter, drive),
                     {events.getFullDeviceInfo(newAdapter, drive), drive->getFruNumber(),
                      last ? "No SSDs available in Tessel pool" : getPoolSize(newAdapter)});
    };
    const auto reportJoinedPool = [&](HardDrive* drive) {
        events.raise("agentEventInfAddToITPPool", onDrive(newAdapter, drive),
                     {events.getFullDeviceInfo(newAdapter, drive), drive->getFruNumber(), getPoolSize(newAdapter)});
    };

    for (HardDrive* old : each<HardDrive>(oldAdapter)) {
        if (!isValidPhysicalDrive(events, old)) continue;
        const HardDrive* drive = findPD(old, newAdapter);
        if (drive) {
            const int state = drive->getState();
            // Only a change to driveDoesNotExist or driveReady is handled here: with either the
            // drive may have left the pool, and the first also means that it is gone. The second
            // walk compares matched drives further.
            if (state == old->getState() || (state != driveDoesNotExist && state != driveReady)) continue;
            if (old->IsTesselAssigned() && !drive->IsTesselAssigned() && !tessel3) reportLeftPool(old);
            if (state == driveDoesNotExist) report("agentEventInfDeleteDiskDrive", old);
        } else if (!whole) {
            continue;
        } else if (old->IsTesselAssigned()) {
            tessel3 ? report("agentEventInfAllRemoveFromTessel", old) : reportLeftPool(old);
        } else if (std::ranges::count(old->chunks, chunkSegment, &Chunk::getChunkType) >= 2) { // a free drive has reserved areas too
            // One segment chunk still gives the plain information below; from two on, the loss of
            // the drive is a warning.
            report("agentEventWrnDeleteDiskDrive", old);
        } else if (!old->isMissing()) { // else it was gone before
            report("agentEventInfDeleteDiskDrive", old);
        }
    }

    for (HardDrive* drive : each<HardDrive>(newAdapter)) {
        if (!isValidPhysicalDrive(events, drive)) continue;
        // An exchanged drive has no partner in either walk. When serial A1 in a bay became B2 and
        // whole is true, the first walk reports A1 as removed and this one reports B2 as added.
        if (HardDrive* old = findPD(drive, oldAdapter)) {
            if (drive->IsTesselAssigned() && !old->IsTesselAssigned() && !tessel3) reportJoinedPool(drive);
            compareDrive(events, newAdapter, oldAdapter, drive, old);
            continue;
        }
        if (!whole) continue;
        drive->IsTesselAssigned() && !tessel3 ? reportJoinedPool(drive) : report("agentEventInfAddDiskDrive", drive);
        // A new drive has no old state to compare with, so a failure that it already shows is
        // reported right away.
        checkPhysicalDrive(events, newAdapter, drive);
    }
}

void logSASDriveMap(Reporter& events, Adapter* controller) {
    events.logDebugMsg(debugTrace, "\t\tEntering logSASDriveMap(&ecIN, %d)\n", controller->getAdapterID());
    for (const Channel* channel : controller->channels) {
        if (channel->getChannelType() != channelSAS) continue;
        for (HardDrive* drive : channel->hardDrives) {
            NRMEvent about = onDrive(controller, drive);
            // The record keeps what onDrive filled in for the drive, but the event is filed under
            // the controller: object type and component are set again afterwards.
            about.objectType = objectController;
            about.setComponent(objectController, controller);
            events.raise("agentEventInfDriveMap", about,
                         {std::to_string(controller->getAdapterID() + 1), std::to_string(about.address.getChannelID()),
                          std::to_string(drive->getDeviceID()), events.getEventID(drive), events.getReplacementID(drive)});
        }
    }
}

bool compareRelativeChanges(const HardDrive* a, const HardDrive* b) { return a && b && a->getOSPartitionInfo() != b->getOSPartitionInfo(); }

bool isVendorSupported(const RaidObject* object) {
    const auto* device = dynamic_cast<const PhysicalDevice*>(object);
    // A null pointer or an object that is no physical device leaves the vendor empty, which
    // matches none of the names below.
    const std::string vendor = device ? NLSParser::trim(device->getVendor()) : "";
    return vendor == "ZAM-LUMA" || vendor == "ZAM-DOV" || vendor == "ZAM-KTRV";
}
