// Opening with all that the later modes will need, closing, and the paths between channels.

#include "Dim/Core/Codecs.h"
#include "Dim/Core/Queues.h"
#include "Dim/Core/UnitMessages.h"
#include "Dim/Legacy/Legacy.h"

namespace JxTech
{
namespace
{

DIM_VAD MakeVad(const DIM_OPEN_PARAMS& rst)
{
    const int nSid = rst.sid_option;
    return {.valid_params = Low(rst.tx_noise1 == 2 ? 0x7B : 0x3B),
            .mode = rst.vad_enable ? GetVadMode(rst.vad_threshold) : uint16_t{0},
            .threshold = rst.vad_threshold,
            .noise1 = rst.tx_noise1,
            .sid1 = Low(nSid == -2   ? 1
                        : nSid == -1 ? 2
                                     : 0),
            .sid2 = Low(nSid == -2 || nSid == -1 ? 0 : nSid),
            .noise2 = rst.tx_noise2};
}

bool StoreVoiceDefaults(const CRequest& rRequest, const DIM_OPEN_PARAMS& rst)
{
    constexpr unsigned uQUALITY_FEATURE = 3;

    SLegacyDefaults& rstDefaults = rRequest.m_rChannel.m_stDefaults;
    rstDefaults.m_stVad = MakeVad(rst);
    rstDefaults.m_stPlayout = rst.playout;
    rstDefaults.m_stPlayout.valid_params = rst.playout.vp_noise_type == 2 ? 0x01FF : 0x00FF;
    if (rst.playout.playout_type > 2)
    {
        DimSpy(3, "DIM: %d, open_channel adaptive_playout value %d invalid. Using fixed playout.", rRequest.m_uTcid,
               rst.playout.playout_type);
        rstDefaults.m_stPlayout.playout_type = 0;
    }
    const bool bMonitors = HasBit(rRequest.m_rChannel.m_pDsp->GetInfo(SInfoPage::uFEATURES), uQUALITY_FEATURE);
    rstDefaults.m_stVqm = bMonitors ? std::optional(DIM_VQM_CONTROL{3, rst.vqm_word1, rst.vqm_word2}) : std::nullopt;
    rstDefaults.m_stResampler = rst.resampler_enable ? std::optional(DIM_RESAMPLER{1, true}) : std::nullopt;
    if (rst.dc_offset_mode > 2)
    {
        return DimRefuse(false, 3, "DIM: %d, Bad mode (%d) for DC_offset_config.", rRequest.m_uTcid,
                         rst.dc_offset_mode);
    }
    rstDefaults.m_stDcOffset = {1, rst.dc_offset_mode};
    rstDefaults.m_stEchoCanceller = {.type = rst.ec_type};
    return true;
}

DIM_CODEC_PROFILE GetCodecProfile(uint32_t uCoding, uint8_t uStartRate)
{
    struct SCodec
    {
        uint32_t m_uCoding;
        uint16_t m_uFormat;
        uint8_t m_uStartRate;
        uint16_t m_uOptions;
    };
    constexpr SCodec astCODECS[] = {{99, 1, 7, 3}, {100, 1, 8, 3}, {112, 0, 0, 328}, {113, 0, 0, 387}};

    const SCodec* pst = std::ranges::find(astCODECS, uCoding, &SCodec::m_uCoding);
    return pst == std::end(astCODECS)
               ? DIM_CODEC_PROFILE()
               : Words(pst->m_uFormat, 0xFFF0 | (uStartRate != 255 ? uStartRate : pst->m_uStartRate), pst->m_uOptions);
}

// There are at most four voice profiles, so their codec profiles always fit.
void dimp_fill_codec_profiles(DIM_PROFILE& rstProfile, uint8_t uStartRate)
{
    for (DIM_VOICE_PROFILE& rstVoice : std::span(rstProfile.vp).first(rstProfile.num_vp))
    {
        const DIM_CODEC_PROFILE auCodec = GetCodecProfile(rstVoice.coding_type, uStartRate);
        const auto it = std::find(rstProfile.cp.begin(), rstProfile.cp.begin() + rstProfile.num_cp, auCodec);
        *it = auCodec;
        rstVoice.codec_profile = static_cast<uint8_t>(it - rstProfile.cp.begin());
        rstProfile.num_cp = std::max<uint8_t>(rstProfile.num_cp, rstVoice.codec_profile + 1);
    }
}

DIM_PROFILE MakeRtpProfile(const DIM_OPEN_PARAMS& rst)
{
    DIM_PROFILE st{.encap = DIM_ENCAP_RTP, .pktViolFilter = 0x0107, .pktViolThrottle = 100};
    st.vp[st.num_vp++] = {rst.rx_coding_type, Low(rst.rx_payload_type & 0x7F), rst.rx_vif};
    if (const auto& rstSecond = rst.second_rx_profile)
    {
        st.vp[st.num_vp++] = {rstSecond->coding_type, rstSecond->payload_type,
                              dimp_calc_pkt_vif(rstSecond->coding_type, 100)};
    }
    if (const DIM_VOICE_PROFILE stTx{rst.tx_coding_type, Low(rst.tx_payload_type & 0x7F), rst.tx_vif}; stTx != st.vp[0])
    {
        st.initTxCodec = st.num_vp;
        st.vp[st.num_vp++] = stTx;
    }
    st.vp[st.num_vp++] = {uCODING_COMFORT_NOISE, 13, 8};
    st.pp[st.num_pp++] = {.first_payload_type = rst.dtmf_rx_payload_type, .num_types = 16, .route = uROUTE_DIGITS};
    dimp_fill_codec_profiles(st, rst.codec_start_rate);
    return st;
}

int Open(const CRequest& rRequest, const DIM_OPEN_PARAMS& rst, DIM_CHANNEL_CONFIG stConfig)
{
    SLegacyDefaults& rstDefaults = rRequest.m_rChannel.m_stDefaults;
    rstDefaults.m_stFax = rst.fax;
    rstDefaults.m_stFaxEncap =
        rst.fax_encap == DIM_ENCAP_UDP ? std::optional(DIM_ENCAP_CONFIG{1, DIM_ENCAP_UDP}) : std::nullopt;
    rstDefaults.m_bHasFax = true;
    rstDefaults.m_bClearChannel = rst.tx_coding_type == uCODING_CLEAR_CHANNEL;

    const DIM_TDM_CONFIG stTdm{
        Low(rst.companding <= 2 ? 0x1B : 0x0B), rst.rx_timeslot, rst.tx_timeslot, 0, 0xFFFF, rst.companding};
    stConfig.tdm = &stTdm;
    const int nResult = dim_chan2_req_if.dim_api_open_channel2(rRequest.m_uTcid, rRequest.GetTransId(), &stConfig);
    rstDefaults.m_bHasVoice |= nResult == DIM_OK;
    return nResult;
}

int OpenRtp(const CRequest& rRequest, const DIM_OPEN_PARAMS& rst)
{
    const uint8_t uOptions = 0x80 | (rst.rtp_option_nibble & 15) | rst.rtp_option5 << 5 | rst.rtp_option4 << 4;
    const DIM_ENCAP_CONFIG stEncap{0x7F,           DIM_ENCAP_RTP,  rst.ssrc,        rst.timestamp,
                                   rst.rtp_value3, rst.rtp_value4, rst.rtp_value16, uOptions};
    const DIM_PROFILE stProfile = MakeRtpProfile(rst);
    const DIM_P2P_RX_CONFIG stReceive{DIM_ENCAP_RTP, 4, {{{}, {}, {.flags = 2, .size_bits = 160}}}};

    const bool bRelay = rst.dtmf_tx_payload_type != DIM_NO_PAYLOAD_TYPE || rst.dtmf_stream_word != DIM_NO_PAYLOAD_TYPE;
    if (bRelay)
    {
        rRequest.m_rChannel.m_stDefaults.m_stDtmfRelay = {rst.dtmf_stream_word, 5, 50, rst.ssrc,
                                                          static_cast<uint8_t>(rst.dtmf_tx_payload_type)};
    }
    const DIM_P2P_TX_CONFIG stSend = GetDtmfRelayConfig(rRequest.m_rChannel);
    return Open(rRequest, rst,
                {.encap = &stEncap, .profile = &stProfile, .p2p_rx = &stReceive, .p2p_tx = PointerIf(bRelay, stSend)});
}

int OpenAal1(const CRequest& rRequest, const DIM_OPEN_PARAMS& rst)
{
    if (rst.tx_coding_type != rst.rx_coding_type)
    {
        return DimRefuse(DIM_ERR_REFUSED, 4,
                         "DIM: %d, Err. Open_channel AAL1 encap. Tx coding type(%d) != Rx coding type(%d)",
                         rRequest.m_uTcid, rst.tx_coding_type, rst.rx_coding_type);
    }
    if (rst.tx_vif != rst.rx_vif)
    {
        return DimRefuse(DIM_ERR_REFUSED, 4, "DIM: %d, Err. Open_channel AAL1 encap. Tx Vif(%d) != Rx Vif(%d)",
                         rRequest.m_uTcid, rst.tx_vif, rst.rx_vif);
    }
    if (std::exchange(rRequest.m_rChannel.m_stDefaults.m_stVad.mode, 0) != 0)
    {
        DimSpy(3, "DIM: %d:%d, Open_channel AAL1 encap. VAD not supported. Setting VAD off.", rRequest.GetDsp(),
               rRequest.GetChannel());
    }
    const DIM_ENCAP_CONFIG stEncap{.valid_params = 7,
                                   .encap = DIM_ENCAP_AAL1,
                                   .cell_fill = Low(rst.tx_vif / 8),
                                   .net_coding_type = rst.tx_coding_type};
    return Open(rRequest, rst, {.encap = &stEncap});
}

int OpenByEncapsulation(const CRequest& rRequest, const DIM_OPEN_PARAMS& rst)
{
    const DIM_ENCAP_CONFIG stPlain{1, rst.encap};
    switch (rst.encap)
    {
    case DIM_FAX_ENCAP_RTP:
        DimSpy(3, "DIM: %d, Bad channel encap (DIM_FAX_ENCAP_RTP), will treat like RTP", rRequest.m_uTcid);
        [[fallthrough]];
    case DIM_ENCAP_RTP:
        return OpenRtp(rRequest, rst);
    case DIM_ENCAP_AAL1:
        return OpenAal1(rRequest, rst);
    case DIM_ENCAP_UDP:
    case DIM_ENCAP_AAL2:
        return Open(rRequest, rst, {.encap = &stPlain});
    }
    return DimRefuse(DIM_ERR_REFUSED, 4, "DIM: %d:%d, Bad encapsulation", rRequest.GetDsp(), rRequest.GetChannel());
}

int dim_open_channel(uint16_t uTcid, const DIM_OPEN_PARAMS& rst)
{
    return CRequest::Run(uTcid, 0, {"DIM: open channel TCID %d has no DSP", DIM_ERR_NO_DSP, 3}, [&](const CRequest& r) {
        DimSpy(2, "DIM: %d:%d, dim_open_channel. TCID = %d", r.GetDsp(), r.GetChannel(), r.m_uTcid);
        if (rst.tx_coding_type == 0 || rst.rx_coding_type == 0)
        {
            return DimRefuse(DIM_ERR_BAD_CODEC, 4, "dim_configure TCID %d bad codecs specified (tx=0x%x, rx=0x%x",
                             r.m_uTcid, rst.tx_coding_type, rst.rx_coding_type);
        }
        {
            CKitLock lock;
            r.m_rChannel.m_stSetUp.m_uCompanding = SChannelSetUp::uNO_COMPANDING;
        }
        if (!StoreVoiceDefaults(r, rst))
        {
            return DIM_ERR_REFUSED;
        }
        r.m_rChannel.m_stProfile = {};
        return OpenByEncapsulation(r, rst);
    });
}

int close_channel(uint16_t uTcid)
{
    return CRequest::Run(uTcid, 0, RefusedFor("DIM: close_channel TCID %d has no DSP"), [](const CRequest& r) {
        return dim_chan2_req_if.dim_api_close_channel2(r.m_uTcid, r.GetTransId(), nullptr);
    });
}

// Only a control processor switches codecs over.
int SendToControlProcessor(uint16_t uTcid, uint16_t uId, std::span<const uint16_t> payload, const char* pszFormat)
{
    const int nResult = CRequest::Run(uTcid, 0, {}, [&](const CRequest& r) {
        if (IsServedByKit(*r.m_rChannel.m_pDsp))
        {
            return dimp_iumsg_send({SForeignMessage{uId}}) ? DIM_OK : DIM_ERR_NO_BUFFER;
        }
        return dimp_ctlmsg_to_dim(dimp_build_rura_msg(r.m_rChannel.GetAddress(), r.m_uTcid, uId, payload, pszFormat));
    });
    if (nResult == DIM_ERR_NO_DSP)
    {
        DimSpy(4, "DIM: %d, Channel API called INVALID TCID msg=%s(%d)", uTcid, dimp_msg_to_ascii(uId, false), uId);
    }
    return nResult == DIM_OK ? DIM_OK : DIM_ERR_REFUSED;
}

int codec_so_begin(uint16_t uTcid, const DIM_CODEC_SWITCH_OVER& rst)
{
    return SendToControlProcessor(
        uTcid, eMSG_CODEC_SO_BEGIN,
        Words(rst.word1, rst.word3, High(rst.word2), rst.word2, High(rst.word4), rst.word4, rst.word5, 0), "wwddww");
}

int codec_so_end(uint16_t uTcid)
{
    return SendToControlProcessor(uTcid, eMSG_CODEC_SO_END, {}, "");
}

int CheckPair(const DIM_TCID_PAIR& rst)
{
    const SChannel* pIn = dim_mcb.FindChannel(rst.in_tcid);
    const SChannel* pOut = dim_mcb.FindChannel(rst.out_tcid);
    if (std::max(rst.in_tcid, rst.out_tcid) >= dim_mcb.m_tcids.size())
    {
        return DimRefuse(DIM_ERR_BAD_TCID, 3, "DIM: 'dim_connect_tcids' TCID(s) invalid in=%d, out=%d", rst.in_tcid,
                         rst.out_tcid);
    }
    if (pIn == nullptr || pOut == nullptr)
    {
        return DimRefuse(DIM_ERR_NOT_ASSOCIATED, 3, "DIM: 'dim_connect_tcids' TCID(s) no assoc,  in=%d, out=%d",
                         rst.in_tcid, rst.out_tcid);
    }
    return pIn->m_pDsp == pOut->m_pDsp
               ? DIM_OK
               : DimRefuse(DIM_ERR_REFUSED, 3, "DIM: 'dim_connect_tcids' Channels not on same DSP");
}

template <uint16_t uCLASS>
int dim_connect_tcids(std::span<const DIM_TCID_PAIR> pairs)
{
    std::array<DIM_CONNECTION, CCompound::uMAX_PART_WORDS / 3> astConnections;
    if (pairs.empty() || pairs.size() > astConnections.size())
    {
        return DimRefuse(DIM_ERR_REFUSED, 4, "DIM: 'dim_connect_tcids' Cannot allocate buffer");
    }
    return CRequest::Run(
        pairs[0].in_tcid, 0, {"DIM: 'dim_connect_tcids' DSP doesn't exist", DIM_ERR_NO_DSP, 3}, [&](const CRequest& r) {
            auto it = astConnections.begin();
            for (const DIM_TCID_PAIR& rst : pairs)
            {
                if (const int nResult = CheckPair(rst))
                {
                    return nResult;
                }
                *it++ = {Low(uCLASS | 0x10 | rst.in_network | rst.out_network << 2), rst.in_tcid, rst.out_tcid};
            }
            const DIM_CONN_REQ stRequest{{astConnections.begin(), it}};
            return dim_chan2_req_if.conn_req2(r.m_uTcid, 0, &stRequest);
        });
}

} // namespace

void AddOpenRequests(DIM_CHN_REQ_IF& rst)
{
    rst.dim_open_channel = dim_open_channel;
    rst.close_channel = close_channel;
    rst.codec_so_begin = codec_so_begin;
    rst.codec_so_end = codec_so_end;
    rst.dim_connect_tcids = dim_connect_tcids<0x100>;
    rst.dim_disconnect_tcids = dim_connect_tcids<0x300>;
}

} // namespace JxTech
