// Host folders: making one with its controllers, and running programs on it.
#include <dlfcn.h>
#include <fcntl.h>
#include <pwd.h>
#include <sys/mman.h>
#include <unistd.h>

#include <cerrno>
#include <filesystem>
#include <fstream>

#include "platform/uvosim/control.h"

namespace uvosim {
namespace {

namespace fs = std::filesystem;

std::string thisLibrary() {
    Dl_info self;
    if (!dladdr(fileMagic, &self) || !self.dli_fname) refused("the library uvosim cannot be found");
    return fs::canonical(self.dli_fname);
}

void writeFile(const fs::path& path, const std::string& text = "") {
    fs::create_directories(path.parent_path());
    std::ofstream file(path);
    file << text;
    if (!file.flush()) refused(path.string() + ": cannot be written");
}

void makeController(const fs::path& path, const std::string& preset, u32 index) {
    int file = ::open(path.c_str(), O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC, 0600);
    void* place = MAP_FAILED;
    if (file >= 0 && ftruncate(file, sizeof(Controller)) == 0)
        place = mmap(nullptr, sizeof(Controller), PROT_READ | PROT_WRITE, MAP_SHARED, file, 0);
    std::string why = std::strerror(errno);
    if (file >= 0) ::close(file);
    if (place == MAP_FAILED) refused(path.string() + ": " + why);
    auto& c = *static_cast<Controller*>(place);
    c.version = stateVersion;
    fillPreset(c, preset, index);
    std::memcpy(c.magic, fileMagic, sizeof c.magic); // last: from now on it is a controller
    munmap(place, sizeof(Controller));
}

void putFirst(const char* variable, const std::string& item) {
    const char* others = std::getenv(variable);
    setenv(variable, (others && *others ? item + ":" + others : item).c_str(), 1);
}

} // namespace

std::string makeHost(const Words& words) {
    u32 count = 1;
    std::string preset = "modern";
    for (std::size_t i = 1; i < words.size(); ++i)
        if (std::isdigit(static_cast<unsigned char>(words[i][0])))
            count = u32(number(words[i], 16));
        else
            preset = words[i];
    if (!isPreset(preset)) misused("'" + preset + "' is no preset: " + presetNames());
    if (!count) misused("a host has 1 to 16 controllers");
    fs::path root = words[0];
    if (fs::exists(root) && !fs::is_empty(root)) refused(root.string() + ": is not empty");

    for (const char* folder : {"dev", "sys/bus/pci/drivers/uvoraid", "var/lock", "var/log", "tmp", "usr/lib/cim/velmora"})
        fs::create_directories(root / folder);
    writeFile(root / "proc/devices", "Character devices:\n  1 mem\n\nBlock devices:\n  8 sd\n");
    writeFile(root / "etc/mtab");
    const auto* owner = getpwuid(getuid());
    std::string passwd = "root:x:0:0:root:/root:/bin/sh\n";
    if (getuid() != 0) passwd += std::string(owner ? owner->pw_name : "owner") + ":x:" + std::to_string(getuid()) + ":0::/:/bin/sh\n";
    writeFile(root / "etc/passwd", passwd);
    for (u32 i = 0; i < count; ++i) {
        auto name = std::to_string(i);
        auto host = root / ("sys/class/scsi_host/host" + name);
        writeFile(host / "proc_name", "uvoraid\n");
        writeFile(host / "scan");
        writeFile(host / "reset_host");
        if (preset != "small") writeFile(host / "flags", "SUPPORTED_JBOD\n");
        for (u32 n = 0; n < hostVisible; ++n) {
            auto disk = root / ("sys/class/scsi_device/" + name + ":0:" + std::to_string(n) + ":0");
            writeFile(disk / "delete");
            fs::create_symlink(".", disk / "device"); // many file systems are slow to remove a folder
        }
        makeController(root / ("dev/uvo" + name), preset, i);
    }
    fs::create_symlink(thisLibrary(), root / "libuvosim.so");
    return "";
}

std::string runProgram(const Words& words) {
    auto folder = fs::absolute(words[0]);
    if (!fs::exists(folder / "libuvosim.so")) refused(words[0] + ": is no host folder");
    useRoot(folder);                        // here only to say what is wrong with the host
    putFirst("LD_PRELOAD", "libuvosim.so"); // a path would end there at its first space
    putFirst("LD_LIBRARY_PATH", folder);
    std::vector<char*> arguments;
    for (std::size_t i = 1; i < words.size(); ++i) arguments.push_back(const_cast<char*>(words[i].c_str()));
    arguments.push_back(nullptr);
    execvp(arguments[0], arguments.data());
    refused(words[1] + ": " + std::strerror(errno));
}

} // namespace uvosim
