// An open controller: what the library knows of it, and what goes on at it.
#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "Command/Qor/common/link/events.h"
#include "Command/Qor/common/link/wire.h"
#include "Command/Qor/common/rir_types.h"
#include "storlib/os/faos.h"
#include "storlib/os/rir_base.h"

struct CtLists;
struct RirQorIoAdapterConfig;
struct RIR_PARTITION_CACHE;
class RIR_BLINK_MANAGER;

inline constexpr std::uint32_t ordinaryChannel = 1; // the mode of a bus whose drives can be used for logical drives

// What the controller says of itself.
struct ControllerFacts {
    RIR_GENERAL_INFO2 info{};
    std::array<std::uint32_t, 2> adapterSerial{}; // as the adapter information gives it: not always the one in `info`
    std::uint32_t refusedFeatures = 0;            // announced, and refused when the controller was opened; a refresh leaves them out too
    bool jbod = false;                            // the driver shows single drives
    std::uint32_t scsiMethod = 0;
    std::uint32_t mostPartitions = 0;            // room in the controller's partition table, its first entry included, which is never used
    std::array<std::uint32_t, 10> channelMode{}; // of each bus; 0 for none
    Raid6Options raid6{};
};

// An immutable value that is replaced whole; readers keep the one they took.
template <class T>
class Snapshot {
public:
    std::shared_ptr<const T> get() const {
        std::lock_guard lock(mutex_);
        return value_;
    }
    void set(std::shared_ptr<const T> value) {
        std::lock_guard lock(mutex_);
        value_.swap(value);
    }

private:
    mutable std::mutex mutex_;
    std::shared_ptr<const T> value_;
};

// A list that was read together with a configuration snapshot, and belongs to it.
template <class T>
struct ListOfConfig {
    std::shared_ptr<const RirQorIoAdapterConfig> config;
    std::vector<T> entries;
};

// The sorted list of what lies on the drives, until the configuration changes.
struct KeptPartitions {
    std::mutex mutex;
    std::shared_ptr<const RIR_PARTITION_CACHE> list;
    std::uint32_t changes = 0; // a list that was begun before a change and finished after it is not kept
};

// What was last told of each logical drive, by its handle.
struct KeptContainers {
    std::mutex mutex;
    std::map<std::uint32_t, RIR_CONTAINER_INFO_EXTND> records;
};

// The log of older firmware: a ring of `lines` entries, the oldest of which is `start`.
struct LogRing {
    std::uint32_t lines = 100;
    std::uint32_t start = 0;
};

struct FSAAPI_CONTEXT : std::enable_shared_from_this<FSAAPI_CONTEXT>, ControllerFacts {
    explicit FSAAPI_CONTEXT(RIR_ACCESS access, const std::string& mutexName = {}) : mode(access), mutex(mutexName) {}

    RIR_ACCESS mode;
    std::uint32_t handle = 0;
    std::uint32_t callerBuild = 0;
    FAUX_COMM_CONTEXT channel;
    CMutexHandle mutex; // the adapter mutex: an entry holds it for its whole body (entry.h)
    std::atomic<bool> paused = false;
    std::atomic<bool> announced = false; // the firmware knows that a client may write

    Snapshot<ControllerFacts> asOpened;               // what further handles take over; nothing when the driver failed to read some of it
    Snapshot<std::vector<std::uint8_t>> connectorMap; // read by the first who asks for it after a refresh
    QORIO_DYN_ADAP_PROPS_INTERFACE_TYPE properties{};
    LogRing logRing;

    // Its drives, as they were when somebody last looked.
    Snapshot<CtLists> lists;
    Snapshot<RirQorIoAdapterConfig> config;
    Snapshot<RirQorIoAdapterConfig> devicesOfSlices; // where the older command set tells no snapshot
    Snapshot<ListOfConfig<HostDisk>> hostDisks;
    KeptContainers containers;
    Snapshot<ListOfConfig<Partition>> partitionTable;
    KeptPartitions partitions;

    AifState events;
    CTaskCallbackManager taskFollowers;
    std::shared_ptr<RIR_BLINK_MANAGER> blinking; // from the opening on

    // A word of `info` that other threads, which hold no adapter mutex, read while a refresh stores it.
    static std::atomic_ref<std::uint32_t> shared(const std::uint32_t& word) { return std::atomic_ref(const_cast<std::uint32_t&>(word)); }

    // Tests of the three option words; true when one of the bits is set.
    bool option(std::uint32_t bit) const { return (shared(info.adapterOptions) & bit) != 0; }
    bool feature(std::uint32_t bit) const { return (shared(info.rirSupportedOptions) & bit) != 0; }
    bool supported(std::uint32_t bit) const { return (shared(info.rirSupportedOptions2) & bit) != 0; }
    std::uint32_t serial() const { return info.serialNumber[0]; }
    bool writable() const { return mode == RIR_ACC_READ_WRITE || mode == RIR_ACC_LL_READ_WRITE || mode == RIR_ACC_UTILITY; }
    void* asHandle() const { return reinterpret_cast<void*>(std::uintptr_t{handle}); } // for calls of public entries
};
