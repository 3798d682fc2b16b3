// The state of one command line. Nothing outlives it.
#pragma once

#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "RaidLib/StorLibPlugin.h"
#include "cli/DispatchCode.h"
#include "cli/Out.h"
#include "cli/ZentLog.h"
#include "storlib/util/Ret.h"

class HeldSignals;
struct CommandRow;

struct Stop { // thrown by any check: the dispatch code that ends the line
    int code;
};

struct Run {
    Out& out;
    std::vector<std::string> words; // with the program's name, without the trailing options
    const CommandRow* command = nullptr;
    std::unique_ptr<StorLibPlugin> library = nullptr;
    std::vector<RefSystem> earlier = {};     // snapshots from before, for the objects that the command still holds
    std::set<Addr> named = {};               // what the command has looked up: its questions are about this
    Ret unread = {};                         // why the snapshot shows only a part of the controllers that the command works on
    std::map<std::uint32_t, bool> busy = {}; // which of them have tasks, as far as somebody asked
    std::optional<Ret> returnCodes = {};     // of the library calls: the first failure, else the last result
    ZentLog log = {};
    HeldSignals* signals = nullptr;        // of the program; an object manager looks after its own
    bool prompt = true;                    // cleared by "noprompt"
    bool inputWarningFlag = false;         // the caller takes part in the handshake
    int outputWarningFlag = warningNone;   // the kind of question that it gets back
    bool terminal = false;                 // a person sits in front of the program
    bool debug = false, developer = false; // marks in the program's name
};
