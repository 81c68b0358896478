#include "SipTransport/CSipTlsSessionCache.h"

#include <algorithm>

namespace JxTech
{

JxResult CSipTlsSessionCache::SetMaxSize(unsigned uMaxSize)
{
    if (uMaxSize == 0 || uMaxSize == m_uMaxSize)
    {
        return resFE_INVALID_ARGUMENT;
    }
    m_uMaxSize = uMaxSize;
    EraseOldest();
    return resS_OK;
}

const CTlsSession* CSipTlsSessionCache::Find(const CSocketAddr& rPeerAddr, const CString& rstrHostName)
{
    return MakeNewest(rPeerAddr, rstrHostName) ? &m_lstEntries.back().m_session : nullptr;
}

void CSipTlsSessionCache::Store(const CSocketAddr& rPeerAddr, const CString& rstrHostName, const CTlsSession& rSession)
{
    if (MakeNewest(rPeerAddr, rstrHostName))
    {
        m_lstEntries.back().m_session = rSession;
        return;
    }
    m_lstEntries.push_back({rPeerAddr, rstrHostName, rSession});
    EraseOldest();
}

void CSipTlsSessionCache::Clear()
{
    m_lstEntries.clear();
    ++m_uTimesCleared;
}

bool CSipTlsSessionCache::MakeNewest(const CSocketAddr& rPeerAddr, const CString& rstrHostName)
{
    const auto it = std::ranges::find_if(m_lstEntries, [&](const SEntry& rstEntry) {
        return rstEntry.m_peerAddr == rPeerAddr && rstEntry.m_strHostName == rstrHostName;
    });
    if (it == m_lstEntries.end())
    {
        return false;
    }
    m_lstEntries.splice(m_lstEntries.end(), m_lstEntries, it);
    return true;
}

void CSipTlsSessionCache::EraseOldest()
{
    while (m_lstEntries.size() > m_uMaxSize)
    {
        m_lstEntries.pop_front();
    }
}

} // namespace JxTech
