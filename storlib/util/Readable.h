// Text for readers that refuse anything else: devices report any bytes, but CIM answers and XML documents are UTF-8 without control
// characters.
#pragma once

#include <string>
#include <string_view>

// Bytes that are no UTF-8 count as Windows-1252, control characters become '?'; tabs and ends of lines stay.
std::string readable(std::string_view text);
