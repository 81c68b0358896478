#include "cp_Fpu/CFpuProvisionSupplier.h"

#include "Config/FrameworkMessages.h"
#include "Config/Validators.h"
#include "Mix/MixTableUtilities.h"
#include "cp_Fpu/CFpuService.h"
#include "cp_Fpu/FpuMessages.h"

#include <algorithm>

namespace JxTech
{

namespace
{

using namespace MixObject;
using namespace FpuMessage;
using enum CFpuDatabaseInfo::EBank;

constexpr uint32_t uSELECTION_ROWS = 5;

CVector<CMixValue> NumberRows(size_t uCount)
{
    CVector<CMixValue> vecRows;
    for (uint32_t u = 0; u < uCount; ++u)
    {
        CMixValue row;
        row.SetUInt32(u);
        vecRows.Append(row);
    }
    return vecRows;
}

bool IsPackName(std::string_view name)
{
    return std::ranges::all_of(name, [](unsigned char c) { return isalnum(c) || c == '_'; }) &&
           (name.empty() || isalpha(name[0]));
}

} // namespace

void CFpuProvisionSupplier::InitializeObjects()
{
    const auto add = [this](auto&... rObjects) { (Add(rObjects), ...); };
    add(m_selection, m_version, m_language, m_location, m_protocol, m_userName, m_password, m_server, m_validation,
        m_trustLevel, m_automaticRestart, m_graceDelay, m_retries, m_retryInterval, m_integrity);
    add(m_install, m_rollback, m_defaultSettings, m_resetDatabase, m_cancelInstall);
    UpdateTable(m_selection, NumberRows(uSELECTION_ROWS));

    Add(m_installedInfo, FpuMfpInstalledInfo, this);
    RefreshInstalledInfo();
    Add(m_lastResult, FpuMfpLastInstallationResult, this);
    Add(m_lastDate, FpuMfpLastInstallationDateTime, this);
    Add(m_rollbackAvailable, FpuMfpRollbackAvailable, this);
    Add(m_status, FpuStatus, this);
}

CTransferConfiguration CFpuProvisionSupplier::GetServer() const
{
    CTransferConfiguration server;
    ExtractIpHostNamePort(CString(Trim(m_server.Get())), server.m_strHost, server.m_strPort, true);
    server.m_eProtocol = static_cast<CTransferConfiguration::EProtocol>(m_protocol.Get());
    server.m_strPath = m_location.Get();
    server.m_strUserName = m_userName.Get();
    server.m_strPassword = m_password.Get();
    server.m_eCertificateValidation = static_cast<CTransferConfiguration::ECertificateValidation>(m_validation.Get());
    server.m_eOcspMode = static_cast<CTransferConfiguration::EOcspMode>(m_trustLevel.Get());
    return server;
}

CVector<SMfpId> CFpuProvisionSupplier::GetMfpSelection() const
{
    CVector<SMfpId> vecPacks;
    CMixKey_Fpu_MfpSelection key;
    for (uint32_t u = 0; u < uSELECTION_ROWS; ++u)
    {
        key.Set_Index(u);
        const CString strName(Trim(m_selection.GetRow(&key)->m_MfpName.Get()));
        if (!strName.IsEmpty())
        {
            vecPacks.Append(SMfpId{strName, CString(Trim(m_version.Get())), {}});
        }
    }
    return vecPacks;
}

EIntegrity CFpuProvisionSupplier::GetIntegrityCheck() const
{
    const int32_t n = m_integrity.Get();
    return n == m_integrity.eOptionnal  ? EIntegrity::eOPTIONAL
           : n == m_integrity.eChecksum ? EIntegrity::eCHECKSUM
                                        : EIntegrity::eSIGNATURE;
}

void CFpuProvisionSupplier::RefreshInstalledInfo()
{
    using CBank = CMixOwnerColumnar_Fpu_MfpInstalledInfo_MfpBank;
    const CMixOwnerLock lock(this);
    CFpuDatabaseInfo& rInfo = m_rService.GetDatabase().GetDatabaseInfo();
    const auto list = [&](CFpuDatabaseInfo::EBank eBank, int32_t nShown) {
        for (const SMfpId& rstPack : rInfo.GetBank(eBank).m_vecPacks)
        {
            m_vecInstalled.push_back({rstPack, nShown});
        }
    };
    m_vecInstalled.clear();
    if (!rInfo.GetBank(eBANK_MAIN).m_vecPacks.IsEmpty())
    {
        const bool bOnRecovery = rInfo.m_eCurrentBank == eBANK_RECOVERY;
        list(eBANK_CURRENT, bOnRecovery ? CBank::eRecoveryInUse : CBank::eMainInUse);
        list(bOnRecovery ? eBANK_MAIN : eBANK_RECOVERY, bOnRecovery ? CBank::eMain : CBank::eRecovery);
    }
    m_installedInfo.SetAllRows(NumberRows(m_vecInstalled.size()));
}

JxResult CFpuProvisionSupplier::ValidateScalar(SUnalignedUInt16 uScalar, const CMixValue&, CMixValue& rNew,
                                               CVornConfigRequestInfo&, bool, bool)
{
    if (uScalar == FpuMfpLocation)
    {
        rNew.SetString(CString(Trim(Trim(rNew.GetText()), "/")));
    }
    return resS_OK;
}

JxResult CFpuProvisionSupplier::ValidateColumnar(SUnalignedUInt16, const CMixKey&, SUnalignedUInt16 uColumnar,
                                                 const CMixValue&, CMixValue& rNew, CVornConfigRequestInfo& rReply,
                                                 bool bRegistering, bool)
{
    if (uColumnar != FpuMfpSelectionMfpName)
    {
        return resS_OK;
    }
    if (bRegistering)
    {
        // Older versions have saved the name of the file.
        CString strName(rNew.GetText());
        strName.Erase(strName.FindSubstring(0, ".mfp"), 4);
        rNew.SetString(strName);
    }
    else if (!IsPackName(Trim(rNew.GetText())))
    {
        BuildReply(rReply, ms_stERR_SYNTAX);
        return resFE_MIX_SYNTAX;
    }
    return resS_OK;
}

JxResult CFpuProvisionSupplier::ExecuteCommand(SUnalignedUInt16 uCommand, const CMixValue&,
                                               CVornConfigRequestInfo& rReply)
{
    if (const SVornMsgInfo* const pstRefusal = Request(uCommand))
    {
        BuildReply(rReply, *pstRefusal);
    }
    return resS_OK;
}

const SVornMsgInfo* CFpuProvisionSupplier::Request(SUnalignedUInt16 uCommand)
{
    switch (uCommand)
    {
    case FpuInstall:
        return RequestInstall();
    case FpuRollback:
        if (!m_rService.GetDatabase().IsRollbackAvailable())
        {
            return &ms_stNO_ROLLBACK_AVAILABLE;
        }
        return m_rService.OnRollback() ? nullptr : &ms_stBUSY_INSTALLING;
    case FpuDefaultSettings:
        return m_rService.OnDefaultReset() ? nullptr : &ms_stWAITING_SYSTEM_READY;
    case FpuResetDatabase:
        return m_rService.OnResetDatabase() ? nullptr : &ms_stBUSY_INSTALLING;
    default:
        return m_rService.OnCancel() ? nullptr : &ms_stUSELESS_CANCEL;
    }
}

const SVornMsgInfo* CFpuProvisionSupplier::RequestInstall()
{
    if (Trim(m_server.Get()).empty())
    {
        return &ms_stNO_SERVER_CONFIG;
    }
    if (Trim(m_version.Get()).empty())
    {
        return &ms_stNO_VERSION_SPECIFIED;
    }
    if (GetMfpSelection().IsEmpty())
    {
        return &ms_stNO_MFP_SPECIFIED;
    }
    return m_rService.OnInstall({}) ? nullptr : &ms_stBUSY_INSTALLING;
}

int32_t CFpuProvisionSupplier::GetStatus() const
{
    using CStatus = CMixOwnerScalar_Fpu_Status;
    switch (m_rService.GetState().GetLevel())
    {
    case EFpuLevel::eNOT_READY:
    case EFpuLevel::eFORCING_RESTART:
        return CStatus::eWaitingSystemReady;
    case EFpuLevel::eUPDATING:
        return CStatus::eUpdating;
    case EFpuLevel::eNORMALLY_RESTARTING:
        return m_rService.IsDraining() ? CStatus::eWaitingForGracefulRestart : CStatus::eWaitingManualRestart;
    case EFpuLevel::eROLLBACKING:
        return CStatus::eRollbacking;
    default:
        return CStatus::eIdle;
    }
}

JxResult CFpuProvisionSupplier::GetScalarValue(SUnalignedUInt16 uScalar, CMixValue& rValue)
{
    CFpuDatabase& rDatabase = m_rService.GetDatabase();
    switch (uScalar)
    {
    case FpuMfpLastInstallationResult:
        rValue.SetInt32(rDatabase.GetDatabaseInfo().m_eLastInstallationResult);
        break;
    case FpuMfpLastInstallationDateTime:
        rValue.SetString(rDatabase.GetDatabaseInfo().GetBank(eBANK_CURRENT).m_strInstallationDateTime);
        break;
    case FpuMfpRollbackAvailable:
        using CAvailable = CMixOwnerScalar_Fpu_MfpRollbackAvailable;
        rValue.SetInt32(rDatabase.IsRollbackAvailable() ? CAvailable::eYes : CAvailable::eNo);
        break;
    default:
        rValue.SetInt32(GetStatus());
        break;
    }
    return resS_OK;
}

JxResult CFpuProvisionSupplier::GetColumnarValue(SUnalignedUInt16, const CMixValue& rRow, SUnalignedUInt16 uColumnar,
                                                 CMixValue& rValue)
{
    if (rRow.GetUInt32() >= m_vecInstalled.size())
    {
        return resFE_MIX_ROW_NOT_FOUND;
    }
    const auto& [stPack, nBank] = m_vecInstalled[rRow.GetUInt32()];
    switch (uColumnar)
    {
    case FpuMfpInstalledInfoMfpName:
        rValue.SetString(stPack.m_strName);
        break;
    case FpuMfpInstalledInfoMfpVersion:
        rValue.SetString(stPack.m_strVersion);
        break;
    case FpuMfpInstalledInfoMfpProfileName:
        rValue.SetString(stPack.m_strProfileName);
        break;
    case FpuMfpInstalledInfoMfpBank:
        rValue.SetInt32(nBank);
        break;
    default:
        rValue = rRow;
        break;
    }
    return resS_OK;
}

JxResult CFpuProvisionSupplier::SetScalarValue(SUnalignedUInt16, const CMixValue&, bool bRegistering, bool,
                                               CVornConfigRequestInfo*)
{
    return bRegistering ? resS_OK : resFE_MIX_WRITE_FORBIDDEN;
}

JxResult CFpuProvisionSupplier::SetColumnarValue(SUnalignedUInt16, const CMixValue&, SUnalignedUInt16, const CMixValue&,
                                                 bool bRegistering, bool, CVornConfigRequestInfo*)
{
    return bRegistering ? resS_OK : resFE_MIX_WRITE_FORBIDDEN;
}

} // namespace JxTech
