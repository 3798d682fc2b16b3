// The controller's jobs as tasks of the API, and the clients that follow their progress.
#pragma once

#include <cstdint>
#include <mutex>
#include <vector>

#include "Command/Qor/common/link/wire.h"
#include "Command/Qor/common/rir_types.h"

struct FSAAPI_CONTEXT;

RIR_TASK_DESCRIPTOR CB_JobDescToTaskDesc(FSAAPI_CONTEXT& c, const AifJobDesc& job);
RIR_TASK_INFO CB_JobPRToTaskInfo(FSAAPI_CONTEXT& c, const AifJobProgressReport& report);

struct ProgressCallbackInfo {
    std::uint32_t taskId = 0; // 0: every task
    RirTaskCallback callback = nullptr;
    std::uint32_t step = 0; // tenths of a per cent between two calls; for one task only
    std::uint32_t userValue = 0;
    std::uint32_t lastProgress = 0;
};

// The callbacks of a context. None of them runs under the lock.
class CTaskCallbackManager {
public:
    void AddCallback(const ProgressCallbackInfo& entry);
    void RemoveCallback(std::uint32_t taskId); // 0 removes all
    // Tells everybody concerned. Who follows one task hears of its end and is then forgotten.
    void DoCallback(RIR_TASK_INFO info);

private:
    std::mutex mutex_;
    std::vector<ProgressCallbackInfo> entries_;
};
