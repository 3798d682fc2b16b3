// The check of a client's login, a user name and password of this host. It asks the host's pluggable authentication modules, as the host's
// own login does. Their library is opened when it is needed, so that the provider also runs on a host without it, where nobody can log in.
#include <dlfcn.h>

#include <cstdlib>
#include <cstring>
#include <string>

#include "CIM_Providers/methods/Call.h"

using std::string;

namespace {

// The library's interface, as far as it is used here.
struct pam_handle;
struct pam_message {
    int style;
    const char* text;
};
struct pam_response {
    char* text;
    int unused;
};
struct pam_conv {
    int (*answer)(int count, const pam_message** questions, pam_response** answers, void* password);
    void* password;
};
constexpr int success = 0, conversationFailed = 19, promptHidden = 1, noEmptyPassword = 1;

// The one question is that for the password. The modules free the answers.
int answer(int count, const pam_message** questions, pam_response** answers, void* password) {
    constexpr int mostQuestions = 32;
    if (count <= 0 || count > mostQuestions) return conversationFailed;
    auto* const list = static_cast<pam_response*>(std::calloc(static_cast<std::size_t>(count), sizeof(pam_response)));
    if (!list) return conversationFailed;
    for (int i = 0; i < count; ++i)
        if (questions[i]->style == promptHidden) list[i].text = strdup(static_cast<const char*>(password));
    *answers = list;
    return success;
}

template <class Function>
Function* function(void* library, const char* name) {
    return reinterpret_cast<Function*>(dlsym(library, name));
}

bool hostLoginValid(const string& user, const string& password) {
    // Modules do not bear being unloaded, so the library stays.
    static void* const library = dlopen("libpam.so.0", RTLD_NOW | RTLD_LOCAL);
    if (!library) return false;
    const auto start = function<int(const char*, const char*, const pam_conv*, pam_handle**)>(library, "pam_start");
    const auto authenticate = function<int(pam_handle*, int)>(library, "pam_authenticate");
    const auto checkAccount = function<int(pam_handle*, int)>(library, "pam_acct_mgmt");
    const auto end = function<int(pam_handle*, int)>(library, "pam_end");
    if (!start || !authenticate || !checkAccount || !end) return false;

    const pam_conv conversation{answer, const_cast<char*>(password.c_str())};
    pam_handle* handle = nullptr;
    if (start("login", user.c_str(), &conversation, &handle) != success) return false;
    int status = authenticate(handle, noEmptyPassword);
    if (status == success) status = checkAccount(handle, noEmptyPassword);
    end(handle, status);
    return status == success;
}

_FSAIF_Return FsaifExVerifyUser(Call& call) {
    WyxLogMsg(logDebug, "FsaifExVerify Enter");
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

constexpr routineInfo rows[] = {
    ROUTINE("VerifyUser", FsaifExVerifyUser, Unlocked),
};

} // namespace

extern const RoutineRows loginMethods = rows;
