#pragma once

#include "Bni/Networks.h"

#include <map>
#include <optional>

// What the network interfaces on one link share.
namespace JxTech
{

// A link carries one interface that runs DHCP or PPP, and one that runs IPv6 auto-configuration. Others wait.
class CDynamicConnections
{
public:
    void DynamicConnectionStarted(const CString& rstrName, const CString& rstrLink, EConnType eType);
    // Answers the first of those that wait for the link, which waits no longer.
    std::optional<CString> DynamicConnectionStopped(const CString& rstrName);
    bool IsADynamicConnectionPresent(const CString& rstrLink, EConnType eType) const;

    void AddPendingDynamicConnection(const CString& rstrName, const CString& rstrLink, EConnType eType);
    void RemovePendingDynamicConnection(const CString& rstrName) { m_mapPending.erase(rstrName); }

private:
    using CPlace = std::pair<CString, bool>; // A link, and whether for IPv6.

    std::map<CString, CPlace> m_mapStarted; // By interface.
    std::map<CString, CPlace> m_mapPending;
};

// IPv6 is on for a link while somebody uses it there.
class CIpv6Links
{
public:
    void AddIpv6OnLink(int nIfIndex);
    void RemoveIpv6OnLink(int nIfIndex);
    void KeepIpv6(); // To be called now and then: a link that has changed its MTU may have lost it.
    bool IsIpv6ReadyOnLink(int nIfIndex) const; // The link has its link-local address.

private:
    std::map<int, int> m_mapIpv6LinkUsers;
};

} // namespace JxTech
