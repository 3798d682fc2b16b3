// Questions about the storage tree that several commands and displays ask. They change nothing.
#pragma once

#include <cstdint>

#include "RaidModel/Interface/FilterCollection.h"
#include "cli/Words.h"
#include "storlib/util/Addr.h"
#include "storlib/util/ModelEnums.h"

class Adapter;
class HardDrive;
class LogicalDrive;
class PhysicalDevice;
struct Run;

Addr at(const Adapter& adapter, std::uint32_t logicalDrive);
Addr at(const Adapter& adapter, DeviceId device);

bool isSata(const PhysicalDevice& device);
bool isSas(const PhysicalDevice& device);
bool isAsleep(const HardDrive& drive);    // slowed down or powered off
bool isPreserved(const Adapter& adapter); // it holds cached data of logical devices that are away

bool hasTasks(Run& run, Adapter& adapter);       // asks once; else true when it does not tell
bool initializeInVantixEnable(Adapter& adapter); // the controller can take another drive
bool controllerHasRAIDConnector(const Adapter& adapter);
LogicalDrive* GetTessel(Adapter& adapter); // the SSD cache device with the lowest number; null: none

enum TesselWriteCaching { tesselMissing, tesselReady, tesselNotOptimal, tesselNotRedundant, tesselUnsupported };
TesselWriteCaching TesselWBCValidation(Adapter& adapter);

bool hasFaultTolerance(int raidLevel, std::uint64_t paritySpace);
