/*
 * Holds what session and media descriptions share: the direction, the key management attributes
 * with their parameters, and the writing of plain text lines. Parsing a key management line fills
 * both lists in one step, so that equal indexes belong together; the single add and remove methods
 * leave that pairing to the caller.
 */
#include "SdpParser/CSdpLevel.h"

#include "SdpParser/CSdpFieldAttributeKeyMgmtMikey.h"

namespace JxTech
{

void CSdpLevel::SetDirection(EAttributeType eDirection)
{
    if (JX_ASSERT(eDirection == eUNKNOWN_ATTRIBUTE_TYPE || IsDirection(eDirection)))
    {
        m_eDirection = eDirection;
        // Stays set once a direction was given. After eSENDONLY and then eUNKNOWN_ATTRIBUTE_TYPE
        // it is still true, but SerializeDirection writes nothing, as it needs a known direction
        // too.
        m_bSendDirection = m_bSendDirection || eDirection != eUNKNOWN_ATTRIBUTE_TYPE;
    }
}

void CSdpLevel::AddKeyMgmt(const CSdpFieldAttributeKeyMgmt& rKeyMgmt,
                           CSdpFieldAttributeKeyMgmt::EKeyManagementAttributeRole eRole)
{
    m_vecpKeyMgmt.push_back(rKeyMgmt.Clone());
    // The role goes to the clone; the caller's attribute stays as it is.
    m_vecpKeyMgmt.back()->m_eRole = eRole;
}

void CSdpLevel::RemoveKeyMgmt(uint16_t uIndex)
{
    if (JX_ASSERT(uIndex < m_vecpKeyMgmt.size()))
    {
        m_vecpKeyMgmt.erase(m_vecpKeyMgmt.begin() + uIndex);
    }
}

void CSdpLevel::RemoveKeyMgmtParam(uint16_t uIndex)
{
    if (JX_ASSERT(uIndex < m_vecpKeyMgmtParam.size()))
    {
        m_vecpKeyMgmtParam.erase(m_vecpKeyMgmtParam.begin() + uIndex);
    }
}

void CSdpLevel::CopyAllKeyMgmt(const CSdpLevel& rFrom)
{
    m_vecpKeyMgmt = rFrom.m_vecpKeyMgmt;
    m_vecpKeyMgmtParam = rFrom.m_vecpKeyMgmtParam;
}

void CSdpLevel::RemoveAllKeyMgmt()
{
    m_vecpKeyMgmt.clear();
    m_vecpKeyMgmtParam.clear();
}

JxResult CSdpLevel::ParseKeyMgmt(CSdpLine line)
{
    CSdpFieldAttributeKeyMgmt keyMgmt;
    const JxResult res = keyMgmt.Parse(line);
    if (JxSucceeded(res))
    {
        // The protocol is known only after parsing, so the line is read into the general class
        // first and then copied into the MIKEY one. A line that fails touches neither list.
        const bool bMikey = IsEqualNoCase(keyMgmt.m_strProtocolId, CSdpFieldAttributeKeyMgmtMikey::pszPROTOCOL_ID);
        m_vecpKeyMgmt.push_back(bMikey ? std::make_unique<CSdpFieldAttributeKeyMgmtMikey>(keyMgmt) : keyMgmt.Clone());
        m_vecpKeyMgmtParam.push_back(m_vecpKeyMgmt.back()->CreateKeyManagementParameter());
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
    // A direction that was put into the field directly, without SetDirection, is not written.
    if (m_bSendDirection && m_eDirection != eUNKNOWN_ATTRIBUTE_TYPE)
    {
        Write(rblob, "a=", ms_apszAttributeTypeMap[m_eDirection], "\r\n");
    }
}

} // namespace JxTech
