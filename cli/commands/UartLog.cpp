// UARTLOG switches the log that the controller writes to its serial port.
#include "cli/ZentFunction.h"

namespace {

struct UART : ZentFunction {
    using ZentFunction::ZentFunction;

    int execute(Words& words) override {
        const EnumCpldCommand command = words.choice({"PERM", "TEMP"}) == 0 ? cpldUARTPermanent : cpldUARTTemporary;
        EnumUARTControlSubCommand control = words.choice({"ON", "OFF"}) == 0 ? uartOn : uartOff;
        if (control == uartOn && words.take("DUMP")) control = uartDump;
        words.end();

        Adapter& adapter = controller(itself);
        confirm(
            "WARNING: UART logs control setting on the controller will be changed !\n"
            "Do you wish to continue?\n");
        return adapter.invokeCPLDCommand(command, control).getReturn() == retSuccess ? cmdCompleted : cmdFailed;
    }
};

} // namespace

extern const CommandRow uartRow{
    "UARTLOG",
    make<UART>,
    " UARTLOG                 | changes the UART controls on the controller\n",
    " Usage: UARTLOG <Controller#> PERM/TEMP ON/OFF [dump] [noprompt] [nologs]\n"
    " ===================================================================================\n"
    "\n"
    " Updates the UART control on the controller \n"
    " Commands supported: \n"
    "          PERM     : UART control changes for permanent\n"
    "          TEMP     : UART control changes for temporary \n"
    "  Values supported \n"
    "            ON     : Enables UART logs on the controller \n"
    "            OFF    : Disables UART logs on the the controller \n"
    "           dump    : UART logs will be dumped \n"
    "          noprompt : Don't prompt for confirmation.\n",
    Hidden,
    featUARTControlSupport,
};
