/*
 * Carries an ISDN call from idle to the point where its setup begins. An outgoing call sends its
 * SETUP from the idle state and goes straight on to the setup state. An incoming one has its
 * called number fed into m_commandDigits, at once or piece by piece in overlap dialing, and a
 * valid number is merged into the destination peer before the call waits for a late facility. The
 * states share their data through the CIsdnCallContext behind m_rCall, and they read the call
 * table under its lock, which is given up before a transition.
 */
#include "IsdnInterface/IsdnCallStates.h"

#include "IsdnIe/TextIes.h"
#include "IsdnInterface/CIsdnResourceManager.h"
#include "IsdnInterface/IsdnFacilities.h"

namespace JxTech
{

namespace IsdnCall
{

namespace
{

// A state in which the number of an incoming call is judged.
class CDialingState : public CIsdnInterfaceState
{
protected:
    using CIsdnInterfaceState::CIsdnInterfaceState;

    void ValidNumberReceived(const CCallProperties& rCalled) override
    {
        m_rCall.ResetDigits();
        // The lock lives as long as this if statement, so the transition below runs without it. If
        // the call is no longer in the table, only the merge is skipped; the state changes all the
        // same.
        if (const CCallTableLock table = m_rCall.LockTable(); CCall* const pCall = table->GetCall(m_rCall.m_uIpCallId))
        {
            pCall->GetDstCallPeer()->GetProperties().Merge(rCalled);
        }
        TransitionTo(eISDN_CALL_AWAIT_FACILITY);
    }

    // Only tells the operator side; ending the call is left to the caller, since idle and overlap
    // dialing do that in different ways.
    void ReportInvalidNumber() const
    {
        m_rCall.Notify(eISDN_NOTE_NO_DIAL_MAP, m_rCall.m_strCalledNumber.CStr());
        IsdnCallTrace(m_rCall, eTRACE_INFO, "Received number (%s) does not match any existing dialmap.",
                      m_rCall.m_strCalledNumber.CStr());
    }
};

// Also keeps an incoming call whose number came complete in the SETUP until the verdict on that
// number is there, so it is not just the state of an unused context.
class CIdleState final : public CDialingState
{
public:
    explicit CIdleState(CIsdnCallContext& rCall) : CDialingState(rCall, "Idle") {}

    void EntryAction() override
    {
        m_rCall.SetBChannelConnected(false);
        m_rCall.StopAnyTone();
    }

    // Copies the properties of both peers while the table is locked and sends the SETUP from the
    // copies once the lock is gone.
    void CallSetup(unsigned uCallId) override
    {
        CCallProperties calling;
        CCallProperties called;
        std::optional<EIsdnIeLayer1Protocol> eHairpinLaw;
        if (const CCallTableLock table = m_rCall.LockTable(); CCall* const pCall = table->GetCall(uCallId))
        {
            // Filled only when the call is found, which is what the check after the lock relies
            // on.
            m_rCall.m_ccbCall = {m_rConfig.m_nIfNum, m_rCall.m_rIf.GetNextCallRef(), eISDN_OUTBOUND,
                                 m_rConfig.IsNetworkOfBus(), m_rCall.m_rIf.m_nTei};
            CCallProperties& rOwn = pCall->GetCallPeer(uCallId)->GetProperties();
            rOwn.SetPropertyInt(uCP_ISDN_INT1, m_rCall.GetCallRef());
            // Has to happen in here, because it reads the CCall that the lock protects.
            eHairpinLaw = FindHairpinLaw(*pCall);
            calling = pCall->GetSrcCallPeer()->GetProperties();
            called = rOwn;
        }
        // The call vanished from the table before its setup could start, so nothing has been sent
        // and the context is simply freed.
        if (!m_rCall.m_ccbCall)
        {
            return m_rCall.Free();
        }

        m_rProtocol.SendSetupRequest(m_rCall, calling, called, eHairpinLaw);
        PreConfigureVoicePath();
        TransitionTo(eISDN_CALL_SETUP);
    }

    // A SETUP is the one message that starts a call here; the rest goes to the common handling.
    void IsdnMessage(const CIsdnCCbMessage& rMessage) override
    {
        ReadTones(rMessage.m_ies, false);
        rMessage.m_ePrimitive == eISDN_SETUP_INDICATION ? HandleSetup(rMessage.m_ies) : HandleOther(rMessage);
    }

    void Timer(unsigned uTimer) override
    {
        if (uTimer != CIsdnCallContext::eTIMER_INTER_DIGIT)
        {
            return UnhandledTimer(uTimer, eTRACE_INFO);
        }
        // The collector sees the expiry first, as it may then judge the digits it holds. Only if
        // no verdict is due even after that is the call refused, since it would otherwise stay in
        // this state.
        m_rCall.m_commandDigits.Timer(uTimer);
        RefuseWithoutVerdict();
    }

    void InvalidNumberReceived() override
    {
        ReportInvalidNumber();
        CancelCall(uCAUSE_INVALID_NUMBER_FORMAT);
    }

    // Does nothing for a context without a reserved bearer. Otherwise the call is rejected, not
    // disconnected as in overlap dialing, and both sides get the same cause.
    void CancelCall(unsigned uCause) override
    {
        if (m_rCall.HasReservedBearer())
        {
            m_rProtocol.SendRejectRequest(m_rCall, uCause);
            m_rCall.ReleaseCall(uCause);
        }
    }

private:
    // The law of the line from which the call comes, if that is an ISDN line with another one.
    std::optional<EIsdnIeLayer1Protocol> FindHairpinLaw(const CCall& rCall) const
    {
        if (!m_rCall.IsIsdnIsdnHairpinnedCall(&rCall))
        {
            return std::nullopt;
        }
        IsdnCallTrace(m_rCall, eTRACE_INFO, "ISDN-ISDN hairpinning detected.");
        const CIsdnCallContext* const pSource = m_rCall.m_rResources.GetCallContextFromCallId(rCall.GetSrcCallId());
        // Compares with the first of the call's own capabilities, so that list must not be empty.
        // With A-law at the source and u-law here the result is A-law; with the same law on both
        // sides, or no source context, there is none.
        const bool bOther =
            pSource != nullptr && pSource->m_bearerCap.m_eLayer1 != m_rCall.m_vecBearerCaps.front().m_eLayer1;
        return bOther ? std::optional(pSource->m_bearerCap.m_eLayer1) : std::nullopt;
    }

    void HandleSetup(const CIsdnIes& rIes)
    {
        // C++ leaves open which argument is evaluated first, so neither reader may come to depend
        // on what the other writes into m_rCall. Both are done before the call is created.
        m_rCall.CreateIncomingCall(ReadCalling(rIes), ReadCalled(rIes));
        PreConfigureVoicePath();
        if (m_rCall.m_bIsdnInbandInfo)
        {
            m_rCall.SetBChannelConnected(true);
        }

        // Without overlap dialing the digits of the SETUP are all there will be. With it, "12"
        // without a completion mark leads to overlap dialing, while "12" with the mark is judged
        // at once.
        const bool bComplete = !m_rConfig.m_bOverlapDialing || CIsdnProtocolCtrl::IsCalledPartyNumberComplete(rIes);
        m_rCall.ResetDigits();
        m_rCall.m_commandDigits.DtmfString(m_rCall.m_strCalledNumber, bComplete);
        // A complete number causes no transition here: the call stays idle until its verdict, and
        // is refused at once if none is due.
        bComplete ? RefuseWithoutVerdict() : TransitionTo(eISDN_CALL_OVERLAP_DIALING);
    }

    // A service code, for one, has none.
    void RefuseWithoutVerdict()
    {
        if (!m_rCall.IsVerdictDue())
        {
            InvalidNumberReceived();
        }
    }

    // Besides filling the returned properties this notes in the call whether charging advice was
    // requested, although the method is const.
    CCallProperties ReadCalling(const CIsdnIes& rIes) const
    {
        CCallProperties calling;
        CIsdnProtocolCtrl::CheckIeCallingPartyNumber(m_rCall, rIes, calling);
        HandleIsdnCallingName(rIes, calling);
        for (const auto* const pFacility : rIes.GetIes<CIsdnIeFacility>())
        {
            // Collected with an OR over all facilities, so one request is enough and a later
            // facility of another kind cannot clear it.
            m_rCall.m_bAocRequested |= pFacility->m_eTag == eFACILITY_CHARGING_REQUEST_IND &&
                                       pFacility->GetOperationValue() == eROSE_CHARGING_REQUEST;
            if (pFacility->m_eTag == eFACILITY_INFO_FOLLOWING_IND)
            {
                IsdnCallTrace(m_rCall, eTRACE_DEBUG, "Handling Information Following indication.");
                IsdnFacilities::CheckFacInformationFollowing(pFacility->m_invoke, calling);
            }
        }
        HandleIsdnDiverting(rIes, calling);
        calling.SetPropertyInt(uCP_ITC, m_rCall.m_bearerCap.m_eTransferCapability);
        // Takes the first capability, so the list must have been filled before.
        calling.SetPropertyInt(uCP_CCC, m_rCall.m_vecBearerCaps.front().m_eLayer1);
        return calling;
    }

    // Keypad digits win over a called party number here, and then no numbering plan or type of
    // number is set. The digits also go into m_strCalledNumber, which the caller feeds to the
    // collector.
    CCallProperties ReadCalled(const CIsdnIes& rIes) const
    {
        CCallProperties called;
        if (const auto* const pKeys = rIes.GetIe<CIsdnIeKeypadFacility>())
        {
            m_rCall.m_strCalledNumber = pKeys->GetKeypadFacilityInfo();
        }
        else if (const auto* const pNumber = rIes.GetIe<CIsdnIeCalledPartyNumber>())
        {
            m_rCall.m_strCalledNumber = pNumber->GetDigits();
            called.SetPropertyInt(uCP_NPI, pNumber->m_eNumberingPlan);
            called.SetPropertyInt(uCP_TON, pNumber->m_eTypeOfNumber);
        }
        else
        {
            // With neither element the called number of the call is left as it was and no property
            // is set.
            return called;
        }
        called.SetPropertyStr(uCP_E164, m_rCall.m_strCalledNumber);
        IsdnCallTrace(m_rCall, eTRACE_DEBUG, "Called party number: %s, %s.", m_rCall.m_strCalledNumber.CStr(),
                      CIsdnProtocolCtrl::IsCalledPartyNumberComplete(rIes) ? "complete" : "incomplete");
        return called;
    }
};

// Gathers the called number from INFORMATION messages and, if configured, from in-band tones. The
// state ends with a verdict on the digits, with the last-digit timer, which counts as an invalid
// number, or with a release from either side.
class COverlapDialingState final : public CDialingState
{
public:
    explicit COverlapDialingState(CIsdnCallContext& rCall) : CDialingState(rCall, "OverlapDialing") {}

    void EntryAction() override
    {
        m_rCall.SetBearerState(IIsdnInterfaceProvision::eB_SETTING_UP);
        // Each entry starts with the number open, whatever an earlier one left behind.
        m_bSendingComplete = false;
        // Only an incoming call has to ask the line for more digits; for an outgoing one it is the
        // other side that collects them.
        if (!m_rCall.m_bInbound)
        {
            return;
        }
        // A dial tone makes sense only before the first digit: a SETUP that already brought "12"
        // gets none.
        if (m_rConfig.m_bInbandToneGeneration && m_rCall.m_strCalledNumber.IsEmpty())
        {
            m_rCall.PlayTone(CToneProvision::eDIAL, true, false);
        }
        m_rProtocol.SendMoreInfoRequest(m_rCall);
    }

    void DtmfDetected(char cDigit) override
    {
        if (!m_rConfig.m_bInbandDtmfDialing)
        {
            return;
        }
        m_rCall.StopAnyTone();
        m_rProtocol.SendSignalRequest(m_rCall);
        // Once the number is closed a further digit still silences the tone and is signalled, but
        // no longer extends the number.
        if (!m_bSendingComplete)
        {
            // The digit goes to the collector for judgement and to m_strCalledNumber for
            // reporting; both must be fed for the reports to match.
            m_rCall.m_commandDigits.Dtmf(cDigit);
            m_rCall.m_strCalledNumber += cDigit;
            IsdnCallTrace(m_rCall, eTRACE_DEBUG, "Received called party number digit %d.", cDigit - '0');
        }
    }

    void IsdnMessage(const CIsdnCCbMessage& rMessage) override
    {
        const CIsdnIes& rIes = rMessage.m_ies;
        ReadTones(rIes, true);
        switch (rMessage.m_ePrimitive)
        {
        case eISDN_INFO_INDICATION:
            return HandleInformation(rIes);
        case eISDN_ALERTING_INDICATION:
            // Alerting and proceeding describe the far end only on an outgoing call. On an
            // incoming one they are handled as mere progress.
            return m_rCall.m_bInbound ? HandleIsdnProgress(GetCause(rIes), rIes) : HandleIsdnAlerting(rIes);
        case eISDN_PROCEEDING_INDICATION:
            return m_rCall.m_bInbound ? HandleIsdnProgress(GetCause(rIes), rIes) : HandleIsdnProceeding();
        case eISDN_PROGRESS_INDICATION:
            return HandleIsdnProgress(GetCause(rIes, uCAUSE_NONE), rIes);
        case eISDN_SETUP_CONFIRM:
            // Confirms a SETUP that was sent from here, so it fits outgoing calls only.
            return m_rCall.m_bInbound ? Unhandled(rMessage, eTRACE_ERROR) : HandleIsdnConnect(rIes);
        case eISDN_FACILITY_INDICATION:
            return HandleIsdnFacility(rIes);
        default:
            return HandleOther(rMessage);
        }
    }

    void Timer(unsigned uTimer) override
    {
        switch (uTimer)
        {
        case CIsdnCallContext::eTIMER_ID_LAST_DIGIT_OVERLAP:
            return InvalidNumberReceived();
        case CIsdnCallContext::eTIMER_INTER_DIGIT:
            // Unlike in the idle state, a missing verdict does not refuse the call at once,
            // because more digits may follow; the last-digit timer bounds that wait.
            return m_rCall.m_commandDigits.Timer(uTimer);
        default:
            return UnhandledTimer(uTimer);
        }
    }

    void ValidNumberReceived(const CCallProperties& rCalled) override
    {
        // Timer and tone end before the base class leaves the state. A timer running on would
        // expire in the next state, which does not know it.
        m_rCall.StopTimer(CIsdnCallContext::eTIMER_ID_LAST_DIGIT_OVERLAP);
        m_rCall.StopAnyTone();
        CDialingState::ValidNumberReceived(rCalled);
    }

    void InvalidNumberReceived() override
    {
        m_rCall.ResetDigits();
        // With tone generation the B channel stays in use so that the caller can hear the failure
        // tone; without it there is nothing to hear and the channel is cut.
        m_rConfig.m_bInbandToneGeneration ? m_rCall.PlayTone(CToneProvision::eFAILURE, true, false)
                                          : m_rCall.SetBChannelConnected(false);
        m_rProtocol.SendDisconnectRequest(m_rCall, uCAUSE_INVALID_NUMBER_FORMAT, !m_rCall.m_bInbandPiSent);
        ReportInvalidNumber();
        // The call is not released here but waits for the other side's release, unlike after
        // CancelCall.
        TransitionTo(eISDN_CALL_AWAIT_RELEASING);
    }

    void CallRelease(unsigned, unsigned uCause, const ICallReleaseInfo*) override { HandleIpCallRelease(uCause); }

    void CallMessage(unsigned uCallId, const ICallMessageInfo* pInfo) override
    {
        // A message that already led to a release must not reach the base class as well.
        if (!ReleaseOnDisconnectMessage(uCallId, pInfo))
        {
            CDialingState::CallMessage(uCallId, pInfo);
        }
    }

    // The given cause goes to the ISDN line only; the call itself is released with normal
    // clearing.
    void CancelCall(unsigned uCause) override
    {
        m_rProtocol.SendDisconnectRequest(m_rCall, uCause, false);
        m_rCall.ReleaseCall(uCAUSE_NORMAL_CLEARING);
    }

private:
    static constexpr size_t uMAX_REPORTED_DIGITS = 255;

    void HandleInformation(const CIsdnIes& rIes)
    {
        // Stays set once a message has marked the number complete, even if later ones lack the
        // mark.
        m_bSendingComplete |= CIsdnProtocolCtrl::IsCalledPartyNumberComplete(rIes);
        const auto* const pNumber = rIes.GetIe<CIsdnIeCalledPartyNumber>();
        const auto* const pKeys = rIes.GetIe<CIsdnIeKeypadFacility>();
        // A message with the completion mark alone is still useful: it closes the number without
        // adding a digit.
        if (pNumber == nullptr && pKeys == nullptr && !m_bSendingComplete)
        {
            return IsdnCallTrace(m_rCall, eTRACE_WARNING,
                                 "Received INFORMATION message without any  Called Party Number or Keypad Facility in "
                                 "state %s. The message is ignored.",
                                 Name());
        }

        // Here the called party number wins over the keypad, the reverse of the order used for a
        // SETUP.
        const CString strDigits = pNumber != nullptr ? pNumber->GetDigits()
                                  : pKeys != nullptr ? pKeys->GetKeypadFacilityInfo()
                                                     : CString();
        // Checks the length before appending: 250 digits and 10 more give 260, and only then does
        // the number stop growing. The collector below gets the digits in any case.
        if (m_rCall.m_strCalledNumber.GetSize() < uMAX_REPORTED_DIGITS)
        {
            m_rCall.m_strCalledNumber += strDigits;
        }
        IsdnCallTrace(m_rCall, eTRACE_DEBUG, "Received %s called party number digit(s) %s.",
                      m_bSendingComplete ? "complete" : "incomplete", strDigits.CStr());
        m_rCall.m_commandDigits.DtmfString(strDigits, m_bSendingComplete);
        m_rCall.StopAnyTone();
    }

    // Set by HandleInformation, read by DtmfDetected to drop digits that come after the end of the
    // number.
    bool m_bSendingComplete = false;
};

class CAwaitFacilityState final : public CIsdnInterfaceState
{
public:
    explicit CAwaitFacilityState(CIsdnCallContext& rCall) : CIsdnInterfaceState(rCall, "AwaitFacility") {}

    // The network must not time out while the name that it has announced is awaited.
    void EntryAction() override
    {
        if (m_rConfig.m_eSwitchType == eSWITCH_NI2 && m_rConfig.m_uFacilityWaitingDelayMs != 0 && IsNameAnnounced())
        {
            m_rProtocol.SendCallProceedingRequest(m_rCall, false);
            // Records that the proceeding message has gone out, so that the states after this one
            // can tell.
            m_rCall.m_eProceeding = EProceeding::eSENT;
        }
    }

    void ActivatedAction() override
    {
        // The wait applies to each incoming call with facility services and a delay, whether a
        // name was announced or not. Others pass straight through to the setup.
        if (!m_rCall.m_bInbound || !m_rConfig.m_bFacilityServices || m_rConfig.m_uFacilityWaitingDelayMs == 0)
        {
            return TransitionTo(eISDN_CALL_SETUP);
        }
        IsdnLineTrace(m_rCall, eTRACE_DEBUG, "Starting FacilityWaitingDelay timer for %d ms.",
                      m_rConfig.m_uFacilityWaitingDelayMs);
        m_rCall.StartTimer(CIsdnCallContext::eTIMER_FACILITY_WAITING_DELAY, m_rConfig.m_uFacilityWaitingDelayMs);
    }

    // Runs however the state is left, so the expiry cannot reach a later state.
    void ExitAction() override { m_rCall.StopTimer(CIsdnCallContext::eTIMER_FACILITY_WAITING_DELAY); }

    void Timer(unsigned uTimer) override
    {
        if (uTimer != CIsdnCallContext::eTIMER_FACILITY_WAITING_DELAY)
        {
            return UnhandledTimer(uTimer);
        }
        IsdnCallTrace(m_rCall, eTRACE_ERROR, "FacilityWaitingDelay timer expired, switching to CallSetupState.");
        // A facility that never comes only delays the call; it goes on without the name.
        TransitionTo(eISDN_CALL_SETUP);
    }

    void IsdnMessage(const CIsdnCCbMessage& rMessage) override
    {
        if (rMessage.m_ePrimitive != eISDN_FACILITY_INDICATION)
        {
            return HandleOther(rMessage);
        }
        HandleIsdnFacility(rMessage.m_ies);
        // Handling the facility may itself have moved the call, for example into a release. Going
        // on to the setup then would revive it.
        if (m_rCall.IsIn(eISDN_CALL_AWAIT_FACILITY))
        {
            TransitionTo(eISDN_CALL_SETUP);
        }
    }

    // The first answer to a SETUP names the channel.
    void CancelCall(unsigned uCause) override
    {
        // A channel already named means that the SETUP has been answered, and the call must then
        // be disconnected. Before that it can still be rejected.
        m_rCall.m_bChannelIdSent ? m_rProtocol.SendDisconnectRequest(m_rCall, uCause, false)
                                 : m_rProtocol.SendRejectRequest(m_rCall, uCause);
        m_rCall.ReleaseCall(uCause);
    }

private:
    bool IsNameAnnounced() const
    {
        const CCallTableLock table = m_rCall.LockTable();
        const CCall* const pCall = table->GetCall(m_rCall.m_uIpCallId);
        // Zero is the value that announces a name, so the default of -1 keeps a missing property
        // from being taken for one. The idle state stored it from the SETUP's facilities.
        return pCall != nullptr && pCall->GetSrcCallPeer()->GetProperties().GetInt(uCP_INFORMATION_FOLLOWING, -1) == 0;
    }
};

} // namespace

// The state classes are local to this file, so other code gets them through these three functions
// and sees them only as a TState.
TState CreateIdle(CIsdnCallContext& rCall)
{
    return std::make_unique<CIdleState>(rCall);
}

TState CreateOverlapDialing(CIsdnCallContext& rCall)
{
    return std::make_unique<COverlapDialingState>(rCall);
}

TState CreateAwaitFacility(CIsdnCallContext& rCall)
{
    return std::make_unique<CAwaitFacilityState>(rCall);
}

} // namespace IsdnCall

} // namespace JxTech
