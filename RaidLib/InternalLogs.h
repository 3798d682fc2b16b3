// The logs that a controller keeps of itself, beside those of its drives and events.
#pragma once

#include <string>
#include <vector>

#include "storlib/util/Addr.h"
#include "storlib/util/Ret.h"

class StorLibPlugin;

struct InternalLog {
    std::string name; // the controller's, as that of a file: "Boot.txt", "Core.bin"
    std::string data;
};

// Appended. They end with an empty one, which stands behind the last, with one above 3 MiB, or with one that cannot be read, whose failure
// is the result.
Ret readInternalLogs(StorLibPlugin& library, const Addr& controller, std::vector<InternalLog>& logs);
