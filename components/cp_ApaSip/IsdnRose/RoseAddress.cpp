/*
 * Writes and reads the party numbers, sub-addresses and addresses that the operations share. An
 * address is a sequence of a number and an optional sub-address; a presented number wraps a number
 * in a tag that says whether it may be shown, or stands for no number at all. In each choice the
 * tag carries the kind, so decoding sets m_eKind from the tag and encoding chooses the tag from
 * m_eKind. For party numbers one table drives both directions.
 */
#include "IsdnRose/RoseAddress.h"

#include <algorithm>

namespace JxTech
{

namespace
{

// Shared by numbers and sub-addresses, for a kind that has no encoding and for a sub-address
// element of unknown type.
constexpr char szUNKNOWN_KIND[] = "ROSE: Unknown Party Number type skipping...";

// There is no entry for 5 in this table or the next, so an entry's place is not its value.
constexpr SIsdnText astPUBLIC_TYPES[] = {
    {0, "Public party number unknown"},          {1, "Public party number internationalNumber"},
    {2, "Public party number nationalNumber"},   {3, "Public party number networkSpecificNumber"},
    {4, "Public party number subscriberNumber"}, {6, "Public party number abbreviatedNumber"}};
constexpr SIsdnText astPRIVATE_TYPES[] = {{0, "Private party number unknown"},
                                          {1, "Private party number level2RegionalNumber"},
                                          {2, "Private party number level1RegionalNumber"},
                                          {3, "Private party number pISNSpecificNumber"},
                                          {4, "Private party number localNumber"},
                                          {6, "Private party number abbreviatedNumber"}};

// A kind is the number of its tag. One with types of number is a sequence of the type and the digits.
struct SNumberKind
{
    SIsdnRosePartyNumber::EKind m_eKind;
    const char* m_pszDigits;
    // This label and the next stay null for the kinds that are a plain string of digits, where
    // they are not used.
    const char* m_pszSequence = nullptr;
    const char* m_pszType = nullptr;
    // Being empty is what marks a kind without types of number; Encode and Decode both branch on
    // it.
    std::span<const SIsdnText> m_types{};
};

// Both directions search this table, so a kind without a row can neither be sent nor received. A
// row with types needs the two sequence labels as well.
constexpr SNumberKind astNUMBER_KINDS[] = {
    {SIsdnRosePartyNumber::eUNKNOWN, "UnknownPartyNumber: Number Digits"},
    {SIsdnRosePartyNumber::ePUBLIC, "PublicPartyNumber: Number Digits", "PublicPartyNumber",
     "PublicPartyNumber: PublicPartyNumber", astPUBLIC_TYPES},
    {SIsdnRosePartyNumber::eDATA, "DataPartyNumber: Number Digits"},
    {SIsdnRosePartyNumber::eTELEX, "TelexPartyNumber: Number Digits"},
    {SIsdnRosePartyNumber::ePRIVATE, "PrivatePartyNumber: Number Digits", "PrivatePartyNumber",
     "PrivatePartyNumber: PrivatePartyNumber", astPRIVATE_TYPES},
    {SIsdnRosePartyNumber::eNATIONAL_STANDARD, "NationalPartyNumber: Number Digits"}};

} // namespace

// Finds the row by kind, then writes either the digits directly under the kind's tag or a sequence
// of type and digits under it.
void SIsdnRosePartyNumber::Encode(CAsn1Encoder& rOut) const
{
    const SNumberKind* pstKind = std::ranges::find(astNUMBER_KINDS, m_eKind, &SNumberKind::m_eKind);
    if (pstKind == std::end(astNUMBER_KINDS))
    {
        return rOut.Fail(szUNKNOWN_KIND);
    }
    if (pstKind->m_types.empty())
    {
        // The context tag takes the place of the string's own tag. Nothing else is needed, as the
        // tag alone tells the kind.
        return rOut.String2Asn1(ContextTag(m_eKind), pstKind->m_pszDigits, m_digits.Get());
    }
    // With two elements inside, the kind's tag becomes the frame and each element keeps its
    // universal tag: ENUMERATED for the type, NUMERIC STRING for the digits.
    rOut.ConstructBegin(ContextTag(m_eKind), pstKind->m_pszSequence);
    rOut.Int2Asn1(stASN1_ENUMERATED, pstKind->m_pszType, m_nTypeOfNumber);
    rOut.String2Asn1(stASN1_NUMERIC_STRING, "Number Digits", m_digits.Get());
    rOut.ConstructEnd();
}

// Takes one element and looks for the row whose kind has its tag number. The kind is stored only
// after a row was found, so an unknown tag fails without changing the number.
void SIsdnRosePartyNumber::Decode(CAsn1Decoder& rIn, const char* pszLabel)
{
    CAsn1Decoder number = rIn.DecodeTagLen(pszLabel);
    const SNumberKind* pstKind = std::ranges::find_if(
        astNUMBER_KINDS, [&](const SNumberKind& rstKind) { return number.Is(ContextTag(rstKind.m_eKind)); });
    if (pstKind == std::end(astNUMBER_KINDS))
    {
        return rIn.Fail("ROSE: Invalid Party Number Tag skipping...");
    }

    m_eKind = pstKind->m_eKind;
    if (pstKind->m_types.empty())
    {
        m_digits.Decode(number, pstKind->m_pszDigits);
    }
    else if (number.GetTag().m_bConstructed)
    {
        // Type and digits are taken by position. One that has another tag is passed over and
        // leaves its member as it was, so the digits can be read even if the type could not.
        if (const CAsn1Decoder type = number.DecodeTagLen(pstKind->m_pszType); type.Is(stASN1_ENUMERATED))
        {
            m_nTypeOfNumber = type.Asn12Enum(nullptr, pstKind->m_types);
        }
        if (const CAsn1Decoder digits = number.DecodeTagLen(pstKind->m_pszDigits); digits.Is(stASN1_NUMERIC_STRING))
        {
            m_digits.Decode(digits, nullptr);
        }
    }
}

// The two kinds differ by their universal tag: a bare OCTET STRING for NSAP, a SEQUENCE for one
// that the user specified. No context tag is needed round them.
void SIsdnRosePartySubAddress::Encode(CAsn1Encoder& rOut) const
{
    if (m_eKind == eNSAP)
    {
        return rOut.String2Asn1(stASN1_OCTET_STRING, "Number Digits", m_octets.Get());
    }
    if (m_eKind != eUSER_SPECIFIED)
    {
        return rOut.Fail(szUNKNOWN_KIND);
    }
    rOut.ConstructBegin(stASN1_SEQUENCE, "UserSpecifiedSubaddress");
    rOut.String2Asn1(stASN1_OCTET_STRING, "SubaddressInformation", m_octets.Get());
    // Left out when it is not known, which is not the same as sending false.
    if (m_bOddCount)
    {
        rOut.Bool2Asn1(stASN1_BOOLEAN, "oddCountIndicator", *m_bOddCount);
    }
    rOut.ConstructEnd();
}

// The caller has taken rElement, and its tag selects the kind. An unknown tag fails before any
// member is changed.
void SIsdnRosePartySubAddress::DecodeElement(CAsn1Decoder& rElement)
{
    if (rElement.Is(stASN1_OCTET_STRING))
    {
        m_eKind = eNSAP;
        return m_octets.Decode(rElement, "NSAPSubaddress");
    }
    if (!rElement.Is(stASN1_SEQUENCE))
    {
        return rElement.Fail(szUNKNOWN_KIND);
    }
    m_eKind = eUSER_SPECIFIED;
    m_octets.Decode(rElement.DecodeTagLen("UserSpecifiedSubaddress: SubaddressInformation"), nullptr);
    // The indicator is optional, so it is looked for only if something follows the octets; without
    // it m_bOddCount is not touched.
    if (rElement.HasMore())
    {
        if (const CAsn1Decoder odd = rElement.DecodeTagLen("oddCountIndicator"); odd.Is(stASN1_BOOLEAN))
        {
            m_bOddCount = odd.Asn12Bool();
        }
    }
    rElement.FixTagLen("PartySubaddress");
}

// The number comes first and is always written; the sub-address follows only if there is one.
void SIsdnRoseAddress::Encode(CAsn1Encoder& rOut) const
{
    rOut.ConstructBegin(stASN1_SEQUENCE, "Address");
    m_stNumber.Encode(rOut);
    if (m_stSubAddress)
    {
        m_stSubAddress->Encode(rOut);
    }
    rOut.ConstructEnd();
}

// Opens the sequence, lets the number take the first element from it and treats whatever follows
// as the sub-address.
void SIsdnRoseAddress::Decode(CAsn1Decoder& rIn, const char* pszLabel)
{
    CAsn1Decoder address = rIn.DecodeTagLen(pszLabel);
    m_stNumber.Decode(address, "Address: PartyNumber");
    if (address.HasMore())
    {
        CAsn1Decoder subAddress = address.DecodeTagLen("Address: PartySubaddress");
        // The element is taken here because DecodeElement expects one already opened. emplace
        // makes sure that nothing of an earlier sub-address is left.
        m_stSubAddress.emplace().DecodeElement(subAddress);
    }
    address.FixTagLen("Address");
}

// Two of the kinds carry a number and two are a bare NULL. The enumerators are the tag numbers
// themselves, so changing one changes what is sent.
void SIsdnRosePresentedNumberUnscreened::Encode(CAsn1Encoder& rOut, const char* pszLabel) const
{
    switch (m_eKind)
    {
    case eALLOWED_NUMBER:
    case eRESTRICTED_NUMBER:
        // The number is framed and not merely retagged, since its own tag is needed to tell its
        // kind.
        rOut.ConstructBegin(ContextTag(m_eKind), pszLabel);
        m_stNumber.Encode(rOut);
        return rOut.ConstructEnd();
    case eRESTRICTED:
        return rOut.Null2Asn1(ContextTag(m_eKind), "PresentedNumberUnscreened: presentationRestricted");
    case eNOT_AVAILABLE:
        return rOut.Null2Asn1(ContextTag(m_eKind), "PresentedNumberUnscreened: numberNotAvailableDueToInterworking");
    }
    // Reached when m_eKind holds none of the four values, since each case above returns.
    rOut.Fail("ROSE: Unknown PresentedNumberUnscreened Presentation type skipping...");
}

// Groups the four tags by content: the first two have to be constructed and hold a number, the
// other two are a NULL. For the latter m_stNumber is not changed, so m_eKind has to be looked at
// before the number is used.
void SIsdnRosePresentedNumberUnscreened::Decode(CAsn1Decoder& rIn, const char* pszLabel)
{
    CAsn1Decoder presented = rIn.DecodeTagLen(pszLabel);
    if (presented.IsConstructed(ContextTag(eALLOWED_NUMBER)) || presented.IsConstructed(ContextTag(eRESTRICTED_NUMBER)))
    {
        // The cast cannot give an unknown kind, because the tag has just been compared with the
        // two enumerators.
        m_eKind = static_cast<EKind>(presented.GetTag().m_uTagCode);
        m_stNumber.Decode(presented,
                          m_eKind == eALLOWED_NUMBER ? "PresentationAllowedNumber" : "PresentationRestrictedAddress");
    }
    else if (presented.Is(ContextTag(eRESTRICTED)) || presented.Is(ContextTag(eNOT_AVAILABLE)))
    {
        m_eKind = static_cast<EKind>(presented.GetTag().m_uTagCode);
        presented.Asn12Null();
    }
    else
    {
        // The failure is reported on rIn, the decoder that the caller holds, and the kind and
        // number stay as they were.
        rIn.Fail("ROSE: Invalid PresentedNumberUnscreened Tag skipping...");
    }
}

} // namespace JxTech
