// Firmware images: assembling one from its files, checking that it is whole and meant for this controller, and writing it into the
// controller's flash.
#include <algorithm>
#include <array>
#include <cctype>
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <memory>
#include <numeric>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "Command/Qor/common/controller/pieces.h"
#include "Command/Qor/common/link/commands.h"
#include "Command/Qor/common/link/entry.h"
#include "Command/Qor/common/link/fib.h"
#include "Command/Qor/common/link/send.h"
#include "Command/Qor/common/physical/scsi.h"
#include "storlib/util/HostFile.h"

namespace {

constexpr std::string_view magic = "Velmora User Flash Image";

// Every file of a set begins with this header and with a descriptor for each image. The assembled image has them once, and then the
// data of all files. Offsets count from its first byte.
struct FileHeader {
    char magic[24];
    std::uint32_t reserved24[2];
    std::uint32_t checksum;
    std::uint32_t reserved36;
    std::uint32_t vendor;
    std::uint32_t device;
    std::uint32_t subVendor;
    std::uint32_t subDevice;
    std::uint32_t totalSize;
    std::uint32_t disk; // the number of this file, from 1
    std::uint32_t disks;
    std::uint32_t images;
    std::uint32_t build;
};
struct ImageHeader {
    std::uint32_t id;
    std::uint32_t offset;
    std::uint32_t length;
    std::uint32_t checksum;
    std::uint32_t reserved16;
};
static_assert(sizeof(FileHeader) == 76 && offsetof(FileHeader, totalSize) == 56 && sizeof(ImageHeader) == 20);
constexpr std::size_t mostImages = 32;

using Bytes = std::span<const std::uint8_t>;

std::uint32_t calcChecksum(Bytes bytes) { return std::accumulate(bytes.begin(), bytes.end(), 0U) & 0xFFFF; }

// An assembled image whose parts all lie inside it; throws RIR_STS_FLASH_FILE_CORRUPT when they do not.
struct AssembledImage {
    FileHeader header;
    Bytes bytes;
    std::vector<ImageHeader> images;

    explicit AssembledImage(Bytes buffer) : header(take<FileHeader>(buffer)) {
        const std::size_t headSize = sizeof header + header.images * sizeof(ImageHeader);
        if (header.images == 0 || header.images > mostImages || header.totalSize > buffer.size() || headSize > header.totalSize)
            throw RIR_STS_FLASH_FILE_CORRUPT;
        bytes = buffer.first(header.totalSize);
        for (std::size_t i = 0; i < header.images; ++i) {
            const auto image = take<ImageHeader>(bytes, sizeof header + i * sizeof(ImageHeader));
            if (image.offset > bytes.size() || image.length > bytes.size() - image.offset) throw RIR_STS_FLASH_FILE_CORRUPT;
            images.push_back(image);
        }
    }
    Bytes data() const { return bytes.subspan(sizeof header + images.size() * sizeof(ImageHeader)); }
    Bytes of(const ImageHeader& image) const { return bytes.subspan(image.offset, image.length); }
};

// ---- Files ----

// The name may be given with or without the number of the first file and the extension.
std::string createFilename(std::string name, std::uint32_t disk, const char* extension) {
    constexpr std::size_t extensionLength = 4, numberLength = 2;
    const auto endsInExtension = [&] {
        return std::ranges::equal(std::string_view(name).substr(name.size() - extensionLength), std::string_view(".ufi"), {},
                                  [](unsigned char letter) { return std::tolower(letter); });
    };
    if (name.size() >= extensionLength + numberLength && endsInExtension()) {
        name.resize(name.size() - extensionLength);
        if (name[name.size() - numberLength] == '0') name.resize(name.size() - numberLength);
    }
    char number[16];
    std::snprintf(number, sizeof number, "%02u", disk);
    return name + std::string(number, numberLength) + extension;
}

struct CloseFile {
    void operator()(std::FILE* file) const { std::fclose(file); }
};
using File = std::unique_ptr<std::FILE, CloseFile>;

File openImage(const std::string& name) { return File(HostFile::stream(HostFile::target(name), "rb")); } // null with errno

class FileSet {
public:
    FileSet(const char* baseName, std::span<std::uint8_t> room) : baseName_(baseName), room_(room) {}

    void assemble() {
        File file = openFirst();
        header_ = readHeader(file);
        if (header_.images > mostImages) throw RIR_STS_FLASH_FILE_CORRUPT;
        put(room_, 0, header_);
        position_ = sizeof header_ + header_.images * sizeof(ImageHeader);
        const std::size_t images = position_ - sizeof header_;
        if (std::fread(&room_[sizeof header_], 1, images, file.get()) != images) throw RIR_STS_FLASH_WRONG_FILE;
        append(file);
        std::uint32_t disk = 1;
        while (disk < header_.disks && position_ < header_.totalSize) {
            file = openNext(++disk);
            append(file);
        }
        if (disk != header_.disks) {
            RirDebugPrintf("File Format Error: Expected %d file chunks, found only %d\n", header_.disks, disk);
            throw RIR_STS_FLASH_FILE_CORRUPT;
        }
        if (position_ != header_.totalSize) {
            RirDebugPrintf("File Size Error: Expected %u bytes of data, found %zu\n", header_.totalSize, position_);
            throw RIR_STS_FLASH_FILE_CORRUPT;
        }
    }

private:
    File openFirst() const {
        constexpr const char* missing = "\n  Unable to find file %s in current directory.\n  Please try again with different directory\n\n";
        for (const char* extension : {".ufi", ".UFI"}) {
            const std::string name = createFilename(baseName_, 1, extension);
            if (File file = openImage(name)) return file;
            RirDebugPrintf(missing, name.c_str());
            if (extension[1] == 'u') RirDebugPrintf("\n  Trying upper case UFI extension\n");
        }
        throw RIR_STS_FILE_NOT_FOUND;
    }

    // Opens a further file of the set and reads what it has in common with the first.
    File openNext(std::uint32_t disk) const {
        std::string name = createFilename(baseName_, disk, ".ufi");
        File file = openImage(name);
        if (!file && errno == ENOENT) file = openImage(name = createFilename(baseName_, disk, ".UFI"));
        if (!file && errno == ENOENT) throw RIR_STS_FILE_UNREADABLE;
        if (!file) {
            RirDebugPrintf("\nUnable to find file %s in current directory\n. Please try again with different directory\n", name.c_str());
            throw RIR_STS_FILE_NOT_FOUND;
        }
        const FileHeader header = readHeader(file);
        if (std::fseek(file.get(), long(sizeof header + header_.images * sizeof(ImageHeader)), SEEK_SET) != 0)
            throw RIR_STS_FILE_UNREADABLE;
        constexpr const char* otherFolder = "Please try again with different directory\n";
        if (std::string_view(header.magic, sizeof header.magic) != magic) {
            RirDebugPrintf("Invalid ZRT data file in current directory\n. %s", otherFolder);
            throw RIR_STS_FILE_NOT_FOUND;
        }
        if (header.build != header_.build) {
            RirDebugPrintf("This file is from build B%4u, expecting B%4u.\n%s", header.build, header_.build, otherFolder);
            throw RIR_STS_FLASH_BUILDS_DIFFER;
        }
        if (header.disk != disk) {
            RirDebugPrintf("This file is disk %u, looking for file on disk %u.\n%s", header.disk, disk, otherFolder);
            throw RIR_STS_FLASH_WRONG_FILE;
        }
        return file;
    }

    static FileHeader readHeader(const File& file) {
        FileHeader header;
        if (std::fread(&header, sizeof header, 1, file.get()) != 1) throw RIR_STS_FILE_UNREADABLE;
        return header;
    }

    void append(const File& file) {
        RirDebugPrintf("Reading flash image file (Build %4u)\n\n", header_.build);
        const auto room = room_.subspan(position_);
        position_ += std::fread(room.data(), 1, room.size(), file.get());
        const bool more = std::fgetc(file.get()) != EOF;
        if (std::ferror(file.get())) throw RIR_STS_FILE_UNREADABLE;
        if (more) throw RIR_STS_FLASH_FILE_CORRUPT; // than any controller takes
    }

    const std::string baseName_;
    const std::span<std::uint8_t> room_;
    FileHeader header_{};
    std::size_t position_ = 0;
};

void checkSums(const AssembledImage& assembled) {
    const std::uint32_t sum = calcChecksum(assembled.bytes), ofItself = calcChecksum(bytesOf(assembled.header.checksum));
    if (!isOneOf(assembled.header.checksum, {sum, (sum - ofItself) & 0xFFFF})) { // most files were summed up before it stood in them
        RirDebugPrintf("Checksum Error: Expected checksum %04X, data checksums to %04X\n", assembled.header.checksum, sum);
        throw RIR_STS_FLASH_FILE_CORRUPT;
    }
    for (std::size_t i = 0; i < assembled.images.size(); ++i) {
        const ImageHeader& image = assembled.images[i];
        const std::uint32_t sum = calcChecksum(assembled.of(image));
        if (sum == image.checksum) continue;
        RirDebugPrintf("Checksum Error: Image %zu checksum %04X expected, %04X found\n", i, image.checksum, sum);
        throw RIR_STS_FLASH_FILE_CORRUPT;
    }
}

// ---- Whom an image is for ----

// The directory inside an image: empty when there is none.
Bytes locateFlashDirectory(Bytes bytes) {
    const std::string_view text(reinterpret_cast<const char*>(bytes.data()), bytes.size());
    return bytes.subspan(std::min(text.find("*** VELMORA FLASH DIRECTORY *** "), bytes.size()));
}

// The OEM id that an image names, or -1. Entries that point out of the image name none.
int GetOemId(Bytes directory, Bytes data) {
    constexpr std::size_t maskAt = 116, entriesAt = 144, entrySize = 64, entries = 32, oemIdAt = 156;
    constexpr std::uint32_t kindBits = 0xF000, oemBlock = 0x5000;
    int oemId = -1;
    attempt([&] {
        const auto mask = take<std::uint32_t>(directory, maskAt);
        for (std::size_t i = 0; i < entries; ++i) {
            const std::size_t entryAt = entriesAt + i * entrySize;
            if (!(mask >> i & 1) || (take<std::uint32_t>(directory, entryAt) & kindBits) != oemBlock) continue;
            oemId = take<std::uint16_t>(data, take<std::uint32_t>(directory, entryAt + 4) + oemIdAt);
            return;
        }
    });
    return oemId;
}

void checkOem(FSAAPI_CONTEXT& c, const AssembledImage& assembled) {
    constexpr int lowByte = 0xFF;
    const int oemId = GetOemId(locateFlashDirectory(assembled.bytes), assembled.data());
    if (oemId == -1 || (oemId & lowByte) == lowByte) return;
    std::uint32_t ofController = 0;
    if (mayRefuse([&] { ofController = CT_GetOemId(c); }) != RIR_STS_SUCCESS) return;
    RirDebugPrintf("RirCreateUFIfromFile: OemIdFromFile 0x%02X OemIdFromAdapter: 0x%02X\n", oemId, ofController);
    if (std::uint32_t(oemId & lowByte) != ofController) throw RIR_STS_FLASH_WRONG_CONTROLLER;
}

// ---- Flash commands ----

constexpr std::uint32_t pieceSize = 224;
enum FlashOperation : std::uint32_t {
    readPciIds = 17,
    startOnRequest = 0x12,
    writePiece = 0x12033,
    startTransfer = 0x1205A,
    completeTransfer = 0x12066,
    startSecondArea = 0x1206D,
    readBack = 0x12078,
    readBackSecondArea = 0x120C8,
};
struct FlashBlock {
    std::uint32_t first = 0;  // an offset
    std::uint32_t second = 0; // a length
    std::uint32_t operation;
    std::array<std::uint8_t, pieceSize> data{};
};
static_assert(sizeof(FlashBlock) == 236);

void sendFlash(FSAAPI_CONTEXT& c, FlashBlock& block) {
    constexpr std::uint32_t flashObject = 0x10610299;
    SCSI_sendfib(c, flashObject, FlashCommand, bytesOf(block));
}

RIR_PCI_IDS pciIds(FSAAPI_CONTEXT& c) {
    FlashBlock block{.operation = readPciIds};
    sendFlash(c, block);
    return take<RIR_PCI_IDS>(bytesOf(std::as_const(block)));
}

void flash_chunks(FSAAPI_CONTEXT& c, Bytes image) {
    const RirApiEntryExit trace("flash_chunks");
    RirDebugPrintf("Sending: \n");
    readPieces(std::uint32_t(image.size()), pieceSize, [&](std::uint32_t offset, std::uint32_t length) {
        FlashBlock block{offset, length, writePiece};
        std::ranges::copy(image.subspan(offset, length), block.data.begin());
        sendFlash(c, block);
        return length;
    });
    FlashBlock complete{.operation = completeTransfer};
    sendFlash(c, complete);
}

// Whether the controller's flash holds the image.
bool compare_chunks(FSAAPI_CONTEXT& c, Bytes image, FlashOperation operation) {
    const RirApiEntryExit trace("compare_chunks");
    RirDebugPrintf("Comparing: \n");
    const auto total = std::uint32_t(image.size());
    return total == readPieces(total, pieceSize, [&](std::uint32_t offset, std::uint32_t length) {
               FlashBlock block{offset, length, operation};
               sendFlash(c, block);
               if (std::ranges::equal(image.subspan(offset, length), std::span(block.data).first(length))) return length;
               RirDebugPrintf("Compare Error in block starting at offset: %d (%#x)\n", offset, offset);
               return 0U;
           });
}

struct FlashArea {
    FlashOperation start, readBack;
};

// Where an image goes. Ids that are not known are for controllers with supplement information only.
bool areaOf(const FSAAPI_CONTEXT& c, std::uint32_t id, bool startFlag, FlashArea& area) {
    area = {startFlag ? startOnRequest : startTransfer, readBack};
    if (isOneOf(id, {1, 4, 5, 7, 11, 14, 15, 16})) {
        area.start = startTransfer;
    } else if (id == 2 || id == 6) {
        area = {startSecondArea, readBackSecondArea};
    } else if (!isOneOf(id, {8, 9, 10, 12, 22, 23, 24, 25, 26})) {
        const bool known = c.option(OPT_SUPPLEMENT);
        RirDebugPrintf(known ? "Handling a Controller with ImageID %d!!!\n" : "Unknown ImageID %d.  Skipping...\n", id);
        return known;
    }
    return true;
}

// Some boards take firmware from a certain build on, or with a certain layout only.
void checkAge(FSAAPI_CONTEXT& c, const AssembledImage& assembled) {
    std::uint32_t oemId = 0;
    mayRefuse([&] { oemId = CT_GetOemId(c); });
    const std::uint32_t newestRefused = lookUp(oemId, {{12, 4526}, {8, 3060}, {10, 3060}, {9, 2971}, {13, 2971}, {14, 2971}}, 0);
    if (newestRefused != 0 && assembled.header.build <= newestRefused) throw RIR_STS_FLASH_VERSION_TOO_OLD;
}

void checkLayout(const FSAAPI_CONTEXT& c, const AssembledImage& assembled) {
    constexpr std::uint32_t wantedLayout = 0x00014655;
    constexpr std::size_t markerAt = 0x240000, wordAt = markerAt + 80;
    constexpr std::array<std::uint32_t, 4> marker{0xFF00FF00, 0xEEE1E111, 0xDDDD2222, 0xC5C5C5C5};
    const Bytes data = assembled.data();
    if (!c.option(OPT_FLASH_LAYOUT_MARKER) || data.size() < wordAt + 4 || take<std::array<std::uint32_t, 4>>(data, markerAt) != marker)
        return;
    if (take<std::uint32_t>(data, wordAt) != wantedLayout) throw RIR_STS_FLASH_VERSION_TOO_OLD;
}

// New firmware may describe the board anew.
void refreshSupplement(FSAAPI_CONTEXT& c) {
    attempt([&] {
        const auto supplement = ask<_ADAPTER_SUPPLEMENT_INFO_STRUCT>(c, FIB_SUPPLEMENT_INFO);
        if (supplement.version > 5) std::ranges::copy(supplement.block104, c.info.supplementBlock104);
        if (supplement.version > 7) std::ranges::copy(supplement.block116, c.info.supplementBlock116);
    });
}

} // namespace

RIR_STATUS RirGetPCIIds(void* handle, RIR_PCI_IDS* ids) {
    return entry<Gate::Read>("RirGetPCIIds", handle, [&](FSAAPI_CONTEXT& c) {
        if (!ids) throw RIR_STS_BAD_PARAMETER;
        *ids = pciIds(c);
    });
}

RIR_STATUS RirCreateUFIfromFile(void* handle, const char* baseName, void* buffer) {
    return entry<Gate::Read>("RirCreateUFIfromFile", handle, [&](FSAAPI_CONTEXT& c) {
        if (!baseName || !buffer) throw RIR_STS_BAD_PARAMETER;
        const std::span<std::uint8_t> room(static_cast<std::uint8_t*>(buffer), flashBufferSize);
        FileSet(baseName, room).assemble();
        const AssembledImage assembled(room);
        checkSums(assembled);
        checkOem(c, assembled);
    });
}

RIR_STATUS RirUpdateFlashImages(void* buffer, std::uint32_t mode, void* handle, std::uint32_t startOnRequest) {
    return entry<Gate::Read>("RirUpdateFlashImages", handle, [&](FSAAPI_CONTEXT& c) {
        constexpr std::uint32_t onlyVerify = 0, update = 1; // in any other mode differences do not count
        constexpr std::uint32_t writes = 1;                 // the bit of all modes that write
        if (!buffer) throw RIR_STS_BAD_PARAMETER;
        if (mode & writes && !c.writable()) throw RIR_STS_NOT_READ_WRITE;
        const AssembledImage assembled({static_cast<const std::uint8_t*>(buffer), flashBufferSize});
        const FileHeader& header = assembled.header;
        const RIR_PCI_IDS ids = pciIds(c);
        const bool isForThisController = std::uint16_t(header.vendor) == ids.vendor && std::uint16_t(header.device) == ids.device &&
                                         std::uint16_t(header.subVendor) == ids.subVendor &&
                                         std::uint16_t(header.subDevice) == ids.subDevice;
        if (!isForThisController) {
            RirDebugPrintf("Firmware Update: %s file does not match controller type:\n", mode & writes ? "Error" : "Warning");
            if (mode & writes) throw RIR_STS_FLASH_WRONG_CONTROLLER;
        }
        if (mode & writes) checkAge(c, assembled);
        checkLayout(c, assembled);
        std::optional<CAdapterLockHandler::FirmwareUpdate> alone; // the pieces of two images would mix in the flash
        if (mode & writes) alone.emplace(c.channel.adapterName);

        bool any = false;
        for (const ImageHeader& image : assembled.images) {
            FlashArea area;
            if (mode & writes) RirDebugPrintf("Writing image %d\n", image.id);
            if (!areaOf(c, image.id, startOnRequest != 0, area)) continue;
            any = true;
            if (mode & writes) {
                FlashBlock begin{0, image.length, area.start};
                sendFlash(c, begin);
                flash_chunks(c, assembled.of(image));
            }
            const bool isSame = compare_chunks(c, assembled.of(image), area.readBack);
            if (!isSame && mode == update) throw RIR_STS_FLASH_VERIFY_FAILED;
            if (!isSame && mode == onlyVerify) throw RIR_STS_FLASH_DIFFERS;
        }
        if (!any) throw RIR_STS_FLASH_IMAGE_NOT_SUPPORTED;
        if (mode == update && c.option(OPT_SUPPLEMENT)) refreshSupplement(c);
    });
}
