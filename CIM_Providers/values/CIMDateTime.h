// Points in time and intervals in the 25-character text form of CIM: "20261218143005.123456+060", "00000001020304.000005:000". Nothing
// in the system reckons with them; what datetime properties hold is text.
#pragma once

#include <cstdint>
#include <string>

#include "CIM_Providers/os/WYXSystem.h"

namespace qor::cim::fwf {

struct DateTime {
    std::int32_t microseconds = 0;
    std::int32_t seconds = 0;
    std::int32_t minutes = 0;
    std::int32_t hours = 0;
    std::int32_t day = 0; // of the month; the number of days of an interval
    std::int32_t weekday = 0;
    std::int32_t month = 0;
    std::int32_t year = 0;
    std::string utcOffset = "+530";
    char sign = 0; // ':' for an interval
};

class CIMDateTime {
public:
    CIMDateTime() = default;
    explicit CIMDateTime(const std::string& text); // std::out_of_range below 22 characters

    std::string toString() const;
    CIMDateTime getCurrentDateTime();

    static bool isLeapYear(std::uint32_t year);

    std::uint64_t getTimeinUSecs() const;
    static std::uint64_t getTimeinUSecs(const _SysTime& time);
    std::uint64_t calculateTimeDifference(const CIMDateTime& past) const;

    // ---- Nothing in the system calls these ----

    void setDateTime(const DateTime& value) { m_value = value; }
    DateTime getDateTimeStruct() const { return m_value; }
    static std::uint32_t getDaysPerMonth(std::uint32_t year, std::uint32_t month);
    static std::uint32_t getDaysPassed(std::uint32_t month); // to the end of this month, common year
    static std::uint64_t getDifferenceInYears(std::uint32_t current, std::uint32_t past);
    static std::uint64_t getCurrentTime();
    bool passedTimeOut(const CIMDateTime& start, const CIMDateTime& timeOut) const;

private:
    DateTime m_value;
};

} // namespace qor::cim::fwf
