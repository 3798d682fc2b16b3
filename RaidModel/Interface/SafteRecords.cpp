// Takes the SAF-TE pages apart and writes what they hold.
#include "RaidModel/Interface/SafteRecords.h"

#include <algorithm>
#include <string>

#include "RaidModel/Interface/Attributes.h"
#include "RaidModel/Interface/ElementReader.h"
#include "RaidModel/Interface/SafteItems.h"
#include "storlib/util/StorDebug.h"
#include "storlib/util/StorTypes.h"

// Turns the two raw enclosure pages into fields. The configuration comes first: its counts tell
// how the status page is divided, since that page carries no lengths of its own. The status is
// kept in arrays of fixed size beside the counts the enclosure claimed, and lookups and describe()
// work on those arrays.
SafteConfig::SafteConfig() { StorDebugTracer t(getStorLibType(), 0x4020, "SafteConfig::SafteConfig()"); }

// Only the page data is copied. The RaidObject part is built afresh, so the copy does not take
// over the other's place in a tree, and its reserved bytes start as zeros.
SafteConfig::SafteConfig(const SafteConfig& other) : RaidObject(), SafteConfigData(other) {
    StorDebugTracer t(getStorLibType(), 0x4020, "SafteConfig::SafteConfig(const SafteConfig &)");
    reserved = {};
}

// Unlike the item constructors, this one does not attach the new object to the enclosure.
SafteConfig::SafteConfig(Enclosure*, SimpleXmlParser& parser) {
    StorDebugTracer t(getStorLibType(), 0x4020, "SafteConfig::SafteConfig(SimpleXmlParser &xmlParser)");
    build(parser);
}

SafteConfig::~SafteConfig() { StorDebugTracer t(getStorLibType(), 0x4020, "SafteConfig::~SafteConfig()"); }

void SafteConfig::describe(Attributes& visit) {
    visit("fanCount", fanCount, Full | Read);
    visit("powerSupplyCount", powerSupplyCount, Full | Read);
    visit("slotCount", slotCount, Full | Read);
    visit("doorLockPresent", doorLockPresent, Full | Read);
    visit("tempSensorCount", tempSensorCount, Full | Read);
    visit("speakerPresent", speakerPresent, Full | Read);
    visit("celsius", celsius, Full | Read);
}

void SafteConfig::build(SimpleXmlParser& parser) {
    readElement(parser, *this, serializedName());
    build();
}

void SafteConfig::initFieldsFromData(const SAFTE_CONFIG* page) {
    fanCount = page->fanCount;
    powerSupplyCount = page->powerSupplyCount;
    slotCount = page->slotCount;
    doorLockPresent = page->doorLockPresent;
    tempSensorCount = page->tempSensorCount;
    speakerPresent = page->speakerPresent;
    vendorUniqueBytes = page->vendorUniqueBytes;
    // Only bit 7 counts: 0x85 gives true, 0x05 gives false.
    celsius = page->reserved[0] & 0x80;
}

// The 5 stands for the single bytes: door lock, speaker, two temperature flags and the trailing
// byte. With 2 fans, 1 power supply, 6 slots and 1 sensor the length is 15.
std::uint32_t SafteConfig::getStatusLength() const { return fanCount + powerSupplyCount + slotCount + tempSensorCount + 5; }

// The input must end with a zero byte or hold 57 bytes. Bytes from the zero onwards keep their old
// values: 9, 0 set over 1, 2, 3 leaves 9, 2, 3.
void SafteConfig::setReserved(const unsigned char* bytes) {
    for (std::size_t i = 0; i < reserved.size() && bytes[i]; ++i) reserved[i] = bytes[i];
}

SafteStatus::SafteStatus() {
    StorDebugTracer t(getStorLibType(), 0x4020, "SafteStatus::SafteStatus()");
    clearFields();
}

SafteStatus::SafteStatus(const SafteStatus& other) : RaidObject(), SafteStatusData(other) {
    StorDebugTracer t(getStorLibType(), 0x4020, "SafteStatus::SafteStatus(const SafteStatus &)");
    trailing = 0;
}

SafteStatus::~SafteStatus() { StorDebugTracer t(getStorLibType(), 0x4020, "SafteStatus::~SafteStatus()"); }

void SafteStatus::clearFields() {
    // Must come first, as it zeroes everything and sets the counts back to -1. Zero means
    // operational for a fan and a power supply, so the fills below replace it.
    static_cast<SafteStatusData&>(*this) = {};
    fanStatus.fill(SafteFan::notReportable);
    powerSupplyStatus.fill(SaftePowerSupply::notReportable);
    // With zeros left here, a search for device 0 would find slot 0.
    slotDeviceID.fill(255);
    doorLock = SafteFan::notReportable; // the code is the same
}

void SafteStatus::initFieldsFromData(const SafteConfig* config, const char* page) {
    // An enclosure may have more parts than are kept: their bytes are passed over.
    const auto take = [&](auto& kept, std::int32_t& known, std::uint16_t count) {
        // Of 40 fans, 32 are copied, the page moves on by 40 and the known count becomes 40.
        // Without the full step each later field would be read from the wrong place.
        std::copy_n(page, std::min<std::size_t>(count, kept.size()), kept.begin());
        page += count;
        known = count;
    };
    // The calls must follow the page's order, as they share one cursor. With the 15-byte example
    // of getStatusLength(), fans start at 0, power supplies at 2, slots at 3, the door lock is at
    // 9, the speaker at 10, the sensor at 11 and the trailing byte at 14.
    take(fanStatus, fans, config->fanCount);
    take(powerSupplyStatus, powerSupplies, config->powerSupplyCount);
    take(slotDeviceID, slots, config->slotCount);
    doorLock = *page++;
    speaker = *page++;
    take(temperature, tempSensors, config->tempSensorCount);
    tempFlags1 = *page++;
    tempFlags2 = *page++;
    trailing = *page;
}

// Searches all 64 entries, not just the known slots, and the first match wins. After
// clearFields(), 255 is therefore found at slot 0.
std::uint32_t SafteStatus::getSlotNumberFromDeviceID(int id) const {
    const auto found = std::find(slotDeviceID.begin(), slotDeviceID.end(), id);
    return found == slotDeviceID.end() ? kUnset : static_cast<std::uint32_t>(found - slotDeviceID.begin());
}

std::uint32_t SafteStatus::getDeviceIDFromSlotNumber(int slot) const {
    return slot >= 0 && slot < static_cast<int>(slotDeviceID.size()) ? slotDeviceID[slot] : kUnset;
}

void SafteStatus::describe(Attributes& visit) {
    const auto each = [&](const char* name, const auto& kept, std::int32_t known) {
        // An unknown count shows the whole array; a known one is cut to the array's size, so 40
        // fans give fan0 to fan31.
        const std::size_t count = known < 0 ? kept.size() : std::min<std::size_t>(known, kept.size());
        for (std::size_t i = 0; i < count; ++i) visit((name + std::to_string(i)).c_str(), kept[i], Full);
    };
    each("fan", fanStatus, fans);
    each("powerSupply", powerSupplyStatus, powerSupplies);
    each("slot", slotDeviceID, slots);
    visit("doorLock", doorLock, Full);
    visit("speaker", speaker, Full);
    each("tempSensor", temperature, tempSensors);
    visit("tempFlags1", tempFlags1, Full);
    visit("tempFlags2", tempFlags2, Full);
}
