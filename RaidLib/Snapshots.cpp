// Taking a snapshot until it can be believed.
#include "RaidLib/Snapshots.h"

#include <algorithm>
#include <optional>
#include <set>
#include <sstream>
#include <string>

#include "RaidModel/Interface/Adapter.h"
#include "RaidModel/Interface/FilterCollection.h"
#include "RaidModel/Interface/LogicalDrive.h"
#include "RaidModel/Interface/PhysicalDevice.h"
#include "RaidModel/Interface/System.h"
#include "storlib/os/rir_base.h"

namespace {

// What there is, and in which state; nothing that changes by itself, as temperatures and the progress of tasks do.
using Outline = std::set<std::string>;

Outline outline(System& system, std::uint32_t controller = kUnset) {
    Outline lines;
    for (Adapter* adapter : system.getAdapters()) {
        if (controller != kUnset && adapter->getAdapterID() != controller) continue;
        const auto add = [&](const auto&... facts) {
            std::ostringstream line;
            line << adapter->getAdapterID();
            ((line << ' ' << facts), ...);
            lines.insert(line.str());
        };
        add(adapter->getSerialNumString(), adapter->getAdapterStatus());
        for (const PhysicalDevice* device : each<PhysicalDevice>(adapter, false))
            add("device", device->getChannelID(), device->getDeviceID(), device->getSerialNumber(), device->getState(),
                device->getChildCount());
        for (const LogicalDrive* drive : each<LogicalDrive>(adapter, false))
            add("logical drive", drive->getLogicalDriveID(), drive->getUniqueID(), drive->getState());
    }
    return lines;
}

bool allAccessible(System& system) {
    return std::ranges::none_of(system.getAdapters(), [](const Adapter* one) { return one->getAdapterStatus() == controllerInaccessible; });
}

} // namespace

bool wasAnswered(const Ret& result) { return result.getReturn() == retSuccess || result.getAPIReturn() == RIR_STS_NO_SUCH_ADAPTER; }

bool SnapshotTrial::take(const std::function<Ret()>& call, std::uint32_t controller) {
    constexpr int attempts = 3; // a bad one, and two that agree
    std::optional<Outline> known;
    if (m_earlier.GetSystem()) known = outline(*m_earlier.GetSystem(), controller);
    for (int attempt = 0; attempt < attempts; ++attempt) {
        m_library.setSystem(m_earlier); // whose open controllers, with the events that wait in them, the new one takes over
        if (!wasAnswered(call()) || !allAccessible(*m_library.getSystem())) return false;
        const Outline found = outline(*m_library.getSystem(), controller);
        if (found == known) return true;
        known = found;
    }
    return false;
}

bool renewSnapshot(StorLib& library) {
    SnapshotTrial trial(library);
    const bool believed = trial.take([&] { return library.getSystemConfig(); });
    if (believed || !trial.earlier() || std::ranges::includes(outline(*library.getSystem()), outline(*trial.earlier()))) trial.accept();
    return believed;
}
