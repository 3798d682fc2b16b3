// Whether the change is possible and how the drive lies afterwards says the layout engine; here are the request and its refusals.
#include "CIM_Providers/methods/StorLibModify.h"

#include <strings.h>

#include <algorithm>

#include "CIM_Providers/cache/CallLibrary.h"
#include "CIM_Providers/methods/Planning.h"
#include "RaidModel/Implementation/Qor/QorLayout.h"
#include "RaidModel/Interface/Adapter.h"
#include "RaidModel/Interface/HardDrive.h"
#include "RaidModel/Interface/LogicalDrive.h"
#include "storlib/util/Blocks.h"
#include "storlib/util/Progress.h"

using std::string;

namespace {

constexpr std::int32_t stripeKiB = 256; // of every changed drive
constexpr const char* wrongCount = "Invalid number of drives for the requested target RAID level";

EnumRaidLevel getRAIDLevelEnum(const string& name) {
    const WyxTraceScope trace("StorLibModify::getRAIDLevelEnum()");
    const auto known = std::ranges::find_if(raidLevelNames, [&](const char* one) { return strcasecmp(one, name.c_str()) == 0; });
    return known == std::end(raidLevelNames) ? raidLevelUnset : EnumRaidLevel(known - raidLevelNames);
}

// Simple, spanned and RAID volumes are taken unasked.
bool isKnown(const layout::Limits& limits, EnumRaidLevel level) {
    return (level >= raidLevelSpannedVolume && level <= raidLevelSimpleVolume) || layout::isValidRAIDLevel(limits, level) != 0;
}

} // namespace

void StorLibModify::loadArguments(std::uint32_t controller, std::uint32_t drive, std::uint64_t bytes, const string& level,
                                  const std::vector<qor::cim::fwf::CIMInstance>& extents) {
    const WyxTraceScope trace("StorLibModify::loadArguments()");
    m_current.emplace(_vdiskIdf{controller, drive});
    m_adapter = &plannedController(controller);
    m_limits = limitsOf(*m_adapter);
    if (m_limits.value(featDefaultLDTaskPriority) == 1) m_priority = m_adapter->getDefaultLDTaskPriority();
    m_drive = objectAt<LogicalDrive>(_vdiskIdf{controller, drive});
    if (!m_drive) refuse(FSAIF_FAIL, "Failed To Obtain Source Logical Drive/Pool");
    if (const std::int32_t least = m_adapter->getMinStripeSize(); least > stripeKiB)
        refuse(FSAIF_FAIL, "This controller supports a minimum stripe size of %d", least);
    if (const std::int32_t most = m_adapter->getMaxStripeSize(); most < stripeKiB)
        refuse(FSAIF_FAIL, "This controller supports a maximum stripe size of %d", most);

    m_source = sourceOf(*m_drive);
    m_target.change = true;
    m_target.stripe = stripeKiB;
    m_target.level = getRAIDLevelEnum(level);
    if (m_target.level == raidLevel6 && m_limits.value(featRaid6RS) == 1) m_target.level = raidLevel6RS;
    if (m_target.level == raidLevel60 && m_limits.value(featRaid60RS) == 1) m_target.level = raidLevel60RS;
    if (!isKnown(m_limits, m_target.level)) refuse(FSAIF_FAIL, "The requested target RAID Level is not a supported MIGRATION target");
    m_target.blocks = blocksOf(bytes, m_drive->getBlockSize());
    if (m_target.blocks && megabytes(m_target.blocks) == megabytes(m_source.blocks)) m_target.blocks = m_source.blocks;

    std::vector<_pdiskIdf> members = drivesOf(extents, *m_current);
    for (const layout::Drive& own : m_source.drives) {
        const _pdiskIdf disk = {controller, own.channel, own.device};
        if (std::ranges::find(members, disk) == members.end()) members.push_back(disk);
    }
    m_target.drives = candidates(members, m_drive);
}

void StorLibModify::executeModify() {
    const WyxTraceScope trace("StorLibModify::executeModify()");
    checkSource();
    checkChange();
    LogicalDriveSpec spec;
    withLine("buildChunkSpecResult != 0", [&] { spec = buildSpec(); });
    const Addr address = addressOf(_vdiskIdf{m_adapter->getAdapterID(), m_drive->getLogicalDriveID()});
    if (library().modifyLogicalDrive(address, spec).getReturn() != retSuccess) refuse(FSAIF_FAIL, "storlib->modifyLogicalDrive() failed");
}

std::uint32_t StorLibModify::megabytes(std::uint64_t blocks) const {
    return static_cast<std::uint32_t>(blocksToMegabytes(blocks, m_drive->getBlockSize()));
}

void StorLibModify::refuseSize() const {
    refuse(FSAIF_FAIL, "The target LOGICAL_DRIVE must be at least as large as the source (%u MB)", megabytes(m_source.blocks));
}

void StorLibModify::checkSource() {
    if (m_drive->getState() != logicalOptimal || m_drive->getSubState() == subStateImpacted)
        refuse(FSAIF_FAIL, "The source LOGICAL_DRIVE must be in an OKAY state");
    if (m_drive->getBadBlockCount()) refuse(FSAIF_FAIL, "The source LOGICAL_DRIVE must not have DEFUNCT stripes");
    if (anyMorphingComponents()) {
        WyxLogMsg(logError, "Chunk in ldspec is morphing");
        refuse(FSAIF_FAIL, "A selected source or target physical LOGICAL_DRIVE_SHORT is part of a current MIGRATION");
    }
    Progress task;
    if (m_drive->getProgress(task).getReturn() != retSuccess) refuse(FSAIF_FAIL, "Failed to read the tasks of the source LOGICAL_DRIVE");
    if (task.getType() != taskNone) refuse(FSAIF_FAIL, "There is a task running on the LOGICAL_DRIVE. Cannot alter the configuration");
    if (m_target.blocks && m_target.blocks < m_source.blocks) refuseSize();
    if (!isKnown(m_limits, m_source.level)) refuse(FSAIF_FAIL, "The requested source RAID Level is not a supported MIGRATION source");
    const auto mixed = [&](const auto& drive) { return drive && drive->interfaceType != m_source.drives.front().interfaceType; };
    if (!m_limits.has(featMixedArrays) && !m_source.drives.empty() && std::ranges::any_of(m_target.drives, mixed))
        refuse(FSAIF_FAIL, "Cannot mix physical LOGICAL_DRIVE_SHORT interface types (SAS, SATA) within a LOGICAL_DRIVE");
}

bool StorLibModify::anyMorphingComponents() const {
    const WyxTraceScope trace("StorLibModify::anyMorphingComponents()");
    return ::anyMorphingComponents(*m_adapter, m_source, m_target);
}

void StorLibModify::checkChange() const {
    layout::Request wanted = m_target;
    wanted.stripe = m_source.stripe; // nobody can ask for another one
    if (!wanted.blocks) wanted.blocks = m_source.blocks;
    if (const std::string feature = layout::getRLMFeature(m_source.level, m_target.level); !feature.empty()) {
        const std::int32_t value = m_limits.value(featureNamed(feature));
        if (value == -1) WyxLogMsg(logInfo, "The requested feature is not enabled on this controller");
        if (value < -1 || value > 1) WyxLogMsg(logInfo, "Unknown Feature value");
    }
    const layout::Change change = layout::changeOf(m_limits, m_source, wanted);
    const bool stripeAlone = change.kind == layout::Kind::Stripe;
    switch (change.refusal) {
        case layout::Refusal::None:
            return;
        case layout::Refusal::Unsupported:
            refuse(FSAIF_FAIL, "The requested MIGRATION is not supported");
        case layout::Refusal::NoChange:
            refuse(FSAIF_FAIL, "The requested MIGRATION does not define any changes");
        case layout::Refusal::Members:
            WyxLogMsg(logError, "The requested modification does not support change of LOGICAL_DRIVE members");
            break;
        case layout::Refusal::Size:
            WyxLogMsg(logError, "The requested modification does not support change of LOGICAL_DRIVE size");
            WyxLogMsg(logError, "The target LOGICAL_DRIVE must be %u MB", static_cast<std::uint32_t>(change.first));
            break;
    }
    if (stripeAlone) WyxLogMsg(logError, "Only stripe size changes are allowed");
    throw FSAIF_FAIL;
}

LogicalDriveSpec StorLibModify::buildSpec() const {
    const WyxTraceScope trace("StorLibModify::buildLogicalDriveChunkSpec()");
    const std::uint32_t least = layout::getMinChunksAllowed(m_limits, m_source, m_target);
    if (m_target.drives.size() < least) {
        WyxLogMsg(logError, "%s", wrongCount);
        refuse(FSAIF_FAIL, "specified (%zu): required (%u)", m_target.drives.size(), least);
    }
    layout::Policy policy;
    policy.leastMegabytes = 0;
    layout::Plan plan;
    const int code = layout::planChange(m_limits, policy, m_source, m_target, plan);
    const std::uint32_t segment = megabytes(plan.unaligned);
    WyxLogMsg(logInfo, "size = %u MB, segment size = %u MB, segment size*drives = %u MB", megabytes(m_target.blocks), segment,
              megabytes(plan.unaligned * m_target.drives.size()));
    WyxLogMsg(logInfo, "aligned segment size = %u MB", megabytes(plan.segment));
    if (code == layout::kTargetTooSmall) refuseSize();
    if (code == layout::kWrongDriveCount) refuse(FSAIF_FAIL, "%s", wrongCount);
    if (code == layout::kNoSpace && m_source.level == raidLevelSimpleVolume && m_target.level == raidLevel1)
        refuse(FSAIF_FAIL, "Not Enough Space");
    if (code) refuseLayout(code, plan);

    LogicalDriveSpec spec(m_target.level, EnumStripeSize(stripeKiB), m_drive->getName());
    spec.blockSize = m_drive->getBlockSize();
    spec.taskPriority = m_priority;
    spec.readCacheSetting = m_drive->getReadCacheMode();
    spec.writeCacheSetting = m_drive->getWriteCacheMode();
    if (m_limits.has(featTesselSupport)) spec.tesselPreferredSetting = m_drive->getTesselPreferredSetting();
    spec.chunks = plan.chunks;
    return spec;
}
