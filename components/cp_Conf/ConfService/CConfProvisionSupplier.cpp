#include "ConfService/CConfProvisionSupplier.h"

#include "ConfService/CConfService.h"
#include "Config/Validators.h"

#include <algorithm>

namespace JxTech
{

namespace
{

bool IsWellFormed(SUnalignedUInt16 uScalar, const CMixValue& rValue)
{
    if (rValue.GetValueType() != eMIX_VT_OCTETSTRING || rValue.GetText().empty())
    {
        return true;
    }
    const std::string_view text = rValue.GetText();
    switch (uScalar)
    {
    case MixObject::ConfScriptsTransferSrvHostname:
    case MixObject::ConfImageTransferSrvHostname:
        // A whole URL, or two servers, would never answer, and no script could mend it.
        return text.find("://") == text.npos && text.find_first_of(" ,") == text.npos &&
               ValidateIpHostNamePort(CString(text), true, false);
    case MixObject::ConfScriptsSecretKey:
    case MixObject::ConfScriptExportSecretKey:
        return text.size() >= 2 && text.find_first_not_of("0123456789abcdefABCDEF") == text.npos;
    case MixObject::ConfImageFileName:
        return std::ranges::any_of(text, [](signed char c) { return c > ' '; });
    default:
        return true;
    }
}

bool IsPrintable(const CString& rstrText)
{
    return std::ranges::all_of(rstrText.View(), [](char c) { return ' ' <= c && c <= '~'; });
}

// The caller holds the supplier's mutex. Null when there is such a row already.
template <class KEY, class TABLE>
auto* InsertRow(TABLE& rTable, SUnalignedUInt16 uTable, const char* pszName)
{
    KEY key;
    key.Set_Name(pszName);
    return JxSucceeded(rTable.InternalInsertRow(uTable, &key, true, false, false, false, nullptr)) ? rTable.GetRow(&key)
                                                                                                   : nullptr;
}

} // namespace

void CConfProvisionSupplier::InitializeObjects()
{
    if (Has(eFEATURE_SCRIPTS))
    {
        AddScriptObjects();
    }
    if (Has(eFEATURE_SCRIPT_EXPORT))
    {
        AddExportObjects();
    }
    if (Has(eFEATURE_DHCP_DOWNLOAD))
    {
        Add(m_dhcpDownloadEnable);
    }
    if (Has(eFEATURE_IMAGE_BACKUP_CONTENT))
    {
        Add(m_backupContent);
    }
    if (Has(eFEATURE_IMAGES))
    {
        AddImageObjects();
    }
    if (Has(eFEATURE_REBOOT))
    {
        Add(m_rebootIfNeeded);
    }
    AddNameTables();
}

void CConfProvisionSupplier::AddScriptObjects()
{
    Add(m_genericFileName);
    Add(m_specificFileName);
    Add(m_scriptsLocation);
    Add(m_scriptsProtocol);
    Add(m_scriptsUsername);
    Add(m_scriptsPassword);
    Add(m_scriptsServer);
    Add(m_certificateValidation);
    Add(m_certificateTrustLevel);
    Add(m_onRestartEnable);
    Add(m_retriesNumber);
    Add(m_periodicEnable);
    Add(m_periodicTimeUnit);
    Add(m_interval);
    Add(m_timeOfDay);
    Add(m_scriptsSecretKey);
    Add(m_allowRepeatedExecution);
    Add(m_currentTransferState);
    Add(m_lastTransferResult, MixObject::ConfScriptsStatsLastTransferResult, this);
    Add(m_lastTransferDateTime, MixObject::ConfScriptsStatsLastTransferDateTime, this);
    Add(m_transferAndRun);
    Add(m_configuredTransferAndRun);
}

void CConfProvisionSupplier::AddExportObjects()
{
    Add(m_exportContent);
    Add(m_exportServiceName);
    Add(m_exportUrl);
    Add(m_exportSecretKey);
    Add(m_currentExportState);
    Add(m_lastExportResult, MixObject::ConfScriptsStatsLastExportResult, this);
    Add(m_lastExportDateTime, MixObject::ConfScriptsStatsLastExportDateTime, this);
    Add(m_export);
    Add(m_configuredExport);
}

void CConfProvisionSupplier::AddImageObjects()
{
    Add(m_imageFileName);
    Add(m_imageLocation);
    Add(m_imageProtocol);
    Add(m_imageUsername);
    Add(m_imagePassword);
    Add(m_imageServer);
    Add(m_imagePrivacyAlgo);
    Add(m_imageSecretKey);
    Add(m_backupStatus, MixObject::ConfImageBackupStatus, this);
    Add(m_restoreStatus, MixObject::ConfImageRestoreStatus, this);
    Add(m_backup);
    Add(m_configuredBackup);
    Add(m_restore);
    Add(m_configuredRestore);
}

void CConfProvisionSupplier::AddNameTables()
{
    Add(m_macros);
    Add(m_aliases);

    const CMixOwnerLock lock(this);
    for (const CLanguageEngineCallbacks::SMacro& rstMacro : CLanguageEngineCallbacks::ms_astMACROS)
    {
        if (auto* const pRow = InsertRow<CMixKey_Conf_Macros>(m_macros, MixObject::ConfMacros, rstMacro.m_pszName))
        {
            pRow->m_Description.Set(rstMacro.m_pszDescription, true);
        }
    }
    for (const CConfDatabase::SAlias& rstAlias : m_rService.GetDatabase().GetAliasTable())
    {
        InsertAliasRow(rstAlias);
    }
}

JxResult CConfProvisionSupplier::ValidateScalar(SUnalignedUInt16 uScalar, const CMixValue&, CMixValue& rNew,
                                                CVornConfigRequestInfo&, bool, bool)
{
    return IsWellFormed(uScalar, rNew) ? resS_OK : resFE_MIX_SYNTAX;
}

void CConfProvisionSupplier::ApplyScalar(SUnalignedUInt16 uScalar, const CMixValue&, const CMixValue&,
                                         CVornConfigRequestInfo&, bool, bool bInitializing)
{
    if (!bInitializing && MixObject::ConfScriptsTransferPeriodicEnable <= uScalar &&
        uScalar <= MixObject::ConfScriptsTransferTimeOfDay)
    {
        m_rService.GetAutomaticScripts().SchedulePeriodicExecution();
    }
}

JxResult CConfProvisionSupplier::GetScalarValue(SUnalignedUInt16 uScalar, CMixValue& rValue)
{
    const CConfDatabase::SValues st = m_rService.GetDatabase().Get();
    switch (uScalar)
    {
    case MixObject::ConfScriptsStatsLastTransferResult:
        rValue.SetInt32(st.m_nScriptsTransferResult);
        return resS_OK;
    case MixObject::ConfScriptsStatsLastTransferDateTime:
        rValue.SetString(st.m_strScriptsTransferDateTime);
        return resS_OK;
    case MixObject::ConfScriptsStatsLastExportResult:
        rValue.SetInt32(st.m_nScriptsExportResult);
        return resS_OK;
    case MixObject::ConfScriptsStatsLastExportDateTime:
        rValue.SetString(st.m_strScriptsExportDateTime);
        return resS_OK;
    case MixObject::ConfImageBackupStatus:
        rValue.SetInt32(st.m_nImageBackupStatus);
        return resS_OK;
    case MixObject::ConfImageRestoreStatus:
        rValue.SetInt32(st.m_nImageRestoreStatus);
        return resS_OK;
    default:
        return resFE_MIX_ROW_NOT_FOUND;
    }
}

IConfProvision::SSchedule CConfProvisionSupplier::GetScriptsSchedule() const
{
    return {.m_bOnRestart = m_onRestartEnable.Get() != 0,
            .m_bOnDhcpOption = m_dhcpDownloadEnable.Get() != 0,
            .m_bPeriodic = m_periodicEnable.Get() != 0,
            .m_eTimeUnit = SSchedule::ETimeUnit(m_periodicTimeUnit.Get()),
            .m_uInterval = m_interval.Get(),
            .m_nTimeOfDay = m_timeOfDay.Get(),
            .m_nRetries = m_retriesNumber.Get()};
}

void CConfProvisionSupplier::SetScriptsCurrentTransferState(EJobState eState)
{
    m_currentTransferState.Set(eState, Has(eFEATURE_SCRIPTS));
}

void CConfProvisionSupplier::SetScriptsCurrentExportState(EJobState eState)
{
    m_currentExportState.Set(eState, Has(eFEATURE_SCRIPT_EXPORT));
}

bool CConfProvisionSupplier::GetAliasEntity(const CString& rstrName, const CString& rstrContext,
                                            CString& rstrEntity) const
{
    const CMixOwnerRow_Conf_Alias* const pRow = FindAliasRow(rstrName);
    if (pRow == nullptr ||
        (pRow->m_Type.Get() != pRow->m_Type.eModule && !IsEqualNoCase(pRow->m_Context.Get(), rstrContext)))
    {
        return false;
    }
    rstrEntity = pRow->m_Entity.Get();
    return true;
}

bool CConfProvisionSupplier::AddAlias(const CConfDatabase::SAlias& rstAlias)
{
    if (const CMixOwnerRow_Conf_Alias* const pRow = FindAliasRow(rstAlias.m_strName))
    {
        // A script says it each time that it runs.
        return pRow->m_Entity.Get() == rstAlias.m_strEntity && pRow->m_Context.Get() == rstAlias.m_strContext;
    }
    if (!IsPrintable(rstAlias.m_strName + rstAlias.m_strEntity + rstAlias.m_strContext) || !InsertAliasRow(rstAlias))
    {
        return false;
    }
    m_rService.GetDatabase().AddAlias(rstAlias);
    return true;
}

bool CConfProvisionSupplier::RemoveAlias(const CString& rstrName)
{
    const CMixOwnerLock lock(this);
    const CMixOwnerRow_Conf_Alias* const pRow = FindAliasRow(rstrName);
    if (pRow == nullptr)
    {
        return false;
    }
    m_rService.GetDatabase().RemoveAlias(pRow->m_Name.Get());
    CMixKey key;
    pRow->GetKey(&key);
    return JxSucceeded(m_aliases.InternalDeleteRow(MixObject::ConfAlias, &key, true, false, false, nullptr));
}

// Only this thread changes the table, so it reads without the mutex.
CMixOwnerRow_Conf_Alias* CConfProvisionSupplier::FindAliasRow(const CString& rstrName) const
{
    for (unsigned u = 0; u < m_aliases.GetRowCount(); ++u)
    {
        if (IsEqualNoCase(m_aliases.GetRowAt(u)->m_Name.Get(), rstrName))
        {
            return m_aliases.GetRowAt(u);
        }
    }
    return nullptr;
}

bool CConfProvisionSupplier::InsertAliasRow(const CConfDatabase::SAlias& rstAlias)
{
    const CMixOwnerLock lock(this);
    auto* const pRow = InsertRow<CMixKey_Conf_Alias>(m_aliases, MixObject::ConfAlias, rstAlias.m_strName.CStr());
    if (pRow == nullptr)
    {
        return false;
    }
    const std::string_view context = rstAlias.m_strContext;
    pRow->m_Entity.Set(rstAlias.m_strEntity, true);
    pRow->m_Type.Set(context == CLanguageEngineCallbacks::ms_pszGLOBAL_CONTEXT ? pRow->m_Type.eModule
                     : context.find('.') != context.npos                       ? pRow->m_Type.eColumnar
                                                                               : pRow->m_Type.eObject,
                     true);
    pRow->m_Context.Set(rstAlias.m_strContext, true);
    return true;
}

} // namespace JxTech
