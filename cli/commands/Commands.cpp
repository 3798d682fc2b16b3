// The commands, in the order of the command list.
#include "cli/Engine.h"

// clang-format off
#define ROWS \
    ataPasswordRow, backupRow, backupUnitRow, bootDeviceRow, clearNvsRamRow, dataScrubRow, copybackRow, cpldRow, createRow, deleteRow, \
    errorTunableRow, expanderListRow, expanderUpgradeRow, failOverRow, fairnessRow, getConfigRow, getLogsRow, getPbsiConfigRow, \
    getPerformRow, getSmartStatsRow, getStatusRow, getVersionsRow, getXMLRow, identifyRow, imageUpdateRow, tesselWriteRow, modifyRow, \
    passthroughRow, phyErrorLogRow, playConfigRow, preserveCacheRow, rescanRow, resetRow, resetStatisticsCountersRow, restoreRow, \
    romUpdateRow, saveConfigRow, saveSupportArchiveRow, seepromRow, setAlarmRow, setBiosParamsRow, setCacheRow, setConfigRow, \
    setConnectorModeRow, setFunctionalModeRow, setCustomModeRow, setTesselRow, setMonitorLogSeverityRow, setNameRow, setNCQRow, \
    setPbsiConfigRow, setPerformRow, setPhyRow, setPowerRow, setPriorityRow, setStateRow, setStatisticDataCollectionRow, \
    setVMCredentialRow, slotConfigRow, smartStatsRow, smpRow, taskRow, uartRow, uninitRow
// clang-format on

extern const CommandRow ROWS;

std::span<const std::reference_wrapper<const CommandRow>> commandRows() {
    static const std::reference_wrapper<const CommandRow> rows[] = {ROWS};
    return rows;
}
