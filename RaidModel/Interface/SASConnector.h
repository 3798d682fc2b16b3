// One lane of one connector of a controller. The lanes of a connector share its connectorID.
#pragma once

#include <cstdint>

#include "RaidModel/Interface/RaidObject.h"
#include "storlib/util/StorTypes.h"

// Describes a lane as a plain data record joined to a tree object. The record can be filled
// without the tree, while the class adds the address, the links and the XML form. Numbers that
// nobody has set hold kUnset, the flags false, and the mode 0.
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

    void describe(Attributes& visit) override;
    using RaidObject::build;
    // Would hide the inherited `build()` but for the using declaration.
    void build(SimpleXmlParser& parser);

    // Hides the getter of the base, which reads the address: through a RaidObject pointer the
    // answer can differ.
    std::uint32_t getChannelID() const { return channelID; }
    std::uint32_t getDevID() const { return devID; }
    std::uint32_t getLaneID() const { return laneID; }
    std::uint32_t getConnectorID() const { return connectorID; }
    bool isRAIDCapable() const { return bRAIDCapable; }
    bool isHBACapable() const { return bHBACapable; }
    std::uint32_t getFunctionalMode() const { return functionalMode; }
};
