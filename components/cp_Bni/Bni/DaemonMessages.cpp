/*
 * Dispatches messages from the DHCP client and the PPP daemon by name through a table, whose
 * handlers unpack the values, send notifications and raise events in the connection's state
 * machine. DHCP messages that carry values take one common path: unpack, handle the lease, then
 * publish routers, servers and options to the automatic configuration reporter. The lease goes
 * first because publishing depends on the state the machine is in afterwards. CheckDaemons covers
 * the case in which a daemon dies without a message, and raises the matching events itself.
 */
#include "Bni/DaemonMessages.h"

#include "Basic/FrameworkTraceNodes.h"
#include "Bni/BniMessages.h"
#include "Bni/CBniService.h"
#include "Bni/DhcpOptions.h"
#include "Bni/SBniConnInfo.h"
#include "Daemons/DaemonFiles.h"

#include <algorithm>
#include <charconv>

namespace JxTech
{

using namespace BniMessage;

namespace
{

// What a DHCP server has given. What it has not given is empty.
struct SDhcpValues
{
    // The order of the pointers is the order of the values in the message, so it must change
    // together with whatever writes the message.
    bool TakeFrom(CDaemonMessage& rMessage)
    {
        return rMessage.Take({&m_strAddress, &m_strPrefix, &m_strRouters, &m_strDnsServers, &m_strNtpServers,
                              &m_strDomain, &m_strRoutes, &m_strTftpServer, &m_strBootFile, &m_strVendorOptions});
    }

    SPrefixedAddress GetLease(bool bIpv6) const
    {
        SPrefixedAddress stLease{CSocketAddr(m_strAddress.CStr()),
                                 bIpv6 ? uint8_t{0} : GetMaskPrefixLength(m_strPrefix)};
        if (bIpv6)
        {
            // Text that is no number, or one above 255, leaves the length at 0, as from_chars then
            // does not touch its target. "64" gives 64.
            std::from_chars(m_strPrefix.View().begin(), m_strPrefix.View().end(), stLease.m_uPrefixLength);
        }
        return stLease;
    }

    CString m_strAddress;
    CString m_strPrefix; // The subnet mask, or for IPv6 the length.
    CString m_strRouters;
    CString m_strDnsServers;
    CString m_strNtpServers;
    CString m_strDomain;
    CString m_strRoutes;
    CString m_strTftpServer;
    CString m_strBootFile;
    CString m_strVendorOptions;
};

void NotifyLease(const SBniConnInfo& rConn, const SVornMsgInfo& rstMessage, const CString& rstrAddress,
                 uint8_t uPrefixLength)
{
    CString strLease;
    strLease.Format(0, "%s/%u", rstrAddress.CStr(), uPrefixLength);
    rConn.m_rService.Notify(rstMessage, {strLease, rConn.m_strName});
}

void RememberAddress(const SBniConnInfo& rConn, const SPrefixedAddress& rstAddress, bool bIpv6)
{
    DaemonFiles::WriteLastIpAddress(rConn.m_connStateMachine.GetActualLink(), rstAddress.m_address.GetAddress(false),
                                    bIpv6);
}

void OnDhcpBound(SBniConnInfo& rConn, const SDhcpValues& rstValues, bool bIpv6)
{
    const SPrefixedAddress stLease = rstValues.GetLease(bIpv6);
    // Sent before the check, so listeners hear of the lease even when its data turn out invalid
    // and the second notification follows.
    NotifyLease(rConn, stDHCP_ACK, rstValues.m_strAddress, stLease.m_uPrefixLength);
    if (bIpv6)
    {
        rConn.m_autoConfig.SendAutoConfigEvent(CAutoConfigReporter::eAUTO_CONFIG_COMPLETED);
    }
    // An invalid lease ends here: it is neither written down as the last address nor passed to the
    // machine. The caller still publishes the other values.
    if (!stLease.IsValid(bIpv6))
    {
        rConn.m_rService.Notify(stDHCP_INVALID_DATA, {rConn.m_strName});
        return;
    }
    RememberAddress(rConn, stLease, bIpv6);
    rConn.m_connStateMachine.PrivEv(bIpv6 ? &CConnState::EvDhcp6Ack : &CConnState::EvDhcpAck, stLease);
}

void OnDhcpRenew(SBniConnInfo& rConn, const SDhcpValues& rstValues, bool bIpv6)
{
    // Only the lease part is skipped; PublishValues still runs afterwards and passes on the
    // servers and options.
    if (bIpv6 && rstValues.m_strPrefix.IsEmpty())
    {
        return; // Information alone, without a lease.
    }
    const SPrefixedAddress stLease = rstValues.GetLease(bIpv6);
    NotifyLease(rConn, stDHCP_RENEW, rstValues.m_strAddress, stLease.m_uPrefixLength);
    if (!stLease.IsValid(bIpv6))
    {
        rConn.m_rService.Notify(stDHCP_INVALID_DATA, {rConn.m_strName});
        return;
    }
    rConn.m_connStateMachine.PrivEv(bIpv6 ? &CConnState::EvDhcp6Renew : &CConnState::EvDhcpRenew, stLease);
}

// Does nothing on purpose: the message has no lease to handle, and as a template argument this
// leaves just the publishing in OnDhcpValues.
void OnDhcpInform(SBniConnInfo&, const SDhcpValues&, bool) {}

void PublishValues(SBniConnInfo& rConn, const SDhcpValues& rstValues, bool bIpv6)
{
    const CAutoConfigReporter& rReporter = rConn.m_autoConfig;
    // The flag is set by a router advertisement, or by CIpv6AutoConfState when no router has
    // answered. Until then DHCPv6 values are dropped.
    if (bIpv6 && !rConn.m_bRaOtherConfig)
    {
        return;
    }
    // Routers are taken from DHCP for IPv4 only; for IPv6 they come from the advertisements.
    if (!bIpv6)
    {
        CVector<CString> vecRouters = SplitWords(rstValues.m_strRouters);
        if (rConn.m_rService.GetProvision().IsDhcpClientClasslessStaticRouteRequested())
        {
            rReporter.OnClasslessStaticRoutesReceived(rstValues.m_strRoutes, vecRouters);
        }
        // Stored even when the state below keeps them from being reported, so the connection still
        // knows them later.
        rConn.m_vecDhcpRouters = vecRouters;
        if (!rConn.m_connStateMachine.IsIn(CBniConnStateMachine::eDHCP_INVALID_CONFIG))
        {
            rReporter.OnRoutersReceived(vecRouters);
        }
    }
    rReporter.OnDnsServersReceived(SplitWords(rstValues.m_strDnsServers));
    rReporter.OnNtpServersReceived(SplitWords(rstValues.m_strNtpServers));
    rReporter.OnDomainNameReceived(rstValues.m_strDomain);
    rReporter.OnVendorOptionsReceived(rstValues.m_strVendorOptions);
    if (!bIpv6)
    {
        rReporter.OnOptionsReceived(rstValues.m_strTftpServer, rstValues.m_strBootFile);
    }
}

// The lease handler is a template argument, so each instance is a plain function with the
// signature that the message table needs. If a value is missing, nothing has been notified or
// changed yet.
template <void (*pfnOnLease)(SBniConnInfo&, const SDhcpValues&, bool)>
bool OnDhcpValues(SBniConnInfo& rConn, CDaemonMessage& rMessage, bool bIpv6)
{
    SDhcpValues stValues;
    if (!stValues.TakeFrom(rMessage))
    {
        return false;
    }
    pfnOnLease(rConn, stValues, bIpv6);
    PublishValues(rConn, stValues, bIpv6);
    return true;
}

bool OnDhcpDeconfig(SBniConnInfo& rConn, CDaemonMessage& rMessage, bool bIpv6)
{
    CString strAddress;
    CString strMask;
    if (!rMessage.Take({&strAddress, &strMask}))
    {
        return false;
    }
    NotifyLease(rConn, stDHCP_LEASE_EXPIRED, strAddress, GetMaskPrefixLength(strMask));
    // The IPv6 event names the address, because that state can hold several leases and must know
    // which one has ended. The IPv4 event needs none.
    bIpv6 ? rConn.m_connStateMachine.PrivEv(&CConnState::EvDhcp6LeaseExpired, CSocketAddr(strAddress.CStr()))
          : rConn.m_connStateMachine.PrivEv(&CConnState::EvDhcpLeaseExpired);
    return true;
}

bool OnDhcpNak(SBniConnInfo& rConn, CDaemonMessage&, bool bIpv6)
{
    rConn.m_rService.Notify(stDHCP_NAK, {rConn.m_strName});
    rConn.m_connStateMachine.PrivEv(bIpv6 ? &CConnState::EvDhcp6Nak : &CConnState::EvDhcpNak);
    return true;
}

bool OnPppBound(SBniConnInfo& rConn, CDaemonMessage& rMessage, bool)
{
    SDhcpValues st;
    // Borrows the DHCP structure for its first four values. The address is always read as IPv4,
    // with the prefix length computed from a mask.
    if (!rMessage.Take({&st.m_strAddress, &st.m_strPrefix, &st.m_strRouters, &st.m_strDnsServers}))
    {
        return false;
    }
    rConn.m_rService.Notify(stPPP_CONNECTED, {st.m_strAddress, rConn.m_strName});
    if (const SPrefixedAddress stAddress = st.GetLease(false); stAddress.IsValid(false))
    {
        RememberAddress(rConn, stAddress, false);
        rConn.m_connStateMachine.PrivEv(&CConnState::EvPppConnected, stAddress);
    }
    else
    {
        rConn.m_rService.Notify(stPPP_NEGOTIATION_FAILED, {rConn.m_strName});
        rConn.m_connStateMachine.PrivEv(&CConnState::EvPppNegotiationFailed);
    }
    if (rConn.m_connStateMachine.IsIn(CBniConnStateMachine::ePPP_OK)) // Otherwise there is no link to reach them by.
    {
        rConn.m_autoConfig.OnRoutersReceived(SplitWords(st.m_strRouters));
        rConn.m_autoConfig.OnDnsServersReceived(SplitWords(st.m_strDnsServers));
    }
    return true;
}

// Ties an exit status of the PPP daemon to the notification and the event it causes. Entries are
// found by a linear search, so their order is free.
struct SPppExit
{
    int32_t m_nStatus;
    const SVornMsgInfo& m_rstMessage;
    void (CConnState::*m_pfnEvent)(); // Null: the service itself has ended it.
};
constexpr SPppExit ms_astPPP_EXITS[] = {
    {0, stPPP_CLOSED_BY_PEER, &CConnState::EvPppClosedByPeer},
    {5, stPPP_CLOSED_LOCALLY, nullptr},
    {10, stPPP_NEGOTIATION_FAILED, &CConnState::EvPppNegotiationFailed},
    {15, stPPP_PEER_NOT_RESPONDING, &CConnState::EvPppPeerNotResponding},
    {17, stPPP_NEGOTIATION_FAILED, &CConnState::EvPppNegotiationFailed},
    {19, stPPP_AUTHENTICATION_FAILED, &CConnState::EvPppAuthenticationFailed},
};

bool OnPppExit(SBniConnInfo& rConn, CDaemonMessage& rMessage, bool)
{
    int32_t nStatus = 0;
    if (!rMessage.Take(nStatus))
    {
        return false;
    }
    const SPppExit* const pst = std::ranges::find(ms_astPPP_EXITS, nStatus, &SPppExit::m_nStatus);
    // A status outside the table is handled like a daemon that died silently: the same event as in
    // CheckDaemons, and no notification. The message still counts as parsed.
    if (pst == std::end(ms_astPPP_EXITS))
    {
        rConn.m_connStateMachine.PrivEv(&CConnState::EvPppDaemonExited);
        return true;
    }
    rConn.m_rService.Notify(pst->m_rstMessage, {rConn.m_strName});
    if (pst->m_pfnEvent != nullptr)
    {
        rConn.m_connStateMachine.PrivEv(pst->m_pfnEvent);
    }
    return true;
}

// The handler is told the address family by the last character of the name: "renew6" gives IPv6,
// "renew" IPv4. Any new name ending in 6 is therefore treated as IPv6.
struct SMessage
{
    std::string_view m_name;
    bool (*m_pfnHandle)(SBniConnInfo&, CDaemonMessage&, bool bIpv6);
};
constexpr SMessage ms_astMESSAGES[] = {
    {"dhcpBound", OnDhcpValues<OnDhcpBound>},
    {"dhcpBound6", OnDhcpValues<OnDhcpBound>},
    {"renew", OnDhcpValues<OnDhcpRenew>},
    {"renew6", OnDhcpValues<OnDhcpRenew>},
    {"inform", OnDhcpValues<OnDhcpInform>},
    {"inform6", OnDhcpValues<OnDhcpInform>},
    {"deconfig", OnDhcpDeconfig},
    {"deconfig6", OnDhcpDeconfig},
    {"nak", OnDhcpNak},
    {"nak6", OnDhcpNak},
    {"pppBound", OnPppBound},
    {"exit", OnPppExit},
};

} // namespace

void OnDaemonFifoMessage(SBniConnInfo& rConn, CDaemonMessage& rMessage)
{
    const SMessage* const pst = std::ranges::find(ms_astMESSAGES, rMessage.GetName().View(), &SMessage::m_name);
    // An unknown name and a message that fails to parse are only traced; neither reaches the state
    // machine.
    if (pst == std::end(ms_astMESSAGES))
    {
        JxTrace3(nullptr, g_stAllTracesNode, "Unknown message.");
    }
    else if (!pst->m_pfnHandle(rConn, rMessage, pst->m_name.ends_with('6')))
    {
        JxTrace3(nullptr, g_stAllTracesNode, "Error while parsing pipe message.");
    }
}

void CheckDaemons(SBniConnInfo& rConn)
{
    CBniConnStateMachine& rMachine = rConn.m_connStateMachine;
    if (rConn.m_pppDaemon.HasDiedSilently())
    {
        rMachine.PrivEv(&CConnState::EvPppDaemonExited);
    }
    // A client that only asks for information may end after the answer.
    const bool bLeases = !rMachine.IsIn(CBniConnStateMachine::eIPV6_AUTO_CONF) || rConn.m_bRaManaged;
    // In the IPv6 state without the managed flag the client is not even asked, since its end is
    // normal there. In all other states its silent death means a lost lease.
    if (bLeases && rConn.m_dhcpClient.HasDiedSilently())
    {
        // Expiry comes before the restart; the other way round it would hit the client that has
        // just been started.
        rMachine.PrivEv(&CConnState::EvDhcpLeaseExpired);
        rMachine.PrivEv(&CConnState::EvStartDhcpClient);
    }
}

} // namespace JxTech
