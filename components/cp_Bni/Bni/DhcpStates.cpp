#include "Bni/DhcpStates.h"

#include <utility>

namespace JxTech
{

namespace
{

constexpr uint32_t uARPING_TIMEOUT_SEC = 5;
constexpr uint64_t uRELEASE_DELAY_MS = 2000;

} // namespace

void CDhcpComplexState::EntryAction()
{
    BeginDynamic(eCONN_TYPE_DHCP);
    StartDhcpClient(false);
}

void CDhcpComplexState::ExitAction()
{
    m_rMachine.StopTimer(eTIMER_DHCP_START);
    m_rConn.m_dhcpClient.StopDhcpClient();
    EndDynamic();
}

void CDhcpComplexState::EvDhcpLeaseExpired()
{
    Uninstall(GetOnlyNetwork());
    m_rConn.m_mapstNetworks.clear();
    m_rConn.m_autoConfig.ClearAutoConfigData();
    // A change of the configuration that only waited for the release is due now.
    GoTo(m_rConn.m_bDhcpReleasePending ? eDISABLED : eDHCP_WAITING_RESPONSE);
}

void CDhcpWaitingResponseState::EvDhcpAck(const SPrefixedAddress& rstLease)
{
    SNetworkInfo& rstNetwork = CreateNetwork(m_rstrName, rstLease);
    rstNetwork.m_bObtainedByDhcp = true;
    GoTo(ClaimSubnet(rstNetwork, true) ? eDHCP_OK : eDHCP_INVALID_CONFIG);
}

void CDhcpOkState::EntryAction()
{
    m_rConn.m_autoConfig.SendAutoConfigEvent(CAutoConfigReporter::eAUTO_CONFIG_COMPLETED);
}

void CDhcpOkState::ActivatedAction()
{
    const CSocketAddr address = GetOnlyNetwork().m_address;
    if (m_rConn.m_bDhcpReleasePending)
    {
        GoTo(eDHCP_RELEASING);
    }
    else if (GetProvision().IsDhcpClientDuplicateIpAddressDetectionEnabled())
    {
        RunArping("-D -q -c 3 -I " + m_rMachine.GetActualLink() + ' ' + address.GetAddress(false),
                  [this, address](int nExitCode) { EvDadResult(address, nExitCode == 0); });
    }
    else
    {
        EvDadResult(address, true);
    }
}

void CDhcpOkState::EvDadResult(const CSocketAddr& rAddress, bool bUnique)
{
    // The kernel's report of the installed address comes as a second result.
    SNetworkInfo& rstNetwork = GetOnlyNetwork();
    if (rAddress != rstNetwork.m_address || std::exchange(rstNetwork.m_bDadDone, true))
    {
        return;
    }
    if (!bUnique)
    {
        GiveUpDuplicate(rstNetwork);
        m_rConn.m_dhcpClient.DeclineDhcpLease();
        EvDhcpLeaseExpired();
        return;
    }
    if (!ClaimSubnet(rstNetwork, true)) // Another interface may have come up during the probe.
    {
        GoTo(eDHCP_INVALID_CONFIG);
        return;
    }
    Install(rstNetwork);
    if (GetProvision().IsDhcpClientDuplicateIpAddressDetectionEnabled())
    {
        const CString strAddress = rAddress.GetAddress(false);
        RunArping("-A -q -c 1 -I " + m_rMachine.GetActualLink() + " -s " + strAddress + ' ' + strAddress, [](int) {});
    }
}

void CDhcpOkState::EvDhcpRenew(const SPrefixedAddress& rstLease)
{
    SNetworkInfo& rstNetwork = GetOnlyNetwork();
    if (rstLease.m_uPrefixLength != rstNetwork.m_uPrefixLength)
    {
        Uninstall(rstNetwork);
        rstNetwork.m_uPrefixLength = rstLease.m_uPrefixLength;
        rstNetwork.m_bDadDone = false;
        GoTo(ClaimSubnet(rstNetwork, true) ? eDHCP_OK : eDHCP_INVALID_CONFIG);
    }
}

void CDhcpOkState::EvConflicting(const CString&)
{
    Uninstall(GetOnlyNetwork());
    GoTo(eDHCP_INVALID_CONFIG);
}

void CDhcpOkState::RunArping(const CString& rstrArguments, CVornSystemCall::CDone done)
{
    m_arpingCall.Execute(m_rService, "arping " + rstrArguments, uARPING_TIMEOUT_SEC, std::move(done), "/");
}

void CDhcpInvalidConfigState::EvStop()
{
    // After a change of the configuration it waits a little: the subnet may come free, and only from an installed
    // address does the release reach the server.
    if (m_rMachine.IsStopping())
    {
        EvDhcpReleaseTimeout();
    }
    else if (!std::exchange(m_rConn.m_bDhcpReleasePending, true))
    {
        m_rMachine.StartTimer(eTIMER_DHCP_RELEASE, uRELEASE_DELAY_MS);
    }
}

void CDhcpInvalidConfigState::EvDhcpRenew(const SPrefixedAddress& rstLease)
{
    GetOnlyNetwork().m_uPrefixLength = rstLease.m_uPrefixLength;
    TryAgain(true);
}

void CDhcpInvalidConfigState::TryAgain(bool bNotify)
{
    if (ClaimSubnet(GetOnlyNetwork(), bNotify))
    {
        Install(GetOnlyNetwork());
        m_rConn.m_autoConfig.OnRoutersReceived(m_rConn.m_vecDhcpRouters);
        GoTo(eDHCP_OK);
    }
}

void CDhcpReleasingState::ActivatedAction()
{
    if (!m_rConn.m_mapstNetworks.empty())
    {
        m_rConn.m_dhcpClient.ReleaseDhcpLease();
        Uninstall(GetOnlyNetwork());
    }
    GoTo(eDISABLED);
}

} // namespace JxTech
