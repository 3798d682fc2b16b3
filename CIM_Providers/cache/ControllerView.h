// The view of a controller: one instance that carries the properties of several classes side by side, each under its prefix.
#pragma once

#include <cstdint>

#include "CIM_Providers/cache/View.h"

class QorAdapter;

void readAdapter(QorAdapter& adapter, View& view); // what it tells of itself

// The view of one controller; the views of everything below it are stored. With jobsOnly those of its tasks alone.
void updateAdapterinfo(std::uint32_t controller, View& view, bool jobsOnly);
