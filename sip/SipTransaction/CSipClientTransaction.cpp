#include "SipTransaction/CSipClientTransaction.h"

#include "Network/ISocket.h"
#include "SipTransaction/SipFollowUps.h"

#include <utility>

namespace JxTech
{

void CSipClientTransaction::InternalEvCommandResultA(JxResult res, bool)
{
    if (!JxIsSent(res))
    {
        JxTrace2(nullptr, m_rstTraceNode, "%s(%p)::InternalEvCommandResultA-Packet has failed to be sent.", m_pszClass,
                 this);
        ReportUnavailable("InternalEvCommandResultA", res);
    }
}

void CSipClientTransaction::EvTransportError(JxResult res)
{
    ReportUnavailable("EvTransportError", res);
}

void CSipClientTransaction::ReportUnavailable(const char* pszOperation, JxResult resCause)
{
    if (m_pTransactionUser != nullptr)
    {
        JxTrace2(nullptr, m_rstTraceNode, "%s(%p)::%s-Generating 503 response locally.", m_pszClass, this,
                 pszOperation);
    }
    // With these two the core knows a way to go on. Any other cause counts as a peer that does not answer.
    const bool bTellCause =
        resCause == resFE_TAVIKFW_NET_SOCK_CONNECTIONLOST || resCause == resFE_SIPTRANSPORT_PACKET_TOO_LARGE;
    GenerateFinalResponseLocally(uSERVICE_UNAVAILABLE, bTellCause ? resCause : resFE_TIMEOUT);
}

void CSipClientTransaction::TimeOut(const char* pszTimer)
{
    if (m_pTransactionUser != nullptr)
    {
        JxTrace2(nullptr, m_rstTraceNode,
                 "%s(%p)::EvTimerServiceMgrAwaken-Packet has failed to be sent because %s has elapsed. Generating 408 "
                 "response locally.",
                 m_pszClass, this, pszTimer);
    }
    GenerateFinalResponseLocally(uREQUEST_TIMEOUT, resFE_TIMEOUT);
}

void CSipClientTransaction::ReleasionFirstStep()
{
    GenerateFinalResponseLocally(uREQUEST_TIMEOUT, resFE_SIPTRANSACTION_TERMINATED);
    CSipTransaction::ReleasionFirstStep();
}

uint32_t CSipClientTransaction::GetTimeoutMs(const CSipPacket& rRequest)
{
    const bool bInDialog = !rRequest.GetTag(eHDR_TO).value_or("").empty();
    return bInDialog ? GetTimeoutInDialogMs() : ms_uTimeoutTimerMs;
}

void CSipClientTransaction::TellSuccess(const CSipPacket& rResponse)
{
    if (ISipTransactionUser* pUser = std::exchange(m_pTransactionUser, nullptr); pUser != nullptr)
    {
        pUser->EvSuccessResponse(rResponse, this);
    }
}

void CSipClientTransaction::TellFailure(const CSipPacket& rResponse, JxResult res)
{
    if (ISipTransactionUser* pUser = std::exchange(m_pTransactionUser, nullptr); pUser != nullptr)
    {
        pUser->EvFailureResponse(rResponse, this, res);
    }
}

void CSipClientTransaction::GenerateFinalResponseLocally(uint16_t uCode, JxResult resCause)
{
    if (m_pTransactionUser != nullptr && m_pLastSentPacket)
    {
        const CNewSipPacketPtr pResponse = MakeLocalResponse(*m_pLastSentPacket, uCode);
        TellFailure(*pResponse, resCause);
    }
    TerminateTransaction();
}

} // namespace JxTech
