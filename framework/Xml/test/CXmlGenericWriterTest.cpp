/*
 * Drives the generic writer into a CBlob and compares the complete text. The first test writes one
 * small document for each of two line-end modes. The second sends a single writer through a table
 * of steps, where the outcome of a step depends on the elements and the open start tag that
 * earlier steps left behind.
 */
#include "XmlTreeFixture.h"

#include <functional>

using namespace JxTech;

namespace
{

TEST_F(XmlTreeTest, WriterLaysOutADocument)
{
    struct SCase
    {
        EEolMode eEol;
        const char* pszText;
    };
    // With eEOL_NONE the tabs go along with the line ends. The last argument of StartDocument is 1
    // here and brings the declaration; the next test passes 0 and gets none.
    for (const SCase& rstCase :
         {SCase{eEOL_LF,
                "<?xml version=\"1.0\" encoding=\"UTF-8\" standalone=\"yes\"?>\n<a>\n\t<b>x</b>\n\t<c/>\n</a>\n"},
          {eEOL_NONE, "<?xml version=\"1.0\" encoding=\"UTF-8\" standalone=\"yes\"?><a><b>x</b><c/></a>"}})
    {
        CEComPtr<IXmlGenericWriter> pWriter;
        ASSERT_EQ(pWriter.CreateInstance(CLSID_CXmlWriter), resS_OK);
        CBlob blob;
        EXPECT_EQ(pWriter->StartDocument(&blob, "UTF-8", rstCase.eEol, 1), resS_OK);
        EXPECT_EQ(pWriter->StartDocument(&blob, "UTF-8", rstCase.eEol, 1), resFE_FAIL);
        pWriter->StartElement(nullptr, "a");
        pWriter->StartElement(nullptr, "b");
        pWriter->WriteValue("x");
        pWriter->EndElement(false);
        pWriter->StartElement(nullptr, "c");
        pWriter->EndElement(false);
        // Element a is still open, so the document cannot end yet. The refusal does no harm: after
        // one more EndElement the same call succeeds.
        EXPECT_EQ(pWriter->EndDocument(), resFE_FAIL);
        pWriter->EndElement(false);
        EXPECT_EQ(pWriter->EndDocument(), resS_OK);
        EXPECT_EQ(blob.View(), rstCase.pszText);
    }
}

TEST_F(XmlTreeTest, WriterEscapesClosesAndRefuses)
{
    using FStep = std::function<JxResult(IXmlGenericWriter&)>;
    struct SCase
    {
        FStep step;
        const char* pszAdded;
        JxResult res = resS_OK;
    };
    // The order matters. A start tag stays open for namespaces and attributes until a value, even
    // an empty one, closes it; from then on both are refused. A line feed is escaped in an
    // attribute but kept in text.
    const SCase astCASES[] = {
        {[](auto& r) { return r.WriteValue("x"); }, "", resFE_FAIL},
        {[](auto& r) { return r.EndElement(false); }, "", resFE_FAIL},
        {[](auto& r) { return r.StartElement("p", "a"); }, "<p:a"},
        {[](auto& r) { return r.DeclareNamespace("p", "it's"); }, " xmlns:p=\"it&#39;s\""},
        {[](auto& r) { return r.DeclareNamespace(nullptr, nullptr); }, " xmlns=\"\""},
        {[](auto& r) { return r.WriteAttribute("p", "b", "\xC3\xA9\n"); }, " p:b=\"&#233;&#10;\""},
        {[](auto& r) { return r.WriteAttribute(nullptr, "c", "\x01"); }, "", resFE_FAIL},
        {[](auto& r) { return r.WriteAttribute(nullptr, "c", 1.5f); }, " c=\"1.500000\""},
        {[](auto& r) { return r.WriteValue("\x01"); }, "", resFE_FAIL},
        {[](auto& r) { return r.WriteValue(""); }, ">"},
        {[](auto& r) { return r.WriteValue(-1); }, "-1"},
        {[](auto& r) { return r.WriteValue("<\n\r"); }, "&#60;\n&#13;"},
        {[](auto& r) { return r.WriteAttribute(nullptr, "d", "e"); }, "", resFE_FAIL},
        {[](auto& r) { return r.DeclareNamespace("p", "q"); }, "", resFE_FAIL},
        {[](auto& r) { return r.StartElement(nullptr, "f"); }, "<f"},
        {[](auto& r) { return r.EndElement(true); }, "></f>"},
        {[](auto& r) { return r.EndElement(false); }, "\r\n</p:a>"},
    };
    CEComPtr<IXmlGenericWriter> pWriter;
    ASSERT_EQ(pWriter.CreateInstance(CLSID_CXmlWriter), resS_OK);
    CBlob blob;
    ASSERT_EQ(pWriter->StartDocument(&blob, "US-ASCII", eEOL_CRLF, 0), resS_OK);
    std::string strExpected;
    for (const SCase& rstCase : astCASES)
    {
        // The expected text accumulates, so a refused step that wrote anything would show up here.
        strExpected += rstCase.pszAdded;
        EXPECT_EQ(rstCase.step(*pWriter), rstCase.res);
        ASSERT_EQ(blob.View(), strExpected);
    }
}

} // namespace
