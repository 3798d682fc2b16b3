// Creating a logical drive in one command of the newer command set, and what both command sets need for it: a free number, the
// size that RAID 6 leaves for data, the time of creation.
#include "Command/Qor/common/logical/create.h"

#include <algorithm>
#include <cstring>
#include <numeric>

#include "Command/Qor/common/link/commands.h"
#include "Command/Qor/common/link/entry.h"
#include "Command/Qor/common/link/lists.h"
#include "Command/Qor/common/logical/expose.h"
#include "Command/Qor/common/physical/checks.h"
#include "Command/Qor/common/physical/partitions.h"
#include "Command/Qor/common/physical/partitiontable.h"
#include "storlib/util/Blocks.h"

namespace {

enum class Data { all, half, lessOneALeg, lessTwo, raid6, raid6Legs };
enum class Slots { unchecked, members, andTop, andLegs }; // what needs an entry in the partition table

struct LogDevType {
    std::uint32_t leastMembers;
    Slots slots;
    Data data;
    bool xorParity = false; // whatever layout the controller prefers for RAID 6
};
// By the number of the type.
constexpr LogDevType types[] = {
    {0, Slots::unchecked, Data::all},           // RAID volume
    {0, Slots::members, Data::all},             // members of any size
    {2, Slots::members, Data::all},             // RAID 0
    {2, Slots::members, Data::half},            // RAID 1
    {4, Slots::andTop, Data::half},             // RAID 10
    {3, Slots::members, Data::half},            // RAID 1E
    {5, Slots::andTop, Data::half},             // reserved: mirrored
    {3, Slots::members, Data::lessOneALeg},     // RAID 5
    {6, Slots::andLegs, Data::lessOneALeg},     // RAID 50
    {4, Slots::members, Data::lessTwo},         // RAID 5EE
    {8, Slots::andLegs, Data::lessTwo},         // reserved: RAID 5EE in legs
    {4, Slots::members, Data::raid6, true},     // RAID 6
    {8, Slots::andLegs, Data::raid6Legs, true}, // RAID 60
    {4, Slots::members, Data::raid6},           // both with Reed-Solomon parity
    {8, Slots::andLegs, Data::raid6Legs},
};

struct CreationTime {
    std::uint32_t date;
    std::uint16_t year; // minus 1900
};
CreationTime creationTime() {
    FAOS_TIME_INFO now;
    faos_GetTime(0, &now);
    const std::uint32_t date = now.month | now.day << 4 | now.hour << 10 | now.minute << 16 | now.second << 22;
    return {date, std::uint16_t(now.year - 1900)};
}

void checkSlots(FSAAPI_CONTEXT& c, Slots slots, std::uint32_t members, std::uint32_t legs) {
    if (slots == Slots::unchecked) return;
    CT_CheckMaxNumberOfPartitions(c, members + (slots != Slots::members) + (slots == Slots::andLegs ? legs : 0));
}

std::uint64_t raid6Blocks(const FSAAPI_CONTEXT& c, bool xorParity, std::uint32_t members, std::uint64_t memberBytes,
                          std::uint32_t blockSize) {
    constexpr std::uint32_t fewest = 4;
    const auto& table = (c.raid6.flags & 1) != 0 && !xorParity ? c.raid6.second : c.raid6.first;
    if (members < fewest || members - fewest >= std::size(table)) throw RIR_STS_GENERAL_FAILURE;
    const Raid6Geometry& geometry = table[members - fewest];
    const std::uint64_t cycle = std::uint64_t{geometry.parity} + geometry.data, unit = megabytesToBlocks(cycle / members, blockSize);
    if (unit == 0) throw RIR_STS_GENERAL_FAILURE;
    const std::uint64_t usable = memberBytes / blockSize / unit * unit;
    return usable * members * geometry.data / cycle;
}

std::uint64_t dataBlocks(const FSAAPI_CONTEXT& c, const LogDevType& type, std::uint32_t legs,
                         std::span<const RIR_STORAGE_DEVICE_SPACE> members, std::uint32_t blockSize) {
    const std::uint64_t firstBytes = members.empty() ? 0 : members[0].size, first = firstBytes / blockSize;
    const std::uint64_t sum = std::accumulate(members.begin(), members.end(), std::uint64_t{0},
                                              [&](std::uint64_t total, const auto& member) { return total + member.size / blockSize; });
    const auto count = std::uint32_t(members.size());
    switch (type.data) {
        case Data::all:
            return sum;
        case Data::half:
            return sum / 2;
        case Data::lessOneALeg:
            return sum - legs * first;
        case Data::lessTwo:
            return sum - 2 * first;
        case Data::raid6:
            return raid6Blocks(c, type.xorParity, count, firstBytes, blockSize);
        case Data::raid6Legs:
            return legs * raid6Blocks(c, type.xorParity, count / legs, firstBytes, blockSize);
    }
    throw RIR_STS_BAD_PARAMETER;
}

void putCacheSettings(const FSAAPI_CONTEXT& c, const tag_RIR_CONTAINER_PARAMS& cache, std::uint32_t policy, QORIO_CREATE_HEADER_S& record) {
    constexpr std::uint32_t ownField = 0x100;
    record.readCache = cache.read & 1;
    if ((cache.tesselRead & 1) != 0) {
        if ((c.info.dynamicCapabilities & ownField) != 0) {
            record.tesselReadCache = 1;
        } else if (record.readCache == 1) {
            record.readCache = 2;
        }
    }
    record.writeCache = cache.write & cache.whenProtected ? 1 : cache.write & cache.writeBack ? 2 : 0;
    if (!c.supported(SUPP_POOL_WRITE_CACHE)) return;
    record.tesselWriteCache = cache.tesselWrite & 1;
    record.tesselPolicy = std::uint8_t(policy <= 4 ? policy : 0);
}

// The command's input: the record, one entry for each member, and 64 bytes that stay empty.
std::vector<std::uint8_t> creationInput(const QORIO_CREATE_HEADER_S& record, std::span<const RIR_STORAGE_DEVICE_SPACE> members,
                                        std::uint32_t blockSize) {
    const std::size_t entrySize = record.type == QORIO_VOLUME ? sizeof(CreateSizedSegment) : sizeof(CreateSegment);
    std::vector<std::uint8_t> input(sizeof record + members.size() * entrySize + 64);
    put<QORIO_CREATE_HEADER_S>(input, 0, record);
    std::size_t at = sizeof record;
    for (const RIR_STORAGE_DEVICE_SPACE& member : members) {
        const std::uint64_t start = member.start / blockSize, blocks = member.size / blockSize;
        const CreateSizedSegment entry{
            .device = member.device.bus << 24 | (member.device.lun & 0xFF) << 16 | (member.device.target & 0xFFFF),
            .start = {std::uint32_t(start), std::uint32_t(start >> 32)},
            .blocks = {std::uint32_t(blocks), std::uint32_t(blocks >> 32)}};
        std::memcpy(&input[at], &entry, entrySize);
        at += entrySize;
    }
    return input;
}

void CT_QorIoCreateLogicalDrive(FSAAPI_CONTEXT& c, std::span<const std::uint8_t> input) {
    const RirApiEntryExit trace("CT_QorIoCreateLogicalDrive");
    std::uint32_t result = 0;
    if (attempt([&] { result = CT_SendReceiveFIB(c, CT_CREATE_LOGICAL_DRIVE, {}, input).result; }) != RIR_STS_SUCCESS)
        throw RIR_STS_CREATE_FAILED;
    if (!wasCreated(result)) throw RIR_STS_CREATE_FAILED;
    CT_InvalidateCache(c);
}

} // namespace

bool wasCreated(std::uint32_t firmwareResult) {
    return isOneOf(firmwareResult, {CT_RES_MIRROR_MADE, 112, 115, CT_RES_VOLUME_GROWN, 293, CT_RES_CREATED, 305, 337, 354, 368, 374});
}

void finish(std::initializer_list<std::function<void()>> steps) {
    RIR_STATUS first = RIR_STS_SUCCESS;
    for (const auto& step : steps) {
        const RIR_STATUS status = attempt(step);
        if (first == RIR_STS_SUCCESS) first = status;
    }
    must(first);
}

tag_RIR_CONTAINER idOfNew(FSAAPI_CONTEXT& c, std::uint32_t number) {
    tag_RIR_CONTAINER id{number, 0, c.serial()};
    awaitShown(c, [&] {
        id = CT_GetStandardID(c, number);
        return id.uid != 0 || CT_CheckConflicts(c, number);
    });
    return id;
}

_ContainerCreationInfo CT_GenCreateInfo(FSAAPI_CONTEXT& c) {
    const CreationTime now = creationTime();
    std::uint64_t serial = 0;
    CT_GetSerialNumber(c, serial);
    return {.build = 1,
            .reserved = 0,
            .method = 2,
            .year = std::uint8_t(now.year),
            .date = now.date,
            .serial = {std::uint32_t(serial), std::uint32_t(serial >> 32)}};
}

std::uint64_t CT_GetRaid6Size(const FSAAPI_CONTEXT& c, std::uint32_t members, std::uint64_t memberBytes, std::uint32_t blockSize) {
    return raid6Blocks(c, false, members, memberBytes, blockSize);
}

bool CT_PhantomOrRealExists(FSAAPI_CONTEXT& c, std::uint32_t number, bool localOnly, std::uint32_t uid) {
    const RirApiEntryExit trace("CT_PhantomOrRealExists");
    if (CT_CheckConflicts(c, number)) return true;
    const auto cache = CT_UpdateCache(c);
    const auto names = [&](const RIR_PARTITION_CACHE_ELEMENT& element) {
        const Partition& p = element.partition;
        if (element.kind == kindSPC || element.kind == kindDSP || liesOnLogicalDrive(p) || (localOnly && !LOCAL_ATTACHED(element)))
            return false;
        if ((p.primaryNumber == number && p.primaryMembers != 0) || (p.secondaryNumber == number && p.secondaryMembers != 0)) return true;
        if ((p.snapshotLink1 != 0 || p.snapshotLink2 != 0) && (p.snapshotLink1 == number || p.snapshotLink2 == number)) return true;
        std::uint32_t found = 0;
        if (uid != 0) attempt([&] { found = CT_GetContainerUIDFromPartition(c, p, 0); });
        return uid != 0 && found == uid;
    };
    const bool isForNew = uid == 0; // else for the one that is to be deleted, which the list alone can tell
    return std::ranges::any_of(cache->elements, names) || (isForNew && std::ranges::any_of(cache->unlisted, names));
}

std::vector<std::uint32_t> freeNumbers(FSAAPI_CONTEXT& c, bool fromTop, bool localOnly, std::size_t count) {
    const std::uint32_t last = c.info.highestContainerNumber;
    const auto isTaken = [&](std::uint32_t number) { return isOfSsdCache(c, number) || CT_PhantomOrRealExists(c, number, localOnly); };
    std::vector<std::uint32_t> numbers;
    for (std::uint32_t i = 0; i <= last && numbers.size() < count; ++i) {
        const std::uint32_t number = fromTop ? last - i : i;
        if (!isTaken(number)) numbers.push_back(number);
    }
    if (numbers.size() < count) throw RIR_STS_NO_MORE_CONTAINERS;
    return numbers;
}

std::uint32_t CT_GetNextFreeContainer(FSAAPI_CONTEXT& c, bool fromTop, bool localOnly) {
    const RirApiEntryExit trace("CT_GetNextFreeContainer");
    return freeNumbers(c, fromTop, localOnly, 1).front();
}

void checkCreation(FSAAPI_CONTEXT& c, std::uint32_t& stripeSize, std::uint32_t memberCount) {
    CT_InvalidateCache(c); // number and space must be free now
    refreshInformation(c);
    PCK_ValidateUserChunkSize(c, stripeSize);
    if (memberCount > c.info.maxMembers) throw RIR_STS_TOO_MANY_ELEMENTS;
    const std::uint64_t partitions = CT_GetPartitionTableSize(c);
    if (partitions + memberCount > c.mostPartitions) throw RIR_STS_TOO_MANY_PARTITIONS;
}

RIR_STATUS RirCreateLogicalDrive(void* handle, tag_RIR_CONTAINER* container, std::uint32_t type, const char* name, std::uint32_t legs,
                                 std::uint32_t memberCount, const RIR_STORAGE_DEVICE_SPACE* members, std::uint32_t stripeSize,
                                 const tag_RIR_CONTAINER_PARAMS* cache, std::uint32_t initMethod, std::uint32_t initPriority,
                                 std::uint32_t tesselPolicy, std::uint32_t tesselDrive, std::uint32_t blockSize, std::uint32_t expose) {
    return entry<Gate::Write>("RirCreateLogicalDrive", handle, [&](FSAAPI_CONTEXT& c) {
        constexpr std::uint32_t lastMethod = 4, noMethod = 16, isCacheDrive = 4;
        if (!container || !cache || (!members && memberCount != 0) || (blockSize != smallBlock && blockSize != largeBlock))
            throw RIR_STS_BAD_PARAMETER;
        if (type >= std::size(types)) throw RIR_STS_INVALID_CONTAINER_TYPE;
        checkCreation(c, stripeSize, memberCount);
        const std::span spaces(members, memberCount);
        std::uint32_t number = CT_GetNextFreeContainer(c, false, true);
        PCK_ValidateFreeSpace(c, spaces, false, blockSize);

        const LogDevType& layout = types[type];
        if (memberCount < layout.leastMembers) throw RIR_STS_TOO_FEW_PARTITIONS;
        if (layout.data == Data::raid6Legs && legs == 0) throw RIR_STS_BAD_PARAMETER;
        checkSlots(c, layout.slots, memberCount, legs);
        if (initMethod == noMethod) throw RIR_STS_BAD_PARAMETER;

        const CreationTime now = creationTime();
        QORIO_CREATE_HEADER_S record{};
        record.version = 1;
        record.method = std::uint8_t(initMethod <= lastMethod ? initMethod : 0);
        record.flags = tesselDrive != 0 ? isCacheDrive : 0;
        record.type = std::uint8_t(type);
        record.priority = std::uint16_t(std::min(initPriority, 2U));
        record.number = number;
        record.creationDate = now.date;
        record.creationYear = now.year;
        record.stripe = std::uint16_t(stripeSize / blockSize);
        record.legs = std::uint16_t(legs != 1 ? legs : 0);
        record.segments = std::uint16_t(memberCount);
        record.dataBlocks = dataBlocks(c, layout, legs, spaces, blockSize);
        if (name) std::memcpy(record.name, name, strnlen(name, sizeof record.name));
        putCacheSettings(c, *cache, tesselPolicy, record);
        CT_QorIoCreateLogicalDrive(c, creationInput(record, spaces, blockSize));

        const std::uint32_t hostVisible = c.info.hostVisibleDrives;
        if (tesselDrive != 0) number = hostVisible; // the controller gives its cache drive this number whatever was sent
        if (expose != 0 && number < hostVisible) RirExposeCtrToOs(c, number);
        *container = idOfNew(c, number);
    });
}

RIR_STATUS RirCheckFreeSpace(void* handle, const RIR_STORAGE_DEVICE_SPACE* space, std::uint32_t blockSize) {
    return entry<Gate::Write>("RirCheckFreeSpace", handle, [&](FSAAPI_CONTEXT& c) {
        if (!space) throw RIR_STS_BAD_PARAMETER;
        PCK_ValidateFreeSpace(c, {space, 1}, true, blockSize);
    });
}
