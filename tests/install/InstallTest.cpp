// The installed system as its users meet it: a program made by the words of the README, and the providers behind an object manager.
#include <gtest/gtest.h>

#include <cstdio>
#include <cstdlib>
#include <regex>

#include "tests/util/HostFolder.h"

namespace {

// Commands run in the folder in which these lie.
const std::string simulator = "'" LIBRARY_DIR "/platform/uvosim'", host = "simulated", usr = "usr";

// The parentheses let 2>&1 hold for the whole command, so errors are part of the text. The paths
// in the commands are relative to the host folder, into which the shell changes first.
std::string output(const std::string& command) {
    FILE* const pipe = popen(("cd '" + hostFolder.root + "'; (" + command + ") 2>&1").c_str(), "r");
    std::string text;
    for (int c; (c = fgetc(pipe)) != EOF;) text += static_cast<char>(c);
    // pclose gives the wait status, not the exit code: code 1 reads "exit 256", and the 124 of a
    // timeout "exit 31744". A command that prints nothing gives just "exit 0".
    return text + "exit " + std::to_string(pclose(pipe));
}

// The shell expands $PWD after the change of folder, so /usr lands in the host folder, where usr
// finds it. The simulated host is made anew each time, so no test sees the drives of another. A
// failed ASSERT leaves only this function; the caller goes on.
void install(const std::string& options) {
    const std::string text = output("DESTDIR=$PWD cmake --install '" LIBRARY_DIR "' --prefix /usr " + options);
    ASSERT_TRUE(text.ends_with("exit 0")) << text;
    std::filesystem::remove_all(hostFolder.path("/simulated"));
    ASSERT_EQ(output(simulator + " new " + host), "exit 0");
}

// The code of the README, and the command behind it.
std::string readme(const char* expression) {
    std::stringstream text;
    text << std::ifstream(SOURCE_DIR "/README.md").rdbuf();
    std::smatch found;
    const std::string whole = text.str();
    // The result is the first group in parentheses, or an empty text without a match. The match
    // points into whole, which must therefore be a variable that outlives it.
    return std::regex_search(whole, found, std::regex(expression)) ? found[1].str() : "";
}

// On the simulated host. The sanitizer's own library must come first.
#ifdef __SANITIZE_ADDRESS__
const std::string sanitizer = " -fsanitize=address,undefined",
                  simulated = "LD_PRELOAD=$(g++ -print-file-name=libasan.so):" + host + "/libuvosim.so ";
#else
// Put before a command, this holds for that command alone. The path is relative, so it works only
// in the host folder, and only after install().
const std::string sanitizer, simulated = "LD_PRELOAD=" + host + "/libuvosim.so ";
#endif

// What a program prints that is built with the installed library. The compiler's options are those of the README; only where its folders
// are is told apart from them.
std::string program(const std::string& source) {
    // The command of the README has to compile controllers.cpp and leave the program's name at
    // a.out, since both names are fixed here.
    install("--component library");
    hostFolder.write("/controllers.cpp", source);
    const std::string folders = "export CPATH=" + usr + "/include/storqor LIBRARY_PATH=" + usr + "/lib LD_LIBRARY_PATH=" + usr + "/lib; ";
    // The expression finds the first code between backquotes that starts with "g++ ". As the whole
    // output must be "exit 0", a mere warning of the compiler fails the test.
    EXPECT_EQ(output(folders + readme("`(g\\+\\+ [^`]*)`") + sanitizer), "exit 0");
    return output(folders + simulated + "./a.out");
}

TEST(InstallTest, TheProgramOfTheReadmePrintsTheControllers) {
    // The block starts at the indented include and goes on over lines that are blank or indented
    // by four blanks.
    EXPECT_EQ(program(readme("\n(    #include <iostream>\n(?:    .*\n|\n)*)")), "SIM12 100C0FFEE\nexit 0");
}

TEST(InstallTest, AProgramMakesALogicalDriveFollowsItsTaskAndDeletesIt) {
    // Each segment has 2097152 blocks of 512 bytes, and the mirror holds as much as one: 1024 MB.
    // Each round prints the progress rounded down to tens, then lets the simulator's time pass,
    // without the preloaded library, until no task is left. The exit code is the result of the
    // deletion; 1 would mean that the new drive was not found.
    EXPECT_EQ(program(R"(
#include <cstdlib>
#include <iostream>

#include "Command/Qor/common/rir_api.h"
#include "RaidLib/QorLib.h"
#include "RaidModel/Interface/Adapter.h"
#include "RaidModel/Interface/HardDrive.h"
#include "RaidModel/Interface/LogicalDrive.h"
#include "RaidModel/Interface/System.h"
#include "storlib/util/LogicalDriveSpec.h"
#include "storlib/util/ModuleMemory.cpp"
#include "storlib/util/Progress.h"
#include "storlib/util/SCSICommand.h"
#include "storlib/util/StorEvent.h"

int main() {
    if (deletePhantomContainerPartitions(nullptr, 0) != RIR_STS_INVALID_HANDLE) return 2;
    const qorSDK::StorLibSDK sdk;
    QorLib& library = *sdk.getLibHandle();
    library.getSystemConfig();
    LogicalDriveSpec spec(raidLevel1, stripeSizeDefault, "mine");
    for (const HardDrive* drive : library.getAdapter(0)->hardDrives)
        if (drive->getState() == driveReady) spec.addChunk(drive->getChannelID(), drive->getDeviceID(), 128, 2097152, 0, chunkSegment);
    spec.blockSize = 512;
    const Ret made = library.createLogicalDrive(Addr(0), spec, true);
    library.getSystemConfig();
    for (const LogicalDrive* drive : library.getAdapter(0)->logicalDrives) {
        if (drive->getLogicalDriveID() != made.getUnsignedReturn()) continue;
        std::cout << drive->getName() << ", " << drive->getDataSpace() / 2048 << " MB\n";
        for (ProgressCollection tasks; library.getTasks(drive->getAddr(), tasks), tasks.getSize(); tasks = {}) {
            std::cout << tasks.getProgress(0).getPercent() / 10 * 10 << " percent" << std::endl; // time passes here, too
            std::system("env -u LD_PRELOAD )" +
                      simulator + " time " + host + R"( 30");
        }
        return library.deleteLogicalDrive(drive->getAddr()).getReturn();
    }
    return 1;
}
)"),
              "mine, 1024 MB\n0 percent\n50 percent\nexit 0");
}

TEST(InstallTest, TheToolSaysWhenItsTextIsLostAndNeverSendsItToTheController) {
    install("");
    // After timeout, an assignment would be taken for the name of a program; env accepts it.
    const std::string getConfig = "timeout 60 env " + simulated + usr + "/sbin/qorconf getconfig 1 ad";
    // Every write to /dev/full fails for lack of space. Only the standard output goes there, so
    // the complaint still arrives by the error output.
    EXPECT_TRUE(output(getConfig + " >/dev/full").ends_with("completely.\nexit 256"));
    // With 0, 1 and 2 closed, the next files opened would get these numbers, and text meant for
    // the output could go into the controller's device. The run after this one shows that the
    // controller still answers.
    EXPECT_EQ(output(getConfig + " <&- >&- 2>&-"), "exit 0");
    EXPECT_NE(output(getConfig).find(": Optimal\n"), std::string::npos);
}

// Whatever becomes of its output, a person is asked before data are lost.
TEST(InstallTest, TheToolAsksWhoeverTypesAtATerminal) {
    install("");
    // script gives the tool a terminal of its own. The quote opened here is closed only after the
    // redirection, which thus applies to the tool inside the terminal and not to script.
    const std::string tool = "env " + simulated + usr + "/sbin/qorconf ", atTerminal = "timeout 60 script -qec '" + tool;
    // In the second case neither output leads to the terminal, so the question has to reach it
    // another way.
    for (const char* elsewhere : {" | cat >/dev/null", " >/dev/null 2>&1"}) {
        const std::string text = output("echo n | " + atTerminal + "delete 1 logicaldrive all" + elsewhere + "' /dev/null");
        EXPECT_NE(text.find("WARNING: All data and partitions"), std::string::npos) << text;
        EXPECT_NE(text.find("to abort: "), std::string::npos) << text;
    }
    // Both times the answer was n, so the logical drive must still be there.
    EXPECT_NE(output(tool + "getconfig 1 ld").find("number 2\n"), std::string::npos);
}

TEST(InstallTest, AnObjectManagerFindsTheProviders) {
    install("");
    EXPECT_TRUE(std::filesystem::exists(hostFolder.path("/usr/lib/cim/velmora/RaidNLS.properties")));
    const std::string manager =
        "'" LIBRARY_DIR "/platform/cimhost' --lib " + usr + "/lib/cmpi --schema " + usr + "/share/storqor --root " + host;
    // The newline before "status" demands a line ahead of it, and "0, 1 objects" does not match 11
    // objects.
    for (const char* question : {" qorRAIDProvider15 names root/wyx/qor/smi_15:QOR_ControllerComputerSystem",
                                 " qorCLIProvider names root/wyx/qor/cli:QOR_CLIExecutor"})
        EXPECT_NE(output(manager + question).find("\nstatus 0, 1 objects"), std::string::npos) << question;
}

} // namespace
