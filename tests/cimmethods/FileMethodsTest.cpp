// Files that clients bring and fetch, logs, configuration documents and logins.
#include <gmock/gmock.h>
#include <sys/stat.h>

#include <filesystem>
#include <thread>

#include "CIM_Providers/monitor/StorlibGuard.h"
#include "tests/cimmethods/LiveMethods.h"

namespace fs = std::filesystem;
using std::string;
using std::uint16_t;
using std::uint32_t;
using testing::AllOf;
using testing::EndsWith;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

namespace {

// A path that a client sends, such as "/tmp/x", lies on disk below the test's own folder, so the
// checks look at folder + path. The constructor makes tmp there because createFile and
// createSequencedFiles put their files into it.
class FileMethods : public LiveMethods {
protected:
    FileMethods() { fs::create_directories(folder + "/tmp"); }
    _FSAIF_Return append(const string& file, const string& text, uint32_t size) {
        return run("appendFile", view, {in<string>("fileName", file), in<string>("dataStream", text), in<uint32_t>("dataSize", size)});
    }
    _FSAIF_Return remove(const string& file, bool isDirectory) {
        return run("deleteFile", view, {in<string>("fileName", file), in<bool>("isDirectory", isDirectory)});
    }
    bool exists(const string& file) const { return fs::exists(folder + file); }

    const CIMObjectPath view = path("QOR_ControllerView", {{"CSName", "qorController_0"}});
};

// A wrong password takes seconds, and clients who look at drives must not wait for it.
TEST_F(FileMethods, WhatIsAboutTheHostNeedsNoController) {
    const std::scoped_lock guard(storlibGuard);
    // The calls come from a second thread, since a lock that its holder may take again would let
    // them through on this one. If a method does wait for the guard, join never returns, and the
    // mistake shows as a hang.
    std::thread([&] {
        EXPECT_EQ(run("createFile", view), FSAIF_SUCCESS);
        EXPECT_EQ(run("VerifyUser", path("QOR_ClientService", {})), FSAIF_INVALID_PARAM);
    }).join();
}

TEST_F(FileMethods, AFileIsBroughtInPiecesAndFetched) {
    ASSERT_EQ(run("createFile", view), FSAIF_SUCCESS);
    const string file = answer("fileName");
    EXPECT_THAT(file, StartsWith("/tmp/WYX"));
    // The size is that of the decoded bytes, not of the text: eight characters of Base64 carry 5
    // bytes here, and the next four carry 1.
    ASSERT_EQ(append(file, "aGVsbG8=", 5), FSAIF_SUCCESS);
    ASSERT_EQ(append(file, "IQ==", 1), FSAIF_SUCCESS);
    // Refused in turn are a size other than the decoded one, a text cut before its padding, and a
    // character outside the Base64 alphabet.
    for (const auto& [text, size] : {std::pair("aGVsbG8=", 7U), std::pair("aGVsbG8", 1U), std::pair("aGV*bG8=", 5U)})
        EXPECT_EQ(append(file, text, size), FSAIF_FAIL) << text;
    // Only the two good pieces are in the file, so a refused one must be checked before a byte of
    // it is written.
    EXPECT_EQ(read(file), "hello!");
    ASSERT_EQ(run("readFile", view, {in<string>("fileName", file)}), FSAIF_SUCCESS);
    // The file comes back as one encoding of all 6 bytes, not as the pieces joined: 6 bytes fill
    // eight characters exactly and need no padding.
    EXPECT_EQ(answer("dataString") + " " + answer("dataSize"), "aGVsbG8h 6");
    ASSERT_EQ(run("GetFile", view, {in<string>("FileName", file)}), FSAIF_SUCCESS);
    EXPECT_EQ(answer("FileSize"), "6");
    ASSERT_EQ(remove(file, false), FSAIF_SUCCESS);
    EXPECT_EQ(run("readFile", view, {in<string>("fileName", file)}), FSAIF_FAIL);
    // A missing name is an invalid input, while a name that cannot be read is a plain failure.
    EXPECT_EQ(run("GetFile", view), FSAIF_INVALID_PARAM);
    ASSERT_EQ(mkfifo((folder + "/tmp/pipe").c_str(), 0600), 0);
    EXPECT_EQ(run("GetFile", view, {in<string>("FileName", "/tmp/pipe")}), FSAIF_FAIL); // does not wait for a writer
}

TEST_F(FileMethods, OnlyFoldersMadeHereAreEmptied) {
    const auto create = [&](const std::vector<string>& names) {
        return run("createSequencedFiles", view, {in<std::vector<string>>("fwFileNames", names)});
    };
    // The good name "a" stands before each bad one, so the check for an empty folder below also
    // shows that a refused list leaves nothing half made.
    for (const char* name : {"", ".", "..", "a/b"}) EXPECT_EQ(create({"a", name}), FSAIF_FAIL) << name;
    EXPECT_TRUE(fs::is_empty(folder + "/tmp"));
    ASSERT_EQ(create({"b.bin", "a.bin"}), FSAIF_SUCCESS);
    // The answer keeps the order of the request: b.bin stays first although a.bin sorts before it.
    const std::vector<string> files = out.getArgumentByName("fileNames")->getStringValue().values;
    ASSERT_EQ(files.size(), 2U);
    EXPECT_THAT(files[0], HasSubstr("/b.bin"));
    const string made = fs::path(files[0]).parent_path();
    EXPECT_EQ(fs::status(folder + made).permissions(), fs::perms::owner_all);

    fs::create_directories(folder + "/usr/lib");
    write("/usr/lib/important", "");
    write("/tmp/other", "");
    // The link is relative to tmp and so leads to the usr/lib made above. Its name begins like a
    // folder made here, which must not be enough.
    fs::create_directory_symlink("../usr/lib", folder + "/tmp/WYXlink");
    fs::create_directory(folder + "/tmp/WYXopen"); // others could have put it there
    fs::permissions(folder + "/tmp/WYXopen", fs::perms::all);
    // These cover places outside tmp, a link and a path through it, a folder open to everyone, a
    // foreign file in tmp, the roots themselves, an empty path and one that climbs out with "..".
    for (const char* path : {"/usr/lib/important", "/usr/lib", "/tmp/WYXlink", "/tmp/WYXlink/important", "/tmp/WYXopen", "/tmp/other",
                             "/tmp", "/", "", "/tmp/WYX/../../usr/lib"})
        EXPECT_EQ(remove(path, true), FSAIF_FAIL) << path;
    EXPECT_TRUE(exists("/usr/lib/important") && exists("/tmp/other") && exists(files[1]));
    // The path names one file, but as a directory request it takes the whole folder made for the
    // sequence, b.bin included.
    ASSERT_EQ(remove(files[1], true), FSAIF_SUCCESS);
    EXPECT_FALSE(exists(made));
}

TEST_F(FileMethods, Logs) {
    const auto type = [](uint16_t value) { return Inputs{in<uint16_t>("LogType", value)}; };
    ASSERT_EQ(run("GetAdvanceStat", view, type(logDeviceErrors)), FSAIF_SUCCESS);
    EXPECT_EQ(out.getArgumentCount(), 5U);
    ASSERT_EQ(run("GetAdvanceStat", view, type(logSmartStatistics)), FSAIF_SUCCESS);
    EXPECT_EQ(out.getArgumentCount(), 3U);
    const string statistics = answer("LogXMLBuffer"); // SATA and SAS drives in one document
    // The size counts the characters of the text alone, with no terminating zero.
    EXPECT_EQ(answer("LogXMLSize"), std::to_string(statistics.size()));
    EXPECT_THAT(statistics, AllOf(StartsWith("<SmartStats "), EndsWith("</SmartStats>"), HasSubstr("id=\"8\""), HasSubstr("id=\"17\""),
                                  Not(HasSubstr("SASSmartStats"))));
    EXPECT_EQ(run("GetAdvanceStat", view, type(12)), FSAIF_INVALID_PARAM);
    EXPECT_EQ(run("GetAdvanceStat", view), FSAIF_INVALID_PARAM);
    EXPECT_EQ(run("ClearControllerLog", view, type(logDeviceErrors)), FSAIF_SUCCESS);
    EXPECT_EQ(run("ClearControllerLog", view, type(99)), FSAIF_INVALID_PARAM);
    answers("500/2/1000", "errno=5"); // the logs of the controller itself
    EXPECT_EQ(run("GetControllerBaseCodeLog", view), FSAIF_FW_FAILURE);
}

TEST_F(FileMethods, ALogThatIsTooLargeCostsNotThoseBeforeIt) {
    // Passes each log on unchanged except the one numbered 1, for which it reports 4 << 20 =
    // 4194304 bytes.
    struct LargeCore : QorLib {
        Ret getControllerInternalLogInfo(const Addr& controller, uint32_t log, std::int32_t* size, std::int32_t* type, char* name,
                                         unsigned char* scratch, uint32_t length) override {
            const Ret result = QorLib::getControllerInternalLogInfo(controller, log, size, type, name, scratch, length);
            if (log == 1) *size = 4 << 20;
            return result;
        }
    };
    // The provider must read its system again through the new library before the method is called.
    interface.attach(std::make_shared<LargeCore>());
    refresh();
    ASSERT_EQ(run("GetControllerBaseCodeLog", view), FSAIF_SUCCESS);
    // One name and one size in braces mean that the log before the large one is kept and the call
    // still succeeds.
    EXPECT_EQ(answer("LogFileName") + answer("LogFileSize"), "{Controller 1 Boot.txt}{2500}");
}

// Waiting for its other end would hold the whole provider.
TEST_F(FileMethods, APipeIsNoFirmwareImage) {
    for (const char* name : {"/tmp/fw01.ufi", "/tmp/image"}) ASSERT_EQ(mkfifo((folder + name).c_str(), 0600), 0);
    const Inputs ofDrive = {in<string>("pdiskIdentifiers", "0_0_14"), in<string>("fwFilePath", "/tmp/image"),
                            in<uint16_t>("packetSize", 4096), in<uint16_t>("mode", 7)};
    const struct {
        const char* method;
        Inputs inputs;
    } cases[] = {
        {"upgradeSASDriveMicrocode", ofDrive},
        {"upgradeSATADriveMicrocode", ofDrive},
        {"flashExpanderImage",
         {in<string>("expanderIdentifiers", "0_0_30"), in<string>("flashExpanderImage", "/tmp/image"), in<uint32_t>("packetSize", 4096),
          in<uint16_t>("TYPE", 2), in<uint16_t>("mode", 7)}},
        {"InstallOrUpgradeFirmware", {in<string>("fwImagesAbsPath", "/tmp/fw01.ufi")}},
    };
    // Opening a pipe to read blocks until somebody writes, so a method that opens the image before
    // looking at what kind of file it is would hang here.
    for (const auto& one : cases) EXPECT_EQ(run(one.method, view, one.inputs), FSAIF_FW_FAILURE) << one.method;
}

TEST_F(FileMethods, ASavedConfigurationComesBack) {
    const CIMObjectPath host = path("QOR_ClientService", {});
    const auto restore = [&](const string& document) {
        return run(
            "RestoreConfig", host,
            {in<std::vector<string>>("Configuration", {document}), in<uint32_t>("ForceOption", forceAll), in<bool>("SlotIDFlag", false)});
    };
    // A size is saved in whole megabytes with some to spare.
    const auto names = [&] {
        std::vector<string> list = pools();
        // Cuts at the last space, since names and levels may have spaces too: "DATA RAID 5
        // 1048576000" becomes "DATA RAID 5".
        for (string& pool : list) pool.erase(pool.rfind(' '));
        return list;
    };
    const auto before = names();
    ASSERT_EQ(run("SaveConfig", host), FSAIF_SUCCESS);
    // Copied at once, because the next run clears the outputs.
    const string document = answer("SavedConfiguration");
    EXPECT_THAT(document, AllOf(StartsWith("<?xml version=\"1.0\" encoding=\"UTF-8\" ?>\n<!-- "),
                                HasSubstr(" qorRAIDProvider15: -->\n<!--    ====="), HasSubstr("] \n-->\n<System")));
    ASSERT_EQ(run("ClearConfig", view), FSAIF_SUCCESS);
    EXPECT_TRUE(pools().empty());
    // A document without content is refused, and the good one must still restore afterwards.
    EXPECT_EQ(restore("<?xml version=\"1.0\"?>"), FSAIF_INVALID_PARAM);
    ASSERT_EQ(restore(document), FSAIF_SUCCESS);
    EXPECT_EQ(names(), before);
}

TEST_F(FileMethods, NobodyLogsInWithAWrongPassword) {
    const auto text = [](const char* name, const string& value) {
        // User name and password travel as lists of signed bytes, not as strings.
        return in<std::vector<std::int8_t>>(name, std::vector<std::int8_t>(value.begin(), value.end()));
    };
    // A missing password is an invalid input. An empty one passes that check, and then the login
    // itself is refused.
    EXPECT_EQ(run("VerifyUser", view, {text("Username", "root")}), FSAIF_INVALID_PARAM);
    EXPECT_EQ(run("VerifyUser", view, {text("Username", "nobody there"), text("Password", "")}), FSAIF_NOT_ALLOWED);
}

} // namespace
