/*
 * Reads and writes the "a=crypto:" line: a tag, a cipher suite, one or more keys parted by ";" and
 * session parameters behind them. Parse takes tag and suite off the line and passes the same line
 * on, so each key and then ParseSessionParams go on where the one before stopped. The master key
 * identifier lies right-aligned in its array, and its length tells which of the bytes count for
 * parsing, comparing and writing. Validate has to run before Serialize, which asserts its result.
 */
#include "SdpParser/CSdpFieldAttributeCrypto.h"

#include "Basic/JxStringFormat.h"

#include <algorithm>
#include <bit>

namespace JxTech
{

namespace
{

constexpr std::string_view DIGITS = "0123456789";
// "|" and ";" are not among them, which is how the end of a key is found.
constexpr std::string_view BASE64_CHARACTERS = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/=";
constexpr std::string_view POWER_OF_TWO = "2^";
constexpr int nMIN_WRITTEN_EXPONENT = 14; // Smaller lifetimes are written as numbers.

} // namespace

JxResult CCryptoKeyParam::Parse(CSdpLine& rLine)
{
    Reset();
    m_strKeyMethod.Assign(rLine.GetSubToken(':'));
    const bool bColon = rLine.SkipRun(':');
    m_strKeyInfo.Assign(rLine.GetMembers(BASE64_CHARACTERS));
    if (m_strKeyMethod.IsEmpty() || !bColon || m_strKeyInfo.IsEmpty())
    {
        return resFE_INVALID_ARGUMENT;
    }

    // "|lifetime", "|lifetime|MKI" or "|MKI"; only an identifier has a ":".
    rLine.SkipRun(' ');
    if (!rLine.Skip('|'))
    {
        return resS_OK;
    }
    rLine.SkipRun(' ');
    // Lifetime and identifier both begin with a digit, so the token is read with the characters of
    // both and told apart by ":" afterwards. "2^20|1:4" gives the lifetime "2^20" first and then
    // the identifier "1:4"; "1:4" alone goes straight to ParseMki.
    const std::string_view first = rLine.GetMembers("0123456789^:");
    if (!IsNumeric(first.substr(0, 1)))
    {
        return resFE_INVALID_ARGUMENT;
    }
    if (first.find(':') != std::string_view::npos)
    {
        return ParseMki(first);
    }
    // Returns the error of a bad lifetime, but also success when no second "|" follows.
    if (const JxResult res = ParseLifetime(first); JxFailed(res) || !rLine.Skip('|'))
    {
        return res;
    }
    rLine.SkipRun(' ');
    const std::string_view mki = rLine.GetMembers("0123456789:");
    return mki.empty() ? resS_OK : ParseMki(mki);
}

JxResult CCryptoKeyParam::ParseLifetime(std::string_view lifetime)
{
    if (lifetime.starts_with(POWER_OF_TWO))
    {
        int nExponent = 0;
        if (!ParseNumber(lifetime.substr(POWER_OF_TWO.size()), nExponent))
        {
            return resFE_INVALID_ARGUMENT;
        }
        // The shift has to be done in 64 bits: 2^20 gives 1048576. From 2^64 on nothing fits, and
        // 0 stands for no lifetime.
        m_uLifetime = nExponent < 64 ? uint64_t{1} << nExponent : 0;
        return resS_OK;
    }
    JxResult res = resS_OK;
    m_uLifetime = JxStringToUint(CString(lifetime).CStr(), EJxBase::eDECIMAL, &res, nullptr);
    // A written 0 is refused, because 0 in the member means that none was given.
    return JxFailed(res) || m_uLifetime == 0 ? resFE_INVALID_ARGUMENT : resS_OK;
}

// Reads "value:length", with a length of 1 to 128 bytes. "258:4" puts 00 00 01 02 into the last
// four bytes of the array.
JxResult CCryptoKeyParam::ParseMki(std::string_view mki)
{
    const std::string_view value = mki.substr(0, mki.find_first_not_of(DIGITS));
    mki.remove_prefix(value.size());
    int nLength = 0;
    const bool bComplete = !value.empty() && mki.starts_with(':') && ParseNumber(mki.substr(1), nLength);
    if (!bComplete || nLength == 0 || nLength > static_cast<int>(uMAX_MKI_LENGTH))
    {
        return resFE_INVALID_ARGUMENT;
    }
    m_uMkiLength = static_cast<unsigned>(nLength);
    if (JxFailed(JxStringToByteArrayNumber(CString(value).CStr(), EJxBase::eDECIMAL, m_auMkiValue.end() - m_uMkiLength,
                                           m_uMkiLength)))
    {
        // An identifier that does not fit its length reads as 0.
        m_auMkiValue.fill(0);
    }
    return resS_OK;
}

int CCryptoKeyParam::GetMkiValue() const
{
    uint32_t uValue = 0;
    // Starts at most four bytes before the end, so longer identifiers lose their high bytes; with
    // length 0 the result is 0.
    for (auto it = m_auMkiValue.end() - std::min(m_uMkiLength, 4u); it != m_auMkiValue.end(); ++it)
    {
        uValue = uValue << 8 | *it;
    }
    return static_cast<int>(uValue);
}

void CCryptoKeyParam::SetMkiValue(int nValue)
{
    m_auMkiValue.fill(0);
    // Without a length yet, all four bytes are stored, so the length may be set afterwards. With
    // length 1 the value 258 is kept as 2.
    const unsigned uBytes = m_uMkiLength == 0 ? 4 : std::min(m_uMkiLength, 4u);
    for (unsigned u = 0; u < uBytes; ++u)
    {
        m_auMkiValue[uMAX_MKI_LENGTH - 1 - u] = static_cast<uint8_t>(static_cast<uint32_t>(nValue) >> (8 * u));
    }
}

bool CCryptoKeyParam::operator==(const CCryptoKeyParam& rOther) const
{
    // Lengths are compared before the bytes, so both ranges are equally long. Bytes in front of
    // them can differ and do not count.
    return m_strKeyMethod == rOther.m_strKeyMethod && m_strKeyInfo == rOther.m_strKeyInfo &&
           m_uLifetime == rOther.m_uLifetime && m_uMkiLength == rOther.m_uMkiLength &&
           std::equal(m_auMkiValue.end() - std::min(m_uMkiLength, uMAX_MKI_LENGTH), m_auMkiValue.end(),
                      rOther.m_auMkiValue.end() - std::min(m_uMkiLength, uMAX_MKI_LENGTH));
}

void CCryptoKeyParam::Serialize(CBlob& rblob) const
{
    Write(rblob, m_strKeyMethod, ":", m_strKeyInfo);
    // 2^20 is written as "|2^20", 8192 = 2^13 as "|8192" and 0 not at all.
    if (std::has_single_bit(m_uLifetime) && std::countr_zero(m_uLifetime) >= nMIN_WRITTEN_EXPONENT)
    {
        Write(rblob, "|", POWER_OF_TWO, std::countr_zero(m_uLifetime));
    }
    else if (m_uLifetime != 0)
    {
        Write(rblob, "|", m_uLifetime);
    }
    if (m_uMkiLength != 0 && JX_ASSERT(m_uMkiLength <= uMAX_MKI_LENGTH))
    {
        char acValue[310]; // 2^1024 has 309 digits.
        const size_t uDigits = JxByteArrayNumberToString(m_auMkiValue.end() - m_uMkiLength, m_uMkiLength, acValue,
                                                         sizeof(acValue), EJxBase::eDECIMAL);
        Write(rblob, "|", std::string_view(acValue, uDigits), ":", m_uMkiLength);
    }
}

void CCryptoSessionParam::Serialize(CBlob& rblob) const
{
    Write(rblob, m_strName, m_strValue.IsEmpty() ? "" : "=", m_strValue);
}

JxResult CSdpFieldAttributeCrypto::Parse(CSdpLine line)
{
    Reset();
    m_strTag.Assign(line.GetToken());
    m_strCryptoSuite.Assign(line.GetToken());
    if (m_strTag.IsEmpty() || m_strCryptoSuite.IsEmpty())
    {
        return resFE_INVALID_ARGUMENT;
    }
    do
    {
        // Takes any mix of ";" and blanks, until neither is found.
        while (line.SkipRun(';') || line.SkipRun(' '))
        {
        }
        if (const JxResult res = m_vecKeyParams.emplace_back().Parse(line); JxFailed(res))
        {
            return res;
        }
        line.SkipRun(' ');
    }
    while (line.Peek() == ';');
    return ParseSessionParams(line);
}

JxResult CSdpFieldAttributeCrypto::ParseSessionParams(CSdpLine& rLine)
{
    while (!rLine.IsAtEnd())
    {
        // What begins like a part of a key would be read as one when it is written behind the keys.
        if (rLine.Peek() == '|' || rLine.Peek() == ';')
        {
            return resFE_INVALID_ARGUMENT;
        }
        CCryptoSessionParam param;
        param.m_strName.Assign(rLine.GetSubToken('='));
        const bool bValue = rLine.Skip('=');
        param.m_strValue.Assign(bValue ? rLine.GetSubToken(' ') : "");
        if (param.m_strName.IsEmpty() || (rLine.Peek() != ' ' && rLine.Peek() != '\0'))
        {
            return resFE_INVALID_ARGUMENT;
        }
        // One whose value is missing counts as absent.
        if (!bValue || !param.m_strValue.IsEmpty())
        {
            // Kept without its value, "name=" would be written as a plain "name".
            m_vecSessionParams.push_back(std::move(param));
        }
    }
    return resS_OK;
}

bool CSdpFieldAttributeCrypto::Validate()
{
    constexpr unsigned uMAX_TAG_LENGTH = 9;
    const auto IsParamValid = [](auto& rParam) { return rParam.Validate(); };
    // Stops at the first invalid part, so the flags of the parts behind it are not renewed.
    // Session parameters may be missing, keys may not.
    return m_bIsValid = IsNumeric(m_strTag) && m_strTag.GetSize() <= uMAX_TAG_LENGTH && !m_strCryptoSuite.IsEmpty() &&
                        !m_vecKeyParams.empty() &&
                        std::all_of(m_vecKeyParams.begin(), m_vecKeyParams.end(), IsParamValid) &&
                        std::all_of(m_vecSessionParams.begin(), m_vecSessionParams.end(), IsParamValid);
}

void CSdpFieldAttributeCrypto::Serialize(CBlob& rblob) const
{
    JX_ASSERT(m_bIsValid);
    Write(rblob, "a=crypto:", m_strTag, " ", m_strCryptoSuite);
    // The first key follows a blank, each other one a ";".
    std::string_view separator = " ";
    for (const CCryptoKeyParam& rParam : m_vecKeyParams)
    {
        Write(rblob, separator);
        rParam.Serialize(rblob);
        separator = ";";
    }
    for (const CCryptoSessionParam& rParam : m_vecSessionParams)
    {
        Write(rblob, " ");
        rParam.Serialize(rblob);
    }
    Write(rblob, "\r\n");
}

} // namespace JxTech
