#pragma once

#include "Cap/CVector.h"
#include "ECom/IEComUnknown.h"

#include <string_view>

namespace JxTech
{

class CBlob;
class CXmlElement;
class IXmlDocument;
struct SNamespace;

// Is told of each change of a tree that was made with notification, right after it. Null stands for no
// namespace. What an event names lives until the call returns.
class IXmlDocumentMgr
{
public:
    virtual void EvElementCreated(IXmlDocument& rDocument, CXmlElement& rElement) {}
    // The element has already left its parent, where it was the child with this index.
    virtual void EvElementDeleted(IXmlDocument& rDocument, CXmlElement& rElement, CXmlElement& rParent, unsigned uIndex)
    {
    }
    virtual void EvElementCopied(IXmlDocument& rDocument, CXmlElement& rElement) {}
    virtual void EvElementRenamed(IXmlDocument& rDocument, CXmlElement& rElement) {}
    virtual void EvElementValueChanged(IXmlDocument& rDocument, CXmlElement& rElement) {}
    virtual void EvAttributeAppended(IXmlDocument& rDocument, CXmlElement& rElement, const SNamespace* pstNamespace,
                                     const char* pszName, const char* pszValue)
    {
    }
    virtual void EvAttributeDeleted(IXmlDocument& rDocument, CXmlElement& rElement, const SNamespace* pstNamespace,
                                    const char* pszName)
    {
    }
    virtual void EvAttributeUpdated(IXmlDocument& rDocument, CXmlElement& rElement, const SNamespace* pstNamespace,
                                    const char* pszName, const char* pszValue)
    {
    }
    virtual void EvNamespaceDeclared(IXmlDocument& rDocument, CXmlElement& rElement, const SNamespace& rstNamespace) {}
    virtual void EvNamespaceUpdated(IXmlDocument& rDocument, CXmlElement& rElement, const SNamespace& rstNamespace) {}
    virtual void EvNamespaceDeleted(IXmlDocument& rDocument, CXmlElement& rElement, const SNamespace& rstNamespace) {}

protected:
    ~IXmlDocumentMgr() = default;
};

// Is told after each change, whatever it was.
class IXmlDocumentChangeMgr
{
public:
    virtual void EvDocumentChanged(IXmlDocument& rDocument) = 0;

protected:
    ~IXmlDocumentChangeMgr() = default;
};

// A tree of XML elements with the memory it stands in. Made as the ECom class "CXmlDocument".
//
// One thread at a time uses a document and its elements. Allocator, dictionary and managers stay their
// owners' and outlive the document.
class IXmlDocument : public IEComUnknown
{
public:
    static constexpr SEComGuid ms_iid{"IXmlDocument"};

    // Elements, attributes, declarations and texts come from here instead of the heap. Once, before the first element.
    virtual JxResult SetAllocator(IAllocator* pAllocator) = 0;
    virtual IAllocator* GetAllocator() const = 0;

    // Texts in strcmp's order; names and namespaces found among them are not copied. Once.
    virtual JxResult SetDictionary(const CVector<const char*>* pvecpszDictionary) = 0;
    virtual const CVector<const char*>* GetDictionary() const = 0;

    // How names, prefixes and namespaces compare; at first case counts.
    virtual void SetCaseSensitive(bool bCaseSensitive) = 0;
    virtual bool IsCaseSensitive() const = 0;

    virtual void SetDocumentMgr(IXmlDocumentMgr* pMgr) = 0;
    virtual IXmlDocumentMgr* GetDocumentMgr() const = 0;
    virtual void SetChangeMgr(IXmlDocumentChangeMgr* pMgr) = 0;
    virtual IXmlDocumentChangeMgr* GetChangeMgr() const = 0;
    // A word for the document's user.
    virtual void SetOpaque(uintptr_t uOpaque) = 0;
    virtual uintptr_t GetOpaque() const = 0;

    // Without a namespace the prefix counts for nothing. Null when it fails.
    virtual CXmlElement* CreateRootElement(const char* pszNamespaceUri, const char* pszPrefix, const char* pszName) = 0;
    virtual CXmlElement* GetRootElement() const = 0;
    virtual void ReleaseRootElement() = 0;

    // Builds the tree of an empty document with the component "CXmlParser". What a failed text left stays
    // until the root is released.
    virtual JxResult Parse(std::string_view text) = 0;
    // Adds the tree to the end of the blob, in UTF-8.
    virtual JxResult Serialize(CBlob& rblob) = 0;

protected:
    ~IXmlDocument() = default;
};

inline constexpr SEComGuid CLSID_CXmlDocument{"CXmlDocument"};

} // namespace JxTech
