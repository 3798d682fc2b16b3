// Methods that move files between a client and the host. Every path is permitted: only administrators get here, and opening, writing
// and deleting what they name is the job.
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <ctime>
#include <filesystem>
#include <limits>
#include <random>
#include <string>

#include "CIM_Providers/methods/Call.h"
#include "storlib/util/Base64.h"
#include "storlib/util/HostFile.h"
#include "storlib/util/HostPath.h"

namespace fs = std::filesystem;
using std::string;
using u32 = std::uint32_t;

namespace {

constexpr const char* stem = "/tmp/WYX"; // of everything that is made here
constexpr const char* noName = "FileName is empty, it is a mandatory field";

template <class T>
T required(const Call& call, const char* name, const char* missing) {
    return call.in<T>(name, missing, logError, FSAIF_FAIL);
}

[[noreturn]] void refusePath(const char* failure, int error, const string& path) {
    refuse(FSAIF_FAIL, "%s with code %x for file %s", failure, static_cast<unsigned>(error), path.c_str());
}

void create(const string& path) {
    WyxLogMsg(logDebug, "Trying to create file %s", path.c_str());
    if (const int error = HostFile::create(path)) refusePath("File creation failed", error, path);
}

void remove(const string& path) {
    if (const int error = HostFile::remove(path)) refusePath("File deletion failed", error, path);
}

// A real folder of the provider's own user that is closed to all others.
bool isPrivateFolder(const string& path) {
    struct stat state {};
    return lstat(hostPath(path).c_str(), &state) == 0 && S_ISDIR(state.st_mode) && state.st_uid == geteuid() && !(state.st_mode & 077);
}

// The folder that createSequencedFiles has made, given itself or one of its files.
string sequenceFolder(const string& path) {
    const fs::path whole = fs::path(path + "/").lexically_normal().parent_path();
    for (const fs::path& folder : {whole, whole.parent_path()})
        if (folder.parent_path() == "/tmp" && folder.native().starts_with(stem) && isPrivateFolder(folder)) return folder;
    refuse(FSAIF_FAIL, "Failed to open directory : %s", path.c_str());
}

// Its size is told in 32 bits.
int readWhole(const string& path, string& bytes) {
    struct stat state {};
    const bool tooLarge = stat(hostPath(path).c_str(), &state) == 0 && state.st_size > std::numeric_limits<u32>::max();
    return tooLarge ? EFBIG : HostFile::read(path, bytes);
}

string encoded(const string& bytes) {
    string text;
    if (b64Encode(reinterpret_cast<const unsigned char*>(bytes.data()), static_cast<u32>(bytes.size()), text) != 0)
        refuse(FSAIF_FAIL, "Failed to encode binary data");
    return text;
}

_FSAIF_Return FsaifExCreateFile(Call& call) {
    std::random_device random;
    string path;
    int error = EEXIST;
    for (int attempt = 0; attempt < 21 && error == EEXIST; ++attempt) {
        path = stem + std::to_string(random() >> 1);
        WyxLogMsg(logDebug, "Trying to create file %s", path.c_str());
        error = HostFile::create(path);
    }
    if (error) refusePath("File creation failed", error, path);
    call.out<string>("fileName", path);
    return FSAIF_SUCCESS;
}

_FSAIF_Return FsaifExCreateSequencedFiles(Call& call) {
    std::vector<string> files = call.findAll<string>("fwFileNames").value_or(std::vector<string>());
    if (files.empty()) refuse(FSAIF_FAIL, "fwFileNames in empty, which is a mandatory field");
    for (const string& name : files)
        if (name.empty() || name == "." || name == ".." || name.find('/') != string::npos) throw FSAIF_FAIL;
    const string folder = stem + std::to_string(std::time(nullptr));
    const int error = mkdir(hostPath(folder).c_str(), 0700) == 0 ? 0 : errno;
    if (error && !isPrivateFolder(folder)) refusePath("File creation failed", error, folder);
    for (string& name : files) {
        name = folder + "/" + name;
        create(name);
    }
    call.out<std::vector<string>>("fileNames", files);
    return FSAIF_SUCCESS;
}

_FSAIF_Return FsaifExDeleteFile(Call& call) {
    const string path = required<string>(call, "fileName", "FileName is Empty, it is a mandatory field");
    if (!required<bool>(call, "isDirectory", "FileType is Empty, it is a mandatory field")) {
        WyxLogMsg(logDebug, "Trying to delete file %s", path.c_str());
        remove(path);
        return FSAIF_SUCCESS;
    }
    const string folder = sequenceFolder(path);
    WyxLogMsg(logDebug, "dirname = %s/", folder.c_str());
    std::vector<string> files;
    std::error_code failure;
    for (const auto& entry : fs::directory_iterator(hostPath(folder), failure))
        files.push_back(folder + "/" + entry.path().filename().native());
    if (failure) refuse(FSAIF_FAIL, "Failed to open directory : %s", folder.c_str());
    for (const string& file : files) {
        WyxLogMsg(logDebug, "Deleting file %s", file.c_str());
        remove(file);
    }
    HostFile::remove(folder);
    return FSAIF_SUCCESS;
}

_FSAIF_Return FsaifExAppendFile(Call& call) {
    const string path = required<string>(call, "fileName", noName);
    const string text = required<string>(call, "dataStream", "dataStream is empty, it is a mandatory field");
    const u32 size = required<u32>(call, "dataSize", "dataSize is empty, it is a mandatory field");
    WyxLogMsg(logDebug, "fileName = %s", path.c_str());
    WyxLogMsg(logDebug, "dataStream.size() = %zu", text.size());
    WyxLogMsg(logDebug, "dataSize = %u", size);
    u32 room = 0;
    if (getDataLength(text, room) != 0) refuse(FSAIF_FAIL, "Failed to calculate buffer size");
    WyxLogMsg(logDebug, "getDataLength( dataStream.c_str(), bufferSize ) : bufferSize = %u", room);
    if (size > room) refuse(FSAIF_FAIL, "Data size mismatch");
    string bytes(room, '\0');
    if (b64Decode(text, reinterpret_cast<unsigned char*>(bytes.data()), room) != 0)
        refuse(FSAIF_FAIL, "Failed to decode the base64 encoded datastream");
    bytes.resize(size);
    if (HostFile::append(path, bytes) != 0) refuse(FSAIF_FAIL, "Failed to open file : %s", path.c_str());
    return FSAIF_SUCCESS;
}

_FSAIF_Return FsaifExReadFile(Call& call) {
    const string path = required<string>(call, "fileName", noName);
    if (access(hostPath(path).c_str(), F_OK) != 0)
        refuse(FSAIF_FAIL, "Failed to stat file %s code %x", path.c_str(), static_cast<unsigned>(errno));
    string bytes;
    if (const int error = readWhole(path, bytes))
        refuse(FSAIF_FAIL, "Failed to open file %s code %x", path.c_str(), static_cast<unsigned>(error));
    call.out<string>("dataString", encoded(bytes));
    call.out<u32>("dataSize", static_cast<u32>(bytes.size()));
    return FSAIF_SUCCESS;
}

_FSAIF_Return FsaifExGetFile(Call& call) {
    const string path = call.in<string>("FileName", "No valid data for File name");
    string bytes;
    if (readWhole(path, bytes) != 0) {
        WyxLogMsg(logDebug, "Failed to open file %s", path.c_str());
        return FSAIF_FAIL;
    }
    const string text = encoded(bytes);
    call.out<u32>("FileSize", static_cast<u32>(bytes.size()));
    call.out<string>("FileBuffer", text);
    return FSAIF_SUCCESS;
}

constexpr routineInfo rows[] = {
    ROUTINE("GetFile", FsaifExGetFile, Unlocked | Enter, "FsaifExGetFile Exit"),
    ROUTINE("appendFile", FsaifExAppendFile, Unlocked | Scope),
    ROUTINE("createFile", FsaifExCreateFile, Unlocked | Scope),
    ROUTINE("createSequencedFiles", FsaifExCreateSequencedFiles, Unlocked | Scope),
    ROUTINE("deleteFile", FsaifExDeleteFile, Unlocked | Scope),
    ROUTINE("readFile", FsaifExReadFile, Unlocked | Scope),
};

} // namespace

extern const RoutineRows fileMethods = rows;
