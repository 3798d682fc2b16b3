#include "RaidLib/Reset.h"

#include <algorithm>
#include <vector>

#include "RaidLib/StorLibPlugin.h"
#include "RaidModel/Implementation/Qor/QorAdapter.h"
#include "RaidModel/Implementation/Qor/QorBasicLogicalDrive.h"
#include "RaidModel/Interface/FilterCollection.h"
#include "RaidModel/Interface/HardDrive.h"
#include "RaidModel/Interface/LogicalDrive.h"
#include "RaidModel/Interface/System.h"
#include "storlib/os/rir_status.h"

namespace {

void need(const Ret& answer) {
    if (answer.getReturn() != retSuccess) throw answer;
}

// In a new snapshot that has all of its logical drives.
QorAdapter& readAnew(StorLibPlugin& library, const Addr& controller) {
    const Ret read = library.getSystemConfigForSingleAdapter(controller.getAdapterID());
    auto* const adapter = dynamic_cast<QorAdapter*>(library.getSystem()->getObject(controller));
    if (!adapter) throw read.getReturn() == retSuccess ? Ret(retObjectNotFound) : read;
    need(adapter->getReadResult(QorAdapter::Unread::logicalDrives));
    return *adapter;
}

// With the device above it.
bool isGone(const Ret& answer) {
    return answer.getAPIReturn() == RIR_STS_CONTAINER_NOT_FOUND || answer.getAPIReturn() == RIR_STS_NO_MORE_CONTAINERS;
}

// A drive that has failed keeps its role, and no drive accepts "ready" as a state: what is no spare, pool member or JBOD is enabled.
Ret release(StorLibPlugin& library, QorAdapter& adapter, HardDrive& drive) try {
    const Addr address = drive.getAddr();
    const int state = drive.getState();
    if (state == driveHotSpare || drive.getSpareType() != spareNone) need(library.deleteHotSpare(address));
    if (drive.IsNonSpinning() && drive.IsTesselCapable() && drive.IsTesselAssigned()) {
        AddrCollection one{address};
        need(adapter.removeDriveFromTesselPool(one));
    } else if (drive.isJBOD()) {
        need(drive.deleteJBOD());
    } else if (state != driveReady && state != driveHotSpare && state != driveRaw && state != driveRawVantix) {
        const Ret enabled = library.downHardDrive(address, false);
        const bool staysFailed = state == driveFailed && enabled.getAPIReturn() == RIR_STS_NOT_SUPPORTED; // some enable none
        if (!staysFailed) need(enabled);
    }
    return Ret();
} catch (const Ret& failure) {
    return failure;
}

} // namespace

Ret removeConfiguration(StorLibPlugin& library, Addr controller) try {
    QorAdapter& present = readAnew(library, controller);
    need(present.getReadResult()); // a drive that cannot be read would keep its role when its data is gone
    Ret passedOver;
    for (QorBasicLogicalDrive* drive : each<QorBasicLogicalDrive>(&present)) {
        const Ret answer = drive->deleteEvenInUse();
        if (!isGone(answer)) need(answer);
        if (answer.getReturn() != retSuccess) passedOver = answer;
    }
    QorAdapter& cleared = readAnew(library, controller);
    if (!cleared.logicalDrives.empty()) need(passedOver); // it was not gone
    const std::vector<HardDrive*> drives = each<HardDrive>(&cleared);
    const bool someFailed = std::ranges::any_of(drives, [](const HardDrive* drive) { return drive->getState() == driveFailed; });
    Ret result;
    for (HardDrive* drive : drives) result.keepFirst(release(library, cleared, *drive));
    result.keepFirst(cleared.getReadResult()); // a drive that was not read may have kept its role
    if (!someFailed) return result;
    QorAdapter& enabled = readAnew(library, controller); // a drive that had failed may turn out to be a JBOD
    for (HardDrive* drive : each<HardDrive>(&enabled))
        if (drive->isJBOD()) result.keepFirst(release(library, enabled, *drive));
    result.keepFirst(enabled.getReadResult());
    return result;
} catch (const Ret& failure) {
    return failure;
}

Ret resetConfiguration(StorLibPlugin& library, Addr controller) {
    const Ret power[] = {library.setPMControllerStayAwakePeriod(controller, 0, 0, 0, 0),
                         library.setPMControllerSpinupLimits(controller, 0, 0)};
    if (const Ret removed = removeConfiguration(library, controller); removed.getReturn() != retSuccess) return removed;
    for (const Ret& answer : power) // not every controller has these settings, but the request must have reached it
        if (answer.getReturn() == retBusy || answer.getAPIReturn() == RIR_STS_UX_IOCTL_FAILED) return answer;
    return Ret();
}
