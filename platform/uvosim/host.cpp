// The seam to the host: answers ioctl, poll, geteuid and stat for programs on a simulated host and passes everything else on.
#include <dlfcn.h>
#include <fcntl.h>
#include <poll.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <cstdarg>
#include <cstdlib>
#include <deque>
#include <exception>
#include <memory>
#include <mutex>
#include <stdexcept>

#include "platform/uvosim/state.h"

namespace uvosim {
namespace {

// ---- The host folder in use ----

std::mutex rootMutex;
std::deque<std::string>& roots() { // never emptied: callers hold the texts
    static auto& all = *new std::deque<std::string>;
    return all;
}
std::atomic<const char*> root = nullptr;
std::atomic<uid_t> maker = uid_t(-1); // of that folder

void setRoot(const std::string& folder) {
    std::lock_guard guard(rootMutex);
    root = roots().emplace_back(folder).c_str();
    struct stat made;
    maker = syscall(SYS_newfstatat, AT_FDCWD, folder.c_str(), &made, 0) == 0 ? made.st_uid : uid_t(-1);
}

std::string absolute(const std::string& path) {
    std::unique_ptr<char, decltype(&std::free)> real(::realpath(path.c_str(), nullptr), std::free);
    if (!real) throw std::runtime_error(path + ": no such folder");
    return real.get();
}

// Preloaded from a host folder, the library is a link in it; otherwise no folder is in use yet.
std::string rootAtLoad() {
    Dl_info self;
    struct stat link;
    if (dladdr(&root, &self) && self.dli_fname && lstat(self.dli_fname, &link) == 0 && S_ISLNK(link.st_mode)) {
        std::string file = self.dli_fname;
        auto slash = file.rfind('/');
        return absolute(slash == std::string::npos ? "." : file.substr(0, slash + 1));
    }
    return "/nonexistent/uvosim";
}

const char* currentRoot() {
    static const bool once = (setRoot(rootAtLoad()), true);
    (void)once;
    return root;
}
[[maybe_unused]] const char* const atLoad = currentRoot(); // before anybody changes the current folder

// ---- Driver requests ----

constexpr int passOn = -1;

int queryDisk(Controller& c, UvoQueryDisk& disk) {
    disk.bus = 0;
    disk.target = i32(disk.number);
    disk.lun = 0;
    disk.host = i32(c.host);
    std::memset(disk.name, 0, sizeof disk.name);
    disk.valid = disk.locked = disk.deleted = disk.unmapped = 0;
    if (disk.number < hostVisible) {
        const auto& ld = c.ld[disk.number];
        disk.valid = ld.use == LogDev::used;
        disk.locked = ld.open;
        disk.deleted = ld.deleted;
        if (ld.deleted) disk.target = 0; // the driver has forgotten its place
    }
    return 0;
}

int deleteDisk(Controller& c, const UvoDeleteDisk& disk) {
    if (disk.number >= logDevCount) return EINVAL;
    if (c.ld[disk.number].open) return EBUSY;
    willChange(c);
    c.ld[disk.number].deleted = 1;
    return 0;
}

template <class T, class Answer>
int with(Controller& c, u32 request, void* argument, Answer answer) {
    if (!argument) return EFAULT;
    auto& record = *static_cast<T*>(argument);
    return otherRequest(c, request, &record, sizeof record, [&] { return answer(record); });
}

int sendFib(Controller& c, u32 request, void* argument) {
    if (!argument) return EFAULT;
    _FIB fib;
    std::memcpy(static_cast<void*>(&fib), argument, fibHeaderSize);
    u32 size = request == FSACTL_SENDFIB ? fibSize : fib.sentSize;
    if (fib.sentSize != size || size < 64 || size > largeFibSize) return EINVAL;
    std::memcpy(static_cast<void*>(&fib), argument, size);
    int error = answerFib(c, fib, request, size);
    if (!error) std::memcpy(argument, &fib, size);
    return error;
}

int controllerRequest(Controller& c, unsigned long request, void* argument) {
    Held held(c);
    auto number = u32(request);
    switch (request) {
        case FSACTL_SENDFIB:
        case FSACTL_SEND_LARGE_FIB:
            return sendFib(c, number, argument);
        case FSACTL_MINIPORT_REV_CHECK:
            return with<UvoRevisionCheck>(c, number, argument, [](auto& r) { return r = {1, 0x07040400, 25001}, 0; });
        case FSACTL_GET_PCI_INFO:
            return with<UvoPciInfo>(c, number, argument, [](auto& r) { return r = {3, 0}, 0; });
        case FSACTL_GET_VERSION_STATUS:
            return with<u32>(c, number, argument, [](auto& r) { return r = 1, 0; });
        case FSACTL_SEND_RAW_SRB:
            if (!argument) return EFAULT;
            return otherRequest(c, number, argument, UvoRawSrb::sizeWithoutData, [&] { return rawScsi(c, argument); });
        case FSACTL_QUERY_DISK:
            return with<UvoQueryDisk>(c, number, argument, [&](auto& r) { return queryDisk(c, r); });
        case FSACTL_DELETE_DISK:
            return with<UvoDeleteDisk>(c, number, argument, [&](auto& r) { return deleteDisk(c, r); });
        case FSACTL_OPEN_GET_ADAPTER_FIB:
            return with<u32>(c, number, argument, [&](auto& r) { return openChannel(c, r); });
        case FSACTL_GET_NEXT_ADAPTER_FIB:
            return with<UvoNextFib>(c, number, argument, [&](auto& r) {
                const auto address = reinterpret_cast<std::uintptr_t>(r.fib);
                if (!address || (!c.announced && address > UINT32_MAX)) return EFAULT; // older drivers take an address of 32 bits
                _FIB fib;
                int error = nextEvent(c, r.channel, fib);
                if (!error) std::memcpy(r.fib, &fib, fibSize);
                return error;
            });
        case FSACTL_CLOSE_GET_ADAPTER_FIB: {
            auto channel = u32(reinterpret_cast<std::uintptr_t>(argument));
            return otherRequest(c, number, &channel, sizeof channel, [&] { return closeChannel(c, channel); });
        }
        default:
            return ENOTTY;
    }
}

// A disk of the host: a file of 16 bytes that tells its address.
int diskRequest(int descriptor, unsigned long request, void* argument) {
    struct {
        char magic[4];
        UvoDiskIdLun place;
        u32 zero;
    } disk{};
    if (pread(descriptor, &disk, sizeof disk, 0) != sizeof disk || std::memcmp(disk.magic, "UVOD", 4) != 0) return passOn;
    if (request == diskGetIdLun) {
        if (!argument) return EFAULT;
        std::memcpy(argument, &disk.place, sizeof disk.place);
    }
    return 0;
}

int answer(int descriptor, unsigned long request, void* argument) {
    if (request == diskGetIdLun || request == diskReReadPartitions) return diskRequest(descriptor, request, argument);
    const auto controller = controllerBehind(descriptor);
    return controller ? controllerRequest(*controller, request, argument) : passOn;
}

// ---- Users ----

// Whoever made the host is its superuser.
uid_t onHost(uid_t user) { return user == maker ? 0 : user; }

int withOwner(struct stat* file, long result) {
    if (result == 0) file->st_uid = onHost(file->st_uid);
    return int(result);
}

} // namespace

void useRoot(const std::string& folder) {
    currentRoot();
    const auto host = absolute(folder), first = host + "/dev/uvo0";
    if (access(first.c_str(), F_OK) == 0) controllerAt(first); // says why it cannot be used; requests would only fail
    setRoot(host);
}

Controller& controller(unsigned index) { return controllerAt(std::string(currentRoot()) + "/dev/uvo" + std::to_string(index)); }

} // namespace uvosim

extern "C" const char* uvoHostRoot() { return uvosim::currentRoot(); }

extern "C" int ioctl(int descriptor, unsigned long request, ...) noexcept {
    va_list rest;
    va_start(rest, request);
    void* argument = va_arg(rest, void*);
    va_end(rest);
    int error;
    try {
        error = uvosim::answer(descriptor, request, argument);
    } catch (const std::exception&) {
        error = EIO; // the descriptor names a state file that is damaged or of another version
    }
    if (error == uvosim::passOn) return int(syscall(SYS_ioctl, descriptor, request, argument));
    errno = error ? error : errno;
    return error ? -1 : 0;
}

// Sleeping costs nothing while a controller is open: its clock takes the time, the caller a hundredth of it, in which other
// threads can go on.
extern "C" int poll(pollfd* descriptors, nfds_t count, int timeout) {
    auto microseconds = std::int64_t{timeout} * 1000;
    if (count == 0 && timeout > 0 && uvosim::passTimeOnAll(timeout)) microseconds /= 100;
    timespec limit{microseconds / 1'000'000, microseconds % 1'000'000 * 1000};
    return ppoll(descriptors, count, timeout < 0 ? nullptr : &limit, nullptr);
}

extern "C" uid_t geteuid() noexcept { return uvosim::onHost(uid_t(syscall(SYS_geteuid))); }

extern "C" int fstatat(int folder, const char* path, struct stat* file, int flags) noexcept {
    return uvosim::withOwner(file, syscall(SYS_newfstatat, folder, path, file, flags));
}
extern "C" int fstat(int descriptor, struct stat* file) noexcept { return uvosim::withOwner(file, syscall(SYS_fstat, descriptor, file)); }
extern "C" int lstat(const char* path, struct stat* file) noexcept { return fstatat(AT_FDCWD, path, file, AT_SYMLINK_NOFOLLOW); }
extern "C" int stat(const char* path, struct stat* file) noexcept { return fstatat(AT_FDCWD, path, file, 0); }
