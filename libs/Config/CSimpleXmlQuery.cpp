/*
 * Keeps the text of one XML file in memory and answers questions for single attributes. ReadFile
 * has to come first; each query then parses the text again with a finder of its own, so queries
 * share no state but the text.
 */
#include "Config/CSimpleXmlQuery.h"

#include "Config/ReplaceFile.h"
#include "Xml/CXmlParser.h"

namespace JxTech
{

namespace
{

class CFinder final : public IXmlParserHandler
{
public:
    CFinder(std::string_view element, std::string_view attribute, CString& rstrValue)
        : m_element(element), m_attribute(attribute), m_rstrValue(rstrValue)
    {
    }
    JxResult GetResult() const { return m_res; }

private:
    void EvXmlParserHandlerStartElement(const char* pszName, const CXmlAttributes& rAttributes, size_t) override
    {
        // Only the first element of the name counts, even if it lacks the attribute and a later
        // one has it.
        if (m_bElementFound || m_element != pszName)
        {
            return;
        }
        m_bElementFound = true;
        if (const char* const pszValue = rAttributes.Find(m_attribute))
        {
            m_res = m_rstrValue.Assign(pszValue);
        }
    }

    const std::string_view m_element;
    const std::string_view m_attribute;
    CString& m_rstrValue;
    bool m_bElementFound = false;
    JxResult m_res = resFE_FAIL;
};

} // namespace

JxResult CSimpleXmlQuery::ReadFile(const CString& rstrPath, unsigned uMaxSize)
{
    // Cleared first, so that after a failed read no query answers from the former file.
    m_strText.clear();
    std::string strText;
    if (!ReadWholeFile(rstrPath, strText, uMaxSize))
    {
        return resFE_FAIL;
    }
    m_strText = std::move(strText);
    return resS_OK;
}

JxResult CSimpleXmlQuery::GetAttribute(const char* pszElement, const char* pszAttribute, CString& rstrValue) const
{
    rstrValue.EraseAll();
    CFinder finder(pszElement, pszAttribute, rstrValue);
    // The finder's result decides, not the parser's: a value found ahead of a fault in the text
    // still counts.
    CXmlParser().Parse(&finder, m_strText);
    return finder.GetResult();
}

} // namespace JxTech
