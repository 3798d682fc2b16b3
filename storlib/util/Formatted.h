// What printf would write, as a text of any length.
#pragma once
#include <cstdarg>
#include <string>

std::string formatted(const char* format, va_list arguments) __attribute__((format(printf, 1, 0)));
std::string formatted(const char* format, ...) __attribute__((format(printf, 1, 2)));
