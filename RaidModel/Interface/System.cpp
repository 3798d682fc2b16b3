// The root's list of controllers, and its part of a configuration document.
#include "RaidModel/Interface/System.h"

#include <algorithm>

#include "RaidModel/Interface/Adapter.h"
#include "storlib/util/SimpleXmlParser.h"
#include "storlib/util/StorDebug.h"
#include "storlib/util/StorTypes.h"

// Keeps a sorted list of controllers beside the general child list of the tree. Additions are made
// under the root's lock and go to the proxy if one is set; the list itself is updated through
// descendantAdded() and childRemoved(). A document fills the tree through the same addChild(), so
// both ways of building end in the same order.
System::System(EnumStorLibType type) : libraryType(type) { StorDebugTracer t(getStorLibType(), 0x4020, "System::System()"); }

System::~System() {
    StorDebugTracer t(getStorLibType(), 0x4020, "System::~System()");
    // Members are destroyed before the base class, so the children go now, while the list and the
    // lock still exist.
    deleteAllChildren();
}

void System::addChild(RaidObject* child) {
    osThreadLockerGrabber grabber(&lock);
    proxy ? proxy->addChild(child) : RaidObject::addChild(child);
}

void System::addChild(RaidObject* child, std::uint32_t index) {
    osThreadLockerGrabber grabber(&lock);
    proxy ? proxy->addChild(child, index) : RaidObject::addChild(child, index);
}

void System::descendantAdded(RaidObject* object) {
    if (!object->isInstanceOf(Adapter::kClass.name)) return;
    const auto place = [](const RaidObject* one) { return std::pair(one->getStorLibType(), one->getAdapterID()); };
    // Finds the first controller that sorts after the new one, by library type and then adapter
    // ID; equals keep their order of arrival. Between IDs 0 and 2 of one type, ID 1 lands before
    // 2.
    const auto behind = std::find_if(controllers.begin(), controllers.end(), [&](const Adapter* o) { return place(o) > place(object); });
    controllers.insert(behind, static_cast<Adapter*>(object));
}

void System::childRemoved(RaidObject* child) {
    // Compares pointers only, so a child that is not a controller changes nothing.
    std::erase(controllers, child);
    RaidObject::childRemoved(child);
}

void System::disableDebugLogging(Ret& result) { result.setReturn(retNotSupported); }

void System::buildChildrenForSingleAdapter(const System*, std::uint32_t, Ret&) {}

void System::replicateSystem(System*) {}

// Pure in the class yet defined here: a subclass must override it but may call this body.
std::uint32_t System::getControllerCount(Ret& result) {
    result.setReturn(retNotSupported);
    return 0;
}

void System::buildChildren(SimpleXmlParser& parser) {
    while (parser.parseNext()) {
        if (parser.tagIs(serializedName())) {
            // The root's end tag stops the reading, so whatever follows it is left to the caller.
            if (parser.foundEndTag()) return;
            attributes.Append(parser.getName(), parser.getValue());
        } else if (parser.tagIs(Adapter::kClass.element) && parser.foundStartTag()) {
            addChild(new Adapter(parser));
        }
    }
}

Adapter* System::getAdapter(std::uint32_t i) const { return nth(controllers, i); }

void System::DeleteAdapters(EnumStorLibType type) {
    StorDebugTracer t(getStorLibType(), 0x4020, "System::DeleteAdapters()"); // its lock is taken before the root's
    osThreadLockerGrabber grabber(&lock);
    const auto next = [&] {
        return std::find_if(controllers.begin(), controllers.end(), [&](const Adapter* a) { return a->getStorLibType() == type; });
    };
    // Searches from the start each time, because the erase invalidates the iterator. The entry
    // leaves the list before the adapter is deleted, so the list does not hold a dead pointer.
    for (auto found = next(); found != controllers.end(); found = next()) {
        Adapter* adapter = *found;
        controllers.erase(found);
        deleteChild(adapter);
    }
}
