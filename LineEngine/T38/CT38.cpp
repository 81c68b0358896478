#include "T38/CT38.h"

#include "T38/CASN1Handler.h"

#include <algorithm>

namespace JxTech
{

JxResult CT38::StartRedundancySession(uint16_t uDepth)
{
    if (m_bStarted)
    {
        return resFE_T38_ALREADY_STARTED;
    }
    m_bStarted = true;
    m_uSent = 0;
    m_vecRing.resize(uDepth);
    return resS_OK;
}

JxResult CT38::StopSession()
{
    const JxResult res = m_bStarted ? resS_OK : resFE_T38_NOT_STARTED;
    *this = {};
    return res;
}

const CBlob& CT38::CreateOutgoingPacket(std::span<const uint8_t> ifp)
{
    m_blobPrimary.EraseAll();
    CASN1Handler::EncodeOctetString(m_blobPrimary, ifp, 0, CASN1Handler::uUNBOUNDED);

    const size_t uDepth = m_vecRing.size();
    const size_t uStored = std::min<uint64_t>(m_uSent, uDepth);
    m_blobDatagram.EraseAll();
    CASN1Handler::EncodeUDPTLPrimary(m_blobDatagram, static_cast<uint16_t>(m_uSent), m_blobPrimary);
    CASN1Handler::EncodeUDPTLSecondaryIFPPackets(m_blobDatagram, uStored, uStored == 0 ? 0 : (m_uSent - 1) % uDepth,
                                                 m_vecRing);

    if (uDepth > 0)
    {
        std::swap(m_vecRing[m_uSent % uDepth], m_blobPrimary);
    }
    ++m_uSent;
    return m_blobDatagram;
}

} // namespace JxTech
