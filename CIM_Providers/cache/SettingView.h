// Storage settings: the fixed ones that tell what a controller can build, and those that clients make from a pool's capabilities.
#pragma once

#include <cstdint>

#include "CIM_Providers/values/Names.h"

class Adapter;

void updateAssociatedStorageSettings(Adapter& adapter);

// Ends the life of the settings that were made for a pool which the present build no longer has, even if another one has its number.
void dropSettingsOfLostPools();

// Stores a setting that a client has made from a pool's capabilities, and gives its path. 1: done; 6: no InstanceID, or it is stored
// already; 7: the setting type is neither 2 nor 3.
int addAStorageSettingInstance(std::uint16_t settingType, const qor::cim::fwf::CIMInstance& capabilities, _eQORObjectType type,
                               qor::cim::fwf::CIMObjectPath& path);
