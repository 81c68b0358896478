/*
 * Writes and reads the arguments of the charge advice operations, and of the request for them, as
 * ASN.1 elements. The class template settles first whether the argument is the NULL for "not
 * available", then hands over to the EncodeInfo or DecodeInfo overload that its information type
 * selects at compile time. Those handle the frame round the charge, while the charge itself, a
 * currency amount or a list of units, handles its own content. The trace labels come from one
 * table row per operation. Decoding goes by position, so elements have to be taken in the order in
 * which the encoders write them.
 */
#include "IsdnRose/EtsiAoc.h"

namespace JxTech
{

namespace
{

// Each step is a factor of ten, with 3 standing for one: an amount of 1250 with multiplier 1 (a
// hundredth) is 12.50.
constexpr SIsdnText astMULTIPLIERS[] = {
    {0, "One thousandth"}, {1, "One hundredth"}, {2, "One tenth"}, {3, "One"}, {4, "Ten"},
    {5, "Hundred"},        {6, "Thousand"}};
constexpr SIsdnText astINFO_TYPES[] = {{0, "Subtotal"}, {1, "Total"}};
constexpr SIsdnText astE_BILLING[] = {{0, "Normal charging"},      {1, "Reverse charging"},
                                      {2, "Credit card charging"}, {3, "Call forwarding unconditional"},
                                      {4, "Call forwarding busy"}, {5, "Call forwarding no reply"},
                                      {6, "Call deflection"},      {7, "Call transfer"}};
// A view of the first three entries of the table above, so during a call only 0 to 2 have a name,
// while 3, call forwarding unconditional, has one at the end of a call. Changing the order of that
// table changes both.
constexpr std::span<const SIsdnText> astD_BILLING(astE_BILLING, 3);
constexpr SIsdnText astCHARGING_CASES[] = {
    {0, "Charging information at call setup"}, {1, "Charging during call"}, {2, "Charging at the end of a call"}};

constexpr char szINVALID_REQUEST[] = "ROSE: Invalid ChargingRequest Tag skipping...";
// The length is given so that the zero byte counts as part of the text: four bytes go out, not
// three.
constexpr std::string_view strDEFAULT_CURRENCY("EUR\0", 4);
// This and the next tag are equal but cannot be confused: free of charge is a NULL that stands in
// place of the inner sequence, the recorded charge is constructed and stands inside that sequence.
constexpr SDataElementTag stFREE_OF_CHARGE = ContextTag(1);
constexpr SDataElementTag stRECORDED_CHARGE = ContextTag(1);

// The four operations differ in how the traces call their parts.
struct SLabels
{
    const char* m_pszOperation;
    const char* m_pszInvalid;
    const char* m_pszNotAvailable;
    // Labels the argument as a whole when decoding. For the end-of-call operations it also labels
    // the outer sequence and the choice inside it.
    const char* m_pszInfo;
    const char* m_pszFreeOfCharge;
    const char* m_pszSpecific;
    const char* m_pszCharge;
    const char* m_pszBillingId;
    // Stays null for the two end-of-call operations. Their information has no such element, and
    // only the during-call overloads use this label.
    const char* m_pszTypeOfInfo = nullptr;
};

// From eROSE_AOC_D_CURRENCY on.
constexpr SLabels astLABELS[] = {
    {"ETSI - AOCDCurrency", "ROSE: Invalid AOCDCurrency skipping...", "AOCDCurrency: chargeNotAvailable",
     "AOCDCurrency: AOCDCurrencyInfo", "AocDCurrencyInfo: freeOfCharge", "specificCurrency",
     "specificCurrency: recordedCurrency", "AocDCurrencyInfo: aOCDBillingId", "specificCurrency: typeOfChargingInfo"},
    {"ETSI - AOCDChargingUnit", "ROSE: Invalid AOCDChargingUnit skipping...", "AOCDChargingUnit: chargeNotAvailable",
     "AOCDChargingUnit: AOCDChargingUnitInfo", "AocDChargingUnitInfo: freeOfCharge", "specificChargingUnits",
     "specificChargingUnits: recordedChargingUnits", "AocDChargingUnitInfo: aOCDBillingId",
     "specificChargingUnits: typeOfChargingInfo"},
    {"ETSI - AOCECurrency", "ROSE: Invalid AOCECurrency skipping...", "AOCECurrency: chargeNotAvailable",
     "AocECurrencyInfo", "AocECurrencyInfo: freeOfCharge", "specificCurrency", "specificCurrency: recordedCurrency",
     "AocECurrencyInfo: aOCEBillingId"},
    {"ETSI - AOCEChargingUnit", "ROSE: Invalid Charging unit skipping...", "AOCEChargingUnit: chargeNotAvailable",
     "AocEChargingInfo", "AocEChargingInfo: freeOfCharge", "specificChargingUnit", "recordedUnitsList",
     "AOCEChargingUnitInfo: aOCEBillingId"}};

// The row is the distance from the first operation, so the four enumerators have to be consecutive
// and in the order of the rows. The end-of-call currency, for example, has to lie two after the
// first to get the third row. The operation must be one of these four.
const SLabels& GetLabels(EIsdnRoseOperation eOperation)
{
    return astLABELS[eOperation - eROSE_AOC_D_CURRENCY];
}

// The tag is not looked at here, so a caller to whom it matters tests it first.
int DecodeNumber(const CAsn1Decoder& rElement, const char* pszLabel)
{
    const int nValue = rElement.Asn12Int(pszLabel);
    RoseTrace("%s value : %d", pszLabel, nValue);
    return nValue;
}

// During a call the argument is the choice itself, with no outer sequence: either a bare [1] NULL,
// or a sequence of [1] charge, [2] type and an optional [3] billing id. For a free call the
// charge, type and billing id held in rstInfo are not sent.
template <class CHARGE>
void EncodeInfo(CAsn1Encoder& rOut, const SLabels& rstLabels, const SIsdnRoseAocDInfo<CHARGE>& rstInfo)
{
    if (rstInfo.m_bFreeOfCharge)
    {
        return rOut.Null2Asn1(stFREE_OF_CHARGE, rstLabels.m_pszFreeOfCharge);
    }
    rOut.ConstructBegin(stASN1_SEQUENCE, rstLabels.m_pszSpecific);
    rstInfo.m_charge.Encode(rOut, stRECORDED_CHARGE);
    rOut.Int2Asn1(ContextTag(2), rstLabels.m_pszTypeOfInfo, rstInfo.m_nTypeOfChargingInfo);
    // An empty id is left out rather than sent as 0, because 0 has a meaning of its own, normal
    // charging.
    if (rstInfo.m_nBillingId)
    {
        rOut.Int2Asn1(ContextTag(3), rstLabels.m_pszBillingId, *rstInfo.m_nBillingId);
    }
    rOut.ConstructEnd();
}

// Counterpart of the encoder above. The caller has already taken rChoice from the argument, so its
// own tag tells the two forms apart and its content is read from here on.
template <class CHARGE>
void DecodeInfo(CAsn1Decoder& rChoice, const SLabels& rstLabels, SIsdnRoseAocDInfo<CHARGE>& rstInfo)
{
    rstInfo.m_bFreeOfCharge = rChoice.Is(stFREE_OF_CHARGE);
    if (rstInfo.m_bFreeOfCharge)
    {
        return rChoice.Asn12Null(rstLabels.m_pszFreeOfCharge);
    }
    if (!rChoice.HasNumber(stASN1_SEQUENCE))
    {
        return rChoice.Fail(rstLabels.m_pszInvalid);
    }
    // Taking an element moves rChoice on whatever the tag is. A charge with another tag is thus
    // passed over, m_charge keeps its value, and the type is still looked for in second place.
    if (CAsn1Decoder charge = rChoice.DecodeTagLen(rstLabels.m_pszCharge); charge.IsConstructed(stRECORDED_CHARGE))
    {
        rstInfo.m_charge.DecodeElement(charge);
    }
    if (const CAsn1Decoder type = rChoice.DecodeTagLen(rstLabels.m_pszTypeOfInfo); type.Is(ContextTag(2)))
    {
        rstInfo.m_nTypeOfChargingInfo = type.Asn12Enum(nullptr, astINFO_TYPES);
    }
    // The billing id is optional and comes last, so it is looked for only when something is left
    // in the sequence.
    if (rChoice.HasMore())
    {
        if (const CAsn1Decoder billing = rChoice.DecodeTagLen(rstLabels.m_pszBillingId); billing.Is(ContextTag(3)))
        {
            rstInfo.m_nBillingId = billing.Asn12Enum(nullptr, astD_BILLING);
        }
    }
}

// At the end of a call an outer sequence holds the choice and, after it, an optional association.
// That is why a free call does not return early here, as it does during a call: the association
// may still follow, and the outer sequence has to be closed.
template <class CHARGE>
void EncodeInfo(CAsn1Encoder& rOut, const SLabels& rstLabels, const SIsdnRoseAocEInfo<CHARGE>& rstInfo)
{
    rOut.ConstructBegin(stASN1_SEQUENCE, rstLabels.m_pszInfo);
    if (rstInfo.m_bFreeOfCharge)
    {
        rOut.Null2Asn1(stFREE_OF_CHARGE, rstLabels.m_pszFreeOfCharge);
    }
    else
    {
        rOut.ConstructBegin(stASN1_SEQUENCE, rstLabels.m_pszSpecific);
        rstInfo.m_charge.Encode(rOut, stRECORDED_CHARGE);
        if (rstInfo.m_nBillingId)
        {
            // The number is 2 here and 3 during a call, because no type of charging information
            // comes before it.
            rOut.Int2Asn1(ContextTag(2), rstLabels.m_pszBillingId, *rstInfo.m_nBillingId);
        }
        rOut.ConstructEnd();
    }
    // The type test is a constant in each instantiation. With a currency charge, an association
    // that is set is not written.
    if (rstInfo.m_stAssociation && std::same_as<CHARGE, CIsdnRoseRecordedUnitsList>)
    {
        rstInfo.m_stAssociation->Encode(rOut);
    }
    rOut.ConstructEnd();
}

// Reads the charge and the optional billing id from the inner sequence. Unlike the during-call
// decoder, it does not pass over an element with another tag but reports it and stops; what was
// stored before that stays in rstInfo.
template <class CHARGE>
void DecodeSpecific(CAsn1Decoder& rSpecific, const SLabels& rstLabels, SIsdnRoseAocEInfo<CHARGE>& rstInfo)
{
    CAsn1Decoder charge = rSpecific.DecodeTagLen(rstLabels.m_pszCharge);
    if (!charge.IsConstructed(stRECORDED_CHARGE))
    {
        return charge.UnexpectedTag(rstLabels.m_pszCharge);
    }
    rstInfo.m_charge.DecodeElement(charge);
    charge.FixTagLen(rstLabels.m_pszCharge);
    if (rSpecific.HasMore())
    {
        const CAsn1Decoder billing = rSpecific.DecodeTagLen(rstLabels.m_pszBillingId);
        if (!billing.Is(ContextTag(2)))
        {
            return billing.UnexpectedTag(rstLabels.m_pszBillingId);
        }
        rstInfo.m_nBillingId = billing.Asn12Enum(nullptr, astE_BILLING);
    }
    rSpecific.FixTagLen(rstLabels.m_pszSpecific);
}

// Checks the outer sequence, takes its first element as the choice and lets that element's tag
// decide between free of charge and a specific charge.
template <class CHARGE>
void DecodeInfo(CAsn1Decoder& rSequence, const SLabels& rstLabels, SIsdnRoseAocEInfo<CHARGE>& rstInfo)
{
    if (!rSequence.HasNumber(stASN1_SEQUENCE))
    {
        return rSequence.Fail(rstLabels.m_pszInvalid);
    }
    CAsn1Decoder choice = rSequence.DecodeTagLen(rstLabels.m_pszInfo);
    rstInfo.m_bFreeOfCharge = choice.Is(stFREE_OF_CHARGE);
    if (rstInfo.m_bFreeOfCharge)
    {
        choice.Asn12Null(rstLabels.m_pszFreeOfCharge);
    }
    else if (choice.IsConstructed(stASN1_SEQUENCE))
    {
        DecodeSpecific(choice, rstLabels, rstInfo);
    }
    else
    {
        choice.UnexpectedTag(rstLabels.m_pszInfo);
    }
    // None of the branches above returns, so this is reached after a free call as well as after a
    // charged one. The association is read for a currency charge too, although the encoder writes
    // it with units only.
    if (rSequence.HasMore())
    {
        rstInfo.m_stAssociation.emplace().Decode(rSequence);
    }
}

} // namespace

// Writes the structure under the caller's tag. Tag numbers start anew at each level: [1] is the
// currency and [2] the amount, and inside the amount [1] is the number and [2] the multiplier.
// Each ConstructEnd closes the innermost open level, so the two at the end close the amount first,
// then the whole.
void SIsdnRoseRecordedCurrency::Encode(CAsn1Encoder& rOut, SDataElementTag stTag) const
{
    rOut.ConstructBegin(stTag, "RecordedCurrency");
    // The currency is written even when none is set. The decoder takes the first element as the
    // currency, so leaving it out would put the amount in the wrong place.
    rOut.String2Asn1(ContextTag(1), "Currency", m_currency.Get().empty() ? strDEFAULT_CURRENCY : m_currency.Get());
    rOut.ConstructBegin(ContextTag(2), "Amount");
    rOut.Int2Asn1(ContextTag(1), "Amount: currencyAmount", m_stAmount.m_nCurrencyAmount);
    rOut.Int2Asn1(ContextTag(2), "Amount: multiplier", m_stAmount.m_nMultiplier);
    rOut.ConstructEnd();
    rOut.ConstructEnd();
}

// The caller has taken rElement and tested its tag. Currency and amount are then read by position,
// and a part that has another tag leaves its member as it was.
void SIsdnRoseRecordedCurrency::DecodeElement(CAsn1Decoder& rElement)
{
    if (const CAsn1Decoder currency = rElement.DecodeTagLen("RecordedCurrency : rCurrency"); currency.Is(ContextTag(1)))
    {
        m_currency.Decode(currency, "Currency");
    }
    CAsn1Decoder amount = rElement.DecodeTagLen("RecordedCurrency : rAmount");
    // Without an amount there is nothing more to read; a currency stored just before is kept.
    if (!amount.IsConstructed(ContextTag(2)))
    {
        return;
    }
    if (const CAsn1Decoder value = amount.DecodeTagLen("Amount"); value.Is(ContextTag(1)))
    {
        m_stAmount.m_nCurrencyAmount = DecodeNumber(value, "Amount: currencyAmount");
    }
    if (const CAsn1Decoder multiplier = amount.DecodeTagLen("Amount: multiplier"); multiplier.Is(ContextTag(2)))
    {
        m_stAmount.m_nMultiplier = multiplier.Asn12Enum(nullptr, astMULTIPLIERS);
    }
}

// With 32 entries held, the 33rd is refused and the list stays as it is. DecodeElement relies on
// the answer to end its loop.
bool CIsdnRoseRecordedUnitsList::Add(const SIsdnRoseRecordedUnits& rstUnits)
{
    if (m_vecUnits.size() == uMAX_SIZE)
    {
        return false;
    }
    m_vecUnits.push_back(rstUnits);
    return true;
}

// Each entry becomes a sequence of its own within the list, in the order in which the entries were
// added. An empty list still writes its outer element.
void CIsdnRoseRecordedUnitsList::Encode(CAsn1Encoder& rOut, SDataElementTag stTag) const
{
    rOut.ConstructBegin(stTag, "RecordedUnitsList");
    for (const SIsdnRoseRecordedUnits& rstUnits : m_vecUnits)
    {
        rOut.ConstructBegin(stASN1_SEQUENCE, "RecordedUnits");
        // NULL and INTEGER share the first place and differ by their tag, so "not available"
        // remains distinct from a count of 0.
        if (rstUnits.m_bNotAvailable)
        {
            rOut.Null2Asn1(stASN1_NULL, "RecordedUnits: notAvailable");
        }
        else
        {
            rOut.Int2Asn1(stASN1_INTEGER, "RecordedUnits: recordedNumberOfUnits", rstUnits.m_nNumberOfUnits);
        }
        // This is a plain INTEGER like the number before it. Its second place alone tells it
        // apart, so something has to be written in the first place even when the number is not
        // available.
        if (rstUnits.m_nTypeOfUnits)
        {
            rOut.Int2Asn1(stASN1_INTEGER, "RecordedUnits: recordedTypeOfUnits", *rstUnits.m_nTypeOfUnits);
        }
        rOut.ConstructEnd();
    }
    rOut.ConstructEnd();
}

// Adds one entry for each sequence found. The list is not cleared first, so entries already held
// count towards the limit, and those added before a failure stay.
void CIsdnRoseRecordedUnitsList::DecodeElement(CAsn1Decoder& rElement)
{
    while (rElement.HasMore())
    {
        CAsn1Decoder entry = rElement.DecodeTagLen("RecordedUnitsList:");
        if (!entry.Is(stASN1_SEQUENCE))
        {
            // The element has already been taken, so the loop goes on with the one after it.
            continue;
        }
        const CAsn1Decoder number = entry.DecodeTagLen("RecordedUnits");
        // The members not named keep their defaults: an unavailable count is 0 with the flag set,
        // and the type of units is empty until one is read.
        SIsdnRoseRecordedUnits stUnits{.m_bNotAvailable = number.Is(stASN1_NULL)};
        if (number.Is(stASN1_INTEGER))
        {
            stUnits.m_nNumberOfUnits = DecodeNumber(number, "RecordedUnits: recordedNumberOfUnits");
        }
        else if (!stUnits.m_bNotAvailable)
        {
            // The first element is neither NULL nor INTEGER. The whole list is given up here, not
            // just this entry, which is never added.
            return rElement.Fail("ROSE: Invalid RecordedUnits Tag skipping...");
        }
        if (entry.HasMore())
        {
            stUnits.m_nTypeOfUnits =
                DecodeNumber(entry.DecodeTagLen("RecordedUnits"), "RecordedUnits: nRecordedTypeOfUnits");
        }
        if (!Add(stUnits))
        {
            return rElement.Fail("ROSE: Invalid Recorded units list Tag skipping...");
        }
    }
}

// A choice without a frame of its own: a plain INTEGER, or [0] round a party number. The number
// needs that extra tag because its own context tag already states which kind of number it is.
void SIsdnRoseChargingAssociation::Encode(CAsn1Encoder& rOut) const
{
    if (m_eKind == eCHARGE_IDENTIFIER)
    {
        rOut.Int2Asn1(stASN1_INTEGER, "ChargingAssociation: chargeIdentifier", m_nChargeIdentifier);
    }
    else if (m_eKind == eCHARGED_NUMBER)
    {
        rOut.ConstructBegin(ContextTag(0), "ChargingAssociation: chargeNumber");
        m_stChargedNumber.Encode(rOut);
        rOut.ConstructEnd();
    }
}

// Takes one element and sets the kind together with the value that belongs to it, so that a later
// Encode picks the same branch.
void SIsdnRoseChargingAssociation::Decode(CAsn1Decoder& rIn)
{
    CAsn1Decoder association = rIn.DecodeTagLen("ChargingAssociation:");
    if (association.HasNumber(stASN1_INTEGER))
    {
        m_eKind = eCHARGE_IDENTIFIER;
        m_nChargeIdentifier = DecodeNumber(association, "ChargingAssociation: recordedNumberOfUnits");
    }
    else if (association.IsConstructed(ContextTag(0)))
    {
        m_eKind = eCHARGED_NUMBER;
        m_stChargedNumber.Decode(association, "ChargingAssociation:");
    }
    else
    {
        rIn.Fail("ROSE: Invalid ChargingAssociation Tag skipping...");
    }
}

template <class INFO, EIsdnRoseOperation eVALUE>
const char* CIsdnEtsiAoc<INFO, eVALUE>::GetOperationName() const
{
    return GetLabels(eVALUE).m_pszOperation;
}

// A NULL means that no charge is available, and m_stInfo is then left untouched. Anything else
// goes to the DecodeInfo overload for INFO, which checks the tag further.
template <class INFO, EIsdnRoseOperation eVALUE>
void CIsdnEtsiAoc<INFO, eVALUE>::DecodeInvokeArg(CAsn1Decoder& rIn)
{
    const SLabels& rstLabels = GetLabels(eVALUE);
    CAsn1Decoder choice = rIn.DecodeTagLen(rstLabels.m_pszInfo);
    m_bChargeNotAvailable = choice.HasNumber(stASN1_NULL);
    if (m_bChargeNotAvailable)
    {
        return choice.Asn12Null(rstLabels.m_pszNotAvailable);
    }
    DecodeInfo(choice, rstLabels, m_stInfo);
}

// The flag takes precedence: while it is set, whatever m_stInfo holds is not sent.
template <class INFO, EIsdnRoseOperation eVALUE>
void CIsdnEtsiAoc<INFO, eVALUE>::EncodeInvokeArg(CAsn1Encoder& rOut) const
{
    if (m_bChargeNotAvailable)
    {
        return rOut.Null2Asn1(stASN1_NULL, GetLabels(eVALUE).m_pszNotAvailable);
    }
    EncodeInfo(rOut, GetLabels(eVALUE), m_stInfo);
}

// The member functions are defined here and not in the header, so each operation has to be
// instantiated here too. A further alias in the header would not link without its line here, and
// would also need a row in the label table.
template class CIsdnEtsiAoc<SIsdnRoseAocDCurrencyInfo, eROSE_AOC_D_CURRENCY>;
template class CIsdnEtsiAoc<SIsdnRoseAocDChargingUnitInfo, eROSE_AOC_D_CHARGING_UNIT>;
template class CIsdnEtsiAoc<SIsdnRoseAocECurrencyInfo, eROSE_AOC_E_CURRENCY>;
template class CIsdnEtsiAoc<SIsdnRoseAocEChargingUnitInfo, eROSE_AOC_E_CHARGING_UNIT>;

// With another tag the request fails and m_eChargingCase keeps its value.
void CIsdnEtsiAocChargingRequest::DecodeInvokeArg(CAsn1Decoder& rIn)
{
    const CAsn1Decoder chargingCase = rIn.DecodeTagLen("ChargingRequest: ChargingCase");
    if (!chargingCase.HasNumber(stASN1_ENUMERATED))
    {
        return rIn.Fail(szINVALID_REQUEST);
    }
    // Braces may turn the int into the enumeration because that has int as its fixed underlying
    // type: 1 becomes eDURING_CALL.
    m_eChargingCase = EChargingCase{chargingCase.Asn12Enum(nullptr, astCHARGING_CASES)};
}

void CIsdnEtsiAocChargingRequest::EncodeInvokeArg(CAsn1Encoder& rOut) const
{
    rOut.Int2Asn1(stASN1_ENUMERATED, "ChargingRequest: ChargingCase", m_eChargingCase);
}

// The NULL carries no value; its presence is the answer. The flag is set before the test, so it is
// false after a failure even if an earlier result had set it.
void CIsdnEtsiAocChargingRequest::DecodeResultArg(CAsn1Decoder& rIn)
{
    const CAsn1Decoder result = rIn.DecodeTagLen("ChargingRequest: chargingInfoFollows");
    m_bChargingInfoFollows = result.HasNumber(stASN1_NULL);
    if (!m_bChargingInfoFollows)
    {
        return rIn.Fail(szINVALID_REQUEST);
    }
    result.Asn12Null();
}

void CIsdnEtsiAocChargingRequest::EncodeResultArg(CAsn1Encoder& rOut) const
{
    rOut.Null2Asn1(stASN1_NULL, "ChargingRequest: chargeInfoFollows");
}

} // namespace JxTech
