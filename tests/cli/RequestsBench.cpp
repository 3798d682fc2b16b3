// How many requests a controller gets for what users wait for, how many of them differ, and how few it can be. A real controller takes
// up to 2 ms for each, so their number decides how long a command takes.
#include <sys/wait.h>
#include <unistd.h>

#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <functional>
#include <set>
#include <string>
#include <thread>
#include <vector>

#include "platform/uvosim/state.h"
#include "tests/cimadapter/ProviderProgram.h"

namespace {

// A plain record without pointers, because askProviderOf() sends an array of them through a pipe
// as raw bytes. A std::string or a container in here would arrive as a pointer into another
// process.
struct Count {
    std::uint64_t sent = 0, distinct = 0;
    bool failed = false;
};

// The requests to all controllers of the host from here on, without looks for events.
class Counter {
public:
    // Remembers where each controller's request number stands now. The host must already exist and
    // be the current root, as the numbers are read from its controllers.
    explicit Counter(unsigned controllers = 1) {
        for (unsigned i = 0; i < controllers; ++i) before.push_back(uvosim::controller(i).requests);
    }
    // Reads the requests that came since construction and leaves the start as it is, so it can be
    // called again and again with growing results. asked is a ring: request n lies at n modulo its
    // size, so the span between start and now must not exceed that size, or entries would be read
    // twice. Entries of 0 are skipped.
    Count count() const {
        Count all;
        for (unsigned i = 0; i < before.size(); ++i) {
            const uvosim::Controller& c = uvosim::controller(i);
            std::set<std::uint64_t> questions;
            const std::uint64_t now = c.requests; // others may come meanwhile
            for (std::uint64_t n = before[i]; n < now; ++n)
                if (const std::uint64_t question = c.asked[n % std::size(c.asked)]) {
                    ++all.sent;
                    questions.insert(question);
                }
            // The questions are collected for each controller by itself, so the same question to
            // two controllers counts as two distinct ones.
            all.distinct += questions.size();
        }
        return all;
    }

private:
    std::vector<std::uint64_t> before;
};

// A simulated host in a temporary folder that lives as long as the object. Creating one also makes
// it the current root of this process, so a Counter has to be made after it.
class NewHost {
public:
    NewHost(const char* preset, unsigned controllers) {
        // Prefers the file system in memory. mkdtemp() writes the final name over the six X, which
        // is why it gets the string's own buffer.
        std::string name = (std::filesystem::exists("/dev/shm") ? "/dev/shm" : "/tmp") + std::string("/hostXXXXXX");
        folder = mkdtemp(name.data());
        // The folder is filled before useRoot() points to it, as there are no controllers to use
        // earlier.
        uvosim::control({"new", folder, std::to_string(controllers), preset});
        hostFolder.root = folder;
        uvosim::useRoot(folder);
    }
    ~NewHost() { std::filesystem::remove_all(folder); }

    std::string folder;
};

// Runs the command line program once on a new host and counts what it asked. The program is a
// process of its own, and its requests are seen here through the state of the simulated
// controllers.
Count command(const char* preset, unsigned controllers, const std::string& words) {
    const NewHost host(preset, controllers);
    // The comparison with a std::string compares characters, not pointers. Targets 100 to 163 add
    // 64 drives, and they are inserted before the Counter starts so that they do not count.
    if (preset == std::string("empty"))
        for (int target = 100; target < 164; ++target) uvosim::control({"insert", host.folder, std::to_string(target), "sas"});
    const Counter counter(controllers);
    // The preloaded library from the host's folder puts the simulated host under the program. Its
    // output is dropped, so the status is the only sign of a failure.
    const int status =
        std::system(("LD_PRELOAD=" + host.folder + "/libuvosim.so '" LIBRARY_DIR "/qorconf' " + words + " >/dev/null").c_str());
    Count count = counter.count();
    count.failed = status != 0;
    return count;
}

// Until the provider has asked nothing for a second. What it does by itself may begin some seconds later.
Count untilQuiet(const Counter& counter, bool beginsLater = false) {
    Count last;
    // 20 rounds of 50 ms make the second of silence, and a new request starts it again. Starting
    // from -400 gives 420 rounds, so up to 21 s are spent waiting for a first request.
    for (int quiet = beginsLater ? -400 : 0; quiet < 20; ++quiet) {
        std::this_thread::sleep_for(std::chrono::milliseconds(50));
        const Count now = counter.count();
        if (now.sent != last.sent) quiet = 0;
        last = now;
    }
    return last;
}

// Sizes the arrays of results and the table of names in main(), which belong together by index. A
// new measurement needs its place in askProvider() and its row there.
constexpr std::size_t providerRows = 4;

// In the order of the table's last rows.
void askProvider(const NewHost& host, Count (&counts)[providerRows]) {
    // Starts before the provider is created, so that all requests of its loading are counted.
    const Counter loading;
    auto* program = new ProviderProgram; // it ends with the process
    const CimAnswer answer = program->provider.names(object(smi, "QOR_DiskDrive"));
    // Taken as soon as the first answer is there. What the provider still asks afterwards is
    // waited for but not counted, and it must be over before the next Counter starts or it would
    // be charged to the pulled drive.
    counts[0] = loading.count();
    counts[0].failed = answer.objects.empty();
    untilQuiet(loading);

    const Counter pulling;
    uvosim::control({"pull", host.folder, "10"});
    counts[1] = untilQuiet(pulling, true);

    const CimObject view = program->host.classes().path(
        std::string(smi) + ":QOR_ControllerView.CSCreationClassName=\"QOR_ControllerComputerSystem\",CSName=\"qorController_0\"");
    // Counts what is sent until the method returns, which is what a client waits for, and then
    // lets the provider come to rest so that the next call starts from silence. No return value,
    // or one other than 0, counts as failed.
    const auto call = [&](const char* method, const char* name, CimValue value) {
        const Counter calling;
        const CimAnswer answer = program->provider.call(view, method, {{name, std::move(value)}});
        Count count = calling.count();
        count.failed = !answer.value || answer.value->text() != "0";
        untilQuiet(calling);
        return count;
    };
    counts[2] = call("DeleteVD", "PoolID", CimValue(CMPI_uint32, "2"));
    counts[3] = call("SetAlarmState", "AlarmState", CimValue(CMPI_uint16, "2"));
}

// The provider starts once in a process.
void askProviderOf(const char* preset, Count (&counts)[providerRows]) {
    // Each preset gets its own child process, and the pipe brings the results back, since the
    // parent cannot see what the child writes into its copy of counts.
    int ends[2];
    if (pipe(ends) != 0) return;
    if (const pid_t child = fork(); child == 0) {
        {
            // The inner block ends the host's life, and so removes its folder, before _exit(),
            // which runs no destructors.
            const NewHost host(preset, 1);
            askProvider(host, counts);
        }
        // counts is a reference to an array, so sizeof covers all four rows. _exit() leaves out
        // the normal shutdown, with the provider still in place.
        _exit(write(ends[1], counts, sizeof counts) != sizeof counts);
    }
    // The parent's copy of the writing end has to go first: while it is open, read() would wait
    // forever for a child that died without writing.
    close(ends[1]);
    if (read(ends[0], counts, sizeof counts) != sizeof counts) counts[0].failed = true;
    close(ends[0]);
    wait(nullptr);
}

// A canBe of 0 drops the column, which serves the row that is measured for one preset only.
void print(const char* name, const Count (&counts)[2], const int (&canBe)[2]) {
    std::printf("%-42s", name);
    for (int i = 0; i < 2; ++i)
        if (canBe[i])
            std::printf(" |%7llu %8llu %6d%s", static_cast<unsigned long long>(counts[i].sent),
                        static_cast<unsigned long long>(counts[i].distinct), canBe[i], counts[i].failed ? " failed" : "");
    std::printf("\n");
    // The rows take a while to measure, so each is shown as soon as it is ready.
    std::fflush(stdout);
}

// The order fixes the columns: the heading in main() and the pairs of canBe follow it.
constexpr const char* presets[] = {"modern", "large"};

} // namespace

int main() {
    Count provider[2][providerRows];
    for (int i = 0; i < 2; ++i) askProviderOf(presets[i], provider[i]);

    std::printf("%-42s | \"modern\": sent           | \"large\": sent\n%-42s |   sent distinct can be |   sent distinct can be\n", "",
                "requests");
    const struct {
        const char *name, *words;
        int canBe[2];
        unsigned controllers = 1;
    } commands[] = {
        {"getconfig 1", "getconfig 1", {126, 325}},
        {"getstatus 1", "getstatus 1", {121, 301}},
        {"saveconfig", "saveconfig", {120, 300}},
        {"getversion", "getversion", {120, 300}},
        {"setname", "setname 1 logicaldrive 0 NEW", {130, 310}},
        {"create (RAID 1)", "create 1 logicaldrive 1000 1 0 14 0 15 noprompt", {216, 692}},
        {"delete", "delete 1 logicaldrive 0 noprompt", {127, 307}},
        {"task start ... verify", "task start 1 logicaldrive 0 verify noprompt", {132, 312}},
        {"identify 1 all start", "identify 1 all start", {204, 748}},
        {"setname, 4 controllers", "setname 1 logicaldrive 0 NEW", {142, 317}, 4},
    };
    for (const auto& row : commands) {
        Count counts[2];
        // Every measurement gets a new host, so a row that deletes or creates does not change what
        // the next row finds.
        for (int i = 0; i < 2; ++i) counts[i] = command(presets[i], row.controllers, row.words);
        print(row.name, counts, row.canBe);
    }
    print("task start 1 device all initialize (76)", {command("empty", 1, "task start 1 device all initialize noprompt"), {}}, {556, 0});
    const struct {
        const char* name;
        int canBe[2];
    } asked[providerRows] = {{"provider: load to the first answer", {125, 303}},
                             {"provider: a drive is pulled", {116, 326}},
                             {"provider: a client waits for DeleteVD", {247, 700}},
                             {"provider: a client waits for SetAlarmState", {7, 7}}};
    // provider is filled by preset and then by row, the table is printed by row, so the two
    // indices change places here.
    for (std::size_t i = 0; i < providerRows; ++i) print(asked[i].name, {provider[0][i], provider[1][i]}, asked[i].canBe);
}
