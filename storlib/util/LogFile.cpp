// Writing to log files, and the locks on them.
#include "storlib/util/LogFile.h"

#include <sys/file.h>
#include <sys/stat.h>

#include <atomic>
#include <chrono>
#include <thread>

#include "storlib/util/HostFile.h"
#include "storlib/util/HostPath.h"

namespace {
int lockFile(int descriptor) {
    constexpr int inASecond = 100;
    static std::atomic<int> tries = inASecond; // somebody who never lets go is waited for only once
    if (descriptor == -1) return 0;
    for (int left = tries; flock(descriptor, LOCK_EX | LOCK_NB) != 0; std::this_thread::sleep_for(std::chrono::milliseconds(10)))
        if (--left <= 0) {
            tries = 1;
            return -1;
        }
    tries = inASecond;
    return 0;
}
} // namespace

bool osFileWriter::Open(const char* path, const char* mode) {
    Close();
    stream = HostFile::stream(path, mode);
    return IsOpen();
}

void osFileWriter::Close() {
    if (stream) std::fclose(stream);
    stream = nullptr;
}

void osFileWriter::SeekEnd() {
    if (stream) fseeko(stream, 0, SEEK_END);
}

int osFileWriter::VPrintf(const char* format, va_list args) { return stream && format ? std::vfprintf(stream, format, args) : 0; }

int osFileWriter::Printf(const char* format, ...) {
    va_list args;
    va_start(args, format);
    int written = VPrintf(format, args);
    va_end(args);
    return written;
}

std::uint32_t osFileWriter::Write(const char* data, std::uint32_t size) {
    return stream ? static_cast<std::uint32_t>(std::fwrite(data, 1, size, stream)) : 0;
}

void osFileWriter::Flush() {
    if (stream) std::fflush(stream);
}

int osFileWriter::Lock() { return lockFile(descriptor()); }
int osFileWriter::UnLock() { return stream ? flock(descriptor(), LOCK_UN) : 0; }
int osFileWriter::descriptor() const { return stream ? fileno(stream) : -1; }

std::uint64_t osFileWriter::Size() const {
    struct stat status;
    return stream && fstat(descriptor(), &status) == 0 ? status.st_size : 0;
}

std::uint64_t osFileWriter::Size(const char* path) {
    std::uint64_t size = 0;
    Exists(path, &size);
    return size;
}

bool osFileWriter::Exists(const char* path, std::uint64_t* size) {
    struct stat status;
    if (!path || stat(hostPath(path).c_str(), &status) != 0) return false;
    if (size) *size = status.st_size;
    return true;
}

int osFileLockGrabber::Lock() {
    const int result = lockFile(descriptor);
    held = result == 0;
    return result;
}
int osFileLockGrabber::UnLock() { return descriptor == -1 ? 0 : flock(descriptor, LOCK_UN); }
