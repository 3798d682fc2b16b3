// What the classes hand on to `methods/`, where both are defined.
#pragma once

#include <string>
#include <vector>

#include "CIM_Providers/values/CIMTypes.h"
#include "CIM_Providers/values/Names.h"

struct Routines {
    // Runs the routine of this name; FSAIF_NOT_IMPL when there is none.
    static _FSAIF_Return execute(const qor::cim::fwf::CIMObjectPath& path, const std::string& method,
                                 const qor::cim::fwf::CIMMethodParam& in, qor::cim::fwf::CIMMethodParam& out);
    // The names of keys and properties carry the prefix of the view. FSAIF_NOT_SUPPORTED: none is a setting that is to change.
    static _FSAIF_Return modifyInstance(_eQORObjectType type, const std::vector<qor::cim::fwf::CIMProperty>& keys,
                                        const std::vector<qor::cim::fwf::CIMProperty>& properties);
    static bool isSetting(_eQORObjectType type, const std::string& property);
};
