// The operations of the library object. Most are a row at the end: which class of object it takes and what it calls there.
#include <cstring>
#include <memory>
#include <string>

#include "RaidLib/StorLibPlugin.h"
#include "RaidModel/Implementation/Qor/QorAdapter.h"
#include "RaidModel/Implementation/Qor/QorFrame.h"
#include "RaidModel/Interface/Adapter.h"
#include "RaidModel/Interface/Array.h"
#include "RaidModel/Interface/Channel.h"
#include "RaidModel/Interface/Enclosure.h"
#include "RaidModel/Interface/HardDrive.h"
#include "RaidModel/Interface/LogicalDrive.h"
#include "RaidModel/Interface/SES2EnclosureDevice.h"
#include "RaidModel/Interface/System.h"
#include "storlib/util/Progress.h"
#include "storlib/util/StorDebug.h"
#include "storlib/util/XMLWriter.h"

namespace {

constexpr const char* pInvalidObjectString = "addrIN identified invalid object type";

// The class of a callable's parameter.
template <class Result, class Callable, class Object>
Object parameterOf(Result (Callable::*)(Object&) const);
template <class Call>
using ObjectOf = decltype(parameterOf(&Call::operator()));

// The room for a log, which the caller owns when the log could be read. Without room there is no buffer.
struct LogText {
    explicit LogText(std::uint32_t room) : size(room), text(room ? new char[room] : nullptr) {
        if (room) text[0] = '\0';
    }
    char* get() const { return text.get(); }
    void handOver(const Ret& result, char** buffer, std::uint32_t* length) {
        const bool success = result.getReturn() == retSuccess;
        delete[] * buffer;
        *buffer = success ? text.release() : nullptr;
        *length = success ? size : 0;
    }

    std::uint32_t size;

private:
    std::unique_ptr<char[]> text;
};

} // namespace

StorLibPlugin::StorLibPlugin(EnumStorLibType type) : StorLib(type) {
    StorDebugTracer trace(type, 0x4020, "StorLibPlugin::StorLibPlugin()");
}

StorLibPlugin::~StorLibPlugin() { StorDebugTracer trace(storLibType, 0x4020, "StorLibPlugin::~StorLibPlugin()"); }

Ret StorLibPlugin::getSystemConfigWithProxy(System* proxy, StorLib* library) {
    return guarded("StorLibPlugin::getSystemConfigWithProxy()", [&] {
        const RefSystem snapshot(makeSystem());
        if (!snapshot) noResource("pNewSystem = newSystem()");
        snapshot->setProxy(proxy);
        Ret result;
        snapshot->buildChildren(library ? library->getSystem() : nullptr, result);
        curSystem = snapshot;
        return result;
    });
}

template <class... Call>
Ret StorLibPlugin::run(const Addr& addrIN, const char* scope, Call&&... calls) {
    return guarded(scope, [&] {
        if (!curSystem) {
            StorErrorPrintf(storLibType, __FILE__, __LINE__, "*** Bad Parameter: curSystem==NULL ***");
            throw Ret(retBadParam);
        }
        RaidObject* object = curSystem->getChild(addrIN, true);
        if (!object) {
            StorErrorPrintf(storLibType, __FILE__, __LINE__,
                            "*** Object Not Found (adapterID=0x%08x, channelID=0x%08x, deviceID=0x%08x, logicalDriveID=0x%08x, "
                            "arrayID=0x%08x) ***",
                            addrIN.getAdapterID(), addrIN.getChannelID(), addrIN.getDeviceID(), addrIN.getLogicalDriveID(),
                            addrIN.getArrayID());
            throw Ret(retObjectNotFound);
        }
        Ret result;
        const auto attempt = [&](auto& call) {
            using Object = ObjectOf<std::remove_cvref_t<decltype(call)>>;
            if (!object->isInstanceOf(Object::kClass.name)) return false;
            result = call(static_cast<Object&>(*object));
            return true;
        };
        if (!(attempt(calls) || ...)) badParam(pInvalidObjectString, 0);
        return result;
    });
}

template <class Object, class... Parameter, class... Argument>
Ret StorLibPlugin::call(const Addr& addrIN, const char* name, Ret (Object::*operation)(Parameter...), Argument&&... arguments) {
    return run(addrIN, ("StorLib::" + std::string(name) + "()").c_str(),
               [&](Object& o) { return (o.*operation)(std::forward<Argument>(arguments)...); });
}

Ret StorLibPlugin::getEvents(const Addr& addrIN, std::uint32_t start, char** xmlINOUT) {
    return run(addrIN, "StorLib::getEvents(char**)", [&](Adapter& o) {
        if (!xmlINOUT) badParam("xmlINOUT == NULL", 0);
        std::string text;
        const Ret result = o.getEvents(start, text);
        handOver(xmlINOUT, [&](XMLWriter& writer) { writer.append(text.c_str()); }); // a failure may come behind events that were read
        return result;
    });
}

Ret StorLibPlugin::getEvents(const Addr& addrIN, std::uint32_t start, std::vector<GenericRecord>& events) {
    return run(addrIN, "StorLib::getEvents(const ADDR_T& addr, ULONG startEventNumberIN, vector<GENERIC_RECORD>& eventsINOUT)",
               [&](Adapter& o) { return o.getEvents(start, events); });
}

Ret StorLibPlugin::getEvents(const Addr& addrIN, StorEventCollection& events) {
    return run(addrIN, "StorLib::getEvents(StorEventCollection &)", [&](Adapter& o) { return o.getEvents(events); });
}

Ret StorLibPlugin::setAlarmState(const Addr& addrIN, EnumAlarmState state) {
    return run(
        addrIN, "StorLib::setAlarmState()", [&](Adapter& o) { return o.setAlarmState(state); },
        [&](Enclosure& o) { return o.setAlarmState(state); }, [&](SES2EnclosureDevice& o) { return o.setAlarmState(state); });
}

Ret StorLibPlugin::getAlarmState(const Addr& addrIN, EnumAlarmState& state) {
    return run(addrIN, "StorLib::getAlarmState()", [&](Adapter& o) {
        state = o.getAlarmState();
        return Ret();
    });
}

Ret StorLibPlugin::getControllerLog(const Addr& addrIN, EnumLogTypeRequest type, char** buffer, std::uint32_t* size, bool flag) {
    constexpr std::uint32_t room = 0x200200;
    return run(addrIN, "StorLib::getControllerLog(char **)", [&](Adapter& o) {
        if (!buffer) badParam("pBufferOUT==NULL", 0);
        if (!size) badParam("buffSizeOUT==NULL", 0);
        LogText text(room);
        const Ret result = o.getControllerLog(type, text.get(), text.size, flag, 0);
        text.handOver(result, buffer, size);
        return result;
    });
}

Ret StorLibPlugin::getControllerLog(const Addr& addrIN, EnumLogTypeRequest type, char* buffer, std::uint32_t& size, bool flag,
                                    std::uint32_t logicalDrive) {
    return run(addrIN, "StorLib::getControllerLog(char *)",
               [&](Adapter& o) { return o.getControllerLog(type, buffer, size, flag, logicalDrive); });
}

Ret StorLibPlugin::getControllerLog(const Addr& addrIN, EnumLogTypeRequest type, char* xml, std::uint32_t& xmlSize, char* csv,
                                    std::uint32_t& csvSize, bool flag) {
    return run(addrIN, "StorLib::getControllerLog(char *)",
               [&](Adapter& o) { return o.getControllerLog(type, xml, xmlSize, csv, csvSize, flag); });
}

Ret StorLibPlugin::getControllerLog(const Addr& addrIN, EnumLogTypeRequest type, char** xml, std::uint32_t* xmlSize, char** csv,
                                    std::uint32_t* csvSize, bool flag) {
    constexpr std::uint32_t room = 0x300200;
    return run(addrIN, "StorLib::getControllerLog(char **, ULONG*, char**, ULONG *)", [&](Adapter& o) {
        LogText xmlText(xml && xmlSize ? room : 0), csvText(csv && csvSize ? room : 0);
        const Ret result = o.getControllerLog(type, xmlText.get(), xmlText.size, csvText.get(), csvText.size, flag);
        if (xmlText.get()) xmlText.handOver(result, xml, xmlSize);
        if (csvText.get()) csvText.handOver(result, csv, csvSize);
        return result;
    });
}

Ret StorLibPlugin::getControllerInternalLogInfo(const Addr& addrIN, std::uint32_t log, std::int32_t* size, std::int32_t* type, char* name,
                                                unsigned char* scratch, std::uint32_t length) {
    return run(addrIN, "StorLib::getControllerLog(char *)",
               [&](Adapter& o) { return o.getControllerInternalLogInfo(log, size, type, name, scratch, length); });
}

Ret StorLibPlugin::getControllerInternalLogData(const Addr& addrIN, std::uint32_t log, unsigned char* data, std::uint32_t length) {
    return run(addrIN, "StorLib::getControllerLog(char *)", [&](Adapter& o) { return o.getControllerInternalLogData(log, data, length); });
}

Ret StorLibPlugin::upgradeSATADriveMicrocode(const Addr& addrIN, const char* file, std::uint32_t chunkSize, unsigned char mode) {
    return run(addrIN, "StorLib::upgradeSASDriveMicrocode()",
               [&](HardDrive& o) { return o.upgradeSATADriveFirmware(file, chunkSize, mode); });
}

Ret StorLibPlugin::startTask(const Addr& addrIN, EnumTaskType type, char* text) {
    return run(
        addrIN, "StorLib::startTask()",
        [&](HardDrive& o) {
            switch (type) {
                case taskClear:
                    return o.startTask(driveTaskClear, nullptr);
                case taskBuildVerify:
                    return o.startTask(driveTaskVerifyFix, nullptr);
                case taskVerify:
                    return o.startTask(driveTaskVerify, nullptr);
                case taskSecureErase:
                    return o.startTask(driveTaskSecureErase, text);
                case taskATASecureErase:
                    return o.startTask(driveTaskATASecureErase, nullptr);
                default:
                    return Ret(retNotSupported);
            }
        },
        [&](LogicalDrive& o) {
            switch (type) {
                case taskClear:
                    return o.initializeLogicalDrive(initClear, priorityHigh);
                case taskBuildVerify:
                    return o.synchronize();
                case taskVerify:
                    return o.verify();
                default:
                    return Ret(retNotSupported);
            }
        });
}

Ret StorLibPlugin::synchronizeLogicalDrive(const Addr& addrIN, bool synchronize) {
    return run(addrIN, "StorLib::synchronizeLogicalDrive()", [&](LogicalDrive& o) { return synchronize ? o.synchronize() : o.verify(); });
}

Ret StorLibPlugin::deleteArray(const Addr& addrIN) {
    return run(addrIN, "StorLib::deleteArray()", [](Array&) { return Ret(); });
}

Ret StorLibPlugin::identifyDevice(const Addr& addrIN, EnumIdentifyOption option) {
    const bool on = option == identifyBlink;
    return run(
        addrIN, "StorLib::identifyDevice()", [&](PhysicalDevice& o) { return o.identifyDevice(on); },
        [&](LogicalDrive& o) { return o.identifyDevice(on); }, [&](Channel& o) { return o.identifyDevice(on); });
}

Ret StorLibPlugin::getTasks(const Addr& addrIN, char** pXmlOUT) {
    return guarded("StorLib::getTasks(char**)", [&] {
        if (!pXmlOUT) badParam("pXmlOUT==NULL", 0);
        ProgressCollection tasks;
        const Ret result = getTasks(addrIN, tasks);
        handOver(pXmlOUT, [&](XMLWriter& writer) {
            writer.writeRawString("<ProgressCollection>\n");
            if (result.getReturn() == retSuccess) tasks.writeTo(&writer);
            writer.writeRawString("\n</ProgressCollection>");
        });
        return result;
    });
}

Ret StorLibPlugin::getTasks(const Addr& addrIN, ProgressCollection& tasks) {
    return run(
        addrIN, "StorLib::getTasks(ProgressCollection &)", [&](Adapter& o) { return o.getProgress(tasks); },
        [&](HardDrive& o) { return o.getProgress(tasks); }, [&](LogicalDrive& o) { return o.getProgress(tasks); });
}

Ret StorLibPlugin::setTaskPriority(const Addr& addrIN, std::uint32_t taskID, EnumPriorityLevel priority) {
    return run(
        addrIN, "StorLib::setTaskPriority()", [&](Adapter& o) { return o.setTaskPriority(taskID, priority); },
        [&](LogicalDrive& o) { return o.setTaskPriority(taskID, priority); });
}

Ret StorLibPlugin::setSesControlBytes(const Addr& addrIN, unsigned char b0, unsigned char b1, unsigned char b2, unsigned char b3) {
    return run(
        addrIN, "StorLib::setSesControlBytes()", [&](SES2EnclosureDevice& o) { return o.setControlBytes(b0, b1, b2, b3); },
        [&](SESElement& o) { return o.setControlBytes(b0, b1, b2, b3); });
}

Ret StorLibPlugin::isTesselHasDirtyData(const Addr& addrIN) {
    return run(
        addrIN, "StorLib::isTesselHasDirtyData()", [&](Adapter& o) { return o.isTesselHasDirtyData(); },
        [&](LogicalDrive& o) { return o.isTesselHasDirtyData(); });
}

Ret StorLibPlugin::setPreferredTesselWriteCache(const Addr& addrIN, EnumTesselWriteCachePreferredSetting setting,
                                                EnumTesselWriteCachePolicySetting policy) {
    return run(
        addrIN, "StorLib::setPreferredTesselWriteCache()", [&](LogicalDrive& o) { return o.setPreferredTesselWriteCache(setting, policy); },
        [&](Adapter& o) {
            if (setting != tesselWriteCacheDisabled) badParam("Only disable allowed for target ALL", 0);
            return o.setTesselWriteDisableAll();
        });
}

Ret StorLibPlugin::getControllerStats(const Addr& addrIN, char*) { // a buffer without a size
    return run(addrIN, "StorLib::getControllerStats()", [](QorAdapter&) { return Ret(retNotSupported); });
}

Ret StorLibPlugin::configureATAPassword(const Addr& addrIN, const char* password, bool set) {
    return run(addrIN, "StorLib::configureATAPassword()",
               [&](HardDrive& o) { return set ? o.setATASecurePassword(password) : o.clearATASecurePassword(password); });
}

// Those that hand their arguments to an operation of one class.

Ret StorLibPlugin::createLogicalDrive(const Addr& addrIN, const LogicalDriveSpec& spec, bool exposeToOs) {
    return call(addrIN, __func__, &Adapter::createLogicalDrive, spec, exposeToOs);
}
Ret StorLibPlugin::setControllerConfiguration(const Addr& addrIN, EnumConfigurationSource, const Buffer& configuration) {
    return call(addrIN, __func__, &Adapter::setConfiguration, configuration);
}
Ret StorLibPlugin::getControllerConfiguration(const Addr& addrIN, Buffer& configuration) {
    return call(addrIN, __func__, &Adapter::getConfiguration, configuration);
}
Ret StorLibPlugin::clearControllerLog(const Addr& addrIN, EnumLogTypeRequest type, std::uint32_t channel, std::uint32_t device,
                                      EnumDeviceLogErrorCounter counter) {
    return call(addrIN, __func__, &Adapter::clearControllerLog, type, channel, device, counter);
}
Ret StorLibPlugin::setDataScrubActive(const Addr& addrIN, bool on) { return call(addrIN, __func__, &Adapter::setDataScrubActive, on); }
Ret StorLibPlugin::setDataScrubRate(const Addr& addrIN, EnumPriorityLevel priority) {
    return call<Adapter, EnumPriorityLevel>(addrIN, __func__, &Adapter::setDataScrubRate, priority);
}
Ret StorLibPlugin::setDataScrubRate(const Addr& addrIN, std::uint32_t days) {
    return call<Adapter, std::uint32_t>(addrIN, __func__, &Adapter::setDataScrubRate, days);
}
Ret StorLibPlugin::pauseResumeIO(const Addr& addrIN, std::uint32_t seconds) {
    return call(addrIN, __func__, &Adapter::pauseResumeIO, seconds);
}
Ret StorLibPlugin::upgradeControllerFirmware(const Addr& addrIN, const char* fileName, bool, bool oneShot) {
    return call(addrIN, __func__, &Adapter::upgradeControllerFirmware, fileName, false, oneShot);
}
Ret StorLibPlugin::upgradeSASDriveMicrocode(const Addr& addrIN, const char* file, std::uint32_t chunkSize, unsigned char mode) {
    return call(addrIN, __func__, &HardDrive::upgradeSASDriveFirmware, file, chunkSize, mode);
}
Ret StorLibPlugin::upgradeSES2EnclosureFirmware(const Addr& addrIN, const char* file, EnumSES2EnclosureUpgradeType type,
                                                std::uint32_t chunkSize, unsigned char mode) {
    return call(addrIN, __func__, &SES2EnclosureDevice::upgradeSES2EnclosureFirmware, file, type, chunkSize, mode);
}
Ret StorLibPlugin::isControllerPaused(const Addr& addrIN, bool& paused) { return call(addrIN, __func__, &Adapter::isPaused, paused); }
Ret StorLibPlugin::setAutoFailover(const Addr& addrIN, bool on) { return call(addrIN, __func__, &Adapter::setAutoFailoverEnabled, on); }
Ret StorLibPlugin::resetController(const Addr& addrIN) { return call(addrIN, __func__, &Adapter::resetController); }
Ret StorLibPlugin::setControllerPhysicalDriveCache(const Addr& addrIN, EnumHardDriveCacheMode sata, EnumHardDriveCacheMode sas) {
    return call(addrIN, __func__, &Adapter::setPhysicalDriveCache, sata, sas);
}
Ret StorLibPlugin::setDefaultLDTaskPriority(const Addr& addrIN, EnumPriorityLevel priority, bool applyToRunning) {
    return call(addrIN, __func__, &Adapter::setDefaultLDTaskPriority, priority, applyToRunning);
}
Ret StorLibPlugin::setPerformanceMode(const Addr& addrIN, EnumPerformanceMode mode) {
    return call(addrIN, __func__, &Adapter::setPerformanceMode, mode);
}
Ret StorLibPlugin::setPMControllerStayAwakePeriod(const Addr& addrIN, std::uint32_t start, std::uint32_t end, std::uint32_t mainSwitch,
                                                  unsigned char days) {
    return call(addrIN, __func__, &Adapter::setPMStayAwakePeriod, start, end, mainSwitch, days);
}
Ret StorLibPlugin::setPMControllerSpinupLimits(const Addr& addrIN, std::uint32_t internal, std::uint32_t external) {
    return call(addrIN, __func__, &Adapter::setPMSpinupLimits, internal, external);
}
Ret StorLibPlugin::enableTesselCoherencyCheck(const Addr& addrIN, bool on) {
    return call(addrIN, __func__, &Adapter::setTesselBgCheck, on);
}
Ret StorLibPlugin::startTesselCoherencyCheck(const Addr& addrIN) { return call(addrIN, __func__, &Adapter::StartTesselCoherencyCheck); }
Ret StorLibPlugin::clearControllerNvsRam(const Addr& addrIN) { return call(addrIN, __func__, &Adapter::clearNvsRam); }
Ret StorLibPlugin::GetPerfModeParameters(const Addr& addrIN, EnumPerformanceMode mode, PERF_MODE_PARAMS& params) {
    return call(addrIN, __func__, &Adapter::GetPerfModeParameters, mode, params);
}
Ret StorLibPlugin::SetPerfModeParameters(const Addr& addrIN, EnumPerformanceMode mode, PERF_MODE_PARAMS& params) {
    return call(addrIN, __func__, &Adapter::SetPerfModeParameters, mode, params);
}
Ret StorLibPlugin::setLogicalDriveName(const Addr& addrIN, const char* name) {
    return call(addrIN, __func__, &LogicalDrive::setName, name);
}
Ret StorLibPlugin::setLogicalDriveCache(const Addr& addrIN, EnumLogicalDriveCacheMode read, EnumLogicalDriveCacheMode write) {
    return call(addrIN, __func__, &LogicalDrive::setCache, read, write);
}
Ret StorLibPlugin::setPhysicalDriveCache(const Addr& addrIN, EnumHardDriveCacheMode mode) {
    return call(addrIN, __func__, &HardDrive::setWriteCacheEnable, mode == driveWriteBack);
}
Ret StorLibPlugin::initializeLogicalDrive(const Addr& addrIN, EnumInitMethod method, EnumPriorityLevel priority) {
    return call(addrIN, __func__, &LogicalDrive::initializeLogicalDrive, method, priority);
}
Ret StorLibPlugin::deleteLogicalDrive(const Addr& addrIN) { return call(addrIN, __func__, &LogicalDrive::deleteLogicalDrive); }
Ret StorLibPlugin::deleteMultipleLogicalDrives(const Addr& addrIN, std::vector<std::uint32_t>& ids, EnumDeleteAllLDForceOption forceOption,
                                               bool deleteAll) {
    return call(addrIN, __func__, &Adapter::deleteMultipleLogicalDrives, ids, forceOption, deleteAll);
}
Ret StorLibPlugin::setStripeSize(const Addr& addrIN, EnumStripeSize size) {
    return call(addrIN, __func__, &LogicalDrive::setStripeSize, size);
}
Ret StorLibPlugin::increaseLogicalDriveSize(const Addr& addrIN, const std::vector<ChunkSpec>& chunks, EnumPriorityLevel priority) {
    return call(addrIN, __func__, &LogicalDrive::increaseSize, chunks, priority);
}
Ret StorLibPlugin::modifyLogicalDrive(const Addr& addrIN, const LogicalDriveSpec& spec) {
    return call(addrIN, __func__, &LogicalDrive::modify, spec);
}
Ret StorLibPlugin::setLogicalDriveBootable(const Addr& addrIN, bool on) { return call(addrIN, __func__, &LogicalDrive::setBootable, on); }
Ret StorLibPlugin::setLogicalDriveState(const Addr& addrIN, EnumLogicalDeviceState state, EnumLogicalDeviceFOCmd command,
                                        std::uint32_t argument) {
    return call(addrIN, __func__, &LogicalDrive::setState, state, command, argument);
}
Ret StorLibPlugin::setPMLogicalDriveEnabled(const Addr& addrIN, bool on) { return call(addrIN, __func__, &LogicalDrive::setPMEnabled, on); }
Ret StorLibPlugin::setPMLogicalDriveTimers(const Addr& addrIN, std::uint32_t standby, std::uint32_t off, std::uint32_t verify) {
    return call(addrIN, __func__, &LogicalDrive::setPMTimers, standby, off, verify);
}
Ret StorLibPlugin::createJBOD(const Addr& addrIN) { return call(addrIN, __func__, &HardDrive::createJBOD); }
Ret StorLibPlugin::deleteJBOD(const Addr& addrIN) { return call(addrIN, __func__, &HardDrive::deleteJBOD); }
Ret StorLibPlugin::setDeviceState(const Addr& addrIN, EnumPhysicalDeviceState state) {
    return call(addrIN, __func__, &PhysicalDevice::setState, state);
}
Ret StorLibPlugin::createGlobalHotSpare(const Addr& addrIN) { return call(addrIN, __func__, &HardDrive::createGlobalHotSpare); }
Ret StorLibPlugin::createAssignedHotSpare(const Addr& addrIN, const AddrCollection& logicalDrives) {
    return call(addrIN, __func__, &HardDrive::createDedicatedHotSpare, logicalDrives);
}
Ret StorLibPlugin::deleteHotSpare(const Addr& addrIN) { return call(addrIN, __func__, &HardDrive::deleteHotSpare); }
Ret StorLibPlugin::deleteAssignedHotSpare(const Addr& addrIN, const AddrCollection& logicalDrives) {
    return call(addrIN, __func__, &HardDrive::deleteAssignedHotSpare, logicalDrives);
}
Ret StorLibPlugin::initializeHardDrive(const Addr& addrIN) { return call(addrIN, __func__, &HardDrive::initializeHardDrive); }
Ret StorLibPlugin::initializeHardDriveSet(const Addr& addrIN, AddrCollection& drives, bool all) {
    return call(addrIN, __func__, &Adapter::initializeHardDriveSet, drives, all);
}
Ret StorLibPlugin::protectHardDriveSet(const Addr& addrIN, AddrCollection& drives, bool all, bool protect) {
    return call(addrIN, __func__, &Adapter::protectHardDriveSet, drives, all, protect);
}
Ret StorLibPlugin::scsiPassThruCommand(const Addr& addrIN, SCSICommand& command) {
    return call(addrIN, __func__, &PhysicalDevice::scsiPassThruCommand, command);
}
Ret StorLibPlugin::downHardDrive(const Addr& addrIN, bool down) { return call(addrIN, __func__, &HardDrive::downHardDrive, down); }
Ret StorLibPlugin::syncRescan(const Addr& addrIN) { return call(addrIN, __func__, &Adapter::scanForDrives, false); }
Ret StorLibPlugin::asyncRescan(const Addr& addrIN) { return call(addrIN, __func__, &Adapter::scanForDrives, true); }
Ret StorLibPlugin::abortTask(const Addr& addrIN, std::uint32_t taskID) { return call(addrIN, __func__, &Adapter::abortTask, taskID); }
Ret StorLibPlugin::testAllSpares(const Addr& addrIN) { return call(addrIN, __func__, &Adapter::testAllSpares); }
Ret StorLibPlugin::setCopyBack(const Addr& addrIN, bool on) { return call(addrIN, __func__, &Adapter::setCopyBack, on); }
Ret StorLibPlugin::setTesselWrite(const Addr& addrIN, bool on) { return call(addrIN, __func__, &Adapter::setTesselWrite, on); }
Ret StorLibPlugin::startDiskDiagnostic(const Addr& addrIN, EnumDiskDiagType type) {
    return call(addrIN, __func__, &HardDrive::startDiskDiagnostic, type);
}
Ret StorLibPlugin::abortDiskDiagnostic(const Addr& addrIN) { return call(addrIN, __func__, &HardDrive::abortDiskDiagnostic); }
Ret StorLibPlugin::getDiskDiagnosticProgress(const Addr& addrIN, DISK_DIAGNOSTIC_STATE& state) {
    return call(addrIN, __func__, &HardDrive::getDiskDiagnosticProgress, state);
}
Ret StorLibPlugin::getDiskDiagnosticResults(const Addr& addrIN, DISK_DIAGNOSTIC_STATE& state) {
    return call(addrIN, __func__, &HardDrive::getDiskDiagnosticResults, state);
}
Ret StorLibPlugin::startControllerDiagnostic(const Addr& addrIN, EnumAdapterDiagType type) {
    return call(addrIN, __func__, &Adapter::startControllerDiagnostic, type);
}
Ret StorLibPlugin::startBatteryCalibration(const Addr& addrIN) { return call(addrIN, __func__, &Adapter::startBatteryCalibration); }
Ret StorLibPlugin::startHardDriveTask(const Addr& addrIN, EnumHardDriveTask task) {
    return call(addrIN, __func__, &HardDrive::startTask, task, nullptr);
}
Ret StorLibPlugin::clearPPITable(const Addr& addrIN) { return call(addrIN, __func__, &Adapter::clearPPITable); }
Ret StorLibPlugin::addDriveToTesselPool(const Addr& addrIN, AddrCollection& drives) {
    return call(addrIN, __func__, &Adapter::addDriveToTesselPool, drives);
}
Ret StorLibPlugin::removeDriveFromTesselPool(const Addr& addrIN, AddrCollection& drives) {
    return call(addrIN, __func__, &Adapter::removeDriveFromTesselPool, drives);
}
Ret StorLibPlugin::clearTesselPool(const Addr& addrIN) { return call(addrIN, __func__, &Adapter::clearTesselPool); }
Ret StorLibPlugin::setTesselPreferredCache(const Addr& addrIN, EnumTesselPreferredSetting setting) {
    return call(addrIN, __func__, &LogicalDrive::setTesselPreferredCache, setting);
}
Ret StorLibPlugin::getTesselContainerList(const Addr& addrIN, std::int32_t* list, std::int32_t* count) {
    return call(addrIN, __func__, &Adapter::getTesselContainerList, list, count);
}
Ret StorLibPlugin::setTesselFlushAndFetchRate(const Addr& addrIN, std::uint32_t rate) {
    return call(addrIN, __func__, &Adapter::setTesselFlushAndFetchRate, rate);
}
Ret StorLibPlugin::setDirtyPageThresholdValue(const Addr& addrIN, std::uint32_t threshold) {
    return call(addrIN, __func__, &Adapter::setDirtyPageThresholdValue, threshold);
}
Ret StorLibPlugin::setTesselRWFactor(const Addr& addrIN, std::uint32_t read, std::uint32_t write) {
    return call(addrIN, __func__, &Adapter::setTesselRWFactor, read, write);
}
Ret StorLibPlugin::setSataNCQ(const Addr& addrIN, bool on) { return call(addrIN, __func__, &Adapter::setSataNCQ, on); }
Ret StorLibPlugin::containerSwapDrives(const Addr& addrIN) { return call(addrIN, __func__, &LogicalDrive::containerSwapDrives); }
Ret StorLibPlugin::getSmartStats(const Addr& addrIN, char* buffer, std::uint32_t& size) {
    return call(addrIN, __func__, &Adapter::getSmartStats, buffer, size);
}
Ret StorLibPlugin::getSASSmartStats(const Addr& addrIN, char* buffer, std::uint32_t& size) {
    return call(addrIN, __func__, &Adapter::getSASSmartStats, buffer, size);
}
Ret StorLibPlugin::setStatisticDataCollectionMode(const Addr& addrIN, bool on) {
    return call(addrIN, __func__, &Adapter::setStatisticDataCollectionMode, on);
}
Ret StorLibPlugin::resetStatisticsCounters(const Addr& addrIN) { return call(addrIN, __func__, &Adapter::resetStatisticsCounters); }
Ret StorLibPlugin::setFunctionalMode(const Addr& addrIN, EnumFunctionalMode mode) {
    return call(addrIN, __func__, &Adapter::setFunctionalMode, mode);
}
Ret StorLibPlugin::setConnectorFunctionalMode(const Addr& addrIN, std::uint32_t mask) {
    return call(addrIN, __func__, &Adapter::setConnectorFunctionalMode, mask);
}
Ret StorLibPlugin::updateVantixDeviceProperties(const Addr& addrIN) {
    return call(addrIN, __func__, &Adapter::updateVantixDeviceProperties);
}
Ret StorLibPlugin::uninitializeHardDriveSet(const Addr& addrIN, AddrCollection& drives) {
    return call(addrIN, __func__, &Adapter::uninitializeHardDriveSet, drives);
}
Ret StorLibPlugin::setDDRCachePreservation(const Addr& addrIN, bool on) {
    return call(addrIN, __func__, &Adapter::setDDRCachePreservation, on);
}
Ret StorLibPlugin::setGlobalPhysicalDevicesWriteCachePolicy(const Addr& addrIN, EnumGlobalPhysicalDevicesWriteCachePolicy policy) {
    return call(addrIN, __func__, &Adapter::setGlobalPhysicalDevicesWriteCachePolicy, policy);
}
Ret StorLibPlugin::setMonitorLogSeverityLevel(const Addr& addrIN, EnumHistoryBufferLogSevLevel level) {
    return call(addrIN, __func__, &Adapter::setMonitorLogSeverityLevel, level);
}
Ret StorLibPlugin::setGlobalMaxSASPhyLinkRate(const Addr& addrIN, EnumGlobalMaxSASPhyLinkRate rate) {
    return call(addrIN, __func__, &Adapter::setGlobalMaxSASPhyLinkRate, rate);
}
Ret StorLibPlugin::getErrorTunableParam(const Addr& addrIN, EnumErrorTunableProfile profile, ERROR_TUNABLE_PARAM_STRUCT* params) {
    return call(addrIN, __func__, &Adapter::getErrorTunableParam, profile, params);
}
Ret StorLibPlugin::setErrorTunableParam(const Addr& addrIN, ERROR_TUNABLE_PARAM_STRUCT* params) {
    return call(addrIN, __func__, &Adapter::setErrorTunableParam, params);
}
Ret StorLibPlugin::setErrorTunableProfile(const Addr& addrIN, EnumErrorTunableProfile profile) {
    return call(addrIN, __func__, &Adapter::setErrorTunableProfile, profile);
}
Ret StorLibPlugin::runDiagnosticTest(const Addr& addrIN, EnumHardwareType hardware, EnumHardwareDiagSubTask subTask,
                                     void (*callback)(HARDWARE_DIAG_STATUS_STRUCT*)) {
    return call(addrIN, __func__, &Adapter::runDiagnosticTest, hardware, subTask, callback);
}
Ret StorLibPlugin::setPbsiConfiguration(const Addr& addrIN, _PBSI_REQ_RESP_STRUCT& request) {
    return call(addrIN, __func__, &Adapter::setPbsiConfiguration, request);
}
Ret StorLibPlugin::getPbsiConfiguration(const Addr& addrIN, _PBSI_REQ_RESP_STRUCT& request) {
    return call(addrIN, __func__, &Adapter::getPbsiConfiguration, request);
}
