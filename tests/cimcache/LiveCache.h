// The instance cache over a simulated controller, without monitor and threads. A view can be read as text, one property a line.
#pragma once

#include <memory>
#include <mutex>
#include <sstream>
#include <string>

#include "CIM_Providers/cache/QorCacheManager.h"
#include "CIM_Providers/cache/QorRIRInterface.h"
#include "tests/live/LiveController.h"

// Fills the process-wide cache from a simulated controller and reads it back as text. The
// constructor attaches the library to the QorRIRInterface singleton, so tests start with views in
// place; to see later changes of the controller they initialize the interface again. The
// destructor detaches the library and empties the cache, since both singletons outlive the
// fixture.
class LiveCache : public LiveController {
protected:
    using CIMInstance = qor::cim::fwf::CIMInstance;
    using CIMProperty = qor::cim::fwf::CIMProperty;

    explicit LiveCache(const std::string& preset = "modern") : LiveController(preset) {
        // The deleter does nothing because the fixture keeps ownership of `library`; the interface
        // must let go of the pointer before the fixture is gone.
        interface.attach(std::shared_ptr<StorLibPlugin>(&library, [](auto*) {}));
        interface.refreshSmartProperties();
        forget();
    }
    ~LiveCache() override {
        interface.attach(nullptr);
        QorCacheManager::getInstance(true).flushCache();
    }

    static QorCacheManager::Instances views(_eQORObjectType type) { return QorCacheManager::getInstance(true).instances(type); }

    // A disk of the host that is this logical drive.
    void addDisk(const std::string& name, std::uint32_t number) const {
        // The host number fills the top 8 bits and the drive number the rest: host 2 and drive 1
        // give 0x02000001.
        const std::uint32_t words[] = {UtilGetContextFromHandle(controller().getAdapterHandle())->channel.scsiHost << 24 | number, 1, 0};
        // The length is given because the words contain zero bytes, at which a plain C string
        // would end.
        write("/dev/" + name, "UVOD" + std::string(reinterpret_cast<const char*>(words), sizeof words));
    }

    // "0", "{1,2}" for an array.
    static std::string valueOf(const CIMProperty& property) {
        std::ostringstream text;
        std::visit(
            [&]<class Held>(const Held& held) {
                if constexpr (requires { held.values.size() + sizeof(held.values.front()); }) {
                    const bool array = property.getType() % 2 == 1;
                    if (array) text << "{";
                    for (std::size_t i = 0; i < held.values.size(); ++i) {
                        if (i > 0) text << ",";
                        // The unary plus widens 8-bit integers, so 65 prints as "65" and not as
                        // "A"; strings have no such operator and take the next branch.
                        if constexpr (requires { text << +held.values[i]; })
                            text << +held.values[i];
                        else if constexpr (requires { text << held.values[i]; })
                            text << held.values[i];
                    }
                    if (array) text << "}";
                }
            },
            property.value());
        return text.str();
    }
    // "name:type = value"; "*" after the type marks a key of the view, "**" one of the object.
    static std::string dump(const CIMInstance& view) {
        std::ostringstream text;
        for (const CIMProperty& p : view.properties())
            text << p.name() << ":" << p.getType() << (p.isKey ? "**" : p.isClassKey ? "*" : "") << " = " << valueOf(p) << "\n";
        return text.str();
    }
    static std::string get(const CIMInstance& view, const std::string& name) {
        const CIMProperty* property = view.getPropertyByName(name);
        return property ? valueOf(*property) : "absent";
    }

    QorRIRInterface& interface = QorRIRInterface::getInstance();
};
