// Associations whose antecedent is found by a key made of the dependent's identifier, without a walk over all pairs.
#pragma once

#include "CIM_Providers/framework/AssociationPlugin.h"

namespace qor::cim::fwf {

class DerivedAssociation;

// Two ends belong together when their properties, each cut as its end says, are equal. A key template is a list such as
// "Name=qorController_{1},CreationClassName=QOR_ControllerComputerSystem": {0} is the whole property of the dependent, {1} its cut.
struct DerivedRow {
    using Plugin = DerivedAssociation;

    const char* cls;
    End antecedent, dependent;
    const char *antecedentKeys, *dependentKeys;
    void (*further)(const CIMInstance& dependent, Properties& further) = nullptr;
};

// Class names, roles and key names are compared with case. A get gives the request's own references when these ends belong together.
class DerivedAssociation : public AbstractAssociationProviderPlugin {
public:
    explicit DerivedAssociation(const DerivedRow& row) : AbstractAssociationProviderPlugin(row.antecedent, row.dependent), m_row(row) {}

    void getCIMInstance(const CIMObjectPath& path, Instances& out) override;
    void enumerateInstances(const CIMObjectPath& path, Instances& out) override;
    void enumerateInstanceNames(const CIMObjectPath& path, Paths& out) override;
    void associators(const CIMObjectPath& source, const std::string& associationClass, Instances& out, const std::string& role,
                     const std::string& resultRole, const std::string& resultClass) override;
    void associatorNames(const CIMObjectPath& source, const std::string& associationClass, Paths& out, const std::string& role,
                         const std::string& resultRole, const std::string& resultClass) override;

private:
    CIMObjectPath keyedPath(const CIMObjectPath& request, const End& end, const char* keys, const std::string& value) const;
    void add(const CIMObjectPath& request, const CIMObjectPath& from, const CIMObjectPath& to, const CIMInstance& dependent,
             Instances& out) const;

    const DerivedRow& m_row;
};

} // namespace qor::cim::fwf
