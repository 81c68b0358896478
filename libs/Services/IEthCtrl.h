#pragma once

#include "Cap/CVector.h"
#include "Csb/CVornRegistry.h"

namespace JxTech
{

// The unit's Ethernet links. QueryCtrl<IEthCtrl>("Eth").
class IEthCtrl : public IVornCtrl
{
public:
    static constexpr char szINTERFACE[] = "IEthCtrl";

    enum ESpeed : uint32_t
    {
        eSPEED_UNKNOWN = 0,
        eSPEED_NO_LINK = 1,
        eSPEED_AUTO = 2, // As a setting only.
        eSPEED_10_HALF = 3,
        eSPEED_10_FULL = 4,
        eSPEED_100_HALF = 5,
        eSPEED_100_FULL = 6,
        eSPEED_1000_HALF = 7,
        eSPEED_1000_FULL = 8
    };

    // What GetLinkInterfacesS tells beside names and indexes.
    enum EWanted : uint8_t
    {
        eWITH_LOOPBACK = 1, // Behind the physical links.
        eWITH_TYPE = 2,
        eWITH_STATISTICS = 4,
        eWITH_UP = 8,
        eWITH_PORT = 16 // The two speeds and the VLAN.
    };

    struct SEthLinkInterfaceInfo
    {
        CString m_strName;
        uint32_t m_uLinkType = 0; // A CNetLinkManager::ELinkType.
        int32_t m_nIfIndex = -1;
        uint32_t m_uTxBytes = 0;
        uint32_t m_uTxPackets = 0;
        uint32_t m_uRxBytes = 0;
        uint32_t m_uRxPackets = 0;
        uint32_t m_uRxErrors = 0;
        bool m_bUp = false;                         // Switched on; a cable need not be there.
        ESpeed m_eConfiguredSpeed = eSPEED_UNKNOWN; // Both of the link's first port.
        ESpeed m_ePortState = eSPEED_UNKNOWN;
        int32_t m_nVlanId = -1; // Of the first VLAN on the link.
    };

    // The physical links, never the VLAN links.
    virtual void GetLinkInterfacesS(CVector<SEthLinkInterfaceInfo>& rvecLinks, uint8_t uWanted) = 0;
    virtual bool IsLinkUpS(const CString& rstrLink) = 0; // Whether it has a carrier.

    // Moves a network interface onto a VLAN of the link, which is made for it unless it is there; and back.
    virtual void SetVlanOverrideA(const CString& rstrInterface, const CString& rstrLink, uint16_t uVlanId) = 0;
    virtual void ClearVlanOverrideA(const CString& rstrInterface, const CString& rstrLink, uint16_t uVlanId) = 0;
};

class CEthCtrlSerializer final : public CVornCtrlSerializer<IEthCtrl>
{
public:
    void GetLinkInterfacesS(CVector<SEthLinkInterfaceInfo>& rvecLinks, uint8_t uWanted) override
    {
        CallS(&IEthCtrl::GetLinkInterfacesS, rvecLinks, uWanted);
    }
    bool IsLinkUpS(const CString& rstrLink) override { return CallS(&IEthCtrl::IsLinkUpS, rstrLink); }
    void SetVlanOverrideA(const CString& rstrInterface, const CString& rstrLink, uint16_t uVlanId) override
    {
        CallA(&IEthCtrl::SetVlanOverrideA, rstrInterface, rstrLink, uVlanId);
    }
    void ClearVlanOverrideA(const CString& rstrInterface, const CString& rstrLink, uint16_t uVlanId) override
    {
        CallA(&IEthCtrl::ClearVlanOverrideA, rstrInterface, rstrLink, uVlanId);
    }
};

} // namespace JxTech
