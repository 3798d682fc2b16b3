// The adapter's failure convention, and the requests for instances and methods.
#include "CIM_Providers/adapter/CMPIAdapter.h"

#include <algorithm>
#include <fstream>
#include <iterator>
#include <sstream>

#include "CIM_Providers/adapter/CMPIHelper.h"
#include "CIM_Providers/adapter/Provider.h"
#include "CIM_Providers/framework/FrameworkFacade.h"
#include "CIM_Providers/os/WYXSystem.h"
#include "storlib/util/HostPath.h"
#include "storlib/util/Readable.h"

namespace qor::cim::adap::cmpi {

using namespace fwf;

namespace {

// Answers instance and method requests by turning CMPI data into framework values, calling
// FrameworkFacade and writing the outcome to the request's result. The work of a request runs as a
// body inside answered(), which turns a thrown exception into a status and, where texts are given,
// a log line. Conversions that may throw therefore belong inside the body, not before it. Objects
// go out through returnAll() and method values through returnValue(); both close the result, so a
// request may reach them only once. ModifyInstance and InvokeMethod first check the caller against
// the host's passwd file.
#define FAILURES(operation)                                                               \
    {                                                                                     \
        "CMPIAdapter::" operation "() caught CIMException: ErrCode = %d, ErrMessage= %s", \
            "CMPIAdapter::" operation "() caught Anonymous Exception"                     \
    }

// The conversion reports a missing namespace or class by an empty class name instead of throwing,
// so that case becomes an exception here. Code 24 lies outside 2 to 18, so the status becomes
// CMPI_RC_ERR_FAILED with this message.
CIMObjectPath classPath(const char* operation, const CMPIObjectPath* path, bool keys) {
    CIMObjectPath result = CMPIHelper::CMPIObjectPathToFrameworkObjectPath(path, keys);
    if (result.getClassName().empty()) {
        WyxLogMsg(logError, "Failed to convert CMPI ObjectPath to CIM ObjectPath");
        throw CIMException(24, "Failed to convert CMPI ObjectPath to CIM ObjectPath");
    }
    WyxLogMsg(logInfo, "CMPIAdapter::%s ClassName:%s", operation, result.getClassName().c_str());
    return result;
}

// The name under which the object manager knows the caller, without what follows a blank.
std::string callerOf(const Request& request) {
    CMPIStatus status = {CMPI_RC_OK, nullptr};
    const CMPIData entry = CMGetContextEntry(request.context, CMPIPrincipal, &status);
    // The entry's value is a union, so its string member may be read only once the type is known
    // to be a string.
    if (status.rc != CMPI_RC_OK || entry.type != CMPI_string) throw CIMException(1, "Failed to get context entry type CMPIPrinciple");
    // The null flag and the null pointer are separate conditions, and both must be ruled out
    // before CMGetCharsPtr calls through the string object.
    const bool held = !CMIsNullValue(entry) && !CMIsNullObject(entry.value.string);
    const char* const name = held ? CMGetCharsPtr(entry.value.string, &status) : nullptr;
    if (status.rc != CMPI_RC_OK || !name) throw CIMException(1, "Failed to get CharsPtr from string username");
    const std::string user = name;
    // Without a blank, find() gives npos and the whole name is kept: "root extra" becomes "root",
    // "root" stays as it is. A leading blank leaves an empty name, which VerifyUserRole() refuses.
    return user.substr(0, user.find(' '));
}

// Code 2 is in the range that the status conversion passes on unchanged, so a refused client sees
// "access denied" and not a general failure.
void requireAdministrator(const std::string& user) {
    if (!CMPIAdapter::VerifyUserRole(user)) throw CIMException(2, user + " : is not a member of Administrator/root");
}

// Converts and returns one object after the other, then closes the result.
template <class Objects, class Convert, class Give>
void returnAll(const Request& request, const Objects& objects, const char* operation, const char* failure, Convert convert, Give give) {
    for (const auto& object : objects) {
        const auto* const converted = convert(object);
        // A failed conversion does not end the loop. If the second of three objects fails, the
        // first and third are still returned, and the status stays failed because nothing resets
        // it.
        if (!CMIsNullObject(converted)) {
            give(request.result, converted);
            continue;
        }
        WyxLogMsg(logError, "%s", failure);
        setStatus(request, CMPI_RC_ERR_FAILED, failure);
        WyxTrace(("Exiting CMPIAdapter::" + std::string(operation) + "() with error").c_str());
    }
    // The result is closed for an empty list and after failed conversions too, so it must come
    // after the last object.
    CMReturnDone(request.result);
    if (!objects.empty()) Shown::getInstance().give(request.shown);
}

// Fills the output arguments and gives the method's value. Only those values that a client tells apart reach it; any other fails.
std::uint32_t runMethod(const Request& request, const CMPIObjectPath* path, const char* method, const CMPIArgs* in, CMPIArgs* out) {
    const CIMObjectPath target = CMPIHelper::CMPIObjectPathToFrameworkObjectPath(path, true);
    const CIMMethodParam given = CMPIHelper::CMPIArgsToFrameWorkMethodParam(in);
    CIMMethodParam results;
    const std::uint32_t result = FrameworkFacade::getInstance().invokeMethod(target, method, given, results);
    // Results 0, 5, 6, 24 and 25 reach the client together with the output arguments. A 7 is
    // thrown as code 1 instead, and InvokeMethod() then returns the value 1 with a failed status.
    constexpr std::uint32_t passedOn[] = {0, 5, 6, 24, 25};
    if (std::ranges::find(passedOn, result) == std::end(passedOn)) {
        WyxLogMsg(logError, "InvokeMethod returns error = %d", static_cast<int>(result));
        throw CIMException(1, " :: Operation Failed");
    }
    const WyxTraceScope trace("CMPIAdapter::FormArguments()");
    // Output arguments are filled only after the result has been accepted, so a refused result
    // leaves them untouched.
    CMPIHelper::FrameworkArgumentsToCMPIArguments(results, out, request.broker);
    return result;
}

// Closes the result as well, so it must be the last thing written and may be called only once for
// a request.
void returnValue(const Request& request, std::uint32_t result) {
    CMPIValue value = {};
    value.uint32 = result;
    CMReturnData(request.result, &value, CMPI_uint32);
    CMReturnDone(request.result);
}

} // namespace

// Does nothing without a status to write to. A later call replaces the earlier code and message,
// so the last failure is the one reported.
void setStatus(const Request& request, CMPIrc code, const std::string& message) {
    if (request.status)
        *request.status = {code, request.broker ? CMNewString(request.broker, readable(message).c_str(), nullptr) : nullptr};
}

// The body runs at once in the caller's thread, so it may capture the caller's locals by
// reference. Success writes nothing, which is why the status must already be OK when the request
// comes in.
void answered(const Request& request, const FailureTexts& texts, const std::function<void()>& body) {
    try {
        body();
    } catch (const CIMException& e) {
        setStatus(request, CMPIHelper::ConvertFrameWorkErrorCodeToCmpiErrorCode(e.getErrCode()), e.getErrMessage());
        // The text is used as a format string and must take one int and one string, in this order.
        if (texts.cimException) WyxLogMsg(logError, texts.cimException, static_cast<int>(e.getErrCode()), e.getErrMessage().c_str());
    } catch (...) {
        setStatus(request, CMPI_RC_ERR_FAILED, texts.unknown);
        if (texts.anonymous) WyxLogMsg(logError, "%s", texts.anonymous);
    }
}

CMPIAdapter* CMPIAdapter::getInstance() {
    // The object is created on first use and never deleted, so threads still running while the
    // process shuts down do not meet a destroyed adapter.
    static CMPIAdapter& adapter = *new CMPIAdapter;
    return Provider::ended ? nullptr : &adapter;
}

void CMPIAdapter::ReturnInstances(const Request& request, const char** properties, const Instances& instances) {
    returnAll(
        request, instances, "ReturnInstances", "Failed to convert CIM Instance to CMPI Instance",
        [&](const CIMInstance& instance) { return CMPIHelper::FrameworkInstanceToCMPIInstance(instance, request.broker, properties); },
        request.result->ft->returnInstance);
}

void CMPIAdapter::ReturnObjectPaths(const Request& request, const Paths& paths) {
    returnAll(
        request, paths, "ReturnObjectPaths", "Failed to convert CIM ObjectPath to CMPI ObjectPath",
        [&](const CIMObjectPath& path) { return CMPIHelper::FrameworkObjectPathToCMPIObjectPath(path, request.broker); },
        request.result->ft->returnObjectPath);
}

// Asks with the keys, because they tell which instance is meant. The two enumerations below leave
// them out, since the class alone names the set.
void CMPIAdapter::GetInstance(const Request& request, const CMPIObjectPath* path, const char** properties) {
    const WyxTraceScope trace("CMPIAdapter::GetInstance", "Entering ", "Exiting");
    // The adapter is shared by all requests, so this replaces the context that an earlier request
    // left there.
    setContext(request.context);
    answered(request, FAILURES("GetInstance"), [&] {
        Instances found;
        FrameworkFacade::getInstance().getCIMInstance(classPath("GetInstance", path, true), found);
        ReturnInstances(request, properties, found);
    });
}

void CMPIAdapter::EnumInstances(const Request& request, const CMPIObjectPath* path, const char** properties) {
    const WyxTraceScope trace("CMPIAdapter::EnumInstances");
    setContext(request.context);
    answered(request, FAILURES("EnumInstances"), [&] {
        Instances found;
        FrameworkFacade::getInstance().enumerateInstances(classPath("EnumInstances", path, false), found);
        ReturnInstances(request, properties, found);
    });
}

void CMPIAdapter::EnumInstanceNames(const Request& request, const CMPIObjectPath* path) {
    const WyxTraceScope trace("CMPIAdapter::EnumInstanceNames");
    setContext(request.context);
    answered(request, FAILURES("EnumInstanceNames"), [&] {
        Paths found;
        FrameworkFacade::getInstance().enumerateInstanceNames(classPath("EnumInstanceNames", path, false), found);
        ReturnObjectPaths(request, found);
    });
}

void CMPIAdapter::CreateInstance(const Request& request, const CMPIObjectPath* path, const CMPIInstance* instance) {
    const WyxTraceScope trace("CMPIAdapter::CreateInstance");
    answered(request, FAILURES("CreateInstance"), [&] {
        const CIMObjectPath target = classPath("CreateInstance", path, true);
        // The same converted path serves as the address of the request and as the path inside the
        // new instance, so the two cannot differ.
        FrameworkFacade::getInstance().createInstance(target, CMPIHelper::CMPIInstanceToFrameworkInstance(instance, target));
    });
}

void CMPIAdapter::DeleteInstance(const Request& request, const CMPIObjectPath* path) {
    const WyxTraceScope trace("CMPIAdapter::DeleteInstance");
    WyxTrace("CMPIAdapter::DeleteInstance :- This method is not supported right now");
    // With empty failure texts, a failure still reaches the status but answered() logs no line for
    // it.
    answered(request, {}, [&] { FrameworkFacade::getInstance().deleteInstance(classPath("DeleteInstance", path, true)); });
}

void CMPIAdapter::ModifyInstance(const Request& request, const CMPIObjectPath* path, const CMPIInstance* instance,
                                 const char** properties) {
    const WyxTraceScope trace("CMPIAdapter::ModifyInstance");
    answered(request, {}, [&] {
        // Comes before any conversion of the path or instance, so a refused caller causes no work
        // in the framework.
        requireAdministrator(callerOf(request));
        const CIMObjectPath target = classPath("ModifyInstance", path, true);
        const CIMInstance changed = CMPIHelper::CMPIInstanceToFrameworkInstance(instance, target);
        // A null property list becomes an empty vector.
        FrameworkFacade::getInstance().modifyInstance(target, changed, CMPIHelper::ConvertChartoStringVector(properties));
    });
}

void CMPIAdapter::InvokeMethod(const Request& request, const CMPIObjectPath* path, const char* method, const CMPIArgs* in, CMPIArgs* out) {
    const WyxTraceScope trace("CMPIAdapter::InvokeMethod");
    WyxLogMsg(logInfo, "CMPIAdapter::InvokeMethod:%s", method);
    answered(request, {}, [&] {
        const std::string user = callerOf(request);
        WyxLogMsg(logInfo, "UserName = %s, HostName = \\\\%s", user.c_str(), hostName().value_or("").c_str());
        requireAdministrator(user);
        // Failures from here on give the client a method value as well as a status. The caller
        // check stays outside, so a refusal gives a status alone.
        try {
            returnValue(request, runMethod(request, path, method, in, out));
        } catch (const CIMException& e) {
            // runMethod() has ended before returnValue() is entered, so nothing has been returned
            // yet when this runs. The code goes out unconverted: an argument of an unsupported
            // type throws 7, and the client gets the value 7 with the status CMPI_RC_ERR_FAILED.
            returnValue(request, e.getErrCode());
            setStatus(request, CMPI_RC_ERR_FAILED, e.getErrMessage());
        }
    });
}

// Administrators are the users whose own group is the host's group 0. The file is read anew each time.
bool CMPIAdapter::VerifyUserRole(const std::string& user) {
    // Without this, a line with an empty name field and group 0 would match an empty user.
    if (user.empty()) return false;
    // If the file cannot be opened, the loop reads nothing and the user is refused.
    std::ifstream users(hostPath("/etc/passwd"));
    for (std::string line; std::getline(users, line);) {
        std::istringstream fields(line);
        std::string name, password, id, group;
        std::getline(std::getline(std::getline(std::getline(fields, name, ':'), password, ':'), id, ':'), group, ':');
        // The stream is still good only if all four fields were read, so a short line never
        // matches. "root:x:0:0:root:/root:/bin/sh" gives the name "root" and the group "0" and
        // matches; with "root:x:0:5:" the group is "5" and it does not. The user id is read only
        // to get past it.
        if (fields && name == user && group == "0") return true;
    }
    return false;
}

} // namespace qor::cim::adap::cmpi
