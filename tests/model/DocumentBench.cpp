// Writing and reading a configuration document grows with the number of drives. The yardstick is the least that anybody could do:
// copy the finished text, and convert every number in it once. Where the numbers stand is known beforehand.
#include <benchmark/benchmark.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <ctime>
#include <memory>
#include <string>
#include <vector>

#include "RaidModel/Interface/Adapter.h"
#include "RaidModel/Interface/Channel.h"
#include "RaidModel/Interface/Chunk.h"
#include "RaidModel/Interface/HardDrive.h"
#include "RaidModel/Interface/LogicalDrive.h"
#include "RaidModel/Interface/SASPhy.h"
#include "storlib/util/StorDebug.h"
#include "tests/model/TreeFrom.h"
#include "tests/model/Written.h"

namespace {

// Logical drives of four drives each.
std::unique_ptr<System> systemOf(std::uint32_t drives) {
    auto system = std::make_unique<TextSystem>();
    auto* controller = new Adapter(1280, 0, controllerOptimal, "7.5.0", "7.5.0", "1.2.1", 4, false, 128, 128, 16, 4, 255, 128, 16);
    system->addChild(controller);
    auto* channel = new SASChannel(controller, 0, EnumSpeed{402});
    controller->addChild(channel);
    BasicLogicalDrive* consumer = nullptr;
    for (std::uint32_t id = 0; id < drives; ++id) {
        auto* drive = new HardDrive(controller, channel, id, 7'814'037'168, driveReady, "VENDOR", "MODEL 4000", "SERIAL 0123", "FW01",
                                    false, driveWriteBack, true, true, false, "", true);
        channel->addChild(drive);
        drive->addChild(new SASPhy);
        if (id % 4 == 0) {
            consumer = new BasicLogicalDrive;
            consumer->adapter = controller;
            consumer->getAddr().setLogicalDriveID(id / 4);
            consumer->setName("Volume");
            controller->addChild(consumer);
        }
        for (RaidObject* parent : {(RaidObject*)drive, (RaidObject*)consumer})
            parent->addChild(new Chunk(drive, consumer, 64, 7'000'000'000, chunkSegment, 0, chunkPresent, 0, 4));
    }
    return system;
}

// Where the values that are numbers begin.
std::vector<std::size_t> numbersIn(const std::string& text) {
    std::vector<std::size_t> places;
    for (std::size_t i = 1; i < text.size(); ++i)
        if (text[i - 1] == '"' && text[i] >= '0' && text[i] <= '9') places.push_back(i);
    return places;
}

std::uint64_t copyAndConvert(const std::string& text, const std::vector<std::size_t>& numbers) {
    const std::unique_ptr<char[]> copy(new char[text.size() + 1]);
    std::memcpy(copy.get(), text.c_str(), text.size() + 1);
    std::uint64_t sum = 0;
    for (const std::size_t place : numbers) sum += std::strtoull(copy.get() + place, nullptr, 10);
    return sum;
}

// Each round does both, and the quickest of each counts: on a busy machine the others tell of its caches and its other work.
template <class Work>
void measure(benchmark::State& state, const std::string& text, Work&& work) {
    const std::vector<std::size_t> numbers = numbersIn(text);
    const auto quickest = [](double& best, auto&& run) {
        const std::clock_t start = std::clock(); // processor time of this process alone
        run();
        best = std::min(best, 1e6 * static_cast<double>(std::clock() - start) / CLOCKS_PER_SEC);
    };
    double yardstick = 1e9, each = 1e9; // microseconds
    for (auto _ : state) {
        quickest(yardstick, [&] { benchmark::DoNotOptimize(copyAndConvert(text, numbers)); });
        quickest(each, work);
    }
    state.counters["yardstick_us"] = yardstick;
    state.counters["work_us"] = each;
    state.counters["times_yardstick"] = each / yardstick;
    state.counters["us_per_drive"] = each / static_cast<double>(state.range(0));
    state.counters["bytes"] = static_cast<double>(text.size());
}

void write(benchmark::State& state) {
    const auto system = systemOf(static_cast<std::uint32_t>(state.range(0)));
    const std::string text = fullTree(*system);
    measure(state, text, [&] {
        char* document = nullptr;
        XMLWriter writer(&document);
        writer.writeTree(system.get());
        benchmark::DoNotOptimize(document);
    });
}

void read(benchmark::State& state) {
    const std::string text = fullTree(*systemOf(static_cast<std::uint32_t>(state.range(0))));
    measure(state, text, [&] { benchmark::DoNotOptimize(treeFrom(text)); });
}

BENCHMARK(write)->Arg(64)->Arg(256)->Arg(1024)->Unit(benchmark::kMicrosecond);
BENCHMARK(read)->Arg(64)->Arg(256)->Arg(1024)->Unit(benchmark::kMicrosecond);

} // namespace
