#pragma once

#include "CallManager/CWatchedLock.h"
#include "CallManager/CallManagerHooks.h"
#include "CallRouter/CCallHuntTable.h"
#include "CallRouter/CCallMappingTable.h"
#include "CallRouter/CCallRouteTable.h"
#include "CallRouter/CCallSignalingPropertiesTable.h"
#include "CallRouter/CSipRedirectTable.h"

namespace JxTech
{

// Hears of calls that the rules send round in a circle. It is called with the call table locked, and only posts.
class ICallRouterEvent
{
public:
    enum EEvent
    {
        eTOO_MANY_HOPS = 10,
        eTOO_MANY_SUB_MAPPINGS = 20
    };

    virtual void OnRouterEvent(EEvent eEvent, const CString& rstrCall) {} // The call reads "12-13".

protected:
    ~ICallRouterEvent() = default;
};

// Hears what the call manager knows of each endpoint, on the thread "CallManager" and with nothing locked.
class ICallRouterMgr
{
public:
    virtual void InterfaceInfoChanged(const CCallInterfaceId& rEpId, const CString& rstrE164,
                                      const CString& rstrUsername, const CString& rstrName) = 0;

protected:
    ~ICallRouterMgr() = default;
};

struct SRoutingRules
{
    CCallRouteTable m_routes; // The configured ones, then the automatic ones.
    CCallMappingTable m_mappings;
    CCallHuntTable m_hunts;
    CCallSignalingPropertiesTable m_signalingProperties;
    CSipRedirectTable m_sipRedirects;
    CSipHeadersTranslationTable m_sipHeadersTranslations;
    CCallPropertiesTranslationTable m_callPropertiesTranslations;
};

// Decides where a call goes next, one pass at a time: a route with its mappings and signalling properties, a hunt, or a
// SIP redirect.
//
// Its lock is not recursive, and is taken after that of the call table. Only GetRules wants it from the caller.
class CCallRouter final : public ICallRouter
{
public:
    explicit CCallRouter(ICallRouterEvent* pEventMgr = nullptr) : m_pEventMgr(pEventMgr) {}

    void SetCallRouterMgr(ICallRouterMgr* pMgr) { m_pMgr = pMgr; } // While it is not registered.

    // In one short step, so that no call waits for the making of rules or meets half of them. The automatic routes
    // stay.
    void ReplaceRules(SRoutingRules stRules);

    void Lock() { m_lock.Lock(); }
    void Unlock() { m_lock.Unlock(); }
    const SRoutingRules& GetRules() const;

    bool HandleCall(CCall* pCall) override;
    bool IsThere(const CCallInterfaceId& rDestination) override;
    bool IsNumberOfPhone(const CCall& rCall, const CString& rstrNumber) override;
    void AddAutoRoute(const CCallInterfaceId& rEpId, const SAutoRouteData& rstData) override;
    void RemoveAutoRoute(const CCallInterfaceId& rEpId) override;
    void RemoveAllAutoRoutes() override;
    void InterfaceInfoChanged(const CCallInterfaceId& rEpId, const CString& rstrE164, const CString& rstrUsername,
                              const CString& rstrName) override;

    void Print();

private:
    bool Pass(CCall& rCall);
    bool Route(CCall& rCall) const;
    void Raise(ICallRouterEvent::EEvent eEvent, const CCall& rCall) const;

    CWatchedLock m_lock{"call router", ePACKAGE_CALL_ROUTER};
    SRoutingRules m_stRules;
    ICallRouterEvent* const m_pEventMgr;
    ICallRouterMgr* m_pMgr = nullptr;
};

using CCallRouterLock = CScopedAccess<CCallRouter>;

} // namespace JxTech
