// The objects of one class in a tree.
#pragma once

#include <vector>

#include "RaidModel/Interface/RaidObject.h"

// All of class T below the root, each parent's in the order of its children.
template <class T>
std::vector<T*> objectsBelow(const RaidObject* root) {
    std::vector<RaidObject*> found;
    root->getChildren(found, T::kClass.name, true, true);
    std::vector<T*> objects;
    for (RaidObject* object : found) objects.push_back(static_cast<T*>(object));
    return objects;
}
