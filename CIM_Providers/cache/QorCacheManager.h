// The instance cache: one view instance for each controller, drive, pool, job and so on, which the CIM classes read.
#pragma once

#include <map>
#include <memory>
#include <shared_mutex>
#include <string>
#include <vector>

#include "CIM_Providers/values/CIMTypes.h"
#include "CIM_Providers/values/Names.h"

// A view instance has no path. Each of its properties begins with the prefix of the CIM class that it belongs to: "CSName",
// "DDDeviceID". Stored instances never change; a changed one takes their place.
class QorCacheManager {
public:
    using CIMInstance = qor::cim::fwf::CIMInstance;
    using CIMProperty = qor::cim::fwf::CIMProperty;
    using Instances = std::vector<std::shared_ptr<const CIMInstance>>;

    // true: the repository that clients read. false, or true on a thread that builds: the other one.
    static QorCacheManager& getInstance(bool current);
    static QorCacheManager& published(); // the one that clients read, on any thread

    // All of one type, in the order in which they were added.
    Instances instances(_eQORObjectType type) const;

    // Copies instances out. Without a prefix they are whole, and every key must equal the property of its name; with a prefix
    // they have the properties that begin with it, named without it, and keys are named so too.
    // They are appended; only all instances, whole, replace what `out` held. 0: done; 1: nothing matched the keys; 3: nothing of this type.
    int getRepositoryObject(_eQORObjectType type, const std::string& prefix, const std::vector<CIMProperty>& keys,
                            std::vector<CIMInstance>& out) const;

    int addObjInstance(_eQORObjectType type, const CIMInstance& instance); // 2: its keys are there already
    // The first that matches; without keys the whole type. 1: none matched; 3: nothing of this type.
    int deleteObjectInstance(_eQORObjectType type, const std::vector<CIMProperty>& keys);
    // In every instance that matches. 1: none did, or one lacks a property; 3: nothing of this type.
    int modifyObjectInstance(_eQORObjectType type, const std::vector<CIMProperty>& keys, const std::vector<CIMProperty>& newValues);
    int swapObjectInstance(_eQORObjectType type, std::vector<CIMInstance>& instances); // gives back what was there
    int flushCache();

    static void copyNewCachetoOldCache(); // the other repository becomes a copy of the one that clients read

private:
    friend class CacheBuild;
    QorCacheManager() = default;

    mutable std::shared_mutex m_lock;
    std::map<_eQORObjectType, Instances> m_repository;
};

// A rebuild, under the storage library's guard. It starts from what clients read now and reaches them whole or not at all.
class CacheBuild {
public:
    CacheBuild();
    ~CacheBuild();
    CacheBuild(const CacheBuild&) = delete;
    CacheBuild& operator=(const CacheBuild&) = delete;

    void publish(); // clients read the new build from here on; the other repository keeps the one that it replaced
};
