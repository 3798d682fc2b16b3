// Questions to the person in front of the program. Without one nothing is read: the first answers no, the second goes on.
#pragma once

struct Run;

bool askYesNo(Run& run);                               // "y", then ENTER
bool userwarningYesNo(Run& run, const char* question); // "yes", then ENTER
void waitForAnyKey(Run& run);                          // only for a person at a terminal
