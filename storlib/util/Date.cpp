// Keeps the calendar time and its broken-down form together.
#include "storlib/util/Date.h"

#include <algorithm>

Date::Date(std::uint32_t month, std::uint32_t day, std::uint32_t year) : Date() {
    local.tm_mon = month > 11 ? 0 : static_cast<int>(month);
    local.tm_mday = static_cast<int>(std::clamp(day, 1u, 31u));
    local.tm_year = static_cast<int>(std::clamp<std::uint32_t>(year, 70, INT32_MAX));
    normalise();
}

Date::Date(std::uint32_t month, std::uint32_t day, std::uint32_t year, std::uint32_t hour, std::uint32_t minute, std::uint32_t second)
    : Date(std::min(month, 11u), day, year) {
    local.tm_hour = static_cast<int>(std::min(hour, 23u));
    local.tm_min = static_cast<int>(std::min(minute, 59u));
    local.tm_sec = static_cast<int>(std::min(second, 59u));
    normalise();
}

void Date::setTime(std::time_t t) {
    if (t <= 0) return;
    time = t;
    localtime_r(&time, &local);
}

void Date::set(int std::tm::*field, std::uint32_t value, std::uint32_t lowest, std::uint32_t highest) {
    if (value < lowest || value > highest) return;
    local.*field = static_cast<int>(value);
    normalise();
}

void Date::normalise() {
    local.tm_isdst = -1;
    time = std::mktime(&local);
}

std::string Date::toString() const {
    char text[26];
    return ctime_r(&time, text) ? text : "";
}
