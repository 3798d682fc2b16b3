#include "cli/providers/FnLogger.h"

#include <cstdarg>
#include <filesystem>
#include <mutex>
#include <system_error>
#include <utility>

#include "cli/Out.h"
#include "storlib/util/Date.h"
#include "storlib/util/HostFile.h"
#include "storlib/util/HostPath.h"

namespace fs = std::filesystem;

FnLogger::FnLogger(std::string name) : name(std::move(name)) {
    setLogFilePath();
    log("Entering %s", this->name.c_str());
}

FnLogger::~FnLogger() { log("Leaving %s", name.c_str()); }

void FnLogger::setLogFilePath() {
    std::error_code missing;
    logPath = fs::is_directory(hostPath("/scratch/log/"), missing) ? "/scratch/log/" : "/var/log/";
    logPath += "qorconf.log";
    backupPath = logPath + ".1";
}

void FnLogger::log(const char* format, ...) {
    constexpr std::uintmax_t largest = 5 * 1024 * 1024;
    static std::mutex rotation; // a second thread would move the new log over the full one
    const std::scoped_lock lock(rotation);
    std::error_code failure;
    const std::uintmax_t size = fs::file_size(hostPath(logPath), failure);
    if (failure) return;
    if (size > largest) fs::rename(hostPath(logPath), hostPath(backupPath), failure);
    if (failure) return;

    const std::string time = StorTimeInfo(false).Text();
    va_list arguments;
    va_start(arguments, format);
    HostFile::append(logPath, "[" + time + "] " + name + " - " + formatted(format, arguments) + "\n");
    va_end(arguments);
}
