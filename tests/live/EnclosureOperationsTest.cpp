// SES-2 enclosures of a controller: elements, lights and alarms, and pages that are not there.
#include <tuple>

#include "RaidModel/Implementation/Qor/QorChannel.h"
#include "RaidModel/Implementation/Qor/QorEnclosure.h"
#include "RaidModel/Implementation/Qor/QorSES2EnclosureDevice.h"
#include "storlib/util/SCSICommand.h"
#include "tests/live/LiveController.h"

namespace {

// Runs enclosure operations against a simulated controller and compares what the library believes
// with what the simulator did. does() changes an answer of the controller, renew() takes a new
// snapshot under it, and answersAgain() brings the normal answers back, so the order of these
// calls decides what a test sees. enclosure() reads the library's model, blinks() the simulator's
// own drives, and log() and sent() show which commands went out.
class EnclosureOperations : public LiveController {
protected:
    QorSES2EnclosureDevice& enclosure(std::uint32_t i) const {
        return static_cast<QorSES2EnclosureDevice&>(*controller().ses2EnclosureDevices.at(i));
    }
    std::uint8_t blinks(std::uint32_t target) const {
        for (const auto& drive : uvosim::controller().drive)
            if (drive.here() && drive.info.target == target) return drive.blinks;
        // Not zero, so that a target without a drive is not mistaken for one whose light is off.
        return 255;
    }
};

TEST_F(EnclosureOperations, ElementsShowTheirState) {
    const QorSES2EnclosureDevice& e = enclosure(1);
    EXPECT_STREQ(e.getVendor(), "SIMULATE");
    EXPECT_EQ(e.getRirEnclosureID(), 1u);
    EXPECT_EQ(e.getFanCount(), 2);
    EXPECT_EQ(e.getPowerSupplyCount(), 2);
    EXPECT_EQ(e.getTempSensorCount(), 1);
    EXPECT_EQ(e.getFanStatus(1), std::uint32_t{sesOK});
    // The status code is in the low four bits; the others carry flags and are masked out.
    EXPECT_EQ(e.getSESArrayDeviceSAS(0)->getStatus() & 0xF, std::uint32_t{sesOK});
    EXPECT_EQ(e.getSESArrayDeviceSAS(7)->getStatus() & 0xF, std::uint32_t{sesNotInstalled});
    EXPECT_EQ(e.getPage0E().getByte(19), 2); // the buffer for its firmware
}

TEST_F(EnclosureOperations, AreKnownByTheirAddressOrName) {
    const auto numbers = [&] { // that the firmware has given to the enclosures at targets 30 and 31
        renew();
        std::map<std::uint32_t, std::uint32_t> list;
        for (const SES2EnclosureDevice* e : controller().ses2EnclosureDevices)
            list[e->getDeviceID()] = static_cast<const QorSES2EnclosureDevice*>(e)->getRirEnclosureID();
        return list;
    };
    auto& first = uvosim::enclosures(uvosim::controller()).at(0)->info;
    auto& second = uvosim::enclosures(uvosim::controller()).at(1)->info;
    // With the numbers exchanged, target 30 has number 1 and target 31 has number 0. Counting the
    // enclosures in order would now give the wrong result.
    std::swap(first.enclosure, second.enclosure);
    const std::map<std::uint32_t, std::uint32_t> known{{30, 1}, {31, 0}};
    const std::pair<const char*, const char*> answers[] = {
        {"w6=1", "w5=0"},  // they are of another kind
        {"w0=18", "w5=0"}, // nobody knows the question
        {"w4=99", "w2=77"},
        {"w4=30", "w5=0"}, // both at one address
    };
    for (const auto& [one, other] : answers) {
        // Drops the altered words of the previous row, which would otherwise stay in force beside
        // the new ones.
        answersAgain();
        does({"override", "500/12/458752", one, other});
        EXPECT_EQ(numbers(), known) << one;
    }
    // The last row's answer still holds, so neither the address nor the device number tells the
    // two apart. Both then vanish from the list, since a guess could light up the wrong enclosure.
    std::ranges::copy(first.sasAddress[0], second.sasAddress[0]);
    EXPECT_TRUE(numbers().empty()) << "nothing may be sent to the other one";
}

TEST_F(EnclosureOperations, DrivesBlinkByTheirSlots) {
    ASSERT_EQ(library.identifyDevice(drive(10), identifyBlink), Ret());
    EXPECT_TRUE(blinks(10));
    EXPECT_FALSE(blinks(11));
    ASSERT_EQ(library.identifyDevice(drive(10), identifyStop), Ret());
    EXPECT_FALSE(blinks(10));

    // Only the first and fourth parts are set, so this names a whole channel and no drive. All
    // twelve targets from 8 to 19 have to blink.
    const Addr channel(0, kUnset, kUnset, 0, kUnset, kUnset64, kUnset, kUnset);
    ASSERT_EQ(library.identifyDevice(channel, identifyBlink), Ret());
    for (std::uint32_t target = 8; target < 20; ++target) EXPECT_TRUE(blinks(target)) << target;
}

TEST_F(EnclosureOperations, OnlyListedPagesAreSent) {
    unsigned char page[8] = {5};
    EXPECT_EQ(enclosure(0).sendDiagnosticPage(EnumSESPageCodes{5}, page, sizeof page), Ret(retNotSupported));
    // An empty log shows that the page was refused before it reached the controller.
    EXPECT_TRUE(log().empty());
    EXPECT_EQ(enclosure(0).identifyDevice(true), Ret());
    EXPECT_EQ(sent(500).back().fib.word(3), 2u); // an enclosure control page
}

TEST_F(EnclosureOperations, PageThatIsNotReadyIsAskedForAgain) {
    // The page's code is the first byte that the controller hands over; 9 stands for "not ready".
    for (const auto& [times, code, arrives] : {std::tuple{5, 9, true}, {6, 9, false}, {1, 7, false}}) {
        // Five refusals still let the page arrive and six do not, so it is asked for six times at
        // most. Code 7 is final at once.
        does({"override", "500/2/83", "times=" + std::to_string(times), "w8=" + std::to_string(code)});
        // The constructor itself asks for the pages. The altered answer must be in place before it
        // and can be taken back right after it.
        QorSES2EnclosureDevice again(&controller(), nullptr, 40, 0);
        answersAgain();
        EXPECT_EQ(again.getHavePage0(), arrives) << times << '/' << code;
        again.deleteAllChildren();
    }
}

TEST_F(EnclosureOperations, SafteEnclosureIsKnownByItsRecord) {
    constexpr const char* processor = "w48=768"; // the kind of a drive, in the second byte
    // The first twelve matching answers pass unchanged, and the next two are altered.
    does({"override", "500/2/248", "skip=12", "times=2", processor});
    does({"override", "500/12/458752", "w6=3"});
    renew();
    answersAgain();
    auto& e = static_cast<QorEnclosure&>(*controller().enclosures.at(1));
    EXPECT_EQ(e.getRirEnclosureID(), 1u);
    ASSERT_NE(e.getSafteSlot(0), nullptr);
    EXPECT_EQ(e.getSafteSlot(0)->getScsiID(), 16);
    ASSERT_EQ(e.identifyDevice(true), Ret());
    EXPECT_TRUE(blinks(31));
}

TEST_F(EnclosureOperations, CopiedChannelHasEnclosuresAndDrives) {
    QorSASChannel copy(&controller(), static_cast<QorSASChannel*>(controller().channels.at(0)));
    // Two enclosures come first, then the twelve drives, so child 2 is the drive at target 8.
    ASSERT_EQ(copy.getChildCount(), 14);
    const auto& first = static_cast<const SES2EnclosureDevice&>(*copy.getChild(0));
    EXPECT_EQ(first.getChildCount(), enclosure(0).getChildCount());
    EXPECT_EQ(first.getSESArrayDeviceSAS(3)->getBayNumber(), 3u);
    EXPECT_EQ(static_cast<const HardDrive*>(copy.getChild(2))->getSize(), driveAt(8).getSize());
    // The copy is on the stack and has children of its own, which are deleted before it goes.
    copy.deleteAllChildren();
}

} // namespace
