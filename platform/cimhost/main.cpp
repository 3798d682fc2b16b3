// The program cimhost: loads a provider, runs operations as clients would ask for them, and prints the answers.
#include <cstdio>
#include <cstdlib>
#include <functional>
#include <iostream>
#include <map>
#include <syncstream>
#include <thread>

#include "platform/cimhost/CimProvider.h"
#include "platform/cimhost/Registrations.h"
#include "platform/uvosim/uvosim.h"

namespace {

constexpr char usage[] =
    R"(cimhost [--lib DIR] [--schema DIR] [--parents FILE] [--root DIR] [--user NAME] PROVIDER OPERATION NAMESPACE:CLASS[.KEY="value",...] ...
cimhost ... PROVIDER -              one lasting provider: reads OPERATION NAMESPACE:CLASS... line by line, quoted as in a shell

names                               enum [PROPERTY...]
get [PROPERTY...]                   delete
modify NAME=value...                create NAME=value...
assoc, assocnames [ASSOCIATION [RESULTCLASS [ROLE [RESULTROLE]]]]      "" for none
refs, refnames    [ASSOCIATION [ROLE]]
call METHOD [NAME=value...]         a list takes one NAME=value for each element, NAME[] when empty; NAME alone is null
watch SECONDS                       subscribes to the class and prints what comes

With a lasting provider also:
subscribe, unsubscribe              events are printed as they come, between two answers
sleep SECONDS                       without a class
unload                              without a class: what an object manager does with an idle provider
The last line of each answer begins with "status".

--lib      where the provider libraries are; default: here
--schema   class declarations (*.mof) and registrations.txt; default: schema
--parents  what the CIM_ classes are read from, in place of the host's own
--root     a simulated host, which the provider takes for the machine
--user     who asks; default: root; "" for nobody
)";

// Tells a wrongly written command from other failures: main() adds the usage text for this type
// alone.
struct Usage : std::runtime_error {
    using std::runtime_error::runtime_error;
};

using Declared = std::function<const CimFeature*(const std::string&)>;

// Turns the words of a command into typed values. The declaration found for a name gives the type;
// a name without one is taken as a string.
CimValues valuesOf(const std::vector<std::string>& words, const ClassRepository& classes, const Declared& declared) {
    CimValues result;
    for (const std::string& word : words) {
        const std::size_t equals = word.find('=');
        std::string name = word.substr(0, equals);
        // The brackets mean an empty list just when there is no equals sign; they are cut off
        // before the declaration is looked up.
        const bool emptyList = equals == std::string::npos && name.ends_with("[]");
        if (emptyList) name.resize(name.size() - 2);
        const CimFeature* feature = declared(name);
        const CMPIType type = feature ? feature->type : CMPI_string;
        // The type without its array bit, since each word carries one element.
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
        // Words for one list must follow each other. With A declared as an array, A=1 A=2 gives
        // one value of two elements, but A=1 B=x A=2 gives A twice, because just the last value is
        // compared.
        if (!(type & CMPI_ARRAY))
            result.emplace_back(name, std::move(value));
        else if (!result.empty() && sameName(result.back().first, name))
            result.back().second.elements.push_back(std::move(value));
        else
            result.emplace_back(name, CimValue::arrayOf(element, {std::move(value)}));
    }
    return result;
}

void print(std::ostream& out, const CimObject& object) {
    out << object.path() << "\n";
    for (const auto& [name, value] : object.properties) out << "    " << name << " = " << value.text() << "\n";
}

void print(const CimAnswer& answer) {
    // The whole answer is collected and handed to std::cout in one piece when out is destroyed, so
    // an event cannot land in the middle of it.
    std::osyncstream out(std::cout); // events come from other threads
    for (const CimObject& object : answer.objects) print(out, object);
    for (const auto& [name, value] : answer.out) { // long texts are shown as they are
        out << name << " = " << (value.type == CMPI_string && !value.null ? value.string : value.text()) << "\n";
    }
    if (answer.value) out << "returned " << answer.value->text() << "\n";
    out << "status " << answer.rc << (answer.message.empty() ? "" : ": " + answer.message) << ", " << answer.objects.size()
        << " objects, returnDone " << answer.done << " times" << std::endl;
}

// Text that is not a number counts as 0 and does not wait. The empty answer lets sleep end with a
// status line like the other operations.
CimAnswer wait(const std::string& seconds) {
    std::this_thread::sleep_for(std::chrono::duration<double>(std::atof(seconds.c_str())));
    return {};
}

// Gives the kind of registration an operation needs, and is also the list of known operations. One
// added here needs its own branch in run(), because whatever is left at the end there is treated
// as a method call.
const std::map<std::string, std::string> kinds = {
    {"names", "instance"},       {"enum", "instance"},         {"get", "instance"},      {"create", "instance"},
    {"modify", "instance"},      {"delete", "instance"},       {"assoc", "association"}, {"assocnames", "association"},
    {"refs", "association"},     {"refnames", "association"},  {"call", "method"},       {"watch", "indication"},
    {"subscribe", "indication"}, {"unsubscribe", "indication"}};

// Carries out one command; words must hold at least the operation. A malformed command throws,
// while a refusal comes back as an answer with its code.
CimAnswer run(const ClassRepository& classes, const Registrations& registrations, CimProvider& provider, std::vector<std::string> words) {
    const std::string operation = words[0];
    // Handled before the count is checked, as this operation stands alone.
    if (operation == "unload") return {provider.unload()};
    if (words.size() < 2) throw Usage("words are missing");
    if (operation == "sleep") return wait(words[1]);
    const auto kind = kinds.find(operation);
    if (kind == kinds.end()) throw Usage("there is no operation " + operation);

    const CimObject path = classes.path(words[1]);
    words.erase(words.begin(), words.begin() + 2);
    const auto word = [&](std::size_t i) { return i < words.size() ? words[i] : std::string(); };
    // For associations the registered class is that of the association, not that of the object the
    // search starts from. Without an association word the name is empty, and a provider of any
    // association in the namespace will do.
    CimObject asked = path;
    if (kind->second == "association") asked.className = word(0);
    // Checked before the provider is called, so one that is not registered for the class gets no
    // request.
    if (!registrations.serves(kind->second, asked, classes))
        return {CMPI_RC_ERR_NOT_SUPPORTED, "no " + kind->second + " provider is registered for " + asked.nameSpace + ":" + asked.className};

    const CimProvider::Properties properties = words.empty() ? CimProvider::Properties() : words;
    // Evaluated just for create and modify; in other operations the remaining words are not values
    // of properties, and reading them as such would make no sense.
    const auto instance = [&] {
        CimObject result = path;
        result.properties =
            valuesOf(words, classes, [&](const std::string& name) { return classes.property(path.nameSpace, path.className, name); });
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
    // The second word differs in meaning: in assoc A R it is the result class, in refs A R it is
    // the role and goes to the third place. Missing words become empty texts.
    const CimWalk walk{word(0), word(1), word(2), word(3)}, reference{word(0), {}, word(1), {}};
    if (operation == "assoc") return provider.associators(path, walk);
    if (operation == "assocnames") return provider.associatorNames(path, walk);
    if (operation == "refs") return provider.references(path, reference);
    if (operation == "refnames") return provider.referenceNames(path, reference);
    if (operation == "subscribe") return provider.subscribe(path);
    if (operation == "unsubscribe") return provider.unsubscribe(path);
    if (words.empty()) throw Usage(operation + " needs a word more");
    if (operation == "watch") {
        // A refused subscription ends the command at once. Otherwise events are printed by the
        // handlers from start() during the wait, and the answer shown is that of unsubscribing.
        const CimAnswer subscribed = provider.subscribe(path);
        if (subscribed.rc != CMPI_RC_OK) return subscribed;
        wait(words[0]);
        return provider.unsubscribe(path);
    }
    const std::string method = words[0];
    // Null for an undeclared method. The provider is called all the same, with its parameters
    // passed as strings.
    const CimMethod* declared = classes.method(path.nameSpace, path.className, method);
    words.erase(words.begin());
    return provider.call(path, method,
                         valuesOf(words, classes, [&](const std::string& name) { return declared ? declared->parameter(name) : nullptr; }));
}

// The words of a line as a shell takes them apart.
std::vector<std::string> wordsOf(const std::string& line) {
    std::vector<std::string> words;
    // Holds the open quote character, or 0 outside quotes.
    char quote = 0;
    // Kept apart from the text, so that a pair of quotes with nothing between them still makes an
    // empty word; association searches need that for "none".
    bool inWord = false;
    for (std::size_t i = 0; i < line.size(); ++i) {
        const char c = line[i];
        if (!quote && (c == ' ' || c == '\t')) {
            inWord = false;
            continue;
        }
        if (!inWord) words.emplace_back();
        inWord = true;
        // Outside quotes a backslash frees the next character, whatever it is. Within double
        // quotes it does so before the four characters listed, so "a\"b" gives a"b while "a\n"
        // keeps its backslash. Within single quotes, and at the end of the line, it stands for
        // itself.
        const bool escapes = c == '\\' && quote != '\'' && i + 1 < line.size();
        if (escapes && (!quote || std::string_view("\"\\$`").find(line[i + 1]) != std::string_view::npos))
            words.back() += line[++i];
        else if (c == quote)
            quote = 0;
        else if (!quote && (c == '"' || c == '\''))
            quote = c;
        else
            words.back() += c;
    }
    if (quote) throw Usage("a quote has no end");
    return words;
}

int start(std::vector<std::string> words) {
    // Holds the defaults and serves as the list of known options as well; each takes a value.
    // Options are read up to the first word that does not begin with two hyphens, which is the
    // provider.
    std::map<std::string, std::string> options = {
        {"--lib", "."}, {"--schema", "schema"}, {"--parents", ClassRepository::parentsFile()}, {"--root", ""}, {"--user", "root"}};
    while (!words.empty() && words[0].starts_with("--")) {
        if (!options.contains(words[0]) || words.size() < 2) throw Usage("unknown or incomplete: " + words[0]);
        options[words[0]] = words[1];
        words.erase(words.begin(), words.begin() + 2);
    }
    if (words.size() < 2) throw Usage("words are missing");
    // Set before the host and the provider are made, so that the provider meets the simulated
    // machine from the start.
    if (!options["--root"].empty()) uvosim::useRoot(options["--root"]);

    ClassRepository classes;
    // The parents come first, because the classes of the schema must find them declared.
    classes.readFile(options["--parents"]);
    classes.readFolder(options["--schema"]);
    // The declarations move into the host, so from here on they are reached through
    // host.classes().
    CimHost host(std::move(classes));
    // Both handlers are in place before the provider is made. Each event is written through its
    // own synchronised stream, to stay whole beside the answers.
    host.listen(
        [](const CimObject& indication) {
            std::osyncstream out(std::cout);
            print(out, indication);
            out << std::flush;
        },
        [](const std::string& refusal) { std::osyncstream(std::cout) << "refused " << refusal << std::endl; });
    // The registrations also name the library: a location X leads to libX.so in the library
    // folder, while the provider keeps its own name.
    const Registrations registrations(options["--schema"] + "/registrations.txt", words[0]);
    CimProvider provider(host, options["--lib"] + "/lib" + registrations.location() + ".so", words[0]);
    // No user at all is different from a user with an empty name, hence the optional.
    provider.user = options["--user"].empty() ? std::nullopt : std::optional(options["--user"]);
    words.erase(words.begin());
    // A single operation gives its outcome as exit status, 0 or 1. The lasting mode below ends
    // with 0 when its input ends, whatever the answers were.
    if (words[0] != "-") {
        const CimAnswer answer = run(host.classes(), registrations, provider, words);
        print(answer);
        return answer.rc == CMPI_RC_OK ? 0 : 1;
    }
    provider.start();
    for (std::string line; std::getline(std::cin, line);) {
        // A failure in one line becomes an answer with a status line, and the next line is read
        // with the same provider. This includes usage errors, which do not print the help here.
        try {
            words = wordsOf(line);
            if (!words.empty()) print(run(host.classes(), registrations, provider, words));
        } catch (const std::exception& e) {
            print({CMPI_RC_ERR_FAILED, e.what()});
        }
    }
    return 0;
}

} // namespace

// Exit status 2 means that an exception ended the program. Usage is caught first because it is
// itself a std::exception, and the second handler would otherwise take it.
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
