// A whole snapshot beside the bare requests that it sends to the driver, in processor time: twice as much is the most that it may
// take. Both, and the memory of the snapshot, grow with the number of drives.
#include <benchmark/benchmark.h>
#include <fcntl.h>
#include <malloc.h>
#include <sys/ioctl.h>
#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <string>
#include <vector>

#include "RaidLib/QorLib.h"
#include "RaidModel/Interface/Adapter.h"
#include "platform/uvosim/state.h"
#include "platform/uvosim/uvosim.h"
#include "tests/Quickest.h"

namespace {

// The requests that the controller got while `work` ran.
template <class Work>
std::vector<uvosim::Sent> requestsOf(Work&& work) {
    const uvosim::Controller& c = uvosim::controller();
    const std::uint64_t before = c.requests;
    work();
    std::vector<uvosim::Sent> sent(std::begin(c.log), std::end(c.log));
    std::erase_if(sent, [&](const uvosim::Sent& one) { return one.number <= before; });
    std::ranges::sort(sent, {}, &uvosim::Sent::number);
    if (sent.size() != c.requests - before) std::abort(); // the log is too short
    return sent;
}

void sendAll(int controller, const std::vector<uvosim::Sent>& requests) {
    for (const uvosim::Sent& one : requests) {
        _FIB fib = one.fib;
        const bool isFib = one.request == FSACTL_SENDFIB || one.request == FSACTL_SEND_LARGE_FIB;
        ioctl(controller, one.request, isFib ? static_cast<void*>(&fib) : fib.payload.data());
    }
}

// The kernel shows each logical drive as a disk, and all are mounted.
void addDisks(const std::string& folder) {
    std::ofstream mounts(folder + "/etc/mtab");
    for (std::uint32_t number = 0; uvosim::controller().ld[number].use == uvosim::LogDev::used; ++number) {
        const std::string disk = "/dev/sd" + std::string(1, static_cast<char>('a' + number));
        const std::uint32_t words[] = {number, 0, 0}; // its address first
        std::ofstream(folder + disk) << "UVOD" << std::string_view(reinterpret_cast<const char*>(words), sizeof words);
        mounts << disk << " /data" << number << " ext4 rw 0 0\n";
    }
}

void snapshot(benchmark::State& state, const char* preset, bool withDisks = false) {
    std::string folder = (std::filesystem::exists("/dev/shm") ? "/dev/shm" : "/tmp") + std::string("/hostXXXXXX");
    uvosim::control({"new", mkdtemp(folder.data()), preset});
    uvosim::useRoot(folder);
    if (withDisks) addDisks(folder);
    const int controller = open((folder + "/dev/uvo0").c_str(), O_RDWR | O_CLOEXEC);
    {
        QorLib library, other;
        const auto take = [&] { library.getSystemConfig(); };
        take(); // opens the controller, which stays open from one snapshot to the next
        const auto requests = requestsOf(take);
        Quickest bare, whole;
        for (auto _ : state) {
            bare.run([&] { sendAll(controller, requests); });
            whole.run(take);
        }
        const std::size_t before = mallinfo2().uordblks;
        other.getSystemConfig();
        const double drives = library.getAdapter(0)->getNumHardDrives();
        state.counters["us"] = whole.microseconds;
        state.counters["times_bare"] = whole.microseconds / bare.microseconds;
        state.counters["us_a_drive"] = whole.microseconds / drives;
        state.counters["commands"] = static_cast<double>(requests.size());
        state.counters["bytes_a_drive"] = static_cast<double>(mallinfo2().uordblks - before) / drives;
    }
    close(controller);
    std::filesystem::remove_all(folder);
}
BENCHMARK_CAPTURE(snapshot, 12_drives, "modern")->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(snapshot, 64_drives, "large")->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(snapshot, 12_drives_mounted, "modern", true)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(snapshot, 64_drives_mounted, "large", true)->Unit(benchmark::kMillisecond);

} // namespace
