// Associations with an enumeration of their own.
#include "CIM_Providers/framework/OwnAssociation.h"

namespace qor::cim::fwf {

void OwnAssociation::getCIMInstance(const CIMObjectPath& path, Instances& out) {
    const WyxTraceScope lines = operationLines(m_row.lines, "getCIMInstance");
    logged("getCIMInstance", ".", [&] {
        Instances all;
        enumerateInstances(path, all);
        for (CIMInstance& instance : all)
            if (instance.getPath() == path) out.push_back(std::move(instance));
    });
}

void OwnAssociation::enumerateInstances(const CIMObjectPath& path, Instances& out) {
    const WyxTraceScope lines = operationLines(m_row.lines, "enumerateInstances");
    if (m_row.enumerate) m_row.enumerate(m_row, path, out);
}

void OwnAssociation::enumerateInstanceNames(const CIMObjectPath& path, Paths& out) {
    const WyxTraceScope lines = operationLines(m_row.lines, "enumerateInstanceNames");
    logged("enumerateInstanceNames", ".", [&] {
        Instances all;
        enumerateInstances(path, all);
        for (const CIMInstance& instance : all) out.push_back(instance.getPath());
    });
}

void OwnAssociation::associators(const CIMObjectPath& source, const std::string& associationClass, Instances& out, const std::string& role,
                                 const std::string& resultRole, const std::string& resultClass) {
    if (!m_row.associators)
        return AbstractAssociationProviderPlugin::associators(source, associationClass, out, role, resultRole, resultClass);
    const WyxTraceScope lines = operationLines(m_row.lines, "associators");
    m_row.associators(m_row, {source, role, resultRole, resultClass}, out);
}

} // namespace qor::cim::fwf
