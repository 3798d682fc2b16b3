// The provider's log, and its lines on the way into an operation and out of it.
// Results: 0 success, 1 failure, 3 a required argument is null, 5 the log file is full.
#pragma once

#include <cstdint>
#include <string>
#include <utility>

extern "C" {

// Lines are only appended to a file that exists and is below 10 MiB.
std::uint32_t WyxLogInit(const char* module);
enum WyxLogLevel : std::uint32_t { logFatal = 1, logError, logWarning, logDebug, logInfo };
std::uint32_t WyxLogMsg(std::uint32_t level, const char* format, ...) __attribute__((format(printf, 2, 3)));
std::uint32_t WyxTrace(const char* text);
const char* debug_smis_log(const char* name, const char* prefix); // "prefix name", in a buffer of the calling thread
std::uint32_t WyxGetLocalTime(char* buffer, int mode);            // at least 24 bytes; mode 2 is fit for file names
int WyxFileExists(const char* path, std::uint64_t* size);         // 1 or 0

// ---- Nothing in the system calls this ----

std::uint32_t WyxLogUninit();
}

// Writes one line now and another one on every way out. At level 0 they are trace lines; empty ones are left out.
class WyxTraceScope {
public:
    WyxTraceScope(std::uint32_t level, const std::string& enter, std::string exit) : m_level(level), m_exit(std::move(exit)) {
        write(enter);
    }
    explicit WyxTraceScope(const std::string& name, const std::string& enter = "Entering", const std::string& exit = "Exiting")
        : WyxTraceScope(0, enter + " " + name, exit + " " + name) {}
    ~WyxTraceScope() { write(m_exit); }
    WyxTraceScope(const WyxTraceScope&) = delete;
    WyxTraceScope& operator=(const WyxTraceScope&) = delete;

private:
    void write(const std::string& line) const {
        if (line.empty()) return;
        if (m_level == 0)
            WyxTrace(line.c_str());
        else
            WyxLogMsg(m_level, "%s", line.c_str());
    }

    const std::uint32_t m_level;
    const std::string m_exit;
};
