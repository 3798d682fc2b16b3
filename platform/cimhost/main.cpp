// The program cimhost: loads a provider, runs one operation as a client would ask for it, and prints the answer.
#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <functional>
#include <iostream>
#include <map>

#include "platform/cimhost/CimProvider.h"
#include "platform/uvosim/uvosim.h"

namespace {

constexpr char usage[] =
    R"(cimhost [--lib DIR] [--schema DIR] [--parents FILE] [--root DIR] [--user NAME] PROVIDER OPERATION NAMESPACE:CLASS[.KEY="value",...] ...

names                               enum [PROPERTY...]
get [PROPERTY...]                   delete
modify NAME=value...                create NAME=value...
assoc, assocnames [ASSOCIATION [RESULTCLASS [ROLE [RESULTROLE]]]]      "" for none
refs, refnames    [ASSOCIATION [ROLE]]
call METHOD [NAME=value...]         a list takes one NAME=value for each element, NAME[] when empty; NAME alone is null
watch SECONDS                       subscribes to the class and prints what comes

--lib      where the provider libraries are; default: here
--schema   class declarations (*.mof) and registrations.txt; default: schema
--parents  what the CIM_ classes are read from, in place of the host's own
--root     a simulated host, which the provider takes for the machine
--user     who asks; default: root; "" for nobody
)";

struct Usage : std::runtime_error {
    using std::runtime_error::runtime_error;
};

// Which library a provider is in, by the registrations; its own name where they say nothing.
std::string locationOf(const std::string& schema, const std::string& provider) {
    std::ifstream file(schema + "/registrations.txt");
    std::string line, current;
    while (std::getline(file, line)) {
        const std::size_t colon = line.find(':');
        const std::size_t value = line.find_first_not_of(" \t", colon + 1);
        if (colon == std::string::npos || value == std::string::npos) continue;
        const std::string name = line.substr(line.find_first_not_of(" \t"), colon - line.find_first_not_of(" \t"));
        if (name == "provider") current = line.substr(value);
        if (name == "location" && current == provider) return line.substr(value);
    }
    return provider;
}

using Declared = std::function<const CimFeature*(const std::string&)>;

CimValues valuesOf(const std::vector<std::string>& words, const ClassRepository& classes, const Declared& declared) {
    CimValues result;
    for (const std::string& word : words) {
        const std::size_t equals = word.find('=');
        std::string name = word.substr(0, equals);
        const bool emptyList = equals == std::string::npos && name.ends_with("[]");
        if (emptyList) name.resize(name.size() - 2);
        const CimFeature* feature = declared(name);
        const CMPIType type = feature ? feature->type : CMPI_string;
        const CMPIType element = type & ~CMPI_ARRAY;
        if (emptyList) {
            result.emplace_back(name, CimValue::arrayOf(element, {}));
            continue;
        }
        if (equals == std::string::npos) {
            result.emplace_back(name, CimValue::nullOf(type));
            continue;
        }
        const std::string text = word.substr(equals + 1);
        CimValue value = element == CMPI_ref ? CimValue(element, classes.path(text)) : CimValue(element, text);
        if (!(type & CMPI_ARRAY))
            result.emplace_back(name, std::move(value));
        else if (!result.empty() && sameName(result.back().first, name))
            result.back().second.elements.push_back(std::move(value));
        else
            result.emplace_back(name, CimValue::arrayOf(element, {std::move(value)}));
    }
    return result;
}

void print(const CimObject& object) {
    std::cout << object.path() << "\n";
    for (const auto& [name, value] : object.properties) std::cout << "    " << name << " = " << value.text() << "\n";
}

void print(const CimAnswer& answer) {
    for (const CimObject& object : answer.objects) print(object);
    for (const auto& [name, value] : answer.out) { // long texts are shown as they are
        std::cout << name << " = " << (value.type == CMPI_string && !value.null ? value.string : value.text()) << "\n";
    }
    if (answer.value) std::cout << "returned " << answer.value->text() << "\n";
    std::cout << "status " << answer.rc << (answer.message.empty() ? "" : ": " + answer.message) << ", " << answer.objects.size()
              << " objects, returnDone " << answer.done << " times\n";
}

CimAnswer watch(CimHost& host, CimProvider& provider, const CimObject& path, int seconds) {
    CimAnswer answer = provider.subscribe(path);
    if (answer.rc != CMPI_RC_OK) return answer;
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(seconds);
    std::size_t shown = 0;
    while (true) {
        const auto left = std::chrono::duration_cast<std::chrono::milliseconds>(end - std::chrono::steady_clock::now());
        if (left.count() <= 0 || !host.waitForIndications(shown + 1, left)) break;
        const std::vector<CimObject> all = host.indications();
        for (; shown < all.size(); ++shown) print(all[shown]);
        std::cout.flush();
    }
    return provider.unsubscribe(path);
}

CimAnswer run(CimHost& host, CimProvider& provider, const std::string& operation, const CimObject& path, std::vector<std::string> words) {
    const auto word = [&](std::size_t i) { return i < words.size() ? words[i] : std::string(); };
    const CimProvider::Properties properties = words.empty() ? CimProvider::Properties() : words;
    const auto instance = [&] {
        CimObject result = path;
        result.properties = valuesOf(
            words, host.classes(), [&](const std::string& name) { return host.classes().property(path.nameSpace, path.className, name); });
        return result;
    };
    if (operation == "names") return provider.names(path);
    if (operation == "enum") return provider.enumerate(path, properties);
    if (operation == "get") return provider.get(path, properties);
    if (operation == "delete") return provider.remove(path);
    if (operation == "create") return provider.create(instance());
    if (operation == "modify") {
        const CimObject changed = instance();
        std::vector<std::string> names;
        for (const auto& [name, value] : changed.properties) names.push_back(name);
        return provider.modify(changed, names); // a provider may want to be told what is new
    }
    const CimWalk walk{word(0), word(1), word(2), word(3)}, reference{word(0), {}, word(1), {}};
    if (operation == "assoc") return provider.associators(path, walk);
    if (operation == "assocnames") return provider.associatorNames(path, walk);
    if (operation == "refs") return provider.references(path, reference);
    if (operation == "refnames") return provider.referenceNames(path, reference);
    if (words.empty()) throw Usage("there is no operation " + operation + ", or it needs a word more");
    if (operation == "watch") return watch(host, provider, path, std::atoi(words[0].c_str()));
    if (operation != "call") throw Usage("there is no operation " + operation);
    const std::string method = words[0];
    const CimMethod* declared = host.classes().method(path.nameSpace, path.className, method);
    words.erase(words.begin());
    return provider.call(path, method, valuesOf(words, host.classes(), [&](const std::string& name) {
                             return declared ? declared->parameter(name) : nullptr;
                         }));
}

int start(std::vector<std::string> words) {
    std::map<std::string, std::string> options = {
        {"--lib", "."}, {"--schema", "schema"}, {"--parents", ClassRepository::parentsFile()}, {"--root", ""}, {"--user", "root"}};
    while (!words.empty() && words[0].starts_with("--")) {
        if (!options.contains(words[0]) || words.size() < 2) throw Usage("unknown or incomplete: " + words[0]);
        options[words[0]] = words[1];
        words.erase(words.begin(), words.begin() + 2);
    }
    if (words.size() < 3) throw Usage("words are missing");
    if (!options["--root"].empty()) uvosim::useRoot(options["--root"]);

    ClassRepository classes;
    classes.readFile(options["--parents"]);
    classes.readFolder(options["--schema"]);
    const CimObject path = classes.path(words[2]);
    CimHost host(std::move(classes));
    CimAnswer answer;
    {
        const std::string library = options["--lib"] + "/lib" + locationOf(options["--schema"], words[0]) + ".so";
        CimProvider provider(host, library, words[0]);
        provider.user = options["--user"].empty() ? std::nullopt : std::optional(options["--user"]);
        answer = run(host, provider, words[1], path, {words.begin() + 3, words.end()});
    }
    print(answer);
    for (const std::string& refusal : host.refusals()) std::cout << "refused " << refusal << "\n";
    return answer.rc == CMPI_RC_OK ? 0 : 1;
}

} // namespace

int main(int count, char** words) {
    try {
        return start({words + 1, words + count});
    } catch (const Usage& e) {
        std::cerr << "cimhost: " << e.what() << "\n\n" << usage;
    } catch (const std::exception& e) {
        std::cerr << "cimhost: " << e.what() << "\n";
    }
    return 2;
}
