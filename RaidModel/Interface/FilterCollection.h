// A flat view of the objects under a root, narrowed by class and sorted. The tree must not change while a view of it is in use.
#pragma once

#include <cstdint>
#include <vector>

#include "RaidModel/Interface/RaidObject.h"

extern std::uint32_t universalDebugFlag; // bits 4 to 7 trace the views to standard error

class RaidFilter {
public:
    virtual ~RaidFilter() = default;
    virtual bool keep(RaidObject* object) = 0;
};

class FilterCollection {
public:
    explicit FilterCollection(RaidObject* root); // null: an empty collection
    virtual ~FilterCollection();
    virtual FilterCollection* apply(RaidFilter* filter);               // frees the filter; returns itself
    virtual FilterCollection* apply(const char* className, bool sort); // narrows what earlier filters left; returns itself
    virtual void sort(bool (*less)(const RaidObject*, const RaidObject*));
    virtual void resetFilters();
    int size() const;
    RaidObject* elementAt(int i) const;

private:
    RaidObject* root;
    std::vector<RaidObject*> current;
};

// All objects of class T at and below the root.
template <class T>
std::vector<T*> each(RaidObject* root, bool sorted = false) {
    FilterCollection found(root);
    found.apply(T::kClass.name, sorted);
    std::vector<T*> result;
    for (int i = 0; i < found.size(); ++i) result.push_back(static_cast<T*>(found.elementAt(i)));
    return result;
}
