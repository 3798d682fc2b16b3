// Chunks, the pieces into which a controller divides its drives, as CIM extents.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "CIM_Providers/values/CIMTypes.h"
#include "storlib/util/LogicalDriveSpec.h"

namespace qor::cim::fwf {

inline constexpr std::uint16_t noGroup = 0xffff; // the GroupNum of an extent that is no member of a logical drive

// Extents to select; bits.
enum ChunkSelection : std::uint8_t {
    noChunks = 0,
    freeChunks = 1, // where logical drives can be built: not on spares, for example
    metadataChunks = 2,
    groupChunks = 4, // members of a logical drive
    globalSpares = 8,
    dedicatedSpares = 16,
    everyChunk = 0xff
};

// Of the drive or logical drive whose view has the keys of this path, or of all when it has none; appended. One that has gone, or that
// cannot be read, has none, and a logical drive has no members on drives that are missing.
void GetPDChunks(const CIMObjectPath& path, std::uint8_t selection, std::vector<CIMInstance>& out);
void GetVDChunks(const CIMObjectPath& path, std::uint8_t selection, std::vector<CIMInstance>& out);
std::optional<CIMInstance> chunkWithId(const std::string& id, std::uint8_t selection);

// Nothing calls these.
std::uint32_t buildChunkSpec(LogicalDriveSpec& spec, const std::vector<CIMInstance>& chunks, std::uint32_t& drives);
std::int32_t GetVdID(const CIMObjectPath& path); // the logical drive that this extent belongs to

} // namespace qor::cim::fwf
