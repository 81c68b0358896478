#pragma once

#include "ECom/IEComUnknown.h"
#include "Network/CFqdn.h"
#include "Network/CSocketAddr.h"

#include <vector>

namespace JxTech
{

// The modules of a gateway, as the gateway and the service lead them. The gateway makes each by the name of its class,
// and offers its control to who queries the gateway. They run on the core thread; any thread may call what ends in A.

class CCallProperties;
class CSipPacket;
class CStorage;

inline constexpr JxResult resFE_SIPENGINE_NOT_HANDLED{0x800E0400};        // The calls do not take the request.
inline constexpr JxResult resFE_SIPENGINE_NOTIFY_NOT_HANDLED{0x800E0401}; // Nor does the blind-notify context.
inline constexpr JxResult resFE_SIPENGINE_NO_CALL_CONTEXT{0x800E0402};

// Marks the id of a call's SRTP connection. The other bits are the call's id, as they are in its RTP connection's.
inline constexpr uint32_t uSECURE_CONNECTION = 0x80000000;

// Every module offers it, for who looks for contexts that stay too long.
class ISipContextSnapshot : public IEComUnknown
{
public:
    static constexpr SEComGuid ms_iid{"ISipContextSnapshot"};

    // Traces a line for each context of the stack that it holds, and answers how many they are.
    virtual unsigned TraceContexts() = 0;

protected:
    ~ISipContextSnapshot() = default;
};

class IRegistrandMgr
{
public:
    virtual void EvRegistrandTerminated() = 0;

protected:
    ~IRegistrandMgr() = default;
};

inline constexpr SEComGuid CLSID_CRegistrand{"CRegistrand"};

// The registrations of a gateway, each by its identifier: an endpoint, or a user of the unit.
class IRegistrandCtrl : public IEComUnknown
{
public:
    static constexpr SEComGuid ms_iid{"IRegistrandCtrl"};

    virtual JxResult Initialize(IRegistrandMgr* pMgr, IEComUnknown* pThread, CStorage* pStorage) = 0;
    virtual JxResult Activate() = 0;
    // Of those that stay, all begin anew, or only those that have other settings now or wait for their next attempt.
    virtual void SetUsersA(std::vector<CString> vecstrUsers, bool bRenewAll) = 0;
    // bUnregister: a binding that is left from before is removed first.
    virtual void RefreshAllA(bool bUnregister) = 0;
    virtual void RefreshRegistrationA(const CString& rstrId, bool bUnregister, unsigned uDelayMs) = 0;
    virtual void RegisterA(const CString& rstrId) = 0;
    virtual void UnregisterA(const CString& rstrId) = 0;
    virtual void TerminateA() = 0;
    virtual void SetNetworkReadyA(bool bReady) = 0;

protected:
    ~IRegistrandCtrl() = default;
};

class IMwiSubscriptionListMgr
{
public:
    virtual void EvMwiSubscriptionListTerminated() = 0;

protected:
    ~IMwiSubscriptionListMgr() = default;
};

inline constexpr SEComGuid CLSID_CMwiSubscriptionList{"CMwiSubscriptionList"};

// The subscriptions for waiting messages, each by its endpoint.
class IMwiSubscriptionListCtrl : public IEComUnknown
{
public:
    static constexpr SEComGuid ms_iid{"IMwiSubscriptionListCtrl"};

    virtual void Initialize(IMwiSubscriptionListMgr* pMgr, IEComUnknown* pThread, CStorage* pStorage) = 0;
    virtual JxResult Activate() = 0;
    virtual void UpdateUsersA(std::vector<CString> vecstrEndpoints, bool bRenewAll) = 0; // As IRegistrandCtrl does.
    virtual void RefreshA(bool bUnsubscribe) = 0;
    virtual void SubscribeA(const CString& rstrEndpoint) = 0;
    virtual void UnsubscribeA(const CString& rstrEndpoint) = 0;
    virtual void TerminateA() = 0;
    virtual void SetNetworkReadyA(bool bReady) = 0;

protected:
    ~IMwiSubscriptionListCtrl() = default;
};

class ISubscriptionListMgr
{
public:
    virtual void EvSubscriptionListTerminated() = 0;

protected:
    ~ISubscriptionListMgr() = default;
};

inline constexpr SEComGuid CLSID_CSubscriptionList{"CSubscriptionList"};

// The subscriptions to the dialogs of parties that somebody waits for, each by a number of the caller's choice.
class ISubscriptionListCtrl : public IEComUnknown
{
public:
    static constexpr SEComGuid ms_iid{"ISubscriptionListCtrl"};

    virtual void Initialize(ISubscriptionListMgr* pMgr, IEComUnknown* pThread, CStorage* pStorage) = 0;
    virtual JxResult Activate() = 0;
    // The user is the name of the interface that waits.
    virtual void AddA(uint32_t uId, const CString& rstrUser, const CCallProperties& rSource,
                      const CCallProperties& rDestination) = 0;
    virtual void RemoveA(uint32_t uId) = 0;
    virtual void SubscribeA(uint32_t uId) = 0;
    virtual void UnsubscribeA(uint32_t uId) = 0;
    virtual void TerminateA() = 0;
    virtual void SetNetworkReadyA(bool bReady) = 0;

protected:
    ~ISubscriptionListCtrl() = default;
};

inline constexpr SEComGuid CLSID_CBlindNotifyCx{"CBlindNotifyCx"};

// Takes the NOTIFY requests that belong to no subscription. It lives while the gateway listens.
class IBlindNotifyCtrl : public IEComUnknown
{
public:
    static constexpr SEComGuid ms_iid{"IBlindNotifyCtrl"};

    virtual JxResult Initialize(CStorage* pStorage) = 0;
    // resFE_SIPENGINE_NOTIFY_NOT_HANDLED: somebody else has to answer it.
    virtual JxResult HandlePacket(const CSipPacket& rRequest) = 0;

protected:
    ~IBlindNotifyCtrl() = default;
};

// The persistent connections of a TLS gateway, as its contexts need them. On the core thread.
class ISipCxObserver
{
public:
    // Whether a connection is held open to this server, by the name or the address given.
    virtual bool IsPersistentConnectionTarget(const CFqdn& rTarget) const = 0;
    // Ties a context of the stack to the connection that leads to its target, or to this address when there is one. A
    // connection that a better one has replaced stays open until its tracked contexts are released.
    virtual void EvContextTargetSet(IEComUnknown* pContext, const CSocketAddr* pTarget, bool bTrack) = 0;
    virtual void EvContextReleased(IEComUnknown* pContext) = 0;

protected:
    ~ISipCxObserver() = default;
};

} // namespace JxTech
