// Names of controllers, and their device nodes: a node /dev/uvo<n> stands for the (n+1)th SCSI host of the driver.
#include <regex.h>
#include <sys/stat.h>
#include <sys/sysmacros.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <charconv>
#include <climits>
#include <cstdio>
#include <cstdlib>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "storlib/os/faos.h"
#include "storlib/util/HostPath.h"

namespace {
constexpr const char* driverName = "uvoraid";

// The first entry of a folder whose name contains the driver's; empty when there is none.
std::string driverEntry(const char* folder) {
    for (const std::string& name : faux_NamesIn(folder)) {
        if (name.find(driverName) != name.npos) return name;
    }
    return {};
}

bool exists(const std::string& path) { return access(hostPath(path).c_str(), F_OK) == 0; }

// The numbers below `limit` that follow the prefix in the names of a folder.
std::set<int> numbersIn(const char* folder, std::string_view prefix, int limit) {
    std::set<int> numbers;
    for (const std::string& name : faux_NamesIn(folder, prefix)) {
        int number = -1;
        std::from_chars(name.data() + prefix.size(), name.data() + name.size(), number);
        if (number >= 0 && number < limit) numbers.insert(number);
    }
    return numbers;
}

ScsiHosts hostsInSysfs(const std::string& driver) {
    ScsiHosts hosts;
    for (const int host : numbersIn("/sys/class/scsi_host", "host", INT_MAX)) {
        const std::string path = "/sys/class/scsi_host/host" + std::to_string(host) + "/proc_name";
        const auto text = faux_TextOf(path);
        if (!text && !exists(path)) continue;
        if (!text) {
            std::printf("\nfaux_CheckDeviceNode() - return #1\n");
            return hosts;
        }
        if (text->starts_with(driver)) hosts.numbers.push_back(host);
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
    const std::string devices = faux_TextOf("/proc/devices").value_or("");
    const std::size_t name = devices.rfind(RirUxGetDeviceNamePrefix());
    if (name == devices.npos) return std::nullopt;
    const std::size_t line = devices.rfind('\n', name) + 1; // 0 for the first
    return static_cast<unsigned>(std::atoi(&devices[line]));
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

std::vector<unsigned> faux_AdapterNumbers(const ScsiHosts& hosts) {
    std::set<int> numbers = numbersIn("/dev", RirUxGetDeviceNamePrefix(), mostAdapters);
    for (std::size_t n = 0; n < std::min<std::size_t>(hosts.numbers.size(), mostAdapters); ++n) {
        if (hosts.numbers[n] != ScsiHosts::none) numbers.insert(static_cast<int>(n));
    }
    return {numbers.begin(), numbers.end()};
}

bool faux_CheckDeviceNode(const std::string& path, FAUX_COMM_CONTEXT& channel, const ScsiHosts& hosts) {
    const std::size_t numberAt = faux_mbFullAdapterName(RirUxGetDeviceNamePrefix()).size();
    int n = 0;
    if (path.size() < numberAt || std::sscanf(path.c_str() + numberAt, "%d", &n) != 1 || n < 0) return true;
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
