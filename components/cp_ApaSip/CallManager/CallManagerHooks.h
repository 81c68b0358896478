#pragma once

#include "CallManager/CCallInterfaceId.h"

#include <vector>

// Whom the call manager asks and tells, always on its thread "CallManager".

namespace JxTech
{

class CCall;

class ICallRouter
{
public:
    enum ECriteriaType : int
    {
        eCRITERIA_E164 = 0,
        eCRITERIA_SIP_USERNAME = 1
    };

    // What the two automatic routes of one endpoint are made of. Incoming calls are those toward the endpoint.
    struct SAutoRouteData
    {
        int m_nCriteriaType = eCRITERIA_E164;
        CString m_strE164;
        CString m_strSipUsername;
        CString m_strName;
        bool m_bAutoRoutable = false;
        std::vector<CCallInterfaceId> m_vecGatewayIds;
        std::vector<CString> m_vecIncomingMappings;
        std::vector<CString> m_vecOutgoingMappings;
        CString m_strIncomingSignalingProperties;
        CString m_strOutgoingSignalingProperties;
        CCallInterfaceId m_destinationId; // Without a name: the first gateway.
    };

    virtual ~ICallRouter() = default;

    // One pass for the call's current destination: what is found is inserted behind it. False refuses the call.
    // The call table is locked.
    virtual bool HandleCall(CCall* pCall) = 0;
    // False for a hunt or a route that no rule has. The call table is locked.
    virtual bool IsThere(const CCallInterfaceId& rDestination) { return true; }

    // Whether the call's source can call phones of the unit by that number, beside the one that has the call. The call
    // table is locked.
    virtual bool IsNumberOfPhone(const CCall& rCall, const CString& rstrNumber) { return false; }

    virtual void RemoveAutoRoute(const CCallInterfaceId& rEpId) = 0;
    virtual void AddAutoRoute(const CCallInterfaceId& rEpId, const SAutoRouteData& rstData) = 0; // Or updates it.
    virtual void RemoveAllAutoRoutes() = 0;
    virtual void InterfaceInfoChanged(const CCallInterfaceId& rEpId, const CString& rstrE164,
                                      const CString& rstrUsername, const CString& rstrName) = 0;
};

class ICallPermission
{
public:
    virtual ~ICallPermission() = default;

    // Whether the call may go to its destination of that index. It is called with the call table locked, and must
    // never wait for another thread: every line may be waiting for that lock.
    virtual bool IsCallAllowed(CCall* pCall, unsigned uDstIndex) = 0;
    // Nothing of that name takes the call. It is called in the same way.
    virtual void OnNoSuchDestination(const CCall& rCall, unsigned uDstIndex) {}
};

// The call table is not locked.
class ICallObserver
{
public:
    virtual ~ICallObserver() = default;

    virtual void OnCallSetup(unsigned uCallId) = 0; // Of a destination, just before it is offered the call.
    // Of the peer that sent the event.
    virtual void OnCallProgress(unsigned uCallId) = 0;
    virtual void OnCallConnect(unsigned uCallId) = 0;
    virtual void OnCallRelease(unsigned uCallId) = 0;
};

} // namespace JxTech
