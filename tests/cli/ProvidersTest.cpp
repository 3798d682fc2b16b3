// The two providers as an object manager uses them: command lines and files for management stations.
#include <sys/stat.h>

#include <algorithm>
#include <filesystem>
#include <regex>

#include "platform/cimhost/CimProvider.h"
#include "tests/cli/CommandLine.h"

extern "C" {
CMPIInstanceMI* qorCLIProvider_Create_InstanceMI(const CMPIBroker*, const CMPIContext*, CMPIStatus*);
CMPIInstanceMI* qorFileProvider_Create_InstanceMI(const CMPIBroker*, const CMPIContext*, CMPIStatus*);
}

namespace {

// Taking the addresses makes the linker resolve both functions. The fixture asks for a provider
// only by a name in a string, which the linker can't see as a reference.
const auto factories = std::to_array({qorCLIProvider_Create_InstanceMI, qorFileProvider_Create_InstanceMI}); // links them

ClassRepository declarations() {
    ClassRepository classes;
    classes.readFile(SOURCE_DIR "/schema/qor_cli.mof");
    return classes;
}

// Holds a host that knows the declared classes and one provider loaded into it by name. Calls go
// through the host's side, as a management station's would, and file names in them start at the
// root that the test folder stands for: "/tmp/x" is folder + "/tmp/x" on disk.
class ProviderTest : public CommandLine {
protected:
    ProviderTest(const char* name, const char* className, const char* id)
        : provider(host, "", name), path{{}, "root/wyx/qor/cli", className, {{"InstanceID", id}}, {}} {
        std::filesystem::create_directories(folder + "/tmp");
    }
    // Makes each derived test fail if the host refused something the provider did, even when the
    // test's own checks passed. The members still exist here, because they are destroyed only
    // after this body.
    ~ProviderTest() override { EXPECT_TRUE(host.refusals().empty()) << testing::PrintToString(host.refusals()); }

    CimObject elsewhere(const char* nameSpace, const char* className, const char* id) const {
        return {{}, nameSpace, className, {{"InstanceID", id}}, {}};
    }
    // A missing parameter gives a text such as "no result", so a comparison fails with a readable
    // message instead of following a null pointer.
    static std::string text(const CimAnswer& answer, const char* name) {
        const CimValue* value = find(answer.out, name);
        return value ? value->string : "no " + std::string(name);
    }
    // A missing parameter and an empty array both give an empty list, so a caller that cares must
    // check the size.
    static std::vector<std::string> texts(const CimAnswer& answer, const char* name) {
        std::vector<std::string> list;
        if (const CimValue* value = find(answer.out, name))
            for (const CimValue& element : value->elements) list.push_back(element.string);
        return list;
    }

    // Must stay declared before provider: members are built in this order and destroyed in
    // reverse, and provider is constructed with the host.
    CimHost host{declarations()};
    CimProvider provider;
    const CimObject path;
};

class CLIProviderTest : public ProviderTest {
protected:
    CLIProviderTest() : ProviderTest("qorCLIProvider", "QOR_CLIExecutor", "QOR_CLI_Engine") {}

    // Takes one array element per word of the line. The answer has two levels: rc says whether the
    // call itself worked, and value holds what the command line returned. A warningFlag of "true"
    // asks the question for a line instead of running it.
    CimAnswer execute(std::vector<CimValue> words, const char* warningFlag = "false") {
        return provider.call(
            path, "executeCommand",
            {{"commands", CimValue::arrayOf(CMPI_string, std::move(words))}, {"warningFlag", CimValue(CMPI_boolean, warningFlag)}});
    }
};

TEST_F(CLIProviderTest, HasOneInstance) {
    ASSERT_NE(factories[0], factories[1]);
    const CimAnswer names = provider.names({{}, "root/wyx/qor/cli", "QOR_CLIExecutor", {}, {}});
    ASSERT_EQ(names.objects.size(), 1u);
    EXPECT_EQ(names.objects[0].path(), "root/wyx/qor/cli:QOR_CLIExecutor.InstanceID=\"QOR_CLI_Engine\"");
    const CimAnswer one = provider.get(names.objects[0]);
    ASSERT_EQ(one.objects.size(), 1u);
    EXPECT_EQ(find(one.objects[0].properties, "InstanceID")->string, "QOR_CLI_Engine");
    EXPECT_EQ(provider.remove(path).rc, CMPI_RC_ERR_NOT_SUPPORTED);

    // Namespace and class are matched without regard to case, and listing the names ignores the
    // key, which is empty here.
    EXPECT_EQ(provider.names(elsewhere("ROOT/Wyx/qor/CLI", "qor_cliexecutor", "")).objects.size(), 1u);
    EXPECT_EQ(provider.get(elsewhere("ROOT/Wyx/qor/CLI", "qor_cliexecutor", "QOR_CLI_Engine")).objects.size(), 1u);

    // The same wrong namespace gives a different error for listing than for getting one instance.
    const CimObject foreign = elsewhere("root/other", "QOR_CLIExecutor", "QOR_CLI_Engine");
    EXPECT_EQ(provider.names(foreign).rc, CMPI_RC_ERR_INVALID_CLASS);
    EXPECT_EQ(provider.get(foreign).rc, CMPI_RC_ERR_INVALID_NAMESPACE);
    EXPECT_EQ(provider.get(elsewhere("root/wyx/qor/cli", "QOR_FileProvider", "QOR_CLI_Engine")).rc, CMPI_RC_ERR_INVALID_CLASS);
    EXPECT_EQ(provider.get(elsewhere("root/wyx/qor/cli", "QOR_CLIExecutor", "other")).rc, CMPI_RC_ERR_NOT_FOUND);
    // Unlike class names, method names are compared with their case: only the first letter differs
    // from the method that works.
    EXPECT_EQ(provider.call(path, "ExecuteCommand").rc, CMPI_RC_ERR_METHOD_NOT_FOUND);
}

TEST_F(CLIProviderTest, RunsACommandLineAndTracesItWithoutPasswords) {
    write("/var/log/qorconf.log", ""); // switches the trace on
    const CimAnswer answer = execute({"COPYBACK", "1", "on"});
    EXPECT_EQ(answer.rc, CMPI_RC_OK);
    EXPECT_EQ(answer.value.value().text(), "0");
    EXPECT_EQ(text(answer, "result"), "Controllers found: 1\n\nCommand completed successfully.\n");
    EXPECT_EQ(find(answer.out, "warningType")->text(), "0");
    // The controller keeps its state between calls, so switching on what is already on returns 2.
    EXPECT_EQ(execute({"COPYBACK", "1", "on"}).value.value().text(), "2");

    // Words are counted from 0 in the trace, so the password is word 3. It has to be masked
    // whatever comes of the line, whose result is not checked here.
    execute({"ATAPASSWORD", "9", "SET", "sesame", "0", "10"});
    const std::string trace = read("/var/log/qorconf.log");
    EXPECT_NE(trace.find("] CLIProvider::invokeMethod - Command 3 = ******\n"), std::string::npos) << trace;
    EXPECT_EQ(trace.find("sesame"), std::string::npos);
    EXPECT_NE(trace.find("Leaving CLIProvider::invokeMethod\n"), std::string::npos);

    // Without the words there is nothing to run, so the call fails as a whole and has no return
    // value, not even an error number from the tool.
    const CimAnswer unreadable = provider.call(path, "executeCommand", {{"warningFlag", CimValue(CMPI_boolean, "false")}});
    EXPECT_EQ(unreadable.rc, CMPI_RC_ERR_INVALID_PARAMETER);
    EXPECT_FALSE(unreadable.value);
}

// The object manager keeps the provider for months.
TEST_F(CLIProviderTest, LeavesNoDescriptorsOrThreadsBehind) {
    const auto heldAfterSomeLines = [&] {
        for (const char* keyword : {"GETCONFIG", "GETSTATUS", "GETVERSION", "GETSMARTSTATS", "RESCAN"})
            EXPECT_EQ(execute({keyword, "1"}).value.value().text(), "0") << keyword;
        // Listing /proc/self/fd opens a descriptor that is itself counted. It adds the same to
        // both rounds, so the comparison still holds.
        const auto count = [](const char* list) { return std::distance(std::filesystem::directory_iterator(list), {}); };
        return std::pair(count("/proc/self/fd"), count("/proc/self/task"));
    };
    // The first round is the measure, because things opened once and kept are allowed. Only growth
    // from one round to the next fails.
    const auto first = heldAfterSomeLines();
    EXPECT_EQ(heldAfterSomeLines(), first);
}

// The answer to a question is the line once more. What it was about may have got data in the meantime.
TEST_F(CLIProviderTest, TakesAnAnswerOnlyForWhatTheQuestionWasAbout) {
    const std::vector<CimValue> clear = {"TASK", "START", "1", "DEVICE", "0", "14", "clear"},
                                create = {"CREATE", "1", "LOGICALDRIVE", "1000", "1", "0", "14", "0", "15"};
    // Differs from the line in the question only by upper and lower case, and must still be taken
    // as its answer.
    const auto answer = [&] { // typed by hand
        return text(execute({"task", "start", "1", "device", "0", "14", "CLEAR"}), "result");
    };
    // Both questions are open at the same time, so asking the second must not displace the first.
    // Answering the second then puts a logical drive on device 14, which the first question was
    // about.
    execute(clear, "true");
    execute(create, "true");
    EXPECT_EQ(provider.unload(), CMPI_RC_NEVER_UNLOAD); // an idle provider that did would forget its questions
    execute(create);
    // The old question no longer covers what is on device 14, so this answer must not clear it.
    EXPECT_NE(answer().find("have changed since the question was asked"), std::string::npos);
    EXPECT_NE(answer().find("Clearing Channel 0, Device 14."), std::string::npos); // asked for again, now that this is known
}

TEST_F(CLIProviderTest, GivesReadableTextWhateverTheToolPrints) {
    const std::string usage = text(execute({"PLAYCONFIG"}), "result");
    // The apostrophe is the typographic one, not ASCII. It must arrive as one whole character, in
    // UTF-8 the bytes E2 80 99, for a client to be able to read the text.
    EXPECT_NE(usage.find("doesn\u2019t match"), std::string::npos) << usage;
}

class FileProviderTest : public ProviderTest {
protected:
    FileProviderTest() : ProviderTest("qorFileProvider", "QOR_FileProvider", "QOR_FileProviderInstance") {}

    // The size is that of the decoded bytes, not of the base64 text: "YWJj" has 4 characters but
    // stands for the 3 bytes "abc".
    CimAnswer append(const std::string& file, const char* data, const char* size) {
        return provider.call(path, "appendFile",
                             {{"fileName", file.c_str()}, {"dataString", data}, {"dataSize", CimValue(CMPI_uint32, size)}});
    }
    CimAnswer sequence(const char* count, const char* extension, const char* format) {
        return provider.call(path, "createSequencedFiles",
                             {{"numFiles", CimValue(CMPI_uint32, count)}, {"fileExtension", extension}, {"numberFormat", format}});
    }
    std::size_t temporaryFiles() const { return std::distance(std::filesystem::directory_iterator(folder + "/tmp"), {}); }
};

TEST_F(FileProviderTest, MovesAFileThereAndBack) {
    const std::string file = text(provider.call(path, "createFile"), "fileName");
    ASSERT_TRUE(file.starts_with("/tmp/WYX")) << file;
    EXPECT_EQ(append(file, "YWJj", "3").rc, CMPI_RC_OK);
    // Each piece is decoded before it is added, so the file holds "abcd". Reading encodes the
    // whole again, and the text equals the two pieces joined only because the first one held a
    // multiple of 3 bytes.
    EXPECT_EQ(append(file, "ZA==", "1").rc, CMPI_RC_OK);
    const CimAnswer back = provider.call(path, "readFile", {{"fileName", file.c_str()}});
    EXPECT_EQ(text(back, "dataString"), "YWJjZA==");
    EXPECT_EQ(find(back.out, "dataSize")->text(), "4");

    // The first lacks its padding, the second claims 4 bytes but holds 3, and the third has a
    // character outside the base64 alphabet. A refused piece must leave the file as it was, with
    // no part of it written.
    for (const auto& [data, size] : {std::pair{"YWJjZA", "1"}, {"YWJj", "4"}, {"YW!j", "3"}}) {
        EXPECT_EQ(append(file, data, size).rc, CMPI_RC_ERR_FAILED) << data;
        EXPECT_EQ(read(file), "abcd") << data;
    }
    // All three spellings name the same folder, and the children come back with the plain "/tmp/"
    // path however it was asked for.
    for (const char* name : {"/tmp", "/tmp/", "/var/log/../../tmp/."})
        EXPECT_EQ(texts(provider.call(path, "listDirectory", {{"dirName", name}}), "children"), std::vector{file}) << name;
    EXPECT_EQ(provider.call(path, "deleteFile", {{"fileName", file.c_str()}}).rc, CMPI_RC_OK);
    EXPECT_EQ(provider.call(path, "deleteFile", {{"fileName", file.c_str()}}).rc, CMPI_RC_ERR_FAILED);
    // A folder that does not exist gives no output parameter at all, not an empty list.
    EXPECT_EQ(provider.call(path, "listDirectory", {{"dirName", "/tmp/none"}}).out.size(), 0u);
}

TEST_F(FileProviderTest, MakesNumberedFiles) {
    const struct {
        // An empty format numbers with two digits, as "01". The endings are the number followed by
        // the extension, one for each file in order.
        const char *extension, *format, *endings;
    } cases[] = {{"", "", "01 02 03"}, {".ufi", "%d", "1.ufi 2.ufi 3.ufi"}, {"", "%03d", "001 002 003"}};
    for (const auto& row : cases) {
        const std::vector<std::string> files = texts(sequence("3", row.extension, row.format), "fileNames");
        ASSERT_EQ(files.size(), 3u);
        // Cuts the first ending off the first name to get the part before the number: "1.ufi" is 5
        // characters long, so the last 5 go.
        const std::string start = files[0].substr(0, files[0].size() - std::string(row.endings).find(' '));
        std::string endings;
        for (const std::string& file : files) {
            EXPECT_TRUE(std::filesystem::exists(folder + file)) << file;
            // The smaller of the two lengths keeps substr from throwing when a name is shorter
            // than the start, so a wrong name shows up as a failed comparison.
            endings += (endings.empty() ? "" : " ") + file.substr(std::min(start.size(), file.size()));
        }
        EXPECT_EQ(endings, row.endings);
        EXPECT_TRUE(std::regex_match(start, std::regex("/tmp/WYX[0-9]+"))) << start;
    }
    const std::size_t files = temporaryFiles();
    // The format may hold one plain number and nothing else: no other conversion, no great width
    // and no second conversion. The extension must not lead to another folder or be too long.
    for (const auto& [extension, format] : {std::pair{"", "%s"}, {"", "%12d"}, {"", "%d%n"}, {"/../x", "%d"}, {".toolongext", "%d"}})
        EXPECT_EQ(sequence("1", extension, format).rc, CMPI_RC_ERR_INVALID_PARAMETER) << format << extension;
    EXPECT_EQ(sequence("4294967295", "", "").rc, CMPI_RC_ERR_INVALID_PARAMETER); // a client's -1
    // A refused call must not leave files behind, so the arguments have to be checked before the
    // first file is made.
    EXPECT_EQ(temporaryFiles(), files);
}

TEST_F(FileProviderTest, StaysInItsFolders) {
    std::filesystem::create_directories(folder + "/etc");
    write("/etc/secret", "x");
    // The links lie inside the permitted folder but lead out of it, one as a folder on the way and
    // one as the file itself. Comparing the beginning of the name would let both through.
    std::filesystem::create_symlink(folder + "/etc", folder + "/tmp/link");
    std::filesystem::create_symlink(folder + "/etc/secret", folder + "/tmp/secret");
    // The last name is relative, and is refused as well because it does not start at the root.
    for (const char* file : {"/etc/secret", "/tmp/../etc/secret", "/tmp/link/secret", "/tmp/secret", "tmp/x"}) {
        EXPECT_EQ(provider.call(path, "readFile", {{"fileName", file}}).rc, CMPI_RC_ERR_ACCESS_DENIED) << file;
        EXPECT_EQ(provider.call(path, "deleteFile", {{"fileName", file}}).rc, CMPI_RC_ERR_ACCESS_DENIED) << file;
        EXPECT_EQ(append(file, "YWJj", "3").rc, CMPI_RC_ERR_ACCESS_DENIED) << file;
    }
    for (const char* directory : {"/etc", "/tmp/link", "/"})
        EXPECT_EQ(provider.call(path, "listDirectory", {{"dirName", directory}}).rc, CMPI_RC_ERR_ACCESS_DENIED) << directory;
    // Deleting and appending were tried through both links, so the file they lead to must still
    // have its content.
    EXPECT_EQ(read("/etc/secret"), "x");
    // The permitted folder itself must not be deleted either, only what lies in it.
    for (const char* directory : {"/tmp", "/tmp/link"})
        EXPECT_EQ(provider.call(path, "deleteHostDirectory", {{"directoryName", directory}}).rc, CMPI_RC_ERR_ACCESS_DENIED) << directory;

    std::filesystem::create_directories(folder + "/tmp/full/inner");
    // A folder that still holds something is kept, and the call says so with the value 0. Only the
    // empty one inside is removed.
    EXPECT_EQ(provider.call(path, "deleteHostDirectory", {{"directoryName", "/tmp/full"}}).value.value().text(), "0");
    EXPECT_TRUE(std::filesystem::exists(folder + "/tmp/full"));
    EXPECT_EQ(provider.call(path, "deleteHostDirectory", {{"directoryName", "/tmp/full/inner"}}).rc, CMPI_RC_OK);
    EXPECT_FALSE(std::filesystem::exists(folder + "/tmp/full/inner"));

    // An ordinary open of a pipe for reading blocks until someone opens it for writing. Nobody
    // does here, so a provider that waited would hang the test.
    ASSERT_EQ(mkfifo((folder + "/tmp/pipe").c_str(), 0600), 0);
    EXPECT_EQ(provider.call(path, "readFile", {{"fileName", "/tmp/pipe"}}).rc, CMPI_RC_ERR_FAILED); // and does not wait for a writer
}

} // namespace
