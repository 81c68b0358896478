#include "SdpParser/CSdpLevel.h"

#include "SdpParser/CSdpFieldAttributeKeyMgmtMikey.h"

namespace JxTech
{

void CSdpLevel::SetDirection(EAttributeType eDirection)
{
    if (JX_ASSERT(eDirection == eUNKNOWN_ATTRIBUTE_TYPE || IsDirection(eDirection)))
    {
        m_eDirection = eDirection;
        m_bSendDirection = m_bSendDirection || eDirection != eUNKNOWN_ATTRIBUTE_TYPE;
    }
}

JxResult CSdpLevel::ParseKeyMgmt(CSdpLine line)
{
    CSdpFieldAttributeKeyMgmt keyMgmt;
    const JxResult res = keyMgmt.Parse(line);
    if (JxSucceeded(res))
    {
        const bool bMikey = IsEqualNoCase(keyMgmt.m_strProtocolId, CSdpFieldAttributeKeyMgmtMikey::pszPROTOCOL_ID);
        m_vecpKeyMgmt.push_back(bMikey ? std::make_unique<CSdpFieldAttributeKeyMgmtMikey>(keyMgmt) : keyMgmt.Clone());
    }
    return res;
}

void CSdpLevel::SerializeText(CBlob& rblob, std::string_view type, std::string_view text)
{
    if (!text.empty())
    {
        Write(rblob, type, text, "\r\n");
    }
}

void CSdpLevel::SerializeTexts(CBlob& rblob, std::string_view type, const std::vector<CString>& rvecstr)
{
    for (const CString& rstr : rvecstr)
    {
        SerializeText(rblob, type, rstr);
    }
}

void CSdpLevel::SerializeDirection(CBlob& rblob) const
{
    if (m_bSendDirection && m_eDirection != eUNKNOWN_ATTRIBUTE_TYPE)
    {
        Write(rblob, "a=", ms_apszAttributeTypeMap[m_eDirection], "\r\n");
    }
}

} // namespace JxTech
