// SETCONNECTORMODE chooses for each connector whether the host sees its drives or their logical devices.
#include <algorithm>
#include <map>

#include "cli/ZentFunction.h"
#include "cli/display/Texts.h"

namespace {

// Sets a functional mode for each named connector through one bit layout that covers the
// controller's connectors together. The command line fills the modes map, which is then checked
// against the connector count and against drives that belong to logical devices. layoutOf builds
// the layout by asking modeOf about each connector, so connectors that were not named keep the
// mode they have or are moving to. The layout is worked out once for its refusals and again, from
// a newly fetched controller, for the call that sends it.
struct SetConnectorMode : ZentFunction {
    using ZentFunction::ZentFunction;

    int execute(Words& words) override {
        loadModes(words);

        Adapter& adapter = controller();
        constexpr std::uint32_t described = 8; // connectors that the layout has room for
        const std::uint32_t count = std::min(static_cast<std::uint32_t>(adapter.getNumberOfConnectors()), described);
        // layoutOf only visits numbers below count, so a larger one would be dropped silently if
        // it were not refused here. With two connectors, 0 and 1 pass and 2 is refused.
        for (const auto& [connector, mode] : modes)
            if (connector >= count) refuse("Connector number %d is not a valid connector number.\n", connector);
        // One named connector among those a member drive lists is enough to refuse, whatever mode
        // was asked for.
        for (const LogicalDrive* logicalDrive : each<LogicalDrive>(&adapter))
            for (const HardDrive* drive : logicalDrive->getHardDriveVector())
                for (const std::int32_t connector : drive->getConnectorIDVec())
                    if (modes.contains(static_cast<std::uint32_t>(connector)))
                        refuse(
                            "Operation is not allowed on this connector %d as one or more logical drives present on the drives connected "
                            "to the connector \n",
                            connector);

        layoutOf(adapter, count); // refuses before the question, after which the modes may be others
        print("\nConnector mode setting needs reboot of system for changes to take effect.\n");
        confirm("Do you want change the connector mode setting for the configuration?\n");
        return done(run.library->setConnectorFunctionalMode(adapter.getAddr(), layoutOf(controller(), count)));
    }

private:
    std::map<std::uint32_t, int> modes; // by connector

    void loadModes(Words& words) {
        if (!words.more() || run.words.size() % 2 == 0) throw Stop{cmdInvalidArguments}; // a mode for each connector
        while (words.more()) {
            const std::uint32_t connector = words.number(), mode = words.number();
            if (mode > connectorHBA) invalid("Invalid connector functional mode in the input.\n");
            // emplace leaves an existing entry alone and reports false, which is how a connector
            // typed twice is noticed.
            if (!modes.emplace(connector, mode).second) invalid("The connector number is redundant in the given input. \n");
        }
        words.end();
    }

    std::uint32_t layoutOf(Adapter& adapter, std::uint32_t count) {
        std::uint32_t layout = 0; // four bits for each connector, set for RAID
        // Connector n owns bits 4n to 4n+3. With three connectors, of which 0 and 2 expose RAID,
        // the layout is 0xf0f. The eighth connector takes bits 28 to 31, so a ninth would not fit
        // into the 32 bits.
        for (std::uint32_t connector = 0; connector < count; ++connector)
            if (modeOf(adapter, connector) == connectorRaidExposeRaw) layout |= 0xfU << 4 * connector;
        return layout;
    }

    // The mode that the connector is to have. One that is to change with the next restart does so unless it is named here.
    int modeOf(Adapter& adapter, std::uint32_t connector) {
        const bool changes = adapter.isConnectorInTransitMode(static_cast<std::int32_t>(connector));
        const int current = adapter.getConnectorFuncMode(connector);
        // A pending change means the opposite of the current mode: HBA turns into RAID, and
        // anything else into HBA.
        const int next = !changes ? current : current == connectorHBA ? connectorRaidExposeRaw : connectorHBA;
        const auto wanted = modes.find(connector);
        if (wanted == modes.end()) return next;
        // The comparison is with the coming mode, not the current one. A connector in HBA mode
        // that is about to become RAID can therefore still be told to stay HBA.
        if (wanted->second == next)
            already("Connector %d is already configured for %s Mode.\n", connector, getStringForConnectorMode(next));
        // The two capability values must have a bit in common; if either is 0, the connector is
        // refused.
        if (!(adapter.getConnectorRAIDCapability(connector) & adapter.getConnectorHBACapability(connector)))
            refuse("One or more lanes of the Connector %d are not configurable. \n", connector);
        return wanted->second;
    }
};

} // namespace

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
    Plain,
    featVantixSupport,
};
