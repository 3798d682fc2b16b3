#include "cli/providers/OneInstanceProvider.h"

#include "cli/TextTools.h"

namespace {
constexpr const char* nameSpace = "root/wyx/qor/cli";
}

bool OneInstanceProvider::serves(const CmpiObjectPath& reference) const {
    return reference.classPathIsA(className) && same(reference.getNameSpace(), nameSpace);
}

CmpiObjectPath OneInstanceProvider::path(const CmpiObjectPath& reference) const { return reference.setKey("InstanceID", instanceId); }

void OneInstanceProvider::returnInstance(CmpiResult& result, const CmpiObjectPath& reference) const {
    CmpiInstance instance(path(reference));
    instance.setProperty("InstanceID", instanceId);
    result.returnData(instance);
    result.returnDone();
}

CmpiStatus OneInstanceProvider::enumInstanceNames(const CmpiContext&, CmpiResult& result, const CmpiObjectPath& reference) {
    const FnLogger trace(named("enumInstanceNames"));
    if (!serves(reference)) return CMPI_RC_ERR_INVALID_CLASS;
    result.returnData(path(reference));
    result.returnDone();
    return CMPI_RC_OK;
}

CmpiStatus OneInstanceProvider::enumInstances(const CmpiContext&, CmpiResult& result, const CmpiObjectPath& reference, const char**) {
    const FnLogger trace(named("enumInstances"));
    if (!serves(reference)) return CMPI_RC_ERR_INVALID_CLASS;
    returnInstance(result, reference);
    return CMPI_RC_OK;
}

void OneInstanceProvider::checkReference(const CmpiObjectPath& reference, FnLogger& trace) const {
    const auto refuse = [&](const char* text, CMPIrc status) {
        trace.log("%s", text);
        throw CmpiStatus(status);
    };
    if (!same(reference.getNameSpace(), nameSpace)) refuse("Invalid namespace", CMPI_RC_ERR_INVALID_NAMESPACE);
    if (!reference.classPathIsA(className)) refuse("Invalid class", CMPI_RC_ERR_INVALID_CLASS);
    const CmpiData id = reference.getKey("InstanceID");
    if (id.isNullValue() || id.asString() != instanceId) refuse("Invalid instance id", CMPI_RC_ERR_NOT_FOUND);
}

CmpiStatus OneInstanceProvider::getInstance(const CmpiContext&, CmpiResult& result, const CmpiObjectPath& reference, const char**) {
    FnLogger trace(named("getInstance"));
    checkReference(reference, trace);
    returnInstance(result, reference);
    return CMPI_RC_OK;
}

CmpiStatus OneInstanceProvider::notSupported(const char* operation) const {
    const FnLogger trace(named(operation));
    return CMPI_RC_ERR_NOT_SUPPORTED;
}

CmpiStatus OneInstanceProvider::createInstance(const CmpiContext&, CmpiResult&, const CmpiObjectPath&, const CmpiInstance&) {
    return notSupported("createInstance");
}
CmpiStatus OneInstanceProvider::setInstance(const CmpiContext&, CmpiResult&, const CmpiObjectPath&, const CmpiInstance&, const char**) {
    return notSupported("setInstance");
}
CmpiStatus OneInstanceProvider::deleteInstance(const CmpiContext&, CmpiResult&, const CmpiObjectPath&) {
    return notSupported("deleteInstance");
}
CmpiStatus OneInstanceProvider::execQuery(const CmpiContext&, CmpiResult&, const CmpiObjectPath&, const char*, const char*) {
    return notSupported("execQuery");
}
