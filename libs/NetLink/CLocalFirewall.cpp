/*
 * Holds one admission callback behind a mutex and puts each query to it; while none is set,
 * everybody is admitted.
 */
#include "NetLink/CLocalFirewall.h"

namespace JxTech
{

void CLocalFirewall::SetRules(FAdmits admits)
{
    const CMutexLock lock(m_mutex);
    m_admits = std::move(admits);
}

bool CLocalFirewall::Admits(uint8_t uProtocol, const CSocketAddr& rSource, const CSocketAddr& rDestination) const
{
    const CMutexLock lock(m_mutex);
    return m_admits == nullptr || m_admits(uProtocol, rSource, rDestination);
}

} // namespace JxTech
