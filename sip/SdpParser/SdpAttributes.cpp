/*
 * Reads and writes the SDP attributes that have several parts or no class of their own. Parse()
 * clears the object, takes the text apart token by token and reports resFE_INVALID_ARGUMENT for
 * what does not fit. Serialize() writes the parts back as an "a=" line. Except for the group it
 * asserts the flag that Validate() sets, so Validate() comes between filling an object and writing
 * it; the precondition already calls it within Parse().
 */
#include "SdpParser/SdpAttributes.h"

namespace JxTech
{

namespace
{

// "G.729", "G729A" and "G.729A" all mean G729; a name that stays unknown is left as it came.
CString GetKnownEncodingName(std::string_view name)
{
    const auto IsKnown = [](std::string_view text) {
        return CSdpParser::GetRtpCompressionAlgorithmIdFromStr(text) != CSdpParser::eUNKNOWN_RTP_COMPRESSION_ALGORITHM;
    };

    CString strName(name);
    // A name that is known as it stands is not touched, so the repairs below cannot spoil it.
    if (IsKnown(name))
    {
        return strName;
    }
    // Only the first dot goes. "G.729A" becomes "G729A" here and "G729" in the next step.
    if (const size_t uDot = name.find('.'); uDot != std::string_view::npos)
    {
        strName.Erase(static_cast<unsigned>(uDot), 1);
    }
    if (IsEqualNoCase(strName, "G729A"))
    {
        strName.Erase(strName.GetSize() - 1, 1);
    }
    // A repair that led to no known name is dropped, so the spelling that came in is also the one
    // written back.
    return IsKnown(strName) ? strName : CString(name);
}

} // namespace

JxResult CSdpFieldAttributeRtpmap::Parse(CSdpLine line)
{
    Reset();
    const bool bPayloadType = ParseNumber(line.GetToken(), m_nPayloadType);
    const std::string_view name = line.GetSubToken('/');
    if (!bPayloadType || name.empty())
    {
        return resFE_INVALID_ARGUMENT;
    }
    m_strEncodingName = GetKnownEncodingName(name);
    // A line without a rate, such as "0 PCMU", keeps this value and is written back with "/8000".
    m_nClockRate = 8000;
    // Both numbers are optional and each is led by a slash: "96 opus/48000/2" gives 48000 and 2,
    // while "96 opus/48000" leaves the second at the -1 from Reset(). A slash has to be followed
    // by a number.
    for (int* pnValue : {&m_nClockRate, &m_nEncodingParameters})
    {
        if (line.SkipRun('/') && !ParseNumber(line.GetSubToken('/'), *pnValue))
        {
            return resFE_INVALID_ARGUMENT;
        }
    }
    return line.IsAtEnd() ? resS_OK : resFE_INVALID_ARGUMENT;
}

void CSdpFieldAttributeRtpmap::Serialize(CBlob& rblob) const
{
    JX_ASSERT(m_bIsValid);
    Write(rblob, "a=rtpmap:", m_nPayloadType, " ", m_strEncodingName, "/", m_nClockRate);
    if (m_nEncodingParameters != -1)
    {
        Write(rblob, "/", m_nEncodingParameters);
    }
    Write(rblob, "\r\n");
}

JxResult CSdpFieldAttributeRtcp::Parse(CSdpLine line)
{
    Reset();
    if (!ParseNumber(line.GetToken(), m_nPort) || m_nPort == 0)
    {
        return resFE_INVALID_ARGUMENT;
    }
    // The port alone is a whole attribute. Once something follows it, all three parts of the
    // address are required.
    if (line.IsAtEnd())
    {
        return resS_OK;
    }
    // Both types must be known ones, which is stricter than the origin and connection lines, where
    // a non-empty word will do.
    const bool bTypes =
        ParseTypes(line) && GetNetworkType() != eUNKNOWN_NETWORK_TYPE && GetAddressType() != eUNKNOWN_ADDRESS_TYPE;
    m_strAddress.Assign(line.GetToken());
    return bTypes && !m_strAddress.IsEmpty() && line.IsAtEnd() ? resS_OK : resFE_INVALID_ARGUMENT;
}

bool CSdpFieldAttributeRtcp::Validate()
{
    const bool bNoAddress = m_strNetworkType.IsEmpty() && m_strAddressType.IsEmpty() && m_strAddress.IsEmpty();
    // The address is given wholly or not at all: port 5005 with only "IN" set is neither and
    // fails. Without a port (-1) an address has nothing to belong to, so it must be empty.
    return m_bIsValid = m_nPort == -1 ? bNoAddress : m_nPort > 0 && (bNoAddress || IsAddressComplete());
}

void CSdpFieldAttributeRtcp::Serialize(CBlob& rblob) const
{
    JX_ASSERT(m_bIsValid);
    // An absent attribute is valid and writes no line, so the caller need not ask first.
    if (m_nPort == -1)
    {
        return;
    }
    Write(rblob, "a=rtcp:", m_nPort);
    if (IsAddressComplete())
    {
        Write(rblob, " ", m_strNetworkType, " ", m_strAddressType, " ", m_strAddress);
    }
    Write(rblob, "\r\n");
}

JxResult CSdpFieldAttributeGroup::Parse(CSdpLine line)
{
    Reset();
    m_strSemantics.Assign(line.GetToken());
    if (!IsToken(m_strSemantics))
    {
        return resFE_INVALID_ARGUMENT;
    }
    // The loop may run zero times: a group that names no media description is accepted.
    while (!line.IsAtEnd())
    {
        const std::string_view mid = line.GetToken();
        if (!IsToken(mid))
        {
            return resFE_INVALID_ARGUMENT;
        }
        m_vecstrMids.emplace_back(mid);
    }
    return resS_OK;
}

void CSdpFieldAttributeGroup::Serialize(CBlob& rblob) const
{
    Write(rblob, "a=group:", m_strSemantics);
    for (const CString& rstrMid : m_vecstrMids)
    {
        Write(rblob, " ", rstrMid);
    }
    Write(rblob, "\r\n");
}

JxResult CSdpFieldAttributeOther::Parse(const SSdpAttribute& rstAttribute)
{
    Reset();
    m_strName.Assign(rstAttribute.m_name);
    m_strValue.Assign(CSdpLine(rstAttribute.m_value).GetText());
    // "a=name:" with nothing behind the colon is refused, because an empty value stands for the
    // name alone and would be written back without the colon.
    return rstAttribute.m_bHasValue && m_strValue.IsEmpty() ? resFE_INVALID_ARGUMENT : resS_OK;
}

void CSdpFieldAttributeOther::Serialize(CBlob& rblob) const
{
    JX_ASSERT(m_bIsValid);
    Write(rblob, "a=", m_strName, m_strValue.IsEmpty() ? "" : ":", m_strValue, "\r\n");
}

JxResult CSdpFieldAttributePreCond::Parse(CSdpLine line)
{
    Reset();
    m_strPreCondType.Assign(line.GetToken());
    // "a=des" has one word more than the others: "qos mandatory e2e sendrecv" against "qos e2e
    // sendrecv" for "a=curr". Reading a strength there too would shift the words behind it.
    if (m_eField == ePRE_COND_DES)
    {
        m_eStrength = GetPreCondStrengthIdFromStr(line.GetToken());
    }
    m_eStatus = GetPreCondStatusIdFromStr(line.GetToken());
    m_eDirection = GetPreCondDirectionIdFromStr(line.GetToken());
    // The words are judged by Validate(), which also sets the flag, so a parsed precondition can
    // be written at once.
    return Validate() && line.IsAtEnd() ? resS_OK : resFE_INVALID_ARGUMENT;
}

bool CSdpFieldAttributePreCond::Validate()
{
    const bool bStrength = m_eStrength != ePRE_COND_STRENGTH_INVALID;
    // A strength must be there for "a=des" and must be missing for the other two; comparing the
    // two conditions covers both cases.
    return m_bIsValid = IsToken(m_strPreCondType) && bStrength == (m_eField == ePRE_COND_DES) &&
                        m_eStatus != ePRE_COND_STATUS_INVALID && m_eDirection != ePRE_COND_DIRECTION_INVALID;
}

void CSdpFieldAttributePreCond::Serialize(CBlob& rblob) const
{
    JX_ASSERT(m_bIsValid);
    // The enumerators serve as indexes into the tag tables below, so they must have passed
    // Validate(), which refuses the INVALID ones.
    Write(rblob, "a=", ms_apszAttributeTypeMap[m_eField], ":", m_strPreCondType, " ");
    if (m_eField == ePRE_COND_DES)
    {
        Write(rblob, ms_apszPreCondStrengthTagMap[m_eStrength], " ");
    }
    Write(rblob, ms_apszPreCondStatusTagMap[m_eStatus], " ", ms_apszPreCondConditionTagMap[m_eDirection], "\r\n");
}

} // namespace JxTech
