// Extrinsic methods on a simulated controller, with every class of the provider to answer what they ask.
#pragma once

#include <string>
#include <vector>

#include "CIM_Providers/cache/Shown.h"
#include "CIM_Providers/framework/FrameworkFacade.h"
#include "CIM_Providers/framework/PluginsManager.h"
#include "CIM_Providers/framework/Routines.h"
#include "tests/cimcache/LiveCache.h"

// Calls the provider's methods as a client would and keeps what they answer. A test builds inputs
// with in and a target with path, hands both to run, and reads the outputs with answer before the
// next run clears them. When the controller has changed behind the provider, refresh must come
// first, so that the snapshot and what clients have been shown agree again.
class LiveMethods : public LiveCache {
protected:
    using CIMObjectPath = qor::cim::fwf::CIMObjectPath;
    using Inputs = std::vector<CIMProperty>;

    explicit LiveMethods(const std::string& preset = "modern") : LiveCache(preset) {
        look();
        qor::cim::fwf::PluginsManager::getInstance().initialize(false);
    }
    // The manager is shared by the whole process, so what it has published is withdrawn before the
    // base class takes its own parts down.
    ~LiveMethods() override { qor::cim::fwf::PluginsManager::getInstance().publish(nullptr); }

    // The type of the value is not deduced, so the caller must name it: in<uint16_t>("mode", 7)
    // gives a 16-bit property, not one of int.
    template <class T>
    static CIMProperty in(const std::string& name, const std::type_identity_t<T>& value) {
        return qor::cim::fwf::property<T>(name, value);
    }
    static CIMObjectPath path(const std::string& cls, const std::vector<std::pair<std::string, std::string>>& keys) {
        Inputs list;
        for (const auto& [name, value] : keys) list.push_back(qor::cim::fwf::property<std::string>(name, value, true));
        return {"host", "root/wyx/qor/smi_15", cls, list};
    }

    _FSAIF_Return run(const std::string& method, const CIMObjectPath& object, const Inputs& inputs = {}) {
        qor::cim::fwf::CIMMethodParam in;
        for (const CIMProperty& input : inputs) in.addArgument(input);
        out.clearArgument();
        return Routines::execute(object, method, in, out);
    }
    // An output that the method did not set reads as "absent", so a comparison fails with a
    // readable text.
    std::string answer(const std::string& name) const {
        const CIMProperty* output = out.getArgumentByName(name);
        return output ? valueOf(*output) : "absent";
    }

    // Clients know the provider's snapshot.
    void look() {
        Shown::getInstance().publish(library.getSystem());
        Shown::getInstance().give(Shown::getInstance().inCache());
    }
    void refresh() {
        // A failed assertion leaves only this function: the old snapshot stays shown and the
        // calling test goes on.
        ASSERT_EQ(interface.initialize(true, false, true), FSAIF_SUCCESS);
        look();
    }
    // The names, levels and sizes of all pools: "0_1 DATA RAID 5 1048576000".
    std::vector<std::string> pools() {
        refresh();
        std::vector<std::string> list;
        for (const LogicalDrive* drive : controller().logicalDrives)
            list.push_back(std::to_string(drive->getLogicalDriveID()) + " " + drive->getName() + " " +
                           raidLevelText(drive->getRaidLevel()) + " " + std::to_string(drive->getDataSpace()));
        return list;
    }

    qor::cim::fwf::CIMMethodParam out; // of the last method
};
