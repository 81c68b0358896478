#pragma once

#include "Csb/CDaemon.h"
#include "Network/CSocketAddr.h"

#include <memory>

namespace JxTech
{

// Drives the caching DNS daemon, the only server that the unit's resolvers ask. One thread uses it.
//
// What the setters are told comes into force with CommitConfig.
class CDnsResolver
{
public:
    explicit CDnsResolver(const char* pszComponent); // In whose folders the daemon and its files lie.
    ~CDnsResolver();

    JxResult Start(); // Takes over a daemon that an earlier run has left.
    JxResult Stop();
    bool IsStarted() { return m_pPdnsd != nullptr && m_pPdnsd->IsAlive(); }
    void ClearCache();

    // Does nothing unless a value has changed since the last success.
    JxResult CommitConfig();

    void SetRemoteServers(const CVector<CSocketAddr>& rvecServers);
    void SetLocalServer(const CString& rstrAddress, uint16_t uPort);
    void SetLocalHostName(const CString& rstrName) { Change(m_strLocalHostName, rstrName); }
    void SetDomainName(const CString& rstrName) { Change(m_strDomainName, rstrName); }

    const CVector<CSocketAddr>& GetRemoteServers() const { return m_vecRemoteServers; }

    static bool IsValidPdnsdHostName(const CString& rstrName);

private:
    template <typename T>
    void Change(T& rValue, const T& rNew)
    {
        m_bDirty |= rValue != rNew;
        rValue = rNew;
    }

    CString GetRunPath(const char* pszName) const;
    void Initialize();
    JxResult DropControllerOnFailure(JxResult res);
    JxResult Reload();
    unsigned CountValidServers() const;
    bool WriteDaemonConfig() const;
    bool WriteResolverConfig(unsigned uServers) const;

    const char* const m_pszComponent;
    std::unique_ptr<CDaemon> m_pPdnsd; // Made at need.
    CVector<CSocketAddr> m_vecRemoteServers;
    CString m_strLocalAddress = "127.0.0.1";
    uint16_t m_uLocalPort = 53;
    CString m_strLocalHostName = "localhost";
    CString m_strDomainName;
    bool m_bDirty = true;
};

} // namespace JxTech
