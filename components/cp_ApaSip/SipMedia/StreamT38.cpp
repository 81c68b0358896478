/*
 * Takes a stream from voice to T.38 and closes it again, with m_eT38State telling how far it has
 * come: closed, open in advance or in use. OpenT38Port can open the session early, StartT38 opens
 * it if need be and puts it into use, and StopT38 closes it from either state. The session runs on
 * the same channel and RTP connection ID as the stream's voice, which is started before it.
 */
#include "Interfaces/ICapsProvision.h"
#include "LineControl/LineControls.h"
#include "SipMedia/CStream.h"
#include "T38/CT38Connection.h"

namespace JxTech
{

bool CStream::MayUseT38() const
{
    // A paused stream counts as held only when its voice is stopped too.
    const bool bHeld = m_eRtpState == ePAUSED && !m_bVoiceStarted;
    return m_bT38Configured && !bHeld && !m_bInConference;
}

bool CStream::OpenT38Session()
{
    if (m_eT38State == eT38_CLOSED && IsImageNegotiated() && IsImageOffered())
    {
        // A copy, so that setting the configured port leaves the negotiated address as it is.
        CSocketAddr local = *Result().GetLocalAddress(stT38_IMAGE);
        local.SetPort(Configuration().GetPort(stT38_IMAGE));
        CRtpLocalConnectionDescriptor descriptor;
        descriptor.m_eMode = MODE_SEND_RECV;

        StartVoice();
        if (JxSucceeded(CT38Connection::Instance()->OpenSession(Channel(), GetConnectionId(eTRANSPORT_RTP),
                                                                GetRemoteAddress(stT38_IMAGE), descriptor, local,
                                                                Caps().GetT38RedundancyLevel(m_uLineId))))
        {
            if (Caps().IsT38NoSignalEnabled())
            {
                m_pStorage->GetPacketCtrl()->StartT38FirewallKeepAliveA(m_uChannelId);
            }
            m_eT38State = eT38_OPEN_IN_ADVANCE;
            return true;
        }
        StopVoice();
    }
    SipCallTrace(eTRACE_ERROR, "- Failed to open T38 port.");
    return false;
}

bool CStream::OpenT38Port()
{
    return m_eT38State != eT38_CLOSED || OpenT38Session();
}

bool CStream::StartT38()
{
    if (IsT38InUse())
    {
        SipCallTrace(eTRACE_WARNING, "CStream::StartT38 - The T38 is already open. Do nothing");
        return true;
    }
    // A session opened in advance goes straight into use; from closed it has to be opened first.
    if (m_eT38State != eT38_OPEN_IN_ADVANCE && !OpenT38Session())
    {
        return false;
    }
    m_eT38State = eT38_IN_USE;
    m_pStorage->GetPacketCtrl()->T38PathIsFunctionnalA(m_uChannelId);
    return true;
}

void CStream::ContinueT38() const
{
    if (IsT38InUse())
    {
        m_pStorage->GetPacketCtrl()->T38PathIsFunctionnalA(m_uChannelId);
    }
}

bool CStream::StopT38(bool bStopVoice)
{
    // With nothing open this succeeds at once, and voice keeps running even if bStopVoice is set.
    if (m_eT38State != eT38_OPEN_IN_ADVANCE && m_eT38State != eT38_IN_USE)
    {
        return true;
    }
    m_pStorage->GetPacketCtrl()->StopT38FirewallKeepAliveA(m_uChannelId);
    if (bStopVoice)
    {
        StopVoice();
    }

    CRtpConnectionStatistics statistics;
    // On failure the state is kept, so a later StopT38 tries to close again.
    if (JxFailed(CT38Connection::Instance()->CloseSession(Channel(), GetConnectionId(eTRANSPORT_RTP), statistics)))
    {
        SipCallTrace(eTRACE_ERROR, "- Failed to close the T38 stream.");
        return false;
    }
    m_eT38State = eT38_CLOSED;
    return true;
}

bool CStream::TransitToT38(bool bStart)
{
    if (m_eRtpState == eOPEN && !PauseRtpAndVoice(false))
    {
        return false;
    }
    // The DSP learns only at its start whether it may switch.
    if (m_bVoiceStarted && !m_options.m_bT38 && CanSwitchToT38())
    {
        // StartVoice builds the options only while voice is stopped, so the stop has to come
        // first.
        StopVoice();
        StartVoice();
    }
    return !bStart || StartT38();
}

} // namespace JxTech
