#include "CallRouter/CTranslationTable.h"

#include "Basic/JxAssert.h"

namespace JxTech
{

void CTranslationRule::PrintSource(const CString& rstrPrefix) const
{
    std::printf("%s- BuiltFrom = %s\n", rstrPrefix.CStr(), CCallProperties::ConvertTypeToStr(m_uBuiltFrom));
    std::printf("%s- Fix value = %s\n ", rstrPrefix.CStr(), m_strFixValue.CStr());
}

void CSipHeadersTranslationRule::HandleCall(CCall& rCall) const
{
    VornDiagnosticTrace(ePACKAGE_CALL_SIG_PROPS_TABLE, eTRACE_DEBUG, "Match SIP headers translation %s.",
                        m_strName.CStr());
    SetSideProperty(rCall, eDIRECTION_CALLED, m_uSipHeader, GetValue(rCall));
}

CString CSipHeadersTranslationRule::GetValue(const CCall& rCall) const
{
    const CCallProperties& rCalling = rCall.GetSrcCallPeer()->GetProperties();
    switch (m_uBuiltFrom)
    {
    case uCP_FIX:
        return m_strFixValue;
    case uCP_E164:
    case uCP_HOST:
        return rCall.GetDstCallPeer()->GetProperties().GetStr(m_uBuiltFrom);
    case uCP_NAME:
    case uCP_B_CHANNEL:
        return rCalling.GetStr(m_uBuiltFrom);
    case uCP_ORIG_CALLING_E164: // As the mappings have left it.
        return rCalling.GetStr(uCP_E164);
    case uCP_DOMAIN:
        return CCallProperties::szMACRO_DOMAIN;
    case uCP_LOCAL_IP:
        return CCallProperties::szMACRO_LOCAL_IP;
    case uCP_HOSTNAME:
        return CCallProperties::szMACRO_HOSTNAME;
    case uCP_SIP_ENDPOINT_USERNAME:
        return CCallProperties::szMACRO_SIP_EP_USERNAME;
    default:
        JX_ASSERT(false);
        return {};
    }
}

void CSipHeadersTranslationRule::Print(const CString& rstrPrefix) const
{
    std::printf("%s- Name = %s\n", rstrPrefix.CStr(), m_strName.CStr());
    std::printf("%s- Sip Header = %s\n", rstrPrefix.CStr(), CCallProperties::ConvertTypeToStr(m_uSipHeader));
    PrintSource(rstrPrefix);
}

void CCallPropertiesTranslationRule::HandleCall(CCall& rCall) const
{
    VornDiagnosticTrace(ePACKAGE_CALL_SIG_PROPS_TABLE, eTRACE_DEBUG, "Match call properties translation %s.",
                        m_strName.CStr());
    const unsigned uSide = m_stWritten.m_uDirection == eDIRECTION_CALLED ? eDIRECTION_CALLED : eDIRECTION_CALLING;
    SetSideProperty(rCall, uSide, m_stWritten.m_uType, GetValue(rCall));
}

CString CCallPropertiesTranslationRule::GetValue(const CCall& rCall) const
{
    static constexpr unsigned auSOURCES[] = {
        uCP_DOMAIN,           uCP_LOCAL_IP,    uCP_SIP_FROM,    uCP_SIP_FROM_NAME, uCP_SIP_FROM_USER,
        uCP_SIP_ID,           uCP_SIP_ID_USER, uCP_SIP_ID_TEL,  uCP_SIP_ID_NAME,   uCP_SIP_REQUEST,
        uCP_SIP_REQUEST_USER, uCP_SIP_TO,      uCP_SIP_TO_NAME, uCP_SIP_TO_USER};
    if (m_uBuiltFrom == uCP_FIX)
    {
        return m_strFixValue;
    }
    return JX_ASSERT(std::ranges::count(auSOURCES, m_uBuiltFrom) != 0)
               ? rCall.GetSrcCallPeer()->GetProperties().GetStr(m_uBuiltFrom)
               : CString();
}

void CCallPropertiesTranslationRule::Print(const CString& rstrPrefix) const
{
    std::printf("%s- Name = %s\n", rstrPrefix.CStr(), m_strName.CStr());
    std::printf("%s- Property = %s\n", rstrPrefix.CStr(), CCallProperties::ConvertTypeToStr(m_stWritten.m_uType));
    std::printf("%s- PropertyDirection = %s\n", rstrPrefix.CStr(),
                CCallProperties::ConvertDirectionToStr(m_stWritten.m_uDirection));
    PrintSource(rstrPrefix);
}

} // namespace JxTech
