// Shows the responses of a SAS expander to management requests, decoded and as bytes.
#include <algorithm>

#include "cli/TextTools.h"
#include "cli/display/Show.h"

namespace {

// A text field ends at its width or at a zero byte.
std::string textAt(const Buffer& response, std::uint32_t at, std::uint32_t width) {
    // Both the start and the loop index are offsets into the whole response. Blanks used as
    // padding are kept: a width of 8 over "AB", a zero byte and more text gives "AB".
    std::string text;
    for (std::uint32_t i = at; i < at + width && response.getByte(i); ++i) text += static_cast<char>(response.getByte(i));
    return text;
}

// Title and line of the same length under it.
void title(Out& out, const std::string& text) {
    out.write("\n" + text + "\n" + std::string(text.size(), '-') + "\n\nMAPPED DATA:\n------------\n");
}

void printSMPReportGeneralResponse(Out& out, const Buffer& response) {
    title(out, "SMP REPORT GENERAL RESPONSE:");
    Fields{out, 0, 20}("Number of PHYs", "%d", response.getByte(9));
}

void printSMPReportManufacturerResponse(Out& out, const Buffer& response) {
    title(out, "SMP REPORT MANUFACTURERS RESPONSE:");
    const Fields line{out, 0, 30};
    line("Vendor ID", "%s", textAt(response, 12, 8).c_str());
    line("Product ID", "%s", textAt(response, 20, 16).c_str());
    line("Product Revision Level", "%s", textAt(response, 36, 4).c_str());
    line("Component Vendor ID", "%s", textAt(response, 40, 8).c_str());
    // The two bytes are printed high byte first: 0x02 and 0x01 read "0201".
    line("Component ID", "%02x%02x", response.getByte(48), response.getByte(49));
    line("Component Rev Level", "%02x", response.getByte(50));
    out.write("\n");
}

// Names what is attached to the PHY, or returns null so that the caller leaves out the line. The
// high half of byte 12 selects the kind of device, and byte 15 holds the protocols it offers as a
// target.
const char* attachedType(const Buffer& response) {
    const unsigned char target = response.getByte(15);
    switch (response.getByte(12) & 0xF0) {
        case 0x10: {
            // The low half must match exactly, so a device that reports both bits (9) gets no
            // name.
            const bool sas = (target & 0x0F) == 8, sata = (target & 0x0F) == 1;
            if (!sas && !sata) return nullptr;
            // Bit 7 of byte 43 separates virtual PHYs from real ones. For a virtual one both bits
            // of 0x0A in byte 14 must be set as well.
            if (!(response.getByte(43) & 0x80)) return sas ? "SAS" : "SATA";
            if ((response.getByte(14) & 0x0A) != 0x0A) return nullptr;
            return sas ? "VIRTUAL SAS PHY" : "VIRTUAL SATA PHY";
        }
        case 0x20:
        case 0x30:
            return target & 2 ? "EXPANDER" : nullptr;
    }
    return nullptr;
}

void printSMPDiscoverFunctionResponse(Out& out, const Buffer& response) {
    title(out, "SMP DISCOVER FUNCTION RESPONSE:");
    const Fields line{out, 0, 35};
    const unsigned char speed = response.getByte(13);
    // 0x0B contains the bits of both other masks, so it must be tested first or 12 Gbps would read
    // as 3. A speed byte of 0x0A fails the first two tests and gives 6. With no match the rate is
    // 0 and its line is left out.
    const int rate = (speed & 0x0B) == 0x0B ? 12 : (speed & 0x09) == 0x09 ? 3 : (speed & 0x0A) == 0x0A ? 6 : 0;
    const char* type = attachedType(response);
    line("PHY Identifier", "%d", response.getByte(9));
    line("Attached SAS Address", "%s", hex(response, 24, 8).c_str());
    if (rate) line("Negotiated Logical Link Rate", "%d Gbps", rate);
    if (type) line("Attached Device Type", "%s", type);
}

void printSMPPhyErrorLogResponse(Out& out, const Buffer& response) {
    title(out, "SMP REPORT PHY ERROR LOG RESPONSE:");
    const Fields line{out, 0, 45};
    const auto count = [&](const char* label, std::uint32_t at) { line(label, "%d", static_cast<std::int32_t>(be32(response, at))); };
    line("PHY Identifier", "%d", response.getByte(9));
    count("Invalid DWORD Count", 12);
    count("Running Disparity Error Count", 16);
    count("Loss of DWORD Synchronization Count", 20);
    count("PHY Reset Problem Count", 24);
}

constexpr struct {
    unsigned char function;
    // This is the last byte read plus one: the manufacturer decoder reads up to byte 50 and needs
    // 51, and the error log reads four bytes from 24 and needs 28. Raise it when a decoder reads
    // further, since the decoders do not check the size themselves.
    std::uint32_t size; // that the decoder needs
    void (*print)(Out&, const Buffer&);
} decoders[] = {
    {smpReportGeneral, 10, printSMPReportGeneralResponse},
    {smpReportManufacturer, 51, printSMPReportManufacturerResponse},
    {smpDiscover, 44, printSMPDiscoverFunctionResponse},
    {smpReportPhyErrorLog, 28, printSMPPhyErrorLogResponse},
};

// Rows of 16 bytes with their offset; the printable characters beside them when they are wanted.
void printSMPRawData(Out& out, const Buffer& response, bool ascii) {
    out.write("RAW DATA:\n---------\nByte  ");
    for (unsigned column = 0; column < 16; ++column) out.print(column == 7 ? "%02u - " : "%02u ", column);
    out.write("\n\n");
    for (std::uint32_t row = 0; row < response.Size(); row += 16) {
        // The last row may be short: 20 bytes give one row of 16 and one of 4.
        const std::uint32_t end = std::min(row + 16, response.Size());
        std::string bytes, characters;
        for (std::uint32_t at = row; at < end; ++at) {
            const unsigned char byte = response.getByte(at);
            // The dash stands before column 8 here and after column 7 in the header, which puts
            // both at the same spot.
            bytes += formatted(at - row == 8 ? "- %02x " : "%02x ", byte);
            // A blank also becomes a dot, because each character is followed by a blank of its
            // own.
            characters += {byte > 32 && byte < 127 ? static_cast<char>(byte) : '.', ' '};
        }
        if (ascii) {
            // A full row takes 16 times 3 characters plus 2 for the dash, which is 50. Padding
            // shorter rows to that keeps the characters in one column.
            bytes.resize(50, ' ');
            bytes += "   " + characters;
        }
        out.print("%02x:   %s\n", row, bytes.c_str());
    }
}

} // namespace

bool validateSMPResponse(Out& out, const Buffer& response) {
    const unsigned char result = response.getByte(2);
    // An empty response is a failure whatever the result byte says, and gets the general message
    // below.
    if (response.Size() && result == 0) return true;
    out.write(!response.Size() ? "\nThe SMP Command Failed\n"
              : result == 0x03 ? "\nInvalid Request Frame Length\n"
              : result == 0x10 ? "\nThe PHY Identifier does not exist\n"
              : result == 0x16 ? "\nThis PHY is Vacant\n"
                               : "\nThe SMP Command Failed\n");
    return false;
}

void printSMPResponse(Out& out, unsigned char function, const Buffer& response, bool ascii, bool raw) {
    const auto* decoder = std::ranges::find(decoders, function, [](const auto& row) { return row.function; });
    if (decoder == std::end(decoders)) {
        // A function without a decoder is shown as bytes: a bare list when raw is set, otherwise
        // rows without the characters.
        ascii = false;
    } else {
        raw = raw && function != smpReportManufacturer; // that one is always decoded
        // A response too short for its decoder is not decoded, but its bytes are still shown
        // below.
        if (!raw && response.Size() >= decoder->size) {
            decoder->print(out, response);
            out.write("\n");
        }
    }
    // ascii wins over raw here: with both set the decoding is skipped and the rows are printed
    // with characters. The bare list needs raw without ascii.
    if (ascii || !raw) return printSMPRawData(out, response, ascii);
    for (std::uint32_t at = 0; at < response.Size(); ++at) out.print("%02x ", response.getByte(at));
}
