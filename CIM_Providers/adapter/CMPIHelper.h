// Translation between the object manager's data and the provider's values. Failures are CIMExceptions.
#pragma once

#include <string>
#include <vector>

#include "CIM_Providers/values/CIMTypes.h"
#include "cmpimacs.h"

namespace qor::cim::adap::cmpi {

struct CMPIHelper {
    // From the object manager. Every path names the local host.
    static fwf::CIMObjectPath CMPIObjectPathToFrameworkObjectPath(const CMPIObjectPath* path, bool keys);
    static fwf::CIMInstance CMPIInstanceToFrameworkInstance(const CMPIInstance* instance, const fwf::CIMObjectPath& path);
    static fwf::CIMMethodParam CMPIArgsToFrameWorkMethodParam(const CMPIArgs* arguments);
    static std::vector<std::string> ConvertChartoStringVector(const char* const* texts); // ends at a null entry
    static CMPIrc ConvertFrameWorkErrorCodeToCmpiErrorCode(std::uint32_t code);

    // To the object manager. The caller hands the object on or releases it.
    static CMPIObjectPath* FrameworkObjectPathToCMPIObjectPath(const fwf::CIMObjectPath& path, const CMPIBroker* broker);
    static CMPIInstance* FrameworkInstanceToCMPIInstance(const fwf::CIMInstance& instance, const CMPIBroker* broker,
                                                         const char** properties); // null: all
    static void FrameworkArgumentsToCMPIArguments(const fwf::CIMMethodParam& arguments, CMPIArgs* out, const CMPIBroker* broker);

    // The keys of the registered associations that concern a request; a null or empty association class names none.
    static std::vector<std::string> GetAssociationClasses(const fwf::CIMObjectPath& source, const char* associationClass,
                                                          const CMPIBroker* broker);

    // Whether the class is the parent or derived from it; any failure means no.
    static bool classIsA(const std::string& nameSpace, const std::string& cls, const std::string& parent, const CMPIBroker* broker);
};

} // namespace qor::cim::adap::cmpi
