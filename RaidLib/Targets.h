// Whether what somebody named still is what they mean. Numbers and places are given anew when drives are deleted, made or exchanged, by
// this program or another one; so what was seen in an earlier snapshot is held against one that was taken just now.
#pragma once

#include <string>

class Adapter;
class HardDrive;
class LogicalDrive;

// By which a controller is known when its number changes: the serial number, or the number itself where there is none.
std::string identityOf(const Adapter& controller);

bool isSame(const Adapter& known, const Adapter& present);
bool isSame(const LogicalDrive& known, const LogicalDrive& present);
bool isSame(const HardDrive& known, const HardDrive& present); // the same drive, with no further logical drive and no new JBOD on it

// The same controller with the same logical drives on the same hard drives. States and tasks may differ.
bool isArrangedAsBefore(Adapter& known, Adapter& present);
