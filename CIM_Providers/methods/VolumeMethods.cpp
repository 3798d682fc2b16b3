// Methods that create, change, delete, check and find logical drives.
#include <algorithm>
#include <cinttypes>
#include <cstdio>
#include <string>

#include "CIM_Providers/methods/Call.h"
#include "CIM_Providers/methods/Operations.h"
#include "CIM_Providers/methods/StorLibCreate.h"
#include "RaidModel/Interface/HardDrive.h"
#include "RaidModel/Interface/LogicalDrive.h"
#include "storlib/os/rir_status.h"
#include "storlib/util/Blocks.h"

using std::string;
using u16 = std::uint16_t;
using u32 = std::uint32_t;
using u64 = std::uint64_t;

namespace {

constexpr const char* noPriority = "No valid data for Task Priority";

// "channel,type,device,group,logical drive,blocks,start"; without the last field the start equals the number of blocks.
ChunkSpec parseChunk(const string& text) {
    long long channel, type, device, group, drive;
    int end = -1;
    u64 blocks, start;
    if (std::sscanf(text.c_str(), "%lld,%lld,%lld,%lld,%lld,%" SCNu64 "%n", &channel, &type, &device, &group, &drive, &blocks, &end) < 6)
        throw FSAIF_INVALID_PARAM;
    for (const long long number : {channel, type, device, group, drive}) // cut to 32 bits it would be another
        if (number != int(number) && number != u32(number)) throw FSAIF_INVALID_PARAM;
    if (text[end] != ',')
        start = blocks;
    else if (std::sscanf(text.c_str() + end, ",%" SCNu64, &start) != 1)
        throw FSAIF_INVALID_PARAM;
    ChunkSpec chunk(channel, device, start, blocks, group, EnumChunkType(type));
    chunk.setLogicalID(drive); // which unsets the next two
    chunk.setChannelID(channel);
    chunk.setDeviceID(device);
    return chunk;
}

// The block size is that of the last drive that answers.
void readChunks(const Call& call, u16 controller, LogicalDriveSpec& spec, bool logged) {
    const std::vector<string> texts = call.all<string>("InChunkSpec", "No valid data for Chunk Spec");
    spec.blockSize = smallBlock;
    for (std::size_t i = 0; i < texts.size(); ++i) {
        const ChunkSpec chunk = parseChunk(texts[i]);
        const u32 blockSize = StorLibCreate::getBlockSize(controller, chunk.getChannelID(), chunk.getDeviceID());
        if (logged) {
            WyxLogMsg(logDebug, "[ORVA-NEW-CHUNK(%zu)] GUI CHUNK COMPLETE STRING = %s", i, texts[i].c_str());
            WyxLogMsg(logDebug, "[ORVA-NEW-CHUNK(%zu)] ChannelID = %u", i, chunk.getChannelID());
            WyxLogMsg(logDebug, "[ORVA-NEW-CHUNK(%zu)] DeviceID = %u", i, chunk.getDeviceID());
            WyxLogMsg(logDebug, "[ORVA-NEW-CHUNK(%zu)] StartBlockStr.c_str() = %" PRIu64, i, chunk.getStartBlock());
            WyxLogMsg(logDebug, "[ORVA-NEW-CHUNK(%zu)] NumBlocksStr.c_str() = %" PRIu64, i, chunk.getNumBlocks());
            WyxLogMsg(logDebug, "[ORVA-NEW-CHUNK(%zu)] StartBlock = %" PRIu64, i, chunk.getStartBlock());
            WyxLogMsg(logDebug, "[ORVA-NEW-CHUNK(%zu)] NumBlocks = %" PRIu64, i, chunk.getNumBlocks());
            WyxLogMsg(logDebug, "[LDSPEC] BlockSize = %u", blockSize);
        }
        if (blockSize) spec.blockSize = blockSize;
        spec.addChunk(chunk);
    }
}

// Each segment names a drive and a logical drive. A RAID volume is made of logical drives, everything else of drives.
void chooseMembers(LogicalDriveSpec& spec) {
    for (ChunkSpec& chunk : spec.chunks) {
        if (spec.raidLevel == raidLevelRaidVolume)
            chunk.setLogicalID(chunk.getLogicalDriveID());
        else
            chunk.setHardDriveID(chunk.getChannelID(), chunk.getDeviceID());
    }
}

// What the client knows them as, and with no task on a hard drive: one that erases it would go on.
void needUsableMembers(const CurrentController& current, u32 controller, const LogicalDriveSpec& spec) {
    for (const ChunkSpec& member : spec.chunks) {
        if (spec.raidLevel == raidLevelRaidVolume) {
            current.needSame(_vdiskIdf{controller, member.getLogicalDriveID()});
            continue;
        }
        const _pdiskIdf disk = {controller, member.getChannelID(), member.getDeviceID()};
        current.needSame(disk);
        if (const auto* drive = objectAt<HardDrive>(disk); drive && drive->getTaskInProgress())
            refuse(FSAIF_IN_USE, "[OXUIF] A task runs on drive %s", disk.text().c_str());
    }
}

void readCaches(const Call& call, LogicalDriveSpec& spec) {
    spec.stripeSize = EnumStripeSize(call.in<u16>("StripeSize", "No valid data for Stripe Size"));
    spec.readCacheSetting = EnumLogicalDriveCacheMode(call.in<u16>("ReadCacheSetting", "No valid data for Read Cache Settings"));
    spec.writeCacheSetting = EnumLogicalDriveCacheMode(call.in<u16>("WriteCacheSetting", "No valid data for Write Cache Settings"));
    spec.tesselPreferredSetting = EnumTesselPreferredSetting(call.in<u16>("TesselSetting", "No valid data for Pirel Settings"));
    spec.tesselWriteCachePreferredSetting = EnumTesselWriteCachePreferredSetting(0);
    spec.tesselWriteCachePolicySetting = tesselPolicyDefault;
}

void readInitialisation(const Call& call, LogicalDriveSpec& spec) {
    spec.initMethod = EnumInitMethod(call.in<u16>("InitMethod", "No valid data for Init Method"));
    spec.taskPriority = EnumPriorityLevel(call.in<u16>("TaskPriority", noPriority));
}

void logSpec(u16 controller, const LogicalDriveSpec& spec) {
    const string line(101, '=');
    WyxLogMsg(logDebug, "%s", line.c_str());
    WyxLogMsg(logDebug, "[ORVA-2TB-DEBUG-LOGS] adapterId = %d", controller);
    WyxLogMsg(logDebug, "[ORVA-2TB-DEBUG-LOGS] LogicalDriveSpec.nameA = %s", spec.getName());
    const std::pair<const char*, int> numbers[] = {
        {"raidLevel", spec.raidLevel},
        {"stripeSize", spec.stripeSize},
        {"readCacheSetting", spec.readCacheSetting},
        {"writeCacheSetting", spec.writeCacheSetting},
        {"tesselSetting", spec.tesselPreferredSetting},
        {"tesselWriteCacheSetting", spec.tesselWriteCachePreferredSetting},
        {"tesselWriteCachePolicySetting", spec.tesselWriteCachePolicySetting},
        {"initMethod", spec.initMethod},
        {"taskPriority", spec.taskPriority},
        {"isTessel3", spec.isTessel},
    };
    for (const auto& [name, number] : numbers) WyxLogMsg(logDebug, "[ORVA-2TB-DEBUG-LOGS] LogicalDriveSpec.%s = %d", name, number);
    WyxLogMsg(logDebug, "[ORVA-2TB-DEBUG-LOGS] LogicalDriveSpec.chunks");
    WyxLogMsg(logDebug, "%s", string(55, '-').c_str());
    for (std::size_t i = 0; i < spec.chunks.size(); ++i) {
        const ChunkSpec& chunk = spec.chunks[i];
        const std::pair<const char*, u64> fields[] = {{"logicalDriveID", chunk.getLogicalDriveID()},
                                                      {"channelID", chunk.getChannelID()},
                                                      {"deviceID", chunk.getDeviceID()},
                                                      {"startBlock", chunk.getStartBlock()},
                                                      {"numBlocks", chunk.getNumBlocks()},
                                                      {"groupNum", chunk.getGroupNum()},
                                                      {"chunkType", chunk.getChunkType()}};
        for (const auto& [name, number] : fields) WyxLogMsg(logDebug, "[CHUNK_%zu] %s = %" PRIu64, i, name, number);
    }
    WyxLogMsg(logDebug, "%s", line.c_str());
}

_FSAIF_Return FsaifExCreateVD(Call& call) {
    LogicalDriveSpec spec;
    const u16 controller = call.controller();
    const auto tessel3 = call.find<bool>("IsTessel3");
    if (!tessel3) WyxLogMsg(logDebug, "No valid data for IsTessel3");
    spec.isTessel = tessel3.value_or(false);
    const bool verifyWithOs = call.in<bool>("VerifyWithOs", "No valid data for VerifyWithOS");
    readChunks(call, controller, spec, true);
    spec.raidLevel = EnumRaidLevel(call.in<u16>("RaidLevel", "No valid data for Raid Level"));
    spec.setName(call.in<string>("VDName", "No valid data for VD Name").c_str());
    if (spec.isTessel) {
        spec.stripeSize = EnumStripeSize(1024);
        spec.readCacheSetting = spec.writeCacheSetting = cacheOff;
        spec.tesselPreferredSetting = tesselDisabled;
        spec.tesselWriteCachePreferredSetting = tesselWriteCacheDisabled;
        spec.tesselWriteCachePolicySetting = tesselPolicyUnset;
    } else {
        readCaches(call, spec);
    }
    readInitialisation(call, spec);
    logSpec(controller, spec);

    chooseMembers(spec);
    const auto create = [&](const CurrentController& current) {
        needUsableMembers(current, controller, spec);
        return library().createLogicalDrive(Addr(controller), spec, verifyWithOs);
    };
    const _FSAIF_Return result = change("fsaifCreateLogicalDrive", call.ret, controller, create);
    WyxLogMsg(logDebug, "[ORVA-2TB-DEBUG-LOGS] fsaifCreateLogicalDrive() returned Ret.getAPIReturn() = %d", call.ret.getAPIReturn());
    if (!spec.isTessel) call.out<u32>("PoolID", result == FSAIF_SUCCESS ? call.ret.getUnsignedReturn() : 0);
    call.out<u32>("RetStat", call.ret.getAPIReturn());
    return result;
}

_FSAIF_Return FsaifExModifyVD(Call& call) {
    LogicalDriveSpec spec;
    const _vdiskIdf drive = call.volume();
    spec.setName(call.in<string>("VDName", "No valid data for VD Name").c_str());
    readChunks(call, static_cast<u16>(drive.controller), spec, false);
    spec.raidLevel = EnumRaidLevel(call.in<u16>("RaidLevel", "No valid data for Raid Level"));
    readCaches(call, spec);
    readInitialisation(call, spec);
    chooseMembers(spec);
    return change("fsaifModifyLogicalDrive", call.ret, drive, [&](const CurrentController& current) {
        needUsableMembers(current, drive.controller, spec);
        return library().modifyLogicalDrive(addressOf(drive), spec);
    });
}

_FSAIF_Return FsaifExDeleteVD(Call& call) {
    const u16 controller = call.controller();
    return fsaifDeleteLogicalDrive({controller, call.in<u32>("PoolID", "No valid data for Pool ID")}, call.ret);
}

// The answer lists the drives that went.
_FSAIF_Return FsaifExDeleteMultipleVD(Call& call) {
    const u16 controller = call.controller();
    std::vector<u32> drives = call.findAll<u32>("PoolIDList").value_or(std::vector<u32>()), deleted;
    const auto force = EnumDeleteAllLDForceOption(call.find<u32>("forceFlag").value_or(0));
    const bool all = call.find<bool>("bAllFlag").value_or(false);
    bool inUse = false;
    const auto remove = [&](const CurrentController& current) {
        if (all) drives = QorRIRInterface::getInstance().getAdapter(controller)->getUsersLogicalDrives();
        for (const u32 drive : drives)
            if (!all) current.needSame(_vdiskIdf{controller, drive});
        std::vector<u32> kept = drives;
        const Ret result = library().deleteMultipleLogicalDrives(Addr(controller), kept, force, all);
        const bool keptAll = result.getAPIReturn() == RIR_STS_NOTHING_TO_DELETE; // the list is empty then
        const bool leftSome = result.getReturn() == retSuccess || keptAll || result.getAPIReturn() == RIR_STS_NOT_ALL_DELETED;
        if (keptAll) kept = drives;
        for (const u32 drive : drives) {
            if (std::ranges::count(kept, drive) == 0)
                deleted.push_back(drive);
            else if (leftSome && force == deleteForceAll && objectAt<LogicalDrive>(_vdiskIdf{controller, drive}))
                inUse = true; // who asks for partitions to be preserved wants some to be left
        }
        return result;
    };
    const _FSAIF_Return result = change("fsaifDeleteMultipleVD", call.ret, controller, remove);
    call.out<std::vector<u32>>("PoolIDList", deleted);
    call.out<std::vector<u32>>("APIReturnCode", {static_cast<u32>(call.ret.getAPIReturn())});
    return inUse ? FSAIF_IN_USE : result;
}

_FSAIF_Return FsaifExVerifyVD(Call& call) {
    const _vdiskIdf drive = call.volume();
    return change("fsaifSynchronizeLogicalDrive", call.ret, drive, &StorLibPlugin::synchronizeLogicalDrive, call.in<bool>("bFix"));
}

_FSAIF_Return FsaifExInitVD(Call& call) {
    const _vdiskIdf drive = call.volume();
    const auto method = EnumInitMethod(call.in<u16>("InitFlag"));
    const auto priority = EnumPriorityLevel(call.in<u16>("TaskPriority", noPriority));
    return change("fsaifInitializeLogicalDrive", call.ret, drive, [&](const CurrentController&) {
        if (method == initClear) refuseInUse(drive, false);
        return library().initializeLogicalDrive(addressOf(drive), method, priority);
    });
}

_FSAIF_Return FsaifExForceOnlineLogicalDrive(Call& call) {
    const _vdiskIdf drive = call.volume();
    const auto state = EnumLogicalDeviceState(call.in<u16>("ForceOnlineState", "No valid data for device state to be force online into"));
    const auto command = EnumLogicalDeviceFOCmd(call.find<u16>("ForceOnlineCommand").value_or(0));
    const u32 options = call.find<u16>("ForceOnlineOptions").value_or(0);
    return change("fsaifSetLDState", call.ret, drive, &StorLibPlugin::setLogicalDriveState, state, command, options);
}

_FSAIF_Return FsaifExLocateVirtualDisk(Call& call) {
    const bool blink = call.in<bool>("locateIN");
    return locate("fsaifLocateDevice", call.ret, call.volume(), blink);
}

constexpr routineInfo rows[] = {
    ROUTINE("CreateVD", FsaifExCreateVD, Renew),
    ROUTINE("DeleteMultipleVD", FsaifExDeleteMultipleVD, Renew | NeedsKey),
    ROUTINE("DeleteVD", FsaifExDeleteVD, Renew | NeedsKey),
    ROUTINE("InitVD", FsaifExInitVD, Enter | Success),
    ROUTINE("LocateVirtualDisk", FsaifExLocateVirtualDisk, Trace, nullptr, "LOCATE: Failed!", "LOCATE not invoked!"),
    ROUTINE("ModifyVD", FsaifExModifyVD, Renew | Enter | Success),
    ROUTINE("VerifyVD", FsaifExVerifyVD, Enter | Success),
    ROUTINE("forceOnline", FsaifExForceOnlineLogicalDrive, Renew | Enter, "Returning success from FsaifExForceOnlineLogicalDrive",
            "Return failure from FsaifExForceOnlineLogicalDrive"),
};

} // namespace

extern const RoutineRows volumeMethods = rows;
