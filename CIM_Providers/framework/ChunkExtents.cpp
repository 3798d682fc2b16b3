// Reading the chunks of drives and logical drives.
#include "CIM_Providers/framework/ChunkExtents.h"

#include <mutex>
#include <set>

#include "CIM_Providers/cache/CallLibrary.h"
#include "CIM_Providers/cache/ChunkView.h"
#include "CIM_Providers/cache/QorCacheManager.h"
#include "CIM_Providers/framework/BuiltPlugin.h"
#include "CIM_Providers/monitor/StorlibGuard.h"
#include "CIM_Providers/values/CommonFunctions.h"
#include "RaidModel/Implementation/Qor/QorLayout.h"
#include "RaidModel/Interface/HardDrive.h"

namespace qor::cim::fwf {

namespace {

// The drive is found through the start of the chunk's DeviceID. Null comes back when the property
// is missing or its start does not parse, so callers have to test for it.
const HardDrive* diskOf(const CIMInstance& chunk) {
    const auto disk = _pdiskIdf::parseStart(Raw(chunk).text("DeviceID").value_or(""));
    return disk ? objectAt<HardDrive>(*disk) : nullptr;
}

// A drive that cannot be found counts as not sound, just like a failed one.
bool isSound(const HardDrive* drive) { return drive && drive->getState() != driveFailed; }

// Whether the layout would take the drive of this extent, at least for a simple volume.
bool canBeBuiltOn(const CIMInstance& chunk) {
    const HardDrive* drive = diskOf(chunk);
    if (!drive) return false;
    // The plan is needed only as a place for the layout to write to; just the error code is used.
    layout::Plan plan;
    return layout::plan(limitsOf(*drive->getAdapter()), {}, {.level = raidLevelSimpleVolume, .drives = {driveOf(*drive)}}, plan) ==
           layout::kNoError;
}

// The bits are alternatives: a chunk is taken when it is of at least one kind that was asked for.
// For example, freeChunks with groupChunks is 1 + 4 = 5 and takes both the free ones and the
// members. everyChunk is compared as a whole value and also lets through chunks that fit none of
// the kinds.
bool isSelected(const CIMInstance& chunk, std::uint8_t selection) {
    // Either may be missing. An optional without a value equals no chunk type and not noGroup
    // either, but it would also count as different from noGroup, which is why the test for members
    // first asks whether there is a group.
    const auto group = Raw(chunk).u16("GroupNum"), type = Raw(chunk).u16("ChunkType");
    return selection == everyChunk || (selection & freeChunks && type == chunkFree && canBeBuiltOn(chunk)) ||
           (selection & metadataChunks && type == chunkMetadata) || (selection & groupChunks && group && *group != noGroup) ||
           (selection & globalSpares && type == chunkSpare && !chunk.getPropertyByName("PoolId")) ||
           (selection & dedicatedSpares && type == chunkSpare && group == noGroup && isSound(diskOf(chunk)));
}

template <class Identifier>
Instances chunksOf(const std::optional<Identifier>& owner, std::uint8_t selection) {
    // Held for the filter as well as for the read, because the filter looks at drive objects.
    const std::scoped_lock guard(storlibGuard);
    Instances chunks;
    if (!owner || RirIfExGetChunkDetails(*owner, chunks) != FSAIF_SUCCESS) {
        WyxLogMsg(logDebug, "GetPartition failed to get Concrete Extent");
        return {}; // a part of the list could pass for the whole
    }
    std::erase_if(chunks, [&](const CIMInstance& chunk) { return !isSelected(chunk, selection); });
    return chunks;
}

template <class Identifier>
void addChunks(_eQORObjectType type, const char* key, const CIMObjectPath& path, std::uint8_t selection, Instances& out) {
    Paths owners = {path};
    // A path with keys is its own single owner. Without keys, every view of this type in the cache
    // becomes an owner.
    if (path.keys().empty()) {
        owners.clear();
        for (const auto& view : QorCacheManager::getInstance(true).instances(type)) owners.push_back(view->getPath());
    }
    for (const CIMObjectPath& owner : owners) {
        // chunksOf takes the guard anew for each owner, so it is not held over the whole list. An
        // owner that cannot be read adds nothing, and the others still count.
        for (CIMInstance& chunk : chunksOf(Identifier::parse(owner.getKey(key).value_or("")), selection)) {
            chunk.setPath({path.getHostName(), path.getNameSpace(), "QOR_ConcreteStorageExtent"});
            out.push_back(std::move(chunk));
        }
    }
}

} // namespace

void GetPDChunks(const CIMObjectPath& path, std::uint8_t selection, Instances& out) {
    // The three belong together: the key is the one of this view type, and its text is parsed by
    // this identifier.
    addChunks<_pdiskIdf>(QOR_PHYSICAL_DEVICE, "DDDeviceID", path, selection, out);
}

void GetVDChunks(const CIMObjectPath& path, std::uint8_t selection, Instances& out) {
    // Gathered apart from out, so that the second test sees only the chunks of this call and not
    // what the caller already had.
    Instances chunks;
    addChunks<_vdiskIdf>(QOR_STORAGE_POOL, "SPInstanceID", path, selection, chunks);
    // Chunks that are no members pass at once. A member must also be found, under the same
    // DeviceID and again as a member, among the chunks of its own drive, which drops members on
    // missing drives. This costs one more read of a drive for each member.
    for (CIMInstance& chunk : chunks)
        if (!isSelected(chunk, groupChunks) || chunkWithId(Raw(chunk).text("DeviceID").value_or(""), groupChunks))
            out.push_back(std::move(chunk));
}

// The id begins with that of its drive, so only the chunks of this one drive are read. The whole
// id must match and the chunk must be of a selected kind: a free chunk asked for with groupChunks
// gives nothing.
std::optional<CIMInstance> chunkWithId(const std::string& id, std::uint8_t selection) {
    for (CIMInstance& chunk : chunksOf(_pdiskIdf::parseStart(id), selection))
        if (Raw(chunk).text("DeviceID") == id) return std::move(chunk);
    return std::nullopt;
}

std::uint32_t buildChunkSpec(LogicalDriveSpec& spec, const std::vector<CIMInstance>& chunks, std::uint32_t& drives) {
    const WyxTraceScope trace("CommonFunctions::buildChunkSpec()");
    std::set<std::pair<std::int32_t, std::int32_t>> distinct;
    for (const CIMInstance& chunk : chunks) {
        const CIMProperty* id = chunk.getPropertyByName("DeviceID");
        if (!id) {
            WyxLogMsg(logError, "Could Not Obtain DeviceID of Chunk");
            return 3;
        }
        const std::int32_t channel = CommonFunctions::str2int(CommonFunctions::getStringAtPosition(id->text(), 2, '_'));
        const std::int32_t device = CommonFunctions::str2int(CommonFunctions::getStringAtPosition(id->text(), 3, '_'));
        ChunkSpec segment;
        segment.setChannelID(channel);
        segment.setDeviceID(device);
        spec.chunks.push_back(segment);
        distinct.emplace(channel, device);
    }
    drives = static_cast<std::uint32_t>(distinct.size());
    return 0;
}

std::int32_t GetVdID(const CIMObjectPath& path) {
    const auto chunk = chunkWithId(path.getKey("InstanceID").value_or(""), everyChunk);
    const auto pool = chunk ? Raw(*chunk).text("PoolId") : std::nullopt;
    return pool ? CommonFunctions::str2int(CommonFunctions::getStringAt(*pool, 2)) : 0;
}

} // namespace qor::cim::fwf
