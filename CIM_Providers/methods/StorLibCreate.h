// Plans a new logical drive, RAID volume or JBOD from what a client asks for, and has the storage library create it. One object
// serves one request, under the storage library's guard.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "CIM_Providers/methods/CurrentController.h"
#include "CIM_Providers/os/Wyx.h"
#include "CIM_Providers/values/CIMTypes.h"
#include "CIM_Providers/values/Names.h"
#include "storlib/layout/Layout.h"
#include "storlib/util/LogicalDriveSpec.h"

class Adapter;
class LogicalDrive;

class StorLibCreate {
public:
    // The level is a name as in "RAID 5", or "JBOD". Extents name their drives by DeviceID; logical drives are the members of a RAID
    // volume. 0: executeCreate can go on; 4: no such level here; else refused.
    std::uint32_t loadArguments(std::uint64_t bytes, const std::string& name, std::uint32_t controller, const std::string& level,
                                const std::vector<qor::cim::fwf::CIMInstance>& extents, const std::vector<std::uint32_t>& logicalDrives);
    std::uint32_t executeCreate(); // 0 or 3

    // In bytes; 0 when there is no such hard drive.
    static std::uint32_t getBlockSize(std::uint16_t controller, std::uint32_t channel, std::uint32_t device);

private:
    void loadArgumentsLD(const std::string& level);
    void searchRaidVolumeLogicalDrives();
    void executeJBOD();
    void executeLD();
    void buildRaidVolumeSpec();
    void buildLogicalDriveSpec();
    void run(layout::Step& step); // refuses with the line for its error
    void setSpannedArrays();
    void configEnclRedundancy();
    void findChunkSpace();
    void setCacheMode();
    void setInitMethod();
    std::string buildLogicalDriveName() const;

    std::optional<CurrentController> m_current;
    Adapter* m_adapter = nullptr;
    std::uint64_t m_bytes = 0;
    std::string m_name;
    std::vector<ChunkSpec> m_drives;            // channel and device of each member; empty: a RAID volume
    std::vector<std::uint32_t> m_logicalDrives; // of a RAID volume
    std::size_t m_members = 0;
    bool m_jbod = false;
    layout::Limits m_limits;
    layout::Policy m_policy;
    layout::Request m_request;
    layout::Plan m_plan;
    LogicalDriveSpec m_spec;
};

// What both planners share.

// Runs one of their operations, which ends with a thrown code when it is refused.
template <class Operation>
std::uint32_t planned(Operation operation) {
    try {
        operation();
        return FSAIF_SUCCESS;
    } catch (_FSAIF_Return code) {
        return code;
    }
}
// A further line for a step that is refused.
template <class Step>
void withLine(const char* line, Step step) {
    try {
        step();
    } catch (_FSAIF_Return) {
        WyxLogMsg(2, "%s", line);
        throw;
    }
}

Adapter& plannedController(std::uint32_t controller); // 3 when there is none
bool isMorphing(const LogicalDrive& drive);
// Each once. Throws when one is not the drive that the client knows.
std::vector<ChunkSpec> drivesOf(const std::vector<qor::cim::fwf::CIMInstance>& extents, const CurrentController& current);
// As candidates for the layout; the segments of `source` count as free.
std::vector<std::optional<layout::Drive>> candidates(const Adapter& adapter, const std::vector<ChunkSpec>& drives,
                                                     const LogicalDrive* source = nullptr);
[[noreturn]] void refuseLayout(int code, const layout::Plan& plan); // with the line for this layout error
