// SETPOWER changes the power management of a controller and its logical devices.
#include <algorithm>
#include <optional>

#include "RaidModel/Interface/Chunk.h"
#include "cli/ZentFunction.h"

namespace {

// Handles three separate power settings, picked by the first word: the daily period in which the
// controller stays awake, the limits for drives spun up together, and the timers of one logical
// device. Each path reads its words to the end before it fetches the controller, compares the
// wanted values with the present ones and calls the library only for a real change. Times are kept
// in minutes throughout, whatever unit was typed. The timer path may need a second call, to switch
// power management on after the timers are set.
constexpr const char* wrongOrder = "Make sure slow down time is less than poweroff time & poweroff time is less than verify time\n";
constexpr const char* noChange = "The requested power setting is same as existing  \n";

struct SetPower : ZentFunction {
    using ZentFunction::ZentFunction;

    int execute(Words& words) override {
        switch (words.choice({"stayawake", "spinup", "ld"})) {
            case 0:
                return setStayAwake(words);
            case 1:
                return setSpinupLimits(words);
            default:
                return setLogicalDrive(words);
        }
    }

private:
    // Throws instead of returning a result, so callers can go on as if the feature were there. The
    // command then ends with a code of its own.
    void needPowerManagement(Adapter& adapter) {
        if (adapter.getFeature(featPowerManagement) > 0) return;
        print("Controller %d does not support power management.\n", controllerNumber);
        throw Stop{cmdNoPowerManagement};
    }

    void sayOutOfRange(std::uint32_t value) { print("%d out of range. Check usage below\n", value); }

    [[noreturn]] void outOfRange(std::uint32_t value) {
        sayOutOfRange(value);
        // The usage text is passed as an argument to %s, so that a percent sign in it could not be
        // read as a format.
        refuse("%s", run.command->usage);
    }

    // 1345 becomes 13 * 60 + 45 = 825. 2400 fails the first test, and 2360 the second because its
    // minutes are 60.
    std::uint32_t minutes(std::uint32_t clock) { // of a time typed as HHMM
        if (clock > 2399 || clock % 100 > 59) outOfRange(clock);
        return clock / 100 * 60 + clock % 100;
    }

    int setStayAwake(Words& words) {
        std::uint32_t start = 0, end = 0;
        // Each day sets one bit, so order and repeats do not matter: \"sun fri wed\" gives 1 + 32
        // + 8 = 41. With no day typed, 127 sets all seven.
        unsigned char days = 0; // bit 0 is Sunday
        const bool on = !words.take("disable");
        if (on) {
            words.count(6, 14);
            start = words.number();
            end = words.number();
            if (!words.more()) days = 127;
            while (words.more()) days |= static_cast<unsigned char>(1 << words.choice({"sun", "mon", "tue", "wed", "thu", "fri", "sat"}));
        }
        words.end();

        Adapter& adapter = controller(itself);
        needPowerManagement(adapter);
        print("\n");
        if (!on) {
            if (!adapter.isPMStayAwakeMainEnabled()) refuse("Already Disabled\n");
            // Disabling sends zeros throughout; the fourth argument is 1 when a period is set and
            // 0 here.
            return done(run.library->setPMControllerStayAwakePeriod(adapter.getAddr(), 0, 0, 0, 0));
        }
        // This looks at the times as typed, before conversion. The order check below would turn
        // the pair down too, but with a less fitting message.
        if (start == 0 && end == 0) refuse("Both stay awake start and end time cannot be 0000");
        start = minutes(start);
        end = minutes(end);
        // The period has to lie within one day: 2200 to 0600 becomes 1320 and 360 and is refused.
        if (end <= start) refuse("Stayawake endtime should be greater than starttime\n");
        if (adapter.getPMStayAwakeStart() == start && adapter.getPMStayAwakeEnd() == end && adapter.getPMStayAwakeDays() == days)
            refuse("%s", noChange);
        return done(run.library->setPMControllerStayAwakePeriod(adapter.getAddr(), start, end, 1, days));
    }

    int setSpinupLimits(Words& words) {
        constexpr std::uint32_t most = 20;
        const std::uint32_t internal = words.number(), external = words.number();
        words.end();

        Adapter& adapter = controller(itself);
        print("\n");
        // If both limits are too high, both are named: for 25 and 30 this prints 25, and the next
        // line reports 30 and ends with the usage. If only one is too high, the next line picks
        // that one.
        if (internal > most && external > most) sayOutOfRange(internal);
        if (internal > most || external > most) outOfRange(external > most ? external : internal);
        if (adapter.getPMSpinupInternalLimit() == internal && adapter.getPMSpinupExternalLimit() == external) refuse("%s", noChange);
        return done(run.library->setPMControllerSpinupLimits(adapter.getAddr(), internal, external));
    }

    // The values index Timers and have to match the order of the words in readTimers, where the
    // position from choice is used directly.
    enum Timer { slowdown, poweroff, verify };
    using Timers = std::optional<std::uint32_t>[3]; // minutes

    // Reads one to three pairs of name and time, in any order. A timer that is not named stays
    // empty, which setTimers takes as a wish to keep the stored value.
    void readTimers(Words& words, Timers& timers) {
        for (int pair = 0; pair < 3 && (pair == 0 || words.more()); ++pair) {
            const std::size_t timer = words.choice({"slowdown", "poweroff", "verify"});
            std::uint32_t value = words.number();
            // The cap keeps the product within 32 bits. Without it, 1073741825 hours would wrap
            // round to 60 minutes and pass as one hour; capped, it becomes 60000000 and is refused
            // in setTimers.
            if (timer == verify) value = std::min(value, 1000000U) * 60; // typed in hours
            // The slot is tested before it is filled, so a second time for the same timer is
            // turned away instead of replacing the first.
            if (timers[timer]) invalid("%s", timer == slowdown ? "" : wrongOrder);
            timers[timer] = value;
        }
    }

    int setLogicalDrive(Words& words) {
        const std::uint32_t number = words.number();
        Timers timers;
        const bool off = words.take("disable");
        if (!off) readTimers(words, timers);
        words.end();

        Adapter& adapter = controller(itself);
        LogicalDrive& target = logicalDrive(adapter, number, Bound::ByMode);
        if (target.getState() == logicalFailed)
            refuse("Logical device is in failed state. Setpower operation cannot be performed on failed logical device.\n");
        needPowerManagement(adapter);
        print("\n");
        if (!off) return setTimers(target, timers);
        if (!target.getPMEnabled()) refuse("Already Disabled\n");
        return done(run.library->setPMLogicalDriveEnabled(target.getAddr(), false));
    }

    // Merges the typed timers with the stored ones, checks the result as a whole, sends it, and
    // makes sure that power management is on afterwards.
    int setTimers(LogicalDrive& target, const Timers& timers) {
        // A segment without a hard drive behind it counts as not solid state. One such segment or
        // one spinning drive is enough for the timers to be allowed.
        const auto isSolidState = [](const Chunk* segment) {
            return segment->getProviderHardDrive() && segment->getProviderHardDrive()->IsNonSpinning();
        };
        if (std::ranges::all_of(target.getHardDriveChunkVector(), isSolidState))
            refuse("Power management settings are not applicable for logical device with only SSDs \n");

        // The checks below see the merged values, so a single typed timer can clash with a stored
        // one: slowdown 10 is refused if the stored poweroff is 10.
        const std::uint32_t standby = timers[slowdown].value_or(target.getPMStandbyTimer());
        const std::uint32_t off = timers[poweroff].value_or(target.getPMOffTimer());
        const std::uint32_t check = timers[verify].value_or(target.getPMVerifyTimer());
        const auto needOneOf = [&](std::uint32_t value, std::initializer_list<std::uint32_t> accepted) {
            if (std::ranges::find(accepted, value) == accepted.end()) outOfRange(value);
        };
        needOneOf(standby, {0, 3, 5, 10, 20, 30, 60, 120, 180});
        needOneOf(off, {0, 3, 5, 10, 20, 30, 60, 120, 180});
        // These are minutes, as readTimers has converted the hours: a typed 8 arrives as 480.
        needOneOf(check, {0, 60, 120, 180, 240, 480, 720, 1440});
        // A timer of 0 drops out of the comparison. With slowdown 3, poweroff 0 and verify 480,
        // neither half applies and the set is accepted.
        if ((off && standby >= off) || (off && check && off >= check)) refuse("%s", wrongOrder); // 0 is never
        // Equal timers count as no change only while power management is on. If it is off, the
        // command goes on, so that it can be switched on with the same timers.
        if (target.getPMEnabled() && target.getPMStandbyTimer() == standby && target.getPMOffTimer() == off &&
            target.getPMVerifyTimer() == check)
            refuse("%s", noChange);

        // Kept for finding the device again after the new snapshot, rather than going on with
        // target, which belongs to the earlier reading.
        const Addr address = target.getAddr();
        const int code = done(run.library->setPMLogicalDriveTimers(address, standby, off, check));
        // If the timers were not accepted, power management is not switched on either.
        if (run.returnCodes->getReturn() != retSuccess) return code;
        const Ret read = takeSnapshot(run);
        const LogicalDrive* changed = find<LogicalDrive>(address);
        if (!changed) return done(read);
        // The new snapshot shows whether setting the timers has already switched power management
        // on. The second call is made only if it has not, and its result then becomes that of the
        // command.
        return !changed->getPMEnabled() ? done(run.library->setPMLogicalDriveEnabled(address, true)) : code;
    }
};

} // namespace

extern const CommandRow setPowerRow{
    "SETPOWER",
    make<SetPower>,
    " SETPOWER                | power settings for controller or logical device\n",
    " Usage: SETPOWER <Controller#> <stayawake <disable | starttime# endtime# [DAYS]>> [nologs]\n"
    "        SETPOWER <Controller#> <spinup internal# external#> [nologs]\n"
    "        SETPOWER <Controller#> LD <LD#> <disable | [slowdown st#] |  [poweroff pt#] | [verify vt#]> [nologs]\n"
    " ===================================================================================\n"
    "\n"
    " Changes the power management settings of a controller or a logical device.\n"
    "\n"
    "    Option  Controller#  : controller number on which power management settings are to be applied to \n"
    "            stayawake    : stayawake settings on controller\n"
    "            disable      : disable stayawake on a controller or timer(s) on logical if logical id is provided\n"
    "            starttime    : stay awake start time (HHMM)\n"
    "            endtime      : stayawake end time(HHMM)\n"
    "            DAYS         : days on which stayawake has to be enabled, default is all days\n"
    "            spinup       : spinup settings\n"
    "            internal#    : max no of internal drives to be powered on at a time. Value should be between 0 & 20 both inclusive\n"
    "            external#    : max no of external drives to be powered on at a time. Value should be between 0 & 20 both inclusive\n"
    "            LD           : power management settings on logical device\n"
    "            LD#          : Number of the logical device\n"
    "            slowdown     : slowdown after timer setting\n"
    "            st#          : slowdown after time in minutes. valid values 0(never),3,5,10,20,30,60,120,180\n"
    "            poweroff     : power off after timer setting\n"
    "            pt#          : power off after time in minutes. valid values 0(never),3,5,10,20,30,60,120,180\n"
    "            verify       : verify after timer setting\n"
    "            vt#          : verify after time in hours. valid values 0(never),1,2,3,8,12,24 \n"
    "                           st# must be less than pt# & pt# must be less than vt#, all three can be specified together(or only 1 or "
    "only 2)\n"
    "\n"
    "    Examples    : ... setpower 1 stayawake 1345 1640 sun fri wed\n"
    "                  ... setpower 1 spinup 5 11\n"
    "                  ... setpower 1 ld 1 slowdown 3 verify 8\n"
    "\n",
    NeedsRaidMode,
};
