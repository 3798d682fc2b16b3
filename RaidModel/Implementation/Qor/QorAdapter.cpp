// The controller object itself: where it comes from, its limits, its records of containers, its element in a configuration document.
#include "RaidModel/Implementation/Qor/QorAdapter.h"

#include <algorithm>

#include "RaidModel/Implementation/Qor/QorHelpers.h"
#include "RaidModel/Interface/AdapterFeatures.h"
#include "RaidModel/Interface/Attributes.h"
#include "storlib/util/StorDebug.h"

QorAdapter::QorAdapter(std::uint32_t adapterID, const _tagRIR_ADAPTER_ENUM_INFO& record, std::shared_ptr<QorHandle> openHandle,
                       EnumControllerStatus status)
    : announced(announcementOf(record)), adapterName(narrow(record.adapterName)), handle(std::move(openHandle)) {
    StorDebugTracer trace(storLibQor, 0x8020, "QorAdapter::QorAdapter()");
    setAdapterType(adapterQor);
    getAddr().setAdapterID(adapterID);
    setAdapterStatus(status);
    features = std::make_unique<AdapterFeatures>();
    setTypeText(record.typeText);
    serialNum0 = record.serialNumber[0];
    serialNum1 = record.serialNumber[1];
    rirOemId = record.oemId;
    // Nothing has been asked of the controller yet, so these four settings start out marked as
    // untold, and the cache modes below as unknown, rather than with a value that looks as if it
    // had been read.
    untold = untoldFailover | untoldCopyBack | untoldScrub | untoldScrubRate;
    sasHDCacheMode = sataHDCacheMode = driveCacheUnknown;
}

QorAdapter::~QorAdapter() { StorDebugTracer trace(storLibQor, 0x8020, "QorAdapter::~QorAdapter()"); }

// As a tuple, the result compares with ==, so a changed name, availability or serial number shows
// without opening the controller.
QorAdapter::Announcement QorAdapter::announcementOf(const _tagRIR_ADAPTER_ENUM_INFO& record) {
    const bool answers = record.availability != RIR_ADAPTER_AVAIL_TYPE{}; // else only the name is filled in
    return {narrow(record.adapterName), answers, record.serialNumber[0], record.serialNumber[1]};
}

// Vendor and model, separated by the first blank.
void QorAdapter::setTypeText(const wchar_t* wide) {
    const std::string text = narrow(wide);
    const std::size_t blank = text.find(' ');
    deviceVendor = text.substr(0, blank).c_str();
    // Only the first blank separates: "Abc Raid 8" gives the vendor "Abc" and the name "Raid 8".
    // Without a blank the whole text is the vendor and the name stays empty.
    deviceName = blank == text.npos ? "" : text.c_str() + blank + 1;
}

QorLogicalDriveInfo* QorAdapter::getLogicalInfoByContainerNum(std::uint32_t container) const {
    const auto found =
        std::ranges::find_if(containerRecords, [&](const auto& record) { return record->getContainer()->number == container; });
    // The record still belongs to `containerRecords`, so the caller must not delete it nor keep it
    // longer than this adapter.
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
            // Limits that are not kept here are left to the base class.
            return Adapter::getLimit(limit);
    }
}

void QorAdapter::describe(Attributes& visit) {
    Adapter::describe(visit);
    constexpr std::uint32_t pmEnabled = 1, pmStayAwakeEnabled = 4;
    // One of the given features is enough. Without any, the attribute is still visited, but with
    // an empty form.
    const auto with = [&](auto... features) { return (getFeature(features) || ...) ? Full : Form(); };
    const unsigned power = with(featPowerManagement) ? Full | User : Full;
    // The flags are tested bit by bit: a `pmFlags` of 5 is 1 + 4 and makes both attributes true,
    // while 3 makes only the first true, as bit 1 is not shown here.
    visit("pmEnabled", (pmFlags & pmEnabled) != 0, power);
    visit("pmStayAwakeEnabled", (pmFlags & pmStayAwakeEnabled) != 0, power);
    visit("maxLogicalDriveMembers", getMaxLogicalDriveMembers(), Full);
    visit("maxConfiguredDrives", getMaxConfiguredDrives(), Full);
    visit("maxDedicatedSparesPerLogicalDrive", getMaxDedicatedSparesPerLogicalDrive(), Full);
    visit("maxRaid0Members", getMaxRaid0Members(), Full);
    visit("maxRaid5Members", getMaxRaid5Members(), Full);
    visit("maxRaidVolumeMembers", getMaxRaidVolumeMembers(), Full);
    visit("maxSpannedVolumeMembers", getMaxSpannedVolumeMembers(), Full);
    // One limit serves all three levels, so a change of `maxRaid10Members` shows under each of
    // these names.
    for (const char* level : {"maxRaid10Members", "maxRaid50Members", "maxRaid60Members"}) visit(level, maxRaid10Members, Full);
    visit("rirOemId", rirOemId, Full);
    visit("rirSupportedOptions2", rirSupportedOptions2, Full);
    visit("maxRaid5EEMembers", getMaxRaid5EEMembers(), with(featRaid5EE));
    visit("maxRaid1EMembers", getMaxRaid1EMembers(), with(featRaid1E));
    visit("maxRaid6Members", getMaxRaid6Members(), with(featRaid6, featRaid6RS));
    features->describe(visit);
}
