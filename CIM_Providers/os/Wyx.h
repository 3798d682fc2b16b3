// The provider's view of the operating system: log and trace, locks, threads, time, host facts, libraries and folders.
// Results: 0 success, 1 failure, 2 out of memory, 3 a required argument is null, 5 the log file is full.
#pragma once

#include <cstddef>
#include <cstdint>
#include <ctime>
#include <string>
#include <utility>

struct WyxMutex;
struct WyxEvent;
struct WyxReadWriteLock;
struct WyxThread;
using WyxMutexHandle = WyxMutex*;
using WyxEventHandle = WyxEvent*;
using WyxReadWriteLockHandle = WyxReadWriteLock*;
using WyxThreadHandle = WyxThread*;
using WyxLibraryHandle = void*;

struct _SysTime {
    std::int32_t subSecond; // always 0
    std::int32_t second;
    std::int32_t minute;
    std::int32_t hour;
    std::int32_t day;
    std::int32_t weekday; // 0 is Sunday
    std::int32_t month;   // from 0
    std::int32_t year;    // since 1900
};

struct WyxHostAddressList {
    std::uint8_t count;
    char address[8][18];
};
static_assert(sizeof(WyxHostAddressList) == 145);

extern "C" {

// Log: lines are only appended to a file that exists and is below 10 MiB.
std::uint32_t WyxLogInit(const char* module);
std::uint32_t WyxLogUninit();
std::uint32_t WyxLogMsg(std::uint32_t level, const char* format, ...) __attribute__((format(printf, 2, 3)));
std::uint32_t WyxTrace(const char* text);
const char* debug_smis_log(const char* name, const char* prefix); // "prefix name", in a buffer of the calling thread
std::uint32_t WyxGetLocalTime(char* buffer, int mode);            // at least 24 bytes; mode 2 is fit for file names
int WyxFileExists(const char* path, std::uint64_t* size);         // 1 or 0

WyxMutexHandle WyxMutexInit(); // recursive
std::uint32_t WyxMutexLock(WyxMutexHandle mutex);
std::uint32_t WyxMutexUnlock(WyxMutexHandle mutex);
std::uint32_t WyxMutexDelete(WyxMutexHandle* mutex);

// Events count: each set lets one wait pass, also a later one.
std::uint32_t WyxCreateEvent(WyxEventHandle* event);
std::uint32_t WyxSetEvent(WyxEventHandle event);
std::uint32_t WyxWaitOnEvent(WyxEventHandle event);
std::uint32_t WyxDestroyEvent(WyxEventHandle* event);

std::uint32_t WyxReadWriteLockInit(WyxReadWriteLockHandle* lock);
std::uint32_t WyxReadWriteLock_ReadLock(WyxReadWriteLockHandle lock);
std::uint32_t WyxReadWriteLock_ReadUnLock(WyxReadWriteLockHandle lock);
std::uint32_t WyxReadWriteLock_WriteLock(WyxReadWriteLockHandle lock);
std::uint32_t WyxReadWriteLock_WriteUnLock(WyxReadWriteLockHandle lock);
std::uint32_t WyxReadWriteLockDestroy(WyxReadWriteLockHandle* lock);

WyxThreadHandle WyxThreadCreate(void* (*routine)(void*), void* argument); // null when no thread started
[[noreturn]] void WyxThreadExit(WyxThreadHandle thread);
void WyxThreadSetPriority();
void WyxWaitForThreadTerminate(WyxThreadHandle thread);
std::uint32_t WyxCancelThreadSyncIO(); // nothing can be cancelled here: always 0
void WyxGetCurrentThreadId(std::uint64_t* id);

std::uint32_t WyxSleep(std::uint32_t seconds);
std::uint32_t WyxMilliSleep(std::int32_t milliseconds);
std::uint32_t WyxGetSystemTime(_SysTime* time);
std::uint32_t WyxGetTimeInTM(std::uint64_t milliseconds, std::tm* time);
std::uint32_t WyxGetFormatedTime(std::uint64_t milliseconds, char* buffer, std::uint32_t size);
std::uint32_t WyxGetTimeZone(char* buffer); // minutes east of UTC, as "+060"

std::uint32_t WyxGetHostName(char* buffer, std::uint32_t size);
std::uint32_t WyxGetHostIPAddress(WyxHostAddressList* addresses);
std::uint32_t WyxGetProcessId();
std::uint32_t WyxGetenv(const char* name, std::uint32_t capacity, char* destination);
std::uint32_t WyxGetOSInfo(char* destination, std::uint8_t capacity);
std::uint32_t WyxGetProductVersion(char* destination, std::uint8_t length);
std::uint32_t WyxRegisterCBorSigHndl();

WyxLibraryHandle WyxLoadLibrary(const char* baseName, std::uint32_t* status); // ".so" is appended
std::uint32_t WyxUnloadLibrary(WyxLibraryHandle* library);
void* WyxGetFuncAddress(WyxLibraryHandle library, const char* symbol, std::uint32_t* status);

std::uint32_t WyxGetLogPath(char* buffer);
std::uint32_t WyxGetLogInfoPath(char* buffer, const char* unused);
std::uint32_t WyxGetBinPath(char* buffer);
std::uint32_t WyxGetConfPath(char* buffer);
std::uint32_t WyxGetRefreshInterval(std::uint32_t* interval);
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
