// A hard drive of a controller.
#pragma once

#include <cstdint>
#include <string>

#include "RaidModel/Interface/HardDrive.h"

// Carries out the operations of the HardDrive interface on a drive that a controller reports.
// Callers work through HardDrive, and the overrides forward to the controller by way of the
// drive's attachment and the adapter it belongs to. An object without an attachment can be read,
// but operations that need one return an error. Results come back as Ret, so callers have to check
// it.
class QorAdapter;

class QorHardDrive : public HardDrive {
public:
    // The chain of ClassInfo records serves the isInstanceOf checks by class name. The parent
    // given here must match the real base class, because static_casts rely on such checks.
    static constexpr ClassInfo kClass{"QorHardDrive", "HardDrive", &HardDrive::kClass};
    const ClassInfo& classInfo() const override { return kClass; }
    // Constant for the class: it does not depend on the drive's state or on whether an attachment
    // is present.
    bool isLive() const override { return true; }

    QorHardDrive(QorAdapter* adapter, Channel* channel, std::uint32_t deviceID, std::uint64_t size);
    QorHardDrive(QorAdapter* adapter, Channel* channel, const QorHardDrive& other); // without the attachment
    QorHardDrive& operator=(const QorHardDrive& other);
    ~QorHardDrive() override;

    Ret setState(EnumPhysicalDeviceState state) override;
    Ret scsiPassThruCommand(SCSICommand& command) override;
    Ret identifyDevice(bool on) override;
    Ret setWriteCacheEnable(bool on) override;
    Ret setPhysicalDriveCache(EnumHardDriveCacheMode mode) override;
    Ret initializeHardDrive() override;
    Ret downHardDrive(bool down) override;
    Ret startDiskDiagnostic(EnumDiskDiagType type) override;
    Ret abortDiskDiagnostic() override;
    Ret getDiskDiagnosticProgress(DISK_DIAGNOSTIC_STATE& state) override;
    Ret getDiskDiagnosticResults(DISK_DIAGNOSTIC_STATE& state) override;
    Ret startTask(EnumHardDriveTask task, const char* password) override;
    Ret getProgress(Progress& progress) override;
    Ret getProgress(ProgressCollection& list) override;
    std::int32_t getPfaWarn() override;
    Ret setATASecurePassword(const char* password) override;
    Ret clearATASecurePassword(const char* password) override;
    Ret getSmartInfoById(char* attributeId, char* buffer, std::uint32_t& size) override;
    Ret SetWearOutParams(std::uint32_t first, std::uint32_t second, std::uint32_t third) override;

    Ret createGlobalHotSpare() override;
    Ret createAssignedHotSpare(const AddrCollection& logicalDrives) override;
    // Takes a logical drive of any class but refuses null and those that are not a
    // QorBasicLogicalDrive.
    Ret createAssignedHotSpare(LogicalDrive* logicalDrive) override;
    Ret createCandidateHotSpare() override;
    Ret deleteHotSpare() override;
    Ret deleteAssignedHotSpare(const AddrCollection& logicalDrives) override;
    Ret createJBOD() override;
    Ret deleteJBOD() override;

    Ret upgradeSATADriveFirmware(const char* file, std::uint32_t chunkSize, unsigned char mode) override;
    Ret GetSataIdentifyWord(std::uint32_t index, std::uint32_t* word) override;
    Ret upgradeSASDriveFirmware(const char* file, std::uint32_t chunkSize, unsigned char mode) override;
    Ret readDriveFirmwareFile(const char* file, Buffer& image) override;

    // This virtual method starts here and is not part of HardDrive's overrides, so callers need a
    // QorHardDrive to reach it. It stores what it reads in writeCacheEnable.
    virtual Ret GetWriteCacheSetting();
    virtual Ret getSCSIPowerManagementState();
    virtual Ret GetSataIdentifyFirmware(char* firmware); // room for 8 characters

    // The pointer stays owned elsewhere and must not be deleted by the caller.
    QorAdapter* getQorAdapter() const { return qorAdapter; }
    std::uint32_t getScsiID() const { return scsiID; }
    std::uint32_t getDisksetID() const { return disksetID; }

    // ---- Nothing in the system calls these ----

    std::uint64_t getNumUsableBlocks() const { return numUsableBlocks; }
    std::uint32_t getScsiLUN() const { return scsiLUN; }
    std::uint32_t getScsiDeviceType() const { return scsiDeviceType; }
    std::uint32_t getClusterState() const { return clusterState; }

private:
    Buffer takeImage(const char* file);
    Ret flashSataHarddrive(const char* file, std::uint32_t chunkSize, unsigned char mode);
    Ret flashSasHarddrive(const char* file, std::uint32_t chunkSize, unsigned char mode);

    std::string imageFile; // that the image buffer was filled from
    // Not owned: the destructor leaves it alone. The adapter has to outlive the drive's
    // operations, which use it without a null check.
    QorAdapter* qorAdapter;
};
