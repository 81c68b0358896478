#include "EndPoints/CIsdnEndPoint.h"

#include "Basic/JxAssert.h"

namespace JxTech
{

void CIsdnEndPoint::SetIsdnMgr(IIsdnMgr* pMgr)
{
    CMutexLock lock(m_mtxChannel);
    m_pIsdnMgr = pMgr;
}

void CIsdnEndPoint::ConfigureGains()
{
    m_dspGains = GetLimitedGains({});
}

void CIsdnEndPoint::StartVoiceCommunication(const CConnectionOptions& rOptions)
{
    if (!m_bAutomaticDspMutingControl && m_eToNetwork == eMUTED && m_eToLine == eMUTED)
    {
        MuteDsp(eMUTED, eMUTED);
        m_pendingOptions = rOptions;
        return;
    }
    m_pendingOptions.reset();
    if (JX_ASSERT(BeginVoiceCommunication(rOptions, ePACKAGE_ISDN_END_POINT)))
    {
        EnterVoiceMode(rOptions);
        m_bAutomaticDspMutingControl ? MuteDsp(eOPEN, eOPEN) : MuteDsp(m_eToNetwork, m_eToLine);
    }
}

void CIsdnEndPoint::StopVoiceCommunication()
{
    JX_ASSERT(IsVoiceStarted() || m_pendingOptions);
    m_pendingOptions.reset();

    // Pre-voice mode mutes both directions; the next start has those again that were asked for.
    const std::pair asked(m_eToNetwork, m_eToLine);
    CEndPoint::StopVoiceCommunication();
    std::tie(m_eToNetwork, m_eToLine) = asked;
}

void CIsdnEndPoint::MuteDsp(EMuting eToNetwork, EMuting eToLine)
{
    if (m_pendingOptions && (eToNetwork == eOPEN || eToLine == eOPEN))
    {
        const CConnectionOptions options = *std::exchange(m_pendingOptions, std::nullopt);
        BeginVoiceCommunication(options, ePACKAGE_ISDN_END_POINT);
        EnterVoiceMode(options);
    }
    m_eToNetwork = eToNetwork != eUNCHANGED ? eToNetwork : m_eToNetwork;
    m_eToLine = eToLine != eUNCHANGED ? eToLine : m_eToLine;
    CEndPoint::MuteDsp(eToNetwork, eToLine);
}

void CIsdnEndPoint::DigitDetected(char cDigit, bool bOn)
{
    if (!bOn)
    {
        IsdnTrace(eTRACE_DEBUG, "EP%d - DTMF Off %c.", cDigit);
    }
    DtmfEventFilter(cDigit, bOn);
}

void CIsdnEndPoint::SendDtmfEventToManager(char cDigit, bool bOn)
{
    if (m_pIsdnMgr != nullptr)
    {
        bOn ? m_pIsdnMgr->DtmfDetected(GetNumber(), cDigit) : m_pIsdnMgr->DtmfTerminated(GetNumber(), cDigit);
    }
}

void CIsdnEndPoint::DigitGenerationDone(uint16_t uStatus)
{
    if (uStatus != 0)
    {
        IsdnTrace(eTRACE_DEBUG, "EP%d Dialing dtmf terminated error %d.", uStatus);
        return;
    }
    IsdnTrace(eTRACE_DEBUG, "EP%d Dialing dtmf terminated.");
    if (m_pIsdnMgr != nullptr)
    {
        m_pIsdnMgr->DialDtmfStringTerminated(GetNumber());
    }
}

void CIsdnEndPoint::FirstRtpPacketReceived()
{
    if (m_pIsdnMgr != nullptr)
    {
        m_pIsdnMgr->RtpReceived(GetNumber());
    }
}

} // namespace JxTech
