// The routine behind each extrinsic method, and the one way to run it.
#include "CIM_Providers/framework/Routines.h"

#include <map>
#include <mutex>
#include <optional>
#include <string_view>

#include "CIM_Providers/cache/CallLibrary.h"
#include "CIM_Providers/cache/Shown.h"
#include "CIM_Providers/events/QorRIRIfEventManager.h"
#include "CIM_Providers/methods/Call.h"
#include "CIM_Providers/monitor/StorlibGuard.h"
#include "RaidLib/Snapshots.h"

// Each file of methods ends with its rows.
extern const RoutineRows configMethods, controllerMethods, driveMethods, extentMethods, fileMethods, jobMethods, logMethods, loginMethods,
    poolMethods, spareMethods, ssdCacheMethods, volumeMethods;

namespace {

Routine getSupportedRoutines;

// Methods of the standard classes that a client may call and that have no effect here.
_FSAIF_Return FsaifExNothing(Call&) { return FSAIF_SUCCESS; }

_FSAIF_Return FsaifExSchedule(Call& call) {
    call.out<bool>("supported", false);
    return FSAIF_SUCCESS;
}

constexpr routineInfo ownRows[] = {
    ROUTINE("CreateOrModifyElementFromElements", FsaifExNothing),
    ROUTINE("CreateOrModifyElementFromStoragePool", FsaifExNothing),
    ROUTINE("GetSupportedSizeRange", FsaifExNothing),
    ROUTINE("GetSupportedSizes", FsaifExNothing),
    ROUTINE("ReturnToStoragePool", FsaifExNothing),
    ROUTINE("getRoutineList", getSupportedRoutines, Trace),
    ROUTINE("listDirectory", FsaifExNothing),
    ROUTINE("schedule", FsaifExSchedule),
};

const auto& allRoutines() {
    static const auto& all = *new std::map<std::string_view, const routineInfo*>([] {
        std::map<std::string_view, const routineInfo*> routines;
        for (const RoutineRows& rows : {RoutineRows(ownRows), configMethods, controllerMethods, driveMethods, extentMethods, fileMethods,
                                        jobMethods, logMethods, loginMethods, poolMethods, spareMethods, ssdCacheMethods, volumeMethods})
            for (const routineInfo& row : rows) routines.emplace(row.method, &row);
        return routines;
    }());
    return all;
}

_FSAIF_Return getSupportedRoutines(Call& call) {
    std::vector<std::string> names;
    for (const auto& [name, routine] : allRoutines()) names.emplace_back(name);
    call.out<std::vector<std::string>>("Routine_List", names);
    return FSAIF_SUCCESS;
}

_FSAIF_Return run(const routineInfo& routine, Call& call) {
    std::optional<WyxTraceScope> scope;
    if (routine.traits & Scope) scope.emplace("QorRIRIfExecute::" + std::string(routine.name) + "()");
    std::optional<rirMethodTrace> trace;
    if (routine.traits & Trace) trace.emplace(routine.name);
    if (routine.traits & Enter) WyxLogMsg(logDebug, "%s Enter", routine.name);
    const _FSAIF_Return result = routine.run(call);
    if (result == FSAIF_SUCCESS && (routine.traits & Success)) WyxLogMsg(logDebug, "Returning success form %s", routine.name);
    if (const char* line = result == FSAIF_SUCCESS ? routine.success : routine.failure) WyxLogMsg(logDebug, "%s", line);
    return result;
}

} // namespace

_FSAIF_Return Routines::execute(const qor::cim::fwf::CIMObjectPath& path, const std::string& method,
                                const qor::cim::fwf::CIMMethodParam& in, qor::cim::fwf::CIMMethodParam& out) {
    const auto found = allRoutines().find(method);
    if (found == allRoutines().end()) return FSAIF_NOT_IMPL;
    const routineInfo& routine = *found->second;

    RirIfEventManager& events = RirIfEventManager::getInstance();
    std::unique_lock processor(events.eventProcessorMutex, std::defer_lock), guard(storlibGuard, std::defer_lock);
    if (!(routine.traits & Unlocked)) processor.lock(), guard.lock();
    Call call(routine, path, in, out);
    try {
        const _FSAIF_Return result = run(routine, call);
        if (result != FSAIF_SUCCESS) return result;
        uPollEvent refresh{.flags = uPollEvent::whole};
        if (routine.traits & Renew) {
            refresh.hasSnapshot = renewSnapshot(library()) == Renewal::settled;
            Shown::getInstance().finish(library().getSystem());
        }
        if (routine.traits & Refresh) events.invokeCallBack(refresh);
        return result;
    } catch (_FSAIF_Return early) {
        return early;
    }
}
