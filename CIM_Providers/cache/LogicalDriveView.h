// The two views of a logical drive: the pool with its capabilities, and the volume that the pool holds.
#pragma once

class Adapter;

void updateVirtualDisk(Adapter& adapter);
