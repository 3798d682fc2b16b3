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

// Length of the valid UTF-8 character that begins the text; 0: none does.
std::size_t characterLength(const std::string& text, std::size_t at) {
    const auto byte = [&](std::size_t i) { return at + i < text.size() ? static_cast<unsigned char>(text[at + i]) : 0u; };
    const unsigned first = byte(0), second = byte(1);
    if (first < 0x80) return 1;
    const std::size_t length = first >= 0xc2 && first < 0xe0   ? 2
                               : first >= 0xe0 && first < 0xf0 ? 3
                               : first >= 0xf0 && first < 0xf5 ? 4
                                                               : 0;
    if ((first == 0xe0 && second < 0xa0) || (first == 0xed && second > 0x9f) || (first == 0xf0 && second < 0x90) ||
        (first == 0xf4 && second > 0x8f))
        return 0;
    for (std::size_t i = 1; i < length; ++i)
        if ((byte(i) & 0xc0) != 0x80) return 0;
    return length;
}

// Devices report any bytes, but a station can only read valid text. Bytes that are no UTF-8 count as Windows-1252.
std::string readable(const std::string& text) {
    static constexpr char16_t upper[32] = {0x20ac, 0,      0x201a, 0x0192, 0x201e, 0x2026, 0x2020, 0x2021, 0x02c6, 0x2030, 0x0160,
                                           0x2039, 0x0152, 0,      0x017d, 0,      0,      0x2018, 0x2019, 0x201c, 0x201d, 0x2022,
                                           0x2013, 0x2014, 0x02dc, 0x2122, 0x0161, 0x203a, 0x0153, 0,      0x017e, 0x0178};
    std::string result;
    for (std::size_t i = 0; i < text.size();) {
        const auto byte = static_cast<unsigned char>(text[i]);
        const std::size_t length = characterLength(text, i);
        if (length > 1) {
            result.append(text, i, length);
        } else if (length == 1) {
            const bool control = (byte < 0x20 && byte != '\t' && byte != '\n' && byte != '\r') || byte == 0x7f;
            result += control ? '?' : text[i];
        } else if (const unsigned code = byte >= 0xa0 ? byte : upper[byte - 0x80]; code == 0) {
            result += '?';
        } else if (code < 0x800) {
            result += {static_cast<char>(0xc0 | code >> 6), static_cast<char>(0x80 | (code & 0x3f))};
        } else {
            result += {static_cast<char>(0xe0 | code >> 12), static_cast<char>(0x80 | (code >> 6 & 0x3f)),
                       static_cast<char>(0x80 | (code & 0x3f))};
        }
        i += length ? length : 1;
    }
    return result;
}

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
        return CMPI_RC_OK;
    }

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
        out.setArg("result", readable(answer.text));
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
