// The links of the tree: who hears of new objects, what lookups find, and who deletes what.
#include <gtest/gtest.h>

#include <memory>
#include <string>
#include <vector>

#include "RaidModel/Interface/Adapter.h"
#include "RaidModel/Interface/Channel.h"
#include "RaidModel/Interface/ElementReader.h"
#include "RaidModel/Interface/FilterCollection.h"
#include "RaidModel/Interface/HardDrive.h"
#include "RaidModel/Interface/LogicalDrive.h"
#include "RaidModel/Interface/RaidObject.h"
#include "RaidModel/Interface/SASPhy.h"
#include "tests/model/TreeFrom.h"
#include "tests/model/Written.h"

namespace {

// Remembers of whom it was told.
struct Witness : RaidObject {
    std::string name;
    std::vector<std::string>* heard;
    Witness(std::string name, std::vector<std::string>* heard) : name(std::move(name)), heard(heard) {}
    ~Witness() override { heard->push_back("~" + name); }
    void descendantAdded(RaidObject* object) override { heard->push_back(name + "<" + static_cast<Witness*>(object)->name); }
};

Adapter* addAdapter(RaidObject& parent, std::uint32_t id) {
    auto* adapter = new Adapter;
    adapter->setAdapterType(EnumAdapterType{1280});
    adapter->getAddr().setAdapterID(id);
    parent.addChild(adapter);
    return adapter;
}

TEST(RaidObject, TellsEachAncestorOnceOfEachNewObject) {
    std::vector<std::string> heard;
    const std::uint32_t living = globalRaidObjectCounter;
    {
        Witness root("root", &heard);
        auto* middle = new Witness("middle", &heard);
        root.addChild(middle);
        auto* branch = new Witness("branch", &heard);
        auto* leaf = new Witness("leaf", &heard);
        branch->addChild(leaf);
        branch->addChild(new Witness("last", &heard));
        heard.clear();
        middle->addChild(branch);
        EXPECT_EQ(heard,
                  (std::vector<std::string>{"middle<branch", "root<branch", "middle<leaf", "root<leaf", "middle<last", "root<last"}));
        EXPECT_TRUE(root.isAncestorOf(leaf));
        EXPECT_EQ(leaf->getRoot(), &root);
        heard.clear();
        middle->deleteChild(leaf); // not a direct child
        EXPECT_TRUE(heard.empty());
        root.deleteChild(middle);
        EXPECT_EQ(heard, (std::vector<std::string>{"~leaf", "~last", "~branch", "~middle"}));
    }
    EXPECT_EQ(globalRaidObjectCounter, living);
}

TEST(RaidObject, InsertsAtAPositionOrAppends) {
    TextSystem root;
    for (std::uint32_t id : {1, 2, 3}) addAdapter(root, id);
    auto *first = new RaidObject, *last = new RaidObject;
    root.addChild(first, 0);
    root.addChild(last, 99);
    root.addChild(nullptr);
    EXPECT_EQ(root.getChild(0), first);
    EXPECT_EQ(root.getChild(4), last);
    EXPECT_EQ(root.getChild(5), nullptr);
}

TEST(RaidObject, FindsByAddress) {
    TextSystem root;
    Adapter* adapter = addAdapter(root, 0);
    addAdapter(root, 1);
    auto* channel = new SASChannel(adapter, 0, EnumSpeed{402});
    adapter->addChild(channel);
    auto* drive = new HardDrive;
    drive->getAddr().setDeviceID(7);
    channel->addChild(drive);
    auto* logical = new BasicLogicalDrive(adapter, nullptr, 3, logicalOptimal, raidLevel5, 0, 0, false, {}, false, false);
    adapter->addChild(logical);

    EXPECT_EQ(drive->getObject(0, kUnset, 3, kUnset, kUnset), logical); // under the whole root
    EXPECT_EQ(drive->getObject(1, kUnset, 3, kUnset, kUnset), nullptr);
    EXPECT_EQ(root.getObject(0, kUnset, kUnset, 0, 7), drive);
    EXPECT_EQ(logical->getObject(0, kUnset, kUnset, 0, 7), nullptr); // only below the object that is asked

    Addr2 address = drive->getAddr2();
    EXPECT_EQ(address.getStorLibType(), storLibQor);
    EXPECT_EQ(root.getObject(address), drive);
    EXPECT_EQ(adapter->getChild(address, false), nullptr);
    EXPECT_EQ(adapter->getChild(address, true), drive);
    address.setStorLibType(storLibNone);
    EXPECT_EQ(root.getObject(address), nullptr);
    EXPECT_EQ(root.getObject(address.getAdapterID(), kUnset, kUnset, 0, 7), drive);
}

TEST(RaidObject, CollectsDescendantsByClass) {
    const auto root = treeFrom(R"(<System><Controller controllerID="0"><Channel typeName="SASChannel" channelID="0">
        <HardDrive deviceID="4"><SASPhy phyID="0"/><SASPhy phyID="1"/></HardDrive><HardDrive deviceID="2"/>
        </Channel></Controller></System>)");
    std::vector<RaidObject*> found;
    root->getChildren(found, "PhysicalDevice", true, true);
    ASSERT_EQ(found.size(), 2u);
    root->getChildren(found, "HardDrive", true, true);
    EXPECT_EQ(found.size(), 2u); // they are in the list already
    EXPECT_EQ(found[0]->getSASPhys().size(), 2u);
    found.clear();
    root->getChildren(found, false, false);
    EXPECT_EQ(found.size(), 1u);

    FilterCollection all(root.get());
    EXPECT_EQ(all.size(), 7);
    EXPECT_EQ(all.apply("HardDrive", true), &all);
    EXPECT_EQ(all.elementAt(0)->getDeviceID(), 2u);
    EXPECT_EQ(all.elementAt(1)->getDeviceID(), 4u);
    EXPECT_EQ(all.elementAt(-1), nullptr);
    EXPECT_EQ(all.elementAt(2), nullptr);
    EXPECT_EQ(all.apply("SASPhy", false)->size(), 0); // filters add up
    EXPECT_EQ(each<HardDrive>(root.get())[0]->getDeviceID(), 4u);
    EXPECT_EQ(FilterCollection(nullptr).apply("HardDrive", true)->size(), 0);
}

// A device without a channel object must sort, not crash.
TEST(FilterCollection, PutsDevicesWithoutChannelLast) {
    RaidObject root;
    Channel channel(nullptr, 5, channelSAS, EnumSpeed{402});
    auto* lost = new HardDrive;
    auto* placed = new HardDrive;
    placed->channel = &channel;
    root.addChild(lost);
    root.addChild(placed);
    EXPECT_EQ(each<HardDrive>(&root, true), (std::vector<HardDrive*>{placed, lost}));
    root.deleteAllChildren();
}

struct Attached : Serializable {
    static constexpr ClassInfo kClass{"Attached", "Attached", &Serializable::kClass};
    const ClassInfo& classInfo() const override { return kClass; }
    void writeTo(Writer* writer) const override { writer->writeInt("extra", 1); }
};

TEST(RaidObject, WritesItsAddressAndReadsItBack) {
    RaidObject object;
    object.getAddr2() = Addr2(storLibQor, 0, kUnset, kUnset, 2, 3, 4294967296, kUnset, kUnset);
    EXPECT_EQ(fullTree(object),
              "<RaidObject typeName=\"RaidObject\" attachmentType=\"none\" storlibType=\"9\" controllerID=\"0\" "
              "channelID=\"2\" deviceID=\"3\" chunkID=\"4294967296\"/>\n");
    object.attach(new Attached);
    EXPECT_EQ(fullTree(object).substr(0, 81), "<RaidObject typeName=\"RaidObject\" attachmentType=\"Attached\" extra=\"1\" storlibType");
    EXPECT_EQ(userTree(object).substr(0, 49), "<RaidObject typeName=\"RaidObject\" storlibType=\"9\"");

    std::string text = fullTree(object);
    SimpleXmlParser parser(text.data(), static_cast<std::uint32_t>(text.size()));
    ASSERT_TRUE(parser.parseNext());
    RaidObject copy;
    readElement(parser, copy, "RaidObject");
    copy.build();
    EXPECT_TRUE(copy == object);
}

TEST(XmlTree, NestsAndIndents) {
    TextSystem root;
    Adapter* adapter = addAdapter(root, 0);
    adapter->addChild(new SASChannel(adapter, 0, EnumSpeed{402}));
    adapter->addChild(new SASPhy);
    std::string starts;
    const std::string text = fullTree(root);
    for (std::size_t at = 0; at < text.size(); at = text.find('\n', at) + 1)
        starts += text.substr(at, text.find_first_of(" >", text.find('<', at)) - at) + "\n";
    EXPECT_EQ(starts, "<System\n    <Controller\n        <Channel\n        <SASPhy\n    </Controller\n</System\n");
    EXPECT_EQ(userTree(root).find("SASPhy"), std::string::npos);
    EXPECT_NE(userTree(root).find("        <Channel typeName=\"SASChannel\""), std::string::npos);
}

// Text from outside decides neither how deep the stack grows nor what stays behind when it is malformed.
TEST(ElementReader, RefusesDeepNestingAndKeepsNothing) {
    const std::uint32_t living = globalRaidObjectCounter;
    const auto nested = [](int levels) {
        std::string text = "<System><Controller>";
        for (int i = 0; i < levels; ++i) text += "<LogicalDrive logicalDriveID=\"1\">";
        for (int i = 0; i < levels; ++i) text += "</LogicalDrive>";
        return text + "</Controller></System>";
    };
    EXPECT_EQ(each<LogicalDrive>(treeFrom(nested(16)).get(), false).size(), 16u);
    EXPECT_THROW(treeFrom(nested(17)), SimpleXmlException);
    EXPECT_THROW(
        treeFrom(
            "<System><Controller><Channel typeName=\"SASChannel\"><HardDrive deviceID=\"1\"><SASPhy a=\"1\"/></HardDrive><HardDrive b=x"),
        SimpleXmlException);
    EXPECT_EQ(globalRaidObjectCounter, living);
}

} // namespace
