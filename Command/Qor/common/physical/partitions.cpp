// The sorted list of everything that lies on the drives. The controller knows each partition twice, in its own table and in the
// table on the drive: the list joins both, and shows the free space in between.
#include "Command/Qor/common/physical/partitions.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <mutex>
#include <optional>

#include "Command/Qor/common/link/commands.h"
#include "Command/Qor/common/link/entry.h"
#include "Command/Qor/common/link/snapshot.h"
#include "Command/Qor/common/physical/partitiontable.h"

namespace {

using Element = RIR_PARTITION_CACHE_ELEMENT;
using Elements = std::vector<Element>;

constexpr std::uint32_t listed = 0xFFFFFFFF;      // in the reserved word of every finished entry
constexpr std::uint32_t sliceUntold = 0xFFFFFFFF; // a kind that no controller has

std::uint64_t endOf(const Partition& partition) { return partition.start + partition.count; }
bool isFree(const Element& element) { return element.kind == kindSPC || element.kind == kindDSP; }

Element elementOf(const Partition& partition, std::uint32_t kind) {
    Element element{};
    element.partition = partition;
    element.kind = kind;
    element.reserved576 = listed;
    return element;
}

void logPartitions(const RirApiEntryExit& trace, const char* form, const std::vector<Partition>& partitions) {
    for (std::size_t i = 0; i < partitions.size(); ++i) {
        const Partition& p = partitions[i];
        if (p.start32 == 0 && p.count32 == 0 && p.start == 0 && p.count == 0) continue;
        trace.logToFileV("%s: [i:%d] [%d] %llu %llu (%u %u)", form, int(i), int(p.drive), static_cast<unsigned long long>(p.start),
                         static_cast<unsigned long long>(p.count), p.start32, p.count32);
    }
}

class ListBuilder {
public:
    // `lastTry` takes two partitions of the controller's table at the same place for one.
    ListBuilder(FSAAPI_CONTEXT& c, const RirApiEntryExit& trace, bool lastTry) : c_(c), trace_(trace), lastTry_(lastTry) {}

    // Nothing when two partitions are at the same place, as while a mirror is made.
    std::optional<RIR_PARTITION_CACHE> build() {
        readTable();
        const std::uint32_t slices = CT_GetSliceCount(c_);
        trace_.logToFileV("CT_GetSliceCount:%d", int(slices));
        std::vector<bool> dead;
        for (std::uint32_t slice = 0; slice < slices; ++slice) dead.push_back(!readSlice(slice));
        for (std::uint32_t slice = 0; slice < slices; ++slice) {
            if (!listSlice(slice, dead[slice])) return std::nullopt;
        }
        listVirtual();
        trimFreeSpace();
        joinPairs();
        return RIR_PARTITION_CACHE{std::move(list_), std::move(unlisted_), {}};
    }

private:
    const char* form() const { return c_.supported(SUPP_64BIT_SLICES) ? "SUPP" : "NOT SUPP"; }

    void readTable() {
        const auto table = CT_GetPartitionsInMemory(c_);
        trace_.logToFileV("CT_GetPartitionTableSize:%d", int(table.size()));
        logPartitions(trace_, form(), table);
        for (std::uint32_t i = 0; i < table.size(); ++i) {
            if (table[i].serial[0] == 0) continue;
            found_.push_back(elementOf(table[i], table[i].start != 0 ? kindMEM : kindVIR));
            found_.back().partition.number = i;
        }
    }

    // False for a slice without a table of its own.
    bool readSlice(std::uint32_t slice) {
        SliceMBR mbr{};
        if (!CT_ReadMBR(c_, slice, mbr)) return false;
        trace_.logToFileV("CT_ReadMBR: CurrentSlice:%d [PartitionCount:%d RIRCookie:%#x]", int(slice), int(mbr.partitions), mbr.cookie);
        if (mbr.cookie != SliceMBR::rirCookie) return false;
        if (mbr.partitions == 0) return true;
        const auto table = CT_GetDiskPartitions(c_, slice, mbr.partitions);
        logPartitions(trace_, form(), table);
        for (const Partition& partition : table) {
            if (partition.serial[0] == 0 || partition.count == 0) continue;
            found_.push_back(elementOf(partition, kindDSK));
            found_.back().partition.drive = found_.back().partition.slice = slice;
        }
        return true;
    }

    // Of a slice that the controller refuses to tell about only the drive is known, by the drive's own record.
    SliceDetails detailsOf(std::uint32_t slice) {
        SliceDetails details;
        const RIR_STATUS status = mayRefuse([&] { details = CT_GetSliceInfo(c_, slice); });
        if (status == RIR_STS_SUCCESS) return details;
        const auto config = c_.supported(SUPP_64BIT_SLICES) ? qorIoConfig(c_) : nullptr;
        const RirQorIoPhyDevInfo* const drive = config ? driveOfSlice(*config, slice) : nullptr;
        if (!drive) throw status;
        return {.handle = drive->record.handle, .kind = sliceUntold};
    }

    // False when the whole list must be made again.
    bool listSlice(std::uint32_t slice, bool dead) {
        const SliceDetails details = detailsOf(slice);
        if (details.kind == sliceUntold) { // it has no free space, but what lies on it is in the way of those who want to erase it
            for (const Element& entry : sortedOn(slice)) listTogether({&entry, 1}, details.handle, dead);
            return true;
        }
        if (details.kind != sliceInitialised) {
            std::ranges::copy(sortedOn(slice), std::back_inserter(unlisted_));
            return true;
        }
        const std::uint64_t end = details.size + dataStart;
        const auto addFree = [&](std::uint64_t from, std::uint64_t to) {
            Partition space{};
            space.drive = details.handle;
            space.start = from;
            space.count = to - from;
            list_.push_back(elementOf(space, dead ? kindDSP : kindSPC));
        };

        const Elements here = sortedOn(slice);
        std::uint64_t next = dataStart;
        for (auto entry = here.begin(); entry != here.end() && next <= end;) {
            const std::uint64_t start = entry->partition.start;
            if (start > next) {
                if (next == end) return true;
                addFree(next, start);
                if (dead) return true;
                next = start;
                continue;
            }
            if (start < next) { // inside a partition that is listed
                next = std::max(next, endOf(entry->partition));
                ++entry;
                continue;
            }
            const auto behind = std::find_if(entry, here.end(), [&](const Element& e) { return e.partition.start != start; });
            if (!listTogether({entry, behind}, details.handle, dead)) return false;
            entry = behind;
            if (dead) return true;
            next = endOf(list_.back().partition);
        }
        if (next < end && !dead) addFree(next, end);
        return true;
    }

    Elements sortedOn(std::uint32_t slice) const {
        Elements here;
        std::ranges::copy_if(found_, std::back_inserter(here),
                             [&](const Element& e) { return e.kind != kindVIR && e.partition.drive == slice; });
        std::ranges::stable_sort(here, {}, [](const Element& e) { return std::uint64_t{e.partition.start}; });
        return here;
    }

    // Entries that begin at the same block. False when the whole list must be made again.
    bool listTogether(std::span<const Element> entries, std::uint32_t deviceHandle, bool dead) {
        for (const Element& entry : entries) {
            if (&entry != &entries.front() && !mayShare(list_.back()) && !mayShare(entry)) {
                if (!merge(list_.back(), entry)) return false;
                continue;
            }
            list_.push_back(entry);
            list_.back().partition.drive = deviceHandle;
            if (dead) list_.back().kind = kindDED;
        }
        return true;
    }

    // Partitions of a reconfiguration lie on each other.
    static bool mayShare(const Element& element) { return element.partition.morphSourceLink != 0 || (element.partition.flags & 0x80) != 0; }

    // Takes an entry that begins where the last listed one does into that one.
    bool merge(Element& last, const Element& entry) {
        if (last.partition.count != entry.partition.count) {
            trace_.logToFileV("... StartingSector=%llu, SectorCounts=%llu and %llu\n",
                              static_cast<unsigned long long>(last.partition.start), static_cast<unsigned long long>(last.partition.count),
                              static_cast<unsigned long long>(entry.partition.count));
            if (entry.partition.count < last.partition.count) last.partition.count = entry.partition.count;
            return true;
        }
        if (last.kind != kindMEM) return true;
        if (entry.kind != kindDSK && !lastTry_) return false;
        last.kind = kindBTH;
        return true;
    }

    void listVirtual() {
        for (const Element& entry : found_) {
            if (entry.kind != kindVIR) continue;
            list_.push_back(entry);
            Partition& partition = list_.back().partition;
            if (partition.primaryType == FW_TYPE_PASS_THROUGH) partition.drive = detailsOf(partition.drive).handle;
        }
    }

    // Free space may begin inside a partition that was shortened to a smaller one at the same place.
    void trimFreeSpace() {
        for (Element& space : list_) {
            if (!isFree(space)) continue;
            const std::uint64_t start = space.partition.start;
            std::uint64_t overlap = 0;
            for (const Element& e : list_) {
                if (e.kind < kindMEM || e.kind > kindBTH || e.partition.drive != space.partition.drive) continue;
                if (e.partition.start <= start && start < endOf(e.partition)) overlap = std::max(overlap, endOf(e.partition) - start);
            }
            if (overlap > space.partition.count) continue;
            space.partition.start += overlap;
            space.partition.count -= overlap;
        }
        std::erase_if(list_, [](const Element& e) { return isFree(e) && e.partition.count == 0; });
    }

    void joinPairs() {
        for (std::size_t i = 0; i < list_.size(); ++i) {
            if (list_[i].kind != kindMEM) continue;
            const Partition table = list_[i].partition;
            const auto twin = std::ranges::find_if(list_, [&](const Element& e) {
                return e.kind == kindDSK && e.partition.drive == table.drive && e.partition.start == table.start &&
                       e.partition.count == table.count && e.partition.primaryNumber == table.primaryNumber;
            });
            if (twin == list_.end()) continue;
            list_[i].kind = kindBTH;
            if (std::size_t(twin - list_.begin()) < i) --i;
            list_.erase(twin);
        }
    }

    FSAAPI_CONTEXT& c_;
    const RirApiEntryExit& trace_;
    const bool lastTry_;
    Elements found_; // both tables, with slice numbers for drives
    Elements list_, unlisted_;
};

std::vector<tag_RIR_CONTAINER> findUids(FSAAPI_CONTEXT& c, const Elements& elements) {
    std::vector<tag_RIR_CONTAINER> uids;
    for (const Element& element : elements) {
        const Partition& p = element.partition;
        if (!p.isConfigured() || (p.primaryType == 0 && p.secondaryType == 0)) continue;
        const std::uint32_t numbers[] = {p.primaryNumber, p.secondaryNumber};
        for (std::uint32_t which = 0; which < (p.secondaryType != 0 ? 2U : 1U); ++which) {
            tag_RIR_CONTAINER id{numbers[which], 0, p.serial[0]};
            if (std::ranges::any_of(uids, [&](const tag_RIR_CONTAINER& known) {
                    return known.number == id.number && known.controllerSerial == id.controllerSerial;
                })) {
                continue;
            }
            attempt([&] { id.uid = CT_GetContainerUIDFromPartition(c, p, which); });
            uids.push_back(id);
        }
    }
    return uids;
}

} // namespace

RIR_PARTITION_CACHE CT_GetSortedPartitionList(FSAAPI_CONTEXT& c) {
    const RirApiEntryExit trace("2TB: CT_GetSortedPartitionList");
    constexpr int retries = 5;
    for (int retry = 0;; ++retry) {
        if (auto list = ListBuilder(c, trace, retry == retries).build()) return std::move(*list);
        trace.logToFile("CT_GetSortedPartitionList: WARNING: Matching in-memory partitions, probably from mirror create.\n");
        faos_Sleep(200);
    }
}

std::shared_ptr<const RIR_PARTITION_CACHE> CT_UpdateCache(FSAAPI_CONTEXT& c) {
    const RirApiEntryExit trace("CT_UpdateCache");
    const CMutexObject adapter(c);
    auto& kept = c.partitions;
    std::uint32_t changes;
    {
        std::lock_guard lock(kept.mutex);
        if (kept.list) return kept.list;
        changes = kept.changes;
    }
    auto cache = std::make_shared<RIR_PARTITION_CACHE>(CT_GetSortedPartitionList(c));
    cache->uids = findUids(c, cache->elements);
    cache->controllerSerial = c.serial();
    std::lock_guard lock(kept.mutex);
    if (kept.changes == changes) kept.list = cache;
    return cache;
}

std::uint32_t CT_CachedUid(FSAAPI_CONTEXT& c, std::uint32_t number) {
    auto& kept = c.partitions;
    std::lock_guard lock(kept.mutex);
    if (!kept.list) return 0;
    const auto id = std::ranges::find_if(kept.list->uids, [&](const tag_RIR_CONTAINER& known) {
        return known.number == number && known.controllerSerial == kept.list->controllerSerial;
    });
    return id == kept.list->uids.end() ? 0 : id->uid;
}

std::uint32_t CTGetUid(FSAAPI_CONTEXT& c, std::uint32_t number) {
    const RirApiEntryExit trace("CTGetUid");
    std::uint32_t uid = 0;
    if (attempt([&] { uid = CT_GetContainerSerialNumber(c, number); }) == RIR_STS_SUCCESS) return uid;
    const auto cache = CT_UpdateCache(c);
    for (const Element& element : cache->own()) {
        const Partition& p = element.partition;
        const bool further =
            (p.morphPartnerLink != p.morphDestinationLink && p.morphPartnerLink == number) ||
            (p.snapshotMemberLink1 != p.snapshotMemberLink2 && ((p.snapshotLink2 == number && p.snapshotMemberLink2 == p.primaryNumber) ||
                                                                (p.snapshotLink1 == number && p.snapshotMemberLink1 == p.primaryNumber)));
        if (p.primaryNumber != number && !further) continue;
        attempt([&] { uid = CT_GetContainerUIDFromPartition(c, p, p.primaryNumber == number ? 0 : 2); });
        break;
    }
    return uid;
}

tag_RIR_CONTAINER CT_GetStandardID(FSAAPI_CONTEXT& c, std::uint32_t number) {
    std::uint32_t uid = CT_CachedUid(c, number);
    if (uid == 0) uid = CTGetUid(c, number);
    return {number, uid, c.serial()};
}

tag_RIR_CONTAINER AIF_ContainerId(FSAAPI_CONTEXT& c, std::uint32_t number) {
    std::uint32_t uid = CT_CachedUid(c, number);
    if (uid == 0) attempt([&] { uid = CT_GetContainerSerialNumber(c, number); });
    return {number, uid, c.serial()};
}

extern "C" {

RIR_STATUS RirGetSortedPartitionList(void* handle, std::uint32_t* count, RIR_PARTITION_CACHE_ELEMENT** list) {
    return entry<Gate::None>("RirGetSortedPartitionList", handle, [&](FSAAPI_CONTEXT& c) {
        checkMode(c, Gate::ReadPauseOk);
        if (!count || !list) throw RIR_STS_BAD_PARAMETER;
        const Elements elements = CT_GetSortedPartitionList(c).elements;
        const std::size_t size = elements.size() * sizeof(Element);
        void* copy = size != 0 ? std::malloc(size) : nullptr;
        if (size != 0 && !copy) throw RIR_STS_OUT_OF_MEMORY;
        if (copy) std::memcpy(copy, elements.data(), size);
        *list = static_cast<Element*>(copy);
        *count = std::uint32_t(elements.size());
    });
}

RIR_STATUS RirForcePartitionCacheUpdate(void* handle) {
    return entry<Gate::Read>("RirForcePartitionCacheUpdate", handle, [](FSAAPI_CONTEXT& c) {
        CT_InvalidateCache(c);
        CT_UpdateCache(c);
    });
}
}
