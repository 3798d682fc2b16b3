// Finds out which device is which enclosure processor: by the address that the firmware tells, else by what the enclosure calls itself.
#include "RaidModel/Implementation/Qor/QorEnclosureProcessors.h"

#include <algorithm>
#include <utility>

#include "Command/Qor/common/rir_api.h"
#include "RaidModel/Implementation/Qor/QorAdapter.h"
#include "RaidModel/Implementation/Qor/QorHelpers.h"
#include "RaidModel/Implementation/Qor/QorSES2EnclosureDevice.h"
#include "storlib/util/SCSICommand.h"

namespace {

// Matches enclosure devices to the numbers the controller gives its enclosure processors. The
// constructor asks the firmware for each processor's address and collects the numbers whose names
// may be needed. numberOf tries the address first, and for an enclosure device then compares names
// from SES page 1, read by processor number on one side and by a SCSI command to the device on the
// other. The processors' names are read only once, at the first need.
constexpr std::uint8_t configurationPage = 1, startSize = 32;
using PageStart = std::array<std::uint8_t, startSize>;

// SES page 1 begins with the processor's place among those of its enclosure, and with the enclosure's name. Empty when it cannot be
// read.
template <class Read>
std::string nameFrom(Read&& read) {
    // Starts as zeroes, so the page code cannot look right before a read has delivered it.
    PageStart page{};
    for (int tries = 3; tries > 0 && page[0] != configurationPage; --tries) read(page); // it may be busy, or have news to report first
    const auto start = page.begin() + 8, name = page.begin() + 12, end = page.begin() + 20;
    // A page whose eight name bytes are all zero counts as unnamed, even if the four bytes before
    // them are set.
    const bool isNamed = page[0] == configurationPage && std::any_of(name, end, [](std::uint8_t byte) { return byte != 0; });
    return isNamed ? std::string(start, end) : std::string();
}

std::string nameOf(QorAdapter& adapter, std::uint32_t processor) {
    return nameFrom([&](PageStart& page) {
        // The request points at the page's buffer, and the answer is judged there by its first
        // byte, so the result of the call can be ignored.
        RIR_ENCLOSURE_MGT request = pageRequest(receivePage, processor, configurationPage, page.data(), startSize);
        askEnclosure(adapter, RirEnclosureMgt(adapter.getAdapterHandle(), &request));
    });
}

std::string nameOf(QorAdapter& adapter, const RIR_STORAGE_DEVICE& device) {
    SCSICommand command;
    // Built once and sent again on each try; only its command bytes are used, as the data goes
    // straight into the page.
    command.initReadSES(configurationPage, startSize);
    return nameFrom([&](PageStart& page) {
        adapter.ask("RirSendScsiCommand()",
                    RirSendScsiCommand(adapter.getAdapterHandle(), &device, command.getScsiCmdSize(), command.getScsiCmd().CPtr(), nullptr,
                                       page.data(), startSize, RIR_SCSI_DATA_IN, false, nullptr, nullptr, 0, nullptr, nullptr),
                    {QorAdapter::anyRefusal});
    });
}

template <class Key>
std::optional<std::uint32_t> onlyOne(const std::multimap<Key, std::uint32_t>& numbers, const Key& key) {
    // Two processors under one key give no number at all, since either could be the right one.
    return numbers.count(key) == 1 ? std::optional(numbers.find(key)->second) : std::nullopt;
}

} // namespace

QorEnclosureProcessors::QorEnclosureProcessors(QorAdapter& owner) : adapter(owner) {
    constexpr std::int32_t getCount = 1, getInfo = 7;
    RIR_ENCLOSURE_MGT request{};
    request.command = getCount;
    // On a refusal both the addresses and the candidates stay empty, and numberOf finds nothing.
    if (!askEnclosure(adapter, RirEnclosureMgt(adapter.getAdapterHandle(), &request))) return;
    constexpr std::uint32_t most = 64;
    // A reply of 70 is cut to 64, which bounds the number of requests below.
    const std::uint32_t count = std::min(take<std::uint32_t>(request.data), most);
    for (std::uint32_t i = 0; i < count; ++i) {
        unnamed.insert(i); // its number, perhaps, where the firmware does not tell it
        // The answer overwrites the parameters that carried the question, so the request is
        // cleared for each round.
        request = {};
        request.command = getInfo;
        request.parameters[0] = i;
        if (!askEnclosure(adapter, RirEnclosureMgt(adapter.getAdapterHandle(), &request))) continue;
        // These names refer into the request and hold only until it is cleared. The number told
        // here may differ from i, and then both are candidates.
        const auto& [number, bus, target, lun, unused] = request.parameters;
        byAddress.emplace(std::array{bus, target, lun}, number);
        unnamed.insert(number);
    }
}

std::optional<std::uint32_t> QorEnclosureProcessors::numberOf(const RIR_STORAGE_DEVICE_INFO& info) {
    const RIR_STORAGE_DEVICE& device = info.device;
    const auto found = onlyOne(byAddress, {device.bus, device.target, device.lun});
    // A device that is not an enclosure ends here with an empty result, without any page being
    // read.
    if (found || info.rirStdDevType != deviceEnclosure) return found;
    // The exchange empties the candidates, so later calls use byName as it stands. Processors that
    // gave no name are stored under the empty string.
    for (const std::uint32_t processor : std::exchange(unnamed, {})) byName.emplace(nameOf(adapter, processor), processor);
    const std::string name = byName.empty() ? std::string() : nameOf(adapter, device);
    // Without this test, an unnamed device would match a single unnamed processor.
    return name.empty() ? std::nullopt : onlyOne(byName, name);
}
