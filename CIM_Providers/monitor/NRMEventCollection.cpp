// The monitor's event queue and event log.
#include "CIM_Providers/monitor/NRMEventCollection.h"

#include <algorithm>
#include <iterator>
#include <limits>
#include <utility>

#include "storlib/util/HostFile.h"

namespace {

// Keeps events in arrival order for a reader that takes them in batches from the front, and writes
// added events to a log. The public methods that touch the deque hold m_lock throughout; discard
// and printEvent take no lock themselves and count on their caller holding it. The log is written
// only while a debugEvents bit of NRMDebugFlag is set.
constexpr int kLeastSize = 200;

} // namespace

LogFile openLog(const std::string& path) { return {path.empty() ? nullptr : HostFile::stream(path, "a"), std::fclose}; }

NRMEventCollection::NRMEventCollection(const std::string& logPath, int size, EnumEventType level)
    : m_maxSize(std::max(size, kLeastSize)),
      m_level(level >= eventProgress && level <= eventLast ? level : eventProgress),
      m_log(openLog(logPath)) {}

void NRMEventCollection::addEvent(NRMEvent event) {
    const std::scoped_lock lock(m_lock);
    if (event.type > m_level) return printEvent(event);
    if (static_cast<int>(m_events.size()) >= m_maxSize) {
        // With a limit of 200, 200 / 10 - 1 = 19 events go and the warning overwrites the next
        // oldest, so 20 are lost and 181 entries stay; the new event makes 182. The warning sits
        // at the front, so the reader gets it before the events that survived.
        discard(std::max(m_maxSize / 10 - 1, 1));
        NRMEvent& oldest = m_events.front();
        oldest = NRMEvent(200, eventWarning, "NRM Event queue overload. Discarding events.", "");
        printEvent(oldest);
    }
    printEvent(event);
    m_events.push_back(std::move(event));
}

void NRMEventCollection::addEvent(const char* text) {
    NRMEvent event;
    event.description = text;
    addEvent(std::move(event));
}

int NRMEventCollection::getNumberOfEvents() const {
    const std::scoped_lock lock(m_lock);
    return static_cast<int>(m_events.size());
}

std::vector<NRMEvent> NRMEventCollection::getEvents(int n) {
    const std::scoped_lock lock(m_lock);
    // The clamp makes a negative n take nothing and a huge one, as from getAllEvents, take
    // everything.
    const auto end = m_events.begin() + std::clamp<std::ptrdiff_t>(n, 0, m_events.size());
    std::vector<NRMEvent> taken(std::move_iterator(m_events.begin()), std::move_iterator(end));
    m_events.erase(m_events.begin(), end);
    return taken;
}

std::vector<NRMEvent> NRMEventCollection::getAllEvents() { return getEvents(std::numeric_limits<int>::max()); }

void NRMEventCollection::flushEvents(int n) {
    const std::scoped_lock lock(m_lock);
    discard(n);
}

void NRMEventCollection::discard(int n) {
    const int count = static_cast<int>(m_events.size());
    m_events.erase(m_events.begin(), m_events.begin() + (n > 0 && n < count ? n : count));
}

void NRMEventCollection::setMaxSize(int n) {
    const std::scoped_lock lock(m_lock);
    if (n > kLeastSize) m_maxSize = n;
}

bool NRMEventCollection::setEventTypeLevel(EnumEventType level) {
    if (level < eventError || level > eventLast) return false;
    const std::scoped_lock lock(m_lock);
    m_level = level;
    return true;
}

void NRMEventCollection::printEvent(const NRMEvent& event) const {
    if (!m_log || !(NRMDebugFlag & debugEvents)) return;
    std::fprintf(m_log.get(), "%s\n\n", event.toString().c_str());
    std::fflush(m_log.get());
}
