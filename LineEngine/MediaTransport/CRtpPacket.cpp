/*
 * Keeps the two sizes of a packet consistent while its bytes are filled, cut or extended, and
 * takes its memory from CRtpPacketPool. The header is never larger than the whole, on which
 * GetPayloadSize relies for its subtraction.
 */
#include "MediaTransport/CRtpPacket.h"

#include "Basic/JxAssert.h"
#include "MediaTransport/CRtpPacketPool.h"

#include <algorithm>

namespace JxTech
{

std::unique_ptr<CRtpPacket> CRtpPacket::Allocate()
{
    return std::unique_ptr<CRtpPacket>(new CRtpPacket);
}

// Being noexcept, it may return null: the new expression then skips the constructor and Allocate
// hands out an empty pointer.
void* CRtpPacket::operator new(size_t) noexcept
{
    return CRtpPacketPool::Instance()->AllocatePacket();
}

void CRtpPacket::operator delete(void* pPacket)
{
    CRtpPacketPool::Instance()->ReleasePacket(pPacket);
}

bool CRtpPacket::Resize(size_t uSize)
{
    if (!JX_ASSERT(uSize <= RTP_RAW_PACKET_SIZE))
    {
        return false;
    }
    m_uSize = static_cast<unsigned>(uSize);
    // Resizing to 5 bytes makes all 5 header; a later resize to 100 brings the header back to 12.
    // A longer header is kept if it fits.
    m_uHeaderSize = std::min(std::max(m_uHeaderSize, RTP_FIX_HEADER_SIZE), m_uSize);
    return true;
}

bool CRtpPacket::SetHeaderSize(size_t uSize)
{
    if (!JX_ASSERT(uSize <= m_uSize))
    {
        return false;
    }
    m_uHeaderSize = static_cast<unsigned>(uSize);
    return true;
}

bool CRtpPacket::Assign(std::span<const uint8_t> bytes)
{
    if (bytes.size() > RTP_RAW_PACKET_SIZE)
    {
        return false;
    }
    std::ranges::copy(bytes, m_auRaw);
    // Forgets a longer header of the previous content, which Resize would keep.
    m_uHeaderSize = RTP_FIX_HEADER_SIZE;
    return Resize(bytes.size());
}

bool CRtpPacket::Append(std::span<const uint8_t> bytes)
{
    // Subtracting from the capacity cannot wrap, as m_uSize never exceeds it.
    if (bytes.size() > RTP_RAW_PACKET_SIZE - m_uSize)
    {
        return false;
    }
    std::ranges::copy(bytes, m_auRaw + m_uSize);
    m_uSize += static_cast<unsigned>(bytes.size());
    return true;
}

bool CRtpPacket::ErasePayloadFront(size_t uSize)
{
    if (!JX_ASSERT(uSize <= GetPayloadSize()))
    {
        return false;
    }
    // The ranges may overlap, hence memmove.
    std::memmove(BeginPayload(), BeginPayload() + uSize, GetPayloadSize() - uSize);
    m_uSize -= static_cast<unsigned>(uSize);
    return true;
}

void CRtpPacket::WriteHeader(uint8_t uPayloadType, uint16_t uSequence, uint32_t uTimestamp, uint32_t uSsrc)
{
    m_auRaw[0] = uVERSION_2;
    m_auRaw[1] = uPayloadType & ~uMARKER;
    SetSequence(uSequence);
    SetTimestamp(uTimestamp);
    SetSsrc(uSsrc);
    m_uHeaderSize = RTP_FIX_HEADER_SIZE;
    m_uSize = RTP_FIX_HEADER_SIZE;
}

} // namespace JxTech
