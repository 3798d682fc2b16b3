// What the controller API sees of the operating system: the channel to one controller (device node, lock file, event
// channels), waiting, time, logical drives as the kernel knows them, and the debug file of this layer.
#pragma once

#include <array>
#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <functional>
#include <limits>
#include <mutex>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <thread>
#include <vector>

#include "storlib/os/rir_base.h"

// ---- waiting, locks, threads, time (faux_sync.cpp) ----

void faos_Sleep(unsigned milliseconds); // a poll without descriptors, so that a simulated clock can take its place
void faos_SwitchThread();               // 50 ms

inline constexpr unsigned forever = std::numeric_limits<unsigned>::max();

// Runs `tryOnce` now and then after every step until it gives true (the result) or `limit` milliseconds are over.
template <class TryOnce>
bool pollUntil(unsigned limit, unsigned step, TryOnce&& tryOnce) {
    for (unsigned waited = 0; !tryOnce(); waited += limit == forever ? 0 : step) {
        if (waited >= limit) return false;
        faos_Sleep(step);
    }
    return true;
}

// A recursive mutex whose taker gives up after 120 s.
class CMutexHandle {
public:
    explicit CMutexHandle(std::string name = {});
    CMutexHandle(const CMutexHandle&) = delete;
    CMutexHandle& operator=(const CMutexHandle&) = delete;

    int waitForAndGetMutex(); // 1, or throws RIR_STS_UX_MUTEX_GET_LOCK
    int releaseMutex();       // 0 when the caller is not the owner
    int locked() const;       // 1 while any thread, the caller included, holds it
    bool ownedByCaller() const { return owner_ == std::this_thread::get_id(); }
    const std::string& name() const { return name_; }

private:
    const std::string name_;
    std::atomic<std::thread::id> owner_{};
    unsigned count_ = 0; // touched by the owner only
};

class FAUX_AUTORELEASE_MUTEX {
public:
    explicit FAUX_AUTORELEASE_MUTEX(CMutexHandle& mutex) : mutex_(mutex) { mutex_.waitForAndGetMutex(); }
    ~FAUX_AUTORELEASE_MUTEX() { mutex_.releaseMutex(); }
    FAUX_AUTORELEASE_MUTEX(const FAUX_AUTORELEASE_MUTEX&) = delete;
    FAUX_AUTORELEASE_MUTEX& operator=(const FAUX_AUTORELEASE_MUTEX&) = delete;

private:
    CMutexHandle& mutex_;
};

// A counting semaphore that starts at 0. Nothing in the system uses it.
class CSemaHandle {
public:
    int set();                  // 1
    int wait(int milliseconds); // 1; -1 waits without end, anything else at most 5 s and then throws RIR_STS_UX_SEMA_WAIT
private:
    std::atomic<int> count_ = 0;
};

struct FAOS_TIME_INFO {
    std::uint16_t year, month, dayOfWeek, day, hour, minute, second, milliseconds;
};
void faos_GetTime(int utc, FAOS_TIME_INFO* time);
int faos_GetEpochTimeAndBias(int utc, unsigned* epochSeconds, int* biasMinutes); // 0, or -1 without a clock
std::wstring faos_GetHostName();
inline constexpr std::uint32_t osTypeUnix = 5;
std::uint32_t faos_GetOSType();           // 5
std::uint32_t faos_GetOEMWithNoContext(); // 1, the generic edition
int faos_IsThereOCE();                    // 1: logical drives can grow online
int faos_GrantThreadOwnership(int);       // 1

// ---- texts (faux_text.cpp); only the letters a to z have a case ----

std::string FA_strlwr(std::string text);
std::wstring FA_wcsupr(std::wstring text);
std::wstring FA_mbstowcs(std::string_view text); // one character for each byte
std::string FA_wcstombs(std::wstring_view text); // one byte for each character
// Copies into a field of fixed size, cut to leave room for the terminator.
template <class Char, std::size_t N>
void copyText(Char (&field)[N], std::basic_string_view<std::type_identity_t<Char>> text) {
    const std::size_t length = text.copy(field, N - 1);
    std::fill(field + length, field + N, Char());
}

// ---- the channel to one controller (faux_driver.cpp) ----

// One event channel of the driver. Its fields are guarded by the mutex of the FAUX_COMM_CONTEXT that holds it.
struct FAUX_AIF_CONTEXT {
    bool inUse = false;
    bool readerActive = false;
    bool closing = false;
    std::uint32_t channel = 0;
};

// The open device node and lock file of one controller. `close` makes every later request fail with RIR_STS_UX_IOCTL_FAILED; the descriptor
// itself stays open until the object goes, so that a request under way on another thread never meets a foreign file.
class FAUX_COMM_CONTEXT {
public:
    FAUX_COMM_CONTEXT() = default;
    ~FAUX_COMM_CONTEXT();
    FAUX_COMM_CONTEXT(const FAUX_COMM_CONTEXT&) = delete;
    FAUX_COMM_CONTEXT& operator=(const FAUX_COMM_CONTEXT&) = delete;

    int request(unsigned long number, void* argument) const; // the driver's ioctl: 0, or -1 with errno
    bool isOpen() const { return open_; }
    int descriptor() const { return open_ ? descriptor_ : -1; }
    void attach(int descriptor); // takes the descriptor over
    void close();

    std::string adapterName;                                // lower case, for example uvo0
    static constexpr std::uint32_t noScsiHost = 0xFFFFFFFF; // not 0, which may be the host of any other driver
    std::uint32_t scsiHost = noScsiHost;
    bool lockTaken = false;

    std::mutex eventMutex;
    std::condition_variable readerGone;
    std::array<FAUX_AIF_CONTEXT, 3> events;

private:
    int descriptor_ = -1;
    std::atomic<bool> open_ = false;
};

// Opens node and lock file of a controller; false when the name is no controller. Throws RIR_STS_OPENED_READ_WRITE,
// RIR_STS_UX_INVALID_ADAPTER_TYPE and RIR_STS_UX_AUTH_REQUIRED.
bool faos_OpenChannelToAdapter(FAUX_COMM_CONTEXT& channel, std::wstring_view adapterName, RIR_ACCESS access);
void faos_CloseChannelToAdapter(FAUX_COMM_CONTEXT& channel);

RIR_STATUS faos_SendReceiveFIB(FAUX_COMM_CONTEXT& channel, _FIB& fib, std::uint32_t size); // or RIR_STS_UX_IOCTL_FAILED
// Asks whether driver and API fit each other: success with the driver's revision, or RIR_STS_MINIPORT_DRV_TOO_NEW; throws
// RIR_STS_UX_IOCTL_FAILED.
RIR_STATUS faos_CheckDriverCompatibility(FAUX_COMM_CONTEXT& channel, const RirRevision& api, RirRevision& driver);
void faos_GetPCIBusAndSlotInfo(FAUX_COMM_CONTEXT& channel, std::int16_t* bus, std::int16_t* slot);

// Events: null when all three channels are in use, throws RIR_STS_UX_IOCTL_FAILED. A slot that is null or closed reads as `noChannel`.
enum class AifRead { fib = 0, nothing = 1, closed = 2, noChannel = 3 };
FAUX_AIF_CONTEXT* faos_OpenAIFReceiveChannel(FAUX_COMM_CONTEXT& channel);
AifRead faos_GetAIF(FAUX_COMM_CONTEXT& channel, FAUX_AIF_CONTEXT* slot, bool wait, _FIB& fib);
void faos_CloseAIFReceiveChannel(FAUX_COMM_CONTEXT& channel, FAUX_AIF_CONTEXT* slot);

// ---- finding controllers (faux_discover.cpp) ----

inline constexpr unsigned mostAdapters = 16;
const std::string& RirUxGetDeviceNamePrefix();                  // "uvo"
int faux_IsAdapterNameValid(const std::string& name);           // begins with the prefix, in any case
std::string faux_mbFullAdapterName(const std::string& name);    // "/dev/uvo0"
std::string faux_mbAdapterNameFromWide(std::wstring_view name); // lower case, at most 16 characters
// The SCSI host of each controller, in their order.
struct ScsiHosts {
    static constexpr int none = -1;
    std::vector<int> numbers;
    bool complete = false; // there is a driver, and all hosts could be examined
};
ScsiHosts faux_ScsiHosts();
// The controller numbers that have a SCSI host or a device node, in rising order: at all others there is nothing to find or to tidy.
std::vector<unsigned> faux_AdapterNumbers(const ScsiHosts& hosts);
// Keeps the node in step with the driver. False when there is no controller for it; then there is no node either.
bool faux_CheckDeviceNode(const std::string& path, FAUX_COMM_CONTEXT& channel, const ScsiHosts& hosts = faux_ScsiHosts());

// ---- folders and tables of the kernel (faux_files.cpp) ----

// The names in a folder, in no order; none when it is missing. Throws RIR_STS_GENERAL_FAILURE when it cannot be read.
std::vector<std::string> faux_NamesIn(const std::string& folder, std::string_view prefix = "");
std::optional<std::string> faux_TextOf(const std::string& file); // nothing when it cannot be read
bool faux_Write(const std::string& file, std::string_view text); // to a file of the kernel, which must exist

// ---- lock files (faux_lock.cpp) ----

enum RIR_ADAPTER_AVAIL_TYPE : std::uint32_t { RIR_AVL_UNKNOWN = 1, RIR_AVL_READ_ONLY = 2, RIR_AVL_READ_WRITE = 3 };

// The lock files that this process holds.
namespace CAdapterLockHandler {
RIR_ADAPTER_AVAIL_TYPE QuerryAdapter(const std::string& adapterName);
void TakeAdapter(const std::string& adapterName, RIR_ACCESS access);
void ReleaseAdapter(const std::string& adapterName);

// Stands for an update of the controller's firmware: while there is one, in this process or another, a second one throws
// RIR_STS_TASK_ALREADY_RUNNING.
class FirmwareUpdate {
public:
    explicit FirmwareUpdate(const std::string& adapterName);
    ~FirmwareUpdate();
    FirmwareUpdate(const FirmwareUpdate&) = delete;
    FirmwareUpdate& operator=(const FirmwareUpdate&) = delete;

private:
    const int descriptor_;
};
} // namespace CAdapterLockHandler

// ---- SCSI commands and driver queries (faux_scsi.cpp) ----

enum RIR_SCSI_DATA_DIR : std::uint32_t { RIR_SCSI_NO_DATA = 0, RIR_SCSI_DATA_IN = 1, RIR_SCSI_DATA_OUT = 2 };

// What became of a command.
enum RIR_SRB_STATUS : std::uint32_t {
    RIR_SRB_DONE = 0x01,
    RIR_SRB_ABORTED = 0x02,
    RIR_SRB_FAILED = 0x04,
    RIR_SRB_BUSY = 0x05,
    RIR_SRB_NO_ANSWER = 0x0A,
    RIR_SRB_OTHER_LENGTH = 0x12, // done, with fewer bytes than there was room for
    RIR_SRB_NO_SENSE = 0x23,     // done, without sense data
};

struct FAOS_SCSI_COMMAND {
    std::span<const std::uint8_t> cdb;
    RIR_SCSI_DATA_DIR direction = RIR_SCSI_NO_DATA;
    std::span<std::uint8_t> data;
    bool wantSense = false;
    std::span<std::uint8_t> sense; // room for sense data

    std::uint32_t transferred = 0; // the answer
    std::uint32_t senseLength = 0;
    std::uint32_t scsiStatus = 0;
    std::uint32_t srbStatus = 0; // RIR_SRB_STATUS, and perhaps the two top bits of its byte
    bool isOnlyNews = false;     // the drive had something else to report first, and has not begun the command

    static constexpr std::uint32_t checkCondition = 2; // as `scsiStatus`: the sense data tell why
};
RIR_STATUS faos_SendScsiCommand(FAUX_COMM_CONTEXT& channel, const RIR_STORAGE_DEVICE& device, FAOS_SCSI_COMMAND& command);

enum RIR_CODE_VERSION_STATUS : std::uint32_t { RIR_VERSION_FIRST = 0, RIR_VERSION_SECOND = 1, RIR_VERSION_UNKNOWN = 2 };
RIR_STATUS faos_GetVersionStatus(FAUX_COMM_CONTEXT& channel, RIR_CODE_VERSION_STATUS* version); // RIR_STS_INVALID_HANDLE without a channel
RIR_STATUS faos_OsAndDriverSupport64BitLBA(FAUX_COMM_CONTEXT& channel, bool* jbod);             // never fails; `jbod` is set when supported

// ---- logical drives in the kernel (faux_expose.cpp) ----
// The functions of the same names that take an API context (logical/expose.h) test the number against the controller's limit
// first; everything above this layer calls those.

enum RIR_CONTAINER_USAGE : std::uint32_t {
    RIR_CU_NONE = 0,
    RIR_CU_NOT_AVAILABLE = 3, // the drive has failed
    RIR_CU_UNKNOWN = 4,       // only partitions of it are left
    RIR_CU_SNAPSHOT_DEAD = 6,
    RIR_CU_NTFS = 7,
    RIR_CU_FAT = 8,
    RIR_CU_HPFS = 9,
    RIR_CU_NETWARE = 11,
    RIR_CU_UX_VALID = 12,
    RIR_CU_UX_OPEN = 13,
    RIR_CU_UX_DELETED = 14,
    RIR_CU_UX_UNMAPPED = 16,
    RIR_CU_UX_UNKNOWN = 17,
};
struct FAUX_DISK {
    int instance = 0, bus = 0, target = 0, lun = 0;
    std::string name;   // sdb; empty when the kernel has none
    bool valid = false; // the driver knows the drive
};
RIR_CONTAINER_USAGE faos_CtrGetUsage(FAUX_COMM_CONTEXT& channel, int container); // throws RIR_STS_UX_IOCTL_FAILED, as do the next two
struct HostDisk {
    std::string name; // sda to sdz
    std::uint32_t address;
};
std::vector<HostDisk> faux_HostDisks();
FAUX_DISK faux_CtrGetInstanceBusTargetLunAndDiskDeviceName(FAUX_COMM_CONTEXT& channel, int container,
                                                           const std::vector<HostDisk>& disks = faux_HostDisks());
void faux_DeleteDisk(FAUX_COMM_CONTEXT& channel, int container); // tells the driver that the drive is gone
void faux_ExposeCtrToOs(FAUX_COMM_CONTEXT& channel, int container);
void faux_UnExposeCtrToOs(const FAUX_DISK& disk);
std::string faos_ContainerSpecialFile(FAUX_COMM_CONTEXT& channel, int container, // "/dev/sdb" or empty
                                      const std::vector<HostDisk>& disks = faux_HostDisks());
void faux_ReReadPartitionTable(FAUX_COMM_CONTEXT& channel, int container);
std::optional<std::string> faux_MountTable(); // of the host; nothing: it cannot be read
// Where the disk is mounted, else one of its partitions; empty: nowhere.
std::string faux_MountPoint(std::string disk, const std::string& mountTable);
int faos_ContainerIsMounted(const std::string& name);

// ---- what other systems must do for a logical drive, and this one need not (faux_hooks.cpp) ----

bool faos_CtrIsSystemBootDevice(FAUX_COMM_CONTEXT& channel, std::uint32_t container);
void faos_ExposeExtendedContainer(FAUX_COMM_CONTEXT& channel, std::uint32_t container);
void faos_FillHandleArray(FAUX_COMM_CONTEXT& channel, std::uint32_t container);
void faos_FlushDataOnContainer(FAUX_COMM_CONTEXT& channel, std::uint32_t container);
void faos_PauseContainerIO(FAUX_COMM_CONTEXT& channel, std::uint32_t container);
void faos_ResumeContainerIO(FAUX_COMM_CONTEXT& channel, std::uint32_t container);
void faos_FreeHandleArray(FAUX_COMM_CONTEXT& channel, std::uint32_t container);

// ---- debug file (faux_debug.cpp); off, as nothing in the system sets a level and modules ----

enum class DebugModule : std::uint64_t {
    DEBUG = 0x100,
    THROW = 0x200,
    AIF = 0x100000,
    DRIVER = 0x200000,
    FIB = 0x400000,
    IOCTL = 0x800000,
    SNMP = 0x1000000,
    LOCK = 0x1'00000000,
    MUTEX = 0x2'00000000,
    SEMA = 0x4'00000000,
    SIGNAL = 0x8'00000000,
    THREAD = 0x10'00000000,
    LATER = 0x1000'00000000,
    MISC = 0x2000'00000000,
    MISSED = 0x4000'00000000,
    TERM = 0x8000'00000000,
    TEXT = 0x10000'00000000,
};
extern std::atomic<bool> rirDisableDebugLog; // turns every trace of the API off for good
void RirUxDbgFilePrintf(DebugModule module, int level, const char* format, ...) __attribute__((format(printf, 3, 4)));
void fauxPrint_FIB(DebugModule module, int level, const char* label, const _FIB& fib);
std::string RirUxDbgFileGetName();

// Records of the system as lines of the debug file (faux_print.cpp).
void fauxPrint_REVISION(DebugModule module, int level, const char* label, const RirRevision& revision);

// Names for trace lines (faux_names.cpp).
const char* fauxAscii_RIR_Access(RIR_ACCESS access);
const char* fauxAscii_RIR_Avail(RIR_ADAPTER_AVAIL_TYPE availability);
const char* fauxAscii_RIR_FIBCommand(std::uint16_t command);
const char* fauxAscii_RIR_FIBStructType(std::uint8_t type);
std::string fauxAscii_RIR_TFibCommand(const _FIB& fib);

// Appends to a trace file that exists already and may be read and written; a missing file, a link or a failure writes
// nothing. Returns the number of bytes written.
int appendToTrace(const char* path, std::string_view text);
bool traceExists(const char* path); // `path` is a constant: inside a TraceScope the first answer holds to its end

// One outermost call of the API: it could write a thousand trace lines, and asks once whether there is a file for them.
class TraceScope {
public:
    TraceScope();
    ~TraceScope();
    TraceScope(const TraceScope&) = delete;
    TraceScope& operator=(const TraceScope&) = delete;

private:
    friend bool traceExists(const char* path);
    static thread_local TraceScope* outermost_;
    std::vector<std::pair<const char*, bool>> answers_;
};

// ---- Nothing in the system calls these ----

void faos_CreateThread(std::function<void()> routine); // starts a detached thread; throws RIR_STS_UX_THREAD_CREATE
int faos_GetLastError();
std::string FA_strupr(std::string text);
std::wstring FA_wcslwr(std::wstring text);
int faux_MatchString(const std::string& text, const std::string& pattern); // end of the match, or 0
RIR_STATUS faos_ResetController(FAUX_COMM_CONTEXT& channel);               // or RIR_STS_NO_RESET_FILE
bool faos_CtrIsSystemDevice(FAUX_COMM_CONTEXT& channel, std::uint32_t container);
bool faos_DoesFileSystemNotTakeUpFullContainer(FAUX_COMM_CONTEXT& channel, std::uint32_t container);
int faos_GetMaxExtensionForFileSys(FAUX_COMM_CONTEXT& channel, std::uint32_t container, int* extension); // -1: not known

// What sets up the debug file (faux_debug.cpp).
void RirUxDbgFileSetLevel(int level);
void RirUxDbgFileSetModule(std::uint32_t low, std::uint32_t high);
void RirUxDbgFileClrModule(std::uint32_t low, std::uint32_t high);
bool RirUxDbgFileTstModule(std::uint32_t low, std::uint32_t high);
void RirUxDbgFileSetAdapter();
void RirUxDbgFileSetInfra();
void RirUxDbgFileSetOther();
void RirUxDbgFileSetAll();
void RirUxDbgFileSetName(const std::string& name);
int RirUxParseCmdLineArg(const std::string& argument);
RIR_STATUS RirUxDbgFileInUse();
RIR_STATUS RirUxDbgFileOpenEmptyClose();

// Further lines and names for it.
void faos_OutputDebugString(const char* text);
void fauxPrint_OS_FileLock(DebugModule module, int level, const char* label, int command, const struct flock& lock);
void fauxPrint_OS_StatStruct(DebugModule module, int level, const char* label, const struct stat& state);
void fauxPrint_OS_FStatStruct(DebugModule module, int level, const char* label, int descriptor);
void fauxPrint_OS_dirent(DebugModule module, int level, const char* label, const struct dirent& entry);
const char* fauxAscii_RIR_Usage(RIR_CONTAINER_USAGE usage);

// Signals of an interactive program (faux_signal.cpp).
void RirUxInitSignal(void (*exitRoutine)(), void (*resetRoutine)());
void RirUxInitWindowResizeSignal();
