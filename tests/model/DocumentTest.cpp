// Whole configuration documents: every class written, read into a second tree and written again; and texts that are no documents.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <functional>
#include <regex>
#include <set>

#include "RaidModel/Interface/Adapter.h"
#include "RaidModel/Interface/AdapterFeatures.h"
#include "RaidModel/Interface/Array.h"
#include "RaidModel/Interface/Channel.h"
#include "RaidModel/Interface/Chunk.h"
#include "RaidModel/Interface/Enclosure.h"
#include "RaidModel/Interface/HardDrive.h"
#include "RaidModel/Interface/LogicalDrive.h"
#include "RaidModel/Interface/OtherDevices.h"
#include "RaidModel/Interface/SASConnector.h"
#include "RaidModel/Interface/SASPhy.h"
#include "RaidModel/Interface/SES2EnclosureDevice.h"
#include "RaidModel/Interface/SESElement.h"
#include "tests/model/TreeFrom.h"
#include "tests/model/Written.h"

namespace {

// Builds a controller tree with many classes of objects, writes it as a document, reads that into
// a second tree and compares the two by class names and by text. Further tests add objects that
// cannot come back as they were, and state exactly how the text changes. The rest feed in
// documents that are cut short, malformed, deeply nested or full of extreme numbers. They use a
// count of living objects to show that nothing stays behind, whether the reader throws or returns
// a tree.
SASPhy* phy(std::uint32_t id) {
    auto* made = new SASPhy;
    made->getAddr().setSASPhyID(id);
    made->SASaddress = "5000C500A1B2C3D4";
    return made;
}

// Records one segment under both the drive and the logical drive. Each parent gets its own chunk,
// since a single object would be owned twice.
void addSegment(HardDrive* drive, LogicalDrive* consumer, std::uint64_t start) {
    for (RaidObject* parent : {(RaidObject*)drive, (RaidObject*)consumer})
        parent->addChild(new Chunk(drive, consumer, start, 5'000'000'000, chunkSegment, 0, chunkPresent, 1, 2));
}

// A controller with one object of each class that comes back from a document as it was.
std::unique_ptr<System> everyClass() {
    auto system = std::make_unique<TextSystem>();
    // The version strings contain angle brackets, an ampersand and quotation marks, so every round
    // trip also tests the escaping inside attributes.
    auto* controller = new Adapter(1280, 1, controllerOptimal, "B<1>", "F&2", "D\"3\"", 4, true, 5, 6, 7, 8, 9, 10, 11);
    system->addChild(controller);
    controller->alarmState = alarmOff;
    controller->autoFailoverEnabled = false;
    controller->defaultLDTaskPriority = priorityHigh;
    controller->ddrCachePreservationEnabled = true;
    // Only the second entry is filled, so the position of an entry has to survive along with its
    // values.
    controller->onBoardExpanders[1] = {1, 2, 3, 4, 5, 6, 7, 255};
    controller->addChild(phy(3));
    auto* connector = new SASConnector;
    connector->connectorID = 1;
    connector->connectorName = "CN1";
    controller->addChild(connector);

    // The SCSI channel is added first, so it is channel 0, which the case with a bare
    // PhysicalDevice relies on.
    auto* scsi = new SCSIChannel(controller, 0, 7, EnumSpeed{3});
    auto* sata = new SATAChannel(controller, 1, EnumSpeed{301}, 4);
    auto* sas = new SASChannel(controller, 2, EnumSpeed{402});
    for (Channel* channel : {(Channel*)scsi, (Channel*)sata, (Channel*)sas}) controller->addChild(channel);

    auto* enclosure = new Enclosure(controller, scsi, 6, "V", "M", "F", nullptr, driveReady, "S");
    scsi->addChild(enclosure);
    auto* config = new SafteConfig;
    config->fanCount = 1;
    enclosure->addChild(config);
    auto* label = new ZamFruInfo;
    label->setVendor("V&V");
    (new SafteFan(enclosure, SafteFan::malfunctioning, 0))->setZamFruInfo(label);
    // SAF-TE items file themselves with the enclosure given to their constructor, so no addChild
    // follows. The configuration page above does need one.
    new SaftePowerSupply(enclosure, SaftePowerSupply::notPresent, 0);
    new SafteSlot(enclosure, 3, 5, 0);
    new SafteTempSensor(enclosure, -4, true, 0);

    sata->addChild(new CDROMDrive(controller, sata, 1, "V", "M", "S", "F", "R"));
    sata->addChild(new TapeDrive(controller, sata, 2, "V", "M", "S", "F", "R"));
    sata->addChild(new OtherDevice(controller, sata, 3, deviceChanger, "V", "M", "S", "F", "R"));

    auto* shelf = new SES2EnclosureDevice(controller, sas, 9, "V", "M", "F", nullptr, driveReady, "S");
    sas->addChild(shelf);
    shelf->addChild(new SESElement(1, "Fan", sesCooling));
    auto* slot = new SESDeviceSAS(1, "Slot 01", false, true, false, 2, {}, 4, 1);
    auto* arraySlot = new SESArrayDeviceSAS(1, "Slot 02", false, true, false, 3, {}, 5, 1);
    for (RaidObject* element : {(RaidObject*)slot, (RaidObject*)arraySlot}) {
        shelf->addChild(element);
        // Each slot gets a phy of its own; a shared one would have two parents.
        element->addChild(phy(4));
    }

    std::vector<HardDrive*> drives;
    for (std::uint32_t id = 0; id < 3; ++id) {
        drives.push_back(new HardDrive(controller, sas, id, 7'000'000'000, driveReady, "VENDOR", "A&B <C>", "SN", "FW", true,
                                       driveWriteBack, true, true, false, "FRU", true));
        sas->addChild(drives.back());
        drives.back()->addChild(phy(id));
        drives.back()->setEnclosureID(0);
        drives.back()->setSlotID(id);
        drives.back()->setWWN0(0xc5005000 + id);
    }
    auto* plain = new BasicLogicalDrive;
    auto* volume = new BasicLogicalDrive;
    auto* member = new BasicLogicalDrive;
    std::uint32_t id = 0;
    for (BasicLogicalDrive* drive : {plain, volume, member}) {
        drive->adapter = controller;
        // The ID goes up here, before uniqueID uses it: the first drive has logical drive ID 0 and
        // unique ID 0x12ab0001.
        drive->getAddr().setLogicalDriveID(id++);
        drive->raidLevel = raidLevel1;
        drive->uniqueID = 0x12ab0000 + id;
        // This size does not fit into 32 bits, so a narrower field on the way out or in would
        // show.
        drive->dataSpace = 3'000'000'000'000;
        drive->snapshotType = 1;
        drive->isTessel = true;
        drive->setName("R&D 'x'");
    }
    controller->addChild(plain);
    controller->addChild(volume);
    // The member goes below the volume and not below the controller, so the document also has a
    // logical drive inside another.
    volume->addChild(member);
    addSegment(drives[0], plain, 64);
    addSegment(drives[1], plain, 64);
    // The third drive has no data segment and serves as the spare whose assignment the user form
    // must bring back.
    plain->addAssignedSpare(drives[2]);
    return system;
}

// Gathers type names from the whole tree into a set, so it tells which classes occur but not how
// often. The comparison of texts covers the numbers.
std::set<std::string> classesOf(const System& system) {
    std::vector<RaidObject*> objects;
    system.getChildren(objects, true, false);
    std::set<std::string> names;
    for (const RaidObject* object : objects) names.insert(object->typeName());
    return names;
}

} // namespace

TEST(Document, ComesBackWithEveryClass) {
    const auto original = everyClass();
    const std::string written = fullTree(*original);
    const auto read = treeFrom(written);
    EXPECT_EQ(classesOf(*read), classesOf(*original));
    EXPECT_EQ(fullTree(*read), written);
    // A second trip gives the same text again, so repeated saving and loading does not drift.
    EXPECT_EQ(fullTree(*treeFrom(fullTree(*read))), written);

    const auto saved = treeFrom(userTree(*original));
    LogicalDrive* drive = saved->getAdapter(0)->getLogicalDrive(0);
    ASSERT_TRUE(drive);
    EXPECT_STREQ(drive->getName(), "R&D 'x'");
    // This compares pointers: the spare must be the very drive object in the new tree that the
    // controller lists, not another with the same ID.
    EXPECT_EQ(drive->getAssignedSpare(0), saved->getAdapter(0)->getHardDrive(2));
    EXPECT_EQ(saved->getAdapter(0)->getNumHardDrives(), 3u);
}

// The other classes have no reader, or share one with another class. Nothing else changes for them.
TEST(Document, LosesOnlyWhatHasNoReader) {
    const auto add = [](RaidObject* parent, RaidObject* child) { parent->addChild(child); };
    // Each case adds one object, then turns the text written into the text expected after reading,
    // by replacing a pattern. An empty replacement removes the element's whole line, line end
    // included. In the last two, $1 puts back the attributes between type name and protocol, so
    // only the name changes and the protocol goes.
    const struct {
        std::function<void(Adapter*)> extend;
        const char *written, *comesBackAs;
    } cases[] = {
        {[&](Adapter* a) { add(a, new Array(a, 1, 2, 3, 4)); }, " *<Array .*\n", ""},
        {[&](Adapter* a) { add(a, new PreservedLogicalDrive(1, 2, 3, 4)); }, " *<PreservedLogicalDrive .*\n", ""},
        {[&](Adapter* a) { add(a, new Channel(a, 5, channelSCSI, EnumSpeed{kUnset})); }, " *<Channel typeName=\"Channel\".*\n", ""},
        {[&](Adapter* a) { add(a->getEnclosure(0), new SafteStatus); }, " *<SafteStatus .*\n", ""},
        {[&](Adapter* a) { new EnclosureItem(a->getEnclosure(0), EnclosureItem::fan, 1); }, " *<EnclosureItem .*\n", ""},
        {[&](Adapter* a) { add(a, new LogicalDrive(a, 9)); }, "typeName=\"LogicalDrive\"", "typeName=\"BasicLogicalDrive\""},
        {[&](Adapter* a) {
             // A bare PhysicalDevice has no element reader of its own and returns as an
             // OtherDevice under RemovableDrive.
             add(a->getChannel(0), new PhysicalDevice(a, a->getChannel(0), 1, deviceDisk, "V", "M", "S", "F", driveReady, "R"));
         },
         "PhysicalDevice typeName=\"PhysicalDevice\"", "RemovableDrive typeName=\"OtherDevice\""},
        {[&](Adapter* a) { add(a->getSES2EnclosureDevice(0), new SESDevice(1, "Bay", sesProtocolUnknown)); },
         "\"SESDevice\"(.*) protocolIdentifier=\"15\"", "\"SESElement\"$1"},
        {[&](Adapter* a) { add(a->getSES2EnclosureDevice(0), new SESArrayDevice(1, "Bay", sesProtocolUnknown)); },
         "\"SESArrayDevice\"(.*) protocolIdentifier=\"15\"", "\"SESElement\"$1"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.written);
        // Every case starts from a new tree, so additions do not pile up.
        const auto system = everyClass();
        c.extend(system->getAdapter(0));
        const std::string written = fullTree(*system), expected = std::regex_replace(written, std::regex(c.written), c.comesBackAs);
        // If the pattern matched nothing, the case would expect an unchanged document and no
        // longer test its loss.
        EXPECT_NE(expected, written);
        EXPECT_EQ(fullTree(*treeFrom(written)), expected);
    }
}

// The reader would take each of these for a smaller configuration, so whoever acts on a document asks first.
TEST(Document, IsNotWholeWhenCutOffOrWithoutAnyOfItsEndTags) {
    // The comment contains the text of the final end tag, so a mere search for that text would
    // take a cut document for a whole one.
    const std::string document = "<?xml version=\"1.0\" ?>\n<!-- </System> -->\n" + fullTree(*everyClass());
    // An exception counts as not whole, because a cut may fall inside a tag, where the parser
    // throws.
    const auto whole = [](const std::string& text) {
        try {
            return hasAllEndTags(text);
        } catch (const SimpleXmlException&) {
            return false;
        }
    };
    EXPECT_TRUE(whole(document));
    // Cuts at every seventh length, from the empty text up to just before the last bracket. The
    // next line cuts off that bracket alone.
    for (std::size_t length = 0; length < document.rfind('>'); length += 7) EXPECT_FALSE(whole(document.substr(0, length))) << length;
    EXPECT_FALSE(whole(document.substr(0, document.rfind('>'))));
    // The search starts at the System element and so passes over the end tag inside the leading
    // comment. Each turn moves to the next end tag, until find returns npos.
    for (std::size_t at = document.find("<System"); (at = document.find("</", at + 1)) != document.npos;) {
        // Erases exactly one end tag from a copy: if it starts at 100 and its bracket is at 108,
        // 108 + 1 - 100 = 9 characters go.
        EXPECT_FALSE(whole(std::string(document).erase(at, document.find('>', at) + 1 - at))) << at;
        // A comment that never ends swallows this end tag and all that follow.
        EXPECT_FALSE(whole(std::string(document).insert(at, "<!-- never closed "))) << at;
    }
}

// Each gives an exception or a tree; nothing may stay behind, crash, hang or use the whole stack.
TEST(Document, SurvivesTextsFromOutside) {
    const std::string document = fullTree(*everyClass());
    // Opens the given number of elements and closes none. The type name matters for Channel, which
    // is not built without a known one.
    const auto nested = [](const char* element, int levels) {
        std::string text = "<System><Controller>";
        for (int i = 0; i < levels; ++i) text += std::string("<") + element + " typeName=\"SASChannel\">";
        return text;
    };
    // The tree behind the document is already deleted here, so any later rise of the counter comes
    // from the texts under test.
    const std::uint32_t living = globalRaidObjectCounter;
    // Tells whether reading or writing threw. An accepted tree is also written in both forms, to
    // show that it can be used. It is destroyed at the end of the try block, before the objects
    // are counted. Only SimpleXmlException is caught; any other type fails the test.
    const auto rejected = [&](const std::string& text) {
        bool threw = false;
        try {
            const auto system = treeFrom(text);
            fullTree(*system);
            userTree(*system);
        } catch (const SimpleXmlException&) {
            threw = true;
        }
        EXPECT_EQ(globalRaidObjectCounter, living) << text.substr(0, 80);
        return threw;
    };
    // Sixteen logical drives inside each other are accepted and seventeen are not. The missing end
    // tags are no reason for rejection here.
    EXPECT_FALSE(rejected(nested("LogicalDrive", 16)));
    EXPECT_TRUE(rejected(nested("LogicalDrive", 17)));
    EXPECT_TRUE(rejected(nested("LogicalDrive", 100'000)));
    // The result is left open for these three: a tree and an exception are both fine, as long as
    // the stack holds and no object remains.
    rejected(nested("Unknown", 100'000));
    rejected(nested("Channel", 100'000));
    rejected(nested("HardDrive", 100'000));

    EXPECT_TRUE(rejected("<System><Controller a=b></Controller></System>"));
    // The error comes three levels down, when channel, drive and phy are already under
    // construction, so all of them have to be released.
    EXPECT_TRUE(rejected("<System><Controller><Channel typeName=\"SASChannel\"><HardDrive deviceID=\"1\"><SASPhy a=1/>"));
    // The a=b that is an error inside a tag does no harm inside a comment, nor do slashes and
    // brackets there.
    EXPECT_FALSE(rejected("<!-- a=b / <x> --><System><!-- (tz=1/2) --><Controller><!-- a=b --></Controller></System>"));
    // Unknown or unfinished entities and a list without usable numbers do not make the document
    // fail.
    EXPECT_FALSE(rejected("<System><Controller biosVersion=\"&bad; &amp &#60; &\" onBoardExpanders=\",,,zz\"/></System>"));

    // Cut off anywhere, and with every number out of range.
    for (std::size_t length = 0; length < document.size(); length += 97) rejected(document.substr(0, length));
    // Replaces every value that consists of digits alone: by a number beyond 64 bits, a negative
    // one, the largest 64-bit one, an empty text and a list with a gap. Each must still give a
    // tree, since a bad number is not a syntax error.
    for (const char* number : {"\"99999999999999999999999\"", "\"-1\"", "\"18446744073709551615\"", "\"\"", "\"1,,2,99999999999,\""})
        EXPECT_FALSE(rejected(std::regex_replace(document, std::regex("\"[0-9]+\""), number))) << number;
}

TEST(Document, ReadsEntitiesCommentsAndHugeNumbers) {
    const auto system = treeFrom(R"(<?xml version="1.0"?><!-- x --><System><Controller biosVersion="&lt;&amp;amp;&gt;" maxID="99999999999">
        <Channel typeName="SASChannel"><!-- "<HardDrive>" --><HardDrive size="18446744073709551615" assignedTo="1"><!-- / --></HardDrive>
        </Channel></Controller></System>)");
    Adapter* controller = system->getAdapter(0);
    // Entities are decoded once: the doubly escaped ampersand becomes the text &amp; and is not
    // decoded again.
    EXPECT_STREQ(controller->getBiosVersion(), "<&amp;>");
    // A number too large for the field becomes the field's maximum and does not wrap.
    EXPECT_EQ(controller->maxID, INT32_MAX);
    // The drive named inside the comment is not counted.
    ASSERT_EQ(controller->getNumHardDrives(), 1u);
    HardDrive* drive = controller->getHardDrive(0);
    EXPECT_EQ(drive->getSize(), UINT64_MAX);
    // With the largest possible size and nothing reserved, start plus length only just fits into
    // 64 bits, so any further addition would overflow.
    drive->InitFreeSpace(0);
    EXPECT_EQ(drive->freeSpace.BigFreeNumSectors(), UINT64_MAX);
}
