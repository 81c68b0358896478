#pragma once

#include "Config/CVornProvisionSupplier.h"
#include "GeneratedDefs/Dcm.h"
#include "GeneratedDefs/Pcm.h"

// The objects of the services "Pcm" and "Dcm", for the cores of the same names.
namespace JxTech
{

JxResult RestartUnit(); // In order, as operators do with the command and with the reset button.

class CPcmProvisionSupplier final : public CVornProvisionSupplier
{
    void InitializeObjects() override { Add(m_restart); }
    JxResult ExecuteCommand(SUnalignedUInt16 uCommand, const CMixValue& rArguments,
                            CVornConfigRequestInfo& rReply) override;

    CMixOwnerCommand_Pcm_Restart m_restart;
};

// Tells what the unit consists of, which stays the same as long as the process runs.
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
