// The container command that only this family's controllers announce: expanders, preserved caches, performance modes, drive operations.
#include "Command/Qor/common/rir_types.h"
#include "platform/uvosim/state.h"

namespace uvosim {
namespace {

// Parameter 0 is the command, 1 its subject, 2 the bytes of input; refusals are statuses of the API.

u32 subject(const Call& call) { return call.p(1); }

// Only the last two bytes vary: kind 0 with the host number for the controller, kind 1 with the
// enclosure number for an expander.
void address(u8 (&bytes)[8], u8 kind, u8 number) {
    const u8 value[] = {0x50, 0x00, 0xC0, 0xFF, 0xEE, 0x00, kind, number};
    std::ranges::copy(value, bytes);
}

constexpr u32 controllerPhys = 4; // to each enclosure
constexpr u8 rate6 = 10, rate12 = 11, slowest = 8, sasProtocols = 8, sataProtocols = 1, expanderDevice = 2;

// Phys are numbered through over the expanders: with four to each, phy 5 is the second one to the
// second expander. The count goes out first, then one record for each.
void controllerPhyList(Call& call) {
    auto expanders = enclosures(call.c);
    call.output(u32(expanders.size()) * controllerPhys);
    for (u32 i = 0; i < expanders.size() * controllerPhys; ++i) {
        auto number = expanders[i / controllerPhys]->info.enclosure;
        _RIR_SAS_PHY_ENTITY phy{};
        phy.initiatorProtocols = 0x0E;
        address(phy.sasAddress, 0, u8(call.c.host));
        phy.phyIdentifier = u8(i);
        phy.negotiatedLinkRate = phy.hardwareMaxLinkRate = rate12;
        phy.hardwareMinLinkRate = slowest;
        phy.attachedDeviceType = phy.attachedTargetProtocols = expanderDevice;
        address(phy.attachedSasAddress, 1, number);
        // The far end is numbered as in answerSmp, where these phys follow the slots: with 24
        // slots, phy 5 is attached to phy 25 of its expander.
        phy.attachedPhyIdentifier = u8(slotsOf(call.c, number) + i % controllerPhys);
        // Made-up but predictable values: phy 5 reports 501 to 504.
        for (u32 k = 0; k < 4; ++k) phy.errorCounters[k] = 100 * i + k + 1;
        call.output(phy);
    }
}

// Uses the phy numbers of controllerPhyList. Apart from the first, each byte holds its own index,
// so a reader can tell if it looks at the wrong offset.
u32 phyEqualiser(Call& call) {
    if (subject(call) >= enclosures(call.c).size() * controllerPhys) return RIR_STS_DEVICE_NOT_FOUND;
    std::array<u8, 120> record;
    for (u32 k = 0; k < record.size(); ++k) record[k] = u8(k);
    record[0] = 1; // version
    call.output(record);
    return call.good;
}

struct Expander {
    u32 id, channel, device;
    u8 address[8];
    char texts[28]; // vendor, product, revision
};
// Three fields without terminators, padded with blanks: 8, 16 and 4 characters, 28 in all. The
// array has one byte more for the closing zero, which is not copied.
constexpr char expanderTexts[] = "SIMULATEExpander        0102";

void expanderList(Call& call) {
    auto all = enclosures(call.c);
    call.output(u32(all.size()));
    for (const auto* d : all) {
        Expander e{d->info.enclosure, d->info.bus, d->info.target, {}, {}};
        address(e.address, 1, d->info.enclosure);
        std::memcpy(e.texts, expanderTexts, sizeof e.texts);
        call.output(e);
    }
}

enum SmpFunction : u8 { reportGeneral = 0x00, reportManufacturer = 0x01, discover = 0x10, reportErrors = 0x11 };
enum SmpResult : u8 { good = 0, unknownFunction = 0x01, noSuchPhy = 0x10, vacantPhy = 0x16 };

// A null `d` means a phy that leads to the controller, as answerSmp has turned away empty slots
// before.
void describePhy(Call& call, const PhyDev* d) {
    auto& reply = call.data;
    u8 attached[8];
    address(attached, 0, u8(call.c.host));
    reply[12] = 0x10; // an end device
    // A drive with a speed of 600 gets the lower rate; one of 1200 and the controller get the
    // higher.
    reply[13] = d && d->info.speed < 1200 ? rate6 : rate12;
    // A drive is a target and fills byte 15; the controller is an initiator and fills byte 14. The
    // other byte stays zero.
    if (d)
        reply[15] = d->sata() ? sataProtocols : sasProtocols;
    else
        reply[14] = sasProtocols;
    std::copy_n(d ? d->info.sasAddress[0] : attached, 8, reply.begin() + 24);
}

// Four counters from byte 12 on, highest byte first, as SMP has them. Phy 3 starts with 301, which
// is 00 00 01 2D.
void countPhyErrors(Call& call, u32 phy) {
    for (u32 k = 0; k < 4; ++k)
        for (u32 i = 0; i < 4; ++i) call.data[12 + 4 * k + i] = u8((100 * phy + k + 1) >> (24 - 8 * i));
}

// The slots of an expander come first, the phys to the controller behind them.
SmpResult answerSmp(Call& call, u32 enclosure, u8 function, u8 phy) {
    auto& reply = call.data;
    const u32 slots = slotsOf(call.c, enclosure);
    if (function == reportGeneral) {
        reply.resize(28);
        // 24 slots and four phys to the controller are announced as 28.
        reply[9] = u8(slots + controllerPhys);
        return good;
    }
    if (function == reportManufacturer) {
        reply.resize(60);
        std::memcpy(reply.data() + 12, expanderTexts, sizeof expanderTexts - 1);
        return good;
    }
    if (function != discover && function != reportErrors) return unknownFunction;
    // The order matters: a number behind the last phy does not exist, while an empty slot has a
    // phy with nothing on it. Only numbers below `slots` may be looked up as drives.
    if (phy >= slots + controllerPhys) return noSuchPhy;
    const auto* d = phy < slots ? driveInSlot(call.c, enclosure, phy) : nullptr;
    if (phy < slots && !d) return vacantPhy;
    reply.resize(function == discover ? 52 : 28);
    reply[9] = phy;
    function == discover ? describePhy(call, d) : countPhyErrors(call, phy);
    return good;
}

// The header goes in first because answerSmp builds on it; result and length are filled in when
// the reply has its final size.
void smp(Call& call) {
    const auto request = call.input<std::array<u8, 16>>();
    call.data = {0x41, request[1], good, 0};
    const SmpResult result = answerSmp(call, subject(call), request[1], request[9]);
    call.data[2] = result;
    // The length counts words of four bytes behind the header: 12 for a reply of 52 bytes, 6 for
    // 28, and 0 for a refusal.
    call.data[3] = u8((call.data.size() - 4) / 4);
}

void preservedList(Call& call) {
    // Counted with the same test as the loop below, so the number agrees with the records that
    // follow, each of 16 bytes.
    call.output(u32(std::ranges::count_if(call.c.preserved, [](const Preserved& p) { return p.inUse != 0; })));
    for (const auto& p : call.c.preserved)
        if (p.inUse) {
            call.output(std::array{u16(p.number), u16(p.share)});
            call.output(std::array{0U, p.uid, 0U}); // pages, 64-bit UID
        }
}

// Several entries can carry the same number, so the loop does not stop at the first.
u32 clearPreserved(Call& call) {
    bool found = false;
    for (auto& p : call.c.preserved)
        if (p.inUse && p.number == subject(call)) {
            p = {};
            found = true;
        }
    if (!found) return RIR_STS_DEVICE_NOT_FOUND;
    // The event is sent only when the last preserved cache is gone, not for each one cleared.
    if (!anyPreserved(call.c)) notify(call.c, event::cachePreserved, {1});
    return call.good;
}

// ---- Performance modes ----

constexpr u32 userMode = 29, leastMode = 30, mostMode = 31, modeValues = 13;
using ModeValues = std::array<u32, modeValues>;
// All three tables share one index. The limits are inclusive and double as the answers for the
// modes `leastMode` and `mostMode`.
constexpr ModeValues least{0, 0, 2, 0, 0, 2, 2, 1, 1, 1, 1, 0, 0}, most{90, 90, 8, 50, 64, 10, 10, 32, 32, 128, 128, 32, 4096},
    usual{50, 70, 6, 10, 8, 6, 8, 16, 32, 64, 64, 4, 1024};

// Lets loops treat the thirteen values alike. Twelve are stored as bytes; the last has a field of
// its own, as its limit of 4096 would not fit one.
u32 modeValue(const PERF_MODE_PARAMS& params, u32 i) { return i < 12 ? params.values[i] : params.r1SeqDetectionThreshold; }

void setModeValue(PERF_MODE_PARAMS& params, u32 i, u32 value) {
    if (i < 12)
        params.values[i] = u8(value);
    else
        params.r1SeqDetectionThreshold = value;
}

PERF_MODE_PARAMS modeParams(const Controller& c, u32 mode) {
    PERF_MODE_PARAMS params{};
    std::memcpy(&params, c.customMode, sizeof params);
    // The stored record counts only for the user mode and only if its mask is set. A record
    // written by performanceMode has the full mask, so an empty one means that nothing was tuned
    // yet and the usual values apply.
    if (mode != userMode || !params.mask) {
        params = {};
        params.flags = 0x0B;
        for (u32 i = 0; i < modeValues; ++i) setModeValue(params, i, (mode == leastMode ? least : mode == mostMode ? most : usual)[i]);
    }
    params.mode = u8(mode);
    // The low eight bits stand for the flags, the thirteen bits from 32 on for the values.
    params.mask = 0x1FFF000000FF;
    return params;
}

// Without input the mode is read, with input it is changed.
u32 performanceMode(Call& call) {
    u32 mode = subject(call);
    bool bounds = mode == leastMode || mode == mostMode;
    // The two limit modes can be read even if the controller does not announce them. The range is
    // tested first, which keeps the shift below 32.
    if (mode > mostMode || (!bounds && !(call.c.property.value(248, 4) >> mode & 1))) return RIR_STS_PERF_MODE_NOT_SUPPORTED;
    if (!call.p(2)) {
        call.output(modeParams(call.c, mode));
        return call.good;
    }
    if (mode != userMode) return RIR_STS_PERF_MODE_NOT_TUNABLE;
    auto asked = call.input<PERF_MODE_PARAMS>(), params = modeParams(call.c, mode);
    if (!(asked.mask & params.mask)) return RIR_STS_PERF_NO_PARAMETERS;
    u32 flags = u32(asked.mask & 0xFF);
    // Only flags named in the mask change: from 0x0B, a mask of 0x03 with flags 0x01 gives 0x09.
    params.flags = (params.flags & ~flags) | (asked.flags & flags);
    // Bit 32 + i selects value i, so bit 34 selects value 2, which may be 2 to 8. `params` is a
    // copy, so one value out of range leaves the stored mode untouched even if earlier ones were
    // good.
    for (u32 i = 0; i < modeValues; ++i)
        if (asked.mask >> (32 + i) & 1) {
            u32 value = modeValue(asked, i);
            if (value < least[i] || value > most[i]) return RIR_STS_PERF_IMPROPER_PARAMETERS;
            setModeValue(params, i, value);
        }
    std::memcpy(call.c.customMode, &params, sizeof params);
    return call.good;
}

// ---- Statistics, logs, drive operations, tests ----

void statistics(Call& call) {
    auto& c = call.c;
    std::vector<u32> numbers;
    // Legs are left out, since their parent is listed, and so are foreign drives.
    for (u32 n = 0; n < logDevCount; ++n)
        if (c.ld[n].use == LogDev::used && c.ld[n].top == none) numbers.push_back(n);
    call.output(std::array{u32(numbers.size()), 0U});
    // The values tell where they belong: the controller has 1 to 24, drive 0 has 1001 to 1117,
    // drive 2 has 3001 to 3117. Once the counters are cleared all are zero, but the layout stays.
    auto counters = [&](u64 base, u64 count) {
        for (u64 k = 1; k <= count; ++k) call.output(c.countersCleared ? u64{0} : base + k);
    };
    counters(0, 24);
    for (u32 n : numbers) {
        call.output(u64{n});
        counters(1000 * (u64{n} + 1), 117);
    }
}

struct InternalLog {
    u32 size, type;
    char name[16];
};
// Eight logs can be asked for, but only two have content. The others answer with size 0 and no
// name, not with a refusal.
constexpr InternalLog internalLogs[8] = {{2500, 1, "Boot"}, {5000, 0, "Core"}};

u32 internalLogInfo(Call& call) {
    if (subject(call) >= std::size(internalLogs)) return RIR_STS_DEVICE_NOT_FOUND;
    call.output(internalLogs[subject(call)]);
    return call.good;
}

u32 internalLogData(Call& call) {
    if (subject(call) >= std::size(internalLogs)) return RIR_STS_DEVICE_NOT_FOUND;
    const auto& log = internalLogs[subject(call)];
    constexpr std::string_view line = "the controller has started\n";
    // A log of type 1 repeats the line and is cut at its size: 2500 bytes hold the 27 characters
    // 92 times and 16 more. Type 0 gives bytes that count up and start again after 255.
    for (u32 k = 0; k < log.size; ++k) call.data.push_back(log.type ? u8(line[k % line.size()]) : u8(k));
    return call.good;
}

// A drive runs one job at a time. An id of 0 from startJob means that none was free.
u32 startDriveJob(Call& call, job::Type type) {
    if (jobOn(call.c, physical, call.drive->info.handle)) return RIR_STS_TASK_RUNNING;
    return startJob(call.c, type, call.drive->info.handle) ? call.good : u32{RIR_STS_CONTROLLER_OUT_OF_MEMORY};
}

// A first byte of zero means that no password is set. A present one is not overwritten: it must be
// removed first, and that takes the same password.
u32 changePassword(Call& call, bool set, const char (&password)[32]) {
    auto& present = call.drive->password;
    if (set && present[0]) return RIR_STS_VALUE_UNCHANGED;
    if (!set && !present[0]) return RIR_STS_BAD_PARAMETER;
    if (!set && std::memcmp(present, password, sizeof present) != 0) return RIR_STS_WRONG_PASSWORD;
    set ? std::memcpy(present, password, sizeof present) : std::memset(present, 0, sizeof present);
    return call.good;
}

u32 driveOperation(Call& call) {
    auto& d = *call.drive;
    struct {
        u32 operation, word;
        char password[32];
    } asked = call.input<decltype(asked)>();
    switch (asked.operation) {
        case 0:
            return startDriveJob(call, job::driveVerify);
        case 1:
            return startDriveJob(call, job::driveVerifyFix);
        case 5:
            return startDriveJob(call, job::driveClear);
        case 10:
            failDrive(call.c, d);
            return call.good;
        case 11:
            // The flag must be cleared before the two calls, which tell of a drive that is no
            // longer failed.
            d.info.flags[0] &= u8(~QORIO_PHYDEV_INFO_S::failed);
            configurationChanged(call.c);
            notify(call.c, event::driveChanged, {d.info.handle});
            return call.good;
        case 104:
            // Without a password this is the plain erase. With one, the drive must have a password
            // too, and both must match before the other kind of erase starts.
            if (!asked.password[0]) return startDriveJob(call, job::driveErase);
            if (!d.password[0]) return RIR_STS_BAD_PARAMETER;
            return std::memcmp(d.password, asked.password, sizeof d.password) ? u32{RIR_STS_WRONG_PASSWORD}
                                                                              : startDriveJob(call, job::driveAtaErase);
        case 105:
            // A word other than 0 sets the password, 0 removes it.
            return changePassword(call, asked.word, asked.password);
        default:
            return RIR_STS_DEVICE_NOT_FOUND;
    }
}

// No job runs for the test: only its start is kept, and progress is worked out when asked. A start
// of 0 means that it never ran.
u32 hardwareTest(Call& call) {
    auto& c = call.c;
    constexpr i64 length = 60'000;
    const i64 elapsed = c.hardwareTest ? now(c) - c.hardwareTest : 0;
    if (call.p(2)) {
        if (c.hardwareTest && elapsed < length) return RIR_STS_TEST_RUNNING;
        c.hardwareTest = now(c);
        return call.good;
    }
    if (!c.hardwareTest) return RIR_STS_TEST_UNIT_NOT_READY;
    // An elapsed time of 15'000 gives 25 percent. The cap holds a finished test at 100, however
    // long ago it ended.
    call.output(HARDWARE_DIAG_STATUS_STRUCT{elapsed >= length, u32(std::min(elapsed, length) * 100 / length)});
    return call.good;
}

// These commands share one container command and are told apart by `number`, which is matched as
// the last argument.
constexpr Row own(u32 number, const char* name, Effect effect, Needs needs, Answer answer) {
    return ct(ownInterfaceCommand, name, effect, needs, CT_RES_OK, answer, number);
}

// clang-format off
const Rows rows{
    own(1,  "CONTROLLER_PHYS", reads, nothing, controllerPhyList),
    own(2,  "PHY_EQUALISER", reads, nothing, phyEqualiser),
    own(3,  "EXPANDERS", reads, nothing, expanderList),
    own(4,  "SMP", reads, {enclosureNumber, RIR_STS_SMP_NOT_COMPLETED}, smp),
    own(5,  "PRESERVED_CACHES", reads, nothing, preservedList),
    own(6,  "CLEAR_PRESERVED_CACHE", changes, nothing, clearPreserved),
    own(7,  "PERFORMANCE_MODE", changes, nothing, performanceMode),
    own(8,  "STATISTICS", reads, nothing, statistics),
    own(9,  "INTERNAL_LOG_INFO", reads, nothing, internalLogInfo),
    own(10, "INTERNAL_LOG", reads, nothing, internalLogData),
    own(11, "DRIVE_OPERATION", changes, {physicalDrive, RIR_STS_DEVICE_NOT_FOUND}, driveOperation),
    own(12, "HARDWARE_TEST", changes, nothing, hardwareTest),
};
// clang-format on

} // namespace
} // namespace uvosim
