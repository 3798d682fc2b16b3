// Extents: the pieces of a drive that logical drives use, and what is free between them.
#include "CIM_Providers/cache/ChunkView.h"

#include <string>

#include "CIM_Providers/cache/CallLibrary.h"
#include "CIM_Providers/cache/View.h"
#include "CIM_Providers/os/WYXLog.h"
#include "RaidLib/Snapshots.h"
#include "RaidModel/Interface/Chunk.h"
#include "RaidModel/Interface/HardDrive.h"
#include "RaidModel/Interface/LogicalDrive.h"
#include "storlib/util/Blocks.h"
#include "storlib/util/LogicalDriveSpec.h"

using std::string;

namespace {

using Extents = std::vector<qor::cim::fwf::CIMInstance>;

// Turns the chunks and the free space of a drive into extent instances, and such instances back
// into chunk specifications. Both readers find their object in the present snapshot and build
// their extents with addChunkDetails, so a hard drive and a logical drive show the same
// properties. They run inside listed, which turns anything thrown into a result code; extents
// appended before that stay in the caller's list. The way back depends on the names and units
// written here: addresses in bytes, the size in blocks.
rirCIMInstanceWrapper addChunkDetails(const _pdiskIdf& disk, std::uint32_t blockSize, const LogicalDrive* consumer, u64 start, u64 count,
                                      EnumChunkType type, const Chunk* chunk) {
    const u64 block = blockSizeOr512(blockSize);
    rirCIMInstanceWrapper v;
    // The disk's text has to come first, as fsautGetChunkSpecFromCimInst parses the disk from the
    // start of this key. The byte address behind it keeps the extents of one disk apart.
    addDeviceKeys(v, "", disk.controller, "QOR_StorageExtent", disk.text() + "_" + std::to_string(start * block), Key::object);
    v.add<u64>("StartAddress", start * block);
    // The end is exclusive: start 2048 and count 100 with blocks of 512 bytes give 1048576 and
    // 1099776, which is where the next extent may start.
    v.add<u64>("EndAddress", (start + count) * block);
    if (consumer) v.add<std::vector<string>>("PoolId", {_vdiskIdf{disk.controller, consumer->getLogicalDriveID()}.text()});
    v.add<u64>("NumberOfBlocks", count);
    v.add<u64>("BlockSize", block);
    // Free space comes without a chunk: it counts as present, in group 0, with position and size
    // in the group unset.
    v.add<u16>("ChunkState", chunk ? chunk->getChunkState() : chunkPresent);
    v.add<u16>("ChunkType", type);
    v.add<bool>("IsReserverd", false);
    v.add<u16>("Group", chunk ? chunk->getGroup() : 0);
    v.add<u16>("GroupNum", chunk ? chunk->getGroupPosition() : kUnset);
    v.add<u16>("GroupSize", chunk ? chunk->getGroupSize() : kUnset);
    return v;
}

template <class List>
_FSAIF_Return listed(List list) {
    try {
        return list();
    } catch (...) {
        WyxLogMsg(logError, "Failed to get HCunks");
        return FSAIF_ADAP_OPEN_FAILED;
    }
}

} // namespace

_FSAIF_Return RirIfExGetChunkDetails(const _pdiskIdf& disk, Extents& extents) {
    return listed([&] {
        const auto* drive = objectAt<HardDrive>(disk);
        if (!drive) return FSAIF_INVALID_OBJECT_REF;
        // A failed drive is refused before anything is appended, so the caller's list stays as it
        // was.
        if (drive->getState() == driveFailed) return FSAIF_INVALID_PARAM;
        for (const Chunk* chunk : drive->chunks)
            extents.push_back(addChunkDetails(disk, drive->getBlockSize(), chunk->getConsumer(), chunk->getStartSector(),
                                              chunk->getNumSector(), chunk->getChunkType(), chunk));
        if (!showsUse(*drive)) return FSAIF_SUCCESS;
        // A free piece of size 0 would get the same key as the extent that starts at its address,
        // so it is left out.
        for (const FreeSpace& free : drive->getFreeSpace().extents)
            if (free.numSectors != 0)
                extents.push_back(
                    addChunkDetails(disk, drive->getBlockSize(), nullptr, free.startSector, free.numSectors, chunkFree, nullptr));
        return FSAIF_SUCCESS;
    });
}

_FSAIF_Return RirIfExGetChunkDetails(const _vdiskIdf& id, Extents& extents) {
    return listed([&] {
        const auto* drive = objectAt<LogicalDrive>(id);
        if (!drive) return FSAIF_INVALID_OBJECT_REF;
        for (const Chunk* chunk : drive->enumerateChunks()) {
            const HardDrive* provider = chunk->getProviderHardDrive();
            // A chunk may have no hard drive behind it. It is still listed, with unset disk
            // numbers in its key and the block size of the logical drive.
            const _pdiskIdf disk = provider ? idOf(*provider) : _pdiskIdf{kUnset, kUnset, kUnset};
            extents.push_back(addChunkDetails(disk, provider ? provider->getBlockSize() : drive->getBlockSize(), drive,
                                              chunk->getStartSector(), chunk->getNumSector(), chunk->getChunkType(), chunk));
        }
        return FSAIF_SUCCESS;
    });
}

_FSAIF_Return fsautGetChunkSpecFromCimInst(const Extents& extents, std::vector<ChunkSpec>& specs) {
    for (const qor::cim::fwf::CIMInstance& extent : extents) {
        const auto text = [&](const char* name) {
            const auto* found = extent.getPropertyByName(name);
            return found ? found->text() : "";
        };
        // The type of the fallback also chooses the type that is read, so u16{0} reads a u16. A
        // missing property and one without such a value both give the fallback.
        const auto number = [&]<class T>(const char* name, T absent) {
            const auto* found = extent.getPropertyByName(name);
            return found ? found->first<T>().value_or(absent) : absent;
        };
        const auto disk = _pdiskIdf::parseStart(text("DeviceID"));
        const u64 count = number("NumberOfBlocks", u64{0});
        if (!disk || count == 0) continue;
        // The start goes back from bytes to blocks, while the count is in blocks already: 1048576
        // with a block size of 512 is block 2048.
        ChunkSpec spec(disk->channel, disk->device,
                       bytesToBlocks(number("StartAddress", u64{0}), static_cast<std::uint32_t>(number("BlockSize", u64{0}))), count,
                       number("Group", u16{0}), EnumChunkType(number("ChunkType", u16{0})));
        // Free extents were written without a PoolId, so they get no logical drive number here.
        if (const auto pool = _vdiskIdf::parse(text("PoolId"))) {
            spec.setLogicalID(pool->drive);
            spec.setChannelID(disk->channel);
            spec.setDeviceID(disk->device);
        }
        specs.push_back(spec);
    }
    // This is success even if every extent was passed over; whether anything was taken shows only
    // in specs.
    return FSAIF_SUCCESS;
}
