// Whether what somebody named still is what they mean. Numbers and places are given anew when drives are deleted, made or exchanged, by
// this program or another one; so what was seen in an earlier snapshot is held against one that was taken just now.
#pragma once

#include <map>
#include <set>
#include <sstream>
#include <string>

#include "storlib/util/Addr.h"

class Adapter;

// By which a controller is known when its number changes: the serial number, or the number itself where there is none.
std::string identityOf(const Adapter& controller);

bool isSame(const Adapter& known, const Adapter& present);

// What was seen, a line for each fact, to be compared.
struct Facts : std::set<std::string> {
    void add(const auto&... words) {
        std::ostringstream line;
        ((line << ' ' << words), ...);
        insert(line.str());
    }
};

// What stands at each place that somebody may name: which drive, which logical drives or JBOD it serves, and which logical drive. What
// the host has mounted has a place of its own, `mountOf`, so that who only asks for the drive need not mind it. States and tasks don't
// matter; whether a drive is a global spare only does for those that somebody has named.
using Arrangement = std::map<Addr, Facts>;

Arrangement arrangementOf(Adapter& controller, const std::set<Addr>& named = {});
Addr mountOf(Addr logicalDrive);
