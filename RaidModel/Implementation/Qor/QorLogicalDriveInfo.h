// The controller's record of one container: a logical drive, or a member container below one.
#pragma once

#include <array>
#include <cstdint>
#include <memory>

#include "Command/Qor/common/rir_types.h"
#include "storlib/util/Blocks.h"
#include "storlib/util/ModelEnums.h"

class Attributes;
class QorBasicLogicalDrive;

class QorLogicalDriveInfo {
public:
    // Each argument may be null: its part then stays as it was.
    QorLogicalDriveInfo(const RIR_CONTAINER_INFO_EXTND* info, const tag_RIR_CONTAINER_PARAMS* cacheParams,
                        const tag_RIR_CONTAINER_PARAMS* cacheMode);
    QorLogicalDriveInfo(const QorLogicalDriveInfo& other);
    QorLogicalDriveInfo& operator=(const QorLogicalDriveInfo&) = delete;
    ~QorLogicalDriveInfo();

    void setRirInfo(const RIR_CONTAINER_INFO_EXTND* info, const tag_RIR_CONTAINER_PARAMS* cacheParams,
                    const tag_RIR_CONTAINER_PARAMS* cacheMode);
    void setLogicalDrive(QorBasicLogicalDrive* drive);
    // Each container belongs to one logical drive, which claims it, and while that reconfigures also to its old form, which is a drive of
    // its own. But a controller may say that containers consist of each other.
    bool claim(bool byOldForm = false) { return ++claims[byOldForm] == 1; }
    bool isClaimedOnce() const { return claims[0] <= 1 && claims[1] <= 1 && claims[0] + claims[1] > 0; }
    void UpdateLogicalDrive(); // takes over what record and host say of the logical drive

    QorBasicLogicalDrive* getLogicalDrive() const { return logicalDrive; }
    tag_RIR_CONTAINER_PARAMS* getCacheMode() { return &cacheModes; }
    RIR_CONTAINER_INFO_EXTND* getContainerInfo() const { return record.get(); }
    tag_RIR_CONTAINER* getContainer() const { return record ? &record->id : nullptr; }
    EnumPriorityLevel GetTaskPriority() const;

    // These read the container record, which must be there; i is below getNumElements().
    std::uint32_t getNumElements() const { return record->memberCount; }
    bool isPrimaryContainer() const { return record->membersAreDrives != 0; }
    bool isOldForm() const { return record->morphStatus == record->isSource; }      // of one that is being reconfigured
    bool isNewForm() const { return record->morphStatus == record->isDestination; } // where that is a container of its own, too
    bool isGivenUp() const { return record->usage == RIR_CU_NOT_AVAILABLE; }        // by the controller itself
    RIR_PARTITION* getRirPartition(std::uint32_t i) const { return &record->members[i]; }
    std::uint64_t getStartBlock(std::uint32_t i) const { return bytesToBlocks(record->members[i].start, record->blockSize); }
    std::uint64_t getNumBlocks(std::uint32_t i) const { return bytesToBlocks(record->members[i].size, record->blockSize); }
    std::uint64_t getCapacityBlocks() const { return bytesToBlocks(record->capacity, record->blockSize); }
    std::uint32_t getScsiID(std::uint32_t i) const { return record->members[i].device.target; }

    void describe(Attributes& visit) const;

    // ---- Nothing in the system calls these ----

    void setOriginalMorphInfo(const RIR_CONTAINER_INFO_EXTND* from);
    tag_RIR_CONTAINER_PARAMS* getCacheParams() { return &cacheParameters; }
    RIR_CONTAINER_INFO_EXTND* getContainerInfo2() const { return record.get(); }
    bool hasComponent(std::uint32_t containerNumber) const;
    std::uint32_t getScsiBusNum(std::uint32_t i) const { return record->members[i].device.bus; }
    std::uint32_t getScsiLun(std::uint32_t i) const { return record->members[i].device.lun; }

private:
    QorBasicLogicalDrive* logicalDrive = nullptr;
    std::array<std::uint32_t, 2> claims{};
    tag_RIR_CONTAINER_PARAMS cacheParameters{}, cacheModes{};
    std::unique_ptr<RIR_CONTAINER_INFO_EXTND> record;
};
