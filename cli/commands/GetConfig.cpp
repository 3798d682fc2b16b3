// GETCONFIG reports the configuration of one controller section by section, GETXML that of all as a document.
#include "RaidModel/Interface/Channel.h"
#include "cli/ZentFunction.h"
#include "cli/commands/Shared.h"
#include "cli/display/Show.h"

namespace {

void printHeading(Out& out, const char* title) {
    const std::string rule(70, '-');
    out.print("%s\n%s information\n%s\n", rule.c_str(), title, rule.c_str());
}

void warnOfBackupUnit(Out& out, const Adapter& adapter) {
    if (!adapter.getFeature(featSuperCapManager)) return;
    const int unit = adapter.getBuStatus(), storage = adapter.getBuStorageStatus(), fuel = adapter.getBuFuelStatus();
    if (fuel == superCapLow) out.write("WARNING: Supercap Health Low! Please replace KVR-700/700LP kit pack.\n");
    if (fuel == superCapFatalLevel) out.write("FATAL ERROR: Supercap Dead! Please replace KVR-700/700LP kit pack immediately\n");
    if (unit == superCapFailed && storage == superCapFailed) {
        out.write("FATAL ERROR! Backup Unit failed. Please replace KVR-700/700LP kit immediately.\n");
    } else if (unit == superCapFailed && (fuel == superCapFailed || fuel == superCapFatal)) {
        out.write("FATAL ERROR! Supercap failed. Please replace KVR-700/700LP kit immediately.\n");
    }
    if (adapter.getBuFuelPresentTemperature() > adapter.getBuFuelTemperatureThreshold())
        out.write("WARNING: Supercap exceeded threshold temperature\n");
}

struct GetConfig : ZentFunction {
    using ZentFunction::ZentFunction;

    int execute(Words& words) override {
        enum Section { controllerOnly, logical, physical, all, tessel, connectors };
        const Section section = words.more() ? static_cast<Section>(words.choice({"ad", "ld", "pd", "al", "mc", "cn"})) : all;
        std::optional<std::uint32_t> number;
        if (section == logical && words.more()) number = words.number();
        words.end();

        Adapter& adapter = controller(allToSucceed | allLogicalDrives);
        const auto wants = [&](Section one) { return section == one || section == all; };
        if (wants(controllerOnly)) {
            printControllerSection(run, run.out, adapter);
            print("\n");
        }
        if (wants(logical)) printLogicalDriveSection(run, run.out, adapter, number);
        if (wants(physical)) printPhysicalDeviceSection(run, run.out, adapter);
        if (section == tessel) needTessel(adapter);
        if (wants(tessel)) printTesselSection(run, run.out, adapter);
        warnOfBackupUnit(run.out, adapter);
        if (wants(connectors) && adapter.getFeature(featVantixSupport) == 1) {
            printHeading(run.out, "Connector");
            printConnectors(run, run.out, adapter);
        } else if (section == connectors) {
            refuse("CN option is not allowed in this controller.\n");
        }
        return cmdCompleted;
    }
};

struct GetXML : ZentFunction {
    using ZentFunction::ZentFunction;

    int execute(Words& words) override {
        const bool tabular = words.take("tabular");
        if (!tabular && words.more()) words.word(); // means nothing
        words.end();

        char* buffer = nullptr;
        const Ret result = run.library->getSystemConfig(&buffer);
        if (!buffer) return done(result);
        const std::string text = buffer;
        run.library->freeBuffer(buffer);
        if (tabular) {
            printXML(run.out, text);
        } else {
            run.out.write(text + "\n");
        }
        for (controllerNumber = 1; controllerNumber <= run.library->getNumAdapters(); ++controllerNumber)
            need(everything); // the document may lack some of it
        return result.getReturn() == retSuccess ? cmdCompleted : done(result);
    }
};

} // namespace

void printControllerSection(Run& run, Out& out, Adapter& adapter) {
    printHeading(out, "Controller");
    printAdapter(run, out, adapter);
}

void printLogicalDriveSection(Run& run, Out& out, Adapter& adapter, std::optional<std::uint32_t> number) {
    printHeading(out, "Logical device");
    const std::vector<LogicalDrive*> drives = each<LogicalDrive>(&adapter, true);
    bool any = false;
    for (LogicalDrive* drive : drives) {
        if (number && drive->getLogicalDriveID() != *number) continue;
        printLogicalDrive(run, out, *drive);
        any = true;
    }
    const bool known = logicalDrivesReadResult(adapter).getReturn() == retSuccess;
    if (!known) out.write("   Not all logical devices could be read\n");
    if (known && number && !any) out.print("Logical device number %u does not exist\n", *number);
    if (known && drives.empty()) out.write("   No logical devices configured\n");
    out.write("\n");
}

void printPhysicalDeviceSection(Run& run, Out& out, Adapter& adapter) {
    printHeading(out, "Physical Device");
    const std::vector<Channel*> channels = each<Channel>(&adapter, true);
    if (!channels.empty() && channels.front()->getChannelType() == channelSAS) {
        printSASPhysicalDevices(run, out, adapter);
    } else {
        for (Channel* channel : channels) printChannel(run, out, adapter, *channel);
    }
    out.write("\n");
}

void printTesselSection(Run& run, Out& out, Adapter& adapter) {
    if (adapter.getFeature(featTessel3Supported) == 1) {
        printHeading(out, "Tessel");
        if (LogicalDrive* tessel = GetTessel(adapter)) {
            printTessel(run, out, *tessel);
        } else {
            out.write(" No Tessel 3.0 found\n");
        }
    }
    out.write("\n");
}

extern const CommandRow getConfigRow{
    "GETCONFIG",
    make<GetConfig>,
    " GETCONFIG               | prints controller information\n",
    " Usage: GETCONFIG <Controller#> [AD | LD [LD#] | PD | MC | CN | [AL]] [nologs]\n"
    " ===================================================================================\n"
    "\n"
    " Prints controller configuration information.\n"
    "\n"
    "    Option  AD  : Adapter information only\n"
    "            LD  : Logical device information only\n"
    "            LD# : Optionally display information about the specified logical device\n"
    "            PD  : Physical device information only\n"
    "            MC  : Tessel 3.0 information only\n"
    "            CN  : Connector information for Vantix only\n"
    "            AL  : All information (optional)\n",
};

extern const CommandRow getXMLRow{
    "GETXML",
    make<GetXML>,
    " GETXML                  | returns XML'ized controller info\n",
    " Usage: GETXML [tabular] [nologs]\n"
    " ===================================================================================\n"
    "\n"
    " Displays current system configuration.\n"
    "\n"
    "    tabular: Displays the configuration in tabular (vs XML) format.\n",
    Hidden | RunsAlone | ReadsAnew,
};
