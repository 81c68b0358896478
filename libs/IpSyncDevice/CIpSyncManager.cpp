#include "IpSyncDevice/CIpSyncManager.h"

#include "DcmCore/BoardDevices.h"
#include "DcmCore/RunTool.h"
#include "platform/Device.h"

#include <fcntl.h>
#include <unistd.h>

namespace JxTech
{

namespace
{

bool IsDriverLoaded()
{
    const int nFd = OpenDevice("/dev/ipsync", O_RDONLY);
    if (nFd >= 0)
    {
        close(nFd);
    }
    return nFd >= 0;
}

} // namespace

void CIpSyncManager::OnComponentAdded(const CVornHwComponent::SInstance& rstBoard)
{
    const bool bLoaded = IsDriverLoaded();
    if (!bLoaded)
    {
        RunTool("modprobe", {"ipsync"});
    }

    CVector<CString> vecstrDevice;
    CDriverParser(rstBoard.m_strDeviceFile).GetVectorValue("ipsync", "device", vecstrDevice, false);
    for (const CString& rstrDevice : vecstrDevice)
    {
        m_vecInfo.Append({rstrDevice, rstBoard.m_strLocation, rstBoard.m_uPortIndex, rstBoard.m_strDeviceFile});
    }

    if (!bLoaded)
    {
        RunTool("modprobe", {"-r", "ipsync"});
    }
}

void CIpSyncManager::OnComponentRemoved(const CVornHwComponent::SInstance& rstBoard)
{
    EraseDevicesOf(rstBoard, m_vecInfo);
}

void CIpSyncManager::GetMaxSlavesS(uint32_t& ruCount)
{
    IMainboardDatabase* const pMainboardHwDb = GetCore().GetMainboardHwDb();
    ruCount = JX_ASSERT(pMainboardHwDb != nullptr) ? pMainboardHwDb->GetMaxSyncSlaves() : 0;
}

} // namespace JxTech
