#include "SipTransaction/CSipServerNonInviteTransaction.h"

#include "Basic/JxAssert.h"
#include "SipTransaction/SipTransactionTraceNodes.h"

namespace JxTech
{

CSipServerNonInviteTransaction::CSipServerNonInviteTransaction(const SCreation& rstCreation)
    : CSipServerTransaction(rstCreation, eTRYING, "CSipServerNonInviteTransaction",
                            g_stSipStackSipTransactionCSipServerNonInviteTransaction)
{
}

bool CSipServerNonInviteTransaction::InternalEvProcessPacketA(const CSipPacket&)
{
    Retransmit();
    return true;
}

JxResult CSipServerNonInviteTransaction::Send(const CSipPacket& rResponse, bool bNotifyUser)
{
    SendResponse(rResponse, bNotifyUser);
    if (m_eState == eCOMPLETED)
    {
        return resS_OK;
    }
    if (rResponse.GetStatusLine()->GetClass() == eSIP_STATUS_CLASS_PROVISIONAL)
    {
        m_eState = ePROCEEDING;
        return resS_OK;
    }
    m_eState = eCOMPLETED;
    if (!IsReliable())
    {
        StartTimer(ms_uTimerJId, OrTimeout(ms_uTimerJMs));
    }
    return resS_OK;
}

void CSipServerNonInviteTransaction::OnSendCompleted(JxResult res)
{
    // Nobody repeats a request over a stream. A user that hears of a failure decides itself.
    if (m_eState == eCOMPLETED && IsReliable() && !AreSendsPending() &&
        (JxIsSent(res) || m_pTransactionUser == nullptr))
    {
        Terminate();
    }
}

void CSipServerNonInviteTransaction::OnTimer(unsigned uTimer, void*)
{
    if (JX_ASSERT(uTimer == ms_uTimerJId))
    {
        Terminate();
    }
}

} // namespace JxTech
