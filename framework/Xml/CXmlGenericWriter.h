/*
 * Declares the writer behind IXmlGenericWriter, which keeps its place in the document between
 * calls. The output, the last thing written and the stack of open names together decide which
 * calls are accepted and how the next piece begins.
 */
#pragma once

#include "ECom/CEComUnknown.h"
#include "Xml/IXmlGenericWriter.h"

#include <vector>

namespace JxTech
{

class CXmlGenericWriter : public CEComDelegatingUnknown, public IXmlGenericWriter
{
public:
    explicit CXmlGenericWriter(IEComUnknown* pOuterIEComUnknown) : CEComDelegatingUnknown(pOuterIEComUnknown) {}
    JX_ECOM_UNKNOWN

    JxResult NonDelegatingQueryIf(const SEComGuid& riid, void** ppInterface) override;

    JxResult StartDocument(CBlob* pBlob, const char* pszEncoding, EEolMode eEolMode, unsigned uDocumentType) override;
    JxResult StartDocument(FOutput output, const char* pszEncoding, EEolMode eEolMode, unsigned uDocumentType) override;
    JxResult EndDocument() override;
    JxResult StartElement(const char* pszPrefix, const char* pszName) override;
    JxResult DeclareNamespace(const char* pszPrefix, const char* pszNamespaceUri) override;
    JxResult WriteAttribute(const char* pszPrefix, const char* pszName, const char* pszValue) override;
    JxResult WriteValue(const char* pszText) override;
    JxResult EndElement(bool bForceEndTag) override;

private:
    // What was written last.
    enum class EState
    {
        eNOTHING,
        eDECLARATION,
        eOPEN_START_TAG, // Its ">" is still to come.
        eVALUE,
        eEND_TAG
    };

    void BreakLine(size_t uIndent);
    JxResult AppendEscaped(const char* pszText, unsigned uReferences);
    // Sends m_strPiece and makes eState the new state.
    JxResult Write(EState eState);

    // Empty while no document is in progress.
    FOutput m_output;
    EEolMode m_eEolMode = eEOL_CRLF;
    unsigned m_uReferences = 0; // That the encoding asks for.
    EState m_eState = EState::eNOTHING;
    // With the prefix, ready for the end tag; the size is the nesting depth.
    std::vector<std::string> m_vecOpenElements; // Names as written.
    // Empty between public calls, as both Write and a failed AppendEscaped clear it.
    std::string m_strPiece;                     // Being put together.
};

// Has to run before the class can be created by CLSID_CXmlWriter.
JxResult InitializeCXmlGenericWriter();
void FinalizeCXmlGenericWriter();

} // namespace JxTech
