// A counted handle of a snapshot: the tree lives until its last handle lets go.
#pragma once

class System;

class RefSystem {
public:
    RefSystem();
    explicit RefSystem(System* system);
    RefSystem(const RefSystem& other);
    ~RefSystem();

    void Set(System* newSystem);
    void Set(const RefSystem& other);
    RefSystem& operator=(System* newSystem) { return Set(newSystem), *this; }
    RefSystem& operator=(const RefSystem& other) { return Set(other), *this; }
    void Release();

    System* GetSystem() const { return system; }
    System* operator->() const { return system; }
    operator System*() const { return system; }
    bool operator!() const { return !system; }

private:
    void IncrementRefCount(System* newSystem);
    void DecrementRefCount();

    System* system = nullptr;
};
