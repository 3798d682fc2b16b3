// CIM classes whose instances lie in the instance cache ready to be served.
#pragma once

#include <span>

#include "CIM_Providers/events/QorRIRPluginRegManager.h"
#include "CIM_Providers/framework/MethodForward.h"
#include "CIM_Providers/framework/Plugin.h"

namespace qor::cim::fwf {

class CachedPlugin;

enum class Modify { Refused, Accepted, Sent }; // Accepted: what changes nothing

struct CachedRow {
    using Plugin = CachedPlugin;

    const char* cls;
    _eQORObjectType type;
    const char* prefix = ""; // of the class's properties in the view; empty: the class is the whole view
    Modify modify = Modify::Refused;
    const char *key = nullptr, *viewKey = nullptr; // ModifyInstance: "Name" goes as "CSName"; null: keys go unchanged
    std::span<const MethodRule> methods = {};

    // Lifecycle indications.
    const char* eventClass = nullptr;                                            // null: none
    bool (*eventKeys)(const Properties& event, Properties& keys) = nullptr;      // null: the class keys are the event keys
    void (*received)(_eQOREventType event, const Properties& changed) = nullptr; // called first, whatever comes of the indication
};

class CachedPlugin : public AbstractProviderPlugin, public EventObserver {
public:
    explicit CachedPlugin(const CachedRow& row) : m_row(row) {}
    const CachedRow& row() const { return m_row; }

    void getCIMInstance(const CIMObjectPath& path, Instances& out) override;
    void enumerateInstances(const CIMObjectPath& path, Instances& out) override;
    void enumerateInstanceNames(const CIMObjectPath& path, Paths& out) override;
    void modifyInstance(const CIMObjectPath& path, const CIMInstance& instance, const std::vector<std::string>& properties) override;
    std::uint32_t invokeMethod(const CIMObjectPath& path, const std::string& method, const CIMMethodParam& in,
                               CIMMethodParam& out) override;
    void EventNotify(_eQORObjectType type, _eQOREventType event, const std::string& time, const Properties& keys,
                     const Properties& changed) override;

private:
    const CachedRow& m_row;
};

} // namespace qor::cim::fwf
