// Reads the event text of a controller.
#include "CIM_Providers/monitor/RirEventCollection.h"

#include <tuple>

#include "RaidModel/Interface/Adapter.h"
#include "storlib/util/SimpleXmlParser.h"

namespace {

// Parses the XML event text of a controller into records, and picks out or compares them. The
// constructor drives the parser: a start tag of an event opens a new record, and read files the
// named values that follow into the latest one. Code, date and address are matched by hand in
// read, the other numbers through this table, which pairs an attribute name with the member that
// takes it. A further plain number needs only a new row.
constexpr struct {
    const char* attribute;
    std::int32_t RirEventNRM::*field;
} kFields[] = {
    {"containerEventCode", &RirEventNRM::taskFunctionCode},
    {"enclosureEventCode", &RirEventNRM::taskFunctionCode},
    {"batteryEventCode", &RirEventNRM::taskFunctionCode},
    {"smartEventCode", &RirEventNRM::taskFunctionCode},
    {"diskSetEventCode", &RirEventNRM::taskFunctionCode},
    {"clusterEventCode", &RirEventNRM::taskFunctionCode},
    {"containerScsiEventCode", &RirEventNRM::taskFunctionCode},
    {"groupCode", &RirEventNRM::taskFunctionCode},
    {"generalUpdateEventCode", &RirEventNRM::taskFunctionCode},
    {"taskFunctionCode", &RirEventNRM::taskFunctionCode},
    {"buManagerEventCode", &RirEventNRM::taskFunctionCode},
    {"tessel3EventCode", &RirEventNRM::taskFunctionCode},
    {"fwupdateEventCode", &RirEventNRM::taskFunctionCode},
    {"hotSpareEventCode", &RirEventNRM::taskFunctionCode},
    {"status_bits", &RirEventNRM::taskFunctionCode},
    {"subTypeCode", &RirEventNRM::subTypeCode},
    {"eventGroupCode", &RirEventNRM::eventGroupCode},
    {"taskID", &RirEventNRM::taskID},
    {"taskState", &RirEventNRM::taskState},
    {"tenthsOfAPercent", &RirEventNRM::tenthsOfAPercent},
    {"taskSpecific1", &RirEventNRM::taskSpecific1},
    {"taskSpecific2", &RirEventNRM::taskSpecific2},
    {"hbaConnectorID", &RirEventNRM::hbaConnectorID},
    {"hbaOldConnectorMode", &RirEventNRM::hbaOldConnectorMode},
    {"hbaNewConnectorMode", &RirEventNRM::hbaNewConnectorMode},
    {"overheat", &RirEventNRM::overheat},
    {"container", &RirEventNRM::container},
    {"startLBAlo", &RirEventNRM::startLBAlo},
    {"startLBAhi", &RirEventNRM::startLBAhi},
    {"sectorCount", &RirEventNRM::sectorCount},
    {"iteration", &RirEventNRM::iteration},
    {"status", &RirEventNRM::status},
    {"lbaStart", &RirEventNRM::lbaStart},
};

void read(RirEventNRM& event, const SimpleXmlParser& parser) {
    const std::uint32_t value = parser.getULONG(); // a number above the signed range keeps its bits
    if (parser.nameIs("eventCode")) event.eventCode = value;
    if (parser.nameIs("Date")) event.date = value;
    if (parser.nameIs("controllerID")) event.address.setAdapterID(value);
    if (parser.nameIs("arrayID")) event.address.setArrayID(value);
    if (parser.nameIs("logicalDriveID")) event.address.setLogicalDriveID(value);
    if (parser.nameIs("channelID")) event.address.setChannelID(value);
    if (parser.nameIs("deviceID")) event.address.setDeviceID(value);
    if (parser.nameIs("chunkID")) event.address.setChunkID(value);
    // Many rows lead to taskFunctionCode, so if an event carries several of these names, the last
    // one read wins. The cast turns 4294967295 into -1.
    for (const auto& row : kFields)
        if (parser.nameIs(row.attribute)) event.*row.field = static_cast<std::int32_t>(value);
}

} // namespace

RirEventCollection::RirEventCollection(const char* xml, const Adapter* adapter) {
    if (!adapter) return;
    m_adapterID = adapter->getAdapterID();
    // Number and serial number of the controller are kept even when there is no text; without a
    // controller the text is not read at all.
    m_serialNum = adapter->getSerialNumString();
    if (!xml) return;
    std::string text = xml; // the parser writes into it
    SimpleXmlParser parser(text.data(), static_cast<std::uint32_t>(text.size()));
    while (parser.parseNext()) {
        if (!parser.tagIs("event")) continue;
        // The new record must be added before values are read, or they would land in the previous
        // event. The emptiness test below drops values that come before the first start tag.
        if (parser.foundStartTag()) m_events.emplace_back();
        if (parser.getName() && !m_events.empty()) read(m_events.back(), parser);
    }
}

std::vector<RirEventNRM*> RirEventCollection::getProgressEvents() {
    // The pointers lead into m_events, so the caller does not own them and must not use them after
    // the collection is gone.
    std::vector<RirEventNRM*> tasks;
    for (RirEventNRM& event : m_events)
        if (event.eventCode == RIR_EM_JOB_PROGRESS) tasks.push_back(&event);
    return tasks;
}

int RirEventCollection::compareEvents(const RirEventNRM& a, const RirEventNRM& b) {
    // The dates are compared as signed numbers, so 4294967295 counts as -1 and comes before 0.
    const auto dateA = static_cast<std::int32_t>(a.date), dateB = static_cast<std::int32_t>(b.date);
    if (dateA != dateB) return dateA < dateB ? -1 : 1;
    const auto content = [](const RirEventNRM& e) { return std::tuple(e.eventCode, e.taskFunctionCode, e.subTypeCode); };
    // With equal dates, 0 means the same event. A difference gives -1 whichever way round the two
    // are passed, so -1 does not prove that a is older, and the result cannot serve as a sort
    // order.
    return content(a) == content(b) && a.address == b.address ? 0 : -1;
}
