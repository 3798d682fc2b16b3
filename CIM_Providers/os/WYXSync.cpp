// Locks, events and threads: the POSIX calls, whose own results tell what went wrong.
#include "CIM_Providers/os/WYXSync.h"

#include <pthread.h>
#include <semaphore.h>

#include <atomic>
#include <cerrno>
#include <memory>
#include <mutex>

// Puts mutexes, counting events, read-write locks and threads behind opaque handles for C callers.
// The first three live on the heap: the caller owns them from the create call until the matching
// delete or destroy call, which frees the object and sets the caller's handle to null. A thread
// handle points at no object and must not be dereferenced. A null handle gives 3 for mutexes and
// read-write locks, but 1 for events.
struct WyxMutex {
    std::recursive_mutex mutex;
    std::atomic<int> depth = 0; // how often its owner holds it
};
struct WyxEvent {
    sem_t semaphore;
};
struct WyxReadWriteLock {
    pthread_rwlock_t lock;
};

namespace {

// Fits both families of calls: pthread functions return an error number, semaphore functions -1,
// and either becomes 1.
std::uint32_t failed(int result) { return result == 0 ? 0 : 1; }

// A thread's handle is its POSIX identifier: nothing to free, whoever ends first.
pthread_t idOf(WyxThreadHandle thread) { return reinterpret_cast<pthread_t>(thread); }

} // namespace

WyxMutexHandle WyxMutexInit() { return new WyxMutex; }

std::uint32_t WyxMutexLock(WyxMutexHandle mutex) {
    if (!mutex) return 3;
    mutex->mutex.lock();
    // Raised only once the lock is held and lowered before it is released. It is atomic because
    // WyxMutexDelete reads it without the lock.
    ++mutex->depth;
    return 0;
}

std::uint32_t WyxMutexUnlock(WyxMutexHandle mutex) {
    if (!mutex) return 3;
    // Unlocking a free mutex would be undefined behaviour. After two locks the depth is 2, so a
    // third unlock gets 1 here.
    if (mutex->depth == 0) return 1;
    --mutex->depth;
    mutex->mutex.unlock();
    return 0;
}

std::uint32_t WyxMutexDelete(WyxMutexHandle* mutex) {
    if (!mutex || !*mutex) return 3;
    if ((*mutex)->depth > 0) return 1;
    delete *mutex;
    *mutex = nullptr;
    return 0;
}

std::uint32_t WyxCreateEvent(WyxEventHandle* event) {
    if (!event) return 1;
    auto result = std::make_unique<WyxEvent>();
    // The count starts at 0, so the first wait blocks until a set. On failure the unique_ptr frees
    // the object and the caller's handle stays untouched.
    if (sem_init(&result->semaphore, 0, 0) != 0) return 1;
    *event = result.release();
    return 0;
}

std::uint32_t WyxSetEvent(WyxEventHandle event) { return event ? failed(sem_post(&event->semaphore)) : 1; }

std::uint32_t WyxWaitOnEvent(WyxEventHandle event) {
    if (!event) return 1;
    int result;
    // A signal handler can interrupt sem_wait without the event being set, so only that error
    // leads to another wait.
    while ((result = sem_wait(&event->semaphore)) != 0 && errno == EINTR) {
    }
    return failed(result);
}

std::uint32_t WyxDestroyEvent(WyxEventHandle* event) {
    // If sem_destroy fails, the object and the handle are kept.
    if (!event || !*event || sem_destroy(&(*event)->semaphore) != 0) return 1;
    delete *event;
    *event = nullptr;
    return 0;
}

std::uint32_t WyxReadWriteLockInit(WyxReadWriteLockHandle* lock) {
    if (!lock) return 3;
    auto result = std::make_unique<WyxReadWriteLock>();
    if (pthread_rwlock_init(&result->lock, nullptr) != 0) return 1;
    *lock = result.release();
    return 0;
}

std::uint32_t WyxReadWriteLock_ReadLock(WyxReadWriteLockHandle lock) { return lock ? failed(pthread_rwlock_rdlock(&lock->lock)) : 3; }
std::uint32_t WyxReadWriteLock_ReadUnLock(WyxReadWriteLockHandle lock) { return lock ? failed(pthread_rwlock_unlock(&lock->lock)) : 3; }
std::uint32_t WyxReadWriteLock_WriteLock(WyxReadWriteLockHandle lock) { return lock ? failed(pthread_rwlock_wrlock(&lock->lock)) : 3; }
std::uint32_t WyxReadWriteLock_WriteUnLock(WyxReadWriteLockHandle lock) { return lock ? failed(pthread_rwlock_unlock(&lock->lock)) : 3; }

std::uint32_t WyxReadWriteLockDestroy(WyxReadWriteLockHandle* lock) {
    if (!lock || !*lock) return 3;
    const std::uint32_t result = failed(pthread_rwlock_destroy(&(*lock)->lock));
    delete *lock;
    *lock = nullptr;
    return result;
}

WyxThreadHandle WyxThreadCreate(void* (*routine)(void*), void* argument) {
    pthread_attr_t attributes;
    pthread_attr_init(&attributes);
    pthread_attr_setstacksize(&attributes, 1024 * 1024);
    pthread_t id{};
    const int error = pthread_create(&id, &attributes, routine, argument);
    // The running thread does not depend on the attributes after pthread_create.
    pthread_attr_destroy(&attributes);
    return error ? nullptr : reinterpret_cast<WyxThreadHandle>(id);
}

// Ends the calling thread, whatever handle is passed.
void WyxThreadExit(WyxThreadHandle) { pthread_exit(nullptr); }
void WyxThreadSetPriority() {}

// Threads start joinable, so each handle may be waited on only once. The routine's return value is
// dropped.
void WyxWaitForThreadTerminate(WyxThreadHandle thread) {
    if (thread) pthread_join(idOf(thread), nullptr);
}

std::uint32_t WyxCancelThreadSyncIO() { return 0; }

void WyxGetCurrentThreadId(std::uint64_t* id) {
    if (id) *id = pthread_self();
}
