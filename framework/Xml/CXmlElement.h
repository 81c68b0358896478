#pragma once

#include "Cap/CVector.h"
#include "Xml/IXmlDocument.h"
#include "Xml/XmlMemory.h"

#include <algorithm>
#include <span>

namespace JxTech
{

class IXmlGenericWriter;

// A namespace declaration, which stands on one element and is seen by all below it.
struct SNamespace
{
    CXmlText m_pszUri;
    CXmlText m_pszPrefix; // Null: the default namespace.
};

// Where a new element goes, seen from the element that creates it.
enum ECreatePosition : unsigned
{
    eCREATE_FIRST_SIBLING = 0,
    eCREATE_PREVIOUS_SIBLING = 1,
    eCREATE_NEXT_SIBLING = 2,
    eCREATE_LAST_SIBLING = 3,
    eCREATE_FIRST_CHILD = 4,
    eCREATE_LAST_CHILD = 5
};

// Whether a namespace has to be declared.
enum ENsDeclarationBehavior : unsigned
{
    eNSDECLARE_NONE = 0,        // Never.
    eNSDECLARE_FORCE = 1,       // Unless the declaring element has this very declaration.
    eNSDECLARE_OPTIMIZE = 2,    // Unless it is seen already; under another prefix when this one is taken.
    eNSDECLARE_CHECK_PREFIX = 3 // Unless the prefix stands for it already; not when it stands for another one.
};

// On which element it is declared.
enum ENsDeclarationPosition : unsigned
{
    eNSDECLPOS_NONE = 0,
    eNSDECLPOS_CURRENT = 1,
    eNSDECLPOS_PARENT = 2,
    eNSDECLPOS_ROOT = 3,
    eNSDECLPOS_NEW_ELEMENT = 4
};

// One kind of child in the order that an element's children must have. Both null: all that are not named.
struct SIdentificationInfo
{
    const char* m_pszNamespaceUri;
    const char* m_pszName;
};
inline constexpr SIdentificationInfo g_astANY_ORDER[] = {{nullptr, nullptr}};

// One element of a document's tree: its name and namespace, the declarations it carries, its attributes, and
// either a text value or child elements. Setting a value deletes the children, a new child the value.
//
// A null namespace URI means no namespace. Names are those without prefix. The operations with a last
// argument bNotify tell the document's managers of the change, unless it is false; the others always do.
class CXmlElement
{
public:
    explicit CXmlElement(IXmlDocument& rDocument);
    ~CXmlElement();
    CXmlElement(const CXmlElement&) = delete;
    CXmlElement& operator=(const CXmlElement&) = delete;

    // An element outside the tree, made without notification. Null without a document or memory.
    static CXmlPtr<CXmlElement> AllocateElement(IXmlDocument* pDocument, const SNamespace* pstNamespace,
                                                const char* pszName, const char* pszValue);

    IXmlDocument& GetXmlDocument() const { return m_rDocument; }
    const char* GetName() const { return m_pszName.get(); }
    const SNamespace* GetNamespace() const { return m_pstNamespace; }
    // Null: none.
    const char* GetValue() const { return m_pszValue.get(); }
    // A word for the element's user.
    void SetOpaque(uintptr_t uOpaque) { m_uOpaque = uOpaque; }
    uintptr_t GetOpaque() const { return m_uOpaque; }

    // Null where there is none.
    CXmlElement* GetParentElement() const { return m_pParent; }
    CXmlElement* GetNextSibling() const { return m_pNext.get(); }
    CXmlElement* GetPreviousSibling() const;
    CXmlElement* GetFirstSibling() { return m_pParent == nullptr ? this : m_pParent->m_pFirstChild.get(); }
    CXmlElement* GetLastSibling() { return m_pParent == nullptr ? this : m_pParent->m_pLastChild; }
    CXmlElement* GetChildElement(unsigned uIndex) const;
    unsigned GetNumChildElements() const;
    // Counted from 0 among the children of this name.
    CXmlElement* FindChildElement(const char* pszNamespaceUri, const char* pszName, unsigned uOccurrence) const;

    JxResult PrivateSetValue(const char* pszValue, bool bNotify = true);
    JxResult PrivateSetName(const char* pszName, bool bNotify = true);

    unsigned GetNumAttributes() const { return m_vecAttributes.GetSize(); }
    JxResult GetAttribute(unsigned uIndex, const char** ppszNamespaceUri, const char** ppszName,
                          const char** ppszValue) const;
    JxResult GetAttribute(const char* pszNamespaceUri, const char* pszName, const char** ppszValue) const;
    // Counted from 1. Behind the last one stands the last.
    JxResult GetAttributeAtPosition(unsigned uPosition, const char** ppszNamespaceUri, const char** ppszName,
                                    const char** ppszValue) const
    {
        return GetAttribute(std::min(uPosition, GetNumAttributes()) - 1, ppszNamespaceUri, ppszName, ppszValue);
    }
    // The namespace must be declared with a prefix. A second attribute of the same name is not refused.
    JxResult PrivateAppendAttribute(const char* pszNamespaceUri, const char* pszName, const char* pszValue,
                                    bool bNotify = true);
    // Updates the attribute, or appends it.
    JxResult PrivateSetAttribute(const char* pszNamespaceUri, const char* pszName, const char* pszValue,
                                 bool bNotify = true);
    JxResult SetAttribute(const char* pszNamespaceUri, const char* pszName, const char* pszValue)
    {
        return PrivateSetAttribute(pszNamespaceUri, pszName, pszValue);
    }
    JxResult UpdateAttribute(unsigned uIndex, const char* pszValue);
    JxResult UpdateAttribute(const char* pszNamespaceUri, const char* pszName, const char* pszValue);
    JxResult DeleteAttribute(unsigned uIndex);
    JxResult DeleteAttribute(const char* pszNamespaceUri, const char* pszName);

    // In a namespace that is seen at the new element's place. Null when it fails.
    CXmlElement* PrivateCreateElement(const char* pszNamespaceUri, const char* pszName, const char* pszValue,
                                      ECreatePosition ePosition, bool bNotify = true);
    // The same, with the namespace declared as needed.
    CXmlElement* PrivateCreateElement(const char* pszNamespaceUri, const char* pszPrefix, const char* pszName,
                                      const char* pszValue, ECreatePosition ePosition, ENsDeclarationBehavior eBehavior,
                                      ENsDeclarationPosition eDeclarationPosition, bool bNotify = true);

    // Takes the element with all below it out of the tree and frees it. The root is not deleted so.
    JxResult Delete() { return PrivateDelete(true); }
    JxResult PrivateDelete(bool bNotify);

    // Ends at the first failure, with the document unfinished.
    JxResult Serialize(IXmlGenericWriter& rWriter) const;

    // The declaration that a prefix (null: none) or a URI stands for here; null when there is none.
    const SNamespace* GetNamespaceByPrefix(const char* pszPrefix) const;
    const SNamespace* GetNamespaceByUri(const char* pszNamespaceUri) const;

    JxResult PrivateDeclareNamespace(const char* pszNamespaceUri, const char* pszPrefix,
                                     ENsDeclarationBehavior eBehavior, ENsDeclarationPosition ePosition,
                                     bool bNotify = true);
    // The element moves to a namespace that is seen here.
    JxResult PrivateSetNamespace(const char* pszNamespaceUri, bool bNotify = true);
    // Both change a declaration of this very element; one in use is not deleted.
    JxResult UpdateNamespaceUri(const char* pszPrefix, const char* pszNamespaceUri);
    JxResult DeleteNamespaceDeclaration(const char* pszPrefix);

    // Children placed in a prescribed order. SetChildElement sets the value of the child if it is there already.
    CXmlElement* SetChildElement(const char* pszNamespaceUri, const char* pszPrefix, const char* pszName,
                                 const char* pszValue, std::span<const SIdentificationInfo> order,
                                 ENsDeclarationBehavior eBehavior, ENsDeclarationPosition eDeclarationPosition);
    CXmlElement* CreateChildElement(const char* pszNamespaceUri, const char* pszPrefix, const char* pszName,
                                    const char* pszValue, std::span<const SIdentificationInfo> order,
                                    ENsDeclarationBehavior eBehavior, ENsDeclarationPosition eDeclarationPosition);

    // Deep copies, from any document. The source may not hold the place of its copy.
    CXmlElement* CreateChildElement(const CXmlElement& rSource, std::span<const SIdentificationInfo> order,
                                    ENsDeclarationBehavior eBehavior, ENsDeclarationPosition eDeclarationPosition);
    CXmlElement* CreateElement(const CXmlElement& rSource, ECreatePosition ePosition, ENsDeclarationBehavior eBehavior,
                               ENsDeclarationPosition eDeclarationPosition);
    // This element becomes the copy. After a failure it holds what was copied until then.
    JxResult Copy(const CXmlElement& rSource, ENsDeclarationBehavior eBehavior,
                  ENsDeclarationPosition eDeclarationPosition);

private:
    struct SAttribute
    {
        const SNamespace* m_pstNamespace;
        CXmlText m_pszName;
        CXmlText m_pszValue;
    };
    // Before a child, or at the end when that is null.
    struct SPlace
    {
        CXmlElement* m_pParent;
        CXmlElement* m_pBefore;
    };

    static const char* UriOf(const SNamespace* pst) { return pst == nullptr ? nullptr : pst->m_pszUri.get(); }
    static const char* PrefixOf(const SNamespace* pst) { return pst == nullptr ? nullptr : pst->m_pszPrefix.get(); }
    bool IsSame(const char* pszA, const char* pszB) const;
    bool IsCalled(const char* pszNamespaceUri, const char* pszName) const
    {
        return IsSame(UriOf(m_pstNamespace), pszNamespaceUri) && IsSame(GetName(), pszName);
    }
    bool IsWithin(const CXmlElement& rTop) const;

    // Null only when there is no memory, or no text.
    CXmlText Duplicate(const char* pszText) const;
    CXmlText FromDictionary(const char* pszText) const;

    template <typename... TFormal, typename... TActual>
    void Report(void (IXmlDocumentMgr::*pfnEvent)(IXmlDocument&, CXmlElement&, TFormal...), TActual&&... arguments)
    {
        if (IXmlDocumentMgr* const pMgr = m_rDocument.GetDocumentMgr())
        {
            (pMgr->*pfnEvent)(m_rDocument, *this, arguments...);
        }
        if (IXmlDocumentChangeMgr* const pMgr = m_rDocument.GetChangeMgr())
        {
            pMgr->EvDocumentChanged(m_rDocument);
        }
    }

    SPlace PlaceOf(ECreatePosition ePosition);
    void DeleteChildren();
    static CXmlElement* Insert(CXmlPtr<CXmlElement> pNew, const SPlace& rstPlace, bool bNotify);

    const SAttribute* FindAttribute(const char* pszNamespaceUri, const char* pszName) const;
    SAttribute* FindAttribute(const char* pszNamespaceUri, const char* pszName)
    {
        return const_cast<SAttribute*>(std::as_const(*this).FindAttribute(pszNamespaceUri, pszName));
    }
    JxResult InternalUpdateAttribute(SAttribute& rstAttribute, const char* pszValue, bool bNotify);

    JxResult StartIn(IXmlGenericWriter& rWriter) const;

    const CXmlElement* GetNextWithin(const CXmlElement& rTop) const; // In document order; null behind the last.
    SNamespace* FindDeclaration(const char* pszPrefix) const;        // On this very element.
    const SNamespace* FindNamespace(const char* pszNamespaceUri, bool bWithPrefix) const;
    CXmlElement* GetNamespaceDeclarationElement(ENsDeclarationPosition ePosition);
    JxResult Declare(const char* pszNamespaceUri, const char* pszPrefix, ENsDeclarationBehavior eBehavior,
                     CXmlElement& rOn, bool bNotify);
    JxResult DeclareUnderFreePrefix(const char* pszNamespaceUri, const char* pszPrefix, CXmlElement& rOn, bool bNotify);
    JxResult DeclareNamespaceHelper(const char* pszNamespaceUri, const char* pszPrefix, bool bNotify);

    CXmlElement* CreateDeclared(const SPlace& rstPlace, const char* pszNamespaceUri, const char* pszPrefix,
                                const char* pszName, const char* pszValue, ENsDeclarationBehavior eBehavior,
                                CXmlElement* pDeclareOn, bool bNotify);
    CXmlElement* PrivateSetChildElement(const char* pszOperation, const char* pszNamespaceUri, const char* pszPrefix,
                                        const char* pszName, const char* pszValue,
                                        std::span<const SIdentificationInfo> order, ENsDeclarationBehavior eBehavior,
                                        ENsDeclarationPosition eDeclarationPosition, bool bCreateAlways);
    // Answers the place of a new child, or the child itself when ppExisting is given and it is there. False
    // when the order has no place for it.
    bool FindOrderedPlace(const char* pszNamespaceUri, const char* pszName, std::span<const SIdentificationInfo> order,
                          SPlace* pstPlace, CXmlElement** ppExisting);
    // The first entry from uFrom on that names a child, else that for all others, else the size.
    size_t FindIndexInInfoVector(const char* pszNamespaceUri, const char* pszName,
                                 std::span<const SIdentificationInfo> order, size_t uFrom) const;
    CXmlElement* CreateCopy(const CXmlElement& rSource, const SPlace& rstPlace, ENsDeclarationBehavior eBehavior,
                            ENsDeclarationPosition eDeclarationPosition);
    JxResult CopyFrom(const CXmlElement& rSource, ENsDeclarationBehavior eBehavior, CXmlElement* pDeclareOn);
    JxResult CopyWithoutChildren(const CXmlElement& rSource, ENsDeclarationBehavior eBehavior, CXmlElement* pDeclareOn,
                                 CXmlElement& rTop);

    IXmlDocument& m_rDocument;
    CXmlText m_pszName;
    const SNamespace* m_pstNamespace = nullptr; // Stands on this element or above it.
    CVector<CXmlPtr<SNamespace>> m_vecpstNamespaces;
    CVector<SAttribute> m_vecAttributes;
    uintptr_t m_uOpaque = 0;

    CXmlText m_pszValue;
    CXmlPtr<CXmlElement> m_pFirstChild;
    CXmlElement* m_pLastChild = nullptr;

    CXmlElement* m_pParent = nullptr;
    CXmlElement* m_pPrevious = nullptr;
    CXmlPtr<CXmlElement> m_pNext;
};

} // namespace JxTech
