// Making one logical drive of others.
#include <algorithm>
#include <cstring>
#include <vector>

#include "Command/Qor/common/link/commands.h"
#include "Command/Qor/common/link/entry.h"
#include "Command/Qor/common/logical/container.h"
#include "Command/Qor/common/logical/create.h"
#include "Command/Qor/common/logical/expose.h"
#include "Command/Qor/common/physical/checks.h"
#include "Command/Qor/common/physical/partitions.h"
#include "Command/Qor/common/physical/partitiontable.h"
#include "storlib/util/Blocks.h"

namespace {

// Builds a stripe or volume set on top of existing logical drives. RirCreateSecondaryContainer
// checks the sources and hands them to FinishCreateSecondaryContainer, which picks a number for
// the set, moves the sources to hidden numbers, sends the creation command and then clears, names
// and exposes the result. The list of numbers that moveAside fills is shared by both outcomes: it
// names the members in the command, and after a failure it tells moveBack what to undo. The checks
// therefore have to come before the first move.
void CT_GenerateSecondary(FSAAPI_CONTEXT& c, std::uint32_t number, std::uint32_t type, std::span<const std::uint32_t> members,
                          std::uint32_t stripeSize) {
    constexpr CtRow ctStripeSet{CT_CREATE_STRIPE_SET, {CT_RES_STRIPE_MADE}, RIR_STS_CREATE_SECONDARY_FAILED, {}, changesConfig};
    constexpr CtRow ctVolumeSet{CT_CREATE_VOLUME_SET, {CT_RES_VOLUME_MADE}, RIR_STS_CREATE_SECONDARY_FAILED, {}, changesConfig};
    // The stripe size counts in small blocks, whatever the drives have.
    std::vector<std::uint32_t> record{std::uint32_t(members.size()), stripeSize / smallBlock};
    // The command takes one flat list: member count, stripe size, then the member numbers. Members
    // 70 and 71 give {2, stripeSize / smallBlock, 70, 71}.
    record.insert(record.end(), members.begin(), members.end());
    const auto send = [&] { run(c, type == RIR_TYPE_STRIPE ? ctStripeSet : ctVolumeSet, {number}, listBytes(record)); };
    // Whatever status the command failed with, the caller gets this one.
    if (attempt(send) != RIR_STS_SUCCESS) throw RIR_STS_CREATE_SECONDARY_FAILED;
}

// Moves the drives to numbers where the host does not see them, and adds those that they have then to `numbers`.
void moveAside(FSAAPI_CONTEXT& c, std::span<const tag_RIR_CONTAINER> sources, std::span<const std::uint32_t> hidden,
               std::vector<std::uint32_t>& numbers) {
    // An exception ends the loop with `numbers` holding just the drives done so far. Entry i
    // belongs to source i, and moveBack relies on that.
    for (std::size_t i = 0; i < sources.size(); ++i) {
        const std::uint32_t number = sources[i].number;
        withoutHost(c, number, false, [&] {
            checkIdentity(c, sources[i]); // at the last moment, as the move goes by the number
            // Drives only move upwards. With number 3 and hidden number 70 the drive moves and 70
            // is noted; with number 90 and hidden number 71 it stays and 90 is noted. If the move
            // throws, nothing is noted, so the drive counts as not moved.
            if (number < hidden[i]) CT_MoveContainer(c, number, hidden[i]);
            numbers.push_back(std::max(number, hidden[i]));
        });
    }
}

// Where they are, the drives of a set that was not made could be neither used nor deleted.
void moveBack(FSAAPI_CONTEXT& c, std::span<const tag_RIR_CONTAINER> sources, std::span<const std::uint32_t> numbers) {
    bool numberTaken = false;
    // Runs over `numbers`, which is shorter than `sources` when moveAside stopped early; the
    // drives it did not finish are not touched here.
    for (std::size_t i = 0; i < numbers.size(); ++i) {
        const RIR_STATUS status = attempt([&] {
            // One failure does not keep the other drives from going back. A drive that had kept
            // its number has nothing to undo but is exposed again all the same.
            if (numbers[i] != sources[i].number) CT_MoveContainer(c, numbers[i], sources[i].number);
        });
        if (status == RIR_STS_SUCCESS) RirExposeCtrToOs(c, sources[i].number);
        numberTaken |= status != RIR_STS_SUCCESS;
    }
    if (!numberTaken) return;
    // Reached when at least one drive could not return to its own number. A failure in here is
    // swallowed, so that the caller still gets the status of the failed creation.
    attempt([&] {
        GetQorIoConfig(c);
        bringBackHidden(c);
    });
}

// Returns for the usages that allow a drive to become a member and throws for the others. A usage
// not listed here ends in the default branch and is refused.
void checkUsage(FSAAPI_CONTEXT& c, std::uint32_t number) {
    switch (std::uint32_t{CT_GetContainerUsage(c, number)}) {
        case RIR_CU_NONE:
        case RIR_CU_SNAPSHOT_DEAD:
        case RIR_CU_UX_VALID:
        case RIR_CU_UX_DELETED:
            return;
        case RIR_CU_UX_OPEN:
            throw RIR_STS_CONTAINER_OPEN;
        case RIR_CU_UX_UNMAPPED:
            throw RIR_STS_INVALID_CONTAINER_LIST;
        default:
            // The lock only decides which of the two statuses is thrown; the drive is refused
            // either way.
            throw PCK_ContainerIs(c, number, refuse::locked) ? RIR_STS_SOURCE_LOCKED : RIR_STS_HOLDS_DATA;
    }
}

void FinishCreateSecondaryContainer(FSAAPI_CONTEXT& c, tag_RIR_CONTAINER& container, std::uint32_t type, const char* name,
                                    std::span<const tag_RIR_CONTAINER> sources, std::uint32_t stripeSize, bool skip, bool expose) {
    using namespace refuse;
    if (sources.size() > c.info.maxMembers) throw RIR_STS_TOO_MANY_ELEMENTS;
    if (type != RIR_TYPE_STRIPE && type != RIR_TYPE_VOLUME) throw RIR_STS_INVALID_CONTAINER_TYPE;
    CT_CheckMaxNumberOfPartitions(c, 1);
    // Needs at least one source, which RirCreateSecondaryContainer makes sure of.
    const std::uint32_t lowest = std::ranges::min(sources, {}, &tag_RIR_CONTAINER::number).number;
    // The set may take over the number of its lowest source, which becomes free when that source
    // moves away. With sources 2 and 5 and 3 as the next free number, the set gets 2; if 1 is
    // free, it gets 1.
    const std::uint32_t number = std::min(CT_GetNextFreeContainer(c, false, false), lowest);
    // moveAside takes hidden[i] for source i, so there must be a number for each source, found
    // before the first move.
    const auto hidden = freeNumbers(c, true, true, sources.size());
    // All sources are checked before any is moved, so a refusal leaves every drive where it was.
    for (const tag_RIR_CONTAINER& source : sources)
        PCK_ThrowIfContainerIs(c, source.number, locked | snapshot | taskRunning | partOfMultilevel | multilevel);
    // From here on little is asked: until the set is made, its drives are out of everybody's sight.
    std::vector<std::uint32_t> members;
    // The exception is held back as a status so that moveBack can run first; must() then passes it
    // on.
    const RIR_STATUS status = attempt([&] {
        moveAside(c, sources, hidden, members);
        CT_GenerateSecondary(c, number, type, members, stripeSize);
    });
    if (status != RIR_STS_SUCCESS) moveBack(c, sources, members);
    must(status);
    // The set exists from here on, and a failure in these steps does not move the sources back.
    finish({
        [&] {
            if (!skip) CT_ClearFileSystem(c, number);
        },
        [&] {
            // Takes at most 16 characters: a name of just 16 needs no terminator, and a longer one
            // is cut. Without a name the set is not given one.
            if (name) CT_SetName(c, number, {name, strnlen(name, 16)});
        },
        [&] {
            if (expose) RirExposeCtrToOs(c, number);
            container = idOfNew(c, number);
        },
    });
}

// Whether a logical drive can be made of others: all must be of one type (RIR_STS_INVALID_CONTAINER_LIST), and mirrors have at most 48
// members together (RIR_STS_TOO_MANY_ELEMENTS).
void CheckMContainerValidity(FSAAPI_CONTEXT& c, std::span<const tag_RIR_CONTAINER> drives) {
    constexpr std::uint32_t mostMirrorMembers = 48;
    std::uint32_t type = 0, members = 0;
    for (const tag_RIR_CONTAINER& drive : drives) {
        const RIR_CONTAINER_INFO_EXTND info = infoOf(c, drive);
        // Added before the branch below, so that the first drive counts too. Mirrors of 20, 20 and
        // 10 members add up to 20, 40 and 50, and the third is refused.
        members += info.memberCount;
        // Recognises the first drive by its address, which works only while the loop variable is a
        // reference.
        if (&drive == &drives.front()) {
            type = info.type;
            continue;
        }
        if (info.type != type) throw RIR_STS_INVALID_CONTAINER_LIST;
        if (type == RIR_TYPE_MIRROR && members > mostMirrorMembers) throw RIR_STS_TOO_MANY_ELEMENTS;
    }
}

} // namespace

RIR_STATUS RirCreateSecondaryContainer(void* handle, tag_RIR_CONTAINER* container, std::uint32_t type, const char* name,
                                       std::uint32_t sourceCount, const tag_RIR_CONTAINER* sources, std::uint32_t stripeSize,
                                       std::uint32_t skipInit, std::uint32_t expose) {
    return entry<Gate::Write>("RirCreateSecondaryContainer", handle, [&](FSAAPI_CONTEXT& c) {
        if (!container || !sources || sourceCount == 0) throw RIR_STS_BAD_PARAMETER;
        const std::span drives(sources, sourceCount);
        bringBackHidden(c, drives);
        CheckMContainerValidity(c, drives);
        PCK_ValidateUserChunkSize(c, stripeSize);
        const auto size = [&](const tag_RIR_CONTAINER& drive) { return CT_GetContainerSize(c, drive.number); };
        // Stripes need sources of equal size, each compared with the first: 100, 100 and 80 are
        // refused. A volume may join different sizes. A type that is neither passes here and is
        // refused in FinishCreateSecondaryContainer.
        if (type == RIR_TYPE_STRIPE && std::ranges::any_of(drives, [&](const auto& drive) { return size(drive) != size(drives[0]); })) {
            throw RIR_STS_SIZES_DIFFER;
        }
        for (const tag_RIR_CONTAINER& drive : drives) checkUsage(c, drive.number);
        FinishCreateSecondaryContainer(c, *container, type, name, drives, stripeSize, skipInit != 0, expose != 0);
    });
}
