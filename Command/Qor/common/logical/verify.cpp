// The controller's consistency check in the background, which runs over all logical drives, and how urgent it is.
#include <array>
#include <optional>

#include "Command/Qor/common/link/commands.h"
#include "Command/Qor/common/link/entry.h"
#include "Command/Qor/common/link/events.h"

namespace {
enum VerifyOperation { RIR_BG_VERIFY_START = 0, RIR_BG_VERIFY_STOP = 1, RIR_BG_VERIFY_ADJUST_PRIORITY = 2 };

bool isLevel(std::uint32_t value) { return value >= 1 && value <= 3; }

// Levels stand for periods of 30, 20 and 10 days where the controller knows periods.
bool hasPeriods(const FSAAPI_CONTEXT& c) { return c.feature(FEAT_VERIFY_PERIODS); }
std::uint32_t periodOf(const FSAAPI_CONTEXT& c, std::uint32_t level) { return hasPeriods(c) ? 40 - 10 * level : level; }

// The check's task, if it runs or is suspended. It may take a moment to appear.
std::optional<RIR_TASK_INFO> CtFindVerifyTask(FSAAPI_CONTEXT& c) {
    std::optional<RIR_TASK_INFO> found;
    if (!CT_VerifyTaskOn(c)) return found;
    pollUntil(800, 200, [&] {
        std::array<RIR_TASK_DESCRIPTOR, 29> tasks;
        std::uint32_t count = 0;
        must(RirGetTaskList(c.asHandle(), nullptr, nullptr, tasks.data(), &count, sizeof tasks));
        for (std::uint32_t i = 0; i < count && !found; ++i) {
            RIR_TASK_INFO info;
            if (tasks[i].taskFunction != RIR_TF_ADAPTER_VERIFY) continue;
            if (RirGetTaskDetails(c.asHandle(), tasks[i].taskId, &info) != RIR_STS_SUCCESS) continue;
            if (isAlive(info)) found = info;
        }
        return found.has_value();
    });
    return found;
}

void CT_VerifySetPriority(FSAAPI_CONTEXT& c, const RIR_BG_VERIFY_PARAMS& params) {
    std::uint32_t value = params.priority;
    if (value != 0) {
        if (!isLevel(value)) throw RIR_STS_GENERAL_FAILURE;
    } else if (isLevel(params.days)) {
        value = periodOf(c, params.days);
    } else {
        value = params.days;
        if (!hasPeriods(c) || value < 10 || value > 365) throw RIR_STS_GENERAL_FAILURE;
    }
    run(c, ctSetVerifyDelay, {value});
}

std::uint32_t CT_VerifyGetPriorityDays(FSAAPI_CONTEXT& c) {
    const std::uint32_t value = run(c, ctGetVerifyDelay).w3;
    if (isLevel(value)) return periodOf(c, value);
    return hasPeriods(c) ? value : 0;
}
} // namespace

RIR_STATUS RirVerifyContainer(void* handle, int enable) {
    return entry<Gate::Write>("RirVerifyContainer", handle, [&](FSAAPI_CONTEXT&) {
        const RIR_BG_VERIFY_PARAMS lowest{.priority = 1, .days = 0, .reserved = {}};
        return RirVerifyContainer2(handle, enable ? RIR_BG_VERIFY_START : RIR_BG_VERIFY_STOP, &lowest);
    });
}

RIR_STATUS RirVerifyContainer2(void* handle, int operation, const RIR_BG_VERIFY_PARAMS* params) {
    return entry<Gate::Write>("RirVerifyContainer2", handle, [&](FSAAPI_CONTEXT& c) {
        constexpr int resume = 1;
        if (operation < RIR_BG_VERIFY_START || operation > RIR_BG_VERIFY_ADJUST_PRIORITY) throw RIR_STS_BAD_PARAMETER;
        if (operation != RIR_BG_VERIFY_STOP && !params) throw RIR_STS_BAD_PARAMETER;
        if (operation == RIR_BG_VERIFY_STOP) {
            if (!CtFindVerifyTask(c)) throw RIR_STS_VERIFY_NOT_RUNNING;
            CT_StartContainerVerify(c, false);
            pollUntil(50'000, 100, [&] { return !CtFindVerifyTask(c); });
            return;
        }
        if (operation == RIR_BG_VERIFY_START) {
            if (const auto task = CtFindVerifyTask(c)) {
                must(task->state == task->running ? RIR_STS_VERIFY_ALREADY_RUNNING : RirTask(handle, task->taskDesc.taskId, resume));
                return;
            }
            CT_StartContainerVerify(c, true);
            pollUntil(500, 100, [&] { return CtFindVerifyTask(c).has_value(); });
        }
        CT_VerifySetPriority(c, *params);
    });
}

RIR_STATUS RirVerifyContainerGetInfo(void* handle, RIR_BG_VERIFY_INFO* info) {
    return entry<Gate::Read>("RirVerifyContainerGetInfo", handle, [&](FSAAPI_CONTEXT& c) {
        if (!info) throw RIR_STS_BAD_PARAMETER;
        *info = {};
        info->running = CT_VerifyTaskOn(c);
        if (!info->running) return;
        if (const auto task = CtFindVerifyTask(c)) {
            info->values[0] = task->value1;
            info->values[1] = task->explanation;
        }
    });
}

RIR_STATUS RirVerifyContainerGetInfo2(void* handle, RIR_BG_VERIFY_INFO* info, RIR_BG_VERIFY_PARAMS* params) {
    return entry<Gate::Read>("RirVerifyContainerGetInfo2", handle, [&](FSAAPI_CONTEXT& c) {
        if (!info || !params) throw RIR_STS_BAD_PARAMETER;
        *params = {};
        params->days = CT_VerifyGetPriorityDays(c);
        return RirVerifyContainerGetInfo(handle, info);
    });
}
