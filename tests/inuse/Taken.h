// What becomes of something that is in use, through every door that leads to it. A test has a table, with a row for each operation and
// door and a column for each use: T it is taken, Q after a question, - refused and left as it was. For one source file of a test program.
#pragma once

#include "tests/inuse/Doors.h"
#include "tests/inuse/Faults.h"

using Steps = std::vector<std::string>; // "SETSTATE ..." a command line, "prop 25 1" what is done to the controller

struct Kind {
    const char* name;
    Steps steps;
    const char* mounts = "";
    Doors::Kept controller = nullptr;
};

enum Door { console, station, program, file }; // the command line, a method in CIM, a call of the library, a replayed configuration

struct Row {
    const char* outcomes; // a letter for each kind of target, in their order
    Door door;
    const char* operation;
    std::function<Doors::Outcome()> run;
};

class Taken : public Doors {
protected:
    explicit Taken(const std::string& preset) : Doors(preset) { library.disableDebugLogs(); } // else each call looks for their files

    void take(const Steps& steps) {
        for (const std::string& step : steps) {
            std::istringstream words(step);
            if (std::islower(static_cast<unsigned char>(step[0]))) {
                does({std::istream_iterator<std::string>(words), {}});
            } else if (const Answer answer = line(step); answer.value != 0) {
                ADD_FAILURE() << step << "\n" << answer.text;
            }
        }
    }
    void prepare(std::vector<Kind>& kinds, const Steps& first = {}) {
        take(first);
        const Kept start = keep();
        for (Kind& kind : kinds) {
            backTo(*start);
            take(kind.steps);
            kind.controller = keep();
        }
        backTo(*start);
    }
    Outcome outcome(const Row& row, const Kind& kind) {
        write("/etc/mtab", kind.mounts);
        backTo(*kind.controller);
        const Outcome found = row.run();
        return found == refused && !isAsBefore(*kind.controller) ? half : found;
    }
    void expectOutcomes(const std::vector<Kind>& kinds, const std::vector<Row>& rows) {
        for (const Row& row : rows) {
            std::string letters;
            for (const Kind& kind : kinds) letters += outcome(row, kind);
            EXPECT_EQ(letters, row.outcomes) << row.operation;
        }
    }

    // What is refused stays refused, whichever request on the way goes wrong, and in whichever way.
    void expectRefusalsInSpiteOfFaults(const std::vector<Kind>& kinds, const std::vector<Row>& rows) {
        for (std::size_t i = 1; i < kinds.size(); ++i) { // the first is free
            write("/etc/mtab", kinds[i].mounts);
            backTo(*kinds[i].controller);
            const RefSystem snapshot(library.getSystem());
            for (const Row& row : rows)
                if (row.outcomes[i] == refused) sweep(row, kinds[i], snapshot);
        }
    }
    void sweep(const Row& row, const Kind& kind, const RefSystem& snapshot) {
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
        constexpr int step = 2; // the sanitizers are slow, and look for faults of another kind
#else
        constexpr int step = 1;
#endif
        for (WrongAnswer answer; answer.reached; answer.request += step) {
            for (answer.fault = 0; answer.fault < answer.faults; ++answer.fault) {
                restore(*kind.controller);
                library.setSystem(snapshot);
                Outcome found = refused;
                during(answer, [&] {
                    if (row.door == program) library.getSystemConfig();
                    found = row.run();
                });
                EXPECT_TRUE(found == refused && isAsBefore(*kind.controller)) << row.operation << ", " << kind.name << ": " << answer;
            }
        }
    }
};

class WithVolumeOnSdb : public Taken { // logical drive 1 is this disk of the host
protected:
    WithVolumeOnSdb() : Taken("modern") {
        addDisk("sdb", 1);
        for (const char* enclosure : {"30", "31"}) does({"pull", enclosure}); // many requests, and no row rests on them
    }
};
