// Facts about the host that several classes show.
#pragma once

#include <optional>
#include <string>

namespace qor::cim::fwf {

std::optional<std::string> hostKey(); // its name; the log tells when it cannot be read
std::string hostAddress();            // the first that is no loopback address; empty when there is none

} // namespace qor::cim::fwf
