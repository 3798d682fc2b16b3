// Reads the lists of logical drives, and completes what the firmware leaves out of them.
#include "Command/Qor/common/link/lists.h"

#include <algorithm>
#include <bitset>
#include <optional>

#include "Command/Qor/common/link/commands.h"
#include "Command/Qor/common/link/entry.h"

namespace {

// Keeps a snapshot of the controller's logical drives in c.lists. CT_UpdateContainerLists reads
// the online list, then the offline list with a record for each handle, gives colliding offline
// drives other numbers, and publishes the result as a whole. Published snapshots are const: a
// change goes into a new object that replaces the old, so a reader may keep the one it holds.
// ctLists accepts the stored snapshot, whereas listsNow insists on a fresh and complete one.
constexpr std::uint32_t none = 0xFFFFFFFF;

constexpr CtRow ctContainerList = qorIoRow(CT_GET_CONTAINER_LIST);
constexpr CtRow ctLogDevInfo = qorIoRow(CT_GET_LOGDEV_INFO);

// What one call of readList brings back. `cached` is filled only by the call that asked for the
// SSD cache's list itself.
struct NumberedList {
    std::uint32_t age = 0;
    std::vector<std::uint32_t> entries, cached = {};
    RIR_STATUS unread = RIR_STS_SUCCESS; // else the SSD cache's drive may be missing
};

// `cached` are the logical drives that the SSD cache serves. The list of the firmware leaves out the cache's own drive, which is added
// to the list that knows it.
NumberedList readList(FSAAPI_CONTEXT& c, QORIO_COMMANDS_T kind, std::optional<std::vector<std::uint32_t>>& cached) {
    const RirApiEntryExit trace("CT_GetContainerList");
    // Container numbers start at 0, so a highest number of 63 means 64 entries at most. The reply
    // has two words more, for the age and the count that precede the entries.
    const std::size_t most = std::size_t{c.info.highestContainerNumber} + 1;
    if (!c.feature(FEAT_LOGDEV_LISTS)) return {};

    std::vector<std::uint32_t> reply(most + 2);
    const RIR_STATUS status = attempt([&] { run(c, ctContainerList, {kind, 0, CT_RES_OK}, {}, listBytes(reply)); });
    trace.logToFileV("CT_GET_CONTAINER_LIST  rirStatus:%d  status:%d", status, status == RIR_STS_SUCCESS ? CT_RES_OK : CT_RES_ZERO);
    if (status == RIR_STS_DEVICE_NOT_FOUND) {
        std::ranges::fill(reply, 0u); // one way to say that there are none
    } else {
        must(status);
    }
    // Limits the count to the room in the reply, so that a larger number from the firmware cannot
    // lead past its end.
    const std::size_t count = std::min<std::size_t>(reply[1], most);
    NumberedList list{reply[0], {reply.begin() + 2, reply.begin() + 2 + count}};

    // Sorts failures in two: a failed transport is kept in list.unread, because the drive may
    // exist all the same, and another status simply counts as no.
    const auto answered = [&](auto&& query) { // a refusal says that there is no such drive
        const RIR_STATUS answer = attempt(query);
        if (answer == RIR_STS_UX_IOCTL_FAILED) list.unread = answer;
        return answer == RIR_STS_SUCCESS;
    };
    // Only the first of the two reads asks. The optional is filled before the query, so that even
    // a failed query is not repeated for the second list. If the transport failed, the drives
    // known from the previous snapshot are used instead.
    if (!cached) {
        const auto known = c.lists.get();
        cached.emplace();
        if (!answered([&] { cached = CT_GetTesselContainerList(c); }) && list.unread != RIR_STS_SUCCESS && known) cached = known->cached;
        // Copied before the loop below removes a number, so the snapshot keeps the cache's own
        // drive among the cached ones.
        list.cached = *cached;
    }
    // Looks among the cached drives for the cache's own, which its record shows by the isSsdCache
    // flag. A number that is found moves into this list and leaves `cached`, so that the read of
    // the other list does not add it again. A full list is not extended, and then no record is
    // read either.
    std::erase_if(*cached, [&](std::uint32_t number) {
        trace.logToFileV("Looking for Tessel %d ", number);
        QORIO_LOGDEV_INFO_S record{};
        const bool found =
            list.entries.size() < most && answered([&] { record = readLogDev(c, number, kind); }) && record.flags1 & isSsdCache;
        if (!found) return false;
        list.entries.push_back(number);
        trace.logToFileV("Tessel %d found in %s", number,
                         kind == QORIO_CMD_GET_LOGDEV_LIST ? "QORIO_CMD_GET_LOGDEV_LIST" : "QORIO_CMD_GET_OFFLINE_LOGDEV_LIST");
        return true;
    });
    trace.logToFileV("age:%x  numLogDev:%zu", list.age, list.entries.size());
    for (std::size_t i = 0; i < list.entries.size(); ++i) trace.logToFileV("index:%zu  logDev:%x", i, list.entries[i]);
    return list;
}

void traceRecord(const RirApiEntryExit& trace, std::size_t index, const QORIO_LOGDEV_INFO_S& r) {
    trace.logToFileV("index:%zu  devInfo:%x", index, r.hLogDev);
    trace.logToFileV("supportedOptions1:%x  supportedOptions2:%x", r.supportedOptions1, r.supportedOptions2);
    trace.logToFileV("hLogDev:%x  containerNum:%d  uid:%x", r.hLogDev, r.containerNum, r.uid);
    trace.logToFileV("raidType:%d  numChildren:%d", r.raidType, r.numChildren);
    trace.logToFileV("hParentLogDev:%x  childOffset:%d", r.hParentLogDev, r.childOffset);
    trace.logToFileV("numBlocks:%llx  blockSize:%x  stripeSize:%x", static_cast<unsigned long long>(r.numBlocks), r.blockSize,
                     r.stripeSize);
    trace.logToFileV("flags1:%x  flags2:%x  performanceFlags:%x  forceOnlineFlags:%x", r.flags1, r.flags2, r.performanceFlags,
                     r.forceOnlineFlags);
    trace.logToFileV("faultState:%x  onlineState:%x", r.faultState, r.onlineState);
    trace.logToFileV("taskType:%x  taskProgress:%x  taskState:%x  taskPriority:%x", r.taskType, r.taskProgress, r.taskState,
                     r.taskPriority);
    trace.logToFileV("readCacheSetting:%x  writeCacheSetting:%x  writeCacheFlags:%x  writeCacheMode:%x", r.readCacheSetting,
                     r.writeCacheSetting, r.writeCacheFlags, r.writeCacheMode);
    trace.logToFileV("r6TableVersion:%x  r6NumData:%x  r6NumParity:%x  r6RebuildPartitionMap:%x", r.r6TableVersion, r.r6NumData,
                     r.r6NumParity, r.r6RebuildPartitionMap);
    trace.logToFileV("ssFlags:%x  ssHOriginal:%x  ssUsedBlocks:%llx  ssAlertAtBlock:%llx", r.ssFlags, r.ssHOriginal,
                     static_cast<unsigned long long>(r.ssUsedBlocks), static_cast<unsigned long long>(r.ssAlertAtBlock));
    trace.logToFileV("hMorphSource:%x  hMorphDestination:%x", r.hMorphSource, r.hMorphDestination);
    trace.logToFileV("badUnitCount:%d", r.badUnitCount);
    trace.logToFileV("name:%.16s", r.name);
}

// An offline drive may have no number, or that of an online one, which is then given to nobody else: it gets the lowest that is free.
void renumberOffline(CtLists& lists) {
    // `offline` holds the numbers that the offline drives came with, `online` those that are
    // settled. With 0 and 1 online and offline drives numbered 1, 2 and 0xFFFFFFFF, the first gets
    // 3, because 2 is wanted by another, the second keeps 2, and the third gets 4.
    std::bitset<mostContainers> online, offline;
    const auto mark = [](auto& map, std::uint32_t number) {
        if (number < map.size()) map.set(number);
    };
    for (const std::uint32_t number : lists.online) mark(online, number);
    for (const auto& record : lists.offlineRecords) mark(offline, record.containerNum);
    for (auto& record : lists.offlineRecords) {
        // A record filled with 0xFF has this flag set as well, which is how unread ones are passed
        // over.
        if (record.flags1 & isSsdCache) continue; // nor has one that could not be read
        if (record.containerNum >= online.size() || online[record.containerNum]) {
            const auto taken = online | offline;
            std::uint32_t free = 0;
            while (free < taken.size() && taken[free]) ++free;
            // With all numbers taken the drive keeps the one it came with.
            if (free < taken.size()) record.containerNum = free;
        }
        // Settles the number, so that a later offline drive with the same one has to move.
        mark(online, record.containerNum);
    }
}

} // namespace

// Throws when the record cannot be had. For the online list, a drive that is not found by its
// number is asked for once more by its UID; if uidAt knows none, the first status stands.
QORIO_LOGDEV_INFO_S readLogDev(FSAAPI_CONTEXT& c, std::uint32_t handleOrNumber, QORIO_COMMANDS_T kind) {
    QORIO_LOGDEV_INFO_S record{};
    const auto ask = [&](std::uint32_t name) {
        return attempt([&] { run(c, ctLogDevInfo, {name, kind, CT_RES_OK}, {}, bytesOf(record)); });
    };
    RIR_STATUS status = ask(handleOrNumber);
    if (status == RIR_STS_DEVICE_NOT_FOUND && kind == QORIO_CMD_GET_LOGDEV_LIST) {
        // That list has numbers, but the firmware may want the handle, which is the UID.
        if (const std::uint32_t handle = uidAt(c, handleOrNumber)) status = ask(handle);
    }
    must(status);
    return record;
}

// Reads the lists only if none are stored. The status of that read is dropped: the caller gets an
// empty snapshot, and since nothing was stored, the next call tries again.
std::shared_ptr<const CtLists> ctLists(FSAAPI_CONTEXT& c) {
    static const auto empty = std::make_shared<const CtLists>();
    if (!c.lists.get()) CT_UpdateContainerLists(c);
    const auto lists = c.lists.get();
    return lists ? lists : empty;
}

// Reads one of the two lists and puts it into a copy of the current snapshot, leaving the other
// list as it was. If there is no snapshot yet, ctLists first reads everything.
std::uint32_t CT_GetContainerList(FSAAPI_CONTEXT& c, QORIO_COMMANDS_T kind) {
    if (kind > QORIO_CMD_GET_OFFLINE_LOGDEV_LIST) throw RIR_STS_BAD_PARAMETER;
    std::optional<std::vector<std::uint32_t>> cached;
    const NumberedList list = readList(c, kind, cached);
    auto lists = std::make_shared<CtLists>(*ctLists(c));
    if (kind == QORIO_CMD_GET_LOGDEV_LIST) {
        lists->onlineAge = list.age;
        lists->online = list.entries;
    } else {
        lists->offline = list.entries;
        // Both offline vectors must stay equally long, because CT_UpdateContainerLists uses an
        // index into one for the other.
        lists->offlineRecords.resize(list.entries.size());
    }
    c.lists.set(std::move(lists));
    return std::uint32_t(list.entries.size());
}

// Returns a status where most of its helpers throw. The new snapshot is stored in the last step,
// so a failure before that leaves the previous one in place.
RIR_STATUS CT_UpdateContainerLists(FSAAPI_CONTEXT& c) {
    const RirApiEntryExit trace("CT_UpdateContainerLists");
    if (!c.feature(FEAT_LOGDEV_LISTS)) return RIR_STS_NOT_SUPPORTED;
    return attempt([&] {
        const auto known = c.lists.get();
        auto lists = std::make_shared<CtLists>();
        std::optional<std::vector<std::uint32_t>> cached;
        NumberedList online = readList(c, QORIO_CMD_GET_LOGDEV_LIST, cached);
        lists->onlineAge = online.age;
        lists->online = std::move(online.entries);
        lists->cached = std::move(online.cached);
        NumberedList offline = readList(c, QORIO_CMD_GET_OFFLINE_LOGDEV_LIST, cached);
        lists->offline = std::move(offline.entries);
        // The status of the online list goes first if both have one. A drive's record that fails
        // below replaces either.
        lists->unread = online.unread != RIR_STS_SUCCESS ? online.unread : offline.unread; // the SSD cache's drive may be in either
        for (const std::uint32_t handle : lists->offline) {
            QORIO_LOGDEV_INFO_S record;
            // Filled beforehand, because a failed read assigns nothing and the pattern then marks
            // the record as unread.
            std::ranges::fill(bytesOf(record), 0xFF);
            const RIR_STATUS status = attempt([&] { record = readLogDev(c, handle, QORIO_CMD_GET_OFFLINE_LOGDEV_LIST); });
            trace.logToFileV("CT_GET_LOGDEV_INFO  rirStatus:%d  status:%d", status, status == RIR_STS_SUCCESS ? CT_RES_OK : CT_RES_ZERO);
            if (status == RIR_STS_SUCCESS) traceRecord(trace, lists->offlineRecords.size(), record);
            // A handle that is not found just keeps the pattern. After another failure the
            // snapshot is marked as incomplete, and the record that the previous snapshot had for
            // the same handle is taken over if there is one.
            if (status != RIR_STS_SUCCESS && status != RIR_STS_DEVICE_NOT_FOUND) {
                lists->unread = status;
                for (std::size_t i = 0; known && i < known->offline.size(); ++i)
                    if (known->offline[i] == handle) record = known->offlineRecords[i];
            }
            // Done for failed reads too, so that record i still belongs to handle i.
            lists->offlineRecords.push_back(record);
        }
        renumberOffline(*lists);
        c.lists.set(std::move(lists));
    });
}

// The update can succeed and yet have left out a drive, so the `unread` of the new snapshot is
// checked as well and thrown.
std::shared_ptr<const CtLists> listsNow(FSAAPI_CONTEXT& c) {
    if (!c.feature(FEAT_LOGDEV_LISTS)) return std::make_shared<CtLists>();
    must(CT_UpdateContainerLists(c));
    auto lists = ctLists(c);
    must(lists->unread);
    return lists;
}

ContainerCount CT_GetContainerCount(FSAAPI_CONTEXT& c) {
    constexpr std::uint32_t usualPartitions = 256; // as RIR_STS_PARTITION_TABLE_FULL says
    const RirApiEntryExit trace("CT_GetContainerCount");
    ContainerCount count;
    const CtReply reply = CT_SendReceiveFIB(c, CT_GET_CONTAINER_COUNT, {}, {}, bytesOf(count.data));
    count.count = reply.result;
    // A zero means that the firmware gave no limit: with a result of 64 and a zero in w3,
    // hostVisible becomes 64.
    const auto orAll = [&](std::uint32_t told) { return told != 0 ? told : reply.result; }; // without a limit the host may use any
    count.hostVisible = orAll(reply.w3);
    count.partitions = reply.w4 != 0 ? reply.w4 : usualPartitions;
    count.extended = orAll(reply.w5);
    // Callers can rely on a count from 1 to 256.
    if (count.count == 0 || count.count > mostContainers) throw RIR_STS_FIRMWARE_TOO_NEW;
    return count;
}

// Only the status for a missing container becomes 0. Other failures are thrown, so that a broken
// transport does not pass for a free number.
std::uint32_t uidAt(FSAAPI_CONTEXT& c, std::uint32_t number) {
    std::uint32_t uid = 0;
    const RIR_STATUS status = attempt([&] { uid = CT_GetContainerSerialNumber(c, number); });
    if (status != RIR_STS_CONTAINER_NOT_FOUND) must(status);
    return uid;
}
