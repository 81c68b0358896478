#pragma once

#include "ECom/IEComUnknown.h"
#include "Xml/XmlText.h"

#include <functional>
#include <type_traits>

namespace JxTech
{

class CBlob;

// Writes XML from structural calls: it closes start tags, indents, escapes every value and remembers the
// names of the open elements. Made as the ECom class "CXmlWriter".
//
// A null prefix is none. Calls that do not fit the place in the document fail and write nothing.
class IXmlGenericWriter : public IEComUnknown
{
public:
    static constexpr SEComGuid ms_iid{"IXmlGenericWriter"};

    using FOutput = std::function<JxResult(std::string_view text)>;

    // What stands before the first element.
    enum EDocumentType : unsigned
    {
        eNO_DECLARATION = 0,
        eDECLARATION = 1
    };

    // One document at a time. The text goes to the end of the blob, which stays the caller's and must live
    // until EndDocument, or piece by piece to a function. With eEOL_NONE nothing is indented either.
    virtual JxResult StartDocument(CBlob* pBlob, const char* pszEncoding, EEolMode eEolMode,
                                   unsigned uDocumentType) = 0;
    virtual JxResult StartDocument(FOutput output, const char* pszEncoding, EEolMode eEolMode,
                                   unsigned uDocumentType) = 0;
    // Refused while elements are open.
    virtual JxResult EndDocument() = 0;

    virtual JxResult StartElement(const char* pszPrefix, const char* pszName) = 0;
    // Both only right after StartElement.
    virtual JxResult DeclareNamespace(const char* pszPrefix, const char* pszNamespaceUri) = 0;
    virtual JxResult WriteAttribute(const char* pszPrefix, const char* pszName, const char* pszValue) = 0;
    virtual JxResult WriteValue(const char* pszText) = 0;
    // An element without content becomes an empty-element tag, unless the end tag is forced.
    virtual JxResult EndElement(bool bForceEndTag) = 0;

    template <typename T>
    requires(std::is_arithmetic_v<T>) JxResult WriteAttribute(const char* pszPrefix, const char* pszName, T value)
    {
        return WriteAttribute(pszPrefix, pszName, std::to_string(value).c_str());
    }
    template <typename T>
    requires(std::is_arithmetic_v<T>) JxResult WriteValue(T value) { return WriteValue(std::to_string(value).c_str()); }

protected:
    ~IXmlGenericWriter() = default;
};

inline constexpr SEComGuid CLSID_CXmlWriter{"CXmlWriter"};

} // namespace JxTech
