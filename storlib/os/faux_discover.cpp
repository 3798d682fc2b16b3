// Names of controllers, and their device nodes: a node /dev/uvo<n> stands for the (n+1)th SCSI host of the driver.
#include <regex.h>
#include <sys/stat.h>
#include <sys/sysmacros.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "storlib/os/faos.h"
#include "storlib/util/HostPath.h"

namespace {
constexpr int scsiHosts = 128;
constexpr const char* driverName = "uvoraid";

// The first entry of a folder whose name contains the driver's; empty when there is none.
std::string driverEntry(const char* folder) {
    std::error_code failure;
    for (const auto& entry : std::filesystem::directory_iterator(hostPath(folder), failure)) {
        if (const std::string name = entry.path().filename(); name.find(driverName) != name.npos) return name;
    }
    return {};
}

bool exists(const std::string& path) { return access(hostPath(path).c_str(), F_OK) == 0; }

// The numbers of the SCSI hosts. Looking for each possible one would take longer than all requests to the controller.
std::set<int> hostNumbers() {
    std::set<int> hosts;
    std::error_code failure;
    std::filesystem::directory_iterator entry(hostPath("/sys/class/scsi_host"), failure);
    for (; !failure && entry != std::filesystem::directory_iterator(); entry.increment(failure)) {
        int host = 0;
        if (std::sscanf(entry->path().filename().c_str(), "host%d", &host) == 1 && host < scsiHosts) hosts.insert(host);
    }
    if (failure && failure != std::errc::no_such_file_or_directory) throw RIR_STS_GENERAL_FAILURE; // not the same as no host
    return hosts;
}

ScsiHosts hostsInSysfs(const std::string& driver) {
    ScsiHosts hosts;
    for (const int host : hostNumbers()) {
        const std::string path = "/sys/class/scsi_host/host" + std::to_string(host) + "/proc_name";
        std::ifstream file(hostPath(path));
        if (!file && !exists(path)) continue;
        if (!file) {
            std::printf("\nfaux_CheckDeviceNode() - return #1\n");
            return hosts;
        }
        std::string line;
        std::getline(file, line);
        if (line.starts_with(driver)) hosts.numbers.push_back(host);
    }
    hosts.complete = true;
    return hosts;
}

ScsiHosts hostsInProc(const std::string& driver) {
    constexpr int most = mostAdapters;
    const auto present = [&](int host) { return exists("/proc/scsi/" + driver + "/" + std::to_string(host)); };
    int first = 0;
    while (first < most && !present(first)) ++first;
    ScsiHosts hosts{.numbers = {}, .complete = true};
    for (int n = 0; n < most; ++n) hosts.numbers.push_back(present(first + n) ? first + n : ScsiHosts::none);
    return hosts;
}

// The major number of the driver's character devices.
std::optional<unsigned> driverMajor() {
    std::ifstream devices(hostPath("/proc/devices"));
    std::optional<unsigned> found;
    for (std::string line; std::getline(devices, line);) {
        if (line.find(RirUxGetDeviceNamePrefix()) != line.npos) found = static_cast<unsigned>(std::atoi(line.c_str()));
    }
    return found;
}
} // namespace

const std::string& RirUxGetDeviceNamePrefix() {
    static const std::string prefix = "uvo";
    return prefix;
}

int faux_IsAdapterNameValid(const std::string& name) { return FA_strlwr(name).starts_with(RirUxGetDeviceNamePrefix()); }

std::string faux_mbFullAdapterName(const std::string& name) { return FA_strlwr("/dev/" + name); }

std::string faux_mbAdapterNameFromWide(std::wstring_view name) { return FA_strlwr(FA_wcstombs(name.substr(0, 16))); }

ScsiHosts faux_ScsiHosts() {
    ScsiHosts hosts;
    attempt([&] {
        if (const std::string driver = driverEntry("/sys/bus/pci/drivers"); !driver.empty()) {
            hosts = hostsInSysfs(driver);
        } else if (const std::string legacy = driverEntry("/proc/scsi"); !legacy.empty()) {
            hosts = hostsInProc(legacy);
        }
    });
    return hosts;
}

bool faux_CheckDeviceNode(const std::string& path, FAUX_COMM_CONTEXT& channel, const ScsiHosts& hosts) {
    int n = 0;
    if (path.size() < 8 || std::sscanf(path.c_str() + 8, "%d", &n) != 1 || n < 0) return true;
    const std::string node = hostPath(path);
    const bool known = static_cast<std::size_t>(n) < hosts.numbers.size();
    if (!known && !hosts.complete) return true;
    const int host = known ? hosts.numbers[static_cast<std::size_t>(n)] : ScsiHosts::none;
    if (host == ScsiHosts::none) {
        unlink(node.c_str());
        return false;
    }
    channel.scsiHost = static_cast<std::uint32_t>(host);

    const auto number = driverMajor();
    if (!number) return true;
    struct stat present {};
    if (stat(node.c_str(), &present) == 0) {
        if (major(present.st_rdev) == *number || unlink(node.c_str()) != 0) return true;
    } else if (errno != ENOENT) {
        return true;
    }
    mknod(node.c_str(), S_IFCHR, makedev(*number, static_cast<unsigned>(n)));
    return true;
}

int faux_MatchString(const std::string& text, const std::string& pattern) {
    regex_t compiled;
    if (regcomp(&compiled, pattern.c_str(), REG_EXTENDED) != 0) return 0;
    regmatch_t match{};
    const bool matches = regexec(&compiled, text.c_str(), 1, &match, 0) == 0;
    regfree(&compiled);
    return matches ? static_cast<int>(match.rm_eo) : 0;
}
