#include "cli/commands/ResetFunction.h"

#include "storlib/os/rir_status.h"

void ResetFunction::confirmLoss() {
    confirm("WARNING: All data and partitions on all configured logical devices will be lost!\nDo you wish to continue?\n");
}

Ret ResetFunction::removeConfiguration(Adapter& adapter) {
    const Addr address = adapter.getAddr();
    needAllLogicalDrives(adapter);
    Ret passedOver;
    for (const LogicalDrive* drive : each<LogicalDrive>(&adapter, false)) {
        const Ret ret = run.library->deleteLogicalDrive(drive->getAddr());
        const int status = ret.getAPIReturn();
        const bool isGone = status == RIR_STS_CONTAINER_NOT_FOUND || status == RIR_STS_NO_MORE_CONTAINERS; // with the device above it
        if (ret.getReturn() != retSuccess && !isGone) return ret;
        if (isGone) passedOver = ret;
    }
    Adapter& cleared = refreshed(address);
    needAllLogicalDrives(cleared);
    if (passedOver.getReturn() != retSuccess && !cleared.logicalDrives.empty()) return passedOver; // it was not gone
    for (HardDrive* drive : each<HardDrive>(&cleared, false))
        if (const Ret ret = makeReady(cleared, *drive); ret.getReturn() != retSuccess) return ret;
    return readResult(cleared);
}

Adapter& ResetFunction::refreshed(const Addr& address) {
    run.library->getSystemConfig();
    if (Adapter* adapter = find<Adapter>(address)) return *adapter;
    print("Unable to finish configuration reset!\n");
    throw Stop{cmdFailed};
}

Ret ResetFunction::makeReady(Adapter& adapter, HardDrive& drive) {
    const int state = drive.getState();
    if ((state == driveReady && !drive.IsTesselAssigned()) || state == driveRaw || state == driveRawVantix) return Ret();
    if (state == driveHotSpare) return run.library->deleteHotSpare(drive.getAddr());
    if (drive.IsNonSpinning() && drive.IsTesselCapable() && drive.IsTesselAssigned()) {
        AddrCollection one{drive.getAddr()};
        return adapter.removeDriveFromTesselPool(one);
    }
    if (drive.isJBOD()) return drive.deleteJBOD();
    return run.library->downHardDrive(drive.getAddr(), false); // no drive accepts "ready" through setDeviceState
}
