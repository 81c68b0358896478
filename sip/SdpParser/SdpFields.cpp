/*
 * Reads and writes the version, origin, connection, time and media lines of an SDP description.
 * Parse() resets the object, fills it with tokens from left to right and fails when a part is
 * missing, malformed or left over; what was read up to then stays in the fields. The time field
 * differs from the others in that it moves the caller's cursor over several lines. Parse() leaves
 * the validity flag to Validate(), which has to run before Serialize(), where the flag is
 * asserted.
 */
#include "SdpParser/SdpFields.h"

namespace JxTech
{

void CSdpAddressHolder::SetNetworkType(ENetworkType eNetworkType)
{
    // The check guards the table index; the unknown type is allowed as well. A value beyond it
    // leaves the text as it was.
    if (JX_ASSERT(eNetworkType <= eUNKNOWN_NETWORK_TYPE))
    {
        m_strNetworkType = ms_apszNetworkTypeMap[eNetworkType];
    }
}

void CSdpAddressHolder::SetAddressType(EAddressType eAddressType)
{
    if (JX_ASSERT(eAddressType <= eUNKNOWN_ADDRESS_TYPE))
    {
        m_strAddressType = ms_apszAddressTypeMap[eAddressType];
    }
}

bool CSdpAddressHolder::ParseTypes(CSdpLine& rLine)
{
    m_strNetworkType.Assign(rLine.GetToken());
    m_strAddressType.Assign(rLine.GetToken());
    // Any two non-empty words will do. Whether the types are known is for the caller to ask.
    return !m_strNetworkType.IsEmpty() && !m_strAddressType.IsEmpty();
}

JxResult CSdpFieldProtocolVersion::Parse(CSdpLine line)
{
    Reset();
    // SDP has only version 0, so any other number is refused.
    return ParseNumber(line.GetToken(), m_nVersion) && m_nVersion == 0 && line.IsAtEnd() ? resS_OK
                                                                                         : resFE_INVALID_ARGUMENT;
}

void CSdpFieldProtocolVersion::Serialize(CBlob& rblob) const
{
    JX_ASSERT(m_bIsValid);
    Write(rblob, "v=", m_nVersion, "\r\n");
}

JxResult CSdpFieldOrigin::Parse(CSdpLine line)
{
    Reset();
    m_strUserName.Assign(line.GetToken());
    m_strSessionId.Assign(line.GetToken());
    m_strSessionVersion.Assign(line.GetToken());
    // The tokens are all taken first and judged afterwards. If one is missing, the later ones move
    // up and the address ends empty, so "- 1 1 IN IP4" fails.
    const bool bTypes = ParseTypes(line);
    m_strAddress.Assign(line.GetToken());
    // Session id and version are checked for digits but not converted, so a number too long for an
    // integer is kept unchanged.
    const bool bComplete =
        bTypes && !m_strAddress.IsEmpty() && IsNumeric(m_strSessionId) && IsNumeric(m_strSessionVersion);
    return bComplete && line.IsAtEnd() ? resS_OK : resFE_INVALID_ARGUMENT;
}

bool CSdpFieldOrigin::Validate()
{
    // Here each part just has to be there; digits are a demand of Parse() only.
    return m_bIsValid = IsAddressComplete() && !m_strUserName.IsEmpty() && !m_strSessionId.IsEmpty() &&
                        !m_strSessionVersion.IsEmpty();
}

void CSdpFieldOrigin::Serialize(CBlob& rblob) const
{
    JX_ASSERT(m_bIsValid);
    Write(rblob, "o=", m_strUserName, " ", m_strSessionId, " ", m_strSessionVersion, " ", m_strNetworkType, " ",
          m_strAddressType, " ", m_strAddress, "\r\n");
}

JxResult CSdpFieldConnectionData::Parse(CSdpLine line)
{
    Reset();
    if (!ParseTypes(line))
    {
        return resFE_INVALID_ARGUMENT;
    }
    m_strAddress.Assign(line.GetSubToken('/'));
    // Behind the address, "/127/3" gives a TTL of 127 and 3 addresses, while "/127" leaves the
    // count at 1.
    for (int16_t* pnValue : {&m_nTtl, &m_nNbAddresses})
    {
        if (line.SkipRun('/'))
        {
            int nValue = 0;
            if (!ParseNumber(line.GetSubToken('/'), nValue))
            {
                return resFE_INVALID_ARGUMENT;
            }
            *pnValue = static_cast<int16_t>(nValue);
        }
    }
    return !m_strAddress.IsEmpty() && line.IsAtEnd() ? resS_OK : resFE_INVALID_ARGUMENT;
}

bool CSdpFieldConnectionData::Validate()
{
    // -1 stands for no TTL, and 255 is the most that the one byte in an IP header can hold.
    return m_bIsValid = IsAddressComplete() && m_nTtl >= -1 && m_nTtl <= 255;
}

void CSdpFieldConnectionData::Serialize(CBlob& rblob) const
{
    JX_ASSERT(m_bIsValid);
    Write(rblob, "c=", m_strNetworkType, " ", m_strAddressType, " ", m_strAddress);
    // The count is written only behind a TTL, since Parse() takes the first number after the
    // address for the TTL.
    if (m_nTtl != -1)
    {
        Write(rblob, "/", m_nTtl);
        if (m_nNbAddresses != 1)
        {
            Write(rblob, "/", m_nNbAddresses);
        }
    }
    Write(rblob, "\r\n");
}

JxResult CSdpFieldTime::Parse(const char*& rpc)
{
    Reset();
    // This moves the caller's cursor, so it is past the "t=" line even when that line proves bad.
    CSdpLine line = CSdpLine::Take(rpc);
    m_strStart.Assign(line.GetToken());
    m_strStop.Assign(line.GetToken());
    if (!IsNumeric(m_strStart) || !IsNumeric(m_strStop) || !line.IsAtEnd())
    {
        return resFE_INVALID_ARGUMENT;
    }
    // Repeats are kept as raw text. An empty one ends the parsing with resFE_NOT_IMPLEMENTED,
    // unlike a bad "t=", which gives resFE_INVALID_ARGUMENT.
    while (CSdpLine::PeekType(rpc) == eREPEAT)
    {
        const std::string_view text = CSdpLine::Take(rpc).GetText();
        if (text.empty())
        {
            return resFE_NOT_IMPLEMENTED;
        }
        m_vecstrRepeats.emplace_back(text);
    }
    // One "z=" is taken at most, and only behind the repeats; Serialize() keeps the same order.
    if (CSdpLine::PeekType(rpc) == eTIME_ZONES)
    {
        m_strTimeZones.Assign(CSdpLine::Take(rpc).GetText());
        return m_strTimeZones.IsEmpty() ? resFE_NOT_IMPLEMENTED : resS_OK;
    }
    return resS_OK;
}

void CSdpFieldTime::Serialize(CBlob& rblob) const
{
    JX_ASSERT(m_bIsValid);
    Write(rblob, "t=", m_strStart, " ", m_strStop, "\r\n");
    for (const CString& rstrRepeat : m_vecstrRepeats)
    {
        Write(rblob, "r=", rstrRepeat, "\r\n");
    }
    if (!m_strTimeZones.IsEmpty())
    {
        Write(rblob, "z=", m_strTimeZones, "\r\n");
    }
}

bool CSdpFieldMediaAnnouncement::ParseMediaFormat(std::string_view format, unsigned& ruFormat)
{
    int nFormat = 0;
    // INT32_MAX is not accepted as a payload number. As with a format that is a name, ruFormat is
    // then left alone.
    const bool bNumber = ParseNumber(format, nFormat) && nFormat != INT32_MAX;
    if (bNumber)
    {
        ruFormat = static_cast<unsigned>(nFormat);
    }
    return bNumber;
}

JxResult CSdpFieldMediaAnnouncement::Parse(CSdpLine line)
{
    Reset();
    m_strMediaType.Assign(line.GetToken());
    if (m_strMediaType.IsEmpty() || !ParseNumber(line.GetSubToken('/'), m_nPort))
    {
        return resFE_INVALID_ARGUMENT;
    }
    // "5004/2" is port 5004 with 2 ports; without the slash the count stays 1.
    if (line.SkipRun('/'))
    {
        int nNbPorts = 0;
        if (!ParseNumber(line.GetSubToken('/'), nNbPorts))
        {
            return resFE_INVALID_ARGUMENT;
        }
        m_nNbPorts = static_cast<int16_t>(nNbPorts);
    }
    // The port part has to end at a space, otherwise the rest of a malformed one would be read as
    // the transport.
    if (line.Peek() != ' ')
    {
        return resFE_INVALID_ARGUMENT;
    }
    m_strTransport.Assign(line.GetToken());

    const ETransportProto eTransport = GetTransport();
    // The port is held to 16 bits only for the transports listed here; with another one a larger
    // number passes.
    const bool bUdpPort =
        eTransport == eRTP_AVP || eTransport == eRTP_SAVP || eTransport == eUDP || eTransport == eUDPTL;
    if (m_strTransport.IsEmpty() || (bUdpPort && m_nPort > UINT16_MAX))
    {
        return resFE_INVALID_ARGUMENT;
    }
    // A line without formats is accepted, but an empty token in front of the end is an error and
    // not an empty format.
    while (!line.IsAtEnd())
    {
        const std::string_view format = line.GetToken();
        if (format.empty())
        {
            return resFE_INVALID_ARGUMENT;
        }
        m_vecstrFormats.emplace_back(format);
    }
    return resS_OK;
}

void CSdpFieldMediaAnnouncement::Serialize(CBlob& rblob) const
{
    JX_ASSERT(m_bIsValid);
    Write(rblob, "m=", m_strMediaType, " ", m_nPort);
    if (m_nNbPorts != 1)
    {
        Write(rblob, "/", m_nNbPorts);
    }
    Write(rblob, " ", m_strTransport);
    for (const CString& rstrFormat : m_vecstrFormats)
    {
        Write(rblob, " ", rstrFormat);
    }
    Write(rblob, "\r\n");
}

} // namespace JxTech
