// Settings of the controller that have commands of their own, and pausing it.
#include "platform/uvosim/state.h"

namespace uvosim {
namespace {

u32 reconfigure(Call& call) {
    // Without a pending change nothing is announced, so a repeated call succeeds quietly.
    if (!call.c.changed) return call.good;
    call.c.changed = 0;
    configurationChanged(call.c);
    notify(call.c, event::configurationChanged);
    return call.good;
}

// 191 sets the enable bit, 192 the sounding; both send the whole record.
template <u8 Bits>
void setAlarm(Call& call) {
    auto asked = call.input<std::array<u8, 8>>();
    auto& alarm = call.c.alarm;
    // Takes over only the bit this command is for; the other keeps its state whatever the caller
    // sent.
    alarm[0] = u8((alarm[0] & ~Bits) | (asked[0] & Bits));
    bool sounds = alarm[0] & 1 && alarm[0] & 2;
    // Bit 4 is derived, never taken from the caller: it is on only while bits 1 and 2 both are.
    // From 1, setting bit 2 gives 7.
    alarm[0] = u8((alarm[0] & ~4) | (sounds ? 4 : 0));
    std::copy_n(asked.begin() + 4, 4, alarm + 4);
}

u32 pauseIo(Call& call) {
    auto& c = call.c;
    if (c.rescanUntil) return CT_RES_RESCAN_RUNNING;
    if (c.pausedUntil) return CT_RES_BAD_ARGUMENT;
    // Widened before multiplying, so that a long pause cannot overflow 32 bits. A pause of 30 adds
    // 30,000. A value other than 0 here is what marks the controller as paused.
    c.pausedUntil = now(c) + i64{call.p(0)} * 1000;
    c.rescanWanted = !call.p(2);
    // Cleared so that releaseIo reports only what changed during this pause.
    c.changedSincePause = 0;
    notify(c, event::paused);
    return call.good;
}

u32 releaseIo(Call& call) {
    auto& c = call.c;
    if (!c.pausedUntil) return CT_RES_BAD_ARGUMENT;
    c.pausedUntil = 0;
    notify(c, event::resumed);
    // While this is set, pauseIo refuses with "rescan running".
    if (c.rescanWanted) c.rescanUntil = now(c) + 5000;
    return c.changedSincePause ? u32{CT_RES_RELEASED_AND_CHANGED} : call.good;
}

u32 verify(Call& call) {
    auto& c = call.c;
    auto* job = jobOfType(c, job::backgroundCheck, 0);
    // Refuses before anything is changed if a new check is needed and there is no free job. One
    // that already runs is kept, so switching on twice does not start a second.
    if (call.p(0) && !job && !freeJob(c)) return CT_RES_BAD_ARGUMENT;
    c.verify = call.p(0) != 0;
    if (c.verify && !job)
        startJob(c, job::backgroundCheck, 0);
    else if (!c.verify && job)
        breakOff(c, *job);
    return call.good;
}

u32 setVerifyDelay(Call& call) {
    const u32 delay = call.p(0);
    // Allowed are 1 to 3 and 10 to 365; 0, 4 to 9 and 366 are refused.
    if (delay < 1 || (delay > 3 && delay < 10) || delay > 365) return CT_RES_BAD_ARGUMENT;
    call.c.verifyDelay = delay;
    return call.good;
}

u32 copyback(Call& call) {
    constexpr u32 query = 2;
    if (call.p(0) > query) return CT_RES_BAD_ARGUMENT;
    // 0 and 1 store the setting and 2 leaves it. All three return the value now in force.
    if (call.p(0) != query) call.c.copyback = u8(call.p(0));
    call.w3 = call.c.copyback;
    return call.good;
}

u32 setControllerCache(Call& call) {
    if (call.p(1) > 3) return CT_RES_BAD_ARGUMENT;
    call.c.cachePolicy = u8(call.p(1));
    call.c.property.bytes[213] = 0;
    for (auto& d : call.c.drive)
        if (d.here() && !d.enclosure()) d.info.cacheSetting = call.p(1) & (d.sata() ? 2 : 1) ? 3 : 4;
    return call.good;
}

// clang-format off
const Rows rows{
    ct(34,  "RECONFIG", changes, nothing, CT_RES_OK, reconfigure),
    ct(65,  "PAUSE_IO", changes, nothing, CT_RES_PAUSED, pauseIo),
    ct(66,  "RELEASE_IO", changes, nothing, CT_RES_RELEASED, releaseIo),
    ct(152, "COMMIT_CONFIG", reads, nothing, CT_RES_OK, done),
    ct(155, "OPEN_READ_WRITE", reads, nothing, CT_RES_OK, done),
    ct(173, "VERIFY_CONTAINER", changes, nothing, CT_RES_OK, verify),
    ct(175, "GET_CONTAINER_OPTION", reads, nothing, CT_RES_OK, [](Call& call) { call.w3 = call.c.verify; }),
    ct(190, "ALARM_GET_STATE", reads, nothing, 1, [](Call& call) { call.output(call.c.alarm); }),
    ct(191, "ALARM_SET_STATE", changes, nothing, 1, setAlarm<2>),
    ct(192, "ALARM_ON_OFF", changes, nothing, 1, setAlarm<1>),
    ct(205, "SET_VERIFY_DELAY", changes, nothing, CT_RES_ZERO, setVerifyDelay),
    ct(206, "GET_VERIFY_DELAY", reads, nothing, CT_RES_DELAY_READ, [](Call& call) { call.w3 = call.c.verifyDelay; }),
    ct(216, "COPYBACK_ENABLE", changes, nothing, CT_RES_OK, copyback),
    ct(238, "SET_CONTROLLER_DEVICE_CACHE_POLICY", changes, nothing, CT_RES_OK, setControllerCache),
    ct(239, "GET_CONTROLLER_DEVICE_CACHE_POLICY", reads, nothing, CT_RES_OK, [](Call& call) { call.w3 = call.c.cachePolicy; }),
    ct(257, "SET_WEAROUT_PARAMS", reads, nothing, CT_RES_OK, done),
};
// clang-format on

} // namespace
} // namespace uvosim
