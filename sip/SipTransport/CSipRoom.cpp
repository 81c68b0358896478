#include "SipTransport/CSipRoom.h"

#include "Basic/JxAssert.h"

#include <algorithm>
#include <utility>

namespace JxTech
{

size_t CSipRoom::GetUsed() const
{
    CMutexLock lock(m_mutex);
    return m_uUsed;
}

bool CSipRoom::CClaim::Take(CSipRoom& rRoom, const CSocketAddr& rSource, size_t uBytes)
{
    JX_ASSERT(uBytes > m_uBytes && (m_pRoom == nullptr || m_pRoom == &rRoom));
    CSocketAddr host = rSource;
    host.SetPort(0);

    CMutexLock lock(rRoom.m_mutex);
    const size_t uMore = uBytes - m_uBytes;
    const size_t uFree = rRoom.m_uSize - rRoom.m_uUsed;
    const auto it = m_pRoom != nullptr ? m_itShare : rRoom.m_mapShares.find(host);
    const size_t uShare = uMore + (it != rRoom.m_mapShares.end() ? it->second : 0);
    if (uMore > uFree || uShare > 3 * (uFree - uMore))
    {
        return false;
    }
    m_itShare = it != rRoom.m_mapShares.end() ? it : rRoom.m_mapShares.emplace(host, 0).first;
    m_itShare->second = uShare;
    m_pRoom = &rRoom;
    m_uBytes = uBytes;
    rRoom.m_uUsed += uMore;
    return true;
}

void CSipRoom::CClaim::ShrinkTo(size_t uBytes)
{
    if (uBytes >= m_uBytes)
    {
        return;
    }
    CSipRoom& rRoom = *(uBytes == 0 ? std::exchange(m_pRoom, nullptr) : m_pRoom);
    const size_t uLess = std::exchange(m_uBytes, uBytes) - uBytes;

    CMutexLock lock(rRoom.m_mutex);
    rRoom.m_uUsed -= uLess;
    if ((m_itShare->second -= uLess) == 0)
    {
        rRoom.m_mapShares.erase(m_itShare);
    }
}

void CSipRoom::CClaim::Release()
{
    ShrinkTo(0);
}

} // namespace JxTech
