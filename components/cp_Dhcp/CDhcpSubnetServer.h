#pragma once

#include "Csb/CDaemon.h"
#include "cp_Dhcp/CDhcpLeases.h"

namespace JxTech
{

// The DHCP server of one subnet: it writes the configuration of a daemon "udhcpd" of its own, and starts and stops it.
//
//     Stopped   the network is on no link, or the subnet is disabled
//     Started   the daemon runs, unless the range of addresses is wrong or its start is being tried again
//
// It lives on the service's thread. The daemon ends with it.
class CDhcpSubnetServer final : private CEventDriven
{
public:
    static inline uint64_t ms_uPatienceMs = 15 * 60'000; // With servers that have never come. Tests are in a hurry.

    // The link is empty while the network is on none.
    CDhcpSubnetServer(const CVornConfigurable& rService, IDhcpProvision& rProvision, const CString& rstrSubnet,
                      const CString& rstrLink);
    ~CDhcpSubnetServer() override;

    const CString& GetName() const { return m_strSubnet; }
    bool Contains(const CSocketAddr& rAddress) const { return m_network && m_network->Contains(rAddress); }
    CDhcpLeases& GetLeases() { return m_leases; }

    void PrivEvBindedNetworkAdded(const CString& rstrLink);
    void PrivEvBindedNetworkRemoved();
    void PrivEvSubnetEnabledChanged() { FollowState(); }

    // When such changes have ceased, the daemon starts anew if they touch it.
    void PrivEvRangeConfigChanged();
    void PrivEvConfigChanged();

private:
    enum ETimer : unsigned
    {
        eTIMER_CONFIG_CHANGED,
        eTIMER_START_RETRY,
        eTIMER_WATCH,
        eTIMER_AWAITED // The first of those by option.
    };

    void EvTimerServiceMgrAwaken(bool bStopped, unsigned uTimer, void* pOpaque) override;
    void FollowState();
    std::string BuildConfig(); // Empty when there is nothing to serve.
    void Restart();
    void WatchDaemon();

    void StartDhcpSubnetServer();
    void StopDhcpSubnetServer();
    void StartDaemon();
    void RetryStart();
    std::unique_ptr<CDaemon> MakeDaemon() const; // A new one each time: one that has failed answers nothing else.
    bool StopStaleDaemon() const;                // False when one is there, and stays.
    bool Lacks(EDhcpOption eOption) const;
    bool Awaits(EDhcpOption eOption);

    void ValidateRange();
    void UpdateConfigStatus();

    const CVornConfigurable& m_rService;
    IDhcpProvision& m_rProvision;
    const CString m_strSubnet;
    const SUdhcpdFiles m_stFiles;
    CDhcpLeases m_leases;

    CString m_strLink;                     // Empty while the network is on none.
    std::optional<CDhcpNetwork> m_network; // None without an IPv4 address.
    CSocketAddr m_start;                   // The bounds of the pool stand in for wrong ones.
    CSocketAddr m_end;
    bool m_bRangeValid = false;

    bool m_bStarted = false;
    std::string m_strConfig;            // In force.
    std::unique_ptr<CDaemon> m_pDaemon; // While it runs.
    bool m_bTimeServerLacking = false;  // The daemon has been told of none.

    struct SAwaited
    {
        bool m_bKnownBefore = false;
        uint64_t m_uUntilMs = 0; // 0 while there is nothing to wait for.
    };
    SAwaited m_astAwaited[eDHCP_OPTION_COUNT];
};

} // namespace JxTech
