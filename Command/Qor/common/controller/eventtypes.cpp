// Translates the controller's notifications into events of the API.
#include "Command/Qor/common/controller/eventtypes.h"

#include <algorithm>
#include <array>
#include <cstdint>
#include <optional>
#include <span>

#include "Command/Qor/common/link/context.h"
#include "Command/Qor/common/link/send.h"
#include "Command/Qor/common/link/snapshot.h"
#include "Command/Qor/common/physical/partitions.h"
#include "Command/Qor/common/physical/scsi.h"

namespace {
using u32 = std::uint32_t;

constexpr u32 globalSpare = 0x80000000;

// The notifications that need more than their row.
enum Notification : u32 {
    containerEvent = 7,
    failoverChange = 11,
    raid5Rebuilt = 12,
    enclosureEvent = 13,
    batteryEvent = 14,
    clusterEvent = 19,
    containerScsiEvent = 21,
    enhancedBatteryEvent = 22,
    expandedEvent = 23,
    raid6Rebuilt = 24,
    heatSensorAlert = 25,
    heatSensorNormal = 26,
    consistencyCheck = 29,
    containerPowerChange = 32,
    devicePowerChange = 33,
    tesselVerifyMismatch = 40,
    tesselVerifyStarted = 41,
    tesselVerifyStopped = 43,
    memoryStateChange = 49,
    hotSpareChange = 55,
};

enum GeneralUpdate : u32 { RIR_GENERAL_UPDATE_HEAT_SENSOR = 3, RIR_GENERAL_UPDATE_POWER_MGT = 5 };
enum ContainerEventCode : u32 { RIR_CE_R5_REBUILD_DONE = 19, RIR_CE_R6_REBUILD_DONE = 29, RIR_CE_BCC_START = 30, RIR_CE_BCC_END = 31 };

// How the details of an event come out of a notification. `container` and `device` are the identity of the object that the first
// word names, `object` is that of the device named at the end of the notification, `copy` takes the first bytes of its arguments.
enum class Layout : std::uint8_t { none, container, device, object, copy };
struct NotificationRow {
    u32 notification;
    u32 eventType;
    Layout layout = Layout::none;
    std::uint16_t bytes = 0;
};
// clang-format off
constexpr NotificationRow notificationRows[] = { // `complete` adds to some of them
    {1, RIR_EM_ADAPTER_TEXT, Layout::copy, 320},
    {3, RIR_EM_CONFIG_CHANGE},
    {4, RIR_EM_CONTAINER_CHANGE, Layout::container},
    {5, RIR_EM_DISK_FAILURE, Layout::device},
    {containerEvent, RIR_EM_CONTAINER_EVENT, Layout::container},
    {8, RIR_EM_FILE_SYSTEM_CHANGE, Layout::container},
    {9, RIR_EM_ADAPTER_PAUSED},
    {10, RIR_EM_ADAPTER_RESUMED},
    {failoverChange, RIR_EM_FAILOVER_CHANGE, Layout::container},
    {raid5Rebuilt, RIR_EM_CONTAINER_EVENT, Layout::container},
    {enclosureEvent, RIR_EM_ENCLOSURE_MANAGEMENT, Layout::copy, 8},
    {batteryEvent, RIR_EM_BATTERY_CHANGE},
    {15, RIR_EM_CONTAINER_ADD, Layout::container},
    {16, RIR_EM_CONTAINER_DELETE, Layout::container},
    {18, RIR_EM_BATT_RECOND_REQD},
    {clusterEvent, RIR_EM_CLUSTER},
    {containerScsiEvent, RIR_EM_CONTAINER_SCSI_EVENT},
    {enhancedBatteryEvent, RIR_EM_ENHANCED_BATTERY_CHANGE},
    {expandedEvent, RIR_EM_EXPANDED_EVENT},
    {raid6Rebuilt, RIR_EM_CONTAINER_EVENT, Layout::container},
    {heatSensorAlert, RIR_EM_GENERAL_UPDATE_EVENT},
    {heatSensorNormal, RIR_EM_GENERAL_UPDATE_EVENT},
    {consistencyCheck, RIR_EM_CONTAINER_EVENT, Layout::container},
    {30, RIR_EM_JBOD_ADD, Layout::device},
    {31, RIR_EM_JBOD_DELETE, Layout::device},
    {containerPowerChange, RIR_EM_GENERAL_UPDATE_EVENT},
    {devicePowerChange, RIR_EM_GENERAL_UPDATE_EVENT},
    {34, RIR_EM_SSD_BIG_FOR_RRC_REPLACEMENT},
    {35, RIR_EM_SSD_REPLACED_IN_RRC_POOL},
    {36, RIR_EM_SSD_WEAROUT_THRESHOLD_REACHED},
    {37, RIR_EM_SSD_CONTAINER_WBC_OFFLINE, Layout::container},
    {38, RIR_EM_TESSEL_WC_ENABLE, Layout::device},
    {39, RIR_EM_TESSEL_WC_DISABLE, Layout::device},
    {tesselVerifyMismatch, RIR_EM_TESSEL_VERIFY},
    {tesselVerifyStarted, RIR_EM_TESSEL_VERIFY},
    {42, RIR_EM_KVR700_BU_MGR_EVENT, Layout::copy, 8},
    {tesselVerifyStopped, RIR_EM_TESSEL_VERIFY},
    {44, RIR_EM_FW_UPDATE, Layout::copy, 4},
    {45, RIR_WC_RUNTIME_CHANGE, Layout::copy, 4},
    {46, RIR_TESSEL_PROTECT_CHANGE, Layout::copy, 4},
    {47, RIR_EM_DISK_CACHE_WC_CHANGE, Layout::object},
    {48, RIR_EM_RESCAN_COMPLETE_EVENT},
    {memoryStateChange, RIR_CONTROLLER_DDR_STATE_CHANGE},
    {50, RIR_CONTAINER_CACHE_CHANGE, Layout::copy, 8},
    {54, RIR_RESET_STATISTICS_COUNTERS_EVENT},
    {hotSpareChange, RIR_CONFIG_HOT_SPARE_CHANGE},
    {56, RIR_TESSEL_POOL_UNSUPPORT_EVENT},
    {57, RIR_CONTAINER_PM_CONFIG_CHANGE, Layout::container},
    {59, RIR_EM_PHY_DEV_EVENT, Layout::device},
    {60, RIR_EM_HBA_CONN_MODE_CHANGE, Layout::copy, 3},
    {61, RIR_EM_MIXED_MODE_DEVICE_DROP_EVENT, Layout::device},
    {203, RIR_RAW_DRIVE_REMOVE, Layout::object},
    {204, RIR_EM_VANTIX_DISK_ADD, Layout::device},
    {205, RIR_EM_VANTIX_DISK_REMOVE, Layout::device},
};

// Container event codes by the firmware's code; -1 for one that is not known.
constexpr std::int8_t containerCodes[] = {
    -1, 0, -1, 0, 1, 2, 3, 4, 5, -1,            // 0
    7, 8, 9, 0, 0, 0, 10, 11, 12, 13,           // 10
    14, 15, 16, 17, 18, -1, 0, 0, 32, 0,        // 20
    0, 0, -1, -1, -1, -1, 0, 34, 33, 0,         // 30
    -1, -1, -1, 21, 22, 23, 27, 28, 24, 25,     // 40
    26, -1, -1, -1, -1, -1, -1, -1, -1, -1,     // 50
    -1, -1, 35, 36, 37,                         // 60
};

// What one bit of an enhanced battery notification says: the event bit, the status bits and the value that come with it.
struct BatteryRow {
    u32 present, event, status;
    std::uint8_t from, to, bytes;
};
constexpr BatteryRow batteryRows[] = {
    {0x1, 0x1, 0xF, 0, 0, 0},        {0x2, 0x2, 0, 12, 24, 2},     {0x4, 0x4, 0, 14, 22, 2},
    {0x8, 0x20, 0x10, 0, 0, 0},      {0x10, 0x40, 0, 18, 26, 4},   {0x20, 0x800, 0, 16, 16, 2},
    {0x40, 0x1000, 0x20, 0, 0, 0},   {0x80, 0x2000, 0x40, 0, 0, 0}, {0x100, 0x4000, 0, 30, 44, 2},
    {0x200, 0x8000, 0, 28, 46, 2},
};

// Expanded events: after priority, group and subtype the details begin with the address or the logical drive that the data names;
// then `bytes` of the data follow.
enum class About : std::uint8_t { nothing, device, container };
struct ExpandedRow {
    u32 code;
    std::uint8_t subtype;
    About about = About::nothing;
    std::uint8_t from = 0, to = 0, bytes = 0;
};
constexpr ExpandedRow expandedRows[] = { // `completeExpanded` adds to some of them
    {0x00000000, 1, About::nothing, 0, 12, 12},
    {0x00000002, 3},
    {0x00000003, 4, About::nothing, 0, 12, 4},
    {0x00010000, 1, About::device, 4, 56, 104},
    {0x00010001, 2, About::nothing, 0, 12, 2},
    {0x00010002, 3, About::device, 12, 56, 4},
    {0x00010003, 4, About::device},
    {0x00010004, 5, About::device, 4, 60, 8},
    {0x00010005, 6, About::device},
    {0x00010008, 7, About::device, 4, 56, 8},
    {0x00010009, 8, About::nothing, 0, 12, 2},
    {0x0001000A, 9, About::device},
    {0x0001000B, 10, About::nothing, 0, 12, 1},
    {0x0001000C, 11, About::device, 3, 56, 3},
    {0x0001000D, 12, About::device, 3, 56, 44},
    {0x0001000E, 13, About::device, 3, 56, 12},
    {0x0001000F, 14, About::nothing, 4, 28, 8},
    {0x00010010, 15, About::device},
    {0x00010011, 16, About::device},
    {0x00010012, 17, About::device, 4, 56, 4},
    {0x00020000, 1, About::container, 4, 24, 104},
    {0x00020001, 2, About::container, 4, 24, 4},
    {0x00020002, 3, About::nothing, 0, 12, 4},
    {0x00020003, 4},
    {0x00020004, 5, About::device},
    {0x00020005, 6, About::container, 12, 24, 4},
    {0x00020006, 7, About::container, 4, 24, 4},
    {0x00020007, 8, About::container, 4, 24, 12},
    {0x00030000, 1, About::container, 4, 24, 104},
    {0x70000000, 1, About::nothing, 0, 12, 108},
};
// clang-format on

constexpr u32 upTo(u32 value, u32 most) { return value <= most ? value : 0; }

// One notification on its way to becoming an event.
class Translation {
public:
    Translation(FSAAPI_CONTEXT& c, std::span<const std::uint8_t> bytes, tag_RIR_EVENT& event)
        : c_(c), bytes_(bytes), notify_(take<AifEventNotify>(bytes)), event_(event) {}

    bool run() {
        event_ = {};
        const auto row = std::ranges::find(notificationRows, notify_.type, &NotificationRow::notification);
        if (row == std::end(notificationRows)) {
            unrecognised({1, notify_.type});
        } else {
            event_.eventType = row->eventType;
            fill(*row);
            if (notify_.type == failoverChange && word(1) > c_.shared(c_.info.highestContainerNumber)) return false;
            complete();
        }
        if (c_.supported(SUPP_EVENT_GROUPS)) setGroup();
        return true;
    }

private:
    // Words count as in the notification: 0 is its type, 1 the first argument.
    template <class T = u32>
    T at(std::size_t offset) const {
        return take<T>(bytes_, offset);
    }
    u32 word(std::size_t n) const { return at(4 * n); }
    void set(std::size_t offset, u32 value) { event_.details.set(offset, value); }
    void copy(std::size_t from, std::size_t to, std::size_t bytes) {
        std::copy_n(bytes_.begin() + from, std::min(bytes, bytes_.size() - from), event_.details.bytes + to);
    }
    const tag_RIR_CONTAINER& idOf(u32 number) { // an event names its drive twice
        if (!known_ || known_->number != number) known_ = AIF_ContainerId(c_, number);
        return *known_;
    }
    void container(std::size_t offset, u32 number) { event_.details.set(offset, idOf(number)); }
    void device(std::size_t offset, u32 handle) {
        auto id = event_.details.get<RIR_STORAGE_DEVICE>(offset);
        SCSI_GetStandardID(c_, id, handle);
        event_.details.set(offset, id);
    }
    // The first word says whether type (1) or code (2) is not known; the raw values follow.
    void unrecognised(std::initializer_list<u32> words) {
        event_.eventType = RIR_EM_UNRECOGNIZED_FW_EVENT;
        event_.details = {};
        std::size_t offset = 0;
        for (const u32 value : words) set(4 * offset++, value);
    }

    void fill(const NotificationRow& row) {
        if (row.layout == Layout::container) container(0, word(1));
        if (row.layout == Layout::device) device(0, word(1));
        if (row.layout == Layout::object) device(0, notify_.object);
        copy(4, 0, row.bytes);
    }

    // What the rows cannot say.
    void complete() {
        switch (notify_.type) {
            case containerEvent:
                return containerCode();
            case raid5Rebuilt:
                return set(12, RIR_CE_R5_REBUILD_DONE);
            case raid6Rebuilt:
                return set(12, RIR_CE_R6_REBUILD_DONE);
            case consistencyCheck:
                return set(12, at<std::uint16_t>(8) != 0 ? RIR_CE_BCC_START : RIR_CE_BCC_END);
            case containerScsiEvent:
                return containerScsi();
            case enclosureEvent:
                return enclosure();
            case batteryEvent:
                return battery();
            case enhancedBatteryEvent:
                return enhancedBattery();
            case clusterEvent:
                return set(0, lookUp(word(1), {{1, 2}, {2, 1}}, 100));
            case expandedEvent:
                return expand();
            case heatSensorAlert:
            case heatSensorNormal:
                return heatSensor();
            case containerPowerChange:
            case devicePowerChange:
                return powerManagement();
            case tesselVerifyMismatch:
            case tesselVerifyStarted:
            case tesselVerifyStopped:
                return tesselVerify();
            case memoryStateChange:
                return set(0, lookUp(word(1), {{1, 0}, {2, 1}}, 2));
            case hotSpareChange:
                return hotSpare();
        }
    }

    void containerCode() {
        const u32 code = word(2);
        const int known = code < std::size(containerCodes) ? containerCodes[code] : -1;
        if (known < 0) return unrecognised({2, notify_.type, code});
        set(12, u32(known));
    }

    void containerScsi() {
        if (word(2) != 41) return unrecognised({2, notify_.type, word(2)});
        container(0, word(1));
        device(12, word(3));
    }

    void heatSensor() {
        set(0, RIR_GENERAL_UPDATE_HEAT_SENSOR);
        set(4, notify_.type == heatSensorAlert);
        copy(4, 8, 2);  // temperature
        copy(8, 10, 4); // its two limits
    }

    void tesselVerify() {
        const bool mismatch = notify_.type == tesselVerifyMismatch;
        set(0, lookUp(notify_.type, {{tesselVerifyStarted, 0}, {tesselVerifyMismatch, 1}}, 2));
        copy(4, 4, mismatch ? 16 : 8);
    }

    void enclosure() {
        const u32 code = word(3);
        if (code >= 21 && code <= 25) { // the enclosure watches the drive
            event_.eventType = RIR_EM_SMART;
            device(0, word(2));
            set(52, code - 21);
            return;
        }
        set(12, c_.serial());
        if (code <= 19) return set(8, code);
        if (code == 26) return set(8, 20);
        if (code == 29) return set(8, word(4) != 0 ? 21 : 22);
        if (code >= 30 && code <= 32) return set(8, code - 7);
        unrecognised({2, notify_.type, code});
    }

    void battery() {
        constexpr std::array<u32, 5> states{0, 2, 0, 3, 1}; // dead, low, -, good, reconditioning
        const u32 now = word(2), before = word(3);
        const bool reconditioned = before == 4;
        u32 event = 0;
        if (now == 0) event = reconditioned ? 6 : 1;
        if (now == 1) event = reconditioned ? 7 : before == 0 ? 2 : 3;
        if (now == 3) event = reconditioned ? 8 : 4;
        if (now == 4) event = 5;
        set(0, before < states.size() ? states[before] : 0);
        set(4, now < states.size() ? states[now] : 0);
        set(8, event);
        set(12, c_.serial());
    }

    void enhancedBattery() {
        u32 events = 0, status = 0;
        for (const BatteryRow& row : batteryRows) {
            if ((word(2) & row.present) == 0) continue;
            events |= row.event;
            status |= at(24) & row.status;
            copy(row.from, row.to, row.bytes);
        }
        set(0, 1);
        set(8, events);
        set(12, status);
    }

    void powerManagement() {
        const bool ofDevice = notify_.type == devicePowerChange;
        set(0, RIR_GENERAL_UPDATE_POWER_MGT);
        event_.details.set(4, std::uint16_t(ofDevice ? 2 : 1));
        if (!ofDevice) copy(8, 6, 2);
        set(8, CT_FindCtrNumFromHandle(c_, word(1)));
        const auto config = qorIoConfig(c_);
        const RirQorIoPhyDevInfo* drive = ofDevice && config ? config->RirGetPhyDevFromHandle(word(2)) : nullptr;
        if (!drive) return;
        set(12, drive->record.bus);
        set(16, drive->record.target);
    }

    void hotSpare() {
        const bool global = word(3) == globalSpare;
        if (!global) container(0, word(3));
        set(12, lookUp(word(2), {{0, global ? 2U : 4U}, {1, 1}, {2, 3}}, 5));
        device(20, word(1));
    }

    void setGroup() {
        tag_RIR_EVENT_GROUP_INFO& group = event_.group;
        const std::span<std::uint8_t> object(group.object);
        group.group = notify_.group <= 3 ? notify_.group : notify_.group == 255 ? 4 : 5;
        if (group.group == 1) put(object, 0, notify_.object);
        if (group.group == 2) {
            RIR_STORAGE_DEVICE id;
            SCSI_GetStandardID(c_, id, notify_.object);
            put(object, 0, id);
        }
        if (group.group == 3) put(object, 0, idOf(notify_.object));
    }

    // ---- Expanded events: code, priority and data from the first argument on ----

    static constexpr std::size_t data = 12;
    u32 dataWord(std::size_t n) const { return at(data + 4 * n); }
    void address(std::size_t offset, std::size_t from) {
        RIR_SCSI_DEVICE id;
        id.bus = at<std::uint8_t>(data + from);
        id.target = at<std::uint8_t>(data + from + 1);
        id.lun = at<std::uint8_t>(data + from + 2);
        id.controllerSerial = c_.serial();
        event_.details.set(offset, id);
    }

    void expand() {
        constexpr u32 scsi = 0x0001;
        const u32 code = word(1), group = code >> 16;
        set(0, upTo(word(2), 4));
        if (group <= 4 || group == 0x7000) set(4, group <= 4 ? group + 1 : 6);

        const auto row = std::ranges::find(expandedRows, code, &ExpandedRow::code);
        if (row == std::end(expandedRows)) {
            if (group == scsi) set(12, code);
            return;
        }
        set(8, row->subtype);
        if (row->about == About::device) address(12, 0);
        if (row->about == About::container) container(12, dataWord(0));
        copy(data + row->from, row->to, row->bytes);
        completeExpanded(code);
    }

    void completeExpanded(u32 code) {
        // Whether a bad block can be relocated: no, yes, not known.
        const auto relocated = [&] { return upTo(dataWord(3) + 1, 3); };
        switch (code) {
            case 0x00000000:
                copy(data + 12, 28, 96);
                break;
            case 0x00000002:
                set(12, upTo(dataWord(0) + 1, 4));
                set(16, upTo(dataWord(1) + 1, 11));
                break;
            case 0x00010004:
                set(56, relocated());
                break;
            case 0x00010005:
                set(56, upTo(dataWord(1), 4));
                break;
            case 0x0001000B:
                set(16, dataWord(1));
                break;
            case 0x0001000F:
                container(12, at<std::uint16_t>(data));
                set(24, relocated());
                break;
            case 0x00020001:
                set(28, dataWord(2) >> 16 == 0x6424 ? at<std::uint16_t>(data + 8) : 3);
                break;
            case 0x00020003:
                set(12, upTo(dataWord(0), 3));
                address(16, 4);
                if (dataWord(2) != 0) dedicatedTo(dataWord(2));
                break;
            case 0x00020004:
                set(56, upTo(dataWord(1), 2));
                break;
            case 0x00020005:
                set(28, 3);
                break;
        }
    }

    // The replaced hot spare served the logical drive with this UID only.
    void dedicatedTo(u32 uid) {
        set(72, 1);
        const u32 last = c_.shared(c_.info.highestContainerNumber);
        for (u32 number = 0; number <= last; ++number) {
            const tag_RIR_CONTAINER id = idOf(number);
            if (id.uid != uid) continue;
            event_.details.set(60, id);
            return;
        }
    }

    FSAAPI_CONTEXT& c_;
    const std::span<const std::uint8_t> bytes_;
    const AifEventNotify notify_;
    tag_RIR_EVENT& event_;
    std::optional<tag_RIR_CONTAINER> known_;
};
} // namespace

bool ParseAifEventNotifyFib(FSAAPI_CONTEXT& c, std::span<const std::uint8_t> notification, tag_RIR_EVENT& event) {
    return Translation(c, notification, event).run();
}
