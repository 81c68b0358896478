/*
 * Checks the header of a packet in place and sets where its payload begins and ends. Parse goes
 * from the fixed header to the CSRC list and then to the padding, because each step relies on the
 * sizes that the one before has checked.
 */
#include "RtpEngine/CRtpParser.h"

#include "Basic/JxAssert.h"

namespace JxTech
{

namespace
{

bool HasPlainHeader(const CRtpPacket& rPacket)
{
    return rPacket.GetSize() >= RTP_FIX_HEADER_SIZE &&
           (rPacket.GetBytes()[0] & (CRtpPacket::uVERSION_MASK | CRtpPacket::uEXTENSION)) == CRtpPacket::uVERSION_2;
}

} // namespace

bool CRtpParser::Parse(CRtpPacket& rPacket, bool bEncrypted) const
{
    if (!HasPlainHeader(rPacket) ||
        m_rConfig.GetEncodingName(rPacket.GetPayloadType(), eENCODING_MODE_RECV) == eENCODING_NAME_MAX)
    {
        return false;
    }

    uint8_t& ruFirst = *rPacket.BeginHeader();
    // Each CSRC adds four bytes: two of them make 12 + 8 = 20.
    const size_t uHeaderSize = RTP_FIX_HEADER_SIZE + sizeof(uint32_t) * (ruFirst & CRtpPacket::uCSRC_COUNT_MASK);
    if (uHeaderSize >= rPacket.GetSize())
    {
        return false;
    }
    rPacket.SetHeaderSize(uHeaderSize);
    if (bEncrypted || (ruFirst & CRtpPacket::uPADDING) == 0)
    {
        return true;
    }

    // The last byte counts itself, so 0 is wrong; 160 bytes that end in 4 leave 156.
    const unsigned uPadding = rPacket.GetPayload().back();
    if (uPadding == 0 || uPadding >= rPacket.GetPayloadSize())
    {
        return false;
    }
    // The DSP reads the header too, and would take the last sample for a count.
    ruFirst &= ~CRtpPacket::uPADDING;
    return rPacket.Resize(rPacket.GetSize() - uPadding);
}

void CRtpParser::Format(const CRtpPacket& rPacket)
{
    JX_ASSERT(HasPlainHeader(rPacket));
}

} // namespace JxTech
