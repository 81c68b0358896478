#include "PotsDevice/CPotsManager.h"

#include "DcmCore/BoardDevices.h"

namespace JxTech
{

void CPotsManager::OnComponentAdded(const CVornHwComponent::SInstance& rstBoard)
{
    CDriverParser board(rstBoard.m_strDeviceFile);
    for (const SBoardDevice& rstPort : ReadBoardDevices(board, "fxx"))
    {
        m_vecInfo.Append(
            {GetPortDisplayName(GetCore(), rstBoard, rstPort.m_strName), rstPort.m_strDevice, rstBoard.m_uPortIndex});
    }
}

void CPotsManager::OnComponentRemoved(const CVornHwComponent::SInstance& rstBoard)
{
    EraseDevicesOf(rstBoard, m_vecInfo);
}

} // namespace JxTech
