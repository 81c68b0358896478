/*
 * Writes and reads the small text bodies that carry dialled digits, a hook flash or a call waiting
 * tone. Reading goes through SplitLines, which cuts the body into keys and values, and FindValue,
 * which picks a value by its key; the results are then checked or unquoted and copied into
 * strings. Until that copy, everything is a view into the caller's text, which has to outlive it.
 */
#include "SipConversions/InfoBodies.h"

#include "CallRouter/CRegex.h"

#include <algorithm>
#include <string>

namespace JxTech
{

namespace
{

constexpr std::string_view szFLASH_HOOK = "event flashhook";

// The whole line keeps its outer blanks, while key and value are trimmed.
struct SLine
{
    std::string_view m_whole;
    std::string_view m_key;
    std::string_view m_value;
};

// "Signal= 5" cut at the equals sign gives key "Signal" and value "5". A line without the
// separator is all key with an empty value. A NUL character ends the body.
std::vector<SLine> SplitLines(std::string_view body, char cSeparator)
{
    std::vector<SLine> vecstLines;
    body = body.substr(0, body.find('\0'));
    // Trimming line ends first skips blank lines and ensures that the next line has at least one
    // character, so every round shortens the body.
    while (!(body = Trim(body, "\r\n")).empty())
    {
        const std::string_view line = body.substr(0, body.find_first_of("\r\n"));
        const size_t uKeyEnd = std::min(line.find(cSeparator), line.size());
        vecstLines.push_back(
            {line, Trim(line.substr(0, uKeyEnd)), Trim(line.substr(std::min(uKeyEnd + 1, line.size())))});
        body.remove_prefix(line.size());
    }
    return vecstLines;
}

// Of the first line with one of these keys.
std::optional<std::string_view> FindValue(const std::vector<SLine>& rvecstLines,
                                          std::initializer_list<std::string_view> keys)
{
    const auto it = std::ranges::find_if(rvecstLines, [=](const SLine& rst) {
        return std::ranges::any_of(keys, [&](std::string_view key) { return IsEqualNoCase(key, rst.m_key); });
    });
    return it == rvecstLines.end() ? std::nullopt : std::optional(it->m_value);
}

CString ReadDigits(std::string_view body, std::initializer_list<std::string_view> keys)
{
    const std::string_view digits = FindValue(SplitLines(body, '='), keys).value_or("");
    // One character outside the set discards the whole value: "12#" is returned, "12x" gives an
    // empty string, just like a missing key.
    return digits.find_first_not_of("0123456789*#abcdABCDp,;") == digits.npos ? CString(digits) : CString();
}

CString Unquote(std::string_view text)
{
    // The outer blanks go first so that the quotes stand at the ends; blanks inside the quotes are
    // kept.
    return CString(Trim(Trim(text), "\""));
}

} // namespace

std::unique_ptr<CSipMessageBody> CreateApplicationBody(const char* pszSubtype, std::string_view content)
{
    auto pBody = std::make_unique<CSipMessageBody>();
    pBody->AddBody(
        CBlob(content.data(), static_cast<unsigned>(content.size())),
        CSipMessageBody::MakeContentType(CSipMessageBody::ms_pszCONTENT_TYPE_APPLICATION_MEDIA_TYPE, pszSubtype));
    return pBody;
}

std::unique_ptr<CSipMessageBody> BuildNortelDigitsBody(char cDigit)
{
    CString strBody;
    strBody.Format(0, "p=Digit-Collection\r\ny=Digits\r\nd=%c\r\ns=unsolicited-digits\r\n", cDigit);
    return CreateApplicationBody(szSUBTYPE_NORTEL_DIGITS, strBody);
}

std::unique_ptr<CSipMessageBody> BuildDtmfRelayBody(char cDigit, unsigned uDurationMs)
{
    CString strBody;
    strBody.Format(0, "Signal= %c\nDuration= %u\n", cDigit, uDurationMs);
    return CreateApplicationBody(szSUBTYPE_DTMF_RELAY, strBody);
}

std::unique_ptr<CSipMessageBody> BuildHookFlashBody()
{
    return CreateApplicationBody(szSUBTYPE_BROADSOFT, CString(szFLASH_HOOK) + "\r\n");
}

CString ReadNortelDigits(std::string_view body)
{
    // Only keys are compared, so the line "y=Digits" is no hit for "Digits", and "d=5" gives "5".
    return ReadDigits(body, {"d", "Digits"});
}

CString ReadDtmfRelayDigits(std::string_view body)
{
    return ReadDigits(body, {"Signal"});
}

bool IsHookFlashBody(std::string_view body)
{
    // The text holds no equals sign, so SplitLines makes it a key with an empty value. Hence the
    // test for presence, not for content.
    return FindValue(SplitLines(body, '='), {szFLASH_HOOK}).has_value();
}

CCallWaitingTonePacket::CCallWaitingTonePacket(std::string_view body)
{
    constexpr std::string_view szPLAY = "play tone CallWaitingTone"; // The tone's number may follow.
    constexpr std::string_view szSTOP = "stop CallWaitingTone";
    constexpr std::string_view szTONE = "CallWaitingTone";

    const std::vector<SLine> vecstLines = SplitLines(body, ':');
    // A play line ends the search at once, while a stop line lets it go on, so a later play line
    // replaces the stop.
    for (const SLine& rstLine : vecstLines)
    {
        if (IsEqualNoCase(rstLine.m_whole.substr(0, szPLAY.size()), szPLAY))
        {
            m_eCommand = ePLAY;
            // The offset is 25 - 15 = 10, the length of "play tone ", so the tone keeps its
            // number: "CallWaitingTone2".
            m_strTone = Unquote(rstLine.m_whole.substr(szPLAY.size() - szTONE.size()));
            // The search covers all lines, so name and number may stand before or after the
            // command.
            m_strName = Unquote(FindValue(vecstLines, {"Calling-Name"}).value_or(""));
            m_strNumber = Unquote(FindValue(vecstLines, {"Calling-Number"}).value_or(""));
            return;
        }
        if (IsEqualNoCase(rstLine.m_whole, szSTOP))
        {
            m_eCommand = eSTOP;
            m_strTone = CString(szTONE);
        }
    }
}

bool CCallWaitingTonePacket::IsNumberPrivate(std::string_view pattern) const
{
    if (pattern.empty())
    {
        return false;
    }
    pattern.remove_prefix(std::min(pattern.find_first_not_of('^'), pattern.size()));
    // If nothing but dollar signs is left, npos + 1 wraps to 0 and the pattern becomes empty.
    pattern = pattern.substr(0, pattern.find_last_not_of('$') + 1);

    // The parentheses make the end anchor hold for every alternative: "^12|34$" becomes
    // "(12|34)$".
    return CRegex(("(" + std::string(pattern) + ")$").c_str()).Match(m_strNumber);
}

} // namespace JxTech
