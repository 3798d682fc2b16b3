// What the drives say of their own health. Readers cut and join these documents at fixed places, so their form is exact.
#include "RaidModel/Implementation/Qor/QorSmart.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <optional>
#include <stdexcept>
#include <string_view>

#include "RaidModel/Implementation/Qor/QorAdapter.h"
#include "RaidModel/Implementation/Qor/QorFrame.h"
#include "RaidModel/Implementation/Qor/QorHardDrive.h"
#include "RaidModel/Implementation/Qor/QorReport.h"
#include "storlib/util/SCSICommand.h"

namespace {

// Collects health data from the drives and writes it as XML. SATA drives give a table of
// attributes, which is decoded and named; SAS drives give single values from log pages and the
// defect list. smartDocument frames the attributes of all drives of one interface, and
// getSmartStats also keeps its text for the cached getters. mergeSmartStats joins two such
// documents and getSmartInfoById cuts an attribute out of a report, so both depend on the exact
// text of the tags.
enum DriveKind { anyDrive, rotating, solidState };

// An entry without a kind names the attribute on both sorts of drives; one with a kind does so
// only on drives of that kind.
struct SmartAttribute {
    std::uint32_t id;
    const char* name;
    DriveKind kind = anyDrive;
};

// clang-format off
constexpr SmartAttribute smartAttributes[] = {
    {1, "Raw_Read_Error_Rate"}, {2, "Throughput_Performance"}, {3, "Spin_Up_Time"}, {4, "Start_Stop_Count"},
    {5, "Reallocated_Sector_Ct"}, {6, "Read_Channel_Margin", rotating}, {7, "Seek_Error_Rate", rotating},
    {8, "Seek_Time_Performance", rotating}, {9, "Power_On_Hours"}, {10, "Spin_Retry_Count", rotating},
    {11, "Calibration_Retry_Count", rotating}, {12, "Power_Cycle_Count"}, {13, "Read_Soft_Error_Rate"},
    {175, "Program_Fail_Count_Chip", solidState}, {176, "Erase_Fail_Count_Chip", solidState}, {177, "Wear_Leveling_Count", solidState},
    {178, "Used_Rsvd_Blk_Cnt_Chip", solidState}, {179, "Used_Rsvd_Blk_Cnt_Tot", solidState},
    {180, "Unused_Rsvd_Blk_Cnt_Tot", solidState}, {181, "Program_Fail_Cnt_Total"}, {182, "Erase_Fail_Count_Total", solidState},
    {183, "Runtime_Bad_Block"}, {184, "End-to-End_Error"}, {187, "Reported_Uncorrect"}, {188, "Command_Timeout"},
    {189, "High_Fly_Writes", rotating}, {190, "Airflow_Temperature_Cel"}, {191, "G-Sense_Error_Rate", rotating},
    {192, "Power-Off_Retract_Count"}, {193, "Load_Cycle_Count", rotating}, {194, "Temperature_Celsius"},
    {195, "Hardware_ECC_Recovered"}, {196, "Reallocated_Event_Count"}, {197, "Current_Pending_Sector"}, {198, "Offline_Uncorrectable"},
    {199, "UDMA_CRC_Error_Count"}, {200, "Multi_Zone_Error_Rate", rotating}, {201, "Soft_Read_Error_Rate", rotating},
    {202, "Data_Address_Mark_Errs", rotating}, {203, "Run_Out_Cancel"}, {204, "Soft_ECC_Correction"}, {205, "Thermal_Asperity_Rate"},
    {206, "Flying_Height", rotating}, {207, "Spin_High_Current", rotating}, {208, "Spin_Buzz", rotating},
    {209, "Offline_Seek_Performnce", rotating}, {220, "Disk_Shift", rotating}, {221, "G-Sense_Error_Rate", rotating},
    {222, "Loaded_Hours", rotating}, {223, "Load_Retry_Count", rotating}, {224, "Load_Friction", rotating},
    {225, "Load_Cycle_Count", rotating}, {226, "Load-in_Time", rotating}, {227, "Torq-amp_Count", rotating},
    {228, "Power-off_Retract_Count"}, {230, "Head_Amplitude", rotating}, {231, "Temperature_Celsius"}, {232, "Available_Reservd_Space"},
    {233, "Media_Wearout_Indicator", solidState}, {240, "Head_Flying_Hours", rotating}, {241, "Total_LBAs_Written"},
    {242, "Total_LBAs_Read"}, {250, "Read_Error_Retry_Rate"}, {254, "Free_Fall_Sensor", rotating},
};
// clang-format on

// What stands between the opening and the closing tag of the root element.
std::string_view content(std::string_view document, std::string_view root) {
    // The search leaves out the closing bracket, because the root tag may carry attributes. The
    // result is a view into the document, which has to outlive it.
    const std::size_t opening = document.find('<' + std::string(root));
    if (opening == document.npos) return {};
    // The last closing tag counts. For the root A, the document <A x="1">text</A> gives "text",
    // and one with a tag missing gives an empty view.
    const std::size_t start = document.find('>', opening), end = document.rfind("</" + std::string(root) + '>');
    return start == document.npos || end == document.npos || end < start ? std::string_view() : document.substr(start + 1, end - start - 1);
}

} // namespace

// An ID that is not in the table is unknown on every drive. A listed one of the wrong kind gets a
// name of its own: 7 on a non-spinning drive is Unknown_SSD_Attribute, 177 on a spinning one
// Unknown_HDD_Attribute.
const char* smartAttributeName(std::uint32_t id, bool nonSpinning) {
    const auto found = std::ranges::find(smartAttributes, id, &SmartAttribute::id);
    if (found == std::end(smartAttributes)) return "Unknown_Attribute";
    if (found->kind == rotating && nonSpinning) return "Unknown_SSD_Attribute";
    if (found->kind == solidState && !nonSpinning) return "Unknown_HDD_Attribute";
    return found->name;
}

// Either document may be null or empty. The first loses its closing tag, takes in what stands
// inside the root of the second, and is closed again.
std::string mergeSmartStats(const char* sata, const char* sas) {
    constexpr std::string_view closingTag = "</SmartStats>";
    std::string merged = sata && *sata ? sata : "<SmartStats>";
    // Without a closing tag rfind gives npos, and the minimum turns that into the length, so erase
    // removes nothing instead of throwing.
    merged.erase(std::min(merged.size(), merged.rfind(closingTag)));
    merged += content(sas ? sas : "", "SASSmartStats");
    return merged += closingTag;
}

namespace {

// The data that the drive answers, or nothing.
std::optional<Buffer> ask(HardDrive& drive, SCSICommand command) {
    // The call and the SCSI status must both be good before the data counts. The command is a copy
    // of the caller's, and the answer is read from that copy.
    if (drive.scsiPassThruCommand(command).getReturn() != retSuccess || command.getScsiStatus()) return std::nullopt;
    return command.getReadData();
}

std::optional<Buffer> smartData(HardDrive& drive, unsigned char feature) {
    constexpr unsigned char smart = 0xB0;
    SCSICommand command;
    command.initRead(feature, smart, directionRead);
    return ask(drive, command);
}

// Without the data there are no attributes. Thresholds that cannot be read are replaced by an
// empty buffer and do not end the method.
std::vector<ReportElement> sataAttributes(HardDrive& drive) {
    constexpr unsigned char readData = 0xD0, readThresholds = 0xD1;
    // The table starts at byte 2 and has 30 entries of 12 bytes, so it ends before byte 362.
    constexpr std::uint32_t first = 2, size = 12, most = 30;
    std::vector<ReportElement> attributes;
    const std::optional<Buffer> data = smartData(drive, readData);
    if (!data) return attributes;
    const Buffer thresholds = smartData(drive, readThresholds).value_or(Buffer());
    // Thresholds are found by ID and not by position, so the two tables need not have the same
    // order. An ID without an entry gets 0.
    const auto thresholdOf = [&](unsigned id) {
        for (std::uint32_t at = first; at < first + most * size; at += size)
            if (thresholds.getByte(at) == id) return thresholds.getByte(at + 1);
        return static_cast<unsigned char>(0);
    };
    for (std::uint32_t at = first; at < first + most * size; at += size) {
        const unsigned id = data->getByte(at);
        if (!id) break;
        char idText[8];
        std::snprintf(idText, sizeof idText, "0x%02X", id);
        // The raw value has six bytes, lowest first: four at offset 5 and two at offset 9. The
        // bytes 10 27 00 00 01 00 give 1 << 32 | 10,000 = 4,294,977,296. The upper part is widened
        // before the shift, which would not fit into 32 bits.
        const std::uint64_t raw = std::uint64_t{le16(*data, at + 9)} << 32 | le32(*data, at + 5);
        attributes.emplace_back("Attribute")
            .add("id", std::string(idText))
            .add("name", std::string(smartAttributeName(id, drive.IsNonSpinning())))
            .add("normalizedCurrent", data->getByte(at + 3))
            .add("normalizedWorst", data->getByte(at + 4))
            .add("threshold", thresholdOf(id))
            .add("rawValue", raw);
    }
    return attributes;
}

// The data of a parameter of a log page, or nothing.
std::optional<Buffer> logParameter(const Buffer& page, std::uint32_t wanted) {
    // The length in the page leaves out its four-byte header. It is capped at the size of the
    // buffer, so a page that claims more than was received is not read past its end.
    const std::uint32_t end = std::min(4 + be16(page, 2), page.Size());
    // A parameter is a two-byte code, a control byte, a length byte and the data, so one with 8
    // bytes of data puts the next 12 bytes further on.
    for (std::uint32_t at = 4; at + 4 <= end; at += 4 + page.getByte(at + 3)) {
        const std::uint32_t length = page.getByte(at + 3);
        // A parameter whose data would run past the end is treated as not found.
        if (be16(page, at) == wanted && at + 4 + length <= end) return Buffer(length, page.CPtr() + at + 4);
    }
    return std::nullopt;
}

// The bytes 01 02 give 258 and an empty buffer gives 0. Of more than eight bytes the last eight
// remain, as the earlier ones are shifted out.
std::uint64_t bigEndian(const Buffer& bytes) {
    std::uint64_t value = 0;
    for (std::uint32_t i = 0; i < bytes.Size(); ++i) value = value << 8 | bytes.getByte(i);
    return value;
}

// Each value is asked for separately and left out if the drive does not answer, so the list may
// differ from drive to drive. A page is requested again for each of its parameters.
std::vector<ReportElement> sasAttributes(HardDrive& drive) {
    using enum SCSICommand::LogPage;
    std::vector<ReportElement> attributes;
    const auto add = [&](const char* name, std::uint64_t value) {
        attributes.emplace_back("Attribute").add("name", std::string(name)).add("rawValue", value);
    };
    const auto parameter = [&](unsigned char page, std::uint32_t code) {
        SCSICommand command;
        command.initLogSenseCommand(page);
        const std::optional<Buffer> answer = ask(drive, command);
        return answer ? logParameter(*answer, code) : std::nullopt;
    };
    if (const auto now = parameter(temperaturePage, 0)) add("Temperature", now->getByte(1));
    if (const auto reference = parameter(temperaturePage, 1)) add("ReferenceTemperature", reference->getByte(1));
    SCSICommand defects;
    defects.initReadDefectData10();
    // The header gives the length of the list in bytes, and the low three bits of byte 1 its
    // format: an entry has 4 bytes in format 0 and is counted as 8 in others. 40 bytes in format 5
    // are 5 defects.
    if (const auto list = ask(drive, defects)) add("GrownDefects", be16(*list, 2) / (list->getByte(1) & 7 ? 8 : 4));
    constexpr std::uint32_t uncorrected = 6;
    if (const auto errors = parameter(readErrorPage, uncorrected)) add("UncorrectedReadErrors", bigEndian(*errors));
    if (const auto errors = parameter(writeErrorPage, uncorrected)) add("UncorrectedWriteErrors", bigEndian(*errors));
    if (const auto health = parameter(exceptionPage, 0)) {
        add("ASC", health->getByte(0));
        add("ASCQ", health->getByte(1));
    }
    return attributes;
}

// smartDocument writes the start tag of this element and getSmartInfoById searches the report for
// the same text, so a change to the attributes or their order affects both.
ReportElement driveElement(const HardDrive& drive) {
    ReportElement element("PhysicalDriveSmartStats");
    element.add("channel", drive.getChannelID()).add("id", drive.getDeviceID());
    return element.add("nonSpinning", std::string(drive.IsNonSpinning() ? "true" : "false"));
}

// Drives that have failed, are missing, are powered off or run at reduced speed are not sent any
// command. They still appear in the document, with no attributes.
bool answers(const HardDrive& drive) {
    return drive.getState() != driveFailed && !drive.isMissing() && drive.getPMState() != drivePoweredOff &&
           drive.getPMState() != driveReducedSpeed;
}

} // namespace

// The tags are joined by hand instead of through xml, because drives and attributes end in " >"
// and " />" with a space, which getSmartInfoById searches for.
std::string QorAdapter::smartDocument(const char* rootName, std::int32_t interface) {
    std::string text = reportRoot(rootName, std::nullopt).tag() + ">\n";
    for (HardDrive* drive : hardDrives) {
        if (drive->getInterfaceType() != interface) continue;
        text += driveElement(*drive).tag() + " >\n";
        if (answers(*drive))
            for (const ReportElement& attribute : interface == channelSATA ? sataAttributes(*drive) : sasAttributes(*drive))
                text += attribute.tag() + " />\n";
        text += "</PhysicalDriveSmartStats>\n";
    }
    return text + "</" + rootName + ">\n";
}

Ret QorAdapter::getSmartStats(char* buffer, std::uint32_t& size) {
    return guarded("QorAdapter::getSmartStats()", [&] {
        // The buffer is emptied before the drives are asked, so a failure on the way leaves an
        // empty text behind.
        if (!buffer || !size) badParam("Buffer must be greater than zero in size", 0);
        *buffer = '\0';
        // Kept before it is handed out, so a buffer that is too small still leaves the whole text
        // for the cached getters.
        cachedSmartStats = smartDocument("SmartStats", channelSATA);
        return handOut(cachedSmartStats, buffer, size);
    });
}

// Works like getSmartStats for the SAS drives, but leaves the cached text as it is.
Ret QorAdapter::getSASSmartStats(char* buffer, std::uint32_t& size) {
    return guarded("QorAdapter::getSASSmartStats()", [&] {
        if (!buffer || !size) badParam("Buffer must be greater than zero in size", 0);
        *buffer = '\0';
        return handOut(smartDocument("SASSmartStats", channelSAS), buffer, size);
    });
}

// Counts the terminating zero, and is 0 as long as nothing is cached.
std::uint32_t QorAdapter::getCachedSmartStatXmlSize() const {
    return cachedSmartStats.empty() ? 0 : static_cast<std::uint32_t>(cachedSmartStats.size() + 1);
}

// The buffer needs as many bytes as getCachedSmartStatXmlSize tells. With nothing cached not even
// a terminating zero is written.
void QorAdapter::getCachedSmartStatXml(char* buffer) const { std::memcpy(buffer, cachedSmartStats.c_str(), getCachedSmartStatXmlSize()); }

// One attribute of this drive out of the controller's report, in a document of its own. Its raw value gets decimals.
Ret QorHardDrive::getSmartInfoById(char* attributeId, char* buffer, std::uint32_t& size) try {
    if (!size) badParam("Buffer must be greater than zero in size", 0);
    char wanted[32];
    // The ID is read as hexadecimal and written as sataAttributes writes it, with two capital
    // digits, so "c2" finds id="0xC2".
    std::snprintf(wanted, sizeof wanted, "<Attribute id=\"0x%02X\"", parseNumber<std::uint32_t>(attributeId, 16));
    const std::string drive = driveElement(*this).tag() + " >\n", report = qorAdapter->getSmartReport();
    // The first closing tag after the drive's start tag bounds the search. An attribute that is
    // found on a later drive or not at all is cut back to that bound, which means not found; a
    // drive that is not in the report ends the same way, with npos on both sides.
    const std::size_t start = report.find(drive), end = report.find("</", start), at = std::min(report.find(wanted, start), end);
    if (at == end) {
        size = 0;
        *buffer = '\0';
        return Ret(retObjectNotFound);
    }
    // The cut stops before the quote that closes the raw value, so the decimals land inside the
    // quotes: rawValue="38" becomes rawValue="38.000000".
    const std::string attribute = report.substr(at, report.find("\" />", at) - at);
    const std::string text = qorAdapter->reportRoot("SmartStats", std::nullopt).tag() + ">\n" + drive + attribute +
                             ".000000\" />\n</PhysicalDriveSmartStats>\n</SmartStats>\n";
    // The terminating zero needs a byte as well, so a text as long as the buffer is already too
    // long. This ends in the handler below and not in the overflow result of handOut.
    if (text.size() >= size) throw std::length_error("the attribute does not fit");
    size = static_cast<std::uint32_t>(text.size());
    std::copy_n(text.c_str(), text.size() + 1, buffer);
    return Ret();
} catch (...) {
    return caughtResult(std::source_location::current());
}
