// What clients know of the controllers. They name their targets by number, and a number may have gone to something else since they looked.
// So a method compares its target with what clients were last given, not with a snapshot, which the next method or the monitor renews.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <mutex>

#include "RaidLib/Targets.h"

class System;

class Shown {
public:
    using Controllers = std::map<std::uint32_t, Arrangement>; // by number

    static Shown& getInstance(); // never destroyed

    // The cache shows this snapshot from here on. A controller that does not answer stays as it was known. One that clients were
    // not given yet counts as given: they may know it from before a restart.
    void publish(const System* snapshot);

    // An answer to a client: taken before it is read from the cache, and given when the client has it. One client's look counts for all, as
    // nobody can tell from a number who has seen it.
    std::shared_ptr<Controllers> inCache() const;
    void give(std::shared_ptr<Controllers> answer);

    // The course of a method, under the storage library's guard: it begins with a snapshot that it has just taken, compares its targets,
    // and clients know what it has done before they look.
    void begin(const System* snapshot);
    bool isAnother(const Addr& target) const; // clients know this place, and something there is new
    void finish(const System* snapshot);

private:
    Shown() = default;

    mutable std::mutex m_mutex;
    std::shared_ptr<Controllers> m_inCache = std::make_shared<Controllers>(), m_given = m_inCache;
    Controllers m_found; // by the present method
};
