#pragma once

#include "DcmCore/CVornDeviceManager.h"
#include "EthDevice/IEthDevicesCtrl.h"

namespace JxTech
{

// Knows the Ethernet ports of all boards and the network links behind them, and makes one link of several ports.
class CEthManager final : public CVornDeviceManager<CEthManager, CEthDevicesCtrlSerializer>
{
public:
    // With a bridge's name the board's links are joined in a new one, which stands in their place; null: they stay
    // apart.
    void OnComponentAdded(const CVornHwComponent::SInstance& rstBoard, const char* pszBridge);
    void OnComponentRemoved(const CVornHwComponent::SInstance& rstBoard); // Its bridge stays.

private:
    void GetPortsInfoS(CVector<SPortInfo>& rvecPorts) override { rvecPorts = m_vecPorts; }
    void GetNumberOfPortsS(uint32_t& ruCount) override { ruCount = m_vecPorts.GetSize(); }
    void GetLinksInfoS(CVector<SLinkInfo>& rvecLinks) override { rvecLinks = m_vecLinks; }
    void GetNumberOfLinksS(uint32_t& ruCount) override { ruCount = m_vecLinks.GetSize(); }

    CVector<SLinkInfo> m_vecLinks;
    CVector<SPortInfo> m_vecPorts;
};

} // namespace JxTech
