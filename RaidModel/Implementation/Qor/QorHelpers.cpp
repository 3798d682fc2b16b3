// Conversions between the controller's codes and those of the model, tasks, and placeholders for missing drives.
#include "RaidModel/Implementation/Qor/QorHelpers.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <set>

#include "RaidModel/Implementation/Qor/QorAdapter.h"
#include "RaidModel/Implementation/Qor/QorFrame.h"
#include "RaidModel/Implementation/Qor/QorLogicalDriveInfo.h"
#include "RaidModel/Implementation/Qor/QorRaidLevels.h"
#include "RaidModel/Interface/Adapter.h"
#include "RaidModel/Interface/Channel.h"
#include "RaidModel/Interface/HardDrive.h"
#include "storlib/util/Formatted.h"
#include "storlib/util/LogicalDriveSpec.h"
#include "storlib/util/StorDebug.h"
#include "storlib/util/StringUtils.h"

// Translates between the controller's numbers and the model's enumerations, and holds the steps
// that several controller operations share. The conversions are mostly table lookups that fall
// back to a neutral value for unknown codes. Progress is gathered in a chain: readTasks fetches
// the list, QorGetTaskType names the first task, and QorGetTaskDetails fills in the rest by task
// ID. prepareDrives has to run on an open write handle before drives are put to use, and
// nameOccupied must have seen a failure before occupiedText can describe it.
std::uint32_t getRirRaidLevel(EnumRaidLevel level, EnumInitMethod method) {
    const auto row = std::ranges::find(qorRaidLevels, level, &QorRaidLevel::level);
    // Zero tells the caller that the controller has no type for this level.
    if (row == std::end(qorRaidLevels)) return 0;
    // Methods outside the range after initBuild up to initSkip use the initBuild column, so the
    // index stays within the row.
    return row->types[method > initBuild && method <= initSkip ? method : initBuild];
}

// Finds the level by container type and then refines it by member count and the Reed-Solomon flag.
// A type past the table's end gives raidLevelUnset.
EnumRaidLevel getRaidLevelFromRir(const RIR_CONTAINER_INFO_EXTND* record) {
    // clang-format off
    static constexpr EnumRaidLevel none = raidLevelUnset, simple = raidLevelSimpleVolume, volume = raidLevelRaidVolume;
    // The position is the type: 4 gives raidLevel5 and 45, the sixth entry of the fifth row, gives
    // raidLevel6. A new type has to be added at its own index.
    static constexpr EnumRaidLevel levels[] = { // by container type, ten in a row
        simple, raidLevel1, raidLevel0, simple, raidLevel5, none, none, raidLevel5, raidLevel5, raidLevel4,
        raidLevel4, raidLevel3, raidLevel3, raidLevel10, raidLevel0, volume, none, volume, volume, volume,
        volume, simple, none, raidLevel1, volume, raidLevel10, raidLevel50, raidLevel50, raidLevel1, raidLevel1,
        raidLevel5, raidLevel10, raidLevel50, volume, raidLevel5EE, raidLevel5EE, raidLevel5EE, none, raidLevel5EE, volume,
        raidLevel1E, raidLevel1E, raidLevel1E, raidLevel1E, volume, raidLevel6, raidLevel6, raidLevel6, raidLevel6, raidLevel60,
        raidLevel60, raidLevel60, raidLevel60, raidLevel60, raidLevel0,
    };
    // clang-format on
    const std::uint32_t type = record->extendedType ? record->extendedType : record->type;
    const EnumRaidLevel level = type < std::size(levels) ? levels[type] : none;
    // The table cannot tell these apart: a simple volume with two or more members is a spanned
    // one.
    if (level == raidLevelSimpleVolume && record->memberCount > 1) return raidLevelSpannedVolume;
    if (level == raidLevel6 && record->has(record->reedSolomon)) return raidLevel6RS;
    if (level == raidLevel60 && record->has(record->reedSolomon)) return raidLevel60RS;
    return level;
}

// Values above 3 count kilobytes, so 64 becomes 65536 bytes. Values up to 3 give 0.
std::uint32_t getRirStripeSize(EnumStripeSize size) { return size > 3 ? std::uint32_t(size) * 1024 : 0; }

// The lower the priority, the longer the delay: low gives 100, medium 50, and any other value 0.
std::uint32_t getRirDelay(EnumPriorityLevel priority) { return priority == priorityLow ? 100 : priority == priorityMedium ? 50 : 0; }

EnumPhysicalDeviceType GetDeviceTypeFromRir(std::uint32_t type) {
    constexpr std::uint32_t unknown = 10;
    // Codes 0 to 9 and 12 to 15 have the same number in the model. The rest, such as 11 or 16,
    // become 10.
    return EnumPhysicalDeviceType(type <= 9 || (type >= 12 && type <= 15) ? type : unknown);
}

// If several drives share the address, the first one found is returned; if there is none, null.
HardDrive* hardDriveAt(Adapter& adapter, std::uint32_t channelID, std::uint32_t deviceID) {
    const std::vector<HardDrive*> found = adapter.drivesAt(channelID, deviceID);
    return found.empty() ? nullptr : found.front();
}

HardDrive* hardDriveAt(Adapter& adapter, const RIR_STORAGE_DEVICE& device) { return hardDriveAt(adapter, device.bus, deviceIdOf(device)); }

// Hands the adapter the statuses to expect when enclosures cannot be asked. A failed ioctl is
// filed under other, since it says nothing about enclosures in particular.
bool askEnclosure(QorAdapter& adapter, RIR_STATUS status) {
    return adapter.ask(
        "RirEnclosureMgt()", status,
        {RIR_STS_NOT_SUPPORTED, RIR_STS_ENCLOSURE_NOT_SUPPORTED, RIR_STS_ENCLOSURE_INVALID_COMMAND, RIR_STS_ENCLOSURE_INVALID_SUBCOMMAND,
         RIR_STS_ENCLOSURE_PROCESSOR_NOT_FOUND, RIR_STS_ENCLOSURE_NOT_FOUND, RIR_STS_ENCLOSURE_OFFLINE},
        status == RIR_STS_UX_IOCTL_FAILED ? QorAdapter::Unread::other : QorAdapter::Unread::enclosures);
}

bool isUnprepared(const RIR_STORAGE_DEVICE_INFO& info) {
    const std::uint32_t usage = info.rirStorageDeviceUsage;
    return usage == RIR_DU_NONE || usage == RIR_DU_PARTITIONED || usage == RIR_DU_FOREIGN;
}

// Initializes those of the drives that are not yet set up for the controller. It works in passes,
// so that a refusal for one drive comes before any drive has been changed.
void prepareDrives(void* writeHandle, const std::vector<const RIR_STORAGE_DEVICE_INFO*>& drives) {
    std::vector<RIR_STORAGE_DEVICE> unprepared;
    for (const RIR_STORAGE_DEVICE_INFO* info : drives) {
        if (!isUnprepared(*info)) continue;
        // The record is as old as its snapshot: by now the drive may hold a logical drive.
        RIR_STORAGE_DEVICE_INFO now{};
        mustSucceed("RirGetStorageDeviceInfo()", RirGetStorageDeviceInfo(writeHandle, 0, &info->device, &now));
        if (!isUnprepared(now)) continue;
        // The flags of both records are combined, so a drive that was exposed to the host in
        // either of them is refused.
        if ((info->deviceFlags | now.deviceFlags) & now.exposedToHost) refused("raw drive of the host", RIR_STS_DEVICE_CONFIGURED);
        unprepared.push_back(info->device);
    }
    // With nothing to initialize, running tasks do not matter and are not asked for.
    if (unprepared.empty()) return;
    // Goes through all the given drives, including those already prepared: a task on one of them
    // stops the initialization of the others.
    for (const RIR_STORAGE_DEVICE_INFO* info : drives) {
        std::vector<RIR_TASK_DESCRIPTOR> tasks;
        mustSucceed("RirGetTaskList()", readTasks(writeHandle, &info->device, nullptr, tasks));
        if (!tasks.empty()) refused("drive with a task", RIR_STS_DEVICE_TASK_RUNNING);
    }
    // Drives are initialized one by one. If one fails, those before it stay initialized.
    for (const RIR_STORAGE_DEVICE& device : unprepared)
        mustSucceed("RirInitStorageDeviceForRir()", RirInitStorageDeviceForRir(writeHandle, 1, &device, 0));
}

// Adds to a space-in-use failure which drive is the occupied one. The controller's error does not
// say, so each segment is asked about until one is found in use.
void nameOccupied(Ret& failure, void* writeHandle, const std::vector<RIR_STORAGE_DEVICE_SPACE>& segments, std::uint32_t blockSize) {
    if (failure.getAPIReturn() != RIR_STS_SPACE_IN_USE) return;
    const auto occupied = std::ranges::find_if(segments, [&](const RIR_STORAGE_DEVICE_SPACE& segment) {
        return RirCheckFreeSpace(writeHandle, &segment, blockSize) == RIR_STS_SPACE_IN_USE;
    });
    if (occupied == segments.end()) return failure.setUnsignedReturn(kUnset); // it is free by now
    // The target goes into the unsigned value and the bus into the signed one. occupiedText reads
    // them back in these roles.
    failure.setMiscErrors(occupied->device.target, std::int32_t(occupied->device.bus));
}

std::string occupiedText(const Ret& failure) {
    const std::uint32_t device = failure.getUnsignedReturn();
    // Other failures, and those where no occupied segment was found, give an empty text. kUnset
    // marks the latter.
    if (failure.getReturn() != retApiError || failure.getAPIReturn() != RIR_STS_SPACE_IN_USE || device == kUnset) return "";
    return formatted(
        "Physical device %d,%u still holds parts of another logical device. If that one\n"
        " - works on the drive: choose another drive.\n"
        " - has lost the drive and works without it: FAILOVER <Controller#> ON takes the drive back.\n"
        " - has failed, and nobody needs it: DELETE <Controller#> LOGICALDRIVE <ld#> makes the drive free.\n"
        " - does not exist any more, or has another drive in its place: TASK START <Controller#> DEVICE %d %u INITIALIZE makes the drive "
        "free.",
        failure.getSignedReturn(), device, failure.getSignedReturn(), device);
}

// Refuses a member that is named twice. Spanned volumes are exempt, so they can take several
// pieces of one drive.
void needDistinctMembers(const LogicalDriveSpec& spec) {
    if (spec.raidLevel == raidLevelSpannedVolume) return;
    std::set<std::array<std::uint32_t, 3>> members;
    for (const ChunkSpec& chunk : spec.chunks)
        if (!members.insert({chunk.getLogicalDriveID(), chunk.getChannelID(), chunk.getDeviceID()}).second)
            badParam("member named twice", static_cast<std::int32_t>(chunk.getDeviceID()));
}

// Lists the tasks of a device or of a container; callers pass null for the one they do not ask
// about.
RIR_STATUS readTasks(void* handle, const RIR_STORAGE_DEVICE* device, const tag_RIR_CONTAINER* container,
                     std::vector<RIR_TASK_DESCRIPTOR>& out) {
    const auto query = [&](RIR_TASK_DESCRIPTOR* tasks, std::uint32_t* count) {
        // The size in bytes is worked out from the current count on each call, so it stays right
        // when the buffer grows.
        return RirGetTaskList(handle, device, container, tasks, count, *count * std::uint32_t{sizeof *tasks});
    };
    return growingCall(out, query, 1);
}

// The function code is the index: 5 gives taskRebuild and 22 taskCopyback. Codes from 32 on give
// taskNone.
EnumTaskType QorGetTaskType(const RIR_TASK_DESCRIPTOR* task) {
    // clang-format off
    static constexpr EnumTaskType types[] = { // by RIR_TASK_FUNCTION
        taskClear, taskVerify, taskNone, taskClear, taskNone, taskRebuild, taskNone, taskBuildVerify, taskRebuild, taskBuildVerify,
        taskNone, taskNone, taskVerifyFix, taskNone, taskReconfiguration, taskFormat, taskFormat, taskRebuild, taskNone, taskNone,
        taskNone, taskFormat, taskCopyback, taskCompacting, taskExpanding, taskRebuild, taskBuildVerify, taskBackupSnapshot,
        taskSecureErase, taskFlush, taskCoherencyCheck, taskATASecureErase,
    };
    // clang-format on
    return task->taskFunction < std::size(types) ? types[task->taskFunction] : taskNone;
}

// Needs the task ID in progress, and the type too if the correction at the end is to work. On
// failure, result carries the status and progress stays unchanged.
void QorGetTaskDetails(void* handle, Progress& progress, Ret& result) {
    // By RIR_TASK_INFO::State.
    static constexpr EnumTaskState states[] = {taskStateInProgress, taskStatePaused, taskStateComplete,  taskStateFailed,
                                               taskStateAborted,    taskStateNone,   taskStatePreempted, taskStatePending};
    constexpr std::uint32_t onlyVerifies = 2;
    RIR_TASK_INFO info;
    const RIR_STATUS status = RirGetTaskDetails(handle, std::uint32_t(progress.getTaskID()), &info);
    if (status != RIR_STS_SUCCESS) {
        result.setApiError(status);
        QorErrorPrintf(__FILE__, __LINE__, "*** RIR API Error: %s rirStatus=%d ***", "QorGetTaskDetails(): RirGetTaskDetails(x,x,x)",
                       int(status));
        return;
    }
    progress.setStatus(info.state < std::size(states) ? states[info.state] : taskStateNone);
    // The controller counts in tenths of a percent, so 437 becomes 43.
    const std::uint32_t percent = info.progress / 10;
    // Keeps the lowest value when progress is filled more than once: 43 replaces 60 but not 30. A
    // stored 0 counts as not yet set.
    if (progress.getPercent() == 0 || progress.getPercent() > percent) progress.setPercent(percent);
    progress.setExplanation(info.explanation);
    // The controller uses one function for building and verifying. The bit in the explanation
    // tells that this task only verifies.
    if (progress.getType() == taskBuildVerify && (info.explanation & onlyVerifies)) progress.setType(taskVerify);
}

// Does for a container what QorHardDrive::getProgress does for a drive, and adds the priority.
// Without tasks, both progress and result are left as they were.
void QorGetLogicalDriveProgress(void* handle, QorLogicalDriveInfo* record, Progress& progress, Ret& result) {
    std::vector<RIR_TASK_DESCRIPTOR> tasks;
    const RIR_STATUS status = readTasks(handle, nullptr, record->getContainer(), tasks);
    if (status != RIR_STS_SUCCESS) {
        result.setApiError(status);
        QorErrorPrintf(__FILE__, __LINE__, "*** RIR API Error: %s rirStatus=%d ***", "RirGetTaskList()", int(status));
        return;
    }
    if (tasks.empty()) return;
    progress.setTaskID(static_cast<std::int32_t>(tasks.front().taskId));
    progress.setType(QorGetTaskType(&tasks.front()));
    progress.setPriority(record->GetTaskPriority());
    QorGetTaskDetails(handle, progress, result);
}

// The container is taken by value because the call wants a pointer it may write through. Low
// priority sends a delay of 100.
RIR_STATUS setTaskDelay(void* writeHandle, tag_RIR_CONTAINER container, EnumPriorityLevel priority) {
    std::uint32_t delay = getRirDelay(priority);
    return RirContainer(writeHandle, &container, RIR_CO_SET_DELAY, &delay);
}

void SafeAsciiCopy(char* to, const char* from, std::uint32_t n) { StringUtils::safeASCIICopy(to, from, n); }

// Trims in place and returns the same pointer. Control characters go as well as blanks, and a text
// of nothing else becomes empty. The cast to unsigned keeps bytes above 127, which could otherwise
// be negative and be cut off.
char* RemoveEndWS(char* text) {
    std::size_t length = std::strlen(text);
    while (length && static_cast<unsigned char>(text[length - 1]) <= ' ') text[--length] = '\0';
    return text;
}

std::string deviceText(const char* from, std::size_t n) {
    // One byte more than the field, all zero, so the text ends even if the field is filled to its
    // last character.
    std::string text(n + 1, '\0');
    SafeAsciiCopy(text.data(), from, static_cast<std::uint32_t>(n));
    text.resize(std::strlen(text.c_str()));
    return text;
}

// Keeps the low byte of each character, so ASCII text comes through unchanged. The text must end
// with a zero and must not be null.
std::string narrow(const wchar_t* text) {
    std::string result;
    for (; *text; ++text) result += static_cast<char>(*text);
    return result;
}

// Puts a failed, missing drive of size 0 into the model for a member that the controller no longer
// finds. It is a plain HardDrive without controller operations. The caller's address is changed on
// the way.
HardDrive* addDeadHardDrive(Adapter* adapter, Addr& address) {
    constexpr std::uint32_t noChannel = 0xFFFFFFFF;
    const std::uint32_t deviceID = address.getDeviceID();
    if (address.getChannelID() == noChannel) address.setChannelID(0);
    // Without a device ID the address names the channel, which is what the lookup below needs. The
    // ID was saved above for the new drive.
    address.setDeviceID(kUnset);
    RaidObject* object = adapter->getChild(address, true);
    // An object of another class must not reach the cast below, so the caller gets null and has to
    // check for it.
    if (object && !object->isInstanceOf("Channel")) {
        QorErrorPrintf(__FILE__, __LINE__, "addDeadHardDrive(): no channel %d", static_cast<int>(address.getChannelID()));
        return nullptr;
    }
    auto* channel = static_cast<Channel*>(object);
    if (!channel) {
        // The channel may be missing along with its drives. A new one is added to the adapter, so
        // the next dead drive at the same channel finds it.
        channel = new Channel(adapter, address.getChannelID(), channelSCSI, EnumSpeed{kUnset});
        adapter->addChild(channel);
    }
    auto* drive =
        new HardDrive(adapter, channel, deviceID, 0, driveFailed, "", "", "", "", false, driveCacheUnknown, false, false, false, "", false);
    drive->markMissing();
    channel->addChild(drive);
    return drive;
}

// Builds the address from the controller's record, with the bus as the channel. The address is
// local, so the changes made to it do not reach the caller.
HardDrive* addDeadHardDrive(Adapter& adapter, const RIR_STORAGE_DEVICE& device) {
    Addr address(adapter.getAdapterID());
    address.setChannelID(device.bus);
    address.setDeviceID(deviceIdOf(device));
    return addDeadHardDrive(&adapter, address);
}
