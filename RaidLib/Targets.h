// Whether what somebody named still is what they mean. Numbers and places are given anew when drives are deleted, made or exchanged, by
// this program or another one; so what was seen in an earlier snapshot is held against one that was taken just now.
#pragma once

#include <set>
#include <string>

class Adapter;
class HardDrive;
class LogicalDrive;

// By which a controller is known when its number changes: the serial number, or the number itself where there is none.
std::string identityOf(const Adapter& controller);

bool isSame(const Adapter& known, const Adapter& present);
bool isSame(const LogicalDrive& known, const LogicalDrive& present);
bool isSame(const HardDrive& known, const HardDrive& present); // the same drive, with no further logical drive and no new JBOD on it

// Which logical drives a controller has on which hard drives, to be compared. States and tasks don't matter.
std::set<std::string> arrangementOf(Adapter& controller);
