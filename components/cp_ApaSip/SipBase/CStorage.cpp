/*
 * Fills in a gateway's settings and collaborators, keeps its list of registration observers, and
 * decides whether a peer may deal with the unit. InitializeStep1 must come first, as the other
 * answers rest on the provisioning and configuration it stores. The two IsLetIn checks accept
 * known servers first and leave the rest to the local firewall.
 */
#include "SipBase/CStorage.h"

#include "NetLink/CLocalFirewall.h"
#include "SipBase/SipText.h"
#include "SipTransport/CSipPacket.h"
#include "SipTransport/CSipServers.h"

#include <algorithm>

namespace JxTech
{

void CStorage::InitializeStep1(const CCallInterfaceId& rId, ICallInterface* pCallInterface, CCallTable* pCallTable,
                               IMwiCtrl* pMwiCtrl, const SGatewayCollaborators& rstCollaborators)
{
    m_id = rId;
    m_strName = rId.GetName();
    m_pCallInterface = pCallInterface;
    m_pCallTable = pCallTable;
    m_pMwiCtrl = pMwiCtrl;
    m_stWith = rstCollaborators;
    AddRegistrationObserver(m_stWith.m_pRegObserver);

    // Needs the name and the collaborators stored above, since both the provider and its key come
    // from them.
    m_stConfig = GetGwProv().GetGatewayConfig(GetName());
    m_bLockDnsSrvRecordPerCall = Settings().m_bLockDnsSrvRecordPerCall;
}

void CStorage::AddRegistrationObserver(IRegistrationObserver* pObserver)
{
    // Null is passed over, so the owner may lend no observer, and nobody is told twice.
    if (pObserver != nullptr && std::ranges::count(m_vecpRegistrationObservers, pObserver) == 0)
    {
        m_vecpRegistrationObservers.push_back(pObserver);
    }
}

void CStorage::RemoveRegistrationObserver(IRegistrationObserver* pObserver)
{
    const size_t uRemoved = std::erase(m_vecpRegistrationObservers, pObserver);
    JX_ASSERT(uRemoved != 0);
}

bool CStorage::IsLetIn(const CSipPacket& rReceived) const
{
    // TCP and TLS both count as TCP for the firewall.
    return rReceived.IsFromServer() ||
           CLocalFirewall::Instance()->Admits(rReceived.GetTransport() == eUDP ? IPPROTO_UDP : IPPROTO_TCP,
                                              rReceived.GetPeerAddr(), m_stContact.m_address);
}

bool CStorage::IsLetIn(const CString& rstrHost) const
{
    const CHostPort named(rstrHost, 0);
    const auto isNamedBy = [&](const CFqdn& rServer) {
        return IsHostConfigured(rServer) && CHostPort(rServer.GetHost(), 0) == named;
    };
    if (isNamedBy(GetRegistrarHost()) || isNamedBy(GetHomeDomainProxyHost()) || isNamedBy(GetOutboundProxyHost()) ||
        isNamedBy({GetSipDomainName(), 0}))
    {
        return true;
    }
    // An IPv4 address in an unusual form may be another one to whom the request meets next.
    const CSocketAddr& rContact = m_stContact.m_address;
    // Stays the unspecified address unless the text is an address of the contact's family that
    // reads back unchanged. IPv6 is spared that comparison, having several spellings for one
    // address.
    CSocketAddr host = CSocketAddr::AnyAddress(rContact.GetAddressFamily());
    if (const auto address = ToSocketAddr(rstrHost);
        address && address->GetAddressFamily() == host.GetAddressFamily() &&
        (named.IsIpv6Reference() || address->GetAddress(false) == rstrHost))
    {
        host = *address;
    }
    host.SetPort(OrDefaultSipPort(0, IsTls()));
    return CSipServers::Instance()->ContainsHost(host) ||
           CLocalFirewall::Instance()->Admits(IsUdp() ? IPPROTO_UDP : IPPROTO_TCP, host, rContact);
}

CString CStorage::GetRegistrationQValue(ESipTransport eTransport) const
{
    switch (eTransport)
    {
    case eUDP:
        return m_stConfig.m_strUdpQValue;
    case eTCP:
        return m_stConfig.m_strTcpQValue;
    case eTLS:
        return m_stConfig.m_strTlsQValue;
    default:
        JX_ASSERT(false);
        return {};
    }
}

ISipGatewayProvision::SRegistrationUser CStorage::GetRegistrationUser(const CString& rstrId) const
{
    ISipGatewayProvision::SRegistrationUser stUser = GetGwProv().GetRegistrationUser(rstrId);
    // Works on the returned copy; the provisioned name stays as it is.
    EscapeDisplayString(stUser.m_strFriendlyName);
    return stUser;
}

} // namespace JxTech
