#include "Network/LocalAddresses.h"

#include "Basic/FrameworkTraceNodes.h"
#include "Network/CUdpSocket.h"

#include <cstring>
#include <ifaddrs.h>
#include <memory>
#include <net/if.h>
#include <unistd.h>

namespace JxTech
{

namespace
{

constexpr uint16_t uANY_PORT = 9; // Nothing is sent.

// Addresses that no network has, so that they take the default route.
const CSocketAddr& GetRestOfTheWorld(CSocketAddr::EAddressFamily eFamily)
{
    static const CSocketAddr s_inet("240.0.0.1");
    static const CSocketAddr s_inet6("3fff::1");
    return eFamily == CSocketAddr::eINET6 ? s_inet6 : s_inet;
}

// A link-local address says little without its interface.
void AddScope(CSocketAddr& rAddress)
{
    CVector<SLocalIpAddress> vecAddresses;
    GetAllLocalIpAddresses(&vecAddresses);
    for (const SLocalIpAddress& rst : vecAddresses)
    {
        if (rst.m_address.IsEqualAddress(rAddress))
        {
            rAddress.SetScopeId(rst.m_address.GetScopeId());
            return;
        }
    }
}

} // namespace

CSocketAddr GetLocalIPAddr(const CSocketAddr& rDestination)
{
    const CSocketAddr::EAddressFamily eFamily = rDestination.GetAddressFamily();
    const CSocketAddr& rAny = CSocketAddr::AnyAddress(eFamily);
    CSocketAddr peer = rDestination.IsEqualAddress(rAny) ? GetRestOfTheWorld(eFamily) : rDestination;
    peer.SetPort(uANY_PORT);

    // The kernel chooses as it does for every packet: by its rules, routes and the addresses' scopes.
    CUdpSocket socket;
    CSocketAddr local;
    if (JxFailed(socket.Create(eFamily)) || JxFailed(socket.SetBroadcast(true)) ||
        connect(socket.GetHandle(), peer.GetSockAddr(), peer.GetSockAddrLength()) != 0)
    {
        return rAny;
    }
    socklen_t uSize = CSocketAddr::uSOCK_ADDR_CAPACITY;
    if (getsockname(socket.GetHandle(), local.GetSockAddr(), &uSize) != 0)
    {
        JxTrace2(nullptr, g_stFrameworkNetwork, "NetworkTools::GetLocalIPAddr-Cannot retrieve the socket name.");
        return rAny;
    }
    local.SetPort(0);
    if (local.IsEqualAddress(rDestination))
    {
        return CSocketAddr(eFamily == CSocketAddr::eINET6 ? CSocketAddr::eINET6_LOOPBACK : CSocketAddr::eINET_LOOPBACK);
    }
    if (local.GetScopeId() == 0 && local.IsEqualScope(CSocketAddr("fe80::")))
    {
        AddScope(local);
    }
    return local;
}

JxResult GetAllLocalIpAddresses(CVector<SLocalIpAddress>* pvecAllLocalIpAddresses)
{
    if (pvecAllLocalIpAddresses == nullptr || !pvecAllLocalIpAddresses->IsEmpty())
    {
        JxTrace2(nullptr, g_stFrameworkNetwork, "NetworkTools::GetAllLocalIpAddresses-%s",
                 pvecAllLocalIpAddresses == nullptr ? "Invalid parameter." : "pvecAllLocalIpAddresses is not empty.");
        return resFE_INVALID_ARGUMENT;
    }
    ifaddrs* pstAddresses = nullptr;
    if (getifaddrs(&pstAddresses) != 0)
    {
        JxTrace2(nullptr, g_stFrameworkNetwork,
                 "NetworkTools::GetAllLocalIpAddresses-Cannot open the interface information base.");
        return resFE_FAIL;
    }
    const std::unique_ptr<ifaddrs, decltype(&freeifaddrs)> pOwned(pstAddresses, &freeifaddrs);

    constexpr unsigned uWORKING = IFF_UP | IFF_RUNNING;
    for (const ifaddrs* pst = pstAddresses; pst != nullptr; pst = pst->ifa_next)
    {
        if (pst->ifa_addr == nullptr || (pst->ifa_flags & IFF_LOOPBACK) != 0)
        {
            continue;
        }
        CSocketAddr address;
        if (pst->ifa_addr->sa_family == AF_INET && (pst->ifa_flags & uWORKING) == uWORKING)
        {
            std::memcpy(address.GetSockAddr(), pst->ifa_addr, sizeof(sockaddr_in));
        }
        else if (pst->ifa_addr->sa_family == AF_INET6)
        {
            std::memcpy(address.GetSockAddr(), pst->ifa_addr, sizeof(sockaddr_in6));
        }
        if (address.IsValidAddress())
        {
            pvecAllLocalIpAddresses->Append({address, CString(pst->ifa_name)});
        }
    }
    return resS_OK;
}

bool GetLocalHostName(unsigned uSize, char* pszName)
{
    return gethostname(pszName, uSize) == 0;
}

} // namespace JxTech
