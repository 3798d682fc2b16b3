// The view of a physical device: disk drive, extent, firmware, package and ports side by side, each under its prefix.
#pragma once

class Adapter;

void updatePhysicalDevice(Adapter& adapter);
