#pragma once

#include "Config/CVornProvisionSupplier.h"
#include "GeneratedDefs/Dcm.h"

namespace JxTech
{

// The objects of the service "Dcm", for the core of the same name: what the unit consists of, which stays the same as
// long as the process runs.
class CDcmProvisionSupplier final : public CVornProvisionSupplier
{
    void InitializeObjects() override;
    void ExportTable(SUnalignedUInt16, CVector<CVornConfigCommandId>&) override {} // Nobody can change it.

    CMixOwnerScalar_Dcm_UnitInfoProductName m_productName;
    CMixOwnerScalar_Dcm_UnitInfoSerialNumber m_serialNumber;
    CMixOwnerScalar_Dcm_UnitInfoHardwareRevision m_hardwareRevision;
    CMixOwnerScalar_Dcm_UnitInfoMacAddress m_macAddress;
    CMixOwnerTable_Dcm_HardwareExtInfo m_hardwareExtInfo;
};

} // namespace JxTech
