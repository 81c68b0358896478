#pragma once

#include "ECom/CEComPtr.h"
#include "SipCore/CSipReqCtxCoreSvc.h"
#include "SipCore/ISipContext.h"
#include "SipCore/SipCoreResults.h"

namespace JxTech
{

// The base of every service that is attached to a context, with the interfaces that it offers:
//
//     class CSipGlareSvc final : public CSipContextSvc<ISipGlareSvc, ISipCoreSvc>
//     {
//     public:
//         static constexpr SEComGuid ms_clsid{"CSipGlareSvc"};
//         using CSipContextSvc::CSipContextSvc;
//
// References on its interfaces are references on the context, and a query on any of them reaches all services there.
// It is registered in the module table of the stack: SipStartup/SipModules.h.
template <typename... TInterfaces>
class CSipContextSvc : public CEComDelegatingUnknown, public TInterfaces...
{
public:
    explicit CSipContextSvc(IEComUnknown* pOuterIEComUnknown) : CEComDelegatingUnknown(pOuterIEComUnknown) {}

    JX_ECOM_UNKNOWN
    JxResult NonDelegatingQueryIf(const SEComGuid& riid, void** ppInterface) override
    {
        return OfferIf<TInterfaces...>(this, riid, ppInterface)
                   ? resS_OK
                   : CEComDelegatingUnknown::NonDelegatingQueryIf(riid, ppInterface);
    }

protected:
    // Another service of the context, or the context itself; null when it is not there. To be held for a moment only:
    // it keeps the context alive.
    template <typename TInterface>
    CEComPtr<TInterface> GetFromContext() const
    {
        CEComPtr<TInterface> found;
        found.QueryFrom(GetOuterIEComUnknown());
        return found;
    }
};

// A core service that is its own part in all requests, and at first never owns one.
template <typename... TInterfaces>
class CSipSharedCoreSvc : public CSipContextSvc<TInterfaces..., ISipCoreSvc>, public CSipReqCtxCoreSvc
{
public:
    using CSipContextSvc<TInterfaces..., ISipCoreSvc>::CSipContextSvc;

    CReqCtxCoreSvcPtr GetReqCtxCoreSvc(const CSipPacket&, ESipDirection) override { return CReqCtxCoreSvcPtr(this); }
    ESipOwnerConfidenceLevel GetOwnerConfidenceLevel(const CSipPacket&) override { return eUNABLE; }
    CReqCtxCoreSvcPtr GetOwnerInstance(const CSipPacket&) override { return CReqCtxCoreSvcPtr(this); }
    JxResult ClearCoreSvc() override { return resS_OK; }

    unsigned AddRcsRef() override { return this->AddIfRef(); }
    unsigned ReleaseRcsRef() override { return this->ReleaseIfRef(); }
};

// A connection service that is its own part in all requests.
template <typename... TInterfaces>
class CSipSharedConnectionSvc : public CSipContextSvc<TInterfaces..., ISipConnectionSvc>, public CSipReqCtxConnectionSvc
{
public:
    using CSipContextSvc<TInterfaces..., ISipConnectionSvc>::CSipContextSvc;

    ISipReqCtxConnectionSvc* GetReqCtxConnectionSvc(const CSipPacket&, ESipDirection) override
    {
        this->AddIfRef();
        return this;
    }
    void ClearConnectionSvc() override {}
    void ReleaseRcsConnectionSvc(ISipRequestContext&) override { this->ReleaseIfRef(); }
};

// Creates the service class for AttachService, which gives it its context.
template <typename TService>
JxResult CreateSipContextSvc(IEComUnknown* pOuterIEComUnknown, CEComDelegatingUnknown** ppObject)
{
    if (pOuterIEComUnknown == nullptr)
    {
        JxTrace2(nullptr, g_stSipFeatureEComNode<TService>, "%s(static)::CreateInstance-must be aggregated",
                 TService::ms_clsid.m_pszName);
        *ppObject = nullptr;
        return resFE_INVALID_ARGUMENT;
    }
    return CreateEComObject<TService>(pOuterIEComUnknown, ppObject);
}

} // namespace JxTech
