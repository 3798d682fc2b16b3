// The walks that every association answers from its own instances.
#include "CIM_Providers/framework/AssociationPlugin.h"

#include "CIM_Providers/framework/FrameworkFacade.h"
#include "CIM_Providers/values/CommonFunctions.h"

namespace qor::cim::fwf {

namespace {

// Answers the standard questions about an association from the instances that its
// enumerateInstances yields. associationHelper enumerates them and keeps those that refersTo
// accepts for the source and the roles; references returns these, and associators follows their
// other ends to the objects there. The variants for names run the same walks and keep only the
// paths. End and Walk hold the rules by which text is cut from a property and a query is matched
// to the two ends.
void appendPaths(const Instances& instances, Paths& out) {
    for (const CIMInstance& instance : instances) out.push_back(instance.getPath());
}

// The source must be exactly one end. The role is the name of that reference, the result role that of the other one.
bool refersTo(const CIMInstance& association, const CIMObjectPath& source, const std::string& role, const std::string& resultRole) {
    // Both roles must arrive in lower case, as the names of the references are lowered before the
    // comparison; associationHelper sees to that.
    int sources = 0, roles = 0, resultRoles = 0;
    for (const CIMProperty& reference : association.properties()) {
        if (reference.getType() != PDT_REFERENCE) continue;
        const std::string name = CommonFunctions::toLower(reference.name());
        if (const auto path = reference.first<CIMObjectPath>(); path && *path == source) {
            ++sources;
            roles += name == role;
        } else {
            resultRoles += name == resultRole;
        }
    }
    // For references Antecedent=A and Dependent=B, source A with role "antecedent" and result role
    // "dependent" counts 1, 1 and 1 and is kept. With A at both ends, sources is 2 and the
    // association is dropped. An empty role sets no condition.
    return sources == 1 && (role.empty() || roles == 1) && (resultRole.empty() || resultRoles == 1);
}

} // namespace

std::string End::text(const std::string& value) const {
    switch (cut) {
        case Cut::Whole:
            return value;
        case Cut::Field1:
            return CommonFunctions::getStringAt(value, 1);
        case Cut::Field2:
            return CommonFunctions::getStringAt(value, 2);
        case Cut::Field2Field1:
            // Two cuts in a row: the second field of the value is itself split, and its first
            // field is the result.
            return CommonFunctions::getStringAt(CommonFunctions::getStringAt(value, 2), 1);
        case Cut::Field3:
            return CommonFunctions::getStringAt(value, 3);
    }
    // Reached only by a value outside the cases above, so a new kind of cut needs its own case or
    // yields an empty text.
    return "";
}

std::string End::text(const CIMInstance& instance) const {
    const CIMProperty* found = instance.getPropertyByName(property);
    // A missing property gives the same empty text as an empty one, so callers cannot tell them
    // apart here.
    return found ? text(found->text()) : "";
}

bool Walk::allows(const End& antecedent, const End& dependent) const {
    const std::string cls = source.getClassName();
    // Class and role must match at the same end. A source of the antecedent's class with the
    // dependent's role is refused, unless the dependent has that class too.
    const auto from = [&](const End& end) { return cls == end.cls && role == end.role; };
    // Only the end's class is lowered here, so resultClass has to be in lower case already.
    const auto to = [&](const End& end) { return resultRole == end.role && resultClass == CommonFunctions::toLower(end.cls); };
    // An empty role skips the first check. The second applies only when both the result role and
    // the result class are given.
    return (role.empty() || from(antecedent) || from(dependent)) &&
           (resultRole.empty() || resultClass.empty() || to(antecedent) || to(dependent));
}

CIMInstance associationInstance(const CIMObjectPath& path, const End& antecedent, const CIMObjectPath& from, const End& dependent,
                                const CIMObjectPath& to) {
    CIMInstance association;
    association.setPath(path);
    // The roles become the names of the two references, and refersTo later matches a query's role
    // against these names.
    association.addProperty(property<CIMObjectPath>(antecedent.role, from, true));
    association.addProperty(property<CIMObjectPath>(dependent.role, to, true));
    return association;
}

Instances instancesOf(const std::string& cls, const std::string& host, const std::string& nameSpace) {
    Instances found;
    // The braces build a class path in the order host, namespace, class.
    FrameworkFacade::getInstance().enumerateInstances({host, nameSpace, cls}, found);
    return found;
}

Instances instancesAt(const CIMObjectPath& path) {
    Instances found;
    FrameworkFacade::getInstance().getCIMInstance(path, found);
    return found;
}

void AbstractAssociationProviderPlugin::getCIMInstance(const CIMObjectPath& path, Instances& out) {
    logged([&] {
        Instances all;
        enumerateInstances(path, all);
        // There is no direct lookup: every instance is built and those with another path are
        // dropped. An unknown path thus ends in an empty result, not in an error.
        std::erase_if(all, [&](const CIMInstance& instance) { return !(instance.getPath() == path); });
        // Assigned last, so an enumeration that throws leaves the caller's list as it was.
        out = std::move(all);
    });
}

void AbstractAssociationProviderPlugin::enumerateInstanceNames(const CIMObjectPath& path, Paths& out) {
    logged([&] {
        Instances all;
        enumerateInstances(path, all);
        // Appends to the caller's list, whereas getCIMInstance replaces it.
        appendPaths(all, out);
    });
}

Instances AbstractAssociationProviderPlugin::associationHelper(const CIMObjectPath& source, const std::string& associationClass,
                                                               const std::string& role, const std::string& resultRole) {
    Instances all;
    // Host and namespace come from the source, so the associations are sought in the same place as
    // the object.
    logged([&] { enumerateInstances({source.getHostName(), source.getNameSpace(), associationClass}, all); });
    if (all.empty()) WyxLogMsg(logDebug, "No instances for the association class : %s", associationClass.c_str());
    const std::string ownEnd = CommonFunctions::toLower(role), otherEnd = CommonFunctions::toLower(resultRole);
    std::erase_if(all, [&](const CIMInstance& association) { return !refersTo(association, source, ownEnd, otherEnd); });
    return all;
}

void AbstractAssociationProviderPlugin::references(const CIMObjectPath& source, const std::string& associationClass, Instances& out,
                                                   const std::string& role) {
    // The empty result role leaves the other end unrestricted.
    logged([&] { out = associationHelper(source, associationClass, role, ""); });
}

void AbstractAssociationProviderPlugin::referencesNames(const CIMObjectPath& source, const std::string& associationClass,
                                                        const std::string& role, Paths& out) {
    logged([&] {
        Instances found;
        references(source, associationClass, found, role);
        appendPaths(found, out);
    });
}

void AbstractAssociationProviderPlugin::associators(const CIMObjectPath& source, const std::string& associationClass, Instances& out,
                                                    const std::string& role, const std::string& resultRole, const std::string&) {
    logged([&] {
        Instances others;
        for (const CIMInstance& association : associationHelper(source, associationClass, role, resultRole)) {
            for (const CIMProperty& reference : association.properties()) {
                const auto path = reference.first<CIMObjectPath>();
                // The type and the null check come before the path is read. The source's own
                // reference is skipped, which leaves the other end.
                if (reference.getType() != PDT_REFERENCE || !path || *path == source) continue;
                // A path without keys names no object: the product of a controller that does not answer has none.
                Instances found = path->keys().empty() ? Instances() : instancesAt(*path);
                // An end that cannot be read is logged and left out, and the walk goes on with the
                // rest. Of several instances only the first is taken.
                if (found.empty())
                    WyxLogMsg(logError, "%s :: Failed to retrieve instance for object path %s.", "associators", path->toString().c_str());
                else
                    others.push_back(std::move(found[0]));
            }
        }
        // The list is replaced only after the whole walk. Two associations that lead to the same
        // object put it in twice, as nothing removes duplicates.
        out = std::move(others);
    });
}

void AbstractAssociationProviderPlugin::associatorNames(const CIMObjectPath& source, const std::string& associationClass, Paths& out,
                                                        const std::string& role, const std::string& resultRole,
                                                        const std::string& resultClass) {
    logged([&] {
        Instances others;
        // The names come from the instances actually read, so an object that associators could not
        // retrieve is missing here too, and asking for names costs as much as asking for the
        // instances.
        associators(source, associationClass, others, role, resultRole, resultClass);
        if (others.empty()) WyxLogMsg(logDebug, "No instances of association class %s", associationClass.c_str());
        appendPaths(others, out);
    });
}

} // namespace qor::cim::fwf
