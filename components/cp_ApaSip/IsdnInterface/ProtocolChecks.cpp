/*
 * Checks the elements of received ISDN messages and turns them into values that the rest of the
 * call can use. For the bearer capability the message is first reduced to what the line can carry
 * and then matched against the call's own list, with a cause if nothing fits. The other checks
 * replace values out of range, fall back to a default or set flags in the call context, and mostly
 * leave things as they are when their element is absent.
 */
#include "IsdnInterface/CIsdnProtocolCtrl.h"

#include "IsdnIe/IndicatorIes.h"
#include "IsdnIe/TextIes.h"
#include "IsdnInterface/CIsdnInterfaceState.h"

namespace JxTech
{

namespace
{

using CCap = CIsdnIeBearerCapability;

// Those that the line can carry, the last one first.
std::vector<const CCap*> GetCandidates(const CIsdnCallContext& rCall, const CIsdnIes& rIes)
{
    std::vector<const CCap*> vecpCaps = rIes.GetIes<CCap>();
    const int nCount = vecpCaps.size();
    const bool bRepeated = rIes.GetIes<CIsdnIeRepeatIndicator>().size() == 1;
    if (rCall.m_rConfig.IsQsig())
    {
        if (nCount > 1)
        {
            IsdnCallTrace(rCall, eTRACE_WARNING,
                          "Received ISDN message with multiple %d Bearer Capability IEs not supported in QSIG.",
                          nCount);
            // Cut before the filter below. If the first element is unusable, the list ends up
            // empty, even when the second would have done.
            vecpCaps.resize(1);
        }
    }
    else if (nCount == 1 && bRepeated)
    {
        IsdnCallTrace(rCall, eTRACE_WARNING,
                      "Received ISDN message with %d Bearer Capability but with a Repeat Indicator!", nCount);
    }
    else if (nCount > 1)
    {
        IsdnCallTrace(rCall, bRepeated ? eTRACE_DEBUG : eTRACE_WARNING,
                      "Received ISDN message with %d Bearer Capability IEs%s.", nCount,
                      bRepeated ? "" : " but no or malformed Repeat Indicator");
    }

    // Keeps circuit mode at 64 kbit/s. Unrestricted digital passes for every call; speech and 3.1
    // kHz audio pass only if the call is not itself unrestricted digital.
    std::erase_if(vecpCaps, [&](const CCap* pCap) {
        const bool bVoice =
            pCap->m_eTransferCapability == eTRANSFER_SPEECH || pCap->m_eTransferCapability == eTRANSFER_AUDIO_3_1_KHZ;
        return pCap->m_eTransferMode != eTRANSFER_MODE_CIRCUIT || pCap->m_eTransferRate != eTRANSFER_RATE_64 ||
               !(pCap->m_eTransferCapability == eTRANSFER_UNRESTRICTED_DIGITAL ||
                 (bVoice && !rCall.IsUnrestrictedDigital()));
    });
    // CheckIeBearerCap takes the first match, so of several that fit equally the last in the
    // message wins. The index it returns counts in this reversed and filtered list, not in the
    // message.
    std::ranges::reverse(vecpCaps);
    return vecpCaps;
}

// Puts the peer's transfer capability and layer 1 at the same index over those given. An index
// beyond the peer's list leaves cap unchanged.
CCap AsOffered(const CIsdnCallContext& rCall, size_t uOwn, CCap cap)
{
    if (uOwn < rCall.m_vecPeerBearerCaps.size())
    {
        cap.m_eTransferCapability = rCall.m_vecPeerBearerCaps[uOwn].m_eTransferCapability;
        cap.m_eLayer1 = rCall.m_vecPeerBearerCaps[uOwn].m_eLayer1;
    }
    return cap;
}

// Notifies, traces and returns the cause. A missing element is judged first, whatever the side;
// one that is present but unusable gets a different cause on a user side than elsewhere.
unsigned RefuseCapability(const CIsdnCallContext& rCall, bool bMissing)
{
    if (bMissing)
    {
        rCall.Notify(eISDN_NOTE_MISSING_CAPABILITY);
        IsdnLineTrace(rCall, eTRACE_ERROR, "ISDN Message received without expected Bearer Capability IE.");
        return eISDN_CAUSE_MANDATORY_IE_MISSING;
    }
    if (!rCall.m_rConfig.ActsAsUser())
    {
        rCall.Notify(eISDN_NOTE_UNIMPLEMENTED_CAPABILITY);
        IsdnLineTrace(rCall, eTRACE_WARNING, "SETUP message received with unimplemented Bearer Capability.");
        return eISDN_CAUSE_BEARER_NOT_IMPLEMENTED;
    }
    rCall.Notify(eISDN_NOTE_INCOMPATIBLE_CAPABILITY);
    IsdnLineTrace(rCall, eTRACE_WARNING, "SETUP message received with incompatible Bearer Capability at destination.");
    return eISDN_CAUSE_INCOMPATIBLE_DESTINATION;
}

} // namespace

// Returns the index of the chosen candidate, or -1 with ruCause set; ruCause is not touched
// otherwise. The outer loop runs over our own list, so our order beats the peer's: with A-law
// first in ours and a message of A-law and u-law, the candidates are u-law, A-law, the first pass
// finds A-law, and the result is 1.
int CIsdnProtocolCtrl::CheckIeBearerCap(const CContext& rCall, const CIsdnIes& rIes, CCap& rAccepted, unsigned& ruCause)
{
    const std::vector<const CCap*> vecpCandidates = GetCandidates(rCall, rIes);
    for (size_t uOwn = 0; uOwn < rCall.m_vecBearerCaps.size(); ++uOwn)
    {
        const EIsdnIeLayer1Protocol eLaw = AsOffered(rCall, uOwn, rCall.m_vecBearerCaps[uOwn]).m_eLayer1;
        // A candidate without a layer 1 fits any law, and for unrestricted digital the law does
        // not matter.
        const auto it = std::ranges::find_if(vecpCandidates, [=](const CCap* pCap) {
            return pCap->m_eLayer1 == eLaw || pCap->m_eLayer1 == eLAYER1_UNUSED ||
                   pCap->m_eTransferCapability == eTRANSFER_UNRESTRICTED_DIGITAL;
        });
        if (it != vecpCandidates.end())
        {
            rAccepted = AsOffered(rCall, uOwn, **it);
            return it - vecpCandidates.begin();
        }
    }

    const bool bMissing = rIes.GetIe<CCap>() == nullptr;
    // A response to our own set-up may leave the element out, which accepts the first capability
    // that we have offered. The list must not be empty here. An element that is present but was
    // filtered out is refused instead.
    if (bMissing && !rCall.m_bInbound)
    {
        rAccepted = AsOffered(rCall, 0, rCall.m_vecBearerCaps.front());
        return 0;
    }
    ruCause = RefuseCapability(rCall, bMissing);
    return -1;
}

void CIsdnProtocolCtrl::CheckIeCallingPartyNumber(const CContext& rCall, const CIsdnIes& rIes,
                                                  CCallProperties& rCalling)
{
    const auto* const pNumber = rIes.GetIe<CIsdnIeCallingPartyNumber>();
    if (pNumber == nullptr)
    {
        return;
    }

    const CIsdnInterfaceConfig& rConfig = rCall.m_rConfig;
    EIsdnIePresentation ePresentation = pNumber->m_ePresentation;
    // In QSIG a restricted number is dropped here, not just marked, unless the configuration
    // overrides that. The checks below then treat it like a number without digits.
    const bool bWithheld =
        rConfig.IsQsig() && ePresentation == ePRESENTATION_RESTRICTED && !rConfig.m_stCalling.m_bOverride;
    const CString strDigits = bWithheld ? CString() : pNumber->GetDigits();
    if (rConfig.ActsAsNetwork() && rConfig.m_stCalling.m_bRestrict)
    {
        ePresentation = ePRESENTATION_RESTRICTED;
    }
    else if (ePresentation > ePRESENTATION_NOT_AVAILABLE)
    {
        ePresentation = strDigits.IsEmpty() ? ePRESENTATION_NOT_AVAILABLE : ePRESENTATION_ALLOWED;
    }

    EIsdnIeScreening eScreening = pNumber->m_eScreening;
    if (!rConfig.ActsAsUser())
    {
        eScreening = strDigits.IsEmpty() ? eSCREENING_NETWORK_PROVIDED : eSCREENING_PASSED;
        if (strDigits.IsEmpty())
        {
            rCall.Notify(eISDN_NOTE_INVALID_CALLING_DIGITS, strDigits.CStr());
            IsdnCallTrace(rCall, eTRACE_INFO, "Invalid IA5 digits (%s) received in Calling Party Number.",
                          strDigits.CStr());
        }
    }
    // Looks at the received value, not at the one worked out above: a value out of range counts as
    // not screened, except on the network side, which keeps its own verdict.
    if (pNumber->m_eScreening > eSCREENING_NETWORK_PROVIDED && !rConfig.ActsAsNetwork())
    {
        eScreening = eSCREENING_NOT_SCREENED;
    }

    const EIsdnIeTypeOfNumber eTon = pNumber->m_eTypeOfNumber;
    rCalling.SetPropertyStr(uCP_E164, strDigits);
    rCalling.SetPropertyInt(uCP_NPI,
                            pNumber->m_eNumberingPlan == eNPI_ISDN_TELEPHONY ? eNPI_ISDN_TELEPHONY : eNPI_UNKNOWN);
    rCalling.SetPropertyInt(uCP_TON, eTon <= eTON_SUBSCRIBER || eTon == eTON_ABBREVIATED ? eTon : eTON_UNKNOWN);
    rCalling.SetPropertyInt(uCP_PI, ePresentation);
    rCalling.SetPropertyInt(uCP_SI, eScreening);
    IsdnCallTrace(rCall, eTRACE_DEBUG, "Calling party number: %s.", strDigits.CStr());
}

// uOtherwise is returned only if there is no cause element at all. An element with value 0 gives
// 31 instead, so the two cases stay distinct.
unsigned CIsdnProtocolCtrl::CheckIeCause(const CContext& rCall, const CIsdnIes& rIes, unsigned uOtherwise)
{
    const auto vecpCauses = rIes.GetIes<CIsdnIeCause>();
    if (vecpCauses.size() > 1)
    {
        IsdnCallTrace(rCall, eTRACE_DEBUG, "Received ISDN message %swith %zu Cause IE, only using first.",
                      rCall.m_rConfig.IsQsig() ? "in QSIG" : "", vecpCauses.size());
    }
    if (vecpCauses.empty())
    {
        return uOtherwise;
    }

    // Q.850 has no cause 0, and to the call manager it would mean a redirection.
    const unsigned uCause = vecpCauses.front()->m_eValue;
    return uCause == uCAUSE_REDIRECT ? uCAUSE_NORMAL_UNSPECIFIED : uCause;
}

void CIsdnProtocolCtrl::CheckIeProgressInd(CContext& rCall, const CIsdnIes& rIes)
{
    for (const auto* const pProgress : rIes.GetIes<CIsdnIeProgressIndicator>())
    {
        // Sound that is merely likely, because the call is not end-to-end ISDN, counts only if the
        // configuration says so. The flags change in one direction here: no later element takes
        // the in-band information back.
        if (pProgress->m_eDescription == ePROGRESS_IN_BAND ||
            (pProgress->m_eDescription == ePROGRESS_NOT_END_TO_END && rCall.m_rConfig.m_bImplicitInbandInfo))
        {
            rCall.m_bIsdnInbandInfo = true;
            rCall.m_bInbandTones &= !rCall.m_rConfig.ActsAsUser(); // The network plays them.
        }
    }
}

void CIsdnProtocolCtrl::CheckIeSignal(CContext& rCall, const CIsdnIes& rIes)
{
    if (const auto* const pSignal = rIes.GetIe<CIsdnIeSignal>();
        pSignal != nullptr && rCall.m_rConfig.ActsAsUser() && rCall.m_rConfig.m_bSignalIe)
    {
        rCall.m_eSignalReceived = pSignal->m_eValue;
    }
}

void CIsdnProtocolCtrl::HandleStatusIndication(CContext& rCall, const CIsdnIes& rIes, bool bIncompatibleState)
{
    if (!rCall.HasReservedBearer())
    {
        return IsdnCallTrace(rCall, eTRACE_WARNING, "Received STATUS message for an invalid context, ignoring.");
    }
    const auto isAccepted = [&](const CIsdnIeCause* pCause) { return rCall.IsStatusValidCause(pCause->m_eValue); };
    if (!bIncompatibleState && std::ranges::none_of(rIes.GetIes<CIsdnIeCause>(), isAccepted))
    {
        rCall.GetCurrentState().CancelCall(CheckIeCause(rCall, rIes, uCAUSE_NONE));
    }
}

} // namespace JxTech
