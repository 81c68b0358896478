#pragma once

#include "Network/CSocketAddr.h"
#include "Tls/CTlsSession.h"

#include <list>

namespace JxTech
{

// The last TLS session with each peer, so that the next connection need not shake hands in full.
//
// A session stands for one host name: who resumes it is not judged again. It belongs to the transport thread.
class CSipTlsSessionCache
{
public:
    static constexpr unsigned uDEFAULT_MAX_SIZE = 100;

    // The oldest sessions go. Refuses 0 and the size that it has.
    JxResult SetMaxSize(unsigned uMaxSize);

    const CTlsSession* Find(const CSocketAddr& rPeerAddr, const CString& rstrHostName); // Null: none.
    void Store(const CSocketAddr& rPeerAddr, const CString& rstrHostName, const CTlsSession& rSession);
    void Clear();
    // A session that was begun before the cache was cleared is not for it any more.
    unsigned GetTimesCleared() const { return m_uTimesCleared; }

private:
    struct SEntry
    {
        CSocketAddr m_peerAddr;
        CString m_strHostName;
        CTlsSession m_session;
    };

    bool MakeNewest(const CSocketAddr& rPeerAddr, const CString& rstrHostName);
    void EraseOldest();

    std::list<SEntry> m_lstEntries; // Newest last.
    unsigned m_uMaxSize = uDEFAULT_MAX_SIZE;
    unsigned m_uTimesCleared = 0;
};

} // namespace JxTech
