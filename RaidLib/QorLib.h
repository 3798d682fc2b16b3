// The library object for this family of controllers.
#pragma once

#include <cstdint>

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
    StorLibSDK() : library(new QorLib) {}
    ~StorLibSDK() { delete library; }
    StorLibSDK(const StorLibSDK&) = delete;
    StorLibSDK& operator=(const StorLibSDK&) = delete;
    QorLib* getLibHandle() const { return library; }

private:
    QorLib* library;
};

} // namespace qorSDK
