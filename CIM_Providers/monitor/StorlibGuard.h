// The one lock around the storage library and the objects of its trees. It is taken after the event-processor mutex and before
// any small lock (a repository's, a queue's); under a small lock nothing more is taken but the log's.
#pragma once

#include <mutex>

inline std::recursive_mutex storlibGuard;
