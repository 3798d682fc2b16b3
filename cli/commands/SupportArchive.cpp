// SAVESUPPORTARCHIVE collects the logs of controllers and tools for the support.
#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <filesystem>
#include <string>
#include <vector>

#include "Command/Qor/common/rir_types.h"
#include "RaidLib/InternalLogs.h"
#include "RaidModel/Implementation/Qor/QorSmart.h"
#include "cli/Engine.h"
#include "cli/ZentFunction.h"
#include "cli/commands/Shared.h"
#include "cli/display/Show.h"
#include "storlib/os/rir_status.h"
#include "storlib/util/HostFile.h"
#include "storlib/util/HostPath.h"

namespace {

namespace fs = std::filesystem;

constexpr const char *defaultPath = "/var/log/", *defaultArchive = "/var/log/Support", *installPath = "/usr/Halbrun/";

// Files that tools on the host have written: these names in the log folder or the install folder, and all files of a second folder
// beneath the install folder whose names contain one of these parts.
struct Source {
    const char* keyword;
    bool installed;
    std::vector<const char*> names;
    const char* secondFolder = nullptr;
    std::vector<const char*> parts = {};
};

const std::vector<Source>& sources() {
    static const std::vector<Source> rows = {
        {"Storlib", false, {"qorerror.txt", "qortrace.txt", "fsaapi.txt", "fsafibs.txt"}},
        {"Qorconf", false, {"ZentEvt.log", "ZentErr.log"}},
        {"CIM", false, {"NRMFSADebug.log", "NRMFSAError.log", "SMIS", "messages"}, "logs/", {"cimadapter"}},
        {"Agent", true, {"RaidEvtA.log", "RaidErrA.log", "RaidAgnt.pps"}},
        {"GUI", true, {"RaidEvt.log", "RaidErr.log", "RaidDP.log"}, "apache-tomcat-7.0.26/logs/", {"catalina", "ondrix"}},
    };
    return rows;
}

// What stands between the quotes after this text; empty without it.
std::string quotedAfter(const std::string& text, std::size_t at) {
    const std::size_t open = text.find('"', at);
    return open == std::string::npos ? "" : text.substr(open + 1, text.find('"', open + 1) - open - 1);
}

// The name that a controller gave to one of its logs, as part of a file name.
std::string safeName(std::string text) {
    std::ranges::replace_if(
        text, [](unsigned char c) { return c < ' ' || c == 0x7F || c == '/'; }, '_');
    return text;
}

struct SaveSupportArchive : ZentFunction {
    using ZentFunction::ZentFunction;

    int execute(Words& words) override {
        const std::vector<std::string> keywords = loadArguments(words);
        if (!run.library->getSystem()) return cmdFailed;
        std::vector<std::uint32_t> controllers; // the objects themselves do not survive a new snapshot
        for (const Adapter* adapter : each<Adapter>(run.library->getSystem())) controllers.push_back(adapter->getAdapterID());

        std::error_code failure;
        fs::remove_all(hostPath(defaultArchive), failure);
        archiveFolder = HostFile::HeldFolder(archive);
        if (!archiveFolder) {
            print("Cannot create/access the specified directory.\n");
            return cmdFailed;
        }
        for (const std::string& keyword : keywords)
            if (!controllers.empty()) collect(keyword, controllers);
        print("The logs are saved in relevant folders in %s\n", archive.c_str());
        return isWritten ? cmdCompleted : cmdFailed;
    }

private:
    // The sources to be collected; sets the archive's folder.
    std::vector<std::string> loadArguments(Words& words) {
        static const std::vector<std::string> all = {"Firmware", "Basecode", "Storlib", "Qorconf", "CIM", "Agent", "GUI"};
        if (!words.more()) print("\n%s\nThe path is not specified, Using the default.", run.command->usage);
        std::vector<std::string> keywords;
        std::string path = defaultPath;
        bool everything = false;
        for (bool first = true; words.more(); first = false) {
            const std::string& word = words.word();
            const auto keyword = std::ranges::find_if(all, [&](const std::string& one) { return same(one, word); });
            everything = word == ".";
            if (keyword != all.end()) {
                keywords.push_back(*keyword);
            } else if (word.find('.') == std::string::npos && (!first || word.find('/') == std::string::npos)) {
                throw Stop{cmdInvalidArguments};
            } else if (isUsable(word)) {
                path = word.ends_with('/') ? word : word + "/";
            } else {
                print("Cannot create/access the specified directory.");
            }
        }
        words.end();
        archive = path + "Support";
        return everything || keywords.empty() ? all : keywords;
    }

    // The default archive is about to be removed, with all folders in it.
    static bool isUsable(const std::string& path) {
        const std::string place = hostPath(path);
        std::error_code failure;
        return fs::is_directory(place, failure) && access(place.c_str(), W_OK) == 0 &&
               !HostFile::permitted(fs::absolute(path, failure), {&defaultArchive, 1});
    }

    void collect(const std::string& keyword, const std::vector<std::uint32_t>& controllers) {
        section = keyword;
        sectionFolder = HostFile::HeldFolder(archiveFolder.path() + "/" + keyword);
        if (!sectionFolder) return notWritten("Cannot create/access the directory " + archive + "/" + keyword + "/\n");
        const auto source = std::ranges::find(sources(), keyword, &Source::keyword);
        if (source != sources().end()) return copySource(*source);
        for (const std::uint32_t id : controllers) {
            Adapter* adapter = find<Adapter>(Addr(id));
            title = formatted("Controller %u ", id + 1);
            if (!adapter)
                tellFailure(title);
            else
                keyword == "Firmware" ? saveFirmwareLogs(*adapter) : saveBasecodeLogs(*adapter);
        }
    }

    void copySource(const Source& source) {
        const std::string from = source.installed ? installPath : run.log.logFilePath;
        for (const char* name : source.names) copyFile(from + name, name);
        if (same(source.keyword, "Storlib")) saveConfiguration();
        if (!source.secondFolder) return;
        const std::string second = std::string(installPath) + source.secondFolder;
        std::error_code failure;
        for (fs::directory_iterator file(hostPath(second), failure), end; !failure && file != end; file.increment(failure)) {
            const std::string name = file->path().filename();
            if (std::ranges::any_of(source.parts, [&](const char* part) { return name.find(part) != std::string::npos; }))
                copyFile(second + name, name);
        }
    }

    // ---- What is missing from the archive: each has its line ----

    // The archive of a sick controller is the one that is needed, so the command succeeds without what it did not hand out.
    void tellFailure(const std::string& file) { run.out.write(failureOf(file)); }
    void notWritten(const std::string& line) {
        run.out.write(line);
        isWritten = false;
    }
    std::string failureOf(const std::string& file) const {
        return "There was an error in capturing " + file + " " + section + " log file.\n";
    }

    // False when the controller did not hand the file out. One that does not keep it has no failure.
    bool handedOut(const Ret& answer, const std::string& file) {
        const bool isKept = answer.getReturn() != retNotSupported && answer.getAPIReturn() != RIR_STS_NOT_SUPPORTED;
        if (answer.getReturn() != retSuccess && isKept) tellFailure(file);
        return answer.getReturn() == retSuccess;
    }

    // ---- Files of the archive ----

    template <class Body>
    void save(const std::string& name, Body&& body) {
        FileOut file(sectionFolder.path() + "/" + name);
        if (!file.isOpen())
            return notWritten("File Pointer cannot be obtained for log File " + archive + "/" + section + "/" + name + ".\n");
        body(file);
        if (!file.close()) notWritten(failureOf(name));
    }
    void saveText(const std::string& name, std::string_view text) {
        save(name, [&](Out& out) { out.write(text); });
    }
    void copyFile(const std::string& from, const std::string& name) {
        const int source = HostFile::open(from, O_RDONLY);
        if (source < 0) return;
        save(name, [&](Out& out) {
            char piece[65536];
            ssize_t count;
            while ((count = ::read(source, piece, sizeof piece)) > 0) out.write({piece, static_cast<std::size_t>(count)});
            if (count < 0) tellFailure(name);
        });
        ::close(source);
    }

    void saveConfiguration() {
        char* text = nullptr;
        if (run.library->getSystemConfig(&text).getReturn() != retSuccess) tellFailure("qorconfig.xml");
        if (text) saveText("qorconfig.xml", text);
        run.library->freeBuffer(text);
    }

    // ---- Logs that a controller keeps ----

    void saveFirmwareLogs(Adapter& adapter) {
        constexpr std::pair<EnumLogTypeRequest, const char*> logs[] = {
            {logDeviceErrors, "Device_log.txt"}, {logDeadDrives, "Deaddrives.txt"}, {logEvents, "Event_log.txt"}, {logUART, "Logs.txt"},
            {logMonitor, "Monitor_log.txt"},     {logStatistics, "Stats.txt"},
        };
        for (const auto& [type, name] : logs) {
            std::string text;
            if (handedOut(fetchLog(run, adapter.getAddr(), type, text), title + name)) saveLog(adapter, type, text, title + name);
        }
        saveSmartStats(adapter);
        save(title + "Config.txt", [&](Out& out) { reportConfiguration(out, adapter); });
        if (readResult(adapter).getReturn() != retSuccess) tellFailure(title + "Config.txt");
        save(title + "Phy_log.txt", [&](Out& out) { reportPhys(out, adapter); });
        savePerformanceMode(adapter);
    }

    void saveLog(const Adapter& adapter, EnumLogTypeRequest type, const std::string& text, const std::string& name) {
        if (type == logMonitor) { // the document names the files that hold the log
            if (adapter.getFeature(featSmartHistoryLog) != 1) return copyFile(quotedAfter(text, text.rfind('=')), name);
            copyFile(quotedAfter(text, text.find("textFileName=")), name);
            return copyFile(quotedAfter(text, text.find("csvFileName=")), title + "Monitor_log.csv");
        }
        save(name, [&](Out& out) {
            if (type == logUART)
                out.write(uartText(text).value_or(""));
            else if (type == logDeviceErrors || type == logEvents)
                out.write(text);
            else
                printXML(out, text);
        });
    }

    void saveSmartStats(const Adapter& adapter) {
        const std::string name = title + "SmartStats.xml";
        std::string sata, sas;
        const bool hasSata = handedOut(fetchSmartStats(run, adapter.getAddr(), false, sata), name);
        const bool hasSas = handedOut(fetchSmartStats(run, adapter.getAddr(), true, sas), name);
        if (hasSata || hasSas) saveText(name, !hasSata ? sas : !hasSas ? sata : mergeSmartStats(sata.c_str(), sas.c_str()));
    }

    void reportConfiguration(Out& out, Adapter& adapter) {
        printBanner(out);
        printControllerSection(run, out, adapter);
        printLogicalDriveSection(run, out, adapter);
        printPhysicalDeviceSection(run, out, adapter);
        printTesselSection(run, out, adapter);
    }

    void reportPhys(Out& out, Adapter& adapter) {
        const std::string rule = "\n" + std::string(97, '#') + "\n", line = std::string(17, '-') + "\n", name = title + "Phy_log.txt";
        handedOut(adapter.updateControllerSASPhyErrorLogInfo(), name);
        printControllerPhyLog(out, adapter);
        out.write("\n" + rule + "Expander Logs" + rule);
        handedOut(findExpanders(adapter), name); // none is known when it fails
        for (const _Expander_Info* expander : adapter.getExpanderListInfo()) {
            out.print("%sExpander ID : %u\n%s", line.c_str(), expander->expanderID, line.c_str());
            printExpanderPhyLogs(out, adapter, expander->expanderID);
        }
        out.write(rule + "Drive Logs" + rule);
        auto drives = each<HardDrive>(&adapter, true);
        std::erase_if(drives, [](const HardDrive* drive) { return !drive->hasPlace(); });
        if (drives.empty()) out.print("No physical devices connected to controller %u\n", adapter.getAdapterID() + 1);
        for (HardDrive* drive : drives) printDrivePhyLog(out, *drive);
    }

    void savePerformanceMode(const Adapter& adapter) {
        if (adapter.getFeature(featUserdefinedSPM) != 1 || adapter.getFeature(featPerformanceMode) != 1) return;
        const std::string name = title + "PerformanceMode.cfg";
        PERF_MODE_PARAMS parameters{};
        const EnumPerformanceMode mode = adapter.getPerformanceMode();
        if (handedOut(run.library->GetPerfModeParameters(adapter.getAddr(), mode, parameters), name) &&
            !writePerformanceFile(run, mode, parameters, sectionFolder.path() + "/" + name))
            notWritten(failureOf(name));
    }

    void saveBasecodeLogs(const Adapter& adapter) {
        if (adapter.getFeature(featControllerLogExtract) != 1) return;
        std::vector<InternalLog> logs;
        if (readInternalLogs(*run.library, adapter.getAddr(), logs).getReturn() != retSuccess) tellFailure(title + "internal");
        for (const InternalLog& log : logs) saveText(title + safeName(log.name), log.data);
    }

    std::string archive, section; // the folder, and the one in it of the source in work
    HostFile::HeldFolder archiveFolder, sectionFolder;
    std::string title; // how the names of the files of the controller in work begin
    bool isWritten = true;
};

} // namespace

extern const CommandRow saveSupportArchiveRow{
    "SAVESUPPORTARCHIVE",
    make<SaveSupportArchive>,
    " SAVESUPPORTARCHIVE      | saves the support archive \n",
    " Usage: SAVESUPPORTARCHIVE [Path] [Firmware|GUI|CIM|Qorconf|Storlib|Agent|Basecode] \n"
    " ===================================================================================\n"
    "\n"
    " Saves  all the logs \n"
    "    Path          : directory other than default \n"
    "    Firmware      : saves Firmware logs\n"
    "    GUI           : saves GUI logs\n"
    "    CIM           : saves CIM logs\n"
    "    Qorconf       : saves Qorconf logs\n"
    "    StorLib       : saves StorLib logs\n"
    "    Agent         : saves Agent logs\n"
    "    Basecode      : saves Basecode logs\n",
    RunsAlone,
};
