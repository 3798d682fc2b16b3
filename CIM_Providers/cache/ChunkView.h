// Extents: the pieces of a drive that logical drives use, and what is free between them.
#pragma once

#include <vector>

#include "CIM_Providers/values/Names.h"

class ChunkSpec;

// The extents of a hard drive (its chunks, then its free space) or of a logical drive, appended. Under the storage library's guard.
_FSAIF_Return RirIfExGetChunkDetails(const _pdiskIdf& disk, std::vector<qor::cim::fwf::CIMInstance>& extents);
_FSAIF_Return RirIfExGetChunkDetails(const _vdiskIdf& drive, std::vector<qor::cim::fwf::CIMInstance>& extents);
// Such extents as segments of a new logical drive, appended; extents without a drive or a size are left out. Nothing calls it.
_FSAIF_Return fsautGetChunkSpecFromCimInst(const std::vector<qor::cim::fwf::CIMInstance>& extents, std::vector<ChunkSpec>& specs);
