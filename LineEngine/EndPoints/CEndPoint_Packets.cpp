// The way of a voice packet between the network side and the DSP. Nothing here waits or takes from the heap.

#include "EndPoints/CEndPoint.h"
#include "Kernel/CTimer.h"

namespace JxTech
{

namespace
{

// Carries voice packets both ways between the network and the DSP. Incoming ones pass the mute,
// connection and state checks in ReceivePacket() before PassToDsp() hands over their ownership.
// Outgoing ones are judged in HHEventPacket(), where fax data branches off, and SendVoicePacket()
// gives the rest to the loopback or RTP sink. Both ways shift the comfort-noise level when no
// security profile is set. A packet that fails a check is freed by its unique_ptr on return.
constexpr uint32_t uCONNECTION_ID_BITS = 0x7FFFFFFF;
constexpr unsigned uREFUSALS_PER_TRACE = 21;

// The first packet of a telephone event, as the DSP sends it: marker, payload type 96.
constexpr uint8_t uMARKED_EVENT = 0xE0;
constexpr size_t uEVENT_SIZE = 4;

bool IsComfortNoise(const CRtpPacket& rPacket)
{
    return rPacket.GetPayloadType() == uRTP_PAYLOAD_TYPE_COMFORT_NOISE;
}

// False when the packet holds no level.
bool ShiftNoiseLevel(CRtpPacket& rPacket, int nOffsetDb)
{
    // With an empty payload there is no first byte to shift, and both callers then drop the
    // packet.
    if (rPacket.GetPayloadSize() == 0)
    {
        return false;
    }
    *rPacket.BeginPayload() = static_cast<uint8_t>(*rPacket.BeginPayload() + nOffsetDb);
    return true;
}

} // namespace

bool CEndPoint::IsOwnConnection(uint32_t uConnectionId) const
{
    // The top bit takes no part in the comparison: 0x80001234 and 0x00001234 name the same
    // connection.
    return ((uConnectionId ^ m_unCallId) & uCONNECTION_ID_BITS) == 0;
}

void CEndPoint::ReceivePacket(uint32_t uConnectionId, std::unique_ptr<CRtpPacket> pPacket)
{
    CMutexLock lock(m_mtxChannel);
    const bool bOwn = IsChannelOpen() && IsOwnConnection(uConnectionId);
    // Updated ahead of the mute and flow checks, so a muted end point still counts as hearing the
    // other side; packets of another connection leave the time as it was.
    m_uVoiceHeardMs = bOwn ? CTimer::GetSystemUpTimeMs() : m_uVoiceHeardMs;
    if (bOwn && !m_bFirstPacketSeen)
    {
        m_bFirstPacketSeen = true;
        FirstRtpPacketReceived();
    }
    if (m_bIngressMute)
    {
        return;
    }
    if (!bOwn)
    {
        EndPointTrace(eTRACE_DEBUG,
                      "EP%d: ReceivePacket - Packet with wrong connection Id=0x%08X (can be normal if switching call - "
                      "m_unCallId is %d).",
                      uConnectionId, m_unCallId.load());
        return;
    }
    if (!m_bVoiceFlowEnabled || m_eDspState != eDSP_STATE_VOICE)
    {
        return;
    }

    if (!HasSecurityProfile() && IsComfortNoise(*pPacket))
    {
        if (!ShiftNoiseLevel(*pPacket, Provision().GetMediaSettings().m_nVadOffsetIncomingDb))
        {
            return;
        }
        pPacket->Resize(pPacket->GetHeaderSize() + 1); // The DSP knows no spectrum.
    }
    PassToDsp(std::move(pPacket));
}

void CEndPoint::PassToDsp(std::unique_ptr<CRtpPacket> pPacket)
{
    // Ownership passes only when the DSP accepts; on a refusal pPacket still owns the packet and
    // frees it.
    if (m_rContext.m_pDimPktRecvIf->recv_packet(m_uTcid, 0, pPacket->BeginHeader(),
                                                static_cast<uint16_t>(pPacket->GetSize()), pPacket.get()))
    {
        pPacket.release(); // It comes back through free_packet.
        return;
    }
    static std::atomic<unsigned> uRefusals;
    // The counter is static and so shared by all end points: refusals 1, 22, 43 and so on are
    // traced.
    if (uRefusals++ % uREFUSALS_PER_TRACE == 0)
    {
        EndPointTrace(eTRACE_ERROR, "EP%d: ReceivePacket - HAPINET_EGRESSPACKET failed.");
    }
}

void CEndPoint::HHEventPacket(std::unique_ptr<CRtpPacket> pPacket)
{
    // After a change of mode the packets of the former one are still on their way.
    const EDspState eState = m_eDspState;
    const bool bLooksLikeRtp = pPacket->GetSize() > 0 && *pPacket->BeginHeader() == CRtpPacket::uVERSION_2;
    // The real-time state follows the DSP state only once a packet of the matching form arrives.
    // After voice turns to fax, late RTP packets still go out as voice until the first packet that
    // does not look like RTP moves the state to fax.
    if ((eState == eDSP_STATE_FAX && !bLooksLikeRtp) || (eState == eDSP_STATE_VOICE && bLooksLikeRtp))
    {
        m_eRealTimeState.store(eState, std::memory_order_relaxed);
    }
    if (eState == eDSP_STATE_FAX && m_eRealTimeState == eDSP_STATE_FAX)
    {
        SendT38Packet(pPacket->GetBytes());
        return;
    }

    // Music on hold has suspended the protection: what the DSP sends before it is muted would leave in the clear.
    const uint32_t uConnectionId = m_unCallId;
    const bool bValid = (eState == eDSP_STATE_VOICE || eState == eDSP_STATE_FAX) &&
                        pPacket->GetSize() >= RTP_FIX_HEADER_SIZE && (bLooksLikeRtp || m_eRealTimeState == eState);
    if (!bValid || m_bEgressMute || !IsOfCall(uConnectionId))
    {
        EndPointTrace(eTRACE_DEBUG,
                      "EP%d HHEventPacket delete packet. Mute=%d ConnectionId=0x%08X bPacketValid=%d "
                      "m_eRealTimeState=%d eDspState=%d",
                      m_bEgressMute.load(), uConnectionId, bValid, m_eRealTimeState.load(), eState);
        return;
    }
    SendVoicePacket(uConnectionId, std::move(pPacket));
}

void CEndPoint::SendVoicePacket(uint32_t uConnectionId, std::unique_ptr<CRtpPacket> pPacket)
{
    if (!HasSecurityProfile())
    {
        if (IsComfortNoise(*pPacket) &&
            !ShiftNoiseLevel(*pPacket, Provision().GetMediaSettings().m_nVadOffsetOutgoingDb))
        {
            return;
        }
        if (pPacket->BeginHeader()[1] == uMARKED_EVENT && pPacket->GetPayloadSize() >= uEVENT_SIZE &&
            *pPacket->BeginPayload() == uFLASH_EVENT)
        {
            // Only the event code of a flash stays; the three bytes after it are zeroed before the
            // packet leaves.
            std::fill_n(pPacket->BeginPayload() + 1, uEVENT_SIZE - 1, 0);
        }
    }

    // A loopback partner takes precedence over the RTP sink; with neither, the packet is freed
    // here.
    if (const unsigned uPartner = m_uLoopbackEndPoint)
    {
        m_rContext.m_pLoopbackSink->ProcessIncomingPacket(static_cast<uint16_t>(uPartner), uConnectionId,
                                                          std::move(pPacket));
    }
    else if (m_rContext.m_pRtpSink != nullptr)
    {
        m_rContext.m_pRtpSink->ProcessOutgoingPacket(static_cast<uint16_t>(GetNumber()), uConnectionId,
                                                     std::move(pPacket));
    }
}

} // namespace JxTech
