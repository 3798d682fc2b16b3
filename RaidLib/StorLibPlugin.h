// Every operation on a controller, logical drive or device. The address names the object in the current snapshot; the operation changes
// the controller, and of the snapshot at most properties of that object, as a firmware update does.
#pragma once

#include <cstdint>
#include <vector>

#include "RaidLib/StorLib.h"
#include "storlib/util/Addr.h"
#include "storlib/util/ModelEnums.h"
#include "storlib/util/Ret.h"

// These types occur below only behind pointers and references, or in a vector passed by reference,
// so their names are enough here. Whoever builds or reads one has to include its own header.
class Buffer;
class ChunkSpec;
class GenericRecord;
class ProgressCollection;
class SCSICommand;
struct DISK_DIAGNOSTIC_STATE;
struct ERROR_TUNABLE_PARAM_STRUCT;
struct HARDWARE_DIAG_STATUS_STRUCT;
struct LogicalDriveSpec;
struct PERF_MODE_PARAMS;
struct StorEventCollection;
struct _PBSI_REQ_RESP_STRUCT;

// The two private templates lead from an address to an object. `call` suits an operation that one
// class declares, and gets it as a pointer to member. `run` takes several callables and stops at
// the first whose class fits, so the one for a derived class has to stand before the one for its
// base; in the other order the base's would take the object.
class StorLibPlugin : public StorLib {
public:
    explicit StorLibPlugin(EnumStorLibType type);
    ~StorLibPlugin() override;

    // A snapshot whose controllers go to another system; open controllers are shared with that library's current snapshot.
    Ret getSystemConfigWithProxy(System* proxy, StorLib* library);

    // No parameter brings back the new drive. With a QorAdapter its number is the unsigned value
    // of a successful Ret, so a caller that drops the Ret has to look for the drive in a new
    // snapshot.
    virtual Ret createLogicalDrive(const Addr& addrIN, const LogicalDriveSpec& spec, bool exposeToOs);
    // The arguments after the address choose the overload: text, records or a collection. A
    // derived class that overrides just one of them hides the others from calls through its own
    // type, unless a using-declaration names them.
    virtual Ret getEvents(const Addr& addrIN, std::uint32_t start, char** xmlINOUT);
    virtual Ret getEvents(const Addr& addrIN, std::uint32_t start, std::vector<GenericRecord>& events);
    // Success alone does not mean that the events are complete. A QorAdapter reports a gap as a
    // success with the API status RIR_STS_EVENTS_LOST; whoever keeps a view up to date by events
    // has to check for it and then take a new snapshot.
    virtual Ret getEvents(const Addr& addrIN, StorEventCollection& events);
    virtual Ret setAlarmState(const Addr& addrIN, EnumAlarmState state);
    virtual Ret getAlarmState(const Addr& addrIN, EnumAlarmState& state);
    virtual Ret setControllerConfiguration(const Addr& addrIN, EnumConfigurationSource source, const Buffer& configuration);
    virtual Ret getControllerConfiguration(const Addr& addrIN, Buffer& configuration);
    virtual Ret getControllerLog(const Addr& addrIN, EnumLogTypeRequest type, char** buffer, std::uint32_t* size, bool flag);
    // In QorAdapter `size` is the room on entry and the length of the text on return. With a
    // buffer of 4096 and a text of 1200 the variable goes from 4096 to 1200, so it has to be set
    // again before the same buffer is used for another log.
    virtual Ret getControllerLog(const Addr& addrIN, EnumLogTypeRequest type, char* buffer, std::uint32_t& size, bool flag,
                                 std::uint32_t logicalDrive);
    virtual Ret getControllerLog(const Addr& addrIN, EnumLogTypeRequest type, char* xml, std::uint32_t& xmlSize, char* csv,
                                 std::uint32_t& csvSize, bool flag);
    virtual Ret getControllerLog(const Addr& addrIN, EnumLogTypeRequest type, char** xml, std::uint32_t* xmlSize, char** csv,
                                 std::uint32_t* csvSize, bool flag);
    virtual Ret clearControllerLog(const Addr& addrIN, EnumLogTypeRequest type, std::uint32_t channel, std::uint32_t device,
                                   EnumDeviceLogErrorCounter counter);
    // The size comes back signed, while getControllerInternalLogData takes its length unsigned: a
    // -1 passed on unchecked would become 4294967295. Test the sign before using it for an
    // allocation or as a length.
    virtual Ret getControllerInternalLogInfo(const Addr& addrIN, std::uint32_t log, std::int32_t* size, std::int32_t* type, char* name,
                                             unsigned char* scratch, std::uint32_t length);
    virtual Ret getControllerInternalLogData(const Addr& addrIN, std::uint32_t log, unsigned char* data, std::uint32_t length);
    virtual Ret setDataScrubActive(const Addr& addrIN, bool on);
    virtual Ret setDataScrubRate(const Addr& addrIN, EnumPriorityLevel priority);
    // An integer does not convert to an enumeration by itself, so a plain 14 comes here and means
    // 14 days, while an EnumPriorityLevel picks the overload above.
    virtual Ret setDataScrubRate(const Addr& addrIN, std::uint32_t days);
    // Both directions share this method: in QorAdapter 0 seconds resumes. A computed time that is
    // rounded down to 0 would therefore lift a pause instead of making a short one.
    virtual Ret pauseResumeIO(const Addr& addrIN, std::uint32_t seconds);
    // Success need not mean that the new firmware runs: a QorAdapter knows a staged build, in
    // flash but not yet running. The two flags are both bool, so the compiler does not object when
    // they are swapped.
    virtual Ret upgradeControllerFirmware(const Addr& addrIN, const char* fileName, bool unused, bool oneShot);
    virtual Ret upgradeSASDriveMicrocode(const Addr& addrIN, const char* file, std::uint32_t chunkSize, unsigned char mode);
    virtual Ret upgradeSATADriveMicrocode(const Addr& addrIN, const char* file, std::uint32_t chunkSize, unsigned char mode);
    virtual Ret upgradeSES2EnclosureFirmware(const Addr& addrIN, const char* file, EnumSES2EnclosureUpgradeType type,
                                             std::uint32_t chunkSize, unsigned char mode);
    virtual Ret isControllerPaused(const Addr& addrIN, bool& paused);
    virtual Ret setAutoFailover(const Addr& addrIN, bool on);
    virtual Ret resetController(const Addr& addrIN);
    virtual Ret setControllerPhysicalDriveCache(const Addr& addrIN, EnumHardDriveCacheMode sata, EnumHardDriveCacheMode sas);
    virtual Ret setDefaultLDTaskPriority(const Addr& addrIN, EnumPriorityLevel priority, bool applyToRunning);
    virtual Ret setPerformanceMode(const Addr& addrIN, EnumPerformanceMode mode);
    virtual Ret setPMControllerStayAwakePeriod(const Addr& addrIN, std::uint32_t start, std::uint32_t end, std::uint32_t mainSwitch,
                                               unsigned char days);
    virtual Ret setPMControllerSpinupLimits(const Addr& addrIN, std::uint32_t internal, std::uint32_t external);
    virtual Ret enableTesselCoherencyCheck(const Addr& addrIN, bool on);
    virtual Ret startTesselCoherencyCheck(const Addr& addrIN);
    virtual Ret clearControllerNvsRam(const Addr& addrIN);
    virtual Ret GetPerfModeParameters(const Addr& addrIN, EnumPerformanceMode mode, PERF_MODE_PARAMS& params);
    virtual Ret SetPerfModeParameters(const Addr& addrIN, EnumPerformanceMode mode, PERF_MODE_PARAMS& params);
    virtual Ret setLogicalDriveName(const Addr& addrIN, const char* name);
    virtual Ret setLogicalDriveCache(const Addr& addrIN, EnumLogicalDriveCacheMode read, EnumLogicalDriveCacheMode write);
    virtual Ret startTask(const Addr& addrIN, EnumTaskType type, char* text);
    virtual Ret setPhysicalDriveCache(const Addr& addrIN, EnumHardDriveCacheMode mode);
    virtual Ret synchronizeLogicalDrive(const Addr& addrIN, bool synchronize);
    virtual Ret initializeLogicalDrive(const Addr& addrIN, EnumInitMethod method, EnumPriorityLevel priority);
    // The drive's object stays in the snapshot after a success. As numbers may be given anew, an
    // address kept from before can then mean another drive; compare it with a fresh snapshot, as
    // arrangementOf allows, before the next change.
    virtual Ret deleteLogicalDrive(const Addr& addrIN);
    virtual Ret deleteMultipleLogicalDrives(const Addr& addrIN, std::vector<std::uint32_t>& ids, EnumDeleteAllLDForceOption forceOption,
                                            bool deleteAll);
    virtual Ret deleteArray(const Addr& addrIN);
    virtual Ret setStripeSize(const Addr& addrIN, EnumStripeSize size);
    virtual Ret increaseLogicalDriveSize(const Addr& addrIN, const std::vector<ChunkSpec>& chunks, EnumPriorityLevel priority);
    virtual Ret modifyLogicalDrive(const Addr& addrIN, const LogicalDriveSpec& spec);
    virtual Ret setLogicalDriveBootable(const Addr& addrIN, bool on);
    virtual Ret setLogicalDriveState(const Addr& addrIN, EnumLogicalDeviceState state, EnumLogicalDeviceFOCmd command,
                                     std::uint32_t argument);
    virtual Ret setPMLogicalDriveEnabled(const Addr& addrIN, bool on);
    virtual Ret setPMLogicalDriveTimers(const Addr& addrIN, std::uint32_t standby, std::uint32_t off, std::uint32_t verify);
    virtual Ret createJBOD(const Addr& addrIN);
    virtual Ret deleteJBOD(const Addr& addrIN);
    virtual Ret setDeviceState(const Addr& addrIN, EnumPhysicalDeviceState state);
    virtual Ret createGlobalHotSpare(const Addr& addrIN);
    virtual Ret createAssignedHotSpare(const Addr& addrIN, const AddrCollection& logicalDrives);
    virtual Ret deleteHotSpare(const Addr& addrIN);
    // A drive can be a global spare and a dedicated one at once, so taking it away from the named
    // logical drives does not by itself make it free for other uses.
    virtual Ret deleteAssignedHotSpare(const Addr& addrIN, const AddrCollection& logicalDrives);
    virtual Ret identifyDevice(const Addr& addrIN, EnumIdentifyOption option);
    virtual Ret initializeHardDrive(const Addr& addrIN);
    virtual Ret initializeHardDriveSet(const Addr& addrIN, AddrCollection& drives, bool all);
    virtual Ret protectHardDriveSet(const Addr& addrIN, AddrCollection& drives, bool all, bool protect);
    virtual Ret scsiPassThruCommand(const Addr& addrIN, SCSICommand& command);
    virtual Ret downHardDrive(const Addr& addrIN, bool down);
    virtual Ret syncRescan(const Addr& addrIN);
    // The scan may still be running when this returns, so a snapshot taken at once can lack drives
    // that are yet to be found. QorAdapter has one scanForDrives for both kinds, told apart by its
    // `background` flag.
    virtual Ret asyncRescan(const Addr& addrIN);
    virtual Ret getTasks(const Addr& addrIN, char** pXmlOUT);
    virtual Ret getTasks(const Addr& addrIN, ProgressCollection& tasks);
    // A task may end between getTasks and this call, so the caller has to reckon with a number
    // that no longer stands for a running task; QorAdapter's taskOf throws for such a one.
    virtual Ret setTaskPriority(const Addr& addrIN, std::uint32_t taskID, EnumPriorityLevel priority);
    virtual Ret abortTask(const Addr& addrIN, std::uint32_t taskID);
    virtual Ret testAllSpares(const Addr& addrIN);
    virtual Ret setCopyBack(const Addr& addrIN, bool on);
    virtual Ret setTesselWrite(const Addr& addrIN, bool on);
    virtual Ret startDiskDiagnostic(const Addr& addrIN, EnumDiskDiagType type);
    virtual Ret abortDiskDiagnostic(const Addr& addrIN);
    virtual Ret getDiskDiagnosticProgress(const Addr& addrIN, DISK_DIAGNOSTIC_STATE& state);
    virtual Ret getDiskDiagnosticResults(const Addr& addrIN, DISK_DIAGNOSTIC_STATE& state);
    virtual Ret startControllerDiagnostic(const Addr& addrIN, EnumAdapterDiagType type);
    virtual Ret startBatteryCalibration(const Addr& addrIN);
    virtual Ret startHardDriveTask(const Addr& addrIN, EnumHardDriveTask task);
    virtual Ret clearPPITable(const Addr& addrIN);
    virtual Ret setSesControlBytes(const Addr& addrIN, unsigned char b0, unsigned char b1, unsigned char b2, unsigned char b3);
    virtual Ret addDriveToTesselPool(const Addr& addrIN, AddrCollection& drives);
    virtual Ret removeDriveFromTesselPool(const Addr& addrIN, AddrCollection& drives);
    virtual Ret clearTesselPool(const Addr& addrIN);
    // Unlike isControllerPaused, this has no parameter for the answer. The Ret itself has to carry
    // it, so it must not be read as a mere sign that the question could be asked.
    virtual Ret isTesselHasDirtyData(const Addr& addrIN);
    virtual Ret setTesselPreferredCache(const Addr& addrIN, EnumTesselPreferredSetting setting);
    virtual Ret setPreferredTesselWriteCache(const Addr& addrIN, EnumTesselWriteCachePreferredSetting setting,
                                             EnumTesselWriteCachePolicySetting policy);
    virtual Ret getTesselContainerList(const Addr& addrIN, std::int32_t* list, std::int32_t* count);
    virtual Ret setTesselFlushAndFetchRate(const Addr& addrIN, std::uint32_t rate);
    virtual Ret setDirtyPageThresholdValue(const Addr& addrIN, std::uint32_t threshold);
    virtual Ret setTesselRWFactor(const Addr& addrIN, std::uint32_t read, std::uint32_t write);
    virtual Ret setSataNCQ(const Addr& addrIN, bool on);
    virtual Ret containerSwapDrives(const Addr& addrIN);
    // As with the logs, `size` goes in as room and comes back as length. QorAdapter also keeps the
    // document of the last call, which getSmartReport returns without a new request.
    virtual Ret getSmartStats(const Addr& addrIN, char* buffer, std::uint32_t& size);
    virtual Ret getSASSmartStats(const Addr& addrIN, char* buffer, std::uint32_t& size);
    virtual Ret getControllerStats(const Addr& addrIN, char* buffer);
    virtual Ret setStatisticDataCollectionMode(const Addr& addrIN, bool on);
    virtual Ret configureATAPassword(const Addr& addrIN, const char* password, bool set);
    virtual Ret resetStatisticsCounters(const Addr& addrIN);
    virtual Ret setFunctionalMode(const Addr& addrIN, EnumFunctionalMode mode);
    virtual Ret setConnectorFunctionalMode(const Addr& addrIN, std::uint32_t mask);
    virtual Ret updateVantixDeviceProperties(const Addr& addrIN);
    virtual Ret uninitializeHardDriveSet(const Addr& addrIN, AddrCollection& drives);
    virtual Ret setDDRCachePreservation(const Addr& addrIN, bool on);
    virtual Ret setGlobalPhysicalDevicesWriteCachePolicy(const Addr& addrIN, EnumGlobalPhysicalDevicesWriteCachePolicy policy);
    virtual Ret setMonitorLogSeverityLevel(const Addr& addrIN, EnumHistoryBufferLogSevLevel level);
    virtual Ret setGlobalMaxSASPhyLinkRate(const Addr& addrIN, EnumGlobalMaxSASPhyLinkRate rate);
    virtual Ret getErrorTunableParam(const Addr& addrIN, EnumErrorTunableProfile profile, ERROR_TUNABLE_PARAM_STRUCT* params);
    virtual Ret setErrorTunableParam(const Addr& addrIN, ERROR_TUNABLE_PARAM_STRUCT* params);
    virtual Ret setErrorTunableProfile(const Addr& addrIN, EnumErrorTunableProfile profile);
    // The callback is a plain function pointer: a lambda with captures does not convert to it, so
    // whatever state it needs must be reachable without one.
    virtual Ret runDiagnosticTest(const Addr& addrIN, EnumHardwareType hardware, EnumHardwareDiagSubTask subTask,
                                  void (*callback)(HARDWARE_DIAG_STATUS_STRUCT*));
    virtual Ret setPbsiConfiguration(const Addr& addrIN, _PBSI_REQ_RESP_STRUCT& request);
    virtual Ret getPbsiConfiguration(const Addr& addrIN, _PBSI_REQ_RESP_STRUCT& request);

private:
    // Finds the object and runs the first callable whose parameter is a class that the object answers to.
    template <class... Call>
    Ret run(const Addr& addrIN, const char* scope, Call&&... calls);
    // Likewise for an operation of one class, the one that declares it.
    template <class Object, class... Parameter, class... Argument>
    Ret call(const Addr& addrIN, const char* name, Ret (Object::*operation)(Parameter...), Argument&&... arguments);
};
