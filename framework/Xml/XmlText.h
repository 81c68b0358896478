#pragma once

#include <string>
#include <string_view>

namespace JxTech
{

// The line break of written XML.
enum EEolMode : unsigned
{
    eEOL_LF = 0,
    eEOL_CR = 1,
    eEOL_CRLF = 2,
    eEOL_NONE = 3
};

constexpr std::string_view XmlEol(EEolMode eMode)
{
    constexpr std::string_view aEOLS[] = {"\n", "\r", "\r\n"};
    return eMode < std::size(aEOLS) ? aEOLS[eMode] : std::string_view();
}

// What a text needs besides the references for markup, so that it reads back unchanged.
enum EXmlReference : unsigned
{
    eXML_MARKUP_ONLY = 0,
    eXML_APOSTROPHE = 1,
    eXML_BLANKS = 2,   // Tab and line feed, which a reader turns into spaces within an attribute.
    eXML_NON_ASCII = 4 // For every encoding but UTF-8.
};

// Appends UTF-8 text with the named characters (and always markup and carriage returns) as decimal references.
// False when the text is not UTF-8 or holds what XML cannot: half of it may stand in rstrTo then.
bool AppendXmlEscaped(std::string& rstrTo, std::string_view text, unsigned uReferences);

// What AppendXmlEscaped is to add for a document in this encoding.
unsigned XmlReferencesOf(const char* pszEncoding);

} // namespace JxTech
