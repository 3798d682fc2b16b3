// Settings outside the RAID configuration: the controller's BIOS, the boot device, and its programmable logic.
#include <algorithm>
#include <bit>
#include <iterator>

#include "Command/Qor/common/controller/properties.h"
#include "Command/Qor/common/link/entry.h"
#include "Command/Qor/common/link/fib.h"
#include "Command/Qor/common/link/send.h"

namespace {

template <class Body>
RIR_STATUS tracedEntry(const char* name, void* handle, Body&& body) {
    return entry<Gate::Read>(name, handle, [&](FSAAPI_CONTEXT& c) {
        const RIR_STATUS status = attempt([&] { body(c); });
        if (status != RIR_STS_SUCCESS) RirDebugPrintf("%s: <> catch\n", name);
        return status;
    });
}

// Sends one property; property 0 stands for none.
void sendProperty(FSAAPI_CONTEXT& c, std::uint32_t property, std::span<const std::uint8_t> value) {
    refreshInformation(c);
    QORIO_DYN_ADAP_PROPS_INTERFACE_TYPE record{};
    if (property != 0) {
        record.select(property);
        record.setValid(property);
        std::ranges::copy(value, record.bytes + rowsOf(property).front().offset);
    }
    SendSetDynamicAdapterPropertiesFib(c, record);
}

// The firmware counts its commands and sub-commands from 0; what it does not know is 0, too.
std::uint32_t fromZero(std::uint32_t number, std::uint32_t last) { return number >= 1 && number <= last ? number - 1 : 0; }

} // namespace

RIR_STATUS RirInvokeSetBiosParamsCommand(void* handle, std::uint32_t command, std::uint32_t flag, int value) {
    return tracedEntry("RirInvokeSetBiosParamsCommand", handle, [&](FSAAPI_CONTEXT& c) {
        using namespace rirProperty;
        constexpr std::uint32_t properties[] = {runtimeBios, arrayBbs, drivesDuringPost, backplane, biosHalt}, firstWithValue = 3;
        if (command >= std::size(properties)) return sendProperty(c, 0, {});
        const std::uint32_t property = properties[command], wanted = command < firstWithValue ? flag : std::uint32_t(value);
        const std::uint8_t mask = rowsOf(property).front().mask;
        const auto byte = std::uint8_t(wanted << std::countr_zero(mask) & mask);
        sendProperty(c, property, bytesOf(byte));
    });
}

RIR_STATUS RirInvokeSetBootDevice(void* handle, const void* device8) {
    return tracedEntry("RirInvokeSetBootDevice", handle, [&](FSAAPI_CONTEXT& c) {
        if (!device8) throw RIR_STS_BAD_PARAMETER;
        sendProperty(c, rirProperty::bootDevice, {static_cast<const std::uint8_t*>(device8), 8});
    });
}

RIR_STATUS RirInvokeCpldCommand(void* handle, std::uint32_t command, std::uint32_t subCommand) {
    return tracedEntry("RirInvokeCpldCommand", handle, [&](FSAAPI_CONTEXT& c) {
        constexpr std::uint32_t forcedReload = 2;
        if (!c.feature(FEAT_EXTENDED_COMMANDS)) throw RIR_STS_NOT_SUPPORTED;
        _FIB fib(FIB_CPLD, fibPayloadSize);
        fib.word(2, fromZero(command, 7));
        if (command == 3 || command == 4 || command == 6) fib.word(3, fromZero(subCommand, 6));
        RirInternalSendReceiveFib(c, fib);
        if (command == forcedReload) return; // the logic that would answer is being reloaded
        if (fib.word(0) != ST_OK) throw RIR_STS_BAD_PACKET;
        must(judge(fib.word(2),
                   {{CT_RES_OK, RIR_STS_SUCCESS}, {CT_RES_BAD_ARGUMENT, RIR_STS_BAD_PARAMETER}, {144, RIR_STS_VALUE_UNCHANGED}},
                   RIR_STS_GENERAL_FAILURE));
    });
}
