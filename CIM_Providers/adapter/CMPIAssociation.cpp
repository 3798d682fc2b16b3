// Requests that start at one object and follow its associations: which association classes concern it, and what they lead to.
#include <algorithm>
#include <type_traits>

#include "CIM_Providers/adapter/CMPIAdapter.h"
#include "CIM_Providers/adapter/CMPIHelper.h"
#include "CIM_Providers/framework/FrameworkFacade.h"
#include "CIM_Providers/framework/PluginsManager.h"
#include "CIM_Providers/values/CommonFunctions.h"

namespace qor::cim::adap::cmpi {

using namespace fwf;

namespace {

// Finds what a source object is associated with, or which associations refer to it, and returns
// instances or paths through the adapter. CMPIHelper::GetAssociationClasses() first picks the
// registered associations that may matter; each of these is then tested against the source, the
// framework is asked, and the answers are gathered in one list. Class names decide most tests:
// "CIM_" marks a generic class, for which the broker is asked about inheritance, and "QOR_" marks
// one of the provider's own. The tests are case-sensitive, so they must see names before these are
// put in lower case.
bool contains(const std::string& text, const char* part) { return text.find(part) != std::string::npos; }
// Filters of a request may be null, and a std::string must not be built from null. The rest of the
// code then has to test only for empty.
std::string given(const char* text) { return text ? text : ""; }

// Class names at the two ends of an association. They start empty, so an end that the lookup does
// not fill in can be recognised as unknown.
struct Ends {
    std::string antecedent, dependent;
};

Ends endsOf(const std::string& association) {
    Ends ends;
    FrameworkFacade::getInstance().getAntecedentAndDependentNames(association, ends.antecedent, ends.dependent);
    return ends;
}

// Whether objects of the source's class stand at this end. The provider's own end classes are compared by name alone.
bool standsAt(const CIMObjectPath& source, const std::string& end, const CMPIBroker* broker) {
    // The exact comparison comes first, which spares the broker call for a direct match.
    return source.getClassName() == end ||
           (contains(end, "CIM_") && CMPIHelper::classIsA(source.getNameSpace(), source.getClassName(), end, broker));
}

// An association with one generic end is asked about the whole family of both.
bool isAssociatedWithObjPath(const CIMObjectPath& source, const std::string& association, const CMPIBroker* broker) {
    const Ends ends = endsOf(association);
    // An association with an unknown end counts as unrelated here, whereas leadsTo() lets it
    // through.
    if (ends.antecedent.empty() || ends.dependent.empty()) return false;
    const std::string cls = source.getClassName();
    if (cls == ends.antecedent || cls == ends.dependent) return true;
    // Two ends of the provider's own can match by name only, and that has just failed, so the
    // broker need not be asked.
    if (!contains(ends.antecedent, "CIM_") && !contains(ends.dependent, "CIM_")) return false;
    return CMPIHelper::classIsA(source.getNameSpace(), cls, ends.antecedent, broker) ||
           CMPIHelper::classIsA(source.getNameSpace(), cls, ends.dependent, broker);
}

// Whether the association leads from the source to objects of the result class, which becomes the one that the association is
// asked for. An empty one asks for everything.
bool leadsTo(const CIMObjectPath& source, const std::string& association, std::string& resultClass, const CMPIBroker* broker) {
    const Ends ends = endsOf(association);
    if (ends.antecedent.empty()) WyxLogMsg(logError, "%s: Failed to get plugin for association class", "GetAssociationObjects");
    // Without both ends or without a result class there is nothing to compare, so the association
    // is asked anyway. The result class then stays as the client wrote it, and the caller still
    // filters by it if it is not empty.
    if (ends.antecedent.empty() || ends.dependent.empty() || resultClass.empty()) return true;
    // If the source fits both ends, it is taken as the antecedent and the dependent is the end to
    // reach.
    const bool isAntecedent = standsAt(source, ends.antecedent, broker);
    if (!isAntecedent && !standsAt(source, ends.dependent, broker)) return false;
    const std::string& otherEnd = isAntecedent ? ends.dependent : ends.antecedent;
    // Inheritance is tested from the narrower class to the wider one, and either side can be the
    // wider. If the client asks for QOR_Disk and the end is CIM_Device, the end is wider; if it
    // asks for CIM_Device and the end is QOR_Disk, the client's class is.
    const bool isEndWider = contains(resultClass, "QOR_") && contains(otherEnd, "CIM_");
    const std::string &wider = isEndWider ? otherEnd : resultClass, &narrower = isEndWider ? resultClass : otherEnd;
    if (!CMPIHelper::classIsA(smiNameSpace, narrower, wider, broker)) return false;
    // The more specific name is kept when the wider class is generic: both cases of QOR_Disk and
    // CIM_Device give "qor_disk". If the wider class is not generic, it is the client's own class
    // and stays, in lower case. One of the two references is resultClass itself, so neither should
    // be read after this assignment.
    resultClass = CommonFunctions::toLower(contains(wider, "CIM_") ? narrower : wider);
    return true;
}

// The keys are converted too, because the associations of one particular object are wanted. A path
// without a class name ends the request with code 24, which becomes a general failure in the
// status.
CIMObjectPath sourceOf(const CMPIObjectPath* path, const char* operation, const char* failure) {
    CIMObjectPath source = CMPIHelper::CMPIObjectPathToFrameworkObjectPath(path, true);
    if (!source.getClassName().empty()) return source;
    WyxLogMsg(logError, "%s: %s", operation, failure);
    throw CIMException(24, "Failed to convert CMPI ObjectPath to CIM ObjectPath");
}

// Only a word for the log lines; the choice of the framework call is made separately by type.
template <class Object>
constexpr const char* kind = std::is_same_v<Object, CIMInstance> ? "Instances" : "ObjPaths";

// Moves the objects out of found, so their contents must not be used afterwards. Callers filter
// and log before they append.
template <class Object>
void append(std::vector<Object>& all, std::vector<Object>& found) {
    std::move(found.begin(), found.end(), std::back_inserter(all));
}

// Asks in the namespace of the object's own path, not in that of the source.
bool isA(const CIMObjectPath& path, const std::string& cls, const CMPIBroker* broker) {
    return CMPIHelper::classIsA(path.getNameSpace(), path.getClassName(), cls, broker);
}
// Lets the same filter in GetAssociationObjects() work on instances and on paths.
bool isA(const CIMInstance& instance, const std::string& cls, const CMPIBroker* broker) { return isA(instance.getPath(), cls, broker); }

// Everything that the source is associated with: instances or their paths.
template <class Object>
std::vector<Object> GetAssociationObjects(const CMPIBroker* broker, const CMPIObjectPath* path, const char* associationClass,
                                          const char* resultClass, const std::string& role, const std::string& resultRole) {
    constexpr char name[] = "GetAssociationObjects";
    const CIMObjectPath source = sourceOf(path, name, "Failed to convert CMPI to CIM ObjectPath");
    WyxLogMsg(logInfo, "%s: From:%s To:%s Tru:%s, assocRole = %s, ResultRole= %s", name, source.getClassName().c_str(),
              given(resultClass).c_str(), given(associationClass).c_str(), role.c_str(), resultRole.c_str());
    const std::vector<std::string> associations = CMPIHelper::GetAssociationClasses(source, associationClass, broker);
    WyxLogMsg(logError, "%s: Found %d Association classes", name, static_cast<int>(associations.size()));

    FrameworkFacade& facade = FrameworkFacade::getInstance();
    std::vector<Object> all;
    for (const std::string& association : associations) {
        // Must be copied anew for each association, because leadsTo() may replace it with a class
        // that fits only the current one.
        std::string wanted = given(resultClass);
        if (!leadsTo(source, association, wanted, broker)) continue;
        std::vector<Object> found;
        // The choice has to be made at compile time, since each framework call takes a list of its
        // own element type.
        if constexpr (std::is_same_v<Object, CIMInstance>)
            facade.associators(source, association, found, role, resultRole, wanted);
        else
            facade.associatorsNames(source, association, found, role, resultRole, wanted);
        // Narrows the framework's answer to the wanted class or classes derived from it. An object
        // whose class the broker cannot confirm is dropped, as classIsA() answers no on failure.
        if (!wanted.empty()) std::erase_if(found, [&](const Object& object) { return !isA(object, wanted, broker); });
        WyxLogMsg(logError, "%s: Fetched %d %s for Association class: %s", name, static_cast<int>(found.size()), kind<Object>,
                  association.c_str());
        // Nothing removes duplicates, so an object reached through two associations appears twice.
        append(all, found);
    }
    WyxLogMsg(logDebug, "%s: GetAssociationObjects() Returning %d %s", name, static_cast<int>(all.size()),
              std::is_same_v<Object, CIMInstance> ? "Instances" : "objectPaths");
    return all;
}

// The associations that refer to the source: instances or their paths.
template <class Object>
std::vector<Object> GetReferenceObjects(const CMPIBroker* broker, const CMPIObjectPath* path, const char* associationClass,
                                        const std::string& role) {
    constexpr char name[] = "GetReferenceObjects";
    // Null and empty both mean that the client named no association class.
    const bool any = given(associationClass).empty();
    const CIMObjectPath source = sourceOf(path, name, "Failed to convert CMPI ObjectPath to CIM ObjectPath");
    WyxLogMsg(logInfo, "%s: From: %s, Thru: %s, Role: %s", name, source.getClassName().c_str(), given(associationClass).c_str(),
              role.c_str());
    if (any) WyxLogMsg(logInfo, "%s: AssocClass is Empty, hence looking into all Association classes", name);
    const std::vector<std::string> associations = CMPIHelper::GetAssociationClasses(source, associationClass, broker);
    WyxLogMsg(logInfo, "%s: Found %d Association classes", name, static_cast<int>(associations.size()));

    FrameworkFacade& facade = FrameworkFacade::getInstance();
    std::vector<Object> all;
    for (std::size_t i = 0; i < associations.size(); ++i) {
        const std::string& association = associations[i];
        // When a class is named, GetAssociationClasses() selects by that name without looking at
        // the source, so the ends have to be checked here. Otherwise the same check has already
        // been made there and a second round of broker calls is spared.
        if (!any && !isAssociatedWithObjPath(source, association, broker)) continue; // else they were chosen so
        std::vector<Object> found;
        if constexpr (std::is_same_v<Object, CIMInstance>)
            facade.references(source, association, role, found);
        else
            facade.referencesNames(source, association, role, found);
        const std::string position = any ? "Itr# " + std::to_string(i) + ": " : "";
        WyxLogMsg(logInfo, "%s: %sReturning %d %s for Association class: %s", name, position.c_str(), static_cast<int>(found.size()),
                  kind<Object>, association.c_str());
        append(all, found);
    }
    return all;
}

// Shared by Associators() and AssociatorNames(), so these lines do not tell the two apart; the
// trace scope does. The third text replaces the default status message.
constexpr FailureTexts associationFailures = {
    "GetAssociationObjects: GetAssociationObjects() caught CIMException: ErrCode = %d, ErrMessage= %s",
    "GetAssociationObjects: GetAssociationObjects() caught Anonymous Exception", "QOR Provider Failed : Unknown Error"};
constexpr FailureTexts referenceFailures = {"GetReferenceObjects: caught CIMException: ErrCode = %d, ErrMessage= %s",
                                            "GetReferenceObjects: caught Anonymous Exception", "QOR Provider Failed : Unknown Error"};

} // namespace

bool CMPIHelper::classIsA(const std::string& nameSpace, const std::string& cls, const std::string& parent, const CMPIBroker* broker) {
    CMPIStatus status = {CMPI_RC_OK, nullptr};
    CMPIObjectPath* const path = CMNewObjectPath(broker, nameSpace.c_str(), cls.c_str(), &status);
    // No path was obtained here, so there is none to release.
    if (status.rc != CMPI_RC_OK || CMIsNullObject(path)) return false;
    // The answer counts only if the call itself succeeded as well.
    const bool related = CMClassPathIsA(broker, path, parent.c_str(), &status) && status.rc == CMPI_RC_OK;
    // The path was made just for this question and is released whatever the answer.
    CMRelease(path);
    return related;
}

std::vector<std::string> CMPIHelper::GetAssociationClasses(const CIMObjectPath& source, const char* associationClass,
                                                           const CMPIBroker* broker) {
    // Starts from every registered key and removes what does not fit, so the conditions below say
    // what to throw away.
    std::vector<std::string> associations = PluginsManager::getInstance().getAssociationPluginKeys();
    const std::string wanted = given(associationClass);
    std::erase_if(associations, [&](const std::string& association) {
        if (wanted.empty()) return !isAssociatedWithObjPath(source, association, broker);
        // A class of the provider's own is matched by name, not by inheritance. The keys are
        // compared with the lower-case form: "QOR_DiskOf" keeps only the key "qor_diskof", and an
        // unregistered name leaves the list empty.
        if (contains(wanted, "QOR_")) return association != CommonFunctions::toLower(wanted);
        // Any other name is taken as a parent class, and the associations derived from it are
        // kept. The source plays no part in this or the previous case.
        return !classIsA(smiNameSpace, association, wanted, broker);
    });
    return associations;
}

// The whole list is gathered before the first object is returned, so an exception during the
// search leaves no partial answer.
void CMPIAdapter::Associators(const Request& request, const CMPIObjectPath* source, const char* associationClass, const char* resultClass,
                              const char* role, const char* resultRole, const char** properties) {
    const WyxTraceScope trace("CMPIAdapter::Associators");
    answered(request, associationFailures, [&] {
        ReturnInstances(
            request, properties,
            GetAssociationObjects<CIMInstance>(request.broker, source, associationClass, resultClass, given(role), given(resultRole)));
    });
}

// Differs from Associators() only in the element type, which selects the framework's call for
// names and the return of paths. There is no property list, since paths have no properties to
// choose from.
void CMPIAdapter::AssociatorNames(const Request& request, const CMPIObjectPath* source, const char* associationClass,
                                  const char* resultClass, const char* role, const char* resultRole) {
    const WyxTraceScope trace("CMPIAdapter::AssociatorNames");
    answered(request, associationFailures, [&] {
        ReturnObjectPaths(request, GetAssociationObjects<CIMObjectPath>(request.broker, source, associationClass, resultClass, given(role),
                                                                        given(resultRole)));
    });
}

// Takes no result class or result role, because the associations themselves are the answer and not
// the objects at their other ends.
void CMPIAdapter::References(const Request& request, const CMPIObjectPath* source, const char* associationClass, const char* role,
                             const char** properties) {
    const WyxTraceScope trace("CMPIAdapter::References");
    answered(request, referenceFailures, [&] {
        ReturnInstances(request, properties, GetReferenceObjects<CIMInstance>(request.broker, source, associationClass, given(role)));
    });
}

// The path form of References(), with the same choice of associations and the same failure texts.
void CMPIAdapter::ReferenceNames(const Request& request, const CMPIObjectPath* source, const char* associationClass, const char* role) {
    const WyxTraceScope trace("CMPIAdapter::ReferenceNames");
    answered(request, referenceFailures, [&] {
        ReturnObjectPaths(request, GetReferenceObjects<CIMObjectPath>(request.broker, source, associationClass, given(role)));
    });
}

} // namespace qor::cim::adap::cmpi
