// State files of controllers, mapped into every process that uses them: locking, what becomes of a change whose process dies, and time.
#include <fcntl.h>
#include <sys/file.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <chrono>
#include <exception>
#include <memory>
#include <mutex>
#include <stdexcept>

#include "platform/uvosim/state.h"

namespace uvosim {
namespace {

// Maps a state file once per process and lets several processes share the controller in it.
// controllerAt and controllerBehind find the mapping by device and inode or have mappingOf make
// one, where map checks the file first. Work on a controller then goes through a Held, which takes
// the mutex that lies in the file itself. willChange saves State before the first change; the
// destructor puts that copy back after an exception, clears the undo mark and unlocks. A mark that
// outlives its process makes the next one restore the copy.
struct Mapping {
    // Stays open as long as the mapping, because the shared flock that tells others the file is in
    // use hangs on it.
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
    // Never destroyed, so controllers stay mapped while other static objects are torn down at
    // exit.
    static auto& all = *new std::vector<std::shared_ptr<Mapping>>;
    return all;
}

bool indexesInRange(const Controller& c) {
    auto number = [](u32 n) { return n < logDevCount || n == none; };
    // source is a logical drive's number for a leg and a drive's slice otherwise, hence the two
    // limits.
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
    return c.nextTransfer < std::size(c.transfer) && c.flashArea <= std::size(c.flash) && c.loggedEvents <= std::size(c.eventLog);
}

void recover(Controller& c) {
    if (c.undo) static_cast<State&>(c) = c.before;
    // Cleared after the copy: a process that dies halfway leaves the mark, and the next one copies
    // again from before.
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
    if (pread(file, &version, sizeof version, offsetof(Head, version)) != sizeof version || version != stateVersion)
        refuse(" was made by another version of the simulated controller: delete its host folder and make it anew");
    if (std::size_t(now.st_size) != sizeof(Controller)) refuse(" is damaged");
    void* place = mmap(nullptr, sizeof(Controller), PROT_READ | PROT_WRITE, MAP_SHARED, file, 0);
    if (place == MAP_FAILED) refuse(" cannot be mapped");
    auto mapping = std::make_shared<Mapping>(file, now.st_dev, now.st_ino, static_cast<Controller*>(place));
    // From here on the Mapping closes the file, so refuse, which would close it a second time, is
    // no longer used.
    if (!indexesInRange(*mapping->controller)) throw std::runtime_error(name + " is damaged");
    // Being alone means that no change is under way, so an undo mark found here is left from a
    // process that is gone.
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
    int first = open();
    if (first < 0) throw std::runtime_error(name + ": " + std::strerror(errno));
    int own = fcntl(first, F_DUPFD_CLOEXEC, STDERR_FILENO + 1); // a program without standard streams must not print into it
    ::close(first);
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

} // namespace

Controller& controllerAt(const std::string& path) {
    struct stat file;
    if (::stat(path.c_str(), &file) != 0) throw std::runtime_error(path + ": " + std::strerror(errno));
    return *mappingOf(file, path, [&] { return ::open(path.c_str(), O_RDWR | O_CLOEXEC); })->controller;
}

std::shared_ptr<Controller> controllerBehind(int descriptor) {
    struct stat file;
    if (fstat(descriptor, &file) != 0 || !S_ISREG(file.st_mode)) return nullptr;
    std::shared_ptr<Mapping> mapping;
    {
        // The guard ends with this block because mappingOf locks the same mutex, which is not
        // recursive.
        std::lock_guard guard(mappingMutex);
        for (auto& m : mappings())
            if (m->device == file.st_dev && m->inode == file.st_ino) mapping = m;
    }
    if (!mapping) {
        if (!isController(descriptor)) return nullptr;
        auto link = "/proc/self/fd/" + std::to_string(descriptor);
        mapping = mappingOf(file, link, [&] { return ::open(link.c_str(), O_RDWR | O_CLOEXEC); });
    }
    // The pointer shares ownership of the Mapping, so the controller stays mapped even after its
    // entry is erased.
    return {mapping, mapping->controller};
}

bool passTimeOnAll(i64 milliseconds) {
    std::lock_guard guard(mappingMutex);
    for (auto& m : mappings()) passTime(*m->controller, milliseconds);
    return !mappings().empty();
}

i64 now(const Controller& c) {
    using namespace std::chrono;
    // Atomic because passTime changes the offset without taking the controller's lock.
    auto offset = std::atomic_ref(const_cast<i64&>(c.clockOffset)).load();
    return duration_cast<milliseconds>(system_clock::now().time_since_epoch()).count() + offset;
}

void passTime(Controller& c, i64 milliseconds) { std::atomic_ref(c.clockOffset).fetch_add(milliseconds); }

Held::Held(Controller& controller) : c(controller), exceptions(std::uncaught_exceptions()) {
    // EOWNERDEAD still grants the lock. The half-made change is undone before the mutex is
    // declared consistent; unlocked without that, it would be unusable from then on.
    if (pthread_mutex_lock(&c.lock) == EOWNERDEAD) {
        recover(c);
        pthread_mutex_consistent(&c.lock);
    }
    settle(c);
}

Held::~Held() {
    // Compared with the count at the start, so a Held made while another exception unwinds does
    // not take that one for its own failure.
    if (std::uncaught_exceptions() > exceptions)
        recover(c);
    else
        settle(c);
    std::atomic_ref(c.undo).store(0);
    pthread_mutex_unlock(&c.lock);
}

void willChange(Controller& c) {
    // A second call within one hold must keep the first copy, or undoing would stop halfway.
    if (c.undo) return;
    if (c.late) {
        // With late set, the old state is kept for 1000 ms after the latest change. Changes at 0
        // and 500 ms keep the copy from before the first one, until 1500.
        if (now(c) >= c.shownUntil) c.shown = c;
        c.shownUntil = now(c) + 1000;
    }
    // Copied before the mark is set, so that a death during the copy leaves State untouched and
    // nothing to undo.
    c.before = c;
    std::atomic_ref(c.undo).store(1);
}

} // namespace uvosim
