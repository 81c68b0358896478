#pragma once

#include "Bni/CConnState.h"
#include "ServicingThread/CEventDriven.h"

#include <array>
#include <memory>

namespace JxTech
{

struct SBniConnInfo;

// Brings one network interface up, keeps it up and takes it down, on the thread of the service.
//
//     Root
//       Disabled                  not activated, without a link that is up, or waiting for its turn on the link
//       EnabledComplex
//         StaticComplex           by itself: static IPv6, waiting for the link-local address
//           StaticOk              the address is installed
//           StaticInvalidConfig   it is unusable, or somebody else's
//         DhcpComplex             the client runs, or is about to be tried again
//           DhcpWaitingResponse   there is no lease
//           DhcpOk                the leased address is being probed, or installed
//           DhcpInvalidConfig     another interface has its subnet
//           DhcpReleasing         passed on the way out
//         Ipv6AutoConf            any number of addresses, from routers and from DHCPv6
//         PppComplex
//           PppConnecting         the daemon runs
//           PppOk                 and "ppp0" has its address
//           PppRetryInterval      it has ended, and is started again later
//           PppInvalidConfig      the peer has refused identity or secret
//           PppConflict           another interface has the subnet
//
// Every change of the configuration but that of a static router leads through Disabled.
class CBniConnStateMachine final : private CEventDriven
{
public:
    enum EState
    {
        eROOT,
        eDISABLED,
        eENABLED_COMPLEX,
        eSTATIC_COMPLEX,
        eSTATIC_OK,
        eSTATIC_INVALID_CONFIG,
        eDHCP_COMPLEX,
        eDHCP_WAITING_RESPONSE,
        eDHCP_OK,
        eDHCP_INVALID_CONFIG,
        eDHCP_RELEASING,
        eIPV6_AUTO_CONF,
        ePPP_COMPLEX,
        ePPP_CONNECTING,
        ePPP_OK,
        ePPP_RETRY_INTERVAL,
        ePPP_INVALID_CONFIG,
        ePPP_CONFLICT,
        eSTATE_COUNT
    };

    // Each ends in an event. Starting one that runs starts it anew.
    enum ETimer : unsigned
    {
        eTIMER_CONFIG,
        eTIMER_STATIC_CONFIG,
        eTIMER_INSTALL,
        eTIMER_PPP_RETRY,
        eTIMER_PPP_RESTART,
        eTIMER_DHCP_START,
        eTIMER_DHCP_RELEASE,
        eTIMER_SOLICITATION,
        eTIMER_LIFETIME
    };

    explicit CBniConnStateMachine(SBniConnInfo& rConn);
    ~CBniConnStateMachine() override = default;

    void Start();
    void Stop(); // It has let go of everything when this returns, and hears no more events.

    // PrivEv(&CConnState::EvDhcpAck, stLease)
    void PrivEv(auto pfnEvent, const auto&... arguments)
    {
        if (m_pCurrentState != nullptr)
        {
            (m_pCurrentState->*pfnEvent)(arguments...);
        }
    }
    // Unless immediately: once for all changes that follow each other closely.
    void ConfigChanged(bool bImmediate, bool bStaticOnly);

    // An interface has two links. The configured one stands in its row: IBniProvision::GetNetworkLinkName. The actual
    // one is what it runs on: the same, or the VLAN that LLDP has moved it to, and none while that is down or missing.
    // With PPP it is the link underneath.
    const CString& GetActualLink() const { return m_strActualLink; }
    int GetIfIndex() const { return m_nIfIndex; } // Of the actual one. -1: none; 0 until it is told.
    void SetIfIndex(int nIfIndex);                // Counts from the next time through Disabled.
    CString GetStatusLink() const;                // Operators see the actual one, or else the configured one.
    EConnStatus GetStatus(const CString& rstrNetwork) const;

    // For the states.
    SBniConnInfo& GetConn() const { return m_rConn; }
    bool IsIn(EState eState) const { return m_pCurrentState == m_apStates[eState].get(); }
    bool IsStopping() const { return m_bStopping; }
    void GoTo(EState eState);
    void TakeLink(); // The one of SetIfIndex.
    void StartTimer(ETimer eTimer, uint64_t uTimeoutMs);
    using CEventDriven::StopTimer;

private:
    friend CConnState;

    void SetCurrentState(CConnState* pState);
    void EvTimerServiceMgrAwaken(bool bStopped, unsigned uTimer, void* pOpaque) override;

    SBniConnInfo& m_rConn;
    std::array<std::unique_ptr<CConnState>, eSTATE_COUNT> m_apStates;
    CConnState* m_pCurrentState = nullptr; // Null while it is stopped.
    bool m_bStopping = false;
    int m_nLinkIfIndex = 0; // The next one.
    int m_nIfIndex = 0;
    CString m_strActualLink;
};

} // namespace JxTech
