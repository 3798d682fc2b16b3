// SETCACHE changes the cache modes of logical devices and drives.
#include <optional>

#include "cli/ZentFunction.h"
#include "cli/display/Texts.h"

namespace {

constexpr const char* noSuchOption = "Invalid cache option specified\n";

struct SetCache : ZentFunction {
    using ZentFunction::ZentFunction;

    int execute(Words& words) override {
        switch (words.choice({"LOGICALDRIVE", "DEVICE", "DEVICEALL"})) {
            case 0:
                return setLogicalDrive(words);
            case 1:
                return setDrives(words);
            default:
                return setPolicy(words);
        }
    }

private:
    EnumHardDriveCacheMode driveMode(Words& words) {
        return words.choice({"wb", "wt"}, noSuchOption) == 0 ? driveWriteBack : driveWriteThrough;
    }

    int setLogicalDrive(Words& words) {
        words.count(6, 6);
        const std::uint32_t number = words.number();
        constexpr EnumLogicalDriveCacheMode modes[] = {cacheOn, cacheOff, cacheDiscard, cacheOff, cacheOn, cacheOnWhenProtected};
        const std::size_t word = words.choice({"ron", "roff", "clearcache", "wt", "wb", "wbb"}, noSuchOption);
        const EnumLogicalDriveCacheMode mode = modes[word];
        words.end();

        Adapter& adapter = controller(itself);
        if (!adapter.getFeature(featCacheSupport)) refuse("Command not supported for this controller\n");
        const LogicalDrive& target = logicalDrive(adapter, number, Bound::ByMode);
        const Addr& address = target.getAddr();
        if (target.getState() == logicalFailed)
            refuse("logical device %d is in failed state. Cache settings cannot be changed for offline/failed array.\n", number);

        const bool reads = word < 3;
        if (reads && !adapter.getFeature(featReadCacheChangeable)) refuse("Controller does not support read cache changes.\n");
        if (mode == (reads ? target.getReadCacheSetting() : target.getWriteCacheSetting()))
            already("%s Cache mode is already set to %s.\n", reads ? "Read" : "Write", toLower(run.words[5]).c_str());
        if (!reads) {
            if (mode == cacheOn)
                confirm(
                    "WARNING: Power failure without battery/YRN support will lead to data loss.\n"
                    "Do you wish to continue?\n");
            return done(run.library->setLogicalDriveCache(address, cacheNoChange, mode));
        }
        if (mode == cacheOff && adapter.getFeature(featTesselSupport) && target.getTesselPreferredSetting() == tesselEnabled) {
            print("\n");
            confirm();
            const Ret ret = run.library->setTesselPreferredCache(address, tesselDisabled);
            if (ret.getReturn() != retSuccess) return done(ret);
        }
        return done(run.library->setLogicalDriveCache(address, mode, cacheNoChange));
    }

    int setPolicy(Words& words) {
        words.count(5, 5);
        const auto policy =
            static_cast<EnumGlobalPhysicalDevicesWriteCachePolicy>(words.choice({"DISABLE", "ENABLE", "Drivespecific"}, noSuchOption));
        words.end();

        Adapter& adapter = controller(itself);
        needDriveCache(adapter);
        needFeature(adapter, featGlobalPhysicalDevicesWriteCachePolicy);
        if (policy == adapter.getGlobalPhysicalDevicesWriteCachePolicy())
            already("\nController Global Physical Devices Cache policy is already %s\n",
                    getStringForGlobalPhysicalDevicesWriteCachePolicy(policy));
        constexpr const char* warnings[] = {"WARNING: Performance could be impacted if write-back caching is disabled on a drive.\n",
                                            "WARNING: Data loss can happen on power outage if write-back caching is enabled on a drive.\n",
                                            "WARNING: The Cache mode will be set to Drive-specific.\n"};
        print("%s", warnings[policy]);
        confirm("\n");
        return done(run.library->setGlobalPhysicalDevicesWriteCachePolicy(adapter.getAddr(), policy));
    }

    void needDriveCache(Adapter& adapter) {
        if (!adapter.getFeature(featEnableHDDCache)) refuse("Controller #%d does not have Hard Drive Cache support.\n", controllerNumber);
    }

    int setDrives(Words& words) {
        std::optional<EnumHardDriveCacheMode> sas, sata;
        while (words.more()) {
            if (!sas && words.take("SAS"))
                sas = driveMode(words);
            else if (!sata && words.take("SATA"))
                sata = driveMode(words);
            else
                break;
        }
        if (!sas && !sata) return setDrive(words);

        Adapter& adapter = controller(allItTells); // the request carries the modes of both kinds
        needDriveSpecific(adapter);
        leaveOutKnown(sas, adapter.getSasHDCacheMode(), "SAS");
        leaveOutKnown(sata, adapter.getSataHDCacheMode(), "SATA");
        if (!sas && !sata) refuse("No new supported cache settings have been specified.\n");
        return done(run.library->setControllerPhysicalDriveCache(adapter.getAddr(), sata.value_or(adapter.getSataHDCacheMode()),
                                                                 sas.value_or(adapter.getSasHDCacheMode())));
    }

    void needDriveSpecific(Adapter& adapter) {
        needDriveCache(adapter);
        if (adapter.getFeature(featGlobalPhysicalDevicesWriteCachePolicy) &&
            adapter.getGlobalPhysicalDevicesWriteCachePolicy() != globalWriteCacheDriveSpecific &&
            adapter.getGlobalPhysicalDevicesWriteCachePolicy() != globalWriteCacheUnknown)
            refuse(
                "Please modify the controller Global Physical Devices Cache policy to Drivespecific for updating the write cache on a "
                "specific drive\n");
    }

    void leaveOutKnown(std::optional<EnumHardDriveCacheMode>& wanted, EnumHardDriveCacheMode current, const char* kind) {
        if (!wanted || (current != driveCacheNotSupported && current != *wanted)) return;
        if (current == driveCacheNotSupported)
            print("Controller #%d does not support setting global %s device cache.\n", controllerNumber, kind);
        else
            print("Write Cache mode is already set to %s for %s devices.\n", current == driveWriteBack ? "wb" : "wt", kind);
        print("The selected parameter will be ignored.\n");
        wanted.reset();
    }

    int setDrive(Words& words) {
        const DeviceId id{words.number(), words.number()};
        const EnumHardDriveCacheMode mode = driveMode(words);

        Adapter& adapter = controller(itself);
        HardDrive& drive = device<HardDrive>(at(adapter, id), "The device specified is not a hard drive.\n");
        if (mode == driveWriteBack && (drive.getState() == driveRaw || drive.getState() == driveRawVantix))
            refuse("Write-back caching is not supported on RAW devices.");
        needDriveSpecific(adapter);
        if (!drive.getWriteCacheEnableSupported()) refuse("Write cache not supported on this device.\n");
        if ((adapter.getFeature(featTesselSupport) || adapter.getFeature(featTessel3Supported)) && drive.IsTesselAssigned())
            refuse("Disk specified cannot be used as it is assigned to Tessel pool\n");
        if (drive.getWriteCacheEnable() == mode) already("Write Cache mode is already set to %s.\n", mode == driveWriteBack ? "wb" : "wt");
        print("%s", mode == driveWriteBack ? "WARNING: Data loss can happen on power outage if write-back caching is enabled on a drive.\n"
                                           : "WARNING: Performance could be impacted if write-back caching is disabled on a drive.\n");
        confirm("\n");
        return done(run.library->setPhysicalDriveCache(drive.getAddr(), mode));
    }
};

} // namespace

extern const CommandRow setCacheRow{
    "SETCACHE",
    make<SetCache>,
    " SETCACHE                | adjusts physical or logical device cache mode\n",
    " Usage: SETCACHE <Controller#> LOGICALDRIVE <LogicalDrive#> <logical mode> [noprompt] [nologs]\n"
    " Usage: SETCACHE <Controller#> DEVICE <Channel# ID#> <physical mode> [nologs]\n"
    " Usage: SETCACHE <Controller#> DEVICEALL <policy> [noprompt] [nologs]\n"
    " ===================================================================================\n"
    "\n"
    " Changes a device's cache mode.\n"
    "\n"
    "  LOGICALDRIVE parameters\n"
    "    LogicalDrive#  : Number of the logical device whose cache will be altered\n"
    "    Logical Modes  : ron  - read cache enabled\n"
    "                     roff - read cache disabled\n"
    "                     wt   - write through\n"
    "                     wb   - write back\n"
    "                     wbb  - write back with battery/YRN\n"
    "\n"
    "  DEVICE parameters\n"
    "    Channel# ID#   : Channel and ID of the device whose cache will be altered\n"
    "    Physical Modes : wt   - write through\n"
    "                     wb   - write back\n"
    "  DEVICEALL parameters\n"
    "    Policy         : disable\t      - write through for all physical drives\n"
    "                     enable           - write back for all physical drives\n"
    "                     drivespecific    - user can set for an individual physical drive\n",
};
