// The displays of one snapshot of a simulated controller. A test changes fields of the snapshot and looks at the lines.
#pragma once

#include <memory>
#include <string>

#include "RaidLib/QorLib.h"
#include "RaidModel/Implementation/Qor/QorAdapter.h"
#include "RaidModel/Interface/HardDrive.h"
#include "RaidModel/Interface/LogicalDrive.h"
#include "RaidModel/Interface/System.h"
#include "cli/Queries.h"
#include "cli/TextTools.h"
#include "cli/display/Show.h"
#include "tests/cli/CommandLine.h"

class Display : public CommandLine {
protected:
    explicit Display(const std::string& preset = "modern") : CommandLine(preset) {
        // The base class is built first, so the simulated host stands before the library reads it.
        // The accessors below need this snapshot.
        run.library = std::make_unique<QorLib>();
        run.library->getSystemConfig();
    }
    QorAdapter& controller() const { return static_cast<QorAdapter&>(*run.library->getAdapter(0)); }
    // Throws when there is no drive at this target, whereas logicalDrive dereferences what
    // getObject returns and needs a number that exists.
    HardDrive& drive(std::uint32_t target) const { return *controller().drivesAt(0, target).at(0); }
    LogicalDrive& logicalDrive(std::uint32_t number) const {
        return static_cast<LogicalDrive&>(*run.library->getSystem()->getObject(at(controller(), number)));
    }

    template <class Print, class... Arguments>
    std::string shown(Print print, Arguments&&... arguments) {
        // Cleared first so that the result is the text of one display alone.
        out.text.clear();
        print(run, out, arguments...);
        return out.text;
    }
    // The value behind a label, "-" without such a line.
    static std::string value(const std::string& text, const std::string& label) {
        std::istringstream lines("\n" + text);
        // Splits at the first ": " and takes the first line whose trimmed label is equal: "  State
        // : Ok: 5" gives "Ok: 5" for State.
        for (std::string line; std::getline(lines, line);)
            if (const auto colon = line.find(": "); colon != std::string::npos && trim(line.substr(0, colon)) == label)
                return line.substr(colon + 2);
        return "-";
    }

    // Declared before run, which is built with it.
    TextOut out;
    ::Run run{.out = out, .words = {"qorconf"}};
};
