/*
 * Checks CXmlWriter by its exact output, by reading that output back with CXmlParser, and by calls
 * that must fail. COutput stands at the writer's end and can be given limited room, so that a
 * failing output can be tried. CValueReader stands at the parser's end and keeps the one attribute
 * value that is compared.
 */
#include "Xml/CXmlWriter.h"

#include "Xml/CXmlParser.h"

#include <gtest/gtest.h>
#include <string>

using namespace JxTech;

namespace
{

class COutput : public IXmlWriterOutputHandler
{
public:
    // Takes a piece whole or not at all. A refused piece leaves the earlier text in place.
    bool EvXmlWriterOutputHandlerWrite(std::string_view text) override
    {
        if (m_strText.size() + text.size() > m_uRoom)
        {
            return false;
        }
        m_strText += text;
        return true;
    }

    std::string m_strText;
    size_t m_uRoom = SIZE_MAX;
};

class CValueReader : public IXmlParserHandler
{
public:
    void EvXmlParserHandlerStartElement(const char* pszName, const CXmlAttributes& rAttributes, size_t) override
    {
        const char* pszValue = rAttributes.Find("Value");
        // The word none marks a missing attribute, which must not be confused with an empty value.
        m_strValue = pszValue == nullptr ? "none" : pszValue;
    }

    std::string m_strValue;
};

TEST(CXmlWriter, WritesADocument)
{
    struct SCase
    {
        EEolMode eEol;
        const char* pszEol;
    };
    // Unlike the generic writer, this one keeps its tabs when the line ends are eEOL_NONE.
    for (const SCase& rstCase : {SCase{eEOL_LF, "\n"}, {eEOL_CR, "\r"}, {eEOL_CRLF, "\r\n"}, {eEOL_NONE, ""}})
    {
        COutput output;
        CXmlWriter writer(&output, rstCase.eEol);
        EXPECT_TRUE(writer.StartDocument("1.0", "US-ASCII", true));
        EXPECT_TRUE(writer.StartElement("Config", CXmlWriter::eINDENT));
        EXPECT_TRUE(writer.StartElementAttribute("Object", CXmlWriter::eNO_INDENT));
        EXPECT_TRUE(writer.WriteAttributes("Name", "it's <b>"));
        EXPECT_TRUE(writer.WriteAttributeInt("Low", INT32_MIN));
        EXPECT_TRUE(writer.WriteAttributeUInt("High", UINT32_MAX));
        EXPECT_TRUE(writer.EndEmptyElementAttribute(CXmlWriter::eINDENT));
        EXPECT_TRUE(writer.StartElementAttribute("Table", CXmlWriter::eNO_INDENT));
        EXPECT_TRUE(writer.EndElementAttribute(CXmlWriter::eINDENT));
        EXPECT_TRUE(writer.WriteElement("Row", -1));
        EXPECT_TRUE(writer.EmptyElement("Row", CXmlWriter::eINDENT));
        // Table and Config are still open. The refused call must write nothing, or the comparison
        // below fails.
        EXPECT_FALSE(writer.EndDocument());
        // Here eNO_INDENT drops the tab that the depth would call for, but the line end still
        // follows.
        EXPECT_TRUE(writer.EndElement("Table", CXmlWriter::eNO_INDENT));
        EXPECT_TRUE(writer.EndElement("Config", CXmlWriter::eINDENT));
        EXPECT_TRUE(writer.EndDocument());

        std::string strExpected;
        for (const char* pszLine : {"<?xml version=\"1.0\" encoding=\"US-ASCII\" standalone=\"yes\"?>", "<Config>",
                                    "\t<Object Name=\"it's &#60;b&#62;\" Low=\"-2147483648\" High=\"4294967295\"/>",
                                    "\t<Table>", "\t\t<Row>-1</Row>", "\t\t<Row/>", "</Table>", "</Config>"})
        {
            strExpected.append(pszLine).append(rstCase.pszEol);
        }
        EXPECT_EQ(output.m_strText, strExpected);
    }
}

TEST(CXmlWriter, AttributeValuesReadBackUnchangedOrAreRefused)
{
    struct SCase
    {
        const char* pszValue;
        bool bHeld = true;
    };
    // Values are UTF-8 whatever the output encoding. Refused are broken sequences and characters
    // that XML does not allow: C0 BC is a two-byte spelling of the less-than sign, ED A0 80 is
    // U+D800, EF BF BF is U+FFFF and F4 90 80 80 is U+110000, one past the last code point.
    constexpr SCase astCASES[] = {
        {""},
        {"a<b>\"c\" & 'd' &#38;\ne\tf\rg\r\nh  "},
        {"\u00e9\u20ac\U0001F4DE\x7F"},
        {"\x01", false},
        {"half \xC3", false},
        {"long form \xC0\xBC", false},
        {"surrogate \xED\xA0\x80", false},
        {"no character \xEF\xBF\xBF", false},
        {"beyond all \xF4\x90\x80\x80", false},
    };
    for (const char* pszEncoding : {"US-ASCII", "ISO-8859-1", "UTF-8"})
    {
        for (const SCase& rstCase : astCASES)
        {
            SCOPED_TRACE(std::string(pszEncoding) + ": " + rstCase.pszValue);
            COutput output;
            CXmlWriter writer(&output, eEOL_LF);
            writer.StartDocument("1.0", pszEncoding, true);
            writer.StartElementAttribute("Scalar", CXmlWriter::eNO_INDENT);
            EXPECT_EQ(writer.WriteAttributes("Value", rstCase.pszValue), rstCase.bHeld);
            writer.EndEmptyElementAttribute(CXmlWriter::eINDENT);

            CValueReader reader;
            // The document must parse even after a refused value, which shows that the attribute
            // was left out as a whole and not cut off halfway.
            EXPECT_EQ(CXmlParser().Parse(&reader, output.m_strText), resS_OK);
            EXPECT_EQ(reader.m_strValue, rstCase.bHeld ? rstCase.pszValue : "none");
        }
    }
}

TEST(CXmlWriter, AFullOutputAndMisuseAreFailures)
{
    COutput output;
    // The empty element and its line end take 5 bytes and the next start tag 3, which leaves 4 of
    // the 12. The 8 bytes of the value do not fit, so WriteElement fails with its start tag
    // already written.
    output.m_uRoom = 12;
    CXmlWriter writer;
    writer.Initialize(&output, eEOL_LF);
    EXPECT_FALSE(writer.EndElement("a", CXmlWriter::eINDENT));
    EXPECT_FALSE(writer.EndEmptyElementAttribute(CXmlWriter::eINDENT));
    EXPECT_FALSE(writer.EmptyElement(nullptr, CXmlWriter::eINDENT));
    EXPECT_FALSE(writer.WriteAttributes("a", nullptr));
    EXPECT_TRUE(writer.EmptyElement("a", CXmlWriter::eINDENT));
    EXPECT_FALSE(writer.WriteElement("a", "too long"));
    EXPECT_EQ(output.m_strText, "<a/>\n<a>");
}

} // namespace
