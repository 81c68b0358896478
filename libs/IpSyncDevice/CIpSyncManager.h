#pragma once

#include "DcmCore/CVornDeviceManager.h"
#include "IpSyncDevice/IIpSyncDevicesCtrl.h"

namespace JxTech
{

// Knows the clock synchronisation devices of all boards.
class CIpSyncManager final : public CVornDeviceManager<CIpSyncManager, CIpSyncDevicesCtrlSerializer>
{
public:
    // The boards list these devices only while the driver is loaded, so it is, for that moment.
    void OnComponentAdded(const CVornHwComponent::SInstance& rstBoard);
    void OnComponentRemoved(const CVornHwComponent::SInstance& rstBoard);

private:
    void GetDevicesInfoS(CVector<SInfo>& rvecDevices) override { rvecDevices = m_vecInfo; }
    void GetNumberOfDevicesS(uint32_t& ruCount) override { ruCount = m_vecInfo.GetSize(); }
    void GetMaxSlavesS(uint32_t& ruCount) override;

    CVector<SInfo> m_vecInfo;
};

} // namespace JxTech
