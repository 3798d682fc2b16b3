// Settings of the controller that have commands of their own, and pausing it.
#include "platform/uvosim/state.h"

namespace uvosim {
namespace {

void reconfigure(Call& call) {
    if (!call.c.changed) return;
    call.c.changed = 0;
    configurationChanged(call.c);
    notify(call.c, event::configurationChanged);
}

void alarmState(Call& call) {
    call.result = 1;
    call.output(call.c.alarm);
}

// 191 sets the enable bit, 192 the sounding; both send the whole record.
void setAlarm(Call& call, u8 bits) {
    auto asked = call.input<std::array<u8, 8>>();
    auto& alarm = call.c.alarm;
    alarm[0] = u8((alarm[0] & ~bits) | (asked[0] & bits));
    bool sounds = alarm[0] & 1 && alarm[0] & 2;
    alarm[0] = u8((alarm[0] & ~4) | (sounds ? 4 : 0));
    std::copy_n(asked.begin() + 4, 4, alarm + 4);
    call.result = 1;
}

void pauseIo(Call& call) {
    auto& c = call.c;
    call.result = c.rescanUntil ? CT_RES_RESCAN_RUNNING : c.pausedUntil ? CT_RES_BAD_ARGUMENT : CT_RES_PAUSED;
    if (call.result != CT_RES_PAUSED) return;
    c.pausedUntil = now(c) + i64{call.p(0)} * 1000;
    c.rescanWanted = !call.p(2);
    c.changedSincePause = 0;
    notify(c, event::paused);
}

void releaseIo(Call& call) {
    auto& c = call.c;
    call.result = !c.pausedUntil ? CT_RES_BAD_ARGUMENT : c.changedSincePause ? CT_RES_RELEASED_AND_CHANGED : CT_RES_RELEASED;
    if (!c.pausedUntil) return;
    c.pausedUntil = 0;
    notify(c, event::resumed);
    if (c.rescanWanted) c.rescanUntil = now(c) + 5000;
}

void verify(Call& call) {
    auto& c = call.c;
    auto* job = jobOfType(c, job::backgroundCheck, 0);
    if (call.p(0) && !job && !freeJob(c)) return call.refuse(CT_RES_BAD_ARGUMENT);
    c.verify = call.p(0) != 0;
    if (c.verify && !job)
        startJob(c, job::backgroundCheck, 0);
    else if (!c.verify && job)
        breakOff(c, *job);
}

void setVerifyDelay(Call& call) {
    u32 delay = call.p(0);
    bool good = (delay >= 1 && delay <= 3) || (delay >= 10 && delay <= 365);
    call.result = good ? CT_RES_ZERO : CT_RES_BAD_ARGUMENT;
    if (good) call.c.verifyDelay = delay;
}

void copyback(Call& call) {
    if (call.p(0) < 2) call.c.copyback = u8(call.p(0));
    call.w3 = call.c.copyback;
}

void setControllerCache(Call& call) {
    call.c.cachePolicy = call.p(1) & 3;
    call.c.property.bytes[213] = 0;
    for (auto& d : call.c.drive)
        if (d.here() && !d.enclosure()) d.info.cacheSetting = call.p(1) & (d.info.kind == 2 ? 2 : 1) ? 3 : 4; // SATA, SAS
}

// clang-format off
const Rows rows{
    ct(34,  "RECONFIG", changes, reconfigure),
    ct(65,  "PAUSE_IO", changes, pauseIo),
    ct(66,  "RELEASE_IO", changes, releaseIo),
    ct(152, "COMMIT_CONFIG", reads, [](Call&) {}),
    ct(155, "OPEN_READ_WRITE", reads, [](Call&) {}),
    ct(173, "VERIFY_CONTAINER", changes, verify),
    ct(175, "GET_CONTAINER_OPTION", reads, [](Call& call) { call.w3 = call.c.verify; }),
    ct(190, "ALARM_GET_STATE", reads, alarmState),
    ct(191, "ALARM_SET_STATE", changes, [](Call& call) { setAlarm(call, 2); }),
    ct(192, "ALARM_ON_OFF", changes, [](Call& call) { setAlarm(call, 1); }),
    ct(205, "SET_VERIFY_DELAY", changes, setVerifyDelay),
    ct(206, "GET_VERIFY_DELAY", reads, [](Call& call) { call.result = CT_RES_DELAY_READ; call.w3 = call.c.verifyDelay; }),
    ct(216, "COPYBACK_ENABLE", changes, copyback),
    ct(238, "SET_CONTROLLER_DEVICE_CACHE_POLICY", changes, setControllerCache),
    ct(239, "GET_CONTROLLER_DEVICE_CACHE_POLICY", reads, [](Call& call) { call.w3 = call.c.cachePolicy; }),
    ct(257, "SET_WEAROUT_PARAMS", reads, [](Call&) {}),
};
// clang-format on

} // namespace
} // namespace uvosim
