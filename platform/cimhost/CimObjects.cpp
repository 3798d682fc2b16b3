// What a provider can do with each kind of object that it holds.
#include "platform/cimhost/CimObjects.h"

#include <algorithm>

namespace cimhost {

void end(CimShell* shell, const char* reason) {
    const char* none = nullptr;
    if (shell->ended.compare_exchange_strong(none, reason)) shell->poison();
}

void end(CimScope& scope) {
    for (CimShell* object : scope.objects) end(object, scope.end);
    scope.objects.clear();
}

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

void declaredClass(const std::string& nameSpace, const std::string& className) {
    if (!current->host->classes.hasNameSpace(nameSpace))
        throw Refusal{CMPI_RC_ERR_INVALID_NAMESPACE, "there is no namespace \"" + nameSpace + "\""};
    if (!current->host->classes.find(nameSpace, className))
        throw Refusal{CMPI_RC_ERR_INVALID_CLASS, "no class " + className + " is declared in " + nameSpace};
}

namespace {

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

CMPIValueState stateOf(const CimObject& instance, const std::string& name) {
    const CimFeature* declared = current->host->classes.property(instance.nameSpace, instance.className, name);
    return declared && declared->key ? CMPI_keyValue : CMPI_goodValue;
}

using PathText = std::string CimObject::*;
CMPIStatus setText(const char* function, CMPIObjectPath* path, PathText member, const char* text) {
    return act(function, path, [&] { data(path).object.*member = given(text); });
}

CMPIString* getText(const char* function, const CMPIObjectPath* path, PathText member, CMPIStatus* rc) {
    return call(function, path, rc, [&] { return make<CMPIString>({data(path).object.*member}); });
}

} // namespace

const CMPIStringFT Kind<CMPIString>::table = {
    CMPICurrentVersion,
    release,
    clone,
    [](const CMPIString* string, CMPIStatus* rc) { return call("getCharPtr", string, rc, [&] { return data(string).text.c_str(); }); },
};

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
    },
};

const CMPISelectExpFT Kind<CMPISelectExp>::table = {
    CMPICurrentVersion,
    release,
    clone,
    unsupported,
    [](const CMPISelectExp* filter, CMPIStatus* rc) {
        return call("getString", filter, rc, [&] { return make<CMPIString>({data(filter).text}); });
    },
    MISSING("getDOC"),
    MISSING("getCOD"),
    MISSING("evaluateUsingAccessor"),
};

const CMPIObjectPathFT Kind<CMPIObjectPath>::table = {
    CMPICurrentVersion,
    release,
    clone,
    [](CMPIObjectPath* path, const char* text) { return setText("setNameSpace", path, &CimObject::nameSpace, text); },
    [](const CMPIObjectPath* path, CMPIStatus* rc) { return getText("getNameSpace", path, &CimObject::nameSpace, rc); },
    [](CMPIObjectPath* path, const char* text) { return setText("setHostname", path, &CimObject::host, text); },
    [](const CMPIObjectPath* path, CMPIStatus* rc) { return getText("getHostname", path, &CimObject::host, rc); },
    [](CMPIObjectPath* path, const char* text) { return setText("setClassName", path, &CimObject::className, text); },
    [](const CMPIObjectPath* path, CMPIStatus* rc) { return getText("getClassName", path, &CimObject::className, rc); },
    [](CMPIObjectPath* path, const char* name, const CMPIValue* value, CMPIType type) {
        return act("addKey", path, [&] {
            CimObject& object = data(path).object;
            CimValue key = copied(value, type);
            const CimFeature* declared = current->host->classes.property(object.nameSpace, object.className, given(name));
            const bool integer = declared && isInteger(declared->type);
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
    },
};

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
    unsupported,
};

const CMPIArgsFT Kind<CMPIArgs>::table = {
    CMPICurrentVersion,
    release,
    clone,
    [](CMPIArgs* args, const char* name, const CMPIValue* value, CMPIType type) {
        return act("addArg", args, [&] {
            Args& target = data(args);
            CimValue argument = copied(value, type);
            if (target.method) {
                const CimFeature* declared = target.method->parameter(given(name));
                checkType(target.method->name + "(" + name + ")", declared && declared->out ? declared : nullptr, argument.type);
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
    [](const CMPIArgs* args, CMPIStatus* rc) { return call("getArgCount", args, rc, [&] { return CMPICount(data(args).values.size()); }); },
};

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
    },
};

const CMPIContextFT Kind<CMPIContext>::table = {
    CMPICurrentVersion,
    release,
    unsupported,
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
    },
};

const CMPIResultFT Kind<CMPIResult>::table = {
    CMPICurrentVersion,
    release,
    unsupported,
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
    unsupported,
};

} // namespace cimhost
