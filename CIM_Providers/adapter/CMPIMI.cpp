// What an object manager finds in the provider library: four factories and the tables of their interfaces.
#include <string>

#include "CIM_Providers/adapter/CMPIAdapter.h"
#include "CIM_Providers/adapter/Provider.h"
#include "CIM_Providers/os/WYXLog.h"
#include "storlib/util/StorDebug.h"

// The storage library's logs carry this name, and go to this family of controllers.
const char* pStorLibAppName = "SMIS";
EnumStorLibType gStorDebugDefaultStorLibType = storLibQor;

namespace qor::cim::adap::cmpi {

namespace {

std::atomic<const CMPIBroker*> g_Broker = nullptr;

template <class Object>
bool valid(const Object* object) {
    return !CMIsNullObject(object);
}
bool valid(const char* text) { return text && *text; }
template <class... Arguments>
bool allValid(const Arguments*... arguments) {
    return (valid(arguments) && ...);
}

CMPIStatus refused(std::uint32_t level, CMPIrc code, const char* text) {
    WyxLogMsg(level, "%s", text);
    CMPIStatus status = {CMPI_RC_OK, nullptr};
    setStatus({nullptr, nullptr, g_Broker, &status}, code, text);
    return status;
}

// The course of every entry that needs the adapter.
template <class Call>
CMPIStatus enter(const char* operation, bool valid, const CMPIContext* context, const CMPIResult* result, Call call) {
    const WyxTraceScope trace(std::string("QorCmpiMI") + operation + "()", "Entering CMPIMI", "Exiting CMPIMI");
    if (!valid) return refused(logInfo, CMPI_RC_ERR_INVALID_PARAMETER, "The input parameters are invalid");
    CMPIAdapter* const adapter = CMPIAdapter::getInstance();
    if (!adapter) return refused(logFatal, CMPI_RC_ERR_FAILED, "Failed to get CMPIAdapter singleton instance");
    CMPIStatus status = {CMPI_RC_OK, nullptr};
    call(*adapter, Request{context, result, g_Broker, &status});
    if (status.rc != CMPI_RC_OK) WyxLogMsg(logError, "%s operation failed,                 refer previous log lines for reason", operation);
    return status;
}

// The course of an entry that has nothing to do.
CMPIStatus accept(const char* operation, bool valid) {
    const WyxTraceScope trace(std::string("QorCmpiMI") + operation + "()", "Entering CMPIMI", "Exiting CMPIMI");
    if (!valid) return refused(logInfo, CMPI_RC_ERR_INVALID_PARAMETER, "The input parameters are invalid");
    return {CMPI_RC_OK, nullptr};
}

CMPIStatus CommonCleanup(const char* name, const void* mi, const CMPIContext* context, CMPIBoolean terminating) {
    const WyxTraceScope trace(std::string(name) + "()", "Entering CMPIMI", "Exiting CMPIMI");
    if (!terminating) {
        WyxTrace("CleanUp routein called due to inactivity of provider and zero indication subscription");
        WyxTrace("Preventing provider from unloading this time");
        return {CMPI_RC_NEVER_UNLOAD, nullptr};
    }
    WyxTrace("CleanUp routein called due to cimserver shutdown");
    CMPIStatus status = {CMPI_RC_OK, nullptr};
    if (Provider::leave() && (!mi || !valid(context))) {
        WyxLogMsg(logInfo, "The input parameters are invalid");
        setStatus({nullptr, nullptr, g_Broker, &status}, CMPI_RC_OK, "Warning : The input parameters are invalid");
    }
    return status;
}

using Adapter = CMPIAdapter;

const CMPIInstanceMIFT instMIFT__ = {
    CMPICurrentVersion,
    CMPICurrentVersion,
    "instanceqorRAIDProvider15",
    [](CMPIInstanceMI* mi, const CMPIContext* ctx, CMPIBoolean terminating) {
        return CommonCleanup("QorCmpiMICleanup", mi, ctx, terminating);
    },
    [](CMPIInstanceMI* mi, const CMPIContext* ctx, const CMPIResult* result, const CMPIObjectPath* path) {
        return enter("EnumInstanceNames", mi && allValid(ctx, result, path), ctx, result,
                     [&](Adapter& adapter, const Request& request) { adapter.EnumInstanceNames(request, path); });
    },
    [](CMPIInstanceMI* mi, const CMPIContext* ctx, const CMPIResult* result, const CMPIObjectPath* path, const char** properties) {
        return enter("EnumInstances", mi && allValid(ctx, result, path), ctx, result,
                     [&](Adapter& adapter, const Request& request) { adapter.EnumInstances(request, path, properties); });
    },
    [](CMPIInstanceMI* mi, const CMPIContext* ctx, const CMPIResult* result, const CMPIObjectPath* path, const char** properties) {
        return enter("GetInstance", mi && allValid(ctx, result, path), ctx, result,
                     [&](Adapter& adapter, const Request& request) { adapter.GetInstance(request, path, properties); });
    },
    [](CMPIInstanceMI* mi, const CMPIContext* ctx, const CMPIResult* result, const CMPIObjectPath* path, const CMPIInstance* instance) {
        return enter("CreateInstance", mi && allValid(ctx, result, path, instance), ctx, result,
                     [&](Adapter& adapter, const Request& request) { adapter.CreateInstance(request, path, instance); });
    },
    [](CMPIInstanceMI* mi, const CMPIContext* ctx, const CMPIResult* result, const CMPIObjectPath* path, const CMPIInstance* instance,
       const char** properties) {
        return enter("ModifyInstance", mi && allValid(ctx, result, path, instance) && properties, ctx, result,
                     [&](Adapter& adapter, const Request& request) { adapter.ModifyInstance(request, path, instance, properties); });
    },
    [](CMPIInstanceMI* mi, const CMPIContext* ctx, const CMPIResult* result, const CMPIObjectPath* path) {
        return enter("DeleteInstance", mi && allValid(ctx, result, path), ctx, result,
                     [&](Adapter& adapter, const Request& request) { adapter.DeleteInstance(request, path); });
    },
    [](CMPIInstanceMI* mi, const CMPIContext* ctx, const CMPIResult* result, const CMPIObjectPath* path, const char* query,
       const char* language) { return accept("ExecQuery", mi && allValid(ctx, result, path, query, language)); },
};

const CMPIAssociationMIFT assocMIFT__ = {
    CMPICurrentVersion,
    CMPICurrentVersion,
    "associationqorRAIDProvider15",
    [](CMPIAssociationMI* mi, const CMPIContext* ctx, CMPIBoolean terminating) {
        return CommonCleanup("QorCmpiMIAssociationCleanup", mi, ctx, terminating);
    },
    [](CMPIAssociationMI* mi, const CMPIContext* ctx, const CMPIResult* result, const CMPIObjectPath* path, const char* association,
       const char* resultClass, const char* role, const char* resultRole, const char** properties) {
        return enter("Associators", mi && allValid(ctx, result, path), ctx, result, [&](Adapter& adapter, const Request& request) {
            adapter.Associators(request, path, association, resultClass, role, resultRole, properties);
        });
    },
    [](CMPIAssociationMI* mi, const CMPIContext* ctx, const CMPIResult* result, const CMPIObjectPath* path, const char* association,
       const char* resultClass, const char* role, const char* resultRole) {
        return enter("AssociatorNames", mi && allValid(ctx, result, path), ctx, result, [&](Adapter& adapter, const Request& request) {
            adapter.AssociatorNames(request, path, association, resultClass, role, resultRole);
        });
    },
    [](CMPIAssociationMI* mi, const CMPIContext* ctx, const CMPIResult* result, const CMPIObjectPath* path, const char* association,
       const char* role, const char** properties) {
        return enter("References", mi && allValid(ctx, result, path), ctx, result,
                     [&](Adapter& adapter, const Request& request) { adapter.References(request, path, association, role, properties); });
    },
    [](CMPIAssociationMI* mi, const CMPIContext* ctx, const CMPIResult* result, const CMPIObjectPath* path, const char* association,
       const char* role) {
        return enter("ReferenceNames", mi && allValid(ctx, result, path), ctx, result,
                     [&](Adapter& adapter, const Request& request) { adapter.ReferenceNames(request, path, association, role); });
    },
};

const CMPIIndicationMIFT indMIFT__ = {
    CMPICurrentVersion,
    CMPICurrentVersion,
    "IndicationqorRAIDProvider15",
    [](CMPIIndicationMI* mi, const CMPIContext* ctx, CMPIBoolean terminating) {
        return CommonCleanup("QorCmpiMIIndicationCleanup", mi, ctx, terminating);
    },
    [](CMPIIndicationMI* mi, const CMPIContext* ctx, const CMPISelectExp* filter, const char* cls, const CMPIObjectPath* path,
       const char* owner) { return accept("AuthorizeFilter", mi && allValid(ctx, filter, cls, path, owner)); },
    [](CMPIIndicationMI* mi, const CMPIContext* ctx, const CMPISelectExp* filter, const char* cls, const CMPIObjectPath* path) {
        return accept("MustPoll", mi && allValid(ctx, filter, cls, path));
    },
    [](CMPIIndicationMI* mi, const CMPIContext* ctx, const CMPISelectExp*, const char*, const CMPIObjectPath*, CMPIBoolean) {
        if (!mi) WyxLogMsg(logInfo, "INVALID : Indication MI");
        return enter("ActivateFilter", mi, ctx, nullptr,
                     [&](Adapter& adapter, const Request& request) { adapter.ActivateFilter(request); });
    },
    [](CMPIIndicationMI* mi, const CMPIContext* ctx, const CMPISelectExp*, const char*, const CMPIObjectPath*, CMPIBoolean) {
        return enter("DeActivateFilter", mi, ctx, nullptr, [](Adapter& adapter, const Request&) { adapter.DeActivateFilter(); });
    },
    [](CMPIIndicationMI* mi, const CMPIContext* ctx) {
        return enter("EnableIndications", mi && valid(ctx), ctx, nullptr,
                     [](Adapter& adapter, const Request&) { adapter.EnableIndications(); });
    },
    [](CMPIIndicationMI* mi, const CMPIContext* ctx) {
        return enter("DisableIndications", mi && valid(ctx), ctx, nullptr,
                     [](Adapter& adapter, const Request&) { adapter.DisableIndications(); });
    },
};

const CMPIMethodMIFT methMIFT__ = {
    CMPICurrentVersion,
    CMPICurrentVersion,
    "methodqorRAIDProvider15",
    [](CMPIMethodMI* mi, const CMPIContext* ctx, CMPIBoolean terminating) {
        return CommonCleanup("QorCmpiMIMethodCleanup", mi, ctx, terminating);
    },
    [](CMPIMethodMI* mi, const CMPIContext* ctx, const CMPIResult* result, const CMPIObjectPath* path, const char* method,
       const CMPIArgs* in, CMPIArgs* out) {
        return enter("InvokeMethod", mi && allValid(ctx, result, path, method, in, out), ctx, result,
                     [&](Adapter& adapter, const Request& request) { adapter.InvokeMethod(request, path, method, in, out); });
    },
};

template <class MI, class Table>
MI* create(const CMPIBroker* broker, const CMPIContext* context, const Table& table) {
    static MI mi = {nullptr, &table};
    g_Broker = broker;
    Provider::enter(broker, context);
    return &mi;
}

} // namespace

extern "C" {

CMPIInstanceMI* qorRAIDProvider15_Create_InstanceMI(const CMPIBroker* broker, const CMPIContext* context, CMPIStatus*) {
    return create<CMPIInstanceMI>(broker, context, instMIFT__);
}
CMPIAssociationMI* qorRAIDProvider15_Create_AssociationMI(const CMPIBroker* broker, const CMPIContext* context, CMPIStatus*) {
    return create<CMPIAssociationMI>(broker, context, assocMIFT__);
}
CMPIIndicationMI* qorRAIDProvider15_Create_IndicationMI(const CMPIBroker* broker, const CMPIContext* context, CMPIStatus*) {
    return create<CMPIIndicationMI>(broker, context, indMIFT__);
}
CMPIMethodMI* qorRAIDProvider15_Create_MethodMI(const CMPIBroker* broker, const CMPIContext* context, CMPIStatus*) {
    return create<CMPIMethodMI>(broker, context, methMIFT__);
}
}

} // namespace qor::cim::adap::cmpi
