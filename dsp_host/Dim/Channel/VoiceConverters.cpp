#include "Dim/Channel/Converters.h"
#include "Dim/Core/Codecs.h"

#include <bit>

namespace JxTech
{
namespace
{

int ConvertProfileIndex(const CCompound& rMessage, std::span<uint16_t> w, uint8_t uIndex)
{
    w[0] = 1;
    w[3] = uIndex;
    const uint16_t uEncap = rMessage.m_pChannel->m_uEncap;
    if (uEncap != DIM_ENCAP_RTP && uEncap != DIM_ENCAP_AAL2)
    {
        return DIM_OK;
    }
    DIM_PROFILE& rstProfile = rMessage.m_pChannel->m_stProfile;
    const bool bRtp = uEncap == DIM_ENCAP_RTP;
    const int nCount = bRtp ? rstProfile.num_vp : rstProfile.aal2.num_entries;
    if (uIndex >= nCount)
    {
        return DimRefuse(DIM_ERR_REFUSED, 3, "DIM: %d:%d, api_conv_encode_config2 %s prof_idx(%d) > max(%d)",
                         rMessage.m_rDsp.m_uNumber, rMessage.m_pChannel->m_uNumber, bRtp ? "rtp" : "aal2", uIndex,
                         nCount - 1);
    }
    (bRtp ? rstProfile.initTxCodec : rstProfile.aal2.tx_index) = uIndex;
    return DIM_OK;
}

int ConvertVoiceCoder(const CCompound& rMessage, std::span<uint16_t> w, const DIM_ENCODE_CONFIG& rst)
{
    const SIfValid If{rst.valid_params};
    w[0] = If(0, 2) | If(1, 4) | If(2, 8);
    w[3] = If(0, rst.coding_type);
    w[4] = If(1, rst.payload_type);
    if (!HasBit(rst.valid_params, 2))
    {
        return DIM_OK;
    }
    const uint32_t uCoding =
        HasBit(rst.valid_params, 0) ? rst.coding_type : rMessage.m_pChannel->GetSetUp().m_stTx.coding_type;
    w[5] = dimp_calc_pkt_size(uCoding, rst.vif, rMessage.m_rDsp.GetInfo(SInfoPage::uFRAMES)).m_uFrames;
    if (w[5] == 0)
    {
        return DimRefuse(DIM_ERR_REFUSED, 3,
                         "DIM: %d, api_conv_encode_config2: Invalid vif and coding type combination "
                         "(vif=%d,coding_type =%d)",
                         rMessage.m_uTcid, rst.vif, uCoding);
    }
    return DIM_OK;
}

int ConvertRate(const CCompound& rMessage, std::span<uint16_t> w, const DIM_ENCODE_CONFIG& rst)
{
    const int nDsp = rMessage.m_rDsp.m_uNumber;
    const int nChannel = rMessage.m_pChannel->m_uNumber;
    const bool bBaud = rst.type == DIM_ENCODE_CONFIG::BAUD_RATE;
    if (!HasBit(rst.valid_params, 0))
    {
        return DimRefuse(DIM_ERR_REFUSED, 3, "DIM: %d:%d, api_conv_encode_config2 %s is not specified", nDsp, nChannel,
                         bBaud ? "baud rate" : "rate_index");
    }
    if (bBaud && rst.rate != 5300 && rst.rate != 6300)
    {
        return DimRefuse(DIM_ERR_REFUSED, 3, "DIM: %d:%d, api_conv_encode_config2 invalid baud rate (%d)", nDsp,
                         nChannel, rst.rate);
    }
    w[0] = 0x10;
    w[2] = bBaud ? rst.rate == 6300 : rst.rate;
    return DIM_OK;
}

int ConvertLineEcho(const CCompound& rMessage, std::span<uint16_t> w, const DIM_LINE_EC& rst)
{
    const SIfValid If{rst.valid_params};
    std::ranges::copy(Words(rst.valid_params, If(0, rst.tail_len), If(1, rst.nlp_fix), If(2, rst.control),
                            If(2, rst.control2), If(3, rst.word6), If(4, rst.cn_config), If(5, rst.word8)),
                      w.begin());

    const uint16_t uLongestTail = rMessage.m_rDsp.GetInfo(SInfoPage::uEC_TAIL);
    if (rMessage.m_rDsp.IsOwnRoute() && If(0, rst.tail_len) > uLongestTail)
    {
        return DimRefuse(DIM_ERR_REFUSED, 3, "DIM: %d, ec tail_len %d > max tail_len %d for this image",
                         rMessage.m_uTcid, rst.tail_len, uLongestTail);
    }
    if (If(1, rst.nlp_fix) != 0 && (rst.nlp_fix < -70 || rst.nlp_fix > -30))
    {
        return DimRefuse(DIM_ERR_REFUSED, 3, "DIM: %d, ec nlp_fix value %d invalid", rMessage.m_uTcid, rst.nlp_fix);
    }
    if (HasBit(rst.valid_params, 4) && rst.cn_config < 0)
    {
        return DimRefuse(DIM_ERR_REFUSED, 3, "DIM: %d, ec cn_config has -ve value", rMessage.m_uTcid);
    }
    return DIM_OK;
}

bool IsDirection(const CCompound& rMessage, uint16_t uDirection, const char* pszPart)
{
    return uDirection == 1 || uDirection == 2 ||
           DimRefuse(false, 3, "DIM: %d, %s. direction %d invalid", rMessage.m_uTcid, pszPart, uDirection);
}

int ConvertDetector(CCompound& rMessage, const DIM_DIGIT_DETECT& rst)
{
    constexpr uint16_t uOFF = 10;

    const SIfValid If{rst.valid_params};
    if (HasBit(rst.valid_params, 2) && !IsDirection(rMessage, rst.direction, "digit_detect_config2"))
    {
        return DIM_ERR_REFUSED;
    }
    const bool bNobodyListens = HasBit(rst.valid_params, 1) && rst.actions == 0;
    const DIM_DETECTOR_WORDS& rWords = rst.detector;
    rMessage.Put(eMSG_MFDET_CONFIG, If(0, 1) | If(3, 0x3E) | If(2, 0x40) | If(8, 0x80) | If(9, 0x100),
                 If(0, bNobodyListens ? uOFF : rst.detection), If(2, rst.direction),
                 If(8, rst.word_u) | If(9, rst.word_v << 4), If(3, rWords[0]), If(3, rWords[1]), If(3, rWords[2]),
                 If(3, rWords[3]), If(3, rWords[4]));
    return DIM_OK;
}

void dim_conv_digit_actions(CCompound& rMessage, const DIM_DIGIT_DETECT& rst)
{
    const SIfValid If{rst.valid_params};
    const bool bUpspeed = HasBit(rst.actions, 3);
    if (bUpspeed && !HasBit(rst.valid_params, 7))
    {
        DimSpy(4, "DIM: %d, dim_conv_digit_actions. PCM upspeed action slctd with no prof indx", rMessage.m_uTcid);
    }
    rMessage.Put(eMSG_DIGIT_ACTIONS_CONFIG, If(1, rst.actions), If(4, rst.word_x), If(5, rst.word_y), If(6, rst.word_z),
                 bUpspeed ? If(7, rst.profile_index) : 0);
}

int ConvertSingleTone(CCompound& rMessage, const DIM_TONE_DETECT& rst)
{
    constexpr int nCALL_PROGRESS = 3;

    if (rst.tones == 0)
    {
        return DIM_ERR_REFUSED;
    }
    const int nTone = std::countr_zero(rst.tones);
    if (!IsKnownTone(nTone))
    {
        DimSpy(3, "DIM: %d:%d, tone detection, unsupported tone: %d", rMessage.m_rDsp.m_uNumber,
               rMessage.m_pChannel->m_uNumber, nTone);
    }
    const auto w = rMessage.Add(rst.enable != 0 ? eMSG_ENABLE_TONE_DET : eMSG_DISABLE_TONE_DET, 6);
    w[0] = Low(nTone);
    if (nTone == nCALL_PROGRESS)
    {
        std::ranges::copy(rst.single_tone, &w[1]);
    }
    return DIM_OK;
}

int ConvertTones(CCompound& rMessage, const DIM_TONE_DETECT& rst)
{
    // Tone 12 is there only while both of these are on.
    constexpr uint32_t uBOTH = 3u << 10;
    constexpr uint32_t uDEPENDENT = 1u << 12;

    const SIfValid If{rst.valid_params};
    if (HasBit(rst.valid_params, 0) && !IsDirection(rMessage, rst.direction, "tone_detect_config2"))
    {
        return DIM_ERR_REFUSED;
    }
    const uint32_t uTones = (rst.enable & uBOTH) == uBOTH ? rst.tones : rst.tones & ~uDEPENDENT;
    const uint32_t uEnable = rst.enable | (uTones & uDEPENDENT);
    rMessage.Put(eMSG_MULTI_TONE_DETECT_CONFIG, 1 | If(0, 2) | If(2, 4) | If(3, 8), High(uTones), uTones, High(uEnable),
                 uEnable, High(rst.word_d), rst.word_d, If(0, rst.direction), If(3, rst.word_f),
                 If(2, High(rst.word_e)), If(2, rst.word_e));
    return DIM_OK;
}

// Where a level is given it decides whether the noise is fixed or adapts.
void ConvertPlayoutNoise(CCompound& rMessage, const DIM_VOICE_PLAYOUT& rst)
{
    const SIfValid If{rst.valid_params};
    uint16_t uValid = If(7, 1) | If(8, 2) | If(5, 4);
    uint16_t uType = If(7, rst.vp_noise_type);
    if (HasBit(rst.valid_params, 5) && uType != 2)
    {
        const uint16_t uFixed = rst.idle_noise_level != 0;
        if (HasBit(rst.valid_params, 7) && uType != uFixed)
        {
            DimSpy(3, "DIM: VP Config idle_noise_level %d does not agree with vp_noise_type %d; setting to %s.",
                   rst.idle_noise_level, uType, uFixed != 0 ? "FIXED" : "ADAPTIVE");
        }
        uValid = (uValid | 1) & (uFixed != 0 ? 7 : 3);
        uType = uFixed;
    }
    rMessage.Put(eMSG_RX_NMU_CONFIG, uValid, uType, If(8, rst.word_p6), If(5, rst.idle_noise_level / 100));
}

bool ConvertMode(CCompound& rMessage, const DIM_MODE_CONFIG* pstMode, uint16_t uId, uint16_t uMax, const char* pszName)
{
    if (pstMode == nullptr || !HasBit(pstMode->valid_params, 0))
    {
        return true;
    }
    rMessage.Put(uId, pstMode->mode);
    return pstMode->mode <= uMax ||
           DimRefuse(false, 3, "DIM: %d, Err. %s mode (%d) > max (%d)", rMessage.m_uTcid, pszName, pstMode->mode, uMax);
}

uint16_t dimp_dim2mgb_max_fax_rate(uint8_t uRate)
{
    return uRate == 24 || uRate == 48 || uRate == 72 || uRate == 120 || uRate == 144 ? uRate : 96;
}

} // namespace

int dim_api_conv(CCompound& rMessage, const DIM_VOICE_CONFIG& rst)
{
    if (const int nResult = ConvertParts(rMessage, rst.encap, rst.encode, rst.echo_canceller, rst.digit_detect,
                                         rst.tone_detect, rst.playout, rst.vad, rst.resampler, rst.vqm))
    {
        return nResult;
    }
    if (!ConvertMode(rMessage, rst.dc_offset, eMSG_DC_OFFSET_REMOVAL, 2, "dc offset") ||
        !ConvertMode(rMessage, rst.signal_limiter, eMSG_SLIM_CONFIG, 5, "Signal limiter"))
    {
        return DIM_ERR_REFUSED;
    }
    return ConvertParts(rMessage, rst.channel_state);
}

int dim_api_conv(CCompound& rMessage, const DIM_ENCODE_CONFIG& rst)
{
    const SIfValid If{rst.valid_params};
    const auto w = rMessage.Add(eMSG_ENCODE_CONFIG, 6);
    w[1] = rst.type != DIM_ENCODE_CONFIG::PROFILE_INDEX;
    switch (rst.type)
    {
    case DIM_ENCODE_CONFIG::PROFILE_INDEX:
        return HasBit(rst.valid_params, 0) ? ConvertProfileIndex(rMessage, w, rst.profile_index) : DIM_OK;
    case DIM_ENCODE_CONFIG::VOICE_CODER:
        return ConvertVoiceCoder(rMessage, w, rst);
    case DIM_ENCODE_CONFIG::BAUD_RATE:
    case DIM_ENCODE_CONFIG::RATE_INDEX:
        return ConvertRate(rMessage, w, rst);
    case DIM_ENCODE_CONFIG::CODEC_OPTIONS:
        w[0] = 0x20;
        w[3] = If(0, 4) | If(1, 1) | If(2, 2);
        w[4] = If(0, (rst.options[0] & 1) << 3) | If(1, (rst.options[1] & 3) << 6) | If(2, (rst.options[2] & 3) << 8);
    }
    return DIM_OK;
}

bool ConvertAcousticEcho(std::span<uint16_t, 20> words, const DIM_ACOUSTIC_EC& rCanceller)
{
    constexpr uint16_t uLONGEST_TAIL = 200;
    constexpr uint16_t uLOWEST_USAGE = 0x0800;

    std::copy_n(rCanceller.begin(), 6, words.begin());
    std::copy(rCanceller.begin() + 8, rCanceller.end(), &words[7]);
    if (words[1] > uLONGEST_TAIL)
    {
        words[0] &= ~1;
        words[1] = 0;
    }
    const uint16_t uUsage = HasBit(rCanceller[0], 5) ? rCanceller[7] : 0;
    if (uUsage != 0 && (!std::has_single_bit(uUsage) || uUsage < uLOWEST_USAGE))
    {
        return DimRefuse(false, 4, "DIM: dim_aer_control() incorrect usage field %d", uUsage);
    }
    words[6] = uUsage != 0 ? uUsage | (rCanceller[6] & 3) : 0;
    return true;
}

int dim_api_conv(CCompound& rMessage, const DIM_EC_CONFIG& rst)
{
    const auto w = rMessage.Add(eMSG_EC_CONFIG, 21);
    w[0] = rst.type == 3 ? 2 : rst.type;
    if (rst.usage == DIM_EC_CONFIG::LINE)
    {
        return ConvertLineEcho(rMessage, w.subspan(1), rst.line);
    }
    return rst.usage != DIM_EC_CONFIG::ACOUSTIC || ConvertAcousticEcho(w.subspan<1, 20>(), rst.acoustic)
               ? DIM_OK
               : DIM_ERR_REFUSED;
}

int dim_api_conv(CCompound& rMessage, const DIM_DIGIT_DETECT& rst)
{
    constexpr uint16_t uDETECTOR_BITS = 0x020D;
    constexpr uint16_t uACTION_BITS = 0x00F2;

    if ((rst.valid_params & uDETECTOR_BITS) != 0 && ConvertDetector(rMessage, rst) != DIM_OK)
    {
        return DIM_ERR_REFUSED;
    }
    if ((rst.valid_params & uACTION_BITS) != 0)
    {
        dim_conv_digit_actions(rMessage, rst);
    }
    return DIM_OK;
}

bool IsKnownTone(unsigned uTone)
{
    return (uTone <= 12 && uTone != 2) || (uTone >= 17 && uTone <= 21);
}

int dim_api_conv(CCompound& rMessage, const DIM_TONE_DETECT& rst)
{
    const SIfValid If{rst.valid_params};
    if ((rst.enable & DIM_TONE_DETECT::SILENCE) != 0)
    {
        rMessage.Put(eMSG_BIDIR_SIL_DET, 1, If(1, rst.single_tone[0]), If(1, rst.single_tone[1]));
        return DIM_OK;
    }
    return HasBit(rst.valid_params, 1) ? ConvertSingleTone(rMessage, rst) : ConvertTones(rMessage, rst);
}

int dim_api_conv(CCompound& rMessage, const DIM_VOICE_PLAYOUT& rst)
{
    constexpr uint16_t uPLC_BIT = 0x010;
    constexpr uint16_t uNOISE_BITS = 0x1A0;

    rMessage.Put(eMSG_VP_CONFIG, rst.valid_params & ~(uPLC_BIT | uNOISE_BITS), rst.playout_type, rst.vp_min_delay,
                 rst.vp_nom_delay, rst.vp_max_delay, rst.word_p5);
    if ((rst.valid_params & uPLC_BIT) != 0)
    {
        rMessage.Put(eMSG_PLC_CONFIG, rst.plc_type);
        if (rst.plc_type == 1)
        {
            return DimRefuse(DIM_ERR_REFUSED, 4, "DIM: plc_options_vp_config2(): PLC TYPE SET TO UNSUPPORTED TYPE (%d)",
                             rst.plc_type);
        }
    }
    if ((rst.valid_params & uNOISE_BITS) != 0)
    {
        ConvertPlayoutNoise(rMessage, rst);
    }
    return DIM_OK;
}

int dim_api_conv(CCompound& rMessage, const DIM_VAD& rst)
{
    const SIfValid If{rst.valid_params};
    rMessage.Put(eMSG_VAD_CONFIG, rst.valid_params & 0xFF87, rst.mode, rst.threshold, rst.word3);
    if (const int nValid = If(4, 1) | If(5, 2))
    {
        rMessage.Put(eMSG_SID_OPTIONS, nValid, If(4, rst.sid1), If(5, rst.sid2));
    }
    if (const int nValid = If(3, 1) | If(6, 2))
    {
        rMessage.Put(eMSG_TX_NMU_CONFIG, nValid, If(3, rst.noise1), If(6, rst.noise2));
    }
    return DIM_OK;
}

int dim_api_conv(CCompound& rMessage, const DIM_RESAMPLER& rst)
{
    rMessage.Put(eMSG_RESAMPLING_CONTROL, HasBit(rst.valid_params, 0) && rst.on);
    return DIM_OK;
}

int dim_api_conv(CCompound& rMessage, const DIM_VQM_CONTROL& rst)
{
    rMessage.Put(eMSG_VQM_CONTROL, rst.valid_params, rst.word1, rst.word2);
    return DIM_OK;
}

int dim_api_conv(CCompound& rMessage, const DIM_FAX_RELAY_PARAMS& rst)
{
    const std::array<uint16_t, 8>& r = rst.r5_to_r12;
    rMessage.Put(eMSG_FAX_MODEM_CONFIG, rst.m1, rst.m2, rst.r4, 0, 0, 1);
    rMessage.Put(eMSG_FAX_RELAY_PROTO_CONFIG, rst.r3, rst.r4, rst.r1, dimp_dim2mgb_max_fax_rate(rst.max_rate), rst.r2,
                 r[0], r[1], r[2], r[3], rst.r15, r[4], r[5], r[6], r[7], rst.options & 15,
                 (rst.k1 ? 0 : 1) | (rst.k2 ? 0 : 2), rst.r13, rst.r14);
    return DIM_OK;
}

} // namespace JxTech
