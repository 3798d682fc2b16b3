// CREATE makes logical devices, JBODs and the SSD cache device.
#include <algorithm>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "RaidModel/Implementation/Qor/QorLayout.h"
#include "cli/Questions.h"
#include "cli/commands/LayoutFunction.h"
#include "cli/display/Texts.h"
#include "storlib/util/Blocks.h"
#include "storlib/util/Date.h"
#include "storlib/util/LogicalDriveSpec.h"
#include "storlib/util/Progress.h"

namespace {

constexpr const char* levelNotSupported = "The selected RAID level is not supported by this controller or this controller mode.\n";

class Create : public LayoutFunction {
public:
    using LayoutFunction::LayoutFunction;

    int execute(Words& words) override {
        enum : std::size_t { logicalForm, tesselForm, jbodForm };
        const std::size_t form = words.choice({"LOGICALDRIVE", "TESSEL", "JBOD"});
        Adapter& adapter = controller(allLogicalDrives);
        limits = limitsOf(adapter);
        if (form == jbodForm) return executeJBOD(words, adapter);
        tessel = form == tesselForm;
        if (tessel) {
            needTessel(adapter);
            if (adapter.getFeature(featSimpleVolumeMode) && !adapter.isControllerModeSupportsTessel())
                refuse("Current controller mode doesnot support tessel.\n");
        }
        loadOptions(words, adapter);
        if (!tessel && words.take("RVOLUME")) return createRaidVolume(words, adapter);
        const std::vector<DeviceId> drives = loadLayout(words, adapter);
        words.end();
        checkController(adapter);
        return tessel ? executeTessel(adapter, drives) : executeLD(adapter, drives);
    }

private:
    // ---- Words ----

    void loadOptions(Words& words, Adapter& adapter) {
        spec.readCacheSetting = spec.writeCacheSetting = tessel ? cacheNotSupported : cacheNoChange;
        spec.tesselPreferredSetting = EnumTesselPreferredSetting(tessel);
        spec.tesselWriteCachePreferredSetting = {};
        request.stripe = tessel ? 1024 : adapter.getMaxStripeSize() < 257 ? 64 : 256;
        while (takeOption(words, adapter) || (tessel ? takeForeignOption(words) : takeDriveOption(words, adapter))) {
        }
    }

    bool takeOption(Words& words, Adapter& adapter) {
        if (words.take("NEWARRAY")) return true;
        if (words.take("NOINIT")) return noInit = true;
        if (words.take("SYNC")) return sync = true;
        if (words.take("NAME")) {
            loadName(words, adapter);
        } else if (words.take("INIT_PRIORITY") || words.take("PRIORITY")) {
            priority = getPriority(words);
        } else if (words.take("INIT_METHOD") || words.take("METHOD")) {
            constexpr EnumInitMethod methods[] = {initBuild, initClear, initQuick, initSkip};
            method = methods[words.choice({"build", "clear", "quick", "skip"}, "\nInvalid Initialization Method input.\n")];
        } else {
            return false;
        }
        return true;
    }

    bool takeForeignOption(Words& words) {
        for (const char* option : {"STRIPESIZE", "LEGS", "RCACHE", "WCACHE", "TESSELREADCACHE", "TESSELWRITECACHE", "TESSELWRITEPOLICY"})
            if (words.take(option)) refuse("The %s option is not valid for Tessel container.\n", option);
        return false;
    }

    bool takeDriveOption(Words& words, Adapter& adapter) {
        const auto needCache = [&] {
            if (!limits.has(featCacheSupport)) refuse("Specified controller does not have logical device cache support.\n");
        };
        if (words.take("STRIPESIZE")) {
            request.stripe = getStripeSize(words);
            stripeGiven = true;
            const auto stripe = static_cast<std::int32_t>(request.stripe);
            if (stripe < adapter.getMinStripeSize() || stripe > adapter.getMaxStripeSize())
                refuse("The selected Stripe Size is not supported by this controller.\n");
        } else if (words.take("LEGS")) {
            request.legs = getLegs(words);
            request.legsGiven = true;
        } else if (words.take("RCACHE")) {
            needCache();
            spec.readCacheSetting =
                EnumLogicalDriveCacheMode(cacheOff + words.choice({"roff", "ron"}, "\nInvalid read cache mode input.\n"));
        } else if (words.take("WCACHE")) {
            needCache();
            spec.writeCacheSetting =
                EnumLogicalDriveCacheMode(cacheOff + words.choice({"wt", "wb", "wbb"}, "\nInvalid write cache mode input.\n"));
        } else if (words.take("VERIFYWITHOS")) {
            verifyWithOs = words.choice({"False", "True"}, "\nInvalid input for Verify with OS.\n");
        } else {
            return takeTesselCacheOption(words);
        }
        return true;
    }

    bool takeTesselCacheOption(Words& words) {
        constexpr const char* noTesselMode = "\nInvalid Tessel cache mode input.\n";
        const auto needTesselCache = [&](FeatureEnum feature, const char* cache) {
            if (!limits.has(feature) && !limits.has(featTessel3Supported))
                invalid("Controller %u does not support Tessel %s.\n", controllerNumber, cache);
        };
        if (words.take("TESSELREADCACHE")) {
            needTesselCache(featTesselSupport, "read and write cache");
            spec.tesselPreferredSetting = EnumTesselPreferredSetting(tesselDisabled + words.choice({"ioff", "ion"}, noTesselMode));
        } else if (words.take("TESSELWRITECACHE")) {
            needTesselCache(featTesselWriteCacheSupport, "write cache");
            spec.tesselWriteCachePreferredSetting =
                EnumTesselWriteCachePreferredSetting(tesselWriteCacheDisabled + words.choice({"ioff", "ion"}, noTesselMode));
        } else if (words.take("TESSELWRITEPOLICY")) {
            needTesselCache(featTesselWriteCacheSupport, "write cache");
            if (spec.tesselWriteCachePreferredSetting != tesselWriteCacheEnabled)
                invalid("Controller %u does not support Tessel write cache.\n", controllerNumber);
            spec.tesselWriteCachePolicySetting =
                EnumTesselWriteCachePolicySetting(tesselPolicyWriteBack + words.choice({"WB", "INSTWB", "WT", "WBWITHWT"}, noTesselMode));
        } else {
            return false;
        }
        return true;
    }

    void loadName(Words& words, Adapter& adapter) {
        constexpr std::size_t longest = 16;
        const std::string& text = words.word();
        if (text.size() > longest) invalid("\nLogical device name must be no more than %zu characters\n", longest);
        for (const LogicalDrive* drive : each<LogicalDrive>(&adapter))
            if (same(trim(drive->getName()), trim(text))) refuse("\nThere exists another logical device with that name.\n");
        if (!checkNameRange(text))
            invalid("\nOne or more characters in the %s name is invalid.\n", tessel ? "Tessel container" : "logical device");
        name = trim(text);
        blankName = name.empty();
    }

    std::vector<DeviceId> loadLayout(Words& words, Adapter& adapter) {
        request.blocks = getSize(words, smallBlock);
        if (tessel && request.blocks > adapter.getTesselCapacity())
            refuse("The size provided is more than the size supported by the controller\n");
        request.level = getRAIDLevelEnum(words, limits);
        if (tessel && !isTessel3RAIDLevel()) refuse("This particular RAID level is not supported in Tessel 3.0\n");
        if (!tessel && !isValidRAIDLevel(limits, request.level)) refuse("%s", levelNotSupported);

        const bool simple = request.level == raidLevelSimpleVolume;
        const auto ignored = [&](const char* option) {
            print("The %s option will be ignored for a logical device of this raid level.\n", option);
        };
        if (stripeGiven && (simple || request.level == raidLevel1)) ignored("STRIPESIZE");
        if (method && (simple || (request.level == raidLevel0 && method != initSkip))) ignored("METHOD");
        if (priority && simple) ignored("PRIORITY");
        return getDrives(words);
    }

    bool isTessel3RAIDLevel() const {
        constexpr std::pair<EnumRaidLevel, FeatureEnum> levels[] = {{raidLevel0, featTessel3Raid0},
                                                                    {raidLevel1, featTessel3Raid1},
                                                                    {raidLevel1E, featTessel3Raid1E},
                                                                    {raidLevel5, featTessel3Raid5},
                                                                    {raidLevelSimpleVolume, featTessel3RaidSV}};
        return std::ranges::any_of(levels, [&](const auto& row) { return row.first == request.level && limits.has(row.second); });
    }

    // ---- Checks ----

    void checkController(Adapter& adapter) {
        needRaidMode(adapter);
        notPreserved(adapter, "Create operation is not allowed because the controller is in the preserved state.\n");
        if (limits.has(featSimpleVolumeMode) && adapter.getFunctionalMode() == modeAutoVolume)
            refuse("Create operation is not allowed because the controller is in Auto Volume mode. \n");
        if (tessel && limits.has(featDDRCachePreservation) && adapter.IsDDRCachePreservationEnabled())
            refuse("Tessel creation is not allowed because controller cache preservation feature in enabled.\n");
        needRaidConnector(adapter);
    }

    void checkSegments(std::size_t segments) {
        const std::uint32_t most = layout::getMaxDrivesPerRaidLevel(limits, request.level, request.legs);
        if (segments > most)
            refuse("The requested RAID level cannot contain more than %u segments; you have selected %zu.\n", most, segments);
    }

    void checkCount(Adapter& adapter) {
        const std::vector<LogicalDrive*> present = each<LogicalDrive>(&adapter);
        const std::uint32_t most = adapter.getLogicalDriveLimit();
        if (std::ranges::count_if(present,
                                  [&](const LogicalDrive* drive) { return !adapter.isControllersOwn(drive->getLogicalDriveID()); }) >= most)
            refuse("Cannot create another logical device. Logical device limit (%u) has been reached.\n", most);
        const int limitOfLevel = layout::getLimitEnumForRaidLevel(request.level);
        if (!adapter.getExtendedLimitVersion() || limitOfLevel < 0) return;
        const std::int32_t mostOfLevel = limits.limit[limitOfLevel];
        if (!mostOfLevel) refuse("%s", levelNotSupported);
        if (std::ranges::count(present, request.level, &LogicalDrive::getRaidLevel) >= mostOfLevel)
            refuse("Cannot create another logical device. Logical device limit for the RAID level %s (%d) has been reached.\n",
                   getRAIDLevelString(request.level), mostOfLevel);
    }

    // ---- Settings ----

    void setCacheMode() {
        if (!limits.has(featCacheSupport) && !limits.has(featTessel3Supported)) {
            spec.readCacheSetting = spec.writeCacheSetting = cacheNotSupported;
            spec.tesselPreferredSetting = {};
            spec.tesselWriteCachePreferredSetting = {};
        }
        if (spec.readCacheSetting == cacheNoChange) spec.readCacheSetting = cacheOn;
        if (spec.writeCacheSetting == cacheNoChange) spec.writeCacheSetting = cacheOn;
        if (!spec.tesselPreferredSetting) spec.tesselPreferredSetting = tesselEnabled;
        if (spec.tesselWriteCachePreferredSetting) return;
        spec.tesselWriteCachePreferredSetting = tesselWriteCacheDisabled;
        spec.tesselWriteCachePolicySetting = tesselPolicyDefault;
    }

    EnumInitMethod getInitMethod() {
        const EnumRaidLevel level = request.level;
        const bool mirrored = level == raidLevel1 || level == raidLevel1E || level == raidLevel10;
        EnumInitMethod result = initBuild;
        if (noInit || level == raidLevel0) {
            result = tessel ? initQuick : initNone;
        } else if (!tessel && mirrored && limits.has(featFastInit)) {
            result = initQuick;
        }
        if (!method || (level == raidLevel0 && method != initSkip)) return result;
        if ((method == initQuick && !limits.has(featQuickInit)) || (method == initSkip && !limits.has(featNoBuild))) {
            print("\nInvalid Initialization Method, option ignored.\n");
            return result;
        }
        if (method == initSkip)
            print(
                "You have chosen not to initialize this logical device.\n"
                "This option is provided as a last resort for recovering failed logical devices.\n"
                "You should verify the integrity of the data on any logical devices created with this option.\n");
        return *method;
    }

    std::string buildLogicalDriveName(Adapter& adapter) const {
        std::set<std::string> names;
        std::set<std::uint32_t> numbers;
        for (const LogicalDrive* drive : each<LogicalDrive>(&adapter)) {
            names.insert(drive->getName());
            numbers.insert(drive->getLogicalDriveID());
        }
        std::uint32_t free = 0;
        while (numbers.contains(free)) ++free;
        std::string result;
        do result = formatted("LogicalDrv %u", free++);
        while (names.contains(result) && result.size() < 16);
        return result;
    }

    void setName(Adapter& adapter) {
        spec.setName(!name.empty() ? name.c_str() : tessel ? "Tessel 0" : buildLogicalDriveName(adapter).c_str());
    }

    void disableCachesOnSsds(Adapter& adapter, const std::vector<DeviceId>& drives) {
        const bool ssdsOnly = std::ranges::all_of(drives, [&](const DeviceId& id) {
            const HardDrive* drive = find<HardDrive>(at(adapter, id));
            return drive && drive->IsNonSpinning();
        });
        if (!ssdsOnly || (spec.readCacheSetting == cacheOff && spec.writeCacheSetting == cacheOff)) return;
        print("\nFor arrays with all SSD drives, caching is not recommended. ");
        if (run.prompt && !run.terminal && !run.inputWarningFlag) return print("\n"); // nobody is asked
        if (run.prompt) {
            print("Disable all cache settings?(Y/N) \n");
            if (!askYesNo(run)) return;
        } else {
            const bool wanted = spec.readCacheSetting == cacheOn || spec.writeCacheSetting == cacheOn;
            print(wanted ? "\n" : "Disabling all cache settings. \n");
        }
        if (spec.readCacheSetting == cacheNoChange) spec.readCacheSetting = cacheOff;
        if (spec.writeCacheSetting == cacheNoChange) spec.writeCacheSetting = cacheOff;
    }

    // ---- Creation ----

    int create(Adapter& adapter) {
        const Addr address = adapter.getAddr();
        if (blankName && !tessel) print("\nLogical device name cannot be blank. Default name %s will be assigned.\n", spec.getName());
        print("\n");
        confirm("Do you want to add a logical device to the configuration?\n");
        if (tessel) {
            print("Creating Tessel \n");
        } else {
            print("Creating logical device: %s\n", spec.getName());
        }
        if (run.debug && sync) print("sync set\n");
        const Ret result = run.library->createLogicalDrive(address, spec, verifyWithOs);
        if (sync && result.getReturn() == retSuccess && syncWait(address).getReturn() != retSuccess)
            print("The logical device was created, but its initialization could not be followed. Check it by GETSTATUS.\n");
        return done(result);
    }

    // Until no initialisation runs on the controller, or it has failed to tell several times in a row.
    Ret syncWait(const Addr& address) {
        constexpr std::int32_t pause = 15000, mostFailures = 4;
        const auto isAwaited = [](EnumTaskType type) {
            return type == taskClear || type == taskFormat || type == taskBuildVerify || type == taskVerify || type == taskFlush;
        };
        for (int failures = 0;;) {
            bool runs = false;
            run.library->getSystemConfigForSingleAdapter(address.getAdapterID());
            Adapter* adapter = find<Adapter>(address);
            if (run.debug && !adapter) print("no adapter?!?\n");
            Ret read = adapter ? logicalDrivesReadResult(*adapter) : Ret(retFailure);
            for (LogicalDrive* drive : each<LogicalDrive>(adapter)) {
                Progress task;
                if (const Ret asked = drive->getProgress(task); asked.getReturn() != retSuccess)
                    read = asked;
                else if (task.getStatus() == taskStateInProgress)
                    runs |= isAwaited(task.getType());
            }
            failures = runs || read.getReturn() == retSuccess ? 0 : failures + 1;
            if (!runs && (failures == 0 || failures == mostFailures)) return read;
            MilliSleep(pause);
        }
    }

    // ---- Logical devices and the SSD cache device ----

    layout::Plan buildLogicalDriveSpec(Adapter& adapter, const std::vector<DeviceId>& drives) {
        request.drives = drivesOf(adapter, drives);
        const std::uint32_t blockSize = request.blockSize();
        request.blocks = bytesToBlocks(blocksToBytes(request.blocks, smallBlock), blockSize);
        layout::Policy policy = policyOf(limits);
        policy.raid5Cycle = !tessel;
        layout::Plan plan;
        layout::plan(limits, policy, request, plan);
        debugLayout(request, plan);
        if (plan.code) displayError(plan.code, plan);

        setName(adapter);
        spec.raidLevel = request.level;
        spec.stripeSize = EnumStripeSize(request.stripe);
        spec.blockSize = blockSize;
        spec.chunks = plan.chunks;
        setCacheMode();
        if (request.level == raidLevelSimpleVolume) { // there is nothing to initialise
            if (request.drives[0]->jbod)
                print("Attention: Creating a simple volume on a JBOD disk while I/O is in progress may result in loss of data.");
            return plan;
        }
        spec.initMethod = getInitMethod();
        spec.taskPriority = priority.value_or(limits.has(featDefaultLDTaskPriority) ? adapter.getDefaultLDTaskPriority() : priorityHigh);
        return plan;
    }

    int executeLD(Adapter& adapter, const std::vector<DeviceId>& drives) {
        if (request.level == raidLevelSimpleVolume && drives.size() > 1) {
            request.level = raidLevelSpannedVolume;
            if (!limits.has(featSpannedVolume)) refuse("%s", levelNotSupported);
        }
        checkSegments(drives.size());
        checkCount(adapter);
        disableCachesOnSsds(adapter, drives);
        buildLogicalDriveSpec(adapter, drives);
        return create(adapter);
    }

    int executeTessel(Adapter& adapter, const std::vector<DeviceId>& drives) {
        if (limits.has(featVantixSupport)) refuse("The requested feature is not enabled on this controller.\n");
        if (GetTessel(adapter)) refuse("Tessel container already exists.A duplicate container cannot be created.\n");
        if (request.level == raidLevelSimpleVolume && drives.size() > 1) refuse("Spanned volume Tessel is not allowed.\n");
        for (const DeviceId& id : drives) {
            const HardDrive* drive = find<HardDrive>(at(adapter, id));
            if (!drive || drive->IsNonSpinning()) continue;
            print("The selected drive(s) are not SSDs\n");
            return cmdInvalidArguments;
        }
        checkSegments(drives.size());
        const bool largest = !request.blocks;
        const layout::Plan plan = buildLogicalDriveSpec(adapter, drives);
        if (largest && blocksToBytes(plan.segment, spec.blockSize) * drives.size() > blocksToBytes(adapter.getTesselCapacity(), smallBlock))
            refuse("The size provided is more than the size supported by the controller\n");
        spec.isTessel = true;
        return create(adapter);
    }

    // ---- RAID volumes ----

    int createRaidVolume(Words& words, Adapter& adapter) {
        if (!limits.has(featRaidVolume)) refuse("\nThe selected controller does not support raid volume creation.\n");
        std::vector<std::uint32_t> members;
        while (words.more()) {
            members.push_back(words.number());
            if (std::ranges::count(members, members.back()) > 1) refuse("\nLogical device members of a raid volume must be distinct\n");
        }
        words.end();
        if (searchRaidVolumeLogicalDrives(adapter, members)) {
            print("WARNING: One or more logical device(s) may be mounted.\n");
            confirm();
        }
        checkController(adapter);
        buildRaidVolumeSpec(adapter, members);
        return create(adapter);
    }

    // Whether one of them may be mounted.
    bool searchRaidVolumeLogicalDrives(Adapter& adapter, const std::vector<std::uint32_t>& members) {
        bool anyMayBeMounted = false;
        EnumRaidLevel level = raidLevelUnset;
        for (const std::uint32_t member : members) {
            const LogicalDrive& drive = logicalDrive(adapter, member, Bound::ByMode);
            if (level == raidLevelUnset) level = drive.getRaidLevel();
            if (level != raidLevel0 && level != raidLevel1 && level != raidLevel5)
                refuse("Only RAID0, RAID1 or RAID5 levels allowed in a raid volume\n");
            if (drive.getRaidLevel() != level) refuse("The logical devices specified have different raid levels.\n");
            if (drive.isReconfiguring()) refuse("Reconfiguring logical devices cannot be altered.\n");
            if (drive.getTesselWriteCacheSetting() == tesselOn)
                refuse("Logical device #%u has Tessel write caching enabled. Please disable it and try again\n", member);
            notMounted(drive);
            anyMayBeMounted |= drive.mayBeMounted();
            if (const auto task = runningTask(drive.getAddr()))
                refuse("\nCannot create a raid volume.  Logical device #%u has task %s running.\n", member,
                       getTaskType(task->getType(), drive.getAddr()));
        }
        return anyMayBeMounted;
    }

    void buildRaidVolumeSpec(Adapter& adapter, const std::vector<std::uint32_t>& members) {
        request.level = raidLevelRaidVolume;
        spec = LogicalDriveSpec(raidLevelRaidVolume, stripeSizeDefault, ""); // the members keep their settings
        std::size_t segments = 0;
        std::uint64_t blocks = 0;
        std::uint32_t blockSize = 0;
        for (const std::uint32_t member : members) {
            const LogicalDrive& drive = logicalDrive(adapter, member, Bound::ByMode);
            if (blockSize && drive.getBlockSize() != blockSize) displayError(layout::kMixedBlockSizes);
            blockSize = drive.getBlockSize();
            segments += drive.getNumHardDriveChunks();
            blocks += drive.getDataSpace();
            spec.chunks.emplace_back().setLogicalID(member);
        }
        checkSegments(segments);
        checkCount(adapter);
        if (members.size() < 2) displayError(layout::kWrongDriveCount);
        for (const std::uint32_t member : members)
            if (logicalDrive(adapter, member, Bound::ByMode).getHasPartition() != partitionNo)
                print("WARNING: logical device %u may contain a partition.\n", member);
        if (!limits.has(feat64BitLBA) && blocks >> 32) displayError(layout::kTooLarge);
        setName(adapter);
    }

    // ---- JBODs ----

    int executeJBOD(Words& words, Adapter& adapter) {
        needFeature(adapter, featJBOD);
        const std::vector<DeviceId> drives = getDrives(words);
        words.end();
        checkController(adapter);
        for (const DeviceId& id : drives) {
            const HardDrive* drive = find<HardDrive>(at(adapter, id));
            if (!drive || drive->getState() != driveReady) displayError(layout::kUnusableDrive);
        }
        if (limits.has(featHBAMode)) refuse("JBOD creation is not supported on the controller %u.\n", controllerNumber);
        if (!limits.has(featJBODDriver))
            print(
                "WARNING: The selected controller supports JBODs, but the currently\n"
                "installed driver does not.  You may not see JBOD disks in your\n"
                "operating system until you upgrade your driver.\n");
        auto count = std::ranges::count_if(each<HardDrive>(&adapter), &HardDrive::isJBOD);
        for (const DeviceId& id : drives) {
            if (count >= adapter.getMaxJBODs()) {
                print("No more JBODs may be created.\n");
                return doneInPart();
            }
            const Ret result = run.library->createJBOD(at(adapter, id));
            const bool created = result.getReturn() == retSuccess;
            count += created;
            print("%s: %u,%u\n", created ? "Created JBOD" : "Could not create JBOD", id.channel, id.device);
            done(result);
        }
        return cmdLibraryResult;
    }

    layout::Limits limits;
    layout::Request request;
    LogicalDriveSpec spec;
    std::string name;
    std::optional<EnumPriorityLevel> priority;
    std::optional<EnumInitMethod> method;
    bool tessel = false, noInit = false, sync = false, stripeGiven = false, blankName = false, verifyWithOs = true;
};

} // namespace

extern const CommandRow createRow{
    "CREATE",
    make<Create>,
    " CREATE                  | creates a logical device\n",
    " Usage: CREATE <Controller#> LOGICALDRIVE [Options] <Size> <RAID#> <Channel# ID#> [Channel# ID#] ... [noprompt] [nologs]\n"
    "\n"
    " Usage: CREATE <Controller#> LOGICALDRIVE RVOLUME <LD#> <LD#> [LD#] ... [noprompt] [nologs]\n"
    " Usage: CREATE <Controller#> JBOD <Channel# ID#> [Channel# ID#] ... [noprompt] [nologs]\n"
    " Usage: CREATE <Controller#> TESSEL [options] <size> <RAID#> <Channel# ID#> [Channel# ID#] ... [noprompt] [nologs]\n"
    " ===================================================================================\n"
    "\n"
    " Create a new logical device or JBOD or Tessel.\n"
    "\n"
    "    Options:         Additional creation specifiers.\n"
    "       Stripesize <STRIPE>: Optional parameters for specifying a stripe size.\n"
    "                     STRIPE is specified in kilobytes.\n"
    "                     16, 32, 64, 128, 256*, 512 and 1024 are supported.\n"
    "       Legs <LEG>:   Optional parameters for specifying number of sub-logical devices.\n"
    "                     LEG is the number of sub-logical devices for RAID level 50 or 60.\n"
    "                     RAID 50: 2 - 16 legs, 3 - 32 drives/leg, 128 drives max.\n"
    "                     RAID 60: 2 - 16 legs, 4 - 16 drives/leg, 128 drives max.\n"
    "       Name <NAME>:  Optional parameter for specifying the name of the logical\n"
    "                     device. Valid for Tessel.\n"
    "       Priority <PRIORITY>: Initialization Priority for logical drive creation.\n"
    "                     Valid options are: HIGH*, MED, or LOW. Valid for Tessel.\n"
    "       Method <METHOD>: Initialization method for the logical device.Valid for Tessel.\n"
    "                     Valid options include: BUILD, CLEAR, QUICK, and\n"
    "                     SKIP.  SKIP skips initialization (for recovery only).\n"
    "       Rcache <RCACHE>: Read Cache setting for the logical device.\n"
    "                     Valid options are: RON and ROFF\n"
    "       Wcache <WCACHE>: Write Cache setting for the logical device.\n"
    "                     Valid options are: WT, WB, and WBB\n"
    "                     WT:  write-through (Disabled)\n"
    "                     WB:  write-back (Enabled)\n"
    "                     WBB: write-back (Enabled) when protected by battery/YRN\n"
    "\n"
    "       TesselReadCache <TESSEL>: Tessel Read Cache setting for the logical device.\n"
    "                     Valid options are: ION and IOFF\n"
    "\n"
    "       TesselWriteCache <TESSEL>: Tessel Write Cache setting for the logical device.\n"
    "                     Valid options are: ION and IOFF\n"
    "       TesselWritePolicy <POLICY>: Tessel Write Cache Policy setting for the logical device.\n"
    "                     This argument is valid only if TesselWriteCache is ION\n"
    "                     Valid options are: WB,WT,INSTWB and WBWITHWT\n"
    "\n"
    "\n"
    "    Size:            Size of the logical device in megabytes. Valid for Tessel.\n"
    "                     Use MAX to set size to all remaining available space.\n"
    "    Raid#:           Raid level for the new logical device.\n"
    "                     0, 1, 1E, 10, 5, 5EE, 50, 6, 60, and volume are supported.\n"
    "                     The supported raid levels for Tessel are simple volume,0,1,1E,5.\n"
    "    RVOLUME          Raid Level for a raid volume logical device.\n"
    "    LD#              Logical device numbers for the 2 or more distinct logical devices\n"
    "                     to be concatenated into the raid volume.\n"
    "                     RAID levels 0, 1, and 5 are supported RVOLUME members.\n"
    "                     All RVOLUME members must be the same RAID level.\n"
    "    Channel# ID#:    A list of space-delimited channel number and\n"
    "                     device number pairs for each device to add\n"
    "                     to the logical device.\n"
    "\n"
    "    TESSEL     :   Command to create Tessel container.Only SSDs can be used to create Tessel.\n"
    "\n"
    "       noprompt:     Don't prompt for confirmation.\n"
    "\n"
    "     * default parameter in MOST circumstances\n"
    "\n",
};
