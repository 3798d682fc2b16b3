// Finding the other end by a derived key.
#include "CIM_Providers/framework/DerivedAssociation.h"

#include "CIM_Providers/values/CommonFunctions.h"

namespace qor::cim::fwf {

namespace {

// Replaces the first mark only, so a key's text can use each mark once. A text without the mark
// stays as it is.
void replace(std::string& text, const std::string& mark, const std::string& value) {
    if (const std::size_t at = text.find(mark); at != std::string::npos) text.replace(at, mark.size(), value);
}

} // namespace

// The path of an end that belongs to a dependent with this identifier.
CIMObjectPath DerivedAssociation::keyedPath(const CIMObjectPath& request, const End& end, const char* keys,
                                            const std::string& value) const {
    // With keys "Name={0},Part={1}", the value "a_b_c" and a dependent cut to Field1, the path
    // gets Name=a_b_c and Part=a. Commas separate the keys and so cannot be part of a text.
    std::vector<std::string> items;
    CommonFunctions::parseTokensWithDelimiter(keys, items, ',');
    Properties bindings;
    for (const std::string& item : items) {
        // Only the first equals sign separates name and text, so the text may contain more of
        // them.
        const std::size_t equals = item.find('=');
        std::string text = item.substr(equals + 1);
        replace(text, "{0}", value);
        // This is the dependent's cut even when the path is one of the antecedent, because the
        // value is always a dependent's identifier.
        replace(text, "{1}", m_dependent.text(value));
        bindings.push_back(property<std::string>(item.substr(0, equals), text, true));
    }
    return {request.getHostName(), request.getNameSpace(), end.cls, std::move(bindings)};
}

void DerivedAssociation::add(const CIMObjectPath& request, const CIMObjectPath& from, const CIMObjectPath& to, const CIMInstance& dependent,
                             Instances& out) const {
    // The class name comes from the row and not from the request; only host and namespace are the
    // request's.
    CIMInstance pair = associationInstance({request.getHostName(), request.getNameSpace(), m_row.cls}, m_antecedent, from, m_dependent, to);
    Properties further;
    // The further properties are drawn from the dependent, which is why callers pass its instance
    // along with the two paths.
    if (m_row.further) m_row.further(dependent, further);
    for (CIMProperty& property : further) pair.addProperty(std::move(property));
    out.push_back(std::move(pair));
}

// Checks a pair instead of searching for it: both references must be there, each must lead to
// exactly one instance, and the antecedent derived from the dependent must be the one in the
// request. Whatever fails, nothing is appended and no error is raised.
void DerivedAssociation::getCIMInstance(const CIMObjectPath& path, Instances& out) {
    const WyxTraceScope lines = operationLines(m_row.cls, "getCIMInstance");
    const auto from = path.getKey<CIMObjectPath>(m_antecedent.role), to = path.getKey<CIMObjectPath>(m_dependent.role);
    if (!from || !to || instancesAt(*from).size() != 1) return;
    const Instances dependent = instancesAt(*to);
    // Null when the dependent is not exactly one instance or lacks the property, and then the pair
    // does not exist.
    const CIMProperty* id = dependent.size() == 1 ? dependent[0].getPropertyByName(m_dependent.property) : nullptr;
    if (id && keyedPath(path, m_antecedent, m_row.antecedentKeys, id->text()) == *from) add(path, *from, *to, dependent[0], out);
}

// A dependent may outlive its antecedent, as a generated setting does its pool.
void DerivedAssociation::enumerateInstances(const CIMObjectPath& path, Instances& out) {
    const WyxTraceScope lines = operationLines(m_row.cls, "enumerateInstances");
    for (const CIMInstance& dependent : instancesOf(m_dependent.cls, "", "")) {
        const CIMProperty* id = dependent.getPropertyByName(m_dependent.property);
        const std::string value = id ? id->text() : "";
        const CIMObjectPath antecedent = keyedPath(path, m_antecedent, m_row.antecedentKeys, value);
        // A derived path says only where the antecedent would be, so it has to be looked up before
        // a pair is made. That is one lookup for each dependent.
        if (instancesAt(antecedent).size() != 1) continue;
        // The reference to the dependent is derived from its identifier too, by the row's
        // dependentKeys, and not taken from the instance's own path.
        add(path, antecedent, keyedPath(path, m_dependent, m_row.dependentKeys, value), dependent, out);
    }
}

void DerivedAssociation::enumerateInstanceNames(const CIMObjectPath& path, Paths& out) {
    const WyxTraceScope lines = operationLines(m_row.cls, "enumerateInstanceNames");
    Instances all;
    enumerateInstances(path, all);
    for (const CIMInstance& instance : all) out.push_back(instance.getPath());
}

void DerivedAssociation::associators(const CIMObjectPath& source, const std::string&, Instances& out, const std::string& role,
                                     const std::string& resultRole, const std::string& resultClass) {
    const WyxTraceScope lines = operationLines(m_row.cls, "associators");
    // The source's class name decides the direction. Anything that is not the antecedent's class
    // is first taken for a dependent, and the next test drops it when it is neither.
    const bool fromAntecedent = source.getClassName() == m_antecedent.cls;
    const End& own = fromAntecedent ? m_antecedent : m_dependent;
    if (source.getClassName() != own.cls || !Walk{source, role, resultRole, resultClass}.allows(m_antecedent, m_dependent)) return;

    const Instances found = instancesAt(source);
    // A source of a fitting class that does not exist is an error, while one of another class or
    // with roles that do not fit just gives an empty answer.
    if (found.empty()) {
        WyxLogMsg(logDebug, "Dependent ObjectPath Corrupted");
        throw CIMException(1, "Mehtod call failed");
    }
    const CIMProperty* id = found[0].getPropertyByName(own.property);
    if (!id) return;
    // From a dependent the way is short: its identifier gives the antecedent's path, and one
    // lookup ends the walk.
    if (!fromAntecedent) {
        for (CIMInstance& antecedent : instancesAt(keyedPath(source, m_antecedent, m_row.antecedentKeys, id->text())))
            out.push_back(std::move(antecedent));
        return;
    }
    // From an antecedent there is no path to derive, so all dependents are read and compared by
    // their cut texts. An antecedent "a" used whole matches a dependent "a_b_c" cut to Field1,
    // since both give "a". The cuts of the two ends must therefore yield the same text for a pair.
    const std::string shared = own.text(id->text());
    for (CIMInstance& dependent : instancesOf(m_dependent.cls, source.getHostName(), source.getNameSpace()))
        if (m_dependent.text(dependent) == shared) out.push_back(std::move(dependent));
}

void DerivedAssociation::associatorNames(const CIMObjectPath& source, const std::string& associationClass, Paths& out,
                                         const std::string& role, const std::string& resultRole, const std::string& resultClass) {
    const WyxTraceScope lines = operationLines(m_row.cls, "associatorNames");
    Instances found;
    // Going through associators keeps the selection and the exception for a source that does not
    // exist the same for names and instances.
    associators(source, associationClass, found, role, resultRole, resultClass);
    for (const CIMInstance& instance : found) out.push_back(instance.getPath());
}

} // namespace qor::cim::fwf
