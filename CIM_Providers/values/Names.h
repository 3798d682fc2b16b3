// The small vocabulary of the instance cache and of everything that reads it: object types, kinds of change, result codes, the texts
// that identify an object, and the builder of view instances.
#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <type_traits>
#include <utility>
#include <vector>

#include "CIM_Providers/os/WYXLog.h"
#include "CIM_Providers/values/CIMTypes.h"
#include "storlib/util/ModelEnums.h"

inline constexpr char smiNameSpace[] = "root/wyx/qor/smi_15"; // of the provider's classes
inline constexpr char interopNameSpace[] = "root/interop";    // of the profiles

// What an entry of the cache stands for.
enum _eQORObjectType : std::uint32_t {
    QOR_PHYSICAL_DEVICE = 0,
    QOR_CONTROLLER = 1,
    QOR_STORAGE_VOLUME = 2,
    QOR_STORAGE_POOL = 4,
    QOR_SOURCE_POOL = 5,
    QOR_ENCLOSURE = 7,
    QOR_SES_ELEMENT = 8,
    QOR_JOB = 12,
    QOR_EVENT = 14,
    QOR_FIXED_SETTING = 15,
    QOR_PRIMORDIAL_GENERATED_SETTING = 16,
    QOR_CONCRETE_GENERATED_SETTING = 17,
};

enum _eQOREventType : std::uint32_t { QOR_CREATED = 0, QOR_DELETED = 1, QOR_MODIFIED = 2 };

// Results of the layer in front of the storage library; 21 is thrown as such where no library is attached.
enum _FSAIF_Return : std::uint32_t {
    FSAIF_SUCCESS = 0,
    FSAIF_NOT_IMPL = 1,
    FSAIF_NOT_ALLOWED = 2,
    FSAIF_FAIL = 3,
    FSAIF_INVALID_PARAM = 4,
    FSAIF_NO_MEMORY = 5,
    FSAIF_FW_FAILURE = 6,
    RIR_SYSTEM_FAILURE = 7,
    FSAIF_UNKNOWN_ERROR = 8,
    FSAIF_NO_CONTROLLER = 9,
    FSAIF_INVALID_OBJECT_REF = 10,
    FSAIF_NOT_SUPPORTED = 11,
    FSAIF_CACHE_ACCESS_FAILED = 12,
    FSAIF_CACHE_OBJECT_NOT_FOUND = 13,
    FSAIF_CACHE_KEY_NOT_UNIQUE = 14,
    FSAIF_SCSI_GEN_FAIL = 15,
    FSAIF_SCSI_MORE_INFO = 16,
    FSAIF_OP_INVALID = 17,
    FSAIF_DEVICE_NOT_FOUND = 18,
    FSAIF_ADAP_OPEN_FAILED = 19,
    FSAIF_VSTREAM_NULL_BUFFER = 20,
    FSAIF_NO_LIBRARY = 21,
    FSAIF_HAS_PARTITION = 22,
    FSAIF_IN_USE = 23,
    FSAIF_IMAGE_REFUSED = 26,
};

// The identifier texts of the views. A parser wants every number, within the range of its kind, and nothing else.
std::string controllerName(std::uint32_t controller); // "qorController_1"
std::optional<std::uint16_t> parseController(const std::string& name);
std::string controllerOfService(const std::string& name); // "qorController_1" for "SpareConfigService_1"

struct _pdiskIdf {
    std::uint32_t controller = 0, channel = 0, device = 0;

    std::string text() const; // "1_0_5"
    static std::optional<_pdiskIdf> parse(const std::string& text);
    static std::optional<_pdiskIdf> parseStart(const std::string& text); // of an extent or element, whose identifier may go on behind it
    bool operator==(const _pdiskIdf&) const = default;
};

struct _vdiskIdf {
    std::uint32_t controller = 0, drive = 0;

    std::string text() const; // "1_5"
    static std::optional<_vdiskIdf> parse(const std::string& text);
    bool operator==(const _vdiskIdf&) const = default;
};

inline constexpr const char* raidLevelNames[] = {
    "RAID 0",   "RAID 1",  "RAID 1E",  "RAID 3",         "RAID 4",      "RAID 5",        "RAID 5E", "RAID 5EE", "RAID 00",  "RAID 10",
    "RAID 1E0", "RAID 50", "RAID 5E0", "SPANNED VOLUME", "RAID VOLUME", "SIMPLE VOLUME", "RAID 6",  "RAID 60",  "RAID 6RS", "RAID 60RS"};
const char* raidLevelText(std::uint32_t level); // "RAID UNKNOWN" when it is not set, "INVALID RAID LEVEL" for any other number

// Traces "ENTER : name" now and "EXIT  : name" on every way out.
struct rirMethodTrace : WyxTraceScope {
    explicit rirMethodTrace(const char* name) : WyxTraceScope(name, "ENTER :", "EXIT  :") {}
};

// What a property is the key of: nothing, the class that is built from its view, or the cached object as well.
enum class Key { no, view, object };

// A view instance under construction. The CIM type is the explicit template argument; wider values are cut to it.
class rirCIMInstanceWrapper : public qor::cim::fwf::CIMInstance {
public:
    template <class T, class V = T>
    void add(std::string name, const V& value, Key key = Key::no) {
        addProperty(qor::cim::fwf::property<T>(std::move(name), static_cast<T>(value), key == Key::object, key != Key::no));
    }
    // An array with one element for each object: what a member or function gives for it, or a constant.
    template <class T, class Objects, class F>
    void column(std::string name, const Objects& objects, const F& value, Key key = Key::no) {
        std::vector<T> values;
        for (const auto& object : objects)
            if constexpr (std::is_invocable_v<const F&, decltype(object)>)
                values.push_back(static_cast<T>(std::invoke(value, object)));
            else
                values.push_back(static_cast<T>(value));
        add<std::vector<T>>(std::move(name), values, key);
    }
};

// ---- Nothing in the system calls this ----

void logFsaifError(const _FSAIF_Return& code); // the name as the whole line
