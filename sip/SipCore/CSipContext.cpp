/*
 * Holds the services attached to one SIP context and lets them answer as one object: a query that
 * the context cannot answer itself is tried on the services until one succeeds. A received packet
 * goes to the forked dialog grouper first, if there is one, and if that does not take it, to the
 * service with the strongest claim. Clear runs through the services, then the grouper, then the
 * observers. The services are aggregated, so references on their interfaces count on the context.
 * Beside this, a set of all contexts feeds the diagnostics, which read it under its mutex.
 */
#include "SipCore/CSipContext.h"

#include "Basic/JxAssert.h"
#include "Cap/CBlob.h"
#include "SipCore/CSipDialogMatcherList.h"
#include "SipCore/ISipForkedDialogGrouper.h"
#include "SipCore/SipCoreResults.h"

#include <algorithm>
#include <cstdio>
#include <set>

namespace JxTech
{

namespace
{

// A context is made and deleted under the mutex, and deleted on the core thread only.
CMutex g_mutexContexts;
// Holds no references: being listed does not keep a context alive, and one stays listed until its
// destructor runs.
std::set<CSipContext*> g_setContexts;

// Counts the closing NUL: with 8000 characters collected, a line of 190 still fits (8191 with its
// newline, 8192 with the NUL), and one of 191 ends the dump.
constexpr unsigned uMAX_DUMP_SIZE = 8192;
// Only room set aside in advance; more services can be attached.
constexpr size_t uUSUAL_SERVICES = 16;

} // namespace

JxResult CSipContext::CreateInstance(IEComUnknown* pOuterIEComUnknown, CEComDelegatingUnknown** ppObject)
{
    *ppObject = nullptr;
    if (pOuterIEComUnknown != nullptr)
    {
        JxTrace2(nullptr, g_stSipFeatureEComNode<CSipContext>,
                 "CSipContext(static)::CreateInstance-Cannot be aggregated. pOuterIEComUnknown (%p) must be NULL",
                 pOuterIEComUnknown);
        return resFE_INVALID_ARGUMENT;
    }
    *ppObject = new CSipContext;
    return resS_OK;
}

CSipContext::CSipContext() : CCoreObject(nullptr)
{
    m_vecServices.reserve(uUSUAL_SERVICES);
    CMutexLock lock(g_mutexContexts);
    g_setContexts.insert(this);
}

CSipContext::~CSipContext()
{
    {
        // The lock ends with this block, so the services below are released without the mutex
        // held.
        CMutexLock lock(g_mutexContexts);
        g_setContexts.erase(this);
    }
    // A service that goes may still ask for those that were there before it.
    while (!m_vecServices.empty())
    {
        // The last attached goes first, and its entry is removed before the release, so a query
        // made from its destructor no longer reaches the service itself. With A, B and C attached,
        // C can still find A and B.
        IEComUnknown* const pUnknown = m_vecServices.back().m_pUnknown;
        m_vecServices.pop_back();
        const unsigned uNbRef = pUnknown->ReleaseIfRef();
        // The context has the only reference on a service's own identity; all others count on the
        // context, which is already going.
        JX_ASSERT(uNbRef == 0);
    }
}

unsigned CSipContext::GetCount()
{
    CMutexLock lock(g_mutexContexts);
    return static_cast<unsigned>(g_setContexts.size());
}

std::vector<CEComPtr<ISipContext>> CSipContext::DebugGetContextTable()
{
    std::vector<CEComPtr<ISipContext>> vecContexts;
    // Contexts are deleted on the core thread only, so none can vanish there between being found
    // in the set and being referenced. If the deletion of one is already posted, the reference
    // taken here makes CCoreObject drop its own count instead of deleting.
    CallOnCore([&] {
        CMutexLock lock(g_mutexContexts);
        for (CSipContext* pContext : g_setContexts)
        {
            vecContexts.push_back(CEComPtr<ISipContext>::Share(pContext));
        }
    });
    return vecContexts;
}

void CSipContext::Dump(CBlob& rblob)
{
    CallOnCore([&] {
        // The table lives inside the call, so its references are also released on the core thread.
        const std::vector<CEComPtr<ISipContext>> vecContexts = DebugGetContextTable();
        char szLine[256];
        std::snprintf(szLine, sizeof szLine, "Dumping %zu ISipContext:\n", vecContexts.size());
        CString strDump(szLine);
        unsigned uNumber = 0;
        for (const CEComPtr<ISipContext>& rContext : vecContexts)
        {
            CString strCallId, strLocalTag, strRemoteTag;
            int nLength = std::snprintf(szLine, sizeof szLine, "%u - Address=%p, ", ++uNumber,
                                        static_cast<void*>(rContext.Get()));
            // The query reaches the attached services. A context in which none is a dialog matcher
            // is listed with its address alone.
            if (CEComPtr<ISipDialogMatcher> dialog; JxSucceeded(dialog.QueryFrom(rContext.Get())))
            {
                dialog->GetDialogIdentifiers(strCallId, strLocalTag, strRemoteTag);
                // Long identifiers are cut off at the end of szLine, which keeps its NUL.
                std::snprintf(szLine + nLength, sizeof szLine - nLength, "Call-Id=%s, LocalTag=%s, RemoteTag=%s",
                              strCallId.CStr(), strLocalTag.CStr(), strRemoteTag.CStr());
            }
            const std::string_view line = szLine;
            if (strDump.GetSize() + line.size() + 1 >= uMAX_DUMP_SIZE)
            {
                break;
            }
            strDump += line;
            strDump += '\n';
        }
        rblob.EraseAll();
        rblob.Insert(0, strDump.CStr(), strDump.GetSize() + 1); // With its NUL.
    });
}

JxResult CSipContext::NonDelegatingQueryIf(const SEComGuid& riid, void** ppInterface)
{
    // A null ppInterface has to leave here, before the code below writes through it. The identity
    // also comes from the base, so a service can never answer for it.
    if (ppInterface == nullptr || riid == IEComUnknown::ms_iid)
    {
        return CCoreObject::NonDelegatingQueryIf(riid, ppInterface);
    }
    if (OfferIf<ISipContext, IPrivateSipContext>(this, riid, ppInterface))
    {
        return resS_OK;
    }
    *ppInterface = nullptr;
    // Several services may offer these, and the first one would hide the others. AttachService is
    // not affected, as it asks the service's own identity.
    if (riid == ISipCoreSvc::ms_iid || riid == ISipConnectionSvc::ms_iid)
    {
        JxTrace2(nullptr, g_stSipFeatureEComNode<CSipContext>,
                 "CSipContext(%p)::NonDelegatingQueryIf-Cannot obtain ISipCoreSvc nor ISipConnectionSvc: ambiguous "
                 "interface.",
                 this);
        return resFE_TAVIKFW_ECOM_NO_INTERFACE;
    }
    for (const SService& rstService : m_vecServices)
    {
        // This asks the service's own identity, which answers for that service alone. Any other
        // interface of the service would delegate the query back to this context, without end. If
        // two services offer the same interface, the one attached first wins.
        if (JxSucceeded(rstService.m_pUnknown->QueryIf(riid, ppInterface)))
        {
            return resS_OK;
        }
    }
    *ppInterface = nullptr;
    return resFE_TAVIKFW_ECOM_NO_INTERFACE;
}

JxResult CSipContext::AttachService(const SEComGuid& rclsid)
{
    IEComUnknown* pUnknown = nullptr;
    if (JxFailed(CreateEComInstance(rclsid, GetOuterIEComUnknown(), &pUnknown)))
    {
        JxTrace2(nullptr, g_stSipNode<CSipContext>, "CSipContext(%p)::AttachService-Failed to create service", this);
        return resFE_FAIL;
    }

    // The interfaces are references on this context itself: they are not kept.
    CEComPtr<ISipCoreSvc> coreSvc;
    CEComPtr<ISipConnectionSvc> connectionSvc;
    // The second query is made only when the first fails. A service that offers both interfaces is
    // therefore kept as a core service, with m_pConnectionSvc null, and exactly one of the two
    // pointers is set in each entry.
    if (JxFailed(coreSvc.QueryFrom(pUnknown)) && JxFailed(connectionSvc.QueryFrom(pUnknown)))
    {
        pUnknown->ReleaseIfRef();
        JxTrace2(
            nullptr, g_stSipNode<CSipContext>,
            "CSipContext(%p)::AttachService-Service must implement either ISipCoreSvc or ISipConnectionSvc interface.",
            this);
        return resFE_FAIL;
    }
    // The plain pointers stay valid after the local references are gone because m_pUnknown keeps
    // the service alive until the context is destroyed. The position in the vector decides the
    // order of queries, of clearing and of the collected parts.
    m_vecServices.push_back({pUnknown, coreSvc.Get(), connectionSvc.Get()});
    return resS_OK;
}

JxResult CSipContext::ReceivePacket(const CSipPacket& rPacket)
{
    // The copy keeps the grouper alive should it be taken off the context while it handles the
    // packet.
    const std::shared_ptr<ISipForkedDialogGrouper> pGrouper = m_pForkedDialogGrouper;
    return pGrouper != nullptr && JxSucceeded(pGrouper->OnPacketReceived(rPacket)) ? resS_OK : HandlePacket(rPacket);
}

JxResult CSipContext::HandlePacket(const CSipPacket& rPacket)
{
    ISipCoreSvc* pOwner = nullptr;
    ESipOwnerConfidenceLevel eBest = eUNABLE;
    // Goes by index and reads the size anew, so a service may attach another one while it is
    // asked.
    for (size_t u = 0; u < m_vecServices.size(); ++u)
    {
        ISipCoreSvc* const pSvc = m_vecServices[u].m_pCoreSvc;
        const ESipOwnerConfidenceLevel eLevel = pSvc == nullptr ? eUNABLE : pSvc->GetOwnerConfidenceLevel(rPacket);
        // A lower level is a stronger claim. On a tie the service attached first keeps the packet,
        // and one that answers eUNABLE is never chosen.
        if (eLevel < eBest)
        {
            pOwner = pSvc;
            eBest = eLevel;
        }
    }
    if (pOwner == nullptr)
    {
        // SIP has no response to an ACK, so one without an owner fails without a trace.
        if (!rPacket.IsRequest(eSIP_METHOD_ACK))
        {
            JxTrace2(nullptr, g_stSipNode<CSipContext>,
                     "CSipContext(%p)::HandlePacket-No service available to handle the received packet (%p)", this,
                     &rPacket);
        }
        return resFE_FAIL;
    }

    const CReqCtxCoreSvcPtr pSipReqCtxCoreSvc = pOwner->GetOwnerInstance(rPacket);
    return JX_ASSERT(pSipReqCtxCoreSvc.Get() != nullptr) ? pSipReqCtxCoreSvc->HandlePacket(rPacket) : resFE_FAIL;
}

JxResult CSipContext::Clear()
{
    // A copy, since observers may come and go during the calls below. One added meanwhile is not
    // told.
    const std::vector<ISipContextObserver*> vecpObservers = m_vecpObservers;

    JxResult res = resS_OK;
    // The count is taken once: a service attached while others are being cleared is not cleared
    // itself.
    for (size_t u = 0, uCount = m_vecServices.size(); u < uCount; ++u)
    {
        // Copied because an attachment during the call may move the vector's entries.
        const SService stService = m_vecServices[u];
        if (stService.m_pCoreSvc != nullptr)
        {
            // A failure does not stop the loop; the worst result is returned after everything was
            // cleared.
            res = JxRGetWorstOf(stService.m_pCoreSvc->ClearCoreSvc(), res);
        }
        else
        {
            stService.m_pConnectionSvc->ClearConnectionSvc();
        }
    }

    if (const std::shared_ptr<ISipForkedDialogGrouper> pGrouper = m_pForkedDialogGrouper; pGrouper != nullptr)
    {
        // The grouper is expected to take itself off the context in this call, and pGrouper keeps
        // it alive until the call is over. If it stays set, it is removed here.
        pGrouper->ContextCleared(*this);
        if (!JX_ASSERT(m_pForkedDialogGrouper == nullptr))
        {
            m_pForkedDialogGrouper.reset();
        }
    }

    for (ISipContextObserver* pObserver : vecpObservers)
    {
        // An earlier observer may have removed this one, whose pointer may then be dangling: if A
        // removes B in its event, B is not called.
        if (std::find(m_vecpObservers.begin(), m_vecpObservers.end(), pObserver) != m_vecpObservers.end())
        {
            pObserver->EvContextCleared(*this);
        }
    }
    return res;
}

void CSipContext::CollectReqCtxCoreSvc(const CSipPacket& rPacket, ESipDirection eDirection,
                                       std::vector<CReqCtxCoreSvcPtr>& rvecParts)
{
    rvecParts.reserve(m_vecServices.size());
    // No service may attach another one while it is asked here, as that could invalidate the
    // loop's iterator.
    for (const SService& rstService : m_vecServices)
    {
        CReqCtxCoreSvcPtr pPart = rstService.m_pCoreSvc == nullptr
                                      ? CReqCtxCoreSvcPtr()
                                      : rstService.m_pCoreSvc->GetReqCtxCoreSvc(rPacket, eDirection);
        if (pPart)
        {
            rvecParts.push_back(std::move(pPart));
        }
    }
}

void CSipContext::CollectReqCtxConnectionSvc(const CSipPacket& rPacket, ESipDirection eDirection,
                                             std::vector<ISipReqCtxConnectionSvc*>& rvecParts)
{
    rvecParts.reserve(m_vecServices.size());
    for (const SService& rstService : m_vecServices)
    {
        ISipReqCtxConnectionSvc* const pPart =
            rstService.m_pConnectionSvc == nullptr
                ? nullptr
                : rstService.m_pConnectionSvc->GetReqCtxConnectionSvc(rPacket, eDirection);
        if (pPart != nullptr)
        {
            // The plain pointer may carry a reference, as in CSipSharedConnectionSvc, where
            // ReleaseRcsConnectionSvc gives it back. That is up to whoever receives the vector.
            rvecParts.push_back(pPart);
        }
    }
}

JxResult CSipContext::SetForkedDialogGrouper(std::shared_ptr<ISipForkedDialogGrouper> pGrouper)
{
    // A grouper has to be removed with null before another one is set; null is accepted even when
    // none is there.
    if (m_pForkedDialogGrouper != nullptr && pGrouper != nullptr)
    {
        JxTrace2(nullptr, g_stSipNode<CSipContext>,
                 "CSipContext(%p)::SetForkedDialogGrouper-Attempting to set (%p) over (%p)", this, pGrouper.get(),
                 m_pForkedDialogGrouper.get());
        return resFE_INVALID_STATE;
    }
    m_pForkedDialogGrouper.swap(pGrouper); // The former one may go with this call, not before.
    return resS_OK;
}

JxResult CSipContext::AddObserver(ISipContextObserver* pObserver)
{
    const bool bKnown = std::find(m_vecpObservers.begin(), m_vecpObservers.end(), pObserver) != m_vecpObservers.end();
    if (pObserver == nullptr || bKnown)
    {
        JxTrace2(nullptr, g_stSipNode<CSipContext>, "CSipContext(%p)::AddObserver()-Error, the observer is %s", this,
                 bKnown ? "already in the list" : "a NULL pointer");
        return resFE_FAIL;
    }
    // No reference is taken, so an observer has to remove itself before it is deleted.
    m_vecpObservers.push_back(pObserver);
    return resS_OK;
}

JxResult CSipContext::RemoveObserver(ISipContextObserver* pObserver)
{
    const auto it = std::find(m_vecpObservers.begin(), m_vecpObservers.end(), pObserver);
    if (pObserver == nullptr || it == m_vecpObservers.end())
    {
        JxTrace2(nullptr, g_stSipNode<CSipContext>, "CSipContext(%p)::RemoveObserver()-Error, the observer is %s", this,
                 pObserver == nullptr ? "a NULL pointer" : "not in the list");
        return resFE_FAIL;
    }
    m_vecpObservers.erase(it);
    return resS_OK;
}

} // namespace JxTech
