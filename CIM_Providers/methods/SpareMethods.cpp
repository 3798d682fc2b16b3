// Methods of the spare configuration service: hot spares, and checks and repairs of parity. Every input is checked before anything
// changes.
#include <cstdio>
#include <string>

#include "CIM_Providers/cache/ChunkView.h"
#include "CIM_Providers/framework/FrameworkFacade.h"
#include "CIM_Providers/methods/Call.h"
#include "CIM_Providers/methods/Operations.h"
#include "CIM_Providers/values/CommonFunctions.h"
#include "RaidModel/Interface/LogicalDrive.h"

using namespace qor::cim::fwf;
using std::string;

namespace {

// The controller of "SpareConfigService_0".
std::uint32_t serviceOf(const Call& call, const char* missing) {
    const auto controller = parseController(controllerOfService(call.path.getKey("Name").value_or("")));
    if (!controller) refuse(FSAIF_INVALID_PARAM, "%s%s", call.routine.name, missing);
    call.needSystem("SystemName", *controller);
    return *controller;
}

std::uint32_t spareService(const Call& call) {
    const std::uint32_t service = serviceOf(call, " :: ObjectPath passed does not contain key Name");
    WyxLogMsg(logInfo, "WYXSpareConfigurationService objectpath received is:%s", call.path.toString().c_str());
    return service;
}

PdiskList disksOf(const Call& call, std::uint32_t service) {
    PdiskList disks;
    const CIMProperty* input = call.inputs.getArgumentByName("InExtents");
    if (!input) return disks;
    if (input->getType() != PDT_REFERENCE_ARRAY)
        refuse(FSAIF_INVALID_PARAM, "User passed InExtents is Invalid data type.String array is expected");
    const CIMValue<CIMObjectPath> extents = input->getObjectPathValue();
    if (extents.isNull) refuse(FSAIF_INVALID_PARAM, "User has to pass InExtents");
    for (const CIMObjectPath& extent : extents.values) {
        if (extent.keys().empty())
            refuse(FSAIF_INVALID_PARAM, "%s :: Invalid Storage Extent Passed, Extent has no key properties.", call.routine.name);
        const string id = extent.getKey("DeviceID").value_or("");
        const auto disk = _pdiskIdf::parseStart(id);
        if (id.empty()) refuse(FSAIF_INVALID_PARAM, "Invalid Inextent Passed, No DeviceID");
        if (!disk || disk->controller != service)
            refuse(FSAIF_INVALID_PARAM, "%s :: Invalid Parameter, Extent Controller ID : %s, Service Controller ID : %u does not match",
                   call.routine.name, CommonFunctions::getStringAt(id, 1).c_str(), service);
        disks.push_back(*disk);
    }
    return disks;
}

CIMObjectPath target(const Call& call) {
    const auto path = call.reference("Target");
    if (!path) refuse(FSAIF_INVALID_PARAM, "%s :: User passed NULL Target.", call.routine.name);
    return *path;
}

constexpr const char* noService = " :: Invalid SpareConfigurationService object passes, Key property Name missing.";

// A composite extent has the number of its logical drive; any other extent is a piece of a drive that a logical drive uses.
std::optional<_vdiskIdf> driveOfExtent(const string& id) {
    if (const auto drive = _vdiskIdf::parse(id)) return drive;
    const auto disk = _pdiskIdf::parseStart(id);
    std::vector<CIMInstance> extents;
    if (!disk || RirIfExGetChunkDetails(*disk, extents) != FSAIF_SUCCESS) return std::nullopt;
    for (const CIMInstance& extent : extents) {
        const CIMProperty* pool = extent.getPropertyByName("PoolId");
        if (pool && extent.getPropertyByName("DeviceID")->text() == id) return _vdiskIdf::parse(pool->text());
    }
    return std::nullopt;
}

_FSAIF_Return checkParity(Call& call, bool repair) {
    const std::uint32_t service = serviceOf(call, noService);
    const auto drive = driveOfExtent(target(call).getKey("DeviceID").value_or(""));
    if (!drive || drive->controller != service) return FSAIF_INVALID_PARAM;
    return change("fsaifSynchronizeLogicalDrive", call.ret, *drive, &StorLibPlugin::synchronizeLogicalDrive, repair);
}

// For one logical drive or for all of them. Every drive is tried; the record is that of the last one.
_FSAIF_Return assign(Call& call, const PdiskList& disks, const std::optional<_vdiskIdf>& drive) {
    if (disks.empty()) return FSAIF_INVALID_PARAM;
    bool failed = false;
    const auto create = [&](const CurrentController& current) {
        for (const _pdiskIdf& disk : disks) current.needSame(disk);
        AddrCollection protectedDrives;
        if (drive) {
            current.needSame(*drive);
            if (!objectAt<LogicalDrive>(*drive)) refuse(FSAIF_INVALID_PARAM, "[OXUIF] Volume: %u does not exist", drive->drive);
            protectedDrives.addAddr(addressOf(*drive));
        }
        Ret last;
        for (const _pdiskIdf& disk : disks) {
            last = drive ? library().createAssignedHotSpare(addressOf(disk), protectedDrives)
                         : library().createGlobalHotSpare(addressOf(disk));
            failed = failed || last.getReturn() != retSuccess;
        }
        return last;
    };
    const _FSAIF_Return result = change("fsaifCreateSpare", call.ret, disks[0].controller, create);
    return result == FSAIF_SUCCESS && failed ? FSAIF_FW_FAILURE : result;
}

_FSAIF_Return unassign(Call& call, const _pdiskIdf& disk, const std::optional<_vdiskIdf>& drive) {
    if (!drive) return change("fsaifUnassignGlobalSpare", call.ret, disk, &StorLibPlugin::deleteHotSpare);
    return change("fsaifUnassignPoolSpare", call.ret, disk, [&](const CurrentController& current) {
        current.needSame(*drive);
        return library().deleteAssignedHotSpare(addressOf(disk), AddrCollection{addressOf(*drive)});
    });
}

_FSAIF_Return FsaifExAssignSpare(Call& call) {
    const std::uint32_t service = spareService(call);
    const auto set = call.reference("RedundancySet");
    if (!set) {
        WyxLogMsg(logInfo, "[] RedundancySet not present at all");
        return FSAIF_INVALID_PARAM;
    }
    WyxLogMsg(logInfo, "[] RedundancySet present, with valid value = %s", set->toString().c_str());
    const PdiskList disks = disksOf(call, service);

    const string id = set->getKey("InstanceID").value_or(""), number = CommonFunctions::getStringAt(id, 2);
    if (id == "GlobalRedundancySet_" + std::to_string(service)) return assign(call, disks, std::nullopt);
    const auto drive = id == "RedundancySet_" + number ? _vdiskIdf::parse(number) : std::nullopt;
    if (!drive || drive->controller != service)
        refuse(FSAIF_INVALID_PARAM, "Invalid RedundancySet passed, belongs to different controller");
    return assign(call, disks, drive);
}

// Goes on after a failure, and answers with the first one.
_FSAIF_Return FsaifExUnassignSpare(Call& call) {
    const std::uint32_t service = spareService(call);
    const PdiskList disks = disksOf(call, service);
    std::optional<_vdiskIdf> drive;
    if (const auto pool = call.reference("InPool")) drive = driveOfPool(*pool, service);

    _FSAIF_Return result = FSAIF_SUCCESS;
    for (const _pdiskIdf& disk : disks) {
        const _FSAIF_Return code = unassign(call, disk, drive);
        if (result == FSAIF_SUCCESS) result = code;
    }
    return result;
}

_FSAIF_Return FsaifExCheckParityConsistency(Call& call) { return checkParity(call, false); }
_FSAIF_Return FsaifExRepairParity(Call& call) { return checkParity(call, true); }

// The controller rebuilds without being told, so this only checks its target. No extent that is served passes, and so no client is told
// of a rebuild that was not started.
_FSAIF_Return FsaifExRebuildStorageExtent(Call& call) {
    const std::uint32_t service = serviceOf(call, noService);
    const CIMObjectPath extent = target(call);
    if (extent.getClassName() != "QOR_StorageExtent")
        refuse(FSAIF_INVALID_PARAM, "%s :: Parameter Target invalid, %s passed, QOR_StorageExtent expected.", call.routine.name,
               extent.getClassName().c_str());
    WyxLogMsg(logDebug, "%s :: StorageExtent recieved : %s", call.routine.name, extent.toString().c_str());

    std::vector<CIMObjectPath> concrete;
    FrameworkFacade::getInstance().associatorsNames(extent, "QOR_ConcretePoolConcreteDependency", concrete, "", "",
                                                    "QOR_ConcreteStorageExtent");
    string pool;
    for (const CIMObjectPath& path : concrete) pool = path.getKey("InstanceID").value_or(pool);
    std::uint32_t controller = 0;
    if (std::sscanf(pool.c_str(), "%u", &controller) != 1) return FSAIF_INVALID_PARAM;
    if (controller != service)
        refuse(FSAIF_INVALID_PARAM, "Storage Extent Controller id : %u, Service Controller id : %u, do not match.", controller, service);
    return FSAIF_SUCCESS;
}

constexpr routineInfo rows[] = {
    ROUTINE("AssignSpares", FsaifExAssignSpare, Renew | Trace),   ROUTINE("CheckParityConsistency", FsaifExCheckParityConsistency),
    ROUTINE("RebuildStorageExtent", FsaifExRebuildStorageExtent), ROUTINE("RepairParity", FsaifExRepairParity),
    ROUTINE("UnassignSpares", FsaifExUnassignSpare, Trace),
};

} // namespace

extern const RoutineRows spareMethods = rows;
