// The last configuration that the monitor saw, in a file: after a restart it tells what changed meanwhile.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "RaidLib/RefSystem.h"
#include "storlib/util/Addr.h"
#include "storlib/util/StorTypes.h"

// A background task as the file keeps it.
struct NRMProgress {
    std::uint32_t taskID = kUnset, taskType = kUnset, taskState = kUnset, percentageComplete = kUnset;
    Addr address;
    std::string adapterSerial;
    std::uint32_t LDUniqueID = 0;
};
using NRMProgressCollection = std::vector<NRMProgress>;

class NRMConfigBuilder {
public:
    explicit NRMConfigBuilder(std::string path) : m_path(std::move(path)) {}

    bool writeXML(const System* live, const NRMProgressCollection& progress) const; // the whole new file, or the old one stays
    bool readXML(); // false: missing or malformed; the stored tree is then an empty system
    void forget() { m_system.Release(), m_progress.clear(); }

    System* getSystem() const { return m_system.GetSystem(); } // null before readXML and after forget
    const NRMProgressCollection& getProgress() const { return m_progress; }

private:
    std::string m_path;
    RefSystem m_system;
    NRMProgressCollection m_progress;
};
