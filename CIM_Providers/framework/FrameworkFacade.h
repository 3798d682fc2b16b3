// The door between the adapter and the plugins: finds the plugin of a request, and carries indications back.
#pragma once

#include <string>
#include <vector>

#include "CIM_Providers/events/EventDelivery.h"
#include "CIM_Providers/framework/Plugin.h"

namespace qor::cim::fwf {

class FrameworkFacade : public EventDelivery {
public:
    static FrameworkFacade& getInstance(); // never destroyed

    // A class without a plugin gives nothing, and refuses changes and methods with CIMException 7.
    void getCIMInstance(const CIMObjectPath& path, Instances& out);
    void enumerateInstances(const CIMObjectPath& path, Instances& out);
    void enumerateInstanceNames(const CIMObjectPath& path, Paths& out);
    void modifyInstance(const CIMObjectPath& path, const CIMInstance& instance, const std::vector<std::string>& properties);
    void createInstance(const CIMObjectPath& path, const CIMInstance& instance);
    void deleteInstance(const CIMObjectPath& path);
    std::uint32_t invokeMethod(const CIMObjectPath& path, const std::string& method, const CIMMethodParam& in, CIMMethodParam& out);

    // These ask the plugin of the association class.
    void associators(const CIMObjectPath& source, const std::string& associationClass, Instances& out, const std::string& role,
                     const std::string& resultRole, const std::string& resultClass);
    void associatorsNames(const CIMObjectPath& source, const std::string& associationClass, Paths& out, const std::string& role,
                          const std::string& resultRole, const std::string& resultClass);
    void references(const CIMObjectPath& source, const std::string& associationClass, const std::string& role, Instances& out);
    void referencesNames(const CIMObjectPath& source, const std::string& associationClass, const std::string& role, Paths& out);

    // Both names stay as they are when the class is no association.
    void getAntecedentAndDependentNames(const std::string& associationClass, std::string& antecedent, std::string& dependent) const;

private:
    FrameworkFacade();
};

} // namespace qor::cim::fwf
