// Where the files of the host are: programs with a simulated host keep them under a root folder of their own.
#pragma once
#include <string>
#include <string_view>

std::string hostPath(std::string_view path); // for the call that opens or examines a file; texts show the plain path
