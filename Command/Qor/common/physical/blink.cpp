// A drive blinks because it is read from: three small reads a second at places all over it.
#include "Command/Qor/common/physical/blink.h"

#include <algorithm>
#include <array>
#include <random>
#include <system_error>

#include "Command/Qor/common/link/commands.h"
#include "Command/Qor/common/link/entry.h"
#include "Command/Qor/common/physical/partitiontable.h"
#include "Command/Qor/common/physical/scsi.h"

void RIR_BLINK_MANAGER::BlinkDrive(FSAAPI_CONTEXT& c, const RIR_STORAGE_DEVICE& device, std::uint32_t seconds) {
    RIR_STORAGE_DEVICE_INFO info;
    must(RirGetStorageDeviceInfo(c.asHandle(), 0, &device, &info));

    std::lock_guard lock(mutex_);
    entries_.remove_if([](const Entry& entry) { return entry.ended; });
    if (Entry* known = LocateDeviceEntry(device)) {
        known->seconds = seconds;
        return;
    }
    if (seconds == 0) return;
    if (closed_) throw RIR_STS_INVALID_HANDLE;
    Entry& entry = entries_.emplace_front(device, seconds);
    try {
        entry.worker = std::jthread([this, &c, &entry](const std::stop_token& stop) { FAB_WorkerRoutine(stop, c, entry); });
    } catch (const std::system_error&) {
        entries_.pop_front();
        throw RIR_STS_UX_THREAD_CREATE;
    }
}

bool RIR_BLINK_MANAGER::IsDriveBlinking(const RIR_STORAGE_DEVICE& device) {
    std::lock_guard lock(mutex_);
    return LocateDeviceEntry(device) != nullptr;
}

void RIR_BLINK_MANAGER::Close() {
    std::list<Entry> last; // its threads end and are joined without the mutex, which they need for that
    std::lock_guard lock(mutex_);
    closed_ = true;
    last.swap(entries_);
}

RIR_BLINK_MANAGER::Entry* RIR_BLINK_MANAGER::LocateDeviceEntry(const RIR_STORAGE_DEVICE& device) {
    const auto entry =
        std::ranges::find_if(entries_, [&](const Entry& known) { return !known.ended && sameAddress(known.device, device); });
    return entry == entries_.end() ? nullptr : &*entry;
}

void RIR_BLINK_MANAGER::FAB_WorkerRoutine(const std::stop_token& stop, FSAAPI_CONTEXT& c, Entry& entry) {
    const auto secondPassed = [&] {
        std::lock_guard lock(mutex_);
        if (entry.seconds == 0) return false;
        if (entry.seconds != untilStopped) --entry.seconds;
        return true;
    };
    guarded([&] {
        const std::uint32_t handle = SCSI_GetInternalID(c, entry.device);
        const std::uint32_t slice = CT_GetSliceFromDriveHandle(c, handle);
        std::array<std::uint32_t, 6> capacity{};
        SCSI_sendfib(c, handle, GetDeviceCapacity, bytesOf(capacity));
        if (capacity[0] == 0) return;
        std::minstd_rand random;
        do {
            for (int i = 0; i < 3 && !stop.stop_requested(); ++i) {
                faos_Sleep(333);
                std::array<std::uint8_t, 512> data;
                attempt([&] { CT_ReadData(c, data, slice, std::uint32_t(random() % capacity[0])); });
            }
        } while (!stop.stop_requested() && secondPassed());
    });
    std::lock_guard lock(mutex_);
    entry.ended = true;
}
