// Logical drives as disks of the host: what it must know before and after they change.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "storlib/os/faos.h"

struct FSAAPI_CONTEXT;

// A number above the controller's limit is no logical drive of the host: empty file name, nothing done.
std::string faos_ContainerSpecialFile(FSAAPI_CONTEXT& c, std::uint32_t container, // "/dev/sdb"
                                      const std::vector<HostDisk>& disks = faux_HostDisks());
void faos_ReReadPartitionTable(FSAAPI_CONTEXT& c, std::uint32_t container);

struct FAOS_CTR_REMOVE_BASE {
    std::uint32_t container = 0;
    bool force = false;
    FAUX_DISK disk; // as the driver knew it before: of a drive that is gone it may tell any place
};
// The host lets go of a logical drive before it is deleted: RIR_STS_UX_DISK_OPEN when it is open there. Complete it with `failed` when the
// command was refused; the drive then stays with the host.
std::unique_ptr<FAOS_CTR_REMOVE_BASE> RirPrepareCtrForRemoval(FSAAPI_CONTEXT& c, std::uint32_t container, bool force);
void RirCtrRemovalComplete(FSAAPI_CONTEXT& c, bool failed, std::unique_ptr<FAOS_CTR_REMOVE_BASE> record);
// After a change the host looks at the drive again; there is nothing to prepare for one.
void RirCtrChangeComplete(FSAAPI_CONTEXT& c, std::uint32_t container);
// For a logical drive that was made or moved. That the host does not see it yet is no failure of that.
void RirExposeCtrToOs(FSAAPI_CONTEXT& c, std::uint32_t container);

enum FAOS_SNAPSHOT_TYPE : std::uint32_t { splitPrimary = 2, splitSecondary = 3, copyOnWrite = 4, copyOnWriteSecond = 5 };
void faos_TakeContainerSnapshot(FSAAPI_CONTEXT& c, FAOS_SNAPSHOT_TYPE type, const std::array<std::uint32_t, 4>& cow, std::uint32_t source,
                                std::uint32_t destination);

// ---- Nothing in the system calls this ----

bool RirCtrIsSystemBootDevice(FSAAPI_CONTEXT& c, std::uint32_t container);
