// Makes the snapshots of this family of controllers.
#include "RaidLib/QorLib.h"

#include "RaidModel/Implementation/Qor/QorSystem.h"
#include "storlib/util/StorDebug.h"

QorLib::QorLib() : StorLibPlugin(storLibQor) { StorDebugTracer trace(storLibQor, 0x8020, "QorLib::QorLib()"); }

QorLib::~QorLib() { StorDebugTracer trace(storLibQor, 0x8020, "QorLib::~QorLib()"); }

System* QorLib::newSystem() { return new QorSystem; }

QorAdapter* QorLib::getQorAdapter(std::uint32_t i) const {
    const auto* system = static_cast<const QorSystem*>(getSystem());
    return system ? system->getQorAdapter(i) : nullptr;
}

std::uint32_t QorLib::getNumQorAdapters() const {
    const auto* system = static_cast<const QorSystem*>(getSystem());
    return system ? system->getNumQorAdapters() : 0;
}
