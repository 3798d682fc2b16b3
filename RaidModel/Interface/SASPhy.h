// One SAS phy of a controller, a device or an enclosure element. Its number is the phy ID of its address.
#pragma once

#include <cstdint>

#include "RaidModel/Interface/RaidObject.h"
#include "storlib/util/Ret.h"
#include "storlib/util/StorTypes.h"

// Holds what is known about one end of a SAS link and about the phy attached to the other end, as
// a record that the tree class inherits. The record is an aggregate that the long constructor
// fills by position, and the phy number is kept apart from it in the address. Fields start at zero
// or empty, so a phy made by the default constructor can be filled one by one.
class SimpleXmlParser;
struct _DFE_RESP_STRUCT;

// The codes are those of the SMP responses DISCOVER and REPORT PHY ERROR LOG.
struct SASPhyData {
    // The order of the fields is that of the initializer in the long constructor; change both
    // together.
    EnumSASDeviceType attachedDeviceType{};
    EnumSASNegotiatedLinkRate negPhyLinkRate{};
    std::uint8_t initiatorProtocols = 0, targetProtocols = 0, attachedInitiatorProtocols = 0, attachedTargetProtocols = 0;
    FixedText<31> SASaddress, attachedSASaddress;
    std::uint32_t attachedPhyID = 0;
    EnumSASProgrammedLinkRate progMinPhyLinkRate{}, progMaxPhyLinkRate{};
    EnumSASHardwareLinkRate hwMinPhyLinkRate{}, hwMaxPhyLinkRate{};
    std::uint8_t phyChangeCount = 0;
    bool virtualPhy = false;
    std::uint8_t pathTimeout = 0;
    EnumSASRoutingType routingType{};
    std::uint8_t controllerPhyIdentifier = 0;
    // These counters are not in `describe`, so they stay 0 for a phy that is read from an element.
    std::uint32_t invalidDwordCount = 0, runningDisparityErrorCount = 0, lossOfDwordSyncCount = 0, phyResetProblemCount = 0;
};

class SASPhy : public RaidObject, public SASPhyData {
public:
    static constexpr ClassInfo kClass{"SASPhy", "SASPhy", &RaidObject::kClass};
    const ClassInfo& classInfo() const override { return kClass; }

    SASPhy() = default;
    SASPhy(std::uint32_t phyID, const char* SASaddress, std::uint8_t initiatorProtocols, std::uint8_t targetProtocols,
           std::uint32_t attachedPhyID, const char* attachedSASaddress, std::uint8_t attachedInitiatorProtocols,
           std::uint8_t attachedTargetProtocols, EnumSASDeviceType attachedDeviceType, EnumSASNegotiatedLinkRate negPhyLinkRate,
           EnumSASProgrammedLinkRate progMin, EnumSASProgrammedLinkRate progMax, EnumSASHardwareLinkRate hwMin,
           EnumSASHardwareLinkRate hwMax, std::uint8_t phyChangeCount, bool virtualPhy, std::uint8_t pathTimeout,
           EnumSASRoutingType routingType, std::uint8_t controllerPhyIdentifier, std::uint32_t invalidDwordCount,
           std::uint32_t runningDisparityErrorCount, std::uint32_t lossOfDwordSyncCount, std::uint32_t phyResetProblemCount);
    SASPhy(const SASPhy& other);
    explicit SASPhy(SimpleXmlParser& parser) { build(parser); }
    SASPhy& operator=(const SASPhy& other);

    void describe(Attributes& visit) override;
    using RaidObject::build;
    // The using declaration keeps the inherited `build()` callable beside this one.
    void build(SimpleXmlParser& parser);
    // The default returns -1 and leaves the structure untouched; a subclass that can supply the
    // data overrides it.
    virtual Ret getPhySASDfeInfo(_DFE_RESP_STRUCT&) { return Ret(-1); }

    // Reads the address; the record has no number of its own.
    std::uint32_t getPhyID() const { return getSASPhyID(); }
    const char* getSASAddress() const { return SASaddress.c_str(); }
    std::uint8_t getControllerPhyIdentifier() const { return controllerPhyIdentifier; }
    std::uint32_t getInvalidDwordCount() const { return invalidDwordCount; }
    std::uint32_t getRunningDisparityErrorCount() const { return runningDisparityErrorCount; }
    std::uint32_t getLossOfDwordSyncCount() const { return lossOfDwordSyncCount; }
    std::uint32_t getPhyResetProblemCount() const { return phyResetProblemCount; }
};
