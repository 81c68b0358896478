#pragma once

#include "ECom/IEComUnknown.h"

#include <span>
#include <string_view>

namespace JxTech
{

// Receives the structure of a text, its namespaces resolved. Null stands for no namespace and no prefix.
class IXmlParserMgr
{
public:
    struct SAttribute
    {
        const char* m_pszNamespaceUri;
        const char* m_pszName;
        const char* m_pszValue;
    };
    struct SDeclaration
    {
        const char* m_pszPrefix;
        const char* m_pszNamespaceUri;
    };

    virtual void EvStartElement(const char* pszNamespaceUri, const char* pszName,
                                std::span<const SAttribute> attributes, std::span<const SDeclaration> namespaces) = 0;
    virtual void EvEndElement() = 0;
    virtual void EvCharacterData(std::string_view text) = 0;

protected:
    ~IXmlParserMgr() = default;
};

// The component with which a document reads text. Whoever wants documents parsed registers one as "CXmlParser".
class IXmlParser : public IEComUnknown
{
public:
    static constexpr SEComGuid ms_iid{"IXmlParser"};

    // Calls the manager in document order before it returns.
    virtual JxResult Parse(IXmlParserMgr* pMgr, std::string_view text) = 0;

protected:
    ~IXmlParser() = default;
};

inline constexpr SEComGuid CLSID_CXmlParser{"CXmlParser"};

} // namespace JxTech
