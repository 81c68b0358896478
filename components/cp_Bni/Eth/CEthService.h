#pragma once

#include "Eth/C8021XClientMgr.h"
#include "Eth/CEthPort.h"
#include "Services/CVornService.h"

#include <vector>

namespace JxTech
{

// "Eth": the unit's ports, the links that carry them and the VLAN links on top of those. It follows the carriers and
// raises the link events of IIfTableEvents. The other services of its component call it directly.
class CEthService final : public CVornService, private IEthCtrl
{
public:
    static constexpr char szTEXT_KEY[] = "Eth";
    static constexpr uint16_t uNUM_KEY = 2400;

    JxResult Initialize(CVornComponent* pComponent);
    void ExecutePartialReset(); // Nothing happens while it is stopped.

    CVector<CString> GetPorts() const;
    ESpeed GetPortState(const CString& rstrPort) const;
    bool SetPortSpeed(const CString& rstrPort, ESpeed eSpeed) const;
    CString GetPortInterface(const CString& rstrPort) const; // Its link.

    CVector<CString> GetLinks(bool bWithVlans) const;
    // Whether a port of the link, or of the link under it, has a carrier just now. "lo" and "ppp0" always have.
    bool IsLinkUp(const CString& rstrLink) const;
    uint32_t GetLinkMtu(const CString& rstrLink) const;                            // As configured.
    int SetLinkMtu(const CString& rstrLink, uint32_t uMtu, bool bWithVlans) const; // The status of "ifconfig".

    // bReplace: a link of that name is a leftover of a killed process.
    JxResult AddVlan(const CString& rstrLink, uint32_t uVlanId, bool bReplace = false);
    JxResult RemoveVlan(const CString& rstrLink, uint32_t uVlanId);
    JxResult SetDefaultUserPriority(const CString& rstrLink, uint32_t uVlanId, uint32_t uPriority);

    C8021XClientMgr& Get8021XClientMgr() { return m_8021XClientMgr; }

private:
    friend C8021XClientMgr;

    struct SLinkInfo
    {
        CString m_strName;
        CString m_strDevice;
        int m_nIfIndex;
        bool m_bCarrier = false; // At the last poll.
    };

    struct SVlanInfo
    {
        CString m_strLinkName; // Of the link under it.
        uint32_t m_uVlanId;
        CString m_strVlanLinkName;
        int m_nIfIndex;
        bool m_bOverride = false; // It is there for an override alone.
    };

    ~CEthService() override = default;

    void OnServiceStarting() override;
    void StartServiceA() override;
    void StopServiceA() override;
    void OnServiceStopped() override;
    void EvTimerServiceMgrAwaken(bool bStopped, unsigned uTimer, void* pOpaque) override;

    void Discover();
    int AdoptLink(const CString& rstrLink); // Answers its index.
    const CEthPort* FindPort(const CString& rstrPort) const;
    bool HasCarrier(const SLinkInfo& rstLink) const;
    void PollPorts();
    void AnnounceLinkState(const CString& rstrLink, bool bUp, bool bNotify) const; // bNotify: to the SNMP agent too.
    SEthLinkInterfaceInfo Describe(const CString& rstrLink, int nIfIndex, uint8_t uWanted) const;

    SVlanInfo* FindVlan(const CString& rstrLink, uint32_t uVlanId);
    void AddVlanEntry(const CString& rstrLink, uint32_t uVlanId);
    void RemoveVlanEntry(SVlanInfo stVlan);
    void RemoveAllVlans();

    void GetLinkInterfacesS(CVector<SEthLinkInterfaceInfo>& rvecLinks, uint8_t uWanted) override;
    bool IsLinkUpS(const CString& rstrLink) override { return IsLinkUp(rstrLink); }
    void SetVlanOverrideA(const CString& rstrInterface, const CString& rstrLink, uint16_t uVlanId) override;
    void ClearVlanOverrideA(const CString& rstrInterface, const CString& rstrLink, uint16_t uVlanId) override;

    std::unique_ptr<IEthProvision> m_pProvision; // Null while it is stopped.
    CVornPublishedCtrl<CEthCtrlSerializer> m_ctrl;
    std::vector<CEthPort> m_vecPorts;
    std::vector<SLinkInfo> m_vecLinks;
    std::vector<SVlanInfo> m_vecVlans; // In the order of their making.
    C8021XClientMgr m_8021XClientMgr{*this};
};

} // namespace JxTech
