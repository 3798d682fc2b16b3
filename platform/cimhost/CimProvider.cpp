// Loads a provider through its factories and runs operations against its interfaces.
#include "platform/cimhost/CimProvider.h"

#include <dlfcn.h>

#include <stdexcept>
#include <utility>

namespace {

const char* orNull(const std::string& text) { return text.empty() ? nullptr : text.c_str(); }

// The list form that providers get: names, then null; no list at all for all properties.
class PropertyList {
public:
    explicit PropertyList(const CimProvider::Properties& properties) : m_given(properties) {
        if (!properties) return;
        for (const std::string& name : *properties) m_names.push_back(name.c_str());
        m_names.push_back(nullptr);
    }
    const char** get() { return m_given ? m_names.data() : nullptr; }

private:
    const bool m_given;
    std::vector<const char*> m_names;
};

void* load(const std::string& library) {
    void* const handle = dlopen(orNull(library), RTLD_NOW | RTLD_LOCAL);
    if (!handle) throw std::runtime_error(dlerror());
    return handle;
}

bool stays(CMPIrc cleanedUp) { return cleanedUp == CMPI_RC_DO_NOT_UNLOAD || cleanedUp == CMPI_RC_NEVER_UNLOAD; }

CimObject pathOf(CimObject instance) {
    instance.properties.clear();
    return instance;
}

} // namespace

CimProvider::CimProvider(CimHost& host, const std::string& library, std::string name)
    : m_host(host), m_file(library), m_name(std::move(name)), m_library(load(library)) {}

CimProvider::~CimProvider() {
    if (!stays(cleanup()) && m_library) dlclose(m_library);
}

template <class MI>
MI* CimProvider::interface(MI*& slot, const char* kind, const CimRequest& request) {
    using Factory = MI* (*)(const CMPIBroker*, const CMPIContext*, CMPIStatus*);
    if (!m_library) m_library = load(m_file);
    if (!slot) {
        const std::string symbol = m_name + "_Create_" + kind + "MI";
        const auto factory = reinterpret_cast<Factory>(dlsym(m_library, symbol.c_str()));
        if (!factory) throw std::runtime_error("the provider has no " + symbol);
        CMPIStatus status{CMPI_RC_OK, nullptr};
        slot = factory(m_host.broker(), request.context(), &status);
        if (!slot) throw std::runtime_error(symbol + " gave no interface");
    }
    return slot;
}

void CimProvider::start() { interface(m_instance, "Instance", CimRequest(m_host, user)); }

template <class MI, class Operation>
CimAnswer CimProvider::ask(MI*& slot, const char* kind, Operation operation, const CimMethod* method) {
    CimRequest request(m_host, user);
    request.answer.method = method;
    MI* const mi = interface(slot, kind, request);
    const CMPIStatus status = operation(mi, request);
    request.answer.rc = status.rc;
    if (!CMIsNullObject(status.msg)) request.answer.message = CMGetCharsPtr(status.msg, nullptr);
    return std::move(request.answer);
}

CimAnswer CimProvider::names(const CimObject& classPath) {
    return ask(m_instance, "Instance", [&](auto* mi, const CimRequest& r) {
        return mi->ft->enumerateInstanceNames(mi, r.context(), r.result(), r.path(classPath));
    });
}

CimAnswer CimProvider::enumerate(const CimObject& classPath, const Properties& properties) {
    return ask(m_instance, "Instance", [&](auto* mi, const CimRequest& r) {
        return mi->ft->enumerateInstances(mi, r.context(), r.result(), r.path(classPath), PropertyList(properties).get());
    });
}

CimAnswer CimProvider::get(const CimObject& path, const Properties& properties) {
    return ask(m_instance, "Instance", [&](auto* mi, const CimRequest& r) {
        return mi->ft->getInstance(mi, r.context(), r.result(), r.path(path), PropertyList(properties).get());
    });
}

CimAnswer CimProvider::create(const CimObject& instance) {
    return ask(m_instance, "Instance", [&](auto* mi, const CimRequest& r) {
        return mi->ft->createInstance(mi, r.context(), r.result(), r.path(pathOf(instance)), r.instance(instance));
    });
}

CimAnswer CimProvider::modify(const CimObject& instance, const Properties& properties) {
    return ask(m_instance, "Instance", [&](auto* mi, const CimRequest& r) {
        return mi->ft->modifyInstance(mi, r.context(), r.result(), r.path(pathOf(instance)), r.instance(instance),
                                      PropertyList(properties).get());
    });
}

CimAnswer CimProvider::remove(const CimObject& path) {
    return ask(m_instance, "Instance",
               [&](auto* mi, const CimRequest& r) { return mi->ft->deleteInstance(mi, r.context(), r.result(), r.path(path)); });
}

CimAnswer CimProvider::query(const CimObject& classPath, const std::string& query, const std::string& language) {
    return ask(m_instance, "Instance", [&](auto* mi, const CimRequest& r) {
        return mi->ft->execQuery(mi, r.context(), r.result(), r.path(classPath), query.c_str(), language.c_str());
    });
}

CimAnswer CimProvider::associators(const CimObject& path, const Walk& w, const Properties& properties) {
    return ask(m_association, "Association", [&](auto* mi, const CimRequest& r) {
        return mi->ft->associators(mi, r.context(), r.result(), r.path(path), orNull(w.associationClass), orNull(w.resultClass),
                                   orNull(w.role), orNull(w.resultRole), PropertyList(properties).get());
    });
}

CimAnswer CimProvider::associatorNames(const CimObject& path, const Walk& w) {
    return ask(m_association, "Association", [&](auto* mi, const CimRequest& r) {
        return mi->ft->associatorNames(mi, r.context(), r.result(), r.path(path), orNull(w.associationClass), orNull(w.resultClass),
                                       orNull(w.role), orNull(w.resultRole));
    });
}

CimAnswer CimProvider::references(const CimObject& path, const Walk& w, const Properties& properties) {
    return ask(m_association, "Association", [&](auto* mi, const CimRequest& r) {
        return mi->ft->references(mi, r.context(), r.result(), r.path(path), orNull(w.associationClass), orNull(w.role),
                                  PropertyList(properties).get());
    });
}

CimAnswer CimProvider::referenceNames(const CimObject& path, const Walk& w) {
    return ask(m_association, "Association", [&](auto* mi, const CimRequest& r) {
        return mi->ft->referenceNames(mi, r.context(), r.result(), r.path(path), orNull(w.associationClass), orNull(w.role));
    });
}

CimAnswer CimProvider::call(const CimObject& path, const std::string& method, const CimValues& in) {
    const CimMethod* declared = m_host.classes().method(path.nameSpace, path.className, method);
    return ask(
        m_method, "Method",
        [&](auto* mi, CimRequest& r) {
            CMPIArgs* const out = r.outArgs(declared);
            const CMPIStatus status = mi->ft->invokeMethod(mi, r.context(), r.result(), r.path(path), method.c_str(), r.args(in), out);
            r.answer.out = CimRequest::read(out);
            return status;
        },
        declared);
}

CimAnswer CimProvider::subscribe(const CimObject& classPath) { return indication(classPath, true); }
CimAnswer CimProvider::unsubscribe(const CimObject& classPath) { return indication(classPath, false); }

CimAnswer CimProvider::indication(const CimObject& classPath, bool begin) {
    return ask(m_indication, "Indication", [&](auto* mi, const CimRequest& r) {
        const auto& ft = *mi->ft;
        const char* const name = classPath.className.c_str();
        const CMPISelectExp* const filter = r.filter("SELECT * FROM " + classPath.className);
        const CMPIObjectPath* const path = r.path(classPath);
        if (!begin) {
            const CMPIStatus disabled = ft.disableIndications(mi, r.context());
            const CMPIStatus removed = ft.deActivateFilter(mi, r.context(), filter, name, path, 1);
            return disabled.rc == CMPI_RC_OK ? removed : disabled;
        }
        CMPIStatus status = ft.authorizeFilter(mi, r.context(), filter, name, path, user ? user->c_str() : "");
        if (status.rc == CMPI_RC_OK) status = ft.mustPoll(mi, r.context(), filter, name, path);
        if (status.rc == CMPI_RC_OK) status = ft.activateFilter(mi, r.context(), filter, name, path, 1);
        if (status.rc == CMPI_RC_OK) status = ft.enableIndications(mi, r.context());
        return status;
    });
}

CMPIrc CimProvider::cleanup(bool terminating) {
    CimRequest request(m_host, user);
    CMPIrc result = CMPI_RC_OK;
    const auto close = [&](auto*& mi) {
        if (!mi) return;
        const CMPIrc rc = mi->ft->cleanup(mi, request.context(), terminating).rc;
        if (rc != CMPI_RC_OK && !stays(result)) result = rc;
        if (!stays(rc)) mi = nullptr;
    };
    close(m_instance);
    close(m_association);
    close(m_method);
    close(m_indication);
    return result;
}

CMPIrc CimProvider::unload() {
    const CMPIrc rc = cleanup(false);
    if (!stays(rc) && m_library) dlclose(std::exchange(m_library, nullptr));
    return rc;
}
