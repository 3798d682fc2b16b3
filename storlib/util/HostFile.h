// The way to every file of the host that a privileged process reads or writes: no link is followed, only regular files are opened, a
// new file is for its owner alone, and a caller can be bound to permitted folders.
#pragma once

#include <cstdio>
#include <span>
#include <string>
#include <string_view>
#include <utility>

// Each gives 0 or an errno, and -1 for a path outside the permitted folders (none given: every path is permitted).
namespace HostFile {
using Folders = std::span<const char* const>;

bool permitted(const std::string& path, Folders folders);    // one of the folders, or beneath one; for callers that list a folder
int create(const std::string& path, Folders permitted = {}); // only a new file, mode 0700
int append(const std::string& path, std::string_view bytes, Folders permitted = {}); // makes a missing file
int read(const std::string& path, std::string& bytes, Folders permitted = {});
int remove(const std::string& path, Folders permitted = {}); // a file or empty folder strictly beneath a permitted one
int replace(const std::string& path, std::string_view text); // on the disk too: whole new content, or the old file stays
bool canReplace(const std::string& path);                    // as far as can be told without leaving anything there

std::string target(std::string path); // where the links at its end lead to, for callers that may follow them; itself without one

// In a program that was started without one of its streams, what is opened next would get its number, and then what is printed.
int beyondStreams(int descriptor);                            // moves it away from there
int open(const std::string& path, int flags);                 // a descriptor, or -1 with errno
std::FILE* stream(const std::string& path, const char* mode); // as fopen

// A folder that is held open: what is made by a path beneath `path()` lies in it, whatever somebody puts in its place meanwhile.
class HeldFolder {
public:
    HeldFolder() = default;
    explicit HeldFolder(const std::string& path); // made when missing; not held when another user can change what is in it
    HeldFolder(HeldFolder&& other) noexcept : descriptor(std::exchange(other.descriptor, -1)) {}
    HeldFolder& operator=(HeldFolder&& other) noexcept {
        std::swap(descriptor, other.descriptor);
        return *this;
    }
    ~HeldFolder();
    explicit operator bool() const { return descriptor >= 0; }
    std::string path() const;

private:
    int descriptor = -1;
};
} // namespace HostFile
