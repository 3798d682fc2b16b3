// Plans a new logical drive, RAID volume or JBOD from what a client asks for, and has the storage library create it. One object
// serves one request, under the storage library's guard. What is refused ends with a thrown result code.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "CIM_Providers/methods/CurrentController.h"
#include "CIM_Providers/values/CIMTypes.h"
#include "CIM_Providers/values/Names.h"
#include "storlib/layout/Layout.h"
#include "storlib/util/LogicalDriveSpec.h"

class Adapter;

class StorLibCreate {
public:
    // The level is a name as in "RAID 5", or "JBOD". Extents name their drives by DeviceID; logical drives are the members of a RAID
    // volume.
    void loadArguments(std::uint64_t bytes, const std::string& name, std::uint32_t controller, const std::string& level,
                       const std::vector<qor::cim::fwf::CIMInstance>& extents, const std::vector<std::uint32_t>& logicalDrives);
    void executeCreate();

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
    std::vector<_pdiskIdf> m_drives;            // empty: a RAID volume
    std::vector<std::uint32_t> m_logicalDrives; // of a RAID volume
    std::size_t m_members = 0;
    bool m_jbod = false;
    layout::Limits m_limits;
    layout::Policy m_policy;
    layout::Request m_request;
    layout::Plan m_plan;
    LogicalDriveSpec m_spec;
};
