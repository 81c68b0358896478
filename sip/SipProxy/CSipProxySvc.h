#pragma once

#include "SipCore/CSipManagedSvc.h"
#include "SipCore/ISipClientTransaction.h"
#include "SipCoreSvc/SipRequestOfSvc.h"
#include "SipProxy/CSipProxyHelper.h"

namespace JxTech
{

// What all proxy services offer.
template <typename TMgr>
class ISipProxySvc : public IEComUnknown
{
public:
    virtual JxResult SetManager(TMgr* pMgr) = 0; // Null is refused.
    virtual void SetConfig(std::shared_ptr<const CSipProxyConfig> pConfig) = 0;

    // For a request that is about to be forwarded, see CSipProxyHelper.
    virtual JxResult AddRecordRoute(CSipPacket& rRequest, const CNameAddr& rNameAddr, const CGenParamList* pParams) = 0;
    virtual JxResult AddLocalRecordRoute(CSipPacket& rRequest, const CNameAddr& rNameAddr,
                                         const CGenParamList* pParams) = 0;

protected:
    ~ISipProxySvc() = default;
};

// Who decides what becomes of the requests of a service with transactions. The received request comes with the copy
// that is to be forwarded; it is forwarded, or answered through its control.
template <typename TSvcInterface>
class ISipStatefulProxyMgr
{
public:
    virtual void EvRequestToForward(TSvcInterface* pSvc, ISipServerEventControl* pControl, const CSipPacket& rReceived,
                                    CSipPacket& rUpdated) = 0;
    virtual void EvRequestForProxy(TSvcInterface* pSvc, ISipServerEventControl* pControl, const CSipPacket& rReceived,
                                   CSipPacket& rUpdated) = 0;
    virtual void EvTooManyHops(TSvcInterface* pSvc, ISipServerEventControl* pControl, const CSipPacket& rReceived) = 0;
    virtual void EvClientTransactionTimeout(TSvcInterface* pSvc, ISipClientTransaction* pTransaction) = 0;

protected:
    ~ISipStatefulProxyMgr() = default;
};

// The base of the proxy services. They own what reaches their context, and take no part in the requests of others.
template <typename TSvc, typename TSvcInterface, typename TMgr, typename... TInterfaces>
class CSipProxySvc : public CSipManagedSvc<TSvc, TSvcInterface, TMgr, TInterfaces...>
{
public:
    using CSipManagedSvc<TSvc, TSvcInterface, TMgr, TInterfaces...>::CSipManagedSvc;

    void SetConfig(std::shared_ptr<const CSipProxyConfig> pConfig) override { m_pConfig = std::move(pConfig); }
    JxResult AddRecordRoute(CSipPacket& rRequest, const CNameAddr& rNameAddr, const CGenParamList* pParams) override
    {
        return HasConfig("AddRecordRoute") ? CSipProxyHelper::AddRecordRoute(*m_pConfig, rRequest, rNameAddr, pParams)
                                           : resFE_FAIL;
    }
    JxResult AddLocalRecordRoute(CSipPacket& rRequest, const CNameAddr& rNameAddr,
                                 const CGenParamList* pParams) override
    {
        return HasConfig("AddLocalRecordRoute")
                   ? CSipProxyHelper::AddLocalRecordRoute(*m_pConfig, rRequest, rNameAddr, pParams)
                   : resFE_FAIL;
    }

    CReqCtxCoreSvcPtr GetReqCtxCoreSvc(const CSipPacket&, ESipDirection) override { return {}; }
    ESipOwnerConfidenceLevel GetOwnerConfidenceLevel(const CSipPacket&) override { return eEXPECTED; }

    void OnPacketReadyToSend(ISipRequestContext&, CSipPacket& rPacket) override
    {
        if (const auto context = this->template GetFromContext<ISipContext>(); context && rPacket.IsRequest())
        {
            CSipProxyHelper::ProcessLocalRecordRoutes(
                static_cast<unsigned>(reinterpret_cast<uintptr_t>(context->GetOpaque())), rPacket);
        }
    }

protected:
    using CSipManagedSvc<TSvc, TSvcInterface, TMgr, TInterfaces...>::m_pMgr;

    // Without it nothing can be forwarded.
    bool HasConfig(const char* pszOperation) const
    {
        if (m_pConfig == nullptr)
        {
            JxTrace2(nullptr, g_stSipNode<TSvc>, "%s(%p)::%s-uninitialized config", TSvc::ms_clsid.m_pszName,
                     static_cast<const void*>(this), pszOperation);
        }
        return m_pConfig != nullptr;
    }

    CEComPtr<ISipRequestContext> MakeRequestContext(const CSipPacket& rPacket, ESipDirection eDirection)
    {
        return MakeRequestOfSvc(static_cast<TSvcInterface*>(this), this, rPacket, eDirection);
    }

    // For the services with transactions.

    // resFE_DUPLICATE: the request came by another way too, and has its transaction.
    JxResult MakeServerTransaction(const CSipPacket& rRequest, CEComPtr<ISipRequestContext>& rReqCtx)
    {
        rReqCtx = MakeRequestContext(rRequest, ESipDirection::eRECEIVED);
        const JxResult res = rReqCtx ? rReqCtx->CreateServerTransaction(
                                           ISipTransactionMgr::eSERVER_WITHOUT_MERGED_REQUEST_DETECTION, rRequest)
                                     : resFE_FAIL;
        if (JxFailed(res) && rReqCtx)
        {
            rReqCtx->SetOwner(nullptr);
        }
        if (JxFailed(res) && res != resFE_DUPLICATE)
        {
            JxTrace2(nullptr, g_stSipNode<TSvc>,
                     "%s(%p)::HandlePacket-unable to create a server transaction with packet %p",
                     TSvc::ms_clsid.m_pszName, this, &rRequest);
        }
        return res;
    }

    // The control is null for an ACK.
    void CallServerEvent(ISipServerEventControl* pControl, CSipProxyHelper::SEvent& rstEvent,
                         const CSipPacket& rRequest)
    {
        if (m_pMgr == nullptr)
        {
            if (pControl != nullptr)
            {
                pControl->SendResponse(500, nullptr, nullptr, nullptr);
            }
            return;
        }
        switch (rstEvent.m_uEvent)
        {
        case CSipProxyHelper::eREQUEST_TO_FORWARD:
            m_pMgr->EvRequestToForward(this, pControl, rRequest, *rstEvent.m_updated);
            break;
        case CSipProxyHelper::eREQUEST_FOR_PROXY:
            m_pMgr->EvRequestForProxy(this, pControl, rRequest, *rstEvent.m_updated);
            break;
        case CSipProxyHelper::eTOO_MANY_HOPS:
            m_pMgr->EvTooManyHops(this, pControl, rRequest);
            break;
        }
    }

    std::shared_ptr<const CSipProxyConfig> m_pConfig;
};

} // namespace JxTech
