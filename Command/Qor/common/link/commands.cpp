// The sender behind the rows of container commands, and the commands that need some code of their own.
#include "Command/Qor/common/link/commands.h"

#include <algorithm>
#include <utility>

#include "Command/Qor/common/link/entry.h"
#include "Command/Qor/common/link/snapshot.h"
#include "storlib/util/Blocks.h"

namespace {

// Sends container commands and turns the firmware's results into thrown RIR statuses. Most
// functions pack their arguments into words and a buffer, hand them to run with a row, and unpack
// what comes back. A few call CT_SendReceiveFIB directly, because they judge the reply by rules
// that a row does not express. Changes to the configuration end in CT_InvalidateCache, which drops
// the partition list kept in the context.
constexpr std::uint32_t allDrives = 0xFFFFFFFF;

// Alarm commands have results of their own.
enum AlarmResult : std::uint32_t { alarmDone = 1, alarmBadValue = 2, alarmDisabled = 3, alarmAbsent = 4 };

// Spare commands name a logical drive with the kind word 2, the global spares by a number of their own.
struct FailoverTarget {
    std::uint32_t target, kind;
};
FailoverTarget failoverTarget(const FSAAPI_CONTEXT& c, std::uint32_t target) {
    if (target != globalSpares) return {target, 2};
    // Firmware without the extended commands knows the global spares as number 99; both forms go
    // out with kind 0 instead of 2.
    return {c.feature(FEAT_EXTENDED_COMMANDS) ? globalSpares : 99, 0};
}

// The firmware may refuse to list the spares of a logical drive that no spare can help.
bool hasNoUseForSpares(FSAAPI_CONTEXT& c, std::uint32_t uid) {
    const auto config = qorIoConfig(c);
    const RirQorIoLogDevInfo* const drive = config ? logDevOfHandle(*config, uid) : nullptr;
    // An unreadable configuration or an unknown drive gives false, so the caller then reports its
    // original error.
    return drive && (drive->offline() || drive->record.raidType <= QORIO_RAID0);
}

} // namespace

CtReply run(FSAAPI_CONTEXT& c, const CtRow& row, Params params, std::span<const std::uint8_t> input, std::span<std::uint8_t> output,
            const char* caller) {
    const RirApiEntryExit trace(caller);
    // A row without refusedWith asks supported(0), which must be false or every such row would be
    // refused.
    if ((row.needs != 0 && !c.supported(row.needs)) || c.supported(row.refusedWith) || (row.feature != 0 && !c.feature(row.feature))) {
        throw RIR_STS_NOT_SUPPORTED;
    }

    CtReply reply;
    const RIR_STATUS sent = mayRefuse([&] { reply = CT_SendReceiveFIB(c, row.command, params, input, output); });
    // Returns before the result is judged, since a reply of zeros need not be in the row's success
    // list.
    if (sent == RIR_STS_BAD_PACKET && row.flags & maybeUnknown) return {};
    if (sent != RIR_STS_SUCCESS && row.flags & maybeUnknown) throw row.otherwise;
    must(sent);
    const std::uint32_t result = (row.flags & resultInWord4) != 0 && reply.w4 != 0 ? reply.w4 : reply.result;
    // Unused success places hold -1 in 64 bits, which no 32-bit result can equal. For ctDestroy,
    // CT_RES_DESTROYED passes here, CT_RES_LOCKED becomes RIR_STS_CONTAINER_LOCKED and anything
    // else RIR_STS_DESTROY_FAILED.
    if (std::ranges::none_of(row.success, [&](const CtRow::Success& good) { return good.result == result; })) {
        must(judge(result, row.outcomes, row.otherwise));
    }
    // Reached only after success; a command that throws leaves the cached partitions in place.
    if (row.flags & changesConfig) CT_InvalidateCache(c);
    return reply;
}

bool CT_GetContainer(FSAAPI_CONTEXT& c, std::uint32_t number, cttype& record, std::uint32_t& type) {
    const RirApiEntryExit trace("CT_GetContainer");
    record = {};
    const auto read = [&](std::uint32_t command, std::span<std::uint8_t> data) {
        return mayRefuse([&] { type = CT_SendReceiveFIB(c, command, {number}, {}, data).result; });
    };
    RIR_STATUS status = read(CT_GET_CONTAINER_INFO, bytesOf(record));
    // With the extended commands a refusal is taken to mean that there is no such drive. Otherwise
    // only RIR_STS_BAD_PACKET leads on to the old command, and a second one means no drive.
    if (status != RIR_STS_SUCCESS && c.feature(FEAT_EXTENDED_COMMANDS)) return false;
    if (status == RIR_STS_BAD_PACKET) {
        std::array<std::uint32_t, 177> older{};
        status = read(CT_GET_CONTAINER_INFO_OLD, bytesOf(older));
        if (status == RIR_STS_BAD_PACKET) return false;
        // The old record has 177 words in another order: entries, blocks, flags, 32 partition
        // words from 3, word4 at 35 and the last 141 from 36. It carries only the low word of the
        // block count.
        record.entries = older[0];
        record.blocks[0] = older[1];
        record.flags = older[2];
        record.word4 = older[35];
        std::copy_n(&older[3], 32, record.partition);
        std::copy_n(&older[36], 141, record.words133);
    }
    must(status);
    // A snapshot counts as existing even with no entries.
    return record.entries != 0 || isSnapshot(type);
}

bool CT_CheckConflicts(FSAAPI_CONTEXT& c, std::uint32_t number) {
    std::uint32_t exists = 0;
    attempt([&] { exists = run(c, ctExists, {number}).result; });
    return exists != 0;
}

std::uint64_t CT_GetContainerSize(FSAAPI_CONTEXT& c, std::uint32_t number) {
    cttype record;
    std::uint32_t type;
    if (!CT_GetContainer(c, number, record, type)) throw RIR_STS_CONTAINER_NOT_FOUND;
    // Widening before the shift keeps the upper word: blocks[1] = 1 and blocks[0] = 0 give
    // 4294967296 blocks.
    return blocksToBytes(std::uint64_t{record.blocks[1]} << 32 | record.blocks[0], smallBlock);
}

void CT_SetName(FSAAPI_CONTEXT& c, std::uint32_t number, std::string_view name) {
    // Shorter names are padded with zeros; one of 16 characters fills the field and has no
    // terminator, which CT_GetName allows for.
    std::array<char, 16> field{};
    name.copy(field.data(), field.size());
    run(c, ctWriteName, {number}, bytesOf(field));
}

std::string CT_GetName(FSAAPI_CONTEXT& c, std::uint32_t number) {
    std::array<char, 16> field{};
    run(c, ctReadName, {number}, {}, bytesOf(field));
    return {field.begin(), std::ranges::find(field, '\0')};
}

void CT_SetPowerManagement(FSAAPI_CONTEXT& c, std::uint32_t number, bool enabled, std::uint32_t standby, std::uint32_t off,
                           std::uint32_t verify) {
    const std::array<std::uint32_t, 112> settings{1, enabled, standby, off, verify};
    run(c, ctPowerManagement, {2, number}, bytesOf(settings));
}

void CT_AssignFailover(FSAAPI_CONTEXT& c, std::uint32_t target, std::uint32_t slice) {
    const auto [number, kind] = failoverTarget(c, target);
    run(c, ctAssignFailover, {number, slice, kind});
}

void CT_ClearFailover(FSAAPI_CONTEXT& c, std::uint32_t target, std::uint32_t slice) {
    // Must come before failoverTarget, which would take 100 for the number of a logical drive.
    if (target == missingSpares) return CT_DeletePPIBundle(c, slice);
    const auto [number, kind] = failoverTarget(c, target);
    run(c, ctClearFailover, {number, slice, kind});
}

FailoverData CT_GetFailover(FSAAPI_CONTEXT& c, std::uint32_t target) {
    const auto [number, kind] = failoverTarget(c, target);
    FailoverData spares{};
    const RIR_STATUS status = attempt([&] { run(c, ctGetFailover, {number, kind}, {}, bytesOf(spares)); });
    // A refusal for a drive that is offline or of a RAID type up to QORIO_RAID0 reads as an empty
    // list; for other drives it is thrown.
    if (status == RIR_STS_GET_FAILOVER_FAILED && hasNoUseForSpares(c, target)) return {};
    must(status);
    // The count comes from the firmware, so it is held to the array before callers use it as a
    // bound.
    spares.count = std::min<std::uint32_t>(spares.count, std::size(spares.slice));
    return spares;
}

unsigned CT_GetSliceFailoverCount(FSAAPI_CONTEXT& c, std::uint32_t slice) {
    struct Entry {
        std::uint32_t mark, word;
    };
    // 64 entries of 8 bytes make the 512 bytes read from block 2 of the slice.
    std::array<Entry, 64> entries{};
    if (!CT_ReadData(c, bytesOf(entries), slice, 2)) return 0;
    return unsigned(std::ranges::count_if(entries, [](const Entry& e) { return e.mark == 0x92755 || e.mark == 0x1FA11FA1; }));
}

void CT_QorIoPhyDevOp(FSAAPI_CONTEXT& c, std::uint8_t operation, std::vector<std::uint32_t>& slices, bool all) {
    struct {
        std::uint8_t version = 1, operation = 0;
        std::uint16_t reserved = 0;
        std::uint32_t count = 0;
        std::array<std::uint32_t, 256> slices{};
    } record;
    // 8 bytes of header and 256 slices of 4 bytes; padding or a new field would shift what the
    // firmware reads.
    static_assert(sizeof record == 1032);
    if (!all && slices.size() > record.slices.size()) throw RIR_STS_BAD_PARAMETER;
    record.operation = operation;
    record.count = all ? allDrives : std::uint32_t(slices.size());
    if (!all) std::ranges::copy(slices, record.slices.begin());

    // The same record serves as input and output, so count and slices below are the firmware's
    // answer, no longer the request.
    run(c, ctDeviceOperation, {}, bytesOf(std::as_const(record)), bytesOf(record));
    // The size of the caller's vector is the room for the answer, also for all drives: an empty
    // vector throws as soon as one slice comes back.
    if (record.count > std::min(slices.size(), record.slices.size())) throw RIR_STS_BUFFER_TOO_SMALL;
    slices.assign(record.slices.begin(), record.slices.begin() + record.count);
}

bool CT_GetDeviceCachePolicy(FSAAPI_CONTEXT& c, std::uint32_t device) {
    const std::uint32_t policy = run(c, ctGetDeviceCache, {device}).w3;
    if (policy > 2) throw RIR_STS_BAD_PACKET;
    // Policies 1 and 2 both count as on.
    return policy != 0;
}

void CT_UpdateTesselWriteCacheSettings(FSAAPI_CONTEXT& c, std::uint32_t number, std::uint32_t mode, std::uint32_t policy) {
    enum : std::uint32_t { switchOn = 8, switchOff = 9, setPolicy = 10 };
    // Any mode other than 1 and 3 switches on.
    const std::uint32_t operation = mode == 1 ? switchOff : mode == 3 ? setPolicy : switchOn;
    // Only switching off may address all drives at once, and setting a policy needs a real one.
    if (number == allDrives && operation != switchOff) throw RIR_STS_NOT_SUPPORTED;
    if (operation == setPolicy && policy == 0xFFFFFFFF) throw RIR_STS_NOT_SUPPORTED;
    run(c, ctPoolWriteCache, {operation, number, policy});
}

std::vector<std::uint32_t> CT_GetTesselContainerList(FSAAPI_CONTEXT& c, std::uint32_t capacity) {
    std::vector<std::uint32_t> list(capacity);
    run(c, ctPoolList, {13}, {}, listBytes(list));
    // A zero ends the list, so it needs a place of its own: with a capacity of 512, up to 511
    // drives fit and 512 throw.
    const auto end = std::ranges::find(list, 0u);
    if (end == list.end()) throw RIR_STS_TESSEL_LIST_TOO_LONG;
    list.erase(end, list.end());
    return list;
}

void CT_UpdateEvents(FSAAPI_CONTEXT& c) {
    if (c.mode != RIR_ACC_READ_WRITE && c.mode != RIR_ACC_LL_READ_WRITE) return;
    if (c.announced) return;
    run(c, ctOpenReadWrite);
    // Set only after the command succeeded, so a failed announcement is tried again on the next
    // call.
    c.announced = true;
}

void CT_ReleaseIo(FSAAPI_CONTEXT& c) {
    // Both results are successes to run, so the one that reports a change has to be picked out
    // here.
    if (run(c, ctReleaseIo).result == CT_RES_RELEASED_AND_CHANGED) CT_InvalidateCache(c);
}

void CT_GetMiscStatus(FSAAPI_CONTEXT& c, MiscAdapterStatus& status) {
    status = {};
    if (c.feature(FEAT_EXTENDED_COMMANDS)) {
        run(c, ctMiscStatus, {}, {}, bytesOf(status));
        return;
    }
    // The older status lacks 8 bytes in the middle: bytes 0 to 11 keep their place, 12 to 39 move
    // to 20 to 47, and the gap stays zero from the reset above.
    std::array<std::uint8_t, 40> older{};
    run(c, ctMiscStatus, {}, {}, older);
    const std::span<std::uint8_t> target = bytesOf(status);
    std::copy_n(older.begin(), 12, target.begin());
    std::copy_n(older.begin() + 12, 28, target.begin() + 20);
}

void CT_ClearControllerNvsRam(FSAAPI_CONTEXT& c) { CT_SendReceiveFIB(c, 10, {}, {}, {}, VM_SasNvsramAccess); }

void CT_AlarmCmdIn(FSAAPI_CONTEXT& c, std::uint32_t command, const _ALARM_INFO& info) {
    run(c,
        {command,
         {alarmDone},
         RIR_STS_GENERAL_FAILURE,
         {{alarmBadValue, RIR_STS_BAD_PARAMETER}, {alarmDisabled, RIR_STS_ALARM_DISABLED}, {alarmAbsent, RIR_STS_ALARM_NOT_SUPPORTED}}},
        {1}, bytesOf(info));
}

// Unlike CT_AlarmCmdIn, this has no entry for alarmDisabled, which therefore comes out as
// RIR_STS_GENERAL_FAILURE.
void CT_AlarmCmdOut(FSAAPI_CONTEXT& c, std::uint32_t command, _ALARM_INFO& info) {
    run(c,
        {command,
         {alarmDone},
         RIR_STS_GENERAL_FAILURE,
         {{alarmBadValue, RIR_STS_BAD_PARAMETER}, {alarmAbsent, RIR_STS_ALARM_NOT_SUPPORTED}}},
        {1}, {}, bytesOf(info));
}

void ownCommand(FSAAPI_CONTEXT& c, std::uint32_t number, std::uint32_t subject, std::span<const std::uint8_t> input,
                std::span<std::uint8_t> output) {
    if (!c.info.ownInterface) throw RIR_STS_NOT_SUPPORTED;
    const std::uint32_t result = CT_SendReceiveFIB(c, CT_OWN, {number, subject, std::uint32_t(input.size())}, input, output).result;
    // Zero is a failure here; results other than zero and CT_RES_OK are translated by rirStatus.
    must(judge(result, {{CT_RES_OK, RIR_STS_SUCCESS}, {0, RIR_STS_GENERAL_FAILURE}}, rirStatus(result)));
}

void CT_InvalidateCache(FSAAPI_CONTEXT& c) {
    // The list is dropped and the change counter moved on under one lock, so whoever holds it sees
    // both or neither.
    std::lock_guard lock(c.partitions.mutex);
    c.partitions.list = nullptr;
    ++c.partitions.changes;
}

void awaitShown(FSAAPI_CONTEXT& c, const std::function<bool()>& isShown) {
    // The status of attempt is dropped, so callers are not told whether the change was seen. The
    // first look may use the cached list; each look that misses clears it, or the next would see
    // the same old data.
    attempt([&] {
        pollUntil(5000, 1000, [&] {
            if (isShown()) return true;
            CT_InvalidateCache(c);
            return false;
        });
    });
}
