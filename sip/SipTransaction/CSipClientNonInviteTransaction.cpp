/*
 * Runs the client side of every request that is not an INVITE: it sends and repeats the request
 * until a final answer or timer F comes. Provisional answers are passed on without stopping the
 * timers. A final answer is told once; over an unreliable transport the transaction then stays for
 * timer K to swallow repeated copies.
 */
#include "SipTransaction/CSipClientNonInviteTransaction.h"

#include "Basic/JxAssert.h"
#include "SipTransaction/SipTransactionTraceNodes.h"

namespace JxTech
{

CSipClientNonInviteTransaction::CSipClientNonInviteTransaction(const SCreation& rstCreation)
    : CSipClientTransaction(rstCreation, eTRYING, "CSipClientNonInviteTransaction",
                            g_stSipStackSipTransactionCSipClientNonInviteTransaction)
{
}

void CSipClientNonInviteTransaction::ProcessFirstRequest(const CSipPacket& rRequest)
{
    SendAndKeep(rRequest, eFOR_USER);
    if (!IsReliable())
    {
        // Timer E starts at T1 and, unlike timer A of an INVITE, its interval is limited, by T2.
        StartRetransmissionTimer(eTIMER_E, m_stTimers.m_uT1Ms, m_stTimers.m_uT2Ms);
    }
    StartTimer(eTIMER_F, ms_uTimerFMs != 0 ? ms_uTimerFMs : GetTimeoutMs(rRequest));
}

bool CSipClientNonInviteTransaction::InternalEvProcessPacketA(const CSipPacket& rResponse)
{
    const ESipStatusClass eClass = rResponse.GetStatusLine()->GetClass();
    // The user has had the final answer, so whatever comes now is kept from it.
    if (m_eState >= eCOMPLETED)
    {
        return eClass != eSIP_STATUS_CLASS_PROVISIONAL;
    }
    switch (eClass)
    {
    case eSIP_STATUS_CLASS_UNKNOWN:
        break;

    case eSIP_STATUS_CLASS_PROVISIONAL:
        // No timer is stopped: timer F still limits the whole wait, and timer E changes its pace
        // when it next expires.
        m_eState = ePROCEEDING;
        if (m_pTransactionUser != nullptr)
        {
            m_pTransactionUser->EvProvisionalResponse(rResponse, this);
        }
        break;

    case eSIP_STATUS_CLASS_SUCCESS:
        TellSuccess(rResponse);
        Complete();
        break;

    default:
        TellFailure(rResponse, resS_SIPTRANSACTION_RESPONSE_RECEIVED);
        Complete();
    }
    return false;
}

void CSipClientNonInviteTransaction::Complete()
{
    if (IsReliable())
    {
        TerminateTransaction();
        return;
    }
    m_eState = eCOMPLETED;
    // Must come before timer K is started, or it would stop that one too.
    StopAllTimers();
    StartTimer(eTIMER_K, m_stTimers.m_uT4Ms);
}

void CSipClientNonInviteTransaction::OnTimer(unsigned uTimer, void* pOpaque)
{
    switch (uTimer)
    {
    case eTIMER_E:
        Retransmit();
        // The first expiry after a provisional answer starts timer E anew with equal first and
        // longest intervals, so the pace becomes constant. Passing this as the opaque value marks
        // the new timer; its later expiries find a value that is not null and do not start it
        // again.
        if (m_eState == ePROCEEDING && pOpaque == nullptr)
        {
            // The peer is at work: from now on it is only reminded.
            StartRetransmissionTimer(eTIMER_E, ms_uGlobalT2Ms, ms_uGlobalT2Ms, this);
        }
        break;
    case eTIMER_F:
        TimeOut("Timer F");
        break;
    case eTIMER_K:
        TerminateTransaction();
        break;
    default:
        JX_ASSERT(false);
    }
}

} // namespace JxTech
