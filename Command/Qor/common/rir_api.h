// The controller API: every function that takes a handle answers RIR_STS_INVALID_HANDLE for one that is not open, RIR_STS_NOT_READ_WRITE or
// RIR_STS_NOT_READ_ONLY when the controller was opened in another mode, and RIR_STS_PAUSED while it is paused, unless said otherwise. A
// failed call leaves its results alone.
#pragma once

#include <cstdint>

#include "Command/Qor/common/rir_types.h"

struct FAOS_CTR_REMOVE_BASE;
struct FAOS_CTR_CHANGE_BASE;

// The build that this library is, and that its callers open controllers with.
inline constexpr std::uint32_t rirBuild = 20534;

extern "C" {

// ---- Finding, opening, closing (controller/open.cpp) ----

RIR_STATUS RirEnumAdaptersA(const char* server, const char* domain, void* context, RirEnumCallback callback);
// Connection type and password callback are not used: only controllers of this machine are opened.
RIR_STATUS RirOpenAdapter2A(const char* name, const char* domain, std::uint32_t build, RIR_ACCESS access, std::uint32_t connection,
                            void* passwordCallback, void* callbackContext, void** handle, std::uint32_t* reserved);
RIR_STATUS RirOpenAdapter2W(const wchar_t* name, const wchar_t* domain, std::uint32_t build, RIR_ACCESS access, std::uint32_t connection,
                            void* passwordCallback, void* callbackContext, void** handle, std::uint32_t* reserved);
RIR_STATUS RirCloseAdapter(void* handle);
RIR_STATUS RirGetHandleFromSerial(void* handle, std::uint32_t serial, void** found);
RIR_STATUS RirGetHandleFromIndex(void* handle, std::uint32_t index, void** found);

// ---- The controller (controller/info.cpp, controller/properties.cpp, controller/host.cpp) ----

// Asks the firmware for all that can change. What it does not tell has its last value.
void RirGetGeneralInformation2(void* handle, RIR_GENERAL_INFO2* info, std::uint32_t propertiesOnly);
RIR_STATUS RirGetGeneralInformation2Ex(void* handle, std::uint32_t index, RIR_GENERAL_INFO2* info, std::uint32_t propertiesOnly);
RIR_STATUS RirStartGetConfig(void* handle); // reads all that can change, and the configuration, for the queries that follow
RIR_STATUS RirGetVersionStatus(void* handle, RIR_CODE_VERSION_STATUS* version); // whether driver and API match
RIR_STATUS RirGetAdapterOemId(void* handle, std::uint32_t* oemId);
RIR_STATUS RirSetControllerDeviceCachePolicy(void* handle, int sata, int sas); // whether the caches of such drives are on
RIR_STATUS RirGetChannelEnumInfo(void* handle, std::uint32_t channel,
                                 _tagRIR_CHANNEL_ENUM_INFO* info); // RIR_STS_CHANNEL_NOT_FOUND past the last
RIR_STATUS RirGetConnectorMapSize(void* handle, std::uint32_t* size);
RIR_STATUS RirGetConnectorMap(void* handle, void* buffer);
RIR_STATUS RirGetAdapterProperties(void* handle, QORIO_DYN_ADAP_PROPS_INTERFACE_TYPE* properties);
RIR_STATUS RirSetAdapterProperty(void* handle, std::uint32_t property, const void* value);
RIR_STATUS RirClearPpiTable(void* handle);
RIR_STATUS RirClearControllerNvsRam(void* handle);
RIR_STATUS RirResetController(void* handle);

// ---- Logical drives: information (logical/members.cpp, physical/partitions.cpp) ----

// With `next` the logical drive after the given one, from number 0 without one.
RIR_STATUS RirGetContainerInfo2(void* handle, int next, const tag_RIR_CONTAINER* container, RIR_CONTAINER_INFO_EXTND* info,
                                std::uint32_t size);
RIR_STATUS RirGetRirPartitionInfo(void* handle, int unused, const RIR_PARTITION* member, RIR_PARTITION_INFO* info);

// ---- Logical drives: creating (logical/create.cpp, logical/createclassic.cpp, logical/createsecondary.cpp) ----

RIR_STATUS RirCreateLogicalDrive(void* handle, tag_RIR_CONTAINER* container, std::uint32_t type, const char* name, std::uint32_t legs,
                                 std::uint32_t memberCount, const RIR_STORAGE_DEVICE_SPACE* members, std::uint32_t stripeSize,
                                 const tag_RIR_CONTAINER_PARAMS* cache, std::uint32_t initMethod, std::uint32_t initPriority,
                                 std::uint32_t tesselPolicy, std::uint32_t tesselDrive, std::uint32_t blockSize, std::uint32_t expose);
// Whether a logical drive may begin there. RIR_STS_SPACE_IN_USE also for what lies on the physical drive alone.
RIR_STATUS RirCheckFreeSpace(void* handle, const RIR_STORAGE_DEVICE_SPACE* space, std::uint32_t blockSize);
RIR_STATUS RirCreatePrimaryContainer(void* handle, tag_RIR_CONTAINER* container, std::uint32_t type, const char* name,
                                     std::uint32_t memberCount, const RIR_STORAGE_DEVICE_SPACE* members, std::uint32_t stripeSize,
                                     const tag_RIR_CONTAINER_PARAMS* cache, std::uint32_t blockSize, std::uint32_t skipInit,
                                     std::uint32_t expose);
RIR_STATUS RirCreateRAID50(void* handle, tag_RIR_CONTAINER* container, std::uint32_t type, const char* name, std::uint32_t legSize,
                           std::uint32_t memberCount, const RIR_STORAGE_DEVICE_SPACE* members, std::uint32_t stripeSize,
                           const tag_RIR_CONTAINER_PARAMS* cache, std::uint32_t blockSize, std::uint32_t skipInit, std::uint32_t expose);
RIR_STATUS RirCreateRAID60(void* handle, tag_RIR_CONTAINER* container, std::uint32_t type, const char* name, std::uint32_t legSize,
                           std::uint32_t memberCount, const RIR_STORAGE_DEVICE_SPACE* members, std::uint32_t stripeSize,
                           const tag_RIR_CONTAINER_PARAMS* cache, std::uint32_t blockSize, std::uint32_t skipInit, std::uint32_t expose);
RIR_STATUS RirCreateSecondaryContainer(void* handle, tag_RIR_CONTAINER* container, std::uint32_t type, const char* name,
                                       std::uint32_t sourceCount, const tag_RIR_CONTAINER* sources, std::uint32_t stripeSize,
                                       std::uint32_t skipInit, std::uint32_t expose);

// ---- Logical drives: operations (logical/container.cpp, logical/delete.cpp, logical/morph.cpp, logical/operations.cpp,
// logical/verify.cpp) ----

RIR_STATUS RirContainer(void* handle, tag_RIR_CONTAINER* container, std::uint32_t functionCode, void* argument);
RIR_STATUS RirDeleteMultipleContainer(void* handle, tag_RIR_CONTAINER* list, std::uint32_t* count); // RIR_STS_ALL_DELETED is its success
RIR_STATUS RirMorphContainer(void* handle, const tag_RIR_CONTAINER* container, std::uint32_t newType, std::uint32_t deviceCount,
                             const RIR_STORAGE_DEVICE* devices, std::uint32_t stripeSize, std::uint64_t newSize, int addDevices,
                             std::uint32_t blockSize);
RIR_STATUS RirCreateMirrorFromVolume(void* handle, tag_RIR_CONTAINER* container, std::uint32_t deviceCount,
                                     const RIR_STORAGE_DEVICE* devices);
// 0 breaks the mirror, 1 splits it into two logical drives, 4 makes its halves alike, 5 compares them.
RIR_STATUS RirMirror(void* handle, int operation, tag_RIR_CONTAINER* container, tag_RIR_CONTAINER* newContainer);
// Command 1 has the controller check the members, 2 does not.
RIR_STATUS RirContainerForceOnline(void* handle, const tag_RIR_CONTAINER* container, std::uint32_t command, std::uint32_t argument);
RIR_STATUS RirContainerSwapDrives(void* handle, const tag_RIR_CONTAINER* container);
RIR_STATUS RirContainerSetPowerManagement(void* handle, const tag_RIR_CONTAINER* container, int enabled, std::uint32_t standby,
                                          std::uint32_t off, std::uint32_t verify);
RIR_STATUS RirVerifyContainer(void* handle, int enable);
RIR_STATUS RirVerifyContainer2(void* handle, int operation, const RIR_BG_VERIFY_PARAMS* params); // 0 start, 1 stop, 2 adjust
RIR_STATUS RirVerifyContainerGetInfo(void* handle, RIR_BG_VERIFY_INFO* info);
RIR_STATUS RirVerifyContainerGetInfo2(void* handle, RIR_BG_VERIFY_INFO* info, RIR_BG_VERIFY_PARAMS* params);

// ---- Logical drives: caches and the SSD pool (logical/cache.cpp, logical/ssdpool.cpp) ----

RIR_STATUS RirContainerSetCacheParams(void* handle, const tag_RIR_CONTAINER* container, const tag_RIR_CONTAINER_PARAMS* params);
RIR_STATUS RirContainerGetCacheParams(void* handle, const tag_RIR_CONTAINER* container, tag_RIR_CONTAINER_PARAMS* params);
// The bits of `write` tell how it caches now: 2 writes back, 1 only while the cache is protected, 8 the cache is not protected.
RIR_STATUS RirContainerGetCacheMode(void* handle, const tag_RIR_CONTAINER* container, tag_RIR_CONTAINER_PARAMS* params);
RIR_STATUS RirReleaseContainerCache(void* handle, const tag_RIR_CONTAINER* container, std::uint32_t* value);
RIR_STATUS RirContainerSetITPCacheSettings(void* handle, const tag_RIR_CONTAINER* container, int enable);
RIR_STATUS RirContainerSetTesselWriteCacheSettings(void* handle, const tag_RIR_CONTAINER* container, std::uint32_t mode,
                                                   std::uint32_t policy); // mode 1 off, 2 on, 3 set policy
RIR_STATUS RirTesselWriteCacheDisableAll(void* handle);
RIR_STATUS RirStorageDeviceSetCachePool(void* handle, const RIR_STORAGE_DEVICE* list, const std::uint32_t* count, int add);
RIR_STATUS RirHasDirtyData(void* handle); // RIR_STS_TESSEL_DIRTY or RIR_STS_TESSEL_CLEAN
RIR_STATUS RirHasDirtyDataContainer(void* handle, const tag_RIR_CONTAINER* container);
RIR_STATUS RirClearTesselPool(void* handle);
RIR_STATUS RirGetTesselFeatures(void* handle, TesselFeatures* features);
RIR_STATUS RirGetTesselIndexList(void* handle, std::int32_t* list, std::int32_t* count);
RIR_STATUS RirStartTesselBgCheck(void* handle);

// ---- Logical drives and the host (logical/expose.cpp) ----

RIR_STATUS RirPrepareCtrForRemoval(void* handle, int container, int unused, int force, FAOS_CTR_REMOVE_BASE** record);
RIR_STATUS RirCtrRemovalComplete(void* handle, int unused, int failed, FAOS_CTR_REMOVE_BASE* record);
RIR_STATUS RirCtrChangeComplete(void* handle, int container, int unused, FAOS_CTR_CHANGE_BASE* record);
RIR_STATUS RirExposeCtrToOs(void* handle, int container, int unused);

// ---- Physical devices (physical/info.cpp, physical/operations.cpp, physical/initialise.cpp, physical/scsi.cpp,
// logical/spares.cpp, logical/deadpartitions.cpp) ----

// With `next` the device after the given one (null: the first), RIR_STS_NO_MORE_DEVICES at the end. RIR_STS_UX_IOCTL_FAILED: the
// record lacks what the driver could not ask the device.
RIR_STATUS RirGetStorageDeviceInfo(void* handle, std::uint32_t next, const RIR_STORAGE_DEVICE* device, RIR_STORAGE_DEVICE_INFO* info);
RIR_STATUS RirGetSmartData(void* handle, const RIR_STORAGE_DEVICE* device, RIR_SMART_DATA* data);
RIR_STATUS RirGetDiskSasPhyInfo(void* handle, const RIR_STORAGE_DEVICE_INFO* device, _RIR_SAS_DISK_PHY_INFO* first,
                                _RIR_SAS_DISK_PHY_INFO* second);
RIR_STATUS RirStorageDevice2(void* handle, const RIR_STORAGE_DEVICE* device, std::uint32_t operation,
                             const RIR_STORAGE_DEVICE_PARAMS* params, std::uint32_t word);
RIR_STATUS RirSendScsiCommand(void* handle, const RIR_STORAGE_DEVICE* device, std::uint32_t cdbLength, const std::uint8_t* cdb,
                              std::uint32_t* dataLength, void* data, std::uint32_t dataSize, RIR_SCSI_DATA_DIR direction,
                              int senseRequested, std::uint32_t* senseLength, void* sense, std::uint32_t senseSize,
                              std::uint32_t* scsiStatus, std::uint32_t* srbStatus);
// 1 ends the drive's test of itself; 2 starts a short one, 3 a long one, 6 its usual one; 4 reads the progress, 5 the result.
RIR_STATUS RirOnlineDiskDiagnostic(void* handle, const RIR_STORAGE_DEVICE* device, std::uint32_t operation, DISK_DIAGNOSTIC_STATE* state);
RIR_STATUS RirCreateJBOD(void* handle, const RIR_STORAGE_DEVICE* device);
RIR_STATUS RirDeleteJBOD(void* handle, const RIR_STORAGE_DEVICE* device);
RIR_STATUS RIRSetWearOutParams(void* handle, std::uint32_t first, std::uint32_t second, std::uint32_t third);
RIR_STATUS RirInitStorageDeviceForRir(void* handle, int noPartitionCheck, const RIR_STORAGE_DEVICE* device, int force);
// After a call on a list, list and count hold the drives that the controller returned.
RIR_STATUS RirInitStorageDeviceSetForRir(void* handle, int noPartitionCheck, int force, RIR_STORAGE_DEVICE* list, std::uint32_t* count,
                                         int allDrives, int uninitialise);
RIR_STATUS RirProtectStorageDeviceSet(void* handle, RIR_STORAGE_DEVICE* list, std::uint32_t* count, int allDrives, int protect);
// Spares of the logical drive: 0 adds, 1 removes, 2 lists them; those for all: 3, 4 and 5. 7 marks candidates, 8 takes the mark away.
RIR_STATUS RirFailoverSpace(void* handle, const tag_RIR_CONTAINER* container, std::uint32_t operation, std::uint32_t* count,
                            RIR_STORAGE_DEVICE* devices);
RIR_STATUS RirFailPartition(void* handle, std::uint32_t unused, const RIR_STORAGE_DEVICE_SPACE* space);
RIR_STATUS RirSetAutomaticFailover(void* handle, std::uint32_t on);
RIR_STATUS RirGetAutomaticFailover(void* handle, std::uint32_t* on);

// ---- Events and tasks (controller/listen.cpp, controller/task.cpp) ----

RIR_STATUS RirPollForEvent(void* handle, std::uint32_t bufferSize, tag_RIR_EVENT* event); // also RIR_STS_NO_EVENT, RIR_STS_EVENTS_LOST
// The list has room for `bufferSize` bytes; count gives the tasks found.
RIR_STATUS RirGetTaskList(void* handle, const RIR_STORAGE_DEVICE* device, const tag_RIR_CONTAINER* container, RIR_TASK_DESCRIPTOR* tasks,
                          std::uint32_t* count, std::uint32_t bufferSize);
RIR_STATUS RirGetTaskDetails(void* handle, std::uint32_t taskId, RIR_TASK_INFO* info);
RIR_STATUS RirTask(void* handle, std::uint32_t taskId, int action); // 0 suspend, 1 resume, 2 stop
RIR_STATUS RirWaitForTaskComplete(void* handle, std::uint32_t taskId, const tag_RIR_CONTAINER* container, const RIR_STORAGE_DEVICE* device);

// ---- The controller's own interface (controller/own.cpp); RIR_STS_NOT_SUPPORTED where it is not announced ----

// The lists take the room in `count` and answer the number of entries; RIR_STS_BUFFER_TOO_SMALL when there are more.
RIR_STATUS RirGetSasPhyInfo(void* handle, _RIR_SAS_PHY_ENTITY* list, std::uint32_t* count);
RIR_STATUS RirGetExpanderList(void* handle, RIR_EXPANDER* list, std::uint32_t* count);
RIR_STATUS RirGetPreservedLogicalDriveInfo(void* handle, _RIR_PRESERVED_CACHE_INFO_ENTRIES_V1* list, std::uint32_t* count);
RIR_STATUS RirGetPhySASDfeInfo(void* handle, std::uint32_t phy, void* reply120);
RIR_STATUS RirSendSmpCommand(void* handle, std::uint32_t expander, const void* request, std::uint32_t requestLength, void* response,
                             std::uint32_t responseLength);
RIR_STATUS RirClearPreservedLogicalDriveCache(void* handle, std::uint32_t container);
RIR_STATUS RirGetPerfModeParams(void* handle, std::uint32_t mode, PERF_MODE_PARAMS* params);
RIR_STATUS RirSetPerfModeParams(void* handle, const PERF_MODE_PARAMS* params);
// Length: room in the buffer, then the bytes received.
RIR_STATUS RirGetStatisticData(void* handle, void* buffer, std::uint32_t* length);
RIR_STATUS RirGetInternalLogInfo(void* handle, std::uint32_t log, RIR_INTERNAL_LOG_INFO* info);
RIR_STATUS RirGetInternalLogData(void* handle, std::uint32_t log, void* buffer, std::uint32_t* length);
RIR_STATUS RirGetHardwareTest(void* handle, std::uint32_t hardware, HARDWARE_DIAG_STATUS_STRUCT* state);
RIR_STATUS RirStartHardwareTest(void* handle, std::uint32_t hardware, std::uint32_t subTask);

// ---- Enclosures, battery, alarm, host (physical/enclosure.cpp, logical/spares.cpp; battery, alarm, host, bios in controller/) ----

RIR_STATUS RirEnclosureMgt(void* handle, RIR_ENCLOSURE_MGT* request);
// 0 reads, 1 discards what the cache keeps of logical drives that are gone, 2 reconditions the battery, 3 tells of a new one.
RIR_STATUS RirNvram(void* handle, std::uint32_t operation, RIR_NVRAM_INFO* info);
RIR_STATUS RirBattery(void* handle, std::uint32_t operation, RIR_BATTERY_INFO* info); // 1 reads the first part, 2 all
// 0 reads whether it is enabled, 1 enables or disables it, 2 sounds or silences it, 3 reads whether it sounds.
RIR_STATUS RirAlarm(void* handle, std::uint32_t operation, std::uint32_t* values);
RIR_STATUS RirSetCopyback(void* handle, int on);
RIR_STATUS RirGetCopyback(void* handle, std::uint32_t* state);
RIR_STATUS RirPauseResumeIo(void* handle, std::uint32_t seconds); // 0 resumes
RIR_STATUS RirPauseResumeIoStatus(void* handle, RIR_STATUS* state);
RIR_STATUS RirResetScsiBus(void* handle, std::uint32_t bus);
RIR_STATUS RirNTLinkForContainer(void* handle, int operation);
RIR_STATUS RirGetDriveLetterUsage(void* handle, void* usage);
RIR_STATUS RirValidHostOs();
RIR_STATUS RirInvokeSetBiosParamsCommand(void* handle, std::uint32_t command, std::uint32_t flag, int value);
RIR_STATUS RirInvokeSetBootDevice(void* handle, const void* device8);
RIR_STATUS RirInvokeCpldCommand(void* handle, std::uint32_t command, std::uint32_t subCommand);

// ---- Logs, diagnostics, flash (controller/eventlog.cpp, controller/diagnostics.cpp, controller/flash.cpp, link/) ----

RIR_STATUS RirClearDriveErrorTable(void* handle, std::uint32_t bus, std::uint32_t target, std::uint32_t counter);
RIR_STATUS RirGetDriveErrorTable(void* handle, std::uint32_t* count, RIR_DRIVE_ERROR_ENTRY* entries);
RIR_STATUS RirClearDeadDriveLog(void* handle);
RIR_STATUS RirGetDeadDriveLog2(void* handle, void* header32, void* entries, std::uint32_t* size);
RIR_STATUS RirGetNvramEventLog(void* handle, void* buffer, std::uint32_t size);
RIR_STATUS RirResetNvramEventLog(void* handle);
// 0 prints the sections, 5 the battery, 6 the monitor's archive; 2 and 3 have the controller read its configuration anew.
RIR_STATUS RirDiagnostic(void* handle, std::uint32_t type, std::uint32_t* sections, RirPrintCallback print, void* printContext);
// The size is that of the log data in bytes, the frequency that of the controller's clock.
RIR_STATUS RirGetSmartHistoryBufferStatus(void* handle, std::uint32_t* module, std::uint32_t* cursor, std::uint32_t* subOperation,
                                          std::uint32_t* dataSize, std::uint32_t* frequency);
RIR_STATUS RirGetSmartHistoryBufferData(void* handle, std::uint32_t size, std::uint32_t* length, void* buffer);
RIR_STATUS RirOnlineControllerDiagnostic(void* handle);
RIR_STATUS RirGetErrorTunableParamList(void* handle, RIR_ERROR_TUNABLE_SET_QORCONF_PARA_LIST* list);
RIR_STATUS RirSetErrorTunableProfile(void* handle, RIR_ERROR_TUNABLE_SET_QORCONF_PARA_LIST* list);
RIR_STATUS RirSetErrorTunableParams(void* handle, RIR_ERROR_TUNABLE_SET_QORCONF_PARA_LIST* list);
RIR_STATUS RirGetErrorTunableProfileID(void* handle, RIR_ERROR_TUNABLE_SET_QORCONF_PARA_LIST* list);
inline constexpr std::uint32_t flashBufferSize = 21495808; // what RirCreateUFIfromFile fills at most
RIR_STATUS RirCreateUFIfromFile(void* handle, const char* baseName, void* buffer);
RIR_STATUS RirUpdateFlashImages(void* buffer, std::uint32_t mode, void* handle, std::uint32_t startOnRequest); // 0 compares, 1 writes
RIR_STATUS RirGetPCIIds(void* handle, RIR_PCI_IDS* ids);
RIR_STATUS RirDisableDebugLogs();
int RirGetErrorTextA(RIR_STATUS status, char* text); // room for 267 characters; 0 when the status has no text of its own

// ---- Nothing in the system calls these ----

RIR_STATUS RirEnumAdaptersW(const wchar_t* server, const wchar_t* domain, void* context, RirEnumCallback callback);
RIR_STATUS RirOpenAdapterA(const char* name, const char* domain, std::uint32_t build, RIR_ACCESS access, void** handle, void* reserved);
RIR_STATUS RirOpenAdapterW(const wchar_t* name, const wchar_t* domain, std::uint32_t build, RIR_ACCESS access, void** handle,
                           void* reserved);
RIR_STATUS RirGetIndexFromSerial(void* handle, std::uint32_t serial, std::uint32_t* index);
int RirIsRunningAsServer();
int RirInitCreateThread(std::uint32_t value);
RIR_STATUS RirSendReceiveFib(void* handle, void* fib512); // a whole FIB of 512 bytes that the caller built
void RirGetGeneralInformation(void* handle, RIR_GENERAL_INFO* info);
void RirRefreshSupportedRAIDFeatures(void* handle);
RIR_STATUS RirGetContainerInfo(void* handle, int next, const tag_RIR_CONTAINER* container, RIR_CONTAINER_INFO* info, std::uint32_t size);
// The list is the caller's to free().
RIR_STATUS RirGetSortedPartitionList(void* handle, std::uint32_t* count, RIR_PARTITION_CACHE_ELEMENT** list);
RIR_STATUS RirGetContainerUsage(void* handle, const tag_RIR_CONTAINER* container, RIR_CONTAINER_USAGE* usage);
RIR_STATUS RirForcePartitionCacheUpdate(void* handle);
RIR_STATUS RirCommitDriveConfiguration(void* handle);
RIR_STATUS deletePhantomContainerPartitions(void* handle, std::uint32_t number);
RIR_STATUS RirGrowPrimaryVolumeSet(void* handle, const tag_RIR_CONTAINER* container, const RIR_STORAGE_DEVICE_SPACE* space,
                                   std::uint32_t unused, std::uint32_t blockSize);
RIR_STATUS RirPrepareCtrForChange(void* handle, std::uint32_t unused, FAOS_CTR_CHANGE_BASE** record);
RIR_STATUS RirNewFailoverSpace(void* handle, const tag_RIR_CONTAINER* container, std::uint32_t operation, std::uint32_t* count,
                               RIR_STORAGE_DEVICE* devices);
RIR_STATUS RirFailoverSpaceByUniqueCtrID(void* handle, std::uint32_t uid, std::uint32_t operation, std::uint32_t* count,
                                         RIR_STORAGE_DEVICE* devices);
RIR_STATUS RirNewFailoverSpaceByUniqueCtrID(void* handle, std::uint32_t uid, std::uint32_t operation, std::uint32_t* count,
                                            RIR_STORAGE_DEVICE* devices);
RIR_STATUS RirRegisterGeneralCallback(void* handle, std::uint32_t mask, RirGeneralCallback callback, std::uint32_t userValue);
RIR_STATUS RirGetTaskProgress(void* handle, std::uint32_t taskId, std::uint32_t step, RirTaskCallback callback, std::uint32_t userValue);
RIR_STATUS RirPauseResumeIoStatusEx(void* handle, std::uint32_t index, RIR_STATUS* state);
RIR_STATUS RirResetScsiBusEx(void* handle, std::uint32_t index, std::uint32_t bus);
RIR_STATUS RirLinkForContainerExInternal(void* handle, std::uint32_t serial, int operation, std::uint32_t first, std::uint32_t second);
RIR_STATUS RirGetDriveLetterUsageEx(void* handle, std::uint32_t index, void* usage);
RIR_STATUS RirExposeNewPhysicalSpace(void* handle, const tag_RIR_CONTAINER* container);
RIR_STATUS RirSetUiThreadCallBack(void* handle, std::uint32_t first, std::uint32_t second, std::uint32_t third);
int RirIsUnixOS(std::uint32_t osType);
int RirIsNTOS(std::uint32_t osType);
std::uint32_t RirGetOSType();
RIR_STATUS RirGetDriveErrorTableSize(void* handle, std::uint32_t* size);
RIR_STATUS RirGetDriveErrorTable2(void* handle, std::uint32_t size, void* buffer);
RIR_STATUS RirGetDeadDriveLog(void* handle, std::uint32_t* count, RIR_DEAD_DRIVE_LOG_ENTRY* entries);
RIR_STATUS RirDiagnosticEx(void* handle, std::uint32_t index, std::uint32_t type, std::uint32_t* sections, RirPrintCallback print,
                           void* printContext);
RIR_STATUS RirGetSmartHistoryModuleCount(void* handle, std::uint32_t recordType, std::uint32_t* count);
RIR_STATUS RirGetSmartHistoryDescriptor(void* handle, std::uint32_t recordType, std::uint32_t size, void* buffer);
RIR_STATUS RirGetSmartHistoryDictionary(void* handle, std::uint32_t recordType, std::uint32_t module, std::uint32_t length, void* buffer);
int RirGetErrorTextW(RIR_STATUS status, wchar_t* text);
}
