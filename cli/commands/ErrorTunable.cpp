// ERRORTUNABLE: how patient a controller is with failing drives.
#include <string>

#include "Command/Qor/common/rir_types.h"
#include "cli/ZentFunction.h"
#include "cli/commands/KeyValueFile.h"
#include "cli/display/Texts.h"

namespace {

constexpr int parameterCount = 13;
constexpr const char* noParameters = "No error tunable parameters found for this profile.\n";

struct ErrorTunable : ZentFunction {
    using ZentFunction::ZentFunction;

    int execute(Words& words) override {
        switch (words.choice({"SETPROFILE", "GETPARAMS", "CONFIGPARAMS"})) {
            case 0:
                return setProfile(words);
            case 1:
                return showParameters(words);
            default:
                return setParameters(words);
        }
    }

private:
    ERROR_TUNABLE_PARAM_STRUCT params{};

    Adapter& tunableController() {
        Adapter& adapter = controller(itself);
        if (adapter.getFeature(featErrorTunable) != 1)
            refuse("Error Tunable command is not supported on controller %d.\n", controllerNumber);
        return adapter;
    }

    EnumErrorTunableProfile profile(std::uint32_t typed) {
        if (typed < errorTunableAggressive || typed > errorTunableRelaxed) invalid("Invalid profile# in the command.\n");
        return static_cast<EnumErrorTunableProfile>(typed);
    }

    static std::string fileName(Words& words) { return words.more() ? words.word() : "ErrorTunableParams.cfg"; }
    bool has(int parameter) const { return params.mask >> parameter & 1; }

    void store(int parameter, const std::string& typed) {
        const std::uint32_t value = ascii2int(typed);
        if (value == notANumber || typed.empty())
            invalid("Invalid value for error tunable parameter %s (value: %s)\n.", getErrorTunableParamString(parameter), typed.c_str());
        params.values[parameter] = value;
        params.mask |= std::uint64_t{1} << parameter;
    }

    int setProfile(Words& words) {
        const EnumErrorTunableProfile wanted = profile(words.number());
        words.end();
        Adapter& adapter = tunableController();
        if (adapter.getErrorTunableProfileID() == wanted)
            already("The error tunable profile is already in the requested profile. (%s)\n", getErrorTunableProfileString(wanted));
        return done(run.library->setErrorTunableProfile(adapter.getAddr(), wanted));
    }

    int showParameters(Words& words) {
        const auto typed = words.maybeNumber();
        const auto wanted = typed ? profile(*typed) : EnumErrorTunableProfile{};
        const bool save = words.take("SAVE");
        const std::string path = save ? fileName(words) : "";
        words.end();

        Adapter& adapter = tunableController();
        const EnumErrorTunableProfile shown = typed ? wanted : adapter.getErrorTunableProfileID();
        const Ret ret = run.library->getErrorTunableParam(adapter.getAddr(), shown, &params);
        if (ret.getReturn() != retSuccess) return done(ret);
        const Fields line{run.out};
        print("\n");
        line("Error Tunable Profile", "%s", getErrorTunableProfileString(shown));
        print("\n");
        for (int i = 0; i < parameterCount; ++i)
            if (has(i)) line(getErrorTunableParamString(i), "%d", params.values[i]);
        if (!hasAny()) print("%s", noParameters);
        if (save && !saveParameters(path, shown)) return cmdAborted;
        return done(ret);
    }

    bool hasAny() const { return params.mask & ((1U << parameterCount) - 1); }

    bool saveParameters(const std::string& path, EnumErrorTunableProfile shown) {
        fileconfig_t file;
        if (!config_init(path, file)) refuse("The specified filepath is invalid.\n");
        if (config_exists(path)) {
            print("\n %s file exists.", path.c_str());
            confirm();
        }
        bool written = config_title(run, "Error Tunable Profile", getErrorTunableProfileString(shown), file);
        for (int i = 0; i < parameterCount && written; ++i) {
            const std::string value = std::to_string(static_cast<std::int32_t>(params.values[i]));
            written = !has(i) || config_overwrite(run, getErrorTunableParamString(i), value.c_str(), file, false);
        }
        return written && (hasAny() || config_overwrite(run, noParameters, "", file, false));
    }

    int setParameters(Words& words) {
        const bool fromFile = words.take("FILE");
        const std::string path = fromFile ? fileName(words) : "";
        if (!fromFile) {
            words.count(6);
            while (words.more()) loadPair(words);
        }
        words.end();

        Adapter& adapter = tunableController();
        if (fromFile) loadFile(path);
        return done(run.library->setErrorTunableParam(adapter.getAddr(), &params));
    }

    void loadPair(Words& words) {
        int parameter = 0;
        while (parameter < parameterCount && !words.take(getErrorTunableParamString(parameter))) ++parameter;
        if (parameter == parameterCount)
            invalid(
                "Invalid error tunable parameter \"%s\".\n"
                "Either the error tunable parameters specified is invalid or not supported by this firmware/qorconf version.\n",
                words.word().c_str());
        store(parameter, words.word());
    }

    void loadFile(const std::string& path) {
        fileconfig_t file;
        if (!config_init(path, file) || !config_exists(path)) invalid("Specified file could not be found\n");
        for (int i = 0; i < parameterCount; ++i)
            if (const char* value = config_read(getErrorTunableParamString(i), file)) store(i, value);
        if (!hasAny())
            invalid(
                "Either the error tunable parameters specified in the file is invalid or not supported by this firmware/qorconf "
                "version.\n");
    }
};

} // namespace

extern const CommandRow errorTunableRow{
    "ERRORTUNABLE",
    make<ErrorTunable>,
    " ERRORTUNABLE            | sets error tunable profiles on the controller\n",
    " Usage: ERRORTUNABLE <Controller#> SETPROFILE   <Profile#>\n"
    " Usage: ERRORTUNABLE <Controller#> GETPARAMS    [Profile#] [SAVE [filename]] [noprompt]\n"
    " Usage: ERRORTUNABLE <Controller#> CONFIGPARAMS FILE [filename]\n"
    " Usage: ERRORTUNABLE <Controller#> CONFIGPARAMS <Param1> <Value1> [Param2] [Value2] ...\n"
    " ===================================================================================\n"
    "\n"
    " Sets the error tunable profiles on the controller.\n"
    " GETPARAMS      : This by default will return the parameters for \n"
    "                  the current profile on the controller.\n"
    "\n"
    " Profile        : 1. Aggressive\n"
    "                  2. Normal\n"
    "                  3. Relaxed\n"
    "\n"
    " PARAMETER LIST : MAX_ALLOWED_CRC_ERROR_COUNT\n"
    "                  CRC_ERROR_DURATION_SEC\n"
    "                  MAX_ALLOWED_NOT_READY_COUNT\n"
    "                  MAX_ALLOWED_SEL_TIMEOUT_COUNT\n"
    "                  MAX_ALLOWED_ASYNC_FREEZE_COUNT\n"
    "                  ASYNC_FREEZE_DURATION_SEC\n"
    "                  NEXUS_BUSY_DURATION_SEC\n"
    "                  MAX_IO_TIMEOUT_SEC\n"
    "                  PER_ITERATION_IO_TIMEOUT_SEC\n"
    "                  MAX_RETRY_COUNT\n"
    "                  ALLOW_BBR_ON_WRITE_FAILURE\n"
    "                  MAX_ALLOWED_MEDIUM_ERROR_COUNT\n"
    "                  MEDIUM_ERROR_DURATION_SEC\n"
    "\n"
    " SAVE and FILE  : <filename> is the name of the file where the error tunable parameters are defined.\n"
    "                  If not specified the default filename is ErrorTunableParams.cfg.\n",
};
