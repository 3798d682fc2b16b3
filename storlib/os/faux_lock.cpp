// Lock files tell that a controller is open for writing. They exclude nobody: several processes open a controller for each
// change, and the driver keeps their commands apart. Only an update of the firmware, which takes many commands, is alone.
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <map>
#include <mutex>
#include <string>

#include "storlib/os/faos.h"
#include "storlib/util/HostFile.h"
#include "storlib/util/HostPath.h"

namespace {
constexpr const char* lockFolder = "/var/lock";
constexpr unsigned longestWait = 120000;

struct Held {
    std::mutex mutex;
    std::map<std::string, int> descriptors; // by lock file

    ~Held() {
        for (const auto& [file, descriptor] : descriptors) close(descriptor);
    }
};

Held& held() {
    static Held list;
    return list;
}

std::string lockFile(const std::string& adapterName) { return std::string(lockFolder) + "/." + FA_strlwr(adapterName) + "lock"; }

// A file that another process made in the meantime is as good.
void createLock(const std::string& file) {
    const std::string folder = hostPath(lockFolder);
    if (mkdir(folder.c_str(), 0775) == 0) chmod(folder.c_str(), 0775);
    const int descriptor = HostFile::open(file, O_RDWR | O_CREAT | O_EXCL);
    if (descriptor < 0) {
        if (errno == EEXIST) return;
        throw errno == EACCES ? RIR_STS_UX_AUTH_REQUIRED : RIR_STS_UX_LOCK_CREATE_FAILED;
    }
    const bool written = write(descriptor, file.data(), file.size()) == static_cast<ssize_t>(file.size());
    if (close(descriptor) != 0 || !written) throw RIR_STS_UX_LOCK_CREATE_FAILED;
}

// What stands in the file's place and is none, or is forbidden, does not go away by waiting.
bool canPass(int error) {
    constexpr int passing[] = {ENOENT, EINTR, EAGAIN, EMFILE, ENFILE, ENOMEM};
    return std::ranges::find(passing, error) != std::end(passing);
}

int openLock(const std::string& file) {
    int descriptor = -1;
    int error = 0;
    const auto tryOnce = [&] {
        if (descriptor = HostFile::open(file, O_RDWR); descriptor < 0 && errno == ENOENT) {
            createLock(file);
            descriptor = HostFile::open(file, O_RDWR);
        }
        error = errno;
        return descriptor >= 0 || !canPass(error);
    };
    pollUntil(longestWait, 50, tryOnce);
    if (descriptor < 0) throw error == EACCES ? RIR_STS_UX_AUTH_REQUIRED : RIR_STS_UX_LOCK_OPEN_FAILED;
    return descriptor;
}

void closeLock(int descriptor) {
    if (close(descriptor) != 0) throw RIR_STS_UX_LOCK_CLOSE_FAILED;
}
} // namespace

// Looking neither makes the file nor waits for it.
RIR_ADAPTER_AVAIL_TYPE CAdapterLockHandler::QuerryAdapter(const std::string& adapterName) {
    const int descriptor = HostFile::open(lockFile(adapterName), O_RDWR);
    if (descriptor < 0) return errno == ENOENT ? RIR_AVL_READ_WRITE : RIR_AVL_UNKNOWN;
    close(descriptor);
    return RIR_AVL_READ_WRITE;
}

void CAdapterLockHandler::TakeAdapter(const std::string& adapterName, RIR_ACCESS access) {
    RirUxDbgFilePrintf(DebugModule::LOCK, 3, "-> TakeAdapter, (ACC:%s)\n", fauxAscii_RIR_Access(access));
    if (access != RIR_ACC_READ_WRITE) return;
    const std::string file = lockFile(adapterName);
    Held& list = held();
    std::lock_guard lock(list.mutex);
    if (list.descriptors.contains(file)) return;
    int descriptor = -1;
    const RIR_STATUS status = attempt([&] { descriptor = openLock(file); });
    if (status == RIR_STS_UX_AUTH_REQUIRED) throw status;
    if (descriptor >= 0) list.descriptors[file] = descriptor; // else the change goes on without
    RirUxDbgFilePrintf(DebugModule::LOCK, 2, "<- TakeLock: (%d:%s), (AVL=%s)\n", descriptor, file.c_str(),
                       fauxAscii_RIR_Avail(RIR_AVL_READ_WRITE));
}

void CAdapterLockHandler::ReleaseAdapter(const std::string& adapterName) {
    Held& list = held();
    std::lock_guard lock(list.mutex);
    if (const auto entry = list.descriptors.extract(lockFile(adapterName))) closeLock(entry.mapped());
}

// Locks the controller's node: everybody may put something into the lock folder, but only the superuser opens the node.
CAdapterLockHandler::FirmwareUpdate::FirmwareUpdate(const std::string& adapterName)
    : descriptor_(HostFile::beyondStreams(open(hostPath(faux_mbFullAdapterName(adapterName)).c_str(), O_RDWR | O_CLOEXEC))) {
    struct flock whole {};
    whole.l_type = F_WRLCK;
    if (descriptor_ >= 0 && fcntl(descriptor_, F_OFD_SETLK, &whole) == 0) return;
    const int error = errno;
    if (descriptor_ >= 0) close(descriptor_);
    throw error == EAGAIN ? RIR_STS_TASK_ALREADY_RUNNING : RIR_STS_UX_LOCK_OPEN_FAILED;
}

CAdapterLockHandler::FirmwareUpdate::~FirmwareUpdate() { close(descriptor_); }
