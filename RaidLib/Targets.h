// Whether what somebody named still is what they mean. Numbers and places are given anew when drives are deleted, made or exchanged, by
// this program or another one; so what was seen in an earlier snapshot is held against one that was taken just now.
#pragma once

#include <set>
#include <sstream>
#include <string>

class Adapter;
class HardDrive;
class LogicalDrive;

// By which a controller is known when its number changes: the serial number, or the number itself where there is none.
std::string identityOf(const Adapter& controller);

bool isSame(const Adapter& known, const Adapter& present);
bool isSame(const LogicalDrive& known, const LogicalDrive& present);
bool isSame(const HardDrive& known, const HardDrive& present); // the same drive, with no further logical drive and no new JBOD on it

// What was seen of a controller, a line for each fact, to be compared.
struct Facts : std::set<std::string> {
    void add(const auto&... words) {
        std::ostringstream line;
        ((line << ' ' << words), ...);
        insert(line.str());
    }
};

Facts arrangementOf(Adapter& controller); // which logical drives it has on which hard drives; states and tasks don't matter
