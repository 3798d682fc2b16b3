// SETALARM controls the alarms of controllers and enclosures.
#include <optional>

#include "RaidModel/Interface/SES2EnclosureDevice.h"
#include "cli/ZentFunction.h"

namespace {

struct SetAlarm : ZentFunction {
    using ZentFunction::ZentFunction;

    int execute(Words& words) override {
        std::optional<DeviceId> enclosure;
        if (const auto channel = words.maybeNumber()) enclosure = DeviceId{*channel, words.number()};
        const auto state = static_cast<EnumAlarmState>(alarmOn + words.choice({"on", "off", "silence", "test"}));
        words.end();

        Adapter& adapter = controller(itself);
        if (adapter.getFeature(featAlarmSupport) != 1) refuse("The requested feature is not enabled on this controller.\n");
        if (enclosure) return setEnclosureAlarm(at(adapter, *enclosure), state);
        EnumAlarmState current = alarmNotAvailable;
        if (run.library->getAlarmState(adapter.getAddr(), current).getReturn() != retSuccess || current == alarmNotAvailable)
            refuse("The controller does not have an audible alarm device.\n");
        if (current == state) already("The controller alarm is already in the requested state.\n");
        return done(run.library->setAlarmState(adapter.getAddr(), state));
    }

private:
    int setEnclosureAlarm(const Addr& address, EnumAlarmState state) {
        if (!find<PhysicalDevice>(address)) notThere("Enclosure device does not exist.\n");
        auto* enclosure = find<SES2EnclosureDevice>(address);
        const SESElement* alarm = nullptr;
        for (std::uint32_t i = 0; enclosure && !alarm && enclosure->getSESElement(i); ++i)
            if (enclosure->getSESElement(i)->getType() == sesAudibleAlarm) alarm = enclosure->getSESElement(i);
        if (!alarm || alarm->getStatus() == alarmNotAvailable) refuse("The enclosure does not have an audible alarm device.\n");
        if (alarm->getStatus() == static_cast<std::uint32_t>(state)) already("The enclosure alarm is already in the requested state.\n");
        return done(enclosure->setAlarmState(state));
    }
};

} // namespace

extern const CommandRow setAlarmRow{
    "SETALARM",
    make<SetAlarm>,
    " SETALARM                | controls the controller alarm, if present\n",
    " Usage: SETALARM <Controller#> <on|off|silence|test> [nologs]\n"
    " Usage: SETALARM <Controller#> <Channel#> <Device#> <on|off|silence|test> [nologs]\n"
    " ===================================================================================\n"
    "\n"
    " Sets the state of the controller or enclosure audible alarm, if present.\n"
    "    on      : enable alarm\n"
    "    off     : disable alarm\n"
    "    silence : silence currently sounding alarm\n"
    "    test    : trigger alarm\n",
};
