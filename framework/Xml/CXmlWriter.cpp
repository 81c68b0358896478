/*
 * Formats tags, attributes and values as text and passes them straight to an output handler, with
 * no tree in between. The tag methods go through WriteTag, which adds tabs and line breaks, and
 * m_uIndentLevel links starts with ends: both start methods raise it, EndElement and
 * EndEmptyElementAttribute lower it. The caller supplies the names again for end tags, so it has
 * to pair them itself. An element with attributes needs its start, then the attributes, then one
 * of the two attribute ends.
 */
#include "Xml/CXmlWriter.h"

#include "Basic/FrameworkTraceNodes.h"
#include "Basic/JxAssert.h"
#include "Basic/JxTrace.h"

namespace JxTech
{

CXmlWriter::CXmlWriter(IXmlWriterOutputHandler* pXmlWriterOutputHandler, EEolMode eEolMode)
    : m_pXmlWriterOutputHandler(pXmlWriterOutputHandler), m_eEolMode(eEolMode)
{
}

// Needed after the default constructor; without a handler, Write asserts and answers false.
void CXmlWriter::Initialize(IXmlWriterOutputHandler* pXmlWriterOutputHandler, EEolMode eEolMode)
{
    JX_ASSERT(pXmlWriterOutputHandler != nullptr);
    m_pXmlWriterOutputHandler = pXmlWriterOutputHandler;
    m_eEolMode = eEolMode;
}

bool CXmlWriter::StartDocument(const char* pszVersion, const char* pszEncoding, bool bStandalone)
{
    if (!JX_ASSERT(pszVersion != nullptr && pszEncoding != nullptr))
    {
        return false;
    }
    // Replaces the initial setting, which also asks for eXML_NON_ASCII, by what this encoding
    // needs. The blanks stay in because the flags serve attribute values.
    m_uReferences = eXML_BLANKS | XmlReferencesOf(pszEncoding);
    m_strPiece = "<?xml version=\"";
    m_strPiece.append(pszVersion).append("\" encoding=\"").append(pszEncoding);
    m_strPiece.append("\" standalone=\"").append(bStandalone ? "yes" : "no").append("\"?>").append(XmlEol(m_eEolMode));
    return Write(m_strPiece);
}

bool CXmlWriter::EndDocument()
{
    return JX_ASSERT(m_uIndentLevel == 0);
}

bool CXmlWriter::StartElement(const char* pszName, EIndentingMode eIndentingMode)
{
    // The tag is indented at the old level, and what follows stands one deeper.
    return WriteTag(m_uIndentLevel++, "<", pszName, ">", eIndentingMode);
}

bool CXmlWriter::EndElement(const char* pszName, EIndentingMode eIndentingMode)
{
    if (!JX_ASSERT(m_uIndentLevel > 0))
    {
        return false;
    }
    --m_uIndentLevel;
    // Lowered first, so the end tag lines up with its start tag. With eNO_INDENT it follows a
    // value on the same line and gets no tabs.
    return WriteTag(eIndentingMode == eINDENT ? m_uIndentLevel : 0, "</", pszName, ">", eINDENT);
}

bool CXmlWriter::EmptyElement(const char* pszName, EIndentingMode eIndentingMode)
{
    return WriteTag(m_uIndentLevel, "<", pszName, "/>", eIndentingMode);
}

bool CXmlWriter::WriteElement(const char* pszName, unsigned uValue)
{
    return WriteElement(pszName, std::to_string(uValue).c_str());
}

bool CXmlWriter::WriteElement(const char* pszName, int nValue)
{
    return WriteElement(pszName, std::to_string(nValue).c_str());
}

bool CXmlWriter::WriteElement(const char* pszName, const char* pszValue)
{
    // Stops at the first step that fails. At level 1 the value 5 gives a tab, the start tag, 5,
    // the end tag and a line break, all on one line.
    return JX_ASSERT(pszValue != nullptr) && StartElement(pszName, eNO_INDENT) && Write(pszValue) &&
           EndElement(pszName, eNO_INDENT);
}

bool CXmlWriter::StartElementAttribute(const char* pszName, EIndentingMode eIndentingMode)
{
    // The empty end string leaves the tag open for attributes. The level is raised already, so
    // EndElementAttribute leaves it alone and the element is closed later by EndElement.
    return WriteTag(m_uIndentLevel++, "<", pszName, "", eIndentingMode);
}

bool CXmlWriter::WriteAttributes(const char* pszName, const char* pszValue)
{
    if (!JX_ASSERT(pszName != nullptr && pszValue != nullptr))
    {
        return false;
    }
    // Assigning drops what an earlier call left in the piece; the blank separates the attribute
    // from what precedes it.
    m_strPiece = ' ';
    m_strPiece.append(pszName).append("=\"");
    // A refused value returns before Write, so nothing of the attribute reaches the handler.
    if (!AppendXmlEscaped(m_strPiece, pszValue, m_uReferences))
    {
        JxTrace2(nullptr, g_stFrameworkXml, "CXmlWriter(%p)::WriteAttributes-The value of %s cannot stand in XML.",
                 this, pszName);
        return false;
    }
    m_strPiece += '"';
    return Write(m_strPiece);
}

bool CXmlWriter::WriteAttributeUInt(const char* pszName, unsigned uValue)
{
    return WriteAttributes(pszName, std::to_string(uValue).c_str());
}

bool CXmlWriter::WriteAttributeInt(const char* pszName, int nValue)
{
    return WriteAttributes(pszName, std::to_string(nValue).c_str());
}

bool CXmlWriter::EndElementAttribute(EIndentingMode eIndentingMode, const char* pszValue)
{
    // The value takes the place of the name in WriteTag, which refuses null, hence the empty
    // string. Indentation is 0 because the text continues the line of the start tag.
    return WriteTag(0, ">", pszValue == nullptr ? "" : pszValue, "", eIndentingMode);
}

bool CXmlWriter::EndEmptyElementAttribute(EIndentingMode eIndentingMode)
{
    if (!JX_ASSERT(m_uIndentLevel > 0))
    {
        return false;
    }
    // The element ends here without an EndElement call, so the level raised by
    // StartElementAttribute is taken back.
    --m_uIndentLevel;
    return WriteTag(0, "/>", "", "", eIndentingMode);
}

bool CXmlWriter::WriteTag(unsigned uIndent, const char* pszStart, const char* pszName, const char* pszEnd,
                          EIndentingMode eIndentingMode)
{
    if (!JX_ASSERT(pszName != nullptr))
    {
        return false;
    }
    // Starts the piece anew: indent 1 with "</", "n" and ">" gives a tab and the end tag of n.
    m_strPiece.assign(uIndent, '\t').append(pszStart).append(pszName).append(pszEnd);
    if (eIndentingMode == eINDENT)
    {
        m_strPiece.append(XmlEol(m_eEolMode));
    }
    return Write(m_strPiece);
}

bool CXmlWriter::Write(std::string_view text)
{
    // The text often points into m_strPiece, which the next call overwrites, so the handler must
    // use or copy it before returning.
    return JX_ASSERT(m_pXmlWriterOutputHandler != nullptr) &&
           m_pXmlWriterOutputHandler->EvXmlWriterOutputHandlerWrite(text);
}

} // namespace JxTech
