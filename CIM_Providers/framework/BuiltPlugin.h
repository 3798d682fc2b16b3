// CIM classes whose instances are built on request, from raw entries of the instance cache or from nothing.
#pragma once

#include <optional>
#include <span>
#include <string>
#include <utility>

#include "CIM_Providers/framework/MethodForward.h"
#include "CIM_Providers/framework/Plugin.h"

namespace qor::cim::fwf {

class BuiltPlugin;

// Reads a raw entry; what it lacks reads as nothing.
class Raw {
public:
    explicit Raw(const CIMInstance& entry) : m_entry(entry) {}

    template <class T>
    std::optional<T> get(const std::string& name, std::size_t position = 0) const {
        const CIMProperty* found = m_entry.getPropertyByName(name);
        const CIMValue<T>* held = found ? found->holder<T>() : nullptr;
        if (!held || position >= held->values.size()) return std::nullopt;
        return held->values[position];
    }
    std::optional<std::string> text(const std::string& name, std::size_t position = 0) const { return get<std::string>(name, position); }
    std::optional<std::uint16_t> u16(const std::string& name, std::size_t position = 0) const { return get<std::uint16_t>(name, position); }
    std::optional<std::uint32_t> u32(const std::string& name, std::size_t position = 0) const { return get<std::uint32_t>(name, position); }
    std::optional<std::uint64_t> u64(const std::string& name, std::size_t position = 0) const { return get<std::uint64_t>(name, position); }
    const CIMInstance& entry() const { return m_entry; }

private:
    const CIMInstance& m_entry;
};

// An instance in the making: host, namespace and class name are those of the path.
class Built {
public:
    explicit Built(const CIMObjectPath& path) { m_instance.setPath(path); }

    template <class T = std::string>
    void key(std::string name, const std::type_identity_t<T>& value) {
        m_instance.addProperty(property<T>(std::move(name), value, true));
    }
    template <class T>
    void add(std::string name, const std::type_identity_t<T>& value) {
        m_instance.addProperty(property<T>(std::move(name), value));
    }
    // Leaves out what is not there.
    template <class T, class Value>
    void add(std::string name, const std::optional<Value>& value) {
        if (value) add<T>(std::move(name), *value);
    }
    // The property of the raw entry under a new name; T is the CIM type that it becomes, a vector for an array.
    template <class T>
    void copy(std::string name, const Raw& raw, const std::string& rawName) {
        if constexpr (CIMTypeOf<T>::code % 2 == 0) {
            add<T>(std::move(name), raw.get<T>(rawName));
        } else {
            const CIMProperty* found = raw.entry().getPropertyByName(rawName);
            if (const auto* held = found ? found->holder<typename T::value_type>() : nullptr)
                add<T>(std::move(name), T(held->values.begin(), held->values.end()));
        }
    }
    void add(CIMProperty property) { m_instance.addProperty(std::move(property)); }

    const CIMInstance& instance() const { return m_instance; }

private:
    CIMInstance m_instance;
};

enum class Spelling { AnyCase, ExactElseNothing, ExactElseError5 }; // of the request's class name

// The log lines when the cache has no raw entry for a key, or none at all. Null: no line.
struct NoEntries {
    const char *forKey = nullptr, *atAll = nullptr;
};

// Selected classes make one instance of each raw entry that the request's keys select, and compare no paths. Whole classes
// build all their instances; a get gives those with the path of the request.
struct BuiltRow {
    using Plugin = BuiltPlugin;

    const char* cls;

    // Selected: the raw entries of this type and prefix, all of them for a path without keys.
    _eQORObjectType type = {};
    const char* prefix = "";
    const char *key = nullptr, *rawKey = nullptr;              // the path's key selects by this raw property
    std::string (*rawText)(const std::string& text) = nullptr; // the raw property's text for that of the key; null: the same
    bool keyRequired = false;                                  // keys without this one: CIMException 20, else nothing is selected
    NoEntries noEntries = {};
    void (*entries)(const CIMObjectPath& request, Instances& raw) = nullptr; // a selection of the class's own, in place of the above
    void (*build)(const Raw&, Built&) = nullptr;

    // Whole.
    void (*whole)(const CIMObjectPath& request, Instances& out) = nullptr;

    Spelling spelling = Spelling::AnyCase;
    std::span<const MethodRule> methods = {};
    const char* lines = nullptr; // the name in the enter and exit lines, see operationLines
};

// The entries of a class that always has one instance.
void oneEntry(const CIMObjectPath& request, Instances& raw);
// Builds an instance with all that the raw entry has.
void copyAll(const Raw& raw, Built& out);

class BuiltPlugin : public AbstractProviderPlugin {
public:
    explicit BuiltPlugin(const BuiltRow& row) : m_row(row) {}

    void getCIMInstance(const CIMObjectPath& path, Instances& out) override;
    void enumerateInstances(const CIMObjectPath& path, Instances& out) override;
    void enumerateInstanceNames(const CIMObjectPath& path, Paths& out) override;
    std::uint32_t invokeMethod(const CIMObjectPath& path, const std::string& method, const CIMMethodParam& in,
                               CIMMethodParam& out) override;

private:
    void build(const char* operation, const CIMObjectPath& path, Instances& out) const;
    Instances selected(const CIMObjectPath& path) const;

    const BuiltRow& m_row;
};

} // namespace qor::cim::fwf
