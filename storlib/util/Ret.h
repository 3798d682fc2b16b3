// The result of every operation of the library: what kind of failure it met, the controller's status and a few values beside them.
#pragma once
#include <cstdint>
#include <cstdio>

enum ReturnCode : std::int32_t {
    retSuccess = 0,
    retNotSupported = -1,
    retBadParam = -2,
    retResource = -3,
    retIOCTL = -4,
    retApiError = -5,
    retBusy = -6,
    retTimeout = -7,
    retParamLimit = -8,
    retFailure = -9,
    retMoreInfo = -10,
    retUninitialized = -11,
    retObjectNotFound = -12,
    retException = -13,
    retOverflow = -14,
    retDebugOverflow = -15,
    retInvalidCommand = -16,
    retModeDrivesExist = -18,
    retModeAlreadySet = -19,
    retModeTesselExists = -20,
    retModeRaidExists = -21,
    retModeSparesExist = -22,
    retErrorTunable = -23,
    retParseError = -100,
    retRebootRequired = -200,
    retPassThruFailed = 6
};

class Ret {
public:
    Ret() = default;
    explicit Ret(std::int32_t code) : returnCode(code) {}
    void clear() { *this = Ret(); }
    bool operator==(const Ret&) const = default; // every word counts, not the return code alone
    void keepFirst(const Ret& next) {            // the first failure of several results
        if (returnCode == retSuccess) *this = next;
    }

    std::int32_t getReturn() const { return returnCode; }
    std::int32_t getAPIReturn() const { return apiStatus; }
    std::int32_t getIOCTLReturn() const { return ioctlStatus; }
    std::int32_t getRetryNumber() const { return retryNumber; }
    std::uint32_t getUnsignedReturn() const { return unsignedValue; }
    std::int32_t getSignedReturn() const { return signedValue; }
    std::int32_t getIOCStatus() const { return iocStatus; }
    std::int32_t getSCSIStatus() const { return scsiStatus; }
    std::int32_t getSenseDataError() const { return senseDataError; }
    std::int32_t getSenseKey() const { return senseKey; }
    std::int32_t getSenseCode() const { return senseCode; }
    std::int32_t getSenseCodeQualifier() const { return senseCodeQualifier; }
    std::int32_t getErrorTunableCode1() const { return errorTunableCode[0]; }
    std::int32_t getErrorTunableCode2() const { return errorTunableCode[1]; }
    std::int32_t getErrorTunableCode3() const { return errorTunableCode[2]; }

    // Each setter writes its own words and leaves the others, so a status set earlier stays.
    void setReturn(std::int32_t code) { returnCode = code; }
    void setAPIReturn(std::int32_t status) { apiStatus = status; }
    void setApiError(std::uint32_t status) { returnCode = retApiError, apiStatus = static_cast<std::int32_t>(status); }
    void setBadParam(std::int32_t value) { returnCode = retBadParam, signedValue = value; }
    void setNotSupported(std::int32_t value) { returnCode = retNotSupported, signedValue = value; }
    void setResource() { returnCode = retResource; }
    void setBusy() { returnCode = retBusy; }
    void setObjectNotFound() { returnCode = retObjectNotFound; }
    void setException() { returnCode = retException; }
    void setOverflow() { returnCode = retOverflow; }
    void setErrorTunableError(std::int32_t code1, std::int32_t code2, std::int32_t code3, std::int32_t status) {
        returnCode = retErrorTunable, apiStatus = status;
        errorTunableCode[0] = code1, errorTunableCode[1] = code2, errorTunableCode[2] = code3;
    }
    void setMiscErrors(std::uint32_t value, std::int32_t other) { unsignedValue = value, signedValue = other; }
    void setUnsignedReturn(std::uint32_t value) { unsignedValue = value; }

    void debug(std::FILE* out) const;
    char* getErrorMessage(char* text) const; // the message for a person; the buffer holds at least 277 bytes

private:
    std::int32_t returnCode = 0, apiStatus = 0, ioctlStatus = 0, retryNumber = 0;
    std::uint32_t unsignedValue = 0;
    std::int32_t signedValue = 0, iocStatus = 0, reserved[2] = {}, scsiStatus = 0;
    std::int32_t senseDataError = 0, senseKey = 0, senseCode = 0, senseCodeQualifier = 0, errorTunableCode[3] = {};
};
static_assert(sizeof(Ret) == 68);
