// Single objects in the instance cache.
#include "CIM_Providers/cache/QorCacheUtils.h"

#include <string>

#include "CIM_Providers/cache/QorCacheManager.h"
#include "CIM_Providers/os/WYXLog.h"

using namespace qor::cim::fwf;

namespace {

using Object = std::shared_ptr<const CIMInstance>;

CIMProperty key(const char* name, const std::string& value) { return property<std::string>(name, value, true, true); }

// Counts through all views of the type instead of stopping at the first match, because a second
// match has to turn the result into FSAIF_CACHE_KEY_NOT_UNIQUE. In that case `found` still holds
// the first match; without any match it stays as the caller passed it.
_FSAIF_Return theOnly(_eQORObjectType type, const char* name, const std::string& id, Object& found) {
    const CIMProperty wanted = key(name, id);
    int count = 0;
    for (const Object& stored : QorCacheManager::getInstance(true).instances(type)) {
        const CIMProperty* own = stored->getKeyPropertyByName(name);
        if (own && own->equals(wanted) && count++ == 0) found = stored;
    }
    return count == 0 ? FSAIF_CACHE_OBJECT_NOT_FOUND : count == 1 ? FSAIF_SUCCESS : FSAIF_CACHE_KEY_NOT_UNIQUE;
}

// The view's own keys select what to modify. A stored view is replaced, not altered, so `object`
// still shows the old value afterwards.
_FSAIF_Return change(_eQORObjectType type, const CIMInstance& object, const std::string& name, std::uint16_t value) {
    const int result = QorCacheManager::getInstance(true).modifyObjectInstance(type, object.keys(), {property<std::uint16_t>(name, value)});
    return result == 0 ? FSAIF_SUCCESS : FSAIF_FAIL;
}

} // namespace

_FSAIF_Return getCacheObject(std::uint16_t controller, Object& found) {
    const rirMethodTrace trace("getCacheObjectInstances");
    // None and several are both reported as FSAIF_INVALID_OBJECT_REF here, unlike for disks and
    // drives, where the caller can tell them apart.
    if (theOnly(QOR_CONTROLLER, "CSName", controllerName(controller), found) == FSAIF_SUCCESS) return FSAIF_SUCCESS;
    WyxLogMsg(logError, "Failed to get Adapter Object from Cache");
    return FSAIF_INVALID_OBJECT_REF;
}

_FSAIF_Return getCacheObject(const _pdiskIdf& disk, Object& found) {
    return theOnly(QOR_PHYSICAL_DEVICE, "DDDeviceID", disk.text(), found);
}

_FSAIF_Return getCacheObject(const _vdiskIdf& drive, Object& found) {
    const _FSAIF_Return result = theOnly(QOR_STORAGE_POOL, "SPInstanceID", drive.text(), found);
    // Only a drive that is missing from the storage pools is looked up among the source pools. A
    // duplicate among the storage pools is returned as it is.
    if (result != FSAIF_CACHE_OBJECT_NOT_FOUND) return result;
    return theOnly(QOR_SOURCE_POOL, "SPInstanceID", drive.text(), found);
}

_FSAIF_Return setCacheProperty(const std::string& name, std::uint16_t controller, std::uint16_t value) {
    const rirMethodTrace trace("setCacheProperty");
    Object found;
    const _FSAIF_Return result = getCacheObject(controller, found);
    return result == FSAIF_SUCCESS ? change(QOR_CONTROLLER, *found, name, value) : result;
}

_FSAIF_Return setCacheProperty(const std::string& name, const _pdiskIdf& disk, std::uint16_t value) {
    constexpr std::uint16_t fixed = 2;
    Object found;
    if (const _FSAIF_Return result = getCacheObject(disk, found); result != FSAIF_SUCCESS) return result;
    const CIMProperty* present = found->getPropertyByName(name);
    // A missing property, one without a 16-bit value and one that holds 2 all end here; with a
    // present value of 3, for example, the change goes ahead.
    if (!present || present->first<std::uint16_t>().value_or(fixed) == fixed) return FSAIF_NOT_ALLOWED;
    return change(QOR_PHYSICAL_DEVICE, *found, name, value);
}

bool fsautIsSesElement(const _pdiskIdf& disk) {
    bool answer = false;
    return getCacheProperty("isSesElement", disk, answer) == FSAIF_SUCCESS && answer;
}

int getADFeature(std::uint16_t controller, FeatureEnum feature) {
    std::vector<std::uint32_t> values;
    getCacheProperty("CSfeatPropValues", controller, values);
    const auto position = static_cast<std::size_t>(feature);
    // The feature's number is the index into the list. With five values, position 4 gives the last
    // one and position 5 gives 0; a failed lookup leaves the list empty, so it gives 0 too.
    return position < values.size() ? static_cast<int>(values[position]) : 0;
}
