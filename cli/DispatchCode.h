// How a command ends: it returns one of these codes or throws it in a `Stop`. The texts of the closings are in Engine.cpp.
#pragma once

// clang-format off
enum DispatchCode : int {       // closes with                                                      exit status
    cmdCompleted = 0,           // "completed successfully"                                         0
    cmdFailed = 1,              // "failed"; so does a code without a name                          1
    cmdAborted = 2,             // "aborted": refused, or the answer was no                         2
    cmdInvalidArguments = 3,    // thrown: "Invalid arguments." and the usage; returned: nothing    3
    cmdNotLegal = 4,            // "currently not legal"                                            4
    cmdLibraryResult = 5,       // what `Run::returnCodes` says: "completed", or why it "failed"    0, 1
    cmdInvalidController = 6,   // "Invalid controller number."                                     6

    // Firmware updates. Their closings write no line into the event log.
    cmdFlashed = 7,             // "completed successfully"                                         0
    cmdFlashFailed = 8,         // "failed"                                                         1
    cmdFlashUnfinished = 16,    // "failed": the image does not fit, or the drive stays protected   16

    // The controller lacks what the command is about.
    cmdNoPerformanceMode = 17,  // "failed"                                                         17
    cmdNoPowerManagement = 18,  // "failed"                                                         18
    cmdNoTessel = 19,           // "failed"                                                         19

    // Saved configurations. Their closings have no line end of their own.
    cmdConfigFailed = 20,       // "failed"                                                         1
    cmdConfigDone = 21,         // "No reboot required."                                            0
    cmdConfigNeedsReboot = 22,  // "Reboot required."                                               2

    cmdAwaitsCaller = 256       // nothing: the text ends in what `Run::outputWarningFlag` names    0
};
// clang-format on

// The exit statuses that several closings share; the provider returns the same values.
enum ExitStatus : int { exitCompleted = 0, exitFailed = 1, exitAborted = 2, exitRebootRequired = 2 };

// What a caller without a terminal is to do about the text that it gets back.
enum WarningType : int {
    warningNone,
    warningQuestion, // answer it: the line repeated with "noprompt" means yes
    warningBlinking  // end what the command has started, by a later line
};
