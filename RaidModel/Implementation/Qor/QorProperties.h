// The numbers of the controller's properties. Where their values lie, and what they may be, stands in rir_types.h.
#pragma once

// clang-format off
enum Property : unsigned {
    controllerMode = 25, bootDevice = 26, biosHalt = 38, runtimeBios = 42, arrayBbs = 43, drivesDuringPost = 44, backplane = 45,
    nativeQueuing = 128, cachePreservation, statistics, clearStatistics, taskPriority, performance, logSeverity, fairness, fairnessWeights,
    linkRate, cachePerDrive, ssdWriteCache, backgroundCheck, flushRate, dirtyPages, balance, stayAwake, spinUp, pbsi, lanesInUse,
    lanesPossible, stateBlock, backupUnit, deviceRecord, smpCommand, internalLogs, phyReadout, secureErase,
};
// clang-format on
