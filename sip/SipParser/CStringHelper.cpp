/*
 * Supplies the character-level rules for SIP text: white space with folded lines, quoted strings,
 * percent escapes and hex. Functions that take a cursor rely on a terminating NUL, while those
 * that take a view stay within its length. The length functions return 0 when nothing fits, and
 * both the check and the decoding of quoted strings are built from them. Conversions that can fail
 * build their result aside and replace the target at the end, so a failure leaves it unchanged.
 */
#include "SipParser/CStringHelper.h"

#include "Basic/JxAssert.h"
#include "Basic/JxStringFormat.h"

#include <algorithm>

namespace JxTech
{

int CStringHelper::HexValue(char c)
{
    if (IsDigitChar(c))
    {
        return c - '0';
    }
    // Setting this bit turns upper case into lower case: 'F' becomes 'f' and gives 15.
    const char cLower = static_cast<char>(c | 0x20);
    return cLower >= 'a' && cLower <= 'f' ? cLower - 'a' + 10 : -1;
}

JxResult CStringHelper::SkipLWSAndTell(const char*& rpc)
{
    SkipBlanks(rpc);
    // A line end counts as white space only when a blank follows; otherwise it ends the header and
    // stays for the caller. The comparisons stop at the first mismatch, so none reads beyond the
    // NUL.
    if (rpc[0] == ms_cCR && rpc[1] == ms_cLF && IsBlank(rpc[2]))
    {
        rpc += 2;
        SkipBlanks(rpc);
    }
    return *rpc == ms_cNUL ? resS_OK : resS_SIPPARSER_DATA_FOLLOWS;
}

unsigned CStringHelper::SkipBlanks(const char*& rpc)
{
    const char* const pcStart = rpc;
    while (IsBlank(*rpc))
    {
        ++rpc;
    }
    return static_cast<unsigned>(rpc - pcStart);
}

JxResult CStringHelper::SkipToData(const char*& rpc, char c)
{
    // On a mismatch the cursor has not moved, and the caller can try something else.
    if (*rpc != c)
    {
        return resFE_SIPPARSER_CHARACTER_NOT_FOUND;
    }
    ++rpc;
    return SkipLWS(rpc);
}

bool CStringHelper::IsAlpha(std::string_view text)
{
    return !text.empty() && std::all_of(text.begin(), text.end(), IsAlphaChar);
}

bool CStringHelper::IsAlphaNum(std::string_view text)
{
    return !text.empty() && std::all_of(text.begin(), text.end(), IsAlphaNumChar);
}

bool CStringHelper::IsDigit(std::string_view text)
{
    return !text.empty() && std::all_of(text.begin(), text.end(), IsDigitChar);
}

bool CStringHelper::IsNumeric(std::string_view text)
{
    if (!text.empty() && (text[0] == '+' || text[0] == '-'))
    {
        text.remove_prefix(1);
    }
    const size_t uPoint = text.find('.');
    if (uPoint == std::string_view::npos)
    {
        return IsDigit(text);
    }
    // Digits may be missing before the point but not behind it: "-.5" is numeric, "5." and "1.2.3"
    // are not.
    return std::all_of(text.begin(), text.begin() + uPoint, IsDigitChar) && IsDigit(text.substr(uPoint + 1));
}

size_t CStringHelper::GetLwsLength(std::string_view text)
{
    size_t u = 0;
    while (u < text.size() && IsBlank(text[u]))
    {
        ++u;
    }
    // For " \r\n x" this gives 4: one blank, then the line end with the blank behind it. A bare
    // "\r\n" gives 0.
    if (u + 2 < text.size() && text[u] == ms_cCR && text[u + 1] == ms_cLF && IsBlank(text[u + 2]))
    {
        u += 3;
        while (u < text.size() && IsBlank(text[u]))
        {
            ++u;
        }
    }
    return u;
}

size_t CStringHelper::GetQdTextLength(std::string_view text)
{
    if (text.empty())
    {
        return 0;
    }
    // Unsigned, so that the bytes of UTF-8 characters compare as 0x80 and above and are let
    // through.
    const auto u = static_cast<unsigned char>(text[0]);
    if ((u > ' ' && u < 0x7F && u != '"' && u != '\\') || u >= 0x80)
    {
        return 1;
    }
    return GetLwsLength(text);
}

size_t CStringHelper::GetQuotedPairLength(std::string_view text)
{
    if (text.size() < 2 || text[0] != '\\')
    {
        return 0;
    }
    const auto u = static_cast<unsigned char>(text[1]);
    // NUL, CR, LF and bytes above 0x7F cannot be escaped by a backslash.
    return u >= 1 && u <= 0x7F && u != '\r' && u != '\n' ? 2 : 0;
}

bool CStringHelper::IsStringQdTextOrQuotedPair(std::string_view text)
{
    while (!text.empty())
    {
        // At most one of the two is not 0, because plain text excludes the backslash that begins a
        // pair.
        const size_t uLength = std::max(GetQdTextLength(text), GetQuotedPairLength(text));
        if (uLength == 0)
        {
            return false;
        }
        text.remove_prefix(uLength);
    }
    return true;
}

char CStringHelper::GetEscaped(const char*& rpc)
{
    if (!JX_ASSERT(IsEscaped(rpc)))
    {
        return ms_cNUL;
    }
    // "%4a" gives 4 * 16 + 10 = 74, which is 'J'.
    const char c = static_cast<char>(HexValue(rpc[1]) * 16 + HexValue(rpc[2]));
    rpc += 3;
    return c;
}

void CStringHelper::EscapeChar(char c, char (&szEscaped)[4])
{
    constexpr char szDIGITS[] = "0123456789abcdef";
    // Without the cast a byte such as 0xE9 could be negative and index outside the digits; here it
    // becomes "%e9".
    const auto u = static_cast<unsigned char>(c);
    szEscaped[0] = '%';
    szEscaped[1] = szDIGITS[u >> 4];
    szEscaped[2] = szDIGITS[u & 0xF];
    szEscaped[3] = ms_cNUL;
}

const char* CStringHelper::FindQuotedStringEnd(const char* pc)
{
    for (++pc; *pc != '"'; ++pc)
    {
        // Steps onto the escaped character, so that an escaped quote does not end the string. The
        // NUL test comes afterwards and thereby also catches a text that ends in a backslash.
        pc += *pc == '\\' ? 1 : 0;
        if (*pc == ms_cNUL)
        {
            return nullptr;
        }
    }
    return pc + 1;
}

void CStringHelper::ConvertToHexAscii(const CBlob& rblob, CString& rstr)
{
    rstr.EraseAll();
    const unsigned uLength = rblob.GetSize() * 2;
    if (JxSucceeded(rstr.ReserveCapacity(uLength)) && uLength != 0 && rstr.GetCapacity() >= uLength)
    {
        // The size passed has one more than the digits, for the terminator. If there is no room or
        // the blob is empty, the string stays empty.
        JxByteArrayToHexString(false, rblob.GetFirstIndexPtr(), rblob.GetSize(), rstr.GetBuffer(), uLength + 1);
        rstr.Resize(uLength);
    }
}

JxResult CStringHelper::ConvertFromHexAscii(const CString& rstr, CBlob& rblob)
{
    const std::string_view text = rstr.View();
    if (text.size() % 2 != 0)
    {
        JxTrace2(nullptr, g_stSipStackSipParser,
                 "CStringHelper(static)::ConvertFromHexAscii-odd number of characters in hex string %s", rstr.CStr());
        return resFE_FAIL;
    }
    // Empty text is refused as well, so success means at least one byte.
    if (text.empty() || !std::all_of(text.begin(), text.end(), IsHexDigitChar))
    {
        JxTrace2(nullptr, g_stSipStackSipParser,
                 "CStringHelper(static)::ConvertFromHexAscii-non hex characters in hex string %s", rstr.CStr());
        return resFE_FAIL;
    }
    CBlob blob(static_cast<unsigned>(text.size() / 2));
    for (size_t u = 0; u < text.size(); u += 2)
    {
        const auto uByte = static_cast<uint8_t>(HexValue(text[u]) * 16 + HexValue(text[u + 1]));
        blob.Append(&uByte, 1);
    }
    rblob = std::move(blob);
    return resS_OK;
}

JxResult CStringHelper::QuotedStringToString(CString& rstr)
{
    std::string_view text = rstr.View();
    if (text.empty() || text[0] != '"')
    {
        return resFE_INVALID_ARGUMENT;
    }
    text.remove_prefix(1);

    CString strPlain;
    strPlain.ReserveCapacity(rstr.GetSize());
    // Ends at the first quote that is not escaped; text behind it is dropped, so "ab"cd gives ab.
    while (!text.empty() && text[0] != '"')
    {
        if (const size_t uPair = GetQuotedPairLength(text); uPair != 0)
        {
            strPlain += text[1];
            text.remove_prefix(uPair);
        }
        else if (const size_t uLength = GetQdTextLength(text); uLength != 0)
        {
            strPlain.Append(text.substr(0, uLength));
            text.remove_prefix(uLength);
        }
        else
        {
            return resFE_INVALID_ARGUMENT;
        }
    }
    // The text ran out before a closing quote was found.
    if (text.empty())
    {
        return resFE_INVALID_ARGUMENT;
    }
    rstr = std::move(strPlain);
    return resS_OK;
}

JxResult CStringHelper::StringToQuotedString(CString& rstr)
{
    std::string_view text = rstr.View();
    CString strQuoted("\"");
    strQuoted.ReserveCapacity(rstr.GetSize() + 2);
    while (!text.empty())
    {
        const char c = text[0];
        if (c == ms_cNUL)
        {
            return resFE_INVALID_ARGUMENT;
        }
        // A line break is kept only as part of a fold, with a blank behind it. Alone it is
        // refused, since a backslash cannot escape it.
        if (c == ms_cCR || c == ms_cLF)
        {
            const size_t uFold = GetLwsLength(text);
            if (uFold == 0)
            {
                return resFE_INVALID_ARGUMENT;
            }
            strQuoted.Append(text.substr(0, uFold));
            text.remove_prefix(uFold);
            continue;
        }
        const auto u = static_cast<unsigned char>(c);
        // Tabs and other control characters are escaped too, which GetQuotedPairLength accepts on
        // the way back.
        if (c == '"' || c == '\\' || u < ' ' || u == 0x7F)
        {
            strQuoted += '\\';
        }
        strQuoted += c;
        text.remove_prefix(1);
    }
    if (const JxResult res = strQuoted.Append("\""); JxFailed(res))
    {
        return resFE_INVALID_ARGUMENT;
    }
    rstr = std::move(strQuoted);
    return resS_OK;
}

void CStringHelper::BlankLineEnds(CBlob& rblob, unsigned uFrom)
{
    const std::string_view written = rblob.View().substr(uFrom);
    // In the usual case nothing has to be replaced, and the blob is only read.
    if (written.find('\r') == std::string_view::npos && written.find('\n') == std::string_view::npos &&
        written.find('\0') == std::string_view::npos)
    {
        return;
    }
    char* const pcBegin = reinterpret_cast<char*>(rblob.GetFirstIndexPtr());
    char* const pcEnd = pcBegin + rblob.GetSize();
    for (char* pc = pcBegin + uFrom; pc != pcEnd; ++pc)
    {
        // "a\r\nb" becomes "a  b", while "a\r\n b" stays, being a fold. The distance to pcEnd is
        // checked first because no NUL ends the blob. Replacing in place keeps its size.
        if (*pc == ms_cCR && pcEnd - pc > 2 && pc[1] == ms_cLF && IsBlank(pc[2]))
        {
            pc += 2;
        }
        else if (*pc == ms_cCR || *pc == ms_cLF || *pc == ms_cNUL)
        {
            *pc = ms_cSP;
        }
    }
}

void CStringHelper::ReplaceUnprintable(CString& rstr)
{
    std::string text(rstr.View());
    // The unsigned parameter keeps bytes from 0x80 out of the comparison with the blank, so UTF-8
    // text survives.
    std::ranges::replace_if(
        text, [](unsigned char u) { return u < ' ' && u != ms_cTAB && u != ms_cCR && u != ms_cLF; }, '.');
    rstr = CString(std::string_view(text));
}

void CStringHelper::RemoveVisualSeparators(CString& rstr)
{
    CString strPlain;
    strPlain.ReserveCapacity(rstr.GetSize());
    for (const char c : rstr.View())
    {
        // Blanks are not among the separators: "(12) 3-4.5" becomes "12 345".
        if (c != '(' && c != ')' && c != '-' && c != '.')
        {
            strPlain += c;
        }
    }
    rstr = std::move(strPlain);
}

} // namespace JxTech
