// The operations on a hard drive. They change the drive, not the object: a new snapshot shows what came of it.
#include "RaidModel/Implementation/Qor/QorHardDrive.h"

#include <algorithm>
#include <cstring>
#include <vector>

#include "Command/Qor/common/rir_api.h"
#include "RaidModel/Implementation/Qor/QorAdapter.h"
#include "RaidModel/Implementation/Qor/QorBasicLogicalDrive.h"
#include "RaidModel/Implementation/Qor/QorChunk.h"
#include "RaidModel/Implementation/Qor/QorFrame.h"
#include "RaidModel/Implementation/Qor/QorHelpers.h"
#include "RaidModel/Implementation/Qor/QorPhysicalDeviceAttach.h"
#include "RaidModel/Interface/Channel.h"
#include "storlib/util/Blocks.h"
#include "storlib/util/SCSICommand.h"

namespace {

// Turns requests on a drive of the model into controller calls. A typical operation checks its
// arguments and the drive's attachment, opens a write handle, makes the call and hands the status
// back as a Ret, all inside guarded. Simple operations share driveCall for this, while the spare
// operations use WriteHandle and changeSpare because they may need several calls on one handle.
// Checks such as badParam, needFit and needsTakeable must not return on a refusal, since the lines
// after them rely on what was checked. State, chunks and spare assignments are read from the
// object and so are as old as its snapshot.
constexpr char noAttachment[] = "Hard drive object had no attachment";

// One controller call for a drive: call(handle, device).
template <class Call>
Ret driveCall(const QorHardDrive& drive, const char* scope, const char* text, Call&& call, std::initializer_list<StatusCase> expected = {},
              std::source_location where = std::source_location::current()) {
    // The location comes in as a default argument, so it names the method that called driveCall
    // and not this helper. It is passed on at each level to keep it that way.
    return guarded(
        scope,
        [&] {
            // The attachment is looked up before writeCall starts, so a drive without one fails
            // here and the call is not made.
            const RIR_STORAGE_DEVICE* device = needAttachment(drive, noAttachment, where).getStorageDevice();
            return writeCall(
                drive, text, [&](void* handle) { return call(handle, device); }, expected, where);
        },
        where);
}

// Builds the parameter block with zeroed fields and, if a password is given, copies it in. A null
// password leaves the field zeroed, which is what tasks without a password send.
RIR_STORAGE_DEVICE_PARAMS paramsWith(RIR_DEVICE_OPERATION operation, const char* password) {
    RIR_STORAGE_DEVICE_PARAMS params{operation, 0, 0, {}};
    if (!password) return params;
    const std::size_t length = std::strlen(password);
    // The field is already zeroed and a length equal to its size is refused, so at least one zero
    // byte ends the password. A field of n bytes takes n - 1 characters. The error reports the
    // length and not the password.
    if (length >= sizeof params.password) badParam("password", static_cast<std::int32_t>(length));
    std::copy_n(password, length, params.password);
    return params;
}

// Setting and clearing use the same operation code and differ in the last argument of the call,
// which is 1 to set and 0 to clear.
Ret changePassword(const QorHardDrive& drive, const char* scope, const char* password, bool set) {
    // Each direction has its own expected status pair, and just the fitting one is passed on.
    // RIR_STS_BAD_PARAMETER is thus tied to a missing password when clearing, but stays an
    // ordinary error when setting.
    constexpr StatusCase alreadySet{RIR_STS_VALUE_UNCHANGED, RIR_STS_PASSWORD_EXISTS},
        noneToClear{RIR_STS_BAD_PARAMETER, RIR_STS_NO_PASSWORD};
    return driveCall(drive, scope, "RirStorageDevice2(x,x,x,x,x)",
                     [&](void* handle, const RIR_STORAGE_DEVICE* device) {
                         const RIR_STORAGE_DEVICE_PARAMS params = paramsWith(RIR_SDO_ATA_PASSWORD, password);
                         return RirStorageDevice2(handle, device, RIR_SDO_ATA_PASSWORD, &params, set);
                     },
                     {set ? alreadySet : noneToClear});
}

// The values go to the controller as they are, counting up from 1, so progress is 4 and default is
// 6. Inserting or reordering a name changes what is sent.
enum SelfTest : std::uint32_t { selfTestAbort = 1, selfTestShort, selfTestLong, selfTestProgress, selfTestResults, selfTestDefault };

// Shared path of the self-test methods. The controller call gets the address of state for each
// operation, so callers with no interest in it still have to supply one.
Ret selfTest(const QorHardDrive& drive, const char* scope, const char* text, SelfTest operation, DISK_DIAGNOSTIC_STATE& state) {
    return driveCall(drive, scope, text, [&](void* handle, const RIR_STORAGE_DEVICE* device) {
        return RirOnlineDiskDiagnostic(handle, device, operation, &state);
    });
}

// ---- Spares ----

struct SpareChange {
    // Goes unchanged to RirFailoverSpace as its third argument and must match the constant named
    // in text.
    std::uint32_t operation;
    // Names the call in the error report if it fails.
    const char* text;
};
// The numbers are not consecutive: 0 and 1 act on one logical drive, while 3, 4 and 8 are used
// without one.
constexpr SpareChange addDedicated{0, "RirFailoverSpace(x,x,RIR_FF_ADDFAILOVER,x,x)"},
    removeDedicated{1, "RirFailoverSpace(x,x,RIR_FF_REMOVEFAILOVER,x,x)"},
    addGlobal{3, "RirFailoverSpace(x,x,RIR_FF_ADD_GLOBAL_SPARE,x,x)"},
    removeGlobal{4, "RirFailoverSpace(x,x,RIR_FF_REMOVE_GLOBAL_SPARE,x,x)"},
    removeCandidate{8, "RirFailoverSpace(x,x,RIR_FF_REMOVE_CANDIDATE_SPARE,x,x)"};

// Makes one spare change for one drive. A null logicalDrive becomes a null container, as the
// global and candidate operations use it. The device is taken by value because the call wants a
// pointer it may write through, and the record in the snapshot has to stay as it is.
void changeSpare(void* handle, const SpareChange& change, const QorBasicLogicalDrive* logicalDrive, RIR_STORAGE_DEVICE device) {
    std::uint32_t count = 1;
    const tag_RIR_CONTAINER* container = logicalDrive ? logicalDrive->getContainer() : nullptr;
    mustSucceed(change.text, RirFailoverSpace(handle, container, change.operation, &count, &device));
}

// The class name is compared before the static_cast, which would otherwise be undefined for an
// object of another class. Null goes in and comes out as null.
QorBasicLogicalDrive* asOwn(RaidObject* object) {
    const bool own = object && object->isInstanceOf(QorBasicLogicalDrive::kClass.name);
    return own ? static_cast<QorBasicLogicalDrive*>(object) : nullptr;
}

// Resolves addresses in their given order and stops at the first that leads to no logical drive of
// this implementation. An empty collection gives an empty vector, which the callers have to
// handle.
std::vector<QorBasicLogicalDrive*> logicalDrivesAt(const QorAdapter& adapter, const AddrCollection& addresses, const char* missing) {
    std::vector<QorBasicLogicalDrive*> found;
    for (const Addr& address : addresses) {
        found.push_back(asOwn(adapter.getChild(address, true)));
        // One test covers both cases, nothing at the address and an object of another class,
        // because asOwn turns both into null.
        if (!found.back()) badParam(missing, 0);
    }
    return found;
}

// A drive is a spare for all logical drives or for some.
const RIR_STORAGE_DEVICE_INFO& recordOfSpare(const QorHardDrive& drive, EnumSpareType otherKind) {
    // Checked first, so a drive that may not become a spare is refused before its record is used.
    // The returned reference points into the attachment and is valid only as long as that is.
    drive.getQorAdapter()->needsTakeable(drive, QorAdapter::Fate::spare);
    // Callers pass the kind they do not want: createGlobalHotSpare passes spareDedicated. A drive
    // that is already a spare of the wanted kind gets through and can take on further logical
    // drives.
    if (drive.getSpareType() == otherKind) badParam("The drive is a spare of the other kind", otherKind);
    return *needAttachment(drive, noAttachment).getRirInfo();
}

void needFit(const HardDrive& spare, const LogicalDrive& logicalDrive) {
    // Both sizes pass through the same helper, so they are compared on equal terms. A spare with
    // 4096-byte blocks is refused for a logical drive with 512-byte blocks.
    if (blockSizeOr512(spare.getBlockSize()) != blockSizeOr512(logicalDrive.getBlockSize()))
        badParam("The block size of the logical drive is not that of the spare", static_cast<std::int32_t>(logicalDrive.getBlockSize()));
    // The value of fit goes into the error, so the caller can tell why the drive does not suit.
    if (const SpareFit fit = spare.fitAsSpare(logicalDrive); fit != SpareFit::good)
        badParam("The drive cannot protect the logical drive", static_cast<std::int32_t>(fit));
}

} // namespace

// Starts as a ready drive with empty texts and an unknown cache mode. It asks the controller
// nothing.
QorHardDrive::QorHardDrive(QorAdapter* adapter, Channel* channel, std::uint32_t deviceID, std::uint64_t size)
    : HardDrive(adapter, channel, deviceID, size, driveReady, "", "", "", "", false, driveCacheUnknown, false, false, false, "", false),
      qorAdapter(adapter) {
    const StorDebugTracer trace(storLibQor, 0x8020, "QorHardDrive::QorHardDrive(QorAdapter *, ...)");
}

// Copies the drive into another adapter and channel. Operations that need the attachment are
// refused until the copy gets its own, and imageFile starts empty.
QorHardDrive::QorHardDrive(QorAdapter* adapter, Channel* channel, const QorHardDrive& other)
    : HardDrive(adapter, channel, other), qorAdapter(adapter) {
    const StorDebugTracer trace(storLibQor, 0x8020, "QorHardDrive::QorHardDrive(QorAdapter *, ...)");
    maxUsableBlocks = other.maxUsableBlocks;
}

// Unlike the copying constructor, which is given an adapter, assignment also takes over the
// adapter pointer of the other drive.
QorHardDrive& QorHardDrive::operator=(const QorHardDrive& other) {
    HardDrive::operator=(other);
    qorAdapter = other.qorAdapter;
    return *this;
}

QorHardDrive::~QorHardDrive() { const StorDebugTracer trace(storLibQor, 0x8020, "QorHardDrive::~QorHardDrive()"); }

// Only two states can be requested. Rebuilding starts a verify with replacement on the whole
// device, while failed is applied partition by partition.
Ret QorHardDrive::setState(EnumPhysicalDeviceState requested) {
    return guarded("QorHardDrive::setState()", [&] {
        if (requested != driveFailed && requested != driveRebuilding) badParam("invalid (HardDrive) state", requested);
        const WriteHandle handle(*this);
        const RIR_STORAGE_DEVICE& device = *needAttachment(*this, "HardDrive had no RIR attachment").getStorageDevice();
        if (requested == driveRebuilding)
            return apiResult("RirStorageDevice2(x,x,RIR_SDO_VERIFY_REPLACE,x,x)",
                             RirStorageDevice2(handle, &device, RIR_SDO_VERIFY_REPLACE, nullptr, 0));
        for (const Chunk* chunk : chunks) {
            // Chunks of other classes and chunks without a consumer are passed over. A drive with
            // nothing but those reports success though no partition was failed.
            if (!chunk->isInstanceOf(QorChunk::kClass.name) || !chunk->getConsumer()) continue;
            // The controller wants offset and length in bytes, while chunks count sectors. With
            // 512-byte blocks, start sector 2048 becomes byte 1048576.
            const RIR_STORAGE_DEVICE_SPACE space{device, blocksToBytes(chunk->getStartSector(), blockSize),
                                                 blocksToBytes(chunk->getNumSector(), blockSize)};
            // A failure ends the loop here. Partitions failed in earlier rounds are not restored.
            mustSucceed("RirFailPartition(x,x,x)", RirFailPartition(handle, 1, &space));
        }
        return Ret();
    });
}

// The Ret tells whether the command was delivered. The drive's own answer is the SCSI status in
// the command, which callers have to check as well, as GetWriteCacheSetting does.
Ret QorHardDrive::scsiPassThruCommand(SCSICommand& command) {
    return guarded("QorHardDrive::scsiPassThruCommand()", [&] {
        QorPhysicalDeviceAttach& attachment = needAttachment(*this, noAttachment);
        const StorDebugTracer trace(storLibQor, 0x20, "QorHardDrive::scsiPassThruCommand()  calling doScsiPassThru()");
        Ret result;
        attachment.doScsiPassThru(command, result);
        return result;
    });
}

Ret QorHardDrive::identifyDevice(bool on) {
    return guarded("QorHardDrive::identifyDevice(bool)", [&] {
        Ret result;
        // The attachment does the work and leaves its outcome in result, so result has to be
        // returned and not a fresh Ret.
        needAttachment(*this, "pAttach==NULL").identifyDevice(on, result);
        return result;
    });
}

Ret QorHardDrive::setWriteCacheEnable(bool on) {
    return driveCall(*this, "QorHardDrive::setWriteCacheEnable()", "RirStorageDevice2()",
                     [&](void* handle, const RIR_STORAGE_DEVICE* device) {
                         // The operation is named both in the block and as an argument, and the
                         // two must agree. The third field carries the switch, 1 for on and 0 for
                         // off.
                         const RIR_STORAGE_DEVICE_PARAMS params{RIR_SDO_CACHE_POLICY, 0, on, {}};
                         return RirStorageDevice2(handle, device, RIR_SDO_CACHE_POLICY, &params, 0);
                     });
}

Ret QorHardDrive::setPhysicalDriveCache(EnumHardDriveCacheMode mode) {
    const StorDebugTracer trace(storLibQor, 0x20, "QorHardDrive::setPhysicalDriveCache()");
    // Only driveWriteBack turns the cache on. Any other mode, driveCacheUnknown included, turns it
    // off.
    return setWriteCacheEnable(mode == driveWriteBack);
}

Ret QorHardDrive::initializeHardDrive() {
    return driveCall(*this, "QorHardDrive::initializeHardDrive()", "RirInitStorageDeviceForRir()",
                     [&](void* handle, const RIR_STORAGE_DEVICE* device) {
                         // Runs inside the call, when the write handle is already there, so the
                         // check comes directly before the drive is initialized.
                         qorAdapter->needsTakeable(*this, QorAdapter::Fate::prepared);
                         return RirInitStorageDeviceForRir(handle, 1, device, 1);
                     });
}

Ret QorHardDrive::downHardDrive(bool down) {
    return driveCall(*this, "QorHardDrive::downHardDrive()",
                     down ? "RirStorageDevice2(x,x,RIR_SDO_FORCE_DOWN_DEVICE,x,x)" : "RirStorageDevice2(x,x,RIR_SDO_ENABLE_DEVICE,x,x)",
                     [&](void* handle, const RIR_STORAGE_DEVICE* device) {
                         // Only taking a drive down needs the check. Enabling a drive goes ahead
                         // whatever the drive is used for.
                         if (down) qorAdapter->needsTakeable(*this, QorAdapter::Fate::prepared);
                         return RirStorageDevice2(handle, device, down ? RIR_SDO_FORCE_DOWN_DEVICE : RIR_SDO_ENABLE_DEVICE, nullptr, 0);
                     });
}

Ret QorHardDrive::startTask(EnumHardDriveTask task, const char* password) {
    return guarded("QorHardDrive::startTask()", [&] {
        // Indexed by the distance from driveTaskVerify, so the order must follow
        // EnumHardDriveTask. Both kinds of secure erase lead to the same operation.
        static constexpr RIR_DEVICE_OPERATION operations[] = {RIR_SDO_VERIFY, RIR_SDO_VERIFY_REPLACE, RIR_SDO_ZERO, RIR_SDO_SECURE_ERASE,
                                                              RIR_SDO_SECURE_ERASE};
        const RIR_STORAGE_DEVICE* device = needAttachment(*this, noAttachment).getStorageDevice();
        // Must come before the table access below, which has no bounds check of its own.
        if (task < driveTaskVerify || task > driveTaskATASecureErase) badParam("Invalid hard drive task type.", task);
        const RIR_DEVICE_OPERATION operation = operations[task - driveTaskVerify];
        // A controller without the feature is answered with retNotSupported before anything is
        // opened or checked further.
        if (operation == RIR_SDO_SECURE_ERASE && !qorAdapter->getFeature(featSecureErase)) return Ret(retNotSupported);
        // Zeroing and erasing destroy the contents, so the drive must be free for that. The two
        // verify operations skip the check and can run on a drive in use.
        if (operation == RIR_SDO_ZERO || operation == RIR_SDO_SECURE_ERASE) qorAdapter->needsTakeable(*this, QorAdapter::Fate::erased);
        // The password is copied for any task, so one that is too long is refused even for a
        // verify.
        const RIR_STORAGE_DEVICE_PARAMS params = paramsWith(operation, password);
        const bool unused = getState() == driveReady || getState() == driveRaw; // and must still be that when it is erased
        return writeCall(*this, "RirStorageDevice2(x,x,x,x,x)",
                         [&](void* handle) { return RirStorageDevice2(handle, device, operation, &params, unused); });
    });
}

Ret QorHardDrive::startDiskDiagnostic(EnumDiskDiagType type) {
    DISK_DIAGNOSTIC_STATE unused{};
    // Type 1 gives the short test, 2 the long one, and any other value the controller's default
    // test instead of an error.
    return selfTest(*this, "QorHardDrive::startDiskDiagnostic()", "RirOnlineDiskDiagnostic(START)",
                    type == 1   ? selfTestShort
                    : type == 2 ? selfTestLong
                                : selfTestDefault,
                    unused);
}

Ret QorHardDrive::abortDiskDiagnostic() {
    DISK_DIAGNOSTIC_STATE unused{};
    return selfTest(*this, "QorHardDrive::abortDiskDiagnostic()", "RirOnlineDiskDiagnostic(ABORT)", selfTestAbort, unused);
}

Ret QorHardDrive::getDiskDiagnosticProgress(DISK_DIAGNOSTIC_STATE& state) {
    // The caller's state goes directly to the controller call, and the same holds for the results
    // below.
    return selfTest(*this, "QorHardDrive::getDiskDiagnosticProgress()", "RirOnlineDiskDiagnostic(GET_PROGRESS)", selfTestProgress, state);
}

Ret QorHardDrive::getDiskDiagnosticResults(DISK_DIAGNOSTIC_STATE& state) {
    return selfTest(*this, "QorHardDrive::getDiskDiagnosticResults()", "RirOnlineDiskDiagnostic", selfTestResults, state);
}

// Reports on one task of the drive. It reads through the adapter's shared handle and opens no
// write handle, so it can be polled.
Ret QorHardDrive::getProgress(Progress& progress) {
    return guarded("QorHardDrive::getProgress(Progress&)", [&] {
        const RIR_STORAGE_DEVICE* device = needAttachment(*this, "pAttach==NULL").getStorageDevice();
        progress.setDeviceAddr(getAddr());
        void* const handle = qorAdapter->getAdapterHandle();
        std::vector<RIR_TASK_DESCRIPTOR> tasks;
        mustSucceed("RirGetTaskList()", readTasks(handle, device, nullptr, tasks));
        Ret result;
        // No task is a success: progress then holds the drive's address, and its task ID and type
        // are left as the caller passed them.
        if (tasks.empty()) return result;
        // Only the first task counts. Its ID and type must be set before QorGetTaskDetails, which
        // looks the task up by that ID and may refine the type.
        progress.setTaskID(static_cast<std::int32_t>(tasks.front().taskId));
        progress.setType(QorGetTaskType(&tasks.front()));
        QorGetTaskDetails(handle, progress, result);
        return result;
    });
}

Ret QorHardDrive::getProgress(ProgressCollection& list) {
    const StorDebugTracer trace(storLibQor, 0x20, "QorHardDrive::getProgress(ProgressCollection&)");
    // The base class does the collecting; this override adds the trace.
    return HardDrive::getProgress(list);
}

// Returns a count and not a Ret, so a missing attachment is logged instead of reported to the
// caller. Zero can mean no errors, no attachment or no SMART data.
std::int32_t QorHardDrive::getPfaWarn() {
    const QorPhysicalDeviceAttach* attachment = attachmentOf(*this);
    if (!attachment) QorErrorPrintf(__FILE__, __LINE__, "*** Bad Parameter: %s, paramValue=%d ***", "HardDrive had no RIR attachment", 0);
    const RIR_SMART_DATA* smart = attachment ? attachment->getSmartInfo() : nullptr;
    return smart ? static_cast<std::int32_t>(smart->rirSmartErrorCount) : 0;
}

Ret QorHardDrive::setATASecurePassword(const char* password) {
    return changePassword(*this, "QorHardDrive::setATASecurePassword()", password, true);
}

Ret QorHardDrive::clearATASecurePassword(const char* password) {
    return changePassword(*this, "QorHardDrive::clearATASecurePassword()", password, false);
}

Ret QorHardDrive::SetWearOutParams(std::uint32_t first, std::uint32_t second, std::uint32_t third) {
    // The device is left out of the call, which gets just the handle and the three values.
    // driveCall still insists on an attachment.
    return driveCall(*this, "QorHardDrive::SetWearOutParams()", "RIRSetWearOutParams()",
                     [&](void* handle, const RIR_STORAGE_DEVICE*) { return RIRSetWearOutParams(handle, first, second, third); });
}

// Reads the drive's caching page and stores the result in writeCacheEnable. Unlike the controller
// calls above, it updates the object itself.
Ret QorHardDrive::GetWriteCacheSetting() {
    const StorDebugTracer trace(storLibQor, 0x20, "QorHardDrive::GetWriteCacheSetting()");
    // The stored mode stays as it is, and the caller sees success.
    if (!writeCacheEnableSupported) return Ret();
    constexpr unsigned char cachingPage = 8, writeCacheOn = 4;
    SCSICommand command;
    command.initModeSense(cachingPage);
    const Ret result = scsiPassThruCommand(command);
    // Delivery is checked first, since without it the SCSI status and the read data mean nothing.
    if (result.getReturn() != retSuccess) return result;
    QorTracePrintf(" doScsiPassThru- successful");
    if (command.getScsiStatus()) return result; // the drive has refused: there is no page
    // Byte 6 is the page's third byte after a four-byte mode header with no block descriptor. Bit
    // value 4 decides: 0x14 gives write back, 0x10 write through.
    writeCacheEnable = command.getReadData().getByte(6) & writeCacheOn ? driveWriteBack : driveWriteThrough;
    return result;
}

Ret QorHardDrive::getSCSIPowerManagementState() {
    const StorDebugTracer trace(storLibQor, 0x20, "QorHardDrive::getSCSIPowerManagementState()");
    return Ret();
}

Ret QorHardDrive::createGlobalHotSpare() {
    return guarded("QorHardDrive::createGlobalHotSpare()", [&] {
        // The record is fetched and the drive checked before the write handle is opened, so a
        // refusal touches nothing.
        const RIR_STORAGE_DEVICE_INFO& info = recordOfSpare(*this, spareDedicated);
        const WriteHandle handle(*this);
        // Must precede the spare change, because a drive that is still unprepared has to be
        // initialized for the controller first.
        prepareDrives(handle, {&info});
        changeSpare(handle, addGlobal, nullptr, info.device);
    });
}

Ret QorHardDrive::createAssignedHotSpare(const AddrCollection& addresses) {
    return guarded("QorHardDrive::createAssignedHotSpare(const AddrCollection &)", [&] {
        const RIR_STORAGE_DEVICE_INFO& info = recordOfSpare(*this, spareGlobal);
        const auto protectedDrives = logicalDrivesAt(*qorAdapter, addresses, "pQorLogical==NULL");
        // An empty list ends as a success with no change, though the drive itself has already been
        // checked.
        if (protectedDrives.empty()) return;
        // All logical drives are checked before the first change, so one that does not fit cannot
        // leave the spare assigned to only some of them.
        for (const QorBasicLogicalDrive* logicalDrive : protectedDrives) needFit(*this, *logicalDrive);
        const WriteHandle handle(*this);
        prepareDrives(handle, {&info});
        // One call for each logical drive on the same handle. If one fails, the assignments made
        // before it remain.
        for (const QorBasicLogicalDrive* logicalDrive : protectedDrives) changeSpare(handle, addDedicated, logicalDrive, info.device);
    });
}

Ret QorHardDrive::createAssignedHotSpare(LogicalDrive* logicalDrive) {
    return guarded("QorHardDrive::createAssignedHotSpare(LogicalDrive *)", [&] {
        if (!logicalDrive) badParam("pLogicalDriveIN==NULL", 0);
        const QorBasicLogicalDrive* own = asOwn(logicalDrive);
        // Covers logical drives of other classes, which have no container to pass to the
        // controller.
        if (!own) badParam("pLogicalDriveIN parameter is not an QorBasicLogicalDrive", 0);
        needFit(*this, *own);
        const RIR_STORAGE_DEVICE_INFO& info = recordOfSpare(*this, spareGlobal);
        const WriteHandle handle(*this);
        prepareDrives(handle, {&info});
        changeSpare(handle, addDedicated, own, info.device);
    });
}

// Candidate spares cannot be created here, but deleteHotSpare removes one that the controller
// reports.
Ret QorHardDrive::createCandidateHotSpare() { return Ret(retNotSupported); }

// Takes away each kind of spare role the drive has. The tests are independent, so a drive with
// several roles loses them one after another, and a drive with none ends as a success.
Ret QorHardDrive::deleteHotSpare() {
    return guarded("QorHardDrive::deleteHotSpare()", [&] {
        const RIR_STORAGE_DEVICE_INFO& info = *needAttachment(*this, noAttachment).getRirInfo();
        const WriteHandle handle(*this);
        if (info.rirIsCandidateSpare) changeSpare(handle, removeCandidate, nullptr, info.device);
        if (qorAdapter->isGlobalSpare(*this)) changeSpare(handle, removeGlobal, nullptr, info.device);
        // Dedicated protection is removed one logical drive at a time, because that operation
        // needs a container. Entries of other classes are skipped.
        for (LogicalDrive* logicalDrive : assignedLogicals)
            if (const QorBasicLogicalDrive* own = asOwn(logicalDrive)) changeSpare(handle, removeDedicated, own, info.device);
    });
}

Ret QorHardDrive::deleteAssignedHotSpare(const AddrCollection& addresses) {
    return guarded("QorHardDrive::deleteAssignedHotSpare(const AddrCollection &)", [&] {
        if (spareType != spareDedicated) badParam("spareType != SPARE_DEDICATED", spareType);
        const auto given = logicalDrivesAt(*qorAdapter, addresses, "Invalid logical drive specified");
        for (const QorBasicLogicalDrive* logicalDrive : given) {
            // Compares container numbers instead of pointers, so two objects that stand for the
            // same container count as equal.
            const auto same = [&](LogicalDrive* other) {
                const QorBasicLogicalDrive* own = asOwn(other);
                return own && own->getContainer()->number == logicalDrive->getContainer()->number;
            };
            // The whole list is checked before the handle is opened. One logical drive that this
            // spare does not protect stops the request with nothing removed.
            if (std::ranges::none_of(assignedLogicals, same)) badParam("Logical drive not protected by spare", 0);
        }
        const RIR_STORAGE_DEVICE_INFO& info = *needAttachment(*this, noAttachment).getRirInfo();
        const WriteHandle handle(*this);
        for (const QorBasicLogicalDrive* logicalDrive : given) changeSpare(handle, removeDedicated, logicalDrive, info.device);
    });
}

Ret QorHardDrive::createJBOD() {
    return guarded("QorHardDrive::createJBOD()", [&] {
        const RIR_STORAGE_DEVICE* device = needAttachment(*this, "pAttach==NULL").getStorageDevice();
        // Both adapter checks come before the write, so a refusal leaves the drive as it was.
        qorAdapter->needsTakeable(*this, QorAdapter::Fate::prepared);
        qorAdapter->needsAllLogicalDrives();
        return writeCall(*this, "RirCreateJBOD()", [&](void* handle) { return RirCreateJBOD(handle, device); });
    });
}

// Needs just the attachment. The adapter checks that createJBOD makes are not repeated here.
Ret QorHardDrive::deleteJBOD() {
    return guarded("QorHardDrive::deleteJBOD()", [&] {
        const RIR_STORAGE_DEVICE* device = needAttachment(*this, "pAttach==NULL").getStorageDevice();
        return writeCall(*this, "RirDeleteJBOD()", [&](void* handle) { return RirDeleteJBOD(handle, device); });
    });
}
