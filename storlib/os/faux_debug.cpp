// The debug file of this layer, and appending to trace files that exist.
#include <fcntl.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <cstdarg>
#include <cstdio>
#include <cstring>
#include <mutex>
#include <string>

#include "storlib/os/faos.h"
#include "storlib/util/HostFile.h"
#include "storlib/util/HostPath.h"

std::atomic<bool> rirDisableDebugLog = false;

namespace {
// clang-format off
constexpr struct {
    DebugModule module;
    const char* name;
} moduleNames[] = {
    {DebugModule::DEBUG, "DEBUG"}, {DebugModule::THROW, "THROW"},   {DebugModule::AIF, "AIF"},     {DebugModule::DRIVER, "DRIVER"},
    {DebugModule::FIB, "FIB"},     {DebugModule::IOCTL, "IOCTL"},   {DebugModule::SNMP, "SNMP"},   {DebugModule::LOCK, "LOCK"},
    {DebugModule::MUTEX, "MUTEX"}, {DebugModule::SEMA, "SEMA"},     {DebugModule::SIGNAL, "SIGNAL"}, {DebugModule::THREAD, "THREAD"},
    {DebugModule::LATER, "LATER"}, {DebugModule::MISC, "MISC"},     {DebugModule::MISSED, "MISSED"}, {DebugModule::TERM, "TERM"},
    {DebugModule::TEXT, "TEXT"},
};
// clang-format on

template <class... Modules>
constexpr std::uint64_t group(Modules... modules) {
    return (static_cast<std::uint64_t>(modules) | ...);
}
using enum DebugModule;
constexpr std::uint64_t adapterGroup = group(DEBUG, THROW, AIF, DRIVER, FIB, IOCTL, SNMP);
constexpr std::uint64_t infraGroup = group(DEBUG, THROW, LOCK, MUTEX, SEMA, DebugModule::SIGNAL, THREAD);
constexpr std::uint64_t otherGroup = group(DEBUG, THROW, LATER, MISC, MISSED, TERM, TEXT);

std::atomic<int> level = 0;
std::atomic<std::uint64_t> modules = 0;
std::mutex nameMutex;
std::string fileName = "/tmp/dbg.api";

constexpr std::uint64_t joined(std::uint32_t low, std::uint32_t high) { return std::uint64_t{high} << 32 | low; }

int openDebugFile(int flags) { return HostFile::open(RirUxDbgFileGetName(), O_WRONLY | O_CREAT | flags); }

// A failed write is nobody's business here.
int writeAndClose(int descriptor, std::string_view text) {
    const ssize_t written = write(descriptor, text.data(), text.size());
    close(descriptor);
    return written < 0 ? 0 : static_cast<int>(written);
}

const char* moduleName(DebugModule module) {
    for (const auto& row : moduleNames) {
        if (row.module == module) return row.name;
    }
    return "????";
}
} // namespace

thread_local TraceScope* TraceScope::outermost_ = nullptr;

TraceScope::TraceScope() {
    if (!outermost_) outermost_ = this;
}

TraceScope::~TraceScope() {
    if (outermost_ == this) outermost_ = nullptr;
}

bool traceExists(const char* path) {
    if (rirDisableDebugLog) return false;
    const auto look = [path] { return access(hostPath(path).c_str(), R_OK | W_OK) == 0; };
    TraceScope* const scope = TraceScope::outermost_;
    if (!scope) return look();
    for (const auto& [known, exists] : scope->answers_) {
        if (known == path) return exists;
    }
    return scope->answers_.emplace_back(path, look()).second;
}

int appendToTrace(const char* path, std::string_view text) {
    const int descriptor = HostFile::open(path, O_WRONLY | O_APPEND);
    return descriptor < 0 ? 0 : writeAndClose(descriptor, text);
}

void RirUxDbgFilePrintf(DebugModule module, int lineLevel, const char* format, ...) {
    if (lineLevel < 1 || lineLevel > level || !(modules & static_cast<std::uint64_t>(module)) || rirDisableDebugLog) return;
    if (module == DebugModule::MISSED) format = "-- %s.cpp: %s() is missing\n";
    if (module == DebugModule::LATER) format = "-- %s.cpp: %s() is put off\n";
    const int error = errno;
    char message[1024];
    va_list arguments;
    va_start(arguments, format);
    std::vsnprintf(message, sizeof message, format, arguments);
    va_end(arguments);
    char head[48];
    std::snprintf(head, sizeof head, "%5d %2d %-5.5s ", getpid(), gettid(), moduleName(module));
    if (const int descriptor = openDebugFile(O_APPEND); descriptor >= 0) writeAndClose(descriptor, std::string(head) + message);
    errno = error;
}

void fauxPrint_FIB(DebugModule module, int lineLevel, const char* label, const _FIB& fib) {
    if (lineLevel > level) return;
    RirUxDbgFilePrintf(module, lineLevel, "-- %s: Size=%d, StructType=%s, Command=%s:%s\n", label, fib.size,
                       fauxAscii_RIR_FIBStructType(fib.structType), fauxAscii_RIR_FIBCommand(fib.command),
                       fauxAscii_RIR_TFibCommand(fib).c_str());
}

void faos_OutputDebugString(const char* text) { RirUxDbgFilePrintf(DebugModule::DEBUG, 3, "%s", text); }

RIR_STATUS RirUxDbgFileInUse() {
    if (level < 1) return RIR_STS_GENERAL_FAILURE;
    const int descriptor = openDebugFile(O_APPEND);
    if (descriptor < 0) return RIR_STS_UX_DEBUG_FILE;
    close(descriptor);
    return RIR_STS_SUCCESS;
}

RIR_STATUS RirUxDbgFileOpenEmptyClose() {
    if (const RIR_STATUS usable = RirUxDbgFileInUse(); usable != RIR_STS_SUCCESS) return usable;
    const int descriptor = openDebugFile(O_TRUNC);
    if (descriptor < 0) return RIR_STS_UX_DEBUG_FILE;
    close(descriptor);
    return RIR_STS_SUCCESS;
}

void RirUxDbgFileSetLevel(int newLevel) { level = newLevel; }
void RirUxDbgFileSetModule(std::uint32_t low, std::uint32_t high) { modules |= joined(low, high); }
void RirUxDbgFileClrModule(std::uint32_t low, std::uint32_t high) { modules &= ~joined(low, high); }
bool RirUxDbgFileTstModule(std::uint32_t low, std::uint32_t high) { return modules & joined(low, high); }
void RirUxDbgFileSetAdapter() { modules |= adapterGroup; }
void RirUxDbgFileSetInfra() { modules |= infraGroup; }
void RirUxDbgFileSetOther() { modules |= otherGroup; }
void RirUxDbgFileSetAll() { modules |= adapterGroup | infraGroup | otherGroup; }

void RirUxDbgFileSetName(const std::string& name) {
    std::lock_guard lock(nameMutex);
    fileName = FA_strlwr(name.substr(0, 255));
}

std::string RirUxDbgFileGetName() {
    std::lock_guard lock(nameMutex);
    return fileName;
}

// -L<0 to 5>, -F<file name>, -M<ALL, ADAPTER, INFRA or OTHER>, in any case.
int RirUxParseCmdLineArg(const std::string& argument) {
    constexpr std::size_t longestName = 79;
    if (argument.size() < 3) return 0;
    const std::string option = FA_strupr(argument.substr(0, 2));
    const std::string value = FA_strupr(argument.substr(2));
    if (option == "-L" && value.size() == 1 && value[0] >= '0' && value[0] <= '5') {
        RirUxDbgFileSetLevel(value[0] - '0');
    } else if (option == "-F" && value.size() <= longestName) {
        RirUxDbgFileSetName(value);
    } else if (option == "-M" && value == "ALL") {
        RirUxDbgFileSetAll();
    } else if (option == "-M" && value == "ADAPTER") {
        RirUxDbgFileSetAdapter();
    } else if (option == "-M" && value == "INFRA") {
        RirUxDbgFileSetInfra();
    } else if (option == "-M" && value == "OTHER") {
        RirUxDbgFileSetOther();
    } else {
        return 0;
    }
    return 1;
}
