// Takes the pending events out of a controller. The text is built once; the collection form reads that text.
#include <algorithm>
#include <ctime>
#include <optional>
#include <span>
#include <string_view>

#include "Command/Qor/common/rir_api.h"
#include "RaidModel/Implementation/Qor/QorAdapter.h"
#include "RaidModel/Implementation/Qor/QorFrame.h"
#include "RaidModel/Implementation/Qor/QorHelpers.h"
#include "RaidModel/Implementation/Qor/QorReport.h"
#include "storlib/util/SimpleXmlParser.h"
#include "storlib/util/StorEvent.h"

namespace {

#include "RaidModel/Implementation/Qor/QorEventNames.inc"

// A word of the details. The name of its value, where there is one, goes into "...Type" beside "...Code".
struct Field {
    // A null attribute marks an unused slot of a row, which eventElement() skips.
    const char* attribute = nullptr;
    // Counted in bytes from the start of the details. The value there is read as a 32-bit word.
    std::uint16_t offset = 0;
    // The index is the value itself. Left empty, the field goes out as a bare number.
    std::span<const char* const> names{};
};

enum Object { none, logicalDrive, device }; // whose id stands at the beginning of the details

// One known event type: the text for "eventType", the object usually named at offset 0, and the
// words worth reporting. The EVENT macro fills type and name from the same identifier, so the two
// can't drift apart.
struct EventRow {
    std::uint32_t type;
    const char* name;
    Object object = none;
    // Slots that a row leaves out are value-initialized and so have a null attribute.
    // RIR_EM_JOB_PROGRESS fills all six; a longer row needs a larger array here.
    Field fields[6]{}; // the first is the sub code
};

// clang-format off
#define EVENT(type) type, #type
// Searched from the top by type. A field with a names table must have "Code" in its attribute,
// because addField() derives the name of the text attribute from it. Attribute names are also what
// fill() compares with when it turns the text back into a StorEvent, so a renamed one must be
// changed there too.
constexpr EventRow eventRows[] = {
    {EVENT(RIR_EM_ACKNOWLEDGE)},
    {EVENT(RIR_EM_CLOSE_HANDLE)},
    {EVENT(RIR_EM_CONFIG_CHANGE)},
    {EVENT(RIR_EM_DISK_FAILURE), device},
    {EVENT(RIR_EM_JBOD_ADD), device},
    {EVENT(RIR_EM_JBOD_DELETE), device},
    {EVENT(RIR_EM_ADAPTER_TEXT)},
    {EVENT(RIR_EM_CONTAINER_CHANGE), logicalDrive},
    {EVENT(RIR_EM_DRIVE_LETTER_CHANGE)},
    {EVENT(RIR_EM_FILE_SYSTEM_CHANGE), logicalDrive},
    {EVENT(RIR_EM_CONTAINER_EVENT), logicalDrive, {{"containerEventCode", 12, containerEventNames}}},
    {EVENT(RIR_EM_NETWORK_FAILURE)},
    {EVENT(RIR_EM_ADAPTER_PAUSED)},
    {EVENT(RIR_EM_ADAPTER_RESUMED)},
    {EVENT(RIR_EM_FAILOVER_CHANGE), logicalDrive},
    {EVENT(RIR_CONFIG_HOT_SPARE_CHANGE), none, {{"hotSpareEventCode", 12}}},
    {EVENT(RIR_EM_ENCLOSURE_MANAGEMENT), none, {{"enclosureEventCode", 8, enclosureEventNames}}},
    {EVENT(RIR_EM_BATTERY_CHANGE), none, {{"batteryEventCode", 8, batteryEventNames}}},
    {EVENT(RIR_EM_JOB_PROGRESS), none, {{"taskFunctionCode", 4, taskFunctionNames}, {"taskID", 0}, {"taskState", 76},
     {"tenthsOfAPercent", 80}, {"taskSpecific1", 84}, {"taskSpecific2", 88}}},
    {EVENT(RIR_EM_GLOBAL_CACHE_CHANGE)},
    {EVENT(RIR_EM_CONTAINER_ADD), logicalDrive},
    {EVENT(RIR_EM_CONTAINER_DELETE), logicalDrive},
    {EVENT(RIR_EM_BATT_RECOND_REQD)},
    {EVENT(RIR_EM_SMART), device, {{"smartEventCode", 52, smartEventNames}}},
    {EVENT(RIR_RAW_DRIVE_REMOVE), device},
    {EVENT(RIR_EM_PHY_DEV_EVENT), device},
    {EVENT(RIR_EM_HBA_CONN_MODE_CHANGE)},
    {EVENT(RIR_EM_MIXED_MODE_DEVICE_DROP_EVENT), device},
    {EVENT(RIR_EM_PRIORITY_CHANGE)},
    {EVENT(RIR_EM_DISK_SET)},
    {EVENT(RIR_EM_SSD_WEAROUT_THRESHOLD_REACHED)},
    {EVENT(RIR_EM_DISK_CACHE_WC_CHANGE), device},
    {EVENT(RIR_EM_VANTIX_DISK_ADD), device},
    {EVENT(RIR_EM_VANTIX_DISK_REMOVE), device},
    {EVENT(RIR_EM_SS_NO_BACKUP_PRIVILEGE)},
    {EVENT(RIR_EM_NETWORK_RECONNECT)},
    {EVENT(RIR_EM_CLUSTER), none, {{"clusterEventCode", 0}}},
    {EVENT(RIR_EM_CONTAINER_SCSI_EVENT), logicalDrive, {{"containerScsiEventCode", 64}}},
    {EVENT(RIR_EM_ENHANCED_BATTERY_CHANGE), none, {{"status_bits", 12}}},
    {EVENT(RIR_EM_KVR700_BU_MGR_EVENT), none, {{"buManagerEventCode", 0}}},
    {EVENT(RIR_EM_FW_UPDATE), none, {{"fwupdateEventCode", 0}}},
    {EVENT(RIR_WC_RUNTIME_CHANGE), none, {{"status", 0}}},
    {EVENT(RIR_TESSEL_PROTECT_CHANGE), none, {{"status", 0}}},
    {EVENT(RIR_EM_RESCAN_COMPLETE_EVENT)},
    {EVENT(RIR_RESET_STATISTICS_COUNTERS_EVENT)},
    {EVENT(RIR_CONTAINER_PM_CONFIG_CHANGE), logicalDrive},
    {EVENT(RIR_TESSEL_POOL_UNSUPPORT_EVENT)},
    {EVENT(RIR_EM_EXPANDED_EVENT), none, {{"groupCode", 4, expandedGroupNames}, {"subTypeCode", 8}}},
    {EVENT(RIR_EM_GENERAL_UPDATE_EVENT), none, {{"generalUpdateEventCode", 0}}},
    {EVENT(RIR_EM_SSD_CONTAINER_WBC_OFFLINE), logicalDrive},
    {EVENT(RIR_EM_TESSEL_WC_ENABLE), device},
    {EVENT(RIR_EM_TESSEL_WC_DISABLE), device},
    {EVENT(RIR_EM_TESSEL_VERIFY), none, {{"tessel3EventCode", 0}}},
    {EVENT(RIR_EM_SSD_REPLACED_IN_RRC_POOL)},
    {EVENT(RIR_EM_SSD_BIG_FOR_RRC_REPLACEMENT)},
    {EVENT(RIR_EM_UNRECOGNIZED_FW_EVENT)},
    {EVENT(RIR_CONTROLLER_DDR_STATE_CHANGE), none, {{"status", 0}}},
    {EVENT(RIR_CONTAINER_CACHE_CHANGE)},
};
#undef EVENT
// clang-format on

void addField(ReportElement& event, const char* attribute, std::uint32_t value, std::span<const char* const> names = {}) {
    event.add(attribute, value);
    // The number is out already, so a value beyond the table or with an empty name merely lacks
    // its text. Gaps in a names table must be empty strings, since the entry is dereferenced here.
    if (value >= names.size() || !*names[value]) return;
    std::string type = attribute;
    // "groupCode" becomes "groupType". Without "Code" in the attribute, rfind() returns npos and
    // replace() throws.
    type.replace(type.rfind("Code"), 4, "Type");
    event.add(type.c_str(), std::string(names[value]));
}

// The objects that an event names.
struct Objects {
    // channel and deviceID are set together by take(), so a test of channel answers for both.
    // logical is independent of them, and an event may name both kinds.
    std::optional<std::uint32_t> logical, channel, deviceID;

    void logicalAt(const RIR_EVENT_DETAILS& details, std::size_t offset) { logical = details.get<std::uint32_t>(offset); }
    void deviceAt(const RIR_EVENT_DETAILS& details, std::size_t offset) { take(details.get<RIR_STORAGE_DEVICE>(offset)); }
    void scsiAt(const RIR_EVENT_DETAILS& details, std::size_t offset) { take(details.get<RIR_SCSI_DEVICE>(offset)); }
    template <class Device>
    void take(const Device& at) {
        channel = at.bus;
        deviceID = deviceIdOf(at);
    }
};

// Finds the ids in three steps: first the usual object of the type at offset 0, then what the type
// or its sub code places elsewhere, and last, if neither gave anything, the object of the event's
// group.
Objects objectsOf(const tag_RIR_EVENT& event, Object usual) {
    const RIR_EVENT_DETAILS& details = event.details;
    Objects found;
    if (usual == logicalDrive) found.logicalAt(details, 0);
    if (usual == device) found.deviceAt(details, 0);
    switch (event.eventType) {
        case RIR_CONFIG_HOT_SPARE_CHANGE: {
            constexpr std::uint32_t dedicatedCreated = 3, dedicatedDeleted = 4;
            // The drive at offset 20 is taken for each change of a spare. The word at 0 is taken
            // as a logical drive just for the two dedicated codes, 3 and 4.
            const auto change = details.get<std::uint32_t>(12);
            found.deviceAt(details, 20);
            if (change == dedicatedCreated || change == dedicatedDeleted) found.logicalAt(details, 0);
            break;
        }
        case RIR_EM_JOB_PROGRESS: {
            // 0xFFFFFFFF here means that the task has no logical drive. Taken over, it would be
            // reported as an id.
            if (details.get<std::uint32_t>(60) != 0xFFFFFFFF) found.logicalAt(details, 60);
            // These functions work on a physical drive, whose record stands at offset 8. For other
            // functions nothing is read there.
            switch (details.get<std::uint32_t>(4)) {
                case RIR_TF_SD_ZERO:
                case RIR_TF_SD_VERIFY:
                case RIR_TF_SD_EXERCISE:
                case RIR_TF_SD_VERIFY_REPLACE:
                case RIR_TF_SD_SECURE_ERASE:
                case RIR_TF_SD_ATA_SECURE_ERASE:
                    found.deviceAt(details, 8);
            }
            break;
        }
        case RIR_EM_CONTAINER_SCSI_EVENT:
            // The row has already supplied the logical drive from offset 0, so this event ends up
            // with both a logical drive and a device.
            found.deviceAt(details, 12);
            break;
        case RIR_EM_EXPANDED_EVENT: {
            constexpr std::uint32_t scsiGroup = 2, containerGroup = 3;
            const auto group = details.get<std::uint32_t>(4), subType = details.get<std::uint32_t>(8);
            // Sub types 2, 8 and 10 name nothing at this place and go on to the group below. 14
            // has a logical drive at offset 12, where the others have a SCSI device.
            if (group == scsiGroup && subType != 2 && subType != 8 && subType != 10 && subType != 14) found.scsiAt(details, 12);
            if (group == scsiGroup && subType == 14) found.logicalAt(details, 12);
            if (group != containerGroup) break;
            // Sub type 4 has its device one word later than 5 does, at 16 instead of 12. Sub type
            // 3 names nothing here; the rest have a logical drive at 12.
            if (subType == 4)
                found.scsiAt(details, 16);
            else if (subType == 5)
                found.scsiAt(details, 12);
            else if (subType != 3)
                found.logicalAt(details, 12);
            break;
        }
        case RIR_EM_GENERAL_UPDATE_EVENT: {
            constexpr std::uint32_t powerManagement = 5;
            if (details.get<std::uint32_t>(0) == powerManagement) found.logicalAt(details, 8);
            break;
        }
    }
    // The details take precedence. The group's object is consulted just when they gave no id, so
    // it can't replace a more exact one.
    if (found.logical || found.channel) return found;
    constexpr std::uint32_t physicalDrive = 2, logicalDriveGroup = 3;
    // The same object bytes mean different things by group: a device record for group 2, a logical
    // drive number for group 3. Other groups leave the result empty.
    if (event.group.group == physicalDrive) found.take(take<RIR_STORAGE_DEVICE>(event.group.object));
    if (event.group.group == logicalDriveGroup) found.logical = take<std::uint32_t>(event.group.object);
    return found;
}

// What depends on the sub code.
void addFurther(ReportElement& element, const tag_RIR_EVENT& event) {
    const auto word = [&](std::size_t offset) { return event.details.get<std::uint32_t>(offset); };
    if (event.eventType == RIR_EM_HBA_CONN_MODE_CHANGE) {
        const char* const names[] = {"hbaConnectorID", "hbaOldConnectorMode", "hbaNewConnectorMode"};
        // These are single bytes, 0 to 2 of the details, unlike the 32-bit words used elsewhere.
        for (std::size_t i = 0; i < std::size(names); ++i) element.add(names[i], unsigned{event.details.bytes[i]});
    }
    constexpr std::uint32_t scsiGroup = 2, mediumError = 5, heatSensor = 3;
    if (event.eventType == RIR_EM_EXPANDED_EVENT && word(4) == scsiGroup && word(8) == mediumError) element.add("lbaStart", word(60));
    if (event.eventType == RIR_EM_GENERAL_UPDATE_EVENT && word(0) == heatSensor) element.add("overheat", word(4));
    if (event.eventType == RIR_EM_TESSEL_VERIFY) {
        // The index is the sub code in word 0, and the values follow as words from offset 4. For
        // sub code 1, "container" is read at 4, "startLBAlo" at 8, "startLBAhi" at 12 and
        // "sectorCount" at 16.
        static const std::vector<const char*> names[] = {
            {"container", "iteration"}, {"container", "startLBAlo", "startLBAhi", "sectorCount"}, {"container", "status"}};
        // Sub codes from 3 up have no list and add nothing.
        if (word(0) < std::size(names))
            for (std::size_t i = 0; i < names[word(0)].size(); ++i) element.add(names[word(0)][i], word(4 + 4 * i));
    }
}

} // namespace

// Builds one "event" element: type, group, time and controller first, then the objects, the fields
// of the row and the extras of addFurther(). A time of 0 stands for "not known" and is replaced by
// the host's present time.
ReportElement QorAdapter::eventElement(const tag_RIR_EVENT& event, std::uint32_t time) const {
    // A type that is not in the table is still reported, with its number, an empty name and no
    // fields. Its objects can then come from its group alone.
    static constexpr EventRow unknown{0, ""};
    const auto found = std::ranges::find(eventRows, std::uint32_t{event.eventType}, &EventRow::type);
    const EventRow& row = found == std::end(eventRows) ? unknown : *found;

    ReportElement element("event");
    element.add("eventCode", event.eventType);
    element.add("eventType", std::string(row.name));
    if (getFeature(featAifNotificationGrouping)) addField(element, "eventGroupCode", event.group.group, eventGroupNames);
    element.add("Date", time ? time : static_cast<std::uint32_t>(std::time(nullptr)));
    element.add("controllerID", getAdapterID());
    const Objects objects = objectsOf(event, row.object);
    if (objects.logical) element.add("logicalDriveID", *objects.logical);
    // deviceID can be dereferenced untested, because take() sets it with the channel.
    if (objects.channel) element.add("channelID", *objects.channel).add("deviceID", *objects.deviceID);
    for (const Field& field : row.fields)
        if (field.attribute) addField(element, field.attribute, event.details.get<std::uint32_t>(field.offset), field.names);
    addFurther(element, event);
    return element;
}

// Polls until the controller has nothing more, fails, or the limit is reached, and replaces the
// text with one "eventlog" element. The limit counts polls, so a report of lost events uses up a
// turn too.
Ret QorAdapter::getEvents(std::string& text) {
    return guarded("QorAdapter::getEvents()", [&] {
        constexpr int mostAtOnce = 1000; // a flood of events must not hold the caller
        RIR_STATUS status = RIR_STS_SUCCESS;
        bool found = false;
        Ret result;
        text = "<eventlog>\n";
        for (int i = 0; i < mostAtOnce; ++i) {
            tag_RIR_EVENT event;
            status = RirPollForEvent(getAdapterHandle(), sizeof event, &event);
            // Lost events are a gap, not an end: the result remembers them and polling goes on, so
            // that later events still come through.
            if (status == RIR_STS_EVENTS_LOST) result.setAPIReturn(RIR_STS_EVENTS_LOST);
            if (status == RIR_STS_EVENTS_LOST) continue;
            if (status != RIR_STS_SUCCESS) break;
            found = true;
            // tag() leaves the element open; the "/>" closes it.
            text += '\t' + eventElement(event, event.time).tag() + "/>\n";
        }
        // Written after a failed poll too, so that the text stays well-formed.
        text += "</eventlog>\n";
        // Three normal ends: the limit was reached after a good poll, the queue is empty, or the
        // last poll reported a loss.
        if (status == RIR_STS_SUCCESS || status == RIR_STS_NO_EVENT || status == RIR_STS_EVENTS_LOST) return result;
        const Ret failure = apiResult("RirPollForEvent()", status);
        // A failure is therefore returned just when no event was read. Otherwise the caller gets
        // success or RIR_STS_EVENTS_LOST.
        return found ? result : failure; // events that were read are gone from the controller: they must reach the caller
    });
}

// The number has no effect; both forms take the same events.
Ret QorAdapter::getEvents(std::uint32_t, std::string& text) { return getEvents(text); }

namespace {

// Stores one attribute, the one the parser stands on. Names that belong to StorEvent's own fields
// go there; the rest, such as "taskID", are kept as name and value in event.attributes. getName()
// must not be null.
void fill(StorEvent& event, const SimpleXmlParser& parser) {
    static constexpr std::string_view subCodes[] = {"containerEventCode", "enclosureEventCode", "batteryEventCode",
                                                    "smartEventCode",     "diskSetEventCode",   "containerScsiEventCode",
                                                    "groupCode",          "taskFunctionCode",   "status_bits"};
    static constexpr std::string_view subTypes[] = {"containerEventType", "enclosureEventType",     "batteryEventType", "smartEventType",
                                                    "diskSetEventType",   "containerScsiEventType", "groupType",        "taskFunctionType"};
    static constexpr std::pair<std::string_view, void (Addr::*)(std::uint32_t)> ids[] = {
        {"controllerID", &Addr::setAdapterID}, {"arrayID", &Addr::setArrayID},   {"logicalDriveID", &Addr::setLogicalDriveID},
        {"channelID", &Addr::setChannelID},    {"deviceID", &Addr::setDeviceID},
    };
    const std::string_view name = parser.getName();
    if (const auto id = std::ranges::find(ids, name, [](const auto& row) { return row.first; }); id != std::end(ids)) {
        (event.address.*id->second)(parser.getULONG());
    } else if (std::ranges::find(subCodes, name) != std::end(subCodes)) {
        event.subEventCode = parser.getLONG();
        // This attribute has no "...Type" partner in the text, so a fixed one is set.
        if (name == "status_bits") event.subEventType = "status.status_bits";
    } else if (std::ranges::find(subTypes, name) != std::end(subTypes)) {
        event.subEventType = parser.getValue();
    } else if (name == "eventCode") {
        // Parsed as unsigned first, so that a code above 0x7FFFFFFF keeps its bits in the signed
        // field.
        event.eventCode = static_cast<std::int32_t>(parser.getULONG());
    } else if (name == "eventType") {
        event.eventType = parser.getValue();
    } else if (name == "eventGroupCode") {
        event.eventGroupCode = parser.getLONG();
    } else if (name == "eventGroupType") {
        event.eventGroupType = parser.getValue();
    } else if (name == "Date") {
        event.date = parser.getULONG();
    } else if (name == "chunkID") {
        event.address.setChunkID(parser.getULONGLONG());
    } else if (name == "subTypeCode") {
        // Kept apart from subEventCode, which "groupCode" of the same event already occupies.
        event.subTypeCode = parser.getLONG();
    } else {
        event.attributes.Append(parser.getName(), parser.getValue());
    }
}

} // namespace

Ret QorAdapter::getEvents(StorEventCollection& events) {
    return guarded("QorAdapter::getEvents(StorEventCollection&)", [&] {
        std::string text;
        const Ret result = getEvents(text);
        // The parser works on memory from the collection's own buffer, since the local string ends
        // with this function. The extra byte is for the terminator.
        char* const copy = static_cast<char*>(events.text.Alloc(static_cast<std::uint32_t>(text.size() + 1)));
        // copy() returns the number of characters written, which is the index of the terminator.
        copy[text.copy(copy, text.size())] = '\0';
        SimpleXmlParser parser(copy, static_cast<std::uint32_t>(text.size()));
        StorEvent event;
        while (parser.parseNext()) {
            if (!parser.tagIs("event")) continue;
            // A fresh event at each start tag keeps values of the previous one from showing
            // through where an attribute is absent.
            if (parser.foundStartTag()) event = StorEvent();
            // The three tests are independent because one step of the parser may be a start, an
            // attribute and an end at once. The end comes last, so the event is complete when it
            // is inserted.
            if (parser.getName()) fill(event, parser);
            if (parser.foundEndTag()) events.events.InsertBack(event);
        }
        // The result of the polling is returned even though the events were stored, so a caller
        // can get events together with RIR_STS_EVENTS_LOST.
        return result;
    });
}

Ret QorAdapter::getEvents(std::uint32_t, StorEventCollection& events) { return getEvents(events); }
