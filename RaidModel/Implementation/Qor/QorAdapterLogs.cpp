// The logs that a controller keeps, as documents.
#include <algorithm>
#include <ctime>
#include <string_view>

#include "Command/Qor/common/rir_api.h"
#include "RaidModel/Implementation/Qor/QorAdapter.h"
#include "RaidModel/Implementation/Qor/QorFrame.h"
#include "RaidModel/Implementation/Qor/QorReport.h"
#include "storlib/util/HostFile.h"
#include "storlib/util/Readable.h"
#include "storlib/util/StorDebug.h"

namespace {

constexpr std::uint32_t textSection = 0x8; // of a diagnostic: the text that the controller logged

// RirDiagnostic hands each piece of text to this; its context begins with the length of the piece.
struct Printed {
    std::uint32_t length = 0;
    std::string text;

    static void append(const char* piece, void* context) {
        auto* self = static_cast<Printed*>(context);
        self->text += self->length ? std::string_view(piece, self->length) : std::string_view(piece);
    }
};

std::string diagnosticText(void* handle, std::uint32_t type) {
    Printed printed;
    std::uint32_t sections = textSection;
    mustSucceed("RirDiagnostic()", RirDiagnostic(handle, type, &sections, Printed::append, &printed));
    return printed.text;
}

// Readers take what stands between the first "CDATA[" and the first "]]>".
std::string characterData(std::string text) {
    for (const std::string_view mark : {"CDATA[", "]]>"})
        for (std::size_t at = 0; (at = text.find(mark, at)) != text.npos;) text.insert(at + mark.size() - 1, " ");
    return "<![CDATA[" + readable(text) + "]]>";
}

} // namespace

ReportElement QorAdapter::reportRoot(const char* name, std::optional<EnumLogTypeRequest> type) const {
    ReportElement root(name);
    root.add("controllerID", getAdapterID());
    if (type) root.add("type", static_cast<std::int32_t>(*type));
    root.add("time", static_cast<std::int64_t>(std::time(nullptr)));
    root.add("deviceVendor", std::string(getDeviceVendor())).add("deviceName", std::string(getDeviceName()));
    root.add("serialNumber", std::string(getSerialNumString()));
    return root;
}

void QorAdapter::addDriveErrors(ReportElement& root) const {
    std::uint32_t count = 0;
    mustSucceed("RirGetDriveErrorTable()", RirGetDriveErrorTable(getAdapterHandle(), &count, nullptr));
    constexpr std::uint32_t most = 4096; // one for each drive
    if (count > most) refused("number of drives with errors", RIR_STS_BUFFER_TOO_SMALL);
    std::vector<RIR_DRIVE_ERROR_ENTRY> entries(count);
    if (count) mustSucceed("RirGetDriveErrorTable()", RirGetDriveErrorTable(getAdapterHandle(), &count, entries.data()));
    entries.resize(std::min<std::size_t>(count, entries.size()));
    for (const RIR_DRIVE_ERROR_ENTRY& entry : entries) {
        const auto address = take<std::uint32_t>(entry.bytes);
        const std::uint8_t* counters = entry.bytes + sizeof address; // parity, link, hardware, aborted, medium, SMART
        root.children.emplace_back("physicaldrivestats")
            .add("channel", address >> 16 & 0xFF)
            .add("id", address & 0xFFFF)
            .add("senseKey4Cnt", counters[2])
            .add("mediumErrCnt", counters[4])
            .add("parityErrCnt", counters[0])
            .add("linkFailCnt", counters[1])
            .add("abortedCmdCnt", counters[3])
            .add("smartWarnCnt", counters[5]);
    }
}

void QorAdapter::addDeadDrives(ReportElement& root) const {
    std::uint8_t header[32] = {};
    std::vector<std::uint8_t> entries;
    std::uint32_t size = 0;
    RIR_STATUS status{};
    do {
        entries.resize(std::max<std::size_t>(size, entries.size() + 4096));
        size = static_cast<std::uint32_t>(entries.size());
        status = RirGetDeadDriveLog2(getAdapterHandle(), header, entries.data(), &size);
    } while (status == RIR_STS_BUFFER_TOO_SMALL && entries.size() < 1 << 20);
    mustSucceed("RirGetDeadDriveLog2()", status);
    const std::size_t entrySize =
        take<std::uint16_t>(header, 16) == 1 ? sizeof(RIR_DEAD_DRIVE_LOG_ENTRY2) : sizeof(RIR_DEAD_DRIVE_LOG_ENTRY);
    const std::size_t count = std::min<std::size_t>(take<std::uint32_t>(header), entries.size() / entrySize);
    for (std::size_t i = 0; i < count; ++i) {
        const Buffer entry(static_cast<std::uint32_t>(entrySize), entries.data() + i * entrySize);
        root.children.emplace_back("deaddrive").add("index", i).add("data", hex(entry, 0, entry.Size()));
    }
}

void QorAdapter::addStoredEvents(ReportElement& root) const {
    constexpr std::size_t mostEvents = 255, head = 4;
    std::vector<std::uint8_t> log(head + mostEvents * sizeof(RIR_EVENT_LOG_ENTRY));
    mustSucceed("RirGetNvramEventLog()", RirGetNvramEventLog(getAdapterHandle(), log.data(), static_cast<std::uint32_t>(log.size())));
    for (std::size_t i = 0; i < log[0]; ++i) {
        const auto entry = take<RIR_EVENT_LOG_ENTRY>(log, head + i * sizeof(RIR_EVENT_LOG_ENTRY));
        root.children.push_back(eventElement(entry.event, entry.time));
    }
}

// The monitor log goes into files beside the library's own logs; the document names them.
void QorAdapter::saveMonitorLog(ReportElement& root) const {
    constexpr std::uint32_t monitorArchive = 6;
    const std::string path = gStorDebugFilePath + ("Controller " + std::to_string(getAdapterID() + 1)) + " Monitor_log";
    const auto save = [&](const std::string& file, std::string_view text) {
        if (HostFile::replace(file, text)) refused("cannot write the monitor log", RIR_STS_UX_DEBUG_FILE);
    };
    save(path + ".txt", diagnosticText(getAdapterHandle(), monitorArchive));
    if (!getFeature(featSmartHistoryLog)) {
        root.add("filename", path + ".txt");
        return;
    }
    std::uint32_t module = 0, cursor = 0, subOperation = 0, size = 0, frequency = 0;
    mustSucceed("RirGetSmartHistoryBufferStatus()",
                RirGetSmartHistoryBufferStatus(getAdapterHandle(), &module, &cursor, &subOperation, &size, &frequency));
    constexpr std::uint32_t most = 64 << 20;
    std::string data(std::min(size, most), '\0');
    auto length = static_cast<std::uint32_t>(data.size());
    if (length)
        mustSucceed("RirGetSmartHistoryBufferData()", RirGetSmartHistoryBufferData(getAdapterHandle(), length, &length, data.data()));
    data.resize(std::min<std::size_t>(length, data.size()));
    save(path + ".csv", data);
    root.add("csvFileName", path + ".csv").add("textFileName", path + ".txt");
}

ReportElement QorAdapter::logDocument(EnumLogTypeRequest type, std::uint32_t logicalDrive) const {
    constexpr std::uint32_t uartLog = 0;
    ReportElement root = reportRoot("ControllerLog", type);
    switch (type) {
        case logDeviceErrors:
            addDriveErrors(root);
            break;
        case logDeadDrives:
            addDeadDrives(root);
            break;
        case logEvents:
            addStoredEvents(root);
            break;
        case logUART:
            root.content = diagnosticText(getAdapterHandle(), uartLog);
            break;
        case logMonitor:
            saveMonitorLog(root);
            break;
        case logStatistics:
        case logDriveCacheStatistics:
        case logAllCacheStatistics:
            addStatistics(root, type, logicalDrive);
            break;
        default:
            badParam("Invalid log type", type);
    }
    return root;
}

namespace {

constexpr std::uint32_t leastRoom = 512;

void mustHaveRoom(std::uint32_t size) {
    if (size >= leastRoom) return;
    QorErrorPrintf(__FILE__, __LINE__, "*** Output Overflow: %s ***", "Buffer must be at least 512 bytes in size");
    throw Ret(retOverflow);
}

// The newest part of a long text is what a reader wants.
std::string xmlOf(ReportElement root, EnumLogTypeRequest type, std::uint32_t room) {
    if (type != logUART) return root.xml();
    const std::string text = std::move(root.content);
    root.content = characterData(text);
    std::string document = root.xml();
    if (document.size() < room) return document;
    const std::size_t excess = std::min(document.size() - room + 1, text.size());
    root.content = characterData(text.substr(excess));
    return root.xml();
}

} // namespace

Ret QorAdapter::getControllerLog(EnumLogTypeRequest type, char* buffer, std::uint32_t& size, bool, std::uint32_t logicalDrive) {
    return guarded("QorAdapter::getControllerLog()", [&] {
        if (!buffer) badParam("buffer==NULL", 0);
        mustHaveRoom(size);
        return handOut(xmlOf(logDocument(type, logicalDrive), type, size), buffer, size);
    });
}

Ret QorAdapter::getControllerLog(EnumLogTypeRequest type, char* xml, std::uint32_t& xmlSize, char* csv, std::uint32_t& csvSize, bool) {
    return guarded("QorAdapter::getControllerLog()", [&] {
        if (xml) mustHaveRoom(xmlSize);
        if (csv) mustHaveRoom(csvSize);
        const ReportElement document = logDocument(type, kUnset);
        const Ret first = xml ? handOut(xmlOf(document, type, xmlSize), xml, xmlSize) : Ret();
        const Ret second = csv ? handOut(document.csv(), csv, csvSize) : Ret();
        return first.getReturn() == retSuccess ? second : first;
    });
}

Ret QorAdapter::clearControllerLog(EnumLogTypeRequest type, std::uint32_t channel, std::uint32_t device,
                                   EnumDeviceLogErrorCounter counter) {
    return guarded("QorAdapter::clearControllerLog()", [&] {
        switch (type) {
            case logDeadDrives:
                return writeCall(*this, "RirClearDeadDriveLog()", RirClearDeadDriveLog);
            case logEvents:
                return writeCall(*this, "RirResetNvramEventLog()", RirResetNvramEventLog);
            case logDeviceErrors:
                break;
            default:
                badParam("Invalid log type", type);
        }
        constexpr std::int32_t perDrive = counterSmart, mostCounters = 2 * perDrive;
        if (counter < counterAll || counter > mostCounters) badParam("Invalid error counter", counter);
        const bool allDrives = counter >= counterAllDrives;
        const std::uint32_t bus = allDrives ? kUnset : channel, target = allDrives ? kUnset : device;
        return writeCall(*this, "RirClearDriveErrorTable()", [&](void* open) {
            return RirClearDriveErrorTable(open, bus, target, std::uint32_t(allDrives ? counter - perDrive : counter));
        });
    });
}

Ret QorAdapter::getControllerInternalLogInfo(std::uint32_t log, std::int32_t* size, std::int32_t* type, char* name, unsigned char*,
                                             std::uint32_t) {
    return guarded("QorAdapter::getControllerInternalLogInfo()", [&] {
        needs(featControllerLogExtract);
        if (!size || !type || !name) badParam("size==NULL", 0);
        RIR_INTERNAL_LOG_INFO info{};
        mustSucceed("RirGetInternalLogInfo()", RirGetInternalLogInfo(getAdapterHandle(), log, &info));
        *size = static_cast<std::int32_t>(info.size);
        *type = static_cast<std::int32_t>(info.type);
        std::copy_n(info.name, sizeof info.name, name);
    });
}

Ret QorAdapter::getControllerInternalLogData(std::uint32_t log, unsigned char* data, std::uint32_t length) {
    return guarded("QorAdapter::getControllerInternalLogData()", [&] {
        needs(featControllerLogExtract);
        if (!data) badParam("data==NULL", 0);
        mustSucceed("RirGetInternalLogData()", RirGetInternalLogData(getAdapterHandle(), log, data, &length));
    });
}
