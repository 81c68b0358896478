#include "IsdnL1/CIsdnDevice.h"

#include <unistd.h>
#include <utility>

namespace JxTech
{

CIsdnDevice::CIsdnDevice(int nFd, const CIsdnInterfaceInfo& rInfo, IIsdnInterfaceEvent* pEvents)
    : m_info(rInfo), m_pEvents(pEvents), m_nFd(nFd)
{
    m_dequeLinks.emplace_back(*this);
}

void CIsdnDevice::Close()
{
    m_dequeWrite.clear();
    if (m_nFd >= 0)
    {
        close(std::exchange(m_nFd, -1));
    }
}

CLapdInterface* CIsdnDevice::FindLink(int nTei)
{
    const auto it = std::ranges::find(m_dequeLinks, nTei, &CLapdInterface::m_nTei);
    return it == m_dequeLinks.end() ? nullptr : &*it;
}

} // namespace JxTech
