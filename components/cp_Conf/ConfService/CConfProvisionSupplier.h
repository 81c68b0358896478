#pragma once

#include "ConfBase/CConfDatabase.h"
#include "ConfBase/IConfProvision.h"
#include "Config/Stubs/CVornMixScalarStub.h"
#include "GeneratedDefs/Conf.h"

namespace JxTech
{

class CConfService;

// The settings, commands and aliases of "Conf". A job reads its settings when it is asked for; a command only asks.
class CConfProvisionSupplier final : public CVornProvisionSupplier,
                                     public IConfProvision,
                                     private IVornMixScalarImplementer
{
public:
    CConfProvisionSupplier(CConfService& rService, uint32_t uFeatures) : m_rService(rService), m_uFeatures(uFeatures) {}

    SSchedule GetScriptsSchedule() const override;
    bool GetScriptsAllowRepeatedExecution() const override { return m_allowRepeatedExecution.Get() != 0; }
    bool IsImageBackupWithCertificates() const override
    {
        return m_backupContent.Get() == m_backupContent.eConfigAndCertificates;
    }
    CConfScriptsConfiguration GetScriptsConfiguration(const CString& rstrUser) const override;
    SExportRequest GetScriptExportRequest(const CString& rstrUser) const override;
    CTransferConfiguration GetImageTransferConfiguration() const override;
    void SetScriptsCurrentTransferState(EJobState eState) override;
    void SetScriptsCurrentExportState(EJobState eState) override;

    // On the service's thread; see IConfCtrl.
    bool GetAliasEntity(const CString& rstrName, const CString& rstrContext, CString& rstrEntity) const;
    bool AddAlias(const CConfDatabase::SAlias& rstAlias);
    bool RemoveAlias(const CString& rstrName);

private:
    void InitializeObjects() override;
    void AddScriptObjects();
    void AddExportObjects();
    void AddImageObjects();
    void AddNameTables();
    bool Has(EFeature eFeature) const { return (m_uFeatures & eFeature) != 0; }

    JxResult ValidateScalar(SUnalignedUInt16 uScalar, const CMixValue& rOld, CMixValue& rNew,
                            CVornConfigRequestInfo& rReply, bool bRegistering, bool bInitializing) override;
    void ApplyScalar(SUnalignedUInt16 uScalar, const CMixValue& rOld, const CMixValue& rNew,
                     CVornConfigRequestInfo& rReply, bool bRegistering, bool bInitializing) override;
    JxResult ExecuteCommand(SUnalignedUInt16 uCommand, const CMixValue& rArguments,
                            CVornConfigRequestInfo& rReply) override;
    JxResult GetScalarValue(SUnalignedUInt16 uScalar, CMixValue& rValue) override;
    JxResult SetScalarValue(SUnalignedUInt16, const CMixValue&, bool bRegistering, bool,
                            CVornConfigRequestInfo*) override
    {
        return bRegistering ? resS_OK : resFE_MIX_WRITE_FORBIDDEN;
    }

    void Queue(const CConfRequest& rRequest, CVornConfigRequestInfo& rReply);
    JxResult QueueExport(const SExportRequest& rstRequest, CVornConfigRequestInfo& rReply);
    template <class REQUEST>
    void QueueImageJob(const CMixValue* pArguments, CVornConfigRequestInfo& rReply); // Null: as the settings say.

    CMixOwnerRow_Conf_Alias* FindAliasRow(const CString& rstrName) const; // In any case.
    bool InsertAliasRow(const CConfDatabase::SAlias& rstAlias);

    CConfService& m_rService;
    const uint32_t m_uFeatures;

    CMixOwnerScalar_Conf_ScriptGenericFileName m_genericFileName;
    CMixOwnerScalar_Conf_ScriptSpecificFileName m_specificFileName;
    CMixOwnerScalar_Conf_ScriptsLocation m_scriptsLocation;
    CMixOwnerScalar_Conf_ScriptsTransferProtocol m_scriptsProtocol;
    CMixOwnerScalar_Conf_ScriptsTransferUsername m_scriptsUsername;
    CMixOwnerScalar_Conf_ScriptsTransferPassword m_scriptsPassword;
    CMixOwnerScalar_Conf_ScriptsTransferSrvHostname m_scriptsServer;
    CMixOwnerScalar_Conf_ScriptsTransferCertificateValidation m_certificateValidation;
    CMixOwnerScalar_Conf_ScriptsTransferCertificateTrustLevel m_certificateTrustLevel;
    CMixOwnerScalar_Conf_ScriptsTransferOnRestartEnable m_onRestartEnable;
    CMixOwnerScalar_Conf_ScriptsTransferRetriesNumber m_retriesNumber;
    CMixOwnerScalar_Conf_ScriptsTransferPeriodicEnable m_periodicEnable;
    CMixOwnerScalar_Conf_ScriptsTransferPeriodicTimeUnit m_periodicTimeUnit;
    CMixOwnerScalar_Conf_ScriptsTransferInterval m_interval;
    CMixOwnerScalar_Conf_ScriptsTransferTimeOfDay m_timeOfDay;
    CMixOwnerScalar_Conf_ScriptsDhcpDownloadEnable m_dhcpDownloadEnable;
    CMixOwnerScalar_Conf_ScriptsSecretKey m_scriptsSecretKey;
    CMixOwnerScalar_Conf_ScriptsAllowRepeatedExecution m_allowRepeatedExecution;
    CMixOwnerScalar_Conf_ScriptsStatsCurrentTransferState m_currentTransferState;
    CVornMixScalarStub m_lastTransferResult;
    CVornMixScalarStub m_lastTransferDateTime;
    CMixOwnerCommand_Conf_ScriptsTransferAndRun m_transferAndRun;
    CMixOwnerCommand_Conf_ConfiguredScriptsTransferAndRun m_configuredTransferAndRun;
    CMixOwnerCommand_Conf_RebootIfNeeded m_rebootIfNeeded;

    CMixOwnerScalar_Conf_ScriptExportContent m_exportContent;
    CMixOwnerScalar_Conf_ScriptExportServiceName m_exportServiceName;
    CMixOwnerScalar_Conf_ScriptExportUrl m_exportUrl;
    CMixOwnerScalar_Conf_ScriptExportSecretKey m_exportSecretKey;
    CMixOwnerScalar_Conf_ScriptsStatsCurrentExportState m_currentExportState;
    CVornMixScalarStub m_lastExportResult;
    CVornMixScalarStub m_lastExportDateTime;
    CMixOwnerCommand_Conf_ScriptExport m_export;
    CMixOwnerCommand_Conf_ConfiguredScriptExport m_configuredExport;

    CMixOwnerScalar_Conf_ImageFileName m_imageFileName;
    CMixOwnerScalar_Conf_ImageLocation m_imageLocation;
    CMixOwnerScalar_Conf_ImageBackupContent m_backupContent;
    CMixOwnerScalar_Conf_ImageTransferProtocol m_imageProtocol;
    CMixOwnerScalar_Conf_ImageTransferUsername m_imageUsername;
    CMixOwnerScalar_Conf_ImageTransferPassword m_imagePassword;
    CMixOwnerScalar_Conf_ImageTransferSrvHostname m_imageServer;
    CMixOwnerScalar_Conf_ImagePrivacyAlgo m_imagePrivacyAlgo;
    CMixOwnerScalar_Conf_ImageSecretKey m_imageSecretKey;
    CVornMixScalarStub m_backupStatus;
    CVornMixScalarStub m_restoreStatus;
    CMixOwnerCommand_Conf_BackupImage m_backup;
    CMixOwnerCommand_Conf_ConfiguredBackupImage m_configuredBackup;
    CMixOwnerCommand_Conf_RestoreImage m_restore;
    CMixOwnerCommand_Conf_ConfiguredRestoreImage m_configuredRestore;

    CMixOwnerTable_Conf_Macros m_macros;
    CMixOwnerTable_Conf_Alias m_aliases;
};

} // namespace JxTech
