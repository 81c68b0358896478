#pragma once

#include "Config/CVornConfigurable.h"
#include "cp_Dhcp/UdhcpdFiles.h"

#include <map>
#include <set>

namespace JxTech
{

struct CDhcpAssignedLease
{
    CSocketAddr m_address;
    CMac m_mac;
    uint32_t m_uSecondsLeft = 0;
};

// The leases of one subnet, as its daemon tells them by its lease file and by the events in its FIFO. They are listed
// in the configuration while the daemon runs, and kept on the flash for the next one.
//
// It lives on the service's thread. It brings back the lease file when it is made, and takes it away at its end.
class CDhcpLeases final : private CEventDriven
{
public:
    CDhcpLeases(const CVornConfigurable& rService, IDhcpProvision& rProvision, const CString& rstrSubnet);
    ~CDhcpLeases() override;

    void OnDaemonStarted(const CDhcpNetwork& rNetwork);
    void OnDaemonStopped();

    uint32_t GetNumberOfLeases();
    const CDhcpAssignedLease* Find(const CSocketAddr& rAddress); // Null when there is none.

private:
    void OpenFifo();
    void EvSocketServiceMgrAwaken(int nSocket, unsigned uEvents, void* pOpaque) override;
    bool ServeEvent(); // False when none waits.
    void OnAssigned(const CDhcpAssignedLease& rLease);
    void OnRenewed(const CDhcpAssignedLease& rLease);
    void OnExpired(const CDhcpAssignedLease& rLease);
    void OnChanged(const SVornMsgInfo& rstMessage, const CDhcpAssignedLease& rLease);
    bool IsForeign(const CDhcpAssignedLease& rLease) const;
    void List(const CDhcpAssignedLease& rLease);

    void RefreshCache();
    void ReadLeaseFile();

    const CVornConfigurable& m_rService;
    IDhcpProvision& m_rProvision;
    const CString m_strSubnet;
    const SUdhcpdFiles m_stFiles;
    int m_nFifo = -1;

    std::optional<CDhcpNetwork> m_network; // While the daemon runs.
    std::set<CString> m_setListed;         // Addresses.
    std::map<CSocketAddr, CDhcpAssignedLease> m_mapCache;
    uint64_t m_uCacheEndMs = 0;     // Up-time until which the file need not be read again.
    bool m_bChangesPending = false; // Events have come since the file was last written.
    bool m_bWorthStoring = false;   // Not only provisional leases, which are renewed every minute.
};

} // namespace JxTech
