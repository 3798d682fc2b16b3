// Methods about extents and pools: the pieces of drives and logical drives, free space and settings.
#include <algorithm>
#include <string>

#include "CIM_Providers/cache/CallLibrary.h"
#include "CIM_Providers/cache/ChunkView.h"
#include "CIM_Providers/cache/QorCacheManager.h"
#include "CIM_Providers/cache/SettingView.h"
#include "CIM_Providers/framework/ChunkExtents.h"
#include "CIM_Providers/methods/Call.h"
#include "CIM_Providers/values/CommonFunctions.h"

using namespace qor::cim::fwf;
using std::string;

namespace {

template <class Owner>
_FSAIF_Return partition(Call& call, const Owner& owner) {
    std::vector<CIMInstance> extents;
    const _FSAIF_Return result = RirIfExGetChunkDetails(owner, extents);
    if (result != FSAIF_SUCCESS) return result; // a part of the list could pass for the whole
    const CIMObjectPath path(call.path.getHostName(), call.path.getNameSpace(), "QOR_StorageExtent");
    for (CIMInstance& extent : extents) extent.setPath(path);
    call.out<std::vector<CIMInstance>>("Partition", extents);
    return FSAIF_SUCCESS;
}

// How many free extents the RAID level of the goal needs at least.
std::size_t neededExtents(const Call& call, const string& pool) {
    const CIMObjectPath path = call.reference("Goal").value_or(CIMObjectPath());
    if (path.keys().empty()) {
        WyxLogMsg(logDebug, "Goal is empty, returning all available extents");
        return 1;
    }
    const CIMInstance goal = settingOfGoal(path, pool, "Primordial Storage Pool");
    const string level = levelOfSetting(goal), text = path.toString();
    if (!goal.getPropertyByName("ElementName"))
        refuse(FSAIF_INVALID_PARAM, "Could Not Retrieve RAID Level from supplied goal : %s", text.c_str());
    if (std::ranges::find(raidLevelNames, level) == std::end(raidLevelNames))
        refuse(FSAIF_INVALID_PARAM, "Invalid RAID Level obtained from supplied goal : %s", text.c_str());
    return level == "RAID 1" ? 2 : 1;
}

_FSAIF_Return FsaifExGetPDChunk(Call& call) { return partition(call, call.disk()); }
_FSAIF_Return FsaifExGetVDChunk(Call& call) { return partition(call, call.volume()); }

_FSAIF_Return FsaifExGetAvailableExtents(Call& call) {
    const auto pool = instanceOf(call.path);
    const CIMProperty* id = pool ? pool->getPropertyByName("InstanceID") : nullptr;
    if (!id) return FSAIF_INVALID_PARAM;
    const std::size_t needed = neededExtents(call, id->text());

    std::vector<CIMObjectPath> available;
    for (const auto& view : QorCacheManager::getInstance(true).instances(QOR_PHYSICAL_DEVICE)) {
        const CIMObjectPath path = view->getPath();
        const auto disk = _pdiskIdf::parse(path.getKey("DDDeviceID").value_or(""));
        if (!disk || std::to_string(disk->controller) != id->text()) continue;
        std::vector<CIMInstance> extents;
        GetPDChunks(path, freeChunks, extents);
        for (const CIMInstance& extent : extents)
            available.emplace_back(call.path.getHostName(), call.path.getNameSpace(), "QOR_RemainingStorageExtent", extent.keys());
    }
    if (available.size() >= needed) call.out<std::vector<CIMObjectPath>>("AvailableExtents", available);
    return FSAIF_SUCCESS;
}

_FSAIF_Return FsaifExCreateSetting(Call& call) {
    const auto type = call.in<std::uint16_t>("SettingType", "SettingType is empty, it is a mandatory field", logError);
    const auto capabilities = instanceOf(call.path);
    if (!capabilities) return FSAIF_FAIL;

    const string name = CommonFunctions::toLower(capabilities->getClassName());
    const bool concrete = name == "qor_concretestoragepoolcapabilities";
    if (!concrete && name != "qor_primordialstoragepoolcapabilities") return FSAIF_FAIL;
    CIMObjectPath setting;
    const auto kind = concrete ? QOR_CONCRETE_GENERATED_SETTING : QOR_PRIMORDIAL_GENERATED_SETTING;
    if (addAStorageSettingInstance(type, *capabilities, kind, setting) != 1) return FSAIF_FAIL;
    call.out<CIMObjectPath>("NewSetting", setting);
    return FSAIF_SUCCESS;
}

constexpr routineInfo rows[] = {
    ROUTINE("CreateSetting", FsaifExCreateSetting, Scope),
    ROUTINE("GetAvailableExtents", FsaifExGetAvailableExtents, Scope),
    ROUTINE("GetPartition", FsaifExGetPDChunk),
    ROUTINE("GetVDPartition", FsaifExGetVDChunk),
};

} // namespace

extern const RoutineRows extentMethods = rows;
