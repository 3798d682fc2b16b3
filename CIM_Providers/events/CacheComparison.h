// How the build that clients read, the new one, differs from the old one that it replaced. Nothing here takes the storage library's
// guard; the next build overwrites the old one.
#pragma once

#include <vector>

#include "CIM_Providers/values/Names.h"

void compareLrcObjects(); // after each refresh: tells the observers of the jobs of each that appeared, got further or went

// ---- Nothing in the system calls these ----

// Each tells the observers of its kind of every object that appeared, changed or went.
void comparePdisks();
void compareVdisks();
void compareAdapters();
void compareEnclosureObjects();
void compareSESObjects();

// The properties that are new or have another value; none for an object that is gone.
std::vector<qor::cim::fwf::CIMProperty> findPDChangedProps(const _pdiskIdf& disk);
std::vector<qor::cim::fwf::CIMProperty> findContainerChangedProps(const _vdiskIdf& drive);

// Brings the old build in line for one object, so that comparisons pass over it. False: a build lacks it, or the old one has it already.
enum class OldCacheUpdate { add, remove, replace };
bool updatePDOldCache(const _pdiskIdf& disk, OldCacheUpdate update);
bool updateContainerOldCache(const _vdiskIdf& drive, OldCacheUpdate update);
