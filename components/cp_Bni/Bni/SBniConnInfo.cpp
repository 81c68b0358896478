#include "Bni/SBniConnInfo.h"

#include "Bni/CBniService.h"
#include "Bni/DaemonMessages.h"
#include "Kernel/CTimer.h"

#include <algorithm>

namespace JxTech
{

namespace
{

constexpr uint32_t uENDLESS_LIFETIME = UINT32_MAX;

} // namespace

uint64_t SNetworkInfo::GetEndMs(uint32_t uLifetime)
{
    return uLifetime == uENDLESS_LIFETIME ? uFOR_EVER : CTimer::GetSystemUpTimeMs() + uLifetime * uMS_PER_SECOND;
}

uint32_t SNetworkInfo::GetLifetime(uint64_t uEndMs)
{
    const uint64_t uLeftMs = uEndMs - std::min(uEndMs, CTimer::GetSystemUpTimeMs());
    return uEndMs == uFOR_EVER ? uENDLESS_LIFETIME : (uLeftMs + uMS_PER_SECOND - 1) / uMS_PER_SECOND;
}

SBniConnInfo::SBniConnInfo(CBniService& rService, const CString& rstrName)
    : m_rService(rService), m_strName(rstrName), m_autoConfig(rService, rstrName, m_connStateMachine),
      m_dhcpClient(rService, [this](CDaemonMessage& rMessage) { OnDaemonFifoMessage(*this, rMessage); }),
      m_pppDaemon(rService, [this](CDaemonMessage& rMessage) { OnDaemonFifoMessage(*this, rMessage); }),
      m_connStateMachine(*this)
{
}

SNetworkInfo* SBniConnInfo::FindNetwork(const CSocketAddr& rAddress)
{
    const auto it = m_mapstNetworks.find(rAddress);
    return it == m_mapstNetworks.end() ? nullptr : &it->second;
}

SNetworkInfo* SBniConnInfo::FindNetwork(const CString& rstrNetwork)
{
    const auto it =
        std::ranges::find_if(m_mapstNetworks, [&](const auto& r) { return r.second.m_strName == rstrNetwork; });
    return it == m_mapstNetworks.end() ? nullptr : &it->second;
}

} // namespace JxTech
