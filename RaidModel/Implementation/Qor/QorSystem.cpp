// Finds the controllers of this machine and builds a subtree for each.
#include "RaidModel/Implementation/Qor/QorSystem.h"

#include <algorithm>
#include <ctime>
#include <memory>

#include "Command/Qor/common/rir_api.h"
#include "RaidModel/Implementation/Qor/QorAdapter.h"
#include "RaidModel/Implementation/Qor/QorFrame.h"
#include "RaidModel/Implementation/Qor/QorHelpers.h"
#include "storlib/os/faos.h"

namespace {

// The records of all controllers. Nothing is opened before the enumeration has ended.
std::vector<_tagRIR_ADAPTER_ENUM_INFO> controllersPresent(Ret& result) {
    std::vector<_tagRIR_ADAPTER_ENUM_INFO> records;
    // The lambda captures nothing, so it can serve as a plain callback; the vector travels through
    // the void pointer instead. Each record is copied, and a call with a failed status or a null
    // record adds nothing.
    const auto keep = [](RIR_STATUS status, _tagRIR_ADAPTER_ENUM_INFO* info, void* list) {
        if (status == RIR_STS_SUCCESS && info) static_cast<std::vector<_tagRIR_ADAPTER_ENUM_INFO>*>(list)->push_back(*info);
        return RIR_STS_SUCCESS;
    };
    const RIR_STATUS status = RirEnumAdaptersA("", "", &records, keep);
    // Running out of adapters is the normal end of the walk. After any other failure the records
    // gathered so far are still returned beside the error.
    if (status != RIR_STS_SUCCESS && status != RIR_STS_NO_MORE_ADAPTERS) result = apiResult("RirEnumAdaptersA()", status);
    return records;
}

// The same controller in the other snapshot, or null. Two may report one serial number.
const QorAdapter* knownIn(const System* open, const _tagRIR_ADAPTER_ENUM_INFO& record) {
    for (const Adapter* one : open ? open->getAdapters() : std::vector<Adapter*>()) {
        const auto* known = dynamic_cast<const QorAdapter*>(one);
        // The name has to match first; then either both serial number words or the announcement
        // decide.
        if (!known || known->getAdapterName() != narrow(record.adapterName)) continue;
        const bool sameNumber = known->getSerialNum0() == record.serialNumber[0] && known->getSerialNum1() == record.serialNumber[1];
        if (sameNumber || known->announced == QorAdapter::announcementOf(record)) return known;
    }
    return nullptr;
}

// After the driver was bound anew a handle stays dead, though the enumeration has just reached the controller. Events wait in a handle,
// so one failure does not end it.
bool isDead(const QorHandle& open) {
    constexpr int tries = 2;
    std::uint32_t oemId = 0;
    // Only two I/O control failures in a row count as dead: any other status, even a different
    // error, ends the loop with the handle taken as alive.
    for (int i = 0; i < tries; ++i)
        if (RirGetAdapterOemId(open.get(), &oemId) != RIR_STS_UX_IOCTL_FAILED) return false;
    return true;
}

EnumControllerStatus statusOf(RIR_STATUS openStatus) {
    const bool driverTooOld = openStatus == RIR_STS_FILE_SYSTEM_DRV_TOO_OLD || openStatus == RIR_STS_MINIPORT_DRV_TOO_OLD;
    return driverTooOld ? controllerDriverUpdateRequired : controllerInaccessible;
}

} // namespace

QorSystem::QorSystem() : System(storLibQor) {}

QorSystem::~QorSystem() = default;

void QorSystem::descendantAdded(RaidObject* object) {
    System::descendantAdded(object);
    object->fileIn(qorAdapters);
}

void QorSystem::childRemoved(RaidObject* child) {
    std::erase(qorAdapters, child);
    System::childRemoved(child);
}

// Reuses the handle of the same controller in the other snapshot while it still answers, and opens
// a new one otherwise. A controller that cannot be opened is added all the same, without children
// and with a status that tells why.
void QorSystem::addController(const System* open, std::uint32_t adapter, const _tagRIR_ADAPTER_ENUM_INFO& record, Ret& result) {
    EnumControllerStatus status = controllerOptimal;
    Ret failure;
    const QorAdapter* const known = knownIn(open, record);
    std::shared_ptr<QorHandle> handle = known ? known->getHandle() : nullptr;
    if (handle && isDead(*handle)) handle.reset();
    if (!handle) {
        void* made = nullptr;
        const RIR_STATUS opened =
            RirOpenAdapter2A(narrow(record.adapterName).c_str(), "", rirBuild, RIR_ACC_READ_ONLY, 1, nullptr, nullptr, &made, nullptr);
        // A missing partner does not stop the open: the handle is kept as after a full success.
        if (opened == RIR_STS_SUCCESS || opened == RIR_STS_PARTNER_NOT_FOUND) {
            handle = std::make_shared<QorHandle>(made);
        } else {
            status = statusOf(opened);
            failure.setApiError(opened);
        }
    }
    // The unique_ptr holds the controller until its subtree is complete, so an exception on the
    // way frees it; addChild then gets the bare pointer.
    auto controller = std::make_unique<QorAdapter>(adapter, record, handle, status);
    controller->noteUnread(QorAdapter::Unread::logicalDrives, failure); // not in the result: the tree shows it by the status
    if (known) controller->takeOverSettings(*known);
    if (handle) controller->buildChildren(result);
    addChild(controller.release());
}

void QorSystem::buildChildren(const System* open, Ret& result) {
    const TraceScope scope;
    const auto records = controllersPresent(result);
    for (std::uint32_t i = 0; i < records.size(); ++i) addController(open, i, records[i], result);
}

void QorSystem::buildChildrenForSingleAdapter(const System* open, std::uint32_t adapter, Ret& result) {
    const auto records = controllersPresent(result);
    // The number is a position in the enumeration made just now: with three records 0 to 2 are
    // accepted, and 3 is reported as a bad parameter.
    if (adapter < records.size()) return addController(open, adapter, records[adapter], result);
    QorErrorPrintf(__FILE__, __LINE__, "*** Bad Parameter: %s, paramValue=%d ***", "no such controller", static_cast<int>(adapter));
    result.setBadParam(static_cast<std::int32_t>(adapter));
}

// Each call enumerates anew, so the count can differ from that of the controllers already in this
// tree.
std::uint32_t QorSystem::getControllerCount(Ret& result) { return static_cast<std::uint32_t>(controllersPresent(result).size()); }

void QorSystem::disableDebugLogging(Ret& result) { result = apiResult("RirDisableDebugLogs()", RirDisableDebugLogs()); }

char* QorSystem::getTime(char* buffer) {
    constexpr std::size_t stampLength = 26;
    const std::time_t now = std::time(nullptr);
    std::tm local;
    char text[64];
    if (!localtime_r(&now, &local) || !asctime_r(&local, text)) return buffer;
    // asctime_r ends its 24 characters with a newline. Cutting there and padding to 26 leaves the
    // two blanks, and copying 27 takes the terminating null along. If the conversion above fails,
    // the buffer stays untouched.
    std::string stamp(text, std::min(std::strcspn(text, "\n"), stampLength));
    stamp.resize(stampLength, ' ');
    std::copy_n(stamp.c_str(), stampLength + 1, buffer);
    return buffer;
}
