// Downloads firmware images to drives, expanders and their programmable logic, piece by piece.
#include <strings.h>
#include <sys/stat.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <memory>
#include <optional>
#include <utility>

#include "RaidModel/Implementation/Qor/QorFrame.h"
#include "RaidModel/Implementation/Qor/QorHardDrive.h"
#include "RaidModel/Implementation/Qor/QorSES2EnclosureDevice.h"
#include "storlib/util/Date.h"
#include "storlib/util/HostFile.h"
#include "storlib/util/SCSICommand.h"

namespace {

// Fills the image with the whole file. Returns 0, or what is wrong: -5 it cannot be read, -2 it is no file of a size, -3 it is empty.
std::int32_t readImage(const char* file, Buffer& image) {
    const std::unique_ptr<std::FILE, int (*)(std::FILE*)> stream(HostFile::stream(HostFile::target(file ? file : ""), "rb"), std::fclose);
    if (!stream) return errno == EINVAL ? retBadParam : retApiError;
    struct stat state {};
    if (fstat(fileno(stream.get()), &state) != 0 || state.st_size > UINT32_MAX) return retBadParam;
    if (!image.Alloc(static_cast<std::uint32_t>(state.st_size), false)) return retResource;
    const std::size_t length = std::fread(image.Ptr(), 1, image.Size(), stream.get());
    QorTracePrintf("File size  = %d", int(length));
    return length == image.Size() ? retSuccess : retApiError;
}

// How far the fields of a download command reach, in units.
struct WireFields {
    std::uint32_t unit; // bytes
    std::uint32_t longestPiece;
    std::uint32_t lastStart;
};

// Calls send(offset, length) for each piece. What the fields cannot hold is refused before the first one.
template <class Send>
void sendInPieces(const Buffer& image, std::uint32_t chunk, const WireFields& fields, Send&& send) {
    if (!chunk || chunk % fields.unit || chunk / fields.unit > fields.longestPiece)
        badParam("chunk size", static_cast<std::int32_t>(chunk));
    const std::uint32_t size = image.Size(), lastStart = (size - 1) / chunk * chunk;
    if (size % fields.unit || lastStart / fields.unit > fields.lastStart) badParam("image size", static_cast<std::int32_t>(size));
    for (std::uint64_t offset = 0; offset < size; offset += chunk)
        send(static_cast<std::uint32_t>(offset), static_cast<std::uint32_t>(std::min<std::uint64_t>(chunk, size - offset)));
}

void dump(const Ret& failure, const char* qualifier) {
    const auto line = [](const char* label, std::int32_t value) {
        QorErrorPrintf(__FILE__, __LINE__, "*** RIR API Error: %s rirStatus=%d ***", label, value);
    };
    line("API Return Code = ", failure.getAPIReturn());
    line("IOCTL Return Code = ", failure.getIOCTLReturn());
    line("Get Retry no = ", failure.getRetryNumber());
    line("Get IOC Status =  ", failure.getIOCStatus());
    line("Get SCSI Status =  ", failure.getSCSIStatus());
    line("Get Sense Data Error = ", failure.getSenseDataError());
    line("Code = ", failure.getSenseKey());
    line("Key  = ", failure.getSenseKey());
    line(qualifier, failure.getSenseCodeQualifier());
}

void setField(SCSICommand& command, std::uint32_t at, std::uint32_t value) {
    command.getScsiCmd()[at] = static_cast<unsigned char>(value);
    QorTracePrintf("Value of scsi.scsiCmd[%d] = %x", int(at), value & 0xFF);
}

// Bytes of a field of three, the most significant first.
void setField24(SCSICommand& command, std::uint32_t at, std::uint32_t value) {
    for (int shift = 16; shift >= 0; shift -= 8) setField(command, at++, value >> shift);
}

// Every command transfers a whole chunk. Of a shorter piece the device takes only its length, and the controller may tell that.
bool isTaken(SCSICommand& command, std::uint32_t length) {
    const bool isShort = length < command.getWriteData().Size() && command.getScsiStatus() == 0;
    return command.getSrbStatus() == RIR_SRB_DONE || (isShort && command.getSrbStatus() == RIR_SRB_OTHER_LENGTH);
}

// Sends a drive its pieces. The retries count for the whole download.
struct DriveSender {
    QorHardDrive& drive;
    SCSICommand& command;
    const char* scope; // of the trace round each command; null: none
    int waits;         // left for a controller that is busy
    int retries = 2;   // left for a drive that is

    void send(std::uint32_t length) {
        constexpr std::int32_t controllerBusy = 10;
        constexpr int recovered = 1, notReady = 2;
        for (;;) {
            Ret result;
            {
                std::optional<StorDebugTracer> trace;
                if (scope) trace.emplace(storLibQor, 0x20, scope);
                result = drive.scsiPassThruCommand(command);
            }
            const std::uint32_t scsiStatus = command.getScsiStatus(), srbStatus = command.getSrbStatus();
            QorTracePrintf("Value of scsi.getScsiStatus = %d, scsi.getSrbStatus  = %d", int(scsiStatus), int(srbStatus));
            if (result.getReturn() != retSuccess) {
                if (result.getAPIReturn() == controllerBusy && waits-- > 0) {
                    const StorDebugTracer trace(storLibQor, 0x20, "QorHardDrive::flashSataHarddrive() waiting");
                    MilliSleep(10000);
                    continue;
                }
                dump(result, "qualifier  = ");
                throw result;
            }
            if (isTaken(command, length)) return QorTracePrintf(" scsiPassThruCommand- successful");
            const int senseKey = command.getSenseData().getByte(2) & 0x0F;
            const bool refusal = scsiStatus == FAOS_SCSI_COMMAND::checkCondition && senseKey > recovered;
            const bool mayRetry = refusal ? senseKey == notReady : srbStatus == RIR_SRB_NO_ANSWER;
            if (mayRetry && retries-- > 0) continue;
            if (mayRetry) dump(result, "qualifier  = ");
            throw Ret(retPassThruFailed);
        }
    }
};

// What was read from this file before, else the file. The buffer is empty afterwards.
template <class Device>
Buffer takenFrom(Buffer& buffer, const std::string& bufferedFile, const char* file, Device& device,
                 Ret (Device::*read)(const char*, Buffer&)) {
    if (!buffer.Size() || !file || bufferedFile != file)
        if (const Ret result = (device.*read)(file, buffer); result.getReturn() != retSuccess) throw result;
    return std::exchange(buffer, Buffer());
}

template <class Body>
Ret outcomeOf(Body&& body) {
    try {
        body();
        return Ret();
    } catch (const Ret& failure) {
        return failure;
    }
}

void expectSata(const QorHardDrive& drive, const void* destination) {
    if (!destination) badParam("*word is NULL", 0);
    if (drive.getInterfaceType() != channelSATA) notSupported("Hard drive is not SATA", 0);
}

} // namespace

// ---- Drives ----

Ret QorHardDrive::readDriveFirmwareFile(const char* file, Buffer& image) {
    return guarded("QorHardDrive::readDriveFirmwareFile()", [&] {
        if (&image == &getImageBuffer()) imageFile = file ? file : "";
        const std::int32_t problem = readImage(file, image);
        if (problem) image = Buffer();
        return problem == retApiError ? apiResult("QorHardDrive::readDriveFirmwareFile()", RIR_STS_FILE_NOT_FOUND) : Ret(problem);
    });
}

Buffer QorHardDrive::takeImage(const char* file) {
    return takenFrom(getImageBuffer(), imageFile, file, *this, &QorHardDrive::readDriveFirmwareFile);
}

Ret QorHardDrive::GetSataIdentifyWord(std::uint32_t index, std::uint32_t* word) {
    return guarded("QorHardDrive::GetAtaIdentifyWord()", [&] {
        expectSata(*this, word);
        if (index >= 256) badParam("index", static_cast<std::int32_t>(index));
        SCSICommand command;
        command.initAtaPassthrough12IdentifyDevice();
        const Ret result = scsiPassThruCommand(command);
        if (result.getReturn() != retSuccess) return result;
        QorTracePrintf(" doScsiPassThru- successful");
        *word = le16(command.getReadData(), 2 * index);
        QorTracePrintf("Value of Word %x = %x", index, *word);
        return result;
    });
}

Ret QorHardDrive::GetSataIdentifyFirmware(char* firmware) {
    return guarded("QorHardDrive::GetSataIdentifyFirmware()", [&] {
        constexpr std::uint32_t revision = 46, length = 8;
        expectSata(*this, firmware);
        SCSICommand command;
        command.initAtaPassthrough12IdentifyDevice();
        Ret result = scsiPassThruCommand(command);
        if (result.getReturn() != retSuccess) {
            result.setApiError(static_cast<std::uint32_t>(result.getReturn()));
            QorErrorPrintf(__FILE__, __LINE__, "*** RIR API Error: %s rirStatus=%d ***", "doScsiPassThru - failed", result.getReturn());
            return result;
        }
        QorTracePrintf(" doScsiPassThru- successful");
        for (std::uint32_t i = 0; i < length; ++i) {
            firmware[i] = static_cast<char>(command.getReadData().getByte(revision + i));
            QorTracePrintf("Value of Word %x = %x", revision + i, unsigned(firmware[i]));
        }
        return result;
    });
}

Ret QorHardDrive::upgradeSATADriveFirmware(const char* file, std::uint32_t chunkSize, unsigned char mode) {
    return guarded("QorHardDrive::upgradeSATADriveFirmware()", [&] {
        const auto note = [](const char* text, std::uint32_t word) {
            QorErrorPrintf(__FILE__, __LINE__, "*** Bad Parameter: %s, paramValue=%d ***", text, int(word));
        };
        std::uint32_t versions = 0, commands = 0;
        GetSataIdentifyWord(80, &versions);
        if (versions & 0x100) {
            note("ATA 8 is supported", versions);
            GetSataIdentifyWord(120, &commands);
            if (commands & 0x10) note("Mode 3 is supported", commands);
        }
        if (getInterfaceType() != channelSATA) notSupported("Hard drive is not SATA", getInterfaceType());
        const Ret result = flashSataHarddrive(file, chunkSize, mode);
        if (result.getReturn() == retSuccess) QorTracePrintf(" scsiPassThruCommand- successful");
        return result;
    });
}

// Every command transfers a whole chunk; its block count tells how much of it is meant.
Ret QorHardDrive::flashSataHarddrive(const char* file, std::uint32_t chunkSize, unsigned char mode) {
    return guarded("QorHardDrive::flashSataHarddrive()", [&] {
        constexpr std::uint32_t block = 512;
        const Buffer image = takeImage(file);
        SCSICommand command;
        DriveSender sender{*this, command, "QorHardDrive::flashSataHarddrive()calling scsiPassThruCommand() ", 2};
        sendInPieces(image, chunkSize, {block, 0xFFFF, 0xFFFF}, [&](std::uint32_t offset, std::uint32_t length) {
            if (!offset) {
                command.initAtaPassthrough12DownloadMicrocode(mode, chunkSize / block);
                command.setWriteData(Buffer(chunkSize));
            }
            if (length < chunkSize) {
                setField(command, 4, length / block);
                setField(command, 5, length / block >> 8);
            }
            setField(command, 6, offset / block);
            setField(command, 7, offset / block >> 8);
            std::copy_n(image.CPtr() + offset, length, command.getWriteData().Ptr());
            sender.send(length);
        });
    });
}

Ret QorHardDrive::upgradeSASDriveFirmware(const char* file, std::uint32_t chunkSize, unsigned char mode) {
    return guarded("QorHardDrive::upgradeSASDriveFirmware()", [&] {
        if (getInterfaceType() != channelSAS) notSupported("Hard drive is not SAS", getInterfaceType());
        const Ret result = flashSasHarddrive(file, chunkSize, mode);
        if (result.getReturn() == retSuccess) QorTracePrintf(" scsiPassThruCommand- successful");
        return result;
    });
}

namespace {

constexpr WireFields writeBufferFields{1, 0xFFFFFF, 0xFFFFFF};

// The next piece of a WRITE BUFFER download, in a transfer that is always as long as a chunk.
void fillWriteBuffer(SCSICommand& command, const Buffer& image, std::uint32_t offset, std::uint32_t length) {
    if (length < command.getWriteData().Size()) setField24(command, 6, length);
    setField24(command, 3, offset);
    std::copy_n(image.CPtr() + offset, length, command.getWriteData().Ptr());
}

} // namespace

Ret QorHardDrive::flashSasHarddrive(const char* file, std::uint32_t chunkSize, unsigned char mode) {
    return guarded("QorHardDrive::flashSASHarddrive()", [&] {
        const Buffer image = takeImage(file);
        SCSICommand command;
        DriveSender sender{*this, command, nullptr, 0};
        sendInPieces(image, chunkSize, writeBufferFields, [&](std::uint32_t offset, std::uint32_t length) {
            if (!offset) {
                command.initWriteBuffer(mode, chunkSize);
                command.setWriteData(Buffer(chunkSize));
            }
            fillWriteBuffer(command, image, offset, length);
            sender.send(length);
        });
    });
}

// ---- Expanders ----

Ret QorSES2EnclosureDevice::readSESFirmwareFile(const char* file, Buffer& image) {
    if (&image == getSESImageBuffer()) imageFile = file ? file : "";
    const std::int32_t problem = readImage(file, image);
    if (problem) image = Buffer();
    return Ret(problem == retApiError ? std::int32_t{retBadParam} : problem);
}

Buffer QorSES2EnclosureDevice::takeImage(const char* file) {
    return takenFrom(*getSESImageBuffer(), imageFile, file, *this, &QorSES2EnclosureDevice::readSESFirmwareFile);
}

Ret QorSES2EnclosureDevice::upgradeSASExpanderFirmware(const char* file, std::uint32_t chunkSize, unsigned char mode,
                                                       unsigned char bufferID) {
    return outcomeOf([&] {
        const Buffer image = takeImage(file);
        SCSICommand command;
        sendInPieces(image, chunkSize, writeBufferFields, [&](std::uint32_t offset, std::uint32_t length) {
            if (!offset) {
                command.initSESDownloadMicrocode(chunkSize, mode);
                command.getScsiCmd()[2] = bufferID;
                command.setWriteData(Buffer(chunkSize));
            }
            fillWriteBuffer(command, image, offset, length);
            const Ret result = scsiPassThruCommand(command);
            if (result.getReturn() == retSuccess && isTaken(command, length)) return QorTracePrintf(" SES Firmware Upgrade - SUCCESSFUL");
            if (result.getReturn() != retSuccess && length < chunkSize) {
                QorTracePrintf("SES Firmware Upgrade Remaining Data - FAILED");
            } else if (result.getReturn() != retSuccess) {
                QorTracePrintf("SES Firmware Upgrade - FAILED for Packet %d", int(offset / chunkSize + 1));
                QorTracePrintf("Data Sent = %d", int(offset));
            }
            dump(result, "Qualifier  = ");
            throw Ret(retPassThruFailed);
        });
        QorTracePrintf("SES Firmware Upgrade - SUCCESSFUL");
    });
}

Ret QorSES2EnclosureDevice::upgradeSASExpanderCPLDImage(const char* file, std::uint32_t chunkSize) {
    return outcomeOf([&] {
        constexpr std::uint32_t header = 7, finalOffset = 0xFFFF, finalLength = 6;
        const Buffer image = takeImage(file);
        const auto send = [&](std::uint32_t offset, std::uint32_t length, const unsigned char* data, std::uint32_t dataLength) {
            Buffer packet(length + header);
            const std::uint32_t fields[header] = {5, offset >> 24, offset >> 16, offset >> 8, offset, length >> 8, length};
            std::ranges::transform(fields, packet.Ptr(), [](std::uint32_t field) { return static_cast<unsigned char>(field); });
            std::copy_n(data, std::min(length, dataLength), packet.Ptr() + header);
            return sendDiagnosticPage(EnumSESPageCodes{4}, packet.Ptr(), packet.Size());
        };
        const auto failed = [](const Ret& result) {
            dump(result, "Qualifier  = ");
            throw Ret(retPassThruFailed);
        };
        sendInPieces(image, chunkSize, {1, 0xFFFF, UINT32_MAX}, [&](std::uint32_t offset, std::uint32_t length) {
            const Ret result = send(offset, length, image.CPtr() + offset, length);
            if (result.getReturn() == retSuccess) return;
            if (length < chunkSize)
                QorTracePrintf("SAS Expander CPLD Upgrade - Failed for remaining data");
            else
                QorTracePrintf("SAS Expander CPLD Upgrade - Failed for Packet %d", int(offset / chunkSize + 1));
            failed(result);
        });
        const std::uint32_t rest = image.Size() % chunkSize; // the last packet repeats its beginning
        if (const Ret result = send(finalOffset, finalLength, image.CPtr() + image.Size() - rest, rest); result.getReturn() != retSuccess) {
            QorTracePrintf("SAS Expander CPLD Upgrade - Failed for final packet");
            failed(result);
        }
        QorTracePrintf("SAS Expander CPLD Upgrade - SUCCESSFUL");
    });
}

Ret QorSES2EnclosureDevice::upgradeSES2EnclosureFirmware(const char* file, EnumSES2EnclosureUpgradeType type, std::uint32_t chunkSize,
                                                         unsigned char mode) {
    return guarded("QorSES2EnclosureDevice::upgradeSES2EnclosureFirmware", [&] {
        constexpr std::uint32_t bufferIdAt = 19; // of the first descriptor in the download status page
        const auto fail = [](Ret result, std::uint32_t status, const char* text) {
            QorErrorPrintf(__FILE__, __LINE__, "*** RIR API Error: %s rirStatus=%d ***", text, int(status));
            result.setApiError(status);
            return result;
        };
        if (!strcasecmp(getModel(), "Virtual SGPIO"))
            return fail({}, RIR_STS_EXPANDER_IS_VIRTUAL, "Expander Upgrade is not Supported on Vitual SGPIO Device.");
        if (type < sesUpgradeFirmware || type > sesUpgradeCpldImage) {
            const Ret refusal = fail({}, RIR_STS_EXPANDER_INVALID_UPGRADE_TYPE, "Invalid Upgrade Type specifed.");
            QorExtraErrorPrintf("Upgrade Type = %d", int(type));
            return refusal;
        }
        const Buffer status = getPage0E();
        if (type == sesUpgradeFirmware && be16(status, 2) + 4 <= bufferIdAt)
            return fail({}, RIR_STS_EXPANDER_NO_STATUS_PAGE, "Buffer ID could be read from Page 0xE.");
        const unsigned char bufferID = type == sesUpgradeFirmware ? status.getByte(bufferIdAt) : 1;
        QorTracePrintf("Upgrade Type = %d", int(type));
        if (const Ret result = readSESFirmwareFile(file, *getSESImageBuffer()); result.getReturn() != retSuccess)
            return fail(result, RIR_STS_EXPANDER_FILE_UNREADABLE, "Error in reading the expander image file.");
        const Ret result = type == sesUpgradeCpldImage ? upgradeSASExpanderCPLDImage(file, chunkSize)
                                                       : upgradeSASExpanderFirmware(file, chunkSize, mode, bufferID);
        if (result.getReturn() == retSuccess) return Ret();
        if (type == sesUpgradeFirmware) return fail(result, RIR_STS_EXPANDER_FIRMWARE_FAILED, "Failed to upgrade the expander firmware.");
        if (type == sesUpgradeManufacturingImage)
            return fail(result, RIR_STS_EXPANDER_MANUFACTURING_FAILED, "Failed to upgrade manufacturing image on the expander.");
        return fail(result, RIR_STS_EXPANDER_CPLD_FAILED, "Failed to upgrade CPLD image on the expander.");
    });
}
