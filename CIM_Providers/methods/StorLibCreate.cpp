// The layout itself comes from the layout engine; here are the request, the refusals and the settings of a new drive.
#include "CIM_Providers/methods/StorLibCreate.h"

#include <algorithm>
#include <set>

#include "CIM_Providers/cache/CallLibrary.h"
#include "CIM_Providers/methods/Planning.h"
#include "RaidModel/Implementation/Qor/QorLayout.h"
#include "RaidModel/Interface/Adapter.h"
#include "RaidModel/Interface/FilterCollection.h"
#include "RaidModel/Interface/HardDrive.h"
#include "RaidModel/Interface/LogicalDrive.h"
#include "storlib/util/Blocks.h"
#include "storlib/util/Progress.h"

using qor::cim::fwf::CIMInstance;
using std::string;

namespace {

bool hasLegs(EnumRaidLevel level) { return layout::getMinChunks(level, 2) != layout::getMinChunks(level, 1); }

} // namespace

void StorLibCreate::loadArguments(std::uint64_t bytes, const string& name, std::uint32_t controller, const string& level,
                                  const std::vector<CIMInstance>& extents, const std::vector<std::uint32_t>& logicalDrives) {
    const WyxTraceScope trace("StorLibCreate::loadArguments()");
    const auto needFreeName = [&](Adapter& adapter) {
        for (const LogicalDrive* drive : each<LogicalDrive>(&adapter))
            if (!name.empty() && drive->getName() == name) refuse(FSAIF_FAIL, "Requested Name Already exists");
    };
    // The other controllers come first: the snapshot that m_current takes has only its own.
    for (std::uint32_t i = 0; i < library().getNumAdapters(); ++i)
        if (Adapter* other = library().getAdapter(i); other->getAdapterID() != controller) needFreeName(*other);
    m_current.emplace(controller);
    m_adapter = &plannedController(controller);
    needFreeName(*m_adapter);
    if (name.size() > 16) refuse(FSAIF_FAIL, "Name of such big size not allowed");
    m_name = name;
    m_bytes = bytes;
    m_limits = limitsOf(*m_adapter);
    m_jbod = level == "JBOD";
    if (m_jbod && !m_limits.has(featJBOD)) refuse(FSAIF_FAIL, "HBA doesn't support JBOD");
    if (!m_jbod) loadArgumentsLD(level);
    if (m_request.level == raidLevelRaidVolume) {
        m_logicalDrives = logicalDrives;
        searchRaidVolumeLogicalDrives();
    } else {
        m_drives = drivesOf(extents, *m_current);
        m_members = m_drives.size();
    }
}

void StorLibCreate::loadArgumentsLD(const string& level) {
    const WyxTraceScope trace("StorLibCreate::loadArgumentsLD()");
    m_request.stripe = m_adapter->getMaxStripeSize() > 256 ? 256 : 64;
    const auto known = std::ranges::find(raidLevelNames, level);
    if (known == std::end(raidLevelNames)) refuse(FSAIF_INVALID_PARAM, "Invalid RAID Level obtained from supplied goal");
    m_request.level = EnumRaidLevel(known - raidLevelNames);
    if (m_request.level == raidLevelRaidVolume) {
        if (!m_limits.has(featRaidVolume)) refuse(FSAIF_FAIL, "HBA doesn't support RAID VOLUME creation");
        return;
    }
    if (m_request.level == raidLevel6 && m_limits.value(featRaid6RS) == 1) m_request.level = raidLevel6RS;
    if (m_request.level == raidLevel60 && m_limits.value(featRaid60RS) == 1) m_request.level = raidLevel60RS;
    if (m_request.level == raidLevelSpannedVolume) return; // no capability stands for it
    const std::int32_t capability = layout::isValidRAIDLevel(m_limits, m_request.level);
    if (capability == 0) refuse(FSAIF_INVALID_PARAM, "The selected RAID level is not supported by this controller");
    if (capability < 0) refuse(FSAIF_INVALID_PARAM, "The requested feature is not enabled on this controller");
}

void StorLibCreate::searchRaidVolumeLogicalDrives() {
    const WyxTraceScope trace("StorLibCreate::searchRaidVolumeLogicalDrives()");
    bool mayBeMounted = false;
    EnumRaidLevel level = raidLevelUnset;
    for (const std::uint32_t number : m_logicalDrives) {
        const _vdiskIdf id = {m_adapter->getAdapterID(), number};
        m_current->needSame(id);
        const LogicalDrive* drive = objectAt<LogicalDrive>(id);
        if (!drive) refuse(FSAIF_FAIL, "Unable to get LogicalDrive");
        if (level == raidLevelUnset) level = drive->getRaidLevel();
        if (level != raidLevel0 && level != raidLevel1 && level != raidLevel5)
            refuse(FSAIF_FAIL, "Only RAID0, RAID1 or RAID5 levels allowed in a raid volume");
        if (drive->getRaidLevel() != level) refuse(FSAIF_FAIL, "The LOGICAL_DRIVES specified have different raid levels");
        m_members += drive->getNumHardDriveChunks();
        if (drive->isReconfiguring()) refuse(FSAIF_FAIL, "MIGRATING_CAPS LOGICAL_DRIVES cannot be altered");
        mayBeMounted |= drive->mayBeMounted();
        if (drive->isMounted())
            refuse(FSAIF_FAIL, "LOGICAL_DRIVE_CAPS #%u is mounted on %s and cannot be altered", number, drive->getUnixMountPoint());

        ProgressCollection tasks;
        if (library().getTasks(addressOf(id), tasks).getReturn() != retSuccess)
            refuse(FSAIF_FAIL, "Failed to read the tasks of LOGICAL_DRIVE_CAPS #%u", number);
        if (!tasks.getProgressCount()) continue;
        const Progress& task = tasks.getProgress(0);
        if (task.getType() != taskNone && task.getStatus() == taskStateInProgress)
            refuse(FSAIF_FAIL, "Cannot create a raid volume.  LOGICAL_DRIVE_CAPS has task running");
    }
    if (mayBeMounted) WyxLogMsg(logInfo, "WARNING: One or more LOGICAL_DRIVE(s) may be mounted");
}

// ---- The creation ----

void StorLibCreate::executeCreate() {
    const WyxTraceScope trace("StorLibCreate::executeCreate()");
    m_jbod ? executeJBOD() : executeLD();
}

// Converts the first of the drives.
void StorLibCreate::executeJBOD() {
    const WyxTraceScope trace("StorLibCreate::executeJBOD()");
    for (const _pdiskIdf& disk : m_drives) {
        const HardDrive* drive = objectAt<HardDrive>(disk);
        if (!drive) refuse(FSAIF_FAIL, "Could Not Obtain HardDrive");
        if (drive->getState() != driveReady) refuse(FSAIF_FAIL, "Chunk's Drive In Not In Ready State");
    }
    if (!m_limits.has(featJBODDriver)) WyxLogMsg(logInfo, "No Driver Support In Order To Create JBOD");
    if (m_drives.empty()) throw FSAIF_FAIL;
    if (std::ranges::count_if(m_adapter->getAllHardDrives(), &HardDrive::isJBOD) >= m_adapter->getMaxJBODs()) {
        WyxLogMsg(logInfo, "Can Not Create JBOD : JBOD Creation Has Reached Its Upper Limit");
        throw FSAIF_FAIL;
    }
    const _pdiskIdf disk = m_drives[0];
    const bool created = library().createJBOD(addressOf(disk)).getReturn() == retSuccess;
    WyxLogMsg(logInfo, "JBOD %s : ChannelID = %u, DeviceID = %u", created ? "Created Successfully" : "Creation Failed", disk.channel,
              disk.device);
    if (!created) throw FSAIF_FAIL;
}

void StorLibCreate::executeLD() {
    const WyxTraceScope trace("StorLibCreate::executeLD()");
    const std::uint32_t most = layout::getMaxDrivesPerRaidLevel(m_limits, m_request.level, m_request.legs);
    if (m_members > most)
        refuse(FSAIF_FAIL, "The requested RAID level cannot contain more than %u segments; you have selected %zu", most, m_members);
    const std::uint32_t limit = m_adapter->getMaxTopLevelLogicalDrives();
    const auto counts = [&](const LogicalDrive* drive) { return drive->getLogicalDriveID() < limit; };
    if (std::ranges::count_if(each<LogicalDrive>(m_adapter), counts) >= limit)
        refuse(FSAIF_FAIL, "Cannot create another LOGICAL_DRIVE. LOGICAL_DRIVE_CAPS limit has been reached");

    if (m_request.level == raidLevelRaidVolume)
        withLine("buildRaidVolumeSpec() failed !!", [&] { buildRaidVolumeSpec(); });
    else
        withLine("buildLogicalDriveSpec() failed !!", [&] { buildLogicalDriveSpec(); });
    if (library().createLogicalDrive(Addr(m_adapter->getAdapterID()), m_spec, true).getReturn() != retSuccess) throw FSAIF_FAIL;
}

void StorLibCreate::buildRaidVolumeSpec() {
    const WyxTraceScope trace("StorLibCreate::buildRaidVolumeSpec()");
    if (m_logicalDrives.size() < 2) refuse(FSAIF_FAIL, "Number of participant concrete pools < 2");
    m_spec.raidLevel = raidLevelRaidVolume;
    std::uint64_t blocks = 0;
    for (const std::uint32_t number : m_logicalDrives) {
        const LogicalDrive* drive = objectAt<LogicalDrive>(_vdiskIdf{m_adapter->getAdapterID(), number});
        if (!drive) refuse(FSAIF_FAIL, "Unable to get logical drive");
        if (drive->getHasPartition() == partitionYes) WyxLogMsg(logInfo, "Logical drive has partition");
        blocks += drive->getDataSpace();
        m_spec.chunks.emplace_back().setLogicalID(number);
    }
    if (!m_limits.has(feat64BitLBA) && blocks >> 32) refuse(FSAIF_FAIL, "Size too large !!");
    m_spec.setName((m_name.empty() ? buildLogicalDriveName() : m_name).c_str());
}

void StorLibCreate::run(layout::Step& step) {
    if (const int code = step(m_limits, m_policy, m_request, m_plan)) refuseLayout(code, m_plan);
}

void StorLibCreate::setSpannedArrays() {
    const WyxTraceScope trace("StorLibCreate::setSpannedArrays()");
    withLine("setSpannedArrays() returned false", [&] { run(layout::setSpannedArrays); });
}

// Where the legs cannot be spread over the enclosures, they stay as they are.
void StorLibCreate::configEnclRedundancy() {
    const WyxTraceScope trace("StorLibCreate::configEnclRedundancy()");
    const char* const reasons[] = {"Enclosure ID of this harddrive is either NDEF or > MAX_MEMERS i.e. 32",
                                   "This should not happen with out stack coruption",
                                   m_request.level == raidLevel10   ? "for RAID10 enclosureCount should have been equal to 2"
                                   : m_request.level == raidLevel50 ? "for RAID50 enclosureCount should have been greater than 2"
                                                                    : "for RAID60/60RS enclosureCount should have been greater than 3"};
    if (const int reason = layout::configEnclRedundancy(m_limits, m_policy, m_request, m_plan))
        WyxLogMsg(logError, "%s", reasons[reason - 1]);
}

void StorLibCreate::findChunkSpace() {
    const WyxTraceScope trace("StorLibCreate::findChunkSpace()");
    run(layout::findChunkSpace);
}

void StorLibCreate::buildLogicalDriveSpec() {
    const WyxTraceScope trace("StorLibCreate::buildLogicalDriveSpec()");
    m_request.drives = candidates(m_drives);
    const std::uint32_t blockSize = m_request.blockSize();
    m_request.blocks = blocksOf(m_bytes, blockSize);

    run(layout::checkDrives);
    run(layout::checkCount);
    if (hasLegs(m_request.level)) {
        setSpannedArrays();
        configEnclRedundancy();
    }
    withLine(hasLegs(m_request.level) ? "RAID 60/60RS : check_raid6_limits() failed, returned non-zero value"
                                      : "RAID 6/6RS : check_raid6_limits() failed, returned non-zero value",
             [&] { run(layout::checkStripeCycle); });
    run(layout::checkJbods);
    run(layout::calculateChunkSize);
    run(layout::alignChunkSizeWithStripeSize);
    findChunkSpace();

    m_spec =
        LogicalDriveSpec(m_request.level, EnumStripeSize(m_request.stripe), (m_name.empty() ? buildLogicalDriveName() : m_name).c_str());
    m_spec.blockSize = blockSize;
    m_spec.chunks = m_plan.chunks;
    if (m_request.drives[0]->jbod) {
        WyxLogMsg(logInfo, "Attention: Creating a simple volume on a JBOD disk while I/O is in progress may result in loss of data");
        return;
    }
    setCacheMode();
    if (m_request.level != raidLevelSimpleVolume) setInitMethod(); // such a volume has nothing to initialise
}

void StorLibCreate::setCacheMode() {
    const WyxTraceScope trace("StorLibCreate::setCacheMode()");
    const std::int32_t caches = m_limits.value(featCacheSupport);
    m_spec.readCacheSetting = m_spec.writeCacheSetting = caches <= 0 ? cacheNotSupported : caches == 1 ? cacheOff : cacheOn;
    m_spec.tesselPreferredSetting = caches > 0 && m_limits.value(featTesselSupport) == 1 ? tesselDisabled : tesselEnabled;
    m_spec.tesselWriteCachePreferredSetting = tesselWriteCacheDisabled;
    m_spec.tesselWriteCachePolicySetting = tesselPolicyDefault;
}

void StorLibCreate::setInitMethod() {
    const WyxTraceScope trace("StorLibCreate::setInitMethod()");
    const EnumRaidLevel level = m_request.level;
    if (level == raidLevel0) {
        m_spec.initMethod = initNone;
        return;
    }
    const bool mirrored = level == raidLevel1 || level == raidLevel1E || level == raidLevel10;
    if (m_limits.has(featQuickInit) || (mirrored && m_limits.has(featFastInit))) m_spec.initMethod = initQuick;
    if (!m_limits.has(featQuickInit)) WyxLogMsg(logInfo, "Invalid Initialization Method, option ignored");
}

// With the first number that no logical drive has.
string StorLibCreate::buildLogicalDriveName() const {
    const WyxTraceScope trace("StorLibCreate::buildLogicalDriveName()");
    std::set<std::uint32_t> taken;
    for (const LogicalDrive* drive : each<LogicalDrive>(m_adapter)) taken.insert(drive->getLogicalDriveID());
    std::uint32_t number = 0;
    while (taken.contains(number)) ++number;
    return "Logical Device " + std::to_string(number);
}

std::uint32_t StorLibCreate::getBlockSize(std::uint16_t controller, std::uint32_t channel, std::uint32_t device) {
    const WyxTraceScope trace("StorLibCreate::getBlockSize()");
    if (const HardDrive* drive = objectAt<HardDrive>(_pdiskIdf{controller, channel, device})) return drive->getBlockSize();
    WyxLogMsg(logError, "Invalid Disk");
    return 0;
}
