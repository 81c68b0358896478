#include "TelIf/CIsdnEventMultiplexer.h"

#include <algorithm>

namespace JxTech
{

void CIsdnEventMultiplexer::RegisterIsdnMgr(IIsdnMgr* pMgr)
{
    const CMutexLock lock(m_mutex);
    m_vecpManagers.push_back(pMgr);
}

void CIsdnEventMultiplexer::UnregisterIsdnMgr(IIsdnMgr* pMgr)
{
    const CMutexLock lock(m_mutex);
    if (const auto it = std::ranges::find(m_vecpManagers, pMgr); it != m_vecpManagers.end())
    {
        m_vecpManagers.erase(it);
    }
}

void CIsdnEventMultiplexer::UnregisterAllIsdnMgrs()
{
    const CMutexLock lock(m_mutex);
    m_vecpManagers.clear();
}

} // namespace JxTech
