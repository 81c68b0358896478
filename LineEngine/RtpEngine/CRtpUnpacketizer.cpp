/*
 * Cuts and joins a peer's speech packets so that the DSP can take them. Unpacketize is the entry:
 * what is no codec passes on as it is, an oversized packet is split, and a last piece that is too
 * short waits in m_pIncompletePacket for the next call, which joins it only if the timestamps
 * meet.
 */
#include "RtpEngine/CRtpUnpacketizer.h"

#include "NlmCore/VornDiagnosticTrace.h"

namespace JxTech
{

bool CRtpUnpacketizer::ContinuesHeldPacket(const CRtpPacket& rPacket) const
{
    // A held piece of 40 bytes of G.711 with timestamp 1000 is continued only by a packet with
    // timestamp 1040.
    return m_pIncompletePacket != nullptr && m_pIncompletePacket->GetPayloadSize() % GetCodec().m_uFrameSize == 0 &&
           m_pIncompletePacket->GetTimestamp() + GetDuration(m_pIncompletePacket->GetPayloadSize()) ==
               rPacket.GetTimestamp();
}

void CRtpUnpacketizer::Unpacketize(std::unique_ptr<CRtpPacket> pPacket)
{
    const EEncodingName eEncoding = GetEncoding(*pPacket);
    if (!IsCodec(eEncoding))
    {
        m_pIncompletePacket.reset();
        Emit(std::move(pPacket));
        return;
    }
    if (eEncoding == eENCODING_NAME_G723 && GetFrameType(*pPacket) == eG723_RESERVED)
    {
        return;
    }
    if (Follow(eEncoding, *pPacket))
    {
        Drop();
        VornDiagnosticTrace(ePACKAGE_RTP, eTRACE_DEBUG,
                            "CRtpUnpacketizer::ModifySettings() - Settings modified (encoding = %s)",
                            GetDisplayName(eEncoding));
    }

    const SCodec& rstCodec = GetCodec();
    const unsigned uOutputSize = rstCodec.m_uMaxFramesIn * rstCodec.m_uFrameSize;
    // A SID is told by its size alone; it is never joined, and a held piece is dropped when one
    // comes.
    if (pPacket->GetPayloadSize() != rstCodec.m_uSidSize && ContinuesHeldPacket(*pPacket))
    {
        pPacket = Complete(std::move(pPacket), uOutputSize);
    }
    else
    {
        m_pIncompletePacket.reset();
    }

    // Read now, as Split takes the packet over.
    const bool bMarker = pPacket != nullptr && pPacket->GetMarker();
    while (pPacket != nullptr && pPacket->GetPayloadSize() > uOutputSize)
    {
        pPacket = Split(std::move(pPacket), uOutputSize);
        if (pPacket != nullptr)
        {
            pPacket->SetMarker(bMarker);
        }
    }
    if (pPacket != nullptr && pPacket->GetPayloadSize() != rstCodec.m_uSidSize &&
        pPacket->GetPayloadSize() < rstCodec.m_uMinFramesIn * rstCodec.m_uFrameSize)
    {
        m_pIncompletePacket = std::move(pPacket);
        return;
    }
    Emit(std::move(pPacket));
}

} // namespace JxTech
