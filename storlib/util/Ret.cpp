// The result record as text: a dump of its words, and the message for a person.
#include "storlib/util/Ret.h"

#include <algorithm>
#include <string>

#include "storlib/util/StatusTexts.h"

void Ret::debug(std::FILE* out) const {
    std::fprintf(out, " %s\n", std::string(61, '-').c_str());
    std::fprintf(out, "(DEBUG) Return structure details:\n");
    std::fprintf(out, "   GetReturnCode()=0x%x\n", returnCode);
    std::fprintf(out, "   GetAPIReturnCode()=0x%x\n", apiStatus);
    std::fprintf(out, "   GetIOCTLReturnCode()=0x%x\n", ioctlStatus);
    std::fprintf(out, "   GetRetryNumber()=Ox%x\n", retryNumber);
    std::fprintf(out, "   GetUnsignedReturnValue()=0x%x\n", unsignedValue);
    std::fprintf(out, "   GetSignedReturnValue()=0x%x\n", signedValue);
    std::fprintf(out, "   getSenseDataError()=0x%x\n", senseDataError);
    std::fprintf(out, "   getSenseKey()=0x%x\n", senseKey);
    std::fprintf(out, "   getSenseCode()=0x%x\n", senseCode);
    std::fprintf(out, "   getSenseCodeQualifier()=0x%x\n", senseCodeQualifier);
    std::fprintf(out, " %s\n", std::string(62, '-').c_str());
}

namespace {
// The library speaks for the statuses up to 618 and 999 alone, and words two of them in its own way.
const char* apiStatusText(std::uint32_t status) {
    switch (status) {
        case 6:
            return "Feature not supported on RAW devices: The requested function failed.";
        case 528:
            return "The controller was unable complete the requested operation because the controllers maximum limit of 256 partitions "
                   "would "
                   "be exceeded.";
        default:
            return status <= 618 || status == 999 ? statusText(status) : nullptr;
    }
}

const char* codeText(std::int32_t code) {
    static constexpr struct {
        std::int32_t code;
        const char* text;
    } kTexts[] = {
        {retParseError, "Unsupported Error (parse error)"},       {retInvalidCommand, "Unsupported Error (invalid command/buffer)"},
        {retDebugOverflow, "Unsupported Error (debug overflow)"}, {retOverflow, "Unsupported Error (output overflow)"},
        {retException, "Unsupported Error (exception thrown)"},   {retObjectNotFound, "Unsupported Error (object not found)"},
        {retUninitialized, "Unsupported Error (uninitialized)"},  {retMoreInfo, "Unsupported Error (more info)"},
        {retFailure, "Unsupported Error (general failure)"},      {retParamLimit, "Unsupported Error (parameter limit failure)"},
        {retTimeout, "The requested action has timed out"},       {retBusy, "Unsupported Error (busy failure)"},
        {retResource, "Unsupported Error (resource failure)"},    {retNotSupported, "The requested action is not supported"},
    };
    const auto* row = std::ranges::find(kTexts, code, [](const auto& entry) { return entry.code; });
    return row == std::end(kTexts) ? "Unsupported Error (unknown failure)" : row->text;
}
} // namespace

char* Ret::getErrorMessage(char* text) const {
    constexpr std::size_t kRoom = 277;
    const auto numbered = [&](const char* words, std::int32_t number) { std::snprintf(text, kRoom, "%s (0x%x)", words, number); };
    const auto fixed = [&](const char* words) { std::snprintf(text, kRoom, "%s", words); };

    if (returnCode == retIOCTL) {
        numbered("IOCTL failure occurred", ioctlStatus);
    } else if (returnCode == retApiError) {
        if (const char* words = apiStatusText(static_cast<std::uint32_t>(apiStatus)))
            fixed(words);
        else
            numbered("API failure occurred", apiStatus);
    } else if (returnCode == retBadParam) {
        if (apiStatus == 30)
            fixed("Specified driver(s) do not match any currently installed device.");
        else if (apiStatus == 31)
            fixed("Specified driver file does not exist.");
        else
            numbered("Parameter Check failure occured", apiStatus);
    } else {
        fixed(codeText(returnCode));
    }
    return text;
}
