// Keeps the program from being ended or stopped half-way, where that would leave half an image or a drive that answers nobody.
#pragma once

#include <csignal>

class HeldSignals {
public:
    HeldSignals() { sigemptyset(&held); }
    ~HeldSignals(); // what came meanwhile takes effect
    HeldSignals(const HeldSignals&) = delete;
    HeldSignals& operator=(const HeldSignals&) = delete;

    void hold();           // from now on
    bool endIsDue() const; // somebody wants the program to end

private:
    sigset_t held;
};
