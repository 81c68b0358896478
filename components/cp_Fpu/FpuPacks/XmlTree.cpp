#include "FpuPacks/XmlTree.h"

#include "Cap/Text.h"
#include "Xml/CXmlParser.h"
#include "Xml/IXmlParserHandler.h"
#include "Xml/XmlText.h"

#include <algorithm>

namespace JxTech
{

namespace
{

constexpr size_t uMAX_DEPTH = 16;

class CTreeBuilder final : public IXmlParserHandler
{
public:
    void EvXmlParserHandlerStartElement(const char* pszName, const CXmlAttributes& rAttributes, size_t) override
    {
        m_bTooDeep |= m_vecOpen.size() > uMAX_DEPTH;
        if (m_bTooDeep)
        {
            return;
        }
        SXmlNode& rstNode = m_vecOpen.back()->m_vecChildren.emplace_back();
        rstNode.m_strName = pszName;
        for (const SXmlAttribute& rst : rAttributes)
        {
            rstNode.m_vecAttributes.emplace_back(rst.m_pszName, rst.m_pszValue);
        }
        m_vecOpen.push_back(&rstNode);
    }

    void EvXmlParserHandlerEndElement(const char*, size_t) override
    {
        if (!m_bTooDeep)
        {
            m_vecOpen.pop_back();
        }
    }

    void EvXmlParserHandlerCharacterData(std::string_view text) override { m_vecOpen.back()->m_strText += text; }

    SXmlNode m_stDocument;
    std::vector<SXmlNode*> m_vecOpen{&m_stDocument};
    bool m_bTooDeep = false;
};

} // namespace

const std::string* SXmlNode::Find(std::string_view attribute) const
{
    const auto it = std::ranges::find_if(m_vecAttributes, [&](const auto& rPair) { return rPair.first == attribute; });
    return it == m_vecAttributes.end() ? nullptr : &it->second;
}

std::string SXmlNode::Get(std::string_view attribute) const
{
    const std::string* const pstrValue = Find(attribute);
    return pstrValue == nullptr ? "" : *pstrValue;
}

std::string SXmlNode::GetText() const
{
    return std::string(Trim(m_strText, " \t\r\n"));
}

bool ReadXmlTree(std::string_view text, SXmlNode& rstRoot)
{
    CTreeBuilder builder;
    const JxResult res = CXmlParser().Parse(&builder, text);
    if (builder.m_stDocument.m_vecChildren.empty())
    {
        return false;
    }
    rstRoot = std::move(builder.m_stDocument.m_vecChildren.front());
    return JxSucceeded(res) && !builder.m_bTooDeep;
}

std::string ToXmlText(std::string_view text)
{
    std::string strEscaped;
    if (AppendXmlEscaped(strEscaped, text, eXML_BLANKS | eXML_NON_ASCII))
    {
        return strEscaped;
    }
    std::string strPrintable(text);
    std::ranges::replace_if(
        strPrintable, [](char c) { return c < ' ' || c > '~'; }, '?');
    return ToXmlText(strPrintable);
}

} // namespace JxTech
