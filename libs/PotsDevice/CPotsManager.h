#pragma once

#include "DcmCore/CVornDeviceManager.h"
#include "PotsDevice/IPotsDevicesCtrl.h"

namespace JxTech
{

// Knows the analog ports of all boards.
class CPotsManager final : public CVornDeviceManager<CPotsManager, CPotsDevicesCtrlSerializer>
{
public:
    void OnComponentAdded(const CVornHwComponent::SInstance& rstBoard);
    void OnComponentRemoved(const CVornHwComponent::SInstance& rstBoard);

private:
    void GetDevicesInfoS(CVector<SInfo>& rvecPorts) override { rvecPorts = m_vecInfo; }
    void GetNumberOfDevicesS(uint32_t& ruCount) override { ruCount = m_vecInfo.GetSize(); }

    CVector<SInfo> m_vecInfo;
};

} // namespace JxTech
