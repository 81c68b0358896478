#include "SipTransaction/CSipServerTransaction.h"

#include <utility>

namespace JxTech
{

CSipServerTransaction::CSipServerTransaction(const SCreation& rstCreation, EState eState, const char* pszClass,
                                             SJxTraceNode& rstTraceNode)
    : CSipTransaction(rstCreation, eState, pszClass, rstTraceNode), m_peerAddr(rstCreation.m_rRequest.GetPeerAddr())
{
}

bool CSipServerTransaction::IsFromPeer(const CSipPacket& rPacket) const
{
    return m_peerAddr.IsEqualAddress(rPacket.GetPeerAddr()) &&
           m_peerAddr.GetScopeId() == rPacket.GetPeerAddr().GetScopeId();
}

bool CSipServerTransaction::MatchCancel(const CSipPacket& rPacket, ESipMethod eMethod) const
{
    return eMethod == eSIP_METHOD_CANCEL && IsFromPeer(rPacket);
}

void CSipServerTransaction::InternalEvRequestCancelledA(const CSipPacket& rCancel)
{
    if (m_pTransactionUser != nullptr)
    {
        m_pTransactionUser->EvRequestCancelled(rCancel, this);
        return;
    }
    const CNewSipPacketPtr pResponse = CNewSipPacketPtr::Make(rCancel, 200, "OK", CSipPacket::eDONT_COPY_RECORD_ROUTE);
    pResponse->GetHeaderList().Sort();
    StatelessSend(*pResponse, eON_ITS_OWN);
}

void CSipServerTransaction::SendResponse(const CSipPacket& rResponse, bool bNotifyUser)
{
    m_bUserSendPending |= bNotifyUser;
    SendAndKeep(rResponse, bNotifyUser ? eFOR_USER : eON_ITS_OWN);
}

void CSipServerTransaction::InternalEvCommandResultA(JxResult res, bool bForUser)
{
    if (!JxIsSent(res))
    {
        JxTrace2(nullptr, m_rstTraceNode, "%s(%p)::InternalEvCommandResultA-Packet failed to be sent.", m_pszClass,
                 this);
        if (bForUser)
        {
            TellSendFailed(res);
        }
    }
    else if (bForUser && m_pTransactionUser != nullptr)
    {
        m_pTransactionUser->EvResponseSent(this);
    }
    OnSendCompleted(res);
}

void CSipServerTransaction::EvTransportError(JxResult res)
{
    TellSendFailed(res);
}

void CSipServerTransaction::TellSendFailed(JxResult res)
{
    if (std::exchange(m_bUserSendPending, false) && m_pTransactionUser != nullptr)
    {
        m_pTransactionUser->EvSendFailed(this, res);
    }
}

void CSipServerTransaction::Terminate()
{
    if (ISipTransactionUser* pUser = std::exchange(m_pTransactionUser, nullptr); pUser != nullptr)
    {
        pUser->EvTransactionTerminated(this);
    }
    TerminateTransaction();
}

void CSipServerTransaction::ReleasionFirstStep()
{
    Terminate();
    CSipTransaction::ReleasionFirstStep();
}

} // namespace JxTech
