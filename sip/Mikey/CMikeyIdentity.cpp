/*
 * Describes an identity as text: its type number, then its size in a message with type and length
 * counted in, then its bytes.
 */
#include "Mikey/CMikeyIdentity.h"

#include "Mikey/CMikeyMessage.h"
#include "Mikey/CMikeyText.h"

namespace JxTech
{

void CMikeyIdentity::DumpToString(CString& rstrText, bool bIndent) const
{
    constexpr unsigned uHEADER_SIZE = 3; // Type and length.

    CMikeyText text(rstrText, "IMikeyIdentity", this, bIndent);
    text.Add("PeerIdentity:Type = %u\n", m_uType);
    text.AddPart(CMikeyMessage::ePT_ID, uHEADER_SIZE + m_blobIdentity.GetSize());
    text.AddBytes("Identity:Data", m_blobIdentity);
}

} // namespace JxTech
