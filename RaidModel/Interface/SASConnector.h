// One lane of one connector of a controller. The lanes of a connector share its connectorID.
#pragma once

#include <cstdint>

#include "RaidModel/Interface/Attributes.h"
#include "RaidModel/Interface/RaidObject.h"
#include "storlib/util/StorTypes.h"

class SimpleXmlParser;

struct SASConnectorData {
    std::uint32_t channelID = kUnset, devID = kUnset; // the device that is reached through the lane
    std::uint32_t laneID = kUnset;
    FixedText<31> SASaddress;
    std::uint32_t phyID = kUnset, connectorID = kUnset, connectorType = kUnset;
    FixedText<31> connectorName;
    bool bHBACapable = false, bRAIDCapable = false, bTransitMode = false;
    std::uint32_t functionalMode = 0; // 0 RAID, 1 HBA
};

class SASConnector : public RaidObject, public SASConnectorData {
public:
    static constexpr ClassInfo kClass{"SASConnector", "SASConnector", &RaidObject::kClass};
    const ClassInfo& classInfo() const override { return kClass; }

    SASConnector();
    explicit SASConnector(SimpleXmlParser& parser);
    ~SASConnector() override;

    void writeTo(Writer* writer) const override;
    void build() override;
    void build(SimpleXmlParser& parser);

    std::uint32_t getChannelID() const { return channelID; }
    std::uint32_t getDevID() const { return devID; }
    std::uint32_t getLaneID() const { return laneID; }
    std::uint32_t getConnectorID() const { return connectorID; }
    bool isRAIDCapable() const { return bRAIDCapable; }
    bool isHBACapable() const { return bHBACapable; }
    std::uint32_t getFunctionalMode() const { return functionalMode; }

    template <class Self, class Visit>
    static void describe(Self& self, Visit&& visit) {
        visit("channelID", self.channelID, Full | Read);
        visit("deviceID", self.devID, Full | Read);
        visit("laneID", self.laneID, Full | Read);
        visit("SASaddress", self.SASaddress, Full | Read);
        visit("phyID", self.phyID, Full | Read);
        visit("connectorID", self.connectorID, Full | Read);
        visit("connectorType", self.connectorType, Full | Read);
        visit("connectorName", self.connectorName, Full | Read);
        visit("bHBACapable", self.bHBACapable, Full);
        visit("bRAIDCapable", self.bRAIDCapable, Full);
        visit("bTransitMode", self.bTransitMode, Full);
        visit("functionalMode", self.functionalMode, Full);
    }
};
