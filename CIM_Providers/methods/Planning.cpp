// Controllers, drives and refusals of the layout, as both planners see them.
#include "CIM_Providers/methods/Planning.h"

#include <algorithm>

#include "CIM_Providers/cache/CallLibrary.h"
#include "RaidModel/Implementation/Qor/QorLayout.h"
#include "RaidModel/Interface/Adapter.h"
#include "RaidModel/Interface/HardDrive.h"
#include "RaidModel/Interface/LogicalDrive.h"
#include "storlib/util/Blocks.h"

using qor::cim::fwf::CIMInstance;

Adapter& plannedController(std::uint32_t controller) {
    Adapter* adapter = QorRIRInterface::getInstance().getAdapter(controller);
    if (!adapter) refuse(FSAIF_FAIL, "Failed To Obtain Adapter object's reference");
    return *adapter;
}

std::vector<_pdiskIdf> drivesOf(const std::vector<CIMInstance>& extents, const CurrentController& current) {
    std::vector<_pdiskIdf> drives;
    for (const CIMInstance& extent : extents) {
        const auto* id = extent.getPropertyByName("DeviceID");
        const auto disk = _pdiskIdf::parseStart(id ? id->text() : "");
        if (!disk) refuse(FSAIF_FAIL, "Could Not Obtain DeviceID of Chunk");
        current.needSame(*disk);
        if (std::ranges::find(drives, *disk) == drives.end()) drives.push_back(*disk);
    }
    return drives;
}

std::vector<std::optional<layout::Drive>> candidates(const std::vector<_pdiskIdf>& drives, const LogicalDrive* source) {
    std::vector<std::optional<layout::Drive>> result;
    for (const _pdiskIdf& disk : drives) {
        HardDrive* drive = objectAt<HardDrive>(disk);
        result.push_back(drive ? std::optional(driveOf(*drive, source)) : std::nullopt);
    }
    return result;
}

std::uint64_t blocksOf(std::uint64_t bytes, std::uint32_t blockSize) {
    if (bytes && bytes < megabyte) refuse(FSAIF_FAIL, "LD too small");
    return megabytesToBlocks(bytes / megabyte, blockSize);
}

void refuseLayout(int code, const layout::Plan& plan) {
    switch (code) {
        case layout::kWrongDriveCount:
            refuse(FSAIF_FAIL, "Invalid Num Of Disks");
        case layout::kNoSpace:
            refuse(FSAIF_FAIL, "NOT ENOUGH SPACE");
        case layout::kTooSmall:
            refuse(FSAIF_FAIL, "LD too small");
        case layout::kUnusableDrive:
            if (plan.reason == layout::Reason::JbodLevel) refuse(FSAIF_FAIL, "One or more of the selected disks is a JBOD");
            if (plan.reason == layout::Reason::SeveralJbods)
                refuse(FSAIF_FAIL, "Only one JBOD at a time may be converted to a simple volume");
            if (plan.reason == layout::Reason::Unusable) refuse(FSAIF_FAIL, "initHDFreeSpace returned INVALID DISK");
            refuse(FSAIF_FAIL, "Invalid Disk");
        case layout::kCycleTooLarge:
            refuse(FSAIF_FAIL, "The maximum stripe size allowed for the selected configuration is %uk.", plan.largestStripe);
        case layout::kMixedInterfaces:
            refuse(FSAIF_FAIL, "Mixed Technology Disks");
        case layout::kTooLarge:
            refuse(FSAIF_FAIL, "TOO LARGE");
        case layout::kDriveFull:
            refuse(FSAIF_FAIL, "Too Many Chunks");
        default: // block sizes that the controller cannot combine
            throw FSAIF_FAIL;
    }
}
