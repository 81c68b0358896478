#include "main/played/CScriptLine.h"

#include "LanguageEngine/CLanguageEngineCommands.h"
#include "LanguageEngine/IConfCtrl.h"
#include "Services/IScmCtrl.h"

#include <algorithm>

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
        const char* pszBefore = strTable.empty() ? "" : "\n";
        for (const CMixValue& rCell :
             rRow.GetValueType() == eMIX_VT_VALUEVECTOR ? rRow.GetValueVector() : CVector{rRow})
        {
            strTable += std::exchange(pszBefore, "\t") + ToText(rCell);
        }
    }
    return strTable;
}

std::string ExplainAbsence(const CString& rstrService)
{
    CVector<uint16_t> vecKeys;
    CVector<CString> vecNames;
    if (const auto spScm = QueryCtrl<IScmCtrl>("Scm"))
    {
        spScm->GetRegisteredServices(vecKeys, vecNames);
    }
    const bool bKnown = std::ranges::any_of(vecNames, [&](const CString& r) { return IsEqualNoCase(r, rstrService); });
    return "error: " + std::string(rstrService.View()) + (bKnown ? " does not run" : " is no service; see help");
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
    return Take(rReply);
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

std::shared_ptr<IConfCtrl> CScriptLine::GetConfCtrl()
{
    return QueryCtrl<IConfCtrl>("Conf");
}

bool CScriptLine::Take(const CVornConfigRequestInfo& rReply)
{
    m_bMovesServices = m_bMovesServices || rReply.m_bRestartServices;
    m_bEndsTheProcess = rReply.m_bStop;
    m_strReply = rReply.m_strText.View();
    if (rReply.m_eSeverity <= eSEV_ERROR)
    {
        m_strReply.insert(0, "error: ");
    }
    else if (m_result.GetValueType() != eMIX_VT_VALUEVECTOR)
    {
        m_strReply += '\t' + ToText(m_result);
    }
    else if (!m_result.GetValueVector().IsEmpty())
    {
        m_strReply = ToTable(m_result);
    }
    else if (rReply.m_bNeedRestart)
    {
        m_strReply += " It is in force after \"Restart\".";
    }
    return true;
}

} // namespace JxTech
