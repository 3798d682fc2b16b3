// The provider that runs command lines for management stations. One runs at a time.
#include <unistd.h>

#include <cstdint>
#include <mutex>
#include <string>
#include <vector>

#include "cli/Words.h"
#include "cli/providers/Executor.h"
#include "cli/providers/OneInstanceProvider.h"

namespace {

void traceWords(FnLogger& trace, const std::vector<std::string>& words) {
    std::vector<std::string> line = {"qorconf"};
    line.insert(line.end(), words.begin(), words.end());
    line = maskedWords(std::move(line));
    for (std::size_t i = 1; i < line.size(); ++i) trace.log("Command %zu = %s", i - 1, line[i].c_str());
}

class CLIProvider : public OneInstanceProvider {
public:
    CLIProvider(const CmpiBroker&, const CmpiContext&) : OneInstanceProvider("CLIProvider", "QOR_CLIExecutor", "QOR_CLI_Engine") {
        const FnLogger trace(named("CLIProvider"));
    }
    ~CLIProvider() override { const FnLogger trace(named("~CLIProvider")); }

    CmpiStatus initialize(const CmpiContext&) override {
        FnLogger trace(named("initialize"));
        trace.log("Process Id = %d, parent id = %d", getpid(), getppid());
        const std::lock_guard lock(m_MethodMutex);
        ready = true;
        return CMPI_RC_OK;
    }

    CmpiStatus cleanup(const CmpiContext&, bool) override {
        const FnLogger trace(named("cleanup"));
        const std::lock_guard lock(m_MethodMutex);
        ready = false;
        forgetQuestions();
        return CMPI_RC_OK;
    }

    bool remembers() const override { return true; } // the questions that its callers have not answered yet

    CmpiStatus invokeMethod(const CmpiContext&, CmpiResult& result, const CmpiObjectPath& reference, const char* method, const CmpiArgs& in,
                            CmpiArgs& out) override {
        FnLogger trace(named("invokeMethod"));
        checkReference(reference, trace);
        if (std::string(method) != "executeCommand") {
            trace.log("Invalid method");
            return CMPI_RC_ERR_METHOD_NOT_FOUND;
        }

        trace.log("Processing arguments");
        std::vector<std::string> words;
        bool warningFlag = false;
        try {
            words = in.getArg("commands").asStrings();
            warningFlag = in.getArg("warningFlag").asBoolean();
        } catch (const CmpiStatus&) {
            trace.log("Caught exception!!!");
            wipe(words);
            return CMPI_RC_ERR_INVALID_PARAMETER;
        }
        traceWords(trace, words);
        if (warningFlag) trace.log("Warning flag is ON");
        trace.log("Done processing arguments");

        const std::lock_guard lock(m_MethodMutex);
        if (!ready) {
            trace.log("Method mutex is NULL/can not be locked");
            wipe(words);
            return CMPI_RC_ERR_FAILED;
        }
        const Answer answer =
            executeCommand(std::move(words), warningFlag, [&](const std::string& line) { trace.log("%s", line.c_str()); });
        out.setArg("result", answer.text);
        out.setArg("warningType", static_cast<std::uint32_t>(answer.warningType));
        result.returnData(CmpiData(static_cast<std::int32_t>(answer.value)));
        result.returnDone();
        return CMPI_RC_OK;
    }

private:
    static inline std::recursive_mutex m_MethodMutex;
    static inline bool ready = false; // from initialize to cleanup
};

} // namespace

CMPI_PROVIDER(qorCLIProvider, CLIProvider)
