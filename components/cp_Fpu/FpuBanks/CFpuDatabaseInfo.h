#pragma once

#include "Cap/CVector.h"
#include "Services/IFpuCtrl.h"

#include <string>

namespace JxTech
{

// What outlives a restart: the packs of both banks, and the update or rollback that is under way. The one stands in
// each bank's installed-info file, the other in the status file.
class CFpuDatabaseInfo
{
public:
    enum EBank : uint32_t
    {
        eBANK_NONE = 100,
        eBANK_MAIN = 200,     // The highest one.
        eBANK_RECOVERY = 300, // The lowest one.
        eBANK_CURRENT = 999
    };
    enum EResult : int32_t
    {
        eRESULT_NONE = 100,
        eRESULT_SUCCESS = 200,
        eRESULT_FAIL = 300
    };

    struct SBank
    {
        CVector<SMfpId> m_vecPacks;
        CString m_strInstallationDateTime;
        bool m_bRollbackSupported = false;
    };

    struct SRequest
    {
        CString m_strUrl; // Of one pack; empty: the settings say what to install.
        uint16_t m_uRequesterNumKey = 0;
        uint32_t m_uRequestId = 0;
        bool m_bForceAutoReboot = false;
        bool m_bAllowRetry = true;
    };

    SBank& GetBank(EBank eBank); // While the running one is not known it is empty, and keeps nothing.

    // Names the profile in the bank's first pack. False when there was nothing to do.
    bool CheckProfile(EBank eBank, const CString& rstrProfileFile);

    static std::string GetDatabaseInstalledInfo(const SBank& rstBank);
    std::string GetDatabaseStatusInfo();

    // Either file. What concerns no bank is taken only with eBANK_CURRENT. After a failure what was understood stays.
    bool Read(std::string_view text, EBank eBank);

    uint32_t m_uRetryCount = 0; // The attempt that runs; 0 when nothing does.
    bool m_bRollbackInProgress = false;
    EBank m_eCurrentBank = eBANK_NONE;
    int32_t m_eLastInstallationResult = eRESULT_NONE;
    CString m_strCurrentInstallationDateTime;
    bool m_bCancelInstallAvailable = true; // Not saved.
    SRequest m_stRequest;

private:
    SBank m_stMain;
    SBank m_stRecovery;
    SBank m_stNone;
};

} // namespace JxTech
