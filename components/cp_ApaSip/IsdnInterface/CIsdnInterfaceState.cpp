#include "IsdnInterface/CIsdnInterfaceState.h"

#include "Architecture/CTransition.h"
#include "IsdnIe/CIsdnIeChannelIdentification.h"
#include "IsdnIe/TextIes.h"
#include "IsdnInterface/CIsdnResourceManager.h"
#include "IsdnInterface/IsdnFacilities.h"

namespace JxTech
{

using namespace IsdnFacilities;

void CIsdnInterfaceState::TransitionTo(EIsdnCallState eTarget) const
{
    CTransition transition(&m_rCall.GetCurrentState(), &m_rCall.GetState(eTarget));
    transition.ExitState();
    transition.EnterState();
}

// The events

template <typename... TParameters, typename... TArguments>
void CIsdnInterfaceState::PassOn(const char* pszEvent, void (CIsdnInterfaceState::*pfnEvent)(TParameters...),
                                 TArguments&&... arguments)
{
    auto* const pParent = static_cast<CIsdnInterfaceState*>(GetParent());
    if (pParent == nullptr)
    {
        return IsdnCallTrace(m_rCall, eTRACE_WARNING, "Event %s was not handled", pszEvent);
    }
    IsdnCallTrace(m_rCall, eTRACE_DEBUG,
                  "Event %s was not handled by state \"%s\", send the event to his parent \"%s\"", pszEvent, Name(),
                  pParent->Name());
    (pParent->*pfnEvent)(arguments...);
}

void CIsdnInterfaceState::DtmfDetected(char cDigit)
{
    PassOn("DtmfDetected", &CIsdnInterfaceState::DtmfDetected, cDigit);
}

void CIsdnInterfaceState::DialDtmfStringTerminated()
{
    PassOn("DialDtmfStringTerminated", &CIsdnInterfaceState::DialDtmfStringTerminated);
}

void CIsdnInterfaceState::RtpReceived()
{
    IsdnCallTrace(m_rCall, eTRACE_DEBUG, "Event RtpReceived was not handled by state \"%s\", setting flag anyway.",
                  Name());
    m_rCall.m_bRtpReceived = true;
}

void CIsdnInterfaceState::CallSetup(unsigned uCallId)
{
    PassOn("CallSetup", &CIsdnInterfaceState::CallSetup, uCallId);
}

void CIsdnInterfaceState::CallProgress(unsigned uCallId, const ICallProgressInfo* pInfo)
{
    PassOn("CallProgress", &CIsdnInterfaceState::CallProgress, uCallId, pInfo);
}

void CIsdnInterfaceState::CallConnect(unsigned uCallId, const ICallConnectInfo* pInfo)
{
    PassOn("CallConnect", &CIsdnInterfaceState::CallConnect, uCallId, pInfo);
}

void CIsdnInterfaceState::CallRelease(unsigned uCallId, unsigned uCause, const ICallReleaseInfo* pInfo)
{
    PassOn("CallRelease", &CIsdnInterfaceState::CallRelease, uCallId, uCause, pInfo);
}

void CIsdnInterfaceState::CallMessage(unsigned uCallId, const ICallMessageInfo* pInfo)
{
    CString strEvent;
    strEvent.Format(0, "CallMessage (0x%x)", pInfo == nullptr ? 0x100 : pInfo->GetType());
    PassOn(strEvent.CStr(), &CIsdnInterfaceState::CallMessage, uCallId, pInfo);
}

void CIsdnInterfaceState::IsdnMessage(const CIsdnCCbMessage& rMessage)
{
    PassOn("IsdnMessage", &CIsdnInterfaceState::IsdnMessage, rMessage);
}

void CIsdnInterfaceState::Timer(unsigned uTimer)
{
    PassOn(("Timer " + std::to_string(uTimer)).c_str(), &CIsdnInterfaceState::Timer, uTimer);
}

void CIsdnInterfaceState::ValidNumberReceived(const CCallProperties& rCalled)
{
    PassOn("ValidNumberReceived", &CIsdnInterfaceState::ValidNumberReceived, rCalled);
}

void CIsdnInterfaceState::InvalidNumberReceived()
{
    PassOn("InvalidNumberReceived", &CIsdnInterfaceState::InvalidNumberReceived);
}

void CIsdnInterfaceState::CancelCall(unsigned uCause)
{
    m_rCall.ReleaseIpCall(uCause);
    CallRelease(m_rCall.m_uIpCallId, uCause, nullptr);
}

void CIsdnInterfaceState::Unhandled(const CIsdnCCbMessage& rMessage, ESyslogTracesLevel eLevel) const
{
    const char* const pszPrimitive = CIsdnCCbMessage::ConvertPrimitiveToText(rMessage.m_ePrimitive);
    m_rCall.m_rIf.Notify(eISDN_NOTE_UNHANDLED_MESSAGE, {CString(pszPrimitive)});
    IsdnTrace(eLevel, "L%d B%d R%d - Received unhandled ISDN message \"%s\" in state %s.", m_rCall.GetLineId(),
              m_rCall.GetBChannel(), rMessage.m_call.m_nCallRef, pszPrimitive, Name());
}

void CIsdnInterfaceState::UnhandledTimer(unsigned uTimer, ESyslogTracesLevel eLevel) const
{
    IsdnCallTrace(m_rCall, eLevel, "Unhandled timer ID %d received by state %s, ignoring.", uTimer, Name());
}

// What the line says

void CIsdnInterfaceState::ReadTones(const CIsdnIes& rIes, bool bConnect) const
{
    CIsdnProtocolCtrl::CheckIeSignal(m_rCall, rIes);
    CIsdnProtocolCtrl::CheckIeProgressInd(m_rCall, rIes);
    if (bConnect && !m_rCall.m_eSignalReceived && m_rCall.m_bIsdnInbandInfo)
    {
        m_rCall.SetBChannelConnected(true);
    }
}

unsigned CIsdnInterfaceState::GetCause(const CIsdnIes& rIes, unsigned uOtherwise) const
{
    return CIsdnProtocolCtrl::CheckIeCause(m_rCall, rIes, uOtherwise);
}

void CIsdnInterfaceState::HandleOther(const CIsdnCCbMessage& rMessage, ESyslogTracesLevel eUnhandled)
{
    switch (rMessage.m_ePrimitive)
    {
    case eISDN_DISCONNECT_INDICATION:
        return HandleIsdnDisconnect(rMessage.m_ies);

    // After each of these the stack has forgotten the call.
    case eISDN_RELEASE_INDICATION:
    case eISDN_RELEASE_CONFIRM:
    case eISDN_REJECT_INDICATION:
        return m_rCall.ReleaseCall(GetCause(rMessage.m_ies));

    case eISDN_HOLD_INDICATION: // Without an answer the stack would refuse every later one.
        m_rProtocol.SendHoldReject(m_rCall, eISDN_CAUSE_WRONG_CALL_STATE);
        return Unhandled(rMessage, eUnhandled);

    case eISDN_TIMEOUT_INDICATION:
        if (rMessage.m_eTimer != eISDN_TIMER_NONE)
        {
            return HandleIsdnTimeout(rMessage.m_eTimer);
        }
        if (m_rCall.IsIn(eISDN_CALL_OVERLAP_DIALING) || m_rCall.IsIn(eISDN_CALL_SETUP) ||
            m_rCall.IsIn(eISDN_CALL_ALERTING) || m_rCall.IsIn(eISDN_CALL_CONNECTING))
        {
            return;
        }
        [[fallthrough]];
    default:
        return Unhandled(rMessage, eUnhandled);
    }
}

void CIsdnInterfaceState::HandleIsdnDisconnect(const CIsdnIes& rIes)
{
    const unsigned uCause = GetCause(rIes);
    m_rCall.StopAllTimers();
    if (m_rCall.MayHuntOn(uCause))
    {
        LeaveCaller(uCause);
    }
    if (!m_rCall.m_bIpListens)
    {
        m_rProtocol.SendReleaseRequest(m_rCall, uCAUSE_NORMAL_CLEARING, false);
        return TransitionTo(eISDN_CALL_AWAIT_RELEASING);
    }

    // Only the sound that comes with the DISCONNECT itself is worth waiting for.
    m_rCall.m_bIsdnInbandInfo = false;
    m_rCall.m_eSignalReceived.reset();
    ReadTones(rIes, true);
    if (m_rCall.m_eSignalReceived || m_rCall.m_eSignalPlaying)
    {
        m_rCall.PlaySignal(m_rCall.m_eSignalReceived.value_or(eISDN_SIGNAL_TONES_OFF));
    }
    auto pAoc = m_rCall.IsAocEValid() ? std::make_unique<CCallProperties>(std::exchange(m_rCall.m_aocEProperties, {}))
                                      : nullptr;
    bool bInband = false;
    if (m_rConfig.ActsAsUser() && (!m_rCall.m_bInbound || m_rCall.IsIn(eISDN_CALL_ACTIVE)))
    {
        m_rCall.StartTimer(CIsdnCallContext::eTIMER_ID_LATE_DISCONNECT);
        bInband = m_rCall.GetIsdnBearer() != nullptr && (m_rCall.m_bIsdnInbandInfo || m_rCall.m_eSignalPlaying);
    }
    IsdnCallTrace(m_rCall, eTRACE_DEBUG,
                  "Call Message Disconnect InbandInfo = %d, AocRequested = %d, AocECallProps = %p", bInband,
                  m_rCall.m_bAocRequested, static_cast<void*>(pAoc.get()));
    m_rCall.m_uReleaseCause = uCause;
    TellMessage<CCallMessageInfoDisconnect>(bInband, uCause, m_rCall.m_bAocRequested, std::move(pAoc));
    TransitionTo(eISDN_CALL_AWAIT_RELEASING);
}

void CIsdnInterfaceState::HandleIsdnTimeout(EIsdnL3TimerId eTimer)
{
    switch (eTimer)
    {
    case eISDN_T301:
        return GiveUpWaiting(uCAUSE_TIMER_EXPIRY);
    case eISDN_T302:
        m_rCall.m_commandDigits.Timer(CIsdnCallContext::eTIMER_INTER_DIGIT);
        return m_rCall.StartTimer(CIsdnCallContext::eTIMER_ID_LAST_DIGIT_OVERLAP);
    case eISDN_T305:
    case eISDN_T306:
        return m_rCall.StopAnyTone();
    case eISDN_T313:
        m_rCall.Notify(eISDN_NOTE_TIMER_EXPIRED_ONCE, "T313");
        return IsdnCallTrace(m_rCall, eTRACE_ERROR, "Layer 3 T313 expired in state %s, releasing call.", Name());
    default:
        return IsdnCallTrace(m_rCall, eTRACE_WARNING, "Unhandled layer 3 timer ID %d received by state %s! Ignoring.",
                             eTimer, Name());
    }
}

void CIsdnInterfaceState::HandleAutoCancelTimeout()
{
    m_rCall.Notify(eISDN_NOTE_AUTO_CANCEL);
    GiveUpWaiting(uCAUSE_NO_ANSWER);
}

void CIsdnInterfaceState::GiveUpWaiting(unsigned uIsdnCause)
{
    LeaveCaller(uCAUSE_NO_ANSWER);
    HandleIpCallRelease(uIsdnCause);
}

// He may go on to another destination, which needs his channel.
void CIsdnInterfaceState::LeaveCaller(unsigned uCause)
{
    m_rCall.DeHairpinChannels();
    m_rEnv.m_pCallInterface->CallRelease(m_rCall.m_uIpCallId, uCause, nullptr);
    m_rCall.m_bIpListens = false;
}

void CIsdnInterfaceState::HandleIsdnProceeding() const
{
    TellProgress(!m_rCall.m_bIsdnInbandInfo);
}

void CIsdnInterfaceState::TellProgress(bool bTrying, const CCallProperties& rProperties) const
{
    m_rCall.PlaySignal(m_rCall.m_eSignalReceived);
    m_rEnv.m_pCallInterface->CallProgress(m_rCall.m_uIpCallId, std::make_unique<CCallProgressInfoProgressing>(
                                                                   m_rCall.NotifCmInbandInfo(), rProperties, bTrying));
}

void CIsdnInterfaceState::HandleIsdnProgress(unsigned uCause, const CIsdnIes& rIes)
{
    CCallProperties diversion;
    HandleIsdnDiverting(rIes, diversion);
    TellProgress(false, diversion);
    if (uCause != uCAUSE_NONE && std::ranges::count(m_rConfig.m_vecAcceptedProgressCauses, uCause) == 0)
    {
        m_rCall.m_uReleaseCause = uCause;
        TellMessage<CCallMessageInfoDisconnect>(m_rCall.m_bIsdnInbandInfo || m_rCall.m_eSignalPlaying, uCause, false,
                                                nullptr);
        m_rCall.StartTimer(CIsdnCallContext::eTIMER_ID_LATE_PROGRESS_DISCONNECT);
        TransitionTo(eISDN_CALL_AWAIT_DISCONNECTING);
    }
}

void CIsdnInterfaceState::HandleIsdnAlerting(const CIsdnIes& rIes)
{
    m_rCall.PlaySignal(m_rCall.m_eSignalReceived);
    CCallProperties diversion;
    HandleIsdnDiverting(rIes, diversion);
    m_rEnv.m_pCallInterface->CallProgress(
        m_rCall.m_uIpCallId, std::make_unique<CCallProgressInfoRinging>(m_rCall.NotifCmInbandInfo(), diversion, false));
    TransitionTo(eISDN_CALL_ALERTING);
}

// Of the terminals on a bus another may answer than the one that was the first to ring, and whose channel the call has.
bool CIsdnInterfaceState::GoToChannelOfAnswer(const CIsdnIes& rIes) const
{
    const auto* const pId = rIes.GetIe<CIsdnIeChannelIdentification>();
    if (!m_rCall.m_ccbCall->m_bBroadcast || pId == nullptr || pId->GetChannelSet().empty() ||
        pId->GetChannelSet().front() == static_cast<int>(m_rCall.GetIsdnBearer()->m_uStackBearerId))
    {
        return true;
    }
    StopRingback();
    m_rCall.DeHairpinChannels();
    if (!CIsdnResourceManager::SwapBChannels(m_rCall, pId->GetChannelSet().front()))
    {
        return false;
    }
    PreConfigureVoicePath();
    m_rCall.HairpinChannels();
    return true;
}

void CIsdnInterfaceState::HandleIsdnConnect(const CIsdnIes& rIes)
{
    if (!GoToChannelOfAnswer(rIes))
    {
        m_rProtocol.SendDisconnectRequest(m_rCall, eISDN_CAUSE_CHANNEL_UNACCEPTABLE, false);
        return TransitionTo(eISDN_CALL_AWAIT_RELEASING);
    }
    m_rCall.UpdateCallPropIEConnectedNumber(rIes);
    CCallProperties diversion;
    m_rEnv.m_pCallInterface->CallConnect(
        m_rCall.m_uIpCallId,
        HandleIsdnDiverting(rIes, diversion) ? std::make_unique<CCallConnectInfoCallDiversion>(diversion) : nullptr);
    if (m_rConfig.IsNetworkSide())
    {
        m_rProtocol.SendSetupCompleteRequest(m_rCall);
    }
    TransitionTo(eISDN_CALL_ACTIVE);
}

// What the IP side says

void CIsdnInterfaceState::HandleIpCallRelease(unsigned uCause)
{
    m_rCall.m_bIpListens = false;
    m_rCall.StopAllTimers();
    StopRingback();
    if (!m_rCall.m_bInbound && !m_rCall.IsIn(eISDN_CALL_ACTIVE))
    {
        m_rCall.DeHairpinChannels(); // The caller may be on his way to another destination.
    }

    // QSIG has no tones after a DISCONNECT.
    if (m_rConfig.IsQsig() && m_rCall.m_bInbandTones && m_rCall.m_bInbound && !m_rCall.IsIn(eISDN_CALL_ACTIVE))
    {
        m_rCall.StartTimer(CIsdnCallContext::eTIMER_ID_LATE_PROGRESS_DISCONNECT);
        PlayReleaseTone(uCause);
        m_rProtocol.SendProgressRequest(m_rCall, m_rCall.GetDstProperties(), true, true, uCause);
        return TransitionTo(eISDN_CALL_AWAIT_DISCONNECTING);
    }

    const bool bInband = m_rConfig.ActsAsNetwork() && m_rCall.m_bInbandTones && m_rCall.GetIsdnBearer() != nullptr;
    if (bInband)
    {
        PlayReleaseTone(uCause);
    }
    m_rProtocol.SendDisconnectRequest(m_rCall, uCause, bInband);
    TransitionTo(eISDN_CALL_AWAIT_RELEASING);
}

bool CIsdnInterfaceState::ReleaseOnDisconnectMessage(unsigned uCallId, const ICallMessageInfo* pInfo)
{
    const auto* const pDisconnect = CallInfoAs<CCallMessageInfoDisconnect>(pInfo);
    if (pDisconnect != nullptr)
    {
        CallRelease(uCallId, pDisconnect->GetCause(), nullptr);
    }
    return pDisconnect != nullptr;
}

// The B channel

void CIsdnInterfaceState::PlayReleaseTone(unsigned uCause) const
{
    using P = CToneProvision;
    static constexpr std::pair<unsigned, P::EToneScenario> aTONES[] = {{uCAUSE_UNALLOCATED_NUMBER, P::eNO_SUCH_NUMBER},
                                                                       {uCAUSE_NO_USER_RESPONDING, P::eNO_SUCH_NUMBER},
                                                                       {uCAUSE_NUMBER_CHANGED, P::eNO_SUCH_NUMBER},
                                                                       {uCAUSE_NORMAL_CLEARING, P::eBUSY},
                                                                       {uCAUSE_USER_BUSY, P::eBUSY},
                                                                       {uCAUSE_CALL_REJECTED, P::eREJECTED},
                                                                       {uCAUSE_CONGESTION, P::eCONGESTION}};
    const auto it = std::ranges::find_if(aTONES, [=](const auto& rRow) { return rRow.first == uCause; });
    m_rCall.PlayTone(it == std::end(aTONES) ? P::eFAILURE : it->second, true, true);
}

void CIsdnInterfaceState::StopRingback() const
{
    if (std::exchange(m_rCall.m_bTonePlaying, false))
    {
        m_rCall.StopTone();
    }
}

void CIsdnInterfaceState::PreConfigureVoicePath() const
{
    if (m_rCall.IsUnrestrictedDigital())
    {
        return;
    }
    const EIsdnIeLayer1Protocol eLaw = m_rCall.m_bearerCap.m_eLayer1;
    const bool bULaw =
        eLaw == eLAYER1_G711_ULAW || (eLaw != eLAYER1_G711_ALAW && m_rConfig.m_ePreferredEncoding == eLAYER1_G711_ULAW);
    m_rEnv.m_rIsdnCtrl.SetPcmEncodingA(m_rCall.GetEndpoint(), bULaw ? ePCM_ENCODING_ULAW : ePCM_ENCODING_ALAW);
}

// Supplementary services

void CIsdnInterfaceState::HandleIsdnFacility(const CIsdnIes& rIes)
{
    if (CCallProperties diversion; HandleIsdnDiverting(rIes, diversion))
    {
        return TellMessage<CCallMessageInfoCallDiversion>(diversion);
    }
    HandleIsdnCallRerouteing(rIes);
    if (const CCallTableLock table = m_rCall.LockTable();
        CCall* const pCall = m_rCall.IsFree() ? nullptr : table->GetCall(m_rCall.m_uIpCallId))
    {
        HandleIsdnCallingName(rIes, pCall->GetSrcCallPeer()->GetProperties());
    }
}

bool CIsdnInterfaceState::HandleIsdnDiverting(const CIsdnIes& rIes, CCallProperties& rTo) const
{
    if (!m_rConfig.IsDss1())
    {
        return false;
    }
    bool bFound = false;
    for (const auto* const pFacility : rIes.GetIes<CIsdnIeFacility>())
    {
        const auto handle = [&](int nLeg, auto check) {
            IsdnCallTrace(m_rCall, eTRACE_DEBUG, "Handling ETSI DivertingLegInfo%d indication.", nLeg);
            bFound |= check(pFacility->m_invoke, rTo);
        };
        switch (pFacility->m_eTag)
        {
        case eFACILITY_DIVERTING_LEG_INFO1_IND:
            handle(1, CheckFacDivertLegInfo1);
            break;
        case eFACILITY_DIVERTING_LEG_INFO2_IND:
            handle(2, CheckFacDivertLegInfo2);
            break;
        case eFACILITY_DIVERTING_LEG_INFO3_IND:
            handle(3, CheckFacDivertLegInfo3);
            break;
        default:
            IsdnCallTrace(m_rCall, eTRACE_DEBUG, "Unknown ETSI diverting primitive value (%d) : Not handled.",
                          pFacility->m_eTag);
        }
    }
    return bFound;
}

void CIsdnInterfaceState::HandleIsdnCallRerouteing(const CIsdnIes& rIes)
{
    for (const auto* const pFacility : rIes.GetIes<CIsdnIeFacility>())
    {
        if (!m_rConfig.IsDss1() || m_rCall.IsFree())
        {
            return;
        }
        switch (pFacility->m_eTag)
        {
        case eFACILITY_REROUTEING_ACCEPTED:
            IsdnCallTrace(m_rCall, eTRACE_DEBUG, "Handling ETSI CallRerouteing confirm.");
            m_rCall.ReleaseCall(uCAUSE_NORMAL_UNSPECIFIED);
            break;
        case eFACILITY_REROUTEING_REFUSED:
            IsdnCallTrace(m_rCall, eTRACE_DEBUG, "Handling ETSI CallRerouteing reject.");
            RerouteCallLocally(m_rCall.m_rerouteingProperties);
            break;
        case eFACILITY_CALL_REROUTEING_IND:
            IsdnCallTrace(m_rCall, eTRACE_DEBUG, "Handling ETSI CallRerouteing indication.");
            if (CCallProperties request; CheckFacCallRerouteing(pFacility->m_invoke, request))
            {
                TellMessage<CCallMessageInfoCallRerouteing>(request);
            }
            break;
        default:
            IsdnCallTrace(m_rCall, eTRACE_DEBUG, "Unknown ETSI CallRerouteing primitive value (%d) : Not handled.",
                          pFacility->m_eTag);
        }
    }
}

void CIsdnInterfaceState::HandleCmCallRerouteing(const CCallProperties& rRequest)
{
    if (m_rConfig.IsNetworkSide())
    {
        return;
    }
    if (m_rConfig.m_eCallRerouting == CIsdnInterfaceInfo::eREROUTING_PROCESS_LOCALLY)
    {
        RerouteCallLocally(rRequest);
    }
    else if (m_rConfig.m_eCallRerouting == CIsdnInterfaceInfo::eREROUTING_RELAY && m_rConfig.m_bFacilityServices)
    {
        m_rProtocol.SendFacCallRerouteingRequest(m_rCall, rRequest);
        m_rCall.m_rerouteingProperties = rRequest;
    }
}

void CIsdnInterfaceState::RerouteCallLocally(const CCallProperties& rRequest)
{
    m_rEnv.m_pCallInterface->CallRelease(m_rCall.m_uIpCallId, uCAUSE_NORMAL_UNSPECIFIED, nullptr);
    m_rCall.LockTable()->ReleaseCall(m_rCall.m_rIf.m_id, m_rCall.m_uIpCallId);

    CCallProperties calling = m_rCall.m_callingProperties;
    CCallProperties called = m_rCall.m_calledProperties;
    HandleRerouteingCallProperties(rRequest, calling, called);
    m_rCall.CreateIncomingCall(calling, called);
    m_rEnv.m_pCallInterface->CallSetup(m_rCall.m_uIpCallId);
}

void CIsdnInterfaceState::HandleIsdnCallingName(const CIsdnIes& rIes, CCallProperties& rTo) const
{
    if (const auto* const pUser = rIes.GetIe<CIsdnIeUserUser>(); pUser != nullptr && pUser->m_eProtocol == eUU_IA5)
    {
        rTo.SetPropertyStr(uCP_NAME, pUser->m_strInfo);
    }
    if (m_rConfig.IsDss1())
    {
        return;
    }
    for (const auto* const pFacility : rIes.GetIes<CIsdnIeFacility>())
    {
        if (!CheckFacCallingName(pFacility->m_invoke, rTo))
        {
            IsdnCallTrace(m_rCall, eTRACE_DEBUG, "Unknown operation value : Not handled.");
        }
    }
    for (const auto* const pDisplay : rIes.GetIes<CIsdnIeDisplay>())
    {
        if (m_rConfig.m_eSwitchType == eSWITCH_DMS100 && pDisplay->m_uType == 1)
        {
            rTo.SetPropertyStr(uCP_NAME, pDisplay->m_strText);
        }
    }
}

void CIsdnInterfaceState::HandleIsdnAocChargingInfo(const CIsdnIes& rIes) const
{
    for (const auto* const pFacility : rIes.GetIes<CIsdnIeFacility>())
    {
        if (pFacility->m_eTag == eFACILITY_AOC_E_CURRENCY_IND)
        {
            CheckFacAocECurrency(pFacility->m_invoke, m_rCall.m_aocEProperties);
        }
        else if (pFacility->m_eTag == eFACILITY_AOC_E_CHARGING_UNIT_IND)
        {
            CheckFacAocEChargingUnit(pFacility->m_invoke, m_rCall.m_aocEProperties);
        }
    }
}

void CIsdnInterfaceState::KeepIpAoc(const ICallReleaseInfo* pInfo) const
{
    if (const auto* const pAoc = CallInfoAs<CCallReleaseAoc>(pInfo);
        pAoc != nullptr && CIsdnCallContext::IsAocE(pAoc->GetAocProperties()))
    {
        m_rCall.m_aocEProperties = pAoc->GetAocProperties();
    }
}

} // namespace JxTech
