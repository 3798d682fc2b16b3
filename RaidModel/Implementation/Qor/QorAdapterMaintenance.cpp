// Maintenance of a controller: its firmware, commands to expanders and parts of the board, self-tests, and what they clear.
#include "Command/Qor/common/rir_api.h"
#include "RaidModel/Implementation/Qor/QorAdapter.h"
#include "RaidModel/Implementation/Qor/QorFrame.h"
#include "storlib/util/SMPCommand.h"

Ret QorAdapter::upgradeControllerFirmware(const char* fileName, bool, bool oneShot) {
    return guarded("QorAdapter::upgradeControllerFirmware()", [&] {
        constexpr std::uint32_t write = 1;
        if (!fileName) badParam("fileName==NULL", 0);
        needsNoPreserved();
        std::vector<std::uint8_t> image(flashBufferSize);
        {
            const WriteHandle open(*this);
            mustSucceed("RirCreateUFIfromFile()", RirCreateUFIfromFile(open, fileName, image.data()));
            mustSucceed("RirUpdateFlashImages()", RirUpdateFlashImages(image.data(), write, open, oneShot));
        }
        RirGetGeneralInformation2(getAdapterHandle(), &info, 0); // what is in the flash now
        readInformation();
    });
}

Ret QorAdapter::smpPassThrough(unsigned char, std::uint32_t expanderID, SMPCommand& command) {
    return guarded("QorAdapter::smpPassThrough()", [&] {
        constexpr std::uint32_t longestFrame = 452;
        needs(featSMPPassthrough);
        Buffer &request = command.getSMPCommand(), &response = command.getResponseData();
        if (!request.Size()) badParam("SMP request is empty", 0);
        if (!response.Size()) response = Buffer(longestFrame);
        const RIR_STATUS status =
            RirSendSmpCommand(getAdapterHandle(), expanderID, request.Ptr(), request.Size(), response.Ptr(), response.Size());
        if (status == RIR_STS_SUCCESS) smpResponseBuffer = response;
        return apiResult("RirSendSmpCommand()", status);
    });
}

Ret QorAdapter::startControllerDiagnostic(EnumAdapterDiagType) {
    return guarded("QorAdapter::startControllerDiagnostic()",
                   [&] { return writeCall(*this, "RirOnlineControllerDiagnostic()", RirOnlineControllerDiagnostic); });
}

Ret QorAdapter::startBatteryCalibration() {
    return guarded("QorAdapter::startBatteryCalibration()", [&] {
        constexpr std::uint32_t recondition = 2;
        RIR_NVRAM_INFO info{};
        return writeCall(*this, "RirNvram()", [&](void* open) { return RirNvram(open, recondition, &info); });
    });
}

Ret QorAdapter::runDiagnosticTest(EnumHardwareType hardware, EnumHardwareDiagSubTask subTask, HardwareDiagCallback callback) {
    return guarded("QorAdapter::runDiagnosticTest()", [&] {
        constexpr unsigned interval = 5000, mostIntervals = 3600 / 5;
        if (!callback) refused("callback==NULL", RIR_STS_NO_CALLBACK);
        if (hardware != hardwareBackupUnit) refused("hardware type", RIR_STS_TEST_INVALID_HARDWARE);
        if (!getFeature(featSuperCapManager) || !getFeature(featSupportDiagnosticTest)) refused(noCapability, RIR_STS_TEST_NOT_SUPPORTED);
        if (subTask != hardwareSelfTest) refused("hardware test", RIR_STS_TEST_INVALID_SUBTASK);
        mustSucceed("RirStartHardwareTest()", RirStartHardwareTest(WriteHandle(*this), hardware, subTask));
        for (unsigned i = 0; i < mostIntervals; ++i) {
            faos_Sleep(interval);
            HARDWARE_DIAG_STATUS_STRUCT state{};
            mustSucceed("RirGetHardwareTest()", RirGetHardwareTest(getAdapterHandle(), hardware, &state));
            callback(&state);
            if (state.state) return;
        }
        refused("hardware test", RIR_STS_TEST_TIMED_OUT);
    });
}

// No command is known for these three.
Ret QorAdapter::getPhyPCIDfeInfo(_DFE_RESP_STRUCT&, std::uint32_t) {
    return guarded("QorAdapter::getPhyPCIDfeInfo()", [] { refused(noCapability, RIR_STS_NOT_SUPPORTED); });
}
Ret QorAdapter::getPCISerdesInfo(_SERDES_REQ_RESP_STRUCT&) {
    return guarded("QorAdapter::getPCISerdesInfo()", [] { refused(noCapability, RIR_STS_NOT_SUPPORTED); });
}
Ret QorAdapter::setPCISerdesInfo(_SERDES_REQ_RESP_STRUCT&) {
    return guarded("QorAdapter::setPCISerdesInfo()", [] { refused(noCapability, RIR_STS_NOT_SUPPORTED); });
}

Ret QorAdapter::clearNvsRam() {
    return guarded("QorAdapter::clearNvsRam()", [&] { return writeCall(*this, "RirClearControllerNvsRam()", RirClearControllerNvsRam); });
}

Ret QorAdapter::clearPPITable() {
    return guarded("QorAdapter::clearPPITable()", [&] { return writeCall(*this, "RirClearPpiTable()", RirClearPpiTable); });
}

Ret QorAdapter::invokeCPLDCommand(EnumCpldCommand command, EnumUARTControlSubCommand subCommand) {
    return guarded("QorAdapter::invokeCPLDCommand()", [&] {
        static constexpr FeatureEnum needed[] = {featCpldUpdate,         featCpldUpdate,           featCpldUpdate, featUARTControlSupport,
                                                 featUARTControlSupport, featSeepromUpdateFeature, featCpldUpdate, featGreenBackupCommand};
        if (command < 0 || static_cast<std::size_t>(command) >= std::size(needed)) refused("CPLD command", RIR_STS_BAD_PARAMETER);
        needs(needed[command]);
        return writeCall(*this, "RirInvokeCpldCommand()", [&](void* open) { return RirInvokeCpldCommand(open, command, subCommand); });
    });
}
