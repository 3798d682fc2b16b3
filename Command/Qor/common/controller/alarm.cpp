// The controller's alarm.
#include "Command/Qor/common/link/commands.h"
#include "Command/Qor/common/link/entry.h"

namespace {

// Bits of one state byte that can be set together: 6 means enabled and sounding.
enum AlarmState : std::uint8_t { on = 1, enabled = 2, sounding = 4 };

_ALARM_INFO alarmState(FSAAPI_CONTEXT& c) {
    _ALARM_INFO info{};
    CT_AlarmCmdOut(c, CT_ALARM_GET_STATE, info);
    return info;
}

// How long the alarm is to sound: `values` are what RirAlarm got.
std::uint32_t soundingTime(const std::uint32_t* values) {
    constexpr std::uint32_t shortest = 2, asGiven = 3, endless = 0xFFFFFFFF;
    // The third value is read only in this case, so callers need to supply it only along with a 3.
    if (values[1] == asGiven) return values[2];
    if (values[1] != shortest && values[1] != endless) throw RIR_STS_BAD_PARAMETER;
    return values[1];
}

} // namespace

RIR_STATUS RirAlarm(void* handle, std::uint32_t operation, std::uint32_t* values) {
    return entry<Gate::Read>("RirAlarm", handle, [&](FSAAPI_CONTEXT& c) {
        enum Operation : std::uint32_t { isEnabled = 0, enable = 1, sound = 2, getState = 3 };
        // The entry asks only for read access because two of the operations just query; those that
        // change the alarm need write access as well.
        if (operation == enable || operation == sound) checkMode(c, Gate::Write);
        if (!c.option(OPT_ALARM)) throw RIR_STS_ALARM_NOT_SUPPORTED;
        if (operation > getState || !values) throw RIR_STS_BAD_PARAMETER;
        // Reading the first value relies on the null check just before.
        if ((operation == enable || operation == sound) && values[0] > 1) throw RIR_STS_BAD_PARAMETER;
        switch (operation) {
            case isEnabled:
                values[0] = (alarmState(c).state & enabled) != 0;
                return;
            case enable:
                return CT_AlarmCmdIn(c, CT_ALARM_SET_STATE, {std::uint8_t(values[0] ? enabled : 0), {}, 0});
            case sound:
                // The duration is checked only when the alarm is switched on; switching it off
                // needs just the first value.
                return CT_AlarmCmdIn(c, CT_ALARM_ON_OFF, {std::uint8_t(values[0]), {}, values[0] ? soundingTime(values) : 0});
            default: {
                const std::uint8_t state = alarmState(c).state;
                // Disabled wins over sounding: state 4 gives 2, state 6 gives 1 and state 2 gives
                // 0.
                values[0] = !(state & enabled) ? 2 : (state & sounding) != 0;
            }
        }
    });
}
