// The command blocks of the SCSI commands, and of the ATA commands that travel inside them.
#include "storlib/util/SCSICommand.h"

#include <algorithm>

bool SCSICommand::IsRead() const { return direction == directionRead || direction == directionBoth || direction == directionReadSense; }

bool SCSICommand::IsWrite() const { return direction == directionWrite || direction == directionBoth || direction == directionWriteSense; }

std::uint32_t SCSICommand::getMaxTransferLength() const {
    return std::max(IsRead() ? readData.Size() : 0, IsWrite() ? writeData.Size() : 0);
}

// Takes the low byte of each number. A size that is not given leaves its buffer alone.
void SCSICommand::set(std::initializer_list<std::uint32_t> cdb, EnumDirection dataDirection, std::optional<std::uint32_t> readSize,
                      std::optional<std::uint32_t> senseSize) {
    command = Buffer(static_cast<std::uint32_t>(cdb.size()));
    std::transform(cdb.begin(), cdb.end(), command.Ptr(), [](std::uint32_t number) { return static_cast<unsigned char>(number); });
    direction = dataDirection;
    if (readSize) readData = Buffer(*readSize);
    if (senseSize) senseData = Buffer(*senseSize);
}

void SCSICommand::setWriteData(std::uint32_t size, const unsigned char* data) { writeData = data ? Buffer(size, data) : Buffer(size); }

void SCSICommand::initInquiry(unsigned char page) { set({0x12, page ? 1u : 0u, page, 0, 0xff, 0}, directionReadSense, 255, 255); }

void SCSICommand::initInquiry(unsigned char page, std::uint32_t length, bool evpd) {
    set({0x12, evpd, page, length >> 8, length, 0}, directionReadSense, length, length);
}

void SCSICommand::initTestUnitReady() { set({0, 0, 0, 0, 0, 0}, directionNone, {}, 255); }

void SCSICommand::initModeSense(unsigned char page) {
    set({0x1a, 0x08, page, 0, 252, 0}, directionReadSense, 252, 252); // without block descriptors
}

void SCSICommand::initModeSelect(unsigned char length, const unsigned char* data) {
    set({0x15, 0x11, 0, 0, length, 0}, directionWriteSense, {}, 255); // page format, save pages
    setWriteData(length, data);
}

void SCSICommand::initRead(std::uint32_t lba, std::uint32_t blocks, bool fua) {
    set({0x28, fua ? 8u : 0u, lba >> 24, lba >> 16, lba >> 8, lba, 0, blocks >> 8, blocks, 0}, directionReadSense, blocks * 512, 255);
}

void SCSICommand::initWrite(std::uint32_t lba, std::uint32_t blocks, const unsigned char* data, bool fua) {
    set({0x2a, fua ? 8u : 0u, lba >> 24, lba >> 16, lba >> 8, lba, 0, blocks >> 8, blocks, 0}, directionWriteSense, {}, 255);
    setWriteData(blocks * 512, data);
}

void SCSICommand::initReadSES(unsigned char page, std::uint32_t length) {
    set({0x1c, 0x01, page, length >> 8, length, 0}, directionReadSense, length, 255);
}

void SCSICommand::initAtaPassthrough12DownloadMicrocode(unsigned char subcommand, std::uint32_t count) {
    set({0xa1, 0x0a, 0x06, subcommand, count, count >> 8, 0, 0, 0, 0x92, 0, 0}, directionWriteSense, {}, 255);
}

void SCSICommand::initAtaPassthrough12IdentifyDevice() {
    set({0xa1, 0x08, 0x0e, 0, 1, 0, 0, 0, 0, 0xec, 0, 0}, directionReadSense, 512, 255);
}

void SCSICommand::initRead(unsigned char features, unsigned char ataCommand, EnumDirection dataDirection) {
    const auto sense = dataDirection == directionReadSense ? std::optional<std::uint32_t>(255) : std::nullopt;
    set({0xa1, 0x08, 0x0e, features, 1, 0, 0x4f, 0xc2, 0, ataCommand, 0, 0}, dataDirection, 512, sense); // 4f, c2: the SMART signature
}

void SCSICommand::initWriteBuffer(unsigned char mode, std::uint32_t length) {
    set({0x3b, mode, 0, 0, 0, 0, length >> 16, length >> 8, length, 0}, directionWriteSense, {}, 255);
}

void SCSICommand::initSESDownloadMicrocode(std::uint32_t length, unsigned char mode) { initWriteBuffer(mode, length); }

void SCSICommand::initLogSenseCommand(unsigned char page) {
    set({0x4d, 0, 0x40u | (page & 0x3f), 0, 0, 0, 0, 2, 0, 0}, directionReadSense, 512, 512); // cumulative values
}

void SCSICommand::initATAReadLogExt() { set({0xa1, 0x08, 0x0e, 0, 1, 0x11, 0, 0, 0, 0x2f, 0, 0}, directionReadSense, 512, 255); }

// The header of the grown defect list, which tells its length.
void SCSICommand::initReadDefectData10() { set({0x37, 0, 0x0c, 0, 0, 0, 0, 0, 4, 0}, directionReadSense, 4, 512); }

void SCSICommand::initReadDefectData12() { set({0xb7, 0x0c, 0, 0, 0, 0, 0, 0, 0, 8, 0, 0}, directionReadSense, 8, 512); }

void SCSICommand::initReadCapacity10() { set({0x25, 0, 0, 0, 0, 0, 0, 0, 0, 0}, directionReadSense, 8, 512); }

void SCSICommand::initReadCapacity16() { set({0x9e, 0x10, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 32, 0, 0}, directionReadSense, 32, 512); }

void SCSICommand::reportLuns12(unsigned char selectReport) {
    set({0xa0, 0, selectReport, 0, 0, 0, 0, 0, 0, 32, 0, 0}, directionReadSense, 32, 512);
}
