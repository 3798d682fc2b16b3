// A view for each task that a controller runs.
#pragma once

#include <cstdint>

#include "storlib/util/ModelEnums.h"

class Adapter;
class Progress;

// A task's state in words of CIM.
struct JobState {
    const char* text;
    std::uint16_t operational;
};
const JobState& jobStateOf(EnumTaskState state);

void updateLrcInformation(Adapter& adapter); // "Lrc" means jobs here and in compareLrcObjects
void addJobDetails(const Progress& task);
