#include "Dim/Channel/Converters.h"
#include "Dim/Messages/VoiceBandData.h"

#include <cmath>

namespace JxTech
{
namespace
{

// The DSP has an odd code to send in each standard, and the next to listen for it.
std::optional<uint16_t> GetSendCode(uint8_t uStandard)
{
    constexpr uint8_t auSTANDARDS[] = {1, 2, 3, 4, 5, 7};
    const uint8_t* puStandard = std::ranges::find(auSTANDARDS, uStandard);
    return puStandard != std::end(auSTANDARDS) ? std::optional(Low(2 * (puStandard - auSTANDARDS) + 1)) : std::nullopt;
}

int dimp_process_vbd_generate(CCompound& rMessage, std::span<uint16_t> w, const DIM_VBD_REQ& rst)
{
    const SIfValid If{rst.valid_params};
    const std::optional<uint16_t> uCode = GetSendCode(rst.std_type);
    if (!uCode)
    {
        return DimRefuse(DIM_ERR_REFUSED, 3, "dimp_process_vbd_generate:Wrong VBD std type :%d", rst.std_type);
    }
    w[0] = *uCode;
    w[1] = If(2, !rst.on_hook);
    w[2] = If(0, rst.word_a << 6) | If(1, -rst.level & 0x3F);
    if (!HasBit(If(3, rst.options), 0))
    {
        return BeginVbdGeneration(*rMessage.m_pChannel, 0, std::nullopt);
    }
    w[3] = rst.msg_type & 0xFF;
    w[4] = Low(rst.payload.size());
    dimp_pack_8to16_be(w.subspan(uCALLER_ID_FIRST_DATA_WORD),
                       rst.payload.first(std::min(rst.payload.size(), GetLargestFragment(rMessage.m_rDsp))));
    return BeginVbdGeneration(*rMessage.m_pChannel, w[3], rst.payload);
}

int dimp_process_vbd_detect(CCompound& rMessage, std::span<uint16_t> w, const DIM_VBD_REQ& rst)
{
    const SIfValid If{rst.valid_params};
    const std::optional<uint16_t> uCode = GetSendCode(rst.std_type);
    if (!uCode)
    {
        return DimRefuse(DIM_ERR_REFUSED, 3, "dimp_process_vbd_detect:  wrong msgtype 0x%x", rst.std_type);
    }
    std::ranges::copy(Words(*uCode + 1, If(2, !rst.on_hook), If(1, rst.level), If(3, rst.options), If(0, rst.word_a)),
                      w.begin());
    BeginVbdDetection(*rMessage.m_pChannel);
    return DIM_OK;
}

int ConvertConnection(std::span<uint16_t> w, const DIM_CONNECTION& rst)
{
    const SChannel* pSource = dim_mcb.FindChannel(rst.src_tcid);
    const SChannel* pDestination = dim_mcb.FindChannel(rst.dest_tcid);
    if (pSource == nullptr && rst.src_tcid != DIM_NO_TCID)
    {
        return DimRefuse(DIM_ERR_REFUSED, 3, "DIM *.* : api_conv_conn_req2. Invalid src_tcid=%d", rst.src_tcid);
    }
    if (pDestination == nullptr)
    {
        return DimRefuse(DIM_ERR_REFUSED, 3, "DIM *.* : api_conv_conn_req2. Invalid dest_tcid=%d", rst.dest_tcid);
    }
    if (pSource != nullptr && pSource->m_pDsp != pDestination->m_pDsp)
    {
        return DimRefuse(DIM_ERR_REFUSED, 3, "DIM *.* : api_conv_conn_req2. Src and Dest Chans on diff DSP ");
    }
    std::ranges::copy(Words(rst.word, pSource != nullptr ? pSource->m_uNumber : 0, pDestination->m_uNumber), w.begin());
    return DIM_OK;
}

size_t GetLongestPart(const SDsp& rDsp)
{
    CKitLock lock;
    return std::min<size_t>(rDsp.m_pRoute->m_stLimits.max_msglen_b / 2 - uMESSAGE_HEADER_WORDS,
                            CCompound::uMAX_PART_WORDS);
}

} // namespace

// In steps of half a dB from -80 dBm to +3 dBm, the largest that a sample can hold.
uint16_t dimp_tdb_to_pf16(int nLevel)
{
    constexpr int nLAST_STEP = 166;

    const int nStep = (nLevel + 800) / 5;
    if (nStep < 0 || nStep > nLAST_STEP)
    {
        DimSpy(3, "DIM: power level %d (tenths db) dB out of range", nLevel);
    }
    return Low(std::lround(32767 * std::pow(10, (std::clamp(nStep, 0, nLAST_STEP) - nLAST_STEP) / 40.0)));
}

int dim_api_conv(CCompound& rMessage, const DIM_TONE_GEN& rst)
{
    constexpr size_t uMAX_FREQUENCIES = 4;
    constexpr size_t uMAX_CADENCE = 16;
    constexpr size_t uCADENCE = 9;

    const uint16_t uControl = rst.action | rst.instance | rst.direction;
    if (rst.freqs.empty())
    {
        rMessage.Put(eMSG_TONE_OFF, uControl);
        return DIM_OK;
    }
    if (rst.freqs.size() > uMAX_FREQUENCIES)
    {
        return DimRefuse(DIM_ERR_REFUSED, 3, "DIM: %d, api_conv_tone_gen2. num_freq = %zu, out of range (0-4)!",
                         rMessage.m_uTcid, rst.freqs.size());
    }
    if (rst.cadence.size() > uMAX_CADENCE)
    {
        return DimRefuse(DIM_ERR_REFUSED, 3, "DIM: %d, api_conv_tone_gen2. num_cad_elem = %zu, out of range (0-%zu)!",
                         rMessage.m_uTcid, rst.cadence.size(), uMAX_CADENCE);
    }

    const bool bNeedsEnd = rst.cadence.empty() || rst.cadence.back() != 0;
    const auto w = rMessage.Add(eMSG_TONE_ON, uCADENCE + std::min(rst.cadence.size() + bNeedsEnd, uMAX_CADENCE));
    for (size_t uIndex = 0; uIndex < rst.freqs.size(); ++uIndex)
    {
        w[uIndex] = rst.freqs[uIndex].freq;
        w[uMAX_FREQUENCIES + uIndex] = dimp_tdb_to_pf16(rst.freqs[uIndex].level);
    }
    w[8] = uControl;
    std::ranges::copy(rst.cadence, &w[uCADENCE]);
    return DIM_OK;
}

int dim_api_conv(CCompound& rMessage, const DIM_DIGIT_REQ& rst)
{
    const int nDsp = rMessage.m_rDsp.m_uNumber;
    const int nChannel = rMessage.m_pChannel->m_uNumber;
    const auto w = rMessage.Add(eMSG_DIGITSIG_RQST, 31);
    if (rst.action == DIM_DIGIT_REQ::STOP)
    {
        std::ranges::copy(Words(rst.action, DIM_DIGIT_REQ::STOP, rst.dir), w.begin());
        return DIM_OK;
    }
    if (rst.dig_type > 4)
    {
        return DimRefuse(DIM_ERR_REFUSED, 3, "DIM: %d.%d, digits_req2 wrong dig_type=%d", nDsp, nChannel, rst.dig_type);
    }
    if (rst.dir > 3 || rst.digits.size() > 30)
    {
        return DimRefuse(DIM_ERR_REFUSED, 3,
                         "DIM: %d.%d, digit_rer2. Wrong params (dig_type=%d,  dir=%d, num_digits=%zu)", nDsp, nChannel,
                         rst.dig_type, rst.dir, rst.digits.size());
    }
    std::ranges::copy(
        Words(rst.action, rst.dig_type, rst.dir, dimp_tdb_to_pf16(rst.level1), dimp_tdb_to_pf16(rst.level2)),
        w.begin());
    std::ranges::copy(rst.timing, &w[5]);
    std::copy_n(rst.extra_tone.begin(), rst.action == 0 ? 7 : rst.action <= 3 ? 3 : 0, &w[8]);
    w[15] = Low(rst.digits.size());
    dimp_pack_8to16_be(w.subspan(16), rst.digits);
    return DIM_OK;
}

int dim_api_conv(CCompound& rMessage, const DIM_VBD_REQ& rst)
{
    const auto w = rMessage.Add(eMSG_CALLER_ID_CTRL, uCALLER_ID_CTRL_WORDS);
    switch (rst.action)
    {
    case DIM_VBD_REQ::GENERATE:
        return dimp_process_vbd_generate(rMessage, w, rst);
    case DIM_VBD_REQ::DETECT:
        return dimp_process_vbd_detect(rMessage, w, rst);
    case DIM_VBD_REQ::DEACTIVATE:
        dimp_reset_vbd_info(*rMessage.m_pChannel);
        return DIM_OK;
    }
    return DimRefuse(DIM_ERR_REFUSED, 4, "DIM: %d, dim_api_conv_vbd_req2: Invalid VBD action (%d)", rMessage.m_uTcid,
                     rst.action);
}

int dim_api_conv(CCompound& rMessage, const DIM_P2P_MSG& rst)
{
    constexpr size_t uHEADER_WORDS = 10;
    constexpr size_t uMAX_PAYLOAD = 98;

    const int nTcid = rMessage.m_uTcid;
    const uint16_t uEncap = rMessage.m_pChannel->m_uEncap;
    if (rst.layer != uEncap)
    {
        return DimRefuse(DIM_ERR_BAD_ENCAP, 3, "DIM: %d, send_p2p_msg Channel encap %d != input layer/encap %d", nTcid,
                         uEncap, rst.layer);
    }
    if (uEncap == DIM_ENCAP_AAL2)
    {
        rMessage.Put(eMSG_SEND_P2P_PACKET);
        return DIM_OK;
    }
    if (uEncap != DIM_ENCAP_RTP)
    {
        return DimRefuse(DIM_ERR_BAD_ENCAP, 3, "DIM: %d, send_p2p_msg Unsupported encap %d", nTcid, uEncap);
    }
    if (rst.event_space > 4)
    {
        return DimRefuse(DIM_ERR_REFUSED, 3, "DIM: %d, send_p2p_msg Unsupported event_space %d", nTcid,
                         rst.event_space);
    }
    if (rst.payload.data() == nullptr)
    {
        return DimRefuse(DIM_ERR_REFUSED, 3, "DIM: %d, send_p2p_msg. NULL ptr for payload", nTcid);
    }
    if (rst.payload.size() > uMAX_PAYLOAD)
    {
        DimSpy(3, "DIM: %d, send_p2p_msg. body_len %zu too large. Set to max possible %zu.", nTcid, rst.payload.size(),
               2 * uHEADER_WORDS + uMAX_PAYLOAD);
    }

    const std::span<const uint8_t> payload = rst.payload.first(std::min(rst.payload.size(), uMAX_PAYLOAD));
    const auto w = rMessage.Add(eMSG_SEND_P2P_PACKET, uHEADER_WORDS + (payload.size() + 1) / 2);
    if (!HasBit(rst.control, 15))
    {
        std::ranges::copy(rst.header, w.begin());
    }
    std::ranges::copy(
        Words(rst.event_space, 0, (rst.control & 0x7FFF) | 0x0780, payload.size(), rst.word_g, rst.word_c), &w[3]);
    dimp_pack_8to16_be(w.subspan(uHEADER_WORDS), payload);
    return DIM_OK;
}

int dim_api_conv(CCompound& rMessage, const DIM_CONN_REQ& rst)
{
    const size_t uCount = rst.connections.size();
    if (1 + 3 * uCount > GetLongestPart(rMessage.m_rDsp))
    {
        return DimRefuse(DIM_ERR_REFUSED, 3, "DIM *.* : api_conv_conn_req2. %zu connections do not fit a message",
                         uCount);
    }
    const auto w = rMessage.Add(eMSG_CONN_REQ2, 1 + 3 * uCount);
    w[0] = Low(uCount);
    for (size_t uIndex = 0; uIndex < uCount; ++uIndex)
    {
        if (const int nResult = ConvertConnection(w.subspan(1 + 3 * uIndex), rst.connections[uIndex]))
        {
            return nResult;
        }
    }
    return DIM_OK;
}

int dim_api_conv(CCompound& rMessage, const DIM_AUTO_COT& rst)
{
    if (rst.direction != 1 && rst.direction != 2)
    {
        return DimRefuse(DIM_ERR_REFUSED, 3, "DIM: %d, api_conv_auto_cot_req2. direction %d invalid", rMessage.m_uTcid,
                         rst.direction);
    }
    if ((rst.actions & 3) == 3)
    {
        return DimRefuse(DIM_ERR_REFUSED, 3,
                         "DIM: %d, api_conv_auto_cot_req2. actions(0x%x) det_and_gen and gen_and_det cannot be enabled "
                         "simultaneously",
                         rMessage.m_uTcid, rst.actions);
    }
    rMessage.Put(eMSG_AUTO_COT_REQ2, (rst.actions & ~4) | (rst.direction == 2 ? 4 : 0), rst.durations_ms[0] / 10,
                 rst.durations_ms[1] / 10, rst.words[0], rst.words[1], rst.words[2]);
    return DIM_OK;
}

int dim_api_conv(CCompound& rMessage, const DIM_CHANNEL_RESET& rst)
{
    rMessage.Put(eMSG_CHANNEL_RESET2, High(rst.word_a), rst.word_a, High(rst.word_b), rst.word_b);
    return DIM_OK;
}

int dim_api_conv(CCompound& rMessage, const DIM_STAT_REQ& rst)
{
    rMessage.Put(eMSG_STATS_REQ, High(rst.mask), rst.mask, rst.reset);
    return DIM_OK;
}

int dimp_stat_req_to_dim2(CCompound&& rMessage, const DIM_STAT_REQ& rst)
{
    dim_api_conv(rMessage, rst);
    rMessage.SetLowPriority();
    return rMessage.Send();
}

int dim_api_conv(CCompound& rMessage, const DIM_PATTERN_GEN& rst)
{
    const SIfValid If{rst.valid_params};
    rMessage.Put(eMSG_PATTERN_GEN_CTRL, If(0, rst.on), If(1, rst.pattern));
    return DIM_OK;
}

int dim_api_conv(CCompound& rMessage, const DIM_PCM_PATTERN_DETECT& rst)
{
    const SIfValid If{rst.valid_params};
    rMessage.Put(eMSG_PCM_PAT_DET_CTRL, If(0, rst.value), 0, If(2, rst.value3), If(1, rst.value2));
    return DIM_OK;
}

int dim_api_conv(CCompound& rMessage, const DIM_VOICE_NOTIFY&)
{
    rMessage.Put(eMSG_REQ_VOICE_NOTIFICATION);
    return DIM_OK;
}

} // namespace JxTech
