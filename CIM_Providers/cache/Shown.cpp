// What clients know follows the cache, their answers and their own work.
#include "CIM_Providers/cache/Shown.h"

#include <algorithm>
#include <utility>

#include "RaidLib/Snapshots.h"
#include "RaidModel/Interface/Adapter.h"
#include "RaidModel/Interface/System.h"

namespace {

// A null snapshot gives an empty map, and a controller that does not answer is left out of it.
// publish then fills the gap with what was known, and finish passes over it.
Shown::Controllers answering(const System* snapshot) {
    Shown::Controllers all;
    if (snapshot)
        for (Adapter* controller : snapshot->getAdapters())
            if (answers(*controller)) all.emplace(controller->getAdapterID(), arrangementOf(*controller));
    return all;
}

// What came and went comes and goes in what is known. Where all has gone the place stays known, as an empty one.
void follow(Arrangement& known, Arrangement before, Arrangement now) {
    // Gives a vanished place an empty entry in the copy, so that the next loop sees its loss as a
    // change.
    for (const auto& [place, facts] : before) now[place];
    for (const auto& [place, facts] : now) {
        const Facts& were = before[place];
        if (were == facts) continue;
        // A place that is new to clients takes the present facts whole. In a known one only the
        // change moves: were {a, b}, now {b, c} and known {a, b, x} give {b, c, x}.
        Facts& own = known.try_emplace(place, facts).first->second;
        std::erase_if(own, [&](const std::string& fact) { return were.contains(fact) && !facts.contains(fact); });
        std::ranges::set_difference(facts, were, std::inserter(own, own.end()));
    }
}

} // namespace

Shown& Shown::getInstance() {
    static Shown& shown = *new Shown;
    return shown;
}

void Shown::publish(const System* snapshot) {
    const auto next = std::make_shared<Controllers>(answering(snapshot));
    const std::scoped_lock lock(m_mutex);
    // insert never overwrites, so fresh entries stay and old ones only fill in for numbers that
    // are missing.
    next->insert(m_inCache->begin(), m_inCache->end());
    m_inCache = next;
    m_given->insert(next->begin(), next->end());
}

std::shared_ptr<Shown::Controllers> Shown::inCache() const {
    const std::scoped_lock lock(m_mutex);
    return m_inCache;
}

void Shown::give(std::shared_ptr<Controllers> answer) {
    const std::scoped_lock lock(m_mutex);
    m_given = std::move(answer);
}

// Writes m_found without m_mutex, relying on the storage library's guard to let one method run at
// a time.
void Shown::begin(const System* snapshot) { m_found = answering(snapshot); }

bool Shown::isAnother(const Addr& target) const {
    const auto factsIn = [&](const Controllers& controllers) -> const Facts* {
        const auto controller = controllers.find(target.getAdapterID());
        if (controller == controllers.end()) return nullptr;
        const auto place = controller->second.find(target);
        return place == controller->second.end() ? nullptr : &place->second;
    };
    const std::scoped_lock lock(m_mutex);
    const Facts *known = factsIn(*m_given), *found = factsIn(m_found);
    // Only an added fact counts: with {a, b} known, finding {a} gives false and finding {a, c}
    // gives true. A place missing on either side gives false.
    return known && found && !std::ranges::includes(*known, *found);
}

// In the cache's answers, too: clients may read one before the cache follows.
void Shown::finish(const System* snapshot) {
    const Controllers present = answering(snapshot);
    const std::scoped_lock lock(m_mutex);
    // Empties m_found, so a second call without begin changes nothing. After give both pointers
    // may share one map; following the same change twice leaves it as after the first time.
    for (const auto& [number, before] : std::exchange(m_found, {}))
        if (const auto now = present.find(number); now != present.end())
            for (const auto& known : {m_inCache, m_given}) follow((*known)[number], before, now->second);
}
