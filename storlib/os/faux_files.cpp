// Folders and small text files of the host, read with few system calls: every snapshot looks at them anew. One look at a folder
// costs less than asking for a handful of names that are not there.
#include <dirent.h>
#include <fcntl.h>
#include <unistd.h>

#include <cerrno>
#include <memory>

#include "storlib/os/faos.h"
#include "storlib/util/HostPath.h"

std::vector<std::string> faux_NamesIn(const std::string& folder, std::string_view prefix) {
    const std::unique_ptr<DIR, int (*)(DIR*)> entries(opendir(hostPath(folder).c_str()), closedir);
    if (!entries && (errno == ENOENT || errno == ENOTDIR)) return {};
    if (!entries) throw RIR_STS_GENERAL_FAILURE;
    std::vector<std::string> names;
    for (errno = 0; const dirent* entry = readdir(entries.get()); errno = 0) {
        const std::string_view name = entry->d_name;
        if (name.starts_with(prefix) && name != "." && name != "..") names.emplace_back(name);
    }
    if (errno != 0) throw RIR_STS_GENERAL_FAILURE;
    return names;
}

std::optional<std::string> faux_TextOf(const std::string& file) {
    const int descriptor = open(hostPath(file).c_str(), O_RDONLY | O_CLOEXEC);
    if (descriptor < 0) return std::nullopt;
    std::string text;
    char piece[4096];
    ssize_t count;
    while ((count = TEMP_FAILURE_RETRY(read(descriptor, piece, sizeof piece))) > 0) text.append(piece, count);
    close(descriptor);
    if (count < 0) return std::nullopt;
    return text;
}

bool faux_Write(const std::string& file, std::string_view text) {
    const int descriptor = open(hostPath(file).c_str(), O_WRONLY | O_APPEND | O_CLOEXEC);
    if (descriptor < 0) return false;
    const bool written = write(descriptor, text.data(), text.size()) == static_cast<ssize_t>(text.size());
    close(descriptor);
    return written;
}
