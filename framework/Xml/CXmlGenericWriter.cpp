/*
 * Turns structural calls into XML text, building one piece at a time in m_strPiece and handing it
 * to the output function. The element calls look at m_eState, what was written last, to decide
 * whether a pending '>', a line break or an empty-element tag is due; Write then records the new
 * state and empties the piece. m_vecOpenElements supplies both the names for end tags and the
 * depth for indentation. StartDocument has to come first because it sets the output, and
 * EndDocument drops it again.
 */
#include "Xml/CXmlGenericWriter.h"

#include "Basic/FrameworkTraceNodes.h"
#include "Basic/JxAssert.h"
#include "Basic/JxTrace.h"
#include "Cap/CBlob.h"
#include "ECom/ECom.h"

namespace JxTech
{

namespace
{

std::string QualifiedName(const char* pszPrefix, const char* pszName)
{
    return pszPrefix == nullptr ? std::string(pszName) : std::string(pszPrefix).append(":").append(pszName);
}

} // namespace

JxResult CXmlGenericWriter::NonDelegatingQueryIf(const SEComGuid& riid, void** ppInterface)
{
    // Other interface IDs go on to the base class, so its own interfaces stay reachable.
    return OfferIf<IXmlGenericWriter>(this, riid, ppInterface)
               ? resS_OK
               : CEComDelegatingUnknown::NonDelegatingQueryIf(riid, ppInterface);
}

JxResult CXmlGenericWriter::StartDocument(CBlob* pBlob, const char* pszEncoding, EEolMode eEolMode,
                                          unsigned uDocumentType)
{
    // A null blob leaves the function empty, and the other overload refuses that with its "no blob
    // specified" trace.
    FOutput output;
    if (pBlob != nullptr)
    {
        output = [pBlob](std::string_view text) { return pBlob->Append(text); };
    }
    return StartDocument(std::move(output), pszEncoding, eEolMode, uDocumentType);
}

JxResult CXmlGenericWriter::StartDocument(FOutput output, const char* pszEncoding, EEolMode eEolMode,
                                          unsigned uDocumentType)
{
    // The first condition that holds picks the message. A set m_output marks a document in
    // progress, so a second start cannot redirect the first one's text.
    const char* const pszRefusal = m_output                       ? " while another is in progress"
                                   : pszEncoding == nullptr       ? ", no encoding specified"
                                   : uDocumentType > eDECLARATION ? ", invalid document type"
                                   : !output                      ? ", no blob specified"
                                                                  : nullptr;
    if (pszRefusal != nullptr)
    {
        JxTrace2(nullptr, g_stFrameworkXmlGenericWriter,
                 "CXmlGenericWriter(%p)::StartDocument-Cannot start a new document%s.", this, pszRefusal);
        return resFE_FAIL;
    }
    m_output = std::move(output);
    m_eEolMode = eEolMode;
    // Kept for the whole document, since AppendEscaped adds these flags to every value.
    m_uReferences = XmlReferencesOf(pszEncoding);
    if (uDocumentType == eNO_DECLARATION)
    {
        return resS_OK;
    }
    m_strPiece.append("<?xml version=\"1.0\" encoding=\"").append(pszEncoding).append("\" standalone=\"yes\"?>");
    return Write(EState::eDECLARATION);
}

JxResult CXmlGenericWriter::EndDocument()
{
    // Checked before anything is written, so the caller can still close the elements and call
    // again.
    if (!m_vecOpenElements.empty())
    {
        JxTrace2(nullptr, g_stFrameworkXmlGenericWriter,
                 "CXmlGenericWriter(%p)::EndDocument-Cannot end document, still need to close %u element(s).", this,
                 static_cast<unsigned>(m_vecOpenElements.size()));
        return resFE_FAIL;
    }
    if (!m_output)
    {
        return resFE_FAIL;
    }
    // Ends the last line. With eEOL_NONE the piece stays empty, yet the output is still called
    // with it.
    BreakLine(0);
    const JxResult res = Write(m_eState);
    // Dropped even when the last write failed, so a new document can be started afterwards.
    m_output = nullptr;
    return res;
}

JxResult CXmlGenericWriter::StartElement(const char* pszPrefix, const char* pszName)
{
    if (!JX_ASSERT(pszName != nullptr))
    {
        return resFE_INVALID_ARGUMENT;
    }
    // The parent's start tag was left open for attributes; a child ends that chance.
    if (m_eState == EState::eOPEN_START_TAG)
    {
        m_strPiece += '>';
    }
    // Text stays together with the elements in it.
    if (m_eState != EState::eVALUE && m_eState != EState::eNOTHING)
    {
        // The new name is not on the stack yet, so the size counts the ancestors: 0 tabs for the
        // root, 2 for an element inside two others.
        BreakLine(m_vecOpenElements.size());
    }
    m_vecOpenElements.push_back(QualifiedName(pszPrefix, pszName));
    m_strPiece.append("<").append(m_vecOpenElements.back());
    return Write(EState::eOPEN_START_TAG);
}

JxResult CXmlGenericWriter::DeclareNamespace(const char* pszPrefix, const char* pszNamespaceUri)
{
    // Builds on WriteAttribute, so the same place rule and escaping apply. Prefix "p" gives
    // xmlns:p="...", a null prefix gives the default declaration xmlns="...", and a null URI is
    // written as an empty value.
    return WriteAttribute(pszPrefix == nullptr ? nullptr : "xmlns", pszPrefix == nullptr ? "xmlns" : pszPrefix,
                          pszNamespaceUri == nullptr ? "" : pszNamespaceUri);
}

JxResult CXmlGenericWriter::WriteAttribute(const char* pszPrefix, const char* pszName, const char* pszValue)
{
    if (m_eState != EState::eOPEN_START_TAG)
    {
        return resFE_FAIL;
    }
    if (!JX_ASSERT(pszName != nullptr && pszValue != nullptr))
    {
        return resFE_INVALID_ARGUMENT;
    }
    m_strPiece.append(" ").append(QualifiedName(pszPrefix, pszName)).append("=\"");
    // XML readers turn literal tabs and line breaks in attribute values into spaces, hence
    // eXML_BLANKS here but not in WriteValue. On failure the state is unchanged, so the start tag
    // still takes other attributes.
    const JxResult res = AppendEscaped(pszValue, eXML_BLANKS);
    if (JxFailed(res))
    {
        return res;
    }
    m_strPiece += '"';
    return Write(m_eState);
}

JxResult CXmlGenericWriter::WriteValue(const char* pszText)
{
    if (m_vecOpenElements.empty())
    {
        return resFE_FAIL;
    }
    if (!JX_ASSERT(pszText != nullptr))
    {
        return resFE_INVALID_ARGUMENT;
    }
    if (m_eState == EState::eOPEN_START_TAG)
    {
        // If the escaping below fails, this '>' is discarded with the piece and the state still
        // says eOPEN_START_TAG, so the next call adds it again.
        m_strPiece += '>';
    }
    const JxResult res = AppendEscaped(pszText, 0);
    // Even an empty text moves the state to eVALUE, so EndElement then writes a full end tag
    // instead of the short form.
    return JxFailed(res) ? res : Write(EState::eVALUE);
}

JxResult CXmlGenericWriter::EndElement(bool bForceEndTag)
{
    if (m_vecOpenElements.empty())
    {
        return resFE_FAIL;
    }
    if (m_eState == EState::eOPEN_START_TAG && !bForceEndTag)
    {
        m_strPiece += "/>";
    }
    else
    {
        if (m_eState == EState::eOPEN_START_TAG)
        {
            m_strPiece += '>';
        }
        else if (m_eState == EState::eEND_TAG)
        {
            // The element being closed is still on the stack; less one, the size is the
            // indentation of its own start tag. After a value or a forced end tag no break is
            // added, as it would become part of the content.
            BreakLine(m_vecOpenElements.size() - 1);
        }
        m_strPiece.append("</").append(m_vecOpenElements.back()).append(">");
    }
    // Popped after the name has gone into the piece, because back() is read above.
    m_vecOpenElements.pop_back();
    return Write(EState::eEND_TAG);
}

void CXmlGenericWriter::BreakLine(size_t uIndent)
{
    // Break and tabs go together: without line breaks, tabs would end up in the middle of a line.
    if (m_eEolMode != eEOL_NONE)
    {
        m_strPiece.append(XmlEol(m_eEolMode)).append(uIndent, '\t');
    }
}

JxResult CXmlGenericWriter::AppendEscaped(const char* pszText, unsigned uReferences)
{
    if (AppendXmlEscaped(m_strPiece, pszText, uReferences | m_uReferences | eXML_APOSTROPHE))
    {
        return resS_OK;
    }
    // Discards the whole piece, including what the caller put in before the value, so no
    // half-built attribute or tag reaches the output with the next call.
    m_strPiece.clear();
    JxTrace2(nullptr, g_stFrameworkXmlGenericWriter, "CXmlGenericWriter(%p)::Write-The text cannot stand in XML.",
             this);
    return resFE_FAIL;
}

JxResult CXmlGenericWriter::Write(EState eState)
{
    // The state moves on and the piece is emptied whether or not the output succeeds, so failed
    // text is not offered again by a later call.
    m_eState = eState;
    JxResult res = resFE_FAIL;
    if (m_output)
    {
        res = m_output(m_strPiece);
    }
    else
    {
        JxTrace2(nullptr, g_stFrameworkXmlGenericWriter, "CXmlGenericWriter(%p)::Write-No output to write message to.",
                 this);
    }
    m_strPiece.clear();
    return res;
}

JxResult InitializeCXmlGenericWriter()
{
    return RegisterECom(CLSID_CXmlWriter, [](IEComUnknown* pOuterIEComUnknown, CEComDelegatingUnknown** ppObject) {
        // The writer cannot be part of an outer object, so a request that brings one is refused.
        return pOuterIEComUnknown != nullptr ? resFE_INVALID_ARGUMENT
                                             : CreateEComObject<CXmlGenericWriter>(nullptr, ppObject);
    });
}

void FinalizeCXmlGenericWriter()
{
    // A failure is just traced, as there is no result to return it in.
    if (JxFailed(UnregisterECom(CLSID_CXmlWriter)))
    {
        JxTrace2(nullptr, g_stFrameworkXmlGenericWriter,
                 "CXmlGenericWriter(static)::FinalizeCXmlGenericWriter-Could not unregister ECOM class ID.");
    }
}

} // namespace JxTech
