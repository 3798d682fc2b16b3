// The three kinds of association over classes with given instances: pairing, derived keys, and the walks from one end to the other.
#include <gtest/gtest.h>

#include "CIM_Providers/framework/DerivedAssociation.h"
#include "CIM_Providers/framework/FrameworkFacade.h"
#include "CIM_Providers/framework/MatchedAssociation.h"
#include "tests/cimframework/FixedPlugin.h"
#include "tests/util/HostFolder.h"

using namespace qor::cim::fwf;

namespace {

// Decides whether a pair of QOR_Checked stands, and adds a property to it. The mere presence of
// Broken counts, not its value: slot c carries an empty one and is still left out.
bool notBroken(const CIMInstance&, const CIMInstance& slot, Properties& further) {
    further.push_back(property<std::string>("Note", "checked"));
    return !slot.getPropertyByName("Broken");
}

// Adds to the pair only if the pool has a size. Pool 1_0 has none, so its pair shows no Space.
void space(const CIMInstance& pool, Properties& further) {
    if (const CIMProperty* size = pool.getPropertyByName("Size")) further.push_back(property<std::string>("Space", size->text()));
}

// Each row names the association and, for its two ends, the class, the role and mostly the
// property to compare. In QOR_Numbered the second fields are compared as numbers, so "d_1" meets
// "d_01", which as text it would not. The last flag of QOR_FirstSlot keeps a drive from being
// paired with more than one slot.
const MatchedRow matched[] = {
    {"QOR_DriveInSlot", {"QOR_Drive", "Antecedent", "Id"}, {"QOR_Slot", "Dependent", "Drive"}},
    {"QOR_FirstSlot", {"QOR_Drive", "Antecedent", "Id"}, {"QOR_Slot", "Dependent", "Drive"}, Match::Text, true},
    {"QOR_Checked", {"QOR_Drive", "Antecedent"}, {"QOR_Slot", "Dependent"}, Match::Always, false, notBroken},
    {"QOR_Numbered", {"QOR_Drive", "Antecedent", "Id", Cut::Field2}, {"QOR_Slot", "Dependent", "Drive", Cut::Field2}, Match::Number},
    {"QOR_Neighbour", {"QOR_Drive", "Antecedent", "Next"}, {"QOR_Drive", "Dependent", "Id"}},
};

// Here the keys of one end are built from those of the other. For pool "0_4" the first field, 0,
// goes into the pattern and gives the name system_0, while Kind is a fixed text.
const DerivedRow derived[] = {
    {"QOR_Hosted",
     {"QOR_System", "Group", "Name", Cut::Field2},
     {"QOR_Pool", "Part", "InstanceID", Cut::Field1},
     "Name=system_{1},Kind=QOR_System",
     "InstanceID={0}",
     space},
};

class AssociationTest : public testing::Test {
protected:
    AssociationTest() {
        // The drive with an empty Id, together with slot d below, shows whether two empty texts
        // are taken for a match.
        fill("QOR_Drive",
             {instance({key("Id", "d_1"), property<std::string>("Next", "d_2")}), instance({key("Id", "d_2")}), instance({key("Id", "")})});
        fill("QOR_Slot", {instance({key("Slot", "a"), property<std::string>("Drive", "d_2")}),
                          instance({key("Slot", "b"), property<std::string>("Drive", "d_2")}),
                          instance({key("Slot", "c"), property<std::string>("Drive", "d_01"), property<std::string>("Broken", "")}),
                          instance({key("Slot", "d"), property<std::string>("Drive", "")})});
        fill("QOR_System", {instance({key("Name", "system_0"), key("Kind", "QOR_System")}),
                            instance({key("Name", "system_1"), key("Kind", "QOR_System")})});
        // Pool 2_0 points to a system_2 that does not exist. It stands before 0_5 so that a walk
        // which stopped at it would be noticed.
        fill("QOR_Pool", {instance({key("InstanceID", "0_4"), property<std::string>("Size", "40")}), instance({key("InstanceID", "1_0")}),
                          instance({key("InstanceID", "2_0")}), instance({key("InstanceID", "0_5")})});
        registry->add(matched);
        registry->add(derived);
        // Comes last, so that the facade meets a registry that already holds the plugins and both
        // tables.
        PluginsManager::getInstance().publish(registry);
    }
    // The manager outlives the test; without this it would go on offering the instances of a
    // finished one.
    ~AssociationTest() override { PluginsManager::getInstance().publish(nullptr); }

    void fill(const char* cls, Instances instances) { registry->add(cls, std::make_unique<FixedPlugin>(std::move(instances))); }

    std::string all(const char* cls) {
        Instances found;
        facade.enumerateInstances({"h", "n", cls}, found);
        return text(found);
    }
    // Runs each walk twice, for instances and for names, and expects equal counts. Only the
    // instances are returned as text, so the cases below compare their content.
    std::string associators(const char* cls, const CIMObjectPath& source, const char* role = "", const char* resultRole = "",
                            const char* resultClass = "") {
        Instances found;
        facade.associators(source, cls, found, role, resultRole, resultClass);
        Paths names;
        facade.associatorsNames(source, cls, names, role, resultRole, resultClass);
        EXPECT_EQ(names.size(), found.size());
        return text(found);
    }

    std::shared_ptr<Registry> registry = std::make_shared<Registry>();
    // One object for the whole process. What it finds depends on the registry that the constructor
    // published.
    FrameworkFacade& facade = FrameworkFacade::getInstance();
};

TEST_F(AssociationTest, PairsByProperty) {
    const std::string a = "Antecedent->QOR_Drive.d_2 Dependent->QOR_Slot.a", b = "Antecedent->QOR_Drive.d_2 Dependent->QOR_Slot.b";
    EXPECT_EQ(all("QOR_DriveInSlot"), a + "\n" + b + "\n"); // two empty texts are no match
    EXPECT_EQ(all("QOR_FirstSlot"), a + "\n");
    EXPECT_EQ(all("QOR_Numbered"), "Antecedent->QOR_Drive.d_1 Dependent->QOR_Slot.c\n" + a + "\n" + b + "\n");

    Instances checked;
    // The class is asked for in lower case, and the paths that come back carry the name as it was
    // asked for.
    facade.enumerateInstances({"h", "n", "qor_checked"}, checked);
    // Three drives times the three slots that are not broken. The drives form the outer loop, so
    // index 3 is the first slot of the second drive.
    ASSERT_EQ(checked.size(), 9u);
    EXPECT_EQ(text(checked[3]), a + " Note=checked");
    EXPECT_EQ(checked[3].getPath().toString(),
              "//h/n:qor_checked.Antecedent=//h/n:QOR_Drive.Id=\"d_2\",Dependent=//h/n:QOR_Slot.Slot=\"a\"");

    Instances one;
    // The path alone must lead back to the same pair, including the Note that notBroken added.
    facade.getCIMInstance(checked[3].getPath(), one);
    EXPECT_EQ(text(one), text(checked[3]) + "\n");
}

TEST_F(AssociationTest, WalksByRole) {
    const CIMObjectPath drive("h", "n", "QOR_Drive", {key("Id", "d_2")}), otherCase("h", "n", "qor_drive", {key("Id", "d_2")});
    const std::string slots = "Slot=a Drive=d_2\nSlot=b Drive=d_2\n", first = "Id=d_1 Next=d_2\n";
    // These walks ignore letter case in the source class and in the roles, and a source that does
    // not exist simply finds nothing. For QOR_Neighbour the role decides the direction: d_2 is the
    // Dependent of d_1, but has no Next and so finds nothing as Antecedent.
    const struct {
        const char* cls;
        CIMObjectPath source;
        const char *role, *resultRole;
        std::string found;
    } cases[] = {
        {"QOR_DriveInSlot", drive, "", "", slots},
        {"QOR_DriveInSlot", otherCase, "ANTECEDENT", "dependent", slots},
        {"QOR_DriveInSlot", drive, "Dependent", "", ""},
        {"QOR_DriveInSlot", drive, "", "Antecedent", ""},
        {"QOR_DriveInSlot", {"h", "n", "QOR_Slot", {key("Slot", "b")}}, "", "", "Id=d_2\n"},
        {"QOR_DriveInSlot", {"h", "n", "QOR_Slot", {key("Slot", "x")}}, "", "", ""},
        {"QOR_Neighbour", drive, "", "", first}, // both ends of one class
        {"QOR_Neighbour", drive, "Dependent", "Antecedent", first},
        {"QOR_Neighbour", drive, "Antecedent", "", ""},
        {"QOR_Nothing", drive, "", "", ""},
    };
    // The difference of the addresses is the index of the case, printed if it fails.
    for (const auto& c : cases) EXPECT_EQ(associators(c.cls, c.source, c.role, c.resultRole), c.found) << &c - cases;

    Instances references;
    facade.references(drive, "QOR_DriveInSlot", "antecedent", references);
    EXPECT_EQ(references.size(), 2u);
    Paths names;
    facade.referencesNames(drive, "QOR_DriveInSlot", "dependent", names);
    EXPECT_TRUE(names.empty());
}

TEST_F(AssociationTest, DerivedKeys) {
    // The pool of a system that is not there is left out, and hides none behind it.
    EXPECT_EQ(all("QOR_Hosted"),
              "Group->QOR_System.system_0,QOR_System Part->QOR_Pool.0_4 Space=40\n"
              "Group->QOR_System.system_1,QOR_System Part->QOR_Pool.1_0\n"
              "Group->QOR_System.system_0,QOR_System Part->QOR_Pool.0_5\n");

    const CIMObjectPath system("h", "n", "QOR_System", {key("Name", "system_0"), key("Kind", "QOR_System")});
    const CIMObjectPath pool("h", "n", "QOR_Pool", {key("InstanceID", "1_0")});
    const std::string pools = "InstanceID=0_4 Size=40\nInstanceID=0_5\n";
    // Derived associations are stricter than matched ones: the role "group" and a source of class
    // "qor_pool" find nothing, though the result class may be written in either case.
    const struct {
        CIMObjectPath source;
        const char *role, *resultRole, *resultClass;
        std::string found;
    } cases[] = {
        {system, "", "", "", pools},
        {system, "Group", "Part", "qor_pool", pools},
        {system, "group", "", "", ""},
        {system, "Part", "", "", ""},
        {system, "", "Part", "qor_system", ""},
        {pool, "Part", "", "", "Name=system_1 Kind=QOR_System\n"},
        {{"h", "n", "qor_pool", {key("InstanceID", "1_0")}}, "", "", "", ""},
    };
    for (const auto& c : cases) EXPECT_EQ(associators("QOR_Hosted", c.source, c.role, c.resultRole, c.resultClass), c.found) << &c - cases;

    Instances found;
    // A source that is not there raises an exception here, where the matched kind gives an empty
    // answer.
    EXPECT_THROW(facade.associators({"h", "n", "QOR_Pool", {key("InstanceID", "9_9")}}, "QOR_Hosted", found, "", "", ""), CIMException);

    // Pool 1_0 belongs to system_1, so a pair with system_0 must not be made up from two valid
    // ends.
    Properties ends = {property<CIMObjectPath>("Group", system, true), property<CIMObjectPath>("Part", pool, true)};
    facade.getCIMInstance({"h", "n", "QOR_Hosted", ends}, found);
    EXPECT_TRUE(found.empty()); // both are there, but do not belong together
    // The keys stand in the other order than in the registered instance. The system is found all
    // the same, and the answer keeps the order of the request.
    ends[0] = property<CIMObjectPath>("Group", {"h", "n", "QOR_System", {key("Kind", "QOR_System"), key("Name", "system_1")}}, true);
    facade.getCIMInstance({"h", "n", "QOR_Hosted", ends}, found);
    EXPECT_EQ(text(found), "Group->QOR_System.QOR_System,system_1 Part->QOR_Pool.1_0\n");
    // The pair found before must go, or the check for an empty result below would fail.
    found.clear();
    // Leaves a path with one end only. That is answered with nothing, not with an exception.
    ends.pop_back();
    facade.getCIMInstance({"h", "n", "QOR_Hosted", ends}, found);
    EXPECT_TRUE(found.empty());
}

} // namespace
