// What a controller keeps for later reading: text logs, SMART history, drive errors, the event log, error tunables; and the
// small diagnostics beside them.
#include "Command/Qor/common/rir_types.h"
#include "platform/uvosim/state.h"

namespace uvosim {
namespace {

constexpr u32 noEntry = CT_RES_NO_LOG_ENTRY, entryRead = CT_RES_LOG_ENTRY_READ, badRequest = 22, pieceSize = 432;

// ---- Text logs ----

const std::string& textLog() {
    static const std::string text = [] {
        std::string lines;
        for (int i = 1; i <= 100; ++i) lines += "line " + std::to_string(i) + "\n";
        return lines;
    }();
    return text;
}

u32 logSize(Call& call) {
    call.w4 = 0;
    return u32(textLog().size());
}

u32 logEntry(Call& call) {
    if (call.p(0) == 398) { // in which form entries are handed out
        call.w3 = none;     // plain text
        return CT_RES_OK;
    }
    std::string text;
    if (call.p(0) == noEntry) {
        const u32 position = call.w3 = call.p(1);
        if (position < textLog().size()) text = textLog().substr(position, std::min(call.p(2), pieceSize));
        call.w4 = u32(text.size());
        if (position >= textLog().size()) return noEntry;
    } else { // the older forms: line p1 of either log
        if (call.p(1) >= 100) return noEntry;
        text = "line " + std::to_string(call.p(1) + 1);
    }
    call.data.assign(text.begin(), text.end());
    return call.good;
}

// ---- SMART history: words 2 to 7 are all answers ----

constexpr u32 historyBytes = 1000, historyModules = 2, clockFrequency = 1000;

u32 smartHistory(Call& call) {
    u32 operation = call.word(2), length = std::min(call.word(4), pieceSize), cursor = call.word(5);
    call.w3 = call.word(3);
    call.w4 = call.w5 = 0;
    call.w6 = historyModules;
    call.w7 = clockFrequency;
    if (operation == 0) {
        call.w4 = historyBytes;
        return CT_RES_OK;
    }
    if (operation == 1 && call.word(3) % 3 == 0) return CT_RES_OK; // the module count
    if (operation == 2) length = std::min(length, historyBytes - std::min(historyBytes, cursor));
    for (u32 k = 0; k < length; ++k) call.data.push_back(u8(cursor + k));
    call.w4 = call.wanted = length;
    call.w5 = cursor + length;
    return operation != 2 ? u32{CT_RES_OK} : cursor < historyBytes ? entryRead : noEntry;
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

u32 clearErrors(Call& call) {
    const u32 place = call.p(0), counter = call.p(1);
    const auto isMeant = [&](const PhyDev& d) {
        return d.presence != PhyDev::never && (!place || (d.info.bus << 16 | d.info.target) == place);
    };
    if (counter > std::size(call.c.drive[0].errors) || std::ranges::none_of(call.c.drive, isMeant)) return badRequest;
    for (auto& d : call.c.drive)
        for (u32 i = 0; isMeant(d) && i < std::size(d.errors); ++i)
            if (!counter || counter == i + 1) {
                d.errors[i] = 0;
                if (i + 1 == std::size(d.errors)) d.info.smartWarnings = 0;
            }
    return call.good;
}

void deadDrives(Call& call) {
    for (u32 i = 0; i < call.c.deadDrives; ++i) call.output(call.c.deadDriveLog[i]);
}

constexpr Row errors(u32 sub, const char* name, Effect effect, Answer answer) { return {500, 21, sub, name, effect, nothing, 0, answer}; }

// ---- Event log ----

u32 eventLog(Call& call) {
    auto& c = call.c;
    if (!c.loggedEvents) {
        call.output(std::array{0U, 0U, u32{CT_RES_EVENT_LOG_EMPTY}});
        return call.good;
    }
    std::vector<u8> bytes{u8(c.loggedEvents)};
    auto first = reinterpret_cast<const u8*>(c.eventLog);
    bytes.insert(bytes.end(), first, first + c.loggedEvents * sizeof(LoggedEvent));
    call.output(std::array{0U, 0U, 201U, u32(bytes.size()), 218U, startTransfer(c, bytes)});
    return call.good;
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
    const bool known = call.word(2) <= 6 && call.word(3) <= 5;
    if (known && call.word(2) == flashUpdate) call.c.property.bytes[loadedVersion] = call.c.property.bytes[versionInFlash];
    call.output(std::array{0U, 0U, u32{known ? CT_RES_OK : CT_RES_BAD_ARGUMENT}});
}

constexpr Row other(u32 fib, u32 vm, u32 sub, const char* name, Effect effect, Answer answer) {
    return {fib, vm, sub, name, effect, nothing, 0, answer};
}

// clang-format off
const Rows rows{
    ct(57,  "GET_NVLOG_ENTRY", reads, nothing, CT_RES_LOG_ENTRY_READ, logEntry),
    ct(189, "GET_LOG_SIZE", reads, nothing, aValue, logSize),
    ct(231, "GET_HIST_LOG_SIZE", reads, nothing, aValue, logSize),
    ct(232, "GET_HIST_LOG_ENTRY", reads, nothing, CT_RES_LOG_ENTRY_READ, logEntry),
    ct(263, "SMART_HISTORY", reads, nothing, aValue, smartHistory),
    errors(1,  "ClearDriveErrors", changes, clearErrors),
    errors(2,  "DriveErrorCount", reads, [](Call& call) { call.output(u32(drivesWithErrors(call.c).size())); }),
    errors(3,  "DriveErrors", reads, errorEntries),
    errors(5,  "ClearDeadDriveLog", changes, [](Call& call) { call.c.deadDrives = 0; }),
    errors(6,  "DeadDriveLogCount", reads, [](Call& call) { call.output(call.c.deadDrives); }),
    errors(7,  "DeadDriveLogHeader", reads, [](Call& call) { call.output(std::array<u32, 8>{call.c.deadDrives, 0, 0, 0, 1}); }),
    errors(8,  "DeadDriveLog", reads, deadDrives),
    errors(12, "DriveErrorTable", reads, errorTable),
    errors(14, "DriveErrorTableSize", reads, [](Call& call) { call.w2 = 8 + 12 * u32(drivesWithErrors(call.c).size()); }),
    other(500, 23, 10, "ClearNvsram", reads, done),
    other(500, 31, anyCommand, "GetErrorTunables", reads, readTunables),
    other(500, 32, anyCommand, "SetErrorTunables", changes, setTunables),
    other(500, 33, anyCommand, "GetErrorTunableProfile", reads, activeTunables),
    other(300, 0, anyCommand, "NuFileSystem", reads, nvramStatus),
    other(705, 0, anyCommand, "SendHostTime", reads, done),
    other(800, 0, anyCommand, "OnLineDiagnostic", reads, done),
    other(900, 0, anyCommand, "NvsramEventLog", reads, eventLog),
    other(901, 0, anyCommand, "ResetNvsramEventLogPointers", changes, [](Call& call) { call.c.loggedEvents = 0; }),
    other(913, 0, anyCommand, "Cpld", changes, cpld),
};
// clang-format on

} // namespace
} // namespace uvosim
