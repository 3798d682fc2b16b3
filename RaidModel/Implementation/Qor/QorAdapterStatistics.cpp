// The counters of a controller and its logical drives, as a document.
#include <algorithm>
#include <span>

#include "Command/Qor/common/rir_api.h"
#include "RaidModel/Implementation/Qor/QorAdapter.h"
#include "RaidModel/Implementation/Qor/QorFrame.h"
#include "RaidModel/Implementation/Qor/QorReport.h"
#include "storlib/util/Blocks.h"

namespace {

// Turns the controller's raw block of statistics into a tree of report elements. The block carries
// no names, so the tables of groups supply them, and a single Counters cursor walks the bytes from
// front to back. Each read moves that cursor, so the order of the calls is the format: two words,
// the controller's groups, then one record for each logical drive. What a request doesn't want is
// still read and then dropped, because the next value is found only by passing over it.
// addStatistics() fetches the block, drives the walk and decides which elements reach the root.
struct Group {
    const char* element;
    std::vector<std::string> counters;
};

// Joins the prefix to each ending and keeps their order, so "cmdCnt" with "16" becomes "cmdCnt16".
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
    static const std::vector<Group> groups = {
        {"controllerstats",
         {"statsVersion", "secondsSinceLastUpdate", "ldCount", "pdCount", "maxSectorsPerSec", "maxIOsPerSec", "configAge"}},
        {"OverallSSDCacheStats",
         {"ssdCachePages", "pagesOnFetchList", "pagesOnDirtyList", "pagesOnFailedList", "fetchCandidates", "candidateReplacements"}},
        {"outCmds", buckets("cmdCnt", {"0", "1", "2", "4", "8", "16", "32", "64", "128", "256", "512"})},
    };
    return groups;
}

// Counts from the front of the table: UncachedIOs, DRAMCacheStats, SSDCacheStats and
// ssdHitHistogram. A group put in or taken out among these must change the number too.
constexpr std::size_t cacheGroups = 4; // of those below; they stand in an element of their own
const std::vector<Group>& logicalDriveGroups() {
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

class Counters {
public:
    explicit Counters(std::span<const std::uint8_t> bytes) : bytes(bytes) {}
    std::uint32_t word() { return next<std::uint32_t>(); }
    std::uint64_t counter() { return next<std::uint64_t>(); }
    // Takes one 64-bit counter for each name, so an added or missing name shifts every value read
    // after it.
    ReportElement group(const Group& group) {
        ReportElement element(group.element);
        for (const std::string& name : group.counters) element.add(name.c_str(), counter());
        return element;
    }

private:
    template <class T>
    T next() {
        const T value = take<T>(bytes, at);
        // The two leading words bring this to 8, and the 24 controller counters to 200, where the
        // first logical drive starts. A drive's record has 118 counters, or 944 bytes, so the
        // second starts at 1144.
        at += sizeof(T);
        return value;
    }
    std::span<const std::uint8_t> bytes;
    std::size_t at = 0;
};

ReportElement logicalDriveElement(Counters& counters, bool cacheOnly) {
    ReportElement drive("logicaldrivestats");
    drive.add("id", counters.counter());
    for (const char* name : {"numReads", "numWrites"}) drive.add(name, counters.counter());
    // The declarators are evaluated from left to right, so the blocks read are taken before the
    // blocks written.
    const std::uint64_t read = counters.counter(), written = counters.counter();
    drive.add("ttlBlkRead", read).add("ttlBlkWrite", written);
    // Each unit shows the whole total rounded down, not a remainder: 3221225472 bytes give TB 0,
    // GB 3 and MB 3072.
    static constexpr std::pair<const char*, unsigned> units[] = {{"TB", 40}, {"GB", 30}, {"MB", 20}, {"KB", 10}, {"B", 0}};
    for (const auto& [unit, shift] : units) {
        drive.add((std::string("ttlBlkRead") + unit).c_str(), blocksToBytes(read, smallBlock) >> shift);
        drive.add((std::string("ttlBlkWrite") + unit).c_str(), blocksToBytes(written, smallBlock) >> shift);
    }
    for (const char* name : {"ttlDiskFailures", "pwrMgtState1", "pwrMgtState2"}) drive.add(name, counters.counter());
    ReportElement& cache = drive.children.emplace_back("CacheStatistics");
    for (std::size_t i = 0; i < cacheGroups; ++i) cache.children.push_back(counters.group(logicalDriveGroups()[i]));
    for (std::size_t i = cacheGroups; i < logicalDriveGroups().size(); ++i) {
        // Read even when only the caches are wanted, else the next drive would start in the middle
        // of this one's record.
        ReportElement group = counters.group(logicalDriveGroups()[i]);
        if (!cacheOnly) drive.children.push_back(std::move(group));
    }
    return drive;
}

} // namespace

// With the log of all statistics, everything; else the caches of all logical drives, or of one.
void QorAdapter::addStatistics(ReportElement& root, EnumLogTypeRequest type, std::uint32_t logicalDrive) const {
    std::vector<std::uint8_t> data(1 << 20);
    auto length = static_cast<std::uint32_t>(data.size());
    mustSucceed("RirGetStatisticData()", RirGetStatisticData(getAdapterHandle(), data.data(), &length));
    // The call may change the length. The smaller value keeps the span within the buffer.
    Counters counters{std::span<const std::uint8_t>(data).first(std::min<std::size_t>(length, data.size()))};
    const std::uint32_t drives = counters.word();
    // The second word is not used, but must be passed to reach the first counter.
    counters.word();
    const bool cacheOnly = type != logStatistics;
    ReportElement statistics("statslog");
    // Needed for cache requests too, to bring the cursor to the drives, although the element is
    // then dropped.
    for (const Group& group : controllerGroups()) statistics.children.push_back(counters.group(group));
    for (std::uint32_t i = 0; i < drives; ++i) {
        // The id must stay the first attribute that logicalDriveElement() adds, since the choice
        // of one drive compares the front attribute with the number as text.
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
