/*
 * Ends calls and takes their dialogs down, whichever side hangs up. Terminate serves a release
 * from within the unit, EvTerminated a BYE from the peer and SessionFailed an error. EndDialog
 * then picks CANCEL, an error response or BYE by the open transactions and m_eState, while
 * CmSendCallRelease tells the call interface. Once the peer has nothing more to say,
 * ReleaseEndedDialog and ReleaseContext drop the contexts, and with the last of them LeaveTables
 * removes the call. It sets m_pCallCxMgr to null, the mark of a call that is already gone.
 */
#include "SipCalls/CCallCx.h"
#include "SipConversions/CSipAocHeaderParser.h"
#include "SipConversions/SipCauses.h"
#include "SipUserAgent/SipUserAgentResults.h"

namespace JxTech
{

// Who ends the call

void CCallCx::Terminate(unsigned uCause)
{
    // While a provisional response awaits its PRACK, the final one has to wait. The cause and the
    // wish to end are only stored here, and the dialog is not touched.
    if (m_eAfterPrack && m_pSipServerEventControl)
    {
        SipCallTrace(eTRACE_DEBUG, "Cannot send call termination because the call did not receive a PRACK for the "
                                   "previous provisional response.Send it later.");
        // To the caller, who has not heard of the answer, the line was busy.
        m_uBufferedCause = uCause == uCAUSE_NORMAL_CLEARING && m_eAfterPrack == eCONNECTED ? uCAUSE_USER_BUSY : uCause;
        // Must follow the choice of the cause, which still looks at the old value.
        m_eAfterPrack = eTERMINATING;
        m_stream.Stop(); // The channel may serve another call meanwhile.
        return;
    }

    // RefuseInvite takes the control away, so EndDialog below does not answer the same INVITE
    // again with a 487.
    if (m_pSipServerEventControl)
    {
        RefuseInvite(uCause);
    }
    else
    {
        SipCallTrace(eTRACE_DEBUG, "Terminate. Reason: %u.", uCause);
        AbortTransferOfTransferee();
    }
    EndDialog(uCause);
}

void CCallCx::RefuseInvite(unsigned uCause)
{
    const uint16_t uStatusCode = MapCauseToSipStatus(*m_pStorage, uCause);
    SipCallTrace(eTRACE_DEBUG, "Received invitation refused. Reason: %u. SIP code: %d", uCause, uStatusCode);
    // Relies on the numeric order of the causes; both ends of the range count as a bad
    // destination.
    if (uCause >= uCAUSE_UNALLOCATED_NUMBER && uCause <= uCAUSE_NO_ROUTE)
    {
        // A forwarded call may yet find its destination outside the unit.
        const CEComPtr<CCallCx> caller = FindOtherEnd();
        if (!caller || !caller->m_forwarder.IsCaller())
        {
            NotifyCallObserver(ISipCallObserver::eREJECT_CALL_BAD_DESTINATION);
        }
    }
    else if (uCause == uCAUSE_USER_BUSY)
    {
        NotifyCallObserver(ISipCallObserver::eREJECT_CALL_BUSY);
    }
    SendErrorResponse(*TakeInviteControl(), uStatusCode, nullptr, AddReasonHeader(uCause));
}

// The call interface learns the real cause, whereas the peer is told normal clearing only.
void CCallCx::SessionFailed(unsigned uCause, std::unique_ptr<ICallReleaseInfo> pInfo)
{
    SipCallTrace(eTRACE_WARNING, "session has failed. Reason: %u.", uCause);
    if (CallInfoAs<CCallReleaseInitialRegistration>(pInfo) != nullptr)
    {
        SipCallTrace(eTRACE_WARNING, "session has failed. Initial Registration found.");
    }
    CmSendCallRelease(uCause, std::move(pInfo));
    EndDialog(uCAUSE_NORMAL_CLEARING);
}

void CCallCx::FinishCall(unsigned uCause)
{
    if (m_pCallCxMgr != nullptr)
    {
        CmSendCallRelease(uCause);
        EndDialog(uCause);
    }
}

// Forks go first, so that releasing context 0 leaves the list empty and LeaveTables runs. With the
// state at eTERMINATED, EndDialog sends neither CANCEL nor BYE.
void CCallCx::Abandon()
{
    while (m_vecpContext.size() > 1)
    {
        ReleaseContext(1);
    }
    if (m_pCallCxMgr != nullptr)
    {
        SetState(eTERMINATED);
        FinishCall();
    }
}

void CCallCx::EvTerminated(ISipSessionSvc& rSvc, ISipServerEventControl& rControl, const CSipPacket& rBye)
{
    const unsigned uIndex = FindContext(rSvc);
    SipCallTrace(eTRACE_DEBUG, "Session terminated by peer on call context 0x%08X (%u).",
                 GetTraceId(m_vecpContext[uIndex].Get()), uIndex);
    if (RejectUnsupportedRequire(rControl, rBye))
    {
        return;
    }
    // Sent before anything is released, because the context is still needed for the response.
    SendResponse(rControl, 200, "OK");
    if (uIndex != 0)
    {
        ReleaseContext(uIndex);
        return;
    }

    RecordSipDisconnectReason(200);
    const unsigned uCause = ParseReasonCause(rBye, uCAUSE_NORMAL_CLEARING);
    // The release with the charges has to come first. CmSendCallRelease lets only one through, so
    // the plain release made by FinishCall afterwards is dropped.
    if (std::optional<CCallProperties> aoc;
        JxSucceeded(CSipAocHeaderParser::ParseHeader(rBye, *m_pStorage, aoc)) && aoc)
    {
        SipCallTrace(eTRACE_DEBUG, "Received BYE with AOC.");
        CmSendCallRelease(uCause, std::make_unique<CCallReleaseAoc>(*aoc));
    }
    // When an early dialog ends, others may still answer the INVITE.
    m_bConfirmed || !m_bCaller ? ReleaseEndedDialog(0, uCause) : FinishCall(uCause);
}

// The two sides

void CCallCx::CmSendCallRelease(unsigned uCause, std::unique_ptr<ICallReleaseInfo> pInfo)
{
    // Tests and sets the flag in one step, so the call interface hears of one release however many
    // paths lead here.
    if (std::exchange(m_bCallReleased, true))
    {
        SipCallTrace(
            eTRACE_DEBUG,
            "CCallCx::CmSendCallRelease cannot send a call release with cause %u since the call is already released.",
            uCause);
        return;
    }
    SipCallTrace(eTRACE_DEBUG, "CCallCx::CmSendCallRelease with cause %u.", uCause);
    m_pStorage->GetCallInterface()->CallRelease(m_uCallId, uCause, std::move(pInfo));
}

// Says to the peer whatever ends the call from where it stands. Once more changes nothing.
void CCallCx::EndDialog(unsigned uCause)
{
    if (HasSipClientTransaction() && m_eState != eTERMINATED)
    {
        SipCallTrace(eTRACE_DEBUG, "Cancelling client transaction.");
        // Reads the INVITE from the client transaction and must therefore run before that is
        // cleared below.
        ReportSilence();
        GetSipClientTransaction()->CancelRequest(AddReasonHeader(uCause), nullptr);
        if (!m_bConfirmed) // Else it is a re-INVITE, and the BYE follows.
        {
            // Lets EvSuccess recognise a 200 that crossed the CANCEL.
            SetState(eCANCELLING);
        }
    }
    ClearSipClientTransaction();
    if (m_pSipServerEventControl)
    {
        SipCallTrace(eTRACE_DEBUG, "Terminating server transaction.");
        SendErrorResponse(*TakeInviteControl(), 487, "Request Terminated", AddReasonHeader(uCause));
    }

    if (IsEstablished())
    {
        SipCallTrace(eTRACE_DEBUG, "Terminating connected session.");
        // Set before SendBye, since a BYE that has to be deferred is later sent only in this
        // state.
        SetState(eTERMINATING);
        m_byeTimer.Start(uBYE_PATIENCE_MS);
        SendBye(0, uCause);
    }
    else if (IsTerminating())
    {
        // After a CANCEL this sends nothing, as the state is eCANCELLING. The context stays for
        // the final response to the INVITE.
        SendDeferredBye("FinishCall");
    }
    else
    {
        SetState(eTERMINATED);
    }

    m_stream.Stop();
    RelayTargetFailure(CSipStatusLine(487, {}));
    if (const CEComPtr<CCallCx> waiting = ClearPendingTransfer(); waiting && waiting->IsEstablished())
    {
        waiting->ReportTransferResult(false, "call with target has ended");
    }
    // After a BYE or CANCEL the state is another one, and context 0 is kept until the peer has
    // answered.
    if (m_eState == eTERMINATED)
    {
        ReleaseContext(0);
    }
}

// The next caller should not wait for that server, too.
void CCallCx::ReportSilence() const
{
    // Silence means that a first INVITE was sent, not even a 100 came back, and m_answerMayTake
    // has run out. Giving up after 400 ms reports nothing, after 3 s it does. Needs a client
    // transaction, as EndDialog makes sure.
    const auto invite = GetInterface<ISipRequestContext>(GetSipClientTransaction());
    if (!m_bConfirmed && !m_answerMayTake.IsRunning() && invite->GetLastSentPacket() &&
        !invite->GetLastReceivedPacket())
    {
        m_pStorage->m_pServerChooser->OnFailed(*invite->GetLastSentPacket(), true);
    }
}

// BYE

void CCallCx::SendBye(unsigned uIndex, unsigned uCause)
{
    CTransactionPtr transaction;
    const JxResult res = GetSvc<ISipSessionSvc>(uIndex)->Bye(nullptr, AddReasonHeader(uCause, CreateExtraHeaders(true)),
                                                             nullptr, transaction);
    if (JxSucceeded(res))
    {
        return;
    }

    // There is one place for a deferred cause, and SendDeferredBye uses it for context 0. The BYE
    // to a lost fork is therefore not deferred.
    const bool bDefer = res == resFE_SIPUSERAGENT_REQUEST_PENDING && !IsLostFork(uIndex);
    SipCallTrace(eTRACE_WARNING, "CCallCx::SendBye - Cannot send BYE for context 0x%08X.%s",
                 GetTraceId(m_vecpContext[uIndex].Get()), bDefer ? " Deferring it." : "");
    if (bDefer)
    {
        m_uDeferredByeCause = uCause;
        return;
    }
    // Posted because callers such as EndDialog go on working with the call after SendBye. The
    // context is held and its index looked up only when this runs, as contexts may have moved by
    // then.
    Post([this, context = m_vecpContext[uIndex]] { ReleaseEndedDialog(FindContext(*context)); });
}

void CCallCx::SendDeferredBye(const char* pszOperation)
{
    // Emptied before the attempt, since SendBye fills it again if a request is still pending.
    if (const std::optional<unsigned> uCause = std::exchange(m_uDeferredByeCause, std::nullopt);
        uCause && m_eState == eTERMINATING)
    {
        SipCallTrace(eTRACE_WARNING, "CCallCx::%s - Trying to send the deferred BYE for context 0x%08X.", pszOperation,
                     GetTraceId(m_vecpContext[0].Get()));
        SendBye(0, *uCause);
    }
}

void CCallCx::OnByeOverdue()
{
    // Frees the unit's side of the call without waiting for the peer any longer. The dialog
    // context is not released here.
    CmSendCallRelease(uCAUSE_NORMAL_CLEARING);
    CCallTableLock(*m_pStorage->GetCallTable())->ReleaseCall(m_pStorage->GetCallInterfaceId(), m_uCallId);
}

void CCallCx::EvByeProgress(ISipSessionSvc&, ISipClientEventControl& rControl, const CSipPacket&)
{
    rControl.ClearClientEvents();
}

void CCallCx::EvByeSuccess(ISipSessionSvc& rSvc, ISipClientEventControl& rControl, const CSipPacket& rResponse)
{
    rControl.ClearClientEvents();
    const unsigned uIndex = FindContext(rSvc);
    SipCallTrace(eTRACE_DEBUG, "Session terminated on call context 0x%08X (%u).",
                 GetTraceId(m_vecpContext[uIndex].Get()), uIndex);

    std::optional<CCallProperties> aoc;
    CSipAocHeaderParser::ParseHeader(rResponse, *m_pStorage, aoc);
    // Charges travel with the release only, so they come too late once it has been sent. Those of
    // a lost fork do not belong to this call.
    if (aoc && m_bCallReleased)
    {
        SipCallTrace(eTRACE_WARNING, "Received 200-OK with AOC but the call is already released.");
    }
    else if (aoc && !IsLostFork(uIndex))
    {
        SipCallTrace(eTRACE_DEBUG, "Received 200-OK with AOC.");
        CmSendCallRelease(uCAUSE_NORMAL_CLEARING, std::make_unique<CCallReleaseAoc>(*aoc));
    }
    ReleaseEndedDialog(uIndex);
}

void CCallCx::EvByeFailure(ISipSessionSvc& rSvc, ISipClientEventControl& rControl, const CSipPacket&)
{
    rControl.ClearClientEvents();
    const unsigned uIndex = FindContext(rSvc);
    SipCallTrace(eTRACE_WARNING, "Session failed to terminate on call context 0x%08X (%u).",
                 GetTraceId(m_vecpContext[uIndex].Get()), uIndex);
    // A BYE that was refused ends the dialog just like one that was accepted.
    ReleaseEndedDialog(uIndex);
}

// The end

// There is nothing left to say to the peer. Nothing happens when it is gone already.
void CCallCx::ReleaseEndedDialog(unsigned uIndex, unsigned uCause)
{
    if (uIndex >= m_vecpContext.size())
    {
        return;
    }
    if (uIndex == 0)
    {
        // Set first, so that EndDialog, reached through FinishCall, has no BYE to send and
        // releases context 0 at once.
        SetState(eTERMINATED);
        FinishCall(uCause);
    }
    else
    {
        ReleaseContext(uIndex);
    }
}

void CCallCx::ReleaseContext(unsigned uIndex)
{
    if (uIndex < m_vecpContext.size())
    {
        SipCallTrace(eTRACE_DEBUG, "Releasing call context 0x%08X.", GetTraceId(m_vecpContext[uIndex].Get()));
        // Done while the context can still be read from the list. An entry left behind could be
        // taken for that of a later context at the same address.
        m_mapForkAnswers.erase(m_vecpContext[uIndex].Get());
        CSipCx::ReleaseContext(uIndex);
    }
    // The check of m_pCallCxMgr keeps LeaveTables from running twice.
    if (m_vecpContext.empty() && m_pCallCxMgr != nullptr)
    {
        LeaveTables();
    }
}

void CCallCx::LeaveTables()
{
    SetState(eTERMINATED);
    m_stream.Stop(); // Its figures go into the record, which is published when the call is let go.
    m_byeTimer.Stop();
    m_transferorTimer.Stop();
    m_targetTimer.Stop();
    m_pendingTransferTimer.Stop();
    m_transferOutcomeTimer.Stop();
    m_pReplacedDialog.Reset();

    // Catches the paths on which the call interface has not yet heard of the end.
    if (!m_bCallReleased)
    {
        SipCallTrace(eTRACE_WARNING, "Call is not released in the CCallCx destructor. Release it.");
        CmSendCallRelease(uCAUSE_NORMAL_CLEARING);
    }
    CCallTableLock(*m_pStorage->GetCallTable())->ReleaseCall(m_pStorage->GetCallInterfaceId(), m_uCallId);
    // The pointer is null before RemoveCallCx runs, so a call back into this object finds it gone
    // already. This stays the last step, since the manager may let go of the object.
    std::exchange(m_pCallCxMgr, nullptr)->RemoveCallCx(m_uCallId);
}

void CCallCx::RecordSipDisconnectReason(uint16_t uStatusCode) const
{
    WithCall([=](CCall& rCall) {
        rCall.GetSrcCallPeer()->GetProperties().SetPropertyInt(uCP_SIP_DISCONNECT_REASON, uStatusCode);
    });
}

} // namespace JxTech
