#include "cp_Scm/CDcmProvisionSupplier.h"

#include "DcmCore/IDcmCtrl.h"

namespace JxTech
{

void CDcmProvisionSupplier::InitializeObjects()
{
    Add(m_productName);
    Add(m_serialNumber);
    Add(m_hardwareRevision);
    Add(m_macAddress);
    Add(m_hardwareExtInfo);

    const auto spDcm = QueryCtrl<IDcmCtrl>("Dcm");
    if (spDcm == nullptr)
    {
        return;
    }
    CVornHwComponent::SInstance stMainboard;
    spDcm->GetMainboardInstance(stMainboard);
    m_productName.Set(stMainboard.m_strProductName, false);
    CString strText;
    spDcm->GetSerialNumber(strText);
    m_serialNumber.Set(strText, false);
    spDcm->GetMainboardRevision(strText);
    m_hardwareRevision.Set(strText, false);
    spDcm->GetMacAddress(strText);
    m_macAddress.Set(strText, false);

    CVector<CVornHwComponent::SInstance> vecExtensions;
    spDcm->GetInstances(vecExtensions);
    const CMutexLock lock(GetMutex());
    for (const CVornHwComponent::SInstance& rstExtension : vecExtensions)
    {
        CMixKey_Dcm_HardwareExtInfo key;
        key.Set_Index(uint32_t{rstExtension.m_uPortIndex});
        m_hardwareExtInfo.InternalInsertRow(MixObject::DcmHardwareExtInfo, &key, false, false, false, false, nullptr);
        if (CMixOwnerRow_Dcm_HardwareExtInfo* pRow = m_hardwareExtInfo.GetRow(&key))
        {
            pRow->m_ProductName.Set(rstExtension.m_strProductName, false);
            pRow->m_SerialNumber.Set(rstExtension.m_strSerialNumber, false);
            pRow->m_Location.Set(rstExtension.m_strLocation, false);
        }
    }
}

} // namespace JxTech
