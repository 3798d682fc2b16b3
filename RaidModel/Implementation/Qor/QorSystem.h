// The root of a snapshot of the controllers that are present.
#pragma once

#include <cstdint>
#include <vector>

#include "RaidModel/Interface/System.h"

class QorAdapter;
struct _tagRIR_ADAPTER_ENUM_INFO;

class QorSystem : public System {
public:
    static constexpr ClassInfo kClass{"QorSystem", "System", &System::kClass};
    const ClassInfo& classInfo() const override { return kClass; }

    QorSystem();
    ~QorSystem() override;

    // Controllers are added behind those that are there.
    using System::buildChildren;
    void buildChildren(const System* open, Ret& result) override;
    void buildChildrenForSingleAdapter(const System* open, std::uint32_t adapter, Ret& result) override;
    std::uint32_t getControllerCount(Ret& result) override;
    void disableDebugLogging(Ret& result) override;
    void descendantAdded(RaidObject* object) override;
    void childRemoved(RaidObject* child) override;

    QorAdapter* getQorAdapter(std::uint32_t i) const { return nth(qorAdapters, i); }
    std::uint32_t getNumQorAdapters() const { return static_cast<std::uint32_t>(qorAdapters.size()); }

    // Replays a saved configuration on the controllers that are present. `live` is this system.
    Ret compareConfig(System& saved, System& live, const char* logFile, EnumForceOption force, bool slotIDFlag);
    // Writes the local time: 24 characters and two blanks. The buffer holds 27 bytes.
    static char* getTime(char* buffer);

private:
    void addController(const System* open, std::uint32_t adapter, const _tagRIR_ADAPTER_ENUM_INFO& record, Ret& result);

    std::vector<QorAdapter*> qorAdapters; // in the order in which they came
};
