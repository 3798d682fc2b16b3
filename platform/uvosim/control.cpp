// The control program: makes host folders and does to a controller what people and hardware do.
#include <dlfcn.h>
#include <fcntl.h>
#include <pwd.h>
#include <sys/mman.h>
#include <unistd.h>

#include <cerrno>
#include <charconv>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <stdexcept>

#include "platform/uvosim/state.h"

namespace uvosim {
namespace {

namespace fs = std::filesystem;
using Words = std::vector<std::string>;

[[noreturn]] void misused(const std::string& message) { throw std::invalid_argument(message); }

[[noreturn]] void refused(const std::string& message) { throw std::runtime_error(message); }

u64 number(std::string_view text, u64 most = none) {
    auto digits = text;
    int base = digits.starts_with("0x") ? (digits.remove_prefix(2), 16) : 10;
    u64 value = 0;
    auto [end, error] = std::from_chars(digits.data(), digits.data() + digits.size(), value, base);
    if (error != std::errc() || end != digits.data() + digits.size() || value > most)
        misused("'" + std::string(text) + "' is no number from 0 to " + std::to_string(most));
    return value;
}

u32 word(const std::string& text) { return u32(number(text)); }

bool onOrOff(const std::string& text) {
    if (text != "on" && text != "off") misused("'" + text + "' is neither on nor off");
    return text == "on";
}

// ---- Host folders ----

std::string thisLibrary() {
    Dl_info self;
    if (!dladdr(fileMagic, &self) || !self.dli_fname) refused("the library uvosim cannot be found");
    return fs::canonical(self.dli_fname);
}

void writeFile(const fs::path& path, const std::string& text = "") {
    fs::create_directories(path.parent_path());
    std::ofstream file(path);
    file << text;
    if (!file.flush()) refused(path.string() + ": cannot be written");
}

void makeController(const fs::path& path, const std::string& preset, u32 index) {
    int file = ::open(path.c_str(), O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC, 0600);
    void* place = MAP_FAILED;
    if (file >= 0 && ftruncate(file, sizeof(Controller)) == 0)
        place = mmap(nullptr, sizeof(Controller), PROT_READ | PROT_WRITE, MAP_SHARED, file, 0);
    std::string why = std::strerror(errno);
    if (file >= 0) ::close(file);
    if (place == MAP_FAILED) refused(path.string() + ": " + why);
    auto& c = *static_cast<Controller*>(place);
    c.version = sizeof(Controller);
    fillPreset(c, preset, index);
    std::memcpy(c.magic, fileMagic, sizeof c.magic); // last: from now on it is a controller
    munmap(place, sizeof(Controller));
}

std::string makeHost(const Words& words) {
    u32 count = 1;
    std::string preset = "modern";
    for (std::size_t i = 1; i < words.size(); ++i)
        if (std::isdigit(static_cast<unsigned char>(words[i][0])))
            count = u32(number(words[i], 16));
        else
            preset = words[i];
    if (!isPreset(preset)) misused("'" + preset + "' is no preset: " + presetNames());
    if (!count) misused("a host has 1 to 16 controllers");
    fs::path root = words[0];
    if (fs::exists(root) && !fs::is_empty(root)) refused(root.string() + ": is not empty");

    for (const char* folder : {"dev", "sys/bus/pci/drivers/uvoraid", "var/lock", "var/log", "tmp", "usr/lib/cim/velmora"})
        fs::create_directories(root / folder);
    writeFile(root / "proc/devices", "Character devices:\n  1 mem\n\nBlock devices:\n  8 sd\n");
    writeFile(root / "etc/mtab");
    const auto* owner = getpwuid(getuid());
    std::string passwd = "root:x:0:0:root:/root:/bin/sh\n";
    if (getuid() != 0) passwd += std::string(owner ? owner->pw_name : "owner") + ":x:" + std::to_string(getuid()) + ":0::/:/bin/sh\n";
    writeFile(root / "etc/passwd", passwd);
    for (u32 i = 0; i < count; ++i) {
        auto name = std::to_string(i);
        auto host = root / ("sys/class/scsi_host/host" + name);
        writeFile(host / "proc_name", "uvoraid\n");
        writeFile(host / "scan");
        writeFile(host / "reset_host");
        if (preset != "small") writeFile(host / "flags", "SUPPORTED_JBOD\n");
        for (u32 n = 0; n < hostVisible; ++n) {
            auto disk = root / ("sys/class/scsi_device/" + name + ":0:" + std::to_string(n) + ":0");
            writeFile(disk / "delete");
            fs::create_symlink(".", disk / "device"); // many file systems are slow to remove a folder
        }
        makeController(root / ("dev/uvo" + name), preset, i);
    }
    fs::create_symlink(thisLibrary(), root / "libuvosim.so");
    return "";
}

std::string runProgram(const Words& words) {
    auto library = fs::absolute(words[0]) / "libuvosim.so";
    if (!fs::exists(library)) refused(words[0] + ": is no host folder");
    const char* others = std::getenv("LD_PRELOAD");
    setenv("LD_PRELOAD", (library.string() + (others ? std::string(":") + others : "")).c_str(), 1);
    std::vector<char*> arguments;
    for (std::size_t i = 1; i < words.size(); ++i) arguments.push_back(const_cast<char*>(words[i].c_str()));
    arguments.push_back(nullptr);
    execvp(arguments[0], arguments.data());
    refused(words[1] + ": " + std::strerror(errno));
}

// ---- Drives ----

PhyDev& driveAtTarget(Controller& c, const std::string& target, bool mustBeHere = true) {
    auto* d = driveByTarget(c, word(target));
    if (!d || (mustBeHere && !d->here())) refused("no drive at target " + target);
    return *d;
}

std::string pull(Controller& c, const Words& words) {
    pullDrive(c, driveAtTarget(c, words[0]));
    return "";
}

std::string fail(Controller& c, const Words& words) {
    failDrive(c, driveAtTarget(c, words[0]));
    return "";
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

std::string insert(Controller& c, const Words& words) {
    u32 target = u32(number(words[0], 255));
    if (auto* old = driveByTarget(c, target)) {
        if (words.size() > 1) refused("target " + words[0] + " already has its drive");
        insertDrive(c, *old);
        return "";
    }
    for (auto& d : c.drive)
        if (d.presence == PhyDev::never) {
            u32 blockSize = words.size() > 3 ? word(words[3]) : smallBlock;
            if (blockSize != smallBlock && blockSize != largeBlock) misused("blocks have 512 or 4096 bytes");
            if (!fillDrive(d, target, words.size() > 1 ? words[1] : "sas", words.size() > 2 ? number(words[2], ~0ULL) : 0, blockSize))
                misused("'" + words[1] + "' is no kind of drive: sas, sata, ssd");
            d.kind = PhyDev::raw;
            d.info.flags[0] = 0;
            putIntoSlot(c, d);
            insertDrive(c, d);
            return "";
        }
    refused("no room for another drive");
}

std::string kind(Controller& c, const Words& words) {
    auto& d = driveAtTarget(c, words[0]);
    u32 wanted = word(words[1]);
    if (wanted != PhyDev::raw && wanted != PhyDev::foreign && wanted != PhyDev::initialised) misused("a drive is of kind 0, 3 or 6");
    d.kind = u8(wanted);
    constexpr auto mark = QORIO_PHYDEV_INFO_S::initialised;
    d.info.flags[0] = u8((d.info.flags[0] & ~mark) | (wanted == PhyDev::initialised ? mark : 0));
    return "";
}

std::string errors(Controller& c, const Words& words) {
    auto& d = driveAtTarget(c, words[0]);
    u32 counter = u32(number(words[1], std::size(d.errors)));
    if (!counter) misused("counters are 1 to 6");
    d.errors[counter - 1] = word(words[2]);
    if (counter == std::size(d.errors)) d.info.smartWarnings = u8(d.errors[counter - 1]);
    return "";
}

// ---- Logical drives, jobs, events ----

u32 logicalDrive(Controller& c, const std::string& text) {
    u32 n = word(text);
    if (n >= logDevCount || c.ld[n].use != LogDev::used) refused("no logical drive " + text);
    return n;
}

std::string openByHost(Controller& c, const Words& words) {
    c.ld[logicalDrive(c, words[0])].open = onOrOff(words[1]);
    return "";
}

std::string phantom(Controller& c, const Words& words) {
    u32 n = logicalDrive(c, words[0]);
    for (auto& s : c.seg)
        if (s.inUse && (s.number == n || c.ld[s.number].top == n)) s.diskOnly = 1;
    for (auto& ld : c.ld)
        if (ld.use && (&ld == &c.ld[n] || ld.top == n)) ld.use = LogDev::phantom;
    configurationChanged(c);
    return "";
}

std::string event(Controller& c, const Words& words) {
    std::vector<u32> values;
    for (std::size_t i = 1; i < words.size(); ++i) values.push_back(word(words[i]));
    notify(c, word(words[0]), values);
    return "";
}

std::string drop(Controller& c, const Words&) {
    for (auto& channel : c.channel) channel.lost = 1;
    return "";
}

std::string task(Controller& c, const Words& words) {
    u32 type = word(words[0]);
    i64 seconds = words.size() > 2 ? i64(word(words[2])) : 60;
    if (!type) misused("a task needs a type");
    u32 job;
    if (type < 100)
        job = startJob(c, type, driveAtTarget(c, words[1]).info.handle, seconds);
    else if (type == 106 || type == 110 || type == 115)
        job = rebuild(c, logicalDrive(c, words[1]), seconds);
    else
        job = startJob(c, type, type == 400 ? 0 : logicalDrive(c, words[1]), seconds);
    if (!job) refused("nothing to do for task " + words[0]);
    return "job " + std::to_string(job) + "\n";
}

std::string passSeconds(Controller& c, const Words& words) {
    passTime(c, i64(word(words[0])) * 1000);
    settle(c);
    return "";
}

// ---- Log and overrides ----

std::string hex(std::span<const u8> bytes) {
    std::string text;
    char line[32];
    for (std::size_t i = 0; i < bytes.size(); ++i) {
        if (i % 32 == 0) {
            std::snprintf(line, sizeof line, "\n  %03zx:", i);
            text += line;
        }
        std::snprintf(line, sizeof line, i % 4 ? "%02x" : " %02x", bytes[i]);
        text += line;
    }
    return text;
}

std::string showLog(Controller& c, const Words& words) {
    u64 count = std::size(c.log);
    bool whole = false;
    for (const auto& w : words)
        if (w == "-x")
            whole = true;
        else
            count = std::min<u64>(word(w), count);
    std::string text;
    for (u64 i = c.requests - std::min(count, c.requests); i < c.requests; ++i) {
        const auto& sent = c.log[i % std::size(c.log)];
        bool fib = sent.request == FSACTL_SENDFIB || sent.request == FSACTL_SEND_LARGE_FIB;
        char line[200];
        int length = std::snprintf(line, sizeof line, "%llu %s %x %x %x %x: %u, %u", static_cast<unsigned long long>(sent.number),
                                   nameOfRequest(sent).c_str(), sent.fib.word(2), sent.fib.word(3), sent.fib.word(4), sent.fib.word(5),
                                   sent.status, sent.result);
        text.append(line, std::min<std::size_t>(length, sizeof line - 1));
        if (whole)
            text += hex(fib ? std::span(reinterpret_cast<const u8*>(&sent.fib), std::min(sent.size, largeFibSize))
                            : std::span(sent.fib.payload).first(std::min(sent.size, largeFibSize - fibHeaderSize)));
        text += '\n';
    }
    return text;
}

i32 errnoOf(const std::string& text) {
    for (int i = 1; i < 134; ++i)
        if (const char* name = strerrorname_np(i); name && text == name) return i;
    return i32(number(text, 4095));
}

std::string setOverride(Controller& c, const Words& words) {
    if (words[0] == "clear") {
        std::ranges::fill(c.overrides, Override{});
        return "";
    }
    Override o{};
    o.vm = o.sub = anyCommand;
    o.times = none;
    std::string_view command = words[0];
    for (u32* field : {&o.request, &o.vm, &o.sub}) {
        auto slash = command.find('/');
        *field = u32(number(command.substr(0, slash)));
        command = slash == command.npos ? std::string_view() : command.substr(slash + 1);
        if (command.empty()) break;
    }
    for (std::size_t i = 1; i < words.size(); ++i) {
        auto equal = words[i].find('=');
        auto name = words[i].substr(0, equal), value = equal == words[i].npos ? "" : words[i].substr(equal + 1);
        if (name == "skip")
            o.skip = word(value);
        else if (name == "times")
            o.times = word(value);
        else if (name == "errno")
            o.error = errnoOf(value);
        else if (name.size() > 1 && name[0] == 'w' && o.words < std::size(o.word))
            o.word[o.words++] = {u32(number(std::string_view(name).substr(1), 503)), word(value)};
        else
            misused("'" + words[i] + "' says nothing about a reply: skip=K, times=N, errno=E, up to three wN=V");
    }
    if (!o.request || (!o.error && !o.words)) misused("an override needs a request and errno=E or wN=V");
    for (auto& place : c.overrides)
        if (!place.request || !place.times) {
            place = o;
            return "";
        }
    refused("all overrides are in use");
}

// ---- Words and switches ----

std::string optionWords(Controller& c, const Words& words) {
    c.options = word(words[0]);
    c.features = word(words[1]);
    c.supported = word(words[2]);
    return "";
}

std::string own(Controller& c, const Words& words) {
    c.announced = onOrOff(words[0]);
    return "";
}

std::string property(Controller& c, const Words& words) {
    u32 n = u32(number(words[0], 255));
    if (words[1] == "on" || words[1] == "off") {
        c.property.setValid(n, words[1] == "on");
        return "";
    }
    auto rows = rowsOf(n);
    u32 offset = !rows.empty() ? rows[0].offset : n == 148 ? 236 : n == 149 ? 248 : n == 150 ? 292 : 0;
    if (!offset) refused("property " + words[0] + " has no value");
    for (std::size_t i = 1; i < words.size(); ++i)
        if (offset + i - 1 < sizeof c.property.bytes) c.property.bytes[offset + i - 1] = u8(number(words[i], 255));
    return "";
}

std::string preserve(Controller& c, const Words& words) {
    u32 n = u32(number(words[0], logDevCount - 1)), share = u32(number(words[1], 100));
    bool first = std::ranges::none_of(c.preserved, [](const Preserved& p) { return p.inUse; });
    for (auto& p : c.preserved)
        if (!p.inUse) {
            p = {n, share, c.ld[n].info.uid, 1};
            if (first) notify(c, 49, {2});
            return "";
        }
    refused("no room for another preserved cache");
}

std::string flash(Controller& c, const Words& words) {
    auto& area = c.flash[number(words[0], std::size(c.flash) - 1)];
    area.data[number(words[1], sizeof area.data - 1)] = u8(number(words[2], 255));
    return "";
}

std::string setSwitch(Controller& c, const Words& words) {
    u8* place = words[0] == "inline"    ? &c.inlineChunks
                : words[0] == "packed"  ? &c.packedReports
                : words[0] == "battery" ? &c.battery
                                        : nullptr;
    if (!place) misused("'" + words[0] + "' is no switch: inline, packed, battery");
    *place = onOrOff(words[1]);
    return "";
}

// clang-format off
struct Verb {
    const char* name;
    const char* words;  // as in the usage line
    std::size_t least, most;
    std::string (*act)(Controller&, const Words&);
    Effect effect = changes;
};
constexpr std::size_t any = 1000;
constexpr Verb verbs[] = {
    {"pull",     "TARGET",                              1, 1, pull},
    {"fail",     "TARGET",                              1, 1, fail},
    {"insert",   "TARGET [sas|sata|ssd] [BLOCKS] [512|4096]", 1, 4, insert},
    {"event",    "TYPE [WORD...]",                      1, 31, event},
    {"drop",     "",                                    0, 0, drop},
    {"time",     "SECONDS",                             1, 1, passSeconds, reads},
    {"log",      "[COUNT] [-x]",                        0, 2, showLog, reads},
    {"task",     "TYPE OBJECT [SECONDS]",               2, 3, task},
    {"open",     "NUMBER on|off",                       2, 2, openByHost},
    {"override", "REQUEST[/VM[/SUB]] [skip=K] [times=N] errno=E|wN=V... | clear", 1, any, setOverride, reads},
    {"kind",     "TARGET 0|3|6",                        2, 2, kind},
    {"phantom",  "NUMBER",                              1, 1, phantom},
    {"words",    "OPTIONS FEATURES SUPPORTED",          3, 3, optionWords},
    {"own",      "on|off",                              1, 1, own},
    {"prop",     "NUMBER on|off|BYTE...",               2, any, property},
    {"preserve", "NUMBER SHARE",                        2, 2, preserve},
    {"errors",   "TARGET COUNTER N",                    3, 3, errors},
    {"flash",    "AREA OFFSET BYTE",                    3, 3, flash, reads},
    {"set",      "inline|packed|battery on|off",        2, 2, setSwitch},
};
// clang-format on

std::string usage() {
    std::string text = "uvosim new FOLDER [COUNT] [" + presetNames() + "]\n" + aboutPresets() + "uvosim run FOLDER PROGRAM [WORD...]\n";
    for (const auto& verb : verbs) text += std::string("uvosim ") + verb.name + " PLACE " + verb.words + "\n";
    return text + "PLACE is a controller's file (host/dev/uvo1) or a host folder, which stands for its first controller.\n";
}

} // namespace

std::string control(const Words& words) {
    if (words.empty()) misused("no verb; 'uvosim help' lists them");
    const auto& name = words[0];
    if (name == "help" || name == "--help" || name == "-h") return usage();
    auto expects = [&](const std::string& form) { misused("use: uvosim " + name + " " + form); };
    if (name == "run") return words.size() < 3 ? (expects("FOLDER PROGRAM [WORD...]"), "") : runProgram({words.begin() + 1, words.end()});
    if (std::ranges::find(words, "") != words.end()) misused("an empty word");
    if (name == "new")
        return words.size() < 2 || words.size() > 4 ? (expects("FOLDER [COUNT] [" + presetNames() + "]"), "")
                                                    : makeHost({words.begin() + 1, words.end()});
    for (const auto& verb : verbs) {
        if (name != verb.name) continue;
        if (words.size() < 2 + verb.least || words.size() > 2 + verb.most) expects(std::string("PLACE ") + verb.words);
        auto place = fs::is_directory(words[1]) ? words[1] + "/dev/uvo0" : words[1];
        auto& c = controllerAt(place);
        Held held(c);
        if (verb.effect == changes) willChange(c);
        return verb.act(c, {words.begin() + 2, words.end()});
    }
    misused("unknown verb '" + name + "'; 'uvosim help' lists them");
}

std::string nameOfRequest(const Sent& sent) {
    switch (sent.request) {
        case FSACTL_SENDFIB:
        case FSACTL_SEND_LARGE_FIB: {
            const auto* row = findRow(sent.fib);
            auto numbers = std::to_string(sent.fib.command);
            if (sent.fib.command == 500) numbers += "/" + std::to_string(sent.fib.word(0)) + "/" + std::to_string(sent.fib.word(1));
            return numbers + " " + (row ? row->name : "unknown");
        }
        case FSACTL_DELETE_DISK:
            return "DELETE_DISK";
        case FSACTL_QUERY_DISK:
            return "QUERY_DISK";
        case FSACTL_SEND_RAW_SRB:
            return "SEND_RAW_SRB";
        case FSACTL_OPEN_GET_ADAPTER_FIB:
            return "OPEN_GET_ADAPTER_FIB";
        case FSACTL_GET_NEXT_ADAPTER_FIB:
            return "GET_NEXT_ADAPTER_FIB";
        case FSACTL_CLOSE_GET_ADAPTER_FIB:
            return "CLOSE_GET_ADAPTER_FIB";
        case FSACTL_MINIPORT_REV_CHECK:
            return "MINIPORT_REV_CHECK";
        case FSACTL_GET_PCI_INFO:
            return "GET_PCI_INFO";
        case FSACTL_GET_VERSION_STATUS:
            return "GET_VERSION_STATUS";
        default:
            return std::to_string(sent.request);
    }
}

} // namespace uvosim
