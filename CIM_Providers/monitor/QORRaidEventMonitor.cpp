// Start and end of the event monitor.
#include "CIM_Providers/monitor/QORRaidEventMonitor.h"

#include <utility>

#include "RaidLib/QorLib.h"

namespace {

// Owns the monitor, the storage library and the thread that runs the monitor's start(). Starting
// builds both objects before m_lock is taken to store them. Stopping first asks for the end, then
// waits for the thread, and only then drops the objects that the thread has been using. The
// getters hand out shared pointers, so a caller's copy stays valid past stop().
void* rirThreadFuntion(void* monitor) {
    static_cast<RirRaidMonitor*>(monitor)->start();
    return nullptr;
}

} // namespace

QORRaidEventMonitor& QORRaidEventMonitor::getInstance() {
    static QORRaidEventMonitor& monitor = *new QORRaidEventMonitor;
    return monitor;
}

void QORRaidEventMonitor::start(std::shared_ptr<StorLibPlugin> library) {
    if (getMonitor()) return;
    if (!library) library = std::make_shared<QorLib>();
    auto monitor = std::make_shared<RirRaidMonitor>(library); // takes storlibGuard, so the small lock comes later
    const std::scoped_lock lock(m_lock);
    m_library = std::move(library);
    m_monitor = std::move(monitor);
    continueThread.set(true);
    // The thread gets a plain pointer, which stays good because stop() waits for the thread before
    // it releases m_monitor.
    m_thread = WyxThreadCreate(rirThreadFuntion, m_monitor.get());
}

void QORRaidEventMonitor::requestStop() {
    continueThread.set(false);
    if (const auto monitor = getMonitor()) monitor->stop();
}

void QORRaidEventMonitor::stop() {
    requestStop();
    WyxThreadHandle thread = nullptr;
    {
        const std::scoped_lock lock(m_lock);
        // Taking the handle out under the lock lets only one caller wait on it; a second one finds
        // null.
        thread = std::exchange(m_thread, nullptr);
    }
    if (thread) WyxWaitForThreadTerminate(thread);

    std::shared_ptr<StorLibPlugin> library; // destroyed after the monitor, and both without the lock
    std::shared_ptr<RirRaidMonitor> monitor;
    const std::scoped_lock lock(m_lock);
    library = std::exchange(m_library, nullptr);
    monitor = std::exchange(m_monitor, nullptr);
}

std::shared_ptr<RirRaidMonitor> QORRaidEventMonitor::getMonitor() const {
    const std::scoped_lock lock(m_lock);
    return m_monitor;
}

std::shared_ptr<StorLibPlugin> QORRaidEventMonitor::getQorLib() const {
    const std::scoped_lock lock(m_lock);
    return m_library;
}
