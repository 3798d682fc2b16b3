// A log begins with a line that counts its messages and is moved to its backup file when it is full.
#include "cli/ZentLog.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cstdio>
#include <filesystem>
#include <optional>
#include <system_error>

#include "RaidLib/StorLib.h"
#include "cli/Out.h"
#include "storlib/util/HostFile.h"
#include "storlib/util/HostPath.h"
#include "storlib/util/LogFile.h"

namespace {

// The counter is padded to a fixed width so that it can be overwritten in place. The highest
// number written is 2500, from a count of 2499, and still fits into four digits.
constexpr std::size_t counterWidth = 4, longestMessage = 373;
constexpr int lastCount = 2499;

// 7 becomes "7", three blanks and a line feed, five bytes in all.
std::string counterLine(int count) { return formatted("%-*d\n", static_cast<int>(counterWidth), count); }

// Device and inode together identify a file, so this tells whether the open one is still what the
// path leads to.
bool isAt(int file, const std::string& path) {
    struct stat own, present;
    return fstat(file, &own) == 0 && stat(hostPath(path).c_str(), &present) == 0 && own.st_dev == present.st_dev &&
           own.st_ino == present.st_ino;
}

// Counts one more message in the open log, which nobody else changes meanwhile. Nothing: the log is full.
std::optional<bool> countOneMore(int file, const std::string& path) {
    // One byte more than is read, so the text stays terminated for sscanf.
    char start[16] = {};
    const ssize_t size = pread(file, start, sizeof start - 1, 0);
    int count = 0;
    if (size < 0) return false;
    // A start that is no number, or one outside 0 to 2499, counts as full too, so such a file is
    // moved away instead of being overwritten.
    if (size > 0 && (std::sscanf(start, "%d", &count) != 1 || count < 0 || count > lastCount)) return {};
    const std::string_view text(start), line = text.substr(0, text.find('\n'));
    // A new log starts at 0, and the count rises by one with the next message.
    const std::string next = counterLine(size ? count + 1 : 0);
    if (size == 0 || line.size() == counterWidth) return pwrite(file, next.data(), next.size(), 0) == static_cast<ssize_t>(next.size());
    // The line of an older log is too short for a longer number.
    std::string whole;
    if (HostFile::read(path, whole) != 0) return false;
    // For an old first line "12", three bytes are skipped, the line feed included, and the padded
    // line takes their place. The min keeps substr within the text when no line feed follows the
    // number.
    return HostFile::replace(path, next + whole.substr(std::min(whole.size(), line.size() + 1))) == 0;
}

// The same, but moves a full log out of the way. Nothing: it is moved, and a new one takes its place.
std::optional<bool> countOrMove(int file, const std::string& path) {
    // Taken before the path is checked: another process may move the log between our opening and
    // our locking, and the count would then go into the backup.
    const osFileLockGrabber lock(file);
    if (!lock.IsHeld()) return true;  // somebody keeps it: the message is written all the same
    if (!isAt(file, path)) return {}; // another process has just moved it
    if (const auto counted = countOneMore(file, path)) return counted;
    const std::filesystem::path log = hostPath(path);
    std::error_code failure;
    // ZentEvt.log becomes ZentEvt.bak and replaces an earlier backup.
    std::filesystem::rename(log, std::filesystem::path(log).replace_extension(".bak"), failure);
    // A failed move must give false and not "nothing", or checkLogSize would open the same full
    // log again and again.
    return failure ? std::optional(false) : std::nullopt;
}

// Comes round again after a move, when O_CREAT makes the new log, which is then empty and gets its
// counter. False means that the message cannot be logged.
bool checkLogSize(const std::string& path) {
    for (;;) {
        const int file = HostFile::open(path, O_RDWR | O_CREAT);
        if (file < 0) return false;
        const std::optional<bool> counted = countOrMove(file, path);
        close(file);
        if (counted) return *counted;
    }
}

bool logMessage(const std::string& path, std::string_view text) {
    char time[27];
    // The limit applies to the text alone; time and line feed come on top.
    return HostFile::append(path, StorLib::getTime(time) + std::string(text.substr(0, longestMessage)) + "\n") == 0;
}

} // namespace

// The streams are served in a fixed order: output, event log, error output, error log. A log that
// fails does not keep the text from the others, it just turns the result into 2.
int ZentLog::zentprintf(EnumOutputStream stream, std::string_view text) const {
    const bool output = stream == streamOutput || stream == streamOutputAndEventLog || stream == streamAll;
    const bool error = stream == streamError || stream == streamErrorAndErrorLog || stream == streamAll;
    const bool events = stream == streamEventLog || stream == streamOutputAndEventLog || stream == streamAll;
    const bool errors = stream == streamErrorLog || stream == streamErrorAndErrorLog || stream == streamAll;
    const int length = static_cast<int>(text.size());
    int result = 1;
    // A path set by the user replaces folder and name together. With silent the log is opened and
    // counted but gets no message. The event log is not silenced here, as event() asks for
    // disableZentLog itself.
    const auto log = [&](const std::string& own, const char* name, std::FILE* complaints, bool silent) {
        const std::string path = own.empty() ? logFilePath + name : own;
        if (checkLogSize(path) && (silent || logMessage(path, text))) return;
        std::fprintf(complaints, "Could not open log file: %s\n", path.c_str());
        result = 2;
    };
    // The length is passed along because a string_view need not end with a null character.
    if (output) std::printf("%.*s\n", length, text.data());
    if (events) log(userEventLog, "ZentEvt.log", stdout, false);
    if (error) std::fprintf(stderr, "%.*s\n", length, text.data());
    if (errors) log(userErrorLog, "ZentErr.log", stderr, disableZentLog);
    return result;
}

void ZentLog::event(std::string_view text) const {
    if (!disableZentLog) zentprintf(streamEventLog, text);
}

// Writes 2 to 11 messages, each counted by the log: the heading, the return code even when it is
// 0, and those of the nine details that are not 0.
void ZentLog::logRet(const Ret& ret) const {
    const auto line = [&](const char* name, std::int32_t value) {
        // As unsigned, a negative code shows its 32 bits: -1 is written as 0xffffffff.
        zentprintf(streamErrorLog, formatted("   %-21s = 0x%x", name, static_cast<unsigned>(value)));
    };
    zentprintf(streamErrorLog, "** Return structure details **");
    line("ReturnCode()", ret.getReturn());
    const struct {
        const char* name;
        std::int32_t value;
    } details[] = {
        {"APIReturnCode()", ret.getAPIReturn()},
        {"IOCTLReturnCode()", ret.getIOCTLReturn()},
        {"RetryNumber()", ret.getRetryNumber()},
        {"UnsignedReturnValue()", static_cast<std::int32_t>(ret.getUnsignedReturn())},
        {"SignedReturnValue()", ret.getSignedReturn()},
        {"SenseDataError()", ret.getSenseDataError()},
        {"SenseKey()", ret.getSenseKey()},
        {"SenseCode()", ret.getSenseCode()},
        {"SenseCodeQualifier()", ret.getSenseCodeQualifier()},
    };
    for (const auto& detail : details)
        if (detail.value != 0) line(detail.name, detail.value);
}
