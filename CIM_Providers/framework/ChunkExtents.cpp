// Chunks, the pieces into which a controller divides its drives, as CIM extents.
#include <cstdlib>
#include <set>

#include "CIM_Providers/cache/QorCacheManager.h"
#include "CIM_Providers/cache/QorRIRInterface.h"
#include "CIM_Providers/os/Wyx.h"
#include "CIM_Providers/values/CommonFunctions.h"

namespace qor::cim::fwf {

namespace {

// Where the chunks come from: the drives, or the logical drives.
struct Source {
    const char* routine;
    _eQORObjectType type;
};
constexpr Source drives = {"GetPartition", QOR_PHYSICAL_DEVICE}, logicalDrives = {"GetVDPartition", QOR_STORAGE_POOL};

// The bit of the selection that takes this chunk; 0: none does.
std::uint8_t takenBy(const CIMInstance& chunk, std::uint8_t selection) {
    if (selection == everyChunk) return everyChunk;
    const auto number = [&](const char* name) {
        const CIMProperty* found = chunk.getPropertyByName(name);
        return found ? found->first<std::uint16_t>() : std::nullopt;
    };
    const auto group = number("GroupNum"), type = number("ChunkType");
    const bool bits[] = {type == chunkFree, type == chunkMetadata, group && *group != noGroup,
                         type == chunkSpare && !chunk.getPropertyByName("PoolId"), type == chunkSpare && group == noGroup};
    for (int bit = 0; bit < 5; ++bit)
        if (bits[bit] && (selection >> bit & 1)) return static_cast<std::uint8_t>(1 << bit);
    return 0;
}

void addChunksOf(const Source& source, const CIMObjectPath& path, std::vector<CIMInstance>& chunks) {
    CIMMethodParam out;
    if (QorRIRInterface::getInstance().execute(path, source.routine, {}, out) != 0)
        return void(WyxLogMsg(4, "%s failed to get Concrete Extent", source.routine));
    const CIMProperty* list = out.getArgumentByName("Partition");
    if (!list) return void(WyxLogMsg(4, "No valid data for Partition argument"));
    const std::vector<CIMInstance> found = list->getInstanceValue().values;
    chunks.insert(chunks.end(), found.begin(), found.end());
}

void getChunks(const Source& source, const CIMObjectPath& path, std::uint8_t selection, std::vector<CIMInstance>& out) {
    std::vector<CIMInstance> chunks;
    if (!path.keys().empty()) {
        addChunksOf(source, path, chunks);
    } else {
        const CIMObjectPath extents(path.getHostName(), path.getNameSpace(), "QOR_ConcreteStorageExtent");
        for (const auto& owner : QorCacheManager::getInstance(true).instances(source.type))
            if (!owner->keys().empty()) addChunksOf(source, owner->getPath(), chunks);
        for (CIMInstance& chunk : chunks) chunk.setPath(extents);
    }
    if (chunks.empty()) WyxLogMsg(4, "No chunk instances found");
    for (CIMInstance& chunk : chunks) {
        const std::uint8_t bit = takenBy(chunk, selection);
        if (bit == 0) continue;
        if (source.type == QOR_STORAGE_POOL && bit == groupChunks) chunk.setClassName("QOR_ConcreteStorageExtent");
        out.push_back(std::move(chunk));
    }
}

} // namespace

void CommonFunctions::GetPDChunks(const CIMObjectPath& path, std::uint8_t chunkSelection, std::vector<CIMInstance>& out) {
    getChunks(drives, path, chunkSelection, out);
}

void CommonFunctions::GetVDChunks(const CIMObjectPath& path, std::uint8_t chunkSelection, std::vector<CIMInstance>& out) {
    getChunks(logicalDrives, path, chunkSelection, out);
}

std::uint32_t CommonFunctions::buildChunkSpec(LogicalDriveSpec& spec, const std::vector<CIMInstance>& chunks, std::uint32_t& drives) {
    const WyxTraceScope trace("CommonFunctions::buildChunkSpec()", "Entering", "Exiting");
    std::set<std::pair<std::int32_t, std::int32_t>> distinct;
    for (const CIMInstance& chunk : chunks) {
        const CIMProperty* id = chunk.getPropertyByName("DeviceID");
        if (!id) {
            WyxLogMsg(2, "Could Not Obtain DeviceID of Chunk");
            return 3;
        }
        const std::int32_t channel = str2int(getStringAtPosition(id->text(), 2, '_'));
        const std::int32_t device = str2int(getStringAtPosition(id->text(), 3, '_'));
        ChunkSpec segment;
        segment.setChannelID(channel);
        segment.setDeviceID(device);
        spec.chunks.push_back(segment);
        distinct.emplace(channel, device);
    }
    drives = static_cast<std::uint32_t>(distinct.size());
    return 0;
}

// The extent's own identifier names the drive in its first three fields.
std::int32_t CommonFunctions::GetVdID(const CIMObjectPath& path) {
    const std::string id = path.getKey("InstanceID").text();
    std::vector<std::string> fields;
    parseTokensWithDelimiter(id, fields, '_');
    fields.resize(3);
    const std::string drive = fields[0] + "_" + fields[1] + "_" + fields[2];
    std::vector<CIMInstance> chunks;
    GetPDChunks({path.getHostName(), path.getNameSpace(), "QOR_DiskDriveView", {property<std::string>("DDDeviceID", drive, true)}},
                everyChunk, chunks);
    std::int32_t found = 0;
    for (const CIMInstance& chunk : chunks) {
        const CIMProperty *own = chunk.getPropertyByName("DeviceID"), *pool = chunk.getPropertyByName("PoolId");
        if (own && pool && own->text() == id) found = str2int(getStringAt(pool->text(), 2));
    }
    return found;
}

} // namespace qor::cim::fwf
