// MODIFY changes the RAID level, the size or the stripe size of a logical device.
#include <algorithm>
#include <optional>
#include <vector>

#include "RaidModel/Implementation/Qor/QorLayout.h"
#include "cli/commands/LayoutFunction.h"
#include "cli/display/Texts.h"
#include "storlib/layout/Change.h"
#include "storlib/util/Blocks.h"
#include "storlib/util/LogicalDriveSpec.h"
#include "storlib/util/Progress.h"

namespace {

class Modify : public LayoutFunction {
public:
    using LayoutFunction::LayoutFunction;

    int execute(Words& words) override {
        words.count(10);
        Adapter& adapter = controller(allLogicalDrives);
        limits = limitsOf(adapter);
        words.choice({"FROM"});
        const std::uint32_t number = words.number();
        LogicalDrive* drive = number < adapter.getMaxTopLevelLogicalDrives() ? find<LogicalDrive>(at(adapter, number)) : nullptr;
        if (!drive) refuse("Logical device does not exist.\n");
        source = sourceOf(*drive);
        words.choice({"TO"});
        loadTarget(words, adapter, *drive);
        words.end();

        checkSource(adapter, *drive);
        const layout::Change change = checkChange(*drive);
        checkTessel(adapter, *drive);
        const LogicalDriveSpec spec = buildLogicalDriveSpec(change, *drive);
        confirm("Reconfiguration of a logical device is a long process.  Are you sure you want to continue?\n");
        print("Reconfiguring logical device: %s\n", spec.getName());
        return done(run.library->modifyLogicalDrive(at(adapter, number), spec));
    }

private:
    std::uint32_t megabytes(std::uint64_t blocks) const { return static_cast<std::uint32_t>(blocksToMegabytes(blocks, blockSize)); }

    void loadTarget(Words& words, Adapter& adapter, const LogicalDrive& drive) {
        if (limits.has(featDefaultLDTaskPriority)) priority = adapter.getDefaultLDTaskPriority();
        blockSize = drive.getBlockSize();
        std::optional<std::uint32_t> stripe = loadOptions(words, adapter);
        target.blocks = getSize(words, blockSize);
        target.level = getRAIDLevelEnum(words, limits);
        const std::vector<DeviceId> drives = getDrives(words);

        if (changesNothing(drive, stripe, drives)) refuse("The requested reconfiguration does not define any changes.\n");
        if (!isValidRAIDLevel(limits, target.level)) refuseLevel("target");
        if (stripe && target.level != source.level) {
            stripe.reset();
            print("The requested reconfiguration does not support stripe size changes, option ignored.\n");
        }
        if (target.blocks && megabytes(target.blocks) == megabytes(source.blocks)) target.blocks = source.blocks;
        target.stripe = stripe.value_or(256);
        stripeGiven = stripe.has_value();
        target.drives = drivesOf(adapter, drives, &drive);
    }

    // Gives the stripe size, when one is named.
    std::optional<std::uint32_t> loadOptions(Words& words, const Adapter& adapter) {
        std::optional<std::uint32_t> stripe;
        for (;;) {
            if (words.take("STRIPESIZE")) {
                stripe = getStripeSize(words);
                checkStripe(*stripe < static_cast<std::uint32_t>(adapter.getMinStripeSize()), "minimum", adapter.getMinStripeSize());
                checkStripe(*stripe > static_cast<std::uint32_t>(adapter.getMaxStripeSize()), "maximum", adapter.getMaxStripeSize());
            } else if (words.take("LEGS")) {
                target.legs = getLegs(words);
                target.legsGiven = true;
            } else {
                break;
            }
        }
        if (words.take("INIT_PRIORITY")) priority = getPriority(words);
        return stripe;
    }

    bool changesNothing(const LogicalDrive& drive, std::optional<std::uint32_t> stripe, const std::vector<DeviceId>& drives) const {
        // Sizes are typed in whole megabytes, and on drives with 512-byte blocks 10 MB more still mean the present size.
        const std::uint64_t slack = blockSize == largeBlock ? 0 : megabytesToBlocks(10, blockSize);
        const bool sameSize =
            target.blocks && (megabytes(target.blocks) == megabytes(source.blocks) || target.blocks == source.blocks + slack);
        const bool sameStripe = !stripe || source.level == raidLevel1 || *stripe == source.stripe;
        const bool sameDrives = std::ranges::equal(drives, source.drives, [](const DeviceId& id, const layout::Drive& own) {
            return id == DeviceId{own.channel, own.device};
        });
        return target.level == source.level && priority == drive.getTaskPriority() && sameStripe && sameSize && sameDrives;
    }

    void checkStripe(bool wrong, const char* bound, std::int32_t size) {
        if (wrong) invalid("This controller supports a %s stripe size of %d\n", bound, size);
    }

    [[noreturn]] void refuseLevel(const char* which) {
        refuse("The requested %s RAID Level is not a supported reconfiguration %s.\n", which, which);
    }

    void checkSource(Adapter& adapter, LogicalDrive& drive) {
        notPreserved(adapter, "The requested reconfiguration is not allowed because the controller is in the preserved state.\n");
        needRaidConnector(adapter);
        if (drive.isReconfiguring()) refuse("The source logical device is being reconfigured already.\n");
        if (drive.getState() != logicalOptimal || drive.getSubState() == subStateImpacted)
            refuse("The source logical device must be in an optimal state.\n");
        if (drive.getBadBlockCount()) refuse("The source logical device must not have failed stripes.\n");
        if (anyMorphingComponents(adapter, source, target))
            refuse("A selected source or target physical device is part of a current reconfiguration.\n");
        Progress task;
        drive.getProgress(task);
        if (task.getType() != taskNone) refuse("There is a task running on the logical device.  Cannot alter the configuration.\n");
        if (target.blocks && target.blocks < source.blocks) refuseSize();
        if (!isValidRAIDLevel(limits, source.level)) refuseLevel("source");
    }

    [[noreturn]] void refuseSize() {
        refuse("The target logical device must be at least as large as the source (%u MB)\n", megabytes(source.blocks));
    }

    layout::Change checkChange(const LogicalDrive& drive) {
        const bool missing = std::ranges::any_of(target.drives, [](const auto& one) { return !one; });
        if (missing) displayError(layout::kUnusableDrive);
        const auto differs = [&](auto layout::Drive::*field, auto wanted) {
            return std::ranges::any_of(target.drives, [&](const auto& one) { return (*one).*field != wanted; });
        };
        if (limits.has(feat4KSupport) && differs(&layout::Drive::blockSize, drive.getBlockSize()))
            refuse("The block size of one or more physical drives does not match logical device block size of %s.\n",
                   getBlockSizeString(drive.getBlockSize()));
        if (!limits.has(featMixedArrays) && differs(&layout::Drive::interfaceType, target.drives[0]->interfaceType))
            displayError(layout::kMixedInterfaces);

        layout::Request wanted = target;
        if (!stripeGiven) wanted.stripe = source.stripe;
        const layout::Change change = layout::changeOf(limits, source, wanted);
        const auto refuseChange = [&](const char* what) {
            print("The requested modification does not support change of logical device %s.\n", what);
            if (change.refusal == layout::Refusal::Size)
                print("The target logical device must be %u MB\n", static_cast<std::uint32_t>(change.first));
            if (change.kind == layout::Kind::Stripe) print("Only stripe size changes are allowed.\n");
            throw Stop{cmdAborted};
        };
        switch (change.refusal) {
            case layout::Refusal::None:
                break;
            case layout::Refusal::Unsupported:
                refuse("The requested reconfiguration is not supported.\n");
            case layout::Refusal::Members:
                refuseChange("members");
                break;
            case layout::Refusal::Size:
                refuseChange("size");
                break;
            case layout::Refusal::NoChange:
                refuse("The requested reconfiguration does not define any changes.\n");
        }
        return change;
    }

    void checkTessel(const Adapter& adapter, const LogicalDrive& drive) {
        if (!limits.has(featTessel3Supported)) return;
        const bool writes =
            limits.has(featTesselWriteCacheSupport) && (drive.getTesselWriteCacheSetting() == tesselOn || adapter.IsTesselDirty());
        if (drive.getTesselSetting() == tesselOn || writes)
            refuse("Migration on logical device %s is not allowed because tessel is enabled on it or have dirty pages.\n", drive.getName());
    }

    LogicalDriveSpec buildLogicalDriveSpec(const layout::Change& change, const LogicalDrive& drive) {
        constexpr const char* wrongCount = "Invalid number of drives for the requested target RAID level\n";
        const std::uint32_t least = layout::getMinChunksAllowed(limits, source, target);
        if (target.drives.size() < least) refuse("%sspecified (%zu): required (%u)\n", wrongCount, target.drives.size(), least);

        layout::Policy policy = policyOf(limits);
        policy.leastMegabytes = 0;
        policy.takePooled = policy.takePooled && change.kind != layout::Kind::Mirror;
        layout::Plan plan;
        layout::planChange(limits, policy, source, target, plan);
        debugLayout(target, plan);
        if (plan.code == layout::kTargetTooSmall) refuseSize();
        if (plan.code == layout::kWrongDriveCount) refuse("%s", wrongCount);
        if (plan.code) displayError(plan.code, plan);

        LogicalDriveSpec spec(target.level, EnumStripeSize(target.stripe), drive.getName());
        spec.blockSize = drive.getBlockSize();
        spec.taskPriority = priority;
        spec.readCacheSetting = drive.getReadCacheMode();
        spec.writeCacheSetting = drive.getWriteCacheMode();
        spec.tesselPreferredSetting = EnumTesselPreferredSetting(drive.getTesselSetting());
        spec.tesselWriteCachePreferredSetting = EnumTesselWriteCachePreferredSetting(drive.getTesselWriteCacheSetting());
        spec.chunks = plan.chunks;
        return spec;
    }

    layout::Limits limits;
    layout::Source source;
    layout::Request target;
    std::uint32_t blockSize = smallBlock;
    EnumPriorityLevel priority = priorityHigh;
    bool stripeGiven = false;
};

} // namespace

extern const CommandRow modifyRow{
    "MODIFY",
    make<Modify>,
    " MODIFY                  | performs RAID Level Migration or Online Capacity Expansion\n",
    " Usage: MODIFY <Controller#> FROM <LogicalDrive#>\n"
    "               TO [Options] <Size> <RAID#> <Channel# ID#> [Channel# ID#] ... [noprompt] [nologs]\n"
    " ===================================================================================\n"
    "\n"
    " Morphs a logical device FROM one RAID level TO another (RAID Level Migration).\n"
    " Expands a logical device FROM original TO one with larger capacity (Online Capacity Expansion).\n"
    "\n"
    "    Options:         Additional creation specifiers.\n"
    "       Stripesize <STRIPE>: Optional parameters for specifying a stripe size.\n"
    "                     STRIPE is specified in kilobytes.\n"
    "                     16, 32, 64, 128, 256, 512 and 1024 are supported.\n"
    "       Legs <LEG>:   Optional parameters for specifying number of legs.\n"
    "                     LEG is the number of legs for RAID level 50 or 60.\n"
    "                     RAID 50/60: 2 - 16 legs, 3 - 16 drives/leg, 48 drives max.\n"
    "       Init_Priority <PRIORITY>: Initialization Priority for modification.\n"
    "                     Valid options are: HIGH, MED, or LOW.\n"
    "    Size:            Size of the logical device in megabytes.\n"
    "                     Use MAX to set size to all available space.\n"
    "    Raid#:           Raid level for the new logical device.\n"
    "                     0, 1, 10, 5, 5EE, 6, and SIMPLE_VOLUME are supported.\n"
    "                                                                          \n"
    "               Note: For RAID1->SV, CHANNEL# & DRIVE# parameters are ignored.\n",
};
