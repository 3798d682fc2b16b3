// One event of a controller, and a list of them.
#pragma once
#include <cstdint>
#include <string>

#include "storlib/util/Addr.h"
#include "storlib/util/Buffer.h"
#include "storlib/util/ByRefArray.h"
#include "storlib/util/XmlAttributeList.h"

class XMLWriter;

struct StorEvent {
    std::int32_t eventCode = 0;
    std::string eventType;
    std::int32_t eventGroupCode = 0;
    std::string eventGroupType;
    std::uint32_t date = 0; // seconds
    Addr address;
    std::int32_t subEventCode = kUnset;
    std::string subEventType;
    std::int32_t subTypeCode = 0;
    std::uint32_t eventNumber = 0;
    XmlAttributeList_C attributes; // what the event's text says beyond the fields above

    void StorEventToXML(XMLWriter& writer) const; // the number and the attributes
};

struct StorEventCollection {
    StorEventCollection(std::uint32_t initialCount, std::uint32_t growCount, std::uint32_t textSize)
        : events(initialCount * sizeof(StorEvent), growCount * sizeof(StorEvent)), text(textSize) {}

    ByRefArray_TC<StorEvent> events;
    DynamicBuffer text; // where the event text is parsed
};
