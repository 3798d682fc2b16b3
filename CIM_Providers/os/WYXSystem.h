// Time, facts about host and process, loaded libraries, and the folders that the provider knows.
// Results: 0 success, 1 failure, 3 a required argument is null.
#pragma once

#include <cstdint>
#include <ctime>
#include <optional>
#include <string>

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

using WyxLibraryHandle = void*;

std::optional<std::string> hostName(); // nothing when it cannot be read

extern "C" {

std::uint32_t WyxGetSystemTime(_SysTime* time);
std::uint32_t WyxGetTimeInTM(std::uint64_t milliseconds, std::tm* time);
std::uint32_t WyxGetTimeZone(char* buffer); // minutes east of UTC, as "+060"
std::uint32_t WyxGetHostName(char* buffer, std::uint32_t size);
std::uint32_t WyxGetHostIPAddress(WyxHostAddressList* addresses); // never finds one: the list stays as it is
std::uint32_t WyxGetRefreshInterval(std::uint32_t* interval);

// ---- Nothing in the system calls these ----

std::uint32_t WyxSleep(std::uint32_t seconds);
std::uint32_t WyxMilliSleep(std::int32_t milliseconds);
std::uint32_t WyxGetFormatedTime(std::uint64_t milliseconds, char* buffer, std::uint32_t size);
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
}
