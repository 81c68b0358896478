#pragma once

#include "Basic/Result.h"
#include "Xml/IXmlParserHandler.h"

struct XML_ParserStruct;

namespace JxTech
{

// Reads a complete XML text and tells a handler what is in it, piece by piece.
//
// A text that declares entities or attributes of its own is refused, and nothing outside the text is ever read.
class CXmlParser
{
public:
    // Returns when the text ends or an error stops it; what the handler heard before the error stands.
    JxResult Parse(IXmlParserHandler* pHandler, std::string_view text);

    // For a handler that is told of an element's start: the element's content comes as one text, right
    // before the element's end.
    void SkipElementContent();

private:
    static void StartElementHandler(void* pOpaque, const char* pszName, const char** ppszAttributes);
    static void EndElementHandler(void* pOpaque, const char* pszName);
    static void CharacterDataHandler(void* pOpaque, const char* pcData, int nLength);
    static void CommentHandler(void* pOpaque, const char* pszComment);
    static void DefaultHandler(void* pOpaque, const char* pcData, int nLength);
    static void DoctypeHandler(void* pOpaque, const char* pszName, const char* pszSystemId, const char* pszPublicId,
                               int nHasDeclarations);

    XML_ParserStruct* m_pXMLParser = nullptr; // During Parse only.
    IXmlParserHandler* m_pHandler = nullptr;
    std::string_view m_text;
    unsigned m_uSkipDepth = 0; // Elements open in the skipped one, itself included; 0 when none is skipped.
    size_t m_uSkippedContentOffset = 0;
};

} // namespace JxTech
