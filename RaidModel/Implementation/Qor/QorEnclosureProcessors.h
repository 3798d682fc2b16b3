// The enclosure processors as the firmware knows them, by numbers of its own.
#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <optional>
#include <set>
#include <string>

#include "Command/Qor/common/rir_types.h"

class QorAdapter;

class QorEnclosureProcessors {
public:
    explicit QorEnclosureProcessors(QorAdapter& adapter);

    // The number of the processor that this device is. None when that cannot be told: what is sent to one must not reach another.
    std::optional<std::uint32_t> numberOf(const RIR_STORAGE_DEVICE_INFO& info);

private:
    QorAdapter& adapter;
    std::multimap<std::array<std::uint32_t, 3>, std::uint32_t> byAddress; // bus, target, LUN
    std::multimap<std::string, std::uint32_t> byName;
    std::set<std::uint32_t> unnamed; // their names were not needed yet
};
