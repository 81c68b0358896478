/*
 * Keeps a tree of XML elements and changes it in place. An element owns its first child and its
 * next sibling; the parent, previous and last-child pointers own nothing, so Insert, PrivateDelete
 * and DeleteChildren have to keep both directions in step. Changes to names, values and attributes
 * copy the new text first and swap it in only when that worked, so running out of memory leaves
 * the old text. Report comes last, when the managers can already see the new state. Serialize
 * walks the tree through the same links, and StartIn writes what belongs to a single element.
 */
#include "Xml/CXmlElement.h"

#include "Basic/FrameworkTraceNodes.h"
#include "Basic/JxStringFormat.h"
#include "Basic/JxTrace.h"
#include "Xml/IXmlGenericWriter.h"

namespace JxTech
{

// Both vectors take the document's allocator here, which is why the document refuses a new one
// once it has a root.
CXmlElement::CXmlElement(IXmlDocument& rDocument)
    : m_rDocument(rDocument), m_vecpstNamespaces(rDocument.GetAllocator()), m_vecAttributes(rDocument.GetAllocator())
{
}

// The destructor also frees every sibling behind this element, because m_pNext owns them. Whoever
// removes a single element has to take m_pNext out of it first, as PrivateDelete does.
CXmlElement::~CXmlElement()
{
    // All that hangs on this element lines up behind it and goes one by one: a deep tree needs no deep stack.
    while (m_pFirstChild || m_pNext)
    {
        if (m_pFirstChild)
        {
            // The children go in front of the waiting siblings. With children A and B and next
            // sibling C, B is linked to C and the line reads A, B, C. This relies on m_pLastChild
            // being valid whenever there is a first child.
            m_pLastChild->m_pNext = std::move(m_pNext);
            m_pNext = std::move(m_pFirstChild);
        }
        // The front element gives up its sibling and children before it is freed at the end of
        // this round, so its own destructor finds nothing to loop over.
        const CXmlPtr<CXmlElement> pDead = std::move(m_pNext);
        m_pNext = std::move(pDead->m_pNext);
        m_pFirstChild = std::move(pDead->m_pFirstChild);
        m_pLastChild = pDead->m_pLastChild;
    }
}

CXmlPtr<CXmlElement> CXmlElement::AllocateElement(IXmlDocument* pDocument, const SNamespace* pstNamespace,
                                                  const char* pszName, const char* pszValue)
{
    if (pDocument == nullptr)
    {
        JxTrace2(nullptr, g_stFrameworkXmlElement,
                 "CXmlElement(static)::AllocateElement- pDocument is NULL; cannot allocate memory.");
        return nullptr;
    }
    CXmlPtr<CXmlElement> pNew = XmlNew<CXmlElement>(pDocument->GetAllocator(), *pDocument);
    // A null name makes PrivateSetName fail and so gives null here. A null value is accepted and
    // means an element without a value.
    if (!pNew || JxFailed(pNew->PrivateSetName(pszName, false)) || JxFailed(pNew->PrivateSetValue(pszValue, false)))
    {
        return nullptr;
    }
    pNew->m_pstNamespace = pstNamespace;
    return pNew;
}

// Null equals only null. No namespace (null) and an empty URI ("") are therefore different, also
// when case is ignored.
bool CXmlElement::IsSame(const char* pszA, const char* pszB) const
{
    if (pszA == pszB || pszA == nullptr || pszB == nullptr)
    {
        return pszA == pszB;
    }
    return (m_rDocument.IsCaseSensitive() ? std::strcmp(pszA, pszB) : JxStringCaseCompare(pszA, pszB)) == 0;
}

// Climbs the parent links, starting with the element itself, so an element counts as within
// itself.
bool CXmlElement::IsWithin(const CXmlElement& rTop) const
{
    const CXmlElement* pElement = this;
    while (pElement != nullptr && pElement != &rTop)
    {
        pElement = pElement->m_pParent;
    }
    return pElement != nullptr;
}

CXmlText CXmlElement::Duplicate(const char* pszText) const
{
    return pszText == nullptr ? nullptr : XmlDuplicate(m_rDocument.GetAllocator(), pszText);
}

CXmlText CXmlElement::FromDictionary(const char* pszText) const
{
    const CVector<const char*>* const pvecpszDictionary = m_rDocument.GetDictionary();
    if (pszText != nullptr && pvecpszDictionary != nullptr)
    {
        // The search uses strcmp even when the document ignores case. A name in another spelling
        // is not found and gets its own copy, which keeps the spelling it was given.
        const unsigned uIndex = pvecpszDictionary->FindSorted(
            pszText, [](const char* pszA, const char* pszB) { return std::strcmp(pszA, pszB); });
        if (uIndex < pvecpszDictionary->GetSize())
        {
            return XmlShare(*(*pvecpszDictionary)[uIndex]);
        }
    }
    return Duplicate(pszText);
}

// A missing parent is only traced. The result is null then, since PrivateDelete clears m_pPrevious
// together with the parent.
CXmlElement* CXmlElement::GetPreviousSibling() const
{
    if (m_pParent == nullptr)
    {
        JxTrace2(nullptr, g_stFrameworkXmlElement,
                 "CXmlElement(%p)::GetPreviousSibling- No parent element; cannot get previous element.", this);
    }
    return m_pPrevious;
}

CXmlElement* CXmlElement::GetChildElement(unsigned uIndex) const
{
    if (m_pszValue)
    {
        JxTrace2(nullptr, g_stFrameworkXmlElement,
                 "CXmlElement(%p)::GetChildElement- cannot get child element, element contains a value.", this);
    }
    CXmlElement* pChild = m_pFirstChild.get();
    // An index past the end runs off the list and gives null: with three children, index 3 takes
    // three steps and ends behind the last.
    for (; pChild != nullptr && uIndex > 0; --uIndex)
    {
        pChild = pChild->m_pNext.get();
    }
    return pChild;
}

// Walks the whole list on each call. To visit all children, following GetNextSibling is cheaper
// than counting and then calling GetChildElement for each index.
unsigned CXmlElement::GetNumChildElements() const
{
    unsigned uCount = 0;
    for (const CXmlElement* pChild = m_pFirstChild.get(); pChild != nullptr; pChild = pChild->m_pNext.get())
    {
        ++uCount;
    }
    return uCount;
}

CXmlElement* CXmlElement::FindChildElement(const char* pszNamespaceUri, const char* pszName, unsigned uOccurrence) const
{
    if (pszName == nullptr)
    {
        JxTrace2(nullptr, g_stFrameworkXmlElement,
                 "CXmlElement(%p)::FindChildElement-Cannot find child, element name cannot be NULL.", this);
        return nullptr;
    }
    if (m_pszValue)
    {
        JxTrace2(nullptr, g_stFrameworkXmlElement,
                 "CXmlElement(%p)::FindChildElement-Cannot find child, this element constains a value.", this);
    }
    for (CXmlElement* pChild = m_pFirstChild.get(); pChild != nullptr; pChild = pChild->m_pNext.get())
    {
        // The count goes down only on a match, because && skips the decrement otherwise. With
        // children a, b, a and occurrence 1 of a, the first a lowers it to 0, b leaves it alone,
        // and the second a is returned.
        if (pChild->IsCalled(pszNamespaceUri, pszName) && uOccurrence-- == 0)
        {
            return pChild;
        }
    }
    return nullptr;
}

JxResult CXmlElement::PrivateSetValue(const char* pszValue, bool bNotify)
{
    // The new value may stand in what it replaces.
    CXmlText pszNew = Duplicate(pszValue);
    // Duplicate also gives null for a null text, so only a null result for a given text means that
    // memory ran out.
    if (!pszNew && pszValue != nullptr)
    {
        return resFE_OUT_OF_MEMORY;
    }
    // This happens for a null value too, which leaves the element with neither value nor children.
    // The deleted children are not reported one by one; the managers hear only of the changed
    // value.
    DeleteChildren();
    m_pszValue = std::move(pszNew);
    if (bNotify)
    {
        Report(&IXmlDocumentMgr::EvElementValueChanged);
    }
    return resS_OK;
}

JxResult CXmlElement::PrivateSetName(const char* pszName, bool bNotify)
{
    if (pszName == nullptr)
    {
        JxTrace2(nullptr, g_stFrameworkXmlElement, "CXmlElement(%p)::PrivateSetName- the name cannot be NULL.", this);
        return resFE_INVALID_ARGUMENT;
    }
    // The new name is made before the old one is released, so the caller may pass this element's
    // own name.
    CXmlText pszNew = FromDictionary(pszName);
    if (!pszNew)
    {
        return resFE_OUT_OF_MEMORY;
    }
    m_pszName = std::move(pszNew);
    if (bNotify)
    {
        Report(&IXmlDocumentMgr::EvElementRenamed);
    }
    return resS_OK;
}

JxResult CXmlElement::GetAttribute(unsigned uIndex, const char** ppszNamespaceUri, const char** ppszName,
                                   const char** ppszValue) const
{
    const SAttribute* const pstAttribute = m_vecAttributes[uIndex];
    // GetAttributeAtPosition depends on this check: position 0, or an element without attributes,
    // makes it pass 0 - 1, which wraps to the largest unsigned index. The output pointers are left
    // untouched on this path.
    if (pstAttribute == nullptr)
    {
        JxTrace2(nullptr, g_stFrameworkXmlElement, "CXmlElement(%p)::GetAttribute-Index is out of bound.", this);
        return resFE_FAIL;
    }
    *ppszNamespaceUri = UriOf(pstAttribute->m_pstNamespace);
    *ppszName = pstAttribute->m_pszName.get();
    *ppszValue = pstAttribute->m_pszValue.get();
    return resS_OK;
}

JxResult CXmlElement::GetAttribute(const char* pszNamespaceUri, const char* pszName, const char** ppszValue) const
{
    *ppszValue = nullptr;
    if (pszName == nullptr)
    {
        JxTrace2(nullptr, g_stFrameworkXmlElement, "CXmlElement(%p)::GetAttribute-The attribute name cannot be NULL.",
                 this);
        return resFE_FAIL;
    }
    const SAttribute* const pstAttribute = FindAttribute(pszNamespaceUri, pszName);
    if (pstAttribute == nullptr)
    {
        return resFE_FAIL;
    }
    *ppszValue = pstAttribute->m_pszValue.get();
    return resS_OK;
}

// Namespaces are compared by URI, not by declaration, so two prefixes for one URI mean the same
// attribute. Where a name occurs twice, the first one is found.
const CXmlElement::SAttribute* CXmlElement::FindAttribute(const char* pszNamespaceUri, const char* pszName) const
{
    for (const SAttribute& rstAttribute : m_vecAttributes)
    {
        if (IsSame(UriOf(rstAttribute.m_pstNamespace), pszNamespaceUri) &&
            IsSame(rstAttribute.m_pszName.get(), pszName))
        {
            return &rstAttribute;
        }
    }
    return nullptr;
}

JxResult CXmlElement::PrivateAppendAttribute(const char* pszNamespaceUri, const char* pszName, const char* pszValue,
                                             bool bNotify)
{
    if (pszName == nullptr || pszValue == nullptr)
    {
        JxTrace2(nullptr, g_stFrameworkXmlElement,
                 "CXmlElement(%p)::PrivateAppendAttribute- The attribute name (%p) and value (%p) must not be NULL.",
                 this, pszName, pszValue);
        return resFE_INVALID_ARGUMENT;
    }
    // An attribute without prefix is in no namespace, whatever the default one is.
    const SNamespace* const pstNamespace = pszNamespaceUri == nullptr ? nullptr : FindNamespace(pszNamespaceUri, true);
    if (pszNamespaceUri != nullptr && pstNamespace == nullptr)
    {
        JxTrace2(nullptr, g_stFrameworkXmlElement,
                 "CXmlElement(%p)::PrivateAppendAttribute- The specified namespace (\"%s\") is not declared.", this,
                 pszNamespaceUri);
        return resFE_INVALID_ARGUMENT;
    }
    // Both texts are made before the vector is touched, so a failed copy adds no half-filled
    // attribute.
    SAttribute stNew{pstNamespace, FromDictionary(pszName), Duplicate(pszValue)};
    if (!stNew.m_pszName || !stNew.m_pszValue || JxFailed(AppendRoomy(m_vecAttributes, std::move(stNew))))
    {
        JxTrace2(nullptr, g_stFrameworkXmlElement, "CXmlElement(%p)::AllocateAttribute- allocation failed..", this);
        return resFE_OUT_OF_MEMORY;
    }
    if (bNotify)
    {
        // The texts have been moved out of stNew, so the report reads them from the vector.
        const SAttribute& rstNew = *m_vecAttributes[m_vecAttributes.GetSize() - 1];
        Report(&IXmlDocumentMgr::EvAttributeAppended, pstNamespace, rstNew.m_pszName.get(), rstNew.m_pszValue.get());
    }
    return resS_OK;
}

JxResult CXmlElement::PrivateSetAttribute(const char* pszNamespaceUri, const char* pszName, const char* pszValue,
                                          bool bNotify)
{
    // Stored names are never null, so a null name matches nothing and is refused by
    // PrivateAppendAttribute. A null value is refused on both paths; it does not delete the
    // attribute.
    SAttribute* const pstAttribute = FindAttribute(pszNamespaceUri, pszName);
    return pstAttribute == nullptr ? PrivateAppendAttribute(pszNamespaceUri, pszName, pszValue, bNotify)
                                   : InternalUpdateAttribute(*pstAttribute, pszValue, bNotify);
}

JxResult CXmlElement::UpdateAttribute(unsigned uIndex, const char* pszValue)
{
    SAttribute* const pstAttribute = m_vecAttributes[uIndex];
    if (pstAttribute == nullptr)
    {
        JxTrace2(nullptr, g_stFrameworkXmlElement,
                 "CXmlElement(%p)::UpdateAttribute(index)- no SAttribute was found at given index (%u).", this, uIndex);
        return resFE_INVALID_ARGUMENT;
    }
    const JxResult res = InternalUpdateAttribute(*pstAttribute, pszValue, true);
    if (JxFailed(res))
    {
        JxTrace2(nullptr, g_stFrameworkXmlElement,
                 "CXmlElement(%p)::UpdateAttribute(index)- failed to update the value of the \"%s\" attribute.", this,
                 pstAttribute->m_pszName.get());
    }
    return res;
}

JxResult CXmlElement::UpdateAttribute(const char* pszNamespaceUri, const char* pszName, const char* pszValue)
{
    SAttribute* const pstAttribute = FindAttribute(pszNamespaceUri, pszName);
    if (pstAttribute == nullptr)
    {
        JxTrace2(nullptr, g_stFrameworkXmlElement,
                 "CXmlElement(%p)::UpdateAttribute(name)- Did not find element described by %p and %p.", this,
                 pszNamespaceUri, pszName);
        return resFE_INVALID_ARGUMENT;
    }
    const JxResult res = InternalUpdateAttribute(*pstAttribute, pszValue, true);
    if (JxFailed(res))
    {
        JxTrace2(nullptr, g_stFrameworkXmlElement,
                 "CXmlElement(%p)::UpdateAttribute(name)- failed to update the value of the \"%s\" attribute.", this,
                 pstAttribute->m_pszName.get());
    }
    return res;
}

JxResult CXmlElement::InternalUpdateAttribute(SAttribute& rstAttribute, const char* pszValue, bool bNotify)
{
    if (pszValue == nullptr)
    {
        JxTrace2(nullptr, g_stFrameworkXmlElement,
                 "CXmlElement(%p)::InternalUpdateAttribute- the attribute must have a value (%p).", this, pszValue);
        return resFE_INVALID_ARGUMENT;
    }
    // Copying before the swap lets the caller pass the attribute's current value, or a part of it.
    CXmlText pszNew = Duplicate(pszValue);
    if (!pszNew)
    {
        return resFE_OUT_OF_MEMORY;
    }
    rstAttribute.m_pszValue = std::move(pszNew);
    if (bNotify)
    {
        Report(&IXmlDocumentMgr::EvAttributeUpdated, rstAttribute.m_pstNamespace, rstAttribute.m_pszName.get(),
               rstAttribute.m_pszValue.get());
    }
    return resS_OK;
}

JxResult CXmlElement::DeleteAttribute(unsigned uIndex)
{
    if (uIndex >= m_vecAttributes.GetSize())
    {
        JxTrace2(nullptr, g_stFrameworkXmlElement,
                 "CXmlElement(%p)::InternalDeleteAttribute-Cannot delete, no attribute has been found.", this);
        return resFE_FAIL;
    }
    // Moved out before Erase so that the name is still alive for the report, while the managers
    // already see the element without the attribute.
    const SAttribute stDeleted = std::move(*m_vecAttributes[uIndex]);
    m_vecAttributes.Erase(uIndex);
    Report(&IXmlDocumentMgr::EvAttributeDeleted, stDeleted.m_pstNamespace, stDeleted.m_pszName.get());
    return resS_OK;
}

JxResult CXmlElement::DeleteAttribute(const char* pszNamespaceUri, const char* pszName)
{
    const SAttribute* const pstAttribute = FindAttribute(pszNamespaceUri, pszName);
    // No match becomes the size, which the overload above refuses as out of range: with three
    // attributes, index 3 fails. That way both overloads share one failure path.
    return DeleteAttribute(pstAttribute == nullptr ? m_vecAttributes.GetSize()
                                                   : static_cast<unsigned>(pstAttribute - m_vecAttributes.begin()));
}

// Answers a parent and the child to insert before. For a root the sibling positions give a null
// parent, as does a value outside the enumeration, so the caller has to check it. The next sibling
// of a last child comes out as null, which means the end.
CXmlElement::SPlace CXmlElement::PlaceOf(ECreatePosition ePosition)
{
    switch (ePosition)
    {
    case eCREATE_FIRST_SIBLING:
        return {m_pParent, GetFirstSibling()};
    case eCREATE_PREVIOUS_SIBLING:
        return {m_pParent, this};
    case eCREATE_NEXT_SIBLING:
        return {m_pParent, m_pNext.get()};
    case eCREATE_LAST_SIBLING:
        return {m_pParent, nullptr};
    case eCREATE_FIRST_CHILD:
        return {this, m_pFirstChild.get()};
    case eCREATE_LAST_CHILD:
        return {this, nullptr};
    }
    return {};
}

CXmlElement* CXmlElement::PrivateCreateElement(const char* pszNamespaceUri, const char* pszName, const char* pszValue,
                                               ECreatePosition ePosition, bool bNotify)
{
    if (pszName == nullptr)
    {
        JxTrace2(nullptr, g_stFrameworkXmlElement,
                 "CXmlElement(%p)::PrivateCreateElement- Cannot create child element, name cannot be NULL.", this);
        return nullptr;
    }
    const SPlace stPlace = PlaceOf(ePosition);
    if (stPlace.m_pParent == nullptr)
    {
        JxTrace2(
            nullptr, g_stFrameworkXmlElement,
            "CXmlElement(%p)::PrivateCreateElement- This method cannot be called for a new sibling of a root element.",
            this);
        return nullptr;
    }
    const SNamespace* pstNamespace = nullptr;
    if (pszNamespaceUri != nullptr)
    {
        // The lookup starts at the future parent, not at this element: for a new sibling, a
        // declaration on this element is not seen.
        pstNamespace = stPlace.m_pParent->GetNamespaceByUri(pszNamespaceUri);
        if (pstNamespace == nullptr)
        {
            JxTrace2(nullptr, g_stFrameworkXmlElement,
                     "CXmlElement(%p)::PrivateCreateElement- undeclared namespace is specified (%p).", this,
                     pszNamespaceUri);
            return nullptr;
        }
    }
    // Everything that can fail comes before Insert, so after a failure the tree and the parent's
    // value are unchanged.
    CXmlPtr<CXmlElement> pNew = AllocateElement(&m_rDocument, pstNamespace, pszName, pszValue);
    if (!pNew)
    {
        JxTrace2(nullptr, g_stFrameworkXmlElement,
                 "CXmlElement(%p)::PrivateCreateElement- failed to create a new element.", this);
        return nullptr;
    }
    return Insert(std::move(pNew), stPlace, bNotify);
}

// Needs a new element and a parent that are not null, and m_pBefore, if given, must be a child of
// that parent. It cannot fail.
CXmlElement* CXmlElement::Insert(CXmlPtr<CXmlElement> pNew, const SPlace& rstPlace, bool bNotify)
{
    CXmlElement& rNew = *pNew;
    CXmlElement& rParent = *rstPlace.m_pParent;
    rParent.m_pszValue.reset();

    // rpBehind is the pointer that names the predecessor, rpLink the owning link that leads to the
    // place. Inserting N between A and B, they are B's m_pPrevious and A's m_pNext; N takes over
    // B, A takes N, and B points back to N. At the end m_pLastChild plays the part of B's
    // m_pPrevious, and for an empty parent m_pFirstChild is the link.
    CXmlElement*& rpBehind = rstPlace.m_pBefore == nullptr ? rParent.m_pLastChild : rstPlace.m_pBefore->m_pPrevious;
    CXmlPtr<CXmlElement>& rpLink = rpBehind == nullptr ? rParent.m_pFirstChild : rpBehind->m_pNext;
    rNew.m_pParent = &rParent;
    rNew.m_pPrevious = rpBehind;
    rNew.m_pNext = std::move(rpLink);
    rpLink = std::move(pNew);
    rpBehind = &rNew;

    if (bNotify)
    {
        rNew.Report(&IXmlDocumentMgr::EvElementCreated);
    }
    return &rNew;
}

void CXmlElement::DeleteChildren()
{
    // Freeing the first child frees its siblings with it. Without clearing m_pLastChild as well,
    // the next Insert at the end would link behind a freed element.
    m_pFirstChild.reset();
    m_pLastChild = nullptr;
}

JxResult CXmlElement::PrivateDelete(bool bNotify)
{
    if (m_pParent == nullptr)
    {
        JxTrace2(nullptr, g_stFrameworkXmlElement,
                 "CXmlElement(%p)::PrivateDelete- this is the root element; it cannot be deleted by this method.",
                 this);
        return resFE_NOT_PERMITTED;
    }
    unsigned uIndex = 0;
    // The position has to be counted before the links are cut, and only a report needs it. The
    // third child gets index 2.
    for (const CXmlElement* pBefore = m_pPrevious; bNotify && pBefore != nullptr; pBefore = pBefore->m_pPrevious)
    {
        ++uIndex;
    }

    CXmlElement& rParent = *m_pParent;
    CXmlPtr<CXmlElement>& rpLink = m_pPrevious == nullptr ? rParent.m_pFirstChild : m_pPrevious->m_pNext;
    // Keeps this element alive until the method returns, so the report can still use it. After
    // that the object is gone, and the caller must not touch it.
    const CXmlPtr<CXmlElement> pThis = std::move(rpLink);
    (m_pNext ? m_pNext->m_pPrevious : rParent.m_pLastChild) = m_pPrevious;
    // The siblings behind pass to the link that led here. Left in m_pNext, they would be freed
    // along with this element.
    rpLink = std::move(m_pNext);
    m_pParent = nullptr;
    m_pPrevious = nullptr;

    if (bNotify)
    {
        // The parent is passed along because m_pParent is already null by now.
        Report(&IXmlDocumentMgr::EvElementDeleted, rParent, uIndex);
    }
    return resS_OK;
}

// Walks in document order without recursion, so depth costs no stack. For a with children b and c
// it starts a, starts and ends b, starts and ends c, then climbs to a and ends it.
JxResult CXmlElement::Serialize(IXmlGenericWriter& rWriter) const
{
    const CXmlElement* pElement = this;
    for (;;)
    {
        JxResult res = pElement->StartIn(rWriter);
        if (JxSucceeded(res) && pElement->m_pFirstChild)
        {
            pElement = pElement->m_pFirstChild.get();
            continue;
        }
        // Ends this element, and with a last child its parent.
        for (;; pElement = pElement->m_pParent)
        {
            if (JxSucceeded(res))
            {
                res = rWriter.EndElement(false);
            }
            // Checked before m_pNext, so that siblings of the element where the walk began are not
            // written. A failure in StartIn also lands here and returns without EndElement.
            if (JxFailed(res) || pElement == this)
            {
                return res;
            }
            if (pElement->m_pNext)
            {
                break;
            }
        }
        pElement = pElement->m_pNext.get();
    }
}

// Writes the start, then declarations, attributes and value, since the first three make up the
// start tag and have to precede any content. After a failure res stays as it is and the remaining
// calls are skipped. The element is left open for Serialize to end.
JxResult CXmlElement::StartIn(IXmlGenericWriter& rWriter) const
{
    JxResult res = rWriter.StartElement(PrefixOf(m_pstNamespace), GetName());
    for (const CXmlPtr<SNamespace>& rpstNamespace : m_vecpstNamespaces)
    {
        if (JxSucceeded(res))
        {
            res = rWriter.DeclareNamespace(rpstNamespace->m_pszPrefix.get(), rpstNamespace->m_pszUri.get());
        }
    }
    for (const SAttribute& rstAttribute : m_vecAttributes)
    {
        if (JxSucceeded(res))
        {
            res = rWriter.WriteAttribute(PrefixOf(rstAttribute.m_pstNamespace), rstAttribute.m_pszName.get(),
                                         rstAttribute.m_pszValue.get());
        }
    }
    return JxSucceeded(res) && m_pszValue ? rWriter.WriteValue(m_pszValue.get()) : res;
}

} // namespace JxTech
