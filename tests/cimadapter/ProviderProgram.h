// The whole provider linked into the test program, behind the strict object manager, on a host without controllers.
#pragma once

#include <string>

#include "CIM_Providers/adapter/CMPIAdapter.h"
#include "platform/cimhost/CimProvider.h"
#include "tests/util/HostFolder.h"

extern "C" {
// Declares the provider's four factories and puts one of them behind a simulated host, so that
// tests call the provider through the same interface as an object manager. ProviderProgram owns
// host and provider, and making it already starts the provider.
CMPIInstanceMI* qorRAIDProvider15_Create_InstanceMI(const CMPIBroker*, const CMPIContext*, CMPIStatus*);
CMPIAssociationMI* qorRAIDProvider15_Create_AssociationMI(const CMPIBroker*, const CMPIContext*, CMPIStatus*);
CMPIIndicationMI* qorRAIDProvider15_Create_IndicationMI(const CMPIBroker*, const CMPIContext*, CMPIStatus*);
CMPIMethodMI* qorRAIDProvider15_Create_MethodMI(const CMPIBroker*, const CMPIContext*, CMPIStatus*);
}

constexpr char smi[] = "root/wyx/qor/smi_15", interop[] = "root/interop";

inline ClassRepository providerClasses() {
    ClassRepository classes;
    classes.readFile(ClassRepository::parentsFile());
    classes.readFolder(SOURCE_DIR "/schema");
    return classes;
}

inline CimObject object(const char* nameSpace, const char* cls, const CimValues& keys = {}) { return {{}, nameSpace, cls, keys, {}}; }

struct ProviderProgram {
    // A first request, whose answer is not used, brings the provider up.
    ProviderProgram() { provider.names(object(smi, "QOR_HostComputerSystem")); }
    std::string refusals() const {
        // One line for each refusal: empty text means none, and a failed comparison shows them
        // all.
        std::string all;
        for (const std::string& line : host.refusals()) all += line + "\n";
        return all;
    }

    // Has to come before provider, which is built from it.
    CimHost host{providerClasses()};
    decltype(&qorRAIDProvider15_Create_InstanceMI) linked = qorRAIDProvider15_Create_InstanceMI;
    CimProvider provider{host, "", "qorRAIDProvider15"};
};
