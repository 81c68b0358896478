// Tones and digits.

#include "Basic/JxAssert.h"
#include "EndPoints/CEndPoint.h"

#include <cctype>

namespace JxTech
{

namespace
{

// Plays tones and digits through the DSP and turns its digit reports into matched pairs of begin
// and end. A call-waiting tone runs in pieces: PlayTone() plays one and starts a timer, and
// OnCallWaitingPieceOver() calls it again until m_callWaiting is done, so that member keeps the
// place in the cadence between calls. DialDtmf() and DspDigitToReadable() share one table, indexed
// by m_eDigitType, to convert characters to codes and back. DtmfEventFilter() remembers the last
// digit and whether its end is due, with a timer for an end that does not come.
constexpr size_t uMAX_DIGITS = 30;
constexpr uint8_t uNO_CODE = 128;
constexpr unsigned uDTMF_OFF_MISSING_MS = 5000;

// By EDigitType: the character of each code.
constexpr std::string_view aDIGIT_CHARACTERS[] = {"0123456789ABCD*#", "0123456789ABCDE", "?1234567890ABCDE",
                                                  "?1234567890ABCDE"};

int16_t ToTenths(double dDbm, uint8_t uAttenuationDb)
{
    // In tenths of a dBm, held between -80 and +3 dBm: -7.5 dBm with 3 dB of attenuation gives -75
    // - 30 = -105.
    return static_cast<int16_t>(std::clamp(static_cast<int>(dDbm * 10) - 10 * uAttenuationDb, -800, 30));
}

} // namespace

void CEndPoint::PlayTone(CToneProfile::EEndPointTone Tone, bool bTowardsTelephony, bool bTowardsPacket)
{
    if (!JX_ASSERT(Tone != CToneProfile::MAX_NUMBER_STANDARD_TONE) || !JX_ASSERT(Tone < CToneProfile::eTONE_COUNT))
    {
        return;
    }
    if (Tone == CToneProfile::eTONE_REMOTE_RINGBACK)
    {
        Tone = CToneProfile::eTONE_RINGBACK;
        // On an end point other than ISDN a remote ringback goes towards the packet side only,
        // whatever directions the caller asked for.
        if (m_eEndPointType != eEND_POINT_ISDN)
        {
            bTowardsTelephony = false;
            bTowardsPacket = true;
        }
    }

    CToneProfile::SCustomTone stTone;
    if (Tone == CToneProfile::eTONE_CALL_WAITING)
    {
        unsigned uDurationMs = 0;
        stTone = BuildCwtProfile(uDurationMs);
        // A cadence without any duration must not make the thread spin.
        StartTimer(eTIMER_ID_CALL_WAITING_TONE, std::max(uDurationMs, 10u));
    }
    else
    {
        stTone = Provision().GetToneProfile(Tone);
    }
    if (IsChannelOpen())
    {
        m_toneToDspKit.PlayTone(stTone.profile, bTowardsTelephony, bTowardsPacket);
    }

    const bool bBoth = bTowardsTelephony && bTowardsPacket;
    EndPointTrace(eTRACE_DEBUG, "EP%d Play Tone %s, Country: %s, tone info 0x%X, playing towards %s%s%s direction%s",
                  CToneProfile::GetToneName(Tone), CToneProfile::GetToneCountryName(stTone.eToneCountry),
                  stTone.profile.m_uInfo, bTowardsTelephony ? "telephony" : "", bBoth ? " and " : " ",
                  bTowardsPacket ? "packet" : "", bBoth ? "s." : ".");
}

void CEndPoint::PlayCallWaitingToneWithCid(const CCallerIdInfo& rCallId)
{
    // Begins the cadence from its start. OnCallWaitingPieceOver() calls PlayTone() directly, since
    // a reset there would repeat the first piece for ever.
    m_callWaiting = {};
    PlayTone(CToneProfile::eTONE_CALL_WAITING, true, false);
}

CToneProfile::SCustomTone CEndPoint::BuildCwtProfile(unsigned& ruDurationMs)
{
    CToneProfile::SCustomTone stTone = Provision().GetToneProfile(CToneProfile::eTONE_CALL_WAITING);
    const CCallWaitingCadence::SPiece stPiece = m_callWaiting.TakePiece(stTone.profile);
    // Only the states are replaced; the rest of the profile, such as its info word, stays as
    // provisioned.
    stTone.profile.m_astStates = stPiece.m_astStates;
    ruDurationMs = stPiece.m_uDurationMs;
    return stTone;
}

void CEndPoint::OnCallWaitingPieceOver()
{
    if (m_callWaiting.IsDone())
    {
        EndPointTrace(eTRACE_DEBUG, "EP%d A Call Waiting Tone timeout expired, pattern is completed.");
        return;
    }
    EndPointTrace(eTRACE_DEBUG, "EP%d A Call Waiting Tone timeout expired, pattern transits to the state %d.",
                  m_callWaiting.GetState() + 1);
    PlayTone(CToneProfile::eTONE_CALL_WAITING, true, false);
}

void CEndPoint::StopTone()
{
    // The timer and the cadence go together: a timer left running would start the next piece after
    // the stop.
    StopTimer(eTIMER_ID_CALL_WAITING_TONE);
    m_callWaiting = {};
    if (m_bStartVoiceActive)
    {
        // ReceivePacket() drops incoming voice while this flag is false, so it is raised again
        // here, but only if a voice session is active.
        m_bVoiceFlowEnabled = true;
    }
    if (IsChannelOpen())
    {
        m_toneToDspKit.StopTone();
    }
}

void CEndPoint::DialDtmf(std::string_view digits, uint8_t uAttenuationDb, unsigned uOnMs, unsigned uOffMs)
{
    if (digits.size() > uMAX_DIGITS)
    {
        EndPointTrace(eTRACE_ERROR, "EP%d DialDtmf string too long");
        // auCodes holds 30 codes, so a longer string is cut before the transform writes into it:
        // of 35 digits the last 5 are not dialled.
        digits = digits.substr(0, uMAX_DIGITS);
    }
    std::array<uint8_t, uMAX_DIGITS> auCodes{};
    std::ranges::transform(digits, auCodes.begin(), [this](unsigned char cDigit) {
        // The position in the table is the code: '#' is 15 for DTMF, and '0' is 10 in the third
        // and fourth tables.
        const size_t uCode = aDIGIT_CHARACTERS[m_eDigitType].find(static_cast<char>(std::toupper(cDigit)));
        return JX_ASSERT(uCode != std::string_view::npos) ? static_cast<uint8_t>(uCode) : uNO_CODE;
    });

    DIM_DIGIT_REQ stRequest{
        .dig_type = static_cast<uint16_t>(m_eDigitType), .dir = 1, .digits = std::span(auCodes).first(digits.size())};
    CLineEngineProvision::SDigitTimes stTimes;
    if (m_eDigitType == eDIGIT_TYPE_DTMF)
    {
        const int nDbm = static_cast<int>(CCountryProperty::dDTMF_LEVEL - GetOutputGain()) - uAttenuationDb;
        // Whole dBm are clamped before the change to tenths: -9 dBm gives -90 for level1 and -70
        // for level2.
        stRequest.level1 = static_cast<int16_t>(10 * std::clamp(nDbm, -80, 0));
        stRequest.level2 = static_cast<int16_t>(stRequest.level1 + 20); // The line takes more of the high group.
        stTimes = GetSettings().m_stDtmfTimes;
    }
    else
    {
        // An R2 signal lasts until the other side has answered it.
        const bool bR1 = m_eDigitType == eDIGIT_TYPE_MF_R1;
        const double dDbm = bR1 ? CCountryProperty::dMF_R1_LEVEL : CCountryProperty::dR2_LEVEL;
        stRequest.level1 = stRequest.level2 = ToTenths(dDbm - GetOutputGain(), uAttenuationDb);
        stTimes = bR1 ? GetSettings().m_stMfR1Times : CLineEngineProvision::SDigitTimes{15000, 0};
    }
    // A time of zero stands for the configured one, or for R2 for 15000 ms on and none off.
    const uint16_t uOff = uOffMs != 0 ? static_cast<uint16_t>(uOffMs) : stTimes.m_uOffMs;
    stRequest.timing = {uOnMs != 0 ? static_cast<uint16_t>(uOnMs) : stTimes.m_uOnMs, uOff, uOff};

    // On a closed channel the request is skipped and counts as success, so nothing is traced.
    if (const int nError = IsChannelOpen() ? Dsp().digit_req2(m_uTcid, uTRANSACTION, &stRequest) : DIM_OK)
    {
        EndPointTrace(eTRACE_ERROR, "EP%d DialDtmf string error = %d", nError);
    }
}

void CEndPoint::StopDialDtmf()
{
    const DIM_DIGIT_REQ stRequest{.action = DIM_DIGIT_REQ::STOP};
    if (const int nError = IsChannelOpen() ? Dsp().digit_req2(m_uTcid, uTRANSACTION, &stRequest) : DIM_OK)
    {
        EndPointTrace(eTRACE_ERROR, "EP%d StopDialDtmf error = %d", nError);
    }
}

char CEndPoint::DspDigitToReadable(uint8_t uCode) const
{
    const std::string_view characters = aDIGIT_CHARACTERS[m_eDigitType];
    // A code past the end of the table, and code 0 of the third and fourth tables, both give '?'
    // and raise the assertion.
    const char cDigit = uCode < characters.size() ? characters[uCode] : '?';
    JX_ASSERT(cDigit != '?');
    return cDigit;
}

// The manager gets one beginning and one end of each digit, whatever the DSP repeats or leaves out.
void CEndPoint::DtmfEventFilter(char cDigit, bool bOn)
{
    EndPointTrace(eTRACE_DEBUG, "EP%d DtmfEventFilter dtmf=%c dtmf_prev=%c on=%d previous_on=%d", cDigit, m_cLastDtmf,
                  bOn, m_bDtmfOnPending);
    // A repeated ON starts the timer too, as this comes before repeats are filtered out.
    bOn ? StartTimer(eTIMER_ID_DTMF_OFF, uDTMF_OFF_MISSING_MS) : StopTimer(eTIMER_ID_DTMF_OFF);
    const char cFormer = std::exchange(m_cLastDtmf, cDigit);
    const bool bWasOn = std::exchange(m_bDtmfOnPending, bOn);

    if (!bOn)
    {
        if (!JX_ASSERT(!bWasOn || cFormer == cDigit))
        {
            EndPointTrace(eTRACE_ERROR, "EP%d Dtmf OFF detected for a different dtmf");
        }
        if (bWasOn)
        {
            SendDtmfEventToManager(cDigit, false);
        }
        return;
    }
    if (bWasOn && cFormer == cDigit)
    {
        EndPointTrace(eTRACE_DEBUG, "EP%d Ignoring Double dtmf ON detection (same dtmf)");
        return;
    }
    if (bWasOn)
    {
        // A new digit has begun without an OFF for the former: ON 5, ON 7 reaches the manager as 5
        // on, 5 off, 7 on.
        SendDtmfEventToManager(cFormer, false);
    }
    SendDtmfEventToManager(cDigit, true);
}

void CEndPoint::OnDtmfOffMissing()
{
    if (m_bDtmfOnPending)
    {
        EndPointTrace(eTRACE_DEBUG, "EP%d DTMF off not detected in the last %d ms. Simulate a DTMF off.",
                      uDTMF_OFF_MISSING_MS);
        SendDtmfEventToManager(m_cLastDtmf, false);
    }
    // After the simulated end the pending flag is cleared, so an OFF that arrives late is not sent
    // a second time.
    ResetDtmfFilter();
}

void CEndPoint::ResetDtmfFilter()
{
    m_cLastDtmf = cNO_DIGIT;
    m_bDtmfOnPending = false;
}

} // namespace JxTech
