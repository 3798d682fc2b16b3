// The words that displays and messages use for the values of the storage tree.
#pragma once

#include <cstdint>
#include <string>

#include "storlib/util/Addr.h"

class Adapter;
class HardDrive;
class LogicalDrive;

inline const char* yesNo(bool value) { return value ? "Yes" : "No"; }
inline const char* enabled(bool value) { return value ? "Enabled" : "Disabled"; }

const char* getAdapterStatus(int value);
const char* getLogicalState(int state, int subState);
const char* getLogicalSubState(int value);
const char* getPhysicalState(int value);
const char* getTaskPriority(int value);
const char* getBackplaneModeString(int value);
const char* getPerfModeString(int value);
const char* getPowerMgtStateString(int value);
const char* getTaskState(int value);
const char* getTaskType(int value, const Addr& address);
const char* getRaid5EEState(int value);
const char* getSupportStatus(int value);
const char* getSAFTEFanState(int value);
const char* getSAFTEPowerSupplyState(int value);
const char* getSES2State(int value);
const char* getSES2TempSensorState(int value);
const char* getTransferSpeed(int value);
const char* getDeviceType(int value);
const char* getBlockSizeString(std::uint32_t bytes);
const char* getRAIDLevelString(int value);
const char* getBUStatusString(int value);
const char* getStringForAdapterMode(int value);
const char* getStringForConnectorMode(int value);
const char* getStringForGlobalPhysicalDevicesWriteCachePolicy(int value);
const char* getTesselPreferredSettingString(int value);
const char* getTesselWriteCachePreferredSettingString(int value);
const char* getTesselStatus(int value);
const char* getTesselWriteCachePolicySettingString(int value);
const char* getHistBufferSevLevelString(int value);
const char* getAdapterAlarmStateString(int value);
const char* getErrorTunableProfileString(int value);
const char* getErrorTunableParamString(int value); // 0 to 12; also the keys of the file of error tunables
const char* getFairnessModeString(int value);

const char* getAdapterChannelType(Adapter& adapter);
const char* getPfa(const HardDrive& drive);
const char* getWriteCacheMode(const HardDrive& drive);
const char* getWriteCacheMode(const LogicalDrive& logicalDrive);
const char* getWriteCacheSetting(const LogicalDrive& logicalDrive);
const char* getReadCacheMode(const LogicalDrive& logicalDrive);
const char* getReadCacheSetting(const LogicalDrive& logicalDrive);
const char* getCoherencyCheckStatus(LogicalDrive* logicalDrive);
const char* getPMStateDisplayString(const LogicalDrive& logicalDrive, int pmState); // of another value: as its drives are

std::string getPowerMgtSupportedStatesString(std::uint32_t states, bool standby); // joined by commas
std::string stayawakeTimeString(std::uint32_t minutes);                           // HHMM
std::string stayawakeDayString(std::uint32_t days);                               // "sun, tue"
std::string timeString(std::uint32_t minutes);                                    // "never", "45m", "1h,30m"
