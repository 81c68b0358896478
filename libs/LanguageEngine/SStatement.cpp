#include "LanguageEngine/SStatement.h"

#include "Mix/CTokenizer.h"
#include "Mix/CompareNames.h"

#include <cstring>

namespace JxTech
{

namespace
{

constexpr char szBLANKS[] = " \t\f\v\r";
constexpr char szQUOTES[] = "\"\"";
constexpr char szESCAPES[] = "\\";

// Each takes its part off the front of the text, and answers whether it is there.

bool Take(char*& rpszText, char c)
{
    const bool bThere = *rpszText == c;
    rpszText += bThere;
    return bThere;
}

bool TakeBlanks(char*& rpszText)
{
    const size_t uCount = std::strspn(rpszText, szBLANKS);
    rpszText += uCount;
    return uCount != 0;
}

bool TakeName(char*& rpszText, CString& rstrName)
{
    const size_t uLength = std::strspn(rpszText, "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789_");
    rstrName.Assign({rpszText, uLength});
    rpszText += uLength;
    return uLength != 0;
}

// Up to the bracket, which may also stand within quotes.
bool TakeKey(char*& rpszText, CString& rstrKey)
{
    static constexpr const char* apszSEPARATORS[] = {"]", nullptr};

    CTokenizer tokenizer(rpszText, apszSEPARATORS, szQUOTES, szESCAPES, nullptr, true);
    char* pszKey = nullptr;
    unsigned uLength = 0;
    const char* pszSeparator = nullptr;
    if (JxFailed(tokenizer.GetToken(&pszKey, &uLength, nullptr, &pszSeparator)) || pszKey == nullptr ||
        pszSeparator == nullptr)
    {
        return false;
    }
    rstrKey.Assign({pszKey, uLength});
    rpszText = pszKey + uLength + 1;
    return true;
}

// "Service.Object", "Service.Table.Column", "Service.Table[Column=value].Column", or one name.
bool TakeObject(char*& rpszText, CVornConfigObjectId& rObject)
{
    if (!TakeName(rpszText, rObject.m_strService))
    {
        return false;
    }
    if (!Take(rpszText, '.'))
    {
        return true;
    }
    if (!TakeName(rpszText, rObject.m_strObject))
    {
        return false;
    }
    const bool bKey = Take(rpszText, '[');
    if (bKey && !TakeKey(rpszText, rObject.m_strKey))
    {
        return false;
    }
    return Take(rpszText, '.') ? TakeName(rpszText, rObject.m_strColumn) : !bKey;
}

// "Name=Service.Table.Column"
bool TakeAlias(char*& rpszText, SStatement& rstStatement)
{
    rstStatement.m_eKind = SStatement::EKind::eADD_ALIAS;
    rstStatement.m_object = {};
    if (!TakeName(rpszText, rstStatement.m_strText))
    {
        return false;
    }
    TakeBlanks(rpszText);
    if (!Take(rpszText, '='))
    {
        return false;
    }
    TakeBlanks(rpszText);
    return TakeObject(rpszText, rstStatement.m_object) && rstStatement.m_object.m_strKey.IsEmpty() && *rpszText == '\0';
}

bool Parse(char* pszText, SStatement& rstStatement)
{
    if (!TakeObject(pszText, rstStatement.m_object))
    {
        return false;
    }
    const bool bBlanks = TakeBlanks(pszText);
    if (!rstStatement.m_object.m_strObject.IsEmpty() && Take(pszText, '='))
    {
        TakeBlanks(pszText);
        rstStatement.m_eKind = SStatement::EKind::eASSIGNMENT;
        const JxResult res = CTokenizer::Straighten(pszText, szQUOTES, szESCAPES, pszText);
        rstStatement.m_strText = pszText;
        return JxSucceeded(res);
    }
    if (*pszText != '\0' && !bBlanks)
    {
        return false;
    }
    if (rstStatement.m_object.m_strObject.IsEmpty())
    {
        if (CompareNames(rstStatement.m_object.m_strService, szSTATEMENT_ADD_ALIAS) == 0)
        {
            return TakeAlias(pszText, rstStatement);
        }
        if (CompareNames(rstStatement.m_object.m_strService, szSTATEMENT_REMOVE_ALIAS) == 0)
        {
            rstStatement.m_eKind = SStatement::EKind::eREMOVE_ALIAS;
            return TakeName(pszText, rstStatement.m_strText) && *pszText == '\0';
        }
    }
    rstStatement.m_strText = pszText;
    return true;
}

} // namespace

std::string CleanLine(std::string_view line)
{
    // Some editors begin a file with it, and a script may have been joined from several files.
    constexpr std::string_view BYTE_ORDER_MARK = "\xEF\xBB\xBF";
    line.remove_prefix(line.starts_with(BYTE_ORDER_MARK) ? BYTE_ORDER_MARK.size() : 0);

    std::string strClean;
    bool bQuoted = false;
    for (size_t u = 0; u < line.size(); ++u)
    {
        if (!bQuoted && line[u] == '#')
        {
            // "=#21" is a value without its quotes, and would empty the setting: an open quote has it refused.
            strClean += strClean.ends_with('=') ? "\"" : "";
            break;
        }
        if (line[u] == '"')
        {
            bQuoted = !bQuoted;
        }
        else if (bQuoted && line[u] == '\\' && u + 1 < line.size())
        {
            if (line[++u] == 'n')
            {
                strClean += '\n';
                continue;
            }
            strClean += '\\';
        }
        strClean += line[u];
    }
    strClean.erase(0, strClean.find_first_not_of(szBLANKS));
    strClean.erase(strClean.find_last_not_of(szBLANKS) + 1);
    return strClean;
}

std::optional<SStatement> ParseStatement(std::string strLine)
{
    // Longer texts have no room in a CString, and a NUL would end them early.
    SStatement stStatement;
    const bool bText = strLine.size() <= CString::uCSTRING_MAX_VALID_SIZE && strLine.find('\0') == strLine.npos;
    return bText && Parse(strLine.data(), stStatement) ? std::optional(stStatement) : std::nullopt;
}

} // namespace JxTech
