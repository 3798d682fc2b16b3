/*
 * Checks the entry template that wraps a routine's body: it tests the handle, the access mode and
 * the pause state, holds the context's mutex while the body runs, and turns exceptions into a
 * status. Bodies are lambdas that return, throw, nest, sleep or close the handle, some of them
 * against a second thread. The last test reads back the trace that entry writes.
 */
#include <atomic>
#include <chrono>
#include <new>
#include <thread>

#include "Command/Qor/common/link/fib.h"
#include "tests/api/SimulatedHost.h"

namespace {
using EntryTest = SimulatedHost;

RIR_STATUS run(Gate gate, void* handle) {
    // An empty body, so that the status shows the decision of the gate alone; a body that returns
    // nothing counts as success, 1.
    const auto nothing = [](FSAAPI_CONTEXT&) {};
    switch (gate) {
        case Gate::None:
            return entry<Gate::None>("test", handle, nothing);
        case Gate::Read:
            return entry<Gate::Read>("test", handle, nothing);
        case Gate::ReadPauseOk:
            return entry<Gate::ReadPauseOk>("test", handle, nothing);
        case Gate::Write:
            return entry<Gate::Write>("test", handle, nothing);
        case Gate::WritePauseOk:
            return entry<Gate::WritePauseOk>("test", handle, nothing);
    }
    return RIR_STS_GENERAL_FAILURE;
}
} // namespace

TEST_F(EntryTest, GatesTestModeAndPause) {
    for (std::uint32_t mode = 0; mode <= 7; ++mode) {
        context().mode = static_cast<RIR_ACCESS>(mode);
        // Modes 1, 3 and 6 may write, and mode 7 may not even read. Access is judged before the
        // pause: mode 2 while paused gives 129 for Read but 122 for Write.
        const bool writes = mode == 1 || mode == 3 || mode == 6;
        for (const bool paused : {false, true}) {
            context().paused = paused;
            const std::uint32_t ifPaused = paused ? 129 : 1;
            EXPECT_EQ(run(Gate::None, handle), 1U);
            EXPECT_EQ(run(Gate::Read, handle), mode == 7 ? 123 : ifPaused) << mode;
            EXPECT_EQ(run(Gate::ReadPauseOk, handle), mode == 7 ? 123U : 1U) << mode;
            EXPECT_EQ(run(Gate::Write, handle), writes ? ifPaused : 122) << mode;
            EXPECT_EQ(run(Gate::WritePauseOk, handle), writes ? 1U : 122U) << mode;
            // A refused call must leave the mutex free too, or the next thread would hang.
            EXPECT_FALSE(context().mutex.locked());
        }
    }
    EXPECT_EQ(run(Gate::Read, nullptr), 9U);
}

TEST_F(EntryTest, FailuresBecomeTheResult) {
    // A thrown status becomes the result as it is, running out of memory becomes 91, and a
    // returned status is passed on.
    EXPECT_EQ(entry<Gate::Read>("test", handle, [](FSAAPI_CONTEXT&) { throw RIR_STS_TASK_RUNNING; }), 145U);
    EXPECT_EQ(entry<Gate::Read>("test", handle, [](FSAAPI_CONTEXT&) { throw std::bad_alloc(); }), 91U);
    EXPECT_EQ(entry<Gate::Read>("test", handle, [](FSAAPI_CONTEXT&) { return RIR_STS_ALL_DELETED; }), 709U);
    EXPECT_FALSE(context().mutex.locked());
}

TEST_F(EntryTest, NestedEntriesPassAndOtherThreadsWait) {
    std::atomic<bool> outerDone = false, sawOuterDone = false;
    std::thread other;
    EXPECT_EQ(entry<Gate::Write>("outer", handle,
                                 [&](FSAAPI_CONTEXT& c) {
                                     // The same thread may enter again while it holds the mutex.
                                     EXPECT_EQ(run(Gate::Write, handle), 1U);
                                     EXPECT_TRUE(c.mutex.ownedByCaller());
                                     other = std::thread([&] {
                                         entry<Gate::Read>("other", handle, [&](FSAAPI_CONTEXT&) { sawOuterDone = outerDone.load(); });
                                     });
                                     // Gives the other thread time to arrive at the mutex. If it
                                     // were let in early, it would read outerDone as false.
                                     std::this_thread::sleep_for(std::chrono::milliseconds(20));
                                     outerDone = true;
                                 }),
              1U);
    // Must come before the flag is read, and before the thread object is destroyed, which would
    // end the program if it were still joinable.
    other.join();
    EXPECT_TRUE(sawOuterDone);
}

TEST_F(EntryTest, ASleepingBodyLetsOthersIn) {
    EXPECT_EQ(entry<Gate::Write>("sleeper", handle,
                                 [&](FSAAPI_CONTEXT& c) {
                                     // Gives the adapter up for the rest of the body. Without it
                                     // the join below would never return, since the other thread
                                     // would wait for a mutex that this one holds.
                                     const AdapterRelease release(c);
                                     std::thread([&] { EXPECT_EQ(run(Gate::Read, handle), 1U); }).join();
                                 }),
              1U);
}

TEST_F(EntryTest, TheContextOutlivesItsHandleWhileACallRuns) {
    EXPECT_EQ(entry<Gate::Read>("long", handle,
                                [&](FSAAPI_CONTEXT& c) {
                                    // Closing succeeds at once although the body is still running,
                                    // and c stays usable; the request sent afterwards fails with
                                    // 479.
                                    std::thread([&] { EXPECT_EQ(RirCloseAdapter(handle), 1U); }).join();
                                    _FIB fib(704);
                                    RirInternalSendReceiveFib(c, fib);
                                }),
              479U);
    handle = nullptr;
}

TEST_F(EntryTest, TheTraceIndentsNestedRoutinesAndIsNeverCreated) {
    const std::string trace = "/var/log/fsaapi.txt";
    run(Gate::Read, handle);
    EXPECT_FALSE(std::filesystem::exists(folder + trace));
    // Tracing happens only when the file already exists, so an empty one switches it on.
    write(trace, "");
    entry<Gate::Read>("outer", handle, [&](FSAAPI_CONTEXT&) { run(Gate::Read, handle); });
    std::string lines;
    std::istringstream text(read(trace));
    // Keeps what follows the last bar of a line, that is the indentation and the routine; a line
    // without a bar is kept whole.
    for (std::string line; std::getline(text, line);) lines += line.substr(line.rfind('|') + 1) + "\n";
    EXPECT_EQ(lines, "  outer In\n    test In\n    test Out\n  outer Out\n");
}
