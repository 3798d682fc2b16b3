// The trace of the providers' operations, "qorconf.log". Lines are only written while an administrator keeps the file there.
#pragma once

#include <string>

class FnLogger {
public:
    explicit FnLogger(std::string name); // writes "Entering", and "Leaving" on every way out
    ~FnLogger();
    FnLogger(const FnLogger&) = delete;
    FnLogger& operator=(const FnLogger&) = delete;

    [[gnu::format(printf, 2, 3)]] void log(const char* format, ...);

private:
    void setLogFilePath();

    const std::string name;
    std::string logPath, backupPath;
};
