#include "SipUserAgent/Sessions/CSipSessionTransaction.h"

#include "SipCore/CSipCoreEventList.h"
#include "SipUserAgent/Sessions/CSipSessionSvc.h"
#include "SipUserAgent/SipOwnedRequests.h"
#include "SipUserAgent/SipUserAgentResults.h"

namespace JxTech
{

unsigned CSipSessionTransaction::AddRcsRef()
{
    m_rSession.GetSelf().AddIfRef();
    return ++m_uReferences;
}

unsigned CSipSessionTransaction::ReleaseRcsRef()
{
    ISipSessionSvc& rSession = m_rSession.GetSelf();
    const unsigned uLeft = --m_uReferences;
    if (uLeft == 0)
    {
        delete this;
    }
    rSession.ReleaseIfRef();
    return uLeft;
}

CEComPtr<ISipRequestContext> CSipSessionTransaction::MakeRequestContext(void* pOpaque)
{
    return MakeSipRequestContext(&m_rSession.GetSelf(), this, pOpaque);
}

void CSipSessionTransaction::TellManager(ISipRequestContext& rReqCtx, const CSipPacket& rResponse,
                                         CResponseEvent progress, CResponseEvent success, CResponseEvent failure)
{
    const auto control = GetSipEventControl<ISipClientEventControl>(rReqCtx);
    ISipSessionMgr* const pMgr = m_rSession.GetManager();
    if (pMgr == nullptr)
    {
        control->ClearClientEvents();
        return;
    }
    const ESipStatusClass eClass = rResponse.GetStatusLine()->GetClass();
    const CResponseEvent event = eClass == eSIP_STATUS_CLASS_PROVISIONAL ? progress
                                 : eClass == eSIP_STATUS_CLASS_SUCCESS   ? success
                                                                         : failure;
    (pMgr->*event)(m_rSession, *control, rResponse);
}

// A received BYE

JxResult CSipSessionTransactionUasBye::AllowSendingRequest(ESipMethod) const
{
    return resFE_INVALID_STATE;
}

SSipRefusal CSipSessionTransactionUasBye::AllowReceivingRequest(ESipMethod) const
{
    return {uSERVER_ERROR, resFE_SIPUSERAGENT_REQUEST_PENDING};
}

void CSipSessionTransactionUasBye::Clear()
{
    m_rSession.Forget(*this);
}

JxResult CSipSessionTransactionUasBye::HandlePacket(const CSipPacket& rBye)
{
    const CEComPtr<ISipRequestContext> reqCtx = MakeRequestContext(nullptr);
    const JxResult res = ReceiveSipRequest(*reqCtx, &m_rSession.GetSelf(), rBye);
    if (JxFailed(res))
    {
        JxTrace2(nullptr, g_stSipNode<CSipSessionTransactionUasBye>,
                 "CSipSessionTransactionUasBye(%p)::HandlePacket()- Could not create the transaction (%x)", this, res);
        m_rSession.Forget(*this);
    }
    return res;
}

void CSipSessionTransactionUasBye::OnPacketReceived(ISipRequestContext&, const CSipPacket&, CSipCoreEventList& rEvents)
{
    rEvents.AddEvent(nullptr, this, false);
}

void CSipSessionTransactionUasBye::CallEvent(ISipRequestContext& rReqCtx, void*, const CSipPacket& rBye)
{
    const auto control = GetSipEventControl<ISipServerEventControl>(rReqCtx);
    if (ISipSessionMgr* const pMgr = m_rSession.GetManager(); pMgr != nullptr)
    {
        pMgr->EvTerminated(m_rSession, *control, rBye);
        return;
    }
    JxTrace2(nullptr, g_stSipNode<CSipSessionTransactionUasBye>,
             "CSipSessionTransactionUasBye(%p)::CallEvent- No manager; rejecting BYE %p.", this, &rBye);
    control->SendResponse(uSERVER_ERROR, nullptr, nullptr, nullptr);
}

JxResult CSipSessionTransactionUasBye::SendResponse(ISipRequestContext& rReqCtx, const CSipPacket& rRequest,
                                                    uint16_t uStatusCode, const char* pszReason,
                                                    std::unique_ptr<CHeaderList> pExtraHeaders,
                                                    std::unique_ptr<CSipMessageBody> pBody)
{
    const CNewSipPacketPtr response =
        CNewSipPacketPtr::Make(rRequest, uStatusCode, pszReason, CSipPacket::eDONT_COPY_RECORD_ROUTE,
                               std::move(pExtraHeaders), std::move(pBody));
    const JxResult res = rReqCtx.UpdatePacket(*response);
    if (JxFailed(res))
    {
        JxTrace2(nullptr, g_stSipNode<CSipSessionTransactionUasBye>,
                 "CSipSessionTransactionUasBye(%p)::SendResponse()-Could not update the packet (%x)", this, res);
    }
    return res == resS_OK ? OnPacketUpdated(rReqCtx, *response) : JxFailed(res) ? res : resS_OK;
}

JxResult CSipSessionTransactionUasBye::OnPacketUpdated(ISipRequestContext& rReqCtx, CSipPacket& rResponse)
{
    const JxResult res = rReqCtx.SendPacketThroughTransaction(rResponse);
    if (JxFailed(res))
    {
        JxTrace2(nullptr, g_stSipNode<CSipSessionTransactionUasBye>,
                 "CSipSessionTransactionUasBye(%p)::OnPacketUpdated()-Could not send the packet", this);
    }
    if (rResponse.IsFinalResponse())
    {
        const CReqCtxCoreSvcPtr pSelf(this);
        rReqCtx.SetOwner(nullptr);
        if (JxSucceeded(res) && rResponse.GetStatusLine()->GetClass() == eSIP_STATUS_CLASS_SUCCESS)
        {
            m_rSession.EndDialog(*this, true);
        }
        m_rSession.Forget(*this);
    }
    return JxFailed(res) ? res : resS_OK;
}

// A BYE of ours

JxResult CSipSessionTransactionUacBye::AllowSendingRequest(ESipMethod) const
{
    return resFE_INVALID_STATE;
}

SSipRefusal CSipSessionTransactionUacBye::AllowReceivingRequest(ESipMethod eMethod) const
{
    return eMethod == eSIP_METHOD_BYE ? SSipRefusal()
                                      : SSipRefusal{ms_uRejectionStatus, resFE_SIPUSERAGENT_REQUEST_PENDING};
}

void CSipSessionTransactionUacBye::Clear()
{
    m_rSession.Forget(*this); // The BYE goes on until it is answered.
}

void CSipSessionTransactionUacBye::OnPacketReceived(ISipRequestContext& rReqCtx, const CSipPacket& rResponse,
                                                    CSipCoreEventList& rEvents)
{
    rEvents.AddEvent(nullptr, this, false);
    if (rResponse.IsFinalResponse())
    {
        rReqCtx.SetOwner(nullptr);
        if (rResponse.GetStatusLine()->GetClass() == eSIP_STATUS_CLASS_SUCCESS)
        {
            m_rSession.EndDialog(*this, true);
        }
        m_rSession.Forget(*this);
    }
}

void CSipSessionTransactionUacBye::CallEvent(ISipRequestContext& rReqCtx, void*, const CSipPacket& rResponse)
{
    TellManager(rReqCtx, rResponse, &ISipSessionMgr::EvByeProgress, &ISipSessionMgr::EvByeSuccess,
                &ISipSessionMgr::EvByeFailure);
}

JxResult CSipSessionTransactionUacBye::OnPacketUpdated(ISipRequestContext& rReqCtx, CSipPacket& rBye)
{
    return SendUpdatedSipPacket(rReqCtx, rBye,
                                {g_stSipNode<CSipSessionTransactionUacBye>, "CSipSessionTransactionUacBye", this});
}

} // namespace JxTech
