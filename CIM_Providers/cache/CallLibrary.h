// What all functions in front of the storage library share: the trace, the library, the copy of its record, the result code, and
// the way from an identifier to its object.
#pragma once

#include "CIM_Providers/cache/QorRIRInterface.h"
#include "CIM_Providers/values/Names.h"
#include "RaidLib/StorLibPlugin.h"
#include "storlib/util/Addr.h"
#include "storlib/util/Ret.h"

inline StorLibPlugin& library() { return QorRIRInterface::getInstance().getStorLibPlugin(); }

// The call may throw a result code instead: the record then stays as it was.
template <class Call>
_FSAIF_Return callLibrary(const char* name, Ret& result, Call call) {
    const rirMethodTrace trace(name);
    try {
        result = call();
        return result.getReturn() == retSuccess ? FSAIF_SUCCESS : FSAIF_FW_FAILURE;
    } catch (_FSAIF_Return code) {
        return code;
    } catch (...) {
        return FSAIF_UNKNOWN_ERROR;
    }
}

inline Addr addressOf(const _pdiskIdf& d) { return {d.controller, kUnset, kUnset, d.channel, d.device, kUnset64, kUnset, kUnset}; }
inline Addr addressOf(const _vdiskIdf& d) { return {d.controller, kUnset, d.drive, kUnset, kUnset, kUnset64, kUnset, kUnset}; }

// In the present snapshot; null when there is none of this class.
template <class Object, class Identifier>
Object* objectAt(const Identifier& id) {
    return dynamic_cast<Object*>(QorRIRInterface::getInstance().getObject(addressOf(id)));
}
