// An SES-2 enclosure that is reached through the controller.
#pragma once

#include <cstdint>
#include <string>

#include "Command/Qor/common/rir_types.h"
#include "RaidModel/Interface/SES2EnclosureDevice.h"

// Declares an enclosure device that works through a controller, and the request that carries its
// diagnostic pages. One constructor fills the device by reading pages, the other copies a device
// that has been read before to another adapter and channel. SCSI commands, identification, alarm,
// pages and firmware updates override the interface of the base class.
class QorAdapter;

// The value goes into the request and sets the direction: sendPage carries the buffer to the
// enclosure, receivePage fills it from there.
enum SesTransfer : std::int32_t { sendPage = 0x2000, receivePage = 0x2002 };
// For a diagnostic page between this buffer and the enclosure processor that the firmware knows by this number.
RIR_ENCLOSURE_MGT pageRequest(SesTransfer transfer, std::uint32_t processor, std::uint32_t page, unsigned char* buffer,
                              std::uint32_t length);

class QorSES2EnclosureDevice : public SES2EnclosureDevice {
public:
    static constexpr ClassInfo kClass{"QorSES2EnclosureDevice", "SESEnclosureDevice", &SES2EnclosureDevice::kClass};
    const ClassInfo& classInfo() const override { return kClass; }

    QorSES2EnclosureDevice(QorAdapter* adapter, Channel* channel, std::uint32_t deviceID, std::uint32_t rirEnclosureID); // reads the pages
    QorSES2EnclosureDevice(QorAdapter* adapter, Channel* channel, const QorSES2EnclosureDevice& other);
    ~QorSES2EnclosureDevice() override;

    Ret scsiPassThruCommand(SCSICommand& command) override;
    Ret identifyDevice(bool on) override;
    Ret setAlarmState(EnumAlarmState state) override;
    Ret sendDiagnosticPage(EnumSESPageCodes page, unsigned char* data, std::uint32_t length) override;

    Ret readSESFirmwareFile(const char* file, Buffer& image) override;
    Ret upgradeSASExpanderFirmware(const char* file, std::uint32_t chunkSize, unsigned char mode, unsigned char bufferID) override;
    Ret upgradeSASExpanderCPLDImage(const char* file, std::uint32_t chunkSize) override;
    Ret upgradeSES2EnclosureFirmware(const char* file, EnumSES2EnclosureUpgradeType type, std::uint32_t chunkSize,
                                     unsigned char mode) override;

    std::uint32_t getRirEnclosureID() const { return rirEnclosureID; }

private:
    void readPages();
    // The buffer needs room for length bytes, and at least one, because its first byte is compared
    // with the page code.
    bool GetSesPage(RIR_ENCLOSURE_MGT* request, unsigned char pageCode, std::uint32_t length, unsigned char* buffer);

    Buffer takeImage(const char* file);

    std::string imageFile; // that the image buffer was filled from
    std::uint32_t rirEnclosureID;
    // Not owned. The adapter has to outlive this device, which takes the handle for reading pages
    // from it.
    QorAdapter* qorAdapter;
};
