// The verbs of the control program: what people and hardware do to a controller.
#include "platform/uvosim/control.h"

#include <charconv>
#include <filesystem>

namespace uvosim {
namespace {

bool onOrOff(const std::string& text) {
    if (text != "on" && text != "off") misused("'" + text + "' is neither on nor off");
    return text == "on";
}

// ---- Drives ----

PhyDev& driveAtTarget(Controller& c, const std::string& target, bool mustBeHere = true) {
    auto* d = driveByTarget(c, word(target));
    if (!d || (mustBeHere && !d->here())) refused("no drive at target " + target);
    return *d;
}

void pull(Controller& c, const Words& words, std::string&) { pullDrive(c, driveAtTarget(c, words[0])); }

void fail(Controller& c, const Words& words, std::string&) {
    const bool silent = words.size() > 1;
    if (silent && words[1] != "silent") misused("'" + words[1] + "' says nothing about a breaking drive: silent");
    const auto newest = c.newest;
    const auto logged = c.loggedEvents;
    failDrive(c, driveAtTarget(c, words[0]));
    if (!silent) return;
    c.newest = newest;
    c.loggedEvents = logged;
}

// The first empty slot of all enclosures takes a new drive.
void putIntoSlot(Controller& c, PhyDev& d) {
    d.info.enclosure = 0xFF;
    for (u8 enclosure = 0; enclosure < 4; ++enclosure)
        for (u8 slot = 0; slot < slotsOf(c, enclosure); ++slot)
            if (!driveInSlot(c, enclosure, slot)) {
                d.info.enclosure = enclosure;
                d.info.slot = slot;
                d.info.connector = 3;
                d.lane = slot % 4;
                return;
            }
}

// A raw drive, as "TARGET [sas|sata|ssd] [BLOCKS] [512|4096]" describes it.
PhyDev newDrive(const Words& words, u8 predecessors) {
    PhyDev d{};
    d.predecessors = predecessors;
    const u32 blockSize = words.size() > 3 ? word(words[3]) : smallBlock;
    if (blockSize != smallBlock && blockSize != largeBlock) misused("blocks have 512 or 4096 bytes");
    const std::string model = words.size() > 1 ? words[1] : "sas";
    if (!fillDrive(d, word(words[0]), model, words.size() > 2 ? number(words[2], ~0ULL) : 0, blockSize))
        misused("'" + model + "' is no kind of drive: sas, sata, ssd");
    d.kind = PhyDev::raw;
    d.info.flags[0] = 0;
    return d;
}

void insert(Controller& c, const Words& words, std::string&) {
    auto* place = driveByTarget(c, word(words[0]));
    if (place && words.size() == 1) return insertDrive(c, *place);
    if (place && (place->here() || place->enclosure())) refused("target " + words[0] + " is no empty bay");
    PhyDev d = newDrive(words, place ? u8(place->predecessors + 1) : u8{0});
    if (place) {
        wipe(c, *place, false); // its members stay behind
        d.info.enclosure = place->info.enclosure;
        d.info.slot = place->info.slot;
        d.info.connector = place->info.connector;
        d.lane = place->lane;
    } else {
        place = unusedSlice(c);
        if (!place) refused("no room for another drive");
        putIntoSlot(c, d);
    }
    *place = d;
    insertDrive(c, *place);
}

void kind(Controller& c, const Words& words, std::string&) {
    auto& d = driveAtTarget(c, words[0]);
    u32 wanted = word(words[1]);
    if (wanted != PhyDev::raw && wanted != PhyDev::foreign && wanted != PhyDev::initialised) misused("a drive is of kind 0, 3 or 6");
    d.kind = u8(wanted);
    constexpr auto mark = QORIO_PHYDEV_INFO_S::initialised;
    d.info.flags[0] = u8((d.info.flags[0] & ~mark) | (wanted == PhyDev::initialised ? mark : 0));
}

void errors(Controller& c, const Words& words, std::string&) {
    auto& d = driveAtTarget(c, words[0]);
    u32 counter = u32(number(words[1], std::size(d.errors)));
    if (!counter) misused("counters are 1 to 6");
    d.errors[counter - 1] = word(words[2]);
    if (counter == std::size(d.errors)) d.info.smartWarnings = u8(d.errors[counter - 1]);
}

void warm(Controller& c, const Words& words, std::string&) {
    constexpr u32 enclosureEvent = 13, driveTemperature = 24;
    auto& d = driveAtTarget(c, words[0]);
    d.info.temperature = u8(number(words[1], 100));
    if (d.sata()) fillSmart(d);
    notify(c, enclosureEvent, {d.info.enclosure, d.info.handle, driveTemperature});
}

// ---- Logical drives, jobs, events ----

u32 logicalDrive(Controller& c, const std::string& text) {
    u32 n = word(text);
    if (n >= logDevCount || c.ld[n].use != LogDev::used) refused("no logical drive " + text);
    return n;
}

void openByHost(Controller& c, const Words& words, std::string&) { c.ld[logicalDrive(c, words[0])].open = onOrOff(words[1]); }

void write(Controller& c, const Words& words, std::string&) {
    const i64 seconds = words.size() > 1 ? i64(word(words[1])) : 60;
    if (!writeToSsdCache(c, logicalDrive(c, words[0]), seconds)) refused("no SSD cache takes what is written to logical drive " + words[0]);
}

void leaveOnDrives(Controller& c, u32 n, LogDev::Use use) {
    for (auto& s : c.seg)
        if (s.inUse && (s.number == n || c.ld[s.number].top == n)) s.diskOnly = 1;
    for (auto* ld : withLegs(c, n)) ld->use = use;
    configurationChanged(c);
}

void phantom(Controller& c, const Words& words, std::string&) { leaveOnDrives(c, logicalDrive(c, words[0]), LogDev::phantom); }

void foreign(Controller& c, const Words& words, std::string&) {
    const u32 n = logicalDrive(c, words[0]);
    leaveOnDrives(c, n, LogDev::foreign);
    for (auto* ld : withLegs(c, n)) ld->info.faultState = 3;
}

void event(Controller& c, const Words& words, std::string&) {
    std::vector<u32> values;
    for (std::size_t i = 1; i < words.size(); ++i) values.push_back(word(words[i]));
    notify(c, word(words[0]), values);
}

void drop(Controller& c, const Words&, std::string&) {
    for (auto& channel : c.channel) channel.lost = 1;
}

void task(Controller& c, const Words& words, std::string& answer) {
    u32 type = word(words[0]);
    i64 seconds = words.size() > 2 ? i64(word(words[2])) : 60;
    if (!type) misused("a task needs a type");
    if (!freeJob(c)) refused("no more tasks can run");
    u32 job;
    if (type < 100)
        job = startJob(c, type, driveAtTarget(c, words[1]).info.handle, seconds);
    else if (type == job::raid5Rebuild || type == job::mirrorRebuild || type == job::raid6Rebuild)
        job = rebuild(c, logicalDrive(c, words[1]), seconds);
    else
        job = startJob(c, type, type == job::backgroundCheck ? 0 : logicalDrive(c, words[1]), seconds);
    if (!job) refused("nothing to do for task " + words[0]);
    answer = "job " + std::to_string(job) + "\n";
}

void failTask(Controller& c, const Words& words, std::string&) {
    const auto job = std::ranges::find(c.job, word(words[0]), &Job::id);
    if (job == std::end(c.job) || !job->alive()) refused("no task " + words[0]);
    breakOff(c, *job, job::failed);
}

void passSeconds(Controller& c, const Words& words, std::string&) {
    passTime(c, i64(word(words[0])) * 1000);
    settle(c);
}

// ---- Words and switches ----

void optionWords(Controller& c, const Words& words, std::string&) {
    c.options = word(words[0]);
    c.features = word(words[1]);
    c.supported = word(words[2]);
}

void own(Controller& c, const Words& words, std::string&) { c.announced = onOrOff(words[0]); }

void property(Controller& c, const Words& words, std::string&) {
    u32 n = u32(number(words[0], 255));
    if (words[1] == "on" || words[1] == "off") {
        c.property.setValid(n, words[1] == "on");
        return;
    }
    auto rows = rowsOf(n);
    u32 offset = !rows.empty() ? rows[0].offset : n == 148 ? 236 : n == 149 ? 248 : n == 150 ? 292 : 0;
    if (!offset) refused("property " + words[0] + " has no value");
    for (std::size_t i = 1; i < words.size(); ++i)
        if (offset + i - 1 < sizeof c.property.bytes) c.property.bytes[offset + i - 1] = u8(number(words[i], 255));
}

void preserve(Controller& c, const Words& words, std::string&) {
    u32 n = u32(number(words[0], logDevCount - 1)), share = u32(number(words[1], 100));
    const bool first = !anyPreserved(c);
    for (auto& p : c.preserved)
        if (!p.inUse) {
            p = {n, share, c.ld[n].info.uid, 1};
            if (first) notify(c, event::cachePreserved, {2});
            return;
        }
    refused("no room for another preserved cache");
}

void flash(Controller& c, const Words& words, std::string&) {
    auto& area = c.flash[number(words[0], std::size(c.flash) - 1)];
    area.data[number(words[1], sizeof area.data - 1)] = u8(number(words[2], 255));
}

void setMode(Controller& c, u8 mode) { c.property.bytes[121] = mode; }
void setSupported(Controller& c, u32 option, bool on) { c.supported = on ? c.supported | option : c.supported & ~option; }

struct Switch {
    const char *name, *about;
    void (*turn)(Controller&, bool on);
};
constexpr Switch switches[] = {
    {"inline", "long replies begin in the first answer", [](Controller& c, bool on) { c.inlineChunks = on; }},
    {"packed", "one event reports several steps of a task", [](Controller& c, bool on) { c.packedReports = on; }},
    {"late", "the lists show a change a second after it", [](Controller& c, bool on) { c.late = on; }},
    {"battery", "the controller has one", [](Controller& c, bool on) { c.battery = on; }},
    {"brokenfan", "a fan of the first enclosure has failed", [](Controller& c, bool on) { c.brokenFan = on; }},
    {"connectormodes", "each connector has a mode of its own",
     [](Controller& c, bool on) { setMode(c, on ? State::vantix : State::hideRaw); }},
    {"olderpool", "the SSD cache is a pool of drives, no logical drive",
     [](Controller& c, bool on) { setSupported(c, State::newerPool, !on); }},
    {"simplevolumes", "Simple Volume mode",
     [](Controller& c, bool on) {
         setSupported(c, State::manyNumbers, on);
         setMode(c, on ? State::simpleVolumes : State::hideRaw);
     }},
};

void setSwitch(Controller& c, const Words& words, std::string&) {
    const auto known = std::ranges::find(switches, words[0], &Switch::name);
    if (known == std::end(switches)) misused("'" + words[0] + "' is no switch; 'uvosim help' lists them");
    known->turn(c, onOrOff(words[1]));
}

// clang-format off
struct Verb {
    const char *name, *words, *about; // as in the usage text
    std::size_t least, most;
    void (*act)(Controller&, const Words&, std::string& answer);
    Effect effect = changes;
};
constexpr std::size_t any = 1000;
constexpr Verb verbs[] = {
    {"insert",   "TARGET [sas|sata|ssd] [BLOCKS] [512|4096]", "a new drive, also where one was pulled, 0 blocks: of the usual size; or the pulled one again", 1, 4, insert},
    {"pull",     "TARGET", "takes a drive out", 1, 1, pull},
    {"fail",     "TARGET [silent]", "a drive breaks; silent: no event tells it", 1, 2, fail},
    {"errors",   "TARGET COUNTER N", "errors of a drive: 1 parity, 2 link, 3 hardware, 4 aborted, 5 medium, 6 SMART", 3, 3, errors},
    {"warm",     "TARGET DEGREES", "a drive gets warmer or cooler", 2, 2, warm},
    {"kind",     "TARGET 0|3|6", "what lies on a drive: nothing, foreign data, this family's metadata", 2, 2, kind},
    {"open",     "NUMBER on|off", "the host uses a logical drive", 2, 2, openByHost},
    {"write",    "NUMBER [SECONDS]", "the host writes to a logical drive; its SSD cache needs 60 or so many SECONDS to write that back", 1, 2, write},
    {"phantom",  "NUMBER", "of a logical drive only entries on its drives are left", 1, 1, phantom},
    {"foreign",  "NUMBER", "a logical drive has failed, and its drives came from another controller", 1, 1, foreign},
    {"preserve", "NUMBER SHARE", "the cache keeps data of a logical drive that went away", 2, 2, preserve},
    {"task",     "TYPE OBJECT [SECONDS]", "starts a task, for example 101 (clear) on logical drive 0 or 3 (verify) on drive 10", 2, 3, task},
    {"failtask", "JOB", "a task fails", 1, 1, failTask},
    {"time",     "SECONDS", "lets time pass", 1, 1, passSeconds, reads},
    {"event",    "TYPE [WORD...]", "sends a notification", 1, 31, event},
    {"drop",     "", "whoever listens for events has missed some", 0, 0, drop},
    {"log",      "[COUNT] [-x]", "the latest requests, with -x whole", 0, 2, showLog, reads},
    {"override", "REQUEST[/VM[/SUB]] [skip=K] [times=N] errno=E|lost=E|wN=V... | clear", "other answers to such requests, lost: they are carried out all the same; clear ends them all", 1, any, setOverride, reads},
    {"set",      "SWITCH on|off", "how the controller is made, see below", 2, 2, setSwitch},
    {"own",      "on|off", "the family's own interface", 1, 1, own},
    {"prop",     "NUMBER on|off|BYTE...", "a property of the controller: known or not, or its value", 2, any, property},
    {"words",    "OPTIONS FEATURES SUPPORTED", "what the controller says that it can do", 3, 3, optionWords},
    {"flash",    "AREA OFFSET BYTE", "changes a byte of the flash memory", 3, 3, flash, reads},
};
// clang-format on

constexpr char newForm[] = "FOLDER [COUNT] [KIND]", runForm[] = "FOLDER PROGRAM [WORD...]";

std::string usage() {
    std::string text = std::string("uvosim new ") + newForm + ": a host with 1 to 16 controllers of a kind:\n" + aboutPresets() +
                       "uvosim run " + runForm + ": runs a program on it\n\n" +
                       "What can be done to a controller: uvosim VERB PLACE ..., where PLACE is a host folder, which stands for its first\n"
                       "controller, or a controller's file (host/dev/uvo1). TARGET is the device number that GETCONFIG shows,\n"
                       "with 0x1000000 added on channel 1.\n";
    for (const auto& verb : verbs) {
        std::string line = std::string("  ") + verb.name + " PLACE " + verb.words;
        line.resize(std::max<std::size_t>(line.size(), 56), ' ');
        text += line + "  " + verb.about + "\n";
    }
    text += "\nSwitches:\n";
    for (const auto& each : switches) text += std::string("  ") + each.name + ": " + each.about + "\n";
    return text;
}

} // namespace

u64 number(std::string_view text, u64 most) {
    auto digits = text;
    int base = digits.starts_with("0x") ? (digits.remove_prefix(2), 16) : 10;
    u64 value = 0;
    auto [end, error] = std::from_chars(digits.data(), digits.data() + digits.size(), value, base);
    if (error != std::errc() || end != digits.data() + digits.size() || value > most)
        misused("'" + std::string(text) + "' is no number from 0 to " + std::to_string(most));
    return value;
}

std::string control(const Words& words) {
    if (words.empty()) misused("no verb; 'uvosim help' lists them");
    const auto& name = words[0];
    if (name == "help" || name == "--help" || name == "-h") return usage();
    auto expects = [&](const std::string& form) { misused("use: uvosim " + name + " " + form); };
    if (name == "run") return words.size() < 3 ? (expects(runForm), "") : runProgram({words.begin() + 1, words.end()});
    if (std::ranges::find(words, "") != words.end()) misused("an empty word");
    if (name == "new") return words.size() < 2 || words.size() > 4 ? (expects(newForm), "") : makeHost({words.begin() + 1, words.end()});
    for (const auto& verb : verbs) {
        if (name != verb.name) continue;
        if (words.size() < 2 + verb.least || words.size() > 2 + verb.most) expects(std::string("PLACE ") + verb.words);
        auto place = std::filesystem::is_directory(words[1]) ? words[1] + "/dev/uvo0" : words[1];
        auto& c = controllerAt(place);
        Held held(c);
        if (verb.effect == changes) willChange(c);
        std::string answer;
        verb.act(c, {words.begin() + 2, words.end()}, answer);
        return answer;
    }
    misused("unknown verb '" + name + "'; 'uvosim help' lists them");
}

} // namespace uvosim
