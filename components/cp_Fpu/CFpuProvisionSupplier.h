#pragma once

#include "Cap/CVector.h"
#include "Config/Stubs/CVornMixScalarStub.h"
#include "Config/Stubs/CVornMixTableStub.h"
#include "FileTransfer/CTransferConfiguration.h"
#include "FpuPacks/CFpuChecksumManager.h"
#include "GeneratedDefs/Fpu.h"
#include "Services/IFpuCtrl.h"

namespace JxTech
{

class CFpuService;

// Where firmware comes from and how it is taken, what is installed, and the operator's commands. No change has an
// effect of its own: an update reads the settings when it needs them.
class CFpuProvisionSupplier final : public CVornProvisionSupplier,
                                    private IVornMixScalarImplementer,
                                    private IVornMixTableImplementer
{
public:
    explicit CFpuProvisionSupplier(CFpuService& rService) : m_rService(rService) {}

    CTransferConfiguration GetServer() const; // Its path is the packs' location.
    CVector<SMfpId> GetMfpSelection() const;
    const char* GetLanguageCode() const { return m_language.Get() == m_language.eEnglish ? "Lang_en" : nullptr; }
    bool IsAutomaticRestartEnabled() const { return m_automaticRestart.Get() != 0; }
    uint32_t GetAutomaticRestartGraceDelay() const { return m_graceDelay.Get(); } // Minutes.
    uint32_t GetNbRetries() const { return m_retries.Get(); }
    uint32_t GetRetryInterval() const { return m_retryInterval.Get(); } // Seconds.
    EIntegrity GetIntegrityCheck() const;

    void RefreshInstalledInfo();

private:
    struct SInstalled
    {
        SMfpId m_stPack;
        int32_t m_nBank;
    };

    void InitializeObjects() override;
    JxResult ValidateScalar(SUnalignedUInt16 uScalar, const CMixValue& rOld, CMixValue& rNew,
                            CVornConfigRequestInfo& rReply, bool bRegistering, bool bInitializing) override;
    JxResult ValidateColumnar(SUnalignedUInt16 uTable, const CMixKey& rKey, SUnalignedUInt16 uColumnar,
                              const CMixValue& rOld, CMixValue& rNew, CVornConfigRequestInfo& rReply, bool bRegistering,
                              bool bInitializing) override;
    JxResult ExecuteCommand(SUnalignedUInt16 uCommand, const CMixValue& rArguments,
                            CVornConfigRequestInfo& rReply) override;
    JxResult GetScalarValue(SUnalignedUInt16 uScalar, CMixValue& rValue) override;
    JxResult SetScalarValue(SUnalignedUInt16 uScalar, const CMixValue& rValue, bool bRegistering, bool bValidateOnly,
                            CVornConfigRequestInfo* pReply) override;
    JxResult GetColumnarValue(SUnalignedUInt16 uTable, const CMixValue& rRow, SUnalignedUInt16 uColumnar,
                              CMixValue& rValue) override;
    JxResult SetColumnarValue(SUnalignedUInt16 uTable, const CMixValue& rRow, SUnalignedUInt16 uColumnar,
                              const CMixValue& rValue, bool bRegistering, bool bValidateOnly,
                              CVornConfigRequestInfo* pReply) override;

    // Both answer why not, or null.
    const SVornMsgInfo* Request(SUnalignedUInt16 uCommand);
    const SVornMsgInfo* RequestInstall();
    int32_t GetStatus() const;

    CFpuService& m_rService;
    std::vector<SInstalled> m_vecInstalled;

    CMixOwnerTable_Fpu_MfpSelection m_selection;
    CMixOwnerScalar_Fpu_MfpVersion m_version;
    CMixOwnerScalar_Fpu_LanguageSelection m_language;
    CMixOwnerScalar_Fpu_MfpLocation m_location;
    CMixOwnerScalar_Fpu_MfpTransferProtocol m_protocol;
    CMixOwnerScalar_Fpu_MfpTransferUsername m_userName;
    CMixOwnerScalar_Fpu_MfpTransferPassword m_password;
    CMixOwnerScalar_Fpu_MfpTransferSrvHostname m_server;
    CMixOwnerScalar_Fpu_MfpTransferCertificateValidation m_validation;
    CMixOwnerScalar_Fpu_MfpTransferCertificateTrustLevel m_trustLevel;
    CMixOwnerScalar_Fpu_AutomaticRestartEnable m_automaticRestart;
    CMixOwnerScalar_Fpu_AutomaticRestartGraceDelay m_graceDelay;
    CMixOwnerScalar_Fpu_HiddenNbRetries m_retries;
    CMixOwnerScalar_Fpu_HiddenRetryInterval m_retryInterval;
    CMixOwnerScalar_Fpu_HiddenIntegrityCheck m_integrity;
    CMixOwnerCommand_Fpu_Install m_install;
    CMixOwnerCommand_Fpu_Rollback m_rollback;
    CMixOwnerCommand_Fpu_DefaultSettings m_defaultSettings;
    CMixOwnerCommand_Fpu_ResetDatabase m_resetDatabase;
    CMixOwnerCommand_Fpu_CancelInstall m_cancelInstall;
    CVornMixTableStub m_installedInfo;
    CVornMixScalarStub m_lastResult;
    CVornMixScalarStub m_lastDate;
    CVornMixScalarStub m_rollbackAvailable;
    CVornMixScalarStub m_status;
};

} // namespace JxTech
