// Whether a user name and password are those of an account of this host.
#pragma once

#include <string>

bool hostLoginValid(const std::string& user, const std::string& password);
