// One run of an extrinsic method: what its routine reads from the object path and the inputs, and how it ends early. Routines hold the
// event-processor mutex and the storage library's guard, but for the unlocked ones, and keep no state between calls.
#pragma once

#include <optional>
#include <span>
#include <string>
#include <vector>

#include "CIM_Providers/values/CIMTypes.h"
#include "CIM_Providers/values/Names.h"
#include "storlib/util/Ret.h"

class Call;
using Routine = _FSAIF_Return(Call& call);

enum RoutineTrait : unsigned {
    Refresh = 1,  // after success the cache is rebuilt
    NeedsKey = 2, // a path without a controller ends it with FSAIF_CACHE_OBJECT_NOT_FOUND; for the others it means controller 0
    Renew = 4,    // after success the library takes a new snapshot, or the next method would take this one's work for another process's
    // Lines of the log that are made of the routine's name.
    Trace = 8,    // "ENTER : name" and "EXIT  : name"
    Enter = 16,   // "name Enter"
    Success = 32, // "Returning success form name"
    Scope = 64,   // "Entering QorRIRIfExecute::name()" and "Exiting ..."

    Unlocked = 128, // it is about the host alone, and must not hold up what is about controllers
};

struct routineInfo {
    const char* method;
    Routine* run;
    const char* name; // of the routine
    unsigned traits = 0;
    const char* success = nullptr; // other lines after the call
    const char* failure = nullptr;
    const char* missingKey = nullptr; // instead of the one made of its name
};
using RoutineRows = std::span<const routineInfo>;
#define ROUTINE(method, routine, ...) \
    { method, routine, #routine __VA_OPT__(, ) __VA_ARGS__ }

// A result code that is thrown ends the routine with it, and without its line for success or failure.
[[noreturn]] void refuse(_FSAIF_Return code, const char* format, ...) __attribute__((format(printf, 2, 3))); // logs an error

class Call {
public:
    using CIMObjectPath = qor::cim::fwf::CIMObjectPath;
    using CIMMethodParam = qor::cim::fwf::CIMMethodParam;

    Call(const routineInfo& routine, const CIMObjectPath& path, const CIMMethodParam& inputs, CIMMethodParam& outputs)
        : routine(routine), path(path), inputs(inputs), outputs(outputs) {}

    // The object that the path names. Without a disk or logical drive: FSAIF_CACHE_OBJECT_NOT_FOUND.
    std::uint16_t controller() const;
    _pdiskIdf disk() const;
    _vdiskIdf volume() const;
    void needSystem(const char* key, std::uint32_t controller) const; // FSAIF_CACHE_OBJECT_NOT_FOUND when this key names another controller

    // What the client gives for an input. None: it gives nothing, or NULL, which arrives as a 0 that would name a drive, a level or a task.
    // What it gives but the routine cannot read, as it is of another CIM type, ends the routine with FSAIF_INVALID_PARAM.
    template <class T>
    std::optional<std::vector<T>> findAll(const char* name) const {
        const qor::cim::fwf::CIMProperty* input = inputs.getArgumentByName(name);
        if (!input) return std::nullopt;
        const qor::cim::fwf::CIMValue<T>* held = input->holder<T>();
        if (!held) refuse(FSAIF_INVALID_PARAM, "User passed \"%s\" is Invalid data type", name);
        if (held->isNull) return std::nullopt;
        return std::vector<T>(held->values.begin(), held->values.end());
    }
    template <class T>
    std::optional<T> find(const char* name) const {
        const std::optional<std::vector<T>> values = findAll<T>(name);
        return values && !values->empty() ? std::optional<T>(values->front()) : std::nullopt;
    }
    std::optional<CIMObjectPath> reference(const char* name) const; // several end the routine with FSAIF_INVALID_PARAM

    // The same for inputs without which the routine ends. Without a line of its own it writes "No valid data for " and the name.
    template <class T>
    std::vector<T> all(const char* name, const char* missing, std::uint32_t level = logDebug) const {
        if (std::optional<std::vector<T>> values = findAll<T>(name)) return std::move(*values);
        missingInput(name, missing, level, FSAIF_INVALID_PARAM);
    }
    template <class T>
    T in(const char* name, const char* missing = nullptr, std::uint32_t level = logDebug, _FSAIF_Return code = FSAIF_INVALID_PARAM) const {
        if (const std::optional<T> value = find<T>(name)) return *value;
        missingInput(name, missing, level, code);
    }

    template <class T>
    void out(const char* name, const std::type_identity_t<T>& value, bool isKey = false) {
        outputs.addArgument(qor::cim::fwf::property<T>(name, value, isKey));
    }

    const routineInfo& routine;
    const CIMObjectPath& path;
    const CIMMethodParam& inputs;
    CIMMethodParam& outputs;
    Ret ret; // of the storage library

private:
    [[noreturn]] void missingKey() const;
    [[noreturn]] static void missingInput(const char* name, const char* line, std::uint32_t level, _FSAIF_Return code);
};

// The controller of a key: by its name, or by a pool of it. One that names none does not mean 0: FSAIF_CACHE_OBJECT_NOT_FOUND.
std::uint16_t controllerOfKey(const qor::cim::fwf::CIMProperty& key);

// The instance of this path, when there is exactly one.
std::optional<qor::cim::fwf::CIMInstance> instanceOf(const qor::cim::fwf::CIMObjectPath& path);

EnumPriorityLevel priorityOf(std::uint32_t number); // throws FSAIF_INVALID_PARAM for one that the library would take for "High"

// The logical drive of a reference to a concrete pool or to its view. FSAIF_INVALID_PARAM: it is another controller's, or no such pool.
_vdiskIdf driveOfPool(const qor::cim::fwf::CIMObjectPath& pool, std::uint32_t controller);
// The identifier in a reference to a pool of this kind, "Concrete" or "Primordial". Empty: something else is named, which may well have
// the same number.
std::string idOfPool(const qor::cim::fwf::CIMObjectPath& pool, const std::string& kind);

// The storage setting that a request names as its goal. Throws FSAIF_INVALID_PARAM when there is none, or when it is for another
// controller than this one, which the log calls the owner's.
qor::cim::fwf::CIMInstance settingOfGoal(const qor::cim::fwf::CIMObjectPath& goal, const std::string& controller, const char* owner);
std::string levelOfSetting(const qor::cim::fwf::CIMInstance& setting); // "RAID 5"; empty: it names none
