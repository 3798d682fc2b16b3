// Counts the handles of a snapshot. Count and lock are the tree's own, so every handle sees the same.
#include "RaidLib/RefSystem.h"

#include <cstdint>
#include <utility>

#include "RaidModel/Interface/System.h"
#include "storlib/util/StorDebug.h"

namespace {

constexpr std::uint64_t traceMask = 0x4020;

} // namespace

RefSystem::RefSystem() { StorDebugTracer trace(storLibNone, traceMask, "RefSystem::RefSystem()"); }

RefSystem::RefSystem(System* system) {
    StorDebugTracer trace(storLibNone, traceMask, "RefSystem::RefSystem(System * pSystemIN)");
    IncrementRefCount(system);
}

RefSystem::RefSystem(const RefSystem& other) {
    StorDebugTracer trace(storLibNone, traceMask, "RefSystem::RefSystem(const RefSystem &right)");
    IncrementRefCount(other.system);
}

RefSystem::~RefSystem() {
    StorDebugTracer trace(storLibNone, traceMask, "RefSystem::~RefSystem()");
    DecrementRefCount();
    StorTracePrintf(storLibNone, traceMask, "# RaidObjects = %u", globalRaidObjectCounter.load());
}

void RefSystem::Set(System* newSystem) {
    StorDebugTracer trace(storLibNone, traceMask, "RefSystem::Set(System * pSystemIN)");
    if (newSystem == system) return;
    DecrementRefCount();
    IncrementRefCount(newSystem);
}

void RefSystem::Set(const RefSystem& other) {
    StorDebugTracer trace(storLibNone, traceMask, "RefSystem::Set(const RefSystem &right)");
    if (this != &other) Set(other.system);
}

void RefSystem::Release() {
    StorDebugTracer trace(storLibNone, traceMask, "RefSystem::Release()");
    DecrementRefCount();
}

void RefSystem::IncrementRefCount(System* newSystem) {
    if (newSystem) {
        const osThreadLockerGrabber guard(newSystem->lock);
        ++newSystem->referenceCount;
    }
    system = newSystem;
}

void RefSystem::DecrementRefCount() {
    StorDebugTracer trace(storLibNone, traceMask, "RefSystem::DecrementRefCount()");
    System* const old = std::exchange(system, nullptr);
    if (!old) return;
    {
        const osThreadLockerGrabber guard(old->lock);
        if (old->referenceCount && --old->referenceCount) return;
    }
    try { // nobody else knows the tree any more
        old->deleteAllChildren();
        delete old;
    } catch (...) {
    }
}
