// Discards what the controller preserved of a logical drive.
#include "RaidModel/Implementation/Qor/QorPreservedLogicalDrive.h"

#include "Command/Qor/common/rir_api.h"
#include "RaidModel/Implementation/Qor/QorAdapter.h"
#include "RaidModel/Implementation/Qor/QorFrame.h"

// The base class takes the four values of the entry; its container number later names the drive to
// the controller. Only the pointer to the adapter is stored.
QorPreservedLogicalDrive::QorPreservedLogicalDrive(const _RIR_PRESERVED_CACHE_INFO_ENTRIES_V1& entry, QorAdapter* adapter)
    : PreservedLogicalDrive(entry.container, entry.share, entry.pages, entry.uid), qorAdapter(adapter) {}

QorPreservedLogicalDrive::~QorPreservedLogicalDrive() = default;

// Needs an adapter, as its handle is read without a test for null. The status of the call becomes
// the Ret through apiResult.
Ret QorPreservedLogicalDrive::clearPreservedLogicalDriveCache() {
    return guarded("QorPreservedLogicalDrive::clearPreservedLogicalDriveCache()", [&] {
        return apiResult("RirClearPreservedLogicalDriveCache()",
                         RirClearPreservedLogicalDriveCache(qorAdapter->getAdapterHandle(), getPreservedContainerNumber()));
    });
}
