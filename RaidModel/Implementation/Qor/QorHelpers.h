// Conversions between the controller's codes and those of the model, and the functions that several of its classes share.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "Command/Qor/common/rir_types.h"
#include "storlib/util/Addr.h"
#include "storlib/util/ModelEnums.h"
#include "storlib/util/Progress.h"
#include "storlib/util/Ret.h"

class Adapter;
class HardDrive;
class LogicalDriveSpec;
class QorAdapter;
class QorLogicalDriveInfo;

std::uint32_t getRirRaidLevel(EnumRaidLevel level, EnumInitMethod method); // the container type of a creation; 0: none
EnumRaidLevel getRaidLevelFromRir(const RIR_CONTAINER_INFO_EXTND* record);
std::uint32_t getRirStripeSize(EnumStripeSize size); // bytes; 0: the controller's default
std::uint32_t getRirDelay(EnumPriorityLevel priority);
EnumPhysicalDeviceType GetDeviceTypeFromRir(std::uint32_t type);

// The model's number for one of the controller's device addresses.
std::uint32_t deviceIdOf(const auto& device) { return device.lun << 16 | device.target; }
HardDrive* hardDriveAt(Adapter& adapter, std::uint32_t channelID, std::uint32_t deviceID); // null: none
HardDrive* hardDriveAt(Adapter& adapter, const RIR_STORAGE_DEVICE& device);

// QorAdapter::ask for a request to an enclosure. One that is away, or a controller that manages none, leaves nothing unread.
bool askEnclosure(QorAdapter& adapter, RIR_STATUS status);

// Whether a drive has to be initialised for the controller before it can be a member or a spare.
bool isUnprepared(const RIR_STORAGE_DEVICE_INFO& info);
// Initialises those of the drives, also over a foreign partition table, or none: a task on any of them refuses, and a raw drive that the
// host works on. Taking that needs a decision of its own, `initializeHardDriveSet`. Throws the failure.
void prepareDrives(void* writeHandle, const std::vector<const RIR_STORAGE_DEVICE_INFO*>& drives);

// Puts the drive into a failure for occupied space. That was free by what the controller lists, but the drive may have brought parts of a
// logical drive along that is not listed.
void nameOccupied(Ret& failure, void* writeHandle, const std::vector<RIR_STORAGE_DEVICE_SPACE>& segments, std::uint32_t blockSize);
std::string occupiedText(const Ret& failure); // which drive it is then, and what helps; empty for other failures

// Throws -2 when a request names a member twice. Only a spanned volume gains by that; what others keep twice would be lost at once.
void needDistinctMembers(const LogicalDriveSpec& spec);

// The tasks of a device or a logical drive, or with neither those of the controller.
RIR_STATUS readTasks(void* handle, const RIR_STORAGE_DEVICE* device, const tag_RIR_CONTAINER* container,
                     std::vector<RIR_TASK_DESCRIPTOR>& out);
EnumTaskType QorGetTaskType(const RIR_TASK_DESCRIPTOR* task);
void QorGetTaskDetails(void* handle, Progress& progress, Ret& result); // fills state, completion and explanation by the task ID
void QorGetLogicalDriveProgress(void* handle, QorLogicalDriveInfo* record, Progress& progress, Ret& result);
RIR_STATUS setTaskDelay(void* writeHandle, tag_RIR_CONTAINER container, EnumPriorityLevel priority);

void SafeAsciiCopy(char* to, const char* from, std::uint32_t n);
char* RemoveEndWS(char* text);
// A text of a device record without its trailing blanks; it ends at the first zero byte. What a terminal could obey becomes '?'.
std::string deviceText(const char* from, std::size_t n);
std::string narrow(const wchar_t* text); // the controller API's names and texts are ASCII

// A failed drive in the place of a missing member. The address gets channel 0 when it has none, and no device; null when there can
// be none.
HardDrive* addDeadHardDrive(Adapter* adapter, Addr& address);
HardDrive* addDeadHardDrive(Adapter& adapter, const RIR_STORAGE_DEVICE& device);
