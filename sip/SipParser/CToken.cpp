/*
 * Reads, writes, compares and converts SIP words according to the character set each token
 * carries. One shared table holds a bit per set for each byte; parsing uses it to find where a
 * token ends, and serializing uses it to decide which bytes need an escape. Escapes are decoded on
 * the way in and made again on the way out, so the conversions and comparisons work on plain text.
 * Changing the table affects every token of that set, those already parsed included.
 */
#include "SipParser/CToken.h"

#include "Basic/JxStringFormat.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <limits>

namespace JxTech
{

namespace
{

using SMembership = std::array<uint8_t, 256>;

constexpr std::string_view szMARK = "-_.!~*'()";

constexpr void AddMembers(SMembership& rMembership, unsigned uSet, std::string_view members)
{
    for (const char c : members)
    {
        rMembership[static_cast<uint8_t>(c)] |= static_cast<uint8_t>(1u << uSet);
    }
}

constexpr void AddRange(SMembership& rMembership, unsigned uSet, char cFirst, char cLast)
{
    for (char c = cFirst; c <= cLast; ++c)
    {
        rMembership[static_cast<uint8_t>(c)] |= static_cast<uint8_t>(1u << uSet);
    }
}

// Starts from digits and letters in each set and then adds the punctuation. NUL is put in none,
// which is what stops SkipMembers at the end of the text.
constexpr SMembership MakeMembership()
{
    SMembership membership{};
    for (unsigned uSet = 0; uSet < CToken::uCHAR_SET_COUNT; ++uSet)
    {
        AddRange(membership, uSet, '0', '9');
        // Only the capitals A to F count here, and the jump skips the full alphabet: "12a" ends
        // behind the 2.
        if (uSet == CToken::eCS_TELURI_NUMBER)
        {
            AddRange(membership, uSet, 'A', 'F');
            continue;
        }
        AddRange(membership, uSet, 'A', 'Z');
        AddRange(membership, uSet, 'a', 'z');
    }
    AddMembers(membership, CToken::eCS_SIP_HEADER, "-.!%*_+`'~");
    AddMembers(membership, CToken::eCS_SIPURI_USER, szMARK);
    AddMembers(membership, CToken::eCS_SIPURI_USER, "&=+$,;?/");
    AddMembers(membership, CToken::eCS_SIPURI_PASSWORD, szMARK);
    AddMembers(membership, CToken::eCS_SIPURI_PASSWORD, "&=+$,");
    AddMembers(membership, CToken::eCS_SIPURI_PARAM, szMARK);
    AddMembers(membership, CToken::eCS_SIPURI_PARAM, "[]/:&+$");
    AddMembers(membership, CToken::eCS_SIPURI_HEADER, szMARK);
    AddMembers(membership, CToken::eCS_SIPURI_HEADER, "[]/?:+$");
    AddMembers(membership, CToken::eCS_TELURI_NUMBER, "*#+-.()");
    AddMembers(membership, CToken::eCS_TELURI_PARAM, szMARK);
    AddMembers(membership, CToken::eCS_TELURI_PARAM, "[]/:&+$");
    AddMembers(membership, CToken::eCS_SIPHEADER_PARAM, "-.!%*_+`'~:[]");
    return membership;
}

constexpr bool IsCaseSensitive(CToken::ECharSet eSet)
{
    return eSet == CToken::eCS_SIPURI_USER || eSet == CToken::eCS_SIPURI_PASSWORD;
}

// The two header sets have "%" as an ordinary member, so for them it is plain text. In a telephone
// number it is no member and ends the token.
constexpr bool IsEscaping(CToken::ECharSet eSet)
{
    return eSet != CToken::eCS_SIP_HEADER && eSet != CToken::eCS_SIPHEADER_PARAM && eSet != CToken::eCS_TELURI_NUMBER;
}

// Digits only, within the type: no sign, no blanks, no longer than the largest value's text.
template <typename TValue>
JxResult GetDecimal(std::string_view text, TValue& rValue)
{
    // Cleared first, so each failure below leaves 0 with the caller.
    rValue = 0;
    // For uint16_t this is 4 + 1 = 5 digits. "65535" passes, "65536" has the right length but
    // from_chars reports overflow, and "000001" is refused for its length although its value would
    // fit.
    constexpr size_t uMAX_DIGITS = std::numeric_limits<TValue>::digits10 + 1;
    if (!CStringHelper::IsDigit(text) || text.size() > uMAX_DIGITS)
    {
        return resFE_INVALID_ARGUMENT;
    }
    TValue value = 0;
    if (std::from_chars(text.data(), text.data() + text.size(), value).ec != std::errc())
    {
        return resFE_INVALID_ARGUMENT;
    }
    rValue = value;
    return resS_OK;
}

bool IsInGrammar(unsigned uCharacter, CToken::ECharSet eCharSet)
{
    return uCharacter <= 127 && eCharSet < CToken::uCHAR_SET_COUNT;
}

} // namespace

constinit std::array<uint8_t, 256> CToken::ms_auMembership = MakeMembership();

JxResult CToken::SetParserGrammar(unsigned uCharacter, bool bMember, ECharSet eCharSet)
{
    if (!IsInGrammar(uCharacter, eCharSet))
    {
        return resFE_INVALID_ARGUMENT;
    }
    // URI and tel URI parameters are one grammar.
    const bool bUriParam = eCharSet == eCS_SIPURI_PARAM || eCharSet == eCS_TELURI_PARAM;
    // Both bits change together, so the two parameter sets cannot drift apart through this call.
    const unsigned uMask = bUriParam ? (1u << eCS_SIPURI_PARAM) | (1u << eCS_TELURI_PARAM) : 1u << eCharSet;
    uint8_t& ruMembership = ms_auMembership[uCharacter];
    ruMembership = static_cast<uint8_t>(bMember ? ruMembership | uMask : ruMembership & ~uMask);
    return resS_OK;
}

JxResult CToken::GetParserGrammar(unsigned uCharacter, bool& rbMember, ECharSet eCharSet)
{
    if (!IsInGrammar(uCharacter, eCharSet))
    {
        return resFE_INVALID_ARGUMENT;
    }
    rbMember = IsMember(static_cast<char>(uCharacter), eCharSet);
    return resS_OK;
}

CToken& CToken::operator=(unsigned uValue)
{
    return *this = static_cast<unsigned long long>(uValue);
}

CToken& CToken::operator=(int nValue)
{
    Format(0, "%d", nValue);
    return *this;
}

CToken& CToken::operator=(unsigned long long uValue)
{
    // The largest 64-bit value, 18446744073709551615, has exactly 20 digits, so to_chars has room
    // for every value and its error need not be tested.
    char acDigits[20];
    const auto result = std::to_chars(acDigits, acDigits + sizeof(acDigits), uValue);
    Assign({acDigits, static_cast<size_t>(result.ptr - acDigits)});
    return *this;
}

JxResult CToken::Parse(const char*& rpc)
{
    // The work is done on a local cursor, and the caller's moves only after success. "a%20b" is
    // taken as the run "a", the decoded blank, then the run "b". A decoded character is not tested
    // for membership, and a "%" without two hex digits behind it ends the token.
    const char* pc = SkipMembers(rpc, m_eCharSet);
    JxResult res = Assign({rpc, static_cast<size_t>(pc - rpc)});
    while (*pc == '%' && IsEscaping(m_eCharSet) && CStringHelper::IsEscaped(pc) && JxSucceeded(res))
    {
        *this += CStringHelper::GetEscaped(pc);
        const char* pcRun = pc;
        pc = SkipMembers(pc, m_eCharSet);
        res = Append({pcRun, static_cast<size_t>(pc - pcRun)});
    }
    if (JxFailed(res))
    {
        EraseAll();
        return res;
    }
    if (pc == rpc)
    {
        return resFE_SIPPARSER_EMPTY_TOKEN;
    }
    rpc = pc;
    // For these sets the answer comes from SkipLWS, so it tells what stands behind the white
    // space, not directly behind the token.
    if (m_eCharSet == eCS_SIP_HEADER || m_eCharSet == eCS_SIPHEADER_PARAM)
    {
        return CStringHelper::SkipLWS(rpc);
    }
    return *rpc == '\0' ? resS_OK : resS_SIPPARSER_DATA_FOLLOWS;
}

void CToken::Serialize(CBlob& rblob) const
{
    std::string_view text = View();
    if (!IsEscaping(m_eCharSet))
    {
        rblob.Append(text);
        return;
    }
    // Each turn writes a run of members, perhaps empty, and then at most one escaped byte. In a
    // user part "a b" becomes "a%20b". Bytes above 127 are members of no set and are written
    // escaped.
    while (!text.empty())
    {
        size_t uRun = 0;
        while (uRun < text.size() && IsMember(text[uRun], m_eCharSet))
        {
            ++uRun;
        }
        rblob.Append(text.substr(0, uRun));
        text.remove_prefix(uRun);
        if (!text.empty())
        {
            char szEscaped[4];
            CStringHelper::EscapeChar(text[0], szEscaped);
            rblob.Append(std::string_view(szEscaped, 3));
            text.remove_prefix(1);
        }
    }
}

bool CToken::IsEqual(std::string_view text) const
{
    return IsCaseSensitive(m_eCharSet) ? View() == text : IsEqualNoCase(View(), text);
}

bool CToken::operator<(const CToken& rOther) const
{
    // The set is compared first because it decides whether case counts; this also agrees with
    // operator==, where tokens of different sets are never equal.
    if (m_eCharSet != rOther.m_eCharSet)
    {
        return m_eCharSet < rOther.m_eCharSet;
    }
    if (IsCaseSensitive(m_eCharSet))
    {
        return View() < rOther.View();
    }
    return std::lexicographical_compare(
        View().begin(), View().end(), rOther.View().begin(), rOther.View().end(), [](char a, char b) {
            return static_cast<uint8_t>(CStringHelper::ToLower(a)) < static_cast<uint8_t>(CStringHelper::ToLower(b));
        });
}

JxResult CToken::GetUint16(uint16_t& ruValue) const
{
    return GetDecimal(View(), ruValue);
}
JxResult CToken::GetUint32(uint32_t& ruValue) const
{
    return GetDecimal(View(), ruValue);
}
JxResult CToken::GetUint64(uint64_t& ruValue) const
{
    return GetDecimal(View(), ruValue);
}

JxResult CToken::GetInt32(int32_t& rnValue) const
{
    // The sign is taken off here because GetDecimal accepts digits only. On failure the value is
    // 0, which the negation leaves alone.
    std::string_view text = View();
    const bool bNegative = !text.empty() && text[0] == '-';
    if (bNegative || (!text.empty() && text[0] == '+'))
    {
        text.remove_prefix(1);
    }
    const JxResult res = GetDecimal(text, rnValue);
    if (bNegative)
    {
        rnValue = -rnValue;
    }
    return res;
}

JxResult CToken::GetFloat(int32_t& rnValue, uint32_t& ruDivisor) const
{
    rnValue = 0;
    ruDivisor = 1;
    std::string_view text = View();
    if (!CStringHelper::IsNumeric(text))
    {
        return resFE_FAIL;
    }

    int64_t nValue = 0;
    uint64_t uDivisor = 1;
    bool bFraction = false;
    // "1.50" is gathered as 150 with divisor 100: every digit extends the value, but only those
    // behind the point extend the divisor.
    for (const char c : text)
    {
        if (c == '.')
        {
            bFraction = true;
        }
        if (!CStringHelper::IsDigitChar(c))
        {
            continue;
        }
        nValue = nValue * 10 + (c - '0');
        uDivisor *= bFraction ? 10 : 1;
        // Tested after each digit, so the 64-bit value cannot overflow on long input. Nine
        // decimals are the limit, and trailing zeros count towards it because they are trimmed
        // only afterwards.
        if (nValue > std::numeric_limits<int32_t>::max() || uDivisor > 1000000000)
        {
            return resFE_FAIL;
        }
    }
    // Takes 150 and 100 down to 15 and 10. The divisor test also ends the loop for zero, which
    // would divide by ten forever.
    while (nValue % 10 == 0 && uDivisor > 1)
    {
        nValue /= 10;
        uDivisor /= 10;
    }
    rnValue = static_cast<int32_t>(text[0] == '-' ? -nValue : nValue);
    ruDivisor = static_cast<uint32_t>(uDivisor);
    return resS_OK;
}

JxResult CToken::SetFloat(int32_t nValue, uint32_t uDivisor)
{
    size_t uDecimals = 0;
    // Counts the tens in the divisor: 100 gives 2 and leaves 1. What leaves anything else, such as
    // 20 or 0, is no power of ten and is refused.
    for (; uDivisor != 0 && uDivisor % 10 == 0; uDivisor /= 10)
    {
        ++uDecimals;
    }
    if (uDivisor != 1)
    {
        return resFE_INVALID_ARGUMENT;
    }
    // Widened before abs, since the positive of the smallest int32_t does not fit its own type.
    // For 5 and 100, "5" is padded to "005" so that a digit stands before the point, giving
    // "0.05".
    std::string text = std::to_string(std::abs(int64_t{nValue}));
    text.insert(0, uDecimals - std::min(uDecimals, text.size() - 1), '0');
    text.insert(text.size() - uDecimals, 1, '.');
    // The point is always there by now and shields the zeros of the whole part: "100." keeps both,
    // while "15.0" becomes "15." and then loses its point.
    text.erase(text.find_last_not_of('0') + 1);
    text.erase(text.find_last_not_of('.') + 1);
    *this = CString(std::string_view((nValue < 0 ? "-" : "") + text));
    return resS_OK;
}

} // namespace JxTech
