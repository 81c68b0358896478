/*
 * Runs the DSP's voice connection of a stream: it turns the negotiated codec, the fax and modem
 * detection and the SRTP keys into m_options and hands these to packet control. StartVoice and
 * UpdateVoice both fill the options through BuildConnectionOptions before they send anything.
 * m_bVoiceStarted decides between starting and changing the connection, and makes a repeated start
 * or stop do nothing.
 */
#include "Interfaces/ICapsProvision.h"
#include "LineControl/LineControls.h"
#include "SipMedia/CStream.h"

namespace JxTech
{

namespace
{

// The two kinds of voice detection: the DSP's own with comfort noise, and that which is part of a codec.
constexpr HSEVOICECODE uGENERIC_VAD = 0x4000;
constexpr HSEVOICECODE uCODEC_VAD = 0x8000;

// GetVoiceCode uses the entry it finds here without a check for a miss, so an algorithm other than
// G.723 and G.729 needs an entry before it can be used.
constexpr std::pair<ECompressionAlgorithm, HSEVOICECODE> g_aWAVEFORM_CODES[] = {
    {eALGORITHM_PCMU, uVOICE_CODE_PCMU},       {eALGORITHM_PCMA, uVOICE_CODE_PCMA},
    {eALGORITHM_G726_40, uVOICE_CODE_G726_40}, {eALGORITHM_G726_32, uVOICE_CODE_G726_32},
    {eALGORITHM_G726_24, uVOICE_CODE_G726_24}, {eALGORITHM_G726_16, uVOICE_CODE_G726_16}};

// As the line's settings name the tones.
constexpr unsigned uDETECT_CNG = 1;
constexpr unsigned uDETECT_CED = 2;
constexpr unsigned uDETECT_V21 = 4;

} // namespace

// Combines the codec's own code with at most one bit for voice detection. G.723 always gets the
// codec's bit, while waveform codecs can get the generic one: PCMU with silence suppression gives
// uVOICE_CODE_PCMU | 0x4000.
HSEVOICECODE CStream::GetVoiceCode(const SCodec& rstCodec) const
{
    if (rstCodec.m_ePayload == ePAYLOAD_G723)
    {
        const bool bLowRate = Caps().GetG723CompressionAlgorithm(m_uLineId) == eALGORITHM_G723_53;
        return (bLowRate ? uVOICE_CODE_G723_53 : uVOICE_CODE_G723_63) | uCODEC_VAD;
    }
    if (rstCodec.m_ePayload == ePAYLOAD_G729)
    {
        // Whether G.729 detects voice is read from the first enabled audio entry of the result,
        // not from rstCodec.
        return uVOICE_CODE_G729 | (IsEnabledG729Vad(*Result().GetFirstEnabled(Audio())) ? uCODEC_VAD : 0);
    }

    // Leaving out silence would damage data, so clear mode and digital data rule it out. Otherwise
    // the line must offer it and comfort noise must be enabled for this transport.
    const bool bSuppressSilence = !rstCodec.IsClearMode() && !m_bDigitalData && Caps().IsGenericVadOffered(m_uLineId) &&
                                  Result().IsEnabledAudioPayload(m_eVoiceTransport, ePAYLOAD_CN);
    const auto it = std::ranges::find(g_aWAVEFORM_CODES, GetCarrier(rstCodec).m_eAlgorithm,
                                      &std::pair<ECompressionAlgorithm, HSEVOICECODE>::first);
    return it->second | (bSuppressSilence ? uGENERIC_VAD : 0);
}

bool CStream::CanSwitchToT38() const
{
    // A line that secures its RTP may switch only if T.38 without security is expressly allowed
    // beside SRTP.
    return !m_bDigitalData && Caps().IsT38Enabled(m_uLineId) &&
           (Caps().GetRtpSecurityMode(m_uLineId) == eRTP_UNSECURE || Caps().IsUnsecureT38AllowedWithSrtp());
}

void CStream::BuildConnectionOptions(bool bWithoutT38)
{
    // A call that begins with T.38 has no codec, but the DSP wants one.
    const SCodec* pstCodec = m_bDigitalData ? FindCodec(m_eClearChannelLaw) : FindNegotiatedCodec(m_eVoiceTransport);
    // PCMU stands in whenever no codec was found, so the pointer can be used below.
    pstCodec = pstCodec == nullptr ? FindCodec(eALGORITHM_PCMU) : pstCodec;
    const HSEVOICECODE uCode = GetVoiceCode(*pstCodec);
    const uint8_t uPTimeMs = static_cast<uint8_t>(m_uUsedPTime);

    ConfigureSrtpKeys();
    m_options.SetBasicOptions(GetVoiceConnectionId(), uCode, uPTimeMs);
    ConfigureMachineOptions(*pstCodec, bWithoutT38);

    // m_options lives on between calls, so both flags are cleared first; otherwise a change from
    // digital data back to voice would keep clear channel forced.
    m_options.m_bForceClearChannel = m_options.m_bForceDigitalClearChannel = false;
    if (m_bDigitalData || pstCodec->IsClearMode())
    {
        m_options.ForceClearChannelMode(uCode, uPTimeMs, true);
    }
}

// What the DSP does when it hears a fax or a modem. In digital data it is to hear none.
void CStream::ConfigureMachineOptions(const SCodec& rstCodec, bool bWithoutT38)
{
    // The codec for fax and modem data: digital data keeps the codec it has, and other calls take
    // the negotiated data codec. Failing that, it is the first G.711 data codec, and PCMU if there
    // is none.
    const SCodec* pstData = m_bDigitalData ? &rstCodec : FindNegotiatedCodec(m_eVoiceTransport, true);
    if (pstData == nullptr)
    {
        pstData = FindCodec(FindFirstG711DataCodec().value_or(eALGORITHM_PCMU));
    }
    else if (pstData->HasDynamicPayload())
    {
        // A dynamic number holds only for this negotiation, so it is taken from the result and set
        // for the encoding of the codec's carrier.
        SetPayloadType(GetCarrier(*pstData).m_eEncoding,
                       Result().GetDynamicPayloadNumber(m_eVoiceTransport, pstData->m_ePayload));
    }

    // One bit for each tone that is to be detected. If the settings return 5, CNG and V.21 are
    // detected and only bNoCed is true; digital data gives 0, so all three tones are ignored.
    const unsigned uDetected =
        m_bDigitalData
            ? 0
            : m_pStorage->GetMachineDetectionConfiguration(m_uLineId, uDETECT_CNG | uDETECT_CED | uDETECT_V21);
    const bool bNoCng = (uDetected & uDETECT_CNG) == 0;
    const bool bNoCed = (uDetected & uDETECT_CED) == 0;
    const bool bNoV21 = (uDetected & uDETECT_V21) == 0;
    // The same three flags go to the switchover and to the line engine, so that both ignore the
    // same tones.
    m_options.SetMachineOptions({.m_bT38 = !bWithoutT38 && CanSwitchToT38(),
                                 .m_bNoV34Out = m_bDigitalData,
                                 .m_bNoV34In = m_bDigitalData,
                                 .m_bDspEnableCDIS = m_bDspEnableCdis,
                                 .m_bIgnoreCngSwitchover = bNoCng,
                                 .m_bIgnoreCedSwitchover = bNoCed,
                                 .m_bIgnoreV21Switchover = bNoV21,
                                 .m_bLineEngineIgnoreCng = bNoCng,
                                 .m_bLineEngineIgnoreCed = bNoCed,
                                 .m_bLineEngineIgnoreV21 = bNoV21},
                                GetVoiceCode(*pstData), static_cast<uint8_t>(m_uUsedPTime));
}

void CStream::ConfigureSrtpKeys()
{
    const std::optional<SSrtpKeys>& rKeys = Result().GetSrtpKeys();
    m_options.m_bSrtpEnabled = m_eVoiceTransport == eTRANSPORT_SRTP && rKeys;
    // The exchange stores the new keys and yields the old ones, but runs only with SRTP enabled.
    // Building the options twice with the same keys therefore reports a change at most the first
    // time.
    m_options.m_bSrtpKeysChanged = m_options.m_bSrtpEnabled && std::exchange(m_keysOfVoice, rKeys) != rKeys;
    if (!m_options.m_bSrtpEnabled)
    {
        return;
    }
    SipCallTrace(eTRACE_INFO, "- SRTP detected. Configuring encryption algorithm and keys.");
    m_options.m_aucSrtpTxMasterKey = rKeys->m_stTx.m_auKey;
    m_options.m_aucSrtpTxMasterSalt = rKeys->m_stTx.m_auSalt;
    m_options.m_aucSrtpRxMasterKey = rKeys->m_stRx.m_auKey;
    m_options.m_aucSrtpRxMasterSalt = rKeys->m_stRx.m_auSalt;
    m_options.m_uSrtpEncryption = m_options.m_uSrtpAuthentication = rKeys->m_eAlgorithm == eENCRYPTION_NULL ? 0 : 1;
}

void CStream::StartVoice(bool bWithoutT38)
{
    // The flag is set and tested in one step; if voice already runs, bWithoutT38 has no effect
    // here.
    if (!std::exchange(m_bVoiceStarted, true))
    {
        BuildConnectionOptions(bWithoutT38);
        m_pStorage->GetPacketCtrl()->StartVoiceCommunicationA(m_uChannelId, m_options);
    }
}

void CStream::UpdateVoice(bool bWithoutT38)
{
    if (!m_bVoiceStarted)
    {
        StartVoice(bWithoutT38);
        return;
    }
    // A running connection is changed in place, without a stop. The options are built anew, so a
    // new codec, packet time or key takes effect with this one call.
    BuildConnectionOptions(bWithoutT38);
    m_pStorage->GetPacketCtrl()->ChangeConnectionPropertiesA(m_uChannelId, m_options);
}

void CStream::StopVoice()
{
    if (std::exchange(m_bVoiceStarted, false))
    {
        // Forgotten so that the next start with SRTP reports its keys as changed, even if they are
        // the same.
        m_keysOfVoice.reset();
        // The ID comes from the options last built, and so names the connection that packet
        // control was told of.
        m_pStorage->GetPacketCtrl()->StopVoiceCommunicationA(m_uChannelId, m_options.m_uConnectionId);
    }
}

} // namespace JxTech
