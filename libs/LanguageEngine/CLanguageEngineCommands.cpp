#include "LanguageEngine/CLanguageEngineCommands.h"

namespace JxTech
{

void CLanguageEngineCommands::ProcessText(std::string_view text, bool bAppendLineEnd, CMixValue* pResult)
{
    m_strText += text;
    if (bAppendLineEnd)
    {
        m_strText += '\n';
    }
    bool bGoOn = true;
    for (size_t uEnd; bGoOn && (uEnd = m_strText.find('\n', m_uPosition)) != m_strText.npos;)
    {
        std::string strLine = CleanLine(std::string_view(m_strText).substr(m_uPosition, uEnd - m_uPosition));
        m_uPosition = uEnd + 1;
        ++m_uLine;
        bGoOn = strLine.empty() || m_callbacks.Run(std::move(strLine), pResult);
    }
    m_strText.erase(0, m_uPosition);
    m_uPosition = 0;
}

void CLanguageEngineCommands::Reset()
{
    m_strText.clear();
    m_uPosition = 0;
    m_uLine = 0;
    m_callbacks.Reset();
}

bool CLanguageEngineCommands::IsBlank(std::string_view text)
{
    for (;;)
    {
        const size_t uEnd = text.find('\n');
        if (!CleanLine(text.substr(0, uEnd)).empty())
        {
            return false;
        }
        if (uEnd == text.npos)
        {
            return true;
        }
        text.remove_prefix(uEnd + 1);
    }
}

CString CLanguageEngineCommands::BuildName(const CVornConfigObjectId& rObject)
{
    CString strName = rObject.m_strObject;
    if (!rObject.m_strKey.IsEmpty())
    {
        strName += '[' + rObject.m_strKey + ']';
    }
    if (!rObject.m_strColumn.IsEmpty())
    {
        strName += '.' + rObject.m_strColumn;
    }
    return strName;
}

void CLanguageEngineCommands::BuildAssignationLine(const CVornConfigCommandId& rCommand, CString& rstrLine)
{
    const CString strName = rCommand.GetObject().m_strService + '.' + BuildName(rCommand.GetObject());
    CString strLine = rCommand.GetText();
    if (rCommand.GetKind() == CVornConfigCommandId::EKind::eCOMMAND)
    {
        strLine = strLine.IsEmpty() ? strName : strName + ' ' + strLine;
    }
    else if (rCommand.GetKind() == CVornConfigCommandId::EKind::eASSIGNMENT)
    {
        CVornConfigCommandId assignment = CVornConfigCommandId::Command({}, {});
        assignment.AddParam(strName, rCommand.GetText());
        strLine = assignment.GetText();
    }

    // One line, whatever is in it.
    std::string strEscaped;
    for (const char c : strLine.View())
    {
        c == '\n' ? strEscaped += "\\n" : strEscaped += c;
    }
    rstrLine = CString(std::string_view(strEscaped += "\r\n"));
}

} // namespace JxTech
