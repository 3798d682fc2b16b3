// A class with given instances. Registered under the end classes of an association it stands in for cache and controllers.
#pragma once

#include <memory>

#include "CIM_Providers/framework/PluginsManager.h"

namespace qor::cim::fwf {

// Serves a constant list of instances as a plugin, so that a test decides what the end class of an
// association contains. Names and lookups are both derived from the instances after these were
// placed under the requested path. The helpers below build such instances from properties and turn
// results into one text, which a test can compare in a single step.
class FixedPlugin : public AbstractProviderPlugin {
public:
    explicit FixedPlugin(Instances instances) : m_instances(std::move(instances)) {}

    void getCIMInstance(const CIMObjectPath& path, Instances& out) override {
        // The loop variable is a copy because setPath changes the instance and the list is const.
        for (CIMInstance instance : m_instances) {
            instance.setPath(path);
            // The path now carries the keys of the instance itself, so it equals the request just
            // when the requested keys match.
            if (instance.getPath() == path) out.push_back(instance);
        }
    }
    void enumerateInstances(const CIMObjectPath& path, Instances& out) override {
        for (CIMInstance instance : m_instances) {
            instance.setPath(path);
            out.push_back(instance);
        }
    }
    void enumerateInstanceNames(const CIMObjectPath& path, Paths& out) override {
        Instances all;
        enumerateInstances(path, all);
        for (const CIMInstance& instance : all) out.push_back(instance.getPath());
    }

private:
    const Instances m_instances;
};

inline CIMInstance instance(const Properties& properties) {
    CIMInstance made;
    for (const CIMProperty& property : properties) made.addProperty(property);
    return made;
}

// The last argument makes the property a key, so its value becomes part of the path of its
// instance.
inline CIMProperty key(const char* name, const char* text) { return property<std::string>(name, text, true); }

// "Name=text" of every property; references as "role->identifying keys", each instance a line.
inline std::string text(const CIMInstance& shown) {
    std::string all;
    for (const CIMProperty& property : shown.properties()) {
        all += (all.empty() ? "" : " ") + property.name();
        if (const auto path = property.first<CIMObjectPath>()) {
            all += "->" + path->getClassName();
            // The first key is told by its address, which needs keys() to give the same list at
            // each call. Two keys a and b print as Class.a,b.
            for (const CIMProperty& key : path->keys()) all += (&key == &path->keys().front() ? "." : ",") + key.text();
        } else {
            all += "=" + property.text();
        }
    }
    return all;
}

inline std::string text(const Instances& shown) {
    std::string all;
    for (const CIMInstance& instance : shown) all += text(instance) + "\n";
    return all;
}

} // namespace qor::cim::fwf
