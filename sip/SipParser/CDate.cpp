/*
 * Converts between the text of a SIP date and the numeric fields of CDate. Parse runs ParseFields,
 * which reads one token after the other and stores each field as soon as it is read, and clears
 * the object when any step fails. Names of days and months are turned into indexes of the two
 * tables here, and Serialize uses the same tables for the way back.
 */
#include "SipParser/CDate.h"

#include "Basic/JxStringFormat.h"

#include <algorithm>
#include <iterator>

namespace JxTech
{

namespace
{

// The position is the value kept in m_uMonth, so the order must not change. The same holds for the
// days, with Sunday at 0.
constexpr std::string_view aszMONTHS[] = {"Jan", "Feb", "Mar", "Apr", "May", "Jun",
                                          "Jul", "Aug", "Sep", "Oct", "Nov", "Dec"};
constexpr std::string_view aszDAYS[] = {"Sun", "Mon", "Tue", "Wed", "Thu", "Fri", "Sat"};

template <typename TNames>
bool FindName(const TNames& rNames, std::string_view text, uint8_t& ruIndex)
{
    // The comparison is exact, so "nov" is not found. The index is written even then, as the size
    // of the table, which is no valid index.
    const auto it = std::find(std::begin(rNames), std::end(rNames), text);
    ruIndex = static_cast<uint8_t>(it - std::begin(rNames));
    return it != std::end(rNames);
}

// Exactly so many digits.
template <typename TValue>
bool ReadDigits(std::string_view text, size_t uDigits, TValue& rValue)
{
    // The target is left alone on failure. "7" is refused where two digits are asked for, "07" is
    // taken.
    if (text.size() != uDigits || !CStringHelper::IsDigit(text))
    {
        return false;
    }
    unsigned uValue = 0;
    for (const char c : text)
    {
        uValue = uValue * 10 + static_cast<unsigned>(c - '0');
    }
    // The callers ask for two digits into a uint8_t and four into a uint16_t, so 99 and 9999 are
    // the largest values and nothing is cut off.
    rValue = static_cast<TValue>(uValue);
    return true;
}

} // namespace

// Traces and then yields the result, so that a failure fits into one return statement. The method
// and the text must be literals, as they are joined to the format at compile time.
#define DATE_FAILURE(method, text, result)                                                                             \
    (JxTrace2(nullptr, g_stSipStackSipParserCDate, "CDate(%p)::" method "-" text, static_cast<const void*>(this)),     \
     (result))

JxResult CDate::Parse(const char*& rpc)
{
    // The many exits of ParseFields need no cleaning up of their own, since fields already stored
    // are reset here. The position rpc is not taken back.
    const JxResult res = ParseFields(rpc);
    if (JxFailed(res))
    {
        Reset();
    }
    return res;
}

JxResult CDate::ParseFields(const char*& rpc)
{
    // For "Sat, 13 Nov 2010 23:29:00 GMT" the tokens are Sat, 13, Nov, 2010, 23, 29, 00 and GMT,
    // giving day of week 6 and month 10. Nothing here skips the blanks between date parts, so this
    // relies on the token parser.
    CToken tok(CToken::eCS_SIP_HEADER);
    if (JxFailed(tok.Parse(rpc)))
    {
        return DATE_FAILURE("ParseDay", "Missing day of week parameter", resFE_SIPPARSER_EMPTY_TOKEN);
    }
    if (!FindName(aszDAYS, tok.View(), m_uDayOfWeek))
    {
        return DATE_FAILURE("ParseDay", "Invalid day of week parameter", resFE_INVALID_ARGUMENT);
    }
    if (const JxResult res = CStringHelper::SkipToData(rpc, ','); JxFailed(res))
    {
        return res;
    }

    if (JxFailed(tok.Parse(rpc)))
    {
        return DATE_FAILURE("ParseDate", "Missing day of month parameter", resFE_INVALID_ARGUMENT);
    }
    if (!ReadDigits(tok.View(), 2, m_uDay))
    {
        return DATE_FAILURE("ParseDate", "Invalid day of month parameter", resFE_INVALID_ARGUMENT);
    }
    if (JxFailed(tok.Parse(rpc)))
    {
        return DATE_FAILURE("ParseDate", "Missing month parameter", resFE_SIPPARSER_EMPTY_TOKEN);
    }
    if (!FindName(aszMONTHS, tok.View(), m_uMonth))
    {
        return DATE_FAILURE("ParseDate", "Invalid month parameter", resFE_INVALID_ARGUMENT);
    }
    if (JxFailed(tok.Parse(rpc)) || !ReadDigits(tok.View(), 4, m_uYear))
    {
        return DATE_FAILURE("ParseDate", "Invalid year parameter", resFE_INVALID_ARGUMENT);
    }

    if (JxFailed(tok.Parse(rpc)))
    {
        return DATE_FAILURE("ParseTime", "Missing hour parameter", resFE_SIPPARSER_EMPTY_TOKEN);
    }
    // A missing colon is reported as an invalid hour, and further down as an invalid minute.
    if (!ReadDigits(tok.View(), 2, m_uHour) || JxFailed(CStringHelper::SkipToData(rpc, ':')))
    {
        return DATE_FAILURE("ParseTime", "Invalid hour parameter", resFE_INVALID_ARGUMENT);
    }
    if (JxFailed(tok.Parse(rpc)))
    {
        return DATE_FAILURE("ParseTime", "Missing minute parameter", resFE_SIPPARSER_EMPTY_TOKEN);
    }
    if (!ReadDigits(tok.View(), 2, m_uMinute) || JxFailed(CStringHelper::SkipToData(rpc, ':')))
    {
        return DATE_FAILURE("ParseTime", "Invalid minute parameter", resFE_INVALID_ARGUMENT);
    }
    if (JxFailed(tok.Parse(rpc)))
    {
        return DATE_FAILURE("ParseTime", "Missing second parameter", resFE_SIPPARSER_EMPTY_TOKEN);
    }
    if (!ReadDigits(tok.View(), 2, m_uSecond))
    {
        return DATE_FAILURE("ParseTime", "Invalid second parameter", resFE_INVALID_ARGUMENT);
    }

    // This result is kept, because on success it is what the caller gets for the whole date.
    const JxResult res = tok.Parse(rpc);
    if (JxFailed(res))
    {
        return res;
    }
    return tok.View() == "GMT" ? res : DATE_FAILURE("Parse", "Missing 'GMT' parameter", resFE_INVALID_ARGUMENT);
}

void CDate::Serialize(CBlob& rblob) const
{
    // The fields are public, so they may hold an index beyond the tables.
    if (m_uDayOfWeek >= std::size(aszDAYS) || m_uMonth >= std::size(aszMONTHS))
    {
        JxTrace2(nullptr, g_stSipStackSipParserCDate, "CDate(%p)::Serialize-Invalid week day or month parameter",
                 static_cast<const void*>(this));
        return;
    }
    // Even the largest field values fit: "Sat, 255 Nov 65535 255:255:255 GMT" has 34 characters.
    char szDate[48];
    // The data of these views can serve as %s only because they come from literals, which end with
    // a NUL.
    const size_t uLength =
        JxSnprintf(szDate, sizeof(szDate), "%s, %02u %s %04u %02u:%02u:%02u GMT", aszDAYS[m_uDayOfWeek].data(), m_uDay,
                   aszMONTHS[m_uMonth].data(), m_uYear, m_uHour, m_uMinute, m_uSecond);
    rblob.Append(std::string_view(szDate, uLength));
}

#undef DATE_FAILURE

} // namespace JxTech
