/*
 * Runs one line of the script language and turns its outcome into a text. The constructor does all
 * the work: the engine calls back into the On... methods, which either set an error or let Take
 * build the reply from the engine's answer and m_result. The getters then just report what was
 * found, including whether services move or the process ends, which the caller may have to wait
 * for.
 */
#include "main/played/CScriptLine.h"

#include "LanguageEngine/CLanguageEngineCommands.h"
#include "LanguageEngine/IConfCtrl.h"
#include "Services/IAaaCtrl.h"
#include "Services/IScmCtrl.h"

#include <optional>

namespace JxTech
{

namespace
{

std::string ToText(const CMixValue& rValue)
{
    CString strText;
    rValue.ConvertToString(&strText);
    return std::string(strText.View());
}

// A line for each row, the names of the columns first, with a tab between the cells.
std::string ToTable(const CMixValue& rRows)
{
    std::string strTable;
    for (const CMixValue& rRow : rRows.GetValueVector())
    {
        // The separator is nothing before the very first cell, a newline before the first cell of
        // a later row, and a tab after that. The rows (Name, State) and (Aaa, Up) become
        // "Name\tState\nAaa\tUp". A row that is no vector counts as a single cell.
        const char* pszBefore = strTable.empty() ? "" : "\n";
        for (const CMixValue& rCell :
             rRow.GetValueType() == eMIX_VT_VALUEVECTOR ? rRow.GetValueVector() : CVector{rRow})
        {
            strTable += std::exchange(pszBefore, "\t") + ToText(rCell);
        }
    }
    return strTable;
}

// None for what is no service, such as a board.
std::optional<IScmCtrl::EClass> FindServiceClass(const CString& rstrService)
{
    CVector<uint16_t> vecKeys;
    CVector<CString> vecNames;
    const auto spScm = QueryCtrl<IScmCtrl>("Scm");
    if (spScm != nullptr)
    {
        spScm->GetRegisteredServices(vecKeys, vecNames);
    }
    // Names and keys belong together by index. Without the service control both lists stay empty
    // and the answer is none.
    for (unsigned u = 0; u < vecNames.GetSize(); ++u)
    {
        if (IScmCtrl::EClass eClass;
            IsEqualNoCase(*vecNames[u], rstrService) && spScm->GetServiceClass(*vecKeys[u], eClass))
        {
            return eClass;
        }
    }
    return {};
}

std::string ExplainAbsence(const CString& rstrService)
{
    // A known service that is absent gives "error: Snmp does not run"; an unknown name is called
    // no service.
    return "error: " + std::string(rstrService.View()) +
           (FindServiceClass(rstrService) ? " does not run" : " is no service; see help");
}

} // namespace

CScriptLine::CScriptLine(std::string_view line)
{
    m_result.SetValueVector(); // Only what is read fills it.
    CLanguageEngineCommands(*this).ProcessText(line, true, &m_result);
}

bool CScriptLine::OnAssignResult(bool bAvailable, const CVornConfigObjectId& rObject, const CString&,
                                 const CVornConfigRequestInfo& rReply)
{
    // An assignment to Scm counts as moving services whatever the reply says; Take adds to this
    // flag and does not clear it.
    m_bMovesServices = IsEqualNoCase(rObject.m_strService, "Scm");
    return OnEvaluateResult(bAvailable, rObject, rReply);
}

bool CScriptLine::OnEvaluateResult(bool bAvailable, const CVornConfigObjectId& rObject,
                                   const CVornConfigRequestInfo& rReply)
{
    if (!bAvailable)
    {
        m_strReply = ExplainAbsence(rObject.m_strService);
        return true;
    }
    return Take(rReply, rObject.m_strService);
}

bool CScriptLine::OnAddAliasResult(bool, bool, const CString&, const CString&, const CVornConfigRequestInfo& rReply)
{
    return Take(rReply);
}

bool CScriptLine::OnRemoveAliasResult(const CString&, const CVornConfigRequestInfo& rReply)
{
    return Take(rReply);
}

bool CScriptLine::OnParseError()
{
    m_strReply = "error: this is no command and no line of a script; see help";
    return true;
}

// Also where scripts change nothing, whoever sits at the console may.
CString CScriptLine::GetRequesterName()
{
    CString strUser;
    if (const auto spAaa = QueryCtrl<IAaaCtrl>("Aaa"))
    {
        spAaa->GetBatchUserS(strUser);
    }
    // The name is also empty when the Aaa service is absent, so the console works without it.
    return strUser.IsEmpty() ? CString("admin") : strUser;
}

std::shared_ptr<IConfCtrl> CScriptLine::GetConfCtrl()
{
    return QueryCtrl<IConfCtrl>("Conf");
}

bool CScriptLine::Take(const CVornConfigRequestInfo& rReply, const CString& rstrService)
{
    m_bMovesServices = m_bMovesServices || rReply.m_bRestartServices;
    m_bEndsTheProcess = rReply.m_bStop;
    m_strReply = rReply.m_strText.View();
    // Lower severities are the graver ones. Errors are handled first, so that neither a value nor
    // a restart hint is added to them.
    if (rReply.m_eSeverity <= eSEV_ERROR)
    {
        m_strReply.insert(0, "error: ");
    }
    else if (m_result.GetValueType() != eMIX_VT_VALUEVECTOR)
    {
        // The value follows the text after a tab. CConsoleClient::DoAtPort relies on this when it
        // looks for "\tDown" at the end.
        m_strReply += '\t' + ToText(m_result);
    }
    else if (!m_result.GetValueVector().IsEmpty())
    {
        // A table replaces the text. An empty vector is what the constructor put there and means
        // that nothing was read.
        m_strReply = ToTable(m_result);
    }
    else if (rReply.m_bNeedRestart)
    {
        // A service of the user class can be restarted alone. For others, and where no class is
        // found, as with an alias that passes no service name, the hint is the restart through
        // Pcm.
        const bool bAlone = FindServiceClass(rstrService) == IScmCtrl::eCLASS_USER;
        m_strReply += bAlone ? " It is in force after \"Restart\"." : " It is in force after \"Pcm.Restart\".";
    }
    return true;
}

} // namespace JxTech
