// Makes the activity light of a drive flicker, so that it can be found in its rack.
#pragma once

#include <cstdint>
#include <list>
#include <mutex>
#include <thread>

#include "storlib/os/rir_base.h"

struct FSAAPI_CONTEXT;

// The drives that blink at one controller, with a thread for each.
class RIR_BLINK_MANAGER {
public:
    static constexpr std::uint32_t untilStopped = 0xFFFFFFFF;

    // Starts, changes or, with 0 seconds, stops the blinking; throws when there is no such drive.
    void BlinkDrive(FSAAPI_CONTEXT& c, const RIR_STORAGE_DEVICE& device, std::uint32_t seconds);
    bool IsDriveBlinking(const RIR_STORAGE_DEVICE& device);
    // Ends all blinking for good and returns when no thread uses the controller any more.
    void Close();

private:
    struct Entry {
        RIR_STORAGE_DEVICE device;
        std::uint32_t seconds = 0; // that remain
        bool ended = false;
        std::jthread worker{};
    };
    Entry* LocateDeviceEntry(const RIR_STORAGE_DEVICE& device); // under the mutex
    void FAB_WorkerRoutine(const std::stop_token& stop, FSAAPI_CONTEXT& c, Entry& entry);

    std::mutex mutex_;
    std::list<Entry> entries_;
    bool closed_ = false;
};
