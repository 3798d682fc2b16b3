// SMP sends a management request to an expander.
#include "cli/ZentFunction.h"
#include "cli/commands/Shared.h"
#include "cli/display/Show.h"
#include "storlib/util/SMPCommand.h"

namespace {

struct Smp : ZentFunction {
    using ZentFunction::ZentFunction;

    int execute(Words& words) override {
        loadArguments(words);
        Adapter& adapter = controller(itself);
        const Ret found = findExpanders(adapter);
        if (found.getReturn() != retSuccess) return done(found);

        if (adapter.getExpanderListInfo().empty()) refuse("\nNo expanders connected to the controller.\n");
        const auto expander = expanderOf(adapter, typedExpander);
        if (!expander) refuse("\nInvalid Expander ID in the Command\n");

        int result = cmdCompleted;
        for (std::size_t i = 0; i < phys.size(); ++i) {
            if (i > 0 && rawhex) print("\n");
            SMPCommand command;
            command.initSMPCommand(function, requestLength);
            command.setphyID(static_cast<unsigned char>(phys[i]));
            const Ret sent = adapter.smpPassThrough(function, *expander, command);
            if (sent.getReturn() != retSuccess) return done(sent);

            const Buffer& response = command.getResponseData();
            if (rawhex && phys.size() > 1 && response.getByte(2) != 0) { // a list of dumps leaves out the PHYs that do not answer
                result = cmdFailed;
                continue;
            }
            if (!validateSMPResponse(run.out, response)) return cmdFailed;
            printSMPResponse(run.out, function, response, ascii, rawhex);
        }
        return result;
    }

private:
    void loadArguments(Words& words) {
        words.count(5, 9);
        typedExpander = words.number();
        const std::size_t request = words.choice({"RGR", "RMR", "DR", "RPELR"});
        constexpr unsigned char functions[] = {smpReportGeneral, smpReportManufacturer, smpDiscover, smpReportPhyErrorLog};
        function = functions[request];
        if (function >= smpDiscover) { // these ask about one PHY
            requestLength = 12;
            phys = words.numbers();
        }
        if (!words.more()) return;
        ascii = words.choice({"rawhex", "ascii"}) == 1;
        rawhex = !ascii;
    }

    std::uint32_t typedExpander = 0, requestLength = 4;
    unsigned char function = smpReportGeneral;
    std::vector<std::uint32_t> phys{0};
    bool rawhex = false, ascii = false;
};

} // namespace

extern const CommandRow smpRow{
    "SMP",
    make<Smp>,
    " SMP                     | Sends SMP Commands to Expander\n",
    " Usage: SMP <Controller#> <Expander# CommandType1>      [rawhex] [ASCII]\n"
    "        SMP <Controller#> <Expander# CommandType2 PHY#> [rawhex] [ASCII]\n"
    "        SMP <Controller#> <Expander# CommandType2 PHY#1,PHY#2,PHY#3, etc..> [rawhex] [ASCII]\n"
    "        SMP <Controller#> <Expander# CommandType2 PHY#1-PHY#2> [rawhex] [ASCII]\n"
    " ==============================================================\n"
    " Expander#            : Expander ID to whom the command needs to be sent\n"
    "\n"
    " PHY#                 : The PHY Identifier (ONLY for Discover and PHY Error Log Request)\n"
    "\n"
    " We Support the following SMP Command Types\n"
    " CommandType1         : RGR   - Report General Request\n"
    "                      : RMR   - Report Manufacturer Request\n"
    "\n"
    " CommandType2         : DR    - Discover Request\n"
    "                      : RPELR - Report PHY Error Log Request\n"
    "\n"
    " rawhex               : Displays Hex Data only of the SMP Response\n"
    " ASCII                : Displays ASCII Dump along with Hex Dump of the SMP Response\n",
};
