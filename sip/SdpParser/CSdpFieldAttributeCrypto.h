#pragma once

#include "SdpParser/CSdpLine.h"

#include <array>

namespace JxTech
{

// One key of a crypto attribute. The key itself is secret: it is written into the description and nowhere else.
class CCryptoKeyParam : public CSdpParser
{
public:
    static constexpr unsigned uMAX_MKI_LENGTH = 128;

    // Takes one key off the line; another one may follow behind a ";".
    JxResult Parse(CSdpLine& rLine);
    bool Validate()
    {
        return m_bIsValid = !m_strKeyMethod.IsEmpty() && !m_strKeyInfo.IsEmpty() && m_uMkiLength <= uMAX_MKI_LENGTH;
    }
    void Reset() { *this = CCryptoKeyParam(); }
    void Serialize(CBlob& rblob) const;

    // The low 32 bits of the master key identifier. Setting keeps as many bytes as its length says.
    int GetMkiValue() const;
    void SetMkiValue(int nValue);

    bool operator==(const CCryptoKeyParam& rOther) const;

    CString m_strKeyMethod;    // "inline"
    CString m_strKeyInfo;      // Key and salt in Base64.
    uint64_t m_uLifetime = 0;  // In packets; 0: not given.
    unsigned m_uMkiLength = 0; // In bytes; 0: there is no identifier.

private:
    JxResult ParseLifetime(std::string_view lifetime);
    JxResult ParseMki(std::string_view mki);

    std::array<uint8_t, uMAX_MKI_LENGTH> m_auMkiValue = {}; // Big-endian, at the end of the array.
};

class CCryptoSessionParam : public CSdpParser
{
public:
    bool Validate() { return m_bIsValid = !m_strName.IsEmpty(); }
    void Serialize(CBlob& rblob) const;

    bool operator==(const CCryptoSessionParam&) const = default;

    CString m_strName;
    CString m_strValue; // Empty: the name stands alone.
};

// a=crypto: an SRTP cipher suite with its keys (RFC 4568). Which are acceptable is for the caller to judge.
class CSdpFieldAttributeCrypto : public CSdpParser
{
public:
    JxResult Parse(CSdpLine line);
    bool Validate();
    void Reset() { *this = CSdpFieldAttributeCrypto(); }
    void Serialize(CBlob& rblob) const;

    bool operator==(const CSdpFieldAttributeCrypto&) const = default;

    CString m_strTag;
    CString m_strCryptoSuite;
    std::vector<CCryptoKeyParam> m_vecKeyParams;
    std::vector<CCryptoSessionParam> m_vecSessionParams;

private:
    JxResult ParseSessionParams(CSdpLine& rLine);
};

} // namespace JxTech
