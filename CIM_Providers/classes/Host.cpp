// The machine that the provider runs on: computer system, physical package, and the association between them.
#include "CIM_Providers/classes/Host.h"

#include <algorithm>
#include <cstring>

#include "CIM_Providers/framework/BuiltPlugin.h"
#include "CIM_Providers/framework/MatchedAssociation.h"
#include "CIM_Providers/framework/PluginsManager.h"
#include "CIM_Providers/os/WYXSystem.h"

namespace qor::cim::fwf {

// Describes the host from what the operating system tells, as one computer system and one physical
// package. Both builders take their identifying key from requiredName(), so the association can
// pair the package's Tag with the system's Name. A host name that cannot be read is logged and
// returned as empty by hostKey(), and requiredName() turns that into a CIMException, so that no
// instance without its key is built. A missing address, by contrast, only leaves ElementName
// empty.
std::optional<std::string> hostKey() {
    const auto name = hostName();
    if (!name) WyxLogMsg(logError, "%s :: OsNeutralLib WyxGetHostName returned error %d.", "getKeyAttributes", 1);
    return name;
}

std::string hostAddress() {
    constexpr char loopback[] = "127.0.0";
    WyxHostAddressList found = {};
    // A failed call and a list with no usable address both end in an empty string, so the caller
    // cannot tell them apart.
    if (WyxGetHostIPAddress(&found) != 0) return "";
    // The reported count is capped at the size of the array, so a larger count cannot lead past
    // its end.
    for (std::size_t i = 0; i < std::min<std::size_t>(found.count, std::size(found.address)); ++i) {
        // strnlen stops at the end of the buffer, so an address that fills it without a
        // terminating zero is still read within bounds.
        const std::string address(found.address[i], strnlen(found.address[i], sizeof found.address[i]));
        if (address.find(loopback) == std::string::npos) return address;
        WyxLogMsg(logDebug, "Ip Address %s %s", address.c_str(), loopback);
    }
    return "";
}

namespace {

std::string requiredName() {
    if (const auto name = hostKey()) return *name;
    throw CIMException(1, "Failed to retrieve Host Name.");
}

// The cached entry is not used, hence the unnamed parameter.
void buildSystem(const Raw&, Built& out) {
    out.key("CreationClassName", "QOR_HostComputerSystem");
    out.key("Name", requiredName());
    out.add<std::string>("Version", "9.08");
    out.add<std::string>("NameFormat", "Other");
    out.add<std::vector<std::uint16_t>>("OperationalStatus", {2}); // OK
    out.add<std::vector<std::uint16_t>>("Dedicated", {0});         // not dedicated
    out.add<std::string>("ElementName", hostAddress());
}

void buildPackage(const Raw&, Built& out) {
    out.key("CreationClassName", "QOR_HostPhysicalPackage");
    out.key("Tag", requiredName());
}

constexpr MethodLines lines = {"Entering QOR_HostComputerSystem::invokeMethod()", "Exiting QOR_HostComputerSystem::invokeMethod()"};
constexpr const char* configuration[] = {"SaveConfig", "VerifyUser", "RestoreConfig", "GetXmlConfig"};
constexpr MethodRule methods[] = {
    {.names = configuration, .result = zeroOr<4>, .lines = &lines},
    {.unlisted = 0, .answer = answerRole, .lines = &lines}, // any other name asks for the caller's role
};

constexpr BuiltRow built[] = {
    {.cls = "QOR_HostComputerSystem", .entries = oneEntry, .build = buildSystem, .methods = methods},
    {.cls = "QOR_HostPhysicalPackage", .entries = oneEntry, .build = buildPackage},
};

constexpr MatchedRow matched[] = {
    {"QOR_HostComputerSystemPackage", {"QOR_HostPhysicalPackage", "Antecedent", "Tag"}, {"QOR_HostComputerSystem", "Dependent", "Name"}},
};

} // namespace

void addHost(Registry& registry) {
    registry.add(built);
    registry.add(matched);
}

} // namespace qor::cim::fwf
