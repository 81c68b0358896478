/*
 * Makes the texts for the trace and sends them out line by line. The DumpToString overloads
 * describe payload sizes, crypto settings and raw bytes. Indent turns the tokens that mark nested
 * objects into spaces, and it needs the whole text at once, since the depth carries over from line
 * to line. TraceMessage puts together the trace of one message, and TraceLines cuts a finished
 * text into single trace entries.
 */
#include "Mikey/CMikeyMessageTracer.h"

#include "Basic/JxAssert.h"
#include "Mikey/CMikeyMessage.h"
#include "Mikey/CMikeyText.h"

#include <algorithm>
#include <ranges>

namespace JxTech
{

namespace
{

constexpr int nINDENT_STEP = 4;
constexpr char ms_pszIndentation[] = "                                          "
                                     "                                          ";

constexpr std::pair<unsigned, const char*> aPAYLOAD_NAMES[] = {
    {0, "ePT_LAST"},     {1, "ePT_KEMAC"},      {2, "ePT_PKE"},  {3, "ePT_DH"},        {4, "ePT_SIGN"},
    {5, "ePT_T"},        {6, "ePT_ID"},         {7, "ePT_CERT"}, {8, "ePT_CHASH"},     {9, "ePT_V"},
    {10, "ePT_SP"},      {11, "ePT_RAND"},      {12, "ePT_ERR"}, {20, "ePT_KEY_DATA"}, {21, "ePT_GENERAL_EXT"},
    {22, "ePT_INVALID"}, {0xFFFF, "ePT_HEADER"}};

constexpr std::pair<unsigned, const char*> aMETHOD_NAMES[] = {{SMikeySettings::eKAM_DH_HMAC, "eKAM_DH_HMAC"},
                                                              {SMikeySettings::eKAM_DH_SIGN, "eKAM_DH_SIGN"},
                                                              {SMikeySettings::eKAM_PK, "eKAM_PK"},
                                                              {SMikeySettings::eKAM_PS, "eKAM_PS"}};

} // namespace

// A token counts only right behind a line break and is itself removed. A line, an increment token,
// a second line, a decrement token and a third line give indents of 0, 4 and 0.
void CMikeyMessageTracer::Indent(CString& rstrText)
{
    CString strIndented;
    int nIndent = 0;
    const char* pszNext = rstrText.CStr();
    // A negative depth ends the loop, and the text behind it is dropped.
    while (*pszNext != '\0' && nIndent >= 0)
    {
        strIndented += *pszNext;
        if (*pszNext++ != '\n')
        {
            continue;
        }
        if (*pszNext == ms_cIncrementIndentToken)
        {
            ++pszNext;
            nIndent += nINDENT_STEP;
        }
        // Checked after the increment, so an object without lines, with both tokens in a row,
        // leaves the depth as it was.
        if (*pszNext == ms_cDecrementIndentToken)
        {
            ++pszNext;
            nIndent -= nINDENT_STEP;
        }
        JX_ASSERT(nIndent >= 0);
        JX_ASSERT(nIndent < static_cast<int>(strlen(ms_pszIndentation)));
        // substr stops at the end of the blanks, so a deeper level gets the longest indent there
        // is.
        strIndented += std::string_view(ms_pszIndentation).substr(0, static_cast<size_t>(std::max(nIndent, 0)));
    }
    JX_ASSERT(nIndent == 0);
    rstrText = std::move(strIndented);
}

void CMikeyMessageTracer::DumpToString(unsigned uPayloadType, size_t uPayloadSize, CString& rstrText)
{
    const auto it = std::ranges::find(aPAYLOAD_NAMES, uPayloadType, &std::pair<unsigned, const char*>::first);
    rstrText.Format(0, "Payload Size = %zu\nPayload Type is %s (%u)\n", uPayloadSize,
                    it == std::end(aPAYLOAD_NAMES) ? "Unknown Payload Type" : it->second, uPayloadType);
}

void CMikeyMessageTracer::DumpToString(const SMikeySettings& rstCrypto, CString& rstrText)
{
    const unsigned uMethods = rstCrypto.m_eKeyAgreementMethod;
    CMikeyText text(rstrText, "IMikeyCrypto", &rstCrypto, false);
    text.Add("Encryption Algorithm = %s (%u)\n",
             rstCrypto.m_eEncryptionAlgorithm == SMikeySettings::eEA_AES_CM_128 ? "eEA_AES_CM_128" : "eEA_NULL",
             rstCrypto.m_eEncryptionAlgorithm);
    text.Add("Key Agreement = %u\n", uMethods);
    // The methods are bits, so one setting can print several lines. Bits without a name show only
    // in the number above, unless no known bit is set.
    const auto IsSet = [=](const auto& rMethod) { return (uMethods & rMethod.first) != 0; };
    for (const auto& rMethod : aMETHOD_NAMES | std::views::filter(IsSet))
    {
        text.Add("Key Agreement is %s\n", rMethod.second);
    }
    if (std::ranges::none_of(aMETHOD_NAMES, IsSet))
    {
        text.Add("%s\n", uMethods == 0 ? "No Key Agreement Method" : "Unknown Key Agreement");
    }
    text.Add("Mac Algorithm = %s (%u)\n",
             rstCrypto.m_eMacAlgorithm == SMikeySettings::eMA_HMAC_SHA_1_160 ? "eMA_HMAC_SHA_1_160" : "eMA_NULL",
             rstCrypto.m_eMacAlgorithm);
}

// Prints 16 bytes per line: 20 bytes give a full line at 0000 and one at 0010 with 4 bytes.
void CMikeyMessageTracer::DumpToString(const CBlob& rblob, CString& rstrText)
{
    constexpr unsigned uBYTES_PER_LINE = 16;

    rstrText.EraseAll();
    for (unsigned uOffset = 0; uOffset < rblob.GetSize(); uOffset += uBYTES_PER_LINE)
    {
        CString strDigits;
        CString strCharacters;
        for (const uint8_t uByte : rblob.Span().subspan(uOffset, std::min(rblob.GetSize() - uOffset, uBYTES_PER_LINE)))
        {
            strDigits.Format(strDigits.GetSize(), "%02X ", uByte);
            // Everything outside printable ASCII becomes a dot, so a zero byte cannot cut the line
            // short and a line break cannot split it.
            strCharacters += uByte >= ' ' && uByte <= '~' ? static_cast<char>(uByte) : '.';
        }
        // Three characters for each of 16 bytes make 48, and the padding keeps the right column
        // aligned on a short line. The offset keeps four digits and starts again at 0000 after 64
        // KiB.
        rstrText.Format(rstrText.GetSize(), "%04X %-48s%-16s\n", uOffset & 0xFFFF, strDigits.CStr(),
                        strCharacters.CStr());
    }
}

void CMikeyMessageTracer::TraceMessage(const char* pszTitle, const CMikeyMessage& rMessage)
{
    Trace(pszTitle, rMessage);
    // Policies and errors are traced here because CMikeyMessage::DumpToString gives only the sizes
    // of their payloads.
    for (const CMikeySecurityPolicy& rPolicy : rMessage.m_vecPolicies)
    {
        Trace("Its security policy:", rPolicy);
    }
    for (const uint8_t uError : rMessage.m_vecuErrors)
    {
        JxTrace8(nullptr, g_stMikey, "Its error: %u (RFC 3830)", uError);
    }
}

void CMikeyMessageTracer::TraceLines(const char* pszTitle, std::string_view text)
{
    JxTrace8(nullptr, g_stMikey, "%s", pszTitle);
    while (!text.empty())
    {
        // Without a further line break, find returns npos and the minimum takes all that is left.
        const size_t uLength = std::min(text.find('\n'), text.size());
        // The length is passed along because a string_view need not end in a zero.
        JxTrace8(nullptr, g_stMikey, "%.*s", static_cast<int>(uLength), text.data());
        // Skips the line break too, if there is one: "ab\ncd" loses 3 characters, then 2. A break
        // at the very end adds no empty line.
        text.remove_prefix(std::min(uLength + 1, text.size()));
    }
}

} // namespace JxTech
