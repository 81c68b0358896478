/*
 * Checks and stores the settings of the clock synchronisation and answers status queries straight
 * from the engine. A change passes ValidateScalar, which may rewrite the value, and then
 * ApplyScalar. Changes to port and masters ask for a restart and do not touch the running engine.
 * The role takes a path of its own, as it is kept in memory by the service.
 */
#include "cp_IpSync/CIpSyncProvisionSupplier.h"

#include "ClkSync/CClkSyncEngine.h"
#include "Config/Validators.h"

namespace JxTech
{

using namespace MixObject;

namespace
{

// By the engine's mode.
constexpr int32_t ms_anUNIT_STATUS[] = {CMixOwnerScalar_IpSync_UnitStatus::eInactive,
                                        CMixOwnerScalar_IpSync_UnitStatus::eMaster,
                                        CMixOwnerScalar_IpSync_UnitStatus::eSlave};

// A unit cannot take its clock from itself.
bool IsMasterHost(const CString& rstrText)
{
    CString strHost;
    CString strPort;
    // Just the host part is compared, so "localhost" with a port behind it is refused as well.
    return ValidateServer(rstrText) && ExtractIpHostNamePort(rstrText, strHost, strPort, true) &&
           strHost != "127.0.0.1" && strHost != "localhost";
}

} // namespace

void CIpSyncProvisionSupplier::InitializeObjects()
{
    Add(m_port);
    Add(m_staticMasterHost);
    Add(m_redundantStaticMasterHost);
    Add(m_hiddenUnitType);
    // The three status values have no storage: the stubs send reads to GetScalarValue of this
    // object.
    Add(m_tdmBusPrecisionStatus, IpSyncTdmBusPrecisionStatus, this);
    Add(m_jitterStatus, IpSyncJitterStatus, this);
    Add(m_unitStatus, IpSyncUnitStatus, this);
    Add(m_resetSyncData);
}

JxResult CIpSyncProvisionSupplier::ValidateScalar(SUnalignedUInt16 uScalar, const CMixValue& rOld, CMixValue& rNew,
                                                  CVornConfigRequestInfo& rReply, bool bRegistering, bool bInitializing)
{
    if (uScalar == IpSyncHiddenUnitType)
    {
        // The supplier is made anew at each service start. Here the role set in an earlier run
        // replaces the registered value; while none was set, the default stays.
        if (bRegistering && m_ronUnitType)
        {
            rNew.SetInt32(*m_ronUnitType);
        }
        return resS_OK;
    }
    // Stored values are taken as they are, and loading them must not ask for a restart.
    if (bRegistering || bInitializing)
    {
        return resS_OK;
    }
    if (uScalar == IpSyncStaticMasterHost || uScalar == IpSyncRedundantStaticMasterHost)
    {
        CString strHost(rNew.GetText());
        strHost.TrimLeftSide(' ');
        strHost.TrimRightSide(' ');
        // An empty host is allowed and means that no master is configured.
        if (!strHost.IsEmpty() && !IsMasterHost(strHost))
        {
            return resFE_MIX_VALUE_OUT_OF_RANGE;
        }
        // Written back before the comparison below, so adding blanks around an unchanged host asks
        // for no restart.
        rNew.SetString(strHost);
    }
    // The flag is only ever raised here, so a need reported for another value of the same request
    // is kept.
    rReply.m_bNeedRestart |= !(rOld == rNew);
    return resS_OK;
}

void CIpSyncProvisionSupplier::ApplyScalar(SUnalignedUInt16 uScalar, const CMixValue&, const CMixValue& rNew,
                                           CVornConfigRequestInfo&, bool bRegistering, bool)
{
    // Registering is left out, or the default would be remembered as if an operator had chosen it.
    if (uScalar == IpSyncHiddenUnitType && !bRegistering)
    {
        m_ronUnitType = rNew.GetInt32();
    }
}

JxResult CIpSyncProvisionSupplier::ExecuteCommand(SUnalignedUInt16 uCommand, const CMixValue&, CVornConfigRequestInfo&)
{
    if (!JX_ASSERT(uCommand == IpSyncResetSyncData))
    {
        return resFE_MIX_NOT_SUPPORTED;
    }
    m_rEngine.ResetSyncData();
    return resS_OK;
}

JxResult CIpSyncProvisionSupplier::GetScalarValue(SUnalignedUInt16 uScalar, CMixValue& rValue)
{
    switch (uScalar)
    {
    case IpSyncUnitStatus:
        // The mode is the index into the table, so its entries must keep the order of the engine's
        // modes, and a new mode needs a new entry.
        rValue.SetInt32(ms_anUNIT_STATUS[m_rEngine.GetMode()]);
        return resS_OK;
    case IpSyncJitterStatus:
        rValue.SetUInt32(m_rEngine.GetJitter());
        return resS_OK;
    case IpSyncTdmBusPrecisionStatus:
        rValue.SetUInt32(m_rEngine.GetPrecision());
        return resS_OK;
    default:
        return resFE_MIX_ROW_NOT_FOUND;
    }
}

JxResult CIpSyncProvisionSupplier::SetScalarValue(SUnalignedUInt16, const CMixValue&, bool bRegistering,
                                                  bool bValidateOnly, CVornConfigRequestInfo*)
{
    // The status values are read-only: registering and validation pass, an actual write is
    // refused.
    return bRegistering || bValidateOnly ? resS_OK : resFE_MIX_WRITE_FORBIDDEN;
}

} // namespace JxTech
