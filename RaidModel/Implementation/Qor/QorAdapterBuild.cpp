// Reads everything that lies below a controller. The order matters: attachments look for the controller above their device, logical
// drives for their hard drives and for the records of their member containers.
#include <algorithm>
#include <map>
#include <optional>
#include <set>
#include <string>

#include "Command/Qor/common/link/address.h"
#include "Command/Qor/common/link/entry.h"
#include "Command/Qor/common/link/snapshot.h"
#include "Command/Qor/common/rir_api.h"
#include "RaidModel/Implementation/Qor/QorAdapter.h"
#include "RaidModel/Implementation/Qor/QorBasicLogicalDrive.h"
#include "RaidModel/Implementation/Qor/QorChannel.h"
#include "RaidModel/Implementation/Qor/QorDevices.h"
#include "RaidModel/Implementation/Qor/QorEnclosure.h"
#include "RaidModel/Implementation/Qor/QorEnclosureProcessors.h"
#include "RaidModel/Implementation/Qor/QorFrame.h"
#include "RaidModel/Implementation/Qor/QorHardDrive.h"
#include "RaidModel/Implementation/Qor/QorHelpers.h"
#include "RaidModel/Implementation/Qor/QorPhysicalDeviceAttach.h"
#include "RaidModel/Implementation/Qor/QorPreservedLogicalDrive.h"
#include "RaidModel/Implementation/Qor/QorSASConnector.h"
#include "RaidModel/Implementation/Qor/QorSASPhy.h"
#include "RaidModel/Implementation/Qor/QorSES2EnclosureDevice.h"
#include "storlib/os/faos.h"

namespace {

// The reported speed alone does not tell the bus type. Only a non-zero speed below 320 with no
// mapped ports counts as parallel SCSI, so 80 gives speedScsiUltra2 there. With ports mapped the
// same 80 gives speedSas1_5, and so does an unreported speed of 0.
EnumSpeed channelSpeed(const _tagRIR_CHANNEL_ENUM_INFO& info) {
    const std::uint32_t speed = info.rirMaxSpeedInMbps;
    if (speed && speed < 320 && !info.numPortsMapped)
        return speed < 10    ? speedScsiBasic
               : speed < 20  ? speedScsi2
               : speed < 40  ? speedScsiFast2
               : speed < 80  ? speedScsiUltra
               : speed < 160 ? speedScsiUltra2
                             : speedScsiUltra160;
    return speed < 300 ? speedSas1_5 : speed < 600 ? speedSas3 : speed < 1200 ? speedSas6 : speedSas12;
}

// The class follows from the numeric order of EnumSpeed: values below 100 are SCSI, those from
// there up to speedSas1_5 are SATA, the rest SAS. A new enumerator has to be placed in the right
// range.
Channel* newChannel(QorAdapter* adapter, const _tagRIR_CHANNEL_ENUM_INFO& info) {
    const EnumSpeed speed = channelSpeed(info);
    if (speed < 100) return new QorSCSIChannel(adapter, &info, speed);
    if (speed < speedSas1_5) return new QorSATAChannel(adapter, &info, speed);
    return new QorSASChannel(adapter, &info, speed);
}

// Puts one record together from two answers, the configuration page and the status page, each
// copied to its own offset in the structure. The result is null unless both were read, so a caller
// does not get a half-filled record.
std::unique_ptr<RirEnclosureInfo> enclosureInfo(QorAdapter& adapter, std::uint32_t enclosureID) {
    constexpr std::int32_t enclosureOperation = 2, configuration = 0x240, status = 0x280;
    auto info = std::make_unique<RirEnclosureInfo>();
    const auto read = [&](std::int32_t page, std::size_t at, std::size_t size) {
        RIR_ENCLOSURE_MGT request{};
        request.command = enclosureOperation;
        request.subCommand = page;
        request.parameters[0] = enclosureID;
        if (!askEnclosure(adapter, RirEnclosureMgt(adapter.getAdapterHandle(), &request))) return false;
        std::copy_n(request.data, size, reinterpret_cast<std::uint8_t*>(info.get()) + at);
        return true;
    };
    // The second page is not asked for once the first has failed.
    const bool complete = read(configuration, offsetof(RirEnclosureInfo, enclosureID), enclosureConfigurationSize) &&
                          read(status, enclosureStatusAt, enclosureStatusSize);
    if (!complete) return nullptr;
    info->enclosureID = enclosureID; // the one that answered is the one to blink
    return info;
}

// The result is not null: whatever finds no class of its own becomes a QorOtherDevice. That
// includes removable disks, processors without a readable enclosure record, and enclosure devices
// for which no processor number is known.
PhysicalDevice* newDevice(QorAdapter* adapter, Channel* channel, const RIR_STORAGE_DEVICE_INFO& info, QorEnclosureProcessors& processors) {
    const std::uint32_t id = deviceIdOf(info.device);
    const std::optional<std::uint32_t> processor = processors.numberOf(info);
    switch (info.rirStdDevType) {
        case deviceDisk:
            if (!info.rirRemovableMedia) return new QorHardDrive(adapter, channel, id, info.rirNumBlocks);
            break;
        case deviceTape:
            return new QorTapeDrive(adapter, channel, id);
        case deviceCD:
            return new QorCDROMDrive(adapter, channel, id);
        case deviceProcessor:
            // The record is released from its unique_ptr only when a QorEnclosure is created to
            // receive it; from then on this function no longer frees it.
            if (auto safte = processor ? enclosureInfo(*adapter, *processor) : nullptr)
                return new QorEnclosure(safte.release(), adapter, channel, id);
            break;
        case deviceEnclosure:
            if (processor) return new QorSES2EnclosureDevice(adapter, channel, id, *processor);
            break;
    }
    return new QorOtherDevice(adapter, channel, id, GetDeviceTypeFromRir(info.rirStdDevType));
}

// Where the controller itself knows a drive of a SAF-TE enclosure. It refuses to tell it of all others.
void setSafteSlot(QorAdapter& adapter, QorPhysicalDeviceAttach& attachment) {
    constexpr std::int32_t deviceLocation = 9;
    const RIR_STORAGE_DEVICE& device = *attachment.getStorageDevice();
    RIR_ENCLOSURE_MGT request{};
    request.command = deviceLocation;
    // The address is packed as bus in the top byte, LUN in the next and target in the lowest. Bus
    // 1, LUN 2, target 5 gives 0x01020005.
    request.parameters[0] = device.bus << 24 | (device.lun & 0xFF) << 16 | (device.target & 0xFF);
    // A refusal is the normal answer for a drive outside such an enclosure, so it is not recorded
    // and the attachment keeps the values it had. A failed ioctl is still noted by ask().
    if (!adapter.ask("RirEnclosureMgt()", RirEnclosureMgt(adapter.getAdapterHandle(), &request), {QorAdapter::anyRefusal})) return;
    // The answer starts with the enclosure ID in bytes 0 to 3, followed by the slot number from
    // byte 4.
    attachment.setRirEnclosureId(take<std::uint32_t>(request.data));
    attachment.setRirSafteSlotNum(take<std::uint32_t>(request.data, 4));
}

// The element of an enclosure's slot in which the drive sits, or null.
SESElement* slotOf(SES2EnclosureDevice& enclosure, HardDrive& drive) {
    // Array device elements take precedence over plain device elements, and within each kind the
    // SAS form over the general one. Once an array index is found, the plain device elements are
    // not looked at, even if the array lookup yields null.
    if (const std::uint32_t i = enclosure.getArrayDeviceIndexForDrive(&drive); i != kUnset) {
        if (SESElement* element = enclosure.getSESArrayDeviceSAS(i)) return element;
        return enclosure.getSESArrayDevice(i);
    }
    if (const std::uint32_t i = enclosure.getDeviceIndexForDrive(&drive); i != kUnset) {
        if (SESElement* element = enclosure.getSESDeviceSAS(i)) return element;
        return enclosure.getSESDevice(i);
    }
    return nullptr;
}

} // namespace

// Later steps live on what earlier ones left behind: numberEnclosures() needs the devices,
// buildLogicalDrives() the container records, assignSpares() the global spares, the drives and the
// logical drives, and summarise() the PHYs, the connector count and the attachments. Failures do
// not stop the run at each step; they gather in readResult, which is handed to the caller at the
// end.
void QorAdapter::buildChildren(Ret& result) {
    const Ret built = guarded("QorAdapter::buildChildren()", [&] {
        // The handle may be that of an older snapshot.
        ask("RirStartGetConfig()", RirStartGetConfig(getAdapterHandle()), {RIR_STS_NOT_SUPPORTED});
        // This has to come before the other steps because it assigns isIncomplete outright, while
        // they only ever raise it. Run later, it could wipe out what they found.
        noteUnreadRecords();
        readInformation();
        buildContainerRecords();
        const bool hasAllDevices = buildDevices();
        buildPhysAndConnectors();
        numberEnclosures();
        globalSpares = sparesOf(nullptr);
        // With a list that broke off, a spare without a drive may simply not have been listed.
        // Dead drives are therefore added only when the walk reached its regular end.
        if (!hasAllDevices) isIncomplete = true;
        if (hasAllDevices) updatePhysicalDeviceProperties();
        buildLogicalDrives();
        assignSpares();
        buildPreserved();
        summarise();
    });
    // What escapes the single steps is booked under the logical drives, because they are built
    // late and may be missing or partial.
    noteUnread(Unread::logicalDrives, built);
    if (built.getReturn() != retSuccess) isIncomplete = true;
    result.keepFirst(readResult);
}

// Each failure is kept in the slot of its kind and, except for enclosures, in the overall result
// too. An unreadable enclosure thus does not make the reading of the controller as a whole count
// as failed.
void QorAdapter::noteUnread(Unread what, const Ret& failure) {
    if (what != Unread::enclosures) readResult.keepFirst(failure);
    readResults[std::size_t(what)].keepFirst(failure);
    // The recursion ends after one step, since the second call is made for another kind.
    if (what == Unread::spares) noteUnread(Unread::logicalDrives, failure); // a spare looks as unused as a member
}

// Returns true for success only. The harmless list does not change the return value, it just
// decides whether the failure is recorded: with {anyRefusal}, RIR_STS_NOT_SUPPORTED gives false
// and leaves no trace, while RIR_STS_UX_IOCTL_FAILED gives false and is noted.
bool QorAdapter::ask(const char* call, RIR_STATUS status, std::initializer_list<RIR_STATUS> harmless, Unread what,
                     std::source_location where) {
    if (status == RIR_STS_SUCCESS) return true;
    const auto isHarmless = [&](RIR_STATUS one) { return one == status || (one == anyRefusal && status != RIR_STS_UX_IOCTL_FAILED); };
    if (std::ranges::none_of(harmless, isHarmless)) noteUnread(what, apiResult(call, status, {}, where));
    return false;
}

// The walks through the controller's drives pass over these without a word.
void QorAdapter::noteUnreadRecords() {
    const auto context = UtilGetContextFromHandle(getAdapterHandle());
    const auto config = context ? qorIoConfig(*context) : nullptr;
    if (!config) return;
    isIncomplete = config->lacksDrives;
    hasOldRecords = config->hasOldRecords;
    // These two statuses were stored when the snapshot was taken, so no call is made here; ask()
    // merely files them like any fresh answer.
    ask("reading the physical devices", config->unreadPhyDevs);
    ask("reading the logical drives", config->unreadLogDevs, {}, Unread::logicalDrives);
}

// A drive counts as unread when its handle is among those the snapshot failed to read, or when the
// whole list is empty because of a failure. Without a snapshot nothing is known against the drive
// and the answer is false.
bool QorAdapter::isUnread(const RIR_STORAGE_DEVICE& drive) const {
    const auto context = UtilGetContextFromHandle(getAdapterHandle());
    const auto config = context ? qorIoConfig(*context) : nullptr;
    if (!config) return false;
    if (config->phyDevs.empty() && config->unreadPhyDevs != RIR_STS_SUCCESS) return true; // not even the list was read
    const std::uint32_t handle = RirApiGetDevtFromBLT(*context, drive.bus, drive.target, drive.lun & 0xFF);
    return std::ranges::find(config->unreadHandles, handle) != config->unreadHandles.end();
}

// Walks the containers one at a time: each call passes the ID of the previous record, and null for
// the first. The order of containerRecords is the order in which the controller tells them.
void QorAdapter::buildContainerRecords() {
    constexpr std::size_t most = 1024;
    void* const open = getAdapterHandle();
    tag_RIR_CONTAINER last;
    // The limit ends the walk even if the controller never reports the end of its list.
    while (containerRecords.size() < most) {
        RirContainerInfoGrabber record;
        const RIR_STATUS status = RirGetContainerInfo2(open, 1, containerRecords.empty() ? nullptr : &last, record, record.size);
        // The older command set tells none, but what they lie on is in use all the same.
        if (status == RIR_STS_NOT_SUPPORTED) readResults[std::size_t(Unread::logicalDrives)] = apiResult("RirGetContainerInfo2()", status);
        // RIR_STS_NOT_SUPPORTED is harmless here and so stays out of the overall result. Only the
        // slot of the logical drives, set directly above, remembers it.
        const bool isWhole =
            ask("RirGetContainerInfo2()", status, {RIR_STS_NO_MORE_CONTAINERS, RIR_STS_NOT_SUPPORTED}, Unread::logicalDrives);
        // A failed call that still filled in an ID is kept as a record, and the walk goes on from
        // it. A zero ID means there is nothing to keep and no point to continue from, so the walk
        // ends.
        if (!isWhole && !record->id.uid) { // else it is as it was known
            if (status != RIR_STS_NO_MORE_CONTAINERS) isIncomplete = true;
            return;
        }
        last = record->id;
        tag_RIR_CONTAINER_PARAMS settings{}, mode{};
        // Both cache answers are optional. The structures start zeroed, and the record is built
        // from them whether or not the controller answers.
        ask("RirContainerGetCacheParams()", RirContainerGetCacheParams(open, &last, &settings), {anyRefusal});
        ask("RirContainerGetCacheMode()", RirContainerGetCacheMode(open, &last, &mode), {anyRefusal});
        containerRecords.push_back(std::make_unique<QorLogicalDriveInfo>(record, &settings, &mode));
    }
}

// Creates the channels first, then hangs each device below the channel of its bus. The return
// value is true only if the controller itself said that there are no more devices; any other end
// means that the list may be short.
bool QorAdapter::buildDevices() {
    void* const open = getAdapterHandle();
    _tagRIR_CHANNEL_ENUM_INFO bus{};
    for (std::uint32_t i = 0; ask("RirGetChannelEnumInfo()", RirGetChannelEnumInfo(open, i, &bus), {RIR_STS_CHANNEL_NOT_FOUND}); ++i)
        addChild(newChannel(this, bus));

    QorEnclosureProcessors processors(*this);
    RIR_STORAGE_DEVICE last;
    RIR_STATUS status = RIR_STS_SUCCESS;
    for (bool first = true;; first = false) {
        RIR_STORAGE_DEVICE_INFO info{};
        // A marker that the call overwrites when it learns of a device. It is how a failed ioctl
        // that still identified a drive is told from one that told nothing.
        info.deviceHandle = kUnset;
        status = RirGetStorageDeviceInfo(open, 1, first ? nullptr : &last, &info);
        const bool isWhole = ask("RirGetStorageDeviceInfo()", status, {RIR_STS_NO_MORE_DEVICES, RIR_STS_NOT_SUPPORTED});
        // A partly told device is kept on purpose: dropping it would hide a drive that exists and
        // would also end the walk before the devices behind it.
        const bool isTold = isWhole || (status == RIR_STS_UX_IOCTL_FAILED && info.deviceHandle != kUnset); // though not all of it
        if (!isTold) break;
        last = info.device;
        const auto sameBus = std::ranges::find(channels, last.bus, &Channel::getChannelID);
        Channel* channel = sameBus == channels.end() ? nullptr : *sameBus;
        // A device may name a bus that the channel enumeration did not show. It gets a plain SCSI
        // channel of unset speed instead of being lost, and later devices on that bus find the
        // same channel.
        if (!channel) addChild(channel = new Channel(this, last.bus, channelSCSI, EnumSpeed{kUnset}));
        PhysicalDevice* device = newDevice(this, channel, info, processors);
        // The device must be linked into the tree before its attachment is created, since the
        // attachment searches upwards from it.
        channel->addChild(device);
        RIR_SMART_DATA smart{};
        // Only hard drives are asked for SMART data. If the drive or the controller refuses, the
        // attachment gets null and not a zeroed record that would look like an answer.
        const bool hasSmart =
            device->isInstanceOf("HardDrive") && ask("RirGetSmartData()", RirGetSmartData(open, &last, &smart), {anyRefusal});
        new QorPhysicalDeviceAttach(channel, device, &info, hasSmart ? &smart : nullptr); // the device owns it
        device->unread = isUnread(last);
    }

    // This is a second pass because a drive can be listed before its enclosure; only after the
    // whole walk is it certain whether there are enclosures to ask about.
    for (HardDrive* drive : hardDrives) {
        QorPhysicalDeviceAttach* attachment = attachmentOf(*drive);
        if (!attachment) continue;
        attachment->setRirSlotNum(attachment->getRirInfo()->rirRawSlotNumber);
        if (!enclosures.empty()) setSafteSlot(*this, *attachment);
    }
    return status == RIR_STS_NO_MORE_DEVICES;
}

void QorAdapter::buildPhysAndConnectors() {
    void* const open = getAdapterHandle();
    std::vector<_RIR_SAS_PHY_ENTITY> phys;
    ask("RirGetSasPhyInfo()",
        growingCall(phys, [&](_RIR_SAS_PHY_ENTITY* list, std::uint32_t* count) { return RirGetSasPhyInfo(open, list, count); }),
        {RIR_STS_NOT_SUPPORTED});
    for (const _RIR_SAS_PHY_ENTITY& record : phys) {
        auto* phy = new QorSASPhy(&record);
        // Each PHY is both a child of the adapter and an entry of controllerSASPhyInfo, which
        // summarise() and updateControllerSASPhyErrorLogInfo() use.
        addChild(phy);
        controllerSASPhyInfo.push_back(phy);
    }

    if (!(rirSupportedOptions2 & SUPP_CONNECTOR_MAP)) return;
    const Unread what = getFeature(featVantixSupport) ? Unread::mode : Unread::other; // each connector may have its own mode
    // Where the mode matters, no failure is excused: RIR_STS_SUCCESS in the harmless list matches
    // nothing, as ask() returns before it looks there. Otherwise a controller without the call is
    // no failure.
    const RIR_STATUS harmless = what == Unread::mode ? RIR_STS_SUCCESS : RIR_STS_NOT_SUPPORTED;
    std::uint32_t size = 0;
    // The size serves only to learn whether there is a map at all; zero ends the step without an
    // error.
    if (!ask("RirGetConnectorMapSize()", RirGetConnectorMapSize(open, &size), {harmless}, what) || !size) return;
    std::vector<std::uint8_t> map(largeFibSize); // room for any: it may have grown since
    if (!ask("RirGetConnectorMap()", RirGetConnectorMap(open, map.data()), {}, what)) return;
    const auto head = take<ConnectorMapHead>(map);
    // The map holds the head, then all device records, then all connector records. With 3 devices
    // the connectors begin behind the head and three device records.
    const std::size_t connectorsAt = sizeof head + head.devices * sizeof(rir_dev_info_struct);
    numberOfConnectors = head.connectors;

    QORIO_DYN_ADAP_PROPS_INTERFACE_TYPE properties{};
    // Assumed as long as the properties are not known: every lane can do RAID and is in RAID mode,
    // none can do HBA and none is changing.
    _CONNECTOR_VANTIX_INFO_STRUCT modes{0xFFFFFFFF, 0, 0xFFFFFFFF, 0};
    const bool known = ask("RirGetAdapterProperties()", RirGetAdapterProperties(open, &properties), {}, what);
    if (known && properties.valid(rirProperty::lanesInUse) && properties.valid(rirProperty::lanesPossible))
        modes = {properties.value(raidCapableLanes, 4), properties.value(hbaCapableLanes, 4), properties.value(lanesInRaidMode, 4),
                 properties.value(lanesInTransit, 4)};

    // Each connector owns four bits, the first one the lowest. Word 0x30 gives 3 for connector 1
    // and 0 for connector 0. Connectors from 8 on get 0, because a shift by 32 or more is
    // undefined for a 32-bit word.
    const auto lanes = [](std::uint32_t word, std::size_t connector) { return connector < 8 ? word >> 4 * connector & 0xF : 0; };
    constexpr std::uint8_t inTransit = 15;
    // The loop is bounded by the size of connectorModes as well, as the count comes from the
    // controller. One lane in transit is enough to mark the whole connector.
    for (std::size_t k = 0; k < head.connectors && k < connectorModes.size(); ++k) // also those that nothing is plugged into
        connectorModes[k] = lanes(modes.transitMode, k) ? inTransit : 0;

    for (std::size_t i = 0; i < head.devices; ++i) {
        const auto device = take<rir_dev_info_struct>(map, sizeof head + i * sizeof(rir_dev_info_struct));
        for (std::size_t k = 0; k < head.connectors; ++k) {
            const auto connector = take<rir_connector_info_struct>(map, connectorsAt + k * sizeof(rir_connector_info_struct));
            // Device and connector are matched by ID, but the lanes go by the connector's position
            // k in the map. A device whose ID matches no connector adds nothing.
            if (connector.id != device.connector) continue;
            const _CONNECTOR_VANTIX_INFO_STRUCT own{lanes(modes.raidCapable, k), lanes(modes.hbaCapable, k), lanes(modes.functionalMode, k),
                                                    lanes(modes.transitMode, k)};
            addChild(new QorSASConnector(&device, &connector, &own));
            break;
        }
    }
}

// Devices that show the same key are one enclosure; one that shows none stands for itself. Its drives learn their slot and the element by
// which they blink.
void QorAdapter::numberEnclosures() {
    std::map<std::string, std::uint32_t> numbers;
    for (SES2EnclosureDevice* enclosure : ses2EnclosureDevices) {
        enclosure->determineSlotIDMethod();
        enclosure->makeEnclosureKey();
        const std::string key = enclosure->getEnclosureKey();
        // emplace() leaves an existing entry alone, so a known key yields its old number. Keys A,
        // none, A give 0, 1, 0: the one without a key is entered under the text "1", the count of
        // entries so far.
        const std::uint32_t number = numbers.emplace(key.empty() ? std::to_string(numbers.size()) : key, numbers.size()).first->second;
        enclosure->setEnclosureID(number);
        enclosure->setHardDriveLocationMap(number);
        for (HardDrive* drive : hardDrives) {
            // Several devices may share the number, so a drive can come up more than once. The
            // last device that has a slot for it determines the element and the enclosure ID; one
            // without a slot leaves them as they are.
            if (drive->getEnclosureID() != number) continue;
            QorPhysicalDeviceAttach* attachment = attachmentOf(*drive);
            SESElement* element = attachment ? slotOf(*enclosure, *drive) : nullptr;
            if (!element) continue;
            attachment->setSesElement(element);
            attachment->setRirEnclosureId(static_cast<QorSES2EnclosureDevice*>(enclosure)->getRirEnclosureID());
        }
    }
}

// A null container asks for the global spares, any other for those dedicated to it.
std::vector<RIR_STORAGE_DEVICE> QorAdapter::sparesOf(const tag_RIR_CONTAINER* container) {
    constexpr std::uint32_t listDedicated = 2, listGlobal = 5;
    std::vector<RIR_STORAGE_DEVICE> spares;
    // A drive that is deleted in the middle of the question seems to have lost a partition; asked again, it is not found.
    constexpr int mostTries = 4;
    // Starts with the status that calls for another try so that the loop is entered; any other
    // answer ends it, at the latest after four calls.
    RIR_STATUS status = RIR_STS_GET_PARTITION_FAILED;
    for (int tries = 0; tries < mostTries && status == RIR_STS_GET_PARTITION_FAILED; ++tries) {
        status = growingCall(spares, [&](RIR_STORAGE_DEVICE* list, std::uint32_t* count) {
            return RirFailoverSpace(getAdapterHandle(), container, container ? listDedicated : listGlobal, count, list);
        });
    }
    // A logical drive may be deleted between its listing and this question, which is no reading
    // failure. Other failures go to the spares and, through noteUnread(), to the logical drives as
    // well.
    constexpr auto deletedMeanwhile = RIR_STS_CONTAINER_NOT_FOUND;
    ask("RirFailoverSpace()", status, {RIR_STS_NOT_SUPPORTED, deletedMeanwhile}, Unread::spares);
    return spares;
}

// The controller goes on listing a global spare that is gone.
void QorAdapter::updatePhysicalDeviceProperties() {
    for (const RIR_STORAGE_DEVICE& spare : globalSpares)
        if (!hardDriveAt(*this, spare)) addDeadHardDrive(*this, spare);
}

void QorAdapter::buildLogicalDrives() {
    mountTable = faux_MountTable();
    // Numbers of containers that are parts of another one. If container 2 is made of 0 and 1, the
    // set is {0, 1} and only 2 is added below the adapter.
    std::set<std::uint32_t> members;
    for (const auto& record : containerRecords)
        for (std::uint32_t i = 0; !record->isPrimaryContainer() && i < record->getNumElements(); ++i)
            members.insert(record->getRirPartition(i)->container().number);
    for (const auto& record : containerRecords) {
        const std::uint32_t number = record->getContainer()->number;
        if (members.contains(number)) continue;
        record->claim();
        // The logical drive gets a plain pointer to the record, which stays owned by
        // containerRecords; the records must not be dropped while the drive uses them.
        addChild(new QorBasicLogicalDrive(record.get(), this, number, getRaidLevelFromRir(record->getContainerInfo()),
                                          record->getCapacityBlocks(), 0, logicalOptimal, false));
    }
    // Each record should belong to exactly one place in the tree. Two containers that name each
    // other, for instance, are both members, so neither gets a logical drive in the loop above. No
    // call fails in that case, hence the status is supplied by hand.
    if (!std::ranges::all_of(containerRecords, [](const auto& record) { return record->isClaimedOnce(); }))
        ask("the members of the logical drives", RIR_STS_CONTAINERS_INVALID, {}, Unread::logicalDrives);
}

void QorAdapter::assignSpares() {
    for (const RIR_STORAGE_DEVICE& spare : globalSpares) {
        HardDrive* drive = hardDriveAt(*this, spare);
        if (!drive) continue;
        // A failed drive keeps its state, which matters more than its role, but is still marked as
        // a global spare.
        if (drive->getState() != driveFailed) drive->setStateProperty(driveHotSpare);
        drive->setSpareTypeProperty(spareGlobal);
    }
    for (LogicalDrive* logicalDrive : logicalDrives)
        for (const RIR_STORAGE_DEVICE& spare : sparesOf(static_cast<QorBasicLogicalDrive*>(logicalDrive)->getContainer()))
            if (HardDrive* drive = hardDriveAt(*this, spare)) drive->addAssignedLogical(logicalDrive);
    // Counted last, when both global and dedicated spares have been dealt with.
    numberOfSpares =
        static_cast<std::int32_t>(std::ranges::count_if(hardDrives, [](const HardDrive* d) { return d->getSpareType() != spareNone; }));
}

bool QorAdapter::isGlobalSpare(const HardDrive& drive) {
    // Compares the drive objects and not the addresses, so hardDriveAt() alone decides which drive
    // an address stands for.
    return std::ranges::any_of(globalSpares, [&](const RIR_STORAGE_DEVICE& spare) { return hardDriveAt(*this, spare) == &drive; });
}

void QorAdapter::buildPreserved() {
    std::vector<_RIR_PRESERVED_CACHE_INFO_ENTRIES_V1> entries;
    const RIR_STATUS status = growingCall(entries, [&](_RIR_PRESERVED_CACHE_INFO_ENTRIES_V1* list, std::uint32_t* count) {
        return RirGetPreservedLogicalDriveInfo(getAdapterHandle(), list, count);
    });
    ask("RirGetPreservedLogicalDriveInfo()", status, {RIR_STS_NOT_SUPPORTED}, Unread::preserved);
    ddrCacheState = !entries.empty();
    // Reset before the sum so that building again does not add to the old total. Shares of 30 and
    // 20 give 50.
    ddrCachePreservedTotalPercentage = 0;
    for (const auto& entry : entries) {
        ddrCachePreservedTotalPercentage += entry.share;
        addChild(new QorPreservedLogicalDrive(entry, this));
    }
}

// What the controller shows of its drives and PHYs as a whole.
void QorAdapter::summarise() {
    maxNumPhy = static_cast<std::uint32_t>(controllerSASPhyInfo.size());
    // Where there are PHYs there is at least one port, even if the connector map was not read: 8
    // PHYs and 0 connectors give 1. Without PHYs it is 0.
    maxSasPorts = maxNumPhy ? std::max(numberOfConnectors, 1) : 0;
    controllerWWN = maxNumPhy ? controllerSASPhyInfo.front()->getSASAddress() : "";

    const bool hasPool = getFeature(featTesselSupport) || getFeature(featTessel3Supported);
    constexpr std::uint32_t usualPool = 8;
    // A limit reported by the controller is kept only if it has a pool. A pool without a limit
    // gets the usual 8, and no pool means 0.
    if (!hasPool || !maxNumTesselAssignedDrives) maxNumTesselAssignedDrives = hasPool ? usualPool : 0;
    tesselReadCachePoolSizeSupported = getFeature(featTesselSupport);
    numTesselAssignedDrives = reservedInBeginning = reservedInEnd = 0;
    tesselReadCachePoolSize = 0;
    for (const HardDrive* drive : hardDrives) {
        QorPhysicalDeviceAttach* attachment = attachmentOf(*drive);
        if (!attachment) continue;
        const RIR_STORAGE_DEVICE_INFO& record = *attachment->getRirInfo();
        const std::uint64_t blocks = record.rirNumBlocks, usable = record.rirNumUsableBlocks;
        // What every drive has in reserve. Where one has more, its own reserved areas cover the rest.
        const auto keepLeast = [](std::uint32_t& least, std::uint64_t own) {
            // Keeps the smallest non-zero value; zero means nothing known, both for the drive and
            // for the minimum so far. Values 2048, 0 and 1024 leave 1024.
            if (own && (!least || own < least)) least = static_cast<std::uint32_t>(own);
        };
        keepLeast(reservedInBeginning, record.reservedAtBeginning);
        // The values are unsigned, so the difference is taken only if the usable part is known and
        // smaller. 1000 blocks with 900 usable leave 100 in reserve.
        if (usable && blocks > usable) keepLeast(reservedInEnd, blocks - usable);
        if (!record.tesselAssigned) continue;
        ++numTesselAssignedDrives;
        tesselReadCachePoolSize += blocksToBytes(usable, drive->getBlockSize()) / smallBlock;
    }

    std::vector<RIR_TASK_DESCRIPTOR> tasks;
    // A refused task list counts as no check running, and the value then falls back to
    // tesselBgCheckEnabled.
    const bool checks = ask("RirGetTaskList()", readTasks(getAdapterHandle(), nullptr, nullptr, tasks), {anyRefusal}) &&
                        std::ranges::any_of(tasks, [](const auto& task) { return QorGetTaskType(&task) == taskCoherencyCheck; });
    isBackgroundCoherencyCheckStatus = checks ? 2 : tesselBgCheckEnabled;
}

Ret QorAdapter::updateVantixDeviceProperties() {
    return guarded("QorAdapter::updateVantixDeviceProperties()", [&] {
        Ret result;
        for (HardDrive* drive : hardDrives) {
            // The class test is what makes the cast below valid, as the list may hold hard drives
            // of another class.
            if (drive->getState() != driveRawVantix || !drive->isInstanceOf(QorHardDrive::kClass.name)) continue;
            auto* device = static_cast<QorHardDrive*>(drive);
            // Both questions are asked before either answer is looked at, and a failure does not
            // keep the remaining drives from being asked. If several fail, the last failure is
            // returned.
            for (const Ret& answer : {device->GetWriteCacheSetting(), device->getSCSIPowerManagementState()})
                if (answer.getReturn() != retSuccess) result = answer;
        }
        return result;
    });
}

Ret QorAdapter::updateControllerSASPhyErrorLogInfo() {
    return guarded("QorAdapter::updateControllerSASPhyErrorLogInfo()", [&] {
        std::vector<_RIR_SAS_PHY_ENTITY> records;
        mustSucceed("RirGetSasPhyInfo()", growingCall(records, [&](_RIR_SAS_PHY_ENTITY* list, std::uint32_t* count) {
                        return RirGetSasPhyInfo(getAdapterHandle(), list, count);
                    }));
        // Refreshes the existing PHY objects by identifier. Records without a counterpart are
        // passed over, and no PHY is added or removed.
        for (const _RIR_SAS_PHY_ENTITY& record : records)
            for (SASPhy* phy : controllerSASPhyInfo)
                if (phy->getControllerPhyIdentifier() == record.phyIdentifier) static_cast<QorSASPhy*>(phy)->updateSASPhyErrorLogs(&record);
    });
}

Ret QorAdapter::getExpanderCount() {
    return guarded("QorAdapter::getExpanderCount()", [&] {
        // Emptied before the question, so that a repeated call does not append to the old list and
        // an earlier count does not outlive it.
        expanderList.clear();
        numberOfExpanders = 0;
        std::vector<RIR_EXPANDER> records;
        mustSucceed("RirGetExpanderList()", growingCall(records, [&](RIR_EXPANDER* list, std::uint32_t* count) {
                        return RirGetExpanderList(getAdapterHandle(), list, count);
                    }));
        for (const RIR_EXPANDER& record : records) {
            auto expander = std::make_unique<_Expander_Info>();
            expander->expanderID = record.expanderID;
            expander->channelID = record.channelID;
            expander->deviceID = record.deviceID;
            // These copy the whole source array, so each target field must be at least as long as
            // its source.
            std::ranges::copy(record.sasAddress, expander->sasAddress);
            std::ranges::copy(record.vendor, expander->vendorID);
            std::ranges::copy(record.product, expander->productID);
            std::ranges::copy(record.revision, expander->productRevisionLevel);
            expanderList.push_back(std::move(expander));
        }
        numberOfExpanders = static_cast<std::uint32_t>(expanderList.size());
    });
}
