/*
 * Holds one XML document as an ECOM object: the settings that its elements consult, the root of
 * their tree, and the state of a running parse. Elements keep a reference to the document and ask
 * it for allocator, dictionary, case rule and managers whenever they need them, so the document
 * has to outlive its elements.
 */
#pragma once

#include "Cap/CString.h"
#include "ECom/CEComUnknown.h"
#include "Xml/CXmlElement.h"
#include "Xml/IXmlDocument.h"
#include "Xml/IXmlParser.h"

namespace JxTech
{

// The parser's callback interface is a private base, so outside code cannot feed events to a
// document; Parse passes it on from within.
class CXmlDocument : public CEComDelegatingUnknown, public IXmlDocument, private IXmlParserMgr
{
public:
    explicit CXmlDocument(IEComUnknown* pOuterIEComUnknown) : CEComDelegatingUnknown(pOuterIEComUnknown) {}
    JX_ECOM_UNKNOWN

    JxResult NonDelegatingQueryIf(const SEComGuid& riid, void** ppInterface) override;

    JxResult SetAllocator(IAllocator* pAllocator) override;
    IAllocator* GetAllocator() const override { return m_pAllocator; }
    JxResult SetDictionary(const CVector<const char*>* pvecpszDictionary) override;
    const CVector<const char*>* GetDictionary() const override { return m_pvecpszDictionary; }
    // Read at each comparison, so a change takes effect at once for names and URIs already stored.
    void SetCaseSensitive(bool bCaseSensitive) override { m_bCaseSensitive = bCaseSensitive; }
    bool IsCaseSensitive() const override { return m_bCaseSensitive; }
    void SetDocumentMgr(IXmlDocumentMgr* pMgr) override { m_pDocumentMgr = pMgr; }
    IXmlDocumentMgr* GetDocumentMgr() const override { return m_pDocumentMgr; }
    void SetChangeMgr(IXmlDocumentChangeMgr* pMgr) override { m_pChangeMgr = pMgr; }
    IXmlDocumentChangeMgr* GetChangeMgr() const override { return m_pChangeMgr; }
    void SetOpaque(uintptr_t uOpaque) override { m_uOpaque = uOpaque; }
    uintptr_t GetOpaque() const override { return m_uOpaque; }

    CXmlElement* CreateRootElement(const char* pszNamespaceUri, const char* pszPrefix, const char* pszName) override;
    CXmlElement* GetRootElement() const override { return m_pRootElement.get(); }
    // Frees the whole tree without telling the managers. Element pointers taken from it are
    // invalid afterwards, and CreateRootElement and Parse work again.
    void ReleaseRootElement() override { m_pRootElement.reset(); }
    JxResult Parse(std::string_view text) override;
    JxResult Serialize(CBlob& rblob) override;

private:
    void EvStartElement(const char* pszNamespaceUri, const char* pszName, std::span<const SAttribute> attributes,
                        std::span<const SDeclaration> namespaces) override;
    void EvEndElement() override;
    void EvCharacterData(std::string_view text) override;

    // The allocator, dictionary and managers are plain pointers that this class does not free.
    IAllocator* m_pAllocator = nullptr;
    const CVector<const char*>* m_pvecpszDictionary = nullptr;
    IXmlDocumentMgr* m_pDocumentMgr = nullptr;
    IXmlDocumentChangeMgr* m_pChangeMgr = nullptr;
    uintptr_t m_uOpaque = 0;
    bool m_bCaseSensitive = true;
    CXmlPtr<CXmlElement> m_pRootElement;

    // While a text is parsed.
    CXmlElement* m_pWorkingElement = nullptr; // Receives what comes next.
    CString m_strText;                        // Collected for it.
    JxResult m_resBuild = resS_OK;            // Nothing is built after a failure.
};

JxResult InitializeCXmlDocument();
void FinalizeCXmlDocument();

} // namespace JxTech
