#pragma once

#include "CallManager/CCallTable.h"
#include "CallManager/CallManagerHooks.h"
#include "CallManager/ICallInterface.h"
#include "ECom/CEComPtr.h"

#include <optional>

namespace JxTech
{

// Every creation answers the process's one call manager, as ICallManager or as ICallInterface:
//
//     m_spCallManager.CreateInstance(CLSID_CCallManager);
inline constexpr SEComGuid CLSID_CCallManager{"CCallManager"};

// Where lines and gateways sign up for calls, and the router, the permission and the observer for their say in them.
//
// Any thread may call it. To place a call, an interface makes it in the call table, unlocks that, and gives the source
// peer's id to the call manager's ICallInterface::CallSetup.
class ICallManager : public IEComUnknown
{
public:
    static constexpr SEComGuid ms_iid{"ICallManager"};

    // What is absent stays as it is.
    struct SAutoRoutingConfig
    {
        std::optional<std::vector<CString>> m_vecIncomingMappings = {};
        std::optional<std::vector<CString>> m_vecOutgoingMappings = {};
        std::optional<CString> m_strIncomingSignalingProperties = {};
        std::optional<CString> m_strOutgoingSignalingProperties = {};
    };

    // These wait for the thread "CallManager": never call them with the call table or the router locked. Who is
    // registered keeps the call manager alive; who is unregistered is not called any more.
    virtual void RegisterCallInterface(const CCallInterfaceId& rId, ICallInterface* pCallInterface) = 0;
    virtual void UnregisterCallInterface(const CCallInterfaceId& rId) = 0;
    virtual void RegisterCallRouter(ICallRouter* pRouter) = 0;
    virtual void UnregisterCallRouter(ICallRouter* pRouter) = 0;
    virtual void RegisterCallPermission(ICallPermission* pPermission) = 0;
    virtual void UnregisterCallPermission(ICallPermission* pPermission) = 0;
    virtual JxResult AddCallObserver(ICallObserver* pObserver) = 0; // There is room for one.
    virtual JxResult RemoveCallObserver(ICallObserver* pObserver) = 0;

    // These answer at once, and wait for nobody.
    virtual CCallTable* GetCallTable() = 0;
    virtual std::vector<CCallInterfaceId> GetInterfaceIds() = 0; // In their order.
    virtual unsigned GetNumberOfInterfaces() = 0;
    virtual void GetInterfaceInfo(const CCallInterfaceId& rId, CString& rstrE164, CString& rstrUsername,
                                  CString& rstrName) = 0;

    // These take effect later, in their order.
    virtual void SetInterfaceInfo(const CCallInterfaceId& rEpId, const CString& rstrE164, const CString& rstrUsername,
                                  const CString& rstrName) = 0;
    virtual void SetAutoRouteData(const CCallInterfaceId& rEpId, bool bAutoRoutable,
                                  std::vector<CCallInterfaceId> vecGatewayIds, const CCallInterfaceId& rDstId) = 0;
    virtual void SetAutoRoutingEnable(bool bEnable) = 0;
    virtual void SetAutoRoutingCriteriaType(int nCriteriaType) = 0; // An ICallRouter::ECriteriaType.
    virtual void SetAutoRoutingConfig(SAutoRoutingConfig stConfig) = 0;
    virtual void RefreshInterfacesInfo() = 0; // Tells the router every endpoint's information again.

protected:
    virtual ~ICallManager() = default;
};

} // namespace JxTech
