/*
 * Holds the data of the charge advice operations and of the request that asks for them. The types
 * nest: an operation holds an information structure, that holds a charge, and the charge is either
 * a currency amount or a list of units. Both kinds of charge offer the same two methods, so one
 * template for each phase of the call serves currency and units alike. The aliases tie each
 * information structure to its operation code.
 */
#pragma once

#include "IsdnRose/CIsdnRose.h"
#include "IsdnRose/RoseAddress.h"

namespace JxTech
{

// Advice of charge (ETSI EN 300 182-1): during the call (D) and at its end (E), each in currency or in units.

struct SIsdnRoseAmount
{
    // Counted in steps of the multiplier: 5 with multiplier 4 (ten) means 50.
    int m_nCurrencyAmount = 0;
    int m_nMultiplier = 0; // 0 is a thousandth, 3 is one, 6 is a thousand.
};

struct SIsdnRoseRecordedCurrency
{
    // The tag is the caller's, because it depends on where the structure stands in the message.
    void Encode(CAsn1Encoder& rOut, SDataElementTag stTag) const;
    // Expects an element that has been taken and whose tag has been checked, unlike a Decode that
    // takes its own element from the input.
    void DecodeElement(CAsn1Decoder& rElement);

    CIsdnRoseText<10> m_currency; // None is sent as "EUR".
    SIsdnRoseAmount m_stAmount;
};

struct SIsdnRoseRecordedUnits
{
    // Counts only while m_bNotAvailable is false; otherwise NULL is sent in its place.
    int m_nNumberOfUnits = 0;
    bool m_bNotAvailable = false;
    std::optional<int> m_nTypeOfUnits{};
};

// The vector is private so that entries come in through Add alone, which keeps the limit for
// sending and receiving.
class CIsdnRoseRecordedUnitsList
{
public:
    static constexpr size_t uMAX_SIZE = 32;

    bool Add(const SIsdnRoseRecordedUnits& rstUnits); // False when the list is full.
    const std::vector<SIsdnRoseRecordedUnits>& Get() const { return m_vecUnits; }

    void Encode(CAsn1Encoder& rOut, SDataElementTag stTag) const;
    void DecodeElement(CAsn1Decoder& rElement);

private:
    std::vector<SIsdnRoseRecordedUnits> m_vecUnits;
};

// m_eKind says which of the two values below counts. The other one is not sent.
struct SIsdnRoseChargingAssociation
{
    enum EKind : int
    {
        eCHARGE_IDENTIFIER,
        eCHARGED_NUMBER
    };

    void Encode(CAsn1Encoder& rOut) const;
    void Decode(CAsn1Decoder& rIn);

    EKind m_eKind = eCHARGE_IDENTIFIER;
    int m_nChargeIdentifier = 0;
    SIsdnRosePartyNumber m_stChargedNumber;
};

// CHARGE has to offer Encode with a tag and DecodeElement, as the currency and the units list do.
template <class CHARGE>
struct SIsdnRoseAocDInfo
{
    bool m_bFreeOfCharge = false;
    CHARGE m_charge;
    int m_nTypeOfChargingInfo = 0; // 0 is a subtotal, 1 the total.
    std::optional<int> m_nBillingId;
};

template <class CHARGE>
struct SIsdnRoseAocEInfo
{
    // Rules out the charge and the billing id, but not the association.
    bool m_bFreeOfCharge = false;
    CHARGE m_charge;
    std::optional<int> m_nBillingId;
    std::optional<SIsdnRoseChargingAssociation> m_stAssociation; // Sent with units only.
};

using SIsdnRoseAocDCurrencyInfo = SIsdnRoseAocDInfo<SIsdnRoseRecordedCurrency>;
using SIsdnRoseAocDChargingUnitInfo = SIsdnRoseAocDInfo<CIsdnRoseRecordedUnitsList>;
using SIsdnRoseAocECurrencyInfo = SIsdnRoseAocEInfo<SIsdnRoseRecordedCurrency>;
using SIsdnRoseAocEChargingUnitInfo = SIsdnRoseAocEInfo<CIsdnRoseRecordedUnitsList>;

// INFO chooses the encoding and eVALUE the labels and the operation code. The two have to match,
// as they do in the aliases below.
template <class INFO, EIsdnRoseOperation eVALUE>
class CIsdnEtsiAoc final : public CIsdnRoseOf<CIsdnEtsiAoc<INFO, eVALUE>, eVALUE>
{
public:
    const char* GetOperationName() const override;
    void DecodeInvokeArg(CAsn1Decoder& rIn) override;
    void EncodeInvokeArg(CAsn1Encoder& rOut) const override;

    bool m_bChargeNotAvailable = false;
    // Not sent while m_bChargeNotAvailable is set, and not changed by decoding an argument that
    // says so.
    INFO m_stInfo;
};

using CIsdnEtsiAocDCurrency = CIsdnEtsiAoc<SIsdnRoseAocDCurrencyInfo, eROSE_AOC_D_CURRENCY>;
using CIsdnEtsiAocDChargingUnit = CIsdnEtsiAoc<SIsdnRoseAocDChargingUnitInfo, eROSE_AOC_D_CHARGING_UNIT>;
using CIsdnEtsiAocECurrency = CIsdnEtsiAoc<SIsdnRoseAocECurrencyInfo, eROSE_AOC_E_CURRENCY>;
using CIsdnEtsiAocEChargingUnit = CIsdnEtsiAoc<SIsdnRoseAocEChargingUnitInfo, eROSE_AOC_E_CHARGING_UNIT>;

class CIsdnEtsiAocChargingRequest final : public CIsdnRoseOf<CIsdnEtsiAocChargingRequest, eROSE_CHARGING_REQUEST>
{
public:
    // The values go out as they are, 0 to 2, so the order of the enumerators matters.
    enum EChargingCase : int
    {
        eAT_CALL_SETUP,
        eDURING_CALL,
        eAT_END_OF_CALL
    };

    const char* GetOperationName() const override { return "ETSI - ChargingRequest"; }
    void DecodeInvokeArg(CAsn1Decoder& rIn) override;
    void EncodeInvokeArg(CAsn1Encoder& rOut) const override;
    bool HasResultSequence() const override { return true; }
    void DecodeResultArg(CAsn1Decoder& rIn) override;
    void EncodeResultArg(CAsn1Encoder& rOut) const override;

    EChargingCase m_eChargingCase = eAT_END_OF_CALL;
    bool m_bChargingInfoFollows = false; // A received result has said so; one that is sent always does.
};

} // namespace JxTech
