/*
 * Builds the DSP's parameter structures for echo cancelling, silence, tone detection, playout,
 * SRTP and fax relay, and looks up how a codec is named elsewhere. The functions keep no state and
 * send nothing; the caller puts the results into its requests. In each structure valid_params
 * tells which fields count, so it has to change together with the fields that are set. Playout
 * delays are corrected on the way, and the corrections are traced.
 */
#include "EndPoints/VoiceParts.h"

#include "Basic/JxAssert.h"
#include "NlmCore/VornDiagnosticTrace.h"

#include <algorithm>

namespace JxTech
{

namespace
{

// The echo canceller's control word.
constexpr uint16_t uEC_OFF = 0x01;
constexpr uint16_t uEC_NLP_OFF = 0x04;
constexpr uint16_t uEC_USUAL = 0x40;

// The three echo canceller builders share this and differ in the control word. Their valid_params
// is 5 where the tail length is set as well and 4 where only the control word is.
DIM_EC_CONFIG MakeLineCanceller(const DIM_LINE_EC& rstLine)
{
    return {.type = 1, .usage = DIM_EC_CONFIG::LINE, .line = rstLine};
}

DIM_SECURITY_KEY MakeKey(std::span<const uint8_t> key, std::span<const uint8_t> salt)
{
    return {.valid_params = 31,
            .master_key = key,
            .master_salt = salt,
            .key_derivation_rate = 0xFFFF,
            .max_key_lifetime = {0xFFFF, 0xFFFF, 0xFFFF}};
}

} // namespace

// An unknown codec asserts and gets stNONE, which is static, so the reference stays valid. Its
// payload type 0 is also that of PCMU, so tell it by m_eCoding.
const SCodecNames& GetCodecNames(TSG_CODING_ID_tag eCoding)
{
    static constexpr SCodecNames stNONE{TSG_CODING_NONE, eENCODING_NAME_MAX, eALGORITHM_UNDEFINED, 0, 0};
    const SCodecNames* pstNames = std::ranges::find(g_astCODEC_NAMES, eCoding, &SCodecNames::m_eCoding);
    return JX_ASSERT(pstNames != std::end(g_astCODEC_NAMES)) ? *pstNames : stNONE;
}

std::optional<EPcmEncoding> GetPcmEncodingOf(TSG_CODING_ID_tag eCoding)
{
    // The entry for an unknown codec counts as compressed too, so it ends here. After this only
    // the two G.711 codecs are left.
    if (GetCodecNames(eCoding).IsCompressed())
    {
        return std::nullopt;
    }
    return eCoding == TSG_CODING_G711_MU ? ePCM_ENCODING_ULAW : ePCM_ENCODING_ALAW;
}

DIM_EC_CONFIG BuildVoiceEchoCancellerConfig()
{
    return MakeLineCanceller({.valid_params = 5, .tail_len = 64, .control = 0x100 | uEC_USUAL});
}

DIM_EC_CONFIG BuildDataEchoCancellerConfig(bool bOn)
{
    // The non-linear processor is off either way: the word is 0x44 when on and 0x05 when off.
    return MakeLineCanceller({.valid_params = 4, .control = uint16_t(uEC_NLP_OFF | (bOn ? uEC_USUAL : uEC_OFF))});
}

DIM_EC_CONFIG BuildEchoCancellerSwitch(bool bEcan, bool bNlp)
{
    // The bits switch things off, hence the inverted arguments: both on gives 0x40, only the
    // canceller 0x44, both off 0x45. Unlike in the data configuration, uEC_USUAL stays set when
    // the canceller is off.
    return MakeLineCanceller(
        {.valid_params = 4, .control = uint16_t(uEC_USUAL | (bEcan ? 0 : uEC_OFF) | (bNlp ? 0 : uEC_NLP_OFF))});
}

DIM_VAD BuildVadConfig(bool bOn)
{
    return bOn ? DIM_VAD{.valid_params = 0x11, .mode = 2, .sid1 = 2} : DIM_VAD{.valid_params = 0x11, .sid1 = 1};
}

DIM_TONE_DETECT BuildToneDetectionConfig(bool bCallDiscriminator)
{
    constexpr uint32_t uFAX_TONES = 0x83; // V.21, the answer tone and the calling tone.
    DIM_TONE_DETECT stDetection{.valid_params = 1, .direction = 1};
    if (bCallDiscriminator)
    {
        // The detectors named are also the ones enabled; g_stNO_TONE_DETECTION names its tones
        // without enabling them.
        stDetection.tones = stDetection.enable = uFAX_TONES;
        stDetection.word_d = 0x87;
    }
    return stDetection;
}

DIM_VOICE_PLAYOUT BuildPlayoutConfig(const CLineEngineProvision::SJitterBuffer& rstBuffer, bool bVoice,
                                     unsigned uEndPointNumber)
{
    constexpr uint16_t uMAX_DELAY_MS = 135;
    constexpr const char* apszTYPES[] = {"Fixed", "Adapt Silence", "Adapt Immediatly"};

    // The adaptive types come before eJITTER_BUFFER_FIXED and move up by one, as 0 is the DSP's
    // fixed type. apszTYPES has room for two of them.
    const bool bFixed = rstBuffer.m_eType >= CLineEngineProvision::eJITTER_BUFFER_FIXED;
    DIM_VOICE_PLAYOUT stPlayout{.valid_params = 0x1F,
                                .vp_min_delay = rstBuffer.m_uMinMs,
                                .vp_nom_delay = rstBuffer.m_uNominalMs,
                                .vp_max_delay = rstBuffer.m_uMaxMs,
                                .playout_type = static_cast<uint16_t>(bFixed ? 0 : rstBuffer.m_eType + 1)};
    if (bVoice)
    {
        // The three further bits stand for the three fields set below; a data channel goes without
        // them.
        stPlayout.valid_params = 0xFF;
        stPlayout.plc_type = 2;
        stPlayout.idle_noise_level = -7000;
        stPlayout.vp_noise_type = 1;
    }
    // These are the delays as configured. The corrections below trace themselves.
    VornDiagnosticTrace(ePACKAGE_END_POINT, eTRACE_DEBUG,
                        "EP%d Jitter Buffer playout_type(%s) vp_min_delay(%d) vp_nom_delay(%d) vp_max_delay(%d) "
                        "concealment(%s)",
                        uEndPointNumber, apszTYPES[stPlayout.playout_type], rstBuffer.m_uMinMs, rstBuffer.m_uNominalMs,
                        rstBuffer.m_uMaxMs, bVoice ? "G711A" : "None");

    const auto fitDsp = [&](const char* pszName, uint16_t& ruMs, uint16_t uLeastMs) {
        if (const uint16_t uFitting = std::clamp(ruMs, uLeastMs, uMAX_DELAY_MS); uFitting != ruMs)
        {
            VornDiagnosticTrace(ePACKAGE_END_POINT, eTRACE_WARNING, "EP%d %s is %s DSP capacity, setting it to %d",
                                uEndPointNumber, pszName, ruMs < uFitting ? "below" : "over", uFitting);
            ruMs = uFitting;
        }
    };
    const auto raise = [&](const char* pszName, uint16_t& ruMs, const char* pszLower, uint16_t uLowerMs) {
        if (ruMs < uLowerMs)
        {
            VornDiagnosticTrace(ePACKAGE_END_POINT, eTRACE_WARNING, "EP%d %s is below %s, setting it to %s (%d)",
                                uEndPointNumber, pszName, pszLower, pszLower, uLowerMs);
            ruMs = uLowerMs;
        }
    };
    // The order matters: each delay is a lower bound for the next, so it must be final before the
    // next is raised to it. Adaptive delays of 150, 0 and 100 become 135, then 3 and 135, then
    // 135. A fixed buffer's nominal delay may stay below the minimum.
    fitDsp("vp_min_delay", stPlayout.vp_min_delay, 0);
    fitDsp("vp_nom_delay", stPlayout.vp_nom_delay, bFixed ? 10 : 3);
    raise("vp_nom_delay", stPlayout.vp_nom_delay, "vp_min_delay", bFixed ? 0 : stPlayout.vp_min_delay);
    raise("vp_max_delay", stPlayout.vp_max_delay, "vp_nom_delay", stPlayout.vp_nom_delay);
    fitDsp("vp_max_delay", stPlayout.vp_max_delay, 0);
    return stPlayout;
}

DIM_SECURITY_CONFIG BuildSecurityConfig(const CConnectionOptions& rOptions, bool bWithProfile, bool bAnew)
{
    // The 4 in 7 is the value with which g_stCLEAR_SECURITY clears; 3 leaves the counters alone.
    const uint16_t uControl = bAnew ? 7 : 3;
    const uint32_t uAuthentication = rOptions.m_uSrtpAuthentication;
    const DIM_SECURITY_ALGORITHMS stAlgorithms{
        .valid_params = 7,
        .cipher = rOptions.m_uSrtpEncryption == 1,
        .authentication = static_cast<uint8_t>(uAuthentication == 2 ? 3 : uAuthentication == 1),
        .key_valid_params = 1};
    // Bit 0 announces the profile, so it must be missing once the channel has one.
    return {.valid_params = static_cast<uint16_t>(bWithProfile ? 7 : 6),
            .profile_type = bWithProfile ? DIM_SECURITY_CONFIG::SRTP : uint16_t{0},
            .control = {.valid_params = 1,
                        .rtp = {.valid_params = 7, .tx_rx_ctrl = uControl, .tx = stAlgorithms, .rx = stAlgorithms}},
            .keys = {.valid_params = 1,
                     .rtp = {.valid_params = 3,
                             .tx = MakeKey(rOptions.m_aucSrtpTxMasterKey, rOptions.m_aucSrtpTxMasterSalt),
                             .rx = MakeKey(rOptions.m_aucSrtpRxMasterKey, rOptions.m_aucSrtpRxMasterSalt)}}};
}

DIM_FAX_RELAY_PARAMS BuildFaxRelayParams(CLineEngineProvision::ET38DetectionThreshold eThreshold)
{
    constexpr uint16_t auTHRESHOLDS[] = {1, 2, 0};
    // The table is indexed by the threshold: 0, 1 and 2 give 1, 2 and 0. A value beyond it asserts
    // and is treated as threshold 0, which gives 1.
    return {.max_rate = 144,
            .r1 = 200,
            .r2 = 20,
            .m1 = -13,
            .m2 = auTHRESHOLDS[JX_ASSERT(eThreshold < std::size(auTHRESHOLDS)) ? unsigned{eThreshold} : 0],
            .r3 = 20,
            .r5_to_r12 = {40, 0, 0, 2, 1, 150, 2600, 2300},
            .k1 = true,
            .k2 = true};
}

} // namespace JxTech
