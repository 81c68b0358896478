#include "SipTransaction/CSipServerInviteTransaction.h"

#include "Basic/JxAssert.h"
#include "SipTransaction/SipTransactionTraceNodes.h"

namespace JxTech
{

namespace
{

constexpr uint32_t uTRYING_DELAY_MS = 200;

} // namespace

CSipServerInviteTransaction::CSipServerInviteTransaction(const SCreation& rstCreation)
    : CSipServerTransaction(rstCreation, ePROCEEDING, "CSipServerInviteTransaction",
                            g_stSipStackSipTransactionCSipServerInviteTransaction)
{
}

bool CSipServerInviteTransaction::Match(const CSipPacket& rPacket, ESipMethod eMethod) const
{
    if (eMethod != eSIP_METHOD_ACK)
    {
        return CSipServerTransaction::Match(rPacket, eMethod);
    }
    // By the old rules the ACK of a success looks the same as that of a failure.
    const bool bTakesAnyAck = !ms_bEnableServerInviteSameBranchAck && !IsRfc2543();
    return (m_bExpectsAck || bTakesAnyAck) && IsFromPeer(rPacket);
}

void CSipServerInviteTransaction::ProcessFirstRequest(const CSipPacket& rRequest)
{
    m_pInvite = CSipPacketPtr::Share(&rRequest);
    StartTimer(eTIMER_TRYING, uTRYING_DELAY_MS);
}

bool CSipServerInviteTransaction::InternalEvProcessPacketA(const CSipPacket& rRequest)
{
    if (m_eState == eCOMPLETED && rRequest.GetMethod() == eSIP_METHOD_ACK)
    {
        EnterConfirmed();
        return false;
    }
    if (m_eState == ePROCEEDING || m_eState == eCOMPLETED)
    {
        Retransmit();
    }
    return true;
}

JxResult CSipServerInviteTransaction::Send(const CSipPacket& rResponse, bool bNotifyUser)
{
    if (m_eState == ePROCEEDING)
    {
        StopTimer(eTIMER_TRYING);
        m_pInvite.Reset();
    }

    const ESipStatusClass eClass = rResponse.GetStatusLine()->GetClass();
    const bool bFailure = eClass > eSIP_STATUS_CLASS_SUCCESS && eClass != eSIP_STATUS_CLASS_UNKNOWN;
    if (bFailure)
    {
        // The ACK may be here before the response counts as sent.
        m_bExpectsAck = true;
    }
    SendResponse(rResponse, bNotifyUser);

    if (eClass == eSIP_STATUS_CLASS_SUCCESS)
    {
        m_eState = eSUCCEEDED;
        StartTimer(eTIMER_H, OrTimeout(ms_uTimerHMs));
    }
    else if (bFailure && m_eState != eCOMPLETED)
    {
        EnterCompleted();
    }
    else if (eClass == eSIP_STATUS_CLASS_UNKNOWN)
    {
        JxTrace2(nullptr, m_rstTraceNode,
                 "CSipServerInviteTransaction(%p)::Send-Received invalid/unknown status message", this);
        return resFE_INVALID_ARGUMENT;
    }
    return resS_OK;
}

void CSipServerInviteTransaction::EnterCompleted()
{
    m_eState = eCOMPLETED;
    if (!IsReliable())
    {
        StartRetransmissionTimer(eTIMER_G, m_stTimers.m_uT1Ms, m_stTimers.m_uT2Ms);
    }
    StartTimer(eTIMER_H, OrTimeout(ms_uTimerHMs));
}

void CSipServerInviteTransaction::EnterConfirmed()
{
    if (IsReliable())
    {
        Terminate();
        return;
    }
    m_eState = eCONFIRMED;
    StopAllTimers();
    StartTimer(eTIMER_I, m_stTimers.m_uT4Ms);
}

void CSipServerInviteTransaction::SendTrying()
{
    const CNewSipPacketPtr pTrying =
        CNewSipPacketPtr::Make(*m_pInvite, 100, "Trying", CSipPacket::eDONT_COPY_RECORD_ROUTE);
    pTrying->GetHeaderList().Sort();
    m_pInvite.Reset();
    SendResponse(*pTrying, false);
}

void CSipServerInviteTransaction::OnTimer(unsigned uTimer, void*)
{
    switch (uTimer)
    {
    case eTIMER_G:
        Retransmit();
        break;
    case eTIMER_H:
    case eTIMER_I:
        Terminate();
        break;
    case eTIMER_TRYING:
        SendTrying();
        break;
    default:
        JX_ASSERT(false);
    }
}

} // namespace JxTech
