/*
 * Carries one call at a time on an ISDN line. It hands timer expiries and the outcome of dialling
 * to the current state, and does the work that the states share: B channel, tones, digits and the
 * call's entry in the call table. m_uIpCallId links it to that table and m_pIsdnBearer to the
 * channel; without a bearer no tone is played and no channel is switched. An incoming call needs
 * its bearer before CreateIncomingCall. ReleaseCall and Free end a call and reset its data, so
 * that the context can serve the next one.
 */
#include "IsdnInterface/CIsdnCallContext.h"

#include "IsdnIe/TextIes.h"
#include "IsdnInterface/CIsdnResourceManager.h"
#include "IsdnInterface/IsdnCallStates.h"

namespace JxTech
{

namespace
{

// Default durations for either side of the line. A row without them leaves the duration to the
// caller of StartTimer.
struct STimer
{
    const char* m_pszName;
    unsigned m_uNetworkMs = 0;
    unsigned m_uUserMs = 0;
};

// By ETimer.
constexpr STimer ms_astTIMERS[] = {
    {""},
    {"eTIMER_ID_LAST_DIGIT_OVERLAP", 1000, 1000},
    {"eTIMER_ID_OUTGOING_DIAL", 200, 200},
    {"eTIMER_ID_LATE_DISCONNECT", 0, 60'000},
    {"eTIMER_ID_LATE_PROGRESS_DISCONNECT", 60'000, 60'000},
    {"eTIMER_DTMF_PAUSE", 1000, 1000},
    {"eTIMER_END_KEYPAD_RECEPTION"},
    {"eTIMER_FACILITY_WAITING_DELAY"},
    {"eTIMER_CALL_PROCEEDING_DELAY"},
    {"eTIMER_ID_AUTO_CANCEL_TIMEOUT"},
    {"eTIMER_HOLD_ANSWER", 3000, 3000}, // The peer waits for 4 s.
};

constexpr uint8_t uLOOPBACK_PTIME_MS = 30;

// The table is indexed by the signal value itself, from 0 for dial tone to 9 for preemption, so
// its order is fixed. Alerting patterns map to the special tones by offset: pattern 2 gives
// eTONE_SPECIAL_1 + 2. The off signals and unknown values give nothing, and PlaySignal tells them
// apart.
std::optional<CToneProfile::EEndPointTone> GetSignalTone(EIsdnIeSignalValue eSignal)
{
    using P = CToneProfile;
    constexpr P::EEndPointTone aeTONES[] = {P::eTONE_DIAL,       P::eTONE_RINGBACK,     P::eTONE_INTERCEPT,
                                            P::eTONE_CONGESTION, P::eTONE_BUSY,         P::eTONE_CONFIRMATION,
                                            P::eTONE_V25_CED,    P::eTONE_CALL_WAITING, P::eTONE_RECEIVER_OFF_HOOK,
                                            P::eTONE_PREEMPTION};
    if (eSignal < std::size(aeTONES))
    {
        return aeTONES[eSignal];
    }
    if (eSignal >= eISDN_SIGNAL_ALERTING_PATTERN_0 && eSignal <= eISDN_SIGNAL_ALERTING_PATTERN_7)
    {
        return P::EEndPointTone(unsigned{P::eTONE_SPECIAL_1} + (eSignal - eISDN_SIGNAL_ALERTING_PATTERN_0));
    }
    return std::nullopt;
}

} // namespace

CIsdnCallContext::CIsdnCallContext(CIsdnIfDesc& rIf, CIsdnProtocolCtrl& rProtocol, CIsdnResourceManager& rResources)
    : m_rIf(rIf), m_rConfig(rIf.m_config), m_rEnv(rIf.m_rEnv), m_rProtocol(rProtocol), m_rResources(rResources),
      m_apStates(IsdnCall::CreateStates(*this))
{
    for (const EIsdnIeLayer1Protocol eLaw : {m_rConfig.m_ePreferredEncoding, m_rConfig.m_eFallbackEncoding})
    {
        // The preferred law gets an entry in any case, as A-law if it is unused, and the fallback
        // only if one is configured. Thus u-law without a fallback gives a single entry.
        if (m_vecBearerCaps.empty() || eLaw != eLAYER1_UNUSED)
        {
            CIsdnIeBearerCapability& rCap = m_vecBearerCaps.emplace_back();
            rCap.m_eTransferCapability = eTRANSFER_AUDIO_3_1_KHZ;
            rCap.m_eLayer1 = eLaw == eLAYER1_G711_ULAW ? eLaw : eLAYER1_G711_ALAW;
            rCap.m_bInBandNegotiation = m_rConfig.m_bInbandDtmfDialing || m_rConfig.m_bInbandToneGeneration;
        }
    }
    ForgetCall();
}

CIsdnCallContext::~CIsdnCallContext() = default;

void CIsdnCallContext::ForgetCall()
{
    // Resets whatever is declared in SIsdnCallData in one assignment; a member that must outlive
    // the call has to stay outside that base.
    static_cast<SIsdnCallData&>(*this) = {};
    // A user side that works with Signal elements gets no in-band tones, even if the configuration
    // asks for them.
    m_bInbandTones = m_rConfig.m_bInbandToneGeneration && !(m_rConfig.ActsAsUser() && m_rConfig.m_bSignalIe);
}

void CIsdnCallContext::Notify(EIsdnNotification eId, const char* pszMore) const
{
    IIsdnInterfaceEvent::TArguments more{static_cast<int>(GetBChannel())};
    if (pszMore != nullptr)
    {
        more.emplace_back(CString(pszMore));
    }
    m_rIf.Notify(eId, std::move(more));
}

void CIsdnCallContext::StartStateMachine()
{
    GetState(eISDN_CALL_ROOT).StartStateMachine();
}

void CIsdnCallContext::ChangeState(CIsdnInterfaceState& rState)
{
    if (m_pCurrentState == nullptr)
    {
        IsdnCallTrace(*this, eTRACE_DEBUG, "Go to initial state \"%s\"", rState.Name());
    }
    else
    {
        IsdnCallTrace(*this, eTRACE_DEBUG, "Change state from \"%s\" to \"%s\"", m_pCurrentState->Name(),
                      rState.Name());
    }
    m_pCurrentState = &rState;
}

// Timers

void CIsdnCallContext::StartTimer(unsigned uTimer, unsigned uDurationMs)
{
    // The inter-digit timer has no row in the table, so its duration is used as passed, and a flag
    // records that it runs.
    if (uTimer == eTIMER_INTER_DIGIT)
    {
        m_bInterDigitTimer = true;
    }
    else if (uTimer >= std::size(ms_astTIMERS))
    {
        return; // The network supervises the dialling as a whole.
    }
    else if (uDurationMs == 0)
    {
        // Zero asks for the default of the side this line plays;
        // eTIMER_ID_LATE_PROGRESS_DISCONNECT then runs for 60 s on either side.
        uDurationMs = m_rConfig.IsNetworkSide() ? ms_astTIMERS[uTimer].m_uNetworkMs : ms_astTIMERS[uTimer].m_uUserMs;
    }
    m_pITimerService->StartTimer(this, uTimer, uDurationMs, nullptr, ITimerService::eONCE);
}

void CIsdnCallContext::StopTimer(unsigned uTimer)
{
    m_bInterDigitTimer &= uTimer != eTIMER_INTER_DIGIT;
    CEventDriven::StopTimer(uTimer);
}

void CIsdnCallContext::StopAllTimers()
{
    for (unsigned uTimer = 1; uTimer < std::size(ms_astTIMERS); ++uTimer)
    {
        StopTimer(uTimer);
    }
}

void CIsdnCallContext::EvTimerServiceMgrAwaken(bool bStopped, unsigned uTimer, void*)
{
    // Stopped timers are reported here too and must not reach the state as an expiry.
    if (bStopped)
    {
        return;
    }
    // Cleared before the state is called: if the state starts the timer again, the flag it sets
    // must survive.
    m_bInterDigitTimer &= uTimer != eTIMER_INTER_DIGIT;
    IsdnCallTrace(*this, eTRACE_DEBUG, "Timer %s expired, forwarding to state %s.",
                  uTimer == eTIMER_INTER_DIGIT ? "1002 (InterDigitTimer)" : ms_astTIMERS[uTimer].m_pszName,
                  m_pCurrentState->Name());
    uTimer == eTIMER_ID_AUTO_CANCEL_TIMEOUT ? m_pCurrentState->HandleAutoCancelTimeout()
                                            : m_pCurrentState->Timer(uTimer);
}

// The B channel

void CIsdnCallContext::SetIsdnBearer(CIsdnBearer* pBearer)
{
    // Digit collection is bound to the endpoint: it ends before the old bearer is let go and
    // begins again once the new one is set. Null only detaches.
    if (m_pIsdnBearer != nullptr)
    {
        m_commandDigits.Terminate();
    }
    m_pIsdnBearer = pBearer;
    if (pBearer != nullptr)
    {
        m_commandDigits.Initialize(m_rIf.m_id, GetLineId(), GetEndpoint(), nullptr, nullptr, this, nullptr,
                                   &m_rEnv.m_rCallServices);
    }
}

void CIsdnCallContext::FreeBearer()
{
    if (CIsdnBearer* const pBearer = m_pIsdnBearer)
    {
        // The channel is disconnected first, because SetBChannelConnected does nothing once the
        // pointer is gone. The local copy then serves to free the bearer and mark it idle.
        SetBChannelConnected(false);
        SetIsdnBearer(nullptr);
        pBearer->Free();
        pBearer->SetBearerState(IIsdnInterfaceProvision::eB_IDLE);
    }
}

void CIsdnCallContext::SetBearerState(IIsdnInterfaceProvision::EBChanState eState) const
{
    if (m_pIsdnBearer != nullptr)
    {
        m_pIsdnBearer->SetBearerState(eState);
    }
}

void CIsdnCallContext::SetBChannelConnected(bool bConnected)
{
    // Without a bearer the flag stays untouched, as the exchange is not reached. With one, only a
    // real change goes to the DSP.
    if (m_pIsdnBearer != nullptr && std::exchange(m_bBChannelConnected, bConnected) != bConnected)
    {
        m_rEnv.m_rIsdnCtrl.MuteDspA(GetEndpoint(), false, false, true, !bConnected);
        IsdnCallTrace(*this, eTRACE_DEBUG, "BChannel Connected %s.", bConnected ? "On" : "Off");
    }
}

bool CIsdnCallContext::ValidateBearerCaps(const CIsdnIes& rIes, unsigned& ruCause)
{
    // Below 0 is a refusal, 0 the primary capability and anything above it the fallback, which
    // alone sets m_bBearerCapDue.
    const int nIndex = CIsdnProtocolCtrl::CheckIeBearerCap(*this, rIes, m_bearerCap, ruCause);
    if (nIndex < 0)
    {
        IsdnCallTrace(*this, eTRACE_WARNING,
                      "Cannot accept call, no or incompatible Bearer Capability IE present in message.");
        return false;
    }
    IsdnCallTrace(*this, eTRACE_DEBUG, "Peer's %s Bearer Capabilities validated successfully.",
                  nIndex == 0 ? "primary" : "fallback");
    m_bBearerCapValidated = true;
    m_bBearerCapDue = nIndex != 0;
    return true;
}

// Tones

void CIsdnCallContext::PlayTone(CToneProvision::EToneScenario eScenario, bool bTowardsLine, bool bTowardsIp)
{
    if (m_pIsdnBearer == nullptr)
    {
        return;
    }
    if (bTowardsLine)
    {
        SetBChannelConnected(true);
    }
    m_rEnv.m_rIsdnCtrl.StartToneA(GetEndpoint(), CToneProvision::GetTone(eScenario), bTowardsLine, bTowardsIp);
}

void CIsdnCallContext::PlaySignal(std::optional<EIsdnIeSignalValue> eSignal)
{
    // An absent signal leaves the playing one alone, and a repeated one does not restart the tone.
    // A new one is noted even when there is no bearer to play it on.
    if (!eSignal || std::exchange(m_eSignalPlaying, eSignal) == eSignal || m_pIsdnBearer == nullptr)
    {
        return;
    }
    if (const auto eTone = GetSignalTone(*eSignal))
    {
        return m_rEnv.m_rIsdnCtrl.StartToneA(GetEndpoint(), *eTone, false, true);
    }
    // The off signals are expected here, and any other value is warned about; both stop the tone.
    // Forgetting the signal lets the same tone start again later.
    if (eSignal != eISDN_SIGNAL_TONES_OFF && eSignal != eISDN_SIGNAL_ALERTING_OFF)
    {
        IsdnCallTrace(*this, eTRACE_WARNING, "Malformed SIGNAL IE received, invalid value (%d)", *eSignal);
    }
    m_eSignalPlaying.reset();
    StopTone();
}

void CIsdnCallContext::StopTone() const
{
    if (m_pIsdnBearer != nullptr)
    {
        m_rEnv.m_rIsdnCtrl.StopToneA(GetEndpoint());
    }
}

void CIsdnCallContext::StopAnyTone() const
{
    if (m_rConfig.m_bInbandToneGeneration || m_eSignalPlaying)
    {
        StopTone();
    }
}

bool CIsdnCallContext::NotifCmInbandInfo()
{
    // Answers true once. The exchange is reached only when there is something to report, so asking
    // too early does not use up that answer.
    return (m_bInbandPiSent || m_bIsdnInbandInfo || m_eSignalPlaying) && !std::exchange(m_bInbandNotified, true);
}

// Digits

void CIsdnCallContext::ResetDigits()
{
    m_bVerdictPosted = false;
    m_commandDigits.Reset(CCommandDigitsInterface::eNORMAL);
}

void CIsdnCallContext::MakeCallA(CCallProperties called)
{
    PostVerdict(std::move(called));
}

void CIsdnCallContext::CommandFailedA()
{
    PostVerdict(std::nullopt);
}

// Both outcomes of digit collection come through here, with no properties for a failure. The flag
// is set at once, but the state hears of it in the posted task, so the context must still exist
// when that runs.
void CIsdnCallContext::PostVerdict(std::optional<CCallProperties> called)
{
    m_bVerdictPosted = true;
    PostToThread([this, uCallId = m_uIpCallId, called = std::move(called)] {
        // The caller may have hung up meanwhile, and the next one have taken his place.
        if (uCallId == m_uIpCallId && HasReservedBearer())
        {
            called ? m_pCurrentState->ValidNumberReceived(*called) : m_pCurrentState->InvalidNumberReceived();
        }
    });
}

// The call table

void CIsdnCallContext::CreateIncomingCall(const CCallProperties& rCalling, const CCallProperties& rCalled)
{
    // Needs a bearer, whose name is read below. The lock is held until all properties are set, so
    // that the call does not show up in the table without its endpoint, which the hairpin methods
    // look for.
    const CCallTableLock table = LockTable();
    CCallPeer& rSource = *table->CreateCall(m_rIf.m_id, rCalling, rCalled)->GetSrcCallPeer();
    m_uIpCallId = rSource.GetCallId();
    rSource.GetProperties().SetPropertyInt(uCP_LINE_ID, GetLineId());
    rSource.GetProperties().SetPropertyInt(uCP_CHANNEL_ID, GetEndpoint());
    rSource.GetProperties().SetPropertyInt(uCP_ISDN_INT1, GetCallRef());
    rSource.GetProperties().SetPropertyStr(uCP_B_CHANNEL, m_pIsdnBearer->m_strName);
}

CCallProperties CIsdnCallContext::GetDstProperties() const
{
    const CCallTableLock table = LockTable();
    const CCall* const pCall = table->GetCall(m_uIpCallId);
    // The copy is made while the lock is still held. A call that is gone gives empty properties.
    return pCall == nullptr ? CCallProperties() : pCall->GetDstCallPeer()->GetProperties();
}

// By its id: of destinations that ring together this line need not be the first.
void CIsdnCallContext::PublishEndpoint(CCall& rCall) const
{
    // rCall must contain a peer with m_uIpCallId. The table lock is not taken here, unlike in the
    // methods around this one.
    rCall.GetCallPeer(m_uIpCallId)->GetProperties().SetPropertyInt(uCP_CHANNEL_ID, GetEndpoint());
}

void CIsdnCallContext::UpdateCallPropIEConnectedNumber(const CIsdnIes& rIes) const
{
    const auto* const pNumber = rIes.GetIe<CIsdnIeConnectedNumber>();
    const CCallTableLock table = LockTable();
    if (CCallPeer* const pPeer = pNumber == nullptr ? nullptr : table->GetCallPeer(m_uIpCallId))
    {
        pPeer->GetProperties().SetPropertyInt(uCP_PI, pNumber->m_ePresentation);
        pPeer->GetProperties().SetPropertyInt(uCP_SI, pNumber->m_eScreening);
        pPeer->GetProperties().SetPropertyInt(uCP_TON, pNumber->m_eTypeOfNumber);
        pPeer->GetProperties().SetPropertyInt(uCP_NPI, pNumber->m_eNumberingPlan);
    }
}

// Calls between ISDN lines

bool CIsdnCallContext::IsBetweenIsdnLines(const CCall* pCall)
{
    return pCall != nullptr &&
           pCall->GetSrcCallPeer()->GetInterfaceId().GetType() == CCallInterfaceId::nINT_TYPE_ISDN &&
           pCall->GetDstCallPeer()->GetInterfaceId().GetType() == CCallInterfaceId::nINT_TYPE_ISDN;
}

bool CIsdnCallContext::IsIsdnIsdnHairpinnedCall(const CCall* pCall) const
{
    const int nOwn = GetEndpoint();
    // The own endpoint is the default, so a source without one counts as not hairpinned. On
    // endpoint 5 a source on 3 gives true, and a source on 5, which is this line itself, gives
    // false.
    return IsBetweenIsdnLines(pCall) && pCall->GetSrcCallPeer()->GetProperties().GetInt(uCP_CHANNEL_ID, nOwn) != nOwn;
}

bool CIsdnCallContext::StartLoopback(unsigned uDstEndpoint, unsigned uSrcEndpoint) const
{
    const HSEVOICECODE uCodec = m_bearerCap.m_eLayer1 == eLAYER1_G711_ALAW ? uVOICE_CODE_PCMA : uVOICE_CODE_PCMU;
    CConnectionOptions options;
    options.SetBasicOptions(uSrcEndpoint, uCodec, uLOOPBACK_PTIME_MS);
    // Unrestricted digital data has to pass unaltered, hence the clear channel mode instead of
    // plain voice.
    if (IsUnrestrictedDigital())
    {
        options.ForceClearChannelMode(uCodec, uLOOPBACK_PTIME_MS, true);
    }
    return m_rEnv.m_rIsdnCtrl.StartVoiceLoopbackA(uDstEndpoint, options);
}

void CIsdnCallContext::HairpinChannels() const
{
    const CCallTableLock table = LockTable();
    CCall* const pCall = table->GetCall(m_uIpCallId);
    int nSource = 0;
    int nDestination = 0;
    // Both peers must have published their endpoints. The mark is set only after the loopback has
    // started, so that DeHairpinChannels does not try to stop one that never ran.
    if (IsBetweenIsdnLines(pCall) && pCall->GetSrcCallPeer()->GetProperties().GetPropertyInt(uCP_CHANNEL_ID, nSource) &&
        pCall->GetDstCallPeer()->GetProperties().GetPropertyInt(uCP_CHANNEL_ID, nDestination) &&
        StartLoopback(nDestination, nSource))
    {
        pCall->GetDstCallPeer()->GetProperties().SetPropertyInt(uCP_HAIRPINNED, 1);
        IsdnCallTrace(*this, eTRACE_DEBUG, "Hairpinned voice loopback started.");
    }
}

// False means that the call or one of the endpoints is not known. True does not tell whether there
// was a loopback to stop. Clearing the mark keeps a second call from stopping it again.
bool CIsdnCallContext::DeHairpinChannels()
{
    const CCallTableLock table = LockTable();
    CCall* const pCall = table->GetCall(m_uIpCallId);
    int nSource = 0;
    int nDestination = 0;
    // Of a caller who has gone on to another destination the table knows nothing here.
    if (pCall == nullptr ||
        (!pCall->GetSrcCallPeer()->GetProperties().GetPropertyInt(uCP_CHANNEL_ID, nSource) &&
         !m_callingProperties.GetPropertyInt(uCP_CHANNEL_ID, nSource)) ||
        !pCall->GetDstCallPeer()->GetProperties().GetPropertyInt(uCP_CHANNEL_ID, nDestination))
    {
        return false;
    }

    CCallProperties& rDestination = pCall->GetDstCallPeer()->GetProperties();
    if (rDestination.GetInt(uCP_HAIRPINNED) == 1)
    {
        if (m_pIsdnBearer != nullptr)
        {
            CConnectionOptions options;
            options.SetBasicOptions(nSource, uVOICE_CODE_PCMA, uLOOPBACK_PTIME_MS);
            m_rEnv.m_rIsdnCtrl.StopVoiceLoopbackA(nDestination, options);
        }
        rDestination.SetPropertyInt(uCP_HAIRPINNED, 0);
        IsdnCallTrace(*this, eTRACE_DEBUG, "Hairpinning stopped.");
    }
    return true;
}

// The end

// Who is led on does not wait for the tone or the announcement of the line that refuses him.
bool CIsdnCallContext::MayHuntOn(unsigned uCause) const
{
    // If the IP side does not listen, the call is not even looked up. Otherwise this line must be
    // the present destination, another one must be left, and the cause must be one to hunt on.
    const CCallTableLock table = LockTable();
    const CCall* const pCall = m_bIpListens ? table->GetCall(m_uIpCallId) : nullptr;
    return pCall != nullptr && pCall->GetDstCallId() == m_uIpCallId && pCall->IsOtherDst() &&
           pCall->GetDstCallPeer()->IsHuntCause(uCause);
}

void CIsdnCallContext::ReleaseIpCall(unsigned uCause, std::unique_ptr<ICallReleaseInfo> pInfo) const
{
    // A cause stored earlier wins over the one passed in.
    uCause = m_uReleaseCause != uCAUSE_NONE ? m_uReleaseCause : uCause;

    // Without a cause the call manager would try the next destination.
    m_rEnv.m_pCallInterface->CallRelease(m_uIpCallId, uCause == uCAUSE_NONE ? uCAUSE_NORMAL_CLEARING : uCause,
                                         std::move(pInfo));
}

void CIsdnCallContext::ReleaseCall(unsigned uCause, std::unique_ptr<ICallReleaseInfo> pInfo)
{
    // Hairpinning is undone first, while the call is still in the table to give both endpoints. A
    // failure is only traced and does not hold up the release. Free comes last, because it resets
    // the call's data.
    if (!DeHairpinChannels())
    {
        IsdnCallTrace(*this, eTRACE_DEBUG, "Failed stopping hairpinning channels");
    }
    ReleaseIpCall(uCause, std::move(pInfo));
    LockTable()->ReleaseCall(m_rIf.m_id, m_uIpCallId);
    Free();
}

void CIsdnCallContext::Free()
{
    // The state is left first: it may have a tone to stop, or the call to a transfer's target to release.
    if (!IsIdle())
    {
        m_pCurrentState->TransitionTo(eISDN_CALL_IDLE);
    }
    StopAllTimers();
    ForgetCall();
    // Handing the context back is the last step, once the timers are stopped and the data is
    // reset; nothing may use it for the old call after that.
    m_rResources.FreeCallContext(*this);
}

} // namespace JxTech
