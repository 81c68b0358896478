#pragma once

#include "IsdnRose/Asn1.h"

#include <optional>
#include <string>

namespace JxTech
{

// The numbers and addresses of ETSI EN 300 196.

// Octets, zeros among them, of which no more than uMAX are kept.
template <size_t uMAX>
class CIsdnRoseText
{
public:
    static constexpr size_t uMAX_SIZE = uMAX;

    void Set(std::string_view octets) { m_strOctets = octets.substr(0, uMAX); }
    std::string_view Get() const { return m_strOctets; }
    void Decode(const CAsn1Decoder& rElement, const char* pszLabel) { Set(rElement.Asn12String(pszLabel, uMAX)); }

private:
    std::string m_strOctets;
};

struct SIsdnRosePartyNumber
{
    enum EKind : int
    {
        eUNKNOWN = 0,
        ePUBLIC = 1,
        eDATA = 3,
        eTELEX = 4,
        ePRIVATE = 5,
        eNATIONAL_STANDARD = 8
    };

    void Encode(CAsn1Encoder& rOut) const;
    void Decode(CAsn1Decoder& rIn, const char* pszLabel); // Takes the next element.

    EKind m_eKind = eUNKNOWN;
    int m_nTypeOfNumber = 0; // Of a public or a private one.
    CIsdnRoseText<20> m_digits;
};

struct SIsdnRosePartySubAddress
{
    enum EKind : int
    {
        eUSER_SPECIFIED,
        eNSAP
    };

    void Encode(CAsn1Encoder& rOut) const;
    void DecodeElement(CAsn1Decoder& rElement);

    EKind m_eKind = eUSER_SPECIFIED;
    CIsdnRoseText<20> m_octets;
    std::optional<bool> m_bOddCount; // Of a user-specified one.
};

struct SIsdnRoseAddress
{
    void Encode(CAsn1Encoder& rOut) const;
    void Decode(CAsn1Decoder& rIn, const char* pszLabel);

    SIsdnRosePartyNumber m_stNumber;
    std::optional<SIsdnRosePartySubAddress> m_stSubAddress;
};

struct SIsdnRosePresentedNumberUnscreened
{
    enum EKind : int
    {
        eALLOWED_NUMBER,
        eRESTRICTED,
        eNOT_AVAILABLE,
        eRESTRICTED_NUMBER
    };

    void Encode(CAsn1Encoder& rOut, const char* pszLabel) const;
    void Decode(CAsn1Decoder& rIn, const char* pszLabel);

    EKind m_eKind = eALLOWED_NUMBER;
    SIsdnRosePartyNumber m_stNumber; // Of the two kinds that have one.
};

} // namespace JxTech
