#pragma once

#include "Cap/CMap.h"
#include "Cap/CSingleton.h"
#include "Cap/CVList.h"
#include "Kernel/CThread.h"
#include "NetLink/CKernelNetLink.h"
#include "NetLink/INetLinkEventMgr.h"

#include <set>

namespace JxTech
{

// The process's one door to the kernel's network: addresses, links, routes, queueing disciplines and IPv6 switches.
//
// Callers give each address that they configure a name, the network. The manager keeps the names and tells one
// receiver what becomes of the addresses. The kernel alone says which addresses exist. Each IPv6 link-local address is
// a network by itself, named after its link: "lan0-LL".
//
// Any thread may call any operation; those that ask the kernel wait for its answer. They answer true for success, and
// empty what they hand out first. Families are the kernel's numbers, AF_INET and AF_INET6, and 0 for both.
class CNetLinkManager : public CSingleton<CNetLinkManager>
{
public:
    static constexpr char szLINK_LOCAL_SUFFIX[] = "-LL";

    // One address under its name.
    struct SNetwork
    {
        CString strName;
        uint32_t uIfIndex = 0;
        CSocketAddr ipAddress;
        uint8_t uPrefixLength = 0;
        uint64_t uCreationTime = 0; // Up-time in ms when it was recorded; 0 when the kernel was asked.
    };

    enum ELinkType : uint32_t
    {
        eLINK_TYPE_OTHER = 0,
        eLINK_TYPE_ETHERNET = 1, // Bridges and VLANs too.
        eLINK_TYPE_PPP = 2,
        eLINK_TYPE_LOOPBACK = 3
    };

    struct SLink
    {
        CString strName;
        int nIfIndex = -1;
        ELinkType eType = eLINK_TYPE_OTHER;
        bool bUp = false; // Switched on; a cable need not be there.
    };

    struct SLinkStats
    {
        uint32_t uTxBytes = 0;
        uint32_t uTxPackets = 0;
        uint32_t uRxBytes = 0;
        uint32_t uRxPackets = 0;
        uint32_t uRxErrors = 0;
    };

    enum ERouteTable : uint32_t
    {
        eROUTE_TABLE_ALL = 0,
        eROUTE_TABLE_MAIN = 254
    };

    // The system makes routes with these two; others read from the kernel keep their numbers.
    enum ERouteProtocol : uint32_t
    {
        eROUTE_PROTOCOL_STATIC = 4,
        eROUTE_PROTOCOL_DHCP = 16
    };

    struct SRoute
    {
        CSocketAddr destination; // The any address for a default route.
        CSocketAddr gateway;     // The any address when there is none.
        ERouteProtocol eProtocol = eROUTE_PROTOCOL_STATIC;
        uint32_t uFamily = 0;
        ERouteTable eTable = eROUTE_TABLE_ALL;
        uint32_t uType = 0; // RTN_UNICAST, RTN_LOCAL ...
        uint32_t uDestPrefixLength = 0;
        uint32_t uSrcPrefixLength = 0;
        int nOutIfIndex = -1; // -1: none.
        CString strLinkName;
    };

    // A link's queueing discipline.
    struct STrafficClass
    {
        CString strKind;
        uint32_t uIfIndex = 0;
        uint32_t uOption = 0; // The rate given to SetTrafficClass.
    };

    // The one receiver of all events; null: nobody. Once this returns, the former one is not called any more.
    void SetNetLinkEventMgr(INetLinkEventMgr* pMgr);

    // Networks
    //
    // Adds the address to the interface under a name that must be free. An address that stands there without a name is
    // taken over. Lifetimes in seconds, for IPv6 only; null is for ever.
    bool AddNetwork(unsigned uIfIndex, const CSocketAddr& rAddress, uint8_t uPrefixLength, const CString& rstrName,
                    const uint32_t* puValidLifetime = nullptr, const uint32_t* puPreferredLifetime = nullptr);
    // Forgets the network and tells the receiver, whether or not the kernel still had the address.
    bool RemoveNetwork(unsigned uIfIndex, const CSocketAddr& rAddress, uint8_t uPrefixLength, const CString& rstrName);
    bool RemoveNetwork(const CString& rstrName);
    bool UpdateNetworkLifeTime(unsigned uIfIndex, const CSocketAddr& rAddress, uint8_t uPrefixLength,
                               const uint32_t* puValidLifetime, const uint32_t* puPreferredLifetime);

    // Names for addresses that others configure (DHCP, PPP). The kernel is not asked.
    void AddNetworkInfo(const CString& rstrName, const CSocketAddr& rAddress, uint8_t uPrefixLength, unsigned uIfIndex);
    void SetNetworkAddress(const CSocketAddr& rAddress, const CString& rstrName); // Keeps interface and prefix length.
    void RemoveNetworkInfo(const CString& rstrName);

    // Those that the operator has configured. Settings may name one before it is up.
    void SetNetworkConfigured(const CString& rstrName, bool bConfigured);
    bool IsKnownNetwork(const CString& rstrName) const; // It is configured, or exists.

    // From the names alone.
    bool IsExistingNetwork(const CString& rstrName) const;
    bool GetNetworkIfIndex(const CString& rstrName, unsigned& ruIfIndex) const;
    bool GetNetworkIpAddr(const CString& rstrName, CSocketAddr& rAddress, uint8_t* puPrefixLength = nullptr) const;
    bool GetNetworkUptime(const CString& rstrName, uint64_t& ruUptimeMs) const;

    // From the kernel. The interface of an address, whose port and scope count too; a prefix length, when given, must
    // match.
    bool GetNetworkIfIndex(const CSocketAddr& rAddress, unsigned& ruIfIndex,
                           const uint8_t* puPrefixLength = nullptr) const;
    // The first address of an interface, IPv4 before IPv6.
    bool GetNetworkIpAddr(unsigned uIfIndex, CSocketAddr& rAddress, uint8_t* puPrefixLength = nullptr) const;
    // All of them; a prefix length stands at the place of its address.
    bool GetLinkAddresses(int nIfIndex, CVList<CSocketAddr>& rlstAddresses,
                          CVList<uint8_t>* plstPrefixLengths = nullptr) const;

    // The named networks in the order of their names, or all addresses of the kernel with the names that they have.
    void GetNetworks(CVList<SNetwork>& rlstNetworks, bool bFromBookkeeping, uint8_t uFamily,
                     bool bIncludeLoopback) const;

    // Whether an address of the unit lies in the given subnet, or the other way round: which one, and its network's
    // name.
    bool IsNetworkInConflict(const CSocketAddr& rAddress, uint8_t uPrefixLength, CString& rstrNetwork,
                             CSocketAddr& rConflictingAddress, uint8_t* puConflictingPrefixLength = nullptr) const;
    // Whether there is a way to the address, without a gateway unless that is accepted; from which address and network.
    bool IsIpReachable(const CSocketAddr& rAddress, CString& rstrNetwork, CSocketAddr& rSourceAddress,
                       bool bAcceptGateway) const;
    void PrintNetworksInfo(bool bFromBookkeeping) const;

    // Links
    //
    void GetLinks(CVList<SLink>& rlstLinks, bool bIncludeLoopback) const;
    bool GetLinkIfIndex(const CString& rstrName, int& rnIfIndex) const; // -1 when there is none.
    // The first name that the link was seen under.
    bool GetLinkName(int nIfIndex, CString& rstrName) const;
    bool IsLinkUp(int nIfIndex) const;
    bool GetLinkType(int nIfIndex, ELinkType& reType) const;
    bool GetLinkStats(int nIfIndex, SLinkStats& rstStats) const;
    void PrintLinksInfo() const;
    static const char* GetLinkTypeString(ELinkType eType);
    static ELinkType ConvertLinkType(uint16_t uHardwareType); // ARPHRD_...

    // Routes, changed in the main table only
    //
    // An invalid destination (the any address) or gateway is left out, and so is interface -1.
    bool AddStaticRoute(uint8_t uFamily, const CSocketAddr& rDestination, uint8_t uPrefixLength,
                        const CSocketAddr& rGateway, ERouteProtocol eProtocol, int nIfIndex) const;
    // Without gateway and protocol it is the first route to that destination, whoever has added it.
    bool DelStaticRoute(uint8_t uFamily, int nIfIndex, const CSocketAddr& rDestination, uint8_t uPrefixLength,
                        const CSocketAddr* pGateway = nullptr, ERouteProtocol eProtocol = {}) const;
    // An IPv4 router outside all subnets is reached over the link of the network, when one is named.
    bool SetDefaultRouter(uint8_t uFamily, const CSocketAddr& rRouter, const CString* pstrNetwork = nullptr) const;
    bool GetDefaultRouter(uint8_t uFamily, CSocketAddr& rRouter, ERouteTable eTable) const;
    bool RemoveDefaultRouter(uint8_t uFamily) const;
    void GetRoutes(uint8_t uFamily, CVList<SRoute>& rlstRoutes, bool bIncludeLoopback, ERouteTable eTable) const;
    void PrintRoutes(uint8_t uFamily) const;

    // Traffic classes: the root queueing discipline of a link, with its rate
    //
    bool SetTrafficClass(int nIfIndex, const CString& rstrKind, uint32_t uRate) const;
    bool RemoveTrafficClass(int nIfIndex) const;
    bool GetTrafficClass(int nIfIndex, STrafficClass& rstTrafficClass) const;
    void GetTrafficClasses(CVList<STrafficClass>& rlstTrafficClasses) const;

    // IPv6 of a device
    //
    // What the kernel does by itself with the advertisements of routers.
    bool SetIPv6AutoConfig(const CString& rstrDevice, bool bAutoConf, bool bAcceptDefaultRouter,
                           bool bAcceptPrefixInfo) const;
    bool GetIPv6AutoConfig(const CString& rstrDevice, bool& rbAutoConf, bool& rbAcceptDefaultRouter,
                           bool& rbAcceptPrefixInfo) const;
    // Off also takes the device's IPv6 addresses away.
    bool SetIPv6DeviceEnable(const CString& rstrDevice, bool bEnable) const;
    bool IsIPv6DeviceEnabled(const CString& rstrDevice, bool& rbEnabled) const;
    // One switch of "/proc/sys/net/ipv6/conf".
    bool SetIPv6ConfValue(const CString& rstrDevice, const CString& rstrSwitch, bool bOn) const;
    bool GetIPv6ConfValue(const CString& rstrDevice, const CString& rstrSwitch, bool& rbOn) const;
    // Asks the routers of a link to advertise themselves now.
    void SendRouterSolicitation(int nIfIndex) const;

private:
    friend CSingleton<CNetLinkManager>;

    CNetLinkManager();

    void ListenNetlinkEvents(); // The body of the thread, for as long as the process runs.
    void CatchUp();             // With what the kernel has told in vain.
    void HandleNetlinkMessage(const nlmsghdr& rMessage);
    void HandleAddress(const nlmsghdr& rMessage);
    // bPerhapsKnown: it is no news if the receiver has heard of the address.
    void OnAddress(SNetwork stNetwork, bool bAdded, bool bFailed, bool bPerhapsKnown);

    bool FindNetwork(const CString& rstrName, SNetwork& rstNetwork) const;
    CString GetNetworkName(const CSocketAddr& rAddress) const; // Empty when the address has none.
    // For these the caller holds m_mutex.
    void Record(const SNetwork& rstNetwork);
    void Forget(const CString& rstrName, const CSocketAddr& rAddress);

    CMutex m_mutex; // Guards the maps and the receiver; never held while the kernel is asked.
    CMap<CString, SNetwork> m_mapNetworks;
    CMap<CSocketAddr, CString> m_mapNetworkNames; // By address. The networks of link-local addresses are not in it.
    CMap<CSocketAddr, bool> m_mapReported;        // The addresses that the receiver knows of; true: in conflict.
    CMap<int, CString> m_mapLinkNames;
    std::set<CString> m_setConfigured;
    INetLinkEventMgr* m_pNetLinkEventMgr = nullptr;

    const int m_nNetlinkSocket;
    const int m_nAdvertisementSocket;
    CThread m_thread;
};

} // namespace JxTech
