// A controller that is present. It is read when a snapshot is taken; its operations change the controller, and of the snapshot at most
// properties of their own object, as a firmware update does.
#pragma once

#include <cstdint>
#include <initializer_list>
#include <map>
#include <memory>
#include <optional>
#include <source_location>
#include <string>
#include <tuple>
#include <vector>

#include "Command/Qor/common/rir_types.h"
#include "RaidModel/Implementation/Qor/QorHandle.h"
#include "RaidModel/Implementation/Qor/QorLogicalDriveInfo.h"
#include "RaidModel/Interface/Adapter.h"

class ChunkSpec;
struct ReportElement;

class QorAdapter : public Adapter {
public:
    static constexpr ClassInfo kClass{"QorAdapter", "Controller", &Adapter::kClass};
    const ClassInfo& classInfo() const override { return kClass; }

    // A controller that could not be opened has no handle and shows what its enumeration record says.
    QorAdapter(std::uint32_t adapterID, const _tagRIR_ADAPTER_ENUM_INFO& record, std::shared_ptr<QorHandle> openHandle,
               EnumControllerStatus status);
    ~QorAdapter() override;

    bool isLive() const override { return true; }
    void describe(Attributes& visit) override;

    // What the enumeration tells of a controller: its driver's name for it, whether it answers, and a number, which not every one has.
    using Announcement = std::tuple<std::string, bool, std::uint32_t, std::uint32_t>;
    static Announcement announcementOf(const _tagRIR_ADAPTER_ENUM_INFO& record);
    const Announcement announced;

    // ---- Building (QorAdapterBuild.cpp, QorAdapterInfo.cpp) ----

    void buildChildren(Ret& result);                  // the first failure is left in the Ret; the rest is built all the same
    void takeOverSettings(const QorAdapter& earlier); // as they were known: the controller may refuse to tell them now
    void readInformation();                           // fields, limits and capabilities, as the firmware gives them now
    void updatePhysicalDeviceProperties();

    // What could not be read is missing from the tree, or has its default. Where something rests on that, `needsRead` asks for it.
    enum class Unread { other, logicalDrives, spares, preserved, mode, enclosures, count };
    void noteUnread(Unread what, const Ret& failure);
    // Every request of a snapshot passes through here. True: it succeeded. Else it is noted as unread, unless its status is one of the
    // harmless ones: those of a controller that has nothing to tell.
    bool ask(const char* call, RIR_STATUS status, std::initializer_list<RIR_STATUS> harmless = {}, Unread what = Unread::other,
             std::source_location where = std::source_location::current());
    // As a harmless status: all that say that the controller answered. Not every one knows every query.
    static constexpr RIR_STATUS anyRefusal{0};
    Ret getReadResult() const { return readResult; } // the first failure; not of enclosures, as little rests on what they tell
    Ret getReadResult(Unread what) const { return readResults[std::size_t(what)]; }
    bool lacksDrives() const { return isIncomplete; }     // else a drive or logical drive that is not in the tree is gone
    bool isUnread(const RIR_STORAGE_DEVICE& drive) const; // the controller has it, but did not tell of it
    bool isGlobalSpare(const HardDrive& drive);           // it may also be a dedicated one
    const std::optional<std::string>& getMountTable() const { return mountTable; } // of the host, when the tree was built
    Ret updateVantixDeviceProperties() override;
    Ret updateControllerSASPhyErrorLogInfo() override;
    Ret getExpanderCount() override;

    // ---- May it be taken, changed or erased? (QorAdapterGuards.cpp) ----

    // Each throws what speaks against it.
    void needsRead(Unread what) const;
    void needsAllLogicalDrives() const; // else used space looks free, and a member unused
    void needsAllWholes() const;        // else a part that the host may see looks like a logical drive of its own
    void needsAll() const;              // whatever there is to read
    void needsNoPreserved() const;      // no cached data of logical drives that are away
    void needsCleanTessel() const;      // no data in the SSD cache that are written nowhere else

    void needsIdleTessel(const LogicalDrive& cache) const; // it gets no such data and has none, unless it has failed for good
    void needsUnmounted(const LogicalDrive& drive) const;  // the host does not work with it; one that has failed serves nobody
    void needsWhole(const LogicalDrive& drive) const;      // no member of another one, and no form of one that is reconfigured
    void needsErasable(const LogicalDrive& drive) const;   // all that is on it may go
    void needsChangeable(const LogicalDrive& drive) const; // it may get another level, other members, sizes or stripes

    // What becomes of a drive: part of a logical drive or of the SSD cache; a spare; initialised, given back, failed or a JBOD; cleared.
    enum class Fate { member, spare, prepared, erased };
    void needsTakeable(const HardDrive& drive, Fate fate) const; // from the host, and from those that it is a spare for

    // ---- Logical drives (QorAdapterCreate.cpp) ----

    // On success the Ret's unsigned value is the number of the new logical drive.
    Ret createLogicalDrive(const LogicalDriveSpec& spec, bool exposeToOs) override;
    virtual Ret sortChunkSpecForHybridRAID(std::vector<ChunkSpec>& chunks);
    bool isSSD(const ChunkSpec& chunk);
    Ret deleteMultipleLogicalDrives(std::vector<std::uint32_t>& ids, EnumDeleteAllLDForceOption forceOption, bool deleteAll) override;

    // ---- Settings (QorAdapterSettings.cpp) ----

    Ret setAlarmState(EnumAlarmState state) override;
    Ret setCopyBack(bool on) override;
    Ret setAutoFailoverEnabled(bool on) override;
    Ret setDataScrubActive(bool on) override;
    Ret setDataScrubRate(EnumPriorityLevel priority) override;
    Ret setDataScrubRate(std::uint32_t days) override;
    Ret setPhysicalDriveCache(EnumHardDriveCacheMode sata, EnumHardDriveCacheMode sas) override;
    Ret setGlobalPhysicalDevicesWriteCachePolicy(EnumGlobalPhysicalDevicesWriteCachePolicy policy) override;
    Ret setGlobalMaxSASPhyLinkRate(EnumGlobalMaxSASPhyLinkRate rate) override;
    Ret setDefaultLDTaskPriority(EnumPriorityLevel priority, bool applyToRunning) override;
    Ret setPerformanceMode(EnumPerformanceMode mode) override;
    Ret setFunctionalMode(EnumFunctionalMode mode) override;
    Ret setConnectorFunctionalMode(std::uint32_t mask) override;
    Ret setSataNCQ(bool on) override;
    Ret setDDRCachePreservation(bool on) override;
    Ret setStatisticDataCollectionMode(bool on) override;
    Ret resetStatisticsCounters() override;
    Ret setMonitorLogSeverityLevel(EnumHistoryBufferLogSevLevel level) override;
    Ret setFairnessMode(EnumFairnessMode mode) override;
    Ret setFairnessParameters(FairnessParamDetails& weights) override;
    Ret setPMStayAwakePeriod(std::uint32_t start, std::uint32_t end, std::uint32_t mainSwitch, unsigned char days) override;
    Ret setPMSpinupLimits(std::uint32_t internal, std::uint32_t external) override;
    Ret invokeSetBiosParamsCommand(EnumSetBiosParamsCommand command, bool flag, std::int32_t value) override;
    Ret invokeSetBootDevice(const char* device8) override;
    Ret setPbsiConfiguration(_PBSI_REQ_RESP_STRUCT& request) override;
    Ret getPbsiConfiguration(_PBSI_REQ_RESP_STRUCT& request) override;
    Ret GetPerfModeParameters(EnumPerformanceMode mode, PERF_MODE_PARAMS& params) override;
    Ret SetPerfModeParameters(EnumPerformanceMode mode, PERF_MODE_PARAMS& params) override;
    Ret getErrorTunableParam(EnumErrorTunableProfile profile, ERROR_TUNABLE_PARAM_STRUCT* params) override;
    Ret setErrorTunableParam(ERROR_TUNABLE_PARAM_STRUCT* params) override;
    Ret setErrorTunableProfile(EnumErrorTunableProfile profile) override;

    // ---- Maintenance (QorAdapterMaintenance.cpp) ----

    Ret upgradeControllerFirmware(const char* fileName, bool, bool oneShot) override;
    Ret invokeCPLDCommand(EnumCpldCommand command, EnumUARTControlSubCommand subCommand) override;
    Ret smpPassThrough(unsigned char function, std::uint32_t expanderID, SMPCommand& command) override;
    Ret startControllerDiagnostic(EnumAdapterDiagType type) override;
    Ret startBatteryCalibration() override;
    Ret runDiagnosticTest(EnumHardwareType hardware, EnumHardwareDiagSubTask subTask, HardwareDiagCallback callback) override;
    Ret getPhyPCIDfeInfo(_DFE_RESP_STRUCT& response, std::uint32_t phy) override;
    Ret getPCISerdesInfo(_SERDES_REQ_RESP_STRUCT& request) override;
    Ret setPCISerdesInfo(_SERDES_REQ_RESP_STRUCT& request) override;
    Ret clearNvsRam() override;
    Ret clearPPITable() override;

    // ---- Tasks, input and output, sets of drives, SSD cache pool (QorAdapterDrives.cpp) ----

    Ret getProgress(Progress& progress) override;
    Ret getProgress(ProgressCollection& list) override;
    Ret abortTask(std::uint32_t taskID) override;
    Ret setTaskPriority(std::uint32_t taskID, EnumPriorityLevel priority) override;
    Ret scanForDrives(bool background) override;
    Ret pauseResumeIO(std::uint32_t seconds) override; // 0 resumes
    Ret isPaused(bool& paused) override;
    Ret resetController() override;
    Ret initializeHardDriveSet(AddrCollection& drives, bool all) override;
    Ret uninitializeHardDriveSet(AddrCollection& drives) override;
    Ret protectHardDriveSet(AddrCollection& drives, bool all, bool protect) override;
    Ret addDriveToTesselPool(AddrCollection& drives) override;
    Ret removeDriveFromTesselPool(AddrCollection& drives) override;
    Ret clearTesselPool() override;
    Ret isTesselHasDirtyData() override;
    Ret setTesselWrite(bool on) override;
    Ret setTesselWriteDisableAll() override;
    Ret setTesselBgCheck(bool on) override;
    Ret StartTesselCoherencyCheck() override;
    Ret getTesselContainerList(std::int32_t* list, std::int32_t* count) override;
    Ret getTesselMaxSize(std::uint64_t* size) override;
    Ret setTesselFlushAndFetchRate(std::uint32_t rate) override;
    Ret setDirtyPageThresholdValue(std::uint32_t threshold) override;
    Ret setTesselRWFactor(std::uint32_t read, std::uint32_t write) override;

    // ---- Logs (QorAdapterLogs.cpp), SMART documents (QorSmart.cpp) ----

    // The size is the room in the buffer, then the length of the text.
    Ret getControllerLog(EnumLogTypeRequest type, char* buffer, std::uint32_t& size, bool flag, std::uint32_t logicalDrive) override;
    Ret getControllerLog(EnumLogTypeRequest type, char* xml, std::uint32_t& xmlSize, char* csv, std::uint32_t& csvSize, bool flag) override;
    Ret clearControllerLog(EnumLogTypeRequest type, std::uint32_t channel, std::uint32_t device,
                           EnumDeviceLogErrorCounter counter) override;
    Ret getControllerInternalLogInfo(std::uint32_t log, std::int32_t* size, std::int32_t* type, char* name, unsigned char* scratch,
                                     std::uint32_t length) override;
    Ret getControllerInternalLogData(std::uint32_t log, unsigned char* data, std::uint32_t length) override;
    Ret getSmartStats(char* buffer, std::uint32_t& size) override;
    Ret getSASSmartStats(char* buffer, std::uint32_t& size) override;
    // The SATA document of the last getSmartStats; its size counts the terminating zero, 0 when there is none.
    std::uint32_t getCachedSmartStatXmlSize() const;
    const std::string& getSmartReport() const { return cachedSmartStats; }
    ReportElement reportRoot(const char* name, std::optional<EnumLogTypeRequest> type) const;

    // ---- Events (QorAdapterEvents.cpp) ----

    // A success with the API status RIR_STS_EVENTS_LOST: some events never came, so only a new snapshot tells what is.

    using Adapter::getEvents;
    Ret getEvents(std::string& text) override;
    Ret getEvents(std::uint32_t start, std::string& text) override;
    Ret getEvents(StorEventCollection& events) override;
    Ret getEvents(std::uint32_t start, StorEventCollection& events) override;

    // ---- What it knows ----

    std::int32_t getLimit(Limit limit) const override;
    std::uint32_t getCacheMemory() const override { return info.cacheMemory; }         // bytes
    std::uint32_t getInstalledMemory() const override { return info.installedMemory; } // bytes

    void* getAdapterHandle() const { return handle ? handle->get() : nullptr; } // for reading
    const std::shared_ptr<QorHandle>& getHandle() const { return handle; }
    const char* getAdapterName() const { return adapterName.c_str(); } // by which it is opened
    const RIR_GENERAL_INFO2* getRirInfo() const { return &info; }
    Raid6Options getRaid6Options() const { return raid6Options; }
    QorLogicalDriveInfo* getLogicalInfoByContainerNum(std::uint32_t container) const; // null: none
    std::map<std::string, std::string> getVendorNameMap() const { return {}; }        // vendor by model
    const char* getVpdFruPn() const { return fruPartNumber.c_str(); }
    std::uint32_t getStagedBuildNum() const { return stagedBuildNum; } // of firmware in flash that does not run yet; 0: none

    std::uint32_t getMaxConfiguredDrives() const { return maxConfiguredDrives; }
    std::uint32_t getMaxDedicatedSparesPerLogicalDrive() const { return maxDedicatedSparesPerLogicalDrive; }
    std::uint32_t getMaxLogicalDriveMembers() const { return maxLogicalDriveMembers; }
    std::uint32_t getMaxRaid0Members() const { return maxRaid0Members; }
    std::uint32_t getMaxRaid1EMembers() const { return maxRaid1EMembers; }
    std::uint32_t getMaxRaid5Members() const { return maxRaid5Members; }
    std::uint32_t getMaxRaid5EEMembers() const { return maxRaid5EEMembers; }
    std::uint32_t getMaxRaid6Members() const { return maxRaid6Members; }
    std::uint32_t getMaxRaidVolumeMembers() const { return maxRaidVolumeMembers; }
    std::uint32_t getMaxSpannedVolumeMembers() const { return maxSpannedVolumeMembers; }

    std::uint32_t rirOemId = 0;
    std::uint32_t rirSupportedOptions2 = 0;
    std::uint32_t pmFlags = 0; // bit 0 power management, 1 the driver supports it, 2 the stay-awake period is on
    std::uint32_t maxRaid10Members = 0;

    // ---- Nothing in the system calls this ----

    void getCachedSmartStatXml(char* buffer) const;

private:
    void setTypeText(const wchar_t* text);
    void readIdentity();
    void readLimits();
    void askState();

    void noteUnreadRecords();
    void buildContainerRecords();
    bool buildDevices(); // false: there may be more
    void buildPhysAndConnectors();
    void numberEnclosures();
    void buildLogicalDrives();
    void assignSpares();
    void buildPreserved();
    void summarise();
    std::vector<RIR_STORAGE_DEVICE> sparesOf(const tag_RIR_CONTAINER* container); // null: the global ones

    // One setting that is a property of the controller. `check` throws what speaks against the values.
    struct Setting {
        const char* scope;
        unsigned property;
        std::initializer_list<FeatureEnum> capabilities; // one of them is needed
        bool notSupported = false;                       // the result without one is -1, else the controller API's status
    };
    template <class Check>
    Ret change(const Setting& setting, std::initializer_list<std::uint32_t> values, Check&& check);
    Ret change(const Setting& setting, std::initializer_list<std::uint32_t> values);
    void needs(FeatureEnum capability) const; // throws the controller API's "not supported" without it
    void needsTessel3() const;

    ReportElement eventElement(const tag_RIR_EVENT& event, std::uint32_t time) const; // time 0: now
    ReportElement logDocument(EnumLogTypeRequest type, std::uint32_t logicalDrive) const;
    void addDriveErrors(ReportElement& root) const;
    void addDeadDrives(ReportElement& root) const;
    void addStoredEvents(ReportElement& root) const;
    void addStatistics(ReportElement& root, EnumLogTypeRequest type, std::uint32_t logicalDrive) const;
    void saveMonitorLog(ReportElement& root) const;
    std::string smartDocument(const char* rootName, std::int32_t interface);

    Ret changeDrives(AddrCollection& drives, bool uninitialise);
    Ret changePool(AddrCollection& drives, bool add);
    RIR_TASK_DESCRIPTOR taskOf(std::uint32_t taskID) const; // throws when it does not run

    Ret readResult;
    std::array<Ret, std::size_t(Unread::count)> readResults;
    bool isIncomplete = false, hasOldRecords = false;
    std::string adapterName;
    std::shared_ptr<QorHandle> handle;
    RIR_GENERAL_INFO2 info{};
    Raid6Options raid6Options{};
    std::vector<std::unique_ptr<QorLogicalDriveInfo>> containerRecords; // logical drives below point to them
    std::vector<RIR_STORAGE_DEVICE> globalSpares;
    std::optional<std::string> mountTable;
    std::uint32_t maxConfiguredDrives = 0, maxDedicatedSparesPerLogicalDrive = 0, maxLogicalDriveMembers = 0, maxRaid0Members = 0,
                  maxRaid1EMembers = 0, maxRaid5Members = 0, maxRaid5EEMembers = 0, maxRaid6Members = 0, maxRaidVolumeMembers = 0,
                  maxSpannedVolumeMembers = 0;
    std::string fruPartNumber;
    std::uint32_t stagedBuildNum = 0;
    std::string cachedSmartStats;
};
