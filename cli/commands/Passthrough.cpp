// PASSTHROUGH sends a SCSI command to a device.
#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <string>
#include <vector>

#include "cli/ZentFunction.h"
#include "storlib/util/Blocks.h"
#include "storlib/util/HostFile.h"
#include "storlib/util/SCSICommand.h"

namespace {

constexpr std::uint32_t blocks = 0; // as a unit: the device's own, whatever their size

// Direction and length of common commands: a number of `width` bytes at `at` in the command block, times the unit.
// clang-format off
constexpr struct Operation {
    unsigned char code;
    EnumDirection direction;
    std::uint32_t at, width, unit;
} operations[] = {
    {0x00, directionNone, 0, 0, 0},
    {0x1B, directionNone, 0, 0, 0},
    {0x08, directionRead, 4, 1, blocks},
    {0x0A, directionWrite, 4, 1, blocks},
    {0x03, directionRead, 4, 1, 1},
    {0x1A, directionRead, 4, 1, 1},
    {0x15, directionWrite, 4, 1, 1},
    {0x12, directionRead, 3, 2, 1},
    {0x1C, directionRead, 3, 2, 1},
    {0x1D, directionWrite, 3, 2, 1},
    {0x25, directionRead, 0, 0, 8},
    {0x28, directionRead, 7, 2, blocks},
    {0x2A, directionWrite, 7, 2, blocks},
    {0x2E, directionWrite, 7, 2, blocks},
    {0x3C, directionRead, 6, 3, 1},
    {0x3B, directionWrite, 6, 3, 1},
    {0x4D, directionRead, 7, 2, 1},
    {0x5A, directionRead, 7, 2, 1},
    {0x5E, directionRead, 7, 2, 1},
    {0x4C, directionWrite, 7, 2, 1},
    {0x55, directionWrite, 7, 2, 1},
    {0x5F, directionWrite, 7, 2, 1},
    {0x85, directionWrite, 6, 1, 512},
    {0x88, directionRead, 10, 4, blocks},
    {0x8E, directionWrite, 10, 4, blocks},
    {0xA0, directionRead, 6, 4, 1},
    {0xA8, directionRead, 6, 4, blocks},
    {0xAA, directionWrite, 6, 4, blocks},
    {0xAE, directionWrite, 6, 4, blocks},
};
// clang-format on

constexpr std::uint32_t senseLength = 30;

struct Passthrough : ZentFunction {
    using ZentFunction::ZentFunction;

    int execute(Words& words) override {
        words.count(7);
        Adapter& adapter = controller(itself);
        const std::uint32_t channel = words.number();
        const std::vector<std::uint32_t> devices = words.numbers();
        loadCommand(words);

        if (devices.empty()) return done(Ret());
        AddrCollection targets;
        for (const std::uint32_t device : devices) {
            const auto* target = find<PhysicalDevice>(at(adapter, {channel, device}));
            if (!target) continue;
            if (lengthFor(target->getAddr()) > adapter.getMaxPassthroughBufferSize())
                refuse("Data length for the SCSI passthrough command is greater than the max supported value of %u bytes.\n",
                       adapter.getMaxPassthroughBufferSize());
            targets.addAddr(target->getAddr());
        }
        for (const Addr& target : targets) send(target);
        if (!run.returnCodes) notThere("The device specified does not exist.\n");
        return cmdLibraryResult;
    }

private:
    void loadCommand(Words& words) {
        constexpr struct {
            const char* word;
            EnumDirection direction;
        } directions[] = {{"read", directionRead},       {"readwithsense", directionReadSense},
                          {"write", directionWrite},     {"writewithsense", directionWriteSense},
                          {"notransfer", directionNone}, {"notransferwithsense", directionNoneSense}};
        const auto* typed = std::ranges::find_if(directions, [&](const auto& row) { return words.take(row.word); });
        typedLength = words.maybeNumber();
        loadBlock(words);

        known = std::ranges::find(operations, cdb[0], &Operation::code);
        const bool isKnown = known != std::end(operations);
        if (typed == std::end(directions) && !isKnown) throw Stop{cmdInvalidArguments};
        direction = typed != std::end(directions) ? typed->direction : known->direction;

        if (!typedLength && transfers() && !isKnown) throw Stop{cmdInvalidArguments};

        rawhex = words.take("rawhex");
        if (writes()) file = words.word();
    }

    // The bytes between "[" and "]", which may touch the first and the last one.
    void loadBlock(Words& words) {
        std::vector<unsigned char> bytes;
        std::string word = words.word();
        if (!word.starts_with('[')) throw Stop{cmdInvalidArguments};
        word.erase(0, 1);
        if (word.empty()) word = words.word();
        for (bool closed = false;; word = words.word()) {
            if ((closed = word.ends_with(']'))) word.pop_back();
            if (!closed || !word.empty()) {
                const std::uint32_t byte = word.empty() ? notANumber : asciiHex2int(word);
                if (byte > 0xFF) throw Stop{cmdInvalidArguments};
                bytes.push_back(static_cast<unsigned char>(byte));
            }
            if (closed) break;
        }
        const std::size_t size = bytes.size();
        if (size != 6 && size != 10 && size != 12 && size != 16) throw Stop{cmdInvalidArguments};
        cdb = Buffer(static_cast<std::uint32_t>(size), bytes.data());
    }

    std::uint64_t lengthFor(const Addr& address) {
        if (typedLength) return *typedLength;
        if (!transfers()) return 0;
        if (known->width == 0) return known->unit;
        std::uint64_t value = 0;
        for (std::uint32_t i = known->at; i < known->at + known->width; ++i) value = value << 8 | cdb.getByte(i);
        if (known->unit != blocks) return value * known->unit;
        if (value == 0 && cdb.getByte(0) < 0x20) value = 256; // the short forms of reading and writing
        const HardDrive* drive = find<HardDrive>(address);
        return blocksToBytes(value, drive ? drive->getBlockSize() : smallBlock);
    }

    bool transfers() const { return direction != directionNone && direction != directionNoneSense; }
    bool reads() const { return direction == directionRead || direction == directionReadSense; }
    bool writes() const { return direction == directionWrite || direction == directionWriteSense; }
    bool wantsSense() const { return direction != directionRead && direction != directionWrite && direction != directionNone; }

    void send(const Addr& address) {
        if (run.returnCodes) keepText(); // what the devices before it answered
        SCSICommand command(cdb, direction);
        const auto size = static_cast<std::uint32_t>(lengthFor(address));
        if (reads()) command.setReadData(Buffer(size));
        if (writes()) command.setWriteData(dataFromFile(size));
        if (wantsSense()) command.setSenseData(Buffer(senseLength));
        if (!rawhex) {
            print("CDB: ");
            for (std::uint32_t i = 0; i < cdb.Size(); ++i) print("%02X ", cdb.getByte(i));
            print("\n\n");
        }
        if (writes()) show("Bytes written to device: %u\n", size, command.getWriteData());
        confirm();

        const Ret result = run.library->scsiPassThruCommand(address, command);
        done(command.getScsiStatus() != 0 ? Ret(retFailure) : result); // the device refused it
        if (reads()) show("Bytes read from device: %u\n", size, command.getReadData());
        if (wantsSense()) {
            print("\n");
            show("Sense data bytes from device: %u\n", senseLength, command.getSenseData());
        }
        print("\n");
    }

    Buffer dataFromFile(std::uint32_t size) {
        Buffer data(size);
        const int source = HostFile::open(file, O_RDONLY);
        if (source < 0) refuse("Data file not found.\n");
        std::uint32_t count = 0;
        ssize_t got = 0;
        while (count < size && (got = ::read(source, data.Ptr() + count, size - count)) > 0) count += static_cast<std::uint32_t>(got);
        ::close(source);
        if (got < 0) refuse("Error reading data file.\n");
        if (count < size) refuse("Insufficient data read from data file.\n");
        print("Bytes read from data file: %u\n\n", count);
        return data;
    }

    void show(const char* heading, std::uint32_t size, const Buffer& data) {
        char* text = nullptr;
        std::size_t length = 0;
        std::FILE* stream = open_memstream(&text, &length);
        if (!stream) return;
        if (!rawhex) std::fprintf(stream, heading, size);
        rawhex ? data.RawHexPrint(stream) : data.Print(stream);
        std::fclose(stream);
        run.out.write({text, length});
        std::free(text);
    }

    EnumDirection direction = directionNone;
    Buffer cdb;
    const Operation* known = nullptr; // of the command block
    std::optional<std::uint32_t> typedLength;
    std::string file;
    bool rawhex = false;
};

} // namespace

extern const CommandRow passthroughRow{
    "PASSTHROUGH",
    make<Passthrough>,
    " PASSTHROUGH             | sends a passthrough SCSI command to a device\n",
    " Usage: PASSTHROUGH <Controller#> <Channel# ID#> <read|notransfer> [length] <[> <CDB> <]> [rawhex] [noprompt] [nologs]\n"
    " Usage: PASSTHROUGH <Controller#> <Channel# ID#> <readwithsense|notransferwithsense> [length] <[> <CDB> <]> [rawhex] [noprompt] "
    "[nologs]\n"
    "        PASSTHROUGH <Controller#> <Channel# ID#> <write> [length] <[> <CDB> <]> <Filename> [rawhex] [noprompt]\n"
    "        PASSTHROUGH <Controller#> <Channel# ID#> <writewithsense> [length] <[> <CDB> <]> <Filename> [rawhex] [noprompt]\n"
    "        PASSTHROUGH <Controller#> <Channel# ID#1-ID#2> <read> [length] <[> <CDB> <]> [rawhex] [noprompt]\n"
    "        PASSTHROUGH <Controller#> <Channel# ID#1, ID#2, #ID#3> <read> [length] <[> <CDB> <]> [rawhex] [noprompt]\n"
    " ===================================================================================\n"
    "\n"
    " Sends a passthrough SCSI command.  The CDB bytes are \n"
    " enclosed in square brackets, hex encoded, space-delimited,\n"
    " and must number 6, 10, 12 or 16 bytes.  Read data may be redirected to a\n"
    " file.  Write data is taken from the specified file.  Transfers are limited\n"
    " to 2048 bytes.  Transfer lengths are inferred for common SCSI CDBs but\n"
    " may be overridden using the length parameter.\n"
    " rawhex      : Displays Hex Data only of the Passthrough Response\n"
    " noprompt    : do not prompt for confirmation\n"
    "\n",
    Hidden,
};
