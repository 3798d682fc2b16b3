// The record of one SAS phy and its element.
#include "RaidModel/Interface/SASPhy.h"

#include "RaidModel/Interface/Attributes.h"
#include "RaidModel/Interface/ElementReader.h"

// Fills, copies, reads and writes the record of a phy. The phy number lives in the address of the
// tree object and not in the record, so the constructor and both copies set it separately. The
// constructor lists the record's fields by position, in the order of their declaration; since many
// are of the same integer type, a field moved in the header can shift values without an error.
SASPhy::SASPhy(std::uint32_t phyID, const char* address, std::uint8_t initiators, std::uint8_t targets, std::uint32_t attachedID,
               const char* attachedAddress, std::uint8_t attachedInitiators, std::uint8_t attachedTargets, EnumSASDeviceType deviceType,
               EnumSASNegotiatedLinkRate negotiated, EnumSASProgrammedLinkRate progMin, EnumSASProgrammedLinkRate progMax,
               EnumSASHardwareLinkRate hwMin, EnumSASHardwareLinkRate hwMax, std::uint8_t changes, bool isVirtual, std::uint8_t timeout,
               EnumSASRoutingType routing, std::uint8_t errorLogPhy, std::uint32_t invalidDwords, std::uint32_t disparityErrors,
               std::uint32_t syncLosses, std::uint32_t resetProblems)
    : SASPhyData{deviceType,      negotiated,   initiators,      targets,       attachedInitiators,
                 attachedTargets, address,      attachedAddress, attachedID,    progMin,
                 progMax,         hwMin,        hwMax,           changes,       isVirtual,
                 timeout,         routing,      errorLogPhy,     invalidDwords, disparityErrors,
                 syncLosses,      resetProblems} {
    getAddr().setSASPhyID(phyID);
}

// The copy gets the record and the number only: it starts without parent, children, attributes or
// attachment.
SASPhy::SASPhy(const SASPhy& other) : RaidObject(), SASPhyData(other) { getAddr().setSASPhyID(other.getPhyID()); }

SASPhy& SASPhy::operator=(const SASPhy& other) {
    // The place in the tree and the rest of the address stay as they were.
    SASPhyData::operator=(other);
    getAddr().setSASPhyID(other.getPhyID());
    return *this;
}

// Neither the phy number, which belongs to the address, nor the controller phy identifier appears
// in this list.
void SASPhy::describe(Attributes& visit) {
    constexpr unsigned both = Full | ReadAlways;
    visit("SASaddress", SASaddress, both);
    visit("initiatorProtocols", initiatorProtocols, both);
    visit("targetProtocols", targetProtocols, both);
    visit("attachedPhyID", attachedPhyID, both);
    visit("attachedSASaddress", attachedSASaddress, both);
    visit("attachedInitiatorProtocols", attachedInitiatorProtocols, both);
    visit("attachedTargetProtocols", attachedTargetProtocols, both);
    visit("attachedDeviceType", attachedDeviceType, both);
    visit("negPhyLinkRate", negPhyLinkRate, both);
    visit("progMinPhyLinkRate", progMinPhyLinkRate, both);
    visit("progMaxPhyLinkRate", progMaxPhyLinkRate, both);
    visit("hwMinPhyLinkRate", hwMinPhyLinkRate, both);
    visit("hwMaxPhyLinkRate", hwMaxPhyLinkRate, both);
    visit("phyChangeCount", phyChangeCount, both);
    visit("virtualPhy", virtualPhy, both);
    visit("pathTimeout", pathTimeout, both);
    visit("routingType", routingType, both);
}

void SASPhy::build(SimpleXmlParser& parser) {
    readElement(parser, *this, serializedName());
    // Comes second, since it works from the attributes of the element.
    build();
}
