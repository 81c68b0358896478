#include "Config/CVornConfigId.h"

#include <algorithm>

namespace JxTech
{

namespace
{

// As commands and scripts read it: quotes only where needed, and escapes within them.
CString Quote(std::string_view text)
{
    constexpr std::string_view meaningful = "\"\\='#,[]";
    const auto isPlain = [&](char c) { return c > ' ' && c <= '~' && meaningful.find(c) == meaningful.npos; };
    if (!text.empty() && std::ranges::all_of(text, isPlain))
    {
        return CString(text);
    }
    std::string strQuoted = "\"";
    for (const char c : text)
    {
        if (c == '"' || c == '\\')
        {
            strQuoted += '\\';
        }
        strQuoted += c;
    }
    return CString(std::string_view(strQuoted += '"'));
}

} // namespace

CVornConfigCommandId CVornConfigCommandId::Command(const CString& rstrService, const CString& rstrObject,
                                                   const CString& rstrPrimitive)
{
    CVornConfigCommandId id;
    id.m_eKind = EKind::eCOMMAND;
    id.m_object = {rstrService, rstrObject, rstrPrimitive, {}};
    return id;
}

CVornConfigCommandId CVornConfigCommandId::Assignment(const CVornConfigObjectId& rObject, const CString& rstrValue)
{
    CVornConfigCommandId id;
    id.m_eKind = EKind::eASSIGNMENT;
    id.m_object = rObject;
    id.m_strText = rstrValue;
    return id;
}

CVornConfigCommandId CVornConfigCommandId::Text(const CString& rstrLine)
{
    CVornConfigCommandId id;
    id.m_strText = rstrLine;
    return id;
}

void CVornConfigCommandId::AddParam(const CString& rstrName, const CString& rstrValue)
{
    if (!m_strText.IsEmpty())
    {
        m_strText += ' ';
    }
    m_strText += rstrName;
    m_strText += '=';
    m_strText += Quote(rstrValue);
}

void CVornConfigCommandId::AddParam(const CString& rstrName, uint32_t uValue)
{
    CString strValue;
    strValue.Format(0, "%u", uValue);
    AddParam(rstrName, strValue);
}

} // namespace JxTech
