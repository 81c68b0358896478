/*
 * Runs the state machine of each terminal that answers a call offered to the whole bus. Requests
 * from the call's side, messages from the terminal, data link events and timer expiries all act on
 * one CIsdnCes, and the outcome goes to the manager through Report or to the terminal through
 * Send. The manager may delete the CES while it handles a report, so code that goes on afterwards
 * must first look at Report's result. Timers carry an SCesId instead of a pointer for the same
 * reason.
 */
#include "IsdnL3/CIsdnCesState.h"

#include "IsdnBase/IsdnTrace.h"
#include "IsdnIe/IndicatorIes.h"

namespace JxTech
{

namespace
{

// Only traces and stores the state. Timers are left to the callers.
void SetState(CIsdnCes& rCes, EIsdnCesState eState)
{
    IsdnL3StateTrace(eTRACE_DEBUG, "CIsdnCesState::SetState - Tei %02d changed from %s to %s", rCes.m_nTei,
                     CIsdnCes::ConvertStateToText(rCes.m_eState), CIsdnCes::ConvertStateToText(eState));
    rCes.m_eState = eState;
}

// Traces the request, and that it is unexpected when it does not fit the state.
bool Accept(const CIsdnCes& rCes, const char* pszRequest, EIsdnPrimitive ePrimitive, bool bFits)
{
    IsdnL3StateTrace(eTRACE_DEBUG, "CIsdnCesState::%s - Primitive request to call %#02x Tei %02d ", pszRequest,
                     rCes.m_rCall.m_nCallRef, rCes.m_nTei);
    if (!bFits)
    {
        IsdnL3StateTrace(eTRACE_ERROR, "ISDN if %d: Unexpected primitive %s in state %s", rCes.m_rCall.m_rIf.GetIfNum(),
                         CIsdnCCbMessage::ConvertPrimitiveToText(ePrimitive),
                         CIsdnCes::ConvertStateToText(rCes.m_eState));
    }
    return bFits;
}

} // namespace

// Copies the numbers that identify the CES, so that the key stays usable after the CES is deleted.
// The interface is kept as a pointer and has to outlive it.
CIsdnCesState::SCesId::SCesId(const CIsdnCes& rCes)
    : m_pIf(&rCes.m_rCall.m_rIf), m_nCallRef(rCes.m_rCall.m_nCallRef), m_eDirection(rCes.m_rCall.m_eDirection),
      m_nTei(rCes.m_nTei)
{
}

// Null when either the call or its terminal has gone.
CIsdnCes* CIsdnCesState::SCesId::Find() const
{
    CIsdnCall* pCall = m_pIf->GetIsdnCall(m_eDirection, m_nCallRef, m_nTei);
    return pCall == nullptr ? nullptr : pCall->GetCesFromTei(m_nTei);
}

CIsdnCesState::CIsdnCesState(IIsdnCesMgr& rMgr, IIsdnCCbMessage& rUpward, CIsdnTimerMux& rMux)
    : m_rMgr(rMgr), m_rUpward(rUpward),
      m_timers(rMux, [this](const TTimer& rTimer) { OnTimer(rTimer.first, rTimer.second); })
{
}

void CIsdnCesState::IntAlertingRequest(CIsdnCes& rCes)
{
    TakeFirstAnswer(rCes, __func__, eISDN_ALERTING_REQUEST, eI7_CALL_RECEIVED);
}

void CIsdnCesState::IntProceedingRequest(CIsdnCes& rCes)
{
    TakeFirstAnswer(rCes, __func__, eISDN_PROCEEDING_REQUEST, eI9_INCOMING_CALL_PROCEEDING);
}

void CIsdnCesState::IntSetupAcknowledgeRequest(CIsdnCes& rCes)
{
    if (TakeFirstAnswer(rCes, __func__, eISDN_MORE_INFO_REQUEST, eI25_OVERLAP_RECEIVING))
    {
        StartTimer(rCes, eISDN_T304);
    }
}

void CIsdnCesState::IntConnectRequest(CIsdnCes& rCes)
{
    TakeFirstAnswer(rCes, __func__, eISDN_SETUP_RESPONSE, eI8_CONNECT_REQUEST);
}

// Moves the CES out of the null state and sends nothing to the terminal. A second answer is traced
// as unexpected and leaves the state as it was; the result lets the caller start a timer only for
// an accepted one.
bool CIsdnCesState::TakeFirstAnswer(CIsdnCes& rCes, const char* pszRequest, EIsdnPrimitive ePrimitive,
                                    EIsdnCesState eState)
{
    if (!Accept(rCes, pszRequest, ePrimitive, rCes.m_eState == eI0_NULL_STATE))
    {
        return false;
    }
    SetState(rCes, eState);
    return true;
}

void CIsdnCesState::IntReleaseRequest(CIsdnCes& rCes, const CIsdnIes& rIes)
{
    // The null state is accepted too, so a terminal that has not answered properly can still be
    // released. Only a second RELEASE is held back.
    if (Accept(rCes, __func__, eISDN_RELEASE_REQUEST, rCes.m_eState != eI19_RELEASE_REQUEST))
    {
        Release(rCes, rIes);
    }
}

void CIsdnCesState::IntStatusEnquiryRequest(CIsdnCes& rCes, const CIsdnIes& rIes)
{
    if (Accept(rCes, __func__, eISDN_STATUS_ENQUIRY_REQUEST, rCes.m_eState != eI0_NULL_STATE))
    {
        Send(rCes, eISDN_MSG_STATUS_ENQUIRY, rIes);
        StartTimer(rCes, eISDN_T322);
    }
}

void CIsdnCesState::IntInfoRequest(CIsdnCes& rCes, const CIsdnIes& rIes)
{
    if (!Accept(rCes, __func__, eISDN_INFO_REQUEST, rCes.IsInProgress()))
    {
        return;
    }
    Send(rCes, eISDN_MSG_INFORMATION, rIes);
    if (rCes.m_eState == eI25_OVERLAP_RECEIVING)
    {
        // Further digits may follow each INFORMATION, so the wait for them begins anew.
        StopTimer(rCes, eISDN_T304);
        StartTimer(rCes, eISDN_T304);
    }
}

void CIsdnCesState::DispatchMsg(CIsdnCes& rCes, const CIsdnMessage& rMessage)
{
    IsdnL3StateTrace(eTRACE_DEBUG, "CIsdnCesState::DispatchMsg - %s message dispatched to call %02x Tei %d",
                     ConvertMsgType2Text(rMessage.m_eType), rCes.m_rCall.m_nCallRef, rCes.m_nTei);
    const EIsdnCesState eState = rCes.m_eState;
    if (rMessage.m_eType == eISDN_MSG_STATUS_ENQUIRY)
    {
        // Answered before the state is looked at, so even a CES in the null state reports itself.
        return SendStatus(rCes, eISDN_CAUSE_STATUS_ENQUIRY_RESPONSE);
    }
    if (eState == eI0_NULL_STATE)
    {
        // In the null state ALERTING alone has an effect, and it is not reported to the manager.
        // The rest is dropped without a STATUS.
        return rMessage.m_eType == eISDN_MSG_ALERTING ? SetState(rCes, eI7_CALL_RECEIVED) : void();
    }

    const CIsdnIes& rIes = rMessage.m_ies;
    // Each set contains the one before: overlap is I25, silent adds I9 and unanswered adds I7. So
    // CONNECT fits in all three states, ALERTING only in I25 and I9, and a second ALERTING in I7
    // is answered with STATUS.
    const bool bOverlap = eState == eI25_OVERLAP_RECEIVING;
    const bool bSilent = bOverlap || eState == eI9_INCOMING_CALL_PROCEEDING;
    const bool bUnanswered = bSilent || eState == eI7_CALL_RECEIVED;
    switch (rMessage.m_eType)
    {
    case eISDN_MSG_CALL_PROCEEDING:
        return HandleAnswer(rCes, rIes, bOverlap, eI9_INCOMING_CALL_PROCEEDING,
                            &IIsdnCesMgr::IntCallProceedingIndication);
    case eISDN_MSG_ALERTING:
        return HandleAnswer(rCes, rIes, bSilent, eI7_CALL_RECEIVED, &IIsdnCesMgr::IntAlertingIndication);
    case eISDN_MSG_CONNECT:
        return HandleAnswer(rCes, rIes, bUnanswered, eI8_CONNECT_REQUEST, &IIsdnCesMgr::IntConnectIndication);
    case eISDN_MSG_PROGRESS:
        return HandleAnswer(rCes, rIes, bUnanswered, eState, &IIsdnCesMgr::IntProgressIndication);
    case eISDN_MSG_INFORMATION:
        // Ignored without a STATUS during overlap receiving, refused with one in I7, and reported
        // in I8, I9 and I19.
        return bOverlap
                   ? void()
                   : HandleAnswer(rCes, rIes, eState != eI7_CALL_RECEIVED, eState, &IIsdnCesMgr::IntInfoIndication);
    case eISDN_MSG_DISCONNECT:
        // The terminal's elements go up to the manager, while the RELEASE sent back carries none.
        // Once RELEASE is out, a late DISCONNECT needs no reaction.
        return rCes.IsInProgress() ? Clear(rCes, rIes, {}) : void();
    case eISDN_MSG_RELEASE:
    case eISDN_MSG_RELEASE_COMPLETE:
        // Only RELEASE calls for a RELEASE COMPLETE. End leaves even that out when this side has
        // already sent its own RELEASE.
        return End(rCes, rIes, rMessage.m_eType == eISDN_MSG_RELEASE);
    case eISDN_MSG_STATUS:
        return HandleStatus(rCes, rIes);
    case eISDN_MSG_SETUP:
        return;
    default:
        return IsKnownMsgType(rMessage.m_eType)
                   ? SendStatus(rCes, eISDN_CAUSE_WRONG_CALL_STATE)
                   : IsdnL3StateTrace(eTRACE_ERROR, "CIsdnCesState::DispatchMsg - Unknown message type");
    }
}

// PROGRESS and INFORMATION pass the current state as eState, which leaves T304 and the state
// alone. For a real change, such as CALL PROCEEDING in I25, T304 stops and the new state is set
// before the manager hears of it. Report comes last because it may delete rCes.
void CIsdnCesState::HandleAnswer(CIsdnCes& rCes, const CIsdnIes& rIes, bool bFits, EIsdnCesState eState,
                                 TReport pfnReport)
{
    if (!bFits)
    {
        return SendStatus(rCes, eISDN_CAUSE_WRONG_CALL_STATE);
    }
    if (eState != rCes.m_eState)
    {
        StopTimer(rCes, eISDN_T304);
        SetState(rCes, eState);
    }
    Report(rCes, pfnReport, rIes);
}

void CIsdnCesState::HandleStatus(CIsdnCes& rCes, const CIsdnIes& rIes)
{
    const auto* pState = rIes.GetIe<CIsdnIeCallState>();
    const bool bGone = pState != nullptr && pState->m_eValue == eCALL_STATE_NULL;
    // DispatchMsg has dealt with the null state, so here RELEASE is out. A peer that says it is in
    // the null state has finished, and waiting for its RELEASE COMPLETE is pointless.
    if (!rCes.IsInProgress())
    {
        return bGone ? End(rCes, rIes, false) : void();
    }
    if (const auto* pCause = rIes.GetIe<CIsdnIeCause>();
        pCause != nullptr && pCause->m_eValue == eISDN_CAUSE_STATUS_ENQUIRY_RESPONSE)
    {
        StopTimer(rCes, eISDN_T322);
    }
    // Both sides agree, so nothing has to be repaired. A STATUS without a call state does not pass
    // here and is handled like a mismatch.
    if (pState != nullptr && pState->m_eValue == rCes.GetCallStateValue())
    {
        return;
    }

    m_rUpward.SendCCbMessage({rCes.m_rCall.GetCCbCall(), eISDN_STATUS_INDICATION, rIes, 1});
    StopAllTimers(rCes);
    // A peer already in the null state needs no RELEASE, so the CES just ends. Otherwise it is
    // released with the wrong state as cause.
    bGone ? End(rCes, rIes, false) : Release(rCes, rCes.m_rCall.m_rIf.MakeCause(eISDN_CAUSE_WRONG_CALL_STATE));
}

void CIsdnCesState::DlEstablishInd(CIsdnCes& rCes)
{
    // Digits may have been lost.
    if (rCes.m_eState == eI25_OVERLAP_RECEIVING)
    {
        Clear(rCes, {}, rCes.m_rCall.m_rIf.MakeCause(eISDN_CAUSE_TEMPORARY_FAILURE));
    }
}

// Without a link no RELEASE can be sent, so both reports are made at once. The timers stop first
// because the first report may delete rCes, in which case the second is left out.
void CIsdnCesState::DlReleaseInd(CIsdnCes& rCes)
{
    if (rCes.m_eState == eI0_NULL_STATE)
    {
        return;
    }
    StopAllTimers(rCes);
    if (Report(rCes, &IIsdnCesMgr::IntReleaseIndication, {}))
    {
        Report(rCes, &IIsdnCesMgr::IntReleaseCompleteIndication, {});
    }
}

void CIsdnCesState::OnTimer(const SCesId& rId, EIsdnL3TimerId eTimer)
{
    // The CES may have been deleted since the timer was started, so it is looked up again.
    CIsdnCes* pCes = rId.Find();
    if (pCes == nullptr)
    {
        return IsdnL3StateTrace(eTRACE_DEBUG,
                                "CIsdnCesState::DispatchTimer - Dispatch timer failed to call %#02x TimerId %02d ",
                                rId.m_nCallRef, eTimer);
    }
    const char* pszState = CIsdnCes::ConvertStateToText(pCes->m_eState);
    IsdnL3StateTrace(eTRACE_DEBUG, "ISDN if %d: Timer %s expired in state %s", rId.m_pIf->GetIfNum(),
                     ConvertTimerToText(eTimer), pszState);
    // Each timer acts only in the states where it has a meaning. In others it is traced as
    // unhandled and changes nothing.
    if (eTimer == eISDN_T304 && pCes->m_eState == eI25_OVERLAP_RECEIVING)
    {
        const CIsdnIes ies = rId.m_pIf->MakeExpiryCause(eISDN_T304);
        Clear(*pCes, ies, ies);
    }
    else if (eTimer == eISDN_T308 && pCes->m_eState == eI19_RELEASE_REQUEST)
    {
        // The exchange returns the old flag. The first expiry finds false, sends RELEASE again
        // without elements and restarts T308; the second finds true and ends the CES without
        // waiting longer.
        std::exchange(pCes->m_bReleaseRepeated, true) ? End(*pCes, {}, false) : Release(*pCes, {});
    }
    else if (eTimer == eISDN_T322 && pCes->m_eState != eI0_NULL_STATE)
    {
        HandleT322(*pCes);
    }
    else
    {
        IsdnL3StateTrace(eTRACE_ERROR, "ISDN if %d: Unhandled timer %s in state %s", rId.m_pIf->GetIfNum(),
                         ConvertTimerToText(eTimer), pszState);
    }
}

// Counting from 0, the first three expiries each repeat the enquiry and the fourth clears the
// terminal, so it has been asked four times in all.
void CIsdnCesState::HandleT322(CIsdnCes& rCes)
{
    if (rCes.m_nStatusEnquiries == nMAX_STATUS_ENQUIRIES)
    {
        return Clear(rCes, {}, rCes.m_rCall.m_rIf.MakeCause(eISDN_CAUSE_TEMPORARY_FAILURE));
    }
    ++rCes.m_nStatusEnquiries;
    Send(rCes, eISDN_MSG_STATUS_ENQUIRY);
    StartTimer(rCes, eISDN_T322);
}

void CIsdnCesState::StartTimer(const CIsdnCes& rCes, EIsdnL3TimerId eTimer)
{
    m_timers.Start({SCesId(rCes), eTimer}, rCes.m_rCall.m_rIf.GetTimerMs(eTimer));
}

void CIsdnCesState::StopTimer(const CIsdnCes& rCes, EIsdnL3TimerId eTimer)
{
    m_timers.Stop({SCesId(rCes), eTimer});
}

void CIsdnCesState::StopAllTimers(const CIsdnCes& rCes)
{
    // Compares only the CES half of the key, so its timers stop whatever their kind.
    m_timers.StopIf([id = SCesId(rCes)](const TTimer& rTimer) { return rTimer.first == id; });
}

// Entering I19 makes IsInProgress false, which blocks further requests and a second RELEASE. T322
// is not stopped here, only T304.
void CIsdnCesState::Release(CIsdnCes& rCes, const CIsdnIes& rIes)
{
    StopTimer(rCes, eISDN_T304);
    Send(rCes, eISDN_MSG_RELEASE, rIes);
    StartTimer(rCes, eISDN_T308);
    SetState(rCes, eI19_RELEASE_REQUEST);
}

// The terminal drops out of the call. Hearing of it, the call's machine may release it itself.
void CIsdnCesState::Clear(CIsdnCes& rCes, const CIsdnIes& rReportedIes, const CIsdnIes& rReleaseIes)
{
    // The order of the two tests matters: when Report returns false, rCes no longer exists and its
    // state must not be read. A state of I19 means that a RELEASE is already on its way.
    if (Report(rCes, &IIsdnCesMgr::IntReleaseIndication, rReportedIes) && rCes.m_eState != eI19_RELEASE_REQUEST)
    {
        Release(rCes, rReleaseIes);
    }
}

// The terminal has no part in the call any more.
void CIsdnCesState::End(CIsdnCes& rCes, const CIsdnIes& rIes, bool bSendReleaseComplete)
{
    // A CES still in progress is reported twice, first as released and then as complete. One in
    // I19 gets only the second report, as after the final T308.
    if (rCes.IsInProgress())
    {
        if (bSendReleaseComplete)
        {
            Send(rCes, eISDN_MSG_RELEASE_COMPLETE);
        }

        // So that it is sent no RELEASE when the call is cleared because of it.
        SetState(rCes, eI19_RELEASE_REQUEST);
        if (!Report(rCes, &IIsdnCesMgr::IntReleaseIndication, rIes))
        {
            return;
        }
    }
    // The timers are stopped while rCes surely exists, since the last report may delete it.
    StopAllTimers(rCes);
    Report(rCes, &IIsdnCesMgr::IntReleaseCompleteIndication, rIes);
}

bool CIsdnCesState::Report(CIsdnCes& rCes, TReport pfnReport, const CIsdnIes& rIes)
{
    // The identity is taken before the call, because rCes may be gone afterwards. False tells the
    // caller not to touch it again.
    const SCesId id(rCes);
    (m_rMgr.*pfnReport)(rCes.m_rCall, rCes, rIes);
    return id.Find() != nullptr;
}

void CIsdnCesState::Send(CIsdnCes& rCes, EIsdnMsgType eType, const CIsdnIes& rIes)
{
    // Addressed with the terminal's own TEI, not the call's, since several terminals can share one
    // call.
    m_rMgr.SendMessage(rCes.m_rCall, rCes.m_nTei, eType, rIes, false);
}

void CIsdnCesState::SendStatus(CIsdnCes& rCes, EIsdnIeCauseValue eCause)
{
    CIsdnIes ies = rCes.m_rCall.m_rIf.MakeCause(eCause);
    // Gives the state at this moment, so a handler that refuses a message must do so before it
    // changes the state.
    ies.Add(CIsdnIeCallState(rCes.GetCallStateValue()));
    Send(rCes, eISDN_MSG_STATUS, ies);
}

} // namespace JxTech
