// The base classes of the object tree: `Serializable` answers by class name and writes itself, `RaidObject` adds address, children,
// lookups and the attributes that an object was read from.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <string_view>
#include <vector>

#include "storlib/util/Addr.h"
#include "storlib/util/ModelEnums.h"
#include "storlib/util/XmlAttributeList.h"

class Attributes;
class Reader;
class SASPhy;
class Writer;

// A class by name. `element` is its XML element, `base` the class (or second name) that it answers to as well.
struct ClassInfo {
    const char* name;
    const char* element;
    const ClassInfo* base;
    std::size_t nameLength = std::string_view(name).size(); // tells most names apart without a look at them
};

class Serializable {
public:
    static constexpr ClassInfo kClass{"Serializable", "Serializable", nullptr};
    virtual ~Serializable() = default;
    virtual const ClassInfo& classInfo() const { return kClass; }
    bool isInstanceOf(std::string_view className) const {
        const ClassInfo* info = &classInfo();
        while (info && className != std::string_view(info->name, info->nameLength)) info = info->base;
        return info;
    }
    virtual const char* typeName() const;
    virtual const char* serializedName() const;
    virtual void writeTo(Writer* writer) const;
    virtual void writeToXML(Writer* writer) const; // the short form of a user's saved configuration
    virtual bool isLive() const { return false; }  // whether it was built from a controller, not from a document
    virtual void describe(Attributes&) {}          // one line for each attribute; a class begins with the list of its base
};

// The fields of an object's address, as a mask.
enum AddressID : unsigned {
    idType = 1,
    idController = 2,
    idArray = 4,
    idLogicalDrive = 8,
    idChannel = 16,
    idDevice = 32,
    idChunk = 64,
    idItem = 128,
    idPhy = 256,
    idAll = 511,
};

// Number of living tree objects.
extern std::atomic<std::uint32_t> globalRaidObjectCounter;

// Children are owned by their parent, but only deleteChild and deleteAllChildren delete them: destroying an object does not.
class RaidObject : public Serializable {
public:
    static constexpr ClassInfo kClass{"RaidObject", "RaidObject", &Serializable::kClass};
    const ClassInfo& classInfo() const override { return kClass; }

    RaidObject();
    RaidObject(const RaidObject& other); // lists the children of the other object without owning them
    RaidObject& operator=(const RaidObject& other);
    ~RaidObject() override;
    bool operator==(const RaidObject& other) const;

    void writeTo(Writer* writer) const override;
    void writeToXML(Writer* writer) const override;
    virtual Addr addressInConfig() const { return getAddr(); } // by which a replay finds it

    virtual void sortChildren() {}
    virtual void addChild(RaidObject* child);
    virtual void addChild(RaidObject* child, std::uint32_t index);
    virtual void descendantAdded(RaidObject*) {}  // told to each ancestor, once for each new object
    virtual void childRemoved(RaidObject* child); // told to each ancestor before the child is deleted
    virtual void readFrom(Reader*) {}
    virtual void build(); // applies `attributes` to the fields

    void deleteChild(RaidObject* child);
    void deleteAllChildren();
    void attach(Serializable* attachment); // the object owns it
    Serializable* getAttachment() const { return attachment.get(); }

    void setParent(RaidObject* object) { parent = object; }
    RaidObject* getParent() const { return parent; }
    RaidObject* getRoot();
    std::vector<RaidObject*> getChildren() const { return children; }
    RaidObject* getChild(int i) const;
    int getChildCount() const { return static_cast<int>(children.size()); }
    bool hasAncestor(const RaidObject* object) const;

    RaidObject* getChild(const Addr& address, bool recursive) const;
    RaidObject* getChild(const Addr2& address, bool recursive) const;
    // A logical drive is looked for under the whole root, anything else at and below this object.
    RaidObject* getObject(const Addr& address);
    RaidObject* getObject(const Addr2& address);
    RaidObject* getObject(std::uint32_t adapter, std::uint32_t array, std::uint32_t logicalDrive, std::uint32_t channel,
                          std::uint32_t device);
    // Appends descendants, parents before their children; `unique` leaves out objects that are in the list already.
    void getChildren(std::vector<RaidObject*>& out, bool recursive, bool unique) const;
    void getChildren(std::vector<RaidObject*>& out, const char* className, bool recursive, bool unique) const;
    std::vector<SASPhy*> getSASPhys() const;
    // Files the object in a list, if it is of the list's class.
    template <class T>
    bool fileIn(std::vector<T*>& list) {
        if (!isInstanceOf(T::kClass.name)) return false;
        list.push_back(static_cast<T*>(this));
        return true;
    }

    Addr& getAddr() { return address; }
    const Addr& getAddr() const { return address; }
    Addr2& getAddr2() { return address; }
    const Addr2& getAddr2() const { return address; }
    EnumStorLibType getStorLibType() const { return address.getStorLibType(); }
    std::uint32_t getAdapterID() const { return address.getAdapterID(); }
    std::uint32_t getArrayID() const { return address.getArrayID(); }
    std::uint32_t getLogicalDriveID() const { return address.getLogicalDriveID(); }
    std::uint32_t getChannelID() const { return address.getChannelID(); }
    std::uint32_t getDeviceID() const { return address.getDeviceID(); }
    std::uint32_t getPhysicalDeviceID() const { return address.getDeviceID(); }
    std::uint64_t getChunkID() const { return address.getChunkID(); }
    std::uint32_t getItemID() const { return address.getItemID(); }
    std::uint32_t getSASPhyID() const { return address.getSASPhyID(); }

    void initBaseAttributes(unsigned ids = idAll); // these fields of the address, from `attributes`
    XmlAttributeList_C attributes;                 // stays after reading: tells "absent" from "default"

    // ---- Nothing in the system calls these ----

    int getNumChildren() const { return getChildCount(); }
    bool isAncestorOf(const RaidObject* object) const;

private:
    void writeAddress(Writer& writer, const Addr& own) const;
    void notify(RaidObject* added);

    std::vector<RaidObject*> children;
    RaidObject* parent = nullptr;
    std::unique_ptr<Serializable> attachment;
    Addr2 address;
};
