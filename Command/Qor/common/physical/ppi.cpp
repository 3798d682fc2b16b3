// The PPI table is read anew for each question: they are rare, and a drive may go or come back at any time.
#include "Command/Qor/common/physical/ppi.h"

#include <algorithm>

#include "Command/Qor/common/link/commands.h"
#include "Command/Qor/common/link/entry.h"
#include "Command/Qor/common/physical/scsi.h"

namespace {
using Entries = std::vector<RIR_PPI_ENTRY>;

// The answer is a count and then the entries. Only of a controller with the own interface do we know that it answers so.
Entries readTable(FSAAPI_CONTEXT& c) {
    constexpr std::size_t mostEntries = 1024, entriesAt = sizeof(std::uint32_t);
    if (!c.info.ownInterface) return {};
    std::vector<std::uint8_t> reply(entriesAt + mostEntries * sizeof(RIR_PPI_ENTRY));
    run(c, ctPpiEntries, {}, {}, reply);
    Entries table(std::min<std::size_t>(take<std::uint32_t>(reply), mostEntries));
    for (std::size_t i = 0; i < table.size(); ++i) table[i] = take<RIR_PPI_ENTRY>(reply, entriesAt + i * sizeof(RIR_PPI_ENTRY));
    return table;
}

bool answers(FSAAPI_CONTEXT& c, std::uint32_t cookie) {
    RIR_STORAGE_DEVICE device;
    SCSI_GetStandardID(c, device, cookie);
    RIR_STORAGE_DEVICE_INFO info;
    return RirGetStorageDeviceInfo(c.asHandle(), 0, &device, &info) == RIR_STS_SUCCESS;
}

// Leaves one entry for each drive that really cannot be found.
void CT_SortMissingDrives(FSAAPI_CONTEXT& c, Entries& drives) {
    std::ranges::stable_sort(drives, {}, &RIR_PPI_ENTRY::cookie);
    drives.erase(std::ranges::unique(drives, {}, &RIR_PPI_ENTRY::cookie).begin(), drives.end());
    std::erase_if(drives, [&](const RIR_PPI_ENTRY& entry) { return entry.cookie == RIR_PPI_ENTRY::noDevice || answers(c, entry.cookie); });
}
} // namespace

std::vector<RIR_PPI_ENTRY> CT_GetMissingPPITableEntries(FSAAPI_CONTEXT& c) {
    Entries entries = readTable(c);
    std::erase_if(entries, [](const RIR_PPI_ENTRY& entry) { return (entry.flags & RIR_PPI_ENTRY::missing) == 0; });
    return entries;
}

std::vector<RIR_PPI_ENTRY> CT_GetMissingDiskList(FSAAPI_CONTEXT& c) {
    const Entries missing = CT_GetMissingPPITableEntries(c);
    Entries drives;
    for (std::size_t i = 0; i < missing.size();) {
        const RIR_PPI_ENTRY& entry = missing[i];
        const bool isDrive = entry.groupSize != 0 && (entry.type() == RIR_PPI_ENTRY::member || entry.type() == RIR_PPI_ENTRY::hotSpare);
        if (isDrive) drives.push_back(entry);
        i += isDrive || entry.groupSize == 0 ? 1 : entry.groupSize; // any other group is passed over whole
    }
    CT_SortMissingDrives(c, drives);
    return drives;
}

std::optional<std::uint32_t> CT_GetMemberCookie(FSAAPI_CONTEXT& c, std::uint32_t arrayPuid, std::size_t position) {
    const Entries table = readTable(c);
    const auto head = std::ranges::find(table, arrayPuid, &RIR_PPI_ENTRY::puid);
    if (head == table.end() || 1 + position >= std::min<std::size_t>(head->groupSize, std::size_t(table.end() - head))) return std::nullopt;
    const std::uint32_t cookie = head[std::ptrdiff_t(1 + position)].cookie;
    return cookie == RIR_PPI_ENTRY::noDevice ? std::nullopt : std::optional(cookie);
}
