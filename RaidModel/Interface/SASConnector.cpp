// The record of one connector lane and its element.
#include "RaidModel/Interface/SASConnector.h"

#include "RaidModel/Interface/Attributes.h"
#include "RaidModel/Interface/ElementReader.h"
#include "storlib/util/StorDebug.h"

// Builds a connector lane either empty or from an XML element. `describe` is the single list of
// its attributes, used for writing and for reading alike; the last four are listed without the
// Read flag. The constructor that takes a parser hands over to `build`, which reads the element
// and then applies it.
SASConnector::SASConnector() { StorDebugTracer t(getStorLibType(), 0x4020, "SASConnector::SASConnector()"); }

SASConnector::SASConnector(SimpleXmlParser& parser) {
    StorDebugTracer t(getStorLibType(), 0x4020, "SASConnector::SASConnector(SimpleXmlParser &)");
    build(parser);
}

SASConnector::~SASConnector() { StorDebugTracer t(getStorLibType(), 0x4020, "SASConnector::~SASConnector()"); }

void SASConnector::describe(Attributes& visit) {
    visit("channelID", channelID, Full | Read);
    visit("deviceID", devID, Full | Read);
    visit("laneID", laneID, Full | Read);
    visit("SASaddress", SASaddress, Full | Read);
    visit("phyID", phyID, Full | Read);
    visit("connectorID", connectorID, Full | Read);
    visit("connectorType", connectorType, Full | Read);
    visit("connectorName", connectorName, Full | Read);
    visit("bHBACapable", bHBACapable, Full);
    visit("bRAIDCapable", bRAIDCapable, Full);
    visit("bTransitMode", bTransitMode, Full);
    visit("functionalMode", functionalMode, Full);
}

void SASConnector::build(SimpleXmlParser& parser) {
    readElement(parser, *this, serializedName());
    // Applies `attributes` to the fields, so it has to follow the reading of the element.
    build();
}
