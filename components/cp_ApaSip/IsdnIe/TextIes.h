/*
 * Declares the elements for called, calling and connected numbers, keypad input, display text and
 * user-to-user text. The numbers share a base with type, plan and digits; a second base adds
 * presentation and screening for the two numbers that differ in nothing but their identifier. An
 * element starts with defaults, is filled by Parse or through its setters and members, and is
 * written by Encode, which is private in the classes that define it here. Digits and keys lie
 * behind setters that cut them, while display and user text are open members that are cut when
 * sent.
 */
#pragma once

#include "IsdnIe/CIsdnIe.h"

namespace JxTech
{

// The elements that carry digits or text.

// What the three kinds of number have in common.
class CIsdnIeNumber : public CIsdnIe
{
public:
    static constexpr size_t uMAX_DIGITS = 64;

    const CString& GetDigits() const { return m_strDigits; }
    // Of 70 digits the first 64 are kept. As m_strDigits is protected, Encode can rely on the
    // limit and does not cut again.
    void SetDigits(std::string_view digits) { m_strDigits.Assign(digits.substr(0, uMAX_DIGITS)); }

    EIsdnIeTypeOfNumber m_eTypeOfNumber = eTON_UNKNOWN;
    EIsdnIeNumberingPlan m_eNumberingPlan = eNPI_UNKNOWN;

protected:
    uint8_t ReadTypeAndPlan(CByteReader& rContent); // Answers the octet.
    // Leaves the top bit clear, so that the caller decides whether octet 3a follows. National (2)
    // in the ISDN plan (1) gives 0x21.
    int GetTypeAndPlan() const { return (m_eTypeOfNumber & 0x07) << 4 | (m_eNumberingPlan & 0x0F); }

    CString m_strDigits;
};

class CIsdnIeCalledPartyNumber final
    : public CIsdnIeOf<CIsdnIeCalledPartyNumber, eISDN_IE_CALLED_PARTY_NUMBER, CIsdnIeNumber>
{
public:
    bool Parse(CByteReader content, const CIsdnInterfaceInfo& rInfo) override;
    void Dump(const char* pszPrefix) const override;

private:
    bool Encode(CSpanWriter& rContent, const CIsdnInterfaceInfo& rInfo) const override;
};

// A number that is shown to the other party, or withheld from it.
class CIsdnIePresentedNumber : public CIsdnIeNumber
{
public:
    bool Parse(CByteReader content, const CIsdnInterfaceInfo& rInfo) override;
    void Dump(const char* pszPrefix) const override;

    EIsdnIePresentation m_ePresentation = ePRESENTATION_ALLOWED;
    EIsdnIeScreening m_eScreening = eSCREENING_NOT_SCREENED;

private:
    bool Encode(CSpanWriter& rContent, const CIsdnInterfaceInfo& rInfo) const override;
    // Gives traces the right name, as both numbers run through this class's code.
    const char* GetName() const;
};

class CIsdnIeCallingPartyNumber final
    : public CIsdnIeOf<CIsdnIeCallingPartyNumber, eISDN_IE_CALLING_PARTY_NUMBER, CIsdnIePresentedNumber>
{
};

class CIsdnIeConnectedNumber final
    : public CIsdnIeOf<CIsdnIeConnectedNumber, eISDN_IE_CONNECTED_NUMBER, CIsdnIePresentedNumber>
{
};

class CIsdnIeKeypadFacility final : public CIsdnIeOf<CIsdnIeKeypadFacility, eISDN_IE_KEYPAD_FACILITY>
{
public:
    static constexpr size_t uMAX_KEYS = 34;

    const CString& GetKeypadFacilityInfo() const { return m_strKeys; }
    // Cuts to uMAX_KEYS, which Encode then takes for granted.
    void SetKeypadFacilityInfo(std::string_view keys) { m_strKeys.Assign(keys.substr(0, uMAX_KEYS)); }

    bool Parse(CByteReader content, const CIsdnInterfaceInfo& rInfo) override;
    void Dump(const char* pszPrefix) const override;

private:
    bool Encode(CSpanWriter& rContent, const CIsdnInterfaceInfo& rInfo) const override;

    CString m_strKeys;
};

class CIsdnIeDisplay final : public CIsdnIeOf<CIsdnIeDisplay, eISDN_IE_DISPLAY>
{
public:
    static constexpr size_t uMAX_TEXT = 131; // More is cut, both ways.

    bool Parse(CByteReader content, const CIsdnInterfaceInfo& rInfo) override;
    void Dump(const char* pszPrefix) const override;

    CString m_strText;
    uint8_t m_uType = 1; // These two as a DMS-100 has sent them.
    uint8_t m_uFlags = 3;

private:
    bool Encode(CSpanWriter& rContent, const CIsdnInterfaceInfo& rInfo) const override;
};

class CIsdnIeUserUser final : public CIsdnIeOf<CIsdnIeUserUser, eISDN_IE_USER_USER>
{
public:
    static constexpr size_t uMAX_INFO = 131; // More is cut, both ways.

    bool Parse(CByteReader content, const CIsdnInterfaceInfo& rInfo) override;
    void Dump(const char* pszPrefix) const override;

    EIsdnIeUuProtocolDiscriminator m_eProtocol = eUU_IA5;
    CString m_strInfo;

private:
    bool Encode(CSpanWriter& rContent, const CIsdnInterfaceInfo& rInfo) const override;
};

} // namespace JxTech
