// SETNAME renames a logical device, SETPRIORITY changes the priority of tasks.
#include <algorithm>
#include <string>

#include "cli/ZentFunction.h"
#include "cli/display/Texts.h"
#include "storlib/util/Progress.h"

namespace {

// Carries two commands that share no state: one renames a logical device, the other changes task
// priorities. Renaming checks the text of the name first, then that no other device bears it, and
// last that the device is in a condition to be renamed. The priority command goes one of two ways,
// depending on whether a task ID was typed: to that single task or to the controller's default.
struct SetName : ZentFunction {
    using ZentFunction::ZentFunction;

    int execute(Words& words) override {
        words.choice({"LOGICALDRIVE"});
        const std::uint32_t number = words.number();
        const std::string& name = words.word();
        constexpr int longest = 16;
        if (!checkNameRange(name)) invalid("\nOne or more characters in the logical device name is invalid.\n");
        // trim serves only the checks; the name is later sent as typed, with its outer blanks.
        // These count towards the length below as well, where 16 characters pass and 17 do not.
        if (trim(name).empty()) invalid("\nLogical device name cannot be blank.\n");
        if (name.size() > longest) invalid("\nLogical device name must be no more than %d characters\n", longest);

        Adapter& adapter = controller(allLogicalDrives); // no two have one name
        // The device itself is left out, so giving it the name it already has is no clash. If
        // device 0 is called \"data\", naming device 1 \" data \" is refused because both sides
        // are trimmed.
        for (const LogicalDrive* other : each<LogicalDrive>(&adapter))
            if (other->getLogicalDriveID() != number && same(trim(other->getName()), trim(name)))
                invalid("\nThere exists another logical device with that name.\n");
        words.end();

        LogicalDrive* target = find<LogicalDrive>(at(adapter, number));
        if (!target) refuse("Logical device does not exist.\n");
        if (target->isReconfiguring()) refuse("Reconfiguring logical devices cannot be renamed.\n");
        if (target->getState() == logicalFailed)
            refuse("Logical device is in failed state. Setname operation cannot be performed on failed logical device.\n");
        // The checks on the target run from its existence to its state to its tasks, since the
        // later ones need a device to ask.
        if (runningTask(target->getAddr())) refuse("There is a task running on the logical device.  Cannot alter the configuration.\n");
        return done(target->setName(name.c_str()));
    }
};

// Changes the priority of one task if the words begin with a number, otherwise the controller's
// default for logical device tasks. The word \"current\" is handed on only with the default.
struct SetPriority : ZentFunction {
    using ZentFunction::ZentFunction;

    int execute(Words& words) override {
        const auto task = words.maybeNumber();
        const auto priority = static_cast<EnumPriorityLevel>(words.choice({"Low", "Medium", "High"}));
        const bool current = words.take("current");
        words.end();

        Adapter& adapter = controller(itself);
        // What counts is whether a number was typed, not its value, so 0 is still taken as a task
        // ID. This path comes before the feature check, which concerns the default priority alone.
        if (task) return setTask(adapter, static_cast<std::int32_t>(*task), priority);
        needFeature(adapter, featDefaultLDTaskPriority);
        if (adapter.getDefaultLDTaskPriority() == priority)
            already("The controller global priority is already set to %s.\n", getTaskPriority(priority));
        return done(run.library->setDefaultLDTaskPriority(adapter.getAddr(), priority, current));
    }

private:
    // Finds the task by its ID among those of the logical devices, so that an unknown ID or an
    // unchanged priority is reported without a call to set it.
    int setTask(Adapter& adapter, std::int32_t id, EnumPriorityLevel priority) {
        ProgressCollection tasks;
        // The tasks of the devices are gathered in one collection because the user types only the
        // ID, not the device it runs on.
        for (const LogicalDrive* drive : each<LogicalDrive>(&adapter, true)) run.library->getTasks(drive->getAddr(), tasks);
        const auto task = std::ranges::find(tasks.getCollection(), id, &Progress::getTaskID);
        // notThere has to leave the method, as the next line reads through the iterator.
        if (task == tasks.getCollection().end()) notThere(formatted("Task %u is not a valid logical device task ID.\n", id));
        if (task->getPriority() == priority) refuse("Task %u is already running at %s priority.\n", id, getTaskPriority(priority));
        return done(run.library->setTaskPriority(adapter.getAddr(), static_cast<std::uint32_t>(id), priority));
    }
};

} // namespace

extern const CommandRow setNameRow{
    "SETNAME",
    make<SetName>,
    " SETNAME                 | renames a logical device given its logical device number\n",
    " Usage: SETNAME <Controller#> LOGICALDRIVE <LogicalDrive#> <New Name> [nologs]\n"
    " ===================================================================================\n"
    "\n"
    " Rename a logical device.\n"
    "\n"
    "    LogicalDrive# : Number of the logical device to be renamed\n"
    "    New Name      : New name of the logical device.\n",
};

extern const CommandRow setPriorityRow{
    "SETPRIORITY",
    make<SetPriority>,
    " SETPRIORITY             | changes specific or global task priority\n",
    " Usage: SETPRIORITY <Controller#> [Task ID#] <New Priority> [current] [nologs]\n"
    " ===================================================================================\n"
    "\n"
    " Change a logical device current task execution priority.\n"
    " Change a controller's global background task priority.\n"
    "\n"
    "    Task ID#     : Optional Task ID number to be changed.  Can be found using GETSTATUS.\n"
    "                   Omit to set global task execution priority.\n"
    "    New Priority : The new priority ; LOW, MEDIUM, or HIGH\n"
    "    current      : Optional parameter to apply global priority setting to current tasks.\n"
    "                   Default behavior is to NOT apply global priority change to current tasks.\n",
    NeedsRaidMode,
};
