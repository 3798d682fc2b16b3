// Shows the error counters of PHYs: those of the controller, and those that a drive keeps, read from it through the controller.
#include <algorithm>
#include <initializer_list>

#include "RaidModel/Interface/Adapter.h"
#include "RaidModel/Interface/HardDrive.h"
#include "RaidModel/Interface/SASPhy.h"
#include "cli/TextTools.h"
#include "cli/display/Show.h"
#include "storlib/util/SCSICommand.h"

namespace {

const char* getDescFromID(std::uint32_t id) {
    constexpr struct {
        std::uint32_t id;
        const char* text;
    } counters[] = {
        {1, "Command failed due to ICRC error"},
        {2, "R_ERR response for data FIS"},
        {3, "R_ERR response for device-to-host data FIS"},
        {4, "R_ERR response for host-to-device data FIS"},
        {5, "R_ERR response for non-data FIS"},
        {6, "R_ERR response for device-to-host non-data FIS"},
        {7, "R_ERR response for host-to-device non-data FIS"},
        {8, "Device-to-Host non-data FIS retries"},
        {9, "Transition from drive PHYRDY to drive PHYRDYn"},
        {10, "Register device to host FISes sent due to a COMRESET"},
        {11, "CRC errors within a host-to-device FIS"},
        {13, "Non-CRC errors within a host-to-device FIS"},
        {15, "R_ERR response for host-to-device data FIS due to CRC errors"},
        {16, "R_ERR response for host-to-device data FIS due to non-CRC errors"},
        {18, "R_ERR response for host-to-device non-data FIS due to CRC errors"},
        {19, "R_ERR response for host-to-device non-data FIS due to non-CRC errors"},
        {0xC00, "(Port Multiplier) host-to-device non-data FIS R_ERR ending status due to collision"},
        {0xC01, "(Port Multiplier) Signature register - device-to-host FISes"},
        {0xC02, "(Port Multiplier) Corrupt CRC propagation of device-to-host FISes"},
    };
    const auto* found = std::ranges::find(counters, id, [](const auto& counter) { return counter.id; });
    return found != std::end(counters) ? found->text : "Unknown";
}

// The text of a SAS code; null and missing texts are codes that the standard reserves.
std::string sasText(std::uint32_t code, std::initializer_list<const char*> texts, const char* reserved = "Reserved [%u]") {
    const char* text = code < texts.size() ? texts.begin()[code] : nullptr;
    return text ? text : formatted(reserved, code);
}

std::string getAttachedDeviceTypeString(std::uint32_t code) {
    return sasText(code, {"No device attached", "End device", "Expander device", "Expander device (fanout)"});
}

std::string getAttachedDeviceReasonString(std::uint32_t code) {
    return sasText(code,
                   {"Unknown", "Power ON", "Hard reset", "SMP PHY control function", "Loss of DWORD synchronization", "MUX mix up",
                    "I_T nexus loss timeout for STP/SATA", "Break timeout timer expired", "PHY test function stopped",
                    "Expander device reduced functionality"},
                   "Reserved [0x%x]");
}

std::string getNegotiatedLinkRateString(std::uint32_t code) {
    return sasText(
        code, {"PHY enabled - unknown", "PHY disabled", "PHY enabled - speed negotiation failed", "PHY enabled - SATA spinup hold state",
               "PHY enabled - port selector", "PHY enabled - reset in progress", "PHY enabled - unsupported PHY attached", nullptr,
               "PHY enabled - 1.5 Gbps", "PHY enabled - 3 Gbps", "PHY enabled - 6 Gbps"});
}

void separator(Out& out) { out.write(std::string(80, '-') + "\n"); }

void printHardDriveInformation(Out& out, const HardDrive& drive) {
    out.write("\nPhysical Device Information:\n----------------------------\n\n");
    const Fields line{out, 0, 20};
    line("Channel", "%u", drive.getChannelID());
    line("Device", "%u", drive.getPhysicalDeviceID());
    line("Vendor", "%s", drive.getVendor());
    line("Model", "%s", drive.getModel());
    printSerialNumber(line, drive);
    line("Device Type", "%s",
         drive.getInterfaceType() == channelSATA  ? "SATA"
         : drive.getInterfaceType() == channelSAS ? "SAS"
                                                  : "Unknown");
    out.write("\n");
}

void printSATAPhyErrorLog(Out& out, HardDrive& drive, const Buffer& log, bool allDevices) {
    printHardDriveInformation(out, drive);
    out.write("SATA Phy Event Counters:\n------------------------\n\n");
    if (be32(log, 0))
        out.print("[Reserved: 0x%02x 0x%02x 0x%02x 0x%02x]\n\n", log.getByte(0), log.getByte(1), log.getByte(2), log.getByte(3));
    out.write("ID      Size     Value  Description\n");
    for (std::uint32_t at = 4; at < log.Size();) {
        const std::uint32_t header = le16(log, at), id = header & 0xFFF, words = header >> 12 & 7;
        if (words == 0 || words > 4 || id == 0) break;
        const std::uint32_t value = words == 1 ? le16(log, at + 2) : le32(log, at + 2);
        out.print("0x%04x  %u%13d  %s\n", id, 2 * words, static_cast<std::int32_t>(value), getDescFromID(id));
        at += 2 + 2 * words;
    }
    if (allDevices) {
        out.write("\n");
        separator(out);
    }
}

void printSasProtocolSpecificData(Out& out, const Buffer& port) {
    if (port.getByte(3) == 0) return out.write("\n");
    const Fields target{out, 0}, line{out, 1}, phy{out, 2};
    const auto protocols = [&](const char* label, unsigned char bits) {
        phy(label, "SSP - %d  STP - %d  SMP - %d", bits >> 3 & 1, bits >> 2 & 1, bits >> 1 & 1);
    };
    const auto address = [&](const char* label, std::uint32_t at) { phy(label, "0x%s", toLower(hex(port, at, 8)).c_str()); };
    const auto count = [&](const char* label, std::uint32_t at) { phy(label, "%d", static_cast<std::int32_t>(be32(port, at))); };

    target("Relative Target Port ID", "%u", be16(port, 0));
    line("Generation Code", "%d", port.getByte(6));
    line("Number of PHYs", "%d", port.getByte(7));
    line("PHY Identifier", "%d", port.getByte(9));
    phy("Attached Device Type", "%s", getAttachedDeviceTypeString(port.getByte(12) >> 4 & 7).c_str());
    phy("Attached Reason", "%s", getAttachedDeviceReasonString(port.getByte(12) & 15).c_str());
    phy("Reason", "%s", getAttachedDeviceReasonString(port.getByte(13) >> 4).c_str());
    phy("Negotiated Logical Link Rate", "%s", getNegotiatedLinkRateString(port.getByte(13) & 15).c_str());
    protocols("Attached Initiator Port", port.getByte(14));
    protocols("Attached Target Port", port.getByte(15));
    address("SAS Address", 16);
    address("Attached SAS Address", 24);
    phy("Attached PHY Identifier", "%d", port.getByte(32));
    count("Invalid DWORD Count", 40);
    count("Running Disparity Error Count", 44);
    count("Loss of DWORD Synchronization Count", 48);
    count("PHY Reset Problem Count", 52);
    out.write("\n");
}

Ret printSASPhyErrorLog(Out& out, HardDrive& drive, const Buffer& log, bool allDevices) {
    Ret result;
    printHardDriveInformation(out, drive);
    out.write("Protocol Specific port log page for SAS SSP:\n--------------------------------------------\n\n");
    for (const LogParameter& port : logParameters(log)) {
        if (port.data.Size() > 4 && (port.data.getByte(4) & 6) != 6) { // an empty one has no protocol
            out.write("\nProtocol identifier is invalid\n\n");
            result = Ret(retFailure);
            break;
        }
        printSasProtocolSpecificData(out, port.data);
    }
    if (allDevices) separator(out);
    return result;
}

void displayControllerPHYLogBanner(Out& out, Adapter& adapter) {
    out.write("Controller PHY Error Log:\n=========================\n\n");
    const Fields line{out, 0, 18};
    line("Controller ID", "%u", adapter.getAdapterID() + 1);
    line("Controller Model", "%s %s", adapter.getDeviceVendor(), adapter.getDeviceName());
    out.write("\n");
}

void displayControllerPHYInfo(Out& out, SASPhy& phy) {
    const Fields line{out, 2, 47};
    const auto count = [&](const char* label, std::uint32_t value) { line(label, "%d", static_cast<std::int32_t>(value)); };
    Fields{out, 1, 47}("PHY Identifier", "%d", phy.getControllerPhyIdentifier());
    count("Invalid DWORD Count", phy.getInvalidDwordCount());
    count("Running Disparity Error Count", phy.getRunningDisparityErrorCount());
    count("Loss of DWORD Synchronization Count", phy.getLossOfDwordSyncCount());
    count("PHY Reset Problem Count", phy.getPhyResetProblemCount());
    out.write("\n");
}

} // namespace

std::vector<LogParameter> logParameters(const Buffer& page) {
    std::vector<LogParameter> list;
    const std::uint32_t end = std::min(page.Size(), 4 + be16(page, 2));
    for (std::uint32_t at = 4; at + 4 <= end;) {
        const std::uint32_t size = std::min<std::uint32_t>(4 + page.getByte(at + 3), end - at);
        list.push_back({be16(page, at), Buffer(size, page.CPtr() + at)});
        at += size;
    }
    return list;
}

bool printControllerPhyLog(Out& out, Adapter& adapter) {
    const auto phys = adapter.getControllerSASPhyInfo();
    if (phys.empty()) {
        out.print("No PHY logs reported by controller %u\n", adapter.getAdapterID() + 1);
        return false;
    }
    out.write("\n");
    displayControllerPHYLogBanner(out, adapter);
    for (SASPhy* phy : phys) displayControllerPHYInfo(out, *phy);
    return true;
}

Ret getSATAPhyErrorLog(Out& out, HardDrive& drive, bool allDevices) {
    SCSICommand command;
    command.initATAReadLogExt();
    const Ret result = drive.scsiPassThruCommand(command);
    if (command.getScsiStatus() != 0) return Ret(retFailure);
    if (result.getReturn() == retSuccess) printSATAPhyErrorLog(out, drive, command.getReadData(), allDevices);
    return result;
}

Ret getSASPhyErrorLog(Out& out, HardDrive& drive, bool allDevices) {
    SCSICommand command;
    command.initLogSenseCommand(SCSICommand::protocolPortPage);
    const Ret result = drive.scsiPassThruCommand(command);
    if (command.getScsiStatus() != 0) return Ret(retFailure);
    return result.getReturn() == retSuccess ? printSASPhyErrorLog(out, drive, command.getReadData(), allDevices) : result;
}
