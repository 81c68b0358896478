/*
 * Brings voice packets to one payload size, which ModifySettings works out from codec and packet
 * time. Packetize holds back a short packet, fills it from the next one and cuts long ones. What
 * is finished waits in the queue of the base class for GetNextPacket.
 */
#include "RtpEngine/CRtpPacketizer.h"

#include "NlmCore/VornDiagnosticTrace.h"

namespace JxTech
{

void CRtpPacketizer::ChangeSettings(EEncodingName eEncoding, uint16_t uPtimeMs)
{
    m_eEncoding = eEncoding;
    m_uPtimeMs = uPtimeMs;
    ModifySettings();
}

void CRtpPacketizer::ModifySettings()
{
    Drop();
    if (!IsCodec(m_eEncoding))
    {
        return;
    }
    const SCodec& rstCodec = GetCodec();
    const unsigned uFrames = m_uPtimeMs / rstCodec.m_uFrameMs;
    // G.729 at 20 ms gives 20 / 10 = 2 frames of 10 bytes, so 20 bytes. PCMU at 5 ms is below its
    // minimum of 10 frames and gets 10 * 8 = 80 bytes.
    const bool bPossible = m_uPtimeMs % rstCodec.m_uFrameMs == 0 && uFrames >= rstCodec.m_uMinFramesOut &&
                           uFrames <= rstCodec.m_uMaxFramesOut;
    m_uCompletePayloadSize = (bPossible ? uFrames : rstCodec.m_uMinFramesOut) * rstCodec.m_uFrameSize;
    VornDiagnosticTrace(
        ePACKAGE_RTP, eTRACE_DEBUG,
        "CRtpPacketizer::ModifySettings() - encoding = %s, ptime out = %u, payload size = %u, SID size = %u",
        GetDisplayName(m_eEncoding), m_uPtimeMs, m_uCompletePayloadSize, rstCodec.m_uSidSize);
}

void CRtpPacketizer::Packetize(std::unique_ptr<CRtpPacket> pPacket)
{
    const EEncodingName eEncoding = GetEncoding(*pPacket);
    if (!IsCodec(eEncoding))
    {
        Emit(std::move(m_pIncompletePacket));
        Emit(std::move(pPacket));
        return;
    }
    if (Follow(eEncoding, *pPacket))
    {
        ModifySettings();
    }

    if (pPacket->GetPayloadSize() == GetCodec().m_uSidSize)
    {
        if (m_pIncompletePacket != nullptr)
        {
            m_pIncompletePacket->Append(pPacket->GetPayload());
            pPacket = std::move(m_pIncompletePacket);
        }
        Emit(std::move(pPacket));
        return;
    }

    // A marker opens new speech after a gap. Joined to the held frames, it would lose its own
    // timestamp.
    if (pPacket->GetMarker())
    {
        m_pIncompletePacket.reset();
    }
    if (m_pIncompletePacket != nullptr)
    {
        pPacket = Complete(std::move(pPacket), m_uCompletePayloadSize);
    }
    // A packet of just the full size is not cut: with a size of 160, 480 bytes take two cuts, and
    // the last 160 go out below.
    while (pPacket != nullptr && pPacket->GetPayloadSize() > m_uCompletePayloadSize)
    {
        pPacket = Split(std::move(pPacket), m_uCompletePayloadSize);
    }
    if (pPacket != nullptr && pPacket->GetPayloadSize() < m_uCompletePayloadSize)
    {
        m_pIncompletePacket = std::move(pPacket);
        return;
    }
    Emit(std::move(pPacket));
}

} // namespace JxTech
