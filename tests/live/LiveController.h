// A simulated controller under the storage library, with its first snapshot taken. The request log tells what an operation sent.
#pragma once

#include "RaidLib/QorLib.h"
#include "RaidModel/Implementation/Qor/QorAdapter.h"
#include "RaidModel/Interface/HardDrive.h"
#include "RaidModel/Interface/LogicalDrive.h"
#include "RaidModel/Interface/System.h"
#include "tests/api/SimulatedHost.h"

class LiveController : public SimulatedHost {
protected:
    explicit LiveController(const std::string& preset = "modern") : SimulatedHost(preset, false) { renew(); }

    // A new snapshot: objects of the old one are gone.
    void renew() {
        EXPECT_EQ(library.getSystemConfig(), Ret());
        forget();
    }
    QorAdapter& controller() const { return *library.getQorAdapter(0); }
    static Addr drive(std::uint32_t target) { return {0, kUnset, kUnset, 0, target, kUnset64, kUnset, kUnset}; }
    static Addr logical(std::uint32_t number) { return {0, kUnset, number, kUnset, kUnset, kUnset64, kUnset, kUnset}; }
    HardDrive& driveAt(std::uint32_t target) const { return *controller().drivesAt(0, target).at(0); }
    LogicalDrive& logicalDrive(std::uint32_t number) const { return static_cast<LogicalDrive&>(*controller().getObject(logical(number))); }

    QorLib library;
};
