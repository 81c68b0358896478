#pragma once

#include "SipCore/CSipContextSvc.h"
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
    virtual JxResult AddLocalRecordRoute(CSipPacket& rRequest, const CNameAddr& rNameAddr, const CGenParamList* pParams) = 0;

protected:
    ~ISipProxySvc() = default;
};

// The base of the proxy services. They own what reaches their context, and take no part in the requests of others.
template <typename TSvc, typename TSvcInterface, typename TMgr, typename... TInterfaces>
class CSipProxySvc : public CSipSharedCoreSvc<TSvcInterface, TInterfaces...>
{
public:
    using CSipSharedCoreSvc<TSvcInterface, TInterfaces...>::CSipSharedCoreSvc;

    JxResult SetManager(TMgr* pMgr) override
    {
        if (pMgr == nullptr)
        {
            JxTrace2(nullptr, g_stSipNode<TSvc>, "%s(%p)::SetManager-manager cannot be NULL", TSvc::ms_clsid.m_pszName, this);
            return resFE_INVALID_ARGUMENT;
        }
        m_pMgr = pMgr;
        return resS_OK;
    }
    void SetConfig(std::shared_ptr<const CSipProxyConfig> pConfig) override { m_pConfig = std::move(pConfig); }
    JxResult AddRecordRoute(CSipPacket& rRequest, const CNameAddr& rNameAddr, const CGenParamList* pParams) override
    {
        return HasConfig("AddRecordRoute") ? CSipProxyHelper::AddRecordRoute(*m_pConfig, rRequest, rNameAddr, pParams) : resFE_FAIL;
    }
    JxResult AddLocalRecordRoute(CSipPacket& rRequest, const CNameAddr& rNameAddr, const CGenParamList* pParams) override
    {
        return HasConfig("AddLocalRecordRoute") ? CSipProxyHelper::AddLocalRecordRoute(*m_pConfig, rRequest, rNameAddr, pParams) : resFE_FAIL;
    }

    CReqCtxCoreSvcPtr GetReqCtxCoreSvc(const CSipPacket&, ESipDirection) override { return {}; }
    ESipOwnerConfidenceLevel GetOwnerConfidenceLevel(const CSipPacket&) override { return eEXPECTED; }
    JxResult ClearCoreSvc() override
    {
        m_pMgr = nullptr;
        return resS_OK;
    }

    void OnPacketReadyToSend(ISipRequestContext&, CSipPacket& rPacket) override
    {
        if (const auto context = this->template GetFromContext<ISipContext>(); context && rPacket.IsRequest())
        {
            CSipProxyHelper::ProcessLocalRecordRoutes(static_cast<unsigned>(reinterpret_cast<uintptr_t>(context->GetOpaque())), rPacket);
        }
    }

protected:
    // Without it nothing can be forwarded.
    bool HasConfig(const char* pszOperation) const
    {
        if (m_pConfig == nullptr)
        {
            JxTrace2(nullptr, g_stSipNode<TSvc>, "%s(%p)::%s-uninitialized config", TSvc::ms_clsid.m_pszName, static_cast<const void*>(this),
                     pszOperation);
        }
        return m_pConfig != nullptr;
    }

    CEComPtr<ISipRequestContext> MakeRequestContext(const CSipPacket& rPacket, ESipDirection eDirection)
    {
        return MakeRequestOfSvc(static_cast<TSvcInterface*>(this), this, rPacket, eDirection);
    }

    TMgr* m_pMgr = nullptr; // Null before SetManager and after the context was cleared.
    std::shared_ptr<const CSipProxyConfig> m_pConfig;
};

} // namespace JxTech
