// SETCONTROLLERMODE and SETCONNECTORMODE choose how a controller presents its drives to the host.
#include <algorithm>
#include <map>
#include <string>

#include "cli/ZentFunction.h"
#include "cli/display/Texts.h"

namespace {

struct SetFunctionalMode : ZentFunction {
    using ZentFunction::ZentFunction;

    int execute(Words& words) override {
        const std::uint32_t number = words.number(), typed = words.number();
        if (typed > modeSimpleVolume) throw Stop{cmdInvalidArguments};
        words.end();
        const auto mode = static_cast<EnumFunctionalMode>(typed);
        const std::string text = formatted("%s Mode", getStringForAdapterMode(mode));
        const char* name = text.c_str();

        Adapter& adapter = controller(number);
        if (adapter.getFeature(featVantixSupport) == 1) refuse("The requested feature is not enabled on this controller.\n");
        needFeature(adapter, featHBAMode);
        const int current = adapter.getFunctionalMode();
        if (mode == current) refuse("Controller %d is already configured for %s.\n", number, name);
        if (mode == modeSimpleVolume) needFeature(adapter, featSimpleVolumeMode);
        const bool fewer = adapter.getFeature(featSimpleVolumeMode) && (current == modeSimpleVolume || current == modeAutoVolume) &&
                           (mode == modeRaidExposeRaw || mode == modeRaidHideRaw);
        const std::uint32_t most = adapter.getMaxTopLevelLogicalDrives();
        if (fewer && each<LogicalDrive>(&adapter, false).size() > most)
            refuse(
                "More than (%d) logical devices detected. (%s) supports only the maximum of (%d) logical devices. Please make sure you "
                "have only the maximum of (%d) logical devices to continue the mode change\n",
                most, name, most, most);
        return explained(run.library->setFunctionalMode(adapter.getAddr(), mode), name);
    }

private:
    // Tells what stands in the way of the mode of this name.
    int explained(const Ret& ret, const char* name) {
        switch (ret.getReturn()) {
            case retModeSparesExist:
                refuse("Hot spare(s) detected!. %s doesn't support hot spares. Please delete the existing hot spare(s) and try again.\n",
                       name);
            case retModeTesselExists:
                refuse(
                    "Tessel container detected!. %s doesn't support Tessel container. Please delete the existing Tessel container and try "
                    "again.\n",
                    name);
            case retModeRaidExists:
                refuse(
                    "Raid logical device (s) detected!. %s doesn't support Raid logical device(s). Please delete the existing Raid logical "
                    "devices(s) and try again.\n",
                    name);
            default:
                return done(ret);
        }
    }
};

struct SetConnectorMode : ZentFunction {
    using ZentFunction::ZentFunction;

    int execute(Words& words) override {
        const std::uint32_t number = words.number();
        loadModes(words);

        Adapter& adapter = controller(number);
        needFeature(adapter, featVantixSupport);
        constexpr std::uint32_t described = 8; // connectors that the layout has room for
        const std::uint32_t count = std::min(static_cast<std::uint32_t>(adapter.getNumberOfConnectors()), described);
        for (const auto& [connector, mode] : modes)
            if (connector >= count) refuse("Connector number %d is not a valid connector number.\n", connector);
        for (const LogicalDrive* logicalDrive : each<LogicalDrive>(&adapter, false))
            for (const HardDrive* drive : logicalDrive->getHardDriveVector())
                for (const std::int32_t connector : drive->getConnectorIDVec())
                    if (modes.contains(static_cast<std::uint32_t>(connector)))
                        refuse(
                            "Operation is not allowed on this connector %d as one or more logical drives present on the drives connected "
                            "to the connector \n",
                            connector);

        std::uint32_t layout = 0; // four bits for each connector, set for RAID
        for (std::uint32_t connector = 0; connector < count; ++connector)
            if (modeOf(adapter, connector) == connectorRaidExposeRaw) layout |= 0xfU << 4 * connector;
        print("\nConnector mode setting needs reboot of system for changes to take effect.\n");
        confirm("Do you want change the connector mode setting for the configuration?\n");
        return done(run.library->setConnectorFunctionalMode(adapter.getAddr(), layout));
    }

private:
    std::map<std::uint32_t, int> modes; // by connector

    void loadModes(Words& words) {
        if (!words.more() || run.words.size() % 2 == 0) throw Stop{cmdInvalidArguments}; // a mode for each connector
        while (words.more()) {
            const std::uint32_t connector = words.number(), mode = words.number();
            if (mode > connectorHBA) invalid("Invalid connector functional mode in the input.\n");
            if (!modes.emplace(connector, mode).second) invalid("The connector number is redundant in the given input. \n");
        }
        words.end();
    }

    // The mode that the connector is to have.
    int modeOf(Adapter& adapter, std::uint32_t connector) {
        const int current = adapter.getConnectorFuncMode(connector);
        const auto wanted = modes.find(connector);
        if (wanted == modes.end()) return current;
        if (wanted->second == current)
            refuse("Connector %d is already configured for %s.\n", connector,
                   formatted("%s Mode", getStringForConnectorMode(current)).c_str());
        if (!(adapter.getConnectorRAIDCapability(connector) & adapter.getConnectorHBACapability(connector)))
            refuse("One or more lanes of the Connector %d are not configurable. \n", connector);
        return wanted->second;
    }
};

} // namespace

extern const CommandRow setFunctionalModeRow{
    "SETCONTROLLERMODE",
    make<SetFunctionalMode>,
    " SETCONTROLLERMODE       | changes Controller mode settings\n",
    " Usage: SETCONTROLLERMODE <Controller#> <Controller Mode> [nologs]\n"
    " ===================================================================================\n"
    "\n"
    " Change a controller's mode.\n"
    "\n"
    "    Controller Modes  : 0  - RAID: Expose RAW\n"
    "                      : 1  - Auto Volume Mode\n"
    "                      : 2  - HBA Mode\n"
    "                      : 3  - RAID: Hide RAW\n"
    "                      : 4  - Simple Volume Mode\n",
};

extern const CommandRow setConnectorModeRow{
    "SETCONNECTORMODE",
    make<SetConnectorMode>,
    " SETCONNECTORMODE\t | changes connector mode settings \n",
    "Usage: SETCONNECTORMODE <Controller#> <Connector #> <Functional Mode#> <Connector #> <Functional Mode#> ... [noprompt] [nologs]\n"
    " ===================================================================================\n"
    "\n"
    " Change a connector's mode of a Vantix controller.\n"
    "\n"
    " Functional Mode  : 0 - RAID: Expose RAW\n"
    "                  : 1 - HBA mode\n",
};
