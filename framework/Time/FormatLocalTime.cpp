/*
 * Turns a CTime into text by filling a std::tm with its local fields and handing that to strftime.
 */
#include "Time/FormatLocalTime.h"

namespace JxTech
{

CString FormatLocalTime(const CTime& rTime, const char* pszFormat)
{
    uint16_t uYear, uMonth, uDay, uHour, uMinute, uSecond, uMillisecond;
    rTime.GetDateAndTime(uYear, uMonth, uDay, uHour, uMinute, uSecond, uMillisecond, false);
    std::tm st{};
    st.tm_year = uYear - 1900;
    st.tm_mon = uMonth - 1;
    st.tm_mday = uDay;
    st.tm_hour = uHour;
    st.tm_min = uMinute;
    st.tm_sec = uSecond;
    timegm(&st); // Finds the day of the week.
    char szText[64];
    // strftime returns 0 if the text and its terminator need over 64 bytes; the result is then
    // empty.
    return CString(std::string_view(szText, std::strftime(szText, sizeof szText, pszFormat, &st)));
}

} // namespace JxTech
