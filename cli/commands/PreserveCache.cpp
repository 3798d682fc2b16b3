// PRESERVECACHE switches cache preservation, and lists and clears what is preserved.
#include <optional>
#include <string>
#include <vector>

#include "RaidModel/Interface/Array.h"
#include "cli/ZentFunction.h"
#include "cli/commands/Shared.h"
#include "cli/display/Show.h"
#include "cli/display/Texts.h"

// Cache preservation is switched on or off, and the preserved caches of logical drives are listed
// or cleared. The command reads its words first, then checks that the controller has the feature
// and branches to one of three methods. Listing and clearing both start from the sections found
// under the adapter and filter them by an optional logical drive number. The actual clearing is
// done by `clearPreservedCache`, which other sources can call too; it prints the outcome itself
// and returns whether it succeeded.
bool clearPreservedCache(Out& out, PreservedLogicalDrive& preserved) {
    out.print("Clearing controller cache for logical drive %d : ", preserved.getPreservedContainerNumber());
    const bool cleared = preserved.clearPreservedLogicalDriveCache().getReturn() == retSuccess;
    out.write(cleared ? "Success\n\n" : "Failed\n\n");
    return cleared;
}

namespace {

struct PreserveCache : ZentFunction {
    using ZentFunction::ZentFunction;

    int execute(Words& words) override {
        enum : std::size_t { disable, enable, list, discard };
        // The position of the word becomes the value of the enumeration above, so both must keep
        // the same order.
        const std::size_t what = words.choice({"DISABLE", "ENABLE", "LD", "CLEAR"});
        std::optional<std::uint32_t> number; // none: all
        if (what == list && words.more()) number = words.number();
        if (what == discard) {
            // A list of one word makes that word compulsory; its position is of no interest.
            words.choice({"LOGICALDRIVE"});
            // Clearing everything has to be asked for with ALL, while LD without a number simply
            // lists everything.
            if (!words.take("ALL")) number = words.number();
        }
        words.end();

        Adapter& adapter = controller(itself);
        if (adapter.getFeature(featDDRCachePreservation) != 1) refuse("Cache preservation feature is not supported.\n");
        return what == discard ? clear(adapter, number) : what == list ? show(adapter, number) : setPolicy(adapter, what == enable);
    }

private:
    int setPolicy(Adapter& adapter, bool on) {
        notPreserved(
            adapter,
            "\nCannot change the controller cache preservation feature because the controller is already in the preserved state.\n");
        if (adapter.IsDDRCachePreservationEnabled() == on) already("\nController cache preservation is already %s\n", enabled(on));
        const Ret ret = run.library->setDDRCachePreservation(adapter.getAddr(), on);
        // Only success is announced here; the result goes to `done` either way.
        if (ret.getReturn() == retSuccess) print("\nController cache preservation changed to %s\n", enabled(on));
        return done(ret);
    }

    // An empty list may be one that was not read.
    std::vector<PreservedLogicalDrive*> sectionsOf(Adapter& adapter) {
        const auto sections = each<PreservedLogicalDrive>(&adapter, true);
        if (sections.empty()) need(allItTells);
        return sections;
    }

    int show(Adapter& adapter, std::optional<std::uint32_t> number) {
        const auto sections = sectionsOf(adapter);
        const std::string rule = std::string(70, '-') + "\n";
        print("%sController Cache Information\n%s", rule.c_str(), rule.c_str());
        if (sections.empty()) print("      No cache section is in the preserved state\n");
        // Starts as true when no number was typed, or when there are no sections and the line
        // above has said so. The message at the end is thus limited to a number that matched none
        // of the existing sections.
        bool found = !number || sections.empty();
        // Runs by index because the position is printed too: a section picked by its number keeps
        // its place in the full list.
        for (int i = 0; i < std::ssize(sections); ++i) {
            if (number && sections[i]->getPreservedContainerNumber() != *number) continue;
            printPreservedCacheSection(run, run.out, *sections[i], i);
            found = true;
        }
        if (!found) print("Cache information for logical drive %d does not exist\n", *number);
        return cmdCompleted;
    }

    int clear(Adapter& adapter, std::optional<std::uint32_t> number) {
        const auto sections = sectionsOf(adapter);
        // Having nothing to clear counts as completed, not as a failure.
        if (sections.empty()) {
            print("\nNo logical drive's cache is being preserved by the controller\n");
            return cmdCompleted;
        }
        bool found = !number, cleared = true;
        for (PreservedLogicalDrive* section : sections) {
            if (number && section->getPreservedContainerNumber() != *number) continue;
            found = true;
            print("\n");
            // Each section has its own question, put immediately before that section is cleared.
            confirm(formatted("Do you want to clear the controller cache for logical drive %d?\n", section->getPreservedContainerNumber())
                        .c_str());
            // The call stands on the left of `&&` so that it is made even after an earlier section
            // failed. The other way round, the first failure would keep the remaining sections
            // from being cleared.
            cleared = clearPreservedCache(run.out, *section) && cleared;
        }
        // `number` is set here, because without one `found` is true from the start. The exit code
        // stays `cmdCompleted`, since no clearing failed.
        if (!found) print("Cache of logical device number %d is not in preserved state\n", *number);
        return cleared ? cmdCompleted : cmdFailed;
    }
};

} // namespace

extern const CommandRow preserveCacheRow{
    "PRESERVECACHE",
    make<PreserveCache>,
    " PRESERVECACHE           | changes the cache preservation settings on the controller\n",
    " Usage: PRESERVECACHE <Controller#> <ENABLE | DISABLE>\n"
    " Usage: PRESERVECACHE <Controller#> CLEAR LOGICALDRIVE <LD# | ALL> [noprompt]\n"
    " Usage: PRESERVECACHE <Controller#> LD [LD#]\n"
    " ===================================================================================\n"
    "\n"
    " Toggles the controller's cache preservation policy.\n"
    " Displays the list of logical drives whose cache is preserved by the controller.\n"
    " Allows user to clear the cache for all or a specific logical drive.\n"
    "    LD# : Logical drive number whose cache is preserved by the controller.\n",
};
