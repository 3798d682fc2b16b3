// The two views of a logical drive: the pool with its capabilities, and the volume that the pool holds.
#include "CIM_Providers/cache/LogicalDriveView.h"

#include <cstdio>
#include <string>
#include <vector>

#include "CIM_Providers/cache/QorCacheManager.h"
#include "CIM_Providers/cache/View.h"
#include "RaidModel/Implementation/Qor/QorBasicLogicalDrive.h"
#include "RaidModel/Interface/Adapter.h"
#include "RaidModel/Interface/FilterCollection.h"
#include "RaidModel/Interface/HardDrive.h"
#include "RaidModel/Interface/LogicalDrive.h"
#include "storlib/os/rir_status.h"

using std::string;
using std::vector;

namespace {

// Capabilities name fewer levels than there are.
string formRaidString(EnumRaidLevel level) {
    // One bit for each level without a name: level n is looked up as bit n.
    constexpr u32 unnamed = 1 << raidLevel4 | 1 << raidLevel00 | 1 << raidLevel1E0 | 1 << raidLevel5E0 | 1 << raidLevelSpannedVolume;
    // The range is tested first, so the shift only sees levels up to raidLevel60; as u32 a
    // negative level becomes huge and fails too. raidLevel4 passes the range but has its bit set,
    // and so becomes INVALID RAID LEVEL.
    const bool named = static_cast<u32>(level) <= raidLevel60 && !(unnamed >> level & 1);
    return named ? raidLevelText(level) : "INVALID RAID LEVEL";
}

// Codes and text come from one case, so the status and its description cannot disagree.
struct LogicalState {
    CimState cim;
    const char* text;
};
LogicalState getLogicalOperationalHealthState(const LogicalDrive& d) {
    const EnumLogicalDeviceState state = d.getState();
    // Optimal is not believed while the state is unread: it is turned into logicalDoesNotExist and
    // so shown as unknown. Any other state counts even then.
    switch (d.stateUnread && state == logicalOptimal ? logicalDoesNotExist : state) {
        case logicalFailed:
            return {cimFailed, "Failed"};
        case logicalOptimal:
            return {cimOk, "Optimal"};
        case logicalDoesNotExist:
        case logicalSystemTask:
            return {cimUnknown, "Unknown"};
        // What is left up to logicalSuboptimalRebuilding counts as degraded, so the order of the
        // enumerators matters; higher values are unknown. The plain state can be used here, since
        // a replaced one ends in the case for logicalDoesNotExist.
        default:
            return state <= logicalSuboptimalRebuilding ? LogicalState{cimDegraded, "Degraded"} : LogicalState{cimUnknown, "Unknown"};
    }
}

// What the modes disabled, enabled and enabled while protected become; any other is `unknown`.
u16 cacheMode(EnumLogicalDriveCacheMode mode, u16 disabled, u16 enabled, u16 guarded, u16 unknown) {
    // Indexed by the mode itself, with slot 0 filled by unknown so that disabled, enabled and
    // guarded stand at 1, 2 and 3. The range check in the next line keeps other values away from
    // the table.
    const u16 codes[] = {unknown, disabled, enabled, guarded};
    return mode >= cacheOff && mode <= cacheOnWhenProtected ? codes[mode] : unknown;
}

// Unlike readPool, this makes and stores a view of its own, as the volume is kept under a
// different object type. It uses the same ID and the same state mapping as the pool, so the two
// views agree.
void insertVolumeDetails(const LogicalDrive& d) {
    const string id = _vdiskIdf{d.getAdapterID(), d.getLogicalDriveID()}.text(), name = d.getName();
    const LogicalState state = getLogicalOperationalHealthState(d);
    View v;
    addDeviceKeys(v, "SV", d.getAdapterID(), "QOR_StorageVolume", id, Key::object);
    // A drive without a name gets one made from its ID, so the element name is not left empty.
    v.add<string>("SVElementName", name.empty() ? "StorageVolume_" + id : name);
    v.add<bool>("SVIsBootDisk", d.isBootDrive());
    v.add<vector<u16>>("SVOperationalStatus", {state.cim.operational});
    v.add<u16>("SVHealthState", state.cim.health);
    v.add<vector<string>>("SVStatusDescriptions", {state.text});
    QorCacheManager::getInstance(true).addObjInstance(QOR_STORAGE_VOLUME, v);
}

// Asks the controller, and only where there can be dirty data.
void insertDirtyStatus(LogicalDrive& d, View& v) {
    const Adapter* adapter = d.getAdapter();
    if (!adapter || adapter->getFeature(featTessel3Supported) == 0 || d.getTesselWriteCacheSetting() != tesselWriteCacheEnabled) return;
    const int status = d.isTesselHasDirtyData().getAPIReturn();
    // A status that is neither dirty nor clean, as after a failed question, adds nothing: a view
    // without the property means not known, not clean.
    if (status == RIR_STS_TESSEL_DIRTY || status == RIR_STS_TESSEL_CLEAN)
        v.add<bool>("SPTesselDirtyStatus", status == RIR_STS_TESSEL_DIRTY);
}

} // namespace

// Fills the view and stores nothing; updateVirtualDisk does that and picks the object type.
void readPool(LogicalDrive& d, View& v) {
    const string id = _vdiskIdf{d.getAdapterID(), d.getLogicalDriveID()}.text();
    const EnumRaidLevel level = d.getRaidLevel();
    const LogicalState state = getLogicalOperationalHealthState(d);
    // Only a QorBasicLogicalDrive carries the record. For another kind of drive, or one without
    // it, the cache flags come from a default record and quick init is false.
    const auto* const own = dynamic_cast<const QorBasicLogicalDrive*>(&d);
    QorLogicalDriveInfo* const record = own ? own->getLogicalInfo() : nullptr;
    const tag_RIR_CONTAINER_PARAMS cache = record ? *record->getCacheMode() : tag_RIR_CONTAINER_PARAMS();
    // Room for eight hex digits and the end mark: 0xAB12 becomes 0000AB12.
    char serial[9];
    std::snprintf(serial, sizeof serial, "%08X", d.getUniqueID());
    const auto& date = d.createDate;

    v.add<string>("SPInstanceID", id, Key::object);
    v.add<string>("SPPoolID", id);
    v.add<string>("SPElementName", d.getName());
    v.add<u64>("SPRemainingManagedSpace", 0);
    v.add<u64>("SPTotalManagedSpace", d.getDataSpace64());
    v.add<bool>("SPPrimordial", false);
    v.add<u16>("SPBadStripes", d.getBadBlockCount() == 0); // 1 stands for none
    v.add<u32>("SPControllerID", d.getAdapterID());
    v.add<u64>("SPDataSpace", d.getDataSpace64());
    v.add<string>("SPDateCreated", std::to_string(date.month) + "/" + std::to_string(date.day) + "/" + std::to_string(date.year));
    // Levels 5E and 5EE hold spare space within the array, so they count as protected with no
    // spare assigned.
    v.add<bool>("SPHotSpareProtected", level == raidLevel5E || level == raidLevel5EE || !d.assignedSpares.empty());
    v.add<string>("SPInterfaceType", "Unknown");
    v.add<u32>("RIRVolTaskPriority", d.getTaskPriority());
    v.add<u32>("SPHasPartition", d.getHasPartition());
    v.add<u32>("SPBlockSize", d.getBlockSize());
    v.add<string>("SPUnixMountPoint", d.getUnixMountPoint());
    v.add<vector<u16>>("SPOperationalStatus", {state.cim.operational});
    v.add<u16>("SPHealthState", state.cim.health);
    v.add<vector<string>>("SPStatusDescriptions", {state.text});
    v.add<u32>("SPPowerOfftimer", d.getPMOffTimer());
    v.add<bool>("SPPowerEnabled", d.getPMEnabled());
    v.add<u16>("SPPowerState", d.getPMState());
    v.add<u16>("SPTesselSetting", d.getTesselSetting());
    v.add<u16>("SPPreferredTesselSetting", d.getTesselPreferredSetting());
    v.add<u16>("SPTesselWriteCacheSetting", d.getTesselWriteCacheSetting());
    v.add<u16>("SPPreferredTesselWriteCacheSetting", d.getTesselWriteCachePreferredSetting());
    v.add<u16>("SPTesselWriteCachePolicySetting", d.getTesselWriteCachePolicySetting());
    v.add<bool>("SPIsATessel3", d.getIsTessel());
    v.add<u32>("SPRAIDLevel", level);
    v.add<string>("SPSerialNumber", serial);
    v.add<u32>("SPReduceRPMtimer", d.getPMStandbyTimer());
    v.add<u32>("SPVerifytimer", d.getPMVerifyTimer());
    v.add<u64>("SPForceOnlineFlags", d.getForceOnlineFlags());
    v.add<u32>("SPLogicalDriveID", d.getLogicalDriveID());
    v.add<u16>("SPReadCacheModeFlag", cache.read);
    v.add<u16>("SPWriteCacheModeFlag", cache.write);
    v.add<bool>("SPIsQuickInit", record && record->getContainerInfo() && record->getContainerInfo()->quickInit);
    v.add<bool>("SPIsSkipInit", d.isCreatedWithNoBuild());
    v.add<u16>("SPReadCacheMode", cacheMode(d.getReadCacheSetting(), 1, 0, 2, 2));
    // The codes differ by property: cacheOff gives 2 here but 1 in the lines before and after,
    // while enabled gives 0 in all three. An unknown mode is 3 here; the other two give it 2, the
    // same as for guarded.
    v.add<u16>("SPWriteCacheSettings", cacheMode(d.getWriteCacheSetting(), 2, 0, 1, 3));
    v.add<u16>("SPWriteCacheMode", cacheMode(d.getWriteCacheMode(), 1, 0, 2, 2));
    v.add<u32>("SPStripeSize", d.getStripeSize());
    v.add<u64>("SPMirrorSpace", d.getParitySpace64());
    v.add<u32>("SPTesselWCProtected", d.getTesselWCProtected());
    if (d.getIsTessel()) {
        v.add<u32>("SPTesselWCNoBattery", d.getTesselWCNoBattery());
        v.add<u32>("SPTesselWCNonRedundant", d.getTesselWCNonRedundant());
    }
    insertDirtyStatus(d, v);

    // These levels protect nothing by themselves, nor does one that is not known.
    const bool safe = level > raidLevel0 && level <= raidLevel60RS && level != raidLevel00 &&
                      (level < raidLevelSpannedVolume || level > raidLevelSimpleVolume);
    // All three must hold, or SPRaid5EEState below shows kUnset. The adapter is tested first, as
    // it may be null.
    const bool ee = d.getAdapter() && d.getAdapter()->getFeature(featRaid5EE) != 0 && level == raidLevel5EE;
    v.add<string>("SCInstanceID", id, Key::view);
    v.add<string>("SCElementName", formRaidString(level));
    v.add<u16>("SCElementType", 5);
    v.add<bool>("SCNoSinglePointOfFailure", safe);
    v.add<bool>("SCNoSinglePointOfFailureDefault", safe);
    v.add<u16>("SCPackageRedundancyMin", 0);
    v.add<u16>("SCPackageRedundancyMax", 2);
    v.add<u16>("SCDataRedundancyMin", 1);
    v.add<u16>("SCDataRedundancyMax", 2);
    // Levels 1 and 10 default to two copies of the data and the rest to 1, both within the range
    // set above.
    v.add<u16>("SCDataRedundancyDefault", level == raidLevel1 || level == raidLevel10 ? 2 : 1);
    v.add<u64>("SPParitySpace", d.getParitySpace64());
    v.add<u16>("SPState", d.getState());
    v.add<u16>("SPSubstate", d.getSubState());
    v.add<u32>("SPRaid5EEState", ee ? d.getRaid5EEState() : kUnset);
}

// The volumes of all drives are stored under one type, while the pool of a hidden drive goes to
// QOR_SOURCE_POOL, apart from the pools of the visible ones.
void updateVirtualDisk(Adapter& adapter) {
    for (LogicalDrive* drive : each<LogicalDrive>(&adapter)) {
        View v;
        readPool(*drive, v);
        insertVolumeDetails(*drive);
        QorCacheManager::getInstance(true).addObjInstance(adapter.isHidden(*drive) ? QOR_SOURCE_POOL : QOR_STORAGE_POOL, v);
    }
}
