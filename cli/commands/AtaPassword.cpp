// ATAPASSWORD sets and clears the password of a SATA drive.
#include <string>

#include "cli/ZentFunction.h"

namespace {

struct AtaPassword : ZentFunction {
    using ZentFunction::ZentFunction;

    // For ATAPASSWORD 1 SET secret 0 3 the address becomes controller 0, channel 0, device 3. The
    // drive is checked before the question, so nobody is asked about one that cannot do it.
    int execute(Words& words) override {
        Addr address(controllerNumber - 1);
        const bool set = words.choice({"CLEAR", "SET"}) == 1;
        // Refers to the word in the run, which therefore must not be wiped before the library
        // call.
        const std::string& password = words.word();
        address.setChannelID(words.number());
        address.setDeviceID(words.number());
        words.end();

        constexpr const char* notSupported = "The requested feature is not supported on this device.\n";
        if (!device<HardDrive>(address, notSupported).IsATAsecuritySupport()) refuse("%s", notSupported);
        print(set ? "Setting the ATA security password on the SATA harddrive \n"
                  : "Clearing the ATA security password on the SATA harddrive\n");
        confirm();
        // Passes the address and no drive object, as confirm may have replaced the snapshot.
        return done(run.library->configureATAPassword(address, password.c_str(), set));
    }
};

} // namespace

// Without traits, so start() reads the controller's number. The extern is needed because a const
// at namespace scope is otherwise local to its file.
extern const CommandRow ataPasswordRow{
    "ATAPASSWORD",
    make<AtaPassword>,
    " ATAPASSWORD             | setting password on a physical drive\n",
    "Usage: ATAPASSWORD <Controller#> SET <NEW PASSWORD> <Channel# ID#> [nologs]\n"
    "Usage: ATAPASSWORD <Controller#> CLEAR <CURRENT PASSWORD> <Channel# ID#> [nologs]\n"
    " ===================================================================================\n"
    "\n"
    " Settings of password on the physical drive for secure erase\n"
    "\n"
    " SET:  Sets password.\n"
    " CLEAR:  Clears password.\n",
};
