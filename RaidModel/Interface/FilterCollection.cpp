// Views of the tree, and the order in which each class of object is listed.
#include "RaidModel/Interface/FilterCollection.h"

#include <algorithm>
#include <cstdio>
#include <memory>
#include <string_view>
#include <utility>

#include "RaidModel/Interface/Array.h"
#include "RaidModel/Interface/Channel.h"
#include "RaidModel/Interface/PhysicalDevice.h"
#include "storlib/util/StorTypes.h"

std::uint32_t universalDebugFlag = 0;

namespace {

template <class... Value>
void debugLine(std::uint32_t bits, const char* format, Value... value) {
    if (universalDebugFlag & bits) std::fprintf(stderr, format, value...);
}

constexpr std::uint32_t kAnyOperation = 0xf0;

using Less = bool (*)(const RaidObject*, const RaidObject*);

// Objects in the order of `key`.
template <auto key>
bool less(const RaidObject* a, const RaidObject* b) {
    return key(*a) < key(*b);
}

std::uint32_t adapterKey(const RaidObject& o) { return o.getAdapterID(); }

std::uint32_t arrayKey(const RaidObject& o) { return o.getArrayID(); }

std::uint32_t logicalDriveKey(const RaidObject& o) { return o.getLogicalDriveID(); }

std::uint32_t channelKey(const RaidObject& o) { return o.getChannelID(); }

std::pair<std::uint32_t, std::uint32_t> chunkKey(const RaidObject& o) { return {o.getChannelID(), o.getDeviceID()}; }

// A device that was read from a document may have no channel object: it comes last.
std::pair<std::uint32_t, std::uint32_t> deviceKey(const RaidObject& o) {
    const Channel* channel = static_cast<const PhysicalDevice&>(o).getChannel();
    return {channel ? channel->getChannelID() : kUnset, o.getDeviceID()};
}

std::uint32_t preservedKey(const RaidObject& o) { return static_cast<const PreservedLogicalDrive&>(o).getPreservedContainerNumber(); }

constexpr struct {
    std::string_view className;
    Less less;
} kOrders[] = {
    {"Adapter", less<adapterKey>},
    {"PhysicalDevice", less<deviceKey>},
    {"CDROMDrive", less<deviceKey>},
    {"Enclosure", less<deviceKey>},
    {"HardDrive", less<deviceKey>},
    {"OtherDevice", less<deviceKey>},
    {"TapeDrive", less<deviceKey>},
    {"Array", less<arrayKey>},
    {"BasicArray", less<arrayKey>},
    {"SpannedArray", less<arrayKey>},
    {"LogicalDrive", less<logicalDriveKey>},
    {"BasicLogicalDrive", less<logicalDriveKey>},
    {"HLogicalDrive", less<logicalDriveKey>},
    {"Chunk", less<chunkKey>},
    {"Channel", less<channelKey>},
    {"EthernetInterface", less<channelKey>},
    {"iScsiInterface", less<channelKey>},
    {"FibreInterface", less<channelKey>},
    {"SATAChannel", less<channelKey>},
    {"SCSIChannel", less<channelKey>},
    {"PreservedLogicalDrive", less<preservedKey>},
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
    for (std::size_t next = 0; next < current.size(); ++next) {
        const auto children = current[next]->getChildren();
        current.insert(current.end(), children.begin(), children.end());
    }
}

FilterCollection* FilterCollection::apply(RaidFilter* filter) {
    debugLine(kAnyOperation, "FilterCollection::apply(RaidFilter*)\n");
    const std::unique_ptr<RaidFilter> owned(filter);
    std::erase_if(current, [&](RaidObject* object) { return !filter->keep(object); });
    return this;
}

FilterCollection* FilterCollection::apply(const char* className, bool sorted) {
    debugLine(kAnyOperation, "FilterCollection::apply(%s)\n", className);
    std::erase_if(current, [&](RaidObject* object) { return !object->isInstanceOf(className); });
    for (const auto& order : kOrders)
        if (sorted && order.className == className) sort(order.less);
    return this;
}

void FilterCollection::sort(Less comparator) {
    if (comparator) std::sort(current.begin(), current.end(), comparator);
}

int FilterCollection::size() const {
    debugLine(kAnyOperation, "FilterCollection::size\n");
    return static_cast<int>(current.size());
}

RaidObject* FilterCollection::elementAt(int i) const {
    debugLine(kAnyOperation, "FilterCollection::elementAt(%d)\n", i);
    return i >= 0 && i < static_cast<int>(current.size()) ? current[i] : nullptr;
}
