// IMAGEUPDATE and EXPANDERUPGRADE update the firmware of drives and enclosures.
#include <optional>
#include <string>
#include <utility>

#include "RaidModel/Interface/SES2EnclosureDevice.h"
#include "cli/ZentFunction.h"
#include "storlib/util/Date.h"

namespace {

class Download : public ZentFunction {
protected:
    using ZentFunction::ZentFunction;

    void checkChunk(const Adapter& adapter, std::uint32_t chunk) {
        if (chunk > adapter.getMaxPassthroughBufferSize())
            refuse("Chunk size specified in the command is greater than the max supported value of %d bytes.\n",
                   adapter.getMaxPassthroughBufferSize());
    }
};

constexpr std::int32_t restart = 10000; // ms that a drive needs with its new firmware

// Keeps the drive's other requests waiting while it lives.
class Quiet {
public:
    Quiet(Adapter& adapter, HardDrive& drive) : adapter(adapter), drives{drive.getAddr()} {}
    ~Quiet() { end(); }
    Quiet(const Quiet&) = delete;
    Quiet& operator=(const Quiet&) = delete;

    Ret begin() {
        const Ret result = adapter.protectHardDriveSet(drives, false, true);
        holds = result.getReturn() == retSuccess;
        return result;
    }
    Ret end() {
        if (!std::exchange(holds, false)) return Ret();
        const Ret result = release();
        if (result.getReturn() == retSuccess) return result;
        MilliSleep(restart); // the controller may be busy with a drive that starts anew
        return release();
    }

private:
    Ret release() { return adapter.protectHardDriveSet(drives, false, false); }

    Adapter& adapter;
    AddrCollection drives;
    bool holds = false;
};

class ImageUpdate : public Download {
public:
    using Download::Download;

    int execute(Words& words) override {
        words.count(8, 13);
        words.choice({"DEVICE"});
        const DeviceId id{words.number(), words.number()};
        loadArguments(words);

        Adapter& adapter = controller(itself);
        HardDrive* drive = find<HardDrive>(device<PhysicalDevice>(at(adapter, id), "").getAddr());
        if (!drive) return done(Ret(retNotSupported));
        checkChunk(adapter, chunk);
        print(
            "\nUpdating a hard disk with an invalid image file may render the hard disk unusable. "
            "Please make sure you have the correct image file.\n\n"
            "You must restart the system for firmware updates to take effect.\n");
        confirm();
        if (!isSata(*drive) && !isSas(*drive)) refuse("interface type not supported");
        const Ret read = drive->readDriveFirmwareFile(file.c_str(), drive->getImageBuffer());
        if (read.getReturn() == retBadParam) refuse("%s is no image file.\n", file.c_str()); // a pipe, or larger than any image
        return read.getReturn() == retSuccess ? update(adapter, *drive) : done(read);
    }

private:
    void loadArguments(Words& words) {
        chunk = words.number();
        if (!chunk) throw Stop{cmdInvalidArguments};
        file = words.word();
        mode = words.maybeNumber();
        words.take("forcelog");
        quiesce = !words.take("noquiesce");
        rescan = words.take("RESCAN");
        words.take("noprompt");
        if (run.debug) print("IMAGEUPDATE: file: %s\n", file.c_str());
        words.end();
    }

    int update(Adapter& adapter, HardDrive& drive) {
        finishInAnyCase();
        Quiet quiet(adapter, drive);
        if (quiesce && quiet.begin().getReturn() != retSuccess) {
            print("Failed\n");
            return cmdFailed;
        }
        const Ret sent = isSata(drive) ? drive.upgradeSATADriveFirmware(file.c_str(), chunk, static_cast<unsigned char>(mode.value_or(3)))
                                       : drive.upgradeSASDriveFirmware(file.c_str(), chunk, static_cast<unsigned char>(mode.value_or(7)));
        const bool succeeded = sent.getReturn() == retSuccess;
        if (succeeded && quiesce) MilliSleep(restart);
        if (quiet.end().getReturn() != retSuccess) {
            print("Unprotect failed on the HardDrive set\n");
            return cmdFlashUnfinished;
        }
        if (succeeded && rescan && adapter.rescanMarker != rescanRunning) run.library->syncRescan(adapter.getAddr());
        print(succeeded ? "Succeeded\n" : "Failed\n");
        return succeeded ? cmdFlashed : cmdAborted;
    }

    std::uint32_t chunk = 0;
    std::string file;
    std::optional<std::uint32_t> mode;
    bool quiesce = true, rescan = false;
};

class ExpanderUpgrade : public Download {
public:
    using Download::Download;

    int execute(Words& words) override {
        constexpr std::uint32_t usualChunk = 65536, usualForLogic = 1024; // which travels in pages of less than 2 KB
        words.count(8, 11);
        words.choice({"ENCLOSURE"});
        const DeviceId id{words.number(), words.number()};
        const std::optional<std::uint32_t> given = words.maybeNumber();
        if (given == 0u) throw Stop{cmdInvalidArguments};
        const auto type = static_cast<Type>(words.choice({"expander", "mfg", "cpld"}));
        const std::uint32_t chunk = given.value_or(type == cpld ? usualForLogic : usualChunk);
        const std::string file = words.word();
        const std::uint32_t mode = words.maybeNumber().value_or(2);
        if (mode != 2 && mode != 6 && mode != 7) invalid("Invalid expander upgrade mode (%d) specified in the command.\n", mode);
        words.take("noprompt");
        words.end();

        Adapter& adapter = controller(itself);
        auto& enclosure = device<SES2EnclosureDevice>(at(adapter, id), "The device specified is not an enclosure device.\n\n");
        checkChunk(adapter, chunk);
        if (same(enclosure.getModel(), "Virtual SGPIO")) refuse("Expander upgrade is not supported on a Virtual SGPIO enclosure device.\n");
        const unsigned char bufferID = bufferOf(enclosure, type);
        if (enclosure.readSESFirmwareFile(file.c_str(), *enclosure.getSESImageBuffer()).getReturn() != retSuccess)
            refuse("\nReading the expander firmware/manufacturing image file failed\n");
        print(
            "\nUpdating the enclosure device with an invalid image file may render the enclosure device unusable. "
            "Please make sure you have the correct image file.\n"
            "You must power cycle the system for firmware updates to take effect.\n");
        confirm();
        finishInAnyCase();

        const Ret sent = type == cpld
                             ? enclosure.upgradeSASExpanderCPLDImage(file.c_str(), chunk)
                             : enclosure.upgradeSASExpanderFirmware(file.c_str(), chunk, static_cast<unsigned char>(mode), bufferID);
        if (sent.getReturn() == retSuccess) return cmdFlashed;
        constexpr const char* images[] = {"firmware", "manufacturing", "CPLD image"};
        print("\nExpander %s upgrade failed\n", images[type]);
        return cmdFailed;
    }

private:
    enum Type { expander, manufacturing, cpld };

    // Of the enclosure's buffers, the one that takes this image.
    unsigned char bufferOf(SES2EnclosureDevice& enclosure, Type type) {
        if (type != expander) return type == manufacturing;
        constexpr std::uint32_t expectedBuffer = 19; // of the first status descriptor
        const Buffer status = enclosure.getPage0E();
        if (status.Size() <= expectedBuffer) refuse("\nCould not find download microcode status page for the SES enclosure\n");
        return status.getByte(expectedBuffer);
    }
};

} // namespace

extern const CommandRow imageUpdateRow{
    "IMAGEUPDATE",
    make<ImageUpdate>,
    " IMAGEUPDATE             | update physical device firmware\n",
    " Physical  Device Usage : IMAGEUPDATE <Controller#> DEVICE <Channel# ID# ChunkSize# Filename> [Mode#] [Rescan] [noprompt]\n"
    " ===================================================================================\n"
    "\n"
    "  DEVICE parameters\n"
    "    Channel# ID#      : Channel and ID of the device whose firmware will be updated\n"
    "    ChunkSize#        : ChunkSize# is the chunk size in bytes to be used for firmware update\n"
    "    Filename          : Name of the device firmware update file\n"
    "    Rescan            : Performs a rescan on available drives on the controller after the imageupdate is completed\n"
    "\n"
    "    Mode options for Physical Devices\n"
    "    =================================\n"
    "    Mode#             : Mode# is the mode to be used for device firmware update.\n"
    "                        Default values used for supported devices are\n"
    "                      : SATA 3-Download with offsets and save image for immediate and future use\n"
    "                      : SAS  7-Download microcode with offsets, save, and activate\n"
    "\n"
    "    Example           : ... imageupdate 1 device 0 83 16384 ados.lod 3\n",
};

extern const CommandRow expanderUpgradeRow{
    "EXPANDERUPGRADE",
    make<ExpanderUpgrade>,
    " EXPANDERUPGRADE         | updates expander firmware\n",
    " Enclosure Device Usage : EXPANDERUPGRADE <Controller#> ENCLOSURE <Channel# ID#> [ChunkSize#] <UpgradeType> <Filename> [Mode#] "
    "[noprompt]\n"
    "\n"
    "  ENCLOSURE DEVICE parameters\n"
    "    ChunkSize#        : ChunkSize# is the chunk size in bytes to be used for  the Image update\n"
    "                      : Default Value is 65536 Bytes\n"
    "    UpgradeType       : Type of Upgrade to perform on the Enclosure Device\n"
    "                      : EXPANDER - To upgrade the firmware image on the expander.\n"
    "                      : MFG      - To upgrade the manufacturing image on the expander.\n"
    "                      : CPLD     - To upgrade the CPLD image on the expander.\n"
    "    Mode options for Enclosure Devices\n"
    "    ==================================\n"
    "    Mode              : Mode# is the mode to be used for Enclosure Device firmware update\n"
    "\t\t\t    This is applicable for EXPANDER and MFG upgrade types. \n"
    "\t\t\t    Please refer expander vendor manual for the supported mode options.\n"
    "                      : 2 - Download Microcode Data ONLY, requires system reset or \n"
    "                            power cycle to activate. This is the default mode.\n"
    "                      : 6 - Download Microcode with offsets and activate.\n"
    "                      : 7 - Download Microcode with offsets, save and activate.\n"
    "\n",
};
