// The state file of a simulated controller, which every process maps, and the frame in which its commands are written.
//
// A command is a row {fib, vm, subcommand, name, what it does to the state, function}; each source file registers its
// own with a `Rows` object, and the frame (fib.cpp) finds the row, lays out the reply and logs the request.
#pragma once

#include <pthread.h>
#include <sys/types.h>

#include <cstdint>
#include <functional>
#include <initializer_list>
#include <string>
#include <type_traits>
#include <vector>

#include "Command/Qor/common/link/wire.h"
#include "platform/uvosim/uvosim.h"
#include "storlib/os/rir_base.h"
#include "storlib/os/uvo_driver.h"
#include "storlib/util/Blocks.h"

namespace uvosim {

using i32 = std::int32_t;
using i64 = std::int64_t;
using u8 = std::uint8_t;
using u16 = std::uint16_t;
using u32 = std::uint32_t;
using u64 = std::uint64_t;

inline constexpr u32 none = 0xFFFFFFFF;
inline constexpr u32 dataStart = 128;    // first data block of every slice; all places are multiples of it
inline constexpr u32 driveCount = 80;    // drives from 0 up (slice number = index), enclosures from the top down
inline constexpr u32 logDevCount = 64;   // index = container number
inline constexpr u32 hostVisible = 32;   // numbers below it are seen by the host; this one is the SSD-cache drive
inline constexpr u32 segmentCount = 255; // segment i is entry i + 1 of the partition table
inline constexpr u32 eventCount = 1024;  // a channel that is further behind is lost
inline constexpr u32 firstUid = 0x00010000;

// A physical device; it counts in blocks of its own size, and so does all that lies on it. `info` is what the newer command set tells;
// what follows from the segments is filled in on the way out.
struct PhyDev {
    enum Presence : u8 { never, present, gone };
    enum Kind : u8 { raw = 0, foreign = 3, initialised = 6 };

    QORIO_PHYDEV_INFO_S info;
    u8 presence;
    u8 kind;
    u8 lane;
    u8 blinks;
    u8 metadata[384];
    u32 errors[6]; // parity, link, hardware, aborted, medium, SMART
    u8 smart[2][512];
    char password[32];
    u8 selfTest;     // first byte of the newest entry in the log of self-tests: kind << 5 | outcome; 0: none
    i64 selfTestEnd; // it runs until then

    bool enclosure() const { return info.deviceType == 13; }
    bool here() const { return presence == present; }
    bool failed() const { return info.flags[0] & QORIO_PHYDEV_INFO_S::failed; }
    bool spare() const { return info.flags[0] & QORIO_PHYDEV_INFO_S::globalSpare; }
    bool jbod() const { return info.bits & QORIO_PHYDEV_INFO_S::exposed; }
    bool sound() const { return here() && !failed(); }
};

// A logical drive. info.raidType holds the creation code; the classic number goes out while the drive is offline.
struct LogDev {
    enum Use : u8 { unused, used, phantom }; // phantom: only entries on disk are left

    QORIO_LOGDEV_INFO_S info;
    u8 use;
    u8 open;    // by the host
    u8 deleted; // as the host's driver sees it
    u8 spare[driveCount];
    u32 age;  // of the configuration when it was made
    u32 top;  // number of the drive that a leg belongs to, else none
    u32 legs; // 0 for a drive of one level
    u32 userFlags;
    u32 original; // of the hidden source of a reshaping: UID of the drive whose old form it is, and whose members it shows

    bool offline() const { return info.onlineState == 1 || info.faultState == 3; }
};

// A member's place. The only truth about space: both views are computed from the segments.
struct Segment {
    u8 inUse;
    u8 leg; // `source` is a leg's container number, else a drive
    u8 dead;
    u8 building; // redundancy is being built or rebuilt
    u8 diskOnly;
    u32 source;
    u32 number; // of the logical drive
    u32 member;
    u64 start;
    u64 blocks;
};

struct Job {
    u32 id; // 0: free
    u32 type;
    u32 object;
    u32 status; // 102 running, 101 suspended, 1 and 3 to 6 ended
    u32 told;   // tenths that were reported
    i64 started;
    i64 duration;
    i64 stopped; // when it was suspended or ended
    bool alive() const { return id && status > 100; }
    bool onDevice() const { return type < 100; }
};

struct LoggedEvent { // entry of the event log in NVRAM
    u32 zero;
    u32 time; // seconds
    AifEventNotify event;
};

struct DeadDrive { // entry of the log of failed drives
    u32 handle;
    u32 time; // seconds
    char serial[48];
};

struct Morph { // a reshaping that takes effect when its job ends; job 0: free
    u32 job, number, type, stripe, count;
    u64 blocks;
    u8 slice[128];
};

struct Preserved { // cache kept for a drive that went away
    u32 number;
    u32 share;
    u32 uid;
    u8 inUse;
};

// What a command changes, as one block: it is put back when its process dies in the middle.
struct State {
    i64 pausedUntil, rescanUntil;
    u32 rescanWanted, changedSincePause;
    u32 serial[2], options, features, supported, age, nextUid, nextJob, verifyDelay;
    u8 changed, alarm[8], copyback, autoFailover, cachePolicy, verify, battery, inlineChunks, packedReports, announced, noRaid6;
    u32 host; // SCSI host number
    _ADAPTER_INFO_STRUCT adapter;
    PhyDev drive[driveCount];
    LogDev ld[logDevCount];
    Segment seg[segmentCount];
    Job job[32];
    Morph morph[8];
    u64 newest; // events so far
    QORIO_DYN_ADAP_PROPS_INTERFACE_TYPE property;
    u32 lanesWanted;
    Preserved preserved[8];
    u8 customMode[60], countersCleared;
    i64 hardwareTest;
    u32 tunables[13]; // of error profile 4
    u32 activeProfile;
    u32 runningBuild; // of the firmware
    u32 loggedEvents;
    LoggedEvent eventLog[100];
    u32 deadDrives;
    DeadDrive deadDriveLog[64];
    i64 reconditioningUntil; // of the battery

    enum Mode : u8 { hideRaw = 0, vantix = 18 }; // in the last each connector is in RAID or in HBA mode
    u8 mode() const { return property.bytes[121]; }
};
static_assert(std::is_trivially_copyable_v<State>);

struct Channel {
    u32 number; // 0: free
    pid_t process;
    u64 next; // event to deliver
    u32 lost;
};

struct Transfer {
    u32 id; // 0: free
    u32 length;
    u32 chunk; // 0: by the size of the FIB that asks
    u8 data[128 * 1024];
};

struct Override {
    u32 request; // FIB command, or the number of another driver request; 0: free
    u32 vm, sub; // anyCommand: all
    u32 skip, times;
    i32 error; // errno of the driver request
    u32 words;
    struct {
        u32 index, value;
    } word[3];
};
inline constexpr u32 anyCommand = 0xFFFF;

struct Sent {
    u64 number;
    i64 clock;          // milliseconds
    u32 request;        // FSACTL number
    u32 size;           // bytes that travelled
    u32 status, result; // reply words 0 and 2
    _FIB fib;           // as sent; the argument of other requests is its payload
};

struct Flash {
    u32 length;
    u8 data[0x1480000];
};

struct Event {
    u32 size; // payload bytes
    u8 payload[376];
};

struct Head {
    char magic[8];
    u32 version; // size of the file: another layout is another size
    u32 undo;    // `before` holds the state from before an unfinished change
    pthread_mutex_t lock;
    i64 clockOffset;
};

struct Controller : Head, State {
    State before;
    Event ring[eventCount + 64];
    Channel channel[64];
    u32 nextChannel;
    Transfer transfer[8];
    u32 nextTransfer, lastTransfer;
    struct {
        u32 id, total, chunks;
    } upload; // FIB 907
    Override overrides[16];
    u64 requests;
    Sent log[512];
    u64 asked[1 << 16]; // what each request asked, further back than the log: like questions have like numbers, a look for events 0
    u64 transferAsked;  // by the last request that began something
    u32 flashArea;      // that the present transfer fills
    Flash flash[2];
};

inline constexpr char fileMagic[] = "UVOSIM01";

// ---- host.cpp: mapping, locking, time ----

// Milliseconds since the epoch, on the controller's clock.
i64 now(const Controller& c);
void passTime(Controller& c, i64 milliseconds);

// Holds the controller, after jobs and pauses have caught up with the clock.
class Held {
public:
    explicit Held(Controller& controller);
    ~Held();
    Held(const Held&) = delete;
    Held& operator=(const Held&) = delete;

private:
    Controller& c;
    int exceptions; // in flight at the start: one more at the end means that the change failed
};
// To be called, with the controller held, before anything in State changes: it is put back if the process dies, or an
// exception leaves, before the controller is let go.
void willChange(Controller& c);

// The controller in this state file; throws std::runtime_error that names the file when it is none.
Controller& controllerAt(const std::string& path);

// ---- fib.cpp: the frame of a command ----

// One firmware command while it is answered. The function sets what differs from a good, empty reply.
struct Call {
    Controller& c;
    const _FIB& fib; // the request
    u32 sent;        // bytes that travelled
    u32 wanted;      // bytes of output that the caller has room for

    u32 status = 0;         // word 0
    u32 result = CT_RES_OK; // word 2
    u32 w3 = 0, w4 = none;  // w4: the result again unless it is set
    u32 w5 = none, w6 = 0, w7 = 0;
    std::vector<u8> data{}; // output

    u32 word(unsigned n) const { return fib.word(n); }
    u32 p(unsigned n) const { return fib.word(2 + n); } // parameter n of a container command

    // Input record of a container command, zeros where fewer bytes came.
    template <class T>
    T input(unsigned payloadOffset = 32) const {
        T record{};
        std::memcpy(static_cast<void*>(&record), fib.payload.data() + payloadOffset,
                    std::min<std::size_t>(sizeof record, sent - fibHeaderSize - payloadOffset));
        return record;
    }
    template <class T>
    void output(const T& record) {
        auto bytes = reinterpret_cast<const u8*>(&record);
        data.insert(data.end(), bytes, bytes + sizeof record);
    }
};

enum Effect : u8 { reads, changes };

// `sub` is word 1 of a container command (VM commands 2, 12, 21, 23), the control command of a device command (VM command
// 3, word 4), word 0 of an AIF request; anyCommand where there is none.
// Replies: container commands carry their data from FIB byte 64, device commands from byte 52, AIF requests from byte 40,
// all others are `data` from the payload's start, or word 0 = status when there is none.
struct Row {
    u32 fib;
    u32 vm;
    u32 sub;
    const char* name;
    Effect effect;
    void (*answer)(Call&);
};

struct Rows {
    Rows(std::initializer_list<Row> rows);
};

// A VM command 2 row, by far the most common kind.
constexpr Row ct(u32 sub, const char* name, Effect effect, void (*answer)(Call&)) { return {500, 2, sub, name, effect, answer}; }

const Row* findRow(const _FIB& fib);

// Answers one FIB in place; returns 0 or the errno of the driver request.
int answerFib(Controller& c, _FIB& fib, u32 request, u32 sent);
// The same for another driver request with its record: log and overrides round `answer`, which returns 0 or an errno.
int otherRequest(Controller& c, u32 request, void* argument, u32 size, const std::function<int()>& answer);

// Keeps data that the caller fetches in pieces; returns the transfer's id.
u32 startTransfer(Controller& c, const std::vector<u8>& data, u32 chunk = 0);

// ---- view.cpp: both views ----

LogDev* logDev(Controller& c, u32 numberOrUid); // in use; null when there is none
u32 numberOf(const Controller& c, const LogDev& ld);
PhyDev* driveAt(Controller& c, u32 handle);     // present device with this handle
PhyDev* driveOfSlice(Controller& c, u32 slice); // present drive
u32 sliceOf(const Controller& c, const PhyDev& drive);
u32 firmwareType(u32 raidType); // of the drive itself, as classic commands number it
u32 legType(u32 raidType);      // creation code of the legs of a two-level drive, else 0
bool isFree(const Controller& c, u32 slice, u64 start, u64 blocks);
u64 firstFit(const Controller& c, u32 slice, u64 blocks); // 0: no room
u32 maskOfDead(const Controller& c, u32 number);
PhyDev* driveByTarget(Controller& c, u32 target);

// ---- preset.cpp ----

bool isPreset(const std::string& name);
std::string presetNames(); // as in the usage text
std::string aboutPresets();
void fillPreset(Controller& c, const std::string& name, u32 index);
// False when there is no such model (sas, sata, ssd). 0 blocks: the model's own size.
bool fillDrive(PhyDev& drive, u32 target, const std::string& model, u64 blocks, u32 blockSize = smallBlock);
Raid6Geometry raid6Geometry(bool reedSolomon, u32 members); // zeros where there is no such layout

// ---- job.cpp: jobs, events, channels ----

void settle(Controller& c);
u32 startJob(Controller& c, u32 type, u32 object, i64 seconds = 60);
// Jobs are on a logical drive by its number or on a device by its handle, and these overlap.
enum On : u8 { logical, physical };
void breakOff(Controller& c, Job& job);
void endJobs(Controller& c, On kind, u32 object); // breaks them off
Job* jobOn(Controller& c, On kind, u32 object);   // one that still runs or is suspended
Job* jobOfType(Controller& c, u32 type, u32 object);
void notify(Controller& c, u32 type, const std::vector<u32>& words = {}); // queues an event notification
void configurationChanged(Controller& c);                                 // age + 1
int openChannel(Controller& c, u32& number);                              // 0 or errno, as the two that follow
int nextEvent(Controller& c, u32 number, _FIB& fib);
int closeChannel(Controller& c, u32 number);

// ---- change.cpp: creating, deleting, members ----

struct Place {
    u32 slice;
    u64 start;
    u64 blocks;
};
struct Plan { // of a logical drive; members in order, spread over the legs
    u32 number = 0;
    u32 type = 0; // creation code
    u32 legs = 0;
    u64 dataBlocks = 0;
    u32 stripe = 0; // blocks; 0: 256 KiB
    std::vector<Place> members{};
};
LogDev* build(Controller& c, const Plan& plan);                    // null when the places are taken or make no such drive
u64 memberBlocks(u32 type, u64 dataBlocks, u32 members, u32 legs); // size of one member
void tellCreation(Controller& c, u32 number);
Segment* freeSegment(Controller& c);
u32 freeLeg(const Controller& c);                  // number for a hidden drive, from the top down; none when all are taken
void breakMember(Controller& c, Segment& segment); // a member dies, and its drive when the level does not bear that
void destroy(Controller& c, u32 number);           // with its legs, without notifications
u32 scrubJob(u32 raidType);                        // job that builds redundancy, 0 without any
u32 forceOnlineFlags(Controller& c, u32 number);   // whether a failed drive can be forced online, or why not
bool forceOnline(Controller& c, u32 number);       // false when too few of its members are there
void breakMembersOn(Controller& c, u32 slice);
void failDrive(Controller& c, PhyDev& drive);
void pullDrive(Controller& c, PhyDev& drive);
void insertDrive(Controller& c, PhyDev& drive);
// Rebuilds dead members where there is a place for them; 0 when there is none.
u32 rebuild(Controller& c, u32 number, i64 seconds = 60);
void failover(Controller& c);                 // rebuilds what can be rebuilt, with automatic failover on
void jobEnded(Controller& c, const Job& job); // what an ended job leaves behind

// ---- reshape.cpp ----

void finishMorph(Controller& c, const Job& job);

// ---- command.cpp ----

void setTessel(LogDev& ld, bool read, bool write, u32 policy); // SSD caching of a logical drive
// Wipes what a drive tells of logical drives; members that still live on it die.
void wipe(Controller& c, PhyDev& drive, bool initialise);

// ---- device.cpp ----

std::vector<PhyDev*> enclosures(Controller& c);  // that are here
u32 slotsOf(const Controller& c, u32 enclosure); // a multiple of 8
PhyDev* driveInSlot(Controller& c, u32 enclosure, u32 slot);

// ---- scsi.cpp ----

int rawScsi(Controller& c, void* argument); // answers behind the request; 0 or errno
void fillSmart(PhyDev& drive);

// ---- control.cpp ----

std::string nameOfRequest(const Sent& sent);

} // namespace uvosim
