#pragma once

#include "Cap/CVector.h"
#include "Csb/CVornRegistry.h"

namespace JxTech
{

// The unit's Ethernet ports, and the network links behind them. QueryCtrl<IEthDevicesCtrl>("Dcm").
class IEthDevicesCtrl : public IVornCtrl
{
public:
    static constexpr char szINTERFACE[] = "IEthDevicesCtrl";

    struct SPortInfo
    {
        CString m_strName;       // As people know it: "ETH1".
        CString m_strDevice;     // Its driver file.
        CString m_strLinkDevice; // That of the link that carries it; bridged ports share one.
        uint8_t m_uPortIndex;    // Of the board that has it; 0 is the main board.
    };

    // A driver file tells the link's interface under "interface".
    struct SLinkInfo
    {
        CString m_strName; // Always empty.
        CString m_strDevice;
        uint8_t m_uPortIndex;
    };

    virtual void GetPortsInfoS(CVector<SPortInfo>& rvecPorts) = 0;
    virtual void GetNumberOfPortsS(uint32_t& ruCount) = 0;
    virtual void GetLinksInfoS(CVector<SLinkInfo>& rvecLinks) = 0;
    virtual void GetNumberOfLinksS(uint32_t& ruCount) = 0;
};

class CEthDevicesCtrlSerializer final : public CVornCtrlSerializer<IEthDevicesCtrl>
{
public:
    void GetPortsInfoS(CVector<SPortInfo>& rvecPorts) override { CallS(&IEthDevicesCtrl::GetPortsInfoS, rvecPorts); }
    void GetNumberOfPortsS(uint32_t& ruCount) override { CallS(&IEthDevicesCtrl::GetNumberOfPortsS, ruCount); }
    void GetLinksInfoS(CVector<SLinkInfo>& rvecLinks) override { CallS(&IEthDevicesCtrl::GetLinksInfoS, rvecLinks); }
    void GetNumberOfLinksS(uint32_t& ruCount) override { CallS(&IEthDevicesCtrl::GetNumberOfLinksS, ruCount); }
};

} // namespace JxTech
