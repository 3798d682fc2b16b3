// Records of the system as lines of the debug file.
#include <dirent.h>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cstdio>
#include <cstring>
#include <ctime>
#include <initializer_list>
#include <string>

#include "storlib/os/faos.h"

namespace {
// `names` are those of the numbers from `first` on.
const char* nameOf(int number, int first, std::initializer_list<const char*> names) {
    return number >= first && number < first + std::ssize(names) ? names.begin()[number - first] : "unknown";
}
const char* fauxAscii_OS_Cmd(int command) { return nameOf(command, 12, {"F_GETLK", "F_SETLK"}); }
const char* fauxAscii_OS_Type(int type) { return nameOf(type, 0, {"F_RDLCK", "F_WRLCK", "F_UNLCK"}); }
const char* fauxAscii_OS_Whence(int whence) { return nameOf(whence, 0, {"SEEK_SET", "SEEK_CUR", "SEEK_END"}); }

std::string fauxAscii_OS_mode(unsigned long mode) {
    const auto letters = [&](const char* all, std::initializer_list<unsigned> bits) {
        std::string text = " ";
        for (const unsigned bit : bits) text += mode & bit ? all[text.size() - 1] : '-';
        return text;
    };
    char number[24];
    std::snprintf(number, sizeof number, " 0x%08lx", mode);
    return number + letters("tgu", {S_ISVTX, S_ISGID, S_ISUID}) + letters("ld", {S_IFLNK, S_IFDIR}) +
           letters("rwxrwxrwx", {0400, 0200, 0100, 040, 020, 010, 04, 02, 01});
}

std::string fauxAscii_OS_time_t(std::time_t time) {
    char text[32];
    return ctime_r(&time, text) ? std::string(text, std::strcspn(text, "\n")) : std::string();
}
} // namespace

void fauxPrint_REVISION(DebugModule module, int level, const char* label, const RirRevision& revision) {
    const auto byte = [&](int n) { return revision.external >> 8 * n & 0xFF; };
    RirUxDbgFilePrintf(module, level, "-- %s: BN=%d, dash=%d, type=%d, minor=%d, major=%d\n", label, revision.build, byte(0), byte(1),
                       byte(2), byte(3));
}

void fauxPrint_OS_FileLock(DebugModule module, int level, const char* label, int command, const struct flock& lock) {
    RirUxDbgFilePrintf(module, level, "-- %s: psd=%d, cmd=%s, l_type=%s, l_whence=%s, l_start=%ld, l_len=%ld, l_pid=%ld\n", label, getpid(),
                       fauxAscii_OS_Cmd(command), fauxAscii_OS_Type(lock.l_type), fauxAscii_OS_Whence(lock.l_whence), lock.l_start,
                       lock.l_len, long{lock.l_pid});
}

void fauxPrint_OS_StatStruct(DebugModule module, int level, const char* label, const struct stat& state) {
    using Number = unsigned long;
    const int width = int(std::strlen(label));
    RirUxDbgFilePrintf(module, level, "-- %s: st_dev=%lu, st_ino=%lu, st_mode=%s, st_nlink=%lu, st_uid=%lu, st_gid=%lu,\n", label,
                       state.st_dev, state.st_ino, fauxAscii_OS_mode(state.st_mode).c_str(), Number{state.st_nlink}, Number{state.st_uid},
                       Number{state.st_gid});
    RirUxDbgFilePrintf(module, level, "   %*.*s  st_rdev=%lu, st_size=%lu, st_blksize=%lu, st_blocks=%lu,\n", width, width, "",
                       state.st_rdev, Number(state.st_size), Number(state.st_blksize), Number(state.st_blocks));
    RirUxDbgFilePrintf(module, level, "   %*.*s  st_atim=%s, st_mtim=%s, st_ctim=%s\n", width, width, "",
                       fauxAscii_OS_time_t(state.st_atime).c_str(), fauxAscii_OS_time_t(state.st_mtime).c_str(),
                       fauxAscii_OS_time_t(state.st_ctime).c_str());
}

void fauxPrint_OS_FStatStruct(DebugModule module, int level, const char* label, int descriptor) {
    if (struct stat state{}; fstat(descriptor, &state) == 0) fauxPrint_OS_StatStruct(module, level, label, state);
}

void fauxPrint_OS_dirent(DebugModule module, int level, const char* label, const struct dirent& entry) {
    RirUxDbgFilePrintf(module, level, "-- %s: ino_t=%lu, d_off=%lu, d_reclen=%lu, d_name='%s'\n", label, entry.d_ino,
                       static_cast<unsigned long>(entry.d_off), static_cast<unsigned long>(entry.d_reclen), entry.d_name);
}
