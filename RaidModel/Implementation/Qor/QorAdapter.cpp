// The controller object itself: where it comes from, its limits, its records of containers, its element in a configuration document.
#include "RaidModel/Implementation/Qor/QorAdapter.h"

#include <algorithm>
#include <cstring>

#include "RaidModel/Implementation/Qor/QorHelpers.h"
#include "RaidModel/Interface/AdapterFeatures.h"
#include "storlib/util/StorDebug.h"
#include "storlib/util/Writer.h"

QorAdapter::QorAdapter(std::uint32_t adapterID, const _tagRIR_ADAPTER_ENUM_INFO& record, std::shared_ptr<QorHandle> openHandle,
                       EnumControllerStatus status)
    : adapterName(narrow(record.adapterName)), handle(std::move(openHandle)) {
    StorDebugTracer trace(storLibQor, 0x8020, "QorAdapter::QorAdapter()");
    setAdapterType(adapterQor);
    getAddr().setAdapterID(adapterID);
    setAdapterStatus(status);
    features = std::make_unique<AdapterFeatures>();
    setTypeText(record.typeText);
    serialNum0 = record.serialNumber[0];
    serialNum1 = record.serialNumber[1];
    rirOemId = record.oemId;
}

QorAdapter::~QorAdapter() { StorDebugTracer trace(storLibQor, 0x8020, "QorAdapter::~QorAdapter()"); }

// Vendor and model, separated by the first blank.
void QorAdapter::setTypeText(const wchar_t* wide) {
    const std::string text = narrow(wide);
    const std::size_t blank = text.find(' ');
    deviceVendor = text.substr(0, blank).c_str();
    deviceName = blank == text.npos ? "" : text.c_str() + blank + 1;
}

QorLogicalDriveInfo* QorAdapter::getLogicalInfoByContainerNum(std::uint32_t container) const {
    const auto found =
        std::ranges::find_if(containerRecords, [&](const auto& record) { return record->getContainer()->number == container; });
    return found == containerRecords.end() ? nullptr : found->get();
}

std::int32_t QorAdapter::getLimit(Limit limit) const {
    switch (limit) {
        case limitGlobalSparesAgain:
        case limitGlobalSpares:
            return maxGlobalSpares;
        case limitConfiguredDrives:
            return static_cast<std::int32_t>(maxConfiguredDrives);
        case limitDedicatedSparesPerDrive:
            return static_cast<std::int32_t>(maxDedicatedSparesPerLogicalDrive);
        default:
            return Adapter::getLimit(limit);
    }
}

std::uint32_t QorAdapter::getCachedSmartStatXmlSize() const {
    return cachedSmartStats.empty() ? 0 : static_cast<std::uint32_t>(cachedSmartStats.size() + 1);
}

void QorAdapter::getCachedSmartStatXml(char* buffer) const { std::memcpy(buffer, cachedSmartStats.c_str(), getCachedSmartStatXmlSize()); }

static void writePowerFlags(Writer& writer, std::uint32_t pmFlags) {
    constexpr std::uint32_t pmEnabled = 1, pmStayAwakeEnabled = 4;
    writer.writeBool("pmEnabled", pmFlags & pmEnabled);
    writer.writeBool("pmStayAwakeEnabled", pmFlags & pmStayAwakeEnabled);
}

void QorAdapter::writeTo(Writer* writer) const {
    Adapter::writeTo(writer);
    writeAttributes(*writer, Live);
    writePowerFlags(*writer, pmFlags);
    writer->writeULong("maxLogicalDriveMembers", maxLogicalDriveMembers);
    writer->writeULong("maxConfiguredDrives", maxConfiguredDrives);
    writer->writeULong("maxDedicatedSparesPerLogicalDrive", maxDedicatedSparesPerLogicalDrive);
    writer->writeULong("maxRaid0Members", maxRaid0Members);
    writer->writeULong("maxRaid5Members", maxRaid5Members);
    writer->writeULong("maxRaidVolumeMembers", maxRaidVolumeMembers);
    writer->writeULong("maxSpannedVolumeMembers", maxSpannedVolumeMembers);
    for (const char* level : {"maxRaid10Members", "maxRaid50Members", "maxRaid60Members"}) writer->writeULong(level, maxRaid10Members);
    writer->writeULong("rirOemId", rirOemId);
    writer->writeULong("rirSupportedOptions2", rirSupportedOptions2);
    if (getFeature(featRaid5EE)) writer->writeULong("maxRaid5EEMembers", maxRaid5EEMembers);
    if (getFeature(featRaid1E)) writer->writeULong("maxRaid1EMembers", maxRaid1EMembers);
    if (getFeature(featRaid6) || getFeature(featRaid6RS)) writer->writeULong("maxRaid6Members", maxRaid6Members);
    features->writeTo(writer);
}

void QorAdapter::writeToXML(Writer* writer) const {
    Adapter::writeToXML(writer);
    writeAttributes(*writer, LiveUser);
    if (getFeature(featPowerManagement)) writePowerFlags(*writer, pmFlags);
}
