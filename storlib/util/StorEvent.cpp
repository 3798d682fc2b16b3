// An event as an XML element.
#include "storlib/util/StorEvent.h"

#include "storlib/util/XMLWriter.h"

void StorEvent::StorEventToXML(XMLWriter& writer) const {
    writer.addTag("<event");
    writer.writeULong("eventNumber", eventNumber);
    for (const SimpleXmlAttribute_S& attribute : attributes) writer.writeString(attribute.name.c_str(), attribute.value.c_str());
    writer.addTag("/>\n");
}
