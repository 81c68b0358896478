#include "SdpParser/CSdpLevel.h"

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
