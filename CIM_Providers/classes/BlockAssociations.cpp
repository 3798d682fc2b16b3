// What ties controllers, pools, volumes, extents, settings and capabilities together.
#include "CIM_Providers/framework/BuiltPlugin.h"
#include "CIM_Providers/framework/ChunkExtents.h"
#include "CIM_Providers/framework/DerivedAssociation.h"
#include "CIM_Providers/framework/MatchedAssociation.h"
#include "CIM_Providers/framework/PluginsManager.h"

namespace qor::cim::fwf {

namespace {

// parseStart reads the drive's identifier from the front of an extent's, and text() writes it out
// so that it can be compared with a drive's DeviceID. An identifier that does not begin with a
// drive gives an empty text.
std::string driveOfExtent(const std::string& id) {
    const auto drive = _pdiskIdf::parseStart(id);
    return drive ? drive->text() : "";
}

bool onDrive(const CIMInstance& drive, const CIMInstance& extent, Properties&) {
    const std::string id = driveOfExtent(Raw(extent).text("DeviceID").value_or(""));
    // Without the first test, an extent whose drive cannot be read would match a drive with an
    // empty DeviceID.
    return !id.empty() && Raw(drive).text("DeviceID") == id;
}

// A volume depends on the members of its groups, not on its spares.
bool inUse(const CIMInstance& extent, const CIMInstance&, Properties&) {
    // Both values must be present: an extent that lacks its group number or its type is not tied
    // to the volume, just like a spare or one with noGroup.
    const auto group = Raw(extent).u16("GroupNum"), type = Raw(extent).u16("ChunkType");
    return group && type && *group != noGroup && *type != chunkSpare;
}

// Adds nothing when the pool has no TotalManagedSpace, so the association then stands without
// SpaceConsumed instead of showing zero.
void spaceConsumed(const CIMInstance& pool, Properties& further) {
    if (const auto space = Raw(pool).u64("TotalManagedSpace")) further.push_back(property<std::uint64_t>("SpaceConsumed", *space));
}

// Refuses no pair and is there for the property alone. The volume counts as taking all of the
// pool's managed space: a TotalManagedSpace of 1000 gives a SpaceConsumed of 1000.
bool wholePool(const CIMInstance& pool, const CIMInstance&, Properties& further) {
    spaceConsumed(pool, further);
    return true;
}

// Accepts each pair it is given and only marks the setting as a default one. Settings made by
// clients get false from madeByClient.
bool byDefault(const CIMInstance&, const CIMInstance&, Properties& further) {
    further.push_back(property<bool>("DefaultSetting", true));
    return true;
}

void madeByClient(const CIMInstance&, Properties& further) { further.push_back(property<bool>("DefaultSetting", false)); }

// Accepts each pair it is given: a volume's setting is shown as the default and the current one at
// once, and as not the next.
bool current(const CIMInstance&, const CIMInstance&, Properties& further) {
    constexpr std::uint16_t yes = 1, notNext = 3;
    further.push_back(property<std::uint16_t>("IsDefault", yes));
    further.push_back(property<std::uint16_t>("IsCurrent", yes));
    further.push_back(property<std::uint16_t>("IsNext", notNext));
    return true;
}

// The direct way between an extent and the pool, or the drive, that it is a part of: no other extent is looked at.
struct Part {
    // whole names the property by which its instances are looked up. part leaves it out, as
    // wholeOf decides for itself what to read from the extent.
    End whole, part;
    const char* viewKey; // names the whole for the list of its chunks
    // Lists the chunks of the whole that the path names under viewKey. selection tells which kind;
    // addNames asks for groupChunks.
    void (*chunks)(const CIMObjectPath& path, std::uint8_t selection, Instances& out);
    // Gives the identifier of the whole, or an empty text, upon which addNames adds no path.
    std::string (*wholeOf)(const CIMObjectPath& extent);
    const char* name;                    // in the log
    void (*lost)(const std::string& id); // logs that there is no such whole; empty: the source does not say which
};

// Goes down from a whole by listing its chunks, or up from an extent by working out the whole's
// identifier and fetching that instance. A source of any other class adds nothing. The early
// returns skip the Exit line in the log.
void addNames(const Walk& walk, const Part& row, Paths& out) {
    const std::string host = walk.source.getHostName(), cls = walk.source.getClassName();
    WyxLogMsg(logDebug, "%s::associators Enter", row.name);
    if (!walk.allows(row.whole, row.part)) return;
    if (cls == row.whole.cls) {
        const std::string id = walk.source.getKey(row.whole.property).value_or("");
        // The empty identifier tells lost that the source had no key, as against a whole that was
        // named but not found.
        if (id.empty()) return row.lost(id);
        Instances chunks;
        // The path has no class: the list function gets only the identifier, under the view's name
        // for it, such as SPInstanceID for a pool.
        row.chunks({host, smiNameSpace, "", {property<std::string>(row.viewKey, id, true)}}, groupChunks, chunks);
        for (CIMInstance& chunk : chunks) {
            // Sets the part's class before the path is read, so that the name handed out is one of
            // QOR_ConcreteStorageExtent.
            chunk.setPath({host, smiNameSpace, row.part.cls});
            out.push_back(chunk.getPath());
        }
    } else if (cls == row.part.cls) {
        const std::string id = row.wholeOf(walk.source);
        if (id.empty()) return;
        // Fetches the whole instead of just writing its path, so that no name is given for one
        // that cannot be found.
        const Instances found = instancesAt({host, smiNameSpace, row.whole.cls, {property<std::string>(row.whole.property, id, true)}});
        if (found.empty())
            row.lost(id);
        else
            out.push_back(found[0].getPath());
    }
    WyxLogMsg(logDebug, "%s::associators Exit", row.name);
}

// The extent itself knows its pool.
std::string poolOf(const CIMObjectPath& extent) {
    // The pool is read from the instance's PoolId. A missing instance and a missing PoolId end
    // alike, with the log line and an empty text.
    const Instances found = instancesAt(extent);
    const std::string pool = found.empty() ? "" : Raw(found[0]).text("PoolId").value_or("");
    if (pool.empty()) WyxLogMsg(logFatal, "Pool property is not present Storage extent instance");
    return pool;
}

// Needs no look-up, as the extent's DeviceID starts with its drive. A DeviceID that is there but
// does not start with one gives an empty text without a log line.
std::string driveOf(const CIMObjectPath& extent) {
    const std::string id = extent.getKey("DeviceID").value_or("");
    if (id.empty()) WyxLogMsg(logFatal, "DeviceId not present in \t\t\t\t\t\t\t\t\tConcreteStorageExtent Object Path");
    return driveOfExtent(id);
}

constexpr Part ofPool = {{"QOR_ConcreteStoragePool", "GroupComponent", "InstanceID"},
                         {"QOR_ConcreteStorageExtent", "PartComponent"},
                         "SPInstanceID",
                         GetVDChunks,
                         poolOf,
                         "QOR_AssociatedComponentExtent",
                         [](const std::string& id) {
                             // addNames passes an empty identifier when the pool's path has no
                             // InstanceID. This row then stays silent and logs only a pool that
                             // was named but not found.
                             if (!id.empty()) WyxLogMsg(logFatal, "Pool instance can not be fetched");
                         }};
constexpr Part ofDrive = {{"QOR_PrimordialStorageExtent", "Antecedent", "DeviceID"},
                          {"QOR_ConcreteStorageExtent", "Dependent"},
                          "DDDeviceID",
                          GetPDChunks,
                          driveOf,
                          "QORPrimordialToConcreteBasedOn",
                          [](const std::string& id) {
                              // Empty means that the path had no DeviceID; otherwise the drive was
                              // named, but no instance was found for it.
                              if (id.empty())
                                  WyxLogMsg(logFatal, "DeviceId not present in PrimordialExtent Object Path");
                              else
                                  WyxLogMsg(logFatal, "DiskDrive Instances could not be fetched for %s", id.c_str());
                          }};

// The matched table takes a function of walk and paths, so each Part gets one that binds it: this
// for QOR_AssociatedComponentExtent, the next for QOR_PrimordialToConcreteBasedOn.
void poolNames(const Walk& walk, Paths& out) { addNames(walk, ofPool, out); }
void driveNames(const Walk& walk, Paths& out) { addNames(walk, ofDrive, out); }

// clang-format off
constexpr MatchedRow matched[] = {
    {"QOR_StorageVolumeConcreteDependency",
     {"QOR_ConcreteStorageExtent", "Antecedent", "PoolId"}, {"QOR_StorageVolume", "Dependent", "DeviceID"}, Match::Text, false, inUse},
    {"QOR_ConcretePoolConcreteDependency",
     {"QOR_ConcreteStorageExtent", "Antecedent", "PoolId"}, {"QOR_ConcreteStoragePool", "Dependent", "InstanceID"}},
    {"QOR_CompositeExtentSystemDevice",
     {"QOR_ControllerComputerSystem", "GroupComponent", "Name", Cut::Field2},
     {"QOR_CompositeExtent", "PartComponent", "DeviceID", Cut::Field1}},
    {"QOR_ControllerVolumeSystemDevice",
     {"QOR_ControllerComputerSystem", "GroupComponent", "Name", Cut::Field2},
     {"QOR_StorageVolume", "PartComponent", "DeviceID", Cut::Field1}},
    {"QOR_PrimordialSettingsAssociatedToCapabilities",
     {"QOR_PrimordialStoragePoolCapabilities", "Antecedent", "InstanceID"},
     {"QOR_PrimordialFixedStorageSettings", "Dependent", "InstanceID", Cut::Field1}, Match::Text, false, byDefault},
    {"QOR_StorageVolumeAllocatedFromConcretePool",
     {"QOR_ConcreteStoragePool", "Antecedent", "InstanceID"},
     {"QOR_StorageVolume", "Dependent", "DeviceID"}, Match::Text, false, wholePool},
    {"QOR_PrimordialPoolElementCapabilities",
     {"QOR_PrimordialStoragePool", "ManagedElement", "InstanceID"},
     {"QOR_PrimordialStoragePoolCapabilities", "Capabilities", "InstanceID"}},
    {"QOR_ConcretePoolElementCapabilities",
     {"QOR_ConcreteStoragePool", "ManagedElement", "InstanceID"},
     {"QOR_ConcreteStoragePoolCapabilities", "Capabilities", "InstanceID"}},
    {"QOR_VolumeElementSettingData",
     {"QOR_StorageVolume", "ManagedElement", "DeviceID"},
     {"QOR_VolumeStorageSetting", "SettingData", "InstanceID"}, Match::Text, false, current},
    {"QOR_ConcreteSettingsAssociatedToCapabilities",
     {"QOR_ConcreteStoragePoolCapabilities", "Antecedent", "InstanceID"},
     {"QOR_ConcreteFixedStorageSettings", "Dependent", "InstanceID"}, Match::Text, false, byDefault},
    {"QOR_MediaPresent", {"QOR_DiskDrive", "Antecedent", "DeviceID"}, {"QOR_PrimordialStorageExtent", "Dependent", "DeviceID"}},
    {"QOR_AssociatedComponentExtent",
     {"QOR_ConcreteStoragePool", "GroupComponent", "InstanceID"},
     {"QOR_ConcreteStorageExtent", "PartComponent", "PoolId"}, Match::Text, false, nullptr, poolNames},
    {"QOR_AssociatedRemainingExtent",
     {"QOR_PrimordialStoragePool", "GroupComponent", "InstanceID", Cut::Field1},
     {"QOR_RemainingStorageExtent", "PartComponent", "SystemName", Cut::Field2}, Match::Number},
    {"QOR_ConcreteComponent",
     {"QOR_ConcreteStoragePool", "GroupComponent", "InstanceID"}, {"QOR_ConcreteStorageExtent", "PartComponent", "PoolId"}},
    {"QOR_PrimordialPoolToPrimordialExtentConcreteComponent",
     {"QOR_PrimordialStoragePool", "GroupComponent", "InstanceID"},
     {"QOR_PrimordialStorageExtent", "PartComponent", "DeviceID", Cut::Field1}},
    {"QOR_PrimordialAssociatedComponentExtent",
     {"QOR_PrimordialStoragePool", "GroupComponent", "InstanceID", Cut::Field1},
     {"QOR_PrimordialStorageExtent", "PartComponent", "SystemName", Cut::Field2}, Match::Number},
    {"QOR_PrimordialToConcreteBasedOn",
     {"QOR_PrimordialStorageExtent", "Antecedent", "DeviceID"},
     {"QOR_ConcreteStorageExtent", "Dependent", "DeviceID"}, Match::Always, false, onDrive, driveNames},
    {"QOR_VolumeToCompositeExtentBasedOn",
     {"QOR_CompositeExtent", "Antecedent", "DeviceID"}, {"QOR_StorageVolume", "Dependent", "DeviceID"}},
};

// The controller's number is enough to write its keys: 3 gives Name=qorController_3. The prefix
// has to agree with the SystemName in the service rows below.
constexpr char controllerKeys[] = "Name=qorController_{1},CreationClassName=QOR_ControllerComputerSystem";

// These rows carry templates for the keys of both ends. The cuts bring the ends to the same text:
// qorController_3 and StorageConfigurationService_3 both have 3 as their second field. The
// function at a row's end gets one instance, not a pair, so spaceConsumed fits here directly but
// needs wholePool in the matched table.
constexpr DerivedRow derived[] = {
    {"QOR_HostedPrimordialStoragePool",
     {"QOR_ControllerComputerSystem", "GroupComponent", "Name", Cut::Field2},
     {"QOR_PrimordialStoragePool", "PartComponent", "InstanceID"}, controllerKeys, "InstanceID={0}"},
    {"QOR_HostedConcreteStoragePool",
     {"QOR_ControllerComputerSystem", "GroupComponent", "Name", Cut::Field2},
     {"QOR_ConcreteStoragePool", "PartComponent", "InstanceID", Cut::Field1}, controllerKeys, "InstanceID={0}"},
    {"QOR_StorageConfigurationServiceHostedService",
     {"QOR_ControllerComputerSystem", "Antecedent", "Name", Cut::Field2},
     {"QOR_StorageConfigurationService", "Dependent", "Name", Cut::Field2}, controllerKeys,
     "Name=StorageConfigurationService_{1},SystemCreationClassName=QOR_ControllerComputerSystem,"
     "CreationClassName=QOR_StorageConfigurationService,SystemName=qorController_{1}"},
    {"QOR_StorageConfigurationServiceElementCapabilities",
     {"QOR_StorageConfigurationService", "ManagedElement", "Name", Cut::Field2},
     {"QOR_StorageConfigurationCapabilities", "Capabilities", "InstanceID", Cut::Field2},
     "Name=StorageConfigurationService_{1},SystemName=qorController_{1},"
     "CreationClassName=QOR_StorageConfigurationService,SystemCreationClassName=QOR_ControllerComputerSystem", "InstanceID={0}"},
    // A setting's identifier is that of its capabilities behind two words.
    {"QOR_PrimordialSettingsGeneratedFromCapabilities",
     {"QOR_PrimordialStoragePoolCapabilities", "Antecedent", "InstanceID"},
     {"QOR_PrimordialGeneratedStorageSettings", "Dependent", "InstanceID", Cut::Field3}, "InstanceID={1}", "InstanceID={0}", madeByClient},
    {"QOR_ConcreteSettingsGeneratedFromCapabilities",
     {"QOR_ConcreteStoragePoolCapabilities", "Antecedent", "InstanceID"},
     {"QOR_ConcreteGeneratedStorageSettings", "Dependent", "InstanceID", Cut::Field3}, "InstanceID={1}", "InstanceID={0}", madeByClient},
    {"QOR_ConcretePoolAllocatedFromPrimordialPool",
     {"QOR_PrimordialStoragePool", "Antecedent", "InstanceID"},
     {"QOR_ConcreteStoragePool", "Dependent", "InstanceID", Cut::Field1}, "InstanceID={1}", "InstanceID={0}", spaceConsumed},
};
// clang-format on

} // namespace

// Rows of matched compare the two ends, while rows of derived write their keys from templates.
// Each association stands in one of the two tables only.
void addBlockAssociations(Registry& registry) {
    registry.add(matched);
    registry.add(derived);
}

} // namespace qor::cim::fwf
