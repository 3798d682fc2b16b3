// The enumerations of the storage model. All are plain 32-bit numbers: a value without a name here passes through unchanged.
#pragma once
#include <cstdint>

// clang-format off

// Library and controller
enum EnumStorLibType : std::int32_t { storLibNone = 0, storLibQor = 9 };
enum EnumAdapterType : std::int32_t { adapterQor = 1280 };
enum EnumControllerStatus : std::int32_t {
    controllerOptimal, controllerFailed, controllerPassive, controllerRemoved, controllerSignatureError, controllerInaccessible,
    controllerDown = 7, controllerDriverUpdateRequired
};
enum Limit : std::int32_t {                                 // of Adapter::getLimit
    limitLogicalDrives = 1, limitArrays, limitSpannedArrays, limitChannels, limitID, limitDevicesPerArray, limitControllers,
    limitGlobalSparesAgain, limitConfiguredDrives, limitGlobalSpares, limitDedicatedSparesPerDrive, limitSimpleVolumes,
    limitRaid0,                                             // from here on the extended limits, in the order of ExtendedLimits
    limitRaid1, limitRaid10, limitRaid1E, limitRaid5, limitRaid50, limitRaid6, limitRaid60, limitRaidCapableDrives, limitDrives,
    limitRaidConnectorDrives, limitHbaConnectorDrives, limitExpanders, limitSpares, limitDedicatedSpares, limitPooledSpares,
    limitArraysPerDrive
};
enum EnumHostBusType : std::int32_t { hostBusUnknown, hostBusPCI, hostBusPCIX, hostBusPCIe };
enum EnumRescanMarker : std::int32_t { rescanIdle, rescanRunning };
enum EnumDDRCacheState : std::int32_t { ddrCacheNormal, ddrCachePreserved };
enum EnumBLBUStatus : std::int32_t { blbuUnknown, blbuOptimal, blbuCharging, blbuFailed, blbuNotInstalled };
enum EnumBatteryStatus : std::int32_t {
    batteryNotRead = 1, batteryStateUntold, batteryNoInformation,
    batteryNotInstalled = 4, batteryOptimal, batteryFailed, batteryCharging, batteryDischarging, batteryMaintenance,
    batteryChargingDisabled
};
enum EnumSuperCapBUStatus : std::int32_t {
    superCapNotPresent, superCapNotReady, superCapReady, superCapFailed, superCapFatal, superCapPreparing, superCapNormal, superCapLow,
    superCapFatalLevel, superCapNotSupported
};
enum EnumAlarmState : std::int32_t { alarmNotAvailable, alarmOn, alarmOff, alarmSilence, alarmTest, alarmSoundStopped };
enum EnumFunctionalMode : std::int32_t { modeRaidExposeRaw, modeAutoVolume, modeHBA, modeRaidHideRaw, modeSimpleVolume, modeVantix };
enum EnumConnFunctionalMode : std::int32_t { connectorRaidExposeRaw, connectorHBA };
enum EnumPerformanceMode : std::int32_t {
    performanceDefault, performanceDatabase = 3,
    performanceDataCenter = 11, performanceLastFixed = performanceDataCenter, // "Big Block Bypass" on the command line
    performanceUserDefined = 29, performanceMinimum = 30, performanceMaximum = 31
};
enum EnumGlobalPhysicalDevicesWriteCachePolicy : std::int32_t {
    globalWriteCacheDisabled, globalWriteCacheEnabled, globalWriteCacheDriveSpecific, globalWriteCacheUnknown
};
enum EnumGlobalMaxSASPhyLinkRate : std::int32_t { linkRate6Gbit = 6, linkRate12Gbit = 12, linkRateUnknown = 13 };
enum EnumFairnessMode : std::int32_t { fairnessInvalid, fairnessDisabled, fairnessEnabled };
enum EnumHistoryBufferLogSevLevel : std::int32_t { historyLogLevelDebug = 7, historyLogLevelUnset };
enum EnumErrorTunableProfile : std::int32_t {
    errorTunableAggressive = 1, errorTunableNormal, errorTunableRelaxed, errorTunableUserDefined
};
enum EnumCpldCommand : std::int32_t {
    cpldFlashUpdate = 1, cpldForceReload, cpldUARTPermanent, cpldUARTTemporary, cpldSeeprom, cpldGreenBackup = 7
};
enum EnumUARTControlSubCommand : std::int32_t { uartOn = 1, uartDump, uartOff };
enum EnumSetBiosParamsCommand : std::int32_t {
    biosRuntime, biosArrayBBSSupport, biosDisplayDrives, biosBackplaneMode, biosHaltOnMissingDrives
};
enum EnumAdapterDiagType : std::int32_t {};
enum EnumDiskDiagType : std::int32_t {};
enum EnumHardwareType : std::int32_t { hardwareBackupUnit = 1 };
enum EnumHardwareDiagSubTask : std::int32_t { hardwareSelfTest = 1 };
enum EnumLogTypeRequest : std::int32_t {
    logDeviceErrors = 0, logDeadDrives = 5, logEvents, logUART, logMonitor, logStatistics, logSmartStatistics = 11,
    logDriveCacheStatistics = 14, logAllCacheStatistics
};
enum EnumDeviceLogErrorCounter : std::int32_t {
    counterAll, counterParity, counterLinkFailure, counterHardware, counterAborted, counterMedium, counterSmart,
    counterAllDrives                                        // from here on the same six for all drives
};
enum EnumConfigurationSource : std::int32_t { configurationFromFile = 2 };
enum EnumIdentifyOption : std::int32_t { identifyBlink, identifyStop };
enum EnumForceOption : std::int32_t { forceNone, forceAll, forceSize };

// Tasks
enum EnumTaskType : std::int32_t {
    taskNone, taskClear, taskFormat, taskVerifyFix, taskBuildVerify, taskVerify, taskRebuild, taskReconfiguration, taskSnapshot,
    taskCopyback, taskCompacting, taskExpanding, taskBackupSnapshot, taskSecureErase, taskFlush = 16, taskCoherencyCheck, taskATASecureErase
};
enum EnumTaskState : std::int32_t {
    taskStateNone, taskStateComplete, taskStateInProgress, taskStateFailed, taskStatePaused, taskStateAborted, taskStatePreempted,
    taskStatePending
};
enum EnumPriorityLevel : std::int32_t { priorityLow, priorityMedium, priorityHigh };

// Channels, phys and connectors
enum EnumChannelType : std::int32_t {                       // also the interface types of devices
    channelSCSI = 0, channelSATA = 1, channelSAS = 4, channelSATAPort = 5
};
enum EnumSpeed : std::int32_t {
    speedScsiBasic = 1, speedScsi2, speedScsiFast2, speedScsiUltra, speedScsiUltra2, speedScsiUltra160, speedScsiUltra320,
    speedSata1_5 = 300, speedSata3, speedSata6, speedSata12, speedSas1_5 = 400, speedSas3, speedSas6, speedSas12,
    speedSataOnSas1_5 = 500, speedSataOnSas3, speedSataOnSas6, speedSataOnSas12
};
enum EnumSASDeviceType : std::int32_t {};
enum EnumSASNegotiatedLinkRate : std::int32_t {};
enum EnumSASProgrammedLinkRate : std::int32_t {};
enum EnumSASHardwareLinkRate : std::int32_t {};
enum EnumSASRoutingType : std::int32_t {};
enum EnumBackplaneMode : std::int32_t { backplaneIBPI, backplaneSGPIO, backplaneNotAvailable, backplaneDisabled };

// Devices
enum EnumPhysicalDeviceType : std::int32_t {                // the peripheral device types of SCSI
    deviceDisk, deviceTape, devicePrinter, deviceProcessor, deviceWorm, deviceCD, deviceScanner, deviceOptical, deviceChanger,
    deviceCommunications, deviceStorageArray = 12, deviceEnclosure
};
enum EnumPhysicalDeviceState : std::int32_t {
    driveReady, driveOnline, driveFailed, driveStandby, driveHotSpare, driveRebuilding, drivePartitioned, driveDoesNotExist,
    driveUnsupported, driveCopyingBack, driveRaw, driveRawVantix
};
enum EnumHardDriveCacheMode : std::int32_t { driveWriteBack, driveWriteThrough, driveCacheNotSupported = 3, driveCacheUnknown };
enum EnumHardDrivePMState : std::int32_t { driveFullSpeed = 1, driveReducedSpeed, drivePoweredOff };
enum EnumSpareType : std::int32_t { spareNone, spareGlobal, spareDedicated };
enum EnumHardDriveTask : std::int32_t {
    driveTaskVerify = 1, driveTaskVerifyFix, driveTaskClear, driveTaskSecureErase, driveTaskATASecureErase
};
enum EnumDirection : std::int32_t {
    directionRead, directionWrite, directionBoth, directionWriteSense, directionReadSense, directionNone, directionNoneSense
};
enum EnumSES2EnclosureUpgradeType : std::int32_t { sesUpgradeFirmware = 1, sesUpgradeManufacturingImage, sesUpgradeCpldImage };
enum EnumSESPageCodes : std::int32_t {};
enum EnumSESAdditionalElementDescriptorTypes : std::int32_t {};
enum EnumSESStatusCodes : std::int32_t {
    sesUnsupported, sesOK, sesCritical, sesNoncritical, sesUnrecoverable, sesNotInstalled, sesUnknown, sesNotAvailable, sesNoAccess
};

// Logical drives and segments
enum EnumLogicalDeviceState : std::int32_t {
    logicalDoesNotExist, logicalFailed, logicalOptimal, logicalDegraded, logicalReconfiguring, logicalSystemTask,
    logicalDegradedReconfiguring, logicalDegradedSystemTask, logicalSuboptimal, logicalSuboptimalReconfiguring,
    logicalSuboptimalSystemTask, logicalDegradedRebuilding, logicalFlushing, logicalSuboptimalRebuilding
};
enum EnumLogicalDeviceSubState : std::int32_t {
    subStateUninitialized = 5, subStateClearing, subStateImpacted, subStateQuickInitialized, subStateUnset = 0x7fffffff
};
enum EnumLogicalDeviceFOCmd : std::int32_t { forceOnlineNormal = 1, forceOnlineNoCheck };
enum EnumDeleteAllLDForceOption : std::int32_t { deleteForceAll, deletePreservePartitions };
enum EnumRaidLevel : std::int32_t {
    raidLevel0 = 0, raidLevel1, raidLevel1E, raidLevel3, raidLevel4, raidLevel5, raidLevel5E, raidLevel5EE, raidLevel00, raidLevel10, raidLevel1E0,
    raidLevel50, raidLevel5E0, raidLevelSpannedVolume, raidLevelRaidVolume, raidLevelSimpleVolume, raidLevel6, raidLevel60,
    raidLevel6RS, raidLevel60RS, raidLevelUnset = 0x7fffffff
};
enum EnumRaid5EEState : std::int32_t { raid5EEExpanded, raid5EECompacted, raid5EECompacting, raid5EEExpanding };
enum EnumStripeSize : std::int32_t { stripeSizeDefault = 1 }; // KiB; up to 3 the controller's default
enum EnumInitMethod : std::int32_t { initBuild, initClear, initQuick, initNone, initSkip };
enum EnumLogicalDriveCacheMode : std::int32_t {
    cacheNotSupported, cacheOff, cacheOn, cacheOnWhenProtected, cacheNoChange, cacheDiscard
};
enum EnumLogicalDriveHasPartition : std::int32_t { partitionNo, partitionYes, partitionUnknown };
enum EnumLogicalDevicePMState : std::int32_t { pmActive = 1, pmStandby, pmPoweredOff, pmVerifying, pmStayAwake };
enum EnumSnapshotType : std::int32_t { snapshotNone, snapshotParent, snapshotChild };
enum EnumSizeUnit : std::int32_t { sizeUnitMB, sizeUnitGB, sizeUnitTB };
enum EnumLDMorphType : std::int32_t {};
enum EnumChunkType : std::int32_t { chunkSegment, chunkMetadata, chunkFree, chunkSpare };
enum EnumChunkState : std::int32_t { chunkPresent, chunkRebuilding, chunkInconsistent };
enum EnumTesselIndicator : std::int32_t { tesselNotReported, tesselOff, tesselOn }; // what is in effect, as against what is preferred
enum EnumTesselPreferredSetting : std::int32_t { tesselDisabled = 1, tesselEnabled };
enum EnumTesselWriteCachePreferredSetting : std::int32_t {
    tesselWriteCacheDisabled = 1, tesselWriteCacheEnabled, tesselWriteCacheChangePolicy
};
enum EnumTesselWriteCachePolicySetting : std::int32_t {
    tesselPolicyDefault, tesselPolicyWriteBack, tesselPolicyInstantWriteBack, tesselPolicyWriteThrough,
    tesselPolicyWriteBackWithWriteThrough, tesselPolicyUnset = 9
};
// clang-format on
