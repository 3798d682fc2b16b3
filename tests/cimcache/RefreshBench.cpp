// How long a refresh of the instance cache keeps everybody else from the library: 4 controllers with 256 drives, 64 logical drives and
// 16 enclosures, none of them busy.
#include <benchmark/benchmark.h>

#include <cstdlib>
#include <filesystem>
#include <memory>
#include <string>

#include "CIM_Providers/cache/QorRIRInterface.h"
#include "RaidLib/QorLib.h"
#include "platform/uvosim/uvosim.h"

namespace {

class Host {
public:
    Host() {
        std::string name = (std::filesystem::exists("/dev/shm") ? "/dev/shm" : "/tmp") + std::string("/hostXXXXXX");
        folder = mkdtemp(name.data());
        uvosim::control({"new", folder, "4", "large"});
        uvosim::useRoot(folder);
        const auto library = std::make_shared<QorLib>();
        library->getSystemConfig();
        interface.attach(library);
        interface.refreshSmartProperties();
    }
    ~Host() {
        interface.attach(nullptr);
        std::filesystem::remove_all(folder);
    }

    QorRIRInterface& interface = QorRIRInterface::getInstance();
    std::string folder;
};

void refresh(benchmark::State& state) {
    Host host;
    for (auto _ : state) benchmark::DoNotOptimize(host.interface.initialize(true, state.range(0) != 0));
}
BENCHMARK(refresh)->ArgName("jobsOnly")->Arg(0)->Arg(1)->Unit(benchmark::kMillisecond);

} // namespace
