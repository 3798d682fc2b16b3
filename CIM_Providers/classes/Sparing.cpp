// Hot spares: the service that assigns them, the redundancy sets that they protect, and the extents in those sets.
#include <algorithm>
#include <iterator>

#include "CIM_Providers/cache/QorCacheManager.h"
#include "CIM_Providers/classes/Controller.h"
#include "CIM_Providers/framework/BuiltPlugin.h"
#include "CIM_Providers/framework/ChunkExtents.h"
#include "CIM_Providers/framework/MatchedAssociation.h"
#include "CIM_Providers/framework/OwnAssociation.h"
#include "CIM_Providers/framework/PluginsManager.h"
#include "CIM_Providers/values/CommonFunctions.h"

namespace qor::cim::fwf {

namespace {

using Numbers = std::vector<std::uint16_t>;

// Named once because the tables and the code must agree on them: the paths of sets and pools are
// built from these names, and memberWalk compares the class of its source with extentClass.
constexpr char poolView[] = "QOR_ConcreteStoragePoolView", extentClass[] = "QOR_ConcreteStorageExtent",
               dedicatedSet[] = "QOR_DedicatedStorageRedundancySet", globalSet[] = "QOR_GlobalStorageRedundancySet";

// Gives the part of a controller name that goes into the ids of its service, capabilities, global
// set and failover collection. The matched associations below pair most of these with their
// controller through Cut::Field2, so the ids must go on ending in this part.
std::string afterFirst(const std::string& id) { return CommonFunctions::getStringAt(id, 2); }

// The class name of the system is the only key that does not depend on the controller's name.
// Without a name the other three are left unset.
void service(const Raw& controller, Built& out) {
    out.key("SystemCreationClassName", "QOR_ControllerComputerSystem");
    const auto name = controller.text("Name");
    if (!name) return;
    out.key("SystemName", *name);
    out.key("Name", "SpareConfigService_" + afterFirst(*name));
    out.key("CreationClassName", "QOR_SpareConfigurationService");
}

// Apart from the InstanceID, every value is a constant, so all controllers report the same
// capabilities.
void capabilities(const Raw& controller, Built& out) {
    if (const auto name = controller.text("Name")) out.key("InstanceID", "SpareConfigurationCapabilities_" + afterFirst(*name));
    out.add<bool>("SystemConfiguredSpares", false);
    out.add<bool>("AutomaticFailOver", true);
    out.add<std::uint32_t>("MaximumSpareStorageExtents", 0);
    out.add<Numbers>("SupportedASynchronousActions", {4, 5, 6, 7});
    out.add<Numbers>("SupportedSynchronousActions", {2, 3});
}

// Common to the dedicated and the global sets, which differ only in the status passed in.
void addSet(std::uint16_t status, Built& out) {
    out.add<std::uint16_t>("RedundancyStatus", status);
    out.add<Numbers>("TypeOfSet", {5}); // spared
    out.add<std::uint32_t>("MinNumberNeeded", 0);
    out.add<std::uint32_t>("MaxNumberSupported", 0);
}

// The pool is addressed through its view class, whose key is SPInstanceID. Here these paths serve
// only as arguments of GetVDChunks and are not handed out as association ends.
CIMObjectPath poolPath(const CIMObjectPath& request, const std::string& id) {
    return {request.getHostName(), request.getNameSpace(), poolView, {property<std::string>("SPInstanceID", id, true)}};
}

// A pool is redundant while a spare waits beside its groups.
void poolSet(const Raw& pool, Built& out) {
    constexpr std::uint16_t redundant = 2, lost = 4;
    const std::string id = pool.text("InstanceID").value_or("");
    Instances spares;
    // The builder has no request, so the path is made from an empty one and only the pool's id
    // identifies it. The spares themselves are not used, only whether there are any: one or five
    // give status 2, none gives 4.
    GetVDChunks(poolPath({}, id), dedicatedSpares, spares);
    out.key("InstanceID", "RedundancySet_" + id);
    addSet(spares.empty() ? lost : redundant, out);
}

// The classes with one collection for each controller.
template <bool isSet>
void ofControllers(const CIMObjectPath& request, Instances& out) {
    // The id consists of a prefix and a part of the controller's name, so a controller without a
    // name is left out entirely.
    for (const CIMInstance& controller : controllerEntries("CS")) {
        const auto name = Raw(controller).text("Name");
        if (!name) continue;
        // The prefix of the global set also appears in sharedSet and in spares, which build
        // references to these instances. All three places must use the same text.
        const std::string id = (isSet ? "GlobalRedundancySet_" : "FailOverExtentsCollection_") + afterFirst(*name);
        Built collection(request);
        collection.key("InstanceID", id);
        collection.add<std::string>("ElementName", id);
        // Only the set has redundancy properties; the failover collection ends with its name. The
        // status is a constant 0, not worked out from the spares as in poolSet.
        if (isSet) addSet(0, collection);
        out.push_back(collection.instance());
    }
}

// The namespace is smiNameSpace whatever the request named, unlike poolPath, which keeps that of
// the request.
CIMObjectPath pathOfSet(const CIMObjectPath& request, const char* cls, const std::string& id) {
    return {request.getHostName(), smiNameSpace, cls, {property<std::string>("InstanceID", id, true)}};
}

// The set that a pool's extents belong to; empty: none.
using SetOf = std::string(const Raw& pool);

// Must give the same id as poolSet, or the members refer to a set that does not exist. The
// property has its full name here since the pool comes straight from the cache, while the row of
// poolSet has the prefix SP. Because of the text in front, the result is never empty, so every
// pool has its own set.
std::string ownSet(const Raw& pool) { return "RedundancySet_" + pool.text("SPInstanceID").value_or(""); }

// That of all pools that a global spare can help.
std::string sharedSet(const Raw& pool) {
    // RAID 0 keeps no redundant data from which a spare could be rebuilt, so such pools belong to
    // no global set. Simple volumes and pools of unknown level are left out in the same way.
    const auto level = pool.u32("SPRAIDLevel");
    if (!level || *level == raidLevel0 || *level == raidLevelSimpleVolume) return "";
    // Takes the first part of the pool's id, where ofControllers takes the second part of the
    // controller's name. Both must be the same text for the pool to land in its controller's set.
    return "GlobalRedundancySet_" + CommonFunctions::getStringAt(pool.text("SPInstanceID").value_or(""), 1);
}

// With ownSet each pool stands beside its own set; with sharedSet several pools can name the same
// one.
struct Membership {
    std::string pool, set;
};

// Computed afresh from the cache at each call. A pool for which setOf returns an empty text is
// dropped here, so callers need not test for it.
std::vector<Membership> memberships(SetOf setOf) {
    std::vector<Membership> all;
    for (const auto& entry : QorCacheManager::getInstance(true).instances(QOR_STORAGE_POOL)) {
        const Raw pool(*entry);
        if (std::string set = setOf(pool); !set.empty()) all.push_back({pool.text("SPInstanceID").value_or(""), std::move(set)});
    }
    return all;
}

// Asks for the chunks in the pool's groups, whereas poolSet asks the same function for dedicated
// spares. Spares are therefore not listed as members.
Instances extentsOf(const CIMObjectPath& request, const std::string& pool) {
    Instances extents;
    GetVDChunks(poolPath(request, pool), groupChunks, extents);
    return extents;
}

// The first path is the antecedent and the second the dependent. Both have the same type, so the
// compiler does not notice if they are swapped.
CIMInstance pairOf(const OwnRow& row, const CIMObjectPath& request, const CIMObjectPath& from, const CIMObjectPath& to) {
    return associationInstance({request.getHostName(), smiNameSpace, row.cls}, row.antecedent, from, row.dependent, to);
}

// Here the spare is the antecedent and the set the dependent, the reverse of the member
// associations, where the set comes first.
CIMInstance sparePair(const OwnRow& row, const CIMObjectPath& request, const CIMObjectPath& spare, const CIMObjectPath& set) {
    CIMInstance pair = pairOf(row, request, spare, set);
    pair.addProperty(property<std::uint16_t>("SpareStatus", 2));       // hot standby
    pair.addProperty(property<std::uint16_t>("FailoverSupported", 2)); // automatic
    return pair;
}

// The function that chooses the set is a template argument, so members<ownSet> and
// members<sharedSet> are plain functions that fit into a table row. If two pools of three extents
// each share a global set, six associations result, all with the same set path.
template <SetOf setOf>
void members(const OwnRow& row, const CIMObjectPath& request, Instances& out) {
    for (const auto& [pool, set] : memberships(setOf))
        for (const CIMInstance& extent : extentsOf(request, pool))
            out.push_back(pairOf(row, request, pathOfSet(request, row.antecedent.cls, set), extent.getPath()));
}

// Empty for an extent that is in no group of a pool, or that has gone.
std::string poolOfMember(const CIMObjectPath& extent) {
    // The search covers group chunks only, so a spare's id finds nothing.
    const auto chunk = chunkWithId(extent.getKey("DeviceID").value_or(""), groupChunks);
    return chunk ? Raw(*chunk).text("PoolId").value_or("") : "";
}

// Between a set and its extents without a walk over all pairs.
template <SetOf setOf>
void memberWalk(const OwnRow& row, const Walk& walk, Instances& out) {
    // Checked first, so that a walk that the row's ends rule out costs no cache access.
    if (!walk.allows(row.antecedent, row.dependent)) return;
    const std::string source = walk.source.getClassName();
    if (source == row.antecedent.cls) {
        // A source without the key gives an empty text, which equals no set, as memberships holds
        // none that are empty.
        const std::string wanted = walk.source.getKey("InstanceID").value_or("");
        // Goes through all pools without stopping at the first match, because a global set can
        // gather the extents of several.
        for (const auto& [pool, set] : memberships(setOf))
            if (set == wanted) std::ranges::move(extentsOf(walk.source, pool), std::back_inserter(out));
    } else if (source == extentClass) {
        const std::string owner = poolOfMember(walk.source);
        // From the extent the way leads through its pool to the set. The path of the set is
        // resolved into instances by instancesAt, while the other direction already has instances
        // from GetVDChunks.
        for (const auto& [pool, set] : memberships(setOf))
            if (pool == owner) std::ranges::move(instancesAt(pathOfSet(walk.source, row.antecedent.cls, set)), std::back_inserter(out));
    }
}

// Starts from the drives and not from the pools, since a global spare belongs to none. The path
// names no single drive. A spare without a SystemName is skipped, because the id of its set is
// derived from that name.
void spares(const OwnRow& row, const CIMObjectPath& request, Instances& out) {
    Instances spares;
    GetPDChunks({request.getHostName(), request.getNameSpace(), "QOR_DiskDriveView"}, globalSpares, spares);
    for (const CIMInstance& spare : spares)
        if (const auto system = Raw(spare).text("SystemName"))
            out.push_back(
                sparePair(row, request, spare.getPath(), pathOfSet(request, globalSet, "GlobalRedundancySet_" + afterFirst(*system))));
}

constexpr const char* actions[] = {"AssignSpares", "UnassignSpares", "CheckParityConsistency", "RebuildStorageExtent", "RepairParity"};
constexpr MethodLines lines = {"Entering QORSpareConfigurationService::invokeMethod", "Exiting QORSpareConfigurationService::invokeMethod",
                               logDebug};
// The rule holds the address of lines, which a constexpr table can do only because lines has
// static storage duration; it must not become a local variable.
constexpr MethodRule methods[] = {{.names = actions, .result = zeroOr<4>, .lines = &lines}};

constexpr NoEntries notCached = {"getRepositoryObject Failed", "getRepositoryObject Failed"};

// The keys that clients see are not the raw ones: poolSet, for example, puts "RedundancySet_"
// before the pool's id. The rows built from single cache entries therefore name a rawText function
// beside the raw key, and a change to an id's form in a build function has to suit that function
// as well.
constexpr BuiltRow built[] = {
    {.cls = "QOR_SpareConfigurationService",
     .type = QOR_CONTROLLER,
     .prefix = "CS",
     .key = "Name",
     .rawKey = "Name",
     .rawText = controllerOfService,
     .noEntries = notCached,
     .build = service,
     .spelling = Spelling::ExactElseNothing,
     .methods = methods},
    {.cls = "QOR_SpareConfigurationCapabilities",
     .type = QOR_CONTROLLER,
     .prefix = "CS",
     .key = "InstanceID",
     .rawKey = "Name",
     .rawText = controllerOfService,
     .noEntries = notCached,
     .build = capabilities,
     .spelling = Spelling::ExactElseNothing},
    {.cls = dedicatedSet,
     .type = QOR_STORAGE_POOL,
     .prefix = "SP",
     .key = "InstanceID",
     .rawKey = "InstanceID",
     .rawText = afterFirst,
     .noEntries = notCached,
     .build = poolSet,
     .spelling = Spelling::ExactElseNothing},
    {.cls = globalSet, .whole = ofControllers<true>, .spelling = Spelling::ExactElseNothing, .lines = "QORGlobalStorageRedundancySet"},
    {.cls = "QOR_FailoverStorageExtentsCollection",
     .whole = ofControllers<false>,
     .spelling = Spelling::ExactElseNothing,
     .lines = "QORFailOverStorageExtentsCollection"},
};

// clang-format off
constexpr MatchedRow matched[] = {
    {"QOR_HostedSpareConfigurationService",
     {"QOR_ControllerComputerSystem", "Antecedent", "Name", Cut::Field2},
     {"QOR_SpareConfigurationService", "Dependent", "Name", Cut::Field2}},
    {"QOR_SpareConfCapElementCapabilities",
     {"QOR_ControllerComputerSystem", "ManagedElement", "Name", Cut::Field2},
     {"QOR_SpareConfigurationCapabilities", "Capabilities", "InstanceID", Cut::Field2}},
    {"QOR_DedicatedHostedCollection",
     {"QOR_ControllerComputerSystem", "Antecedent", "Name", Cut::Field2},
     {"QOR_DedicatedStorageRedundancySet", "Dependent", "InstanceID", Cut::Field2Field1}},
    {"QOR_GlobalStorageRedundancyCollection",
     {"QOR_ControllerComputerSystem", "Antecedent", "Name", Cut::Field2},
     {"QOR_GlobalStorageRedundancySet", "Dependent", "InstanceID", Cut::Field2}},
    {"QOR_FailoverMemberOfCollection",
     {"QOR_FailoverStorageExtentsCollection", "Collection"}, {"QOR_StorageExtent", "Member"}}, // extents without instances
    {"QOR_FailoverHostedCollection",
     {"QOR_ControllerComputerSystem", "Antecedent", "Name", Cut::Field2},
     {"QOR_FailoverStorageExtentsCollection", "Dependent", "InstanceID", Cut::Field2}},
};

// memberWalk and members take the antecedent to be the set, so the set must stay the first end in
// their rows. The row for global spares has the ends the other way round and uses neither.
constexpr OwnRow own[] = {
    {"QOR_GlobalIsSpare", {extentClass, "Antecedent"}, {globalSet, "Dependent"}, spares},
    {"QOR_DedicatedMemberOfCollection", {dedicatedSet, "Collection"}, {extentClass, "Member"},
     members<ownSet>, memberWalk<ownSet>, "QORDedicatedMemberOfCollection"},
    {"QOR_GlobalMemberOfCollection", {globalSet, "Collection"}, {extentClass, "Member"},
     members<sharedSet>, memberWalk<sharedSet>, "QORGlobalMemberOfCollection"},
};
// clang-format on

} // namespace

void addSparing(Registry& registry) {
    registry.add(built);
    registry.add(matched);
    registry.add(own);
}

} // namespace qor::cim::fwf
