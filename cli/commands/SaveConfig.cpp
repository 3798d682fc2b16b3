// SAVECONFIG writes the configuration of all controllers into a file, PLAYCONFIG applies such a file.
#include <sys/stat.h>

#include <algorithm>
#include <string>

#include "cli/ZentFunction.h"
#include "storlib/util/Date.h"
#include "storlib/util/HostFile.h"
#include "storlib/util/HostPath.h"

namespace {

constexpr char logFolder[] = "/var/log/";

constexpr char header[] =
#include "cli/commands/SaveConfigHeader.inc"
    ;

// What is said of a file name that is no whole path.
struct NameTexts {
    const char *hidden, *folderOnly, *fileOnly, *neither;
};
constexpr NameTexts documentTexts{
    "Invalid input XML file name, Using the default.", "Input XML file name is not specified, Using the default.",
    "Input XML file path is not specified, Using the default.", "Invalid input XML file name and path, Using the default"};
constexpr NameTexts logTexts{"Invalid log file name, Using the default.", "Log file name is not specified, Using the default.",
                             "Log file path is not specified, Using the default.", "Invalid log file name and path, Using the default"};

class ConfigCommand : public ZentFunction {
protected:
    using ZentFunction::ZentFunction;

    // The whole path of a file; its folder is made when it is missing.
    std::string resolve(const std::string& name, const char* usual, const NameTexts& texts) {
        const std::size_t slash = name.rfind('/');
        const bool dot = name.find('.') != name.npos;
        std::string path = logFolder + std::string(usual), folder;
        if (name.starts_with('.')) {
            print("\n%s\n", texts.hidden);
        } else if (slash != name.npos && dot) {
            path = name;
            folder = name.substr(0, slash);
        } else if (slash != name.npos) {
            print("\n%s\n", texts.folderOnly);
            folder = name;
            path = name + (name.ends_with('/') ? "" : "/") + usual;
        } else if (dot) {
            print("\n%s\n", texts.fileOnly);
            path = logFolder + name;
        } else {
            print("\n%s\n", texts.neither);
        }
        if (!folder.empty()) mkdir(hostPath(folder).c_str(), 0775);
        return path;
    }

    bool log(const std::string& text) const {
        char time[27] = "";
        return HostFile::append(logFile, (logsStartLines ? "\n" : "") + std::string(StorLib::getTime(time)) + "   " + text) == 0;
    }

    std::string logFile;
    bool logsStartLines = false; // a line end in front of each line
};

class SaveConfig : public ConfigCommand {
public:
    explicit SaveConfig(Run& run) : ConfigCommand(run) { logsStartLines = true; }

    int execute(Words& words) override {
        constexpr char usualDocument[] = "saveconfig.xml", usualLog[] = "saveconfig.log";
        if (!words.more()) print("\n%s", run.command->usage);
        const bool named = words.more();
        if (!named) print("\n%s\n", "Input XML file name argument is missing, Using the default.");
        std::string document = resolve(named ? words.word() : std::string(logFolder) + usualDocument, usualDocument, documentTexts);
        if (!HostFile::canReplace(document) && !isLink(document)) document = std::string(logFolder) + usualDocument;
        print("\n%s : %s\n", "The Input XML Configuration file is ", document.c_str());

        if (!words.more()) print("\n%s\n", "Log file name argument is missing, Using the default.");
        const std::string wanted = words.more() ? words.word() : std::string(logFolder) + usualLog;
        logFile = resolve(wanted, usualLog, logTexts);
        if (HostFile::append(logFile, "")) {
            if (named) print("\n%s : %s \n", "Problem in creation of specified log file", wanted.c_str());
            logFile = std::string(logFolder) + usualLog;
        }
        print("\n%s : %s\n", "The log file is ", logFile.c_str());
        if (words.more()) {
            print("%s", run.command->usage);
            throw Stop{cmdFailed};
        }
        words.end();
        return save(document);
    }

private:
    // Nothing is written through one, as in a folder like /tmp anybody can plant it, nor elsewhere in its place: the file behind it would
    // stay old.
    static bool isLink(const std::string& path) { return HostFile::target(path) != path; }

    int save(const std::string& document) {
        if (HostFile::append(logFile, "")) print("\n %s \n", "Unable to find log file");
        if (!HostFile::canReplace(document)) {
            log("Unable to create XML file. \n");
            print("\n %s \n", "Unable to create XML file");
            if (isLink(document)) print(" It is a link. Please name the file that it leads to. \n");
            return cmdConfigFailed;
        }
        char* text = nullptr;
        const Ret result = run.library->getUserConfig(&text);
        const std::string whole = heading() + (text ? text : "");
        run.library->freeBuffer(text);
        // The old file stays until all of the new one is written.
        if (result.getReturn() != retSuccess || HostFile::replace(document, whole)) {
            log("Problem in creating Configuration XML. Return Code : 1\n");
            print("\n%s. Return Code : %d\n", "Problem in creating Configuration XML", exitFailed);
            return cmdConfigFailed;
        }
        log("Configuration XML has been created. Return Code : 0\n");
        return cmdConfigDone;
    }

    static std::string heading() {
        const StorTimeInfo now(false);
        return "<?xml version=\"1.0\" encoding=\"UTF-8\" ?>\n" +
               formatted("<!-- %s %02d%s%04d (tz=%d) -->\n", now.DayOfWeekAbbrev(), now.DayOfMonth(), now.MonthAbbrev(), now.Year(),
                         now.TimeZone()) +
               formatted("<!-- %02d:%02d:%02d.%03d %8s: -->\n", now.Hour(), now.Minute(), now.Second(), now.MSec(), "qorconf") + header;
    }
};

class PlayConfig : public ConfigCommand {
public:
    using ConfigCommand::ConfigCommand;

    int execute(Words& words) override {
        constexpr char usualLog[] = "playconfig.log";
        const std::string document = words.word();
        if (document.find(".xml") == document.npos) {
            print("\n%s\n\n%s", "Invalid input XML file name.", run.command->usage);
            throw Stop{cmdFailed};
        }
        EnumForceOption force = forceNone;
        bool slots = false;
        std::string wanted = std::string(logFolder) + usualLog;
        while (words.more()) {
            if (words.take("SLOTID")) {
                slots = true;
            } else if (words.take("FORCE")) {
                force = words.take("ALL") ? forceAll : words.take("LOGICALSIZE") ? forceSize : forceNone;
                if (force == forceNone) refuseWords();
            } else if (wanted = words.word(); wanted.find(".log") == wanted.npos) {
                refuseWords();
            }
        }
        logFile = resolve(wanted, usualLog, logTexts);
        if (HostFile::append(logFile, "")) logFile = std::string(logFolder) + usualLog;
        print("\n%s : %s\n", "The log file is ", logFile.c_str());
        words.end();
        return play(document, force, slots);
    }

private:
    [[noreturn]] void refuseWords() {
        print("\nInvalid arguments.\n");
        throw Stop{cmdFailed};
    }

    int fail(const char* logged, const char* shown) {
        log(std::string(logged) + ". \n");
        print("\n%s \n", shown);
        return cmdConfigFailed;
    }

    std::string logged() const {
        std::string text;
        HostFile::read(logFile, text);
        return text;
    }

    int play(const std::string& document, EnumForceOption force, bool slots) {
        if (HostFile::append(logFile, "")) {
            print("\n%s \n", "Unable to find log file");
            return cmdConfigFailed;
        }
        std::string text;
        if (HostFile::read(HostFile::target(document), text)) return fail("Cannot read input XML file", "Cannot open input XML file");
        if (text.empty()) return fail("Empty Input XML", "Empty Input XML");

        const std::size_t earlier = logged().size();
        Ret result(retParseError);
        if (StorLib::isWholeConfig(text)) {
            text.erase(0, text.find("<System")); // the declaration and the comments in front of the root
            char* start = text.data();
            result = run.library->playConfig(&start, static_cast<std::int32_t>(text.size()), force, logFile.c_str(), slots);
        } else {
            log("The file is damaged, or holds no saved configuration. \n");
        }
        const int code = result.getReturn() == retSuccess          ? cmdConfigDone
                         : result.getReturn() == retRebootRequired ? cmdConfigNeedsReboot
                                                                   : cmdConfigFailed;
        const char* outcome =
            code == cmdConfigDone          ? "New configuration has been successfully applied based on input XML. No Reboot required"
            : code == cmdConfigNeedsReboot ? "New configuration has been successfully applied based on input XML. Reboot required."
                                           : "Problem in applying new configuration ";
        const std::string steps = logged();
        const int number = code == cmdConfigDone ? exitCompleted : code == cmdConfigNeedsReboot ? exitRebootRequired : exitFailed;
        if (!log(formatted("%s. Return Code : %d\n", outcome, number))) {
            print("\nProblem in finding the log file\n");
            return cmdConfigFailed;
        }
        if (code == cmdConfigFailed) // the replay has told its log what it did, and why it ended
            print("\nThe log, which counts controllers from 0, says:\n%s\n%s. Return Code : %d\n",
                  steps.substr(std::min(earlier, steps.size())).c_str(), outcome, number);
        return code;
    }
};

} // namespace

extern const CommandRow saveConfigRow{
    "SAVECONFIG",
    make<SaveConfig>,
    " SAVECONFIG              | saves the controller(s) information XML file\n",
    " Usage: SAVECONFIG [<config xml file name> <log file name>] [nologs]\n"
    " ===================================================================================\n"
    "\n"
    " Saves the controller(s) configuration XML.\n"
    "\n",
    RunsAlone | ReadsAnew,
};

extern const CommandRow playConfigRow{
    "PLAYCONFIG",
    make<PlayConfig>,
    " PLAYCONFIG              | Apply the configurations on controller(s) from input XML\n",
    " Usage: PLAYCONFIG <config xml file name> [<log file name> <FORCE [ALL | LOGICALSIZE]> <SLOTID>]\n"
    " ===================================================================================\n"
    "\n"
    " Apply the configurations on controller(s) from input XML\n"
    "\n"
    "    FORCE         : Option to force the play action if the controller does not support few features (or)\n"
    "                    the drive capacity doesn\x92t match between input XML config and target system config. \n"
    "    ALL           : Option to force the play action in all constraints\n"
    "    LOGICALSIZE   : Option to force the play action only in logical size constraint. \n"
    "                    (shrink or enlarge the size of logical according to target system) \n"
    "    SLOTID        : Option to apply the configuration based on SlotID instead of DeviceID \n"
    "\n",
    ControllerLater | ReadsAnew,
};
