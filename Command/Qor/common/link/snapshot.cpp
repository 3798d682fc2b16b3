// The configuration snapshot: all physical devices and logical drives of a controller with the newer configuration command set.
#include "Command/Qor/common/link/snapshot.h"

#include <algorithm>
#include <utility>

#include "Command/Qor/common/link/address.h"
#include "Command/Qor/common/link/commands.h"
#include "Command/Qor/common/link/entry.h"
#include "Command/Qor/common/link/lists.h"

namespace {

// Builds the snapshot in two halves: physical devices first, then logical drives, whose segments
// point into the finished device vector by index. Each read from the controller runs as a step of
// `Steps`, so one failure does not end the refresh, and what could not be read is filled in from
// the snapshot before. `GetQorIoConfig` then publishes the result through `c.config`, while
// readers keep the old one alive by their shared pointer. The two refreshes of a single device go
// through `replace`, which changes a copy and publishes that.
constexpr std::uint32_t none = 0xFFFFFFFF;
constexpr std::size_t mostDevices = 1024;

constexpr CtRow ctPhyDevList = qorIoRow(CT_GET_PHYDEV_LIST);
// A bad argument becomes RIR_STS_DEVICE_NOT_FOUND, which `Steps` counts as gone, so the device is
// dropped. A refusal counts as unread, and the known record stays.
constexpr CtRow ctPhyDevInfo{CT_GET_PHYDEV_INFO,
                             {CT_RES_OK, 282},
                             RIR_STS_BAD_PACKET,
                             {{CT_RES_BAD_ARGUMENT, RIR_STS_DEVICE_NOT_FOUND}, {CT_RES_REFUSED, RIR_STS_GENERAL_FAILURE}},
                             resultInWord4};
constexpr CtRow ctSegments = qorIoRow(CT_GET_LOGDEV_SEGMENT64_LIST);

enum class Outcome { done, gone, unread };

// Runs one step of many: a failure is remembered and the rest goes on. One of the driver outweighs those that follow.
class Steps {
public:
    template <class Step>
    Outcome run(Step&& step) {
        const RIR_STATUS status = attempt(step);
        if (status == RIR_STS_SUCCESS) return Outcome::done;
        // Once RIR_STS_UX_IOCTL_FAILED is stored, later failures leave it in place. A device that
        // is gone is recorded here too, but not in `unread_`.
        if (last_ != RIR_STS_UX_IOCTL_FAILED) last_ = status;
        if (status == RIR_STS_DEVICE_NOT_FOUND) return Outcome::gone;
        unread_ = status;
        return Outcome::unread;
    }
    RIR_STATUS last() const { return last_; }
    // Taking it also clears it, so that failures of the physical half are not reported again for
    // the logical half.
    RIR_STATUS takeUnread() { return std::exchange(unread_, RIR_STS_SUCCESS); } // a failure for something that is still there

private:
    RIR_STATUS last_ = RIR_STS_SUCCESS, unread_ = RIR_STS_SUCCESS;
};

template <class Info>
int indexOf(const std::vector<Info>& list, auto&& isIt) {
    const auto found = std::ranges::find_if(list, isIt);
    return found == list.end() ? -1 : int(found - list.begin());
}

void readPhyDevs(FSAAPI_CONTEXT& c, const RirQorIoAdapterConfig& known, RirQorIoAdapterConfig& config, Steps& steps) {
    // Word 0 is the count and the handles follow, so 1024 devices need 1025 words.
    std::vector<std::uint32_t> list(1 + mostDevices);
    if (steps.run([&] { run(c, ctPhyDevList, {}, {}, listBytes(list)); }) != Outcome::done) {
        // Without the list nobody can tell which devices went away, so all known ones stay and all
        // their handles count as unread.
        config.listStatus = steps.last();
        config.phyDevs = known.phyDevs;
        config.lacksDrives = known.phyDevs.empty();
        for (const auto& drive : known.phyDevs) config.unreadHandles.push_back(drive.record.handle);
        return;
    }
    // The count comes from the firmware; a larger one would lead past the end of `list`.
    const std::size_t count = std::min<std::size_t>(list[0], mostDevices);
    for (std::size_t i = 1; i <= count; ++i) {
        // A handle that is listed twice gives one entry.
        if (config.RirGetPhyDevFromHandle(list[i])) continue;
        // The entry is added after `readPhyDev` has returned, so a failed read leaves none behind.
        // Both done and gone need nothing more.
        if (steps.run([&] { config.phyDevs.push_back({readPhyDev(c, list[i])}); }) != Outcome::unread) continue;
        config.unreadHandles.push_back(list[i]);
        const auto* last = known.RirGetPhyDevFromHandle(list[i]);
        if (last) config.phyDevs.push_back(*last);
        config.lacksDrives |= !last;
    }
}

// The index holds for `config` alone. Old segments must therefore pass through here again, as a
// drive may have another place in the new vector.
RirQorIoSegmentInfo onDrive(const RirQorIoAdapterConfig& config, const QORIO_SEGMENT64_INFO_S& segment) {
    return {segment, indexOf(config.phyDevs, [&](const auto& drive) { return drive.record.handle == segment.hPhyDev; })};
}

// When `readSegments` throws, the list is already empty, and the caller can fill in known segments
// without mixing old and new.
void attachSegments(FSAAPI_CONTEXT& c, const RirQorIoAdapterConfig& config, RirQorIoLogDevInfo& device) {
    device.segments.clear();
    for (const auto& segment : readSegments(c, device.record)) device.segments.push_back(onDrive(config, segment));
}

// Those of the online list. False when one was not found: it may just have gone offline.
bool readOnline(FSAAPI_CONTEXT& c, const RirQorIoAdapterConfig& known, RirQorIoAdapterConfig& config, Steps& steps) {
    bool allFound = true;
    const auto read = [&](auto&& step) { // true: what was known counts on
        const Outcome outcome = steps.run(step);
        if (outcome == Outcome::gone) allFound = false;
        return outcome == Outcome::unread;
    };
    auto& devices = config.logDevs;
    // A second try starts afresh, else it would add each drive twice.
    devices.clear();
    for (const std::uint32_t number : ctLists(c)->online) {
        const auto readOne = [&] {
            QORIO_LOGDEV_INFO_S record = readLogDev(c, number);
            if (record.containerNum == none && record.hLogDev != none) record.containerNum = number; // a leg's record need not tell it
            devices.push_back({.record = record, .segments = {}});
        };
        // Goes on to the fallback for unread drives alone; one that is gone must not come back
        // from the old snapshot.
        if (!read(readOne)) continue;
        const auto* last = logDevOfNumber(known, number);
        if (last) devices.push_back({.record = last->record, .segments = {}});
        (last ? config.hasOldRecords : config.lacksDrives) = true;
    }
    // Needs all records first, since a leg may stand before its parent in the online list. The
    // indices stay right because later code only appends.
    for (auto& leg : devices) {
        if (leg.topLevel()) continue;
        leg.parent = indexOf(devices, [&](const auto& top) { return top.topLevel() && top.record.hLogDev == leg.record.hParentLogDev; });
    }
    for (const bool topLevel : {true, false}) {
        for (auto& device : devices) {
            if (device.topLevel() != topLevel || !read([&] { attachSegments(c, config, device); })) continue;
            // Looks up by handle, not number, so that a new drive with a reused number does not
            // inherit the segments of an old one.
            if (const auto* last = logDevOfHandle(known, device.record.hLogDev))
                for (const auto& segment : last->segments) device.segments.push_back(onDrive(config, segment.record));
        }
    }
    return allFound;
}

void readLogDevs(FSAAPI_CONTEXT& c, const RirQorIoAdapterConfig& known, RirQorIoAdapterConfig& config, Steps& steps) {
    // Must be asked before the update below, which may be what fills the lists.
    const bool areListsKnown = c.lists.get() != nullptr;
    // A drive that is gone calls for new lists and one more pass. After the second pass the result
    // stands, even if another has vanished.
    for (int tries = 0; tries < 2; ++tries) {
        if (steps.run([&] { must(CT_UpdateContainerLists(c)); }) != Outcome::done) config.listStatus = steps.last();
        if (readOnline(c, known, config, steps)) break;
    }
    const auto lists = ctLists(c);
    // A failure to read the offline records matters here as well. Drives are lacking if there were
    // no earlier lists to fall back on, or if an offline record has no handle; such records are
    // left out below.
    const bool isUnread = steps.run([&] { must(lists->unread); }) != Outcome::done || config.listStatus != RIR_STS_SUCCESS;
    if (isUnread && (!areListsKnown || std::ranges::count(lists->offlineRecords, none, &QORIO_LOGDEV_INFO_S::hLogDev) != 0))
        config.lacksDrives = true;
    for (const auto& record : lists->offlineRecords) {
        if (record.hLogDev != none) config.logDevs.push_back({.record = record, .segments = {}});
    }
}

// Puts a changed copy of the snapshot in its place; `change` gets the copy.
template <class Change>
RIR_STATUS replace(FSAAPI_CONTEXT& c, Change&& change) {
    if (!c.supported(SUPP_NEWER_COMMANDS)) return RIR_STS_NOT_SUPPORTED;
    return attempt([&] {
        // A throw from `change` skips `set`, so the present snapshot stays whole.
        auto config = std::make_shared<RirQorIoAdapterConfig>(*qorIoConfig(c));
        change(*config);
        c.config.set(std::move(config));
    });
}

} // namespace

// Callers walk the devices by their addresses: one with the address of another would lead them in a circle.
QORIO_PHYDEV_INFO_S readPhyDev(FSAAPI_CONTEXT& c, std::uint32_t handle) {
    QORIO_PHYDEV_INFO_S record{};
    run(c, ctPhyDevInfo, {handle}, {}, bytesOf(record));
    // Thrown as not found, this makes a refresh drop the device instead of taking its old record.
    if (record.handle != handle || RirApiGetDevtFromBLT(c, record.bus, record.target, record.lun & 0xFF) != handle)
        throw RIR_STS_DEVICE_NOT_FOUND;
    return record;
}

const RirQorIoPhyDevInfo* RirQorIoAdapterConfig::RirGetPhyDevFromHandle(std::uint32_t handle) const {
    const int index = indexOf(phyDevs, [&](const auto& drive) { return drive.record.handle == handle; });
    return index < 0 ? nullptr : &phyDevs[index];
}

std::shared_ptr<const RirQorIoAdapterConfig> qorIoConfig(FSAAPI_CONTEXT& c) {
    // The status of the build is dropped here; callers find the failures in the snapshot's own
    // fields.
    if (auto config = c.config.get()) return config;
    GetQorIoConfig(c);
    return c.config.get();
}

RIR_STATUS GetQorIoConfig(FSAAPI_CONTEXT& c) {
    const RirApiEntryExit trace("GetQorIoConfig");
    if (!c.supported(SUPP_NEWER_COMMANDS)) return RIR_STS_NOT_SUPPORTED;
    // Keeps the old snapshot alive while `known` refers to it, even if another thread replaces it
    // meanwhile.
    const auto last = c.config.get();
    static const RirQorIoAdapterConfig nothing;
    const RirQorIoAdapterConfig& known = last ? *last : nothing;
    auto config = std::make_shared<RirQorIoAdapterConfig>();
    Steps steps;
    readPhyDevs(c, known, *config, steps);
    config->unreadPhyDevs = steps.takeUnread();
    readLogDevs(c, known, *config, steps);
    config->unreadLogDevs = steps.takeUnread();
    // Published even after failures, with the gaps marked in its fields.
    c.config.set(std::move(config));
    return steps.last();
}

RIR_STATUS GetSinglePhyDevConfig(FSAAPI_CONTEXT& c, std::uint32_t handle, std::uint32_t position) {
    return replace(c, [&](RirQorIoAdapterConfig& config) {
        const QORIO_PHYDEV_INFO_S record = readPhyDev(c, handle);
        // Position 1 is `phyDevs[0]`. With 0 or one past the end the device is still read, but the
        // copy stays as it was.
        if (position >= 1 && position <= config.phyDevs.size()) config.phyDevs[position - 1].record = record;
    });
}

RIR_STATUS GetSingleLogDevConfig(FSAAPI_CONTEXT& c, std::uint32_t handle, std::uint32_t position) {
    return replace(c, [&](RirQorIoAdapterConfig& config) {
        const QORIO_LOGDEV_INFO_S record = readLogDev(c, handle);
        if (position < 1 || position > config.logDevs.size()) return;
        RirQorIoLogDevInfo& device = config.logDevs[position - 1];
        device.record = record;
        // If this throws, the new record is not published either, so record and segments stay a
        // pair.
        attachSegments(c, config, device);
    });
}

std::vector<QORIO_SEGMENT64_INFO_S> readSegments(FSAAPI_CONTEXT& c, const QORIO_LOGDEV_INFO_S& record) {
    const std::size_t most = std::min<std::size_t>(record.numChildren, mostMembers);
    constexpr std::size_t head = 8, size = sizeof(QORIO_SEGMENT64_INFO_S);
    // The count is at byte 4 and the records start at byte 8. Three children need 8 + 3 * 32 = 104
    // bytes, and the second record starts at byte 40.
    std::vector<std::uint8_t> reply(head + most * size);
    run(c, ctSegments, {record.hLogDev, 0, CT_RES_OK}, {}, reply);
    // The firmware may count more segments than the reply has room for.
    const std::size_t count = std::min<std::size_t>(take<std::uint32_t>(reply, 4), most);
    std::vector<QORIO_SEGMENT64_INFO_S> segments;
    for (std::size_t i = 0; i < count; ++i) segments.push_back(take<QORIO_SEGMENT64_INFO_S>(reply, head + i * size));
    return segments;
}

const RirQorIoLogDevInfo* logDevOfNumber(const RirQorIoAdapterConfig& config, std::uint32_t number) {
    for (const bool topLevel : {true, false}) {
        for (const RirQorIoLogDevInfo& device : config.logDevs) {
            if (device.topLevel() == topLevel && device.record.containerNum == number) return &device;
        }
    }
    return nullptr;
}

const RirQorIoLogDevInfo* logDevOfHandle(const RirQorIoAdapterConfig& config, std::uint32_t handle) {
    // Neither value names a drive, and a search could otherwise hit a record without a handle.
    if (handle == 0 || handle == none) return nullptr;
    const auto device = std::ranges::find(config.logDevs, handle, [](const RirQorIoLogDevInfo& one) { return one.record.hLogDev; });
    return device != config.logDevs.end() ? &*device : nullptr;
}

std::uint32_t CT_FindCtrNumFromHandle(FSAAPI_CONTEXT& c, std::uint32_t handle) {
    // The shared pointer must outlive `drive`, which points into the snapshot.
    const auto config = qorIoConfig(c);
    const RirQorIoLogDevInfo* drive = config ? logDevOfHandle(*config, handle) : nullptr;
    return drive ? drive->record.containerNum : none;
}
