/*
 * Drives an analog line along one of two paths, which HasDriver() picks. A driver takes messages
 * through the port's signaling object and settings as text written to m_nFxxFd. Otherwise commands
 * and profiles go through casIO(), and gains and companding through the chip functions in
 * m_stKind, addressed by m_uCasIndex. The values come from the provisioned country and the user's
 * gains, and the base class makes the matching settings in the DSP.
 */
#include "EndPoints/CAnalogEndPoint.h"

#include "Basic/JxAssert.h"
#include "platform/Device.h"

#include <cmath>
#include <cstdarg>
#include <cstdio>

namespace JxTech
{

CAnalogEndPoint::CAnalogEndPoint(unsigned uIndex, const SKind& rstKind, CDsp* pDsp, const SLinePort& rPort,
                                 const SEndPointContext& rContext)
    : CEndPoint(uIndex, rstKind.m_eType, pDsp, rPort.m_nTimeSlot, rContext), m_rPort(rPort), m_stKind(rstKind)
{
    m_stCasService.m_pfnEvent = rContext.m_pfnCasEvent;
    m_stCasService.m_stLocalMem.m_nFxxFd = rPort.m_nFxxFd;
    if (HasDriver())
    {
        rPort.m_pSignaling->RegisterEndPoint(this, rPort.m_nFxxId);
    }
}

// Enables the service before ConfigureCas(), so the derived class sends its settings to a service
// that runs. The pointer leads to a member and is good only as long as this endpoint lives.
HSZCASSRV* CAnalogEndPoint::StartCas()
{
    RegisterToCas();
    const int status = send_CAS_cmd(eCAS_CMD_ENABLE, 1);
    JX_ASSERT(status == 0);
    ConfigureCas();
    return &m_stCasService;
}

void CAnalogEndPoint::CASStop()
{
    const int status = send_CAS_cmd(eCAS_CMD_ENABLE, 0);
    JX_ASSERT(status == 0);
}

int CAnalogEndPoint::send_CAS_cmd(ECasCommand eCommand, uint16_t uValue, uint16_t uValue2)
{
    const HSZCMD stCommand{eCommand, uValue, uValue2};
    return casIO(&m_stCasService.m_stLocalMem, &stCommand);
}

// Uses the same command structure as send_CAS_cmd(), but hands over a pointer to the profile in
// place of the two values.
int CAnalogEndPoint::SendCasProfile(const HSZCASPROFILE& rstProfile)
{
    const HSZCMD stCommand{.m_eCommand = eCAS_CMD_PROFILE, .m_pstProfile = &rstProfile};
    const int status = casIO(&m_stCasService.m_stLocalMem, &stCommand);
    JX_ASSERT(status == 0);
    return status;
}

// The copy does not check the size, so the list must not be longer than m_astStates. States beyond
// the list keep their defaults.
HSZCASPROFILE CAnalogEndPoint::MakeCasProfile(std::initializer_list<HSZCASPROFILE::SState> states)
{
    HSZCASPROFILE stProfile;
    std::ranges::copy(states, stProfile.m_astStates);
    return stProfile;
}

void CAnalogEndPoint::CheckChip(EHwSdkResult result)
{
    JX_ASSERT(result == HWSDK_SUCCESS);
}

// Only for a line with a driver, since m_pSignaling is used without a check.
void CAnalogEndPoint::SendToDriver(EFxxSignalingType eType, std::initializer_list<uint32_t> values)
{
    if (!m_rPort.m_pSignaling->Send(m_rPort.m_nFxxId, eType, values))
    {
        NumberedTrace(m_stKind.m_eTracePackage, eTRACE_ERROR, "EP%d Cannot send signaling message %d (errno %d)", eType,
                      errno);
    }
}

void CAnalogEndPoint::ReceiveSignalingMsg(const SFxxSignalingMsg& rstMessage)
{
    printf("TBD: Unknown message type %d\n", rstMessage.m_eType);
}

// Text beyond 255 characters is cut off. Only a negative result of the write counts as failure,
// and errno is then still there for the caller to examine.
bool CAnalogEndPoint::WriteToLine(const char* pszFormat, ...)
{
    char szText[256];
    va_list arguments;
    va_start(arguments, pszFormat);
    vsnprintf(szText, sizeof szText, pszFormat, arguments);
    va_end(arguments);
    return WriteDevice(m_rPort.m_nFxxFd, szText, strlen(szText)) >= 0;
}

// Sends everything in one write. The gains are the country's alone; ConfigureGains() writes their
// sum with the user's.
void CAnalogEndPoint::WriteLineParameters()
{
    const CLineEngineProvision::SLineSettings stLines = Provision().GetLineSettings();
    const CCountryProperty::SCountry& rstCountry = CCountryProperty::GetCountry(stLines.m_eCountry);
    const CCountryProperty::SGains& rstGains = rstCountry.*m_stKind.m_pCountryGains;
    const std::array<uint16_t, 4>& rauRing = CCountryProperty::GetBasicCountry(stLines.m_eCountry).m_auRing;

    // Each string brings its own line end, so on a line that is not FXS both stay empty and their
    // %s leaves no blank line in the text.
    CString strLoopCurrent;
    CString strRingVoltage;
    if (GetType() == eEND_POINT_FXS)
    {
        JX_ASSERT(m_rPort.m_nFxxFd != -1);
        strLoopCurrent.Format(0, "loop_current=%u\n", stLines.m_uLoopCurrentMa);
        strRingVoltage.Format(0, "ring_voltage=%u %d\n", rstCountry.m_uRingVolts, rstCountry.m_nRingOffsetVolts);
    }
    WriteToLine("impedance=%s\ngain=%ld %ld\n%smeter_pulse=%s\nring_frequency=%u\n%sring_tempo=%u-%u-%u-%u\n"
                "flash_hook_time=%u %u\n",
                CCountryProperty::GetImpedanceName(stLines.m_eCountry), std::lround(rstGains.m_dInput),
                std::lround(rstGains.m_dOutput), strLoopCurrent.CStr(),
                stLines.m_eMeterPulse == CLineEngineProvision::eMETER_PULSE_16_KHZ ? "16" : "12", rstCountry.m_uRingHz,
                strRingVoltage.CStr(), rauRing[0], rauRing[1], rauRing[2], rauRing[3], stLines.m_stFlash.m_uMinMs,
                stLines.m_stFlash.m_uMaxMs);
}

void CAnalogEndPoint::ConfigureGains()
{
    const CCountryProperty::SGains& rstCountry = GetCountry().*m_stKind.m_pCountryGains;
    const CCountryProperty::SGains stUser = GetSettings().m_stUserGains;
    if (HasDriver())
    {
        // The sum is rounded, not its parts: a user's 1.5 and a country's -3.0 give -1.5, which is
        // sent as -2. errno means something only after a failed write, hence the order of the two
        // conditions.
        if (!WriteToLine("gain=%ld %ld\n", std::lround(stUser.m_dInput + rstCountry.m_dInput),
                         std::lround(stUser.m_dOutput + rstCountry.m_dOutput)) &&
            errno == EINVAL)
        {
            NumberedTrace(ePACKAGE_LINE_ENGINE, eTRACE_WARNING, "EP%d : Failed to set FXS/FXO gains (out of range)");
        }
        m_toneToDspKit.SetOutputLossPlan(GetOutputGain());
        return;
    }

    // The chip's coefficients hold the country's gains already.
    const auto [nInput, nOutput] =
        GetLimitedGains(GetType() == eEND_POINT_FXS ? GetCountry().m_stSlicAdjustments : CCountryProperty::SGains{});
    CheckChip(m_stKind.m_pfnSetGain(eSLIC_GAIN_INPUT, nInput, m_rPort.m_uCasIndex));
    CheckChip(m_stKind.m_pfnSetGain(eSLIC_GAIN_OUTPUT, nOutput, m_rPort.m_uCasIndex));
    m_toneToDspKit.SetOutputLossPlan(std::trunc(stUser.m_dOutput) + GetOutputGain());
}

void CAnalogEndPoint::SetFlashHookDetectionTiming()
{
    if (!HasDriver())
    {
        SendCasFlashTiming();
        return;
    }
    const CCountryProperty::SFlashWindow stFlash = Provision().GetLineSettings().m_stFlash;
    WriteToLine("flash_hook_time=%u %u\n", stFlash.m_uMinMs, stFlash.m_uMaxMs);
}

// The DSP and the line must use the same law, so both are set here. Linear is refused before
// either is touched. The base class gives up when the channel is closed, but the line is set even
// then.
void CAnalogEndPoint::SetPcmEncoding(EPcmEncoding eEncoding)
{
    const bool bMuLaw = eEncoding == ePCM_ENCODING_ULAW;
    if (!JX_ASSERT(bMuLaw || eEncoding == ePCM_ENCODING_ALAW))
    {
        return;
    }
    CEndPoint::SetPcmEncoding(eEncoding);
    if (HasDriver())
    {
        WriteToLine("pcm_coding=%s", bMuLaw ? "ulaw" : "alaw");
        return;
    }
    CheckChip(m_stKind.m_pfnSetCompanding(bMuLaw ? eSLIC_COMPANDING_ULAW : eSLIC_COMPANDING_ALAW, m_rPort.m_uCasIndex));
}

// The encoding is matched to the codec before voice mode begins, and both directions are opened
// last, after the derived class has done its part in OnVoiceStarted().
void CAnalogEndPoint::StartVoiceCommunication(const CConnectionOptions& rOptions)
{
    if (BeginVoiceCommunication(rOptions, m_stKind.m_eTracePackage))
    {
        MatchPcmEncoding(rOptions.GetDspKitCodec().m_eCoding);
        EnterVoiceMode(rOptions);
        OnVoiceStarted();
        MuteDsp(eOPEN, eOPEN);
    }
}

void CAnalogEndPoint::EnterClearChannelMode(bool bEchoCanceller)
{
    MatchPcmEncoding(GetClearChannelCodec().m_eCoding);
    CEndPoint::EnterClearChannelMode(bEchoCanceller);
}

} // namespace JxTech
