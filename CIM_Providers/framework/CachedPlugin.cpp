// Reading the instance cache, changing settings through it, and telling subscribers of changes in it.
#include "CIM_Providers/framework/CachedPlugin.h"

#include <mutex>
#include <optional>

#include "CIM_Providers/cache/QorCacheManager.h"
#include "CIM_Providers/events/Indications.h"
#include "CIM_Providers/framework/FrameworkFacade.h"
#include "CIM_Providers/framework/Routines.h"
#include "CIM_Providers/monitor/StorlibGuard.h"
#include "CIM_Providers/os/WYXSystem.h"

namespace qor::cim::fwf {

namespace {

void logEmpty(const char* operation, const CIMObjectPath& path) {
    WyxLogMsg(logDebug, "%s :: Empty list returned for class %s", operation, path.getClassName().c_str());
}

// The keys under which the view knows the object of this path; nothing when the class or the path does not tell them.
std::optional<Properties> getViewClassKeys(const CachedRow& row, const CIMObjectPath& path) {
    // Nothing as a result makes modifyInstance answer with error 7, so a row that refuses changes
    // never gets as far as reading the cache.
    if (row.modify == Modify::Refused) return std::nullopt;
    if (!row.key) return path.keys();
    const auto key = path.getKey(row.key);
    if (!key) return std::nullopt;
    // With key "Name" and viewKey "CSName", a path with Name=x gives the single key CSName=x.
    // Other keys of the path are dropped.
    return Properties{property<std::string>(row.viewKey, *key, true)};
}

} // namespace

void CachedPlugin::getCIMInstance(const CIMObjectPath& path, Instances& out) {
    Instances found;
    QorCacheManager::getInstance(true).getRepositoryObject(m_row.type, m_row.prefix, path.keys(), found);
    const std::string cls = path.getClassName();
    // An object that is not found is no error: the line is logged, out stays as it was, and the
    // caller sees an empty answer.
    if (found.empty()) return logEmpty("getCIMInstance", path);
    // The keys are handed to the cache as they came, so they may be too few to single out one
    // object. Picking the first would answer for an arbitrary one.
    if (found.size() > 1) {
        WyxLogMsg(logDebug, "%s :: more than one instances returned for class %s", "getCIMInstance", cls.c_str());
        throw CIMException(20, "Key is not proper for  %s getInstance", cls.c_str());
    }
    found[0].setPath(path);
    out.push_back(std::move(found[0]));
}

void CachedPlugin::enumerateInstances(const CIMObjectPath& path, Instances& out) {
    std::unique_lock(storlibGuard).unlock(); // a build that is running ends first, so that its news are listed
    // Listing jobs has an effect beyond this call: the flag is static, so it is switched off for
    // the whole process and not just for this plugin.
    if (m_row.type == QOR_JOB) IndicationBuffer::enableQorEventBuffer = false;

    Instances found;
    QorCacheManager::getInstance(true).getRepositoryObject(m_row.type, m_row.prefix, path.keys(), found);
    if (found.empty()) logEmpty("enumerateInstances", path);
    for (CIMInstance& instance : found) {
        instance.setPath(path);
        out.push_back(std::move(instance));
    }
}

void CachedPlugin::enumerateInstanceNames(const CIMObjectPath& path, Paths& out) {
    Instances found;
    QorCacheManager::getInstance(true).getRepositoryObject(m_row.type, m_row.prefix, path.keys(), found);
    if (found.empty()) logEmpty("enumerateInstanceNames", path);
    for (CIMInstance& instance : found) {
        // The path is set before it is read back, so that the names carry the host, namespace and
        // class name of the request.
        instance.setPath(path);
        out.push_back(instance.getPath());
    }
}

// Works in two steps: first it gathers the wanted values under the view's names and notes whether
// a property that is no setting would change, then it sends them and judges the result. Refusals
// in the first step come before anything is sent, so they leave the object untouched.
void CachedPlugin::modifyInstance(const CIMObjectPath& path, const CIMInstance& instance, const std::vector<std::string>& properties) {
    const std::string cls = path.getClassName();
    std::optional<Properties> keys = getViewClassKeys(m_row, path);
    if (!keys) {
        WyxLogMsg(logError, "%s :: %s Modify Not supported", "modifyInstance", cls.c_str());
        throw CIMException(7, " :: Not supported");
    }
    // Read with the path's own keys and not with the translated ones, because this is the class's
    // view of the object. It serves only for spelling and comparison and may stay empty, in which
    // case nothing counts as shown.
    Instances known;
    QorCacheManager::getInstance(true).getRepositoryObject(m_row.type, m_row.prefix, path.keys(), known);
    // Clients send back all that they have read, and keys and what has no value come without one.
    Properties changes;
    bool fixedDiffers = false;
    for (const std::string& name : properties) {
        const CIMProperty *wanted = instance.getPropertyByName(name), *shown = known.empty() ? nullptr : known[0].getPropertyByName(name);
        // A property without a wanted value is passed over when the cache shows none either, or
        // when it is a key.
        if (!wanted && (!shown || shown->isKey)) continue;
        // What remains is a request to clear a property that has a value, and that is refused.
        if (!wanted) throw CIMException(7, " :: Not supported");
        changes.push_back(*wanted);
        // With prefix "CS", a request for "name" that the cache shows as "Name" goes out as
        // "CSName". The renaming must come before isSetting, which is asked about the view's name.
        changes.back().setName(m_row.prefix + (shown ? shown->name() : name)); // as the view spells it
        // Settings are left to the routine. Anything else counts as a difference when the cache
        // does not show it or shows another value. The comparison uses the property as it was
        // sent, because the shown one has no prefix added either.
        if (!Routines::isSetting(m_row.type, changes.back().name())) fixedDiffers |= !shown || !wanted->subclassEqualsViewclass(*shown);
    }
    // When all that was named has been passed over, the request succeeds without calling the
    // routine.
    if (changes.empty()) return;
    // Accepted never reaches the routine. It takes the result of one that does not support the
    // change, and so shares the rule below.
    const auto result = m_row.modify == Modify::Sent ? Routines::modifyInstance(m_row.type, *keys, changes) : FSAIF_NOT_SUPPORTED;
    // Not supported is an error only if a fixed property would have changed. A client that sends
    // back what it has read, with the fixed values unchanged, therefore succeeds.
    if (result == FSAIF_NOT_SUPPORTED) {
        if (fixedDiffers) throw CIMException(7, " :: Not supported");
    } else if (result != 0) {
        WyxLogMsg(logError, "%s :: modifyInstance failed on %s with error %d", "modifyInstance", cls.c_str(), static_cast<int>(result));
        throw CIMException(1, "Modify Instance Failed");
    }
}

std::uint32_t CachedPlugin::invokeMethod(const CIMObjectPath& path, const std::string& method, const CIMMethodParam& in,
                                         CIMMethodParam& out) {
    return forwardMethod(m_row.methods, path, method, in, out);
}

// Turns a change in the cache into a lifecycle indication. Each reason for not sending one is
// logged and ends the call; none of them throws, so the notifier does not learn of it.
void CachedPlugin::EventNotify(_eQORObjectType type, _eQOREventType event, const std::string&, const Properties& keys,
                               const Properties& changed) {
    if (m_row.received)
        m_row.received(event, changed);
    else
        WyxLogMsg(logDebug, "Indication received");
    if (!m_row.eventClass) return void(WyxLogMsg(logDebug, "getConcreteClassName: Method Not Defined"));
    if (keys.empty()) return void(WyxLogMsg(logDebug, "ViewClass Key corrupted"));
    Properties classKeys = keys;
    // The row's function writes into an emptied list, so the class keys are only those that it
    // adds. When it returns false, the indication is dropped.
    if (m_row.eventKeys) {
        classKeys.clear();
        if (!m_row.eventKeys(keys, classKeys)) return void(WyxLogMsg(logDebug, "Failed to extract key Properties"));
    }

    const std::string host = hostName().value_or("");
    constexpr const char* classes[] = {"CIM_InstCreation", "CIM_InstDeletion", "CIM_InstModification"};
    // The number of the event picks the name, so the order of the array must follow the values of
    // _eQOREventType, and an event beyond the three has no entry.
    const char* const cls = classes[event];
    const CIMObjectPath source(host, smiNameSpace, m_row.eventClass, classKeys);
    CIMInstance indication;
    indication.setPath({host, smiNameSpace, cls});
    // For a deletion no SourceInstance is looked up. Subscribers then know the object only by its
    // model path and host.
    if (event != QOR_DELETED) {
        // With a prefix the cache wants the keys under their names in the class.
        const std::string prefix = m_row.prefix;
        Instances found;
        QorCacheManager::getInstance(true).getRepositoryObject(type, prefix, prefix.empty() ? keys : classKeys, found);
        // The object may have left the cache since the event. A creation or modification without
        // its instance is not sent.
        if (found.empty()) return void(WyxLogMsg(logDebug, "Empty instance vector"));
        // Set before the instance goes into the property, so that the embedded instance and
        // SourceInstanceModelPath name the same object.
        found[0].setPath(source);
        indication.addProperty(property<CIMInstance>("SourceInstance", found[0]));
    }
    indication.addProperty(property<std::string>("SourceInstanceModelPath", source.toString()));
    indication.addProperty(property<std::string>("SourceInstanceHost", host));
    indication.addProperty(property<std::uint16_t>("PerceivedSeverity", 6));
    if (FrameworkFacade::getInstance().notify(indication))
        WyxLogMsg(logDebug, "Successfully Delivered Indication of classname = %s", cls);
    else
        WyxLogMsg(logError, "Failed To Deliver Indication of classname = %s", cls);
}

} // namespace qor::cim::fwf
