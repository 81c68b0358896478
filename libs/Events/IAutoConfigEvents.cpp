#include "Events/IAutoConfigEvents.h"

namespace JxTech
{

template <typename T>
void CAutoConfigEventDispatcher::Store(const CString& rstrNetwork, T SConfigCache::*pMember, const auto& rValue)
{
    CMutexLock lock(m_mutexNetworks);
    SConfigCache* pstNetwork = m_mapNetworks.FindPtr(rstrNetwork);
    if (pstNetwork != nullptr || JxSucceeded(m_mapNetworks.InsertKey(rstrNetwork, &pstNetwork)))
    {
        pstNetwork->*pMember = rValue;
    }
}

template <typename T>
bool CAutoConfigEventDispatcher::Read(const CString& rstrNetwork, std::optional<T> SConfigCache::*pMember,
                                      T& rValue) const
{
    CMutexLock lock(m_mutexNetworks);
    const SConfigCache* pstNetwork = m_mapNetworks.FindPtr(rstrNetwork);
    if (pstNetwork == nullptr || !(pstNetwork->*pMember).has_value())
    {
        return false;
    }
    rValue = *(pstNetwork->*pMember);
    return true;
}

template <typename T>
bool CAutoConfigEventDispatcher::StoreNews(const CString& rstrNetwork, std::optional<T> SConfigCache::*pMember,
                                           const T& rValue)
{
    CMutexLock lock(m_mutexNetworks);
    if (T former; Read(rstrNetwork, pMember, former) && former == rValue)
    {
        return false;
    }
    Store(rstrNetwork, pMember, rValue);
    return true;
}

template <typename K, typename T>
bool CAutoConfigEventDispatcher::ReadOption(const CString& rstrNetwork, CMap<K, T> SConfigCache::*pMember, K uOption,
                                            T& rValue) const
{
    CMutexLock lock(m_mutexNetworks);
    const SConfigCache* pstNetwork = m_mapNetworks.FindPtr(rstrNetwork);
    const T* pValue = pstNetwork == nullptr ? nullptr : (pstNetwork->*pMember).FindPtr(uOption);
    if (pValue == nullptr)
    {
        return false;
    }
    rValue = *pValue;
    return true;
}

bool CAutoConfigEventDispatcher::SetReceivedDnsList(const CVector<CSocketAddr>& rvecServers, const CString& rstrNetwork)
{
    return StoreNews(rstrNetwork, &SConfigCache::m_vecDnsServers, rvecServers);
}

bool CAutoConfigEventDispatcher::SetReceivedRouterList(const CVector<CSocketAddr>& rvecRouters,
                                                       const CString& rstrNetwork)
{
    return StoreNews(rstrNetwork, &SConfigCache::m_vecDefaultRouters, rvecRouters);
}

bool CAutoConfigEventDispatcher::SetReceivedNtpsList(const CVector<CString>& rvecServers, const CString& rstrNetwork)
{
    return StoreNews(rstrNetwork, &SConfigCache::m_vecNtpServers, rvecServers);
}

bool CAutoConfigEventDispatcher::SetReceivedDomainName(const CString& rstrDomain, const CString& rstrNetwork)
{
    return StoreNews(rstrNetwork, &SConfigCache::m_strDomain, rstrDomain);
}

bool CAutoConfigEventDispatcher::SetReceivedClasslessStaticRoutesList(const CVector<SClasslessStaticRoute>& rvecRoutes,
                                                                      const CString& rstrNetwork)
{
    return StoreNews(rstrNetwork, &SConfigCache::m_vecRoutes, rvecRoutes);
}

void CAutoConfigEventDispatcher::SetOptionsReceived(const CString& rstrNetwork,
                                                    const CMap<uint32_t, CString>& rmapOptions)
{
    Store(rstrNetwork, &SConfigCache::m_mapOptions, rmapOptions);
}

void CAutoConfigEventDispatcher::SetVendorOptionsReceived(const CString& rstrNetwork,
                                                          const CMap<uint8_t, CBlob>& rmapOptions)
{
    Store(rstrNetwork, &SConfigCache::m_mapVendorOptions, rmapOptions);
}

void CAutoConfigEventDispatcher::ClearNetworkData(const CString& rstrNetwork)
{
    CMutexLock lock(m_mutexNetworks);
    m_mapNetworks.EraseElement(rstrNetwork);
}

bool CAutoConfigEventDispatcher::GetLastDnsServersChange(const CString& rstrNetwork,
                                                         CVector<CSocketAddr>& rvecServers) const
{
    return Read(rstrNetwork, &SConfigCache::m_vecDnsServers, rvecServers);
}

bool CAutoConfigEventDispatcher::GetLastDefaultRoutersChange(const CString& rstrNetwork,
                                                             CVector<CSocketAddr>& rvecRouters) const
{
    return Read(rstrNetwork, &SConfigCache::m_vecDefaultRouters, rvecRouters);
}

bool CAutoConfigEventDispatcher::GetLastNtpServersChange(const CString& rstrNetwork,
                                                         CVector<CString>& rvecServers) const
{
    return Read(rstrNetwork, &SConfigCache::m_vecNtpServers, rvecServers);
}

bool CAutoConfigEventDispatcher::GetLastDomainNameChange(const CString& rstrNetwork, CString& rstrDomain) const
{
    return Read(rstrNetwork, &SConfigCache::m_strDomain, rstrDomain);
}

bool CAutoConfigEventDispatcher::GetLastClasslessStaticRoutesReceived(const CString& rstrNetwork,
                                                                      CVector<SClasslessStaticRoute>& rvecRoutes) const
{
    return Read(rstrNetwork, &SConfigCache::m_vecRoutes, rvecRoutes);
}

bool CAutoConfigEventDispatcher::GetLastOptionReceived(const CString& rstrNetwork, uint32_t uOption,
                                                       CString& rstrValue) const
{
    CString strValue;
    if (!ReadOption(rstrNetwork, &SConfigCache::m_mapOptions, uOption, strValue) || strValue.IsEmpty())
    {
        return false;
    }
    rstrValue = strValue;
    return true;
}

bool CAutoConfigEventDispatcher::GetLastVendorOptionReceived(const CString& rstrNetwork, uint8_t uOption,
                                                             CBlob& rblobValue) const
{
    return ReadOption(rstrNetwork, &SConfigCache::m_mapVendorOptions, uOption, rblobValue);
}

} // namespace JxTech
