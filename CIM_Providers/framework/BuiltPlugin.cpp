// Building the instances of a class from raw entries, or all of them at once.
#include "CIM_Providers/framework/BuiltPlugin.h"

#include <algorithm>

#include "CIM_Providers/cache/QorCacheManager.h"

namespace qor::cim::fwf {

namespace {

// One key selects an entry, and the path may say that it belongs to another system.
bool isInSystemOf(const CIMObjectPath& path, const CIMInstance& instance) {
    // An instance without a SystemName key fits every path. A path without one takes the
    // instance's own text, which then equals itself, so only a SystemName that is there and
    // differs turns an instance down.
    const CIMProperty* own = instance.getKeyPropertyByName("SystemName");
    return !own || path.getKey("SystemName").value_or(own->text()) == own->text();
}

} // namespace

// Adds one empty entry whatever the path says, so that the loop in build runs exactly once.
// getCIMInstance compares the row's entries with this function's address to leave out the check of
// the SystemName, so a different function that does the same would not get that treatment.
void oneEntry(const CIMObjectPath&, Instances& raw) { raw.emplace_back(); }

// Properties go over whole, with their names, types and key marks, while Built::copy makes a new
// property under a new name.
void copyAll(const Raw& raw, Built& out) {
    for (const CIMProperty& property : raw.entry().properties()) out.add(property);
}

Instances BuiltPlugin::selected(const CIMObjectPath& path) const {
    Instances raw;
    // A selection of the class's own gets the whole path and none of the rules below: no key
    // check, no error 20 and no line for an empty result.
    if (m_row.entries) {
        m_row.entries(path, raw);
        return raw;
    }
    Properties keys;
    if (!path.keys().empty()) {
        const auto key = std::find_if(path.keys().begin(), path.keys().end(), [&](const auto& k) { return sameName(k.name(), m_row.key); });
        if (key == path.keys().end() && m_row.keyRequired)
            throw CIMException(20, "Key is not proper for  %s getInstance", path.getClassName().c_str());
        // Without the key, or when rawText yields nothing, the text is empty and the selection
        // ends here. It must not go on with empty keys, because those ask the cache for all
        // entries.
        const std::string text = key == path.keys().end() ? "" : m_row.rawText ? m_row.rawText(key->text()) : key->text();
        if (text.empty()) return raw;
        keys = {property<std::string>(m_row.rawKey, text, true)};
    }
    QorCacheManager::getInstance(true).getRepositoryObject(m_row.type, m_row.prefix, keys, raw);
    // Keys are empty here only for a path without keys, since a path with keys has by now left or
    // filled them. That tells which of the two lines fits.
    const char* const line = keys.empty() ? m_row.noEntries.atAll : m_row.noEntries.forKey;
    if (raw.empty() && line) WyxLogMsg(logDebug, "%s", line);
    return raw;
}

void BuiltPlugin::build(const char* operation, const CIMObjectPath& path, Instances& out) const {
    if (m_row.spelling != Spelling::AnyCase && path.getClassName() != m_row.cls) {
        // Leaves before the count below, so a wrong spelling does not log the line for an empty
        // list.
        if (m_row.spelling == Spelling::ExactElseNothing) return;
        WyxLogMsg(logError, "%s:Incorrect Class Name requested", "enumerateInstances");
        throw CIMException(5, "%s :: Incorrect Class Name requested", "enumerateInstances");
    }
    // The caller's list may already hold instances, so emptiness is judged by growth and not by
    // out.empty().
    const std::size_t before = out.size();
    if (m_row.whole) {
        m_row.whole(path, out);
    } else {
        for (const CIMInstance& entry : selected(path)) {
            Built built(path);
            m_row.build(Raw(entry), built);
            out.push_back(built.instance());
        }
    }
    if (out.size() == before) WyxLogMsg(logDebug, "%s :: Empty list returned for class %s", operation, path.getClassName().c_str());
}

void BuiltPlugin::getCIMInstance(const CIMObjectPath& path, Instances& out) {
    const WyxTraceScope lines = operationLines(m_row.lines, "getCIMInstance");
    logged("getCIMInstance", "", [&] {
        // A list of its own keeps instances that fail the test below out of the caller's list.
        Instances all;
        build("getCIMInstance", path, all);
        // Three rules for a get: whole classes compare the full path, a class with oneEntry gives
        // its instance whatever the keys say, and the others have already selected by key and
        // check only the system.
        for (CIMInstance& instance : all)
            if (m_row.whole ? instance.getPath() == path : m_row.entries == oneEntry || isInSystemOf(path, instance))
                out.push_back(std::move(instance));
    });
}

void BuiltPlugin::enumerateInstances(const CIMObjectPath& path, Instances& out) {
    const WyxTraceScope lines = operationLines(m_row.lines, "enumerateInstances");
    logged("enumerateInstances", "", [&] { build("enumerateInstances", path, out); });
}

void BuiltPlugin::enumerateInstanceNames(const CIMObjectPath& path, Paths& out) {
    const WyxTraceScope lines = operationLines(m_row.lines, "enumerateInstanceNames");
    logged("enumerateInstanceNames", ".", [&] {
        // Names cost as much as instances here: each one is built in full and then only its path
        // is kept.
        Instances all;
        build("enumerateInstanceNames", path, all);
        for (const CIMInstance& instance : all) out.push_back(instance.getPath());
    });
}

std::uint32_t BuiltPlugin::invokeMethod(const CIMObjectPath& path, const std::string& method, const CIMMethodParam& in,
                                        CIMMethodParam& out) {
    return forwardMethod(m_row.methods, path, method, in, out);
}

} // namespace qor::cim::fwf
