// The broker that a provider gets: what it makes objects with, attaches its threads to and delivers indications through.
#include <algorithm>
#include <locale>

#include "platform/cimhost/CimObjects.h"

namespace cimhost {
namespace {

// Answers travel as XML, which is UTF-8 without control characters.
bool fitsXml(const std::string& text) {
    const auto& utf8 = std::use_facet<std::codecvt<char32_t, char8_t, std::mbstate_t>>(std::locale::classic());
    const auto* const start = reinterpret_cast<const char8_t*>(text.data());
    std::mbstate_t state{};
    return utf8.length(state, start, start + text.size(), text.size()) == static_cast<int>(text.size()) &&
           std::none_of(text.begin(), text.end(), [](unsigned char c) { return c < ' ' && c != '\t' && c != '\n' && c != '\r'; });
}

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

CMPIString* noMessage(const CMPIBroker*, const char*, const char*, CMPIStatus* rc, CMPICount, ...) {
    Unsupported::say(rc);
    return nullptr;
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
            if (host.onIndication) host.onIndication(host.indications.back());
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

const CMPIBroker brokerFunctions = {nullptr, &functions, &encapsulation, &extensions, &memory};

} // namespace cimhost
