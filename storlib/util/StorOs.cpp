// Log files, time stamps and sleeping.
#include "storlib/util/StorOs.h"

#include <poll.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <time.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <thread>

#include "storlib/os/HostFile.h"
#include "storlib/util/HostPath.h"

namespace {
int lockFile(int descriptor) {
    constexpr int inASecond = 100;
    static std::atomic<int> tries = inASecond; // somebody who never lets go is waited for only once
    if (descriptor == -1) return 0;
    for (int left = tries; flock(descriptor, LOCK_EX | LOCK_NB) != 0; std::this_thread::sleep_for(std::chrono::milliseconds(10)))
        if (--left <= 0) {
            tries = 1;
            return -1;
        }
    tries = inASecond;
    return 0;
}
} // namespace

bool osFileWriter::Open(const char* path, const char* mode) {
    Close();
    stream = HostFile::stream(path, mode);
    return IsOpen();
}

void osFileWriter::Close() {
    if (stream) std::fclose(stream);
    stream = nullptr;
}

void osFileWriter::SeekEnd() {
    if (stream) fseeko(stream, 0, SEEK_END);
}

int osFileWriter::VPrintf(const char* format, va_list args) { return stream && format ? std::vfprintf(stream, format, args) : 0; }

int osFileWriter::Printf(const char* format, ...) {
    va_list args;
    va_start(args, format);
    int written = VPrintf(format, args);
    va_end(args);
    return written;
}

std::uint32_t osFileWriter::Write(const char* data, std::uint32_t size) {
    return stream ? static_cast<std::uint32_t>(std::fwrite(data, 1, size, stream)) : 0;
}

void osFileWriter::Flush() {
    if (stream) std::fflush(stream);
}

int osFileWriter::Lock() { return lockFile(descriptor()); }
int osFileWriter::UnLock() { return stream ? flock(descriptor(), LOCK_UN) : 0; }
int osFileWriter::descriptor() const { return stream ? fileno(stream) : -1; }

std::uint64_t osFileWriter::Size() const {
    struct stat status;
    return stream && fstat(descriptor(), &status) == 0 ? status.st_size : 0;
}

std::uint64_t osFileWriter::Size(const char* path) {
    std::uint64_t size = 0;
    Exists(path, &size);
    return size;
}

bool osFileWriter::Exists(const char* path, std::uint64_t* size) {
    struct stat status;
    if (!path || stat(hostPath(path).c_str(), &status) != 0) return false;
    if (size) *size = status.st_size;
    return true;
}

int osFileLockGrabber::Lock() {
    const int result = lockFile(descriptor);
    held = result == 0;
    return result;
}
int osFileLockGrabber::UnLock() { return descriptor == -1 ? 0 : flock(descriptor, LOCK_UN); }

void StorTimeInfo::GetTime(bool utc) {
    timespec now;
    clock_gettime(CLOCK_REALTIME, &now);
    tm local;
    localtime_r(&now.tv_sec, &local);
    tm parts = local;
    if (utc) gmtime_r(&now.tv_sec, &parts);
    year = parts.tm_year + 1900;
    month = parts.tm_mon;
    weekday = parts.tm_wday;
    dayOfMonth = parts.tm_mday;
    hour = parts.tm_hour;
    minute = parts.tm_min;
    second = parts.tm_sec;
    milliseconds = static_cast<std::int32_t>(now.tv_nsec / 1000000);
    timeZone = static_cast<std::int32_t>(-local.tm_gmtoff / 60);
    daylightSaving = local.tm_isdst > 0;
}

namespace {
const char* const kMonths[12][2] = {{"January", "Jan"},   {"February", "Feb"}, {"March", "Mar"},    {"April", "Apr"},
                                    {"May", "May"},       {"June", "Jun"},     {"July", "Jul"},     {"August", "Aug"},
                                    {"September", "Sep"}, {"October", "Oct"},  {"November", "Nov"}, {"December", "Dec"}};
const char* const kDays[7][2] = {{"Sunday", "Sun"},   {"Monday", "Mon"}, {"Tuesday", "Tue"}, {"Wednesday", "Wed"},
                                 {"Thursday", "Thu"}, {"Friday", "Fri"}, {"Saturday", "Sat"}};

template <std::size_t N>
const char* nameAt(const char* const (&names)[N][2], std::int32_t i, int form) {
    return i >= 0 && i < static_cast<std::int32_t>(N) ? names[i][form] : "???";
}
} // namespace

const char* StorTimeInfo::MonthStr() const { return nameAt(kMonths, month, 0); }
const char* StorTimeInfo::MonthAbbrev() const { return nameAt(kMonths, month, 1); }
const char* StorTimeInfo::DayOfWeekStr() const { return nameAt(kDays, weekday, 0); }
const char* StorTimeInfo::DayOfWeekAbbrev() const { return nameAt(kDays, weekday, 1); }

std::uint64_t StorTimeInfo::BigTime() const {
    std::uint64_t time = year;
    time = time << 4 | month;
    time = time << 8 | dayOfMonth;
    time = time << 8 | hour;
    time = time << 8 | minute;
    time = time << 8 | second;
    return time << 12 | milliseconds;
}

int MilliSleep(std::int32_t ms) { return poll(nullptr, 0, std::max(ms, 0)); }

void StorEndianSwapBytes(void* data, unsigned int size) {
    auto bytes = static_cast<unsigned char*>(data);
    std::reverse(bytes, bytes + size);
}
