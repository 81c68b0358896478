/*
 * Drives the RTP connections of a call in the engine, from opening to closing, and keeps the state
 * of the stream. Opening merely obtains a local port for the description; ModifyVoiceConnection
 * later tells the engine what was negotiated, and start, update, pause and resume all go through
 * it. Starting, pausing and resuming change the state after the engine has accepted, and then the
 * voice path of the DSP follows. Stop publishes the figures and leaves a state in which nothing
 * can be opened again.
 */
#include "CallManager/CCallTable.h"
#include "Interfaces/ICapsProvision.h"
#include "LineControl/LineControls.h"
#include "MediaTransport/IRtpCtrl.h"
#include "SipMedia/CStream.h"

namespace JxTech
{

// The bits of the flag are cleared from the call id before they are set for the secure connection.
// The two connections of a call so have different ids, and a call id that happens to contain the
// flag does not make the plain one look secure.
uint32_t CStream::GetConnectionId(ETransportProtocol eTransport) const
{
    return (eTransport == eTRANSPORT_SRTP ? uSECURE_CONNECTION : 0) | (m_uCallId & ~uSECURE_CONNECTION);
}

void CStream::SetRtpState(ERtpState eState)
{
    // The names stand in the order of ERtpState, which indexes them; a new state needs its name at
    // the same place.
    static constexpr const char* ms_apszNAMES[] = {"IDLE", "INITIALIZED", "INACTIVE", "OPEN", "PAUSED"};
    if (const ERtpState eFormer = std::exchange(m_eRtpState, eState); eFormer != eState)
    {
        SipCallTrace(eTRACE_DEBUG, "- RTP stream state change from '%s' to '%s'.", ms_apszNAMES[eFormer],
                     ms_apszNAMES[eState]);
    }
}

// The connections

bool CStream::OpenRtpConnections()
{
    // May be called again: a transport that is open or not offered counts as done. If the second
    // one fails, the first stays open and marked in m_abOpen, so Stop still closes it. After Stop
    // the state forbids any opening.
    return m_eRtpState != eINITIALIZED &&
           std::ranges::all_of(ms_aeAUDIO_TRANSPORTS, [this](ETransportProtocol eTransport) {
               return m_abOpen[eTransport] || !IsTransportOffered(eTransport) || OpenRtpConnection(eTransport);
           });
}

bool CStream::OpenRtpConnection(ETransportProtocol eTransport)
{
    IRtpCtrl& rRtp = *m_pStorage->GetRtpCtrl();
    CRtpLocalConnectionDescriptor descriptor;
    CSocketAddr local = CSocketAddr::Inet6AnyAddress(); // For both families, on a port of the engine's choice.
    if (JxFailed(rRtp.OpenConnection(Channel(), GetConnectionId(eTransport), {}, descriptor, local,
                                     eTransport == eTRANSPORT_SRTP)))
    {
        SipCallTrace(eTRACE_ERROR, "- Failed to initialize RTP connection.");
        return false;
    }
    m_abOpen[eTransport] = true;
    // The engine has replaced the any address by the one it bound, and the next description must
    // name that port.
    Configuration().SetPort(AudioOver(eTransport), local.GetPort());

    if (m_pStorage->GetEnableVoicePlayoutStat())
    {
        m_pStorage->GetPacketCtrl()->EnableVoicePlayoutStatisticA(m_uChannelId, true);
    }
    return true;
}

bool CStream::CloseRtpConnection(ETransportProtocol eTransport)
{
    CRtpConnectionStatistics statistics;
    const JxResult res = m_pStorage->GetRtpCtrl()->CloseConnection(Channel(), GetConnectionId(eTransport), statistics);
    // Cleared even if the engine reports a failure, so the connection is not closed a second time;
    // the caller learns of the failure by the return value.
    m_abOpen[eTransport] = false;
    Configuration().Enable(AudioOver(eTransport), false, true);

    if (eTransport == m_eVoiceTransport)
    {
        PublishRtpStatistics(statistics);
    }
    // Playout statistics belong to the channel, which both connections share, so they are switched
    // off with the last one. That comes after publishing, which still asks for the average delay.
    if (!HasConnection() && m_pStorage->GetEnableVoicePlayoutStat())
    {
        m_pStorage->GetPacketCtrl()->EnableVoicePlayoutStatisticA(m_uChannelId, false);
    }
    return JxSucceeded(res);
}

void CStream::PublishRtpStatistics(const CRtpConnectionStatistics& rStatistics) const
{
    // The figures are gathered in a record of their own, and the call table is locked just to
    // merge them. If the call has left the table by then, they are dropped.
    CCallProperties record;
    record.SetPropertyInt(uCP_TRANSMITTED_RTPS, static_cast<int>(rStatistics.m_uPacketsSent));
    record.SetPropertyInt(uCP_RECEIVED_RTPS, static_cast<int>(rStatistics.m_uPacketsReceived));
    record.SetPropertyInt(uCP_LOST_RTPS, rStatistics.m_nPacketsLost);
    record.SetPropertyInt(uCP_AVG_JITTER, static_cast<int>(rStatistics.m_uJitterAverage));
    record.SetPropertyInt(uCP_MEDIA_SRC_PORT, static_cast<int>(rStatistics.m_uLastRemoteSrcUdpPort));
    if (const CSocketAddr remote = GetRemoteAddress(Audio()); remote.IsValidAddress())
    {
        record.SetPropertyStr(uCP_MEDIA_REMOTE_IP, remote.GetAddress(false));
    }
    record.SetPropertyInt(uCP_MEDIA_DST_PORT, m_sesMgr.GetRemoteDescription().GetPort(Audio()));
    record.SetPropertyInt(uCP_USED_PTIME, m_uUsedPTime);
    if (Result().IsValid())
    {
        // When the result has no voice codec, as after a pure fax, PCMU is reported. Without a
        // valid result the property is not set at all.
        const SCodec* const pstCodec = FindNegotiatedCodec(m_eVoiceTransport);
        record.SetPropertyStr(uCP_USED_CODEC, CRtpLocalConnectionDescriptor::ConvertAlgo(
                                                  pstCodec == nullptr ? eALGORITHM_PCMU : pstCodec->m_eAlgorithm));
    }
    // This waits for the line engine, so not under the table's lock.
    if (int nDelayMs = 0; m_pStorage->GetEnableVoicePlayoutStat())
    {
        m_pStorage->GetPacketCtrl()->GetAveragePlayoutDelayS(m_uChannelId, &nDelayMs);
        record.SetPropertyInt(uCP_PLAYOUT_DELAY, nDelayMs);
    }

    const CCallTableLock table(m_pStorage->GetCallTable());
    if (CCall* const pCall = table->GetCall(m_uCallId))
    {
        pCall->GetSrcCallPeer()->GetProperties().Merge(record);
    }
}

void CStream::Stop()
{
    // The voice path is stopped before the connection under it is closed. The destructor comes
    // here too, and connections that are already closed are skipped. A failure is traced but does
    // not keep the rest from being released.
    StopVoice();
    for (const ETransportProtocol eTransport : ms_aeAUDIO_TRANSPORTS)
    {
        if (m_abOpen[eTransport] && !CloseRtpConnection(eTransport))
        {
            SipCallTrace(eTRACE_ERROR, "- Failed to close the RTP stream.");
        }
    }
    StopT38(true);
    m_bT38Configured = false;
    m_eT38State = eT38_NONE;
    SetRtpState(eINITIALIZED);
}

bool CStream::HasLostPeer() const
{
    // While this is true, PrepareSrtp does not keep the former keys. A call without a secure
    // connection has nobody to lose in this sense.
    return IsSrtpOpen() && m_pStorage->GetRtpCtrl()->HasLostPeer(Channel(), GetConnectionId(eTRANSPORT_SRTP));
}

// What the engine is told

// The clear modes travel as G.711.
const SCodec& CStream::GetCarrier(const SCodec& rstCodec) const
{
    return rstCodec.IsClearMode() ? *FindCodec(m_eClearChannelLaw) : rstCodec;
}

void CStream::SetPayloadType(EEncodingName eEncoding, uint8_t uNumber) const
{
    IRtpCtrl& rRtp = *m_pStorage->GetRtpCtrl();
    const auto has = [&](EEncodingName eName, EEncodingMode eMode) {
        return rRtp.GetPayloadType(eName, Channel(), GetVoiceConnectionId(), eMode) == uNumber;
    };
    // The DSP learns the numbers only when the last one that was set is new.
    if (has(eEncoding, eENCODING_MODE_SEND))
    {
        return;
    }
    // A later exchange may give a number to another encoding, which the engine refuses while the former has it.
    for (unsigned u = 0; u < eENCODING_NAME_MAX_CODEC; ++u)
    {
        // Suppose 101 stood for telephone events and now comes back for comfort noise: the events
        // lose it in both directions first, then comfort noise gets it. Numbers below the dynamic
        // range are fixed to their encodings and need no such search.
        const auto eOther = static_cast<EEncodingName>(u);
        if (eOther != eEncoding && uNumber >= uFIRST_DYNAMIC_PAYLOAD &&
            (has(eOther, eENCODING_MODE_SEND) || has(eOther, eENCODING_MODE_RECV)))
        {
            rRtp.SetDynamicPayloadType(eOther, uRTP_NO_PAYLOAD_TYPE, Channel(), GetVoiceConnectionId(),
                                       eENCODING_MODE_SENDRECV);
        }
    }
    rRtp.SetDynamicPayloadType(eEncoding, uNumber, Channel(), GetVoiceConnectionId(), eENCODING_MODE_SENDRECV);
}

std::optional<CRtpLocalConnectionDescriptor> CStream::BuildLocalDescriptor(EConnectionMode eMode) const
{
    const SCodec* pstCodec = FindNegotiatedCodec(m_eVoiceTransport);
    const std::optional<CSocketAddr> local = Result().GetLocalAddress(Audio());
    // Without a codec the stream can only rest. Pausing must still work when fax alone was agreed,
    // so MODE_INACTIVE goes on, and PCMU fills the descriptor further down.
    if (pstCodec == nullptr && eMode != MODE_INACTIVE)
    {
        SipCallTrace(eTRACE_ERROR, "- No codecs found in audio stream.");
        return std::nullopt;
    }
    if (!local)
    {
        SipCallTrace(eTRACE_ERROR, "- Internal error, can't get local connection address.");
        return std::nullopt;
    }
    SipCallTrace(eTRACE_DEBUG, "- Local IP address(%s)", local->GetAddress(true).CStr());

    // Fixed numbers too: a clear mode may have had this encoding before.
    if (pstCodec != nullptr)
    {
        SetPayloadType(GetCarrier(*pstCodec).m_eEncoding,
                       Result().GetDynamicPayloadNumber(m_eVoiceTransport, pstCodec->m_ePayload));
    }
    pstCodec = pstCodec == nullptr ? FindCodec(eALGORITHM_PCMU) : pstCodec;

    CRtpLocalConnectionDescriptor descriptor;
    descriptor.m_eMode = eMode;
    descriptor.m_localAddr = *local;
    descriptor.m_vecAlgorithms = {GetCarrier(*pstCodec).m_eAlgorithm};
    // The range is that of the negotiated codec itself, though for a clear mode the algorithm
    // above is that of its G.711 carrier.
    Caps().GetPTimeRange(m_uLineId, pstCodec->m_eAlgorithm, descriptor.m_uMinPtimeMs, descriptor.m_uMaxPtimeMs);
    return descriptor;
}

void CStream::ConfigureDtmf()
{
    // Digits by INFO, where the line is set up for it, come before RTP events, and the
    // X-NT-Inforeq payload counts only if no events were agreed. If none of these ways is open,
    // the digits stay in band.
    const bool bByInfo = IsDtmfRelayInfoReqNegotiated();
    const bool bEvents = Result().IsEnabledAudioPayload(m_eVoiceTransport, ePAYLOAD_TELEPHONE_EVENT);
    const bool bByRtp = !bByInfo && bEvents && Caps().IsRtpEventRelayAllowed(m_uLineId);
    const bool bOtherWay =
        bByInfo || (!bEvents && Result().IsEnabledAudioPayload(m_eVoiceTransport, ePAYLOAD_X_NT_INFOREQ));

    // Without events over RTP both remain at no number, which also takes away a number set by an
    // earlier exchange.
    uint8_t uPayload = uRTP_NO_PAYLOAD_TYPE;
    uint8_t uReceived = uRTP_NO_PAYLOAD_TYPE;
    if (bByRtp)
    {
        const uint8_t uTheirs = GetPeerEventNumber();
        uReceived = Result().GetDynamicPayloadNumber(m_eVoiceTransport, ePAYLOAD_TELEPHONE_EVENT);
        // If the peer named 96 and the result has 101, we send as 96 when the setting is on and as
        // 101 when it is off. We receive as 101 in both cases.
        uPayload = uTheirs != 0 && m_pStorage->IsUseReceivedDtmfPayloadEnable() ? uTheirs : uReceived;
    }
    SetPayloadType(eENCODING_NAME_TELEPHONE_EVENT, uPayload);
    // Whatever its own number is, the peer may send them under ours.
    IRtpCtrl& rRtp = *m_pStorage->GetRtpCtrl();
    // This has to follow SetPayloadType, which gives one number to both directions and would
    // overwrite the separate one for receiving.
    if (rRtp.GetPayloadType(eENCODING_NAME_TELEPHONE_EVENT, Channel(), GetVoiceConnectionId(), eENCODING_MODE_RECV) !=
        uReceived)
    {
        rRtp.SetDynamicPayloadType(eENCODING_NAME_TELEPHONE_EVENT, uReceived, Channel(), GetVoiceConnectionId(),
                                   eENCODING_MODE_RECV);
    }

    m_options.m_bDtmfEncoderIsValid = m_options.m_bFlashTxValid = m_options.m_bFlashRxValid = true;
    m_options.m_bInbandDtmf = !bByRtp && !bOtherWay;
    m_options.m_bRtpDtmf = !bOtherWay;
    m_options.m_bRtpFlashTx = m_options.m_bRtpFlashGen =
        Result().IsTelephonyEventAdvertised(m_eVoiceTransport, uFLASH_EVENT, uFLASH_EVENT);
}

void CStream::ConfigureComfortNoise()
{
    const uint8_t uNumber = Result().GetDynamicPayloadNumber(m_eVoiceTransport, ePAYLOAD_CN);
    // Number 0 means that comfort noise was not agreed, and it is switched off. The static number
    // needs no mapping, just the switch; another one, say 98, is set as a dynamic payload.
    if (uNumber == 0 || uNumber == uRTP_PAYLOAD_TYPE_COMFORT_NOISE)
    {
        m_pStorage->GetRtpCtrl()->EnableComfortNoiseTransport(uNumber != 0, Channel(), GetVoiceConnectionId());
    }
    else
    {
        SetPayloadType(eENCODING_NAME_COMFORT_NOISE, uNumber);
    }
}

bool CStream::ModifyVoiceConnection(EConnectionMode eMode)
{
    // A secure call never runs without its keys.
    const bool bKeyless = m_eVoiceTransport == eTRANSPORT_SRTP && IsAudioNegotiated() && !Result().GetSrtpKeys();
    // Missing keys matter only if audio was agreed, so a secure connection can still be set to
    // rest during a call with fax alone.
    std::optional<CRtpLocalConnectionDescriptor> descriptor = bKeyless ? std::nullopt : BuildLocalDescriptor(eMode);
    if (descriptor)
    {
        IRtpCtrl& rRtp = *m_pStorage->GetRtpCtrl();
        const CSocketAddr remote = GetRemoteAddress(Audio());
        SipCallTrace(eTRACE_DEBUG, "- Remote IP address(%s)", remote.GetAddress(true).CStr());
        ConfigureDtmf();
        ConfigureComfortNoise();
        // The CNAME is set before the first start and then left alone, since it is to identify the
        // source for as long as the stream lives, even if a later exchange brings another local
        // address.
        if (m_eRtpState == eINACTIVE)
        {
            rRtp.SetCname(Channel(), GetVoiceConnectionId(), descriptor->m_localAddr.GetAddress(false));
        }
        if (JxSucceeded(rRtp.ModifyConnection(Channel(), GetVoiceConnectionId(), remote, *descriptor)))
        {
            // The engine has filled in the packet time it chose from the range; the statistics
            // report it when the call ends.
            m_uUsedPTime = descriptor->m_uSelectedPtimeMs;
            return true;
        }
    }
    SipCallTrace(eTRACE_ERROR, "- Failed to modify RTP.");
    return false;
}

// Start, pause and resume

bool CStream::StartRtp()
{
    // A stream already started is resumed or updated, so the caller need not know its state.
    // StartRtp and UnPauseRtpAndVoice call each other, but in different states, PAUSED here and
    // INACTIVE there, so this cannot go round in circles.
    if (IsStarted())
    {
        return m_eRtpState == ePAUSED ? UnPauseRtpAndVoice(false) : UpdateRtp(true);
    }
    // When we hold the call from the beginning, the connection begins inactive, yet the state
    // becomes OPEN as for any other start.
    if (m_eRtpState != eINACTIVE || !ModifyVoiceConnection(IsLocallyPaused() ? MODE_INACTIVE : GetActiveMode()))
    {
        SipCallTrace(eTRACE_ERROR, "- Failed to start RTP stream.");
        return false;
    }
    SetRtpState(eOPEN);
    StartVoice();
    return true;
}

bool CStream::UpdateRtp(bool bVoiceToo)
{
    if (m_eRtpState == ePAUSED)
    {
        return true; // Resuming takes what has been agreed by then.
    }
    if (!ModifyVoiceConnection(GetActiveMode()))
    {
        SipCallTrace(eTRACE_ERROR, "- Failed to modify stream.");
        return false;
    }
    if (bVoiceToo)
    {
        UpdateVoice();
    }
    return true;
}

bool CStream::PauseRtpAndVoice(bool bVoiceToo)
{
    // A stream not yet started counts as paused. This return leaves the voice path as it is, even
    // with bVoiceToo.
    if (m_eRtpState == eINACTIVE || m_eRtpState == ePAUSED)
    {
        return true;
    }
    if (m_eRtpState != eOPEN)
    {
        SipCallTrace(eTRACE_ERROR, "- Cannot PauseRtpAndVoice because the RTP state is %d.", m_eRtpState);
        return false;
    }
    if (!ModifyVoiceConnection(MODE_INACTIVE))
    {
        SipCallTrace(eTRACE_ERROR, "- Failed to pause RTP stream.");
        return false;
    }
    SetRtpState(ePAUSED);
    if (bVoiceToo)
    {
        StopVoice();
    }
    return true;
}

bool CStream::UnPauseRtpAndVoice(bool bWithoutT38)
{
    if (m_eRtpState == eINACTIVE)
    {
        return StartRtp();
    }
    // An open stream is refused, not ignored: whoever wants to change one calls UpdateRtp or
    // pauses it first.
    if (m_eRtpState != ePAUSED || !ModifyVoiceConnection(GetActiveMode()))
    {
        SipCallTrace(eTRACE_ERROR, "- Failed to unpause RTP stream.");
        return false;
    }
    SetRtpState(eOPEN);
    UpdateVoice(bWithoutT38);
    return true;
}

bool CStream::RestartInRtp(bool bWithoutT38)
{
    if ((m_eRtpState == eOPEN && !PauseRtpAndVoice(true)) || !StopT38(false))
    {
        return false;
    }
    // A stream that was already paused has skipped the pause above, so its voice path may still be
    // running and must end before it is started anew for RTP.
    StopVoice();
    return UnPauseRtpAndVoice(bWithoutT38);
}

bool CStream::SetNewChannelId(unsigned uChannelId)
{
    // With no connection there is nothing to move, and the number alone is taken over.
    if (uChannelId == m_uChannelId || !HasConnection())
    {
        m_uChannelId = uChannelId;
        return true;
    }
    if (IsT38InUse())
    {
        SipCallTrace(eTRACE_ERROR, "- Cannot applies a new channel ID because the T38 is open.");
        return false;
    }
    // Until an answer chooses there may be two. Both rest then, so neither can fail alone.
    const auto forEachOpen = [this](auto operation) {
        return std::ranges::all_of(ms_aeAUDIO_TRANSPORTS, [&](ETransportProtocol eTransport) {
            return !m_abOpen[eTransport] || JxSucceeded(operation(GetConnectionId(eTransport)));
        });
    };
    IRtpCtrl& rRtp = *m_pStorage->GetRtpCtrl();
    const auto bindTo = [&](unsigned uTo) {
        return forEachOpen([&](uint32_t uId) { return rRtp.BindConnection(uId, static_cast<uint16_t>(uTo)); });
    };
    // Comes before the voice and T.38 are stopped, so a refusal by the engine leaves both running
    // on the old channel.
    if (!forEachOpen([&](uint32_t uId) { return rRtp.UnbindConnection(uId); }))
    {
        SipCallTrace(eTRACE_ERROR, "- Cannot applies a new channel ID because the a stream cannot be unbinded.");
        return false;
    }

    // The voice path and a T.38 session belong to their channel.
    const bool bHadVoice = m_bVoiceStarted;
    // Both are noted before the stops below, which change what they are read from.
    const bool bHadT38 = m_eT38State == eT38_OPEN_IN_ADVANCE;
    StopVoice();
    StopT38(false);

    const bool bMoved = bindTo(uChannelId);
    if (bMoved)
    {
        SipCallTrace(eTRACE_INFO, "- Change channel ID to %u.", uChannelId);
        // Changed only after binding has succeeded: the stops above need the old channel, and so
        // does the way back. If a move from 1 to 2 fails, the connections are bound to 1 again,
        // the voice restarts there, and the result is false.
        m_uChannelId = uChannelId;
    }
    else
    {
        SipCallTrace(eTRACE_ERROR, "- Cannot applies a new channel ID because the a stream cannot be binded.");
        if (!bindTo(m_uChannelId))
        {
            SipCallTrace(eTRACE_ERROR, "- Cannot rebind to old channel ID.");
        }
    }

    // Runs after success and failure alike, on the channel that m_uChannelId names by now.
    if (bHadVoice)
    {
        StartVoice();
    }
    if (bHadT38)
    {
        OpenT38Port(); // On the port that the peer knows.
    }
    else if (m_eT38State == eT38_CLOSED)
    {
        // A closed T.38 session has no port in use, so the configuration takes the one of the
        // current channel for the next description.
        Configuration().SetPort(stT38_IMAGE, Caps().GetT38Port(m_uChannelId));
    }
    return bMoved;
}

} // namespace JxTech
