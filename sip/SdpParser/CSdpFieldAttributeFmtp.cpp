/*
 * Reads and writes the "a=fmtp:" line for plain parameters, telephone events and redundancy
 * formats. Parse splits off the media format and leaves the rest to the virtual ParseParameters;
 * Serialize asks the virtual GetParameters for the text. The two special forms keep a set of
 * events or a list of formats and build their text anew from it. Parse clears the valid flag, and
 * Validate has to set it before Serialize.
 */
#include "SdpParser/CSdpFieldAttributeFmtp.h"

#include "SdpParser/SdpFields.h"

namespace JxTech
{

namespace
{

// Takes a run of these characters off the text.
std::string_view TakeRun(std::string_view& rText, std::string_view characters)
{
    // Without another character the position is npos, and the whole text is taken.
    const std::string_view run = rText.substr(0, rText.find_first_not_of(characters));
    rText.remove_prefix(run.size());
    return run;
}

constexpr std::string_view BLANKS = " \t";

} // namespace

JxResult CSdpFieldAttributeFmtp::Parse(CSdpLine line)
{
    m_bIsValid = false;
    m_strMediaFormat.Assign(line.GetToken());
    if (m_strMediaFormat.IsEmpty())
    {
        return resFE_INVALID_ARGUMENT;
    }
    if (line.IsAtEnd())
    {
        // A format alone is passed on as an empty text: telephone events take it as 0 to 15,
        // redundancy refuses it.
        return ParseParameters({});
    }
    line.GetMembers(BLANKS);
    const std::string_view parameters = line.GetText();
    return parameters.empty() ? resFE_INVALID_ARGUMENT : ParseParameters(parameters);
}

JxResult CSdpFieldAttributeFmtp::ParseParameters(std::string_view parameters)
{
    return m_strParameters.Assign(parameters);
}

void CSdpFieldAttributeFmtp::Serialize(CBlob& rblob) const
{
    JX_ASSERT(m_bIsValid);
    const CString strParameters = GetParameters();
    if (!strParameters.IsEmpty())
    {
        Write(rblob, "a=fmtp:", m_strMediaFormat, " ", strParameters, "\r\n");
    }
}

unsigned CSdpFieldAttributeFmtp::GetMediaFormat() const
{
    unsigned uFormat = uINVALID_MEDIA_FORMAT;
    CSdpFieldMediaAnnouncement::ParseMediaFormat(m_strMediaFormat, uFormat);
    return uFormat;
}

// Joins neighbouring events into ranges: 0 to 15 and 32 give "0-15,32".
CString CSdpFmtpTelEvent::GetParameters() const
{
    CString strEvents;
    for (unsigned uFirst = 0; uFirst < m_events.size(); ++uFirst)
    {
        if (!m_events[uFirst])
        {
            continue;
        }
        unsigned uLast = uFirst;
        while (uLast + 1 < m_events.size() && m_events[uLast + 1])
        {
            ++uLast;
        }
        strEvents.Format(strEvents.GetSize(), strEvents.IsEmpty() ? "%u" : ",%u", uFirst);
        if (uLast != uFirst)
        {
            strEvents.Format(strEvents.GetSize(), "-%u", uLast);
        }
        // The loop goes on behind the range; its last event is already written.
        uFirst = uLast;
    }
    return strEvents;
}

JxResult CSdpFmtpTelEvent::ParseParameters(std::string_view parameters)
{
    m_events.reset();
    if (parameters.empty())
    {
        SetTelEventSupport(eTEL_EVENT_DTMF, true);
        return resS_OK;
    }
    // Collected apart, so that a text refused halfway leaves no events at all.
    std::bitset<256> events;
    while (!parameters.empty())
    {
        int nFirst = 0;
        if (!TakeNumber(parameters, nFirst))
        {
            return resFE_INVALID_ARGUMENT;
        }
        int nLast = nFirst;
        TakeRun(parameters, BLANKS);
        if (parameters.starts_with('-'))
        {
            parameters.remove_prefix(1);
            TakeRun(parameters, BLANKS);
            nLast = 0; // Also when no number follows.
            TakeNumber(parameters, nLast);
        }
        TakeRun(parameters, " \t,");
        // Refuses "5-3" and numbers above 255; "5-" fails too, since its end counts as 0.
        if (nFirst > nLast || nLast >= static_cast<int>(events.size()))
        {
            return resFE_INVALID_ARGUMENT;
        }
        for (int n = nFirst; n <= nLast; ++n)
        {
            events.set(static_cast<size_t>(n));
        }
    }
    m_events = events;
    return resS_OK;
}

void CSdpFmtpTelEvent::SetTelEventSupport(ETelEventGroup eGroup, bool bSupport)
{
    struct SRange
    {
        ETelEventGroup m_eGroup;
        unsigned m_uFirst;
        unsigned m_uLast;
    };
    constexpr SRange astRANGES[] = {{eTEL_EVENT_DTMF, 0, 15},
                                    {eTEL_EVENT_FLASH, 16, 16},
                                    {eTEL_EVENT_FAX_MODEM, 32, 36},
                                    {eTEL_EVENT_FAX_MODEM, 49, 49}};

    // Goes through the whole table, because a group can have several ranges: fax and modem have 32
    // to 36 and 49.
    for (const SRange& rstRange : astRANGES)
    {
        for (unsigned u = rstRange.m_uFirst; rstRange.m_eGroup == eGroup && u <= rstRange.m_uLast; ++u)
        {
            m_events.set(u, bSupport);
        }
    }
}

CString CSdpFmtpRedundancy::GetParameters() const
{
    CString strFormats;
    for (const CString& rstrFormat : m_vecstrFormats)
    {
        strFormats += strFormats.IsEmpty() ? "" : "/";
        strFormats += rstrFormat;
    }
    return strFormats;
}

JxResult CSdpFmtpRedundancy::ParseParameters(std::string_view parameters)
{
    m_vecstrFormats.clear();
    std::vector<CString> vecstrFormats;
    // Each pass takes one format and the separator behind it. "0/5" gives two formats; "0 5" fails
    // for lack of a "/", and "0/" because the separator asks for another pass, which finds no
    // format.
    do
    {
        const std::string_view format = parameters.substr(0, parameters.find_first_of("/ \t"));
        parameters.remove_prefix(format.size());
        TakeRun(parameters, BLANKS);
        if (format.empty() || !(parameters.empty() || parameters.starts_with('/')))
        {
            return resFE_INVALID_ARGUMENT;
        }
        vecstrFormats.emplace_back(format);
    }
    while (!TakeRun(parameters, "/ \t").empty());
    m_vecstrFormats = std::move(vecstrFormats);
    return resS_OK;
}

} // namespace JxTech
