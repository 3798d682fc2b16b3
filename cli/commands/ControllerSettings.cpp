// Twelve commands that each change one setting of a controller, or run one action on it.
#include <optional>

#include "RaidModel/Interface/SES2EnclosureDevice.h"
#include "cli/ZentFunction.h"
#include "cli/display/Texts.h"
#include "storlib/os/rir_status.h"

namespace {

struct Copyback : ZentFunction {
    using ZentFunction::ZentFunction;

    int execute(Words& words) override {
        const std::uint32_t number = words.number();
        const bool on = words.choice({"off", "on"});
        words.end();

        Adapter& adapter = controller(number);
        needRaidMode(adapter);
        if (adapter.getFeature(featCopyBack) != 1) refuse("Command not supported for this controller\n");
        needRaidConnector(adapter);
        if (adapter.IsCopyBackEnabled() == on) refuse("Copy back is already turned %s.\n", on ? "On" : "Off");
        return done(run.library->setCopyBack(adapter.getAddr(), on));
    }
};

struct FailOver : ZentFunction {
    using ZentFunction::ZentFunction;

    int execute(Words& words) override {
        const std::uint32_t number = words.number();
        const bool on = words.choice({"off", "on"});
        words.end();

        Adapter& adapter = controller(number);
        needRaidMode(adapter);
        if (adapter.IsAutoFailoverEnabled() == on) refuse("Automatic Failover is already turned %s.\n", on ? "On" : "Off");
        return done(run.library->setAutoFailover(adapter.getAddr(), on));
    }
};

struct SetNCQ : ZentFunction {
    using ZentFunction::ZentFunction;

    int execute(Words& words) override {
        const std::uint32_t number = words.number();
        const bool on = words.choice({"DISABLE", "ENABLE"});
        words.end();

        Adapter& adapter = controller(number);
        needRaidMode(adapter);
        if (adapter.isSataNCQEnabled() == on) refuse("NCQ is already %s for controller %d.\n", on ? "enabled" : "disabled", number);
        print("\nWARNING : NCQ setting changes will be reflected only after next power cycle.\n");
        return done(run.library->setSataNCQ(adapter.getAddr(), on));
    }
};

struct SetStatisticDataCollection : ZentFunction {
    using ZentFunction::ZentFunction;

    int execute(Words& words) override {
        const std::uint32_t number = words.number();
        const bool on = words.choice({"DISABLE", "ENABLE"});
        words.end();

        Adapter& adapter = controller(number);
        needRaidMode(adapter);
        needFeature(adapter, featAdapterStatsDataCollectionMode);
        if (adapter.isStatisticDataCollectionEnabled() == on)
            refuse("Statistics data collection is already %s for controller %d.\n", on ? "enabled" : "disabled", number);
        print("\n");
        return done(run.library->setStatisticDataCollectionMode(adapter.getAddr(), on));
    }
};

struct ResetStatisticsCounters : ZentFunction {
    using ZentFunction::ZentFunction;

    int execute(Words& words) override {
        words.count(3, 4); // a word after the controller has no meaning
        Adapter& adapter = controller(words.number());
        needFeature(adapter, featAdapterStatsResetCounters);
        print("\n");
        return done(run.library->resetStatisticsCounters(adapter.getAddr()));
    }
};

struct ClearNvsRam : ZentFunction {
    using ZentFunction::ZentFunction;

    int execute(Words& words) override {
        const std::uint32_t number = words.number();
        words.end();
        return done(run.library->clearControllerNvsRam(controller(number).getAddr()));
    }
};

struct SetPhy : ZentFunction {
    using ZentFunction::ZentFunction;

    int execute(Words& words) override {
        const std::uint32_t number = words.number();
        words.choice({"MAXSASPHYLINKRATE"});
        const EnumGlobalMaxSASPhyLinkRate rate = words.choice({"6", "12"}) == 0 ? linkRate6Gbit : linkRate12Gbit;
        words.end();

        Adapter& adapter = controller(number);
        needFeature(adapter, featGlobalMaxSASPhyLinkRate);
        if (adapter.getGlobalMaxSASPhyLinkRate() == rate) refuse("New max SAS Phy link rate is the same as old.\n");
        return done(run.library->setGlobalMaxSASPhyLinkRate(adapter.getAddr(), rate));
    }
};

struct SetMonitorLogSeverity : ZentFunction {
    using ZentFunction::ZentFunction;

    int execute(Words& words) override {
        const std::uint32_t number = words.number(), typed = words.number();
        if (typed > historyLogLevelDebug)
            invalid("The monitor log severity cannot be greater than %s (%d) level.\n", getHistBufferSevLevelString(historyLogLevelDebug),
                    historyLogLevelDebug);
        const auto level = static_cast<EnumHistoryBufferLogSevLevel>(typed);

        Adapter& adapter = controller(number);
        needFeature(adapter, featSmartHistoryLog);
        if (adapter.getMonitorLogSeverityLevel() == level)
            refuse("\nThe monitor log severity level is already in the %s (%d) level.\n", getHistBufferSevLevelString(level), level);
        const int most = adapter.getMaxCompiledMonitorLogSeverityLevel();
        if (level > most)
            refuse("\nThe monitor log severity level cannot be greater than %s (%d) level.\n", getHistBufferSevLevelString(most), most);
        return done(run.library->setMonitorLogSeverityLevel(adapter.getAddr(), level));
    }
};

struct BackupUnit : ZentFunction {
    using ZentFunction::ZentFunction;

    int execute(Words& words) override {
        const std::uint32_t number = words.number();
        words.choice({"RESET"});
        words.end();

        Adapter& adapter = controller(number);
        needFeature(adapter, featGreenBackupCommand);
        const Ret ret = adapter.invokeCPLDCommand(cpldGreenBackup, uartOn);
        if (ret.getReturn() == retSuccess) print("\nWARNING: You must restart the system for backup unit changes to take effect.\n");
        return done(ret);
    }
};

struct UART : ZentFunction {
    using ZentFunction::ZentFunction;

    int execute(Words& words) override {
        const std::uint32_t number = words.number();
        const EnumCpldCommand command = words.choice({"PERM", "TEMP"}) == 0 ? cpldUARTPermanent : cpldUARTTemporary;
        EnumUARTControlSubCommand control = words.choice({"ON", "OFF"}) == 0 ? uartOn : uartOff;
        if (control == uartOn && words.take("DUMP")) control = uartDump;
        words.end();

        Adapter& adapter = controller(number);
        needFeature(adapter, featUARTControlSupport);
        confirm(
            "WARNING: UART logs control setting on the controller will be changed !\n"
            "Do you wish to continue?\n");
        return adapter.invokeCPLDCommand(command, control).getReturn() == retSuccess ? cmdCompleted : cmdFailed;
    }
};

struct DataScrub : ZentFunction {
    using ZentFunction::ZentFunction;

    int execute(Words& words) override {
        const std::uint32_t number = words.number();
        enum : std::size_t { switchOff, switchOn, period };
        const std::size_t what = words.choice({"off", "on", "period"});
        std::optional<std::uint32_t> days;
        if (what == period) {
            days = words.number();
            if (*days < 10 || *days > 365)
                invalid("background consistency check period must be between %d and %d days inclusive.\n", 10, 365);
        }
        words.end();

        Adapter& adapter = controller(number);
        needRaidMode(adapter);
        notPreserved(adapter, "Consistency check is not allowed because the controller is in the preserved state.\n");
        if (days) return setPeriod(adapter, *days);
        const bool on = what == switchOn;
        if (adapter.IsDataScrubbingActive() == on) refuse("The consistency check is already in %s state.\n", on ? "On" : "Off");
        return done(run.library->setDataScrubActive(adapter.getAddr(), on));
    }

private:
    int setPeriod(Adapter& adapter, std::uint32_t days) {
        if (adapter.getDataScrubRate() == days) refuse("Consistency check period already set to %d days.", days);
        print("Setting the period will automatically turn on background consistency check.\n");
        confirm();
        const Ret ret = run.library->setDataScrubActive(adapter.getAddr(), true);
        if (ret.getReturn() != retSuccess && ret.getAPIReturn() != RIR_STS_VERIFY_ALREADY_RUNNING) return done(ret);
        return done(run.library->setDataScrubRate(adapter.getAddr(), days));
    }
};

struct SetAlarm : ZentFunction {
    using ZentFunction::ZentFunction;

    int execute(Words& words) override {
        const std::uint32_t number = words.number();
        std::optional<DeviceId> enclosure;
        if (const auto channel = words.maybeNumber()) enclosure = DeviceId{*channel, words.number()};
        const auto state = static_cast<EnumAlarmState>(alarmOn + words.choice({"on", "off", "silence", "test"}));
        words.end();

        Adapter& adapter = controller(number);
        if (adapter.getFeature(featAlarmSupport) != 1) refuse("The requested feature is not enabled on this controller.\n");
        if (enclosure) return setEnclosureAlarm(at(adapter, *enclosure), state);
        EnumAlarmState current = alarmNotAvailable;
        if (run.library->getAlarmState(adapter.getAddr(), current).getReturn() != retSuccess || current == alarmNotAvailable)
            refuse("The controller does not have an audible alarm device.\n");
        if (current == state) refuse("The controller alarm is already in the requested state.\n");
        return done(run.library->setAlarmState(adapter.getAddr(), state));
    }

private:
    int setEnclosureAlarm(const Addr& address, EnumAlarmState state) {
        if (!find<PhysicalDevice>(address)) refuse("Enclosure device does not exist.\n");
        auto* enclosure = find<SES2EnclosureDevice>(address);
        const SESElement* alarm = nullptr;
        for (std::uint32_t i = 0; enclosure && !alarm && enclosure->getSESElement(i); ++i)
            if (enclosure->getSESElement(i)->getType() == sesAudibleAlarm) alarm = enclosure->getSESElement(i);
        if (!alarm || alarm->getStatus() == alarmNotAvailable) refuse("The enclosure does not have an audible alarm device.\n");
        if (alarm->getStatus() == static_cast<std::uint32_t>(state)) refuse("The enclosure alarm is already in the requested state.\n");
        return done(enclosure->setAlarmState(state));
    }
};

} // namespace

extern const CommandRow copybackRow{
    "COPYBACK",
    make<Copyback>,
    " COPYBACK                | toggles controller copy back mode\n",
    " Usage: COPYBACK <Controller#> <on|off> [nologs]\n"
    " ===================================================================================\n"
    "\n"
    " Toggles the controller copy back mode, which attempts\n"
    " to keep drives in the original slot order after rebuilds\n"
    "\n"
    "    on  : Turns copyback mode on.\n"
    "    off : Turns copyback mode off.\n",
};

extern const CommandRow failOverRow{
    "FAILOVER",
    make<FailOver>,
    " FAILOVER                | toggles the controller automatic failover mode\n",
    " Usage: FAILOVER <Controller#> <on/off> [nologs]\n"
    " ===================================================================================\n"
    "\n"
    " Toggles the Automatic Failover mode of the controller.\n"
    "\n"
    "    on  : Turns automatic failover on.\n"
    "    off : Turns automatic failover off.\n",
};

extern const CommandRow setNCQRow{
    "SETNCQ",
    make<SetNCQ>,
    " SETNCQ                  | toggles the controller NCQ status\n",
    " Usage: SETNCQ <Controller#> <NCQ mode> [nologs]\n"
    " ===================================================================================\n"
    "\n"
    " Sets the controller's Native Command Queuing setting\n"
    "\n"
    "    NCQ modes: Enable  - Enables NCQ\n"
    "               Disable - Disables NCQ\n",
};

extern const CommandRow setStatisticDataCollectionRow{
    "SETSTATSDATACOLLECTION",
    make<SetStatisticDataCollection>,
    " SETSTATSDATACOLLECTION  | toggles the controller statistics data collection modes\n",
    " Usage: SETSTATSDATACOLLECTION <Controller#> <STATSDATACOLLECTION mode> [nologs]\n"
    " ===================================================================================\n"
    "\n"
    " Sets the Controller's statistics data collection setting\n"
    "\n"
    " Controller Statistics data collection modes: \n"
    "  Enable  - Enables Controller Statistics data collection\n"
    "  Disable - Disables Controller Statistics data collection\n",
};

extern const CommandRow resetStatisticsCountersRow{
    "RESETSTATISTICSCOUNTERS",
    make<ResetStatisticsCounters>,
    " RESETSTATISTICSCOUNTERS | resets the controller statistics counters\n",
    " Usage: RESETSTATISTICSCOUNTERS<Controller#> [nologs]\n"
    " ===================================================================================\n"
    "\n"
    " Resets the Controller's statistics counters\n"
    "\n",
};

extern const CommandRow clearNvsRamRow{
    "CLEARNVSRAM",
    make<ClearNvsRam>,
    " CLEARNVSRAM             | clears the SAS NVSRAM layout for the controller\n",
    " Usage: CLEARNVSRAM <Controller#> [nologs]\n"
    " ===================================================================================\n"
    "\n"
    " Clears the SAS NVSRAM layout.\n"
    "\n"
    "    Controller# : The controller to which the clear will be applied\n",
    Hidden,
};

extern const CommandRow setPhyRow{
    "SETPHY",
    make<SetPhy>,
    " SETPHY                  | reconfigures the phy settings\n",
    "Usage: SETPHY <Controller#> MAXSASPHYLINKRATE <MaxSASPhylinkrate#> [noprompt] [nologs]\n"
    " ===================================================================================\n"
    "\n"
    " Redefines the maximum connection speed for SAS devices .The value is 6 for 6GB/s and 12 for 12GB/s\n"
    "\n"
    "    MaxSASPhylinkrate# : connection speed to be set \n",
};

extern const CommandRow setMonitorLogSeverityRow{
    "SETMONITORLOGSEVERITY",
    make<SetMonitorLogSeverity>,
    " SETMONITORLOGSEVERITY          | sets the controller's monitor log severity level\n",
    " Usage: SETMONITORLOGSEVERITY <Controller#> <Severity Level#>\n"
    " ===================================================================================\n"
    "\n"
    " Sets the controller's monitor log severity level.\n"
    " Once set, the controller will log events upto the desired severity level\n"
    "\n"
    " Severity Level: 0. Emergency\n"
    "                 1. Alert\n"
    "                 2. Critical\n"
    "                 3. Error\n"
    "                 4. Warning\n"
    "                 5. Notice\n"
    "                 6. Information\n"
    "                 7. Debug\n"
    "\n"
    " Example: To set the severity level to ALERT use the following command:\n"
    "          QORCONF SETMONITORLOGSEVERITY <Controller#> 1\n",
    Hidden,
};

extern const CommandRow backupUnitRow{
    "BACKUPUNIT",
    make<BackupUnit>,
    " BACKUPUNIT              | Operations for Backup unit\n",
    " Usage: BACKUPUNIT <Controller#>  RESET [nologs]\n"
    " ===================================================================================\n"
    "\n"
    "  RESET:  Resets the backup unit.\n",
};

extern const CommandRow uartRow{
    "UARTLOG",
    make<UART>,
    " UARTLOG                 | changes the UART controls on the controller\n",
    " Usage: UARTLOG <Controller#> PERM/TEMP ON/OFF [dump] [noprompt] [nologs]\n"
    " ===================================================================================\n"
    "\n"
    " Updates the UART control on the controller \n"
    " Commands supported: \n"
    "          PERM     : UART control changes for permanent\n"
    "          TEMP     : UART control changes for temporary \n"
    "  Values supported \n"
    "            ON     : Enables UART logs on the controller \n"
    "            OFF    : Disables UART logs on the the controller \n"
    "           dump    : UART logs will be dumped \n"
    "          noprompt : Don't prompt for confirmation.\n",
    Hidden,
};

extern const CommandRow dataScrubRow{
    "CONSISTENCYCHECK",
    make<DataScrub>,
    " CONSISTENCYCHECK        | toggles the controller background consistency check mode\n",
    " Usage: CONSISTENCYCHECK <Controller#> <on|off|period <DAYS>> [noprompt] [nologs]\n"
    " ===================================================================================\n"
    "\n"
    " Toggles the background consistency check modes of the controller.\n"
    "\n"
    "    on            : Turns background consistency check on.\n"
    "    off           : Turns background consistency check off.\n"
    "    period <DAYS> : Number of days to complete background consistency check cycle.\n"
    "                    Minimum of 10 days (quick), maximum of 365 days (slow).\n"
    "                    Setting the period automatically turns on background consistency check.\n"
    "    noprompt      : Don't prompt for confirmation.\n",
};

extern const CommandRow setAlarmRow{
    "SETALARM",
    make<SetAlarm>,
    " SETALARM                | controls the controller alarm, if present\n",
    " Usage: SETALARM <Controller#> <on|off|silence|test> [nologs]\n"
    " Usage: SETALARM <Controller#> <Channel#> <Device#> <on|off|silence|test> [nologs]\n"
    " ===================================================================================\n"
    "\n"
    " Sets the state of the controller or enclosure audible alarm, if present.\n"
    "    on      : enable alarm\n"
    "    off     : disable alarm\n"
    "    silence : silence currently sounding alarm\n"
    "    test    : trigger alarm\n",
};
