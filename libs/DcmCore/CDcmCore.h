#pragma once

#include "Csb/CVornThread.h"
#include "DcmCore/IDcmCtrl.h"

namespace JxTech
{

// The device-control core: the unit's identity, its boards and the managers of their devices, on the thread "DcmCore".
class CDcmCore : public CVornThread, private IDcmCtrl
{
public:
    // Before StartS. The core releases the component when it stops.
    JxResult AttachHwComponent(CVornHwComponent* pComponent);

    // Both return when it is done.
    JxResult StartS();
    JxResult StopS();

    // For the hardware components and device managers, on the core's thread.
    IMainboardDatabase* GetMainboardHwDb() const { return m_pMainboardHwDb; } // Null before the start.
    IHardwareDatabase* GetHwDb(uint32_t uHwType) const; // Null for a kind of board that nobody knows.
    IVornDeviceManager* FindDeviceMgr(void (*pfnDelete)(IVornDeviceManager*)) const;

    // The reset button was held at boot: set while the core starts.
    void RequestFactorySettings() { m_bFactorySettingsRequested = true; }
    bool IsFactorySettingsRequested() const { return m_bFactorySettingsRequested; }

private:
    struct SDeviceMgrInfo
    {
        void (*m_pfnDelete)(IVornDeviceManager*);
        IVornDeviceManager* m_pDeviceMgr;
    };

    void Start();
    void Stop();
    void SelectMainboard();
    void CreateDeviceMgrs();
    void DetectBoards(const CVector<CString>& rvecPorts);
    CVornHwComponent* FindComponent(uint32_t uHwType) const; // Null when this program knows no such board.

    void GetMacAddress(CString& rstrMac) override;
    void GetSerialNumber(CString& rstrSerialNumber) override;
    void GetMainboardRevision(CString& rstrRevision) override;
    void GetInstances(CVector<CVornHwComponent::SInstance>& rvecInstances) override;
    void GetMainboardInstance(CVornHwComponent::SInstance& rstInstance) override;
    void GetHwComponents(CVector<CVornHwComponent*>& rvecComponents) override;
    void GetNbFileSystems(uint32_t& ruCount) override;
    void GetMaxStorageAllowedKb(uint32_t& ruKilobytes) override;

    CVornPublishedCtrl<CDcmCtrlSerializer> m_ctrl;
    CVector<SDeviceMgrInfo> m_vecDeviceMgrs; // In the order of their making.
    CVector<CVornHwComponent*> m_vecComponents;
    CVornHwComponent::SInstance m_stMainboard;
    CVector<CVornHwComponent::SInstance> m_vecInstances;
    CString m_strMac;
    CString m_strSerialNumber;
    IMainboardDatabase* m_pMainboardHwDb = nullptr;
    bool m_bFactorySettingsRequested = false;
    bool m_bRunning = false;
};

} // namespace JxTech
