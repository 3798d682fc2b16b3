// The logs of each library type, their registry and the functions through which the library writes to them.
#include "storlib/util/StorDebug.h"

#include <pthread.h>
#include <unistd.h>

#include <array>
#include <cstdio>
#include <utility>

#include "storlib/util/Date.h"
#include "storlib/util/Formatted.h"

const char gStorDebugFilePath[] = "/var/log/";
std::atomic<bool> disableDebugLog = false;
osThreadLocker* pStorLibGlobalThreadLocker = nullptr;

namespace {

constexpr int kTypes = 15;
const char* const kFilePrefix[kTypes] = {"zero",  "one", "two", "zero",   "zero",   "five",     "six",     "seven",
                                         "eight", "qor", "ten", "eleven", "twelve", "thirteen", "fourteen"};
constexpr std::uint64_t kMaxErrorLog = 0x100000, kMaxLog = 0xA00000;
const std::string kSkipTime(19, ' '); // as wide as the thread number and the time of a line

unsigned threadNumber() { return static_cast<unsigned>(pthread_self()); }
const char* appName() { return &pStorLibAppName && pStorLibAppName ? pStorLibAppName : ""; }

std::string dateOf(const StorTimeInfo& now) {
    return formatted("%s %02d%s%04d (tz=%d)", now.DayOfWeekAbbrev(), now.DayOfMonth(), now.MonthAbbrev(), now.Year(), now.TimeZone());
}
std::string timeOf(const StorTimeInfo& now) {
    return formatted("%02d:%02d:%02d.%03d %8.8s: ", now.Hour(), now.Minute(), now.Second(), now.MSec(), appName());
}
std::string linePrefix(bool dateLine) {
    StorTimeInfo now(false);
    std::string thread = formatted("%04X | ", threadNumber());
    return (dateLine ? thread + dateOf(now) + "\n" : "") + thread + timeOf(now);
}

void append(osFileWriter& file, const std::string& text) {
    file.SeekEnd();
    file.Write(text.data(), static_cast<std::uint32_t>(text.size()));
    file.Flush();
}

void openIfPresent(osFileWriter& file, const std::string& path) {
    std::uint64_t size = 0;
    if (!file.IsOpen() && osFileWriter::Exists(path.c_str(), &size) && size < kMaxLog) file.Open(path.c_str(), "r+");
}

struct Registry {
    osThreadLocker lock;
    std::array<std::shared_ptr<StorDebugInfo>, kTypes> logs;
    std::array<unsigned, kTypes> users{};
    Registry() { users[storLibQor] = 1; } // so the family's own log outlives every single user
};

Registry& registry() {
    static Registry instance;
    return instance;
}

bool known(int type) { return type >= 0 && type < kTypes; }

int resolved(int type) {
    if (type != 0 && known(type)) return type;
    return &gStorDebugDefaultStorLibType ? gStorDebugDefaultStorLibType : storLibQor;
}

std::shared_ptr<StorDebugInfo> logOf(int type) {
    type = resolved(type);
    osThreadLockerGrabber guard(registry().lock);
    return known(type) ? registry().logs[type] : nullptr;
}

// Logging never disturbs the operation that logs.
template <class Write>
void withLog(int type, Write write) {
    try {
        if (auto log = logOf(type)) write(*log);
    } catch (...) {
    }
}

} // namespace

StorDebugInfo::StorDebugInfo(EnumStorLibType type) : type(type) {
    if (type == 7 || type == 12) hostLock = std::make_unique<UnixLocker>(static_cast<EnumAdapterType>(type == 7 ? 512 : 1792));
    std::string start = std::string(gStorDebugFilePath) + kFilePrefix[type];
    errorPath = start + "error.txt";
    tracePath = start + "trace.txt";
    configPath = start + "config.xml";
    eventsPath = start + "events.txt";
}

void StorDebugInfo::TraceStackPush(const char* name) {
    if (traceFile.IsOpen()) traceScope(name, " IN", scopes.empty());
    scopes.push_back(name);
}

void StorDebugInfo::TraceStackPop(const char* name) {
    scopes.pop_back();
    if (traceFile.IsOpen()) traceScope(name, " OUT", false);
}

void StorDebugInfo::traceScope(const char* name, const char* direction, bool dateLine) try {
    traceLine(std::string(name) + direction, dateLine);
} catch (...) { // the scope opens and closes all the same
}

void StorDebugInfo::traceLine(const std::string& text, bool dateLine) {
    if (!traceFile.IsOpen()) return;
    static const char depthMarks[] = "0123456789abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ";
    std::string line = linePrefix(dateLine);
    for (std::size_t depth = 0; depth < scopes.size(); ++depth)
        line += std::string(1, depth < sizeof depthMarks - 1 ? depthMarks[depth] : '|') + "   ";
    osFileLockGrabber fileLock(traceFile);
    append(traceFile, line + text + "\n");
}

void StorDebugInfo::TraceVPrintf(const char* format, va_list args) {
    osThreadLockerGrabber guard(lock);
    if (traceFile.IsOpen()) traceLine(formatted(format, args), false);
}

// The text goes to the trace log too, while the error log is still locked.
void StorDebugInfo::errorLines(const std::string& heading, const std::string& text) {
    osFileWriter file;
    if (osFileWriter::Size(errorPath.c_str()) < kMaxErrorLog) file.Open(errorPath.c_str(), "a+");
    osFileLockGrabber fileLock(file);
    append(file, heading + kSkipTime + std::string(4 * scopes.size(), ' ') + text + "\n");
    traceLine(text, false);
}

void StorDebugInfo::ErrorVPrintf(const char* file, int line, const char* format, va_list args) {
    osThreadLockerGrabber guard(lock);
    std::string source = file ? file : "???";
    std::size_t cut = source.rfind('/');
    if (cut == source.npos) cut = source.rfind('\\');
    std::string heading = linePrefix(true) + source.substr(cut + 1) + ": Line #: " + std::to_string(line) + "\n";
    for (std::size_t depth = 0; depth < scopes.size(); ++depth) heading += kSkipTime + std::string(4 * depth, ' ') + scopes[depth] + "\n";
    errorLines(heading, formatted(format, args));
}

void StorDebugInfo::ExtraErrorVPrintf(const char* format, va_list args) {
    osThreadLockerGrabber guard(lock);
    errorLines("", formatted(format, args));
}

void StorDebugInfo::ConfigPrintf(const char* text) {
    osThreadLockerGrabber guard(lock);
    osFileWriter file(configPath.c_str(), "a+"); // emptied only under the file's lock: another process may be writing
    osFileLockGrabber fileLock(file);
    StorTimeInfo now(false);
    if (file.IsOpen() && fileLock.IsHeld() && ftruncate(file.descriptor(), 0) == 0)
        append(file,
               "<?xml version=\"1.0\" encoding=\"UTF-8\" ?>\n<!-- " + dateOf(now) + " -->\n<!-- " + timeOf(now) + "-->\n" + text + "\n");
}

void StorDebugInfo::EventPrintf(const char* text) {
    osThreadLockerGrabber guard(lock);
    openIfPresent(eventsFile, eventsPath);
    bool full = eventsFile.Size() > kMaxLog;
    {
        osFileLockGrabber fileLock(eventsFile);
        append(eventsFile, full ? "<!-- File size limit exceeded.  Event logging stopped. -->\n" : text);
    }
    if (full) eventsFile.Close();
}

osThreadLocker& storLibGlobalLock() { return registry().lock; }

void doStorDebugInitialization(EnumStorLibType type) {
    if (!known(type)) return;
    osThreadLockerGrabber guard(registry().lock);
    ++registry().users[type];
    if (!registry().logs[type]) registry().logs[type] = std::make_shared<StorDebugInfo>(type);
}

void doStorDebugCleanup(EnumStorLibType type) {
    if (!known(type)) return;
    osThreadLockerGrabber guard(registry().lock);
    unsigned& users = registry().users[type];
    if (users && --users == 0) registry().logs[type] = nullptr;
}

void StorDebugDeleteAll() {
    osThreadLockerGrabber guard(registry().lock);
    registry().logs = {};
}

// A thread's turn at a log, which stays alive and locked meanwhile. A snapshot opens thousands of scopes within one turn: they need
// neither the registry nor the lock.
struct StorDebugTracer::Turn {
    static inline thread_local StorDebugInfo* current = nullptr;

    // Null when the type has no log.
    [[gnu::cold]] static std::unique_ptr<Turn> at(int type) {
        auto log = logOf(type);
        return log ? std::make_unique<Turn>(std::move(log)) : nullptr;
    }

    explicit Turn(std::shared_ptr<StorDebugInfo> wanted) : log(std::move(wanted)), guard(log->lock) {
        if (outermost) openIfPresent(log->traceFile, log->tracePath);
        if (outermost && log->hostLock) log->hostLock->getLock();
        current = log.get();
    }

    [[gnu::cold]] ~Turn() {
        current = before;
        if (outermost) log->traceFile.Close();
        if (outermost && log->hostLock) log->hostLock->releaseLock();
    }

    const std::shared_ptr<StorDebugInfo> log;
    const osThreadLockerGrabber guard;
    const bool outermost = log->scopes.empty(); // not when the thread comes back from scopes of another type
    StorDebugInfo* const before = current;
};

StorDebugTracer::StorDebugTracer(EnumStorLibType type, std::uint64_t, const char* scope) : name(scope ? scope : "?\?\?()") {
    if (disableDebugLog) return;
    try {
        const bool nested = Turn::current && Turn::current->type == resolved(type);
        if (!nested && !(turn = Turn::at(type))) return;
        Turn::current->TraceStackPush(name);
        log = Turn::current;
    } catch (...) {
    }
}

StorDebugTracer::~StorDebugTracer() {
    if (log) log->TraceStackPop(name);
}

void StorConfigPrintf(EnumStorLibType type, const char* text) {
    withLog(type, [&](StorDebugInfo& log) { log.ConfigPrintf(text); });
}
void StorEventPrintf(EnumStorLibType type, const char* text) {
    withLog(type, [&](StorDebugInfo& log) { log.EventPrintf(text); });
}

// Hands the variable arguments behind `format` to one operation of a type's log.
#define LOG_WITH_ARGUMENTS(type, call)                    \
    va_list args;                                         \
    va_start(args, format);                               \
    withLog(type, [&](StorDebugInfo& log) { log.call; }); \
    va_end(args)

void StorErrorPrintf(EnumStorLibType type, const char* file, int line, const char* format, ...) {
    LOG_WITH_ARGUMENTS(type, ErrorVPrintf(file, line, format, args));
}
void StorTracePrintf(EnumStorLibType type, std::uint64_t, const char* format, ...) { LOG_WITH_ARGUMENTS(type, TraceVPrintf(format, args)); }
void STORDBG(EnumStorLibType type, const char* format, ...) { LOG_WITH_ARGUMENTS(type, TraceVPrintf(format, args)); }
void STORDBGL2(EnumStorLibType type, const char* format, ...) { LOG_WITH_ARGUMENTS(type, TraceVPrintf(format, args)); }
void QorTracePrintf(const char* format, ...) { LOG_WITH_ARGUMENTS(storLibQor, TraceVPrintf(format, args)); }
void QorTracePrintfL2(const char* format, ...) { LOG_WITH_ARGUMENTS(storLibQor, TraceVPrintf(format, args)); }
void QorErrorPrintf(const char* file, int line, const char* format, ...) {
    if (disableDebugLog) return;
    LOG_WITH_ARGUMENTS(storLibQor, ErrorVPrintf(file, line, format, args));
}
void QorExtraErrorPrintf(const char* format, ...) {
    if (disableDebugLog) return;
    LOG_WITH_ARGUMENTS(storLibQor, ExtraErrorVPrintf(format, args));
}
