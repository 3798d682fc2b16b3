// The views of an enclosure and of its elements.
#pragma once

#include "CIM_Providers/cache/View.h"

class SES2EnclosureDevice;

void updateEnclosureInformation(SES2EnclosureDevice& enclosure, View& view); // stores the views of the elements itself
