#include "EpAdm/CEpAdmProvisionSupplier.h"

#include "ApaSip/CHardwareInfo.h"
#include "EpAdm/CEpAdmService.h"

#include <bit>

namespace JxTech
{

namespace
{

using namespace MixObject;
using CEntity = CAdministrationEntity;
using CInitialState = CMixOwnerColumnar_EpAdm_Endpoint_InitialAdminStateConfig;

constexpr int32_t nNO_OP = 0;

// One of the three states, as a status object of the unit or of an endpoint shows it.
JxResult ReadState(SUnalignedUInt16 uObject, const CEntity::SStates& rstStates, CMixValue& rValue)
{
    // The symbols go in hundreds, in the order of the states' bits.
    const auto toSymbol = [](unsigned uState) { return 100 * (std::countr_zero(uState) + 1); };
    switch (uObject)
    {
    case EpAdmUnitAdminState:
    case EpAdmEndpointAdminState:
        rValue.SetInt32(toSymbol(rstStates.m_eAdministrative));
        return resS_OK;
    case EpAdmUnitOpState:
    case EpAdmEndpointOpState:
        rValue.SetInt32(rstStates.m_eOperational != CEntity::eOP_DISABLED);
        return resS_OK;
    case EpAdmUnitUsageState:
    case EpAdmEndpointUsageState:
        rValue.SetInt32(toSymbol(rstStates.m_eUsage));
        return resS_OK;
    default:
        return resFE_MIX_ROW_NOT_FOUND;
    }
}

bool IsAction(SUnalignedUInt16 uColumnar)
{
    return uColumnar == EpAdmEndpointUnlock || uColumnar == EpAdmEndpointLock || uColumnar == EpAdmEndpointForceLock;
}

} // namespace

CEpAdmProvisionSupplier::CEpAdmProvisionSupplier(CEpAdmService& rService) : m_rService(rService)
{
    Initialize(&rService);
}

void CEpAdmProvisionSupplier::InitializeObjects()
{
    Add(m_unitDisabledWhenNoGatewayReady);
    Add(m_automaticShutdown);
    Add(m_behavior);
    Add(m_unitAdminState, EpAdmUnitAdminState, this);
    Add(m_unitOpState, EpAdmUnitOpState, this);
    Add(m_unitUsageState, EpAdmUnitUsageState, this);

    CVector<CMixValue> vecRows;
    for (const CHardwareInfo::SLine& rstLine : CHardwareInfo::Instance()->GetLinesInfo())
    {
        CMixValue name;
        name.SetString(rstLine.m_strName);
        vecRows.Append(name);
        m_mapInitialAdminStates[rstLine.m_strName] = CInitialState::eUnlocked;
    }
    Add(m_endpoints, EpAdmEndpoint, this, vecRows);

    Add(m_unitUnlock);
    Add(m_unitLock);
    Add(m_unitForceLock);
}

bool CEpAdmProvisionSupplier::IsEndpointInitiallyLocked(const CString& rstrEndpoint) const
{
    const auto it = m_mapInitialAdminStates.find(rstrEndpoint);
    return it == m_mapInitialAdminStates.end() || it->second == CInitialState::eLocked;
}

JxResult CEpAdmProvisionSupplier::ValidateScalar(SUnalignedUInt16, const CMixValue& rOld, CMixValue& rNew,
                                                 CVornConfigRequestInfo& rReply, bool, bool bInitializing)
{
    rReply.m_bNeedRestart |= !bInitializing && !(rOld == rNew);
    return resS_OK;
}

JxResult CEpAdmProvisionSupplier::ExecuteCommand(SUnalignedUInt16 uCommand, const CMixValue&, CVornConfigRequestInfo&)
{
    if (uCommand == EpAdmUnitUnlock)
    {
        m_rService.UnitUnlock();
    }
    else
    {
        m_rService.UnitLock(uCommand == EpAdmUnitForceLock);
    }
    return resS_OK;
}

JxResult CEpAdmProvisionSupplier::GetScalarValue(SUnalignedUInt16 uScalar, CMixValue& rValue)
{
    return ReadState(uScalar, m_rService.GetUnitStates(), rValue);
}

JxResult CEpAdmProvisionSupplier::SetScalarValue(SUnalignedUInt16, const CMixValue&, bool bRegistering, bool,
                                                 CVornConfigRequestInfo*)
{
    return bRegistering ? resS_OK : resFE_MIX_WRITE_FORBIDDEN;
}

JxResult CEpAdmProvisionSupplier::GetColumnarValue(SUnalignedUInt16, const CMixValue& rRow, SUnalignedUInt16 uColumnar,
                                                   CMixValue& rValue)
{
    const CString strEndpoint(rRow.GetText());
    if (uColumnar == EpAdmEndpointInitialAdminStateConfig)
    {
        rValue.SetInt32(IsEndpointInitiallyLocked(strEndpoint) ? CInitialState::eLocked : CInitialState::eUnlocked);
        return resS_OK;
    }
    if (IsAction(uColumnar))
    {
        rValue.SetInt32(nNO_OP); // So that a saved configuration repeats no action.
        return resS_OK;
    }
    return ReadState(uColumnar, m_rService.GetEndpointStates(strEndpoint), rValue);
}

JxResult CEpAdmProvisionSupplier::SetColumnarValue(SUnalignedUInt16, const CMixValue& rRow, SUnalignedUInt16 uColumnar,
                                                   const CMixValue& rValue, bool bRegistering, bool,
                                                   CVornConfigRequestInfo*)
{
    const CString strEndpoint(rRow.GetText());
    if (uColumnar == EpAdmEndpointInitialAdminStateConfig)
    {
        m_mapInitialAdminStates[strEndpoint] = rValue.GetInt32();
        return resS_OK;
    }
    if (bRegistering || (IsAction(uColumnar) && rValue.GetInt32() == nNO_OP))
    {
        return resS_OK;
    }
    if (!IsAction(uColumnar))
    {
        return resFE_MIX_WRITE_FORBIDDEN;
    }
    const bool bFound = uColumnar == EpAdmEndpointUnlock
                            ? m_rService.EndpointUnlock(strEndpoint)
                            : m_rService.EndpointLock(strEndpoint, uColumnar == EpAdmEndpointForceLock);
    return bFound ? resS_OK : resFE_MIX_ROW_NOT_FOUND;
}

} // namespace JxTech
