// Methods that stop tasks of a controller or change their priority.
#include "CIM_Providers/methods/Call.h"
#include "CIM_Providers/methods/Operations.h"

using u16 = std::uint16_t;

namespace {

// A task has the number of its controller and its own: "0_17", which looks like a logical drive.
_vdiskIdf taskOf(const Call& call) {
    if (call.inputs.getArgumentByName("TimeoutPeriod")) refuse(FSAIF_INVALID_PARAM, "Use Of Timeout Parameter Not Supported");
    const auto task = _vdiskIdf::parse(call.path.getKey("InstanceID").value_or(""));
    if (!task) throw FSAIF_INVALID_PARAM;
    return *task;
}

_FSAIF_Return setPriority(Call& call, const _vdiskIdf& task, EnumPriorityLevel priority) {
    const _FSAIF_Return result =
        change("FsaifSetTaskPriority", call.ret, task.controller, &StorLibPlugin::setTaskPriority, task.drive, priority);
    if (result != FSAIF_SUCCESS) WyxLogMsg(logError, "Failed to execute FsaifSetTaskPriority");
    return result;
}

_FSAIF_Return FsaifExJobRequestedStateChange(Call& call) {
    constexpr u16 suspend = 3, kill = 5, lowPriority = 32768, highPriority = 32770;
    const u16 state = call.in<u16>("RequestedState", "RequestedState is empty, it is a mandatory field", logError);
    const _vdiskIdf task = taskOf(call);
    if (state >= lowPriority && state <= highPriority) return setPriority(call, task, priorityOf(state - lowPriority));
    if (state < suspend || state > kill) refuse(FSAIF_INVALID_PARAM, "Invalid RequestedState Parameter Value");
    const _FSAIF_Return result = change("FsaifAbortTask", call.ret, task.controller, &StorLibPlugin::abortTask, task.drive);
    if (result != FSAIF_SUCCESS) WyxLogMsg(logError, "Failed to execute FsaifAbortTask");
    return result;
}

_FSAIF_Return FsaifExJobTaskPriorityChange(Call& call) {
    const auto priority = priorityOf(call.in<u16>("PriorityLevel", "priorityLevel is empty, it is a mandatory field", logError));
    return setPriority(call, taskOf(call), priority);
}

constexpr routineInfo rows[] = {
    ROUTINE("ChangeTaskPriority", FsaifExJobTaskPriorityChange),
    ROUTINE("RequestStateChange", FsaifExJobRequestedStateChange),
};

} // namespace

extern const RoutineRows jobMethods = rows;
