// The state file of a simulated controller, which every process maps.
#pragma once

#include <pthread.h>
#include <sys/types.h>

#include <cstdint>
#include <type_traits>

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

// Firmware that comes in pieces, each from where the one before it ended; a piece at 0 begins anew.
struct Update {
    u32 arrived; // bytes

    bool takes(u64 offset, u64 length) {
        if (!length || (offset && offset != arrived)) return false;
        arrived = u32(offset + length);
        return true;
    }
};

// A physical device; it counts in blocks of its own size, and so does all that lies on it. `info` is what the newer command set tells;
// what follows from the segments is filled in on the way out.
struct PhyDev {
    enum Presence : u8 { never, present, gone, lost }; // lost: only members that it had are left, its address may be another drive's
    enum Kind : u8 { raw = 0, foreign = 3, initialised = 6 };
    static constexpr u8 sataKind = 2, sasKind = 3; // in info.kind

    QORIO_PHYDEV_INFO_S info;
    u8 presence;
    u8 kind;
    u8 lane;
    u8 blinks;
    u8 quiesced; // the controller holds back all requests but those of an update
    u8 isNew;    // its next command ends with the news that it was switched on
    Update update;
    u8 predecessors; // drives that had its bay before
    u8 metadata[384];
    u32 errors[6]; // parity, link, hardware, aborted, medium, SMART
    u8 smart[2][512];
    char password[32];
    u8 selfTest;     // first byte of the newest entry in the log of self-tests: kind << 5 | outcome; 0: none
    i64 selfTestEnd; // it runs until then

    bool enclosure() const { return info.deviceType == 13; }
    bool sata() const { return info.kind == sataKind; }
    bool here() const { return presence == present; }
    bool failed() const { return info.flags[0] & QORIO_PHYDEV_INFO_S::failed; }
    bool spare() const { return info.flags[0] & QORIO_PHYDEV_INFO_S::globalSpare; }
    bool jbod() const { return info.bits & QORIO_PHYDEV_INFO_S::exposed; }
    bool pooled() const { return info.bits & QORIO_PHYDEV_INFO_S::inPool; }
    bool sound() const { return here() && !failed(); }
};

namespace flag { // of a logical drive, in info.flags1; caching on SSDs has two bits each, wanted and active
inline constexpr u32 readOnly = 1 << 0, locked = 1 << 1, notConfigured = 1 << 2, notInitialised = 1 << 7, forcedOnline = 1 << 8,
                     reedSolomon = 1 << 10, ssdReading = 3 << 13, ssdWriting = 3 << 15, ssdActive = 1 << 14 | 1 << 16, ssdCache = 1 << 22,
                     unprotected = 1 << 25;
}

// A logical drive. info.raidType holds the creation code; the classic number goes out while the drive is offline.
struct LogDev {
    // phantom: only entries on disk are left; foreign: also those of another controller, which this one lists as an offline drive
    enum Use : u8 { unused, used, phantom, foreign };

    QORIO_LOGDEV_INFO_S info{};
    u8 use = unused;
    u8 open = 0;    // by the host
    u8 deleted = 0; // as the host's driver sees it
    u8 dirty = 0;   // the SSD cache holds written data that the members lack
    u8 spare[driveCount] = {};
    u32 age = 0;    // of the configuration when it was made
    u32 top = none; // number of the drive that a leg belongs to
    u32 legs = 0;   // 0 for a drive of one level
    u32 userFlags = 0;
    u32 original = 0; // of the hidden source of a reshaping: UID of the drive whose old form it is, and whose members it shows

    bool listed() const { return use == used || use == foreign; }
    bool offline() const { return info.onlineState == 1 || info.faultState == 3; }
    bool locked() const { return info.flags1 & flag::locked; }
};

// A member's place. The only truth about space: both views are computed from the segments.
struct Segment {
    u8 inUse = 0;
    u8 leg = 0; // `source` is a leg's container number, else a drive
    u8 dead = 0;
    u8 building = 0; // redundancy is being built or rebuilt
    u8 partly = 0;   // a rebuild has not filled it yet, or has failed
    u8 diskOnly = 0;
    u32 source = 0;
    u32 number = 0; // of the logical drive
    u32 member = 0;
    u64 start = 0;
    u64 blocks = 0;
};

// What a drive that was away still tells of a logical drive that went on, or away, without it.
struct Remains {
    u8 inUse;
    u8 slice;
    Partition entry;
};

struct Job {
    u32 id = 0; // 0: free
    u32 type = 0;
    u32 object = 0;
    u32 status = 0; // 102 running, 101 suspended, 1 and 3 to 6 ended
    u32 told = 0;   // tenths that were reported
    i64 started = 0;
    i64 duration = 0;
    i64 stopped = 0; // when it was suspended or ended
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
    u8 changed, alarm[8], copyback, autoFailover, cachePolicy, verify, battery, brokenFan, inlineChunks, packedReports, announced, noRaid6;
    u32 host; // SCSI host number
    _ADAPTER_INFO_STRUCT adapter;
    PhyDev drive[driveCount];
    LogDev ld[logDevCount];
    Segment seg[segmentCount];
    Remains remains[64];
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

    static constexpr u32 largePieces = 0x8000;                          // in options
    static constexpr u32 newerForms = 0x10, hbaConnectors = 1 << 25;    // in features
    static constexpr u32 newerPool = 0x20000, manyNumbers = 0x10000000; // in supported

    enum Mode : u8 { hideRaw = 0, simpleVolumes = 8, vantix = 18 }; // in the last each connector is in RAID or in HBA mode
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
    i32 lost;  // the same, after the controller has carried the request out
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
    u32 length; // that was announced
    Update update;
    u8 data[0x1480000];
};

struct Event {
    u32 size; // payload bytes
    u8 payload[376];
};

struct Head {
    char magic[8];
    u32 version; // stateVersion
    u32 undo;    // `before` holds the state from before an unfinished change
    pthread_mutex_t lock;
    i64 clockOffset;
};

struct Controller : Head, State {
    State before;
    u8 late; // the lists show a change a second after it
    State shown;
    i64 shownUntil;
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
    u32 flashArea;      // that the present transfer fills, from 1; 0: there is none
    Flash flash[2];
};

inline constexpr char fileMagic[] = "UVOSIM01";
// Another layout is another size; a change that leaves the size adds one to the number behind it.
inline constexpr u32 stateVersion = sizeof(Controller) + 1;

} // namespace uvosim
