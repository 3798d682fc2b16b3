// The root's list of controllers and its part of a configuration document.
#include <gtest/gtest.h>

#include <vector>

#include "RaidModel/Interface/Adapter.h"
#include "RaidModel/Interface/System.h"
#include "tests/model/TreeFrom.h"

namespace {

// Checks how a root lists the controllers beneath it at any depth, how deletion and a proxy change
// that list, and how a document text fills it. Trees come either from adapterOf and addChild or,
// through treeFrom, from a text. Controllers are made with plain new and handed to the tree; the
// tests do not delete them directly.
Adapter* adapterOf(int libraryType) {
    auto* adapter = new Adapter;
    adapter->getAddr2().setStorLibType(EnumStorLibType{libraryType});
    return adapter;
}

TEST(System, ListsControllersByLibraryType) {
    TextSystem root;
    Adapter *nine = adapterOf(9), *five = adapterOf(5), *otherNine = adapterOf(9), *thirteen = adapterOf(13);
    root.addChild(nine);
    root.addChild(five);
    root.addChild(otherNine);
    auto* group = new RaidObject;
    group->addChild(thirteen);
    root.addChild(group);
    // Sorted by type, not by insertion: 5, 9, 9, 13. The two nines keep the order in which they
    // were added, and thirteen is listed although it hangs under group.
    EXPECT_EQ(root.getAdapters(), (std::vector<Adapter*>{five, nine, otherNine, thirteen}));
    EXPECT_EQ(root.getAdapter(4), nullptr);

    root.DeleteAdapters(EnumStorLibType{9});
    EXPECT_EQ(root.getAdapters(), (std::vector<Adapter*>{five, thirteen}));
    // Counts direct children: five and group, with thirteen inside group.
    EXPECT_EQ(root.getChildCount(), 2);
    root.deleteChild(group); // and nothing stale stays in the list
    EXPECT_EQ(root.getAdapters(), (std::vector<Adapter*>{five}));
    root.deleteAllChildren();
    EXPECT_EQ(root.getNumAdapters(), 0u);
}

TEST(System, HandsChildrenToItsProxy) {
    TextSystem root, proxy;
    root.setProxy(&proxy);
    root.addChild(adapterOf(9));
    root.addChild(adapterOf(9), 0);
    EXPECT_EQ(root.getChildCount(), 0);
    EXPECT_EQ(proxy.getNumAdapters(), 2u);
}

TEST(System, ReadsADocument) {
    const auto root = treeFrom(R"(<?xml version="1.0"?><!-- saved --><Controller controllerID="3"/>
        <System typeName="System" site="a"><Other><Controller controllerID="4" controllerType="1280"></Controller></Other></System>
        <Controller controllerID="5"/>)");
    // Controller 3 stands before the System element and 4 inside Other, yet both are listed.
    ASSERT_EQ(root->getNumAdapters(), 2u); // what stands behind the root's end is not read
    EXPECT_EQ(root->getAdapter(0)->getAdapterID(), 3u);
    EXPECT_EQ(root->getAdapter(1)->getAdapterID(), 4u);
    EXPECT_STREQ(root->attributes.GetValue("site"), "a");
    EXPECT_EQ(treeFrom("")->getNumAdapters(), 0u);
}

} // namespace
