// The provider's start and end: everything that works behind the requests comes and goes here.
#pragma once

#include <atomic>

#include "cmpimacs.h"

namespace qor::cim::adap::cmpi {

class Provider {
public:
    // With each interface that the object manager gets, and with each that it gives back. The first starts the provider, the last ends it;
    // it may start anew, as the library can stay loaded. Called with no lock held; nothing is thrown.
    static void enter(const CMPIBroker* broker, const CMPIContext* context);
    static bool leave(); // true: this was the last one
    static inline std::atomic<bool> ended = false;

    static bool open();  // monitor, event threads, instance cache, classes; false: not all of it
    static void close(); // waits for every thread; afterwards there are no classes
};

} // namespace qor::cim::adap::cmpi
