/*
 * Saves the settings of the unit's services and boards into one image and restores them from such
 * an image. A backup builds the text in Work() and uploads it once the unit is unlocked. A restore
 * goes the other way: it downloads, parses into m_stImage, locks, and then Work() checks the
 * image, keeps the present settings and replaces them part by part. m_bApplied divides a restore
 * in two: before it is set a failure leaves the settings as they were, afterwards OnUnlocked() has
 * the unit restarted whatever the result. Older settings are converted by a script that Work()
 * writes as its last step.
 */
#include "ConfImages/ImageJobs.h"

#include "ConfBase/FormerSettings.h"
#include "ConfBase/UnitText.h"
#include "Config/ReplaceFile.h"
#include "Csb/VornStorage.h"
#include "Events/IUnitManagementEvents.h"
#include "Services/IPcmCtrl.h"
#include "platform/Root.h"

#include <algorithm>
#include <sys/stat.h>

namespace JxTech
{

namespace
{

using SValues = CConfDatabase::SValues;

constexpr SVornMsgInfo ms_stBACKUP_SUCCESS{"BackupCfgSuccess", 5100, eSEV_INFO};
constexpr SVornMsgInfo ms_stBACKUP_FAILED{"BackupCfgFailed", 5400, eSEV_ERROR};
constexpr SVornMsgInfo ms_stRESTORE_SUCCESS{"RestoreCfgSuccess", 10100, eSEV_INFO};
constexpr SVornMsgInfo ms_stSERVICE_ABSENT{"RestoreDataAbsentForSrv", 10300, eSEV_WARNING};
constexpr SVornMsgInfo ms_stBOARD_ABSENT{"RestoreDataAbsentForHw", 10320, eSEV_WARNING};
constexpr SVornMsgInfo ms_stSERVICE_VERSION{"RestoreDataUnsupportedSrvVersion", 10340, eSEV_ERROR};
constexpr SVornMsgInfo ms_stBOARD_VERSION{"RestoreDataUnsupportedHwVersion", 10360, eSEV_ERROR};
constexpr SVornMsgInfo ms_stBAD_FILE{"BadRestoreFile", 10600, eSEV_ERROR};
constexpr SVornMsgInfo ms_stPLATFORM_MISMATCH{"PlatformMismatch", 10700, eSEV_ERROR};
constexpr SVornMsgInfo ms_stNO_ROOM{"RestoreWithoutRoom", 10800, eSEV_ERROR};
constexpr SVornMsgInfo ms_stPART_FAILED{"RestorePartFailed", 10820, eSEV_ERROR};

// As the status objects show them.
constexpr int32_t nFAILED = CConfDatabase::nRESULT_FAILED;
// Stored when the image could not be fetched or parsed, thus before a setting was touched.
constexpr int32_t nLOAD_FAILED = 400;

constexpr uint32_t uMAX_IMAGE_SIZE = 16 * 1024 * 1024; // Else a server could fill the memory.
constexpr uint32_t uCERTIFICATES = IVornIEConfigCtrl::uFILES_CERTIFICATES;

// The conversions run when the process has ended. A power cut before that loses their script, and the next start brings
// the former settings back.
bool ConvertAndForgetFormerSettings(const std::map<CString, CString>& rmapLines)
{
    std::string strScript;
    for (const auto& [strComponent, strLine] : rmapLines)
    {
        strScript += strLine.View();
    }
    // Components whose version has not changed have empty lines, so the text is empty when nothing
    // needs converting. The former settings can then go at once, without a script.
    if (strScript.empty())
    {
        return ForgetFormerSettings();
    }
    // Must stay behind the conversions: until they are done, the former settings are what a start
    // can fall back on.
    strScript += GetForgettingCommand().View();
    VornMakeRepositoryDir(eSTORAGE_TYPE_VOLATILE, eSTORAGE_CLASS_VARIABLE, eSTORAGE_ENTITY_COMPONENTS, "CP_Conf");
    const CString strPath = VornGetRepositoryPath(eSTORAGE_TYPE_VOLATILE, eSTORAGE_CLASS_VARIABLE,
                                                  eSTORAGE_ENTITY_COMPONENTS, "CP_Conf", "post_conf.ash");
    // The file must exist before chmod() can make it executable for its owner. If either step
    // fails, Work() fails too, and the former settings have not been dropped.
    return JxSucceeded(ReplaceFile(strPath, strScript)) && chmod(RootedPath(strPath).c_str(), S_IRWXU) == 0;
}

} // namespace

CBackupJob::CBackupJob(CConfService& rService)
    : CLockingJob("Backup", "Backup Thread", rService),
      m_transferring("BackupTransfering", *this, true, m_request.m_transfer, m_blobContent,
                     [this](bool b) { OnTransferred(b); })
{
}

// One part that cannot be exported fails the whole backup, so that no incomplete image is
// uploaded.
bool CBackupJob::Work()
{
    std::vector<SUnitPart> vecParts;
    if (!ListUnitParts(m_rService, vecParts))
    {
        return false;
    }
    // Read once, so that the flag in the image and the files of the parts agree even if the
    // setting changes meanwhile.
    const bool bWithCertificates = m_rService.GetProvision().IsImageBackupWithCertificates();
    BeginImage(m_blobContent, GetUnitConfigHeader(EConfigHeader::eIMAGE), bWithCertificates);
    for (const SUnitPart& rstPart : vecParts)
    {
        const auto spConfig = QuerySettings(m_rService, rstPart);
        SRestoreData stData{rstPart.m_strComponent, rstPart.m_uVersion, {}, {}};
        // The order counts: the null check guards the exports, and these fill stData before it is
        // appended. Boards are not asked for certificates, and Apply() imports none for them.
        if (m_working.IsStopWanted() || spConfig == nullptr || JxFailed(spConfig->ExportConfigS(stData.m_blobConfig)) ||
            (bWithCertificates && !rstPart.IsBoard() &&
             JxFailed(spConfig->ExportExternalFileS(uCERTIFICATES, stData.m_vecExternalFiles))) ||
            !AppendImagePart(m_blobContent, rstPart.m_strTextKey, stData))
        {
            return false;
        }
    }
    EndImage(m_blobContent);
    return true;
}

void CBackupJob::OnFailed()
{
    m_rService.GetDatabase().Set(&SValues::m_nImageBackupStatus, nFAILED);
    m_rService.Notify(ms_stBACKUP_FAILED);
}

// A finished image is not a success yet: the status waits for the end of the upload.
void CBackupJob::OnTransferred(bool bSuccess)
{
    m_rService.GetDatabase().Set(&SValues::m_nImageBackupStatus, bSuccess ? CConfDatabase::nRESULT_SUCCEEDED : nFAILED);
    m_rService.Notify(bSuccess ? ms_stBACKUP_SUCCESS : ms_stBACKUP_FAILED);
    End();
}

CRestoreJob::CRestoreJob(CConfService& rService)
    : CLockingJob("Restore", "Restore Thread", rService),
      m_transferring("RestoreTransfering", *this, false, m_request.m_transfer, m_blobContent,
                     [this](bool b) { OnTransferred(b); })
{
    // A restore begins with the download. OnTransferred() goes on to the locking only with an
    // image that could be parsed.
    SetInitialState(m_transferring);
}

void CRestoreJob::EntryAction()
{
    // Has to stand in the request before the download begins. The limit is 16 * 1024 * 1024 =
    // 16777216 bytes.
    m_request.m_transfer.m_uMaxFileSize = uMAX_IMAGE_SIZE;
}

// Nothing may be left for the next restore: with m_bApplied still true, StaysLocked() would hold
// the lock and OnUnlocked() would restart the unit even if Fits() had refused the image.
void CRestoreJob::ExitAction()
{
    m_stImage = {};
    m_bApplied = false;
    CLockingJob::ExitAction();
}

void CRestoreJob::OnTransferred(bool bSuccess)
{
    if (bSuccess && ParseImage(m_blobContent.View(), m_stImage))
    {
        // Work() reads only m_stImage, so the text need not take up memory during the restore.
        m_blobContent = CBlob();
        TransitionTo(m_scmLocking);
        return;
    }
    if (bSuccess)
    {
        m_rService.Notify(ms_stBAD_FILE);
    }
    // With a deferred stop the status keeps its earlier value, while the failure is still
    // notified.
    if (!m_rService.IsStopDeferred())
    {
        m_rService.GetDatabase().Set(&SValues::m_nImageRestoreStatus, nLOAD_FAILED);
    }
    m_rService.Notify(CConfService::ms_stRESTORE_FAILED);
    End();
}

bool CRestoreJob::Work()
{
    std::vector<SUnitPart> vecParts;
    // The order keeps a refusal harmless: nothing is replaced until the list is whole, the image
    // fits and the present settings are kept.
    if (!ListUnitParts(m_rService, vecParts) || !Fits(vecParts) || !KeepPresentSettings())
    {
        return false;
    }
    // From here on the unit restarts, and unless all settings have been replaced, the present ones come back then.
    m_bApplied = true;
    CConversions mapConversions;
    for (const SUnitPart& rstPart : vecParts)
    {
        // A stop between two parts leaves a mixture of old and new settings, so it has to count as
        // a failure here.
        if (m_working.IsStopWanted())
        {
            return false;
        }
        if (!Apply(rstPart, mapConversions))
        {
            m_rService.Notify(ms_stPART_FAILED, {rstPart.m_strTextKey});
            return false;
        }
    }
    return ConvertAndForgetFormerSettings(mapConversions);
}

bool CRestoreJob::Fits(const std::vector<SUnitPart>& rvecParts) const
{
    // An image without the main board's part counts as one of another platform. An empty list ends
    // here as well, since none_of() is true for it.
    if (std::ranges::none_of(rvecParts, [this](const SUnitPart& rst) {
            return rst.m_bMainBoard && m_stImage.m_mapParts.contains(rst.m_strTextKey);
        }))
    {
        m_rService.Notify(ms_stPLATFORM_MISMATCH);
        return false;
    }
    // Without its settings a unit may be out of reach: the network's are among them.
    const auto it = std::ranges::find_if_not(rvecParts, [this](const SUnitPart& rst) { return IsReadable(rst); });
    if (it != rvecParts.end())
    {
        m_rService.Notify(it->IsBoard() ? ms_stBOARD_VERSION : ms_stSERVICE_VERSION, {it->m_strTextKey});
    }
    return it == rvecParts.end();
}

bool CRestoreJob::KeepPresentSettings() const
{
    // Comes first so that the kept settings include the latest changes.
    SaveSettings();
    const bool bKept = KeepFormerSettings();
    if (!bKept)
    {
        m_rService.Notify(ms_stNO_ROOM);
    }
    return bKept;
}

// A part that the image lacks passes, as Apply() resets it. Otherwise the version must be known
// and not newer: on a unit with 100023032, 100023000 passes, while 100023033 and 0 are refused.
bool CRestoreJob::IsReadable(const SUnitPart& rstPart) const
{
    const auto it = m_stImage.m_mapParts.find(rstPart.m_strTextKey);
    return it == m_stImage.m_mapParts.end() ||
           (it->second.m_uComponentVersion != 0 && it->second.m_uComponentVersion <= rstPart.m_uVersion);
}

// Replaces the settings of one part and notes the conversion for its component. After a failure
// the part may be half replaced, which is why Work() sets m_bApplied before the first call.
bool CRestoreJob::Apply(const SUnitPart& rstPart, CConversions& rmapConversions)
{
    const auto spConfig = QuerySettings(m_rService, rstPart);
    if (spConfig == nullptr)
    {
        return false;
    }
    const bool bBoard = rstPart.IsBoard();
    const auto it = m_stImage.m_mapParts.find(rstPart.m_strTextKey);
    if (it == m_stImage.m_mapParts.end())
    {
        m_rService.Notify(bBoard ? ms_stBOARD_ABSENT : ms_stSERVICE_ABSENT, {rstPart.m_strTextKey});
        return JxSucceeded(spConfig->ResetConfigS());
    }
    const SRestoreData& rstData = it->second;
    if (JxFailed(spConfig->ImportConfigS(rstData.m_blobConfig)))
    {
        return false;
    }

    // A component's first service decides.
    const CString& rstrComponent = bBoard ? rstPart.m_strTextKey : rstPart.m_strComponent;
    const uint32_t uFrom = bBoard ? rstData.m_uComponentVersion : GetFormerVersion(rstrComponent, rstData);
    const CString strScript = VornGetRepositoryPath(eSTORAGE_TYPE_PERSISTENT, eSTORAGE_CLASS_INSTALL,
                                                    bBoard ? eSTORAGE_ENTITY_HW_COMPONENTS : eSTORAGE_ENTITY_COMPONENTS,
                                                    rstrComponent.CStr(), "convert_config.ash");
    // Script, old version and new version make up one command. The line break is needed because
    // the lines are joined as they are.
    const CString strLine = CString(RootedPath(strScript)) + ' ' + CVornService::ConvertVersionToString(uFrom) + ' ' +
                            CVornService::ConvertVersionToString(rstPart.m_uVersion) + '\n';
    // An unchanged version is entered too, as an empty line: try_emplace() then keeps a later
    // service of the same component from adding a conversion.
    rmapConversions.try_emplace(rstrComponent, uFrom == rstPart.m_uVersion ? CString() : strLine);

    return bBoard || !m_stImage.m_bIncludesCertificates ||
           JxSucceeded(spConfig->ImportExternalFileS(uCERTIFICATES, rstData.m_vecExternalFiles));
}

// If a service was saved under CP_A with version 5 and now belongs to CP_B, its 5 says nothing
// about CP_B. The version comes from a part saved under CP_B, say 7. If there is none, the result
// is 0, and Apply() writes a conversion that starts from 0.
uint32_t CRestoreJob::GetFormerVersion(const CString& rstrComponent, const SRestoreData& rstService) const
{
    if (rstService.m_strComponentName.IsEmpty() || rstService.m_strComponentName == rstrComponent)
    {
        return rstService.m_uComponentVersion;
    }
    const auto it = std::ranges::find_if(
        m_stImage.m_mapParts, [&](const auto& rPair) { return rPair.second.m_strComponentName == rstrComponent; });
    return it == m_stImage.m_mapParts.end() ? 0 : it->second.m_uComponentVersion;
}

void CRestoreJob::OnFailed()
{
    m_rService.GetDatabase().Set(&SValues::m_nImageRestoreStatus, nFAILED);
    m_rService.Notify(CConfService::ms_stRESTORE_FAILED);
}

void CRestoreJob::OnUnlocked(bool bSuccess)
{
    if (bSuccess)
    {
        m_rService.GetDatabase().Set(&SValues::m_nImageRestoreStatus, CConfDatabase::nRESULT_SUCCEEDED);
        m_rService.Notify(ms_stRESTORE_SUCCESS);
        GetEventDispatcher<CUnitManagementEventDispatcher>().EvConfigurationRestoredA();
    }
    // Also reached after a failure, since replaced settings need the restart to be completed or
    // taken back. A restore refused before m_bApplied was set ends without one.
    if (const auto spPcm = QueryCtrl<IPcmCtrl>("Pcm"); m_bApplied && JX_ASSERT(spPcm != nullptr))
    {
        spPcm->ShutdownA();
    }
    End();
}

} // namespace JxTech
