/*
 * Rewrites UTF-8 text so that it can stand in an XML document. A table built at compile time sorts
 * every byte value by the treatment it may need; AppendXmlEscaped walks the text by that table,
 * copies plain runs in one piece and puts decimal references between them. Bytes beyond ASCII go
 * through DecodeUtf8, which also checks them. XmlReferencesOf supplies the mask that fits the
 * document's encoding.
 */
#include "Xml/XmlText.h"

#include <array>
#include <cstdint>
#include <strings.h>

namespace JxTech
{

namespace
{

constexpr unsigned uALWAYS = 0x20;
constexpr unsigned uFORBIDDEN = 0x40;

// For every byte, what of EXmlReference or the above makes it more than a byte to copy.
constexpr std::array<uint8_t, 256> ms_auKINDS = [] {
    std::array<uint8_t, 256> auKinds{};
    for (unsigned u = 0; u < 256; ++u)
    {
        auKinds[u] = u < ' ' ? uFORBIDDEN : u >= 0x80 ? unsigned{eXML_NON_ASCII} : 0;
    }
    // Tab, line feed and carriage return lie below the space, so these assignments must follow the
    // loop to lift them out of uFORBIDDEN.
    for (const char c : {'"', '&', '<', '>', '\r'})
    {
        auKinds[static_cast<uint8_t>(c)] = uALWAYS;
    }
    auKinds['\''] = eXML_APOSTROPHE;
    auKinds['\t'] = auKinds['\n'] = eXML_BLANKS;
    return auKinds;
}();

struct SCharacter
{
    uint32_t m_uCode;
    unsigned m_uLength; // 0: no character that XML can hold.
};

// Reads the character beyond ASCII that the text begins with.
SCharacter DecodeUtf8(std::string_view text)
{
    const auto uFirst = static_cast<uint8_t>(text[0]);
    // 0x80 to 0xC1 cannot begin a character, and from 0xF5 on the code would exceed 0x10FFFF.
    const unsigned uLength = uFirst < 0xC2 ? 0 : uFirst < 0xE0 ? 2 : uFirst < 0xF0 ? 3 : uFirst < 0xF5 ? 4 : 0;
    if (uLength == 0 || text.size() < uLength)
    {
        return {};
    }
    // The length gives the mask too: C3 A9 has length 2, 0x7F >> 2 keeps 3 of C3, and 3 << 6 |
    // 0x29 makes 0xE9.
    uint32_t uCode = uFirst & (0x7F >> uLength);
    for (unsigned u = 1; u < uLength; ++u)
    {
        const auto uNext = static_cast<uint8_t>(text[u]);
        if ((uNext & 0xC0) != 0x80)
        {
            return {};
        }
        uCode = uCode << 6 | (uNext & 0x3F);
    }
    constexpr uint32_t auLOWEST[] = {0, 0, 0x80, 0x800, 0x10000};
    const bool bSurrogate = uCode >= 0xD800 && uCode <= 0xDFFF;
    if (uCode < auLOWEST[uLength] || uCode > 0x10FFFF || bSurrogate || uCode == 0xFFFE || uCode == 0xFFFF)
    {
        return {};
    }
    return {uCode, uLength};
}

} // namespace

bool AppendXmlEscaped(std::string& rstrTo, std::string_view text, unsigned uReferences)
{
    // Non-ASCII stops the loop even when it is copied as it stands, because it has to be checked.
    const unsigned uStops = uReferences | uALWAYS | uFORBIDDEN | eXML_NON_ASCII;
    size_t uCopied = 0;
    for (size_t u = 0; u < text.size();)
    {
        const unsigned uKind = ms_auKINDS[static_cast<uint8_t>(text[u])];
        if ((uKind & uStops) == 0) [[likely]]
        {
            ++u;
            continue;
        }
        const SCharacter stCharacter = uKind == uFORBIDDEN       ? SCharacter{}
                                       : uKind == eXML_NON_ASCII ? DecodeUtf8(text.substr(u))
                                                                 : SCharacter{static_cast<uint8_t>(text[u]), 1};
        if (stCharacter.m_uLength == 0)
        {
            return false;
        }
        if ((uKind & (uReferences | uALWAYS)) != 0)
        {
            rstrTo.append(text, uCopied, u - uCopied)
                .append("&#")
                .append(std::to_string(stCharacter.m_uCode))
                .append(";");
            // For "x&y" rstrTo now ends in "x&#38;" and uCopied is 2. A character that needs no
            // reference leaves uCopied alone and is copied with its run.
            uCopied = u + stCharacter.m_uLength;
        }
        u += stCharacter.m_uLength;
    }
    rstrTo.append(text, uCopied);
    return true;
}

unsigned XmlReferencesOf(const char* pszEncoding)
{
    return strcasecmp(pszEncoding, "UTF-8") == 0 ? eXML_MARKUP_ONLY : eXML_NON_ASCII;
}

} // namespace JxTech
