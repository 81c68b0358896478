/*
 * Builds one line of text from a template and the data of a call. TakePiece() cuts the template
 * from left to right, the table leads from a macro to a member of the call, and the ToText() for
 * that member's type writes the value. Values go straight to the result, so one that looks like a
 * macro stays plain text. Both public functions cut the template the same way and so agree on what
 * a macro is.
 */
#include "cp_Cdr/CallRecord.h"

#include <algorithm>
#include <ctime>
#include <variant>

namespace JxTech
{

namespace
{

using SCall = ICallManagementEvents::SCallReleaseInfo;
using SMoment = ICallManagementEvents::SMoment;

// Keeps one long value from pushing out the others: seven of full length, 896 characters, still
// fit into a record.
constexpr size_t uLONGEST_VALUE = 128;
constexpr size_t uLONGEST_RECORD = 900; // Syslog drops a line above 1024.
constexpr std::string_view strDSP_MACRO = "%delay%";

struct SMacro
{
    std::string_view m_name;
    // The type of the member selects the ToText() overload, so a further type needs one of its
    // own.
    std::variant<CString SCall::*, uint32_t SCall::*, SMoment SCall::*> m_pField;
};
// Names must be lower-case letters between percent signs; TakePiece() would not take anything else
// as one word.
constexpr SMacro ms_astMACROS[] = {
    {"%callid%", &SCall::m_strSipCallId},
    {"%from%", &SCall::m_strOriginatingInterface},
    {"%to%", &SCall::m_strDestinationInterface},
    {"%channel%", &SCall::m_uChannel},
    {"%calling%", &SCall::m_strCallingNumber},
    {"%called%", &SCall::m_strCalledNumber},
    {"%firstcalling%", &SCall::m_strInitialCallingNumber},
    {"%firstcalled%", &SCall::m_strInitialCalledNumber},
    {"%siplocal%", &SCall::m_strSipLocalAddress},
    {"%sipremote%", &SCall::m_strSipRemoteAddress},
    {"%sipport%", &SCall::m_uSipRemotePort},
    {"%mra%", &SCall::m_strMediaRemoteAddress},
    {"%mediasourceport%", &SCall::m_uMediaRemoteSourcePort},
    {"%mediaport%", &SCall::m_uMediaRemotePort},
    {"%codec%", &SCall::m_strCodec},
    {"%ptime%", &SCall::m_uPacketTimeMs},
    {"%setup%", &SCall::m_stSetup},
    {"%progress%", &SCall::m_stProgress},
    {"%connect%", &SCall::m_stConnect},
    {"%disconnect%", &SCall::m_stDisconnect},
    {"%zone%", &SCall::m_strTimeZone},
    {"%cause%", &SCall::m_uDisconnectReason},
    {"%sipcause%", &SCall::m_uSipDisconnectReason},
    {"%received%", &SCall::m_uRtpPacketsReceived},
    {"%sent%", &SCall::m_uRtpPacketsTransmitted},
    {"%lost%", &SCall::m_uRtpPacketsLost},
    {strDSP_MACRO, &SCall::m_uMeanReceptionDelay},
    {"%jitter%", &SCall::m_uAverageJitter},
};

// An empty value becomes "-", so the fields after it keep their places. Blanks and control
// characters become "_": "a b" gives "a_b". The comparison is unsigned, which lets bytes from 0x80
// up through.
std::string ToText(const CString& rstrValue)
{
    std::string strText(rstrValue.IsEmpty() ? "-" : rstrValue.View().substr(0, uLONGEST_VALUE));
    std::ranges::replace_if(
        strText, [](unsigned char c) { return c <= ' ' || c == 0x7F; }, '_');
    return strText;
}

std::string ToText(uint32_t uValue)
{
    return std::to_string(static_cast<int32_t>(uValue)); // More packets than expected are a negative loss.
}

std::string ToText(const SMoment& rstMoment)
{
    constexpr time_t nJULIAN_DAY_OF_1970 = 2440588;
    constexpr time_t nDAY_S = 86400;
    // The date is a Julian day number. For 2461401 and 46818250 ms: 20813 days * 86400 + 46818 =
    // 1798290018, which is 2026-12-26 13:00:18 UTC.
    const time_t nSeconds = (rstMoment.m_uDate - nJULIAN_DAY_OF_1970) * nDAY_S + rstMoment.m_uTimeMs / 1000;
    tm stTime;
    char szText[64];
    // Date zero stands for a moment that never came, such as the connect time of an unanswered
    // call.
    if (rstMoment.m_uDate == 0 || gmtime_r(&nSeconds, &stTime) == nullptr)
    {
        return "-";
    }
    const size_t uSize = strftime(szText, sizeof szText, "%FT%T", &stTime);
    // Written over the terminator that strftime() left out of its count; 250 ms gives ".250Z".
    snprintf(szText + uSize, sizeof szText - uSize, ".%03uZ", rstMoment.m_uTimeMs % 1000);
    return szText;
}

// Takes a word between percent signs off the template, or else one character.
std::string_view TakePiece(std::string_view& rFormat)
{
    // The template must not be empty. The search starts behind the first character, so "%%" counts
    // as a word with no letters. At least one character is taken each time, which ends the
    // callers' loops.
    const size_t uEnd = rFormat.find_first_not_of("abcdefghijklmnopqrstuvwxyz", 1);
    const bool bWord = rFormat.front() == '%' && uEnd != rFormat.npos && rFormat[uEnd] == '%';
    const std::string_view piece = rFormat.substr(0, bWord ? uEnd + 1 : 1);
    rFormat.remove_prefix(piece.size());
    return piece;
}

} // namespace

std::string FormatCallRecord(std::string_view format, const SCall& rstCall)
{
    std::string strRecord;
    while (!format.empty())
    {
        const std::string_view piece = TakePiece(format);
        const SMacro* const pstMacro = std::ranges::find(ms_astMACROS, piece, &SMacro::m_name);
        if (pstMacro != std::end(ms_astMACROS))
        {
            strRecord += std::visit([&](auto pField) { return ToText(rstCall.*pField); }, pstMacro->m_pField);
        }
        else
        {
            // An unknown word such as "%what%" is copied whole, so its closing percent sign cannot
            // open another macro.
            strRecord += piece == "%%" ? "%" : piece;
        }
    }
    return strRecord.substr(0, uLONGEST_RECORD);
}

bool NeedsDspStatistics(std::string_view format)
{
    while (!format.empty())
    {
        if (TakePiece(format) == strDSP_MACRO)
        {
            return true;
        }
    }
    return false;
}

} // namespace JxTech
