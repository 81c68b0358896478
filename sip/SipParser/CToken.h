#pragma once

#include "SipParser/CStringHelper.h"

#include <array>

namespace JxTech
{

// A name, a value or a word of the SIP grammar: text with the set of characters that may stand in it.
//
// The set also decides whether case counts and whether the text is written with %-escapes. The text held is
// always the decoded one; it may hold any byte, a NUL among them.
class CToken : public CString
{
public:
    enum ECharSet : uint8_t
    {
        eCS_SIP_HEADER = 0,
        eCS_SIPURI_USER = 1,
        eCS_SIPURI_PASSWORD = 2,
        eCS_SIPURI_PARAM = 3,
        eCS_SIPURI_HEADER = 4,
        eCS_TELURI_NUMBER = 5,
        eCS_TELURI_PARAM = 6,
        eCS_SIPHEADER_PARAM = 7
    };
    static constexpr unsigned uCHAR_SET_COUNT = 8;

    explicit CToken(ECharSet eCharSet) : m_eCharSet(eCharSet) {}
    CToken(ECharSet eCharSet, const char* pszText) : CString(pszText), m_eCharSet(eCharSet) {}
    CToken(ECharSet eCharSet, const CString& rstrText) : CString(rstrText), m_eCharSet(eCharSet) {}
    CToken(ECharSet eCharSet, std::string_view text) : CString(text), m_eCharSet(eCharSet) {}
    CToken(const CToken&) = default;
    CToken(CToken&&) noexcept = default;

    ECharSet GetCharSet() const { return m_eCharSet; }

    // Assignments replace the text; the token keeps its own set.
    CToken& operator=(const CToken& rFrom)
    {
        CString::operator=(static_cast<const CString&>(rFrom));
        return *this;
    }
    CToken& operator=(CToken&& rFrom) noexcept
    {
        CString::operator=(static_cast<CString&&>(rFrom));
        return *this;
    }
    CToken& operator=(const CString& rstrText)
    {
        CString::operator=(rstrText);
        return *this;
    }
    CToken& operator=(const char* pszText)
    {
        CString::operator=(pszText);
        return *this;
    }
    CToken& operator=(unsigned uValue);
    CToken& operator=(int nValue);
    CToken& operator=(unsigned long long uValue);

    // Takes the members at the cursor. Header sets also skip the white space behind them.
    JxResult Parse(const char*& rpc);
    void Serialize(CBlob& rblob) const;

    bool operator==(const char* pszText) const { return pszText != nullptr && IsEqual(pszText); }
    bool operator==(std::string_view text) const { return IsEqual(text); }
    bool operator==(const CString& rstrText) const { return IsEqual(rstrText.View()); }
    bool operator==(const CToken& rOther) const { return m_eCharSet == rOther.m_eCharSet && IsEqual(rOther.View()); }
    bool operator<(const CToken& rOther) const;

    // Decimal digits only; resFE_INVALID_ARGUMENT and 0 for anything else or too large.
    JxResult GetUint16(uint16_t& ruValue) const;
    JxResult GetUint32(uint32_t& ruValue) const;
    JxResult GetUint64(uint64_t& ruValue) const;
    JxResult GetInt32(int32_t& rnValue) const;
    // A decimal fraction as an integer and its power of ten: "1.50" is 15 and 10.
    JxResult GetFloat(int32_t& rnValue, uint32_t& ruDivisor) const;
    JxResult SetFloat(int32_t nValue, uint32_t uDivisor); // The other way.

    // Makes a character a member of a set, or no longer. Before the stack parses.
    static JxResult SetParserGrammar(unsigned uCharacter, bool bMember, ECharSet eCharSet);
    static JxResult GetParserGrammar(unsigned uCharacter, bool& rbMember, ECharSet eCharSet);
    static bool IsMember(char c, ECharSet eCharSet)
    {
        return (ms_auMembership[static_cast<uint8_t>(c)] & (1u << eCharSet)) != 0;
    }
    static const char* SkipMembers(const char* pc, ECharSet eCharSet)
    {
        while (IsMember(*pc, eCharSet))
        {
            ++pc;
        }
        return pc;
    }

private:
    static std::array<uint8_t, 256> ms_auMembership; // One bit per set for each byte; bytes above 127 belong to none.

    bool IsEqual(std::string_view text) const;

    ECharSet m_eCharSet;
};

} // namespace JxTech
