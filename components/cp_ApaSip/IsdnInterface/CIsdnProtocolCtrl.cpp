/*
 * Puts together the information elements of each request to the ISDN stack, and sends them with
 * the handle of the call. A send method makes a CRequest, whose Add methods weigh the line's
 * configuration (its switch type and whether it acts as user or network) against the state of the
 * call, and then takes the elements out and passes them to Send. Flags in the call context
 * remember from one message to the next what the peer has been told, such as the channel or
 * in-band tones. Building a request therefore changes the call, and is to be done once for each
 * message that is sent.
 */
#include "IsdnInterface/CIsdnProtocolCtrl.h"

#include "IsdnIe/CIsdnIeChannelIdentification.h"
#include "IsdnIe/IndicatorIes.h"
#include "IsdnIe/TextIes.h"
#include "IsdnInterface/IsdnFacilities.h"

namespace JxTech
{

namespace
{

using CConfig = CIsdnInterfaceConfig;

constexpr EIsdnIePiProgressDescription ePROGRESS_SERVICE_CHANGE{5};

// The elements of one request, as they are put together.
class CRequest
{
public:
    // Keeps references only, and serves for a single message.
    explicit CRequest(CIsdnCallContext& rCall) : m_rCall(rCall), m_rConfig(rCall.m_rConfig) {}

    // Moves the elements out, so it has to be the last use of the request.
    CIsdnIes Take() { return std::move(m_ies); }

    // The call must have a bearer here; AddChannelOnce tests for one, the other callers have to
    // see to it.
    void AddChannel(bool bExclusive)
    {
        auto& rId = m_ies.Add<CIsdnIeChannelIdentification>();
        rId.m_bExclusive = bExclusive;
        rId.m_eInterfaceType = m_rConfig.IsBasicRate() ? eCHANNEL_ID_BASIC : eCHANNEL_ID_PRIMARY;
        rId.AddChannelSet(m_rCall.GetIsdnBearer()->m_uStackBearerId);
    }

    void AddChannelOnce()
    {
        // The first answer to the peer names the channel: if PROCEEDING did, ALERTING and CONNECT
        // leave it out. Without a bearer the flag stays untouched, because the exchange is not
        // evaluated, and a later message can still name the channel.
        if (m_rCall.GetIsdnBearer() != nullptr && !std::exchange(m_rCall.m_bChannelIdSent, true))
        {
            AddChannel(true);
        }
    }

    void AddProgress(EIsdnIePiProgressDescription eDescription)
    {
        // A line set to in-band progress only drops the other descriptions here, so callers need
        // not ask.
        if (eDescription == ePROGRESS_IN_BAND || !m_rConfig.m_bInbandProgressOnly)
        {
            m_ies.Add(CIsdnIeProgressIndicator(m_rConfig.m_eLocation, eDescription));
        }
    }

    // In-band information is announced once.
    void AddResponseProgress(bool bInband, bool bAgain = false)
    {
        // The first message with in-band tones says ePROGRESS_IN_BAND and sets the flag; the next
        // one, with the same tones, says ePROGRESS_DESTINATION_NOT_ISDN. bAgain announces them
        // regardless of the flag, and even when bInband is false.
        const bool bAnnounce = bAgain || (bInband && !m_rCall.m_bInbandPiSent);
        m_rCall.m_bInbandPiSent |= bAnnounce;
        AddProgress(bAnnounce ? ePROGRESS_IN_BAND : ePROGRESS_DESTINATION_NOT_ISDN);
    }

    void AddChosenCapability(bool bWithProgress)
    {
        // The capability goes out with the first answer after it has become due, whichever message
        // that is. On a QSIG line the flag is not touched.
        if (!m_rConfig.IsQsig() && std::exchange(m_rCall.m_bBearerCapDue, false))
        {
            m_ies.Add(m_rCall.m_bearerCap);
            if (bWithProgress && m_rConfig.IsNetworkSide())
            {
                AddProgress(ePROGRESS_SERVICE_CHANGE);
            }
        }
    }

    void AddSignal(EIsdnIeSignalValue eSignal = eISDN_SIGNAL_TONES_OFF)
    {
        // The signal element is for the network role only; on other lines this adds nothing, which
        // can leave a request empty.
        if (m_rConfig.ActsAsNetwork() && m_rConfig.m_bSignalIe)
        {
            m_ies.Add(CIsdnIeSignal(eSignal));
        }
    }

    void AddDivertingLegs(const CCallProperties& rProperties, bool bWanted)
    {
        // The first leg information is for DSS1 only, the third goes to the other switch types as
        // well.
        if (bWanted && m_rConfig.IsDss1())
        {
            IsdnFacilities::AddDivertingLegInfo1(m_ies, rProperties);
        }
        if (bWanted)
        {
            IsdnFacilities::AddDivertingLegInfo3(m_ies, rProperties);
        }
    }

    void AddOfferedCapability(const CCallProperties& rCalling, std::optional<EIsdnIeLayer1Protocol> eHairpinLaw);
    void AddCalledNumber(const CCallProperties& rCalled);
    void AddCaller(const CCallProperties& rCalling);
    void AddConnectedNumber(const CCallProperties& rAnswer);
    void AddClearing(unsigned uCause, bool bInband);

    CIsdnIes m_ies;

private:
    template <typename TValue>
    TValue Read(const CCallProperties& rFrom, unsigned uType, TValue eDefault, const char* pszName,
                const char* pszFor = "", const char* pszDefault = "") const
    {
        // Starts out as the default, which stands when the call manager has given no such
        // property.
        int nValue = eDefault;
        if (!rFrom.GetPropertyInt(uType, nValue))
        {
            IsdnCallTrace(m_rCall, eTRACE_DEBUG, "No %s received from CM%s, using default%s.", pszName, pszFor,
                          pszDefault);
        }
        return static_cast<TValue>(nValue);
    }

    void AddCallingName(std::string_view name);
    // The number holds the defaults, but for the screening.
    void FillPresented(CIsdnIePresentedNumber& rNumber, const CCallProperties& rFrom, const CConfig::SIdentity& rstRule,
                       std::optional<EIsdnIeScreening> eScreening, const char* pszKind) const;
    // Serves only for a trace; the number is sent all the same.
    bool MayBeDropped(const CIsdnIeNumber& rNumber) const
    {
        return m_rConfig.ActsAsUser() && rNumber.m_eTypeOfNumber != eTON_INTERNATIONAL &&
               rNumber.m_eTypeOfNumber != eTON_NATIONAL;
    }

    CIsdnCallContext& m_rCall;
    const CConfig& m_rConfig;
};

// A cause from the IP side may be none of Q.850.
CIsdnIeCause TranslateCause(const CConfig& rConfig, unsigned uCause)
{
    // Values from 1 to just below uCAUSE_NONE pass unchanged. 0, uCAUSE_NONE and anything above
    // become eISDN_CAUSE_NORMAL_UNSPECIFIED.
    return {rConfig.m_eLocation,
            uCause > 0 && uCause < uCAUSE_NONE ? EIsdnIeCauseValue(uCause) : eISDN_CAUSE_NORMAL_UNSPECIFIED};
}

void CRequest::AddOfferedCapability(const CCallProperties& rCalling, std::optional<EIsdnIeLayer1Protocol> eHairpinLaw)
{
    if (m_rCall.m_vecBearerCaps.size() > 1)
    {
        IsdnCallTrace(m_rCall, eTRACE_INFO, "Multiple Cause IE unsupported, sending only primary Bearer Capability.");
    }

    // rCap is the call's own m_bearerCap and not a copy, so the changes below stay with the call,
    // while the entry in m_vecBearerCaps keeps its values. The list must not be empty.
    CIsdnIeBearerCapability& rCap = m_rCall.m_bearerCap = m_rCall.m_vecBearerCaps.front();
    rCap.m_eTransferCapability = EIsdnIeTransferCapability(rCalling.GetInt(uCP_ITC, eTRANSFER_AUDIO_3_1_KHZ));
    // Unrestricted data has no voice coding, so this goes before the law wanted for hairpinning.
    if (m_rCall.IsUnrestrictedDigital())
    {
        IsdnCallTrace(m_rCall, eTRACE_DEBUG, "User Information Layer 1 Protocol set to UNUSED.");
        rCap.m_eLayer1 = eLAYER1_UNUSED;
    }
    else if (eHairpinLaw)
    {
        IsdnCallTrace(m_rCall, eTRACE_INFO,
                      "Overriding primary User Information Layer 1 Protocol %d with %d for haipinning.", rCap.m_eLayer1,
                      *eHairpinLaw);
        rCap.m_eLayer1 = *eHairpinLaw;
    }

    const bool bOtherCapability = rCap.m_eTransferCapability != eTRANSFER_AUDIO_3_1_KHZ;
    if (bOtherCapability)
    {
        IsdnCallTrace(m_rCall, eTRACE_INFO, "Overriding primary Information Transfer Capability %s%d with %d.",
                      m_rCall.IsUnrestrictedDigital() ? "" : " ", eTRANSFER_AUDIO_3_1_KHZ, rCap.m_eTransferCapability);
    }
    // Once the offer differs from the usual one, the peer's list shrinks to the one capability
    // that is offered. Plain 3.1 kHz audio without a hairpin law leaves the list as it is.
    if (bOtherCapability || eHairpinLaw)
    {
        m_rCall.m_vecPeerBearerCaps = {rCap};
    }
    m_ies.Add(rCap);
}

void CRequest::AddCalledNumber(const CCallProperties& rCalled)
{
    CString strDigits;
    // A missing number does not stop the call: the element is still added, with empty digits.
    if (!rCalled.GetPropertyStr(uCP_E164, strDigits))
    {
        m_rCall.Notify(eISDN_NOTE_NO_CALLED_NUMBER);
        IsdnCallTrace(m_rCall, eTRACE_WARNING, "No called number digits received from CM for called user! Using none.");
    }
    auto& rNumber = m_ies.Add<CIsdnIeCalledPartyNumber>();
    rNumber.SetDigits(strDigits);
    rNumber.m_eTypeOfNumber = Read(rCalled, uCP_TON, m_rConfig.m_eCalledTon, "TON", " for called user");
    rNumber.m_eNumberingPlan = Read(rCalled, uCP_NPI, m_rConfig.m_eCalledNpi, "NPI", " for called user");
}

void CRequest::FillPresented(CIsdnIePresentedNumber& rNumber, const CCallProperties& rFrom,
                             const CConfig::SIdentity& rstRule, std::optional<EIsdnIeScreening> eScreening,
                             const char* pszKind) const
{
    // The presentation already in rNumber is the default, so the caller has to fill that in
    // beforehand.
    rNumber.m_ePresentation = Read(rFrom, uCP_PI, rNumber.m_ePresentation, "PI", "", " (allowed)");
    // The rule to restrict holds only outside the network role. In the network role m_bOverride
    // counts instead, and decides whether a hidden number is passed on.
    if (rstRule.m_bRestrict && !m_rConfig.ActsAsNetwork())
    {
        rNumber.m_ePresentation = ePRESENTATION_RESTRICTED;
    }

    CString strDigits;
    // In the network role a restricted number goes out without its digits, still marked as
    // restricted. With m_bOverride the digits go along with that mark.
    const bool bWithheld =
        m_rConfig.ActsAsNetwork() && rNumber.m_ePresentation == ePRESENTATION_RESTRICTED && !rstRule.m_bOverride;
    // Digits withheld on purpose are not even read, and so are not reported as missing.
    if (!bWithheld && !rFrom.GetPropertyStr(uCP_E164, strDigits))
    {
        IsdnCallTrace(m_rCall, eTRACE_INFO, "Empty %s Number received from CM!", pszKind);
        // The exchange puts the line's own number there, and that one is to be hidden too.
        if (rNumber.m_ePresentation != ePRESENTATION_RESTRICTED)
        {
            rNumber.m_ePresentation = ePRESENTATION_NOT_AVAILABLE;
        }
    }
    rNumber.SetDigits(strDigits);
    rNumber.m_eTypeOfNumber = Read(rFrom, uCP_TON, rNumber.m_eTypeOfNumber, "TON", " for caller");
    rNumber.m_eNumberingPlan = Read(rFrom, uCP_NPI, rNumber.m_eNumberingPlan, "NPI");

    // Acting as user, the number is not screened. On QSIG it has passed if there are digits, and
    // is network provided if there are none; the other lines say network provided. The digits must
    // therefore have been read by now.
    const EIsdnIeScreening eByContext = m_rConfig.ActsAsUser()                       ? eSCREENING_NOT_SCREENED
                                        : m_rConfig.IsQsig() && !strDigits.IsEmpty() ? eSCREENING_PASSED
                                                                                     : eSCREENING_NETWORK_PROVIDED;
    // The value from the IP side goes first, then the configured one, then the one from the
    // context.
    rNumber.m_eScreening = Read(rFrom, uCP_SI, eScreening.value_or(eByContext), "SI");
}

void CRequest::AddCaller(const CCallProperties& rCalling)
{
    CIsdnIeCallingPartyNumber number;
    number.m_ePresentation = m_rConfig.m_eCallingPi;
    number.m_eTypeOfNumber = m_rConfig.m_eCallingTon;
    number.m_eNumberingPlan = m_rConfig.m_eCallingNpi;
    // The number is filled in even if it will not be sent, because its presentation also decides
    // about the name.
    FillPresented(number, rCalling, m_rConfig.m_stCalling,
                  m_rConfig.m_bCallingSiByContext ? std::nullopt : std::optional(m_rConfig.m_eCallingSi), "Calling");
    if (MayBeDropped(number))
    {
        IsdnCallTrace(m_rCall, eTRACE_INFO,
                      "Caller's TON is different from National and International: Calling Number IA5 digits may be "
                      "dropped by the Network!");
    }
    if (m_rConfig.m_stCalling.m_bPresent)
    {
        m_ies.Add(number);
    }
    const bool bHidden = number.m_ePresentation == ePRESENTATION_RESTRICTED;
    // The name is hidden together with the number, unless the network role has the override. It
    // does not depend on m_bPresent: a line that sends no calling number can still send the name.
    if (!bHidden || (m_rConfig.ActsAsNetwork() && m_rConfig.m_stCalling.m_bOverride))
    {
        AddCallingName(rCalling.GetStr(uCP_NAME));
    }
}

void CRequest::AddConnectedNumber(const CCallProperties& rAnswer)
{
    auto& rNumber = m_ies.Add<CIsdnIeConnectedNumber>();
    FillPresented(rNumber, rAnswer, m_rConfig.m_stConnected, std::nullopt, "Connected");
    // In the network role the peer is not shown a number as unscreened.
    if (m_rConfig.ActsAsNetwork() && rNumber.m_eScreening == eSCREENING_NOT_SCREENED)
    {
        rNumber.m_eScreening = eSCREENING_PASSED;
    }
    if (MayBeDropped(rNumber))
    {
        IsdnCallTrace(m_rCall, eTRACE_WARNING,
                      "Called TON is different from National and International: Connected Number IA5 digits may be "
                      "dropped by the Network!");
    }
}

void CRequest::AddCallingName(std::string_view name)
{
    // A longer name is cut: with a limit of 15 the first 15 characters remain. A limit of 0 leaves
    // nothing, and no name is sent.
    name = name.substr(0, m_rConfig.m_uMaxCallingNameLength);
    if (name.empty())
    {
        return;
    }
    // The switch type decides which element carries the name: user-user for DSS1, and for 5ESS if
    // so configured, display for DMS-100 unless it is set to facility. What is left needs the
    // facility services; a 5ESS line set to facility without them sends no name.
    if (m_rConfig.IsDss1() ||
        (m_rConfig.m_eSwitchType == eSWITCH_5ESS && m_rConfig.m_eNameDelivery == CConfig::eNAME_USER_USER))
    {
        m_ies.Add<CIsdnIeUserUser>().m_strInfo = CString(name);
    }
    else if (m_rConfig.m_eSwitchType == eSWITCH_DMS100 && m_rConfig.m_eNameDelivery != CConfig::eNAME_FACILITY)
    {
        m_ies.Add<CIsdnIeDisplay>().m_strText = CString(name);
    }
    else if (m_rConfig.m_bFacilityServices)
    {
        IsdnFacilities::AddCallingName(m_ies, name);
    }
}

void CRequest::AddClearing(unsigned uCause, bool bInband)
{
    m_ies.Add(TranslateCause(m_rConfig, uCause));
    // On QSIG the cause goes alone: no progress, charge or signal.
    if (m_rConfig.IsQsig())
    {
        return;
    }
    if (bInband)
    {
        AddProgress(ePROGRESS_IN_BAND);
    }
    if (m_rCall.IsAocEValid())
    {
        if (m_rCall.m_bAocRequested)
        {
            IsdnFacilities::AddAocE(m_ies, m_rCall.m_aocEProperties);
        }
        // Cleared even if nobody asked for the charge, so that a RELEASE after a DISCONNECT does
        // not tell it a second time.
        m_rCall.m_aocEProperties.Clear();
    }
    // Normal clearing and a busy user give the busy tone, each other cause the congestion tone.
    AddSignal(uCause == uCAUSE_NORMAL_CLEARING || uCause == uCAUSE_USER_BUSY ? eISDN_SIGNAL_BUSY_TONE
                                                                             : eISDN_SIGNAL_NETWORK_CONGESTION_TONE);
}

// Needs the configuration only, so that a SETUP can be refused for which no context exists. For
// the same reason it tests for the signal element itself instead of using a CRequest.
CIsdnIes MakeReject(const CConfig& rConfig, unsigned uCause)
{
    CIsdnIes ies(TranslateCause(rConfig, uCause));
    if (rConfig.ActsAsNetwork() && rConfig.m_bSignalIe)
    {
        ies.Add(CIsdnIeSignal(eISDN_SIGNAL_TONES_OFF));
    }
    return ies;
}

} // namespace

void CIsdnProtocolCtrl::Send(const CContext& rCall, EIsdnPrimitive ePrimitive, CIsdnIes ies) const
{
    // Without a handle the stack cannot tell which call is meant, and nothing is sent. An outgoing
    // call thus needs its m_ccbCall before SendSetupRequest.
    if (JX_ASSERT(rCall.m_ccbCall.has_value()))
    {
        Send({*rCall.m_ccbCall, ePrimitive, std::move(ies)});
    }
}

// For messages that say something only through their elements, such as INFO and FACILITY.
void CIsdnProtocolCtrl::SendUnlessEmpty(const CContext& rCall, EIsdnPrimitive ePrimitive, CIsdnIes ies) const
{
    if (!ies.IsEmpty())
    {
        Send(rCall, ePrimitive, std::move(ies));
    }
}

void CIsdnProtocolCtrl::SendSetupRequest(CContext& rCall, const CCallProperties& rCalling,
                                         const CCallProperties& rCalled,
                                         std::optional<EIsdnIeLayer1Protocol> eHairpinLaw) const
{
    const CConfig& rConfig = rCall.m_rConfig;
    CRequest request(rCall);
    request.AddOfferedCapability(rCalling, eHairpinLaw);
    // Kept with the call, since an exclusive channel leaves the peer no choice of another one in
    // its answer.
    rCall.m_bExclusiveChannel = rConfig.m_bExclusiveChannel;
    request.AddChannel(rCall.m_bExclusiveChannel);
    request.AddCaller(rCalling);
    if (rConfig.m_bFacilityServices && rConfig.IsDss1())
    {
        IsdnFacilities::AddDivertingLegInfo2(request.m_ies, rCalling);
    }
    request.AddCalledNumber(rCalled);
    if (rConfig.m_bSendingComplete)
    {
        request.m_ies.Add<CIsdnIeSendingComplete>();
    }
    // m_bInbandProgressOnly is tested here although AddProgress does so too: otherwise the flag
    // below would be set for an element that is then dropped, and the tones would never be
    // announced.
    if (rConfig.m_stProgressIn.m_bSetup && !rConfig.m_bInbandProgressOnly)
    {
        rCall.m_bInbandPiSent |= rCall.m_bInbandTones;
        request.AddProgress(rCall.m_bInbandTones ? ePROGRESS_NOT_END_TO_END : ePROGRESS_ORIGIN_NOT_ISDN);
    }
    request.AddSignal();
    Send(rCall, eISDN_SETUP_REQUEST, request.Take());
}

void CIsdnProtocolCtrl::SendMoreInfoRequest(CContext& rCall) const
{
    const CConfig& rConfig = rCall.m_rConfig;
    CRequest request(rCall);
    request.AddChannelOnce();
    if (!rConfig.IsQsig() && rConfig.m_stProgressIn.m_bSetupAck)
    {
        // m_bInbandPiSent is read but not set, so a later answer can still announce the tones with
        // ePROGRESS_IN_BAND.
        request.AddProgress(rCall.m_bInbandTones && !rCall.m_bInbandPiSent ? ePROGRESS_NOT_END_TO_END
                                                                           : ePROGRESS_DESTINATION_NOT_ISDN);
    }
    if (!rConfig.IsQsig() && rConfig.m_bSignalIe)
    {
        // The dial tone is for a caller who has not dialled yet; from the first digit on the tones
        // are off.
        request.m_ies.Add(
            CIsdnIeSignal(rCall.m_strCalledNumber.IsEmpty() ? eISDN_SIGNAL_DIAL_TONE : eISDN_SIGNAL_TONES_OFF));
    }
    Send(rCall, eISDN_MORE_INFO_REQUEST, request.Take());
}

void CIsdnProtocolCtrl::SendCallProceedingRequest(CContext& rCall, bool bInband) const
{
    const bool bProgress = rCall.m_rConfig.m_stProgressIn.m_bProceeding && !rCall.m_rConfig.IsQsig();
    CRequest request(rCall);
    // For a call that this side set up, the channel was named in the SETUP.
    if (rCall.m_bInbound)
    {
        request.AddChannelOnce();
    }
    if (bProgress)
    {
        request.AddResponseProgress(rCall.m_bInbandTones || bInband);
    }
    request.AddChosenCapability(bProgress);
    request.AddSignal();
    Send(rCall, eISDN_PROCEEDING_REQUEST, request.Take());
}

void CIsdnProtocolCtrl::SendAlertingRequest(CContext& rCall, const CCallProperties& rProperties) const
{
    const bool bProgress = rCall.m_rConfig.m_stProgressIn.m_bAlerting;
    CRequest request(rCall);
    request.AddChannelOnce();
    if (bProgress)
    {
        // Tones that PROCEEDING has already announced are not announced again here.
        request.AddResponseProgress(rCall.m_bInbandTones);
    }
    request.AddChosenCapability(bProgress);
    request.AddSignal(eISDN_SIGNAL_RING_BACK_TONE);
    request.AddDivertingLegs(rProperties, rCall.m_rConfig.m_bFacilityServices);
    Send(rCall, eISDN_ALERTING_REQUEST, request.Take());
}

void CIsdnProtocolCtrl::SendProgressRequest(CContext& rCall, const CCallProperties& rProperties, bool bInband,
                                            bool bForceInbandPi, unsigned uCause) const
{
    const bool bProgress = rCall.m_rConfig.m_stProgressIn.m_bProgress;
    CRequest request(rCall);
    if (bProgress)
    {
        // bForceInbandPi repeats the announcement even if an earlier message has made it.
        request.AddResponseProgress(rCall.m_bInbandTones || bInband, bForceInbandPi);
    }
    request.AddChosenCapability(bProgress);
    // Without this test TranslateCause would turn uCAUSE_NONE into a real cause, and the peer
    // would read a reason where there is none.
    if (uCause != uCAUSE_NONE)
    {
        request.m_ies.Add(TranslateCause(rCall.m_rConfig, uCause));
    }
    request.AddDivertingLegs(rProperties, rCall.m_rConfig.m_bFacilityServices);
    Send(rCall, eISDN_PROGRESS_REQUEST, request.Take());
}

void CIsdnProtocolCtrl::SendSetupResponse(CContext& rCall, const CCallProperties& rProperties, bool bInband) const
{
    const bool bProgress = rCall.m_rConfig.m_stProgressIn.m_bConnect;
    CRequest request(rCall);
    request.AddChannelOnce();
    // bInband only decides about the in-band announcement; the progress element that goes with a
    // chosen capability depends on the configuration alone.
    if (bProgress && bInband)
    {
        request.AddResponseProgress(rCall.m_bInbandTones);
    }
    if (rCall.m_rConfig.m_stConnected.m_bPresent)
    {
        request.AddConnectedNumber(rProperties);
    }
    request.AddChosenCapability(bProgress);
    request.AddSignal();
    request.AddDivertingLegs(rProperties, rCall.m_rConfig.m_bFacilityServices);
    Send(rCall, eISDN_SETUP_RESPONSE, request.Take());
}

void CIsdnProtocolCtrl::SendSetupCompleteRequest(CContext& rCall) const
{
    CRequest request(rCall);
    request.AddSignal();
    // Sent even without elements, because the message itself completes the setup.
    Send(rCall, eISDN_SETUP_COMPLETE_REQUEST, request.Take());
}

void CIsdnProtocolCtrl::SendSignalRequest(CContext& rCall) const
{
    CRequest request(rCall);
    request.AddSignal();
    // Here the signal is the whole content, so where AddSignal adds none, no message goes out.
    SendUnlessEmpty(rCall, eISDN_INFO_REQUEST, request.Take());
}

void CIsdnProtocolCtrl::SendNotifyRequest(CContext& rCall, EIsdnIeNiNotificationDescription eDescription) const
{
    if (rCall.m_rConfig.m_bOutgoingNotify && !rCall.m_rConfig.IsQsig())
    {
        Send(rCall, eISDN_NOTIFY_REQUEST, CIsdnIes(CIsdnIeNotificationIndicator(eDescription)));
    }
}

void CIsdnProtocolCtrl::SendDisconnectRequest(CContext& rCall, unsigned uCause, bool bInband) const
{
    CRequest request(rCall);
    request.AddClearing(uCause, bInband);
    // Matches AddClearing, which adds no progress on QSIG: the flag must not claim an announcement
    // that was not made.
    rCall.m_bInbandPiSent |= bInband && !rCall.m_rConfig.IsQsig();
    Send(rCall, eISDN_DISCONNECT_REQUEST, request.Take());
}

void CIsdnProtocolCtrl::SendReleaseRequest(CContext& rCall, unsigned uCause, bool bInband) const
{
    CRequest request(rCall);
    request.AddClearing(uCause, bInband);
    Send(rCall, eISDN_RELEASE_REQUEST, request.Take());
}

void CIsdnProtocolCtrl::SendRejectRequest(CContext& rCall, unsigned uCause) const
{
    Send(rCall, eISDN_REJECT_REQUEST, MakeReject(rCall.m_rConfig, uCause));
}

// For a message that has no call context; the handle is the one that came with it.
void CIsdnProtocolCtrl::SendRejectRequest(const CIsdnIfDesc& rIf, const CIsdnCCbMessage& rReceived,
                                          unsigned uCause) const
{
    Send({rReceived.m_call, eISDN_REJECT_REQUEST, MakeReject(rIf.m_config, uCause)});
}

void CIsdnProtocolCtrl::SendRestartRequest(CContext& rCall, unsigned uCause) const
{
    Send(rCall, eISDN_Q931_RESTART_REQUEST, CIsdnIes(TranslateCause(rCall.m_rConfig, uCause)));
}

// The answers to HOLD and RETRIEVE all pass through here, so that on a line other than DSS1 they
// are traced as an error and not sent.
void CIsdnProtocolCtrl::SendHoldAnswer(const CContext& rCall, EIsdnPrimitive ePrimitive, CIsdnIes ies) const
{
    if (!rCall.m_rConfig.IsDss1())
    {
        return IsdnCallTrace(rCall, eTRACE_ERROR, "%s primitive not allowed.",
                             CIsdnCCbMessage::ConvertPrimitiveToText(ePrimitive));
    }
    Send(rCall, ePrimitive, std::move(ies));
}

void CIsdnProtocolCtrl::SendHoldConfirm(CContext& rCall) const
{
    SendHoldAnswer(rCall, eISDN_HOLD_CONFIRM, {});
}

void CIsdnProtocolCtrl::SendHoldReject(CContext& rCall, unsigned uCause) const
{
    SendHoldAnswer(rCall, eISDN_HOLD_REJECT, CIsdnIes(TranslateCause(rCall.m_rConfig, uCause)));
}

void CIsdnProtocolCtrl::SendRetrieveConfirm(CContext& rCall) const
{
    CRequest request(rCall);
    // Named each time and not just once, because after a hold the call may come back on another
    // channel. The bearer has to be allocated before this is sent.
    request.AddChannel(true);
    SendHoldAnswer(rCall, eISDN_RETRIEVE_CONFIRM, request.Take());
}

void CIsdnProtocolCtrl::SendRetrieveReject(CContext& rCall, unsigned uCause) const
{
    SendHoldAnswer(rCall, eISDN_RETRIEVE_REJECT, CIsdnIes(TranslateCause(rCall.m_rConfig, uCause)));
}

void CIsdnProtocolCtrl::SendFacCallRerouteingRequest(CContext& rCall, const CCallProperties& rRerouteing) const
{
    CIsdnIes ies;
    if (rCall.m_rConfig.IsDss1())
    {
        IsdnFacilities::AddCallRerouteing(ies, rRerouteing);
    }
    // On a line other than DSS1 the elements stay empty, and no message is sent.
    SendUnlessEmpty(rCall, eISDN_FACILITY_REQUEST, std::move(ies));
}

void CIsdnProtocolCtrl::SendFacDivertLegInfoRequest(CContext& rCall, const CCallProperties& rProperties) const
{
    CRequest request(rCall);
    // Wanted in any case: unlike the other messages, this one does not ask m_bFacilityServices.
    request.AddDivertingLegs(rProperties, true);
    SendUnlessEmpty(rCall, eISDN_FACILITY_REQUEST, request.Take());
}

} // namespace JxTech
