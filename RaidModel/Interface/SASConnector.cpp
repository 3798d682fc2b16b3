// The record of one connector lane and its element.
#include "RaidModel/Interface/SASConnector.h"

#include "RaidModel/Interface/ElementReader.h"
#include "storlib/util/StorDebug.h"

SASConnector::SASConnector() { StorDebugTracer t(getStorLibType(), 0x4020, "SASConnector::SASConnector()"); }

SASConnector::SASConnector(SimpleXmlParser& parser) {
    StorDebugTracer t(getStorLibType(), 0x4020, "SASConnector::SASConnector(SimpleXmlParser &)");
    build(parser);
}

SASConnector::~SASConnector() { StorDebugTracer t(getStorLibType(), 0x4020, "SASConnector::~SASConnector()"); }

void SASConnector::writeTo(Writer* writer) const {
    RaidObject::writeTo(writer);
    describe(*this, AttributeWriter(*writer, Full));
}

void SASConnector::build() {
    RaidObject::build();
    describe(*this, AttributeReader(attributes));
}

void SASConnector::build(SimpleXmlParser& parser) {
    readElement(parser, *this, serializedName());
    build();
}
