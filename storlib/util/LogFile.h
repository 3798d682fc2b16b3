// Log files that several processes write.
#pragma once
#include <cstdarg>
#include <cstdint>
#include <cstdio>

// A stream on a host file. While it is closed every operation does nothing and returns 0 or false.
class osFileWriter {
public:
    osFileWriter() = default;
    osFileWriter(const char* path, const char* mode) { Open(path, mode); }
    ~osFileWriter() { Close(); }
    osFileWriter(const osFileWriter&) = delete;
    osFileWriter& operator=(const osFileWriter&) = delete;

    bool Open(const char* path, const char* mode);
    void Close();
    bool IsOpen() const { return stream != nullptr; }
    void SeekEnd();
    int VPrintf(const char* format, va_list args) __attribute__((format(printf, 2, 0)));
    int Printf(const char* format, ...) __attribute__((format(printf, 2, 3)));
    std::uint32_t Write(const char* data, std::uint32_t size);
    void Flush();
    int Lock();
    int UnLock();
    int descriptor() const; // -1 while closed
    std::uint64_t Size() const;
    static std::uint64_t Size(const char* path);
    static bool Exists(const char* path, std::uint64_t* size = nullptr);

private:
    std::FILE* stream = nullptr;
};

// Holds the advisory lock of a whole file. It keeps other processes out, not other threads with the same descriptor. Whoever can read
// the file can lock it too, so nobody waits longer than a second.
class osFileLockGrabber {
public:
    explicit osFileLockGrabber(int descriptor) : descriptor(descriptor) { Lock(); }
    explicit osFileLockGrabber(const osFileWriter* writer) : osFileLockGrabber(writer ? writer->descriptor() : -1) {}
    explicit osFileLockGrabber(const osFileWriter& writer) : osFileLockGrabber(&writer) {}
    explicit osFileLockGrabber(std::FILE* stream) : osFileLockGrabber(stream ? fileno(stream) : -1) {}
    ~osFileLockGrabber() { UnLock(); }
    osFileLockGrabber(const osFileLockGrabber&) = delete;
    osFileLockGrabber& operator=(const osFileLockGrabber&) = delete;
    int Lock();
    int UnLock();
    bool IsHeld() const { return held; }

private:
    int descriptor;
    bool held = false;
};
