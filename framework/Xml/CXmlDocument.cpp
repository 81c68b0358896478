/*
 * Turns XML text into a tree of CXmlElement objects and writes such a tree back as UTF-8. Parse
 * creates a parser and passes this object to it, and the parser's events build the tree: a start
 * event adds an element below the working element, character data is collected, and an end event
 * stores the text and steps back up. The event handlers return nothing, so a failure is kept in
 * m_resBuild, stops further building and is read by Parse at the end. A document takes one root,
 * so a second parse needs the first root released.
 */
#include "Xml/CXmlDocument.h"

#include "Basic/FrameworkTraceNodes.h"
#include "Basic/JxAssert.h"
#include "Basic/JxStringFormat.h"
#include "Basic/JxTrace.h"
#include "Cap/CBlob.h"
#include "ECom/CEComPtr.h"
#include "Xml/IXmlGenericWriter.h"

#include <utility>

namespace JxTech
{

JxResult CXmlDocument::NonDelegatingQueryIf(const SEComGuid& riid, void** ppInterface)
{
    return OfferIf<IXmlDocument>(this, riid, ppInterface)
               ? resS_OK
               : CEComDelegatingUnknown::NonDelegatingQueryIf(riid, ppInterface);
}

JxResult CXmlDocument::SetAllocator(IAllocator* pAllocator)
{
    // Elements take the allocator when they are constructed, so it cannot change once a root
    // exists. Passing null while none is set succeeds and leaves the choice open.
    if (m_pRootElement || m_pAllocator != nullptr)
    {
        JxTrace2(nullptr, g_stFrameworkXmlDocument,
                 "CXmlDocument(%p)::SetAllocator-Allocator already defined or document already started.", this);
        return resFE_FAIL;
    }
    m_pAllocator = pAllocator;
    return resS_OK;
}

JxResult CXmlDocument::SetDictionary(const CVector<const char*>* pvecpszDictionary)
{
    if (pvecpszDictionary == nullptr)
    {
        JxTrace2(nullptr, g_stFrameworkXmlDocument, "CXmlDocument(%p)::SetDictionary- cannot set NULL dictionary.",
                 this);
        return resFE_INVALID_ARGUMENT;
    }
    if (m_pvecpszDictionary != nullptr)
    {
        JxTrace2(nullptr, g_stFrameworkXmlDocument,
                 "CXmlDocument(%p)::SetDictionary- there is already a dictionary set.", this);
        return resFE_INVALID_STATE;
    }
    // Only the pointer is kept, so the vector has to stay alive while elements are created or
    // renamed. CXmlElement searches it as a list sorted in strcmp order.
    m_pvecpszDictionary = pvecpszDictionary;
    return resS_OK;
}

CXmlElement* CXmlDocument::CreateRootElement(const char* pszNamespaceUri, const char* pszPrefix, const char* pszName)
{
    if (m_pRootElement)
    {
        JxTrace2(nullptr, g_stFrameworkXmlDocument, "CXmlDocument(%p)::CreateRootElement-Root element already exists.",
                 this);
        return nullptr;
    }
    if (pszName == nullptr)
    {
        JxTrace2(nullptr, g_stFrameworkXmlDocument,
                 "CXmlDocument(%p)::CreateRootElement-Cannot create root element, element name is NULL.", this);
        return nullptr;
    }
    // The root starts without a namespace, because the declaration that PrivateSetNamespace looks
    // up has to stand on it first.
    m_pRootElement = CXmlElement::AllocateElement(this, nullptr, pszName, nullptr);
    if (m_pRootElement && pszNamespaceUri != nullptr &&
        (JxFailed(m_pRootElement->PrivateDeclareNamespace(pszNamespaceUri, pszPrefix, eNSDECLARE_OPTIMIZE,
                                                          eNSDECLPOS_ROOT)) ||
         JxFailed(m_pRootElement->PrivateSetNamespace(pszNamespaceUri))))
    {
        m_pRootElement.reset();
    }
    if (!m_pRootElement)
    {
        JxTrace2(nullptr, g_stFrameworkXmlDocument,
                 "CXmlDocument(%p)::CreateRootElement- failed to create the root element.", this);
    }
    return m_pRootElement.get();
}

JxResult CXmlDocument::Parse(std::string_view text)
{
    // A root left behind by a failed parse counts too: ReleaseRootElement has to come before the
    // next try.
    if (m_pWorkingElement != nullptr || m_pRootElement)
    {
        JxTrace2(nullptr, g_stFrameworkXmlDocument, "CXmlDocument(%p)::Parse-%s", this,
                 m_pWorkingElement != nullptr ? "Already parsing a document!" : "Cannot parse a second document!");
        return resFE_FAIL;
    }
    CEComPtr<IXmlParser> pParser;
    if (JxFailed(pParser.CreateInstance(CLSID_CXmlParser)))
    {
        JxTrace2(nullptr, g_stFrameworkXmlDocument, "CXmlDocument(%p)::Parse-Could not create parser!", this);
        return resFE_FAIL;
    }

    // A tree that comes into being is one change.
    IXmlDocumentMgr* const pDocumentMgr = std::exchange(m_pDocumentMgr, nullptr);
    // With both managers taken away, the notifying calls in the event handlers report to nobody.
    IXmlDocumentChangeMgr* const pChangeMgr = std::exchange(m_pChangeMgr, nullptr);
    m_resBuild = resS_OK;
    JxResult res = pParser->Parse(this, text);
    if (JxSucceeded(res) && JxFailed(m_resBuild))
    {
        res = m_resBuild;
    }
    m_strText.EraseAll();
    m_pWorkingElement = nullptr;
    // The managers come back after a failure too, and before EvDocumentChanged, so that the
    // manager finds a document that is no longer being parsed.
    m_pDocumentMgr = pDocumentMgr;
    m_pChangeMgr = pChangeMgr;
    if (JxSucceeded(res) && m_pChangeMgr != nullptr)
    {
        m_pChangeMgr->EvDocumentChanged(*this);
    }
    return res;
}

void CXmlDocument::EvStartElement(const char* pszNamespaceUri, const char* pszName,
                                  std::span<const SAttribute> attributes, std::span<const SDeclaration> namespaces)
{
    // Text before a child element is layout.
    m_strText.EraseAll();
    if (JxFailed(m_resBuild))
    {
        return;
    }

    const SDeclaration* pstOwn = nullptr;
    // There is no break on a match, so the last one wins. If the default namespace "u" arrives
    // first and prefix p for "u" second, pstOwn ends at p, and CreateRootElement is asked for that
    // prefix.
    for (const SDeclaration& rstDeclaration : namespaces)
    {
        if (pszNamespaceUri != nullptr && rstDeclaration.m_pszNamespaceUri != nullptr &&
            (m_bCaseSensitive ? std::strcmp(rstDeclaration.m_pszNamespaceUri, pszNamespaceUri)
                              : JxStringCaseCompare(rstDeclaration.m_pszNamespaceUri, pszNamespaceUri)) == 0)
        {
            pstOwn = &rstDeclaration;
        }
    }

    // A child is created without its namespace, since the declaration may belong on the child
    // itself, while PrivateCreateElement looks it up from the parent.
    m_pWorkingElement =
        m_pWorkingElement == nullptr
            ? CreateRootElement(pszNamespaceUri, pstOwn == nullptr ? nullptr : pstOwn->m_pszPrefix, pszName)
            : m_pWorkingElement->PrivateCreateElement(nullptr, pszName, nullptr, eCREATE_LAST_CHILD);
    if (m_pWorkingElement == nullptr)
    {
        JxTrace2(nullptr, g_stFrameworkXmlDocument, "CXmlDocument(%p)::EvStartElement- failed to create the element.",
                 this);
        m_resBuild = resFE_FAIL;
        return;
    }

    const auto declare = [this](const SDeclaration& rstDeclaration) {
        // Without a URI it takes the default namespace away.
        const char* const pszUri = rstDeclaration.m_pszNamespaceUri == nullptr ? "" : rstDeclaration.m_pszNamespaceUri;
        if (JxFailed(m_pWorkingElement->PrivateDeclareNamespace(pszUri, rstDeclaration.m_pszPrefix, eNSDECLARE_FORCE,
                                                                eNSDECLPOS_CURRENT)))
        {
            JxTrace2(
                nullptr, g_stFrameworkXmlDocument,
                "CXmlDocument(%p)::EvStartElement- failed to declare the \"%s\" (\"%s\") namespace; ignoringerror.",
                this, pszUri, rstDeclaration.m_pszPrefix == nullptr ? "" : rstDeclaration.m_pszPrefix);
        }
    };
    // The element's own declaration comes first; meeting it again changes nothing.
    if (pstOwn != nullptr)
    {
        declare(*pstOwn);
    }
    std::for_each(namespaces.begin(), namespaces.end(), declare);

    // Only now is it known which prefixes still mean what they mean further up.
    if (pszNamespaceUri != nullptr)
    {
        m_resBuild = m_pWorkingElement->PrivateSetNamespace(pszNamespaceUri);
    }
    // Attributes follow the declarations because PrivateAppendAttribute refuses a namespace that
    // is not declared yet. JxRGetWorstOf keeps an earlier failure from being overwritten by a
    // later success.
    for (const SAttribute& rstAttribute : attributes)
    {
        m_resBuild = JxRGetWorstOf(m_resBuild, m_pWorkingElement->PrivateAppendAttribute(rstAttribute.m_pszNamespaceUri,
                                                                                         rstAttribute.m_pszName,
                                                                                         rstAttribute.m_pszValue));
    }
}

void CXmlDocument::EvCharacterData(std::string_view text)
{
    // Pieces are joined until the next start or end event. After a failed append EvEndElement
    // stores nothing, so no shortened value gets into the tree.
    if (JxFailed(m_strText.Append(text)))
    {
        m_resBuild = resFE_FAIL;
    }
}

void CXmlDocument::EvEndElement()
{
    if (JxFailed(m_resBuild) || m_pWorkingElement == nullptr)
    {
        return;
    }
    for (const char c : {'\r', '\n', '\t', ' '})
    {
        m_strText.TrimLeftSide(c);
    }
    for (const char c : {' ', '\t', '\r', '\n'})
    {
        m_strText.TrimRightSide(c);
    }
    // PrivateSetValue deletes the children, so mere layout must not reach it. For an element a
    // with a child b and a line break after b, the "\n" is trimmed to nothing and b stays.
    if (!m_strText.IsEmpty())
    {
        m_resBuild = m_pWorkingElement->PrivateSetValue(m_strText.CStr());
        m_strText.EraseAll();
    }
    // The root stays the working element after its end; Parse clears it.
    if (m_pWorkingElement->GetParentElement() != nullptr)
    {
        m_pWorkingElement = m_pWorkingElement->GetParentElement();
    }
}

JxResult CXmlDocument::Serialize(CBlob& rblob)
{
    CEComPtr<IXmlGenericWriter> pWriter;
    if (!m_pRootElement || JxFailed(pWriter.CreateInstance(CLSID_CXmlWriter)))
    {
        return resFE_FAIL;
    }
    JxResult res = pWriter->StartDocument(&rblob, "UTF-8", eEOL_LF, IXmlGenericWriter::eDECLARATION);
    if (JxSucceeded(res))
    {
        res = m_pRootElement->Serialize(*pWriter);
    }
    // After a failure EndDocument is not called, so what the blob holds then is not a finished
    // document.
    return JxFailed(res) ? res : pWriter->EndDocument();
}

JxResult InitializeCXmlDocument()
{
    return RegisterECom(CLSID_CXmlDocument, &CreateEComObject<CXmlDocument>);
}

void FinalizeCXmlDocument()
{
    if (JxFailed(UnregisterECom(CLSID_CXmlDocument)))
    {
        JxTrace2(nullptr, g_stFrameworkXmlDocument,
                 "CXmlDocument(static)::FinalizeCXmlDocument-Could not unregister ECOM class ID.");
    }
}

} // namespace JxTech
