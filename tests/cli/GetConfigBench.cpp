// GETCONFIG as a whole process, beside a process that only sends the same requests to the driver. At most twice its time is the aim.
#include <benchmark/benchmark.h>
#include <fcntl.h>
#include <spawn.h>
#include <sys/ioctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <string>
#include <vector>

#include "platform/uvosim/state.h"
#include "platform/uvosim/uvosim.h"

namespace {

// One ioctl as it lies in the request file. bareRequests writes these structures as raw bytes and
// send reads them back in another process of the same executable, which is why both sides agree on
// the layout.
struct Request {
    unsigned long number;
    _FIB argument;
};

// Root of the simulated host. main sets it before the benchmarks run; in a process started with
// --send it stays empty, as send gets complete paths.
std::string folder;

// The program on the simulated host; its text goes nowhere.
void runs(benchmark::State& state, std::vector<std::string> words) {
    // The pointers lead into the strings of words, which therefore must stay unchanged until the
    // last process has been started. posix_spawn needs the null pointer at the end.
    std::vector<char*> arguments;
    for (std::string& word : words) arguments.push_back(word.data());
    arguments.push_back(nullptr);
    std::string preload = "LD_PRELOAD=" + folder + "/libuvosim.so";
    // The child gets this one variable and nothing of the parent's environment.
    char* environment[] = {preload.data(), nullptr};
    posix_spawn_file_actions_t actions;
    posix_spawn_file_actions_init(&actions);
    posix_spawn_file_actions_addopen(&actions, STDOUT_FILENO, "/dev/null", O_WRONLY, 0);
    for (auto _ : state) {
        pid_t process = 0;
        int status = 0;
        // The wait is part of the measured time, so one iteration lasts from the start of a
        // process to its end. A status other than 0 covers error codes as well as death by a
        // signal.
        if (posix_spawn(&process, arguments[0], &actions, nullptr, arguments.data(), environment) != 0 ||
            waitpid(process, &status, 0) != process || status != 0) {
            state.SkipWithError("the program failed");
            break;
        }
    }
    posix_spawn_file_actions_destroy(&actions);
}

void getConfig(benchmark::State& state) {
    // The counter of the simulated controller also rises with requests from the child process, so
    // the difference, divided by the iterations, is the number of requests per call.
    const std::uint64_t before = uvosim::controller().requests;
    runs(state, {LIBRARY_DIR "/qorconf", "getconfig", "1"});
    state.counters["requests"] =
        benchmark::Counter(static_cast<double>(uvosim::controller().requests - before), benchmark::Counter::kAvgIterations);
}

// Sends what the last call of the tool sent.
void bareRequests(benchmark::State& state) {
    uvosim::Controller& c = uvosim::controller();
    const std::uint64_t before = c.requests;
    std::system(("LD_PRELOAD=" + folder + "/libuvosim.so '" LIBRARY_DIR "/qorconf' getconfig 1 >/dev/null").c_str());
    // The log is copied as a whole, entries from before the call are dropped by their number, and
    // the rest is sorted by it, since the replay must keep the order of sending.
    std::vector<uvosim::Sent> sent(std::begin(c.log), std::end(c.log));
    std::erase_if(sent, [&](const uvosim::Sent& one) { return one.number <= before; });
    std::ranges::sort(sent, {}, &uvosim::Sent::number);
    // Fewer entries than counted requests means that some have left the log. A replay would then
    // do less than the tool and the comparison would be worthless.
    if (sent.size() != c.requests - before) return state.SkipWithError("the log is too short");

    std::ofstream file(folder + "/requests", std::ios::binary);
    for (const uvosim::Sent& one : sent) {
        Request request{one.request, one.fib};
        // For these two requests the argument is the FIB itself. For others the log keeps the
        // argument in the payload, so it is moved to the front, where the ioctl expects it.
        const bool isFib = one.request == FSACTL_SENDFIB || one.request == FSACTL_SEND_LARGE_FIB;
        if (!isFib) std::copy_n(one.fib.payload.data(), one.size, reinterpret_cast<unsigned char*>(&request.argument));
        file.write(reinterpret_cast<const char*>(&request), sizeof request);
    }
    file.close();
    // The child resolves /proc/self/exe to this very program, and main turns to send because of
    // the first word.
    runs(state, {"/proc/self/exe", "--send", folder + "/requests", folder + "/dev/uvo0"});
}

// A node that cannot be opened makes the first ioctl fail; with an empty list the last line still
// reports it.
int send(const char* list, const char* node) {
    std::ifstream file(list, std::ios::binary);
    const int controller = open(node, O_RDWR);
    for (Request request; file.read(reinterpret_cast<char*>(&request), sizeof request);)
        if (ioctl(controller, request.number, &request.argument) != 0) return 1;
    return controller < 0;
}

// The work happens in child processes, which the CPU time of this process would not include, so
// real time is measured.
BENCHMARK(getConfig)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(bareRequests)->Unit(benchmark::kMillisecond)->UseRealTime();

} // namespace

int main(int count, char** words) {
    // This comes before anything else because the replaying child must use the host that exists
    // and not create one of its own.
    if (count == 4 && words[1] == std::string("--send")) return send(words[2], words[3]);
    // mkdtemp replaces the six X in place, so it needs a string that can be written to.
    std::string name = "/dev/shm/hostXXXXXX";
    folder = mkdtemp(name.data());
    uvosim::control({"new", folder, "modern"});
    uvosim::useRoot(folder);
    benchmark::Initialize(&count, words);
    benchmark::RunSpecifiedBenchmarks();
    std::filesystem::remove_all(folder);
}
