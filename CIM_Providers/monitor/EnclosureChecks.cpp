// Checks and comparisons of enclosures. The two kinds, SAF-TE and SES-2, differ in the codes that they report and in a few rules.
#include "CIM_Providers/monitor/EnclosureChecks.h"

#include <algorithm>
#include <type_traits>

#include "RaidLib/Snapshots.h"
#include "RaidModel/Interface/Adapter.h"
#include "RaidModel/Interface/Channel.h"
#include "RaidModel/Interface/Enclosure.h"
#include "RaidModel/Interface/FilterCollection.h"
#include "RaidModel/Interface/SES2EnclosureDevice.h"

namespace {

// Fan and power supply codes are reduced to three states, and the step from one state to another
// picks an event from a 3 by 3 table, which the Reporter then raises. checkSafte looks at a single
// snapshot and measures it against a faultless enclosure; compareSafte pairs the enclosures of two
// snapshots and measures the new against the old. Both run the same templates once for each kind
// of enclosure, and overloads on the kind supply what differs. The values of ItemState index the
// tables, so their order must match the rows and columns.
enum ItemState { operational, failed, notInstalled };

template <class Kind>
constexpr bool isSafte = std::is_same_v<Kind, Enclosure>;

// Any code besides these three counts as operational, so a lesser warning raises no event.
ItemState sesState(std::uint32_t code) {
    if (code == sesCritical || code == sesUnrecoverable) return failed;
    return code == sesNotInstalled ? notInstalled : operational;
}

// A SAF-TE enclosure has no item beyond its count, and reports 32 of them at most.
ItemState fanState(const Enclosure* enclosure, std::uint16_t i) {
    const std::uint32_t status = enclosure->getFanStatus(i);
    // compareEnclosure walks to the larger count of two snapshots, so i may lie past the count of
    // this one. With 2 fans before and 3 now, i = 2 gives notInstalled before and operational now,
    // which is the event for an installed fan.
    if (i >= 32 || i >= enclosure->getFanCount() || status == SafteFan::notInstalled) return notInstalled;
    return status == SafteFan::malfunctioning ? failed : operational;
}

ItemState powerSupplyState(const Enclosure* enclosure, std::uint16_t i) {
    const std::uint32_t status = enclosure->getPowerSupplyStatus(i);
    if (i >= 32 || i >= enclosure->getPowerSupplyCount() || status == SaftePowerSupply::notPresent) return notInstalled;
    return status == SaftePowerSupply::malfunctioningOn ? failed : operational;
}

ItemState fanState(const SES2EnclosureDevice* enclosure, std::uint16_t i) { return sesState(enclosure->getFanStatus(i)); }

ItemState powerSupplyState(const SES2EnclosureDevice* enclosure, std::uint16_t i) { return sesState(enclosure->getPowerSupplyStatus(i)); }

// By the state before and the state now.
constexpr Event kFanEvents[3][3] = {{{}, "agentEventErrFanFail", "agentEventWrnFanRemoved"},
                                    {"agentEventInfFanOperational", {}, "agentEventWrnFanRemoved"},
                                    {"agentEventInfFanInstalled", "agentEventErrFanFail", {}}};
// The diagonal is empty, so an unchanged state raises nothing. A supply that appears and has
// already failed goes from row 2 to column 1 and is reported as failed, not as installed.
constexpr Event kPowerSupplyEvents[3][3] = {{{}, "agentEventErrPowerFail", "agentEventWrnPowerRemoved"},
                                            {"agentEventInfPowerOperational", {}, "agentEventWrnPowerRemoved"},
                                            {"agentEventInfPowerInstalled", "agentEventErrPowerFail", {}}};

// Looks for the counterpart in the other snapshot under the same channel and device number. An
// object of another kind at that address fails the cast, and the enclosure then counts as missing.
template <class Kind>
Kind* findEnclosure(const Kind* enclosure, Adapter* adapter) {
    const std::uint32_t channel = enclosure->getChannel() ? enclosure->getChannel()->getChannelID() : kUnset;
    return dynamic_cast<Kind*>(adapter->getObject(adapter->getAdapterID(), kUnset, kUnset, channel, enclosure->getDeviceID()));
}

// Drops the empty events of the tables, so callers need no test of their own. Items count from 0
// in the code and from 1 in the text: item 0 is shown as 1.
void reportItem(Reporter& events, Event event, const NRMEvent& about, const PhysicalDevice* enclosure, std::uint32_t item) {
    if (event) events.raise(event, about, {events.getEnclosureID(enclosure), std::to_string(item + 1)});
}

// An enclosure that was not there before is compared with one in which everything works.
template <class Kind>
void checkEnclosure(Reporter& events, Adapter* adapter, Kind* enclosure) {
    events.logDebugMsg(debugTrace, "\t\tEntering checkSafte(&ecIN, %d, %d)\n", enclosure->getChannelID(), enclosure->getDeviceID());
    // The row for operational is empty for a working item, so only failed and missing ones are
    // reported.
    for (std::uint16_t i = 0; i < enclosure->getFanCount(); ++i)
        reportItem(events, kFanEvents[operational][fanState(enclosure, i)], onFan(adapter, enclosure, i), enclosure, i);
    for (std::uint16_t i = 0; i < enclosure->getPowerSupplyCount(); ++i)
        reportItem(events, kPowerSupplyEvents[operational][powerSupplyState(enclosure, i)], onPowerSupply(adapter, enclosure, i), enclosure,
                   i);
    if (enclosure->isTempOutOfRange())
        events.raise("agentEventErrTempFail", onEnclosure(adapter, enclosure), {events.getEnclosureID(enclosure)});
}

// Whether the states of fans and power supplies can be relied on at all: SAF-TE has a flag for it,
// SES-2 is judged by its first element.
bool tellsItems(const Enclosure* enclosure) { return enclosure->isSafteDataValid(); }
bool tellsItems(const SES2EnclosureDevice* enclosure) { return enclosure->getSESElement(0) != nullptr; }

template <class Kind>
void compareEnclosure(Reporter& events, Adapter* adapter, Kind* now, Kind* old) {
    if (!tellsItems(now)) return;
    const bool wasTold = tellsItems(old); // else only what has failed is news
    // Without earlier item data the old states mean nothing, and a working fan could pass for a
    // newly installed one. Only a failure is reported then, as if the item had worked before.
    const auto change = [&](const Event(&kinds)[3][3], ItemState before, ItemState state) {
        return wasTold ? kinds[before][state] : state == failed ? kinds[operational][failed] : Event();
    };
    std::uint16_t fans = now->getFanCount(), powerSupplies = now->getPowerSupplyCount();
    // Going to the larger count lets a SAF-TE item that dropped out of the count be reported as
    // removed. For SES-2 the present count alone decides.
    if constexpr (isSafte<Kind>) {
        fans = std::max(fans, old->getFanCount());
        powerSupplies = std::max(powerSupplies, old->getPowerSupplyCount());
    }
    for (std::uint16_t i = 0; i < fans; ++i)
        reportItem(events, change(kFanEvents, fanState(old, i), fanState(now, i)), onFan(adapter, now, i), now, i);
    for (std::uint16_t i = 0; i < powerSupplies; ++i)
        reportItem(events, change(kPowerSupplyEvents, powerSupplyState(old, i), powerSupplyState(now, i)), onPowerSupply(adapter, now, i),
                   now, i);

    const auto report = [&](Event event) { events.raise(event, onEnclosure(adapter, now), {events.getEnclosureID(now)}); };
    // Compared even when the old snapshot had no item data, unlike the speaker below.
    if (now->isTempOutOfRange() != old->isTempOutOfRange())
        report(now->isTempOutOfRange() ? Event("agentEventErrTempFail") : Event("agentEventInfTempNormal"));
    if constexpr (!isSafte<Kind>) {
        const std::uint32_t speaker = now->getSpeakerStatus();
        // Leaves the whole function, so a comparison added after the speaker would be skipped
        // whenever the speaker is unchanged.
        if (!wasTold || speaker == old->getSpeakerStatus()) return;
        if (speaker < alarmOn || speaker > alarmSoundStopped)
            report("agentEventInfEnclSpeakerNotAvailable");
        else
            report(speaker >= alarmTest ? Event("agentEventInfEnclSpeakerON") : Event("agentEventInfEnclSpeakerOFF"));
    }
}

template <class Kind>
void compareEnclosures(Reporter& events, Adapter* newAdapter, Adapter* oldAdapter) {
    const bool whole = isReadWhole(*newAdapter) && isReadWhole(*oldAdapter); // else what one lacks may be a gap
    for (Kind* enclosure : each<Kind>(newAdapter)) {
        if (Kind* old = findEnclosure(enclosure, oldAdapter)) {
            compareEnclosure(events, newAdapter, enclosure, old);
            continue;
        }
        if (!whole) continue;
        // A new enclosure is announced first and then checked, so that faults it arrives with are
        // reported too.
        events.raise("agentEventInfEnclOk", onEnclosure(newAdapter, enclosure), {events.getEventID(enclosure->getChannel())});
        checkEnclosure(events, newAdapter, enclosure);
    }
    // The reverse search finds what has gone. The event is placed on the new adapter, but its
    // address and channel text come from the old object.
    for (Kind* old : each<Kind>(oldAdapter))
        if (whole && !findEnclosure(old, newAdapter))
            events.raise("agentEventErrEnclFail", onEnclosure(newAdapter, old), {events.getEventID(old->getChannel())});
}

} // namespace

void checkSafte(Reporter& events, Adapter* adapter) {
    events.logDebugMsg(debugTrace, "\tEntering checkSafte(&ecIN, %d)\n", adapter->getAdapterID());
    for (Enclosure* enclosure : each<Enclosure>(adapter)) {
        if (enclosure->isSafteDataValid())
            checkEnclosure(events, adapter, enclosure);
        else
            events.logDebugMsg(debugError, "ERROR: BaseRaidMonitor::checkSafte enclosure SafteData is invalid!!!\n");
    }
    for (SES2EnclosureDevice* enclosure : each<SES2EnclosureDevice>(adapter)) checkEnclosure(events, adapter, enclosure);
}

void compareSafte(Reporter& events, Adapter* newAdapter, Adapter* oldAdapter) {
    events.logDebugMsg(debugTrace, "\tEntering compareSafte(&ecIN, %d)\n", newAdapter->getAdapterID());
    compareEnclosures<Enclosure>(events, newAdapter, oldAdapter);
    compareEnclosures<SES2EnclosureDevice>(events, newAdapter, oldAdapter);
}

// Returns the first match, or null when nothing matches or wanted is null. The cast is unchecked,
// so each object up to the match must be a SESElement.
SESElement* getSESElement(const std::vector<RaidObject*>& elements, const SESElement* wanted) {
    for (RaidObject* object : elements)
        if (auto* element = static_cast<SESElement*>(object);
            wanted && element->getType() == wanted->getType() && element->getDescriptor() == wanted->getDescriptor())
            return element;
    return nullptr;
}
