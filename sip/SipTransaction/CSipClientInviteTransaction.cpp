/*
 * Runs the client side of an INVITE: it sends the request, repeats it over unreliable transports,
 * and passes the answers on to the transaction user. The state goes from eCALLING to ePROCEEDING
 * with the first provisional answer. A success ends the transaction at once, while a failure is
 * acknowledged here and, over an unreliable transport, leads to eCOMPLETED, where repeated answers
 * are met with another ACK. Timer D then ends the transaction.
 */
#include "SipTransaction/CSipClientInviteTransaction.h"

#include "Basic/JxAssert.h"
#include "Kernel/CTimer.h"
#include "SipTransaction/SipFollowUps.h"
#include "SipTransaction/SipTransactionTraceNodes.h"

namespace JxTech
{

namespace
{

constexpr uint32_t uDEFAULT_TIMER_D_MS = 32000;

} // namespace

// The times are fixed at creation, so later changes to the global values do not touch a running
// transaction. Given timers win even when they are 0; a 0 is then replaced by the default where
// the timer is started, not by the global value.
CSipClientInviteTransaction::CSipClientInviteTransaction(const SCreation& rstCreation)
    : CSipClientTransaction(rstCreation, eCALLING, "CSipClientInviteTransaction",
                            g_stSipStackSipTransactionCSipClientInviteTransaction),
      m_uTimerBMs(rstCreation.m_pstTimers != nullptr ? rstCreation.m_pstTimers->m_uTimerBMs : ms_uGlobalTBMs),
      m_uTimerDMs(rstCreation.m_pstTimers != nullptr ? rstCreation.m_pstTimers->m_uTimerDMs : ms_uGlobalTDMs)
{
}

// The deadline must be on the packet before it is sent, and it matches timer B. Timer A is needed
// only where the transport may lose the request, and its interval has no upper limit. Timer B runs
// over every transport.
void CSipClientInviteTransaction::ProcessFirstRequest(const CSipPacket& rRequest)
{
    const uint32_t uTimeoutMs = m_uTimerBMs != 0 ? m_uTimerBMs : GetTimeoutMs(rRequest);
    // A server that can be reached again when the caller has long gone must not ring anybody.
    rRequest.SetSendUntilMs(CTimer::GetSystemUpTimeMs() + uTimeoutMs);
    SendAndKeep(rRequest, eFOR_USER);
    if (!IsReliable())
    {
        StartRetransmissionTimer(eTIMER_A, m_stTimers.m_uT1Ms, UINT64_MAX);
    }
    StartTimer(eTIMER_B, uTimeoutMs);
}

// Only in eCALLING is the request still being repeated. Timer B is left alone, so an unanswered
// request still times out.
JxResult CSipClientInviteTransaction::StopRetransmission()
{
    if (m_eState != eCALLING)
    {
        JxTrace2(nullptr, m_rstTraceNode, "CSipClientInviteTransaction(%p)::StopRetransmission-Invalid state (%s).",
                 this,
                 m_eState == ePROCEEDING  ? "PROCEEDING"
                 : m_eState == eCOMPLETED ? "COMPLETED"
                                          : "TERMINATED");
        return resFE_INVALID_STATE;
    }
    return IsReliable() ? resSW_NO_RETRANSMISSION : StopTimer(eTIMER_A);
}

bool CSipClientInviteTransaction::InternalEvProcessPacketA(const CSipPacket& rResponse)
{
    const ESipStatusClass eClass = rResponse.GetStatusLine()->GetClass();
    switch (m_eState)
    {
    case eCALLING:
    case ePROCEEDING:
        OnAwaitedResponse(rResponse, eClass);
        return false;

    case eCOMPLETED:
        // A repeated failure suggests that the ACK was lost, so it is sent again. The user has
        // already been told and hears nothing. Late provisional answers and successes get no ACK
        // here.
        if (eClass > eSIP_STATUS_CLASS_SUCCESS)
        {
            SendAck(rResponse, eRETRANSMISSION);
        }
        return true;

    default:
        // It had come before the first success was dealt with. The core acknowledges every copy.
        if (eClass == eSIP_STATUS_CLASS_SUCCESS)
        {
            ms_pTransportMgr->ReinjectPacketA(rResponse);
        }
        return false;
    }
}

void CSipClientInviteTransaction::OnAwaitedResponse(const CSipPacket& rResponse, ESipStatusClass eClass)
{
    switch (eClass)
    {
    case eSIP_STATUS_CLASS_UNKNOWN:
        return;

    case eSIP_STATUS_CLASS_PROVISIONAL:
        // Only the first provisional answer changes the state. From then on neither timer A nor
        // timer B runs, so the called side may take as long as it likes. Every provisional answer
        // reaches the user.
        if (m_eState == eCALLING)
        {
            m_eState = ePROCEEDING;
            StopAllTimers();
        }
        if (m_pTransactionUser != nullptr)
        {
            m_pTransactionUser->EvProvisionalResponse(rResponse, this);
        }
        return;

    case eSIP_STATUS_CLASS_SUCCESS:
        TellSuccess(rResponse);
        TerminateTransaction();
        return;

    default:
        break;
    }

    SendAck(rResponse, eON_ITS_OWN);
    TellFailure(rResponse, resS_SIPTRANSACTION_RESPONSE_RECEIVED);
    // A reliable transport brings no repeated answers, so there is nothing to stay for.
    if (IsReliable())
    {
        TerminateTransaction();
        return;
    }
    m_eState = eCOMPLETED;
    StopTimer(eTIMER_A);
    StartTimer(eTIMER_D, m_uTimerDMs != 0 ? m_uTimerDMs : uDEFAULT_TIMER_D_MS);
}

// The ACK is derived from the INVITE as it was last sent, but takes its To from the response,
// which holds the tag added by the answering side. A response without To leaves the one of the
// INVITE. The headers are sorted after the exchange. It is sent without a transaction, as an ACK
// is never answered.
void CSipClientInviteTransaction::SendAck(const CSipPacket& rResponse, ESendReason eReason)
{
    const CNewSipPacketPtr pAck = MakeFollowUp(*m_pLastSentPacket, "ACK");
    if (!pAck)
    {
        return;
    }
    if (const CSipHeader* pTo = rResponse.GetHeaderList().Get(eHDR_TO); pTo != nullptr)
    {
        pAck->GetHeaderList().ReplaceHeaderTypeWith(std::make_unique<CSipHeader>(*pTo));
        pAck->GetHeaderList().Sort();
    }
    StatelessSend(*pAck, eReason);
}

// Timer B reports a time-out, whereas timer D ends quietly because the failure has already been
// told.
void CSipClientInviteTransaction::OnTimer(unsigned uTimer, void*)
{
    switch (uTimer)
    {
    case eTIMER_A:
        Retransmit();
        break;
    case eTIMER_B:
        TimeOut("Timer B");
        break;
    case eTIMER_D:
        TerminateTransaction();
        break;
    default:
        JX_ASSERT(false);
    }
}

} // namespace JxTech
