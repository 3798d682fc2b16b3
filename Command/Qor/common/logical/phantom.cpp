// Puts a logical drive together from the partitions that it left on the drives.
#include "Command/Qor/common/logical/phantom.h"

#include <algorithm>
#include <memory>

#include "Command/Qor/common/link/address.h"
#include "Command/Qor/common/link/commands.h"
#include "Command/Qor/common/link/entry.h"
#include "Command/Qor/common/logical/create.h"
#include "Command/Qor/common/logical/raidtypes.h"
#include "Command/Qor/common/logical/record.h"
#include "Command/Qor/common/physical/partitions.h"
#include "Command/Qor/common/physical/partitiontable.h"
#include "Command/Qor/common/physical/ppi.h"
#include "Command/Qor/common/physical/scsi.h"
#include "storlib/util/Blocks.h"

namespace {
using Element = RIR_PARTITION_CACHE_ELEMENT;

// Marks an id or member without a drive. 0 will not do, as a logical drive can have that number.
constexpr std::uint32_t none = 0xFFFFFFFF;
using MorphStatus = RIR_CONTAINER_INFO_HEAD::MorphStatus;
using enum MorphStatus;

std::uint32_t apiType(std::uint32_t firmwareType) { return classicRaidType(firmwareType, NamedIn::partitions).api; }

// Names the two-level type by the outer level and its legs: a stripe over mirrors takes
// `stripeOver` from the entry for mirrors. An outer level other than stripe or volume gives
// unknown.
std::uint32_t extendedType(std::uint32_t type, std::uint32_t memberType) {
    const RaidType& legs = apiRaidType(memberType);
    return type == RIR_TYPE_STRIPE ? legs.stripeOver : type == RIR_TYPE_VOLUME ? legs.volumeOver : std::uint32_t{RIR_TYPE_UNKNOWN};
}

// Partitions and the interface number the states differently, for example 1 becomes 4. A state
// that is not listed becomes 0.
std::uint32_t mirrorState(std::uint32_t ofPartition) { return lookUp(ofPartition, {{1, 4}, {2, 1}, {3, 3}, {4, 2}}, 0); }

// Compares the serial of the creation alone; its date and the age of the partition play no part.
bool sameCreation(const Partition& a, const Partition& b) { return std::ranges::equal(a.creation.serial, b.creation.serial); }

// Gathers one logical drive in passes over the cached partitions: first it finds the youngest
// creation that used the number, then it takes the members, links and sizes from the partitions of
// that creation, and at the end it fills gaps and corrects the capacity. Sums and flags build up
// in the fields, so an object is good for one build.
class Builder {
public:
    Builder(FSAAPI_CONTEXT& c, const RIR_PARTITION_CACHE& cache, std::uint32_t number, RIR_CONTAINER_INFO_EXTND& info)
        : c_(c), cache_(cache), number_(number), info_(info) {}

    // Returns false when nothing usable is left of the drive or when confirm() finds that it
    // belongs to another. `sizeMorphs` lets a morph take its capacity from its destination, which
    // needs a second Builder.
    bool build(bool sizeMorphs) {
        setUp();
        findCreation();
        for (const Element& element : cache_.elements) {
            const Partition& p = element.partition;
            // Leftovers of older drives with the same number would otherwise be mixed in as
            // members.
            if (!usable(element) || liesOnLogicalDrive(p) || !sameCreation(p, newest_)) continue;
            takeLinks(p);
            if (snapshotLinked(p)) takeSnapshot(element);
            if (p.primaryNumber == number_) {
                // A primary part without members is empty, and the partition is then passed over
                // for the secondary part too.
                if (p.primaryMembers == 0) continue;
                takePrimary(element);
            }
            if (p.secondaryNumber == number_ && p.secondaryMembers != 0) takeSecondary(element);
        }
        if (kind_ == Kind::absent) {
            info_.id.number = none;
            return false;
        }
        identify();
        // Waits for the end of the loop, as the links that become the members are collected there.
        if (morphing_) completeMorph(sizeMorphs);
        // Must run before the capacity is corrected, because the correction expects the sum of the
        // members, missing ones included. For a RAID 5 of four 100 GB members with one missing,
        // 300 + 100 - 100 gives 300 GB.
        addMissingMembers();
        // A drive made of logical drives has its capacity added up leg by leg, with parity and
        // copies already left out.
        if (kind_ != Kind::secondary) correctCapacity();
        return confirm();
    }

private:
    enum class Kind { absent, primary, secondary, linked }; // members are drives; logical drives; a snapshot or a morph

    static bool usable(const Element& element) { return element.kind != kindSPC && element.kind != kindDSP && LOCAL_ATTACHED(element); }
    // A link of 0 means none. Without the first test, number 0 would match a partition with no
    // links; with links 0 and 5 it does match.
    bool snapshotLinked(const Partition& p) const {
        return (p.snapshotLink1 != 0 || p.snapshotLink2 != 0) && (p.snapshotLink1 == number_ || p.snapshotLink2 == number_);
    }

    void setUp() {
        info_ = {};
        info_.usage = RIR_CU_NOT_AVAILABLE;
        info_.notConfigured = info_.unconfigured = 1;
        info_.diskNumber = none;
        info_.blockSize = smallBlock;
        // The cleared structure has 0 in these ids, which would point to logical drive 0.
        for (tag_RIR_CONTAINER* id : {&info_.morphPartner, &info_.morphSource, &info_.morphDestination, &info_.morphCopy, &info_.morphTemp,
                                      &info_.morphSpare, &info_.mirrorPartner, &info_.parent, &info_.snapshotBase}) {
            id->number = none;
        }
    }

    // Partitions of several drives that had this number one after the other may be left: the youngest counts.
    void findCreation() {
        for (const Element& element : cache_.elements) {
            const Partition& p = element.partition;
            if (CT_IsConflictingPartition(cache_, element) || !usable(element)) continue;
            if (liesOnLogicalDrive(p)) return;
            // Here too 0 means no partner, so logical drive 0 is not found through this field.
            const auto isMirrorOf = [&](std::uint16_t partner) { return partner != 0 && partner == number_; };
            bool related = snapshotLinked(p) || isMirrorOf(p.primaryMirror) || isMirrorOf(p.secondaryMirror) ||
                           p.primaryNumber == number_ || (p.secondaryNumber == number_ && p.secondaryMembers != 0);
            const std::uint32_t destination = p.morphDestinationLink;
            // The number is in a morph when a partition names it as partner while the partition
            // itself belongs to the destination, which must be another number.
            if (p.morphPartnerLink == number_ && destination != number_ &&
                ((destination == p.primaryNumber && p.primaryType != 0) || (destination == p.secondaryNumber && p.secondaryType != 0))) {
                related = morphing_ = true;
                // Set here because perhaps no partition carries the number itself; build() would
                // otherwise take the drive for absent.
                kind_ = Kind::linked;
                // Has to precede the UID, as it overwrites the whole id. Later calls do nothing,
                // so the UID set next survives them.
                identify();
                info_.id.uid = CT_GetContainerUIDFromPartition(c_, p, 2);
            }
            if (!related) continue;
            const auto& kept = newest_.creation;
            // Until something with a date is kept, whatever is related replaces it. After that
            // only a later pair of year and date does: year 6, date 10 beats year 5, date 300.
            if (kept.date != 0 && ((p.age == newest_.age && sameCreation(p, newest_)) ||
                                   std::pair(p.creation.year, p.creation.date) <= std::pair(kept.year, kept.date))) {
                continue;
            }
            newest_ = p;
        }
    }

    void identify() {
        if (!identified_) info_.id = CT_GetStandardID(c_, number_);
        identified_ = true;
    }

    // Ids of other logical drives, with the UID that the partition itself or its kin tell.
    tag_RIR_CONTAINER linkOf(const Partition& p, std::uint32_t number, std::uint32_t which = 0) const {
        return {number, CT_GetContainerUIDFromPartition(c_, p, which), c_.serial()};
    }
    tag_RIR_CONTAINER kinOf(const Partition& p, std::uint32_t number) const {
        return {number, CT_FindUidForCtrWithPartition(c_, number, p, true), c_.serial()};
    }

    // Positions come from what is written in the partitions, so they are checked before they reach
    // into the array.
    RIR_PARTITION& member(std::size_t position) {
        if (position >= std::size(info_.members)) throw RIR_STS_BUFFER_TOO_SMALL;
        return info_.members[position];
    }
    // Members that are logical drives use the fields of a device for their id: number in `kind`,
    // UID in `byLocation`, controller in `bus`. That is why later code looks for a number in
    // `device.kind`.
    static void putId(RIR_PARTITION& member, const tag_RIR_CONTAINER& id) {
        member.device.kind = id.number;
        member.device.byLocation = id.uid;
        member.device.bus = id.controllerSerial;
    }
    // The first partition sets the count and the others leave it. addMissingMembers walks over
    // that many places, so a count beyond the array is refused.
    void countMembers(std::uint32_t count) {
        if (info_.memberCount == 0) info_.memberCount = count;
        if (info_.memberCount > std::size(info_.members)) throw RIR_STS_BUFFER_TOO_SMALL;
    }
    std::uint64_t raid6Bytes(std::uint32_t members) const {
        return blocksToBytes(CT_GetRaid6Size(c_, members, lastSize_, info_.blockSize), info_.blockSize);
    }

    // Sets the block size and lastSize_ together, 2048 blocks of 512 being 1048576 bytes. Code
    // that turns blocks into bytes or adds up the capacity relies on this having run for its
    // partition.
    void measure(const Partition& p) {
        info_.blockSize = blockSizeOf(c_, p.drive);
        lastSize_ = blocksToBytes(p.count, info_.blockSize);
    }

    void takeLinks(const Partition& p) {
        const std::uint8_t links[] = {p.morphPartnerLink, p.morphCopyLink,   p.morphDestinationLink,
                                      p.morphTempLink,    p.morphSourceLink, p.morphSpareLink};
        // For number 0 the first test would accept a partition whose links are all 0, that is, one
        // without links; the second test turns it away.
        if (std::ranges::find(links, number_) == std::end(links) || std::ranges::count(links, 0) == std::ssize(links)) return;
        const auto take = [&](std::uint32_t link, tag_RIR_CONTAINER& id, MorphStatus status) {
            if (link == 0) return;
            id = linkOf(p, link);
            if (link == number_) info_.morphStatus = status;
        };
        // The order decides where a drive has several roles, as a later match overwrites the
        // status of an earlier one.
        take(p.morphCopyLink, info_.morphCopy, isCopy);
        take(p.morphDestinationLink, info_.morphDestination, isDestination);
        if (p.morphDestinationLink != 0) info_.morphPartner = linkOf(p, p.morphPartnerLink);
        take(p.morphTempLink, info_.morphTemp, isTemp);
        if (p.morphPartnerLink != p.morphSourceLink) {
            info_.morphPartner = linkOf(p, p.morphPartnerLink, 2);
            if (p.morphPartnerLink == number_) info_.morphStatus = isMorphing;
        }
        take(p.morphSourceLink, info_.morphSource, isSource);
        take(p.morphSpareLink, info_.morphSpare, isSpare);
    }

    void takeSnapshot(const Element& element) {
        const Partition& p = element.partition;
        // The second link names the read-only snapshot and the first its writable counterpart; the
        // drive that is not this one becomes the base.
        const bool isSnapshot = p.snapshotLink2 == number_;
        std::ranges::copy(element.further, info_.further);
        kind_ = Kind::linked;
        info_.memberCount = 1;
        measure(p);
        info_.capacity += lastSize_;
        info_.stripeSize = p.snapshotStripe;
        CT_MoveCreationInfo(p, info_);
        // Kept for correctCapacity(), since the type itself is about to say snapshot and no longer
        // tells whether the sum holds parity or copies.
        sourceType_ = apiType(p.secondaryType);
        info_.readOnly = isSnapshot;
        info_.type = isSnapshot ? RIR_TYPE_SNAPSHOT_RO : RIR_TYPE_SNAPSHOT_RW;
        info_.snapshotBase = kinOf(p, isSnapshot ? p.snapshotLink1 : p.snapshotLink2);
        putId(member(0), kinOf(p, isSnapshot ? p.snapshotMemberLink2 : p.snapshotMemberLink1));
        putId(member(1), kinOf(p, isSnapshot ? p.snapshotMemberLink1 : p.snapshotMemberLink2));
    }

    // What both kinds of partitions tell; `which` is the part that the drive has in the partition.
    void takeCommon(const Element& element, Kind kind, std::uint32_t which, std::uint32_t firmwareType, std::uint32_t stripeBlocks) {
        const Partition& p = element.partition;
        // The first role found decides, so a later partition in another role does not change the
        // kind.
        if (kind_ == Kind::absent) kind_ = kind;
        identify();
        info_.id.uid = CT_GetContainerUIDFromPartition(c_, p, which);
        std::ranges::copy(element.further, info_.further);
        info_.type = apiType(firmwareType);
        info_.readOnly = p.readOnly != 0;
        info_.membersAreDrives = kind == Kind::primary;
        measure(p);
        CT_MoveCreationInfo(p, info_);
        // The stripe is counted in small blocks even if the drive's own blocks are larger, unlike
        // the length that measure() converts.
        info_.stripeSize = std::uint32_t(blocksToBytes(stripeBlocks, smallBlock));
    }
    void takeMirror(const Partition& p, std::uint16_t partner) {
        info_.mirrorState = mirrorState(p.mirrorState);
        // A partner is recorded for broken mirrors alone. The half whose number is written as the
        // partner is the slave.
        if (!info_.isBrokenMirror()) return;
        info_.slaveHalfOfMirror = partner == number_;
        info_.mirrorPartner = kinOf(p, info_.slaveHalfOfMirror ? number_ : partner);
    }
    // The drive that this one is a member or the source of.
    void takeOwner(const Partition& p) {
        // Without snapshot links the parent keeps the mark for no drive from setUp().
        if (p.snapshotLink1 == 0 && p.snapshotLink2 == 0) return;
        info_.parent = kinOf(p, p.snapshotMemberLink2 == number_ ? p.snapshotLink2 : p.snapshotLink1);
    }

    void takePrimary(const Element& element) {
        const Partition& p = element.partition;
        takeCommon(element, Kind::primary, 0, p.primaryType, p.primaryStripe);
        info_.capacity += lastSize_;
        // The array and the leg are remembered so that addMissingMembers can ask which drives held
        // the members that are gone.
        arrayPuid_ = p.arrayPuid;
        legIndex_ = p.secondaryOffset;
        if (info_.type == RIR_TYPE_MIRROR) takeMirror(p, p.primaryMirror);
        countMembers(p.primaryMembers);
        // The place comes from the partition, not from the order in the cache, so members that are
        // missing leave a gap with start 0.
        RIR_PARTITION& place = member(p.primaryOffset);
        SCSI_GetStandardID(c_, place.device, p.drive);
        place.start = blocksToBytes(p.start, info_.blockSize);
        place.size = lastSize_;
        // A drive with a secondary level above it is a leg of that one; otherwise it can only have
        // an owner through snapshot links.
        if (p.secondaryMembers != 0) {
            info_.parent = kinOf(p, p.secondaryNumber);
        } else {
            takeOwner(p);
        }
    }

    void takeSecondary(const Element& element) {
        const Partition& p = element.partition;
        const std::uint32_t memberType = apiType(p.primaryType);
        takeCommon(element, Kind::secondary, 1, p.secondaryType, p.secondaryStripe);
        info_.extendedType = extendedType(info_.type, memberType);
        // The mirrors are the legs here, so their state is asked for by the type of the members
        // and not by that of the whole.
        if (memberType == RIR_TYPE_MIRROR) takeMirror(p, p.secondaryMirror);
        countMembers(p.secondaryMembers);
        putId(member(p.secondaryOffset), kinOf(p, p.primaryNumber));
        takeOwner(p);
        // The first partition of each leg, in their order, stands for its size.
        if (info_.type != RIR_TYPE_STRIPE || leg_ >= std::size(info_.members) || info_.members[leg_].device.kind != p.primaryNumber) return;
        // Each leg counts once, through the partition that matches the place leg_ waits for. Two
        // RAID 5 legs of three 100 GB partitions add 200 each, 400 GB in all; the other partitions
        // of a counted leg no longer match.
        if (memberType == RIR_TYPE_RAID5 && p.primaryMembers != 0) info_.capacity += (p.primaryMembers - 1u) * lastSize_;
        if (memberType == RIR_TYPE_MIRROR) info_.capacity += lastSize_;
        if (memberType == RIR_TYPE_RAID6) info_.capacity += raid6Bytes(p.primaryMembers);
        ++leg_;
    }

    void completeMorph(bool sized) {
        // Overwrites what the partitions told: while it morphs, the drive is shown as a morph
        // whose members are the drives taking part.
        info_.type = info_.extendedType = RIR_TYPE_MORPH;
        info_.mirrorState = 0;
        info_.usage = RIR_CU_NOT_AVAILABLE;
        info_.notConfigured = 1;
        info_.readOnly = info_.membersAreDrives = 0;
        info_.driveLetter = 0x3F;
        info_.parent.number = none;
        info_.morphStatus = isMorphing;
        kind_ = Kind::linked;
        if (sized && info_.morphDestination.number != number_) {
            const auto destination = std::make_unique<RIR_CONTAINER_INFO_EXTND>();
            // Asked with false, so the destination does not go looking for a destination of its
            // own and this goes one level deep. If it cannot be built, the capacity stays as it
            // was.
            if (Builder(c_, cache_, info_.morphDestination.number, *destination).build(false)) info_.capacity = destination->capacity;
        }
        for (const tag_RIR_CONTAINER& id :
             {info_.morphCopy, info_.morphDestination, info_.morphPartner, info_.morphSource, info_.morphSpare, info_.morphTemp}) {
            // The count grows with each linked drive, and member() throws once the array is full.
            if (id.number != none) putId(member(info_.memberCount++), id);
        }
    }

    void addMissingMembers() {
        for (RIR_PARTITION& place : std::span(info_.members, info_.memberCount)) {
            // Missing is a start of 0 where members are drives and an empty number where they are
            // logical drives. For snapshots and morphs nothing is added.
            const bool missing = kind_ == Kind::primary ? place.start == 0 : kind_ == Kind::secondary && place.device.kind == 0;
            if (!missing) continue;
            if (kind_ == Kind::secondary) {
                place.device.kind = none;
            } else {
                constexpr std::uint32_t unknown = 255;
                // The table lists the members leg by leg: in a drive that is leg 1 with 4 members,
                // the third has position 1 * 4 + 2 = 6.
                const auto position = legIndex_ * info_.memberCount + std::size_t(&place - info_.members);
                const auto cookie = CT_GetMemberCookie(c_, arrayPuid_, position);
                // When the table does not know the member either, its address is given as 255
                // throughout.
                const DeviceAddress address = cookie ? RirApiGetBLTFromDeviceHandle(c_, *cookie) : DeviceAddress{unknown, unknown, unknown};
                place.device = {.kind = 1, .bus = address.bus, .target = address.target, .lun = address.lun};
                const bool sized =
                    isOneOf(info_.type, {RIR_TYPE_MIRROR, RIR_TYPE_STRIPE, RIR_TYPE_RAID5, RIR_TYPE_RAID5EE, RIR_TYPE_RAID1E});
                place.size = sized ? lastSize_ : 0;
            }
            // Mirrors and RAID 6 need no share here, as correctCapacity() sets their size afresh
            // instead of correcting the sum.
            if (info_.type == RIR_TYPE_STRIPE || info_.type == RIR_TYPE_RAID5) info_.capacity += lastSize_;
        }
    }

    // So far the capacity is the sum of all members.
    void correctCapacity() {
        // For a snapshot the type of its source counts, because the sum was made from the source's
        // partitions.
        const auto is = [&](std::uint32_t type) { return info_.type == type || sourceType_ == type; };
        if (is(RIR_TYPE_RAID5)) {
            info_.capacity -= lastSize_;
        } else if (is(RIR_TYPE_MIRROR)) {
            info_.capacity = lastSize_;
        }
        if (is(RIR_TYPE_RAID6)) {
            // Cleared first, so that a size that cannot be calculated shows as 0 and not as the
            // raw sum.
            info_.capacity = 0;
            attempt([&] { info_.capacity = raid6Bytes(info_.memberCount); });
        }
    }

    // Members that belong to another drive by now are taken out; a drive whose owner exists is none of its own.
    bool confirm() {
        for (const Element& element : cache_.elements) {
            const Partition& p = element.partition;
            if (element.kind == kindSPC || element.kind == kindDSP || liesOnLogicalDrive(p)) continue;
            // This partition belongs to another secondary drive or to none, so a member that goes
            // by its primary number is no longer a leg of this one.
            if (kind_ == Kind::secondary && p.secondaryNumber != info_.id.number) {
                const std::span members(info_.members, info_.memberCount);
                const auto place = std::ranges::find(members, p.primaryNumber, [](const RIR_PARTITION& m) { return m.device.kind; });
                if (place != members.end()) place->device.kind = none;
            }
            // The owner exists as a drive itself, so this one is not reported. `info_` is emptied,
            // which leaves number 0 in its id and not the mark for no drive; callers have to go by
            // the result.
            if (kind_ == Kind::primary && p.primaryNumber == info_.parent.number) {
                info_ = {};
                return false;
            }
        }
        return true;
    }

    FSAAPI_CONTEXT& c_;
    // A reference only: the caller must hold the cache for as long as the Builder lives.
    const RIR_PARTITION_CACHE& cache_;
    const std::uint32_t number_;
    RIR_CONTAINER_INFO_EXTND& info_;
    Kind kind_ = Kind::absent;
    bool morphing_ = false, identified_ = false;
    // The youngest partition related to the number; its creation decides which partitions are
    // taken.
    Partition newest_{};
    std::uint64_t lastSize_ = 0; // bytes of the partition that was looked at last
    std::uint32_t sourceType_ = RIR_TYPE_UNKNOWN;
    // The next leg whose size still has to be added.
    std::size_t leg_ = 0;
    std::uint32_t arrayPuid_ = 0; // where the PPI table has the members: the array, and which of its legs this drive is
    std::size_t legIndex_ = 0;
};
} // namespace

bool CT_GetPhantomContainer2(FSAAPI_CONTEXT& c, std::uint32_t number, RIR_CONTAINER_INFO_EXTND& info) {
    const RirApiEntryExit trace("CT_GetPhantomContainer2");
    // Held here for the whole build, as the Builder and the one it may start for a morph's
    // destination both read from it.
    const auto cache = CT_UpdateCache(c);
    return Builder(c, *cache, number, info).build(true);
}
