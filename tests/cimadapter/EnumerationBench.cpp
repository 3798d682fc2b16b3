// Enumerating 1,000 cached instances of 30 properties. The yardstick is a provider of the same object manager that has the instances
// ready: it sets the same values through the same calls and does nothing else.
#include <benchmark/benchmark.h>

#include "CIM_Providers/cache/QorCacheManager.h"
#include "CIM_Providers/framework/CachedPlugin.h"
#include "CIM_Providers/framework/PluginsManager.h"
#include "tests/cimadapter/ProviderProgram.h"

using namespace qor::cim::fwf;

namespace {

// Measures one enumeration of QOR_Bench through two providers behind the same simulated object
// manager. fillCache() puts views into the cache from which the real provider answers, while
// enumerateReady() builds equal objects from texts and names prepared in advance. Program sets up
// both once, and enumerate() picks one by a pointer to member. The properties are spelled out in
// classes(), fillCache() and enumerateReady(), and these three have to agree or the comparison
// loses its meaning.
constexpr int instances = 1000, triples = 10;
// In the cache the property names start with this prefix: BEText0 there is Text0 in the class.
constexpr char cls[] = "QOR_Bench", prefix[] = "BE";

std::string name(const char* kind, int number) { return kind + std::to_string(number); }

ClassRepository classes() {
    std::string text =
        "#pragma namespace (\"root/wyx/qor/smi_15\")\nclass QOR_Bench { [Key] string Text0; uint32 Number0; uint16 List0[];\n";
    // Triple 0 is already in the text above, as its Text0 is the key.
    for (int i = 1; i < triples; ++i)
        text += "string " + name("Text", i) + "; uint32 " + name("Number", i) + "; uint16 " + name("List", i) + "[];\n";
    ClassRepository all = providerClasses();
    all.readText(text + "};");
    return all;
}

void fillCache() {
    for (int i = 0; i < instances; ++i) {
        CIMInstance view;
        // ViewID comes on top of the 30 properties. The class has no such property, so it does not
        // count in the answer.
        view.addProperty(property<std::string>("ViewID", std::to_string(i), true));
        for (int p = 0; p < triples; ++p) {
            view.addProperty(property<std::string>(prefix + name("Text", p), name("a text of usual length ", i), false, p == 0));
            view.addProperty(property<std::uint32_t>(prefix + name("Number", p), i));
            view.addProperty(property<std::vector<std::uint16_t>>(prefix + name("List", p), {2}));
        }
        QorCacheManager::getInstance(true).addObjInstance(QOR_PHYSICAL_DEVICE, view);
    }
}

// The provider that has everything ready.
const CMPIBroker* broker;
// Indexed by instance and triple; names is indexed by kind (text, number, list) and then by
// triple.
std::vector<std::vector<std::string>> texts;
std::vector<std::string> names[3];

CMPIStatus enumerateReady(CMPIInstanceMI*, const CMPIContext*, const CMPIResult* result, const CMPIObjectPath*, const char**) {
    for (int i = 0; i < instances; ++i) {
        CMPIObjectPath* const path = CMNewObjectPath(broker, smi, cls, nullptr);
        // A union: each assignment overwrites the last one, so the type passed along has to match
        // the member written just before.
        CMPIValue value = {};
        value.string = CMNewString(broker, texts[i][0].c_str(), nullptr);
        CMAddKey(path, "Text0", &value, CMPI_string);
        // The path has taken the key over by now, so the string can go. Strings, lists and the
        // path are released as soon as they have been passed on, which keeps 1,000 instances from
        // piling them up.
        CMRelease(value.string);
        CMPIInstance* const instance = CMNewInstance(broker, path, nullptr);
        CMRelease(path);
        for (int p = 0; p < triples; ++p) {
            value.string = CMNewString(broker, texts[i][p].c_str(), nullptr);
            CMSetProperty(instance, names[0][p].c_str(), &value, CMPI_string);
            CMRelease(value.string);
            value.uint32 = i;
            CMSetProperty(instance, names[1][p].c_str(), &value, CMPI_uint32);
            CMPIArray* const list = CMNewArray(broker, 1, CMPI_uint16, nullptr);
            value.uint16 = 2;
            CMSetArrayElementAt(list, 0, &value, CMPI_uint16);
            value.array = list;
            CMSetProperty(instance, names[2][p].c_str(), &value, CMPI_uint16A);
            CMRelease(list);
        }
        CMReturnInstance(result, instance);
    }
    CMReturnDone(result);
    return {CMPI_RC_OK, nullptr};
}

extern "C" CMPIInstanceMI* ready_Create_InstanceMI(const CMPIBroker* given, const CMPIContext*, CMPIStatus*) {
    static CMPIInstanceMIFT table = {};
    static CMPIInstanceMI mi = {nullptr, &table};
    table.enumerateInstances = enumerateReady;
    table.cleanup = [](CMPIInstanceMI*, const CMPIContext*, CMPIBoolean) { return CMPIStatus{CMPI_RC_OK, nullptr}; };
    broker = given;
    for (int p = 0; p < triples; ++p)
        for (int kind = 0; kind < 3; ++kind) names[kind].push_back(name(kind == 0 ? "Text" : kind == 1 ? "Number" : "List", p));
    // Ten equal texts for each instance, as in fillCache(), made before the clock runs.
    for (int i = 0; i < instances; ++i) texts.emplace_back(triples, name("a text of usual length ", i));
    return &mi;
}

constexpr CachedRow rows[] = {{.cls = cls, .type = QOR_PHYSICAL_DEVICE, .prefix = prefix}};

// The provider starts once in a process.
struct Program {
    Program() {
        // The first request starts the provider. The cache is filled and the registry replaced
        // after that, so that the provider's own start does not follow them.
        provider.names(object(smi, cls));
        fillCache();
        const auto registry = std::make_shared<Registry>();
        registry->add(rows);
        PluginsManager::getInstance().publish(registry);
    }
    CimHost host{classes()};
    // The provider is named by text alone below; this pointer makes the program refer to its
    // factory, so that it is linked in.
    decltype(&qorRAIDProvider15_Create_InstanceMI) linked = qorRAIDProvider15_Create_InstanceMI;
    CimProvider provider{host, "", "qorRAIDProvider15"}, ready{host, "", "ready"};
};

void enumerate(benchmark::State& state, CimProvider Program::*provider) {
    // Made on the first call and shared by both benchmarks, outside the measured loop.
    static Program program;
    for (auto _ : state) {
        const CimAnswer answer = (program.*provider).enumerate(object(smi, cls));
        // Checks the last instance as well as the number: 10 triples of 3 are 30 properties. A
        // fast but incomplete answer thus does not count as a result.
        if (answer.objects.size() != instances || answer.objects[999].properties.size() != 30) state.SkipWithError("wrong answer");
    }
}

// Few rounds: the host keeps a shell of every object that it made.
BENCHMARK_CAPTURE(enumerate, provider, &Program::provider)->Iterations(10)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(enumerate, ready, &Program::ready)->Iterations(10)->Unit(benchmark::kMillisecond);

} // namespace
