#include "CallManager/CAutoRouting.h"

namespace JxTech
{

namespace
{

bool IsRoutable(const ICallRouter::SAutoRouteData& rstData)
{
    const bool bKnowsDestination = rstData.m_vecGatewayIds.size() == 1 ||
                                   (!rstData.m_vecGatewayIds.empty() && *rstData.m_destinationId.GetName() != '\0');
    const bool bLacksKey =
        (rstData.m_nCriteriaType == ICallRouter::eCRITERIA_E164 && rstData.m_strE164.IsEmpty()) ||
        (rstData.m_nCriteriaType == ICallRouter::eCRITERIA_SIP_USERNAME && rstData.m_strSipUsername.IsEmpty());
    return rstData.m_bAutoRoutable && bKnowsDestination && !bLacksKey;
}

} // namespace

template <typename TChange>
const CAutoRouting::SData& CAutoRouting::Change(const CCallInterfaceId& rEpId, const TChange& change)
{
    CMutexLock lock(m_mutex);
    SData& rstData = m_mapEndpoints.try_emplace(rEpId, m_stCommon).first->second;
    change(rstData);
    return rstData;
}

template <typename TChange>
void CAutoRouting::ChangeAll(const TChange& change)
{
    change(m_stCommon);
    for (const auto& [rEpId, rstData] : m_mapEndpoints)
    {
        ApplyAutoRoute(rEpId, Change(rEpId, change));
    }
}

void CAutoRouting::SetInterfaceInfo(const CCallInterfaceId& rEpId, const CString& rstrE164, const CString& rstrUsername,
                                    const CString& rstrName)
{
    const SData& rstChanged = Change(rEpId, [&](SData& rstData) {
        rstData.m_strE164 = rstrE164;
        rstData.m_strSipUsername = rstrUsername;
        rstData.m_strName = rstrName;
    });
    ApplyAutoRoute(rEpId, rstChanged);
    TellInterfaceInfo(rEpId, rstChanged);
}

void CAutoRouting::GetInterfaceInfo(const CCallInterfaceId& rEpId, CString& rstrE164, CString& rstrUsername,
                                    CString& rstrName) const
{
    CMutexLock lock(m_mutex);
    const auto it = m_mapEndpoints.find(rEpId);
    const bool bKnown = it != m_mapEndpoints.end();
    rstrE164 = bKnown ? it->second.m_strE164 : CString();
    rstrUsername = bKnown ? it->second.m_strSipUsername : CString();
    rstrName = bKnown ? it->second.m_strName : CString();
}

void CAutoRouting::RefreshInterfacesInfo() const
{
    for (const auto& [rEpId, rstData] : m_mapEndpoints)
    {
        TellInterfaceInfo(rEpId, rstData);
    }
}

void CAutoRouting::SetAutoRouteData(const CCallInterfaceId& rEpId, bool bAutoRoutable,
                                    const std::vector<CCallInterfaceId>& rvecGatewayIds, const CCallInterfaceId& rDstId)
{
    const SData& rstChanged = Change(rEpId, [&](SData& rstData) {
        rstData.m_bAutoRoutable = bAutoRoutable;
        rstData.m_vecGatewayIds = rvecGatewayIds;
        rstData.m_destinationId = rDstId;
    });
    ApplyAutoRoute(rEpId, rstChanged);
}

void CAutoRouting::SetEnable(bool bEnable)
{
    m_bEnabled = bEnable;
    if (bEnable)
    {
        for (const auto& [rEpId, rstData] : m_mapEndpoints)
        {
            ApplyAutoRoute(rEpId, rstData);
        }
    }
    else if (m_rpRouter != nullptr)
    {
        m_rpRouter->RemoveAllAutoRoutes();
    }
}

void CAutoRouting::SetCriteriaType(int nCriteriaType)
{
    ChangeAll([&](SData& rstData) { rstData.m_nCriteriaType = nCriteriaType; });
}

void CAutoRouting::SetConfig(const ICallManager::SAutoRoutingConfig& rstConfig)
{
    const auto update = [](auto& rSetting, const auto& rNew) { rSetting = rNew.value_or(rSetting); };
    ChangeAll([&](SData& rstData) {
        update(rstData.m_vecIncomingMappings, rstConfig.m_vecIncomingMappings);
        update(rstData.m_vecOutgoingMappings, rstConfig.m_vecOutgoingMappings);
        update(rstData.m_strIncomingSignalingProperties, rstConfig.m_strIncomingSignalingProperties);
        update(rstData.m_strOutgoingSignalingProperties, rstConfig.m_strOutgoingSignalingProperties);
    });
}

void CAutoRouting::ApplyAutoRoute(const CCallInterfaceId& rEpId, const SData& rstData) const
{
    if (m_rpRouter == nullptr)
    {
        return;
    }
    if (m_bEnabled && IsRoutable(rstData))
    {
        m_rpRouter->AddAutoRoute(rEpId, rstData);
    }
    else
    {
        m_rpRouter->RemoveAutoRoute(rEpId);
    }
}

void CAutoRouting::TellInterfaceInfo(const CCallInterfaceId& rEpId, const SData& rstData) const
{
    if (m_rpRouter != nullptr)
    {
        m_rpRouter->InterfaceInfoChanged(rEpId, rstData.m_strE164, rstData.m_strSipUsername, rstData.m_strName);
    }
}

} // namespace JxTech
