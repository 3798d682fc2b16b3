// SMARTSTATS reports the health of one drive, GETSMARTSTATS the statistics of all.
#include <array>
#include <cstring>
#include <optional>
#include <string>

#include "RaidModel/Implementation/Qor/QorSmart.h"
#include "cli/ZentFunction.h"
#include "cli/commands/Shared.h"
#include "cli/display/Show.h"
#include "storlib/util/Blocks.h"
#include "storlib/util/SCSICommand.h"

namespace {

using enum SCSICommand::LogPage;

constexpr const char* notAvailable = "Not available";

const char* heading(bool sas) {
    return sas ? "\nSMART STATS FOR SAS:\n--------------------\n\n" : "\nSMART STATS FOR SATA:\n---------------------\n\n";
}

struct GetSmartStats : ZentFunction {
    using ZentFunction::ZentFunction;

    int execute(Words& words) override {
        words.count(3, 4);
        Adapter& adapter = controller(allToSucceed);
        const bool tabular = words.take("tabular");
        for (const bool sas : {false, true}) {
            std::string text;
            run.out.write(heading(sas));
            done(fetchSmartStats(run, adapter.getAddr(), sas, text));
            if (tabular)
                printXML(run.out, text);
            else
                run.out.write(text + "\n");
        }
        return cmdLibraryResult;
    }
};

// The last eight bytes of a parameter's data.
std::uint64_t number(const LogParameter& parameter) {
    std::uint64_t value = 0;
    for (std::uint32_t i = 4; i < parameter.data.Size(); ++i) value = value << 8 | parameter.data.getByte(i);
    return value;
}

struct SmartStats : ZentFunction {
    using ZentFunction::ZentFunction;

    int execute(Words& words) override {
        words.count(5, 5);
        const std::uint32_t channel = words.number(), id = words.number();
        Adapter& adapter = controller(itself);
        drive = &device<HardDrive>(at(adapter, {channel, id}), "The requested feature is not supported on this device.\n");
        if (!isSas(*drive) && !isSata(*drive)) refuse("Interface type not supported.\n");
        printControllerInfo(adapter);
        printDeviceInfo();
        if (isAsleep(*drive)) refuse("The device is either powererd off or in a slow state\n");
        return isSas(*drive) ? sasSmartsStats() : sataSmartsStats();
    }

private:
    void printControllerInfo(Adapter& adapter) {
        print("\nController# %u:\n---------------\n", adapter.getAdapterID() + 1);
        line("Controller Model", "%s %s", adapter.getDeviceVendor(), adapter.getDeviceName());
        line("Controller Serial Number", "%s", toUpper(std::string(adapter.getSerialNumString()).substr(0, 32)).c_str());
        print("\n");
    }

    void printDeviceInfo() {
        const bool sas = isSas(*drive);
        const std::uint32_t blockSize = drive->getBlockSize();
        const unsigned long long bytes = blocksToBytes(drive->getSize(), blockSize);
        print("Physical Device Information:\n----------------------------\n");
        line("Channel", "%u", drive->getChannelID());
        line("Device", "%u", drive->getDeviceID());
        line("Vendor", "%s", drive->getVendor());
        line("Model", "%s", drive->getModel());
        line("Firmware", "%s", drive->getFirmwareLevel());
        printSerialNumber(line, *drive);
        if (drive->getWWN0() || drive->getWWN1()) {
            drive->updateWWN();
            line("World-wide name", "%s", toLower(drive->getWWN()).c_str());
        }
        line("Total Size", "%llu bytes [%.2f TB]", bytes, static_cast<double>(bytes) / 1099511627776.0);
        if (blockSize)
            line("Logical Block Size", sas ? "%u bytes" : "%u bytes logical/physical ", blockSize);
        else
            line("Logical Block Size", "Unknown");
        line("Device Type", sas ? "SAS" : "SATA");
        print("\n%s", heading(sas));
    }

    // The answer of the drive, unless it failed.
    std::optional<Buffer> ask(SCSICommand& command) {
        if (drive->scsiPassThruCommand(command).getReturn() != retSuccess || command.getScsiStatus() != 0) return {};
        return command.getReadData();
    }

    // ---- SATA ----

    int sataSmartsStats() {
        constexpr std::uint32_t first = 2, size = 12, most = 30;
        constexpr unsigned char returnStatus[] = {0xA1, 0x06, 0, 0xDA, 0, 0, 0x4F, 0xC2, 0, 0xB0, 0, 0}; // it moves no data
        SCSICommand status(Buffer(sizeof returnStatus, returnStatus), directionNone), readData;
        readData.initRead(0xD0, 0xB0, directionRead);
        line("SMARTHealthStatus", ask(status) && !drive->getPfaError() ? "Passed" : "Failed/Unknown");
        print("\n");
        const auto data = ask(readData);
        if (!data) {
            print("The SMART read command failed for SATA drive\n");
            return cmdFailed;
        }
        print("ID# ATTRIBUTE_NAME          CURRENT WORST RAW_VALUE\n");
        for (std::uint32_t at = first; at < first + most * size; at += size) {
            const unsigned char id = data->getByte(at);
            if (!id) break;
            std::uint64_t raw = std::uint64_t(le16(*data, at + 9)) << 32 | le32(*data, at + 5);
            if (id == 190 || id == 194) raw &= 0xFF; // the temperature; the rest are its extremes
            if (id == 9) raw &= 0xFFFFFFFF;          // the hours; the rest are their fractions
            print("%3d %-23s %7d %5d %llu\n", id, smartAttributeName(id, drive->IsNonSpinning()), data->getByte(at + 3),
                  data->getByte(at + 4), static_cast<unsigned long long>(std::min<std::uint64_t>(raw, 0xFFFFFFFF)));
        }
        return cmdCompleted;
    }

    // ---- SAS ----

    // A log page that the drive has; its parameters, or nothing when it could not be read.
    std::optional<std::vector<LogParameter>> logPage(unsigned char code) {
        SCSICommand command;
        command.initLogSenseCommand(code);
        const auto page = ask(command);
        if (!page) return {};
        return logParameters(*page);
    }

    static const LogParameter* find(const std::optional<std::vector<LogParameter>>& page, std::uint32_t code) {
        if (!page) return nullptr;
        const auto found = std::ranges::find(*page, code, &LogParameter::code);
        return found != page->end() ? &*found : nullptr;
    }

    void value(const char* label, std::optional<std::uint64_t> number) {
        if (number)
            line(label, "%llu", static_cast<unsigned long long>(*number));
        else
            line(label, notAvailable);
    }

    int sasSmartsStats() {
        SCSICommand supported;
        supported.initLogSenseCommand(supportedPages);
        const auto list = ask(supported);
        if (!list) refuse("The supported log pages command failed\n");
        std::array<bool, 64> has{};
        for (std::uint32_t i = 0; i < be16(*list, 2); ++i) has[list->getByte(4 + i) & 0x3F] = true;

        health(has[exceptionPage]);
        temperatures(has[temperaturePage]);
        if (const auto defects = grownDefects())
            line("ElementsInGrownDefectList", "%u", *defects);
        else
            line("ElementsInGrownDefectList", "Unknown");
        value("TotalUncorrectedReadErrors", has[readErrorPage] ? uncorrected(readErrorPage) : std::nullopt);
        value("TotalUncorrectedWriteErrors", has[writeErrorPage] ? uncorrected(writeErrorPage) : std::nullopt);
        if (has[cachePage]) cacheStatistics();
        factoryStatistics();
        return cmdCompleted;
    }

    void health(bool supported) {
        const auto page = supported ? logPage(exceptionPage) : std::nullopt;
        const LogParameter* exception = find(page, 0);
        if (exception && exception->data.getByte(4))
            line("SMARTHealthStatus", "ASC: %d ASCQ: %d", exception->data.getByte(4), exception->data.getByte(5));
        else
            line("SMARTHealthStatus", page ? "Passed" : notAvailable);
    }

    void temperatures(bool supported) {
        const auto page = supported ? logPage(temperaturePage) : std::nullopt;
        const auto show = [&](const char* label, std::uint32_t code) {
            const LogParameter* degrees = find(page, code);
            value(label,
                  degrees && degrees->data.getByte(5) != 255 ? std::optional<std::uint64_t>(degrees->data.getByte(5)) : std::nullopt);
        };
        show("Current Drive Temperature in Celcius", 0);
        if (supported) show("Drive Trip Temperature in Celcius", 1);
    }

    std::optional<std::uint32_t> grownDefects() {
        for (const bool longForm : {true, false}) {
            SCSICommand command;
            longForm ? command.initReadDefectData12() : command.initReadDefectData10();
            const auto header = ask(command);
            const int format = header ? header->getByte(1) & 7 : 7;
            if (format != 0 && format != 3 && format != 4 && format != 5) continue;
            return (longForm ? be32(*header, 4) : be16(*header, 2)) / (format == 0 ? 4 : 8);
        }
        return {};
    }

    std::optional<std::uint64_t> uncorrected(unsigned char code) {
        const auto page = logPage(code);
        const LogParameter* total = find(page, 6);
        if (!total || total->data.getByte(3) > 8) return {};
        return number(*total);
    }

    void cacheStatistics() {
        const auto page = logPage(cachePage);
        if (!page) return line("Seagate Cache Info is not available.", notAvailable);
        std::size_t next = 0; // the values come in this order, whatever their codes
        for (const char* label :
             {"Blocks sent to initiator", "Blocks received from initiator", "Blocks read from cache and sent to initiator",
              "Number of read and write commands whose size <= segment size",
              "Number of read and write commands whose size >= segment size"}) {
            value(label, next < page->size() ? std::optional(number((*page)[next])) : std::nullopt);
            ++next;
        }
    }

    void factoryStatistics() {
        const auto page = logPage(factoryPage);
        if (!page) return line("Seagate Factory info is not available.", notAvailable);
        const LogParameter *minutesUp = find(page, 0), *minutesToTest = find(page, 8);
        value("Number of hours powered up", minutesUp ? std::optional(number(*minutesUp) / 60) : std::nullopt);
        value("Number of minutes until next internal SMART test", minutesToTest ? std::optional(number(*minutesToTest)) : std::nullopt);
    }

    const Fields line{run.out, 0, 65};
    HardDrive* drive = nullptr;
};

} // namespace

Ret fetchSmartStats(Run& run, const Addr& address, bool sasDrives, std::string& text) {
    std::uint32_t size = 3 << 20;
    text.assign(size, '\0');
    const Ret result =
        sasDrives ? run.library->getSASSmartStats(address, text.data(), size) : run.library->getSmartStats(address, text.data(), size);
    text.resize(result.getReturn() == retSuccess ? std::strlen(text.c_str()) : 0);
    return result;
}

extern const CommandRow smartStatsRow{
    "SMARTSTATS",
    make<SmartStats>,
    " SMARTSTATS              | displays SMARTSTATS for a single drive in SMARTCTL format\n",
    " Usage: SMARTSTATS <Controller#> <Channel# ID#>\n"
    " ===================================================================================\n"
    "\n"
    " Channel# ID#   : The Channel and ID of the physical device on which SMARTSTATS\n"
    "                  is required.\n",
    Hidden,
};

extern const CommandRow getSmartStatsRow{
    "GETSMARTSTATS",
    make<GetSmartStats>,
    " GETSMARTSTATS           | gets the SMART statistics\n",
    " Usage GETSMARTSTATS <Controller#> [tabular] [nologs]\n"
    " ===================================================================================\n"
    "\n"
    " Obtains SMART statistics of all the hard drives attached to the controller.\n"
    " tabular : Displays the specified log in tabular (vs XML) format.\n",
};
