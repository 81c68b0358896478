#pragma once

#include "Config/CVornProvisionSupplier.h"
#include "GeneratedDefs/Moh.h"

namespace JxTech
{

class CMohService;

// Where the music comes from, and what became of it. The date of the last transfer outlasts a restart in a file of its
// own. For the service's thread.
class CMohProvisionSupplier final : public CVornProvisionSupplier
{
public:
    using CFileStatus = CMixOwnerScalar_Moh_FileStatus;

    explicit CMohProvisionSupplier(CMohService& rService);
    ~CMohProvisionSupplier() override { StopObjects(); }

    CString GetFileUrl() const { return m_fileUrl.Get(); }
    CString GetUsername() const { return m_username.Get(); }
    CString GetPassword() const { return m_password.Get(); }
    uint32_t GetMaxFileSizeKb() const { return m_maxFileSizeKb.Get(); }

    void SetFileStatus(int32_t nStatus) { m_fileStatus.Set(nStatus, true); }
    void SetLastTransferStatus(bool bSuccess)
    {
        m_lastTransferStatus.Set(bSuccess ? m_lastTransferStatus.eSuccess : m_lastTransferStatus.eFailed, true);
    }
    void SetLastTransferDateTime(const CString& rstrDateTime) { m_lastTransferDateTime.Set(rstrDateTime, true); }

private:
    void InitializeObjects() override;
    void UninitializeObjects() override;
    void ApplyScalar(SUnalignedUInt16 uScalar, const CMixValue& rOld, const CMixValue& rNew,
                     CVornConfigRequestInfo& rReply, bool bRegistering, bool bInitializing) override;
    JxResult ExecuteCommand(SUnalignedUInt16 uCommand, const CMixValue& rArguments,
                            CVornConfigRequestInfo& rReply) override;

    void LoadStatus();

    CMohService& m_rService;

    CMixOwnerScalar_Moh_FileUrl m_fileUrl;
    CMixOwnerScalar_Moh_Username m_username;
    CMixOwnerScalar_Moh_Password m_password;
    CMixOwnerScalar_Moh_ReloadInterval m_reloadInterval;
    CFileStatus m_fileStatus;
    CMixOwnerScalar_Moh_LastTransferStatus m_lastTransferStatus;
    CMixOwnerScalar_Moh_LastTransferDateTime m_lastTransferDateTime;
    CMixOwnerCommand_Moh_Transfer m_transfer;
    CMixOwnerCommand_Moh_CancelTransfer m_cancelTransfer;
    CMixOwnerScalar_Moh_MaxFileSizeKb m_maxFileSizeKb;
};

} // namespace JxTech
