// The sentences that explain the statuses of the controller interface to a person.
#pragma once
#include <cstdint>

const char* statusText(std::uint32_t status); // null when the status has no text; the text of 730 is a format with one "%d"
