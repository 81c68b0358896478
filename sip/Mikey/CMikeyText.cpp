/*
 * Builds an indented dump of an object in a string that the caller owns. The constructor starts
 * the text and raises the indentation, the add methods pass through Append(), which keeps to a
 * size limit, and the destructor lowers the indentation and writes the end.
 */
#include "Mikey/CMikeyText.h"

#include <cstdarg>

namespace JxTech
{

CMikeyText::CMikeyText(CString& rstrText, const char* pszInterface, const void* pObject, bool bIndent)
    : m_rstrText(rstrText), m_pszInterface(pszInterface), m_pObject(pObject), m_bIndent(bIndent)
{
    m_rstrText.Format(0, "%s - begin (%p)\n%c", m_pszInterface, m_pObject,
                      CMikeyMessageTracer::ms_cIncrementIndentToken);
}

CMikeyText::~CMikeyText()
{
    // Bypasses Append(), so that the end is written even when the text has reached its limit.
    m_rstrText.Format(m_rstrText.GetSize(), "%c%s - end (%p)\n", CMikeyMessageTracer::ms_cDecrementIndentToken,
                      m_pszInterface, m_pObject);
    if (m_bIndent)
    {
        CMikeyMessageTracer::Indent(m_rstrText);
    }
}

void CMikeyText::Add(const char* pszFormat, ...)
{
    // A formatted line keeps at most 127 characters; what is cut off includes its newline.
    char szLine[128];
    va_list arguments;
    va_start(arguments, pszFormat);
    vsnprintf(szLine, sizeof(szLine), pszFormat, arguments);
    va_end(arguments);
    Append(szLine);
}

void CMikeyText::AddBytes(const char* pszName, const CBlob& rblob)
{
    Add("%s size = %u\n", pszName, rblob.GetSize());
    AddPart(rblob);
}

void CMikeyText::Append(std::string_view text)
{
    constexpr size_t uMAX_SIZE = CString::uCSTRING_MAX_VALID_SIZE / 2; // The rest is for the end and the indentation.
    if (m_rstrText.GetSize() + text.size() <= uMAX_SIZE)
    {
        m_rstrText += text;
    }
}

} // namespace JxTech
