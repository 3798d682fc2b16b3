// A host folder of its own with a simulated controller, which is open for writing; what the controller was sent can be
// looked at, and its answers can be changed.
#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdint>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <sstream>
#include <string>
#include <vector>

#include "Command/Qor/common/link/context.h"
#include "Command/Qor/common/link/entry.h"
#include "Command/Qor/common/rir_api.h"
#include "platform/uvosim/state.h"
#include "platform/uvosim/uvosim.h"

class SimulatedHost : public testing::Test {
protected:
    explicit SimulatedHost(const std::string& preset = "modern", bool openIt = true) {
        std::string name = std::filesystem::temp_directory_path() / "hostXXXXXX";
        folder = mkdtemp(name.data());
        uvosim::control({"new", folder, preset});
        uvosim::useRoot(folder);
        if (openIt) reopen();
    }
    ~SimulatedHost() override {
        if (handle) RirCloseAdapter(handle);
        std::filesystem::remove_all(folder);
    }

    static RIR_STATUS open(void** handle, RIR_ACCESS access = RIR_ACC_READ_WRITE, const char* name = "uvo0") {
        return RirOpenAdapter2A(name, "", rirBuild, access, 1, nullptr, nullptr, handle, nullptr);
    }
    // A new handle sees what changed since the last one was opened.
    void reopen(RIR_ACCESS access = RIR_ACC_READ_WRITE) {
        if (handle) RirCloseAdapter(handle);
        handle = nullptr;
        ASSERT_EQ(open(&handle, access), 1U);
        forget();
    }
    FSAAPI_CONTEXT& context() const { return *UtilGetContextFromHandle(handle); }

    // One call of the control program on this host: does({"pull", "10"}).
    std::string does(std::vector<std::string> words) const {
        words.insert(words.begin() + 1, folder);
        return uvosim::control(words);
    }
    // Changes the answers to a request, until `answersAgain`: answers("500/2/17", "w2=3") or answers("703", "errno=5").
    void answers(const std::string& request, const std::string& change) const { does({"override", request, change}); }
    void answersAgain() const { does({"override", "clear"}); }

    // The requests since the last `forget`, oldest first.
    std::vector<uvosim::Sent> log() const {
        uvosim::Controller& c = uvosim::controller();
        const std::uint64_t newest = c.requests;
        std::vector<uvosim::Sent> list(std::begin(c.log), std::end(c.log));
        std::erase_if(list, [&](const uvosim::Sent& sent) { return sent.number <= seen || sent.number > newest; });
        std::ranges::sort(list, {}, &uvosim::Sent::number);
        return list;
    }
    void forget() { seen = uvosim::controller().requests; }
    // Those of them that carry this FIB command; for container commands also this subcommand.
    std::vector<uvosim::Sent> sent(std::uint32_t command, std::uint32_t subcommand = uvosim::anyCommand) const {
        auto list = log();
        std::erase_if(list, [&](const uvosim::Sent& one) {
            const bool isFib = one.request == FSACTL_SENDFIB || one.request == FSACTL_SEND_LARGE_FIB;
            return !isFib || one.fib.command != command || (subcommand != uvosim::anyCommand && one.fib.word(1) != subcommand);
        });
        return list;
    }

    // Files of the host, by their path on it.
    void write(const std::string& file, const std::string& text) const { std::ofstream(folder + file) << text; }
    std::string read(const std::string& file) const {
        std::stringstream text;
        text << std::ifstream(folder + file).rdbuf();
        return text.str();
    }

    std::string folder;
    void* handle = nullptr;
    std::uint64_t seen = 0;
};
