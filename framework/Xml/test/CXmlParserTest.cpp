/*
 * Feeds short texts to CXmlParser and compares what its handler hears, as one string, with the
 * expected string. The recorder owns the parser that calls it, so a callback can steer the parse
 * that is running. Further tests check the traced position of an error and the refusal of
 * declarations inside a DOCTYPE.
 */
#include "Xml/CXmlParser.h"

#include "Basic/FrameworkTraceNodes.h"
#include "Basic/JxTrace.h"

#include <gtest/gtest.h>
#include <string>

using namespace JxTech;

namespace
{

// Writes down what it hears, each callback with a sign of its own.
class CRecorder : public IXmlParserHandler
{
public:
    void EvXmlParserHandlerStartElement(const char* pszName, const CXmlAttributes& rAttributes,
                                        size_t uByteIndex) override
    {
        m_strHeard.append("<").append(pszName).append("@").append(std::to_string(uByteIndex));
        for (const SXmlAttribute& rstAttribute : rAttributes)
        {
            m_strHeard.append(" ").append(rstAttribute.m_pszName).append("=").append(rstAttribute.m_pszValue);
        }
        // Skipping is asked for from within the start callback. The content then arrives as one
        // raw piece, and the end callback still follows.
        if (std::string_view(pszName) == "skip")
        {
            m_parser.SkipElementContent();
        }
    }
    void EvXmlParserHandlerEndElement(const char* pszName, size_t uByteIndex) override
    {
        m_strHeard.append(">").append(pszName).append("@").append(std::to_string(uByteIndex));
    }
    void EvXmlParserHandlerCharacterData(std::string_view text) override { m_strHeard.append("'").append(text); }
    void EvXmlParserHandlerComment(const char* pszText) override { m_strHeard.append("!").append(pszText); }
    void EvXmlParserHandlerDefault(std::string_view text) override { m_strHeard.append("?").append(text); }
    void EvXmlParserHandlerSkippedContent(std::string_view content) override
    {
        m_strHeard.append("[").append(content).append("]");
    }

    CXmlParser m_parser;
    std::string m_strHeard;
};

// The trace handler captures nothing, so it needs a string outside the test to collect into.
std::string ms_strTraced;

TEST(CXmlParser, TellsWhatIsInTheText)
{
    struct SCase
    {
        const char* pszText;
        const char* pszHeard;
        JxResult res = resS_OK;
    };
    // The byte index of an end is that of its closing tag, or the byte after the tag for an empty
    // element: b starts at 3, is four bytes long and ends at 7. A skip nested in a skipped one is
    // plain content and gets no callbacks. On failure, what was heard before the fault stays.
    constexpr SCase astCASES[] = {
        {"<a y='1' x='&#10;2'/>", "<a@0 y=1 x=\n2>a@21"},
        {"<p:a xmlns:p='u'>t</p:a>", "<p:a@0 xmlns:p=u't>p:a@18"},
        {"<a><!--c--><?go on?></a>", "<a@0!c?<?go on?>>a@20"},
        {"<a><skip><c>t</c><!--c--><skip/></skip>t</a>", "<a@0<skip@3[<c>t</c><!--c--><skip/>]>skip@32't>a@40"},
        {"<a><skip/><skip></skip ></a>", "<a@0<skip@3[]>skip@10<skip@10[]>skip@16>a@24"},
        {"", "", resFE_FAIL},
        {"<a><b/>", "<a@0<b@3>b@7", resFE_FAIL},
        {"<a></b>", "<a@0", resFE_FAIL},
        {"<a><skip>", "<a@0<skip@3", resFE_FAIL},
        {nullptr, "", resFE_INVALID_ARGUMENT},
    };
    CRecorder recorder;
    for (const SCase& rstCase : astCASES)
    {
        recorder.m_strHeard.clear();
        // A string_view must not be built from a null pointer, so the null row becomes a default
        // view. The parser tells it from the empty text: one is an invalid argument, the other a
        // failed parse.
        const std::string_view text = rstCase.pszText == nullptr ? std::string_view() : rstCase.pszText;
        EXPECT_EQ(recorder.m_parser.Parse(&recorder, text), rstCase.res) << text;
        EXPECT_EQ(recorder.m_strHeard, rstCase.pszHeard);
    }
    EXPECT_EQ(CXmlParser().Parse(nullptr, "<a/>"), resFE_INVALID_ARGUMENT);
}

TEST(CXmlParser, TracesWhereATextIsBroken)
{
    InitializeJxTrace();
    JxTraceRegisterNode(&g_stTraceRoot, &g_stFrameworkXml, "Xml");
    JxTraceEnableMaxLevels(9);
    ms_strTraced.clear();
    const JxTraceOutputHandler pfnCollect = [](uint32_t, const void*, const char* pszLine, size_t) {
        ms_strTraced += pszLine;
    };
    JxTraceAddOutputHandler(pfnCollect);

    CRecorder recorder;
    // The unfinished tag follows one space on the second line, and is reported as 2:1: lines count
    // from 1, columns from 0.
    EXPECT_EQ(recorder.m_parser.Parse(&recorder, "<a>\n <b x='1"), resFE_FAIL);

    JxTraceRemoveOutputHandler(pfnCollect);
    JxTraceUnregisterNode(&g_stTraceRoot, &g_stFrameworkXml);
    EXPECT_NE(ms_strTraced.find("::Parse()-ERROR parsing at 2:1 \"unclosed token\"."), std::string::npos)
        << ms_strTraced;
}

TEST(CXmlParser, RefusesDeclarations)
{
    constexpr const char* apszDECLARATIONS[] = {
        "<!ENTITY e '0123456789'><!ENTITY f '&e;&e;&e;&e;&e;&e;&e;&e;'>",
        "<!ENTITY e SYSTEM '/etc/passwd'>",
        "<!ENTITY % e SYSTEM '/etc/passwd'> %e;",
        "<!ATTLIST a x CDATA '1' y CDATA '2'>",
    };
    CRecorder recorder;
    for (const char* pszDeclaration : apszDECLARATIONS)
    {
        const std::string strText = std::string("<!DOCTYPE a [") + pszDeclaration + "]><a/>";
        // The element a refers to no entity, so the failure comes from the DOCTYPE itself, before
        // any element is reported.
        EXPECT_EQ(recorder.m_parser.Parse(&recorder, strText), resFE_FAIL) << strText;
        EXPECT_EQ(recorder.m_strHeard, "");
    }
    // An external identifier alone is accepted. The DOCTYPE takes 37 bytes, hence the index of a.
    EXPECT_EQ(recorder.m_parser.Parse(&recorder, "<!DOCTYPE a PUBLIC 'b' '/etc/passwd'><a/>"), resS_OK);
    EXPECT_EQ(recorder.m_strHeard, "<a@37>a@41");
}

} // namespace
