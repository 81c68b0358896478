/*
 * Turns the unit's current settings into a script and uploads it. Work collects the script in
 * m_blobContent while the unit is locked; OnUnlocked starts the upload once the lock is gone, and
 * OnTransferred records how it ended. m_request says which part is wanted and where the script
 * goes, and both members stay filled until ExitAction. The order of sections matters, because a
 * unit runs the script from top to bottom.
 */
#include "ConfImages/CExportJob.h"

#include "Cap/Text.h"
#include "ConfBase/UnitText.h"
#include "Config/CVornCatalogManager.h"
#include "LanguageEngine/CLanguageEngineCommands.h"
#include "Time/FormatLocalTime.h"

#include <algorithm>

namespace JxTech
{

namespace
{

using SValues = CConfDatabase::SValues;

constexpr SVornMsgInfo ms_stSUCCESS{"ScriptExportSuccess", 4600, eSEV_INFO};
constexpr SVornMsgInfo ms_stFAILED{"ScriptExportFailed", 4900, eSEV_ERROR};
constexpr SVornMsgInfo ms_stNO_SUCH_PART{"ScriptExportUnknownService", 4950, eSEV_ERROR};

// As the status object shows them.
constexpr int32_t nEXPORT_FAILED = 300;
// Tells a failed upload from an export that failed before it.
constexpr int32_t nTRANSFER_FAILED = 400;

// In the catalog.
constexpr uint16_t uREBOOT_TEXT = 50000;
constexpr uint16_t uRESTART_TEXT = 50100;

} // namespace

// The transfer step keeps references to the request and the content, which are members of the base
// classes and so exist before it.
CExportJob::CExportJob(CConfService& rService)
    : CLockingJob("Export", "Export Thread", rService),
      m_transferring("ExportTransfering", *this, true, m_request.m_transfer, m_blobContent,
                     [this](bool b) { OnTransferred(b); })
{
}

void CExportJob::EntryAction()
{
    m_rService.GetProvision().SetScriptsCurrentExportState(IConfProvision::eJOB_RUNNING);
}

void CExportJob::ExitAction()
{
    m_rService.GetProvision().SetScriptsCurrentExportState(IConfProvision::eJOB_IDLE);
    // The base empties the request and the content, so that the next export does not append to
    // this script.
    CLockingJob::ExitAction();
}

// Writes the header, the boards, a reboot, the services, and a restart of services. If port
// settings were put aside, they follow with a reboot of their own. A false return makes the job
// fail, and the unfinished script is not uploaded.
bool CExportJob::Work()
{
    const CString strReboot = MakeTrailer(uREBOOT_TEXT, "Conf.RebootIfNeeded");
    std::vector<SUnitPart> vecParts;
    std::string strDeferred;

    m_blobContent.Append(GetUnitConfigHeader(EConfigHeader::eSCRIPT));
    if (!ListUnitParts(m_rService, vecParts))
    {
        return false;
    }
    if (std::ranges::none_of(vecParts, [this](const SUnitPart& rst) { return IsWanted(rst); }))
    {
        // An empty script would pass for the settings of a mistyped name.
        m_rService.Notify(ms_stNO_SUCH_PART, {m_request.m_strServiceName});
        return false;
    }
    // Components register in any order, but two exports are to be compared. The networks come first: a unit that runs
    // the script must know them before others name them.
    std::ranges::stable_sort(vecParts, {}, [](const SUnitPart& rst) {
        // False sorts before true, so "CP_Bni" leads and the others follow by name. Parts of the
        // same component keep the order in which they were listed.
        return std::pair(rst.m_strComponent != "CP_Bni", rst.m_strComponent);
    });
    if (!AppendSections(vecParts, true, strDeferred))
    {
        return false;
    }
    m_blobContent.Append(strReboot);
    if (!AppendSections(vecParts, false, strDeferred))
    {
        return false;
    }
    m_blobContent.Append(MakeTrailer(uRESTART_TEXT, "Scm.RestartRequiredServices"));
    if (!strDeferred.empty())
    {
        // The reboot is repeated because the lines put aside come after the first one.
        m_blobContent.Append(strDeferred.append(strReboot.View()));
    }
    return JxSucceeded(m_blobContent.Append("\r\n###################### END ######################\r\n"));
}

bool CExportJob::IsWanted(const SUnitPart& rstPart) const
{
    const CString& rstrWanted = m_request.m_strServiceName;
    // Case does not matter, and "All" matches each part.
    return IsEqualNoCase(rstrWanted, "All") || IsEqualNoCase(rstrWanted, rstPart.m_strTextKey);
}

// What a board's ports are used for is deferred: it comes last of all.
bool CExportJob::AppendSections(const std::vector<SUnitPart>& rvecParts, bool bBoards, std::string& rstrDeferred)
{
    for (const SUnitPart& rstPart : rvecParts)
    {
        // Work calls this once for boards and once for the rest, so each part is written in one of
        // the two passes.
        if (rstPart.IsBoard() != bBoards || !IsWanted(rstPart))
        {
            continue;
        }
        const auto spConfig = QuerySettings(m_rService, rstPart);
        CVector<CVornConfigCommandId> vecLines;
        // The wish to stop is looked at before each part is exported. A part without settings ends
        // the export, since a script with a gap would look complete.
        if (m_working.IsStopWanted() || spConfig == nullptr ||
            JxFailed(spConfig->ExportCurrentConfigS(m_request.m_strCredentials, !m_request.m_bModifiedOnly, vecLines)))
        {
            return false;
        }
        CString strHeading = "\r\n# " + rstPart.m_strTextKey + (bBoards ? " Hardware\r\n" : " Service\r\n");
        m_blobContent.Append(strHeading);
        for (const CVornConfigCommandId& rCommand : vecLines)
        {
            CString strLine;
            CLanguageEngineCommands::BuildAssignationLine(rCommand, strLine);
            if (bBoards && rCommand.GetObject().m_strObject.View().find("PortsConfiguration") != std::string_view::npos)
            {
                // The first such line takes a copy of the heading along, and erasing it keeps the
                // next ones from repeating it. With two port lines the deferred text holds one
                // heading and two assignments.
                rstrDeferred.append(strHeading.View()).append(strLine.View());
                strHeading.EraseAll();
            }
            else
            {
                m_blobContent.Append(strLine);
            }
        }
    }
    return true;
}

CString CExportJob::MakeTrailer(uint16_t uText, const char* pszCommand) const
{
    // The catalog text becomes a comment line, and the command stands on the line below it.
    return "\r\n# " +
           CVornCatalogManager::Instance()->GetUiDisplayText(m_rService.GetComponentTextKey(), CConfService::szTEXT_KEY,
                                                             uText, m_rService.GetCatalogEntity()) +
           "\r\n" + pszCommand + "\r\n";
}

void CExportJob::OnFailed()
{
    m_rService.GetDatabase().Set(&SValues::m_nScriptsExportResult, nEXPORT_FAILED);
    m_rService.Notify(ms_stFAILED);
}

void CExportJob::OnUnlocked(bool bSuccess)
{
    if (!bSuccess)
    {
        End();
        return;
    }
    // The unit is free by now, so a slow server does not keep it locked.
    m_rService.GetProvision().SetScriptsCurrentExportState(IConfProvision::eJOB_TRANSFERRING);
    TransitionTo(m_transferring);
}

void CExportJob::OnTransferred(bool bSuccess)
{
    if (bSuccess)
    {
        // Set on success only, so after a failure the date still tells of the last good export. It
        // goes before the result because a date alone does not ask for a save.
        m_rService.GetDatabase().SetDateTime(&SValues::m_strScriptsExportDateTime, FormatLocalTime(CTime(true)));
    }
    m_rService.GetDatabase().Set(&SValues::m_nScriptsExportResult,
                                 bSuccess ? CConfDatabase::nRESULT_SUCCEEDED : nTRANSFER_FAILED);
    m_rService.Notify(bSuccess ? ms_stSUCCESS : ms_stFAILED);
    End();
}

} // namespace JxTech
