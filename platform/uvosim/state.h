// What the sources of the simulated controller offer one another, and the frame in which its commands are written.
//
// A command is a row: its numbers and name, what it does to the state, what it must name and the result when that is not there, its good
// result, its function. Each source file registers its own with a `Rows` object, and the frame (fib.cpp) finds the row, refuses what names
// nothing, lays out the reply and logs the request.
#pragma once

#include <functional>
#include <initializer_list>
#include <memory>
#include <string>
#include <vector>

#include "platform/uvosim/records.h"

namespace uvosim {

// ---- statefile.cpp: mapping, locking, time ----

// Milliseconds since the epoch, on the controller's clock.
i64 now(const Controller& c);
void passTime(Controller& c, i64 milliseconds);
bool passTimeOnAll(i64 milliseconds); // that this process uses; false: there is none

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
std::shared_ptr<Controller> controllerBehind(int descriptor); // null when it is none

// ---- fib.cpp: the frame of a command ----

// What a request names. It is looked up before the command's function runs.
enum Subject : u8 {
    nothing,
    logicalDrive, // by its number
    logicalDriveOrUid,
    idleLogicalDrive, // by its number: not locked (CT_RES_LOCKED), online, without a task
    physicalDevice,   // by its handle
    physicalDrive,    // the same, but no enclosure
    soundDrive,       // the same, and it has not failed (CT_RES_DEVICE_FAILURE)
    driveSlice,
    enclosureNumber
};
struct Needs {
    Subject subject;
    u32 missing; // the result when that is not there, never 0

    constexpr Needs(Subject subject, u32 missing = CT_RES_BAD_ARGUMENT) : subject(subject), missing(missing) {}
};

// One firmware command while it is answered.
struct Call {
    Controller& c;
    const _FIB& fib; // the request
    u32 sent;        // bytes that travelled
    u32 wanted;      // bytes of output that the caller has room for

    u32 good = 0;            // the result that the row names
    LogDev* ld = nullptr;    // what the request names
    PhyDev* drive = nullptr; // the same

    u32 status = 0;                        // word 0
    u32 w2 = CT_RES_OK, w3 = 0, w4 = none; // w4: w2 again unless it is set
    u32 w5 = none, w6 = 0, w7 = 0;
    std::vector<u8> data{}; // output

    u32 word(unsigned n) const { return fib.word(n); }
    u32 p(unsigned n) const { return fib.word(2 + n); } // parameter n of a container command

    // Looks up what the request names elsewhere than in its first parameter: why that will not do, or 0.
    u32 refusal(Needs needs, u32 name);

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

// Carries a command out. A function that can refuse returns its result, call.good or another; one without a result always ends well.
struct Answer {
    u32 (*judge)(Call&) = nullptr;
    void (*act)(Call&) = nullptr;

    template <class Function>
    constexpr Answer(Function function) {
        if constexpr (std::is_void_v<std::invoke_result_t<Function, Call&>>)
            act = function;
        else
            judge = function;
    }
    u32 operator()(Call& call) const;
};
inline void done(Call&) {} // nobody sees what the command does

// `sub` is word 1 of a container command (VM commands 2, 12, 21, 23), the control command of a device command (VM command
// 3, word 4), word 0 of an AIF request; `operation` is parameter 0 of a container command that has several. anyCommand where there is
// none. What the request must name is its first parameter, the second one beside an operation.
// Replies: container commands carry their data from FIB byte 64, device commands from byte 52, AIF requests from byte 40,
// all others are `data` from the payload's start, or word 0 = status when there is none.
// The result is word 2 of VM command 2, word 1 of an AIF request, else word 0.
struct Row {
    u32 fib;
    u32 vm;
    u32 sub;
    const char* name;
    Effect effect;
    Needs needs;
    u32 good;
    Answer answer;
    u32 operation = anyCommand;
};

struct Rows {
    Rows(std::initializer_list<Row> rows);
};

// A VM command 2 row, by far the most common kind.
constexpr Row ct(u32 sub, const char* name, Effect effect, Needs needs, u32 good, Answer answer, u32 operation = anyCommand) {
    return {500, 2, sub, name, effect, needs, good, answer, operation};
}
inline constexpr u32 aValue = 0; // in place of the good result of a command whose result is one

std::vector<Row>& allRows();
const Row* findRow(const _FIB& fib);

// Answers one FIB in place; returns 0 or the errno of the driver request.
int answerFib(Controller& c, _FIB& fib, u32 request, u32 sent);
// The same for another driver request with its record: log and overrides round `answer`, which returns 0 or an errno.
int otherRequest(Controller& c, u32 request, void* argument, u32 size, const std::function<int()>& answer);

// Keeps data that the caller fetches in pieces; returns the transfer's id.
u32 startTransfer(Controller& c, const std::vector<u8>& data, u32 chunk = 0);

// ---- find.cpp: drives, members and free space ----

LogDev* logDev(Controller& c, u32 numberOrUid); // in use; null when there is none
LogDev* logDevOfNumber(Controller& c, u32 number);
u32 numberOf(const Controller& c, const LogDev& ld);
std::vector<LogDev*> withLegs(Controller& c, u32 number);            // the drive first
std::vector<Segment*> membersOf(Controller& c, u32 number);          // in their order; of a drive with legs these
std::vector<Segment*> shownMembers(Controller& c, const LogDev& ld); // its own, and those of the drive whose old form it is
std::vector<Segment*> membersOnDrives(Controller& c, u32 number);    // leg by leg
Segment* freeSegment(Controller& c);
u32 freeLeg(const Controller& c); // number for a hidden drive, from the top down; none when all are taken

PhyDev* driveAt(Controller& c, u32 handle);     // present device with this handle
PhyDev* driveOfSlice(Controller& c, u32 slice); // present drive
PhyDev* driveByTarget(Controller& c, u32 target);
u32 sliceOf(const Controller& c, const PhyDev& drive);
bool hasMembers(const Controller& c, u32 slice); // dead ones too
PhyDev* unusedSlice(Controller& c);              // for another drive; null when there is none
std::vector<PhyDev*> enclosures(Controller& c);  // that are here
PhyDev* enclosureOf(Controller& c, u32 number);
PhyDev* driveInSlot(Controller& c, u32 enclosure, u32 slot);
u32 slotsOf(const Controller& c, u32 enclosure); // a multiple of 8
bool isFree(const Controller& c, u32 slice, u64 start, u64 blocks);
u64 firstFit(const Controller& c, u32 slice, u64 blocks); // 0: no room
u64 largestPiece(const Controller& c, u32 slice);         // of free space
bool anyPreserved(const Controller& c);

// ---- partitions.cpp ----

void leaveEntry(Controller& c, const Segment& segment); // on its drive, if that is away: nobody can clear it there
void dropEntries(Controller& c, u32 slice);             // that were left: the drive is wiped, or has got members again

// ---- levels.cpp ----

namespace level { // creation codes; joined: a volume of other logical drives
enum Type : u32 { joined, volume, raid0, raid1, raid10, raid1e, raid5 = 7, raid50, raid5ee, raid50ee, raid6, raid60, raid6rs, raid60rs };
}
enum class Redundancy : u8 { nothing, mirrored, raid5, raid6 };
struct Level {
    u8 firmwareType; // as classic commands number it
    u8 offlineType;  // in the record of a failed drive
    u8 legs;         // creation code of its legs, 0 for a drive of one level
    Redundancy redundancy;
};
const Level& levelOf(u32 raidType);
u64 memberBlocks(u32 type, u64 dataBlocks, u32 members, u32 legs); // size of one member
u64 dataBlocks(u32 type, u64 member, u32 count);                   // what members of this size hold
Raid6Geometry raid6Geometry(bool reedSolomon, u32 members);        // zeros where there is no such layout

// ---- preset.cpp ----

bool isPreset(const std::string& name);
std::string presetNames(); // as in the usage text
std::string aboutPresets();
void fillPreset(Controller& c, const std::string& name, u32 index);
// False when there is no such model (sas, sata, ssd). 0 blocks: the model's own size.
bool fillDrive(PhyDev& drive, u32 target, const std::string& model, u64 blocks, u32 blockSize = smallBlock);

// ---- job.cpp: jobs, events, channels ----

// clang-format off
namespace job { // below 100 on a device
enum Type : u32 {
    driveClear = 2, driveVerify, driveVerifyFix = 5, driveErase = 7, driveAtaErase = 9, zeroing = 101, mirroring = 103, mirrorBuild = 105,
    raid5Rebuild, raid5Build, reshaping, mirrorRebuild = 110, copyback = 112, compaction, expansion, raid6Rebuild, raid6Build,
    ssdCacheFlush = 118, ssdCacheCheck, backgroundCheck = 400
};
enum End : u32 { completed = 1, aborted = 3, failed };
}
namespace event {
enum Type : u32 {
    configurationChanged = 3, logicalChanged, driveFailed, logicalEvent = 7, paused = 9, resumed, rebuilt = 12, logicalAdded = 15,
    logicalDeleted, raid6Rebuilt = 24, jbodAdded = 30, jbodDeleted, driveCacheChanged = 47, rescanned, cachePreserved, countersCleared = 54,
    spareChanged, powerChanged = 57, driveChanged = 59, connectorChanged
};
}
// clang-format on

void settle(Controller& c);                                          // what follows from the time that passed and from what changed
Job* freeJob(Controller& c);                                         // null when as many run as can
u32 startJob(Controller& c, u32 type, u32 object, i64 seconds = 60); // 0: there is no free one
// Jobs are on a logical drive by its number or on a device by its handle, and these overlap.
enum On : u8 { logical, physical };
void breakOff(Controller& c, Job& job, job::End how = job::aborted);
void endJobs(Controller& c, On kind, u32 object, job::End how = job::aborted);
Job* jobOn(Controller& c, On kind, u32 object); // one that still runs or is suspended
Job* jobOfType(Controller& c, u32 type, u32 object);
void notify(Controller& c, u32 type, const std::vector<u32>& words = {}); // queues an event notification
void configurationChanged(Controller& c);                                 // age + 1
void tellChange(Controller& c, u32 number);                               // of a logical drive
int openChannel(Controller& c, u32& number);                              // 0 or errno, as the two that follow
int nextEvent(Controller& c, u32 number, _FIB& fib);
int closeChannel(Controller& c, u32 number);

// ---- create.cpp ----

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
LogDev* build(Controller& c, const Plan& plan); // null when the places are taken or make no such drive
void tellCreation(Controller& c, u32 number);
void destroy(Controller& c, u32 number); // with its legs, without notifications

// ---- members.cpp ----

void breakMember(Controller& c, Segment& segment); // a member dies, and its drive when the level does not bear that
void breakMembersOn(Controller& c, u32 slice);
u32 forceOnlineFlags(Controller& c, u32 number); // whether a failed drive can be forced online, or why not
void failDrive(Controller& c, PhyDev& drive);
void pullDrive(Controller& c, PhyDev& drive);
void insertDrive(Controller& c, PhyDev& drive);
u32 buildJob(u32 raidType);                               // that builds the level's redundancy, 0 without any
u32 rebuild(Controller& c, u32 number, i64 seconds = 60); // dead members, where there is a place for them; 0 when there is none
void failover(Controller& c);                             // rebuilds what can be rebuilt, with automatic failover on
void jobStarted(Controller& c, const Job& job);           // what a job does at once
void jobEnded(Controller& c, const Job& job);             // what an ended job leaves behind

// ---- morph.cpp, ssdcache.cpp, drive.cpp, spare.cpp ----

bool finishMorph(Controller& c, const Job& job);               // false: a drive or its space has gone meanwhile, and all is as before
void setTessel(LogDev& ld, bool read, bool write, u32 policy); // SSD caching of a logical drive
bool hasSsdCache(const Controller& c);
bool writeToSsdCache(Controller& c, u32 number, i64 seconds); // false: it takes none of this drive
void finishFlush(Controller& c, const Job& job);
bool isBusy(Controller& c, const PhyDev& drive); // it has a task, or is in the SSD cache: nothing else can be made of it
bool isMember(const Controller& c, const PhyDev& drive);
bool isSpare(const Controller& c, const PhyDev& drive); // of all logical drives or of one
bool takesMembers(Controller& c, const PhyDev& drive);  // where it has room
// Wipes what a drive tells of logical drives; members that still live on it die.
void wipe(Controller& c, PhyDev& drive, bool initialise);
inline constexpr u32 globalSpares = 0x80000000; // in place of the logical drive that spares belong to

// ---- enclosure.cpp, scsi.cpp ----

std::vector<u8> sesPage(Controller& c, const PhyDev& enclosure, u32 code); // empty when it has no such page

int rawScsi(Controller& c, void* argument);                      // answers behind the request; 0 or errno
inline constexpr u8 manufacturingBuffer = 1, firmwareBuffer = 2; // of an expander; a drive's only buffer is 0
void fillSmart(PhyDev& drive);

// ---- requests.cpp ----

std::string nameOfRequest(const Sent& sent);

} // namespace uvosim
