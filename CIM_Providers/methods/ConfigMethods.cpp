// Methods about the configuration of the controllers as a whole, and the check of a client's login.
#include <cstring>
#include <memory>
#include <string>

#include "CIM_Providers/methods/Call.h"
#include "CIM_Providers/methods/HostLogin.h"
#include "CIM_Providers/methods/QorRIRIfOperations.h"
#include "CIM_Providers/monitor/RirRaidMonitor.h"

using std::string;

// As the monitor has last seen it.
_FSAIF_Return FsaifExGetXmlConfig(Call& call) {
    WyxLogMsg(4, "Entering FsaifExGetXmlConfig");
    const std::shared_ptr<const string> document = xmlBuffer();
    call.out<string>("xmlConfig", document ? *document : "");
    return FSAIF_SUCCESS;
}

_FSAIF_Return FsaifExSaveConfig(Call& call) {
    string document;
    const _FSAIF_Return result = fsaifSaveConfig(document, call.ret);
    if (result != FSAIF_SUCCESS) refuse(result, "fsaifSaveConfig failed");
    call.out<string>("SavedConfiguration", document);
    return FSAIF_SUCCESS;
}

_FSAIF_Return FsaifExClearConfig(Call& call) { return FsaifResetConfig(call.controller(), call.ret); }

// The configuration begins with its first element; what a saved document has before it is for people.
_FSAIF_Return FsaifExRestoreConfig(Call& call) {
    string document = call.in<string>("Configuration");
    const auto force = EnumForceOption(call.in<std::uint32_t>("ForceOption"));
    const bool slotIDs = call.in<bool>("SlotIDFlag");
    const std::size_t start = document.find("<System");
    if (start == string::npos) throw FSAIF_INVALID_PARAM;
    document.erase(0, start);
    char* text = document.data();
    return fsaifPlayConfig(&text, static_cast<std::int32_t>(document.size()), force, "/var/log/RestoreConfig.log", slotIDs, call.ret);
}

_FSAIF_Return FsaifExVerifyUser(Call& call) {
    WyxLogMsg(4, "FsaifExVerify Enter");
    const auto text = [&](const char* name, const char* missing) {
        std::vector<std::int8_t> characters = call.all<std::int8_t>(name, missing);
        string joined(characters.begin(), characters.end());
        if (!characters.empty()) explicit_bzero(characters.data(), characters.size());
        return joined;
    };
    const string user = text("Username", "No valid user name");
    string password = text("Password", "No valid password");
    const bool valid = hostLoginValid(user, password);
    explicit_bzero(password.data(), password.size());
    return valid ? FSAIF_SUCCESS : FSAIF_NOT_ALLOWED;
}
