// Finds out which device is which enclosure processor: by the address that the firmware tells, else by what the enclosure calls itself.
#include "RaidModel/Implementation/Qor/QorEnclosureProcessors.h"

#include <algorithm>
#include <utility>

#include "Command/Qor/common/rir_api.h"
#include "RaidModel/Implementation/Qor/QorAdapter.h"
#include "RaidModel/Implementation/Qor/QorHelpers.h"

namespace {

constexpr std::uint8_t configurationPage = 1, startSize = 32;
using PageStart = std::array<std::uint8_t, startSize>;

// SES page 1 begins with the processor's place among those of its enclosure, and with the enclosure's name. Empty when it cannot be
// read.
template <class Read>
std::string nameFrom(Read&& read) {
    constexpr std::uint8_t busy = 9; // in the place of the page's code
    PageStart page{busy};
    for (int tries = 6; tries > 0 && page[0] == busy; --tries) {
        page = {};
        read(page);
    }
    const auto start = page.begin() + 8, name = page.begin() + 12, end = page.begin() + 20;
    const bool isNamed = page[0] == configurationPage && std::any_of(name, end, [](std::uint8_t byte) { return byte != 0; });
    return isNamed ? std::string(start, end) : std::string();
}

std::string nameOf(QorAdapter& adapter, std::uint32_t processor) {
    constexpr std::int32_t sesPages = 100, receivePage = 0x2002;
    return nameFrom([&](PageStart& page) {
        RIR_ENCLOSURE_MGT request{sesPages, receivePage, {processor, configurationPage}, 0, 0, {}};
        request.setBuffer(page.data(), startSize);
        adapter.ask("RirEnclosureMgt()", RirEnclosureMgt(adapter.getAdapterHandle(), &request), {QorAdapter::anyRefusal});
    });
}

std::string nameOf(QorAdapter& adapter, const RIR_STORAGE_DEVICE& device) {
    constexpr std::uint8_t receiveDiagnosticResults[] = {0x1C, 1, configurationPage, 0, startSize, 0};
    return nameFrom([&](PageStart& page) {
        adapter.ask("RirSendScsiCommand()",
                    RirSendScsiCommand(adapter.getAdapterHandle(), &device, sizeof receiveDiagnosticResults, receiveDiagnosticResults,
                                       nullptr, page.data(), startSize, RIR_SCSI_DATA_IN, false, nullptr, nullptr, 0, nullptr, nullptr),
                    {QorAdapter::anyRefusal});
    });
}

template <class Key>
std::optional<std::uint32_t> onlyOne(const std::multimap<Key, std::uint32_t>& numbers, const Key& key) {
    return numbers.count(key) == 1 ? std::optional(numbers.find(key)->second) : std::nullopt;
}

} // namespace

QorEnclosureProcessors::QorEnclosureProcessors(QorAdapter& owner) : adapter(owner) {
    constexpr std::int32_t getCount = 1, getInfo = 7;
    RIR_ENCLOSURE_MGT request{};
    request.command = getCount;
    if (!askEnclosure(adapter, RirEnclosureMgt(adapter.getAdapterHandle(), &request))) return;
    constexpr std::uint32_t most = 64;
    const std::uint32_t count = std::min(take<std::uint32_t>(request.data), most);
    for (std::uint32_t i = 0; i < count; ++i) {
        unnamed.insert(i); // its number, perhaps, where the firmware does not tell it
        request = {};
        request.command = getInfo;
        request.parameters[0] = i;
        if (!askEnclosure(adapter, RirEnclosureMgt(adapter.getAdapterHandle(), &request))) continue;
        const auto& [number, bus, target, lun, unused] = request.parameters;
        byAddress.emplace(std::array{bus, target, lun}, number);
        unnamed.insert(number);
    }
}

std::optional<std::uint32_t> QorEnclosureProcessors::numberOf(const RIR_STORAGE_DEVICE_INFO& info) {
    const RIR_STORAGE_DEVICE& device = info.device;
    const auto found = onlyOne(byAddress, {device.bus, device.target, device.lun});
    if (found || info.rirStdDevType != deviceEnclosure) return found;
    for (const std::uint32_t processor : std::exchange(unnamed, {})) byName.emplace(nameOf(adapter, processor), processor);
    const std::string name = byName.empty() ? std::string() : nameOf(adapter, device);
    return name.empty() ? std::nullopt : onlyOne(byName, name);
}
