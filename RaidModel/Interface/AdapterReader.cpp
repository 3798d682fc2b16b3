// Reads a controller with everything below it from a configuration document.
#include <memory>
#include <string>
#include <string_view>

#include "RaidModel/Interface/Adapter.h"
#include "RaidModel/Interface/AdapterFeatures.h"
#include "RaidModel/Interface/Channel.h"
#include "RaidModel/Interface/ElementReader.h"
#include "RaidModel/Interface/HardDrive.h"
#include "RaidModel/Interface/LogicalDrive.h"
#include "RaidModel/Interface/SASConnector.h"
#include "RaidModel/Interface/SASPhy.h"

namespace {

// One record of the RAID support list, in list order. Levels without a choice of stripe size have size 1.
constexpr struct SupportRow {
    // Part of attribute names: "feat", "featExpand" and "featMorph" are joined with it, so its
    // spelling decides which attributes are looked up.
    const char* name;
    EnumRaidLevel level;
    // Also serves as the maximum where maxMembers is null: Raid1 takes 2 at least and 2 at most.
    std::int32_t minMembers;
    const char* maxMembers; // the attribute that tells; null: as many as at least
    // Without `striped` both stripe limits become 1; without `spares` the level gets 0 dedicated
    // spares whatever the controller allows.
    bool striped, spares;
} kSupport[] = {
    {"Raid0", raidLevel0, 2, "maxRaid0Members", true, false},
    {"Raid1", raidLevel1, 2, nullptr, false, true},
    {"Raid5", raidLevel5, 3, "maxRaid5Members", true, true},
    {"Raid10", raidLevel10, 4, "maxRaid10Members", true, true},
    {"Raid50", raidLevel50, 6, "maxRaid50Members", true, true},
    {"SimpleVolume", raidLevelSimpleVolume, 1, nullptr, false, false},
    {"SpannedVolume", raidLevelSpannedVolume, 2, "maxSpannedVolumeMembers", false, false},
    {"RaidVolume", raidLevelRaidVolume, 2, "maxRaidVolumeMembers", false, true},
    {"Raid5EE", raidLevel5EE, 3, "maxRaid5Members", true, true},
    {"Raid6", raidLevel6, 4, "maxRaid6Members", true, true},
    {"Raid6RS", raidLevel6RS, 4, "maxRaid6Members", true, true},
    {"Raid60", raidLevel60, 8, "maxRaid60Members", true, true},
    {"Raid60RS", raidLevel60RS, 8, "maxRaid60Members", true, true},
    {"Raid1E", raidLevel1E, 3, "maxRaid1EMembers", true, true},
};

// The order in which targetsOf lists its results, which differs from that of the support list.
// Each level here also has a row in kSupport, because nameOf takes the name for the attribute from
// there.
constexpr EnumRaidLevel kTargets[] = {
    raidLevel0,
    raidLevel1,
    raidLevel1E,
    raidLevel5,
    raidLevel5EE,
    raidLevel6,
    raidLevel6RS,
    raidLevel10,
    raidLevel50,
    raidLevel60,
    raidLevel60RS,
    raidLevelSimpleVolume,
    raidLevelSpannedVolume,
    raidLevelRaidVolume,
};

// A level without a row gives an empty text.
std::string nameOf(EnumRaidLevel level) {
    for (const SupportRow& row : kSupport)
        if (row.level == level) return row.name;
    return {};
}

// The levels to which a logical drive of this level can be changed; its own comes first when it can be expanded.
std::vector<EnumRaidLevel> targetsOf(const SupportRow& row, const XmlAttributeList_C& attributes) {
    std::vector<EnumRaidLevel> targets;
    if (attributes.GetLong((std::string("featExpand") + row.name).c_str())) targets.push_back(row.level);
    // `target` is a copy, so the swap below changes this one pass and not the table.
    for (EnumRaidLevel target : kTargets) {
        // Both levels are still tried once each, but for RAID 0 the place of raidLevel5 tests
        // raidLevel5EE and the other way round.
        if (row.level == raidLevel0 && (target == raidLevel5 || target == raidLevel5EE)) // in the other order there
            target = target == raidLevel5 ? raidLevel5EE : raidLevel5;
        // From RAID 6 and 6RS a change to 5EE is not offered, even if the attribute for it is set.
        if ((row.level == raidLevel6 || row.level == raidLevel6RS) && target == raidLevel5EE) continue;
        // For the row Raid5 and the target raidLevel6 the attribute is "featMorphRaid5ToRaid6"; a
        // value other than 0 admits the target.
        if (attributes.GetLong((std::string("featMorph") + row.name + "To" + nameOf(target)).c_str())) targets.push_back(target);
    }
    return targets;
}

// Two hexadecimal digits for each byte, the names separated by commas. A byte without digits is 0.
void readExpanders(std::string_view text, std::array<std::array<unsigned char, 8>, 2>& wwns) {
    // What follows the first 255 characters is dropped. Two full names with their comma need 33.
    text = text.substr(0, 255);
    // When the text runs out, the remaining names keep the bytes they had; they are not cleared.
    for (auto& wwn : wwns) {
        if (text.empty()) return;
        // Without a comma `find` gives npos, and the group is all that is left.
        const std::string_view group = text.substr(0, text.find(','));
        // substr throws when it starts past the end, so the start is held at the group's size,
        // where it yields an empty text. "5000" gives 0x50, 0x00 and then six zeros; digits after
        // the sixteenth are ignored.
        for (std::size_t i = 0; i < wwn.size(); ++i)
            wwn[i] = parseNumber<std::uint8_t>(std::string(group.substr(std::min(2 * i, group.size()), 2)).c_str(), 16);
        // Steps over the group and its comma. The last group has no comma, and removing more than
        // the text holds would be undefined.
        text.remove_prefix(std::min(group.size() + 1, text.size()));
    }
}

} // namespace

Adapter::Adapter(SimpleXmlParser& parser) { Adapter::build(parser); }

// The callback turns each known child element into an object made from the same parser and adds it
// to this controller. Only then does build() derive the controller's own state, and the links of
// the dedicated spares come last.
void Adapter::build(SimpleXmlParser& parser) {
    readElement(parser, *this, serializedName(), idType | idController, [&](std::string_view tag) {
        // The class of a channel is chosen by its typeName, which has to be the parser's current
        // attribute at this point. The name need only contain one of the three texts; a channel
        // with no match adds no child.
        if (tag == "Channel" && parser.nameIs("typeName") && parser.getValue()) {
            const std::string_view type = parser.getValue();
            if (type.find("SCSIChannel") != type.npos)
                addChild(new SCSIChannel(this, parser));
            else if (type.find("SATAChannel") != type.npos)
                addChild(new SATAChannel(this, parser));
            else if (type.find("SASChannel") != type.npos)
                addChild(new SASChannel(this, parser));
        } else if (tag == "LogicalDrive") {
            addChild(new BasicLogicalDrive(this, parser));
        } else if (tag == "SASPhy") {
            addChild(new SASPhy(parser));
        } else if (tag == "SASConnector") {
            addChild(new SASConnector(parser));
        }
    });
    build();
    // Dedicated spares know their logical drives by number alone until all of them are there.
    for (HardDrive* drive : hardDrives)
        if (drive->getSpareType() == spareDedicated) drive->linkAssigned(logicalDrives);
}

// Derives the controller's state from the attributes already held, without a parser. Features, the
// `untold` bits and the support list are started afresh on each run, while priority and cache
// preservation keep their value when the document gives no usable one.
void Adapter::build() {
    const auto text = [&](const char* name) { return std::string_view(attributes.GetValue(name)); };

    features = std::make_unique<AdapterFeatures>();
    features->initFromXML(attributes);
    RaidObject::build();
    // A priority outside priorityLow to priorityHigh is ignored, so the cast yields only levels
    // within that range.
    if (const std::int32_t priority = attributes.GetLong("defaultLDTaskPriority");
        attributes.Exists("defaultLDTaskPriority") && priority >= priorityLow && priority <= priorityHigh)
        defaultLDTaskPriority = static_cast<EnumPriorityLevel>(priority);
    // Two spellings are accepted for each state. Any other text changes nothing.
    const std::string_view preservation = text("ddrCachePreservationEnabled");
    if (preservation == "Enabled" || preservation == "true") ddrCachePreservationEnabled = true;
    if (preservation == "Disabled" || preservation == "false") ddrCachePreservationEnabled = false;
    readExpanders(text("onBoardExpanders"), onBoardExpanders);
    // Collects a bit for each setting the document is silent about, so that its field is not
    // mistaken for a value that was read. Failover counts as told if either of its two names is
    // present.
    untold = 0;
    if (!attributes.Exists("automaticFailOver") && !attributes.Exists("autoFailoverEnabled")) untold |= untoldFailover;
    if (!attributes.Exists("copyBackEnabled")) untold |= untoldCopyBack;
    if (!attributes.Exists("dataScrubbingActive")) untold |= untoldScrub;
    if (!attributes.Exists("dataScrubRate")) untold |= untoldScrubRate;

    // Without this a second run would append every level again.
    raidSupportList.clear();
    const auto spares = static_cast<std::int32_t>(attributes.GetULong("maxDedicatedSparesPerLogicalDrive"));
    for (const SupportRow& row : kSupport) {
        // A simple volume gets its record without a feature attribute; the other levels need
        // theirs to be other than 0.
        if (row.level != raidLevelSimpleVolume && !attributes.GetLong((std::string("feat") + row.name).c_str())) continue;
        // Raid1 becomes stripe sizes 1 to 1, members 2 to 2 and the controller's number of spares.
        // Raid0 gets the controller's stripe limits, at least 2 members, at most
        // "maxRaid0Members", and no spares.
        raidSupportList.push_back({row.level, row.striped ? minStripeSize : 1, row.striped ? maxStripeSize : 1, row.minMembers,
                                   row.maxMembers ? attributes.GetLong(row.maxMembers) : row.minMembers, row.spares ? spares : 0,
                                   targetsOf(row, attributes)});
    }
}
