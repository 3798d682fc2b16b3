// The seam to the host: answers ioctl, poll and geteuid for programs on a simulated host and passes everything else on.
#include <dlfcn.h>
#include <fcntl.h>
#include <poll.h>
#include <sys/file.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <chrono>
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

void setRoot(const std::string& folder) {
    std::lock_guard guard(rootMutex);
    root = roots().emplace_back(folder).c_str();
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

// ---- Mapped controllers ----

struct Mapping {
    int file;
    dev_t device;
    ino_t inode;
    Controller* controller;

    ~Mapping() {
        munmap(controller, sizeof(Controller));
        ::close(file);
    }
};

std::mutex mappingMutex;
std::vector<std::shared_ptr<Mapping>>& mappings() {
    static auto& all = *new std::vector<std::shared_ptr<Mapping>>;
    return all;
}

bool indexesInRange(const Controller& c) {
    auto number = [](u32 n) { return n < logDevCount || n == none; };
    for (const auto& s : c.seg)
        if (s.inUse && (s.source >= (s.leg ? logDevCount : driveCount) || s.number >= logDevCount || s.member >= segmentCount))
            return false;
    for (const auto& ld : c.ld)
        if (ld.use && (!number(ld.top) || ld.legs > logDevCount)) return false;
    for (const auto& t : c.transfer)
        if (t.length > sizeof t.data) return false;
    for (const auto& o : c.overrides)
        if (o.words > std::size(o.word)) return false;
    for (const auto& f : c.flash)
        if (f.length > sizeof f.data) return false;
    return c.nextTransfer < std::size(c.transfer) && c.flashArea < std::size(c.flash) && c.loggedEvents <= std::size(c.eventLog);
}

void recover(Controller& c) {
    if (c.undo) static_cast<State&>(c) = c.before;
    c.undo = 0;
}

void makeLock(Controller& c) {
    pthread_mutexattr_t kind;
    pthread_mutexattr_init(&kind);
    pthread_mutexattr_setpshared(&kind, PTHREAD_PROCESS_SHARED);
    pthread_mutexattr_setrobust(&kind, PTHREAD_MUTEX_ROBUST);
    pthread_mutex_init(&c.lock, &kind);
    pthread_mutexattr_destroy(&kind);
}

// Takes over `file`. Whoever maps the file holds a shared lock on it; the one that finds itself alone makes the mutex anew,
// since a copied folder or a host that was switched off may have left it taken.
std::shared_ptr<Mapping> map(int file, const std::string& name) {
    auto refuse = [&](const char* why) {
        ::close(file);
        throw std::runtime_error(name + why);
    };
    struct stat now;
    char magic[8] = {};
    u32 version = 0;
    if (fstat(file, &now) || !S_ISREG(now.st_mode) || pread(file, magic, sizeof magic, 0) != sizeof magic ||
        std::memcmp(magic, fileMagic, sizeof magic) != 0)
        refuse(" is not the state of a simulated controller");
    if (pread(file, &version, sizeof version, offsetof(Head, version)) != sizeof version || version != u32{sizeof(Controller)})
        refuse(" was made by another version of the simulated controller");
    if (std::size_t(now.st_size) != sizeof(Controller)) refuse(" is damaged");
    void* place = mmap(nullptr, sizeof(Controller), PROT_READ | PROT_WRITE, MAP_SHARED, file, 0);
    if (place == MAP_FAILED) refuse(" cannot be mapped");
    auto mapping = std::make_shared<Mapping>(file, now.st_dev, now.st_ino, static_cast<Controller*>(place));
    if (!indexesInRange(*mapping->controller)) throw std::runtime_error(name + " is damaged");
    if (flock(file, LOCK_EX | LOCK_NB) == 0) {
        recover(*mapping->controller);
        makeLock(*mapping->controller);
    }
    while (flock(file, LOCK_SH) != 0 && errno == EINTR) {
    }
    return mapping;
}

// The mapping of an open file or of a path; `open` gives a descriptor of its own for reading and writing.
template <class Open>
std::shared_ptr<Mapping> mappingOf(const struct stat& file, const std::string& name, Open open) {
    std::lock_guard guard(mappingMutex);
    auto& all = mappings();
    for (auto& m : all)
        if (m->device == file.st_dev && m->inode == file.st_ino) return m;
    std::erase_if(all, [](const auto& m) {
        struct stat old;
        return fstat(m->file, &old) != 0 || old.st_nlink == 0;
    });
    int own = open();
    if (own < 0) throw std::runtime_error(name + ": " + std::strerror(errno));
    return all.emplace_back(map(own, name));
}

bool isController(int descriptor) {
    auto link = "/proc/self/fd/" + std::to_string(descriptor);
    int file = ::open(link.c_str(), O_RDONLY | O_CLOEXEC);
    char magic[8] = {};
    bool same = file >= 0 && pread(file, magic, sizeof magic, 0) == sizeof magic && std::memcmp(magic, fileMagic, sizeof magic) == 0;
    if (file >= 0) ::close(file);
    return same;
}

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
                if (!r.fib) return EFAULT;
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
    struct stat file;
    if (fstat(descriptor, &file) != 0 || !S_ISREG(file.st_mode)) return passOn;
    if (request == diskGetIdLun || request == diskReReadPartitions) return diskRequest(descriptor, request, argument);
    std::shared_ptr<Mapping> mapping;
    {
        std::lock_guard guard(mappingMutex);
        for (auto& m : mappings())
            if (m->device == file.st_dev && m->inode == file.st_ino) mapping = m;
    }
    if (!mapping) {
        if (!isController(descriptor)) return passOn;
        auto link = "/proc/self/fd/" + std::to_string(descriptor);
        mapping = mappingOf(file, link, [&] { return ::open(link.c_str(), O_RDWR | O_CLOEXEC); });
    }
    return controllerRequest(*mapping->controller, request, argument);
}

bool sleepOnClocks(int milliseconds) {
    std::lock_guard guard(mappingMutex);
    for (auto& m : mappings()) passTime(*m->controller, milliseconds);
    return !mappings().empty();
}

} // namespace

void useRoot(const std::string& folder) {
    currentRoot();
    setRoot(absolute(folder));
}

Controller& controllerAt(const std::string& path) {
    struct stat file;
    if (::stat(path.c_str(), &file) != 0) throw std::runtime_error(path + ": " + std::strerror(errno));
    return *mappingOf(file, path, [&] { return ::open(path.c_str(), O_RDWR | O_CLOEXEC); })->controller;
}

Controller& controller(unsigned index) { return controllerAt(std::string(currentRoot()) + "/dev/uvo" + std::to_string(index)); }

i64 now(const Controller& c) {
    using namespace std::chrono;
    auto offset = std::atomic_ref(const_cast<i64&>(c.clockOffset)).load();
    return duration_cast<milliseconds>(system_clock::now().time_since_epoch()).count() + offset;
}

void passTime(Controller& c, i64 milliseconds) { std::atomic_ref(c.clockOffset).fetch_add(milliseconds); }

Held::Held(Controller& controller) : c(controller), exceptions(std::uncaught_exceptions()) {
    if (pthread_mutex_lock(&c.lock) == EOWNERDEAD) {
        recover(c);
        pthread_mutex_consistent(&c.lock);
    }
    settle(c);
}

Held::~Held() {
    if (std::uncaught_exceptions() > exceptions) recover(c);
    std::atomic_ref(c.undo).store(0);
    pthread_mutex_unlock(&c.lock);
}

void willChange(Controller& c) {
    if (c.undo) return;
    c.before = c;
    std::atomic_ref(c.undo).store(1);
}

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
    if (count == 0 && timeout > 0 && uvosim::sleepOnClocks(timeout)) microseconds /= 100;
    timespec limit{microseconds / 1'000'000, microseconds % 1'000'000 * 1000};
    return ppoll(descriptors, count, timeout < 0 ? nullptr : &limit, nullptr);
}

extern "C" uid_t geteuid() noexcept {
    auto real = uid_t(syscall(SYS_geteuid));
    struct stat folder;
    return stat(uvosim::currentRoot(), &folder) == 0 && folder.st_uid == real ? 0 : real;
}
