// What all associations have in common: two ends, and the walks from an object to its references and to the objects behind them.
#pragma once

#include <string>

#include "CIM_Providers/framework/Plugin.h"

namespace qor::cim::fwf {

enum class Cut { Whole, Field1, Field2, Field2Field1, Field3 }; // of "a_b_c": all, "a", "b_c", "b", "c"

struct End {
    const char *cls, *role;
    const char* property = ""; // identifies the end's instances for the association
    Cut cut = Cut::Whole;

    std::string text(const CIMInstance& instance) const; // empty when the property is not there
    std::string text(const std::string& value) const;
};

// A request for associators. Empty texts ask for everything.
struct Walk {
    const CIMObjectPath& source;
    const std::string &role, &resultRole, &resultClass;

    // Whether roles and result class fit one of these ends, compared with case; some associations ask for it.
    bool allows(const End& antecedent, const End& dependent) const;
};

class AbstractAssociationProviderPlugin : public AbstractProviderPlugin {
public:
    AbstractAssociationProviderPlugin(const End& antecedent, const End& dependent) : m_antecedent(antecedent), m_dependent(dependent) {}

    std::string getAntecedent() const { return m_antecedent.cls; }
    std::string getDependent() const { return m_dependent.cls; }
    std::string getAntecedentPropertyName() const { return m_antecedent.role; }
    std::string getDependentPropertyName() const { return m_dependent.role; }

    // All are answered from the plugin's own enumerateInstances. getCIMInstance, associators and references replace the list.
    void getCIMInstance(const CIMObjectPath& path, Instances& out) override;
    void enumerateInstanceNames(const CIMObjectPath& path, Paths& out) override;
    void associators(const CIMObjectPath& source, const std::string& associationClass, Instances& out, const std::string& role,
                     const std::string& resultRole, const std::string& resultClass) override;
    void associatorNames(const CIMObjectPath& source, const std::string& associationClass, Paths& out, const std::string& role,
                         const std::string& resultRole, const std::string& resultClass) override;
    void references(const CIMObjectPath& source, const std::string& associationClass, Instances& out, const std::string& role) override;
    void referencesNames(const CIMObjectPath& source, const std::string& associationClass, const std::string& role, Paths& out) override;

protected:
    const End &m_antecedent, &m_dependent;

private:
    Instances associationHelper(const CIMObjectPath& source, const std::string& associationClass, const std::string& role,
                                const std::string& resultRole);
};

// An association instance with host, namespace and class name of the path and the two references as keys.
CIMInstance associationInstance(const CIMObjectPath& path, const End& antecedent, const CIMObjectPath& from, const End& dependent,
                                const CIMObjectPath& to);

// The two ways to the ends of an association.
Instances instancesOf(const std::string& cls, const std::string& host, const std::string& nameSpace);
Instances instancesAt(const CIMObjectPath& path);

} // namespace qor::cim::fwf
