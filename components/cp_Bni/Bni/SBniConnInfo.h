#pragma once

#include "Bni/CAutoConfigReporter.h"
#include "Bni/CBniConnStateMachine.h"
#include "Daemons/CDhcpClient.h"
#include "Daemons/CPppDaemon.h"

#include <map>

namespace JxTech
{

class CBniService;

// One address of a network interface.
struct SNetworkInfo : SPrefixedAddress
{
    static constexpr uint64_t uFOR_EVER = UINT64_MAX;

    // Between the lifetimes of the protocols, in seconds, and the up-time at which they end.
    static uint64_t GetEndMs(uint32_t uLifetime);
    static uint32_t GetLifetime(uint64_t uEndMs); // Rounded up.

    CString m_strName;
    EConnStatus m_eStatus = EConnStatus::eACTIVE; // It is, or is to be, installed. Otherwise: why not.
    bool m_bObtainedByDhcp = false;
    bool m_bDadDone = false;
    bool m_bRefused = false;              // By the kernel, which is asked again.
    CSocketAddr m_sender = {};            // The router that has advertised its prefix.
    uint64_t m_uValidUntilMs = uFOR_EVER; // By the up-time.
    uint64_t m_uPreferredUntilMs = uFOR_EVER;
};

// One network interface: all that its machine's states work with.
struct SBniConnInfo
{
    SBniConnInfo(CBniService& rService, const CString& rstrName);

    // Null when there is none.
    SNetworkInfo* FindNetwork(const CSocketAddr& rAddress);
    SNetworkInfo* FindNetwork(const CString& rstrNetwork);

    CBniService& m_rService;
    const CString m_strName;
    std::map<CSocketAddr, SNetworkInfo> m_mapstNetworks;
    CAutoConfigReporter m_autoConfig;
    CDhcpClient m_dhcpClient;
    CPppDaemon m_pppDaemon;
    CBniConnStateMachine m_connStateMachine;

    bool m_bListed = false;          // It is activated, and the status table has been told so.
    std::vector<int> m_vecIpv6Links; // Where the rescue interface counts as a user of IPv6.
    bool m_bDhcpReleasePending = false;
    CVector<CString> m_vecDhcpRouters; // Of the last lease. They are published while its address can be used.
    bool m_bRaManaged = false;         // What the routers have said to ask DHCPv6 for.
    bool m_bRaOtherConfig = false;
};

} // namespace JxTech
