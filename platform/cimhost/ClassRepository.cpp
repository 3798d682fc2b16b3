// Reads the part of MOF that declares classes; qualifiers without a meaning here, and instances, are passed over.
#include "platform/cimhost/ClassRepository.h"

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <iterator>

namespace {

// Changes the ASCII letters A to Z and no others, whatever the locale. The keys of m_classes and
// of Qualifiers are made with it, so a lookup must pass its name through it too, or be written in
// lower case.
std::string lower(std::string_view text) {
    std::string result(text);
    for (char& c : result)
        if (c >= 'A' && c <= 'Z') c += 'a' - 'A';
    return result;
}

// Returns CMPI_null for an unknown name, which feature() turns into a failure.
CMPIType typeOf(const std::string& name) {
    for (const CMPIType type : {CMPI_boolean, CMPI_char16, CMPI_real32, CMPI_real64, CMPI_uint8, CMPI_uint16, CMPI_uint32, CMPI_uint64,
                                CMPI_sint8, CMPI_sint16, CMPI_sint32, CMPI_sint64, CMPI_string, CMPI_dateTime})
        if (sameName(name, typeName(type))) return type;
    return CMPI_null;
}

struct Qualifiers : std::map<std::string, std::string> { // name in lower case, value; one with the value false is left out
    bool has(const char* name) const { return contains(name); }
};

// Tokens: names and numbers, single characters, and strings with their opening quote.
class Mof {
public:
    // Keeps a reference to the text, which must outlive the reader, and a copy of the name for
    // messages. Reading the first token here sets up the rule for the other methods: m_token is
    // the next token not yet used, and m_at stands behind it.
    Mof(const std::string& text, const std::string& name) : m_text(text), m_name(name) { next(); }

    const std::string& token() const { return m_token; }
    bool ended() const { return m_token.empty(); }

    // Failing at the end of the text is what stops the loops of skipTo(), qualifiers() and
    // classBody() when a closing mark is missing.
    std::string take() {
        if (ended()) fail("the text ends too soon");
        std::string taken = std::move(m_token);
        next();
        return taken;
    }
    // Leaves the token in place when it differs, so alternatives can be tried one after another. A
    // string keeps its opening quote in m_token, so the string "class" is not taken for the
    // keyword.
    bool accept(const char* token) {
        if (!sameName(m_token, token)) return false;
        next();
        return true;
    }
    void expect(const char* token) {
        if (!accept(token)) fail("expected " + std::string(token) + " before " + m_token);
    }
    std::string string() {
        std::string text;
        if (m_token.empty() || m_token[0] != '"') fail("expected a string before " + m_token);
        while (!ended() && m_token[0] == '"') text += take().substr(1); // adjacent strings are one
        return text;
    }
    // Takes the end mark too. Nested braces and parentheses are skipped by recursion, so that with
    // skipTo(";") a semicolon inside { } does not end the skip early.
    void skipTo(const char* end) {
        while (!accept(end)) {
            const std::string token = take();
            if (token == "{") skipTo("}");
            if (token == "(") skipTo(")");
        }
    }
    // An absent list gives an empty result. A qualifier without a value counts as set: [Key]
    // stores "key" with an empty text, while [Key(false)] stores nothing, so has("key") is false.
    // Of two with the same name, the first one stays.
    Qualifiers qualifiers() {
        Qualifiers found;
        if (!accept("[")) return found;
        while (true) {
            const std::string name = lower(take());
            std::string value;
            if (accept("(")) {
                // The comparison gives 1 or 0, which is the number of characters to drop: "Name
                // with its quote becomes Name, and a bare false stays as it is. The value has to
                // be read before skipTo() takes it.
                value = m_token.substr(m_token[0] == '"'); // without its opening quote
                skipTo(")");
            } else if (accept("{")) {
                skipTo("}");
            }
            while (m_token != "," && m_token != "]") take(); // flavours
            if (!sameName(value, "false")) found.emplace(name, value);
            // The loop before stops at a comma or a closing bracket; a comma leads on to the next
            // qualifier.
            if (take() == "]") return found;
        }
    }
    // The line is the one where the token not yet used ends, since m_at is already behind it. The
    // minimum is needed because a string without a closing quote leaves m_at one beyond the end.
    [[noreturn]] void fail(const std::string& text) const {
        const auto line = 1 + std::count(m_text.begin(), m_text.begin() + std::min(m_at, m_text.size()), '\n');
        throw std::runtime_error(m_name + ":" + std::to_string(line) + ": " + text);
    }

private:
    void next() {
        // A block comment without an end reaches to the end of the text: find() gives npos, the
        // minimum makes it size - 2, and adding 2 gives the size.
        while (m_at < m_text.size()) {
            if (std::isspace(static_cast<unsigned char>(m_text[m_at])))
                ++m_at;
            else if (m_text.compare(m_at, 2, "//") == 0)
                m_at = std::min(m_text.find('\n', m_at), m_text.size());
            else if (m_text.compare(m_at, 2, "/*") == 0)
                m_at = std::min(m_text.find("*/", m_at), m_text.size() - 2) + 2;
            else
                break;
        }
        // An empty token is the sign for the end that ended() tests. A string with nothing in it
        // is still a token of one character, its opening quote.
        m_token.clear();
        if (m_at >= m_text.size()) return;
        // Signs and the point belong to names, so that -1.5e+3 is one token.
        const auto inName = [](char c) {
            return std::isalnum(static_cast<unsigned char>(c)) || c == '_' || c == '-' || c == '+' || c == '.';
        };
        m_token = m_text[m_at++];
        if (m_token[0] == '"') {
            while (m_at < m_text.size() && m_text[m_at] != '"') {
                // The backslash is dropped and the character after it is taken as it is, so an
                // escaped quote does not end the string.
                if (m_text[m_at] == '\\') ++m_at;
                if (m_at < m_text.size()) m_token += m_text[m_at++];
            }
            ++m_at;
        } else if (inName(m_token[0])) {
            while (m_at < m_text.size() && inName(m_text[m_at])) m_token += m_text[m_at++];
        }
    }

    const std::string& m_text;
    const std::string m_name;
    std::size_t m_at = 0;
    std::string m_token;
};

// [qualifiers] type name[] or [qualifiers] class REF name[]
CimFeature feature(Mof& mof) {
    CimFeature result;
    const Qualifiers qualifiers = mof.qualifiers();
    result.key = qualifiers.has("key");
    result.out = qualifiers.has("out");
    // A parameter is an input unless it is marked as output alone: no qualifier gives in, [Out]
    // gives out, [In, Out] gives both.
    result.in = qualifiers.has("in") || !result.out;
    result.overrides = qualifiers.has("override");
    // In a reference the class name stands before REF, so this word is a type or a class, and the
    // next token decides which.
    const std::string type = mof.take();
    if (mof.accept("ref")) {
        result.type = CMPI_ref;
        result.refClass = type;
    } else if (qualifiers.has("embeddedinstance") || qualifiers.has("embeddedobject")) {
        result.type = CMPI_instance;
        // The class of an embedded instance stands in the qualifier, not in the declared type. An
        // embedded object names no class; its refClass stays empty, and readText() then requires
        // nothing.
        if (const auto cls = qualifiers.find("embeddedinstance"); cls != qualifiers.end()) result.refClass = cls->second;
    } else {
        result.type = typeOf(type);
    }
    // Must come before the array bit is added below, after which an unknown type would no longer
    // equal CMPI_null.
    if (result.type == CMPI_null) mof.fail("unknown type " + type);
    result.name = mof.take();
    if (mof.accept("[")) {
        result.type |= CMPI_ARRAY;
        mof.skipTo("]");
    }
    return result;
}

// Starts behind the word class and takes the closing semicolon. Nothing is checked or stored here;
// readText() does both with the result.
CimClass classBody(Mof& mof, const Qualifiers& qualifiers) {
    CimClass result;
    result.association = qualifiers.has("association");
    result.indication = qualifiers.has("indication");
    result.name = mof.take();
    if (mof.accept(":")) result.parent = mof.take();
    mof.expect("{");
    while (!mof.accept("}")) {
        CimFeature member = feature(mof);
        // Properties and methods begin alike, so both are read by feature(), and the parenthesis
        // behind the name tells them apart. What follows a property's name, such as a default
        // value, is skipped.
        if (mof.accept("(")) {
            CimMethod method{member.name, member.type, {}};
            while (!mof.accept(")")) {
                method.parameters.push_back(feature(mof));
                mof.accept(",");
            }
            mof.expect(";");
            result.methods.push_back(std::move(method));
        } else {
            mof.skipTo(";");
            result.properties.push_back(std::move(member));
        }
    }
    mof.expect(";");
    return result;
}

} // namespace

// The pointer leads into the vector and holds as long as the parameters are not changed.
const CimFeature* CimMethod::parameter(std::string_view name) const {
    const auto found = std::find_if(parameters.begin(), parameters.end(), [&](const CimFeature& p) { return sameName(p.name, name); });
    return found == parameters.end() ? nullptr : &*found;
}

// __FILE__ is the path given when this source was compiled, so the default needs the source folder
// to be there at run time.
std::string ClassRepository::parentsFile() { return std::filesystem::path(__FILE__).replace_filename("cim_parents.mof"); }

void ClassRepository::readFolder(const std::string& folder) {
    std::vector<std::string> files;
    for (const auto& entry : std::filesystem::directory_iterator(folder))
        if (entry.path().extension() == ".mof") files.push_back(entry.path());
    // A folder is listed in no fixed order. Sorting makes the order in which classes are declared
    // the same everywhere: a parent in a.mof comes before its child in b.mof.
    std::sort(files.begin(), files.end());
    for (const std::string& file : files) readFile(file);
}

void ClassRepository::readFile(const std::string& file) {
    std::ifstream stream(file);
    if (!stream) throw std::runtime_error(file + ": cannot be read");
    // The temporary text lives until readText() returns, which is as long as its Mof refers to it.
    readText({std::istreambuf_iterator<char>(stream), {}}, file);
}

void ClassRepository::readText(const std::string& text, const std::string& name) {
    Mof mof(text, name);
    std::string nameSpace;
    while (!mof.ended()) {
        if (mof.accept("#")) {
            mof.expect("pragma");
            const std::string pragma = mof.take();
            mof.expect("(");
            const std::string argument = mof.string();
            mof.skipTo(")");
            if (sameName(pragma, "namespace")) m_classes[nameSpace = lower(argument)]; // which exists from here on
            // Read at once, before the rest of this text, so the classes that follow can use those
            // of the included file. The path is relative to the folder of the current file.
            if (sameName(pragma, "include")) readFile(std::filesystem::path(name).replace_filename(argument));
            continue;
        }
        const Qualifiers qualifiers = mof.qualifiers();
        if (!mof.accept("class")) {
            mof.skipTo(";");
            continue;
        }
        CimClass found = classBody(mof, qualifiers);
        // The class itself is not stored yet, so find() would miss a reference to its own name;
        // hence the comparison with found.name.
        const auto require = [&](const std::string& used) {
            if (!used.empty() && !sameName(used, found.name) && !find(nameSpace, used))
                mof.fail(found.name + " uses " + used + ", which is not declared before it");
        };
        require(found.parent);
        for (const CimFeature& one : found.properties) {
            require(one.refClass);
            // The search begins at the parent and goes up. A property with the override qualifier
            // may repeat an inherited name.
            if (!one.overrides && property(nameSpace, found.parent, one.name)) mof.fail(one.name + " is inherited and declared again");
        }
        for (const CimMethod& method : found.methods)
            for (const CimFeature& parameter : method.parameters) require(parameter.refClass);
        // Made before found is moved away, and used for the message afterwards. Duplicates are
        // sought within one namespace, so a class may exist both there and among those for all
        // namespaces.
        const std::string key = lower(found.name);
        if (!m_classes[nameSpace].emplace(key, std::move(found)).second) mof.fail("the class before this line is declared twice: " + key);
    }
}

bool ClassRepository::hasNameSpace(std::string_view nameSpace) const { return m_classes.contains(lower(nameSpace)); }

// Looks in the namespace first and then among the classes for all namespaces, so the closer
// declaration wins. An unknown namespace gives null at once, even for a class that belongs to all.
const CimClass* ClassRepository::find(std::string_view nameSpace, std::string_view className) const {
    for (const std::string& place : {lower(nameSpace), std::string()}) {
        const auto classes = m_classes.find(place);
        if (classes == m_classes.end()) {
            if (!place.empty()) return nullptr;
            continue;
        }
        const auto found = classes->second.find(lower(className));
        if (found != classes->second.end()) return &found->second;
    }
    return nullptr;
}

// A class counts as its own ancestor. The walk ends at a class without a parent, because find()
// gives null for the empty name.
bool ClassRepository::isA(std::string_view nameSpace, std::string_view className, std::string_view ancestor) const {
    for (const CimClass* at = find(nameSpace, className); at; at = find(nameSpace, at->parent))
        if (sameName(at->name, ancestor)) return true;
    return false;
}

// Sorted by the name in lower case. The pointers stay valid while further classes are read, as a
// std::map does not move its elements.
std::vector<const CimClass*> ClassRepository::classes(std::string_view nameSpace) const {
    std::vector<const CimClass*> result;
    if (const auto found = m_classes.find(lower(nameSpace)); found != m_classes.end())
        for (const auto& [key, one] : found->second) result.push_back(&one);
    return result;
}

// Goes from the class upwards, so an overriding declaration is found before the one it overrides.
const CimFeature* ClassRepository::property(std::string_view nameSpace, std::string_view className, std::string_view name) const {
    for (const CimClass* at = find(nameSpace, className); at; at = find(nameSpace, at->parent))
        for (const CimFeature& property : at->properties)
            if (sameName(property.name, name)) return &property;
    return nullptr;
}

const CimMethod* ClassRepository::method(std::string_view nameSpace, std::string_view className, std::string_view name) const {
    for (const CimClass* at = find(nameSpace, className); at; at = find(nameSpace, at->parent))
        for (const CimMethod& method : at->methods)
            if (sameName(method.name, name)) return &method;
    return nullptr;
}

CimObject ClassRepository::path(std::string_view text) const {
    CimObject result;
    const std::size_t colon = text.find(':');
    if (colon == std::string_view::npos) throw std::invalid_argument("no NAMESPACE:CLASS in " + std::string(text));
    result.nameSpace = text.substr(0, colon);
    // Without a point this is the end of the text, so the class name takes all the rest and there
    // are no keys. For root:C.A="x",B=3 the colon is at 4 and the point at 6, which makes the
    // class name C.
    std::size_t at = std::min(text.find('.', colon), text.size());
    result.className = text.substr(colon + 1, at - colon - 1);
    // At the start of each round, at stands on the point or comma before a key. In the example it
    // is 6, then 12, then 16, the end.
    while (at < text.size()) {
        const std::size_t equals = text.find('=', at);
        if (equals == std::string_view::npos) throw std::invalid_argument("a key without value in " + std::string(text));
        const std::string name(text.substr(at + 1, equals - at - 1));
        std::string value;
        at = equals + 1;
        if (at < text.size() && text[at] == '"') {
            for (++at; at < text.size() && text[at] != '"'; ++at) {
                if (text[at] == '\\' && at + 1 < text.size()) ++at;
                value += text[at];
            }
            // The comparison uses the old position, and the increment then steps over the closing
            // quote.
            if (at++ >= text.size()) throw std::invalid_argument("a text without end in " + std::string(text));
        } else {
            const std::size_t end = std::min(text.find(',', at), text.size());
            value = text.substr(at, end - at);
            at = end;
        }
        if (at < text.size() && text[at] != ',') throw std::invalid_argument("no comma between two keys in " + std::string(text));
        // A key that is not declared, or whose class is unknown, is kept as a string and not
        // refused. The text of a reference is itself a path and is read by recursion, so its inner
        // quotes must be escaped.
        const CimFeature* declared = property(result.nameSpace, result.className, name);
        const CMPIType type = declared ? declared->type : CMPI_string;
        const CMPIType keyType = isInteger(type) ? CMPI_keyInteger : type; // a key has no other integer type
        result.keys.emplace_back(name, type == CMPI_ref ? CimValue(type, path(value)) : CimValue(keyType, value));
    }
    return result;
}
