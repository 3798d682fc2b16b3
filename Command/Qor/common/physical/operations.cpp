// Operations on one physical drive: tasks, self-tests, its cache and password, taking it out of use, and showing it to the host.
#include <array>
#include <string_view>
#include <utility>

#include "Command/Qor/common/link/commands.h"
#include "Command/Qor/common/link/entry.h"
#include "Command/Qor/common/physical/blink.h"
#include "Command/Qor/common/physical/checks.h"
#include "Command/Qor/common/physical/inuse.h"
#include "Command/Qor/common/physical/ondisks.h"
#include "Command/Qor/common/physical/partitiontable.h"
#include "Command/Qor/common/physical/scsi.h"

namespace {
// Those that the controller carries out by itself.
void sendOperation(FSAAPI_CONTEXT& c, std::uint32_t deviceHandle, std::uint32_t operation, const RIR_STORAGE_DEVICE_PARAMS* params,
                   std::uint32_t word) {
    constexpr std::uint32_t operateDevice = 11;
    struct {
        std::uint32_t operation, word;
        char password[32];
    } request{operation, word, {}};
    if (params) {
        const std::string_view password(params->password, sizeof params->password);
        password.substr(0, password.find('\0')).copy(request.password, sizeof request.password);
    }
    ownCommand(c, operateDevice, deviceHandle, bytesOf(std::as_const(request)));
    CT_InvalidateCache(c);
}

// ---- Self-tests ----

enum TestOperation : std::uint32_t { abortTest = 1, shortTest = 2, extendedTest = 3, testProgress = 4, testResults = 5, defaultTest = 6 };

// States as the drive's own log of self-tests has them.
enum TestState : std::uint32_t { testPassed = 0, testFailed = 3, testRunning = 15 };

struct Sense {
    std::uint8_t key, asc, ascq;
    bool operator==(const Sense&) const = default;
};

void startTest(FSAAPI_CONTEXT& c, const RIR_STORAGE_DEVICE& device, std::uint8_t kind) {
    SCSI_ask(c, device, std::array<std::uint8_t, 6>{0x1D, kind});
}

void setSense(DISK_DIAGNOSTIC_STATE& state, const Sense& sense) {
    state.senseKey = sense.key;
    state.asc = sense.asc;
    state.ascq = sense.ascq;
}

void readProgress(FSAAPI_CONTEXT& c, const RIR_STORAGE_DEVICE& device, DISK_DIAGNOSTIC_STATE& state) {
    std::array<std::uint8_t, 252> data{};
    SCSI_ask(c, device, std::array<std::uint8_t, 6>{0x03, 0, 0, 0, data.size(), 0}, data);
    const Sense sense{std::uint8_t(data[2] & 0xF), data[12], data[13]};
    if (sense.key == illegalRequest) throw RIR_STS_NOT_SUPPORTED;
    setSense(state, sense);
    if (sense == Sense{0x02, 0x04, 0x09}) {
        state.state = testRunning;
        const bool hasProgress = data[15] & 0x80;
        if (hasProgress) state.completion = (data[16] << 8 | data[17]) * 1000u / 65536;
    } else if (sense == Sense{0x0B, 0x3E, 0x03}) {
        state.state = testFailed;
    }
}

void readResults(FSAAPI_CONTEXT& c, const RIR_STORAGE_DEVICE& device, DISK_DIAGNOSTIC_STATE& state) {
    constexpr std::size_t newest = 4; // behind the head of the page
    std::array<std::uint8_t, 252> data{};
    SCSI_ask(c, device, std::array<std::uint8_t, 10>{0x4D, 0, 0x50, 0, 0, 0, 0, 0, data.size(), 0}, data);
    state.state = data[newest + 4] & 0xF;
    setSense(state, {std::uint8_t(data[newest + 16] & 0xF), data[newest + 17], data[newest + 18]});
}

// ---- Drives that the host sees as they are ----

constexpr CtRow ctCreateJbod{CT_CREATE_JBOD, {CT_RES_JBOD_CREATED}, RIR_STS_GENERAL_FAILURE, {}, changesConfig};
constexpr CtRow ctDeleteJbod{CT_DELETE_JBOD, {CT_RES_JBOD_DELETED}, RIR_STS_GENERAL_FAILURE, {}, changesConfig};
constexpr CtRow ctSetWearOut{CT_SET_WEAROUT_PARAMS, {}, RIR_STS_SUCCESS, {{0, RIR_STS_GENERAL_FAILURE}}};
} // namespace

RIR_STATUS RirStorageDevice2(void* handle, const RIR_STORAGE_DEVICE* device, std::uint32_t operation,
                             const RIR_STORAGE_DEVICE_PARAMS* params, std::uint32_t word) {
    return entry<Gate::Read>("RirStorageDevice2", handle, [&](FSAAPI_CONTEXT& c) {
        if (!device) throw RIR_STS_BAD_PARAMETER;
        if (operation != RIR_SDO_BLINK_DRIVE) checkMode(c, Gate::Write);
        const std::uint32_t deviceHandle = SCSI_GetInternalID(c, *device);
        if (deviceHandle == 0xFFFFFFFF) throw RIR_STS_DEVICE_NOT_FOUND;
        const bool onlyUnused = word != 0; // what was in use when the caller asked about it may be erased, but for unwritten data
        const std::uint32_t refused = onlyUnused ? useAny : useCached;
        const auto takeDown = [&] {
            sendOperation(c, deviceHandle, operation, params, 0);
            PCK_AwaitLoss(c, *device);
        };
        switch (operation) {
            case RIR_SDO_BLINK_DRIVE:
                if (!params) throw RIR_STS_BAD_PARAMETER;
                return c.blinking->BlinkDrive(c, *device, params->word);
            case RIR_SDO_CACHE_POLICY:
                if (!c.feature(FEAT_DRIVE_CACHE_POLICY)) throw RIR_STS_NOT_SUPPORTED;
                if (!params) throw RIR_STS_BAD_PARAMETER;
                return CT_SetDeviceCachePolicy(c, deviceHandle, params->cachePolicy != 0);
            case RIR_SDO_ZERO:
                // What would refuse the operation is looked at before anything is deleted.
                if (!c.info.ownInterface) throw RIR_STS_NOT_SUPPORTED;
                if (PCK_ScsiDeviceIs(c, deviceHandle)) throw RIR_STS_TASK_RUNNING;
                PCK_ThrowIfInUse(c, {device, 1}, refused);
                if (!onlyUnused) PCK_CheckAndRemoveActiveCtrs(c, deviceHandle, true, false);
                return takeDown();
            case RIR_SDO_SECURE_ERASE:
                PCK_ThrowIfTaken(c, {device, 1}, refused);
                if (onlyUnused) return takeDown();
                [[fallthrough]];
            case RIR_SDO_FORCE_DOWN_DEVICE:
                PCK_ThrowIfServing(c, *device);
                return takeDown();
            case RIR_SDO_VERIFY:
            case RIR_SDO_VERIFY_REPLACE:
            case RIR_SDO_ENABLE_DEVICE:
                return sendOperation(c, deviceHandle, operation, params, 0);
            case RIR_SDO_ATA_PASSWORD:
                return sendOperation(c, deviceHandle, operation, params, word != 0);
            default:
                throw RIR_STS_INVALID_OPERATION;
        }
    });
}

RIR_STATUS RirOnlineDiskDiagnostic(void* handle, const RIR_STORAGE_DEVICE* device, std::uint32_t operation, DISK_DIAGNOSTIC_STATE* state) {
    return entry<Gate::Write>("RirOnlineDiskDiagnostic", handle, [&](FSAAPI_CONTEXT& c) {
        if (!device || !state) throw RIR_STS_BAD_PARAMETER;
        *state = {};
        switch (operation) {
            case abortTest:
                return startTest(c, *device, 0x80);
            case shortTest:
                return startTest(c, *device, 0x20);
            case extendedTest:
                return startTest(c, *device, 0x40);
            case defaultTest:
                return startTest(c, *device, 0x04);
            case testProgress:
                return readProgress(c, *device, *state);
            case testResults:
                return readResults(c, *device, *state);
            default:
                throw RIR_STS_BAD_PARAMETER;
        }
    });
}

RIR_STATUS RirCreateJBOD(void* handle, const RIR_STORAGE_DEVICE* device) {
    return entry<Gate::Write>("RirCreateJBOD", handle, [&](FSAAPI_CONTEXT& c) {
        if (!device) throw RIR_STS_BAD_PARAMETER;
        if (!c.info.ownInterface) throw RIR_STS_NOT_SUPPORTED; // nothing would tell it from a free drive
        PCK_ThrowIfTaken(c, {device, 1}, useMember | useSpare);
        run(c, ctCreateJbod, {sliceOfDevice(c, *device)});
    });
}

RIR_STATUS RirDeleteJBOD(void* handle, const RIR_STORAGE_DEVICE* device) {
    return entry<Gate::Write>("RirDeleteJBOD", handle, [&](FSAAPI_CONTEXT& c) {
        if (!device) throw RIR_STS_BAD_PARAMETER;
        run(c, ctDeleteJbod, {sliceOfDevice(c, *device)});
    });
}

RIR_STATUS RIRSetWearOutParams(void* handle, std::uint32_t first, std::uint32_t second, std::uint32_t third) {
    return entry<Gate::Write>("RIRSetWearOutParams", handle, [&](FSAAPI_CONTEXT& c) { run(c, ctSetWearOut, {first, second, third}); });
}
