/*
 * Translates between call properties and the ROSE operations carried in ISDN facility elements.
 * The Add functions build an operation from properties and append it, or leave the message alone
 * if a required property is missing. The CheckFac functions go the other way and answer whether
 * the invoke held their operation. Both directions share the helpers for numbers and subaddresses,
 * which find related properties by fixed offsets. The last function works on properties alone and
 * turns a rerouteing request into a diversion and a new destination.
 */
#include "IsdnInterface/IsdnFacilities.h"

#include "CallManager/CallPropertyTypes.h"
#include "IsdnRose/CallingName.h"
#include "IsdnRose/EtsiAoc.h"
#include "IsdnRose/EtsiDiversion.h"

namespace JxTech
{

namespace IsdnFacilities
{

namespace
{

using SNumber = SIsdnRosePartyNumber;
using SPresented = SIsdnRosePresentedNumberUnscreened;
using SSubAddress = SIsdnRosePartySubAddress;

// The properties of a number follow each other in this order, from its digits on; and so do those of a subaddress.
enum : unsigned
{
    // With the digits at property N, the kind is at N + 1, the private type at N + 2, the public
    // type at N + 3 and the presentation at N + 4. Renumbering the uCP constants of a number would
    // break both reading and storing.
    uKIND = 1,
    uPRIVATE_TON,
    uPUBLIC_TON,
    uPRESENTATION
};
enum : unsigned
{
    // Counted from the kind of the subaddress: NSAP octets at + 1, user octets at + 2, the odd
    // count at + 3.
    uNSAP = 1,
    uUSER_SPECIFIED,
    uODD_COUNT
};

enum : int
{
    // These values are stored in uCP_AOC, so their order matters.
    nCHARGED,
    nFREE_OF_CHARGE,
    nCHARGE_NOT_AVAILABLE
};
enum : int
{
    // Stored in uCP_AOC_INFO, and meaningful only with nCHARGED.
    nUNITS,
    nCURRENCY
};

// Keeps a missing property apart from one that holds 0, which GetInt with a default cannot do.
std::optional<int> Find(const CCallProperties& rFrom, unsigned uType)
{
    int nValue = 0;
    return rFrom.GetPropertyInt(uType, nValue) ? std::optional(nValue) : std::nullopt;
}

// One that does not fit counts as absent: a part of it would be somebody else's.
std::optional<CString> FindAddress(const CCallProperties& rFrom, unsigned uType)
{
    CString strText;
    // A text of exactly the maximum size still fits.
    const bool bUsable =
        rFrom.GetPropertyStr(uType, strText) && strText.GetSize() <= decltype(SNumber::m_digits)::uMAX_SIZE;
    return bUsable ? std::optional(strText) : std::nullopt;
}

// The exchange refuses the whole facility for a "+" or a letter.
std::optional<CString> FindDigits(const CCallProperties& rFrom, unsigned uType)
{
    const std::optional<CString> strText = FindAddress(rFrom, uType);
    // "0316" passes, while "+41316", "12a" and "12#" count as absent altogether instead of being
    // stripped.
    const bool bDigits = strText && strText->View().find_first_not_of("0123456789") == std::string_view::npos;
    return bDigits ? strText : std::nullopt;
}

// Yields a number in any case, even without usable digits, for operations in which the field is
// mandatory. FindNumber is the variant for optional fields.
SPresented ReadNumber(const CCallProperties& rFrom, unsigned uDigits)
{
    SPresented stPresented;
    stPresented.m_eKind = SPresented::EKind(rFrom.GetInt(uDigits + uPRESENTATION));
    SNumber& rstNumber = stPresented.m_stNumber;
    // Only public and private numbers have a type of their own; for another kind the defaults of
    // the structure stay.
    if (const int nKind = rFrom.GetInt(uDigits + uKIND); nKind == SNumber::ePUBLIC || nKind == SNumber::ePRIVATE)
    {
        rstNumber.m_eKind = SNumber::EKind(nKind);
        // For digits at N this reads N + 3 for a public number and N + 2 for a private one.
        rstNumber.m_nTypeOfNumber = rFrom.GetInt(uDigits + (nKind == SNumber::ePUBLIC ? uPUBLIC_TON : uPRIVATE_TON));
    }
    rstNumber.m_digits.Set(FindDigits(rFrom, uDigits).value_or(""));
    return stPresented;
}

std::optional<SPresented> FindNumber(const CCallProperties& rFrom, unsigned uDigits)
{
    return FindDigits(rFrom, uDigits) ? std::optional(ReadNumber(rFrom, uDigits)) : std::nullopt;
}

std::optional<SSubAddress> FindSubAddress(const CCallProperties& rFrom, unsigned uKind)
{
    // A missing kind compares unequal, so it falls to the NSAP side here and is sorted out by the
    // check below.
    const bool bUser = Find(rFrom, uKind) == SSubAddress::eUSER_SPECIFIED;
    const auto strOctets = FindAddress(rFrom, uKind + (bUser ? uUSER_SPECIFIED : uNSAP));
    // Octets without a kind are not enough, nor is a kind without octets that fit.
    if (!Find(rFrom, uKind) || !strOctets)
    {
        return std::nullopt;
    }
    SSubAddress stAddress;
    stAddress.m_eKind = bUser ? SSubAddress::eUSER_SPECIFIED : SSubAddress::eNSAP;
    stAddress.m_octets.Set(*strOctets);
    // The odd count exists only for user specified subaddresses, and stays unset if the property
    // is missing, which differs from false.
    if (const auto nOdd = Find(rFrom, uKind + uODD_COUNT); nOdd && bUser)
    {
        stAddress.m_bOddCount = *nOdd != 0;
    }
    return stAddress;
}

// The counterpart of ReadNumber, with the same offsets. The type is stored under the property that
// belongs to the kind, and not at all for other kinds.
void Store(CCallProperties& rTo, unsigned uDigits, const SNumber& rstNumber)
{
    rTo.SetPropertyStr(uDigits, CString(rstNumber.m_digits.Get()));
    rTo.SetPropertyInt(uDigits + uKIND, rstNumber.m_eKind);
    if (rstNumber.m_eKind == SNumber::ePUBLIC || rstNumber.m_eKind == SNumber::ePRIVATE)
    {
        rTo.SetPropertyInt(uDigits + (rstNumber.m_eKind == SNumber::ePUBLIC ? uPUBLIC_TON : uPRIVATE_TON),
                           rstNumber.m_nTypeOfNumber);
    }
}

// An absent number leaves the properties untouched, including any that were set before.
void Store(CCallProperties& rTo, unsigned uDigits, const std::optional<SPresented>& rstPresented)
{
    if (rstPresented)
    {
        rTo.SetPropertyInt(uDigits + uPRESENTATION, rstPresented->m_eKind);
        Store(rTo, uDigits, rstPresented->m_stNumber);
    }
}

void Store(CCallProperties& rTo, unsigned uKind, const std::optional<SSubAddress>& rstAddress)
{
    if (!rstAddress)
    {
        return;
    }
    const bool bUser = rstAddress->m_eKind == SSubAddress::eUSER_SPECIFIED;
    rTo.SetPropertyInt(uKind, rstAddress->m_eKind);
    rTo.SetPropertyStr(uKind + (bUser ? uUSER_SPECIFIED : uNSAP), CString(rstAddress->m_octets.Get()));
    // Stored only if the sender gave it, so that FindSubAddress can tell unknown from even.
    if (bUser && rstAddress->m_bOddCount)
    {
        rTo.SetPropertyInt(uKind + uODD_COUNT, *rstAddress->m_bOddCount);
    }
}

// Appends the facility at once and hands back the operation inside it to be filled in. A caller
// must therefore check its required properties first, or a half-filled facility would go out.
template <class OPERATION>
OPERATION& AddInvoke(CIsdnIes& rIes, EIsdnFacilityTag eTag)
{
    CIsdnIeFacility& rFacility = rIes.Add<CIsdnIeFacility>();
    rFacility.m_eTag = eTag;
    rFacility.m_invoke.m_nInvokeId = CIsdnIeFacility::GetNextInvokeId();
    return rFacility.m_invoke.SetOperation<OPERATION>();
}

// The answer tells whether the invoke holds this operation, not whether the callback stored
// anything.
template <class OPERATION, typename TRead>
bool Read(const CIsdnRoseInvoke& rInvoke, const TRead& read)
{
    const OPERATION* const pOperation = rInvoke.GetOperation<OPERATION>();
    if (pOperation != nullptr)
    {
        read(*pOperation);
    }
    return pOperation != nullptr;
}

// Answers whether there is an amount to store.
template <class OPERATION>
bool StoreCharge(CCallProperties& rTo, const OPERATION& rAoc, int nInfo)
{
    // "Not available" goes before "free of charge" if both are set.
    const int nCharge = rAoc.m_bChargeNotAvailable      ? nCHARGE_NOT_AVAILABLE
                        : rAoc.m_stInfo.m_bFreeOfCharge ? nFREE_OF_CHARGE
                                                        : nCHARGED;
    rTo.SetPropertyInt(uCP_AOC_TYPE, 1);
    rTo.SetPropertyInt(uCP_AOC, nCharge);
    // The kind of charge is stored only if there is a charge; for a free call the result is false
    // and uCP_AOC_INFO is not touched.
    return nCharge == nCHARGED && rTo.SetPropertyInt(uCP_AOC_INFO, nInfo);
}

} // namespace

void AddCallingName(CIsdnIes& rIes, std::string_view name)
{
    auto& rName = AddInvoke<CIsdnQsigName>(rIes, eFACILITY_CALLING_NAME_REQ);
    // The same kind that CheckFacCallingName accepts.
    rName.m_eKind = CIsdnQsigName::eALLOWED_SIMPLE;
    rName.m_name.Set(name);
}

// Sends charging units only if the properties say so explicitly. Every other known charge state
// travels in the currency operation, and without uCP_AOC nothing is added.
void AddAocE(CIsdnIes& rIes, const CCallProperties& rAoc)
{
    const auto nCharge = Find(rAoc, uCP_AOC);
    // Stays -1 unless something was charged, so leftover details of a free call are not looked at.
    const int nInfo = nCharge == nCHARGED ? rAoc.GetInt(uCP_AOC_INFO, -1) : -1;
    if (nInfo == nUNITS)
    {
        const auto nUnits = Find(rAoc, uCP_AOC_RECORDED_UNITS);
        // 5 recorded units become {5, false}; without the property the entry is {0, true}, marked
        // as not available.
        AddInvoke<CIsdnEtsiAocEChargingUnit>(rIes, eFACILITY_AOC_E_CHARGING_UNIT_REQ)
            .m_stInfo.m_charge.Add({nUnits.value_or(0), !nUnits});
    }
    else if (nCharge)
    {
        auto& rOperation = AddInvoke<CIsdnEtsiAocECurrency>(rIes, eFACILITY_AOC_E_CURRENCY_REQ);
        rOperation.m_stInfo.m_bFreeOfCharge = nCharge == nFREE_OF_CHARGE;
        // A charge that is neither free nor given in a currency has no amount to tell. So nCHARGED
        // without uCP_AOC_INFO is sent as not available, like nCHARGE_NOT_AVAILABLE itself.
        rOperation.m_bChargeNotAvailable = nCharge != nFREE_OF_CHARGE && nInfo != nCURRENCY;
        rOperation.m_stInfo.m_charge.m_currency.Set(rAoc.GetStr(uCP_AOC_CURRENCY));
        rOperation.m_stInfo.m_charge.m_stAmount = {rAoc.GetInt(uCP_AOC_AMOUNT), rAoc.GetInt(uCP_AOC_MULTIPLIER)};
    }
}

void AddCallRerouteing(CIsdnIes& rIes, const CCallProperties& rFrom)
{
    CString strElement;
    // All three are checked before the facility is created, because it could not be taken back
    // afterwards.
    if (!Find(rFrom, uCP_REROUTE_REASON) || !Find(rFrom, uCP_REROUTE_COUNTER) ||
        !rFrom.GetPropertyStr(uCP_REROUTE_IE, strElement))
    {
        return;
    }
    auto& rOperation = AddInvoke<CIsdnEtsiCallRerouteing>(rIes, eFACILITY_CALL_REROUTEING_REQ);
    rOperation.m_nReason = rFrom.GetInt(uCP_REROUTE_REASON);
    // The called address is mandatory, so unusable digits give a default number here, while its
    // subaddress may be absent.
    rOperation.m_stCalledAddress = {FindNumber(rFrom, uCP_REROUTE_CALLED_E164).value_or(SPresented()).m_stNumber,
                                    FindSubAddress(rFrom, uCP_REROUTE_CALLED_SUB_TYPE)};
    rOperation.m_nCounter = rFrom.GetInt(uCP_REROUTE_COUNTER);
    rOperation.m_q931InfoElement.Set(strElement);
    rOperation.m_stLastRerouteingNumber = ReadNumber(rFrom, uCP_REROUTE_LAST_E164);
    rOperation.m_eSubscriptionOption = EIsdnSubscriptionOption(rFrom.GetInt(uCP_REROUTE_SUBSCRIPTION_OPTION));
    rOperation.m_stCallingSubAddress = FindSubAddress(rFrom, uCP_REROUTE_CALLING_SUB_TYPE);
}

void AddDivertingLegInfo1(CIsdnIes& rIes, const CCallProperties& rFrom)
{
    // The reason decides where the number comes from: with uCP_DIV_TO_REASON it is the diverted-to
    // number, otherwise the last diversion's reason goes with the plain uCP_E164.
    const bool bDivertedTo = Find(rFrom, uCP_DIV_TO_REASON).has_value();
    const auto nReason = Find(rFrom, bDivertedTo ? uCP_DIV_TO_REASON : uCP_LAST_DIV_REASON);
    if (!nReason)
    {
        return;
    }
    auto& rOperation = AddInvoke<CIsdnEtsiDivertingLegInfo1>(rIes, eFACILITY_DIVERTING_LEG_INFO1_REQ);
    rOperation.m_nReason = *nReason;
    if (bDivertedTo)
    {
        rOperation.m_stDivertedToNumber = FindNumber(rFrom, uCP_DIV_TO_E164);
    }
    else if (const auto strDigits = FindDigits(rFrom, uCP_E164))
    {
        // Only the digits are known in this case; kind and presentation keep the defaults of the
        // structure.
        rOperation.m_stDivertedToNumber = SPresented();
        rOperation.m_stDivertedToNumber->m_stNumber.m_digits.Set(*strDigits);
    }
    // Must follow both branches, as it depends on the number actually found. A diverted-to number
    // of "+41316" is dropped by FindDigits, and the option then says "without number".
    rOperation.m_eSubscriptionOption = rOperation.m_stDivertedToNumber ? eSUBSCRIPTION_NOTIFICATION_WITH_NUMBER
                                                                       : eSUBSCRIPTION_NOTIFICATION_WITHOUT_NUMBER;
}

void AddDivertingLegInfo2(CIsdnIes& rIes, const CCallProperties& rFrom)
{
    // Counter and reason are mandatory; the two numbers below are optional and may each be
    // missing.
    if (Find(rFrom, uCP_DIV_COUNTER) && Find(rFrom, uCP_LAST_DIV_REASON))
    {
        auto& rOperation = AddInvoke<CIsdnEtsiDivertingLegInfo2>(rIes, eFACILITY_DIVERTING_LEG_INFO2_REQ);
        rOperation.m_nCounter = rFrom.GetInt(uCP_DIV_COUNTER);
        rOperation.m_nReason = rFrom.GetInt(uCP_LAST_DIV_REASON);
        rOperation.m_stDivertingNumber = FindNumber(rFrom, uCP_LAST_DIV_E164);
        rOperation.m_stOriginalCalledNumber = FindNumber(rFrom, uCP_ORIG_DIV_E164);
    }
}

void AddDivertingLegInfo3(CIsdnIes& rIes, const CCallProperties& rFrom)
{
    // It is the presence of the property that counts: a value of 0 still sends the facility, with
    // presentation not allowed.
    if (const auto nAllowed = Find(rFrom, uCP_DIV_TO_PRESENTATION_ALLOWED))
    {
        AddInvoke<CIsdnEtsiDivertingLegInfo3>(rIes, eFACILITY_DIVERTING_LEG_INFO3_REQ).m_bPresentationAllowed =
            *nAllowed != 0;
    }
}

bool CheckFacCallingName(const CIsdnRoseInvoke& rInvoke, CCallProperties& rTo)
{
    return Read<CIsdnQsigName>(rInvoke, [&](const auto& rName) {
        // A name of another kind is not stored, yet the answer is true, because the operation was
        // recognised.
        if (rName.m_eKind == CIsdnQsigName::eALLOWED_SIMPLE)
        {
            rTo.SetPropertyStr(uCP_NAME, CString(rName.m_name.Get()));
        }
    });
}

bool CheckFacCallRerouteing(const CIsdnRoseInvoke& rInvoke, CCallProperties& rTo)
{
    return Read<CIsdnEtsiCallRerouteing>(rInvoke, [&](const auto& rOperation) {
        rTo.SetPropertyInt(uCP_REROUTE_REASON, rOperation.m_nReason);
        Store(rTo, uCP_REROUTE_CALLED_E164, rOperation.m_stCalledAddress.m_stNumber);
        Store(rTo, uCP_REROUTE_CALLED_SUB_TYPE, rOperation.m_stCalledAddress.m_stSubAddress);
        rTo.SetPropertyInt(uCP_REROUTE_COUNTER, rOperation.m_nCounter);
        rTo.SetPropertyStr(uCP_REROUTE_IE, CString(rOperation.m_q931InfoElement.Get()));
        // Wrapped in an optional to select the overload that stores the presentation too.
        Store(rTo, uCP_REROUTE_LAST_E164, std::optional(rOperation.m_stLastRerouteingNumber));
        rTo.SetPropertyInt(uCP_REROUTE_SUBSCRIPTION_OPTION, rOperation.m_eSubscriptionOption);
        Store(rTo, uCP_REROUTE_CALLING_SUB_TYPE, rOperation.m_stCallingSubAddress);
    });
}

bool CheckFacAocECurrency(const CIsdnRoseInvoke& rInvoke, CCallProperties& rTo)
{
    return Read<CIsdnEtsiAocECurrency>(rInvoke, [&](const auto& rAoc) {
        // Currency and amount are stored only for a real charge, so a free call does not leave a
        // zero amount behind.
        if (StoreCharge(rTo, rAoc, nCURRENCY))
        {
            const SIsdnRoseRecordedCurrency& rstCharge = rAoc.m_stInfo.m_charge;
            rTo.SetPropertyStr(uCP_AOC_CURRENCY, CString(rstCharge.m_currency.Get()));
            rTo.SetPropertyInt(uCP_AOC_AMOUNT, rstCharge.m_stAmount.m_nCurrencyAmount);
            rTo.SetPropertyInt(uCP_AOC_MULTIPLIER, rstCharge.m_stAmount.m_nMultiplier);
        }
    });
}

bool CheckFacAocEChargingUnit(const CIsdnRoseInvoke& rInvoke, CCallProperties& rTo)
{
    return Read<CIsdnEtsiAocEChargingUnit>(rInvoke, [&](const auto& rAoc) {
        const auto& rvecUnits = rAoc.m_stInfo.m_charge.Get();
        // StoreCharge must stay first in the condition, since it also writes the charge state that
        // is needed without any units. Only the first entry counts; if it is unavailable, the
        // units property is left out, which AddAocE would send as {0, true}.
        if (StoreCharge(rTo, rAoc, nUNITS) && !rvecUnits.empty() && !rvecUnits.front().m_bNotAvailable)
        {
            rTo.SetPropertyInt(uCP_AOC_RECORDED_UNITS, rvecUnits.front().m_nNumberOfUnits);
        }
    });
}

bool CheckFacDivertLegInfo1(const CIsdnRoseInvoke& rInvoke, CCallProperties& rTo)
{
    return Read<CIsdnEtsiDivertingLegInfo1>(rInvoke, [&](const auto& rOperation) {
        rTo.SetPropertyInt(uCP_DIV_TO_REASON, rOperation.m_nReason);
        // Without a number only the reason is stored.
        Store(rTo, uCP_DIV_TO_E164, rOperation.m_stDivertedToNumber);
    });
}

bool CheckFacDivertLegInfo2(const CIsdnRoseInvoke& rInvoke, CCallProperties& rTo)
{
    return Read<CIsdnEtsiDivertingLegInfo2>(rInvoke, [&](const auto& rOperation) {
        rTo.SetPropertyInt(uCP_DIV_COUNTER, rOperation.m_nCounter);
        rTo.SetPropertyInt(uCP_LAST_DIV_REASON, rOperation.m_nReason);
        Store(rTo, uCP_LAST_DIV_E164, rOperation.m_stDivertingNumber);
        Store(rTo, uCP_ORIG_DIV_E164, rOperation.m_stOriginalCalledNumber);
    });
}

bool CheckFacDivertLegInfo3(const CIsdnRoseInvoke& rInvoke, CCallProperties& rTo)
{
    return Read<CIsdnEtsiDivertingLegInfo3>(rInvoke, [&](const auto& rOperation) {
        rTo.SetPropertyInt(uCP_DIV_TO_PRESENTATION_ALLOWED, rOperation.m_bPresentationAllowed);
    });
}

bool CheckFacInformationFollowing(const CIsdnRoseInvoke& rInvoke, CCallProperties& rTo)
{
    return Read<CIsdnNi2InfoFollowing>(rInvoke, [&](const auto& rOperation) {
        // An argument of 0 is what makes the state that awaits a facility send its proceeding
        // message early.
        rTo.SetPropertyInt(uCP_INFORMATION_FOLLOWING, rOperation.m_nArgument);
    });
}

// Makes the party that asked for the rerouteing the last diverting one, and the party it named the
// new destination.
void HandleRerouteingCallProperties(const CCallProperties& rRerouteing, CCallProperties& rDiversion,
                                    CCallProperties& rDestination)
{
    constexpr std::pair<unsigned, unsigned> aCOPIES[] = {{uCP_REROUTE_COUNTER, uCP_DIV_COUNTER},
                                                         {uCP_REROUTE_REASON, uCP_LAST_DIV_REASON},
                                                         {uCP_REROUTE_LAST_PRESENTATION, uCP_LAST_DIV_PRESENTATION},
                                                         {uCP_REROUTE_LAST_PNT, uCP_LAST_DIV_PNT},
                                                         {uCP_REROUTE_LAST_PUBLIC_TON, uCP_LAST_DIV_PUBLIC_TON},
                                                         {uCP_REROUTE_LAST_PRIVATE_TON, uCP_LAST_DIV_PRIVATE_TON}};
    for (const auto& [uFrom, uTo] : aCOPIES)
    {
        // Missing values are skipped, so what rDiversion already holds for them survives.
        if (const auto nValue = Find(rRerouteing, uFrom))
        {
            rDiversion.SetPropertyInt(uTo, *nValue);
        }
    }

    CString strLast;
    if (rRerouteing.GetPropertyStr(uCP_REROUTE_LAST_E164, strLast))
    {
        rDiversion.SetPropertyStr(uCP_LAST_DIV_E164, strLast);
    }
    // Reads the old destination, so it must come before the target is written below. If "100" was
    // called and "200" asks for the rerouteing, "100" becomes the original number; if "100" itself
    // asks, it is only the last diverting one.
    if (const CString strCalled = rDestination.GetStr(uCP_E164); strCalled != strLast)
    {
        rDiversion.SetPropertyStr(uCP_ORIG_DIV_E164, strCalled);
        rDiversion.SetPropertyInt(uCP_ORIG_DIV_PRESENTATION, CCallProperties::ePI_ALLOWED);
    }
    // Without a target the destination stays as it was, although the diversion has been filled in.
    if (CString strTarget; rRerouteing.GetPropertyStr(uCP_REROUTE_CALLED_E164, strTarget))
    {
        rDestination.SetPropertyStr(uCP_E164, strTarget);
    }
}

} // namespace IsdnFacilities

} // namespace JxTech
