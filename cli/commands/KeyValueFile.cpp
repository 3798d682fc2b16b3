#include "cli/commands/KeyValueFile.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <sstream>

#include "cli/TextTools.h"
#include "storlib/util/HostFile.h"

namespace {
constexpr char commentCharacter = '#';

// A key of a setting takes 44 columns, that of a comment 42 behind the comment character.
std::string padded(std::string key, std::size_t width) {
    key.resize(width, ' ');
    return key;
}
} // namespace

const char* fileconfig_t::find(const std::string& key) const {
    const auto found = std::ranges::find_if(entries, [&](const key_val& entry) { return same(entry.key, key); });
    return found != entries.end() ? found->value.c_str() : nullptr;
}

bool config_init(const std::string& path, fileconfig_t& model) {
    if (path.empty()) return false;
    model.path = path;
    model.written = false;
    std::string text;
    HostFile::read(path, text);
    std::istringstream lines(text);
    for (std::string line; std::getline(lines, line);) {
        if (line.starts_with(commentCharacter) || line.starts_with('/')) continue;
        key_val entry;
        if (!(std::istringstream(line) >> entry.key >> entry.value)) continue;
        std::erase_if(model.entries, [&](const key_val& earlier) { return same(earlier.key, entry.key); });
        model.entries.push_back(entry);
    }
    return true;
}

bool config_exists(const std::string& path) {
    const int file = HostFile::open(path, O_RDONLY);
    if (file >= 0) close(file);
    return file >= 0;
}

const char* config_read(const std::string& key, const fileconfig_t& model) { return model.find(key); }

bool config_overwrite(Run& run, const char* key, const char* value, fileconfig_t& model, bool comment) {
    std::string line;
    if (comment) line = commentCharacter;
    if (key && value) line += comment ? " " + padded(key, 42) + " " + value : padded(key, 44) + " " + value;
    if (!line.empty()) line += '\n';
    const int failure = model.written ? HostFile::append(model.path, line) : HostFile::replace(model.path, line);
    if (failure != 0) {
        run.out.write("\nUnable to write to file\n");
        return false;
    }
    model.written = model.written || !line.empty();
    return true;
}

bool config_title(Run& run, const char* name, const char* value, fileconfig_t& model) {
    return config_overwrite(run, "", "", model, true) && config_overwrite(run, name, value, model, true) &&
           config_overwrite(run, "", "\n", model, true);
}
