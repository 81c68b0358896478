// Requests that are one plain message each.

#include "Dim/Core/Tcids.h"
#include "Dim/Legacy/Legacy.h"

namespace JxTech
{
namespace
{

int Send(uint16_t uTcid, const char* pszNoDsp, uint16_t uId, std::span<const uint16_t> words = {})
{
    return CRequest::Run(uTcid, 0, RefusedFor(pszNoDsp), [&](const CRequest& r) { return r.SendSimple(uId, words); });
}

// The trace takes the DSP, the channel and the arguments.
template <class... T>
int TraceAndSend(uint16_t uTcid, const char* pszNoDsp, uint16_t uId, std::span<const uint16_t> words,
                 const char* pszTrace, T... arguments)
{
    return CRequest::Run(uTcid, 0, RefusedFor(pszNoDsp), [&](const CRequest& r) {
        DimSpy(0, pszTrace, r.GetDsp(), r.GetChannel(), arguments...);
        return r.SendSimple(uId, words);
    });
}

int dimp_loopback_pcm(uint16_t uTcid, uint16_t uMode)
{
    return TraceAndSend(uTcid, "DIM: dimp_loopback_pcm TCID %d has no DSP", eMSG_PCM_LPBACK_MODE, Words(uMode),
                        "DIM: %d:%d, set_pcm_loopback =%d", uMode);
}

template <uint16_t uON, uint16_t uOFF>
int Loopback(uint16_t uTcid, bool bOn)
{
    return Send(uTcid, nullptr, bOn ? uON : uOFF);
}

int dim_set_pcm_pattern_detect(uint16_t uTcid, uint16_t uWord0, uint16_t uWord1, uint16_t uWord2, uint16_t uWord3)
{
    return Send(uTcid, "DIM: dim_set_pcm_pattern_detect: TCID %d has no DSP", eMSG_PCM_PAT_DET_CTRL,
                Words(uWord0, uWord1, uWord2, uWord3));
}

// The trace of messages is the host's own, and may be asked for before the TCID has a channel.
int dim_get_pcm_samples(uint16_t uTcid, uint16_t uStreams)
{
    CRequestLock lock;
    uint16_t uOwner = uTcid;
    if (ResolveTcid(uOwner) == nullptr && uOwner != DIM_NO_TCID && (uStreams & STcid::uTRACE_MESSAGES) != 0)
    {
        dim_mcb.m_tcids[uOwner].m_uStreamType = uStreams;
        DimSpy(2, "DIM: dim_get_pcm_samples -> TCID %d, stream_type 0x%x cached, not sent to dsp", uOwner, uStreams);
        return DIM_OK;
    }
    return CRequest::Run(
        uTcid, 0, RefusedFor("DIM: dim_get_pcm_samples -> TCID %d has no DSP"), [&](const CRequest& r) {
            dim_mcb.m_tcids[r.m_uTcid].m_uStreamType = uStreams;
            return uStreams == STcid::uTRACE_MESSAGES ? DIM_OK : r.SendSimple(eMSG_PCMPKT_TRACE, Words(uStreams));
        });
}

int tone_detection(uint16_t uTcid, uint16_t uTone, uint16_t uMode, const DIM_DETECTOR_WORDS* pWords)
{
    constexpr uint16_t uWITH_PARAMETERS = 1;
    constexpr uint16_t uCALL_PROGRESS = 3;

    return CRequest::Run(uTcid, 0, RefusedFor("DIM tone detection, TCID %d has no DSP"), [&](const CRequest& r) {
        if (!IsKnownTone(uTone))
        {
            DimSpy(3, "DIM:%d:%d, tone detection, unsupported tone: %d", r.GetDsp(), r.GetChannel(), uTone);
        }
        std::array<uint16_t, 6> auWords{uTone};
        std::ranges::copy(pWords != nullptr ? *pWords : DIM_DETECTOR_WORDS(), &auWords[1]);
        const size_t uParameters = uMode != uWITH_PARAMETERS ? 0 : uTone == uCALL_PROGRESS && pWords != nullptr ? 5 : 3;
        return r.SendSimple(uMode != 0 ? eMSG_ENABLE_TONE_DET : eMSG_DISABLE_TONE_DET,
                            std::span(auWords).first(1 + uParameters));
    });
}

int dim_set_bidir_silence_detection(uint16_t uTcid, uint16_t uWord0, uint16_t uWord1, uint16_t uWord2)
{
    return Send(uTcid, "DIM: dim_set_bidir_silence_detection -> TCID %d has no DSP", eMSG_BIDIR_SIL_DET,
                Words(uWord0, uWord1, uWord2));
}

int dim_mute_channel(uint16_t uTcid, bool bMute)
{
    return TraceAndSend(uTcid, "DIM: dim_mute_channel TCID %d has no DSP", eMSG_AER_MUTE_INDICATION, Words(bMute),
                        "DIM: %d:%d, dim_mute_channel =%d", bMute);
}

int dim_pattern_gen_control(uint16_t uTcid, bool bOn, uint16_t uPattern)
{
    return TraceAndSend(uTcid, "DIM: dim_pattern_gen_control TCID %d has no DSP", eMSG_PATTERN_GEN_CTRL,
                        Words(bOn, uPattern), "DIM: %d:%d, dim_pattern_gen_control %s pattern=0x%x", bOn ? "ON" : "OFF",
                        uPattern);
}

int dim_analog_codec_register_ctrl(uint16_t uTcid, uint16_t uAddress, uint16_t uValue, uint16_t uMask)
{
    return TraceAndSend(uTcid, "DIM: dim_analog_codec_register_ctrl TCID %d has no DSP", eMSG_AIC_REG,
                        Words(1, uAddress, uValue, uMask),
                        "DIM: %d:%d, dim_analog_codec_register_ctrl addr=0x%x, val=0x%x, mask=0x%x", uAddress, uValue,
                        uMask);
}

int dim_analog_codec_register_read(uint16_t uTcid, uint16_t uAddress, uint16_t uMask)
{
    return TraceAndSend(uTcid, "DIM: dim_analog_codec_register_read TCID %d has no DSP", eMSG_AIC_REG,
                        Words(2, uAddress, 0, uMask), "DIM: %d:%d, dim_analog_codec_register_read addr=0x%x, mask=0x%x",
                        uAddress, uMask);
}

int dim_req_gains(uint16_t uTcid, uint16_t uWord0, uint16_t uWord1)
{
    return Send(uTcid, "DIM: dim_req_gains TCID %d has no DSP", eMSG_GET_GAINS, Words(uWord0, uWord1));
}

int req_voice_notify(uint16_t uTcid, uint16_t uTransId)
{
    return CRequest::Run(uTcid, uTransId, RefusedFor("DIM req_voice_notify TCID %d has no DSP"),
                         [&](const CRequest& r) { return r.SendSimple(eMSG_REQ_VOICE_NOTIFICATION); });
}

int SendHeader(const CRequest& rRequest, const std::array<uint16_t, 22>& rauFields, const DIM_HD_ENCAP& rst)
{
    std::array<uint16_t, 59> auWords{};
    const uint16_t uLength = std::min<uint16_t>(rst.header_length, sizeof(rst.header));
    auto it = std::ranges::copy(rauFields, auWords.begin()).out;
    *it++ = uLength;
    return rRequest.SendSimple(eMSG_HD_NET_ENCAP_CONTROL,
                               {auWords.begin(), std::copy_n(rst.header.begin(), (uLength + 1) / 2, it)});
}

int config_hd_chan_encap(uint16_t uTcid, uint16_t uKind, const DIM_HD_ENCAP& rst)
{
    return CRequest::Run(uTcid, 0, RefusedFor("DIM config_hd_chan_encap TCID %d has no DSP"), [&](const CRequest& r) {
        if (uKind != 1)
        {
            return DimRefuse(DIM_ERR_REFUSED, 4, "DIM config_hd_chan_encap TCID %d Unsupported HD encap %d", r.m_uTcid,
                             uKind);
        }
        const auto& d = rst.words;
        return SendHeader(r, {1, 0, 0, 0, 0, d[0], 0, 0, 0, 0, 0, 0, d[1], 0, d[2], d[3], 0xFFFF, 0xFFFF}, rst);
    });
}

int config_hd_net_encap(uint16_t uTcid, uint16_t uKind, const DIM_HD_ENCAP& rst)
{
    return CRequest::Run(uTcid, 0, RefusedFor(nullptr), [&](const CRequest& r) {
        const auto& d = rst.words;
        switch (uKind)
        {
        case 1:
        case 4:
            return r.SendSimple(eMSG_HD_NET_ENCAP_CONTROL);
        case 2:
            return r.SendSimple(eMSG_HD_NET_ENCAP_CONTROL, Words(0, d[0], d[1], d[2], d[3]));
        case 3:
            return SendHeader(r, {1,     d[0],  d[1],  d[2],  d[3],  d[4],  d[5],  d[6], d[8], d[9], d[10],
                                  d[11], d[12], d[14], d[13], d[15], d[16], d[17], 0,    0,    0,    d[18]},
                              rst);
        }
        return DimRefuse(DIM_ERR_REFUSED, 4, "DIM config_hd_net_encap TCID %d Unsupported HD encap %d", r.m_uTcid,
                         uKind);
    });
}

template <uint32_t uMASK>
int RequestStatistics(uint16_t uTcid, bool bReset)
{
    return CRequest::Run(uTcid, 0, {"DIM: stat_req TCID %d has no DSP"}, [&](const CRequest& r) {
        return dimp_stat_req_to_dim2(r.NewCompound(CCompound::uSMALL_WORDS), {uMASK, bReset});
    });
}

} // namespace

void AddSimpleRequests(DIM_CHN_REQ_IF& rst)
{
    rst.dimp_loopback_pcm = dimp_loopback_pcm;
    rst.dim_set_pcm_pattern_detect = dim_set_pcm_pattern_detect;
    rst.dim_get_pcm_samples = dim_get_pcm_samples;
    rst.tone_detection = tone_detection;
    rst.dim_set_bidir_silence_detection = dim_set_bidir_silence_detection;
    rst.dim_mute_channel = dim_mute_channel;
    rst.dim_pattern_gen_control = dim_pattern_gen_control;
    rst.dim_analog_codec_register_ctrl = dim_analog_codec_register_ctrl;
    rst.dim_analog_codec_register_read = dim_analog_codec_register_read;
    rst.dim_req_gains = dim_req_gains;
    rst.req_voice_notify = req_voice_notify;
    rst.config_hd_chan_encap = config_hd_chan_encap;
    rst.config_hd_net_encap = config_hd_net_encap;
    rst.loopback_receive = Loopback<eMSG_RCV_LOOPBACK_ON, eMSG_RCV_LOOPBACK_OFF>;
    rst.loopback_send = Loopback<eMSG_SND_LOOPBACK_ON, eMSG_SND_LOOPBACK_OFF>;
    rst.not_supported = [](uint16_t) { return DIM_ERR_NOT_SUPPORTED; };

    rst.req_error_stat = RequestStatistics<1u << DIM_STAT_ID_ERROR>;
    rst.req_rx_tx_stat = RequestStatistics<1u << DIM_STAT_ID_RX_TX>;
    rst.req_vp_stat = RequestStatistics<1u << DIM_STAT_ID_VP>;
    rst.req_tele_levels = RequestStatistics<1u << DIM_STAT_ID_TELE_LEVELS>;
    rst.req_ec_dbg_stat = RequestStatistics<1u << DIM_STAT_ID_EC_DBG>;
    rst.req_fax_relay_stat = RequestStatistics<1u << DIM_STAT_ID_FAX_RELAY>;
    rst.req_fax_modem_stat = RequestStatistics<1u << DIM_STAT_ID_FAX_MODEM>;
    rst.req_fax_call_stat = RequestStatistics<1u << DIM_STAT_ID_FAX_CALL>;
    rst.req_clear_data_stat = RequestStatistics<1u << DIM_STAT_ID_CLEAR_DATA>;
    rst.req_vqm_stat = RequestStatistics<1u << DIM_STAT_ID_VQMON>;
    rst.req_mag_dbg_stat = RequestStatistics<1u << DIM_STAT_ID_MAG_DBG>;
}

} // namespace JxTech
