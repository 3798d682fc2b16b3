// Every path is resolved first and then walked folder by folder without following links, so that nobody can put a link in
// its way between the check and the use.
#include "storlib/util/HostFile.h"

#include <fcntl.h>
#include <stdio.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <filesystem>
#include <system_error>
#include <utility>

#include "storlib/util/HostPath.h"

namespace fs = std::filesystem;

namespace {
constexpr int outside = -1;

class Descriptor {
public:
    explicit Descriptor(int number = -1) : number_(number) {}
    Descriptor(Descriptor&& other) noexcept : number_(std::exchange(other.number_, -1)) {}
    Descriptor& operator=(Descriptor&& other) noexcept {
        std::swap(number_, other.number_);
        return *this;
    }
    ~Descriptor() {
        if (number_ >= 0) ::close(number_);
    }
    operator int() const { return number_; }
    int release() { return std::exchange(number_, -1); }
    int close() { return ::close(release()); }

private:
    int number_;
};

bool liesIn(const fs::path& path, const fs::path& folder) { return std::ranges::mismatch(folder, path).in1 == folder.end(); }

// The path with the links of its folders resolved; its last component stays as it is.
fs::path resolved(const std::string& path) {
    std::error_code failure;
    fs::path whole = fs::absolute(hostPath(path), failure);
    if (!whole.has_filename()) whole = whole.parent_path();
    if (whole.filename() == "." || whole.filename() == "..") return fs::weakly_canonical(whole, failure);
    return fs::weakly_canonical(whole.parent_path(), failure) / whole.filename();
}

fs::path resolvedFolder(const std::string& path) { return resolved(path + "/."); }

struct Place {
    Descriptor folder;
    std::string name;
    int error = 0;
};

// The name that the system itself has for an open descriptor.
constexpr std::string_view heldFolders = "/proc/self/fd/";

// Goes down from the place's folder.
Place descend(Place place, const fs::path& way) {
    for (const fs::path& component : way) {
        place.folder = Descriptor(openat(place.folder, component.c_str(), O_PATH | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
        if (place.folder >= 0) continue;
        place.error = errno;
        break;
    }
    return place;
}

Place locate(const std::string& path, HostFile::Folders folders) {
    if (folders.empty() && path.starts_with(heldFolders)) {
        const std::size_t end = std::min(path.find('/', heldFolders.size()), path.size());
        const fs::path rest = path.substr(std::min(end + 1, path.size()));
        const int held = std::atoi(path.c_str() + heldFolders.size());
        return descend({Descriptor(fcntl(held, F_DUPFD_CLOEXEC, 0)), rest.filename()}, rest.parent_path());
    }
    const fs::path whole = resolved(path);
    const auto beneath = [&](const char* folder) {
        const fs::path permitted = resolvedFolder(folder);
        return whole != permitted && liesIn(whole, permitted);
    };
    if (!folders.empty() && (!path.starts_with('/') || std::ranges::none_of(folders, beneath))) return {Descriptor(), "", outside};
    return descend({Descriptor(::open("/", O_PATH | O_DIRECTORY | O_CLOEXEC)), whole.filename()}, whole.parent_path().relative_path());
}

// A device or pipe that stands in a file's place could block or do harm.
Descriptor openRegular(const Place& place, int flags, mode_t mode = 0600) {
    Descriptor file(HostFile::beyondStreams(openat(place.folder, place.name.c_str(), flags | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC, mode)));
    struct stat state {};
    if (file >= 0 && (fstat(file, &state) != 0 || !S_ISREG(state.st_mode))) {
        errno = EINVAL;
        return Descriptor();
    }
    return file;
}

int writeAll(const Descriptor& file, std::string_view bytes) {
    while (!bytes.empty()) {
        const ssize_t written = write(file, bytes.data(), bytes.size());
        if (written < 0 && errno != EINTR) return errno;
        bytes.remove_prefix(static_cast<std::size_t>(std::max<ssize_t>(written, 0)));
    }
    return 0;
}

// Where a new file may take the place of an old one, or be the first.
Place locateReplaceable(const std::string& path) {
    Place place = locate(path, {});
    if (place.error) return place;
    struct stat old {};
    if (fstatat(place.folder, place.name.c_str(), &old, AT_SYMLINK_NOFOLLOW) == 0 && !S_ISREG(old.st_mode))
        place.error = EINVAL;
    else if (faccessat(place.folder, ".", W_OK | X_OK, AT_EACCESS) != 0)
        place.error = errno;
    return place;
}

// The mode for the new content of an old file. What somebody else has put there could ask for a program that runs with our rights.
mode_t keptMode(const struct stat& old, const Descriptor& file) {
    struct stat own {};
    return fstat(file, &own) == 0 && old.st_uid == own.st_uid ? old.st_mode & 0777 : (old.st_mode & 0444) | 0600;
}

// A rename is on the disk when its folder is; not every file system can tell.
int syncFolder(const Place& place) {
    const Descriptor folder(openat(place.folder, ".", O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    return folder >= 0 && fsync(folder) != 0 && errno != EINVAL ? errno : 0;
}
} // namespace

bool HostFile::permitted(const std::string& path, Folders folders) {
    const fs::path whole = resolvedFolder(path);
    return path.starts_with('/') && std::ranges::any_of(folders, [&](const char* folder) { return liesIn(whole, resolvedFolder(folder)); });
}

int HostFile::create(const std::string& path, Folders folders) {
    const Place place = locate(path, folders);
    if (place.error) return place.error;
    return openRegular(place, O_RDONLY | O_CREAT | O_EXCL, 0700) < 0 ? errno : 0;
}

int HostFile::append(const std::string& path, std::string_view bytes, Folders folders) {
    const Place place = locate(path, folders);
    if (place.error) return place.error;
    Descriptor file = openRegular(place, O_WRONLY | O_APPEND | O_CREAT);
    if (file < 0) return errno;
    const int error = writeAll(file, bytes);
    return error || file.close() == 0 ? error : errno;
}

int HostFile::read(const std::string& path, std::string& bytes, Folders folders) {
    const Place place = locate(path, folders);
    if (place.error) return place.error;
    const Descriptor file = openRegular(place, O_RDONLY);
    if (file < 0) return errno;
    std::string content;
    char piece[65536];
    for (ssize_t count; (count = ::read(file, piece, sizeof piece)) != 0;) {
        if (count > 0) {
            content.append(piece, static_cast<std::size_t>(count));
        } else if (errno != EINTR) {
            return errno;
        }
    }
    bytes = std::move(content);
    return 0;
}

int HostFile::remove(const std::string& path, Folders folders) {
    const Place place = locate(path, folders);
    if (place.error) return place.error;
    if (unlinkat(place.folder, place.name.c_str(), 0) == 0) return 0;
    if (errno != EISDIR && errno != EPERM) return errno;
    return unlinkat(place.folder, place.name.c_str(), AT_REMOVEDIR) == 0 ? 0 : errno;
}

bool HostFile::canReplace(const std::string& path) { return locateReplaceable(path).error == 0; }

int HostFile::replace(const std::string& path, std::string_view text) {
    const Place place = locateReplaceable(path);
    if (place.error) return place.error;
    struct stat old {};
    const bool exists = fstatat(place.folder, place.name.c_str(), &old, AT_SYMLINK_NOFOLLOW) == 0;

    const Place temporary{Descriptor(dup(place.folder)), place.name + ".new" + std::to_string(gettid())};
    unlinkat(place.folder, temporary.name.c_str(), 0); // left by a process that died and had the same number
    Descriptor file = openRegular(temporary, O_WRONLY | O_CREAT | O_EXCL);
    if (file < 0) return errno;
    int error = exists && fchmod(file, keptMode(old, file)) != 0 ? errno : 0;
    if (!error) error = writeAll(file, text);
    if (!error &&
        (fsync(file) != 0 || file.close() != 0 || renameat(place.folder, temporary.name.c_str(), place.folder, place.name.c_str()) != 0))
        error = errno;
    if (!error) return syncFolder(place);
    unlinkat(place.folder, temporary.name.c_str(), 0);
    return error;
}

int HostFile::beyondStreams(int descriptor) {
    if (descriptor < 0 || descriptor > STDERR_FILENO) return descriptor;
    const int moved = fcntl(descriptor, F_DUPFD_CLOEXEC, STDERR_FILENO + 1);
    ::close(descriptor);
    return moved;
}

std::string HostFile::target(std::string path) {
    constexpr int mostLinks = 40; // one that leads to itself ends nowhere
    std::error_code none;
    for (int i = 0; i < mostLinks; ++i) {
        const fs::path link = fs::read_symlink(hostPath(path), none);
        if (none) break;
        path = fs::path(path).parent_path() / link;
    }
    return path;
}

int HostFile::open(const std::string& path, int flags) {
    const Place place = locate(path, {});
    if (place.error) {
        errno = place.error;
        return -1;
    }
    return openRegular(place, flags).release();
}

std::FILE* HostFile::stream(const std::string& path, const char* mode) {
    const bool reads = *mode == 'r', both = std::string_view(mode).find('+') != std::string_view::npos;
    const int kind = reads ? 0 : O_CREAT | (*mode == 'a' ? O_APPEND : O_TRUNC);
    Descriptor file(open(path, kind | (both ? O_RDWR : reads ? O_RDONLY : O_WRONLY)));
    std::FILE* const stream = file < 0 ? nullptr : fdopen(file, mode);
    if (stream) file.release();
    return stream;
}

HostFile::HeldFolder::HeldFolder(const std::string& path) {
    const Place place = locate(path, {});
    if (place.error) return;
    mkdirat(place.folder, place.name.c_str(), 0755);
    Descriptor folder(openat(place.folder, place.name.c_str(), O_PATH | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
    struct stat state {};
    const bool isOwn = folder >= 0 && fstat(folder, &state) == 0 && state.st_uid == geteuid() && !(state.st_mode & (S_IWGRP | S_IWOTH));
    if (isOwn) descriptor = folder.release();
}

HostFile::HeldFolder::~HeldFolder() {
    if (descriptor >= 0) ::close(descriptor);
}

std::string HostFile::HeldFolder::path() const { return std::string(heldFolders) + std::to_string(descriptor); }
