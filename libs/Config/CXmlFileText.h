#pragma once

#include "Config/ReplaceFile.h"
#include "Xml/XmlText.h"

#include <initializer_list>
#include <utility>

namespace JxTech
{

// Writes a service's own small XML files, an element on each line.
class CXmlFileText
{
public:
    explicit CXmlFileText(const std::string& rstrRoot) : m_strRoot(rstrRoot)
    {
        AddLine("<?xml version=\"1.0\" encoding=\"US-ASCII\" standalone=\"yes\"?>\n");
        AddLine('<' + rstrRoot + " VersionNumber=\"1\">");
    }

    void AddLine(std::string_view line) { m_strText.append(line) += '\n'; }

    void AddElement(const char* pszName, std::initializer_list<std::pair<const char*, std::string_view>> attributes)
    {
        (m_strText += '<') += pszName;
        for (const auto& [pszAttribute, value] : attributes)
        {
            ((m_strText += ' ') += pszAttribute) += "=\"";
            m_bValid &= AppendXmlEscaped(m_strText, value, eXML_APOSTROPHE | eXML_BLANKS | eXML_NON_ASCII);
            m_strText += '"';
        }
        AddLine("/>");
    }

    std::string GetText() const { return m_strText + "</" + m_strRoot + ">\n"; }

    // The old file stays when the new one could not be read again.
    JxResult Save(const CString& rstrPath) const
    {
        return m_bValid && JxSucceeded(ReplaceFile(rstrPath, GetText())) ? resS_OK : resFE_FAIL;
    }

private:
    const std::string m_strRoot;
    std::string m_strText;
    bool m_bValid = true;
};

} // namespace JxTech
