// Associations that pair the instances of two classes by comparing a property of each.
#pragma once

#include "CIM_Providers/framework/AssociationPlugin.h"

namespace qor::cim::fwf {

class MatchedAssociation;

enum class Match { Text, Number, Always }; // Text: both non-empty and equal

struct MatchedRow {
    using Plugin = MatchedAssociation;

    const char* cls;
    End antecedent, dependent;
    Match match = Match::Text;
    bool firstMatchOnly = false; // of the dependents of one antecedent
    // Runs after the comparison; may refuse the pair and add further properties.
    bool (*also)(const CIMInstance& antecedent, const CIMInstance& dependent, Properties& further) = nullptr;
    void (*names)(const Walk& walk, Paths& out) = nullptr; // an associatorNames of the class's own
};

class MatchedAssociation : public AbstractAssociationProviderPlugin {
public:
    explicit MatchedAssociation(const MatchedRow& row) : AbstractAssociationProviderPlugin(row.antecedent, row.dependent), m_row(row) {}

    void enumerateInstances(const CIMObjectPath& path, Instances& out) override;
    void associatorNames(const CIMObjectPath& source, const std::string& associationClass, Paths& out, const std::string& role,
                         const std::string& resultRole, const std::string& resultClass) override;

private:
    void pairEnds(const CIMObjectPath& path, Instances& out) const;

    const MatchedRow& m_row;
};

} // namespace qor::cim::fwf
