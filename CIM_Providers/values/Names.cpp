// Identifier texts, names of codes and levels, and the method trace.
#include "CIM_Providers/values/Names.h"

#include <array>
#include <charconv>
#include <string_view>

#include "CIM_Providers/values/CommonFunctions.h"
#include "storlib/util/StorTypes.h"

using std::string;

namespace {

// Numbers with "_" between them and nothing else. The first is a controller's. The two that mean "none" would make the
// address of a drive that of its channel or controller, and a dedicated spare a global one.
template <std::size_t count>
std::optional<std::array<std::uint32_t, count>> numbers(std::string_view text) {
    std::array<std::uint32_t, count> found;
    const char *at = text.data(), *const end = at + text.size();
    for (std::size_t i = 0; i < count; ++i) {
        // Every number but the first needs an underscore before it. The end is tested first, so
        // nothing is read behind the text.
        if (i > 0 && (at == end || *at++ != '_')) return std::nullopt;
        // For unsigned numbers from_chars takes no sign and no blanks, and reports an overflow as
        // an error, so "1_-5" and "1_4294967296" are both refused. Leading zeros pass: "01" reads
        // as 1.
        const auto [next, error] = std::from_chars(at, end, found[i]);
        if (error != std::errc() || found[i] == kUnset || found[i] == 0xffffffff) return std::nullopt;
        at = next;
    }
    // Anything left over, such as the last underscore of "1_5_", makes the whole text invalid. The
    // limit on the first number lets parseController narrow it to 16 bits without loss.
    if (at != end || found[0] > 0xffff) return std::nullopt;
    return found;
}

// Shared by the functions that build controller names and the one that parses them, so that they
// cannot drift apart.
constexpr std::string_view controllerStem = "qorController_";

} // namespace

void logFsaifError(const _FSAIF_Return& code) {
    constexpr const char* names[] = {"FSAIF_SUCCESS",
                                     "FSAIF_NOT_IMPL",
                                     "FSAIF_NOT_ALLOWED",
                                     "FSAIF_FAIL",
                                     "FSAIF_INVALID_PARAM",
                                     "FSAIF_NO_MEMORY",
                                     "FSAIF_FW_FAILURE",
                                     "RIR_SYSTEM_FAILURE",
                                     "FSAIF_UNKNOWN_ERROR",
                                     "FSAIF_NO_CONTROLLER",
                                     "FSAIF_INVALID_OBJECT_REF",
                                     "FSAIF_NOT_SUPPORTED",
                                     "FSAIF_CACHE_ACCESS_FAILED",
                                     "FSAIF_CACHE_OBJECT_NOT_FOUND",
                                     "FSAIF_CACHE_KEY_NOT_UNIQUE",
                                     "FSAIF_SCSI_GEN_FAIL",
                                     "FSAIF_SCSI_MORE_INFO",
                                     "FSAIF_OP_INVALID",
                                     "FSAIF_DEVICE_NOT_FOUND",
                                     "FSAIF_ADAP_OPEN_FAILED",
                                     "FSAIF_VSTREAM_NULL_BUFFER"};
    // The code is the index, so the table must follow the enumeration from 0 to 20 without a gap.
    // Codes from 21 on get the fallback name.
    WyxLogMsg(logError, "%s", code < std::size(names) ? names[code] : "FSAIF_UNLISTED_ERROR");
}

string controllerName(std::uint32_t controller) { return string(controllerStem) + std::to_string(controller); }

std::optional<std::uint16_t> parseController(const string& name) {
    if (!name.starts_with(controllerStem)) return std::nullopt;
    const auto found = numbers<1>(std::string_view(name).substr(controllerStem.size()));
    if (!found) return std::nullopt;
    return static_cast<std::uint16_t>((*found)[0]);
}

// Does not check the name: whatever follows the first underscore is appended, and a name without
// one is appended whole. Whether the result names a controller is for parseController to tell.
string controllerOfService(const string& name) { return string(controllerStem) + qor::cim::fwf::CommonFunctions::getStringAt(name, 2); }

string _pdiskIdf::text() const { return std::to_string(controller) + "_" + std::to_string(channel) + "_" + std::to_string(device); }

std::optional<_pdiskIdf> _pdiskIdf::parse(const string& text) {
    const auto found = numbers<3>(text);
    if (!found) return std::nullopt;
    return _pdiskIdf{(*found)[0], (*found)[1], (*found)[2]};
}

std::optional<_pdiskIdf> _pdiskIdf::parseStart(const string& text) {
    std::size_t end = 0;
    // Looks for the third underscore, stepping over the one just found. In "1_0_5_7" the end moves
    // to 1, 3 and 5, which leaves "1_0_5" for parse. With fewer underscores the end is npos and
    // parse gets the whole text.
    for (int field = 0; field < 3 && end != string::npos; ++field) end = text.find('_', end + (field > 0));
    return parse(text.substr(0, end));
}

string _vdiskIdf::text() const { return std::to_string(controller) + "_" + std::to_string(drive); }

std::optional<_vdiskIdf> _vdiskIdf::parse(const string& text) {
    const auto found = numbers<2>(text);
    if (!found) return std::nullopt;
    return _vdiskIdf{(*found)[0], (*found)[1]};
}

const char* raidLevelText(std::uint32_t level) {
    // Tested before the table so that an unset level is told apart from an invalid one. Other
    // levels are indexes: 5 gives "RAID 5", but 16 gives "RAID 6".
    if (level == kUnset) return "RAID UNKNOWN";
    return level < std::size(raidLevelNames) ? raidLevelNames[level] : "INVALID RAID LEVEL";
}
