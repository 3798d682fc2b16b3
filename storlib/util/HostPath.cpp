// The root folder of the host, as the program names it; without one the host's paths are used as they are.
#include "storlib/util/HostPath.h"

extern "C" [[gnu::weak]] const char* uvoHostRoot();

std::string hostPath(std::string_view path) {
    const bool moved = uvoHostRoot && path.starts_with('/');
    return (moved ? std::string(uvoHostRoot()) : std::string()).append(path);
}
