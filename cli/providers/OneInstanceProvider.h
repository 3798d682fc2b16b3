// What both providers of the command line are: a class with exactly one instance, whose key is its InstanceID, and with methods.
#pragma once

#include <string>

#include "cli/providers/FnLogger.h"
#include "platform/cmpi/Cmpi.h"

class OneInstanceProvider : public CmpiInstanceMI, public CmpiMethodMI {
public:
    CmpiStatus enumInstanceNames(const CmpiContext&, CmpiResult& result, const CmpiObjectPath& reference) override;
    CmpiStatus enumInstances(const CmpiContext&, CmpiResult& result, const CmpiObjectPath& reference, const char** properties) override;
    CmpiStatus getInstance(const CmpiContext&, CmpiResult& result, const CmpiObjectPath& reference, const char** properties) override;
    CmpiStatus createInstance(const CmpiContext&, CmpiResult&, const CmpiObjectPath&, const CmpiInstance&) override;
    CmpiStatus setInstance(const CmpiContext&, CmpiResult&, const CmpiObjectPath&, const CmpiInstance&, const char**) override;
    CmpiStatus deleteInstance(const CmpiContext&, CmpiResult&, const CmpiObjectPath&) override;
    CmpiStatus execQuery(const CmpiContext&, CmpiResult&, const CmpiObjectPath&, const char*, const char*) override;

protected:
    OneInstanceProvider(const char* scope, const char* className, const char* instanceId)
        : scope(scope), className(className), instanceId(instanceId) {}

    std::string named(const char* operation) const { return std::string(scope) + "::" + operation; }
    void checkReference(const CmpiObjectPath& reference, FnLogger& trace) const; // throws the status of what is wrong

private:
    bool serves(const CmpiObjectPath& reference) const;
    CmpiStatus notSupported(const char* operation) const;
    CmpiObjectPath path(const CmpiObjectPath& reference) const;
    void returnInstance(CmpiResult& result, const CmpiObjectPath& reference) const;

    const char *const scope, *const className, *const instanceId;
};
