// Links between the objects of the tree, lookups, and the attributes that every element carries.
#include "RaidModel/Interface/RaidObject.h"

#include <algorithm>

#include "RaidModel/Interface/Adapter.h"
#include "RaidModel/Interface/Attributes.h"
#include "RaidModel/Interface/LogicalDrive.h"
#include "RaidModel/Interface/SASPhy.h"
#include "storlib/util/StorDebug.h"
#include "storlib/util/StorTypes.h"
#include "storlib/util/Writer.h"

// Keeps a tree of objects linked, announced and searchable. Adding a child sets its parent and
// then tells the ancestors about it and everything below it; deleting works from the leaves up and
// tells the ancestors before the memory goes, so lists they keep can follow. Address lookups and
// class filters walk the same child lists. Writing and reading share one path: both run `describe`
// with an `Attributes` visitor, made from a writer in one case and from the stored `attributes` in
// the other. The counter rises in both constructors and falls in the destructor.
std::atomic<std::uint32_t> globalRaidObjectCounter{0};

const char* Serializable::typeName() const { return classInfo().name; }

const char* Serializable::serializedName() const { return classInfo().element; }

// The list serves reading too, so it takes an object that may change. A writer changes none.
static void write(const Serializable& object, Writer& writer, Form form) {
    Attributes visit(writer, form, object.isLive());
    const_cast<Serializable&>(object).describe(visit);
}

void Serializable::writeTo(Writer* writer) const { write(*this, *writer, Full); }

void Serializable::writeToXML(Writer* writer) const { write(*this, *writer, User); }

RaidObject::RaidObject() {
    StorDebugTracer t(getStorLibType(), 0x4020, "RaidObject::RaidObject()");
    ++globalRaidObjectCounter;
}

// The copy shares child pointers whose parent is still the other object, which is how `drop` knows
// not to delete them. Address, attributes and attachment are not copied.
RaidObject::RaidObject(const RaidObject& other) : Serializable(other), children(other.children), parent(other.parent) {
    StorDebugTracer t(getStorLibType(), 0x4020, "RaidObject::RaidObject(const RaidObject &)");
    ++globalRaidObjectCounter;
}

RaidObject& RaidObject::operator=(const RaidObject& other) {
    children = other.children;
    return *this;
}

RaidObject::~RaidObject() {
    StorDebugTracer t(getStorLibType(), 0x4020, "RaidObject::~RaidObject()");
    attachment.reset();
    --globalRaidObjectCounter;
}

bool RaidObject::operator==(const RaidObject& other) const { return address.IsEqual2(other.address); }

void RaidObject::addChild(RaidObject* child) { addChild(child, static_cast<std::uint32_t>(children.size())); }

void RaidObject::addChild(RaidObject* child, std::uint32_t index) {
    if (!child) return;
    if (children.empty()) children.reserve(4); // most objects that have children have a few
    // An index past the end appends: index 9 in a list of 3 inserts at 3.
    children.insert(children.begin() + std::min<std::size_t>(index, children.size()), child);
    child->parent = this;
    // Comes last, so that a handler finds the child listed and its parent set.
    notify(child);
}

// Parents are named before their children, and the nearest ancestor hears first.
void RaidObject::notify(RaidObject* added) {
    for (RaidObject* ancestor = this; ancestor; ancestor = ancestor->parent) ancestor->descendantAdded(added);
    // The recursion stays on `this`: objects inside the added subtree heard of their descendants
    // when those were added, so only the ancestors from here up are told. A slot that already
    // holds a phy gives slot first, then phy.
    for (std::size_t i = 0; i < added->children.size(); ++i) notify(added->children[i]);
}

// Only passes the news up; an override that keeps lists must call this one, or the ancestors above
// it hear nothing.
void RaidObject::childRemoved(RaidObject* child) {
    if (parent) parent->childRemoved(child);
}

namespace {

// A child whose parent is another object is only shown here, and lives on.
void drop(RaidObject& parent, RaidObject* child) {
    const bool own = child->getParent() == &parent;
    // The subtree goes first, while the child is still linked to its parent, so the removal of
    // each descendant climbs through it to the root.
    if (own) child->deleteAllChildren();
    parent.childRemoved(child);
    if (own) delete child;
}

} // namespace

void RaidObject::deleteChild(RaidObject* child) {
    StorDebugTracer t(getStorLibType(), 0x4020, "RaidObject::deleteChild (RaidObject* pChildIN)");
    const auto found = std::find(children.begin(), children.end(), child);
    if (found == children.end()) return;
    // Taken out of the list before `drop`, so no handler meets the dying child among the children.
    children.erase(found);
    drop(*this, child);
}

void RaidObject::deleteAllChildren() {
    StorDebugTracer t(getStorLibType(), 0x4020, "RaidObject::deleteAllChildren()");
    // The list is cleared only after the loop, so a `childRemoved` handler must not follow the
    // pointers in it meanwhile.
    for (RaidObject* child : children) drop(*this, child);
    children.clear();
}

void RaidObject::attach(Serializable* object) {
    // Resetting to the pointer already held would delete the object and keep its address, hence
    // the test. Null removes the attachment.
    if (object != attachment.get()) attachment.reset(object);
}

RaidObject* RaidObject::getRoot() {
    RaidObject* root = this;
    while (root->parent) root = root->parent;
    return root;
}

RaidObject* RaidObject::getChild(int i) const { return i >= 0 && i < getChildCount() ? children[i] : nullptr; }

bool RaidObject::isAncestorOf(const RaidObject* object) const { return object && object->hasAncestor(this); }

bool RaidObject::hasAncestor(const RaidObject* object) const { return parent && (parent == object || parent->hasAncestor(object)); }

namespace {

// An Addr leaves the library type open, an Addr2 names it.
bool matches(const RaidObject& object, const Addr& address) { return object.getAddr().IsEqual(address); }

bool matches(const RaidObject& object, const Addr2& address) { return object.getAddr2().IsEqual2(address); }

template <class Address>
RaidObject* findChild(const RaidObject& object, const Address& address, bool recursive) {
    // Direct children are all tried before any of them is descended into, so a match here wins
    // over one below an earlier sibling.
    for (int i = 0; i < object.getChildCount(); ++i)
        if (matches(*object.getChild(i), address)) return object.getChild(i);
    for (int i = 0; recursive && i < object.getChildCount(); ++i)
        if (RaidObject* found = findChild(*object.getChild(i), address, true)) return found;
    return nullptr;
}

template <class Address>
RaidObject* findBelow(RaidObject& object, const Address& address) {
    // Depth first and the object itself included: the first match in tree order wins, unlike in
    // `findChild`.
    if (matches(object, address)) return &object;
    for (int i = 0; i < object.getChildCount(); ++i)
        if (RaidObject* found = findBelow(*object.getChild(i), address)) return found;
    return nullptr;
}

template <class Address>
RaidObject* findObject(RaidObject& object, const Address& address) {
    if (address.getType() != addrLogical) return findBelow(object, address);
    std::vector<RaidObject*> drives;
    object.getRoot()->getChildren(drives, LogicalDrive::kClass.name, true, true);
    for (RaidObject* drive : drives) {
        // Drives are compared by the ID of their adapter and their own number, whatever else the
        // address says; a drive without an adapter never matches.
        const Adapter* adapter = static_cast<LogicalDrive*>(drive)->getAdapter();
        if (adapter && adapter->getAdapterID() == address.getAdapterID() && drive->getLogicalDriveID() == address.getLogicalDriveID())
            return drive;
    }
    return nullptr;
}

} // namespace

RaidObject* RaidObject::getChild(const Addr& wanted, bool recursive) const { return findChild(*this, wanted, recursive); }

RaidObject* RaidObject::getChild(const Addr2& wanted, bool recursive) const { return findChild(*this, wanted, recursive); }

RaidObject* RaidObject::getObject(const Addr& wanted) { return findObject(*this, wanted); }

RaidObject* RaidObject::getObject(const Addr2& wanted) { return findObject(*this, wanted); }

RaidObject* RaidObject::getObject(std::uint32_t adapter, std::uint32_t array, std::uint32_t logicalDrive, std::uint32_t channel,
                                  std::uint32_t device) {
    return getObject(Addr(adapter, array, logicalDrive, channel, device, kUnset64, kUnset, kUnset));
}

void RaidObject::getChildren(std::vector<RaidObject*>& out, bool recursive, bool unique) const {
    getChildren(out, nullptr, recursive, unique);
}

void RaidObject::getChildren(std::vector<RaidObject*>& out, const char* className, bool recursive, bool unique) const {
    for (RaidObject* child : children) {
        if ((!className || child->isInstanceOf(className)) && !(unique && std::find(out.begin(), out.end(), child) != out.end()))
            out.push_back(child);
        // Descends through children of every class, since the filter concerns only what is
        // appended. `unique` is always on below the first level, whatever the caller passed.
        if (recursive) child->getChildren(out, className, true, true);
    }
}

std::vector<SASPhy*> RaidObject::getSASPhys() const {
    std::vector<RaidObject*> found;
    getChildren(found, SASPhy::kClass.name, true, true);
    std::vector<SASPhy*> phys;
    for (RaidObject* phy : found) phys.push_back(static_cast<SASPhy*>(phy));
    return phys;
}

void RaidObject::writeTo(Writer* writer) const {
    writer->writeString("typeName", typeName());
    writer->writeString("attachmentType", attachment ? attachment->typeName() : "none");
    if (attachment) attachment->writeTo(writer);
    writeAddress(*writer, getAddr());
    Serializable::writeTo(writer);
}

void RaidObject::writeToXML(Writer* writer) const {
    writer->writeString("typeName", typeName());
    writeAddress(*writer, addressInConfig());
    Serializable::writeToXML(writer);
}

void RaidObject::writeAddress(Writer& writer, const Addr& own) const {
    // A type of 0 is not written; on reading, a missing attribute leaves the field as it was.
    if (getStorLibType()) writer.writeInt("storlibType", getStorLibType());
    writer.writeAddr(own);
}

void RaidObject::build() {
    initBaseAttributes();
    Attributes visit(attributes);
    describe(visit);
}

void RaidObject::initBaseAttributes(unsigned ids) {
    const char* value = nullptr;
    // True only if the mask asks for the field and the attribute is present; `value` then holds
    // its text. With idController | idDevice, which is 34, only controllerID and deviceID are
    // looked up, and an absent one leaves its field alone.
    const auto has = [&](AddressID id, std::string_view name) { return ids & id && (value = attributes.Find(name)); };
    if (has(idType, "storlibType")) address.setStorLibType(static_cast<EnumStorLibType>(parseNumber<std::uint32_t>(value, 10)));
    if (has(idController, "controllerID")) address.setAdapterID(parseNumber<std::uint32_t>(value, 10));
    if (has(idArray, "arrayID")) address.setArrayID(parseNumber<std::uint32_t>(value, 10));
    if (has(idLogicalDrive, "logicalDriveID")) address.setLogicalDriveID(parseNumber<std::uint32_t>(value, 10));
    if (has(idChannel, "channelID")) address.setChannelID(parseNumber<std::uint32_t>(value, 10));
    if (has(idDevice, "deviceID")) address.setDeviceID(parseNumber<std::uint32_t>(value, 10));
    if (has(idChunk, "chunkID")) address.setChunkID(parseNumber<std::uint64_t>(value, 10));
    if (has(idItem, "itemID")) address.setItemID(parseNumber<std::uint32_t>(value, 10));
    if (has(idPhy, "phyID")) address.setSASPhyID(parseNumber<std::uint32_t>(value, 10));
}
