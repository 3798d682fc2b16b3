// Calendar times, and letting time pass.
#pragma once
#include <cstdint>
#include <ctime>
#include <string>

// A calendar time together with its broken-down local time.
class Date {
public:
    Date() { refresh(); }
    // Years count from 1900, months from 0. A value out of range becomes the nearest one, a month here January.
    Date(std::uint32_t month, std::uint32_t day, std::uint32_t year);
    Date(std::uint32_t month, std::uint32_t day, std::uint32_t year, std::uint32_t hour, std::uint32_t minute, std::uint32_t second);

    bool operator==(const Date& other) const { return time == other.time; }
    bool before(const Date& other) const { return time < other.time; }
    bool after(const Date& other) const { return time > other.time; }

    std::time_t getTime() const { return time; }

    void refresh() { setTime(std::time(nullptr)); }
    void setTime(std::time_t t);
    std::string toString() const;

    // ---- Nothing in the system calls these ----

    int getMonth() const { return local.tm_mon; }
    int getDay() const { return local.tm_mday; }
    int getYear() const { return local.tm_year; }
    int getHour() const { return local.tm_hour; }
    int getMinutes() const { return local.tm_min; }
    int getSeconds() const { return local.tm_sec; }
    // A value out of range changes nothing.
    void setMonth(std::uint32_t month) { set(&std::tm::tm_mon, month, 0, 11); }
    void setDay(std::uint32_t day) { set(&std::tm::tm_mday, day, 1, 31); }
    void setYear(std::uint32_t year) { set(&std::tm::tm_year, year, 70, INT32_MAX); }
    void setHour(std::uint32_t hour) { set(&std::tm::tm_hour, hour, 0, 23); }
    void setMinutes(std::uint32_t minutes) { set(&std::tm::tm_min, minutes, 0, 59); }
    void setSeconds(std::uint32_t seconds) { set(&std::tm::tm_sec, seconds, 0, 59); }

private:
    void set(int std::tm::*field, std::uint32_t value, std::uint32_t lowest, std::uint32_t highest);
    void normalise();
    std::time_t time = 0;
    std::tm local{};
};

struct StorTimeInfo {
    explicit StorTimeInfo(bool utc) { GetTime(utc); }
    void GetTime(bool utc);

    std::int32_t Year() const { return year; }
    std::int32_t DayOfMonth() const { return dayOfMonth; }
    std::int32_t Hour() const { return hour; }
    std::int32_t Minute() const { return minute; }
    std::int32_t Second() const { return second; }
    std::int32_t MSec() const { return milliseconds; }
    std::int32_t TimeZone() const { return timeZone; }
    const char* MonthAbbrev() const;
    const char* DayOfWeekAbbrev() const;
    std::string Text() const; // "12/3/2026 14:05:07:45", as the providers' logs have it

    std::int32_t year, month, weekday, dayOfMonth, hour, minute, second, milliseconds; // months and weekdays from 0, Sunday
    std::int32_t timeZone;                                                             // minutes west of Greenwich
    bool daylightSaving;

    // ---- Nothing in the system calls these ----

    const char* MonthStr() const; // "???" for a month that there is not; weekdays alike
    const char* DayOfWeekStr() const;
    std::uint64_t BigTime() const; // orders time stamps
};

int MilliSleep(std::int32_t ms); // a signal may end it early
