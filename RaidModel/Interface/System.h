// The root of one snapshot of the storage tree, with its controllers in the order of their library types.
#pragma once

#include <cstdint>
#include <vector>

#include "RaidModel/Interface/RaidObject.h"
#include "storlib/util/Locks.h"
#include "storlib/util/Ret.h"

class Adapter;
class SimpleXmlParser;

class System : public RaidObject {
public:
    static constexpr ClassInfo kClass{"System", "System", &RaidObject::kClass};
    const ClassInfo& classInfo() const override { return kClass; }

    explicit System(EnumStorLibType type);
    System(const System&) = delete;
    ~System() override;
    bool operator==(const System&) const { return false; }

    void addChild(RaidObject* child) override;
    void addChild(RaidObject* child, std::uint32_t index) override;
    void descendantAdded(RaidObject* object) override;
    void childRemoved(RaidObject* child) override;

    // From the controllers that are present. What the other snapshot has open is not opened again; null: there is none.
    virtual void buildChildren(const System* open, Ret& result) = 0;
    virtual void disableDebugLogging(Ret& result);
    virtual void buildChildrenForSingleAdapter(const System* open, std::uint32_t adapter, Ret& result);
    virtual void buildChildren(SimpleXmlParser& parser); // from a configuration document
    virtual void replicateSystem(System* other);
    virtual std::uint32_t getControllerCount(Ret& result) = 0;

    Adapter* getAdapter(std::uint32_t i) const;
    std::uint32_t getNumAdapters() const { return static_cast<std::uint32_t>(controllers.size()); }
    std::vector<Adapter*> getAdapters() const { return controllers; }
    EnumStorLibType getLibraryType() const { return libraryType; }
    void setProxy(System* system) { proxy = system; } // receives the children that are added to this root

    osThreadLocker lock;              // recursive; guards the growth of the tree and the reference count
    std::uint32_t referenceCount = 0; // handles that hold this root

    // ---- Nothing in the system calls this ----

    void DeleteAdapters(EnumStorLibType type);

private:
    std::vector<Adapter*> controllers;
    System* proxy = nullptr;
    EnumStorLibType libraryType;
};
