// Which snapshot counts, controller by controller.
#include "RaidLib/Snapshots.h"

#include <algorithm>
#include <set>
#include <string>
#include <string_view>
#include <tuple>
#include <utility>
#include <vector>

#include "Command/Qor/common/rir_api.h"
#include "RaidLib/Targets.h"
#include "RaidModel/Implementation/Qor/QorAdapter.h"
#include "RaidModel/Implementation/Qor/QorHelpers.h"
#include "RaidModel/Interface/FilterCollection.h"
#include "RaidModel/Interface/HardDrive.h"
#include "RaidModel/Interface/LogicalDrive.h"
#include "RaidModel/Interface/SES2EnclosureDevice.h"
#include "RaidModel/Interface/System.h"
#include "storlib/os/rir_base.h"
#include "storlib/os/rir_status.h"
#include "storlib/util/XMLWriter.h"

namespace {

// What there is, and in which state; nothing that changes by itself, as temperatures and the progress of tasks do.
Facts outline(QorAdapter& controller) {
    Facts facts;
    for (const HardDrive* drive : each<HardDrive>(&controller))
        if (!drive->unread && !drive->isMissing())
            facts.add("hard drive", drive->getChannelID(), drive->getDeviceID(), drive->getSerialNumber(), drive->getState());
    for (const LogicalDrive* drive : each<LogicalDrive>(&controller))
        facts.add("logical drive", drive->getLogicalDriveID(), drive->getUniqueID(), drive->getState());
    return facts;
}

// What else is news: the controller's settings, all of its logical drives, batteries, and what drives are set to, do and predict.
std::string details(QorAdapter& controller) {
    char* text = nullptr;
    XMLWriter writer(&text);
    const auto add = [&](auto... states) { (writer.writeLong("state", std::int32_t(states)), ...); };
    controller.writeToXML(&writer);
    for (const LogicalDrive* drive : each<LogicalDrive>(&controller)) drive->writeTo(&writer);
    for (const HardDrive* drive : each<HardDrive>(&controller))
        add(drive->getPfaError(), drive->getWriteCacheEnable(), drive->getPMState(), drive->isJBOD(), drive->getTaskInProgress());
    add(controller.getBatStatus(), controller.IsBatTempWarning(), controller.getBLBUStatus(), controller.getBuStatus(),
        controller.getBuStorageStatus(), controller.getBuFuelStatus());
    return text;
}

// What has failed in enclosures, and what has not.
Facts alarms(QorAdapter& controller) {
    Facts facts;
    for (const SES2EnclosureDevice* enclosure : each<SES2EnclosureDevice>(&controller)) {
        const auto add = [&](const auto&... words) { facts.add(enclosure->getChannelID(), enclosure->getDeviceID(), words...); };
        add(enclosure->isTempOutOfRange(), enclosure->getSpeakerStatus());
        for (std::uint16_t i = 0; i < enclosure->getFanCount(); ++i) add("fan", i, enclosure->getFanStatus(i));
        for (std::uint16_t i = 0; i < enclosure->getPowerSupplyCount(); ++i) add("power supply", i, enclosure->getPowerSupplyStatus(i));
    }
    return facts;
}

// What the last read of a controller showed, where it left gaps.
struct PartialView : Serializable {
    explicit PartialView(Facts shown) : shown(std::move(shown)) {}
    const Facts shown;
};

// The snapshots from which this one has controllers.
struct Sources : Serializable {
    std::vector<RefSystem> snapshots;
};

// The same controller in another snapshot. One that does not answer has no serial number.
QorAdapter* twinIn(System* snapshot, const QorAdapter& controller) {
    const auto serial = [](const QorAdapter& one) { return std::pair(one.getSerialNum0(), one.getSerialNum1()); };
    if (snapshot)
        for (QorAdapter* twin : each<QorAdapter>(snapshot))
            if (std::string_view(twin->getAdapterName()) == controller.getAdapterName() &&
                twin->getAdapterID() == controller.getAdapterID() &&
                (!answers(*twin) || !answers(controller) || serial(*twin) == serial(controller)))
                return twin;
    return nullptr;
}

// Gives an enclosure that tells nothing the fans, power supplies and sensors that were known: whoever heard that one has failed is to hear
// when it works again. The element by which the enclosure itself blinks stays out: requests to it would seem to succeed.
void keepElements(Adapter& read, Adapter& known) {
    for (SES2EnclosureDevice* enclosure : each<SES2EnclosureDevice>(&read)) {
        const auto* last = dynamic_cast<SES2EnclosureDevice*>(
            known.getObject(known.getAdapterID(), kUnset, kUnset, enclosure->getChannelID(), enclosure->getDeviceID()));
        if (!last || enclosure->isSESDataValid()) continue;
        for (std::uint32_t i = 0; const SESElement* element = last->getOtherSESElement(i); ++i)
            if (element->getType() != sesEnclosure)
                enclosure->addChild(new SESElement(element->status, element->getDescriptor(), element->getType()));
    }
}

// The state of a drive rests on several lists. Where one of them was not read, the state stays as it was known, with the bad news of the
// others on top. So do the slots that an enclosure does not tell.
void keepKnown(Adapter& read, Adapter& known) {
    for (LogicalDrive* drive : each<LogicalDrive>(&read)) {
        if (!drive->stateUnread) continue;
        const std::vector<LogicalDrive*> all = each<LogicalDrive>(&known);
        const auto last = std::ranges::find_if(all, [&](const LogicalDrive* one) { return one->getUniqueID() == drive->getUniqueID(); });
        if (last == all.end()) continue;
        const EnumLogicalDeviceState news = drive->getState();
        drive->state = (*last)->getState();
        if (news != logicalOptimal) drive->mergeStateProperty(news);
        drive->stateUnread = (*last)->stateUnread;
    }
    for (HardDrive* drive : each<HardDrive>(&read))
        for (const HardDrive* last : known.drivesAt(drive->getChannelID(), drive->getDeviceID())) {
            if (drive->unread && drive->isMissing()) drive->state = last->getState();
            const bool isSame = std::string_view(drive->getSerialNumber()) == last->getSerialNumber();
            if (drive->getSlotID() != kUnset || !isSame) continue;
            drive->setEnclosureID(last->getEnclosureID());
            drive->setSlotID(last->getSlotID());
        }
}

// Shows a controller of another snapshot in the place of one of this. It stays a part of the other, which lives as long as this one.
QorAdapter* show(System& snapshot, QorAdapter& known, QorAdapter& replaced) {
    const std::vector<RaidObject*> children = snapshot.getChildren();
    const auto place = std::ranges::find(children, static_cast<RaidObject*>(&replaced)) - children.begin();
    snapshot.deleteChild(&replaced);
    auto* const source = static_cast<System*>(known.getParent());
    snapshot.addChild(&known, static_cast<std::uint32_t>(place));
    known.setParent(source);
    if (!snapshot.getAttachment()) snapshot.attach(new Sources);
    static_cast<Sources*>(snapshot.getAttachment())->snapshots.emplace_back(source);
    return &known;
}

// Reads this one controller once more. Null: it does not answer. The snapshot that has it lives as long as the trial.
QorAdapter* lookAgain(StorLib& library, SnapshotTrial& trial, const QorAdapter& controller) {
    trial.take([&] { return library.getSystemConfigForSingleAdapter(controller.getAdapterID()); });
    QorAdapter* const again = library.getSystem() == trial.earlier() ? nullptr : twinIn(library.getSystem(), controller);
    return again && answers(*again) ? again : nullptr;
}

Ret readResult(const Adapter& controller, QorAdapter::Unread what) {
    const auto* live = dynamic_cast<const QorAdapter*>(&controller);
    return live ? live->getReadResult(what) : Ret();
}

} // namespace

bool answers(const Adapter& controller) { return controller.getAdapterStatus() == controllerOptimal; }

Ret readResult(const Adapter& controller) {
    const auto* live = dynamic_cast<const QorAdapter*>(&controller);
    return live ? live->getReadResult() : Ret();
}

Ret logicalDrivesReadResult(const Adapter& controller) { return readResult(controller, QorAdapter::Unread::logicalDrives); }

bool isReadWhole(const Adapter& controller) {
    return hasAllButEnclosures(controller) && readResult(controller, QorAdapter::Unread::enclosures).getReturn() == retSuccess;
}

bool hasAllButEnclosures(const Adapter& controller) { return answers(controller) && readResult(controller).getReturn() == retSuccess; }

bool showsAllDrives(const Adapter& controller) {
    const auto* live = dynamic_cast<const QorAdapter*>(&controller);
    return answers(controller) && !(live && live->lacksDrives());
}

bool hasAllLogicalDrives(const Adapter& controller) {
    return answers(controller) && logicalDrivesReadResult(controller).getReturn() == retSuccess;
}

// Logical drives that were not read may lie on any drive. Controllers that never tell theirs say which drives have some.
bool showsUse(const HardDrive& drive) {
    const Ret read = logicalDrivesReadResult(*drive.getAdapter());
    return read.getAPIReturn() == RIR_STS_NOT_SUPPORTED ? drive.getState() != drivePartitioned : read.getReturn() == retSuccess;
}

Renewal renewSnapshot(StorLib& library, System* stored) {
    const RefSystem earlier(library.getSystem());
    const Ret result = library.getSystemConfig();
    System* const present = library.getSystem();
    const bool hostWasRead = result.getReturn() == retSuccess || result.getAPIReturn() == RIR_STS_NO_SUCH_ADAPTER;
    if (present == earlier.GetSystem() || (!hostWasRead && present->getNumAdapters() == 0)) {
        library.setSystem(earlier);
        return Renewal::failed;
    }

    const auto complete = [&](QorAdapter& controller) {
        Adapter* known = twinIn(earlier, controller);
        for (Adapter* one : stored ? stored->getAdapters() : std::vector<Adapter*>())
            if (!known && isSame(*one, controller)) known = one;
        if (!known) return;
        keepElements(controller, *known); // one that is offline is no gap
        if (!isReadWhole(controller)) keepKnown(controller, *known);
    };

    Renewal renewal = Renewal::settled;
    for (QorAdapter* controller : each<QorAdapter>(present)) {
        complete(*controller);
        if (isReadWhole(*controller)) continue;
        QorAdapter* known = twinIn(earlier, *controller);
        if (!known || isReadWhole(*known)) { // a single request that fails is no news
            SnapshotTrial trial(library);
            if (QorAdapter* const again = lookAgain(library, trial, *controller)) {
                complete(*again);
                controller = show(*present, *again, *controller);
            }
        }
        if (!answers(*controller) || isReadWhole(*controller)) continue;

        if (known && !answers(*known)) known = nullptr;
        const auto* last = known ? static_cast<const PartialView*>(known->getAttachment()) : nullptr;
        Facts shown = outline(*controller);
        const bool isNew = !last || last->shown != shown;
        if (isNew) renewal = Renewal::unsettled;
        const auto tellsNothing = [&] {
            if (!isReadWhole(*known) || (hasAllButEnclosures(*controller) && details(*known) != details(*controller))) return false;
            if (!std::ranges::includes(alarms(*known), alarms(*controller))) return false; // of another enclosure than the silent one
            const Facts before = outline(*known);
            return showsAllDrives(*controller) ? before == shown : std::ranges::includes(before, shown);
        };
        if (known && (isNew || tellsNothing())) controller = show(*present, *known, *controller);
        controller->attach(new PartialView(std::move(shown)));
    }
    return renewal;
}

bool isHostAsBefore(StorLib& library, System* snapshot) {
    using Host = std::set<QorAdapter::Announcement>;
    Host before, now;
    const auto add = [](RIR_STATUS status, _tagRIR_ADAPTER_ENUM_INFO* info, void* host) {
        if (status == RIR_STS_SUCCESS && info) static_cast<Host*>(host)->insert(QorAdapter::announcementOf(*info));
        return RIR_STS_SUCCESS;
    };
    const RIR_STATUS status = RirEnumAdaptersA("", "", &now, add);
    const std::vector<QorAdapter*> controllers = each<QorAdapter>(snapshot);
    for (const QorAdapter* known : controllers) before.insert(known->announced);
    if (now != before) return status != RIR_STS_SUCCESS && status != RIR_STS_NO_SUCH_ADAPTER;
    return std::ranges::none_of(controllers, [&](const QorAdapter* known) {
        const bool isSilent = !answers(*known), hasGaps = known->getAttachment(), isAnnounced = std::get<bool>(known->announced);
        if (isSilent ? !isAnnounced : !hasGaps) return false;
        SnapshotTrial trial(library);
        const QorAdapter* again = lookAgain(library, trial, *known); // one may answer the enumeration and still not open
        return again && (isSilent || isReadWhole(*again));
    });
}

bool SnapshotTrial::take(const std::function<Ret()>& call, bool (*suffices)(const Adapter&)) {
    call();
    if (m_library.getSystem() == m_earlier.GetSystem()) return false;
    const std::vector<Adapter*> controllers = m_library.getSystem()->getAdapters();
    return !controllers.empty() && std::ranges::all_of(controllers, [&](const Adapter* one) { return suffices(*one); });
}
