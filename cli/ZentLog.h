// The tool's event log and error log, and the router of texts to them and to the process's own streams.
#pragma once

#include <string>
#include <string_view>

#include "storlib/util/Ret.h"

enum EnumOutputStream {
    streamOutput = 2,
    streamError,
    streamEventLog,
    streamErrorLog,
    streamOutputAndEventLog,
    streamErrorAndErrorLog,
    streamAll
};

struct ZentLog {
    std::string logFilePath = "/var/log/";  // folder of the two logs
    std::string userEventLog, userErrorLog; // whole paths that take their place
    bool disableZentLog = false;            // by the word "nologs"

    // 1, or 2 when a log could not be opened. The text is no format, and a log cuts a long one.
    int zentprintf(EnumOutputStream stream, std::string_view text) const;
    void event(std::string_view text) const; // a line of the event log, unless the logs are off
    void logRet(const Ret& ret) const;       // the fields of the result into the error log
};
