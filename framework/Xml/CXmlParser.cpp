/*
 * Runs expat over a text held in memory and passes its events on to an IXmlParserHandler. Parse
 * hands expat the parser object as user data, and the static callbacks cast it back to reach the
 * handler and the skip state. When the handler calls SkipElementContent from its start event, the
 * callbacks hold back the events inside that element and count depth instead; the end callback
 * then cuts the content out of the original text by byte offsets.
 */
#include "Xml/CXmlParser.h"

#include "Basic/FrameworkTraceNodes.h"
#include "Basic/JxAssert.h"
#include "Basic/JxTrace.h"

#include <climits>
#include <expat.h>

namespace JxTech
{

JxResult CXmlParser::Parse(IXmlParserHandler* pHandler, std::string_view text)
{
    // XML_Parse takes the length as an int, so a longer text would not fit.
    if (pHandler == nullptr || text.data() == nullptr || text.size() > INT_MAX)
    {
        JxTrace2(nullptr, g_stFrameworkXml, "CXmlParser(%p)::Parse-Invalid argument.", this);
        return resFE_INVALID_ARGUMENT;
    }

    m_pXMLParser = XML_ParserCreate(nullptr);
    if (!JX_ASSERT(m_pXMLParser != nullptr))
    {
        return resFE_OUT_OF_MEMORY;
    }
    m_pHandler = pHandler;
    m_text = text;
    // An error inside a skipped element leaves the depth above 0, which would mute the next Parse.
    m_uSkipDepth = 0;

    XML_SetUserData(m_pXMLParser, this);
    XML_SetElementHandler(m_pXMLParser, &StartElementHandler, &EndElementHandler);
    XML_SetCharacterDataHandler(m_pXMLParser, &CharacterDataHandler);
    XML_SetCommentHandler(m_pXMLParser, &CommentHandler);
    // Gets what has no handler of its own, such as the XML declaration and processing
    // instructions.
    XML_SetDefaultHandler(m_pXMLParser, &DefaultHandler);
    XML_SetStartDoctypeDeclHandler(m_pXMLParser, &DoctypeHandler);

    JxResult res = resS_OK;
    // XML_TRUE marks this as the final part, so an element still open at the end is an error. As
    // the text goes in whole, expat's byte indexes are also offsets into m_text.
    if (XML_Parse(m_pXMLParser, text.data(), static_cast<int>(text.size()), XML_TRUE) == XML_STATUS_ERROR)
    {
        JxTrace2(nullptr, g_stFrameworkXml, "CXmlParser(%p)::Parse()-ERROR parsing at %i:%i \"%s\".", this,
                 static_cast<int>(XML_GetCurrentLineNumber(m_pXMLParser)),
                 static_cast<int>(XML_GetCurrentColumnNumber(m_pXMLParser)),
                 XML_ErrorString(XML_GetErrorCode(m_pXMLParser)));
        res = resFE_FAIL;
    }
    XML_ParserFree(m_pXMLParser);
    m_pXMLParser = nullptr;
    return res;
}

void CXmlParser::SkipElementContent()
{
    if (!JX_ASSERT(m_pXMLParser != nullptr && m_uSkipDepth == 0))
    {
        return;
    }
    m_uSkipDepth = 1;
    // The current event is the start tag, so its position plus its length is where the content
    // begins: a tag at byte 3 that is 3 bytes long gives 6.
    m_uSkippedContentOffset = XML_GetCurrentByteIndex(m_pXMLParser) + XML_GetCurrentByteCount(m_pXMLParser);
}

void CXmlParser::StartElementHandler(void* pOpaque, const char* pszName, const char** ppszAttributes)
{
    CXmlParser& rParser = *static_cast<CXmlParser*>(pOpaque);
    if (rParser.m_uSkipDepth != 0)
    {
        // Nested starts are counted so that their ends are not taken for the end of the skipped
        // element.
        ++rParser.m_uSkipDepth;
        return;
    }
    rParser.m_pHandler->EvXmlParserHandlerStartElement(pszName, CXmlAttributes(ppszAttributes),
                                                       XML_GetCurrentByteIndex(rParser.m_pXMLParser));
}

void CXmlParser::EndElementHandler(void* pOpaque, const char* pszName)
{
    CXmlParser& rParser = *static_cast<CXmlParser*>(pOpaque);
    // Position of the end tag, and so also the end of the skipped content.
    const size_t uByteIndex = XML_GetCurrentByteIndex(rParser.m_pXMLParser);
    if (rParser.m_uSkipDepth != 0)
    {
        // With one child inside, the depth runs 1, 2, 1, 0. At 0 the skipped element itself ends,
        // and control falls through to report its content and then its end.
        if (--rParser.m_uSkipDepth != 0)
        {
            return;
        }
        const size_t uOffset = rParser.m_uSkippedContentOffset;
        rParser.m_pHandler->EvXmlParserHandlerSkippedContent(rParser.m_text.substr(uOffset, uByteIndex - uOffset));
    }
    rParser.m_pHandler->EvXmlParserHandlerEndElement(pszName, uByteIndex);
}

void CXmlParser::CharacterDataHandler(void* pOpaque, const char* pcData, int nLength)
{
    const CXmlParser& rParser = *static_cast<CXmlParser*>(pOpaque);
    if (rParser.m_uSkipDepth == 0)
    {
        // The characters are not null-terminated, and expat may deliver one run of text in several
        // calls, so the handler has to join them.
        rParser.m_pHandler->EvXmlParserHandlerCharacterData({pcData, static_cast<size_t>(nLength)});
    }
}

void CXmlParser::CommentHandler(void* pOpaque, const char* pszComment)
{
    const CXmlParser& rParser = *static_cast<CXmlParser*>(pOpaque);
    if (rParser.m_uSkipDepth == 0)
    {
        rParser.m_pHandler->EvXmlParserHandlerComment(pszComment);
    }
}

void CXmlParser::DefaultHandler(void* pOpaque, const char* pcData, int nLength)
{
    const CXmlParser& rParser = *static_cast<CXmlParser*>(pOpaque);
    if (rParser.m_uSkipDepth == 0)
    {
        rParser.m_pHandler->EvXmlParserHandlerDefault({pcData, static_cast<size_t>(nLength)});
    }
}

// Entities made of entities, and attributes that every element gets, turn a small text into all memory or much work.
void CXmlParser::DoctypeHandler(void* pOpaque, const char*, const char*, const char*, int nHasDeclarations)
{
    // A document type without an internal subset passes. Otherwise the stop cannot be resumed,
    // XML_Parse reports an error and Parse returns resFE_FAIL.
    if (nHasDeclarations != 0)
    {
        XML_StopParser(static_cast<CXmlParser*>(pOpaque)->m_pXMLParser, XML_FALSE);
    }
}

} // namespace JxTech
