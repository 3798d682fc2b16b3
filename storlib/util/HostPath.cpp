// The root folder of the host, as the program names it; without one the host's paths are used as they are.
#include "storlib/util/HostPath.h"

extern "C" [[gnu::weak]] const char* uvoHostRoot();

std::string hostPath(std::string_view path) {
    const std::string_view root = uvoHostRoot && path.starts_with('/') ? uvoHostRoot() : "";
    std::string whole;
    whole.reserve(root.size() + path.size());
    whole.append(root).append(path);
    return whole;
}
