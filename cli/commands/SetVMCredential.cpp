// SETVMCREDENTIAL only shows its usage.
#include "cli/ZentFunction.h"

extern const CommandRow setVMCredentialRow{
    "SETVMCREDENTIAL",
    make<ZentFunction>,
    " SETVMCREDENTIAL         | Storing the ESX server credentials in Guest OS in encrypted format\n",
    " Usage: SETVMCREDENTIAL <ESXIP> <ESXCIMOMPORT> <ESXUSERID> <ESXPASSWORD> [noprompt]\n",
};
