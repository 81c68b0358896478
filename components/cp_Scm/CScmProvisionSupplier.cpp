#include "cp_Scm/CScmProvisionSupplier.h"

#include "Config/CVornCatalogManager.h"
#include "Config/CVornConfigurable.h"
#include "Mix/MixResults.h"
#include "Mix/NamedRows.h"
#include "cp_Scm/CManagedService.h"

namespace JxTech
{

namespace
{

using CMachine = CServiceLifeCycleStateMachine;
using CInfo = CMixOwnerRow_Scm_ServicesInfo;

constexpr SVornMsgInfo ms_stNO_COMMAND_ON_SYSTEM_SERVICE{"NoCommandOnSystemService", 100, eSEV_ERROR};
constexpr SVornMsgInfo ms_stWAITS_FOR{"WaitsFor", 110, eSEV_INFO};

int32_t ToExecState(const CScmManager::CManagedService& rService)
{
    using CExecState = CMixOwnerColumnar_Scm_ServicesInfo_ExecState;
    switch (rService.GetCurrentState())
    {
    case CMachine::eSTATE_STARTING:
        return CExecState::eStarting;
    case CMachine::eSTATE_STARTED_IDLE:
        return CExecState::eStarted;
    case CMachine::eSTATE_STOP_PENDING:
    case CMachine::eSTATE_STOPPING:
        return CExecState::eStopping;
    case CMachine::eSTATE_NOT_RESPONDING:
        return CExecState::eNotResponding;
    default:
        return CExecState::eStopped;
    }
}

int32_t ToStartupType(IScmCtrl::EStartupType eType)
{
    using CStartupType = CMixOwnerColumnar_Scm_ServicesInfo_StartupType;
    return eType == IScmCtrl::eSTARTUP_MANUAL ? CStartupType::eManual : CStartupType::eAuto;
}

} // namespace

void CScmProvisionSupplier::InitializeObjects()
{
    Add(m_servicesInfo, MixObject::ScmServicesInfo, this);
    Add(m_serviceCommands, MixObject::ScmServiceCommands, this);
    Add(m_servicesConfig);
    Add(m_restartRequiredServices);
    Add(m_cancelRestartRequiredServices);
    m_rManager.SetServicesListener([this] { OnServices(); });
    OnServices();
}

void CScmProvisionSupplier::UninitializeObjects()
{
    m_rManager.SetServicesListener([] {});
}

void CScmProvisionSupplier::OnServices()
{
    const CMutexLock lock(GetMutex());
    const CVector<CString> vecTextKeys = m_rManager.GetTextKeys();
    for (const CString& rstrTextKey : vecTextKeys)
    {
        // The choice for a service that is away just now stays. For a system service there is none.
        const CMixKey key = ToKey(rstrTextKey);
        if (m_rManager.Find(rstrTextKey)->GetInfo().m_eClass != IScmCtrl::eCLASS_SYSTEM &&
            m_servicesConfig.GetRow(&key) == nullptr)
        {
            m_servicesConfig.InternalInsertRow(MixObject::ScmServicesConfig, &key, true, false, false, false, nullptr);
        }
    }
    const CVector<CMixValue> vecRows = ToRows(vecTextKeys);
    m_servicesInfo.SetAllRows(vecRows);
    m_serviceCommands.SetAllRows(vecRows);
}

void CScmProvisionSupplier::ApplyColumnar(SUnalignedUInt16, const CMixKey& rKey, SUnalignedUInt16 uColumnar,
                                          const CMixValue&, const CMixValue& rNew, CVornConfigRequestInfo&, bool,
                                          bool bInitializing)
{
    if (uColumnar == MixObject::ScmServicesConfigStartupType)
    {
        const bool bManual = rNew.GetInt32() == CMixOwnerColumnar_Scm_ServicesConfig_StartupType::eManual;
        m_rManager.SetStartupType(GetRowName(rKey), bManual ? IScmCtrl::eSTARTUP_MANUAL : IScmCtrl::eSTARTUP_AUTOMATIC,
                                  bInitializing);
    }
}

JxResult CScmProvisionSupplier::ExecuteCommand(SUnalignedUInt16 uCommand, const CMixValue& rArguments,
                                               CVornConfigRequestInfo& rReply)
{
    constexpr uint32_t uMINUTE_MS = 60000;
    if (uCommand == MixObject::ScmCancelRestartRequiredServices)
    {
        m_rManager.CancelRestart();
        return resS_OK;
    }
    rReply.m_bRestartServices = m_rManager.IsRestartRequired();
    m_rManager.RestartRequiredServices({}, rArguments.GetValueVector()[0]->GetUInt32() * uMINUTE_MS);
    return resS_OK;
}

JxResult CScmProvisionSupplier::GetColumnarValue(SUnalignedUInt16 uTable, const CMixValue& rRow,
                                                 SUnalignedUInt16 uColumnar, CMixValue& rValue)
{
    const CScmManager::CManagedService* pService = m_rManager.Find(CString(rRow.GetText()));
    if (pService == nullptr)
    {
        return resFE_MIX_ROW_NOT_FOUND;
    }
    const IScmCtrl::SServiceInfo& rstInfo = pService->GetInfo();
    switch (uColumnar)
    {
    case MixObject::ScmServicesInfoName:
    case MixObject::ScmServiceCommandsName:
        rValue = rRow;
        break;
    case MixObject::ScmServicesInfoId:
        rValue.SetUInt32(rstInfo.m_uNumKey);
        break;
    case MixObject::ScmServicesInfoClass:
    {
        using CClass = CMixOwnerColumnar_Scm_ServicesInfo_Class;
        rValue.SetInt32(rstInfo.m_eClass == IScmCtrl::eCLASS_SYSTEM ? CClass::eSystem : CClass::eUser);
        break;
    }
    case MixObject::ScmServicesInfoStartupType:
        rValue.SetInt32(ToStartupType(m_rManager.GetStartupType(rstInfo)));
        break;
    case MixObject::ScmServicesInfoExecState:
        rValue.SetInt32(ToExecState(*pService));
        break;
    case MixObject::ScmServicesInfoComment:
        rValue.SetString(GetComment(*pService));
        break;
    default: // The orders, which are carried out at once.
        rValue.SetInt32(0);
    }
    return resS_OK;
}

CString CScmProvisionSupplier::GetComment(const CScmManager::CManagedService& rService) const
{
    if (rService.GetCurrentState() != CMachine::eSTATE_START_PENDING)
    {
        return {};
    }
    CString strMissing;
    for (const CString& rstrTextKey : rService.GetMissing())
    {
        strMissing += strMissing.IsEmpty() ? "" : ", ";
        strMissing += rstrTextKey;
    }
    const CVornConfigurable& rScm = *GetConfigurable();
    return CVornCatalogManager::Instance()->GetMessageDisplayText(
        rScm.GetComponentTextKey(), rScm.GetTextKey(), ms_stWAITS_FOR, rScm.GetCatalogEntity(), {strMissing});
}

JxResult CScmProvisionSupplier::SetColumnarValue(SUnalignedUInt16 uTable, const CMixValue& rRow,
                                                 SUnalignedUInt16 uColumnar, const CMixValue& rValue, bool bRegistering,
                                                 bool bValidateOnly, CVornConfigRequestInfo* pReply)
{
    if (bRegistering || rValue.GetInt32() == 0)
    {
        return resS_OK;
    }
    const CScmManager::CManagedService* pService = m_rManager.Find(CString(rRow.GetText()));
    if (pService == nullptr)
    {
        return resFE_MIX_ROW_NOT_FOUND;
    }
    if (pService->GetInfo().m_eClass == IScmCtrl::eCLASS_SYSTEM)
    {
        if (pReply != nullptr)
        {
            BuildReply(*pReply, ms_stNO_COMMAND_ON_SYSTEM_SERVICE);
        }
        return resFE_MIX_WRITE_FORBIDDEN;
    }
    if (!bValidateOnly)
    {
        const CScmManager::EOrder eOrder = uColumnar == MixObject::ScmServiceCommandsStart ? CScmManager::EOrder::eSTART
                                           : uColumnar == MixObject::ScmServiceCommandsStop
                                               ? CScmManager::EOrder::eSTOP
                                               : CScmManager::EOrder::eRESTART;
        if (pReply != nullptr)
        {
            pReply->m_bRestartServices |= eOrder == CScmManager::EOrder::eRESTART && pService->IsStarted();
        }
        m_rManager.Order(pService->GetInfo().m_uNumKey, eOrder);
    }
    return resS_OK;
}

} // namespace JxTech
