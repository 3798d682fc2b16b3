/*
 * Checks how HostFile creates, appends, reads, replaces, removes and opens files, by its return
 * values and by what is left on disk. The fixture makes a new root folder for each test and gives
 * it to uvosim::useRoot, so /tmp/a in a HostFile call is root + "/tmp/a" in the direct checks. A
 * path outside the permitted folders gives -1, while other failures give an errno value, except
 * that open returns a descriptor or -1 with errno set. The program has its own fsync, which counts
 * its calls and can be told to fail.
 */
#include <fcntl.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdlib>
#include <filesystem>
#include <fstream>

#include "platform/uvosim/uvosim.h"
#include "storlib/util/HostFile.h"

namespace fs = std::filesystem;

namespace {
constexpr const char* permitted[] = {"/tmp", "/var/log"};

class HostFileTest : public testing::Test {
protected:
    HostFileTest() {
        // The six X at the end are required by mkdtemp, which writes the name it chose over them.
        std::string name = fs::temp_directory_path() / "hostfileXXXXXX";
        root = mkdtemp(name.data());
        for (const char* folder : {"/tmp/sub", "/var/log", "/etc"}) fs::create_directories(root + folder);
        std::ofstream(root + "/etc/secret") << "secret";
        uvosim::useRoot(root);
    }
    ~HostFileTest() override { fs::remove_all(root); }

    // Turns a failed read into a word of its own, so it cannot pass for the empty file that one
    // test expects.
    static std::string content(const std::string& path) {
        std::string bytes;
        return HostFile::read(path, bytes) == 0 ? bytes : "unreadable";
    }

    std::string root;
};

int syncs = 0;
bool diskFails = false;
} // namespace

// Takes the place of the C library's function for this program. Nothing is flushed; a call is
// counted and, with diskFails set, answered with EIO.
extern "C" int fsync(int) {
    ++syncs;
    return diskFails ? (errno = EIO, -1) : 0;
}

TEST_F(HostFileTest, CreatesAppendsReadsAndRemoves) {
    EXPECT_EQ(HostFile::create("/tmp/a", permitted), 0);
    EXPECT_EQ(HostFile::create("/tmp/a", permitted), EEXIST);
    struct stat state {};
    ASSERT_EQ(stat((root + "/tmp/a").c_str(), &state), 0);
    EXPECT_EQ(state.st_mode & 0777, 0700U);
    EXPECT_EQ(HostFile::append("/tmp/a", "one", permitted), 0);
    EXPECT_EQ(HostFile::append("/tmp/a", "two", permitted), 0);
    // With no mask in force, the 0600 expected below can only come from the mode that append asks
    // for.
    const mode_t mask = umask(0);
    // Leads to /tmp/new once the dots are resolved, and creates the file although there is nothing
    // to append.
    EXPECT_EQ(HostFile::append("/tmp/sub/../new", "", permitted), 0);
    umask(mask);
    ASSERT_EQ(stat((root + "/tmp/new").c_str(), &state), 0);
    EXPECT_EQ(state.st_mode & 0777, 0600U);
    EXPECT_EQ(content("/tmp/a"), "onetwo");
    EXPECT_EQ(content("/tmp/new"), "");
    EXPECT_EQ(HostFile::remove("/tmp/a", permitted), 0);
    EXPECT_EQ(HostFile::remove("/tmp/sub/", permitted), 0);
    EXPECT_EQ(HostFile::remove("/tmp/a", permitted), ENOENT);
    // The permitted folder itself must stay; only what lies in it may be removed.
    EXPECT_EQ(HostFile::remove("/tmp", permitted), -1);
}

TEST_F(HostFileTest, NothingLeadsOutOfThePermittedFolders) {
    fs::create_symlink(root + "/etc/secret", root + "/tmp/link");
    fs::create_directory_symlink(root + "/etc", root + "/tmp/folder");
    std::string bytes;
    // The ways out are a plain outside path, dots, a linked folder, a name that merely starts like
    // /tmp, a relative path and an empty one.
    for (const char* path : {"/etc/secret", "/tmp/../etc/secret", "/tmp/folder/secret", "/tmpfile", "tmp/a", ""}) {
        EXPECT_EQ(HostFile::read(path, bytes, permitted), -1) << path;
        EXPECT_EQ(HostFile::append(path, "x", permitted), -1) << path;
        EXPECT_EQ(HostFile::remove(path, permitted), -1) << path;
    }
    // The link itself lies in a permitted folder, so the path is accepted, but its last part is
    // not followed. The same holds below without a list of folders.
    EXPECT_EQ(HostFile::read("/tmp/link", bytes, permitted), ELOOP);
    EXPECT_EQ(HostFile::append("/tmp/link", "x"), ELOOP);
    EXPECT_EQ(HostFile::replace("/tmp/link", "x"), EINVAL);
    EXPECT_EQ(content("/etc/secret"), "secret");
    EXPECT_TRUE(HostFile::permitted("/var/log", permitted));
    EXPECT_TRUE(HostFile::permitted("/tmp/sub", permitted));
    EXPECT_FALSE(HostFile::permitted("/tmp/folder", permitted));
}

TEST_F(HostFileTest, ReplacesAWholeFileAndKeepsItsMode) {
    // The temporary name ends with the thread's ID, so this leftover has the very name that the
    // next call needs.
    std::ofstream(root + "/tmp/config.new" + std::to_string(gettid())) << "left by a process that died";
    EXPECT_EQ(HostFile::replace("/tmp/config", "old"), 0);
    const auto mode = fs::perms::owner_read | fs::perms::owner_write | fs::perms::group_read;
    fs::permissions(root + "/tmp/config", mode);
    syncs = 0;
    EXPECT_EQ(HostFile::replace("/tmp/config", "new"), 0);
    EXPECT_EQ(syncs, 2) << "the file, then its folder";
    diskFails = true;
    EXPECT_EQ(HostFile::replace("/tmp/config", "newer"), EIO);
    diskFails = false;

    rlimit usual{}; // a full disk takes a part before it refuses the rest, and so does a limit
    getrlimit(RLIMIT_FSIZE, &usual);
    const rlimit twoBytes{2, usual.rlim_max};
    // Writing past the limit raises SIGXFSZ, which would end the program by default; ignored, it
    // lets the write fail with EFBIG. Of the five bytes of "newer" only two fit.
    signal(SIGXFSZ, SIG_IGN);
    setrlimit(RLIMIT_FSIZE, &twoBytes);
    const int full = HostFile::replace("/tmp/config", "newer");
    // The limit holds for the whole process, including any file the test's own output goes to, so
    // it is lifted before the result is checked.
    setrlimit(RLIMIT_FSIZE, &usual);
    EXPECT_EQ(full, EFBIG);

    EXPECT_EQ(content("/tmp/config"), "new");
    EXPECT_EQ(fs::status(root + "/tmp/config").permissions(), mode);
    // The two entries are config and the folder sub from the fixture; the leftover from the start
    // must be gone as well.
    EXPECT_EQ(std::distance(fs::directory_iterator(root + "/tmp"), {}), 2); // no temporary file is left
    EXPECT_EQ(HostFile::replace("/missing/folder/config", "new"), ENOENT);
}

TEST_F(HostFileTest, ANewFileGetsNoRightsFromTheOldOne) {
    const std::string file = root + "/tmp/config";
    // Gives the mode after a replacement, or 0 if the owner could not be changed. The mode is set
    // after chown, because chown may clear the set-ID bits.
    const auto replaced = [&](mode_t mode, uid_t owner) {
        std::ofstream(file) << "old";
        if (owner != geteuid() && chown(file.c_str(), owner, -1) != 0) return mode_t{0};
        chmod(file.c_str(), mode);
        EXPECT_EQ(HostFile::replace("/tmp/config", "new"), 0);
        struct stat state {};
        EXPECT_EQ(stat(file.c_str(), &state), 0);
        return state.st_mode & 07777;
    };
    // The set-user-ID and set-group-ID bits are dropped and the rest is kept: 06775 becomes 0775.
    // For a file of another owner, below, not even the rest is taken over, and 06777 becomes 0644.
    EXPECT_EQ(replaced(06775, geteuid()), 0775U);
    if (getuid() != 0) GTEST_SKIP() << "only the superuser can make files of another user";
    EXPECT_EQ(replaced(06777, 65534), 0644U);
}

TEST_F(HostFileTest, OpensRegularFilesOnly) {
    ASSERT_EQ(mkfifo((root + "/tmp/pipe").c_str(), 0600), 0);
    // A plain open of a pipe for reading waits for a writer, and there is none here, so the call
    // must refuse without waiting.
    EXPECT_EQ(HostFile::open("/tmp/pipe", O_RDONLY), -1);
    EXPECT_EQ(errno, EINVAL);
    const int descriptor = HostFile::open("/etc/secret", O_RDONLY);
    ASSERT_GE(descriptor, 0);
    // The caller passed only O_RDONLY, so HostFile adds this flag itself, which keeps the
    // descriptor out of programs started later.
    EXPECT_TRUE(fcntl(descriptor, F_GETFD) & FD_CLOEXEC);
    close(descriptor);
}
