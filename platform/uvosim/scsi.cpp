// SCSI commands that a program sends to a drive itself, answered from the drive's record.
#include <cerrno>
#include <utility>

#include "platform/uvosim/state.h"

namespace uvosim {
namespace {

using Data = std::vector<u8>;

// Success is judged by the key alone: rawScsi looks at the code only when the key is not 0. That
// is why aborted, with code 0, still counts as a refusal.
struct Sense {
    u8 key, code; // 0, 0: good
};
constexpr Sense notReady{2, 0x04}, hardwareError{4, 0x44}, unknownCommand{5, 0x20}, invalidField{5, 0x24}, poweredOn{6, 0x29},
    aborted{11, 0};

// One command on its way through a handler. The handler leaves either a reply or a sense. Once the
// sense has a key, rawScsi ignores the reply, so a half-built one does no harm. The time is read
// once, so that all checks within a command agree on it.
struct Command {
    Controller& controller;
    const UvoRawSrb& request;
    PhyDev& drive;
    i64 now;
    Data reply{};
    u32 taken = 0; // bytes of what came with it
    Sense sense{};

    u8 cdb(u32 i) const { return request.cdb[i]; }
    // The first byte is the highest: bytes 0x01, 0x02 give 258. More than four bytes would push
    // the first ones out of the value.
    u32 field(u32 at, u32 width) const {
        u32 value = 0;
        for (u32 i = at; i < at + width; ++i) value = value << 8 | cdb(i);
        return value;
    }
    // Only records the reason. The handler must still return by itself, hence the many `return
    // c.refuse()`.
    void refuse(Sense why = unknownCommand) { sense = why; }
};

// Appends the lowest `width` bytes of the value, highest first: 0x1234 in two bytes becomes 0x12,
// 0x34. What does not fit is dropped silently, so callers must cap the value where that matters.
void big(Data& data, u64 value, u32 width) {
    for (u32 i = width; i-- > 0;) data.push_back(u8(value >> 8 * i));
}

// Cuts a longer field and pads a shorter one with spaces. Each zero becomes a space too, but does
// not end the text: characters behind it are still copied.
template <std::size_t N>
void text(Data& data, const char (&field)[N], u32 width) {
    for (u32 i = 0; i < width; ++i) data.push_back(i < N && field[i] ? u8(field[i]) : u8(' '));
}

// A page with its length, of `width` bytes, in front.
Data page(std::initializer_list<u8> head, const Data& body, u32 width) {
    Data whole = head;
    // The length counts the body only, not the head or itself. A body of 4 bytes behind a head of
    // 2 gives 8 bytes in all with width 2.
    big(whole, body.size(), width);
    whole.insert(whole.end(), body.begin(), body.end());
    return whole;
}

void inquiry(Command& c) {
    const auto& info = c.drive.info;
    u8 type = info.deviceType, code = c.cdb(2);
    Data body;
    if (!(c.cdb(1) & 1)) {
        // 91 is the number of bytes that follow the fifth one: 96 - 5. It must change along with
        // the resize below.
        c.reply = {type, 0, 6, 2, 91, 0, 0, 2};
        text(c.reply, info.vendor, 8);
        text(c.reply, info.product, 16);
        text(c.reply, info.revision, 4);
        c.reply.resize(96);
        return;
    }
    switch (code) {
        case 0x00:
            // The pages offered here have to match the cases of this switch, as a program may ask
            // for each one it finds listed.
            body = {0x00, 0x80, 0x83, 0xB1};
            break;
        case 0x80:
            text(body, info.serial, sizeof info.serial);
            break;
        case 0x83:
            body = {0x01, 0x03, 0, 8}; // NAA name of the drive, then of its port
            big(body, info.fingerprint, 8);
            body.insert(body.end(), {0x61, 0x93, 0, 8});
            body.insert(body.end(), info.sasAddress[0], info.sasAddress[0] + 8);
            break;
        case 0xB1:
            // A rate of 1 is how the standard says that nothing rotates; other values are
            // revolutions per minute.
            big(body, info.nonSpinning ? 1 : 10000, 2);
            body.resize(60);
            break;
        default:
            return c.refuse();
    }
    c.reply = page({type, code}, body, 2);
}

void modeSense(Command& c) {
    bool ten = c.cdb(0) == 0x5A;
    // The mask drops the two bits that choose between current, changeable, default and saved
    // values, so each choice gets the current ones. Only the caching page exists.
    if ((c.cdb(2) & 0x3F) != 0x08) return c.refuse();
    Data caching = {0x08, 18, u8(c.drive.info.cacheSetting == 3 ? 4 : 0)};
    caching.resize(20);
    // The length in the header leaves out its own bytes: 8 + 20 - 2 = 26 in the long form, 4 + 20
    // - 1 = 23 in the short one.
    c.reply = ten ? Data{0, 26, 0, 0, 0, 0, 0, 0} : Data{23, 0, 0, 0};
    c.reply.insert(c.reply.end(), caching.begin(), caching.end());
}

void readCapacity(Command& c) {
    u64 last = c.drive.info.blocks - 1;
    const bool early = !c.controller.announced && c.drive.info.target == 14; // it knows the short form only
    if (c.cdb(0) == 0x25) {
        // The short form has four bytes for the last block, and big would drop the upper ones,
        // making a large drive look small. The cap tells the program to ask with the long form.
        big(c.reply, std::min<u64>(u64{last}, none), 4);
        big(c.reply, c.drive.info.blockSize, 4);
    } else if ((c.cdb(1) & 0x1F) == 0x10 && !early) {
        big(c.reply, last, 8);
        big(c.reply, c.drive.info.blockSize, 4);
        c.reply.resize(32);
    } else {
        // Writes straight to the caller's buffer, because rawScsi copies nothing to it after a
        // refusal.
        std::fill_n(reinterpret_cast<u8*>(std::uintptr_t{c.request.data}), c.request.dataLength, u8{0xA5}); // a refusal may leave anything
        c.refuse();
    }
}

// ---- Self-tests ----

constexpr i64 selfTestLength = 60'000;

// No event ends a test. It is over as soon as the time reaches selfTestEnd, and 0 there means that
// none is running.
bool testing(const Command& c) { return c.now < c.drive.selfTestEnd; }

void sendDiagnostic(Command& c) {
    constexpr u8 shortTest = 0x20, extendedTest = 0x40, abortTest = 0x80, aborted = 1;
    auto& d = c.drive;
    // The upper three bits of selfTest keep the kind of the last test, the lower ones its result,
    // 0 being good. A short test that is broken off goes from 0x20 to 0x21. An abort with no test
    // running leaves the earlier result alone.
    if (c.cdb(1) != abortTest)
        d.selfTest = c.cdb(1) & 0xE0;
    else if (testing(c))
        d.selfTest |= aborted;
    // Has to come after the check above, which still needs the old end. Anything but a short or
    // extended test also stops the one that is running.
    d.selfTestEnd = c.cdb(1) == shortTest || c.cdb(1) == extendedTest ? c.now + selfTestLength : 0;
}

void receiveDiagnostic(Command& c) {
    // Only enclosures have these pages. An empty result from sesPage is answered as an invalid
    // field.
    if (!c.drive.enclosure()) return c.refuse();
    c.reply = sesPage(c.controller, c.drive, c.cdb(2));
    if (c.reply.empty()) c.refuse(invalidField);
}

// What it finds goes into the reply and not into c.sense, so the command itself succeeds, even on
// a failed or quiesced drive. Taking isNew here means that the next command is not refused for it.
void requestSense(Command& c) {
    const Sense news = std::exchange(c.drive.isNew, 0) ? poweredOn : Sense{};
    c.reply = {0x70, 0, news.key, 0, 0, 0, 0, 10, 0, 0, 0, 0, news.code};
    if (testing(c)) { // not ready, self-test in progress, and how far it is
        c.reply = {0x70, 0, 2, 0, 0, 0, 0, 10, 0, 0, 0, 0, 0x04, 0x09, 0, 0x80};
        // Progress runs from 0 to 0xFFFF. With 30,000 of 60,000 left, 32,767 is subtracted and
        // 32,768 reported. These two bytes complete the 18.
        big(c.reply, u64(0xFFFF - (c.drive.selfTestEnd - c.now) * 0xFFFF / selfTestLength), 2);
    }
    c.reply.resize(18);
}

// ---- Logs ----

void parameter(Data& data, u16 code, u64 value, u8 width) {
    big(data, code, 2);
    data.insert(data.end(), {0x03, width});
    big(data, value, width);
}

void logSense(Command& c) {
    const auto& info = c.drive.info;
    u8 code = c.cdb(2) & 0x3F;
    Data body;
    switch (code) {
        case 0x00:
            body = {0x00, 0x02, 0x03, 0x0D, 0x10, 0x18, 0x2F};
            break;
        case 0x02:
        case 0x03:
            // Seven counters of which only the last, 6, can differ from zero.
            for (u16 i = 0; i <= 6; ++i) parameter(body, i, i == 6 ? c.drive.errors[4] : 0, 8); // uncorrected
            break;
        case 0x0D:
            parameter(body, 0, info.temperature, 2);
            parameter(body, 1, 65, 2);
            break;
        case 0x10:
            for (u16 i = 1; i <= 20; ++i) {
                parameter(body, i, 0, 8);
                // The entry just added has 12 bytes, so 9 from the end is its width byte. It is
                // raised from 8 to 16 and eight more zeros follow, which makes 20 bytes for each
                // of the 20 entries.
                body[body.size() - 9] = 16;
                body.resize(body.size() + 8);
            }
            // Byte 4 is the first value byte of entry 1, the latest test. While that runs its
            // result reads 0x0F, so a short test shows 0x2F, and 0x20 once it has ended well.
            body[4] = c.drive.selfTest | (testing(c) ? 0x0F : 0);
            break;
        case 0x18:
            break;
        case 0x2F: {
            u32 warning = info.smartWarnings ? 0x5D : 0;
            // The four bytes are the warning, 0, the temperature and 0: at 40 degrees with a
            // warning, 5D 00 28 00.
            parameter(body, 0, u64{warning} << 24 | u32{info.temperature} << 8, 4);
            break;
        }
        default:
            return c.refuse();
    }
    c.reply = page({code, 0}, body, 2);
}

// ---- Firmware: new firmware changes nothing that could be seen ----

void takePiece(Command& c, u64 offset, u64 length) {
    // The length is compared with what the caller supplied before update.takes sees it, so a piece
    // with too little data never reaches the update. The firmware bytes themselves are not read;
    // only offset and length count.
    const bool sent = c.request.flags & UvoRawSrb::toDrive && length <= c.request.dataLength;
    if (!sent || !c.drive.update.takes(offset, length)) return c.refuse(invalidField);
    // Set only for an accepted piece. rawScsi reports it as the amount transferred.
    c.taken = u32(length);
}

void writeBuffer(Command& c) {
    const u8 buffer = c.cdb(2);
    const bool known = c.drive.enclosure() ? buffer == manufacturingBuffer || buffer == firmwareBuffer : buffer == 0;
    // Offset and length are three bytes each, from bytes 3 and 6 of the command.
    known ? takePiece(c, c.field(3, 3), c.field(6, 3)) : c.refuse(invalidField);
}

// ---- ATA pass-through ----

// ATA texts have the two characters of each word exchanged.
template <std::size_t N>
void ataText(Data& data, u32 word, u32 width, const char (&field)[N]) {
    // Writes by index into data, which must already be long enough. `i ^ 1` swaps neighbours, so
    // "AB" is stored as "BA"; the width has to be even or the last character lands one past the
    // field.
    Data plain;
    text(plain, field, width);
    for (u32 i = 0; i < width; ++i) data[2 * word + (i ^ 1)] = plain[i];
}

void identify(Command& c) {
    const auto& info = c.drive.info;
    c.reply.resize(512);
    // Copies the low bytes of the value as they lie in memory, which gives ATA's order on a
    // little-endian machine. Four words at most, the size of the value.
    auto word = [&](u32 index, u64 value, u32 count = 1) { std::memcpy(c.reply.data() + 2 * index, &value, 2 * count); };
    ataText(c.reply, 10, 20, info.serial);
    ataText(c.reply, 23, 8, info.revision);
    ataText(c.reply, 27, 40, info.product);
    // These two words can address 28 bits only. The full number of blocks is in words 100 to 103.
    word(60, std::min<u64>(u64{info.blocks}, 0x0FFFFFFF), 2);
    word(82, 0x0021); // SMART, write cache
    word(85, 0x0021);
    word(100, info.blocks, 4);
    if (info.blockSize != smallBlock) {
        word(106, 0x5000);
        // The size is counted in words of two bytes, so blocks of 4096 bytes are given as 2048.
        word(117, info.blockSize / 2, 2);
    }
    // The highest 16 bits go to word 108, the lowest to 111.
    for (u32 i = 0; i < 4; ++i) word(108 + i, info.fingerprint >> (48 - 16 * i) & 0xFFFF);
    word(217, info.nonSpinning ? 1 : 7200);
}

void ataPassThrough(Command& c) {
    bool sixteen = c.cdb(0) == 0x85;
    // The long form has two bytes for features and count; the lower ones are taken.
    u8 features = sixteen ? c.cdb(4) : c.cdb(3), count = sixteen ? c.cdb(6) : c.cdb(4), command = sixteen ? c.cdb(14) : c.cdb(9);
    if (!c.drive.sata()) return c.refuse();
    enum Protocol : u8 { withoutData = 3, dataIn = 4, dataOut = 5 };
    // The direction of data that each command needs. Whatever is not named here counts as reading,
    // so an unknown command sent with another protocol is aborted before it can be refused as
    // unknown.
    const Protocol own = command == 0x92 ? dataOut : command == 0xB0 && features == 0xDA ? withoutData : dataIn;
    if ((c.cdb(1) >> 1 & 0xF) != own) return c.refuse(aborted);
    if (command == 0xEC) return identify(c);
    if (command == 0x92) { // DOWNLOAD MICROCODE: counts blocks, in fields that lie side by side in the short form only
        const u32 at = sixteen ? 6 : 4, step = sixteen ? 2 : 1;
        // Both numbers have their low byte first. blocks(0), the length, is in bytes 4 and 5 of
        // the short form, 6 and 8 of the long; blocks(2), the offset, is in 6 and 7, or 10 and 12.
        const auto blocks = [&](u32 field) { return u64{c.cdb(at + field * step)} | u64{c.cdb(at + (field + 1) * step)} << 8; };
        return takePiece(c, blocks(2) * smallBlock, blocks(0) * smallBlock);
    }
    // Checked here because answer lets pass-through by before its own check. Identify and firmware
    // stand above it and so still work on a quiesced drive.
    if (c.drive.quiesced) return c.refuse(notReady);
    if (command == 0x2F) {
        c.reply.resize(512 * std::max<u32>(count, 1));
        return;
    }
    if (command != 0xB0 || (features != 0xD0 && features != 0xD1 && features != 0xDA)) return c.refuse();
    // 0xD0 picks the SMART data, 0xD1 the thresholds. 0xDA has no data and succeeds with an empty
    // reply.
    if (features != 0xDA) c.reply.assign(std::begin(c.drive.smart[features - 0xD0]), std::end(c.drive.smart[features - 0xD0]));
}

// How much a drive may answer to a command.
std::size_t allocated(const Command& c) {
    constexpr struct {
        u8 command, at, width;
    } fields[] = {{0x03, 4, 1}, {0x12, 3, 2},  {0x1A, 4, 1}, {0x37, 7, 2}, {0x4D, 7, 2},
                  {0x5A, 7, 2}, {0x9E, 10, 4}, {0x85, 6, 1}, {0xA1, 4, 1}};
    // Finds where the command states its room. INQUIRY with 0, 36 in bytes 3 and 4 gets the first
    // 36 of 96 bytes; a stated room of 0 gets none.
    const auto field = std::ranges::find(fields, c.cdb(0), [](const auto& row) { return row.command; });
    if (field == std::end(fields)) return c.reply.size(); // it is always as long
    const bool countsBlocks = (c.cdb(0) == 0x85 || c.cdb(0) == 0xA1) && c.cdb(2) & 0x04;
    return std::size_t{c.field(field->at, field->width)} * (countsBlocks ? smallBlock : 1);
}

// A failed drive only tells who it is. One that is quiesced takes new firmware too.
void answer(Command& c) {
    switch (c.cdb(0)) {
        case 0x03:
            return requestSense(c);
        case 0x12:
            return inquiry(c);
    }
    // The first command other than the two above is refused once after the mark is set and not
    // carried out; the program has to repeat it. INQUIRY leaves the mark in place.
    if (std::exchange(c.drive.isNew, 0)) return c.refuse(poweredOn);
    if (c.drive.failed()) return c.refuse(hardwareError);
    switch (c.cdb(0)) {
        case 0x3B:
            return writeBuffer(c);
        case 0x85:
        case 0xA1:
            return ataPassThrough(c);
    }
    if (c.drive.quiesced) return c.refuse(notReady);
    switch (c.cdb(0)) {
        case 0x00: // TEST UNIT READY
            return;
        case 0x1C:
            return receiveDiagnostic(c);
        case 0x1D:
            return sendDiagnostic(c);
        case 0x1A:
        case 0x5A:
            return modeSense(c);
        case 0x25:
        case 0x9E:
            return readCapacity(c);
        case 0x37: // READ DEFECT DATA: a header, no defects
            c.reply = {0, u8(c.cdb(2) & 0x1F), 0, 0};
            return;
        case 0x4D:
            return logSense(c);
        default:
            return c.refuse();
    }
}

} // namespace

int rawScsi(Controller& c, void* argument) {
    // Without data the request ends early, so only that much may be read.
    UvoRawSrb request{};
    // The size is known only after this first copy, and has to be checked before it serves as the
    // length of the second.
    std::memcpy(static_cast<void*>(&request), argument, UvoRawSrb::sizeWithoutData);
    if (request.size != UvoRawSrb::sizeWithoutData && request.size != sizeof request) return EINVAL;
    std::memcpy(static_cast<void*>(&request), argument, request.size);

    UvoRawSrbReply reply{};
    // Bus, lun and target are packed into one number: target 14 on bus 0, lun 0 is 14.
    auto* drive = driveAt(c, request.bus << 24 | request.lun << 16 | request.target);
    if (!drive) {
        reply.firmwareStatus = 1;
    } else {
        Command command{c, request, *drive, now(c)};
        answer(command);
        if (!command.sense.key) {
            constexpr u32 completed = 0x01, lessThanRoom = 0x12;
            const bool reads = request.flags & UvoRawSrb::fromDrive;
            // The smallest of three limits: what the drive has, what the command allows and what
            // the caller's buffer holds. 96, 36 and 255 give 36, which is then reported as less
            // than the room.
            reply.transferred =
                reads ? u32(std::min<std::size_t>({command.reply.size(), allocated(command), request.dataLength})) : command.taken;
            if (reads && reply.transferred)
                std::memcpy(reinterpret_cast<void*>(std::uintptr_t{request.data}), command.reply.data(), reply.transferred);
            reply.srbStatus = reply.transferred < request.dataLength ? lessThanRoom : completed;
        } else {
            const u8 sense[18] = {0x70, 0, command.sense.key, 0, 0, 0, 0, 10, 0, 0, 0, 0, command.sense.code};
            reply.srbStatus = 4;
            reply.scsiStatus = 2;
            reply.senseLength = sizeof sense;
            std::ranges::copy(sense, reply.sense);
        }
    }
    // The reply lies right behind the request, so its place depends on which of the two sizes was
    // sent. A refusal by the drive also ends with 0; only a wrong size gives EINVAL.
    std::memcpy(static_cast<u8*>(argument) + request.size, &reply, sizeof reply);
    return 0;
}

// SMART data and thresholds as the drive's maker fills them: reallocated sectors, hours of operation, temperature.
void fillSmart(PhyDev& d) {
    struct {
        u8 id, value, threshold;
        u32 raw;
    } const attributes[] = {{5, 100, 10, 0}, {9, 99, 0, 8760}, {194, u8(100 - d.info.temperature), 0, d.info.temperature}};
    d.smart[0][0] = d.smart[1][0] = 16; // version
    // Entries of 12 bytes start at 2, 14 and 26, at the same places in both sectors, so that a
    // threshold can be matched to its value.
    u32 at = 2;
    for (const auto& a : attributes) {
        d.smart[0][at] = d.smart[1][at] = a.id;
        d.smart[0][at + 3] = d.smart[0][at + 4] = a.value;
        std::memcpy(&d.smart[0][at + 5], &a.raw, sizeof a.raw);
        d.smart[1][at + 1] = a.threshold;
        at += 12;
    }
    // Makes the bytes of each sector add up to 0 modulo 256: a sum of 0x30 with an empty last byte
    // puts 0xD0 there. It must come last, and again after any change to a sector.
    for (auto& sector : d.smart) {
        u8 sum = 0;
        for (u8 byte : sector) sum = u8(sum + byte);
        sector[511] = u8(sector[511] - sum);
    }
}

} // namespace uvosim
