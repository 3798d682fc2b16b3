// Time, facts about host and process, loaded libraries, and the folders that the provider knows.
#include "CIM_Providers/os/WYXSystem.h"

#include <dlfcn.h>
#include <sys/utsname.h>
#include <unistd.h>

#include <algorithm>
#include <climits>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <fstream>
#include <string>

#include "storlib/util/Date.h"
#include "storlib/util/HostPath.h"

namespace {

std::uint32_t give(const char* text, char* buffer) {
    if (!buffer) return 3;
    std::strcpy(buffer, text);
    return 0;
}

} // namespace

std::optional<std::string> hostName() {
    char name[256];
    if (WyxGetHostName(name, sizeof name) != 0) return std::nullopt;
    return name;
}

std::uint32_t WyxSleep(std::uint32_t seconds) {
    return WyxMilliSleep(static_cast<std::int32_t>(std::min<std::uint64_t>(seconds * std::uint64_t(1000), INT_MAX)));
}

std::uint32_t WyxMilliSleep(std::int32_t milliseconds) {
    MilliSleep(milliseconds);
    return 0;
}

std::uint32_t WyxGetSystemTime(_SysTime* time) {
    const StorTimeInfo now(false);
    *time = {0, now.second, now.minute, now.hour, now.dayOfMonth, now.weekday, now.month, now.year - 1900};
    return 0;
}

std::uint32_t WyxGetTimeInTM(std::uint64_t milliseconds, std::tm* time) {
    const auto seconds = static_cast<std::time_t>(milliseconds / 1000);
    return localtime_r(&seconds, time) && time->tm_year >= 70 && time->tm_year <= 1100 ? 0 : 1;
}

std::uint32_t WyxGetFormatedTime(std::uint64_t milliseconds, char* buffer, std::uint32_t size) {
    if (milliseconds == 0 || !buffer || size < 25) return 1;
    std::memset(buffer, 0, size);
    std::tm time;
    return WyxGetTimeInTM(milliseconds, &time) == 0 && std::strftime(buffer, size, "%m/%d/%Y %H:%M:%S", &time) > 0 ? 0 : 1;
}

std::uint32_t WyxGetTimeZone(char* buffer) {
    const std::time_t now = std::time(nullptr);
    std::tm local;
    if (!buffer || !localtime_r(&now, &local)) return 1;
    std::sprintf(buffer, "%+04d", static_cast<int>(local.tm_gmtoff / 60));
    return 0;
}

std::uint32_t WyxGetHostName(char* buffer, std::uint32_t size) {
    if (!buffer || size == 0 || gethostname(buffer, size) != 0) return 1;
    buffer[size - 1] = 0;
    return 0;
}

std::uint32_t WyxGetHostIPAddress(WyxHostAddressList*) { return 0; }
std::uint32_t WyxGetProcessId() { return static_cast<std::uint32_t>(getpid()); }

std::uint32_t WyxGetenv(const char* name, std::uint32_t capacity, char* destination) {
    if (!name || !destination) return 3;
    const char* const value = std::getenv(name);
    if (!value || std::strlen(value) >= capacity) return 1;
    return give(value, destination);
}

std::uint32_t WyxGetOSInfo(char* destination, std::uint8_t capacity) {
    utsname system;
    if (!destination || uname(&system) < 0) return 1;
    const std::string text = std::string(system.sysname) + " " + system.release + " " + system.machine + " ";
    std::strncpy(destination, text.c_str(), capacity);
    return 0;
}

std::uint32_t WyxGetProductVersion(char* destination, std::uint8_t length) {
    static constexpr char version[] = "2.15.0";
    if (!destination) return 1;
    std::memcpy(destination, version, std::min<std::size_t>(length, sizeof version));
    return 0;
}

std::uint32_t WyxRegisterCBorSigHndl() { return 0; }

WyxLibraryHandle WyxLoadLibrary(const char* baseName, std::uint32_t* status) {
    if (!baseName || !status) return nullptr;
    void* const library = dlopen((std::string(baseName).substr(0, 252) + ".so").c_str(), RTLD_LAZY);
    *status = library ? 0 : 1;
    return library;
}

std::uint32_t WyxUnloadLibrary(WyxLibraryHandle* library) {
    if (!library) return 1;
    if (*library) dlclose(*library);
    return 0;
}

void* WyxGetFuncAddress(WyxLibraryHandle library, const char* symbol, std::uint32_t* status) {
    if (!library || !symbol || !status) return nullptr;
    void* const address = dlsym(library, symbol);
    *status = address ? 0 : 1;
    return address;
}

std::uint32_t WyxGetLogPath(char* buffer) { return give("/scratch/log/", buffer); }
std::uint32_t WyxGetLogInfoPath(char* buffer, const char*) { return WyxGetLogPath(buffer); }
std::uint32_t WyxGetBinPath(char* buffer) { return give("/lib/cim/", buffer); }
std::uint32_t WyxGetConfPath(char* buffer) { return give("/tmp/", buffer); }

std::uint32_t WyxGetRefreshInterval(std::uint32_t* interval) {
    *interval = 0;
    std::ifstream file(hostPath("/usr/lib/cim/wyx/qorProvider.conf"));
    if (!file) return 1;
    std::string line;
    std::getline(file, line);
    const std::size_t equals = line.find('=');
    if (equals != std::string::npos) *interval = static_cast<std::uint32_t>(std::max(0, std::atoi(line.c_str() + equals + 1)));
    return 0;
}
