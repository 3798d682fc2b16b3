/*
 * Turns a failed library result into a sentence for a person and recognizes firmware that the
 * controller refuses. Both message functions pass their sentence through logFailure(), so asking
 * for a text also leaves an entry in the error log; getErrorMessage() logs the result itself as
 * well.
 */
#include "cli/Failure.h"

#include <cstdint>

#include "RaidModel/Implementation/Qor/QorHelpers.h"
#include "cli/display/Texts.h"
#include "storlib/os/rir_status.h"
#include "storlib/util/StatusTexts.h"

namespace {

// The library's message, but with the whole list of controller statuses.
std::string sentenceOf(const Ret& ret) {
    const auto status = static_cast<std::uint32_t>(ret.getAPIReturn());
    // A single blank, not an empty text, when the driver request has no code of its own to
    // explain.
    if (ret.getReturn() == retIOCTL && ret.getIOCTLReturn() == 0) return " ";
    const bool told = ret.getReturn() == retApiError || (ret.getReturn() == retBusy && status); // why it could not be opened for a change
    // Without a text for the status, the library's own message at the end is used.
    if (const char* text = told ? statusText(status) : nullptr) {
        std::string sentence = text;
        // The placeholder is filled in by hand, as the text is not used as a format. It has to
        // contain "%d": otherwise find() gives npos and replace() throws.
        if (status == RIR_STS_PASSTHROUGH_TOO_LARGE)
            sentence.replace(sentence.find("%d"), 2, std::to_string(static_cast<std::int32_t>(ret.getUnsignedReturn())));
        if (const std::string occupied = occupiedText(ret); !occupied.empty()) sentence = occupied;
        // "Request failed sss 5" becomes "Request failed."; a text without the mark is kept whole
        // and gains a full stop.
        if (status == RIR_STS_UX_IOCTL_FAILED) sentence = sentence.substr(0, sentence.find(" sss")) + "."; // nobody knows its details
        return sentence;
    }
    char message[400] = {};
    return ret.getErrorMessage(message);
}

void logFailure(const Run& run, const std::string& sentence) {
    run.log.zentprintf(streamErrorLog,
                       formatted("QORCONF %s ERROR: %s", run.words.size() > 1 ? run.words[1].c_str() : "", sentence.c_str()));
}

} // namespace

std::string getErrorMessage(Run& run, const Ret& ret) {
    std::string sentence = sentenceOf(ret);
    logFailure(run, sentence);
    run.log.logRet(ret);
    return sentence;
}

std::string getErrorTunableErrorMessage(Run& run, const Ret& ret) {
    // What the codes mean depends on the status: for a refused profile or parameter the first one
    // is its id, for a value out of range the first two are the bounds and the third is the
    // parameter.
    const int first = ret.getErrorTunableCode1(), second = ret.getErrorTunableCode2();
    const char* name = getErrorTunableParamString(ret.getErrorTunableCode3());
    std::string sentence = "There was an error in executing the requested error tunable operation.";
    switch (ret.getAPIReturn()) {
        case RIR_STS_TUNABLE_INVALID_PROFILE:
            sentence = formatted("The profile id (%d: %s) requested in the error tunable command is not supported on this controller.",
                                 first, getErrorTunableProfileString(first));
            break;
        case RIR_STS_TUNABLE_INVALID_PARAMETER:
            sentence = formatted("The parameter (%s) requested in the error tunable command is not supported on this controller.",
                                 getErrorTunableParamString(first));
            break;
        case RIR_STS_TUNABLE_OUT_OF_RANGE:
            // Bounds 0 and 5 are both named; with 3 and 3 the sentence speaks of one value.
            sentence = first != second ? formatted("The value for parameter (%s) can be in the range of %d and %d.", name, first, second)
                                       : formatted("The value for parameter (%s) can only take one value (%d).", name, first);
            break;
    }
    logFailure(run, sentence);
    return sentence;
}

bool isUnfitImage(const Ret& ret) {
    const int status = ret.getAPIReturn();
    return status == RIR_STS_FLASH_DIFFERS || status == RIR_STS_FLASH_WRONG_CONTROLLER || status == RIR_STS_FLASH_IMAGE_NOT_SUPPORTED;
}
