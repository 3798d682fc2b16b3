// What a controller keeps for later reading: text logs, SMART history, drive errors, the event log, error tunables; and the
// small diagnostics beside them.
#include "Command/Qor/common/rir_types.h"
#include "platform/uvosim/state.h"

namespace uvosim {
namespace {

constexpr u32 noEntry = 151, entryRead = 150, pieceSize = 432;

// ---- Text logs ----

const std::string& textLog() {
    static const std::string text = [] {
        std::string lines;
        for (int i = 1; i <= 100; ++i) lines += "line " + std::to_string(i) + "\n";
        return lines;
    }();
    return text;
}

void logSize(Call& call) {
    call.result = u32(textLog().size());
    call.w3 = call.w4 = 0;
}

void logEntry(Call& call) {
    if (call.p(0) == 398) { // in which form entries are handed out
        call.w3 = none;     // plain text
        return;
    }
    if (call.p(0) != noEntry) { // the older forms: line p1 of either log
        u32 line = call.p(1);
        call.result = line < 100 ? entryRead : noEntry;
        if (line < 100) {
            auto text = "line " + std::to_string(line + 1);
            call.data.assign(text.begin(), text.end());
        }
        return;
    }
    u32 position = call.p(1), length = std::min(call.p(2), pieceSize);
    call.result = position < textLog().size() ? entryRead : noEntry;
    call.w3 = position;
    call.w4 = 0;
    if (call.result == entryRead) {
        auto text = textLog().substr(position, length);
        call.w4 = u32(text.size());
        call.data.assign(text.begin(), text.end());
    }
}

// ---- SMART history: words 2 to 7 are all answers ----

constexpr u32 historyBytes = 1000, historyModules = 2, clockFrequency = 1000;

void smartHistory(Call& call) {
    u32 operation = call.word(2), length = std::min(call.word(4), pieceSize), cursor = call.word(5);
    call.w3 = call.word(3);
    call.w4 = call.w5 = 0;
    call.w6 = historyModules;
    call.w7 = clockFrequency;
    if (operation == 0) {
        call.w4 = historyBytes;
        return;
    }
    if (operation == 1 && call.word(3) % 3 == 0) return; // the module count
    if (operation == 2) {
        call.result = cursor < historyBytes ? entryRead : noEntry;
        length = cursor < historyBytes ? std::min(length, historyBytes - cursor) : 0;
    }
    for (u32 k = 0; k < length; ++k) call.data.push_back(u8(cursor + k));
    call.w4 = call.wanted = length;
    call.w5 = cursor + length;
}

// ---- Drive errors ----

std::vector<PhyDev*> drivesWithErrors(Controller& c) {
    std::vector<PhyDev*> list;
    for (auto& d : c.drive)
        if (d.presence != PhyDev::never && std::ranges::any_of(d.errors, [](u32 n) { return n != 0; })) list.push_back(&d);
    return list;
}

void errorEntries(Call& call) {
    for (const auto* d : drivesWithErrors(call.c)) {
        call.output(u32{d->info.bus << 16 | d->info.target});
        for (u32 count : d->errors) call.output(u8(std::min<u32>(count, 255)));
        call.output(u16{0});
    }
}

void errorTable(Call& call) { // the second format: a head with the count at byte 4
    call.output(std::array<u16, 4>{0, 0, u16(drivesWithErrors(call.c).size()), 0});
    errorEntries(call);
}

void clearErrors(Call& call) {
    u32 place = call.p(0), counter = call.p(1);
    for (auto& d : call.c.drive)
        if (!place || (d.info.bus << 16 | d.info.target) == place)
            for (u32 i = 0; i < std::size(d.errors); ++i)
                if (!counter || counter == i + 1) {
                    d.errors[i] = 0;
                    if (i + 1 == std::size(d.errors)) d.info.smartWarnings = 0;
                }
}

void deadDrives(Call& call) {
    for (u32 i = 0; i < call.c.deadDrives; ++i) call.output(call.c.deadDriveLog[i]);
}

constexpr Row errors(u32 sub, const char* name, Effect effect, void (*answer)(Call&)) { return {500, 21, sub, name, effect, answer}; }

// ---- Event log ----

void eventLog(Call& call) {
    auto& c = call.c;
    if (!c.loggedEvents) {
        call.output(std::array{0U, 0U, 366U});
        return;
    }
    std::vector<u8> bytes{u8(c.loggedEvents)};
    auto first = reinterpret_cast<const u8*>(c.eventLog);
    bytes.insert(bytes.end(), first, first + c.loggedEvents * sizeof(LoggedEvent));
    call.output(std::array{0U, 0U, 201U, u32(bytes.size()), 218U, startTransfer(c, bytes)});
}

// ---- Error tunables ----

constexpr u32 tunableCount = 13, customProfile = 4;
constexpr std::array<u32, tunableCount> tunables{10, 3600, 5, 3, 3, 600, 30, 60, 10, 3, 1, 10, 3600};
enum TunableStatus : u32 { badProfile = 22, notWritable = 10016 };

void readTunables(Call& call) {
    auto list = call.input<RIR_ERROR_TUNABLE_SET_QORCONF_PARA_LIST>(0);
    if (list.profile < 1 || list.profile > customProfile) {
        list.status = badProfile;
    } else {
        list.status = 0;
        list.mask[0] = (1 << tunableCount) - 1;
        for (u32 i = 0; i < tunableCount; ++i) {
            u32 value = list.profile == customProfile ? call.c.tunables[i] : tunables[i] * list.profile;
            std::memcpy(list.parameters + 4 * i, &value, sizeof value);
        }
    }
    call.output(list);
}

// Without a mask the profile becomes the active one, with it the values go into the custom profile.
void setTunables(Call& call) {
    auto list = call.input<RIR_ERROR_TUNABLE_SET_QORCONF_PARA_LIST>(0);
    u32 mask = list.mask[0];
    list.status = list.profile < 1 || list.profile > customProfile ? u32{badProfile}
                  : mask && list.profile != customProfile          ? u32{notWritable}
                                                                   : 0;
    if (!list.status && !mask) call.c.activeProfile = list.profile;
    for (u32 i = 0; !list.status && i < tunableCount; ++i)
        if (mask >> i & 1) std::memcpy(&call.c.tunables[i], list.parameters + 4 * i, 4);
    call.output(list);
}

void activeTunables(Call& call) {
    auto list = call.input<RIR_ERROR_TUNABLE_SET_QORCONF_PARA_LIST>(0);
    list.status = 0;
    list.profile = u8(call.c.activeProfile);
    call.output(list);
}

// ---- Battery by way of the file system command, CPLD ----

void nvramStatus(Call& call) {
    enum Battery : u32 { dead = 0, good = 3, reconditioning = 4 };
    auto& c = call.c;
    const bool recondition = call.word(1) == 10;
    if (recondition && c.battery) c.reconditioningUntil = now(c) + 60'000;
    call.output(std::array<u32, 4>{0, recondition && !c.battery, 0,
                                   !c.battery                       ? dead
                                   : now(c) < c.reconditioningUntil ? reconditioning
                                                                    : good});
}

void cpld(Call& call) {
    constexpr u32 flashUpdate = 0, loadedVersion = 257, versionInFlash = 258;
    if (call.word(2) == flashUpdate) call.c.property.bytes[loadedVersion] = call.c.property.bytes[versionInFlash];
    call.output(std::array{0U, 0U, call.word(2) <= 6 && call.word(3) <= 5 ? 218U : 219U});
}

// clang-format off
const Rows rows{
    ct(57,  "GET_NVLOG_ENTRY", reads, logEntry),
    ct(189, "GET_LOG_SIZE", reads, logSize),
    ct(231, "GET_HIST_LOG_SIZE", reads, logSize),
    ct(232, "GET_HIST_LOG_ENTRY", reads, logEntry),
    ct(263, "SMART_HISTORY", reads, smartHistory),
    errors(1,  "ClearDriveErrors", changes, clearErrors),
    errors(2,  "DriveErrorCount", reads, [](Call& call) { call.output(u32(drivesWithErrors(call.c).size())); }),
    errors(3,  "DriveErrors", reads, errorEntries),
    errors(5,  "ClearDeadDriveLog", changes, [](Call& call) { call.c.deadDrives = 0; }),
    errors(6,  "DeadDriveLogCount", reads, [](Call& call) { call.output(call.c.deadDrives); }),
    errors(7,  "DeadDriveLogHeader", reads, [](Call& call) { call.output(std::array<u32, 8>{call.c.deadDrives, 0, 0, 0, 1}); }),
    errors(8,  "DeadDriveLog", reads, deadDrives),
    errors(12, "DriveErrorTable", reads, errorTable),
    errors(14, "DriveErrorTableSize", reads, [](Call& call) { call.result = 8 + 12 * u32(drivesWithErrors(call.c).size()); }),
    {500, 23, 10, "ClearNvsram", reads, [](Call&) {}},
    {500, 31, anyCommand, "GetErrorTunables", reads, readTunables},
    {500, 32, anyCommand, "SetErrorTunables", changes, setTunables},
    {500, 33, anyCommand, "GetErrorTunableProfile", reads, activeTunables},
    {300, 0, anyCommand, "NuFileSystem", reads, nvramStatus},
    {705, 0, anyCommand, "SendHostTime", reads, [](Call&) {}},
    {800, 0, anyCommand, "OnLineDiagnostic", reads, [](Call&) {}},
    {900, 0, anyCommand, "NvsramEventLog", reads, eventLog},
    {901, 0, anyCommand, "ResetNvsramEventLogPointers", changes, [](Call& call) { call.c.loggedEvents = 0; }},
    {913, 0, anyCommand, "Cpld", changes, cpld},
};
// clang-format on

} // namespace
} // namespace uvosim
