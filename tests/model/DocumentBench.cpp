// Writing and reading a configuration document grows with the number of drives. The yardstick is the least that anybody could do:
// copy the finished text, and convert every number in it once. Where the numbers stand is known beforehand.
#include <benchmark/benchmark.h>

#include <cstdlib>
#include <cstring>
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
#include "tests/Quickest.h"
#include "tests/model/TreeFrom.h"
#include "tests/model/Written.h"

namespace {

// Drives differ in what differs among real ones: serial number, names, place and temperature.
HardDrive* addDrive(Adapter* controller, Channel* channel, std::uint32_t id) {
    // The product wraps at 32 bits. The factor is odd, so different IDs give different values: ID
    // 0 gives 2654435761, ID 1 gives 1013904226. Adding 1 keeps the first drive from getting 0.
    const std::uint32_t scattered = 2'654'435'761u * (id + 1);
    auto* drive = new HardDrive(controller, channel, id, 7'814'037'168, driveReady, "VENDOR", "MODEL 4000",
                                ("Z1" + std::to_string(scattered)).c_str(), "FW01", false, driveWriteBack, true, true, false, "", true);
    drive->setWWN0(0x00c50050);
    drive->setWWN1(scattered);
    // Places are dealt out 24 to an enclosure: drive 30 sits in enclosure 1, slot 6.
    drive->setEnclosureID(id / 24);
    drive->setSlotID(id % 24);
    // The remainder of 11 keeps temperatures between 30 and 40.
    drive->recentTemperature = static_cast<std::int32_t>(30 + scattered % 11);
    channel->addChild(drive);
    auto* phy = new SASPhy;
    // The address is copied from the drive's wwn, so this has to stay after both setWWN calls.
    phy->SASaddress = drive->wwn.c_str();
    phy->attachedPhyID = id % 24;
    drive->addChild(phy);
    return drive;
}

BasicLogicalDrive* addLogicalDrive(Adapter* controller, std::uint32_t id) {
    auto* drive = new BasicLogicalDrive;
    drive->adapter = controller;
    drive->getAddr().setLogicalDriveID(id);
    drive->uniqueID = 2'654'435'761u * (id + 1);
    drive->setName(("Volume " + std::to_string(id)).c_str());
    controller->addChild(drive);
    return drive;
}

// Logical drives of four drives each.
std::unique_ptr<System> systemOf(std::uint32_t drives) {
    auto system = std::make_unique<TextSystem>();
    auto* controller = new Adapter(1280, 0, controllerOptimal, "7.5.0", "7.5.0", "1.2.1", 4, false, 128, 128, 16, 4, 255, 128, 16);
    system->addChild(controller);
    auto* channel = new SASChannel(controller, 0, EnumSpeed{402});
    controller->addChild(channel);
    BasicLogicalDrive* consumer = nullptr;
    // Drive 0 already meets the condition below, so consumer is set before its first use. Drives 0
    // to 3 share logical drive 0, drives 4 to 7 share logical drive 1. The count should be a
    // multiple of four, or the last logical drive gets fewer segments than the 4 each chunk
    // claims.
    for (std::uint32_t id = 0; id < drives; ++id) {
        HardDrive* drive = addDrive(controller, channel, id);
        if (id % 4 == 0) consumer = addLogicalDrive(controller, id / 4);
        // Drive and logical drive each get a chunk object of their own for the same segment,
        // because a child belongs to one parent.
        for (RaidObject* parent : {(RaidObject*)drive, (RaidObject*)consumer})
            parent->addChild(new Chunk(drive, consumer, 64, 7'000'000'000, chunkSegment, 0, chunkPresent, id % 4, 4));
    }
    return system;
}

// Where the values that are numbers begin.
std::vector<std::size_t> numbersIn(const std::string& text) {
    std::vector<std::size_t> places;
    // A digit straight after a quotation mark begins a value, so the scan looks one character back
    // and starts at 1. For ports="64" it notes the 6 and passes over the 4. A version such as
    // "7.5.0" counts as well, with its leading 7.
    for (std::size_t i = 1; i < text.size(); ++i)
        if (text[i - 1] == '"' && text[i] >= '0' && text[i] <= '9') places.push_back(i);
    return places;
}

// The copy includes the terminating zero, so a conversion cannot run past its end; normally
// strtoull stops at the closing quotation mark. The sum is returned so that the compiler cannot
// drop the conversions as unused.
std::uint64_t copyAndConvert(const std::string& text, const std::vector<std::size_t>& numbers) {
    const std::unique_ptr<char[]> copy(new char[text.size() + 1]);
    std::memcpy(copy.get(), text.c_str(), text.size() + 1);
    std::uint64_t sum = 0;
    for (const std::size_t place : numbers) sum += std::strtoull(copy.get() + place, nullptr, 10);
    return sum;
}

void report(benchmark::State& state, const std::string& text, const Quickest& yardstick, const Quickest& work) {
    state.counters["yardstick_us"] = yardstick.microseconds;
    state.counters["work_us"] = work.microseconds;
    state.counters["times_yardstick"] = work.microseconds / yardstick.microseconds;
    // range(0) is the number of drives, so this figure stays level across the sizes as long as the
    // cost grows in proportion to them.
    state.counters["us_per_drive"] = work.microseconds / static_cast<double>(state.range(0));
    state.counters["bytes"] = static_cast<double>(text.size());
}

void write(benchmark::State& state) {
    const auto system = systemOf(static_cast<std::uint32_t>(state.range(0)));
    const std::string text = fullTree(*system);
    // The places are found before the loop, so the yardstick does not pay for the search.
    const std::vector<std::size_t> numbers = numbersIn(text);
    Quickest yardstick, writing;
    for (auto _ : state) {
        yardstick.run([&] { benchmark::DoNotOptimize(copyAndConvert(text, numbers)); });
        writing.run([&] {
            // Each round has a null pointer and a writer of its own, so no round adds to the
            // document of the one before.
            char* document = nullptr;
            XMLWriter(&document).writeTree(system.get());
        });
    }
    report(state, text, yardstick, writing);
}

// As the library reads a saved configuration: in the caller's text, and inside the trace scope of an operation.
void read(benchmark::State& state) {
    doStorDebugInitialization(storLibQor);
    const StorDebugTracer operation(storLibQor, 0x20, "read");
    // The tree is a temporary that is gone after this statement; only its text is needed.
    const std::string text = fullTree(*systemOf(static_cast<std::uint32_t>(state.range(0))));
    const std::vector<std::size_t> numbers = numbersIn(text);
    Quickest yardstick, reading, deleting;
    for (auto _ : state) {
        yardstick.run([&] { benchmark::DoNotOptimize(copyAndConvert(text, numbers)); });
        // The parser gets a writable pointer into the text. A copy for each round leaves the
        // original as it was for the next, and it is made outside the timed part, as is the empty
        // system.
        std::string writable = text;
        auto system = std::make_unique<TextSystem>();
        reading.run([&] {
            SimpleXmlParser parser(writable.data(), static_cast<std::uint32_t>(writable.size()));
            system->buildChildren(parser);
        });
        // Deleting the tree is timed apart, so that it does not count as reading.
        deleting.run([&] { system.reset(); });
    }
    report(state, text, yardstick, reading);
    state.counters["deleting_us"] = deleting.microseconds;
}

// Each size is four times the one before, which makes growth faster than the number of drives easy
// to see.
BENCHMARK(write)->Arg(64)->Arg(256)->Arg(1024)->Unit(benchmark::kMicrosecond);
BENCHMARK(read)->Arg(64)->Arg(256)->Arg(1024)->Unit(benchmark::kMicrosecond);

} // namespace
