// Calendar times in their parts, and sleeping.
#include "storlib/util/Date.h"

#include <poll.h>

#include <algorithm>
#include <cstdio>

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

void StorTimeInfo::GetTime(bool utc) {
    timespec now;
    clock_gettime(CLOCK_REALTIME, &now);
    tm local;
    localtime_r(&now.tv_sec, &local);
    tm parts = local;
    if (utc) gmtime_r(&now.tv_sec, &parts);
    year = parts.tm_year + 1900;
    month = parts.tm_mon;
    weekday = parts.tm_wday;
    dayOfMonth = parts.tm_mday;
    hour = parts.tm_hour;
    minute = parts.tm_min;
    second = parts.tm_sec;
    milliseconds = static_cast<std::int32_t>(now.tv_nsec / 1000000);
    timeZone = static_cast<std::int32_t>(-local.tm_gmtoff / 60);
    daylightSaving = local.tm_isdst > 0;
}

namespace {
const char* const kMonths[12][2] = {{"January", "Jan"},   {"February", "Feb"}, {"March", "Mar"},    {"April", "Apr"},
                                    {"May", "May"},       {"June", "Jun"},     {"July", "Jul"},     {"August", "Aug"},
                                    {"September", "Sep"}, {"October", "Oct"},  {"November", "Nov"}, {"December", "Dec"}};
const char* const kDays[7][2] = {{"Sunday", "Sun"},   {"Monday", "Mon"}, {"Tuesday", "Tue"}, {"Wednesday", "Wed"},
                                 {"Thursday", "Thu"}, {"Friday", "Fri"}, {"Saturday", "Sat"}};

template <std::size_t N>
const char* nameAt(const char* const (&names)[N][2], std::int32_t i, int form) {
    return i >= 0 && i < static_cast<std::int32_t>(N) ? names[i][form] : "???";
}
} // namespace

const char* StorTimeInfo::MonthStr() const { return nameAt(kMonths, month, 0); }
const char* StorTimeInfo::MonthAbbrev() const { return nameAt(kMonths, month, 1); }
const char* StorTimeInfo::DayOfWeekStr() const { return nameAt(kDays, weekday, 0); }
const char* StorTimeInfo::DayOfWeekAbbrev() const { return nameAt(kDays, weekday, 1); }

std::uint64_t StorTimeInfo::BigTime() const {
    std::uint64_t time = year;
    time = time << 4 | month;
    time = time << 8 | dayOfMonth;
    time = time << 8 | hour;
    time = time << 8 | minute;
    time = time << 8 | second;
    return time << 12 | milliseconds;
}

std::string StorTimeInfo::Text() const {
    char text[80];
    std::snprintf(text, sizeof text, "%02d/%d/%d %02d:%02d:%02d:%d", month + 1, dayOfMonth, year, hour, minute, second, milliseconds);
    return text;
}

int MilliSleep(std::int32_t ms) { return poll(nullptr, 0, std::max(ms, 0)); }
