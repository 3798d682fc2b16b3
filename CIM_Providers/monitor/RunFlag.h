// Tells a thread to go on, and ends its pauses at once when it shall stop.
#pragma once

#include <chrono>
#include <condition_variable>
#include <mutex>

class RunFlag {
public:
    explicit RunFlag(bool on = false) : m_on(on) {}

    void set(bool on) {
        {
            const std::scoped_lock lock(m_mutex);
            m_on = on;
        }
        m_changed.notify_all();
    }
    explicit operator bool() const {
        const std::scoped_lock lock(m_mutex);
        return m_on;
    }
    // False: the flag was cleared, now or before.
    bool pause(std::chrono::milliseconds time) const {
        std::unique_lock lock(m_mutex);
        return !m_changed.wait_for(lock, time, [this] { return !m_on; });
    }

private:
    mutable std::mutex m_mutex;
    mutable std::condition_variable m_changed;
    bool m_on;
};
