#pragma once

#include "Basic/CMutex.h"
#include "CallManager/ICallManager.h"

#include <map>

namespace JxTech
{

// What the call manager knows of each endpoint, and the automatic routes that the router gets from it.
//
// For the thread "CallManager", but for GetInterfaceInfo.
class CAutoRouting
{
public:
    // It follows the pointer: null while no router is registered.
    explicit CAutoRouting(ICallRouter* const& rpRouter) : m_rpRouter(rpRouter) {}

    void SetInterfaceInfo(const CCallInterfaceId& rEpId, const CString& rstrE164, const CString& rstrUsername,
                          const CString& rstrName);
    void GetInterfaceInfo(const CCallInterfaceId& rEpId, CString& rstrE164, CString& rstrUsername,
                          CString& rstrName) const;
    void RefreshInterfacesInfo() const;

    void SetAutoRouteData(const CCallInterfaceId& rEpId, bool bAutoRoutable,
                          const std::vector<CCallInterfaceId>& rvecGatewayIds, const CCallInterfaceId& rDstId);
    void SetEnable(bool bEnable);
    void SetCriteriaType(int nCriteriaType);
    void SetConfig(const ICallManager::SAutoRoutingConfig& rstConfig);

private:
    using SData = ICallRouter::SAutoRouteData;

    template <typename TChange>
    const SData& Change(const CCallInterfaceId& rEpId, const TChange& change);
    template <typename TChange>
    void ChangeAll(const TChange& change);

    void ApplyAutoRoute(const CCallInterfaceId& rEpId, const SData& rstData) const;
    void TellInterfaceInfo(const CCallInterfaceId& rEpId, const SData& rstData) const;

    ICallRouter* const& m_rpRouter;
    bool m_bEnabled = false;
    SData m_stCommon; // What all endpoints share, and a new one begins with.

    CMutex m_mutex; // For changes of the map, and for who reads it from another thread.
    std::map<CCallInterfaceId, SData> m_mapEndpoints;
};

} // namespace JxTech
