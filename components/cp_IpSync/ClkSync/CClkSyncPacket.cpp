/*
 * Converts packets to and from their datagram layout and tells which are usable. FromBlob checks
 * little more than the form, so the type and the peer of a received packet still have to pass
 * IsValid.
 */
#include "ClkSync/CClkSyncPacket.h"

#include "Basic/JxAssert.h"
#include "Cap/ByteCursor.h"

namespace JxTech
{

bool CClkSyncPacket::IsValid() const
{
    if (IsTimestamp())
    {
        return m_uTimestampUs != 0;
    }
    // The enumerators are consecutive, so this range covers the seven network messages and shuts
    // out other numbers and tags.
    return m_eType >= eREGISTRATION_REQUESTED && m_eType <= eUNREGISTRATION_ACK && m_peer.IsValidAddress() &&
           m_peer.GetPort() != 0;
}

CBlob CClkSyncPacket::ToBlob() const
{
    JX_ASSERT(m_eType != EType{} && !IsTimestamp());
    CBlob blob;
    CByteWriter writer(blob);
    writer.Write<uint32_t>(m_eType);
    writer.Write(m_uSequence);
    writer.Write(m_uTimestampUs);
    writer.WriteBlob<uint32_t>(m_blobPayload);
    return blob;
}

JxResult CClkSyncPacket::FromBlob(std::span<const uint8_t> datagram)
{
    CByteReader reader(datagram);
    const auto uType = reader.Read<uint32_t>();
    uint32_t uLength = 0;
    if (uType == uTAG || !reader.ReadInto(m_uSequence, m_uTimestampUs, uLength))
    {
        return resFE_FAIL;
    }
    m_eType = static_cast<EType>(uType);
    m_blobPayload = uLength == reader.GetRemaining() ? CBlob(reader.GetRest().data(), uLength) : CBlob();
    return resS_OK;
}

} // namespace JxTech
