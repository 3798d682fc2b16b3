// Writing and reading a configuration document grows with the number of drives. The yardstick is the least that anybody could do:
// copy the finished text, and convert every number in it once.
#include <benchmark/benchmark.h>

#include <cstdlib>
#include <cstring>
#include <ctime>
#include <memory>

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

std::uint64_t copyAndConvert(const std::string& text) {
    const std::unique_ptr<char[]> copy(new char[text.size() + 1]);
    std::memcpy(copy.get(), text.c_str(), text.size() + 1);
    std::uint64_t sum = 0;
    for (const char* at = copy.get(); (at = std::strpbrk(at, "0123456789"));) {
        char* end = nullptr;
        sum += std::strtoull(at, &end, 10);
        at = end;
    }
    return sum;
}

template <class Work>
void measure(benchmark::State& state, const std::string& text, Work&& work) {
    const auto seconds = [] { return static_cast<double>(std::clock()) / CLOCKS_PER_SEC; }; // of this process alone
    constexpr int kRounds = 100;
    double start = seconds();
    for (int i = 0; i < kRounds; ++i) benchmark::DoNotOptimize(copyAndConvert(text));
    const double yardstick = (seconds() - start) / kRounds;
    start = seconds();
    for (auto _ : state) work();
    const double each = (seconds() - start) / static_cast<double>(state.iterations());
    state.counters["yardstick_us"] = yardstick * 1e6;
    state.counters["times_yardstick"] = each / yardstick;
    state.counters["us_per_drive"] = each * 1e6 / static_cast<double>(state.range(0));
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
