// Associations that build their pairs in a function of their own.
#pragma once

#include "CIM_Providers/framework/AssociationPlugin.h"

namespace qor::cim::fwf {

class OwnAssociation;

struct OwnRow {
    using Plugin = OwnAssociation;

    const char* cls;
    End antecedent, dependent;
    void (*enumerate)(const OwnRow& row, const CIMObjectPath& request, Instances& out) = nullptr; // null: always empty
    void (*associators)(const OwnRow& row, const Walk& walk, Instances& out) = nullptr;           // null: the common walk
    const char* lines = nullptr; // the name in the enter and exit lines, see operationLines
};

class OwnAssociation : public AbstractAssociationProviderPlugin {
public:
    explicit OwnAssociation(const OwnRow& row) : AbstractAssociationProviderPlugin(row.antecedent, row.dependent), m_row(row) {}

    void getCIMInstance(const CIMObjectPath& path, Instances& out) override;
    void enumerateInstances(const CIMObjectPath& path, Instances& out) override;
    void enumerateInstanceNames(const CIMObjectPath& path, Paths& out) override;
    void associators(const CIMObjectPath& source, const std::string& associationClass, Instances& out, const std::string& role,
                     const std::string& resultRole, const std::string& resultClass) override;

private:
    const OwnRow& m_row;
};

} // namespace qor::cim::fwf
