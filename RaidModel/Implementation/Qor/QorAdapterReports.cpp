// SMART documents and statistics of a controller. Readers cut and join the SMART documents at fixed places, so their form is exact.
#include <algorithm>
#include <cstdio>
#include <ctime>
#include <optional>
#include <span>

#include "Command/Qor/common/rir_api.h"
#include "RaidModel/Implementation/Qor/QorAdapter.h"
#include "RaidModel/Implementation/Qor/QorFrame.h"
#include "RaidModel/Implementation/Qor/QorHelpers.h"
#include "RaidModel/Implementation/Qor/QorReport.h"
#include "RaidModel/Interface/HardDrive.h"
#include "storlib/util/Blocks.h"
#include "storlib/util/SCSICommand.h"

// Without a type the attribute is left out, not written as 0; smartDocument() calls it that way.
// The attributes are kept in the order of the add() calls.
ReportElement QorAdapter::reportRoot(const char* name, std::optional<EnumLogTypeRequest> type) const {
    ReportElement root(name);
    root.add("controllerID", getAdapterID());
    if (type) root.add("type", static_cast<std::int32_t>(*type));
    root.add("time", static_cast<std::int64_t>(std::time(nullptr)));
    root.add("deviceVendor", std::string(getDeviceVendor())).add("deviceName", std::string(getDeviceName()));
    root.add("serialNumber", std::string(getSerialNumString()));
    return root;
}

// ---- SMART ----

namespace {

// The data that the drive answers, or nothing.
std::optional<Buffer> ask(HardDrive& drive, SCSICommand command) {
    // Two layers can fail: the pass-through call itself, and the drive, whose SCSI status is 0 for
    // GOOD. The status is looked at after the call has succeeded, since before that it says
    // nothing about this command.
    if (drive.scsiPassThruCommand(command).getReturn() != retSuccess || command.getScsiStatus()) return std::nullopt;
    return command.getReadData();
}

// In ATA the command code 0xB0 is SMART and the feature register picks the subcommand, so one
// function fetches both the values and the thresholds.
std::optional<Buffer> smartData(HardDrive& drive, unsigned char feature) {
    constexpr unsigned char smart = 0xB0;
    SCSICommand command;
    command.initRead(feature, smart, directionRead);
    return ask(drive, command);
}

// Joins two tables of the drive by attribute id. When the values cannot be read, the list is empty
// and the thresholds are not asked for.
std::vector<ReportElement> sataAttributes(HardDrive& drive) {
    constexpr unsigned char readData = 0xD0, readThresholds = 0xD1;
    // Both tables start after a two-byte revision number and have 30 entries of 12 bytes, so the
    // entries fill bytes 2 to 361 of the sector.
    constexpr std::uint32_t first = 2, size = 12, most = 30;
    std::vector<ReportElement> attributes;
    const std::optional<Buffer> data = smartData(drive, readData);
    if (!data) return attributes;
    const Buffer thresholds = smartData(drive, readThresholds).value_or(Buffer());
    // Thresholds are matched by id and not by position, as the two tables need not hold an
    // attribute in the same slot. An id without an entry gets 0.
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
        // The raw value is six bytes, least significant first, at offsets 5 to 10 of the entry.
        // Bytes 01 00 00 00 02 00 give 0x200000001. The upper half must be widened before the
        // shift, which a 32-bit value could not take.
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
    // The page length in bytes 2 and 3 does not count the four header bytes, hence the 4. An
    // answer shorter than its stated length is read up to its real size.
    const std::uint32_t end = std::min(4 + be16(page, 2), page.Size());
    // Parameters differ in length, so the walk goes from header to header. With two parameters of
    // 2 data bytes each, the headers lie at 4 and 10 and the end is 16. Even an empty parameter
    // moves the walk on by 4, so it ends.
    for (std::uint32_t at = 4; at + 4 <= end; at += 4 + page.getByte(at + 3)) {
        const std::uint32_t length = page.getByte(at + 3);
        // A parameter whose data is cut off by the end of the page counts as not found.
        if (be16(page, at) == wanted && at + 4 + length <= end) return Buffer(length, page.CPtr() + at + 4);
    }
    return std::nullopt;
}

// Error counters come in lengths that the drive chooses. Bytes 01 02 give 258, no bytes give 0,
// and of more than eight bytes the last eight remain.
std::uint64_t bigEndian(const Buffer& bytes) {
    std::uint64_t value = 0;
    for (std::uint32_t i = 0; i < bytes.Size(); ++i) value = value << 8 | bytes.getByte(i);
    return value;
}

// The figures are gathered one by one from log pages and the defect list. The questions are
// independent: where the drive does not answer one, its attribute is missing and the others still
// follow.
std::vector<ReportElement> sasAttributes(HardDrive& drive) {
    constexpr unsigned char writeErrors = 0x02, readErrors = 0x03, temperature = 0x0D, exceptions = 0x2F;
    std::vector<ReportElement> attributes;
    const auto add = [&](const char* name, std::uint64_t value) {
        attributes.emplace_back("Attribute").add("name", std::string(name)).add("rawValue", value);
    };
    // Sends a LOG SENSE for every call, so two parameters of one page cost two commands.
    const auto parameter = [&](unsigned char page, std::uint32_t code) {
        SCSICommand command;
        command.initLogSenseCommand(page);
        const std::optional<Buffer> answer = ask(drive, command);
        return answer ? logParameter(*answer, code) : std::nullopt;
    };
    // A temperature parameter has two bytes, of which the second holds the degrees Celsius.
    if (const auto now = parameter(temperature, 0)) add("Temperature", now->getByte(1));
    if (const auto reference = parameter(temperature, 1)) add("ReferenceTemperature", reference->getByte(1));
    SCSICommand defects;
    defects.initReadDefectData10();
    // The list header gives its length in bytes, not in defects. The low three bits of byte 1 tell
    // the descriptor format: 0 has 4 bytes a defect, the others count as 8. A length of 24 is thus
    // 6 defects in format 0 and 3 in format 5.
    if (const auto list = ask(drive, defects)) add("GrownDefects", be16(*list, 2) / (list->getByte(1) & 7 ? 8 : 4));
    constexpr std::uint32_t uncorrected = 6;
    if (const auto errors = parameter(readErrors, uncorrected)) add("UncorrectedReadErrors", bigEndian(*errors));
    if (const auto errors = parameter(writeErrors, uncorrected)) add("UncorrectedWriteErrors", bigEndian(*errors));
    if (const auto health = parameter(exceptions, 0)) {
        add("ASC", health->getByte(0));
        add("ASCQ", health->getByte(1));
    }
    return attributes;
}

// Decides whether SMART commands are sent at all. Drives that are powered off or turn at reduced
// speed are left alone, just like failed and missing ones.
bool answers(const HardDrive& drive) {
    return drive.getState() != driveFailed && !drive.isMissing() && drive.getPMState() != drivePoweredOff &&
           drive.getPMState() != driveReducedSpeed;
}

} // namespace

// The text is put together by hand because tag() leaves the start tag open: the caller adds ">"
// for an element with content or "/>" for an empty one. The space before the bracket differs
// between root and drive and is part of the exact form. A drive that is not asked still gets its
// element, without attributes.
std::string QorAdapter::smartDocument(const char* rootName, std::int32_t interface) {
    std::string text = reportRoot(rootName, std::nullopt).tag() + ">\n";
    for (HardDrive* drive : hardDrives) {
        if (drive->getInterfaceType() != interface) continue;
        ReportElement element("PhysicalDriveSmartStats");
        element.add("channel", drive->getChannelID()).add("id", drive->getDeviceID());
        text += element.add("nonSpinning", std::string(drive->IsNonSpinning() ? "true" : "false")).tag() + " >\n";
        if (answers(*drive))
            for (const ReportElement& attribute : interface == channelSATA ? sataAttributes(*drive) : sasAttributes(*drive))
                text += attribute.tag() + " />\n";
        text += "</PhysicalDriveSmartStats>\n";
    }
    return text + "</" + rootName + ">\n";
}

Ret QorAdapter::getSmartStats(char* buffer, std::uint32_t& size) {
    return guarded("QorAdapter::getSmartStats()", [&] {
        // Pointer and size are tested before the first byte is written. The caller then finds an
        // empty string if collecting the data fails.
        if (!buffer || !size) badParam("Buffer must be greater than zero in size", 0);
        *buffer = '\0';
        // The member is renewed before the text is handed out, so it holds the new document even
        // if handOut() reports a failure.
        cachedSmartStats = smartDocument("SmartStats", channelSATA);
        return handOut(cachedSmartStats, buffer, size);
    });
}

// Unlike the SATA document, this one is not kept: it is a temporary that lives until handOut() has
// returned.
Ret QorAdapter::getSASSmartStats(char* buffer, std::uint32_t& size) {
    return guarded("QorAdapter::getSASSmartStats()", [&] {
        if (!buffer || !size) badParam("Buffer must be greater than zero in size", 0);
        *buffer = '\0';
        return handOut(smartDocument("SASSmartStats", channelSAS), buffer, size);
    });
}

// ---- Statistics ----

namespace {

// The number of names also sets how much of the log belongs to the group, eight bytes for each. A
// name added or dropped shifts whatever is read after it.
struct Group {
    const char* element;
    std::vector<std::string> counters;
};

std::vector<std::string> buckets(const char* prefix, std::initializer_list<const char*> ends) {
    std::vector<std::string> names;
    for (const char* end : ends) names.push_back(std::string(prefix) + end);
    return names;
}
std::vector<std::string> times(const char* prefix) {
    return buckets(prefix, {"Usec16", "Usec64", "Usec256", "Usec1024", "Usec16384", "Usec262144", "Sec1", "Sec2"});
}
std::vector<std::string> completions(const char* prefix) {
    return buckets(prefix, {"16", "64", "256", "1024", "4096", "16384", "65536", "262144"});
}
std::vector<std::string> sizes(const char* prefix) { return buckets(prefix, {"8", "16", "32", "64", "128", "256", "512", "1024"}); }

// The counters come in the order of these names.
const std::vector<Group>& controllerGroups() {
    // Built at the first call and shared from then on. The 7, 6 and 11 names here cover 24
    // counters, or 192 bytes.
    static const std::vector<Group> groups = {
        {"controllerstats",
         {"statsVersion", "secondsSinceLastUpdate", "ldCount", "pdCount", "maxSectorsPerSec", "maxIOsPerSec", "configAge"}},
        {"OverallSSDCacheStats",
         {"ssdCachePages", "pagesOnFetchList", "pagesOnDirtyList", "pagesOnFailedList", "fetchCandidates", "candidateReplacements"}},
        {"outCmds", buckets("cmdCnt", {"0", "1", "2", "4", "8", "16", "32", "64", "128", "256", "512"})},
    };
    return groups;
}

constexpr std::size_t cacheGroups = 4; // of those below; they stand in an element of their own
const std::vector<Group>& logicalDriveGroups() {
    // The order is that of the log, and cacheGroups splits the list by position. A group put among
    // the first four needs that number raised, or the histogram moves out of the cache element.
    static const std::vector<Group> groups = {
        {"UncachedIOs", {"uncachedReads", "uncachedWrites"}},
        {"DRAMCacheStats",
         {"dramFullHitReads", "dramWaitHitReads", "dramHybridHitReads", "dramCacheWrites", "dramFlushWaitWrites", "dramCacheFlushes"}},
        {"SSDCacheStats",
         {"ssdHitReads", "ssdHitWrites", "ssdPageUpdates", "ssdPageDirectAllocations", "ssdInvalidationsReplace",
          "ssdInvalidationsRWBalance", "ssdInvalidationsFSW", "ssdInvalidationsLargeWrite", "ssdInvalidationsOther", "ssdFetches",
          "ssdFlushes", "ssdCacheValidPages", "ssdCacheDirtyPages"}},
        {"ssdHitHistogram",
         buckets("ssdpageshit", {"0", "1", "2to3", "4to7", "8to15", "16to31", "32to63", "64to127", "128to255", "256to511", "512to1023",
                                 "1Kto2047", "2Kto4095", "4Kto9191", "8Kto16383", "16Kto32767", "32Kplus"})},
        {"interCmdTime", times("cmdTime")},
        {"interReadCmdTime", times("rCmdTime")},
        {"interWriteCmdTime", times("wCmdTime")},
        {"readCmdCompletionTime", completions("rCompTimeUsec")},
        {"writeCmdCompletionTime", completions("wCompTimeUsec")},
        {"readCmdDisplacement", sizes("rCmdDisp")},
        {"writeCmdDisplacement", sizes("wCmdDisp")},
        {"readCmdSize", sizes("rCmdSize")},
        {"writeCmdSize", sizes("wCmdSize")},
    };
    return groups;
}

// A cursor over the raw log. Nothing in the log is looked up by name, so callers must read its
// fields strictly in order, wanted or not. It does not own the bytes; their buffer must outlive
// it.
class Counters {
public:
    explicit Counters(std::span<const std::uint8_t> bytes) : bytes(bytes) {}
    std::uint32_t word() { return next<std::uint32_t>(); }
    std::uint64_t counter() { return next<std::uint64_t>(); }
    ReportElement group(const Group& group) {
        ReportElement element(group.element);
        for (const std::string& name : group.counters) element.add(name.c_str(), counter());
        return element;
    }

private:
    template <class T>
    T next() {
        const T value = take<T>(bytes, at);
        at += sizeof(T);
        return value;
    }
    std::span<const std::uint8_t> bytes;
    std::size_t at = 0;
};

// Takes 118 counters, 944 bytes, from the log: 8 before the cache groups, 38 in them and 72 after.
// The id must stay the first attribute, because addStatistics() finds it with front().
ReportElement logicalDriveElement(Counters& counters, bool cacheOnly) {
    ReportElement drive("logicaldrivestats");
    drive.add("id", counters.counter());
    for (const char* name : {"numReads", "numWrites"}) drive.add(name, counters.counter());
    const std::uint64_t read = counters.counter(), written = counters.counter();
    drive.add("ttlBlkRead", read).add("ttlBlkWrite", written);
    // Each unit shows the whole total again, rounded down, and not a remainder: 1536 bytes appear
    // as 0 MB, 1 KB and 1536 B.
    static constexpr std::pair<const char*, unsigned> units[] = {{"TB", 40}, {"GB", 30}, {"MB", 20}, {"KB", 10}, {"B", 0}};
    for (const auto& [unit, shift] : units) {
        drive.add((std::string("ttlBlkRead") + unit).c_str(), blocksToBytes(read, smallBlock) >> shift);
        drive.add((std::string("ttlBlkWrite") + unit).c_str(), blocksToBytes(written, smallBlock) >> shift);
    }
    for (const char* name : {"ttlDiskFailures", "pwrMgtState1", "pwrMgtState2"}) drive.add(name, counters.counter());
    // The reference holds only until drive.children grows, so the cache element is filled before
    // the other groups are appended.
    ReportElement& cache = drive.children.emplace_back("CacheStatistics");
    for (std::size_t i = 0; i < cacheGroups; ++i) cache.children.push_back(counters.group(logicalDriveGroups()[i]));
    for (std::size_t i = cacheGroups; i < logicalDriveGroups().size(); ++i) {
        // Read even when it is dropped, since the next logical drive starts behind it.
        ReportElement group = counters.group(logicalDriveGroups()[i]);
        if (!cacheOnly) drive.children.push_back(std::move(group));
    }
    return drive;
}

} // namespace

// With the log of all statistics, everything; else the caches of all logical drives, or of one.
void QorAdapter::addStatistics(ReportElement& root, EnumLogTypeRequest type, std::uint32_t logicalDrive) const {
    // One MiB has room for the 200 bytes ahead of the logical drives and for 1110 drives of 944
    // bytes.
    std::vector<std::uint8_t> data(1 << 20);
    auto length = static_cast<std::uint32_t>(data.size());
    mustSucceed("RirGetStatisticData()", RirGetStatisticData(getAdapterHandle(), data.data(), &length));
    // The call reports the length through its argument. The smaller of the two sizes keeps the
    // view inside the buffer.
    Counters counters{std::span<const std::uint8_t>(data).first(std::min<std::size_t>(length, data.size()))};
    const std::uint32_t drives = counters.word();
    // The second word is skipped, not used; without this read the 64-bit counters would start four
    // bytes too early.
    counters.word();
    const bool cacheOnly = type != logStatistics;
    ReportElement statistics("statslog");
    for (const Group& group : controllerGroups()) statistics.children.push_back(counters.group(group));
    for (std::uint32_t i = 0; i < drives; ++i) {
        // Every drive is parsed before the choice, as the cursor has to pass it. A logical drive
        // number that the log does not have adds nothing to the root and raises no error here.
        ReportElement drive = logicalDriveElement(counters, cacheOnly);
        if (!cacheOnly)
            statistics.children.push_back(std::move(drive));
        else if (type == logAllCacheStatistics || drive.attributes.front().second == std::to_string(logicalDrive))
            root.children.push_back(std::move(drive));
    }
    if (cacheOnly) return;
    addDriveErrors(statistics);
    root.children.push_back(std::move(statistics));
}
