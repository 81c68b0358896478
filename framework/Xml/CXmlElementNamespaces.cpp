// The namespaces of CXmlElement, its ordered children and its copies.

#include "Xml/CXmlElement.h"

#include "Basic/FrameworkTraceNodes.h"
#include "Basic/JxTrace.h"

#include <string>

namespace JxTech
{

namespace
{

// Declared everywhere without standing anywhere.
const SNamespace& GetXmlNamespace()
{
    // Lookups hand out the address of this one object and elements keep such pointers, so it must
    // stay a single static instance. Comparing namespaces by pointer, as
    // DeleteNamespaceDeclaration does, relies on that too.
    static const SNamespace s_stXml{XmlShare("http://www.w3.org/XML/1998/namespace"), XmlShare("xml")};
    return s_stXml;
}

// This depends on the order of the enumerators: each position that places a child must have a
// value of at least eCREATE_FIRST_CHILD, and each sibling position a lower one.
bool IsChildPosition(ECreatePosition ePosition)
{
    return ePosition >= eCREATE_FIRST_CHILD;
}

} // namespace

// Looks at the declarations of this element alone and leaves the ancestors to
// GetNamespaceByPrefix. The pointer is writable because UpdateNamespaceUri changes the entry in
// place.
SNamespace* CXmlElement::FindDeclaration(const char* pszPrefix) const
{
    // DeclareNamespaceHelper stores the default namespace with a null prefix, so an empty prefix
    // has to become null here to match it.
    const char* const pszWanted = pszPrefix != nullptr && *pszPrefix == '\0' ? nullptr : pszPrefix;
    for (const CXmlPtr<SNamespace>& rpstNamespace : m_vecpstNamespaces)
    {
        if (IsSame(rpstNamespace->m_pszPrefix.get(), pszWanted))
        {
            return rpstNamespace.get();
        }
    }
    return nullptr;
}

// Climbs from this element to the top, so the nearest declaration of a prefix hides those further
// up. The built-in xml prefix comes last and is found even on an element without a parent.
const SNamespace* CXmlElement::GetNamespaceByPrefix(const char* pszPrefix) const
{
    for (const CXmlElement* pElement = this; pElement != nullptr; pElement = pElement->m_pParent)
    {
        if (const SNamespace* const pstNamespace = pElement->FindDeclaration(pszPrefix))
        {
            return pstNamespace;
        }
    }
    const SNamespace& rstXml = GetXmlNamespace();
    return IsSame(rstXml.m_pszPrefix.get(), pszPrefix) ? &rstXml : nullptr;
}

// Accepts default and prefixed declarations alike, which suits elements. Attributes go through
// FindNamespace with bWithPrefix set.
const SNamespace* CXmlElement::GetNamespaceByUri(const char* pszNamespaceUri) const
{
    if (pszNamespaceUri == nullptr)
    {
        JxTrace2(nullptr, g_stFrameworkXmlElement, "CXmlElement(%p)::GetNamespaceByUri- pszNamespaceUri is NULL.",
                 this);
        return nullptr;
    }
    return FindNamespace(pszNamespaceUri, false);
}

// A matching URI is not enough: the prefix, looked up again from this element, must lead back to
// the very same declaration. If the parent declares p for A and this element declares p for B, a
// search for A meets the parent's entry, but p resolves to B here, so the entry is passed over.
// With bWithPrefix default declarations are passed over too, since in XML a default namespace does
// not apply to attributes.
const SNamespace* CXmlElement::FindNamespace(const char* pszNamespaceUri, bool bWithPrefix) const
{
    for (const CXmlElement* pElement = this; pElement != nullptr; pElement = pElement->m_pParent)
    {
        for (const CXmlPtr<SNamespace>& rpstNamespace : pElement->m_vecpstNamespaces)
        {
            // A declaration further down may have taken the prefix for another namespace.
            const char* const pszPrefix = rpstNamespace->m_pszPrefix.get();
            if (IsSame(rpstNamespace->m_pszUri.get(), pszNamespaceUri) && !(bWithPrefix && pszPrefix == nullptr) &&
                GetNamespaceByPrefix(pszPrefix) == rpstNamespace.get())
            {
                return rpstNamespace.get();
            }
        }
    }
    const SNamespace& rstXml = GetXmlNamespace();
    return IsSame(rstXml.m_pszUri.get(), pszNamespaceUri) ? &rstXml : nullptr;
}

// Null has two readings. PrivateDeclareNamespace takes it as a failure, while CreateDeclared and
// CopyWithoutChildren take it as a request to declare on the new element itself. An element
// without a parent also yields null for eNSDECLPOS_PARENT.
CXmlElement* CXmlElement::GetNamespaceDeclarationElement(ENsDeclarationPosition ePosition)
{
    switch (ePosition)
    {
    case eNSDECLPOS_NONE:
    case eNSDECLPOS_NEW_ELEMENT:
        return nullptr;
    case eNSDECLPOS_CURRENT:
        return this;
    case eNSDECLPOS_PARENT:
        return m_pParent;
    case eNSDECLPOS_ROOT:
        return m_rDocument.GetRootElement();
    }
    JxTrace2(nullptr, g_stFrameworkXmlElement,
             "CXmlElement(%p)::GetNamespaceDeclarationElement-Unexistant namesapce declaration position.", this);
    return nullptr;
}

JxResult CXmlElement::PrivateDeclareNamespace(const char* pszNamespaceUri, const char* pszPrefix,
                                              ENsDeclarationBehavior eBehavior, ENsDeclarationPosition ePosition,
                                              bool bNotify)
{
    // No new element exists in this call, so the positions that stand for one are refused. Forcing
    // is limited to this element.
    if (pszNamespaceUri == nullptr || eBehavior == eNSDECLARE_NONE || ePosition == eNSDECLPOS_NONE ||
        ePosition == eNSDECLPOS_NEW_ELEMENT || (eBehavior == eNSDECLARE_FORCE && ePosition != eNSDECLPOS_CURRENT))
    {
        JxTrace2(nullptr, g_stFrameworkXmlElement, "CXmlElement(%p)::PrivateDeclareNamespace- Bad Parameter", this);
        return resFE_INVALID_ARGUMENT;
    }
    CXmlElement* const pDeclareOn = GetNamespaceDeclarationElement(ePosition);
    return pDeclareOn == nullptr ? resFE_FAIL : Declare(pszNamespaceUri, pszPrefix, eBehavior, *pDeclareOn, bNotify);
}

// Scope is judged from this element, but the declaration is added to rOn, which may be an
// ancestor. Optimizing is content with any visible declaration of the URI, whatever its prefix.
// The other behaviours insist on the given prefix: they succeed without adding anything if it
// already stands for the same URI, and fail if it stands for another.
JxResult CXmlElement::Declare(const char* pszNamespaceUri, const char* pszPrefix, ENsDeclarationBehavior eBehavior,
                              CXmlElement& rOn, bool bNotify)
{
    if (eBehavior == eNSDECLARE_NONE ||
        (eBehavior == eNSDECLARE_OPTIMIZE && GetNamespaceByUri(pszNamespaceUri) != nullptr))
    {
        return resS_OK;
    }
    if (eBehavior == eNSDECLARE_OPTIMIZE)
    {
        return DeclareUnderFreePrefix(pszNamespaceUri, pszPrefix, rOn, bNotify);
    }
    const bool bForce = eBehavior == eNSDECLARE_FORCE;
    // Forcing asks only whether rOn itself declares the prefix, so it may hide an ancestor's
    // declaration. Otherwise the prefix must be unused in all that this element can see.
    const SNamespace* const pstTaken = bForce ? rOn.FindDeclaration(pszPrefix) : GetNamespaceByPrefix(pszPrefix);
    if (pstTaken == nullptr)
    {
        return rOn.DeclareNamespaceHelper(pszNamespaceUri, pszPrefix, bNotify);
    }
    if (IsSame(pstTaken->m_pszUri.get(), pszNamespaceUri))
    {
        return resS_OK;
    }
    JxTrace2(nullptr, g_stFrameworkXmlElement, "CXmlElement(%p)::PrivateDeclareNamespaceExit-Prefix already in use%s.",
             this, bForce ? " to declare another namespace" : "");
    return resFE_FAIL;
}

// Keeps the wanted prefix if nothing visible from this element uses it, and otherwise appends the
// first free number. With p and p1 taken, the loop tries p1, then p2, and declares p2.
JxResult CXmlElement::DeclareUnderFreePrefix(const char* pszNamespaceUri, const char* pszPrefix, CXmlElement& rOn,
                                             bool bNotify)
{
    if (GetNamespaceByPrefix(pszPrefix) == nullptr)
    {
        return rOn.DeclareNamespaceHelper(pszNamespaceUri, pszPrefix, bNotify);
    }
    // The default namespace has no prefix to number, so a clash there cannot be solved by
    // renaming.
    if (pszPrefix == nullptr || *pszPrefix == '\0')
    {
        return resFE_FAIL;
    }
    std::string strCandidate;
    unsigned uNumber = 0;
    do
    {
        strCandidate = pszPrefix + std::to_string(++uNumber);
    }
    while (GetNamespaceByPrefix(strCandidate.c_str()) != nullptr);
    return rOn.DeclareNamespaceHelper(pszNamespaceUri, strCandidate.c_str(), bNotify);
}

// Adds the entry without looking for an equal prefix, so callers must have checked that it is free
// on this element. An empty prefix is stored as null, the form FindDeclaration searches for.
JxResult CXmlElement::DeclareNamespaceHelper(const char* pszNamespaceUri, const char* pszPrefix, bool bNotify)
{
    const bool bPrefix = pszPrefix != nullptr && *pszPrefix != '\0';
    CXmlPtr<SNamespace> pstNew = XmlNew<SNamespace>(m_rDocument.GetAllocator(), FromDictionary(pszNamespaceUri),
                                                    Duplicate(bPrefix ? pszPrefix : nullptr));
    // The raw pointer is taken before pstNew is moved into the vector, because the checks and the
    // report below still need the entry. The append stands last in the condition so that an entry
    // lacking one of its strings never gets into the vector.
    SNamespace* const pstNamespace = pstNew.get();
    if (pstNamespace == nullptr || !pstNamespace->m_pszUri || (bPrefix && !pstNamespace->m_pszPrefix) ||
        JxFailed(AppendRoomy(m_vecpstNamespaces, std::move(pstNew))))
    {
        JxTrace2(nullptr, g_stFrameworkXmlElement,
                 "CXmlElement(%p)::DeclareNamespaceHelper- failed to allocate a namespace.", this);
        return resFE_FAIL;
    }
    if (bNotify)
    {
        Report(&IXmlDocumentMgr::EvNamespaceDeclared, *pstNamespace);
    }
    return resS_OK;
}

// The element does not own its namespace but points to a declaration held by itself or an
// ancestor, or to the built-in one. That is why the URI must already be in scope: nothing is
// declared here.
JxResult CXmlElement::PrivateSetNamespace(const char* pszNamespaceUri, bool bNotify)
{
    const SNamespace* const pstNamespace = GetNamespaceByUri(pszNamespaceUri);
    if (pstNamespace == nullptr)
    {
        JxTrace2(nullptr, g_stFrameworkXmlElement, "CXmlElement(%p)::PrivateSetNamespace- namespace is not defined!",
                 this);
        return resFE_INVALID_ARGUMENT;
    }
    m_pstNamespace = pstNamespace;
    if (bNotify)
    {
        Report(&IXmlDocumentMgr::EvElementRenamed);
    }
    return resS_OK;
}

// Rewrites the URI inside the existing entry. Elements and attributes refer to the entry by
// pointer, so all its users move to the new URI at once without being visited.
JxResult CXmlElement::UpdateNamespaceUri(const char* pszPrefix, const char* pszNamespaceUri)
{
    SNamespace* const pstNamespace = FindDeclaration(pszPrefix);
    if (pszNamespaceUri == nullptr || *pszNamespaceUri == '\0' || pstNamespace == nullptr)
    {
        return resFE_INVALID_ARGUMENT;
    }
    // The new text is obtained before the old one is let go, so running out of memory leaves the
    // declaration as it was.
    CXmlText pszNew = FromDictionary(pszNamespaceUri);
    if (!pszNew)
    {
        return resFE_OUT_OF_MEMORY;
    }
    pstNamespace->m_pszUri = std::move(pszNew);
    Report(&IXmlDocumentMgr::EvNamespaceUpdated, *pstNamespace);
    return resS_OK;
}

// Refuses to delete a declaration that is still in use, since m_pstNamespace of an element or
// attribute would then point to freed memory. Searching this element and its descendants is
// enough, because lookups only climb towards the parents and so cannot reach a declaration from
// outside its subtree.
JxResult CXmlElement::DeleteNamespaceDeclaration(const char* pszPrefix)
{
    const SNamespace* const pstNamespace = FindDeclaration(pszPrefix);
    if (pstNamespace == nullptr)
    {
        return resFE_INVALID_ARGUMENT;
    }
    for (const CXmlElement* pUser = this; pUser != nullptr; pUser = pUser->GetNextWithin(*this))
    {
        if (pUser->m_pstNamespace == pstNamespace ||
            std::any_of(pUser->m_vecAttributes.begin(), pUser->m_vecAttributes.end(),
                        [&](const SAttribute& rstAttribute) { return rstAttribute.m_pstNamespace == pstNamespace; }))
        {
            return resFE_FAIL;
        }
    }
    CXmlPtr<SNamespace>* const ppstDeleted =
        std::find_if(m_vecpstNamespaces.begin(), m_vecpstNamespaces.end(),
                     [&](const CXmlPtr<SNamespace>& rpst) { return rpst.get() == pstNamespace; });
    // Ownership moves to a local first, so that the entry outlives its removal from the vector and
    // can still be passed to the report. It is freed on return.
    const CXmlPtr<SNamespace> pstDeleted = std::move(*ppstDeleted);
    m_vecpstNamespaces.Erase(static_cast<unsigned>(ppstDeleted - m_vecpstNamespaces.begin()));
    Report(&IXmlDocumentMgr::EvNamespaceDeleted, *pstDeleted);
    return resS_OK;
}

// Gives the next element in document order without recursion, and null once the subtree of rTop is
// finished. For a top with children a and b, where a holds a1, the steps are top, a, a1, b, null.
// This element must lie within rTop, or the climb would miss its stopping point.
const CXmlElement* CXmlElement::GetNextWithin(const CXmlElement& rTop) const
{
    if (m_pFirstChild)
    {
        return m_pFirstChild.get();
    }
    const CXmlElement* pElement = this;
    // The test for rTop comes first, so the walk never goes on to the siblings of rTop itself.
    while (pElement != &rTop && !pElement->m_pNext)
    {
        pElement = pElement->m_pParent;
    }
    return pElement == &rTop ? nullptr : pElement->m_pNext.get();
}

CXmlElement* CXmlElement::PrivateCreateElement(const char* pszNamespaceUri, const char* pszPrefix, const char* pszName,
                                               const char* pszValue, ECreatePosition ePosition,
                                               ENsDeclarationBehavior eBehavior,
                                               ENsDeclarationPosition eDeclarationPosition, bool bNotify)
{
    const bool bOnParent = eDeclarationPosition == eNSDECLPOS_CURRENT;
    // A declaration on this element is visible to the new one only if that becomes its child,
    // hence the tie between eNSDECLPOS_CURRENT and the child positions. Forcing accepts only
    // eNSDECLPOS_CURRENT and eNSDECLPOS_NONE, and the latter ends up declaring on the new element.
    if ((bOnParent && !IsChildPosition(ePosition)) ||
        (eBehavior == eNSDECLARE_FORCE ? !bOnParent && eDeclarationPosition != eNSDECLPOS_NONE
                                       : eDeclarationPosition == eNSDECLPOS_NEW_ELEMENT))
    {
        JxTrace2(nullptr, g_stFrameworkXmlElement, "CXmlElement(%p)::PrivateCreateElement-Bad parameters", this);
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
    return CreateDeclared(stPlace, pszNamespaceUri, pszPrefix, pszName, pszValue, eBehavior,
                          GetNamespaceDeclarationElement(eDeclarationPosition), bNotify);
}

// Works in a fixed order: allocate, lend the new element its future parent, declare, resolve the
// namespace, insert. A null pDeclareOn means that the new element carries the declaration. Until
// Insert takes it over, the smart pointer frees the element on each early return.
CXmlElement* CXmlElement::CreateDeclared(const SPlace& rstPlace, const char* pszNamespaceUri, const char* pszPrefix,
                                         const char* pszName, const char* pszValue, ENsDeclarationBehavior eBehavior,
                                         CXmlElement* pDeclareOn, bool bNotify)
{
    if (pszNamespaceUri == nullptr)
    {
        JxTrace2(nullptr, g_stFrameworkXmlElement, "CXmlElement(%p)::PrivateCreateElement- no namespace to define.",
                 this);
        return nullptr;
    }
    CXmlPtr<CXmlElement> pNew = AllocateElement(&m_rDocument, nullptr, pszName, pszValue);
    if (!pNew)
    {
        JxTrace2(nullptr, g_stFrameworkXmlElement,
                 "CXmlElement(%p)::PrivateCreateElement- failed to create an element.", this);
        return nullptr;
    }
    // It sees what its place sees before it is there, so that a failure leaves the tree alone.
    pNew->m_pParent = rstPlace.m_pParent;
    // A declaration on an element already in the tree is reported as a change of that element. One
    // on the new element is not reported separately.
    if (JxFailed(pNew->Declare(pszNamespaceUri, pszPrefix, eBehavior, pDeclareOn == nullptr ? *pNew : *pDeclareOn,
                               pDeclareOn != nullptr)))
    {
        return nullptr;
    }
    // Resolved by URI rather than by prefix, because optimizing may have reused a declaration with
    // another prefix or numbered the wanted one.
    pNew->m_pstNamespace = pNew->GetNamespaceByUri(pszNamespaceUri);
    return Insert(std::move(pNew), rstPlace, bNotify);
}

// Reuses a matching child if the search meets one and only replaces its value; otherwise it
// creates the child at its ordered place.
CXmlElement* CXmlElement::SetChildElement(const char* pszNamespaceUri, const char* pszPrefix, const char* pszName,
                                          const char* pszValue, std::span<const SIdentificationInfo> order,
                                          ENsDeclarationBehavior eBehavior, ENsDeclarationPosition eDeclarationPosition)
{
    return PrivateSetChildElement("SetChildElement", pszNamespaceUri, pszPrefix, pszName, pszValue, order, eBehavior,
                                  eDeclarationPosition, false);
}

// Adds a child even if one with the same name and namespace exists; the new one then goes behind
// it.
CXmlElement* CXmlElement::CreateChildElement(const char* pszNamespaceUri, const char* pszPrefix, const char* pszName,
                                             const char* pszValue, std::span<const SIdentificationInfo> order,
                                             ENsDeclarationBehavior eBehavior,
                                             ENsDeclarationPosition eDeclarationPosition)
{
    return PrivateSetChildElement("CreateChildElement", pszNamespaceUri, pszPrefix, pszName, pszValue, order, eBehavior,
                                  eDeclarationPosition, true);
}

CXmlElement* CXmlElement::PrivateSetChildElement(const char* pszOperation, const char* pszNamespaceUri,
                                                 const char* pszPrefix, const char* pszName, const char* pszValue,
                                                 std::span<const SIdentificationInfo> order,
                                                 ENsDeclarationBehavior eBehavior,
                                                 ENsDeclarationPosition eDeclarationPosition, bool bCreateAlways)
{
    // The new element is always a child here, so eNSDECLPOS_CURRENT needs no check of the
    // position, unlike in PrivateCreateElement.
    if (eBehavior == eNSDECLARE_FORCE
            ? eDeclarationPosition != eNSDECLPOS_NONE && eDeclarationPosition != eNSDECLPOS_CURRENT
            : eDeclarationPosition == eNSDECLPOS_NEW_ELEMENT)
    {
        JxTrace2(nullptr, g_stFrameworkXmlElement, "CXmlElement(%p)::%s-Bad parameters", this, pszOperation);
        return nullptr;
    }
    SPlace stPlace{};
    CXmlElement* pExisting = nullptr;
    // Passing null for the existing child is what makes the search run past children of the same
    // name instead of stopping at the first.
    if (!FindOrderedPlace(pszNamespaceUri, pszName, order, &stPlace, bCreateAlways ? nullptr : &pExisting))
    {
        return nullptr;
    }
    // This must be tested before stPlace is used, because the place is not filled in when an
    // existing child is found. The prefix and the declaration arguments have no effect in this
    // case.
    if (pExisting != nullptr)
    {
        return JxFailed(pExisting->PrivateSetValue(pszValue)) ? nullptr : pExisting;
    }
    return CreateDeclared(stPlace, pszNamespaceUri, pszPrefix, pszName, pszValue, eBehavior,
                          GetNamespaceDeclarationElement(eDeclarationPosition), true);
}

// The order lists the children in the sequence they must keep, and the target has to match one of
// its entries. With the order a, b, c and the children a and c, a new b has index 1: a (0) is
// passed, c (2) stops the loop, and b goes before c. If no child stops the loop, the following
// sibling is null and the new child goes last.
bool CXmlElement::FindOrderedPlace(const char* pszNamespaceUri, const char* pszName,
                                   std::span<const SIdentificationInfo> order, SPlace* pstPlace,
                                   CXmlElement** ppExisting)
{
    if (pszNamespaceUri == nullptr || pszName == nullptr)
    {
        JxTrace2(nullptr, g_stFrameworkXmlElement,
                 "CXmlElement(%p)::PrivateSetChildElement- invalid parameter(%p, %p, %p).", this, pszNamespaceUri,
                 pszName, order.data());
        return false;
    }
    const size_t uTarget = FindIndexInInfoVector(pszNamespaceUri, pszName, order, 0);
    if (uTarget == order.size())
    {
        JxTrace2(nullptr, g_stFrameworkXmlElement,
                 "CXmlElement(%p)::PrivateSetChildElement- specified element \"%s\" from \"%s\" was not specified in "
                 "%p; it cannot be set.",
                 this, pszName, pszNamespaceUri, order.data());
        return false;
    }

    // The new child comes before the first one that belongs behind it.
    size_t uReached = 0;
    // uReached holds the index of the last child that was placed in the order. Searching from
    // there lets an entry that occurs twice in the order match its later occurrence.
    CXmlElement* pChild = m_pFirstChild.get();
    for (; pChild != nullptr; pChild = pChild->m_pNext.get())
    {
        if (pChild->IsCalled(pszNamespaceUri, pszName))
        {
            if (ppExisting != nullptr)
            {
                *ppExisting = pChild;
                return true;
            }
            uReached = uTarget;
            continue;
        }
        // A child that matches no entry is traced and skipped, so it neither stops the search nor
        // moves uReached.
        const size_t uIndex = FindIndexInInfoVector(UriOf(pChild->m_pstNamespace), pChild->GetName(), order, uReached);
        if (uIndex == order.size())
        {
            JxTrace2(nullptr, g_stFrameworkXmlElement,
                     "CXmlElement(%p)::PrivateSetChildElement- the element %p should not be present in the children as "
                     "per the "
                     "received CVector %p; Ignoring element.",
                     this, pChild, order.data());
            continue;
        }
        // The comparison is strict, so children that share the target's entry, such as several
        // that fall under one wildcard, stay in front of the new child.
        if (uIndex > uTarget)
        {
            break;
        }
        uReached = uIndex;
    }
    *pstPlace = {this, pChild};
    return true;
}

// An exact match at or after uFrom beats a wildcard, which is an entry with both fields null, and
// order.size() means no match. For the order a, wildcard, c, the name c gives 2 and x gives 1,
// while a searched from 1 gives 1 as well, because its exact entry lies before uFrom. The wildcard
// itself is not bound by uFrom.
size_t CXmlElement::FindIndexInInfoVector(const char* pszNamespaceUri, const char* pszName,
                                          std::span<const SIdentificationInfo> order, size_t uFrom) const
{
    size_t uWildcard = order.size();
    for (size_t u = 0; u < order.size(); ++u)
    {
        const SIdentificationInfo& rstInfo = order[u];
        if (rstInfo.m_pszNamespaceUri == nullptr && rstInfo.m_pszName == nullptr)
        {
            uWildcard = u;
        }
        else if (rstInfo.m_pszNamespaceUri == nullptr || rstInfo.m_pszName == nullptr)
        {
            // An entry with just one null field is skipped but keeps its index, so the positions
            // of the others do not shift.
            JxTrace2(nullptr, g_stFrameworkXmlElement,
                     "CXmlElement(%p)::FindIndexInInfoVector- invalid value at index (%u); ignoring index.", this,
                     static_cast<unsigned>(u));
        }
        else if (u >= uFrom && IsSame(rstInfo.m_pszNamespaceUri, pszNamespaceUri) && IsSame(rstInfo.m_pszName, pszName))
        {
            return u;
        }
    }
    return uWildcard;
}

CXmlElement* CXmlElement::CreateElement(const CXmlElement& rSource, ECreatePosition ePosition,
                                        ENsDeclarationBehavior eBehavior, ENsDeclarationPosition eDeclarationPosition)
{
    const SPlace stPlace = PlaceOf(ePosition);
    // Forcing goes only with eNSDECLPOS_NEW_ELEMENT, where each copied element repeats its own
    // declarations. Optimizing may gather them elsewhere, but on this element only if the copy
    // becomes its child.
    const bool bFits = eBehavior == eNSDECLARE_OPTIMIZE
                           ? eDeclarationPosition != eNSDECLPOS_CURRENT || IsChildPosition(ePosition)
                           : eBehavior == eNSDECLARE_FORCE && eDeclarationPosition == eNSDECLPOS_NEW_ELEMENT;
    // The parent is tested for null before it is asked whether it lies within the source; a place
    // inside the source is refused.
    if (!bFits || stPlace.m_pParent == nullptr || stPlace.m_pParent->IsWithin(rSource))
    {
        JxTrace2(nullptr, g_stFrameworkXmlElement, "CXmlElement(%p)::CreateElement- Bad parameter.", this);
        return nullptr;
    }
    return CreateCopy(rSource, stPlace, eBehavior, eDeclarationPosition);
}

// The place in the order follows from the source's own name and namespace, and a child of the same
// name does not prevent the copy.
CXmlElement* CXmlElement::CreateChildElement(const CXmlElement& rSource, std::span<const SIdentificationInfo> order,
                                             ENsDeclarationBehavior eBehavior,
                                             ENsDeclarationPosition eDeclarationPosition)
{
    if ((eBehavior != eNSDECLARE_OPTIMIZE &&
         !(eBehavior == eNSDECLARE_FORCE && eDeclarationPosition == eNSDECLPOS_NEW_ELEMENT)) ||
        IsWithin(rSource))
    {
        JxTrace2(nullptr, g_stFrameworkXmlElement, "CXmlElement(%p)::CreateChildElement- Bad parameter.", this);
        return nullptr;
    }
    SPlace stPlace{};
    return FindOrderedPlace(UriOf(rSource.m_pstNamespace), rSource.GetName(), order, &stPlace, nullptr)
               ? CreateCopy(rSource, stPlace, eBehavior, eDeclarationPosition)
               : nullptr;
}

CXmlElement* CXmlElement::CreateCopy(const CXmlElement& rSource, const SPlace& rstPlace,
                                     ENsDeclarationBehavior eBehavior, ENsDeclarationPosition eDeclarationPosition)
{
    CXmlPtr<CXmlElement> pNew = XmlNew<CXmlElement>(m_rDocument.GetAllocator(), m_rDocument);
    if (!pNew)
    {
        return nullptr;
    }
    // The parent is set ahead of insertion so that namespace lookups from the copy already reach
    // the declarations of the surrounding tree.
    pNew->m_pParent = rstPlace.m_pParent;
    // eNSDECLPOS_NONE collects the declarations on the top of the copy. eNSDECLPOS_NEW_ELEMENT
    // gives null, which makes every copied element declare its own.
    CXmlElement* const pDeclareOn =
        eDeclarationPosition == eNSDECLPOS_NONE ? pNew.get() : GetNamespaceDeclarationElement(eDeclarationPosition);
    return JxFailed(pNew->CopyFrom(rSource, eBehavior, pDeclareOn)) ? nullptr : Insert(std::move(pNew), rstPlace, true);
}

JxResult CXmlElement::Copy(const CXmlElement& rSource, ENsDeclarationBehavior eBehavior,
                           ENsDeclarationPosition eDeclarationPosition)
{
    const bool bFits = eBehavior == eNSDECLARE_OPTIMIZE
                           ? eDeclarationPosition != eNSDECLPOS_NONE
                           : eBehavior == eNSDECLARE_FORCE && eDeclarationPosition == eNSDECLPOS_NEW_ELEMENT;
    // Source and target must not contain each other. CopyFrom begins by deleting the target's
    // children, which would destroy a source among them, and a source around the target would be
    // changed while it is being read.
    if (!bFits || IsWithin(rSource) || rSource.IsWithin(*this))
    {
        JxTrace2(nullptr, g_stFrameworkXmlElement, "CXmlElement(%p)::Copy- Bad parameter.", this);
        return resFE_FAIL;
    }
    const JxResult res = CopyFrom(rSource, eBehavior, GetNamespaceDeclarationElement(eDeclarationPosition));
    if (JxSucceeded(res))
    {
        Report(&IXmlDocumentMgr::EvElementCopied);
    }
    return res;
}

// Walks the source in document order without recursion and moves pFrom and pTo in step, so pTo is
// the counterpart of pFrom whenever an element is copied. The former children go first. On failure
// this element keeps what was copied up to then.
JxResult CXmlElement::CopyFrom(const CXmlElement& rSource, ENsDeclarationBehavior eBehavior, CXmlElement* pDeclareOn)
{
    DeleteChildren();
    const CXmlElement* pFrom = &rSource;
    CXmlElement* pTo = this;
    for (;;)
    {
        const JxResult res = pTo->CopyWithoutChildren(*pFrom, eBehavior, pDeclareOn, *this);
        if (JxFailed(res))
        {
            return res;
        }
        if (pFrom->m_pFirstChild)
        {
            pFrom = pFrom->m_pFirstChild.get();
        }
        else
        {
            // Each step up in the source is matched by one in the copy. In r with children a and
            // b, where a holds a1, the walk climbs from a1 to a, finds b next to it, and then
            // moves pTo up once more to the copy of r, which becomes the parent of b.
            for (; pFrom != &rSource && !pFrom->m_pNext; pFrom = pFrom->m_pParent)
            {
                pTo = pTo->m_pParent;
            }
            if (pFrom == &rSource)
            {
                return resS_OK;
            }
            pFrom = pFrom->m_pNext.get();
            pTo = pTo->m_pParent;
        }
        CXmlPtr<CXmlElement> pChild = XmlNew<CXmlElement>(m_rDocument.GetAllocator(), m_rDocument);
        if (!pChild)
        {
            return resFE_OUT_OF_MEMORY;
        }
        // The empty child is linked in before it is filled, because its namespaces are resolved
        // through its parents. With no following sibling given it goes last, which keeps the order
        // of the source.
        pTo = Insert(std::move(pChild), {pTo, nullptr}, false);
    }
}

// A null pDeclareOn means that each element redeclares what its source declares. The result is
// carried in res, so after the first failure the remaining steps are skipped.
JxResult CXmlElement::CopyWithoutChildren(const CXmlElement& rSource, ENsDeclarationBehavior eBehavior,
                                          CXmlElement* pDeclareOn, CXmlElement& rTop)
{
    // The element's namespace and its attributes may point into m_vecpstNamespaces, so they are
    // cleared before the declarations are freed.
    m_pstNamespace = nullptr;
    m_vecAttributes.EraseAll();
    m_vecpstNamespaces.EraseAll();
    m_uOpaque = rSource.m_uOpaque;
    JxResult res = PrivateSetName(rSource.GetName(), false);
    if (JxSucceeded(res))
    {
        res = PrivateSetValue(rSource.GetValue(), false);
    }

    // What is declared on the copy itself is part of it, and no change of its own.
    const bool bNotify = pDeclareOn != nullptr && pDeclareOn != &rTop;
    for (const CXmlPtr<SNamespace>& rpstNamespace : rSource.m_vecpstNamespaces)
    {
        if (JxSucceeded(res))
        {
            res = Declare(rpstNamespace->m_pszUri.get(), rpstNamespace->m_pszPrefix.get(), eBehavior,
                          pDeclareOn == nullptr ? *this : *pDeclareOn, bNotify);
        }
    }
    // The source may take its namespace from an ancestor that is not copied, so it has to be made
    // visible here as well. This always optimizes, whatever eBehavior says, and adds nothing if
    // the URI is already in scope. Without a chosen element it goes on the top of the copy, where
    // the descendants can share it.
    if (JxSucceeded(res) && rSource.m_pstNamespace != nullptr)
    {
        const char* const pszUri = UriOf(rSource.m_pstNamespace);
        res = Declare(pszUri, PrefixOf(rSource.m_pstNamespace), eNSDECLARE_OPTIMIZE,
                      pDeclareOn == nullptr ? rTop : *pDeclareOn, bNotify);
        if (JxSucceeded(res))
        {
            // Resolved anew by URI, so the copy points to a declaration in its own scope and not
            // to the one used by the source.
            res = PrivateSetNamespace(pszUri, false);
        }
    }
    for (const SAttribute& rstAttribute : rSource.m_vecAttributes)
    {
        const char* const pszUri = UriOf(rstAttribute.m_pstNamespace);
        // An attribute needs a declaration with a prefix, so a URI visible only as the default
        // namespace still counts as missing.
        if (JxSucceeded(res) && pszUri != nullptr && FindNamespace(pszUri, true) == nullptr)
        {
            // A missing declaration is put on the topmost element reached through the parents. For
            // a new copy that lies outside the copy, since its parent was set before copying
            // began.
            CXmlElement* pRoot = this;
            while (pRoot->m_pParent != nullptr)
            {
                pRoot = pRoot->m_pParent;
            }
            res = DeclareUnderFreePrefix(pszUri, PrefixOf(rstAttribute.m_pstNamespace), *pRoot, false);
        }
        if (JxSucceeded(res))
        {
            res = PrivateAppendAttribute(pszUri, rstAttribute.m_pszName.get(), rstAttribute.m_pszValue.get(), false);
        }
    }
    return res;
}

} // namespace JxTech
