// Creating logical drives by the classic command set, from one record for each RAID layout.
#include <algorithm>
#include <numeric>

#include "Command/Qor/common/link/commands.h"
#include "Command/Qor/common/link/entry.h"
#include "Command/Qor/common/logical/create.h"
#include "Command/Qor/common/logical/expose.h"
#include "Command/Qor/common/physical/checks.h"
#include "Command/Qor/common/physical/partitions.h"
#include "Command/Qor/common/physical/partitiontable.h"
#include "storlib/util/Blocks.h"

namespace {

// A layout: the API types that ask for it, which differ in what happens after the creation, the members that it needs, and where its
// record holds what. Offset 0 stands for a field that the record does not have.
struct Layout {
    FirmwareType kind;
    std::uint32_t build, clear, plain, quick;
    std::uint32_t leastMembers;
    RIR_STATUS tooFew;
    std::uint32_t size, stripe, mode, stamp, count, entries, sizeHigh;
};
// clang-format off
constexpr Layout layouts[] = {
    {FW_TYPE_VOLUME,             0,  0,  3,  0, 0, {},                              8,  0, 32, 12, 28, 36,  420},
    {FW_TYPE_MIRROR,             1, 23, 28, 29, 0, {},                              8,  0, 12, 16,  0, 32,   48},
    {FW_TYPE_STRIPE,             0, 54,  2,  0, 0, {},                              8, 12, 36, 16, 32, 40, 1064},
    {FW_TYPE_RAID5,              4,  8,  7, 30, 3, RIR_STS_RAID5_TOO_FEW_ELEMENTS,  8, 12, 16, 20, 36, 40,  168},
    {FW_TYPE_RAID5EE,           34, 35, 36, 38, 4, RIR_STS_TOO_FEW_PARTITIONS,      8, 12, 16, 20, 36, 40,  168},
    {FW_TYPE_RAID10,            13, 25,  0, 31, 0, {},                              8, 12, 36, 16, 32, 40, 1064},
    {FW_TYPE_VOLUME_OF_MIRRORS, 15, 24,  0, 33, 0, {},                              0,  0, 28,  8, 24, 32, 1056},
    {FW_TYPE_RAID50,            26, 27,  0, 32, 0, {},                             24, 28, 36,  8, 32, 40, 1064},
    {FW_TYPE_RAID1E,            40, 41, 42, 43, 3, RIR_STS_TOO_FEW_PARTITIONS,     12, 16, 40, 20, 36, 44,  172},
    {FW_TYPE_RAID6,             45, 46, 47, 48, 4, RIR_STS_TOO_FEW_PARTITIONS,      8, 12, 16, 20, 36, 40,  296},
    {FW_TYPE_RAID60,            50, 51,  0, 53, 0, {},                             24, 28, 36,  8, 32, 40, 1064},
};
// clang-format on

const Layout& layoutOf(std::uint32_t type) {
    const auto found = std::ranges::find_if(
        layouts, [&](const Layout& l) { return type == l.build || type == l.clear || type == l.plain || type == l.quick; });
    if (type == 0 || found == std::end(layouts)) throw RIR_STS_INVALID_CONTAINER_TYPE;
    return *found;
}

struct Request {
    std::uint32_t type;
    const char* name;
    std::uint32_t legSize; // 0: the library chooses
    std::span<const RIR_STORAGE_DEVICE_SPACE> members;
    std::uint32_t stripeSize;
    const tag_RIR_CONTAINER_PARAMS* cache;
    std::uint32_t blockSize;
    bool skip, expose;
};

constexpr std::size_t recordSize = 1068;

bool hasLegs(FirmwareType kind) { return kind == FW_TYPE_RAID50 || kind == FW_TYPE_RAID60; }
bool hasPairs(FirmwareType kind) { return kind == FW_TYPE_RAID10 || kind == FW_TYPE_VOLUME_OF_MIRRORS; }

// The members of each leg, where there are legs.
std::uint32_t legSizeOf(const Request& request, FirmwareType kind) {
    const auto count = std::uint32_t(request.members.size());
    const auto fits = [&](std::uint32_t size) { return size != 0 && count % size == 0 && count / size > 1; };
    std::uint32_t legSize = request.legSize;
    if (legSize == 0 && kind == FW_TYPE_RAID50) {
        for (const std::uint32_t size : {3U, 5U, 9U}) {
            if (fits(size)) legSize = size;
        }
    }
    if (!fits(legSize)) throw kind == FW_TYPE_RAID50 ? RIR_STS_RAID50_WRONG_LEG_SIZE : RIR_STS_RAID60_WRONG_LEG_SIZE;
    return legSize;
}

void checkMembers(const Layout& layout, std::size_t count) {
    if (count < layout.leastMembers) throw layout.tooFew;
    if (layout.kind == FW_TYPE_MIRROR && count != 2) throw RIR_STS_MIRROR_NEEDS_TWO_DISKS;
    if (hasPairs(layout.kind) && (count == 0 || count % 2 != 0))
        throw layout.kind == FW_TYPE_RAID10 ? RIR_STS_RAID10_ODD_DISKS : RIR_STS_MIRROR_VOLUME_ODD_DISKS;
}

std::uint64_t dataBlocks(const FSAAPI_CONTEXT& c, const Request& request, FirmwareType kind, std::uint32_t legSize) {
    const std::uint64_t count = request.members.size(), bytes = request.members.empty() ? 0 : request.members[0].size;
    const std::uint64_t first = bytes / request.blockSize;
    switch (kind) {
        case FW_TYPE_VOLUME:
            return std::accumulate(request.members.begin(), request.members.end(), std::uint64_t{0},
                                   [&](std::uint64_t sum, const auto& member) { return sum + member.size / request.blockSize; });
        case FW_TYPE_MIRROR:
            return first;
        case FW_TYPE_STRIPE:
            return first * count;
        case FW_TYPE_RAID5:
            return first * (count - 1);
        case FW_TYPE_RAID5EE:
            return first * (count - 2);
        case FW_TYPE_RAID10:
            return first * (count / 2);
        case FW_TYPE_RAID1E:
            return bytes * count / 2 / request.blockSize;
        case FW_TYPE_RAID6:
            return CT_GetRaid6Size(c, std::uint32_t(count), bytes, request.blockSize);
        case FW_TYPE_RAID50:
            return first * (legSize - 1) * (count / legSize);
        case FW_TYPE_RAID60:
            return count / legSize * CT_GetRaid6Size(c, legSize, bytes, request.blockSize);
        case FW_TYPE_VOLUME_OF_MIRRORS:
            return 0;
        default:
            throw RIR_STS_BAD_PARAMETER;
    }
}

using Record = std::vector<std::uint8_t>;

// Bytes from the first half of the pairs of a RAID 10 to the second.
std::uint32_t halfOf(const FSAAPI_CONTEXT& c) { return c.feature(FEAT_EXTENDED_COMMANDS) ? 512 : 192; }

// Writes the members and returns where they end.
std::size_t putMembers(FSAAPI_CONTEXT& c, Record& record, const Layout& layout, const Request& request) {
    const std::uint32_t half = halfOf(c), entrySize = layout.kind == FW_TYPE_VOLUME ? 12 : 8;
    const std::size_t count = request.members.size();
    const std::size_t room = layout.kind == FW_TYPE_RAID10 ? half / 8 * 2 : (layout.sizeHigh - layout.entries) / entrySize;
    if (count > room) throw RIR_STS_TOO_MANY_ELEMENTS;
    std::size_t end = layout.entries;
    for (std::size_t i = 0; i < count; ++i) {
        const RIR_STORAGE_DEVICE_SPACE& member = request.members[i];
        const std::uint32_t slice = sliceOfDevice(c, member.device);
        const bool hasSize = layout.kind == FW_TYPE_VOLUME || layout.kind == FW_TYPE_VOLUME_OF_MIRRORS;
        const std::uint64_t wideStart = member.start / request.blockSize, wideBlocks = hasSize ? member.size / request.blockSize : 0;
        if ((wideStart | wideBlocks) > 0xFFFFFFFF) throw RIR_STS_BAD_PARAMETER; // more than the record can say
        const auto start = std::uint32_t(wideStart), blocks = std::uint32_t(wideBlocks);
        if (layout.kind == FW_TYPE_VOLUME_OF_MIRRORS) { // two members in each entry of 16 bytes
            const std::size_t at = layout.entries + i / 2 * 16, second = i % 2;
            put(record, at + 2 * second, std::uint16_t(slice));
            if (second == 0) put(record, at + 4, blocks);
            put(record, at + 8 + 4 * second, start);
            end = at + 16;
            continue;
        }
        const std::size_t at = layout.entries + (layout.kind == FW_TYPE_RAID10 ? i % 2 * half + i / 2 * 8 : i * entrySize);
        put(record, at, slice);
        put(record, at + 4, start);
        if (layout.kind == FW_TYPE_VOLUME) put(record, at + 8, blocks);
        end = at + entrySize;
    }
    return end;
}

// The record as firmware knows it that refuses the present one; empty for layouts that it cannot make.
Record olderRecord(const FSAAPI_CONTEXT& c, const Record& record, FirmwareType kind, std::size_t length) {
    constexpr std::size_t olderSize = 432;
    if (kind == FW_TYPE_RAID10) {
        constexpr std::size_t entries = 40, olderHalf = 256, mostPairs = 16;
        const std::size_t pairs = take<std::uint32_t>(record, 32);
        if (pairs > mostPairs) return {};
        Record older(record.begin(), record.begin() + entries);
        older.resize(olderSize);
        std::copy_n(record.begin() + entries, pairs * 8, older.begin() + entries);
        std::copy_n(record.begin() + entries + halfOf(c), pairs * 8, older.begin() + entries + olderHalf);
        return older;
    }
    const bool known =
        kind == FW_TYPE_VOLUME || kind == FW_TYPE_MIRROR || kind == FW_TYPE_STRIPE || kind == FW_TYPE_RAID5 || kind == FW_TYPE_RAID5EE;
    return known && length <= olderSize ? Record(record.begin(), record.begin() + olderSize) : Record();
}

void CT_ContainerCreate(FSAAPI_CONTEXT& c, const Record& record, FirmwareType kind, std::size_t length) {
    const RirApiEntryExit trace("CT_ContainerCreate");
    const bool wide = c.option(OPT_64BIT_BLOCKS);
    std::uint32_t result = 0;
    const auto send = [&](std::uint32_t command, std::span<const std::uint8_t> input) {
        return attempt([&] { result = CT_SendReceiveFIB(c, command, {}, input).result; });
    };
    RIR_STATUS status = send(wide ? CT_CREATE_CONTAINER_64 : CT_CREATE_CONTAINER, std::span(record).first(wide ? recordSize : length));
    if (status == RIR_STS_BAD_PACKET) {
        const Record older = olderRecord(c, record, kind, length);
        if (!older.empty()) status = send(CT_CREATE_CONTAINER_OLD, older);
    }
    if (status == RIR_STS_SUCCESS && result == CT_RES_OBSOLETE_METADATA) throw RIR_STS_OBSOLETE_METADATA;
    if (status != RIR_STS_SUCCESS || !wasCreated(result)) throw RIR_STS_CREATE_FAILED;
}

void CT_CreateNewContainer(FSAAPI_CONTEXT& c, std::uint32_t number, const Layout& layout, const Request& request, bool quick) {
    const RirApiEntryExit trace("CT_CreateNewContainer");
    enum Mode : std::uint32_t { initialise = 0, quickly = 3, skip = 5 };
    const auto count = std::uint32_t(request.members.size());
    const std::uint32_t legSize = hasLegs(layout.kind) ? legSizeOf(request, layout.kind) : 0;
    const std::uint64_t blocks = dataBlocks(c, request, layout.kind, legSize);
    CT_CheckMaxNumberOfPartitions(c, count + hasPairs(layout.kind) + (legSize != 0 ? count / legSize + 1 : 0));

    Record record(recordSize);
    const auto putWord = [&](std::uint32_t offset, std::uint32_t value) {
        if (offset != 0) put(record, offset, value);
    };
    put<std::uint32_t>(record, 0, layout.kind);
    putWord(4, number);
    putWord(layout.size, std::uint32_t(blocks));
    if (layout.size != 0) putWord(layout.sizeHigh, std::uint32_t(blocks >> 32));
    const bool chosenLegs = layout.kind == FW_TYPE_RAID50 && request.legSize == 0; // come with a stripe size of their own
    putWord(layout.stripe, (chosenLegs ? 65536 : request.stripeSize) / request.blockSize);
    const bool plainMode = layout.kind == FW_TYPE_VOLUME || layout.kind == FW_TYPE_STRIPE;
    putWord(layout.mode, request.skip ? skip : quick && !plainMode ? quickly : initialise);
    put(record, layout.stamp, CT_GenCreateInfo(c));
    putWord(layout.count, legSize != 0 ? count / legSize | legSize << 16 : hasPairs(layout.kind) ? count / 2 : count);
    const std::size_t length = putMembers(c, record, layout, request);
    CT_ContainerCreate(c, record, layout.kind, length);
}

// Both entries; drives with numbers from `visible` on are not shown to the host.
void create(FSAAPI_CONTEXT& c, tag_RIR_CONTAINER* container, Request request, std::uint32_t RIR_GENERAL_INFO2::*visible) {
    if (!container || (!request.members.data() && !request.members.empty()) ||
        (request.blockSize != smallBlock && request.blockSize != largeBlock)) {
        throw RIR_STS_BAD_PARAMETER;
    }
    checkCreation(c, request.stripeSize, std::uint32_t(request.members.size()));
    const bool fromTop = request.type == 28 || request.type == 7 || request.type == 36;
    const std::uint32_t number = CT_GetNextFreeContainer(c, fromTop, true);
    PCK_ValidateFreeSpace(c, request.members, false, request.blockSize);
    const Layout& layout = layoutOf(request.type);
    checkMembers(layout, request.members.size());
    CT_CreateNewContainer(c, number, layout, request, request.skip || request.type == layout.quick);

    finish({
        [&] { CT_ReConfig(c, 1); },
        [&] {
            if (request.name) CT_SetName(c, number, {request.name, strnlen(request.name, 16)});
        },
        [&] {
            if (!request.skip) CT_ClearFileSystem(c, number);
        },
        [&] {
            if (request.expose && number < c.info.*visible) RirExposeCtrToOs(c, number);
            *container = idOfNew(c, number);
        },
        [&] {
            const bool any = request.cache && (request.cache->read != 0 || request.cache->write != 0);
            if (any) must(RirContainerSetCacheParams(c.asHandle(), container, request.cache));
        },
        [&] {
            const bool clear = request.type == layout.clear, build = request.type == layout.build;
            if (!request.skip && (clear || build))
                must(RirContainer(c.asHandle(), container, clear ? RIR_CO_CLEAR_NEW : RIR_CO_SCRUB, nullptr));
        },
    });
}

} // namespace

RIR_STATUS RirCreatePrimaryContainer(void* handle, tag_RIR_CONTAINER* container, std::uint32_t type, const char* name,
                                     std::uint32_t memberCount, const RIR_STORAGE_DEVICE_SPACE* members, std::uint32_t stripeSize,
                                     const tag_RIR_CONTAINER_PARAMS* cache, std::uint32_t blockSize, std::uint32_t skipInit,
                                     std::uint32_t expose) {
    RirDebugPrintf("typeToCreate:%d  bNoBuild:%d\n", type, skipInit);
    return entry<Gate::Write>("RirCreatePrimaryContainer", handle, [&](FSAAPI_CONTEXT& c) {
        if (layoutOf(type).kind == FW_TYPE_RAID60) throw RIR_STS_INVALID_CONTAINER_TYPE;
        create(c, container, {type, name, 0, {members, memberCount}, stripeSize, cache, blockSize, skipInit != 0, expose != 0},
               &RIR_GENERAL_INFO2::extendedHostVisibleDrives);
    });
}

RIR_STATUS RirCreateRAID50(void* handle, tag_RIR_CONTAINER* container, std::uint32_t type, const char* name, std::uint32_t legSize,
                           std::uint32_t memberCount, const RIR_STORAGE_DEVICE_SPACE* members, std::uint32_t stripeSize,
                           const tag_RIR_CONTAINER_PARAMS* cache, std::uint32_t blockSize, std::uint32_t skipInit, std::uint32_t expose) {
    return entry<Gate::Write>("RirCreateRAID50", handle, [&](FSAAPI_CONTEXT& c) {
        const FirmwareType kind = layoutOf(type).kind;
        if (!hasLegs(kind)) throw RIR_STS_INVALID_CONTAINER_TYPE;
        if (legSize == 0) throw kind == FW_TYPE_RAID50 ? RIR_STS_RAID50_WRONG_LEG_SIZE : RIR_STS_RAID60_WRONG_LEG_SIZE;
        create(c, container, {type, name, legSize, {members, memberCount}, stripeSize, cache, blockSize, skipInit != 0, expose != 0},
               &RIR_GENERAL_INFO2::hostVisibleDrives);
    });
}

RIR_STATUS RirCreateRAID60(void* handle, tag_RIR_CONTAINER* container, std::uint32_t type, const char* name, std::uint32_t legSize,
                           std::uint32_t memberCount, const RIR_STORAGE_DEVICE_SPACE* members, std::uint32_t stripeSize,
                           const tag_RIR_CONTAINER_PARAMS* cache, std::uint32_t blockSize, std::uint32_t skipInit, std::uint32_t expose) {
    return RirCreateRAID50(handle, container, type, name, legSize, memberCount, members, stripeSize, cache, blockSize, skipInit, expose);
}
