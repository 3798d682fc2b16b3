// The provider's client service: saves, reads and replays the controller configuration, and checks users.
#include "CIM_Providers/classes/Host.h"
#include "CIM_Providers/framework/BuiltPlugin.h"
#include "CIM_Providers/framework/PluginsManager.h"

namespace qor::cim::fwf {

namespace {

void build(const Raw&, Built& out) {
    // The host's name may be missing. The key SystemName is then left out rather than given empty.
    const auto host = hostKey();
    if (host) out.key("SystemName", *host);
    out.key("Name", "QOR_ClientService");
    out.key("CreationClassName", "QOR_ClientService");
    out.key("SystemCreationClassName", "QOR_ControllerComputerSystem");
    out.add<std::string>("HostName", host);
    out.add<std::string>("IPAddress", hostAddress());
}

constexpr MethodLines lines = {"Entering QOR_ClientService::invokeMethod()", "Exiting QOR_ClientService::invokeMethod()"};
constexpr const char *configuration[] = {"SaveConfig", "VerifyUser", "RestoreConfig", "GetXmlConfig"},
                     *role[] = {"IsUserRoleAdmin"}; // only administrators get here
// The role question has its own answer function, answerRole. The configuration methods pass their
// results through zeroOr<3> and have 8 set for an exception.
constexpr MethodRule methods[] = {
    {.names = role, .answer = answerRole, .lines = &lines},
    {.names = configuration, .result = zeroOr<3>, .exception = 8, .lines = &lines},
};

// build ignores the entry that it is given, so the instance rests on the host and on fixed names
// alone.
constexpr BuiltRow built[] = {{.cls = "QOR_ClientService", .entries = oneEntry, .build = build, .methods = methods}};

} // namespace

void addClientService(Registry& registry) { registry.add(built); }

} // namespace qor::cim::fwf
