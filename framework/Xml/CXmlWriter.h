#pragma once

#include "Xml/IXmlWriterOutputHandler.h"
#include "Xml/XmlText.h"

namespace JxTech
{

// Writes XML piece by piece as its caller drives it: the declaration, indented tags, attributes, values.
//
// Every operation answers false when its text could not be written whole. The file then holds no valid
// document: keep the old one. Attribute values are UTF-8 and read back byte for byte; names and the values
// of elements are written as they are and must need no escaping.
class CXmlWriter
{
public:
    enum EIndentingMode
    {
        eINDENT,   // A line break follows.
        eNO_INDENT // None does. A start tag is always indented, an end tag always followed by a line break.
    };

    CXmlWriter() = default;
    CXmlWriter(IXmlWriterOutputHandler* pXmlWriterOutputHandler, EEolMode eEolMode);
    void Initialize(IXmlWriterOutputHandler* pXmlWriterOutputHandler, EEolMode eEolMode);

    bool StartDocument(const char* pszVersion, const char* pszEncoding, bool bStandalone);
    // Writes nothing; false while an element is open.
    bool EndDocument();

    bool StartElement(const char* pszName, EIndentingMode eIndentingMode); // <name>
    bool EndElement(const char* pszName, EIndentingMode eIndentingMode);   // </name>, indented with eINDENT
    bool EmptyElement(const char* pszName, EIndentingMode eIndentingMode); // <name/>
    bool WriteElement(const char* pszName, unsigned uValue);               // <name>value</name>
    bool WriteElement(const char* pszName, int nValue);
    bool WriteElement(const char* pszName, const char* pszValue);

    // An element with attributes: the start, each attribute, then one of the ends.
    bool StartElementAttribute(const char* pszName, EIndentingMode eIndentingMode); // <name
    bool WriteAttributes(const char* pszName, const char* pszValue);
    bool WriteAttributeUInt(const char* pszName, unsigned uValue);
    bool WriteAttributeInt(const char* pszName, int nValue);
    bool EndElementAttribute(EIndentingMode eIndentingMode,
                             const char* pszValue = nullptr);     // > and the value; still open
    bool EndEmptyElementAttribute(EIndentingMode eIndentingMode); // />

private:
    bool WriteTag(unsigned uIndent, const char* pszStart, const char* pszName, const char* pszEnd,
                  EIndentingMode eIndentingMode);
    bool Write(std::string_view text);

    IXmlWriterOutputHandler* m_pXmlWriterOutputHandler = nullptr;
    EEolMode m_eEolMode = eEOL_LF;
    unsigned m_uIndentLevel = 0; // The number of open elements.
    unsigned m_uReferences = eXML_BLANKS | eXML_NON_ASCII;
    std::string m_strPiece; // Being put together.
};

} // namespace JxTech
