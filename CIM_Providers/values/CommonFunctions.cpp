// Identifier texts, RAID rules, free space and times. The rules themselves are those of the layout engine.
#include "CIM_Providers/values/CommonFunctions.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <ctime>
#include <sstream>

#include "CIM_Providers/os/WYXLog.h"
#include "CIM_Providers/os/WYXSystem.h"
#include "CIM_Providers/values/CIMDateTime.h"
#include "RaidModel/Interface/Adapter.h"
#include "RaidModel/Interface/HardDrive.h"
#include "storlib/layout/Layout.h"

namespace qor::cim::fwf {

namespace {

// A level without a row here is refused by isValidRAIDLevel, unless it lies in the range which
// that function accepts beforehand.
constexpr std::pair<EnumRaidLevel, FeatureEnum> capabilities[] = {
    {raidLevel0, featRaid0}, {raidLevel1, featRaid1},     {raidLevel1E, featRaid1E},   {raidLevel4, featRaid4},
    {raidLevel5, featRaid5}, {raidLevel5EE, featRaid5EE}, {raidLevel10, featRaid10},   {raidLevel50, featRaid50},
    {raidLevel6, featRaid6}, {raidLevel60, featRaid60},   {raidLevel6RS, featRaid6RS}, {raidLevel60RS, featRaid60RS}};

} // namespace

// Works in place: the result is never longer than the input, so it fits the caller's buffer. The
// text must be writable and end in a null character. Blanks inside it stay, and a text of blanks
// alone becomes empty.
void CommonFunctions::trim(char* text) {
    constexpr char blanks[] = "\t \n";
    const std::string whole(text);
    const std::size_t first = whole.find_first_not_of(blanks);
    // In "\tab \n" the first kept character is at 1 and the last at 2, so 2 - 1 + 1 = 2 characters
    // remain.
    const std::string rest = first == std::string::npos ? "" : whole.substr(first, whole.find_last_not_of(blanks) - first + 1);
    // Copying from a separate string keeps source and target from overlapping, and the extra byte
    // carries the terminator.
    std::memcpy(text, rest.c_str(), rest.size() + 1);
}

// A run of underscores counts as one delimiter and leading ones are skipped: in "__a__b_c" the
// first field starts at 2, the second at 5, and the result is "b". Without a second field the
// result is empty.
std::string CommonFunctions::getControllerId(const std::string& id) {
    const std::size_t start = std::min(id.find_first_not_of('_'), id.size());
    const std::size_t second = id.find_first_not_of('_', std::min(id.find('_', start), id.size()));
    return second == std::string::npos ? "" : id.substr(second, id.find('_', second) - second);
}

// Drops the first and the last character without looking at what they are, so ";a;b;" becomes
// "a;b" and a single character becomes an empty text.
std::string CommonFunctions::stripExtraSemicolons(const std::string& text) {
    const std::string rest = text.substr(1); // std::out_of_range for an empty text
    return rest.substr(0, rest.empty() ? 0 : rest.size() - 1);
}

// With fewer fields the last one; an empty text after a delimiter at the end.
std::string CommonFunctions::getStringAtPosition(const std::string& text, std::uint32_t position, char delimiter) {
    std::istringstream stream(text);
    std::string field;
    // The field is read before the position is compared, so the loop stops with the wanted one in
    // hand. Once the last field has ended the stream, a further getline leaves it untouched: "a_b"
    // at position 5 gives "b". After "a_" the stream is still good, so getline clears the field
    // before it fails.
    for (std::uint32_t i = 1; std::getline(stream, field, delimiter) && i != position; ++i) {
    }
    return field;
}

std::string CommonFunctions::getStringAt(const std::string& text, std::uint32_t selector) {
    const std::size_t first = text.find('_');
    // A text without an underscore, or a selector outside 1 to 3, gives the whole text back, so
    // the result alone does not show that nothing was split.
    if (first == std::string::npos || selector < 1 || selector > 3) return text;
    if (selector == 1) return text.substr(0, first);
    const std::size_t second = text.find('_', first + 1);
    // Selector 3 falls back to the first underscore if there is no second: "0_RAID_5" gives "5",
    // but "Service_1" gives "1", just as selector 2 does.
    return text.substr((selector == 3 && second != std::string::npos ? second : first) + 1);
}

std::string CommonFunctions::toLower(const std::string& text) {
    std::string lower = text;
    // Only the ASCII letters change, whatever the locale, so the bytes of multibyte UTF-8
    // characters stay as they are.
    for (char& c : lower)
        if (c >= 'A' && c <= 'Z') c += 'a' - 'A';
    return lower;
}

// Reading stops at the first character that is not part of the number, so "12ab" gives 12. A text
// without leading digits gives 0, which cannot be told from a real zero.
std::int32_t CommonFunctions::str2int(const std::string& text) { return static_cast<std::int32_t>(std::strtol(text.c_str(), nullptr, 10)); }

// The array must end with a null pointer, which is the only thing that stops the loop. Entries
// already in the list are kept.
bool CommonFunctions::convertToStringVector(const char* const* texts, std::vector<std::string>& list) {
    for (; *texts; ++texts) list.push_back(*texts);
    return true;
}

// Appends to what the list holds. Empty fields between delimiters count, so "a;;b" adds three
// entries, while an empty text adds none.
void CommonFunctions::parseTokensWithDelimiter(const std::string& text, std::vector<std::string>& list, char delimiter) {
    std::istringstream stream(text);
    for (std::string field; std::getline(stream, field, delimiter);) list.push_back(field);
}

// Unlike above, a delimiter at the end is followed by an empty field.
void CommonFunctions::getStringVectorFromSemiColonStrList(const std::string& text, std::vector<std::string>& list) {
    std::size_t start = 0;
    for (std::size_t end; (end = text.find(';', start)) != std::string::npos; start = end + 1)
        list.push_back(text.substr(start, end - start));
    // What follows the last semicolon is added even if it is empty: "a;" adds "a" and "", and an
    // empty text adds one empty entry.
    list.push_back(text.substr(start));
}

bool CommonFunctions::ObjectIsNull(const CIMObjectPath& path) { return path.getClassName().empty() && !path.keys().empty(); }

std::uint32_t CommonFunctions::getMinimumDriveCount(EnumRaidLevel level) {
    const WyxTraceScope trace("CommonFunctions::getMinimumDriveCount()");
    return layout::getMinimumDriveCount(level);
}

std::uint32_t CommonFunctions::getMinimumSubArrayDriveCount(EnumRaidLevel level) {
    const WyxTraceScope trace("CommonFunctions::getMinimumSubArrayDriveCount()");
    return layout::getMinimumSubArrayDriveCount(level);
}

std::uint32_t CommonFunctions::getMinChunks(EnumRaidLevel level, std::uint32_t subArrays) {
    const WyxTraceScope trace("CommonFunctions::getMinChunks()");
    return layout::getMinChunks(level, subArrays);
}

// Takes the plain RAID number, not an EnumRaidLevel. For a number without a row it returns false
// and leaves both outputs as they were.
bool CommonFunctions::getRedundancy(std::uint32_t raidNumber, std::uint16_t& dataRedundancy, std::uint16_t& packageRedundancy) {
    constexpr std::uint16_t rows[][3] = {{0, 0, 0}, {1, 1, 1}, {5, 0, 1}, {6, 0, 2}};
    for (const auto& [number, data, package] : rows) {
        if (number != raidNumber) continue;
        dataRedundancy = data;
        packageRedundancy = package;
        return true;
    }
    return false;
}

void CommonFunctions::get_raid6_params(Raid6Row& row, std::uint32_t drives, EnumRaidLevel level) {
    const WyxTraceScope trace("CommonFunctions::get_raid6_params()");
    // Clearing the row first means that any level but 6 and 6RS ends with zeros, which the two
    // callers below take as having no layout.
    row = {};
    if (level != raidLevel6 && level != raidLevel6RS) return;
    const layout::Cycle cycle = layout::get_raid6_params(drives, level);
    row = {cycle.drives, cycle.parity, cycle.data};
}

std::uint32_t CommonFunctions::set_raid6_chunksize(std::uint64_t size, std::uint64_t& chunk, std::uint32_t drives, EnumRaidLevel level) {
    const WyxTraceScope trace("CommonFunctions::set_raid6_chunksize()");
    Raid6Row row;
    get_raid6_params(row, drives, level);
    // The row is tested first, so without a layout the engine is not called and the chunk keeps
    // its value.
    if (row.dataStripes != 0 && layout::set_raid_chunksize(size, chunk, drives, level) == 0) return 0;
    WyxLogMsg(logError, "Invalid Num Of Disks");
    return 3;
}

std::uint32_t CommonFunctions::getMaxRaid6StripeSize(std::uint32_t parityStripes, std::uint32_t dataStripes) {
    const WyxTraceScope trace("CommonFunctions::getMaxRaid6StripeSize()");
    return layout::getMaxRaidStripeSize(parityStripes, dataStripes);
}

std::uint32_t CommonFunctions::check_raid6_limits(std::uint32_t drives, std::uint32_t stripeKiB, EnumRaidLevel level) {
    const WyxTraceScope trace("CommonFunctions::check_raid6_limits()");
    Raid6Row row;
    get_raid6_params(row, drives, level);
    if (row.drives == 0) {
        WyxLogMsg(logError, "Invalid Num Of Disks");
        return 3;
    }
    // The row has already ruled out a bad drive count, so a refusal here is reported as a stripe
    // size that is too large, with the maximum worked out from the same row.
    if (layout::check_raid_limits(drives, stripeKiB, level) == 0) return 0;
    const auto parity = static_cast<std::uint32_t>(row.parityStripes), data = static_cast<std::uint32_t>(row.dataStripes);
    WyxLogMsg(logError, "The maximum stripe size allowed for the selected configuration is %dk.\n", getMaxRaid6StripeSize(parity, data));
    return 3;
}

bool CommonFunctions::isValidRAIDLevel(Adapter& adapter, EnumRaidLevel level) {
    // These volume kinds need no adapter feature. The test goes by enumerator values, so a level
    // numbered between the two bounds would be accepted as well.
    if (level >= raidLevelSpannedVolume && level <= raidLevelSimpleVolume) return true;
    for (const auto& [known, feature] : capabilities)
        if (known == level) return adapter.getFeature(feature) != 0;
    return false;
}

// Stops at the first unusable drive with 3. Drives of earlier chunks have had their free space
// reset by then, and this is not undone.
std::uint32_t CommonFunctions::initHDFreeSpace(Adapter& adapter, LogicalDriveSpec& spec) {
    const WyxTraceScope trace("CommonFunctions::initHDFreeSpace()");
    for (const ChunkSpec& chunk : spec.chunks) {
        auto* const drive =
            dynamic_cast<HardDrive*>(adapter.getObject(adapter.getAdapterID(), kUnset, kUnset, chunk.getChannelID(), chunk.getDeviceID()));
        // A missing object, or one that is not a hard drive, counts as failed. The condition below
        // then ends before it reaches the drive pointer.
        const auto state = drive ? drive->getState() : driveFailed;
        if (state == driveFailed || state == driveHotSpare || state == drivePartitioned || drive->getTaskInProgress()) {
            WyxLogMsg(logError, "INVALID DISK");
            return 3;
        }
        drive->InitFreeSpace(0);
    }
    return 0;
}

// The place found goes into the spec and the size is the return value. The start is 0 beforehand,
// so the spec never gets an undefined block.
std::uint64_t CommonFunctions::findChunk(HardDrive& drive, ChunkSpec& spec, std::uint64_t size) {
    const WyxTraceScope trace("CommonFunctions::findChunk()");
    std::uint64_t start = 0;
    drive.freeSpace.FindAdequate(start, size);
    spec.setStartBlock(start);
    return size;
}

std::uint64_t CommonFunctions::findMaxChunk(HardDrive& drive, ChunkSpec& spec) {
    const WyxTraceScope trace("CommonFunctions::findMaxChunk()");
    spec.setStartBlock(drive.freeSpace.BigFreeStartSector());
    return drive.freeSpace.BigFreeNumSectors();
}

std::string CommonFunctions::formatTimeStamp(std::time_t time) {
    std::tm local;
    const std::time_t now = std::time(nullptr);
    // A time that cannot be converted is replaced by the current one; the text is empty only if
    // that fails too.
    if (!localtime_r(&time, &local) && !localtime_r(&now, &local)) return "";
    // Room for 24 characters and the terminator, while a date with a four-digit year takes 19.
    char text[25];
    std::strftime(text, sizeof text, "%m/%d/%Y %H:%M:%S", &local);
    return text;
}

std::uint32_t CommonFunctions::getUTCStringTimeFromUint64Time(std::string& text, std::uint64_t seconds) {
    std::tm time;
    char date[128], zone[16];
    // The helper is given milliseconds, hence the factor. The fraction is fixed at zeros because
    // the input counts whole seconds. All three steps come before the appending, so a failure
    // returns 1 with the caller's text unchanged.
    if (WyxGetTimeInTM(seconds * 1000, &time) != 0 || std::strftime(date, sizeof date, "%Y%m%d%H%M%S.000000", &time) == 0 ||
        WyxGetTimeZone(zone) != 0)
        return 1;
    text += date;
    text += zone;
    WyxLogMsg(logDebug, "Time = %s", text.c_str());
    return 0;
}

std::string CommonFunctions::convertDT2String(CIMDateTime& time) { return time.getCurrentDateTime().toString(); }

std::uint32_t CommonFunctions::calculateTimeDifference(const std::string& time) {
    CIMDateTime now;
    // The difference is in microseconds and the division drops the rest: 90,000,000 becomes 1
    // minute.
    return static_cast<std::uint32_t>(now.getCurrentDateTime().calculateTimeDifference(CIMDateTime(time)) / 60'000'000);
}

} // namespace qor::cim::fwf
