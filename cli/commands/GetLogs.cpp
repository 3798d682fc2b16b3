// GETLOGS shows and clears the logs of a controller.
#include <ctime>

#include "cli/ZentFunction.h"
#include "cli/commands/Shared.h"
#include "cli/display/Show.h"

namespace {

constexpr std::uint32_t logRoom = 3 << 20;

struct GetLogs : ZentFunction {
    using ZentFunction::ZentFunction;

    int execute(Words& words) override {
        loadArguments(words);
        Adapter& adapter = controller(itself);
        if (!ppi && type == logDriveCacheStatistics &&
            (adapter.isControllersOwn(logicalDrive) || !find<LogicalDrive>(at(adapter, logicalDrive))))
            notThere(formatted("\nLogical device %u does not exist.\n", logicalDrive));
        if (!ppi && type == logAllCacheStatistics && each<LogicalDrive>(&adapter).empty()) notThere("\nNo logical devices found.\n");
        if (clear && ppi) return done(run.library->clearPPITable(adapter.getAddr()));
        if (clear && channel != kUnset) checkDrive(adapter);
        if (clear)
            return done(
                run.library->clearControllerLog(adapter.getAddr(), type, channel, target, static_cast<EnumDeviceLogErrorCounter>(counter)));
        return show(adapter);
    }

private:
    void loadArguments(Words& words) {
        words.count(4);
        constexpr EnumLogTypeRequest types[] = {logDeviceErrors, logDeadDrives,          logEvents, logUART, logMonitor,
                                                logStatistics,   logDriveCacheStatistics};
        const std::size_t choice = words.choice({"device", "dead", "event", "uart", "monitor", "stats", "cache", "ppi"});
        ppi = choice == std::size(types);
        if (!ppi) type = types[choice];
        if (type == logDriveCacheStatistics) {
            words.choice({"LOGICALDRIVE"});
            if (words.take("ALL"))
                type = logAllCacheStatistics;
            else
                logicalDrive = words.number();
        }
        clear = words.take("clear");
        if (clear && type >= logDriveCacheStatistics) throw Stop{cmdInvalidArguments};
        tabular = !clear && words.take("tabular");
        if (!clear && !tabular && words.more()) words.word(); // another word has no meaning here
        if (clear && !ppi && type == logDeviceErrors && words.more()) loadCounter(words);
        words.end();
        if (ppi && !clear) throw Stop{cmdInvalidArguments};
    }

    void loadCounter(Words& words) {
        const auto typed = words.maybeNumber();
        if (!typed) return; // and the word is one too many
        if (*typed < counterParity || *typed > counterSmart) invalid("Invalid error counter specified in the command.\n");
        counter = *typed;
        if (const auto first = words.maybeNumber()) {
            channel = *first;
            target = words.number();
        } else {
            words.choice({"ALL"});
            counter += counterSmart; // on every drive
        }
    }

    // The firmware takes the place 0,0 for all drives.
    void checkDrive(Adapter& adapter) {
        constexpr const char* notSupported = "The requested feature is not supported on this device.\n";
        device<HardDrive>(at(adapter, {channel, target}), notSupported);
        if (channel == 0 && target == 0) refuse("%s", notSupported);
    }

    int show(Adapter& adapter) {
        if (type >= logStatistics)
            print("Statistics data collection is currently %s\n", adapter.isStatisticDataCollectionEnabled() ? "ENABLED" : "DISABLED");
        std::string text;
        const Ret result = fetchLog(run, adapter.getAddr(), type, text, logicalDrive);
        if (result.getReturn() != retSuccess || text.empty()) return done(result);

        const auto raw = type == logUART ? uartText(text) : std::nullopt;
        if (raw) {
            run.out.write(*raw);
            return done(result);
        }
        if (type == logMonitor) text = monitorLog(adapter);
        if (tabular)
            printStatisticsData(run.out, text);
        else
            run.out.write(text + "\n");
        return done(result);
    }

    // The library has written the monitor log itself; what is shown is where.
    std::string monitorLog(const Adapter& adapter) const {
        const std::string file = formatted("%sController %u Monitor_log", run.log.logFilePath.c_str(), adapter.getAdapterID() + 1);
        const std::string start = formatted("<ControllerLog controllerID=\"%u\" type=\"%u\" time=\"%ld\" ", adapter.getAdapterID(), type,
                                            static_cast<long>(std::time(nullptr)));
        return start + (adapter.getFeature(featSmartHistoryLog) == 1
                            ? "textFilename=\"" + file + ".txt\" csvFilename=\"" + file + ".csv\"/>\n"
                            : "filename=\"" + file + ".txt\"/>\n");
    }

    EnumLogTypeRequest type = logDeviceErrors;
    std::uint32_t logicalDrive = 0, channel = kUnset, target = kUnset, counter = counterAll;
    bool clear = false, ppi = false, tabular = false;
};

} // namespace

std::optional<std::string> uartText(const std::string& log) {
    constexpr std::string_view mark = "CDATA[";
    const std::size_t at = log.find(mark);
    if (at == std::string::npos) return {};
    const std::size_t start = at + mark.size();
    return log.substr(start, log.find("]]>", start) - start) + "\n";
}

Ret fetchLog(Run& run, const Addr& address, EnumLogTypeRequest type, std::string& text, std::uint32_t logicalDrive) {
    text.assign(logRoom, '\0');
    std::uint32_t size = logRoom;
    const Ret result = run.library->getControllerLog(address, type, text.data(), size, true, logicalDrive);
    text.resize(result.getReturn() == retSuccess ? std::min(size, logRoom) : 0);
    return result;
}

extern const CommandRow getLogsRow{
    "GETLOGS",
    make<GetLogs>,
    " GETLOGS                 | gets controller log information\n",
    " Usage: GETLOGS <Controller#> <Type1>  [clear|tabular] [nologs]\n"
    "      : GETLOGS <Controller#> <Type2> [tabular] [nologs]\n"
    "      : GETLOGS <Controller#> <Type3> LOGICALDRIVE <LD#> [tabular] [nologs]\n"
    "      : GETLOGS <Controller#> <Type3> LOGICALDRIVE ALL [tabular] [nologs]\n"
    "      : GETLOGS <Controller#> DEVICE <clear> <ErrorType#> <Channel# ID#> [nologs]\n"
    "      : GETLOGS <Controller#> DEVICE <clear> <ErrorType#> ALL [nologs]\n"
    " ===================================================================================\n"
    "\n"
    " Obtains controller log information.\n"
    "\n"
    "    Type 1    : DEVICE,  device error log\n"
    "                DEAD,    dead (failed) drive log\n"
    "                EVENT,   controller event log\n"
    "    clear     : Clears the specified log.\n"
    "                When used with DEVICE log type, it can clear specific error counters for\n"
    "                all or a single drive.\n"
    "    Type 2    : STATS, controller statistics data\n"
    "    Type 3    : CACHE, cache statistics data for all or a single Logical Drive\n"
    "    ErrorType : 1. Parity Error Counter\n"
    "                2. Link Failure Counter\n"
    "                3. Hardware Error Counter\n"
    "                4. Aborted Commands Counter\n"
    "                5. Medium Error Counter\n"
    "                6. SMART Warning Counter\n"
    "    tabular   : Displays statistics in tabular (vs XML) format.\n",
};
