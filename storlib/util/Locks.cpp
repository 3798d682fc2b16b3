// The host-wide lock over a System V semaphore, and the counting lock of one process.
#include "storlib/util/Locks.h"

#include <fcntl.h>
#include <sys/ipc.h>
#include <sys/sem.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <utility>

#include "storlib/util/Date.h"
#include "storlib/util/HostFile.h"
#include "storlib/util/HostPath.h"

namespace {
constexpr int kKey = 54321; // one semaphore for all lockers of the host
constexpr std::size_t kMaxPath = 59;
} // namespace

UnixLocker::UnixLocker(EnumAdapterType number, const char* suffix) {
    const std::string name = ("/tmp/StorLock" + std::to_string(number) + (suffix ? suffix : "")).substr(0, kMaxPath);
    path = hostPath(name);
    file = HostFile::open(name, O_RDWR | O_CREAT);
    if (file == -1) std::perror("File open failed:");
    // Only asks whether the file is there. Keys made from the files would differ, but all lockers share one semaphore.
    if (ftok(path.c_str(), kKey) == -1) {
        std::perror("key for lock unavailable:");
        return;
    }
    semaphore = semget(kKey, 1, IPC_CREAT | IPC_EXCL | 0777);
    if (semaphore == -1)
        semaphore = semget(kKey, 1, IPC_CREAT | 0777);
    else if (semctl(semaphore, 0, SETVAL, 1) == -1)
        std::perror("set value for semaphore failed:");
}

UnixLocker::~UnixLocker() {
    if (file != -1) close(file);
    if (unlink(path.c_str()) == -1) std::perror("Error deleting lock file");
}

void UnixLocker::getLock() { held = change(-1); }
void UnixLocker::releaseLock() {
    if (std::exchange(held, false)) change(1);
}

// With SEM_UNDO the system gives back what a killed process held.
bool UnixLocker::change(short by) {
    constexpr timespec longestWait{120, 0};
    sembuf operation{0, by, SEM_UNDO};
    int result = -1;
    while (semaphore != -1 && (result = semtimedop(semaphore, &operation, 1, &longestWait)) == -1 && errno == EINTR) {
    }
    return result == 0;
}

UnixSemLocker::UnixSemLocker(std::int32_t initial) { sem_init(&semaphore, 0, initial); }
UnixSemLocker::~UnixSemLocker() { sem_destroy(&semaphore); }
void UnixSemLocker::releaseLock() { sem_post(&semaphore); }

void UnixSemLocker::getLock() {
    while (sem_wait(&semaphore) == -1 && errno == EINTR) {
    }
}

bool UnixSemLocker::getLockWithTimeout(std::int32_t ms) {
    for (; ms > 0; --ms) {
        if (sem_trywait(&semaphore) == 0) return true;
        MilliSleep(1);
    }
    return false;
}
