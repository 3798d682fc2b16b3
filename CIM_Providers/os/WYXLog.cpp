// The provider's log: one text file that somebody else creates to switch logging on.
#include "CIM_Providers/os/WYXLog.h"

#include <fcntl.h>
#include <pthread.h>
#include <unistd.h>

#include <algorithm>
#include <cstdarg>
#include <cstdio>
#include <cstring>
#include <mutex>
#include <string>

#include "storlib/util/Date.h"
#include "storlib/util/HostFile.h"
#include "storlib/util/LogFile.h"

namespace {

// Builds log lines and appends them to one text file under a single lock. WyxLogInit sets the
// module name and path; before that, and after WyxLogUninit, append refuses with 1. WyxLogMsg and
// WyxTrace hand append a callable that makes the line. The file is opened and closed for each
// line, so it may appear or vanish while the process runs.
constexpr std::uint64_t mostBytes = 10 * 1024 * 1024;
constexpr std::size_t mostCharacters = 511; // of a message, and of a whole line
constexpr std::size_t moduleWidth = 10;

struct Log {
    std::recursive_mutex mutex;
    std::string module, path; // no path: not initialised
};

Log& theLog() {
    static Log& log = *new Log; // threads may log until the process ends
    return log;
}

std::string header(const std::string& module, const char* afterThread) {
    char time[32], thread[16];
    WyxGetLocalTime(time, 1);
    std::snprintf(thread, sizeof thread, "%8X", static_cast<unsigned>(pthread_self()));
    // The module must already be cut to moduleWidth, or the unsigned subtraction wraps round. A
    // name of 4 characters gets 6 dashes.
    return std::string(time) + "[" + module + std::string(moduleWidth - module.size(), '-') + thread + "]" + afterThread;
}

// The line is made only when the file takes one more.
template <class Line>
std::uint32_t append(Line line) {
    Log& log = theLog();
    const std::lock_guard lock(log.mutex);
    std::uint64_t size = 0;
    if (log.path.empty() || !WyxFileExists(log.path.c_str(), &size)) return 1;
    // Checked before the write, so the last line may pass the limit: at 10485759 bytes one more
    // still goes in.
    if (size >= mostBytes) return 5;
    const int file = HostFile::open(log.path, O_WRONLY | O_APPEND);
    if (file < 0) return 1;
    const std::string text = line(log.module) + "\n";
    const ssize_t written = write(file, text.data(), text.size());
    close(file);
    return written == static_cast<ssize_t>(text.size()) ? 0 : 1;
}

} // namespace

std::uint32_t WyxLogInit(const char* module) {
    Log& log = theLog();
    {
        const std::lock_guard lock(log.mutex);
        // A repeated call keeps the first module and path and succeeds, even with a null module.
        if (!log.path.empty()) return 0;
        if (!module) return 3;
        log.module = std::string(module).substr(0, moduleWidth);
        log.path = "/scratch/log/" + std::string(module) + ".txt";
    }
    WyxTrace("######OSLIB Init Suucesazful#####");
    return 0;
}

std::uint32_t WyxLogUninit() {
    Log& log = theLog();
    const std::lock_guard lock(log.mutex);
    log.path.clear();
    return 0;
}

std::uint32_t WyxLogMsg(std::uint32_t level, const char* format, ...) {
    static constexpr const char* tags[] = {":LOG_INFO::", ":LOG_FATAL::", ":LOG_ERROR::", ":LOG_WARN::", ":LOG_DEBUG::"};
    va_list arguments;
    va_start(arguments, format);
    // append calls this at most once, which matters because vsnprintf uses up the arguments.
    const std::uint32_t result = append([&](const std::string& module) {
        char message[mostCharacters + 1];
        std::vsnprintf(message, sizeof message, format, arguments);
        // logInfo is 5, past the last tag, so it falls back to entry 0, as does an unknown level.
        const std::string line = header(module, "\t") + tags[level < std::size(tags) ? level : 0] + message;
        // Header and tag count towards the 511, so a long message loses its end; append adds the
        // newline afterwards.
        return line.substr(0, mostCharacters);
    });
    va_end(arguments);
    return result;
}

std::uint32_t WyxTrace(const char* text) {
    return append([&](const std::string& module) { return header(module, "  ") + ":LOG_INFO :: " + text; });
}

const char* debug_smis_log(const char* name, const char* prefix) {
    // The next call from the same thread overwrites this text.
    thread_local char text[128];
    std::snprintf(text, sizeof text, "%s %s", prefix, name);
    return text;
}

std::uint32_t WyxGetLocalTime(char* buffer, int mode) {
    std::string text = StorTimeInfo(false).Text();
    if (mode == 2) {
        std::ranges::replace(text, '/', '_');
        std::ranges::replace(text, ':', '.');
    }
    std::memcpy(buffer, text.c_str(), text.size() + 1);
    return 0;
}

int WyxFileExists(const char* path, std::uint64_t* size) { return osFileWriter::Exists(path, size); }
