// The storage library's own logs: errors, traces of open scopes, the last configuration document and events.
#pragma once
#include <atomic>
#include <cstdarg>
#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "storlib/util/Locks.h"
#include "storlib/util/LogFile.h"
#include "storlib/util/ModelEnums.h"

// Every program that links the library defines these two: the name that its log lines carry, and the library type that
// stands in for type 0 and for unknown ones. Without them the name is empty and the type 9.
extern const char* pStorLibAppName __attribute__((weak));
extern EnumStorLibType gStorDebugDefaultStorLibType __attribute__((weak));

extern const char gStorDebugFilePath[]; // the folder of the logs
extern std::atomic<bool> disableDebugLog;

// The lock that guards the registry of logs. The pointer shows it while the library is initialised, else it is null.
osThreadLocker& storLibGlobalLock();
extern osThreadLocker* pStorLibGlobalThreadLocker;

// The logs of one library type. The error log and the configuration document are always written, the trace and event logs
// only while their files exist: an operator switches them on by creating an empty file.
class StorDebugInfo {
public:
    explicit StorDebugInfo(EnumStorLibType type);
    StorDebugInfo(const StorDebugInfo&) = delete;
    StorDebugInfo& operator=(const StorDebugInfo&) = delete;

    void TraceVPrintf(const char* format, va_list args) __attribute__((format(printf, 2, 0)));
    void ErrorVPrintf(const char* file, int line, const char* format, va_list args) __attribute__((format(printf, 4, 0)));
    void ExtraErrorVPrintf(const char* format, va_list args) __attribute__((format(printf, 2, 0)));
    void ConfigPrintf(const char* text);
    void EventPrintf(const char* text);

private:
    friend class StorDebugTracer; // holds the lock from push to pop
    inline void TraceStackPush(const char* name);
    inline void TraceStackPop(const char* name);
    void traceScope(const char* name, const char* direction, bool dateLine);
    void traceLine(const std::string& text, bool dateLine);
    void errorLines(const std::string& heading, const std::string& text);

    const EnumStorLibType type;
    osThreadLocker lock;
    std::unique_ptr<UnixLocker> hostLock; // of the types whose traced operations exclude other processes too
    std::vector<const char*> scopes;      // outermost first
    osFileWriter traceFile, eventsFile;
    std::string errorPath, tracePath, configPath, eventsPath;
};

// The registry: one log per library type, made for its first user and deleted with its last.
void doStorDebugInitialization(EnumStorLibType type);
void doStorDebugCleanup(EnumStorLibType type);
void StorDebugDeleteAll();

// Writes an IN line when it opens and an OUT line when it closes; other threads wait with theirs until then. The name is not
// copied. The mask tells the kind of scope; it filters nothing.
class StorDebugTracer {
public:
    StorDebugTracer(EnumStorLibType type, std::uint64_t mask, const char* name);
    ~StorDebugTracer();
    StorDebugTracer(const StorDebugTracer&) = delete;
    StorDebugTracer& operator=(const StorDebugTracer&) = delete;

private:
    struct Turn;

    const char* name;
    StorDebugInfo* log = nullptr;
    std::unique_ptr<Turn> turn; // null in a scope that lies inside another one of its log
};

// Each does nothing while its library type has no log, and lets no exception out.
void StorErrorPrintf(EnumStorLibType type, const char* file, int line, const char* format, ...) __attribute__((format(printf, 4, 5)));
void StorConfigPrintf(EnumStorLibType type, const char* text);
void StorEventPrintf(EnumStorLibType type, const char* text);
void StorTracePrintf(EnumStorLibType type, std::uint64_t mask, const char* format, ...) __attribute__((format(printf, 3, 4)));
void STORDBG(EnumStorLibType type, const char* format, ...) __attribute__((format(printf, 2, 3)));
void STORDBGL2(EnumStorLibType type, const char* format, ...) __attribute__((format(printf, 2, 3)));
// The same for library type 9. The two for errors are silent once the logs are disabled.
void QorErrorPrintf(const char* file, int line, const char* format, ...) __attribute__((format(printf, 3, 4)));
void QorExtraErrorPrintf(const char* format, ...) __attribute__((format(printf, 1, 2)));
void QorTracePrintf(const char* format, ...) __attribute__((format(printf, 1, 2)));
void QorTracePrintfL2(const char* format, ...) __attribute__((format(printf, 1, 2)));
