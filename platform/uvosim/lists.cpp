// Logical drives and devices as the newer command set lists them.
#include "platform/uvosim/state.h"

namespace uvosim {
namespace {

// Unwritten data outlives a power failure.
bool cacheProtected(const Controller& c) {
    constexpr u32 backupUnit = 150, ready = 2;
    return c.battery || (c.property.valid(backupUnit) && c.property.bytes[292] == ready);
}

// How the host sees a drive in the present modes of controller and connector.
u32 exposureOf(const Controller& c, const PhyDev& d) {
    const u32 lane = 4U * d.info.connector + d.lane;
    if (c.mode() == State::hideRaw || d.enclosure()) return 0;
    return (d.kind == PhyDev::initialised ? 0U : QORIO_PHYDEV_INFO_S::exposed) |
           (lane >= 32 || c.property.value(232, 4) >> lane & 1 ? 0U : QORIO_PHYDEV_INFO_S::onHbaLane);
}

u32 controllerCounts(Call& call) {
    call.w3 = hostVisible;
    call.w4 = segmentCount + 1;
    call.w5 = logDevCount;
    // Version 1 of the extended limits: eight levels, drives (for RAID, in all, by connector mode), expanders, spares, segments a drive.
    constexpr u16 limits[] = {1, 32, 32, 32, 32, 32, 32, 32, 32, 32, 256, 32, 256, 8, 64, 64, 64, 32};
    if (call.c.mode() == State::vantix) call.output(limits);
    call.data.resize(46);
    return logDevCount;
}

void containerList(Call& call) {
    bool offline = call.p(0) == 1;
    std::vector<u32> list;
    for (u32 n = 0; n < logDevCount; ++n) {
        const auto& ld = call.c.ld[n];
        if (ld.listed() && n != hostVisible && ld.offline() == offline) list.push_back(offline ? ld.info.uid : n);
    }
    call.output(call.c.age);
    call.output(u32(list.size()));
    for (u32 entry : list) call.output(entry);
}

QORIO_LOGDEV_INFO_S recordOf(Controller& c, u32 number) {
    const auto& ld = c.ld[number];
    auto record = ld.info;
    record.hLogDev = record.uid;
    record.containerNum = number;
    if (ld.use == LogDev::foreign) record.flags1 |= flag::notConfigured;
    if (ld.offline()) record.raidType = levelOf(record.raidType).offlineType;
    record.hParentLogDev = ld.top == none ? none : c.ld[ld.top].info.uid;
    record.numChildren = shownMembers(c, ld).size();
    if (ld.offline()) record.forceOnlineFlags = forceOnlineFlags(c, number);
    if (ld.info.raidType >= level::raid6rs) record.flags1 |= flag::reedSolomon;
    record.writeCacheMode = record.writeCacheSetting == 2 || (record.writeCacheSetting == 1 && cacheProtected(c));
    if (number == hostVisible && !buildJob(ld.info.raidType)) record.flags1 |= flag::unprotected;
    if (!hasSsdCache(c)) record.flags1 &= ~flag::ssdActive;
    if (const Job* job = jobOn(c, logical, number)) {
        record.taskState = 1;
        record.taskType = job->type == job::reshaping    ? 3
                          : job->type == job::copyback   ? 7
                          : job->type == job::expansion  ? 8
                          : job->type == job::compaction ? 9
                                                         : 1;
    }
    return record;
}

u32 logDevInfo(Call& call) {
    const bool byNumber = call.p(1) == 0 && call.p(0) < logDevCount;
    if (byNumber && !call.c.announced) return CT_RES_BAD_ARGUMENT; // other families want the handle
    if (call.ld->offline() != (call.p(1) == 1)) return CT_RES_BAD_ARGUMENT;
    call.output(recordOf(call.c, numberOf(call.c, *call.ld)));
    return call.good;
}

void segmentList(Call& call) {
    std::vector<QORIO_SEGMENT64_INFO_S> list;
    for (const auto* s : shownMembers(call.c, *call.ld)) {
        const auto& leg = call.c.ld[s->leg ? s->source : 0].info;
        list.push_back({.hPhyDev = s->leg ? none : call.c.drive[s->source].info.handle,
                        .hLogDev = s->leg ? u32{leg.uid} : none,
                        .reserved8 = 0,
                        .memberIndex = u16(s->member),
                        .reserved12 = 0,
                        .startBlock = s->start,
                        .numBlocks = s->leg ? u64{leg.numBlocks} : s->blocks});
    }
    call.output(u32{0});
    call.output(u32(list.size()));
    for (const auto& s : list) call.output(s);
}

void phyDevList(Call& call) {
    std::vector<u32> handles;
    for (const auto& d : call.c.drive)
        if (d.here()) handles.push_back(d.info.handle);
    call.output(u32(handles.size()));
    for (u32 handle : handles) call.output(handle);
}

// What only the family's own interface defines is something else elsewhere. The two sizes stay: no others tell of more than 2 TiB.
void blur(QORIO_PHYDEV_INFO_S& record) {
    constexpr u32 ends[][2] = {{32, 37}, {40, 48}, {64, 68}, {72, 182}};
    for (const auto& [first, end] : ends) std::fill(reinterpret_cast<u8*>(&record) + first, reinterpret_cast<u8*>(&record) + end, u8{0xA5});
}

void phyDevInfo(Call& call) {
    const auto& d = *call.drive;
    auto record = d.info;
    if (!d.enclosure()) record.slice = sliceOf(call.c, d); // an enclosure has none, and may name any
    record.largestPiece = d.enclosure() ? 0 : largestPiece(call.c, sliceOf(call.c, d));
    record.bits |= exposureOf(call.c, d);
    if (jobOn(call.c, physical, d.info.handle)) record.bits |= QORIO_PHYDEV_INFO_S::taskRunning;
    if (!call.c.announced) blur(record);
    call.output(record);
}

const Rows rows{
    ct(4, "GET_CONTAINER_COUNT", reads, nothing, aValue, controllerCounts),
    ct(165, "CID_TO_32BITS_UID", reads, {logicalDrive, CT_RES_NOT_FOUND}, CT_RES_OK, [](Call& call) { call.w3 = call.ld->info.uid; }),
    ct(229, "GET_CONTAINER_LIST", reads, nothing, CT_RES_OK, containerList),
    ct(234, "GET_LOGDEV_INFO", reads, logicalDriveOrUid, CT_RES_OK, logDevInfo),
    ct(247, "GET_PHYDEV_LIST", reads, nothing, CT_RES_OK, phyDevList),
    ct(248, "GET_PHYDEV_INFO", reads, physicalDevice, CT_RES_OK, phyDevInfo),
    ct(249, "GET_LOGDEV_SEGMENT64_LIST", reads, logicalDriveOrUid, CT_RES_OK, segmentList),
};

} // namespace
} // namespace uvosim
