// Storing and reading view instances, and renewing them behind the clients' back.
#include "CIM_Providers/cache/QorCacheManager.h"

#include <algorithm>
#include <mutex>
#include <utility>

#include "CIM_Providers/os/WYXLog.h"

using namespace qor::cim::fwf;

namespace {

using Keys = std::vector<CIMProperty>;

// Keeps instances by object type in two repositories, one published and one to build in, each with
// its own lock. A CacheBuild copies the published one into the other and sets this flag, so that
// getInstance(true) leads this thread to the copy while other threads still read the published
// one. publish clears the flag and exchanges the two; a build that ends without it changes nothing
// that clients see. The flag belongs to one thread, so a build must start, fill and end on the
// same one.
thread_local bool building = false; // this thread fills the other repository

// Whole instances compare name, type, key flag and value; views compare type and value.
bool matches(const CIMInstance& stored, const std::string& prefix, const Keys& keys) {
    // With no keys this holds for every instance, which is how a caller asks for all of them.
    return std::all_of(keys.begin(), keys.end(), [&](const CIMProperty& key) {
        if (!prefix.empty()) {
            // The key InstanceID with the prefix SP is looked up as SPInstanceID.
            const CIMProperty* theirs = stored.getPropertyByName(prefix + key.name());
            return theirs && key.subclassEqualsViewclass(*theirs);
        }
        const CIMProperty* theirs = key.isKey ? stored.getKeyPropertyByName(key.name()) : stored.getPropertyByName(key.name());
        return theirs && theirs->equals(key);
    });
}

// Cuts one class out of a stored view: with SP, SPPoolID becomes PoolID, and names that do not
// start with SP drop out. What was marked as a key of the class becomes a key of the result.
CIMInstance view(const CIMInstance& stored, const std::string& prefix) {
    CIMInstance view;
    for (const CIMProperty& property : stored.properties()) {
        if (!property.name().starts_with(prefix)) continue;
        CIMProperty own = property;
        own.setName(property.name().substr(prefix.size()));
        own.isKey = property.isClassKey;
        view.addProperty(std::move(own));
    }
    return view;
}

int missingType(_eQORObjectType type) {
    WyxLogMsg(logError, "QOR_CM_DEVTYPE_NOT_EXIST--Device Type:: %d", static_cast<int>(type));
    return 3;
}

} // namespace

QorCacheManager& QorCacheManager::published() {
    static QorCacheManager& cache = *new QorCacheManager;
    return cache;
}

// False gives the other repository in any case; true gives the published one unless this thread is
// building. Both are allocated once and not destroyed at exit, so threads still running then can
// use them.
QorCacheManager& QorCacheManager::getInstance(bool current) {
    static QorCacheManager& other = *new QorCacheManager;
    return current && !building ? published() : other;
}

QorCacheManager::Instances QorCacheManager::instances(_eQORObjectType type) const {
    const std::shared_lock lock(m_lock);
    const auto found = m_repository.find(type);
    return found == m_repository.end() ? Instances() : found->second;
}

int QorCacheManager::getRepositoryObject(_eQORObjectType type, const std::string& prefix, const Keys& keys,
                                         std::vector<CIMInstance>& out) const {
    std::shared_lock lock(m_lock);
    const auto entry = m_repository.find(type);
    if (entry == m_repository.end()) return missingType(type);
    const Instances all = entry->second;
    // Only pointers were copied under the lock. The stored instances are const, so matching and
    // copying them can go on without it.
    lock.unlock();
    // Only a question for everything starts afresh; with a prefix or keys the results are added to
    // what out already holds.
    if (prefix.empty() && keys.empty()) out.clear();
    for (const auto& stored : all) {
        if (!matches(*stored, prefix, keys)) continue;
        CIMInstance found = prefix.empty() ? *stored : view(*stored, prefix);
        if (prefix.empty() || !found.properties().empty()) out.push_back(std::move(found));
    }
    if (keys.empty() || !out.empty()) return 0;
    WyxLogMsg(logError, "QOR_CM_ENTRY_NOT_EXISTS--%s--Device Type:: %d", prefix.empty() ? "View CLass" : "SubView Class",
              static_cast<int>(type));
    return 1;
}

int QorCacheManager::addObjInstance(_eQORObjectType type, const CIMInstance& instance) {
    const std::unique_lock lock(m_lock);
    Instances& all = m_repository[type];
    if (std::any_of(all.begin(), all.end(), [&](const auto& stored) { return matches(*stored, "", instance.keys()); })) {
        WyxLogMsg(logError, "QOR_CM_ENTRY_ALREADY_EXIST--Device Type:: %d", static_cast<int>(type));
        return 2;
    }
    all.push_back(std::make_shared<const CIMInstance>(instance));
    return 0;
}

int QorCacheManager::deleteObjectInstance(_eQORObjectType type, const Keys& keys) {
    const std::unique_lock lock(m_lock);
    const auto entry = m_repository.find(type);
    if (entry == m_repository.end()) return missingType(type);
    Instances& all = entry->second;
    const auto found = std::ranges::find_if(all, [&](const auto& stored) { return matches(*stored, "", keys); });
    // Without keys the whole type goes. With keys only the first match goes, and the type too once
    // its list is empty, so that a later read of it returns 3.
    if (!keys.empty() && !all.empty()) {
        if (found == all.end()) {
            WyxLogMsg(logError, "QOR_CM_ENTRY_NOT_EXISTS--Device Type:: %d", static_cast<int>(type));
            return 1;
        }
        all.erase(found);
    }
    if (keys.empty() || all.empty()) m_repository.erase(entry);
    return 0;
}

int QorCacheManager::modifyObjectInstance(_eQORObjectType type, const Keys& keys, const Keys& newValues) {
    const std::unique_lock lock(m_lock);
    const auto entry = m_repository.find(type);
    if (entry == m_repository.end()) return missingType(type);
    bool found = entry->second.empty();
    for (auto& stored : entry->second) {
        if (!matches(*stored, "", keys)) continue;
        found = true;
        // Works on a copy, as readers may hold the stored instance. If a property is not found the
        // copy is dropped, so no instance is left half changed.
        CIMInstance changed = *stored;
        for (const CIMProperty& value : newValues) {
            CIMProperty* own = changed.getPropertyByName(value.name());
            if (!own) {
                WyxLogMsg(logError, "QOR_CM_ENTRY_NOT_EXISTS mod prop not found");
                return 1;
            }
            own->setPropValue(own->getType(), value);
        }
        stored = std::make_shared<const CIMInstance>(std::move(changed));
    }
    if (found) return 0;
    WyxLogMsg(logError, "QOR_CM_ENTRY_NOT_EXISTS Key don't matched");
    return 1;
}

int QorCacheManager::swapObjectInstance(_eQORObjectType type, std::vector<CIMInstance>& instances) {
    const WyxTraceScope trace("swapObjectInstance", "ENTER::", "EXIT::");
    Instances replacement;
    for (const CIMInstance& instance : instances) replacement.push_back(std::make_shared<const CIMInstance>(instance));
    const std::unique_lock lock(m_lock);
    const auto [entry, added] = m_repository.try_emplace(type);
    entry->second.swap(replacement);
    // After the swap replacement holds the old list, which goes back to the caller. For a new type
    // there is none, and the caller's list stays as it was.
    if (added) return 0;
    instances.clear();
    for (const auto& old : replacement) instances.push_back(*old);
    return 0;
}

int QorCacheManager::flushCache() {
    const WyxTraceScope trace("flushCache", "ENTER::", "EXIT::");
    const std::unique_lock lock(m_lock);
    m_repository.clear();
    return 0;
}

void QorCacheManager::copyNewCachetoOldCache() {
    QorCacheManager &published = getInstance(true), &other = getInstance(false);
    std::shared_lock reading(published.m_lock);
    auto copy = published.m_repository;
    reading.unlock();
    const std::unique_lock lock(other.m_lock);
    other.m_repository.swap(copy);
}

// The copy must come before the flag: with the flag set, getInstance(true) would give the other
// repository, which would then be copied onto itself.
CacheBuild::CacheBuild() {
    QorCacheManager::copyNewCachetoOldCache();
    building = true;
}

CacheBuild::~CacheBuild() { building = false; }

// The repositories change places in three steps: whoever holds the lock of one takes no other.
void CacheBuild::publish() {
    building = false;
    QorCacheManager &published = QorCacheManager::published(), &built = QorCacheManager::getInstance(false);
    const auto exchange = [](QorCacheManager& cache, auto& repository) {
        const std::unique_lock lock(cache.m_lock);
        cache.m_repository.swap(repository);
    };
    // With P published and B built, the first exchange takes B out, the second puts B in and takes
    // P, and the third leaves P in the built one. Readers of the published repository see P or B,
    // not an empty one in between.
    decltype(built.m_repository) travelling;
    exchange(built, travelling);
    exchange(published, travelling);
    exchange(built, travelling);
}
