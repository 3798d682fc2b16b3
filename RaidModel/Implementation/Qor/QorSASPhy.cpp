// SAS PHYs as the controller describes its own and those of its drives.
#include "RaidModel/Implementation/Qor/QorSASPhy.h"

#include <array>
#include <cstring>

#include "Command/Qor/common/rir_api.h"
#include "RaidModel/Implementation/Qor/QorAdapter.h"
#include "RaidModel/Implementation/Qor/QorFrame.h"
#include "storlib/util/StringUtils.h"

// What both records tell: the two ends of the link.
template <class Record>
static void setEnds(SASPhy& phy, const Record& info) {
    // Both kinds of record name these fields alike, which is all the template asks of them. The
    // fields that differ in form are left to the two constructors.
    phy.getAddr().setSASPhyID(info.phyIdentifier);
    phy.SASaddress = StringUtils::sasAddressText(info.sasAddress).c_str();
    phy.attachedSASaddress = StringUtils::sasAddressText(info.attachedSasAddress).c_str();
    phy.attachedPhyID = info.attachedPhyIdentifier;
    phy.attachedInitiatorProtocols = info.attachedInitiatorProtocols;
    phy.attachedTargetProtocols = info.attachedTargetProtocols;
}

// A controller's record has a field of its own for each value, so nothing is unpacked here. It
// also carries the error counters, which the constructor for a drive leaves alone.
QorSASPhy::QorSASPhy(const _RIR_SAS_PHY_ENTITY* info) {
    const StorDebugTracer trace(storLibQor, 0x8020, "QorSASPhy::QorSASPhy(const RIR_SAS_ADAPTER_PHY_INFO *pSasInfoIN)");
    setEnds(*this, *info);
    initiatorProtocols = info->initiatorProtocols;
    targetProtocols = info->targetProtocols;
    attachedDeviceType = EnumSASDeviceType{info->attachedDeviceType};
    negPhyLinkRate = EnumSASNegotiatedLinkRate{info->negotiatedLinkRate};
    progMinPhyLinkRate = EnumSASProgrammedLinkRate{8}; // it tells no programmed rates
    progMaxPhyLinkRate = EnumSASProgrammedLinkRate{9};
    hwMinPhyLinkRate = EnumSASHardwareLinkRate{info->hardwareMinLinkRate};
    hwMaxPhyLinkRate = EnumSASHardwareLinkRate{info->hardwareMaxLinkRate};
    phyChangeCount = info->phyChangeCount;
    updateSASPhyErrorLogs(info);
}

QorSASPhy::QorSASPhy(const _RIR_SAS_DISK_PHY_INFO* info) {
    const StorDebugTracer trace(storLibQor, 0x8020, "QorSASPhy::QorSASPhy(const RIR_SAS_DISK_PHY_INFO *pSasInfoIN)");
    setEnds(*this, *info);
    // The type is in bits 4 to 6 and the top bit is masked off: 0x90 gives 9 after the shift and 1
    // after the mask.
    attachedDeviceType = EnumSASDeviceType{info->attachedDeviceType >> 4 & 7};
    negPhyLinkRate = EnumSASNegotiatedLinkRate{info->negotiatedLinkRate & 15};
    // Each of these two bytes holds a programmed rate in its upper half and a hardware rate in its
    // lower half: 0x98 is 9 programmed and 8 in hardware.
    progMinPhyLinkRate = EnumSASProgrammedLinkRate{info->minLinkRates >> 4};
    progMaxPhyLinkRate = EnumSASProgrammedLinkRate{info->maxLinkRates >> 4};
    hwMinPhyLinkRate = EnumSASHardwareLinkRate{info->minLinkRates & 15};
    hwMaxPhyLinkRate = EnumSASHardwareLinkRate{info->maxLinkRates & 15};
}

QorSASPhy::~QorSASPhy() { const StorDebugTracer trace(storLibQor, 0x8020, "QorSASPhy::~QorSASPhy()"); }

// The counts are overwritten, not added up, so this can be called again with a newer record of the
// same PHY. The meaning of a counter depends on its place in the array alone.
void QorSASPhy::updateSASPhyErrorLogs(const _RIR_SAS_PHY_ENTITY* info) {
    controllerPhyIdentifier = info->phyIdentifier;
    invalidDwordCount = info->errorCounters[0];
    runningDisparityErrorCount = info->errorCounters[1];
    lossOfDwordSyncCount = info->errorCounters[2];
    phyResetProblemCount = info->errorCounters[3];
}

Ret QorSASPhy::getPhySASDfeInfo(_DFE_RESP_STRUCT& response) {
    return guarded("QorSASPhy::getPhySASDfeInfo()", [&] {
        // The PHY must hang directly below the adapter, so one whose parent is a drive is refused.
        // The cast below relies on refused not returning.
        if (!getParent() || !getParent()->isInstanceOf(QorAdapter::kClass.name))
            refused("Could not find the adapter object", RIR_STS_BAD_PARAMETER);
        const auto& adapter = static_cast<const QorAdapter&>(*getParent());
        if (adapter.getFeature(featSerdesDfeInfoCommand) != 1) refused(noCapability, RIR_STS_NOT_SUPPORTED);

        // Cleared before the controller is asked, so a call that fails from here on leaves zeros
        // and no values of an earlier one. A refusal above leaves the response untouched.
        response = {};
        std::array<std::uint8_t, 120> reply{};
        mustSucceed("RirGetPhySASDfeInfo() failed", RirGetPhySASDfeInfo(adapter.getAdapterHandle(), getPhyID(), reply.data()));
        // The offsets below hold for version 1 of the reply. Another version gives an error, with
        // its number in the log, and none of its bytes are copied.
        if (reply[0] != 1) {
            const Ret failure = apiResult("DFE Structure version is not supported.", RIR_STS_DFE_VERSION_NOT_SUPPORTED);
            QorExtraErrorPrintf("Version returned: %d", reply[0]);
            return failure;
        }
        response.version = reply[0];
        response.byte1 = reply[1];
        // The numbers in the member names are not offsets into the reply: word4 comes from byte 8,
        // bytes8 from 16, words92 from 100 and byte108 from 116.
        response.word4 = take<std::uint32_t>(reply, 8);
        std::memcpy(response.bytes8, &reply[16], sizeof response.bytes8);
        std::memcpy(response.words92, &reply[100], sizeof response.words92);
        response.byte108 = reply[116];
        return Ret();
    });
}
