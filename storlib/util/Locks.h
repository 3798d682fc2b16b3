// Locks: between all processes of the host, and between the threads of one process.
#pragma once
#include <semaphore.h>

#include <cstdint>
#include <mutex>
#include <string>

#include "storlib/util/ModelEnums.h"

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

class Locker {
public:
    virtual void getLock() = 0;
    virtual void releaseLock() = 0;

protected:
    ~Locker() = default;
};

// All objects of this class on a host exclude one another, whatever their number and suffix: they share one semaphore.
// Without a semaphore, taking and releasing do nothing. Any user of the host can hold it, so the wait for it ends after two minutes.
class UnixLocker final : public Locker {
public:
    explicit UnixLocker(EnumAdapterType number, const char* suffix = nullptr);
    ~UnixLocker();
    UnixLocker(const UnixLocker&) = delete;
    UnixLocker& operator=(const UnixLocker&) = delete;
    void getLock() override;
    void releaseLock() override;

private:
    bool change(short by);

    std::string path;
    int file = -1, semaphore = -1;
    bool held = false;
};

class SemLocker : public Locker {
public:
    virtual bool getLockWithTimeout(std::int32_t ms) = 0;

protected:
    ~SemLocker() = default;
};

// Nothing in the system uses it.
class UnixSemLocker : public SemLocker {
public:
    explicit UnixSemLocker(std::int32_t initial);
    virtual ~UnixSemLocker();
    UnixSemLocker(const UnixSemLocker&) = delete;
    UnixSemLocker& operator=(const UnixSemLocker&) = delete;
    void getLock() override;
    void releaseLock() override;
    bool getLockWithTimeout(std::int32_t ms) override;

private:
    sem_t semaphore;
};
