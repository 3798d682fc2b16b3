// A host of its own for each test program: an empty root folder that disappears with the program.
#pragma once
#include <filesystem>
#include <fstream>
#include <sstream>
#include <string>

class HostFolder {
public:
    HostFolder() {
        std::string name = (std::filesystem::temp_directory_path() / "hostXXXXXX").string();
        root = mkdtemp(name.data());
        std::filesystem::create_directories(root + "/var/log");
        std::filesystem::create_directories(root + "/tmp");
    }
    ~HostFolder() { std::filesystem::remove_all(root); }

    std::string path(const std::string& file) const { return root + file; }
    void write(const std::string& file, const std::string& text) const { std::ofstream(path(file)) << text; }
    std::string read(const std::string& file) const {
        std::stringstream text;
        // A missing file reads as an empty string, so a test cannot tell it from an empty one by
        // this.
        text << std::ifstream(path(file)).rdbuf();
        return text.str();
    }

    std::string root;
};

// Made before main and removed at a normal exit. A forked child has to leave with _exit, or it
// would delete the folder its parent still uses.
inline HostFolder hostFolder;
// Not inline, so only one source file of a program may include this header.
extern "C" const char* uvoHostRoot() { return hostFolder.root.c_str(); }
