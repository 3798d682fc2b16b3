// What becomes of a controller's mode, and of those of its connectors, while drives are in use.
#include "tests/inuse/Taken.h"

namespace {

class TakenControllers : public Taken {
protected:
    TakenControllers() : Taken("empty") {}
    // The library counts controllers from 0, the command line from 1: this is the controller that
    // the commands below call 1.
    const Addr here{0};
};

TEST_F(TakenControllers, ByAnotherMode) {
    // The order matters: each letter of a row belongs to the kind in the same place, and the first
    // must be the free one, because the sweep for faults skips it.
    std::vector<Kind> kinds = {
        {"unused", {}},
        {"with a prepared drive", {"TASK START 1 DEVICE 0 14 initialize"}},
        {"with a spare", {"SETSTATE 1 DEVICE 0 14 HSP"}},
        {"with a logical drive", {"CREATE 1 LOGICALDRIVE 100 1 0 14 0 15"}},
    };
    const auto mode = [](EnumFunctionalMode wanted) { return Inputs{in<std::uint32_t>("FunctionalModeType", wanted)}; };
    // A drive that is merely prepared stands in the way of the HBA mode, but not of the volumes:
    // "T---" against "TT--". All three doors must agree.
    const std::vector<Row> rows = {
        {"T---", console, "HBA: SETCONTROLLERMODE", [&] { return command("SETCONTROLLERMODE 1 2"); }},
        {"T---", station, "HBA: SetFunctionalMode", [&] { return method("SetFunctionalMode", view, mode(modeHBA)); }},
        {"T---", program, "HBA: setFunctionalMode", [&] { return call(library.setFunctionalMode(here, modeHBA)); }},
        {"TT--", console, "volumes: SETCONTROLLERMODE", [&] { return command("SETCONTROLLERMODE 1 1"); }},
        {"TT--", station, "volumes: SetFunctionalMode", [&] { return method("SetFunctionalMode", view, mode(modeAutoVolume)); }},
        {"TT--", program, "volumes: setFunctionalMode", [&] { return call(library.setFunctionalMode(here, modeAutoVolume)); }},
    };
    // This runs once, before the state is kept from which every kind starts, so "unused" has no
    // prepared drives.
    prepare(kinds, {"UNINIT 1 ALL"});
    expectOutcomes(kinds, rows);
    // Only cells with "-" are swept: three in each of the HBA rows and two in each of the others,
    // 15 in all.
    expectRefusalsInSpiteOfFaults(kinds, rows);
}

TEST_F(TakenControllers, ByAnotherModeOfAConnector) {
    std::vector<Kind> kinds = {
        {"unused", {}},
        {"with a spare", {"SETSTATE 1 DEVICE 0 14 HSP"}},
        {"with a logical drive", {"CREATE 1 LOGICALDRIVE 100 1 0 14 0 15"}},
    };
    // Of the low 16 bits, only 4 to 7 are clear.
    constexpr std::uint32_t lanes = 0xFF0F; // connector 1 is to leave RAID mode
    // Only the command line asks first. Its Q means that the same line, run again without asking,
    // was taken.
    const std::vector<Row> rows = {
        {"Q--", console, "SETCONNECTORMODE", [&] { return command("SETCONNECTORMODE 1 1 1"); }},
        {"T--", station, "SetConnectorFunctionalMode",
         [&] { return method("SetConnectorFunctionalMode", view, {in<std::uint32_t>("ConnectorFunctionalMode", lanes)}); }},
        {"T--", program, "setConnectorFunctionalMode", [&] { return call(library.setConnectorFunctionalMode(here, lanes)); }},
    };
    // Steps in small letters go to the simulated controller, not to the command line. This one
    // comes first, so that every kind has it.
    prepare(kinds, {"set connectormodes on"});
    expectOutcomes(kinds, rows);
    expectRefusalsInSpiteOfFaults(kinds, rows);
}

TEST_F(TakenControllers, ByGivingBackAllDrives) {
    // The second kind turns the connector modes on by itself, as the others do without them.
    std::vector<Kind> kinds = {
        {"unused", {}},
        {"with a drive on an HBA connector", {"set connectormodes on", "prop 147 0xFF 0xF0 0xFF 0xFF", "kind 14 0"}},
        {"with a spare", {"SETSTATE 1 DEVICE 0 14 HSP"}},
        {"with a logical drive", {"CREATE 1 LOGICALDRIVE 100 1 0 14 0 15"}},
    };
    // The doors differ here: a spare stops UNINIT but not the method, and TASK goes ahead after
    // its question even with a logical drive. T and Q tell only that the request was taken, not
    // what became of each drive.
    const std::vector<Row> rows = {
        {"TT--", console, "UNINIT", [&] { return command("UNINIT 1 ALL"); }},
        {"TQQQ", console, "TASK", [&] { return command("TASK START 1 DEVICE ALL uninitialize"); }},
        {"TTT-", station, "UninitializeHardDriveSet", [&] { return method("UninitializeHardDriveSet", view); }},
    };
    // No steps come first, so the drives are as the preset leaves them.
    prepare(kinds);
    expectOutcomes(kinds, rows);
}

} // namespace
