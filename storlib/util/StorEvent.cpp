// An event as an XML element.
#include "storlib/util/StorEvent.h"

#include "storlib/util/XMLWriter.h"

void StorEvent::StorEventToXML(XMLWriter& writer) const {
    writer.addTag("<event");
    writer.writeULong("eventNumber", eventNumber);
    for (std::uint32_t i = 0; i < attributes.NumEntries(); ++i) writer.writeString(attributes.GetName(i), attributes.GetValue(i));
    writer.addTag("/>\n");
}
