// Datetime texts and calendar arithmetic.
#include "CIM_Providers/values/CIMDateTime.h"

#include <chrono>
#include <cstdio>
#include <cstdlib>

#include "CIM_Providers/os/WYXLog.h"
#include "CIM_Providers/values/CIMTypes.h"

namespace qor::cim::fwf {

namespace {

constexpr std::uint32_t monthDays[] = {31, 28, 31, 30, 31, 30, 31, 31, 30, 31, 30, 31};
constexpr std::uint64_t second = 1'000'000;

std::string printed(const DateTime& t) {
    char text[96];
    std::snprintf(text, sizeof text, "%04d%02d%02d%02d%02d%02d.%06d", t.year, t.month, t.day, t.hours, t.minutes, t.seconds,
                  t.microseconds);
    return text + t.utcOffset;
}

} // namespace

CIMDateTime::CIMDateTime(const std::string& text) {
    const auto number = [&](std::size_t at, std::size_t count) { return std::atoi(text.substr(at, count).c_str()); };
    m_value.sign = text.at(21);
    m_value.year = number(0, 4);
    m_value.month = number(4, 2);
    m_value.day = number(6, 2);
    m_value.hours = number(8, 2);
    m_value.minutes = number(10, 2);
    m_value.seconds = number(12, 2);
    m_value.microseconds = number(15, 6);
}

std::string CIMDateTime::toString() const { return printed(m_value); }

CIMDateTime CIMDateTime::getCurrentDateTime() {
    _SysTime now;
    WyxGetSystemTime(&now);
    m_value = {0, now.second, now.minute, now.hour, now.day, now.weekday, now.month + 1, now.year + 1900, m_value.utcOffset, m_value.sign};
    return *this;
}

bool CIMDateTime::isLeapYear(std::uint32_t year) { return year % 400 == 0 || (year % 4 == 0 && year % 100 != 0); }

std::uint32_t CIMDateTime::getDaysPerMonth(std::uint32_t year, std::uint32_t month) {
    return month == 2 && isLeapYear(year) ? 29 : monthDays[month - 1];
}

std::uint32_t CIMDateTime::getDaysPassed(std::uint32_t month) {
    std::uint32_t days = 0;
    for (std::uint32_t i = 0; i < month; ++i) days += monthDays[i];
    return days;
}

std::uint64_t CIMDateTime::getDifferenceInYears(std::uint32_t current, std::uint32_t past) {
    std::uint64_t days = 0;
    for (std::uint32_t year = past + 1; year < current; ++year) days += isLeapYear(year) ? 366 : 365;
    return days;
}

// An interval's length, or the time since 1970.
std::uint64_t CIMDateTime::getTimeinUSecs() const {
    std::int64_t days = m_value.day;
    if (m_value.sign != ':') {
        const std::chrono::year_month_day date(std::chrono::year(m_value.year), std::chrono::month(m_value.month),
                                               std::chrono::day(m_value.day));
        days = std::chrono::sys_days(date).time_since_epoch().count();
    }
    return (((days * 24 + m_value.hours) * 60 + m_value.minutes) * 60 + m_value.seconds) * second + m_value.microseconds;
}

std::uint64_t CIMDateTime::getTimeinUSecs(const _SysTime& time) {
    CIMDateTime value;
    value.m_value = {0, time.second, time.minute, time.hour, time.day, time.weekday, time.month + 1, time.year + 1900, {}, '+'};
    return value.getTimeinUSecs();
}

std::uint64_t CIMDateTime::getCurrentTime() {
    _SysTime now;
    WyxGetSystemTime(&now);
    return getTimeinUSecs(now);
}

// 0 for a time that is still to come.
std::uint64_t CIMDateTime::calculateTimeDifference(const CIMDateTime& past) const {
    if (past.m_value.year > m_value.year)
        throw CIMException(1, "%s :: %s", "calculateTimeDifference", "Current year cannot be less than past year.");
    WyxLogMsg(logDebug, "%s :: Difference in Secs, %d n %d", "calculateTimeDifference", m_value.seconds, past.m_value.seconds);
    const std::uint64_t now = getTimeinUSecs(), then = past.getTimeinUSecs();
    return now > then ? now - then : 0;
}

bool CIMDateTime::passedTimeOut(const CIMDateTime& start, const CIMDateTime& timeOut) const {
    if (timeOut.m_value.sign == ':') return calculateTimeDifference(start) > timeOut.getTimeinUSecs();
    return calculateTimeDifference(timeOut) != 0;
}

} // namespace qor::cim::fwf
