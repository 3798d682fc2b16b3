// What the storage library needs of the operating system: a recursive lock, log files that several processes share, time.
#pragma once
#include <cstdarg>
#include <cstdint>
#include <cstdio>
#include <mutex>

class osThreadLocker {
public:
    void Lock() { mutex.lock(); }
    bool TryLock() { return mutex.try_lock(); }
    void UnLock() { mutex.unlock(); }

private:
    std::recursive_mutex mutex;
};

class osThreadLockerGrabber {
public:
    explicit osThreadLockerGrabber(osThreadLocker* locker) : locker(locker) {
        if (locker) locker->Lock();
    }
    explicit osThreadLockerGrabber(osThreadLocker& locker) : osThreadLockerGrabber(&locker) {}
    ~osThreadLockerGrabber() {
        if (locker) locker->UnLock();
    }
    osThreadLockerGrabber(const osThreadLockerGrabber&) = delete;
    osThreadLockerGrabber& operator=(const osThreadLockerGrabber&) = delete;

private:
    osThreadLocker* locker;
};

// A stream on a host file. While it is closed every operation does nothing and returns 0 or false.
class osFileWriter {
public:
    osFileWriter() = default;
    osFileWriter(const char* path, const char* mode) { Open(path, mode); }
    ~osFileWriter() { Close(); }
    osFileWriter(const osFileWriter&) = delete;
    osFileWriter& operator=(const osFileWriter&) = delete;

    bool Open(const char* path, const char* mode);
    void Close();
    bool IsOpen() const { return stream != nullptr; }
    void SeekEnd();
    int VPrintf(const char* format, va_list args) __attribute__((format(printf, 2, 0)));
    int Printf(const char* format, ...) __attribute__((format(printf, 2, 3)));
    std::uint32_t Write(const char* data, std::uint32_t size);
    void Flush();
    int Lock();
    int UnLock();
    int descriptor() const; // -1 while closed
    std::uint64_t Size() const;
    static std::uint64_t Size(const char* path);
    static bool Exists(const char* path, std::uint64_t* size = nullptr);

private:
    std::FILE* stream = nullptr;
};

// Holds the advisory lock of a whole file. It keeps other processes out, not other threads with the same descriptor. Whoever can read
// the file can lock it too, so nobody waits longer than a second.
class osFileLockGrabber {
public:
    explicit osFileLockGrabber(int descriptor) : descriptor(descriptor) { Lock(); }
    explicit osFileLockGrabber(const osFileWriter* writer) : osFileLockGrabber(writer ? writer->descriptor() : -1) {}
    explicit osFileLockGrabber(const osFileWriter& writer) : osFileLockGrabber(&writer) {}
    explicit osFileLockGrabber(std::FILE* stream) : osFileLockGrabber(stream ? fileno(stream) : -1) {}
    ~osFileLockGrabber() { UnLock(); }
    osFileLockGrabber(const osFileLockGrabber&) = delete;
    osFileLockGrabber& operator=(const osFileLockGrabber&) = delete;
    int Lock();
    int UnLock();
    bool IsHeld() const { return held; }

private:
    int descriptor;
    bool held = false;
};

struct StorTimeInfo {
    explicit StorTimeInfo(bool utc) { GetTime(utc); }
    void GetTime(bool utc);

    std::int32_t Year() const { return year; }
    std::int32_t DayOfMonth() const { return dayOfMonth; }
    std::int32_t Hour() const { return hour; }
    std::int32_t Minute() const { return minute; }
    std::int32_t Second() const { return second; }
    std::int32_t MSec() const { return milliseconds; }
    std::int32_t TimeZone() const { return timeZone; }
    const char* MonthStr() const; // "???" for a month that there is not; weekdays alike
    const char* MonthAbbrev() const;
    const char* DayOfWeekStr() const;
    const char* DayOfWeekAbbrev() const;
    std::uint64_t BigTime() const; // orders time stamps

    std::int32_t year, month, weekday, dayOfMonth, hour, minute, second, milliseconds; // months and weekdays from 0, Sunday
    std::int32_t timeZone;                                                             // minutes west of Greenwich
    bool daylightSaving;
};

int MilliSleep(std::int32_t ms); // a signal may end it early
void StorEndianSwapBytes(void* data, unsigned int size);
