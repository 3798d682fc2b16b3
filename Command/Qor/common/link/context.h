// What the library keeps for each open controller, and the functions on it that have no header of their own.
#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <span>
#include <string>
#include <type_traits>
#include <typeindex>
#include <vector>

#include "Command/Qor/common/link/wire.h"
#include "Command/Qor/common/rir_types.h"
#include "storlib/os/faos.h"
#include "storlib/os/rir_base.h"

inline constexpr std::uint32_t ordinaryChannel = 1; // the mode of a bus whose drives can be used for logical drives

// What the controller says of itself.
struct ControllerFacts {
    RIR_GENERAL_INFO2 info{};
    std::array<std::uint32_t, 2> adapterSerial{}; // as the adapter information gives it: not always the one in `info`
    std::uint32_t refusedOptions = 0;             // adapter options and supplement features that the firmware announced and then
    std::uint32_t refusedFeatures = 0;            // refused when the controller was opened; a refresh clears them again
    bool jbod = false;                            // the driver shows single drives
    std::uint32_t scsiMethod = 0;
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

struct FSAAPI_CONTEXT : std::enable_shared_from_this<FSAAPI_CONTEXT>, ControllerFacts {
    explicit FSAAPI_CONTEXT(RIR_ACCESS access, const std::string& mutexName = {}) : mode(access), mutex(mutexName) {}

    RIR_ACCESS mode;
    std::uint32_t handle = 0;
    std::uint32_t callerBuild = 0;
    FAUX_COMM_CONTEXT channel;
    CMutexHandle mutex; // the adapter mutex: an entry holds it for its whole body (entry.h)
    std::atomic<bool> paused = false;

    Snapshot<ControllerFacts> asOpened; // what further handles take over; nothing when the driver failed to read some of it
    std::vector<std::uint8_t> connectorMap;
    QORIO_DYN_ADAP_PROPS_INTERFACE_TYPE properties{};

    // A word of `info` that other threads, which hold no adapter mutex, read while a refresh stores it.
    static std::atomic_ref<std::uint32_t> shared(const std::uint32_t& word) { return std::atomic_ref(const_cast<std::uint32_t&>(word)); }

    // Tests of the three option words; true when one of the bits is set.
    bool option(std::uint32_t bit) const { return (shared(info.adapterOptions) & bit) != 0; }
    bool feature(std::uint32_t bit) const { return (shared(info.rirSupportedOptions) & bit) != 0; }
    bool supported(std::uint32_t bit) const { return (shared(info.rirSupportedOptions2) & bit) != 0; }
    std::uint32_t serial() const { return info.serialNumber[0]; }
    bool writable() const { return mode == RIR_ACC_READ_WRITE || mode == RIR_ACC_LL_READ_WRITE || mode == RIR_ACC_UTILITY; }
    void* asHandle() const { return reinterpret_cast<void*>(std::uintptr_t{handle}); } // for calls of public entries

    // The state that a source file keeps here: a struct of its own, made at the first call and gone with the context. Its
    // constructor must not ask for another part. What several threads use needs a lock inside.
    template <class T>
    T& part() const {
        std::lock_guard lock(partsMutex_);
        auto& found = parts_[typeid(T)];
        if (!found) found = std::make_shared<T>();
        return *static_cast<T*>(found.get());
    }

private:
    mutable std::mutex partsMutex_;
    mutable std::map<std::type_index, std::shared_ptr<void>> parts_;
};

// ---- FIBs (fib.cpp) ----

// Sends a FIB and receives the answer in its place; throws RIR_STS_UX_IOCTL_FAILED.
void RirInternalSendReceiveFib(FSAAPI_CONTEXT& c, _FIB& fib, std::uint32_t size = fibSize);
// Sends data that no FIB holds in pieces, and returns how many bytes of the answer `reply` got.
std::uint32_t RirInternalSendReceiveFibWithLargeTransfer(FSAAPI_CONTEXT& c, std::uint32_t command, std::span<const std::uint8_t> data,
                                                         std::span<std::uint8_t> reply = {});
// Turns the FIB trace on or off and writes a separator with the label and the number of FIBs traced so far.
void SetFibDebug(bool on, const char* label);
std::uint32_t RirInternalComputeCrc32(std::span<const std::uint8_t> bytes, std::uint32_t start = 0);

// ---- Opening (open.cpp, init.cpp) ----

bool RirIsAdapterPaused(FSAAPI_CONTEXT& c);
RIR_STATUS RirParseAdapterName(const std::wstring& name, std::wstring& adapter, std::wstring& server, std::wstring& domain);
// The part of an enumeration record that comes from the firmware's records.
void PopulateOSIndependentPartAdapterEnum(_tagRIR_ADAPTER_ENUM_INFO& info, const _ADAPTER_INFO_STRUCT& adapter,
                                          const _ADAPTER_SUPPLEMENT_INFO_STRUCT* supplement);
enum RevComponent : std::uint32_t { revApplication = 1, revApi = 4, revFirmware = 7 };
bool RevCheckCompatibility(std::uint32_t self, std::uint32_t other, std::uint32_t otherBuild);

// Registers the context under a handle and reads everything that later commands test.
void RirInternalCommonContextInit(FSAAPI_CONTEXT& c, std::uint32_t callerBuild);
// Reads again all that can change while a controller is open. What the driver fails to read stays as it was; the first failure is thrown
// when the rest has been read.
void RirReadWhatCanChange(FSAAPI_CONTEXT& c);
// Reads the limits of the RAID levels and derives the RAID support mask and the largest member counts.
void RirReadRaidLimits(FSAAPI_CONTEXT& c);

// ---- Device handles (logical/expose.cpp) ----

struct DeviceAddress {
    std::uint32_t bus = 255, target = 65535, lun = 255; // as they stand: no device
};
DeviceAddress RirApiGetBLTFromDeviceHandle(const FSAAPI_CONTEXT& c, std::uint32_t handle);
std::uint32_t RirApiGetDevtFromBLT(const FSAAPI_CONTEXT& c, std::uint32_t bus, std::uint32_t target, std::uint32_t lun);

// ---- Logical drives and the host (logical/expose.cpp) ----
// A number above the controller's limit is no logical drive of the host: usage 0, empty file name, nothing done.

struct FAOS_CTR_REMOVE_BASE {
    std::uint32_t container = 0;
    bool force = false;
};
RIR_CONTAINER_USAGE faos_CtrGetUsage(FSAAPI_CONTEXT& c, std::uint32_t container);
std::string faos_ContainerSpecialFile(FSAAPI_CONTEXT& c, std::uint32_t container, // "/dev/sdb"
                                      const std::vector<HostDisk>& disks = faux_HostDisks());
void faos_ReReadPartitionTable(FSAAPI_CONTEXT& c, std::uint32_t container);

// The host lets go of a logical drive before it is deleted: RIR_STS_UX_DISK_OPEN when it is open there. Complete it with `failed` when the
// command was refused; the drive then stays with the host.
std::unique_ptr<FAOS_CTR_REMOVE_BASE> RirPrepareCtrForRemoval(FSAAPI_CONTEXT& c, std::uint32_t container, bool force);
void RirCtrRemovalComplete(FSAAPI_CONTEXT& c, bool failed, std::unique_ptr<FAOS_CTR_REMOVE_BASE> record);
// After a change the host looks at the drive again; there is nothing to prepare for one.
void RirCtrChangeComplete(FSAAPI_CONTEXT& c, std::uint32_t container);
void RirExposeCtrToOs(FSAAPI_CONTEXT& c, std::uint32_t container);
bool RirCtrIsSystemBootDevice(FSAAPI_CONTEXT& c, std::uint32_t container);

enum FAOS_SNAPSHOT_TYPE : std::uint32_t { splitPrimary = 2, splitSecondary = 3, copyOnWrite = 4, copyOnWriteSecond = 5 };
void faos_TakeContainerSnapshot(FSAAPI_CONTEXT& c, FAOS_SNAPSHOT_TYPE type, const std::array<std::uint32_t, 4>& cow, std::uint32_t source,
                                std::uint32_t destination);

// ---- Functions of sources without a header ----

// A command of the controller's own interface; RIR_STS_NOT_SUPPORTED from a controller that does not announce it (controller/own.cpp).
void ownCommand(FSAAPI_CONTEXT& c, std::uint32_t number, std::uint32_t subject, std::span<const std::uint8_t> input = {},
                std::span<std::uint8_t> output = {});
void SendGetDynamicAdapterPropertiesFib(FSAAPI_CONTEXT& c, QORIO_DYN_ADAP_PROPS_INTERFACE_TYPE& record);       // controller/properties.cpp
void SendSetDynamicAdapterPropertiesFib(FSAAPI_CONTEXT& c, const QORIO_DYN_ADAP_PROPS_INTERFACE_TYPE& record); // controller/properties.cpp
void RirApiInternalGetRaid6Options(FSAAPI_CONTEXT& c, Raid6Options& record);                                   // controller/info.cpp
