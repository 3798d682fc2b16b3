// The controller's dynamic properties: settings that have a number, a validity bit and a place in one record.
#include "Command/Qor/common/controller/properties.h"

#include <algorithm>

#include "Command/Qor/common/link/entry.h"
#include "Command/Qor/common/link/fib.h"
#include "Command/Qor/common/link/send.h"
#include "Command/Qor/common/link/snapshot.h"
#include "Command/Qor/common/physical/partitiontable.h"
#include "storlib/util/ModelEnums.h"

namespace {

constexpr std::size_t ownValuesAt = 200;
constexpr std::uint8_t hbaMode = 3; // as the firmware numbers it

// Sends the record with this VM command in its first word.
_FIB exchange(FSAAPI_CONTEXT& c, const QORIO_DYN_ADAP_PROPS_INTERFACE_TYPE& record, VmCommand command) {
    if (!c.feature(FEAT_DYNAMIC_PROPERTIES)) throw RIR_STS_NOT_SUPPORTED;
    _FIB request(FIB_CONTAINER, sizeof record);
    put(request.payload, 0, record);
    request.word(0, command);
    return sendWithRetry(c, request);
}

// The drives that the handle knows. One that is away hangs on no connector and goes nowhere.
std::vector<QORIO_PHYDEV_INFO_S> presentDrives(FSAAPI_CONTEXT& c) {
    constexpr std::uint8_t enclosure = 13;
    std::vector<QORIO_PHYDEV_INFO_S> drives;
    const auto config = qorIoConfig(c);
    if (!config) return drives;
    must(config->unreadPhyDevs); // another one may hang there
    for (const auto& [record] : config->phyDevs)
        if (record.deviceType != enclosure) drives.push_back(record);
    return drives;
}

// Drives on lanes that leave RAID mode go to the host, and no logical drive may lie on them.
void checkLeaving(FSAAPI_CONTEXT& c, std::uint32_t lanes) {
    std::vector<std::uint32_t> slices;
    for (const auto& drive : presentDrives(c))
        if (drive.isOnLanes(lanes)) slices.push_back(drive.slice);
    if (!partitionsOn(c, slices).empty()) throw RIR_STS_DISK_IN_USE;
}

// In HBA mode all drives do, and none may be prepared for logical drives: another program may be about to make one. A failed one takes
// none.
void checkAllLeaving(FSAAPI_CONTEXT& c) {
    for (const auto& drive : presentDrives(c)) {
        const QORIO_PHYDEV_INFO_S now = readPhyDev(c, drive.handle);
        if (now.isInitialised() && !(now.flags[0] & now.failed)) throw RIR_STS_DISK_IN_USE;
    }
}

} // namespace

void RirReadProperties(FSAAPI_CONTEXT& c) {
    if (!c.feature(FEAT_DYNAMIC_PROPERTIES)) return;
    SendGetDynamicAdapterPropertiesFib(c, c.properties);
    if (!c.properties.valid(rirProperty::controllerMode)) return;
    c.info.controllerMode =
        lookUp(c.properties.bytes[rowsOf(rirProperty::controllerMode).front().offset],
               {{0, modeRaidHideRaw}, {hbaMode, modeHBA}, {6, modeAutoVolume}, {8, modeSimpleVolume}, {18, modeVantix}}, modeRaidExposeRaw);
}

void SendGetDynamicAdapterPropertiesFib(FSAAPI_CONTEXT& c, QORIO_DYN_ADAP_PROPS_INTERFACE_TYPE& record) {
    const RirApiEntryExit trace("SendGetDynamicAdapterPropertiesFib");
    const _FIB answer = exchange(c, {}, VM_GetDynAdapProps);
    if (!isOneOf(answer.word(0), {ST_OK, VM_GetDynAdapProps})) throw RIR_STS_SCSI_FAILED; // some leave the command there
    record = take<QORIO_DYN_ADAP_PROPS_INTERFACE_TYPE>(answer.payload);
}

void SendSetDynamicAdapterPropertiesFib(FSAAPI_CONTEXT& c, const QORIO_DYN_ADAP_PROPS_INTERFACE_TYPE& record) {
    const RirApiEntryExit trace("SendSetDynamicAdapterPropertiesFib");
    const _FIB answer = exchange(c, record, VM_SetDynAdapProps);
    if (answer.word(0) != ST_OK) throw RIR_STS_SCSI_FAILED;
    must(judge(answer.word(10),
               {{430, RIR_STS_NO_BATTERY},
                {433, RIR_STS_CACHE_PRESERVED},
                {434, RIR_STS_TESSEL_PRESENT},
                {437, RIR_STS_PROPERTY_REFUSED},
                {285, RIR_STS_SET_MODE_FAILED},
                {440, RIR_STS_FEATURE_NOT_SUPPORTED},
                {441, RIR_STS_OUT_OF_RANGE}},
               RIR_STS_SUCCESS));
}

// Callers need not know which controller announces the properties that only some have: elsewhere they are not valid.
RIR_STATUS RirGetAdapterProperties(void* handle, QORIO_DYN_ADAP_PROPS_INTERFACE_TYPE* properties) {
    return entry<Gate::Read>("RirGetAdapterProperties", handle, [&](FSAAPI_CONTEXT& c) {
        if (!properties) throw RIR_STS_BAD_PARAMETER;
        *properties = c.properties;
        if (!c.info.ownInterface) {
            std::fill_n(properties->bytes + 4 + rirProperty::firstOwn / 8, 16, 0);
            std::fill(properties->bytes + ownValuesAt, std::end(properties->bytes), 0);
        }
    });
}

// `value` holds the property's values one behind the other, as the record does.
RIR_STATUS RirSetAdapterProperty(void* handle, std::uint32_t property, const void* value) {
    return entry<Gate::Write>("RirSetAdapterProperty", handle, [&](FSAAPI_CONTEXT& c) {
        const std::span<const PropertyRow> rows = rowsOf(property);
        if (rows.empty() || (property >= rirProperty::firstOwn && !c.info.ownInterface)) throw RIR_STS_NOT_SUPPORTED;
        if (!value) throw RIR_STS_BAD_PARAMETER;
        QORIO_DYN_ADAP_PROPS_INTERFACE_TYPE record{};
        record.select(property);
        record.setValid(property);
        const std::size_t first = rows.front().offset, end = rows.back().offset + rows.back().width;
        std::memcpy(record.bytes + first, value, end - first);
        const std::uint8_t mask = rows.front().mask;
        record.bytes[first] = std::uint8_t(record.bytes[first] << std::countr_zero(mask) & mask);
        if (property == rirProperty::controllerMode && record.bytes[first] == hbaMode) checkAllLeaving(c);
        if (property == rirProperty::lanesInUse) {
            RirReadProperties(c);
            checkLeaving(c, c.properties.value(first, 4) & ~record.value(first, 4));
        }
        SendSetDynamicAdapterPropertiesFib(c, record);
    });
}
