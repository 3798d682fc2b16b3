// A SCSI command for a device, with its data in both directions and the answer that the pass-through fills in.
#pragma once
#include <cstdint>
#include <initializer_list>
#include <optional>

#include "storlib/util/Buffer.h"
#include "storlib/util/ModelEnums.h"

class SCSICommand {
public:
    SCSICommand() = default;
    SCSICommand(const Buffer& cdb, EnumDirection direction) : direction(direction), command(cdb) {}
    SCSICommand(const SCSICommand& other) // the copy has not been executed: its statuses are 0
        : direction(other.direction),
          command(other.command),
          readData(other.readData),
          writeData(other.writeData),
          senseData(other.senseData) {}
    SCSICommand& operator=(const SCSICommand&) = default;

    Buffer& getScsiCmd() { return command; }
    std::uint32_t getScsiCmdSize() const { return command.Size(); }
    Buffer& getReadData() { return readData; }
    Buffer& getWriteData() { return writeData; }
    Buffer& getSenseData() { return senseData; }
    std::uint32_t getScsiStatus() const { return scsiStatus; }
    std::uint32_t getSrbStatus() const { return srbStatus; }
    void setReadData(const Buffer& data) { readData = data; }
    void setWriteData(const Buffer& data) { writeData = data; }
    void setSenseData(const Buffer& data) { senseData = data; }
    void setScsiStatus(std::uint32_t status) { scsiStatus = status; }
    void setSrbStatus(std::uint32_t status) { srbStatus = status; }

    bool IsRead() const;
    bool IsWrite() const;

    enum LogPage : unsigned char { // of SAS drives
        supportedPages = 0x00,
        writeErrorPage = 0x02,
        readErrorPage = 0x03,
        temperaturePage = 0x0D,
        protocolPortPage = 0x18,
        exceptionPage = 0x2F,
        cachePage = 0x37,
        factoryPage = 0x3E,
    };

    // Each builder makes the command block and the buffers that the answer needs. Data to be sent is the caller's, by setWriteData,
    // unless the builder takes it.
    void initInquiry(unsigned char page);
    void initInquiry(unsigned char page, std::uint32_t length, bool evpd);
    void initModeSense(unsigned char page);
    void initRead(std::uint32_t lba, std::uint32_t blocks, bool fua);
    void initReadSES(unsigned char page, std::uint32_t length);
    void initAtaPassthrough12DownloadMicrocode(unsigned char subcommand, std::uint32_t count);
    void initAtaPassthrough12IdentifyDevice();
    void initRead(unsigned char features, unsigned char ataCommand, EnumDirection dataDirection); // a SMART command
    void initWriteBuffer(unsigned char mode, std::uint32_t length);
    void initSESDownloadMicrocode(std::uint32_t length, unsigned char mode);
    void initLogSenseCommand(unsigned char page);
    void initATAReadLogExt();
    void initReadDefectData10();
    void initReadDefectData12();

    // ---- Nothing in the system calls these ----

    EnumDirection getDirection() const { return direction; }
    std::uint32_t getMaxTransferLength() const;
    void initTestUnitReady();
    void initModeSelect(unsigned char length, const unsigned char* data);
    void initWrite(std::uint32_t lba, std::uint32_t blocks, const unsigned char* data, bool fua);
    void initReadCapacity10();
    void initReadCapacity16();
    void reportLuns12(unsigned char selectReport);

private:
    void set(std::initializer_list<std::uint32_t> cdb, EnumDirection dataDirection, std::optional<std::uint32_t> readSize,
             std::optional<std::uint32_t> senseSize);
    void setWriteData(std::uint32_t size, const unsigned char* data);

    EnumDirection direction = directionRead;
    Buffer command, readData, writeData, senseData;
    std::uint32_t scsiStatus = 0, srbStatus = 0;
};
