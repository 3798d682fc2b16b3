// How the drives are carved up: each drive as a whole, the pieces of it that logical drives use, what is free, and the extent that the
// pieces of one logical drive compose.
#include "CIM_Providers/framework/BuiltPlugin.h"
#include "CIM_Providers/framework/CachedPlugin.h"
#include "CIM_Providers/framework/ChunkExtents.h"
#include "CIM_Providers/framework/PluginsManager.h"
#include "storlib/util/Blocks.h"

namespace qor::cim::fwf {

namespace {

// An enumeration lists the chunks of one selection on all drives; a get finds one of another selection.
template <std::uint8_t listed, std::uint8_t found>
void chunks(const CIMObjectPath& request, Instances& raw) {
    if (request.keys().empty()) {
        if (listed != noChunks) GetPDChunks({}, listed, raw);
        return;
    }
    const auto key = request.getKey("DeviceID");
    if (!key) throw CIMException(20, "Key is not proper for  %s getInstance", request.getClassName().c_str());
    auto chunk = chunkWithId(*key, found);
    if (!chunk) return;
    WyxLogMsg(logDebug, "Returning required Concrete Extent");
    raw.push_back(std::move(*chunk));
}

std::string poolOfExtent(const std::string& id) {
    const auto pool = _vdiskIdf::parse(id);
    return pool ? pool->text() : "";
}

template <class T>
T need(const Raw& pool, const char* name, const char* missing) {
    if (const auto value = pool.get<T>(name)) return *value;
    throw CIMException(1, "PROP_SP_VIEW_%s not found", missing);
}

void composite(const Raw& pool, Built& out) {
    const auto id = need<std::string>(pool, "SPInstanceID", "SP_INSTANCEID");
    const auto drive = _vdiskIdf::parse(id).value_or(_vdiskIdf());
    out.key("SystemCreationClassName", "QOR_ControllerComputerSystem");
    out.key("CreationClassName", "QOR_CompositeExtent");
    out.key("SystemName", controllerName(drive.controller));
    out.key("DeviceID", id);
    out.add<std::string>("ElementName", "CompositeExtent_" + drive.text());
    out.add<bool>("Primordial", false);
    const auto blocks = need<std::uint64_t>(pool, "SPDataSpace", "SP_DATA_SPACE");
    out.add<std::uint64_t>("NumberOfBlocks", blocks);
    out.add<std::uint64_t>("ConsumableBlocks", blocks);
    out.add<std::uint64_t>("BlockSize", blockSizeOr512(pool.u32("SPBlockSize").value_or(0)));
    out.add<std::uint16_t>("DataRedundancy", need<std::uint16_t>(pool, "SCDataRedundancyDefault", "SC_DATA_REDUNDANCY_DEF"));
    out.add<std::uint16_t>("PackageRedundancy", need<std::uint16_t>(pool, "SCPackageRedundancyMax", "SC_PACKAGE_REDUNDANCY_DEF"));
    out.add<bool>("NoSinglePointOfFailure", need<bool>(pool, "SCNoSinglePointOfFailureDefault", "SC_NO_SINGLE_FAILURE_DEF"));
    out.add<std::uint64_t>("ExtentStripeLength", pool.u16("SCExtentStripeLengthDefault"));
    out.add<bool>("IsConcatenated", false);
    out.add<bool>("IsBasedOnUnderlyingRedundancy", need<std::uint32_t>(pool, "SPRAIDLevel", "SP_RAID_LEVEL") != raidLevel0);
    out.add<std::vector<std::uint16_t>>("ExtentStatus", {0});
    need<std::uint16_t>(pool, "SPOperationalStatus", "SP_OPER_STATUS");
    out.copy<std::vector<std::uint16_t>>("OperationalStatus", pool, "SPOperationalStatus");
}

constexpr CachedRow cached[] = {
    {.cls = "QOR_PrimordialStorageExtent", .type = QOR_PHYSICAL_DEVICE, .prefix = "SE", .modify = Modify::Accepted},
};

constexpr BuiltRow built[] = {
    {.cls = "QOR_ConcreteStorageExtent", .entries = chunks<groupChunks, groupChunks | metadataChunks>, .build = copyAll},
    // Free space is found where a client asks for an extent that it was told of, but never listed.
    {.cls = "QOR_RemainingStorageExtent", .entries = chunks<noChunks, freeChunks>, .build = copyAll},
    {.cls = "QOR_CompositeExtent",
     .type = QOR_STORAGE_POOL,
     .key = "DeviceID",
     .rawKey = "SPInstanceID",
     .rawText = poolOfExtent,
     .keyRequired = true,
     .noEntries = {" Required pool not present in the cache", " Required pool not present in the cache"},
     .build = composite},
};

} // namespace

void addExtents(Registry& registry) {
    registry.add(cached);
    registry.add(built);
}

} // namespace qor::cim::fwf
