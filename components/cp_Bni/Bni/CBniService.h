#pragma once

#include "Bni/IBniProvision.h"
#include "Bni/LinkUsers.h"
#include "Events/IIfTableEvents.h"
#include "NetLink/INetLinkEventMgr.h"
#include "Services/CVornService.h"
#include "Services/IBniCtrl.h"
#include "Services/IDhcpClientCtrl.h"

#include <functional>

namespace JxTech
{

class CBniProvisionSupplier;
class CEthService;
struct SBniConnInfo;

// "Bni": turns the configured network interfaces into addresses on the unit's links, with one machine for each, and
// raises the network events of IIfTableEvents, by which everybody else finds them.
class CBniService final : public CVornService,
                          public INetLinkEventMgr,
                          private IIfTableEvents,
                          private IDhcpClientCtrl,
                          private IBniCtrl
{
public:
    static constexpr char szTEXT_KEY[] = "Bni";
    static constexpr uint16_t uNUM_KEY = 200;

    // The column of an interface's row that has changed.
    enum EConfigElement
    {
        eCONFIG_ELEMENT_LINK,
        eCONFIG_ELEMENT_CONNECTION_TYPE,
        eCONFIG_ELEMENT_STATIC_IP_ADDR,
        eCONFIG_ELEMENT_STATIC_DEFAULT_ROUTER,
        eCONFIG_ELEMENT_PRIORITY,
        eCONFIG_ELEMENT_ACTIVATION
    };

    struct SConflict
    {
        CString m_strNetwork;
        bool m_bOtherWins; // Its priority is not the lower one.
    };

    // The function tells whether LLDP may move an interface onto a VLAN; without one it never does.
    explicit CBniService(const CEthService& rEthService, std::function<bool()> isVlanOverrideEnabled = nullptr);

    // Takes every address out of the kernel but those of the loopback, the link-local ones and that of an NFS root.
    JxResult Initialize(CVornComponent* pComponent);

    bool IsStarted() const { return m_pProvision != nullptr; }
    void ExecutePartialResetWhenStarted() { m_bPartialResetPending = true; }

    // For the supplier.
    JxResult AddConn(const CString& rstrName);    // resFE_DUPLICATE when it is there.
    JxResult RemoveConn(const CString& rstrName); // resFE_FAIL when it is not.
    void OnConfigChanged(const CString& rstrName, EConfigElement eElement, bool bImmediate = false);
    void OnDhcpConfigChanged();
    void OnPppConfigChanged();
    void SetIcmpRedirect(bool bAcceptIpv6) const;
    void SetDhcpVendorClass(const CString& rstrVendorClass) { m_strDhcpVendorClass = rstrVendorClass; }
    const CEthService& GetEthService() const { return m_rEthService; }
    bool IsVlanOverrideEnabled() const { return m_isVlanOverrideEnabled && m_isVlanOverrideEnabled(); }

    // For the machines too.
    IBniProvision& GetProvision() const; // Only while it is started.
    CDynamicConnections& GetDynamicConnections() { return m_dynamicConnections; }
    CIpv6Links& GetIpv6Links() { return m_ipv6Links; }
    bool IsLinkUp(const CString& rstrLink) const;
    CDhcpClient::SSettings GetDhcpSettings(const SBniConnInfo& rConn, bool bIpv6) const;
    CPppDaemon::SSettings GetPppSettings(const SBniConnInfo& rConn) const;

    SBniConnInfo* FindOwner(const CString& rstrNetwork) const; // Null for a network of no interface.
    // The installed network of another interface that overlaps this one.
    std::optional<SConflict> IsIfAddressInConflict(const SPrefixedAddress& rstAddress,
                                                   const CString& rstrNetwork) const;
    // All of those give way, whatever their priority. Answers their names.
    std::vector<CString> ClearSubnet(const SPrefixedAddress& rstAddress, const CString& rstrNetwork) const;

    // Any thread may call these.
    void EvNetworkAdded(unsigned uIfIndex, const CSocketAddr& rAddress, const CString& rstrNetwork) override;
    void EvNetworkConflict(unsigned uIfIndex, const CSocketAddr& rAddress, const CString& rstrNetwork) override;
    void EvNetworkRemoved(unsigned uIfIndex, const CSocketAddr& rAddress, const CString& rstrNetwork) override;
    void EvRouterAdvertisementReceived(const SRouterAdvertisement& rstAdvertisement) override;

private:
    using FNetworkHandler = void (CBniService::*)(unsigned, const CSocketAddr&, const CString&);

    ~CBniService() override;

    void OnServiceStarting() override;
    void StartServiceA() override;
    void StopServiceA() override;
    void OnServiceStopped() override;
    void EvTimerServiceMgrAwaken(bool bStopped, unsigned uTimer, void* pOpaque) override;
    void EnableAllConns();
    void StopListening();
    void StopNextConn();
    SBniConnInfo* FindConnInfo(const CString& rstrName) const;
    void NotifyNetworkConflict(const CString& rstrNetwork) const; // It gives way.

    void PostNetworkEvent(const char* pszEvent, FNetworkHandler pfnHandler, unsigned uIfIndex,
                          const CSocketAddr& rAddress, const CString& rstrNetwork);
    void OnNetworkAdded(unsigned uIfIndex, const CSocketAddr& rAddress, const CString& rstrNetwork);
    void OnNetworkConflict(unsigned uIfIndex, const CSocketAddr& rAddress, const CString& rstrNetwork);
    void OnNetworkRemoved(unsigned uIfIndex, const CSocketAddr& rAddress, const CString& rstrNetwork);
    void PrivEvOnLink(int nIfIndex, auto pfnEvent, const auto&... arguments);

    void EvLinkAddedA(uint32_t uLink, const CString& rstrLink) override;
    void EvLinkRemovedA(uint32_t uLink, const CString& rstrLink) override;
    void EvLinkUpA(uint32_t uLink, const CString& rstrLink) override
    {
        OnLinkChanged(rstrLink, static_cast<int>(uLink));
    }
    void EvLinkDownA(uint32_t, const CString& rstrLink) override { OnLinkChanged(rstrLink, -1); }
    void OnLinkChanged(const CString& rstrLink, int nIfIndex);

    void RestartDhcpClientA(const CString& rstrInterface) override;
    void SetNetworkInterfaceLinkA(const CString& rstrInterface, const CString& rstrLink) override;
    void RestoreNetworkInterfaceLinkA(const CString& rstrInterface) override;

    const CEthService& m_rEthService;
    const std::function<bool()> m_isVlanOverrideEnabled;
    std::unique_ptr<CBniProvisionSupplier> m_pProvision; // Null while it is stopped.
    CVornPublishedCtrl<CDhcpClientCtrlSerializer> m_dhcpClientCtrl;
    CVornPublishedCtrl<CBniCtrlSerializer> m_bniCtrl;
    std::map<CString, std::unique_ptr<SBniConnInfo>> m_mapConns;
    CDynamicConnections m_dynamicConnections;
    CIpv6Links m_ipv6Links;
    CString m_strDhcpVendorClass; // Empty: the product's name.
    // By link: the second of the last router advertisement, and how many there have been in it. For the manager of the
    // netlink events alone, which reports one at a time.
    std::map<int, std::pair<uint64_t, unsigned>> m_mapAdvertisements;
    bool m_bStopping = false;
    bool m_bPartialResetPending = false;
};

} // namespace JxTech
