// The operations of the library object, each a line: which class of object it takes and what it calls there.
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

// A new array with the text takes the place of the one that the pointer holds.
void handOver(char** to, const std::string& text) {
    char* copy = new char[text.size() + 4]{};
    text.copy(copy, text.size());
    delete[] * to;
    *to = copy;
}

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

Ret StorLibPlugin::createLogicalDrive(const Addr& addrIN, const LogicalDriveSpec& spec, bool exposeToOs) {
    return run(addrIN, "StorLib::createLogicalDrive()", [&](Adapter& o) { return o.createLogicalDrive(spec, exposeToOs); });
}

Ret StorLibPlugin::getEvents(const Addr& addrIN, std::uint32_t start, char** xmlINOUT) {
    return run(addrIN, "StorLib::getEvents(char**)", [&](Adapter& o) {
        if (!xmlINOUT) badParam("xmlINOUT == NULL", 0);
        std::string text;
        const Ret result = o.getEvents(start, text);
        handOver(xmlINOUT, text); // a failure may come behind events that were read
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

Ret StorLibPlugin::setControllerConfiguration(const Addr& addrIN, EnumConfigurationSource, const Buffer& configuration) {
    return run(addrIN, "StorLib::setControllerConfiguration()", [&](Adapter& o) { return o.setConfiguration(configuration); });
}

Ret StorLibPlugin::getControllerConfiguration(const Addr& addrIN, Buffer& configuration) {
    return run(addrIN, "StorLib::getControllerConfiguration()", [&](Adapter& o) { return o.getConfiguration(configuration); });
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

Ret StorLibPlugin::clearControllerLog(const Addr& addrIN, EnumLogTypeRequest type, std::uint32_t channel, std::uint32_t device,
                                      EnumDeviceLogErrorCounter counter) {
    return run(addrIN, "StorLib::clearControllerLog()", [&](Adapter& o) { return o.clearControllerLog(type, channel, device, counter); });
}

Ret StorLibPlugin::getControllerInternalLogInfo(const Addr& addrIN, std::uint32_t log, std::int32_t* size, std::int32_t* type, char* name,
                                                unsigned char* scratch, std::uint32_t length) {
    return run(addrIN, "StorLib::getControllerLog(char *)",
               [&](Adapter& o) { return o.getControllerInternalLogInfo(log, size, type, name, scratch, length); });
}

Ret StorLibPlugin::getControllerInternalLogData(const Addr& addrIN, std::uint32_t log, unsigned char* data, std::uint32_t length) {
    return run(addrIN, "StorLib::getControllerLog(char *)", [&](Adapter& o) { return o.getControllerInternalLogData(log, data, length); });
}

Ret StorLibPlugin::setDataScrubActive(const Addr& addrIN, bool on) {
    return run(addrIN, "StorLib::setDataScrubActive()", [&](Adapter& o) { return o.setDataScrubActive(on); });
}

Ret StorLibPlugin::setDataScrubRate(const Addr& addrIN, EnumPriorityLevel priority) {
    return run(addrIN, "StorLib::setDataScrubRate()", [&](Adapter& o) { return o.setDataScrubRate(priority); });
}

Ret StorLibPlugin::setDataScrubRate(const Addr& addrIN, std::uint32_t days) {
    return run(addrIN, "StorLib::setDataScrubRate()", [&](Adapter& o) { return o.setDataScrubRate(days); });
}

Ret StorLibPlugin::pauseResumeIO(const Addr& addrIN, std::uint32_t seconds) {
    return run(addrIN, "StorLib::pauseResumeIO()", [&](Adapter& o) { return o.pauseResumeIO(seconds); });
}

Ret StorLibPlugin::upgradeControllerFirmware(const Addr& addrIN, const char* fileName, bool, bool oneShot) {
    return run(addrIN, "StorLib::upgradeControllerFirmware()",
               [&](Adapter& o) { return o.upgradeControllerFirmware(fileName, false, oneShot); });
}

Ret StorLibPlugin::upgradeSASDriveMicrocode(const Addr& addrIN, const char* file, std::uint32_t chunkSize, unsigned char mode) {
    return run(addrIN, "StorLib::upgradeSASDriveMicrocode()",
               [&](HardDrive& o) { return o.upgradeSASDriveFirmware(file, chunkSize, mode); });
}

Ret StorLibPlugin::upgradeSATADriveMicrocode(const Addr& addrIN, const char* file, std::uint32_t chunkSize, unsigned char mode) {
    return run(addrIN, "StorLib::upgradeSASDriveMicrocode()",
               [&](HardDrive& o) { return o.upgradeSATADriveFirmware(file, chunkSize, mode); });
}

Ret StorLibPlugin::upgradeSES2EnclosureFirmware(const Addr& addrIN, const char* file, EnumSES2EnclosureUpgradeType type,
                                                std::uint32_t chunkSize, unsigned char mode) {
    return run(addrIN, "StorLib::upgradeSES2EnclosureFirmware()",
               [&](SES2EnclosureDevice& o) { return o.upgradeSES2EnclosureFirmware(file, type, chunkSize, mode); });
}

Ret StorLibPlugin::isControllerPaused(const Addr& addrIN, bool& paused) {
    return run(addrIN, "StorLib::isControllerPaused()", [&](Adapter& o) { return o.isPaused(paused); });
}

Ret StorLibPlugin::setAutoFailover(const Addr& addrIN, bool on) {
    return run(addrIN, "StorLib::setAutoFailover()", [&](Adapter& o) { return o.setAutoFailoverEnabled(on); });
}

Ret StorLibPlugin::resetController(const Addr& addrIN) {
    return run(addrIN, "StorLib::resetController()", [&](Adapter& o) { return o.resetController(); });
}

Ret StorLibPlugin::setControllerPhysicalDriveCache(const Addr& addrIN, EnumHardDriveCacheMode sata, EnumHardDriveCacheMode sas) {
    return run(addrIN, "StorLib::setControllerPhysicalDriveCache()", [&](Adapter& o) { return o.setPhysicalDriveCache(sata, sas); });
}

Ret StorLibPlugin::setDefaultLDTaskPriority(const Addr& addrIN, EnumPriorityLevel priority, bool applyToRunning) {
    return run(addrIN, "StorLib::setDefaultLDTaskPriority()",
               [&](Adapter& o) { return o.setDefaultLDTaskPriority(priority, applyToRunning); });
}

Ret StorLibPlugin::setPerformanceMode(const Addr& addrIN, EnumPerformanceMode mode) {
    return run(addrIN, "StorLib::setPerformanceMode()", [&](Adapter& o) { return o.setPerformanceMode(mode); });
}

Ret StorLibPlugin::setPMControllerStayAwakePeriod(const Addr& addrIN, std::uint32_t start, std::uint32_t end, std::uint32_t mainSwitch,
                                                  unsigned char days) {
    return run(addrIN, "StorLib::setPMControllerStayAwakePeriod()",
               [&](Adapter& o) { return o.setPMStayAwakePeriod(start, end, mainSwitch, days); });
}

Ret StorLibPlugin::setPMControllerSpinupLimits(const Addr& addrIN, std::uint32_t internal, std::uint32_t external) {
    return run(addrIN, "StorLib::setPMControllerSpinupLimits()", [&](Adapter& o) { return o.setPMSpinupLimits(internal, external); });
}

Ret StorLibPlugin::enableTesselCoherencyCheck(const Addr& addrIN, bool on) {
    return run(addrIN, "StorLib::enableTesselCoherencyCheck()", [&](Adapter& o) { return o.setTesselBgCheck(on); });
}

Ret StorLibPlugin::startTesselCoherencyCheck(const Addr& addrIN) {
    return run(addrIN, "StorLib::startTesselCoherencyCheck()", [&](Adapter& o) { return o.StartTesselCoherencyCheck(); });
}

Ret StorLibPlugin::clearControllerNvsRam(const Addr& addrIN) {
    return run(addrIN, "StorLib::clearControllerNvsRam()", [&](Adapter& o) { return o.clearNvsRam(); });
}

Ret StorLibPlugin::GetPerfModeParameters(const Addr& addrIN, EnumPerformanceMode mode, PERF_MODE_PARAMS& params) {
    return run(addrIN, "StorLib::GetPerfModeParameters()", [&](Adapter& o) { return o.GetPerfModeParameters(mode, params); });
}

Ret StorLibPlugin::SetPerfModeParameters(const Addr& addrIN, EnumPerformanceMode mode, PERF_MODE_PARAMS& params) {
    return run(addrIN, "StorLib::SetPerfModeParameters()", [&](Adapter& o) { return o.SetPerfModeParameters(mode, params); });
}

Ret StorLibPlugin::setLogicalDriveName(const Addr& addrIN, const char* name) {
    return run(addrIN, "StorLib::setLogicalDriveName()", [&](LogicalDrive& o) { return o.setName(name); });
}

Ret StorLibPlugin::setLogicalDriveCache(const Addr& addrIN, EnumLogicalDriveCacheMode read, EnumLogicalDriveCacheMode write) {
    return run(addrIN, "StorLib::setLogicalDriveCache()", [&](LogicalDrive& o) { return o.setCache(read, write); });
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

Ret StorLibPlugin::setPhysicalDriveCache(const Addr& addrIN, EnumHardDriveCacheMode mode) {
    return run(addrIN, "StorLib::setPhysicalDriveCache()", [&](HardDrive& o) { return o.setWriteCacheEnable(mode == driveWriteBack); });
}

Ret StorLibPlugin::synchronizeLogicalDrive(const Addr& addrIN, bool synchronize) {
    return run(addrIN, "StorLib::synchronizeLogicalDrive()", [&](LogicalDrive& o) { return synchronize ? o.synchronize() : o.verify(); });
}

Ret StorLibPlugin::initializeLogicalDrive(const Addr& addrIN, EnumInitMethod method, EnumPriorityLevel priority) {
    return run(addrIN, "StorLib::initializeLogicalDrive()", [&](LogicalDrive& o) { return o.initializeLogicalDrive(method, priority); });
}

Ret StorLibPlugin::deleteLogicalDrive(const Addr& addrIN) {
    return run(addrIN, "StorLib::deleteLogicalDrive()", [&](LogicalDrive& o) { return o.deleteLogicalDrive(); });
}

Ret StorLibPlugin::deleteMultipleLogicalDrives(const Addr& addrIN, std::vector<std::uint32_t>& ids, EnumDeleteAllLDForceOption forceOption,
                                               bool deleteAll) {
    return run(addrIN, "StorLib::deleteMultipleLogicalDrives()",
               [&](Adapter& o) { return o.deleteMultipleLogicalDrives(ids, forceOption, deleteAll); });
}

Ret StorLibPlugin::deleteArray(const Addr& addrIN) {
    return run(addrIN, "StorLib::deleteArray()", [](Array&) { return Ret(); });
}

Ret StorLibPlugin::setStripeSize(const Addr& addrIN, EnumStripeSize size) {
    return run(addrIN, "StorLib::setStripeSize()", [&](LogicalDrive& o) { return o.setStripeSize(size); });
}

Ret StorLibPlugin::increaseLogicalDriveSize(const Addr& addrIN, const std::vector<ChunkSpec>& chunks, EnumPriorityLevel priority) {
    return run(addrIN, "StorLib::increaseLogicalDriveSize()", [&](LogicalDrive& o) { return o.increaseSize(chunks, priority); });
}

Ret StorLibPlugin::modifyLogicalDrive(const Addr& addrIN, const LogicalDriveSpec& spec) {
    return run(addrIN, "StorLib::modifyLogicalDrive()", [&](LogicalDrive& o) { return o.modify(spec); });
}

Ret StorLibPlugin::setLogicalDriveBootable(const Addr& addrIN, bool on) {
    return run(addrIN, "StorLib::setLogicalDriveBootable()", [&](LogicalDrive& o) { return o.setBootable(on); });
}

Ret StorLibPlugin::setLogicalDriveState(const Addr& addrIN, EnumLogicalDeviceState state, EnumLogicalDeviceFOCmd command,
                                        std::uint32_t argument) {
    return run(addrIN, "StorLib::setLogicalDriveState()", [&](LogicalDrive& o) { return o.setState(state, command, argument); });
}

Ret StorLibPlugin::setPMLogicalDriveEnabled(const Addr& addrIN, bool on) {
    return run(addrIN, "StorLib::setPMLogicalDriveEnabled()", [&](LogicalDrive& o) { return o.setPMEnabled(on); });
}

Ret StorLibPlugin::setPMLogicalDriveTimers(const Addr& addrIN, std::uint32_t standby, std::uint32_t off, std::uint32_t verify) {
    return run(addrIN, "StorLib::setPMLogicalDriveTimers()", [&](LogicalDrive& o) { return o.setPMTimers(standby, off, verify); });
}

Ret StorLibPlugin::createJBOD(const Addr& addrIN) {
    return run(addrIN, "StorLib::createJBOD()", [&](HardDrive& o) { return o.createJBOD(); });
}

Ret StorLibPlugin::deleteJBOD(const Addr& addrIN) {
    return run(addrIN, "StorLib::deleteJBOD()", [&](HardDrive& o) { return o.deleteJBOD(); });
}

Ret StorLibPlugin::setDeviceState(const Addr& addrIN, EnumPhysicalDeviceState state) {
    return run(addrIN, "StorLib::setDeviceState()", [&](PhysicalDevice& o) { return o.setState(state); });
}

Ret StorLibPlugin::createGlobalHotSpare(const Addr& addrIN) {
    return run(addrIN, "StorLib::createGlobalHotSpare()", [&](HardDrive& o) { return o.createGlobalHotSpare(); });
}

Ret StorLibPlugin::createAssignedHotSpare(const Addr& addrIN, const AddrCollection& logicalDrives) {
    return run(addrIN, "StorLib::createAssignedHotSpare()", [&](HardDrive& o) { return o.createDedicatedHotSpare(logicalDrives); });
}

Ret StorLibPlugin::deleteHotSpare(const Addr& addrIN) {
    return run(addrIN, "StorLib::deleteHotSpare()", [&](HardDrive& o) { return o.deleteHotSpare(); });
}

Ret StorLibPlugin::deleteAssignedHotSpare(const Addr& addrIN, const AddrCollection& logicalDrives) {
    return run(addrIN, "StorLib::deleteAssignedHotSpare()", [&](HardDrive& o) { return o.deleteAssignedHotSpare(logicalDrives); });
}

Ret StorLibPlugin::identifyDevice(const Addr& addrIN, EnumIdentifyOption option) {
    const bool on = option == identifyBlink;
    return run(
        addrIN, "StorLib::identifyDevice()", [&](PhysicalDevice& o) { return o.identifyDevice(on); },
        [&](LogicalDrive& o) { return o.identifyDevice(on); }, [&](Channel& o) { return o.identifyDevice(on); });
}

Ret StorLibPlugin::initializeHardDrive(const Addr& addrIN) {
    return run(addrIN, "StorLib::initializeHardDrive()", [&](HardDrive& o) { return o.initializeHardDrive(); });
}

Ret StorLibPlugin::initializeHardDriveSet(const Addr& addrIN, AddrCollection& drives, bool all) {
    return run(addrIN, "StorLib::initializeHardDriveSet()", [&](Adapter& o) { return o.initializeHardDriveSet(drives, all); });
}

Ret StorLibPlugin::protectHardDriveSet(const Addr& addrIN, AddrCollection& drives, bool all, bool protect) {
    return run(addrIN, "StorLib::protectHardDriveSet()", [&](Adapter& o) { return o.protectHardDriveSet(drives, all, protect); });
}

Ret StorLibPlugin::scsiPassThruCommand(const Addr& addrIN, SCSICommand& command) {
    return run(addrIN, "StorLib::scsiPassThruCommand()", [&](PhysicalDevice& o) { return o.scsiPassThruCommand(command); });
}

Ret StorLibPlugin::downHardDrive(const Addr& addrIN, bool down) {
    return run(addrIN, "StorLib::downHardDrive()", [&](HardDrive& o) { return o.downHardDrive(down); });
}

Ret StorLibPlugin::syncRescan(const Addr& addrIN) {
    return run(addrIN, "StorLib::syncRescan()", [&](Adapter& o) { return o.scanForDrives(false); });
}

Ret StorLibPlugin::asyncRescan(const Addr& addrIN) {
    return run(addrIN, "StorLib::asyncRescan()", [&](Adapter& o) { return o.scanForDrives(true); });
}

Ret StorLibPlugin::getTasks(const Addr& addrIN, char** pXmlOUT) {
    return guarded("StorLib::getTasks(char**)", [&] {
        if (!pXmlOUT) badParam("pXmlOUT==NULL", 0);
        ProgressCollection tasks;
        char* text = nullptr;
        XMLWriter writer(&text);
        writer.writeRawString("<ProgressCollection>\n");
        const Ret result = getTasks(addrIN, tasks);
        if (result.getReturn() == retSuccess) tasks.writeTo(&writer);
        writer.writeRawString("\n</ProgressCollection>");
        handOver(pXmlOUT, text);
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

Ret StorLibPlugin::abortTask(const Addr& addrIN, std::uint32_t taskID) {
    return run(addrIN, "StorLib::abortTask()", [&](Adapter& o) { return o.abortTask(taskID); });
}

Ret StorLibPlugin::testAllSpares(const Addr& addrIN) {
    return run(addrIN, "StorLib::testAllSpares()", [&](Adapter& o) { return o.testAllSpares(); });
}

Ret StorLibPlugin::setCopyBack(const Addr& addrIN, bool on) {
    return run(addrIN, "StorLib::setCopyBack()", [&](Adapter& o) { return o.setCopyBack(on); });
}

Ret StorLibPlugin::setTesselWrite(const Addr& addrIN, bool on) {
    return run(addrIN, "StorLib::setTesselWrite()", [&](Adapter& o) { return o.setTesselWrite(on); });
}

Ret StorLibPlugin::startDiskDiagnostic(const Addr& addrIN, EnumDiskDiagType type) {
    return run(addrIN, "StorLib::startDiskDiagnostic()", [&](HardDrive& o) { return o.startDiskDiagnostic(type); });
}

Ret StorLibPlugin::abortDiskDiagnostic(const Addr& addrIN) {
    return run(addrIN, "StorLib::abortDiskDiagnostic()", [&](HardDrive& o) { return o.abortDiskDiagnostic(); });
}

Ret StorLibPlugin::getDiskDiagnosticProgress(const Addr& addrIN, DISK_DIAGNOSTIC_STATE& state) {
    return run(addrIN, "StorLib::getDiskDiagnosticProgress()", [&](HardDrive& o) { return o.getDiskDiagnosticProgress(state); });
}

Ret StorLibPlugin::getDiskDiagnosticResults(const Addr& addrIN, DISK_DIAGNOSTIC_STATE& state) {
    return run(addrIN, "StorLib::getDiskDiagnosticResults()", [&](HardDrive& o) { return o.getDiskDiagnosticResults(state); });
}

Ret StorLibPlugin::startControllerDiagnostic(const Addr& addrIN, EnumAdapterDiagType type) {
    return run(addrIN, "StorLib::startControllerDiagnostic()", [&](Adapter& o) { return o.startControllerDiagnostic(type); });
}

Ret StorLibPlugin::startBatteryCalibration(const Addr& addrIN) {
    return run(addrIN, "StorLib::startBatteryCalibration()", [&](Adapter& o) { return o.startBatteryCalibration(); });
}

Ret StorLibPlugin::startHardDriveTask(const Addr& addrIN, EnumHardDriveTask task) {
    return run(addrIN, "StorLib::startHardDriveTask()", [&](HardDrive& o) { return o.startTask(task, nullptr); });
}

Ret StorLibPlugin::clearPPITable(const Addr& addrIN) {
    return run(addrIN, "StorLib::clearPPITable()", [&](Adapter& o) { return o.clearPPITable(); });
}

Ret StorLibPlugin::setSesControlBytes(const Addr& addrIN, unsigned char b0, unsigned char b1, unsigned char b2, unsigned char b3) {
    return run(
        addrIN, "StorLib::setSesControlBytes()", [&](SES2EnclosureDevice& o) { return o.setControlBytes(b0, b1, b2, b3); },
        [&](SESElement& o) { return o.setControlBytes(b0, b1, b2, b3); });
}

Ret StorLibPlugin::addDriveToTesselPool(const Addr& addrIN, AddrCollection& drives) {
    return run(addrIN, "StorLib::addDriveToTesselPool()", [&](Adapter& o) { return o.addDriveToTesselPool(drives); });
}

Ret StorLibPlugin::removeDriveFromTesselPool(const Addr& addrIN, AddrCollection& drives) {
    return run(addrIN, "StorLib::removeDriveFromTesselPool()", [&](Adapter& o) { return o.removeDriveFromTesselPool(drives); });
}

Ret StorLibPlugin::clearTesselPool(const Addr& addrIN) {
    return run(addrIN, "StorLib::clearTesselPool()", [&](Adapter& o) { return o.clearTesselPool(); });
}

Ret StorLibPlugin::isTesselHasDirtyData(const Addr& addrIN) {
    return run(
        addrIN, "StorLib::isTesselHasDirtyData()", [&](Adapter& o) { return o.isTesselHasDirtyData(); },
        [&](LogicalDrive& o) { return o.isTesselHasDirtyData(); });
}

Ret StorLibPlugin::setTesselPreferredCache(const Addr& addrIN, EnumTesselPreferredSetting setting) {
    return run(addrIN, "StorLib::setTesselPreferredCache()", [&](LogicalDrive& o) { return o.setTesselPreferredCache(setting); });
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

Ret StorLibPlugin::getTesselContainerList(const Addr& addrIN, std::int32_t* list, std::int32_t* count) {
    return run(addrIN, "StorLib::getTesselContainerList()", [&](Adapter& o) { return o.getTesselContainerList(list, count); });
}

Ret StorLibPlugin::setTesselFlushAndFetchRate(const Addr& addrIN, std::uint32_t rate) {
    return run(addrIN, "StorLib::setTesselFlushAndFetchRate()", [&](Adapter& o) { return o.setTesselFlushAndFetchRate(rate); });
}

Ret StorLibPlugin::setDirtyPageThresholdValue(const Addr& addrIN, std::uint32_t threshold) {
    return run(addrIN, "StorLib::setDirtyPageThresholdValue()", [&](Adapter& o) { return o.setDirtyPageThresholdValue(threshold); });
}

Ret StorLibPlugin::setTesselRWFactor(const Addr& addrIN, std::uint32_t read, std::uint32_t write) {
    return run(addrIN, "StorLib::setTesselRWFactor()", [&](Adapter& o) { return o.setTesselRWFactor(read, write); });
}

Ret StorLibPlugin::setSataNCQ(const Addr& addrIN, bool on) {
    return run(addrIN, "StorLib::setSataNCQ()", [&](Adapter& o) { return o.setSataNCQ(on); });
}

Ret StorLibPlugin::containerSwapDrives(const Addr& addrIN) {
    return run(addrIN, "StorLib::containerSwapDrives()", [&](LogicalDrive& o) { return o.containerSwapDrives(); });
}

Ret StorLibPlugin::getSmartStats(const Addr& addrIN, char* buffer, std::uint32_t& size) {
    return run(addrIN, "StorLib::getSmartStats()", [&](Adapter& o) { return o.getSmartStats(buffer, size); });
}

Ret StorLibPlugin::getSASSmartStats(const Addr& addrIN, char* buffer, std::uint32_t& size) {
    return run(addrIN, "StorLib::getSASSmartStats()", [&](Adapter& o) { return o.getSASSmartStats(buffer, size); });
}

Ret StorLibPlugin::getControllerStats(const Addr& addrIN, char*) { // a buffer without a size
    return run(addrIN, "StorLib::getControllerStats()", [](QorAdapter&) { return Ret(retNotSupported); });
}

Ret StorLibPlugin::setStatisticDataCollectionMode(const Addr& addrIN, bool on) {
    return run(addrIN, "StorLib::setStatisticDataCollectionMode()", [&](Adapter& o) { return o.setStatisticDataCollectionMode(on); });
}

Ret StorLibPlugin::configureATAPassword(const Addr& addrIN, const char* password, bool set) {
    return run(addrIN, "StorLib::configureATAPassword()",
               [&](HardDrive& o) { return set ? o.setATASecurePassword(password) : o.clearATASecurePassword(password); });
}

Ret StorLibPlugin::resetStatisticsCounters(const Addr& addrIN) {
    return run(addrIN, "StorLib::resetStatisticsCounters()", [&](Adapter& o) { return o.resetStatisticsCounters(); });
}

Ret StorLibPlugin::setFunctionalMode(const Addr& addrIN, EnumFunctionalMode mode) {
    return run(addrIN, "StorLib::setFunctionalMode()", [&](Adapter& o) { return o.setFunctionalMode(mode); });
}

Ret StorLibPlugin::setConnectorFunctionalMode(const Addr& addrIN, std::uint32_t mask) {
    return run(addrIN, "StorLib::setConnectorFunctionalMode()", [&](Adapter& o) { return o.setConnectorFunctionalMode(mask); });
}

Ret StorLibPlugin::updateVantixDeviceProperties(const Addr& addrIN) {
    return run(addrIN, "StorLib::updateVantixDeviceProperties()", [&](Adapter& o) { return o.updateVantixDeviceProperties(); });
}

Ret StorLibPlugin::uninitializeHardDriveSet(const Addr& addrIN, AddrCollection& drives) {
    return run(addrIN, "StorLib::uninitializeHardDriveSet()", [&](Adapter& o) { return o.uninitializeHardDriveSet(drives); });
}

Ret StorLibPlugin::setDDRCachePreservation(const Addr& addrIN, bool on) {
    return run(addrIN, "StorLib::setDDRCachePreservation()", [&](Adapter& o) { return o.setDDRCachePreservation(on); });
}

Ret StorLibPlugin::setGlobalPhysicalDevicesWriteCachePolicy(const Addr& addrIN, EnumGlobalPhysicalDevicesWriteCachePolicy policy) {
    return run(addrIN, "StorLib::setGlobalPhysicalDevicesWriteCachePolicy()",
               [&](Adapter& o) { return o.setGlobalPhysicalDevicesWriteCachePolicy(policy); });
}

Ret StorLibPlugin::setMonitorLogSeverityLevel(const Addr& addrIN, EnumHistoryBufferLogSevLevel level) {
    return run(addrIN, "StorLib::setMonitorLogSeverityLevel()", [&](Adapter& o) { return o.setMonitorLogSeverityLevel(level); });
}

Ret StorLibPlugin::setGlobalMaxSASPhyLinkRate(const Addr& addrIN, EnumGlobalMaxSASPhyLinkRate rate) {
    return run(addrIN, "StorLib::setGlobalMaxSASPhyLinkRate()", [&](Adapter& o) { return o.setGlobalMaxSASPhyLinkRate(rate); });
}

Ret StorLibPlugin::getErrorTunableParam(const Addr& addrIN, EnumErrorTunableProfile profile, ERROR_TUNABLE_PARAM_STRUCT* params) {
    return run(addrIN, "StorLib::getErrorTunableParam()", [&](Adapter& o) { return o.getErrorTunableParam(profile, params); });
}

Ret StorLibPlugin::setErrorTunableParam(const Addr& addrIN, ERROR_TUNABLE_PARAM_STRUCT* params) {
    return run(addrIN, "StorLib::setErrorTunableParam()", [&](Adapter& o) { return o.setErrorTunableParam(params); });
}

Ret StorLibPlugin::setErrorTunableProfile(const Addr& addrIN, EnumErrorTunableProfile profile) {
    return run(addrIN, "StorLib::setErrorTunableProfile()", [&](Adapter& o) { return o.setErrorTunableProfile(profile); });
}

Ret StorLibPlugin::runDiagnosticTest(const Addr& addrIN, EnumHardwareType hardware, EnumHardwareDiagSubTask subTask,
                                     void (*callback)(HARDWARE_DIAG_STATUS_STRUCT*)) {
    return run(addrIN, "StorLib::runDiagnosticTest()", [&](Adapter& o) { return o.runDiagnosticTest(hardware, subTask, callback); });
}

Ret StorLibPlugin::setPbsiConfiguration(const Addr& addrIN, _PBSI_REQ_RESP_STRUCT& request) {
    return run(addrIN, "StorLib::setPbsiConfiguration()", [&](Adapter& o) { return o.setPbsiConfiguration(request); });
}

Ret StorLibPlugin::getPbsiConfiguration(const Addr& addrIN, _PBSI_REQ_RESP_STRUCT& request) {
    return run(addrIN, "StorLib::getPbsiConfiguration()", [&](Adapter& o) { return o.getPbsiConfiguration(request); });
}
