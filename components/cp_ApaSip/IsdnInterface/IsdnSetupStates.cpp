/*
 * Carries a call from its set-up until it is answered: one state lasts until a side rings, the
 * other from then to the answer. Events of the IP side and messages of the ISDN side both come in
 * as overrides and go out as requests to m_rProtocol, often followed by a change of state. What
 * must outlast a state, such as the proceeding, the agreed channel and the in-band flags, is kept
 * in the call context m_rCall. The first response of the exchange has to settle channel and
 * capability before it is handled, and a delayed proceeding has to leave before any news but busy.
 */
#include "IsdnInterface/IsdnCallStates.h"

#include "IsdnIe/CIsdnIeChannelIdentification.h"
#include "IsdnInterface/CIsdnResourceManager.h"

namespace JxTech
{

namespace IsdnCall
{

namespace
{

// A state in which the call has been offered and not answered.
class CUnansweredState : public CDtmfSendingState
{
protected:
    using CDtmfSendingState::CDtmfSendingState;

    // Takes only a diversion and a rerouteing itself, each with its new destination. Any other
    // message goes on to the base class, so a further kind needs its own test before that last
    // call.
    void CallMessage(unsigned uCallId, const ICallMessageInfo* pInfo) override
    {
        if (const auto* const pDiversion = CallInfoAs<CCallMessageInfoCallDiversion>(pInfo))
        {
            return m_rProtocol.SendFacDivertLegInfoRequest(m_rCall, pDiversion->GetDestination());
        }
        if (const auto* const pRerouteing = CallInfoAs<CCallMessageInfoCallRerouteing>(pInfo))
        {
            return HandleCmCallRerouteing(pRerouteing->GetDestination());
        }
        CDtmfSendingState::CallMessage(uCallId, pInfo);
    }

    // Merges a diversion into a copy of the destination's properties, so the response can name it
    // while the call's own properties stay as they are. Both states answer through this method.
    void Answer(const ICallConnectInfo* pInfo, bool bInband)
    {
        CCallProperties answer = m_rCall.GetDstProperties();
        if (const auto* const pDiversion = CallInfoAs<CCallConnectInfoCallDiversion>(pInfo))
        {
            answer.Merge(pDiversion->GetDiversion());
        }
        m_rProtocol.SendSetupResponse(m_rCall, answer, bInband);
        // The network side is through once its response is sent. A user side has to wait for the
        // network to acknowledge the connect, and so passes through the connecting state first.
        TransitionTo(m_rConfig.ActsAsNetwork() ? eISDN_CALL_ACTIVE : eISDN_CALL_CONNECTING);
    }
};

class CCallSetupState final : public CUnansweredState
{
public:
    explicit CCallSetupState(CIsdnCallContext& rCall) : CUnansweredState(rCall, "CallSetup") {}

    void EntryAction() override
    {
        m_rCall.m_bIpListens = true;
        // The lock lasts until the end of this statement and no longer, so Offer runs without it
        // when it calls into the call interface. If the call has left the table already, the
        // properties in the context stay as they were.
        if (const CCallTableLock table = m_rCall.LockTable(); CCall* const pCall = table->GetCall(m_rCall.m_uIpCallId))
        {
            // Cleared before the properties are copied, so that the table and the context both
            // start without the mark. Hairpin sets it to 1 when it starts the loopback.
            pCall->GetDstCallPeer()->GetProperties().SetPropertyInt(uCP_HAIRPINNED, 0);
            m_rCall.m_callingProperties = pCall->GetSrcCallPeer()->GetProperties();
            m_rCall.m_calledProperties = pCall->GetDstCallPeer()->GetProperties();
        }

        // An inbound call is offered to the IP side at once. An outbound one only waits for the
        // exchange, limited by the auto cancel timer, where a timeout of 0 means no limit.
        if (m_rCall.m_bInbound)
        {
            Offer();
        }
        else if (m_rConfig.m_uAutoCancelTimeoutMs != 0)
        {
            IsdnLineTrace(m_rCall, eTRACE_DEBUG, "Starting Auto cancel Timer for %d ms",
                          m_rConfig.m_uAutoCancelTimeoutMs);
            m_rCall.StartTimer(CIsdnCallContext::eTIMER_ID_AUTO_CANCEL_TIMEOUT, m_rConfig.m_uAutoCancelTimeoutMs);
        }
        m_rCall.SetBearerState(IIsdnInterfaceProvision::eB_SETTING_UP);
    }

    void Timer(unsigned uTimer) override
    {
        // Only the delay of the proceeding belongs to this state. All other timers, the auto
        // cancel among them, are left to the base class.
        if (uTimer != CIsdnCallContext::eTIMER_CALL_PROCEEDING_DELAY)
        {
            return CUnansweredState::Timer(uTimer);
        }
        IsdnCallTrace(m_rCall, eTRACE_WARNING, "CallProceeding timer expired.");
        SendPendingProceeding();
    }

    // Ringing becomes an alerting. A progress becomes the first of these that fits: a proceeding
    // if none has been sent, an alerting, or a progress request. After a proceeding, a progress
    // without sound is passed on only under eSEND_ALL; one with sound goes out as an alerting
    // under eSEND_ALERTING and as a progress request otherwise.
    void CallProgress(unsigned, const ICallProgressInfo* pInfo) override
    {
        if (const auto* const pRinging = CallInfoAs<CCallProgressInfoRinging>(pInfo))
        {
            SendPendingProceeding();
            // The flag only ever gets set here: once the IP side has announced sound, a later
            // event without it does not take that back. CAlertingState reads it to decide on its
            // own ringback.
            m_rCall.m_bIpRingingInband |= pRinging->m_bStreamOn;
            Alert(pRinging->GetProperties());
        }
        else if (const auto* const pProgress = CallInfoAs<CCallProgressInfoProgressing>(pInfo))
        {
            SendPendingProceeding();
            m_rCall.m_bIpProgressInband |= pProgress->m_bStreamOn;
            // Nothing was pending and nothing has been sent, so the proceeding itself carries the
            // news and its in-band mark, and no separate progress follows.
            if (m_rCall.m_eProceeding != EProceeding::eSENT)
            {
                SendProceeding(m_rCall.m_bIpProgressInband);
            }
            else if (pProgress->m_bStreamOn && m_rConfig.m_eSendProgress == CIsdnInterfaceConfig::eSEND_ALERTING)
            {
                Alert(pProgress->GetProperties());
            }
            else if (pProgress->m_bStreamOn || m_rConfig.m_eSendProgress == CIsdnInterfaceConfig::eSEND_ALL)
            {
                m_rProtocol.SendProgressRequest(m_rCall, pProgress->GetProperties(), m_rCall.m_bIpProgressInband);
            }
        }
    }

    void CallConnect(unsigned, const ICallConnectInfo* pInfo) override
    {
        // An answer without ringing can overtake the delay. The proceeding has to leave first,
        // since it would make no sense to the exchange after the response.
        SendPendingProceeding();
        Answer(pInfo, true);
    }

    void CallRelease(unsigned, unsigned uCause, const ICallReleaseInfo*) override
    {
        // The line behind this one is full. Only when it is called busy does the exchange forward the call.
        if (uCause == uCAUSE_NO_CIRCUIT && m_rCall.m_bInbound && m_rConfig.ActsAsUser())
        {
            uCause = uCAUSE_USER_BUSY;
        }
        // Tests the cause as rewritten above, so a full line behind this one also counts as busy.
        // With a proceeding still delayed, a busy call gets just the disconnect with cause 17,
        // while any other cause sends the proceeding first.
        if (uCause != uCAUSE_USER_BUSY)
        {
            SendPendingProceeding();
        }
        HandleIpCallRelease(uCause);
    }

    // The five responses to a set-up share HandleResponse, because whichever comes first must
    // settle the channel. Facilities and the clearing messages skip that check, as they may come
    // before a channel is agreed.
    void IsdnMessage(const CIsdnCCbMessage& rMessage) override
    {
        switch (rMessage.m_ePrimitive)
        {
        case eISDN_ALERTING_INDICATION:
        case eISDN_MORE_INFO_INDICATION:
        case eISDN_PROCEEDING_INDICATION:
        case eISDN_PROGRESS_INDICATION:
        case eISDN_SETUP_CONFIRM:
            return HandleResponse(rMessage.m_ePrimitive, rMessage.m_ies);
        case eISDN_FACILITY_INDICATION:
            return HandleIsdnFacility(rMessage.m_ies);
        case eISDN_RELEASE_INDICATION:
            return IsExchangeSilent(rMessage.m_ies) ? m_rCall.ReleaseCall(eISDN_CAUSE_NETWORK_OUT_OF_ORDER)
                                                    : HandleOther(rMessage);
        case eISDN_DISCONNECT_INDICATION:
            // Read before the common handling, so that it already knows what the disconnect
            // announces.
            ReadTones(rMessage.m_ies, false);
            [[fallthrough]];
        default:
            return HandleOther(rMessage);
        }
    }

private:
    // The stack says the same of a called party that does not respond. There a hunt ends; here the next line may do.
    bool IsExchangeSilent(const CIsdnIes& rIes) const
    {
        // m_bChannelIdSent turns true with the first response that settles the channel, so it
        // tells whether the exchange has reacted at all. Cause 18 before that is reported as 38,
        // network out of order; after a proceeding it stays 18.
        return m_rConfig.ActsAsUser() && !m_rCall.m_bInbound && !m_rCall.m_bChannelIdSent &&
               GetCause(rIes) == uCAUSE_NO_USER_RESPONDING;
    }

    void Offer()
    {
        m_rCall.SetBChannelConnected(true);
        m_rEnv.m_pCallInterface->CallSetup(m_rCall.m_uIpCallId);
        // A call that has waited for its facility may have had its proceeding before it came into
        // this state, and must not get a second one.
        if (m_rCall.m_eProceeding == EProceeding::eSENT)
        {
            return;
        }
        // Without a delay the proceeding leaves now. Otherwise it is marked eDELAYED, and either
        // the timer sends it or SendPendingProceeding does so ahead of the first news.
        if (m_rConfig.m_uCallProceedingDelayMs == 0)
        {
            return SendProceeding(false);
        }
        IsdnLineTrace(m_rCall, eTRACE_DEBUG, "Starting CallProceeding Timer for %d ms",
                      m_rConfig.m_uCallProceedingDelayMs);
        m_rCall.StartTimer(CIsdnCallContext::eTIMER_CALL_PROCEEDING_DELAY, m_rConfig.m_uCallProceedingDelayMs);
        m_rCall.m_eProceeding = EProceeding::eDELAYED;
    }

    void SendProceeding(bool bInband)
    {
        m_rProtocol.SendCallProceedingRequest(m_rCall, bInband);
        m_rCall.m_eProceeding = EProceeding::eSENT;
    }

    // Turns eDELAYED into eSENT and does nothing in any other case, so it can be called before
    // every message. With a delay of 60000 ms and a phone that rings at once, the exchange gets
    // the proceeding and then the alerting, and the stopped timer adds no second proceeding.
    void SendPendingProceeding()
    {
        if (m_rCall.m_eProceeding == EProceeding::eDELAYED)
        {
            m_rCall.StopTimer(CIsdnCallContext::eTIMER_CALL_PROCEEDING_DELAY);
            SendProceeding(false);
        }
    }

    void Alert(const CCallProperties& rProperties)
    {
        m_rProtocol.SendAlertingRequest(m_rCall, rProperties);
        TransitionTo(eISDN_CALL_ALERTING);
    }

    void HandleResponse(EIsdnPrimitive ePrimitive, const CIsdnIes& rIes)
    {
        const unsigned uCause = GetCause(rIes, uCAUSE_NONE);
        // The check comes before the dispatch, so a response that fails it never reaches the IP
        // side as ringing or answer. The call is then disconnected with the cause found and waits
        // for its release.
        if (const unsigned uFailure = CheckResponse(rIes, uCause); uFailure != uCAUSE_NONE)
        {
            m_rProtocol.SendDisconnectRequest(m_rCall, uFailure, false);
            return TransitionTo(eISDN_CALL_AWAIT_RELEASING);
        }
        switch (ePrimitive)
        {
        case eISDN_ALERTING_INDICATION:
            return HandleIsdnAlerting(rIes);
        case eISDN_PROCEEDING_INDICATION:
            return HandleIsdnProceeding();
        case eISDN_PROGRESS_INDICATION:
            return HandleIsdnProgress(uCause, rIes);
        case eISDN_SETUP_CONFIRM:
            return HandleIsdnConnect(rIes);
        default:
            // IsdnMessage lets five primitives in here, so what is left is
            // eISDN_MORE_INFO_INDICATION, the SETUP ACKNOWLEDGE.
            return HandleSetupAcknowledge();
        }
    }

    void HandleSetupAcknowledge()
    {
        if (!m_rCall.m_bInbound)
        {
            if (m_rConfig.m_bSendingComplete)
            {
                IsdnCallTrace(m_rCall, eTRACE_DEBUG, "Received SETUP ACKNOWLEDGE ISDN message for IP-initiated call!");
            }
            // In QSIG the acknowledgement itself counts as in-band information, so the channel is
            // opened now and not with a later progress.
            if (m_rConfig.IsQsig())
            {
                m_rCall.m_bIsdnInbandInfo = true;
                m_rCall.SetBChannelConnected(true);
            }
            HandleIsdnProceeding();
        }
        TransitionTo(eISDN_CALL_OVERLAP_DIALING);
    }

    // Answers why the call cannot go on, or uCAUSE_NONE.
    unsigned CheckResponse(const CIsdnIes& rIes, unsigned uCause)
    {
        // The assignment inside the condition keeps the result, so the channel is negotiated until
        // it succeeds and never after that. AgreeOnChannel clears uCause when the message names a
        // channel: a refused channel then always gives cause 6, whereas a response that names none
        // keeps the cause it brought, if any.
        if (!m_rCall.m_bChannelIdSent && !(m_rCall.m_bChannelIdSent = AgreeOnChannel(rIes, uCause)))
        {
            return uCause == uCAUSE_NONE ? unsigned{eISDN_CAUSE_CHANNEL_UNACCEPTABLE} : uCause;
        }
        if (!m_rCall.m_bBearerCapValidated && !AgreeOnCapability(rIes))
        {
            return uCAUSE_NONE;
        }

        PreConfigureVoicePath();
        ReadTones(rIes, true);
        if (m_rConfig.m_bInbandToneGeneration && m_rCall.m_bearerCap.m_bInBandNegotiation)
        {
            m_rCall.SetBChannelConnected(true);
        }

        // Held until the method returns, because pCall points into the table and is used down to
        // the hairpinning.
        const CCallTableLock table = m_rCall.LockTable();
        CCall* const pCall = table->GetCall(m_rCall.m_uIpCallId);
        // The call has left the table while the exchange was answering. There is nobody to connect
        // any more, so the ISDN side is cleared with its own cause or, lacking one, with
        // interworking.
        if (pCall == nullptr)
        {
            IsdnCallTrace(m_rCall, eTRACE_DEBUG, "Failed to adjust call properties!");
            return uCause == uCAUSE_NONE ? uCAUSE_INTERWORKING : uCause;
        }
        pCall->GetSrcCallPeer()->GetProperties().SetPropertyInt(uCP_CCC, m_rCall.m_bearerCap.m_eLayer1);
        pCall->GetSrcCallPeer()->GetProperties().SetPropertyInt(uCP_ITC, m_rCall.m_bearerCap.m_eTransferCapability);
        m_rCall.PublishEndpoint(*pCall);
        if (!Hairpin(*pCall))
        {
            IsdnCallTrace(m_rCall, eTRACE_DEBUG, "Failed hairpinning channels!");
            return uCAUSE_INTERWORKING;
        }
        return uCAUSE_NONE;
    }

    bool AgreeOnChannel(const CIsdnIes& rIes, unsigned& ruCause) const
    {
        const auto vecpIds = rIes.GetIes<CIsdnIeChannelIdentification>();
        // Wants exactly one element that names at least one channel. Without it the network side
        // goes on with the channel it has reserved, while a user side may not assume one and
        // refuses.
        if (vecpIds.size() != 1 || vecpIds.front()->GetChannelSet().empty())
        {
            return m_rConfig.ActsAsNetwork(); // Its own choice stands.
        }
        const std::vector<int>& rvecChannels = vecpIds.front()->GetChannelSet();
        if (rvecChannels.size() > 1)
        {
            IsdnLineTrace(m_rCall, eTRACE_WARNING, "Multiple channels indicated, using only the first!");
        }
        ruCause = uCAUSE_NONE;
        // The reserved channel is accepted as it is. Another one is taken only if this side has
        // not insisted on its own and the swap succeeds: a call on stack channel 0 whose response
        // names 1 moves there, but fails when m_bExclusiveChannel is set.
        if (rvecChannels.front() == static_cast<int>(m_rCall.GetIsdnBearer()->m_uStackBearerId) ||
            (!m_rCall.m_bExclusiveChannel && CIsdnResourceManager::SwapBChannels(m_rCall, rvecChannels.front())))
        {
            return true;
        }
        IsdnLineTrace(m_rCall, eTRACE_WARNING, "Channel negotiation failed!");
        return false;
    }

    bool AgreeOnCapability(const CIsdnIes& rIes) const
    {
        // Has to be read before the validation, which can change the capability of the call. The
        // two warnings below compare before and after.
        const bool bWasDigital = m_rCall.IsUnrestrictedDigital();
        if (unsigned uCause = uCAUSE_NONE; !m_rCall.ValidateBearerCaps(rIes, uCause))
        {
            IsdnLineTrace(m_rCall, eTRACE_WARNING, "Expected Bearer Capabilities not found!");
            return false;
        }
        m_rCall.m_bBearerCapDue = false;
        if (m_rCall.IsUnrestrictedDigital() && !bWasDigital)
        {
            IsdnCallTrace(m_rCall, eTRACE_WARNING, "ITC has changed to Unrestricted Digital.");
        }
        else if (!m_rCall.IsUnrestrictedDigital() && bWasDigital)
        {
            IsdnCallTrace(m_rCall, eTRACE_WARNING, "ITC has changed from Unrestricted Digital to %d.",
                          m_rCall.m_bearerCap.m_eTransferCapability);
        }
        return true;
    }

    // The destination does it, once.
    bool Hairpin(CCall& rCall) const
    {
        // True also when there is nothing to do: no hairpin, a loopback already started, or a leg
        // that is not the destination's. False comes only from StartLoopback. The mark is set
        // before the loopback is tried, so a later response does not try again. The caller must
        // hold the lock of the table.
        CCallProperties& rDestination = rCall.GetDstCallPeer()->GetProperties();
        if (!m_rCall.IsIsdnIsdnHairpinnedCall(&rCall) || rDestination.GetInt(uCP_HAIRPINNED) == 1 ||
            rDestination.GetInt(uCP_CHANNEL_ID) != static_cast<int>(m_rCall.GetEndpoint()))
        {
            return true;
        }
        rDestination.SetPropertyInt(uCP_HAIRPINNED, 1);
        return m_rCall.StartLoopback(m_rCall.GetEndpoint(),
                                     rCall.GetSrcCallPeer()->GetProperties().GetInt(uCP_CHANNEL_ID));
    }
};

class CAlertingState final : public CUnansweredState
{
public:
    explicit CAlertingState(CIsdnCallContext& rCall) : CUnansweredState(rCall, "Alerting") {}

    void EntryAction() override
    {
        m_rCall.m_bTonePlaying = m_rCall.m_bInbandTones;
        if (!m_rCall.m_bTonePlaying)
        {
            return;
        }
        // Sound from the IP side makes a ringback of our own needless. With
        // m_bRingbackWithoutMedia the announcement alone is not enough: the ringback fills the
        // silence until RTP has really arrived.
        if (HasIpSound())
        {
            if (!m_rConfig.m_bRingbackWithoutMedia || m_rCall.m_bRtpReceived)
            {
                return;
            }
            IsdnCallTrace(m_rCall, eTRACE_DEBUG, "Playing local ringback since no RTP has been received yet.");
        }
        // Exactly one of the two flags is set, according to which side has made the call.
        m_rCall.PlayTone(CToneProvision::eRINGBACK, m_rCall.m_bInbound, !m_rCall.m_bInbound);
    }

    void ExitAction() override
    {
        // Whichever way the state is left, by answer or by release, the ringback must not run on
        // into the next one.
        StopRingback();
        CUnansweredState::ExitAction();
    }

    void Timer(unsigned uTimer) override
    {
        // Of the timers only the pause between digits still has work here. One left over from the
        // set-up is traced and has no effect.
        uTimer == CIsdnCallContext::eTIMER_DTMF_PAUSE
            ? CUnansweredState::Timer(uTimer)
            : IsdnCallTrace(m_rCall, eTRACE_WARNING, "Unexpected layer 4 timer ID %d received by state %s.", uTimer,
                            Name());
    }

    void RtpReceived() override
    {
        IsdnCallTrace(m_rCall, eTRACE_DEBUG, "Event RtpReceived in state %s. Stopping ringback tone.", Name());
        m_rCall.m_bRtpReceived = true;
        // The flag above is set in any case, but the tone stops only where it was a stopgap for
        // announced sound. If the IP side has announced none, packets alone do not end the
        // ringback.
        if (m_rConfig.m_bRingbackWithoutMedia && HasIpSound())
        {
            StopRingback();
        }
    }

    // Passes progress on for inbound calls only, since only there is the ISDN side the caller.
    // Once the IP side sends sound, the local ringback would cover it.
    void CallProgress(unsigned, const ICallProgressInfo* pInfo) override
    {
        if (const auto* const pProgress = CallInfoAs<CCallProgressInfoProgressing>(pInfo);
            pProgress != nullptr && m_rCall.m_bInbound)
        {
            m_rCall.m_bIpProgressInband |= pProgress->m_bStreamOn;
            m_rProtocol.SendProgressRequest(m_rCall, pProgress->GetProperties(), m_rCall.m_bIpProgressInband);
            if (pProgress->m_bStreamOn)
            {
                StopRingback();
            }
        }
    }

    void CallConnect(unsigned, const ICallConnectInfo* pInfo) override { Answer(pInfo, false); }

    void IsdnMessage(const CIsdnCCbMessage& rMessage) override
    {
        const CIsdnIes& rIes = rMessage.m_ies;
        // Done for every message and before the switch, so that a facility or a progress can end
        // the ringback as well as an answer can.
        ReadTones(rIes, true);
        if (!m_rCall.m_bInbandTones)
        {
            StopRingback(); // Now the network lets the caller hear something.
        }
        switch (rMessage.m_ePrimitive)
        {
        // An unanswered call cannot be held. The request is refused explicitly and the call goes
        // on ringing.
        case eISDN_HOLD_INDICATION:
            m_rProtocol.SendHoldReject(m_rCall, eISDN_CAUSE_WRONG_CALL_STATE);
            return IsdnCallRefTrace(m_rCall, eTRACE_WARNING,
                                    "Call %d Hold indication rejected. Invalid call state (Alerting).",
                                    m_rCall.m_uIpCallId);
        case eISDN_PROGRESS_INDICATION:
            return HandleIsdnProgress(GetCause(rIes, uCAUSE_NONE), rIes);
        case eISDN_SETUP_CONFIRM:
            return HandleIsdnConnect(rIes);
        case eISDN_FACILITY_INDICATION:
            return HandleIsdnFacility(rIes);
        default:
            return HandleOther(rMessage, eTRACE_WARNING);
        }
    }

private:
    // False for every outbound call: there the IP side is the caller, and its sound is no
    // ringback. EntryAction then plays the tone whenever tones are due.
    bool HasIpSound() const
    {
        return m_rCall.m_bInbound && (m_rCall.m_bIpRingingInband || m_rCall.m_bIpProgressInband);
    }
};

} // namespace

TState CreateCallSetup(CIsdnCallContext& rCall)
{
    return std::make_unique<CCallSetupState>(rCall);
}

TState CreateAlerting(CIsdnCallContext& rCall)
{
    return std::make_unique<CAlertingState>(rCall);
}

} // namespace IsdnCall

} // namespace JxTech
