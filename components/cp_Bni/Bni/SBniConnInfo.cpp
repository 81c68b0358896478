#include "Bni/SBniConnInfo.h"

#include "Bni/CBniService.h"
#include "Bni/DaemonMessages.h"

#include <algorithm>

namespace JxTech
{

SBniConnInfo::SBniConnInfo(CBniService& rService, const CString& rstrName)
    : m_rService(rService), m_strName(rstrName), m_autoConfig(rService, rstrName),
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
