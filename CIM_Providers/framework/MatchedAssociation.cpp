// Pairing the instances of two classes.
#include "CIM_Providers/framework/MatchedAssociation.h"

#include <charconv>

namespace qor::cim::fwf {

namespace {

bool equal(Match match, const std::string& a, const std::string& b) {
    if (match == Match::Always) return true;
    if (match == Match::Text) return !a.empty() && a == b;
    std::uint64_t left = 0, right = 0;
    return std::from_chars(a.data(), a.data() + a.size(), left).ec == std::errc() &&
           std::from_chars(b.data(), b.data() + b.size(), right).ec == std::errc() && left == right;
}

} // namespace

void MatchedAssociation::enumerateInstances(const CIMObjectPath& path, Instances& out) {
    logged([&] { pairEnds(path, out); });
}

void MatchedAssociation::pairEnds(const CIMObjectPath& path, Instances& out) const {
    const Instances antecedents = instancesOf(m_row.antecedent.cls, path.getHostName(), path.getNameSpace());
    const Instances dependents = instancesOf(m_row.dependent.cls, path.getHostName(), path.getNameSpace());
    std::vector<std::string> ids;
    for (const CIMInstance& dependent : dependents) ids.push_back(m_row.dependent.text(dependent));

    for (const CIMInstance& antecedent : antecedents) {
        const std::string id = m_row.antecedent.text(antecedent);
        for (std::size_t i = 0; i < dependents.size(); ++i) {
            Properties further;
            if (!equal(m_row.match, id, ids[i]) || (m_row.also && !m_row.also(antecedent, dependents[i], further))) continue;
            CIMInstance pair = associationInstance(path, m_row.antecedent, antecedent.getPath(), m_row.dependent, dependents[i].getPath());
            for (CIMProperty& property : further) pair.addProperty(std::move(property));
            out.push_back(std::move(pair));
            if (m_row.firstMatchOnly) break;
        }
    }
}

void MatchedAssociation::associatorNames(const CIMObjectPath& source, const std::string& associationClass, Paths& out,
                                         const std::string& role, const std::string& resultRole, const std::string& resultClass) {
    if (m_row.names) return m_row.names({source, role, resultRole, resultClass}, out);
    AbstractAssociationProviderPlugin::associatorNames(source, associationClass, out, role, resultRole, resultClass);
}

} // namespace qor::cim::fwf
