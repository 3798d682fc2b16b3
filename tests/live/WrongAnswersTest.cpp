// Every call of the controller API and every operation of the library, while the controller answers anything at all, or not:
// each comes back and leaves a controller that can be used. Memory errors show under the sanitizers.
#include <unistd.h>

#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <deque>
#include <memory>
#include <random>
#include <tuple>
#include <type_traits>

#include "storlib/util/LogicalDriveSpec.h"
#include "storlib/util/Progress.h"
#include "storlib/util/SCSICommand.h"
#include "storlib/util/StorEvent.h"
#include "tests/live/LiveController.h"

namespace {

// A seed makes one call, so a test makes 12 times as many calls as its list is long. tryAll() goes
// through three sizes of arguments, which gives each entry 4 turns with each size.
constexpr std::uint32_t rounds = 12; // of all calls
constexpr unsigned mostSeconds = 100;

// What is being called, for the alarm handler and the messages. It and the seed are global because
// a signal handler cannot be handed anything else. The pointer is set from __func__ and
// __PRETTY_FUNCTION__, whose texts last as long as the program.
const char* running = "";
std::uint32_t seed = 0;

// ---- Arguments ----

template <class Function>
struct Nothing;
// Takes the type of a function pointer apart and offers call() with the same signature, to be
// passed as a callback. It ignores its arguments and returns an empty R, or nothing where R is
// void.
template <class R, class... A>
struct Nothing<R (*)(A...)> {
    static R call(A...) {
        if constexpr (!std::is_void_v<R>) return R();
    }
};

// Values for one call: no number is above `most`, and every pointer has room for that many elements.
class Arguments {
public:
    // The same seed and size give the same values again as long as the draws come in the same
    // order. One more draw anywhere changes those after it.
    Arguments(std::uint32_t seed, std::uint32_t most) : random(seed), most(most) {}
    ~Arguments() {
        for (char*& text : texts) delete[] text;
    }

    std::uint32_t below(std::uint32_t n) { return std::uint32_t(random()) % n; }

    template <class T>
    T make() {
        // The order of the cases matters. const char* and char** are pointers too and would
        // otherwise end in the general case below, the first as an empty text, the second with a
        // target that nobody frees. The path is that of the file which the fixture writes.
        if constexpr (std::is_same_v<T, const char*>) {
            return below(2) ? "/tmp/image" : "a name";
        } else if constexpr (std::is_same_v<T, char**>) {
            return &texts.emplace_back(nullptr);
        } else if constexpr (std::is_pointer_v<T>) {
            using Pointee = std::remove_cv_t<std::remove_pointer_t<T>>;
            if constexpr (std::is_function_v<Pointee>) {
                return &Nothing<T>::call;
            } else if constexpr (std::is_void_v<Pointee> || std::is_same_v<Pointee, char>) {
                return static_cast<T>(room(512 + most)); // some have a fixed size
            } else {
                constexpr std::size_t largest = 2 << 20;
                // Keeps an array within 2 MiB: of elements with 4096 bytes it has 512, even when
                // `most` is 4096. An element above that limit still gets its one place. There is
                // room for at least four, and at most 64 are filled; the others stay zero.
                const std::size_t count = std::max<std::size_t>(1, std::min<std::size_t>(most, largest / sizeof(Pointee)));
                auto* elements = static_cast<Pointee*>(room(std::max<std::size_t>(count, 4) * sizeof(Pointee)));
                for (std::size_t i = 0; i < std::min<std::size_t>(count, 64); ++i) fill(elements[i]);
                return elements;
            }
        } else {
            T value{};
            fill(value);
            return value;
        }
    }

    void fill(auto& value) {
        using T = std::remove_reference_t<decltype(value)>;
        if constexpr (std::is_same_v<T, bool>) {
            value = below(2);
        } else if constexpr (std::is_arithmetic_v<T> || std::is_enum_v<T>) {
            // Three times in four a number from 0 to 8, otherwise one up to and including `most`.
            // An enum can thus get a value that has no name. Class types without an overload of
            // their own pass through here unchanged and stay as make() created them.
            value = T(below(4) ? below(std::min(most, 8U) + 1) : below(most + 1));
        }
    }
    void fill(char&) {} // texts stay empty
    void fill(tag_RIR_CONTAINER& id) {
        // The snapshot tests find 0 to 2 and 63 in use and 3 free. The other two parts of the id
        // are read from the simulated controller at this moment, so the id fits what it holds now
        // and not just what it held at the start.
        const std::uint32_t number = std::array{0, 1, 2, 3, 63}[below(5)];
        id = {number, uvosim::controller().ld[number].info.uid, uvosim::controller().serial[0]};
    }
    void fill(RIR_STORAGE_DEVICE& device) { device.target = 8 + below(14); }
    void fill(RIR_STORAGE_DEVICE_INFO& info) { fill(info.device); }
    void fill(RIR_PARTITION& space) {
        fill(space.device);
        // Bytes are wanted here, while the ChunkSpec below names the same place in blocks of 512.
        // The braces make the product 64 bits wide: 600,000,128 * 512 is 307,200,065,536, too much
        // for 32.
        space.start = std::uint64_t{600'000'128} * 512;
        space.size = std::uint64_t{1'048'576} * 512;
    }
    void fill(Addr& address) {
        const std::uint32_t target = 8 + below(12);
        // The result is controller 0 itself, one of its logical drives 0 to 3, a device at target
        // 8 to 19, or the one at 30. The draws for the rows are made whichever row is taken, so
        // the choice does not shift the numbers that follow.
        const Addr objects[] = {Addr(0),
                                {0, kUnset, below(4), kUnset, kUnset, kUnset64, kUnset, kUnset},
                                {0, kUnset, kUnset, 0, target, kUnset64, kUnset, kUnset},
                                {0, kUnset, kUnset, 0, 30, kUnset64, kUnset, kUnset}};
        address = objects[below(std::size(objects))];
    }
    void fill(AddrCollection& list) {
        for (std::uint32_t i = below(4); i > 0; --i) list.push_back(make<Addr>());
    }
    template <class T>
    void fill(std::vector<T>& list) {
        if constexpr (std::is_arithmetic_v<T>) list.assign(below(4), below(4));
    }
    void fill(std::vector<ChunkSpec>& list) {
        // None to three chunks, all at the same place of their drives. The targets are drawn one
        // by one, so a drive can be named twice.
        for (std::uint32_t i = below(4); i > 0; --i) list.emplace_back(0, 8 + below(12), 600'000'128, 1'048'576, 0, chunkSegment);
    }
    void fill(LogicalDriveSpec& spec) {
        // The level is a number from 0 to 19, whether the enum has a name for it or not. The
        // chunks are added to what reset() leaves, so it has to come first.
        spec.reset(EnumRaidLevel(below(20)), stripeSizeDefault, "a name");
        fill(spec.chunks);
    }
    void fill(SCSICommand& command) { command.initInquiry(std::uint8_t(below(2) * 0x80)); }
    void fill(Buffer& buffer) { buffer.Alloc(most, false); }

    // Open to confuse(), which draws whole numbers from it. minstd_rand gives at most
    // 2,147,483,646, so the top bit is never set; numbers with that bit come from the list in
    // confuse().
    std::minstd_rand random;
    const std::uint32_t most;

private:
    // Zeroed by the empty parentheses. As each pointer gets an allocation of its own, the
    // sanitizer notices a write past the end of just this one. It lasts as long as the Arguments.
    void* room(std::size_t bytes) { return (memory.emplace_back(new std::uint8_t[bytes]())).get(); }

    std::deque<std::unique_ptr<std::uint8_t[]>> memory;
    // A deque, because make() hands out the addresses of its elements and emplace_back() leaves
    // them where they are. A vector could move them while a call still holds such an address.
    std::deque<char*> texts; // handed back by the library
};

// ---- Calls ----

using ApiCall = void (*)(Arguments&, void* handle);
using LibraryCall = void (*)(Arguments&, StorLibPlugin& library);

template <class R, class... A>
void callWith(Arguments& arguments, R (*function)(void*, A...), void* handle) {
    // Within braces the values are made from left to right, which keeps a seed repeatable. The
    // tuple holds them until the call is over. The status is dropped, as it does not matter what
    // the call answers, only that it comes back.
    std::tuple<A...> values{arguments.make<A>()...};
    std::apply([&](auto&... value) { function(handle, value...); }, values);
}
template <auto Function>
void api(Arguments& arguments, void* handle) {
    // This text contains the template argument and with it the name of the API function; __func__
    // would say "api" for each of them.
    running = __PRETTY_FUNCTION__;
    callWith(arguments, Function, handle);
}

template <class... A>
void callWith(Arguments& arguments, Ret (StorLibPlugin::*operation)(const Addr&, A...), StorLibPlugin& library) {
    const Addr address = arguments.make<Addr>();
    // Some operations take references, so the tuple holds plain values without const or reference,
    // and apply() passes them as variables that the operation can write to.
    std::tuple<std::remove_cvref_t<A>...> values{arguments.make<std::remove_cvref_t<A>>()...};
    std::apply([&](auto&... value) { (library.*operation)(address, value...); }, values);
}
template <auto Operation>
void operation(Arguments& arguments, StorLibPlugin& library) {
    running = __PRETTY_FUNCTION__;
    callWith(arguments, Operation, library);
}
// The one of several operations with a name whose first arguments are these.
template <class... A>
constexpr auto taking(Ret (StorLibPlugin::*operation)(const Addr&, A...)) {
    // Hands the pointer back unchanged. The parameter types written out at the call make the
    // compiler choose the overload: setDataScrubRate is listed once with EnumPriorityLevel and
    // once with std::uint32_t.
    return operation;
}

void enclosure(Arguments& arguments, void* handle) {
    running = __func__;
    struct Request {
        std::int32_t command, subCommand;
    };
    // Written out because drawn numbers would not get here: fill() goes no higher than 4096, while
    // 0x2000 is 8192.
    constexpr Request requests[] = {{1, 0}, {7, 0}, {9, 0}, {2, 0x240}, {2, 0x280}, {2, 0x285}, {3, 0x402}, {100, 0x2000}, {100, 0x2002}};
    RIR_ENCLOSURE_MGT request{};
    const auto [command, subCommand] = requests[arguments.below(std::size(requests))];
    request.command = command;
    request.subCommand = subCommand;
    request.parameters[0] = arguments.below(3);
    if (command == 100 || subCommand == 0x280) request.setBuffer(arguments.make<void*>(), arguments.most);
    RirEnclosureMgt(handle, &request);
}

void partitions(Arguments&, void* handle) {
    running = __func__;
    std::uint32_t count = 0;
    // Starts as null so that free() does nothing when the call fails without a list.
    RIR_PARTITION_CACHE_ELEMENT* list = nullptr;
    RirGetSortedPartitionList(handle, &count, &list);
    std::free(list);
}

void connectorMap(Arguments&, void* handle) {
    running = __func__;
    std::uint32_t size = 0;
    if (RirGetConnectorMapSize(handle, &size) != 1) return;
    // Exactly as large as the controller said, which may itself be a changed answer. If more than
    // that is written, the sanitizer shows it.
    std::vector<std::uint8_t> map(size);
    RirGetConnectorMap(handle, map.data());
}

void removal(Arguments& arguments, void* handle) {
    running = __func__;
    const auto number = int(arguments.below(4));
    FAOS_CTR_REMOVE_BASE* record = nullptr;
    // The two calls belong together: the second gets the record that the first prepared, so it
    // runs only after a 1. The change below works in the same way.
    if (RirPrepareCtrForRemoval(handle, number, 1, 0, &record) == 1) RirCtrRemovalComplete(handle, number, int(arguments.below(2)), record);
    FAOS_CTR_CHANGE_BASE* change = nullptr;
    if (RirPrepareCtrForChange(handle, std::uint32_t(number), &change) == 1) RirCtrChangeComplete(handle, number, 0, change);
}

void flash(Arguments& arguments, void* handle) {
    running = __func__;
    const auto images = std::make_unique<std::uint8_t[]>(flashBufferSize);
    // The result is not looked at, so the update also runs when the file gave no image. The buffer
    // was zeroed by make_unique and then holds no random bytes.
    RirCreateUFIfromFile(handle, "/tmp/image", images.get());
    RirUpdateFlashImages(images.get(), arguments.below(4), handle, 0);
}

void opening(Arguments& arguments, void*) {
    running = __func__;
    RirEnumAdaptersA("", "", nullptr, [](RIR_STATUS, _tagRIR_ADAPTER_ENUM_INFO*, void*) { return RIR_STS_SUCCESS; });
    void* other = nullptr;
    // This opens a second connection and leaves the handle of the test alone. Closing it matters,
    // as open ones would pile up over the rounds, but there is something to close only after a 1.
    // The access is a number from 0 to 6.
    if (RirOpenAdapter2A("uvo0", "", rirBuild, RIR_ACCESS(arguments.below(7)), 1, nullptr, nullptr, &other, nullptr) == 1)
        RirCloseAdapter(other);
}

// clang-format off
constexpr ApiCall apiCalls[] = {
    opening, enclosure, partitions, connectorMap, removal, flash,
    api<RirGetHandleFromSerial>, api<RirGetIndexFromSerial>, api<static_cast<RIR_STATUS (*)(void*, std::uint32_t, void**)>(RirGetHandleFromIndex)>, api<RirSendReceiveFib>,
    api<RirGetGeneralInformation>, api<RirGetGeneralInformation2>, api<RirGetGeneralInformation2Ex>, api<RirStartGetConfig>,
    api<RirGetAdapterOemId>, api<RirRefreshSupportedRAIDFeatures>, api<RirSetControllerDeviceCachePolicy>, api<RirGetChannelEnumInfo>,
    api<RirGetAdapterProperties>, api<RirSetAdapterProperty>, api<RirClearPpiTable>, api<RirClearControllerNvsRam>,
    api<RirResetController>, api<RirGetContainerInfo>, api<RirGetContainerInfo2>, api<RirGetRirPartitionInfo>, api<RirCheckFreeSpace>,
    api<RirGetContainerUsage>, api<RirForcePartitionCacheUpdate>, api<RirCommitDriveConfiguration>, api<RirCreateLogicalDrive>,
    api<RirCreatePrimaryContainer>, api<RirCreateRAID50>, api<RirCreateRAID60>, api<RirCreateSecondaryContainer>, api<RirContainer>,
    api<RirDeleteMultipleContainer>, api<deletePhantomContainerPartitions>, api<RirMorphContainer>, api<RirGrowPrimaryVolumeSet>,
    api<RirCreateMirrorFromVolume>, api<RirMirror>, api<RirContainerForceOnline>, api<RirContainerSwapDrives>,
    api<RirContainerSetPowerManagement>, api<RirVerifyContainer>, api<RirVerifyContainer2>, api<RirVerifyContainerGetInfo>,
    api<RirVerifyContainerGetInfo2>, api<RirContainerSetCacheParams>, api<RirContainerGetCacheParams>, api<RirContainerGetCacheMode>,
    api<RirReleaseContainerCache>, api<RirContainerSetITPCacheSettings>, api<RirContainerSetTesselWriteCacheSettings>,
    api<RirTesselWriteCacheDisableAll>, api<RirStorageDeviceSetCachePool>, api<RirHasDirtyData>, api<RirHasDirtyDataContainer>,
    api<RirClearTesselPool>, api<RirGetTesselFeatures>, api<RirGetTesselIndexList>, api<RirStartTesselBgCheck>, api<static_cast<RIR_STATUS (*)(void*, int, int)>(RirExposeCtrToOs)>,
    api<RirGetStorageDeviceInfo>, api<RirGetSmartData>, api<RirGetDiskSasPhyInfo>, api<RirStorageDevice2>, api<RirSendScsiCommand>,
    api<RirOnlineDiskDiagnostic>, api<RirCreateJBOD>, api<RirDeleteJBOD>, api<RIRSetWearOutParams>, api<RirInitStorageDeviceForRir>,
    api<RirInitStorageDeviceSetForRir>, api<RirProtectStorageDeviceSet>, api<RirFailoverSpace>, api<RirNewFailoverSpace>,
    api<RirFailoverSpaceByUniqueCtrID>, api<RirNewFailoverSpaceByUniqueCtrID>, api<RirFailPartition>, api<RirSetAutomaticFailover>,
    api<RirGetAutomaticFailover>, api<RirPollForEvent>, api<RirRegisterGeneralCallback>, api<RirGetTaskList>, api<RirGetTaskDetails>,
    api<RirTask>, api<RirWaitForTaskComplete>, api<RirGetTaskProgress>, api<RirGetSasPhyInfo>, api<RirGetExpanderList>,
    api<RirGetPreservedLogicalDriveInfo>, api<RirGetPhySASDfeInfo>, api<RirSendSmpCommand>, api<RirClearPreservedLogicalDriveCache>,
    api<RirGetPerfModeParams>, api<RirSetPerfModeParams>, api<RirGetStatisticData>, api<RirGetInternalLogInfo>,
    api<RirGetInternalLogData>, api<RirGetHardwareTest>, api<RirStartHardwareTest>, api<RirNvram>, api<RirBattery>, api<RirAlarm>,
    api<RirSetCopyback>, api<RirGetCopyback>, api<RirPauseResumeIo>, api<RirPauseResumeIoStatus>, api<RirPauseResumeIoStatusEx>,
    api<RirResetScsiBus>, api<RirResetScsiBusEx>, api<RirNTLinkForContainer>, api<RirLinkForContainerExInternal>,
    api<RirGetDriveLetterUsage>, api<RirGetDriveLetterUsageEx>, api<RirExposeNewPhysicalSpace>, api<RirSetUiThreadCallBack>,
    api<RirInvokeSetBiosParamsCommand>, api<RirInvokeSetBootDevice>, api<RirInvokeCpldCommand>, api<RirClearDriveErrorTable>,
    api<RirGetDriveErrorTable>, api<RirGetDriveErrorTableSize>, api<RirGetDriveErrorTable2>, api<RirClearDeadDriveLog>,
    api<RirGetDeadDriveLog>, api<RirGetDeadDriveLog2>, api<RirGetVersionStatus>, api<RirGetNvramEventLog>, api<RirResetNvramEventLog>,
    api<RirDiagnostic>, api<RirDiagnosticEx>, api<RirGetSmartHistoryBufferStatus>, api<RirGetSmartHistoryModuleCount>,
    api<RirGetSmartHistoryDescriptor>, api<RirGetSmartHistoryDictionary>, api<RirGetSmartHistoryBufferData>,
    api<RirOnlineControllerDiagnostic>, api<RirGetErrorTunableParamList>, api<RirSetErrorTunableProfile>, api<RirSetErrorTunableParams>,
    api<RirGetErrorTunableProfileID>, api<RirGetPCIIds>,
};

void snapshot(Arguments&, StorLibPlugin& library) {
    running = __func__;
    library.getSystemConfig();
}

void replay(Arguments& arguments, StorLibPlugin& library) {
    running = __func__;
    char* saved = nullptr;
    library.getUserConfig(&saved);
    // Saving meets the changed answers too and may give no text, in which case there is nothing to
    // play. playConfig() gets the address of the pointer, so freeBuffer() is handed whatever
    // stands in it afterwards.
    if (saved) library.playConfig(&saved, std::int32_t(std::strlen(saved)), EnumForceOption(arguments.below(2)), "/tmp/log", arguments.below(2));
    library.freeBuffer(saved);
}

void events(Arguments& arguments, StorLibPlugin& library) {
    running = __func__;
    StorEventCollection list(4, 4, 4096);
    library.getEvents(arguments.make<Addr>(), list);
}

using Plugin = StorLibPlugin;
// The snapshot stands here six times, so in 12 rounds it runs 72 times, each with another seed and
// thus other answers.
constexpr LibraryCall operations[] = {
    snapshot, snapshot, snapshot, snapshot, snapshot, snapshot, replay, events,
    operation<taking<std::uint32_t, char**>(&Plugin::getEvents)>,
    operation<taking<EnumLogTypeRequest, char**, std::uint32_t*, bool>(&Plugin::getControllerLog)>,
    operation<taking<EnumLogTypeRequest, char*, std::uint32_t&, bool>(&Plugin::getControllerLog)>,
    operation<taking<EnumLogTypeRequest, char*, std::uint32_t&, char*>(&Plugin::getControllerLog)>,
    operation<taking<EnumLogTypeRequest, char**, std::uint32_t*, char**>(&Plugin::getControllerLog)>,
    operation<taking<EnumPriorityLevel>(&Plugin::setDataScrubRate)>, operation<taking<std::uint32_t>(&Plugin::setDataScrubRate)>,
    operation<taking<char**>(&Plugin::getTasks)>, operation<taking<ProgressCollection&>(&Plugin::getTasks)>,
    operation<&Plugin::createLogicalDrive>, operation<&Plugin::setAlarmState>, operation<&Plugin::getAlarmState>,
    operation<&Plugin::setControllerConfiguration>, operation<&Plugin::getControllerConfiguration>,
    operation<&Plugin::clearControllerLog>, operation<&Plugin::getControllerInternalLogInfo>,
    operation<&Plugin::getControllerInternalLogData>, operation<&Plugin::setDataScrubActive>, operation<&Plugin::pauseResumeIO>,
    operation<&Plugin::upgradeControllerFirmware>, operation<&Plugin::upgradeSASDriveMicrocode>,
    operation<&Plugin::upgradeSATADriveMicrocode>, operation<&Plugin::upgradeSES2EnclosureFirmware>,
    operation<&Plugin::isControllerPaused>, operation<&Plugin::setAutoFailover>, operation<&Plugin::resetController>,
    operation<&Plugin::setControllerPhysicalDriveCache>, operation<&Plugin::setDefaultLDTaskPriority>,
    operation<&Plugin::setPerformanceMode>, operation<&Plugin::setPMControllerStayAwakePeriod>,
    operation<&Plugin::setPMControllerSpinupLimits>, operation<&Plugin::enableTesselCoherencyCheck>,
    operation<&Plugin::startTesselCoherencyCheck>, operation<&Plugin::clearControllerNvsRam>, operation<&Plugin::GetPerfModeParameters>,
    operation<&Plugin::SetPerfModeParameters>, operation<&Plugin::setLogicalDriveName>, operation<&Plugin::setLogicalDriveCache>,
    operation<&Plugin::startTask>, operation<&Plugin::setPhysicalDriveCache>, operation<&Plugin::synchronizeLogicalDrive>,
    operation<&Plugin::initializeLogicalDrive>, operation<&Plugin::deleteLogicalDrive>, operation<&Plugin::deleteMultipleLogicalDrives>,
    operation<&Plugin::deleteArray>, operation<&Plugin::setStripeSize>, operation<&Plugin::increaseLogicalDriveSize>,
    operation<&Plugin::modifyLogicalDrive>, operation<&Plugin::setLogicalDriveBootable>, operation<&Plugin::setLogicalDriveState>,
    operation<&Plugin::setPMLogicalDriveEnabled>, operation<&Plugin::setPMLogicalDriveTimers>, operation<&Plugin::createJBOD>,
    operation<&Plugin::deleteJBOD>, operation<&Plugin::setDeviceState>, operation<&Plugin::createGlobalHotSpare>,
    operation<&Plugin::createAssignedHotSpare>, operation<&Plugin::deleteHotSpare>, operation<&Plugin::deleteAssignedHotSpare>,
    operation<&Plugin::identifyDevice>, operation<&Plugin::initializeHardDrive>, operation<&Plugin::initializeHardDriveSet>,
    operation<&Plugin::protectHardDriveSet>, operation<&Plugin::scsiPassThruCommand>, operation<&Plugin::downHardDrive>,
    operation<&Plugin::syncRescan>, operation<&Plugin::asyncRescan>, operation<&Plugin::setTaskPriority>, operation<&Plugin::abortTask>,
    operation<&Plugin::testAllSpares>, operation<&Plugin::setCopyBack>, operation<&Plugin::setTesselWrite>,
    operation<&Plugin::startDiskDiagnostic>, operation<&Plugin::abortDiskDiagnostic>, operation<&Plugin::getDiskDiagnosticProgress>,
    operation<&Plugin::getDiskDiagnosticResults>, operation<&Plugin::startControllerDiagnostic>,
    operation<&Plugin::startBatteryCalibration>, operation<&Plugin::startHardDriveTask>, operation<&Plugin::clearPPITable>,
    operation<&Plugin::setSesControlBytes>, operation<&Plugin::addDriveToTesselPool>, operation<&Plugin::removeDriveFromTesselPool>,
    operation<&Plugin::clearTesselPool>, operation<&Plugin::isTesselHasDirtyData>, operation<&Plugin::setTesselPreferredCache>,
    operation<&Plugin::setPreferredTesselWriteCache>, operation<&Plugin::getTesselContainerList>,
    operation<&Plugin::setTesselFlushAndFetchRate>, operation<&Plugin::setDirtyPageThresholdValue>,
    operation<&Plugin::setTesselRWFactor>, operation<&Plugin::setSataNCQ>, operation<&Plugin::containerSwapDrives>,
    operation<&Plugin::getSmartStats>, operation<&Plugin::getSASSmartStats>, operation<&Plugin::getControllerStats>,
    operation<&Plugin::setStatisticDataCollectionMode>, operation<&Plugin::configureATAPassword>,
    operation<&Plugin::resetStatisticsCounters>, operation<&Plugin::setFunctionalMode>, operation<&Plugin::setConnectorFunctionalMode>,
    operation<&Plugin::updateVantixDeviceProperties>, operation<&Plugin::uninitializeHardDriveSet>,
    operation<&Plugin::setDDRCachePreservation>, operation<&Plugin::setGlobalPhysicalDevicesWriteCachePolicy>,
    operation<&Plugin::setMonitorLogSeverityLevel>, operation<&Plugin::setGlobalMaxSASPhyLinkRate>,
    operation<&Plugin::getErrorTunableParam>, operation<&Plugin::setErrorTunableParam>, operation<&Plugin::setErrorTunableProfile>,
    operation<&Plugin::runDiagnosticTest>, operation<&Plugin::setPbsiConfiguration>, operation<&Plugin::getPbsiConfiguration>,
};
// clang-format on

// ---- Answers ----

class WrongAnswers : public LiveController, public testing::WithParamInterface<const char*> {
protected:
    // The base class is complete before `fresh` is made, so the copy holds the controller as it
    // was set up, before any answer is changed.
    WrongAnswers() : LiveController(GetParam()), fresh(std::make_unique<uvosim::State>(uvosim::controller())) {
        write("/tmp/image", std::string(5000, 'x'));
        // A call that hangs cannot be left from outside, so the whole process ends. The seed and
        // the call are printed first, as they are what is needed to repeat the case.
        std::signal(SIGALRM, [](int) {
            std::fprintf(stderr, "No end: seed %u, %s\n", seed, running);
            std::abort();
        });
    }
    ~WrongAnswers() override { alarm(0); }

    // Changes up to 16 of the next answers, somewhere.
    static void confuse(Arguments& random) {
        // One entry is drawn with equal chance, so repeating 500 gives it weight: 8 of 28 entries,
        // or two changes in seven.
        constexpr std::uint32_t requests[] = {500,
                                              500,
                                              500,
                                              500,
                                              500,
                                              500,
                                              500,
                                              500,
                                              700,
                                              701,
                                              703,
                                              704,
                                              706,
                                              707,
                                              708,
                                              803,
                                              906,
                                              916,
                                              300,
                                              800,
                                              900,
                                              907,
                                              913,
                                              FSACTL_QUERY_DISK,
                                              FSACTL_SEND_RAW_SRB,
                                              FSACTL_GET_NEXT_ADAPTER_FIB,
                                              FSACTL_MINIPORT_REV_CHECK,
                                              FSACTL_GET_PCI_INFO};
        constexpr std::uint32_t values[] = {0,      1,          2,          3,          5,   32,  127, 128, 255, 256,
                                            0xFFFF, 0x7FFFFFFF, 0x80000000, 0xFFFFFFFF, 198, 200, 201, 218, 226, 10004};
        constexpr int errors[] = {EIO, EAGAIN, EINVAL, EBUSY};
        uvosim::Controller& c = uvosim::controller();
        const uvosim::Held held(c);
        for (uvosim::Override& change : std::span(c.overrides).first(1 + random.below(std::size(c.overrides)))) {
            change = {};
            change.request = requests[random.below(std::size(requests))];
            change.vm = change.sub = uvosim::anyCommand;
            // The inner draw sets a limit from 1 to 60 and the outer one stays below it: a limit
            // of 10 gives 0 to 9. Early answers are therefore hit more often than late ones, and
            // at most 59 are passed over.
            change.skip = random.below(1 + random.below(60));
            const std::uint32_t ever = change.request == 700 ? 200 : uvosim::none; // a task may take long, but not for ever
            change.times = random.below(4) ? 1 + random.below(3) : ever;
            if (random.below(8) == 0) change.error = errors[random.below(std::size(errors))];
            change.words = 1 + random.below(std::size(change.word));
            for (auto& [index, value] : change.word) {
                // Half of the words changed are among the first 12, the others anywhere among the
                // first 124. Three values in four come from the list of limits above, the rest are
                // drawn freely.
                index = random.below(2) ? random.below(12) : random.below(124);
                value = random.below(4) ? values[random.below(std::size(values))] : std::uint32_t(random.random());
            }
        }
    }
    // The controller as it was in the beginning.
    void restore() const {
        uvosim::Controller& c = uvosim::controller();
        const uvosim::Held held(c);
        std::ranges::fill(c.overrides, uvosim::Override{});
        // The cast confines the assignment to the State part of the controller; the overrides were
        // cleared by the line before.
        static_cast<uvosim::State&>(c) = *fresh;
    }

    template <class Calls, class Prepare, class Run>
    void tryAll(const Calls& calls, Prepare prepare, Run run) {
        // With a list of 100 calls, seeds 0 to 99 would make each call with size 8, 100 to 199
        // with 64, 200 to 299 with 4096, and 300 would begin again with 8. The first failure ends
        // the loop, so the seed reported is the one that failed.
        for (seed = 0; seed < rounds * std::size(calls) && !HasFailure(); ++seed) {
            SCOPED_TRACE(testing::Message() << "seed " << seed);
            restore();
            // Runs between restore() and confuse(), while the answers are true, and so has to
            // succeed. This is the check that the call before left something usable; `running`
            // still names that call.
            prepare();
            // minstd_rand treats a seed of 0 like 1, so without the addition the first two seeds
            // would draw the same numbers. confuse() draws from this object before the call does,
            // so changed answers and arguments both follow from the seed.
            Arguments arguments(seed + 1, std::array{8, 64, 4096}[seed / std::size(calls) % 3]);
            confuse(arguments);
            // Covers the call alone; the 0 after it takes the alarm back, so that it cannot strike
            // during the next preparation.
            alarm(mostSeconds);
            run(calls[seed % std::size(calls)], arguments);
            alarm(0);
        }
        restore();
    }

    const std::unique_ptr<uvosim::State> fresh;
};

TEST_P(WrongAnswers, EndEveryCallOfTheController) {
    // A handle opened anew for each seed, since the call before may have spoilt the old one. The
    // lambda reads the member when it runs and so passes on the new handle.
    tryAll(
        apiCalls, [&] { ASSERT_NO_FATAL_FAILURE(reopen()) << running; },
        [&](ApiCall call, Arguments& arguments) { call(arguments, handle); });
}

TEST_P(WrongAnswers, EndEveryOperationOfTheLibrary) {
    // Each operation starts from a tree read with true answers, so its address is looked up among
    // what the controller really holds before the answers go wrong.
    tryAll(
        operations, [&] { ASSERT_EQ(library.getSystemConfig(), Ret()) << running; },
        [&](LibraryCall call, Arguments& arguments) { call(arguments, library); });
}

INSTANTIATE_TEST_SUITE_P(, WrongAnswers, testing::Values("modern", "classic"));

} // namespace
