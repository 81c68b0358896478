#pragma once

#include "DcmCore/CVornHwComponent.h"

namespace JxTech
{

// The unit's identity and its boards. QueryCtrl<IDcmCtrl>("Dcm").
class IDcmCtrl : public IVornCtrl
{
public:
    static constexpr char szINTERFACE[] = "IDcmCtrl";

    virtual void GetMacAddress(CString& rstrMac) = 0; // 12 hexadecimal digits.
    virtual void GetSerialNumber(CString& rstrSerialNumber) = 0;
    virtual void GetMainboardRevision(CString& rstrRevision) = 0;
    virtual void GetInstances(CVector<CVornHwComponent::SInstance>& rvecInstances) = 0; // In the main board's ports.
    virtual void GetMainboardInstance(CVornHwComponent::SInstance& rstInstance) = 0;
    virtual void GetHwComponents(CVector<CVornHwComponent*>& rvecComponents) = 0;
    virtual void GetNbFileSystems(uint32_t& ruCount) = 0;
    virtual void GetMaxStorageAllowedKb(uint32_t& ruKilobytes) = 0;
};

class CDcmCtrlSerializer final : public CVornCtrlSerializer<IDcmCtrl>
{
public:
    void GetMacAddress(CString& rstrMac) override { CallS(&IDcmCtrl::GetMacAddress, rstrMac); }
    void GetSerialNumber(CString& rstrSerialNumber) override { CallS(&IDcmCtrl::GetSerialNumber, rstrSerialNumber); }
    void GetMainboardRevision(CString& rstrRevision) override { CallS(&IDcmCtrl::GetMainboardRevision, rstrRevision); }
    void GetInstances(CVector<CVornHwComponent::SInstance>& rvecInstances) override
    {
        CallS(&IDcmCtrl::GetInstances, rvecInstances);
    }
    void GetMainboardInstance(CVornHwComponent::SInstance& rstInstance) override
    {
        CallS(&IDcmCtrl::GetMainboardInstance, rstInstance);
    }
    void GetHwComponents(CVector<CVornHwComponent*>& rvecComponents) override
    {
        CallS(&IDcmCtrl::GetHwComponents, rvecComponents);
    }
    void GetNbFileSystems(uint32_t& ruCount) override { CallS(&IDcmCtrl::GetNbFileSystems, ruCount); }
    void GetMaxStorageAllowedKb(uint32_t& ruKilobytes) override
    {
        CallS(&IDcmCtrl::GetMaxStorageAllowedKb, ruKilobytes);
    }
};

} // namespace JxTech
