// SETPBSICONFIG and GETPBSICONFIG: the interface to the backplane.
#include "Command/Qor/common/rir_types.h"
#include "cli/ZentFunction.h"
#include "cli/display/Texts.h"

namespace {

constexpr std::uint8_t frequencyBits = 3, clockStretchBit = 8, protocolBit = 16; // of the configuration byte

struct SetPbsiConfig : ZentFunction {
    using ZentFunction::ZentFunction;

    int execute(Words& words) override {
        const std::size_t item = words.choice({"FREQUENCY", "CLOCKSTRETCH", "SLAVEADDRESS", "PBSI"});
        words.count(5, 5);
        const std::uint32_t value = loadValue(words, item);
        words.end();

        Adapter& adapter = controller();
        if (item != pbsi && !adapter.getPbsiEnable()) refuse("The requested feature is not enabled on this controller.\n");
        _PBSI_REQ_RESP_STRUCT request{1, adapter.getPbsiConfig(), adapter.getPbsiSlaveAddr(), {}};
        switch (item) {
            case frequency:
                if (adapter.getPbsiFrequency() == static_cast<int>(value)) already("PBSI Frequency is same as already set. \n");
                request.configuration ^= 1; // turns one code into the other
                break;
            case slaveAddress:
                if (request.slaveAddress == value) already("PBSI Slave Address is same as already set. \n");
                request.slaveAddress = static_cast<std::uint8_t>(value);
                break;
            case clockStretch:
                if (adapter.getPbsiClockStretch() == value) already("PBSI Clock Stretch is same as already set. \n");
                request.configuration ^= clockStretchBit;
                break;
            default:
                if (adapter.getPbsiEnable() == value) already("PBSI Feature Support is same as already set. \n");
                request.configuration = value ? request.configuration | frequencyBits : 0;
        }
        print("\nYou must restart the system for the PBSI config changes to take effect.\n");
        return done(run.library->setPbsiConfiguration(adapter.getAddr(), request));
    }

private:
    enum : std::size_t { frequency, clockStretch, slaveAddress, pbsi };

    std::uint32_t loadValue(Words& words, std::size_t item) {
        std::uint32_t value = 0;
        if (item == slaveAddress)
            value = words.number();
        else if (item == frequency)
            value = words.maybeNumber().value_or(0);
        else
            value = words.take("ENABLE") ? 1 : words.take("DISABLE") ? 0 : 2;
        const bool isValid = item == slaveAddress ? value < 255 : item == frequency ? value == 2 || value == 3 : value < 2;
        if (!isValid) invalid("Invalid option specified\n");
        return value;
    }
};

struct GetPbsiConfig : ZentFunction {
    using ZentFunction::ZentFunction;

    int execute(Words& words) override {
        words.end();
        Adapter& adapter = controller(itself);
        _PBSI_REQ_RESP_STRUCT answer{};
        const Ret ret = run.library->getPbsiConfiguration(adapter.getAddr(), answer);
        if (ret.getReturn() != retSuccess) return done(ret);
        constexpr const char* frequencies[] = {"NA", "NA", "100KHZ", "400KHZ"};
        const int frequency = answer.configuration & frequencyBits;
        print("PBSI Frequency is %s.\n", frequencies[frequency]);
        print("PBSI Slave Address is 0x%x.\n", answer.slaveAddress);
        print("PBSI Supported Protocol is %s.\n", answer.configuration & protocolBit ? "MCTP" : "PBSI_SUPPORTED");
        print("PBSI Clock Stretch is %s.\n", enabled(answer.configuration & clockStretchBit));
        if (frequency < 2) print("\nPBSI feature is not enabled.Please enable PBSI feature to use it.\n");
        return cmdCompleted;
    }
};

} // namespace

extern const CommandRow setPbsiConfigRow{
    "SETPBSICONFIG",
    make<SetPbsiConfig>,
    "SETPBSICONFIG          |\tsets the PBSI configuration\n",
    "Usage:  SETPBSICONFIG <Controller#> FREQUENCY <frequency> [noprompt]\n"
    "Usage:  SETPBSICONFIG <Controller#> CLOCKSTRETCH <clockstretch> [noprompt]\n"
    "Usage:  SETPBSICONFIG <Controller#> SLAVEADDRESS <slave address> [noprompt]\n"
    "Usage:  SETPBSICONFIG <Controller#> PBSI <enable/disable> [noprompt]\n"
    " ===================================================================================\n"
    "\n"
    " FREQUENCY          : PBSI frequency\n"
    " frequency          : 2 or 3 for 100khz,400khz respectively\n"
    " CLOCKSTRETCH       : PBSI Clockstretch\n"
    " clockstretch       : enable or disable\n"
    " SLAVEADDRESS       : SLAVE ADDRESS \n"
    " slave address      : decimal value\n",
    Hidden,
    featPBSISupport,
};

extern const CommandRow getPbsiConfigRow{
    "GETPBSICONFIG",
    make<GetPbsiConfig>,
    "GETPBSICONFIG          |\tgets the PBSI configuration\n",
    "Usage:  GETPBSICONFIG <Controller#>\n"
    " ========================================================\n",
    Hidden,
    featPBSISupport,
};
