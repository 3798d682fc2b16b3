// The ways to a controller: the command line, a method of the provider, a replayed configuration, and a program that calls the library.
// Each tells what came of it by one letter.
#pragma once

#include <cstring>
#include <iterator>
#include <memory>
#include <sstream>
#include <string>
#include <vector>

#include "cli/providers/Executor.h"
#include "storlib/util/LogicalDriveSpec.h"
#include "tests/cimmethods/LiveMethods.h"

class Doors : public LiveMethods {
public:
    // half: refused, and yet changed; gone: taken, and something else with it
    enum Outcome : char { refused = '-', taken = 'T', takenAfterQuestion = 'Q', half = '!', gone = 'G' };
    struct Moment : uvosim::State {
        std::int64_t time;
    };
    using Kept = std::shared_ptr<const Moment>;

protected:
    using LiveMethods::LiveMethods;

    // ---- A controller as it was ----

    static Kept keep() { return std::make_shared<Moment>(uvosim::controller(), uvosim::now(uvosim::controller())); }
    static void restore(const Moment& kept) {
        uvosim::passTime(uvosim::controller(), kept.time - uvosim::now(uvosim::controller())); // or its tasks would end one day
        uvosim::State& state = uvosim::controller();
        const auto age = state.age;
        const auto events = state.newest;
        state = kept;
        state.age = age + 1, state.newest = events; // these two never go back
    }
    void backTo(const Moment& kept) {
        restore(kept);
        library.setSystem({}); // an open controller keeps what it knows of its options
        refresh();
    }
    // Whether nothing was changed; how far its tasks were when somebody last looked does not count.
    static bool isAsBefore(const Moment& kept) {
        static uvosim::State now;
        now = uvosim::controller();
        now.age = kept.age, now.newest = kept.newest;
        for (std::size_t i = 0; i < std::size(now.job); ++i) now.job[i].told = kept.job[i].told;
        return std::memcmp(&now, &kept, sizeof now) == 0;
    }

    // ---- The doors ----

    Answer line(const std::string& text, bool ask = false) {
        std::istringstream stream(text);
        return executeCommand({std::istream_iterator<std::string>(stream), {}}, ask);
    }
    Outcome command(const std::string& text) {
        const Answer asked = line(text, true);
        if (asked.warningType != warningQuestion) return asked.value == 0 ? taken : refused;
        return line(text).value == 0 ? takenAfterQuestion : refused;
    }
    Outcome method(const char* name, const CIMObjectPath& object, const Inputs& inputs = {}) {
        return run(name, object, inputs) == FSAIF_SUCCESS ? taken : refused;
    }
    Outcome call(const Ret& result) { return result.getReturn() == retSuccess ? taken : refused; }
    Outcome replay(std::string document, EnumForceOption force = forceNone) {
        char* start = document.data();
        return call(library.playConfig(&start, static_cast<std::int32_t>(document.size()), force, "/var/log/replay.log", false));
    }
    std::string saved() {
        char* text = nullptr;
        EXPECT_EQ(library.getUserConfig(&text), Ret());
        const std::string copy = text;
        library.freeBuffer(text);
        return copy;
    }

    const CIMObjectPath view = path("QOR_ControllerView", {{"CSName", "qorController_0"}});
    static CIMObjectPath diskView(int target) { return path("QOR_DiskDriveView", {{"DDDeviceID", "0_0_" + std::to_string(target)}}); }
    static CIMObjectPath poolView(int number) {
        return path("QOR_ConcreteStoragePoolView", {{"SPInstanceID", "0_" + std::to_string(number)}});
    }
    // Where a drive has room for this many blocks.
    static std::uint64_t freeBlock(int target, std::uint64_t blocks) {
        uvosim::Controller& c = uvosim::controller();
        return uvosim::firstFit(c, uvosim::sliceOf(c, *uvosim::driveByTarget(c, std::uint32_t(target))), blocks);
    }

    // A logical drive with a segment of this many blocks on each drive, as CreateVD and ModifyVD want it, and as the library does.
    static Inputs volumeOn(std::initializer_list<int> targets, EnumRaidLevel level, int blocks = 1 << 20) {
        std::vector<std::string> chunks;
        for (const int target : targets)
            chunks.push_back("0,0," + std::to_string(target) + ",0,0," + std::to_string(blocks) + "," +
                             std::to_string(freeBlock(target, std::uint64_t(blocks))));
        return {in<bool>("VerifyWithOs", true),
                in<std::vector<std::string>>("InChunkSpec", chunks),
                in<std::uint16_t>("RaidLevel", level),
                in<std::string>("VDName", "new"),
                in<std::uint16_t>("StripeSize", 64),
                in<std::uint16_t>("ReadCacheSetting", cacheOn),
                in<std::uint16_t>("WriteCacheSetting", cacheOff),
                in<std::uint16_t>("TesselSetting", tesselDisabled),
                in<std::uint16_t>("InitMethod", initQuick),
                in<std::uint16_t>("TaskPriority", priorityHigh)};
    }
    static LogicalDriveSpec specOn(std::initializer_list<int> targets, EnumRaidLevel level, std::uint64_t blocks = 1 << 20) {
        LogicalDriveSpec spec(level, EnumStripeSize(64), "new");
        spec.blockSize = 512;
        spec.initMethod = initQuick;
        for (const int target : targets) spec.addChunk(0, target, freeBlock(target, blocks), blocks, 0, chunkSegment);
        return spec;
    }
};
