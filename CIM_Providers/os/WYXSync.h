// Threads, locks and events of the provider.
// Results: 0 success, 1 failure, 3 a required argument is null.
#pragma once

#include <cstdint>

struct WyxMutex;
struct WyxEvent;
struct WyxReadWriteLock;
struct WyxThread;
using WyxMutexHandle = WyxMutex*;
using WyxEventHandle = WyxEvent*;
using WyxReadWriteLockHandle = WyxReadWriteLock*;
using WyxThreadHandle = WyxThread*;

extern "C" {

WyxThreadHandle WyxThreadCreate(void* (*routine)(void*), void* argument); // null when no thread started
void WyxWaitForThreadTerminate(WyxThreadHandle thread);
std::uint32_t WyxCancelThreadSyncIO(); // nothing can be cancelled here: always 0

// ---- Nothing in the system calls these ----

[[noreturn]] void WyxThreadExit(WyxThreadHandle thread);
void WyxThreadSetPriority();
void WyxGetCurrentThreadId(std::uint64_t* id);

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
}
