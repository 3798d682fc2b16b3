// Threads and processes that work with one controller at the same time. The thread sanitizer watches them.
#include <sys/wait.h>
#include <unistd.h>

#include <thread>

#include "storlib/util/LogicalDriveSpec.h"
#include "storlib/util/Progress.h"
#include "storlib/util/StorDebug.h"
#include "tests/live/LiveController.h"

namespace {

// Runs clients side by side against one simulated controller and checks that none meets an error
// or leaves a drive behind. Two forked processes and four threads each go through work(), which
// reads the configuration, creates, renames and deletes a logical drive on a physical drive of its
// own. Two more threads query through one shared handle meanwhile. Threads report through a string
// and processes through their exit status, and both are judged after everybody has ended.
constexpr int rounds = 4;
const Addr controllerAddress(0);

class ClientsAtOnce : public SimulatedHost {
protected:
    ClientsAtOnce() : SimulatedHost("empty") { disableDebugLog = true; } // the log lets threads in one after the other

    // What a client does on a drive of its own; the answer names what went wrong.
    static std::string work(std::uint32_t target) {
        QorLib library;
        for (int round = 0; round < rounds; ++round) {
            if (const Ret taken = library.getSystemConfig(); taken != Ret()) return "snapshot: " + std::to_string(taken.getAPIReturn());
            LogicalDriveSpec spec(raidLevelSimpleVolume, stripeSizeDefault, "mine");
            spec.blockSize = 512;
            spec.addChunk(0, target, 128, 1048576, 0, chunkSegment);
            Ret made;
            for (int attempt = 0; attempt < 50; ++attempt) { // another client may have taken the number meanwhile
                made = library.createLogicalDrive(controllerAddress, spec, true);
                if (made.getReturn() == retSuccess) break;
            }
            if (made.getReturn() != retSuccess) return "creation: " + std::to_string(made.getAPIReturn());
            if (const Ret taken = library.getSystemConfig(); taken != Ret())
                return "second snapshot: " + std::to_string(taken.getAPIReturn());
            // The number comes from the creation's own answer, so a client renames and deletes the
            // drive it made, whatever numbers the others took meanwhile.
            const Addr drive{0, kUnset, made.getUnsignedReturn(), kUnset, kUnset, kUnset64, kUnset, kUnset};
            ProgressCollection tasks;
            char* text = nullptr;
            library.getTasks(controllerAddress, tasks);
            library.getXmlConfig(&text);
            library.freeBuffer(text);
            if (const Ret named = library.setLogicalDriveName(drive, "renamed"); named != Ret())
                return "name: " + std::to_string(named.getAPIReturn());
            if (const Ret gone = library.deleteLogicalDrive(drive); gone != Ret())
                return "deletion: " + std::to_string(gone.getAPIReturn());
        }
        return "";
    }
};

TEST_F(ClientsAtOnce, DoNotDisturbEachOther) {
    // The processes are forked before this test starts its threads, because a fork copies just the
    // calling thread and would leave locks held by others locked in the child.
    std::vector<pid_t> children;
    for (const std::uint32_t target : {8, 9}) {
        const pid_t child = fork();
        if (child == 0) {
            const std::string wrong = work(target);
            if (!wrong.empty()) std::fprintf(stderr, "process %u: %s\n", target, wrong.c_str());
            // Leaves without running the destructors and exit handlers inherited from the parent.
            // An empty answer gives status 0, any other gives 1.
            _exit(!wrong.empty());
        }
        children.push_back(child);
    }
    std::string wrong[4];
    {
        std::vector<std::jthread> threads;
        // Each thread writes its own element, and the strings are read after the jthreads have
        // joined at the end of the block.
        for (std::uint32_t i = 0; i < std::size(wrong); ++i) threads.emplace_back([&, i] { wrong[i] = work(10 + i); });
        // One handle serves several threads too.
        for (int i = 0; i < 2; ++i) {
            threads.emplace_back([&] {
                tag_RIR_EVENT event;
                for (int round = 0; round < 50; ++round) {
                    RIR_GENERAL_INFO2 info;
                    RIR_STORAGE_DEVICE_INFO device;
                    RirPollForEvent(handle, sizeof event, &event);
                    RirGetGeneralInformation2(handle, &info, 0);
                    RirStartGetConfig(handle);
                    EXPECT_EQ(RirGetStorageDeviceInfo(handle, 1, nullptr, &device), 1U);
                }
            });
        }
    }
    for (const std::string& one : wrong) EXPECT_EQ(one, "");
    for (const pid_t child : children) {
        // Starts as a failure, so a waitpid that fails cannot pass for a child that succeeded.
        int status = 1;
        waitpid(child, &status, 0);
        EXPECT_EQ(status, 0);
    }
    QorLib library;
    EXPECT_EQ(library.getSystemConfig(), Ret());
    EXPECT_EQ(library.getAdapter(0)->getNumLogicalDrives(), 0u);
}

} // namespace
