// Builds a SAF-TE enclosure from the controller's record of it.
#include "RaidModel/Implementation/Qor/QorEnclosure.h"

#include <algorithm>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "Command/Qor/common/rir_api.h"
#include "RaidModel/Implementation/Qor/QorAdapter.h"
#include "RaidModel/Implementation/Qor/QorFrame.h"
#include "RaidModel/Implementation/Qor/QorHelpers.h"
#include "RaidModel/Implementation/Qor/QorPhysicalDeviceAttach.h"
#include "RaidModel/Interface/Attributes.h"
#include "storlib/util/SCSICommand.h"

namespace {

// Turns the controller's record of an enclosure into the model's SAF-TE objects, and carries out
// commands on the enclosure. build first composes the configuration and status pages, then makes
// fans, sensors, power supplies and slots, and last reads SES pages from one model to add what is
// printed on its units. That last step looks items up by type and number, so it has to follow the
// making of them. SCSI commands go through the attachment, while identification and alarm go to
// the controller's enclosure management call under the enclosure's number.
constexpr std::uint32_t mostItems = 16; // of a kind that the record describes

// SAF-TE codes by the controller's codes, which are single bits.
SafteFan::STATUS fanStatus(std::uint8_t code) {
    // The code is compared as a whole: 0, or two bits together such as 3, gives notReportable.
    return code == 1   ? SafteFan::operational
           : code == 2 ? SafteFan::malfunctioning
           : code == 4 ? SafteFan::notInstalled
                       : SafteFan::notReportable;
}

SaftePowerSupply::STATUS powerSupplyStatus(std::uint8_t code) {
    using Supply = SaftePowerSupply;
    switch (code) {
        case 1:
            return Supply::operationalOn;
        case 2:
            return Supply::operationalOff;
        case 4:
            return Supply::malfunctioningOn;
        case 8:
            return Supply::malfunctioningOff;
        case 16:
            return Supply::present;
        case 32:
            return Supply::notPresent;
    }
    return Supply::notReportable;
}

// The enclosure's number goes in the first parameter and the others stay zero. An enclosure
// without a record sends kUnset as its number.
Ret manage(const QorEnclosure& enclosure, std::int32_t subCommand, const char* text) {
    constexpr std::int32_t enclosureOperation = 2;
    RIR_ENCLOSURE_MGT request{};
    request.command = enclosureOperation;
    request.subCommand = subCommand;
    request.parameters[0] = enclosure.getRirEnclosureID();
    return writeCall(enclosure, text, [&](void* handle) { return RirEnclosureMgt(handle, &request); });
}

} // namespace

QorEnclosure::QorEnclosure(RirEnclosureInfo* info, QorAdapter* adapter, Channel* channel, std::uint32_t deviceID)
    : Enclosure(adapter, channel, deviceID, "", "", "", "", driveReady, ""), enclosureInfo(info) {
    const StorDebugTracer trace(storLibQor, 0x8020, "QorEnclosure::QorEnclosure(RirEnclosureInfo *, ...)");
    // The record may be null; build then makes no pages and no items from it.
    if (enclosureInfo) enclosureInfo->valid = 1;
}

QorEnclosure::~QorEnclosure() { const StorDebugTracer trace(storLibQor, 0x8020, "QorEnclosure::~QorEnclosure()"); }

void QorEnclosure::describe(Attributes& visit) {
    Enclosure::describe(visit);
    describeScsiAddress(visit);
    // The same flag goes out under two names, so dropping either one takes it from whoever reads
    // that name.
    visit("bTempOutOfRange", tempOutOfRange, Full);
    visit("tempOutOfRange", tempOutOfRange, Full);
    visit("doorLockPresent", doorLockPresent, Full);
    visit("speakerPresent", speakerPresent, Full);
    visit("doorLockStatus", int(doorLockStatus), Full);
    visit("speakerStatus", int(speakerStatus), Full);
}

Ret QorEnclosure::scsiPassThruCommand(SCSICommand& command) {
    return guarded("QorEnclosure::scsiPassThruCommand()", [&] {
        Ret result;
        needAttachment(*this, "Enclosure object had no attachment").doScsiPassThru(command, result);
        return result;
    });
}

Ret QorEnclosure::identifyDevice(bool on) {
    // Needs no attachment, unlike a pass-through command, since the controller finds the enclosure
    // by its number.
    constexpr std::int32_t start = 645, stop = 646;
    return guarded("QorEnclosure::identifyDevice()",
                   [&] { return manage(*this, on ? start : stop, "RirEnclosureMgt(RIR_ECM_ENCLOSURE_OP, RIR_ECM_SUB_ENCL_IDENTIFY)"); });
}

Ret QorEnclosure::setAlarmState(EnumAlarmState state) {
    constexpr std::int32_t sound = 256, silence = 257;
    return guarded("QorEnclosure::setAlarmState()", [&] {
        // The choice below has only two outcomes, so any other state has to be stopped here or it
        // would sound the alarm.
        if (state != alarmSilence && state != alarmTest) badParam("Invalid Alarm State", 0);
        return manage(*this, state == alarmSilence ? silence : sound, "RirEnclosureMgt()");
    });
}

void QorEnclosure::build() {
    if (enclosureInfo) {
        buildEnclosureBase();
        buildEnclosureItems();
    }
    // Runs without a record too, as it depends only on vendor, model and attachment.
    buildZamDRK710();
}

// Gives the first match in the order of items, or null when there is none.
EnclosureItem* QorEnclosure::getItem(EnclosureItem::ITEM_TYPE type, std::uint32_t number) const {
    const auto found =
        std::ranges::find_if(items, [&](const EnclosureItem* item) { return item->getItemType() == type && item->getItemNum() == number; });
    return found == items.end() ? nullptr : *found;
}

// The model knows an enclosure by its SAF-TE pages, which this controller does not hand out: they are made from the record.
void QorEnclosure::buildEnclosureBase() {
    // Must be called only when there is a record; build tests for that.
    const RirEnclosureInfo& info = *enclosureInfo;
    // Keeps the low eight bits of a count: 260 would become 4.
    const auto low = [](auto word) { return static_cast<unsigned char>(word); };
    const SAFTE_CONFIG page{low(info.fans),
                            low(info.powerSupplies),
                            low(info.slots),
                            low(info.doorLockInstalled),
                            low(info.tempSensors),
                            info.alarmInstalled != 0,
                            {},
                            0};

    // The status page has no length or labels of its own. Its order and the number of entries of
    // each kind must agree with the configuration page, by which it is read.
    std::vector<char> status;
    const auto codes = [&](unsigned count, auto codeOf) {
        // Entries past the sixteenth are written as zero, so the page keeps the announced length
        // and the record's arrays are not read past their end. With 20 slots, 16 IDs and 4 zeroes
        // follow.
        for (unsigned i = 0; i < count; ++i) status.push_back(i < mostItems ? static_cast<char>(codeOf(i)) : '\0');
    };
    codes(page.fanCount, [&](unsigned i) { return info.fanStatus[i]; });
    codes(page.powerSupplyCount, [&](unsigned i) { return info.powerSupplyStatus[i]; });
    codes(page.slotCount, [&](unsigned i) { return info.slot[i].scsiID; });
    status.push_back(static_cast<char>(info.doorLockStatus));
    status.push_back(info.speakerOn != 0);
    // Only the low byte fits into the page: 300 would be stored as 44. The sensor item is made
    // from the uncut value instead.
    codes(page.tempSensorCount, [&](unsigned i) { return info.temperature[i]; });
    status.insert(status.end(), 2, static_cast<char>(info.temperatureFlags));
    status.push_back('\0');

    safteConfig = std::make_unique<SafteConfig>();
    // The configuration has to be filled first, because the status takes its layout from it.
    safteConfig->initFieldsFromData(&page);
    safteStatus = std::make_unique<SafteStatus>();
    safteStatus->initFieldsFromData(safteConfig.get(), status.data());
    // The child list gets copies, so the objects held by the unique pointers are not children as
    // well.
    addChild(new SafteConfig(*safteConfig));
    addChild(new SafteStatus(*safteStatus));
}

void QorEnclosure::buildEnclosureItems() {
    const RirEnclosureInfo& info = *enclosureInfo;
    speakerPresent = info.alarmInstalled;
    doorLockPresent = info.doorLockInstalled;
    speakerStatus = info.speakerOn != 0;
    // Code 1 becomes 0 and code 2 becomes 1; anything else becomes 128, which is also the value
    // before build.
    doorLockStatus = info.doorLockStatus == 1 ? 0 : info.doorLockStatus == 2 ? 1 : 128;
    tempOutOfRange = info.temperatureAlert;
    // Each item puts itself into the enclosure.
    for (std::uint32_t i = 0; i < std::min(info.fans, mostItems); ++i) new SafteFan(this, fanStatus(info.fanStatus[i]), i);
    // Stops at the size of the arrays, so 20 announced sensors give 16 items. The shift binds
    // before the mask: with flags 4, only sensor 2 is out of range.
    for (std::uint32_t i = 0; i < std::min(info.tempSensors, mostItems); ++i)
        new SafteTempSensor(this, info.temperature[i], info.temperatureFlags >> i & 1, i);
    for (std::uint32_t i = 0; i < std::min(info.powerSupplies, mostItems); ++i)
        new SaftePowerSupply(this, powerSupplyStatus(info.powerSupplyStatus[i]), i);
    // The slot's status is the top byte of its word: 0x05000000 gives 5.
    for (std::uint32_t i = 0; i < std::min(info.slots, mostItems); ++i)
        new SafteSlot(this, info.slot[i].scsiID, static_cast<unsigned char>(info.slotStatus[i] >> 24), i);
}

// One model tells what is printed on its replaceable units, in the descriptors of its elements.
void QorEnclosure::buildZamDRK710() {
    // Only the beginnings are compared, so padding or a suffix after the names does no harm.
    const bool right = std::string_view(getVendor()).starts_with("ZAM") && std::string_view(getModel()).starts_with("DRK710");
    if (!right || !attachmentOf(*this)) return;
    const auto read = [&](unsigned char page, std::uint32_t length) {
        SCSICommand command;
        command.initReadSES(page, length);
        // A failed command gives an empty buffer, which the size tests below take as the sign to
        // stop.
        return scsiPassThruCommand(command).getReturn() == retSuccess ? command.getReadData() : Buffer();
    };
    const Buffer configuration = read(1, 512);
    // The second page is useless without the first, which tells the types and how many elements
    // each has, so it is not requested then.
    const Buffer descriptors = configuration.Size() ? read(7, 2048) : Buffer();
    if (!descriptors.Size()) return;

    constexpr std::uint32_t header = 4, recordSize = 68;
    // The type list is expected at byte 48, after 8 bytes of page header and 40 of enclosure
    // descriptor. A different descriptor length would shift it.
    std::uint32_t type = 48, descriptor = 8, newItems = 0; // positions in the two pages
    for (unsigned types = configuration.getByte(10); types; --types) {
        const auto itemType = EnclosureItem::ITEM_TYPE(configuration.getByte(type));
        for (std::uint32_t e = 0; e < configuration.getByte(type + 1); ++e) {
            // With descriptor at 8, element 0 has its record at 12 and element 1 at 80.
            const std::uint32_t record = descriptor + header + recordSize * e;
            const auto text = [&](std::uint32_t at, std::uint32_t length) {
                std::string characters;
                for (std::uint32_t i = 0; i < length && descriptors.getByte(record + at + i); ++i)
                    characters += static_cast<char>(descriptors.getByte(record + at + i));
                // Trimming works on the characters in place and cannot change the string's own
                // size, so the result is built anew from the C string.
                RemoveEndWS(characters.data());
                return std::string(characters.c_str());
            };
            // The fields of a record lie end to end from byte 3, and this one closes it: 59 + 9 =
            // 68.
            const std::string unit = text(59, 9);
            // An element without this text gets no item and no unit information, even if its other
            // fields are filled.
            if (unit.empty()) continue;
            EnclosureItem* item = getItem(itemType, e);
            // The counter runs on over all types, so a new item's number is its order of creation
            // and not e.
            if (!item) item = new EnclosureItem(this, itemType, newItems++);
            auto* printed = new ZamFruInfo;
            // Handed over before it is filled, which relies on the item keeping this very pointer.
            item->setZamFruInfo(printed);
            printed->setPartNum(text(3, 16).c_str());
            printed->setSerialNum(text(19, 16).c_str());
            printed->setVendor(text(35, 12).c_str());
            printed->setDateOfManufacture(text(47, 12).c_str());
            printed->setType(unit.c_str());
        }
        // Both positions move on by a header and the length stored in its last two bytes, high
        // byte first. A descriptor length of 136 moves 8 to 148.
        descriptor += header + be16(descriptors, descriptor + 2);
        type += header + be16(configuration, type + 2);
    }
}
