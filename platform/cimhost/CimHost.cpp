// The objects that providers hold and the broker that makes them. An object is never freed before the host is: its shell stays
// behind with the reason why it may no longer be used, so that a late use is seen and refused.
#include "platform/cimhost/CimHost.h"

#include <algorithm>
#include <atomic>
#include <condition_variable>
#include <cstdio>
#include <cstdlib>
#include <locale>
#include <map>
#include <mutex>
#include <stdexcept>

struct CimShell {
    virtual ~CimShell() = default;
    virtual void poison() = 0;

    CimHostState* host = nullptr;
    std::atomic<const char*> ended = nullptr;
};

// What belongs to one request or one attached thread.
struct CimScope {
    CimHostState* host;
    const char* end; // why its objects may no longer be used afterwards
    std::vector<CimShell*> objects{};
};

struct CimHostState {
    CMPIBroker broker{};
    ClassRepository classes;

    mutable std::mutex mutex; // guards all below
    mutable std::condition_variable delivered;
    std::vector<std::string> refusals;
    std::map<std::string, std::map<int, CMPIrc>> failures; // function, calls from now, status
    std::vector<CimObject> indications;
    std::vector<std::unique_ptr<CimShell>> shells;
};

namespace {

thread_local CimScope* current = nullptr;

struct Text {
    std::string text;
};
struct Time {
    std::string text;
};
struct Filter {
    std::string query;
};
struct Path {
    CimObject object;
};
struct Instance {
    CimObject object;
    std::optional<std::vector<std::string>> filter;
};
struct Args {
    CimValues values;
    const CimMethod* method; // whose output it takes; null: takes anything
};
struct Array {
    CimValue value;
};
struct Context {
    CimValues entries;
    bool prepared;
    std::unique_ptr<CimScope> thread;
};
struct Result {
    CimAnswer* answer;
};

template <class C>
struct Kind;
// clang-format off
template <> struct Kind<CMPIString> { using Data = Text; static constexpr auto name = "string"; static const CMPIStringFT table; };
template <> struct Kind<CMPIDateTime> { using Data = Time; static constexpr auto name = "datetime"; static const CMPIDateTimeFT table; };
template <> struct Kind<CMPISelectExp> { using Data = Filter; static constexpr auto name = "filter"; static const CMPISelectExpFT table; };
template <> struct Kind<CMPIObjectPath> { using Data = Path; static constexpr auto name = "path"; static const CMPIObjectPathFT table; };
template <> struct Kind<CMPIInstance> { using Data = Instance; static constexpr auto name = "instance"; static const CMPIInstanceFT table; };
template <> struct Kind<CMPIArgs> { using Data = Args; static constexpr auto name = "argument list"; static const CMPIArgsFT table; };
template <> struct Kind<CMPIArray> { using Data = Array; static constexpr auto name = "array"; static const CMPIArrayFT table; };
template <> struct Kind<CMPIContext> { using Data = Context; static constexpr auto name = "context"; static const CMPIContextFT table; };
template <> struct Kind<CMPIResult> { using Data = Result; static constexpr auto name = "result"; static const CMPIResultFT table; };
// clang-format on

template <class C>
struct Held final : CimShell {
    void poison() override {
        if constexpr (std::is_same_v<C, CMPIString>)
            std::fill(data.text.begin(), data.text.end(), '\xDD'); // the provider may still hold its characters
        else
            data = {};
    }
    C c;
    typename Kind<C>::Data data;
};

// Leaves a broker function with this status; an empty text for an answer that a provider may well ask for.
struct Refusal : std::runtime_error {
    explicit Refusal(CMPIrc rc, const std::string& text = {}) : std::runtime_error(text), rc(rc) {}
    CMPIrc rc;
};

template <class C>
C* make(CimHostState* host, typename Kind<C>::Data data, CimScope* scope = current) {
    auto held = std::make_unique<Held<C>>();
    held->host = host;
    held->c = {static_cast<CimShell*>(held.get()), &Kind<C>::table};
    held->data = std::move(data);
    C* const result = &held->c;
    if (scope) scope->objects.push_back(held.get());
    const std::lock_guard lock(host->mutex);
    host->shells.push_back(std::move(held));
    return result;
}

template <class C>
C* make(typename Kind<C>::Data data) {
    return make<C>(current->host, std::move(data));
}

void end(CimShell* shell, const char* reason) {
    const char* none = nullptr;
    if (shell->ended.compare_exchange_strong(none, reason)) shell->poison();
}

void end(CimScope& scope) {
    for (CimShell* object : scope.objects) end(object, scope.end);
    scope.objects.clear();
}

template <class C>
Held<C>& held(const C* object) {
    if (CMIsNullObject(object)) throw Refusal{CMPI_RC_ERR_INVALID_HANDLE, std::string("there is no ") + Kind<C>::name};
    auto& result = static_cast<Held<C>&>(*static_cast<CimShell*>(object->hdl));
    if (const char* reason = result.ended)
        throw Refusal{CMPI_RC_ERR_INVALID_HANDLE, std::string("the ") + Kind<C>::name + " may not be used any more: " + reason};
    return result;
}

template <class C>
auto& data(const C* object) {
    return held(object).data;
}

CimHostState* hostOf(const CMPIBroker* broker) { return broker ? static_cast<CimHostState*>(broker->hdl) : nullptr; }
template <class C>
CimHostState* hostOf(const C* object) {
    return CMIsNullObject(object) ? nullptr : static_cast<CimShell*>(object->hdl)->host;
}

// Every call of a provider passes here: known thread, planned failure, then the call itself. A refusal becomes its status.
template <class Object, class Body>
auto call(const char* function, const Object* object, CMPIStatus* status, Body body, bool anyThread = false) -> decltype(body()) {
    CimHostState* host = hostOf(object);
    if (!host && current) host = current->host;
    if (status) *status = {CMPI_RC_OK, nullptr};
    try {
        if (!current && !anyThread) throw Refusal{CMPI_RC_ERR_FAILED, "called by a thread that the host does not know"};
        if (host) {
            const std::lock_guard lock(host->mutex);
            if (const auto planned = host->failures.find(function); planned != host->failures.end()) {
                std::map<int, CMPIrc> left;
                CMPIrc now = CMPI_RC_OK;
                for (const auto& [calls, rc] : planned->second) calls == 1 ? void(now = rc) : void(left[calls - 1] = rc);
                planned->second = left;
                if (now != CMPI_RC_OK) throw Refusal{now};
            }
        }
        return body();
    } catch (const Refusal& refusal) {
        if (status) status->rc = refusal.rc;
        if (host && *refusal.what()) {
            const std::lock_guard lock(host->mutex);
            host->refusals.push_back(std::string(function) + ": " + refusal.what());
        }
    }
    if constexpr (std::is_same_v<decltype(body()), CMPIData>)
        return {CMPI_null, CMPI_nullValue | CMPI_notFound, {}};
    else
        return decltype(body())();
}

template <class Object, class Body>
CMPIStatus act(const char* function, const Object* object, Body body, bool anyThread = false) {
    CMPIStatus status;
    call(
        function, object, &status,
        [&] {
            body();
            return 0;
        },
        anyThread);
    return status;
}

std::string given(const char* text) {
    if (!text) throw Refusal{CMPI_RC_ERR_INVALID_PARAMETER, "a text is missing"};
    return text;
}

// Answers travel as XML, which is UTF-8 without control characters.
bool fitsXml(const std::string& text) {
    const auto& utf8 = std::use_facet<std::codecvt<char32_t, char8_t, std::mbstate_t>>(std::locale::classic());
    const auto* const start = reinterpret_cast<const char8_t*>(text.data());
    std::mbstate_t state{};
    return utf8.length(state, start, start + text.size(), text.size()) == static_cast<int>(text.size()) &&
           std::none_of(text.begin(), text.end(), [](char c) { return c >= 0 && c < ' ' && c != '\t' && c != '\n' && c != '\r'; });
}

// A provider's value becomes the host's own copy.
CimValue copied(const CMPIValue* value, CMPIType type) {
    if (type == CMPI_chars) return value ? CimValue(reinterpret_cast<const char*>(value)) : CimValue::nullOf(CMPI_string);
    if (!value) return CimValue::nullOf(type);
    CimValue result = CimValue::nullOf(type);
    result.null = (type & (CMPI_ARRAY | CMPI_ENC)) && !value->string; // all encapsulated members are one pointer
    if (result.null) return result;
    if (type & CMPI_ARRAY) {
        result = data(value->array).value;
        if (result.type != type)
            throw Refusal{CMPI_RC_ERR_TYPE_MISMATCH, "the array is " + typeName(result.type) + ", not " + typeName(type)};
    } else if (type == CMPI_string) {
        result.string = data(value->string).text;
    } else if (type == CMPI_dateTime) {
        result.string = data(value->dateTime).text;
    } else if (type == CMPI_ref) {
        result.object = std::make_shared<CimObject>(data(value->ref).object);
    } else if (type == CMPI_instance) {
        result.object = std::make_shared<CimObject>(data(value->inst).object);
    } else if (type & CMPI_ENC) {
        throw Refusal{CMPI_RC_ERR_INVALID_DATA_TYPE, "values of " + typeName(type) + " are not kept"};
    } else {
        result.number = *value;
    }
    return result;
}

// The host's value as the provider sees it, with objects of its own.
CMPIData shown(const CimValue& value, CMPIValueState state = CMPI_goodValue) {
    CMPIData result{value.type, state, value.number};
    if (value.null) {
        result.value = {};
        result.state |= CMPI_nullValue;
    } else if (value.type & CMPI_ARRAY) {
        result.value.array = make<CMPIArray>({value});
    } else if (value.type == CMPI_string) {
        result.value.string = make<CMPIString>({value.string});
    } else if (value.type == CMPI_dateTime) {
        result.value.dateTime = make<CMPIDateTime>({value.string});
    } else if (value.type == CMPI_ref) {
        result.value.ref = make<CMPIObjectPath>({*value.object});
    } else if (value.type == CMPI_instance) {
        result.value.inst = make<CMPIInstance>({*value.object, {}});
    }
    return result;
}

CMPIData named(const CimValues& values, const char* name, CMPIValueState state = CMPI_goodValue) {
    const CimValue* value = find(values, given(name));
    if (!value) throw Refusal{CMPI_RC_ERR_NO_SUCH_PROPERTY};
    return shown(*value, state);
}

CMPIData numbered(const CimValues& values, CMPICount index, CMPIString** name, CMPIValueState state = CMPI_goodValue) {
    if (index >= values.size()) throw Refusal{CMPI_RC_ERR_NO_SUCH_PROPERTY, "there is no item " + std::to_string(index)};
    if (name) *name = make<CMPIString>({values[index].first});
    return shown(values[index].second, state);
}

void set(CimValues& values, const std::string& name, CimValue value) {
    for (auto& [key, present] : values)
        if (sameName(key, name)) return void(present = std::move(value));
    values.emplace_back(name, std::move(value));
}

void checkType(const std::string& where, const CimFeature* declared, CMPIType type) {
    if (!declared) throw Refusal{CMPI_RC_ERR_NO_SUCH_PROPERTY, where + " is not declared"};
    if (declared->type != type)
        throw Refusal{CMPI_RC_ERR_TYPE_MISMATCH, where + " is declared " + typeName(declared->type) + ", not " + typeName(type)};
}

const CimClass& declaredClass(const std::string& nameSpace, const std::string& className) {
    if (!current->host->classes.hasNameSpace(nameSpace))
        throw Refusal{CMPI_RC_ERR_INVALID_NAMESPACE, "there is no namespace \"" + nameSpace + "\""};
    const CimClass* found = current->host->classes.find(nameSpace, className);
    if (!found) throw Refusal{CMPI_RC_ERR_INVALID_CLASS, "no class " + className + " is declared in " + nameSpace};
    return *found;
}

void checkProperty(const CimObject& object, const std::string& name, CMPIType type) {
    declaredClass(object.nameSpace, object.className);
    checkType(object.className + "." + name, current->host->classes.property(object.nameSpace, object.className, name), type);
}

template <class C>
CMPIStatus release(C* object) {
    return act(
        "release", object, [&] { end(&held(object), "it was released"); }, true);
}

template <class C>
C* clone(const C* object, CMPIStatus* rc) {
    return call("clone", object, rc, [&] { return make<C>(data(object)); });
}
template <class C>
C* noClone(const C*, CMPIStatus* rc) {
    if (rc) *rc = {CMPI_RC_ERR_NOT_SUPPORTED, nullptr};
    return nullptr;
}

// Stands for any function with a signature that the host does not offer: status 7.
struct Unsupported {
    static void say(CMPIStatus* status) {
        if (status) *status = {CMPI_RC_ERR_NOT_SUPPORTED, nullptr};
    }
    template <class T>
    static void say(T) {}
    template <class R, class... A>
    static R answer(A... arguments) {
        (say(arguments), ...);
        if constexpr (std::is_same_v<R, CMPIStatus>)
            return {CMPI_RC_ERR_NOT_SUPPORTED, nullptr};
        else
            return R();
    }
    template <class R, class... A>
    using Function = R (*)(A...);
    template <class R, class... A>
    operator Function<R, A...>() const {
        return answer<R, A...>;
    }
};
constexpr Unsupported unsupported;

CMPIString* noMessage(const CMPIBroker*, const char*, const char*, CMPIStatus* rc, CMPICount, ...) {
    Unsupported::say(rc);
    return nullptr;
}

// Stands for a function without a signature: nothing sensible can be answered.
#define MISSING(name)                                                          \
    [] {                                                                       \
        std::fprintf(stderr, "the object manager has no function " name "\n"); \
        std::abort();                                                          \
    }

const CMPIStringFT Kind<CMPIString>::table = {CMPICurrentVersion, release, clone, [](const CMPIString* string, CMPIStatus* rc) {
                                                  return call("getCharPtr", string, rc, [&] { return data(string).text.c_str(); });
                                              }};

const CMPIDateTimeFT Kind<CMPIDateTime>::table = {
    CMPICurrentVersion,
    release,
    clone,
    unsupported,
    [](const CMPIDateTime* time, CMPIStatus* rc) {
        return call("getStringFormat", time, rc, [&] { return make<CMPIString>({data(time).text}); });
    },
    [](const CMPIDateTime* time, CMPIStatus* rc) {
        return call("isInterval", time, rc, [&] { return CMPIBoolean(data(time).text[21] == ':'); });
    }};

const CMPISelectExpFT Kind<CMPISelectExp>::table = {CMPICurrentVersion,
                                                    release,
                                                    clone,
                                                    unsupported,
                                                    [](const CMPISelectExp* filter, CMPIStatus* rc) {
                                                        return call("getString", filter, rc,
                                                                    [&] { return make<CMPIString>({data(filter).query}); });
                                                    },
                                                    MISSING("getDOC"),
                                                    MISSING("getCOD"),
                                                    MISSING("evaluateUsingAccessor")};

using PathText = std::string CimObject::*;
template <PathText member>
CMPIStatus setText(CMPIObjectPath* path, const char* text) {
    return act(member == &CimObject::host ? "setHostname" : "set", path, [&] { data(path).object.*member = given(text); });
}
template <PathText member>
CMPIString* getText(const CMPIObjectPath* path, CMPIStatus* rc) {
    constexpr const char* name = member == &CimObject::host        ? "getHostname"
                                 : member == &CimObject::nameSpace ? "getNameSpace"
                                                                   : "getClassName";
    return call(name, path, rc, [&] { return make<CMPIString>({data(path).object.*member}); });
}

const CMPIObjectPathFT Kind<CMPIObjectPath>::table = {
    CMPICurrentVersion,
    release,
    clone,
    setText<&CimObject::nameSpace>,
    getText<&CimObject::nameSpace>,
    setText<&CimObject::host>,
    getText<&CimObject::host>,
    setText<&CimObject::className>,
    getText<&CimObject::className>,
    [](CMPIObjectPath* path, const char* name, const CMPIValue* value, CMPIType type) {
        return act("addKey", path, [&] {
            CimObject& object = data(path).object;
            CimValue key = copied(value, type);
            const CimFeature* declared = current->host->classes.property(object.nameSpace, object.className, given(name));
            const bool integer = declared && declared->type >= CMPI_uint8 && declared->type <= CMPI_sint64;
            checkProperty(object, name, integer && key.type == CMPI_keyInteger ? declared->type : key.type);
            set(object.keys, name, std::move(key));
        });
    },
    [](const CMPIObjectPath* path, const char* name, CMPIStatus* rc) {
        return call("getKey", path, rc, [&] { return named(data(path).object.keys, name, CMPI_keyValue); });
    },
    [](const CMPIObjectPath* path, CMPICount index, CMPIString** name, CMPIStatus* rc) {
        return call("getKeyAt", path, rc, [&] { return numbered(data(path).object.keys, index, name, CMPI_keyValue); });
    },
    [](const CMPIObjectPath* path, CMPIStatus* rc) {
        return call("getKeyCount", path, rc, [&] { return CMPICount(data(path).object.keys.size()); });
    },
    unsupported,
    unsupported,
    MISSING("getClassQualifier"),
    MISSING("getPropertyQualifier"),
    MISSING("getMethodQualifier"),
    MISSING("getParameterQualifier"),
    [](const CMPIObjectPath* path, CMPIStatus* rc) {
        return call("toString", path, rc, [&] { return make<CMPIString>({data(path).object.path()}); });
    }};

CMPIValueState stateOf(const CimObject& instance, const std::string& name) {
    const CimFeature* declared = current->host->classes.property(instance.nameSpace, instance.className, name);
    return declared && declared->key ? CMPI_keyValue : CMPI_goodValue;
}

const CMPIInstanceFT Kind<CMPIInstance>::table = {
    CMPICurrentVersion,
    release,
    clone,
    [](const CMPIInstance* instance, const char* name, CMPIStatus* rc) {
        return call("getProperty", instance, rc, [&] {
            const CimObject& object = data(instance).object;
            return named(object.properties, name, stateOf(object, given(name)));
        });
    },
    [](const CMPIInstance* instance, CMPICount index, CMPIString** name, CMPIStatus* rc) {
        return call("getPropertyAt", instance, rc, [&] {
            const CimObject& object = data(instance).object;
            const bool there = index < object.properties.size();
            return numbered(object.properties, index, name, there ? stateOf(object, object.properties[index].first) : 0);
        });
    },
    [](const CMPIInstance* instance, CMPIStatus* rc) {
        return call("getPropertyCount", instance, rc, [&] { return CMPICount(data(instance).object.properties.size()); });
    },
    [](CMPIInstance* instance, const char* name, const CMPIValue* value, CMPIType type) {
        return act("setProperty", instance, [&] {
            Instance& target = data(instance);
            CimValue property = copied(value, type);
            checkProperty(target.object, given(name), property.type);
            const auto listed = [&](const std::string& other) { return sameName(other, name); };
            if (!target.filter || std::any_of(target.filter->begin(), target.filter->end(), listed))
                set(target.object.properties, name, std::move(property));
        });
    },
    [](const CMPIInstance* instance, CMPIStatus* rc) {
        return call("getObjectPath", instance, rc, [&] {
            CimObject path = data(instance).object;
            path.properties.clear();
            return make<CMPIObjectPath>({std::move(path)});
        });
    },
    [](CMPIInstance* instance, const char** properties, const char**) {
        return act("setPropertyFilter", instance, [&] {
            auto& filter = data(instance).filter;
            filter.reset();
            if (!properties) return;
            for (filter.emplace(); *properties; ++properties) filter->push_back(*properties);
        });
    },
    unsupported,
    unsupported};

const CMPIArgsFT Kind<CMPIArgs>::table = {CMPICurrentVersion,
                                          release,
                                          clone,
                                          [](CMPIArgs* args, const char* name, const CMPIValue* value, CMPIType type) {
                                              return act("addArg", args, [&] {
                                                  Args& target = data(args);
                                                  CimValue argument = copied(value, type);
                                                  if (target.method) {
                                                      const CimFeature* declared = target.method->parameter(given(name));
                                                      checkType(target.method->name + "(" + name + ")",
                                                                declared && declared->out ? declared : nullptr, argument.type);
                                                  }
                                                  set(target.values, given(name), std::move(argument));
                                              });
                                          },
                                          [](const CMPIArgs* args, const char* name, CMPIStatus* rc) {
                                              return call("getArg", args, rc, [&] { return named(data(args).values, name); });
                                          },
                                          [](const CMPIArgs* args, CMPICount index, CMPIString** name, CMPIStatus* rc) {
                                              return call("getArgAt", args, rc, [&] { return numbered(data(args).values, index, name); });
                                          },
                                          [](const CMPIArgs* args, CMPIStatus* rc) {
                                              return call("getArgCount", args, rc, [&] { return CMPICount(data(args).values.size()); });
                                          }};

const CMPIArrayFT Kind<CMPIArray>::table = {
    CMPICurrentVersion,
    release,
    clone,
    [](const CMPIArray* array, CMPIStatus* rc) {
        return call("getSize", array, rc, [&] { return CMPICount(data(array).value.elements.size()); });
    },
    [](const CMPIArray* array, CMPIStatus* rc) {
        return call("getSimpleType", array, rc, [&] { return CMPIType(data(array).value.type & ~CMPI_ARRAY); });
    },
    [](const CMPIArray* array, CMPICount index, CMPIStatus* rc) {
        return call("getElementAt", array, rc, [&] {
            const auto& elements = data(array).value.elements;
            if (index >= elements.size()) throw Refusal{CMPI_RC_ERR_NOT_FOUND, "there is no element " + std::to_string(index)};
            return shown(elements[index]);
        });
    },
    [](CMPIArray* array, CMPICount index, const CMPIValue* value, CMPIType type) {
        return act("setElementAt", array, [&] {
            CimValue& target = data(array).value;
            if (index >= target.elements.size()) throw Refusal{CMPI_RC_ERR_NOT_FOUND, "there is no element " + std::to_string(index)};
            CimValue element = copied(value, type);
            if (element.type != (target.type & ~CMPI_ARRAY))
                throw Refusal{CMPI_RC_ERR_TYPE_MISMATCH, typeName(type) + " in an array of type " + typeName(target.type)};
            target.elements[index] = std::move(element);
        });
    }};

const CMPIContextFT Kind<CMPIContext>::table = {
    CMPICurrentVersion,
    release,
    noClone,
    [](const CMPIContext* context, const char* name, CMPIStatus* rc) {
        return call("getEntry", context, rc, [&] { return named(data(context).entries, name); });
    },
    [](const CMPIContext* context, CMPICount index, CMPIString** name, CMPIStatus* rc) {
        return call("getEntryAt", context, rc, [&] { return numbered(data(context).entries, index, name); });
    },
    [](const CMPIContext* context, CMPIStatus* rc) {
        return call("getEntryCount", context, rc, [&] { return CMPICount(data(context).entries.size()); });
    },
    [](const CMPIContext* context, const char* name, const CMPIValue* value, CMPIType type) {
        return act("addEntry", context, [&] { set(data(context).entries, given(name), copied(value, type)); });
    }};

const CMPIResultFT Kind<CMPIResult>::table = {
    CMPICurrentVersion,
    release,
    noClone,
    [](const CMPIResult* result, const CMPIValue* value, CMPIType type) {
        return act("returnData", result, [&] {
            CimAnswer& answer = *data(result).answer;
            CimValue returned = copied(value, type);
            if (answer.method && answer.method->type != returned.type)
                throw Refusal{CMPI_RC_ERR_TYPE_MISMATCH,
                              answer.method->name + " returns " + typeName(answer.method->type) + ", not " + typeName(returned.type)};
            answer.value = std::move(returned);
        });
    },
    [](const CMPIResult* result, const CMPIInstance* instance) {
        return act("returnInstance", result, [&] { data(result).answer->objects.push_back(data(instance).object); });
    },
    [](const CMPIResult* result, const CMPIObjectPath* path) {
        return act("returnObjectPath", result, [&] { data(result).answer->objects.push_back(data(path).object); });
    },
    [](const CMPIResult* result) { return act("returnDone", result, [&] { ++data(result).answer->done; }); },
    unsupported};

bool isDateTime(const std::string& text) {
    if (text.size() != 25) return false;
    for (std::size_t i = 0; i < text.size(); ++i) {
        const bool fits = i == 14   ? text[i] == '.'
                          : i == 21 ? text[i] == '+' || text[i] == '-' || text[i] == ':'
                                    : (text[i] >= '0' && text[i] <= '9') || text[i] == '*';
        if (!fits) return false;
    }
    return true;
}

const CMPIBrokerEncFT encapsulation = {
    CMPICurrentVersion,
    [](const CMPIBroker* broker, const CMPIObjectPath* path, CMPIStatus* rc) {
        return call("newInstance", broker, rc, [&] {
            const CimObject& object = data(path).object;
            declaredClass(object.nameSpace, object.className);
            return make<CMPIInstance>({object, {}});
        });
    },
    [](const CMPIBroker* broker, const char* nameSpace, const char* className, CMPIStatus* rc) {
        return call("newObjectPath", broker, rc, [&] {
            declaredClass(given(nameSpace), given(className));
            return make<CMPIObjectPath>({CimObject{{}, nameSpace, className, {}, {}}});
        });
    },
    [](const CMPIBroker* broker, CMPIStatus* rc) { return call("newArgs", broker, rc, [&] {
                                                       return make<CMPIArgs>({{}, nullptr});
                                                   }); },
    [](const CMPIBroker* broker, const char* text, CMPIStatus* rc) {
        return call("newString", broker, rc, [&] {
            if (!fitsXml(given(text))) throw Refusal{CMPI_RC_ERR_INVALID_PARAMETER, "no client can read the text " + given(text)};
            return make<CMPIString>({given(text)});
        });
    },
    [](const CMPIBroker* broker, CMPICount count, CMPIType type, CMPIStatus* rc) {
        return call("newArray", broker, rc, [&] {
            if (type & CMPI_ARRAY) throw Refusal{CMPI_RC_ERR_INVALID_PARAMETER, "an array of arrays: " + typeName(type)};
            const CMPIType element = type == CMPI_chars ? CMPI_string : type;
            return make<CMPIArray>({CimValue::arrayOf(element, std::vector(count, CimValue::nullOf(element)))});
        });
    },
    unsupported, unsupported,
    [](const CMPIBroker* broker, const char* text, CMPIStatus* rc) {
        return call("newDateTimeFromChars", broker, rc, [&] {
            if (!isDateTime(given(text))) throw Refusal{CMPI_RC_ERR_INVALID_PARAMETER};
            return make<CMPIDateTime>({text});
        });
    },
    unsupported,
    [](const CMPIBroker* broker, const CMPIObjectPath* path, const char* ancestor, CMPIStatus* rc) {
        return call("classPathIsA", broker, rc, [&] {
            const CimObject& object = data(path).object;
            const ClassRepository& classes = current->host->classes;
            if (!classes.find(object.nameSpace, object.className)) throw Refusal{CMPI_RC_ERR_INVALID_CLASS};
            return CMPIBoolean(classes.isA(object.nameSpace, object.className, given(ancestor)));
        });
    },
    unsupported, unsupported, unsupported, noMessage,
    // clang-format off
    MISSING("logMessage"), MISSING("trace"), MISSING("newCMPIError"), MISSING("openMessageFile"), MISSING("closeMessageFile"),
    MISSING("getMessage2")};
// clang-format on

const CMPIBrokerFT functions = {
    0, CMPICurrentVersion, "cimhost",
    [](const CMPIBroker* broker, const CMPIContext* context) {
        return call("prepareAttachThread", broker, nullptr, [&] { // belongs to no request: it ends with the detach
            return make<CMPIContext>(hostOf(broker), {data(context).entries, true, nullptr}, nullptr);
        });
    },
    [](const CMPIBroker* broker, const CMPIContext* context) {
        return act(
            "attachThread", broker,
            [&] {
                Context& prepared = data(context);
                if (current) throw Refusal{CMPI_RC_ERR_FAILED, "the thread is attached or runs a request"};
                if (!prepared.prepared || prepared.thread)
                    throw Refusal{CMPI_RC_ERR_INVALID_PARAMETER, "the context is not prepared or in use"};
                prepared.thread = std::make_unique<CimScope>(hostOf(broker), "its thread was detached");
                current = prepared.thread.get();
            },
            true);
    },
    [](const CMPIBroker* broker, const CMPIContext* context) {
        return act("detachThread", broker, [&] {
            Held<CMPIContext>& attached = held(context);
            if (!attached.data.thread || attached.data.thread.get() != current)
                throw Refusal{CMPI_RC_ERR_INVALID_PARAMETER, "the thread is not attached with this context"};
            end(*current);
            current = nullptr;
            end(&attached, "its thread was detached");
        });
    },
    [](const CMPIBroker* broker, const CMPIContext* context, const char* nameSpace, const CMPIInstance* instance) {
        return act("deliverIndication", broker, [&] {
            data(context);
            CimObject indication = data(instance).object;
            indication.nameSpace = given(nameSpace);
            declaredClass(indication.nameSpace, indication.className);
            CimHostState& host = *hostOf(broker);
            const std::lock_guard lock(host.mutex);
            host.indications.push_back(std::move(indication));
            host.delivered.notify_all();
        });
    },
    // clang-format off
    MISSING("enumerateInstanceNames"), MISSING("getInstance"), MISSING("createInstance"), MISSING("modifyInstance"),
    MISSING("deleteInstance"), MISSING("execQuery"), MISSING("enumerateInstances"), MISSING("associators"), MISSING("associatorNames"),
    MISSING("references"), MISSING("referenceNames"), MISSING("invokeMethod"), MISSING("setProperty"), MISSING("getProperty")};
// clang-format on

const CMPIBrokerExtFT extensions = {CMPICurrentVersion,          MISSING("resolveFileName"),   MISSING("newThread"),
                                    MISSING("joinThread"),       MISSING("exitThread"),        MISSING("cancelThread"),
                                    MISSING("threadSleep"),      MISSING("threadOnce"),        MISSING("createThreadKey"),
                                    MISSING("destroyThreadKey"), MISSING("getThreadSpecific"), MISSING("setThreadSpecific"),
                                    MISSING("newMutex"),         MISSING("destroyMutex"),      MISSING("lockMutex"),
                                    MISSING("unlockMutex"),      MISSING("newCondition"),      MISSING("destroyCondition"),
                                    MISSING("condWait"),         MISSING("timedCondWait"),     MISSING("signalCondition")};

const CMPIBrokerMemFT memory = {CMPICurrentVersion,      MISSING("mark"),           MISSING("release"),      MISSING("cmpiMalloc"),
                                MISSING("cmpiCalloc"),   MISSING("cmpiRealloc"),    MISSING("cmpiStrDup"),   MISSING("cmpiFree"),
                                MISSING("freeInstance"), MISSING("freeObjectPath"), MISSING("freeArgs"),     MISSING("freeString"),
                                MISSING("freeArray"),    MISSING("freeDateTime"),   MISSING("freeSelectExp")};

} // namespace

CimHost::CimHost(ClassRepository classes) : m_state(new CimHostState) {
    m_state->classes = std::move(classes);
    m_state->broker = {m_state.get(), &functions, &encapsulation, &extensions, &memory};
}

CimHost::~CimHost() = default;

const CMPIBroker* CimHost::broker() const { return &m_state->broker; }
const ClassRepository& CimHost::classes() const { return m_state->classes; }

std::vector<std::string> CimHost::refusals() const {
    const std::lock_guard lock(m_state->mutex);
    return m_state->refusals;
}

void CimHost::fail(const std::string& function, int nth, CMPIrc status) {
    const std::lock_guard lock(m_state->mutex);
    m_state->failures[function][nth] = status;
}

std::vector<CimObject> CimHost::indications() const {
    const std::lock_guard lock(m_state->mutex);
    return m_state->indications;
}

bool CimHost::waitForIndications(std::size_t count, std::chrono::milliseconds time) const {
    std::unique_lock lock(m_state->mutex);
    return m_state->delivered.wait_for(lock, time, [&] { return m_state->indications.size() >= count; });
}

CimRequest::CimRequest(CimHost& host, std::optional<std::string> user)
    : m_scope(new CimScope{host.m_state.get(), "its request is over"}), m_outer(current) {
    current = m_scope.get();
    CimValues entries = {{CMPIInvocationFlags, CimValue(CMPI_uint32, "0")}};
    if (user) entries.emplace_back(CMPIPrincipal, CimValue(CMPI_string, *user));
    m_context = make<CMPIContext>({std::move(entries), false, nullptr});
    m_result = make<CMPIResult>({&answer});
}

CimRequest::~CimRequest() {
    end(*m_scope);
    current = m_outer;
}

CMPIObjectPath* CimRequest::path(const CimObject& path) const { return make<CMPIObjectPath>({path}); }
CMPIInstance* CimRequest::instance(const CimObject& instance) const { return make<CMPIInstance>({instance, {}}); }
CMPIArgs* CimRequest::args(const CimValues& values) const { return make<CMPIArgs>({values, nullptr}); }
CMPIArgs* CimRequest::outArgs(const CimMethod* method) const { return make<CMPIArgs>({{}, method}); }
CMPISelectExp* CimRequest::filter(const std::string& query) const { return make<CMPISelectExp>({query}); }

CimObject CimRequest::read(const CMPIObjectPath* path) { return data(path).object; }
CimObject CimRequest::read(const CMPIInstance* instance) { return data(instance).object; }
CimValues CimRequest::read(const CMPIArgs* args) { return data(args).values; }
