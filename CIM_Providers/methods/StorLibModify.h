// Plans a change of a logical drive: another RAID level, more drives or more space, a mirror added or taken away. One object serves
// one request, under the storage library's guard. What is refused ends with a thrown result code.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "CIM_Providers/methods/CurrentController.h"
#include "CIM_Providers/values/CIMTypes.h"
#include "storlib/layout/Change.h"
#include "storlib/util/LogicalDriveSpec.h"

class Adapter;
class LogicalDrive;

class StorLibModify {
public:
    // The drive keeps its members; the extents name those that join them. 0 bytes: no size is given.
    void loadArguments(std::uint32_t controller, std::uint32_t drive, std::uint64_t bytes, const std::string& level,
                       const std::vector<qor::cim::fwf::CIMInstance>& extents);
    void executeModify();

private:
    void checkSource();
    bool anyMorphingComponents() const;
    void checkChange() const;
    LogicalDriveSpec buildSpec() const;
    std::uint32_t megabytes(std::uint64_t blocks) const;
    [[noreturn]] void refuseSize() const;

    std::optional<CurrentController> m_current;
    Adapter* m_adapter = nullptr;
    LogicalDrive* m_drive = nullptr;
    layout::Limits m_limits;
    layout::Source m_source;
    layout::Request m_target;
    EnumPriorityLevel m_priority = priorityHigh;
};
