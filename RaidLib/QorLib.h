// The library object for this family of controllers.
#pragma once

#include <cstdint>
#include <memory>

#include "RaidLib/StorLibPlugin.h"

class QorAdapter;

class QorLib : public StorLibPlugin {
public:
    QorLib();
    ~QorLib() override;

    System* newSystem() override;
    // The controllers of the current snapshot, in the order in which they came.
    QorAdapter* getQorAdapter(std::uint32_t i) const;
    std::uint32_t getNumQorAdapters() const;
};

namespace qorSDK {

class StorLibSDK {
public:
    QorLib* getLibHandle() const { return library.get(); }

private:
    const std::unique_ptr<QorLib> library = std::make_unique<QorLib>();
};

} // namespace qorSDK
