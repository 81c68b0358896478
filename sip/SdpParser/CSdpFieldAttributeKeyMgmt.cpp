/*
 * Reads and writes a key-mgmt attribute as a protocol name and its data text; a silent role writes
 * nothing.
 */
#include "SdpParser/CSdpFieldAttributeKeyMgmt.h"

namespace JxTech
{

JxResult CSdpFieldAttributeKeyMgmt::Parse(CSdpLine line)
{
    // Named by class, so that the MIKEY form keeps its bundle and state when a line is parsed.
    CSdpFieldAttributeKeyMgmt::Reset();
    m_strProtocolId.Assign(line.GetToken());
    m_strKeyMgmtData.Assign(line.GetText(CSdpLine::uMAX_LONG_TEXT));
    return !m_strProtocolId.IsEmpty() && line.IsAtEnd() ? resS_OK : resFE_INVALID_ARGUMENT;
}

void CSdpFieldAttributeKeyMgmt::Reset()
{
    m_bIsValid = false;
    m_strProtocolId.EraseAll();
    m_strKeyMgmtData.EraseAll();
}

void CSdpFieldAttributeKeyMgmt::Serialize(CBlob& rblob) const
{
    JX_ASSERT(m_bIsValid);
    if (!IsSilent())
    {
        Write(rblob, "a=key-mgmt:", m_strProtocolId, " ", m_strKeyMgmtData, "\r\n");
    }
}

} // namespace JxTech
