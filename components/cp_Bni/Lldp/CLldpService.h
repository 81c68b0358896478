#pragma once

#include "Events/IIfTableEvents.h"
#include "Lldp/CLldpSocket.h"
#include "Lldp/ILldpProvision.h"
#include "Lldp/LldpMachines.h"
#include "Services/CVornService.h"

#include <memory>

namespace JxTech
{

// "Lldp": tells the switch about the unit on one network interface and, where the operator allows it, takes VLAN and
// markings of the voice from the switch. Its agent is
//
//     absent     the interface is not there
//     attached   it sends and receives
//     detached   it has moved the interface to a VLAN, and waits for it to come up there
class CLldpService final : public CVornService, private IIfTableEvents
{
public:
    static constexpr char szTEXT_KEY[] = "Lldp";
    static constexpr uint16_t uNUM_KEY = 4100;

    JxResult Initialize(CVornComponent* pComponent);

    const ILldpProvision* GetProvision() const { return m_pProvision.get(); } // Null while it is stopped.

private:
    struct CLldpInterface
    {
        CLldpPortProvision m_local; // The index is -1 while it is detached.
        CLldpSocket m_socket{m_local};
        CLldpRxState m_rx{m_local};
        CLldpTxState m_tx{m_local};
        bool m_bOverrideNetworkPolicy = false; // Its policies are the switch's to give.

        // What it has overridden.
        bool m_bClassesOverridden = false;
        CString m_strOverriddenLink; // Empty: none.
        uint16_t m_uOverridingVlan = 0;

        bool HasOverriddenLink() const { return !m_strOverriddenLink.IsEmpty(); }
        CString GetVlanLink() const { return m_strOverriddenLink + '.' + std::to_string(m_uOverridingVlan).c_str(); }
        bool IsAttached() const { return m_socket.GetHandle() >= 0; }
        ELldpPortAdminStatus GetAdminState() const { return IsAttached() ? eLLDP_ENABLED_RX_TX : eLLDP_DISABLED; }
    };

    ~CLldpService() override = default;

    void OnServiceStarting() override;
    bool StartServiceS() override;
    void OnServiceStopped() override;
    void EvSocketServiceMgrAwaken(int nSocket, unsigned uEvents, void* pOpaque) override;
    void EvTimerServiceMgrAwaken(bool bStopped, unsigned uTimer, void* pOpaque) override;

    void EvLinkDownA(uint32_t uLink, const CString& rstrLink) override;
    void EvNetworkAddedA(uint32_t uLink, const CSocketAddr& rAddress, const CString& rstrNetwork) override;
    void EvNetworkRemovedA(uint32_t uLink, const CSocketAddr& rAddress, const CString& rstrNetwork) override;

    bool InitializeLldp();
    bool ReinitializeInterface();
    bool AttachInterface(); // A failure ends the agent.
    void DetachInterface();
    void CloseSocket();
    void RemoveInterface();

    void MibUpdateObjects(const CLldpMsap& rRemote);
    void SetMedNetPolicyConfig(const CLldpPort& rRemotePort);
    void OverrideVlan(uint16_t uVoiceVlan, uint16_t uSignalingVlan); // 0: none.
    void CancelOverrides();

    std::unique_ptr<ILldpProvision> m_pProvision;
    std::unique_ptr<CLldpInterface> m_pInterface;
};

} // namespace JxTech
