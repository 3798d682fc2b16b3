// Views of the tree, and the order in which each class of object is listed.
#include "RaidModel/Interface/FilterCollection.h"

#include <algorithm>
#include <cstdarg>
#include <cstdio>
#include <memory>
#include <string_view>
#include <utility>

#include "RaidModel/Interface/Array.h"
#include "RaidModel/Interface/Channel.h"
#include "RaidModel/Interface/PhysicalDevice.h"
#include "storlib/util/StorTypes.h"

// Flattens the tree under a root into a list of pointers and narrows that list step by step. The
// constructor fills it through resetFilters(), each apply() removes what does not match, and
// size() and elementAt() read the rest. Filters therefore add up, and only resetFilters() brings
// removed objects back. The view does not own the objects. The debug flag is shared by all views
// and decides which calls leave a trace.
std::uint32_t universalDebugFlag = 0;

namespace {

[[gnu::format(printf, 2, 3)]] void debugLine(std::uint32_t bits, const char* format, ...) {
    // One common bit is enough: the flag 0x10 shows the constructor's line and every line under
    // kAnyOperation, but not the destructor's, which needs 0x20.
    if (!(universalDebugFlag & bits)) return;
    va_list values;
    va_start(values, format);
    std::vfprintf(stderr, format, values);
    va_end(values);
}

constexpr std::uint32_t kAnyOperation = 0xf0;

using Less = bool (*)(const RaidObject*, const RaidObject*);

bool compareAdapters(const RaidObject* a, const RaidObject* b) { return a->getAdapterID() < b->getAdapterID(); }

bool compareArrays(const RaidObject* a, const RaidObject* b) { return a->getArrayID() < b->getArrayID(); }

bool compareLogicalDrives(const RaidObject* a, const RaidObject* b) { return a->getLogicalDriveID() < b->getLogicalDriveID(); }

bool compareChannels(const RaidObject* a, const RaidObject* b) { return a->getChannelID() < b->getChannelID(); }

bool compareChunks(const RaidObject* a, const RaidObject* b) {
    // The channel decides first, then the device: (0, 5) comes before (1, 2). Chunks with the same
    // address count as equal, whatever their start sectors.
    return std::pair(a->getChannelID(), a->getDeviceID()) < std::pair(b->getChannelID(), b->getDeviceID());
}

// A device without a channel object comes last.
bool comparePhysicalDevices(const RaidObject* a, const RaidObject* b) {
    const auto place = [](const RaidObject* device) {
        // The cast is unchecked. It holds because this order is used only after apply() has
        // narrowed the list to a class of physical devices.
        const Channel* channel = static_cast<const PhysicalDevice*>(device)->getChannel();
        return std::pair(channel ? channel->getChannelID() : kUnset, device->getDeviceID());
    };
    return place(a) < place(b);
}

bool comparePreservedLogicalDrive(const RaidObject* a, const RaidObject* b) {
    const auto number = [](const RaidObject* drive) {
        // Unchecked as well, and valid only behind the "PreservedLogicalDrive" row of the table.
        return static_cast<const PreservedLogicalDrive*>(drive)->getPreservedContainerNumber();
    };
    return number(a) < number(b);
}

// Leaves the objects that are to be kept, in their order.
template <class Keep>
void repackResultSet(std::vector<RaidObject*>& objects, Keep keep) {
    debugLine(kAnyOperation, "FilterCollection::repackResultSet\n");
    // Drops pointers from the view only; the objects stay alive in the tree.
    std::erase_if(objects, [&](RaidObject* object) { return !keep(object); });
}

// Rows are found by the exact name passed to apply(), not by inheritance. A class without a row
// keeps the order of the tree even when sorting is asked for, so a new class needs a row of its
// own.
constexpr struct {
    std::string_view className;
    Less less;
} kOrders[] = {
    {"Adapter", compareAdapters},
    {"PhysicalDevice", comparePhysicalDevices},
    {"CDROMDrive", comparePhysicalDevices},
    {"Enclosure", comparePhysicalDevices},
    {"HardDrive", comparePhysicalDevices},
    {"OtherDevice", comparePhysicalDevices},
    {"TapeDrive", comparePhysicalDevices},
    {"Array", compareArrays},
    {"BasicArray", compareArrays},
    {"SpannedArray", compareArrays},
    {"LogicalDrive", compareLogicalDrives},
    {"BasicLogicalDrive", compareLogicalDrives},
    {"HLogicalDrive", compareLogicalDrives},
    {"Chunk", compareChunks},
    {"Channel", compareChannels},
    {"EthernetInterface", compareChannels},
    {"iScsiInterface", compareChannels},
    {"FibreInterface", compareChannels},
    {"SATAChannel", compareChannels},
    {"SCSIChannel", compareChannels},
    {"PreservedLogicalDrive", comparePreservedLogicalDrive},
};

} // namespace

FilterCollection::FilterCollection(RaidObject* root) : root(root) {
    debugLine(1 << 4, "Constructing FilterCollection\n");
    FilterCollection::resetFilters();
}

FilterCollection::~FilterCollection() { debugLine(1 << 5, "Destructing FilterCollection\n"); }

void FilterCollection::resetFilters() {
    debugLine(kAnyOperation, "FilterCollection::resetFilters()\n");
    current.clear();
    if (root) current.push_back(root);
    // The list serves as its own queue and grows while it is walked, hence the index, which stays
    // valid when the vector moves. The result is level by level: a root R with children A and B,
    // and C below A, gives R, A, B, C.
    for (std::size_t next = 0; next < current.size(); ++next) {
        const auto children = current[next]->getChildren();
        current.insert(current.end(), children.begin(), children.end());
    }
}

FilterCollection* FilterCollection::apply(RaidFilter* filter) {
    debugLine(kAnyOperation, "FilterCollection::apply(RaidFilter*)\n");
    // Ownership is taken before the first keep(), so the filter is freed even if that throws. It
    // must come from new and cannot be used again by the caller.
    const std::unique_ptr<RaidFilter> owned(filter);
    repackResultSet(current, [&](RaidObject* object) { return filter->keep(object); });
    return this;
}

FilterCollection* FilterCollection::apply(const char* className, bool sorted) {
    debugLine(kAnyOperation, "FilterCollection::apply(%s)\n", className);
    // Objects of derived classes should stay too, so this asks isInstanceOf() instead of comparing
    // names.
    repackResultSet(current, [&](RaidObject* object) { return object->isInstanceOf(className); });
    for (const auto& order : kOrders)
        if (sorted && order.className == className) sort(order.less);
    return this;
}

void FilterCollection::sort(Less comparator) {
    // A null comparator leaves the order alone. std::sort does not preserve the order of equal
    // elements, so ties may come out in any sequence.
    if (comparator) std::sort(current.begin(), current.end(), comparator);
}

int FilterCollection::size() const {
    debugLine(kAnyOperation, "FilterCollection::size\n");
    return static_cast<int>(current.size());
}

RaidObject* FilterCollection::elementAt(int i) const {
    debugLine(kAnyOperation, "FilterCollection::elementAt(%d)\n", i);
    // The index is tested as a signed number first, so -1 gives null instead of turning into a
    // huge position.
    return i >= 0 && i < static_cast<int>(current.size()) ? current[i] : nullptr;
}
