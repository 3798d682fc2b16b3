// The view of a physical device: disk drive, extent, firmware, package and ports side by side, each under its prefix.
#include "CIM_Providers/cache/DiskView.h"

#include <string>
#include <vector>

#include "CIM_Providers/cache/EnclosureView.h"
#include "CIM_Providers/cache/QorCacheManager.h"
#include "CIM_Providers/cache/View.h"
#include "CIM_Providers/monitor/NLSParser.h"
#include "CIM_Providers/os/WYXLog.h"
#include "RaidModel/Implementation/Qor/QorPhysicalDeviceAttach.h"
#include "RaidModel/Interface/Adapter.h"
#include "RaidModel/Interface/FilterCollection.h"
#include "RaidModel/Interface/HardDrive.h"
#include "RaidModel/Interface/LogicalDrive.h"
#include "RaidModel/Interface/SASPhy.h"
#include "RaidModel/Interface/SES2EnclosureDevice.h"

using std::string;
using std::vector;

namespace {

// Builds one view for each hard disk and tape drive of an adapter, then one for each of its
// enclosures, and stores them in the cache. updatePhysicalDevice walks the devices and hands a
// fresh View through insertPhyInfo, for a disk also insertDiskSmartDetails, and then
// insertStorageDevInfoDetails, which branches to the hard drive or the tape part. The helpers
// share nothing but that View, so on each path a property must come from one helper alone. The
// state mapping here feeds the health of both the extent and the drive.
CimState getPhysicalDriveOperationalHealthState(EnumPhysicalDeviceState state) {
    switch (state) {
        case driveReady:
        case driveOnline:
        case driveHotSpare:
        case driveRebuilding:
        case drivePartitioned:
        case driveCopyingBack:
        case driveRaw:
            return cimOk;
        case driveFailed:
        case driveDoesNotExist:
        case driveUnsupported:
            return cimFailed;
        // A state not listed above is shown as unknown, not as failed, so a new state needs a case
        // of its own.
        default:
            return cimUnknown;
    }
}

// Fills the LP properties, which hold one entry for each phy, and the device type of the drive.
// Without an attachment the port keeps type 0, class "unknown" and speed 0.
void insertPhyInfo(const PhysicalDevice& d, View& v) {
    struct {
        u16 type = 0;
        const char* cls = "unknown";
        u64 speed = 0;
    } port;
    if (QorPhysicalDeviceAttach* attachment = attachmentOf(d)) {
        const RIR_STORAGE_DEVICE_INFO& info = *attachment->getRirInfo();
        // Assigning the braces sets speed back to 0 as well, so the speed has to be set after this
        // choice.
        if (info.rirStorageDeviceType == 2)
            port = {92, "QOR_DiskDriveATAPort"};
        else if (info.rirStorageDeviceType == 3)
            port = {94, "QOR_DiskDriveSASPort"};
        // Widened to 64 bits before the shift: 600 becomes 5033164800, which no longer fits in 32
        // bits.
        port.speed = u64{info.rirNegotiatedSpeedInMbps} << 23; // megabytes to bits
    }
    if (d.isInstanceOf("HardDrive"))
        v.add<u16>("DDDeviceType", deviceDisk);
    else if (d.isInstanceOf("TapeDrive"))
        v.add<u16>("DDDeviceType", deviceTape);
    const auto& phys = d.sasPhys;
    v.column<string>("LPPermanentAddress", phys, &SASPhy::getSASAddress);
    v.column<u16>("LPAttachedDeviceType", phys, &SASPhy::attachedDeviceType);
    v.column<string>("LPAttachedSASAddress", phys, [](auto* phy) { return phy->attachedSASaddress.c_str(); });
    v.column<string>("LPSystemCreationClassName", phys, systemClass, Key::view);
    v.column<string>("LPSystemName", phys, controllerName(d.getAdapterID()), Key::view);
    v.column<u16>("LPPortType", phys, port.type);
    v.column<u16>("LPNegotiatedSpeedType", phys, &SASPhy::negPhyLinkRate);
    v.column<string>("LPCreationClassName", phys, port.cls);
    // The phy ID comes after the drive's ID, so phy 2 gets that ID followed by _2; without it the
    // ports of one drive would share a DeviceID.
    v.column<string>(
        "LPDeviceID", phys, [&](auto* phy) { return idOf(d).text() + "_" + std::to_string(phy->getPhyID()); }, Key::view);
    v.column<u64>("LPSpeed", phys, port.speed);
}

void insertDiskSmartDetails(HardDrive& d, View& v) {
    v.add<bool>("DDPfaSupported", d.getPfaSupported());
    v.add<bool>("DDPfaEnabled", d.getPfaEnabled());
    v.add<bool>("DDSmarterrorFlag", d.getPfaError());
    v.add<u32>("DDSmartWarnings", d.getPfaWarn());
    v.add<u16>("PPPackageType", 15);
    // Only a dedicated spare gets this list of the logical drives it is assigned to; for another
    // drive the property is absent, not empty.
    if (d.getSpareType() == spareDedicated) v.column<u16>("dedicatedVector", d.assignedLogicals, &LogicalDrive::getLogicalDriveID);
}

void insertHardDrive(const HardDrive& d, const vector<SES2EnclosureDevice*>& enclosures, View& v) {
    // An unset ID is not compared, since an enclosure whose own ID is unset would match it. Where
    // no enclosure matches, the view has no DDEnclosureTagID.
    if (d.getEnclosureID() != kUnset)
        for (const SES2EnclosureDevice* enclosure : enclosures)
            if (enclosure->getEnclosureID() == d.getEnclosureID()) {
                // The channel takes the upper 32 bits and the device ID the lower: channel 2 with
                // device 5 gives 8589934597. The channel is widened first, as a 32-bit value
                // cannot be shifted by 32.
                v.add<u64>("DDEnclosureTagID", u64{enclosure->getChannelID()} << 32 | enclosure->getDeviceID());
                break;
            }
    v.add<u16>("SEtype", 3);
    v.add<u16>("DDWriteCacheMode", d.getWriteCacheEnable());
    v.add<u16>("DDConfigurationStatus", d.getState());
    v.add<bool>("DDIsJBOD", d.isJBOD());
    v.add<u16>("DDSpareType", d.getSpareType());
    v.add<u32>("DDBlockSize", d.getBlockSize());
    v.column<u16>("DDConnectorIDVec", d.connectorIDVec, std::identity());
    v.add<bool>("DDMultiLUNDevice", d.multiLUNDevice);
    v.add<u32>("DDNumberOfLuns", d.numberOfLuns);
    v.add<bool>("DDPirelcapable", d.IsTesselCapable());
    v.add<bool>("DDPirelassigned", d.IsTesselAssigned());
    v.add<u16>("DDPowerState", d.getPMState());
    v.add<u16>("DDPowerStateSupported", d.getPMSupportedStates());
    v.add<bool>("DDTemperatureIsSupported", d.getTemperatureIsSupported());
    v.add<u32>("DDRecentTemperature", d.getRecentTemperature());
    v.add<bool>("DDNCQStatus", d.IsSataNCQEnabled());
    v.add<bool>("DDAtaSecuritySupport", d.IsATAsecuritySupport());
    v.add<u32>("DDEnclosureID", d.getEnclosureID());
    v.add<u32>("DDSlotNo", d.getSlotID());
}

// Of what only a hard drive has, a tape drive shows nothing.
void insertTapeDrive(View& v) {
    WyxLogMsg(logDebug, "Instance of Tapedrive");
    v.add<u16>("SEtype", 3);
    v.add<u16>("PPPackageType", 15);
    // The types here and below must stay those that insertHardDrive and insertDiskSmartDetails use
    // for the same names, so that a property has one type whichever drive is read.
    for (const char* name : {"DDWriteCacheMode", "DDConfigurationStatus", "DDSpareType", "DDPowerState", "DDPowerStateSupported"})
        v.add<u16>(name, 0);
    for (const char* name : {"DDBlockSize", "DDNumberOfLuns", "DDRecentTemperature", "DDEnclosureID", "DDSlotNo", "DDSmartWarnings"})
        v.add<u32>(name, 0);
    for (const char* name : {"DDIsJBOD", "DDMultiLUNDevice", "DDPirelcapable", "DDPirelassigned", "DDTemperatureIsSupported", "DDNCQStatus",
                             "DDAtaSecuritySupport", "DDPfaSupported", "DDPfaEnabled", "DDSmarterrorFlag"})
        v.add<bool>(name, false);
    v.add<vector<u16>>("DDConnectorIDVec", {0});
}

// Adds what disks and tape drives have in common. The record is copied, and a default one takes
// its place when the device has no attachment, so block size and counts can be read without a
// further check.
void insertStorageDevInfoDetails(const PhysicalDevice& d, const vector<SES2EnclosureDevice*>& enclosures, View& v) {
    const string id = idOf(d).text();
    QorPhysicalDeviceAttach* const attachment = attachmentOf(d);
    const RIR_STORAGE_DEVICE_INFO info = attachment ? *attachment->getRirInfo() : RIR_STORAGE_DEVICE_INFO();
    addDeviceKeys(v, "DD", d.getAdapterID(), "QOR_DiskDrive", id, Key::object);
    addDeviceKeys(v, "SE", d.getAdapterID(), "QOR_StorageExtent", id, Key::view);
    v.add<u32>("DDChannelID", d.getChannelID());
    v.add<string>("DDName", id);
    v.add<string>("SIInstanceID", id, Key::view);
    v.add<string>("PPInstanceID", id, Key::view);
    v.add<string>("PPCreationClassName", "QOR_DiskDrivePhysicalPackage");
    v.add<string>("PPTag", "DiskDrivePhysicalPackage_" + id, Key::view);
    v.add<u16>("SEInterfaceType", d.getInterfaceType());
    v.add<u64>("SEBlockSize", info.rirBytesPerBlock);
    v.add<u64>("SENumberOfBlocks", info.rirNumBlocks);
    // The cast rests on this check. What is not a HardDrive goes the tape way, which fits because
    // updatePhysicalDevice passes on only tapes and disks that are HardDrives.
    if (d.isInstanceOf("HardDrive"))
        insertHardDrive(static_cast<const HardDrive&>(d), enclosures, v);
    else
        insertTapeDrive(v);

    const CimState state = getPhysicalDriveOperationalHealthState(d.getState());
    v.add<u64>("SEConsumableBlocks", info.rirNumUsableBlocks);
    v.add<bool>("SEPrimordial", true);
    v.add<string>("PPModel", d.getModel());
    v.add<string>("PPManufacturer", d.getVendor());
    v.add<string>("SIManufacturer", d.getVendor());
    v.add<string>("PPSerialNumber", NLSParser::trim(d.getSerialNumber()));
    v.add<vector<u16>>("SEOperationalStatus", {state.operational});
    v.add<vector<u16>>("DDOperationalStatus", {state.operational});
    v.add<u16>("SEHealthState", state.health);
    v.add<u16>("DDHealthState", state.health);
    v.add<u16>("DDNegotiatedTransferSpeed", d.getEnumeratedNegotiatedSpeed());
    v.add<u32>("DDProgrammedMaxSpeed", d.getEnumeratedProgrammedMaxSpeed());
    v.add<string>("DDWWN", d.getWWN());
    v.add<string>("SIVersionString", d.getFirmwareLevel());
    v.add<bool>("isSesElement", d.getItemID() != kUnset);
    for (const char* name : {"SIBuildNumber", "SIMajorVersion", "SIMinorVersion", "SIRevisionNumber"}) v.add<u16>(name, 0);
    v.add<string>("PPPartNumber", "");
    for (const char* name :
         {"DDParityErrors", "DDHardwareErrors", "DDAbortedCommands", "DDLinkfailures", "DDMediumErrors", "DDLocationIndicator"})
        v.add<u16>(name, 0);
    v.add<vector<u16>>("SEExtentStatus", {2});
}

} // namespace

// Stores the views through getInstance(true), which during a CacheBuild on this thread is the
// repository not yet published. The enclosures are listed once, as each hard drive is looked up in
// them and they get views of their own at the end.
void updatePhysicalDevice(Adapter& adapter) {
    QorCacheManager& cache = QorCacheManager::getInstance(true);
    const auto enclosures = each<SES2EnclosureDevice>(&adapter);
    for (PhysicalDevice* device : each<PhysicalDevice>(&adapter, true)) {
        View v;
        if (device->getDeviceType() == deviceDisk) {
            auto* const drive = dynamic_cast<HardDrive*>(device);
            // A disk that is not a HardDrive object, or is reported as missing, gets no view at
            // all.
            if (!drive || drive->isMissing()) continue;
            insertPhyInfo(*drive, v);
            insertDiskSmartDetails(*drive, v);
        } else if (device->getDeviceType() == deviceTape) {
            // No SMART step here: insertTapeDrive adds those properties with fixed values, and
            // they would come twice.
            insertPhyInfo(*device, v);
        } else {
            continue;
        }
        insertStorageDevInfoDetails(*device, enclosures, v);
        cache.addObjInstance(QOR_PHYSICAL_DEVICE, v);
    }
    for (SES2EnclosureDevice* enclosure : enclosures) {
        View v;
        updateEnclosureInformation(*enclosure, v);
        cache.addObjInstance(QOR_ENCLOSURE, v);
    }
}
