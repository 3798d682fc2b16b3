// Second handles of a controller, and lists of the controller's records for drives and logical drives.
#include "RaidModel/Implementation/Qor/QorGrabbers.h"

#include "RaidModel/Implementation/Qor/QorAdapter.h"
#include "RaidModel/Implementation/Qor/QorBasicLogicalDrive.h"
#include "RaidModel/Implementation/Qor/QorPhysicalDeviceAttach.h"
#include "RaidModel/Interface/HardDrive.h"
#include "storlib/util/StorDebug.h"

namespace {

const QorAdapter* controllerOf(const RaidObject* object) {
    while (object && !object->isInstanceOf(QorAdapter::kClass.name)) object = object->getParent();
    return static_cast<const QorAdapter*>(object);
}

void badMember(const char* check, std::size_t position, Ret* result) {
    QorErrorPrintf(__FILE__, __LINE__, "*** Bad Parameter: %s, paramValue=%d ***", check, static_cast<int>(position));
    if (result) result->setBadParam(static_cast<std::int32_t>(position));
}

} // namespace

RirWriteHandleGrabber::RirWriteHandleGrabber(const RaidObject* object, Ret* result) {
    const QorAdapter* controller = controllerOf(object);
    RIR_STATUS status =
        controller ? RirOpenAdapter2A(controller->getAdapterName(), "", rirBuild, RIR_ACC_READ_WRITE, 1, nullptr, nullptr, &handle, nullptr)
                   : RIR_STS_INVALID_HANDLE;
    if (status == RIR_STS_SUCCESS || status == RIR_STS_PARTNER_NOT_FOUND) {
        void* same = nullptr; // another controller may have got the name
        status = RirGetHandleFromSerial(handle, controller->getRirInfo()->serialNumber[0], &same);
        if (status == RIR_STS_SUCCESS) return;
        RirCloseAdapter(handle);
    }
    handle = nullptr;
    if (!result) {
        QorErrorPrintf(__FILE__, __LINE__, "RirOpenAdapter2A(RIR_ACC_READ_WRITE), rirStatus=%d", int(status));
        return;
    }
    QorErrorPrintf(__FILE__, __LINE__, "*** RIR API Error: %s rirStatus=%d ***", "RirOpenAdapter2A(RIR_ACC_READ_WRITE)", int(status));
    result->setApiError(status);
}

RirWriteHandleGrabber::~RirWriteHandleGrabber() {
    if (handle) RirCloseAdapter(handle);
}

RirStorageDeviceArrayGrabber::RirStorageDeviceArrayGrabber(Adapter* adapter, const std::vector<ChunkSpec>& chunks, Ret* result)
    : RirBuffer(0) {
    std::vector<Addr> drives;
    for (const ChunkSpec& chunk : chunks) {
        Addr address(adapter->getAdapterID());
        address.setChannelID(chunk.getChannelID());
        address.setDeviceID(chunk.getDeviceID());
        drives.push_back(address);
    }
    fill(adapter, drives, result);
}

RirStorageDeviceArrayGrabber::RirStorageDeviceArrayGrabber(Adapter* adapter, const AddrCollection& drives, Ret* result) : RirBuffer(0) {
    fill(adapter, drives, result);
}

void RirStorageDeviceArrayGrabber::fill(Adapter* adapter, const std::vector<Addr>& drives, Ret* result) {
    std::vector<RIR_STORAGE_DEVICE> found;
    for (const Addr& address : drives) {
        RaidObject* drive = adapter->getChild(address, true);
        if (!drive || !drive->isInstanceOf("HardDrive")) return badMember("pHardDrive==NULL", found.size(), result);
        QorPhysicalDeviceAttach* attachment = attachmentOf(*drive);
        if (!attachment || attachment->isUnread()) return badMember("Hard drive object had no attachment", found.size(), result);
        found.push_back(*attachment->getStorageDevice());
    }
    records = std::move(found);
}

RirContainerArrayGrabber::RirContainerArrayGrabber(const std::vector<QorBasicLogicalDrive*>& drives) : RirBuffer(0) {
    for (const QorBasicLogicalDrive* drive : drives) records.push_back(*drive->getContainer());
}
