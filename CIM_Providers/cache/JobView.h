// A view for each task that a controller runs.
#pragma once

class Adapter;
class Progress;

void updateLrcInformation(Adapter& adapter);
void addJobDetails(const Progress& task);
