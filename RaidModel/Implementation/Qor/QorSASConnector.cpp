// A connector lane from the controller's connector map.
#include "RaidModel/Implementation/Qor/QorSASConnector.h"

#include "storlib/util/StorDebug.h"
#include "storlib/util/StringUtils.h"

// Fills a connector lane from three firmware records: the position and SAS address from the
// device, the ID, type and name from the connector, and the modes from masks with a bit for each
// lane. All three pointers must be valid during construction, and none is kept.
QorSASConnector::QorSASConnector(const rir_dev_info_struct* device, const rir_connector_info_struct* connector,
                                 const _CONNECTOR_VANTIX_INFO_STRUCT* modes) {
    const StorDebugTracer trace(
        storLibQor, 0x8020,
        "QorSASConnector::QorSASConnector(const RIR_DEV_INFO_STRUCT* pDevInfoIN, const RIR_CONNECTOR_INFO_STRUCT* pConnInfoIN)");
    // The low 24 bits are the device and those above them the channel: 0x02000005 is device 5 on
    // channel 2.
    channelID = device->address >> 24;
    devID = device->address & 0xFFFFFF;
    laneID = device->lane;
    phyID = device->phy;
    char address[17], name[9];
    StringUtils::sasAddrToStr(device->sasAddress, address, sizeof device->sasAddress);
    SASaddress = address;
    connectorID = connector->id;
    connectorType = connector->type;
    StringUtils::safeASCIICopy(name, connector->name, sizeof connector->name);
    connectorName = name;

    // The remainder keeps the shift within the 32 bits of the mask, so lane 33 tests bit 1.
    const std::uint32_t lane = 1U << laneID % 32;
    bRAIDCapable = modes->raidCapable & lane;
    bHBACapable = modes->hbaCapable & lane;
    bTransitMode = modes->transitMode & lane;
    functionalMode = modes->functionalMode & lane ? 0 : 1;
}

QorSASConnector::~QorSASConnector() { const StorDebugTracer trace(storLibQor, 0x8020, "QorSASConnector::~QorSASConnector()"); }
