// Everything that lies on the drives, in the order of their blocks and with the free space in between.
#pragma once

#include <cstdint>
#include <memory>
#include <ranges>
#include <vector>

#include "Command/Qor/common/physical/partitiontable.h"
#include "Command/Qor/common/rir_types.h"
#include "storlib/os/rir_base.h"

struct FSAAPI_CONTEXT;

inline constexpr std::uint32_t dataStart = 128; // the first data block of every slice

// Where an entry of the sorted list comes from.
enum PartitionKind : std::uint32_t {
    kindMEM = 1, // in the controller's partition table only
    kindDSK = 2, // on the drive only
    kindBTH = 3, // in both
    kindVIR = 4, // on another logical drive
    kindSPC = 5, // free space
    kindSUS = 6, // no entry has it, but the dump has a name for it
    kindDED = 7, // on a drive whose own table cannot be read
    kindDSP = 8, // free space on such a drive
};

// The sorted list at one moment, never changed once it is made. Keep the pointer while walking.
struct RIR_PARTITION_CACHE {
    std::vector<RIR_PARTITION_CACHE_ELEMENT> elements;
    std::vector<RIR_PARTITION_CACHE_ELEMENT> unlisted; // on drives whose space is not for logical drives, as a spare's
    std::vector<tag_RIR_CONTAINER> uids;               // of the configured logical drives that the elements name
    std::uint32_t controllerSerial = 0;

    // Entries of this controller: those in its table, whatever serial number it has written into them, and others with the one it goes by.
    auto own() const {
        return elements | std::views::filter([this](const auto& e) {
                   return e.kind == kindMEM || e.kind == kindBTH || e.kind == kindVIR || e.partition.serial[0] == controllerSerial;
               });
    }
    // Entries on one physical device. The number of a logical drive stands in the same field and may equal a device's handle.
    auto onDrive(std::uint32_t deviceHandle) const {
        return elements | std::views::filter([deviceHandle](const auto& e) {
                   return e.partition.drive == deviceHandle && !liesOnLogicalDrive(e.partition);
               });
    }
    // Entries whose primary or secondary logical drive has this number.
    auto of(std::uint32_t number) const {
        return elements | std::views::filter([number](const auto& e) {
                   return (e.partition.primaryType != 0 && e.partition.primaryNumber == number) ||
                          (e.partition.secondaryType != 0 && e.partition.secondaryNumber == number);
               });
    }
};

// The present list, made anew when the configuration changed.
std::shared_ptr<const RIR_PARTITION_CACHE> CT_UpdateCache(FSAAPI_CONTEXT& c);
RIR_PARTITION_CACHE CT_GetSortedPartitionList(FSAAPI_CONTEXT& c); // made anew, without UIDs

// The UID that the present list has for a logical drive; 0 without a list or an entry. Sends nothing.
std::uint32_t CT_CachedUid(FSAAPI_CONTEXT& c, std::uint32_t number);
// The UID of a logical drive, from the firmware or else from its partitions; 0 when neither knows it.
std::uint32_t CTGetUid(FSAAPI_CONTEXT& c, std::uint32_t number);

// Ids of logical drives.
tag_RIR_CONTAINER CT_GetStandardID(FSAAPI_CONTEXT& c, std::uint32_t number);
inline std::uint32_t CT_GetInternalID(const tag_RIR_CONTAINER& id) { return id.number; }
// The id of a logical drive that an event or a task names. The UID is 0 when the controller does not tell it: the drive may be gone, and
// no event is lost for that.
tag_RIR_CONTAINER AIF_ContainerId(FSAAPI_CONTEXT& c, std::uint32_t number);

// False for an entry of a drive that is not attached here.
inline bool LOCAL_ATTACHED(const RIR_PARTITION_CACHE_ELEMENT& element) { return element.partition.drive != 0xFFFFFFFF; }

// ---- Nothing in the system calls this ----

inline std::uint32_t CT_GetInternalUID(const tag_RIR_CONTAINER& id) { return id.uid; }
