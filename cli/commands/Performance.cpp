// GETPERFORM, SETPERFORM and SETCUSTOMMODE: the performance modes of a controller and the file that keeps their parameters.
#include <algorithm>
#include <bit>
#include <map>
#include <string>
#include <vector>

#include "Command/Qor/common/rir_types.h"
#include "cli/ZentFunction.h"
#include "cli/commands/KeyValueFile.h"
#include "cli/commands/Shared.h"
#include "cli/display/Texts.h"

namespace {

// Three commands work on one set of performance parameters, and the `parameters` table ties each
// parameter's bit, file key, typed word and kind together. GETPERFORM reads the set of one mode
// from the controller, prints it and can save it through `writePerformanceFile`. SETCUSTOMMODE
// goes the other way: it collects parameters from typed words or from such a file, checks the
// values against the controller's minimum and maximum sets, and sends them as the user defined
// mode. SETPERFORM only switches the mode. In a `PERF_MODE_PARAMS` the mask tells which parameters
// are present, so a zero can be told from a parameter that was not given.
constexpr const char* defaultFile = "PerformanceMode.cfg";
constexpr const char* notSupported = "The requested feature is not supported on this controller.\n";
// The position is the typed number less one, for GETPERFORM and SETPERFORM alike, so the order has
// to agree with the numbered modes in both help texts.
constexpr EnumPerformanceMode userModes[] = {performanceDefault, performanceDatabase, performanceDataCenter, performanceUserDefined};

// A flag lives in `flags`, the other kinds in a value field. `percent` and `plain` differ only in
// the unit that is printed.
enum Kind { flag, percent, size, plain }; // a size is typed and shown in KB and kept as the exponent of 2

// Bits 32 to 43 map to `values[0]` to `values[11]`, and bit 44 maps to `r1SeqDetectionThreshold`.
// A new parameter with a bit above 43 would need a change in both `valueOf` and `store`.
constexpr int firstValue = 32, lastValue = 44; // the last one has a wider field of its own

// The commands pass parameters around as pointers into the table below, so the address of an entry
// is its identity when lists are searched and map keys compared.
struct Parameter {
    int bit; // of the mask; from `firstValue` on the parameter has a value
    // Names the parameter in the saved file and in the output of GETPERFORM.
    const char* key;
    // What is typed after ENABLE, DISABLE or PARAMS.
    const char* word;
    // Decides where the value is stored, how it is written as text and after which keyword its
    // word is accepted.
    Kind kind;
};

// clang-format off
constexpr Parameter parameters[] = {
    {0, "CACHE_REPRESSPREFETCHING", "REPPREFET", flag},
    {1, "CACHE_IO_SORTING", "IOSORT", flag},
    {2, "CACHE_INSERT_LRU", "INSLRU", flag},
    {3, "CACHE_DYNAMIC_SHARING", "DYNSHARE", flag},
    {4, "CACHE_READ_LOAD_BYPASS_VALID", "RLOADBYPASS", flag},
    {5, "CACHE_WRITE_LOAD_BYPASS_VALID", "WLOADBYPASS", flag},
    {6, "CACHE_LARGE_WRITE_BYPASS", "LWRITEBYPASS", flag},
    {7, "IO_COALESCING", "IOCOAL", flag},
    {firstValue, "CACHE_MAX_DIRTY", "MAXDIRTY", percent},
    {33, "CACHE_DEMAND_FLUSH_THRESHOLD", "DMDFLUSHTHR", percent},
    {34, "CACHE_PAGE_SIZE", "PAGESIZE", size},
    {35, "CACHE_RESERVED_FOR_INACTIVE", "RFINACTIVE", plain},
    {36, "CACHE_ADDITIONAL_WRITES", "ADDWRITES", plain},
    {37, "CACHE_MIN_FLUSH_STRIPE", "MINFLUSHSTRIPE", size},
    {38, "CACHE_BYPASS_WRITE_IO_SIZE", "BYPASSWRIOSIZE", size},
    {39, "IO_LIMIT_SATA_HDD", "IOLIMSATAHDD", plain},
    {40, "IO_LIMIT_SATA_SSD", "IOLIMSATASSD", plain},
    {41, "IO_LIMIT_SAS_HDD", "IOLIMSASHDD", plain},
    {42, "IO_LIMIT_SAS_SSD", "IOLIMSASSSD", plain},
    {43, "R1_SEQ_READ_LOW_QD_THRESHOLD", "R1SEQRDLOQDTHR", plain},
    {lastValue, "R1_SEQ_DETECTION_THRESHOLD", "R1SEQDETTHR", plain},
};
// clang-format on

bool has(const PERF_MODE_PARAMS& params, const Parameter& parameter) { return params.mask >> parameter.bit & 1; }

// Does not look at the mask, so a parameter that is absent gives whatever its field holds. Call
// `has` first where the difference matters.
std::uint32_t valueOf(const PERF_MODE_PARAMS& params, const Parameter& parameter) {
    if (parameter.kind == flag) return params.flags >> parameter.bit & 1;
    // CACHE_PAGE_SIZE with bit 34, for example, is read from `values[2]`.
    return parameter.bit == lastValue ? params.r1SeqDetectionThreshold : params.values[parameter.bit - firstValue];
}

// Expects a value that is already checked and, for a size, already turned into its exponent. A
// flag must be 0 or 1, because it is shifted into place as it is and a 2 would set the
// neighbouring bit. Other values except the last are cut to 8 bits, so 300 would be kept as 44.
void store(PERF_MODE_PARAMS& params, const Parameter& parameter, std::uint32_t value) {
    // The bit is set for a flag that is switched off as well, which marks the 0 as a wish and not
    // as a gap. The one has to be 64 bits wide, since the bits go up to 44.
    params.mask |= std::uint64_t{1} << parameter.bit;
    if (parameter.kind == flag)
        params.flags = (params.flags & ~(1U << parameter.bit)) | value << parameter.bit;
    else if (parameter.bit == lastValue)
        params.r1SeqDetectionThreshold = value;
    else
        params.values[parameter.bit - firstValue] = static_cast<std::uint8_t>(value);
}

// Serves both the screen and the file, so a saved file holds the same words and numbers that
// `loadFile` reads back. The unit is left to the caller.
std::string text(const PERF_MODE_PARAMS& params, const Parameter& parameter) {
    const std::uint32_t value = valueOf(params, parameter);
    if (parameter.kind == flag) return value ? "ENABLE" : "DISABLE";
    // An exponent of 6 becomes "64". From 64 on the shift would be undefined, so such a number is
    // written unchanged.
    return std::to_string(parameter.kind == size && value < 64 ? std::uint64_t{1} << value : value);
}

struct PerformanceFunction : ZentFunction {
    using ZentFunction::ZentFunction;

protected:
    // Callers pass either "any mode at all" or the bit of one mode. It leaves by exception, so the
    // lines after a call can rely on the support, and the command ends with a code of its own.
    void needModes(bool supported) {
        if (supported) return;
        print("%s", notSupported);
        throw Stop{cmdNoPerformanceMode};
    }
};

struct GetPerform : PerformanceFunction {
    using PerformanceFunction::PerformanceFunction;

    int execute(Words& words) override {
        // Has to be taken before the mode, because it decides how `modeOf` reads the number.
        const bool extended = words.take("ENABLE");
        Adapter& adapter = controller(itself);
        // Stays in force when neither a number nor MAX or MIN is typed.
        EnumPerformanceMode mode = adapter.getPerformanceMode();
        if (const auto typed = words.maybeNumber())
            mode = modeOf(*typed, extended);
        else if (words.take("MAX"))
            mode = performanceMaximum;
        else if (words.take("MIN"))
            mode = performanceMinimum;
        const bool save = words.take("SAVE");
        // A file name is only looked for after SAVE; without one the default name is used.
        const std::string file = save && words.more() ? words.word() : defaultFile;
        words.end();

        needFeature(adapter, featPerformanceMode);
        needFeature(adapter, featUserdefinedSPM);
        needModes(adapter.getSupportedPerformanceModes() != 0);
        PERF_MODE_PARAMS params{};
        const Ret ret = run.library->GetPerfModeParameters(adapter.getAddr(), mode, params);
        // Nothing is shown or saved unless the controller delivered the parameters; an error goes
        // straight to `done`.
        if (ret.getReturn() == retSuccess) {
            show(mode, params);
            if (save && config_exists(file)) {
                print("\n %s file exists.", file.c_str());
                confirm();
            }
            // A file that cannot be written ends the command with `cmdAborted`, although the
            // controller answered and the parameters are already on the screen.
            if (save && !writePerformanceFile(run, mode, params, file)) return cmdAborted;
        }
        return done(ret);
    }

private:
    // There are two ways to count. Without `extended` only 1 to 4 are accepted, and 3 gives
    // `userModes[2]`, which is `performanceDataCenter`; 0 and 5 are refused. With it the number is
    // the value of the enumeration itself.
    static EnumPerformanceMode modeOf(std::uint32_t typed, bool extended) {
        // The values between `performanceLastFixed` and `performanceUserDefined` are left out, so
        // they never get cast to a mode.
        if (extended && (typed <= performanceLastFixed || (typed >= performanceUserDefined && typed <= performanceMaximum)))
            return static_cast<EnumPerformanceMode>(typed);
        // Testing `extended` again keeps a number that failed the range above from being read as
        // one of the four user modes.
        if (extended || typed < 1 || typed > std::size(userModes)) throw Stop{cmdInvalidArguments};
        return userModes[typed - 1];
    }

    void show(EnumPerformanceMode mode, const PERF_MODE_PARAMS& params) {
        const Fields line{run.out};
        print("\n");
        line("Performance Mode", "%s", getPerfModeString(mode));
        print("\n");
        // The output follows the order of the table and skips what the mask does not contain. A
        // size with exponent 6 appears as "64 KB".
        for (const Parameter& parameter : parameters) {
            const char* unit = parameter.kind == percent ? " percent" : parameter.kind == size ? " KB" : "";
            if (has(params, parameter)) line(parameter.key, "%s%s", text(params, parameter).c_str(), unit);
        }
    }
};

struct SetPerform : PerformanceFunction {
    using PerformanceFunction::PerformanceFunction;

    int execute(Words& words) override {
        // `choice` gives the position of the word in its list, which is used as the index here, so
        // list and `userModes` must have the same length and order.
        const EnumPerformanceMode mode = userModes[words.choice({"1", "2", "3", "4"})];
        words.end();

        Adapter& adapter = controller(itself);
        // The supported modes are a mask in which the value of the enumeration is the bit number,
        // not the number that was typed.
        needModes(adapter.getSupportedPerformanceModes() >> mode & 1);
        notPreserved(adapter, "SetPerform operation is not allowed because the controller is in the preserved state.\n");
        if (mode == adapter.getPerformanceMode())
            already("Controller %d is already configured for %s.\n", controllerNumber, getPerfModeString(mode));
        return done(run.library->setPerformanceMode(adapter.getAddr(), mode));
    }
};

// The words are first gathered in two lists and a map; only then are the limits fetched and
// everything is put into one parameter set. The set starts empty, so parameters nobody named stay
// out of its mask.
struct SetCustomMode : PerformanceFunction {
    using PerformanceFunction::PerformanceFunction;

    int execute(Words& words) override {
        // Comes before the controller is looked up, so a wrong word or a bad file ends the command
        // without a request to the controller.
        loadArguments(words);

        Adapter& adapter = controller(itself);
        needModes(adapter.getSupportedPerformanceModes() != 0);
        // Both sets hold sizes as exponents, so a typed size must be converted before it can be
        // compared with them.
        const PERF_MODE_PARAMS least = limits(adapter, performanceMinimum, "The minimum values are not available from firmware.\n");
        const PERF_MODE_PARAMS most = limits(adapter, performanceMaximum, "The maximum values are not available from firmware.\n");
        PERF_MODE_PARAMS params{};
        for (const Parameter* parameter : enabled) store(params, *parameter, 1);
        // A flag can be in both lists when a file is combined with typed words. The disabled ones
        // are stored last and therefore win.
        for (const Parameter* parameter : disabled) store(params, *parameter, 0);
        for (auto [parameter, value] : values) {
            if (parameter->kind == size) {
                if (value && !std::has_single_bit(value)) refuse("The value for %s field should be a power of 2.\n", parameter->word);
                // 1024 becomes 10. Zero has no single bit and is let through as 0, because
                // counting its trailing zeros would give 32.
                value = value ? static_cast<std::uint32_t>(std::countr_zero(value)) : 0;
            }
            const std::uint32_t from = valueOf(least, *parameter), to = valueOf(most, *parameter);
            // Both ends of the range are allowed. The check also has to precede `store`, which
            // narrows the value.
            if (value < from || value > to) refuseValue(parameter->word, from, to);
            store(params, *parameter, value);
        }
        return done(run.library->SetPerfModeParameters(adapter.getAddr(), performanceUserDefined, params));
    }

private:
    using List = std::vector<const Parameter*>;
    List enabled, disabled;
    // Since `emplace` leaves an existing entry alone, "MAXDIRTY 10 MAXDIRTY 20" keeps 10, and a
    // value typed before FILE outranks the one in the file.
    std::map<const Parameter*, std::uint32_t> values; // the first value of a parameter stays

    [[noreturn]] void refuseValue(const char* name, std::uint32_t least, std::uint32_t most) {
        refuse("The %s property has an invalid value. (Min: %u and Max: %u)\n", name, least, most);
    }

    // Takes the next word if it names a parameter of the wanted sort, flags or valued ones.
    // Otherwise it returns null, which ends the list in `loadArguments` and leaves the word to be
    // read as the next keyword.
    static const Parameter* next(Words& words, bool flags) {
        for (const Parameter& parameter : parameters)
            if ((parameter.kind == flag) == flags && words.take(parameter.word)) return &parameter;
        return nullptr;
    }

    void loadArguments(Words& words) {
        if (!words.more()) throw Stop{cmdInvalidArguments};
        List named;
        enum : std::size_t { enable, disable, params, file };
        // FILE needs no element: its branch continues before `seen` is written, so the three other
        // keywords fill the array exactly.
        bool seen[file] = {};
        while (words.more()) {
            // The order of the words must match the enumeration above.
            const std::size_t part = words.choice({"ENABLE", "DISABLE", "PARAMS", "FILE"});
            if (part == file) {
                // Whatever word follows FILE is taken as the path, even if it is also a keyword.
                loadFile(words.more() ? words.word() : defaultFile);
                continue;
            }
            seen[part] = true;
            while (const Parameter* parameter = next(words, part != params)) {
                if (part == params) {
                    // The number is read even when the parameter already has a value, so it does
                    // not remain among the words.
                    values.emplace(parameter, words.number());
                    continue;
                }
                // `named` spans both lists, so a flag typed twice is refused, be it under the same
                // keyword or under ENABLE and DISABLE. Flags from a file are not entered in it.
                if (std::ranges::find(named, parameter) != named.end()) throw Stop{cmdInvalidArguments};
                named.push_back(parameter);
                (part == enable ? enabled : disabled).push_back(parameter);
            }
        }
        // A keyword that was typed needs at least one entry in its list.
        if ((seen[enable] && enabled.empty()) || (seen[disable] && disabled.empty()) || (seen[params] && values.empty()))
            throw Stop{cmdInvalidArguments};
        words.end();
    }

    // Goes through the table rather than the file: a key that is missing leaves its parameter out,
    // and a key that the table does not know goes unnoticed. Sizes are taken in KB here and
    // converted in `execute`, as typed ones are.
    void loadFile(const std::string& path) {
        fileconfig_t file;
        if (!config_init(path, file) || !config_exists(path)) refuse("Specified file could not be found\n");
        for (const Parameter& parameter : parameters) {
            const char* value = config_read(parameter.key, file);
            if (!value) continue;
            // Only used for valued parameters; a flag is compared as text and must be ENABLE or
            // DISABLE.
            const std::uint32_t number = ascii2int(value);
            if (parameter.kind == flag && same(value, "ENABLE"))
                enabled.push_back(&parameter);
            else if (parameter.kind == flag && same(value, "DISABLE"))
                disabled.push_back(&parameter);
            else if (parameter.kind == flag || number == notANumber)
                refuseValue(parameter.key, 0, parameter.kind == flag ? 1 : 0xffffffff);
            else
                values.emplace(&parameter, number);
        }
    }

    // Fetches a limit as if it were the parameter set of a mode. It does not return on failure, so
    // `execute` never compares with an empty set.
    PERF_MODE_PARAMS limits(Adapter& adapter, EnumPerformanceMode mode, const char* refusal) {
        PERF_MODE_PARAMS params{};
        if (run.library->GetPerfModeParameters(adapter.getAddr(), mode, params).getReturn() != retSuccess) refuse("%s", refusal);
        return params;
    }
};

} // namespace

// Writes a title with the name of the mode and then one entry for each parameter in the mask. The
// first step that fails ends it with false.
bool writePerformanceFile(Run& run, EnumPerformanceMode mode, const PERF_MODE_PARAMS& params, const std::string& path) {
    fileconfig_t file;
    if (!config_init(path, file)) {
        run.out.write("The specified filepath is invalid");
        return false;
    }
    return config_title(run, "Performance Mode", getPerfModeString(mode), file) &&
           std::ranges::all_of(parameters, [&](const Parameter& parameter) {
               // An absent parameter counts as done, which lets `all_of` go on; a failed write
               // stops it.
               return !has(params, parameter) || config_overwrite(run, parameter.key, text(params, parameter).c_str(), file, false);
           });
}

// `extern` is needed because a constant at namespace scope would otherwise be visible in this
// source file only.
extern const CommandRow getPerformRow{
    "GETPERFORM",
    make<GetPerform>,
    " GETPERFORM              | gets the parameters for a performance mode\n",
    " Usage:  GETPERFORM <controller#> [Performance Mode] [save [file name] ] [nologs]\n"
    " ===================================================================================\n"
    "\n"
    " Fetches the parameters of any specified performance mode. Default is the current mode.\n"
    "\n"
    "    Performance Modes : 1  - Default/Dynamic mode\n"
    "                      : 2  - OLTP/Database\n"
    "                      : 3  - Big Block Bypass mode\n"
    "                      : 4  - User defined mode\n"
    "    save              : Save the parameters in a file. If not specified the default filename is PerformanceMode.cfg.\n"
    "    file name         : The name of the file in which the parameters will be saved.\n"
    "    nologs            : Logs are not generated for this command.\n",
};

// The required feature is named in the row here, while GETPERFORM tests its features in `execute`.
extern const CommandRow setPerformRow{
    "SETPERFORM",
    make<SetPerform>,
    " SETPERFORM              | changes adapter settings based on application\n",
    " Usage: SETPERFORM <Controller#> <Performance Mode> [nologs]\n"
    " ===================================================================================\n"
    "\n"
    " Change a controller's performance mode. Note that some performance modes may not be supported.\n"
    "\n"
    "    Performance Modes : 1  - Default/Dynamic mode\n"
    "                      : 2  - OLTP/Database\n"
    "                      : 3  - Big Block Bypass mode\n"
    "                      : 4  - User defined mode\n",
    Plain,
    featPerformanceMode,
};

// The words listed under Flags and Parameters repeat those in the `parameters` table, so a new
// entry there needs a line here too.
extern const CommandRow setCustomModeRow{
    "SETCUSTOMMODE",
    make<SetCustomMode>,
    " SETCUSTOMMODE           | sets the parameters for user defined mode\n",
    " Usage: SETCUSTOMMODE <controller#>  ENABLE  <Flag1> [Flag2 ... ]  [DISABLE Flag1 Flag2 ...] \n"
    "                                     [PARAMS <Field1 Value1> [Field2 Value2] ... ] [nologs]\n"
    " Usage: SETCUSTOMMODE <controller#>    DISABLE <Flag1> [Flag2 ... ]  [nologs]\n"
    " Usage: SETCUSTOMMODE <controller#>    PARAMS <Field1 Value1> [Field2 Value2] ...  [nologs]\n"
    " Usage: SETCUSTOMMODE <controller#> FILE [File name] [nologs]  \n"
    " ===================================================================================\n"
    "\n"
    " Sets the parameters of the user defined mode\n"
    "\n"
    " Controller#         : It is the controller id.\n"
    " ENABLE              : A list of flags to be enabled follows.\n"
    " DISABLE             : A list of flags to be disabled follows.\n"
    " PARAMS              : A list of field value pair follows.The parameters along with corresponding values are provided.\n"
    "\n"
    " FILE                : <file name> is the name of the file from which qorconf picks up the parameters.\n"
    "                        If not specified the default file is used (PerformanceMode.cfg).\n"
    " Flags               : REPPREFET(CACHE_REPRESSPREFETCHING),\n"
    "                       IOSORT(CACHE_IO_SORTING),\n"
    "                       INSLRU(CACHE_INSERT_LRU),\n"
    "                       DYNSHARE (CACHE_DYNAMIC_SHARING),\n"
    "                       RLOADBYPASS (CACHE_READ_LOAD_BYPASS_VALID),\n"
    "                       WLOADBYPASS (CACHE_WRITE_LOAD_BYPASS_VALID),\n"
    "                       LWRITEBYPASS(CACHE_LARGE_WRITE_BYPASS),\n"
    "                       IOCOAL(IO_COALESCING)\n"
    "\n"
    " Parameters          : MAXDIRTY (CACHE_MAX_DIRTY),\n"
    "                       DMDFLUSHTHR (CACHE_DEMAND_FLUSH_THRESHOLD),\n"
    "                       PAGESIZE (CACHE_PAGE_SIZE),\n"
    "                       RFINACTIVE (CACHE_RESERVED_FOR_INACTIVE),\n"
    "                       ADDWRITES (CACHE_ADDITIONAL_WRITES),\n"
    "                       MINFLUSHSTRIPE (CACHE_MIN_FLUSH_STRIPE),\n"
    "                       BYPASSWRIOSIZE (CACHE_BYPASS_WRITE_IO_SIZE),\n"
    "                       IOLIMSASHDD (IO_LIMIT_SAS_HDD),\n"
    "                       IOLIMSASSSD (IO_LIMIT_SAS_SSD),\n"
    "                       IOLIMSATAHDD (IO_LIMIT_SATA_HDD),\n"
    "                       IOLIMSATASSD (IO_LIMIT_SATA_SSD),\n"
    "                       R1SEQRDLOQDTHR (RAID1_SEQUENTIAL_READ_LOW_QD_THRESHOLD),\n"
    "                       R1SEQDETTHR (RAID1_SEQUENTIAL_DETECTION_THRESHOLD).\n"
    " nologs              : Logs are not generated for this command.\n",
    Plain,
    featUserdefinedSPM,
};
