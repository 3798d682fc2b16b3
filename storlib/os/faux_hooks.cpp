// What other systems must do when a logical drive grows or is copied. This one leaves all of it to the kernel and the administrator,
// so that each hook only says in the debug file that it was reached.
#include "storlib/os/faos.h"

namespace {
void putOff(const char* source, const char* routine = __builtin_FUNCTION()) {
    RirUxDbgFilePrintf(DebugModule::LATER, 3, "%s %s", source, routine);
}
void missing(const char* routine = __builtin_FUNCTION()) { RirUxDbgFilePrintf(DebugModule::MISSED, 3, "%s %s", "faux_ctrprep", routine); }
} // namespace

bool faos_CtrIsSystemBootDevice(FAUX_COMM_CONTEXT&, std::uint32_t) {
    putOff("faux_ctrprep");
    return false;
}

bool faos_CtrIsSystemDevice(FAUX_COMM_CONTEXT&, std::uint32_t) {
    putOff("faux_ctrprep");
    return false;
}

bool faos_DoesFileSystemNotTakeUpFullContainer(FAUX_COMM_CONTEXT&, std::uint32_t) {
    putOff("faux_ctrexpand");
    return false;
}

int faos_GetMaxExtensionForFileSys(FAUX_COMM_CONTEXT&, std::uint32_t, int* extension) {
    putOff("faux_ctrexpand");
    *extension = 0;
    return -1;
}

void faos_ExposeExtendedContainer(FAUX_COMM_CONTEXT&, std::uint32_t) { putOff("faux_ctrexpand"); }

void faos_FillHandleArray(FAUX_COMM_CONTEXT&, std::uint32_t) { missing(); }
void faos_FlushDataOnContainer(FAUX_COMM_CONTEXT&, std::uint32_t) { missing(); }
void faos_PauseContainerIO(FAUX_COMM_CONTEXT&, std::uint32_t) { missing(); }
void faos_ResumeContainerIO(FAUX_COMM_CONTEXT&, std::uint32_t) { missing(); }
void faos_FreeHandleArray(FAUX_COMM_CONTEXT&, std::uint32_t) { missing(); }
