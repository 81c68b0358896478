#include "SipTransport/CSipServers.h"

#include <algorithm>

namespace JxTech
{

void CSipServers::Note(const CSocketAddr& rServer)
{
    const CMutexLock lock(m_mutex);
    std::erase(m_vecServers, rServer);
    if (m_vecServers.size() == uMAX_SERVERS)
    {
        m_vecServers.erase(m_vecServers.begin());
    }
    m_vecServers.push_back(rServer);
}

void CSipServers::Forget()
{
    const CMutexLock lock(m_mutex);
    m_vecServers.clear();
}

bool CSipServers::Contains(const CSocketAddr& rServer) const
{
    const CMutexLock lock(m_mutex);
    return std::ranges::count(m_vecServers, rServer) != 0;
}

bool CSipServers::ContainsHost(const CSocketAddr& rHost) const
{
    const CMutexLock lock(m_mutex);
    return std::ranges::any_of(m_vecServers, [&](const CSocketAddr& r) { return r.IsEqualAddress(rHost); });
}

} // namespace JxTech
