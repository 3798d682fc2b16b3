// The frame of firmware commands: finds a command's row and what the request names, lays out the reply, hands out long replies in pieces,
// keeps the request log and applies overrides.

#include "platform/uvosim/state.h"

namespace uvosim {
namespace {

enum Vm : u32 { containerConfig = 2, deviceLayer = 3, enclosures = 12, driveErrors = 21, nvsram = 23 };
constexpr u32 fibContainer = 500, fibAif = 700;
constexpr u32 unknownCommand = 10004, unknownTransfer = 5, continueTransfer = 83, stopTransfer = 84;

struct Key {
    u32 fib, vm, sub, operation;

    explicit Key(const _FIB& f) : fib(f.command), vm(fib == fibContainer ? f.word(0) : 0), sub(anyCommand), operation(f.word(2)) {
        if (fib == fibAif)
            sub = f.word(0);
        else if (vm == deviceLayer)
            sub = f.word(4);
        else if (layout() == container)
            sub = f.word(1);
    }
    enum Layout { plain, container, device, aif };
    Layout layout() const {
        if (fib == fibAif) return aif;
        if (vm == deviceLayer) return device;
        return vm == containerConfig || vm == enclosures || vm == driveErrors || vm == nvsram ? container : plain;
    }
};

Sent& startLog(Controller& c, u32 request, u32 size) {
    auto& entry = c.log[c.requests % std::size(c.log)];
    entry.number = c.requests + 1;
    entry.clock = now(c);
    entry.request = request;
    entry.size = size;
    entry.status = entry.result = 0;
    entry.fib = {};
    return entry;
}

// Closes the entry that `startLog` has opened. Going on with a transfer asks what its first request did, whatever the transfer's number.
void finishLog(Controller& c, const Sent& entry, const Key* key, u32 compared) {
    const bool goesOn = key && key->vm == containerConfig && (key->sub == continueTransfer || key->sub == stopTransfer);
    _FIB fib = entry.fib;
    if (goesOn) fib.word(5, 0);
    std::string question = std::to_string(entry.request) + "/" + std::to_string(fib.command) + "/";
    question.append(reinterpret_cast<const char*>(fib.payload.data()), compared);
    if (goesOn) question += std::to_string(c.transferAsked);
    const u64 asked = entry.request == FSACTL_GET_NEXT_ADAPTER_FIB ? 0 : std::hash<std::string>()(question);
    c.asked[c.requests++ % std::size(c.asked)] = asked;
    if (!goesOn) c.transferAsked = asked;
}

// The first override that names this request and is due now. Its times are counted.
const Override* overrideFor(Controller& c, u32 request, u32 vm, u32 sub) {
    for (auto& o : c.overrides) {
        const auto names = [](u32 wanted, u32 given) { return wanted == anyCommand || wanted == given; };
        if (!o.request || !names(o.request, request) || !names(o.vm, vm) || !names(o.sub, sub)) continue;
        if (o.skip) {
            --o.skip;
            continue;
        }
        if (!o.times) continue;
        if (o.times != none) --o.times;
        return &o;
    }
    return nullptr;
}

void putData(std::span<u8> payload, u32 offset, std::span<const u8> data) {
    if (offset < payload.size() && !data.empty())
        std::memcpy(payload.data() + offset, data.data(), std::min(data.size(), payload.size() - offset));
}

u32 continueSize(const Controller& c, u32 sent) {
    if (sent == largeFibSize) return largeFibSize - 64;
    return c.options & State::largePieces ? fibSize - 64 : 432;
}

void containerReply(Call& call, const Key& key, _FIB& reply, std::span<u8> payload) {
    u32 room = call.sent - 64;
    bool pieces = call.word(7) >> 31 || key.vm == enclosures, transfer = key.sub == 83 && key.vm == containerConfig;
    if (!transfer && call.data.size() > call.wanted) call.data.resize(call.wanted);
    u32 total = u32(call.data.size());
    // An enclosure that is asked for more than any reply holds answers in pieces, however little it has to say.
    bool large = total > room || (key.vm == enclosures && call.wanted > largeFibSize - 64);
    if (!transfer && pieces && large && !call.status) {
        call.w4 = call.w2;
        call.w3 = total;
        if (call.c.inlineChunks && key.vm != enclosures) {
            call.w2 = CT_RES_FIRST_PIECE_HERE;
            call.w5 = startTransfer(call.c, call.data, room);
            call.w6 = room;
        } else {
            call.w2 = CT_RES_PIECES_FOLLOW;
            call.w5 = startTransfer(call.c, call.data);
            call.data.clear();
        }
    }
    const u32 words[] = {call.status, call.word(1), call.w2, call.w3, call.w4 == none ? call.w2 : call.w4, call.w5, call.w6, call.w7};
    std::ranges::fill(payload, 0);
    for (u32 i = 0; i < std::size(words); ++i) reply.word(i, words[i]);
    putData(payload, 32, call.data);
}

void layOut(Call& call, const Key& key, _FIB& reply) {
    auto payload = std::span(reply.payload).first(call.sent - fibHeaderSize);
    switch (key.layout()) {
        case Key::container:
            return containerReply(call, key, reply, payload);
        case Key::device:
            reply.word(0, call.status);
            return putData(payload, 20, call.data);
        case Key::aif:
            std::ranges::fill(payload, 0);
            reply.word(0, call.status);
            reply.word(1, call.w2);
            reply.size = u16(40 + call.data.size());
            return putData(payload, 8, call.data);
        case Key::plain:
            if (call.data.empty()) reply.word(0, call.status);
            putData(payload, 0, call.data);
    }
}

Transfer* transferOf(Call& call) {
    for (auto& t : call.c.transfer)
        if (t.id && t.id == call.word(5)) return &t;
    call.status = unknownTransfer;
    return nullptr;
}

u32 continueData(Call& call) {
    const auto* t = transferOf(call);
    if (!t) return CT_RES_ZERO;
    const u64 chunk = t->chunk ? t->chunk : continueSize(call.c, call.sent), start = chunk * call.word(6);
    if (start < t->length) call.data.assign(t->data + start, t->data + std::min<u64>(start + chunk, t->length));
    return call.good;
}

u32 stopData(Call& call) {
    auto* t = transferOf(call);
    if (!t) return CT_RES_ZERO;
    t->id = 0;
    return call.good;
}

// ---- Payloads longer than a FIB, piece by piece ----

constexpr u32 uploadData = 20, uploadPiece = 1996;

u32 checksum(std::span<const u8> bytes) {
    u32 sum = 0;
    for (u8 byte : bytes) {
        sum ^= byte;
        for (int bit = 0; bit < 8; ++bit) sum = sum >> 1 ^ (sum & 1 ? 0xEDB88320 : 0);
    }
    return sum;
}

u32 upload(Call& call) {
    enum Progress : u32 { goOn = 0, refused = 5, complete = 6 };
    auto& u = call.c.upload;
    u32 first = call.word(1) & 0xFFFF, index = call.word(1) >> 16, total = call.word(2), id = call.word(3);
    if (first == 1) u = {u.id % 0xFFFF + 1, total, 0};
    u32 length = std::min(u.total - std::min(u.total, u.chunks * uploadPiece), uploadPiece);
    bool good = call.sent == largeFibSize && length && index == u.chunks && total == u.total && id == (first == 1 ? 0 : u.id) &&
                checksum(std::span(call.fib.payload).subspan(uploadData, length)) == call.word(4);
    if (!good) return refused;
    bool last = u64{++u.chunks} * uploadPiece >= u.total;
    call.output(std::array{last ? u32{complete} : u32{goOn}, u.id});
    return call.good;
}

// The function of a row runs only when what the request names is there.
u32 carryOut(Call& call, const Row& row) {
    call.good = row.good;
    const u32 name = row.vm == deviceLayer || row.operation != anyCommand ? call.word(3) : call.word(2);
    const u32 refusal = call.refusal(row.needs, name);
    return refusal ? refusal : row.answer(call);
}

// As before the latest change.
u32 carryOutLate(Call& call, const Row& row) {
    State& state = call.c;
    const auto present = std::make_unique<State>(state);
    state = call.c.shown;
    const u32 result = carryOut(call, row);
    state = *present;
    return result;
}

const Rows rows{
    {907, 0, anyCommand, "GenFIBExecuteWithLargeTransfer", reads, nothing, 0, upload},
    ct(continueTransfer, "CONTINUE_DATA", reads, nothing, CT_RES_OK, continueData),
    ct(stopTransfer, "STOP_DATA", reads, nothing, CT_RES_TRANSFER_ENDED, stopData),
};

} // namespace

std::vector<Row>& allRows() {
    static auto& rows = *new std::vector<Row>;
    return rows;
}

Rows::Rows(std::initializer_list<Row> rows) { allRows().insert(allRows().end(), rows); }

const Row* findRow(const _FIB& fib) {
    Key key(fib);
    for (const auto& row : allRows())
        if (row.fib == key.fib && row.vm == key.vm && (row.sub == key.sub || row.sub == anyCommand) &&
            (row.operation == key.operation || row.operation == anyCommand))
            return &row;
    return nullptr;
}

u32 Answer::operator()(Call& call) const {
    if (judge) return judge(call);
    act(call);
    return call.good;
}

u32 Call::refusal(Needs needs, u32 name) {
    switch (needs.subject) {
        case nothing:
            return 0;
        case logicalDrive:
        case idleLogicalDrive:
            ld = logDevOfNumber(c, name);
            break;
        case logicalDriveOrUid:
            ld = logDev(c, name);
            break;
        case physicalDevice:
        case physicalDrive:
        case soundDrive:
            drive = driveAt(c, name);
            if (drive && drive->enclosure() && needs.subject != physicalDevice) drive = nullptr;
            break;
        case driveSlice:
            drive = driveOfSlice(c, name);
            break;
        case enclosureNumber:
            drive = enclosureOf(c, name);
    }
    if (!ld && !drive) return needs.missing;
    if (needs.subject == soundDrive && drive->failed()) return CT_RES_DEVICE_FAILURE;
    if (needs.subject != idleLogicalDrive) return 0;
    return ld->locked() ? u32{CT_RES_LOCKED} : ld->offline() || jobOn(c, logical, name) ? needs.missing : 0;
}

u32 startTransfer(Controller& c, const std::vector<u8>& data, u32 chunk) {
    auto& t = c.transfer[c.nextTransfer % std::size(c.transfer)];
    t.id = 0;
    t.length = u32(std::min(data.size(), sizeof t.data));
    t.chunk = chunk;
    std::memcpy(t.data, data.data(), t.length);
    c.nextTransfer = (c.nextTransfer + 1) % std::size(c.transfer);
    c.lastTransfer = c.lastTransfer % 0xFFFF + 1; // never 0, never a complete reply's mark
    return t.id = c.lastTransfer;
}

int answerFib(Controller& c, _FIB& fib, u32 request, u32 sent) {
    const _FIB asked = fib;
    auto& entry = startLog(c, request, sent);
    entry.fib = asked;
    Key key(asked);
    finishLog(c, entry, &key, sent - fibHeaderSize);

    const auto* row = findRow(asked);
    const auto* override = overrideFor(c, key.fib, key.vm, key.sub);
    if (override && override->error) return override->error;
    Call call{c, asked, sent, asked.word(7) & 0x7FFFFFFF};
    if (!row || (row->sub == ownInterfaceCommand && !c.announced)) {
        call.status = unknownCommand;
        call.w2 = 0;
    } else if (row->effect == changes && override && !override->lost) { // it does not run
        call.w2 = 0;
    } else {
        const bool late = c.late && now(c) < c.shownUntil && row->effect == reads && key.layout() == Key::container;
        if (row->effect == changes) willChange(c);
        const u32 result = late ? carryOutLate(call, *row) : carryOut(call, *row);
        (key.vm == containerConfig || key.fib == fibAif ? call.w2 : call.status) = result;
    }
    if (override && override->lost) return override->lost;
    layOut(call, key, fib);
    if (override)
        for (u32 i = 0; i < override->words; ++i)
            if (4 * (override->word[i].index + 1) <= sent - fibHeaderSize) fib.word(override->word[i].index, override->word[i].value);
    entry.status = fib.word(0);
    entry.result = fib.word(2);
    return 0;
}

int otherRequest(Controller& c, u32 request, void* argument, u32 size, const std::function<int()>& answer) {
    auto& entry = startLog(c, request, size);
    std::memcpy(entry.fib.payload.data(), argument, size);
    constexpr u32 upToPointers = 56;
    finishLog(c, entry, nullptr, std::min(size, upToPointers));
    const auto* override = overrideFor(c, request, 0, 0);
    if (override && override->error) return entry.status = u32(override->error), override->error;
    int error = answer();
    if (!error && override) error = override->lost;
    entry.status = u32(error);
    if (!error && override)
        for (u32 i = 0; i < override->words; ++i)
            if (4 * (override->word[i].index + 1) <= size)
                std::memcpy(static_cast<u8*>(argument) + 4 * override->word[i].index, &override->word[i].value, 4);
    return error;
}

} // namespace uvosim
