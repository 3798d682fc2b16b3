// A logical drive of a controller, built from the controller's container records.
#pragma once

#include <cstdint>
#include <vector>

#include "Command/Qor/common/rir_types.h"
#include "RaidModel/Implementation/Qor/QorLogicalDriveInfo.h"
#include "RaidModel/Interface/LogicalDrive.h"

class QorAdapter;

class QorBasicLogicalDrive : public BasicLogicalDrive {
public:
    static constexpr ClassInfo kClass{"QorBasicLogicalDrive", "LogicalDrive", &BasicLogicalDrive::kClass};
    const ClassInfo& classInfo() const override { return kClass; }
    bool isLive() const override { return true; }

    // The controller has its drives and all container records by now.
    QorBasicLogicalDrive(QorLogicalDriveInfo* record, QorAdapter* adapter, std::uint32_t id, EnumRaidLevel raidLevel,
                         std::uint64_t dataSpace, std::uint64_t paritySpace, EnumLogicalDeviceState state, bool blockedAccess);
    QorBasicLogicalDrive(QorAdapter* adapter, QorBasicLogicalDrive* other, QorLogicalDriveInfo* record);
    ~QorBasicLogicalDrive() override;

    void describe(Attributes& visit) override;

    EnumLogicalDriveCacheMode getReadCacheMode() const override { return readCacheSetting; }
    void getSecondLevelVectorInfo(std::vector<QorLogicalDriveInfo*>& out) override { out = memberRecords; }
    bool hasFailed() const override;
    bool isStateKnown() const; // else it may have failed, or only look so

    Ret synchronize() override;
    Ret verify() override;
    Ret getProgress(Progress& progress) override;
    Ret getProgress(ProgressCollection& list) override;
    Ret setName(const char* text) override;
    Ret setState(EnumLogicalDeviceState state, EnumLogicalDeviceFOCmd command, std::uint32_t argument) override;
    Ret containerSwapDrives() override;
    Ret setCache(EnumLogicalDriveCacheMode read, EnumLogicalDriveCacheMode write) override;
    Ret initializeLogicalDrive(EnumInitMethod method, EnumPriorityLevel priority) override;
    Ret deleteLogicalDrive() override;
    Ret deleteEvenInUse(); // for who removes the whole configuration
    Ret identifyDevice(bool on) override;
    Ret setTaskPriority(std::uint32_t taskID, EnumPriorityLevel priority) override;
    Ret increaseSize(const std::vector<ChunkSpec>& chunks, EnumPriorityLevel priority) override;
    Ret setStripeSize(EnumStripeSize size) override;
    Ret modify(const LogicalDriveSpec& spec) override;
    Ret isTesselHasDirtyData() override;
    Ret setPMEnabled(bool on) override;
    Ret setPMTimers(std::uint32_t standby, std::uint32_t off, std::uint32_t verify) override;
    Ret setTesselPreferredCache(EnumTesselPreferredSetting setting) override;
    Ret setPreferredTesselWriteCache(EnumTesselWriteCachePreferredSetting setting, EnumTesselWriteCachePolicySetting policy) override;

    QorAdapter* getQorAdapter() const { return qorAdapter; }
    QorLogicalDriveInfo* getLogicalInfo() const { return containerRecord; } // of the top container
    tag_RIR_CONTAINER* getContainer() const { return containerRecord->getContainer(); }
    void setLogicalName(const char* text) { name = text; }
    std::uint32_t getDisksetID() const { return disksetID; }

    // ---- Nothing in the system calls these ----

    const char* getLogicalName() const { return name.c_str(); }
    std::uint32_t getHiddenRaidVolumeContainerNumber() const { return hiddenRaidVolumeContainer; }
    std::uint64_t getDiskSetHandle() const { return diskSetHandle; }

private:
    void createChunks(QorLogicalDriveInfo* record, std::uint32_t group, std::uint32_t recursionLevel);
    void addMembers();
    QorLogicalDriveInfo* claimMember(const QorLogicalDriveInfo& record, std::uint32_t i) const; // null: there is none left
    void adoptMember(QorLogicalDriveInfo* member);
    void addVolumeMember(QorLogicalDriveInfo* record, std::uint32_t group, std::uint32_t position, std::uint32_t size);
    enum class Member : std::uint8_t { serving, rebuilding, lost };
    Member addSegment(QorLogicalDriveInfo& record, std::uint32_t i, std::uint32_t group, std::uint32_t dead);

    QorAdapter* qorAdapter;
    QorLogicalDriveInfo* containerRecord;            // the controller object owns it
    std::vector<QorLogicalDriveInfo*> memberRecords; // of the containers whose partitions became segments
    struct Leg {
        QorLogicalDriveInfo* record;
        bool lacksTooMany; // more members than its level can do without
    };
    std::vector<Leg> legs; // all containers that lie on hard drives, those of a RAID volume's members too
    std::uint64_t diskSetHandle = 0;
};
