/*
 * Turns the ISDN elements that carry digits or text into octets and back, and traces them. Parse
 * works on the content behind identifier and length, fills the members and answers false for what
 * it refuses; Encode writes the same layout from those members. The number elements share one
 * octet for type and plan, whose top bit tells whether octet 3a follows. Digits and keys are cut
 * in Parse and in their setters, display and user text in Parse and again in Encode, since those
 * members are public.
 */
#include "IsdnIe/TextIes.h"

#include "IsdnBase/IsdnTrace.h"

namespace JxTech
{

// The top bit is not stored but handed back with the octet, for a caller that must know whether
// another one follows. For example 0xa1 gives type 2 and plan 1.
uint8_t CIsdnIeNumber::ReadTypeAndPlan(CByteReader& rContent)
{
    const uint8_t uOctet = rContent.Read();
    m_eTypeOfNumber = static_cast<EIsdnIeTypeOfNumber>(uOctet >> 4 & 0x07);
    m_eNumberingPlan = static_cast<EIsdnIeNumberingPlan>(uOctet & 0x0F);
    return uOctet;
}

bool CIsdnIeCalledPartyNumber::Parse(CByteReader content, const CIsdnInterfaceInfo& rInfo)
{
    if (!HasSize("Called Party Number", content, 1))
    {
        return false;
    }
    ReadTypeAndPlan(content);
    m_strDigits = ReadText(content, uMAX_DIGITS);
    return true;
}

bool CIsdnIeCalledPartyNumber::Encode(CSpanWriter& rContent, const CIsdnInterfaceInfo& rInfo) const
{
    WriteOctet(rContent, uLAST | GetTypeAndPlan());
    WriteText(rContent, m_strDigits);
    return true;
}

void CIsdnIeCalledPartyNumber::Dump(const char* pszPrefix) const
{
    IsdnL3MsgTrace(eTRACE_DEBUG, "%s IE Called Party Number [TON: %s (%d) NPI: %s (%d) '%s']", pszPrefix,
                   ToText(m_eTypeOfNumber), m_eTypeOfNumber, ToText(m_eNumberingPlan), m_eNumberingPlan,
                   m_strDigits.CStr());
}

const char* CIsdnIePresentedNumber::GetName() const
{
    return GetIeId() == eISDN_IE_CONNECTED_NUMBER ? "Connected Number" : "Calling Party Number";
}

bool CIsdnIePresentedNumber::Parse(CByteReader content, const CIsdnInterfaceInfo& rInfo)
{
    bool bAccepted = true;
    // Octet 3a is optional: after 0xa1 the digits follow at once and presentation and screening
    // stay as they are. After 0x21 the next octet is taken, so 0x83 gives presentation 0 and
    // screening 3.
    if ((ReadTypeAndPlan(content) & uLAST) == 0 && content.GetRemaining() > 0)
    {
        const uint8_t uOctet3a = content.Read();
        m_ePresentation = static_cast<EIsdnIePresentation>(uOctet3a >> 5 & 0x03);
        m_eScreening = static_cast<EIsdnIeScreening>(uOctet3a & 0x03);
        // A 3a without its top bit gets the element refused, yet the digits are still read, so the
        // members are filled even when the answer is false.
        bAccepted = IsLast(GetName(), "3a", uOctet3a);
    }
    m_strDigits = ReadText(content, uMAX_DIGITS);
    return bAccepted;
}

bool CIsdnIePresentedNumber::Encode(CSpanWriter& rContent, const CIsdnInterfaceInfo& rInfo) const
{
    // The top bit stays clear because 3a is sent in every case: a received "a1 35" goes out as "21
    // 80 35", with the default presentation and screening.
    WriteOctet(rContent, GetTypeAndPlan());
    WriteOctet(rContent, uLAST | (m_ePresentation & 0x03) << 5 | (m_eScreening & 0x03));
    WriteText(rContent, m_strDigits);
    return true;
}

void CIsdnIePresentedNumber::Dump(const char* pszPrefix) const
{
    IsdnL3MsgTrace(eTRACE_DEBUG, "%s IE %s [TON: %s (%d) NPI: %s (%d) PI: %s (%d) SI: %s (%d) '%s']", pszPrefix,
                   GetName(), ToText(m_eTypeOfNumber), m_eTypeOfNumber, ToText(m_eNumberingPlan), m_eNumberingPlan,
                   ToText(m_ePresentation), m_ePresentation, ToText(m_eScreening), m_eScreening, m_strDigits.CStr());
}

bool CIsdnIeKeypadFacility::Parse(CByteReader content, const CIsdnInterfaceInfo& rInfo)
{
    if (!HasSize("Keypad Facility", content, 1))
    {
        return false;
    }
    m_strKeys = ReadText(content, uMAX_KEYS);
    return true;
}

bool CIsdnIeKeypadFacility::Encode(CSpanWriter& rContent, const CIsdnInterfaceInfo& rInfo) const
{
    WriteText(rContent, m_strKeys);
    return true;
}

void CIsdnIeKeypadFacility::Dump(const char* pszPrefix) const
{
    IsdnL3MsgTrace(eTRACE_DEBUG, "%s IE Keypad Facility [len=%u '%s']", pszPrefix, m_strKeys.GetSize(),
                   m_strKeys.CStr());
}

bool CIsdnIeDisplay::Parse(CByteReader content, const CIsdnInterfaceInfo& rInfo)
{
    if (!HasSize("Displayr", content, 2))
    {
        return false;
    }
    // For the other switch types the first octet already belongs to the text.
    if (rInfo.m_eSwitchType == eSWITCH_DMS100)
    {
        const uint8_t uOctet = content.Read();
        m_uType = uOctet & 0x0F;
        m_uFlags = uOctet >> 4 & 0x07;
    }
    m_strText = ReadText(content, uMAX_TEXT);
    return true;
}

bool CIsdnIeDisplay::Encode(CSpanWriter& rContent, const CIsdnInterfaceInfo& rInfo) const
{
    // This octet is fixed, and m_uType and m_uFlags do not enter it: a received 0x92 (type 2,
    // flags 1) goes out as 0xB1.
    constexpr uint8_t uCALLING_NAME_INCLUDED = 0xB1;
    if (rInfo.m_eSwitchType == eSWITCH_DMS100)
    {
        rContent.Write(uCALLING_NAME_INCLUDED);
    }
    WriteText(rContent, m_strText.View().substr(0, uMAX_TEXT));
    return true;
}

void CIsdnIeDisplay::Dump(const char* pszPrefix) const
{
    IsdnL3MsgTrace(eTRACE_DEBUG, "%s IE Display [Info: '%s'].", pszPrefix, m_strText.CStr());
}

bool CIsdnIeUserUser::Parse(CByteReader content, const CIsdnInterfaceInfo& rInfo)
{
    if (!HasSize("User User", content, 2))
    {
        return false;
    }
    m_eProtocol = EIsdnIeUuProtocolDiscriminator{content.Read()};
    m_strInfo = ReadText(content, uMAX_INFO);
    return true;
}

bool CIsdnIeUserUser::Encode(CSpanWriter& rContent, const CIsdnInterfaceInfo& rInfo) const
{
    WriteOctet(rContent, m_eProtocol);
    WriteText(rContent, m_strInfo.View().substr(0, uMAX_INFO));
    return true;
}

void CIsdnIeUserUser::Dump(const char* pszPrefix) const
{
    IsdnL3MsgTrace(eTRACE_DEBUG, "%s IE User User [Discriminator: %s (%d) Info: '%s'].", pszPrefix, ToText(m_eProtocol),
                   m_eProtocol, m_strInfo.CStr());
}

} // namespace JxTech
