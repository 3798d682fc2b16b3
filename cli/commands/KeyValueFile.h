// Text files of keys and values that keep a controller's settings.
#pragma once

#include <string>
#include <vector>

#include "cli/Run.h"

struct key_val {
    std::string key, value;
};

struct fileconfig_t {
    std::vector<key_val> entries; // keys differ, whatever their letter case
    std::string path;
    bool written = false; // the first line that is written starts the file anew, later ones follow it

    const char* find(const std::string& key) const; // null: none
};

bool config_init(const std::string& path, fileconfig_t& model); // reads the file; one that is missing is empty. False without a path
bool config_exists(const std::string& path);
const char* config_read(const std::string& key, const fileconfig_t& model);
// Writes one line, a setting or a comment. Key and value null: a lone comment character, or nothing. False when it did not reach the
// file, which has been said then.
bool config_overwrite(Run& run, const char* key, const char* value, fileconfig_t& model, bool comment);
bool config_title(Run& run, const char* name, const char* value, fileconfig_t& model); // the comment at the top of a file
