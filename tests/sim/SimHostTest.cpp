// The host folder, the control program's refusals, overrides and the request log.
#include <gmock/gmock.h>
#include <poll.h>

#include <chrono>
#include <fstream>

#include "platform/uvosim/state.h"
#include "tests/sim/Driver.h"

namespace {

namespace fs = std::filesystem;

// Reaches the fixture's own host through does, whose words leave out the folder, while
// uvosim::control takes the folder as its second word.
class Host : public Driver {};

TEST_F(Host, RefusesWhatMakesNoSense) {
    const std::vector<std::string> misuse[] = {
        {},
        {"grow", folder},
        {"pull", folder},
        {"pull", folder, "ten"},
        {"new", folder + "/x", "huge"},
        {"override", folder, "500/2/1"},
        {"set", folder, "fans", "on"},
        {"kind", folder, "8", "4"},
        {"log", folder, "-1"},
    };
    // Malformed words must raise std::invalid_argument, a logic_error. The does calls below are
    // well formed but refused because of the host's state, and raise std::runtime_error. Neither
    // type derives from the other, so a mix-up fails the test.
    for (const auto& words : misuse) EXPECT_THROW(uvosim::control(words), std::invalid_argument) << testing::PrintToString(words);
    // The size is wrong here while the folder name is fine, so the words have to be checked before
    // anything is created on disk.
    EXPECT_FALSE(fs::exists(folder + "/x"));
    EXPECT_THROW(does({"new"}), std::runtime_error) << "the folder is not empty";
    EXPECT_THROW(does({"pull", "99"}), std::runtime_error);
}

TEST_F(Host, LeavesForeignStateFilesAlone) {
    auto original = folder + "/dev/uvo0", host = folder + "/other", other = host + "/dev/uvo0";
    // Creates the folders of the second host, so that copy_file has a place to put its damaged
    // copies of the first host's state.
    uvosim::control({"new", host});
    auto& c = uvosim::controller();
    const u32 size = sizeof c;
    // Taken from the live object, so the last damage hits the segments even when fields before
    // them change size.
    std::streamoff segments = reinterpret_cast<char*>(c.seg) - reinterpret_cast<char*>(&c);
    const struct {
        const char* what;
        std::streamoff at;
        std::string bytes;
    } damages[] = {{"magic", 0, "XXXX"},
                   {"version", 8, "XXXX"},
                   {"first version of this size", 8, {reinterpret_cast<const char*>(&size), sizeof size}},
                   {"segments", segments, std::string(400, '\x7F')}};
    // Each round copies the intact state again, so one kind of damage is tested at a time.
    for (const auto& damage : damages) {
        fs::copy_file(original, other, fs::copy_options::overwrite_existing);
        // Opening for both in and out keeps the old content, where out alone would empty the file.
        // The temporary stream closes at the end of the statement, so the bytes are written before
        // the time is read below.
        std::fstream(other, std::ios::in | std::ios::out | std::ios::binary).seekp(damage.at) << damage.bytes;
        auto before = fs::last_write_time(other);
        for (const auto& words : {std::vector<std::string>{"log", other}, {"run", host, "false"}})
            EXPECT_THAT([&] { uvosim::control(words); }, testing::ThrowsMessage<std::runtime_error>(testing::HasSubstr(other)))
                << damage.what;
        int descriptor = ::open(other.c_str(), O_RDWR);
        _FIB request(703);
        request.sentSize = fibSize;
        EXPECT_EQ(ioctl(descriptor, FSACTL_SENDFIB, &request), -1) << damage.what;
        ::close(descriptor);
        // The same write time after log, run and the ioctl shows that none of the three refusals
        // wrote to the file.
        EXPECT_EQ(fs::last_write_time(other), before);
    }
    fs::resize_file(other, 1000);
    EXPECT_THROW(uvosim::control({"log", other}), std::runtime_error);
}

TEST_F(Host, ACopyIsAHostOfItsOwn) {
    auto copy = folder + "-copy";
    uvosim::controller().flashArea = 2; // an update broke off
    {
        // The hold ends with this block, before the control program works on the copy.
        uvosim::Held held(uvosim::controller()); // the copy is made while the original is in use
        fs::copy(folder, copy, fs::copy_options::recursive | fs::copy_options::copy_symlinks);
    }
    uvosim::control({"pull", copy, "8"});
    // Still 14 devices, since handle 8 was pulled from the copy and not from the original. After
    // useRoot below, the same pull shows up as drive[0] being gone.
    EXPECT_EQ(ct(247, {}, 4100).at(0), 14U);
    uvosim::useRoot(copy);
    EXPECT_EQ(uvoHostRoot(), copy);
    EXPECT_EQ(uvosim::controller().drive[0].presence, uvosim::PhyDev::gone);
    fs::remove_all(copy);
}

TEST_F(Host, SleepingPassesTheControllersTime) {
    ct(65, {20, 0, 1});
    EXPECT_EQ(fib(704).w(0), 1U);
    auto start = std::chrono::steady_clock::now();
    // With no descriptors poll is a plain sleep. The 21 seconds must pass on the controller's
    // clock and not on the real one, which the limit of 5 seconds tells apart.
    poll(nullptr, 0, 21'000);
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(5));
    EXPECT_EQ(fib(704).w(0), 0U);
}

TEST_F(Host, OverridesChangeRepliesAndHoldCommandsBack) {
    // The key is the FIB command followed by its words 0 and 1, as the hand-made destroy below
    // shows. With skip=1 and times=1 the first match gets its true answer, 59, the second gets 3
    // in word 2, and then the override is used up.
    does({"override", "500/2/17", "skip=1", "times=1", "w2=3"});
    EXPECT_EQ(ct(17, {0}).result(), 59U);
    EXPECT_EQ(ct(17, {1}).result(), 3U);
    EXPECT_EQ(ct(153, {1}).result(), 1U) << "the drive is still there";
    // Unlike the replaced reply above, a lost one lets the command take effect: the sender sees
    // EINTR, yet the drive is gone afterwards.
    does({"override", "500/2/17", "times=1", "lost=EINTR"});
    _FIB destroy(500);
    destroy.word(0, 2);
    destroy.word(1, 17);
    destroy.word(2, 1);
    EXPECT_EQ(send(destroy), EINTR);
    EXPECT_EQ(ct(153, {1}).result(), 0U) << "the drive is gone";
    does({"override", "703", "errno=EIO"});
    _FIB request(703);
    EXPECT_EQ(send(request), EIO);
    // An override can also name an ioctl by its number. Word 0 of this reply is the component,
    // which is 1 without the override.
    does({"override", "0x420EC", "w0=0"});
    UvoRevisionCheck check{4, 0, 0};
    ASSERT_EQ(ioctl(file, FSACTL_MINIPORT_REV_CHECK, &check), 0);
    EXPECT_EQ(check.component, 0U);
    does({"override", "clear"});
    EXPECT_EQ(send(request), 0);
    EXPECT_NE(does({"log", "3"}).find("RequestAdapterInfo"), std::string::npos);
}

TEST_F(Host, TheHostHoldsAnOpenDrive) {
    does({"open", "0", "on"});
    UvoQueryDisk disk{};
    ASSERT_EQ(ioctl(file, FSACTL_QUERY_DISK, &disk), 0);
    EXPECT_TRUE(disk.valid && disk.locked);
    // The same request is sent twice: it fails with EBUSY while the host holds drive 0 open and
    // succeeds once the drive is let go.
    UvoDeleteDisk gone{0, 0};
    EXPECT_EQ(ioctl(file, FSACTL_DELETE_DISK, &gone), -1);
    EXPECT_EQ(errno, EBUSY);
    does({"open", "0", "off"});
    EXPECT_EQ(ioctl(file, FSACTL_DELETE_DISK, &gone), 0);
}

} // namespace
