// Closes a controller's handles.
#include "RaidModel/Implementation/Qor/QorHandle.h"

#include "Command/Qor/common/rir_api.h"

// Closes the write handle that paused the controller before the shared one, skipping null handles.
QorHandle::~QorHandle() {
    if (paused) RirCloseAdapter(paused);
    if (handle) RirCloseAdapter(handle);
}
