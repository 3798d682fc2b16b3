// The failures of the operation frame and their lines in the error log.
#include "RaidModel/Implementation/Qor/QorFrame.h"

#include <algorithm>
#include <new>

namespace {

template <class... Value>
void errorLine(const std::source_location& where, const char* format, Value... values) {
    QorErrorPrintf(where.file_name(), static_cast<int>(where.line()), format, values...);
}

} // namespace

void badParam(const char* check, std::int32_t value, std::source_location where) {
    errorLine(where, "*** Bad Parameter: %s, paramValue=%d ***", check, value);
    Ret result;
    result.setBadParam(value);
    throw result;
}

void noResource(const char* what, std::source_location where) {
    errorLine(where, "*** Resource Error: %s ***", what);
    throw Ret(retResource);
}

void notSupported(const char* check, std::int32_t value, std::source_location where) {
    errorLine(where, "*** Not Supported: %s, value=%d ***", check, value);
    Ret result;
    result.setNotSupported(value);
    throw result;
}

void refused(const char* check, std::uint32_t status, std::source_location where) { throw apiResult(check, rirStatus(status), {}, where); }

Ret apiResult(const char* call, RIR_STATUS status, std::initializer_list<StatusCase> expected, std::source_location where) {
    Ret result;
    if (status == RIR_STS_SUCCESS) return result;
    const auto found = std::ranges::find(expected, std::uint32_t{status}, &StatusCase::status);
    if (found == expected.end() || found->reported) errorLine(where, "*** RIR API Error: %s rirStatus=%d ***", call, int(status));
    result.setApiError(found != expected.end() && found->reported ? found->reported : std::uint32_t{status});
    return result;
}

WriteHandle::WriteHandle(const RaidObject& object, std::source_location where) : grabber(&object, &opened) {
    if (grabber) return;
    errorLine(where, "*** Busy: %s ***", "Failed to obtain RIR API adapter write handle");
    opened.setBusy();
    throw opened;
}

Ret caughtResult(const std::source_location& where) {
    Ret result;
    try {
        throw;
    } catch (const Ret& failure) {
        return failure;
    } catch (const std::bad_alloc&) {
        errorLine(where, "*** Resource Error: %s ***", "out of memory");
        result.setResource();
    } catch (...) {
        errorLine(where, "*** %s ***", "Exception Caught");
        result.setException();
    }
    return result;
}
