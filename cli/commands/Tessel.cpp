// SETTESSEL and TESSELWRITECACHE change the SSD caching of a controller.
#include <algorithm>
#include <vector>

#include "cli/Failure.h"
#include "cli/ZentFunction.h"
#include "cli/display/Texts.h"
#include "storlib/os/rir_status.h"

namespace {

// Changes the settings of the SSD cache: its pool of drives, its controller-wide values and the
// caching of single logical devices. SetTessel picks a branch by the first word; the branch reads
// and checks its words, gets the controller through cachingController, and then compares the
// request with the present state before it calls the library or the adapter. The branches that
// take a list go through it item by item, pass over what cannot or need not change, and count
// those as failures. They ask for confirmation at most once, at the first item that can change.
// TesselWrite is a separate command with a single switch.
constexpr const char* notSupported = "The requested feature is not supported on this controller.\n";
// Shared by changePool, which asks the adapter beforehand, and clearPool, which learns of the
// dirty data from the failed call.
constexpr const char* dirtyData =
    "\nThis operation is not allowed because Tessel is having dirty data. Please disable the Tessel write-back caching on all logical "
    "devices and try later.\n\n";

// What is asked before the write cache of a logical device is switched on.
const char* writeCacheWarning(Adapter& adapter, const LogicalDrive* tessel) {
    // The texts are string literals, so the returned pointers stay valid after the function ends.
    constexpr const char* protectedByBattery =
        "Enabling write caching can result in data loss for \n"
        "all arrays that use SSD caching if an SSD fails.\n"
        "Please contact your Velmora representative for additional details.\n"
        "Do you wish to continue?\n\n";
    constexpr const char* withoutBattery =
        "Enabling write caching can result in data loss for \n"
        "all arrays that use SSD caching if an SSD fails.\n"
        "Please contact your Velmora representative for additional details.\n\n"
        "WARNING: Power failure without battery/YRN support will lead to \n"
        "data loss.\n"
        "Do you wish to continue?\n\n";
    // The older cache reports no reasons of its own, so the choice rests on the power backup
    // alone. The newer one is judged below by the flags of its logical device.
    if (adapter.getFeature(featTessel3Supported) < 1) {
        const int backup = adapter.getBLBUStatus(), battery = adapter.getBatStatus();
        // If a BLBU is present, its status decides and the battery is not considered. Otherwise
        // the comparison with <= relies on the order of the battery values: those below
        // batteryNotInstalled count as no protection too.
        const bool fails = adapter.IsBLBUPresent()
                               ? backup == blbuFailed || backup == blbuNotInstalled
                               : battery <= batteryNotInstalled || battery == batteryFailed; // also where nothing tells it
        return fails ? withoutBattery : protectedByBattery;
    }
    // Without a cache device there are no flags to read, so this must come before the first use of
    // tessel.
    if (!tessel) return "WARNING : Enabling writecache will not have any effect.Do you wish to continue?\n\n";
    // The order of the tests matters. Both flags together have a text of their own, so they come
    // first. An active write cache is tested next and wins over a single flag: with only noBattery
    // set and the cache on, the result is protectedByBattery and not the power failure warning.
    const bool single = tessel->getTesselWCNonRedundant() == tesselOn, noBattery = tessel->getTesselWCNoBattery() == tesselOn;
    if (single && noBattery)
        return "WARNING :You are trying to enable tessel writecache with non-Redundant array and with no Battery present. Tessel write "
               "cache will be active only when redundant Tessel container and Battery are present. Do you wish to continue?\n";
    if (tessel->getTesselWriteCacheSetting() == tesselOn) return protectedByBattery;
    if (tessel->getTesselWCProtected() == tesselOn)
        return "WARNING :Enabling Tessel Write cache would not have immediate effect. Tessel status is protected.Do you wish to continue? "
               "\n\n";
    if (noBattery)
        return "WARNING: Power failure without battery/YRN support will lead to \n"
               "data loss.\n"
               "Do you wish to continue?\n\n";
    if (single)
        return "WARNING :You are trying to enable non redundant tessel writecache. Tessel write cache will be active only when redundant "
               "Tessel container is present. Do you wish to continue?\n"
               "Do you wish to continue?\n\n";
    // Reached when neither flag is set and the cache is neither active nor reported as protected.
    return "WARNING : Tessel status is unknown. Do you wish to continue?\n\n";
}

// An object serves one command. The fields further down belong to the LOGICALDRIVE branch, where
// loadLogicalDrives fills them and changeLogicalDrives and changes read them. The list of logical
// devices is not cleared in between, so a second parse would add to it.
struct SetTessel : ZentFunction {
    using ZentFunction::ZentFunction;

    int execute(Words& words) override {
        // The names follow the order of the words in choice: CLEAR is at position 3, and so is
        // clear. A word put into the middle needs its name at the same place. NONREDUNDANTWC, at
        // position 7, has no name and is handled by default.
        enum : std::size_t { addToPool, removeFromPool, logical, clear, rate, threshold, balance };
        switch (words.choice({"ADDTOPOOL", "REMOVEFROMPOOL", "LOGICALDRIVE", "CLEAR", "FLUSHANDFETCHRATE", "DIRTYPAGETHRESHOLD",
                              "RWBALANCE", "NONREDUNDANTWC"})) {
            case addToPool:
                return changePool(words, true);
            case removeFromPool:
                return changePool(words, false);
            case logical:
                loadLogicalDrives(words);
                return changeLogicalDrives();
            case clear:
                return clearPool(words);
            case rate:
                return setRate(words);
            case threshold:
                return setThreshold(words);
            case balance:
                return setBalance(words);
            default:
                return setNonRedundant(words);
        }
    }

private:
    // Each branch gets its controller here, so the support for caching is settled before anything
    // is read or changed. With writes set, the controller must also support a write cache.
    Adapter& cachingController(bool writes = false) {
        Adapter& adapter = controller(itself);
        if (adapter.getFeature(featVantixSupport) == 1) refuse("The requested feature is not enabled on this controller.\n");
        // Either kind of write cache is enough, and it also satisfies the general test below. A
        // controller with read caching alone passes if writes is false and is turned away if it is
        // true.
        const bool canWrite = adapter.getFeature(featTesselWriteCacheSupport) >= 1 || adapter.getFeature(featTessel3Supported) >= 1;
        if (!canWrite && adapter.getFeature(featTesselSupport) < 1) {
            print("Controller %d does not support Tessel read and write cache.\n", controllerNumber);
            // Thrown directly, so that the command ends with cmdNoTessel after the printed
            // message.
            throw Stop{cmdNoTessel};
        }
        if (!canWrite && writes) {
            print("Controller %d does not support Tessel write cache.\n", controllerNumber);
            throw Stop{cmdNoTessel};
        }
        return adapter;
    }

    // ---- The pool of SSDs ----

    // Why the drive cannot be added or removed; null when it can.
    const char* poolProblem(const DeviceId& id, Adapter& adapter, bool add) {
        // The drive is looked up anew at each call, and the result may be null. Callers that want
        // to use the drive themselves have to test for that.
        const HardDrive* drive = find<HardDrive>(at(adapter, id));
        if (!drive) return "does not exist";
        // For removal, membership is the only condition; the state and type of the drive do not
        // matter.
        if (!add) return drive->IsTesselAssigned() ? nullptr : "is not a member of the Tessel pool.";
        if (!drive->IsNonSpinning() || !drive->IsTesselCapable()) return "is not Tessel capable.";
        // A pooled drive can still report the ready state, so membership needs its own test and
        // cannot be left to the one below.
        if (drive->IsTesselAssigned()) return "is already a member of the Tessel pool.";
        if (drive->getState() != driveReady)
            return "is not in Ready state. Only SSD drives with Ready state can be assigned to Tessel pool.";
        return nullptr;
    }

    int changePool(Words& words, bool add) {
        // An empty list is an error in the command line and is caught before the drives are read.
        if (!words.more()) throw Stop{cmdInvalidArguments};
        const auto list = drives(words, "\nCannot use a drive multiple times\n");
        words.end();

        Adapter& adapter = cachingController();
        if (add) need(allLogicalDrives); // a member of an unread one looks ready
        // Controllers with the newer cache do not take single drives into or out of a pool, so
        // both directions stop here.
        if (adapter.getFeature(featTessel3Supported) == 1) refuse("\nOperation is not supported for the current Tessel version.\n");
        for (const DeviceId& id : list)
            if (run.debug) print("Disk %d,%d scheduled for Tessel pool operation\n", id.channel, id.device);
        // Unwritten data can exist only where there is a write cache, so the adapter is asked only
        // then. This holds for adding as well as for removing, and the whole list is turned down
        // at once.
        if (adapter.getFeature(featTesselWriteCacheSupport) && adapter.IsTesselDirty()) {
            print("%s", dirtyData);
            return cmdFailed;
        }
        return changeDrives(adapter, list, add);
    }

    int changeDrives(Adapter& adapter, const std::vector<DeviceId>& list, bool add) {
        // The number of pool members is read once and then counted along in the loop. With a
        // maximum of 8, 7 members and three good drives, the first is added, the second brings the
        // message about the limit, and the third is only counted: 2 failures.
        std::uint32_t assigned = adapter.getNumTesselAssignedDrives();
        const std::uint32_t most = adapter.getMaxNumTesselAssignedDrives();
        int failures = 0;
        bool full = false, asked = false;
        for (const DeviceId& id : list) {
            if (const char* problem = poolProblem(id, adapter, add)) {
                const HardDrive* drive = find<HardDrive>(at(adapter, id));
                // The second argument tells whether the drive already is as requested. When
                // adding, that means it is a member; when removing, that it exists and is not one.
                // A drive that does not exist gives false in both cases.
                passOver(formatted("Disk %d,%d %s\n\n", id.channel, id.device, problem), drive && drive->IsTesselAssigned() == add);
                ++failures;
                continue;
            }
            if (add && assigned >= most) {
                // The limit is reported once, however many drives are left over, while each of
                // them counts as a failure.
                if (!full)
                    passOver(formatted("Tessel pool can support a maximum of %d SSD drives.\nUnable to add more SSD drives.\n", most));
                full = true;
                ++failures;
                continue;
            }
            ++assigned;
            // The question waits for the first drive that can be changed. If there is none, the
            // user is not asked at all.
            if (!asked) {
                print("%s", add ? "This will add the disks specified to the Tessel pool.\n"
                                : "This will remove the disks specified from the Tessel pool.\n");
                confirm();
            }
            asked = true;
            // Each drive goes in a list of its own, so the others are still tried when one is
            // refused, and the message can name the drive.
            AddrCollection one{at(adapter, id)};
            const Ret ret = add ? adapter.addDriveToTesselPool(one) : adapter.removeDriveFromTesselPool(one);
            done(ret);
            if (ret.getReturn() == retSuccess) continue;
            ++failures;
            print("Disk %d, %d: %s", id.channel, id.device, getErrorMessage(run, ret).c_str());
        }
        // Without a question no drive was attempted, and the reasons printed above are then
        // enough.
        if (asked && failures) print("Warning:Requested operation could not be performed on %d disks.\n", failures);
        return run.returnCodes ? outcome() : cmdFailed;
    }

    int clearPool(Words& words) {
        words.end();
        Adapter& adapter = cachingController();
        if (adapter.getFeature(featTessel3Supported) == 1) refuse("%s", notSupported);
        // The newer kind has been turned away one line earlier, so this concerns the older cache,
        // which must have its support feature at exactly 1.
        if (adapter.getFeature(featTesselSupport) != 1)
            refuse("The requested operation is allowed only if both Tessel read cache and Tessel write cache are enabled.\n");
        if (adapter.getNumTesselAssignedDrives() == 0) refuse("\nThe requested operation needs a Tessel pool configured. \n");
        const Ret ret = adapter.clearTesselPool();
        // Unwritten data is told apart by the status of the call, because it has a text that says
        // what to do. Other results, success included, go through done.
        if (ret.getAPIReturn() != RIR_STS_TESSEL_DIRTY) return done(ret);
        print("%s", dirtyData);
        return cmdFailed;
    }

    // ---- Settings of the controller ----

    // `supported` tells whether a controller with the older kind of cache has the setting.
    void needSetting(Adapter& adapter, bool supported) {
        // The newer cache has these settings without a feature flag and without a pool, so neither
        // the refusal nor the warning applies to it. For the older one an empty pool is only a
        // warning, and the caller goes on to store the value.
        if (adapter.getFeature(featTessel3Supported) == 1) return;
        if (!supported) refuse("%s", notSupported);
        if (adapter.getNumTesselAssignedDrives() == 0)
            print(
                "\nWarning: There is no cache pool configured.\n"
                "The settings would be effective only after the cache pool is configured \n");
    }

    int setRate(Words& words) {
        const std::uint32_t rate = words.number();
        // Both ends are allowed: 1 and 1000 pass, 0 and 1001 are refused. The controller has not
        // been looked up yet at this point.
        if (rate < 1 || rate > 1000) refuse("The flush and fetch rate should be between 1 and 1000 inclusive\n");
        words.end();
        Adapter& adapter = cachingController();
        needSetting(adapter, adapter.getFeature(featTesselFlushAndFetchRate));
        // An unchanged value is answered here and does not lead to a call of the library.
        if (rate == adapter.getTesselFlushAndFetchRate()) already("The flush and fetch rate input value is same as the existing one\n");
        return done(run.library->setTesselFlushAndFetchRate(adapter.getAddr(), rate));
    }

    int setThreshold(Words& words) {
        if (!words.more()) throw Stop{cmdInvalidArguments};
        // A word that is not a number becomes 0, which lies outside the range, so one message
        // covers both mistakes. A missing word has been caught above.
        const std::uint32_t threshold = words.maybeNumber().value_or(0);
        if (threshold < 1 || threshold > 100) refuse("The Tessel dirty page threshold should be in between 1 to 100.\n");
        words.end();
        Adapter& adapter = cachingController();
        // The older cache needs both its features for the threshold, while the newer one passes
        // without them.
        const bool both = adapter.getFeature(featTesselSupport) == 1 && adapter.getFeature(featTesselWriteCacheSupport) == 1;
        if (adapter.getFeature(featTessel3Supported) != 1 && !both)
            refuse("The requested operation is allowed only if both Tessel read cache and Tessel write cache are enabled.\n");
        // The support has been settled above, hence true: the call serves only to warn about an
        // empty pool.
        needSetting(adapter, true);
        if (threshold == adapter.getDirtyPageThresholdValue())
            already("The dirty page threshold input value is same as the existing one\n");
        return done(run.library->setDirtyPageThresholdValue(adapter.getAddr(), threshold));
    }

    int setBalance(Words& words) {
        words.count(6);
        // Two declarators in one statement are evaluated in order, so the first number is the read
        // factor. A missing or unreadable factor becomes 0 and fails the range test: 10 and 1
        // pass, while 3 without a second number is refused.
        const std::uint32_t read = words.maybeNumber().value_or(0), write = words.maybeNumber().value_or(0);
        if (read < 1 || read > 10 || write < 1 || write > 10)
            refuse("The read, write balance factor should be between 1 to 10 inclusive.\n");
        words.end();
        Adapter& adapter = cachingController();
        needSetting(adapter, adapter.getFeature(featTesselRWFactor));
        // Unlike the rate and the threshold, the factors are not compared with the present ones
        // and are sent in any case.
        return done(run.library->setTesselRWFactor(adapter.getAddr(), read, write));
    }

    int setNonRedundant(Words& words) {
        // This variable hides the member of the same name, which belongs to the LOGICALDRIVE
        // branch and is not set here.
        const bool on = words.choice({"DISABLE", "ENABLE"});
        words.end();
        Adapter& adapter = cachingController();
        needTessel(adapter);
        // The result is not needed. The function gives a reference, so it can return only if there
        // is a cache device, and the lines below depend on that.
        tesselDevice(adapter);
        if (TesselWBCValidation(adapter) == tesselReady) refuse("Tessel container is redundant,this operation will have no effect\n");
        const Ret ret = run.library->setTesselWrite(adapter.getAddr(), on);
        // The library reports an unchanged setting as a status of its own, which becomes a message
        // with the state asked for.
        if (ret.getAPIReturn() == RIR_STS_WRITE_CACHE_UNCHANGED)
            refuse("The Non-redundant Write caching for Tessel is already %s\n", on ? "enabled" : "disabled");
        return done(ret);
    }

    // ---- Logical devices ----

    enum Action { readCache, writeCache, writePolicy } action{};
    bool on = false, all = false;
    // Stays at the default unless a policy was typed. It is sent along with each change of a write
    // cache, so WRITECACHE ENABLE without a policy passes tesselPolicyDefault.
    EnumTesselWriteCachePolicySetting policy = tesselPolicyDefault;
    std::vector<std::uint32_t> logicalDrives;

    void loadPolicy(Words& words) {
        // Adds the position of the word to the first policy value, so the enumeration must hold
        // the four policies one after the other in this order. INSTWB gives tesselPolicyWriteBack
        // + 1.
        policy = static_cast<EnumTesselWriteCachePolicySetting>(tesselPolicyWriteBack + words.choice({"WB", "INSTWB", "WT", "WBWITHWT"}));
    }

    void loadLogicalDrives(Words& words) {
        words.count(7);
        all = words.take("ALL");
        // The list of numbers has no end mark: the first word that is not a number closes it and
        // is then read as the action. In 2 5 WRITECACHE ENABLE the loop keeps 2 and 5. With ALL it
        // does not read anything.
        while (const auto next = all ? std::nullopt : words.maybeNumber()) {
            // A repeated number is refused at once, before any logical device has been changed.
            if (std::ranges::find(logicalDrives, *next) != logicalDrives.end())
                refuse("The logical device number is redundant in the given input\n");
            logicalDrives.push_back(*next);
        }
        action = static_cast<Action>(words.choice({"READCACHE", "WRITECACHE", "TESSELWRITEPOLICY"}));
        if (!all && logicalDrives.empty()) invalid("No logical devices found for Tessel operation.\n");
        // TESSELWRITEPOLICY has no ENABLE or DISABLE, so on keeps its initial false there.
        if (action != writePolicy) on = words.choice({"DISABLE", "ENABLE"});
        // A policy is required after TESSELWRITEPOLICY as the action, and optional after
        // WRITECACHE ENABLE. After WRITECACHE DISABLE it is not looked for.
        if (action == writePolicy || (action == writeCache && on && words.more() && words.choice({"TESSELWRITEPOLICY"}) == 0))
            loadPolicy(words);
        // ALL goes with WRITECACHE DISABLE only. changeLogicalDrives relies on this, since its
        // branch for ALL switches the write cache off without looking at action or on.
        if (all && (action != writeCache || on)) throw Stop{cmdInvalidArguments};
        words.end();
    }

    // False when nothing can or need be changed, which has been said then.
    bool changes(const LogicalDrive& drive) {
        const std::uint32_t id = drive.getLogicalDriveID();
        const bool reads = drive.getTesselPreferredSetting() == tesselEnabled;
        // Exact values are compared further down: ENABLE goes ahead only from
        // tesselWriteCacheDisabled, DISABLE only from tesselWriteCacheEnabled. Any other
        // combination is passed over, and counts as already done only if the setting equals the
        // one requested. A policy can be changed only while the write cache is enabled.
        const int writes = drive.getTesselWriteCachePreferredSetting();
        if (drive.getState() == logicalFailed)
            passOver(formatted("logical device %d is in failed state. Cache settings cannot be changed for offline/failed array.\n", id));
        else if (action == readCache && on == reads)
            passOver(formatted("Tessel read cache is currently %s for the logical device %d\n", on ? "enabled" : "disabled", id), true);
        else if (action == writeCache && writes != (on ? tesselWriteCacheDisabled : tesselWriteCacheEnabled))
            passOver(formatted("Tessel write cache is currently %s for the logical device %d\n", on ? "enabled" : "disabled", id),
                     writes == (on ? tesselWriteCacheEnabled : tesselWriteCacheDisabled));
        else if (action == writePolicy && writes != tesselWriteCacheEnabled)
            passOver(formatted("Tessel write policy cannot be modified. Tessel write cache is disabled for the logical device %d\n", id));
        else if (action == writePolicy && drive.getTesselWriteCachePolicySetting() == policy)
            passOver(formatted("Tessel write cache policy \"%s\" is already enabled for the logical device %d\n",
                               getTesselWriteCachePolicySettingString(policy), id),
                     true);
        else
            return true;
        return false;
    }

    int changeLogicalDrives() {
        // Write support is demanded for the write cache and its policy, but not for the read
        // cache.
        Adapter& adapter = cachingController(action != readCache);
        for (const std::uint32_t id : logicalDrives)
            if (run.debug) print("logical device %d is being configured for TesselCaching\n", id);
        // The setting is sent to the address of the controller, so it takes one call instead of
        // one for each logical device. No question is asked on this path.
        if (all) {
            needTessel(adapter);
            return done(run.library->setPreferredTesselWriteCache(adapter.getAddr(), tesselWriteCacheDisabled, tesselPolicyDefault));
        }
        // The policy action is tested first because on is false for it, which would otherwise
        // select switching the cache off. The value is not used for the read cache.
        const auto setting = action == writePolicy ? tesselWriteCacheChangePolicy : on ? tesselWriteCacheEnabled : tesselWriteCacheDisabled;
        int failures = 0;
        // Starting with true suppresses the question for the whole list. Switching the read cache
        // off asks, as do the changes of the write cache and its policy.
        bool asked = action == readCache && on; // the one change without a question
        for (const std::uint32_t id : logicalDrives) {
            print("\n");
            // The number comes straight from the command line, so it is compared with the limit
            // before an address is made of it. A number beyond the limit is treated like a device
            // that was not found.
            const LogicalDrive* drive = id < adapter.getMaxTopLevelLogicalDrives() ? find<LogicalDrive>(at(adapter, id)) : nullptr;
            if (!drive) {
                // A device that is absent from the model may merely not have been read, so the
                // complete reading is demanded before it is said not to exist.
                need(allLogicalDrives);
                passOver(formatted("logical device %d does not exist.\n", id));
            }
            // The null test must come first, because changes takes a reference. changes has
            // printed the reason when it gives false.
            if (!drive || !changes(*drive)) {
                ++failures;
                continue;
            }
            // Only switching a write cache on brings the warning about data loss, which depends on
            // the controller and not on the single logical device. One answer therefore holds for
            // the rest of the list.
            if (!asked && action == writeCache && on)
                confirm(writeCacheWarning(adapter, GetTessel(adapter)));
            else if (!asked)
                confirm();
            asked = true;
            const Ret ret = action == readCache
                                ? run.library->setTesselPreferredCache(drive->getAddr(), on ? tesselEnabled : tesselDisabled)
                                : run.library->setPreferredTesselWriteCache(drive->getAddr(), setting, policy);
            // The comparison adds 1 for a failure and 0 for a success. The loop goes on after a
            // failed call.
            failures += ret.getReturn() != retSuccess;
            done(ret);
        }
        // For a single logical device the message already printed says enough.
        if (failures && logicalDrives.size() > 1)
            print("Warning:Requested operation could not be performed on %d logical device(s).\n", failures);
        return run.returnCodes ? outcome() : cmdFailed;
    }
};

// Switches the same controller setting as NONREDUNDANTWC does, through the same library call, but
// without its conditions: it does not go through cachingController and does not look for a cache
// device.
struct TesselWrite : ZentFunction {
    using ZentFunction::ZentFunction;

    int execute(Words& words) override {
        // Off is at position 0 and On at position 1, so the position converts directly to the
        // switch.
        const bool on = words.choice({"Off", "On"});
        words.end();
        const Ret ret = run.library->setTesselWrite(controller(itself).getAddr(), on);
        // Tells the user that nothing had to change. This has to be tested before done gets the
        // result.
        if (ret.getAPIReturn() == RIR_STS_WRITE_CACHE_UNCHANGED) refuse("Tessel is already turned %s.\n", on ? "On" : "Off");
        return done(ret);
    }
};

} // namespace

// The text covers the common words only. execute also accepts NONREDUNDANTWC, and the LOGICALDRIVE
// branch takes ALL as well as the policy WBWITHWT, so this list is not the full set to keep
// working.
extern const CommandRow setTesselRow{
    "SETTESSEL",
    make<SetTessel>,
    " SETTESSEL               | adjusts Tessel settings for physical or logical device\n",
    " Read Caching:\n"
    " Usage: SETTESSEL <Controller#> LOGICALDRIVE <LD#> [<LD#> <LD#>..] READCACHE <ENABLE/DISABLE> [nologs]\n"
    "\n"
    " Write Caching:\n"
    " Usage: SETTESSEL <Controller#> DIRTYPAGETHRESHOLD <DIRTYPAGETHRESHOLD#> [nologs]\n"
    " Usage: SETTESSEL <Controller#> LOGICALDRIVE <LD#> [<LD#> <LD#>..] WRITECACHE <ENABLE/DISABLE> [TESSELWRITEPOLICY <Policy>] [nologs]\n"
    " Usage: SETTESSEL <Controller#> LOGICALDRIVE <LD#> [<LD#> <LD#>..] TESSELWRITEPOLICY <Policy> [nologs]\n"
    "\n"
    " General Tessel Commands:\n"
    " Usage: SETTESSEL <Controller#> ADDTOPOOL <Channel# ID#> [Channel# ID#] ... [nologs] \n"
    " Usage: SETTESSEL <Controller#> REMOVEFROMPOOL <Channel# ID#> [Channel# ID#] ... [nologs] \n"
    " Usage: SETTESSEL <Controller#> CLEAR [nologs]\n"
    " Usage: SETTESSEL <Controller#> FLUSHANDFETCHRATE <FLUSHANDFETCHRATE#> [nologs]\n"
    " Usage: SETTESSEL <Controller#> RWBALANCE <READ#> <WRITE#> [nologs]\n"
    " ===================================================================================\n"
    "\n"
    " Changes a device's Tessel settings \n"
    "    ADDTOPOOL           : Adds the device to the Tessel Pool\n"
    "    REMOVEFROMPOOL      : Removes the device from the Tessel Pool\n"
    "    Channel# ID#        : Channel and ID of the device which will be altered\n"
    "    CLEAR               : Clears the Tessel Pool\n"
    "    FLUSHANDFETCHRATE   : The rate at which caching is done on a Tessel Pool\n"
    "    FLUSHANDFETCHRATE#  : Valid range is 1 to 1000. 1-50 Low, 51-100 Medium, 101-1000 High\n"
    "    RWBALANCE           : Sets the Read, Write balance factor to the Tessel Pool\n"
    "    READ# WRITE#        : Valid range is 1 to 10\n"
    "    DIRTYPAGETHRESHOLD  : Sets the percentage of write cache in Tessel Pool\n"
    "    DIRTYPAGETHRESHOLD# : Valid range is 1 to 100\n"
    "    LOGICALDRIVE        : Changes the logical device Tessel settings\n"
    "    READCACHE           : Changes Tessel Read Caching on the logical device\n"
    "    WRITECACHE          : Changes Tessel Write Caching on the logical device\n"
    "    ENABLE              : Enables Tessel on the logical device\n"
    "    DISABLE             : Disables Tessel on the logical device\n"
    "    LD#                 : Number of the logical device whose cache will be altered\n"
    "    TESSELWRITEPOLICY   : Changes Tessel Write Cache policy on the logical device\n"
    "    Policy              : Tessel Write Cache policy\n"
    "                          WB       - Write Back Cache Policy\n"
    "                          INSTWB   - Instant Write Back Policy\n"
    "                          WT       - Write Through Policy\n",
};

extern const CommandRow tesselWriteRow{
    "TESSELWRITECACHE",
    make<TesselWrite>,
    " TESSELWRITECACHE            | toggles controller Tessel writecache mode\n",
    " Usage: TESSELWRITECACHE <Controller#> <on|off> [nologs]\n"
    " ===================================================================================\n"
    "\n"
    " Toggles the controller Tessel write cache mode\n"
    "\n"
    "    on  : Turns Tessel Write Cache Feature ON.\n"
    "    off : Turns Tessel Write Cache Feature OFF.\n",
    Hidden,
};
