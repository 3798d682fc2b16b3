// What the methods and changes of settings ask of the storage library: one function for each of its operations, which takes plain
// identifiers and answers with a result code. The caller holds the storage library's guard.
//
// 0: done; 6: the library refused, and the record tells why; 8: unexpected exception; 21: there is no library (members marked with
// B answer 8 then). A function that stops before it reaches the library leaves the caller's record as it was.
// Those that erase or reshape a drive first look whether it is still the one that the client knows (CurrentController); 10 when not.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "CIM_Providers/values/Names.h"
#include "storlib/util/ModelEnums.h"
#include "storlib/util/Ret.h"

struct LogicalDriveSpec;
struct PERF_MODE_PARAMS;
struct tag_RIR_CONTAINER;

using PdiskList = std::vector<_pdiskIdf>;

// Controllers.
_FSAIF_Return manageAlarmStatus(std::uint16_t controller, EnumAlarmState state);
_FSAIF_Return RescanDeviceBus(std::uint16_t controller, bool asynchronous, Ret& result);
_FSAIF_Return fsaifScanForDrives(std::uint16_t controller, bool asynchronous, Ret& result);
_FSAIF_Return fsaifClearControllerLog(std::uint16_t controller, EnumLogTypeRequest type, Ret& result);
_FSAIF_Return fsaifADSetPhysicalDriveCache(std::uint16_t controller, EnumHardDriveCacheMode sata, EnumHardDriveCacheMode sas, Ret& result);
_FSAIF_Return fsaifSetTesselFlushAndFetchRate(std::uint16_t controller, std::uint32_t rate, Ret& result);
_FSAIF_Return fsaifSetStatisticDataCollectionMode(std::uint16_t controller, bool enable, Ret& result);
_FSAIF_Return fsaifResetStatisticsCounters(std::uint16_t controller, Ret& result);
_FSAIF_Return fsaifUpgradeControllerFirmware(std::uint16_t controller, const std::string& image, Ret& result); // 26: not for this board
_FSAIF_Return FsaifTestAllSpares(std::uint16_t controller, Ret& result);
_FSAIF_Return FsaifSetDefaultLDTaskPriority(std::uint16_t controller, EnumPriorityLevel priority, bool applyToRunning, Ret& result);
_FSAIF_Return FsaifSetTaskPriority(std::uint16_t controller, std::uint32_t task, EnumPriorityLevel priority, Ret& result);
_FSAIF_Return FsaifAbortTask(std::uint16_t controller, std::uint32_t task, Ret& result);
_FSAIF_Return FsaifStartBatteryCalibration(std::uint16_t controller, Ret& result);
_FSAIF_Return FsaifGetControllerLog(std::uint16_t controller, EnumLogTypeRequest type, char* buffer, std::uint32_t& size, Ret& result);
_FSAIF_Return FsaifGetControllerLog(std::uint16_t controller, EnumLogTypeRequest type, char* xml, std::uint32_t& xmlSize, char* csv,
                                    std::uint32_t& csvSize, Ret& result);
_FSAIF_Return fsaifClearTesselPool(std::uint16_t controller, Ret& result);
_FSAIF_Return fsaifIsTesselHasDirtyData(std::uint16_t controller, Ret& result); // 6, API status 639: it has
_FSAIF_Return fsaifExGetMaxNumTesselAssignedDrives(std::uint16_t controller, std::uint64_t& count, Ret& result); // of the last snapshot
_FSAIF_Return fsaifExGetNumTesselAssignedDrives(std::uint16_t controller, std::uint64_t& count, Ret& result);    // likewise
_FSAIF_Return fsaifSetTesselWrite(std::uint16_t controller, bool enable, Ret& result);
_FSAIF_Return fsaifSetTesselBgCheck(std::uint16_t controller, bool enable, Ret& result);
_FSAIF_Return fsaifSetTesselRWFactor(std::uint16_t controller, std::uint32_t read, std::uint32_t write, Ret& result);
_FSAIF_Return fsaifSetTesselWriteDisableAll(std::uint16_t controller, Ret& result);
_FSAIF_Return fsaifStartTesselCoherencyCheck(std::uint16_t controller, Ret& result);
_FSAIF_Return fsaifSetDirtyPageThresholdValue(std::uint16_t controller, std::uint32_t threshold, Ret& result);
_FSAIF_Return fsaifSetAutomaticFailOver(std::uint16_t controller, bool enable, Ret& result);
_FSAIF_Return fsaifSetCopyBack(std::uint16_t controller, bool enable, Ret& result);
_FSAIF_Return fsaifSetPerformanceMode(std::uint16_t controller, EnumPerformanceMode mode, Ret& result);
_FSAIF_Return fsaifSetSataNCQ(std::uint16_t controller, bool enable, Ret& result);
_FSAIF_Return fsaifSetDDRPreservedCache(std::uint16_t controller, bool enable, Ret& result);
_FSAIF_Return fsaifBgConsistencyCheck(std::uint16_t controller, bool enable, Ret& result);
_FSAIF_Return fsaifBgConsistencyCheckRate(std::uint16_t controller, std::uint32_t days, Ret& result);
_FSAIF_Return fsaifSetPMStayAwakePeriod(std::uint16_t controller, std::uint32_t start, std::uint32_t stop, std::uint32_t mainEnabled,
                                        unsigned char enabledDays, Ret& result);                                             // B
_FSAIF_Return fsaifSetPMSpinUpLimits(std::uint16_t controller, std::uint32_t internal, std::uint32_t external, Ret& result); // B
_FSAIF_Return fsaifSetFunctionalMode(std::uint16_t controller, EnumFunctionalMode mode, Ret& result);                        // B
_FSAIF_Return fsaifSetConnectorFunctionalMode(std::uint16_t controller, std::uint32_t mode, Ret& result);                    // B
_FSAIF_Return fsaifUninitializeHardDriveSet(std::uint16_t controller, const PdiskList& disks, Ret& result);                  // B
_FSAIF_Return fsaifSetGlobalPhysicalDevicesWriteCachePolicy(std::uint16_t controller, EnumGlobalPhysicalDevicesWriteCachePolicy policy,
                                                            Ret& result);                                               // B
_FSAIF_Return fsaifSetGlobalMaxSASPhyLinkRate(std::uint16_t controller, EnumGlobalMaxSASPhyLinkRate rate, Ret& result); // B
_FSAIF_Return fsaifDeleteMultipleVD(std::uint32_t controller, std::vector<std::uint32_t>& drives, EnumDeleteAllLDForceOption force,
                                    bool deleteAll, Ret& result); // B

// Drives and enclosures. A list that names two controllers, or none, gives 4.
_FSAIF_Return oxuifBlinkEnclosure(std::uint16_t controller, std::uint64_t tag, EnumIdentifyOption option, Ret& result);
_FSAIF_Return flashExpanderImage(const _pdiskIdf& expander, const std::string& image, EnumSES2EnclosureUpgradeType type,
                                 std::uint32_t packetSize, std::uint32_t mode, Ret& result);
_FSAIF_Return fsaifCreateSpare(const PdiskList& disks, Ret& result, std::uint32_t drive = 0xffffffff); // without a drive: global
_FSAIF_Return fsaifUnassignGlobalSpare(const _pdiskIdf& disk, Ret& result);
_FSAIF_Return fsaifUnassignPoolSpare(const _pdiskIdf& disk, Ret& result, std::uint32_t drive);
_FSAIF_Return fsaifChangeDiskState(const _pdiskIdf& disk, EnumPhysicalDeviceState state, Ret& result);
_FSAIF_Return fsaifCreateJBOD(const _pdiskIdf& disk, Ret& result);
_FSAIF_Return fsaifDeleteJBOD(const _pdiskIdf& disk, Ret& result);
_FSAIF_Return fsaifAddDriveToTesselPool(const _pdiskIdf& disk, Ret& result);
_FSAIF_Return fsaifRemoveDriveFromTesselPool(const PdiskList& disks, Ret& result);
_FSAIF_Return fsaifStartHardDriveTask(const _pdiskIdf& disk, EnumHardDriveTask task, const char* unused, Ret& result);
_FSAIF_Return fsaifDownHardDrive(const _pdiskIdf& disk, bool down, Ret& result);
_FSAIF_Return fsaifLocateDevice(const _pdiskIdf& disk, EnumIdentifyOption option, Ret& result);
_FSAIF_Return fsaifInitializeHardDrive(const _pdiskIdf& disk, Ret& result);
_FSAIF_Return fsaifInitializeHardDriveSet(const PdiskList& disks, bool all, Ret& result);
_FSAIF_Return fsaifProtectHardDriveSet(const PdiskList& disks, bool all, bool protect, Ret& result);
_FSAIF_Return fsaifPDiskSecureErase(const _pdiskIdf& disk, char* password, Ret& result);
_FSAIF_Return fsaifPDiskSetWriteCacheEnable(const _pdiskIdf& disk, bool enable, Ret& result);
_FSAIF_Return flashSATADriveMicrocode(const _pdiskIdf& disk, const std::string& image, std::uint32_t packetSize, unsigned char mode,
                                      Ret& result);
_FSAIF_Return fsaifFlashSasHarddrive(const _pdiskIdf& disk, const std::string& image, std::uint32_t packetSize, unsigned char mode,
                                     Ret& result);

// Logical drives. Deleting and clearing are refused with 23 while the host uses the drive and with 22 when it has a partition.
_FSAIF_Return fsaifCreateLogicalDrive(std::uint16_t controller, const LogicalDriveSpec& spec, tag_RIR_CONTAINER& container, bool unused,
                                      bool exposeToOs, Ret& result); // the container's number is set on success
_FSAIF_Return fsaifSetLDStripeSize(const _vdiskIdf& drive, EnumStripeSize size, Ret& result);
_FSAIF_Return fsaifDeleteLogicalDrive(const _vdiskIdf& drive, Ret& result);
_FSAIF_Return fsaifGetPerfModeParams(int controller, EnumPerformanceMode mode, PERF_MODE_PARAMS& parameters, Ret& result);
_FSAIF_Return fsaifChangeLDName(const _vdiskIdf& drive, const std::string& name, Ret& result);
_FSAIF_Return fsaifSynchronizeLogicalDrive(const _vdiskIdf& drive, bool repair, Ret& result);
_FSAIF_Return fsaifInitializeLogicalDrive(const _vdiskIdf& drive, EnumInitMethod method, EnumPriorityLevel priority, Ret& result);
_FSAIF_Return fsaifCreateSnapShot(const _vdiskIdf& source, const _vdiskIdf& target, bool unused, Ret& result); // 11, always
_FSAIF_Return fsaifRemoveSnapShot(const _vdiskIdf& drive, Ret& result);                                        // 11, always
_FSAIF_Return fsaifSetPMEnabled(const _vdiskIdf& drive, bool enable, Ret& result);
_FSAIF_Return fsaifSetPMTimers(const _vdiskIdf& drive, std::uint32_t reducedSpeed, std::uint32_t powerOff, std::uint32_t verify,
                               Ret& result);
_FSAIF_Return fsaifSetLDState(const _vdiskIdf& drive, EnumLogicalDeviceState state, EnumLogicalDeviceFOCmd command, std::uint32_t value,
                              Ret& result);
_FSAIF_Return fsaifSetLDCache(const _vdiskIdf& drive, EnumLogicalDriveCacheMode read, EnumLogicalDriveCacheMode write, Ret& result);
_FSAIF_Return fsaifSetTesselPreferredCache(const _vdiskIdf& drive, EnumTesselPreferredSetting setting, Ret& result);
_FSAIF_Return fsaifSetPreferredTesselWriteCache(const _vdiskIdf& drive, EnumTesselWriteCachePreferredSetting setting,
                                                EnumTesselWriteCachePolicySetting policy, Ret& result);
_FSAIF_Return fsaifLocateDevice(const _vdiskIdf& drive, EnumIdentifyOption option, Ret& result);
_FSAIF_Return fsaifModifyLogicalDrive(const _vdiskIdf& drive, const LogicalDriveSpec& spec, Ret& result);

// Configuration. All three are B.
_FSAIF_Return fsaifSaveConfig(std::string& text, Ret& result);         // there is a text even when the library refuses
_FSAIF_Return FsaifResetConfig(std::uint16_t controller, Ret& result); // 10: there is no such controller
_FSAIF_Return fsaifPlayConfig(char** xml, std::int32_t size, EnumForceOption force, const char* logFile, bool slotIDs, Ret& result);

// Statistics of all drives as one document. The size is the buffer's, then the text's; 6 when it does not fit.
_FSAIF_Return FsaifGetSmartStats(std::uint16_t controller, char* buffer, std::uint32_t& size, Ret& result);

struct QorBaseCodeLogInfo {
    std::string logFileName;
    std::vector<unsigned char> logFileBuffer;
};
// At most eight logs. 3: the controller has none to give. Throws FSAIF_NO_LIBRARY.
_FSAIF_Return FsaifGetControllerBaseCodeLogs(std::uint16_t controller, std::vector<QorBaseCodeLogInfo>& logs);
