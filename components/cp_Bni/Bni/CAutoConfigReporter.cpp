/*
 * Takes the values that an interface has learned as text, turns addresses into CSocketAddr and
 * hands the result to the dispatcher under the name of the interface. The value is stored before
 * its event is raised, so a listener that asks the dispatcher finds the new one. For routers,
 * servers, domain and routes the setter's result decides whether there is an event at all.
 * OnClasslessStaticRoutesReceived has to run before OnRoutersReceived when both come together,
 * because it adds gateways to the list that the latter publishes.
 */
#include "Bni/CAutoConfigReporter.h"

#include "Bni/BniMessages.h"
#include "Bni/CBniConnStateMachine.h"
#include "Bni/CBniService.h"
#include "Bni/DhcpOptions.h"
#include "NetLink/CNetworkUtils.h"

#include <algorithm>

namespace JxTech
{

using namespace BniMessage;

namespace
{

constexpr uint32_t uOPTION_TFTP_SERVER = 66;
constexpr uint32_t uOPTION_BOOT_FILE = 67;
// Counts the characters of the text, not the bytes they stand for. A text of 511 is still parsed,
// one of 512 is treated like an empty one.
constexpr unsigned uMAX_VENDOR_TEXT = 511;

// One dispatcher serves all interfaces, which is why every call on it passes m_strName.
CAutoConfigEventDispatcher& Dispatcher()
{
    return GetEventDispatcher<CAutoConfigEventDispatcher>();
}

} // namespace

void CAutoConfigReporter::SendAutoConfigEvent(EAutoConfigEvent eEvent)
{
    switch (eEvent)
    {
    case eAUTO_CONFIG_ENABLED:
        // Set before the event goes out, so that a listener that leads back into Enable does not
        // start it twice. Completion leaves the flag alone.
        m_bAutoConfigStarted = true;
        return Dispatcher().EvAutoConfigStartedA(m_strName);
    case eAUTO_CONFIG_DISABLED:
        m_bAutoConfigStarted = false;
        return Dispatcher().EvAutoConfigStoppedA(m_strName);
    case eAUTO_CONFIG_COMPLETED:
        return Dispatcher().EvAutoConfigCompletedA(m_strName);
    }
}

void CAutoConfigReporter::Enable()
{
    if (!m_bAutoConfigStarted)
    {
        SendAutoConfigEvent(eAUTO_CONFIG_ENABLED);
    }
}

void CAutoConfigReporter::Disable()
{
    // The flag begins as false, so a Disable without an Enable is silent. Enable, Enable, Disable,
    // Disable gives one start and one stop.
    if (m_bAutoConfigStarted)
    {
        SendAutoConfigEvent(eAUTO_CONFIG_DISABLED);
    }
}

// A link-local address is one of the link that the interface runs on, which need not be the configured one.
CSocketAddr CAutoConfigReporter::ReadAddress(const CString& rstrText) const
{
    CSocketAddr address(rstrText.CStr());
    // A scope that the text brings along is kept. Without one, "fe80::1" gets the index of the
    // actual link, say 4.
    if (CNetworkUtils::IsLinkLocal(address) && address.GetScopeId() == 0)
    {
        // The index is -1 when there is no link, which would turn into 4294967295 as an unsigned
        // scope; 0 leaves the scope unset.
        address.SetScopeId(static_cast<uint32_t>(std::max(m_rMachine.GetIfIndex(), 0)));
    }
    return address;
}

CVector<CSocketAddr> CAutoConfigReporter::ReadAddresses(const CVector<CString>& rvecTexts,
                                                        const SVornMsgInfo& rstReceived,
                                                        const SVornMsgInfo& rstBad) const
{
    CVector<CSocketAddr> vecAddresses;
    for (const CString& rstrText : rvecTexts)
    {
        m_rService.Notify(rstReceived, {rstrText, m_strName});
        // A bad address is left out and the others keep their order, so the first element is the
        // first usable one.
        if (const CSocketAddr address = ReadAddress(rstrText); address.IsValidAddress())
        {
            vecAddresses.Append(address);
        }
        else
        {
            m_rService.Notify(rstBad, {m_strName});
        }
    }
    return vecAddresses;
}

void CAutoConfigReporter::OnRoutersReceived(const CVector<CString>& rvecRouters) const
{
    const CVector<CSocketAddr> vecRouters = ReadAddresses(rvecRouters, stROUTER_RECEIVED, stBAD_ROUTER_RECEIVED);
    // Written even if the list is no news to the dispatcher. Without a usable router the status
    // becomes empty.
    m_rService.GetProvision().SetDefaultRouterStatus(m_strName, vecRouters.IsEmpty() ? CString()
                                                                                     : vecRouters[0]->GetAddress(true));
    if (Dispatcher().SetReceivedRouterList(vecRouters, m_strName))
    {
        Dispatcher().EvDefaultRoutersReceivedA(m_strName);
    }
}

void CAutoConfigReporter::OnDnsServersReceived(const CVector<CString>& rvecServers) const
{
    if (Dispatcher().SetReceivedDnsList(ReadAddresses(rvecServers, stDNS_RECEIVED, stBAD_DNS_RECEIVED), m_strName))
    {
        Dispatcher().EvDnsServersReceivedA(m_strName);
    }
}

void CAutoConfigReporter::OnNtpServersReceived(const CVector<CString>& rvecServers) const
{
    CVector<CString> vecServers;
    for (const CString& rstrServer : rvecServers)
    {
        m_rService.Notify(stNTP_RECEIVED, {rstrServer, m_strName});
        const CSocketAddr address = ReadAddress(rstrServer); // It may also be a name.
        // A name passes unchanged, so there is no check for validity here. Only a link-local
        // address is rewritten, from the parsed form that carries the scope.
        vecServers.Append(CNetworkUtils::IsLinkLocal(address) ? address.GetAddress(true) : rstrServer);
    }
    if (Dispatcher().SetReceivedNtpsList(vecServers, m_strName))
    {
        Dispatcher().EvNtpServersReceivedA(m_strName);
    }
}

void CAutoConfigReporter::OnDomainNameReceived(const CString& rstrDomain) const
{
    m_rService.Notify(stDOMAIN_RECEIVED, {rstrDomain, m_strName});
    if (Dispatcher().SetReceivedDomainName(rstrDomain, m_strName))
    {
        Dispatcher().EvDomainNameReceivedA(m_strName);
    }
}

void CAutoConfigReporter::OnOptionsReceived(const CString& rstrTftpServer, const CString& rstrBootFile) const
{
    CMap<uint32_t, CString> mapOptions;
    // Both options are stored even when empty, so that a former value does not outlive them; the
    // operator hears only of those that have one.
    mapOptions.Insert(uOPTION_TFTP_SERVER, rstrTftpServer);
    mapOptions.Insert(uOPTION_BOOT_FILE, rstrBootFile);
    for (const auto& [uOption, rstrValue] : mapOptions)
    {
        if (!rstrValue.IsEmpty())
        {
            m_rService.Notify(stPROVISIONING_RECEIVED, {rstrValue, m_strName});
        }
    }
    Dispatcher().SetOptionsReceived(m_strName, mapOptions);
    Dispatcher().EvOptionsReceivedA(m_strName);
}

void CAutoConfigReporter::OnVendorOptionsReceived(const CString& rstrText) const
{
    if (rstrText.IsEmpty() || rstrText.GetSize() > uMAX_VENDOR_TEXT)
    {
        Dispatcher().SetVendorOptionsReceived(m_strName, {});
        return;
    }
    const CMap<uint8_t, CBlob> mapOptions = ParseVendorOptions(HexStringToBytes(rstrText));
    // An empty text has been dealt with above, so an empty map can only mean that nothing usable
    // was parsed.
    if (mapOptions.IsEmpty())
    {
        m_rService.Notify(stBAD_VENDOR_OPTIONS_RECEIVED, {m_strName});
        return;
    }
    m_rService.Notify(stVENDOR_OPTIONS_RECEIVED, {mapOptions.GetSize(), m_strName});
    Dispatcher().SetVendorOptionsReceived(m_strName, mapOptions);
    Dispatcher().EvVendorOptionsReceivedA(m_strName);
}

void CAutoConfigReporter::OnClasslessStaticRoutesReceived(const CString& rstrText, CVector<CString>& rvecRouters) const
{
    const auto vecReceived = ExtractClasslessStaticRoutes(rstrText);
    CVector<CAutoConfigEventDispatcher::SClasslessStaticRoute> vecRoutes;
    Dispatcher().GetLastClasslessStaticRoutesReceived(m_strName, vecRoutes);
    // The former routes are read just for this: with none before and none now there is nothing to
    // replace. If there were some, an empty list must still be stored.
    if (vecReceived.empty() && vecRoutes.IsEmpty())
    {
        return;
    }
    vecRoutes.EraseAll(); // A renewed lease may have fewer, or none.
    for (const auto& rst : vecReceived)
    {
        const CString strDestination = rst.m_destination.GetAddress(false);
        const CString strRouter = rst.m_router.GetAddress(false);
        m_rService.Notify(stROUTE_RECEIVED, {strDestination, rst.m_uPrefixLength, strRouter, m_strName});
        if (rst.m_router.IsValidAddress() && rst.m_uPrefixLength == 0)
        {
            // Prefix length 0 alone makes a default route, whatever the destination. Each one goes
            // to the very front: gateways A and then B before a router C give B, A, C.
            rvecRouters.Insert(0, 1, &strRouter);
        }
        else if (rst.m_router.IsValidAddress() && rst.m_destination.IsValidAddress())
        {
            vecRoutes.Append(rst);
        }
        else
        {
            m_rService.Notify(stBAD_ROUTE_RECEIVED, {strDestination, rst.m_uPrefixLength, strRouter, m_strName});
        }
    }
    if (Dispatcher().SetReceivedClasslessStaticRoutesList(vecRoutes, m_strName))
    {
        Dispatcher().EvClasslessStaticRoutesReceivedA(m_strName);
    }
}

void CAutoConfigReporter::ClearAutoConfigData() const
{
    // The data goes first, so that listeners find nothing when the events below make them ask
    // again.
    Dispatcher().ClearNetworkData(m_strName);
    Dispatcher().EvDefaultRoutersReceivedA(m_strName);
    Dispatcher().EvDnsServersReceivedA(m_strName);
    Dispatcher().EvNtpServersReceivedA(m_strName);
    Dispatcher().EvDomainNameReceivedA(m_strName);
    Dispatcher().EvClasslessStaticRoutesReceivedA(m_strName);
    m_rService.GetProvision().SetDefaultRouterStatus(m_strName, {});
}

} // namespace JxTech
