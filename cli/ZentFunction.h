// The base of all commands: finding controllers and devices, refusals, questions, and the result of a library call.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "RaidLib/Snapshots.h"
#include "RaidModel/Interface/Adapter.h"
#include "RaidModel/Interface/HardDrive.h"
#include "RaidModel/Interface/LogicalDrive.h"
#include "RaidModel/Interface/System.h"
#include "cli/Queries.h"
#include "cli/Run.h"
#include "cli/TextTools.h"
#include "cli/Words.h"
#include "storlib/util/Features.h"
#include "storlib/util/Progress.h"

class ZentFunction {
public:
    explicit ZentFunction(Run& run) : run(run) {}
    virtual ~ZentFunction() = default;
    int start(Words& words); // reads which controller the line is about, then executes

    // Of the controller that the line names, else of all. Objects of the snapshot before it stay alive.
    static Ret takeSnapshot(Run& run);

protected:
    virtual int execute(Words&) { throw Stop{cmdInvalidArguments}; } // the words behind the controller, and the work; a DispatchCode

    // Finding.
    // A snapshot holds what could be read. When a command needs more of a controller, it stops with the reason.
    enum Need : unsigned {
        itself = 0,           // an answer: the command is about its settings, or devices that the line names
        allLogicalDrives = 1, // the command takes drives without one for free
        allItTells = 2,       // older controllers tell no logical drives
        everything = 3,       // the command works out the new state from the present one
        toSucceed = 4,        // with one of these: the command does with what there is, be it only the state, but fails in the end
        allToSucceed = allItTells | toSucceed,
    };
    Adapter& controller(unsigned needs = everything); // the one that the line names; stops also when it lacks what the row asks for
    void need(unsigned needs) { controller(needs); }  // when that shows only later
    enum class Bound { TopLevel, ByMode };            // numbers from here on do not exist
    LogicalDrive& logicalDrive(Adapter& adapter, std::uint32_t number, Bound bound); // refuses when it does not exist
    template <class T>
    T& device(const Addr& address, const char* otherClass); // refuses: it does not exist, is missing, or with this text
    template <class T>
    T* find(const Addr& address);                                     // null also for an object of another class
    std::optional<Progress> runningTask(const Addr& address);         // the first task of the device, while it is in progress
    std::vector<DeviceId> drives(Words& words, const char* repeated); // to the end of the line; one named twice is invalid

    // Guards: each refuses with its own line.
    void needRaidMode(Adapter& adapter);
    void needRaidConnector(Adapter& adapter);
    void needFeature(Adapter& adapter, FeatureEnum feature);
    void needTessel(Adapter& adapter);
    LogicalDrive& tesselDevice(Adapter& adapter);
    void notPreserved(Adapter& adapter, const char* refusal);
    void notMounted(const LogicalDrive& drive);

    // Talking.
    [[gnu::format(printf, 2, 3)]] void print(const char* format, ...);
    [[noreturn, gnu::format(printf, 2, 3)]] void refuse(const char* format, ...);  // cmdAborted; cmdLibraryResult when not all was read
    [[noreturn, gnu::format(printf, 2, 3)]] void already(const char* format, ...); // likewise; silent when the value was not read
    [[noreturn]] void notThere(const std::string& refusal);                        // likewise, of a device that may be unread
    [[noreturn, gnu::format(printf, 2, 3)]] void invalid(const char* format, ...); // cmdInvalidArguments
    // The question before something that cannot be undone. When the command goes on, the text since the last `keepText` is taken back.
    // After an answer there is a new snapshot: objects that the command holds show the controller as it was before, so it looks up again
    // what somebody else may have changed.
    void confirm(const char* question = "\nAre you sure you want to continue?\n");
    void keepText();
    void finishInAnyCase();     // nothing ends the program any more before it has said how the command went
    void needSameArrangement(); // after any question: refuses when drives or logical devices are others than those it was about
    int done(const Ret& ret);   // notes the result for cmdLibraryResult

    // Lists that are worked off one after another. The line about one that is passed over outlasts later questions, and the command
    // cannot end as a success then, unless it already is as asked.
    void passOver(const std::string& line, bool isAsAsked = false);
    int outcome() const;
    int doneInPart() const; // after a list that was not worked off: aborted without a call, else failed

    Run& run;
    std::uint32_t controllerNumber = 0; // as typed

private:
    RaidObject* object(const Addr& address) const;

    std::size_t kept = 0; // of the command's text
    bool passedOver = false;
};

template <class T>
T* ZentFunction::find(const Addr& address) {
    RaidObject* found = object(address);
    return found && found->isInstanceOf(T::kClass.name) ? static_cast<T*>(found) : nullptr;
}

template <class T>
T& ZentFunction::device(const Addr& address, const char* otherClass) {
    T* found = find<T>(address);
    if (found && found->isMissing()) refuse("The device specified is missing.\n");
    if (found) return *found;
    notThere(find<PhysicalDevice>(address) ? otherClass : "The device specified does not exist.\n");
}

enum Trait : unsigned {
    Plain = 0,
    Hidden = 1,           // left out of the command list
    RunsAlone = 2,        // without words after the keyword; others show their usage then
    ControllerSecond = 4, // the line names the controller in its second word; the command reads it
    ControllerLater = 8,  // or behind other words, if at all
    NeedsRaidMode = 16,   // refused in HBA mode
    ReadsAnew = 32        // the library takes a snapshot of its own for it
};

struct CommandRow {
    const char* keyword;
    std::unique_ptr<ZentFunction> (*make)(Run&);
    const char* menuEntry;
    const char* usage;
    unsigned traits = 0;
    std::optional<FeatureEnum> feature = {}; // refused without it
};

template <class Command>
std::unique_ptr<ZentFunction> make(Run& run) {
    return std::make_unique<Command>(run);
}
